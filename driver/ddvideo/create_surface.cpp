#include "driver/ddvideo/create_surface.h"

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/commands/command_surfaces.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/dd_capabilities.h"
#include "driver/ddvideo/dd_users.h"
#include "driver/ddvideo/deep_colour.h"
#include "driver/ddvideo/flips.h"
#include "driver/ddvideo/locks.h"
#include "driver/ddvideo/mirror/client_tracker.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/ddvideo/primary.h"
#include "driver/ddvideo/shown_desktop.h"
#include "driver/ddvideo/supersample.h"
#include "driver/ddvideo/video_port.h"
#include "driver/draw2d/dev_bitmap.h"
#include "driver/memory/dd_heap.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/surface/dma_transfer.h"
#include "driver/surface/textures.h"

namespace {

bool IsFilm(const CFormatDesc& format) {
  return format.flags & kFormatDisplayable || format.id == Format::YV12 || format.id == Format::NV12;
}

// ---- Whether a surface can be had -----------------------------------------------------------------------------------

// The last objection counts.
HRESULT CanCreate(const CPdev* pdev, const DDSURFACEDESC& description, bool hasOwnFormat) {
  constexpr uint32_t kLargest = 8160;
  const CFormatRegistry* formats = pdev->adapter->formats;
  const DWORD caps = description.ddsCaps.dwCaps;
  const bool hasWidth = description.dwFlags & DDSD_WIDTH, hasHeight = description.dwFlags & DDSD_HEIGHT;
  HRESULT answer = DD_OK;

  const CFormatDesc* format = hasOwnFormat ? FormatForSurface(formats, description.ddpfPixelFormat)
                                           : FindFormatById(formats, pdev->aggregate->primaryFormat);
  if (!format) answer = DDERR_INVALIDPIXELFORMAT;

  const auto checkSides = [&](uint32_t largest) {
    if (hasWidth && description.dwWidth > largest) answer = DDERR_TOOBIGWIDTH;
    else if (hasHeight && description.dwHeight > largest) answer = DDERR_TOOBIGHEIGHT;
  };
  if (caps & DDSCAPS_TEXTURE) checkSides(kTextureReach);
  if (!(caps & (DDSCAPS_ZBUFFER | DDSCAPS_PRIMARYSURFACE | DDSCAPS_BACKBUFFER)))
    checkSides(caps & DDSCAPS_3DDEVICE ? kEngineReach : kLargest);

  if (caps & DDSCAPS_OVERLAY) {
    if (format && !IsFilm(*format)) answer = DDERR_INVALIDPIXELFORMAT;
    if (!DdOverlayAvailable(pdev)) answer = DDERR_NOOVERLAYHW;
  } else if (format) {
    if (format->formatClass == kFormatYuv && pdev->bitsPerPixel == 8) answer = DDERR_NOOVERLAYHW;
    const bool isNonLocal = (caps & (DDSCAPS_NONLOCALVIDMEM | DDSCAPS_LOCALVIDMEM)) == DDSCAPS_NONLOCALVIDMEM;
    if (isNonLocal && (!(format->flags & kFormatNonLocal) || SettingValue(pdev, Setting::NoAGPSurface)))
      answer = DDERR_OUTOFVIDEOMEMORY;
  }
  // A port flips between two surfaces, or four.
  const DWORD others = description.dwFlags & DDSD_BACKBUFFERCOUNT ? description.dwBackBufferCount : 0;
  if (caps & DDSCAPS_VIDEOPORT && (!IsOn(pdev, Setting::VPEEnable) || (others != 0 && others != 1 && others != 3)))
    answer = DDERR_OUTOFVIDEOMEMORY;
  return answer;
}

// ---- Where it lies --------------------------------------------------------------------------------------------------

// The runtime never reads there: it learns of addresses from locks. But 0 would mean that there is no memory.
constexpr ULONG kInVideoMemory = 0x1E325;

void PublishPlace(const CPdev* pdev, DD_SURFACE_LOCAL* local, const CSurface* surface) {
  DD_SURFACE_GLOBAL* global = local->lpGbl;
  global->fpVidMem = kInVideoMemory;
  if (GpuResourceInLocalMemory(surface)) {
    local->ddsCaps.dwCaps |= DDSCAPS_LOCALVIDMEM;
    return;
  }
  local->ddsCaps.dwCaps |= DDSCAPS_NONLOCALVIDMEM;
  const CDdHeap* heap = pdev->ddHeap;
  if (!heap || IsVirtualMemoryOn(pdev->adapter->settings, pdev->adapter)) return;
  global->fpVidMem = heap->entry->fpStart + ((surface->placementWord & ~3u) - heap->deviceBase);
  global->fpHeapOffset = global->fpVidMem;
  global->lpVidMemHeap = pdev->aggregate->nonLocalHeap;
}

void DdPublishSurface(const CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description, const CSurface* surface) {
  DD_SURFACE_GLOBAL* global = local->lpGbl;
  const CFormatDesc& format = *surface->format;
  PublishPlace(pdev, local, surface);
  if (format.formatClass == kFormatCompressed) {
    global->dwLinearSize = AlignUp(surface->width, 4) * AlignUp(surface->height, 4) * format.bitsPerPixel / 8;
    description->dwFlags = (description->dwFlags & ~DDSD_PITCH) | DDSD_LINEARSIZE;
  } else {
    global->lPitch = static_cast<LONG>(SurfaceGetPitch(surface));
    description->dwFlags |= DDSD_PITCH;
  }
  if (surface->type == kSurfaceVolumeLevel) global->dwBlockSizeY = SurfaceGetSlicePitch(surface);
  if (format.formatClass == kFormatYuv)
    global->ddpfSurface.dwYUVBitCount = format.id == Format::YV12 ? 12 : format.bitsPerPixel;
}

// ---- The screen -----------------------------------------------------------------------------------------------------

// Before a surface goes that the screen may show: its memory has to stay until it isn't seen any more.
void TakeOffScreen(CPdev* pdev, CSurface* surface) {
  const BOOL isLast = FlipControllerShows(HeadFlips(pdev), surface);
  DdFinishFlips(pdev, surface);
  if (!isLast) return;
  DdShowDesktop(pdev);
  DdFinishFlips(pdev, surface);
}

}  // namespace

void AddFlipSurface(CPdev* pdev) {
  if (pdev->aggregate->flipSurfaces++ == 0) PdevEnterFlipMode(pdev);
}
void DropFlipSurface(CPdev* pdev) {
  if (--pdev->aggregate->flipSurfaces) return;
  DdEndDeepColorFlip(pdev);
  PdevLeaveFlipMode(pdev);
}

bool TakesTurnsOnScreen(const CPdev* pdev, const DD_SURFACE_LOCAL& local) {
  return (local.ddsCaps.dwCaps & (DDSCAPS_FLIP | DDSCAPS_OVERLAY)) == DDSCAPS_FLIP &&
         local.lpGbl->wWidth == static_cast<uint32_t>(pdev->width) &&
         local.lpGbl->wHeight == static_cast<uint32_t>(pdev->height);
}

void DdSurfaceRegister(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description, CSurface* surface) {
  DevLockExpect(pdev->adapter);
  if (local->ddsCaps.dwCaps & DDSCAPS_OVERLAY) surface->surfaceFlags |= kSurfaceOverlay;
  if (local->ddsCaps.dwCaps & DDSCAPS_VIDEOPORT) {
    surface->surfaceFlags |= kSurfaceOfVideoPort;
    if (!pdev->ddMemory->countedSurfaces++) VidMemRelayout(pdev->vidMem->layout);
  }
  if (local->ddsCaps.dwCaps & DDSCAPS_FLIP) {
    surface->surfaceFlags |= kSurfaceFlips;
    if (TakesTurnsOnScreen(pdev, *local)) SurfaceClearBlack(surface);
  }
  if (description->dwFlags & DDSD_CKSRCBLT)
    SurfaceSetSrcBltKey(surface, description->ddckCKSrcBlt.dwColorSpaceLowValue);
  DdPublishSurface(pdev, local, description, surface);
  DdSurfaceAttachLocal(local, surface);
}

// ---- Surfaces of one image ------------------------------------------------------------------------------------------

BOOL DdCreatePlainSurface(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description, const CFormatDesc* format) {
  DevLockExpect(pdev->adapter);
  const DD_SURFACE_GLOBAL& global = *local->lpGbl;
  DdSurfaceRequest request = {.local = local,
                              .description = description,
                              .format = format,
                              .width = global.wWidth,
                              .height = global.wHeight,
                              .depth = 1,
                              .flags = 0};
  const auto isPossible = [](uint32_t side) { return side > 0 && side <= kLargestSide; };
  if (!request.format || !isPossible(request.width) || !isPossible(request.height)) return FALSE;

  const bool flips = TakesTurnsOnScreen(pdev, *local);
  if (flips) AddFlipSurface(pdev);
  CSurface* surface = pdev->aggregate->operations.OpCreateSurface->Execute(pdev, &request);
  EventHubNotify1(&pdev->aggregate->events, pdev, &request, surface);
  if (!surface) {
    if (flips) DropFlipSurface(pdev);
    return FALSE;
  }
  surface->holdsFlipMode = flips;
  DdSupersampleTarget(pdev, *local, surface);
  DdSurfaceRegister(pdev, local, description, surface);
  if (IsPackedYuv(*format) &&
      (local->ddsCaps.dwCaps & (DDSCAPS_OFFSCREENPLAIN | DDSCAPS_OVERLAY)) == DDSCAPS_OFFSCREENPLAIN)
    MirrorClientQueue(pdev, {surface->ownerProcess, MirrorClientKind::Unknown, surface});
  return TRUE;
}

void DdLeaveScreen(CPdev* pdev, CSurface* surface) {
  if (!(surface->surfaceFlags & (kSurfaceOverlay | kSurfaceShowsDesktop))) TakeOffScreen(pdev, surface);
  if (pdev->aggregate->frontSurface == surface) DdLeaveFrontSurface(pdev);
}

BOOL DdHasToBeFlipped(CPdev* pdev, const CSurface* surface) {
  constexpr uint32_t kSpecial = kSurfaceFlips | kSurfaceOverlay | kSurfaceShowsDesktop;
  if ((surface->surfaceFlags & kSpecial) != kSurfaceFlips) return FALSE;
  CFlipController* flips = HeadFlips(pdev);
  if (FlipControllerIsPending(flips, surface, kFlipDesktop)) return TRUE;
  if (!FlipControllerShows(flips, surface)) return FALSE;
  DdShowDesktop(pdev);
  // Where the desktop has the surface's own place, there is nothing to wait for.
  return !FlipControllerShows(flips, surface) && FlipControllerIsPending(flips, surface, kFlipDesktop);
}

void DdDestroySurfaceObject(CPdev* pdev, DD_SURFACE_LOCAL* local) {
  DevLockExpect(pdev->adapter);
  CSurface* surface = DdSurfaceOf(local);
  if (!surface) return;
  DdEndLocks(pdev, local, surface);
  DdSurfaceAttachLocal(local, nullptr);
  CPdevAggregate* aggregate = pdev->aggregate;
  if (surface == aggregate->primarySurface) return DdPrimaryRelease(pdev);  // it has other users
  const bool showsDesktop = surface->surfaceFlags & kSurfaceShowsDesktop;
  if (surface->surfaceFlags & kSurfaceOfVideoPort) {
    VideoPortForget(pdev, surface);
    if (!--pdev->ddMemory->countedSurfaces) VidMemRelayout(pdev->vidMem->layout);
  }
  if (surface->surfaceFlags & kSurfaceOverlay) {
    HeadOverlayRelease(pdev, surface);
    if (!HeadOverlayOf(pdev)) VideoMirrorDetach(pdev);
  }
  DdLeaveScreen(pdev, surface);
  if (surface->holdsFlipMode) DropFlipSurface(pdev);
  EventHubNotify2(&aggregate->events, pdev, surface);
  VideoMirrorForget(pdev, surface);
  ComponentSurfaceForget(pdev, surface);
  // Levels that no application had for itself go with the last one.
  CMipCubeTexture* texture = surface->container;
  const bool leavesLevels = texture && --texture->applications == 0 && texture->count > 1;
  DdDestroyRequest request = {surface};
  aggregate->operations.OpDestroySurface->Execute(pdev, &request);
  if (leavesLevels) delete texture;
  if (showsDesktop) DdPrimaryRelease(pdev);
}

// ---- Callbacks ------------------------------------------------------------------------------------------------------

namespace {

BOOL CreateOne(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description) {
  const CFormatDesc* format = FormatForSurface(pdev->adapter->formats, local->lpGbl->ddpfSurface);
  if (!format || (local->ddsCaps.dwCaps & DDSCAPS_VIDEOPORT && !IsOn(pdev, Setting::VPEEnable))) return FALSE;
  if (format->id == Format::CommandChannel) return DdCmdSurfaceCreate(pdev, local);
  if (local->ddsCaps.dwCaps & DDSCAPS_PRIMARYSURFACE) return DdCreatePrimarySurface(pdev, local, description);
  if (format->id == Format::YV12 || format->id == Format::NV12) return DdCreatePlanarSurface(pdev, local, description);
  if (format->formatClass == kFormatDepth && DdIsSmoothDepth(pdev, *local))
    return DdCreateDepthSurface(pdev, local, description);
  return DdCreatePlainSurface(pdev, local, description, format);
}

BOOL JoinOverlay(CPdev* pdev, CSurface* film, BOOL isFirst) {
  if (!(film->surfaceFlags & kSurfaceOverlay)) return TRUE;
  if (!HeadOverlayAcquireChain(pdev, film, isFirst)) return FALSE;
  SurfaceClearBlack(film);
  return TRUE;
}

BOOL CreateEach(CPdev* pdev, DD_CREATESURFACEDATA* data, bool hasDeepScreen, bool joinsLast = false) {
  for (DWORD i = 0; i < data->dwSCnt; ++i) {
    DD_SURFACE_LOCAL* local = data->lplpSList[i];
    const bool isDeepScreen = hasDeepScreen && i == 0;
    if (!(isDeepScreen ? DdCreateDeepScreen : CreateOne)(pdev, local, data->lpDDSurfaceDesc)) return FALSE;
    if (!joinsLast && !JoinOverlay(pdev, DdSurfaceOf(local), i == 0)) return FALSE;
    pdev->aggregate->hintedSmoothing = HintsSmoothing(*local);
  }
  for (DWORD i = 0; joinsLast && i < data->dwSCnt; ++i)
    if (!JoinOverlay(pdev, DdSurfaceOf(data->lplpSList[i]), i == 0)) return FALSE;
  return TRUE;
}

void DestroyEach(CPdev* pdev, DD_CREATESURFACEDATA* data) {
  for (DWORD i = 0; i < data->dwSCnt; ++i) {
    DdDestroySurfaceObject(pdev, data->lplpSList[i]);
    data->lplpSList[i]->lpGbl->fpVidMem = 0;
  }
}

BOOL CreateAll(CPdev* pdev, DD_CREATESURFACEDATA* data) {
  if (!data->dwSCnt) return FALSE;
  const DD_SURFACE_LOCAL& first = *data->lplpSList[0];
  const DDSCAPSEX caps = first.lpSurfMore ? first.lpSurfMore->ddsCapsEx : DDSCAPSEX{};
  bool isMipmapped = first.ddsCaps.dwCaps & DDSCAPS_MIPMAP || caps.dwCaps3 & DDSCAPS3_LIGHTWEIGHTMIPMAP;
  const CFormatDesc* format = FormatForSurface(pdev->adapter->formats, first.lpGbl->ddpfSurface);
  if (format && (format->id == Format::YV12 || format->id == Format::NV12)) {
    // Levels and faces have no room for the colours that follow a film's brightness. A single level is a plain film.
    const bool isSingle = data->dwSCnt == 1 && (!first.lpSurfMore || first.lpSurfMore->dwMipMapCount <= 1);
    if ((isMipmapped && !isSingle) || caps.dwCaps2 & (DDSCAPS2_VOLUME | DDSCAPS2_CUBEMAP)) return FALSE;
    isMipmapped = false;
  }
  if (caps.dwCaps2 & DDSCAPS2_VOLUME) return DdCreateVolumeTexture(pdev, data);
  if (caps.dwCaps2 & DDSCAPS2_CUBEMAP) return DdCreateCubeTexture(pdev, data);
  if (first.lpGbl->ddpfSurface.dwFourCC == PrivateFormat(1) || caps.dwCaps3 & DDSCAPS3_DMAP)
    return DdCreatePrivateTexture(pdev, data);
  if (isMipmapped) return DdCreateMipChain(pdev, data);
  if (TakesTurnsOnScreen(pdev, first) && DdHasDeepScreen(pdev, first)) {
    if (CreateEach(pdev, data, true)) return TRUE;
    // With the desktop's memory for its screen, the chain needs less.
    DestroyEach(pdev, data);
  }
  if (CreateEach(pdev, data, false)) return TRUE;
  if (!(first.ddsCaps.dwCaps & DDSCAPS_OVERLAY) || data->dwSCnt == 1) return FALSE;
  // Overlay units have pictures of their own. Smaller ones do, where the film leaves no room for others.
  DestroyEach(pdev, data);
  return CreateEach(pdev, data, false, true);
}

}  // namespace

DWORD DDICALL DdCanCreateSurface(DD_CANCREATESURFACEDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  data->ddRVal = CanCreate(pdev, *data->lpDDSurfaceDesc, data->bIsDifferentPixelFormat);
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdCreateSurface(DD_CREATESURFACEDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);

  for (DWORD i = 0; i < data->dwSCnt; ++i) {
    data->lplpSList[i]->lpGbl->fpVidMem = 0;
    DdSurfaceAttachLocal(data->lplpSList[i], nullptr);
  }
  data->ddRVal = DD_OK;
  if (!CreateAll(pdev, data)) {
    DestroyEach(pdev, data);
    data->ddRVal = DDERR_OUTOFVIDEOMEMORY;
    return DDHAL_DRIVER_HANDLED;
  }
  const bool needsMemory = data->lplpSList[0]->lpGbl->fpVidMem == DDHAL_PLEASEALLOC_USERMEM;
  return needsMemory ? DDHAL_DRIVER_NOTHANDLED : DDHAL_DRIVER_HANDLED;
}

namespace {

DWORD Destroy(DD_DESTROYSURFACEDATA* data, uint32_t looksLeft) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  const CSurface* surface = DdSurfaceOf(data->lpDDSurface);
  if (surface && looksLeft && DdHasToBeFlipped(pdev, surface)) return kDdNotYet;
  // The runtime frees what it allocated.
  const bool isClients = surface && surface->placedKind == MemoryKind::ClientUser;
  DdDestroySurfaceObject(pdev, data->lpDDSurface);
  data->ddRVal = DD_OK;
  return isClients ? DDHAL_DRIVER_NOTHANDLED : DDHAL_DRIVER_HANDLED;
}

}  // namespace

DWORD DDICALL DdDestroySurface(DD_DESTROYSURFACEDATA* data) { return DdServeBetweenFlips<Destroy>(data); }

HBITMAP DDICALL DrvDeriveSurface(DD_DIRECTDRAW_GLOBAL* pDirectDraw, DD_SURFACE_LOCAL* pSurface) {
  CPdev* pdev = PdevOf(pDirectDraw->dhpdev);
  CDevLockGuard lock(pdev);
  CSurface* surface = DdSurfaceOf(pSurface);
  if (!pdev->enabled || !surface || surface->eightBits || surface->format->id == Format::A2R10G10B10Second)
    return nullptr;
  // A bitmap would be the whole block that small levels share.
  if (surface->tail.inTail) return nullptr;
  // The engine would draw on the surface, also while its companion has the contents.
  if (ScaleTransformActive(surface->shadowPair)) return nullptr;
  const SmoothingMode smoothing(pdev);
  if (smoothing.isForced && smoothing.method == SmoothingMode::OtherDepth) return nullptr;
  // The picture that is shown in the desktop's place wouldn't follow.
  const bool isShown = pSurface->ddsCaps.dwCaps & (DDSCAPS_PRIMARYSURFACE | DDSCAPS_FLIP);
  if (isShown && pdev->transform.ShowsOther() && !(pdev->transform.flags & kTransformGrey)) return nullptr;
  return DevBitmapOver(pdev, surface);
}

DWORD DDICALL DdGetAvailDriverMemory(DD_GETAVAILDRIVERMEMORYDATA* data) {
  constexpr uint32_t kHasVirtualMemory = 32;
  constexpr uint32_t kApplications = 4;  // usage of their surfaces
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  CVidMemLayout* layout = pdev->vidMem->layout;
  const DWORD caps = data->DDSCaps.dwCaps;
  const bool isAny = caps & (DDSCAPS_TEXTURE | DDSCAPS_VIDEOMEMORY);
  uint32_t total = 0, free = 0;
  if (isAny || caps & (DDSCAPS_LOCALVIDMEM | DDSCAPS_PRIMARYSURFACE)) {
    total = VidMemLocalTotal(layout, pdev->headIndex);
    free = VidMemLocalFree(layout, pdev->headIndex, FALSE);
    // Without what the desktop and the driver itself hold for good.
    if (isAny || caps & DDSCAPS_LOCALVIDMEM)
      total -= VidMemLocalUsedMatching(layout, pdev, kApplications, 0, TRUE, TRUE);
  }
  // On other boards the runtime manages this heap itself.
  const bool isNonLocal =
      (caps & (DDSCAPS_NONLOCALVIDMEM | DDSCAPS_LOCALVIDMEM | DDSCAPS_PRIMARYSURFACE)) == DDSCAPS_NONLOCALVIDMEM;
  if ((isAny || isNonLocal) && ChipRevision(pdev->chipWord) >= kHasVirtualMemory) {
    total += VidMemNonLocalTotal(layout, pdev->headIndex);
    free += VidMemNonLocalFree(layout, pdev->headIndex);
  }
  data->dwTotal = total > free ? total : free;
  data->dwFree = free;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}
