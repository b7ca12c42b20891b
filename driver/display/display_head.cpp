/*
 * Moves a head's options between the head object, the miniport and callers. DisplayHeadInit fills
 * the object from the miniport's parameters, and DisplayHeadSaveOptions writes them back through
 * the head's enabled device. DisplayHeadConfigParams copies one type's parameter record in or out
 * of the object alone, so a stored change reaches the miniport's parameters only with a later
 * save. The remaining functions answer questions from the current mode and its configuration
 * block.
 */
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
// Points into the head itself, so a write through the record changes the head. The size comes from
// the field's type and can't drift from it.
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
    // A null record marks a type without parameters; DisplayHeadConfigParams turns it into FALSE.
    default: return {nullptr, 0};
  }
}

BOOL HasGapOptions(CPdev* pdev) {
  CArenaBlock<AdapterStatus> status(pdev);
  const uint8_t selector = 0;
  // The block may be missing for want of memory, and the query may fail: either counts as having
  // no gap options.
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
  // These defaults come before the reads below, which fill single fields such as those of the
  // arrangement and the zoom.
  parameters.timing = {60, 0, 0, 0, 0, 0};
  parameters.partnerView = {};
  parameters.colourBars = {1, {}};

  auto& arrangement = parameters.arrangement;
  auto& wide = parameters.wide;
  auto& films = parameters.defaultModes;
  // Each entry pairs a parameter with the field that receives it. This table is read with index 0,
  // the next one with the head's own index.
  const struct { uint32_t id; uint32_t* value; } ofBoard[] = {
      {kParameterOutputWord, &head->outputWord},
      {kParameterIsPartitioned, &head->isPartitioned},
      {kParameterPartitions, &head->partitions},
      {kParameterSpanningOwner, &head->spanningOwner},
      {kParameterWideKind, &wide.kind}};
  const struct { uint32_t id; uint32_t* value; } ofHead[] = {
      {kParameterSingleUse, &head->singleUse},
      {kParameterSpanningKind, &head->spanningKind},
      {kParameterMayHaveBorders, &head->mayHaveBorders},
      {kParameterHasBorders, &head->hasBorders},
      {kParameterPanMode, &parameters.zoom.panMode},
      {kParameterArrangement, &arrangement.isSecond},
      {kParameterArrangementWord, &arrangement.word},
      {kParameterReflection, &arrangement.reflection},
      {kParameterSideBySide, &wide.isSideBySide},
      {kParameterWideRotation, &wide.rotation},
      {kParameterWideTurn, &wide.turn},
      {kParameterGridColumns, &parameters.grid.columns},
      {kParameterGridRows, &parameters.grid.rows},
      {kParameterMirrorMayAttach, &head->defaultModesOn},
      {kParameterMirrorAspect, &films.aspect},
      {kParameterMirrorDrawn, &films.drawnFilms},
      {kParameterMirrorAspectMode, &films.aspectMode},
      {kParameterMirrorCut, &films.isCut},
      {kParameterMirrorPace, &films.ignoresPace}};
  // What the miniport refuses to say stays: the next change of the display stores all options.
  for (const auto& option : ofBoard) MiniportReadParam(pdev, option.id, 0, option.value);
  for (const auto& option : ofHead) MiniportReadParam(pdev, option.id, index, option.value);
  // Derived from isPartitioned, so it has to follow the loop that reads the board's options.
  head->spanningMember = !head->isPartitioned;

  constexpr uint8_t kPanIsOff = 1u << 4;
  const uint32_t panMode = parameters.zoom.panMode;
  // A pan mode that was read wins. With 0, the shared options decide: bit 4 set gives 1, clear
  // gives 2. The whole zoom record is replaced, which is why the value was taken out beforehand.
  parameters.zoom = {1, panMode ? panMode : pdev->shared->headOptions & kPanIsOff ? 1u : 2u, 0};
  const BOOL hasGaps = HasGapOptions(pdev);
  // The identifiers run on from kParameterHasGaps, so value 2 is read under kParameterHasGaps + 2.
  // Without gap options all five values become 0 instead of keeping what they held.
  for (uint32_t i = 0; i < std::size(head->layoutValues); ++i) {
    if (hasGaps) MiniportReadParam(pdev, kParameterHasGaps + i, index, &head->layoutValues[i]);
    else head->layoutValues[i] = 0;
  }

  // Set last: until its options are in, the head counts as missing.
  head->initialised = 1;
  return TRUE;
}

BOOL DisplayHeadSaveOptions(CDisplayHead* head, BOOL all) {
  CPdev* pdev = DisplayHeadPdev(head);
  // Options can be written only while the head has an enabled device; otherwise nothing is saved
  // and the caller learns it.
  if (!pdev) return FALSE;
  // Read-only parameters count as success, although nothing is written and the head keeps its
  // values.
  if (MiniportGetParam(pdev, kParameterIsReadOnly)) return TRUE;

  // The board may not take these as they are.
  auto exchange = [&](uint32_t id, uint32_t* value) {
    // Written and then read back into the same field, so the head holds what the miniport reports
    // afterwards and not merely what was asked for.
    MiniportSetParam(pdev, id, *value);
    MiniportReadParam(pdev, id, 0, value);
  };
  exchange(kParameterIsPartitioned, &head->isPartitioned);
  exchange(kParameterPartitions, &head->partitions);

  auto save = [&](uint32_t id, uint32_t value) { MiniportSetHeadParam(pdev, id, head->headIndex, value); };
  const auto& parameters = head->parameters;
  save(kParameterSpanningOwner, head->spanningOwner);
  save(kParameterSpanningKind, head->spanningKind);
  save(kParameterSideBySide, parameters.wide.isSideBySide);
  save(kParameterWideKind, parameters.wide.kind);
  save(kParameterWideRotation, parameters.wide.rotation);
  save(kParameterWideTurn, parameters.wide.turn);
  save(kParameterGridColumns, parameters.grid.columns);
  save(kParameterGridRows, parameters.grid.rows);
  // The first layout value says whether there are gaps and goes out under two identifiers. The
  // widths follow: values 1 to 4 are saved under kParameterFirstGap + 0 to + 3.
  save(kParameterHasGaps, head->layoutValues[0]);
  save(kParameterGapCompensation, head->layoutValues[0]);
  for (uint32_t i = 1; i < std::size(head->layoutValues); ++i) save(kParameterFirstGap + i - 1, head->layoutValues[i]);
  // The options above are saved on every call that gets this far; those below only when the caller
  // wants all.
  if (!all) return TRUE;

  save(kParameterSingleUse, head->singleUse);
  save(kParameterMirrorMayAttach, head->defaultModesOn);
  save(kParameterMirrorAspect, parameters.defaultModes.aspect);
  save(kParameterMirrorDrawn, parameters.defaultModes.drawnFilms);
  save(kParameterMirrorCut, parameters.defaultModes.isCut);
  save(kParameterMirrorAspectMode, parameters.defaultModes.aspectMode);
  save(kParameterMirrorPace, parameters.defaultModes.ignoresPace);
  save(kParameterMayHaveBorders, head->mayHaveBorders);
  save(kParameterHasBorders, head->hasBorders);
  save(kParameterPanMode, parameters.zoom.panMode);
  save(kParameterArrangement, parameters.arrangement.isSecond);
  save(kParameterArrangementWord, parameters.arrangement.word);
  save(kParameterReflection, parameters.arrangement.reflection);
  return TRUE;
}

// The caller's buffer must be as large as the record of the given type, since no size is passed. A
// type without a record, or a null buffer, gives FALSE and copies nothing.
BOOL DisplayHeadConfigParams(CDisplayHead* head, BOOL store, uint32_t type, void* parameters) {
  const ParameterRecord record = FindRecord(head, type);
  if (!record.words || !parameters) return FALSE;
  // Taken before the copy, which overwrites the whole record, including the members that must
  // survive a store.
  const ModeSetParameters before = head->parameters.modeSet;
  MemCopyBytes(store ? record.words : parameters, store ? parameters : record.words, record.bytes);
  if (store && type == kConfigModeSet) {
    ModeSetParameters& stored = head->parameters.modeSet;
    // The reserved member and the kept words go back to their earlier values, whatever the caller
    // passed for them. A read still hands both out.
    stored.reserved = before.reserved;
    MemCopyBytes(stored.kept, before.kept, sizeof(stored.kept));
  }
  return TRUE;
}

// Takes the first output, counting from 0, whose record mask meets the current mode's output mask.
// If none does, output 0 stands in, so the answer is never null.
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
    // A kind of 0 ends the list. With 3, 5, 0, 7 in the block, 5 is offered and 7 isn't; asking
    // for 0 itself gives FALSE.
    if (!offered.kind) break;
    if (offered.kind == kind) return TRUE;
  }
  return FALSE;
}
