/*
 * Defines the driver's options with their defaults, and reads and writes their stored values
 * through the miniport. ConfigTableBuild turns each row of kOptionRows into an option object,
 * which goes into the table's list, for ownership, and into its slot, for lookup. Building stores
 * defaults and reads nothing: a stored value is fetched anew on every ConfigOptionRead or
 * ConfigOptionQuery. Both directions address a value by a key of the form section.name, made by
 * BuildKey, and by the same two selectors.
 */
#include "driver/core/options.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "driver/core/chip_revision.h"
#include "driver/core/requests.h"

namespace {

// Defaults that depend on the board.

bool HasLateRevision(const CPdev* pdev) { return IsLaterChip(pdev->chipWord); }

// Options hold 32 bits, so the float travels as its bit pattern: 4.0f becomes 0x40800000, not 4.
uint32_t FragSizeDefault(const CPdev* pdev) { return std::bit_cast<uint32_t>(HasLateRevision(pdev) ? 5.4f : 4.0f); }

// The masks bind tighter than the logical and. The result is 1 when at least one of chipWord's
// bits 6 to 9 is set and clearOptions has bit 3; otherwise it is 0.
uint32_t EnableZinitDefault(const CPdev* pdev) { return pdev->chipWord & 0x3C0 && pdev->shared->clearOptions & 8; }

// The two values differ in bits 15 to 19, which are clear when chipWord has bit 4.
uint32_t MemLevelsDefault(const CPdev* pdev) { return pdev->chipWord & 0x10 ? 0x3FF00842 : 0x3FFF8842; }

// Only the low half counts: a clockB of 0x000200C8 is compared as 200 and gives 1, while exactly
// 150 gives 0.
uint32_t D3DEnableDefault(const CPdev* pdev) { return (pdev->shared->clockB & 0xFFFF) > 150; }

// Bits 6 to 15 decide: a chipWord of 0x3F gives 0, 0x40 gives 1.
uint32_t CullNoneModeDefault(const CPdev* pdev) { return (pdev->chipWord & 0xFFC0) != 0; }

// Later revisions get bits 17 to 20 in addition.
uint32_t TEDLFCountersDefault(const CPdev* pdev) { return HasLateRevision(pdev) ? 0x1E4087 : 0x4087; }

// Decides whether ConfigTableBuild makes a CValueOption or a CFlagOption. The default is a 32-bit
// number for both.
enum OptionKind : uint32_t { kValue, kFlag };

// What is needed to create one option. Section and name together form the key of the stored value,
// so changing either one makes the driver look for the value elsewhere.
struct OptionRow {
  Option slot;
  std::string_view section;
  std::string_view name;
  OptionKind kind;
  // Not read when boardDefault is set; such rows carry 0 here.
  uint32_t defaultValue;
  uint32_t (*boardDefault)(const CPdev* pdev) = nullptr;  // in place of defaultValue
};

// In the order in which the options are created.
constexpr OptionRow kOptionRows[] = {
    {Option::AAMode, "3D", "AAMode", kValue, 82},
    {Option::ThresholdAA, "3D", "ThresholdAA", kValue, 0x7FFFFF},
    {Option::FragSize, "3D", "FragSize", kValue, 0, FragSizeDefault},
    {Option::ForceCompressedMask, "3D", "ForceCompressedMask", kFlag, 1},
    {Option::ResolveOnStencilOpChange, "3D", "ResolveOnStencilOpChange", kFlag, 1},
    {Option::AdjustZ, "3D", "AdjustZ", kFlag, 0},
    {Option::ResolveAlphaBlendedFrags, "3D", "ResolveAlphaBlendedFrags", kFlag, 0},
    {Option::ForceAGPTextures, "3D", "ForceAGPTextures", kFlag, 0},
    {Option::AGPSize, "3D", "AGPSize", kValue, kUndecided},
    {Option::SwapTexturesVidMemOptions, "DirectX", "SwapTexturesVidMemOptions", kFlag, 0},
    {Option::HwTransformLight, "3D", "HwTransformLight", kFlag, 1},
    {Option::np2Conditional, "DirectX", "np2Conditional", kFlag, 0},
    {Option::MipmapLodBias, "DirectX", "MipmapLodBias", kFlag, 0},
    {Option::HwPureDevice, "DirectX", "HwPureDevice", kFlag, 1},
    {Option::EnableZinit, "3D", "EnableZinit", kFlag, 0, EnableZinitDefault},
    {Option::EnableZCompLumbra, "3D", "EnableZCompLumbra", kFlag, 0},
    {Option::ForceDepthToS8Z24Lumbra, "3D", "ForceDepthToS8Z24Lumbra", kFlag, 0},
    {Option::DivByZeroRefRastLumbra, "3D", "DivByZeroRefRastLumbra", kFlag, 1},
    {Option::Use2DClearForceZUncompLumbra, "3D", "Use2DClearForceZUncompLumbra", kFlag, 0},
    {Option::UseZCompInMultContextLumbra, "3D", "UseZCompInMultContextLumbra", kFlag, 1},
    {Option::ZUncompAnd2DClearSceneInProgLumbra, "3D", "ZUncompAnd2DClearSceneInProgLumbra", kFlag, 0},
    {Option::PhysicalMemory, "System", "PhysicalMemory", kValue, 256},
    {Option::ExtendedVolumeTexture, "3D", "ExtendedVolumeTexture", kFlag, 1},
    {Option::HqCubemaps, "3D", "HqCubemaps", kFlag, 0},
    {Option::UseTextiled, "3D", "UseTextiled", kFlag, 1},
    {Option::VertexBuffers, "DirectX", "VertexBuffers", kValue, 1},
    {Option::MemLevels, "3D", "MemLevels", kValue, 0, MemLevelsDefault},
    {Option::LightingType, "3D", "LightingType", kValue, 1},
    {Option::VECacheMode, "3D", "VECacheMode", kFlag, 1},
    {Option::CullNoneMode, "3D", "CullNoneMode", kValue, 0, CullNoneModeDefault},
    {Option::TnLZFactor, "DirectX", "TnLZFactor", kValue, 1},
    {Option::ForcePCIAllocation, "3D", "ForcePCIAllocation", kFlag, 0},
    {Option::GuardBandClipping, "3D", "GuardBandClipping", kValue, 2},
    {Option::VertexShader, "DirectX", "VertexShader", kFlag, 1},
    {Option::D3DEnable, "3D", "D3DEnable", kFlag, 0, D3DEnableDefault},
    {Option::VertexShaderOptions, "3D", "VertexShaderOptions", kValue, 17},
    {Option::TessaryEnable, "3D", "TessaryEnable", kFlag, 1},
    {Option::PerformCRegCheck, "3D", "PerformCRegCheck", kFlag, 0},
    {Option::ClipReject, "3D", "ClipReject", kFlag, 0},
    {Option::VolumetricShadow, "3D", "VolumetricShadow", kValue, 1},
    {Option::ClippingType, "3D", "ClippingType", kValue, 0},
    {Option::TEEnable, "3D", "TEEnable", kFlag, 1},
    {Option::TEPipeSelect, "3D", "TEPipeSelect", kValue, 4},
    {Option::TEDefaultColor, "3D", "TEDefaultColor", kValue, 0xFFFF80C0},
    {Option::TEMultiplePipes, "3D", "TEMultiplePipes", kValue, 7},
    {Option::TEFastTrilinear, "3D", "TEFastTrilinear", kFlag, 0},
    {Option::TEFilteringOptions, "3D", "TEFilteringOptions", kValue, 0xFFFFFF},
    {Option::TELodBias, "3D", "TELodBias", kValue, 0},
    {Option::TEDLFCounters, "3D", "TEDLFCounters", kValue, 0, TEDLFCountersDefault},
    {Option::WideSpan, "OGL", "WideSpan", kFlag, 0},
    {Option::PolygonOffset, "OGL", "PolygonOffset", kFlag, 1},
    {Option::WideLines, "OGL", "WideLines", kFlag, 1},
    {Option::SmoothWideLines, "OGL", "SmoothWideLines", kFlag, 1},
    {Option::RCoordExpansion, "OGL", "RCoordExpansion", kFlag, 0},
    {Option::LineStipple, "OGL", "LineStipple", kValue, 1},
    {Option::TextureCompress, "OGL", "TextureCompress", kValue, 0},
    {Option::DisplayListMode, "OGL", "DisplayListMode", kValue, 0x100014},
    {Option::Debug, "OGL", "Debug", kValue, 0},
    {Option::Overlay, "OGL", "Overlay", kFlag, 0},
    {Option::Stereo, "OGL", "Stereo", kFlag, 0},
    {Option::StereoDisplay, "OGL", "StereoDisplay", kValue, kUndecided},
    {Option::StereoZ, "OGL", "StereoZ", kFlag, 0},
    {Option::StereoDisplayMode, "OGL", "StereoDisplayMode", kValue, kUndecided},
    {Option::VSyncEvent, "OGL", "VSyncEvent", kFlag, 1},
    {Option::DMAWriteEvent, "OGL", "DMAWriteEvent", kFlag, 0},
    {Option::VeryFastDrawPixels, "OGL", "VeryFastDrawPixels", kFlag, 1},
    {Option::MultiMonitor, "OGL", "MultiMonitor", kFlag, 1},
    {Option::AlternateVendor, "OGL", "AlternateVendor", kFlag, 0},
    {Option::Version, "OGL", "Version", kValue, 0x103},
    {Option::ForceMonitor, "OGL", "ForceMonitor", kValue, 0},
    {Option::ForceWindowIntensityInCD, "OGL", "ForceWindowIntensityInCD", kFlag, 0},
    {Option::ForceIntensityInCDLumbra, "OGL", "ForceIntensityInCDLumbra", kFlag, 0},
    {Option::DitheringDefault, "OGL", "DitheringDefault", kFlag, 1},
    {Option::RoundAAPoints, "OGL", "RoundAAPoints", kFlag, 1},
    {Option::ContextTraceDisabled, "OGL", "ContextTraceDisabled", kFlag, 0},
    {Option::UseSystemMemForSecDma, "OGL", "UseSystemMemForSecDma", kFlag, 0},
    {Option::IndependentBackBuffers, "OGL", "IndependentBackBuffers", kFlag, 0},
    {Option::FastContextSwitching, "OGL", "FastContextSwitching", kFlag, 0},
    {Option::TripleBuffer, "OGL", "TripleBuffer", kFlag, 0},
    {Option::HwPixelBuffer, "OGL", "HwPixelBuffer", kFlag, 0},
    {Option::PolygonOptForVoxella, "OGL", "PolygonOptForVoxella", kFlag, 0},
    {Option::VertexArrayObjectSupport, "OGL", "VertexArrayObjectSupport", kFlag, 1},
    {Option::FastTexLoadLuminance, "OGL", "FastTexLoadLuminance", kFlag, 0},
    {Option::PuntAll2d, "DisplayDriver", "PuntAll2d", kFlag, 0},
    {Option::StretchBlt, "DisplayDriver", "StretchBlt", kFlag, 0},
    {Option::SyncDrawingRate, "DisplayDriver", "SyncDrawingRate", kValue, 0},
    {Option::SyncDrawingRateAuto, "DisplayDriver", "SyncDrawingRateAuto", kFlag, 1},
    {Option::SyncDrawingRateMaxLagTime, "DisplayDriver", "SyncDrawingRateMaxLagTime", kValue, 25},
    {Option::MmFlags, "System", "MmFlags", kValue, 10},
    {Option::VirtualMemory, "System", "VirtualMemory", kValue, kUndecided},
    {Option::PCIExCtrl, "System", "PCIExCtrl", kValue, 4},
    {Option::ForceNonLocalTempBit, "System", "ForceNonLocalTempBit", kFlag, 0},
    {Option::DdFlags, "DirectX", "DdFlags", kValue, 0},
    {Option::DdLockFlags, "DirectX", "DdLockFlags", kValue, 31},
    {Option::MmDebugFlags, "System", "MmDebugFlags", kValue, 0},
    {Option::BmDebugFlags, "System", "BmDebugFlags", kValue, 0},
    {Option::BmDebugInfo, "System", "BmDebugInfo", kValue, 0},
    {Option::BmDbgOutLvl, "System", "BmDbgOutLvl", kValue, 0},
    {Option::DdBlitSoft, "3D", "DdBlitSoft", kFlag, 0},
    {Option::DebugPatches, "System", "DebugPatches", kValue, 0},
    {Option::VSyncInt, "System", "VSyncInt", kFlag, 0},
    {Option::TintamaraFullScreen, "3D", "TintamaraFullScreen", kFlag, 0},
    {Option::TintamaraRender, "3D", "TintamaraRender", kFlag, 0},
    {Option::DxVaSupport, "DirectX", "DxVaSupport", kFlag, 1},
    {Option::DxVaSupportIndicator, "DirectX", "DxVaSupportIndicator", kFlag, 0},
    {Option::DxVaNineSupport, "DirectX", "DxVaNineSupport", kFlag, 1},
    {Option::AlphaTextGamma, "DisplayDriver", "AlphaTextGamma", kValue, 20},
    {Option::TextAntiAliasing, "DisplayDriver", "TextAntiAliasing", kFlag, 1},
    {Option::FlipOnVBlank, "3D", "FlipOnVBlank", kValue, 3},
    {Option::OGLTearingFree, "3D", "OGLTearingFree", kValue, 0},
    {Option::OverlayEnable, "DirectX", "OverlayEnable", kFlag, 1},
    {Option::OverlayForcePitchEqualToWidth, "DirectX", "OverlayForcePitchEqualToWidth", kFlag, 1},
    {Option::TextureYUY2ForcePitchEqualToWidth, "DirectX", "TextureYUY2ForcePitchEqualToWidth", kFlag, 0},
    {Option::OverlayYUY2ForcePitchEqualToWidth, "DirectX", "OverlayYUY2ForcePitchEqualToWidth", kFlag, 0},
    {Option::OffscreenPlainYUY2ForcePitchEqualToWidth, "DirectX", "OffscreenPlainYUY2ForcePitchEqualToWidth", kFlag, 0},
    {Option::MultiOverlayPerProcess, "DirectX", "MultiOverlayPerProcess", kFlag, 1},
    {Option::WaitOnFieldFlip, "DirectX", "WaitOnFieldFlip", kFlag, 1},
    {Option::OverlayAutoFlipEnable, "DirectX", "OverlayAutoFlipEnable", kFlag, 0},
    {Option::OverlaySyncFlipEnable, "DirectX", "OverlaySyncFlipEnable", kFlag, 1},
    {Option::OverlayEmulationEnable, "DirectX", "OverlayEmulationEnable", kFlag, 0},
    {Option::VPEEnable, "DirectX", "VPEEnable", kFlag, 0},
    {Option::PVOutputAlwaysOn, "DirectX", "PVOutputAlwaysOn", kValue, 2},
    {Option::NoAGPSurface, "DirectX", "NoAGPSurface", kFlag, 0},
    {Option::NonLocalToVideoBlit, "DirectX", "NonLocalToVideoBlit", kFlag, 0},
    {Option::ForceUYVYOffscreenPlainPermanentLock, "DirectX", "ForceUYVYOffscreenPlainPermanentLock", kFlag, 1},
};

// No slot occurs twice and there are as many rows as slots, so none is left out. Two rows for one
// slot would make the later option replace the earlier one in the table's slots; a missing row
// would leave a slot that ConfigTableBuild never fills.
constexpr bool EverySlotHasOneRow() {
  bool seen[kOptions] = {};
  for (const OptionRow& row : kOptionRows) {
    bool& slot = seen[static_cast<uint32_t>(row.slot)];
    if (slot) return false;
    slot = true;
  }
  return std::size(kOptionRows) == kOptions;
}
// Checked at compile time, so a new option without a row doesn't build. The second condition lets
// ConfigTableBuild ignore the result of ConfigListAdd: a list that starts empty has room for all
// rows.
static_assert(EverySlotHasOneRow() && kOptions <= CConfigTable::kListRoom);

// Null when memory is refused. A string_view needs no terminator, but BuildKey reads up to one. It
// comes from DevAlloc, which zeroes the block: for "AAMode" 7 bytes are allocated and 6 copied,
// and the last stays 0.
char* CopyText(std::string_view text) {
  char* copy = static_cast<char*>(DevAlloc(text.size() + 1));
  if (copy) MemCopyBytes(copy, text.data(), text.size());
  return copy;
}

// Shared by the read and the write request, so that both reach the same value. The key is a
// reference to an array, so sizeof gives its full size and the zeros behind the text are copied
// too.
template <class Request>
void AddressValue(Request* request, const ValueKey& key) {
  MemCopyBytes(request->key, key, sizeof(key));
  request->selector1 = kOptionSelector1;
  request->selector2 = kOptionSelector2;
}

}  // namespace

// Copies both texts, so the caller's need not outlive the call. A constructor can't return a
// failure, hence ok: it is FALSE when either copy was refused. The object must be deleted even
// then, which frees the copy that did succeed.
CConfigOption::CConfigOption(BOOL* ok, std::string_view section, std::string_view name, uint32_t flags,
                             uint32_t defaultValue)
    : section_(CopyText(section)), name_(CopyText(name)), flags_(flags), default_(defaultValue) {
  *ok = section_ && name_;
}

// Either text may be null after a failed construction; DevFree ignores null.
CConfigOption::~CConfigOption() {
  DevFree(name_);
  DevFree(section_);
}

// Joins the section, a dot and the name, such as "3D.AAMode". The key must come in zeroed, because
// no terminator is written: the text may fill all bytes but the last, which stays 0. A longer text
// gives FALSE and leaves a truncated key that must not be used.
BOOL CConfigOption::BuildKey(ValueKey& key) const {
  uint32_t length = 0;
  for (const char* part : {static_cast<const char*>(section_), ".", static_cast<const char*>(name_)}) {
    for (; *part; ++part) {
      if (length == sizeof(key) - 1) return FALSE;
      key[length++] = *part;
    }
  }
  return TRUE;
}

// The result of the query can be ignored, since it sets the default before anything can fail.
uint32_t CConfigOption::ConfigOptionRead(CPdev* pdev) const {
  uint32_t value;
  ConfigOptionQuery(pdev, &value);
  return value;
}

// FALSE means that the request to the miniport failed. A key that doesn't fit, or a reply with a
// status other than 0, counts as an option that isn't stored: the result is TRUE with the default.
BOOL CConfigOption::ConfigOptionQuery(CPdev* pdev, uint32_t* value) const {
  *value = default_;
  ValueKey key = {};
  if (!BuildKey(key)) return TRUE;
  ValueReadRequest request = {};
  AddressValue(&request, key);
  request.maximumBytes = sizeof(*value);
  ValueReadReply reply;
  if (!MiniportReadValue(&pdev->miniport, &request, &reply)) return FALSE;
  if (reply.status != 0) return TRUE;
  *value = 0;  // a shorter stored value fills the low bytes only
  // At most four bytes are taken, whatever size the reply reports. A single stored byte 0x05 reads
  // as 5, not as 5 mixed with bits of the default.
  MemCopyBytes(value, reply.data, std::min<uint32_t>(reply.bytes, sizeof(*value)));
  return TRUE;
}

// Changes the stored value alone; default_ stays as it was. A key that doesn't fit gives FALSE and
// nothing is sent.
BOOL CConfigOption::ConfigOptionWrite(CPdev* pdev, uint32_t value) const {
  ValueKey key = {};
  return BuildKey(key) && RegValueWriteIoctl(pdev, key, flags_, &value, sizeof(value));
}

// Expects a table with an empty list. It makes all options or none: at the first failure the
// options made so far are deleted and the result is FALSE. The table itself stays with the caller.
BOOL ConfigTableBuild(CConfigTable* table, CPdev* pdev) {
  for (const OptionRow& row : kOptionRows) {
    // Worked out for this board at creation; the option keeps the result as its default.
    uint32_t value = row.boardDefault ? row.boardDefault(pdev) : row.defaultValue;
    // Stays FALSE when the option gets no memory, because the constructor then doesn't run. One
    // test below thus covers both a missing object and missing texts.
    BOOL ok = FALSE;
    CConfigOption* option = nullptr;
    if (row.kind == kFlag)
      option = new CFlagOption(&ok, row.section, row.name, 0, value);
    else
      option = new CValueOption(&ok, row.section, row.name, 0, value);
    // Added before ok is tested, so that ConfigListClear also deletes an option whose texts
    // couldn't be copied.
    if (option) ConfigListAdd(table, option);
    if (!ok) {
      ConfigListClear(table);
      return FALSE;
    }
    // A second pointer to the same object, for access by Option. The list is what deletes it.
    table->slots[static_cast<uint32_t>(row.slot)] = option;
  }
  return TRUE;
}

// Accepts null. The options go first, since the list in the table is what leads to them.
void ConfigTableDelete(CConfigTable* table) {
  if (!table) return;
  ConfigListClear(table);
  delete table;
}

// From here on ConfigListClear deletes the option. When the list is full the result is FALSE, and
// the option remains the caller's.
BOOL ConfigListAdd(CConfigTable* table, CConfigOption* option) {
  if (table->count == CConfigTable::kListRoom) return FALSE;
  table->list[table->count++] = option;
  return TRUE;
}

// Deletes the options in the order in which they were added. Entries and count are reset, so a
// second call finds nothing to delete.
void ConfigListClear(CConfigTable* table) {
  for (uint32_t i = 0; i < table->count; ++i) {
    delete table->list[i];
    table->list[i] = nullptr;
  }
  table->count = 0;
}

BOOL RegValueWriteIoctl(CPdev* pdev, const ValueKey& key, uint32_t, const void* data, uint32_t size) {
  ValueWriteRequest request = {};
  AddressValue(&request, key);
  // Data longer than the request's buffer is cut to fit, so the copy can't run past it. An
  // option's value is four bytes.
  request.bytes = std::min<uint32_t>(size, sizeof(request.data));
  MemCopyBytes(request.data, data, request.bytes);
  uint32_t status;
  // Two things must succeed: the call to the miniport and the write that it reports on. The status
  // is looked at only after a successful call, as it has no initial value.
  return MiniportWriteValue(&pdev->miniport, &request, &status) && status == 0;
}
