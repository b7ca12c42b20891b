// Applications reach the pixels of their surfaces by themselves: between a lock and its unlock, at an address in their
// process.
#pragma once

#include "driver/surface/surface.h"
#include "platform/ddraw.h"

// Ends all locks, because the surface or its process goes. What was written so far counts.
void DdEndLocks(CPdev* pdev, DD_SURFACE_LOCAL* local, CSurface* surface);

// The address of the pixels in the calling process, which sees the video memory at `base`. DdEndLocks has to follow.
// Null: the process can't have the pixels now.
uint8_t* DdLockInProcess(CPdev* pdev, CSurface* surface, uint8_t* base);

// Where the process that DirectDraw knows by this address sees the video memory; null when it doesn't.
uint8_t* DdMappedApertureBase(CPdev* pdev, uint32_t processAddress);

// Copies for processes that can't have the memory itself, each with a guard behind it. The surface tells whose memory
// it is; null: the calling process's.
uint8_t* UserMemAllocGuarded(DD_SURFACE_LOCAL* local, const uint8_t* source, uint32_t size);
// Writes the copy back. FALSE when its guard is damaged or the memory is gone: then it is left alone.
BOOL UserMemFreeGuarded(DD_SURFACE_LOCAL* local, uint8_t* copy, uint8_t* destination, uint32_t size);
