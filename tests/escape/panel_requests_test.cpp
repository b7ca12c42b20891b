// What control panels ask about applications, and what they ask the miniport through the driver.
#include <algorithm>
#include <cstring>
#include <random>
#include <string_view>
#include <vector>

#include "driver/core/notify.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/drawing.h"
#include "tests/session/session.h"

namespace {

using Words = std::vector<uint32_t>;

class PanelRequests : public testing::Test {
 protected:
  static constexpr uint32_t kLargest = 2148 / 4;
  struct Reply {
    uint32_t result;
    Words words;
    Words First(uint32_t count) const { return {words.begin(), words.begin() + count}; }
  };

  void SetUp() override { ASSERT_TRUE(session.Load() && session.EnableHead(0) && session.heads[0]->EnableSurface()); }
  void TearDown() override {
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  Reply Ask(uint32_t code, const Words& fields = {}, uint32_t outputBytes = 2148) {
    Words request = {code, uint32_t(12 + 4 * fields.size()), outputBytes};
    request.insert(request.end(), fields.begin(), fields.end());
    Reply reply = {0, Words(kLargest)};
    reply.result = session.driver->DrvEscape(session.heads[0]->Surface(), 0x800A, 4 * request.size(), request.data(), 2148, reply.words.data());
    return reply;
  }
  // Words before a name, the name in its 1024 bytes, and words behind it.
  static Words Named(Words fields, std::string_view name, const Words& after = {}) {
    const size_t at = fields.size();
    fields.resize(at + 256);
    std::memcpy(&fields[at], name.data(), name.size());
    fields.insert(fields.end(), after.begin(), after.end());
    return fields;
  }

  Session session;
};

}  // namespace

TEST_F(PanelRequests, GiveApplicationsSettingsOfTheirOwn) {
  constexpr uint32_t kBind = 0x70000, kRead = 0x70002, kWrite = 0x70003, kRemove = 0x70004, kProcess = 0x70005;
  const Words smooth = {0, 2, 0, 3, 0, 0, 2, 2, 2, 0, 0};
  const auto ofProcess = [&](uint32_t id) {
    const Words all = Ask(kProcess, {id}).First(7);
    return Words{all[1], all[3], all[4], all[5], all[6]};
  };
  const Words plain = ofProcess(40);
  EXPECT_EQ(Ask(kRead, Named({}, "game.exe")).First(2), (Words{0, 0}));
  EXPECT_EQ(Ask(kBind, Named({1, 40}, "game.exe")).words[0], 1u);
  EXPECT_EQ(ofProcess(40), plain);

  EXPECT_EQ(Ask(kWrite, Named({}, "game.exe", smooth)).words[0], 1u);
  EXPECT_EQ(Ask(kRead, Named({}, "GAME.EXE")).First(12), (Words{1, 0, 2, 0, 3, 0, 0, 2, 2, 2, 0, 0}));
  Ask(kBind, Named({1, 40}, "Game.exe"));
  EXPECT_EQ(ofProcess(40), (Words{1, 1, 2, 1, 2}));
  EXPECT_EQ(ofProcess(44), plain);
  Ask(kBind, Named({0, 40}, ""));
  EXPECT_EQ(ofProcess(40), plain);

  const std::string endless(1024, 'a');
  EXPECT_EQ(Ask(kWrite, Named({}, endless, smooth)).words[0], 0u);
  EXPECT_EQ(Ask(kRead, Named({}, endless, Words(200, 0x61616161))).words[0], 0u);
  EXPECT_EQ(Ask(kBind, Named({1, 40}, endless, Words(200, 0x61616161))).words[0], 1u);
  Ask(kRemove, Named({}, "game.exe"));
  EXPECT_EQ(Ask(kRead, Named({}, "game.exe")).words[0], 0u);

  const Words boards = Ask(kRead, Named({}, "")).First(12);
  EXPECT_EQ(Ask(kWrite, Named({}, "", smooth)).words[0], 1u);
  EXPECT_EQ(ofProcess(44), (Words{1, 1, 2, 1, 2}));
  Ask(kRemove, Named({}, ""));
  EXPECT_EQ(Ask(kRead, Named({}, "")).First(12), boards);

  // What the board can't do isn't offered.
  MiniportShared& shared = session.miniport.Shared();
  const uint32_t memory = std::exchange(shared.secondMemorySize, 0), features = std::exchange(shared.boardFeatures, 0);
  Words offered(20, 1);
  offered[0] = 76;
  for (uint32_t flag : {1, 2, 17, 18}) offered[1 + flag] = 0;
  EXPECT_EQ(Ask(0x70001).First(20), offered);
  shared.secondMemorySize = memory;
  shared.boardFeatures = features;

  session.miniport.SetOption("OGL.Debug", 77);
  ASSERT_TRUE(session.driver->DrvAssertMode(session.heads[0]->Pdev(), FALSE));
  EXPECT_EQ(Ask(0xA0000000).words[0], 77u);
  EXPECT_EQ(Ask(0xA0000001).result, 0u);
  EXPECT_EQ(Ask(0x30000000).result, 1u);
  EXPECT_TRUE(session.driver->DrvAssertMode(session.heads[0]->Pdev(), TRUE));
  EXPECT_EQ(Ask(0x30000000).result, 0xFFFFFFFF);
}

TEST_F(PanelRequests, ReachTheMiniport) {
  constexpr uint32_t kFailed = 0xFFFFFFFF, kPassOn = 0x80000001, kRaw = 0x80000002;
  session.miniport.ForgetRequests();
  EXPECT_EQ(Ask(kPassOn).result, kFailed);
  EXPECT_EQ(Ask(kPassOn, {1}, 0).result, kFailed);
  EXPECT_EQ(session.miniport.Requests(), 0u);
  session.miniport.AlterReply(kRequestUtilityPassThrough, [](host::Reply& reply) {
    ASSERT_EQ(reply.bytes.size(), 8u);
    std::memcpy(reply.bytes.data(), reply.input, 8);
  });
  EXPECT_EQ(Ask(kPassOn, {5, 6}, 8).First(3), (Words{5, 6, 0}));
  session.miniport.RefuseRequest(1);
  const Reply refused = Ask(kPassOn, {5, 6}, 8);
  EXPECT_EQ(refused.result, 1u);
  EXPECT_EQ(refused.words[0], kFailed);

  session.miniport.AlterReply(kRequestRawData, [](host::Reply& reply) {
    const auto* asked = static_cast<const uint32_t*>(reply.input);
    const uint32_t tail[] = {0xFFFFFFFF, asked[1], asked[2]};
    std::fill(reply.bytes.begin(), reply.bytes.end(), 7);
    std::memcpy(&reply.bytes[2048], tail, sizeof tail);
  });
  const Reply raw = Ask(kRaw, {1, 0, 0});
  EXPECT_EQ(raw.words[511], 0x07070707u);
  EXPECT_EQ(Words(raw.words.begin() + 513, raw.words.end()), (Words{583, 19560, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(Ask(0x80000003).result, 0u);
  EXPECT_EQ(Ask(0xB0000003).result, kFailed);  // this board has no second output for films

  for (auto [code, request] : {std::pair{0x80006u, kRequest2320C8}, {0x80007u, kRequest2320CC}}) {
    session.miniport.AlterReply(request, [](host::Reply& reply) {
      const uint32_t* asked = static_cast<const uint32_t*>(reply.input);
      const uint32_t answer[7] = {9, asked[0], asked[1], asked[2], asked[3], asked[4], asked[5]};
      std::memcpy(reply.bytes.data(), answer, sizeof answer);
    });
    EXPECT_EQ(Ask(code, {1, 2, 3, 4, 5, 6, 7, 8}).First(7), (Words{1, 2, 3, 4, 5, 6, 0}));
  }
}

// The miniport changes the display, and whoever asks next is told the size once.
TEST_F(PanelRequests, TellOfNewSizesOnce) {
  constexpr uint32_t kSize = 0x80000006, kFetch = 0x10002, kRestore = 0x80000007;
  EXPECT_EQ(Ask(kSize, {640, 480, 0}).words[0], 0u);  // the miniport doesn't want it
  EXPECT_EQ(Ask(kFetch).First(6), (Words{1, 0, 0, 0, 0, 0}));
  session.miniport.AlterReply(kRequestDisplaySize, [](host::Reply& reply) { reply.bytes[0] = 1; });
  EXPECT_EQ(Ask(kSize, {640, 480, 0}).words[0], 1u);
  EXPECT_EQ(Ask(kFetch).First(6), (Words{1, 2, 640, 480, 0, 0}));
  EXPECT_EQ(Ask(kFetch).First(6), (Words{1, 0, 0, 0, 0, 0}));

  constexpr uint32_t kZoom = 0x10000007, kReadZoom = 0x10000006;
  ASSERT_EQ(Ask(kZoom, {2}).words[0], 1u);
  EXPECT_EQ(Ask(kRestore).result, 1u);
  EXPECT_EQ(Ask(kReadZoom).words[0], 2u);
  ASSERT_EQ(Ask(kZoom, {1}).words[0], 1u);

  constexpr uint32_t kSwitch = 0x40003, kParameters = 0x40004, kChoose = 0x40005, kColourBars = 12, kPattern = 3;
  ASSERT_EQ(Ask(kChoose, {kColourBars, 0, 1, kPattern}).words[0], 1u);
  ASSERT_EQ(Ask(kSwitch, {kColourBars, 1, 0}).words[0], 1u);
  EXPECT_EQ(Ask(kRestore).result, 1u);
  EXPECT_EQ(Ask(kParameters, {kColourBars, 1}).words[1], kPattern);
}

TEST_F(PanelRequests, ListModesAndTellOfTheHead) {
  constexpr uint32_t kMode = 0x40007, kWord = 0x10003, kTell = 0x10009, kSwitch = 0x40003, kPreferredMode = 101;
  std::vector<Words> modes;
  while (modes.size() < 100) {
    const Words mode = Ask(kMode, {uint32_t(modes.size())}).First(6);
    if (!mode[0]) break;
    modes.push_back(mode);
  }
  EXPECT_EQ(std::count(modes.begin(), modes.end(), Words{1, 1024, 768, 32, 0, 60}), 1);
  EXPECT_EQ(Ask(kMode, {0xFFFFFFFF}).First(6), Words(6));

  uint32_t isThere = 1;
  session.miniport.AlterReply(kRequest2320AC, [&](host::Reply& reply) {
    const uint32_t words[] = {isThere--, 77};
    std::memcpy(reply.bytes.data(), words, sizeof words);
  });
  EXPECT_EQ((Words{Ask(kWord, {2}).words[0], Ask(kWord, {2}).words[0], Ask(kWord, {3}).words[0]}), (Words{77, 0, 0}));

  // Those who follow the head hear of a change when a utility says so, and once.
  host::Process process;
  const host::InProcess inside(process);
  const HANDLE event = process.CreateEvent();
  const uint32_t handle = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(event));
  ASSERT_EQ(Ask(0x10001, {2, 1, 7, 0, 0, 0, handle}, 4).words[0], 1u);
  Ask(kTell);
  process.WaitEvent(event, 0);
  Ask(kSwitch, {kPreferredMode, 1, 0});
  EXPECT_FALSE(process.WaitEvent(event, 0));
  for (uint32_t isNews : {1u, 0u}) {
    EXPECT_EQ(Ask(kTell).words[0], isNews);
    EXPECT_EQ(process.WaitEvent(event, 0), isNews == 1);
  }
}

// Each change stores all options of a head, also those that could not be read.
TEST_F(PanelRequests, KeepOptionsThatNobodyCanRead) {
  constexpr uint32_t kRestore = 0x80000007, kSwitch = 0x40003, kPreferredMode = 101, kOptions[] = {24, 28, 30, 33, 39, 46, 55};
  for (uint32_t id : kOptions) session.miniport.SetParameter(id, 2);
  Ask(kRestore);
  bool wasRefused = true;
  for (uint32_t k = 1; wasRefused; ++k) {
    session.miniport.RefuseRequest(k, kRequestGetParam);
    Ask(kRestore);
    wasRefused = session.miniport.HasRefused();
    session.miniport.RefuseRequest(0);
    EXPECT_EQ(Ask(kSwitch, {kPreferredMode, 0, 0}).words[0], 1u);
    for (uint32_t id : kOptions) EXPECT_EQ(session.miniport.Parameter(id), 2u) << id << ", request " << k;
  }
}

// ---- Heads ------------------------------------------------------------------------------------------------------------

TEST_F(PanelRequests, KeepValuesAndNamesOfMonitors) {
  constexpr uint32_t kWrite = 0x40000005, kRead = 0x40000006, kCheck = 0x4000000B, kWriteNames = 0x40000012, kReadNames = 0x40000013;
  // Names that fill their fields to the last byte.
  Words write(306, 0x61616161), read(48, 0x61616161);
  std::fill(write.begin() + 49, write.begin() + 305, 0x12345678);
  write[305] = 1024;
  EXPECT_EQ(Ask(kRead, read).words[257], 0u);
  EXPECT_EQ(Ask(kWrite, write).words[0], 1u);
  const Words value = Ask(kRead, read).words;
  EXPECT_EQ((Words{value[0], value[255], value[256], value[257]}), (Words{0x12345678, 0x12345678, 1024, 1}));
  session.miniport.ForgetRequests();
  for (uint32_t bytes : {1025u, 65535u, 0xFFFFFFFFu}) {
    write[305] = bytes;
    EXPECT_EQ(Ask(kWrite, write).words[0], 0u);
  }
  EXPECT_EQ(session.miniport.Requests(), 0u);

  Words names(32);
  for (uint32_t i = 0; i < 32; ++i) names[i] = i + 1;
  EXPECT_EQ(Ask(kReadNames).words[0], 0u);
  EXPECT_EQ(Ask(kWriteNames, names).words[0], 1u);
  Words expected = names;
  expected.insert(expected.begin(), 1);
  EXPECT_EQ(Ask(kReadNames).First(33), expected);
  EXPECT_EQ(Ask(kCheck).words[0], 1u);
  EXPECT_EQ(Ask(kReadNames).First(33), expected);
  constexpr uint32_t kChooseOption = 0x40000008, kOption = 0x40000007;
  EXPECT_EQ(Ask(kChooseOption, {1}).words[0], 1u);
  EXPECT_EQ(Ask(kOption).words[1], 1u);
  session.miniport.AlterReply(kRequestMonitorCheck, [](host::Reply& reply) { reply.bytes[0] = 1; });  // another monitor
  EXPECT_EQ(Ask(kCheck).words[0], 1u);
  EXPECT_EQ(Ask(kOption).words[1], 0u);
  EXPECT_EQ(Ask(kReadNames).First(33), (Words{1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
}

TEST_F(PanelRequests, HearOfChangesOfTheHead) {
  constexpr uint32_t kFollow = 0x40000014, kFollowView = 0x40000000;
  host::Process process;
  {
    const host::InProcess inside(process);
    const HANDLE event = process.CreateEvent();
    const uint32_t handle = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(event));
    const auto isTold = [&](uint32_t events) {
      NotifyBroadcast(session.Pdev()->notifyList, events);
      return process.WaitEvent(event, 0);
    };
    EXPECT_EQ(Ask(kFollowView, {7, 0, 0, 0, 1, handle}, 8).words[0], 0u);
    EXPECT_FALSE(isTold(16));
    EXPECT_EQ(Ask(kFollowView, {7, 0, 0, 0, 1, handle}, 4).words[0], 1u);
    EXPECT_TRUE(isTold(16));
    EXPECT_EQ(Ask(kFollowView, {7, 0, 0, 0, 0, handle}, 4).words[0], 1u);
    EXPECT_FALSE(isTold(16));
    EXPECT_EQ(Ask(kFollow, {7, 0, 0, 0, 1, handle}).words[0], 1u);
    EXPECT_TRUE(isTold(1));
    EXPECT_EQ(Ask(kFollow, {7, 0, 0, 0, 1, 0x7777}).words[0], 0u);  // no such event
  }
  process.End();
  NotifyBroadcast(session.Pdev()->notifyList, 1);
}

TEST_F(PanelRequests, SteerTheZoomAndAskForModes) {
  constexpr uint32_t kCentre = 0x40000001, kIsCentred = 0x40000002, kPan = 0x40000010, kPanMode = 0x40000011;
  constexpr uint32_t kTest = 0x40000009, kCurrent = 0x4000000A;
  EXPECT_EQ(Ask(kPan, {1}).words[0], 1u);
  EXPECT_EQ(Ask(kPanMode).words[0], 1u);
  EXPECT_EQ(Ask(kPan, {0}).words[0], 1u);
  EXPECT_EQ(Ask(kPanMode).words[0], 0u);
  EXPECT_EQ(Ask(kCentre, {7, 0, 0, 1, 0}, 4).words[0], 1u);
  EXPECT_EQ(Ask(kIsCentred).words[0], 1u);
  EXPECT_EQ(Ask(kCentre, {7, 0, 0, 0, 0}, 4).words[0], 1u);
  EXPECT_EQ(Ask(kIsCentred).words[0], 0u);

  EXPECT_EQ(Ask(kTest, {1024, 768, 32, 0, 512}).words[0], 1u);
  EXPECT_EQ(Ask(kTest, {10000, 10000, 32, 0, 512}).words[0], 0u);
  EXPECT_EQ(Ask(kCurrent, {1024, 768, 32, 0}).words[0], 512u);
  session.miniport.RefuseRequest(1, kRequestOutputTiming);
  EXPECT_EQ(Ask(kCurrent, {1024, 768, 32, 0}).First(2), (Words{16, 60}));

  // Of 40 timings the first 32 are sent.
  std::vector<uint32_t> sent;
  session.miniport.AlterReply(kRequestUtilityTable, [&](host::Reply& reply) {
    const auto* words = static_cast<const uint32_t*>(reply.input);
    sent.assign(words, words + 193);
  });
  Words timings;
  for (uint32_t i = 0; i < 240; ++i) timings.push_back(i + 1);
  EXPECT_EQ(Ask(0x40000016, timings).words[0], 1u);
  EXPECT_EQ(Words(sent.begin(), sent.begin() + 7), (Words{0, 5, 6, 3, 4, 1, 2}));
  EXPECT_EQ(sent[192], 188u);
  for (uint32_t code : {0x40000007u, 0x40000008u, 0x4000000Cu, 0x40000017u}) EXPECT_EQ(Ask(code, {0, 0}).result, 1u);
  EXPECT_EQ(Ask(0x4000000D, {1024, 768, 32, 0, 0}).First(2), (Words{1, 60}));
  EXPECT_EQ(Ask(0x4000000D, {1024, 768, 32, 0, 8}).First(2), (Words{0, 0}));
}

TEST_F(PanelRequests, AreAllKnown) {
  constexpr struct { uint32_t first, last; } kKnown[] = {
      {0, 16},                  {0x10001, 0x10003},       {0x10008, 0x1000A},       {0x40001, 0x40011},
      {0x50001, 0x50002},       {0x60001, 0x60005},       {0x70000, 0x70005},       {0x80001, 0x80007},       {0x8000A, 0x8000C},
      {0x10000000, 0x10000008}, {0x1000000B, 0x1000000D}, {0x20000000, 0x2000000B}, {0x2000000E, 0x2000000F}, {0x30000000, 0x30000000},
      {0x40000000, 0x40000017}, {0x60000000, 0x60000012}, {0x7000000D, 0x7000000E}, {0x70000017, 0x70000017}, {0x80000000, 0x80000002},
      {0x80000004, 0x80000007}, {0x90000000, 0x90000001}, {0x9000FFFF, 0x9000FFFF}, {0xA0000000, 0xA0000000}, {0xB0000003, 0xB0000004},
      {0xB000000E, 0xB0000011}};
  for (const auto& [first, last] : kKnown) {
    for (uint32_t code = first; code <= last && code >= first; ++code) EXPECT_NE(Ask(code).result, 0u) << std::hex << code;
    EXPECT_EQ(Ask(0x20000 + (last & 0xFFFF)).result, 0u);
  }
  for (uint32_t code : {0x10004u, 0x40012u, 0x50003u, 0x60006u, 0x70006u, 0x80008u, 0x80009u, 0x10000009u, 0x2000000Cu, 0x30000001u, 0x40000018u, 0x60000013u,
                        0x70000018u, 0x80000003u, 0x90000002u, 0xA0000001u, 0xB0000005u, 0xC0000000u})
    EXPECT_EQ(Ask(code).result, 0u) << std::hex << code;
}

// Whoever only looks leaves the ring alone, and the engine its time: the other head waits for the same lock.
TEST_F(PanelRequests, ReadWithoutTheEngine) {
  Words codes = {0x10002, 0x40001, 0x40002, 0x40004, 0x40006, 0x40007, 0x4000C, 0x40011, 0x50001, 0x70001, 0x70002, 0x70005, 0x10000004, 0x10000006,
                 0x1000000C, 0x20000000, 0x2000000E, 0x40000002, 0x40000006, 0x40000007, 0x4000000A, 0x4000000C, 0x4000000D, 0x40000011, 0x40000013,
                 0x7000000E, 0x70000017, 0xA0000000, 0xB0000003, 0xB000000F};
  for (uint32_t i = 0; i <= 14; ++i) codes.push_back(i);
  for (uint32_t i = 1; i <= 5; ++i) codes.push_back(0x60000 + i);
  for (uint32_t i : {1, 2, 3, 5, 9, 10, 11, 12}) codes.push_back(0x80000 + i);
  for (uint32_t i : {0, 1, 3, 4, 6, 7, 8, 9, 11, 16}) codes.push_back(0x60000000 + i);
  const CCmdBufferPool& ring = *session.Pdev()->commandRing;
  host::Canvas canvas(*session.heads[0]->Surface());
  host::Brush brush(0x123456);
  for (const uint32_t code : codes) {
    SCOPED_TRACE(testing::Message() << std::hex << code);
    canvas.Fill({0, 0, 100, 100}, brush);
    const uint32_t* const end = ring.write;
    const uint64_t packets = session.board.Progress().packets;
    for (uint32_t first : {0u, 1u, 9u}) Ask(code, {first, 1, 1, 1});
    EXPECT_EQ(ring.write, end);
    EXPECT_EQ(session.board.Progress().packets, packets);
    session.board.Run();
  }
}

// Whatever is asked, and whichever request the miniport refuses: nothing stays behind, and the head goes on.
TEST_F(PanelRequests, SurviveAnyWords) {
  std::mt19937 random(1);
  Words codes = {0x10002, 0x30000000, 0xA0000000, 0x20000000, 0x20000001, 0x2000000E, 0x2000000F};
  for (uint32_t i = 0; i < 24; ++i) codes.push_back(0x40000000 + i);
  for (uint32_t i = 0; i < 8; ++i) codes.insert(codes.end(), {0x70000 + i, 0x80000000 + i, 0x2000000F});
  constexpr uint32_t kValues[] = {0, 1, 2, 3, 8, 17, 32, 512, 768, 1024, 0x80000000, 0xFFFFFFFF};
  for (uint32_t round = 0; round < 3000; ++round) {
    Words fields(random() % 4 ? 534 : random() % 8);
    for (uint32_t& field : fields) field = random() % 2 ? kValues[random() % std::size(kValues)] : random() % 27;
    if (random() % 8 == 0) session.miniport.RefuseRequest(1 + random() % 3);
    Ask(codes[random() % codes.size()], fields, random() % 4 ? 2148 : random() % 8);
  }
  const DHPDEV device = session.heads[0]->Pdev();
  session.miniport.RefuseRequest(0);
  EXPECT_TRUE(session.driver->DrvAssertMode(device, FALSE) && session.driver->DrvAssertMode(device, TRUE));
  EXPECT_EQ(session.board.Look(0).width, 1024u);
}
