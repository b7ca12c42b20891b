// The entry points through which the graphics engine calls the driver, and the table that it gets.
#pragma once

#include <type_traits>

#include "driver/core/pdev.h"
#include "platform/ddraw.h"

#define DDI_ENTRY(name) std::remove_pointer_t<PFN_##name> name
DDI_ENTRY(DrvDisableDriver);
DDI_ENTRY(DrvEnablePDEV);
DDI_ENTRY(DrvCompletePDEV);
DDI_ENTRY(DrvDisablePDEV);
DDI_ENTRY(DrvResetPDEV);
DDI_ENTRY(DrvEnableSurface);
DDI_ENTRY(DrvDisableSurface);
DDI_ENTRY(DrvAssertMode);
DDI_ENTRY(DrvGetModes);
DDI_ENTRY(DrvNotify);
DDI_ENTRY(DrvEscape);
DDI_ENTRY(DrvSetPalette);
DDI_ENTRY(DrvIcmSetDeviceGammaRamp);

DDI_ENTRY(DrvBitBlt);
DDI_ENTRY(DrvCopyBits);
DDI_ENTRY(DrvTextOut);
DDI_ENTRY(DrvDestroyFont);
DDI_ENTRY(DrvStrokePath);
DDI_ENTRY(DrvLineTo);
DDI_ENTRY(DrvStretchBlt);
DDI_ENTRY(DrvStretchBltROP);
DDI_ENTRY(DrvTransparentBlt);
DDI_ENTRY(DrvAlphaBlend);
DDI_ENTRY(DrvGradientFill);
DDI_ENTRY(DrvRealizeBrush);
DDI_ENTRY(DrvDitherColor);
DDI_ENTRY(DrvCreateDeviceBitmap);
DDI_ENTRY(DrvDeleteDeviceBitmap);
DDI_ENTRY(DrvDeriveSurface);
DDI_ENTRY(DrvSaveScreenBits);
DDI_ENTRY(DrvSynchronizeSurface);
DDI_ENTRY(DrvSetPointerShape);
DDI_ENTRY(DrvMovePointer);

DDI_ENTRY(DrvGetDirectDrawInfo);
DDI_ENTRY(DrvEnableDirectDraw);
DDI_ENTRY(DrvDisableDirectDraw);
#undef DDI_ENTRY

// ---- Slots ----------------------------------------------------------------------------------------------------------

// The current implementations of the entries that can change while the driver is loaded. The graphics engine only
// ever sees forwarders through this table.
struct DdiSlots {
  PFN_DrvBitBlt BitBlt;
  PFN_DrvCopyBits CopyBits;
  PFN_DrvTextOut TextOut;
  PFN_DrvStrokePath StrokePath;
  PFN_DrvLineTo LineTo;
  PFN_DrvStretchBlt StretchBlt;
  PFN_DrvSetPointerShape SetPointerShape;
  PFN_DrvMovePointer MovePointer;
  PFN_DrvCreateDeviceBitmap CreateDeviceBitmap;
  PFN_DrvDeleteDeviceBitmap DeleteDeviceBitmap;
  PFN_DrvRealizeBrush RealizeBrush;
  PFN_DrvStretchBltROP StretchBltROP;
  PFN_DrvTransparentBlt TransparentBlt;
  PFN_DrvAlphaBlend AlphaBlend;
  PFN_DrvGradientFill GradientFill;
  PFN_DrvSynchronizeSurface SynchronizeSurface;
  PFN_DrvDeriveSurface DeriveSurface;
};
extern DdiSlots DdiSlotTable;

// Level 1 puts the tiling wrappers of desktops beyond 4064 pixels in front of eight drawing entries. Never lowered
// again: the wrappers hand smaller surfaces straight on.
inline constexpr LONG kLargestPlainDesktop = 4064;
void Set2dSlotLevel(LONG level);

std::remove_pointer_t<PFN_DrvBitBlt> OversizeBitBlt;
std::remove_pointer_t<PFN_DrvCopyBits> OversizeCopyBits;
std::remove_pointer_t<PFN_DrvTextOut> OversizeTextOut;
std::remove_pointer_t<PFN_DrvStrokePath> OversizeStrokePath;
std::remove_pointer_t<PFN_DrvLineTo> OversizeLineTo;
std::remove_pointer_t<PFN_DrvTransparentBlt> OversizeTransparentBlt;
std::remove_pointer_t<PFN_DrvAlphaBlend> OversizeAlphaBlend;
std::remove_pointer_t<PFN_DrvGradientFill> OversizeGradientFill;

// ---- State of the whole driver --------------------------------------------------------------------------------------

extern uint32_t SurfaceEnableCount;  // 1, and one for each desktop that was made or device that was enabled again
extern uint32_t DirectXVersion;      // last one that the DirectX runtime announced
