// Copies of images in system memory, for views that find no place in the aperture. A copy lies in memory the way the
// window would show it.
#pragma once

#include "driver/memory/slots.h"

enum class CopyDirection : uint32_t { ToImage = 0, FromImage = 1 };

// The copy, or null. It holds the image's pixels unless the lock only writes.
CVidMemBlock* ApertureStageLinear(CDescriptorSlots* slots, ApertureView* view);
// Writes the copy back unless the lock only read, and frees it.
void ApertureUnstage(CDescriptorSlots* slots, ApertureView* view);

// Copies an image through the slot of the default view, tile by tile. FALSE when tiles of its kind can't be reached.
BOOL ApertureCopyByTiling(CDescriptorSlots* slots, uint8_t* linear, const SurfaceLayout& layout,
                          CopyDirection direction);
// Copies an image between two places that both show it as a window does.
void ApertureCopyRows(uint8_t* to, const uint8_t* from, const SurfaceLayout& layout);
