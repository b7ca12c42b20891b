/*
 * Creates and destroys the device object for GDI and tells GDI what the device can do.
 * DrvEnablePDEV settles the mode with the miniport, constructs a CPdev and fills GDI's two
 * structures. The constructor attaches to the shared blocks, joins the adapter's ring of devices
 * and runs the module table's init functions. It reports success through ok, and the destructor
 * undoes just as much as attached and rowsDone say was reached. Ring and table are worked on under
 * the device lock.
 */
#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/core/pdev.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/core/shared_blocks.h"
#include "driver/d3d/client/windows.h"
#include "driver/device/module_table.h"
#include "driver/display/mode_list.h"
#include "driver/display/palette.h"
#include "driver/draw2d/damage_notifier.h"
#include "driver/draw2d/dev_surface.h"
#include "driver/escape/utility_service.h"

namespace {

// GDIINFO and DEVINFO as far as they are the same for every mode.

constexpr ULONG DT_RASDISPLAY = 1, TC_RA_ABLE = 0x2000;
constexpr ULONG PRIMARY_ORDER_CBA = 4, HT_PATSIZE_4x4_M = 3, HT_FLAG_ADDITIVE_PRIMS = 4;
constexpr ULONG HT_FORMAT_8BPP = 4, HT_FORMAT_16BPP = 5, HT_FORMAT_32BPP = 7;

constexpr GDIINFO kGdiInfo = [] {
  GDIINFO info = {};
  info.ulVersion = 0x4000;
  info.ulTechnology = DT_RASDISPLAY;
  info.ulNumColors = 0xFFFFFFFF;
  info.flTextCaps = TC_RA_ABLE;
  info.ulAspectX = info.ulAspectY = 36;
  // The diagonal of the aspect above: 36 times the square root of 2 is about 50.9, so 51.
  info.ulAspectXY = 51;
  info.xStyleStep = info.yStyleStep = 1;
  info.denStyleStep = 3;
  info.ciDevice.Red = {6700, 3300, 0};
  info.ciDevice.Green = {2100, 7100, 0};
  info.ciDevice.Blue = {1400, 800, 0};
  info.ciDevice.Cyan = {1750, 3950, 0};
  info.ciDevice.Magenta = {4050, 2050, 0};
  info.ciDevice.Yellow = {4400, 5200, 0};
  // In units of 1/10000, as are the colours above: white lies at x 0.3127, y 0.3290, and the gamma
  // of 20000 below means 2.0.
  info.ciDevice.AlignmentWhite = {3127, 3290, 0};
  info.ciDevice.RedGamma = info.ciDevice.GreenGamma = info.ciDevice.BlueGamma = 20000;
  info.ulPrimaryOrder = PRIMARY_ORDER_CBA;
  info.ulHTPatternSize = HT_PATSIZE_4x4_M;
  info.flHTFlags = HT_FLAG_ADDITIVE_PRIMS;
  return info;
}();

constexpr BYTE CLIP_STROKE_PRECIS = 2, PROOF_QUALITY = 2, FIXED_PITCH = 1, VARIABLE_PITCH = 2;

constexpr LOGFONTW Font(LONG height, LONG width, LONG weight, BYTE clip, BYTE quality, BYTE pitch,
                        const char16_t* face) {
  LOGFONTW font = {height, width, 0, 0, weight, 0, 0, 0, 0, 0, clip, quality, pitch, {}};
  // The terminator isn't copied; the zeros of the initializer supply it. A name too long for the
  // array fails to compile, since the fonts are built in a constant expression.
  for (int i = 0; face[i]; ++i) font.lfFaceName[i] = face[i];
  return font;
}

constexpr DEVINFO kDevInfo = [] {
  DEVINFO info = {};
  info.flGraphicsCaps = GCAPS_OPAQUERECT | GCAPS_MONO_DITHER | GCAPS_DIRECTDRAW | GCAPS_PANNING;
  info.lfDefaultFont = Font(16, 7, 700, 0, 0, VARIABLE_PITCH, u"System");
  info.lfAnsiVarFont = Font(12, 9, 400, CLIP_STROKE_PRECIS, PROOF_QUALITY, VARIABLE_PITCH, u"MS Sans Serif");
  info.lfAnsiFixFont = Font(12, 9, 400, CLIP_STROKE_PRECIS, PROOF_QUALITY, FIXED_PITCH, u"Courier");
  info.cxDither = info.cyDither = 8;
  info.flGraphicsCaps2 = GCAPS2_ALPHACURSOR | GCAPS2_SYNCTIMER | GCAPS2_ICD_MULTIMON;
  return info;
}();
// Stops the build if a change to the lists or to a flag's value alters what every mode starts
// from.
static_assert(kDevInfo.flGraphicsCaps == 0x14500 && kDevInfo.flGraphicsCaps2 == 0x1A0);

void PdevFillGdiInfo(const CPdev* pdev, const DEVMODEW& mode, const VIDEO_MODE_INFORMATION& info, GDIINFO* gdi,
                     DEVINFO* dev) {
  *gdi = kGdiInfo;
  *dev = kDevInfo;

  dev->hpalDefault = pdev->palette->handle;
  gdi->ulHorzRes = gdi->ulPanningHorzRes = info.VisScreenWidth;
  gdi->ulVertRes = gdi->ulPanningVertRes = info.VisScreenHeight;
  gdi->cBitsPixel = info.BitsPerPlane;
  gdi->cPlanes = info.NumberOfPlanes;
  gdi->ulVRefresh = info.Frequency;
  gdi->ulHorzSize = info.XMillimeter;
  gdi->ulVertSize = info.YMillimeter;
  gdi->ulDACRed = info.NumberRedBits;
  gdi->ulDACGreen = info.NumberGreenBits;
  gdi->ulDACBlue = info.NumberBlueBits;
  gdi->ulLogPixelsX = gdi->ulLogPixelsY = mode.dmLogPixels;

  switch (mode.dmBitsPerPel) {
    case 8: {
      uint32_t fixedColours = SettingValue(pdev, HeadSetting::GreyPalette);
      // With 0 GDI manages the palette and counts 20 colours, its reserved ones. With 1 or 2 the
      // palette is fixed and all 256 count. Another value, such as 3, allows a gamma ramp but is
      // otherwise treated like 0.
      if (fixedColours != 0) dev->flGraphicsCaps2 |= GCAPS2_CHANGEGAMMARAMP;
      if (fixedColours == 1 || fixedColours == 2) {
        dev->flGraphicsCaps &= ~(GCAPS_PALMANAGED | GCAPS_COLOR_DITHER);
        gdi->ulDACRed = gdi->ulDACGreen = gdi->ulDACBlue = 0;
        gdi->ulNumColors = 256;
      } else {
        dev->flGraphicsCaps |= GCAPS_PALMANAGED | GCAPS_COLOR_DITHER;
        gdi->ulNumColors = 20;
      }
      gdi->ulNumPalReg = 256;
      gdi->ulHTOutputFormat = HT_FORMAT_8BPP;
      dev->iDitherFormat = BMF_8BPP;
      break;
    }
    case 16:
      gdi->ulHTOutputFormat = HT_FORMAT_16BPP;
      dev->iDitherFormat = BMF_16BPP;
      dev->flGraphicsCaps |= GCAPS_GRAY16;
      dev->flGraphicsCaps2 |= GCAPS2_CHANGEGAMMARAMP;
      break;
    case 32:
      gdi->ulHTOutputFormat = HT_FORMAT_32BPP;
      dev->iDitherFormat = BMF_32BPP;
      dev->flGraphicsCaps |= GCAPS_GRAY16;
      dev->flGraphicsCaps2 |= GCAPS2_CHANGEGAMMARAMP;
      break;
  }
}

// The adapter's ring.

void JoinRing(CPdev* pdev) {
  CPdev*& first = pdev->adapter->firstPdev;
  // A first device is linked to itself, and the lines below leave it so. Otherwise the new one
  // goes in before the first, at the end: with A and B in the ring, C gets B as previous and A as
  // next.
  if (!first) first = pdev->previous = pdev->next = pdev;
  pdev->next = first;
  pdev->previous = first->previous;
  pdev->previous->next = pdev->next->previous = pdev;
}

void LeaveRing(CPdev* pdev) {
  // The entry moves to the previous device even if another one leaves: with A, B, C and A first,
  // removing C makes B first. A device alone in the ring leaves null.
  pdev->adapter->firstPdev = pdev->previous == pdev ? nullptr : pdev->previous;
  pdev->previous->next = pdev->next;
  pdev->next->previous = pdev->previous;
  pdev->previous = pdev->next = nullptr;
}

BOOL SetDepth(CPdev* pdev, uint32_t bitsPerPixel) {
  pdev->bitsPerPixel = bitsPerPixel;
  pdev->bytesPerPixel = bitsPerPixel / 8;
  switch (bitsPerPixel) {
    case 8:
      pdev->bitmapFormat = BMF_8BPP;
      pdev->layoutCode = 0x10;
      pdev->surfaceCode = kIndexCode;
      return TRUE;
    case 16:
      pdev->bitmapFormat = BMF_16BPP;
      pdev->layoutCode = 0x20;
      pdev->surfaceCode = k565Code;
      return TRUE;
    case 32:
      pdev->bitmapFormat = BMF_32BPP;
      pdev->layoutCode = 0x30;
      // Ten bits of red starting at bit 20 mark the deep format. The constructor therefore has to
      // store redMask before it calls SetDepth.
      pdev->surfaceCode = pdev->redMask == 0x3FF00000 ? kDeepCode : k888Code;
      return TRUE;
    default: return FALSE;
  }
}

}  // namespace

CPdev::CPdev(HANDLE miniport, HDEV hdev, const DEVMODEW& mode, const VIDEO_MODE_INFORMATION& info, BOOL* ok)
    : miniport(miniport), hdev(hdev) {
  *ok = FALSE;
  if (!PdevQueryHead(this) || !MiniportAttachShared(this)) return;
  // From here on the destructor has work to do. JoinRing follows with no return in between, so an
  // attached device is in the ring when LeaveRing runs.
  attached = 1;

  CDevLockGuard lock(adapter);  // rows use the board's scratch arena
  shared->multiprocessor = QueryMultiprocessor();
  JoinRing(this);

  width = static_cast<int32_t>(mode.dmPelsWidth);
  height = static_cast<int32_t>(mode.dmPelsHeight);
  refresh = mode.dmDisplayFrequency;
  modeIndex = info.ModeIndex;
  redMask = info.RedMask;
  greenMask = info.GreenMask;
  blueMask = info.BlueMask;
  modeFlags = info.DriverSpecificAttributeFlags;
  if (!SetDepth(this, mode.dmBitsPerPel) || !PdevLoadChipFlags(this)) return;

  while (rowsDone < kModuleRows) {
    // A failing row isn't counted, so its cleanup isn't called; it has to undo its own work.
    if (!PdevModuleTable[rowsDone].init(this)) return;
    ++rowsDone;
  }
  *ok = TRUE;
}

CPdev::~CPdev() {
  if (!attached) return;
  {
    // With the head's last device the windows go that programs draw in.
    const CWindowsGuard windows;
    CDevLockGuard lock(adapter);
    DamageNotifiersDelete(this);
    UtilitiesLeave(this);
    LeaveRing(this);
    while (rowsDone > 0) PdevModuleTable[--rowsDone].cleanup(this);
  }
  // Stands outside the block so that the device lock, taken through the adapter, is released
  // before the detach.
  MiniportDetachShared(this);
}

DHPDEV DDICALL DrvEnablePDEV(DEVMODEW* pdm, WCHAR*, ULONG, HSURF*, ULONG cjCaps, GDIINFO* pdevcaps, ULONG cjDevInfo,
                             DEVINFO* pdi, HDEV hdev, WCHAR*, HANDLE hDriver) {
  // PdevFillGdiInfo writes both structures whole, so smaller buffers are refused before anything
  // is created.
  if (cjCaps < sizeof(GDIINFO) || cjDevInfo < sizeof(DEVINFO)) return nullptr;

  // The miniport may run another mode; the graphics engine goes on seeing the one that it asked for.
  DEVMODEW mode = *pdm;
  ModeOverrideBlock other = {mode.dmPelsWidth, mode.dmPelsHeight, mode.dmBitsPerPel, 0};
  BOOL substituted = MiniportModeOverride(hDriver, &other);
  if (substituted) {
    mode.dmPelsWidth = other.width;
    mode.dmPelsHeight = other.height;
    mode.dmDisplayFrequency = other.refresh;
  }

  VIDEO_MODE_INFORMATION info;
  if (!ModePick(hDriver, mode, &info)) return nullptr;
  // The flag is cleared first so that it tells only whether this call substituted the mode. Enable
  // reads it later from modeFlags.
  info.DriverSpecificAttributeFlags &= ~kModeSubstituted;
  if (substituted) info.DriverSpecificAttributeFlags |= kModeSubstituted;

  BOOL ok = FALSE;
  auto* pdev = new CPdev(hDriver, hdev, mode, info, &ok);
  if (!ok) {
    // The destructor copes with a half-built device, so this one path serves every failure of the
    // constructor.
    delete pdev;
    return nullptr;
  }

  PdevFillGdiInfo(pdev, mode, info, pdevcaps, pdi);
  // GDI gets the size and refresh rate that it asked for, while pdev keeps those of the mode that
  // runs.
  if (substituted) {
    pdevcaps->ulHorzRes = pdevcaps->ulPanningHorzRes = pdm->dmPelsWidth;
    pdevcaps->ulVertRes = pdevcaps->ulPanningVertRes = pdm->dmPelsHeight;
    pdevcaps->ulVRefresh = pdm->dmDisplayFrequency;
  }
  if (pdev->width > kLargestPlainDesktop || pdev->height > kLargestPlainDesktop) Set2dSlotLevel(1);
  if (mode.dmFields & DM_POSITION) pdev->origin = mode.dmPosition;
  return HandleOf(pdev);
}

void DDICALL DrvDisablePDEV(DHPDEV dhpdev) {
  // Has to come before the delete, as the surface depends on the device.
  DrvDisableSurface(dhpdev);
  delete PdevOf(dhpdev);
}
