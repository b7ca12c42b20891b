/*
 * Carries the pixels of a head's special surfaces across a mode change. SurfaceSaveAll walks
 * kSurfaceOfSlot and copies each registered surface into the slot with the same index. Later a
 * SpecialSurfaceRestore function registers the client's new surface, fills it from that slot and
 * empties the slot. The record hangs on the adapter, one for each head, so the devices of a head
 * share it and the last of them deletes it.
 */
#include "driver/draw2d/surface_save.h"

#include <iterator>

#include "driver/surface/surface.h"

namespace {

// The surface that each slot keeps. The others can be drawn anew: to read depths back would only hold up the change.
constexpr KeptSurface kSurfaceOfSlot[] = {kKeptBack,     kKeptThird,          kKeptBoth,
                                          kKeptFilmBack, kKeptSecondFilmBack, kKeptSecondEyeBack};
// SurfaceSaveAll uses an index into this table as an index into the record's slots, so both must
// grow together.
static_assert(std::size(kSurfaceOfSlot) == sizeof(CSurfaceSaveRecord::slots) / sizeof(SurfaceSaveSlot));

// Saved rows lie without gaps: 1024 pixels of 16 bits take 2048 bytes, whatever the surface's
// pitch is.
uint32_t RowBytes(const SurfaceSaveSlot& slot) {
  return static_cast<uint32_t>(uint64_t{slot.width} * slot.bitsPerPixel / 8);
}

void Clear(SurfaceSaveSlot* slot) {
  DevFree(slot->pixels);
  *slot = {};
}

BOOL Restore(CSurfaceSaveRecord* record, uint32_t slot, CSurface* surface) {
  record->surfaces[kSurfaceOfSlot[slot]] = surface;
  // Slots 3 to 5 have no flag here.
  if (slot < std::size(record->restored)) record->restored[slot] = 0;
  return SurfaceSaveSlotRestore(&record->slots[slot], surface);
}

}  // namespace

BOOL SurfaceSaveSlotCapture(SurfaceSaveSlot* slot, CSurface* surface) {
  if (!surface) return FALSE;
  // Old pixels go first, so that a capture that fails leaves an empty slot and not a stale
  // picture.
  Clear(slot);
  SurfaceShadowRestore(&surface->shadowPair, nullptr);
  const uint8_t* from = SurfaceLock(surface, kLockRead, nullptr);
  const SurfaceSaveSlot taken = {surface->width, surface->height, surface->bitsPerPixel, nullptr};
  const uint32_t row = RowBytes(taken);
  const uint64_t bytes = uint64_t{row} * taken.height;
  // The size is worked out in 64 bits and bounded before it is narrowed for DevAlloc.
  if (from && bytes <= 0x7FFFFFFF) {
    if (auto* pixels = static_cast<uint8_t*>(DevAlloc(static_cast<uint32_t>(bytes)))) {
      *slot = taken;
      slot->pixels = pixels;
      for (uint32_t y = 0; y < slot->height; ++y)
        MemCopyBytes(pixels + y * row, from + y * SurfaceGetPitch(surface), row);
    }
  }
  SurfaceUnlock(surface);
  return slot->pixels != nullptr;
}

BOOL SurfaceSaveSlotRestore(SurfaceSaveSlot* slot, CSurface* surface) {
  // After the change the surface may have another shape; then the saved pixels are just dropped.
  if (surface && slot->pixels && slot->width == surface->width && slot->height == surface->height &&
      slot->bitsPerPixel == surface->bitsPerPixel) {
    const uint32_t row = RowBytes(*slot);
    if (uint8_t* to = SurfaceLock(surface, kLockWrite, nullptr))
      for (uint32_t y = 0; y < slot->height; ++y)
        MemCopyBytes(to + y * SurfaceGetPitch(surface), slot->pixels + y * row, row);
    SurfaceUnlock(surface);
  }
  Clear(slot);
  return TRUE;
}

BOOL SurfaceSaveAll(CSurfaceSaveRecord* record) {
  BOOL any = FALSE;
  // The |= doesn't stop at the first success, so each slot gets its turn.
  for (uint32_t i = 0; i < std::size(kSurfaceOfSlot); ++i)
    any |= SurfaceSaveSlotCapture(&record->slots[i], record->surfaces[kSurfaceOfSlot[i]]);
  return any;
}

BOOL SpecialSurfaceRestore0(CSurfaceSaveRecord* record, CSurface* surface) { return Restore(record, 0, surface); }
BOOL SpecialSurfaceRestore1(CSurfaceSaveRecord* record, CSurface* surface) { return Restore(record, 1, surface); }
BOOL SpecialSurfaceRestore2(CSurfaceSaveRecord* record, CSurface* surface) { return Restore(record, 2, surface); }
// From here on the number in the name isn't the slot: 5, 6 and 7 use slots 3, 4 and 5.
BOOL SpecialSurfaceRestore5(CSurfaceSaveRecord* record, CSurface* surface) { return Restore(record, 3, surface); }
BOOL SpecialSurfaceRestore6(CSurfaceSaveRecord* record, CSurface* surface) { return Restore(record, 4, surface); }
BOOL SpecialSurfaceRestore7(CSurfaceSaveRecord* record, CSurface* surface) { return Restore(record, 5, surface); }

CSurfaceSaveRecord::~CSurfaceSaveRecord() {
  for (CSurface* surface : surfaces) delete surface;
  for (SurfaceSaveSlot& slot : slots) Clear(&slot);
}

BOOL SurfaceSaveModuleInit(CPdev* pdev) {
  CSurfaceSaveRecord*& record = pdev->adapter->savedSurfaces[pdev->headIndex];
  if (!record) record = new CSurfaceSaveRecord;
  return (pdev->surfaceSave = record) != nullptr;
}

void SurfaceSaveModuleCleanup(CPdev* pdev) {
  pdev->surfaceSave = nullptr;
  if (!IsOnlyPdevOnHead(pdev)) return;
  delete pdev->adapter->savedSurfaces[pdev->headIndex];
  pdev->adapter->savedSurfaces[pdev->headIndex] = nullptr;
}
