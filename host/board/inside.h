// The board's insides, put together.
#pragma once

#include <mutex>
#include <vector>

#include "host/board/board.h"
#include "host/board/capture.h"
#include "host/board/engine.h"
#include "host/board/fetcher.h"
#include "host/board/memory.h"
#include "host/board/registers.h"
#include "host/board/vertex_stage.h"
#include "host/board/windows.h"

namespace host {

struct Board::Inside : chip::PacketSink {
  explicit Inside(const BoardSetup& setup);
  ~Inside();

  uint32_t Load(uint32_t offset);
  void Store(uint32_t offset, uint32_t value);
  void Execute(uint32_t index, uint32_t value) override;
  void ExecuteData(uint32_t frame, uint32_t space, const uint32_t* words, uint32_t count) override;
  void StorePageTable(uint32_t offset);

  // How far the board works when somebody gives it the time.
  enum class Pace {
    Packet,      // a look at it
    Report,      // a wait: up to the next thing that the waiting side can see
    Everything,
  };
  bool Run(Pace pace);
  // Time goes by for the display pipes. While an interrupt is served, it stands still.
  void PassLines(uint32_t lines);
  void InterruptAtBlank(uint32_t pipe);
  void InterruptAtField();
  bool IsIdle() const { return !fetcher.HasWork(); }

  const BoardSetup setup;
  uint8_t* const registerWindow;  // addresses only: a plain access faults

  // Held while the board works. Its interrupt runs inside, and so may the processor's touch of a window.
  std::recursive_mutex working;
  chip::VideoMemory memory;
  chip::Windows windows;
  chip::Engine engine;
  chip::VertexStage vertexStage;
  chip::Fetcher fetcher;
  Heads heads;
  chip::Capture capture;
  const chip::RegisterMap map;
  std::vector<uint32_t> registers;  // as last written, where no unit keeps them
  std::function<void()> notify, store;
  std::function<void(uint32_t pipe)> blank, frame;
  std::function<void(const CapturedField& field)> field;
  std::function<void(uint32_t lines)> beam;
  bool isInterrupted = false;

  bool hasReported = false;
  bool isBusSeenIdle = false;
  uint32_t lastRetired = 0;
  uint64_t accesses = 0;
  bool isTracing = false;
  std::vector<RegisterWrite> trace;
};

}  // namespace host
