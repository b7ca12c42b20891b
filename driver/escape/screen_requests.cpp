// How the desktop lies on the outputs, and the gamma ramps of each.
#include <algorithm>

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/head_queries.h"
#include "driver/display/head_table.h"
#include "driver/display/palette.h"
#include "driver/escape/output_requests.h"
#include "driver/escape/utility_service.h"

namespace {

// What the first output of the device shows.
SIZEL ViewSize(CPdev* pdev) {
  CHeadTable* table = pdev->adapter->headTable;
  for (uint32_t output = 0; output < kOutputs; ++output) {
    RECTL part, shown;
    if (HeadOutputPipe(table, output, pdev->headIndex) >= 0 && HeadOutputAreas(pdev, output, &part, &shown))
      return {RectWidth(shown), RectHeight(shown)};
  }
  return {pdev->width, pdev->height};
}

uint32_t DesktopAndView(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const SIZEL view = ViewSize(pdev);
  const LONG answer[] = {pdev->width, pdev->height, view.cx, view.cy};
  MemCopyBytes(reply->words, answer, sizeof answer);
  return kServed;
}

// ---- Screens --------------------------------------------------------------------------------------------------------

uint32_t CountScreens(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const CArenaBlock<OutputDescription> description(pdev);
  if (!description) return kRequestFailed;
  AdapterStatus status;
  const uint32_t outputs = ReadAdapterStatus(pdev, &status) ? kOutputs : 0;
  uint32_t count = 0;
  for (uint32_t output = 0; output < outputs; ++output) {
    OutputState state = {};
    if (!QueryOutputState(pdev, status, output, &state) || !DescribeOutput(pdev, output, &*description)) break;
    count += state.isAttached;
  }
  reply->words[0] = count;
  reply->words[1] = sizeof(ScreenRecord);
  reply->words[2] = sizeof(uint32_t) + (count ? count : 1) * sizeof(ScreenRecord);
  return kServed;
}

// Numbers of pipes that no screen has taken yet.
class FreePipes {
 public:
  explicit FreePipes(uint32_t pipes) : left_(pipes) {}
  void Remove(uint32_t pipe) { left_ &= ~(1u << pipe); }
  uint32_t Lowest() const { return static_cast<uint32_t>(__builtin_ctz(left_)); }
  bool IsEmpty() const { return !left_; }
  bool IsLast() const { return !(left_ & (left_ - 1)); }

 private:
  uint32_t left_;
};
constexpr uint32_t kUsualPipes = 1 << 0 | 1 << 1 | 1 << 3;

// Of the outputs that show nothing, none may name the pipe of one that does.
void SeparatePipes(ScreenList* list) {
  uint32_t shown = 0, others = 0;
  for (uint32_t i = 0; i < list->count; ++i) {
    const ScreenRecord& screen = list->screens[i];
    (screen.flags & ScreenRecord::kShows ? shown : others) |= 1u << (screen.key >> 4 & 0xF);
  }
  if (!(shown & others)) return;
  const uint32_t left = kUsualPipes & ~(shown | others);
  FreePipes pipes(left ? left : 0xF);
  for (uint32_t i = 0; i < list->count; ++i) {
    ScreenRecord& screen = list->screens[i];
    if (screen.flags & ScreenRecord::kShows || !(shown >> (screen.key >> 4 & 0xF) & 1)) continue;
    const uint32_t pipe = pipes.Lowest();
    screen.key = (screen.key & ~0xF0u) | pipe << 4;
    if (!pipes.IsLast()) pipes.Remove(pipe);
  }
}

// Where the desktop of the device that drives the output lies, and how much of it is to be seen.
void PlaceScreen(const CPdev* owner, const SIZEL& view, ScreenRecord* screen) {
  constexpr LONG kUnknown = ScreenRecord::kUnknown;
  screen->position = screen->range = {kUnknown, kUnknown};
  screen->desktop = screen->view = {kUnknown, kUnknown};
  if (!owner) return;
  screen->position = owner->origin;
  screen->desktop = {owner->width, owner->height};
  screen->view = view;
  if (view.cx && view.cy)
    screen->range = {(owner->width / view.cx - 1) * view.cx, (owner->height / view.cy - 1) * view.cy};
}

uint32_t ListScreens(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  using Screen = ScreenRecord;
  const MiniportShared& shared = *pdev->shared;
  const BOOL isOneOfSeveral = !IsSolePdev(pdev);
  const CArenaBlock<OutputDescription> description(pdev);
  if (!description) return kRequestFailed;
  AdapterStatus status;
  const uint32_t outputs = ReadAdapterStatus(pdev, &status) ? kOutputs : 0;
  CHeadTable* table = pdev->adapter->headTable;
  auto& list = reply->As<ScreenList>();
  FreePipes free(kUsualPipes);
  POINTL primary = {};
  BOOL hasPrimary = FALSE;

  for (uint32_t output = 0; output < outputs; ++output) {
    if (uint64_t{list.count + 1} * sizeof(Screen) > request.outputBytes) break;
    OutputState state = {};
    *description = {};
    if (!QueryOutputState(pdev, status, output, &state) || !DescribeOutput(pdev, output, &*description)) break;
    if (!state.isAttached) continue;

    Screen& screen = list.screens[list.count];
    const int32_t head = FindHeadForOutput(table, output);
    CPdev* owner = head < 0 ? nullptr : FindPdevByHead(pdev->adapter, static_cast<uint32_t>(head));
    PlaceScreen(owner, owner ? ViewSize(owner) : SIZEL{}, &screen);

    const BOOL isUsable = HeadAvailable(pdev, output);
    uint32_t flags;
    if (isOneOfSeveral) {
      flags = output < 2 ? Screen::kFirstPair : Screen::kSecondPair;
      const BOOL isOther = owner ? owner != pdev : flags & Screen::kFirstPair || hasPrimary;
      flags |= isOther ? Screen::kOtherDesktop : Screen::kOwnDesktop;
      if (isUsable) flags |= Screen::kListed | Screen::kShows;
      else if (flags & Screen::kSecondPair && (!isOther || !hasPrimary)) flags |= Screen::kListed;
    } else {
      flags = Screen::kListed | Screen::kOwnDesktop | (output ? Screen::kSecondPair : Screen::kFirstPair);
      uint32_t alternate = 0;
      if (isUsable) flags |= Screen::kShows;
      else if (IsOutputOnHead(table, output, pdev->headIndex)) alternate = Screen::kShows | Screen::kAlternate;
      else if (hasPrimary && state.shown.left == primary.x && state.shown.top == primary.y &&
               MiniportGetHeadParam(pdev, kParameterAlternate, pdev->headIndex))
        alternate = Screen::kAlternate;
      if (alternate) flags |= alternate | DualHeadStatusQuery(pdev) << Screen::kDualHeadShift;
    }
    if (flags & Screen::kShows) screen.range = {state.shown.left, state.shown.top};
    if (flags & Screen::kFirstPair && flags & Screen::kOwnDesktop) {
      primary = screen.position;
      hasPrimary = TRUE;
    }
    if (owner && owner->transform.flags & kTransformDeep) flags |= Screen::kDeepColour;

    // An output without a pipe gets the number of one that is free; the last keeps its own when there is none.
    uint32_t pipe = 3;
    if (flags & Screen::kShows) pipe = static_cast<uint32_t>(OutputPipe(table, output)) & 0xF;
    else if (!free.IsEmpty()) pipe = free.Lowest();
    free.Remove(pipe);

    const uint32_t type = description->type;
    const BOOL isType3 = type == OutputDescription::kType3;
    screen.flags = isType3 ? flags : flags | Screen::kOrdinaryType;
    screen.type = type >= OutputDescription::kWithMonitorData && type <= OutputDescription::kType4 ? type : 1;
    const uint32_t words[] = {shared.boardIdentity[0], shared.boardIdentity[0] >> 16, shared.adapterGroupHigh,
                              shared.adapterGroupMiddle};
    for (uint32_t i = 0; i < 4; ++i) screen.board[i] = static_cast<uint16_t>(words[i]);
    screen.key = (shared.adapterGroupHigh << 12) + (shared.adapterGroupMiddle & 0xFFF);
    screen.key = screen.key << 12 | (isType3 ? Screen::kKeyType3 : 0) << 8 | pipe << 4 | output;
    screen.monitorDataBytes = description->monitorDataBytes;
    MemCopyBytes(screen.monitorData, description->monitorData, sizeof screen.monitorData);
    screen.number = list.count++;
  }
  SeparatePipes(&list);
  return kServed;
}

// ---- Ramps ----------------------------------------------------------------------------------------------------------

// The device that shows the output behind the key's pipe has its ramps.
struct RampOwner {
  CPdev* pdev;
  BOOL isMirrored;
};
RampOwner OwnerOfRamps(CPdev* pdev, uint32_t key) {
  CHeadTable* table = pdev->adapter->headTable;
  uint32_t output;
  if (!FindOutputOfPipe(table, key >> 4 & 0xF, 0, &output)) return {pdev, FALSE};
  const int32_t head = FindHeadForOutput(table, output);
  CPdev* owner = head < 0 ? nullptr : FindPdevByHead(pdev->adapter, static_cast<uint32_t>(head));
  return {owner ? owner : pdev,
          MirrorRecordFirstOutput(table) == static_cast<int32_t>(output) &&
              DisplayConfigIsActive(pdev->displayConfigs, pdev->displayHead, kConfigDefaultModes)};
}

// `finer`: what the request's ramps were made from, or null.
uint32_t LoadRamps(CPdev* pdev, SetGammaRequest* request, const GammaRamp1024* finer) {
  constexpr uint32_t kFromUtility = 0xE01 | kGammaReloadsPointers, kFromUtilityMirrored = 0x601;
  const RampOwner owner = OwnerOfRamps(pdev, request->target);
  // The palette's own greys would be lost.
  if (owner.pdev->bitsPerPixel == 8 && SettingValue(owner.pdev, HeadSetting::GreyPalette) != 0) return kServed;
  request->first = 0;
  request->count = 256;
  request->flags = owner.isMirrored ? kFromUtilityMirrored : kFromUtility;
  return GammaRampApply(owner.pdev->palette, owner.pdev, *request, finer) ? kServed : kRequestFailed;
}

BOOL ReadRamps(CPdev* owner, uint32_t key, GammaRamp256* ramps) {
  constexpr uint32_t kEntries = 260;
  const GetGammaRequest request = {key, kEntries};
  const CArenaBlock<GetGammaReply> answer(owner);
  if (!answer || !MiniportRequest(owner->miniport, kRequestGetGammaRamp, &request, &*answer) || !answer->valid)
    return FALSE;
  *ramps = answer->ramp;
  return TRUE;
}

uint32_t SetRamps(CPdev* pdev, const UtilityRequest& request, UtilityReply*) {
  struct Fields { uint32_t key; GammaRamp256 ramps; };
  const auto& asked = request.As<Fields>();
  const CArenaBlock<SetGammaRequest> load(pdev);
  if (!load) return kRequestFailed;
  load->target = asked.key;
  load->ramp = asked.ramps;
  return LoadRamps(pdev, &*load, nullptr);
}

uint32_t GetRamps(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  struct Answer { alignas(4) GammaRamp256 ramps; };
  const uint32_t key = request.fields[0];
  return ReadRamps(OwnerOfRamps(pdev, key).pdev, key, &reply->As<Answer>().ramps) ? kServed : kRequestFailed;
}

uint32_t SetFineRamps(CPdev* pdev, uint32_t key, const GammaRamp1024& ramps) {
  const CArenaBlock<SetGammaRequest> load(pdev);
  if (!load) return kRequestFailed;
  load->target = key;
  GammaRamp1024To256(ramps.red, load->ramp.red);
  GammaRamp1024To256(ramps.green, load->ramp.green);
  GammaRamp1024To256(ramps.blue, load->ramp.blue);
  return LoadRamps(pdev, &*load, &ramps);
}

uint32_t GetFineRamps(CPdev* pdev, uint32_t key, GammaRamp1024* ramps) {
  CPdev* owner = OwnerOfRamps(pdev, key).pdev;
  if (GammaCacheLookup(owner->palette, key, ramps)) return kServed;
  const CArenaBlock<GammaRamp256> known(pdev);
  if (!known || !ReadRamps(owner, key, &*known)) return kRequestFailed;
  GammaRamp256To1024(known->red, ramps->red);
  GammaRamp256To1024(known->green, ramps->green);
  GammaRamp256To1024(known->blue, ramps->blue);
  GammaCacheStore(owner->palette, key, ramps);
  return kServed;
}

// ---- The miniport's part --------------------------------------------------------------------------------------------

// The first word of an answer isn't the utility's.
template <uint32_t request, uint32_t inputWords>
uint32_t PassOn(CPdev* pdev, const UtilityRequest& asked, UtilityReply* reply) {
  uint32_t input[inputWords], answer[7] = {};
  MemCopyBytes(input, asked.fields, sizeof input);
  if (!MiniportRequest(pdev->miniport, request, input, answer)) return kRequestFailed;
  MemCopyBytes(reply->words, answer + 1, sizeof answer - sizeof answer[0]);
  return kServed;
}

// A count, then the records.
constexpr uint32_t kSmallestModeList = sizeof(uint32_t) + sizeof(ModeRecord);

uint32_t SizeOfModeList(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  uint32_t count = 0;
  if (!MiniportRequest(pdev->miniport, kRequestModeRecordCount, nullptr, &count)) return kRequestFailed;
  reply->words[0] = count;
  reply->words[1] = sizeof(ModeRecord);
  reply->words[2] = kSmallestModeList + (count ? count - 1 : 0) * sizeof(ModeRecord);
  return kServed;
}

uint32_t ModeList(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const DWORD bytes = request.outputBytes < sizeof *reply ? request.outputBytes : sizeof *reply;
  if (bytes < kSmallestModeList) return kRequestFailed;
  uint32_t count = (bytes - kSmallestModeList) / sizeof(ModeRecord) + 1;
  DWORD returned = 0;
  return EngDeviceIoControl(pdev->miniport, kRequestModeRecordList, &count, sizeof count, reply, bytes, &returned) == 0
             ? kServed
             : kRequestFailed;
}

uint32_t DescribeBoard(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  struct Answer {
    uint8_t text1[32];
    uint32_t identity[3];
    uint32_t word2;
    uint8_t text2[32];
    uint32_t word1;
    uint32_t groupHigh, groupMiddle;
    uint32_t memoryKind, boardCode;
    uint32_t modeWordHigh, modeWordLow;
  };
  static_assert(sizeof(Answer) == 108 && offsetof(Answer, word1) == 80);
  const MiniportShared& shared = *pdev->shared;
  const uint32_t* identity = shared.boardIdentity;
  auto& answer = reply->As<Answer>();
  MemCopyBytes(answer.text1, shared.boardText1, sizeof answer.text1);
  answer.identity[0] = identity[0] << 16 | identity[0] >> 16;
  answer.identity[1] = identity[1];
  answer.identity[2] = identity[2];
  answer.word2 = shared.boardWords[1] & 0xFFFF;
  MemCopyBytes(answer.text2, shared.boardText2, sizeof answer.text2);
  answer.word1 = shared.boardWords[0];
  answer.groupHigh = shared.adapterGroupHigh;
  answer.groupMiddle = shared.adapterGroupMiddle;
  answer.memoryKind = BoardMemoryKind(shared);
  answer.boardCode = shared.boardCode & 0xFFFF;
  answer.modeWordHigh = shared.boardModeWords[2] >> 16;
  answer.modeWordLow = shared.boardModeWords[2] & 0xFFFF;
  return kServed;
}

}  // namespace

uint32_t UtilEscScreenState(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kAskDesktopAndView, DesktopAndView},
      {kAskScreenCount, CountScreens},
      {kAskScreens, ListScreens, sizeof(ScreenList)},
      {kSetRamps, SetRamps},
      {kAskRamps, GetRamps},
      {kAskMiniport2320C8, PassOn<kRequest2320C8, 8>},
      {kAskMiniport2320CC, PassOn<kRequest2320CC, 6>},
      {kAskModeListSize, SizeOfModeList},
      {kAskModeList, ModeList},
      {kAskBoardDescription, DescribeBoard},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

uint32_t EscapePacketDispatchLarge(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes,
                                   void* output) {
  constexpr uint32_t kScreenGroup = 8;
  struct Request { UtilityHeader header; uint32_t key; GammaRamp1024 ramps; };
  static_assert(sizeof(Request) == 6160);
  if (!pdev || !input || !output || inputBytes < sizeof(UtilityHeader)) return kNotServed;
  DevLockExpect(pdev->adapter);
  UtilityHeader header;
  MemCopyBytes(&header, input, sizeof header);
  if (header.code >> 16 != kScreenGroup) return kNotServed;
  if (header.code != kSetFineRamps && header.code != kAskFineRamps)
    return EscapePacketDispatch(pdev, inputBytes, input, outputBytes, output);
  if (!IsReadyForUtilities(pdev)) return kRequestFailed;

  // The ramps that come in, or those that go out.
  const CArenaBlock<Request> block(pdev);
  if (!block) return kRequestFailed;
  const bool isLoad = header.code == kSetFineRamps;
  const uint32_t most = isLoad ? sizeof(Request) : offsetof(Request, ramps);
  MemCopyBytes(&*block, input, std::min({header.inputBytes, inputBytes, most}));
  if (block->header.code != header.code) return kNotServed;  // the caller's sizes left the code out
  const uint32_t result = !pdev->enabled ? uint32_t{kServed}
                          : isLoad       ? SetFineRamps(pdev, block->key, block->ramps)
                                         : GetFineRamps(pdev, block->key, &block->ramps);
  if (result != kServed) return result;
  if (isLoad) MemFill(output, 0, std::min({header.outputBytes, outputBytes, kServiceBytes}));
  else MemCopyBytes(output, &block->ramps, std::min<uint32_t>({header.outputBytes, outputBytes, sizeof block->ramps}));
  return kServed;
}
