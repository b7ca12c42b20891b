/*
 * Works out which part of a film the second output shows, and in which shape, and passes both to a
 * presenter. Films over the desktop come in through MirrorOverlayUpdate and MirrorOverlayFlip,
 * blitted ones through MirrorWindowOnBlt. Both ways first store the film's rectangles in the
 * CVideoMirror, where VideoMirrorGeometry reads them together with the window. While no window is
 * known the client is queued; overlays are still passed on then, blits aren't.
 */
#include "driver/ddvideo/mirror/mirror_window.h"

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/mirror/client_tracker.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/surface/process_memory.h"

namespace {

LONG Nearest(float value) { return static_cast<LONG>(value + (value < 0 ? -0.5f : 0.5f)); }
SIZEL SizeOf(const RECTL& r) { return {RectWidth(r), RectHeight(r)}; }
LONG Distance(LONG a, LONG b) { return a < b ? b - a : a - b; }

// ---- The part that the window shows ---------------------------------------------------------------------------------

// Small edges count as none.
constexpr LONG kEdge = 26;

// Widens the source by what the window shows around the target, in the film's own scale. When the
// target is tiny or sticks out of the window by more than two pixels, it leaves early and the
// earlier crop stays.
void FindCrop(CVideoMirror* mirror) {
  const RECTL &s = mirror->source, &t = mirror->target, &w = mirror->window;
  const SIZEL film = SizeOf(s), shown = SizeOf(t), size = mirror->size;
  constexpr LONG kTolerance = 2;
  const bool isAround = t.left - w.left >= -kTolerance && t.top - w.top >= -kTolerance &&
                        w.right - t.right >= -kTolerance && w.bottom - t.bottom >= -kTolerance;
  if (shown.cx < 31 || shown.cy <= 20 || !isAround) return;
  const float across = static_cast<float>(film.cx) / static_cast<float>(shown.cx);
  const float down = static_cast<float>(film.cy) / static_cast<float>(shown.cy);
  const auto texels = [](LONG pixels, float scale) { return Nearest(static_cast<float>(pixels) * scale); };
  // With source.left 100, a film shown at half its size and a window that begins 20 pixels left of
  // the target, crop.left is 100 - 20 * 2 = 60.
  RECTL crop = {s.left - texels(t.left - w.left, across), s.top - texels(t.top - w.top, down),
                s.right + texels(w.right - t.right, across), s.bottom + texels(w.bottom - t.bottom, down)};
  // Takes in edges beyond the surface too: a left of 20 or of -8 becomes 0.
  if (crop.left < kEdge) crop.left = 0;
  if (crop.top < kEdge) crop.top = 0;
  if (crop.right + kEdge > size.cx) crop.right = size.cx;
  if (crop.bottom + kEdge > size.cy) crop.bottom = size.cy;
  mirror->isCropped = crop.left || crop.top || crop.right != size.cx || crop.bottom != size.cy;
  mirror->crop = crop;
}

BOOL IsCutToWindow(const CPdev* pdev) { return SettingValue(pdev, Setting::MirrorCut) & 1; }

// The whole surface, unless the setting asks for the cut: then the source while no window is
// known, or the crop if there is one.
RECTL ShownPart(const CVideoMirror* mirror) {
  // Codecs work with whole blocks, the last of which isn't meant to be seen.
  RECTL part = {0, 0, mirror->size.cx, mirror->size.cy};
  if (IsCutToWindow(mirror->pdev)) {
    if (!mirror->hasWindow) part = mirror->source;
    else if (mirror->isCropped) part = mirror->crop;
  }
  const LONG height = RectHeight(part);
  // 1088 / 136 is 8 and 544 / 136 is 4, which leaves 1080 and 540 lines.
  if (height == 1088 || height == 544) part.bottom -= height / 136;
  return part;
}

// ---- Its shape ------------------------------------------------------------------------------------------------------

// As it is seen on the desktop, whose pixels are square. Small changes are those of a window's frame.
float MeasuredAspect(CVideoMirror* mirror) {
  const auto aspectOf = [](SIZEL size) { return static_cast<float>(size.cx) / static_cast<float>(size.cy); };
  SIZEL size = SizeOf(mirror->hasWindow && mirror->isCropped ? mirror->window : mirror->target);
  const SIZEL& last = mirror->measured;
  const bool isTiny = size.cx < 30 || size.cy < 20;
  // Without a last size, or with a tiny new one, 1 stands for a change too large to overlook, and
  // nothing is divided by zero.
  const float change = last.cy && !isTiny ? aspectOf(size) - aspectOf(last) : 1;
  const bool isLikeLast =
      Distance(size.cx, last.cx) < 30 && Distance(size.cy, last.cy) < 20 && change <= 0.1f && change >= -0.1f;
  // From 640 x 480 to 650 x 490 the old size stays. The comparison is with the size that was kept,
  // not with that of the last call, so small steps add up until they count. A tiny first size
  // isn't kept.
  if (last.cy && (isTiny || isLikeLast)) size = last;
  else if (isTiny) return AspectOf(mirror->size);
  mirror->measured = size;
  return aspectOf(size);
}

enum AspectMode : uint32_t { kFixed = 1, kOfFilm = 2, kOfWindow = 3, kNative = 4, k4To3 = 5, k16To9 = 6 };

}  // namespace

void VideoMirrorSetWindowRect(CVideoMirror* mirror, const RECTL& window) {
  mirror->hasWindow = TRUE;
  mirror->window = window;
}
// isCropped goes too, since FindCrop may leave early and would let the old crop stand for the next
// window.
void VideoMirrorClearWindowRect(CVideoMirror* mirror) { mirror->hasWindow = mirror->isCropped = FALSE; }

MirrorPicture VideoMirrorGeometry(CVideoMirror* mirror, CSurface* film) {
  // Stored ahead of FindCrop, which fits the crop to it. Source and target have to be set by the
  // caller.
  mirror->size = {static_cast<LONG>(film->width), static_cast<LONG>(film->height)};
  if (mirror->hasWindow) FindCrop(mirror);
  MirrorPicture picture = {film, ShownPart(mirror)};
  uint32_t mode = SettingValue(mirror->pdev, Setting::MirrorAspectMode);
  if (mode < kOfFilm || mode > k16To9) mode = kFixed;
  // k4To3 has no case, as MirrorPicture begins with that aspect. kNative keeps it as well, and
  // PresenterPlace uses it for films too large to go pixel by pixel.
  switch (mode) {
    case kFixed:
      // Fixed point with 16 bits of fraction: 87381 is 1.3333.
      picture.aspect = static_cast<float>(SettingValue(mirror->pdev, Setting::MirrorAspect)) / 65536;
      picture.placement = MirrorPlacement::Fill;
      break;
    case kOfFilm: picture.aspect = AspectOf(SizeOf(picture.source)); break;
    case kOfWindow: picture.aspect = MeasuredAspect(mirror); break;
    case kNative: picture.placement = MirrorPlacement::Native; break;
    case k16To9: picture.aspect = kAspect16To9; break;
  }
  return picture;
}

CVideoMirror::~CVideoMirror() {
  MirrorClientUnbind(this);
  if (presenter) MirrorPresenterRelease(presenter);
}

// ---- Films over the desktop -----------------------------------------------------------------------------------------

namespace {

FilmPace PaceOf(const CVideoMirror& mirror) {
  const BOOL isIgnored = (SettingValue(mirror.pdev, Setting::MirrorIgnoresPace) | mirror.options) & kMirrorIgnoresPace;
  // Should both rates be set, 30 wins.
  return {mirror.options & kMirrorRate30 ? 3000u : mirror.options & kMirrorRate25 ? 2500u : 0u, isIgnored};
}

// As the desktop shows it: the film, or one of its fields.
FilmPicture PartOf(const CVideoMirror& mirror, CSurface* film) {
  HeadOverlayRecord* overlay = HeadOverlayOf(mirror.pdev);
  if (!overlay) return {film};
  if (mirror.options & kMirrorOneField && !(overlay->current.flags & COverlayParams::Interleaved))
    return {film, HeadOverlayCopyField(overlay, film, 0), TRUE};
  // The overlay may hold the picture of another film; then this one is taken as a whole.
  return overlay->picture.film == film ? overlay->picture : FilmPicture{film};
}

}  // namespace

void MirrorClientSetOptions(CPdev* pdev, uint32_t options, uint32_t mask) {
  DevLockExpect(pdev->adapter);
  CVideoMirror* mirror = pdev->aggregate->overlayMirror;
  if (!mirror) return;
  // With options 0x41, a call with 0x80 and mask 0xC0 gives 0x81: the rate changes from 30 to 25,
  // and the lowest bit stays.
  mirror->options = mask ? (mirror->options & ~mask) | (options & mask) : 0;
  if (const COverlayParams* params = OverlayOnShow(pdev)) MirrorOverlayUpdate(pdev, *params);
}

void MirrorOverlayUpdate(CPdev* pdev, const COverlayParams& params) {
  DevLockExpect(pdev->adapter);
  CVideoMirror* mirror = pdev->aggregate->overlayMirror;
  if (!mirror || !SettingValue(pdev, HeadSetting::MirrorMayAttach)) return;
  if (!params.shown) {
    VideoMirrorClearWindowRect(mirror);
    return;
  }
  // Nobody would tell the output of fields that a port captures.
  const BOOL hasPort = pdev->aggregate->videoPort != nullptr;
  // VideoMirrorDetach releases the presenter, and while there is a port no new one is made. A
  // presenter from before the port goes on with films that aren't captured.
  if (hasPort && params.surface->surfaceFlags & kSurfaceOfVideoPort) VideoMirrorDetach(pdev);
  if (!mirror->presenter && !hasPort) mirror->presenter = MirrorPresenterCreate(pdev);
  if (!mirror->presenter) return;
  mirror->source = params.source;
  mirror->target = params.destination;
  if (!mirror->hasWindow) MirrorClientQueue(pdev, {CurrentProcess(), MirrorClientKind::Overlay, nullptr});
  MirrorPicture picture = VideoMirrorGeometry(mirror, params.surface);
  // VideoMirrorGeometry leaves the pace at its default.
  picture.pace = PaceOf(*mirror);
  PresenterUpdate(mirror->presenter, picture, PartOf(*mirror, params.surface));
}

void MirrorOverlayFlip(CPdev* pdev, CSurface* film) {
  const CVideoMirror* mirror = pdev->aggregate->overlayMirror;
  if (mirror && mirror->presenter) PresenterPresent(mirror->presenter, PartOf(*mirror, film));
}

void MirrorOverlayDrawn(CPdev* pdev, CSurface* film) {
  constexpr uint32_t kAlsoDrawn = 2;
  if (SettingValue(pdev, Setting::MirrorDrawn) == kAlsoDrawn) MirrorOverlayFlip(pdev, film);
}

void VideoMirrorDetach(CPdev* pdev) {
  CVideoMirror* mirror = pdev->aggregate->overlayMirror;
  if (!mirror || !mirror->presenter) return;
  MirrorPresenterRelease(mirror->presenter);
  mirror->presenter = nullptr;
  VideoMirrorClearWindowRect(mirror);
  // Or the next film's size could pass for a small change of this one's.
  mirror->measured = {};
  MirrorClientUnbind(mirror);
  MirrorClientRemove(pdev, {0, MirrorClientKind::Overlay, nullptr});
}

// ---- Films that are blitted -----------------------------------------------------------------------------------------

void MirrorWindowOnBlt(CPdev* pdev, const DD_BLTDATA& data, CSurface* film) {
  DevLockExpect(pdev->adapter);
  CVideoMirror* mirror = film->mirror;
  if (mirror->process != CurrentProcess()) return;
  // Under other windows a frame comes in pieces.
  RECTL from = data.IsClipped ? data.rOrigSrc : data.rSrc;
  const RECTL& to = data.IsClipped ? data.rOrigDest : data.rDest;
  if (!RectIntersectWith(&from, WholeOf(film))) return;
  const bool isSame = RectEqual(mirror->source, from) && RectEqual(mirror->target, to);
  mirror->source = from;
  mirror->target = to;
  if (!mirror->hasWindow) {
    MirrorClientQueue(pdev, {mirror->process, MirrorClientKind::Blits, film});
    return;
  }
  // The geometry is worked out again only for a new presenter, for changed rectangles or when the
  // presenter has no film; other blits just bring a frame.
  if (!mirror->presenter) mirror->presenter = MirrorPresenterCreate(pdev);
  else if (isSame && mirror->presenter->picture.film) return (void)PresenterPresent(mirror->presenter, {film});
  if (mirror->presenter) PresenterUpdate(mirror->presenter, VideoMirrorGeometry(mirror, film));
}

void VideoMirrorDelete(CVideoMirror* mirror) { delete mirror; }
