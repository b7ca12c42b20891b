/*
 * Turns configuration options, miniport parameters and facts about the display mode into the
 * settings that the driver asks for. Two constant tables hold one row for each setting, and Build
 * makes a switch object from each row. Evaluating a switch takes two overridable steps: Read
 * fetches the raw value, and Effective fits it to the board, the head or another switch. The
 * adapter's set is evaluated before the set of a single device, whose switches may depend on it.
 * FeatureSetRefresh works in row order under the device lock, and SettingValue then only looks up
 * the result.
 */
#include "driver/core/features.h"

#include <iterator>

#include "driver/core/border.h"
#include "driver/core/chip_revision.h"
#include "driver/core/device_lock.h"
#include "driver/core/options.h"
#include "driver/core/requests.h"
#include "platform/board.h"

// Only the raw value gets a start value here, the option's default or 0. The effective value needs
// a device to ask and so comes with the first evaluation, which has to happen before anybody uses
// the setting.
CFeatureSwitch::CFeatureSwitch(uint32_t mask, CConfigOption* option, uint32_t parameter, const CFeatureSwitch* partner)
    : mask_(mask),
      rawValue_(option ? option->GetDefault() : 0),
      option_(option),
      parameter_(parameter),
      partner_(partner) {}

void CFeatureSwitch::Evaluate(CPdev* pdev) { Take(pdev, Read(pdev)); }

// Keeps the raw value beside the effective one. Effective is virtual, so a value handed in here
// passes the same limits as one that was read.
void CFeatureSwitch::Take(CPdev* pdev, uint32_t value) {
  rawValue_ = value;
  value_ = Effective(pdev, value);
}

// Without an option the last raw value is read back, which is 0 until Take is given another. That
// is how a row without a source works.
uint32_t CFeatureSwitch::Read(CPdev* pdev) { return option_ ? option_->ConfigOptionRead(pdev) : rawValue_; }

uint32_t CFeatureSwitch::Effective(CPdev*, uint32_t value) { return value; }

namespace {

constexpr uint32_t kSoftwareRegisters = 4;  // BmDebugFlags: registers are written through the software command path

uint32_t OwnHeadParam(CPdev* pdev, uint32_t id) { return MiniportGetHeadParam(pdev, id, pdev->headIndex); }

// ---- Options that the board limits ---------------------------------------------------------------------------------

class CVirtualMemorySwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  // Yields 0 or 1 whatever number the option holds: 5 becomes 1 on revision 32 and 0 on revision
  // 31. IsVirtualMemoryOn compares with 1 and relies on that.
  uint32_t Effective(CPdev* pdev, uint32_t value) override {
    return value != 0 && IsLatestChip(pdev->adapter->chipWord);
  }
};

class CStereoModeSwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  // An option that was decided wins over the board. For an undecided one stereoOff is asked first
  // and gives 0 even on a board with the stereo feature; without that feature the value stays
  // undecided, which readers must expect.
  uint32_t Effective(CPdev* pdev, uint32_t value) override {
    if (value != kUndecided) return value;
    if (pdev->shared->stereoOff) return 0;
    return pdev->shared->boardFeatures & kFeatureStereo ? 1 : kUndecided;
  }
};

class CChipLimitedSwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  // The lowest variant bit doesn't matter, but each other one turns the setting off: variants 0
  // and 1 keep the value, 2 and 3 give 0.
  uint32_t Effective(CPdev* pdev, uint32_t value) override { return ChipVariants(pdev->chipWord) & ~1u ? 0 : value; }
};

class CVolumeTextureSwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  // The option can only take the feature away. Where the board lacks it, no value of the option
  // brings it back.
  uint32_t Effective(CPdev* pdev, uint32_t value) override {
    return pdev->shared->boardFeatures & kFeatureVolumeTextures ? value : 0;
  }
};

class CCappedSwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  // Caps the value at 128, so 256 becomes 128 and 64 stays. The undecided mark has to be let
  // through by name, or the cap would turn it into an ordinary size.
  uint32_t Effective(CPdev*, uint32_t value) override { return value > 128 && value != kUndecided ? 128 : value; }
};

class CDxvaSwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  // Only the value 1 is checked against the head: it stays 1 when the head doesn't report the
  // parameter and becomes 0 when it does. Other values pass unchanged, so a 2 is still a 2 on a
  // head without a decoder.
  uint32_t Effective(CPdev* pdev, uint32_t value) override {
    return value == 1 ? !OwnHeadParam(pdev, kParameterNoDecoder) : value;
  }
};

// ---- Options that depend on another switch -------------------------------------------------------------------------

class CMaskedByLinkSwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  // Tests one bit of the partner and not its whole value: flags of 6 contain the 4 and give 0,
  // flags of 3 leave the value alone.
  uint32_t Effective(CPdev*, uint32_t value) override { return partner_->Value() & kSoftwareRegisters ? 0 : value; }
};

// Rows of this class form a chain. Bit 4 in BmDebugFlags makes TessaryEnable 0, this makes
// HwTransformLight 0, and that in turn makes HwPureDevice 0. It works in one pass because each
// partner has been evaluated by the time it is asked.
class CRequiresLinkSwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  uint32_t Effective(CPdev*, uint32_t value) override { return partner_->Value() ? value : 0; }
};

// ---- Parameters that the miniport reports --------------------------------------------------------------------------

class CBoardParamSwitch : public CFeatureSwitch {
 protected:
  using CFeatureSwitch::CFeatureSwitch;
  // These rows have no option, so the miniport is asked afresh at each evaluation and the raw
  // value of the last one plays no part.
  uint32_t Read(CPdev* pdev) override { return MiniportGetParam(pdev, parameter_); }
};

class CBoardParamLinkedSwitch : public CBoardParamSwitch {
 protected:
  using CBoardParamSwitch::CBoardParamSwitch;
  // The parameter belongs to the board, but the answer depends on the device that evaluates it.
  // Head 1 gets 0 unless it reports that it owns the spanning desktop; other heads are not asked.
  // Such a switch therefore belongs in the set of a single device, as in kHeadSwitches.
  uint32_t Effective(CPdev* pdev, uint32_t value) override {
    if (partner_->Value() & kSoftwareRegisters) return 0;
    return pdev->headIndex == 1 && !OwnHeadParam(pdev, kParameterSpanningOwner) ? 0 : value;
  }
};

class CBoardParamGatedSwitch final : public CBoardParamLinkedSwitch {
  using CBoardParamLinkedSwitch::CBoardParamLinkedSwitch;
  // Without second memory the answer is 0 at once. Otherwise the conditions of the base class
  // still apply, so the value has to pass both.
  uint32_t Effective(CPdev* pdev, uint32_t value) override {
    return pdev->shared->secondMemorySize ? CBoardParamLinkedSwitch::Effective(pdev, value) : 0;
  }
};

class CHeadParamSwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  // Unlike the board's parameters this one is asked for the device's own head, so two devices on
  // one board may get different values.
  uint32_t Read(CPdev* pdev) override { return OwnHeadParam(pdev, parameter_); }
  // The reported value counts only on a head that has a grey palette at all; elsewhere it is
  // replaced by 0.
  uint32_t Effective(CPdev* pdev, uint32_t value) override {
    return OwnHeadParam(pdev, kParameterHasGreyPalette) ? value : 0;
  }
};

// ---- Facts about the display mode ----------------------------------------------------------------------------------

class CModeSubstitutedSwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  // The raw value is ignored, here and in the other rows without a source that bring their own
  // Effective. The comparison makes a plain 0 or 1 of the flag bit.
  uint32_t Effective(CPdev* pdev, uint32_t) override { return (pdev->modeFlags & kModeSubstituted) != 0; }
};

// What the miniport makes of the device's size and depth in the current configuration. FALSE when it doesn't say.
BOOL QueryDisplayMode(CPdev* pdev, ModeRecord* answer) {
  struct Exchange {
    ApplyConfigRequest request;
    ApplyConfigReply reply;
  };
  Exchange* exchange = static_cast<Exchange*>(DevAlloc(sizeof(Exchange)));
  // No memory counts as no answer, so callers can't tell the two apart and treat both as a setting
  // of 0.
  if (!exchange) return FALSE;

  ApplyConfigRequest& request = exchange->request;
  request.mode.width = DisplayBorderOffsetX(pdev, pdev->width);
  request.mode.height = pdev->height;
  request.mode.bitsPerPixel = pdev->bitsPerPixel;
  uint32_t current = 0;
  // The order matters: the current configuration is fetched into the request before the request is
  // applied. A miniport that accepts the call may still mark its reply as not valid, so that is
  // tested as well.
  BOOL valid = MiniportRequest(pdev->miniport, kRequestCurrentConfig, &current, &request.config) &&
               MiniportApplyConfig(&pdev->miniport, &request, &exchange->reply) && exchange->reply.valid;
  // On failure the caller's record is left as it was, which for the callers here means
  // uninitialised. They have to test the result before they look at the record.
  if (valid) *answer = exchange->reply.mode;
  DevFree(exchange);
  return valid;
}

class CNoOverlaysSwitch final : public CFeatureSwitch {
  using CFeatureSwitch::CFeatureSwitch;
  // When the query fails the result is 0, and mode isn't read. A head with a grey palette also
  // gives 1, whatever its pixel mode, but only after a query that succeeded.
  uint32_t Effective(CPdev* pdev, uint32_t) override {
    ModeRecord mode;
    return QueryDisplayMode(pdev, &mode) &&
           (mode.pixelMode == kPixelModeNoOverlays || OwnHeadParam(pdev, kParameterHasGreyPalette));
  }
};

class COutputMaskSwitch final : public CFeatureSwitch {
  static constexpr uint32_t kOutputRecordBits = 0xC0000300;
  using CFeatureSwitch::CFeatureSwitch;
  // Despite the setting's name the result is 0 or 1 and not a mask, since & binds tighter than &&.
  // An output mask of 0x100 gives 1, one of 0x400 gives 0.
  uint32_t Effective(CPdev* pdev, uint32_t) override {
    ModeRecord mode;
    return QueryDisplayMode(pdev, &mode) && mode.outputMask & kOutputRecordBits;
  }
};

// ---- Tables --------------------------------------------------------------------------------------------------------

struct SwitchSource {
  // Both constructors convert implicitly, so a row can name either an option or the number of a
  // parameter in the same column. The member that isn't named keeps its default, and Option::Count
  // there means that no option is read.
  constexpr SwitchSource(Option o) : option(o) {}
  constexpr SwitchSource(uint32_t id) : parameter(id) {}
  Option option = Option::Count;
  uint32_t parameter = 0;
};
// For settings that stay 0 or that are worked out in Effective alone.
constexpr SwitchSource kNoSource(0u);

// A constructor has no address, so the tables store a pointer to an instance of this function
// instead. All instances share one signature, which lets one column hold any switch class.
template <class Switch>
CFeatureSwitch* Make(uint32_t mask, CConfigOption* option, uint32_t parameter, const CFeatureSwitch* partner) {
  return new Switch(mask, option, parameter, partner);
}

// One line of a table. The last two columns have defaults, so a row that hands its option through
// unchanged ends after the mask.
template <class Field>
struct SwitchRow {
  Field field;
  SwitchSource source;
  // The rounds in which the switch is evaluated; FeatureSetRefresh skips it when no bit matches.
  uint32_t mask;
  decltype(&Make<CFeatureSwitch>) make = Make<CFeatureSwitch>;
  // A device setting even in the table for heads, because Build looks partners up in the adapter's
  // set. Count stands for no partner.
  Setting partner = Setting::Count;
};

// A setting marked kAtStart is evaluated in the full round only. In the adapter's set it thus
// keeps its value while further devices come, whereas a kAlways setting may change with each of
// them.
constexpr uint32_t kAtStart = kSwitchAtStart, kAlways = kSwitchAtStart | kSwitchAtRefresh;

// In the order of evaluation: a switch comes after the one that it depends on.
// Nothing reads ThresholdAA, ForceCompressedMask, ResolveOnStencilOpChange, DivByZeroRefRastLumbra, PhysicalMemory,
// ZUncompAnd2DClearSceneInProgLumbra, MemLevels, LightingType, VolumetricShadow, TEDefaultColor, TEMultiplePipes,
// TEFastTrilinear, Debug, BmDebugInfo, BmDbgOutLvl, TextAntiAliasing, ForceUYVYOffscreenPlainPermanentLock,
// DrawnPointer, the BoardParams, and of the heads' settings PuntAll2d.
constexpr SwitchRow<Setting> kDeviceSwitches[] = {
    {Setting::DebugPatches, Option::DebugPatches, kAtStart},
    {Setting::SecondMemory, kParameterSecondMemory, kAtStart, Make<CBoardParamSwitch>},
    {Setting::BmDebugFlags, Option::BmDebugFlags, kAtStart},
    {Setting::MmFlags, Option::MmFlags, kAtStart},
    {Setting::VirtualMemory, Option::VirtualMemory, kAtStart, Make<CVirtualMemorySwitch>},
    {Setting::PCIExCtrl, Option::PCIExCtrl, kAtStart},
    {Setting::DdFlags, Option::DdFlags, kAlways},
    {Setting::DdLockFlags, Option::DdLockFlags, kAlways},
    {Setting::MmDebugFlags, Option::MmDebugFlags, kAlways},
    {Setting::MemoryLimit, kParameterMemoryLimit, kAtStart, Make<CBoardParamSwitch>},
    {Setting::AAMode, Option::AAMode, kAlways},
    {Setting::ThresholdAA, Option::ThresholdAA, kAlways},
    {Setting::FragSize, Option::FragSize, kAlways},
    {Setting::ForceCompressedMask, Option::ForceCompressedMask, kAlways},
    {Setting::AdjustZ, Option::AdjustZ, kAlways},
    {Setting::ResolveAlphaBlendedFrags, Option::ResolveAlphaBlendedFrags, kAlways},
    {Setting::ResolveOnStencilOpChange, Option::ResolveOnStencilOpChange, kAlways},
    {Setting::ForceAGPTextures, Option::ForceAGPTextures, kAlways},
    {Setting::AGPSize, Option::AGPSize, kAtStart, Make<CCappedSwitch>},
    {Setting::SwapTexturesVidMemOptions, Option::SwapTexturesVidMemOptions, kAlways},
    {Setting::EnableZinit, Option::EnableZinit, kAlways},
    {Setting::ExtendedVolumeTexture, Option::ExtendedVolumeTexture, kAlways, Make<CVolumeTextureSwitch>},
    {Setting::ForceNonLocalTempBit, Option::ForceNonLocalTempBit, kAlways},
    {Setting::EnableZCompLumbra, Option::EnableZCompLumbra, kAlways},
    {Setting::ForceDepthToS8Z24Lumbra, Option::ForceDepthToS8Z24Lumbra, kAlways},
    {Setting::DivByZeroRefRastLumbra, Option::DivByZeroRefRastLumbra, kAlways},
    {Setting::Use2DClearForceZUncompLumbra, Option::Use2DClearForceZUncompLumbra, kAlways},
    {Setting::UseZCompInMultContextLumbra, Option::UseZCompInMultContextLumbra, kAlways},
    {Setting::ZUncompAnd2DClearSceneInProgLumbra, Option::ZUncompAnd2DClearSceneInProgLumbra, kAlways},
    {Setting::PhysicalMemory, Option::PhysicalMemory, kAtStart},
    {Setting::HqCubemaps, Option::HqCubemaps, kAlways},
    {Setting::UseTextiled, Option::UseTextiled, kAlways},
    {Setting::VertexBuffers, Option::VertexBuffers, kAlways},
    {Setting::MemLevels, Option::MemLevels, kAlways},
    {Setting::LightingType, Option::LightingType, kAlways},
    {Setting::VECacheMode, Option::VECacheMode, kAlways},
    {Setting::CullNoneMode, Option::CullNoneMode, kAlways},
    {Setting::TnLZFactor, Option::TnLZFactor, kAlways},
    {Setting::ForcePCIAllocation, Option::ForcePCIAllocation, kAlways},
    {Setting::GuardBandClipping, Option::GuardBandClipping, kAlways},
    {Setting::VertexShader, Option::VertexShader, kAlways},
    {Setting::VertexShaderOptions, Option::VertexShaderOptions, kAlways},
    {Setting::TessaryEnable, Option::TessaryEnable, kAlways, Make<CMaskedByLinkSwitch>, Setting::BmDebugFlags},
    {Setting::HwTransformLight, Option::HwTransformLight, kAlways, Make<CRequiresLinkSwitch>, Setting::TessaryEnable},
    {Setting::np2Conditional, Option::np2Conditional, kAlways},
    {Setting::MipmapLodBias, Option::MipmapLodBias, kAlways},
    {Setting::HwPureDevice, Option::HwPureDevice, kAlways, Make<CRequiresLinkSwitch>, Setting::HwTransformLight},
    {Setting::D3DEnable, Option::D3DEnable, kAlways},
    {Setting::PerformCRegCheck, Option::PerformCRegCheck, kAtStart},
    {Setting::ClipReject, Option::ClipReject, kAlways},
    {Setting::VolumetricShadow, Option::VolumetricShadow, kAlways},
    {Setting::ClippingType, Option::ClippingType, kAtStart},
    {Setting::TEEnable, Option::TEEnable, kAlways},
    {Setting::TEPipeSelect, Option::TEPipeSelect, kAlways},
    {Setting::TEDefaultColor, Option::TEDefaultColor, kAlways},
    {Setting::TEMultiplePipes, Option::TEMultiplePipes, kAlways},
    {Setting::TEFastTrilinear, Option::TEFastTrilinear, kAlways},
    {Setting::TEFilteringOptions, Option::TEFilteringOptions, kAlways},
    {Setting::TELodBias, Option::TELodBias, kAlways},
    {Setting::TEDLFCounters, Option::TEDLFCounters, kAlways},
    {Setting::WideSpan, Option::WideSpan, kAlways},
    {Setting::PolygonOffset, Option::PolygonOffset, kAlways},
    {Setting::WideLines, Option::WideLines, kAlways},
    {Setting::SmoothWideLines, Option::SmoothWideLines, kAlways},
    {Setting::RCoordExpansion, Option::RCoordExpansion, kAlways},
    {Setting::LineStipple, Option::LineStipple, kAlways},
    {Setting::TextureCompress, Option::TextureCompress, kAlways},
    {Setting::DisplayListMode, Option::DisplayListMode, kAlways},
    {Setting::Debug, Option::Debug, kAlways},
    {Setting::Overlay, Option::Overlay, kAlways},
    {Setting::Stereo, Option::Stereo, kAlways},
    {Setting::StereoDisplayMode, Option::StereoDisplayMode, kAlways, Make<CStereoModeSwitch>},
    {Setting::StereoDisplay, Option::StereoDisplay, kAlways},
    {Setting::StereoZ, Option::StereoZ, kAlways},
    {Setting::VSyncEvent, Option::VSyncEvent, kAtStart},
    {Setting::DMAWriteEvent, Option::DMAWriteEvent, kAtStart, Make<CChipLimitedSwitch>},
    {Setting::VeryFastDrawPixels, Option::VeryFastDrawPixels, kAlways},
    {Setting::MultiMonitor, Option::MultiMonitor, kAlways},
    {Setting::AlternateVendor, Option::AlternateVendor, kAlways},
    {Setting::Version, Option::Version, kAlways},
    {Setting::ForceMonitor, Option::ForceMonitor, kAlways},
    {Setting::ForceWindowIntensityInCD, Option::ForceWindowIntensityInCD, kAlways},
    {Setting::ForceIntensityInCDLumbra, Option::ForceIntensityInCDLumbra, kAlways},
    {Setting::DitheringDefault, Option::DitheringDefault, kAlways},
    {Setting::RoundAAPoints, Option::RoundAAPoints, kAlways},
    {Setting::ContextTraceDisabled, Option::ContextTraceDisabled, kAlways},
    {Setting::UseSystemMemForSecDma, Option::UseSystemMemForSecDma, kAlways},
    {Setting::IndependentBackBuffers, Option::IndependentBackBuffers, kAlways},
    {Setting::FastContextSwitching, Option::FastContextSwitching, kAlways},
    {Setting::TripleBuffer, Option::TripleBuffer, kAlways},
    {Setting::HwPixelBuffer, Option::HwPixelBuffer, kAlways},
    {Setting::PolygonOptForVoxella, Option::PolygonOptForVoxella, kAlways},
    {Setting::VertexArrayObjectSupport, Option::VertexArrayObjectSupport, kAlways},
    {Setting::FastTexLoadLuminance, Option::FastTexLoadLuminance, kAlways},
    {Setting::DdBlitSoft, Option::DdBlitSoft, kAlways},
    {Setting::IsPartitioned, kParameterIsPartitioned, kAtStart, Make<CBoardParamSwitch>},
    {Setting::Partitions, kParameterPartitions, kAtStart, Make<CBoardParamSwitch>},
    {Setting::MirrorAspectMode, kParameterMirrorAspectMode, kAlways, Make<CBoardParamSwitch>},
    {Setting::MirrorAspect, kParameterMirrorAspect, kAlways, Make<CBoardParamSwitch>},
    {Setting::MirrorCut, kParameterMirrorCut, kAlways, Make<CBoardParamSwitch>},
    {Setting::MirrorDrawn, kParameterMirrorDrawn, kAlways, Make<CBoardParamSwitch>},
    {Setting::MirrorPacing, kParameterMirrorPacing, kAlways, Make<CBoardParamSwitch>},
    {Setting::MirrorIgnoresPace, kParameterMirrorPace, kAlways, Make<CBoardParamSwitch>},
    {Setting::BoardParam47, 47u, kAlways, Make<CBoardParamSwitch>},
    {Setting::BoardParam48, 48u, kAlways, Make<CBoardParamSwitch>},
    {Setting::BmDebugInfo, Option::BmDebugInfo, kAtStart},
    {Setting::BmDbgOutLvl, Option::BmDbgOutLvl, kAlways},
    {Setting::VSyncInt, Option::VSyncInt, kAlways},
    {Setting::DeepTargets, kParameterDeepTargets, kAlways, Make<CBoardParamSwitch>},
    {Setting::TintamaraFullScreen, Option::TintamaraFullScreen, kAlways},
    {Setting::TintamaraRender, Option::TintamaraRender, kAlways},
    {Setting::Constant0, kNoSource, kAtStart},
    {Setting::DxVaSupport, Option::DxVaSupport, kAlways, Make<CDxvaSwitch>},
    {Setting::DxVaSupportIndicator, Option::DxVaSupportIndicator, kAlways},
    {Setting::DxVaNineSupport, Option::DxVaNineSupport, kAlways},
    {Setting::AlphaTextGamma, Option::AlphaTextGamma, kAlways},
    {Setting::TextAntiAliasing, Option::TextAntiAliasing, kAlways},
    {Setting::FlipOnVBlank, Option::FlipOnVBlank, kAlways},
    {Setting::OGLTearingFree, Option::OGLTearingFree, kAlways},
    {Setting::DoublePointer, kParameterDoublePointer, kAlways, Make<CBoardParamSwitch>},
    {Setting::ReducePointerColours, kParameterReducePointerColours, kAlways, Make<CBoardParamSwitch>},
    {Setting::DrawnPointer, kParameterDrawnPointer, kAlways, Make<CBoardParamSwitch>},
    {Setting::ModeSubstituted, kNoSource, kAlways, Make<CModeSubstitutedSwitch>},
    {Setting::PlainLayouts, kParameterPlainLayouts, kAtStart, Make<CBoardParamSwitch>},
    {Setting::HeadEvents, kParameterHeadEvents, kAtStart, Make<CBoardParamSwitch>},
    {Setting::OverlayEnable, Option::OverlayEnable, kAlways},
    {Setting::OverlayForcePitchEqualToWidth, Option::OverlayForcePitchEqualToWidth, kAlways},
    {Setting::TextureYUY2ForcePitchEqualToWidth, Option::TextureYUY2ForcePitchEqualToWidth, kAlways},
    {Setting::OverlayYUY2ForcePitchEqualToWidth, Option::OverlayYUY2ForcePitchEqualToWidth, kAlways},
    {Setting::OffscreenPlainYUY2ForcePitchEqualToWidth, Option::OffscreenPlainYUY2ForcePitchEqualToWidth, kAlways},
    {Setting::MultiOverlayPerProcess, Option::MultiOverlayPerProcess, kAlways},
    {Setting::WaitOnFieldFlip, Option::WaitOnFieldFlip, kAlways},
    {Setting::OverlayAutoFlipEnable, Option::OverlayAutoFlipEnable, kAlways},
    {Setting::OverlaySyncFlipEnable, Option::OverlaySyncFlipEnable, kAlways},
    {Setting::OverlayEmulationEnable, Option::OverlayEmulationEnable, kAlways},
    {Setting::VPEEnable, Option::VPEEnable, kAtStart},
    {Setting::PVOutputAlwaysOn, Option::PVOutputAlwaysOn, kAlways},
    {Setting::NoAGPSurface, Option::NoAGPSurface, kAtStart},
    {Setting::NonLocalToVideoBlit, Option::NonLocalToVideoBlit, kAlways},
    {Setting::EqualPartitions, kParameterEqualPartitions, kAtStart, Make<CBoardParamSwitch>},
    {Setting::BoardParam174, 174u, kAtStart, Make<CBoardParamSwitch>},
    {Setting::OutputMask, kNoSource, kAlways, Make<COutputMaskSwitch>},
    {Setting::ForceUYVYOffscreenPlainPermanentLock, Option::ForceUYVYOffscreenPlainPermanentLock, kAlways},
};

// Each device gets its own switches from this table. No row depends on another row of it, so the
// order is free here, but the adapter's settings must have been evaluated before.
constexpr SwitchRow<HeadSetting> kHeadSwitches[] = {
    {HeadSetting::PuntAll2d, Option::PuntAll2d, kAlways},
    {HeadSetting::StretchBlt, Option::StretchBlt, kAlways},
    {HeadSetting::SyncDrawingRate, Option::SyncDrawingRate, kAlways},
    {HeadSetting::SyncDrawingRateAuto, Option::SyncDrawingRateAuto, kAlways},
    {HeadSetting::SyncDrawingRateMaxLagTime, Option::SyncDrawingRateMaxLagTime, kAlways},
    {HeadSetting::MirrorMayAttach, kParameterMirrorMayAttach, kAlways, Make<CBoardParamLinkedSwitch>,
     Setting::BmDebugFlags},
    {HeadSetting::BoardParam53, 53u, kAlways, Make<CBoardParamGatedSwitch>, Setting::BmDebugFlags},
    {HeadSetting::GreyPalette, kParameterGreyPalette, kAtStart, Make<CHeadParamSwitch>},
    {HeadSetting::NoOverlays, kNoSource, kAlways, Make<CNoOverlaysSwitch>},
};

// Proves at compile time that Build fills each slot of the switches array, so that SettingValue
// can index it without looking for null. A setting added to the enumeration without a row stops
// the build here.
template <class Field, uint32_t kRows>
constexpr bool EveryFieldHasOneRow(const SwitchRow<Field> (&rows)[kRows]) {
  constexpr uint32_t kFields = static_cast<uint32_t>(Field::Count);
  bool seen[kFields] = {};
  for (const SwitchRow<Field>& row : rows) {
    bool& field = seen[static_cast<uint32_t>(row.field)];
    if (field) return false;
    field = true;
  }
  // No field was seen twice, so equal numbers of rows and fields mean that none is left out. The
  // second test makes sure that FeatureSetAdd finds room for each switch that Build makes.
  return kRows == kFields && kRows <= CFeatureSet::kListRoom;
}
static_assert(EveryFieldHasOneRow(kDeviceSwitches) && EveryFieldHasOneRow(kHeadSwitches));

// Guards the order that both Build and FeatureSetRefresh need: Build copies the partner's pointer,
// and evaluation reads the partner's value. With HwTransformLight above TessaryEnable this would
// be false.
constexpr bool PartnersComeFirst() {
  bool seen[static_cast<uint32_t>(Setting::Count) + 1] = {};
  // The extra slot stands for no partner and counts as seen from the start, so rows without one
  // always pass.
  seen[static_cast<uint32_t>(Setting::Count)] = true;
  for (const SwitchRow<Setting>& row : kDeviceSwitches) {
    if (!seen[static_cast<uint32_t>(row.partner)]) return false;
    // Marked after the test, so a row that names itself as its partner fails too.
    seen[static_cast<uint32_t>(row.field)] = true;
  }
  return true;
}
static_assert(PartnersComeFirst());

// Makes the switches of one table but evaluates none of them. For the adapter's set, partners is
// the very set under construction, which works because a partner's slot is filled in an earlier
// round. FALSE means that a switch was refused; those made before it are then destroyed.
template <class Field, uint32_t kRows>
BOOL Build(CFeatureSet* set, CFeatureSwitch** switches, const SwitchRow<Field> (&rows)[kRows],
           const CConfigTable& options, const CDeviceFeatureSet* partners) {
  for (const SwitchRow<Field>& row : rows) {
    CConfigOption* option = row.source.option == Option::Count ? nullptr : options[row.source.option];
    auto* partner = row.partner == Setting::Count ? nullptr : partners->switches[static_cast<uint32_t>(row.partner)];
    CFeatureSwitch* made = row.make(row.mask, option, row.source.parameter, partner);
    if (!made) {
      FeatureSetDestroyAll(set);
      return FALSE;
    }
    switches[static_cast<uint32_t>(row.field)] = made;
    // The list keeps the row order for refreshing and owns the switches; the array above only
    // finds them by setting. The result needs no test, since the table is known to fit.
    FeatureSetAdd(set, made);
  }
  return TRUE;
}

}  // namespace

CFeatureSet::~CFeatureSet() { FeatureSetDestroyAll(this); }

// A constructor can't return a result, so it goes out through ok.
CDeviceFeatureSet::CDeviceFeatureSet(BOOL* ok, CPdev* pdev) {
  *ok = Build(this, switches, kDeviceSwitches, *pdev->adapter->configTable, this);
}

// Needs the adapter's set complete, because the partners of this table are taken from there.
CPdevFeatureSet::CPdevFeatureSet(BOOL* ok, CPdev* pdev) {
  *ok = Build(this, switches, kHeadSwitches, *pdev->adapter->configTable, pdev->adapter->settings);
}

// On TRUE the set owns the switch and will delete it. On FALSE the list is full and the switch is
// still the caller's.
BOOL FeatureSetAdd(CFeatureSet* set, CFeatureSwitch* feature) {
  if (set->count == CFeatureSet::kListRoom) return FALSE;
  set->list[set->count++] = feature;
  return TRUE;
}

// A switch takes part when it shares at least one bit with the mask. Going through the list from
// the front gives each switch a partner that is already up to date in this round.
void FeatureSetRefresh(CFeatureSet* set, CPdev* pdev, uint32_t mask) {
  DevLockExpect(pdev->adapter);
  for (uint32_t i = 0; i < set->count; ++i)
    if (set->list[i]->Mask() & mask) set->list[i]->Evaluate(pdev);
}

void FeatureSetDestroyAll(CFeatureSet* set) {
  for (uint32_t i = 0; i < set->count; ++i) delete set->list[i];
  // A set whose Build failed comes here a second time from its destructor. With the count at 0
  // that call deletes nothing twice.
  set->count = 0;
}

uint32_t SettingValue(const CDeviceFeatureSet* settings, Setting setting) {
  return settings->switches[static_cast<uint32_t>(setting)]->Value();
}

uint32_t SettingValue(const CPdevFeatureSet* settings, HeadSetting setting) {
  return settings->switches[static_cast<uint32_t>(setting)]->Value();
}

// The setting alone isn't enough: the attach word in the block shared with the miniport has to be
// exactly 1 too.
BOOL IsVirtualMemoryOn(const CDeviceFeatureSet* settings, const CAdapter* adapter) {
  return SettingValue(settings, Setting::VirtualMemory) == 1 && adapter->shared->attachWord == 1;
}

// Builds in the order of dependence: the option table, the adapter's switches that read it, then
// the device's switches that may ask those. Each failure goes through ConfigModuleCleanup, which
// deletes pdev->features, so that pointer has to be null or valid on entry.
BOOL ConfigModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  BOOL ok = FALSE;
  if (IsSolePdev(pdev)) {
    // Cleared first, because a failure with the option table leads to a cleanup that deletes this
    // pointer.
    adapter->settings = nullptr;
    adapter->configTable = new CConfigTable;
    if (!adapter->configTable || !ConfigTableBuild(adapter->configTable, pdev)) {
      ConfigModuleCleanup(pdev);
      return FALSE;
    }
    adapter->settings = new CDeviceFeatureSet(&ok, pdev);
    // ok starts as FALSE and becomes TRUE only through a complete Build, so this one test covers
    // the set and all its switches.
    if (!ok) {
      ConfigModuleCleanup(pdev);
      return FALSE;
    }
    FeatureSetRefresh(adapter->settings, pdev, kSwitchAll);
  } else {
    // The adapter's set exists already and serves the other devices too, so only the settings
    // meant for refreshing are read again, now with this device as the one that asks.
    FeatureSetRefresh(adapter->settings, pdev, kSwitchAtRefresh);
  }

  ok = FALSE;
  pdev->features = new CPdevFeatureSet(&ok, pdev);
  if (!ok) {
    ConfigModuleCleanup(pdev);
    return FALSE;
  }
  // The set is new and nothing in it has been evaluated, so the full round is needed even when the
  // adapter's set was only refreshed.
  FeatureSetRefresh(pdev->features, pdev, kSwitchAll);

  // BmDebugFlags is a start setting, so later devices arrive at the same mode as the first. Flags
  // of 5 contain the 4 and turn it on.
  adapter->registerMode = (SettingValue(adapter->settings, Setting::BmDebugFlags) & kSoftwareRegisters) != 0;
  return TRUE;
}

// The shared table and switches go only with the sole device, the device's own switches each time.
// Options and partners disappear before the switches that point to them, so a switch must not use
// either while it is destroyed.
void ConfigModuleCleanup(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (IsSolePdev(pdev)) {
    ConfigTableDelete(adapter->configTable);
    adapter->configTable = nullptr;
    delete adapter->settings;
    adapter->settings = nullptr;
  }
  delete pdev->features;
  pdev->features = nullptr;
}
