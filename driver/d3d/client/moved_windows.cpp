// Films and frames that programs keep behind their windows move with them.
#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/d3d/client/client.h"
#include "driver/d3d/client/windows.h"
#include "driver/surface/transfer.h"

namespace {

constexpr LONG kFirstRow = 1;  // of the desktop on these surfaces

bool IsOnScreen(const CPdev* pdev, const RECTL& r) {
  return r.left < pdev->width && r.top < pdev->height && r.right >= 0 && r.bottom >= 0;
}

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

void WindowMovePixels(CPdev* pdev, const CWindowRecord& window, const RECTL& areaBefore, const DevVector<RECTL>& seenBefore) {
  const HeadClients* head = HeadClientsOf(pdev);
  if (!head->special[kSpecialFilm] || !pdev->enabled || !IsOnScreen(pdev, areaBefore)) return;
  const POINTL distance = {window.area.left - areaBefore.left, window.area.top - areaBefore.top};
  if (!distance.x && !distance.y) return;
  CHwAccessGuard access(pdev->adapter);
  const bool isGone = !IsOnScreen(pdev, window.area);
  DevVector<RECTL> moved, bare;
  BOOL isKnown = RectsCopy(&bare, isGone ? seenBefore : window.seen);
  for (uint32_t i = 0; i < seenBefore.Size() && isKnown && !isGone; ++i) {
    RECTL now = seenBefore[i];
    RectOffset(&now, distance.x, distance.y);
    for (const RECTL& seen : window.seen) {
      RECTL part = now;
      if (!RectIntersectWith(&part, seen)) continue;
      RectOffset(&part, -distance.x, -distance.y);
      isKnown = isKnown && moved.Append(part);
    }
    isKnown = isKnown && RectsCutOut(&bare, now);
  }
  OrderForMove(&moved, distance);
  for (const SpecialSurface film : {kSpecialFilm, kSpecialSecondFilm}) {
    if (!head->special[film]) continue;
    CSurface* surface = head->special[film]->surface;
    Blacken(surface, isKnown && Move(surface, moved, distance) ? bare : isGone ? seenBefore : window.own);
  }
}
