/*
 * Keeps a record for each followed window on each head: its area, the rectangles of it that are
 * seen, and those that it owns in memory off the screen. OglWindowRegister creates the records,
 * WndObjChangeCallback updates them when the graphics engine reports a change, and WindowClipFor
 * hands out the rectangles to draw in. A record marked isCopy uses the window object of another
 * head's record and must not delete it. Both entry points take CWindowsGuard before a board's
 * lock, and the guard lets its thread enter again because deleting an object can call back.
 */
#include "driver/d3d/client/windows.h"

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/d3d/client/client.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/surface/process_memory.h"

namespace {

// ---- All boards -----------------------------------------------------------------------------------------------------

constinit uint32_t guardFlag = 0;
constinit uint32_t guardOwner = 0;  // thread
// How often the owner has entered. Only the thread that holds the flag touches it, so it needs no
// atomic access.
constinit uint32_t guardDepth = 0;

// An old device stays after a change of the mode, with a size of its own: the head is the newest's, or the enabled
// one's.
bool StandsForHead(const CPdev* pdev) {
  const CPdev* newest = FindPdevByHead(pdev->adapter, pdev->headIndex);
  // Only a fallback for when the lookup finds nothing: the first device in the list with the same
  // adapter and head wins.
  for (const CPdev* each = DriverPdevs; each && !newest; each = each->nextOfDriver)
    if (each->adapter == pdev->adapter && each->headIndex == pdev->headIndex) newest = each;
  return pdev == newest;
}

// Once for each head, under the lock of its board.
void ForEachHead(auto act) {
  for (CPdev* pdev = DriverPdevs; pdev; pdev = pdev->nextOfDriver) {
    // Ends with each turn, so the loop never holds the locks of two boards at once.
    CDevLockGuard lock(pdev);
    if (WindowRegistryOf(pdev) && StandsForHead(pdev)) act(pdev);
  }
}

// ---- Rectangles -----------------------------------------------------------------------------------------------------

RECTL Screen(const CPdev* pdev) { return {0, 0, pdev->width, pdev->height}; }

// If Append fails, the list stays empty, which reads as nothing to be seen.
void SetOnly(DevVector<RECTL>* list, const RECTL& r) {
  list->RemoveAll();
  list->Append(r);
}

RECTL ToHead(const CPdev* pdev, RECTL r) {
  // The origin is in units of the desktop, so it comes off before any doubling. With an origin at
  // x 1024, a rectangle from 1100 to 1200 lies at 76 to 176 on the head.
  RectOffset(&r, -pdev->origin.x, -pdev->origin.y);
  return ClientsDrawOnPicture(pdev) ? Doubled(r) : r;
}

// The list in the coordinates of the head, without what lies beside it.
void ToHead(const CPdev* pdev, const DevVector<RECTL>& onDesktop, DevVector<RECTL>* seen) {
  seen->RemoveAll();
  for (const RECTL& each : onDesktop) {
    RECTL r = ToHead(pdev, each);
    // The intersection also trims the rectangle in place. When Append fails, the list ends early,
    // so less is drawn but nothing beside the window.
    if (RectIntersectWith(&r, Screen(pdev)) && !seen->Append(r)) return;
  }
}

// Finds the order of two windows from what is seen. Say the window spans x 0 to 200 and the other
// 100 to 300 in the same rows. If the window is seen only up to 100, nothing of it shows in the
// common part, and the other covers it; if it is seen up to 200, it lies above.
bool Covers(const CWindowRecord& other, const CWindowRecord& window) {
  RECTL common = window.area;
  if (!other.seen.Size() || !RectIntersectWith(&common, other.area)) return false;
  for (RECTL r : window.seen)
    if (RectIntersectWith(&r, other.area)) return false;  // it lies above
  return true;
}

// Nothing covers the window.
void ShowWhole(CWindowRecord* window) {
  for (DevVector<RECTL>* list : {&window->seen, &window->own, &window->onDesktop}) SetOnly(list, window->area);
}

// Rebuilds `own`: the area on the screen less the followed windows that cover it. Parts hidden by
// windows outside the registry stay in, which is how it differs from `seen`. A window of which
// nothing is seen owns nothing, and one that is off the screen owns its whole drawable.
void RebuildVisibleRegion(const CPdev* pdev, CWindowRegistry* registry, CWindowRecord* window) {
  window->own.RemoveAll();
  if (!window->seen.Size()) return;
  if (window->isOffScreen) {
    window->own.Append(window->drawable);
    return;
  }
  RECTL whole = window->area;
  if (!RectIntersectWith(&whole, Screen(pdev))) return;
  BOOL isDone = window->own.Append(whole);
  for (const auto& entry : registry->windows)
    if (isDone && entry.value != window && Covers(*entry.value, *window))
      isDone = RectsCutOut(&window->own, entry.value->area);
  // A failed cut leaves the list incomplete, so `seen` takes its place. It does so as well when
  // cutting gave more rectangles, such as 7 against 5.
  if (!isDone || window->own.Size() > window->seen.Size()) RectsCopy(&window->own, window->seen);
}
// A window has left one area for the other. What lies elsewhere is covered as before, unless the mode is another one.
void RebuildVisibleRegions(const CPdev* pdev, CWindowRegistry* registry, const RECTL& before, const RECTL& now) {
  const bool isNewMode = RectNotEqual(registry->screen, Screen(pdev));
  registry->screen = Screen(pdev);
  for (const auto& [handle, window] : registry->windows) {
    RECTL common = window->area;
    // UpdateWindow empties `own` of a window that has moved, so the test for an empty list gets it
    // rebuilt here. Whole windows keep what ShowWhole gave them.
    if (!window->isWhole &&
        (isNewMode || !window->own.Size() || RectIntersectWith(&common, before) || RectIntersectWith(&common, now)))
      RebuildVisibleRegion(pdev, registry, window);
  }
}

void SetArea(const CPdev* pdev, CWindowRecord* window, const RECTL& onDesktop) {
  // Kept as the engine told it, because WindowRegistryAddFromSetup converts it again with the
  // origin of another head.
  window->areaOnDesktop = onDesktop;
  window->area = ToHead(pdev, onDesktop);
  window->drawable = window->area;
  // Only the place changes, not the size: an area from 300,200 to 700,500 gives a drawable from
  // 0,0 to 400,300.
  if (window->isOffScreen) RectMoveTo(&window->drawable, 0, 0);
}

// ---- Changes --------------------------------------------------------------------------------------------------------

void WindowRegistryRemove(CWindowRegistry* registry, uint32_t window) {
  // Leaves the window's object alone. Whoever owns that has to take it out of the record before,
  // or nobody can delete it any more.
  CWindowRecord* record = registry->WindowRecordLookup(window);
  if (!record) return;
  registry->windows.Erase(window);
  delete record;
}

void EnumerateRegion(WNDOBJ* object, DevVector<RECTL>* list) {
  list->RemoveAll();
  WNDOBJ_cEnumStart(object, CT_RECTANGLES, CD_ANY, 0);
  ClipBatch batch;
  BOOL hasMore;
  do {
    hasMore = WNDOBJ_bEnum(object, sizeof batch, reinterpret_cast<ULONG*>(&batch));
    // The call that answers FALSE can still have filled the batch, so its rectangles are taken
    // before hasMore ends the loop.
    for (uint32_t i = 0; i < batch.count; ++i)
      if (!list->Append(batch.rects[i])) return;
  } while (hasMore);
}

void UpdateWindow(CPdev* pdev, WNDOBJ* object, ULONG changes) {
  CWindowRegistry* registry = WindowRegistryOf(pdev);
  // The consumer is the window's handle, which OglWindowRecordCreate put there.
  const uint32_t name = reinterpret_cast<uintptr_t>(object->pvConsumer);
  CWindowRecord* window = registry->WindowRecordLookup(name);
  if (!window) return;
  const RECTL areaBefore = window->area;
  if (changes & WOC_DELETE) {
    // Comes before the removal, which deletes the record and its list. The area was copied above
    // for the same reason, as the windows beneath are rebuilt afterwards.
    WindowErasePixels(pdev, window, window->seen);
    WindowRegistryRemove(registry, name);
    RebuildVisibleRegions(pdev, registry, areaBefore, {});
    return;
  }
  if (!(changes & WOC_RGN_CLIENT)) return;
  DevVector<RECTL> seenBefore;
  if (HeadClientsOf(pdev)->special[kSpecialFilm]) RectsCopy(&seenBefore, window->seen);  // most programs have none
  SetArea(pdev, window, object->rclClient);
  window->hasChanged = TRUE;
  if (window->isWhole) {
    ShowWhole(window);
  } else {
    EnumerateRegion(object, &window->onDesktop);
    ToHead(pdev, window->onDesktop, &window->seen);
    window->own.RemoveAll();  // a window that has shrunk to nothing lies in no area
    RebuildVisibleRegions(pdev, registry, areaBefore, window->area);
  }
  // Comes last: the record holds the new area and lists by now, and the old ones are passed beside
  // it.
  WindowMovePixels(pdev, window, areaBefore, seenBefore);
}

// The graphics engine tells it on any thread, while it holds none of the driver's locks, or from inside of
// EngDeleteWnd.
void DDICALL WndObjChangeCallback(WNDOBJ* object, ULONG changes) {
  const CWindowsGuard guard;
  // Null until OglWindowRecordCreate has tied the object to its window. Window 0 would look the
  // same, and OglWindowRegister refuses it.
  if (!object->pvConsumer) return;
  ForEachHead([=](CPdev* pdev) { UpdateWindow(pdev, object, changes); });
}

// ---- Registration ---------------------------------------------------------------------------------------------------

WNDOBJ* Follow(SURFOBJ* surface, uint32_t window) {
  // There are three answers to tell apart: null for a failure, kWndTracked when the window already
  // has an object, and otherwise a new object.
  return EngCreateWnd(surface, reinterpret_cast<HWND>(window), WndObjChangeCallback, WO_RGN_CLIENT | WO_RGN_UPDATE_ALL,
                      0);
}

// In the place of the window's older record, and in its area until the window's own is known. Null: there is no memory.
CWindowRecord* WindowRegistryAdd(CPdev* pdev, uint32_t window) {
  CWindowRegistry* registry = WindowRegistryOf(pdev);
  const CWindowRecord* old = registry->WindowRecordLookup(window);
  // Copied out first, because the next step deletes the old record.
  const RECTL area = old ? old->area : RECTL{};
  WindowRegistryRemove(registry, window);
  auto* record = new CWindowRecord;
  if (record) record->area = area;
  if (!record || registry->windows.Set(window, record)) return record;
  delete record;
  return nullptr;
}

// The graphics engine tells afterwards where the window is.
void OglWindowRecordCreate(CPdev* pdev, const ClientFollowWindow& request, WNDOBJ* object) {
  CDevLockGuard lock(pdev);
  CWindowRecord* record = WindowRegistryAdd(pdev, request.window);
  if (!record) {
    EngDeleteWnd(object);
    return;
  }
  record->isWhole = request.isWhole != 0;
  record->keepsPixels = request.keepsPixels != 0;
  record->isOffScreen = request.isOffScreen != 0;
  record->object = object;
  record->process = CurrentProcess();
  // Set after the fields, since from here on the callback can find the record through the object.
  WNDOBJ_vSetConsumer(object, reinterpret_cast<PVOID>(request.window));
}

// Nobody changes the source while the guard is held.
void WindowRegistryAddFromSetup(CPdev* pdev, uint32_t window, const CWindowRecord& source) {
  CWindowRecord* record = WindowRegistryAdd(pdev, window);
  if (!record) return;
  record->isWhole = source.isWhole;
  record->keepsPixels = source.keepsPixels;
  record->isOffScreen = source.isOffScreen;
  record->object = source.object;
  record->process = source.process;
  // The object pointer is shared with the source, and this mark keeps the copy from deleting it.
  record->isCopy = TRUE;
  const RECTL areaBefore = record->area;
  SetArea(pdev, record, source.areaOnDesktop);
  if (record->isWhole) {
    // If nothing of the source is seen, the copy's lists stay empty, too.
    if (source.seen.Size()) ShowWhole(record);
    return;
  }
  RectsCopy(&record->onDesktop, source.onDesktop);
  ToHead(pdev, record->onDesktop, &record->seen);
  // The area of the record that this one replaced is passed as the one left, so windows that it
  // covered there are rebuilt.
  RebuildVisibleRegions(pdev, WindowRegistryOf(pdev), areaBefore, record->area);
}

// The head whose record has the window's object.
CPdev* FindOwner(CPdev* first, uint32_t window) {
  const auto isOwner = [=](const CPdev* pdev) {
    const CWindowRegistry* registry = WindowRegistryOf(pdev);
    const CWindowRecord* record = registry ? registry->WindowRecordLookup(window) : nullptr;
    return record && !record->isCopy;
  };
  // The given device is taken even if it doesn't stand for its head; the others have to.
  if (isOwner(first)) return first;
  CPdev* pdev = DriverPdevs;
  while (pdev && !(isOwner(pdev) && StandsForHead(pdev))) pdev = pdev->nextOfDriver;
  return pdev;
}

// That the window has gone may be told from in there.
void DeleteObject(CWindowRecord* record) {
  // The pointer is cleared before the call, because EngDeleteWnd may report WOC_DELETE at once,
  // and UpdateWindow then deletes the record. Callers must not use the record afterwards.
  WNDOBJ* object = record->object;
  record->object = nullptr;
  if (object) EngDeleteWnd(object);
}

void RemoveFrom(CPdev* pdev, uint32_t window) {
  if (CWindowRecord* record = WindowRegistryOf(pdev)->WindowRecordLookup(window); record && !record->isCopy)
    DeleteObject(record);
  // Taken only after the object has gone. The window is looked up anew, since the callback may
  // already have removed its record.
  CDevLockGuard lock(pdev);
  WindowRegistryRemove(WindowRegistryOf(pdev), window);
}

}  // namespace

// The lists must be two different ones, as the target is emptied first. On FALSE it holds only the
// rectangles that fitted.
BOOL RectsCopy(DevVector<RECTL>* to, const DevVector<RECTL>& from) {
  to->RemoveAll();
  for (const RECTL& r : from)
    if (!to->Append(r)) return FALSE;
  return TRUE;
}

// Replaces each rectangle that meets the part by up to four pieces: above, left, below and right.
// Cutting 20,30 to 60,70 out of 0,0 to 100,100 leaves 0,0 to 100,30, then 0,30 to 20,70, then 0,70
// to 100,100, then 60,30 to 100,70.
BOOL RectsCutOut(DevVector<RECTL>* list, const RECTL& part) {
  for (uint32_t i = 0; i < list->Size();) {
    const RECTL r = (*list)[i];
    RECTL common = r;
    if (!RectIntersectWith(&common, part)) {
      ++i;
      continue;
    }
    list->RemoveAt(i);
    for (const RECTL& piece :
         {RECTL{r.left, r.top, r.right, common.top}, RECTL{r.left, common.top, common.left, common.bottom},
          RECTL{r.left, common.bottom, r.right, r.bottom}, RECTL{common.right, common.top, r.right, common.bottom}}) {
      // Empty pieces are dropped. The index steps over each inserted one, which can't meet the
      // part again. On FALSE a rectangle is already partly lost, so the caller has to replace the
      // list.
      if (piece.left < piece.right && piece.top < piece.bottom && !list->Insert(i++, piece)) return FALSE;
    }
  }
  return TRUE;
}

CWindowsGuard::CWindowsGuard() {
  const auto thread = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(EngGetCurrentThreadId()));
  // Only this thread stores its own number, so a relaxed read is enough: any other value, even an
  // old one, just leads to the flag.
  if (__atomic_load_n(&guardOwner, __ATOMIC_RELAXED) != thread) {
    while (__atomic_exchange_n(&guardFlag, 1, __ATOMIC_ACQUIRE)) SleepMicroseconds(100);
    __atomic_store_n(&guardOwner, thread, __ATOMIC_RELAXED);
  }
  ++guardDepth;
}
CWindowsGuard::~CWindowsGuard() {
  if (--guardDepth) return;
  // Cleared while the flag is still held. Once that is free, another thread may store its number,
  // and clearing it then would wipe that out.
  __atomic_store_n(&guardOwner, 0, __ATOMIC_RELAXED);
  __atomic_store_n(&guardFlag, 0, __ATOMIC_RELEASE);
}

void OglWindowRegister(CPdev* pdev, SURFOBJ* surface, const ClientFollowWindow& request) {
  const CWindowsGuard guard;
  const uint32_t window = request.window;
  if (!WindowRegistryOf(pdev) || !window) return;
  WNDOBJ* object = Follow(surface, window);
  if (!object) return RemoveFrom(pdev, window);
  if (object == kWndTracked) {
    CPdev* owner = FindOwner(pdev, window);
    if (!owner) return;
    CWindowRecord* record = WindowRegistryOf(owner)->WindowRecordLookup(window);
    // An enabled head keeps the object, and this one gets a copy of its record. Otherwise the
    // object is deleted and made anew on this surface.
    if (owner != pdev && owner->enabled) {
      CDevLockGuard lock(pdev);
      return WindowRegistryAddFromSetup(pdev, window, *record);
    }
    // It goes on with the record, but not with the object.
    if (owner != pdev) record->isCopy = TRUE;
    DeleteObject(record);
    object = Follow(surface, window);
    // Only the handle is used from here on, because DeleteObject may have cost the record.
    if (!object || object == kWndTracked) return RemoveFrom(owner, window);
  } else if (CWindowRecord* old = WindowRegistryOf(pdev)->WindowRecordLookup(window); old && !old->isCopy) {
    DeleteObject(old);  // of a desktop that has gone
  }
  OglWindowRecordCreate(pdev, request, object);
  // Looked up again, since OglWindowRecordCreate reports no failure.
  const CWindowRecord* record = WindowRegistryOf(pdev)->WindowRecordLookup(window);
  if (!record) return;
  ForEachHead([&](CPdev* other) {
    // Compares registries, not devices: devices on the same head share one, and a copy there would
    // replace the record just made.
    if (WindowRegistryOf(other) != WindowRegistryOf(pdev)) WindowRegistryAddFromSetup(other, window, *record);
  });
}

BOOL WindowClipFor(const CPdev* pdev, uint32_t window, const ClientResource* target, WindowClip* clip) {
  const CWindowRegistry* registry = WindowRegistryOf(pdev);
  const CWindowRecord* record = registry ? registry->WindowRecordLookup(window) : nullptr;
  if (!record) return FALSE;
  constexpr uint32_t kOnScreen =
      1u << kSpecialFront | 1u << kSpecialFilm | 1u << kSpecialSecondFilm | 1u << kSpecialSecondEye;
  // Bit number `special` of the mask decides, so it has to be below 32.
  const bool isScreen = kOnScreen >> target->memory->special & 1;
  // The clip points into this list, so it holds only until the record changes.
  const DevVector<RECTL>& list = isScreen ? record->seen : record->own;
  // Films begin a row lower.
  constexpr uint32_t kFilms =
      1u << kSpecialFilm | 1u << kSpecialFilmBack | 1u << kSpecialSecondFilm | 1u << kSpecialSecondFilmBack;
  const LONG firstRow = kFilms >> target->memory->special & 1;
  *clip = {isScreen ? record->area : record->drawable, list.begin(), list.Size(), firstRow};
  return TRUE;
}

// ---- Life -----------------------------------------------------------------------------------------------------------

CWindowRegistry::~CWindowRegistry() {
  // Starts from the beginning each time, because the table shrinks. The object goes after its
  // record has left the table, so a callback finds nothing to delete twice.
  while (windows.Size()) {
    CWindowRecord* record = windows.begin()->value;
    windows.Erase(windows.begin()->key);
    WNDOBJ* object = record->isCopy ? nullptr : record->object;
    delete record;
    if (object) EngDeleteWnd(object);
  }
}

BOOL WindowRegistryCreate(CPdev* pdev) {
  CWindowRegistry*& registry = pdev->adapter->clientWindows[pdev->headIndex];
  // Devices on the same head share the registry, so a later one finds it there with its windows.
  if (!registry) registry = new CWindowRegistry;
  return registry != nullptr;
}

void WindowRegistryDestroy(CPdev* pdev) {
  if (!IsOnlyPdevOnHead(pdev)) return;
  CWindowRegistry*& registry = pdev->adapter->clientWindows[pdev->headIndex];
  CWindowRegistry* old = registry;
  // Cleared before the delete: the destructor deletes window objects, and callbacks from there
  // pass over a head without a registry.
  registry = nullptr;
  delete old;
}
