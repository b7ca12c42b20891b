/*
 * Puts a film on the outputs by copying the desktop into one of two flip buffers, drawing the film
 * over that copy and flipping to it. Update, Flip, ShowOver, SetColorControls and Tick all lead to
 * PresentPlane, which fills buffers_[next_] and swaps the two only after the flip has been
 * accepted. What is drawn comes from scene_, so callers change it first and Update and Flip put it
 * back on failure. Create has to succeed before anything is presented, and Hide gives the outputs
 * back before the buffers may be freed.
 */
#include "driver/ddvideo/overlay/plane_overlay.h"

#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/deep_colour.h"
#include "driver/ddvideo/overlay/frame_table.h"
#include "driver/ddvideo/primary.h"
#include "driver/ddvideo/scaler/back_end_scaler.h"
#include "driver/draw2d/device2d.h"
#include "driver/surface/transfer.h"

namespace {

void Await(const CPdev* pdev) {
  while (FlipControllerIsPending(HeadFlips(pdev), nullptr, kFlipDesktop)) KernelPause("flip of a desktop with a film");
}

uint32_t CopyDesktop(CSurface* buffer, CSurface* desktop, const RECTL& part) {
  if (HasTenBits(*desktop->format)) {
    Blt3dDesc blit;
    blit.source = blit.destination = blit.drawn = part;
    return SurfaceBlt3d(buffer, desktop, &blit);
  }
  SurfaceCopyRequest copy;
  copy.source = copy.destination = part;
  return SurfaceCopy(buffer, desktop, &copy);
}

}  // namespace

BOOL PlaneIsPossible(const CPdev* pdev) {
  // Pixels that are indexes can't hold a film's colours.
  constexpr uint32_t kOtherPixels = kTransformDeep | kTransformGrey | kTransformTables;
  // The flags count only while the transform shows another picture; otherwise the outputs read the
  // desktop itself.
  const bool hasOtherPixels = pdev->transform.ShowsOther() && pdev->transform.flags & kOtherPixels;
  return SettingValue(pdev, Setting::OverlayEmulationEnable) && !hasOtherPixels && pdev->bitsPerPixel > 8;
}

BOOL COverlayPlane::Create() {
  DevLockExpect(pdev->adapter);
  AddFlipSurface(pdev);
  // Set before the buffers are made, so that the destructor also gives the flip surface back when
  // creation fails halfway.
  holdsFlipMode_ = TRUE;
  for (CSurface*& buffer : buffers_) {
    buffer = MakeSurface(pdev->aggregate->primaryFormat, ShownSize(pdev), kColumnFlip);
    // A buffer without an address for the flip controller can't be shown. It stays in buffers_,
    // where the destructor deletes it.
    if (!buffer || HeadFlips(pdev)->FlipSurfaceAddress(buffer) == kAnyAddress) return FALSE;
  }
  return TRUE;
}

// Null when the adapter doesn't know the format or the surface can't be created. The caller owns
// the result.
CSurface* COverlayPlane::MakeSurface(uint32_t format, SIZEL size, uint32_t column) {
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.format = FindFormatById(pdev->adapter->formats, format);
  request.column = column;
  request.width = size.cx;
  request.height = size.cy;
  return request.format ? SurfaceCreate(pdev, &request) : nullptr;
}

COverlayPlane::~COverlayPlane() {
  // The outputs have to leave the buffers first, then the engine has to be done with each, and
  // only then is its memory freed.
  Hide();
  for (CSurface* buffer : {buffers_[0], buffers_[1], filmAlone_}) {
    if (buffer) GpuResourceWaitIdle(buffer);
    delete buffer;
  }
  if (holdsFlipMode_) DropFlipSurface(pdev);
}

// The surface is made at first need and kept until the destructor. It is as large as the buffers,
// so that one rectangle fits both.
BOOL COverlayPlane::HasPlaceBeside() {
  if (!filmAlone_) filmAlone_ = MakeSurface(pdev->aggregate->primaryFormat, ShownSize(pdev), kColumnOverlay);
  return filmAlone_ != nullptr;
}

// As the engine itself converts it.
BOOL COverlayPlane::FindKeyColour() {
  // Draws a small film filled with the key and reads the first pixel back, so the result has the
  // rounding and the colour controls of painter_. It overwrites the corner of filmAlone_.
  constexpr LONG kWidth = 16, kHeight = 2;
  if (!HasPlaceBeside()) return FALSE;
  CSurface* sample = MakeSurface(Format::YUY2, {kWidth, kHeight}, kColumnOverlay);
  uint32_t offset;
  BOOL isFound = FALSE;
  if (auto* pixels =
          sample ? reinterpret_cast<volatile uint32_t*>(SurfaceLock(sample, kLockWrite, &offset)) : nullptr) {
    const uint32_t light = scene_.key >> 16 & 0xFF, u = scene_.key >> 8 & 0xFF, v = scene_.key & 0xFF;
    // Each word holds two pixels that share u and v. The key 0x804020 has light 0x80, u 0x40 and v
    // 0x20, which gives 0x20804080.
    for (LONG i = 0; i < kWidth / 2; ++i) pixels[i] = light | u << 8 | light << 16 | v << 24;
    SurfaceUnlock(sample);
    PresenterFrame frame;
    frame.film = sample;
    // Only the first row has been written, so only that one is drawn.
    frame.source = frame.window = frame.drawn = {0, 0, kWidth, 1};
    frame.isFiltered = FALSE;
    isFound = painter_.Draw(filmAlone_, frame, 0);
    const auto* colours =
        isFound ? reinterpret_cast<const volatile uint32_t*>(SurfaceLock(filmAlone_, kLockRead, &offset)) : nullptr;
    isFound = colours != nullptr;
    if (colours) {
      // With 16 bits the word read holds two pixels, and the lower one is kept. Otherwise the byte
      // above the 24 bits of colour is dropped.
      keyColour_ = pdev->bitsPerPixel == 16 ? colours[0] & 0xFFFF : colours[0] & 0xFFFFFF;
      SurfaceUnlock(filmAlone_);
    }
  }
  delete sample;
  return isFound;
}

BOOL COverlayPlane::DrawFilm(CSurface* buffer) {
  const PresenterFrame& frame = scene_.frame;
  const bool hasFilmKey = scene_.keyFlag == COverlayParams::SourceKey;
  // Gamma takes a second pass, from filmAlone_ into the buffer. If that surface can't be had, the
  // film is drawn below without gamma.
  if (!hasFilmKey && gamma_.gammaMode != CGammaProgram::PassThrough && HasPlaceBeside()) {
    Blt3dDesc blit;
    blit.flags = Blt3dDesc::OwnProgram;
    blit.source = blit.destination = blit.drawn = frame.drawn;
    blit.program = &gamma_;
    return painter_.Draw(filmAlone_, frame, 0) && SurfaceBlt3d(buffer, filmAlone_, &blit);
  }
  if (!hasFilmKey || frame.film->format->formatClass == kFormatRgb)
    return painter_.Draw(buffer, frame, hasFilmKey ? uint32_t{Blt3dDesc::ColourKey} : 0, scene_.key);
  // The key is compared after conversion, in the desktop's pixels. Update runs FindKeyColour
  // before it presents such a film, which provides both filmAlone_ and keyColour_.
  if (!painter_.Draw(filmAlone_, frame, 0)) return FALSE;
  SurfaceCopyRequest film;
  film.flags = SurfaceCopyRequest::ColourKey;
  film.source = film.destination = frame.drawn;
  film.colourKey = keyColour_;
  return SurfaceCopy(buffer, filmAlone_, &film) != 0;
}

BOOL COverlayPlane::PresentPlane(BOOL atOnce) {
  if (!pdev->transform.ShowsOther()) return PresentPlane(pdev->aggregate->frontSurface, atOnce);
  // The desktop may leave video memory while nothing is drawn: nobody keeps its picture.
  const CFormatDesc* format = FindFormatById(pdev->adapter->formats, pdev->aggregate->primaryFormat);
  CSurface* picture = DdSurfaceOver(pdev, &pdev->draw2d->displayed, format, ShownSize(pdev));
  const BOOL isShown = PresentPlane(picture, atOnce);
  delete picture;
  return isShown;
}

// FALSE leaves next_ and onShow_ alone, so a half-drawn buffer is not shown and the next call
// starts it afresh.
BOOL COverlayPlane::PresentPlane(CSurface* desktop, BOOL atOnce) {
  DevLockExpect(pdev->adapter);
  PresenterFrame& frame = scene_.frame;
  if (!desktop || !frame.film) return FALSE;
  Await(pdev);  // the buffer that comes next may still be on show
  CSurface* buffer = buffers_[next_];
  if (!CopyDesktop(buffer, desktop, WholeOf(buffer))) return FALSE;
  // Captures by reference: DrawWholeFilm gets the address of frame.film, and whatever it stores
  // there is what gets drawn.
  const auto draw = [&] {
    // Players flip to each new field. The video port writes one, and nobody says so.
    const BOOL isCaptured = frame.field && frame.film->surfaceFlags & kSurfaceOfVideoPort;
    return (!isCaptured || DdCopyVideoField(frame.field, frame.film, frame.isLowerField)) && DrawFilm(buffer);
  };
  if (!DrawWholeFilm(pdev, &frame.film, draw)) return FALSE;
  if (scene_.keyFlag == COverlayParams::DestinationKey) {
    // All of the desktop that hasn't the key's colour lies above the film.
    SurfaceCopyRequest above;
    above.flags = SurfaceCopyRequest::ColourKey;
    above.source = above.destination = frame.drawn;
    above.colourKey = scene_.key;
    if (!SurfaceCopy(buffer, desktop, &above)) return FALSE;
  }
  ScreenFlip flip = {buffer};
  if (atOnce) flip.flags |= ScreenFlip::Immediate;
  if (!DdShowSurface(pdev, flip)) return FALSE;
  next_ ^= 1;
  isStale_ = FALSE;
  ticks_ = 0;
  onShow_ = buffer;
  ScalerFollow(pdev, pdev->aggregate->frontSurface);
  return TRUE;
}

BOOL COverlayPlane::Update(const COverlayParams& params, const FilmPicture& picture) {
  Scene scene;
  PresenterFrame& frame = scene.frame;
  // Only `drawn` is clipped to the screen. A window from -100 to 540 is drawn from 0 to 540 but
  // keeps its width of 640, and so its scale.
  frame.window = frame.drawn = OverlayWindow(pdev, params, &frame);
  const SIZEL size = ShownSize(pdev);
  if (!params.shown || !RectIntersectWith(&frame.drawn, {0, 0, size.cx, size.cy})) {
    Hide();
    return TRUE;
  }
  scene.keyFlag = params.flags & (COverlayParams::DestinationKey | COverlayParams::SourceKey);
  const bool hasFilmKey = scene.keyFlag == COverlayParams::SourceKey;
  const OverlayKey& key = hasFilmKey ? params.sourceKey : params.destinationKey;
  // The engine compares with one colour.
  if (params.flags & COverlayParams::Alpha || (scene.keyFlag && key.low != key.high)) return FALSE;
  scene.key = key.low;
  frame.Picture() = picture;
  frame.source = params.source;
  // A filter would mix key pixels with their neighbours into colours that no longer equal the key.
  frame.isFiltered = !hasFilmKey;
  // An equal scene needs no new copy, unless the surface is marked as holding a new film.
  if (isShown_ && scene == scene_ && !(params.surface->surfaceFlags & kSurfaceNewFilm)) return TRUE;

  const Scene before = scene_;
  // FindKeyColour and PresentPlane read scene_, so it is replaced before they run.
  scene_ = scene;
  const bool needsColour = hasFilmKey && params.surface->format->formatClass != kFormatRgb;
  if ((needsColour && !FindKeyColour()) || !PresentPlane(!isShown_)) {
    scene_ = before;
    return FALSE;
  }
  isShown_ = TRUE;
  pdev->context2d.operationFlags |= kOverlaysFollow;
  return TRUE;
}

BOOL COverlayPlane::Flip(const FilmPicture& picture, BOOL atOnce) {
  const PresenterFrame before = scene_.frame;
  scene_.frame.Picture() = picture;
  // Window and key stay as Update set them; only the picture is exchanged.
  if (PresentPlane(atOnce)) return TRUE;
  scene_.frame = before;
  return FALSE;
}

BOOL COverlayPlane::ShowOver(CSurface* front, BOOL atOnce) {
  CSurface* before = pdev->aggregate->frontSurface;
  // PresentPlane takes the desktop from frontSurface, so the new one has to stand there before the
  // copy. Failure puts the old one back.
  pdev->aggregate->frontSurface = front;
  if (PresentPlane(atOnce)) return TRUE;
  pdev->aggregate->frontSurface = before;
  return FALSE;
}

void COverlayPlane::Hide() {
  if (!isShown_) return;
  isShown_ = FALSE;
  onShow_ = nullptr;
  pdev->context2d.operationFlags &= ~kOverlaysFollow;
  // A flip still under way has to end before the next one. The wait at the end makes sure that the
  // outputs have left the buffers when the caller goes on to free them.
  Await(pdev);
  CSurface* front = pdev->aggregate->frontSurface;
  if (front && !(front->surfaceFlags & kSurfaceShowsDesktop)) DdShowSurface(pdev, {.surface = front});
  else DdShowDesktop(pdev);
  ScalerFollow(pdev, front);
  Await(pdev);
}

BOOL COverlayPlane::IsSurfaceBusy(const CSurface* film) const {
  // The outputs read copies, so a film is busy only until the flip is done. Null asks about any
  // film.
  return isShown_ && (!film || film == scene_.frame.film) &&
         FlipControllerIsPending(HeadFlips(pdev), nullptr, kFlipDesktop);
}

void COverlayPlane::ReleaseSurface(const CSurface* film) {
  if (scene_.frame.film != film) return;
  Hide();
  // Without a film in scene_, PresentPlane refuses, so the released surface isn't drawn again.
  scene_ = {};
}

BOOL COverlayPlane::SetColorControls(const ColorAdjustBlock& colours) {
  constexpr int32_t kMostGamma = 285;  // percent
  constexpr uint32_t kAllChannels = 7;
  const int32_t gamma = colours.gamma < kMostGamma ? colours.gamma : kMostGamma;
  // A gamma of 220 gives the exponent 0.4545. Values above 285 count as 285; zero and below leave
  // the former gamma.
  if (gamma > 0) GammaSet(&gamma_, 100.0 / gamma, kAllChannels);
  painter_.SetColours(colours);
  if (!isShown_) return TRUE;
  // The converted key depends on the colours just set, so it has to be found after SetColours.
  if (scene_.keyFlag == COverlayParams::SourceKey && filmAlone_ && !FindKeyColour()) return FALSE;
  return PresentPlane(TRUE);
}

void COverlayPlane::Tick() {
  // Not everybody who draws on the desktop says so.
  constexpr uint32_t kMostTicks = 2;
  // A changed desktop is copied at the next tick, any other at the second: ticks_ goes to 1 and
  // returns, then to 2 and goes on. Needs a film in scene_, as there is while isShown_ is TRUE.
  if (!isStale_ && ++ticks_ < kMostTicks) return;
  // Neither isStale_ nor ticks_ is reset here, so the next tick tries again.
  if (scene_.frame.film->applicationLocks.count) return;  // half of a new picture
  PresentPlane(FALSE);
}
