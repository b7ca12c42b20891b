/*
 * Turns what a program asks for into surfaces, lets several programs share their memory, and
 * locks, flips, waits for and frees them on request. A description becomes a CSurfaceRequest, and
 * ClientSurfaceFactory then picks the memory: a special one that the head's programs have in
 * common, one found by its identity, or a new one. A ClientResource belongs to one client, while
 * its ClientMemory counts uses and goes with the last of them. Around a change of the mode,
 * ClientBackUpResources must run while the old surfaces still exist, and ClientRestoreResources
 * makes them again under their old handles and identities.
 */
#include "driver/d3d/client/resources.h"

#include "driver/core/settings.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/vertex_memory.h"
#include "driver/d3d/client/windows.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/flips.h"
#include "driver/ddvideo/locks.h"
#include "driver/ddvideo/mirror/mirror_device.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/primary.h"
#include "driver/ddvideo/supersample.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/rectangle3d.h"
#include "driver/draw2d/surface_save.h"
#include "driver/surface/process_memory.h"
#include "driver/surface/textures.h"
#include "driver/surface/transfer.h"

namespace {

// ---- What a description asks for ------------------------------------------------------------------------------------

// Kinds of resources, by the flags of their descriptions.
constexpr uint32_t kShownInTurns = kResourceFront | kResourceSecondEye;
// ColumnOf looks at these only after the flip, overlay and depth cases, so a depth format wins
// over them.
constexpr uint32_t kDrawnOn = kResourceBack | kResourceThirdBuffer | kResourceTarget | kResourceSecondEyeBack |
                              kResourceOverlayBack | kResourceSecondFilmBack;
// CreateAnywhere doesn't try the other kind of memory for these: they fail instead of moving.
constexpr uint32_t kPlacedAsAsked = kResourceTarget | kResourcePlacedPart;
// These may lie in a parent's memory although they need not be textures.
constexpr uint32_t kSharesParent = kResourcePlacedPart | kResourcePart;

// Rests on the order of the kinds: kResourceTexture and whatever follows it count as textures.
// DescribeLinear relies on the same order when it refuses the kinds above kResourceTexture.
bool IsTexture(const ClientResourceDescription& wanted) { return wanted.kind >= kResourceTexture; }

// Null, 0 levels: the interface has no such thing.
uint32_t LevelsOf(const ClientResourceDescription& wanted, const CSurfaceRequest& request) {
  if (!(wanted.flags & kResourceMipmapped)) return 1;
  // With a largest side of 16, most is 5: 16, 8, 4, 2 and 1. Then 4 smaller levels give 5 in all,
  // while 5 smaller ones give 0, which TexDescToRequest refuses. Comparing before adding also
  // keeps a huge count from wrapping to 0.
  const uint32_t most = Log2MaxDim(request.width, request.height, request.depth) + 1;
  return wanted.smallerLevels < most ? wanted.smallerLevels + 1 : 0;
}

// The order of the tests decides, as a description may carry several flags: being shown comes
// first, then films, depths and drawing. Only plain textures get as far as the question of tiles.
uint32_t ColumnOf(const CPdev* pdev, const ClientResourceDescription& wanted, const CFormatDesc& format) {
  if (wanted.flags & kShownInTurns) return kColumnFlip;
  if (wanted.flags & (kResourceOverlay | kResourceSecondFilm)) return kColumnLiveOverlay;
  if (format.formatClass == kFormatDepth) return kColumnDepth;
  if (wanted.flags & kDrawnOn) return kColumnTarget;
  if (!IsTexture(wanted)) return kColumnPlain;
  constexpr uint32_t kNoTiles = 1u << 1;  // of DebugPatches
  if (!SettingValue(pdev, Setting::UseTextiled) || SettingValue(pdev, Setting::DebugPatches) & kNoTiles)
    return kColumnTexture;
  switch (format.id) {
    case Format::A8:
    case Format::UYVY:
    case Format::YUY2: return kColumnTexture;
    case Format::L8: return ClientKeepsLuminanceRows(pdev) ? kColumnTexture : kColumnTiledTexture;
    // Among formats without a case of their own, 32 bits per pixel stay untiled and the other
    // sizes are tiled.
    default: return format.bitsPerPixel == 32 ? kColumnTexture : kColumnTiledTexture;
  }
}

// Borders of single texels have no place among blocks, nor around slices.
bool EngineReads(const ClientResourceDescription& wanted, const CSurfaceRequest& request) {
  if (wanted.flags & kResourceBordered &&
      (wanted.kind == kResourceVolume || request.format->formatClass == kFormatCompressed))
    return false;
  // The reach binds textures only. Linear buffers never come here, since TexDescToRequest returns
  // before it asks.
  return !IsTexture(wanted) || (request.width <= kTextureReach && request.height <= kTextureReach);
}

// Pixels without gaps. The engine reads and draws them as an image, whose rows follow one another without gaps, too:
// buffers of one size have the same, whatever their pixels are. FALSE: nobody has so much memory.
BOOL DescribeLinear(const CPdev* pdev, const ClientResourceDescription& wanted, CSurfaceRequest* request) {
  const uint64_t texels = uint64_t{request->width} * request->height * request->depth;
  const uint64_t bytes = texels * request->format->bitsPerPixel / 8;
  constexpr uint32_t kMost = 64 << 20;
  // Refuses empty buffers, those above 64 MiB, pixels that don't fill whole bytes, and cubes,
  // volumes or whatever else lies above a plain texture.
  if (!bytes || bytes > kMost || request->format->bitsPerPixel % 8 || wanted.kind > kResourceTexture) return FALSE;
  // The shape follows from the number of bytes alone: 100 by 10 pixels of 16 bits and 50 by 10 of
  // 32 bits are both 2000 bytes and get the same height and width. IsSameBuffer depends on this
  // when two programs describe one buffer differently.
  LinearBufferLayout(static_cast<uint32_t>(bytes), Format::L8, &request->height, &request->width);
  // The format asked for is lost from the request here, so ClientSurfaceFactory looks it up again
  // for the resource's linearBits.
  request->format = FindFormatById(pdev->adapter->formats, Format::A8R8G8B8);
  request->column = kColumnPlain;
  request->depth = request->levels = 1;
  request->flags |= kSurfaceInRows;
  request->usageWord = kUseOwnMemory;
  return TRUE;
}

// Fills in the whole request, or returns FALSE for a description that can't be met. Nothing is
// allocated yet, so a refusal leaves nothing to undo.
BOOL TexDescToRequest(const CPdev* pdev, const ClientResourceDescription& wanted, CSurfaceRequest* request) {
  request->format = FindFormatForIcd(pdev->adapter->formats, wanted.format);
  request->width = wanted.width;
  request->height = wanted.height ? wanted.height : 1;
  // A height of 0 means a single row, and then the depth isn't looked at: 256 by 0 by 8 becomes
  // 256 by 1 by 1. ClientBufferArea has to count in the same way.
  request->depth = wanted.height && wanted.depth ? wanted.depth : 1;
  request->levels = LevelsOf(wanted, *request);
  // Must come before ColumnOf, which reads the format.
  if (!request->format || !request->levels) return FALSE;
  request->column = ColumnOf(pdev, wanted, *request->format);
  request->flags = kSurfaceNoCompanion | kSurfaceAnywhere |
                   (wanted.flags & kResourceAsNonLocal ? kSurfaceNonLocal : kSurfaceLocal);
  // Leaves before EngineReads, because the buffer gets another shape than the one described. The
  // flags for borders, levels, cubes and volumes aren't set for it either.
  if (wanted.flags & kResourceLinear) return DescribeLinear(pdev, wanted, request);
  if (!EngineReads(wanted, *request)) return FALSE;
  if (wanted.flags & kResourceBordered) request->flags |= kSurfaceBordered;
  if (wanted.flags & kResourceMipmapped) request->flags |= kSurfaceMipmapped;
  if (wanted.kind == kResourceCube) request->flags |= kSurfaceCube;
  if (wanted.kind == kResourceVolume) request->flags |= kSurfaceVolume;
  request->usageWord = kUseOwnMemory;
  if (IsTexture(wanted) || wanted.flags & kSharesParent) request->usageWord |= kUseParentMemory;
  return request->width != 0;
}

// ---- Memory ---------------------------------------------------------------------------------------------------------

struct Image { CSurface* surface; CMipCubeTexture* texture; };

// Any of these makes CreateImage build a texture object instead of a lone surface, and keeps the
// resource from counting as a special one.
constexpr uint32_t kSeveralImages = kSurfaceMipmapped | kSurfaceCube | kSurfaceVolume;

// For a texture, the surface returned is its level 0 of face 0 and belongs to the texture. Whoever
// frees the image deletes the texture if there is one, else the surface, but not both.
Image CreateImage(CPdev* pdev, const CSurfaceRequest& request) {
  if (!(request.flags & kSeveralImages)) return {SurfaceCreate(pdev, &request), nullptr};
  CMipCubeTexture* texture = SurfaceCreateTexture(pdev, &request);
  return {texture ? GetChainSurface(texture, 0, 0) : nullptr, texture};
}

// Local memory may be full, or have no place for such an image.
Image CreateAnywhere(CPdev* pdev, CSurfaceRequest request, const ClientResourceDescription& wanted) {
  const Image image = CreateImage(pdev, request);
  if (image.surface || wanted.flags & kPlacedAsAsked || !(request.flags & kSurfaceLocal)) return image;
  // Just one of the two bits is set here, so the exclusive or swaps them: local becomes non-local.
  // A request that began as non-local was returned above and isn't tried again.
  request.flags ^= kSurfaceLocal | kSurfaceNonLocal;
  return CreateImage(pdev, request);
}

// kLikeDesktop starts black, too: the copy of the desktop follows the fill, and black is what
// remains if the formats don't match.
enum FirstPixels : uint32_t { kAllOnes, kBlack, kLikeDesktop };
struct SpecialRow {
  // A row fits if the bits under the mask equal its flags. Front and back together fail the first
  // row, whose mask also covers the back bit, and fit the second one. The row for the back buffer
  // alone is reached only without the front bit.
  uint32_t mask, flags;  // of the description
  SpecialSurface surface;
  FirstPixels pixels;
  BOOL (*restore)(CSurfaceSaveRecord*, CSurface*);  // null: nobody keeps its pixels
};
// The first row that fits.
constexpr SpecialRow kSpecialRows[] = {
    {kResourceFront | kResourceBack, kResourceFront, kSpecialFront, kLikeDesktop, nullptr},
    {kResourceFront | kResourceBack, kResourceFront | kResourceBack, kSpecialBoth, kBlack, SpecialSurfaceRestore2},
    {kResourceBack, kResourceBack, kSpecialBack, kBlack, SpecialSurfaceRestore0},
    {kResourceThirdBuffer, kResourceThirdBuffer, kSpecialThird, kBlack, SpecialSurfaceRestore1},
    {kResourceDepth, kResourceDepth, kSpecialDepth, kAllOnes, nullptr},
    {kResourceAllOnes, kResourceAllOnes, kSpecialAllOnes, kAllOnes, nullptr},
    {kResourceOverlay, kResourceOverlay, kSpecialFilm, kBlack, nullptr},
    {kResourceOverlayBack, kResourceOverlayBack, kSpecialFilmBack, kBlack, SpecialSurfaceRestore5},
    {kResourceSecondFilm, kResourceSecondFilm, kSpecialSecondFilm, kBlack, nullptr},
    {kResourceSecondFilmBack, kResourceSecondFilmBack, kSpecialSecondFilmBack, kBlack, SpecialSurfaceRestore6},
    {kResourceSecondEye, kResourceSecondEye, kSpecialSecondEye, kLikeDesktop, nullptr},
    {kResourceSecondEyeBack, kResourceSecondEyeBack, kSpecialSecondEyeBack, kAllOnes, SpecialSurfaceRestore7},
    {kResourceSecondEyeDepth, kResourceSecondEyeDepth, kSpecialSecondEyeDepth, kAllOnes, nullptr},
};

// Null means ordinary memory that belongs to no special slot. ClientRestoreResources also asks
// here whether a failure may be passed over.
const SpecialRow* FindSpecial(uint32_t flags) {
  for (const SpecialRow& row : kSpecialRows)
    if ((flags & row.mask) == row.flags) return &row;
  return nullptr;
}

// The record has no front buffer, and begins with the depths.
CSurface*& RecordOfSpecial(const CPdev* pdev, uint32_t special) {
  // The depth buffer moves to its own place, the numbers below it stay, and those above it close
  // the gap by one. kSpecialFront must not be passed: CreateSpecial and ~ClientMemory both return
  // before they get here with it.
  const uint32_t kept = special == kSpecialDepth ? +kKeptDepth : special < kSpecialDepth ? special : special - 1;
  return pdev->surfaceSave->surfaces[kept];
}
// Holds the two numberings together, so that a reordering of either fails to build instead of
// storing surfaces in another one's slot.
static_assert(kKeptBack == +kSpecialBack && kKeptBoth == +kSpecialBoth && kKeptAllOnes == kSpecialAllOnes - 1 &&
              kKeptSurfaces == kSpecialSurfaces - 1);

// Compares the class and the size of the pixels, not the ids: two different formats of one class
// with 32 bits each count as the same.
bool HasSamePixels(const CFormatDesc& a, const CFormatDesc& b) {
  return a.formatClass == b.formatClass && a.bitsPerPixel == b.bitsPerPixel;
}

// The surface must be able to hold the desktop's whole rectangle, which is why CreateSpecial
// enlarges it first. The primary is acquired around the copy and released on every path; if there
// is none or its pixels differ, the surface stays as it was filled.
void CopyDesktop(CPdev* pdev, CSurface* surface) {
  DdPrimaryAcquire(pdev, surface->format);
  if (CSurface* desktop = pdev->aggregate->primarySurface) {
    SurfaceCopyRequest copy;
    copy.source = copy.destination = WholeOf(desktop);
    if (HasSamePixels(*desktop->format, *surface->format)) SurfaceCopy(surface, desktop, &copy);
  }
  DdPrimaryRelease(pdev);
}

// Makes the surface behind a special slot, fills it, and enters it in the record of kept surfaces.
// The front buffer takes a path of its own: it is the desktop itself, or a picture over the
// displayed memory.
CSurface* CreateSpecial(CPdev* pdev, const SpecialRow& row, CSurfaceRequest request) {
  if (row.surface == kSpecialFront) {
    // The front buffer keeps this hold on the primary as long as its memory lives. ~ClientMemory
    // gives it back, also when no surface comes of it.
    DdPrimaryAcquire(pdev, request.format);
    if (!ClientsDrawOnPicture(pdev)) return pdev->aggregate->primarySurface;
    CSurface* picture = DdSurfaceOver(pdev, &pdev->draw2d->displayed, request.format, {pdev->width, pdev->height});
    if (picture) picture->surfaceFlags = 0;  // the desktop's pixels stay where they are
    return picture;
  }
  // Every program's windows have room, wherever they lie.
  if (request.width < static_cast<uint32_t>(pdev->width)) request.width = pdev->width;
  // On a desktop of 1024 by 768, a wish for 640 by 480 becomes 1024 by 768. A later program with a
  // larger window then still finds room in the same memory.
  if (request.height < static_cast<uint32_t>(pdev->height)) request.height = pdev->height;
  // The desktop may have a row more than it shows: the eyes differ there.
  const uint32_t rows = pdev->draw2d->primary.layout.Height();
  if (row.surface == kSpecialSecondEye && request.height < rows) request.height = rows;
  // Films begin a row lower than the desktop, and their depths lie with them.
  constexpr uint32_t kOneRowMore = 1u << kSpecialDepth | 1u << kSpecialFilm | 1u << kSpecialFilmBack |
                                   1u << kSpecialSecondFilm | 1u << kSpecialSecondFilmBack |
                                   1u << kSpecialSecondEyeDepth;
  // One row more, rounded up to an even number: 768 becomes 770. The value is worked out for every
  // kind, because the supersampled companions below get it even where the surface itself doesn't
  // grow.
  const uint32_t oneRowMore = AlignUp(request.height + 1, 2);
  if (kOneRowMore >> row.surface & 1) request.height = oneRowMore;
  CSurface* surface = SurfaceCreate(pdev, &request);
  if (!surface) return nullptr;
  SurfaceFillRequest fill;
  fill.rectangle = WholeOf(surface);
  fill.value = row.pixels == kAllOnes ? 0xFFFFFFFF : 0;
  // Comes before CopyDesktop, which may leave the pixels alone, and before the film is shown.
  SurfaceFill(surface, &fill);
  if (row.pixels == kLikeDesktop) CopyDesktop(pdev, surface);
  // A film that can't be shown is deleted before the record learns of it, so no slot points to a
  // freed surface.
  if (row.surface == kSpecialFilm && !ClientShowFilm(pdev, surface)) {
    delete surface;
    return nullptr;
  }
  if (row.restore) row.restore(pdev->surfaceSave, surface);
  else RecordOfSpecial(pdev, row.surface) = surface;
  if (row.surface <= kSpecialDepth) SurfaceCreateSupersampled(pdev, surface, oneRowMore);
  // Only ever set here, never cleared: one surface with an active companion is enough for the
  // whole head.
  HeadClientsOf(pdev)->hasCompanions |= ScaleTransformActive(surface->shadowPair);
  return surface;
}

// The desktop, or what another program has asked for first. Null: it doesn't fit the wish.
ClientMemory* FindOrCreateSpecial(CPdev* pdev, const SpecialRow& row, const CSurfaceRequest& request) {
  // A reference into the head's table, so the assignment at the end is what lets the next program
  // find the memory.
  ClientMemory*& known = HeadClientsOf(pdev)->special[row.surface];
  if (known) {
    const CSurface& surface = *known->surface;
    // Memory that exists isn't enlarged, as others may be using it. If it is 1024 by 768, a wish
    // for 800 by 600 gets it and one for 1280 by 1024 is refused.
    const bool fits = request.width <= surface.width && request.height <= surface.height;
    return fits && HasSamePixels(*surface.format, *request.format) ? known : nullptr;
  }
  if (row.surface == kSpecialFront) {
    const CFormatDesc* desktops = FindFormatById(pdev->adapter->formats, pdev->aggregate->primaryFormat);
    if (!HasSamePixels(*desktops, *request.format) || request.width > static_cast<uint32_t>(pdev->width) ||
        request.height > static_cast<uint32_t>(pdev->height))
      return nullptr;
  }
  auto* memory = new ClientMemory;
  if (!memory) return nullptr;
  // The device and the slot are set before CreateSpecial runs, because the destructor reads both
  // when the surface fails, and has to release the primary for a front buffer.
  memory->pdev = pdev;
  memory->special = row.surface;
  memory->identity = NewClientNumber();
  memory->surface = CreateSpecial(pdev, row, request);
  if (memory->surface) return known = memory;
  delete memory;
  return nullptr;
}

// Finds only memory that a resource of this head still uses. Once the last user has gone, the
// number leads nowhere and the result is null.
ClientMemory* FindByIdentity(const CPdev* pdev, uint32_t identity) {
  for (const CClient* client : HeadClientsOf(pdev)->clients)
    for (const auto& [handle, resource] : const_cast<CClient*>(client)->resources)
      if (resource->memory && resource->memory->identity == identity) return resource->memory;
  return nullptr;
}

// For memory that a failed creation leaves behind. What another resource already uses has a count
// above 0 and stays.
void Drop(ClientMemory* memory) {
  if (!memory->uses) delete memory;
}

// ---- Making a resource ----------------------------------------------------------------------------------------------

// In memory that somebody has already.
BOOL Share(CPdev* pdev, ClientResource* resource, ClientMemory* memory, const CSurfaceRequest& request) {
  // A single image gets a view of the same surface. Images with levels, faces or slices are
  // created once more over the memory of the first, so the description has to suit it.
  if (!memory->texture) {
    SurfaceResolveRendering(memory->surface);
    CSurface* surface = resource->surface = SurfaceCreateView(memory->surface, pdev);
    if (!surface) return FALSE;
    if (ScaleTransformActive(memory->surface->shadowPair)) {
      surface->shadowPair = memory->surface->shadowPair;
      // The copied pair still names the memory's surface as its main one, and the view has to
      // stand there itself. From now on the two have separate notes of what is current, which
      // ClientTakeContents and ClientPassContents bring into line.
      surface->shadowPair.main = surface;
    }
    return TRUE;
  }
  CSurfaceRequest same = request;
  // The surface may itself have a parent. The loop climbs to the outermost one, so the new image
  // hangs on the root and not on something in between.
  same.parent = memory->surface;
  while (same.parent->parent) same.parent = same.parent->parent;
  // With its own memory struck out, the request asks for the parent's alone: an image elsewhere
  // wouldn't share any pixels.
  same.usageWord = (same.usageWord & ~kUseOwnMemory) | kUseParentMemory;
  const Image image = CreateImage(pdev, same);
  resource->surface = image.surface;
  resource->texture = image.texture;
  return image.surface != nullptr;
}

bool IsSameBuffer(const CSurface& surface, const CSurfaceRequest& request) {
  return surface.location == kLocationRows && surface.width == request.width && surface.height == request.height;
}

// Connects a resource with its memory. A special slot goes before an identity, an identity before
// new memory. The resource gets its memory pointer and the use is counted only on success, so
// after a failure ~ClientResource doesn't count down what was never counted.
BOOL ClientSurfaceFactory(CPdev* pdev, ClientResource* resource, uint32_t identity) {
  CSurfaceRequest request;
  const ClientResourceDescription& wanted = resource->description;
  if (!TexDescToRequest(pdev, wanted, &request)) return FALSE;
  const bool isLinear = wanted.flags & kResourceLinear;
  // Saved resources, those with several images and linear buffers don't take part in the special
  // slots, even if their other flags fit a row.
  const bool isOwn = wanted.flags & kResourceSaved || request.flags & kSeveralImages || isLinear;
  const SpecialRow* special = isOwn ? nullptr : FindSpecial(wanted.flags);
  ClientMemory* memory = special    ? FindOrCreateSpecial(pdev, *special, request)
                         : identity ? FindByIdentity(pdev, identity)
                                    : new ClientMemory;
  if (!memory) return FALSE;
  // Who shares a buffer mustn't take it for a larger one.
  if (isLinear && identity && !IsSameBuffer(*memory->surface, request)) return FALSE;
  BOOL isDone;
  if (special || identity) {
    isDone = Share(pdev, resource, memory, request);
  } else {
    memory->pdev = pdev;
    memory->identity = NewClientNumber();
    const Image image = CreateAnywhere(pdev, request, wanted);
    // The first user of ordinary memory works on the memory's surface itself and not on a view.
    // ~ClientResource tells the two cases apart by comparing these pointers.
    resource->surface = memory->surface = image.surface;
    resource->texture = memory->texture = image.texture;
    isDone = image.surface != nullptr;
    // Linear buffers skip the check of EngineReads, so one may be taller than a texture can be.
    // Only the layouts for reading it as a texture are cut to kTextureReach rows.
    for (const FormatUsage usage : {kUsageTexture, kUsageTextureFirst})
      if (isDone && isLinear && request.height > kTextureReach)
        LayoutSetHeightDepth(&image.surface->layouts[usage], kTextureReach, 1);
  }
  if (isDone) {
    if (isLinear) resource->linearBits = FindFormatForIcd(pdev->adapter->formats, wanted.format)->bitsPerPixel;
    // The count rises after the test, so only the first user is noted as the creator. The note
    // stays when that client leaves, and FindCreator then falls back on somebody else who shares
    // the memory.
    if (!memory->uses++) memory->creator = resource->client->handle;
    resource->memory = memory;
    // Only special memory enters this list, which the two functions that pass contents between
    // programs walk through.
    if (memory->special != kNotSpecial) LinkLast(&resource->client->inSpecial, resource);
  } else {
    Drop(memory);
  }
  return isDone;
}

// Its program's contexts can use it then.
BOOL D3dViewCreateForSurface(ClientResource* resource) {
  // The view gets a number of its own from the record's table, unrelated to the handle that the
  // program chose. ~ClientResource destroys it by that number.
  D3dLocalRecord* record = resource->client->record;
  const uint32_t handle = HandleTableNextFree(&record->views[kViewSurface]);
  resource->view = D3dViewFindOrCreate(record, kViewSurface, handle);
  if (resource->view) BuildSurfaceView(resource->view, resource->surface);
  return resource->view != nullptr;
}

// Null: refused.
ClientResource* ClientResourceCreate(CPdev* pdev, CClient* client, uint32_t handle,
                                     const ClientResourceDescription& description, uint32_t identity) {
  // A handle must be nonzero and unused. Replacing an entry would lose the resource that it holds.
  if (!handle || ClientFind(client->resources, handle)) return nullptr;
  auto* resource = new ClientResource(client, handle);
  if (!resource) return nullptr;
  resource->description = description;
  // The program can find the resource only after everything else has succeeded. Whichever step
  // fails, the destructor takes back the earlier ones, so it has to cope with a missing memory or
  // view.
  if (ClientSurfaceFactory(pdev, resource, identity) && D3dViewCreateForSurface(resource) &&
      client->resources.Set(handle, resource))
    return resource;
  delete resource;
  return nullptr;
}

// ---- Pixels that outlive a change of the mode -----------------------------------------------------------------------

uint32_t BorderOf(const CSurface& surface) { return surface.surfaceFlags & kSurfaceHasBorder ? 2 : 0; }

// Goes face by face and, within a face, from the largest level down until there is none. A face
// without a level 0 adds nothing. Saving and restoring both rely on this order, since nothing in
// the pixels tells where a level begins.
void ForEachLevel(const ClientResource* resource, auto act) {
  if (!resource->texture) return act(resource->surface);
  for (uint32_t face = 0; face < CMipCubeTexture::kFaces; ++face)
    for (uint32_t level = 0; CSurface* surface = GetChainSurface(resource->texture, level, face); ++level) act(surface);
}

BOOL MovePixels(const ClientResource* resource, uint8_t* pixels, BOOL toPixels) {
  BOOL isDone = TRUE;
  ForEachLevel(resource, [&](CSurface* surface) {
    // After a failure the remaining levels are skipped, though the walk goes on to its end.
    isDone = isDone && ClientMoveLevel(surface, pixels, toPixels);
    pixels += ClientLevelBytes(*surface);
  });
  return isDone;
}

uint64_t PixelBytes(const ClientResource* resource) {
  uint64_t bytes = 0;
  // Adds 64 bytes to each level, which MovePixels doesn't use: a level of 16384 bytes counts as
  // 16448. Compare the sum only with sums made here, as ClientRestoreResources does.
  ForEachLevel(resource, [&](const CSurface* surface) { bytes += ClientLevelBytes(*surface) + 64; });
  return bytes;
}

KeptPixels* TakePixels(const ClientResource* resource) {
  const uint64_t bytes = PixelBytes(resource);
  // A level whose size can't be told counts as 4 GiB, so its image ends here, too, and isn't
  // copied.
  auto* kept = bytes > 0x7FFFFFFF ? nullptr : new KeptPixels(static_cast<uint32_t>(bytes));
  if (!kept || (kept->pixels && MovePixels(resource, kept->pixels, TRUE))) return kept;
  delete kept;
  return nullptr;
}

// Notes all that is needed to make the resource again without its program. Special memory is kept
// without pixels, while an ordinary image whose pixels can't be read gets no backup at all.
void TextureBackup(CClient* client, const ClientResource* resource) {
  auto* backup = new ResourceBackup;
  if (!backup) return;
  backup->description = resource->description;
  backup->identity = resource->memory->identity;
  backup->creator = resource->memory->creator;
  const bool hasOwnPixels = resource->memory->special == kNotSpecial;
  if (hasOwnPixels) backup->kept = TakePixels(resource);
  if ((hasOwnPixels && !backup->kept) || !client->backups.Set(resource->handle, backup)) delete backup;
}

// Keeps the pixels only. The program has to create the resource again under the same handle, and
// ClientEscCreateResource puts them back then.
void SavePixels(CClient* client, const ClientResource* resource) {
  SurfaceSaveSlot slot = {};
  if (!SurfaceSaveSlotCapture(&slot, resource->surface)) return;
  // Those of an earlier mode, for which nobody has asked.
  if (const SurfaceSaveSlot* old = client->savedPixels.Find(resource->handle)) DevFree(old->pixels);
  if (!client->savedPixels.Set(resource->handle, slot)) DevFree(slot.pixels);
}

}  // namespace

// Counts the border on both sides: 8 by 8 texels of 32 bits with a border are 10 by 10, or 400
// bytes. A failure yields 4 GiB, more than TakePixels accepts.
uint64_t ClientLevelBytes(const CSurface& surface) {
  const uint32_t border = BorderOf(surface);
  uint32_t bytes = 0;
  return SurfacePackedSize(surface.format, surface.width + border, surface.height + border, surface.depth, &bytes)
             ? bytes
             : uint64_t{1} << 32;
}

BOOL ClientMoveLevel(CSurface* surface, uint8_t* pixels, BOOL toPixels) {
  const uint32_t side = FormatBlockSide(*surface->format), border = BorderOf(*surface);
  SurfaceUploadRequest move;
  move.flags = SurfaceUploadRequest::WholeSurface | SurfaceUploadRequest::Box;
  if (border) move.flags |= SurfaceUploadRequest::Bordered;
  move.clientAddress = pixels;
  // Sides are rounded up to whole blocks. With blocks of 4 by 4 at 4 bits per texel, an image of
  // 10 by 10 counts as 12 by 12: the pitch is 6 and the slice 72 bytes, just the 3 by 3 blocks of
  // 8 bytes.
  move.clientPitch = AlignUp(surface->width + border, side) * surface->bitsPerPixel / 8;
  move.clientSlicePitch = move.clientPitch * AlignUp(surface->height + border, side);
  move.clientFormat = surface->format->id;
  move.back = surface->depth;
  move.download = toPixels;
  return SurfaceUpload(surface, move);
}

// Runs when the last resource has gone, or when a creation fails, so the surface may be null. The
// pairs end first, while the surface is still there.
ClientMemory::~ClientMemory() {
  ClientEndPairsOn(this);
  if (special != kNotSpecial) {
    // Empties the slot, so the next program that asks has the memory made anew instead of getting
    // this one.
    HeadClientsOf(pdev)->special[special] = nullptr;
    if (special == kSpecialFront) {
      // The primary surface belongs to the desktop and must outlive this memory. Only a picture
      // that DdSurfaceOver made is deleted.
      if (surface != pdev->aggregate->primarySurface) delete surface;
      DdPrimaryRelease(pdev);
      return;
    }
    if (surface && special == kSpecialFilm) HeadOverlayRelease(pdev, surface);
    // The record must forget the surface before it is freed below.
    if (surface) RecordOfSpecial(pdev, special) = nullptr;
  }
  if (texture) delete texture;
  else delete surface;
}

// A picture that others show, too, stays.
static bool LeavesScreen(const ClientResource* resource) {
  const ClientMemory* memory = resource->memory;
  // True for the last user, or if the very surface of this resource is the front one. With two
  // users of a picture, the first to go leaves it on the screen. Needs the count as it is before
  // ~ClientResource lowers it.
  return memory && (memory->uses == 1 || memory->pdev->aggregate->frontSurface == resource->surface);
}

BOOL ClientHasToBeFlipped(const ClientResource* resource) {
  return LeavesScreen(resource) && resource->memory->pdev->enabled &&
         DdHasToBeFlipped(resource->memory->pdev, resource->surface);
}

// Unhooks the resource from whatever points to it, then frees its surface, and lets go of the
// memory last. The steps in between still need the memory's device and its count, and a view must
// go before the surface on which it was built.
ClientResource::~ClientResource() {
  if (memory && memory->special != kNotSpecial) Unlink(&client->inSpecial, this);
  for (const auto& [name, context] : client->contexts) {
    if (context->target == this) context->target = nullptr;
    // Runs backwards, so that removing an entry doesn't make the loop skip the one that moves into
    // its place.
    for (uint32_t i = context->drawables.Size(); i-- > 0;)
      if (context->drawables[i].target == handle || context->drawables[i].depth == handle)
        context->drawables.RemoveAt(i);
  }
  ClientForgetShown(this);
  ClientLeaveFilm(this);
  ClientEndLoans(client, this);
  if (locked) DdEndLocks(memory->pdev, nullptr, locked);
  // Whoever made ordinary memory uses its surface directly. That one isn't freed here even if its
  // maker leaves first, as others may still have views of it; ~ClientMemory does it.
  const bool isOwn = memory && surface == memory->surface;
  if (LeavesScreen(this)) DdLeaveScreen(memory->pdev, surface);
  if (memory) VideoMirrorForget(memory->pdev, surface);
  if (view) D3dHandleDestroy(client->record, kViewSurface, view->handle);
  if (!isOwn) {
    if (texture) delete texture;
    else delete surface;
  }
  if (memory && !--memory->uses) delete memory;
}

// Copies the state of the shared pairs into the program's own views, which other programs' drawing
// doesn't touch. ClientPassContents is the way back.
void ClientTakeContents(CClient* client) {
  for (const ClientResource* resource = client->inSpecial.first; resource; resource = resource->next)
    resource->surface->shadowPair.current = resource->memory->surface->shadowPair.current;
}

// Collects first and changes afterwards. If two views of one memory both say 1 and the memory says
// 0, it must be switched once to become 1: a switch for each view would bring it back to 0.
void ClientPassContents(CClient* client) {
  uint32_t moved = 0;  // by any of the program's surfaces there
  for (const ClientResource* resource = client->inSpecial.first; resource; resource = resource->next) {
    const ClientMemory* memory = resource->memory;
    if (resource->surface->shadowPair.current != memory->surface->shadowPair.current) moved |= 1u << memory->special;
  }
  for (uint32_t i = 0; i < kSpecialSurfaces; ++i)
    if (moved >> i & 1) HeadClientsOf(client->pdev)->special[i]->surface->shadowPair.current ^= 1;
}

// Slices lie below one another: 100 by 10 by 3 gives an area of 100 by 30. The sizes come from the
// description, because the surface of a linear buffer has another shape.
RECTL ClientBufferArea(const ClientResource* buffer) {
  const ClientResourceDescription& wanted = buffer->description;
  const uint32_t height = wanted.height ? wanted.height : 1, depth = wanted.height && wanted.depth ? wanted.depth : 1;
  return {0, 0, static_cast<LONG>(wanted.width), static_cast<LONG>(height * depth)};
}

// A resource without a texture has just level 0 of face 0; anything else is null, which callers
// have to expect.
CSurface* ClientLevelSurface(const ClientResource* resource, uint32_t level, uint32_t face) {
  if (resource->texture) return GetChainSurface(resource->texture, level, face);
  return level || face ? nullptr : resource->surface;
}

// Luminance is tiled only if the board has the feature and the setting doesn't ask for fast
// loading. ColumnOf goes by this answer.
bool ClientKeepsLuminanceRows(const CPdev* pdev) {
  constexpr uint32_t kTiledLuminance = 1u << 14;  // of the board's features
  return !(pdev->shared->boardFeatures & kTiledLuminance) || SettingValue(pdev, Setting::FastTexLoadLuminance);
}

void ClientBackUpResources(CClient* client) {
  for (const auto& [handle, resource] : client->resources) {
    // A nonzero word means that the resource is made again for the program, so everything is
    // noted. Without it, kResourceSaved keeps only the pixels until the program creates the
    // resource itself.
    if (resource->description.word) TextureBackup(client, resource);
    else if (resource->description.flags & kResourceSaved) SavePixels(client, resource);
  }
  // The images that locks have left lie in the process that changes the mode.
  UserMemPurgeProcess(client->pdev, CurrentProcess());
}

// Special memory is left out. An entry that can't be made or appended is dropped, and the others
// are still kept. The client owns the entries until ClientFreeSeenMemory.
void ClientKeepSeenMemory(CClient* client) {
  for (const auto& [handle, resource] : client->resources) {
    if (!resource->locked || resource->memory->special != kNotSpecial) continue;
    CSeenMemory* seen = CSeenMemory::Create(resource->locked);
    if (seen && !client->seenMemory.Append(seen)) delete seen;
  }
}

void ClientFreeSeenMemory(CClient* client) {
  for (CSeenMemory* seen : client->seenMemory) delete seen;
  client->seenMemory.Clear();
}

// Takes the first backup until none is left. FALSE leaves the failed one and those not yet reached
// in the client's list, so they aren't lost.
BOOL ClientRestoreResources(CClient* client) {
  CPdev* pdev = client->pdev;
  while (client->backups.Size()) {
    const auto [handle, backup] = *client->backups.begin();
    // Another program may have made the memory again already.
    const uint32_t identity = FindByIdentity(pdev, backup->identity) ? backup->identity : 0;
    ClientResource* resource = ClientResourceCreate(pdev, client, handle, backup->description, identity);
    if (!resource && backup->description.flags & kResourceAsNonLocal) {  // such memory may not be offered now
      backup->description.flags &= ~kResourceAsNonLocal;
      resource = ClientResourceCreate(pdev, client, handle, backup->description, identity);
    }
    // What the head's programs share may not fit the new mode. Then the program asks for another one.
    if (!resource && !FindSpecial(backup->description.flags)) return FALSE;
    if (resource && resource->memory->special == kNotSpecial) {
      // The new memory has got a fresh number. Other programs know only the old one, and their own
      // backups look for it, so it has to be put back, along with the first creator.
      resource->memory->identity = backup->identity;
      resource->memory->creator = backup->creator;
    }
    // Who shared the memory may have described another image.
    const KeptPixels* kept = backup->kept;
    // Pixels are written only into memory made just now. If another program was quicker, the
    // memory is in use already, and old pixels would overwrite what has been drawn since.
    if (resource && !identity && kept && PixelBytes(resource) == kept->bytes) MovePixels(resource, kept->pixels, FALSE);
    client->backups.Erase(handle);
    delete backup;
  }
  return TRUE;
}

// Drops both stores. The slots don't free their pixels themselves, so this has to happen before
// they are cleared.
void ClientForgetBackups(CClient* client) {
  ClientDeleteAll(&client->backups);
  for (const auto& [handle, slot] : client->savedPixels) DevFree(slot.pixels);
  client->savedPixels.Clear();
}

// ---- Requests -------------------------------------------------------------------------------------------------------

uint32_t ClientEscCreateResource(const ClientCall& call, const ClientCreateResource& request,
                                 ClientCreateResourceReply* reply) {
  CClient* client = call.client;
  // One that is to be made again has its handle already.
  if (ClientFind(client->backups, request.resource)) return kClientResourceRefused;
  ClientResource* resource =
      ClientResourceCreate(call.pdev, client, request.resource, request.description, request.identity);
  if (!resource) return kClientResourceRefused;
  // Saved pixels serve one creation only. If the new description no longer asks for them they are
  // freed, and in either case the slot goes.
  if (SurfaceSaveSlot* saved = client->savedPixels.Find(request.resource)) {
    if (request.description.flags & kResourceSaved) SurfaceSaveSlotRestore(saved, resource->surface);
    else DevFree(saved->pixels);
    client->savedPixels.Erase(request.resource);
  }
  const MemoryKind kind = resource->surface->placedKind;
  const bool isDisplayable =
      kind == MemoryKind::Local || kind == MemoryKind::LocalWindowed || kind == MemoryKind::Commands;
  // Replaces the lowest byte only; the upper 24 bits of the reply stay as they came.
  reply->isDisplayable = (reply->isDisplayable & ~0xFFu) | isDisplayable;
  // Another program that sends this number with its own request shares the memory.
  reply->identity = resource->memory->identity;
  return kClientDone;
}

uint32_t ClientEscDestroyResource(const ClientCall& call, const ClientDestroyResource& request, ClientReply*) {
  if (!request.resource) return kClientNoResource;
  ClientResource* resource = ClientFind(call.client->resources, request.resource);
  if (!resource) return kClientUnknownResource;
  // Nothing has been changed yet, so the program can send the same request again later. A caller
  // that may not wait goes on to the destruction at once.
  if (call.mayWait && ClientHasToBeFlipped(resource)) return kClientNotYet;
  call.client->resources.Erase(request.resource);
  delete resource;
  return kClientDone;
}

uint32_t ClientEscUpdateResource(const ClientCall& call, const ClientUpdateResource& request, ClientReply*) {
  constexpr uint32_t kHasWord = 1, kStaysShared = 1u << 7;  // of the resource's kind
  ClientResource* resource = ClientFind(call.client->resources, request.resource);
  if (!resource) return kClientUpdateRefused;
  if (!(request.flags & kHasWord)) return kClientDone;
  // Resources with this bit can't have their word set to 0, which would take them out of the full
  // backups. Another nonzero word is accepted.
  if (!request.word && resource->description.kind & kStaysShared) return kClientUpdateRefused;
  resource->description.word = request.word;
  return kClientDone;
}

namespace {

// Whoever had it first, or else somebody who shares it.
CClient* FindCreator(const CPdev* pdev, uint32_t identity) {
  CClient* found = nullptr;
  for (CClient* client : HeadClientsOf(pdev)->clients) {
    // The first match is kept for want of a better one, and gives way only to the client whose
    // handle is noted as the creator.
    const auto look = [&](uint32_t number, uint32_t creator) {
      if (number == identity && (!found || creator == client->handle)) found = client;
    };
    for (const auto& [handle, backup] : client->backups) look(backup->identity, backup->creator);
    for (const auto& [handle, resource] : client->resources)
      look(resource->memory->identity, resource->memory->creator);
  }
  return found;
}

// Backups count as well: they will be made under their handles, which ClientResourceCreate refuses
// if a resource has them by then.
bool IsHandleFree(const CClient* client, uint32_t handle) {
  return !ClientFind(client->backups, handle) && !ClientFind(client->resources, handle);
}

}  // namespace

// Takes over what another client of the head will make again.
uint32_t ClientEscResourceList(const ClientCall& call, const ClientResourceList& request, ClientReply*) {
  enum Mode : uint32_t { kAll = 0, kOne = 1 };
  CClient* creator = FindCreator(call.pdev, request.identity);
  if (!creator || !request.identity) return kClientListNoSurface;
  if (request.mode > kOne) return kClientListWrongMode;
  if (request.mode == kOne) {
    ResourceBackup* backup = ClientFind(creator->backups, request.key);
    if (!backup) return kClientListNoEntry;
    if (creator == call.client) return kClientDone;
    // The entry is added here before the creator gives it up, so a failure leaves it where it was.
    // No copy is made: the backup changes its owner.
    if (!IsHandleFree(call.client, request.key) || !call.client->backups.Set(request.key, backup))
      return kClientListNoEntry;
    creator->backups.Erase(request.key);
    return kClientDone;
  }
  if (creator == call.client) return kClientDone;
  // Copies all of the creator's backups, not just the one with the identity asked for. Handles
  // that this client uses already are passed over silently.
  for (const auto& [handle, backup] : creator->backups) {
    if (!IsHandleFree(call.client, handle)) continue;
    auto* copy = new ResourceBackup;
    if (!copy) return kClientOutOfMemory;
    // With the pixels: who comes back first makes the memory, and the other one may never do so.
    copy->description = backup->description;
    copy->identity = backup->identity;
    copy->creator = backup->creator;
    copy->kept = backup->kept;
    // The pixels aren't copied. Both backups point to the same ones, and the count says so.
    if (copy->kept) ++copy->kept->uses;
    if (!call.client->backups.Set(handle, copy)) {
      delete copy;
      return kClientOutOfMemory;
    }
  }
  return kClientDone;
}

uint32_t ClientEscLockResource(const ClientCall& call, const ClientLockResource& request, ClientLockReply* reply) {
  if (!request.resource) return kClientNoResource;
  ClientResource* resource = ClientFind(call.client->resources, request.resource);
  if (!resource) return kClientUnknownResource;
  CSurface* surface = ClientLevelSurface(resource, request.level, request.face);
  if (!surface || !surface->block) return kClientLockRefused;
  CPdev* pdev = call.pdev;
  // A resource has one lock at a time: locking another level ends the earlier one. The note is
  // cleared at once, so a refusal further down leaves the resource unlocked.
  if (resource->locked) DdEndLocks(pdev, nullptr, resource->locked);
  resource->locked = nullptr;
  CPointerAway pointer(pdev, surface, nullptr, nullptr, nullptr);
  // The program reads and writes directly through the address, so the engine has to be done with
  // the surface before it is handed out.
  GpuResourceWaitIdle(surface);
  auto* base = static_cast<uint8_t*>(ProcessMappingView(&HeadClientsOf(pdev)->mappings, call.client->aperture));
  const uint8_t* address = DdLockInProcess(pdev, surface, base);
  if (!address) return kClientLockRefused;
  pointer.Stay();  // the lock's end brings it back
  resource->locked = surface;
  reply->pitch = SurfaceGetPitch(surface);
  reply->slicePitch = SurfaceGetSlicePitch(surface);
  if (resource->linearBits) {
    const ClientResourceDescription& wanted = resource->description;
    // The surface has another shape than the program described, so the pitches come from the
    // description: 100 by 10 pixels of 16 bits give 200 bytes a row and 2000 a slice.
    reply->pitch = wanted.width * resource->linearBits / 8;
    reply->slicePitch = reply->pitch * (wanted.height ? wanted.height : 1);
  }
  reply->deviceAddress = surface->placementWord;
  reply->address = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address));
  return kClientDone;
}

uint32_t ClientEscUnlockResource(const ClientCall& call, const ClientUnlockResource& request, ClientReply*) {
  if (!request.resource) return kClientNoResource;
  ClientResource* resource = ClientFind(call.client->resources, request.resource);
  // Unlocking what isn't locked, or doesn't exist, counts as done.
  if (!resource || !resource->locked) return kClientDone;
  DdEndLocks(call.pdev, nullptr, resource->locked);
  resource->locked = nullptr;
  // The program has written straight to the desktop, and nobody knows where, so all of it is
  // reported as changed.
  if (resource->memory->special == kSpecialFront)
    DdDesktopChanged(call.pdev, {0, 0, call.pdev->width, call.pdev->height});
  return kClientDone;
}

uint32_t ClientEscWaitResource(const ClientCall& call, const ClientWaitResource& request, ClientReply*) {
  if (!request.resource) return kClientNoResource;
  // An unknown resource has nothing to wait for and is answered as done.
  if (const ClientResource* resource = ClientFind(call.client->resources, request.resource))
    GpuResourceWaitIdle(resource->surface);
  return kClientDone;
}

uint32_t ClientEscQueryBusy(const ClientCall& call, const ClientQueryBusy& request, ClientBusyReply* reply) {
  if (!request.resource) return kClientNoResource;
  // For an unknown resource the reply isn't written, although the call succeeds.
  if (const ClientResource* resource = ClientFind(call.client->resources, request.resource))
    reply->isBusy = GpuResourceBusy(resource->surface);
  return kClientDone;
}

uint32_t ClientEscFlipResource(const ClientCall& call, const ClientFlipResource& request, ClientReply*) {
  const ClientResource* resource = ClientFind(call.client->resources, request.resource);
  if (!resource) return kClientFlipNoSurface;
  CSurface* surface = resource->surface;
  // A linear buffer has been given another shape than the picture that the program means, so it
  // can't be shown.
  if (resource->linearBits || !DdFitsScreen(call.pdev, surface) || !IsShownAsItLies(*surface->format))
    return kClientFlipRefused;
  ScreenFlip flip = {.surface = surface};
  // An interval of 0 flips at once, 1 leaves the flip at its defaults, and more than 1 is passed
  // on up to 60: 3 stays 3, while 200 becomes 60.
  if (request.interval == 0) {
    flip.flags = ScreenFlip::Immediate;
    flip.interval = 1;
  } else if (request.interval > 1) {
    // Whoever frees the surface waits for it.
    constexpr uint32_t kLongest = 60;
    flip.flags = ScreenFlip::HasInterval;
    flip.interval = request.interval < kLongest ? request.interval : kLongest;
  }
  if (!PrimaryFlipExecute(call.pdev, flip)) return kClientFlipRefused;
  surface->surfaceFlags |= kSurfaceFlips;  // whoever draws on it waits until it isn't seen
  return kClientDone;
}
