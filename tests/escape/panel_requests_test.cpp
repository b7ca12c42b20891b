// What control panels ask about applications, and what they ask the miniport through the driver.
#include <algorithm>
#include <cstring>
#include <random>
#include <string_view>
#include <vector>

#include "driver/core/device_lock.h"
#include "driver/core/notify.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

using Words = std::vector<uint32_t>;

// Runs a session with head 0 alone. Where a test expects a failure or chooses the room for the
// reply, it asks through Panel(); TearDown then checks that whatever was asked has left nothing
// behind.
class PanelRequests : public testing::Test {
 protected:
  void SetUp() override {
    host::RefuseAllocation(1);  // without its pools the driver asks for the smallest object, and has to give it back
    ASSERT_TRUE(session.Load() && session.EnableHead(0) && session.heads[0]->EnableSurface());
  }
  void TearDown() override {
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  // Words before a name, the name in its 1024 bytes, and words behind it.
  static Words Named(Words fields, std::string_view name, const Words& after = {}) {
    // The new words are zero, so a shorter name ends in zero bytes, while one of 1024 bytes fills
    // its field without an end and runs straight into the words of after. A name must not be
    // longer than that, since the copy doesn't check.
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
  const Words smooth = {0, 2, 0, 3, 0, 0, 2, 2, 2, 0, 0};
  const auto ofProcess = [&](uint32_t id) {
    // Words 0 and 2 are left out of the comparison. Word 2 depends on the size of the memory as
    // well and has its own check further down.
    const Words all = session.Ask(kAskProcessSettings, {id}).Part(0, 7);
    return Words{all[1], all[3], all[4], all[5], all[6]};
  };
  const Words plain = ofProcess(40);
  EXPECT_EQ(session.Ask(kAskProfile, Named({}, "game.exe")).Part(0, 2), (Words{0, 0}));
  EXPECT_EQ(session.Ask(kSetProcessProfile, Named({1, 40}, "game.exe"))[0], 1u);
  EXPECT_EQ(ofProcess(40), plain);

  EXPECT_EQ(session.Ask(kSetProfile, Named({}, "game.exe", smooth))[0], 1u);
  // Names are found whatever their case. Word 0 says that there is a profile, and the 11 words of
  // smooth follow it unchanged.
  EXPECT_EQ(session.Ask(kAskProfile, Named({}, "GAME.EXE")).Part(0, 12), (Words{1, 0, 2, 0, 3, 0, 0, 2, 2, 2, 0, 0}));
  session.Ask(kSetProcessProfile, Named({1, 40}, "Game.exe"));
  EXPECT_EQ(ofProcess(40), (Words{1, 1, 2, 1, 2}));
  EXPECT_EQ(ofProcess(44), plain);
  session.Ask(kSetProcessProfile, Named({0, 40}, ""));
  EXPECT_EQ(ofProcess(40), plain);

  // The name has no terminating zero, and the requests below put more of the same letter behind
  // it. A search that ran past the field would go on reading letters instead of stopping.
  const std::string endless(1024, 'a');
  EXPECT_EQ(session.Ask(kSetProfile, Named({}, endless, smooth))[0], 0u);
  EXPECT_EQ(session.Ask(kAskProfile, Named({}, endless, Words(200, 0x61616161)))[0], 0u);
  EXPECT_EQ(session.Ask(kSetProcessProfile, Named({1, 40}, endless, Words(200, 0x61616161)))[0], 1u);
  session.Ask(kRemoveProfile, Named({}, "game.exe"));
  EXPECT_EQ(session.Ask(kAskProfile, Named({}, "game.exe"))[0], 0u);

  // Kept to compare with at the end: removing the change has to bring back these 12 words.
  const Words boards = session.Ask(kAskProfile, Named({}, "")).Part(0, 12);
  EXPECT_EQ(session.Ask(kSetProfile, Named({}, "", smooth))[0], 1u);
  EXPECT_EQ(ofProcess(44), (Words{1, 1, 2, 1, 2}));
  session.Ask(kRemoveProfile, Named({}, ""));
  EXPECT_EQ(session.Ask(kAskProfile, Named({}, "")).Part(0, 12), boards);

  // What the board can't do isn't offered.
  MiniportShared& shared = session.miniport.Shared();
  const uint32_t memory = std::exchange(shared.secondMemorySize, 0), features = std::exchange(shared.boardFeatures, 0);
  // Word 0 is the size of what follows, 19 words or 76 bytes, and flag n is word 1 + n. With the
  // second memory and the board's features gone, flags 1, 2, 17 and 18 have to be 0.
  Words offered(20, 1);
  offered[0] = 76;
  for (uint32_t flag : {1, 2, 17, 18}) offered[1 + flag] = 0;
  EXPECT_EQ(session.Ask(kAskProfileCapabilities).Part(0, 20), offered);
  shared.boardFeatures = features;
  // Overlays of OpenGL programs need a large memory, whatever is set.
  constexpr uint32_t kPage = 4096, kLeast = 64 << 20;
  const uint32_t local = shared.localMemorySize;
  for (const uint32_t isOn : {0, 1}) {
    EXPECT_EQ(session.Ask(kSetProfile, Named({}, "", {0, 0, 0, 0, 0, 1 + isOn}))[0], 1u);
    // What counts is the sum of both memories, and it has to exceed 64 MB: 64 MB alone or twice 32
    // MB are not enough, one page more is. The profile stores 1 for off and 2 for on, and the
    // answer is 1 when the setting is on and the memory is large.
    for (const auto& [first, second, isLarge] :
         {std::array{kLeast, 0u, 0u}, {kLeast, kPage, 1u}, {kLeast / 2, kLeast / 2, 0u}, {2 * kLeast, 0u, 1u}}) {
      shared.localMemorySize = first;
      shared.secondMemorySize = second;
      EXPECT_EQ(session.Ask(kAskProcessSettings, {40})[2], isOn & isLarge) << first << ", " << second;
    }
  }
  session.Ask(kRemoveProfile, Named({}, ""));
  shared.localMemorySize = local;
  shared.secondMemorySize = memory;

  session.miniport.SetOption("OGL.Debug", 77);
  ASSERT_TRUE(session.driver->DrvAssertMode(session.heads[0]->Pdev(), FALSE));
  EXPECT_EQ(session.Ask(kAskDebugOption)[0], 77u);
  EXPECT_EQ(session.Panel().Ask(0xA0000001).result, 0u);
  EXPECT_EQ(session.Ask(kAskNothing).result, 1u);
  EXPECT_TRUE(session.driver->DrvAssertMode(session.heads[0]->Pdev(), TRUE));
  // This request is answered while the head is off, as just seen, and has to fail once the head is
  // on again.
  EXPECT_EQ(session.Panel().Ask(kAskNothing).result, 0xFFFFFFFF);
}

TEST_F(PanelRequests, ReachTheMiniport) {
  constexpr uint32_t kFailed = 0xFFFFFFFF;
  session.miniport.ForgetRequests();
  EXPECT_EQ(session.Panel().Ask(kAskMiniport).result, kFailed);
  EXPECT_EQ(session.Panel().Ask(kAskMiniport, {1}, 0).result, kFailed);
  EXPECT_EQ(session.miniport.Requests(), 0u);
  session.miniport.AlterReply(kRequestUtilityPassThrough, [](host::Reply& reply) {
    ASSERT_EQ(reply.bytes.size(), 8u);
    std::memcpy(reply.bytes.data(), reply.input, 8);
  });
  // The function above insists on 8 bytes, so the caller's room reaches the miniport as it is, and
  // the third word stays 0.
  EXPECT_EQ(session.Panel().Ask(kAskMiniport, {5, 6}, 8).Part(0, 3), (Words{5, 6, 0}));
  session.miniport.RefuseRequest(1);
  const auto refused = session.Panel().Ask(kAskMiniport, {5, 6}, 8);
  EXPECT_EQ(refused.result, 1u);
  // When the miniport refuses, the escape itself still succeeds and word 0 carries the failure.
  // The requests at the top, which lack fields or room, fail as a whole and are not sent on.
  EXPECT_EQ(refused[0], kFailed);

  session.miniport.AlterReply(kRequestRawData, [](host::Reply& reply) {
    const auto* asked = static_cast<const uint32_t*>(reply.input);
    const uint32_t tail[] = {0xFFFFFFFF, asked[1], asked[2]};
    std::fill(reply.bytes.begin(), reply.bytes.end(), 7);
    std::memcpy(&reply.bytes[2048], tail, sizeof tail);
  });
  const auto raw = session.Ask(kAskRawData, {1, 0, 0});
  EXPECT_EQ(raw[511], 0x07070707u);
  // The miniport's tail starts at byte 2048, which is word 512. It returns words 1 and 2 of the
  // driver's request, and so shows that the driver filled in 583 and 19560. The sevens behind them
  // must not reach the caller, who finds zeros there.
  Words tail = {kFailed, 583, 19560};
  tail.resize(25);
  EXPECT_EQ(raw.Part(512, 25), tail);
  EXPECT_EQ(session.Panel().Ask(0x80000003).result, 0u);
  EXPECT_EQ(session.Panel().Ask(kAskSecondOutput).result, kFailed);  // this board has no second output for films

  for (auto [code, request] : {std::pair{kAskMiniport2320C8, kRequest2320C8}, {kAskMiniport2320CC, kRequest2320CC}}) {
    session.miniport.AlterReply(request, [](host::Reply& reply) {
      const uint32_t* asked = static_cast<const uint32_t*>(reply.input);
      const uint32_t answer[7] = {9, asked[0], asked[1], asked[2], asked[3], asked[4], asked[5]};
      std::memcpy(reply.bytes.data(), answer, sizeof answer);
    });
    // The miniport's first word, the 9, isn't passed on: the caller's words move to the front, and
    // the seventh is 0.
    EXPECT_EQ(session.Ask(code, {1, 2, 3, 4, 5, 6, 7, 8}).Part(0, 7), (Words{1, 2, 3, 4, 5, 6, 0}));
  }
}

// The next change of the display stores it for later starts.
TEST_F(PanelRequests, KeepHowViewsFollowThePointer) {
  for (const uint32_t mode : {1, 0}) {
    EXPECT_EQ(session.Ask(kSetPanMode, {mode})[0], 1u);
    // Setting the mode doesn't store it; this change of the display does. Without it the new
    // session below would have nothing to read.
    EXPECT_EQ(session.Ask(kSetFeature, {kFeaturePreferredMode, 1})[0], 1u);
    session.Unload();
    ASSERT_TRUE(session.Load() && session.EnableHead(0) && session.heads[0]->EnableSurface());
    EXPECT_EQ(session.Ask(kAskPanMode)[0], mode);
  }
}

// The miniport changes the display, and whoever asks next is told the size once.
TEST_F(PanelRequests, TellOfNewSizesOnce) {
  EXPECT_EQ(session.Ask(kSetDisplaySize, {640, 480, 0})[0], 0u);  // the miniport doesn't want it
  EXPECT_EQ(session.Ask(kAskChange).Part(0, 6), (Words{1, 0, 0, 0, 0, 0}));
  session.miniport.AlterReply(kRequestDisplaySize, [](host::Reply& reply) { reply.bytes[0] = 1; });
  EXPECT_EQ(session.Ask(kSetDisplaySize, {640, 480, 0})[0], 1u);
  // Word 1 and the size are the news. Asking uses them up, so the same question right after it
  // gets the answer of a quiet display.
  EXPECT_EQ(session.Ask(kAskChange).Part(0, 6), (Words{1, 2, 640, 480, 0, 0}));
  EXPECT_EQ(session.Ask(kAskChange).Part(0, 6), (Words{1, 0, 0, 0, 0, 0}));

  ASSERT_EQ(session.Ask(kSetZoom, {2})[0], 1u);
  EXPECT_EQ(session.Ask(kRestoreDisplay).result, 1u);
  EXPECT_EQ(session.Ask(kAskZoom)[0], 2u);
  ASSERT_EQ(session.Ask(kSetZoom, {1})[0], 1u);

  constexpr uint32_t kPattern = 3;
  ASSERT_EQ(session.Ask(kSetFeatureParameters, {kFeatureColourBars, 0, 1, kPattern})[0], 1u);
  ASSERT_EQ(session.Ask(kSetFeature, {kFeatureColourBars, 1, 0})[0], 1u);
  EXPECT_EQ(session.Ask(kRestoreDisplay).result, 1u);
  // Restoring the display must keep what has been set, so the pattern is asked for again, like the
  // zoom before it.
  EXPECT_EQ(session.Ask(kAskFeatureParameters, {kFeatureColourBars, 1})[1], kPattern);
}

TEST_F(PanelRequests, ListModesAndTellOfTheHead) {
  std::vector<Words> modes;
  // The list ends where word 0 is 0. The bound of 100 keeps the test finite if that end never
  // comes.
  while (modes.size() < 100) {
    const Words mode = session.Ask(kAskListedMode, {uint32_t(modes.size())}).Part(0, 6);
    if (!mode[0]) break;
    modes.push_back(mode);
  }
  EXPECT_EQ(std::count(modes.begin(), modes.end(), Words{1, 1024, 768, 32, 0, 60}), 1);
  EXPECT_EQ(session.Ask(kAskListedMode, {0xFFFFFFFF}).Part(0, 6), Words(6));

  uint32_t isThere = 1;
  session.miniport.AlterReply(kRequest2320AC, [&](host::Reply& reply) {
    // The first reply says 1 and the second 0, because the decrement happens after the value is
    // taken. That makes the same question give 77 once and then 0.
    const uint32_t words[] = {isThere--, 77};
    std::memcpy(reply.bytes.data(), words, sizeof words);
  });
  session.miniport.AlterReply(kRequest2320A4, [](host::Reply& reply) { reply.bytes[0] = 66; });
  // The order matters, since the reply changes from one question to the next; braces guarantee
  // evaluation from left to right, which arguments of a function call would not.
  EXPECT_EQ((Words{session.Ask(kAskMiniportWord, {1})[0], session.Ask(kAskMiniportWord, {2})[0],
                   session.Ask(kAskMiniportWord, {2})[0], session.Ask(kAskMiniportWord, {3})[0]}),
            (Words{66, 77, 0, 0}));

  // Those who follow the head hear of a change when a utility says so, and once.
  host::Process process;
  const host::InProcess inside(process);
  const HANDLE event = process.CreateEvent();
  // Fields of a request are 32 bits wide, so the handle is cut to its lower half.
  const uint32_t handle = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(event));
  ASSERT_EQ(session.Panel().Ask(kFollowDisplay, {2, 1, 7, 0, 0, 0, handle}, 4)[0], 1u);
  session.Ask(kTellOfHead);
  // Earlier changes may have signalled the event already. Telling once and taking the signal here
  // gives the checks below a clean start.
  process.WaitEvent(event, 0);
  session.Ask(kSetFeature, {kFeaturePreferredMode, 1, 0});
  // The change alone must not signal the event. It is kept until kTellOfHead, which answers 1 and
  // signals; asked again it answers 0 and stays silent.
  EXPECT_FALSE(process.WaitEvent(event, 0));
  for (uint32_t isNews : {1u, 0u}) {
    EXPECT_EQ(session.Ask(kTellOfHead)[0], isNews);
    EXPECT_EQ(process.WaitEvent(event, 0), isNews == 1);
  }
}

// Each change stores all options of a head, also those that could not be read.
TEST_F(PanelRequests, KeepOptionsThatNobodyCanRead) {
  constexpr uint32_t kOptions[] = {kParameterPartitions,  kParameterSingleUse, kParameterMayHaveBorders,
                                   kParameterArrangement, kParameterWideKind,  kParameterMirrorPace,
                                   kParameterGridColumns};
  for (uint32_t id : kOptions) session.miniport.SetParameter(id, 2);
  session.Ask(kRestoreDisplay);
  bool wasRefused = true;
  for (uint32_t k = 1; wasRefused; ++k) {
    // Refuses the k-th reading of a parameter while the options are read again. The change that
    // follows writes them back, and an option that couldn't be read must not be replaced by some
    // default: the miniport has to hold the 2 from above. The loop ends after a round without a
    // refusal.
    session.miniport.RefuseRequest(k, kRequestGetParam);
    session.Ask(kRestoreDisplay);
    wasRefused = session.miniport.HasRefused();
    session.miniport.RefuseRequest(0);
    EXPECT_EQ(session.Ask(kSetFeature, {kFeaturePreferredMode, 0, 0})[0], 1u);
    for (uint32_t id : kOptions) EXPECT_EQ(session.miniport.Parameter(id), 2u) << id << ", request " << k;
  }
}

// ---- Heads ----------------------------------------------------------------------------------------------------------

TEST_F(PanelRequests, KeepValuesAndNamesOfMonitors) {
  // Names that fill their fields to the last byte.
  Words write(306, 0x61616161), read(48, 0x61616161);
  // Words 49 to 304 are the value, 256 words or 1024 bytes, the most that fits; word 305 is its
  // size in bytes. In the answer the value comes first, then the size in word 256 and a 1 in word
  // 257 if it was found.
  std::fill(write.begin() + 49, write.begin() + 305, 0x12345678);
  write[305] = 1024;
  EXPECT_EQ(session.Ask(kAskValue, read)[257], 0u);
  EXPECT_EQ(session.Ask(kSetValue, write)[0], 1u);
  const auto value = session.Ask(kAskValue, read);
  EXPECT_EQ((Words{value[0], value[255], value[256], value[257]}), (Words{0x12345678, 0x12345678, 1024, 1}));
  session.miniport.ForgetRequests();
  // 1025 is one byte too many, and the largest number would wrap in a sum. The size has to be
  // checked before the miniport is asked, hence the count of 0.
  for (uint32_t bytes : {1025u, 65535u, 0xFFFFFFFFu}) {
    write[305] = bytes;
    EXPECT_EQ(session.Ask(kSetValue, write)[0], 0u);
  }
  EXPECT_EQ(session.miniport.Requests(), 0u);

  Words names(32);
  for (uint32_t i = 0; i < 32; ++i) names[i] = i + 1;
  EXPECT_EQ(session.Ask(kAskMonitorNames)[0], 0u);
  EXPECT_EQ(session.Ask(kSetMonitorNames, names)[0], 1u);
  Words expected = names;
  expected.insert(expected.begin(), 1);
  EXPECT_EQ(session.Ask(kAskMonitorNames).Part(0, 33), expected);
  EXPECT_EQ(session.Ask(kCheckMonitor)[0], 1u);
  EXPECT_EQ(session.Ask(kAskMonitorNames).Part(0, 33), expected);
  EXPECT_EQ(session.Ask(kSetOutputOption, {1})[0], 1u);
  EXPECT_EQ(session.Ask(kAskOutputOption)[1], 1u);
  session.miniport.AlterReply(kRequestMonitorCheck, [](host::Reply& reply) { reply.bytes[0] = 1; });  // another monitor
  EXPECT_EQ(session.Ask(kCheckMonitor)[0], 1u);
  EXPECT_EQ(session.Ask(kAskOutputOption)[1], 0u);
  // With another monitor the names are cleared like the option, yet word 0 stays 1: there are
  // names, and they are empty.
  EXPECT_EQ(session.Ask(kAskMonitorNames).Part(0, 33),
            (Words{1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
}

TEST_F(PanelRequests, HearOfChangesOfTheHead) {
  host::Process process;
  {
    const host::InProcess inside(process);
    const HANDLE event = process.CreateEvent();
    const uint32_t handle = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(event));
    const auto isTold = [&](uint32_t events) {
      NotifyBroadcast(session.Pdev()->notifyList, events);
      return process.WaitEvent(event, 0);
    };
    // A reply of 8 bytes is turned away where 4 are accepted, and the refused request must not
    // leave a registration behind, so the event stays silent.
    EXPECT_EQ(session.Panel().Ask(kFollowView, {7, 0, 0, 0, 1, handle}, 8)[0], 0u);
    EXPECT_FALSE(isTold(16));
    EXPECT_EQ(session.Panel().Ask(kFollowView, {7, 0, 0, 0, 1, handle}, 4)[0], 1u);
    EXPECT_TRUE(isTold(16));
    EXPECT_EQ(session.Panel().Ask(kFollowView, {7, 0, 0, 0, 0, handle}, 4)[0], 1u);
    EXPECT_FALSE(isTold(16));
    EXPECT_EQ(session.Ask(kFollowHead, {7, 0, 0, 0, 1, handle})[0], 1u);
    EXPECT_TRUE(isTold(1));
    EXPECT_EQ(session.Ask(kFollowHead, {7, 0, 0, 0, 1, 0x7777})[0], 0u);  // no such event
  }
  process.End();
  // The process ended without taking back its last registration. This broadcast has to get past it
  // without failing, and TearDown finds out whether anything of it remained.
  NotifyBroadcast(session.Pdev()->notifyList, 1);
}

// Of all that can happen, each kind of registration hears one thing.
TEST_F(PanelRequests, HearOnlyWhatTheyFollow) {
  host::Process process;
  const host::InProcess inside(process);
  const HANDLE event = process.CreateEvent();
  const uint32_t handle = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(event));
  const auto happen = [&](uint32_t events) {
    const CDevLockGuard lock(session.Pdev());
    NotifyBroadcast(session.Pdev()->notifyList, events);
  };
  struct Case { uint32_t code, kind, heard; };
  // heard is the one bit that a registration reacts to. Kinds 0, 5 and 7 of kFollowDisplay don't
  // exist: following and unfollowing both answer 0, and nothing is heard.
  for (const Case& c : {Case{kFollowDisplay, 1, 1 << 1}, {kFollowDisplay, 2, 1 << 14}, {kFollowDisplay, 3, 1 << 15},
                        {kFollowDisplay, 6, 1 << 16}, {kFollowDisplay, 0, 0}, {kFollowDisplay, 5, 0},
                        {kFollowDisplay, 7, 0}, {kFollowHead, 0, 1 << 0}, {kFollowView, 0, 1 << 4}}) {
    SCOPED_TRACE(testing::Message() << std::hex << c.code << ", kind " << c.kind);
    const auto follow = [&](uint32_t isOn) {
      // The two layouts differ: kFollowDisplay starts with kind and switch and has the handle in
      // word 6, the others have the switch in word 4 and the handle in word 5.
      const Words fields = c.code == kFollowDisplay ? Words{c.kind, isOn, 7, 0, 0, 0, handle}
                                                    : Words{7, 0, 0, 0, isOn, handle};
      return session.Panel().Ask(c.code, fields, 4)[0];
    };
    EXPECT_EQ(follow(1), c.heard != 0);
    uint32_t heard = 0;
    for (uint32_t bit = 0; bit < 18; ++bit) {
      happen(1u << bit);
      if (process.WaitEvent(event, 0)) heard |= 1u << bit;
    }
    EXPECT_EQ(heard, c.heard);
    EXPECT_EQ(follow(0), c.heard != 0);
    // 0x3FFFF is the 18 bits of the loop above at once; after the end of the registration none of
    // them may signal.
    happen(0x3FFFF);
    EXPECT_FALSE(process.WaitEvent(event, 0));
  }
}

TEST_F(PanelRequests, SteerTheZoomAndAskForModes) {
  EXPECT_EQ(session.Ask(kSetPanMode, {1})[0], 1u);
  EXPECT_EQ(session.Ask(kAskPanMode)[0], 1u);
  EXPECT_EQ(session.Ask(kSetPanMode, {0})[0], 1u);
  EXPECT_EQ(session.Ask(kAskPanMode)[0], 0u);
  EXPECT_EQ(session.Panel().Ask(kSetViewCentred, {7, 0, 0, 1, 0}, 4)[0], 1u);
  EXPECT_EQ(session.Ask(kAskViewCentred)[0], 1u);
  EXPECT_EQ(session.Panel().Ask(kSetViewCentred, {7, 0, 0, 0, 0}, 4)[0], 1u);
  EXPECT_EQ(session.Ask(kAskViewCentred)[0], 0u);

  EXPECT_EQ(session.Ask(kTryModeTiming, {1024, 768, 32, 0, 512})[0], 1u);
  EXPECT_EQ(session.Ask(kTryModeTiming, {10000, 10000, 32, 0, 512})[0], 0u);
  EXPECT_EQ(session.Ask(kAskModeTiming, {1024, 768, 32, 0})[0], 512u);
  session.miniport.RefuseRequest(1, kRequestOutputTiming);
  // Without an answer from the miniport the driver falls back to a timing of its own instead of
  // failing.
  EXPECT_EQ(session.Ask(kAskModeTiming, {1024, 768, 32, 0}).Part(0, 2), (Words{16, 60}));

  // Of 40 timings the first 32 are sent.
  std::vector<uint32_t> sent;
  session.miniport.AlterReply(kRequestUtilityTable, [&](host::Reply& reply) {
    const auto* words = static_cast<const uint32_t*>(reply.input);
    // One word in front and 32 timings of 6 words make 193.
    sent.assign(words, words + 193);
  });
  Words timings;
  for (uint32_t i = 0; i < 240; ++i) timings.push_back(i + 1);
  EXPECT_EQ(session.Ask(kSetMonitorTimings, timings)[0], 1u);
  EXPECT_EQ(Words(sent.begin(), sent.begin() + 7), (Words{0, 5, 6, 3, 4, 1, 2}));
  // A timing's three pairs are sent in reverse, so 1 to 6 arrive as 5, 6, 3, 4, 1, 2. Timing 32
  // starts with 31 * 6 + 1 = 187, and its second word, 188, ends the table.
  EXPECT_EQ(sent[192], 188u);
  for (uint32_t code : {kAskOutputOption, kSetOutputOption, kAskMonitorMode, kTrySizeTiming})
    EXPECT_EQ(session.Ask(code, {0, 0}).result, 1u);
  EXPECT_EQ(session.Ask(kAskRateTiming, {1024, 768, 32, 0, 0}).Part(0, 2), (Words{1, 60}));
  EXPECT_EQ(session.Ask(kAskRateTiming, {1024, 768, 32, 0, 8}).Part(0, 2), (Words{0, 0}));
}

TEST_F(PanelRequests, AreAllKnown) {
  constexpr struct { uint32_t first, last; } kKnown[] = {
      {kAskInterfaceVersion, kAskPointer}, {kFollowDisplay, kAskMiniportWord}, {kSetFilmWindows, kShowNamedFrame},
      {kAskFeatureAvailable, kAskFilmOptions}, {kAskColour, kSetColour}, {kAskOutputClock, kAskOutputPlace},
      {kSetProcessProfile, kAskProcessSettings}, {kAskDesktopAndView, kAskMiniport2320CC},
      {kAskModeListSize, kAskBoardDescription}, {kTryMode, kAskAdjustedTiming}, {kAskKnownViews, kAskKnownViews},
      {kAskOldSetting, kSetOldSetting}, {kAskSetting, kSetSetting}, {kAskNothing, kAskNothing},
      {kFollowView, kTrySizeTiming}, {kAskSecondPropertyFlag, kAskOutputFlags},
      {kSetPreferredTiming, kAskPreferredTiming}, {kAskListedTiming, kAskListedTiming}, {kAskMiniport, kAskRawData},
      {kAskMiniport232118, kRestoreDisplay}, {kLendEvent, kLendEvent}, {kAskDebugOption, kAskDebugOption},
      {kAskSecondOutput, kSetSecondOutput}, {kShareDoubledPicture, kSetWholeCopy}};
  for (const auto& [first, last] : kKnown) {
    // A known code may fail here, as it gets no fields, but mustn't return 0, which stands for an
    // unknown one. The comparison with first ends the loop should code wrap round to 0 after the
    // largest number.
    for (uint32_t code = first; code <= last && code >= first; ++code)
      EXPECT_NE(session.Panel().Ask(code).result, 0u) << std::hex << code;
    // The lower half of a known code under another upper half must not be recognised, so the
    // driver has to look at the whole number.
    EXPECT_EQ(session.Panel().Ask(0x20000 + (last & 0xFFFF)).result, 0u);
  }
  for (uint32_t code : kOtherBoardsCodes)
    EXPECT_EQ(session.Ask(code).words, Words(kServiceBytes / 4)) << std::hex << code;
  for (uint32_t code : Words{0x10004, 0x40012, 0x50003, 0x60006, 0x70006, kSetFineRamps, kAskFineRamps, 0x10000009,
                             0x2000000C, 0x30000001, 0x40000018, 0x60000013, 0x70000018, 0x80000003, 0x90000002,
                             0xA0000001, 0xB0000005, 0xC0000000})
    EXPECT_EQ(session.Panel().Ask(code).result, 0u) << std::hex << code;
}

// Whoever only looks leaves the ring alone, and the engine its time: the other head waits for the same lock.
TEST_F(PanelRequests, ReadWithoutTheEngine) {
  Words codes = {
      kAskChange, kAskFeatureAvailable, kAskFeature, kAskFeatureParameters, kAskMiniport232200, kAskListedMode,
      kAskOutputOrder, kAskFilmOptions, kAskColour, kAskProfileCapabilities, kAskProfile, kAskProcessSettings,
      kAskView, kAskZoom, kAskKnownViews, kAskOldSetting, kAskSetting, kAskViewCentred, kAskValue, kAskOutputOption,
      kAskModeTiming, kAskMonitorMode, kAskRateTiming, kAskPanMode, kAskMonitorNames, kAskPreferredTiming,
      kAskListedTiming, kAskDebugOption, kAskSecondOutput, kAskPointerKind, kAskOutputClock, kAskOutput,
      kAskOutputState, kAskOutputs, kAskOutputPlace, kAskDesktopAndView, kAskScreenCount, kAskScreens, kAskRamps,
      kAskModeListSize, kAskModeList, kAskBoardDescription, kAskSecondPropertyFlag, kAskSecondProperty,
      kAskPropertyRange, kAskProperty, kAskOutputWord, kAskInformationWord, kAskInformationStatus, kAskConnector,
      kAskHeadState, kAskOutputFlags};
  for (uint32_t code = kAskInterfaceVersion; code <= kAskChannelMasks; ++code) codes.push_back(code);
  const CCmdBufferPool& ring = *session.Pdev()->commandRing;
  host::Canvas canvas(*session.heads[0]->Surface());
  host::Brush brush(0x123456);
  for (const uint32_t code : codes) {
    SCOPED_TRACE(testing::Message() << std::hex << code);
    // Gives the ring commands that the board hasn't worked off yet. If a question then wrote to
    // the ring, its end would move; if it waited for the engine, the board would have to get on
    // with its packets. Both are compared after asking.
    canvas.Fill({0, 0, 100, 100}, brush);
    const uint32_t* const end = ring.write;
    const uint64_t packets = session.board.Progress().packets;
    for (uint32_t first : {0u, 1u, 9u}) session.Panel().Ask(code, {first, 1, 1, 1});
    EXPECT_EQ(ring.write, end);
    EXPECT_EQ(session.board.Progress().packets, packets);
    // The board catches up here, so the next code starts with the work of its own fill.
    session.board.Run();
  }
}

// Whatever is asked, and whichever request the miniport refuses: nothing stays behind, and the head goes on.
TEST_F(PanelRequests, SurviveAnyWords) {
  // The seed decides the whole run, so a failure can be repeated with the same SEED.
  std::mt19937 random(1 + Given("SEED"));
  Words codes = {kAskChange, kAskNothing, kAskDebugOption, kAskOldSetting, kSetOldSetting, kAskSetting, kSetSetting};
  for (uint32_t i = 0; i < 24; ++i) codes.push_back(kFollowView + i);
  for (uint32_t i = 0; i < 8; ++i)
    codes.insert(codes.end(), {kSetProcessProfile + i, kAskMiniport - 1 + i, kSetSetting});
  constexpr uint32_t kValues[] = {0, 1, 2, 3, 8, 17, 32, 512, 768, 1024, 0x80000000, 0xFFFFFFFF};
  for (uint32_t round = 0; round < 3000; ++round) {
    // Three of four requests have 534 words, the others 0 to 7, so that short input is tried as
    // well. The fields mix limits such as 0x80000000 with small numbers, which often pass as valid
    // kinds and switches.
    Words fields(random() % 4 ? 534 : random() % 8);
    for (uint32_t& field : fields) field = random() % 2 ? kValues[random() % std::size(kValues)] : random() % 27;
    // About one round in eight arms a refusal, and it may strike in a later round if this one
    // sends too few requests.
    if (random() % 8 == 0) session.miniport.RefuseRequest(1 + random() % 3);
    session.Panel().Ask(codes[random() % codes.size()], fields, random() % 4 ? kServiceBytes : random() % 8);
  }
  const DHPDEV device = session.heads[0]->Pdev();
  // A refusal may still be pending from the last rounds. It is lifted first, or switching the head
  // off and on could fail for that reason alone.
  session.miniport.RefuseRequest(0);
  EXPECT_TRUE(session.driver->DrvAssertMode(device, FALSE) && session.driver->DrvAssertMode(device, TRUE));
  EXPECT_EQ(session.board.Look(0).width, 1024u);
}
