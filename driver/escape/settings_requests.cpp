// Control panels show the settings of the board, and change them.
#include "driver/core/features.h"
#include "driver/core/options.h"
#include "driver/core/requests.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_change.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/pointer/pointer.h"
#include "driver/draw2d/text/text_gamma.h"
#include "driver/escape/utility_service.h"
#include "driver/escape/working_head.h"

namespace {

// What a new value has done.
enum ChangeFlags : uint32_t {
  kStored = 1,  // shows after the next mode set
  kChanged = 4,
  kPointerChanged = 16,
  kHeadChanged = 0x40004,
  kDepthChanged = 0x20002,
};

constexpr uint32_t OnOrOff(uint32_t value) { return value ? 1 : 2; }

uint32_t OwnParameter(CPdev* pdev, uint32_t id) { return MiniportGetHeadParam(pdev, id, pdev->headIndex); }

AdapterStatus QueryStatus(CPdev* pdev) {
  AdapterStatus status = {};
  const uint8_t selector = 0;
  if (!MiniportQueryInfo(&pdev->miniport, &selector, &status)) status = {};
  return status;
}

// ---- Settings that the driver goes by -------------------------------------------------------------------------------

enum class Form : uint32_t { Number, Switch, IsPositive };

constexpr uint32_t kBoardsOwn = 0xFFFFFFFF;  // the reference is what the board has at first
struct SettingRow {
  uint32_t number;
  Setting setting;
  Option option;  // kNoOption: a parameter of the board
  uint32_t parameter;
  Form form;
  uint32_t reference;
  uint32_t flags;
  BOOL isImmediate;
};
constexpr Option kNoOption = Option::Count;
constexpr SettingRow kSettings[] = {
    {kSettingFullScreen, Setting::TintamaraFullScreen, Option::TintamaraFullScreen, 0,
     Form::Switch, 2, kStored, FALSE},
    {kSettingAAMode, Setting::AAMode, Option::AAMode, 0,
     Form::Number, 82, kStored, FALSE},
    {kSettingFiltering, Setting::TEFilteringOptions, Option::TEFilteringOptions, 0,
     Form::Number, 0xFFFFFF, kStored, FALSE},
    {kSettingFlipOnVBlank, Setting::FlipOnVBlank, Option::FlipOnVBlank, 0,
     Form::Number, 3, kStored, FALSE},
    {kSettingDeepTargets, Setting::DeepTargets, kNoOption, kParameterDeepTargets,
     Form::Switch, kBoardsOwn, kChanged, TRUE},
    {kSettingTextGamma, Setting::AlphaTextGamma, Option::AlphaTextGamma, 0,
     Form::Number, 20, 0, TRUE},
    {kSettingSecondMemory, Setting::SecondMemory, kNoOption, kParameterSecondMemory,
     Form::IsPositive, kBoardsOwn, kChanged, FALSE},
    {kSettingPointerSize, Setting::DoublePointer, kNoOption, kParameterDoublePointer,
     Form::Number, kBoardsOwn, kPointerChanged, TRUE},
    {kSettingPointerColours, Setting::ReducePointerColours, kNoOption, kParameterReducePointerColours,
     Form::Number, kBoardsOwn, kPointerChanged, TRUE},
    {kSettingDecoder, Setting::DxVaSupport, Option::DxVaSupport, 0,
     Form::Switch, 2, kChanged, TRUE},
    {kSettingOverlays, Setting::OverlayEnable, Option::OverlayEnable, 0,
     Form::Switch, 1, kChanged, TRUE},
    {kSettingOverlayPitch, Setting::OverlayForcePitchEqualToWidth, Option::OverlayForcePitchEqualToWidth, 0,
     Form::Switch, 1, kStored, FALSE},
    {kSettingOverlayAutoFlip, Setting::OverlayAutoFlipEnable, Option::OverlayAutoFlipEnable, 0,
     Form::Switch, 2, kStored, FALSE},
    {kSettingOverlayEmulation, Setting::OverlayEmulationEnable, Option::OverlayEmulationEnable, 0,
     Form::Switch, 2, kStored, FALSE},
    {kSettingStereo, Setting::Stereo, Option::Stereo, 0,
     Form::Switch, 2, kChanged, FALSE},
    {kSettingOverlayPitchYuy2, Setting::OverlayYUY2ForcePitchEqualToWidth, Option::OverlayYUY2ForcePitchEqualToWidth, 0,
     Form::Switch, 1, kStored, FALSE},
};

BOOL IsGreyOn(CPdev* pdev) { return SettingValue(pdev, HeadSetting::GreyPalette) != 0; }

BOOL IsValid(CPdev* pdev, uint32_t number) {
  constexpr uint32_t kChipsWithoutStereo = 0xFC00;
  switch (number) {
    case kSettingDeepTargets: return !IsGreyOn(pdev) && !OwnParameter(pdev, kParameterDeepPictures);
    case kSettingSecondMemory: return pdev->shared->secondMemorySize != 0;
    case kSettingDecoder: return !DisplayHasConfig(pdev->displayConfigs, pdev->displayHead, kConfigGrid);
    case kSettingStereo: return !(pdev->chipWord & kChipsWithoutStereo);
    default: return TRUE;
  }
}

uint32_t InForm(Form form, uint32_t value) {
  return form == Form::Switch ? OnOrOff(value) : form == Form::IsPositive ? static_cast<int32_t>(value) > 0 : value;
}

uint32_t InForce(CPdev* pdev, const SettingRow& row) {
  return InForm(row.form, row.number == kSettingOverlays ? HasOverlays(pdev) : SettingValue(pdev, row.setting));
}

SettingState Show(CPdev* pdev, const SettingRow& row) {
  uint32_t reference = row.reference;
  if (reference == kBoardsOwn) {
    reference = MiniportGetParamEx(pdev, row.parameter);
    if (row.form == Form::Switch) reference = OnOrOff(reference);
  }
  return {uint32_t(IsValid(pdev, row.number)), InForce(pdev, row), reference};
}

template <class Act>
void ForDevices(CPdev* pdev, Act act) {
  CPdev* each = pdev;
  do act(each);
  while ((each = each->next) != pdev);
}

void Follow(CPdev* pdev, const SettingRow& row) {
  const uint32_t value = SettingValue(pdev, row.setting);
  ForDevices(pdev, [&](CPdev* each) {
    CPointerState* pointer = each->draw2d->pointer;
    if (row.number == kSettingTextGamma) AlphaTextGammaApply(each, value);
    if (row.number == kSettingPointerSize) pointer->PointerShapeCacheOption(value);
    if (row.number == kSettingPointerColours) pointer->PointerColourCacheOption(value);
  });
}

SettingChange Change(CPdev* pdev, const SettingRow& row, uint32_t value, BOOL isTest) {
  if (row.number == kSettingTextGamma && !value) return {};  // no text could be read any more
  const CConfigOption* option = row.option == kNoOption ? nullptr : (*pdev->adapter->configTable)[row.option];
  CFeatureSwitch* current = pdev->adapter->settings->switches[static_cast<uint32_t>(row.setting)];
  if (row.form == Form::Switch) value = value == 1;

  // Most settings keep their value until the next mode set, so the store may say otherwise already.
  uint32_t stored = 0;
  const BOOL isRead =
      option ? option->ConfigOptionQuery(pdev, &stored) : MiniportReadParam(pdev, row.parameter, 0, &stored);
  if (InForce(pdev, row) == (row.form == Form::Switch ? OnOrOff(value) : value) && isRead &&
      stored == current->RawValue())
    return {1};
  if (isTest) return {1, row.flags};
  if (option ? !option->ConfigOptionWrite(pdev, value) : !MiniportSetParam(pdev, row.parameter, value)) return {};
  if (row.isImmediate) {
    current->Take(pdev, value);
    Follow(pdev, row);
  }
  return {1, row.flags};
}

// ---- Parameters that only the miniport goes by ----------------------------------------------------------------------

struct ParameterRow {
  uint32_t number, id;
  BOOL isOfHead, isSwitch;
  uint32_t isReported, flags;
};
constexpr ParameterRow kParameters[] = {
    {kSettingGreyPalette, kParameterGreyPalette, TRUE, FALSE, 0, 0},
    {kSettingConfiguration, kParameterConfiguration, FALSE, FALSE, 1, 0},
    {kSettingHeadSwitch, kParameterHeadSwitch, TRUE, TRUE, 1, kChanged},
    {kSettingSecondOutput, kParameterSecondOutput, FALSE, TRUE, 1, kChanged},
};

BOOL HasSecondOutput(const CPdev* pdev) { return (pdev->transform.flags & kTransformSecondOutput) != 0; }

SettingState Show(CPdev* pdev, const ParameterRow& row) {
  const uint32_t first = MiniportGetParamEx(pdev, row.id);
  switch (row.number) {
    case kSettingGreyPalette: {
      const uint32_t kind = OwnParameter(pdev, row.id);
      return {QueryStatus(pdev).words88[1], kind - 1 < 3 ? kind : first, first};
    }
    case kSettingHeadSwitch:
      return {QueryStatus(pdev).words104[0], OnOrOff(OwnParameter(pdev, row.id)), OnOrOff(first)};
    case kSettingSecondOutput: return {QueryStatus(pdev).words116[0], OnOrOff(HasSecondOutput(pdev)), 2};
    default: return {};
  }
}

SettingChange Change(CPdev* pdev, const ParameterRow& row, uint32_t value, BOOL isTest) {
  if (row.isSwitch) value = value == 1;
  const uint32_t head = row.isOfHead ? pdev->headIndex : 0;
  uint32_t stored = 0;
  const BOOL isRead = MiniportReadParam(pdev, row.id, head, &stored);
  if (isRead && (row.isSwitch ? stored != 0 : stored) == value &&
      (row.number != kSettingSecondOutput || uint32_t(HasSecondOutput(pdev)) == value))
    return {1};
  if (isTest) return {1, row.flags};
  if (row.isOfHead ? !MiniportSetHeadParam(pdev, row.id, head, value) : !MiniportSetParam(pdev, row.id, value))
    return {};
  if (row.number == kSettingConfiguration && !DisplayConfigSend(pdev, pdev->displayHead->currentBlock)) {
    if (isRead) MiniportSetParam(pdev, row.id, stored);
    return {};
  }
  return {row.isReported, row.flags};
}

// ---- Greys, deep pictures, or neither -------------------------------------------------------------------------------

BOOL IsOn(CPdev* pdev, uint32_t kind) {
  const BOOL isDeep = OwnParameter(pdev, kParameterDeepPictures) != 0;
  if (kind == kSettingGreyPictures) return IsGreyOn(pdev);
  return kind == kSettingDeepPictures ? isDeep : !isDeep && !IsGreyOn(pdev);
}

// Of the head's first output.
uint32_t IsFirstAttached(CPdev* pdev) {
  const OutputTable* table = DisplayHeadOutputTable(pdev->displayHead);
  const AdapterStatus status = QueryStatus(pdev);
  uint32_t first = kOutputs;
  auto place = [table](uint32_t output) {
    return table->outputs[output].row * kOutputs + table->outputs[output].column;
  };
  for (uint32_t i = 0; table && i < kOutputs; ++i)
    if (table->outputs[i].active && (first == kOutputs || place(i) < place(first))) first = i;
  return first < kOutputs && status.outputs[first].isAttached;
}

SettingState ShowPictures(CPdev* pdev, uint32_t kind) {
  const BOOL isOn = IsOn(pdev, kind);
  SettingState state = {1, OnOrOff(isOn), 2};
  if (kind == kSettingPlainPictures) state.reference = 1;
  if (kind == kSettingDeepPictures) state.reference = OnOrOff(MiniportGetParamEx(pdev, kParameterDeepPictures));
  if (isOn) return state;
  if (kind == kSettingPlainPictures) state.valid = IsFirstAttached(pdev);
  else state.valid = QueryStatus(pdev).words88[kind == kSettingGreyPictures ? 1 : 0];
  return state;
}

// Both parameters or none.
BOOL StorePictures(CPdev* pdev, uint32_t grey, uint32_t deep) {
  const uint32_t head = pdev->headIndex, before = OwnParameter(pdev, kParameterHasGreyPalette);
  if (!MiniportSetHeadParam(pdev, kParameterHasGreyPalette, head, grey)) return FALSE;
  if (MiniportSetHeadParam(pdev, kParameterDeepPictures, head, deep)) return TRUE;
  MiniportSetHeadParam(pdev, kParameterHasGreyPalette, head, before);
  return FALSE;
}

SettingChange UtilHeadSettingSet(CPdev* pdev, uint32_t kind, BOOL turnOn, BOOL isTest) {
  uint32_t grey = 0;
  const BOOL isRead = MiniportReadParam(pdev, kParameterHasGreyPalette, pdev->headIndex, &grey);
  const uint32_t deep = OwnParameter(pdev, kParameterDeepPictures);
  if (IsOn(pdev, kind) == turnOn && (kind == kSettingDeepPictures || (isRead && !grey == !IsGreyOn(pdev)))) return {1};

  SettingChange change = {1, kHeadChanged};
  const ModeRecord& mode = pdev->displayHead->currentMode;
  uint32_t depth = mode.bitsPerPixel;
  if (kind == kSettingGreyPictures) depth = turnOn ? 8 : 32;
  if (kind == kSettingDeepPictures && turnOn) depth = 32;
  if (kind == kSettingPlainPictures && turnOn && depth == 8) depth = 32;
  const BOOL isOtherDepth = depth != mode.bitsPerPixel;
  const WorkingHead copy(pdev, isOtherDepth, pdev->displayHead);
  if (isOtherDepth) {
    change = {1, kHeadChanged | kDepthChanged, mode.width, mode.height, depth};
    ModeSetParameters wanted = {};
    wanted.width = mode.width;
    wanted.height = mode.height;
    wanted.bitsPerPixel = depth;
    wanted.refresh = pdev->refresh;
    if (!copy.Get() || !DisplayApplyConfig(pdev->displayConfigs, copy.Get(), kConfigModeSet, &wanted)) return {};
  }
  if (isTest) return change;

  const uint32_t newGrey = kind == kSettingGreyPictures ? turnOn : turnOn ? 0 : grey;
  const uint32_t newDeep = kind == kSettingDeepPictures ? turnOn : turnOn ? 0 : deep;
  if (!StorePictures(pdev, newGrey, newDeep)) return {};
  // The same way of driving the head serves all depths.
  if (!isOtherDepth || DisplayConfigSend(pdev, pdev->displayHead->currentBlock)) return change;
  StorePictures(pdev, grey, deep);
  return {};
}

// ---- Requests -------------------------------------------------------------------------------------------------------

template <class Row, uint32_t count>
const Row* Find(const Row (&rows)[count], uint32_t number) {
  for (const Row& row : rows)
    if (row.number == number) return &row;
  return nullptr;
}

BOOL IsPictureKind(uint32_t number) {
  return number == kSettingGreyPictures || number == kSettingDeepPictures || number == kSettingPlainPictures;
}

SettingState EscConfigHandlerA(CPdev* pdev, uint32_t number) {
  if (const SettingRow* row = Find(kSettings, number)) return Show(pdev, *row);
  if (const ParameterRow* row = Find(kParameters, number)) return Show(pdev, *row);
  return IsPictureKind(number) ? ShowPictures(pdev, number) : SettingState{};
}

SettingChange EscConfigHandlerB(CPdev* pdev, uint32_t number, uint32_t value, BOOL isTest) {
  if (const SettingRow* row = Find(kSettings, number)) return Change(pdev, *row, value, isTest);
  if (const ParameterRow* row = Find(kParameters, number)) return Change(pdev, *row, value, isTest);
  return IsPictureKind(number) ? UtilHeadSettingSet(pdev, number, value == 1, isTest) : SettingChange{};
}

uint32_t ReadSetting(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  reply->As<SettingState>() = EscConfigHandlerA(pdev, request.fields[0]);
  return kServed;
}

uint32_t ChangeSetting(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  reply->As<SettingChange>() = EscConfigHandlerB(pdev, request.fields[0], request.fields[1], request.fields[2] != 0);
  return kServed;
}

// Older utilities have numbers of their own. 0: none of ours.
uint32_t NumberOfOld(uint32_t number) {
  switch (number) {
    case 7: return kSettingSecondMemory;
    case 13: return kSettingPointerSize;
    case 14: return kSettingPointerColours;
    default: return 0;
  }
}

uint32_t ReadOldSetting(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const SettingState state = EscConfigHandlerA(pdev, NumberOfOld(request.fields[0]));
  reply->words[0] = state.valid;
  reply->words[1] = state.current;
  return kServed;
}

uint32_t ChangeOldSetting(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const SettingChange change = EscConfigHandlerB(pdev, NumberOfOld(request.fields[0]), request.fields[1], FALSE);
  reply->words[0] = change.isDone;
  reply->words[1] = (change.flags & kChanged) != 0;
  if (!reply->words[1] && change.flags & kStored) DisplayChangeTell(pdev, kDisplaySetAgain, 0, 0);
  return kServed;
}

}  // namespace

uint32_t UtilEscBoardSettings(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kAskOldSetting, ReadOldSetting},
      {kSetOldSetting, ChangeOldSetting},
      {kAskSetting, ReadSetting},
      {kSetSetting, ChangeSetting},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}
