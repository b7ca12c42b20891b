// The board: register window, command fetcher, engines and video memory. The driver reaches it through the addresses
// that the miniport lends; the miniport has it in hand.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "platform/board.h"

namespace host {

struct BoardSetup {
  uint32_t chipWord = 0x0001;
  uint32_t localBytes = 64u << 20;
  uint32_t secondBytes = 64u << 20;
  uint32_t apertureBytes = 128u << 20;
  bool atOnce = false;  // execute packets when they are kicked, not when somebody looks
};

class Board {
 public:
  explicit Board(const BoardSetup& setup);
  ~Board();
  Board(const Board&) = delete;
  Board& operator=(const Board&) = delete;

  const BoardSetup& Setup() const;

  // What the miniport maps for the driver. Registers are live: only KernelLoadRegister and KernelStoreRegister reach
  // them.
  uint8_t* Registers() const;
  uint8_t* Aperture() const;

  // The interrupt of a notify packet. Runs on the thread that lets the board run.
  void OnNotify(std::function<void()> routine);

  // The miniport's own access; same effects as the driver's.
  uint32_t Load(uint32_t offset);
  void Store(uint32_t offset, uint32_t value);

 private:
  struct Inside;
  std::unique_ptr<Inside> inside_;
};

}  // namespace host
