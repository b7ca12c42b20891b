// Copies and fills by the processor.
#include "driver/core/device_lock.h"
#include "driver/memory/heap.h"
#include "driver/ring/fences.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"
#include "driver/surface/pixel_memory.h"

namespace {

constexpr uint32_t kAllBits = 0xFFFFFFFF;
// A strip lies on the stack and holds whole elements of 1, 2, 4, 8 or 16 bytes: 128 pixels of 4
// bytes, or 32 blocks of 16.
constexpr uint32_t kStripBytes = 512;

// A surface's memory as long as it is locked. An element is a pixel, or a block of 4 x 4 texels.
class CLockedSurface {
 public:
  // The members are set in the order of their declaration: the memory is locked before pitch and
  // element size are read, and ElementBytes needs surface_ and isCompressed_. The pitch is that of
  // a row of elements, thus of four texel rows for blocks.
  CLockedSurface(CSurface* surface, LockMode mode)
      : surface_(surface),
        isCompressed_(surface->format->formatClass == kFormatCompressed),
        memory_(SurfaceLock(surface, mode, nullptr)),
        pitch_(SurfaceGetPitch(surface) * FormatBlockSide(*surface->format)),
        elementBytes_(ElementBytes()) {}
  ~CLockedSurface() { SurfaceUnlock(surface_); }
  CLockedSurface(const CLockedSurface&) = delete;
  CLockedSurface& operator=(const CLockedSurface&) = delete;

  // To be checked before anything else is used. An element size of zero, as from a layout with
  // fewer than 8 bits per pixel, would otherwise be divided by when the strips are measured.
  bool IsThere() const { return memory_.start && elementBytes_; }
  uint32_t Bytes() const { return elementBytes_; }
  // Both ends are rounded up to blocks: texels 4 to 10 become blocks 1 to 3, the end excluded.
  RECTL InElements(const RECTL& r) const {
    return isCompressed_ ? RECTL{(r.left + 3) / 4, (r.top + 3) / 4, (r.right + 3) / 4, (r.bottom + 3) / 4} : r;
  }

  BOOL Read(void* to, int32_t x, int32_t y, uint32_t bytes) const { return memory_.Read(to, At(x, y), bytes); }
  BOOL Write(int32_t x, int32_t y, const void* from, uint32_t bytes) const {
    return memory_.Write(At(x, y), from, bytes);
  }

 private:
  uint8_t* At(int32_t x, int32_t y) const { return memory_.start + y * pitch_ + x * elementBytes_; }
  uint32_t ElementBytes() const {
    if (isCompressed_) return surface_->format->id == Format::DXT1 ? 8 : 16;
    // Outside of the board's memory there is no layout.
    const bool hasLayout = !SurfaceIsSystemMemory(surface_) && surface_->format->records[kUsageMemory];
    return hasLayout ? SurfaceBitsPerPixel(surface_->layouts[kUsageMemory]) / 8 : surface_->bytesPerPixel;
  }

  CSurface* surface_;
  bool isCompressed_;
  PixelMemory memory_;
  uint32_t pitch_, elementBytes_;
};

// What becomes of the pixels that are there.
struct PixelRule {
  // Bits that are set come from the source, the others stay as they are in the target.
  uint32_t mask;
  bool hasKey;
  // A source pixel that equals the key in the bits of keyMask is left out.
  uint32_t key, keyMask;

  bool IsPlain() const { return mask == kAllBits && !hasKey; }
};

template <class Pixel>
void MixPixels(uint8_t* target, const uint8_t* source, uint32_t bytes, const PixelRule& rule) {
  auto* to = reinterpret_cast<Pixel*>(target);
  auto* from = reinterpret_cast<const Pixel*>(source);
  // Narrowed to the pixel's size, so higher bits of the 32-bit key don't count in the comparison.
  // With the 16-bit mask 0x00FF, source 0x1234 over target 0xABCD gives 0xAB34.
  const auto mask = static_cast<Pixel>(rule.mask), keyMask = static_cast<Pixel>(rule.keyMask);
  for (uint32_t i = 0; i < bytes / sizeof(Pixel); ++i) {
    if (rule.hasKey && ((from[i] ^ rule.key) & keyMask) == 0) continue;
    to[i] = static_cast<Pixel>((from[i] & mask) | (to[i] & ~mask));
  }
}

BOOL WriteStrip(const CLockedSurface& target, int32_t x, int32_t y, const uint8_t* pixels, uint32_t bytes,
                const PixelRule& rule) {
  // Mask and key have no effect on elements above 4 bytes, which are written as they come.
  // Otherwise the target's pixels are read, mixed and written back, so the target must be locked
  // for reading as well, and a strip may not exceed kStripBytes.
  if (rule.IsPlain() || target.Bytes() > 4) return target.Write(x, y, pixels, bytes);
  alignas(4) uint8_t mixed[kStripBytes];
  if (!target.Read(mixed, x, y, bytes)) return FALSE;
  switch (target.Bytes()) {
    case 1: MixPixels<uint8_t>(mixed, pixels, bytes, rule); break;
    case 2: MixPixels<uint16_t>(mixed, pixels, bytes, rule); break;
    case 4: MixPixels<uint32_t>(mixed, pixels, bytes, rule); break;
    default: return FALSE;
  }
  return target.Write(x, y, mixed, bytes);
}

// The size is taken from the destination; of the source rectangle only the left top corner counts.
// One surface has to be passed as the same object twice, because overlap is recognised by the
// address.
BOOL CopyRows(const CLockedSurface& target, const CLockedSurface& source, const SurfaceCopyRequest& request,
              const PixelRule& rule) {
  const RECTL to = target.InElements(request.destination), from = source.InElements(request.source);
  const int32_t width = RectWidth(to), height = RectHeight(to);
  const bool isWithin = &target == &source;
  // Moving down starts with the last row, and moving right within a row with the last strip, so
  // that no pixel is overwritten before it is read. Overlap inside a strip does no harm, as the
  // strip is read completely before it is written.
  const bool isUpward = isWithin && to.top > from.top,
             isLeftward = isWithin && to.top == from.top && to.left > from.left;
  const auto most = static_cast<int32_t>(kStripBytes / target.Bytes());
  alignas(4) uint8_t strip[kStripBytes];
  for (int32_t i = 0; i < height; ++i) {
    const int32_t row = isUpward ? height - 1 - i : i;
    for (int32_t done = 0; done < width;) {
      const int32_t count = width - done < most ? width - done : most;
      // For 300 pixels of 4 bytes, leftward, the strips start at columns 172, 44 and 0, with 128,
      // 128 and 44 pixels.
      const int32_t column = isLeftward ? width - done - count : done;
      const uint32_t bytes = count * target.Bytes();
      if (!source.Read(strip, from.left + column, from.top + row, bytes) ||
          !WriteStrip(target, to.left + column, to.top + row, strip, bytes, rule))
        return FALSE;
      done += count;
    }
  }
  return TRUE;
}

BOOL FillRows(const CLockedSurface& target, const SurfaceFillRequest& request) {
  alignas(4) uint8_t strip[kStripBytes];
  // The strip is filled with the value once and then written repeatedly. It starts at an element
  // each time, so the pattern stays in step.
  switch (target.Bytes()) {
    case 1: MemFill(strip, static_cast<uint8_t>(request.value), sizeof(strip)); break;
    case 2:
      for (uint32_t i = 0; i < sizeof(strip); i += 2) __builtin_memcpy(strip + i, &request.value, 2);
      break;
    default:
      for (uint32_t i = 0; i < sizeof(strip); i += 4) __builtin_memcpy(strip + i, &request.value, 4);
  }
  RECTL area = target.InElements(request.rectangle);
  // InElements rounds the start up, which would miss a block that is touched in part. Texels 5 to
  // 10 lie in blocks 1 and 2, but 5 rounded up gives block 2.
  if (target.Bytes() > 4) {  // blocks that the rectangle touches
    area.left = request.rectangle.left / 4;
    area.top = request.rectangle.top / 4;
  }
  const PixelRule rule = {request.mask, false, 0, 0};
  const auto most = static_cast<int32_t>(kStripBytes / target.Bytes());
  for (int32_t y = area.top; y < area.bottom; ++y)
    for (int32_t x = area.left; x < area.right; x += most) {
      const int32_t count = area.right - x < most ? area.right - x : most;
      if (!WriteStrip(target, x, y, strip, count * target.Bytes(), rule)) return FALSE;
    }
  return TRUE;
}

}  // namespace

// Puts a fence into the ring behind the processor's work and notes its serial as the last use of
// both surfaces. The fence takes the place of the engine's control word, so the current mode is
// written again after it.
void FenceCpuUse(CSurface* surface, CSurface* other) {
  CPrimaryDmaBuffer* ring = surface->pdev->commandRing;
  uint32_t* at = ring->Reserve(4);
  const uint32_t serial = NextFenceSerial(ring->shared);
  PutPacket<kPktControl, kPktFenceTag, kPktControl>(at, kControlFence, serial | kTagWriteBack,
                                                    ring->shared->controlMode);
  surface->block->lastUse = other->block->lastUse = serial;
  ring->MarkedKick();
}

uint32_t SurfaceCpuCopy(CSurface* destination, CSurface* source, SurfaceCopyRequest* request) {
  DevLockExpect(destination->pdev->adapter);
  const SurfaceCopyRequest& copy = *request;
  if (!SurfacesHold(destination, source, copy, TransferBy::Cpu)) return 0;

  // All of this comes before the locks, since the processor must find finished pixels in memory.
  Reset3dEngineMode(destination->pdev->engineState, kUseByCpu);
  SurfaceSync(source);
  SurfaceResolveRendering(destination);
  const PixelRule rule = {copy.mask, (copy.flags & SurfaceCopyRequest::ColourKey) != 0, copy.colourKey,
                          ColourKeyMask(destination->format)};
  BOOL isDone;
  {
    CLockedSurface target(destination, kLockReadWrite);
    // One surface is locked once, which also lets CopyRows see the overlap.
    if (SurfacesAreOne(destination, source)) {
      isDone = target.IsThere() && CopyRows(target, target, copy, rule);
    } else {
      // Both may be views of one memory that see copies of it. The source's mustn't be written back over new pixels.
      CLockedSurface pixels(source, kLockRead);
      // There is no conversion here: elements of different size make the copy fail before a pixel
      // is written.
      isDone = target.IsThere() && pixels.IsThere() && target.Bytes() == pixels.Bytes() &&
               CopyRows(target, pixels, copy, rule);
    }
  }
  if (isDone && !(copy.flags & SurfaceCopyRequest::NoFence)) FenceCpuUse(destination, source);
  return isDone != FALSE;
}

uint32_t SurfaceCpuFill(CSurface* surface, SurfaceFillRequest* request) {
  DevLockExpect(surface->pdev->adapter);
  // The value would have to be a whole block, not a pixel, so zero is the one value accepted for
  // compressed formats.
  if (surface->format->formatClass == kFormatCompressed && request->value != 0) return 0;
  if (!SurfaceHolds(surface, request->rectangle, TransferBy::Cpu)) return 0;

  Reset3dEngineMode(surface->pdev->engineState, kUseByCpu);
  BOOL isDone;
  {
    CLockedSurface target(surface, kLockReadWrite);
    isDone = target.IsThere() && FillRows(target, *request);
  }
  if (isDone && !(request->flags & SurfaceFillRequest::NoFence)) FenceCpuUse(surface, surface);
  return isDone != FALSE;
}
