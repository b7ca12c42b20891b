// How surfaces lie in video memory, and the memory itself.
#include "driver/core/settings.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/surface/surface.h"

namespace {

// Turns a format and a size into one packed layout per usage, then finds video memory for the
// surface by them. SurfaceRequestLayouts fills the layout words for the usages that the format has
// records for, and SurfaceLayoutsForPlacement then adapts them to the address space.
// SurfaceAllocVidMem builds its memory request from one of these layouts, so they must be filled
// before it runs. SurfaceNeedsLinearLock reads the column which that allocation leaves in the
// surface's request.
enum LayoutMode : uint32_t { kModePlain, kModeCubeFace, kModeVolume, kModeBuffer };
enum LayoutVariant : uint32_t { kVariantUsual, kVariantTexture, kVariantLinear, kVariantBuffer };

// The buffer and linear variants win over format and usage. Of compressed formats, only the 2D
// engine's usage gets past the test for blocks, and it ends as a target. The texture variant
// changes neither the 2D engine's, the overlay's nor the scan-out's tiling.
Tiling TilingFor(uint32_t formatClass, uint32_t usage, uint32_t variant) {
  if (variant == kVariantBuffer) return Tiling::Buffer;
  if (variant == kVariantLinear) return Tiling::Linear;
  if (formatClass == kFormatCompressed && usage != kUsageEngine2d) return Tiling::Blocks;
  switch (usage) {
    case kUsageEngine2d:
    case kUsageOverlay:
    case kUsageScanOut: return Tiling::Target;
    case kUsageMemory: return variant == kVariantTexture ? Tiling::Texture : Tiling::Target;
    default: return variant == kVariantTexture ? Tiling::Texture : Tiling::Source;
  }
}

// Sides of 1 or 2 stay as they are, so that none becomes zero: 66 gives 64, but the depth 1 of a
// flat image stays 1.
uint32_t WithoutBorder(uint32_t side) { return side > 2 ? side - 2 : side; }

void FillLayout(SurfaceLayout* layout, const CFormatRecord& record, uint32_t width, uint32_t height, uint32_t depth,
                uint32_t mode, uint32_t smallerLevels, uint32_t bordered, Tiling tiling) {
  if (mode == kModeBuffer) {
    // A buffer of 100 pixels becomes 32 wide and (100 + 31) / 32 = 4 rows high.
    if (record.flags & kRecordRowsOfBuffer) {
      height = (width + 31) / 32;  // the last row may be a short one
      width = 32;
    } else {
      height = depth = width;  // where other images have those, buffers have their length
    }
  }
  // The order counts: a bordered width of 34 is first rounded up to 64 and then loses its border,
  // which gives 62. The other way round it would be 32.
  if (record.flags & kRecordWholeTiles) width = AlignUp(width, 32);
  if (bordered && (record.flags & kRecordInsideBorder)) {
    width = WithoutBorder(width);
    height = WithoutBorder(height);
    depth = WithoutBorder(depth);
  }
  // Must come before the next line, which can replace the mode that is tested here.
  if ((record.flags & kRecordOneFace) && mode == kModeCubeFace) depth = 1;
  if (record.flags & kRecordPlainMode) mode = kModePlain;
  if (record.flags & kRecordOneLevel) smallerLevels = 0;

  // Bits 14, 15 and 21 of the first word and 14 and 15 of the second aren't computed here and keep
  // their values. In the second word these two hold the order that SurfaceLayoutsForPlacement
  // sets.
  constexpr uint32_t kKeptOfWidth = 0x0020C000, kKeptOfHeight = 0x0000C000;
  layout->widthFormat = (layout->widthFormat & kKeptOfWidth) | (width & 0x3FFF) | static_cast<uint32_t>(tiling) << 16 |
                        mode << 19 | (bordered ? 1u << 22 : 0) | (record.traits.luminanceFirst & 1) << 23 |
                        (record.code & 0x3F) << 24 | (record.traits.exchanged & 1) << 30 |
                        (record.traits.isSigned & 1) << 31;
  // Height has 14 bits, depth 12 and the count of smaller levels the top 4; what is larger loses
  // its upper bits.
  layout->heightDepth = (layout->heightDepth & kKeptOfHeight) | (height & 0x3FFF) | (depth & 0xFFF) << 16 |
                        smallerLevels << 28;
}

}  // namespace

uint64_t SurfaceBufferBytes(const CFormatDesc* format, uint32_t width, uint64_t rows) {
  constexpr uint64_t kPitchUnit = 32;
  // Counted in pixels. A single row needs no padding: 100 x 1 at 32 bits takes 400 bytes, while
  // 100 x 2 has a pitch of 128 and takes 1024.
  const uint64_t pitch = rows > 1 ? (width + kPitchUnit - 1) / kPitchUnit * kPitchUnit : width;
  // No image of that size fits anyway.
  return pitch * rows > 0xFFFFFFFF ? ~uint64_t{0} : pitch * rows * format->bitsPerPixel / 8;
}

void SurfaceRequestLayouts(SurfaceLayout* layouts, CPdev* pdev, const CFormatDesc* format, AddressSpace space,
                           uint32_t width, uint32_t height, uint32_t depth, uint32_t mode, uint32_t smallerLevels,
                           uint32_t bordered, uint32_t variant) {
  for (uint32_t usage = 0; usage < kFormatUsages; ++usage) {
    const CFormatRecord* record = format->records[usage];
    // The layout of a usage without a record is left untouched, and nobody may rely on it.
    if (!record) continue;
    SurfaceLayout* layout = &layouts[usage];
    FillLayout(layout, *record, width, height, depth, mode, smallerLevels, bordered,
               TilingFor(format->formatClass, usage, variant));
    layout->chipWord = pdev->chipWord;
    // Uses the caller's width and height; FillLayout reshapes only its own copies. A size that
    // can't be counted arrives here as 0xFFFFFFFF.
    if (variant == kVariantBuffer && (usage == kUsageMemory || usage == kUsageBlitSource))
      layout->linearBytes = static_cast<uint32_t>(SurfaceBufferBytes(format, width, height));
  }
  SurfaceLayoutsForPlacement(layouts, pdev, format, static_cast<uint32_t>(space));
}

// Some boards keep non-local textures in another order of their own.
static uint32_t NonLocalOrder(const CPdev* pdev, const CFormatDesc* format, const SurfaceLayout& layout) {
  const uint32_t chip = pdev->chipWord, boardType = pdev->shared->boardType;
  const bool isDxt1 = format->id == Format::DXT1;
  if (layout.IsLaterChip()) {
    if (boardType == 4 && isDxt1) return 3;
    const bool isSwapped = boardType == 8 || (chip & 0xE000);
    const bool isByteTexture = layout.Kind() == Tiling::Texture && SurfaceBitsPerPixel(layout) == 8;
    if (isSwapped && (format->formatClass == kFormatCompressed || isByteTexture)) return 2;
  }
  return (chip & 0x3C0) && boardType == 8 && isDxt1 ? 2 : 0;
}

// Also for layouts that are filled already and get another placement. It works one way only: a
// later call with a local placement doesn't bring back the tiling that was replaced for non-local
// memory.
void SurfaceLayoutsForPlacement(SurfaceLayout* layouts, CPdev* pdev, const CFormatDesc* format,
                                uint32_t placementWord) {
  for (uint32_t usage = 0; usage < kFormatUsages; ++usage) {
    if (!format->records[usage]) continue;
    SurfaceLayout& layout = layouts[usage];
    layout.placement = placementWord;
    if (layout.Space() != AddressSpace::NonLocal) continue;
    const Tiling kind = layout.Kind();
    if (kind == Tiling::Source || kind == Tiling::Target)
      layout.widthFormat = (layout.widthFormat & ~0x70000u) | static_cast<uint32_t>(Tiling::Texture) << 16;
    // Has to follow the change of tiling, since NonLocalOrder looks for 8-bit layouts that are
    // textures by now. Its 0 means that the order bits stay as they are; 2 sets them to 0x8000, 3
    // to 0xC000.
    if (uint32_t order = NonLocalOrder(pdev, format, layout))
      layout.heightDepth = (layout.heightDepth & ~0xC000u) | order << 14;
  }
}

// The largest that a program may want for a target: 32 bits a pixel, and with OpenGL a few rows more.
static BOOL HasRoomForDepths(CVidMemLayout* layout, const VidMemRequest& target) {
  // A trial: the depths are really allocated and freed again at once, while the target keeps its
  // memory, so both must fit together. Nothing stays reserved. The copied request brings along the
  // target's column, which is kColumnMainFirst at this time.
  constexpr uint32_t kDepthFormat = 0x36, kMoreRows = 2;
  CGpuResource depths;
  depths.request = target;
  SurfaceLayout& image = depths.request.layout;
  LayoutSetWidthFormat(&image, image.Width(), image.Kind(), kDepthFormat, 0);
  LayoutSetHeightDepth(&image, image.Height() + kMoreRows, 1);
  // Size and alignment were copied from the target and must be computed anew for the other format
  // and the added rows: a target of 768 rows is tried with depths of 770.
  depths.request.size = SurfaceLayoutSize(image, 1);
  depths.request.alignment = SurfaceBaseAlignment(image, 1);
  const BOOL hasRoom = PolicyAllocate(layout, &depths);
  VidMemFreeResource(&depths);
  return hasRoom;
}

BOOL SurfaceAllocVidMem(CSurface* surface, const CSurfaceRequest& request) {
  const bool isNonLocal = request.flags & kSurfaceNonLocal;
  if (isNonLocal && !(request.format->flags & kFormatNonLocal)) return FALSE;
  CPdev* pdev = surface->pdev;
  // One layout stands for the whole surface in the request: the blit source's, or the memory
  // usage's where the format has no record for that.
  const FormatUsage usage = request.format->records[kUsageBlitSource] ? kUsageBlitSource : kUsageMemory;

  VidMemRequest& memory = surface->request;
  memory.kind = isNonLocal ? MemoryKind::DdNonLocal : MemoryKind::Local;
  memory.kindParameter = (request.flags & kSurfaceKindParameter) != 0;
  memory.column = request.column;
  memory.head = request.flags & kSurfaceOwnHead ? request.head : pdev->headIndex;
  memory.layout = surface->layouts[usage];
  memory.size = SurfaceLayoutSize(memory.layout, 1);
  memory.alignment = SurfaceBaseAlignment(memory.layout, 1);
  memory.viewMode = !(request.flags & kSurfaceNoViewMode);
  CVidMemLayout* layout = pdev->vidMem->layout;
  if (PolicyAllocateVisible(layout, surface)) return TRUE;
  // Targets larger than a bank lie in both kinds. Then their depths, which would be faster apart, lie anywhere. So do
  // targets that find no bank, but not in the place of their depths: programs make do with fewer buffers.
  const bool isTarget = memory.column == kColumnTarget || memory.column == kColumnFlip;
  if (memory.column != kColumnDepth && !(isTarget && request.flags & kSurfaceAnywhere)) return FALSE;
  // The second attempt. A depth surface keeps this column afterwards, even when it is placed.
  memory.column = kColumnMainFirst;
  const BOOL isPlaced = PolicyAllocateVisible(layout, surface);
  if (!isTarget || !isPlaced) return isPlaced;
  const BOOL hasRoom = HasRoomForDepths(layout, memory);
  // Put back only after the trial, which needs the other column. SurfaceNeedsLinearLock later
  // tells targets by it.
  memory.column = request.column;
  if (!hasRoom) VidMemFreeResource(surface);
  return hasRoom;
}

// Asks for location, type, level and request column, so these must be set before. Buffers and
// plain rows come first in SurfaceLocation, and the CPU needs no linear image of them.
BOOL SurfaceNeedsLinearLock(const CSurface* surface) {
  const CPdev* pdev = surface->pdev;
  // The 2D engine, which copies to and from the linear image, doesn't know blocks.
  if (!(pdev->chipWord & 0xE000) || surface->location <= kLocationRows || surface->isLevel ||
      surface->type == kSurfaceCubeFace || surface->type == kSurfaceVolumeLevel || surface->width > 4064 ||
      surface->format->formatClass == kFormatCompressed)
    return FALSE;
  const uint32_t options = SettingValue(pdev, Setting::DdLockFlags);
  // For targets the setting alone decides, by bit 1 if applications won't lock them and by bit 5
  // otherwise: with 0x20, only targets that may be locked get a linear image.
  if (surface->request.column == kColumnTarget)
    return (options & (surface->usageWord & kUseUnlocked ? 1u << 1 : 1u << 5)) != 0;
  // Other surfaces need both the request for linear locks and bit 2 of the setting.
  return (surface->usageWord & kUseLinearLocks) && (options & 1u << 2);
}
