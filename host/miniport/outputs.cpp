// What board, outputs and monitors say of themselves, and what utilities have told them. Output n belongs to the head
// of that number, or to the first one.
#include <algorithm>
#include <cstring>
#include <sstream>

#include "host/miniport/inside.h"
#include "host/miniport/monitor.h"

namespace host {

namespace {

// Properties of an output travel with a mask that has an order of its own for the last words.
constexpr uint32_t kPropertyMaskBits[12] = {0, 1, 2, 3, 4, 5, 6, 10, 11, 7, 8, 9};
// The key of the property block whose set bits kRequestOutputFlags reports.
constexpr uint32_t kPropertiesInForce = 5;
constexpr uint32_t kLargestSide = 4095;  // that a monitor's data can say

}  // namespace

// ---- Descriptions --------------------------------------------------------------------------------------------------

void Miniport::Inside::DescribeBoard() {
  // Only the monitor's data is bound by this limit; ListModesOf still offers every mode of the
  // setup. If nothing passes, HasMonitor is false for all outputs.
  for (const DisplayMode& mode : setup.modes)
    if (mode.width <= kLargestSide && mode.height <= kLargestSide) monitorModes.push_back(mode);

  constexpr uint32_t kMaker = 0x5156, kBoard = 0x0401;
  const uint32_t identity[] = {kMaker << 16 | kBoard, kMaker, ChipRevision(board.Setup().chipWord), 0x00023011, 0x102};
  std::copy(std::begin(identity), std::end(identity), shared->boardIdentity);
  std::strcpy(reinterpret_cast<char*>(shared->boardText1), "2.3.17");
  std::strcpy(reinterpret_cast<char*>(shared->boardText2), "K-204-0017");
  shared->boardWords[0] = 17;
  shared->boardWords[1] = 0x0204;
  constexpr uint8_t kMemoryKind1 = 0x80;
  shared->boardBytes[0] = kMemoryKind1;
  // Bytes to megabytes: 67108864 gives 64.
  shared->boardModeWords[0] = board.Setup().localBytes >> 20;
  shared->boardModeWords[2] = 2 << 16 | 3;
}

void Miniport::Inside::TellTiming(uint32_t output, const DisplayMode& mode) {
  constexpr uint32_t kPlainTiming = 0x8001;
  const SignalTiming timing = TimingOf(mode);
  // Rows a second, rounded down: 62130000 / 1280 gives 48539 for 1024 by 768 at 60.
  const uint32_t rows = timing.clock / timing.columns;
  shared->outputTimings[output] = {kPlainTiming, mode.refresh, {timing.clock, rows, 0, 0, timing.clock, timing.clock}};
}

// Films go to a second output that has a monitor's data in the form for televisions. Where films can go and there is no
// television, that output stays silent.
bool Miniport::Inside::HasMonitor(uint32_t output) const {
  // Callers ask this before they use PreferredMode, MonitorData or the range of rates, all of
  // which need at least one mode. It also rejects output numbers that are too large.
  const bool isForFilms = output == kTelevision && setup.features & kFeatureMirror;
  return output < outputs && !monitorModes.empty() && (!isForFilms || setup.television);
}

// Later steps overwrite earlier ones, so their order matters: the monitor fills timing2, the
// television sets the preferred size and rate, and a timing stored by kRequestPreferredTiming
// replaces those last. The output must be below kOutputs, because outputMemories is indexed
// without a check.
void Miniport::Inside::DescribeOutput(uint32_t output, OutputInformation& information) const {
  if (HasMonitor(output)) {
    const DisplayMode& mode = PreferredMode(monitorModes);
    information.hasMonitorData = 1;
    information.timing2[0] = mode.width;
    information.timing2[1] = mode.height;
    information.timing2[3] = mode.refresh;
  }
  if (setup.television && output == kTelevision) {
    const ModeSize mode = TelevisionMode();
    information.hasMonitorData = information.usesWideFormat = information.isValid = 1;
    information.preferredWidth = mode.width;
    information.preferredHeight = mode.height;
    information.preferredRefresh = setup.television;
    information.word880 = setup.television == 30;
  }
  if (const auto& preferred = outputMemories[output].preferred) {
    information.preferredWidth = (*preferred)[0];
    information.preferredHeight = (*preferred)[1];
    information.preferredRefresh = (*preferred)[2];
  }
}

// Desktops over several outputs need as many monitors.
void Miniport::Inside::DescribeFeatures(AdapterStatus& status) const {
  for (uint32_t output = 0; output < outputs; ++output) status.outputs[output].isAttached = 1;
  status.canMirror = 1;
  uint32_t* words = reinterpret_cast<uint32_t*>(&status);
  constexpr uint32_t kTwoOutputs[] = {56, 60}, kThreeOutputs = 64, kFourOutputs = 68;
  // The offsets count bytes, the array counts words: 56 and 60 are words 14 and 15. With three
  // outputs, words 14 to 16 become 1 and word 17 becomes 0.
  for (uint32_t offset : kTwoOutputs) words[offset / 4] = outputs > 1;
  words[kThreeOutputs / 4] = outputs > 2;
  words[kFourOutputs / 4] = outputs > 3;
}

// A mode chosen by request wins over what the heads show; otherwise the first head record with
// this output active decides. On false, `mode` is left as it was, so callers have to look at the
// result.
bool Miniport::Inside::ModeOfOutput(uint32_t output, ListedMode& mode) const {
  if (output >= kOutputs) return false;
  if (outputMemories[output].chosen) {
    mode = *outputMemories[output].chosen;
    return true;
  }
  for (const HeadRecord& record : shared->headRecords) {
    if (!record.outputs.outputs[output].active) continue;
    mode = {kNoStandard, record.mode.width, record.mode.height, record.mode.refreshInUse};
    return true;
  }
  return false;
}

// The mode in force comes first.
void Miniport::Inside::ListModesOf(uint32_t output, ModeListReply& reply) const {
  // Without a mode in force the count isn't written here, so the reply has to arrive zeroed.
  if (ModeOfOutput(output, reply.entries[0].mode)) reply.count = 1;
  for (const DisplayMode& mode : setup.modes) {
    const ListedMode listed = {kNoStandard, mode.width, mode.height, mode.refresh};
    if (reply.count == std::size(reply.entries)) return;
    // Skips the mode that already stands first. All fields count, so a chosen mode whose first
    // word isn't kNoStandard appears again among the modes of the setup.
    if (reply.count && !std::memcmp(&reply.entries[0].mode, &listed, sizeof listed)) continue;
    reply.entries[reply.count++].mode = listed;
  }
}

// ---- Requests ------------------------------------------------------------------------------------------------------

bool Miniport::Inside::AnswerOutputs(Request& request) {
  const std::vector<uint32_t>& in = request.input;
  std::vector<uint32_t>& out = request.output;
  HeadMemory& head = heads[request.head];
  // Held for the whole answer. The Describe and List helpers and ModeOfOutput take no lock
  // themselves and read what other requests write under this one.
  std::lock_guard lock(books);
  switch (request.code) {
    case kRequestQueryInfo:
      DescribeFeatures(request.Out<AdapterStatus>());
      return true;
    case kRequestHeadInfo:
      if (in[0] < kOutputs) DescribeOutput(in[0], request.Out<OutputInformation>());
      return true;
    case kRequestPreferredTiming:
      out[0] = in[0] < kOutputs;
      if (!out[0]) return true;
      // Stored first and dropped again by the next line if the width is zero; from then on
      // DescribeOutput falls back to its other sources.
      outputMemories[in[0]].preferred = {in[1], in[2], in[3]};
      if (!in[1]) outputMemories[in[0]].preferred.reset();  // the monitor's own choice
      return true;
    // Reads may come in pieces. Without a monitor, without a destination or with a start past the
    // end, the request succeeds and out[0] isn't written.
    case kRequestMonitorData: {
      // {output, from, at most, 1, where to}
      if (!HasMonitor(in[0]) || !in[4]) return true;
      const auto data = MonitorData(monitorModes, in[0] + 1);
      if (in[1] >= data.size()) return true;
      // Cut to what is left of the 128 bytes: from 120 with at most 16, 8 bytes are copied.
      out[0] = std::min<uint32_t>(data.size() - in[1], in[2]);
      std::memcpy(reinterpret_cast<void*>(in[4]), &data[in[1]], out[0]);
      return true;
    }
    case kRequestTimingRanges: {
      // The lowest and the highest rate, then what can be shown.
      if (!HasMonitor(in[0])) return true;
      const auto [lowest, highest] = std::minmax_element(monitorModes.begin(), monitorModes.end(),
                                                         [](auto& a, auto& b) { return a.refresh < b.refresh; });
      out[0] = lowest->refresh;
      out[1] = highest->refresh;
      // Twelve modes at most, copied as they lie in memory, so DisplayMode has to stay three
      // words: width, height, refresh. With the two rates, the reply needs room for 38 words.
      std::memcpy(&out[2], monitorModes.data(), std::min<size_t>(monitorModes.size(), 12) * sizeof(DisplayMode));
      return true;
    }

    case kRequestPreferredMode: {
      auto& reply = request.Out<PreferredModeReply>();
      reply.valid = ModeOfOutput(in[0], reply.mode);
      return true;
    }
    case kRequestSetPreferredMode:
      // The word that comes last in the request goes first in the record, where ModeOfOutput
      // otherwise puts kNoStandard. No request here clears the choice again, so it keeps hiding
      // the mode of the head.
      if (in[0] < kOutputs) outputMemories[in[0]].chosen = ListedMode{in[4], in[1], in[2], in[3]};
      out[0] = in[0] < kOutputs;
      return true;
    case kRequestReadModeList:
      // The head's number serves as the output's number.
      ListModesOf(request.head, request.Out<ModeListReply>());
      return true;
    case kRequestModeRecordCount:
      out[0] = 1;
      return true;
    case kRequestModeRecordList:
      // There must be room for the count and one whole record, or the request is refused.
      if (out.size() * 4 < 4 + sizeof(ModeRecord)) return false;
      out[0] = 1;
      std::memcpy(&out[1], &shared->headRecords[request.head].mode, sizeof(ModeRecord));
      return true;

    case kRequestGetOutputBlock: {
      // Asking for an unknown key creates a block of zeros, which is why Kept passes over blocks
      // that are all zero.
      const auto& words = outputProperties[in[0]];
      std::copy(words.begin(), words.end(), out.begin());
      // Word 0 is the key itself, and may never have been stored if no mask had bit 0.
      out[0] = in[0];
      return true;
    }
    case kRequestSetOutputBlock: {
      auto& words = outputProperties[in[0]];
      for (uint32_t i = 0; i < words.size(); ++i) {
        // Word 12 is the mask. Its bits match the words up to 6 and then differ: 0x480, bits 7 and
        // 10, stores words 9 and 7 and leaves the others alone.
        if (in[12] >> kPropertyMaskBits[i] & 1) words[i] = in[i];
      }
      // Gathers over all requests for the key, in the order of the mask's bits and not of the
      // words.
      setProperties[in[0]] |= in[12];
      // Nothing but the key: this kind of output is meant from now on.
      if (in[12] == 1) selectedKind = in[0] == 5 ? 1 : in[0] == 7 ? 2 : in[0] == 8 ? 4 : 0;
      out[0] = 1;
      return true;
    }
    // Which properties somebody has set, or which kind was selected.
    case kRequestOutputFlags:
      // Bit 0 stands only for the key, so it doesn't count as a property that was set.
      out[0] = in[0] == 1 ? setProperties[kPropertiesInForce] & ~1u : in[0] == 2 ? selectedKind : 0;
      return true;
    case kRequestGetOutputDword:
      out[0] = in[0];
      return true;

    // Timings of its own: what is asked for comes back as it is.
    case kRequestCustomTimingQuery: {
      auto& reply = request.Out<TimingReply>();
      const auto& asked = request.In<QueryTimingRequest>();
      // All ones means that the rate is taken from the mode sent along.
      const uint32_t refresh = asked.refresh != 0xFFFFFFFF ? asked.refresh : asked.mode.refreshInUse;
      reply.timing.words[0] = refresh;
      // An applied timing comes back only if its first word equals the rate asked for; otherwise
      // the reply carries just that rate.
      if (head.timing && head.timing->words[0] == refresh) reply.timing = *head.timing;
      reply.valid = 1;
      return true;
    }
    case kRequestCustomTimingBuild:
      // The timing lies in words 449 to 464 of the request and returns unchanged, with a 1 behind
      // it.
      std::copy_n(&in[449], 16, out.begin());
      out[16] = 1;
      return true;
    case kRequestCustomTimingApply:
      // Replaces the head's earlier timing; kRequestCustomTimingQuery finds it by its first word.
      head.timing = request.In<ApplyTimingRequest>().timing;
      out[0] = 1;
      return true;

    // Timings for a mode, by a utility that knows the monitor better.
    case kRequestOutputTiming: {
      auto& reply = request.Out<OfferTimingReply>();
      constexpr uint32_t kPlain = 1, kHasTwelveWords = 4, kHasFourMore = 8;
      reply.status = reply.flags = kPlain | kHasTwelveWords | kHasFourMore;
      // The key is the first three words of the request, the same ones that
      // kRequestOutputTimingApply files under. Without a match the defaults above stay, with
      // status and flags both 13.
      if (auto found = head.offeredTimings.find({in[0], in[1], in[2]}); found != head.offeredTimings.end())
        reply = found->second;
      return true;
    }
    case kRequestOutputTimingApply: {
      // {mode, head, outputs, timing, kind}
      constexpr uint32_t kTiming = 35, kKind = 51, kPlainKind = 1;
      // Creates the entry or overwrites the earlier one for the same three words on this head.
      OfferTimingReply& timing = head.offeredTimings[{in[0], in[1], in[2]}];
      std::copy_n(&in[kTiming], 16, timing.timing.words);
      timing.status = 1;
      // Kind 1 gives flags of 13, any other kind 14.
      timing.flags = 4 | 8 | (in[kKind] == kPlainKind ? 1 : 2);
      out[0] = 1;
      return true;
    }
    case kRequestUtilityTable:
      // Each table replaces the one before, so a table without records empties the list.
      head.monitorTimings.clear();
      // Records of six words start at word 1; one that begins with zero ends the table early.
      for (uint32_t i = 1; i < in.size() && in[i]; i += 6)
        std::copy_n(&in[i], 6, head.monitorTimings.emplace_back().begin());
      out[0] = 1;
      return true;
    case kRequestConfigKeyQuery:
      // An index past the end still succeeds, but out[3] isn't set to 1, and that is how the
      // caller can tell.
      if (in[1] >= head.monitorTimings.size()) return true;
      // Only the first three of the six stored words are given back.
      std::copy_n(head.monitorTimings[in[1]].begin(), 3, out.begin());
      out[3] = 1;
      return true;
    default:
      return false;
  }
}

// ---- For tests -----------------------------------------------------------------------------------------------------

std::string Miniport::Kept() const {
  const Inside& all = *inside_;
  std::lock_guard lock(all.books);
  std::ostringstream text;
  // Prints a hash of the raw bytes, so a test can see that something changed but not what. It
  // suits only things that hold their data in themselves: a vector would be hashed by its
  // pointers. Starting from 0, a thing of zero bytes prints as 0, and the bytes 0, 1 print as
  // 1000193.
  const auto add = [&](const auto& name, uint32_t key, const auto& thing) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(&thing);
    uint32_t hash = 0;
    for (size_t i = 0; i < sizeof thing; ++i) hash = (hash ^ bytes[i]) * 16777619;
    text << name << " " << key << ": " << std::hex << hash << std::dec << "\n";
  };
  // A parameter set back to its usual value drops out of the text, as if it had never been
  // touched.
  for (const auto& [key, value] : all.parameters)
    if (value != UsualParameter(key.first))
      text << "parameter " << key.first << " of head " << key.second << ": " << value << "\n";
  for (const auto& [key, value] : all.values) {
    // The name array holds two strings, the second from element 64 on; they are printed without a
    // gap.
    text << "value " << key.name.data() << &key.name[64] << ", " << key.selector1 << ", " << key.selector2 << ":";
    for (const uint8_t byte : value) text << " " << uint32_t(byte);
    text << "\n";
  }
  for (uint32_t i = 0; i < kHeads; ++i) {
    const HeadMemory& head = all.heads[i];
    // Printed for every head, changed or not, while the optional parts below appear only once they
    // are set.
    add("palette", i, head.palette);
    if (head.config) add("configuration", i, *head.config);
    if (head.timing) add("timing", i, *head.timing);
    for (const auto& type : head.storedTypes)
      text << "type of head " << i << ": " << type.type << ", " << type.state << "\n";
    for (const auto& timing : head.monitorTimings) add("timing of the monitor", i, timing);
    for (const auto& [mode, timing] : head.offeredTimings) add("timing for a mode", i, timing);
  }
  for (const auto& [kind, colours] : all.colourAdjustments) add("colours", kind, colours);
  for (const auto& [key, words] : all.outputProperties)
    if (words != std::array<uint32_t, 12>()) add("properties", key, words);
  // Ramps are listed for every pipe too, so a test has to compare two texts instead of expecting
  // an empty one.
  for (uint32_t pipe = 0; pipe < all.gammaRamps.size(); ++pipe) add("ramp", pipe, all.gammaRamps[pipe]);
  // A zoom of 0 or 1 counts as none and gives no line.
  for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe)
    if (const uint32_t zoom = all.shared->pipeTimings[pipe].zoomX; zoom > 1)
      text << "zoom of pipe " << pipe << ": " << zoom << "\n";
  for (uint32_t i = 0; i < kOutputs; ++i) {
    if (all.outputMemories[i].preferred) add("preferred timing", i, *all.outputMemories[i].preferred);
    if (all.outputMemories[i].chosen) add("chosen mode", i, *all.outputMemories[i].chosen);
  }
  return text.str();
}

}  // namespace host
