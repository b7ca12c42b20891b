// An output that shows video beside the desktop, in its preferred mode or in one that nearly every output has.
#include <iterator>

#include "driver/core/requests.h"
#include "driver/display/configs/config_types.h"
#include "driver/display/display_head.h"
#include "driver/display/head_table.h"
#include "driver/display/mode_match.h"

namespace {

struct Size {
  uint32_t width, height, bitsPerPixel;
  bool operator==(const Size&) const = default;
};

// A trial's index counts through the modes in this order, so moving an entry changes which mode an
// index yields.
constexpr Size kFixedModes[] = {{1024, 768, 32},  {800, 600, 32},   {1024, 768, 16}, {800, 600, 16},
                                {640, 480, 32},   {640, 480, 16},   {1280, 1024, 32}, {1280, 960, 32},
                                {1152, 864, 32},  {1280, 1024, 16}, {1280, 960, 16}, {1152, 864, 16}};

ModeRecord Asked(const Size& size) {
  ModeRecord mode = {};
  mode.width = size.width;
  mode.height = size.height;
  mode.bitsPerPixel = size.bitsPerPixel;
  return mode;
}

// A trial that names no size wants to know which there are.
BOOL AsksForDefault(const CDisplayHead* head) { return head->trial && !head->mirror.width; }

class CDefaultModesConfig final : public CDisplayConfig {
 public:
  explicit CDefaultModesConfig(CDisplayHead* head);
  BOOL ModeSetup(CDisplayHead* onHead) override;

 private:
  BOOL RequestPreferred(CDisplayHead* onHead, CPdev* pdev);
  BOOL ChooseMode(CDisplayHead* onHead, CPdev* pdev, ModeRecord* asked);
  BOOL FindDefault(CDisplayHead* onHead, uint32_t index, ModeRecord* asked);

  // One place more than the fixed modes, for the board's own.
  Size modes_[std::size(kFixedModes) + 1];
  uint32_t count_ = 0;
};

// The board's own mode comes first, and only once.
CDefaultModesConfig::CDefaultModesConfig(CDisplayHead* head) : CDisplayConfig(kConfigDefaultModes, head) {
  kind = kListExclusive;
  Size own = {};
  if (CPdev* pdev = DisplayHeadPdev(head)) {
    own = {MiniportGetParam(pdev, kParameterDefaultWidth), MiniportGetParam(pdev, kParameterDefaultHeight),
           MiniportGetParam(pdev, kParameterDefaultBits)};
  }
  // A zero in any of the three parameters means that the board has no mode of its own.
  if (own.width && own.height && own.bitsPerPixel) modes_[count_++] = own;
  // With an own mode of 800x600x32 the list starts with it, skips the fixed twin and ends at
  // twelve entries. Without one, the first fixed mode takes place 0; no later one equals it, so
  // all twelve go in.
  for (const Size& size : kFixedModes)
    if (!count_ || size != modes_[0]) modes_[count_++] = size;
}

// The block has to be read first, because both ways of choosing a mode look up active outputs in
// it. The result is left on the head as pending; a refusal returns before the fields below are
// written.
BOOL CDefaultModesConfig::ModeSetup(CDisplayHead* onHead) {
  CPdev* pdev = DisplayHeadPdev(onHead);
  if (!pdev || !DisplayConfigReadBlock(this, onHead, kLayoutDefaultModes, 0)) return FALSE;
  block.timingWords[1] = pdev->shared->colourBarBase - onHead->outputs[0].colourBarOffset;

  ModeRecord asked;
  // The preferred mode is tried only for a trial without a size. If that fails, or a size was
  // named, ChooseMode picks what to request.
  if (!(AsksForDefault(onHead) && RequestPreferred(onHead, pdev)) &&
      !(ChooseMode(onHead, pdev, &asked) && DisplayConfigModeRequest(this, onHead, asked, pdev))) {
    return FALSE;
  }
  onHead->changeFlags = kChangeDefaultModes;
  if (onHead->mirror.surface) {
    CDisplaySurfaceSlot* shown = DisplayPlanPrimarySlot(&plan);
    if (shown) {
      shown->descriptor.width = mode.width;  // not the desktop's
      DisplaySurfaceSlotSetParam(shown, onHead->mirror.surface);
    }
    mode.primaryAddress = onHead->mirror.surface;
  }
  refresh = onHead->mirror.refresh;
  // The mode is copied, so its address and refresh rates have to be final by now.
  onHead->layoutMode = mode;
  onHead->defaultBlock = block;
  onHead->hasPending = 1;
  return TRUE;
}

// What the output itself likes best, where the user wants it.
BOOL CDefaultModesConfig::RequestPreferred(CDisplayHead* onHead, CPdev* pdev) {
  // The range test comes before the output is used as an index, and the output must also be active
  // in this block.
  const ConfigBlock& first = pdev->adapter->headTable->heads[0].config;
  const uint32_t output = first.selectedOutput;
  if (!first.hasSelectedOutput || output >= kOutputs || !block.tables[0].outputs[output].active ||
      !MiniportGetHeadParam(pdev, kParameterPreferredMode, output)) {
    return FALSE;
  }
  PreferredModeReply preferred = {};
  if (!MiniportRequest2320D8(&pdev->miniport, &output, &preferred) || !preferred.valid) return FALSE;
  const ModeRecord asked = Asked({preferred.mode.width, preferred.mode.height, 32});
  if (!DisplayConfigModeRequest(this, onHead, asked, pdev)) return FALSE;
  // If the mode lacks the preferred rate, that rate replaces the whole list: with 60 and 75
  // offered and 50 preferred, only 50 remains.
  if (!ModeValueInList(mode.refreshRates, mode.refreshCount, preferred.mode.refresh)) {
    mode.refreshRates[0] = static_cast<uint8_t>(preferred.mode.refresh);
    mode.refreshCount = 1;
  }
  return TRUE;
}

// A wide-format output imposes its preferred size even over a size that was named. A trial without
// a size gets it only at index 0; higher indexes go on to the default modes.
BOOL CDefaultModesConfig::ChooseMode(CDisplayHead* onHead, CPdev* pdev, ModeRecord* asked) {
  const MirrorMode& mirror = onHead->mirror;
  if (!AsksForDefault(onHead) || !mirror.index) {
    // Stops at the last output even if none is active, so the number stays in range.
    uint32_t output = 0;
    while (output < kOutputs - 1 && !block.tables[0].outputs[output].active) ++output;
    const COutputInformation information(pdev, output);
    if (information && information->isValid && information->usesWideFormat) {
      *asked = Asked({information->preferredWidth, information->preferredHeight, kDepthWide});
      return TRUE;
    }
  }
  if (AsksForDefault(onHead)) return FindDefault(onHead, mirror.index, asked);
  *asked = Asked({mirror.width, mirror.height, mirror.bitsPerPixel});
  return TRUE;
}

// The index counts only those default modes that the output has.
BOOL CDefaultModesConfig::FindDefault(CDisplayHead* onHead, uint32_t index, ModeRecord* asked) {
  ModeRecord* offered;
  uint32_t count, found;
  if (!DisplayConfigQueryModes(this, onHead, &offered, &count)) return FALSE;
  BOOL done = FALSE;
  for (uint32_t i = 0; i < count_ && !done; ++i) {
    // The index drops only on a match, since || skips the decrement otherwise. With index 1 the
    // first offered mode is passed over and the second is taken.
    if (!ModeMatch(offered, count, Asked(modes_[i]), kMatchSize | kMatchDepth, &found) || index--) continue;
    *asked = offered[found];
    done = TRUE;
  }
  // The chosen record was copied out, so the list can go whether or not one was found. An index
  // beyond the last match gives FALSE.
  DisplayConfigFree(offered);
  return done;
}

}  // namespace

CDisplayConfig* DefaultModesConfigNew(CDisplayHead* head) { return new CDefaultModesConfig(head); }
