/*
 * Answers questions about the modes, layout, state, options and zoom of a head and its outputs,
 * and carries out a few changes to them. The answers come partly from the driver's own tables,
 * such as the output table and the parameters of the display head, and partly from requests to the
 * miniport. HeadSetState and HeadViewRecenter change things in two steps and put the earlier value
 * back when a step fails. Several queries give 0 or FALSE for a failed request as well as for a
 * plain no, so their callers can't tell the two apart.
 */
#include "driver/display/head_queries.h"

#include <iterator>

#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/display/head_table.h"
#include "driver/display/head_views.h"
#include "platform/utility.h"

namespace {

// Each flag becomes 1 for no and 2 for yes, so a list without flags yields 1 four times, not the
// 0xFF of ModeRecordInit. The id is cut to its low byte.
void ModeRecordFromList(UtilityMode* to, const ListedMode& mode, const uint32_t (&flags)[4]) {
  ModeRecordInit(to, FALSE);
  to->width = mode.width;
  to->height = mode.height;
  to->bitsPerPixel = 32;
  to->refresh = mode.refresh;
  to->id = static_cast<uint8_t>(mode.id);
  for (uint32_t i = 0; i < std::size(flags); ++i) to->flags[i] = flags[i] ? 2 : 1;
}

// FALSE when the miniport has none. A count beyond the block ends with it.
BOOL ReadModeList(CPdev* pdev, ModeListReply* list) {
  const uint8_t selector = 0;
  if (!MiniportReadModeList(&pdev->miniport, &selector, list)) return FALSE;
  if (list->count > std::size(list->entries)) list->count = std::size(list->entries);
  return list->count != 0;
}

// Where a layout's value stands among the head's; 0: no such layout.
uint32_t ValueIndex(uint32_t layout) {
  switch (layout) {
    case kLayoutTwoColumns: return 1;
    case kLayoutThreeColumns: return 2;
    case kLayoutFourColumns: return 3;
    case kLayoutSquare: return 4;
    default: return 0;
  }
}

// `word` counts from 1 and `flagBit` from 0. Control 8 therefore reads words[6] in
// OutputStatusQuery and bit 10 in OutputFlagQuery.
struct Control { uint32_t id, word, flagBit; };
constexpr Control kControls[] = {{1, 6, 6}, {2, 2, 2}, {4, 3, 3}, {8, 7, 10}, {9, 8, 11}, {10, 10, 8}};
const Control* FindControl(uint32_t id) {
  for (const Control& control : kControls)
    if (control.id == id) return &control;
  return nullptr;
}

// The output whose option counts. It may not exist.
uint32_t OptionOutput(CDisplayHead* head, uint32_t output) {
  // With a common option the output asked for is ignored. Callers must check the result against
  // kOutputs before they use it as an index.
  const OutputTable* table = DisplayHeadOutputTable(head);
  return table->optionIsCommon ? table->commonOutput : output;
}

}  // namespace

// ---- Modes ----------------------------------------------------------------------------------------------------------

void ModeRecordInit(UtilityMode* mode, BOOL keep) {
  // With `keep` the other fields survive, but the id and the flags are overwritten either way.
  if (!keep) *mode = {};
  mode->id = 0xFF;
  for (uint8_t& flag : mode->flags) flag = 0xFF;
}

// Takes the modes from the first source that applies: the miniport's list, the one current mode of
// the output, or the modes of the head's configuration block. The first two are final: when their
// request fails the result is 0, with no fall to the next source. At most `capacity` records are
// written.
uint32_t HeadModeListQuery(CPdev* pdev, uint32_t output, uint32_t capacity, UtilityMode* modes) {
  static constexpr uint32_t kNoFlags[4] = {};
  uint32_t count = 0;
  BOOL hasList = FALSE, hasMode = FALSE;
  {
    // The inner block ends the life of this object before the requests below; only the two flags
    // outlive it.
    const COutputInformation information(pdev, output);
    if (information) {
      hasList = information->hasModeList != 0;
      hasMode = information->hasCurrentMode != 0;
    }
  }
  if (hasList) {
    CArenaBlock<ModeListReply> list(pdev);
    if (!list || !ReadModeList(pdev, &*list)) return 0;
    for (; count < list->count && count < capacity; ++count)
      ModeRecordFromList(&modes[count], list->entries[count].mode, list->entries[count].flags);
    return count;
  }
  if (hasMode) {
    PreferredModeReply current = {};
    if (!capacity || !MiniportRequest2320D8(&pdev->miniport, &output, &current) || !current.valid) return 0;
    ModeRecordFromList(&modes[0], current.mode, kNoFlags);
    return 1;
  }

  const ModeRecord& shown = pdev->displayHead->currentMode;
  const ListedMode now = {kNoStandard, shown.width, shown.height, shown.refreshInUse};
  BOOL isListed = FALSE;
  CArenaBlock<ConfigModeRequest> request(pdev);
  if (!request) return 0;
  request->block = pdev->displayHead->currentBlock;
  // The index also moves on when a mode is skipped, so `continue` can't loop on the same entry.
  // The end is the first entry that the block does not have.
  for (ConfigModeReply reply; count < capacity; ++request->index) {
    if (!ConfigBlockCache(pdev, *request, &reply) || !reply.valid) break;
    if (reply.mode.bitsPerPixel != 32) continue;
    const ListedMode listed = {kNoStandard, reply.mode.width, reply.mode.height, reply.mode.refreshRates[0]};
    ModeRecordFromList(&modes[count++], listed, kNoFlags);
    // Only the size is compared: the shown mode counts as listed even if its refresh rate differs.
    isListed = isListed || (listed.width == now.width && listed.height == now.height);
  }
  // The shown mode is added at the end, provided the list has left room for it.
  if (!isListed && count < capacity) ModeRecordFromList(&modes[count++], now, kNoFlags);
  return count;
}

// Searches the miniport's list only, so modes that HeadModeListQuery took from another source are
// not found here. The first match counts, and the full id is compared, not the byte kept in the
// record. On FALSE `mode` is untouched.
BOOL HeadModeFind(CPdev* pdev, uint32_t id, UtilityMode* mode) {
  CArenaBlock<ModeListReply> list(pdev);
  if (!list || !ReadModeList(pdev, &*list)) return FALSE;
  for (uint32_t i = 0; i < list->count; ++i) {
    if (list->entries[i].mode.id != id) continue;
    ModeRecordFromList(mode, list->entries[i].mode, list->entries[i].flags);
    return TRUE;
  }
  return FALSE;
}

// ---- Layout ---------------------------------------------------------------------------------------------------------

BOOL HeadLayoutIs(CPdev* pdev, uint32_t head, uint32_t layout) {
  // Layouts overlap: a grid of 4 by 1 passes as two, three and four columns, and one of 2 by 2 as
  // two columns and as a square. A TRUE for one layout doesn't rule out another.
  if (head >= kMaximumHeads) return FALSE;
  const OutputTable& grid = pdev->adapter->headTable->heads[head].outputs;
  switch (layout) {
    case kLayoutTwoColumns: return grid.columns >= 2 && grid.rows != 0;
    case kLayoutThreeColumns: return grid.columns >= 3 && grid.rows == 1;
    case kLayoutFourColumns: return grid.columns >= 4 && grid.rows == 1;
    case kLayoutSquare: return grid.columns == 2 && grid.rows == 2;
    default: return FALSE;
  }
}

uint32_t HeadViewOutputValue(const CDisplayHead* head, uint32_t layout) {
  const uint32_t index = ValueIndex(layout);
  return index && head->layoutValues[0] ? head->layoutValues[index] : 0;
}

BOOL HeadLayoutValueGet(CDisplayHead* head, uint32_t layout, LayoutValueRange* range) {
  if (!ValueIndex(layout)) return FALSE;
  *range = {1, HeadViewOutputValue(head, layout), kLargestOverlap, 1};
  return TRUE;
}

BOOL HeadLayoutValueSet(CDisplayHead* head, uint32_t layout, uint32_t value) {
  const uint32_t index = ValueIndex(layout);
  if (!index || value > kLargestOverlap) return FALSE;
  // Values are stored one higher, 0 as 1 and 5 as 6, except the largest, which stays as it is and
  // so remains within the limit. Entry 0 is not touched: while it is 0, HeadViewOutputValue goes
  // on giving 0.
  head->layoutValues[index] = value == kLargestOverlap ? value : value + 1;
  return TRUE;
}

// ---- State ----------------------------------------------------------------------------------------------------------

BOOL HeadStateCheck(CPdev* pdev, uint32_t feature, CDisplayHead** head) {
  // For three features the other heads are referred to head 0, if that is initialised. Head 0
  // itself gets FALSE, and then `*head` is left as it was.
  CDisplayHead* first = pdev->displayConfigs->heads[0];
  const BOOL isOfFirst = feature == kFeaturePartnerView || feature == kFeatureOutputState || feature == kFeatureBorders;
  if (pdev->headIndex == 0 || !isOfFirst || first->initialised != 1) return FALSE;
  *head = first;
  return TRUE;
}

uint32_t HeadTimingQuery(CPdev* pdev) {
  const COutputInformation information(pdev, 1);
  return information ? information->hasMonitorData : 0;
}

uint32_t HeadQueryState(CPdev* pdev) {
  const COutputInformation information(pdev, 1);
  // The top bit is left out of the comparison: 0x80000001 passes like 1, while 2 or 3 give 0.
  if (!information || (information->state & 0x7FFFFFFF) != 1) return 0;
  return MiniportGetHeadParam(pdev, kParameterHeadState, pdev->headIndex) ? 2 : 1;
}

// Takes the numbers that HeadQueryState gives: 0 is off, 1 and 2 are on with the head's parameter
// at 0 or 1. The parameter is set before the head is switched, and for 0 it is neither read nor
// written.
BOOL HeadSetState(CPdev* pdev, uint32_t state) {
  if (state > 2) return FALSE;
  const uint32_t before = state ? MiniportGetHeadParam(pdev, kParameterHeadState, pdev->headIndex) : 0;
  if (state && !MiniportSetHeadParam(pdev, kParameterHeadState, pdev->headIndex, state == 2)) return FALSE;
  const uint32_t isOn = state != 0;
  uint32_t reply;
  if (MiniportGetHeadDword(&pdev->miniport, &isOn, &reply)) return TRUE;
  // The switch failed, so the parameter written above goes back to its earlier value.
  if (state) MiniportSetHeadParam(pdev, kParameterHeadState, pdev->headIndex, before);
  return FALSE;
}

BOOL HeadAvailable(CPdev* pdev, uint32_t output) {
  if (FindHeadForOutput(pdev->adapter->headTable, output) < 0) return FALSE;
  // Output 1 has a second condition: this device's head must not have an arrangement.
  return output != 1 || !DisplayHasConfig(pdev->displayConfigs, pdev->displayHead, kConfigArrangement);
}

uint32_t DualHeadStatusQuery(CPdev* pdev) {
  const CDisplayHead* head = pdev->displayHead;
  auto has = [&](uint32_t type) { return DisplayHasConfig(pdev->displayConfigs, head, type); };
  const ModeRecord& mirror = pdev->adapter->headTable->mirror->mode;
  // Any of these rules the answer out, even a mode as wide as it is high. The miniport's parameter
  // stands last, so it is asked for only when the driver's own state hasn't decided.
  if ((head->spanningOwner && head->isPartitioned) || has(kConfigGrid) || has(kConfigArrangement) ||
      (has(kConfigWide) && head->parameters.wide.kind) || head->currentMode.width == head->currentMode.height ||
      (mirror.width && mirror.height) || MiniportGetParam(pdev, kParameterMirrorMayAttach)) {
    return 0;
  }
  CArenaBlock<AdapterStatus> status(pdev);
  const uint8_t selector = 0;
  return status && MiniportQueryInfo(&pdev->miniport, &selector, &*status) ? status->dualHead : 0;
}

// Kind 2 undoes kind 1: index 0 becomes code 2, and code 2 becomes index 0 again; likewise 1 and
// 1, 2 and 4. Everything else gives -1.
int32_t OutputCodeMap(uint32_t kind, uint32_t index) {
  if (kind == 1) return index == 0 ? 2 : index == 1 ? 1 : index == 2 ? 4 : -1;
  if (kind == 2) return index == 1 ? 1 : index == 2 ? 0 : index == 4 ? 2 : -1;
  return -1;
}

uint32_t OutputStatusQuery(CPdev* pdev, uint32_t control, uint32_t key) {
  const Control* found = FindControl(control);
  const OutputPropertiesRequest request = {key, 0};
  OutputProperties properties = {};
  if (!found || !MiniportGetOutputBlock(&pdev->miniport, &request, &properties)) return 0;
  return properties.words[found->word - 1];
}

BOOL OutputFlagQuery(CPdev* pdev, uint32_t control) {
  const Control* found = FindControl(control);
  const uint32_t selector = 1;
  OutputFlagsReply reply = {};
  // The shift binds tighter than the `&`: with control 8 and a word of 0x400, bit 10 moves down to
  // bit 0 and the result is 1.
  return found && MiniportGetOutputFlags(&pdev->miniport, &selector, &reply) && reply.words[0] >> found->flagBit & 1;
}

BOOL HeadOutputOptionSet(CPdev* pdev, uint32_t value, uint32_t output) {
  CDisplayHead* head = pdev->displayHead;
  const uint32_t counting = OptionOutput(head, output);
  // The miniport comes first, so that a refusal leaves the driver's copy below unchanged. The
  // range check also protects the index into that copy.
  if (counting >= kOutputs || !MiniportSetHeadParam(pdev, kParameterOutputOption, counting, value)) return FALSE;
  DisplayHeadOutputTable(head)->outputs[counting].option = value;
  return TRUE;
}

BOOL HeadOutputOptionGet(CPdev* pdev, uint32_t output) {
  const uint32_t counting = OptionOutput(pdev->displayHead, output);
  // Reads the miniport's value, not the copy that HeadOutputOptionSet keeps.
  return counting < kOutputs && MiniportGetHeadParam(pdev, kParameterOutputOption, counting) != 0;
}

BOOL HeadOutputAreas(CPdev* pdev, uint32_t output, RECTL* part, RECTL* shown) {
  if (!HeadViewOutputRect(pdev->adapter->headTable, output, pdev->headIndex, part)) return FALSE;
  *shown = *part;
  CDisplayHead* head = pdev->displayHead;
  const int32_t factor = static_cast<int32_t>(head->parameters.zoom.factor);
  // Without an active zoom of at least 2, both areas are the same.
  if (factor < 2 || !DisplayConfigIsActive(pdev->displayConfigs, head, kConfigZoom)) return TRUE;

  const OutputRecord& record = *DisplayHeadShownOutput(head);
  const LONG left = static_cast<LONG>(record.viewX), top = static_cast<LONG>(record.viewY);
  // At 1600 by 1200 and factor 2, a view that begins at 400, 300 reaches to 1200, 900. It is then
  // turned as the mode is.
  const RECTL view = {left, top, left + pdev->width / factor, top + pdev->height / factor};
  *shown = RotateRect(view, {pdev->width, pdev->height}, head->currentMode.rotation);
  return TRUE;
}

// ---- Zoom and rotation ----------------------------------------------------------------------------------------------

BOOL HeadOutputCapsTest(CPdev* pdev, uint32_t factors) {
  CDisplayHead* head = pdev->displayHead;
  const uint32_t flags = DisplayHeadShownOutput(head)->flags;
  // The bits equal the factors 1, 2 and 4, so a factor can itself serve as the mask to test.
  uint32_t allowed = (flags & kOutputZoom1 ? 1 : 0) | (flags & kOutputZoom2 ? 2 : 0) | (flags & kOutputZoom4 ? 4 : 0);

  CDisplayConfigManager* manager = pdev->displayConfigs;
  const BOOL hasBorders = head->currentMode.outputMask & (kMaskBorders | kMaskBorders2);
  if (DisplayHasConfig(manager, head, kConfigWide) || DisplayHasConfig(manager, head, kConfigGrid) ||
      head->currentMode.columns > 1 || head->currentMode.rows > 1 ||
      (hasBorders && DisplayConfigIsActive(manager, head, kConfigDesktop))) {
    // Only factor 1 can remain, and only if the output's flags had it.
    allowed &= 1;
  }
  const uint32_t factor = head->parameters.zoom.factor;
  // Head 1 with a zoom in force keeps that factor whatever was found above: factor 2 gives 3, so 1
  // and 2 pass and 4 doesn't.
  if (head->headIndex == 1 && factor > 1 && DisplayHasConfig(manager, head, kConfigZoom)) allowed = factor | 1;
  // One common bit is enough: factors 6 with 3 allowed is TRUE, though 4 is not allowed.
  return (allowed & factors) != 0;
}

BOOL HeadViewRecenter(CPdev* pdev, uint32_t factor) {
  if ((factor != 1 && factor != 2 && factor != 4) || !HeadOutputCapsTest(pdev, factor)) return FALSE;
  CDisplayConfigManager* manager = pdev->displayConfigs;
  CDisplayHead* head = pdev->displayHead;
  ZoomParameters zoom = head->parameters.zoom;
  const uint32_t before = zoom.factor;
  zoom.factor = factor;
  // The parameters are applied first, and the zoom type is set only if the head doesn't have it
  // yet. If either fails, the factor of the head is restored.
  if (!DisplayApplyConfig(manager, head, kConfigZoom, &zoom) ||
      (!DisplayHasConfig(manager, head, kConfigZoom) && !DisplaySetConfigType(manager, head, TRUE, kConfigZoom))) {
    head->parameters.zoom.factor = before;
    return FALSE;
  }
  if (zoom.panMode != 2) return TRUE;

  // The view ends where the pointer is in its middle.
  const POINTL pointer = head->pointer;
  const int32_t width = pdev->width / static_cast<int32_t>(factor),
                height = pdev->height / static_cast<int32_t>(factor);
  auto clamp = [](int32_t value, int32_t limit) { return value < 0 ? 0 : value > limit ? limit : value; };
  // Reports three pointer places in turn: half a view beyond the pointer, half a view before it,
  // and the pointer itself. At width 1600, factor 2 and pointer 1000 these are 1400, 600 and 1000.
  // The true place must come last, so that it is the one that stands.
  DisplayHeadNotifyConfigs(manager, head, clamp(pointer.x + width / 2, pdev->width),
                           clamp(pointer.y + height / 2, pdev->height));
  DisplayHeadNotifyConfigs(manager, head, clamp(pointer.x - width / 2, pdev->width),
                           clamp(pointer.y - height / 2, pdev->height));
  DisplayHeadNotifyConfigs(manager, head, pointer.x, pointer.y);
  return TRUE;
}

BOOL HeadReapplyMode(CPdev* pdev, CDisplayHead* head, uint32_t rotation) {
  CDisplayConfigManager* manager = pdev->displayConfigs;
  if (rotation > 3) return FALSE;
  // A wide configuration has a rotation of its own, and it is applied here even when it doesn't
  // change. The desktop's parameters are then left alone.
  if (DisplayHasConfig(manager, head, kConfigWide)) {
    WideParameters wide = head->parameters.wide;
    wide.rotation = rotation;
    return DisplayApplyOrKeep(manager, head, kConfigWide, &wide);
  }
  // Cleared before the early return, so that no flags of an earlier change remain when the
  // rotation is already right.
  head->changeFlags = 0;
  if (rotation == head->currentMode.rotation) return TRUE;
  DesktopParameters desktop = head->parameters.desktop;
  desktop.rotation = rotation;
  return DisplayApplyOrKeep(manager, head, kConfigDesktop, &desktop);
}
