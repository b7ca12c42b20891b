// What a utility asks first: which driver, which board, which desktop.
#include <iterator>

#include "driver/core/entries.h"
#include "driver/core/requests.h"
#include "driver/display/display_head.h"
#include "driver/display/head_table.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/pointer/pointer.h"
#include "driver/escape/utility_service.h"
#include "driver/memory/memory_plan.h"

namespace {

template <uint32_t size>
void CopyText(char (&to)[size], const char* text) {
  for (uint32_t i = 0; i < size && text[i]; ++i) to[i] = text[i];
}

// Bits of one word that stand for bits of another.
struct BitPair { uint8_t from, to; };
template <uint32_t count>
uint32_t TranslateBits(uint32_t word, const BitPair (&pairs)[count]) {
  uint32_t result = 0;
  for (const BitPair& pair : pairs) result |= (word >> pair.from & 1) << pair.to;
  return result;
}

uint32_t InterfaceVersion(CPdev*, const UtilityRequest&, UtilityReply* reply) {
  constexpr uint32_t kVersion = 2, kSignature = 0x4B54534B;  // utilities tell the driver by the second
  reply->words[0] = kVersion;
  reply->words[1] = kSignature;
  return kServed;
}

uint32_t BoardInformation(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  struct Answer {
    uint32_t identity[3];
    uint32_t word2;
    uint8_t text[32];
    uint32_t word1;
    uint32_t reserved52[2];
    uint32_t memoryWord;
    uint32_t reserved64;
    uint32_t groupHigh, groupMiddle;
    uint32_t memoryKind;
    uint32_t parameter;
    uint32_t boardCode;
  };
  static_assert(sizeof(Answer) == 88 && offsetof(Answer, memoryKind) == 76);
  const MiniportShared* shared = pdev->shared;
  auto& answer = reply->As<Answer>();
  const uint32_t* identity = shared->boardIdentity;
  answer.identity[0] = identity[0] << 16 | identity[0] >> 16;
  answer.identity[1] = identity[1];
  answer.identity[2] = identity[2];
  answer.word1 = shared->boardWords[0];
  answer.word2 = shared->boardWords[1];
  MemCopyBytes(answer.text, shared->boardText2, sizeof answer.text);
  answer.memoryWord = shared->boardModeWords[0];
  answer.groupHigh = shared->adapterGroupHigh;
  answer.groupMiddle = shared->adapterGroupMiddle;
  answer.memoryKind = BoardMemoryKind(*shared);
  answer.parameter = MiniportGetParam(pdev, kParameterBoardWord);
  answer.boardCode = static_cast<uint16_t>(shared->boardCode);
  return kServed;
}

uint32_t CapabilityBits(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  static constexpr BitPair kFirst[] = {{7, 0}, {5, 3}, {9, 4}, {11, 5}, {13, 6}, {15, 7}};
  static constexpr BitPair kSecond[] = {{14, 6}, {8, 0}, {6, 3}, {10, 4}, {12, 5}, {16, 7}};
  const uint32_t features = pdev->shared->boardFeatureWords[0];
  reply->words[0] = TranslateBits(features, kFirst);
  if (features & 1u << 20 && pdev->shared->headOptions & 2) reply->words[0] |= 0x100;
  reply->words[1] = TranslateBits(features, kSecond);
  return kServed;
}

uint32_t DesktopSize(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const ModeRecord& mode = pdev->displayHead->currentMode;
  const uint32_t answer[] = {mode.width, mode.height, mode.width, mode.height, mode.bitsPerPixel};
  MemCopyBytes(reply->words, answer, sizeof answer);
  return kServed;
}

uint32_t HeadInformation(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  enum : uint32_t { kHasMonitorData = 1, kHasSize = 2, kAlways = 0x10, kSeveralKinds = 0x100 };
  struct Answer {
    uint32_t flags;
    uint32_t size[5];
    uint32_t reserved24;
    uint32_t largestWidth, largestHeight;
    uint32_t monitorWord;
  };
  static_assert(sizeof(Answer) == 40);
  const COutputInformation information(pdev, pdev->headIndex);
  if (!information) return kServed;
  const OutputInformation& output = *information;
  auto& answer = reply->As<Answer>();
  answer.flags = kAlways;
  if (output.hasMonitorData) {
    answer.flags |= kHasMonitorData;
    answer.monitorWord = output.word872;
  }
  if (output.hasSize) {
    answer.flags |= kHasSize;
    const uint32_t* timing = output.timing1;
    const uint32_t size[] = {timing[4], timing[5], timing[2], timing[3], timing[6]};
    MemCopyBytes(answer.size, size, sizeof size);
  }
  const bool isLimited = output.timing2[0] && output.timing2[1];
  answer.largestWidth = isLimited ? output.timing2[0] : 4096;
  answer.largestHeight = isLimited ? output.timing2[1] : 4096;
  if (output.isType3 || output.isUnusable || output.word32 ||
      (output.isType4 && !MiniportGetParam(pdev, kParameterType4Allowed)))
    answer.flags |= kSeveralKinds;
  return kServed;
}

uint32_t OutputClocks(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  CHeadTable* table = pdev->adapter->headTable;
  uint32_t output = 0;
  while (output < kOutputs && !IsOutputOnHead(table, output, pdev->headIndex)) ++output;
  if (output == kOutputs) return kServed;
  const OutputTiming& timing = pdev->shared->outputTimings[output];
  reply->words[0] = timing.kind == 0x8002 || timing.kind == 0x8003 ? 0x8001 : timing.kind;
  reply->words[1] = timing.timing;
  for (uint32_t i = 0; i < 4; ++i) reply->words[2 + i] = timing.clocks[i] / 1000;
  reply->words[6] = timing.clocks[5] / 1000;
  return kServed;
}

uint32_t Version(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const uint32_t version = pdev->shared->boardIdentity[3], flags = pdev->shared->boardIdentity[4];
  reply->words[0] = (version & 0xF000) + (version & 0xFFFF0000);
  reply->words[1] = flags & 0x100 ? (flags & 2 ? 8 : 4) : 0;
  reply->words[2] = version & 0xFFF;
  MemCopyBytes(&reply->words[3], pdev->shared->boardText1, sizeof pdev->shared->boardText1);
  return kServed;
}

uint32_t Memory(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  static constexpr uint16_t kTypes[] = {1, 16, 32, 4, 8, 2, 64, 128, 256, 512, 1024, 2048, 256, 256};
  const uint32_t type = pdev->shared->boardModeWords[1];
  reply->words[0] = pdev->shared->localMemorySize + pdev->shared->secondMemorySize;
  reply->words[2] = type < std::size(kTypes) ? kTypes[type] : 0;
  return kServed;
}

uint32_t HeadCapabilities(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  constexpr uint32_t kFeature = 1u << 17;
  const uint32_t* features = pdev->shared->boardFeatureWords;
  uint32_t flags = features[2] & kFeature ? 0x401 : 1;
  if (features[1] & kFeature) flags |= 0x80;
  {
    const COutputInformation information(pdev, 1);
    if (information && !pdev->displayHead->spanningOwner && !information->isType3 && !information->isUnusable &&
        !information->isType4)
      flags |= 0x1000;
  }
  const CArenaBlock<AdapterStatus> status(pdev);
  const uint8_t selector = 0;
  if (status && MiniportQueryInfo(&pdev->miniport, &selector, &*status)) {
    if (status->words48[6]) flags |= 0x4000;
    if (status->words88[2]) flags |= 0x8000;
  }
  const uint32_t answer[] = {1, 1, 1, flags, 0, pdev->headIndex, SurfaceEnableCount};
  MemCopyBytes(reply->words, answer, sizeof answer);
  return kServed;
}

uint32_t BoardState(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const uint8_t* states = &pdev->shared->boardBytes[1];
  reply->words[0] = !states[0] ? 1 : states[1] & 1 ? 0 : 3;
  return kServed;
}

uint32_t DriverFileNames(CPdev*, const UtilityRequest&, UtilityReply* reply) {
  static constexpr char kDriver[] = "QVLKESTD.DLL", kMiniport[] = "QVLKESTM.SYS";
  static constexpr const char* kNames[] = {kDriver, kMiniport, kDriver, kMiniport, "QVLKEST", "QVLOGL.DLL"};
  struct Answer { char names[std::size(kNames)][16]; };
  for (uint32_t i = 0; i < std::size(kNames); ++i) CopyText(reply->As<Answer>().names[i], kNames[i]);
  return kServed;
}

uint32_t CurrentTiming(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const CArenaBlock<QueryTimingRequest> request(pdev);
  if (!request) return kServed;
  const CDisplayHead& head = *pdev->displayHead;
  request->config = head.currentBlock;
  request->mode = head.currentMode;
  for (uint32_t refresh : {head.refresh, 0xFFFFFFFF}) {
    request->refresh = refresh;
    TimingReply answer = {};
    if (!MiniportRequest232014(&pdev->miniport, &*request, &answer) || !answer.valid) continue;
    MemCopyBytes(reply->words, &answer.timing, sizeof answer.timing);
    break;
  }
  return kServed;
}

uint32_t BoardName(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  struct Answer { char name[256]; uint32_t valid; };
  auto& answer = reply->As<Answer>();
  CopyText(answer.name, IsBoardKindListed(pdev)       ? "Zelmor Clinical Series"
                        : pdev->chipWord & 0x3C0      ? "Zelmor Kestrada LQ"
                        : pdev->chipWord & 0xFC00     ? "Zelmor Orvane R-Series"
                                                      : "Zelmor Kestrada Series");
  answer.valid = 1;
  return kServed;
}

uint32_t ChannelMasks(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  const uint32_t red = pdev->redMask, green = pdev->greenMask, blue = pdev->blueMask;
  uint32_t answer[] = {red, green, blue, ~(red | green | blue)};
  // What the outputs show, where that is another picture.
  const uint32_t picture = pdev->transform.active ? pdev->transform.flags : 0;
  if (pdev->bitsPerPixel == 32 && picture & (kTransformDeep | kTransformGrey)) {
    const uint32_t deep[] = {0x3FF00000, 0xFFC00, 0x3FF, picture & kTransformGrey ? 0x80000000 : 0xC0000000};
    MemCopyBytes(answer, deep, sizeof answer);
  }
  MemCopyBytes(reply->words, answer, sizeof answer);
  return kServed;
}

uint32_t PointerStatus(CPdev* pdev, const UtilityRequest&, UtilityReply* reply) {
  struct Answer {
    uint32_t shownBy;  // 1: nobody, 2: the engine, 3: the heads
    uint32_t shape;    // 1: monochrome, 2: coloured, 3: translucent
    uint32_t size;     // 1: as it is, 2: doubled
    uint32_t heads;
    uint32_t colourReduction;
    BOOL isShown;
    POINTL place;
  };
  static_assert(sizeof(Answer) == 32 && offsetof(Answer, place) == 24);
  const CPointerState* state = pdev->draw2d->pointer;
  const CPointerPlane& plane = *state->current;
  auto& answer = reply->As<Answer>();
  answer.shownBy = plane.flags & kShowsNothing ? 1 : plane.flags & kShowsDrawn ? 2 : 3;
  answer.shape = plane.flags & kShowsMono ? 1 : plane.flags & kShowsColour ? 2 : plane.flags & kShowsAlpha ? 3 : 0;
  answer.size = state->isDouble ? 2 : 1;
  if (plane.flags & kShowsHardware) answer.heads = state->PointerHeads(static_cast<PointerKind>(answer.shape - 1));
  answer.colourReduction = state->colourReduction;
  answer.isShown = !state->hidden;
  answer.place = plane.place;
  return kServed;
}

// ---- A copy of the desktop ------------------------------------------------------------------------------------------

struct DesktopCopyRequest {
  uint8_t* destination;
  uint32_t hasRectangle;
  RECTL rectangle;
};

// Rows are packed in the destination. What is shown may be turned or mirrored against the desktop: neighbours of the
// desktop then lie elsewhere in its memory. On doubled desktops the rectangle counts the picture's pixels already.
BOOL CopyRows(const CPdev* pdev, const CDevSurface& surface, const uint8_t* pixels, const RECTL& area, uint8_t* to) {
  const int32_t bytes = static_cast<int32_t>(surface.bytesPerPixel), pitch = static_cast<int32_t>(surface.pitch);
  const bool isMapped = &surface == &pdev->draw2d->displayed && !(pdev->transform.flags & kTransformDoubled);
  auto offset = [&](int32_t x, int32_t y) {
    POINTL point = {x, y};
    if (isMapped) DrawContextMapPoint(pdev->transform, &point, nullptr, FALSE);
    return point.y * pitch + point.x * bytes;
  };
  const int32_t width = area.right - area.left;
  const int32_t step = offset(area.left + 1, area.top) - offset(area.left, area.top);
  uint8_t turned[1024];
  for (int32_t y = area.top; y < area.bottom; ++y) {
    const uint8_t* from = pixels + offset(area.left, y);
    for (int32_t done = 0; done < width;) {
      int32_t count = width - done;
      const uint8_t* source = from;
      if (step != bytes) {
        if (count > static_cast<int32_t>(sizeof turned) / bytes) count = sizeof turned / bytes;
        for (int32_t i = 0; i < count; ++i) MemCopyBytes(turned + i * bytes, from + i * step, bytes);
        source = turned;
      }
      if (!KernelCopyToUser(to, source, count * bytes)) return FALSE;
      to += count * bytes;
      from += count * step;
      done += count;
    }
  }
  return TRUE;
}

uint32_t CopyDesktop(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<DesktopCopyRequest>();
  const RECTL whole = {0, 0, pdev->width, pdev->height};
  const RECTL& area = asked.hasRectangle ? asked.rectangle : whole;
  if (area.left < 0 || area.left > area.right || area.right > whole.right || area.top < 0 || area.top > area.bottom ||
      area.bottom > whole.bottom)
    return kServed;
  CDevSurface* surface = pdev->draw2d->hasDisplayed ? &pdev->draw2d->displayed : &pdev->draw2d->primary;
  const uint32_t bytes = (area.right - area.left) * (area.bottom - area.top) * surface->bytesPerPixel;
  if (!ProbeUserBuffer(asked.destination, bytes)) return kServed;
  const uint8_t* pixels = SurfaceGetAddress(surface, nullptr, TRUE, 0);
  if (!pixels) return kServed;
  reply->words[0] = CopyRows(pdev, *surface, pixels, area, asked.destination);
  DevSurfaceUnmap(surface);
  return kServed;
}

}  // namespace

uint32_t BoardMemoryKind(const MiniportShared& shared) {
  static constexpr uint8_t kKinds[8] = {0, 0, 0, 2, 1, 2, 2, 2};
  return kKinds[shared.boardBytes[0] >> 5];
}

uint32_t UtilEscIdentity(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {
      {kAskInterfaceVersion, InterfaceVersion},
      {kAskBoard, BoardInformation},
      {kAskCapabilities, CapabilityBits},
      {kAskDesktopSize, DesktopSize},
      {kAskHead, HeadInformation},
      {kAskHeadClocks, OutputClocks},
      {kAskBoardVersion, Version},
      {kAskMemory, Memory},
      {kAskHeadCapabilities, HeadCapabilities},
      {kAskBoardState, BoardState},
      {kAskFileNames, DriverFileNames},
      {kAskTiming, CurrentTiming},
      {kAskBoardName, BoardName},
      {kAskChannelMasks, ChannelMasks},
      {kCopyDesktop, CopyDesktop},
      {kAskPointer, PointerStatus},
  };
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}
