// What DirectDraw asks for films over the desktop.
#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/dd_driver.h"
#include "driver/ddvideo/flips.h"
#include "driver/ddvideo/mirror/mirror_window.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/display/colour_adjust.h"

namespace {

constexpr LONG kFarthest = 32767;  // from the desktop's corner

// Refuses empty and reversed rectangles as well as far ones: {-10, 0, 310, 240} passes, {100, 0,
// 100, 50} doesn't.
bool IsReasonable(const RECTL& r) {
  return r.left < r.right && r.top < r.bottom && r.left >= -kFarthest && r.top >= -kFarthest && r.right <= kFarthest &&
         r.bottom <= kFarthest;
}

// Players try whether there is an overlay with a film of this size.
bool IsTrial(const DD_UPDATEOVERLAYDATA& data) {
  const auto has64 = [](const RECTL& r) { return !r.left && !r.top && r.right == 64 && r.bottom == 64; };
  return has64(data.rSrc) && has64(data.rDest);
}

OverlayKey KeyOf(const DDCOLORKEY& key) { return {key.dwColorSpaceLowValue, key.dwColorSpaceHighValue}; }

// FALSE: nothing that could be shown.
BOOL ParamsOf(const HeadOverlayRecord& overlay, const DD_UPDATEOVERLAYDATA& data, CSurface* film,
              COverlayParams* params) {
  const DWORD flags = data.dwFlags;
  params->surface = film;
  params->shown = TRUE;
  params->source = data.rSrc;
  params->destination = data.rDest;
  // The destination may lead out of the desktop and is kept as given, but the source is cut to the
  // film.
  if (!IsReasonable(data.rDest) || !IsReasonable(data.rSrc) || !RectIntersectWith(&params->source, WholeOf(film)))
    return FALSE;

  // The first match wins, as a film has one key at most: a call with both DDOVER_KEYDESTOVERRIDE
  // and DDOVER_KEYSRC gets the destination key alone. The key stored for the head comes last, for
  // calls that name none.
  if (flags & DDOVER_KEYDESTOVERRIDE) {
    params->SetKey(COverlayParams::DestinationKey, KeyOf(data.overlayFX.dckDestColorkey));
  } else if (flags & DDOVER_KEYDEST && data.lpDDDestSurface) {
    params->SetKey(COverlayParams::DestinationKey, KeyOf(data.lpDDDestSurface->ddckCKDestOverlay));
  } else if (flags & DDOVER_KEYSRCOVERRIDE) {
    params->SetKey(COverlayParams::SourceKey, KeyOf(data.overlayFX.dckSrcColorkey));
  } else if (flags & DDOVER_KEYSRC) {
    params->SetKey(COverlayParams::SourceKey, KeyOf(data.lpDDSrcSurface->ddckCKSrcOverlay));
  } else if (overlay.keyFlag) {
    params->SetKey(overlay.keyFlag, overlay.key);
  }
  if (flags & DDOVER_DDFX) {
    if (data.overlayFX.dwDDFX & DDOVERFX_MIRRORLEFTRIGHT) params->flags |= COverlayParams::FlipX;
    if (data.overlayFX.dwDDFX & DDOVERFX_MIRRORUPDOWN) params->flags |= COverlayParams::FlipY;
  }
  // The constant is used only with the override flag. DDOVER_ALPHADEST alone selects the alpha of
  // the pixels.
  if (flags & (DDOVER_ALPHADESTCONSTOVERRIDE | DDOVER_ALPHADEST)) {
    params->flags |= COverlayParams::Alpha;
    params->alpha =
        flags & DDOVER_ALPHADESTCONSTOVERRIDE ? data.overlayFX.dwAlphaDestConst : COverlayParams::kAlphaOfPixels;
  }
  if (flags & DDOVER_BOB) params->flags |= COverlayParams::Bob;
  if (flags & DDOVER_INTERLEAVED) params->flags |= COverlayParams::Interleaved;
  // A film that has one surface alone is written while it is on show.
  const bool isLonely =
      !(data.lpDDSrcSurface->ddsCaps.dwCaps & DDSCAPS_COMPLEX) && !(film->surfaceFlags & kSurfaceOfVideoPort);
  if (flags & DDOVER_AUTOFLIP || (isLonely && SettingValue(overlay.pdev, Setting::OverlayAutoFlipEnable)))
    params->flags |= COverlayParams::AutoFlip;
  return TRUE;
}

// Ties a DirectDraw flag to the same control in both structures, so that reading and setting share
// one table. A new control needs a row here and its flag in kColourControls.
struct ColourControl {
  DWORD flag;
  LONG DDCOLORCONTROL::*ofInterface;
  int32_t ColorAdjustBlock::*ofBlock;
};
constexpr ColourControl kControls[] = {
    {DDCOLOR_BRIGHTNESS, &DDCOLORCONTROL::lBrightness, &ColorAdjustBlock::brightness},
    {DDCOLOR_CONTRAST, &DDCOLORCONTROL::lContrast, &ColorAdjustBlock::contrast},
    {DDCOLOR_HUE, &DDCOLORCONTROL::lHue, &ColorAdjustBlock::hue},
    {DDCOLOR_SATURATION, &DDCOLORCONTROL::lSaturation, &ColorAdjustBlock::saturation},
    {DDCOLOR_GAMMA, &DDCOLORCONTROL::lGamma, &ColorAdjustBlock::gamma},
    {DDCOLOR_COLORENABLE, &DDCOLORCONTROL::lColorEnable, &ColorAdjustBlock::enable}};
constexpr DWORD kColourControls = DDCOLOR_BRIGHTNESS | DDCOLOR_CONTRAST | DDCOLOR_HUE | DDCOLOR_SATURATION |
                                  DDCOLOR_GAMMA | DDCOLOR_COLORENABLE;

// ddRVal is set ahead of each group of checks, so an early return reports whatever was stored
// last.
DWORD Update(DD_UPDATEOVERLAYDATA* data, uint32_t looksLeft) {
  constexpr DWORD kNotThere =
      DDOVER_ALPHADESTSURFACEOVERRIDE | DDOVER_ALPHASRC | DDOVER_ALPHASRCCONSTOVERRIDE | DDOVER_ALPHASRCSURFACEOVERRIDE;
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  const BOOL shows = (data->dwFlags & DDOVER_SHOW) != 0;
  data->ddRVal = E_INVALIDARG;
  if (data->dwFlags & kNotThere) return DDHAL_DRIVER_HANDLED;

  HeadOverlayRecord* overlay = HeadOverlayOf(pdev);
  CSurface* film = DdSurfaceOf(data->lpDDSrcSurface);
  // The answer if there is no film to work on. Hiding then succeeds, as does a trial: showing 64
  // by 64 gets DD_OK, 320 by 240 gets DDERR_NOOVERLAYHW. A film whose chain isn't on show can't
  // hide the one that is.
  data->ddRVal = shows && !IsTrial(*data) ? DDERR_NOOVERLAYHW : DD_OK;
  if (!overlay || !film || !(film->surfaceFlags & kSurfaceOverlay) || HeadOverlayIsTaken(overlay, film))
    return DDHAL_DRIVER_HANDLED;

  // Stays at its defaults for hiding, with `shown` FALSE and no surface, so a second request to
  // hide compares equal and does nothing.
  COverlayParams params;
  data->ddRVal = DDERR_NOOVERLAYHW;
  if (shows && !ParamsOf(*overlay, *data, film, &params)) return DDHAL_DRIVER_HANDLED;
  // Skips the outputs only if they are known to match, the parameters are the same and nothing new
  // was drawn on the film.
  if (!overlay->isUnchanged || !(params == overlay->current) || film->surfaceFlags & kSurfaceNewFilm) {
    CHwAccessGuard access(pdev->adapter);
    // Returning gives up the lock and the guard while a flip is pending. With no looks left the
    // update goes ahead regardless.
    if (looksLeft && OverlayHolds(pdev, nullptr)) [[unlikely]] return kDdNotYet;
    CFpuGuard fpu(&pdev->aggregate->fpuArea);
    overlay->isUnchanged = HeadOverlayUpdate(overlay, params);
    if (!overlay->isUnchanged) return DDHAL_DRIVER_HANDLED;
    // Both are set before the mirror is told, because a rebuild that it sets off shows `current`
    // again, and only if isRecorded is set.
    overlay->current = params;
    overlay->isRecorded = TRUE;
    MirrorOverlayUpdate(pdev, params);  // may switch an output on: then the head builds its overlay anew
  }
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD Move(DD_SETOVERLAYPOSITIONDATA* data, uint32_t looksLeft) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  HeadOverlayRecord* overlay = HeadOverlayOf(pdev);
  const CSurface* film = DdSurfaceOf(data->lpDDSrcSurface);
  data->ddRVal = DDERR_NOOVERLAYHW;
  // The surface itself must be on show; another one of its chain doesn't count.
  if (!overlay || !film || !overlay->isRecorded || !overlay->current.shown || overlay->current.surface != film)
    return DDHAL_DRIVER_HANDLED;
  if (data->lXPos < -kFarthest || data->lXPos > kFarthest || data->lYPos < -kFarthest || data->lYPos > kFarthest)
    return DDHAL_DRIVER_HANDLED;
  CHwAccessGuard access(pdev->adapter);
  // The members first try to move the picture that they have, and HeadOverlayMove then records the
  // place itself. Only if that fails is a full update made, with the field on show, so that the
  // film doesn't jump back to its first one.
  if (!HeadOverlayMove(overlay, data->lXPos, data->lYPos)) {
    if (looksLeft && OverlayHolds(pdev, nullptr)) [[unlikely]] return kDdNotYet;
    COverlayParams params = overlay->current;
    RectMoveTo(&params.destination, data->lXPos, data->lYPos);
    const CFpuGuard fpu(&pdev->aggregate->fpuArea);
    overlay->isUnchanged = HeadOverlayUpdate(overlay, params, overlay->fieldOnShow);
    if (!overlay->isUnchanged) return DDHAL_DRIVER_HANDLED;
    overlay->current = params;
  }
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

}  // namespace

DWORD DDICALL DdUpdateOverlay(DD_UPDATEOVERLAYDATA* data) { return DdServeBetweenFlips<Update>(data); }

DWORD DDICALL DdSetOverlayPosition(DD_SETOVERLAYPOSITIONDATA* data) { return DdServeBetweenFlips<Move>(data); }

DWORD DDICALL DdColorControl(DD_COLORCONTROLDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  HeadOverlayRecord* overlay = HeadOverlayOf(pdev);
  // Without a film there is nothing to adjust, and the call still succeeds. With one, E_NOTIMPL
  // remains for a call that neither reads nor sets.
  data->ddRVal = DD_OK;
  if (!overlay) return DDHAL_DRIVER_HANDLED;
  data->ddRVal = E_NOTIMPL;
  DDCOLORCONTROL& control = *data->lpColorData;
  ColorAdjustBlock colours = overlay->colours;
  constexpr int32_t kNoGamma = 100;
  if (data->dwFlags & DDRAWI_GETCOLOR) {
    control.dwFlags = kColourControls;
    for (const ColourControl& known : kControls) control.*known.ofInterface = colours.*known.ofBlock;
    // Gamma is held with 100 as neutral, which callers see as 1. Setting 1 is raised to 100 below
    // and reads back as 1 again.
    if (colours.gamma <= kNoGamma) control.lGamma = 1;
    data->ddRVal = DD_OK;
  } else if (data->dwFlags & DDRAWI_SETCOLOR) {
    // Controls that the caller didn't flag keep the values they had in the copy.
    for (const ColourControl& known : kControls)
      if (control.dwFlags & known.flag) colours.*known.ofBlock = control.*known.ofInterface;
    if (colours.gamma < kNoGamma) colours.gamma = kNoGamma;
    ColorAdjustClamp(0, &colours);
    const CHwAccessGuard access(pdev->adapter);
    const CFpuGuard fpu(&pdev->aggregate->fpuArea);
    HeadOverlaySetColours(overlay, colours);
    data->ddRVal = DD_OK;
  }
  return DDHAL_DRIVER_HANDLED;
}
