#include "driver/ddvideo/deep_colour.h"

#include "driver/core/device_lock.h"
#include "driver/core/profiles.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/flips.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/primary.h"
#include "driver/ddvideo/shown_desktop.h"
#include "driver/ddvideo/supersample.h"
#include "driver/display/palette.h"
#include "driver/draw2d/device2d.h"
#include "driver/surface/dma_transfer.h"

// ---- What the outputs read ------------------------------------------------------------------------------------------

namespace {

// One format code means both: as many bits as the desktop's mode has.
uint32_t PixelsOf(const CPdev* pdev, uint32_t form) {
  const uint32_t code = form >> 24 & 0x3F;
  if (code != kScan32) return code;
  constexpr uint32_t kDeepModes = kTransformDeep | kTransformGrey;
  const bool isDeep =
      pdev->transform.ShowsOther() ? (pdev->transform.flags & kDeepModes) != 0 : pdev->redMask == 0x3FF00000;
  return isDeep ? kScan101010 : kScan888;
}

bool AreShown(const CPdev* pdev, uint32_t form) {
  return PixelsOf(pdev, HeadFlips(pdev)->queue.crtc->ReadSurfaceReg()) == PixelsOf(pdev, form);
}

BOOL ShowAs(CPdev* pdev, const ScreenFlip& flip, uint32_t form) {
  CFlipController* flips = HeadFlips(pdev);
  return AreShown(pdev, form) ? FlipControllerRequest(flips, flip)
                              : FlipControllerRequestAs(static_cast<CHeadFlipController*>(flips), flip, form);
}

uint32_t DesktopForm(const CPdev* pdev) {
  const Device2d& device = *pdev->draw2d;
  return (pdev->transform.ShowsOther() ? device.displayed : device.primary).layout.widthFormat;
}

}  // namespace

BOOL DdShowSurface(CPdev* pdev, const ScreenFlip& flip) {
  DevLockExpect(pdev->adapter);
  const CSurface* surface = flip.surface;
  return ShowAs(pdev, flip, surface->layouts[surface->bitsPerPixel == 32 ? kUsageScanOut : kUsageEngine2d].widthFormat);
}

void DdShowDesktop(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  DdLeaveFrontSurface(pdev);
  ScreenFlip flip = {.surface = nullptr};
  flip.address = (pdev->transform.ShowsOther() ? pdev->displayedPlacement : pdev->primaryPlacement) & ~3u;
  ShowAs(pdev, flip, DesktopForm(pdev));
}

void DdEndDeepColorFlip(CPdev* pdev) {
  if (IsShownDeeper(pdev->transform) && !AreShown(pdev, DesktopForm(pdev))) DdShowDesktop(pdev);
}

// ---- Colours --------------------------------------------------------------------------------------------------------

uint32_t DdFillDeep(CSurface* surface, SurfaceFillRequest* request) {
  SurfaceFillRequest fill = *request;
  fill.value = surface->format->id == Format::A2R10G10B10Second
                   ? DeepColour(request->value, surface->pdev->transform.flags & kTransformGrey)
                   : ArgbToSurfaceBits(surface->format, request->value);
  return SurfaceFill(surface, &fill);
}

// ---- Who gets ten bits ----------------------------------------------------------------------------------------------

namespace {

bool DdSelectDeepColorFormat(const CPdev* pdev, const CFormatDesc& format, DWORD caps, DWORD caps2) {
  constexpr DWORD kScreen = DDSCAPS_PRIMARYSURFACE | DDSCAPS_FLIP;
  constexpr DWORD kNotPlain = DDSCAPS_TEXTURE | DDSCAPS_OVERLAY | DDSCAPS_COMPLEX | kScreen;
  const bool isKnown = format.id == Format::A8R8G8B8 || format.id == Format::X8R8G8B8;
  if (!isKnown || caps & DDSCAPS_OVERLAY || caps2 & DDSCAPS2_EXTENDEDFORMAT) return false;
  const bool isPlainTarget = (caps & (DDSCAPS_3DDEVICE | kNotPlain)) == DDSCAPS_3DDEVICE;
  if (isPlainTarget && SettingValue(pdev, Setting::TintamaraRender) == 1) return true;
  if (pdev->bitsPerPixel != 32 || !CanFlip(pdev)) return false;
  if (isPlainTarget && pdev->transform.active && SettingValue(pdev, Setting::DeepTargets) == 1) return true;
  // The others of a chain are like its screen, which is there first.
  const CSurface* front = pdev->aggregate->frontSurface;
  const bool isLikeScreen = caps & (DDSCAPS_FLIP | DDSCAPS_COMPLEX) && front && front->eightBits;
  const bool isAsked = isPlainTarget || (caps & DDSCAPS_PRIMARYSURFACE ? (caps & kScreen) == kScreen : isLikeScreen);
  return isAsked && AppProfileTintamaraFullScreen(pdev->adapter->profileAccessor, 0);
}

const CFormatDesc* TenBits(const CPdev* pdev) { return FindFormatById(pdev->adapter->formats, Format::A2R10G10B10); }

CSurface* DdCreateDeepColorView(CPdev* pdev, CSurface* surface, const CFormatDesc* format) {
  DdViewRequest request = {};
  request.format = format;
  request.width = surface->width;
  request.height = surface->height;
  request.source = surface;
  return DdCreateViewRun(pdev, &request);
}

DWORD SecondCaps(const DD_SURFACE_LOCAL& local) { return local.lpSurfMore ? local.lpSurfMore->ddsCapsEx.dwCaps2 : 0; }

}  // namespace

CSurface* DeepColourCreateSurface(CPdev* pdev, DdSurfaceRequest* request, CCreateSurfaceHandler* next) {
  const DD_SURFACE_LOCAL& local = *request->local;
  const CFormatDesc* format = request->format;
  if (!DdSelectDeepColorFormat(pdev, *format, local.ddsCaps.dwCaps, SecondCaps(local)))
    return next->Execute(pdev, request);
  request->format = TenBits(pdev);
  CSurface* surface = next->Execute(pdev, request);
  request->format = format;
  if (!surface) return nullptr;
  surface->eightBits = DdCreateDeepColorView(pdev, surface, format);
  if (surface->eightBits) return surface;
  delete surface;  // the applications' pixels have no place
  return nullptr;
}

CSurface* GreyCreateSurface(CPdev* pdev, DdSurfaceRequest* request, CCreateSurfaceHandler* next) {
  const CFormatDesc* format = request->format;
  if (HasTenBits(*format)) request->format = FindFormatById(pdev->adapter->formats, Format::A2R10G10B10Second);
  CSurface* surface = next->Execute(pdev, request);
  request->format = format;
  return surface;
}

// ---- Where applications find the pixels -----------------------------------------------------------------------------

namespace {

uint32_t CopyAll(CSurface* destination, CSurface* source) {
  Blt3dDesc blit;
  blit.source = blit.destination = blit.drawn = RectAt(0, 0, source->width, source->height);
  return SurfaceBlt3d(destination, source, &blit);
}

// The pixels change in place. While the screen shows them, they have to do so elsewhere. FALSE: there is no memory.
BOOL LeaveScreen(CPdev* pdev, CSurface* surface) {
  if (surface->eightBits->parent != surface || !FlipControllerShows(HeadFlips(pdev), surface)) return TRUE;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.format = surface->eightBits->format;
  request.column = kColumnPlain;
  request.width = surface->width;
  request.height = surface->height;
  CSurface* own = SurfaceCreate(pdev, &request);
  if (!own) return FALSE;
  delete surface->eightBits;
  surface->eightBits = own;
  return TRUE;
}

}  // namespace

CSurface* DdPutInEightBits(CPdev* pdev, CSurface* surface) {
  DevLockExpect(pdev->adapter);
  if (surface->eightBits->lockCount) return surface->eightBits;
  if (surface->shadowPair.current) SupersampleResolve(surface);
  if (!LeaveScreen(pdev, surface)) return nullptr;
  CopyAll(surface->eightBits, surface);
  return surface->eightBits;
}

void DdTakeFromEightBits(CSurface* surface) {
  if (!surface->eightBits->lockCount) CopyAll(surface, surface->eightBits);
}

// ---- Screens --------------------------------------------------------------------------------------------------------

bool DdHasDeepScreen(const CPdev* pdev, const DD_SURFACE_LOCAL& local) {
  const DWORD caps = local.ddsCaps.dwCaps;
  const CFormatDesc* format = FormatForSurface(pdev->adapter->formats, local.lpGbl->ddpfSurface);
  return caps & DDSCAPS_PRIMARYSURFACE && format && DdSelectDeepColorFormat(pdev, *format, caps, SecondCaps(local));
}

BOOL DdCreateDeepScreen(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description) {
  const CFormatDesc* format = FormatForSurface(pdev->adapter->formats, local->lpGbl->ddpfSurface);
  if (!DdCreatePlainSurface(pdev, local, description, format)) return FALSE;
  CSurface* surface = DdSurfaceOf(local);
  DdPrimaryAcquire(pdev, format);
  uint32_t isCopied = FALSE;
  if (CSurface* desktop = pdev->aggregate->primarySurface) {
    CPointerAway pointer(pdev, nullptr, desktop, nullptr, nullptr);
    DdPrimaryPull(pdev);
    isCopied = CopyAll(surface, desktop);
    GpuResourceWaitIdle(surface);
  }
  DdPrimaryRelease(pdev);
  if (!isCopied) return FALSE;
  DdFinishFlips(pdev, nullptr);
  const BOOL isShown = PrimaryFlipExecute(pdev, {.surface = surface});
  DdFinishFlips(pdev, nullptr);
  return isShown;
}
