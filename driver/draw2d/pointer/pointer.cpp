/*
 * Receives the graphics engine's pointer calls and decides which plane shows the shape. The
 * board's hardware pointers are shared by the devices of an adapter, while each device has a
 * CPointerState with its current plane, its chains of hardware pointers and a null plane. SetShape
 * tries the hardware first, then the drawn pointer, then falls back to the null plane, and ends in
 * Move, which also tells the display's views. Both entries work under the device lock, though a
 * move that needs just registers may borrow it from its holder. The PointerSetHead functions
 * update the heads that the device owns and empty caches whose images no longer fit.
 */
#include "driver/draw2d/pointer/pointer.h"

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/core/lent_lock.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_users.h"
#include "driver/display/palette.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_users.h"
#include "driver/draw2d/pointer/turned_pointer.h"
#include "driver/memory/vidmem_layout.h"

// ---- The board's pointers -------------------------------------------------------------------------------------------

CBoardPointers::CBoardPointers(CPdev* pdev, BOOL* ok) {
  *ok = FALSE;
  // An early return leaves *ok FALSE and the object partly built. PointerModuleInit then deletes
  // it.
  for (uint32_t i = 0; i < kBoardHeads; ++i) {
    Head& head = heads[i];
    head.mono = new CPointerShapeCache(pdev, TRUE);
    head.colour = new CPointerShapeCache(pdev, FALSE);
    if (!head.mono || !head.colour || !head.mono->images || !head.colour->images) return;
    for (uint32_t kind = 0; kind < kPointerKinds; ++kind) {
      // Colour and alpha shapes share a cache; monochrome ones have their own.
      CPointerShapeCache* cache = kind == kMonoPointer ? head.mono : head.colour;
      head.pointers[kind] = new CHwPointer(pdev->adapter, static_cast<PointerKind>(kind), i, cache);
      if (!head.pointers[kind]) return;
    }
  }
  // A second pass, because partners may have higher numbers: i ^ 2 pairs 0 with 2 and 1 with 3.
  for (uint32_t i = 0; i < kBoardHeads; ++i)
    for (uint32_t kind = 0; kind < kPointerKinds; ++kind)
      heads[i].pointers[kind]->partner = heads[i ^ 2].pointers[kind];
  *ok = TRUE;
}

CBoardPointers::~CBoardPointers() {
  for (Head& head : heads) {
    // The pointers refer to the caches and so go before them.
    for (CHwPointer* pointer : head.pointers) delete pointer;
    if (head.mono) head.mono->FreeMemory();
    if (head.colour) head.colour->FreeMemory();
    delete head.mono;
    delete head.colour;
  }
}

BOOL PointerModuleInit(CPdev* pdev) {
  CBoardPointers*& board = pdev->adapter->pointers;
  // The first device creates the board's pointers and later ones share them. Hence a failure takes
  // the board down only if this call made it.
  const BOOL isFirst = IsSolePdev(pdev);
  BOOL ok = TRUE;
  if (isFirst) board = new CBoardPointers(pdev, &ok);
  auto* state = board && ok ? new CPointerState(pdev) : nullptr;
  if (!state) {
    if (isFirst) delete board;
    if (isFirst) board = nullptr;
    return FALSE;
  }
  pdev->headPointers = pdev->draw2d->pointer = state;
  state->PointerStateReset();
  // Both options may empty the board's caches, so the board has to exist by now.
  state->PointerShapeCacheOption(MiniportGetParam(pdev, kParameterDoublePointer));
  state->PointerColourCacheOption(MiniportGetParam(pdev, kParameterReducePointerColours));
  state->mayDraw = MiniportGetParam(pdev, kParameterDrawnPointer) && !SettingValue(pdev, Setting::Stereo);
  return TRUE;
}

// The order matters: the current plane is hidden and the heads are detached while the state still
// exists, since the shared pointers refer to it as their owner. The board's pointers go with the
// last device.
void PointerModuleCleanup(CPdev* pdev) {
  CPointerState* state = pdev->draw2d->pointer;
  if (!state) return;
  state->PointerSelectNull();
  PointerDetachHeads(pdev);
  state->drawn.SetResident(FALSE);
  delete state;
  pdev->headPointers = nullptr;
  pdev->draw2d->pointer = nullptr;
  if (!IsSolePdev(pdev)) return;
  delete pdev->adapter->pointers;
  pdev->adapter->pointers = nullptr;
}

void PointerEnable(CPdev* pdev, BOOL on) {
  CPointerState* state = pdev->draw2d->pointer;
  if (on) {
    state->PointerStateReset();
    if (state->mayDraw) state->drawn.SetResident(TRUE);
  } else {
    // The desktop's memory goes, and the drawn pointer with it.
    state->drawn.hidden = TRUE;
    // Select calls Hide just for a plane that isn't hidden, so with the flag set above the drawn
    // pointer isn't asked to hide itself now.
    state->PointerSelectNull();
    state->drawn.SetResident(FALSE);
    // The devices form a ring. The shared caches stay resident as long as another device still has
    // its primary surface.
    for (CPdev* other = pdev->next; other != pdev; other = other->next)
      if (other->draw2d->primary.allocated) return;
  }
  for (CBoardPointers::Head& head : pdev->adapter->pointers->heads) {
    head.mono->SetResident(pdev, on);
    head.colour->SetResident(pdev, on);
  }
}

void PointerDetachHeads(CPdev* pdev) {
  for (uint32_t head = 0; head < kBoardHeads; ++head) pdev->draw2d->pointer->PointerDetachHead(head);
}

void PointerPaletteChanged(CAdapter* adapter) {
  // There are none before the first device's setup or after the last one's cleanup.
  if (!adapter->pointers) return;
  for (CBoardPointers::Head& head : adapter->pointers->heads)
    for (CHwPointer* pointer : head.pointers) pointer->HwPointerPaletteChanged();
}

// ---- Who shows it ---------------------------------------------------------------------------------------------------

void CPointerState::Select(CPointerPlane* plane) {
  // The new plane takes over whether the pointer is visible. Selecting the current plane again is
  // allowed: it is hidden and shown, which turns a newly loaded image on.
  const BOOL isHidden = current->hidden;
  if (!isHidden) current->Hide(FALSE);
  current = plane;
  // Whoever wants to remember a lost plane must set it after this call. See CHwPointer::Detach.
  lost = nullptr;
  if (plane->flags & kShowsDrawn) pdev->context2d.flags |= kPointerDrawn;
  else pdev->context2d.flags &= ~kPointerDrawn;
  if (!isHidden) plane->Show(FALSE);
}

// It goes on following the pointer, for one that comes back.
void CPointerState::PointerSelectNull() {
  // Copied before `current` changes. CHwPointer::Attach reads it back when the lost pointer
  // returns.
  nullPlane.place = current->place;
  Select(&nullPlane);
}

void CPointerState::PointerStateReset() {
  PointerSelectNull();
  nullPlane.hidden = hidden = TRUE;
  // 0 means that nobody has the unit, so the next move onto a head claims it anew.
  pdev->adapter->pointerUnits[0] = pdev->adapter->pointerUnits[1] = 0;
}

// Only the value 1 turns doubling on. Cached images are stored at their final size, so a change
// empties the caches of all heads.
void CPointerState::PointerShapeCacheOption(uint32_t doubleSize) {
  if (isDouble == (doubleSize == 1)) return;
  isDouble = doubleSize == 1;
  for (uint32_t head = 0; head < kBoardHeads; ++head) EmptyCaches(head);
}

void CPointerState::PointerColourCacheOption(uint32_t reduction) {
  if (colourReduction == reduction) return;
  colourReduction = reduction;
  // Monochrome images don't depend on the reduction and may stay.
  for (const CBoardPointers::Head& head : pdev->adapter->pointers->heads) ShapeCacheReset(head.colour);
}

// One bit for each head: owning heads 0 and 2 gives 5.
uint32_t CPointerState::PointerHeads(PointerKind kind) const {
  uint32_t heads = 0;
  for (uint32_t head = 0; head < kBoardHeads; ++head)
    if (pdev->adapter->pointers->heads[head].pointers[kind]->owner == this) heads |= 1u << head;
  return heads;
}

// ---- Heads ----------------------------------------------------------------------------------------------------------

BOOL CPointerState::PointerAttachHead(uint32_t head) {
  if (head >= kBoardHeads) return FALSE;
  for (CHwPointer* pointer : pdev->adapter->pointers->heads[head].pointers) {
    if (pointer->Attach(this, &hardware[pointer->kind])) continue;
    PointerDetachHead(head);
    return FALSE;
  }
  return TRUE;
}

void CPointerState::PointerDetachHead(uint32_t head) {
  if (head >= kBoardHeads) return;
  for (CHwPointer* pointer : pdev->adapter->pointers->heads[head].pointers)
    pointer->Detach(this, &hardware[pointer->kind]);
}

// Leaves out objects that another device owns, so the functions below can't disturb its heads.
template <class Act>
void CPointerState::ForHead(uint32_t head, Act act) {
  if (head >= kBoardHeads) return;
  for (CHwPointer* pointer : pdev->adapter->pointers->heads[head].pointers)
    if (pointer->owner == this) act(pointer);
}

// Images carry the head's rotation, colours and size, but the lookup keys hold just the surfaces'
// iUniq. A change of those must therefore empty the caches, or an old form would be found again.
void CPointerState::EmptyCaches(uint32_t head) {
  if (head >= kBoardHeads) return;
  ShapeCacheReset(pdev->adapter->pointers->heads[head].mono);
  ShapeCacheReset(pdev->adapter->pointers->heads[head].colour);
}

// Moves nothing by itself; the new rectangle counts from the next move or Follow.
void CPointerState::PointerSetHeadRect(uint32_t head, const RECTL& rect) {
  ForHead(head, [&](CHwPointer* pointer) { pointer->rect = rect; });
}

void CPointerState::PointerSetHeadOrigin(uint32_t head, int32_t x, int32_t y) {
  ForHead(head, [&](CHwPointer* pointer) {
    pointer->origin = {x, y};
    pointer->Follow();
  });
}

void CPointerState::PointerSetHeadScale(uint32_t head, int32_t width, int32_t scaledWidth, int32_t height,
                                        int32_t scaledHeight) {
  ForHead(head, [&](CHwPointer* pointer) {
    // Sizes of 0 or less turn scaling off, which also keeps them from becoming a divisor. So do
    // equal sizes, for which the result would be the same.
    pointer->isScaled = width > 0 && height > 0 && (width != scaledWidth || height != scaledHeight);
    pointer->from = {width, height};
    pointer->to = {scaledWidth, scaledHeight};
    pointer->Follow();
  });
}

void CPointerState::PointerSetHeadRotation(uint32_t head, uint32_t rotation) {
  ForHead(head, [&](CHwPointer* pointer) {
    // An unchanged rotation keeps the caches and the shape.
    if (pointer->rotation == rotation) return;
    pointer->rotation = rotation;
    EmptyCaches(head);
    if (current == pointer) PointerSelectNull();  // until the next shape
  });
}

void CPointerState::PointerSetHeadClip(uint32_t head, const RECTL* clip) {
  ForHead(head, [&](CHwPointer* pointer) {
    pointer->isClipped = clip != nullptr;
    if (clip) {
      pointer->clip = *clip;
      // Set before Follow, so that this very move cuts the image. For a null clip it may still be
      // set from the clip before, and the move then restores the whole image.
      pointer->clipPending = TRUE;
    }
    pointer->Follow();
  });
  EmptyCaches(head);
}

void CPointerState::PointerSetHeadColorMatrix(uint32_t head, const PointerColours* colours) {
  ForHead(head, [&](CHwPointer* pointer) { pointer->SetColorMatrix(pdev, colours); });
  // Colour images are converted differently with a matrix, so those made before can't be used
  // again.
  EmptyCaches(head);
}

// The last that a head is told. One that has joined others gets their shape now.
void CPointerState::PointerSetHeadControlBit(uint32_t head, BOOL on) {
  ForHead(head, [&](CHwPointer* pointer) { pointer->SetControlBit(on); });
  // The current plane is the first of its chain, so its move reaches the heads that joined behind
  // it.
  if (current->flags & kShowsHardware) static_cast<CHwPointer*>(current)->Follow();
}

// ---- Entries --------------------------------------------------------------------------------------------------------

namespace {

// A desktop may lie on more outputs than have pointers.
bool HasPointerOnEveryOutput(CPdev* pdev) {
  int32_t pipes[kBoardHeads];
  HeadPipesOfPdev(pdev, pipes);
  uint32_t shown = 0, attached = 0;
  for (int32_t pipe : pipes) shown += pipe >= 0;
  for (const CBoardPointers::Head& head : pdev->adapter->pointers->heads)
    attached += head.pointers[kMonoPointer]->owner == pdev->draw2d->pointer;
  return attached >= shown;
}

// state->hidden records what the engine asked for and outlasts a change of plane.
void Hide(CPointerState* state) {
  if (!state->hidden) state->current->Hide(FALSE);
  state->hidden = TRUE;
}

// Farther than any desktop reaches. What is computed from it stays in range.
constexpr LONG kFar = 0x8000;
LONG Limit(LONG value) {
  return value > kFar ? kFar : value < -kFar ? -kFar : value;
}

[[gnu::noinline]] POINTL ShownPlace(const CPdev* pdev, POINTL at) {
  if (TurnsPointer(pdev)) DrawContextMapPoint(pdev->transform, &at, nullptr, FALSE);
  return at;
}

// Views of the desktop count the pixels of the mode.
[[gnu::noinline]] void TellViews(CPdev* pdev, LONG x, LONG y) {
  // With doubling, the engine's pixel 100 is pixel 200 of the mode.
  const LONG scale = pdev->transform.active && pdev->transform.flags & kTransformDoubled ? 2 : 1;
  DisplayHeadNotifyConfigs(pdev->displayConfigs, pdev->displayHead, scale * x, scale * y);
}

// FALSE: no view has followed it.
[[gnu::always_inline]] inline BOOL Move(CPdev* pdev, const SURFOBJ* pso, LONG x, LONG y) {
  CPointerState* state = pdev->draw2d->pointer;
  // A negative x is the engine's way to remove the pointer.
  if (x < 0) {
    Hide(state);
    return FALSE;
  }
  if (x > kFar) x = kFar;
  if (y > kFar) y = kFar;
  // With a surface 1080 high, y = -980 means row 100. The views pan there, but the pointer itself
  // is neither moved nor shown.
  if (y < 0) [[unlikely]] {
    // Panning alone, by the graphics engine's convention.
    TellViews(pdev, x, Limit(y) + pso->sizlBitmap.cy);
    return TRUE;
  }
  // Stays TRUE under a transform, where the views' answer isn't asked for, so the caller updates
  // the overlays in any case.
  BOOL isFollowed = TRUE;
  if (!pdev->transform.active) [[likely]] {
    isFollowed = DisplayHeadNotifyConfigs(pdev->displayConfigs, pdev->displayHead, x, y);
  } else {
    TellViews(pdev, x, y);
    const POINTL shown = ShownPlace(pdev, {x, y});
    x = shown.x;
    y = shown.y;
  }
  // Moved before it is shown, so that it doesn't appear at its former place first.
  state->current->Move(x, y);
  if (state->hidden) [[unlikely]] {
    state->current->Show(FALSE);
    state->hidden = FALSE;
  }
  return isFollowed;
}

ULONG SetShape(CPdev* pdev, SURFOBJ* pso, SURFOBJ* psoMask, SURFOBJ* psoColor, XLATEOBJ* pxlo, LONG xHot, LONG yHot,
               LONG x, LONG y, const RECTL* prcl, ULONG fl) {
  // Heads change hands under the lock.
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return SPS_DECLINE;
  CTransferPacer& pacer = pdev->draw2d->pacer;
  if (!(fl & SPS_ANIMATEUPDATE) && !pacer.samplesLeft) pacer.work = 0;

  CPointerState* state = pdev->draw2d->pointer;
  // Hidden before the new shape is selected, because Select would otherwise show it at once.
  if (x < 0) Hide(state);
  const PointerKind kind = !psoColor ? kMonoPointer : fl & SPS_ALPHA ? kAlphaPointer : kColourPointer;
  PointerShape shape = {psoMask, psoColor, pxlo, kind == kAlphaPointer, {0, 0, 0, 0}, {Limit(xHot), Limit(yHot)}};
  // Without a rectangle the whole shape counts. For a mask alone that is half its height, as its
  // two halves lie one above the other.
  if (prcl) shape.rect = *prcl;
  else if (psoColor) shape.rect = {0, 0, psoColor->sizlBitmap.cx, psoColor->sizlBitmap.cy};
  else if (psoMask) shape.rect = {0, 0, psoMask->sizlBitmap.cx, psoMask->sizlBitmap.cy / 2};

  // Works on the finished shape, and has to live until both attempts below are over.
  const CTurnedPointer turned(pdev, &shape);
  CHwPointer* hardware = state->hardware[kind];
  // SetShape comes last in the chain of conditions, so nothing is loaded when the hardware can't
  // serve all outputs.
  BOOL isShown = turned.done && hardware && HasPointerOnEveryOutput(pdev) && hardware->SetShape(pdev, shape);
  if (isShown) state->Select(hardware);
  else if (!(isShown = turned.done && state->mayDraw &&
                       state->drawn.EnginePlaneSetShape(state, shape, ShownPlace(pdev, {Limit(x), Limit(y)}))))
    state->PointerSelectNull();
  // Puts the new image in place with its own hot spot, claims units and applies clips. After
  // SPS_DECLINE the engine shows a pointer of its own.
  Move(pdev, pso, x, y);
  return isShown ? SPS_ACCEPT_NOEXCLUDE : SPS_DECLINE;
}

// A null or drawn plane, a head without an image, a pending clip or a view that follows the
// pointer each need more than registers.
bool MovesByRegisters(const CPdev* pdev) {
  const CPointerPlane* plane = pdev->draw2d->pointer->current;
  return plane->flags & kShowsHardware && static_cast<const CHwPointer*>(plane)->MovesByRegisters() &&
         !IsPointerFollowed(pdev->displayConfigs, pdev->displayHead);
}

// Somebody else has the lock, and may wait for the beam. TRUE: the pointer has moved meanwhile.
[[gnu::noinline]] BOOL MoveMeanwhile(CPdev* pdev, const SURFOBJ* pso, LONG x, LONG y) {
  constexpr uint32_t kRetryMicroseconds = 100;
  // The loop ends when the lock is free or this caller already has it; the normal path then does
  // the move. The relaxed read is a mere hint, and what counts is the borrowed lock.
  for (CAdapter* adapter = pdev->adapter;
       __atomic_load_n(&adapter->lockFlag, __ATOMIC_RELAXED) && !DevLockIsHeld(adapter);
       SleepMicroseconds(kRetryMicroseconds)) {
    const CBorrowedLock lock(adapter);
    // Asked anew in each round, since the holder may change the state in between. The borrowed
    // lock is given back before the sleep.
    if (!lock || !pdev->enabled || !MovesByRegisters(pdev)) continue;
    Move(pdev, pso, x, y);
    return TRUE;
  }
  return FALSE;
}

}  // namespace

ULONG DDICALL DrvSetPointerShape(SURFOBJ* pso, SURFOBJ* psoMask, SURFOBJ* psoColor, XLATEOBJ* pxlo, LONG xHot,
                                 LONG yHot, LONG x, LONG y, RECTL* prcl, ULONG fl) {
  CPdev* pdev = PdevOf(pso->dhpdev);
  const ULONG answer = SetShape(pdev, pso, psoMask, psoColor, pxlo, xHot, yHot, x, y, prcl, fl);
  // By now SetShape has released the device lock.
  OverlaysFollowViews(pdev);
  return answer;
}

void DDICALL DrvMovePointer(SURFOBJ* pso, LONG x, LONG y, RECTL*) {
  CPdev* pdev = PdevOf(pso->dhpdev);
  // A cheap look without the lock. If it misses a holder, the guard below simply waits.
  if (__atomic_load_n(&pdev->adapter->lockFlag, __ATOMIC_RELAXED)) [[unlikely]] {
    if (MoveMeanwhile(pdev, pso, x, y)) return;
  }
  {
    CDevLockGuard lock(pdev);
    // When no view has followed, the overlays stay where they are and the call ends here.
    if (!pdev->enabled || !Move(pdev, pso, x, y)) [[likely]] return;
  }
  OverlaysFollowViews(pdev);
}
