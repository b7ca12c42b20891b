// The same image in a format that the engine can sample, made by the processor.
#include "driver/core/device_lock.h"
#include "driver/surface/blit3d.h"
#include "driver/surface/converter.h"
#include "driver/surface/dma_transfer.h"

namespace {

// A channel of the source: where it lies, how many bits it has, and the value that its largest one becomes.
struct Channel {
  uint8_t shift, bits, most;
  bool isSigned;
};
constexpr Channel kNone = {0, 0, 0, false};  // 0
// Zero bits make Convert return the value without looking at the pixel.
constexpr Channel Always(uint8_t value) { return {0, 0, value, false}; }
constexpr Channel Wide(uint8_t shift, uint8_t bits) { return {shift, bits, 255, false}; }
// Signed channels end up between -127 and 127, stored as the low byte of a two's complement
// number. They need at least 2 bits, since Convert divides by the largest positive value.
constexpr Channel Signed(uint8_t shift, uint8_t bits) { return {shift, bits, 127, true}; }

struct Conversion {
  uint32_t format;
  Channel blue, green, red, alpha;
};
// L8 and A8L8 read the same bits for all three colours, which gives grey. Q8W8V8U8 can use Wide
// although its name differs from the colour formats: 8 bits scaled by 255 / 255 pass through
// unchanged.
constexpr Conversion kConversions[] = {
    {Format::A4R4G4B4, Wide(0, 4), Wide(4, 4), Wide(8, 4), Wide(12, 4)},
    {Format::X4R4G4B4, Wide(0, 4), Wide(4, 4), Wide(8, 4), Always(255)},
    {Format::A1R5G5B5, Wide(0, 5), Wide(5, 5), Wide(10, 5), Wide(15, 1)},
    {Format::X1R5G5B5, Wide(0, 5), Wide(5, 5), Wide(10, 5), Always(255)},
    {Format::R5G6B5, Wide(0, 5), Wide(5, 6), Wide(11, 5), Always(255)},
    {Format::A8R8G8B8, Wide(0, 8), Wide(8, 8), Wide(16, 8), Wide(24, 8)},
    {Format::X8R8G8B8, Wide(0, 8), Wide(8, 8), Wide(16, 8), Always(255)},
    {Format::A2B10G10R10, Wide(20, 10), Wide(10, 10), Wide(0, 10), Wide(30, 2)},
    {Format::L8, Wide(0, 8), Wide(0, 8), Wide(0, 8), Always(255)},
    {Format::A8, kNone, kNone, kNone, Wide(0, 8)},
    {Format::A8L8, Wide(0, 8), Wide(0, 8), Wide(0, 8), Wide(8, 8)},
    {Format::V8U8, Signed(0, 8), Signed(8, 8), Always(127), Always(127)},
    {Format::L6V5U5, Signed(0, 5), Signed(5, 5), {10, 6, 127, false}, Always(127)},
    {Format::X8L8V8U8, Signed(0, 8), Signed(8, 8), {16, 8, 127, false}, Always(127)},
    {Format::Q8W8V8U8, Wide(0, 8), Wide(8, 8), Wide(16, 8), Wide(24, 8)},
    {Format::V16U16, Signed(0, 16), Signed(16, 16), Always(127), Always(127)},
    {Format::A2W10V10U10, Signed(0, 10), Signed(10, 10), Signed(20, 10), {30, 2, 127, false}},
};

uint32_t Convert(const Channel& channel, uint32_t pixel) {
  if (!channel.bits) return channel.most;
  const uint32_t most = (1u << channel.bits) - 1, value = pixel >> channel.shift & most;
  // The largest value reaches the full range exactly and the others round down: of 5 bits, 31
  // becomes 255 and 16 becomes 16 * 255 / 31 = 131.
  if (!channel.isSigned) return value * channel.most / most;
  const auto half = static_cast<int32_t>(1u << (channel.bits - 1));
  // Extends the sign. With 5 bits half is 16, so 31 turns into 15 - 16 = -1, and 16 into 0 - 16 =
  // -16.
  const int32_t number = static_cast<int32_t>(value ^ half) - half;
  // The lowest number has no positive counterpart and gets 128, the byte of -128. Scaled like the
  // rest, -16 would become -135, whose low byte is the positive 121. An ordinary -1 becomes -127 /
  // 15 = -8, stored as 248.
  return number == -half ? 128 : static_cast<uint32_t>(number * channel.most / (half - 1)) & 0xFF;
}

// User and shared backings bring their own slice size, which has to be used before anything is
// derived from the surface's layout.
uint32_t SliceBytes(const CSurface* surface) {
  if (surface->hasUserBacking) return surface->userBacking.slicePitch;
  if (surface->hasSharedBacking) return surface->sharedBacking.slicePitch;
  if (SurfaceIsSystemMemory(surface)) return SurfaceGetPitch(surface) * surface->height;
  return static_cast<uint32_t>(SurfaceFootprint(surface->layouts[kUsageMemory])) / surface->depth;
}

void ConvertPixels(const Conversion& conversion, const CSurface* from, const uint8_t* texels, const CSurface* to,
                   uint8_t* pixels) {
  // Texels in the user's range go through KernelCopyFromUser, which can fail in the middle of the
  // image. The conversion then stops, and the pixels done so far stay in the companion.
  const bool isUser = KernelIsUserRange(texels, 1);
  // Border texels are converted only if both surfaces have them, since the loops use the same x
  // and y on either side.
  const uint32_t border = to->surfaceFlags & from->surfaceFlags & kSurfaceHasBorder ? 2 : 0;
  const uint32_t bytes = from->bytesPerPixel, pitch = SurfaceGetPitch(from), targetPitch = SurfaceGetPitch(to);
  const uint32_t slice = SliceBytes(from), targetSlice = SliceBytes(to);
  for (uint32_t z = 0; z < from->depth; ++z)
    for (uint32_t y = 0; y < from->height + border; ++y)
      for (uint32_t x = 0; x < from->width + border; ++x) {
        // Cleared for each texel, because a format of 1 or 2 bytes fills only the low part of the
        // word.
        uint32_t pixel = 0;
        const uint8_t* at = texels + z * slice + y * pitch + x * bytes;
        if (!isUser) MemCopyBytes(&pixel, at, bytes);
        else if (!KernelCopyFromUser(&pixel, at, bytes)) return;
        // Blue takes the lowest byte and alpha the highest. The R5G6B5 pixel 0xF800 has red 31 and
        // no green or blue, so it becomes 0xFFFF0000.
        const uint32_t converted = Convert(conversion.blue, pixel) | Convert(conversion.green, pixel) << 8 |
                                   Convert(conversion.red, pixel) << 16 | Convert(conversion.alpha, pixel) << 24;
        MemCopyBytes(pixels + z * targetSlice + y * targetPitch + x * 4, &converted, 4);
      }
}

// The engine draws packed YUV into the companion with a program made for the two formats. If there
// is no program for them, the companion keeps its old pixels.
void ConvertVideo(CSurface* to, CSurface* from) {
  COpaqueConvertProgram program;
  if (!ColorConvertSetFormats(&program, from, to)) return;
  Blt3dDesc blit;
  blit.flags = Blt3dDesc::OwnProgram;
  blit.program = &program;
  blit.source = RectAt(0, 0, from->width, from->height);
  blit.destination = blit.drawn = RectAt(0, 0, to->width, to->height);
  SurfaceBlt3d(to, from, &blit);
}

}  // namespace

void SurfaceConvertToCompanion(const SurfacePair& pair) {
  CSurface *to = pair.companion, *from = pair.main;
  if (!to || !from || to->width != from->width || to->height != from->height || to->depth != from->depth) return;
  DevLockExpect(to->pdev->adapter);
  const uint32_t format = from->format->id;
  if (IsPackedYuv(*from->format)) return ConvertVideo(to, from);
  const Conversion* conversion = nullptr;
  for (const Conversion& row : kConversions)
    if (row.format == format) conversion = &row;
  // ConvertPixels writes 4 bytes for each texel, so a companion of another size is left alone.
  if (!conversion || to->bytesPerPixel != 4) return;
  // The lock asks SurfaceSync to bring the surface up to date, but that returns at once for a
  // surface marked as syncing. A conversion started by a sync therefore doesn't start another.
  const uint8_t* texels = SurfaceLock(from, kLockRead, nullptr);
  uint8_t* pixels = SurfaceLock(to, kLockReadWrite, nullptr);
  if (texels && pixels && !KernelIsUserRange(pixels, 1)) ConvertPixels(*conversion, from, texels, to, pixels);
  // Both unlocks are needed even if an address was null, because SurfaceLock counts failed locks
  // too.
  SurfaceUnlock(to);
  SurfaceUnlock(from);
}
