#include "driver/display/display_head.h"

#include <iterator>

#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/display/board_class.h"

namespace {

// A type's record inside the head.
struct ParameterRecord {
  void* words;
  uint32_t bytes;
};
template <class T>
ParameterRecord RecordOf(T& parameters) {
  return {&parameters, sizeof(T)};
}

ParameterRecord FindRecord(CDisplayHead* head, uint32_t type) {
  auto& parameters = head->parameters;
  switch (type) {
    case kConfigDesktop: return RecordOf(parameters.desktop);
    case kConfigZoom: return RecordOf(parameters.zoom);
    case kConfigPartnerView: return RecordOf(parameters.partnerView);
    case kConfigArrangement: return RecordOf(parameters.arrangement);
    case kConfigWide: return RecordOf(parameters.wide);
    case kConfigDefaultModes: return RecordOf(parameters.defaultModes);
    case kConfigModeSet: return RecordOf(parameters.modeSet);
    case kConfigColourBars: return RecordOf(parameters.colourBars);
    case kConfigGrid: return RecordOf(parameters.grid);
    case kConfigTimings: return RecordOf(parameters.timing);
    default: return {nullptr, 0};
  }
}

BOOL HasGapOptions(CPdev* pdev) {
  CArenaBlock<AdapterStatus> status(pdev);
  const uint8_t selector = 0;
  return status && MiniportQueryInfo(&pdev->miniport, &selector, &*status) && status->hasGapOptions;
}

}  // namespace

CDisplayHead::CDisplayHead(CPdev* pdev) : headIndex(pdev->headIndex), adapter(pdev->adapter) {
  BoardClass board;
  BoardClassQuery(&board, &pdev->miniport);
  boardClass = board.boardClass;
}

BOOL DisplayHeadInit(CDisplayHead* head, CPdev* pdev) {
  auto& parameters = head->parameters;
  const uint32_t index = head->headIndex;
  parameters.timing = {60, 0, 0, 0, 0, 0};
  parameters.partnerView = {};
  parameters.colourBars = {1, {}};

  auto& arrangement = parameters.arrangement;
  auto& wide = parameters.wide;
  auto& modes = parameters.defaultModes;
  constexpr uint32_t kPanMode = 32;
  const struct { uint32_t id; uint32_t* value; } ofBoard[] = {
      {kParameterOutputWord, &head->option1}, {kParameterIsPartitioned, &head->option23},
      {kParameterPartitions, &head->option24}, {29, &head->spanningOwner}, {39, &wide.option39}};
  const struct { uint32_t id; uint32_t* value; } ofHead[] = {
      {28, &head->singleUse},          {98, &head->spanningKind},       {30, &head->option30},
      {31, &head->option31},           {kPanMode, &parameters.zoom.panMode}, {33, &arrangement.option33},
      {34, &arrangement.option34},     {36, &arrangement.option36},     {38, &wide.option38},
      {99, &wide.option99},            {180, &wide.option180},          {55, &parameters.grid.columns},
      {56, &parameters.grid.rows},     {40, &head->defaultModesOn},     {41, &modes.option41},
      {42, &modes.option42},           {43, &modes.option43},           {44, &modes.option44},
      {46, &modes.option46}};
  // What the miniport refuses to say stays: the next change of the display stores all options.
  for (const auto& option : ofBoard) MiniportReadParam(pdev, option.id, 0, option.value);
  for (const auto& option : ofHead) MiniportReadParam(pdev, option.id, index, option.value);
  head->spanningMember = head->option23 == 0;

  constexpr uint8_t kPanIsOff = 1u << 4;
  const uint32_t panMode = parameters.zoom.panMode;
  parameters.zoom = {1, panMode ? panMode : pdev->shared->headOptions & kPanIsOff ? 1u : 2u, 0};
  const BOOL hasGaps = HasGapOptions(pdev);
  for (uint32_t i = 0; i < std::size(head->layoutValues); ++i) {
    if (hasGaps) MiniportReadParam(pdev, 65 + i, index, &head->layoutValues[i]);
    else head->layoutValues[i] = 0;
  }

  head->initialised = 1;
  return TRUE;
}

BOOL DisplayHeadSaveOptions(CDisplayHead* head, BOOL all) {
  CPdev* pdev = DisplayHeadPdev(head);
  if (!pdev) return FALSE;
  if (MiniportGetParam(pdev, kParameterIsReadOnly)) return TRUE;

  // The board may not take these as they are.
  auto exchange = [&](uint32_t id, uint32_t* value) {
    MiniportSetParam(pdev, id, *value);
    MiniportReadParam(pdev, id, 0, value);
  };
  exchange(kParameterIsPartitioned, &head->option23);
  exchange(kParameterPartitions, &head->option24);

  auto save = [&](uint32_t id, uint32_t value) { MiniportSetHeadParam(pdev, id, head->headIndex, value); };
  const auto& parameters = head->parameters;
  save(29, head->spanningOwner);
  save(98, head->spanningKind);
  save(38, parameters.wide.option38);
  save(39, parameters.wide.option39);
  save(99, parameters.wide.option99);
  save(180, parameters.wide.option180);
  save(55, parameters.grid.columns);
  save(56, parameters.grid.rows);
  save(65, head->layoutValues[0]);
  save(kParameterGapCompensation, head->layoutValues[0]);
  for (uint32_t i = 1; i < std::size(head->layoutValues); ++i) save(65 + i, head->layoutValues[i]);
  if (!all) return TRUE;

  save(28, head->singleUse);
  save(40, head->defaultModesOn);
  save(41, parameters.defaultModes.option41);
  save(42, parameters.defaultModes.option42);
  save(44, parameters.defaultModes.option44);
  save(43, parameters.defaultModes.option43);
  save(46, parameters.defaultModes.option46);
  save(30, head->option30);
  save(31, head->option31);
  save(32, parameters.zoom.panMode);
  save(33, parameters.arrangement.option33);
  save(34, parameters.arrangement.option34);
  save(36, parameters.arrangement.option36);
  return TRUE;
}

BOOL DisplayHeadConfigParams(CDisplayHead* head, BOOL store, uint32_t type, void* parameters) {
  const ParameterRecord record = FindRecord(head, type);
  if (!record.words || !parameters) return FALSE;
  const ModeSetParameters before = head->parameters.modeSet;
  MemCopyBytes(store ? record.words : parameters, store ? parameters : record.words, record.bytes);
  if (store && type == kConfigModeSet) {
    ModeSetParameters& stored = head->parameters.modeSet;
    stored.reserved = before.reserved;
    MemCopyBytes(stored.kept, before.kept, sizeof(stored.kept));
  }
  return TRUE;
}

OutputRecord* DisplayHeadShownOutput(CDisplayHead* head) {
  for (uint32_t i = 0; i < kOutputs; ++i)
    if (head->currentMode.outputMask & kMaskOutputRecord[i]) return &head->outputs[i];
  return &head->outputs[0];
}

OutputTable* DisplayHeadOutputTable(CDisplayHead* head) {
  OutputTable* table;
  RotationTableLookup(&head->currentBlock, head->currentMode.kind, &table);
  return table;
}

BOOL DisplayHeadOffersKind(const CDisplayHead* head, uint32_t kind) {
  for (const ConfigKind& offered : head->currentBlock.kinds) {
    if (!offered.kind) break;
    if (offered.kind == kind) return TRUE;
  }
  return FALSE;
}
