#include "driver/ddvideo/overlay/presenter.h"

#include "driver/chip/write_list.h"
#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/memory/heap.h"

CPresenterStream::CPresenterStream(CPdev* pdev, CFlipController* flips, uint32_t kind) : pdev(pdev), flips(flips) {
  DevLockExpect(pdev->adapter);
  for (PresenterRecord& free : pdev->shared->presenterRecords) {
    if (free.inUse) continue;
    free = {};
    free.inUse = 1;
    free.kind = kind;
    free.flipTarget = flips->FlipRequestTarget();
    RegListSetInit(&free.lists);
    record = &free;
    return;
  }
}

CPresenterStream::~CPresenterStream() {
  Stop();
  if (record) record->inUse = 0;
}

BOOL CPresenterStream::CreateBuffers(const CFormatDesc* format, uint32_t width, uint32_t height, uint32_t count) {
  if (!record || !format || count < 2 || count > kPresenterBuffers || HasBuffers()) return FALSE;
  CSurfaceRequest request;
  request.format = format;
  request.flags = kSurfaceLocal;
  request.column = kColumnOverlay;
  request.width = width;
  request.height = height;
  for (uint32_t i = 0; i < count; ++i) {
    buffers[i] = SurfaceCreate(pdev, &request);
    if (!buffers[i] || flips->FlipSurfaceAddress(buffers[i]) == kAnyAddress) {
      Stop();
      return FALSE;
    }
    record->buffers[i] = buffers[i]->placementWord;
  }
  record->bufferCount = count;
  FlipControllerReset(flips, buffers[0], kFlipDesktop);
  return TRUE;
}

// Nobody shows them any more.
void CPresenterStream::Stop() {
  lastFilm = filmBefore = nullptr;
  if (!record) return;
  record->bufferCount = record->current = 0;
  for (uint32_t i = 0; i < kPresenterBuffers; ++i) {
    record->buffers[i] = 0;
    delete buffers[i];
    buffers[i] = nullptr;
  }
}

// FALSE when they change nothing.
static BOOL ControlsOf(const ColorAdjustBlock& colours, ProcAmp* controls) {
  const int32_t saturation = colours.enable == 1 ? colours.saturation : 0;
  const ColorAdjustBlock& neutral = kNeutralColours;
  *controls = {.enabled = TRUE,
               .brightness = static_cast<float>(colours.brightness) * 0.00008333333f - 0.0625f,
               .contrast = static_cast<float>(colours.contrast) * 0.0001f,
               .saturation = static_cast<float>(saturation) * 0.000099f,
               .hue = static_cast<float>(colours.hue) * 0.017453292f};
  return colours.brightness != neutral.brightness || colours.contrast != neutral.contrast || colours.hue != neutral.hue ||
         saturation != neutral.saturation;
}

void CFilmPainter::SetColours(const ColorAdjustBlock& colours) {
  hasColours_ = ControlsOf(colours, &colours_);
  programFormat_ = nullptr;
}

// Above the first row of a plane lies another one, which filters would mix in. Blits mind that where films become higher.
static bool MayFilter(const PresenterFrame& frame) {
  const uint32_t format = frame.film->format->id;
  if (frame.field || (format != Format::YV12 && format != Format::NV12)) return true;
  return !frame.rotation && !(frame.flips & 2) && RectHeight(frame.window) > RectHeight(frame.source);
}

BOOL CFilmPainter::Draw(CSurface* buffer, const PresenterFrame& frame, uint32_t flags, uint32_t colourKey) {
  Blt3dDesc blit;
  blit.flags = flags;
  blit.colourKey = colourKey;
  CSurface* from = frame.field ? frame.field : frame.film;
  blit.source = frame.source;
  if (frame.field) {
    blit.source.top /= 2;
    blit.source.bottom = (blit.source.bottom + 1) / 2;
  }
  blit.destination = frame.window;
  blit.drawn = frame.drawn;
  blit.flips = frame.flips;
  blit.rotation = frame.rotation;
  blit.filterMode = frame.isFiltered && MayFilter(frame);
  if (frame.isLowerField) blit.flags |= Blt3dDesc::FieldSource;
  if (hasColours_) {
    if (programFormat_ != from->format) {
      if (!ColorConvertSetFormats(&program_, from, buffer, &colours_)) return FALSE;
      programFormat_ = from->format;
    }
    blit.flags |= Blt3dDesc::OwnProgram;
    blit.program = &program_;
  }
  return SurfaceBlt3d(buffer, from, &blit);
}

BOOL CPresenterStream::Show(const PresenterFrame& frame, BOOL atOnce) {
  DevLockExpect(pdev->adapter);
  if (!HasBuffers()) return FALSE;
  // The buffer that comes next may still be on show.
  while (FlipControllerIsPending(flips, nullptr, kFlipDesktop)) KernelPause("flip of a film");
  const uint32_t current = Fresh(record->current) % record->bufferCount;
  CSurface* buffer = buffers[current];
  if (!painter.Draw(buffer, frame, Blt3dDesc::NoFence)) return FALSE;
  ScreenFlip flip = {buffer};
  if (atOnce) flip.flags |= ScreenFlip::Immediate;
  if (!FlipControllerRequest(flips, flip)) return FALSE;
  // The flip has brought a fence, which is as good as one of the drawing's own.
  const uint32_t serial = pdev->shared->fenceSerial;
  const auto passes = [serial](CSurface* surface) {
    if (surface && surface->block && surface->block->lastUse == kUnfencedUse) surface->block->lastUse = serial;
  };
  CSurface* from = frame.field ? frame.field : frame.film;
  passes(buffer);
  passes(from);
  passes(from->planar.chroma);
  record->current = current + 1 == record->bufferCount ? 0 : current + 1;
  filmBefore = lastFilm;
  lastFilm = frame.film;
  return TRUE;
}

BOOL CPresenterStream::Holds(const CSurface* film) const {
  if (film && film != lastFilm && film != filmBefore) return FALSE;
  return HasBuffers() && FlipControllerIsPending(flips, nullptr, kFlipDesktop);
}

void CPresenterStream::Forget(const CSurface* film) {
  if (lastFilm == film) lastFilm = nullptr;
  if (filmBefore == film) filmBefore = nullptr;
}
