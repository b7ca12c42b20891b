// Stretched copies by the processor, for destinations that the 3D engine can't draw into.
#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/core/fpu_area.h"
#include "driver/ring/fences.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"
#include "driver/surface/pixel_memory.h"

namespace {

// ITU-R BT.601.
uint32_t YuvToArgb(uint8_t luma, uint8_t blue, uint8_t red) {
  // Luma runs from 16 to 235 and the colours lie around 128. The subtraction is done in int, so a
  // luma below 16 gives a negative value here instead of wrapping.
  const float y = static_cast<float>(luma - 16) / 219, cb = static_cast<float>(blue - 128) / 224,
              cr = static_cast<float>(red - 128) / 224;
  auto channel = [](float value) {
    // Clamped before the conversion, since a negative or too large float has no defined unsigned
    // value. Adding 0.5 rounds to the nearest: luma 235 with both colours at 128 gives 255 in each
    // channel.
    return static_cast<uint32_t>((value < 0 ? 0 : value > 1 ? 1 : value) * 255 + 0.5f);
  };
  return 0xFF000000 | channel(y + 1.402f * cr) << 16 | channel(y - 0.344f * cb - 0.714f * cr) << 8 |
         channel(y + 1.772f * cb);
}

}  // namespace

uint32_t ArgbToSurfaceBits(const CFormatDesc* format, uint32_t colour) {
  uint32_t pixel = 0;
  const FormatChannels &masks = format->masks, &shifts = format->shifts;
  auto add = [&](uint32_t mask, uint32_t shift, uint32_t value) {
    // Scales 8 bits to the width of the channel and rounds down: 128 in a channel of 5 bits
    // becomes 31 * 128 / 255 = 15. A channel that the format lacks is left out, which also avoids
    // using its shift.
    if (mask) pixel |= (mask >> shift) * (value & 0xFF) / 255 << shift;
  };
  add(masks.red, shifts.red, colour >> 16);
  add(masks.green, shifts.green, colour >> 8);
  add(masks.blue, shifts.blue, colour);
  add(masks.alpha, shifts.alpha, colour >> 24);
  return pixel;
}

namespace {

// Scales each channel from its old range to the new one, rounding to the nearest: 16 of 31 becomes
// (16 * 255 + 15) / 31 = 132 of 255.
uint32_t ConvertPixel(const CFormatDesc& to, const CFormatDesc& from, uint32_t pixel) {
  uint32_t converted = 0;
  for (const auto channel :
       {&FormatChannels::red, &FormatChannels::green, &FormatChannels::blue, &FormatChannels::alpha}) {
    const uint32_t mask = from.masks.*channel, most = mask >> from.shifts.*channel;
    const uint32_t newMask = to.masks.*channel, newShift = to.shifts.*channel;
    // This also keeps the division below away from a zero range. Any other channel that the source
    // lacks is filled with ones in the same way.
    if (!mask) converted |= newMask;  // without alpha they are opaque
    else converted |= (((pixel & mask) >> from.shifts.*channel) * (newMask >> newShift) + most / 2) / most << newShift;
  }
  return converted;
}

// The surface's memory as long as it is locked.
class CPixels {
 public:
  // The members are initialized in the order of their declaration, so the pitch is asked for once
  // the surface is locked.
  CPixels(CSurface* surface, LockMode mode)
      : surface_(surface),
        memory_(SurfaceLock(surface, mode, nullptr)),
        pitch_(SurfaceGetPitch(surface)) {}
  ~CPixels() { SurfaceUnlock(surface_); }
  CPixels(const CPixels&) = delete;
  CPixels& operator=(const CPixels&) = delete;

  bool IsThere() const { return memory_.start != nullptr; }
  // The offset is in bytes and may reach beyond its row. ReadPlanes uses that: it passes row 0 and
  // the whole distance.
  BOOL Read(void* to, uint32_t offset, uint32_t row, uint32_t bytes) const {
    return memory_.Read(to, memory_.start + row * pitch_ + offset, bytes);
  }
  BOOL Write(uint32_t offset, uint32_t row, const void* from, uint32_t bytes) const {
    return memory_.Write(memory_.start + row * pitch_ + offset, from, bytes);
  }

 private:
  CSurface* surface_;
  PixelMemory memory_;
  uint32_t pitch_;
};

BOOL ReadYuv(const CSurface* surface, const CPixels& pixels, uint32_t x, uint32_t y, uint32_t* colour) {
  uint8_t pair[4];  // two pixels share their colour
  // Each pair takes 4 bytes. Pixel 5 is the second one of pair 2, so it reads bytes 8 to 11.
  if (!pixels.Read(pair, x / 2 * 4, y, sizeof(pair))) return FALSE;
  // YUY2 has luma at bytes 0 and 2 and colours at 1 and 3; otherwise the two are swapped. Blue
  // comes before red in both.
  const uint32_t luma = surface->format->id == Format::YUY2 ? 0 : 1;
  *colour = YuvToArgb(pair[luma + x % 2 * 2], pair[1 - luma], pair[3 - luma]);
  return TRUE;
}

// The processor sees the colours right behind the last row, as images of half the size: V before U, or both in pairs.
BOOL ReadPlanes(const CSurface* surface, const CPixels& pixels, uint32_t x, uint32_t y, uint32_t* colour) {
  const uint32_t pitch = SurfaceGetPitch(surface), height = surface->planar.height, behind = height * pitch;
  uint8_t luma, colours[2];
  if (!pixels.Read(&luma, x, y, 1)) return FALSE;
  if (surface->format->id == Format::NV12) {
    // The rows of pairs have the full pitch: pixel (5, 3) finds its colours one pitch and 4 bytes
    // behind the luma.
    if (!pixels.Read(colours, behind + y / 2 * pitch + x / 2 * 2, 0, 2)) return FALSE;
  } else {
    // An odd last row has none of its own.
    const uint32_t row = height > 1 && y / 2 == height / 2 ? y / 2 - 1 : y / 2;
    // Rows of colour have half the pitch. With a pitch of 720 and 480 rows, red starts at byte
    // 345600 and blue 240 * 360 bytes later, at 432000.
    const uint32_t red = behind + row * (pitch / 2) + x / 2, blue = red + height / 2 * (pitch / 2);
    if (!pixels.Read(&colours[0], blue, 0, 1) || !pixels.Read(&colours[1], red, 0, 1)) return FALSE;
  }
  *colour = YuvToArgb(luma, colours[0], colours[1]);
  return TRUE;
}

// Where the middles of the destination's pixels lie in the source, in units of 1 / 2^32. Between two texels it is the
// second one, as for the engine.
struct Axis {
  int64_t start, step;

  // The step is rounded up. Two texels drawn to four pixels give a step of one half and middles at
  // 0.25, 0.75, 1.25 and 1.75, hence texels 0, 0, 1 and 1.
  Axis(LONG source, LONG sourceEnd, LONG destination, LONG destinationEnd, LONG drawn)
      : step(((int64_t{sourceEnd - source} << 32) + destinationEnd - destination - 1) /
             (destinationEnd - destination)) {
    // Counts from the first pixel that is drawn, so a clipped copy takes the same texels as the
    // whole one would.
    start = (int64_t{source} << 32) + (drawn - destination) * step + (step + 1) / 2;
  }
  uint32_t At(LONG i) const { return static_cast<uint32_t>((start + i * step) >> 32); }
};

}  // namespace

// Picks the nearest source texel for each drawn pixel, without filtering. FALSE comes before
// anything is touched when the case isn't handled here, but also when an access fails midway: part
// of the image may be drawn by then.
BOOL SurfaceSoftStretch(CSurface* destination, CSurface* source, const Blt3dDesc& blit) {
  CPdev* pdev = destination->pdev;
  DevLockExpect(pdev->adapter);
  const RECTL &from = blit.source, &all = blit.destination, &to = blit.drawn;
  const bool hasPlanes = source->planar.attached && source->planar.chroma;
  const bool isYuv = IsPackedYuv(*source->format) || hasPlanes;
  const bool isConverted = IsOtherRgb(*destination->format, *source->format);
  const uint32_t bytes = destination->bytesPerPixel, texelBytes = source->bytesPerPixel;
  // YUV goes to RGB destinations only. Other pixels are converted between RGB formats, or copied
  // bit by bit when both sizes agree.
  const bool isKnown = (bytes == 1 || bytes == 2 || bytes == 4) &&
                       (isYuv ? destination->format->formatClass == kFormatRgb : isConverted || texelBytes == bytes) &&
                       source->format->formatClass != kFormatCompressed &&
                       destination->format->formatClass != kFormatCompressed;
  // Pixels outside the whole destination would take texels from outside the source rectangle, and
  // only that one is checked against the surface.
  const bool isPart = to.left >= all.left && to.top >= all.top && to.right <= all.right && to.bottom <= all.bottom;
  // Turned images, and what a program or texture set of the caller would make of the pixels.
  const bool isPlain = !(blit.rotation & 3) && !blit.flips && blit.mask == 0xFFFFFFFF &&
                       !(blit.flags & (Blt3dDesc::OwnTextures | Blt3dDesc::RecordList | Blt3dDesc::Blend));
  // A drawn part that isn't empty and lies inside the whole destination proves that one not empty
  // either, so the axes never divide by zero. One surface can't be both, as pixels just written
  // would be read again as texels.
  if (!isKnown || !isPlain || !isPart || RectIsEmpty(from) || RectIsEmpty(to) || !destination->block ||
      !source->block || SurfacesAreOne(destination, source) || !SurfaceHolds(source, from, TransferBy::Cpu) ||
      !SurfaceHolds(destination, to, TransferBy::Cpu))
    return FALSE;

  // YuvToArgb calculates in floats, so the guard must last as long as the loops.
  CFpuGuard floats(&pdev->fpuArea);
  Reset3dEngineMode(pdev->engineState, kUseByCpu);
  SurfaceSync(source);
  SurfaceResolveRendering(destination);
  const Axis columns(from.left, from.right, all.left, all.right, to.left);
  const Axis rows(from.top, from.bottom, all.top, all.bottom, to.top);
  const bool hasKey = blit.flags & Blt3dDesc::ColourKey;
  // Four bytes need a case of their own, because a shift by 32 is undefined. Two bytes give
  // 0xFFFF.
  const uint32_t keyMask = texelBytes == 4 ? ColourKeyMask(source->format) : (1u << 8 * texelBytes) - 1;
  BOOL isDone;
  {
    // Both locks end with this block, before the fence below.
    const CPixels target(destination, kLockReadWrite), texels(source, kLockRead);
    isDone = target.IsThere() && texels.IsThere();
    for (LONG y = 0; isDone && y < RectHeight(to); ++y)
      for (LONG x = 0; isDone && x < RectWidth(to); ++x) {
        const uint32_t column = columns.At(x), row = rows.At(y);
        uint32_t pixel = 0;
        if (isYuv) {
          isDone = (hasPlanes ? ReadPlanes : ReadYuv)(source, texels, column, row, &pixel);
          pixel = ArgbToSurfaceBits(destination->format, pixel);
        } else {
          // The pixel was cleared before, so the upper bytes of a smaller texel are zero.
          isDone = texels.Read(&pixel, column * texelBytes, row, texelBytes);
          // The key is compared with the bits of the source, hence before any conversion. A match
          // leaves the destination's pixel as it is.
          if (hasKey && !((pixel ^ blit.colourKey) & keyMask)) continue;
          if (isConverted) pixel = ConvertPixel(*destination->format, *source->format, pixel);
        }
        // Writes the low bytes of the pixel, and nothing after a failed read.
        isDone = isDone && target.Write((to.left + x) * bytes, to.top + y, &pixel, bytes);
      }
  }
  if (isDone && !(blit.flags & Blt3dDesc::NoFence)) FenceCpuUse(destination, source);
  return isDone;
}
