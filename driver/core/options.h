// The stored configuration of a board. Every option is a value of the display device that only the miniport can reach;
// the rest of the driver reads settings (settings.h), which are computed from options.
#pragma once

#include <string_view>

#include "driver/core/pdev.h"

enum class Option : uint32_t {
  AAMode, ThresholdAA, FragSize, ForceCompressedMask, ResolveAlphaBlendedFrags, AdjustZ, ResolveOnStencilOpChange,
  ForceAGPTextures, AGPSize, SwapTexturesVidMemOptions, HwTransformLight, HwPureDevice, EnableZinit, PhysicalMemory,
  ExtendedVolumeTexture, EnableZCompLumbra, ForceDepthToS8Z24Lumbra, DivByZeroRefRastLumbra,
  Use2DClearForceZUncompLumbra, UseZCompInMultContextLumbra, ZUncompAnd2DClearSceneInProgLumbra, UseTextiled,
  VertexBuffers, DebugPatches, HqCubemaps, DdBlitSoft, MemLevels, D3DEnable, LightingType, CullNoneMode, TnLZFactor,
  VECacheMode, ForcePCIAllocation, GuardBandClipping, VertexShader, VertexShaderOptions, TessaryEnable,
  PerformCRegCheck, ClipReject, VolumetricShadow, ClippingType, TEEnable, TEPipeSelect, TEDefaultColor,
  TEMultiplePipes, TEFastTrilinear, TEFilteringOptions, TELodBias, TEDLFCounters, WideSpan, PolygonOffset, WideLines,
  SmoothWideLines, RCoordExpansion, LineStipple, TextureCompress, Debug, Overlay, Stereo, StereoDisplayMode,
  StereoDisplay, StereoZ, VSyncEvent, DMAWriteEvent, VeryFastDrawPixels, MultiMonitor, AlternateVendor, Version,
  ForceMonitor, ForceWindowIntensityInCD, ForceIntensityInCDLumbra, DisplayListMode, DitheringDefault, RoundAAPoints,
  ContextTraceDisabled, UseSystemMemForSecDma, IndependentBackBuffers, FastContextSwitching, TripleBuffer,
  HwPixelBuffer, PolygonOptForVoxella, VertexArrayObjectSupport, FastTexLoadLuminance, PuntAll2d, StretchBlt,
  SyncDrawingRate, SyncDrawingRateAuto, SyncDrawingRateMaxLagTime, BmDebugFlags, BmDebugInfo, BmDbgOutLvl, MmFlags,
  VirtualMemory, PCIExCtrl, MmDebugFlags, ForceNonLocalTempBit, DdFlags, DdLockFlags, VSyncInt, TintamaraFullScreen,
  TintamaraRender, DxVaSupport, DxVaSupportIndicator, DxVaNineSupport, AlphaTextGamma, TextAntiAliasing, FlipOnVBlank,
  OGLTearingFree, OverlayEnable, OverlayForcePitchEqualToWidth, WaitOnFieldFlip, OverlayAutoFlipEnable,
  OverlaySyncFlipEnable, OverlayEmulationEnable, VPEEnable, PVOutputAlwaysOn, np2Conditional, MipmapLodBias,
  TextureYUY2ForcePitchEqualToWidth, OverlayYUY2ForcePitchEqualToWidth, OffscreenPlainYUY2ForcePitchEqualToWidth,
  MultiOverlayPerProcess, NoAGPSurface, NonLocalToVideoBlit, ForceUYVYOffscreenPlainPermanentLock,
  Count
};
inline constexpr uint32_t kOptions = static_cast<uint32_t>(Option::Count);
static_assert(kOptions == 125);

// Default of options that nobody has set: the driver decides.
inline constexpr uint32_t kUndecided = 0xFFFFFFFF;

// Name of a stored value, "section.name", filled up with zeros.
using ValueKey = char[sizeof(ValueReadRequest::key)];

class CConfigOption : public DevObject {
 public:
  // *ok is FALSE when memory is refused.
  CConfigOption(BOOL* ok, std::string_view section, std::string_view name, uint32_t flags, uint32_t defaultValue);
  virtual ~CConfigOption();
  CConfigOption(const CConfigOption&) = delete;
  CConfigOption& operator=(const CConfigOption&) = delete;

  // The stored value, or the default when there is none. Asks the miniport every time.
  uint32_t ConfigOptionRead(CPdev* pdev) const;
  // The same; FALSE when the miniport refuses to say.
  BOOL ConfigOptionQuery(CPdev* pdev, uint32_t* value) const;
  // TRUE when the value was stored. Settings take it when they are next evaluated.
  BOOL ConfigOptionWrite(CPdev* pdev, uint32_t value) const;
  uint32_t GetDefault() const { return default_; }

 private:
  BOOL BuildKey(ValueKey& key) const;

  char* section_;
  char* name_;
  uint32_t flags_;
  uint32_t default_;
};

// A number.
class CValueOption final : public CConfigOption {
  using CConfigOption::CConfigOption;
};

// A switch: 0 or 1.
class CFlagOption final : public CConfigOption {
  using CConfigOption::CConfigOption;
};

struct CConfigTable : DevObject {
  static constexpr uint32_t kListRoom = 160;

  CConfigOption* slots[kOptions] = {};
  CConfigOption* list[kListRoom] = {};  // owns the options
  uint32_t count = 0;

  CConfigOption* operator[](Option option) const { return slots[static_cast<uint32_t>(option)]; }
};

// Creates the board's options; defaults that depend on the board are taken from the device. FALSE when memory is
// refused: the table is then empty.
BOOL ConfigTableBuild(CConfigTable* table, CPdev* pdev);
void ConfigTableDelete(CConfigTable* table);
BOOL ConfigListAdd(CConfigTable* table, CConfigOption* option);
void ConfigListClear(CConfigTable* table);

// Stores a value under "section.name".
BOOL RegValueWriteIoctl(CPdev* pdev, const ValueKey& key, uint32_t flags, const void* data, uint32_t size);
