// How the desktop lies on the outputs, and the gamma ramps of each.
// NOT DONE: the list of screens. Those requests are answered like unknown ones.
#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/display/config_manager.h"
#include "driver/display/head_queries.h"
#include "driver/display/head_table.h"
#include "driver/display/palette.h"
#include "driver/escape/utility_service.h"

namespace {

constexpr uint32_t kLoadFineRamps = 0x80008, kReadFineRamps = 0x80009;

uint32_t DesktopAndView(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  SIZEL view = {pdev->width, pdev->height};
  CHeadTable* table = pdev->adapter->headTable;
  for (uint32_t output = 0; output < kOutputs; ++output) {
    RECTL part, shown;
    if (HeadOutputPipe(table, output, pdev->headIndex) < 0 || !HeadOutputAreas(pdev, output, &part, &shown)) continue;
    view = {RectWidth(shown), RectHeight(shown)};
    break;
  }
  const LONG answer[] = {pdev->width, pdev->height, view.cx, view.cy};
  MemCopyBytes(reply->words, answer, sizeof answer);
  return kServed;
}

// ---- Ramps ------------------------------------------------------------------------------------------------------------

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
  return {owner ? owner : pdev, MirrorRecordFirstOutput(table) == static_cast<int32_t>(output) &&
                                    DisplayConfigIsActive(pdev->displayConfigs, pdev->displayHead, kConfigDefaultModes)};
}

// `finer`: what the request's ramps were made from, or null.
uint32_t LoadRamps(CPdev* pdev, SetGammaRequest* request, const GammaRamp1024* finer) {
  constexpr uint32_t kFromUtility = 0xE01 | kGammaReloadsPointers, kFromUtilityMirrored = 0x601;
  const RampOwner owner = OwnerOfRamps(pdev, request->target);
  // The palette's own greys would be lost.
  if (owner.pdev->bitsPerPixel == 8 && SettingValue(owner.pdev, HeadSetting::HeadParam177) != 0) return kServed;
  request->first = 0;
  request->count = 256;
  request->flags = owner.isMirrored ? kFromUtilityMirrored : kFromUtility;
  return GammaRampApply(owner.pdev->palette, owner.pdev, *request, finer) ? kServed : kRequestFailed;
}

BOOL ReadRamps(CPdev* owner, uint32_t key, GammaRamp256* ramps) {
  constexpr uint32_t kEntries = 260;
  const GetGammaRequest request = {key, kEntries};
  const CArenaBlock<GetGammaReply> answer(owner);
  if (!answer || !MiniportRequest(owner->miniport, kRequestGetGammaRamp, &request, &*answer) || !answer->valid) return FALSE;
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

// ---- The miniport's part ------------------------------------------------------------------------------------------------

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

uint32_t Least(uint32_t a, uint32_t b, uint32_t c) { return a < b ? (a < c ? a : c) : (b < c ? b : c); }

}  // namespace

uint32_t UtilEscScreenState(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {0x80001, DesktopAndView},
      {0x80004, SetRamps},
      {0x80005, GetRamps},
      {0x80006, PassOn<kRequest2320C8, 8>},
      {0x80007, PassOn<kRequest2320CC, 6>},
      {0x8000A, SizeOfModeList},
      {0x8000B, ModeList},
      {0x8000C, DescribeBoard},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}

uint32_t EscapePacketDispatchLarge(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes, void* output) {
  constexpr uint32_t kScreenGroup = 8;
  struct Request { UtilityHeader header; uint32_t key; GammaRamp1024 ramps; };
  static_assert(sizeof(Request) == 6160);
  if (!pdev || !input || !output || inputBytes < sizeof(UtilityHeader)) return kNotServed;
  DevLockExpect(pdev->adapter);
  UtilityHeader header;
  MemCopyBytes(&header, input, sizeof header);
  if (header.code >> 16 != kScreenGroup) return kNotServed;
  if (header.code != kLoadFineRamps && header.code != kReadFineRamps)
    return EscapePacketDispatch(pdev, inputBytes, input, outputBytes, output);
  if (!IsReadyForUtilities(pdev)) return kRequestFailed;

  // The ramps that come in, or those that go out.
  const CArenaBlock<Request> block(pdev);
  if (!block) return kRequestFailed;
  const bool isLoad = header.code == kLoadFineRamps;
  MemCopyBytes(&*block, input, Least(header.inputBytes, inputBytes, isLoad ? sizeof(Request) : offsetof(Request, ramps)));
  const uint32_t result = !pdev->enabled ? uint32_t{kServed}
                          : isLoad       ? SetFineRamps(pdev, block->key, block->ramps)
                                         : GetFineRamps(pdev, block->key, &block->ramps);
  if (result != kServed) return result;
  if (isLoad) MemFill(output, 0, Least(header.outputBytes, outputBytes, kServiceBytes));
  else MemCopyBytes(output, &block->ramps, Least(header.outputBytes, outputBytes, sizeof block->ramps));
  return kServed;
}
