// Register mode, an aid for debugging: the driver executes the command stream itself and gives the engine every word by
// a register write.
#pragma once

#include "driver/core/memory.h"
#include "platform/board.h"

struct CAdapter;

struct InterpreterState : DevObject {
  static constexpr uint32_t kShadowBytes = kMmioPackets + 4 * kPacketRegisters;

  // The last value of each register. Those of the fetcher are this interpreter's own: position and end of ring and
  // range, repeated header, repeat count, retire value.
  uint32_t shadow[kShadowBytes / 4];
  uint32_t indexesLeft;  // of the header
  uint32_t header;       // the next index lowest
  uint32_t frameWords;   // left of a packet frame

  uint32_t& operator[](uint32_t offset) { return shadow[offset / 4]; }
};

// Executes the ring from where it stopped up to this address. Under the device lock.
void InterpretRing(CAdapter* adapter, uint32_t end);
