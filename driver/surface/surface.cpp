/*
 * Creates surfaces and textures from a request, and takes them apart again. A request may allow
 * several placements; each is tried alone, local memory first and system memory last, until one
 * succeeds. A new surface takes its format and size, then memory, and only then what depends on
 * where that memory lies. Surfaces can be linked in pairs, as with a buffer or a converted copy,
 * and the main one owns its companion. Destruction undoes all this, leaving to other processes
 * what only they can close. Creation expects the device lock.
 */
#include "driver/surface/surface.h"

#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/surface/scratch_surface.h"
#include "driver/memory/seen_memory.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/surface/attach_list.h"
#include "driver/surface/converter.h"
#include "driver/surface/process_memory.h"
#include "driver/surface/surface_users.h"
#include "driver/surface/textures.h"

namespace {

// The order is the preference: the first placement that both the request allows and the memory
// permits is taken.
constexpr SurfaceRequestFlags kPlacementOrder[] = {kSurfaceLocal, kSurfaceNonLocal, kSurfaceSystem};

// The request with a single placement.
CSurfaceRequest PlacedAs(const CSurfaceRequest& request, SurfaceRequestFlags placement) {
  CSurfaceRequest one = request;
  one.flags = (request.flags & ~kSurfacePlacements) | placement;
  return one;
}

SurfaceLocation LocationFor(const CSurfaceRequest& request) {
  // The flags come before format and column: a compressed image that is asked for in rows lies in
  // rows.
  if (request.flags & kSurfaceInRows) return kLocationRows;
  if (request.flags & kSurfaceAsBuffer) return kLocationBuffer;
  if (request.format->formatClass == kFormatCompressed) return kLocationBlocks;
  return request.column == kColumnTiledTexture ? kLocationTexture : kLocationTiles;
}

uint32_t LayoutVariant(const CSurfaceRequest& request) {
  if (request.flags & kSurfaceAsBuffer) return 3;
  // The same variant that the scratch surface's wrapper is described with.
  if (request.flags & kSurfaceInRows) return 2;
  return request.column == kColumnTiledTexture ? 1 : 0;
}

CSurfaceConverter* ConverterFor(CPdev* pdev) {
  // A converter works in the scratch surface, which belongs to ddSurfaces: without those there can
  // be none. Null is no failure for the caller, whose surface then lives without a converter.
  if (!pdev->ddSurfaces || !(pdev->chipWord & 0xFFFE)) return nullptr;
  return new CSurfaceConverter;
}

void TakeSize(CSurface* surface, const CSurfaceRequest& request) {
  // A request counts one border texel on each side, the surface only what lies inside: 66 by 66
  // becomes 64 by 64. Sizes below 3 must have been refused before, or nothing would be left, or
  // the subtraction would wrap.
  const uint32_t border = request.flags & kSurfaceBordered ? 2 : 0;
  surface->width = request.width - border;
  surface->height = request.height - border;
  if (border) surface->surfaceFlags |= kSurfaceHasBorder;
}

// In local or non-local memory.
CSurface* SurfaceCreatePlaced(CPdev* pdev, CSurfaceRequest request) {
  // TakeSize relies on this check for bordered images.
  if (!SurfaceSizeFits(request)) return nullptr;
  auto* surface = new CSurface;
  if (!surface) return nullptr;
  SurfaceTakeFormat(surface, pdev, request.format);
  TakeSize(surface, request);
  surface->usageWord = request.usageWord;
  surface->location = LocationFor(request);
  const bool isLinear = request.flags & kSurfaceLinearBuffer;
  if (isLinear) surface->type = kSurfaceLinear;
  // Changes only this function's own copy, and after the location was chosen by the column that
  // was asked for.
  if (request.usageWord & kUseDynamic) request.column = kColumnDynamicTexture;

  const AddressSpace space = request.flags & kSurfaceNonLocal ? AddressSpace::NonLocal : AddressSpace::Local;
  // These layouts are still for the memory that was asked for, and with the border. They are
  // adapted below, once the placement is known.
  SurfaceRequestLayouts(surface->layouts, pdev, request.format, space, request.width,
                        request.height + request.extraRows, 1, isLinear ? 3 : 0, 0,
                        (request.flags & kSurfaceBordered) != 0, LayoutVariant(request));
  if (!SurfaceAllocVidMem(surface, request)) {
    // Not placed yet, so the destructor gives no memory back.
    delete surface;
    return nullptr;
  }
  surface->placed = 1;
  const bool isForced = request.flags & (kSurfaceAsBuffer | kSurfaceInRows);
  // Follows the memory that was really given. SurfaceSetUpImage looks at this location, so it has
  // to be settled first.
  if (surface->placedKind == MemoryKind::DdNonLocal && !isForced) surface->location = kLocationNonLocal;
  SurfaceLayoutsForPlacement(surface->layouts, pdev, request.format, surface->placementWord);
  surface->needsLinearLock = SurfaceNeedsLinearLock(surface);
  SurfaceSetUpImage(surface, request.flags);

  if ((request.flags & kSurfaceConverter) && request.width >= 65) {
    surface->converter = ConverterFor(pdev);
    // The reference and the converter go together: the destructor releases the scratch surface
    // only for a surface that has a converter.
    if (surface->converter) ScratchSurfaceAddRef(&pdev->ddSurfaces->scratch);
  }
  return surface;
}

CSurface* SurfaceCreateSystem(CPdev* pdev, const CSurfaceRequest& request) {
  // This path doesn't go through SurfaceSizeFits, so it checks the border itself before TakeSize
  // subtracts it.
  const bool isTooSmall = (request.flags & kSurfaceBordered) && (request.width < 3 || request.height < 3);
  uint32_t bytes;
  if (isTooSmall || !SurfacePackedSize(request.format, request.width, request.height, 1, &bytes)) return nullptr;

  auto* surface = new CSurface;
  if (!surface) return nullptr;
  SurfaceTakeFormat(surface, pdev, request.format);
  TakeSize(surface, request);
  surface->usageWord = request.usageWord;

  // The allocation is described in the surface itself, which is all that PolicyAllocate gets
  // besides the layout.
  VidMemRequest& memory = surface->request;
  memory.kind = request.flags & kSurfaceClientMemory ? MemoryKind::ClientUser : MemoryKind::DriverUser;
  memory.column = kColumnPlain;
  memory.head = request.flags & kSurfaceOwnHead ? request.head : pdev->headIndex;
  memory.size = bytes;
  memory.alignment = 32;
  memory.userWord = request.clientAddress;
  if (!PolicyAllocate(pdev->vidMem->layout, surface)) {
    delete surface;
    return nullptr;
  }
  surface->placed = 1;
  return surface;
}

// How evictions and statistics tell surfaces apart.
uint32_t UsageFlagsOf(uint32_t column) {
  // Lies above the low 16 bits, in which each column has a value other than zero. SurfaceCreate
  // takes zero there as not yet set.
  constexpr uint32_t kClass0 = 1u << 16;
  switch (column) {
    case kColumnPrimary: case kColumnSecondPrimary: return 2;
    case kColumnShownCopy: case kColumnScaler: return 1 | kClass0;
    case kColumnThirdImage: case 12: case 16: return 4 | kClass0;
    default: return 4;
  }
}

// Palettes and the like: the engine reads them as a buffer too.
BOOL NeedsBuffer(const CSurfaceRequest& request, uint32_t column) {
  constexpr uint32_t kColumns = 1u << 0 | 1u << 1 | 1u << 3;
  // A linear buffer never gets a buffer of its own. That ends the recursion in SurfaceCreate,
  // which makes the companion with this very flag.
  return !(request.flags & (kSurfaceNoCompanion | kSurfaceLinearBuffer)) && !(request.usageWord & kUseLinearLocks) &&
         (column & kColumns) && request.height == 1 && request.width >= 64 && request.width % 2 == 0 &&
         request.format->formatClass != kFormatCompressed && request.format->formatClass != kFormatYuv;
}

}  // namespace

// ---- Creation ------------------------------------------------------------------------------------------------------

void SurfaceTakeFormat(CSurface* surface, CPdev* pdev, const CFormatDesc* format) {
  surface->pdev = pdev;
  surface->format = format;
  surface->formatCode = format->fourCC;
  surface->bitsPerPixel = format->bitsPerPixel;
  // Rounded down: a format of 4 bits per pixel has 0 here, so its sizes must be calculated from
  // the bits.
  surface->bytesPerPixel = format->bitsPerPixel / 8;
}

BOOL SurfaceSizeFits(const CSurfaceRequest& request) {
  constexpr uint32_t kDepth = 0xFFF;
  if ((request.flags & kSurfaceBordered) && (request.width < 3 || request.height < 3)) return FALSE;
  // In 64 bits the sum of two 32-bit counts can't wrap and pass as a small one.
  const uint64_t rows = uint64_t{request.height} + request.extraRows;
  if (request.flags & kSurfaceAsBuffer) {
    // Only the size in bytes limits a buffer; its sides may be longer than those of an image.
    return SurfaceBufferBytes(request.format, request.width, rows) <= 0xFFFFFFFF;
  }
  if (request.flags & kSurfaceLinearBuffer) return request.width <= 32 * kLargestSide;
  return request.width <= kLargestSide && rows <= kLargestSide && request.depth <= kDepth;
}

// Counts whole blocks: 5 by 5 texels in blocks of side 4 take 8 by 8, which are 32 bytes at 4 bits
// each.
BOOL SurfacePackedSize(const CFormatDesc* format, uint32_t width, uint32_t height, uint32_t depth, uint32_t* bytes) {
  const uint64_t side = FormatBlockSide(*format);
  auto whole = [&](uint32_t texels) { return (texels + side - 1) / side * side; };
  const uint64_t columns = whole(width), texels = columns * whole(height);
  // Checked after each factor, so that every product stays within 64 bits. Here `bytes` is left
  // untouched.
  if (columns > 0xFFFFFFFF || texels > 0xFFFFFFFF || texels * depth > 0xFFFFFFFF) return FALSE;
  const uint64_t size = texels * depth * format->bitsPerPixel / 8;
  *bytes = static_cast<uint32_t>(size);
  // The texels may fit where their bytes don't: 2^31 texels of 32 bits are 2^33 bytes. In that
  // case `bytes` has been written, but cut off, and must not be used.
  return size <= 0xFFFFFFFF;
}

// Works out the measures of the image in process memory through which the processor will see the
// surface. It allocates nothing, and it needs the final location and placement.
void SurfaceSetUpImage(CSurface* surface, uint32_t requestFlags) {
  const bool isCompressed = surface->format->formatClass == kFormatCompressed;
  // Compressed images consist of blocks of 4 by 4. A width of 30 at 4 bits counts as 32 and gives
  // a pitch of 16 bytes for each row of texels, not of blocks.
  const uint32_t width = isCompressed ? AlignUp(surface->width, 4) : surface->width;
  const uint32_t rows = isCompressed ? AlignUp(surface->height, 4) : surface->height;
  const uint32_t pitch = surface->bitsPerPixel * width / 8;

  if (surface->placedKind == MemoryKind::DdNonLocal && surface->location == kLocationNonLocal) {
    SharedUserMemBacking& image = surface->sharedBacking;
    image.pitch = AlignUp(pitch, 2);
    image.slicePitch = image.pitch * rows;
    image.size = image.slicePitch * surface->depth;
    surface->hasSharedBacking = 1;
  } else if (isCompressed && (!IsPowerOfTwo(surface->width) || surface->width < 32)) {
    // Reached by compressed images whose width is below 32 or no power of two; the height doesn't
    // matter.
    surface->userBacking.pitch = pitch;
    surface->userBacking.slicePitch = pitch * rows;
    surface->hasUserBacking = 1;
  }
  // Comes last, as a packed image that was asked for replaces the measures chosen above.
  if (requestFlags & kSurfacePackedImage) {
    surface->userBacking.pitch = surface->bytesPerPixel * surface->width;
    surface->userBacking.slicePitch = surface->userBacking.pitch * surface->height;
    // Both colour planes follow the luma and together take half its size, so twice the luma holds
    // them.
    if (surface->format->id == Format::YV12) surface->userBacking.slicePitch *= 2;
    surface->hasUserBacking = 1;
  }
  surface->userBacking.size = surface->userBacking.slicePitch * surface->depth;
}

CSurface* SurfaceCreate(CPdev* pdev, const CSurfaceRequest* request) {
  DevLockExpect(pdev->adapter);
  // Comes before the attempts, so what earlier devices left in this process is freed by the time
  // memory is sought.
  ProcessFreeLeft();
  for (SurfaceRequestFlags placement : kPlacementOrder) {
    if (!(request->flags & placement)) continue;
    // With a single placement in each attempt, the functions below needn't decide between several.
    const CSurfaceRequest one = PlacedAs(*request, placement);
    CSurface* surface = placement == kSurfaceSystem ? SurfaceCreateSystem(pdev, one) : SurfaceCreatePlaced(pdev, one);
    if (!surface) continue;

    surface->ownerProcess = CurrentProcess();
    // The new surface will want an image in this process, so those that wait to be freed here go
    // first.
    if (surface->hasUserBacking) UserMemPurgeProcess(pdev, surface->ownerProcess);
    const uint32_t column = surface->request.column;
    // Flags that the allocation has already set are kept.
    if (!(surface->request.usageFlags & 0xFFFF)) surface->request.usageFlags |= UsageFlagsOf(column);

    if (placement == kSurfaceLocal && NeedsBuffer(one, column)) {
      CSurfaceRequest buffer = one;
      buffer.flags |= kSurfaceLinearBuffer;
      buffer.column = kColumnTexture;
      // The copied request has only the local placement, so the companion can't end up elsewhere.
      // Without one the surface is still returned.
      if (CSurface* companion = SurfaceCreate(pdev, &buffer)) SurfaceLink(&CSurface::bufferPair, companion, surface);
    }
    return surface;
  }
  if (!(request->usageWord & kUseDynamic)) return nullptr;
  // Boards with one memory keep it free of these, but the machine may have none for them.
  CSurfaceRequest usual = *request;
  // With the bit cleared, the call below can't come back here: all placements are tried once more,
  // and that is the end.
  usual.usageWord &= ~kUseDynamic;
  return SurfaceCreate(pdev, &usual);
}

CMipCubeTexture* SurfaceCreateTexture(CPdev* pdev, const CSurfaceRequest* request) {
  DevLockExpect(pdev->adapter);
  ProcessFreeLeft();
  // The first match counts: a mipmapped cube is created as a cube, which has to know about its
  // levels from the request.
  auto* create = request->flags & kSurfaceCube        ? TextureCreateCube
                 : request->flags & kSurfaceVolume    ? TextureCreateVolume
                 : request->flags & kSurfaceMipmapped ? TextureCreateMipmapped
                                                      : nullptr;
  if (!create) return nullptr;
  for (SurfaceRequestFlags placement : kPlacementOrder) {
    if (!(request->flags & placement)) continue;
    // In system memory one function creates every kind of texture.
    CMipCubeTexture* texture =
        (placement == kSurfaceSystem ? TextureCreateSystem : create)(pdev, PlacedAs(*request, placement));
    if (!texture) continue;

    const uint32_t process = CurrentProcess();
    bool hasImages = false;
    for (auto& face : texture->surfaces)
      for (CSurface* surface : face) {
        // Not every face and level needs to exist.
        if (!surface) continue;
        surface->ownerProcess = process;
        surface->usageWord = request->usageWord;
        hasImages |= surface->hasUserBacking != 0;
      }
    // Once for the whole texture, however many of its surfaces have images.
    if (hasImages) UserMemPurgeProcess(pdev, process);
    return texture;
  }
  return nullptr;
}

// Makes a second surface over the same memory, for `pdev` or, when that is null, for the surface's
// own device. The memory isn't copied; description and layouts are.
CSurface* SurfaceCreateView(CSurface* surface, CPdev* pdev) {
  DevLockExpect(surface->pdev->adapter);
  auto* view = new CSurface;
  if (!view) return nullptr;
  SurfaceTakeFormat(view, pdev ? pdev : surface->pdev, surface->format);
  __builtin_memcpy(view->layouts, surface->layouts, sizeof(view->layouts));
  view->location = surface->location;
  view->width = surface->width;
  view->height = surface->height;
  view->depth = surface->depth;
  view->type = surface->type;
  view->face = surface->face;
  view->surfaceFlags = surface->surfaceFlags;
  view->status = surface->status;
  view->usageWord = surface->usageWord;
  view->ownerProcess = CurrentProcess();

  // Its image is its own: the surface's may lie in another process, and goes with the surface.
  view->userBacking = surface->userBacking;
  view->userBacking.base = nullptr;
  // UserMemDeferFree does nothing for zero, so deleting the view can't hand over the surface's
  // image a second time.
  view->userBacking.allocated = 0;
  view->hasUserBacking = surface->hasUserBacking;
  view->sharedBacking = surface->sharedBacking;
  view->hasSharedBacking = surface->hasSharedBacking;
  // Both sides are marked, as either may now write what the other one shows.
  view->memoryShared = surface->memoryShared = 1;

  // Placed like the level that it shows, without being one of the texture's surfaces.
  view->containerOffset = surface->containerOffset;
  view->levelSize = surface->levelSize;
  view->levelIndex = surface->levelIndex;
  view->smallerLevels = surface->smallerLevels;
  view->isLevel = surface->isLevel;
  view->tail = surface->tail;

  // Set before the attachment, in the same order as for the scratch surface's wrapper.
  view->ownPlacement = surface->ownPlacement;
  // A view of a view is attached to the same parent as the first, so the chain doesn't grow.
  if (!GpuResourceAttachParent(view, surface->parent ? surface->parent : surface)) {
    delete view;
    return nullptr;
  }
  view->placed = 1;
  // A view with a placement of its own is given the surface's here, so that both describe the
  // memory alike.
  if (view->ownPlacement) {
    view->placementWord = surface->placementWord;
    view->request.layout = surface->request.layout;
    if (view->view && surface->view) view->view->layout = surface->view->layout;
  }
  return view;
}

// Creates a copy in a format of 32 bits and links it to the surface, which then owns it. For a
// surface of a texture the whole chain is created, since its levels belong together.
CSurface* SurfaceCreateConverted(CSurface* surface) {
  constexpr uint32_t kBufferCode = 'I' | 'C' << 8 | 'D' << 16 | '0' << 24;
  if (!surface || surface->formatCode == kBufferCode || surface->format->id == Format::YV12) return nullptr;

  CMipCubeTexture* texture = surface->container;
  // The request describes a chain from its largest level, whichever level was passed in.
  const CSurface* top = texture ? GetChainSurface(texture, 0, 0) : surface;
  const uint32_t kind = surface->format->formatClass;
  // Signed channels need a signed format, or their negative values would be lost.
  const bool isSigned = kind == kFormatSigned || kind == kFormatSignedGrey;
  // TakeSize took the border off, and will do so again for the copy: an inner width of 64 is
  // requested as 66.
  const uint32_t border = surface->surfaceFlags & kSurfaceHasBorder ? 2 : 0;
  CSurfaceRequest request;
  request.format = FindFormatById(surface->pdev->adapter->formats, isSigned ? Format::Q8W8V8U8 : Format::A8R8G8B8);
  if (!request.format || !top) return nullptr;
  request.column = kColumnTexture;
  request.width = top->width + border;
  request.height = top->height + border;
  request.depth = top->depth;
  // Level 2 with 3 smaller ones belongs to a chain of 2 + 3 + 1 = 6.
  request.levels = surface->levelIndex + surface->smallerLevels + 1;
  request.flags = kSurfaceLocal;
  if (surface->bufferPair.set) request.flags |= kSurfaceLinearBuffer;
  if (surface->surfaceFlags & kSurfaceStatusOfParent) request.flags |= kSurfaceSharedStatus;
  if (border) request.flags |= kSurfaceBordered;

  if (!texture) {
    CSurface* converted = SurfaceCreate(surface->pdev, &request);
    // From here on the surface deletes the copy, so the caller must not.
    if (converted) SurfaceLink(&CSurface::convertedPair, converted, surface);
    return converted;
  }

  if (surface->isLevel) request.flags |= kSurfaceMipmapped;
  if (surface->type == kSurfaceCubeFace) request.flags |= kSurfaceCube;
  if (surface->type == kSurfaceVolumeLevel) request.flags |= kSurfaceVolume;
  CMipCubeTexture* converted = SurfaceCreateTexture(surface->pdev, &request);
  if (!converted) return nullptr;
  // Each surface is paired with its counterpart, not just the one passed in. The new texture thus
  // has no other owner: it goes when the last of its surfaces has been deleted through its pair.
  for (uint32_t level = 0; level < request.levels; ++level)
    for (uint32_t face = 0; face < CMipCubeTexture::kFaces; ++face) {
      CSurface* from = GetChainSurface(texture, level, face);
      CSurface* to = GetChainSurface(converted, level, face);
      if (from && to) SurfaceLink(&CSurface::convertedPair, to, from);
    }
  return GetChainSurface(converted, surface->isLevel ? surface->levelIndex : 0, 0);
}

// ---- Destruction ---------------------------------------------------------------------------------------------------

static void DropPair(CSurface* surface, SurfacePair CSurface::*pair) {
  // A copy, because the next steps clear the original and still need both pointers.
  const SurfacePair record = surface->*pair;
  if (!record.set) return;
  // Cleared on both sides before the deletion. The companion's destructor comes through here as
  // well, and would otherwise find its way back to this surface.
  record.main->*pair = record.companion->*pair = {};
  // When the companion itself is going, the main surface just loses it and lives on.
  if (record.companion != surface) delete record.companion;
}

// Only the application's own process can close its view.
static void DropLinearCompanion(CSurface* surface) {
  const LinearLockRecord& lock = surface->linearLock;
  if (CurrentProcess() == surface->ownerProcess) {
    // In the owner's process the address is valid, so the mapping can be closed at once.
    PageMappingRelease(&surface->linearLock.mapping);
  } else if (CSeenMemory* memory = CSeenMemory::Create(lock.companion)) {
    const SeenPages pages = {lock.mapping.address, lock.mapping.size, memory, kPagesOfDirectDraw};
    // The program hasn't been told yet, hence TRUE: the pages stay mapped and wait in the
    // process's record.
    SeenPagesClose(surface->pdev, surface->pdev->headIndex, surface->ownerProcess, pages, TRUE);
  }
  // Only after its mapping has been closed or handed on.
  delete lock.companion;
}

CSurface::~CSurface() {
  // A surface may have no device: ScratchSurfaceCreate deletes a wrapper that couldn't be attached
  // before it was ever described.
  if (DdDeviceSurfaces* surfaces = pdev ? pdev->ddSurfaces : nullptr) {
    if (surfaces->primarySurface == this) surfaces->primarySurface = nullptr;
  }
  delete eightBits;
  delete levelDepths;
  // The planes' windows close before their memory goes.
  delete planar.backing;
  delete planar.chroma;
  if (userMemoryToFree) EngFreeUserMem(userMemoryToFree);
  while (view3d) SurfaceViewReset(view3d);
  // A surface whose allocation or attachment failed has nothing to give back.
  if (placed) GpuResourceReleaseMemory(this);
  // Even in the owner's own process the image is only put on the waiting list; the next surface
  // with an image, among others, frees it.
  if (hasUserBacking) UserMemDeferFree(&userBacking, pdev, ownerProcess);
  if (converter) {
    // Balances the reference that was taken when the converter was created.
    ScratchSurfaceRelease(&pdev->ddSurfaces->scratch);
    delete converter;
  }
  if (CMipCubeTexture* texture = container) {
    // The surface leaves the table first, and the one that leaves it empty takes the texture
    // along. While the texture deletes its surfaces itself, their container is null and this part
    // is passed over.
    SurfaceClassTableRemove(texture, this);
    if (!texture->count) delete texture;
  }

  DropPair(this, &CSurface::bufferPair);
  DropPair(this, &CSurface::convertedPair);
  DropPair(this, &CSurface::borderedPair);
  // Both surfaces may carry this record, but only the owner deletes the shadow.
  if (shadowPair.owner == this) delete shadowPair.shadow;
  if (linearLock.companion) DropLinearCompanion(this);

  if (mirror) VideoMirrorDelete(mirror);
  delete videoControls;
  PageMappingRelease(&pageMapping);
  OwnedObjectArrayRelease(&ownedObjects);
}

CMipCubeTexture::~CMipCubeTexture() {
  for (auto& face : surfaces)
    for (CSurface*& place : face) {
      CSurface* surface = place;
      if (!surface) continue;
      place = nullptr;
      // Without this the surface's destructor would change the table that is being walked, and
      // delete this texture a second time with the last one.
      surface->container = nullptr;
      delete surface;
    }
  // Goes after the surfaces, which have released their own memory by now.
  delete allocation;
}
