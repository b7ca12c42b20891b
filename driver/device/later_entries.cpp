// NOT DONE: entries and callbacks whose subsystems don't exist yet. Each one answers as it would on a device without a
// surface. An entry leaves this file with the subsystem that serves it.
#include "driver/core/entries.h"
#include "driver/ddvideo/dd_driver.h"
#include "driver/ddvideo/driver_info.h"
#include "driver/ring/programs.h"
#include "driver/ring/renamable_buffer.h"
#include "driver/state/engine_users.h"
#include "driver/surface/surface_users.h"

// ---- Surface and mode -----------------------------------------------------------------------------------------------

HSURF DDICALL DrvEnableSurface(DHPDEV) { return nullptr; }
void DDICALL DrvDisableSurface(DHPDEV) {}
BOOL DDICALL DrvAssertMode(DHPDEV, BOOL bEnable) { return !bEnable; }
BOOL DDICALL DrvSetPalette(DHPDEV, PALOBJ*, ULONG, ULONG, ULONG) { return FALSE; }
BOOL DDICALL DrvIcmSetDeviceGammaRamp(DHPDEV, ULONG, PVOID) { return FALSE; }
ULONG DDICALL DrvSetPointerShape(SURFOBJ*, SURFOBJ*, SURFOBJ*, XLATEOBJ*, LONG, LONG, LONG, LONG, RECTL*, ULONG) {
  return SPS_DECLINE;
}
void DDICALL DrvMovePointer(SURFOBJ*, LONG, LONG, RECTL*) {}
ULONG DDICALL DrvEscape(SURFOBJ*, ULONG, ULONG, PVOID, ULONG, PVOID) { return 0; }

// ---- Drawing --------------------------------------------------------------------------------------------------------

BOOL DDICALL DrvBitBlt(SURFOBJ*, SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, POINTL*, POINTL*, BRUSHOBJ*, POINTL*,
                       ROP4) {
  return TRUE;
}
BOOL DDICALL DrvCopyBits(SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, POINTL*) { return TRUE; }
BOOL DDICALL DrvTextOut(SURFOBJ*, STROBJ*, FONTOBJ*, CLIPOBJ*, RECTL*, RECTL*, BRUSHOBJ*, BRUSHOBJ*, POINTL*, MIX) {
  return TRUE;
}
void DDICALL DrvDestroyFont(FONTOBJ*) {}
BOOL DDICALL DrvStrokePath(SURFOBJ*, PATHOBJ*, CLIPOBJ*, XFORMOBJ*, BRUSHOBJ*, POINTL*, LINEATTRS*, MIX) {
  return TRUE;
}
BOOL DDICALL DrvLineTo(SURFOBJ*, CLIPOBJ*, BRUSHOBJ*, LONG, LONG, LONG, LONG, RECTL*, MIX) { return TRUE; }
BOOL DDICALL DrvStretchBlt(SURFOBJ*, SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, COLORADJUSTMENT*, POINTL*, RECTL*, RECTL*,
                           POINTL*, ULONG) {
  return TRUE;
}
BOOL DDICALL DrvStretchBltROP(SURFOBJ*, SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, COLORADJUSTMENT*, POINTL*, RECTL*,
                              RECTL*, POINTL*, ULONG, BRUSHOBJ*, ROP4) {
  return TRUE;
}
BOOL DDICALL DrvTransparentBlt(SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, RECTL*, ULONG, ULONG) { return TRUE; }
BOOL DDICALL DrvAlphaBlend(SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, RECTL*, BLENDOBJ*) { return TRUE; }
BOOL DDICALL DrvGradientFill(SURFOBJ*, CLIPOBJ*, XLATEOBJ*, TRIVERTEX*, ULONG, PVOID, ULONG, RECTL*, POINTL*, ULONG) {
  return TRUE;
}
void DDICALL DrvSynchronizeSurface(SURFOBJ*, RECTL*, ULONG) {}

BOOL DDICALL DrvRealizeBrush(BRUSHOBJ*, SURFOBJ*, SURFOBJ*, SURFOBJ*, XLATEOBJ*, ULONG) { return FALSE; }
ULONG DDICALL DrvDitherColor(DHPDEV, ULONG, ULONG, ULONG*) { return 0; }
HBITMAP DDICALL DrvCreateDeviceBitmap(DHPDEV, SIZEL, ULONG) { return nullptr; }
void DDICALL DrvDeleteDeviceBitmap(DHSURF) {}
HBITMAP DDICALL DrvDeriveSurface(DD_DIRECTDRAW_GLOBAL*, DD_SURFACE_LOCAL*) { return nullptr; }
ULONG DDICALL DrvSaveScreenBits(SURFOBJ*, ULONG, ULONG, RECTL*) { return 0; }

BOOL DDICALL OversizeBitBlt(SURFOBJ*, SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, POINTL*, POINTL*, BRUSHOBJ*,
                            POINTL*, ROP4) {
  return TRUE;
}
BOOL DDICALL OversizeCopyBits(SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, POINTL*) { return TRUE; }
BOOL DDICALL OversizeTextOut(SURFOBJ*, STROBJ*, FONTOBJ*, CLIPOBJ*, RECTL*, RECTL*, BRUSHOBJ*, BRUSHOBJ*, POINTL*,
                             MIX) {
  return TRUE;
}
BOOL DDICALL OversizeStrokePath(SURFOBJ*, PATHOBJ*, CLIPOBJ*, XFORMOBJ*, BRUSHOBJ*, POINTL*, LINEATTRS*, MIX) {
  return TRUE;
}
BOOL DDICALL OversizeLineTo(SURFOBJ*, CLIPOBJ*, BRUSHOBJ*, LONG, LONG, LONG, LONG, RECTL*, MIX) { return TRUE; }
BOOL DDICALL OversizeTransparentBlt(SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, RECTL*, ULONG, ULONG) {
  return TRUE;
}
BOOL DDICALL OversizeAlphaBlend(SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, RECTL*, BLENDOBJ*) { return TRUE; }
BOOL DDICALL OversizeGradientFill(SURFOBJ*, CLIPOBJ*, XLATEOBJ*, TRIVERTEX*, ULONG, PVOID, ULONG, RECTL*, POINTL*,
                                  ULONG) {
  return TRUE;
}

// ---- Those who draw with the engines, and those who use surfaces ---------------------------------------------------

void SurfaceBindRingReset(CAdapter*) {}
void Forget2dObjectStates(CPdev*) {}
void TransferPacerConfigure(CPdev*) {}
void SetFastClearMode(CIndirectCmdBuffer*, BOOL, BOOL) {}
void ResolveCurrentContext(CPdev*) {}
void HwStateResolveAccel(CD3dContext*) {}
void SurfaceViewReset(CSurfaceView*) {}
void SurfaceViewRelease(CSurfaceView*) {}
void SurfaceViewSyncTarget(CSurfaceView*) {}
void SurfaceViewMarkWritten(CSurfaceView*) {}
void SurfaceViewClearLinkedFlag(CSurfaceView*, uint32_t) {}
void D3dObjectNotify(CSurfaceView*) {}
void D3dBuffersForget(CAdapter*, uint32_t, uint32_t) {}
void VideoMirrorDelete(CVideoMirror*) {}

// ---- DirectDraw -----------------------------------------------------------------------------------------------------

void DdFillFourCCs(CDdDriver*, DWORD* count, DWORD*) { *count = 0; }
void DdFillAgpHeap(CDdDriver*, DWORD* count, VIDEOMEMORY*) { *count = 0; }
void DdFillPrimaryMemoryInfo(CDdDriver*) {}
DWORD DDICALL DdGetAvailDriverMemory(DD_GETAVAILDRIVERMEMORYDATA*) { return DDHAL_DRIVER_NOTHANDLED; }
DWORD DDICALL DdColorControl(DD_COLORCONTROLDATA*) { return DDHAL_DRIVER_NOTHANDLED; }

// ---- Video and Direct3D ---------------------------------------------------------------------------------------------

CCmdProgram* TextGammaProgramCreate(CPdev*, uint32_t) { return nullptr; }
void BufferViewReleaseLater(CPdev*, HANDLE, const ClientBufferView&) {}
