// Pixels as the processor reaches them.
#pragma once

#include "driver/core/memory.h"

// Memory of a process may go away at any time, so it is only touched under guard. Whose memory it is was decided at its
// start: rows that lead out of a process's memory are refused.
struct PixelMemory {
  explicit PixelMemory(uint8_t* start) : start(start), isUser(KernelIsUserRange(start, 1)) {}

  // The offset may be negative.
  uint8_t* At(uint32_t offset) const {
    return reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(start) + offset);
  }
  BOOL Read(void* to, const uint8_t* from, uint32_t bytes) const {
    if (isUser) return KernelCopyFromUser(to, from, bytes);
    MemCopyBytes(to, from, bytes);
    return TRUE;
  }
  BOOL Write(uint8_t* to, const void* from, uint32_t bytes) const {
    if (isUser) return KernelCopyToUser(to, from, bytes);
    MemCopyBytes(to, from, bytes);
    return TRUE;
  }

  uint8_t* start;
  bool isUser;
};
