// Planes of a YUV image that share their memory and its window.
#pragma once

#include <cstdint>

class CAttachList;

// Null when the memory can't be reached. Each lock is followed by an unlock.
inline uint8_t* AttachListLock(CAttachList*, uint32_t* /*offset*/, uint32_t* /*apertureOffset*/) { return nullptr; }
inline void AttachListUnlock(CAttachList*) {}
