/*
 * Keeps a second surface, the picture, in step with the desktop when what is shown is turned,
 * flipped, doubled or in another pixel format. A drawing is bracketed by DrawContextBindSurface,
 * which notes the changed rectangle in CPdev::transform, and DrawContextFlushUpdate, which copies
 * that rectangle across. In between, CPictureDrawing or DrawContextFill may repeat the drawing on
 * the picture, so that no copy is needed. Drawings on the picture itself go the other way and may
 * stay pending until something else is bound. With a second output, copies to the picture are
 * collected until the miniport asks for them.
 */
#include "driver/draw2d/draw_context.h"

#include <new>

#include "driver/core/geometry.h"
#include "driver/display/head_luts.h"
#include "driver/display/mode_set.h"
#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr uint32_t kTransformFlips = kTransformFlipX | kTransformFlipY;
// Pixels of the picture can't be turned back into the desktop's, or somebody else wants them at once.
constexpr uint32_t kKeepsNothingBack =
    kTransformDeep | kTransformGrey | kTransformTables | kTransformCopy | kTransformMirrored;

// Windows onto a surface are surfaces of their own on its memory.
bool IsOn(const CDevSurface* surface, const CDevSurface* image) {
  // A null surface, as bitmaps have it, is on neither image. A window counts by its parent, so
  // drawing through one is tracked like drawing on the whole.
  return surface && (surface == image || (surface->flags & kDevBorrowed && surface->parent == image));
}

RECTL Whole(const CDevSurface& surface) {
  return {0, 0, static_cast<LONG>(surface.layout.Width()), static_cast<LONG>(surface.layout.Height())};
}

// The answer comes from the head's configuration, when its plan has such a surface.
BOOL QueryHead(CPdev* pdev, uint32_t kind, ModeRecord* mode) {
  // The plan is built in arena memory instead of on the stack. `mode` is filled only when the
  // earlier tests succeed, so callers may read it only after TRUE.
  void* room = ArenaAlloc(pdev, sizeof(CDisplaySurfacePlan));
  if (!room) return FALSE;
  auto* plan = new (room) CDisplaySurfacePlan;
  const BOOL isKnown = PrimaryPlanQuery(pdev, plan) &&
                       (DisplayPlanSlotByKind(plan, kind) || DisplayPlanSlotByKind(plan, kSurfaceDeeperTurned)) &&
                       ShownModeQuery(pdev, mode);
  ArenaRelease(pdev, room);
  return isKnown;
}

// The old turn is cleared only after the head has answered: a failed query keeps it, and a
// repeated one replaces it instead of adding a second. A rotation above 3 leaves the desktop
// unturned.
BOOL DrawContextQueryRotation(CPdev* pdev) {
  constexpr uint32_t kTurns[] = {0, kTransformQuarter, kTransformHalf, kTransformThreeQuarters};
  ModeRecord mode;
  if (!QueryHead(pdev, kSurfaceTurned, &mode)) return FALSE;
  pdev->transform.flags &= ~kTransformTurns;
  if (mode.rotation <= 3) pdev->transform.flags |= kTurns[mode.rotation];
  return TRUE;
}

// Only adds flags and clears none, so it suits a context that has neither deep nor grey set. Mode
// 2 gives grey, mode 3 grey with tables; 0 and anything above 3 add nothing and still succeed.
BOOL DrawContextQueryPixelMode(CPdev* pdev) {
  constexpr uint32_t kModes[] = {0, kTransformDeep, kTransformGrey, kTransformGrey | kTransformTables};
  ModeRecord mode;
  if (!QueryHead(pdev, kSurfaceDeeper, &mode)) return FALSE;
  if (mode.pixelMode <= 3) pdev->transform.flags |= kModes[mode.pixelMode];
  return TRUE;
}

// What of the desktop reaches the picture, and where.
BOOL FindVisible(C2dRenderContext* context) {
  // The picture's extent is turned back into desktop coordinates, cut to the desktop, and the
  // result is mapped forward again. So visibleRect is in desktop pixels and mappedRect is the same
  // area in the picture's. Without a transform, a desktop of 1024 x 768 on a picture of 800 x 600
  // gives {0, 0, 800, 600} for both. On FALSE both keep their old values.
  RECTL shown = Whole(*context->displayedSurface);
  if (context->flags & kTransformMoves) Transform2dRect(*context, &shown, nullptr, TRUE);
  RECTL visible = Whole(*context->drawingSurface);
  if (!RectIntersectWith(&visible, {0, 0, context->size.cx, context->size.cy}) || !RectIntersectWith(&visible, shown))
    return FALSE;
  context->visibleRect = context->mappedRect = visible;
  if (context->flags & kTransformMoves) Transform2dRect(*context, &context->mappedRect, nullptr, FALSE);
  return TRUE;
}

// ---- Windows --------------------------------------------------------------------------------------------------------

LONG WindowStart(LONG at) { return at & -kWindowStep; }

// For a drawing in a window of the desktop: the picture's window that gets it. FALSE when one isn't enough.
BOOL DrawContextSetWindow(C2dRenderContext* context, POINTL window) {
  // updateRect must have been set by DrawContextBindSurface. Nothing is changed before the test
  // below, so after FALSE there is nothing to reset; after TRUE, DrawContextResetWindow has to
  // follow.
  RECTL mapped = context->updateRect;
  if (context->flags & kTransformMoves) Transform2dRect(*context, &mapped, nullptr, FALSE);
  const POINTL start = {WindowStart(mapped.left), WindowStart(mapped.top)};
  // Right and bottom are exclusive, hence the last pixel is tested: a rectangle that ends exactly
  // where the next window starts still fits into this one.
  if (WindowStart(mapped.right - 1) != start.x || WindowStart(mapped.bottom - 1) != start.y) return FALSE;
  context->gdiOrigin = window;
  context->displayOrigin = start;
  DevSurfaceMoveWindow(context->displayedSurface, start);
  return TRUE;
}

// Code that addresses the picture as a whole counts on origins of zero, so a window must not
// outlive the drawing it was set for.
void DrawContextResetWindow(C2dRenderContext* context) {
  context->gdiOrigin = context->displayOrigin = {0, 0};
  DevSurfaceMoveWindow(context->displayedSurface, {0, 0});
}

// ---- Copies ---------------------------------------------------------------------------------------------------------

void CopyPart(CPdev* pdev, CDevSurface* target, CDevSurface* source, const RECTL& part) {
  // Staged copies also serve an oversized target, even if the source alone would do as a texture.
  const bool isTexture = source->width < kTextureSideLimit && source->height < kTextureSideLimit &&
                         !((source->flags | target->flags) & kDevOversize);
  if (isTexture) DrawContextCopyRect(pdev, target, source, part, {0, 0}, TRUE);
  else DrawContextCopyStaged(pdev, target, source, part);
}

// Whole pixels of the desktop.
RECTL WidenToDoubled(const RECTL& rect) {
  // A desktop pixel is 2 x 2 pixels of the picture, and one that is changed in part has to be
  // copied whole. {3, 5, 8, 9} becomes {2, 4, 8, 10}.
  return {rect.left & ~1, rect.top & ~1, (rect.right + 1) & ~1, (rect.bottom + 1) & ~1};
}

// From the picture to the desktop.
void CopyBack(CPdev* pdev, const RECTL& changed) {
  C2dRenderContext& context = pdev->transform;
  // The copy routines take their direction from this field. DrawContextBindSurface therefore sets
  // it for the new drawing only after its copy back.
  context.targetIsDisplayed = TRUE;
  CopyPart(pdev, context.drawingSurface, context.displayedSurface,
           context.flags & kTransformDoubled ? WidenToDoubled(changed) : changed);
}

// With a second output, changes are collected until the miniport asks for them, in a blank. FALSE: not now.
BOOL TakeWaiting(CPdev* pdev, RECTL* changed) {
  // `changed` comes in as this drawing's rectangle and, on TRUE, goes out as the bounds of
  // everything collected. Without a request the rectangle stays in waitingRect for a later call.
  C2dRenderContext& context = pdev->transform;
  if (context.waitingValid) RectUnion(&context.waitingRect, *changed);
  else context.waitingRect = *changed;
  context.waitingValid = TRUE;
  if (!__atomic_load_n(&pdev->shared->mirrorCopyRequest, __ATOMIC_ACQUIRE)) return FALSE;
  *changed = context.waitingRect;
  context.waitingValid = FALSE;
  // The request is answered once: the next drawing collects again until the miniport sets it anew.
  __atomic_store_n(&pdev->shared->mirrorCopyRequest, 0, __ATOMIC_RELEASE);
  if (!(pdev->context2d.operationFlags & kPointerHidden)) {
    const POINTL& window = context.drawingSurface->window;
    // The collected area can reach beyond the present drawing, so the pointer is taken out of all
    // of it, lest it be copied into the picture. The pointer code wants coordinates of the window,
    // waitingRect has those of the whole desktop.
    RECTL seen = *changed;
    RectOffset(&seen, -window.x, -window.y);
    SwCursorExclude(pdev, context.drawingSurface, &seen);
  }
  return TRUE;
}

}  // namespace

// ---- Life -----------------------------------------------------------------------------------------------------------

BOOL DrawContextInit(CPdev* pdev, CDevSurface* drawing, SIZEL size, CDevSurface* displayed, uint32_t flags) {
  // Everything is reset first, including pending and waiting rectangles of an earlier mode. The
  // tests below look at the flags as passed: a turn or depth that the caller gives goes before the
  // head's answer.
  C2dRenderContext& context = pdev->transform;
  context = {};
  context.drawingSurface = drawing;
  context.displayedSurface = displayed;
  context.size = size;
  context.flags = flags;
  if (flags & kTransformAskRotation && !(flags & kTransformTurns) && !DrawContextQueryRotation(pdev)) return FALSE;
  // Mirrored without a direction means left to right.
  if (flags & kTransformMirrored && !(flags & kTransformFlips)) context.flags |= kTransformFlipX;
  if (flags & kTransformAskDepth && !(flags & (kTransformDeep | kTransformGrey)) && !DrawContextQueryPixelMode(pdev))
    return FALSE;
  // Has to follow the queries, which may have added deep or grey: such a picture can't be the only
  // place where a change is kept.
  context.deferrable = !(context.flags & kKeepsNothingBack);
  return context.active = FindVisible(&context);
}

// isPlain lets DrawContextFill use a colour unchanged and without moving a window. It has to be
// found again when a format or kDevOversize changes.
void DrawContextCompare(C2dRenderContext* context) {
  const CDevSurface *drawing = context->drawingSurface, *displayed = context->displayedSurface;
  context->isPlain = drawing->formatCode == displayed->formatCode && !(context->flags & kTransformTables) &&
                     !((drawing->flags | displayed->flags) & kDevOversize);
}

// A new turn moves the visible part, so both rectangles are computed again. If nothing is visible
// any more the context becomes inactive, and only DrawContextInit revives it.
void DrawContextTurn(CPdev* pdev) {
  C2dRenderContext& context = pdev->transform;
  if (!context.active || !(context.flags & kTransformAskRotation) || !DrawContextQueryRotation(pdev)) return;
  context.active = FindVisible(&context);
}

// Collecting starts empty after each switch.
void DrawContextSetMirror(CPdev* pdev, BOOL on) {
  pdev->transform.waitsForBlank = on;
  pdev->transform.waitingValid = FALSE;
}

// ---- Around a drawing -----------------------------------------------------------------------------------------------

void DrawContextBindSurface(CPdev* pdev, CDevSurface* surface, const RECTL* rect, CLIPOBJ* clip, BOOL keepPending) {
  // Comes before the test for an active transform, as watchers want to know of damage without one,
  // too.
  if (pdev->context2d.flags & kWindowsWatched) DamageExpect(pdev, surface, rect, clip);
  C2dRenderContext& context = pdev->transform;
  if (!context.active || !context.copiesEnabled) return;
  // Whichever way this returns early, DrawContextFlushUpdate then finds nothing to copy.
  context.updateValid = FALSE;
  const bool isDrawing = IsOn(surface, context.drawingSurface);
  const bool isDisplayed = !isDrawing && IsOn(surface, context.displayedSurface);

  // Only a further drawing on the picture can leave its changes pending. A null surface brings
  // them back as well, because its drawing may read the desktop.
  if (context.pendingValid && !isDisplayed && !keepPending) {
    context.pendingValid = FALSE;
    const RECTL changed = context.pendingRect;
    const bool wasHidden = pdev->context2d.operationFlags & kPointerHidden;
    // The pointer would otherwise be copied from the picture into the desktop. If the operation
    // has hidden it already, it stays hidden and isn't restored here.
    if (!wasHidden) SwCursorExclude(pdev, context.displayedSurface, &changed);
    CopyBack(pdev, changed);
    if (!wasHidden) SwCursorRestore(pdev);
  }
  context.targetIsDisplayed = isDisplayed;
  if (!isDrawing && !isDisplayed) return;

  // `rect` is relative to the surface's window, the reference to the whole image. With a window at
  // {2048, 0}, {10, 10, 20, 20} becomes {2058, 10, 2068, 20}. The clip stays relative to the
  // window, and targetOrigin is kept to convert it later.
  const RECTL& reference = isDisplayed ? context.mappedRect : context.visibleRect;
  const POINTL& window = surface->window;
  RECTL changed = reference;
  if (rect) {
    changed = *rect;
    RectOffset(&changed, window.x, window.y);
  }
  // A drawing wholly outside the visible part leaves updateValid FALSE and costs no copy.
  context.updateValid = RectIntersectWith(&changed, reference);
  context.updateRect = changed;
  context.updateClip = clip;
  context.targetOrigin = window;
}

void DrawContextFlushUpdate(CPdev* pdev, BOOL mayDefer) {
  C2dRenderContext& context = pdev->transform;
  if (!context.active || !context.updateValid || !context.copiesEnabled) return;
  CDevSurface *drawing = context.drawingSurface, *displayed = context.displayedSurface;
  RECTL changed = context.updateRect;
  CLIPOBJ* clip = context.updateClip;
  // Cleared first: the copy may need memory, and who is evicted for it ends an operation, too.
  context.updateValid = FALSE;
  context.updateClip = nullptr;
  // Without its memory neither surface can take part in a copy, and the noted change is dropped.
  if (!pdev->enabled || !drawing->block || !displayed->block) return;

  const bool isBack = context.targetIsDisplayed;
  // Only drawings on the picture can be put off. They are joined to one bounding rectangle,
  // without their clip, which needn't live longer than the drawing.
  if (isBack && mayDefer && context.deferrable && !context.waitsForBlank) {
    if (context.pendingValid) RectUnion(&context.pendingRect, changed);
    else context.pendingRect = changed;
    context.pendingValid = TRUE;
    return;
  }
  if (!isBack && context.flags & kTransformDoubled)
    TransferPacerCharge(pdev, &pdev->draw2d->pacer, (changed.right - changed.left) * (changed.bottom - changed.top));

  const POINTL origin = context.targetOrigin;
  if (clip && clip->iDComplexity == DC_TRIVIAL) clip = nullptr;
  // A rectangular clip is fully described by its bounds. A complex one is reduced to them when
  // changes are collected, since waitingRect holds just one rectangle.
  if (clip && (clip->iDComplexity == DC_RECT || (context.waitsForBlank && !isBack))) {
    RECTL bounds = clip->rclBounds;
    RectOffset(&bounds, origin.x, origin.y);
    if (!RectIntersectWith(&changed, bounds)) return;
    clip = nullptr;
  }
  // Follows the clipping, so that only the clipped part is collected; from here on `changed` may
  // be larger than this drawing.
  if (context.waitsForBlank && !isBack && !TakeWaiting(pdev, &changed)) return;

  const auto copy = [&](const RECTL& part) {
    if (isBack) CopyBack(pdev, part);
    else CopyPart(pdev, displayed, drawing, part);
  };
  if (!clip) return copy(changed);
  // Clip rectangles are relative to the window: the change is moved there to be cut, and each part
  // is moved back for the copy.
  RectOffset(&changed, -origin.x, -origin.y);
  ForClipRects(clip, changed, [&](RECTL part) {
    RectOffset(&part, origin.x, origin.y);
    copy(part);
    return true;
  });
}

// The tests come first so that no operation is started when there is nothing to do. The request
// stays set here; TakeWaiting clears it when the operation's end flushes the update.
void DrawContextFlushDeferred(CPdev* pdev) {
  C2dRenderContext& context = pdev->transform;
  if (!context.active || !context.waitsForBlank || !context.waitingValid ||
      !__atomic_load_n(&pdev->shared->mirrorCopyRequest, __ATOMIC_ACQUIRE))
    return;
  C2dOperation operation(pdev);
  if (operation.IsDisabled()) return;
  // Made relative to the window, because DrawContextBindSurface adds the window's origin again.
  RECTL bounds = context.waitingRect;
  const POINTL& window = context.drawingSurface->window;
  RectOffset(&bounds, -window.x, -window.y);
  SwCursorExclude(pdev, context.drawingSurface, &bounds);
  // As if this had been drawn: the operation's end copies it to the picture.
  DrawContextBindSurface(pdev, context.drawingSurface, &bounds, nullptr, FALSE);
}

// ---- Drawing twice --------------------------------------------------------------------------------------------------

CPictureDrawing::CPictureDrawing(CPdev* pdev, const CDevSurface* target, uint32_t mix) : pdev_(pdev) {
  // `surface` stays null on each early return, which leaves the work to the copy at the
  // operation's end. updateValid is set by binding the target, so that has to come before.
  C2dRenderContext& context = pdev->transform;
  CDevSurface* displayed = context.displayedSurface;
  if (!context.active || !context.updateValid || !context.copiesEnabled || context.waitsForBlank ||
      context.targetIsDisplayed || !pdev->enabled || !displayed->block ||
      displayed->bytesPerPixel != target->bytesPerPixel)
    return;
  hasRegions_ = pdev->headLuts && pdev->headLuts->valid;
  isDeep_ = displayed->formatCode == kDeepCode && target->formatCode != kDeepCode;
  // Colours that are mixed with what is there can't be converted before.
  if (mix != kMixCopy && (hasRegions_ || isDeep_ || context.flags & kTransformGrey)) return;
  hasWindow_ = (displayed->flags | target->flags) & kDevOversize;
  // Fails when the change spans several windows of the picture.
  if (hasWindow_ && !DrawContextSetWindow(&context, target->window)) return;
  // Back to the target's own coordinates, in which ForParts gets its rectangles: {2058, 10, 2068,
  // 20} with an origin of {2048, 0} gives {10, 10, 20, 20}.
  visible_ = context.updateRect;
  RectOffset(&visible_, -context.targetOrigin.x, -context.targetOrigin.y);
  // Set last: the destructor takes it as the sign that a window may have to be reset.
  surface = displayed;
}

CPictureDrawing::~CPictureDrawing() {
  if (!surface) return;
  if (hasWindow_) DrawContextResetWindow(&pdev_->transform);
  // Cancels the copy at the operation's end. Whoever got a usable object must therefore have drawn
  // every part, or have called LeaveToCopy.
  if (isWhole_) pdev_->transform.updateValid = FALSE;
}

uint32_t CPictureDrawing::Deepened(uint32_t colour, const GammaRamp1024* ramps) const {
  return DeepColour(colour, pdev_->transform.flags & kTransformGrey, ramps);
}

void CPictureDrawing::DrawRegions(const RECTL& part, void* to,
                                  void (*draw)(void* to, const RECTL& mapped, const GammaRamp1024* ramps)) const {
  // Splits a part where the head's ramps change and draws each piece with its own. `to` is the
  // caller's functor without its type, which keeps this loop out of the template.
  const POINTL& origin = pdev_->transform.gdiOrigin;
  if (!HeadRegionBegin(pdev_->headLuts, &part, &origin)) return;
  HeadRegion region;
  BOOL hasMore;
  do {
    // The last region comes together with FALSE, so it has to be drawn before the loop ends.
    hasMore = HeadRegionNext(pdev_->headLuts, &region);
    draw(to, Mapped(region.rect), region.ramps);
  } while (hasMore);
}

namespace {

// Nothing has to be copied before, and nothing will have to be.
inline bool IsPlainFill(const C2dRenderContext& context, const CDevSurface* surface, const RECTL& rect,
                        const CLIPOBJ* clip) {
  // The rectangle must lie wholly inside the visible part, as the short way doesn't cut it.
  // Windows onto the desktop don't qualify, only the drawing surface itself.
  const RECTL& visible = context.visibleRect;
  return surface == context.drawingSurface && context.isPlain && context.active && context.copiesEnabled &&
         !(context.pendingValid | context.waitsForBlank) && context.displayedSurface->block &&
         (!clip || clip->iDComplexity == DC_TRIVIAL) && rect.left >= visible.left && rect.top >= visible.top &&
         rect.right <= visible.right && rect.bottom <= visible.bottom;
}

// The general way, kept out of line so that plain fills stay short. It notes the update first, and
// CPictureDrawing cancels it if the fill could be repeated.
[[gnu::noinline]] void FillPicture(CPdev* pdev, CDevSurface* surface, const RECTL& rect, CLIPOBJ* clip, uint32_t colour,
                                   uint32_t mix) {
  DrawContextBindSurface(pdev, surface, &rect, clip, FALSE);
  CPictureDrawing picture(pdev, surface, mix);
  if (!picture) return;
  BindTarget(picture.surface);
  // Other mixes read the pixels that are there, so earlier drawing has to be finished.
  if (mix != kMixCopy) Synchronise(pdev->commandRing);
  // targetSlot is valid only once the surface is bound.
  const uint32_t control = picture.surface->targetSlot | mix << kControlMixShift;
  picture.ForParts(rect, clip, [&](const RECTL& part, const GammaRamp1024* ramps) {
    EmitRectangle(pdev, control, picture.ColourFor(colour, ramps), part);
  });
}

}  // namespace

void DrawContextFill(CPdev* pdev, CDevSurface* surface, const RECTL& rect, CLIPOBJ* clip, uint32_t colour,
                     uint32_t mix) {
  if (pdev->context2d.flags & kWindowsWatched) DamageExpect(pdev, surface, &rect, clip);
  const C2dRenderContext& context = pdev->transform;
  if (!IsPlainFill(context, surface, rect, clip)) return FillPicture(pdev, surface, rect, clip, colour, mix);
  CDevSurface* displayed = context.displayedSurface;
  BindTarget(displayed);
  if (mix != kMixCopy) Synchronise(pdev->commandRing);
  // Turned within the desktop's size first, and doubled after that. Unturned, {10, 20, 30, 40}
  // fills {20, 40, 60, 80} of a doubled picture.
  RECTL shown = TurnedRect(rect, context.flags, context.size.cx, context.size.cy);
  if (context.flags & kTransformDoubled) shown = {2 * shown.left, 2 * shown.top, 2 * shown.right, 2 * shown.bottom};
  EmitRectangle(pdev, displayed->targetSlot | mix << kControlMixShift, colour, shown);
}
