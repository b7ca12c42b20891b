/*
 * Pairs films with the windows of their applications, one client at a time. MirrorClientQueue puts
 * a client in line, and when its turn comes the utilities are notified. MirrorClientRegister
 * matches the windows they report with the film's place, and MirrorClientWindowSetup then has the
 * engine report changes of the chosen window, which ends the turn. From then on
 * MirrorClientWindowChange hands each new client rectangle to the film's mirror. The tracker in
 * the PDEV's aggregate holds the line, the choice and the list of followed windows.
 */
#include "driver/ddvideo/mirror/client_tracker.h"

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/notify.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/display/head_events.h"

namespace {

CVideoMirrorClient* TrackerOf(const CPdev* pdev) { return pdev->aggregate ? pdev->aggregate->mirrorClients : nullptr; }

// Utilities look who is to be asked for.
void Tell(const CPdev* pdev) {
  if (pdev->notifyList) NotifyBroadcast(pdev->notifyList, kEventDisplayChanged);
}

void MirrorClientActivateNext(CVideoMirrorClient* tracker) {
  // The choice was the former client's. Left in place, it would let MirrorClientWindowSetup follow
  // that window for the next client.
  tracker->chosen = {};
  tracker->isActive = tracker->waiting.Size() != 0;
  // With nobody in line `active` keeps the old client, so it only counts while isActive is set.
  if (!tracker->isActive) return;
  tracker->active = tracker->waiting[0];
  tracker->waiting.RemoveAt(0);
  Tell(tracker->pdev);
}

CVideoMirror* MirrorOf(const CVideoMirrorClient* tracker) {
  const MirrorClient& client = tracker->active;
  return client.kind == MirrorClientKind::Overlay ? tracker->pdev->aggregate->overlayMirror
         : client.film                            ? client.film->mirror
                                                  : nullptr;
}

// ---- Which window shows the film ------------------------------------------------------------------------------------

struct Margins { LONG sides[4]; };

// Left, top, right, bottom, positive where the window reaches beyond the film. Film {100, 100,
// 740, 580} in window {96, 70, 744, 584} gives 4, 30, 4, 4.
Margins Between(const RECTL& film, const RECTL& window) {
  const RECTL before = {window.left, window.top, film.left, film.top};
  const RECTL behind = {film.right, film.bottom, window.right, window.bottom};
  return {{RectWidth(before), RectHeight(before), RectWidth(behind), RectHeight(behind)}};
}

// The tighter one is the film's own, and the others lie around it.
BOOL MirrorClientMatchWindow(CVideoMirrorClient* tracker, const RECTL& film, const MirrorWindowEntry* windows,
                             uint32_t count) {
  constexpr LONG kTolerance = 2, kFar = 1 << 20;  // utilities may say anything
  Margins best = {};
  BOOL isFound = FALSE;
  for (uint32_t i = 0; i < count; ++i) {
    const Margins margins = Between(film, windows[i].rectangle);
    uint32_t around = 0, tighter = 0;
    for (uint32_t side = 0; side < 4; ++side) {
      around += margins.sides[side] >= -kTolerance && margins.sides[side] <= kFar;
      tighter += margins.sides[side] <= best.sides[side];
    }
    // All four margins must be in range. A later window replaces the best one when at least three
    // sides are as tight or tighter: after 4, 30, 4, 4 a window with 0, 0, 0, 10 wins.
    if (around < 4 || (isFound && tighter < 3)) continue;
    isFound = TRUE;
    best = margins;
    tracker->chosen = windows[i];
  }
  return isFound;
}

// Where the film is on the desktop. FALSE: nowhere yet.
BOOL FindFilm(const CVideoMirrorClient* tracker, RECTL* place) {
  if (tracker->active.kind == MirrorClientKind::Overlay) {
    const COverlayParams* shown = OverlayOnShow(tracker->pdev);
    constexpr RECTL kTrial = {0, 0, 64, 64};  // players look whether there are overlays
    // An overlay of just this size in the corner counts as a trial, not as a film.
    if (!shown || (RectEqual(shown->source, kTrial) && RectEqual(shown->destination, kTrial))) return FALSE;
    *place = shown->destination;
    return TRUE;
  }
  const CVideoMirror* mirror = MirrorOf(tracker);
  if (mirror) *place = mirror->target;
  return mirror != nullptr;
}

// For overlays the target is renewed before the geometry is worked out from it. Without a film in
// the presenter only the window is noted.
void ShowWindow(CVideoMirror* mirror, const RECTL& window) {
  VideoMirrorSetWindowRect(mirror, window);
  const CPdev* pdev = mirror->pdev;
  const COverlayParams* shown = mirror == pdev->aggregate->overlayMirror ? OverlayOnShow(pdev) : nullptr;
  if (shown) mirror->target = shown->destination;  // films move without being updated
  CVideoPresenter* presenter = mirror->presenter;
  if (presenter && presenter->picture.film)
    PresenterUpdate(presenter, VideoMirrorGeometry(mirror, presenter->picture.film));
}

// Only these players' surfaces for films are known to hold the film that is seen.
BOOL IsMirroredPlayer(const char (&name)[12]) {
  // Only the beginnings are compared, so longer names match too, and the name needs no terminator.
  return !__builtin_memcmp(name, "QuickTime", 9) || !__builtin_memcmp(name, "ProTools", 8);
}

// ---- Windows that are followed --------------------------------------------------------------------------------------

void Unlink(CFollowedWindow* followed) {
  // The entry has to be in its owner's list, as the search has no other end.
  CFollowedWindow** link = &followed->owner->followed;
  while (*link != followed) link = &(*link)->next;
  *link = followed->next;
}

// On the thread that changes the window, beside any other.
void DDICALL MirrorClientWindowChange(WNDOBJ* object, ULONG changes) {
  CPdev* pdev = PdevOf(object->psoOwner->dhpdev);
  CDevLockGuard lock(pdev);
  auto* followed = static_cast<CFollowedWindow*>(object->pvConsumer);
  // The tracker's destructor clears the consumer before it deletes the window object, and a call
  // that comes then has nothing to do.
  if (!followed) return;
  CVideoMirror* mirror = followed->mirror;
  if (changes & WOC_DELETE) {
    // The engine is deleting the object itself here, so only the entry is freed.
    if (mirror) VideoMirrorClearWindowRect(mirror);
    Unlink(followed);
    delete followed;
  } else if (changes & WOC_RGN_CLIENT && mirror && mirror->pdev->enabled) {
    CHwAccessGuard access(pdev->adapter);
    CFpuGuard fpu(&mirror->pdev->aggregate->fpuArea);
    ShowWindow(mirror, object->rclClient);
  }
}

// Null: the engine doesn't tell about this window.
CFollowedWindow* Follow(CVideoMirrorClient* tracker, SURFOBJ* surface, HWND window) {
  auto* followed = new CFollowedWindow;
  if (!followed) return nullptr;
  WNDOBJ* object = EngCreateWnd(surface, window, MirrorClientWindowChange, WO_RGN_CLIENT, 0);
  if (!object || object == kWndTracked) {
    delete followed;
    // The engine takes a window only once. If it's one of ours, its entry is used again; otherwise
    // the result is null.
    followed = object ? tracker->followed : nullptr;
    while (followed && followed->window != window) followed = followed->next;
    return followed;
  }
  followed->next = tracker->followed;
  followed->owner = tracker;
  followed->window = window;
  followed->object = object;
  followed->mirror = nullptr;
  tracker->followed = followed;
  // Last, because the callback uses the entry's owner and mirror as soon as it finds it.
  WNDOBJ_vSetConsumer(object, followed);
  return followed;
}

}  // namespace

CVideoMirrorClient::~CVideoMirrorClient() {
  while (CFollowedWindow* last = followed) {
    followed = last->next;
    // Cleared before the deletion, or the callback could unlink and free the same entry.
    WNDOBJ_vSetConsumer(last->object, nullptr);
    EngDeleteWnd(last->object);
    delete last;
  }
}

void MirrorClientQueue(CPdev* pdev, const MirrorClient& client) {
  DevLockExpect(pdev->adapter);
  CVideoMirrorClient* tracker = TrackerOf(pdev);
  if (!tracker || (tracker->isActive && tracker->active == client)) return;
  for (const MirrorClient& known : tracker->waiting)
    if (known == client) return;
  // When the list can't grow, the client is dropped. With nobody active its turn comes at once.
  if (tracker->waiting.Append(client) && !tracker->isActive) MirrorClientActivateNext(tracker);
}

void MirrorClientRemove(CPdev* pdev, const MirrorClient& client) {
  DevLockExpect(pdev->adapter);
  CVideoMirrorClient* tracker = TrackerOf(pdev);
  if (!tracker) return;
  const auto isMeant = [&](const MirrorClient& known) {
    // A film is enough to find its client, whatever process and kind are given; VideoMirrorForget
    // relies on that. Overlays have no film and go by kind.
    return client.film ? known.film == client.film : known.kind == client.kind;
  };
  // Backwards, so that a removal doesn't move entries that are still to be checked.
  for (uint32_t i = tracker->waiting.Size(); i-- > 0;)
    if (isMeant(tracker->waiting[i])) tracker->waiting.RemoveAt(i);
  if (!isMeant(tracker->active)) return;
  // Also when nobody is active, as the old client left here may name a film that is about to go.
  tracker->active = {};
  if (!tracker->isActive) return;
  // Told here as well, because MirrorClientActivateNext says nothing when the line is empty.
  Tell(pdev);
  MirrorClientActivateNext(tracker);
}

BOOL MirrorClientRegister(CPdev* pdev, const char (&name)[12], const MirrorWindowEntry* windows, uint32_t count) {
  CVideoMirrorClient* tracker = TrackerOf(pdev);
  if (!tracker || !tracker->isActive) return FALSE;
  DevLockExpect(pdev->adapter);
  const MirrorClient& client = tracker->active;
  RECTL film;
  if (client.kind == MirrorClientKind::Unknown) {
    // Such a client gets no window in this turn, only a mirror if its player is known. The result
    // is FALSE, and the next client follows.
    if (!client.film->mirror && IsMirroredPlayer(name) && (client.film->mirror = new CVideoMirror(pdev)))
      client.film->mirror->process = client.process;
  } else if (FindFilm(tracker, &film) && MirrorClientMatchWindow(tracker, film, windows, count)) {
    // The client stays active, so that MirrorClientWindowSetup still finds it and its chosen
    // window.
    ShowWindow(MirrorOf(tracker), tracker->chosen.rectangle);
    return TRUE;
  }
  MirrorClientActivateNext(tracker);
  return FALSE;
}

BOOL MirrorClientWindowSetup(CPdev* pdev, SURFOBJ* surface) {
  CVideoMirrorClient* tracker = TrackerOf(pdev);
  if (!tracker || !tracker->isActive || !tracker->chosen.window) return FALSE;
  DevLockExpect(pdev->adapter);
  CVideoMirror* mirror = MirrorOf(tracker);
  CFollowedWindow* followed = mirror ? Follow(tracker, surface, tracker->chosen.window) : nullptr;
  // An entry that was there already changes over to this mirror.
  if (followed) followed->mirror = mirror;
  // The turn ends whether the window can be followed or not.
  MirrorClientActivateNext(tracker);
  return followed != nullptr;
}

void MirrorClientUnbind(CVideoMirror* mirror) {
  CVideoMirrorClient* tracker = TrackerOf(mirror->pdev);
  if (!tracker) return;
  // The windows stay followed without a mirror, and their changes are ignored until the engine
  // deletes them.
  for (CFollowedWindow* followed = tracker->followed; followed; followed = followed->next)
    if (followed->mirror == mirror) followed->mirror = nullptr;
}
