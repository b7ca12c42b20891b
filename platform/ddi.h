// The graphics engine's interface to a display driver: types, structures, entry points and services.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include "platform/kernel.h"

using BOOL = int32_t;
using BYTE = uint8_t;
using USHORT = uint16_t;
using LONG = int32_t;
using ULONG = uint32_t;
using DWORD = uint32_t;
using LONGLONG = int64_t;
using PVOID = void*;
using WCHAR = char16_t;
using FLOATL = float;

inline constexpr BOOL TRUE = 1;
inline constexpr BOOL FALSE = 0;

using HANDLE = void*;
using HSURF = struct HSURF_*;
using HBITMAP = HSURF;
using HPALETTE = struct HPALETTE_*;
using HDEV = struct HDEV_*;
using DHPDEV = struct DHPDEV_*;
using DHSURF = struct DHSURF_*;
using HWND = struct HWND_*;

struct POINTL { LONG x, y; };
struct SIZEL { LONG cx, cy; };
struct RECTL { LONG left, top, right, bottom; };

// ---- Device description ---------------------------------------------------------------------------------------------

struct DEVMODEW {
  WCHAR dmDeviceName[32];
  USHORT dmSpecVersion, dmDriverVersion, dmSize, dmDriverExtra;
  DWORD dmFields;
  POINTL dmPosition;
  DWORD dmDisplayOrientation, dmDisplayFixedOutput;
  USHORT dmColor, dmDuplex, dmYResolution, dmTTOption, dmCollate;
  WCHAR dmFormName[32];
  USHORT dmLogPixels;
  DWORD dmBitsPerPel, dmPelsWidth, dmPelsHeight, dmDisplayFlags, dmDisplayFrequency;
  DWORD dmICMMethod, dmICMIntent, dmMediaType, dmDitherType, dmReserved1, dmReserved2, dmPanningWidth, dmPanningHeight;
};
static_assert(sizeof(DEVMODEW) == 220);

inline constexpr DWORD DM_POSITION = 0x20;
inline constexpr DWORD DM_BITSPERPEL = 0x40000;
inline constexpr DWORD DM_PELSWIDTH = 0x80000;
inline constexpr DWORD DM_PELSHEIGHT = 0x100000;
inline constexpr DWORD DM_DISPLAYFLAGS = 0x200000;
inline constexpr DWORD DM_DISPLAYFREQUENCY = 0x400000;

struct CIECHROMA { LONG x, y, Y; };  // units of 1/10000

struct COLORINFO {
  CIECHROMA Red, Green, Blue, Cyan, Magenta, Yellow, AlignmentWhite;
  LONG RedGamma, GreenGamma, BlueGamma;
  LONG MagentaInCyanDye, YellowInCyanDye, CyanInMagentaDye, YellowInMagentaDye, CyanInYellowDye, MagentaInYellowDye;
};

struct GDIINFO {
  ULONG ulVersion, ulTechnology, ulHorzSize, ulVertSize, ulHorzRes, ulVertRes, cBitsPixel, cPlanes, ulNumColors,
      flRaster;
  ULONG ulLogPixelsX, ulLogPixelsY, flTextCaps, ulDACRed, ulDACGreen, ulDACBlue, ulAspectX, ulAspectY, ulAspectXY;
  LONG xStyleStep, yStyleStep, denStyleStep;
  POINTL ptlPhysOffset;
  SIZEL szlPhysSize;
  ULONG ulNumPalReg;
  COLORINFO ciDevice;
  ULONG ulDevicePelsDPI, ulPrimaryOrder, ulHTPatternSize, ulHTOutputFormat, flHTFlags, ulVRefresh, ulBltAlignment;
  ULONG ulPanningHorzRes, ulPanningVertRes, xPanningAlignment, yPanningAlignment, cxHTPat, cyHTPat;
  PVOID pHTPatA, pHTPatB, pHTPatC;
  ULONG flShadeBlend, ulPhysicalPixelCharacteristics, ulPhysicalPixelGamma;
};
static_assert(sizeof(GDIINFO) == 304);

struct LOGFONTW {
  LONG lfHeight, lfWidth, lfEscapement, lfOrientation, lfWeight;
  BYTE lfItalic, lfUnderline, lfStrikeOut, lfCharSet, lfOutPrecision, lfClipPrecision, lfQuality, lfPitchAndFamily;
  WCHAR lfFaceName[32];
};
static_assert(sizeof(LOGFONTW) == 92);

struct DEVINFO {
  ULONG flGraphicsCaps;
  LOGFONTW lfDefaultFont, lfAnsiVarFont, lfAnsiFixFont;
  ULONG cFonts, iDitherFormat;
  USHORT cxDither, cyDither;
  HPALETTE hpalDefault;
  ULONG flGraphicsCaps2;
};
static_assert(sizeof(DEVINFO) == 300);

// DEVINFO::flGraphicsCaps and flGraphicsCaps2.
inline constexpr ULONG GCAPS_COLOR_DITHER = 0x20, GCAPS_OPAQUERECT = 0x100, GCAPS_MONO_DITHER = 0x400;
inline constexpr ULONG GCAPS_DIRECTDRAW = 0x4000, GCAPS_PANNING = 0x10000, GCAPS_PALMANAGED = 0x80000;
inline constexpr ULONG GCAPS_GRAY16 = 0x01000000;
inline constexpr ULONG GCAPS2_CHANGEGAMMARAMP = 0x10, GCAPS2_ALPHACURSOR = 0x20;
inline constexpr ULONG GCAPS2_SYNCTIMER = 0x80;  // wants DrvSynchronizeSurface every 50 ms
inline constexpr ULONG GCAPS2_ICD_MULTIMON = 0x100;

// ---- Surfaces ------------------------------------------------------------------------------------------------------

inline constexpr ULONG BMF_1BPP = 1, BMF_4BPP = 2, BMF_8BPP = 3, BMF_16BPP = 4, BMF_24BPP = 5, BMF_32BPP = 6;
inline constexpr USHORT BMF_TOPDOWN = 1, BMF_NOZEROINIT = 2;                       // SURFOBJ::fjBitmap
inline constexpr USHORT STYPE_BITMAP = 0, STYPE_DEVICE = 1, STYPE_DEVBITMAP = 3;  // SURFOBJ::iType

struct SURFOBJ {
  DHSURF dhsurf;
  HSURF hsurf;
  DHPDEV dhpdev;
  HDEV hdev;
  SIZEL sizlBitmap;
  ULONG cjBits;
  PVOID pvBits, pvScan0;
  LONG lDelta;
  ULONG iUniq, iBitmapFormat;
  USHORT iType, fjBitmap;
};

// What a driver draws on a surface itself (EngAssociateSurface).
inline constexpr ULONG HOOK_BITBLT = 0x1, HOOK_STRETCHBLT = 0x2, HOOK_PLGBLT = 0x4, HOOK_TEXTOUT = 0x8;
inline constexpr ULONG HOOK_STROKEPATH = 0x20, HOOK_LINETO = 0x100, HOOK_COPYBITS = 0x400, HOOK_SYNCHRONIZE = 0x1000;
inline constexpr ULONG HOOK_STRETCHBLTROP = 0x2000, HOOK_TRANSPARENTBLT = 0x8000, HOOK_ALPHABLEND = 0x10000;
inline constexpr ULONG HOOK_GRADIENTFILL = 0x20000;

// ---- Clips, colours and brushes ------------------------------------------------------------------------------------

inline constexpr BYTE DC_TRIVIAL = 0, DC_RECT = 1, DC_COMPLEX = 3;  // CLIPOBJ::iDComplexity
inline constexpr BYTE FC_RECT = 1, FC_RECT4 = 2, FC_COMPLEX = 3;    // CLIPOBJ::iFComplexity
inline constexpr BYTE TC_RECTANGLES = 0;                            // CLIPOBJ::iMode

struct CLIPOBJ {
  ULONG iUniq;
  RECTL rclBounds;
  BYTE iDComplexity, iFComplexity, iMode, fjOptions;
};

inline constexpr ULONG CT_RECTANGLES = 0;
inline constexpr ULONG CD_RIGHTDOWN = 0, CD_LEFTDOWN = 1, CD_RIGHTUP = 2, CD_LEFTUP = 3, CD_ANY = 4;

// What CLIPOBJ_bEnum fills; drivers ask for as many rectangles as they have room for.
struct ENUMRECTS {
  ULONG c;
  RECTL arcl[1];
};

inline constexpr ULONG XO_TRIVIAL = 1, XO_TABLE = 2, XO_TO_MONO = 4;  // XLATEOBJ::flXlate
inline constexpr ULONG XO_SRCPALETTE = 1, XO_DESTPALETTE = 2;         // of XLATEOBJ_cGetPalette
inline constexpr USHORT PAL_INDEXED = 1, PAL_BITFIELDS = 2, PAL_RGB = 4, PAL_BGR = 8;

struct XLATEOBJ {
  ULONG iUniq;  // 0: never the same again
  ULONG flXlate;
  USHORT iSrcType, iDstType;  // PAL_*
  ULONG cEntries;
  ULONG* pulXlate;
};

struct PALOBJ {
  ULONG ulReserved;
};

struct BRUSHOBJ {
  ULONG iSolidColor;  // in the target's format; 0xFFFFFFFF for a pattern
  PVOID pvRbrush;     // the driver's, from BRUSHOBJ_pvAllocRbrush
  ULONG flColorType;
};

inline constexpr ULONG DM_DEFAULT = 1, DM_MONOCHROME = 2;             // of DrvDitherColor
inline constexpr ULONG DCR_SOLID = 0, DCR_DRIVER = 1, DCR_HALFTONE = 2;  // its answers

// ---- Text ----------------------------------------------------------------------------------------------------------

using HGLYPH = ULONG;

// The bits: rows of (cx + 7) / 8 bytes, most significant bit first. Grey ones: (cx + 1) / 2 bytes, high nibble first.
// They are readable up to a multiple of 4 bytes, and bits behind a row's end are 0.
struct GLYPHBITS {
  POINTL ptlOrigin;
  SIZEL sizlBitmap;
  BYTE aj[4];
};

struct PATHOBJ;
union GLYPHDEF {
  GLYPHBITS* pgb;
  PATHOBJ* ppo;
};

struct GLYPHPOS {
  HGLYPH hg;
  GLYPHDEF* pgdf;
  POINTL ptl;
};
static_assert(sizeof(GLYPHPOS) == 16);

struct STROBJ {
  ULONG cGlyphs, flAccel;
  ULONG ulCharInc;  // not 0: every glyph is so wide, and only the first position counts
  RECTL rclBkGround;
  GLYPHPOS* pgp;  // null: ask STROBJ_bEnum
  WCHAR* pwszOrg;
};

inline constexpr ULONG FO_TYPE_TRUETYPE = 4, FO_GRAY16 = 0x10000;  // FONTOBJ::flFontType

struct FONTOBJ {
  ULONG iUniq, iFace, cxMax, flFontType, iTTUniq, iFile;
  SIZEL sizLogResPpi;
  ULONG ulStyleSize;
  PVOID pvConsumer;  // the driver's, until DrvDestroyFont
  PVOID pvProducer;
};

struct FONTINFO {
  ULONG cjThis, flCaps, cGlyphsSupported;
  ULONG cjMaxGlyph1, cjMaxGlyph4, cjMaxGlyph8, cjMaxGlyph32;  // bytes of the largest glyph; 0: no such bitmaps
};
static_assert(sizeof(FONTINFO) == 28);

// ---- Lines ---------------------------------------------------------------------------------------------------------

using FIX = LONG;  // 28.4

struct POINTFIX { FIX x, y; };
struct RECTFX { FIX xLeft, yTop, xRight, yBottom; };

inline constexpr ULONG PO_BEZIERS = 1, PO_ELLIPSE = 2, PO_ALL_INTEGERS = 4;  // PATHOBJ::fl

struct PATHOBJ {
  ULONG fl, cCurves;
};

inline constexpr ULONG PD_BEGINSUBPATH = 1, PD_ENDSUBPATH = 2, PD_RESETSTYLE = 4, PD_CLOSEFIGURE = 8, PD_BEZIERS = 16;

struct PATHDATA {
  ULONG flags, count;
  POINTFIX* pptfx;
};

inline constexpr ULONG LA_GEOMETRIC = 1, LA_ALTERNATE = 2, LA_STARTGAP = 4, LA_STYLED = 8;
inline constexpr ULONG JOIN_ROUND = 0, JOIN_BEVEL = 1, JOIN_MITER = 2;             // LINEATTRS::iJoin
inline constexpr ULONG ENDCAP_ROUND = 0, ENDCAP_SQUARE = 1, ENDCAP_BUTT = 2;       // LINEATTRS::iEndCap

union FLOAT_LONG {
  FLOATL e;
  LONG l;
};

struct LINEATTRS {
  ULONG fl, iJoin, iEndCap;
  FLOAT_LONG elWidth;
  FLOATL eMiterLimit;
  ULONG cstyle;
  FLOAT_LONG* pstyle;
  FLOAT_LONG elStyleState;
};

struct XFORMOBJ {
  ULONG ulReserved;
};

// ---- Stretches, blends and gradients -------------------------------------------------------------------------------

inline constexpr ULONG BLACKONWHITE = 1, WHITEONBLACK = 2, COLORONCOLOR = 3, HALFTONE = 4;

struct COLORADJUSTMENT {
  USHORT caSize, caFlags, caIlluminantIndex, caRedGamma, caGreenGamma, caBlueGamma, caReferenceBlack, caReferenceWhite;
  int16_t caContrast, caBrightness, caColorfulness, caRedGreenTint;
};

inline constexpr BYTE AC_SRC_OVER = 0, AC_SRC_ALPHA = 1;

struct BLENDFUNCTION {
  BYTE BlendOp, BlendFlags, SourceConstantAlpha, AlphaFormat;
};

struct BLENDOBJ {
  BLENDFUNCTION BlendFunction;
};

struct TRIVERTEX {
  LONG x, y;
  USHORT Red, Green, Blue, Alpha;
};
struct GRADIENT_RECT { ULONG UpperLeft, LowerRight; };
struct GRADIENT_TRIANGLE { ULONG Vertex1, Vertex2, Vertex3; };
static_assert(sizeof(TRIVERTEX) == 16 && sizeof(GRADIENT_RECT) == 8);

inline constexpr ULONG GRADIENT_FILL_RECT_H = 0, GRADIENT_FILL_RECT_V = 1, GRADIENT_FILL_TRIANGLE = 2;

struct DRIVEROBJ;

using MIX = ULONG;   // foreground in the low byte, background in the next: R2_*
using ROP4 = ULONG;  // foreground in the low byte, background (where the mask is 0) in the next

inline constexpr MIX R2_BLACK = 1, R2_NOTMERGEPEN = 2, R2_MASKNOTPEN = 3, R2_NOTCOPYPEN = 4, R2_MASKPENNOT = 5,
                     R2_NOT = 6;
inline constexpr MIX R2_XORPEN = 7, R2_NOTMASKPEN = 8, R2_MASKPEN = 9, R2_NOTXORPEN = 10, R2_NOP = 11,
                     R2_MERGENOTPEN = 12;
inline constexpr MIX R2_COPYPEN = 13, R2_MERGEPENNOT = 14, R2_MERGEPEN = 15, R2_WHITE = 16;

// ---- Driver entry --------------------------------------------------------------------------------------------------

using PFN = void (*)();

struct DRVFN {
  ULONG iFunc;
  PFN pfn;
};
static_assert(sizeof(DRVFN) == 8);

struct DRVENABLEDATA {
  ULONG iDriverVersion, c;
  DRVFN* pdrvfn;
};
static_assert(sizeof(DRVENABLEDATA) == 12);

// Positions of the entries in the engine's own table (DRVFN::iFunc).
enum : ULONG {
  INDEX_DrvEnablePDEV = 0,
  INDEX_DrvCompletePDEV = 1,
  INDEX_DrvDisablePDEV = 2,
  INDEX_DrvEnableSurface = 3,
  INDEX_DrvDisableSurface = 4,
  INDEX_DrvAssertMode = 5,
  INDEX_DrvResetPDEV = 7,
  INDEX_DrvDisableDriver = 8,
  INDEX_DrvCreateDeviceBitmap = 10,
  INDEX_DrvDeleteDeviceBitmap = 11,
  INDEX_DrvRealizeBrush = 12,
  INDEX_DrvDitherColor = 13,
  INDEX_DrvStrokePath = 14,
  INDEX_DrvBitBlt = 18,
  INDEX_DrvCopyBits = 19,
  INDEX_DrvStretchBlt = 20,
  INDEX_DrvSetPalette = 22,
  INDEX_DrvTextOut = 23,
  INDEX_DrvEscape = 24,
  INDEX_DrvSetPointerShape = 29,
  INDEX_DrvMovePointer = 30,
  INDEX_DrvLineTo = 31,
  INDEX_DrvSaveScreenBits = 40,
  INDEX_DrvGetModes = 41,
  INDEX_DrvDestroyFont = 43,
  INDEX_DrvGetDirectDrawInfo = 59,
  INDEX_DrvEnableDirectDraw = 60,
  INDEX_DrvDisableDirectDraw = 61,
  INDEX_DrvIcmSetDeviceGammaRamp = 67,
  INDEX_DrvGradientFill = 68,
  INDEX_DrvStretchBltROP = 69,
  INDEX_DrvAlphaBlend = 71,
  INDEX_DrvTransparentBlt = 74,
  INDEX_DrvDeriveSurface = 85,
  INDEX_DrvNotify = 87,
  INDEX_DrvSynchronizeSurface = 88,
};

inline constexpr ULONG DN_DEVICE_ORIGIN = 2;
inline constexpr ULONG DSS_TIMER_EVENT = 1, DSS_FLUSH_EVENT = 2;      // of DrvSynchronizeSurface
inline constexpr ULONG SS_SAVE = 0, SS_RESTORE = 1, SS_FREE = 2;       // of DrvSaveScreenBits

// What DrvSetPointerShape is told, and what it answers.
inline constexpr ULONG SPS_CHANGE = 1, SPS_ASYNCCHANGE = 2, SPS_ANIMATESTART = 4, SPS_ANIMATEUPDATE = 8,
                       SPS_ALPHA = 0x10;
inline constexpr ULONG SPS_ERROR = 0;
inline constexpr ULONG SPS_DECLINE = 1;           // the graphics engine draws the pointer itself
inline constexpr ULONG SPS_ACCEPT_NOEXCLUDE = 2;  // the driver shows it, and drawing needn't mind it
inline constexpr ULONG SPS_ACCEPT_EXCLUDE = 3;

// The entries behind DRVFN::pfn.
struct DD_HALINFO;
struct DD_CALLBACKS;
struct DD_SURFACECALLBACKS;
struct DD_PALETTECALLBACKS;
struct DD_DIRECTDRAW_GLOBAL;
struct DD_SURFACE_LOCAL;
struct VIDEOMEMORY;

using PFN_DrvEnablePDEV = DHPDEV(DDICALL*)(DEVMODEW* pdm, WCHAR* pwszLogAddress, ULONG cPat, HSURF* phsurfPatterns,
                                           ULONG cjCaps, GDIINFO* pdevcaps, ULONG cjDevInfo, DEVINFO* pdi, HDEV hdev,
                                           WCHAR* pwszDeviceName, HANDLE hDriver);
using PFN_DrvCompletePDEV = void(DDICALL*)(DHPDEV dhpdev, HDEV hdev);
using PFN_DrvDisablePDEV = void(DDICALL*)(DHPDEV dhpdev);
using PFN_DrvEnableSurface = HSURF(DDICALL*)(DHPDEV dhpdev);
using PFN_DrvDisableSurface = void(DDICALL*)(DHPDEV dhpdev);
using PFN_DrvAssertMode = BOOL(DDICALL*)(DHPDEV dhpdev, BOOL bEnable);
using PFN_DrvResetPDEV = BOOL(DDICALL*)(DHPDEV dhpdevOld, DHPDEV dhpdevNew);
using PFN_DrvDisableDriver = void(DDICALL*)();
using PFN_DrvCreateDeviceBitmap = HBITMAP(DDICALL*)(DHPDEV dhpdev, SIZEL sizl, ULONG iFormat);
using PFN_DrvDeleteDeviceBitmap = void(DDICALL*)(DHSURF dhsurf);
using PFN_DrvRealizeBrush = BOOL(DDICALL*)(BRUSHOBJ* pbo, SURFOBJ* psoTarget, SURFOBJ* psoPattern, SURFOBJ* psoMask,
                                           XLATEOBJ* pxlo, ULONG iHatch);
using PFN_DrvDitherColor = ULONG(DDICALL*)(DHPDEV dhpdev, ULONG iMode, ULONG rgb, ULONG* pul);
using PFN_DrvStrokePath = BOOL(DDICALL*)(SURFOBJ* pso, PATHOBJ* ppo, CLIPOBJ* pco, XFORMOBJ* pxo, BRUSHOBJ* pbo,
                                         POINTL* pptlBrushOrg, LINEATTRS* plineattrs, MIX mix);
using PFN_DrvBitBlt = BOOL(DDICALL*)(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                                     RECTL* prclTrg, POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo,
                                     POINTL* pptlBrush, ROP4 rop4);
using PFN_DrvCopyBits = BOOL(DDICALL*)(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                                       POINTL* pptlSrc);
using PFN_DrvStretchBlt = BOOL(DDICALL*)(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco,
                                         XLATEOBJ* pxlo, COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest,
                                         RECTL* prclSrc, POINTL* pptlMask, ULONG iMode);
using PFN_DrvSetPalette = BOOL(DDICALL*)(DHPDEV dhpdev, PALOBJ* ppalo, ULONG fl, ULONG iStart, ULONG cColors);
using PFN_DrvTextOut = BOOL(DDICALL*)(SURFOBJ* pso, STROBJ* pstro, FONTOBJ* pfo, CLIPOBJ* pco, RECTL* prclExtra,
                                      RECTL* prclOpaque, BRUSHOBJ* pboFore, BRUSHOBJ* pboOpaque, POINTL* pptlOrg,
                                      MIX mix);
using PFN_DrvEscape = ULONG(DDICALL*)(SURFOBJ* pso, ULONG iEsc, ULONG cjIn, PVOID pvIn, ULONG cjOut, PVOID pvOut);
using PFN_DrvSetPointerShape = ULONG(DDICALL*)(SURFOBJ* pso, SURFOBJ* psoMask, SURFOBJ* psoColor, XLATEOBJ* pxlo,
                                               LONG xHot, LONG yHot, LONG x, LONG y, RECTL* prcl, ULONG fl);
using PFN_DrvMovePointer = void(DDICALL*)(SURFOBJ* pso, LONG x, LONG y, RECTL* prcl);
using PFN_DrvLineTo = BOOL(DDICALL*)(SURFOBJ* pso, CLIPOBJ* pco, BRUSHOBJ* pbo, LONG x1, LONG y1, LONG x2, LONG y2,
                                     RECTL* prclBounds, MIX mix);
using PFN_DrvSaveScreenBits = ULONG(DDICALL*)(SURFOBJ* pso, ULONG iMode, ULONG ident, RECTL* prcl);
using PFN_DrvGetModes = ULONG(DDICALL*)(HANDLE hDriver, ULONG cjSize, DEVMODEW* pdm);
using PFN_DrvDestroyFont = void(DDICALL*)(FONTOBJ* pfo);
using PFN_DrvGetDirectDrawInfo = BOOL(DDICALL*)(DHPDEV dhpdev, DD_HALINFO* pHalInfo, DWORD* pdwNumHeaps,
                                                VIDEOMEMORY* pvmList, DWORD* pdwNumFourCCCodes, DWORD* pdwFourCC);
using PFN_DrvEnableDirectDraw = BOOL(DDICALL*)(DHPDEV dhpdev, DD_CALLBACKS* pCallBacks,
                                               DD_SURFACECALLBACKS* pSurfaceCallBacks,
                                               DD_PALETTECALLBACKS* pPaletteCallBacks);
using PFN_DrvDisableDirectDraw = void(DDICALL*)(DHPDEV dhpdev);
using PFN_DrvIcmSetDeviceGammaRamp = BOOL(DDICALL*)(DHPDEV dhpdev, ULONG iFormat, PVOID lpRamp);
using PFN_DrvGradientFill = BOOL(DDICALL*)(SURFOBJ* psoDest, CLIPOBJ* pco, XLATEOBJ* pxlo, TRIVERTEX* pVertex,
                                           ULONG nVertex, PVOID pMesh, ULONG nMesh, RECTL* prclExtents,
                                           POINTL* pptlDitherOrg, ULONG ulMode);
using PFN_DrvStretchBltROP = BOOL(DDICALL*)(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco,
                                            XLATEOBJ* pxlo, COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest,
                                            RECTL* prclSrc, POINTL* pptlMask, ULONG iMode, BRUSHOBJ* pbo, ROP4 rop4);
using PFN_DrvAlphaBlend = BOOL(DDICALL*)(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo,
                                         RECTL* prclDest, RECTL* prclSrc, BLENDOBJ* pBlendObj);
using PFN_DrvTransparentBlt = BOOL(DDICALL*)(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo,
                                             RECTL* prclDst, RECTL* prclSrc, ULONG iTransColor, ULONG ulReserved);
using PFN_DrvDeriveSurface = HBITMAP(DDICALL*)(DD_DIRECTDRAW_GLOBAL* pDirectDraw, DD_SURFACE_LOCAL* pSurface);
using PFN_DrvNotify = void(DDICALL*)(SURFOBJ* pso, ULONG iType, PVOID pvData);
using PFN_DrvSynchronizeSurface = void(DDICALL*)(SURFOBJ* pso, RECTL* prcl, ULONG fl);

extern "C" {

// The module's only export.
__attribute__((visibility("default"))) BOOL DDICALL DrvEnableDriver(ULONG iEngineVersion, ULONG cj,
                                                                    DRVENABLEDATA* pded);

// ---- Services of the graphics engine -------------------------------------------------------------------------------

inline constexpr ULONG FL_ZERO_MEMORY = 1;
inline constexpr ULONG QDA_ACCELERATION_LEVEL = 1;
enum ENG_SYSTEM_ATTRIBUTE : ULONG { EngProcessorFeature = 1, EngNumberOfProcessors = 2 };

struct ENG_EVENT;
using PEVENT = ENG_EVENT*;

// 0 is success. The returned byte count may be ignored.
DWORD DDICALL EngDeviceIoControl(HANDLE hDevice, DWORD dwIoControlCode, PVOID lpInBuffer, DWORD nInBufferSize,
                                 PVOID lpOutBuffer, DWORD nOutBufferSize, DWORD* lpBytesReturned);

PVOID DDICALL EngAllocMem(ULONG Flags, ULONG MemSize, ULONG Tag);
void DDICALL EngFreeMem(PVOID Mem);

HANDLE DDICALL EngGetCurrentThreadId();
HANDLE DDICALL EngGetCurrentProcessId();

BOOL DDICALL EngCreateEvent(PEVENT* ppEvent);
BOOL DDICALL EngDeleteEvent(PEVENT pEvent);
LONG DDICALL EngSetEvent(PEVENT pEvent);
// The timeout is in units of 100 ns: negative relative, positive absolute; null waits for ever.
BOOL DDICALL EngWaitForSingleObject(PEVENT pEvent, LONGLONG* pTimeOut);

// Maps a user-mode event. The callback runs when the mapping's process ends or the returned object is deleted; the
// event object itself is stored through pEvent.
using FREEOBJPROC = BOOL(DDICALL*)(DRIVEROBJ* pDriverObj);
DRIVEROBJ* DDICALL EngMapEvent(HDEV hDev, HANDLE hUserObject, PEVENT* pEvent, FREEOBJPROC pfnCallback,
                               PVOID pvReserved);
BOOL DDICALL EngUnmapEvent(DRIVEROBJ* pMapping);
BOOL DDICALL EngDeleteDriverObj(DRIVEROBJ* pDriverObj, BOOL bCallBack, BOOL bLocked);

// An object that lives as long as the process that created it. Its callback runs once, in that process, when the
// process ends or the object is deleted with bCallBack. Only the holder of the lock and the callback may read it.
struct DRIVEROBJ {
  PVOID pvObj;
  FREEOBJPROC pFreeProc;
  HDEV hdev;
  DHPDEV dhpdev;
};
using HDRVOBJ = DRIVEROBJ*;
HDRVOBJ DDICALL EngCreateDriverObj(PVOID pvObj, FREEOBJPROC pFreeObjProc, HDEV hdev);
DRIVEROBJ* DDICALL EngLockDriverObj(HDRVOBJ hdo);
BOOL DDICALL EngUnlockDriverObj(HDRVOBJ hdo);

// Memory in the user address space of the calling process, and of the process that a DirectDraw surface belongs to.
PVOID DDICALL EngAllocUserMem(ULONG cj, ULONG tag);
void DDICALL EngFreeUserMem(PVOID pv);
PVOID DDICALL EngAllocPrivateUserMem(DD_SURFACE_LOCAL* psl, ULONG cj, ULONG tag);
void DDICALL EngFreePrivateUserMem(DD_SURFACE_LOCAL* psl, PVOID pv);

// Ranges of a heap that the engine manages for DirectDraw. Linear heaps take cxWidth x cyHeight bytes.
struct SURFACEALIGNMENT { DWORD dwStartAlignment, dwPitchAlignment, dwFlags, dwReserved2; };
ULONG DDICALL HeapVidMemAllocAligned(VIDEOMEMORY* lpVidMem, DWORD dwWidth, DWORD dwHeight,
                                     SURFACEALIGNMENT* lpAlignment, LONG* lpNewPitch);
void DDICALL VidMemFree(PVOID pvmh, ULONG ptr);

BOOL DDICALL EngQueryDeviceAttribute(HDEV hdev, ULONG devAttr, PVOID pvIn, ULONG ulIn, PVOID pvOut, ULONG ulOut);
BOOL DDICALL EngQuerySystemAttribute(ENG_SYSTEM_ATTRIBUTE CapNum, DWORD* pCapability);

HSURF DDICALL EngCreateDeviceSurface(DHSURF dhsurf, SIZEL sizl, ULONG iFormatCompat);
HBITMAP DDICALL EngCreateDeviceBitmap(DHSURF dhsurf, SIZEL sizl, ULONG iFormatCompat);
// A bitmap in system memory: the engine's own, or pvBits, whose rows are lWidth bytes long (0: the engine's choice).
// Without BMF_TOPDOWN its last row comes first in memory.
HBITMAP DDICALL EngCreateBitmap(SIZEL sizl, LONG lWidth, ULONG iFormat, ULONG fl, PVOID pvBits);
BOOL DDICALL EngAssociateSurface(HSURF hsurf, HDEV hdev, ULONG flHooks);
BOOL DDICALL EngDeleteSurface(HSURF hsurf);
SURFOBJ* DDICALL EngLockSurface(HSURF hsurf);
void DDICALL EngUnlockSurface(SURFOBJ* pso);

// Entries are red, green and blue, lowest byte first.
HPALETTE DDICALL EngCreatePalette(ULONG iMode, ULONG cColors, ULONG* pulColors, ULONG flRed, ULONG flGreen,
                                  ULONG flBlue);
BOOL DDICALL EngDeletePalette(HPALETTE hpal);
ULONG DDICALL PALOBJ_cGetColors(PALOBJ* ppalo, ULONG iStart, ULONG cColors, ULONG* pulColors);

CLIPOBJ* DDICALL EngCreateClip();
void DDICALL EngDeleteClip(CLIPOBJ* pco);
ULONG DDICALL CLIPOBJ_cEnumStart(CLIPOBJ* pco, BOOL bAll, ULONG iType, ULONG iDirection, ULONG cLimit);
// TRUE: more follow. The last rectangles come with FALSE.
BOOL DDICALL CLIPOBJ_bEnum(CLIPOBJ* pco, ULONG cj, ULONG* pul);

// A window that a driver follows. Coordinates are those of the desktop.
struct WNDOBJ {
  CLIPOBJ coClient;  // what is seen of the client area
  PVOID pvConsumer;
  RECTL rclClient;
  SURFOBJ* psoOwner;
};
inline constexpr ULONG WO_RGN_CLIENT = 0x2, WO_RGN_UPDATE_ALL = 0x100;  // what the driver wants to hear of
inline constexpr ULONG WOC_RGN_CLIENT = 0x2, WOC_DELETE = 0x20;          // what has happened
using WNDOBJCHANGEPROC = void(DDICALL*)(WNDOBJ* pwo, ULONG fl);
// Null: refused; kWndTracked: a driver follows a window once only.
inline WNDOBJ* const kWndTracked = reinterpret_cast<WNDOBJ*>(0xFFFFFFFF);
WNDOBJ* DDICALL EngCreateWnd(SURFOBJ* pso, HWND hwnd, WNDOBJCHANGEPROC pfn, ULONG fl, int iPixelFormat);
void DDICALL EngDeleteWnd(WNDOBJ* pwo);
void DDICALL WNDOBJ_vSetConsumer(WNDOBJ* pwo, PVOID pvConsumer);
ULONG DDICALL WNDOBJ_cEnumStart(WNDOBJ* pwo, ULONG iType, ULONG iDirection, ULONG cLimit);
BOOL DDICALL WNDOBJ_bEnum(WNDOBJ* pwo, ULONG cj, ULONG* pul);

ULONG* DDICALL XLATEOBJ_piVector(XLATEOBJ* pxlo);
ULONG DDICALL XLATEOBJ_cGetPalette(XLATEOBJ* pxlo, ULONG iPal, ULONG cPal, ULONG* pPal);

// The colour that a solid brush was made of, red lowest; 0xFFFFFFFF for patterns.
ULONG DDICALL BRUSHOBJ_ulGetBrushColor(BRUSHOBJ* pbo);
PVOID DDICALL BRUSHOBJ_pvAllocRbrush(BRUSHOBJ* pbo, ULONG cj);
// Calls DrvRealizeBrush when the brush has none yet.
PVOID DDICALL BRUSHOBJ_pvGetRbrush(BRUSHOBJ* pbo);

PATHOBJ* DDICALL EngCreatePath();
void DDICALL EngDeletePath(PATHOBJ* ppo);
BOOL DDICALL PATHOBJ_bMoveTo(PATHOBJ* ppo, POINTFIX ptfx);
BOOL DDICALL PATHOBJ_bPolyLineTo(PATHOBJ* ppo, POINTFIX* pptfx, ULONG cptfx);
void DDICALL PATHOBJ_vGetBounds(PATHOBJ* ppo, RECTFX* prectfx);
void DDICALL PATHOBJ_vEnumStart(PATHOBJ* ppo);
BOOL DDICALL PATHOBJ_bEnum(PATHOBJ* ppo, PATHDATA* ppd);  // FALSE with the last run

void DDICALL FONTOBJ_vGetInfo(FONTOBJ* pfo, ULONG cjSize, FONTINFO* pfi);
ULONG DDICALL FONTOBJ_cGetAllGlyphHandles(FONTOBJ* pfo, HGLYPH* phg);
void DDICALL STROBJ_vEnumStart(STROBJ* pstro);
BOOL DDICALL STROBJ_bEnum(STROBJ* pstro, ULONG* pc, GLYPHPOS** ppgpos);

// The engine's own drawing, on surfaces whose pvScan0 and lDelta name their rows.
BOOL DDICALL EngBitBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg,
                       POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4);
BOOL DDICALL EngCopyBits(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                         POINTL* pptlSrc);
BOOL DDICALL EngTextOut(SURFOBJ* pso, STROBJ* pstro, FONTOBJ* pfo, CLIPOBJ* pco, RECTL* prclExtra, RECTL* prclOpaque,
                        BRUSHOBJ* pboFore, BRUSHOBJ* pboOpaque, POINTL* pptlOrg, MIX mix);
BOOL DDICALL EngStrokePath(SURFOBJ* pso, PATHOBJ* ppo, CLIPOBJ* pco, XFORMOBJ* pxo, BRUSHOBJ* pbo, POINTL* pptlBrushOrg,
                           LINEATTRS* plineattrs, MIX mix);
BOOL DDICALL EngLineTo(SURFOBJ* pso, CLIPOBJ* pco, BRUSHOBJ* pbo, LONG x1, LONG y1, LONG x2, LONG y2, RECTL* prclBounds,
                       MIX mix);
BOOL DDICALL EngStretchBlt(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                           COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc, POINTL* pptlMask,
                           ULONG iMode);
BOOL DDICALL EngStretchBltROP(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                              COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc,
                              POINTL* pptlMask, ULONG iMode, BRUSHOBJ* pbo, ROP4 rop4);
BOOL DDICALL EngTransparentBlt(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst,
                               RECTL* prclSrc, ULONG iTransColor, ULONG ulReserved);
BOOL DDICALL EngAlphaBlend(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                           RECTL* prclSrc, BLENDOBJ* pBlendObj);
BOOL DDICALL EngGradientFill(SURFOBJ* psoDest, CLIPOBJ* pco, XLATEOBJ* pxlo, TRIVERTEX* pVertex, ULONG nVertex,
                             PVOID pMesh, ULONG nMesh, RECTL* prclExtents, POINTL* pptlDitherOrg, ULONG ulMode);
// Three corners of the target: those of the source's top-left, top-right and bottom-left.
BOOL DDICALL EngPlgBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMsk, CLIPOBJ* pco, XLATEOBJ* pxlo,
                       COLORADJUSTMENT* pca, POINTL* pptlBrushOrg, POINTFIX* pptfx, RECTL* prcl, POINTL* pptl,
                       ULONG iMode);

// With a null buffer the size that a buffer needs; else non-zero when the state was saved.
ULONG DDICALL EngSaveFloatingPointState(PVOID pBuffer, ULONG cjBufferSize);
BOOL DDICALL EngRestoreFloatingPointState(PVOID pBuffer);

void DDICALL EngQueryPerformanceFrequency(LONGLONG* pFrequency);
void DDICALL EngQueryPerformanceCounter(LONGLONG* pPerformanceCount);

BOOL DDICALL EngDeleteFile(const WCHAR* pwszFileName);
PVOID DDICALL EngMapFile(const WCHAR* pwsz, ULONG cjSize, ULONG* piFile);
BOOL DDICALL EngUnmapFile(ULONG iFile);

// For the kernel debugger; takes what printf takes.
void DDICALL EngDebugPrint(const char* StandardPrefix, const char* DebugMessage, va_list ap);

// Arithmetic on single-precision numbers that needs no saved floating-point state.
struct FLOATOBJ { ULONG ul1; };
void DDICALL FLOATOBJ_SetFloat(FLOATOBJ* pf, FLOATL f);
void DDICALL FLOATOBJ_SetLong(FLOATOBJ* pf, LONG l);
FLOATL DDICALL FLOATOBJ_GetFloat(FLOATOBJ* pf);
LONG DDICALL FLOATOBJ_GetLong(FLOATOBJ* pf);
void DDICALL FLOATOBJ_Add(FLOATOBJ* pf, FLOATOBJ* pf1);
void DDICALL FLOATOBJ_Mul(FLOATOBJ* pf, FLOATOBJ* pf1);
void DDICALL FLOATOBJ_DivLong(FLOATOBJ* pf, LONG l);

}  // extern "C"

// ---- Video requests that every miniport answers --------------------------------------------------------------------

struct VIDEO_NUM_MODES { ULONG NumModes, ModeInformationLength; };

struct VIDEO_MODE_INFORMATION {
  ULONG Length, ModeIndex, VisScreenWidth, VisScreenHeight, ScreenStride, NumberOfPlanes, BitsPerPlane, Frequency;
  ULONG XMillimeter, YMillimeter, NumberRedBits, NumberGreenBits, NumberBlueBits, RedMask, GreenMask, BlueMask;
  ULONG AttributeFlags, VideoMemoryBitmapWidth, VideoMemoryBitmapHeight, DriverSpecificAttributeFlags;
};
static_assert(sizeof(VIDEO_MODE_INFORMATION) == 80);
inline constexpr ULONG VIDEO_MODE_GRAPHICS = 2;

struct VIDEO_MEMORY { PVOID RequestedVirtualAddress; };
struct VIDEO_MEMORY_INFORMATION {
  PVOID VideoRamBase;
  ULONG VideoRamLength;
  PVOID FrameBufferBase;
  ULONG FrameBufferLength;
};
struct VIDEO_PUBLIC_ACCESS_RANGES { ULONG InIoSpace, MappedInIoSpace; PVOID VirtualAddress; };
struct VIDEO_SHARE_MEMORY { HANDLE ProcessHandle; ULONG ViewOffset, ViewSize; PVOID RequestedVirtualAddress; };
struct VIDEO_SHARE_MEMORY_INFORMATION { ULONG SharedViewOffset, SharedViewSize; PVOID VirtualAddress; };
static_assert(sizeof(VIDEO_NUM_MODES) == 8 && sizeof(VIDEO_MEMORY) == 4 && sizeof(VIDEO_MEMORY_INFORMATION) == 16 &&
              sizeof(VIDEO_PUBLIC_ACCESS_RANGES) == 12 && sizeof(VIDEO_SHARE_MEMORY) == 16 &&
              sizeof(VIDEO_SHARE_MEMORY_INFORMATION) == 12);

struct VIDEO_CLUTDATA { BYTE Red, Green, Blue, Unused; };
struct VIDEO_CLUT { USHORT NumEntries, FirstEntry; VIDEO_CLUTDATA LookupTable[256]; };
struct VIDEO_COLOR_LUT_DATA { ULONG Length, LutDataFormat; USHORT Red[256], Green[256], Blue[256]; };
static_assert(sizeof(VIDEO_CLUT) == 1028 && sizeof(VIDEO_COLOR_LUT_DATA) == 1544);

// What a HANDLE given to EngDeviceIoControl points at: the device of one head. The engine hands buffers of exactly the
// given sizes, copied in before and out after the call.
struct DEVICE_OBJECT {
  DWORD(DDICALL* Control)(DEVICE_OBJECT* device, DWORD code, PVOID in, DWORD inBytes, PVOID out, DWORD outBytes,
                          DWORD* returned);
};
