/*
 * Turns an 8-bit desktop into true colours with a 3D blit that reads the palette from a surface of
 * its own. Prepare gets the memory, Load fills the palette and Convert draws a part, in this
 * order, since a new palette surface doesn't hold the desktop's colours yet.
 */
#include "driver/ddvideo/scaler/true_colours.h"

#include "driver/surface/transfer.h"

namespace {

constexpr uint32_t kColours = 256;

uint32_t Grey(const VIDEO_CLUTDATA& colour) {
  // The weights add up to 1024, so white stays 255. Pure red gives 306 * 255 >> 10 = 76, which the
  // factor repeats in all three bytes: 0x4C4C4C.
  return ((306u * colour.Red + 601u * colour.Green + 117u * colour.Blue) >> 10) * 0x10101;
}

}  // namespace

CSurface* TrueColourSurface(CPdev* device, uint32_t width, uint32_t height) {
  CSurfaceRequest request;
  request.flags = kSurfaceLocal | kSurfaceNoCompanion;
  request.format = FindFormatById(device->adapter->formats, Format::X8R8G8B8);
  request.column = kColumnScaler;
  request.width = width;
  request.height = height;
  return SurfaceCreate(device, &request);
}

BOOL CTrueColours::Prepare(CPdev* device, const CSurface* desktop) {
  if (IsFor(desktop)) return TRUE;
  Release();
  palette_ = TrueColourSurface(device, kColours, 1);
  black_ = TrueColourSurface(device, kColours, 1);
  // The picture comes last and only with both others, so IsFor can take it as the sign that all
  // three exist.
  if (palette_ && black_) picture_ = TrueColourSurface(device, desktop->width, desktop->height);
  if (!picture_) {
    Release();
    return FALSE;
  }
  SurfaceClearBlack(black_);
  return TRUE;
}

BOOL CTrueColours::Load(const VIDEO_CLUTDATA* colours, BOOL isGrey) {
  // An earlier Convert may still be reading the palette, and would get the new colours midway.
  GpuResourceWaitIdle(palette_);
  uint32_t offset;
  auto* to = reinterpret_cast<volatile uint32_t*>(SurfaceLock(palette_, kLockWrite, &offset));
  for (uint32_t i = 0; to && i < kColours; ++i) {
    const VIDEO_CLUTDATA& colour = colours[i];
    to[i] = isGrey ? Grey(colour) : uint32_t{colour.Red} << 16 | uint32_t{colour.Green} << 8 | colour.Blue;
  }
  SurfaceUnlock(palette_);
  return to != nullptr;
}

CSurface* CTrueColours::Convert(CSurface* desktop, const RECTL& part) {
  const SurfaceLayout& black = black_->layouts[kUsageBlitSource];
  HandlerTexSetSource(&textures_, desktop, {&black, &black, &palette_->layouts[kUsageBlitSource]});
  Blt3dDesc blit;
  blit.flags = Blt3dDesc::OwnProgram | Blt3dDesc::OwnTextures;
  // Source and target share their coordinates, so the rest of the picture keeps what earlier calls
  // drew.
  blit.source = blit.destination = blit.drawn = part;
  blit.program = &program_;
  blit.textures = &textures_;
  blit.textureWidth = desktop->layouts[kUsageBlitSource].Width();
  blit.textureHeight = desktop->layouts[kUsageBlitSource].Height();
  return SurfaceBlt3d(picture_, desktop, &blit) ? picture_ : nullptr;
}

void CTrueColours::Release() {
  for (CSurface** surface : {&picture_, &palette_, &black_}) {
    delete *surface;
    *surface = nullptr;
  }
}
