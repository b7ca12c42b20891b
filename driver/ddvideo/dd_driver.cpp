/*
 * Builds the blocks of capabilities and callbacks that DirectDraw and Direct3D read about a
 * device, and keeps them in one CDdDriver per CPdev. DdDriverModuleInit allocates it and runs
 * DdDriverBuild, which fills the fixed blocks from the settings, the chip and the colour depth.
 * Heaps, FOURCC codes and the primary surface are worked out separately in the DdFill functions at
 * the end, as they depend on the current mode or on whether the caller has a list to fill.
 * Optional features are announced as a group of flags, limits and pointers, so a change to one
 * feature usually touches several fields.
 */
#include "driver/core/chip_revision.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_driver.h"

#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/dd_capabilities.h"
#include "driver/ddvideo/driver_info.h"
#include "driver/draw2d/device2d.h"
#include "platform/board.h"

// Blocks of the interface leave most of their members empty.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

uint32_t EngineBuffers(const CPdev* pdev) {
  // Both bits have to be set, hence the comparison with the whole mask instead of a test for
  // nonzero. They only matter when the adapter does not allow non-local memory; otherwise the
  // setting alone decides.
  constexpr uint32_t kReadableBus = kCapManyChunks | kCapBusPages;
  if (SettingValue(pdev, Setting::BmDebugFlags) & 1u << 2) return 0;
  if (!NonLocalMemoryAllowed(pdev->adapter) && (pdev->shared->capabilities & kReadableBus) != kReadableBus) return 0;
  // The setting is cut down to the two known kinds, so a caller can treat any nonzero result as a
  // sign that engine buffers are in use.
  return SettingValue(pdev, Setting::VertexBuffers) & (kVertexBuffers | kIndexBuffers);
}

namespace {

// Words without "Overlay" or "NonLocal" in their names and without 3d are announced
// unconditionally; the others are added in DdFillCallbacks when the device has the feature. A flag
// put into the wrong group would promise something on devices that lack it.
constexpr DWORD kCaps = DDCAPS_BLT | DDCAPS_BLTFOURCC | DDCAPS_BLTSTRETCH | DDCAPS_READSCANLINE | DDCAPS_COLORKEY |
                        DDCAPS_COLORKEYHWASSIST | DDCAPS_BLTCOLORFILL | DDCAPS_BLTDEPTHFILL | DDCAPS_CANBLTSYSMEM;
constexpr DWORD kOverlayCaps = DDCAPS_OVERLAY | DDCAPS_OVERLAYCANTCLIP | DDCAPS_OVERLAYFOURCC | DDCAPS_OVERLAYSTRETCH;
constexpr DWORD kCaps2 = DDCAPS2_NOPAGELOCKREQUIRED | DDCAPS2_WIDESURFACES | DDCAPS2_COPYFOURCC | DDCAPS2_PRIMARYGAMMA |
                         DDCAPS2_FLIPINTERVAL | DDCAPS2_FLIPNOVSYNC;
constexpr DWORD kOverlayCaps2 = DDCAPS2_CANBOBINTERLEAVED | DDCAPS2_CANBOBNONINTERLEAVED | DDCAPS2_COLORCONTROLOVERLAY |
                                DDCAPS2_CANFLIPODDEVEN | DDCAPS2_CANBOBHARDWARE;
constexpr DWORD kNonLocalCaps2 = DDCAPS2_NONLOCALVIDMEM | DDCAPS2_NONLOCALVIDMEMCAPS;
constexpr DWORD kOverlayKeyCaps = DDCKEYCAPS_DESTOVERLAY | DDCKEYCAPS_DESTOVERLAYONEACTIVE | DDCKEYCAPS_DESTOVERLAYYUV |
                                  DDCKEYCAPS_SRCOVERLAY | DDCKEYCAPS_SRCOVERLAYONEACTIVE | DDCKEYCAPS_SRCOVERLAYYUV |
                                  DDCKEYCAPS_NOCOSTOVERLAY;
constexpr DWORD kEffectCaps = DDFXCAPS_BLTSHRINKX | DDFXCAPS_BLTSHRINKY | DDFXCAPS_BLTSTRETCHX | DDFXCAPS_BLTSTRETCHY;
constexpr DWORD kOverlayEffectCaps =
    DDFXCAPS_OVERLAYALPHA | DDFXCAPS_OVERLAYARITHSTRETCHY | DDFXCAPS_OVERLAYARITHSTRETCHYN | DDFXCAPS_OVERLAYSHRINKX |
    DDFXCAPS_OVERLAYSHRINKXN | DDFXCAPS_OVERLAYSHRINKY | DDFXCAPS_OVERLAYSHRINKYN | DDFXCAPS_OVERLAYSTRETCHX |
    DDFXCAPS_OVERLAYSTRETCHXN | DDFXCAPS_OVERLAYSTRETCHY | DDFXCAPS_OVERLAYSTRETCHYN | DDFXCAPS_OVERLAYMIRRORLEFTRIGHT |
    DDFXCAPS_OVERLAYMIRRORUPDOWN;
constexpr DWORD kSurfaceCaps = DDSCAPS_COMPLEX | DDSCAPS_FLIP | DDSCAPS_OFFSCREENPLAIN | DDSCAPS_PRIMARYSURFACE;
constexpr DWORD k3dSurfaceCaps = DDSCAPS_TEXTURE | DDSCAPS_3DDEVICE | DDSCAPS_ZBUFFER | DDSCAPS_MIPMAP;
constexpr DWORD kNonLocalSurfaceCaps = DDSCAPS_LOCALVIDMEM | DDSCAPS_NONLOCALVIDMEM;
constexpr DWORD kSystemBlitCaps = DDCAPS_BLT | DDCAPS_CANBLTSYSMEM;
// Each flag here and in the next word vouches for one function pointer in DdFillCallbacks. The
// runtime looks at the flag before it uses the member, so flag and pointer have to be added or
// removed together.
constexpr DWORD kCallbackFlags = DDHAL_CB32_CREATESURFACE | DDHAL_CB32_WAITFORVERTICALBLANK |
                                 DDHAL_CB32_CANCREATESURFACE | DDHAL_CB32_GETSCANLINE | DDHAL_CB32_MAPMEMORY;
constexpr DWORD kSurfaceCallbackFlags = DDHAL_SURFCB32_DESTROYSURFACE | DDHAL_SURFCB32_FLIP | DDHAL_SURFCB32_LOCK |
                                        DDHAL_SURFCB32_UNLOCK | DDHAL_SURFCB32_BLT | DDHAL_SURFCB32_SETCOLORKEY |
                                        DDHAL_SURFCB32_GETBLTSTATUS | DDHAL_SURFCB32_GETFLIPSTATUS |
                                        DDHAL_SURFCB32_UPDATEOVERLAY | DDHAL_SURFCB32_SETOVERLAYPOSITION;
// These checks pin the exact words that are announced. Adding or dropping a flag stops the build
// until the number here is changed too, so an accidental change of capabilities can't slip
// through.
static_assert(kCaps == 0x95420340 && kOverlayCaps == 0x7800 && kCaps2 == 0x629800 && kOverlayCaps2 == 0x6070);
static_assert(kNonLocalCaps2 == 0x600 && kOverlayKeyCaps == 0x72190);
static_assert(kEffectCaps == 0x15400 && kOverlayEffectCaps == 0x1FFC000C && kSurfaceCaps == 0x258);
static_assert(k3dSurfaceCaps == 0x423000 && kNonLocalSurfaceCaps == 0x30000000 && kSystemBlitCaps == 0x80000040);
static_assert(kCallbackFlags == 0x800000B2 && kSurfaceCallbackFlags == 0xF7B);

constexpr DWORD kSurfaceAlignment = 1024;

// Bit n of word n / 32 stands for ROP3 n: only plain copies.
void AllowOnlyCopies(DWORD (&rops)[8]) { rops[0xCC / 32] = 1u << 0xCC % 32; }

// Runs before the Direct3D and video parts of DdDriverBuild. The questions about overlays, 3D,
// non-local textures and buffers are asked once at the top, so that all fields of a feature follow
// the same answer.
void DdFillCallbacks(CDdDriver* driver) {
  driver->callbacks = {.dwSize = sizeof(DD_CALLBACKS),
                       .dwFlags = kCallbackFlags,
                       .CreateSurface = DdCreateSurface,
                       .WaitForVerticalBlank = DdWaitForVerticalBlank,
                       .CanCreateSurface = DdCanCreateSurface,
                       .GetScanLine = DdGetScanLine,
                       .MapMemory = DdMapMemory};
  driver->surfaceCallbacks = {.dwSize = sizeof(DD_SURFACECALLBACKS),
                              .dwFlags = kSurfaceCallbackFlags,
                              .DestroySurface = DdDestroySurface,
                              .Flip = DdFlip,
                              .Lock = DdLock,
                              .Unlock = DdUnlock,
                              .Blt = DdBlt,
                              .SetColorKey = DdSetColorKey,
                              .GetBltStatus = DdGetBltStatus,
                              .GetFlipStatus = DdGetFlipStatus,
                              .UpdateOverlay = DdUpdateOverlay,
                              .SetOverlayPosition = DdSetOverlayPosition};
  // Only the size is set: with no flags, no palette function is claimed.
  driver->paletteCallbacks.dwSize = sizeof(DD_PALETTECALLBACKS);

  CPdev* pdev = driver->pdev;
  const bool hasOverlay = HasOverlays(pdev);
  const bool has3d = SettingValue(pdev, Setting::D3DEnable) == 1;
  const bool hasNonLocal = HasNonLocalTextures(pdev);
  const uint32_t buffers = EngineBuffers(pdev);

  DD_HALINFO& info = driver->halInfo;
  info.dwSize = sizeof info;
  info.dwFlags = DDHALINFO_GETDRIVERINFOSET | WordWhen(has3d, DDHALINFO_GETDRIVERINFO2);
  info.GetDriverInfo = DdGetDriverInfo;

  VIDEOMEMORYINFO& memory = info.vmiData;
  memory.ddpfDisplay = {.dwSize = sizeof(DDPIXELFORMAT),
                        .dwFlags = DDPF_RGB | WordWhen(pdev->bitsPerPixel == 8, DDPF_PALETTEINDEXED8),
                        .dwFourCC = 0,
                        .dwRGBBitCount = pdev->bitsPerPixel,
                        .dwRBitMask = pdev->redMask,
                        .dwGBitMask = pdev->greenMask,
                        .dwBBitMask = pdev->blueMask,
                        .dwRGBAlphaBitMask = 0};
  memory.dwOffscreenAlign = memory.dwOverlayAlign = memory.dwTextureAlign = memory.dwZBufferAlign =
      memory.dwAlphaAlign = kSurfaceAlignment;

  // Words are assigned first and only then extended for the video port below, so bits of an
  // earlier build don't survive in them.
  DDNTCORECAPS& caps = info.ddCaps;
  caps.dwSize = sizeof caps;
  caps.dwCaps = kCaps | WordWhen(hasOverlay, kOverlayCaps) | WordWhen(has3d, DDCAPS_3D);
  caps.dwCaps2 = kCaps2 | WordWhen(hasOverlay, kOverlayCaps2) | WordWhen(hasNonLocal, kNonLocalCaps2) |
                 WordWhen(has3d, DDCAPS2_DYNAMICTEXTURES);
  caps.dwCKeyCaps = DDCKEYCAPS_SRCBLT | WordWhen(hasOverlay, kOverlayKeyCaps);
  caps.dwFXCaps = kEffectCaps | WordWhen(hasOverlay, kOverlayEffectCaps);
  caps.dwFXAlphaCaps = WordWhen(hasOverlay, DDFXALPHACAPS_OVERLAYALPHAPIXELS);
  caps.dwAlphaOverlayConstBitDepths = caps.dwAlphaOverlayPixelBitDepths = WordWhen(hasOverlay, DDBD_1 | DDBD_8);
  caps.dwZBufferBitDepths = WordWhen(has3d, DDBD_16 | DDBD_32);
  caps.dwVidMemTotal = VidMemLocalTotal(pdev->vidMem->layout, pdev->headIndex);
  // These chips get no heap from DdFillAgpHeap, so their non-local memory is counted in the total
  // here instead.
  if (IsLatestChip(pdev->chipWord)) {
    caps.dwVidMemTotal += VidMemNonLocalTotal(pdev->vidMem->layout, pdev->headIndex);
  }
  caps.dwMaxVisibleOverlays = hasOverlay;
  // Stretch factors are in thousandths: 31 permits shrinking to about 0.031 of the size, and
  // 2048000 permits enlarging 2048 times. Without overlays both stay 0.
  caps.dwMinOverlayStretch = WordWhen(hasOverlay, 31);
  caps.dwMaxOverlayStretch = WordWhen(hasOverlay, 2048000);
  // ROP3 0xCC is 204, which lands in word 204 / 32 = 6 at bit 204 % 32 = 12, so rops[6] becomes
  // 0x1000 and the other words stay zero.
  AllowOnlyCopies(caps.dwRops);
  caps.ddsCaps.dwCaps = kSurfaceCaps | WordWhen(hasOverlay, DDSCAPS_OVERLAY) | WordWhen(has3d, k3dSurfaceCaps) |
                        WordWhen(hasNonLocal, kNonLocalSurfaceCaps) | WordWhen(buffers, DDSCAPS_EXECUTEBUFFER);
  caps.dwSVBCaps = kSystemBlitCaps;
  caps.dwSVBCaps2 = DDCAPS2_NOPAGELOCKREQUIRED;
  AllowOnlyCopies(caps.dwSVBRops);
  if (IsOn(pdev, Setting::VPEEnable)) {
    caps.dwCaps2 |= DDCAPS2_VIDEOPORT;
    caps.ddsCaps.dwCaps |= DDSCAPS_VIDEOPORT;
    caps.dwMaxVideoPorts = 1;
  }

  if (has3d) {
    info.lpD3DGlobalDriverData = &driver->d3dDriverData;
    info.lpD3DHALCallbacks = &driver->d3dCallbacks;
  }
  // Goes with DDSCAPS_EXECUTEBUFFER above: the surface capability and the callbacks that create
  // such buffers depend on the same value.
  if (buffers) info.lpD3DBufCallbacks = &driver->d3dBufferCallbacks;

  if (hasNonLocal) {
    // The setting governs only the blits from non-local to video memory. The second word is filled
    // either way, since the memory itself is still usable.
    driver->nonLocalVidMemCaps.dwNLVBCaps =
        WordWhen(SettingValue(pdev, Setting::NonLocalToVideoBlit) == 1, kSystemBlitCaps);
    driver->nonLocalVidMemCaps.dwNLVBCaps2 = kNonLocalCaps2;
  }
  driver->moreSurfaceCaps.ddsCapsMore.dwCaps2 = DDSCAPS2_CUBEMAP;
}

}  // namespace

// Failed allocations don't stop construction. A count is raised only once its array exists, so
// with a count of 0 nobody walks a null array.
CDdDriver::CDdDriver(CPdev* device) : pdev(device) {
  textureFormats = static_cast<DDSURFACEDESC*>(DevAlloc(kTextureFormatCount * sizeof(DDSURFACEDESC)));
  if (textureFormats) textureFormatCount = kTextureFormatCount;
  formats = static_cast<DDPIXELFORMAT*>(DevAlloc(D3dFormatCount(device) * sizeof(DDPIXELFORMAT)));
  if (formats) formatCount = D3dFormatCount(device);
}

CDdDriver::~CDdDriver() {
  DevFree(textureFormats);
  DevFree(formats);
}

uint32_t DdDriverBuild(CDdDriver* driver) {
  DdFillCallbacks(driver);
  DdFillD3d(driver);
  DdFillVideo(driver);
  // The value of the setting itself goes back to the caller, not a success code;
  // DdDriverModuleInit ignores it.
  return SettingValue(driver->pdev, Setting::VPEEnable);
}

BOOL DdDriverModuleInit(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  pdev->ddDriver = new CDdDriver(pdev);
  if (!pdev->ddDriver) return FALSE;
  DdDriverBuild(pdev->ddDriver);
  return TRUE;
}

void DdDriverModuleCleanup(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  delete pdev->ddDriver;
  // Cleared so that the device doesn't keep a pointer to the deleted object.
  pdev->ddDriver = nullptr;
}

// ---- What the runtime asks anew each time ---------------------------------------------------------------------------

namespace {

// The count grows even without a list, which lets one loop serve both the call that asks for the
// size and the call that fetches the codes.
void FourCCListAppend(DWORD* count, DWORD* codes, DWORD code) {
  if (codes) codes[*count] = code;
  ++*count;
}

// In MB. DirectDraw's heap lies in memory of the machine, and takes half of what there is beyond 64 MB.
int32_t AgpHeapSize(const CPdev* pdev) {
  constexpr uint32_t kFirstLargeBoard = 0x501;
  const MiniportShared* shared = pdev->shared;
  const auto option = static_cast<int32_t>(SettingValue(pdev, Setting::AGPSize));
  // Any value but -1 is taken as it stands, past all the limits below. Zero or a negative one
  // makes DdFillAgpHeap report no heap.
  if (option != -1) return option;
  const auto localSize = static_cast<int32_t>(shared->heapLocalBytes >> 20);
  int32_t size = shared->boardLevel < kFirstLargeBoard ? 16 : 128;
  if (shared->boardLevel == 0x500) size = localSize < 128 ? 16 : 32;
  // Two 32-bit halves form the byte count, which is then turned into MB. The widening has to come
  // before the shift, or the upper half would be lost.
  const uint64_t machine = (uint64_t{shared->systemMemorySize[1]} << 32 | shared->systemMemorySize[0]) >> 20;
  // Small machines are handled first because the subtraction in the other branch is unsigned and
  // would wrap below 64. Half of the rest is only an upper limit: with 256 MB it is 96, which cuts
  // 128 down to 96 but leaves 16 alone.
  if (machine <= 64) {
    size = 16;
  } else if (const uint64_t half = (machine - 64) / 2; half < static_cast<uint64_t>(size)) {
    size = static_cast<int32_t>(half);
  }
  // The heap stays at least 12 MB smaller than local memory. With 12 MB or less of that, the
  // result is zero or negative, which the caller takes as no heap.
  return size < localSize - 12 ? size : localSize - 12;
}

}  // namespace

void DdFillFourCCs(CDdDriver*, DWORD* count, DWORD* codes) {
  *count = 0;
  for (DWORD code : {FourCC("YUY2"), FourCC("UYVY"), FourCC("YV12"), FourCC("NV12")})
    FourCCListAppend(count, codes, code);
}

// Reports at most one heap, and only for head 0. The count is set before any early return, so the
// caller can rely on it in every case.
void DdFillAgpHeap(CDdDriver* driver, DWORD* count, VIDEOMEMORY* heaps) {
  constexpr DWORD kNotInHeap = DDSCAPS_BACKBUFFER | DDSCAPS_FRONTBUFFER | DDSCAPS_OVERLAY;
  static_assert(kNotInHeap == 0xA4);
  CPdev* pdev = driver->pdev;
  *count = 0;
  if (!(pdev->shared->capabilities & kCapNonLocalHeap) || pdev->headIndex != 0 || IsLatestChip(pdev->chipWord)) return;
  const int32_t size = AgpHeapSize(pdev);
  if (size <= 0) return;
  pdev->aggregate->nonLocalHeapIndex = 0;
  *count = 1;
  // The first call wants only the count; the second brings the array.
  if (!heaps) return;
  *heaps = {.dwFlags = VIDMEM_ISLINEAR | VIDMEM_ISNONLOCAL | VIDMEM_ISWC,
            .fpStart = 0,
            .fpEnd = (static_cast<uint32_t>(size) << 20) - 1,
            .ddsCaps = kNotInHeap,
            .ddsCapsAlt = kNotInHeap,
            .lpHeap = nullptr};
  // The address inside the caller's array is kept, not a copy, so the array has to outlive the use
  // of this pointer.
  pdev->aggregate->nonLocalHeap = heaps;
}

void DdFillPrimaryMemoryInfo(CDdDriver* driver) {
  CPdev* pdev = driver->pdev;
  CDevSurface& primary = pdev->draw2d->primary;
  // A doubled picture is shown at twice its size, so a width of 1600 is reported as 800. The pitch
  // is that of the real surface and isn't halved.
  const uint32_t shift =
      pdev->transform.active && pdev->transform.flags & kTransformDoubled ? 1 : 0;  // the mode is the picture's
  VIDEOMEMORYINFO& memory = driver->halInfo.vmiData;
  memory.fpPrimary = 0;
  memory.dwDisplayWidth = pdev->width >> shift;
  memory.dwDisplayHeight = pdev->height >> shift;
  memory.lDisplayPitch = SurfacePitch(primary.layout);
  // Mapped just to learn the address; the mapping is given back only if there was one.
  memory.pvPrimary = SurfaceGetAddress(&primary, nullptr, 1, 0);
  if (memory.pvPrimary) DevSurfaceUnmap(&primary);
}
