// Films whose brightness and colours lie in planes of their own.
#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/surface/attach_list.h"
#include "driver/surface/process_memory.h"

namespace {

constexpr uint32_t kWindowUnit = 256u << 10;  // where a window can begin

// The luma's window ends where the colours' begins, so that the visible image has no gap: rows that are too many come
// before the first one.
struct PlanarSizes {
  PlanarSizes(uint32_t id, uint32_t visibleWidth, uint32_t visibleHeight) {
    // Narrow films get 64 columns more, so the pitch comes from the widened size and not from the
    // visible one.
    width = visibleWidth + (visibleWidth <= 64 ? 64 : 0);
    // Filters read behind the last column.
    if (id == Format::NV12 && IsPowerOfTwo(visibleWidth)) width += 32;
    // The pitch is a power of two so that it divides the window unit; the next line relies on that
    // to make the luma end on a window boundary.
    pitch = NextPow2(AlignUp(width, SurfaceAlignUnit()));
    // Example: 720 x 480 with a pitch of 1024 needs a multiple of 256 rows, so 512, of which 32
    // are padding.
    height = AlignUp(visibleHeight, kWindowUnit / pitch);
    padding = height - visibleHeight;
    colourWidth = (width + 1) / 2;
    colourHeight = id == Format::YV12 ? visibleHeight : (visibleHeight + 1) / 2;
    // YV12 has twice the colour rows at half the pitch, so both kinds come to the same size: for
    // 720 x 480, 1024 * 512 + 1024 * 240 = 770048 bytes.
    windowBytes = pitch * height + (id == Format::YV12 ? pitch / 2 : pitch) * colourHeight;
  }

  uint32_t width, height, pitch, padding;
  uint32_t colourWidth, colourHeight;
  uint32_t windowBytes;
};

// Works out the layouts for the given size, which for the luma includes the padding that its own
// width and height leave out. The placement must be known by then. The view gets the same layout
// as the request, so that both describe the same memory.
void DescribePlane(CSurface* surface, uint32_t width, uint32_t height) {
  SurfaceRequestLayouts(surface->layouts, surface->pdev, surface->format, AddressSpace::Local, width, height, 1, 0, 0,
                        0, 0);
  SurfaceLayoutsForPlacement(surface->layouts, surface->pdev, surface->format, surface->placementWord);
  surface->request.layout = surface->layouts[kUsageMemory];
  if (surface->view) surface->view->layout = surface->request.layout;
}

// Both colours, one below the other, behind the luma in its memory.
CSurface* CreateColoursBehind(CSurface* luma, const PlanarSizes& sizes, uint32_t offset) {
  auto* colours = new CSurface;
  if (!colours) return nullptr;
  SurfaceTakeFormat(colours, luma->pdev, luma->format);
  colours->width = sizes.colourWidth;
  colours->height = sizes.colourHeight;
  colours->location = kLocationTiles;
  colours->ownerProcess = luma->ownerProcess;
  colours->ownPlacement = 1;
  // Until this succeeds the luma knows nothing of the new surface, so it is deleted here.
  if (!GpuResourceAttachParent(colours, luma)) {
    delete colours;
    return nullptr;
  }
  // Marked as placed, with an address inside the luma's memory, because PlanarSurfaceCreate has
  // already asked for enough rows to hold it.
  colours->placed = 1;
  colours->placementWord = luma->placementWord + offset;
  DescribePlane(colours, sizes.colourWidth, sizes.colourHeight);
  return colours;
}

// Pairs of both colours, in memory of their own.
CSurface* CreateColourPairs(CPdev* pdev, const CSurfaceRequest& luma, const PlanarSizes& sizes) {
  // Takes over the luma's request, so that both planes are created with the same properties apart
  // from format and size. A null result is left for JoinPlanes to notice.
  CSurfaceRequest request = luma;
  request.format = FindFormatById(pdev->adapter->formats, Format::A8L8);
  request.width = sizes.colourWidth;
  request.height = sizes.colourHeight;
  return request.format ? SurfaceCreate(pdev, &request) : nullptr;
}

// Computes a plane's size without allocating, because the offset of the colours has to be known
// before the luma's memory is requested.
uint32_t BytesOf(const CPdev* pdev, uint32_t width, uint32_t height) {
  SurfaceLayout layout;
  SurfaceLayoutInit(&layout);
  layout.chipWord = pdev->chipWord;
  layout.SetSpace(AddressSpace::Local);
  constexpr uint32_t kBytes = 0x10;
  LayoutSetWidthFormat(&layout, width, Tiling::Target, kBytes, 0);
  LayoutSetHeightDepth(&layout, height, 1);
  return SurfaceLayoutSize(layout, 0);
}

BOOL JoinPlanes(CSurface* luma, CSurface* colours, const PlanarSizes& sizes) {
  PlanarLayout& planar = luma->planar;
  // Set before the checks, so that the luma already refers to its colours when the caller deletes
  // it after a failure.
  planar.chroma = colours;
  if (!colours || !luma->view || !colours->view) return FALSE;
  planar.backing = new CAttachList(luma->pdev->vidMem->slots, sizes.windowBytes);
  // The colours' window begins at pitch * height, a multiple of the window unit by the way
  // PlanarSizes rounds the height.
  return planar.backing && AttachListAdd(planar.backing, luma->view, 0) &&
         AttachListAdd(planar.backing, colours->view, sizes.pitch * sizes.height);
}

}  // namespace

CSurface* PlanarSurfaceCreate(CPdev* pdev, CSurfaceRequest request) {
  DevLockExpect(pdev->adapter);
  const uint32_t width = request.width, height = request.height;
  const bool isYv12 = request.format->id == Format::YV12;
  const PlanarSizes sizes(request.format->id, width, height);
  request.width = sizes.width;
  request.height = sizes.height;
  uint32_t lumaBytes = 0;
  if (isYv12) {
    const uint32_t rowBytes = AlignUp(sizes.width, SurfaceAlignUnit());
    lumaBytes = BytesOf(pdev, sizes.width, sizes.height);
    const uint32_t bytes = lumaBytes + BytesOf(pdev, sizes.colourWidth, sizes.colourHeight);
    // Both planes' bytes are rounded up to rows, less those the luma asks for anyway: with rows of
    // 1024 bytes, 786432 bytes are 768 rows, so a luma of 512 needs 256 more.
    request.extraRows = (bytes + rowBytes - 1) / rowBytes - sizes.height;
  }

  CSurface* luma = SurfaceCreate(pdev, &request);
  if (!luma) return nullptr;
  // Users of the surface see the film's real size; the padded one goes into the layouts below.
  luma->width = width;
  luma->height = height;
  DescribePlane(luma, sizes.width, sizes.height);
  CSurface* colours = isYv12 ? CreateColoursBehind(luma, sizes, lumaBytes) : CreateColourPairs(pdev, request, sizes);
  if (!JoinPlanes(luma, colours, sizes)) {
    delete luma;
    return nullptr;
  }
  luma->planar.width = width;
  luma->planar.height = height;
  // The image begins behind the padding: for 720 x 480 at a pitch of 1024 that is row 32, or byte
  // 32768.
  luma->planar.firstRow = sizes.padding;
  luma->planar.offset = sizes.padding * sizes.pitch;
  luma->planar.attached = 1;
  if (isYv12 && sizes.pitch != width && SettingValue(pdev, Setting::OverlayForcePitchEqualToWidth))
    SurfaceSetUpImage(luma, kSurfacePackedImage);
  return luma;
}

BOOL DdCreatePlanarSurface(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description) {
  DevLockExpect(pdev->adapter);
  const DD_SURFACE_GLOBAL& global = *local->lpGbl;
  const uint32_t width = global.wWidth, height = global.wHeight;
  CSurfaceRequest request;
  request.format = FormatForSurface(pdev->adapter->formats, global.ddpfSurface);
  // Sizes are checked before anything is created; a zero would otherwise reach the rounding in
  // PlanarSizes.
  if (!request.format || !width || !height || width > kLargestSide || height > kLargestSide) return FALSE;
  request.width = width;
  request.height = height;
  DdFillSurfaceRequest(pdev, *local, *description, &request);
  request.flags &= ~kSurfaceNonLocal;
  // The planes are laid out for local video memory, so a request that doesn't allow it is refused.
  if (!(request.flags & kSurfaceLocal)) return FALSE;
  CSurface* luma = PlanarSurfaceCreate(pdev, request);
  if (!luma) return FALSE;
  // Images that the process's earlier films had would otherwise stay until it ends.
  UserMemPurgeProcess(pdev, CurrentProcess());

  // Both copies of the caps have to say where the film really lies, so the non-local bit goes from
  // each before the surface is registered.
  for (DWORD* caps : {&local->ddsCaps.dwCaps, &description->ddsCaps.dwCaps}) *caps &= ~DDSCAPS_NONLOCALVIDMEM;
  DdSurfaceRegister(pdev, local, description, luma);
  return TRUE;
}
