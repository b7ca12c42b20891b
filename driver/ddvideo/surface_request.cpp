// What a surface of DirectDraw is to the memory manager.
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"

namespace {

constexpr LONG kLargeDesktop = 2048;

uint32_t PlacementsFor(const CPdev* pdev, DWORD caps, bool isPlainTexture) {
  // For tests of the memory manager: each kind in turns.
  static constinit uint32_t turn = 0;
  if (isPlainTexture && SettingValue(pdev, Setting::SwapTexturesVidMemOptions))
    return turn++ & 1 ? kSurfaceLocal : kSurfaceNonLocal;
  if (isPlainTexture && SettingValue(pdev, Setting::ForceAGPTextures)) return kSurfaceNonLocal;
  switch (caps & (DDSCAPS_LOCALVIDMEM | DDSCAPS_NONLOCALVIDMEM)) {
    case DDSCAPS_NONLOCALVIDMEM: return kSurfaceNonLocal;
    case DDSCAPS_LOCALVIDMEM: return kSurfaceLocal;
    default: return kSurfaceLocal | kSurfaceNonLocal;
  }
}

// Some applications take the pitch of a film's picture for its width.
bool HasPitchOfWidth(const CPdev* pdev, const CSurfaceRequest& request, Setting setting) {
  return request.format->id == Format::YUY2 && request.width != NextPow2Min32(request.width) &&
         SettingValue(pdev, setting);
}

// Overlay units scan these films' own memory.
bool IsShownAsItIs(const CPdev* pdev, const DDSURFACEDESC& description, const CSurfaceRequest& request) {
  const C2dRenderContext& shown = pdev->transform;
  const bool isTurned = shown.active && shown.flags & (kTransformAskRotation | kTransformMirrored);
  if (isTurned || !IsShownAsItLies(*request.format)) return false;
  const DWORD caps = description.ddsCaps.dwCaps;
  if (caps & DDSCAPS_LIVEVIDEO && !(caps & DDSCAPS_COMPLEX)) return true;
  const CSurface* desktop = pdev->aggregate->primarySurface;
  const uint32_t format = request.format->id;
  return desktop && request.width == desktop->width && request.height == desktop->height &&
         (format == Format::A8R8G8B8 || format == Format::X8R8G8B8);
}

// 8 bits whose masks say otherwise: the pixels are somebody's own data, one behind the other.
bool IsRawBytes(const DDPIXELFORMAT& format, const CFormatDesc& known) {
  return known.bitsPerPixel == 8 && format.dwRBitMask == 0xFF0000 && format.dwGBitMask == 0xFF00 &&
         format.dwBBitMask == 0xFF && format.dwRGBAlphaBitMask == 0x88000000;
}

}  // namespace

void DdFillSurfaceRequest(CPdev* pdev, const DD_SURFACE_LOCAL& local, const DDSURFACEDESC& description,
                          CSurfaceRequest* request) {
  constexpr uint32_t kNoNonLocalColumns = 1u << kColumnDepth | 1u << kColumnTarget | 1u << kColumnFlip;
  constexpr uint32_t kNoTiles = 1u << 1;  // of DebugPatches
  const DWORD caps = local.ddsCaps.dwCaps, asked = description.ddsCaps.dwCaps;
  const DWORD caps2 = local.lpSurfMore ? local.lpSurfMore->ddsCapsEx.dwCaps2 : 0;
  const CFormatDesc& format = *request->format;
  const bool isDepth = format.formatClass == kFormatDepth, isTexture = asked & DDSCAPS_TEXTURE;
  const bool isTarget = caps & DDSCAPS_3DDEVICE && !isDepth;

  // The others can only lie in local memory.
  const bool isPlainTexture = isTexture && !isDepth && !(caps & (DDSCAPS_FLIP | DDSCAPS_3DDEVICE));
  request->flags |= PlacementsFor(pdev, caps, isPlainTexture);
  request->column = kColumnPlain;
  const bool flips = caps & DDSCAPS_FLIP;
  if (caps & DDSCAPS_OVERLAY) {
    request->column = IsShownAsItIs(pdev, description, *request) ? kColumnLiveOverlay : kColumnOverlay;
    request->flags &= ~kSurfaceNonLocal;
    if (HasPitchOfWidth(pdev, *request, Setting::OverlayYUY2ForcePitchEqualToWidth))
      request->flags |= kSurfacePackedImage;
  } else if (isDepth) {
    request->column = kColumnDepth;
  } else if (isTexture) {
    request->column = kColumnTexture;
    if (HasPitchOfWidth(pdev, *request, Setting::TextureYUY2ForcePitchEqualToWidth))
      request->flags |= kSurfacePackedImage;
    if (caps2 & DDSCAPS2_HINTDYNAMIC) {
      if (SettingValue(pdev, Setting::DdLockFlags) & 1u << 2) request->usageWord |= kUseLinearLocks;
      if (SettingValue(pdev, Setting::MmFlags) & 1u << 3) request->usageWord |= kUseDynamic;
    }
  } else if (!flips && HasPitchOfWidth(pdev, *request, Setting::OffscreenPlainYUY2ForcePitchEqualToWidth)) {
    request->flags |= kSurfacePackedImage;
  }
  // The screen may show it, also when it is a texture.
  if (flips && !isDepth && !(caps & DDSCAPS_OVERLAY)) request->column = kColumnFlip;

  if (isTarget) {
    request->column = kColumnTarget;
    if (caps2 & DDSCAPS2_NOTUSERLOCKABLE) request->usageWord |= kUseUnlocked;
  } else if (request->column == kColumnTexture && SettingValue(pdev, Setting::UseTextiled) &&
             !(SettingValue(pdev, Setting::DebugPatches) & kNoTiles) && format.bitsPerPixel != 32 &&
             format.formatClass != kFormatYuv) {
    request->usageWord &= ~kUseLinearLocks;
    request->column = kColumnTiledTexture;
  }
  if (1u << request->column & kNoNonLocalColumns) request->flags &= ~kSurfaceNonLocal;
  if (IsRawBytes(local.lpGbl->ddpfSurface, format)) request->flags |= kSurfaceAsBuffer;

  if (asked & DDSCAPS_VIDEOPORT) {
    constexpr uint32_t kLeastPicture = 50;  // lines; fewer hold what comes before a picture
    request->column = kColumnVideoPort;
    request->flags &= ~kSurfaceNonLocal;
    if (!(caps & DDSCAPS_OVERLAY) && request->height < kLeastPicture) request->flags |= kSurfaceAsBuffer;
  }

  // Large images side by side fill the desktop's memory.
  const bool isDoubled = pdev->transform.active && pdev->transform.flags & kTransformDoubled;
  const bool areLarge = pdev->width > kLargeDesktop && request->width > uint32_t{kLargeDesktop};
  if (request->column == kColumnPlain && (areLarge || isDoubled)) request->column = kColumnSecondFirst;
}
