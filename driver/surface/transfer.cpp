// Chooses how pixels get from one surface to another.
#include "driver/surface/transfer.h"

#include <algorithm>

#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/surface/scratch_surface.h"
#include "driver/surface/dma_transfer.h"

namespace {

template <class T>
constexpr T Larger(T a, T b) { return a < b ? b : a; }

bool IsNonLocal(const CSurface* surface) {
  return surface->placedKind == MemoryKind::NonLocal || surface->placedKind == MemoryKind::DdNonLocal;
}

// The engine sees a linear buffer as a tile column, not as a row.
bool IsForCpu(const CSurface* surface) { return SurfaceIsSystemMemory(surface) || surface->type == kSurfaceLinear; }

bool IsCompressed(const CSurface* surface) { return surface->format->formatClass == kFormatCompressed; }

bool IsWhole(const CSurface* surface, const RECTL& r) {
  return !surface->tail.inTail && r.left == 0 && r.top == 0 && r.right == static_cast<LONG>(surface->width) &&
         r.bottom == static_cast<LONG>(surface->height);
}

// Textures keep their pixels in an order that the 2D engine doesn't know. It can still move all of them: the result is
// the rectangle that in its own order is exactly the texture's memory. FALSE when there is none.
BOOL FindMemoryRectangle(const CSurface* surface, RECTL* all) {
  const SurfaceLayout& layout = surface->layouts[kUsageEngine2d];
  const uint32_t width = AlignUp(layout.Width(), SurfaceAlignUnit());
  const uint32_t rowBytes = width * SurfaceBitsPerPixel(layout) / 8;
  const uint32_t bytes = SurfaceLayoutSize(surface->layouts[kUsageMemory], 0);
  if (!rowBytes || bytes % (rowBytes * SurfaceHeightAlignment(layout))) return FALSE;
  *all = RectAt(0, 0, width, bytes / rowBytes);
  return all->right < kEngineSide && all->bottom < kEngineSide;
}

// What textures need stands apart: the ways of other surfaces are short, and taken all the time.
[[gnu::noinline]] uint32_t CopyWholeTexture(CSurface* destination, CSurface* source, SurfaceCopyRequest* request) {
  RECTL all, ofSource;
  const bool isPlain = request->mask == 0xFFFFFFFF && !(request->flags & SurfaceCopyRequest::ColourKey);
  const bool fits = (source->location == kLocationTexture || source->location == kLocationBlocks) &&
                    !SurfacesAreOne(destination, source) &&
                    destination->placedKind != MemoryKind::DdNonLocal && source->placedKind != MemoryKind::DdNonLocal &&
                    IsWhole(destination, request->destination) && IsWhole(source, request->destination) &&
                    request->source.left == 0 && request->source.top == 0 && (isPlain || !IsCompressed(destination)) &&
                    FindMemoryRectangle(destination, &all) && FindMemoryRectangle(source, &ofSource) &&
                    all.right == ofSource.right && all.bottom == ofSource.bottom;
  if (!fits || SettingValue(destination->pdev, Setting::DdBlitSoft))
    return SurfaceCpuCopy(destination, source, request);
  SurfaceCopyRequest whole = *request;
  whole.source = whole.destination = all;
  const uint32_t isDone = SurfaceDmaCopy(destination, source, &whole);
  request->flags = whole.flags;
  return isDone;
}

[[gnu::noinline]] uint32_t CopyFromTexture(CSurface* destination, CSurface* source, SurfaceCopyRequest* request) {
  Blt3dDesc blit;
  BltDescFromArgs(&blit, request);
  if (SurfaceBlt3d(destination, source, &blit)) return 1;
  // Only the 3D engine stretches.
  const RECTL &from = request->source, &to = request->destination;
  const bool isStretched = RectWidth(from) != RectWidth(to) || RectHeight(from) != RectHeight(to);
  return isStretched ? 0 : SurfaceCpuCopy(destination, source, request);
}

[[gnu::noinline]] uint32_t FillWholeTexture(CSurface* surface, SurfaceFillRequest* request) {
  SurfaceFillRequest whole = *request;
  if (surface->placedKind == MemoryKind::DdNonLocal || !IsWhole(surface, request->rectangle) ||
      !FindMemoryRectangle(surface, &whole.rectangle))
    return SurfaceCpuFill(surface, request);
  return SurfaceDmaFill(surface, &whole);
}

}  // namespace

BOOL SurfaceHoldsWithPadding(const CSurface* surface, LONG x, LONG y, LONG columns, LONG rows, TransferBy by) {
  const uint32_t border = surface->surfaceFlags & kSurfaceHasBorder ? 2 : 0, side = FormatBlockSide(*surface->format);
  uint32_t width = AlignUp(surface->width + border, side), height = AlignUp(surface->height + border, side);
  const bool isByCpu = by == TransferBy::Cpu;
  const bool hasImage = isByCpu && (surface->hasUserBacking || surface->hasSharedBacking);
  if (!IsForCpu(surface) && !surface->tail.inTail && !hasImage) {
    const SurfaceLayout& layout = surface->layouts[isByCpu ? kUsageMemory : kUsageEngine2d];
    width = Larger(width, AlignUp(layout.Width(), SurfaceAlignUnit()));
    height = Larger(height, AlignUp(layout.Height(), SurfaceHeightAlignment(layout)));
    // A window shows no more of a very wide image.
    constexpr uint32_t kWidestWindow = 8192;
    if (isByCpu && height > 1 && width > kWidestWindow) width = kWidestWindow;
  }
  auto fits = [](LONG start, LONG length, uint32_t size) {
    return start >= 0 && length >= 0 && static_cast<uint32_t>(start) + static_cast<uint32_t>(length) <= size;
  };
  return fits(x, columns, width) && fits(y, rows, height);
}

uint32_t SurfaceByteOffset(const SurfaceLayout& layout, int32_t x, int32_t y) {
  // To the right of a tile lies the next one, with all its rows.
  const uint32_t rows = layout.Kind() <= Tiling::Linear ? 1 : SurfaceHeightAlignment(layout);
  const uint32_t width = AlignUp(layout.Width(), SurfaceAlignUnit());
  return (rows * x + width * y) * SurfaceBitsPerPixel(layout) / 8;
}

void SurfaceSetOriginOffset(CSurface* surface, int32_t x, int32_t y) {
  surface->engineOffset = SurfaceByteOffset(surface->layouts[kUsageEngine2d], x, y);
}

BOOL SurfaceInPrimaryChain(const CSurface* surface) {
  const DdDeviceSurfaces* known = surface->pdev->ddSurfaces;
  if (!known || !known->primarySurface) return FALSE;
  auto root = [](const CGpuResource* resource) {
    while (resource->parent) resource = resource->parent;
    return resource;
  };
  return root(surface) == root(known->primarySurface);
}

BOOL SurfacesCoincide(const CSurface* a, const CSurface* b) {
  const SurfaceLayout &ofA = a->layouts[kUsageEngine2d], &ofB = b->layouts[kUsageEngine2d];
  return ofA.placement + a->engineOffset == ofB.placement + b->engineOffset &&
         ofA.widthFormat == ofB.widthFormat && a->tail.x == b->tail.x && a->tail.y == b->tail.y;
}

bool DdBltIsSpecialPair(const CFormatDesc& to, const CFormatDesc& from) {
  return to.id == Format::YUY2Pairs && (from.id == Format::A8R8G8B8 || from.id == Format::X8R8G8B8);
}

bool DdBltNeedsStretchPath(const CFormatDesc& to, const CFormatDesc& from) {
  return DdBltIsSpecialPair(to, from) || (from.formatClass == kFormatYuv && to.formatClass == kFormatRgb);
}

bool DdBltNeedsConversion(const CFormatDesc& to, const CFormatDesc& from) {
  return to.bitsPerPixel != from.bitsPerPixel || IsOtherRgb(to, from);
}

uint32_t SurfaceCopy(CSurface* destination, CSurface* source, SurfaceCopyRequest* request) {
  DevLockExpect(destination->pdev->adapter);
  // The engine reads buffers as one stream, without the ends of their rows.
  const bool isStream = source->layouts[kUsageEngine2d].Kind() == Tiling::Buffer;
  if (isStream || IsForCpu(destination) || IsForCpu(source)) return SurfaceCpuCopy(destination, source, request);
  const bool isLinear = destination->location == kLocationRows;
  // In rows the engine would take texels of blocks for pixels.
  if (isLinear ? IsCompressed(destination) : IsNonLocal(destination))
    return SurfaceCpuCopy(destination, source, request);
  if (destination->location >= kLocationTexture) return CopyWholeTexture(destination, source, request);
  if (source->location == kLocationTexture || source->location == kLocationNonLocal)
    return CopyFromTexture(destination, source, request);
  // Some films have other rows before their first one, which the processor would copy in their place.
  const bool isByCpu =
      SettingValue(destination->pdev, Setting::DdBlitSoft) && !destination->planar.firstRow && !source->planar.firstRow;
  return isByCpu ? SurfaceCpuCopy(destination, source, request) : SurfaceDmaCopyTiled(destination, source, request);
}

uint32_t SurfaceFill(CSurface* surface, SurfaceFillRequest* request) {
  DevLockExpect(surface->pdev->adapter);
  if (IsCompressed(surface) || IsForCpu(surface)) return SurfaceCpuFill(surface, request);
  const bool isTexture = surface->location == kLocationTexture || surface->location == kLocationNonLocal;
  return isTexture ? FillWholeTexture(surface, request) : SurfaceDmaFillTiled(surface, request);
}

uint32_t SurfaceCopyPlanes(CSurface* destination, CSurface* source, SurfaceCopyRequest* request) {
  if (!source || source->formatCode != destination->formatCode ||
      !FormatLookup(destination->format->id, kUsageEngine2d))
    return 0;
  const uint32_t format = destination->format->id;
  if (format != Format::YV12 && format != Format::NV12) return SurfaceCopy(destination, source, request);

  SurfaceCopyRequest luma = *request;
  luma.source = RectMoved(request->source, 0, source->planar.firstRow);
  luma.destination = RectMoved(request->destination, 0, destination->planar.firstRow);
  if (!SurfaceCopy(destination, source, &luma)) return 0;
  CSurface *to = destination->planar.chroma, *from = source->planar.chroma;
  if (!to || !from) return 1;
  // One colour for each 2 x 2 pixels. Where the other one follows, an odd last row has none of its own.
  const auto half = [format](const RECTL& r, const CSurface* colours) {
    const auto rows = static_cast<LONG>(format == Format::NV12 ? colours->height : colours->height / 2);
    return RECTL{r.left / 2, r.top / 2, (r.right + 1) / 2, std::min((r.bottom + 1) / 2, rows)};
  };
  SurfaceCopyRequest chroma = *request;
  chroma.source = half(request->source, from);
  const RECTL place = half(request->destination, to);
  if (RectIsEmpty(chroma.source) || RectIsEmpty(place)) return 1;
  const LONG columns = RectWidth(chroma.source), rows = RectHeight(chroma.source);
  chroma.destination = RectAt(place.left, place.top, RectWidth(place) < columns ? RectWidth(place) : columns,
                              RectHeight(place) < rows ? RectHeight(place) : rows);
  if (!SurfaceCopy(to, from, &chroma)) return 0;
  if (format == Format::NV12) return 1;
  chroma.source = RectMoved(chroma.source, 0, from->height / 2);
  chroma.destination = RectMoved(chroma.destination, 0, to->height / 2);
  return SurfaceCopy(to, from, &chroma);
}

uint32_t SurfaceClearBlack(CSurface* surface) {
  SurfaceFillRequest fill;
  fill.rectangle = RectAt(0, surface->planar.firstRow, surface->width, surface->height);
  switch (surface->format->id) {
    case Format::UYVY: fill.value = 0x10801080; break;
    case Format::YUY2: fill.value = 0x80108010; break;
    case Format::YUY2Pairs: fill.value = 0xFF108080; break;
    case Format::YV12:
    case Format::NV12: fill.value = 0x10101010; break;
  }
  SurfaceFill(surface, &fill);
  if (CSurface* chroma = surface->planar.attached ? surface->planar.chroma : nullptr) {
    fill.rectangle = RectAt(0, 0, chroma->width, chroma->height);
    fill.value = 0x80808080;
    SurfaceFill(chroma, &fill);
  }
  return 1;
}

// ---- Requests -------------------------------------------------------------------------------------------------------

void XferRequestRects(XferRequest* request, RECTL** source, RECTL** destination) {
  switch (request->kind) {
    case XferRequest::Copy:
      *source = &request->copy.source;
      *destination = &request->copy.destination;
      break;
    case XferRequest::Fill:
      *source = nullptr;
      *destination = &request->fill.rectangle;
      break;
    case XferRequest::Blit3d:
      *source = &request->blit3d.source;
      *destination = &request->blit3d.drawn;
      break;
    case XferRequest::Upload:
      *source = &request->upload.source;
      *destination = &request->upload.destination;
      break;
  }
}

void BltDescFromArgs(Blt3dDesc* blit, const SurfaceCopyRequest* copy) {
  *blit = {};
  if (copy->flags & SurfaceCopyRequest::ColourKey) {
    blit->flags |= Blt3dDesc::ColourKey;
    blit->colourKey = copy->colourKey;
  }
  if (copy->flags & SurfaceCopyRequest::NoFence) blit->flags |= Blt3dDesc::NoFence;
  blit->source = copy->source;
  blit->drawn = blit->destination = copy->destination;
  blit->mask = copy->mask;
}
