// What the rest of the driver reads of the configuration: effective values, computed from stored options, board
// parameters and facts about the board.
#pragma once

#include "driver/core/pdev.h"

// Settings of the board. Nobody reads those that are called BoardParam and a number.
enum class Setting : uint32_t {
  DebugPatches, AAMode, ThresholdAA, FragSize, ForceCompressedMask, AdjustZ, ResolveAlphaBlendedFrags,
  ResolveOnStencilOpChange, EnableZinit, ExtendedVolumeTexture, EnableZCompLumbra, ForceDepthToS8Z24Lumbra,
  DivByZeroRefRastLumbra, Use2DClearForceZUncompLumbra, UseZCompInMultContextLumbra,
  ZUncompAnd2DClearSceneInProgLumbra, ForceAGPTextures, AGPSize, SwapTexturesVidMemOptions, HwTransformLight,
  HwPureDevice, D3DEnable, PhysicalMemory, UseTextiled, VertexBuffers, HqCubemaps, DdBlitSoft, MemLevels,
  LightingType, CullNoneMode, TnLZFactor, VECacheMode, ForcePCIAllocation, GuardBandClipping, VertexShader,
  VertexShaderOptions, TessaryEnable, PerformCRegCheck, ClipReject, VolumetricShadow, ClippingType, TEEnable,
  TEPipeSelect, TEDefaultColor, TEMultiplePipes, TEFastTrilinear, TEFilteringOptions, TELodBias, TEDLFCounters,
  WideSpan, PolygonOffset, WideLines, SmoothWideLines, RCoordExpansion, LineStipple, TextureCompress, Debug, Overlay,
  Stereo, StereoDisplayMode, StereoDisplay, StereoZ, VSyncEvent, DMAWriteEvent, VeryFastDrawPixels, MultiMonitor,
  AlternateVendor, Version, ForceMonitor, ForceWindowIntensityInCD, ForceIntensityInCDLumbra, DisplayListMode,
  DitheringDefault, RoundAAPoints, ContextTraceDisabled, UseSystemMemForSecDma, IndependentBackBuffers,
  FastContextSwitching, TripleBuffer, HwPixelBuffer, ForceNonLocalTempBit, PolygonOptForVoxella,
  VertexArrayObjectSupport, FastTexLoadLuminance, SecondMemory, BmDebugFlags, BmDebugInfo, BmDbgOutLvl, MmFlags,
  VirtualMemory, PCIExCtrl, DdFlags, DdLockFlags, MmDebugFlags, MemoryLimit, IsPartitioned, Partitions,
  MirrorAspectMode, MirrorAspect, MirrorCut, MirrorDrawn, MirrorPacing, MirrorIgnoresPace, BoardParam47, BoardParam48,
  VSyncInt, DeepTargets, TintamaraFullScreen, TintamaraRender, Constant0, DxVaSupport, DxVaSupportIndicator,
  DxVaNineSupport, AlphaTextGamma, TextAntiAliasing, FlipOnVBlank, OGLTearingFree, DoublePointer, ReducePointerColours,
  DrawnPointer, PlainLayouts, HeadEvents, OverlayEnable, OverlayForcePitchEqualToWidth, WaitOnFieldFlip,
  OverlayAutoFlipEnable, OverlaySyncFlipEnable, OverlayEmulationEnable, VPEEnable, PVOutputAlwaysOn, np2Conditional,
  MipmapLodBias, TextureYUY2ForcePitchEqualToWidth, OverlayYUY2ForcePitchEqualToWidth,
  OffscreenPlainYUY2ForcePitchEqualToWidth, MultiOverlayPerProcess, NoAGPSurface, NonLocalToVideoBlit,
  ModeSubstituted, EqualPartitions, BoardParam174, OutputMask, ForceUYVYOffscreenPlainPermanentLock,
  Count
};
static_assert(static_cast<uint32_t>(Setting::Count) == 143);

// Settings of one head.
enum class HeadSetting : uint32_t {
  PuntAll2d, StretchBlt, SyncDrawingRate, SyncDrawingRateAuto, SyncDrawingRateMaxLagTime, MirrorMayAttach, BoardParam53,
  GreyPalette, NoOverlays, Count
};

// The value at the last evaluation; a plain read.
uint32_t SettingValue(const CDeviceFeatureSet* settings, Setting setting);
uint32_t SettingValue(const CPdevFeatureSet* settings, HeadSetting setting);
inline uint32_t SettingValue(const CPdev* pdev, Setting setting) {
  return SettingValue(pdev->adapter->settings, setting);
}
inline uint32_t SettingValue(const CPdev* pdev, HeadSetting setting) { return SettingValue(pdev->features, setting); }

// The option is the board's, but not every mode of a head can have overlays.
inline BOOL HasOverlays(const CPdev* pdev) {
  return SettingValue(pdev, Setting::OverlayEnable) && !SettingValue(pdev, HeadSetting::NoOverlays);
}

// TRUE when the board runs with engine virtual memory.
BOOL IsVirtualMemoryOn(const CDeviceFeatureSet* settings, const CAdapter* adapter);

BOOL ConfigModuleInit(CPdev* pdev);
void ConfigModuleCleanup(CPdev* pdev);
