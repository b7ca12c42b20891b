// The entry points through which the graphics engine calls the driver, and the table that it gets.
#pragma once

#include "driver/core/pdev.h"
#include "platform/ddraw.h"

struct DD_SURFACE_LOCAL;

void DDICALL DrvDisableDriver();

// ---- Devices and their surfaces -------------------------------------------------------------------------------------

DHPDEV DDICALL DrvEnablePDEV(DEVMODEW* pdm, WCHAR* pwszLogAddress, ULONG cPat, HSURF* phsurfPatterns, ULONG cjCaps,
                             ULONG* pdevcaps, ULONG cjDevInfo, DEVINFO* pdi, HDEV hdev, WCHAR* pwszDeviceName,
                             HANDLE hDriver);
void DDICALL DrvCompletePDEV(DHPDEV dhpdev, HDEV hdev);
void DDICALL DrvDisablePDEV(DHPDEV dhpdev);
BOOL DDICALL DrvResetPDEV(DHPDEV dhpdevOld, DHPDEV dhpdevNew);
HSURF DDICALL DrvEnableSurface(DHPDEV dhpdev);
void DDICALL DrvDisableSurface(DHPDEV dhpdev);
BOOL DDICALL DrvAssertMode(DHPDEV dhpdev, BOOL bEnable);
ULONG DDICALL DrvGetModes(HANDLE hDriver, ULONG cjSize, DEVMODEW* pdm);
void DDICALL DrvNotify(SURFOBJ* pso, ULONG iType, PVOID pvData);
ULONG DDICALL DrvEscape(SURFOBJ* pso, ULONG iEsc, ULONG cjIn, PVOID pvIn, ULONG cjOut, PVOID pvOut);

BOOL DDICALL DrvSetPalette(DHPDEV dhpdev, PALOBJ* ppalo, ULONG fl, ULONG iStart, ULONG cColors);
BOOL DDICALL DrvIcmSetDeviceGammaRamp(DHPDEV dhpdev, ULONG iFormat, PVOID lpRamp);

// ---- Drawing --------------------------------------------------------------------------------------------------------

BOOL DDICALL DrvBitBlt(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg,
                       POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4);
BOOL DDICALL DrvCopyBits(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst,
                         POINTL* pptlSrc);
BOOL DDICALL DrvTextOut(SURFOBJ* pso, STROBJ* pstro, FONTOBJ* pfo, CLIPOBJ* pco, RECTL* prclExtra, RECTL* prclOpaque,
                        BRUSHOBJ* pboFore, BRUSHOBJ* pboOpaque, POINTL* pptlOrg, MIX mix);
void DDICALL DrvDestroyFont(FONTOBJ* pfo);
BOOL DDICALL DrvStrokePath(SURFOBJ* pso, PATHOBJ* ppo, CLIPOBJ* pco, void* pxo, BRUSHOBJ* pbo, POINTL* pptlBrushOrg,
                           LINEATTRS* plineattrs, MIX mix);
BOOL DDICALL DrvLineTo(SURFOBJ* pso, CLIPOBJ* pco, BRUSHOBJ* pbo, LONG x1, LONG y1, LONG x2, LONG y2, RECTL* prclBounds,
                       MIX mix);
BOOL DDICALL DrvStretchBlt(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                           COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc, POINTL* pptlMask,
                           ULONG iMode);
BOOL DDICALL DrvStretchBltROP(SURFOBJ* psoDest, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                              COLORADJUSTMENT* pca, POINTL* pptlHTOrg, RECTL* prclDest, RECTL* prclSrc,
                              POINTL* pptlMask, ULONG iMode, BRUSHOBJ* pbo, ROP4 rop4);
BOOL DDICALL DrvTransparentBlt(SURFOBJ* psoDst, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDst,
                               RECTL* prclSrc, ULONG iTransColor, ULONG ulReserved);
BOOL DDICALL DrvAlphaBlend(SURFOBJ* psoDest, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclDest,
                           RECTL* prclSrc, BLENDOBJ* pBlendObj);
BOOL DDICALL DrvGradientFill(SURFOBJ* psoDest, CLIPOBJ* pco, XLATEOBJ* pxlo, TRIVERTEX* pVertex, ULONG nVertex,
                             PVOID pMesh, ULONG nMesh, RECTL* prclExtents, POINTL* pptlDitherOrg, ULONG ulMode);
BOOL DDICALL DrvRealizeBrush(BRUSHOBJ* pbo, SURFOBJ* psoTarget, SURFOBJ* psoPattern, SURFOBJ* psoMask, XLATEOBJ* pxlo,
                             ULONG iHatch);
ULONG DDICALL DrvDitherColor(DHPDEV dhpdev, ULONG iMode, ULONG rgb, ULONG* pul);
HBITMAP DDICALL DrvCreateDeviceBitmap(DHPDEV dhpdev, SIZEL sizl, ULONG iFormat);
void DDICALL DrvDeleteDeviceBitmap(DHSURF dhsurf);
HBITMAP DDICALL DrvDeriveSurface(DD_DIRECTDRAW_GLOBAL* pDirectDraw, DD_SURFACE_LOCAL* pSurface);
ULONG DDICALL DrvSaveScreenBits(SURFOBJ* pso, ULONG iMode, ULONG ident, RECTL* prcl);
void DDICALL DrvSynchronizeSurface(SURFOBJ* pso, RECTL* prcl, ULONG fl);

ULONG DDICALL DrvSetPointerShape(SURFOBJ* pso, SURFOBJ* psoMask, SURFOBJ* psoColor, XLATEOBJ* pxlo, LONG xHot,
                                 LONG yHot, LONG x, LONG y, RECTL* prcl, ULONG fl);
void DDICALL DrvMovePointer(SURFOBJ* pso, LONG x, LONG y, RECTL* prcl);

// ---- DirectDraw -----------------------------------------------------------------------------------------------------

BOOL DDICALL DrvGetDirectDrawInfo(DHPDEV dhpdev, DD_HALINFO* pHalInfo, DWORD* pdwNumHeaps, VIDEOMEMORY* pvmList,
                                  DWORD* pdwNumFourCCCodes, DWORD* pdwFourCC);
BOOL DDICALL DrvEnableDirectDraw(DHPDEV dhpdev, DD_CALLBACKS* pCallBacks, DD_SURFACECALLBACKS* pSurfaceCallBacks,
                                 DD_PALETTECALLBACKS* pPaletteCallBacks);
void DDICALL DrvDisableDirectDraw(DHPDEV dhpdev);

// ---- Slots ----------------------------------------------------------------------------------------------------------

// The current implementations of the entries that can change while the driver is loaded. The engine only ever sees
// forwarders through this table.
struct DdiSlots {
  decltype(&DrvBitBlt) BitBlt;
  decltype(&DrvCopyBits) CopyBits;
  decltype(&DrvTextOut) TextOut;
  decltype(&DrvStrokePath) StrokePath;
  decltype(&DrvLineTo) LineTo;
  decltype(&DrvStretchBlt) StretchBlt;
  decltype(&DrvSetPointerShape) SetPointerShape;
  decltype(&DrvMovePointer) MovePointer;
  decltype(&DrvCreateDeviceBitmap) CreateDeviceBitmap;
  decltype(&DrvDeleteDeviceBitmap) DeleteDeviceBitmap;
  decltype(&DrvRealizeBrush) RealizeBrush;
  decltype(&DrvStretchBltROP) StretchBltROP;
  decltype(&DrvTransparentBlt) TransparentBlt;
  decltype(&DrvAlphaBlend) AlphaBlend;
  decltype(&DrvGradientFill) GradientFill;
  decltype(&DrvSynchronizeSurface) SynchronizeSurface;
  decltype(&DrvDeriveSurface) DeriveSurface;
};
extern DdiSlots DdiSlotTable;

// Level 1 puts the tiling wrappers of desktops beyond 4064 pixels in front of eight drawing entries. Never lowered
// again: the wrappers hand smaller surfaces straight on.
inline constexpr LONG kLargestPlainDesktop = 4064;
void Set2dSlotLevel(LONG level);

decltype(DrvBitBlt) OversizeBitBlt;
decltype(DrvCopyBits) OversizeCopyBits;
decltype(DrvTextOut) OversizeTextOut;
decltype(DrvStrokePath) OversizeStrokePath;
decltype(DrvLineTo) OversizeLineTo;
decltype(DrvTransparentBlt) OversizeTransparentBlt;
decltype(DrvAlphaBlend) OversizeAlphaBlend;
decltype(DrvGradientFill) OversizeGradientFill;

// ---- State of the whole driver --------------------------------------------------------------------------------------

extern uint32_t SurfaceEnableCount;  // successful DrvEnableSurface calls
extern uint32_t DirectXVersion;      // last one that the DirectX runtime announced
