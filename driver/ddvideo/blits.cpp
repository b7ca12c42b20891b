/*
 * Turns DirectDraw blit calls into transfer requests, and answers whether a surface is still busy.
 * Under the device lock, a blit is put off as still drawing while the screen, an earlier
 * presentation or a pending flip stands in its way. Otherwise one request is built, a fill, an
 * upload from system memory, a plain copy or a 3D blit, and carried out. A blit that fits none of
 * these is left unhandled. After a success the mirror, the source's presentation ring and the
 * followers of the desktop are told, in that order.
 */
#include "driver/ddvideo/blits.h"

#include "driver/chip/serials.h"
#include "driver/core/geometry.h"
#include "driver/ddvideo/commands/command_surfaces.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/deep_colour.h"
#include "driver/ddvideo/mirror/mirror_device.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/scaler/back_end_scaler.h"
#include "driver/ddvideo/vertical_blank.h"
#include "driver/display/flip_controller.h"
#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/draw_users.h"

namespace {

// Refuses empty and reversed rectangles as well as those that reach outside. On a surface 640
// wide, a left of -1 becomes 4294967295, which is not below a right of 10, so the first test
// fails.
bool Holds(const CSurface* surface, const RECTL& r) {
  // Negative sides are very large ones here.
  const auto left = static_cast<uint32_t>(r.left), right = static_cast<uint32_t>(r.right);
  const auto top = static_cast<uint32_t>(r.top), bottom = static_cast<uint32_t>(r.bottom);
  return left < right && right <= surface->width && top < bottom && bottom <= surface->height;
}

bool RectSizesDiffer(const RECTL& a, const RECTL& b) {
  return a.right - a.left != b.right - b.left || a.bottom - a.top != b.bottom - b.top;
}

// ---- Formats --------------------------------------------------------------------------------------------------------

bool HasPlanes(const CFormatDesc& format) { return format.id == Format::YV12 || format.id == Format::NV12; }

// Formats that differ in what their colours mean, not in how they are stored.
bool HasSameBlocks(uint32_t a, uint32_t b) {
  // DXT2 and DXT4 hold premultiplied colours in the block layouts of DXT3 and DXT5, so they count
  // as those. Other formats stand for themselves.
  const auto stored = [](uint32_t id) {
    return id == Format::DXT2 ? uint32_t{Format::DXT3} : id == Format::DXT4 ? uint32_t{Format::DXT5} : id;
  };
  return stored(a) == stored(b);
}

// ---- Presentations --------------------------------------------------------------------------------------------------
// Blits that show a frame in a window. The processor may be a few of them ahead.

void NotePresentation(CSurface* source) {
  // The new entry overwrites the oldest one in the ring. Clearing isBlankPassed makes the next
  // presentation from this source ask about the blank again.
  PresentationRing& ring = source->presentations;
  uint32_t use = kLastUse;
  GpuResourceFencePending(source, &use);
  ring.newest = (ring.newest + 1) % PresentationRing::kMost;
  ring.uses[ring.newest] = use;
  ring.isBlankPassed = 0;
}

BOOL FlipStillPending(CPdev* pdev, CSurface* source) {
  PresentationRing& ring = source->presentations;
  // Once the blank has passed, the answer is kept until the next NotePresentation, so a caller
  // that retries while waiting for the fence doesn't test the blank again.
  if (!ring.isBlankPassed) {
    if (DdVblankFlipBusy(pdev, &ring.blank, 0, FALSE)) return TRUE;
    ring.isBlankPassed = 1;
  }
  // The slot after the newest is the oldest remembered presentation. Were kMost 3 and newest 2,
  // slot 0 would be tested. The next frame waits until that one has been drawn.
  return !FencePassed(pdev->shared, ring.uses[(ring.newest + 1) % PresentationRing::kMost]);
}

// ---- What a blit becomes --------------------------------------------------------------------------------------------

bool MakeFill(XferRequest* request, const DD_BLTDATA& data, DWORD value) {
  // Can't fail: Run has already checked the rectangle. It returns true only to fit into Run's
  // chain of choices.
  BlitDescInit(request, XferRequest::Fill);
  request->fill.rectangle = data.rDest;
  request->fill.value = value;
  return true;
}

// Takes pixels from system memory as they are. There is no conversion, stretching or colour key
// here, so the formats must match and both rectangles must have the same size.
bool MakeUpload(XferRequest* request, const DD_BLTDATA& data, const CFormatRegistry* formats) {
  const DD_SURFACE_GLOBAL& source = *data.lpDDSrcSurface->lpGbl;
  const CFormatDesc* format = FormatForSurface(formats, source.ddpfSurface);
  const CSurface* destination = request->destination;
  const CFormatDesc* seen = (destination->eightBits ? destination->eightBits : destination)->format;  // by applications
  const RECTL& from = data.rSrc;
  // The signed comparisons come first: with left at least 0 and right above it, the casts to DWORD
  // can't turn a negative side into a large one.
  const bool isInside = from.left >= 0 && from.top >= 0 && from.left < from.right && from.top < from.bottom &&
                        static_cast<DWORD>(from.right) <= source.wWidth &&
                        static_cast<DWORD>(from.bottom) <= source.wHeight;
  if (!format || format->id != seen->id || !isInside || RectSizesDiffer(from, data.rDest)) return false;
  auto* pixels = reinterpret_cast<uint8_t*>(source.fpVidMem);
  // Compressed images tell their size in the pitch's place, and have no gaps between their rows.
  const bool hasBlocks = format->formatClass == kFormatCompressed;
  // For compressed images this is the bytes per line of pixels, not per row of blocks. With 4 bits
  // per pixel and a width of 10 there are 3 blocks across, and 3 * 4 / 2 gives 6. A bottom of 10
  // is rounded up to 12 lines by a block side of 4, which makes 72 bytes: 3 rows of 3 blocks of 8
  // bytes.
  const uint32_t pitch =
      hasBlocks ? (source.wWidth + 3) / 4 * format->bitsPerPixel / 2 : static_cast<uint32_t>(source.lPitch);
  // Other addresses would be read without a guard.
  const uint64_t bytes = uint64_t{pitch} * AlignUp(static_cast<uint32_t>(from.bottom), FormatBlockSide(*format));
  // The product is formed in 64 bits so that it can't wrap, and is refused when the cast to 32
  // bits would cut it. A negative lPitch becomes at least 2^31, so with two or more lines it ends
  // here, too.
  if (bytes >> 32 || !KernelIsUserRange(pixels, static_cast<uint32_t>(bytes))) return false;
  BlitDescInit(request, XferRequest::Upload);
  request->upload.source = from;
  request->upload.destination = data.rDest;
  request->upload.address = pixels;
  request->upload.pitch = pitch;
  request->upload.rows = source.wHeight;
  return true;
}

constexpr DWORD kKeys = DDBLT_KEYSRCOVERRIDE | DDBLT_KEYSRC;

// Chooses between a plain copy and the 3D engine. The request is first filled as a copy, with its
// key, and is turned into a 3D blit only if the sizes differ or the formats need converting.
bool MakeCopy(XferRequest* request, const DD_BLTDATA& data, CSurface* source) {
  const CSurface* destination = request->destination;
  const CFormatDesc &to = *destination->format, &from = *source->format;
  if (!Holds(source, data.rSrc)) return false;
  const bool isStretched = RectSizesDiffer(data.rSrc, data.rDest);
  if (HasPlanes(to) && isStretched) return false;
  // Nothing converts plain colours into a film's, or one format of films into another.
  if (to.formatClass == kFormatYuv && from.id != to.id && !DdBltIsSpecialPair(to, from)) return false;

  // Formats of equal pixel size pass only if their blocks are stored alike: DXT2 to DXT3 does, but
  // DXT3 to DXT5, both of 8 bits per pixel, doesn't.
  if (&to != &from && (to.formatClass == kFormatCompressed || from.formatClass == kFormatCompressed) &&
      to.bitsPerPixel == from.bitsPerPixel && !HasSameBlocks(to.id, from.id))
    return false;

  request->source = source;
  BlitDescInit(request, XferRequest::Copy);
  SurfaceCopyRequest& copy = request->copy;
  copy.source = data.rSrc;
  copy.destination = data.rDest;
  // DdBlt sends keyed blits from such a source through its eight-bit copy, except when source and
  // destination are the same surface. That case arrives here and is refused.
  if (data.dwFlags & kKeys && source->eightBits) return false;  // within itself
  // A key given with the blit wins over the one stored on the surface. DDBLT_KEYSRC on a surface
  // without a stored key gives a copy without one.
  if (data.dwFlags & DDBLT_KEYSRCOVERRIDE) {
    copy.flags = SurfaceCopyRequest::ColourKey;
    copy.colourKey = data.bltFX.ddckSrcColorkey.dwColorSpaceLowValue;
  } else if (data.dwFlags & DDBLT_KEYSRC && source->hasSourceKey) {
    copy.flags = SurfaceCopyRequest::ColourKey;
    copy.colourKey = source->sourceKey;
  }
  const bool isSameFormat = &to == &from || (!DdBltNeedsStretchPath(to, from) && !DdBltNeedsConversion(to, from));
  if (!isStretched && isSameFormat) return true;
  // RectIntersectWith changes its first argument, hence the copy. Within one surface the format is
  // the same, so only stretching gets this far, and with overlapping areas it could read pixels
  // that it has already overwritten. Stretching (0, 0, 100, 100) to (50, 50, 250, 250) is refused.
  RECTL common = data.rSrc;
  if (source == destination && RectIntersectWith(&common, data.rDest)) return false;
  const SurfaceCopyRequest unstretched = copy;  // both lie in the same place
  BlitDescInit(request, XferRequest::Blit3d);
  BltDescFromArgs(&request->blit3d, &unstretched);
  return true;
}

BOOL Run(CPdev* pdev, const DD_BLTDATA& data, CSurface* destination, CSurface* source) {
  XferRequest request;
  request.destination = destination;
  const bool isYuv = destination->format->formatClass == kFormatYuv;
  // The order matters: the destination is checked before any request is made, a colour fill goes
  // before a depth fill, and a copy without a source surface is taken as an upload from system
  // memory.
  const bool isMade = !Holds(destination, data.rDest)  ? false
                      : data.dwFlags & DDBLT_COLORFILL ? !isYuv && MakeFill(&request, data, data.bltFX.dwFillColor)
                      : data.dwFlags & DDBLT_DEPTHFILL ? MakeFill(&request, data, data.bltFX.dwFillDepth)
                      : !(data.dwFlags & DDBLT_ROP)    ? false
                      : source                         ? MakeCopy(&request, data, source)
                                                       : MakeUpload(&request, data, pdev->adapter->formats);
  if (!isMade) return FALSE;
  // Lives until the function returns, so that it spans the drawing on both paths below.
  CPointerAway pointer(pdev, destination, source, &data.rDest, &data.rSrc);
  if (source) SurfaceOnDdWrite(source);
  // Between two planar surfaces the planes are copied directly, without DdBltDispatch and the
  // notification that it sends.
  if (source && HasPlanes(*source->format) && HasPlanes(*destination->format))
    return SurfaceCopyPlanes(destination, source, &request.copy) != 0;
  return DdBltDispatch(pdev, &request) != 0;
}

// Keys are pixels as applications see them.
BOOL RunInEightBits(CPdev* pdev, const DD_BLTDATA& data, CSurface* destination, CSurface* source) {
  // The blit reads the eight-bit copy in the source's place. That copy needs the source's key,
  // which MakeCopy looks up on the surface it is given. DdTakeFromEightBits follows whether or not
  // Run succeeded.
  CSurface* seen = DdPutInEightBits(pdev, source);
  if (!seen) return FALSE;
  if (source->hasSourceKey) SurfaceSetSrcBltKey(seen, source->sourceKey);
  const BOOL isDone = Run(pdev, data, destination, seen);
  DdTakeFromEightBits(source);
  return isDone;
}

bool IsPrivate(const CSurface* surface) { return surface->format->formatClass == kFormatPrivate; }

// One of the surfaces may have commands in place of pixels.
[[gnu::noinline]] DWORD RunPrivate(CPdev* pdev, DD_BLTDATA* data) {
  // DdBlt comes here before it has taken its own guards, so they are taken below, once it is known
  // that there is a command to run. The device lock is already held. Private surfaces that hold no
  // commands are left unhandled.
  const CSurface *destination = DdSurfaceOf(data->lpDDDestSurface), *source = DdSurfaceOf(data->lpDDSrcSurface);
  if (!IsCommandSurface(destination) && !(source && IsCommandSurface(source))) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  data->ddRVal = DdCmdSurfaceBlt(pdev, *data);
  return DDHAL_DRIVER_HANDLED;
}

}  // namespace

void DdDesktopChanged(CPdev* pdev, const RECTL& part) {
  if (!DdHasFollowers(pdev)) return;
  // With a primary surface the full round of followers is told. Without one, only the damage
  // notifiers can be, since the scaler needs a surface to follow.
  if (CSurface* desktop = pdev->aggregate->primarySurface) DdFollowBlt(pdev, desktop, true, part);
  else DamageNotifyRect(pdev, part, nullptr);
}

// The two conditions are independent: an overlay surface is followed up whether or not it is the
// primary.
void DdFollowBlt(CPdev* pdev, CSurface* destination, bool isPrimary, const RECTL& drawn) {
  if (isPrimary) {
    if (pdev->damageNotifiers) [[unlikely]] DamageNotifyRect(pdev, drawn, nullptr);
    OverlayUpdateAll(pdev, TRUE, &drawn);
    ScalerFollow(pdev, destination);
  }
  if (destination->surfaceFlags & kSurfaceOverlay) HeadOverlayFilmChanged(pdev, destination);
}

DWORD DDICALL DdBlt(DD_BLTDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  CSurface* destination = DdSurfaceOf(data->lpDDDestSurface);
  if (!pdev->enabled || !destination) return DDHAL_DRIVER_NOTHANDLED;
  if (IsPrivate(destination)) [[unlikely]] return RunPrivate(pdev, data);

  constexpr DWORD kFills = DDBLT_COLORFILL | DDBLT_DEPTHFILL;
  CSurface* source = nullptr;
  // source stays null for fills and for system memory. Run tells the two apart by the flags, and
  // makes an upload of the latter.
  if (data->dwFlags & DDBLT_ROP && !(data->dwFlags & kFills)) {
    const DD_SURFACE_LOCAL* local = data->lpDDSrcSurface;
    if (!local) return DDHAL_DRIVER_NOTHANDLED;
    if (!(local->ddsCaps.dwCaps & DDSCAPS_SYSTEMMEMORY)) {
      source = DdSurfaceOf(local);
      if (!source) return DDHAL_DRIVER_NOTHANDLED;
      if (IsPrivate(source)) [[unlikely]] return RunPrivate(pdev, data);
    }
  }
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  // Set ahead of the checks, so that each early return with DDHAL_DRIVER_HANDLED tells the caller
  // to try again. DD_OK replaces it only at the end.
  data->ddRVal = DDERR_WASSTILLDRAWING;
  if (DdScreenHolds(pdev, destination)) return DDHAL_DRIVER_HANDLED;
  if (source && data->dwFlags & DDBLT_PRESENTATION && FlipStillPending(pdev, source)) return DDHAL_DRIVER_HANDLED;

  // Keys are compared with eight-bit pixels, so a keyed blit must read the eight-bit copy of a
  // source that has one. A pending desktop flip of that source puts this off.
  const bool isSeen = source && source->eightBits && source != destination && data->dwFlags & kKeys;
  if (isSeen && FlipControllerIsPending(HeadFlips(pdev), source, kFlipDesktop)) return DDHAL_DRIVER_HANDLED;

  if (!(isSeen ? RunInEightBits : Run)(pdev, *data, destination, source)) [[unlikely]] return DDHAL_DRIVER_NOTHANDLED;
  // The steps from here on run only after a blit that succeeded, so a refused one leaves no entry
  // in the presentation ring.
  if (source) MirrorOnBlt(pdev, *data, source);
  if (source && data->dwFlags & DDBLT_LAST_PRESENTATION) NotePresentation(source);
  const bool isPrimary = data->lpDDDestSurface->ddsCaps.dwCaps & DDSCAPS_PRIMARYSURFACE;
  if (isPrimary || destination->surfaceFlags & kSurfaceOverlay) [[unlikely]]
    DdFollowBlt(pdev, destination, isPrimary, data->rDest);
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdGetBltStatus(DD_GETBLTSTATUSDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  CSurface* surface = DdSurfaceOf(data->lpDDSurface);
  if (!pdev->enabled || !surface) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  // Both questions wait for the surface's own work. Only DDGBS_CANBLT also asks whether the screen
  // holds the surface, as DdBlt would put off a blit to it for that reason.
  const bool isBusy = (data->dwFlags & (DDGBS_CANBLT | DDGBS_ISBLTDONE) && GpuResourceBusy(surface)) ||
                      (data->dwFlags & DDGBS_CANBLT && DdScreenHolds(pdev, surface));
  data->ddRVal = isBusy ? DDERR_WASSTILLDRAWING : DD_OK;
  return DDHAL_DRIVER_HANDLED;
}
