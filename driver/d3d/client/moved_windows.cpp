// Films and frames that programs keep behind their windows move with them.
#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/d3d/client/client.h"
#include "driver/d3d/client/windows.h"
#include "driver/surface/transfer.h"

namespace {

constexpr LONG kFirstRow = 1;  // of the desktop on these surfaces

void Blacken(CSurface* surface, const DevVector<RECTL>& parts) {
  for (const RECTL& part : parts) {
    SurfaceFillRequest fill;
    fill.rectangle = part;
    RectOffset(&fill.rectangle, 0, kFirstRow);
    SurfaceFill(surface, &fill);
  }
}

// FALSE: not everything has arrived.
BOOL Move(CSurface* surface, const DevVector<RECTL>& parts, POINTL distance) {
  for (const RECTL& part : parts) {
    SurfaceCopyRequest copy;
    copy.destination = part;
    RectOffset(&copy.destination, distance.x, distance.y + kFirstRow);
    copy.source = part;
    RectOffset(&copy.source, 0, kFirstRow);
    if (!SurfaceCopy(surface, surface, &copy)) return FALSE;
  }
  return TRUE;
}

}  // namespace

void OrderForMove(DevVector<RECTL>* parts, POINTL distance) {
  DevVector<RECTL>& r = *parts;
  for (uint32_t i = 0; i < r.Size(); ++i) {
    uint32_t exchanges = r.Size() - i;  // parts that overlap each other would exchange for ever
    for (uint32_t j = i + 1; j < r.Size(); ++j) {
      RECTL written = r[i];
      RectOffset(&written, distance.x, distance.y);
      if (!exchanges || !RectIntersectWith(&written, r[j])) continue;
      const RECTL first = r[j];
      r[j] = r[i];
      r[i] = first;
      --exchanges;
      j = i;
    }
  }
}

void WindowErasePixels(CPdev* pdev, const CWindowRecord* window, const DevVector<RECTL>& parts) {
  const HeadClients* head = HeadClientsOf(pdev);
  if (!head->special[kSpecialFilm] || !pdev->enabled) return;
  DevVector<RECTL> left;
  RectsCopy(&left, parts);
  // Several windows change at once, and are told in any order.
  for (const auto& entry : WindowRegistryOf(pdev)->windows)
    if (entry.value != window)
      for (const RECTL& arrived : entry.value->arrived) RectsCutOut(&left, arrived);
  CHwAccessGuard access(pdev->adapter);
  for (const SpecialSurface film : {kSpecialFilm, kSpecialSecondFilm})
    if (head->special[film]) Blacken(head->special[film]->surface, left);
}

void WindowMovePixels(CPdev* pdev, CWindowRecord* window, const RECTL& areaBefore, const DevVector<RECTL>& seenBefore) {
  const HeadClients* head = HeadClientsOf(pdev);
  window->arrived.RemoveAll();
  if (!pdev->enabled || !seenBefore.Size()) return;
  const POINTL distance = {window->area.left - areaBefore.left, window->area.top - areaBefore.top};
  const bool hasMoved = distance.x || distance.y;
  DevVector<RECTL> left;
  BOOL isKnown = RectsCopy(&left, seenBefore);
  if (!hasMoved || window->keepsPixels)
    for (const RECTL& seen : window->seen) isKnown = isKnown && RectsCutOut(&left, seen);

  if (hasMoved && window->keepsPixels) {
    CHwAccessGuard access(pdev->adapter);
    DevVector<RECTL> moved, bare;
    isKnown = isKnown && RectsCopy(&bare, window->seen);
    for (uint32_t i = 0; i < seenBefore.Size() && isKnown; ++i) {
      RECTL now = seenBefore[i];
      RectOffset(&now, distance.x, distance.y);
      for (const RECTL& seen : window->seen) {
        RECTL part = now;
        if (!RectIntersectWith(&part, seen)) continue;
        isKnown = isKnown && window->arrived.Append(part);
        RectOffset(&part, -distance.x, -distance.y);
        isKnown = isKnown && moved.Append(part);
      }
      isKnown = isKnown && RectsCutOut(&bare, now);
    }
    OrderForMove(&moved, distance);
    for (const SpecialSurface film : {kSpecialFilm, kSpecialSecondFilm}) {
      if (!head->special[film]) continue;
      CSurface* surface = head->special[film]->surface;
      Blacken(surface, isKnown && Move(surface, moved, distance) ? bare : window->own);
    }
  }
  WindowErasePixels(pdev, window, left);
}
