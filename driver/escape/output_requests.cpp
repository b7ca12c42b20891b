// Which outputs there are, what is attached to each, and where it shows the desktop.
#include "driver/escape/output_requests.h"

#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_change.h"
#include "driver/display/head_luts.h"
#include "driver/display/head_queries.h"
#include "driver/display/head_table.h"
#include "driver/escape/display_features.h"
#include "driver/escape/utility_service.h"

namespace {

// ---- Outputs --------------------------------------------------------------------------------------------------------

uint32_t TypeOf(const OutputInformation& output) {
  return output.isType4                              ? OutputDescription::kType4
         : output.isType3                            ? OutputDescription::kType3
         : output.isType5                            ? OutputDescription::kType5
         : output.outputType || output.hasMonitorData ? OutputDescription::kWithMonitorData
                                                     : OutputDescription::kPlain;
}

BOOL IsUsable(CPdev* pdev, const OutputInformation& output) {
  constexpr uint8_t kType3Allowed = 1 << 4;
  if (output.isUnusable || output.isUnusable36) return FALSE;
  if (output.isType3 && !(pdev->shared->headOptions & kType3Allowed)) return FALSE;
  return !output.isType4 || MiniportGetParam(pdev, kParameterType4Allowed) != 0;
}

void ReadMonitorData(CPdev* pdev, uint32_t output, OutputDescription* answer) {
  // The miniport writes to the address.
  const struct { uint32_t output, offset, bytes, one; void* destination; } request = {
      output, 0, sizeof answer->monitorData, 1, answer->monitorData};
  static_assert(sizeof request == 20);
  uint32_t bytes = 0;
  if (!MiniportRequest2320BC(&pdev->miniport, &request, &bytes)) return;
  answer->monitorDataBytes = bytes < sizeof answer->monitorData ? bytes : sizeof answer->monitorData;
}

void ReadTimingRanges(CPdev* pdev, uint32_t output, OutputDescription* answer) {
  struct { uint32_t words[2], ranges[12][3]; } reply = {};
  static_assert(sizeof reply == 152);
  if (!MiniportRequest2320D0(&pdev->miniport, &output, &reply)) return;
  MemCopyBytes(answer->rangeWords, reply.words, sizeof reply.words);
  for (uint32_t i = 0; i < 12; ++i) answer->ranges[i] = {reply.ranges[i][0], reply.ranges[i][1], 0, reply.ranges[i][2]};
}

BOOL IsOrdinary(CPdev* pdev) { return DisplayConfigCheck(pdev, pdev->displayConfigs, pdev->displayHead); }

BOOL IsConfigured(CPdev* pdev, uint32_t output) {
  if (!IsOrdinary(pdev)) return FALSE;
  const CArenaBlock<ConfigBlock> block(pdev);
  const uint32_t selector = 0;
  if (!block || !MiniportRequest(pdev->miniport, kRequestCurrentConfig, &selector, &*block)) return FALSE;
  OutputTable* table;
  RotationTableLookup(&*block, pdev->displayHead->currentMode.kind, &table);
  return table->outputs[output].active != 0;
}

// Whether an overlay can be seen on the output.
BOOL OutputOverlayCapable(CPdev* pdev, uint32_t output) {
  return HasOverlays(pdev) && FindHeadForOutput(pdev->adapter->headTable, output) >= 0;
}

uint32_t OutputClock(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  constexpr uint32_t kFirstOfOutput = 4;
  const uint32_t output = request.fields[0];
  if (output < kOutputs) reply->words[0] = pdev->shared->outputTimings[output].clocks[kFirstOfOutput] / 1000;
  return kServed;
}

uint32_t Description(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const uint32_t output = request.fields[0];
  auto& answer = reply->As<OutputDescription>();
  if (DescribeOutput(pdev, output, &answer) &&
      (answer.type == OutputDescription::kType4 || answer.type == OutputDescription::kWithMonitorData))
    ReadTimingRanges(pdev, output, &answer);
  return kServed;
}

uint32_t State(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const uint32_t output = request.fields[0];
  auto& answer = reply->As<OutputState>();
  AdapterStatus status;
  if (ReadAdapterStatus(pdev, &status) && QueryOutputState(pdev, status, output, &answer) && answer.hasPipe &&
      IsConfigured(pdev, output))
    answer.flags |= OutputState::kIsConfigured;
  return kServed;
}

uint32_t UsableOutputs(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  for (uint32_t cell = 0; cell < kOutputs; ++cell) {
    const int32_t output = HeadOutputAtCell(pdev->adapter->headTable, cell, pdev->headIndex);
    if (output >= 0 && HeadAvailable(pdev, static_cast<uint32_t>(output)))
      reply->words[++reply->words[0]] = static_cast<uint32_t>(output);
  }
  return kServed;
}

uint32_t PlaceOfOutput(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Answer { uint32_t isValid; SIZEL size; uint32_t position; POINTL cell; };
  static_assert(sizeof(Answer) == 24);
  const uint32_t output = request.fields[0];
  CHeadTable* table = pdev->adapter->headTable;
  const int32_t head = output < kOutputs && HeadAvailable(pdev, output) ? FindHeadForOutput(table, output) : -1;
  RECTL part;
  POINTL cell;
  if (head < 0 || !HeadOutputRect(table, output, static_cast<uint32_t>(head), &part) ||
      !OutputSlotCell(table, output, &cell))
    return kServed;
  reply->As<Answer>() = {1, {RectWidth(part), RectHeight(part)}, 0, cell};
  return kServed;
}

// ---- Properties -----------------------------------------------------------------------------------------------------

// A kind of output, the word that it has in a block of properties, and the bit of that word in masks and flags.
struct Property { uint32_t kind, word, bit; };
constexpr Property kFirstSet[] = {{1, 1, 1}, {2, 2, 2}, {16, 3, 3}, {8, 4, 4}, {4, 5, 5}, {32, 6, 6}};
constexpr Property kSecondSet[] = {{32, 9, 7}, {64, 10, 8}, {4, 11, 9}};
constexpr uint32_t kCurrentValues = 5;  // the block that has them

template <uint32_t count>
const Property* Find(const Property (&set)[count], uint32_t kind) {
  for (const Property& property : set)
    if (property.kind == kind) return &property;
  return nullptr;
}

uint32_t ReadFlags(CPdev* pdev, uint32_t selector) {
  OutputFlagsReply flags = {};
  return MiniportGetOutputFlags(&pdev->miniport, &selector, &flags) ? flags.words[0] : 0;
}

uint32_t ReadProperty(CPdev* pdev, const Property& property, uint32_t key) {
  const OutputPropertiesRequest request = {key, 0};
  OutputProperties properties = {};
  return MiniportGetOutputBlock(&pdev->miniport, &request, &properties) ? properties.words[property.word - 1] : 0;
}

template <auto& set>
uint32_t GetFlag(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  if (const Property* property = Find(set, request.fields[0]))
    reply->words[0] = ReadFlags(pdev, 1) >> property->bit & 1;
  return kServed;
}

template <auto& set>
uint32_t GetValue(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  if (const Property* property = Find(set, request.fields[0]))
    reply->words[0] = ReadProperty(pdev, *property, kCurrentValues);
  return kServed;
}

template <auto& set>
uint32_t SetValue(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const uint32_t value = request.fields[1];
  if (const Property* property = Find(set, request.fields[0])) {
    OutputProperties change = {kCurrentValues, {}, 1u << property->bit};
    change.words[property->word - 1] = value;
    uint32_t accepted = 0;
    if (!MiniportSetOutputBlock(&pdev->miniport, &change, &accepted) || !accepted) return kServed;
  }
  reply->words[0] = value;
  return kServed;
}

uint32_t GetRange(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr uint32_t kKeys[] = {4, 2, 1, 3};
  const Property* property = Find(kFirstSet, request.fields[0]);
  if (!property) return kServed;
  reply->words[0] = ReadFlags(pdev, 1) >> property->bit & 1;
  for (uint32_t i = 0; i < 4; ++i) reply->words[1 + i] = ReadProperty(pdev, *property, kKeys[i]);
  return kServed;
}

uint32_t OutputWord(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  MiniportGetOutputDword(&pdev->miniport, request.fields, reply->words);
  return kServed;
}

uint32_t InformationWord(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const COutputInformation information(pdev, 1);
  if (information) reply->words[0] = information->word880;
  return kServed;
}

uint32_t InformationStatus(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = HeadTimingQuery(pdev);
  return kServed;
}

uint32_t Connector(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const uint8_t code = pdev->shared->boardBytes[3];
  reply->words[0] = code == 7 ? 2 : code == 8 ? 4 : 1;
  return kServed;
}

// Puts the properties of a kind back: the block's key says which.
uint32_t ResetKind(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const uint32_t kind = request.fields[0], key = kind == 1 ? 5 : kind == 2 ? 7 : kind == 4 ? 8 : 0;
  const OutputProperties change = {key, {}, 1};
  uint32_t accepted = 0;
  if (key && MiniportSetOutputBlock(&pdev->miniport, &change, &accepted) && accepted) reply->words[0] = kind;
  return kServed;
}

uint32_t GetHeadState(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = HeadQueryState(pdev);
  return kServed;
}

uint32_t ChangeHeadState(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  reply->words[0] = HeadSetState(pdev, request.fields[0]) ? request.fields[0] : 1;
  return kServed;
}

uint32_t OtherFlags(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  reply->words[0] = ReadFlags(pdev, 2) & 7;
  return kServed;
}

}  // namespace

BOOL DescribeOutput(CPdev* pdev, uint32_t output, OutputDescription* answer) {
  if (output >= kOutputs) return FALSE;
  const COutputInformation information(pdev, output);
  if (!information) return FALSE;
  answer->type = TypeOf(*information);
  if (IsUsable(pdev, *information)) answer->flags |= OutputDescription::kUsable;
  const ConfigBlock& config = pdev->adapter->headTable->heads[pdev->headIndex].config;
  if (config.hasSelectedOutput && config.selectedOutput == output && IsOrdinary(pdev))
    answer->flags |= OutputDescription::kSelected;
  if (information->hasMonitorData) ReadMonitorData(pdev, output, answer);
  return answer->isValid = 1;
}

BOOL ReadAdapterStatus(CPdev* pdev, AdapterStatus* status) {
  const uint8_t selector = 0;
  return MiniportQueryInfo(&pdev->miniport, &selector, status);
}

BOOL QueryOutputState(CPdev* pdev, const AdapterStatus& status, uint32_t output, OutputState* answer) {
  if (output >= kOutputs) return FALSE;
  const auto& entry = status.outputs[output];
  answer->isAttached = entry.isAttached || entry.reserved[0] || entry.reserved[1];
  if (entry.isAttached) answer->flags |= OutputState::kIsDetected;
  answer->isValid = 1;
  CHeadTable* table = pdev->adapter->headTable;
  if (MirrorRecordFirstOutput(table) == static_cast<int32_t>(output)) {
    answer->roles |= OutputState::kMirrors;
    if (table->mirror->mode.kind == kConfigDefaultModes) answer->roles |= OutputState::kDefaultModes;
  }
  if (!answer->isAttached || !HeadAvailable(pdev, output) || OutputPipe(table, output) < 0) return TRUE;

  answer->hasPipe = 1;
  answer->flags |= OutputState::kIsPlaced;
  const uint32_t head = static_cast<uint32_t>(FindHeadForOutput(table, output));
  CPdev* owner = FindPdevByHead(pdev->adapter, head);
  HeadOutputAreas(owner ? owner : pdev, output, &answer->part, &answer->shown);
  if (OutputOverlayCapable(pdev, output)) {
    answer->flags |= OutputState::kCanShowFilms;
    answer->roles |= OutputState::kFilms;
  }
  return TRUE;
}

uint32_t UtilEscOutputInfo(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kAskOutputClock, OutputClock},
      {kAskOutput, Description},
      {kAskOutputState, State},
      {kAskOutputs, UsableOutputs},
      {kAskOutputPlace, PlaceOfOutput},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

uint32_t UtilEscOutputProps(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kAskSecondPropertyFlag, GetFlag<kSecondSet>},
      {kAskSecondProperty, GetValue<kSecondSet>},
      {kSetSecondProperty, SetValue<kSecondSet>},
      {kAskPropertyRange, GetRange},
      {kAskProperty, GetValue<kFirstSet>},
      {kSetProperty, SetValue<kFirstSet>},
      {kAskOutputWord, OutputWord},
      {kAskInformationWord, InformationWord},
      {kAskInformationStatus, InformationStatus},
      {kAskConnector, Connector},
      {kResetProperties, ResetKind},
      {kAskHeadState, GetHeadState},
      {kSetHeadState, ChangeHeadState},
      {kAskOutputFlags, OtherFlags},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}
