// How far the engine has come: fence serials mark points in the command stream, retire serials the ends of chunks.
#pragma once

#include "driver/chip/registers.h"

// The next serials. Reserve the packet's room first.
inline uint32_t NextFenceSerial(MiniportShared* shared) {
  uint32_t serial = shared->fenceSerial + 8;
  if (serial == 0) serial = 8;
  return shared->fenceSerial = serial;
}
inline uint32_t NextRetireSerial(MiniportShared* shared) {
  uint32_t serial = shared->retireSerial + 1;
  if (serial == 0) serial = 1;
  return shared->retireSerial = serial;
}

// TRUE when `completed` lies in the cyclic interval from `target` to `issued`.
constexpr bool SerialPassed(uint32_t target, uint32_t completed, uint32_t issued) {
  return completed - target <= issued - target;
}

inline uint32_t CompletedFence(const MiniportShared* shared) { return Fresh(shared->statusArea->fenceTag) & ~7u; }
inline uint32_t CompletedRetire(const MiniportShared* shared) { return Fresh(shared->statusArea->retired); }
// Serials are never 0: that stands for memory without any use. It must not count as pending after a wrap.
inline bool FencePassed(const MiniportShared* shared, uint32_t serial) {
  return !serial || Fresh(shared->fenceAbort) != 0 ||
         SerialPassed(serial, CompletedFence(shared), shared->fenceSerial);
}
inline bool RetirePassed(const MiniportShared* shared, uint32_t serial) {
  return !serial || Fresh(shared->retireAbort) != 0 ||
         SerialPassed(serial, CompletedRetire(shared), shared->retireSerial);
}
