#include "host/panel/panel.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "host/engine/process.h"

namespace host {

namespace {

constexpr ULONG kUtility = 0x800A, kUtilityWithRamps = 0x80021119;
constexpr uint32_t kOutputs = 4, kHeaderBytes = 12;

uint32_t WordOf(const void* address) { return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address)); }

RECTL RectAt(const ControlPanel::Reply& reply, uint32_t word) {
  RECTL rect;
  std::memcpy(&rect, &reply.words[word], sizeof rect);
  return rect;
}

// Words, then a name that has a field of its own, then words.
ControlPanel::Words Named(ControlPanel::Words fields, const std::string& name, const ControlPanel::Words& after = {}) {
  constexpr uint32_t kNameBytes = 1024;
  const size_t at = fields.size();
  fields.resize(at + kNameBytes / 4);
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
  Words request = {code, uint32_t(kHeaderBytes + 4 * fields.size()), replyBytes};
  request.insert(request.end(), fields.begin(), fields.end());
  Reply reply = {0, Words(kLargestReply / 4)};
  reply.result = Escape(kUtility, request, reply.words.data(), std::min(replyBytes, kLargestReply));
  return reply;
}

// ---- Monitors ------------------------------------------------------------------------------------------------------

MonitorDescription::MonitorDescription(const std::vector<uint8_t>& data) {
  constexpr uint8_t kBeginning[] = {0, 255, 255, 255, 255, 255, 255, 0};
  constexpr uint32_t kBytes = 128, kMaker = 8, kFeatures = 24, kStandard = 38, kDetailed = 54, kExtensions = 126;
  if (data.size() < kBytes || std::memcmp(data.data(), kBeginning, sizeof kBeginning) ||
      std::accumulate(data.begin(), data.begin() + kBytes, 0) % 256)
    return;
  for (uint32_t shift : {10, 5, 0}) maker += char('@' + ((data[kMaker] << 8 | data[kMaker + 1]) >> shift & 31));
  for (const uint8_t* entry = &data[kDetailed]; entry < &data[kExtensions]; entry += 18) {
    const uint32_t clock = (entry[0] | entry[1] << 8) * 10000;
    if (!clock) continue;  // a text
    const uint32_t width = entry[2] | entry[4] >> 4 << 8, blankColumns = entry[3] | (entry[4] & 15) << 8;
    const uint32_t height = entry[5] | entry[7] >> 4 << 8, blankLines = entry[6] | (entry[7] & 15) << 8;
    const uint32_t pixels = (width + blankColumns) * (height + blankLines);
    modes.push_back({width, height, (clock + pixels / 2) / pixels});
  }
  for (const uint8_t* entry = &data[kStandard]; entry < &data[kDetailed]; entry += 2) {
    if (entry[0] == 1 && entry[1] == 1) continue;
    constexpr struct { uint32_t width, height; } kSides[] = {{16, 10}, {4, 3}, {5, 4}, {16, 9}};
    const uint32_t width = (entry[0] + 31) * 8;
    const auto sides = kSides[entry[1] >> 6];
    modes.push_back({width, width * sides.height / sides.width, 60u + (entry[1] & 63)});
  }
  constexpr uint8_t kFirstIsPreferred = 2;
  if (!(data[kFeatures] & kFirstIsPreferred)) modes.clear();
}

// ---- Outputs -------------------------------------------------------------------------------------------------------

std::vector<ControlPanel::Output> ControlPanel::Outputs() {
  std::vector<Output> outputs;
  const Reply own = Ask(0x60004);
  for (uint32_t i = 0; i < kOutputs; ++i) {
    const Reply description = Ask(0x60002, {i}), state = Ask(0x60003, {i});
    const bool isAttached = description[0] && state[0] && state[1];
    if (!isAttached) continue;
    const auto* monitor = reinterpret_cast<const uint8_t*>(&description.words[4]);
    outputs.push_back({i, OutputType(description[1]), (description[2] & 1) != 0, state[2] != 0,
                       std::count(&own.words[1], &own.words[1 + std::min(own[0], kOutputs)], i) != 0, RectAt(state, 3), RectAt(state, 7), Ask(0x60001, {i})[0],
                       {monitor, monitor + std::min(description[3], 256u)}});
  }
  return outputs;
}

uint32_t* ControlPanel::CopyDesktop() {
  const Reply size = Ask(3);
  void* memory = Process::Current().Allocate(size[0] * size[1] * 4);
  if (Tell(15, {WordOf(memory), 0, 0, 0, 0, 0})) return static_cast<uint32_t*>(memory);
  Process::Current().Free(memory);
  return nullptr;
}

std::optional<PanelMode> ControlPanel::PreferredTiming() {
  const Reply reply = Ask(0x7000000E);
  if (reply.result != 1) return {};
  return PanelMode{reply[0], reply[1], reply[4]};
}

bool ControlPanel::SetPreferredTiming(const PanelMode& mode) { return Tell(0x7000000D, {mode.width, mode.height, mode.refresh}); }

std::vector<PanelMode> ControlPanel::Timings() {
  std::vector<PanelMode> timings;
  for (Reply reply; reply = Ask(0x70000017, {uint32_t(timings.size())}), reply[0];) timings.push_back({reply[1], reply[2], reply[3] & 0xFF});
  return timings;
}

POINTL ControlPanel::MoveView(POINTL to) {
  const Reply reply = Ask(0x10000005, {uint32_t(to.x), uint32_t(to.y)});
  return {LONG(reply[0]), LONG(reply[1])};
}

// ---- Screens -------------------------------------------------------------------------------------------------------

std::vector<ControlPanel::Screen> ControlPanel::Screens() {
  const Reply list = Ask(0x80003);
  std::vector<Screen> screens;
  for (uint32_t i = 0; i < list[0]; ++i) {
    const uint32_t* record = &list.words[1 + i * 48];
    constexpr uint32_t kUnknown = 0x80000000;  // no desktop is there
    const LONG left = record[3], top = record[4];
    const RECTL desktop = record[3] == kUnknown ? RECTL{} : RECTL{left, top, left + LONG(record[5]), top + LONG(record[6])};
    screens.push_back({record[1], record[2], record[13], desktop});
  }
  return screens;
}

bool ControlPanel::LoadRamps(uint32_t key, const CoarseRamps& ramps) {
  Words fields(1 + sizeof ramps / 4, key);
  std::memcpy(&fields[1], &ramps, sizeof ramps);
  return Ask(0x80004, fields).result == 1;
}

bool ControlPanel::ReadRamps(uint32_t key, CoarseRamps& ramps) {
  const Reply reply = Ask(0x80005, {key});
  std::memcpy(&ramps, reply.words.data(), sizeof ramps);
  return reply.result == 1;
}

bool ControlPanel::LoadRamps(uint32_t key, const FineRamps& ramps) {
  Words request(4 + sizeof ramps / 4);
  const uint32_t header[] = {0x80008, uint32_t(4 * request.size()), 0, key};
  std::copy(std::begin(header), std::end(header), request.begin());
  std::memcpy(&request[4], &ramps, sizeof ramps);
  uint32_t none;
  return Escape(kUtilityWithRamps, request, &none, 0) == 1;
}

bool ControlPanel::ReadRamps(uint32_t key, FineRamps& ramps) {
  Words request = {0x80009, 16, sizeof ramps, key};
  return Escape(kUtilityWithRamps, request, &ramps, sizeof ramps) == 1;
}

// ---- Features, settings, profiles ----------------------------------------------------------------------------------

ControlPanel::Change ControlPanel::SwitchFeature(uint32_t feature, bool isOn, bool isTest) {
  const Reply reply = Ask(0x40003, {feature, isOn, isTest});
  return {reply.result == 1 && reply[0] == 1, reply[1], reply[2], reply[3], reply[4]};
}

ControlPanel::Setting ControlPanel::ReadSetting(uint32_t number) {
  const Reply reply = Ask(0x2000000E, {number});
  return {reply[0], reply[1], reply[2]};
}

bool ControlPanel::StoreProfile(const std::string& program, const Words& record) { return Tell(0x70003, Named({}, program, record)); }
bool ControlPanel::BindProcess(uint32_t process, const std::string& program) { return Tell(0x70000, Named({1, process}, program)); }

// ---- Changes -------------------------------------------------------------------------------------------------------

ControlPanel::News ControlPanel::FetchNews() {
  const Reply reply = Ask(0x10002);
  return {reply[1], reply[2], reply[3]};
}

// The event's handle stands in two places, of which a driver may look at either.
bool ControlPanel::Register(HANDLE event, uint32_t key, bool isOn) {
  constexpr uint32_t kDisplayChanges = 1;
  const Reply reply = Ask(0x10001, {kDisplayChanges, isOn, key, 0, WordOf(event), 0, WordOf(event)}, 4);
  return reply.result == 1 && reply[0] != 0;
}
bool ControlPanel::Follow(HANDLE event, uint32_t key) { return Register(event, key, true); }
bool ControlPanel::Unfollow(HANDLE event, uint32_t key) { return Register(event, key, false); }

}  // namespace host
