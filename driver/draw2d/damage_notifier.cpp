/*
 * Collects the rectangles drawn inside watched windows and wakes the listeners that wait for them.
 * A drawing operation announces its area with DamageExpect and closes it with DamageOperationEnds,
 * which passes it to DamageNotifyRect; there it is cut to each window, stored and signalled
 * through an event. The listener then takes the rectangles out one at a time with
 * DamageNotifierPopRect. Notifiers hang in a list on their device, and the device lock guards the
 * list and the stored rectangles against window changes on other threads.
 */
#include "driver/draw2d/damage_notifier.h"

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/device2d.h"

namespace {

void DamageNotifierSetClient(CWindowDamageNotifier* notifier, const WNDOBJ* object) {
  // The origin stays the corner of the full client area, even where the visible part is smaller,
  // so that rectangles are relative to the window.
  notifier->origin = {object->rclClient.left, object->rclClient.top};
  notifier->client = object->rclClient;
  if (object->coClient.iDComplexity != DC_TRIVIAL &&
      !RectIntersectWith(&notifier->client, object->coClient.rclBounds))
    notifier->client = {};
}

// On the thread that changes the window, beside any other.
void DDICALL DamageNotifierWindowChange(WNDOBJ* object, ULONG changes) {
  CDevLockGuard lock(PdevOf(object->psoOwner->dhpdev));
  auto* notifier = static_cast<CWindowDamageNotifier*>(object->pvConsumer);
  // There is no consumer before creation has finished, nor once the destructor has taken it away.
  if (!notifier) return;
  if (changes & WOC_DELETE) {
    // Cleared first, or the destructor would delete the window object a second time.
    notifier->object = nullptr;  // it goes by itself
    delete notifier;
  } else if (changes & WOC_RGN_CLIENT) {
    DamageNotifierSetClient(notifier, object);
  }
}

BOOL DamageNotifierCreate(CWindowDamageNotifier* notifier, SURFOBJ* surface, HWND window, HANDLE userEvent) {
  WNDOBJ* object = EngCreateWnd(surface, window, DamageNotifierWindowChange, WO_RGN_CLIENT | WO_RGN_UPDATE_ALL, 0);
  if (!object || object == kWndTracked) return FALSE;
  // Stored before the event is mapped, so that the destructor can clean up if that fails. The
  // consumer is set last, when the notifier is complete.
  notifier->object = object;
  notifier->window = window;
  if (!EventMap(notifier, notifier->pdev, userEvent)) return FALSE;
  WNDOBJ_vSetConsumer(object, notifier);
  return TRUE;
}

// With an origin of 200,100 a drawn corner at 210,120 is stored as 10,20. Once the array is full,
// its last rectangle grows to cover the new one: precision is lost, but no damage.
void Add(CWindowDamageNotifier* notifier, const RECTL& drawn) {
  RECTL part = drawn;
  if (!RectIntersectWith(&part, notifier->client)) return;
  RectOffset(&part, -notifier->origin.x, -notifier->origin.y);
  if (notifier->count < notifier->kRectangles) notifier->rectangles[notifier->count++] = part;
  else RectUnion(&notifier->rectangles[notifier->kRectangles - 1], part);
}

void Signal(const CWindowDamageNotifier* notifier) {
  if (notifier->count) EngSetEvent(notifier->event);
}

// Drawing looks at the flag only.
void SetWatched(CPdev* pdev) {
  // Has to run after each change of the list, as both sets of flags mirror whether it is empty.
  for (uint32_t* flags : {&pdev->context2d.flags, &pdev->context2d.operationFlags})
    *flags = pdev->damageNotifiers ? *flags | kWindowsWatched : *flags & ~kWindowsWatched;
}

}  // namespace

CWindowDamageNotifier::~CWindowDamageNotifier() {
  // A notifier whose creation failed is not in the list; the search then ends at null and unlinks
  // nothing.
  CWindowDamageNotifier** link = &pdev->damageNotifiers;
  while (*link && *link != this) link = &(*link)->next;
  if (*link) *link = next;
  SetWatched(pdev);
  EventRelease(this, kHandleMappedEvent);
  if (!object) return;
  // Taken away before the deletion, so that a callback during it finds no notifier to delete
  // again.
  WNDOBJ_vSetConsumer(object, nullptr);
  EngDeleteWnd(object);
}

void DamageNotifierSetup(CPdev* pdev, SURFOBJ* surface, const DamageRequest& request, DamageReply* reply) {
  CDevLockGuard lock(pdev);
  if (!request.create) {
    // The caller's pointer is only compared with those in the lists. An unknown one finds null,
    // and deleting that does nothing.
    ForEachDevice(pdev->adapter, [&](CPdev* each) { delete DamageNotifierFind(each, request.notifier); });
    return;
  }
  *reply = {};
  ForEachDevice(pdev->adapter, [&](CPdev* each) {
    for (CWindowDamageNotifier *notifier = each->damageNotifiers, *next; notifier; notifier = next) {
      // Read ahead, because the notifier may be gone after the next line. A window keeps one
      // notifier across all devices.
      next = notifier->next;
      if (notifier->window == request.window) delete notifier;
    }
  });
  auto* notifier = new CWindowDamageNotifier(pdev);
  if (!notifier) return;
  if (!DamageNotifierCreate(notifier, surface, request.window, request.userEvent)) {
    delete notifier;
    return;
  }
  notifier->next = pdev->damageNotifiers;
  pdev->damageNotifiers = notifier;
  SetWatched(pdev);
  *reply = {1, notifier};
}

void DamageExpect(CPdev* pdev, const CDevSurface* surface, const RECTL* rectangle, CLIPOBJ* clip) {
  const CDevSurface& desktop = pdev->draw2d->primary;
  ExpectedDamage& expected = pdev->draw2d->expectedDamage;
  // Large desktops are drawn tile by tile, inside of an operation on the whole.
  if (surface != &desktop || (expected.lockDepth && expected.lockDepth < pdev->adapter->lockDepth)) return;
  // An outer operation has a smaller depth and keeps its claim: a tile at depth 2 does not replace
  // what was announced at depth 1. The clip is kept as a pointer and has to live until the
  // operation ends.
  expected.lockDepth = pdev->adapter->lockDepth;
  expected.rectangle = rectangle ? *rectangle : RECTL{0, 0, pdev->width, pdev->height};
  expected.clip = clip;
}

void DamageOperationEnds(CPdev* pdev, bool hasDrawn) {
  ExpectedDamage& expected = pdev->draw2d->expectedDamage;
  // Inner operations end at another depth and leave the announcement alone.
  if (expected.lockDepth != pdev->adapter->lockDepth) return;
  expected.lockDepth = 0;
  if (hasDrawn) DamageNotifyRect(pdev, expected.rectangle, expected.clip);
}

void DamageNotifyRect(CPdev* pdev, const RECTL& rectangle, CLIPOBJ* clip) {
  CDevLockGuard lock(pdev);
  for (CWindowDamageNotifier* notifier = pdev->damageNotifiers; notifier; notifier = notifier->next) {
    RECTL part = rectangle;
    if (IsComplex(clip)) {
      ForClipRects(clip, rectangle, [=](const RECTL& visible) {
        Add(notifier, visible);
        return true;
      });
    } else if (!clip || clip->iDComplexity == DC_TRIVIAL || RectIntersectWith(&part, clip->rclBounds)) {
      Add(notifier, part);
    }
    // Also signals when this drawing added nothing but earlier rectangles still wait.
    Signal(notifier);
  }
}

void DamageNotifySignal(CPdev* pdev) {
  CDevLockGuard lock(pdev);
  for (const CWindowDamageNotifier* notifier = pdev->damageNotifiers; notifier; notifier = notifier->next)
    Signal(notifier);
}

CWindowDamageNotifier* DamageNotifierFind(const CPdev* pdev, const void* notifier) {
  CWindowDamageNotifier* found = pdev->damageNotifiers;
  while (found && found != notifier) found = found->next;
  return found;
}

// The newest rectangle comes out first. With none left, `rectangle` is not written and the result
// is FALSE.
BOOL DamageNotifierPopRect(CWindowDamageNotifier* notifier, RECTL* rectangle, BOOL* more) {
  CDevLockGuard lock(notifier->pdev);
  const BOOL found = notifier->count != 0;
  if (found) *rectangle = notifier->rectangles[--notifier->count];
  *more = notifier->count != 0;
  return found;
}

void DamageNotifiersDelete(CPdev* pdev) {
  // Each destructor unlinks its notifier, which moves the head of the list on until it is null.
  CDevLockGuard lock(pdev);
  while (pdev->damageNotifiers) delete pdev->damageNotifiers;
}
