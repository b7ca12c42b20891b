/*
 * Turns what the panel asks or changes into arrays of 32-bit words, hands them to the driver
 * through DrvEscape and unpacks the words that come back. Ask builds the header and a zeroed
 * reply, Tell adds the test for success, and the ramps of 1024 entries go past both with a larger
 * escape. MonitorDescription needs no driver: it decodes the raw bytes that Outputs collects. The
 * panel holds only references to driver and display, so each call asks the driver afresh.
 */
#include "host/panel/panel.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>

#include "host/engine/process.h"

namespace host {

namespace {

// Request fields are 32 bits wide, so addresses and handles have to fit into that; higher bits are
// dropped.
uint32_t WordOf(const void* address) { return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address)); }

// Words, then a name that has a field of its own, then words.
ControlPanel::Words Named(ControlPanel::Words fields, const std::string& name, const ControlPanel::Words& after = {}) {
  constexpr uint32_t kNameBytes = 1024;
  const size_t at = fields.size();
  fields.resize(at + kNameBytes / 4);
  // The resize has filled the field with zeros, and at most 1023 bytes are copied, so a longer
  // name is cut and a zero still ends it. With two words before it, the name takes words 2 to 257
  // and what follows starts at word 258.
  std::memcpy(&fields[at], name.data(), std::min<size_t>(name.size(), kNameBytes - 1));
  fields.insert(fields.end(), after.begin(), after.end());
  return fields;
}

}  // namespace

// ---- Requests ------------------------------------------------------------------------------------------------------

uint32_t ControlPanel::Escape(ULONG escape, Words& request, void* reply, uint32_t replyBytes) {
  return driver_.DrvEscape(display_.Surface(), escape, 4 * request.size(), request.data(), replyBytes, reply);
}

ControlPanel::Reply ControlPanel::Ask(uint32_t code, const Words& fields, uint32_t replyBytes) {
  // The header's second word is the length of the whole request in bytes, itself included.
  Words request = {code, uint32_t(sizeof(UtilityHeader) + 4 * fields.size()), replyBytes};
  request.insert(request.end(), fields.begin(), fields.end());
  // The buffer has its full size and starts as zeros however little is asked for, so callers may
  // index words that the driver left alone.
  Reply reply = {0, Words(kServiceBytes / 4)};
  reply.result = Escape(kEscapeUtility, request, reply.words.data(), std::min(replyBytes, kServiceBytes));
  return reply;
}

// ---- Monitors ------------------------------------------------------------------------------------------------------

MonitorDescription::MonitorDescription(const std::vector<uint8_t>& data) {
  constexpr uint8_t kBeginning[] = {0, 255, 255, 255, 255, 255, 255, 0};
  constexpr uint32_t kBytes = 128, kMaker = 8, kFeatures = 24, kStandard = 38, kDetailed = 54, kExtensions = 126;
  // The block counts only if it is long enough, begins with the fixed pattern and its 128 bytes
  // add up to a multiple of 256. Otherwise maker and modes both stay empty.
  if (data.size() < kBytes || std::memcmp(data.data(), kBeginning, sizeof kBeginning) ||
      std::accumulate(data.begin(), data.begin() + kBytes, 0) % 256)
    return;
  // Three letters of five bits each, high byte first, where 1 is A: 0x0443 holds 1, 2, 3 and gives
  // ABC.
  for (uint32_t shift : {10, 5, 0}) maker += char('@' + ((data[kMaker] << 8 | data[kMaker + 1]) >> shift & 31));
  // Detailed entries are read before the standard ones, though they lie behind them, so that the
  // preferred mode comes first.
  for (const uint8_t* entry = &data[kDetailed]; entry < &data[kExtensions]; entry += 18) {
    const uint32_t clock = (entry[0] | entry[1] << 8) * 10000;
    if (!clock) continue;  // a text
    const uint32_t width = entry[2] | entry[4] >> 4 << 8, blankColumns = entry[3] | (entry[4] & 15) << 8;
    const uint32_t height = entry[5] | entry[7] >> 4 << 8, blankLines = entry[6] | (entry[7] & 15) << 8;
    const uint32_t pixels = (width + blankColumns) * (height + blankLines);
    // Adding half the divisor rounds to the nearest rate: 25,170,000 Hz over 800 x 525 pixels is
    // 59.93 and becomes 60, not 59.
    modes.push_back({width, height, (clock + pixels / 2) / pixels});
  }
  for (const uint8_t* entry = &data[kStandard]; entry < &data[kDetailed]; entry += 2) {
    // Two ones mark an unused entry.
    if (entry[0] == 1 && entry[1] == 1) continue;
    constexpr struct { uint32_t width, height; } kSides[] = {{16, 10}, {4, 3}, {5, 4}, {16, 9}};
    // Bytes 0x81, 0x80 give (129 + 31) * 8 = 1280 columns, sides 5:4 and so 1024 lines, at 60 Hz.
    const uint32_t width = (entry[0] + 31) * 8;
    const auto sides = kSides[entry[1] >> 6];
    modes.push_back({width, width * sides.height / sides.width, 60u + (entry[1] & 63)});
  }
  constexpr uint8_t kFirstIsPreferred = 2;
  // Without this flag nothing vouches for the first mode, so even whole data can leave the list
  // empty, with maker set.
  if (!(data[kFeatures] & kFirstIsPreferred)) modes.clear();
}

// ---- Outputs -------------------------------------------------------------------------------------------------------

std::vector<ControlPanel::Output> ControlPanel::Outputs() {
  std::vector<Output> outputs;
  const Reply own = Ask(kAskOutputs);  // a count, then their numbers
  // The count comes from the driver; the limit keeps Part within the reply.
  const Words ownOutputs = own.Part(1, std::min(own[0], kOutputs));
  for (uint32_t i = 0; i < kOutputs; ++i) {
    const Reply described = Ask(kAskOutput, {i}), placed = Ask(kAskOutputState, {i});
    // These references and the monitor pointer look into the two replies, which must live until
    // the output has been stored with its own copy of the bytes.
    const auto& description = described.As<OutputDescription>();
    const auto& state = placed.As<OutputState>();
    if (!description.isValid || !state.isValid || !state.isAttached) continue;
    const uint8_t* const monitor = description.monitorData;
    outputs.push_back({
        .number = i,
        .type = OutputDescription::Type(description.type),
        .isUsable = (description.flags & OutputDescription::kUsable) != 0,
        .isPlaced = state.hasPipe != 0,
        .isOwn = std::count(ownOutputs.begin(), ownOutputs.end(), i) != 0,
        .place = state.part,
        .shown = state.shown,
        .clock = Ask(kAskOutputClock, {i})[0],
        .monitor = {monitor,
                    monitor + std::min<uint32_t>(description.monitorDataBytes, sizeof description.monitorData)},
    });
  }
  return outputs;
}

uint32_t* ControlPanel::CopyDesktop() {
  const Reply size = Ask(kAskDesktopSize);
  // The driver fills memory of the current process. On success it passes to the caller, who has to
  // free it; on refusal it is freed here.
  void* memory = Process::Current().Allocate(size[0] * size[1] * 4);
  if (Tell(kCopyDesktop, {WordOf(memory), 0, 0, 0, 0, 0})) return static_cast<uint32_t*>(memory);
  Process::Current().Free(memory);
  return nullptr;
}

std::optional<PanelMode> ControlPanel::PreferredTiming() {
  const Reply reply = Ask(kAskPreferredTiming);
  if (reply.result != kServed) return {};
  return PanelMode{reply[0], reply[1], reply[4]};
}

bool ControlPanel::SetPreferredTiming(const PanelMode& mode) {
  return Tell(kSetPreferredTiming, {mode.width, mode.height, mode.refresh});
}

std::vector<PanelMode> ControlPanel::Timings() {
  std::vector<PanelMode> timings;
  // The length of the list so far is the index of the next request. A reply whose first word is 0
  // ends the list.
  for (Reply reply; reply = Ask(kAskListedTiming, {uint32_t(timings.size())}), reply[0];)
    timings.push_back({reply[1], reply[2], reply[3] & 0xFF});
  return timings;
}

POINTL ControlPanel::MoveView(POINTL to) {
  // Coordinates travel as unsigned words and come back signed, so -1 survives as 0xFFFFFFFF. The
  // result is the driver's answer, not the position asked for.
  const Reply reply = Ask(kSetView, {uint32_t(to.x), uint32_t(to.y)});
  return {LONG(reply[0]), LONG(reply[1])};
}

// ---- Screens -------------------------------------------------------------------------------------------------------

std::vector<ControlPanel::Screen> ControlPanel::Screens() {
  const Reply reply = Ask(kAskScreens);
  const auto& list = reply.As<ScreenList>();
  std::vector<Screen> screens;
  for (uint32_t i = 0; i < list.count; ++i) {
    const ScreenRecord& screen = list.screens[i];
    const auto [left, top] = screen.position;
    // A screen without a known position is still listed, but with an empty rectangle.
    const bool isThere = left != ScreenRecord::kUnknown;
    screens.push_back({screen.key, screen.flags, screen.number,
                       isThere ? RECTL{left, top, left + screen.desktop.cx, top + screen.desktop.cy} : RECTL{}});
  }
  return screens;
}

bool ControlPanel::LoadRamps(uint32_t key, const CoarseRamps& ramps) {
  // Every word starts as the key; the ramps then overwrite all but the first.
  Words fields(1 + sizeof ramps / 4, key);
  std::memcpy(&fields[1], &ramps, sizeof ramps);
  return Ask(kSetRamps, fields).result == kServed;
}

bool ControlPanel::ReadRamps(uint32_t key, CoarseRamps& ramps) {
  const Reply reply = Ask(kAskRamps, {key});
  // The ramps are overwritten even when the request fails, so the result has to be checked before
  // they are used.
  std::memcpy(&ramps, reply.words.data(), sizeof ramps);
  return reply.result == kServed;
}

bool ControlPanel::LoadRamps(uint32_t key, const FineRamps& ramps) {
  Words request(4 + sizeof ramps / 4);
  // Ask isn't used, so its three header words are written by hand: 4 + 1536 words make 6160 bytes,
  // and no reply is wanted.
  const uint32_t header[] = {kSetFineRamps, uint32_t(4 * request.size()), 0, key};
  std::copy(std::begin(header), std::end(header), request.begin());
  std::memcpy(&request[4], &ramps, sizeof ramps);
  uint32_t none;
  return Escape(kEscapeUtilityLarge, request, &none, 0) == kServed;
}

bool ControlPanel::ReadRamps(uint32_t key, FineRamps& ramps) {
  // The 16 bytes are three header words and the key. The driver writes straight into the caller's
  // ramps.
  Words request = {kAskFineRamps, 16, sizeof ramps, key};
  return Escape(kEscapeUtilityLarge, request, &ramps, sizeof ramps) == kServed;
}

// ---- Features, settings, profiles ----------------------------------------------------------------------------------

ControlPanel::Change ControlPanel::SwitchFeature(uint32_t feature, bool isOn, bool isTest) {
  const Reply reply = Ask(kSetFeature, {feature, isOn, isTest});
  // The other fields are passed on even when isDone is false.
  return {reply.result == kServed && reply[0] == 1, reply[1], reply[2], reply[3], reply[4]};
}

bool ControlPanel::StoreProfile(const std::string& program, const Words& record) {
  return Tell(kSetProfile, Named({}, program, record));
}
bool ControlPanel::BindProcess(uint32_t process, const std::string& program) {
  return Tell(kSetProcessProfile, Named({1, process}, program));
}

// ---- Films on the second output ------------------------------------------------------------------------------------

bool ControlPanel::ShowFilms(uint32_t process, float aspect, float outputAspect) {
  // The aspects travel as the bit patterns of floats, not as rounded numbers: 1.5 is sent as
  // 0x3FC00000.
  return Tell(kSetFilmProcess, {1, process, std::bit_cast<uint32_t>(aspect), std::bit_cast<uint32_t>(outputAspect)});
}

// ---- Changes -------------------------------------------------------------------------------------------------------

ControlPanel::News ControlPanel::FetchNews() {
  const Reply reply = Ask(kAskChange);
  return {reply[1], reply[2], reply[3]};
}

// The event's handle stands in two places, of which a driver may look at either.
bool ControlPanel::Register(HANDLE event, uint32_t key, bool isOn) {
  constexpr uint32_t kDisplayChanges = 1;
  // Follow and Unfollow differ only in isOn, so event and key should be the same in both. Four
  // reply bytes suffice, as only the first word is read.
  const Reply reply = Ask(kFollowDisplay, {kDisplayChanges, isOn, key, 0, WordOf(event), 0, WordOf(event)}, 4);
  return reply.result == kServed && reply[0] != 0;
}
bool ControlPanel::Follow(HANDLE event, uint32_t key) { return Register(event, key, true); }
bool ControlPanel::Unfollow(HANDLE event, uint32_t key) { return Register(event, key, false); }

}  // namespace host
