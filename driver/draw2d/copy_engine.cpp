/*
 * Copies pixels between device surfaces and bitmaps, with the 2D engine where it can and the
 * graphics engine otherwise. Both entries lead to CopyBits, which crops the rectangle and has
 * CopyByEngine choose a kernel and run it under the device lock. The Outcome that comes back
 * decides what follows: nothing more, a detour through a bitmap, a copy of the whole desktop, or
 * the graphics engine. CopyInTwoSteps and CopyDesktop call CopyBitsEngine again, the former with
 * the lock held, so the lock has to allow nesting.
 */
#include "driver/draw2d/copy_engine.h"

#include "driver/core/entries.h"
#include "driver/core/geometry.h"
#include "driver/display/palette.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/dev_bitmap.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/surface/dma_transfer.h"

// Cuts the rectangle to target, source and clip, and moves the start along with it. FALSE means
// that nothing is left; `to` may have been changed by then, `from` not.
bool CropCopy(const SURFOBJ* psoDst, const SURFOBJ* psoSrc, const CLIPOBJ* pco, RECTL* to, POINTL* from) {
  // The way from a target pixel to its source pixel, which cropping doesn't change. It brings the
  // source's bounds into the target's coordinates: from.x = -5 and to.left = 0 give dx = -5, so
  // the source begins at x = 5, and the copy ends up with to.left = 5 and from.x = 0.
  const LONG dx = from->x - to->left, dy = from->y - to->top;
  const SIZEL &target = psoDst->sizlBitmap, &source = psoSrc->sizlBitmap;
  if (!RectIntersectWith(to, {0, 0, target.cx, target.cy}) ||
      !RectIntersectWith(to, {-dx, -dy, source.cx - dx, source.cy - dy}))
    return false;
  if (pco && pco->iDComplexity != DC_TRIVIAL && !RectIntersectWith(to, pco->rclBounds)) return false;
  *from = {to->left + dx, to->top + dy};
  return true;
}

namespace {

constexpr uint32_t kNoAcceleration = 5;  // of QDA_ACCELERATION_LEVEL: from there on the graphics engine copies

// Owns nothing. `rect` and `start` are the caller's or the cropped ones in CopyBits, and
// everything here has to outlive the call.
struct Copy {
  SURFOBJ *to, *from;
  CLIPOBJ* clip;
  XLATEOBJ* translation;
  const RECTL* rect;
  const POINTL* start;  // in the source
  const CopyState& state;
};

// NotTaken leaves the target untouched, while Incomplete may have drawn some parts. The last two
// ask for another way, and CopyBits finds them with >=, so they have to stay at the end.
enum class Outcome { Done, NotTaken, Incomplete, InTwoSteps, WholeDesktop };

// Nothing is to be cropped, as with most copies.
inline bool IsVisible(const Copy& copy) {
  const RECTL& to = *copy.rect;
  const POINTL& from = *copy.start;
  const SIZEL &target = copy.to->sizlBitmap, &source = copy.from->sizlBitmap;
  // The OR is negative as soon as one of the four is, so one comparison tests them all. It also
  // makes the unsigned sums for the source valid: from.x = 90 and a width of 20 give 110, too much
  // for a source 100 wide.
  return (!copy.clip || copy.clip->iDComplexity == DC_TRIVIAL) && (to.left | to.top | from.x | from.y) >= 0 &&
         to.left < to.right && to.right <= target.cx && to.top < to.bottom && to.bottom <= target.cy &&
         static_cast<ULONG>(from.x) + (to.right - to.left) <= static_cast<ULONG>(source.cx) &&
         static_cast<ULONG>(from.y) + (to.bottom - to.top) <= static_cast<ULONG>(source.cy);
}

bool IsTrivial(const XLATEOBJ* translation) { return !translation || translation->flXlate & XO_TRIVIAL; }

// Kernel for a bitmap on its way to the device, or null. The order of the tests matters, as later
// ones rely on what earlier ones ruled out.
[[gnu::noinline]] CopyKernel* ChooseUpload(const Copy& copy, const CDevSurface* target) {
  CPdev* pdev = target->pdev;
  const ULONG to = copy.to->iBitmapFormat, from = copy.from->iBitmapFormat;
  // No translation object means that the colours stay as they are.
  const ULONG how = copy.translation ? copy.translation->flXlate : XO_TRIVIAL;
  const bool isRow = copy.rect->bottom - copy.rect->top == 1 && (!copy.clip || copy.clip->iDComplexity == DC_TRIVIAL);
  const bool isPlain = copy.state.rop4 == kSourceCopy && !copy.state.isTransparent;
  // Comes before the test for the ring, so a single row of indexed pixels gets its kernel without
  // one.
  if (isRow && isPlain && from == BMF_8BPP && how & XO_TABLE) return CopyBitsScanline8;
  if (!UploadRing(target)) return nullptr;
  const bool sendsGreys = pdev->sendsGreyBytes && to == BMF_32BPP;
  if (to == from && how & XO_TRIVIAL) return sendsGreys ? Upload3dCopy : UploadCopy;
  // Formats up to 8 bits hold indices, which mean nothing without a table.
  if (from <= BMF_8BPP) {
    if (!(how & XO_TABLE)) return nullptr;
    // For 8-bit pixels the grey palette is the exception: there an 8-bit target gets
    // UploadTranslate.
    if (from == BMF_8BPP && !(to == BMF_8BPP && pdev->palette->isGrey)) return Upload3dPalette8;
    return from == BMF_1BPP ? UploadMono : UploadTranslate;
  }
  // From here on pixels hold colours, and only flags of 0 or with XO_TRIVIAL go on.
  if (pdev->surfaceCode == kDeepCode || (how && !(how & XO_TRIVIAL))) return nullptr;
  if (to != BMF_8BPP) return from != BMF_24BPP ? nullptr : sendsGreys ? Upload3dCopy : UploadTranslate;
  // Sources of 24 or 32 bits can become grey if the palette is grey, too. A transparent copy
  // can't.
  const bool isGrey = from != BMF_16BPP && pdev->palette->isGrey && !copy.state.isTransparent;
  return isGrey && pdev->draw2d->turnsGrey ? UploadToGrey8 : nullptr;
}

[[gnu::noinline]] CopyKernel* ChooseDownload(const Copy& copy) {
  // The CPU or the engine just overwrites the bitmap here, so neither another ROP nor transparency
  // is possible.
  if (copy.state.rop4 != kSourceCopy || copy.state.isTransparent) return nullptr;
  if (copy.to->iBitmapFormat == copy.from->iBitmapFormat) return IsTrivial(copy.translation) ? DownloadCopy : nullptr;
  const bool isMono = copy.to->iBitmapFormat == BMF_1BPP && copy.translation && copy.translation->flXlate & XO_TO_MONO;
  return isMono ? DownloadToMono : nullptr;
}

// Between two 8-bit surfaces with different palettes. The translation isn't null, because
// ChooseKernel comes here only if it isn't trivial. All 256 entries are required, so that each
// index has one.
[[gnu::noinline]] CopyKernel* ChooseTranslation(const Copy& copy, const CDevSurface* target,
                                                const CDevSurface* source) {
  const bool isPossible = target->format == BMF_8BPP && source->format == BMF_8BPP && !IsSameImage(target, source) &&
                          !copy.state.isTransparent && source->width < kTextureSideLimit &&
                          source->height < kTextureSideLimit &&
                          copy.translation->flXlate & XO_TABLE && copy.translation->cEntries == 256;
  return isPossible && HasColourUnits(source->pdev) ? ScreenBltPalette8 : nullptr;
}

// Null: it is up to the graphics engine.
[[gnu::always_inline]] inline CopyKernel* ChooseKernel(const Copy& copy, const CDevSurface* target,
                                                       const CDevSurface* source) {
  if (target && source) return IsTrivial(copy.translation) ? ScreenBlt : ChooseTranslation(copy, target, source);
  return target ? ChooseUpload(copy, target) : source ? ChooseDownload(copy) : nullptr;
}

// Inside of one image no part may be drawn over before it was read.
ULONG PartsOrder(const Copy& copy, const CDevSurface* target, const CDevSurface* source) {
  // In different images nothing can be overwritten too early, so the clip may come in the order
  // that suits it.
  if (!target || !source || !IsSameImage(target, source)) return CD_ANY;
  // A copy from (0, 0) to (10, 10) comes from above and from the left. CD_LEFTUP then draws the
  // lowest and rightmost parts first, whose sources the other parts would cover.
  const bool fromAbove = copy.start->y < copy.rect->top, fromLeft = copy.start->x < copy.rect->left;
  if (fromAbove) return fromLeft ? CD_LEFTUP : CD_RIGHTUP;
  return fromLeft ? CD_LEFTDOWN : CD_RIGHTDOWN;
}

// Makes the same copy in the CPU's copy of a small surface, which so stays valid.
void DevSurfaceEngineBlt(const Copy& copy, CDevSurface* target, SURFOBJ* from) {
  // Copies, because the graphics engine's calls take pointers to rectangles and points that aren't
  // const.
  RECTL rect = *copy.rect;
  POINTL start = *copy.start;
  target->flags |= kDevCpuCopy;
  SURFOBJ* mapped = DevSurfaceMapForEngine(target, TRUE);
  const BOOL isDrawn =
      mapped && (copy.state.rop4 == kSourceCopy ? EngCopyBits(mapped, from, copy.clip, copy.translation, &rect, &start)
                                                : EngBitBlt(mapped, from, nullptr, copy.clip, copy.translation, &rect,
                                                            &start, nullptr, nullptr, nullptr, copy.state.rop4));
  if (mapped) DevSurfaceUnmapForEngine(target);
  // If the mapping or the drawing failed, the CPU's copy lacks this blit and must not pass for the
  // picture.
  if (!isDrawn) target->flags &= ~kDevCpuCopy;
}

// Through a clip, or from a bitmap.
__attribute__((noinline)) BOOL CopyParts(const Copy& copy, CopyKernel* kernel, SURFOBJ* to, SURFOBJ* from) {
  CDevSurface *target = DevSurfaceOf(*to), *source = DevSurfaceOf(*from);
  // Noted before the kernel runs. Transparent and swapped copies are left out, since
  // DevSurfaceEngineBlt can't repeat them with the calls it uses.
  const bool hasCopy =
      target && !source && target->flags & kDevCpuCopy && !copy.state.isTransparent && !copy.state.swapsRedBlue;
  const auto draw = [&](const RECTL& part) {
    // Each part starts as far into the source as it lies inside the rectangle: with rect.left =
    // 10, start.x = 5 and part.left = 30, it is 25.
    const POINTL start = {copy.start->x + part.left - copy.rect->left, copy.start->y + part.top - copy.rect->top};
    return kernel(to, from, copy.translation, part, start, copy.state) != FALSE;
  };
  // A clip of one rectangle needs no enumeration, because CropCopy has cut the copy to its bounds
  // already.
  const bool isWhole = !copy.clip || copy.clip->iDComplexity != DC_COMPLEX;
  if (isWhole ? !draw(*copy.rect) : !ForClipRects(copy.clip, *copy.rect, draw, PartsOrder(copy, target, source)))
    return FALSE;
  if (hasCopy) DevSurfaceEngineBlt(copy, target, from);
  return TRUE;
}

// What is drawn on the doubled picture itself is damage of the desktop's windows, too.
__attribute__((noinline, cold)) void TellWatchers(const Copy& copy) {
  const CDevSurface* target = DevSurfaceOf(*copy.to);
  CPdev* pdev = target->pdev;
  const C2dRenderContext& context = pdev->transform;
  RECTL visible;
  // Goes on only for drawing on the display itself while a doubled transform is active. The
  // surface that the transform draws from and copies inside one surface are left out.
  if (!context.active || !(context.flags & kTransformDoubled) || !(target->flags & kDevDisplay) ||
      target->block == context.drawingSurface->block || target == DevSurfaceOf(*copy.from) ||
      !ClipRectTrivial(copy.clip, copy.to, *copy.rect, &visible))
    return;
  // Takes the part by value, since it is widened and then transformed in place.
  const auto tell = [&](RECTL part) {
    part = {part.left, part.top, part.right + 1, part.bottom + 1};  // half a pixel counts
    Transform2dRect(context, &part, nullptr, TRUE);
    DamageNotifyRect(pdev, part, nullptr);
    return true;
  };
  if (IsComplex(copy.clip)) ForClipRects(copy.clip, visible, tell);
  else tell(visible);
}

// A copy of exactly one pixel at the agreed position stands for the whole desktop: for (100, 50)
// that is the rectangle {100, 50, 101, 51}.
bool IsForWholeDesktop(const Copy& copy, const CPdev* pdev) {
  const auto [x, y] = pdev->draw2d->wholeCopy.at;
  return RectEqual(*copy.rect, {x, y, x + 1, y + 1});
}

// Before a copy on a device with duties. TRUE: the copy was made on the surface that shows the desktop, and that is
// enough.
__attribute__((noinline, cold)) BOOL FulfilDuties(const Copy& copy, CPdev* pdev, CDevSurface* target,
                                                  CDevSurface* source) {
  // Comes first, so that the cursor is neither copied from the source nor drawn over in the
  // target.
  SwCursorExcludeCopy(pdev, target, source, copy.rect, copy.start);
  // Copies inside one surface can be made on the transformed picture directly. FALSE from there
  // means that the kernel still has to run.
  if (target && target == source) {
    if (pdev->context2d.flags & kWindowsWatched) DamageExpect(pdev, target, copy.rect, copy.clip);
    return ScreenCopyTransformed(target, *copy.rect, *copy.start, copy.clip, PartsOrder(copy, target, source),
                                 copy.state);
  }
  // The target is null here if the copy goes to a bitmap.
  DrawContextBindSurface(pdev, target, copy.rect, copy.clip, FALSE);
  if (target) TellWatchers(copy);  // they can't look before the operation ends
  return FALSE;
}

[[gnu::always_inline]] inline Outcome CopyByEngine(const Copy& copy, CPdev* pdev) {
  SURFOBJ *to = copy.to, *from = copy.from;
  CDevSurface *target = DevSurfaceOf(*to), *source = DevSurfaceOf(*from);
  if (pdev->accelerationLevel >= kNoAcceleration) [[unlikely]] return Outcome::NotTaken;

  C2dOperation operation(pdev);
  const uint32_t flags = (target ? target->flags : 0) | (source ? source->flags : 0);
  if (flags & (kDevEvicted | kDevOversize)) [[unlikely]] {
    // Oversize can't be cured by bringing a surface back, so this comes before any attempt.
    if (flags & kDevOversize) return Outcome::NotTaken;
    // Only now: until the operation has the device lock, somebody who needs memory may still evict a surface.
    TakeEvicted(&target, &to);
    // Surface and object may both change here. That is why the kernel is chosen afterwards and
    // gets the local `to` and `from`, not those of the copy.
    TakeEvicted(&source, &from);
    if (!to || !from) return Outcome::NotTaken;
  }
  CopyKernel* kernel = ChooseKernel(copy, target, source);
  if (!kernel) {
    const bool isOfSameKind = to->iBitmapFormat == from->iBitmapFormat && IsTrivial(copy.translation);
    // A detour helps if pixels of the device need other colours or another format. With the same
    // format and colours it would end here again, and transparency would be lost on the way.
    return source && !isOfSameKind && !copy.state.isTransparent ? Outcome::InTwoSteps : Outcome::NotTaken;
  }

  if (operation.HasDuties()) [[unlikely]] {
    if (operation.IsDisabled()) return Outcome::Done;
    // Before the duties, because the one pixel itself is not going to be drawn.
    if (pdev->draw2d->wholeCopy.isArmed && IsForWholeDesktop(copy, pdev)) return Outcome::WholeDesktop;
    if (FulfilDuties(copy, pdev, target, source)) {
      operation.Drew(target, copy.rect);
      return Outcome::Done;
    }
  }
  const bool isWhole = !copy.clip || copy.clip->iDComplexity != DC_COMPLEX;
  // A copy from the device that needs no enumeration skips CopyParts. Uploads go through it even
  // when whole, since it also keeps the CPU's copy of the target up to date.
  const BOOL isDone = source && isWhole ? kernel(to, from, copy.translation, *copy.rect, *copy.start, copy.state)
                                        : CopyParts(copy, kernel, to, from);
  // The caller's rectangle is still there when the operation ends.
  operation.Drew(target, copy.rect);
  // The drawing was reported even if the kernel failed, as some of the parts may have arrived.
  return isDone ? Outcome::Done : Outcome::Incomplete;
}

// Colours are translated on the way from or to a bitmap only, and the CPU doesn't have to read video memory.
__attribute__((noinline, cold)) Outcome CopyInTwoSteps(const Copy& copy, CPdev* pdev) {
  // A disabled device would leave the bitmap between the steps as it is, and that is memory of somebody's.
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return Outcome::NotTaken;
  // The rectangle moved to the origin: {10, 20, 110, 70} needs a bitmap of 100 by 50.
  RECTL all = {0, 0, copy.rect->right - copy.rect->left, copy.rect->bottom - copy.rect->top};
  SURFOBJ* between = DibCreate(pdev, {all.right, all.bottom}, copy.from->iBitmapFormat);
  if (!between) return Outcome::NotTaken;
  Outcome outcome = Outcome::NotTaken;
  RECTL to = *copy.rect;
  POINTL start = *copy.start, origin = {0, 0};
  // Source and bitmap have the same format and there is no translation, so this step can't ask for
  // two steps again. Clip and translation wait for the second one.
  if (CopyBitsEngine(between, copy.from, nullptr, nullptr, &all, &start, {.swapsRedBlue = copy.state.swapsRedBlue})) {
    const BOOL isDone = DevSurfaceOf(copy.to)
                            ? CopyBitsEngine(copy.to, between, copy.clip, copy.translation, &to, &origin, copy.state)
                            : EngBitBlt(copy.to, between, nullptr, copy.clip, copy.translation, &to, &origin, nullptr,
                                        nullptr, nullptr, copy.state.rop4);
    // Only a failed second step can have touched the target. After a failed first one the copy
    // still counts as not taken.
    outcome = isDone ? Outcome::Done : Outcome::Incomplete;
  }
  DibDelete(between);
  return outcome;
}

__attribute__((noinline, cold)) Outcome CopyDesktop(const Copy& copy, CPdev* pdev) {
  // Armed for one copy. It is cleared before CopyBitsEngine runs, which passes the same test
  // again.
  pdev->draw2d->wholeCopy.isArmed = FALSE;
  CDevSurface* desktop = &pdev->draw2d->primary;
  SURFOBJ from = ObjectOf(desktop);
  from.dhpdev = HandleOf(pdev);
  from.iType = STYPE_DEVICE;
  const SIZEL& target = copy.to->sizlBitmap;
  RECTL all = {0, 0, static_cast<LONG>(desktop->width), static_cast<LONG>(desktop->height)};
  // A smaller target gets the upper left part: a desktop of 1920 by 1080 and a bitmap of 800 by
  // 600 make {0, 0, 800, 600}.
  RectIntersectWith(&all, {0, 0, target.cx, target.cy});
  POINTL origin = {0, 0};
  // After a failure the copy of one pixel that was asked for is still made in the ordinary way.
  return CopyBitsEngine(copy.to, &from, nullptr, nullptr, &all, &origin, kPlainCopy) ? Outcome::Done
                                                                                     : Outcome::NotTaken;
}

// The engine's rate is taken from copies inside one surface, for which it needs nobody else.
__attribute__((noinline, cold)) Outcome CopyMeasured(const Copy& copy, CPdev* pdev) {
  CDevLockGuard lock(pdev);
  CTransferPacer& pacer = pdev->draw2d->pacer;
  // CopyBits looked at this without the lock, so another thread may have taken the last sample in
  // between.
  if (!pacer.samplesLeft) return CopyByEngine(copy, pdev);
  StopwatchStart(&pacer.stopwatch);
  pacer.work = 0;
  const Outcome outcome = CopyByEngine(copy, pdev);
  if (outcome == Outcome::Done && copy.to->dhsurf == copy.from->dhsurf) TransferPacerMeasure(pdev, &pacer);
  return outcome;
}

// Gets the caller's rectangle and start, not the cropped ones, as the graphics engine crops by the
// clip itself.
__attribute__((noinline, cold)) BOOL CopyByGraphicsEngine(const Copy& copy, RECTL* rect, POINTL* start) {
  const BOOL isDone = copy.state.rop4 == kSourceCopy
                          ? DdiCallExecute(DdiCopyBits(copy.to, copy.from, copy.clip, copy.translation, rect, start))
                          : DdiCallExecute(DdiBitBlt(copy.to, copy.from, nullptr, copy.clip, copy.translation, rect,
                                                     start, nullptr, nullptr, nullptr, copy.state.rop4));
  // No operation holds the watchers back here, so they are told when the picture is there.
  if (DevSurfaceOf(*copy.to)) TellWatchers(copy);
  return isDone;
}

[[gnu::always_inline]] inline BOOL CopyBits(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo,
                                            RECTL* prclDst, POINTL* pptlSrc, const CopyState& state) {
  const CDevSurface *target = DevSurfaceOf(*psoDst), *source = DevSurfaceOf(*psoSrc);
  const bool isCopy = state.rop4 == kSourceCopy;
  if (target || source) {
    Copy copy = {psoDst, psoSrc, pco, pxlo, prclDst, pptlSrc, state};
    RECTL rect;
    POINTL start;
    // `rect` and `start` are filled and used only if something has to be cropped, and they live
    // until the copy is over.
    if (!IsVisible(copy)) {
      rect = *prclDst;
      start = *pptlSrc;
      // Nothing to draw is a success.
      if (!CropCopy(psoDst, psoSrc, pco, &rect, &start)) return TRUE;
      copy.rect = &rect;
      copy.start = &start;
    }
    CPdev* pdev = (source ? source : target)->pdev;
    Outcome outcome = pdev->draw2d->pacer.samplesLeft ? CopyMeasured(copy, pdev) : CopyByEngine(copy, pdev);
    if (outcome >= Outcome::InTwoSteps) [[unlikely]]
      outcome = outcome == Outcome::InTwoSteps ? CopyInTwoSteps(copy, pdev) : CopyDesktop(copy, pdev);
    if (outcome == Outcome::Done) return TRUE;
    // Only what replaces the target can be drawn once more over the part that was done.
    if (outcome == Outcome::Incomplete && !isCopy) return FALSE;
    if (pdev->transform.active && !(state.isTransparent | state.swapsRedBlue))
      return CopyByGraphicsEngine(copy, prclDst, pptlSrc);
  }
  // The calls below know neither transparency nor swapped colours, so the caller has to find
  // another way.
  if (state.isTransparent | state.swapsRedBlue) return FALSE;
  if (isCopy) return DdiCallExecute(DdiCopyBits(psoDst, psoSrc, pco, pxlo, prclDst, pptlSrc));
  return DdiCallExecute(
      DdiBitBlt(psoDst, psoSrc, nullptr, pco, pxlo, prclDst, pptlSrc, nullptr, nullptr, nullptr, state.rop4));
}

}  // namespace

// For the driver's own callers, who may ask for a ROP, transparency or swapped colours. FALSE can
// mean that parts were drawn.
BOOL CopyBitsEngine(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst, POINTL* pptlSrc,
                    const CopyState& state) {
  return CopyBits(psoDst, psoSrc, pco, pxlo, prclDst, pptlSrc, state);
}

BOOL DDICALL DrvCopyBits(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                         POINTL* pptlSrc) {
  // Copies of the graphics engine carry no wishes beyond the translation, so the last fallback
  // stays open to them.
  return CopyBits(psoDest, psoSrc, pco, pxlo, prclDest, pptlSrc, kPlainCopy);
}
