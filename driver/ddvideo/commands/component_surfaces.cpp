/*
 * Keeps, for each device, a list of surfaces whose names were handed out and a small table of
 * pinned ones. A name is the surface's address as a number, but it is only compared with the list
 * and never turned back into a pointer, so an invented name finds nothing. A pin holds a lock on
 * the surface's aperture until it is released. List and table hold plain pointers, so a surface
 * has to be forgotten before it is deleted.
 */
#include "driver/ddvideo/commands/component_surfaces.h"

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/memory/heap.h"
#include "driver/memory/slots.h"
#include "driver/surface/surface.h"

namespace {

using Pin = ComponentSurfaces::Pin;

uint32_t NameOf(const CSurface* surface) { return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(surface)); }

// Null finds a free pin, as empty ones have no surface.
Pin* FindPin(CPdev* pdev, const CSurface* surface) {
  for (Pin& pin : pdev->aggregate->componentSurfaces.pins)
    if (pin.surface == surface) return &pin;
  return nullptr;
}

// The limit is for the board, while each device has its own table: with six pins on one head and
// four on another, all ten are taken.
uint32_t CountPins(CAdapter* adapter) {
  uint32_t count = 0;
  for (uint32_t head = 0; head < kBoardHeads; ++head) {
    CPdev* pdev = FindPdevByHead(adapter, head);
    if (!pdev || !pdev->aggregate) continue;
    for (const Pin& pin : pdev->aggregate->componentSurfaces.pins) count += pin.surface != nullptr;
  }
  return count;
}

void Release(Pin* pin) {
  GpuResourceApertureUnlock(pin->surface, pin->address);
  *pin = {};
}

}  // namespace

uint32_t ComponentSurfaceName(CPdev* pdev, CSurface* surface) {
  DevLockExpect(pdev->adapter);
  auto& named = pdev->aggregate->componentSurfaces.named;
  // A surface that is in the list already isn't added twice.
  return ComponentSurfaceFind(pdev, NameOf(surface)) || named.Append(surface) ? NameOf(surface) : 0;
}

CSurface* ComponentSurfaceFind(CPdev* pdev, uint32_t name) {
  DevLockExpect(pdev->adapter);
  for (CSurface* surface : pdev->aggregate->componentSurfaces.named)
    if (NameOf(surface) == name) return surface;
  return nullptr;
}

CSurface* ComponentSurfaceAround(CPdev* pdev, uint32_t address, uint64_t bytes) {
  DevLockExpect(pdev->adapter);
  for (CSurface* surface : pdev->aggregate->componentSurfaces.named) {
    const SurfaceLayout& layout = surface->layouts[kUsageEngine2d];
    // The two lowest bits have to agree on both sides; the range is then compared without them.
    if (!surface->block || SurfaceIsSystemMemory(surface) || (layout.placement & 3) != (address & 3)) continue;
    // Below the start the offset wraps, which the first comparison catches. For a start of 0x1000
    // and an address of 0x1800, 0x100 bytes fit if the layout has at least 0x900.
    const uint32_t start = layout.placement & ~3u, offset = (address & ~3u) - start;
    if ((address & ~3u) >= start && offset + bytes <= static_cast<uint32_t>(SurfaceLayoutSize(layout, 0)))
      return surface;
  }
  return nullptr;
}

BOOL ComponentSurfacePin(CPdev* pdev, CSurface* surface) {
  DevLockExpect(pdev->adapter);
  if (FindPin(pdev, surface)) return TRUE;
  Pin* free = FindPin(pdev, nullptr);
  if (!free || CountPins(pdev->adapter) >= ComponentSurfaces::kMostPins) return FALSE;
  // A lock opens the window, which then stays.
  uint32_t offset;
  const uint8_t* pixels = SurfaceLock(surface, kLockRead, &offset);
  const ApertureView* view = pixels && offset != 0xFFFFFFFF ? GpuResourceAperture(surface) : nullptr;
  const uint32_t address = view && view->region ? view->region->engineAddress : 0;
  // Taken before the surface is unlocked, so that the window is held without a gap.
  const BOOL isPinned = address && GpuResourceApertureLock(surface, address);
  SurfaceUnlock(surface);
  if (isPinned) *free = {surface, address, offset};
  return isPinned;
}

void ComponentSurfaceUnpin(CPdev* pdev, const CSurface* surface) {
  DevLockExpect(pdev->adapter);
  if (Pin* pin = FindPin(pdev, surface)) Release(pin);
}

uint32_t ComponentSurfaceOffset(const CPdev* pdev, const CSurface* surface) {
  for (const Pin& pin : pdev->aggregate->componentSurfaces.pins)
    if (pin.surface == surface) return pin.offset;
  return 0;
}

void ComponentSurfaceForget(CPdev* pdev, CSurface* surface) {
  ComponentSurfaceUnpin(pdev, surface);
  auto& named = pdev->aggregate->componentSurfaces.named;
  // After a removal the same index is looked at again. At index 0 it wraps, and the increment
  // brings it back to 0.
  for (uint32_t i = 0; i < named.Size(); ++i)
    if (named[i] == surface) named.RemoveAt(i--);
}

void ComponentSurfacesUnpinAll(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  for (Pin& pin : pdev->aggregate->componentSurfaces.pins)
    if (pin.surface) Release(&pin);
}
