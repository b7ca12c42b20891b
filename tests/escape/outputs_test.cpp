// What control panels ask and change about outputs: ramps and colours.
#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "tests/session/session.h"

namespace {

// Also serves as the largest 32-bit number: tests pass it as a reply size and as the number of an
// output that doesn't exist.
constexpr uint32_t kFailed = 0xFFFFFFFF;

// Runs a session with both heads showing a surface, since many requests go through one head and
// concern the other. The helpers call DrvEscape themselves, because fine ramps need another escape
// number and a request of thousands of bytes.
class OutputRequests : public testing::Test {
 protected:
  // Red, green and blue with 1024 entries of 16 bits: 3 * 1024 * 2 = 6144 bytes, sent and received
  // as they lie in memory.
  struct FineRamps { uint16_t entries[3][1024]; };

  void SetUp() override {
    host::RefuseAllocation(1);  // without its pools the driver asks for the smallest object, and has to give it back
    ASSERT_TRUE(session.Load());
    for (uint32_t head : {0u, 1u})
      ASSERT_TRUE(session.EnableHead(head) && session.heads[head]->EnableSurface());
    session.miniport.ForgetRequests();
  }
  void TearDown() override {
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  uint32_t Escape(uint32_t head, ULONG escape, const std::vector<uint32_t>& request, void* reply, uint32_t bytes) {
    // DrvEscape takes its input through a pointer that isn't const, so it gets a copy. LoadFine
    // also passes its own request as the reply, and the copy keeps the two buffers apart.
    std::vector<uint32_t> input = request;
    return session.driver->DrvEscape(session.heads[head]->Surface(), escape, input.size() * 4, input.data(), bytes,
                                     reply);
  }
  uint32_t LoadFine(uint32_t head, uint32_t key, const FineRamps& ramps, ULONG escape = kEscapeUtilityLarge) {
    // Four header words take 16 bytes, and 16 + 6144 = 6160. The header repeats this size and then
    // says that no reply bytes are wanted.
    std::vector<uint32_t> request(6160 / 4);
    const uint32_t header[] = {kSetFineRamps, 6160, 0, key};
    std::copy(header, header + 4, request.begin());
    std::memcpy(&request[4], &ramps, sizeof ramps);
    return Escape(head, escape, request, request.data(), 0);
  }
  uint32_t ReadFine(uint32_t head, uint32_t key, FineRamps* ramps, ULONG escape = kEscapeUtilityLarge) {
    return Escape(head, escape, {kAskFineRamps, 16, sizeof *ramps, key}, ramps, sizeof *ramps);
  }

  Session session;
};

}  // namespace

TEST_F(OutputRequests, RampsOfOneOutputAreReadBackAsTheyWere) {
  FineRamps ramps, read;
  // The curve ends at 1023 * 1023 / 17 = 61560, so the cast to 16 bits loses nothing, and the
  // divisors 17, 18 and 19 make swapped colours show.
  for (uint32_t colour = 0; colour < 3; ++colour)
    for (uint32_t i = 0; i < 1024; ++i) ramps.entries[colour][i] = static_cast<uint16_t>(i * i / (17 + colour));
  // Bits 4 to 7 choose the pipe: 0x10 is the second, 0x00 the first, 0x20 the third, and the 0xF0
  // further down names none.
  constexpr uint32_t kKey = 0x12345010;  // of the second pipe
  EXPECT_EQ(LoadFine(0, kKey, ramps, kEscapeUtility), 0u);
  EXPECT_EQ(ReadFine(0, kKey, &read, kEscapeUtility), 0u);
  ASSERT_EQ(LoadFine(0, kKey, ramps), 1u);
  EXPECT_EQ(session.miniport.Requests(), 1u);

  // Both desktops know it, and it outlives the time in which the head is off.
  ASSERT_TRUE(session.driver->DrvAssertMode(session.heads[1]->Pdev(), FALSE));
  ASSERT_TRUE(session.driver->DrvAssertMode(session.heads[1]->Pdev(), TRUE));
  // Switching a head may talk to the miniport. With that forgotten, the count of 0 below shows
  // that reading is answered from what the driver itself remembers.
  session.miniport.ForgetRequests();
  for (uint32_t head : {0u, 1u}) {
    read = {};
    ASSERT_EQ(ReadFine(head, kKey, &read), 1u);
    EXPECT_EQ(std::memcmp(&read, &ramps, sizeof read), 0) << head;
  }
  EXPECT_EQ(session.miniport.Requests(), 0u);

  // The other output still has its own.
  ASSERT_EQ(ReadFine(1, 0x12345000, &read), 1u);
  for (uint32_t i = 0; i < 1024; ++i) ASSERT_EQ(read.entries[2][i], i << 6);

  // Of a pipe that nobody has set the miniport knows what it has.
  session.miniport.AlterReply(kRequestGetGammaRamp, [](host::Reply& reply) {
    GammaRamp256& own = reinterpret_cast<GetGammaReply*>(reply.bytes.data())->ramp;
    for (uint32_t i = 0; i < 256; ++i) {
      own.red[i] = 3 * i;
      own.green[i] = 30 * i;
      own.blue[i] = 200 * i;
    }
  });
  for (const uint32_t head : {0u, 0u, 1u}) {
    ASSERT_EQ(ReadFine(head, 0x12345020, &read), 1u);
    // Entry i of 256 lies at 1023 * i / 255, which is whole where i is a multiple of 85: 0, 85,
    // 170 and 255 fall on 0, 341, 682 and 1023.
    for (uint32_t i = 0; i < 256; i += 85) {  // where both have an entry
      EXPECT_EQ(read.entries[0][1023 * i / 255], 3 * i);
      EXPECT_EQ(read.entries[1][1023 * i / 255], 30 * i);
      EXPECT_EQ(read.entries[2][1023 * i / 255], 200 * i);
    }
  }
  session.miniport.AlterReply(kRequestGetGammaRamp, {});

  // What a program sets in 256 entries is what the panel finds.
  std::vector<uint32_t> fields = {kKey};
  // Two entries share a word, the earlier one in the low half, so 384 words hold 3 * 256 entries,
  // and entry n of a colour is 128 * n. Word 1 is 0x01800100: 256 for entry 2 and 384 for entry 3.
  // The halves don't carry into each other, as the largest word is 0x7F807F00.
  for (uint32_t i = 0; i < 384; ++i) fields.push_back(i % 128 * 0x01000100 + 0x00800000);
  ASSERT_EQ(session.Ask(kSetRamps, fields).result, 1u);
  const auto coarse = session.Ask(kAskRamps, {kKey}, 1);
  EXPECT_TRUE(std::equal(fields.begin() + 1, fields.end(), coarse.words.begin()));
  ASSERT_EQ(ReadFine(0, kKey, &read), 1u);
  // fields[0] is the key, so fields[128] is the last word of red. Its upper half is entry 255,
  // 0x7F80, which has to end the 1024 entries as well.
  EXPECT_EQ(read.entries[0][1023], fields[128] >> 16);

  session.miniport.RefuseRequest(1);
  EXPECT_EQ(LoadFine(0, kKey, ramps), kFailed);
  EXPECT_EQ(session.Panel().Ask(kAskRamps, {0xF0}).result, kFailed);  // no such pipe
  EXPECT_EQ(Escape(0, kEscapeUtilityLarge, {kAskFeature, 16, 16, 3}, &read, 16), 0u);
  // Whatever else concerns screens can be asked there, too.
  std::vector<uint32_t> screens(kServiceBytes / 4);
  EXPECT_EQ(Escape(0, kEscapeUtilityLarge, {kAskScreens, 12, kServiceBytes}, screens.data(), kServiceBytes), 1u);
  EXPECT_EQ(screens, session.Ask(kAskScreens).words);
  EXPECT_EQ(Escape(0, kEscapeUtilityLarge, {kSetFineRamps, 0, 0, kKey}, &read, 0), 0u);  // would be black
}

TEST_F(OutputRequests, ListModesInWhatRoomTheCallerHas) {
  const auto count = session.Ask(kAskModeListSize);
  EXPECT_EQ(count.result, 1u);
  EXPECT_EQ(count[1], 84u);
  // One word comes before the entries, so n modes need 4 + 84 * n bytes. A room of 87 bytes would
  // cut the first entry short.
  EXPECT_EQ(count[2], (count[0] - 1) * 84 + 88);
  for (uint32_t bytes : {0u, 4u, 87u}) EXPECT_EQ(session.Panel().Ask(kAskModeList, {}, bytes).result, kFailed) << bytes;
  for (uint32_t bytes : {88u, kFailed}) {
    const auto list = session.Panel().Ask(kAskModeList, {}, bytes);
    EXPECT_EQ(list.result, 1u);
    EXPECT_EQ(list[0], 1u);
    EXPECT_EQ(list[2], 1024u);
  }
  const auto size = session.Ask(kAskDesktopAndView);
  EXPECT_EQ(size.Part(0, 4), (std::vector<uint32_t>{1024, 768, 1024, 768}));
}

TEST_F(OutputRequests, SetColoursWithinTheirRange) {
  using Words = std::vector<uint32_t>;
  const auto slider = [&](uint32_t kind, uint32_t control) {
    const auto reply = session.Panel().Ask(kAskColour, {0, kind, control});
    return reply.result == 1 ? reply.Part(0, 6) : Words{reply.result};
  };
  EXPECT_EQ(slider(1, 2), (Words{0, 750, 750, 0, 3000, 30}));
  EXPECT_EQ(slider(3, 5), (Words{1, 100, 100, 50, 300, 5}));
  // Parentheses make six zero words, not one word of 6. A control that this kind lacks is answered
  // with zeros, while the unknown kind 6 fails.
  EXPECT_EQ(slider(2, 8), (Words(6)));
  EXPECT_EQ(slider(6, 1), (Words{kFailed}));

  struct Case { uint32_t kind, control; int32_t value; uint32_t result, isSet; };
  // Two refusals are told apart. A value that doesn't suit gives result 1 with word 0 at 0, like
  // -181 where -180 is taken; a control that can't be set fails outright. Negative values travel
  // as their bit pattern, -180 as 0xFFFFFF4C.
  for (const Case& test : {Case{2, 6, -181, 1, 0}, {2, 6, -180, 1, 1}, {2, 4, 5050, 1, 0}, {2, 4, 5100, 1, 1},
                           {2, 0, 1, kFailed, 0}, {2, 8, 1, kFailed, 0}, {0, 1, 1, kFailed, 0}, {5, 3, 1, kFailed, 0},
                           {5, 11, 1, kFailed, 0}, {5, 8, 77, 1, 1}}) {
    const auto reply = session.Panel().Ask(kSetColour, {0, test.kind, test.control, uint32_t(test.value)});
    EXPECT_EQ(reply.result, test.result) << test.kind << ", " << test.control << ", " << test.value;
    EXPECT_EQ(reply[0], test.isSet) << test.kind << ", " << test.control << ", " << test.value;
  }
  EXPECT_EQ(slider(2, 6)[1], static_cast<uint32_t>(-180));
  EXPECT_EQ(slider(2, 4)[1], 5100u);
  EXPECT_EQ(slider(3, 4)[1], 10000u);
  EXPECT_EQ(slider(5, 8)[1], 77u);
}

// A panel cuts the desktop where it is told: each piece is what that output shows.
TEST_F(OutputRequests, SayWhereEachOutputShowsTheDesktop) {
  using Words = std::vector<uint32_t>;
  enum : uint32_t { kFilms = 1, kPlaced = 2, kDetected = 8 };
  for (uint32_t output : {0u, 1u}) {
    const auto state = session.Ask(kAskOutputState, {output});
    EXPECT_EQ(state.result, 1u);
    EXPECT_EQ(state.Part(0, 11), (Words{1, 1, 1, 0, 0, 1024, 768, 0, 0, 1024, 768})) << output;
    EXPECT_EQ(state[11] & (kFilms | kPlaced | kDetected), kFilms | kPlaced | kDetected);
    const auto place = session.Ask(kAskOutputPlace, {output});
    EXPECT_EQ(place.Part(0, 3), (Words{1, 1024, 768}));
    const auto usable = session.Ask(kAskOutputs, {}, output);
    EXPECT_EQ(usable.Part(0, 3), (Words{1, output, 0}));
    EXPECT_EQ(session.Ask(kAskOutput, {output})[0], 1u);
  }
  // Numbers beyond the outputs are valid questions: the result is 1 and the answer is zeros, so a
  // caller can tell absence from failure.
  for (uint32_t code : {kAskOutputClock, kAskOutput, kAskOutputState, kAskOutputPlace}) {
    for (uint32_t output : {4u, kFailed}) {
      const auto reply = session.Ask(code, {output});
      EXPECT_EQ(reply.result, 1u);
      EXPECT_EQ(reply.words, Words(reply.words.size())) << code;
    }
  }
}

TEST_F(OutputRequests, ListScreensWhoseKeysLoadTheirRamps) {
  const auto count = session.Ask(kAskScreenCount);
  EXPECT_EQ(count[0], 2u);
  EXPECT_EQ(count[1], 192u);
  EXPECT_EQ(count[2], 4u + 2 * 192);
  // The count covers the screens that find room: 191 bytes are one short of an entry and give 0,
  // and a room larger than the list still gives 2.
  for (auto [bytes, screens] : {std::pair<uint32_t, uint32_t>{0, 0}, {191, 0}, {192, 1}, {388, 2}, {kFailed, 2}})
    EXPECT_EQ(session.Panel().Ask(kAskScreens, {}, bytes)[0], screens) << bytes;

  const auto list = session.Ask(kAskScreens);
  FineRamps ramps = {}, read;
  for (uint32_t i = 0; i < 2; ++i) {
    const uint32_t* screen = &list.words[1 + i * 48];
    EXPECT_EQ(screen[1] & 0xFF, i * 0x11);
    EXPECT_EQ(screen[2] & 0xFF, i ? 128u + 32 + 16 + 8 + 1 : 128u + 32 + 16 + 4 + 1);
    EXPECT_EQ(screen[5], 1024u);
    EXPECT_EQ(screen[10], 768u);
    EXPECT_EQ(screen[13], i);
    ramps.entries[0][1000] = static_cast<uint16_t>(700 + i);
    ASSERT_EQ(LoadFine(0, screen[1], ramps), 1u);
  }
  for (uint32_t i = 0; i < 2; ++i) {
    // Word 2 + 48 * i of the list is word 1 of screen i, its key. Both ramps were loaded through
    // head 0; reading those of screen 0 through head 1 shows that the key decides, not the head.
    ASSERT_EQ(ReadFine(1 - i, list[2 + i * 48], &read), 1u);
    EXPECT_EQ(read.entries[0][1000], 700 + i);
  }
}

TEST_F(OutputRequests, SetTheTimingAndThePropertiesOfAnOutput) {
  using Words = std::vector<uint32_t>;
  const auto timing = [&](uint32_t head) {
    const auto reply = session.Ask(kAskPreferredTiming, {}, head);
    return Words{reply[0], reply[1], reply[4]};
  };
  EXPECT_EQ(timing(1), (Words{1920, 1200, 60}));
  EXPECT_EQ(session.Ask(kSetPreferredTiming, {800, 600, 75}, 1)[0], 1u);
  EXPECT_EQ(timing(1), (Words{800, 600, 75}));
  EXPECT_EQ(timing(0), (Words{1920, 1200, 60}));
  const auto change = session.Ask(kAskChange, {}, 1);
  EXPECT_EQ(change.Part(2, 2), (Words{800, 600}));
  EXPECT_EQ(session.Ask(kAskChange, {}, 1)[2], 0u);
  session.miniport.ForgetRequests();
  EXPECT_EQ(session.Ask(kSetPreferredTiming, {800, 600, 75}, 1)[0], 1u);
  EXPECT_EQ(session.miniport.Requests(kRequestPreferredTiming), 0u);

  // One whose mode is refused isn't kept.
  uint32_t refused = 0;
  // Round k has request k refused, until a round ends without reaching it. Wherever the refusal
  // strikes, the timing must be the new one if the answer says so and the old one otherwise.
  for (uint32_t k = 1;; ++k) {
    SCOPED_TRACE(k);
    // The timing asked for has to differ from the present one: setting the same again would skip
    // the request for it and leave that refusal untested.
    const Words before = timing(1), other = before[0] == 800 ? Words{1024, 768, 60} : Words{800, 600, 75};
    session.miniport.RefuseRequest(k);
    const bool isDone = session.Panel(1).Ask(kSetPreferredTiming, other)[0], isOver = !session.miniport.HasRefused();
    session.miniport.RefuseRequest(0);
    if (isOver) break;
    refused += !isDone;
    EXPECT_EQ(timing(1), isDone ? other : before);
  }
  EXPECT_GT(refused, 0u);

  uint32_t listed = 0;
  for (Words last; session.Ask(kAskListedTiming, {listed})[0]; ++listed) {
    const auto reply = session.Ask(kAskListedTiming, {listed});
    const Words mode = reply.Part(1, 3);
    EXPECT_NE(mode, last);
    last = mode;
  }
  EXPECT_EQ(listed, host::PlainProfile().miniport.modes.size());  // sizes with several rates, too

  // Both sets have words for kinds 4 and 32, and each its own.
  for (uint32_t kind : {1u, 2u, 4u, 8u, 16u, 32u, 64u}) {
    // Setting repeats the value even where it isn't kept: kind 64 of the first set answers 164
    // here and 0 when asked. Both sets are written before either is read, so a shared word would
    // show the wrong hundreds.
    EXPECT_EQ(session.Ask(kSetProperty, {kind, 100 + kind})[0], 100 + kind);
    EXPECT_EQ(session.Ask(kSetSecondProperty, {kind, 200 + kind})[0], 200 + kind);
  }
  for (uint32_t kind : {1u, 2u, 4u, 8u, 16u, 32u, 64u}) {
    EXPECT_EQ(session.Ask(kAskProperty, {kind})[0], kind == 64 ? 0 : 100 + kind);
    EXPECT_EQ(session.Ask(kAskSecondProperty, {kind})[0], kind == 64 || kind == 32 || kind == 4 ? 200 + kind : 0);
  }
  EXPECT_EQ(session.Ask(kAskConnector)[0], 1u);
  EXPECT_EQ(session.Panel().Ask(0x60000013).result, 0u);
}

// One way of it is the first head's alone. A new start changes nothing.
TEST_F(OutputRequests, SpanBothHeads) {
  // A failed ASSERT leaves just the lambda, not the test, so its callers wrap it in
  // ASSERT_NO_FATAL_FAILURE.
  const auto startAnew = [&] {
    session.Unload();
    ASSERT_TRUE(session.Load());
    for (const uint32_t head : {0, 1}) ASSERT_TRUE(session.EnableHead(head) && session.heads[head]->EnableSurface());
  };
  for (const uint32_t isOn : {1, 0}) {
    ASSERT_EQ(session.Ask(kSetFeature, {kFeatureDesktop2, isOn, 0})[0], 1u);
    ASSERT_NO_FATAL_FAILURE(startAnew());
    EXPECT_EQ(session.Ask(kAskFeature, {kFeatureDesktop2})[0], isOn);
  }
  // states is indexed by the head that is asked, then by the feature, with kFeatureSpanning at 0
  // and kFeatureSpanning1 at 1. The cases build on one another: the second replaces what the first
  // has set, and the third brings it back for both heads.
  struct Case { uint32_t feature, asked, states[2][2]; };
  for (const Case& c : {Case{kFeatureSpanning, 1, {{2, 0}, {2, 0}}},
                        {kFeatureSpanning1, 0, {{0, 2}, {0, 0}}},
                        {kFeatureSpanning, 0, {{2, 0}, {2, 0}}}}) {
    ASSERT_EQ(session.Ask(kSetFeature, {c.feature, 2, 0}, c.asked)[0], 1u);
    constexpr uint32_t kNoRotation = 1, kNoModeSet = 16;
    const auto turned = session.Ask(kSetFeatureParameters, {kFeatureRotation, 0, 1, 0, kNoRotation}, c.asked);
    EXPECT_EQ(turned[1], kNoModeSet);
    for (const bool isNew : {false, true}) {
      SCOPED_TRACE(testing::Message() << "feature " << c.feature << " by head " << c.asked << ", new " << isNew);
      if (isNew) {
        ASSERT_NO_FATAL_FAILURE(startAnew());
      }
      for (const uint32_t head : {0, 1})
        for (const uint32_t i : {0, 1})
          EXPECT_EQ(session.Ask(kAskFeature, {i ? kFeatureSpanning1 : kFeatureSpanning}, head)[0], c.states[head][i])
              << head;
    }
  }
}

// Whatever the miniport refuses: all is stored or nothing, and the answer says which.
TEST_F(OutputRequests, ChangeOrdersAndBordersAsAWhole) {
  using Words = std::vector<uint32_t>;
  struct Case { uint32_t code; Words fields, parameters; };
  for (const Case& c : {Case{kSetOutputOrder, {0, 1, 0, kFailed, kFailed}, {kParameterOutputOrder}},
                        {kSetFeatureParameters,
                         {kFeatureBorders, 0, 2, 0, 0, 0, 0, 8, 16, 1000, 736, 0},
                         {kParameterBorderLeft, kParameterBorderTop, kParameterBorderRight, kParameterBorderBottom}}}) {
    SCOPED_TRACE(c.code);
    const auto stored = [&] {
      Words values;
      for (const uint32_t id : c.parameters) values.push_back(session.miniport.Parameter(id));
      return values;
    };
    const Words before = stored();
    ASSERT_NE(session.Ask(c.code, c.fields)[0], 0u);
    const Words after = stored();
    // If the two were alike, the loop below could not tell a stored change from a dropped one.
    ASSERT_NE(after, before);
    // Old values are put back before request k is refused, and the answer then picks which of the
    // two sets must be found. With four borders, two new values beside two old ones would match
    // neither. The round that doesn't reach its refusal is the last.
    for (uint32_t k = 1, wasRefused = true; wasRefused; ++k) {
      for (uint32_t i = 0; i < before.size(); ++i) session.miniport.SetParameter(c.parameters[i], before[i]);
      session.miniport.RefuseRequest(k);
      const auto reply = session.Panel().Ask(c.code, c.fields);
      wasRefused = session.miniport.HasRefused();
      session.miniport.RefuseRequest(0);
      EXPECT_EQ(stored(), reply.result == 1 && reply[0] ? after : before) << k;
    }
  }
}

TEST_F(OutputRequests, SayWhatKindOfOutputThereIs) {
  constexpr uint32_t kUsable = 1;
  enum : uint32_t {
    kMonitor = 0,
    kTelevision = 12,
    kOther = 16,
    kBroken = 24,
    kPanel = 28,
    kGone = 36
  };  // bytes of the answer
  uint32_t marked = 0;
  // One byte is set at a time, so type and flag follow from that byte alone. marked is captured by
  // reference, and a new value takes effect with the next question.
  session.miniport.AlterReply(kRequestHeadInfo, [&](host::Reply& reply) {
    std::fill(reply.bytes.begin(), reply.bytes.end(), 0);
    reply.bytes[marked] = 1;
  });
  for (auto [mark, type, usable] : std::vector<std::array<uint32_t, 3>>{
           {kMonitor, 2, 1}, {kTelevision, 3, 0}, {kOther, 5, 1}, {kBroken, 1, 0}, {kPanel, 4, 0}, {kGone, 1, 0}}) {
    marked = mark;
    const auto reply = session.Ask(kAskOutput, {1});
    EXPECT_EQ(reply[1], type) << mark;
    EXPECT_EQ(reply[2] & kUsable, usable) << mark;
  }
  session.miniport.SetParameter(kParameterType4Allowed, 1);
  marked = kPanel;
  EXPECT_EQ(session.Ask(kAskOutput, {1})[2] & kUsable, 1u);
}

// Each head's own, and none while a desktop spans several outputs.
TEST_F(OutputRequests, MarkTheOutputThatTheUserHasChosen) {
  constexpr uint32_t kSelected = OutputDescription::kSelected, kNone = 4;
  const auto marked = [&](uint32_t head) {
    uint32_t outputs = 0;
    for (uint32_t output = 0; output < 4; ++output)
      if (session.Ask(kAskOutput, {output}, head)[2] & kSelected) outputs |= 1u << output;
    return outputs;
  };
  for (const uint32_t chosen : {0u, 1u, kNone}) {
    for (const uint32_t head : {0, 1}) {
      ConfigBlock& config = session.miniport.Shared().headRecords[head].config;
      config.hasSelectedOutput = chosen != kNone;
      // The exclusive or gives the heads different outputs: for 1, head 0 has output 1 and head 1
      // has output 0. Without a choice the number is 0, a valid output, and hasSelectedOutput
      // alone makes the difference.
      config.selectedOutput = chosen == kNone ? 0 : chosen ^ head;
    }
    for (const uint32_t head : {0, 1}) EXPECT_EQ(marked(head), chosen == kNone ? 0 : 1u << (chosen ^ head)) << chosen;
  }
  session.miniport.Shared().headRecords[0].config.hasSelectedOutput = 1;
  ASSERT_EQ(marked(0), 1u);
  ASSERT_EQ(session.Ask(kSetFeature, {kFeatureSpanning, 1, 0})[0], 1u);
  EXPECT_EQ(marked(0), 0u);
}

// The miniport keeps a block of values for each end of a slider.
TEST_F(OutputRequests, ReadTheRangesOfProperties) {
  using Words = std::vector<uint32_t>;
  session.miniport.AlterReply(kRequestGetOutputBlock, [](host::Reply& reply) {
    const uint32_t key = *static_cast<const uint32_t*>(reply.input);
    // Each value tells where it comes from: the hundreds are the word, the units the block.
    for (uint32_t i = 0; i < 12; ++i) reinterpret_cast<uint32_t*>(reply.bytes.data())[i] = 100 * i + key;
  });
  const auto property = session.Ask(kAskPropertyRange, {16}), control = session.Ask(kAskColour, {0, 5, 8});
  // 304 is word 3 of block 4. The property takes word 3 from blocks 4, 2, 1 and 3, the control
  // word 7 from blocks 5, 4, 1, 2 and 3.
  EXPECT_EQ(property.Part(1, 4), (Words{304, 302, 301, 303}));
  EXPECT_EQ(control.Part(1, 5), (Words{705, 704, 701, 702, 703}));
  uint32_t key = 0;
  session.miniport.AlterReply(kRequestSetOutputBlock,
                              [&](host::Reply& reply) { key = *static_cast<const uint32_t*>(reply.input); });
  for (auto [kind, expected] : {std::pair{1u, 5u}, {2u, 7u}, {4u, 8u}}) {
    session.Ask(kResetProperties, {kind});
    EXPECT_EQ(key, expected);
  }
}

TEST_F(OutputRequests, KeepTheNamesOfEachHeadsMonitor) {
  for (uint32_t head : {0, 1})
    EXPECT_EQ(session.Ask(kSetMonitorNames, std::vector<uint32_t>(32, 50 + head), head)[0], 1u);
  for (uint32_t head : {0, 1}) EXPECT_EQ(session.Ask(kAskMonitorNames, {}, head)[1], 50 + head);
}

// Greys of 8 bits have a palette that ramps would spoil.
TEST_F(OutputRequests, LeaveGreyPalettesAlone) {
  session.miniport.SetParameter(kParameterHasGreyPalette, 1);
  session.DisableHead(0);
  ASSERT_TRUE(session.EnableHead(0, host::Mode(1024, 768, 8)) && session.heads[0]->EnableSurface());
  session.miniport.ForgetRequests();
  for (uint32_t head : {0, 1}) {
    // Ramps are loaded through the head that they don't belong to. Those for head 0 report success
    // without a request and those for head 1 send one, so the running count is 0 and then 1, the
    // same as head.
    EXPECT_EQ(LoadFine(1 - head, head * 0x11, {}), 1u);
    EXPECT_EQ(session.miniport.Requests(kRequestSetGammaRamp), head);
  }
}

// The same part of the desktop, in the coordinates of a picture that goes out turned.
TEST(TurnedOutputs, SayWhatAZoomShows) {
  // Zoomed twice at (16, 30), a picture of 160 by 100 shows {16, 30, 96, 80}. One quarter turn
  // measures the vertical edges from the bottom, 100 - 80 = 20 and 100 - 30 = 70, and makes them
  // the horizontal ones. Two turns measure both from the far side, 160 - 96 = 64 and 100 - 80 =
  // 20. Three give {30, 64, 80, 144}.
  struct Case { uint32_t quarterTurns; RECTL shown; };
  for (const Case& test :
       {Case{0, {16, 30, 96, 80}}, {1, {20, 16, 70, 96}}, {2, {64, 20, 144, 70}}, {3, {30, 64, 80, 144}}}) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{160, 100, 60}};
    if (test.quarterTurns) profile.miniport.shown = {kSurfaceTurned, test.quarterTurns};
    // Modes and turn belong to the profile that a session is built from, so each case needs a
    // session of its own.
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(160, 100, 32)) && session.heads[0]->EnableSurface());
    session.Ask(kSetZoom, {2});
    session.Ask(kSetView, {16, 30});
    const RECTL shown = session.Ask(kAskOutputState, {0}).As<OutputState>().shown;
    EXPECT_EQ(std::memcmp(&shown, &test.shown, sizeof shown), 0) << test.quarterTurns;
    const POINTL view = session.Ask(kAskScreens).As<ScreenList>().screens[0].range;
    // A POINTL has 8 bytes, so this compares the left and top edges.
    EXPECT_EQ(std::memcmp(&view, &test.shown, sizeof view), 0) << test.quarterTurns;
  }
}
