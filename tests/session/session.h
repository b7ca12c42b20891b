// A board with its miniport, the driver on it, and a display device for each head.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <optional>

#include "driver/core/entries.h"
#include "host/engine/engine.h"
#include "host/miniport/miniport.h"
#include "host/panel/panel.h"

class Session {
 public:
  explicit Session(const host::BoardProfile& profile = host::PlainProfile(2))
      : board(profile.board), miniport(board, profile.miniport) {}

  bool Load() { return (driver = host::Driver::Start(DrvEnableDriver)) != nullptr; }
  bool EnableHead(uint32_t head, const DEVMODEW& mode = host::Mode(1024, 768, 32)) {
    heads[head].emplace(*driver, static_cast<DEVICE_OBJECT*>(miniport.Device(head)));
    if (heads[head]->EnablePdev(mode)) return true;
    heads[head].reset();
    return false;
  }
  // What a late board still has to do must not need anything that went.
  void DisableHead(uint32_t head) {
    heads[head].reset();
    board.Run();
  }
  void Unload() {
    for (uint32_t head : {0, 1}) DisableHead(head);
    driver.reset();
  }

  host::ControlPanel Panel(uint32_t head = 0) { return {*driver, *heads[head]}; }
  // What the panel asks and the driver knows.
  host::ControlPanel::Reply Ask(uint32_t code, const std::vector<uint32_t>& fields = {}, uint32_t head = 0) {
    const host::ControlPanel::Reply reply = Panel(head).Ask(code, fields);
    EXPECT_EQ(reply.result, kServed) << std::hex << code;
    return reply;
  }

  CPdev* Pdev(uint32_t head = 0) { return PdevOf(heads[head]->Pdev()); }
  const CAdapter& Adapter() const { return *static_cast<const CAdapter*>(miniport.Adapter()); }
  // What driver and session hold of the engine's and the miniport's.
  std::string LeftBehind() const { return books.Left() + miniport.LeftBehind(); }

  host::Books books;
  host::Board board;
  host::Miniport miniport;
  std::unique_ptr<host::Driver> driver;
  std::optional<host::Display> heads[2];
};

// Of a picture that has no other, or it is half of one and half of the next.
inline uint32_t OnlyColour(const host::Picture& picture) {
  const uint32_t colour = host::NarrowColour(picture.At(0, 0));
  for (const uint32_t pixel : picture.pixels) {
    if (host::NarrowColour(pixel) == colour) continue;
    ADD_FAILURE() << "half a picture";
    break;
  }
  return colour;
}
