#include "driver/surface/textures.h"

#include <initializer_list>

#include "driver/chip/registers.h"
#include "driver/core/settings.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"

namespace {

// Levels of up to 16 x 16 texels share one block of 32 x 16, in these places.
struct TailSlot { uint32_t x, y; };
constexpr TailSlot kTailSlots[] = {{0, 0}, {16, 0}, {24, 0}, {16, 8}, {24, 8}};
constexpr uint32_t kTailSide = MipTail::kHeight, kTailWidth = MipTail::kWidth;

struct TextureShape {
  SurfaceType type;
  uint32_t layoutMode;
  uint32_t faces;
};
constexpr TextureShape kMipmapped = {kSurfacePlain, 0, 1};
constexpr TextureShape kCube = {kSurfaceCubeFace, 1, CMipCubeTexture::kFaces};
constexpr TextureShape kVolume = {kSurfaceVolumeLevel, 2, 1};

uint32_t Shrunk(uint32_t side, uint32_t level) { return level < 32 && side >> level ? side >> level : 1; }

// Lays levels and faces out one behind the other, as parts of an allocation that doesn't exist yet.
class TextureLayout {
 public:
  TextureLayout(CPdev* pdev, const CSurfaceRequest& request, const TextureShape& shape)
      : pdev_(pdev), request_(request), shape_(shape), format_(request.format),
        border_(request.flags & kSurfaceBordered ? 2 : 0),
        space_(request.flags & kSurfaceNonLocal ? AddressSpace::NonLocal : AddressSpace::Local) {
    const bool isCompressed = format_->formatClass == kFormatCompressed;
    variant_ = request.flags & kSurfaceAsBuffer          ? 3
               : request.flags & kSurfaceInRows        ? 2
               : request.column == kColumnTiledTexture && !isCompressed ? 1
                                                       : 0;
  }

  BOOL Build(CMipCubeTexture* texture) {
    for (uint32_t level = 0; level < request_.levels; ++level) {
      uint64_t bytes = 0;
      for (uint32_t face = 0; face < shape_.faces; ++face) {
        CSurface* surface = NewLevel(texture, level, face);
        if (!surface) return FALSE;
        const bool isTail = surface->width + border_ <= kTailSide && surface->height + border_ <= kTailSide;
        if (isTail ? !PlaceInTail(surface, level, face) : !PlaceAlone(surface, face)) return FALSE;
        bytes += isTail ? 0 : faceBytes_;
      }
      total_ += bytes;
      if (total_ + tailBytes_ > 0x7FFFFFFF) return FALSE;
    }
    total_ += tailBytes_;
    return TRUE;
  }

  void FillLayouts(SurfaceLayout* layouts, uint32_t width, uint32_t height, uint32_t depth, uint32_t smallerLevels,
                   uint32_t bordered) {
    SurfaceRequestLayouts(layouts, pdev_, format_, space_, width, height, depth, shape_.layoutMode, smallerLevels,
                          bordered, variant_);
  }

  uint32_t Total() const { return static_cast<uint32_t>(total_); }

 private:
  CSurface* NewLevel(CMipCubeTexture* texture, uint32_t level, uint32_t face) {
    auto* surface = new CSurface;
    if (!surface) return nullptr;
    SurfaceTakeFormat(surface, pdev_, format_);
    surface->width = Shrunk(request_.width - border_, level);
    surface->height = Shrunk(request_.height - border_, level);
    surface->depth = shape_.type == kSurfaceVolumeLevel ? Shrunk(request_.depth, level) : 1;
    surface->type = shape_.type;
    surface->face = face;
    surface->levelIndex = level;
    surface->smallerLevels = request_.levels - level - 1;
    surface->isLevel = 1;
    if (border_) surface->surfaceFlags |= kSurfaceHasBorder;
    if (request_.flags & kSurfaceSharedStatus) surface->surfaceFlags |= kSurfaceStatusOfParent;
    // More levels than halvings find their place taken.
    if (SurfaceClassTableAdd(texture, surface)) return surface;
    delete surface;
    return nullptr;
  }

  uint32_t LayoutDepth(const CSurface* surface) const {
    return shape_.type == kSurfaceCubeFace ? surface->width + border_ : surface->depth;
  }

  BOOL PlaceAlone(CSurface* surface, uint32_t face) {
    FillLayouts(surface->layouts, surface->width + border_, surface->height + border_, LayoutDepth(surface),
                surface->smallerLevels, border_ != 0);
    faceBytes_ = SurfaceLayoutSize(surface->layouts[kUsageMemory], 0);
    const uint64_t offset = total_ + uint64_t{face} * faceBytes_;
    if (faceBytes_ == 0xFFFFFFFF || offset > 0x7FFFFFFF) return FALSE;
    surface->containerOffset = static_cast<uint32_t>(offset);
    surface->levelSize = faceBytes_;
    return TRUE;
  }

  BOOL PlaceInTail(CSurface* surface, uint32_t level, uint32_t face) {
    if (tailBytes_ == 0) {
      firstTailLevel_ = level;
      FillLayouts(tailLayouts_, surface->width + border_, surface->height + border_, LayoutDepth(surface),
                  surface->smallerLevels, border_ != 0);
      SurfaceLayout room[kFormatUsages] = {};
      FillLayouts(room, kTailWidth, kTailSide, LayoutDepth(surface), 0, 0);
      tailFaceBytes_ = SurfaceLayoutSize(tailLayouts_[kUsageMemory], 0);
      const uint32_t least = SurfaceLayoutSize(room[kUsageMemory], 0);
      if (tailFaceBytes_ < least) tailFaceBytes_ = least;
      tailBytes_ = uint64_t{tailFaceBytes_} * shape_.faces;
    }
    MipTail& tail = surface->tail;
    tail.inTail = 1;
    tail.slot = level - firstTailLevel_;
    if (tail.slot >= sizeof(kTailSlots) / sizeof(kTailSlots[0])) return FALSE;
    tail.x = kTailSlots[tail.slot].x;
    tail.y = kTailSlots[tail.slot].y;
    const bool isCompressed = format_->formatClass == kFormatCompressed;
    tail.byteOffset = isCompressed ? (tail.x / 4 + tail.y / 4 * 8) * format_->bitsPerPixel * 2
                                   : (tail.x + tail.y * kTailWidth) * format_->bitsPerPixel / 8;
    tail.packedOffset = packedBytes_[face];
    const uint32_t unit = FormatBlockSide(*format_);
    // The CPU's images have rows of even length.
    const uint32_t pitch = AlignUp(AlignUp(surface->width, unit) * format_->bitsPerPixel / 8, 2);
    packedBytes_[face] += pitch * AlignUp(surface->height, unit) * surface->depth;

    if (level == firstTailLevel_) {
      __builtin_memcpy(surface->layouts, tailLayouts_, sizeof(tailLayouts_));
    } else {
      FillLayouts(surface->layouts, kTailWidth, kTailSide, LayoutDepth(surface), surface->smallerLevels, 0);
      // The engine samples all of them through the description of the first.
      for (uint32_t usage : {kUsageTexture, kUsageTextureFirst}) surface->layouts[usage] = tailLayouts_[usage];
    }
    surface->containerOffset = static_cast<uint32_t>(total_) + face * tailFaceBytes_;
    surface->levelSize = tailFaceBytes_;
    return TRUE;
  }

  CPdev* pdev_;
  const CSurfaceRequest& request_;
  const TextureShape& shape_;
  const CFormatDesc* format_;
  uint32_t border_;
  AddressSpace space_;
  uint32_t variant_;

  uint64_t total_ = 0;
  uint32_t faceBytes_ = 0;
  uint32_t firstTailLevel_ = 0;
  SurfaceLayout tailLayouts_[kFormatUsages] = {};
  uint32_t tailFaceBytes_ = 0;
  uint64_t tailBytes_ = 0;
  uint32_t packedBytes_[CMipCubeTexture::kFaces] = {};
};

BOOL PlaceContainer(CSurface* container, CPdev* pdev, const CSurfaceRequest& request, uint32_t bytes) {
  if ((request.usageWord & kUseParentMemory) && !(request.usageWord & kUseOwnMemory)) {
    if (!request.parent || !request.parent->block || request.parent->block->usableSize < bytes) return FALSE;
    if (!GpuResourceAttachParent(container, request.parent)) return FALSE;
  } else {
    VidMemRequest& memory = container->request;
    memory.kind = request.flags & kSurfaceNonLocal ? MemoryKind::DdNonLocal : MemoryKind::Local;
    memory.column = request.column;
    memory.head = pdev->headIndex;
    memory.layout = container->layouts[kUsageMemory];
    memory.size = bytes;
    const FormatUsage usage = request.format->records[kUsageBlitSource] ? kUsageBlitSource : kUsageMemory;
    memory.alignment = SurfaceBaseAlignment(container->layouts[usage], 1);
    if (!PolicyAllocateVisible(pdev->vidMem->layout, container)) return FALSE;
  }
  container->placed = 1;
  return TRUE;
}

// A level sees its own part of the container's memory.
BOOL PlaceLevel(CSurface* surface, CSurface* container, uint32_t requestFlags) {
  surface->location = container->location;
  surface->ownPlacement = 1;
  if (!GpuResourceAttachParent(surface, container->parent ? container->parent : container)) return FALSE;
  surface->placed = 1;
  surface->placementWord = container->placementWord + surface->containerOffset;
  SurfaceLayoutsForPlacement(surface->layouts, surface->pdev, surface->format, surface->placementWord);
  surface->request.layout = surface->layouts[kUsageMemory];
  if (surface->view) surface->view->layout = surface->layouts[kUsageMemory];
  SurfaceSetUpImage(surface, requestFlags);
  return TRUE;
}

CMipCubeTexture* CreateContained(CPdev* pdev, const CSurfaceRequest& request, const TextureShape& shape) {
  if ((request.flags & kSurfaceNonLocal) && !(request.format->flags & kFormatNonLocal)) return nullptr;
  if (!request.width || !request.height || !request.levels || !SurfaceSizeFits(request)) return nullptr;

  auto* container = new CSurface;
  auto* texture = container ? new CMipCubeTexture(container) : nullptr;
  if (!texture) {
    delete container;
    return nullptr;
  }
  SurfaceTakeFormat(container, pdev, request.format);
  container->width = request.width;
  container->height = request.height;
  container->location = request.format->formatClass == kFormatCompressed ? kLocationBlocks
                        : request.column == kColumnTiledTexture            ? kLocationTexture
                                                                           : kLocationTiles;

  TextureLayout layout(pdev, request, shape);
  const uint32_t depth = shape.type == kSurfaceCubeFace      ? request.width
                         : shape.type == kSurfaceVolumeLevel ? request.depth
                                                             : 1;
  layout.FillLayouts(container->layouts, request.width, request.height, depth, request.levels - 1, 0);
  BOOL ok = layout.Build(texture);
  if (ok) {
    const SurfaceLayout& first = texture->surfaces[0][texture->highest]->layouts[kUsageMemory];
    ok = PlaceContainer(container, pdev, request, AlignUp(layout.Total(), SurfaceBaseAlignment(first, 1)));
  }
  if (ok) {
    if (container->placedKind == MemoryKind::DdNonLocal) container->location = kLocationNonLocal;
    SurfaceLayoutsForPlacement(container->layouts, pdev, request.format, container->placementWord);
    for (auto& face : texture->surfaces)
      for (CSurface* surface : face) ok = ok && (!surface || PlaceLevel(surface, container, request.flags));
  }
  if (ok) return texture;
  delete texture;
  return nullptr;
}

}  // namespace

CMipCubeTexture* TextureCreateMipmapped(CPdev* pdev, const CSurfaceRequest& request) {
  return CreateContained(pdev, request, kMipmapped);
}

CMipCubeTexture* TextureCreateCube(CPdev* pdev, const CSurfaceRequest& request) {
  return CreateContained(pdev, request, kCube);
}

CMipCubeTexture* TextureCreateVolume(CPdev* pdev, const CSurfaceRequest& request) {
  const uint32_t border = request.flags & kSurfaceBordered ? 2 : 0;
  const uint32_t limit = VolumeDepthLimit(request.width - border, request.height - border, border,
                                          SettingValue(pdev, Setting::ExtendedVolumeTexture));
  return request.depth && request.depth <= limit ? CreateContained(pdev, request, kVolume) : nullptr;
}

// ---- In system memory: every level and face has memory of its own ---------------------------------------------------

static CSurface* SystemLevel(CPdev* pdev, const CSurfaceRequest& request, SurfaceType type, uint32_t face,
                             uint32_t level) {
  const uint32_t border = request.flags & kSurfaceBordered ? 2 : 0;
  const uint32_t width = Shrunk(request.width - border, level), height = Shrunk(request.height - border, level);
  const uint32_t depth = Shrunk(request.depth, level);
  uint32_t bytes;
  if (!SurfacePackedSize(request.format, width + border, height + border, depth, &bytes)) return nullptr;

  auto* surface = new CSurface;
  if (!surface) return nullptr;
  SurfaceTakeFormat(surface, pdev, request.format);
  surface->width = width;
  surface->height = height;
  surface->depth = depth;
  surface->type = type;
  surface->face = face;
  surface->levelIndex = level;
  surface->smallerLevels = request.levels - level - 1;
  surface->isLevel = 1;
  surface->levelSize = surface->bytesPerPixel * height * width;
  if (border) surface->surfaceFlags |= kSurfaceHasBorder;

  VidMemRequest& memory = surface->request;
  memory.kind = request.flags & kSurfaceClientMemory ? MemoryKind::ClientUser : MemoryKind::DriverUser;
  memory.column = kColumnPlain;
  memory.head = pdev->headIndex;
  memory.size = bytes;
  memory.alignment = 32;
  if (request.clientAddresses)
    memory.userWord = request.clientAddresses[request.flags & kSurfaceAddressPerFace ? face : level];
  surface->placed = PolicyAllocate(pdev->vidMem->layout, surface);
  if (surface->placed) return surface;
  delete surface;
  return nullptr;
}

CMipCubeTexture* TextureCreateSystem(CPdev* pdev, const CSurfaceRequest& request) {
  const uint32_t border = request.flags & kSurfaceBordered ? 2 : 0;
  if (request.width <= border || request.height <= border || !request.depth || !request.levels) return nullptr;
  auto* texture = new CMipCubeTexture(nullptr);
  if (!texture) return nullptr;

  const bool isCube = request.flags & kSurfaceCube;
  const SurfaceType type = isCube                           ? kSurfaceCubeFace
                           : request.flags & kSurfaceVolume ? kSurfaceVolumeLevel
                                                            : kSurfacePlain;
  for (uint32_t face = 0; face < (isCube ? CMipCubeTexture::kFaces : 1); ++face)
    for (uint32_t level = 0; level < request.levels; ++level) {
      CSurface* surface = SystemLevel(pdev, request, type, face, level);
      if (surface && SurfaceClassTableAdd(texture, surface)) continue;
      delete surface;
      delete texture;
      return nullptr;
    }
  return texture;
}

// ---- The table ------------------------------------------------------------------------------------------------------

BOOL SurfaceClassTableAdd(CMipCubeTexture* texture, CSurface* surface) {
  const uint32_t sizeClass = SizeClassOf(surface);
  if (sizeClass >= CMipCubeTexture::kSizeClasses) return FALSE;
  CSurface*& place = texture->surfaces[surface->face][sizeClass];
  if (place) return FALSE;
  place = surface;
  surface->container = texture;
  if (texture->count == 0) texture->lowest = texture->highest = sizeClass;
  if (sizeClass < texture->lowest) texture->lowest = sizeClass;
  if (sizeClass > texture->highest) texture->highest = sizeClass;
  ++texture->counts[sizeClass];
  ++texture->count;
  return TRUE;
}

uint32_t SurfaceClassTableRemove(CMipCubeTexture* texture, CSurface* surface) {
  const uint32_t sizeClass = SizeClassOf(surface);
  if (!texture->Holds(surface)) return sizeClass;
  texture->surfaces[surface->face][sizeClass] = nullptr;
  surface->container = nullptr;
  --texture->counts[sizeClass];
  if (--texture->count == 0) {
    texture->lowest = texture->highest = 0;
  } else if (texture->counts[sizeClass] == 0) {
    if (sizeClass == texture->lowest) ++texture->lowest;
    else if (sizeClass == texture->highest) --texture->highest;
  }
  return sizeClass;
}
