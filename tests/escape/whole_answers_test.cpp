// Whole answers to utilities, and whole questions that the miniport gets for them. All numbers differ, so that none can
// stand in another one's place.
#include <algorithm>
#include <cstring>
#include <functional>
#include <set>
#include <source_location>
#include <sstream>
#include <string>
#include <vector>

#include "driver/display/head_queries.h"
#include "tests/session/session.h"

namespace {

using Words = std::vector<uint32_t>;
// Both sizes count 32-bit words, since requests and replies are compared here as lists of words. A
// request that starts with a ConfigBlock has its own fields from word kBehindConfig on. Where a
// ModeRecord leads those fields, the next ones follow kModeWords later.
constexpr uint32_t kModeWords = sizeof(ModeRecord) / 4, kBehindConfig = sizeof(ConfigBlock) / 4;

// Without the zeros at the end.
Words Trimmed(Words words) {
  while (!words.empty() && !words.back()) words.pop_back();
  // Zeros between other words stay, so {5, 0, 7, 0} becomes {5, 0, 7}. An answer of zeros alone
  // becomes empty, so a comparison with {} accepts both no words and nothing but zeros. Expected
  // lists whose last word may be zero have to go through here too.
  return words;
}
// The left list comes by value and grows as a copy, so the operands stay as they were and a shared
// list such as `timing` can be used in many sums.
Words operator+(Words first, const Words& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}
// From(101, 3) is {101, 102, 103}. Runs of neighbouring numbers make a word that is dropped,
// doubled or moved show up in a comparison.
Words From(uint32_t first, uint32_t count) {
  Words words(count);
  for (uint32_t i = 0; i < count; ++i) words[i] = first + i;
  return words;
}

// A function, as macros take words in braces apart.
void Compare(const Words& actual, const Words& expected,
             const std::source_location& place = std::source_location::current()) {
  // The default argument is evaluated where Compare is called, so the message names the line of
  // the test and not this one. In a loop that line is the same for each round, which is why longer
  // tables set a SCOPED_TRACE as well. A mismatch doesn't end the test.
  EXPECT_EQ(actual, expected) << "line " << place.line();
}

// A session with two heads that differ in width, height and rate, so that an answer about the
// wrong head can't pass. Each test gets a fresh one from the test framework. Tests change what the
// simulated miniport says or shares, ask as a utility would, and compare the answer and, through
// `heard`, the question that reached the miniport.
class WholeAnswers : public testing::Test {
 protected:
  WholeAnswers() : session(Profile()) {}
  // Static, because the constructor calls it to build `session`, before the members of the fixture
  // exist.
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile(2);
    // Width, height and rate. 160 by 96 comes with two rates and 128 by 100 with one, which
    // HandOnTimings needs: a second rate exists for the first head's size and not for the other's.
    profile.miniport.modes = {{160, 96, 60}, {128, 100, 75}, {160, 96, 85}};
    return profile;
  }
  void SetUp() override {
    host::RefuseAllocation(1);  // without its pools the driver asks for the smallest object, and has to give it back
    ASSERT_TRUE(session.Load());
    // The numbers are width, height, bits and, for the second head, the rate. A surface is enabled
    // only after its head. If one of these assertions fails, the framework skips the test's body
    // but still runs TearDown.
    ASSERT_TRUE(session.EnableHead(0, host::Mode(160, 96, 32)) && session.heads[0]->EnableSurface());
    ASSERT_TRUE(session.EnableHead(1, host::Mode(128, 100, 32, 75)) && session.heads[1]->EnableSurface());
  }
  void TearDown() override {
    // The driver has to be unloaded before the check, since what it still holds while it runs
    // isn't left behind. The check runs after each test of the fixture, so a path that forgets to
    // release something fails even if its answers are right.
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  // Zeros at the end are gone from the result, so a test that cares about them, or about the exact
  // length, asks the session itself and takes a Part. Indexing the result needs a word that isn't
  // trimmed away.
  Words Answer(uint32_t code, const Words& fields = {}, uint32_t head = 0) {
    return Trimmed(session.Ask(code, fields, head).words);
  }
  template <class Record>
  void Say(uint32_t request, std::function<void(Record&)> change) {
    // The change is made in the reply's own bytes, and fields that it doesn't touch stay as they
    // are. Record can't be deduced from a lambda, so callers name it. A later alteration of the
    // same request takes the place of the earlier one, and an empty function removes it.
    session.miniport.AlterReply(request,
                                [change](host::Reply& reply) { change(*reinterpret_cast<Record*>(&reply.bytes[0])); });
  }
  // Each word of the answer is another one.
  void SayNumbers(uint32_t request, uint32_t first) {
    // The list is as long as the reply itself, so the numbers reach to its end. The copy takes as
    // many bytes as the reply has, which requires a size that is a multiple of four.
    session.miniport.AlterReply(request, [first](host::Reply& reply) {
      const Words words = From(first, reply.bytes.size() / 4);
      std::memcpy(&reply.bytes[0], words.data(), reply.bytes.size());
    });
  }
  // The words from `first` on of what the miniport is asked. A configuration before them has to be the head's own.
  void Hear(uint32_t request, uint32_t first, uint32_t count, std::function<void(host::Reply&)> answer = {}) {
    // The captures are copies, since the function is called long after Hear has returned; `this`
    // is there for `heard`. Several requests may be listened to at once, but they share one list,
    // and the last question overwrites it. If no question comes, the list keeps its old words.
    session.miniport.AlterReply(request, [=, this](host::Reply& reply) {
      const auto* words = static_cast<const uint32_t*>(reply.input);
      // Checked only where the wanted words begin right behind a ConfigBlock. Requests heard from
      // word 0 have no configuration in front, and their first word is a plain field.
      EXPECT_TRUE(first != kBehindConfig || words[0] == kModePlain);
      // The length of the question isn't checked here, so `first + count` must not go beyond what
      // the request really has.
      heard.assign(words + first, words + first + count);
      if (answer) answer(reply);
    });
  }

  Session session;
  Words heard;
};

}  // namespace

// The fields are written straight into the memory that the driver shares with the miniport, and
// the next question already shows them. Nothing has to be loaded again between two rounds.
TEST_F(WholeAnswers, DescribeTheBoard) {
  MiniportShared& shared = session.miniport.Shared();
  std::memset(shared.boardText1, 0x11, sizeof shared.boardText1);
  std::memset(shared.boardText2, 0x22, sizeof shared.boardText2);
  // The first word is answered with its halves exchanged, 0x12345678 as 0x56781234. The fourth is
  // split at its low twelve bits: 0xABCDE123 gives 0xABCDE000 and 0x123.
  const uint32_t identity[] = {0x12345678, 42, 43, 0xABCDE123, 0x102};
  std::memcpy(shared.boardIdentity, identity, sizeof identity);
  // These values have something in the upper half on purpose. One answer hands on 0x50052 whole
  // and the other gives 0x52; 0x620063 comes apart into 0x62 and 0x63, and the board code 0x10073
  // is told as 0x73.
  shared.boardWords[0] = 0x50051;
  shared.boardWords[1] = 0x50052;
  shared.boardModeWords[0] = 61;
  shared.boardModeWords[2] = 0x620063;
  shared.adapterGroupHigh = 71;
  shared.adapterGroupMiddle = 72;
  shared.boardCode = 0x10073;
  session.miniport.SetParameter(kParameterBoardWord, 74);
  const Words text1(8, 0x11111111), text2(8, 0x22222222);
  constexpr uint8_t kMemoryKinds[] = {0, 0, 0, 2, 1, 2, 2, 2};
  for (uint32_t i = 0; i < 8; ++i) {
    // The top three bits choose the kind of memory, and the low five are all set so that they
    // would spoil the result if they were used. For i = 4 the byte is 159 and the kind 1; for i =
    // 3 it is 127 and the kind 2.
    shared.boardBytes[0] = static_cast<uint8_t>(i << 5 | 31);
    const uint32_t kind = kMemoryKinds[i];
    Compare(Answer(kAskBoard), Words({0x56781234, 42, 43, 0x50052}) + text2 +
                                     Words{0x50051, 0, 0, 61, 0, 71, 72, kind, 74, 0x73});
    Compare(Answer(kAskBoardDescription), text1 + Words{0x56781234, 42, 43, 0x52} + text2 +
                                                Words{0x50051, 71, 72, kind, 0x73, 0x62, 0x63});
  }
  Compare(Answer(kAskBoardVersion), Words({0xABCDE000, 8, 0x123}) + text1);
  shared.boardIdentity[4] = 0x100;
  // The second word of the answer depends on two parts of this field: 0x102 gave 8 above, 0x100
  // gives 4, and 2 without the upper part gives 0.
  EXPECT_EQ(Answer(kAskBoardVersion)[1], 4u);
  shared.boardIdentity[4] = 2;
  EXPECT_EQ(Answer(kAskBoardVersion)[1], 0u);

  // The index is the value of boardModeWords[1]. 8, 12 and 13 share one type, and 14 has none; its
  // answer ends after the size of the memory, so the expected list is trimmed as well.
  constexpr uint32_t kMemoryTypes[] = {1, 16, 32, 4, 8, 2, 64, 128, 256, 512, 1024, 2048, 256, 256, 0};
  for (uint32_t i = 0; i < std::size(kMemoryTypes); ++i) {
    shared.boardModeWords[1] = i;
    EXPECT_EQ(Answer(kAskMemory),
              Trimmed({shared.localMemorySize + shared.secondMemorySize, 0, kMemoryTypes[i]})) << i;
  }
  // Naming the type of the first element is enough, as the list takes its element type from there.
  // The two bytes matter as a pair: 1 beside 1 gives state 0, while 1 beside 2 gives 3.
  for (auto [first, second, state] : {std::array<uint8_t, 3>{0, 1, 1}, {1, 1, 0}, {1, 2, 3}, {2, 3, 0}}) {
    shared.boardBytes[1] = first;
    shared.boardBytes[2] = second;
    EXPECT_EQ(session.Ask(kAskBoardState)[0], state);
  }
  for (auto [code, connector] : {std::array<uint8_t, 2>{6, 1}, {7, 2}, {8, 4}, {9, 1}}) {
    shared.boardBytes[3] = code;
    EXPECT_EQ(session.Ask(kAskConnector)[0], connector);
  }

  // The bits of two words tell what the board has, by pairs.
  shared.headOptions = 2;
  // One bit is set at a time, and the answer must hold just what the table has for it. Odd bits
  // and 20 go into the first word and even ones into the second, as 9 and 10 both give 16. Bits
  // that aren't in the table, such as 0 or 31, must give nothing.
  for (uint32_t bit = 0; bit < 32; ++bit) {
    struct { uint32_t bit, first, second; } const kKnown[] = {
        {7, 1, 0}, {5, 8, 0}, {9, 16, 0}, {11, 32, 0}, {13, 64, 0}, {15, 128, 0}, {20, 256, 0},
        {8, 0, 1}, {6, 0, 8}, {10, 0, 16}, {12, 0, 32}, {14, 0, 64}, {16, 0, 128}};
    shared.boardFeatureWords[0] = 1u << bit;
    Words expected;
    for (const auto& known : kKnown)
      if (known.bit == bit) expected = Trimmed({known.first, known.second});
    EXPECT_EQ(Answer(kAskCapabilities), expected) << bit;
  }
  shared.boardFeatureWords[0] = 1u << 20;
  // 0xFD has each bit of the byte but the one with value 2, which was set during the loop. Without
  // it, bit 20 of the feature word counts for nothing.
  shared.headOptions = 0xFD;
  EXPECT_EQ(Answer(kAskCapabilities), Words());
}

// Output 0 and output 1 get different numbers, and most questions are repeated through another
// head, so that the test also tells whether the driver goes by the head that is asked or by an
// output in the fields.
TEST_F(WholeAnswers, DescribeTheOutputs) {
  MiniportShared& shared = session.miniport.Shared();
  for (uint32_t output : {0, 1}) {
    OutputTiming& timing = shared.outputTimings[output];
    // Kinds 0x8002 and 0x8003 are both answered as 0x8001, whereas 0x8004, which is set after the
    // loop, is told as it is.
    timing.kind = 0x8002 + output;
    timing.timing = 10 + output;
    // The driver divides by 1000 and drops the rest: 20999 is answered as 20, where rounding would
    // give 21. The fifth clock is missing from the answer for the head and has a question of its
    // own.
    for (uint32_t i = 0; i < 6; ++i) timing.clocks[i] = 1000 * (20 + 10 * output + i) + 999;
    EXPECT_EQ(Answer(kAskHeadClocks, {}, output),
              (Words{0x8001, 10 + output, 20 + 10 * output, 21 + 10 * output, 22 + 10 * output, 23 + 10 * output,
                     25 + 10 * output}));
    // The question goes through the other head, so only a driver that follows the output in the
    // fields finds the right clock.
    EXPECT_EQ(Answer(kAskOutputClock, {output}, 1 - output), Words{24 + 10 * output});
  }
  shared.outputTimings[1].kind = 0x8004;
  EXPECT_EQ(Answer(kAskHeadClocks, {}, 1)[0], 0x8004u);

  OutputInformation information = {};
  uint32_t asked = 0;
  // `information` is captured by reference, so an assignment further down changes what the
  // miniport says from the next question on. `asked` keeps the first word of the question, which
  // is the number of the output.
  session.miniport.AlterReply(kRequestHeadInfo, [&](host::Reply& reply) {
    asked = *static_cast<const uint32_t*>(reply.input);
    information.isValid = 1;
    std::memcpy(&reply.bytes[0], &information, sizeof information);
  });
  enum : uint32_t { kMonitorData = 1, kSize = 2, kAlways = 16, kSeveralKinds = 256 };
  // With no data about the monitor, the largest size is told as 4096 by 4096, and the preferred
  // timing falls back to 2048 by 1536 at 60.
  EXPECT_EQ(Answer(kAskHead, {}, 1), (Words{kAlways, 0, 0, 0, 0, 0, 0, 4096, 4096}));
  EXPECT_EQ(asked, 1u);
  EXPECT_EQ(Answer(kAskPreferredTiming, {}, 1), (Words{2048, 1536, 0, 0, 60}));
  information.word872 = 31;
  const Words first = From(41, 7), second = From(51, 4);
  std::memcpy(information.timing1, first.data(), sizeof information.timing1);
  information.outputType = 61;
  information.word108 = 62;
  information.usesWideFormat = 63;
  // The seven words of timing1 come in another order, 41, 42, 44, 45, 46, 43, 47, with 61 between
  // them. 62 and 63 don't appear yet; they show once the output is of type 3 and timing2 is used.
  EXPECT_EQ(Answer(kAskPreferredTiming), (Words{41, 42, 0, 0, 44, 61, 45, 46, 43, 47}));
  EXPECT_EQ(asked, 0u);
  information.hasMonitorData = information.hasSize = 1;
  EXPECT_EQ(Answer(kAskHead), (Words{kAlways | kMonitorData | kSize, 45, 46, 43, 44, 47, 0, 4096, 4096, 31}));
  std::memcpy(information.timing2, second.data(), sizeof information.timing2);
  // Type 3 adds the flag for several kinds and replaces the largest size of 4096 by the first two
  // words of timing2, 51 and 52. The other words of the head's answer stay as they were.
  information.isType3 = 1;
  EXPECT_EQ(Answer(kAskHead),
            (Words{kAlways | kMonitorData | kSize | kSeveralKinds, 45, 46, 43, 44, 47, 0, 51, 52, 31}));
  EXPECT_EQ(Answer(kAskPreferredTiming), (Words{51, 52, 1, 0, 54, 61, 63, 62, 53}));
  // A preferred size goes before both timings. The answer then has the size, the rate and the type
  // of the output, and the words that followed from timing2 are zero.
  information.preferredWidth = 71;
  information.preferredHeight = 72;
  information.preferredRefresh = 73;
  EXPECT_EQ(Answer(kAskPreferredTiming), (Words{71, 72, 1, 0, 73, 61}));
  information.isType3 = 0;
  // Each of the three marks has to set the flag alone. So type 3, which sets it as well, is taken
  // back first, and each mark is cleared before the next one is tried.
  for (uint32_t OutputInformation::*mark :
       {&OutputInformation::isUnusable, &OutputInformation::word32, &OutputInformation::isType4}) {
    EXPECT_EQ(Answer(kAskHead)[0] & kSeveralKinds, 0u);
    information.*mark = 1;
    EXPECT_EQ(Answer(kAskHead)[0] & kSeveralKinds, kSeveralKinds);
    information.*mark = 0;
  }
  information.word880 = 81;
  EXPECT_EQ(Answer(kAskInformationWord), Words{81});
  // The question went through head 0 and yet reached output 1, unlike those above, where the
  // output was that of the head.
  EXPECT_EQ(asked, 1u);

  // What else the board says goes into the same word.
  const auto flags = [&] { return Answer(kAskHeadCapabilities)[3]; };
  // Bit 0 is there in all of these. 0x1000 goes away once the output is marked unusable, and since
  // the mark stays, the following values show one further bit each: 0x80, 0x400, 0x4000 and
  // 0x8000.
  EXPECT_EQ(flags(), 0x1001u);
  information.isUnusable = 1;
  EXPECT_EQ(flags(), 1u);
  shared.boardFeatureWords[1] = 1 << 17;
  EXPECT_EQ(flags(), 0x81u);
  shared.boardFeatureWords[1] = 0;
  shared.boardFeatureWords[2] = 1 << 17;
  EXPECT_EQ(flags(), 0x401u);
  shared.boardFeatureWords[2] = 0;
  Say<AdapterStatus>(kRequestQueryInfo, [](AdapterStatus& status) { status.words48[6] = 1; });
  EXPECT_EQ(flags(), 0x4001u);
  // This replaces the alteration before it, so words48[6] is back to its usual value and 0x4000 is
  // gone from the word.
  Say<AdapterStatus>(kRequestQueryInfo, [](AdapterStatus& status) { status.words88[2] = 1; });
  EXPECT_EQ(flags(), 0x8001u);
}

// The two heads run through the same questions one after the other. In `heard` the mode is
// expected as {1, width, height, bits} at the beginning and the sixteen timing words behind the
// whole ModeRecord, followed by one to three words that depend on the request.
TEST_F(WholeAnswers, HandOnTimings) {
  const Words timing = From(101, 16);
  const auto pass = [&](uint32_t code, const Words& fields, uint32_t head = 1) { return Answer(code, fields, head); };
  const auto answerCheck = [](host::Reply& reply) { *reinterpret_cast<CheckTimingReply*>(&reply.bytes[0]) = {77, 88}; };
  const auto answerTiming = [](host::Reply& reply) {
    const Words words = From(201, 16) + Words{1};
    std::memcpy(&reply.bytes[0], words.data(), words.size() * 4);
  };
  for (uint32_t head : {0, 1}) {
    const Words shown = head ? Words{1, 128, 100, 32} : Words{1, 160, 96, 32};
    Hear(kRequestCustomTimingCheck, kBehindConfig, kModeWords + 17, answerCheck);
    // Four zeros for the mode mean the one that the head shows. This code answers the first word
    // of the reply, 77, and the next one, kTrySizeTiming, answers the second, 88.
    Compare(pass(kTryTiming, Words(4) + timing, head), Words{77});
    Compare(Words(heard.begin(), heard.begin() + 4), shown);
    Compare(Words(heard.begin() + kModeWords, heard.end()), timing + Words{head});
    Compare(pass(kTrySizeTiming, Words{11, 12, 0, 0} + timing, head), Words{88});
    // Width and height come from the utility, but its zero for the bits is filled with the head's
    // own 32. With 16 bits given, as for the adjusted timing below, 16 is passed on.
    Compare(Words(heard.begin(), heard.begin() + 4), (Words{1, 11, 12, 32}));
    Compare(Words(heard.begin() + kModeWords, heard.end()), timing + Words{head});

    Hear(kRequestCustomTimingBuild, kBehindConfig, kModeWords + 19, answerTiming);
    Compare(pass(kAskAdjustedTiming, Words{11, 12, 16, 0, 13, 14} + timing, head), Words{1} + From(201, 16));
    Compare(Words(heard.begin(), heard.begin() + 4), (Words{1, 11, 12, 16}));
    // 13 and 14 stood before the timing in the utility's fields and go behind it in the miniport's
    // request, after a word that is 0 while the heads aren't spanned.
    Compare(Words(heard.begin() + kModeWords, heard.end()), timing + Words({0, 13, 14}));

    Hear(kRequestCustomTimingQuery, kBehindConfig, kModeWords + 2, answerTiming);
    Compare(pass(kAskTiming, {}, head), From(201, 16));
    Compare(Words(heard.begin(), heard.begin() + 4), shown);
    Compare(Words(heard.begin() + kModeWords, heard.end()), (Words{0, head ? 75u : 60u}));
    const Words ofRate = pass(kAskRateTiming, {1, 2, 3, 0, 0}, head);
    // The twelfth word loses all but its low four bits here: 212 is 0xD4 and becomes 4. kAskTiming
    // above hands on the same reply without this cut.
    Compare(ofRate, Words{1} + From(201, 11) + Words{212 & 15} + From(213, 4));
    Compare(Words(heard.begin() + kModeWords, heard.end()), (Words{0, head ? 75u : 60u}));
    // The last field counts the rates of a size from 0. For 160 by 96 number 1 is 85; 128 by 100
    // has 75 alone, so the second head gets no answer, and `heard` still holds, or again holds,
    // 75.
    Compare(pass(kAskRateTiming, {1, 2, 3, 0, 1}, head), head ? Words() : ofRate);
    Compare(Words(heard.begin() + kModeWords, heard.end()), (Words{0, head ? 75u : 85u}));
    session.miniport.AlterReply(kRequestCustomTimingQuery, {});

    constexpr uint32_t kOutputWords = sizeof(OutputTable) / 4;
    Hear(kRequestOutputTimingApply, 0, 4 + kOutputWords + 17);
    // Each kind that a utility names becomes another number behind the timing: 512 is told as 1,
    // 32 as 6 and 16 as 0. The request begins with width, height, bits and output, then comes the
    // OutputTable, whose first two words are 1 here.
    for (auto [kind, told] : {std::pair<uint32_t, uint32_t>{512, 1}, {32, 6}, {16, 0}}) {
      Compare(pass(kTryModeTiming, Words{160, 96, 32, 0, kind} + timing, head), Words{1});
      Compare(Words(heard.begin(), heard.begin() + 6), (Words{160, 96, 32, head, 1, 1}));
      Compare(Words(heard.begin() + 4 + kOutputWords, heard.end()), timing + Words{told});
    }

    ASSERT_EQ(session.Ask(kSetZoom, {2}, head)[0], 1u);  // until the output has another timing
    Hear(kRequestCustomTimingApply, kBehindConfig, kModeWords + 17);
    Compare(pass(kSetTiming, timing, head), Words{1});
    Compare(Words(heard.begin(), heard.begin() + 4), shown);
    Compare(Words(heard.begin() + kModeWords, heard.end()), timing + Words{0});
    // Setting a timing has ended the zoom of 2 from above, so the desktop is shown whole again.
    EXPECT_EQ(session.Ask(kAskZoom, {}, head)[0], 1u);
  }
}

// A head that spans both outputs takes the timings of its partner's desktop.
TEST_F(WholeAnswers, HandOnTimingsOfSpannedHeads) {
  // The spanning number 5 from the output's information is added to the sixteenth word, four bits
  // up: 116 + 80 = 196. Merging the bits instead would leave 116, as 0x74 has the bits of 0x50
  // already, so the test tells both ways apart.
  const Words timing = From(101, 16), spanned = From(101, 15) + Words{116 + (5 << 4)};
  Say<OutputInformation>(kRequestHeadInfo, [](OutputInformation& output) { output.spanning = 5; });
  ASSERT_EQ(session.Ask(kSetFeature, {kFeatureSpanning, 1, 0})[0], 1u);
  const auto answerTiming = [](host::Reply& reply) {
    const Words words = From(201, 16) + Words{1};
    std::memcpy(&reply.bytes[0], words.data(), words.size() * 4);
  };
  const auto mode = [&] { return Words(heard.begin(), heard.begin() + 4); };
  const auto rest = [&](uint32_t first) { return Words(heard.begin() + first, heard.end()); };
  for (uint32_t head : {0, 1}) {
    // The mode of the other head, which is the reverse of `shown` in HandOnTimings. The word
    // behind the timing is 1 for both heads here, whichever of them was asked.
    const Words partners = head ? Words{1, 160, 96, 32} : Words{1, 128, 100, 32};
    Hear(kRequestCustomTimingApply, kBehindConfig, kModeWords + 17);
    Compare(Answer(kSetTiming, timing, head), Words{1});
    Compare(mode(), partners);
    Compare(rest(kModeWords), spanned + Words{1});
    Hear(kRequestCustomTimingBuild, kBehindConfig, kModeWords + 19, answerTiming);
    Compare(Answer(kAskAdjustedTiming, Words{11, 12, 16, 0, 13, 14} + timing, head), Words{1} + From(201, 16));
    // A size that the utility gives goes before the partner's, but only for this question.
    // kTryModeTiming below gets the same 11 by 12 and still passes on the partner's size, with the
    // utility's 16 bits.
    Compare(mode(), {1, 11, 12, 16});
    Compare(rest(kModeWords), spanned + Words{1, 13, 14});

    constexpr uint32_t kOutputWords = sizeof(OutputTable) / 4;
    Hear(kRequestOutputTimingApply, 0, 4 + kOutputWords + 17);
    // Kind 32 is told as 14 for spanned heads, 8 more than for heads of their own. The other two
    // numbers are the same in both tests.
    for (auto [kind, told] : {std::pair<uint32_t, uint32_t>{512, 1}, {32, 14}, {16, 0}}) {
      Compare(Answer(kTryModeTiming, Words{11, 12, 16, 0, kind} + timing, head), Words{1});
      Compare(mode(), {partners[1], partners[2], 16, 1});
      Compare(rest(4 + kOutputWords), spanned + Words{told});
    }

    // A reply of zeros offers no timing, so the driver goes on to the second request. Both are
    // heard, and as the second comes later, `heard` ends up with its words: the partner's mode and
    // then 1 and 0xFFFFFFFF in place of a rate.
    Hear(kRequestOutputTiming, 0, 4, [](host::Reply& reply) { reply.bytes.assign(reply.bytes.size(), 0); });
    Hear(kRequestCustomTimingQuery, kBehindConfig, kModeWords + 2, answerTiming);
    Compare(Answer(kAskModeTiming, {11, 12, 16, 0}, head), Words{16} + From(201, 16));
    Compare(mode(), partners);
    Compare(rest(kModeWords), {1, 0xFFFFFFFF});
    // The second request must no longer write into `heard`, or it would cover the words of the
    // first, which are checked now. They carry the partner's size and 32 bits, although the
    // utility said 16.
    session.miniport.AlterReply(kRequestCustomTimingQuery, {});
    Hear(kRequestOutputTiming, 0, 4);
    Answer(kAskModeTiming, {11, 12, 16, 0}, head);
    Compare(mode(), {partners[1], partners[2], 32, 1});
  }
}

// What the miniport offers comes in parts, and what is missing is asked for in another way.
TEST_F(WholeAnswers, TellTheTimingOfAMode) {
  enum : uint32_t { kPlain = 1, kByOutput = 2, kTwelveWords = 4, kFourMore = 8 };
  uint32_t flags = 0;
  // `flags` is read at the time of each reply, so the loop below only has to assign it. The words
  // are sixteen of the timing, a 1, and the flags that tell which parts of the timing count.
  Hear(kRequestOutputTiming, 0, 10, [&](host::Reply& reply) {
    const Words words = From(301, 16) + Words{1, flags};
    std::memcpy(&reply.bytes[0], words.data(), words.size() * 4);
  });
  session.miniport.AlterReply(kRequestCustomTimingQuery, [](host::Reply& reply) {
    const Words words = From(201, 16) + Words{1};
    std::memcpy(&reply.bytes[0], words.data(), words.size() * 4);
  });
  struct Case { uint32_t flags; Words answer; };
  // The first word of the answer names the source: 512 or 32 for the first request, 16 for the
  // second. With kFourMore alone, twelve words come from the second reply (201 to 212) and four
  // from the first (313 to 316). With no flags the last four are zero, not 213 to 216.
  for (const Case& c : {Case{kPlain | kTwelveWords, Words{512} + From(301, 12)},
                        {kByOutput | kTwelveWords | kFourMore, Words{32} + From(301, 16)},
                        {kTwelveWords, Words{512} + From(301, 12)},
                        {kFourMore, Words{16} + From(201, 12) + From(313, 4)},
                        {0, Words{16} + From(201, 12)}}) {
    flags = c.flags;
    Compare(Answer(kAskModeTiming, {128, 100, 32, 0}, 1), c.answer);
    Compare(Words(heard.begin(), heard.begin() + 6), {128, 100, 32, 1, 1, 1});
    Answer(kAskModeTiming, {128, 100, 32, 1}, 1);
    // With a 1 in the fourth field, the first ten words of the question are zeros, with no mode
    // and no output in them.
    Compare(heard, Words(10));
  }
}

// Whose words the driver hands on without a look, and what it leaves out of the answers.
TEST_F(WholeAnswers, HandOnWhatTheMiniportSays) {
  // `heard` is the number of words that the request takes from the utility. In the answers, 52 is
  // left out for 232200, and 51 is left out for 2320C8 and 2320CC, which give the six words behind
  // it.
  struct Case { uint32_t code, request, heard; Words answer; };
  for (const Case& c : {Case{kAskMiniport232200, kRequest232200, 1, {51, 53, 54}},
                        {kAskMiniport23220C, kRequest23220C, 4, From(51, 4)},
                        {kAskMiniport2320C8, kRequest2320C8, 8, From(52, 6)},
                        {kAskMiniport2320CC, kRequest2320CC, 6, From(52, 6)},
                        {kAskOutputWord, kRequestGetOutputDword, 1, {51}}}) {
    Hear(c.request, 0, c.heard, [](host::Reply& reply) {
      const Words words = From(51, reply.bytes.size() / 4);
      std::memcpy(&reply.bytes[0], words.data(), reply.bytes.size());
    });
    Compare(Answer(c.code, From(11, 8)), c.answer);
    // Eight words are always offered, and the request has the first of them as they are. 232200 is
    // the exception: it is asked with 0, whatever the utility said.
    Compare(heard, c.code == kAskMiniport232200 ? Words{0} : From(11, c.heard));
  }
  uint32_t isOver = 0;
  // The seventeenth word decides: while it is 0, the answer is a 1 and twelve of the sixteen
  // words; once it is 1, the utility gets nothing, though the other words are the same.
  Hear(kRequest232118, 0, 3, [&](host::Reply& reply) {
    const Words words = From(51, 16) + Words{isOver};
    std::memcpy(&reply.bytes[0], words.data(), words.size() * 4);
  });
  Compare(Answer(kAskMiniport232118, {11, 12, 13}), Words{1} + From(51, 12));
  Compare(heard, {11, 12, 13});
  isOver = 1;
  Compare(Answer(kAskMiniport232118, {11, 12, 13}), {});

  // A refused change isn't followed.
  for (uint32_t accepts : {0, 1}) {
    for (auto [code, request, count] : {std::array<uint32_t, 3>{kSetDisplay, kRequestDisplayChange, 15},
                                        {kSetDisplaySize, kRequestDisplaySize, 3}}) {
      Hear(request, 0, count, [&](host::Reply& reply) { reply.bytes[0] = uint8_t(accepts); });
      Compare(Answer(code, From(140, count)), Trimmed({accepts}));
      Compare(heard, From(140, count));
      // After an accepted change the first two words of the utility's request, 140 and 141, are
      // told as the new size. After a refusal nothing follows the leading 1.
      Compare(Answer(kAskChange), accepts ? Words{1, 2, 140, 141} : Words{1});
    }
  }
}

// ---- Features -------------------------------------------------------------------------------------------------------

// The words in which the board says what it has, one after the other.
TEST_F(WholeAnswers, OfferWhatTheBoardHas) {
  uint32_t offsets[2] = {};
  session.miniport.AlterReply(kRequestQueryInfo, [&](host::Reply& reply) {
    std::fill(reply.bytes.begin(), reply.bytes.end(), 0);
    // Offset 0 stands for no second word and writes a zero over a zero, so {48, 0} leaves one byte
    // set in the whole reply.
    for (const uint32_t offset : offsets) reply.bytes[offset] = offset ? 1 : 0;
  });
  const auto offered = [&](uint32_t head = 0) {
    Words features;
    for (uint32_t feature = 0; feature < 110; ++feature)
      if (session.Ask(kAskFeatureAvailable, {feature}, head)[0]) features.push_back(feature);
    return features;
  };
  struct Case { uint32_t first, second; Words plain, spanned; };
  // The lists hold what depends on the word; features offered in each row are added in the loop.
  // Some need two words: 128 alone brings nothing, 80 alone brings 24, and both together bring 26
  // as well. Others depend on spanning, as 5 for offset 80 or 9 for offset 112.
  const Case kCases[] = {{0, 0, {19}, {19}},
                         {48, 0, {4, 19}, {4, 19}},
                         {52, 0, {18, 19}, {18, 19}},
                         {56, 0, {3, 19}, {3, 19}},
                         {60, 0, {17, 19}, {17, 19}},
                         {64, 0, {16, 19}, {16, 19}},
                         {68, 0, {19, 21, 22}, {19, 21, 22}},
                         {72, 0, {19}, {19}},
                         {76, 0, {1, 19}, {1, 19}},
                         {80, 0, {19, 24}, {5, 19, 24}},
                         {84, 0, {19, 24}, {2, 19, 24}},
                         {100, 0, {19}, {19}},
                         {108, 0, {23, 24}, {23, 24}},
                         {112, 0, {9, 19}, {19}},
                         {120, 0, {24, 25}, {24, 25}},
                         {128, 0, {19}, {19}},
                         {128, 52, {18, 19, 28}, {18, 19, 28}},
                         {128, 80, {19, 24, 26}, {5, 19, 24, 26}},
                         {128, 84, {19, 24, 26}, {2, 19, 24, 26}}};
  for (const bool isSpanned : {false, true}) {
    // Spanning stays on once it is set, so the round without it has to come first.
    ASSERT_TRUE(!isSpanned || session.Ask(kSetFeature, {kFeatureSpanning, 1, 0})[0]);
    for (const Case& c : kCases) {
      SCOPED_TRACE(testing::Message() << c.first << ", " << c.second << (isSpanned ? " spanned" : ""));
      offsets[0] = c.first;
      offsets[1] = c.second;
      for (uint32_t head : {0, 1}) {
        Words expected = isSpanned ? c.spanned + Words{6, 8, 11, 12, 100} : c.plain + Words{8, 100};
        // A view of the first desktop on its own output isn't the second head's, unless both belong together.
        if (head) std::erase(expected, uint32_t{kFeaturePartnerView});
        // The added numbers stand at the end, while offered() goes through the features in rising
        // order.
        std::sort(expected.begin(), expected.end());
        Compare(offered(head), expected);
      }
    }
  }
  // Offset 68 offers this grid in the table above. With word40 set, board code 0x1000D takes it
  // away, and code 14 gives it back although word40 is still set.
  offsets[0] = 68;
  session.miniport.Shared().boardCode = 0x1000D;
  Say<OutputInformation>(kRequestHeadInfo, [](OutputInformation& information) { information.word40 = 1; });
  EXPECT_EQ(session.Ask(kAskFeatureAvailable, {kFeatureGrid2x2})[0], 0u);
  session.miniport.Shared().boardCode = 14;
  EXPECT_EQ(session.Ask(kAskFeatureAvailable, {kFeatureGrid2x2})[0], 1u);
}

// Each bit of the mask names a parameter, and leaves the others alone.
TEST_F(WholeAnswers, TakeParametersOneByOne) {
  // The result is the mask of what was taken and a word on what the change brings. A result of {0,
  // 0} means that nothing was taken.
  const auto set = [&](uint32_t feature, uint32_t mask, const Words& values) {
    return session.Ask(kSetFeatureParameters, Words{feature, 0, mask} + values).Part(0, 2);
  };
  const auto get = [&](uint32_t feature, uint32_t mask = 0xFFFFFFFF) {
    return Answer(kAskFeatureParameters, {feature, mask});
  };
  Words films = {63, 0, 0, 0, 0, 0, 0};
  // All six values are sent each time, but the mask lets one through. After the second round the
  // answer is {63, 11, 12}, and the values 13 to 16, sent twice by then, are still zero.
  for (uint32_t i = 0; i < 6; ++i) {
    Compare(get(kFeatureDefaultModes), Trimmed(films));
    Compare(set(kFeatureDefaultModes, 1u << i, From(11, 6)), {1u << i, 1});
    films[1 + i] = 11 + i;
  }
  Compare(get(kFeatureDefaultModes), films);
  EXPECT_EQ(session.Ask(kAskFeature, {kFeatureDefaultModes})[0], 11u);
  // A parameter keeps its place when it is asked for alone: 13 stays the fourth word, and the
  // places of the others are zero.
  Compare(get(kFeatureDefaultModes, 1 << 2), {1 << 2, 0, 0, 13});
  const std::pair<uint32_t, uint32_t> kStored[] = {
      {kParameterMirrorMayAttach, 11}, {kParameterMirrorAspect, 12}, {kParameterMirrorCut, 13},
      {kParameterMirrorAspectMode, 14}, {kParameterMirrorDrawn, 15}, {kParameterMirrorPace, 16}};
  for (auto [id, value] : kStored) EXPECT_EQ(session.miniport.Parameter(id), value) << id;

  // Bit 0 takes the second value, bit 1 the third and bit 3 the fourth. In the last of these calls
  // 24 is in the third place without its bit, so 22 must survive.
  Compare(set(kFeatureArrangement, 1, {0, 2, 22, 23}), {1, 16});
  Compare(get(kFeatureArrangement), {15, 11, 2});
  Compare(set(kFeatureArrangement, 2, {0, 1, 22, 23}), {2, 16});
  Compare(get(kFeatureArrangement), {15, 11, 2, 22});
  Compare(set(kFeatureArrangement, 8, {0, 1, 24, 23}), {8, 16});
  Compare(get(kFeatureArrangement), {15, 11, 2, 22, 23});

  // One bit covers the four sides of the view, bit 1 the fifth value and bit 2 the sixth. The
  // following calls send 1, 1, 2, 2 as a view without its bit, and the stored one has to stay.
  Compare(set(kFeaturePartnerView, 1, {31, 32, 133, 84, 35, 36}), {1, 16});
  Compare(get(kFeaturePartnerView), {7, 31, 32, 133, 84});
  Compare(set(kFeaturePartnerView, 2, {1, 1, 2, 2, 35, 36}), {2, 16});
  Compare(set(kFeaturePartnerView, 4, {1, 1, 2, 2, 37, 3}), {4, 16});
  Compare(get(kFeaturePartnerView), {7, 31, 32, 133, 84, 35, 3});
  const Words values = {41, 42, 143, 94, 45, 3, 0, 0, 0, 0, 51, 52, 53, 54};
  Compare(set(kFeaturePartnerView2, 8, values), {8, 0x4090});
  // The view and the 35 were set through kFeaturePartnerView and show here too, so these features
  // share them. The sixth word is separate: it is 1 here, though 3 was stored through the first
  // feature.
  Compare(get(kFeaturePartnerView2, 0x2B), {0x2B, 31, 32, 133, 84, 35, 1, 0, 0, 0, 0, 51, 52, 53, 54});
  Compare(set(kFeaturePartnerView2, 0x20, values), {0x20, 0x4090});
  Compare(set(kFeaturePartnerView2, 3, values), {3, 16});
  Compare(get(kFeaturePartnerView2, 0x3B), {0x3B, 41, 42, 143, 94, 45, 3, 1, 2, 4, 0, 51, 52, 53, 54});
  Compare(set(kFeaturePartnerView3, 8, From(61, 9)), {8, 0x4090});
  // The view from 41 to 94 and the 45 are those set through the second feature. Of the nine values
  // sent, bit 3 takes the last four, 66 to 69.
  Compare(get(kFeaturePartnerView3, 11), {11, 41, 42, 143, 94, 45, 66, 67, 68, 69});

  // Only one of the three has a way to pan, and no part is empty.
  Compare(set(kFeaturePartnerView3, 4, {1, 1, 2, 2, 9, 9}), {4, 16});
  Compare(get(kFeaturePartnerView, 4), {4, 0, 0, 0, 0, 0, 3});
  // The sides are left, top, right and bottom. The first view has no width, the second no height,
  // and in the third the right side lies before the left one. All are refused whole, and the
  // stored view stays.
  for (const Words& empty : {Words{50, 10, 50, 90}, {10, 90, 50, 90}, {60, 10, 50, 90}})
    Compare(set(kFeaturePartnerView, 1, empty), {0, 0});
  Compare(get(kFeaturePartnerView, 1), {1, 41, 42, 143, 94});

  Compare(set(kFeatureColourBars, 1, {71}), {1, 16});
  Compare(get(kFeatureColourBars), {1, 71});
  // A 4 is read back as 8, while the 2 below comes back as 2. Bit 1 in the mask picks the second
  // value, so the 0 in front isn't stored.
  Compare(set(kFeatureWide, 2, {0, 4}), {2, 16});
  Compare(get(kFeatureWide), {3, 10, 8});
  Compare(set(kFeatureWide, 2, {0, 2}), {2, 16});
  Compare(get(kFeatureWide), {3, 10, 2});

  // Borders count from the edges of what the output can show.
  Say<OutputInformation>(kRequestHeadInfo, [](OutputInformation& information) {
    information.largestWidth = 720;
    information.largestHeight = 576;
  });
  const Words borders = {0, 0, 0, 0, 8, 16, 700, 550, 1};
  EXPECT_EQ(set(kFeatureBorders, 2, borders)[0], 2u);
  // The first rectangle is the largest size that the output reports, and the second is the one
  // just set. The 1 at the end of `borders` has to wait for its own bit in the next call.
  Compare(get(kFeatureBorders), {15, 0, 0, 720, 576, 8, 16, 700, 550});
  EXPECT_EQ(set(kFeatureBorders, 4, borders)[0], 4u);
  Compare(get(kFeatureBorders), {15, 0, 0, 720, 576, 8, 16, 700, 550, 1});
  session.miniport.Shared().headOptions = 1 << 4;
  Compare(get(kFeatureBorders), {});

  // The miniport keeps those of the monitor.
  SayNumbers(kRequest232204, 81);
  // The third word is answered as a bit and not as a number: 83 & 31 is 19, and 1 << 19 is
  // 0x80000. The others are passed on unchanged.
  Compare(get(kFeatureMonitorWords), {31, 81, 82, 0x80000, 84, 85});
  Hear(kRequest232208, 0, 5, [](host::Reply& reply) {
    const uint32_t answer[] = {0xFF, 0xFF};
    std::memcpy(&reply.bytes[0], answer, sizeof answer);
  });
  // The mask 0xFF is cut down to 0x18, both in the question and in the answer, even though the
  // miniport claims 0xFF. Bits 3 and 4 belong to the fourth and fifth values, 94 and 95.
  Compare(set(kFeatureMonitorWords, 0xFF, From(91, 6)), {0x18, 5});
  Compare(heard, {0, 0, 0x18, 94, 95});
  Hear(kRequest2320B0, 0, 1);
  // The utility counts from 1 and the miniport from 0, so 2 goes out as 1 and 1 as 0.
  Compare(set(kFeatureBoardSwitch, 1, {2}), {1, 3});
  Compare(heard, {1});
  Compare(set(kFeatureBoardSwitch, 1, {1}), {1, 3});
  Compare(heard, {0});
}

// What each answers, and which of them are on then.
TEST(WholeFeatures, AreSwitchedOnAndOff) {
  // `on` and `off` are four words: success, what changes, width and height. The other lists are
  // the features in force on either head afterwards. Layouts multiply the size of an output of 160
  // by 96: three columns give 480 by 96, and two by two give 320 by 192.
  struct Case { uint32_t heads, feature; Words on, off, onFirst, onSecond, offFirst, offSecond; };
  for (const Case& c : {
           Case{1, kFeatureArrangement, {1, 16, 160, 96}, {1, 16, 160, 96}, {1}, {}, {9}, {}},
           {1, kFeatureDefaultModes, {1, 0, 0, 0}, {1, 0, 0, 0}, {9}, {}, {9}, {}},
           {1, kFeatureWide, {1, 26, 320, 96}, {1, 16, 160, 96}, {3, 9}, {}, {9}, {}},
           {1, kFeatureSpanning, {1, 20, 160, 96}, {1, 20, 160, 96}, {4, 9}, {}, {9}, {}},
           {1, kFeatureOutputState, {1, 16, 160, 96}, {1, 16, 160, 96}, {6, 12, 13, 14}, {}, {9}, {}},
           {1, kFeatureColourBars, {1, 16, 160, 96}, {1, 16, 160, 96}, {6, 12, 13, 14}, {}, {9}, {}},
           {1, kFeatureGrid3x1, {1, 26, 480, 96}, {1, 16, 160, 96}, {16}, {}, {9}, {}},
           {1, kFeatureWide1, {1, 19, 160, 96}, {1, 16, 160, 96}, {9, 17}, {}, {9}, {}},
           {1, kFeatureSpanning1, {1, 20, 160, 96}, {1, 20, 160, 96}, {9, 18}, {}, {9}, {}},
           {1, kFeatureDesktop, {1, 16, 160, 96}, {1, 16, 160, 96}, {9, 19}, {}, {}, {}},
           {1, kFeatureGrid4x1, {1, 26, 640, 96}, {1, 16, 160, 96}, {21}, {}, {9}, {}},
           {1, kFeatureGrid2x2, {1, 26, 320, 192}, {1, 16, 160, 96}, {22}, {}, {9}, {}},
           {1, kFeatureDesktop2, {1, 16, 160, 96}, {1, 16, 160, 96}, {4, 9, 26}, {}, {}, {}},
           {1, kFeatureWide2, {1, 19, 160, 96}, {1, 16, 160, 96}, {9, 27}, {}, {9}, {}},
           {1, kFeatureSpanning2, {1, 20, 160, 96}, {1, 20, 160, 96}, {9, 28}, {}, {9}, {}},
           {1, kFeatureTimings, {1, 16, 160, 96}, {1, 19, 160, 96}, {9, 100}, {}, {9}, {}},
           {1, kFeaturePreferredMode, {1, 0, 0, 0}, {1, 0, 0, 0}, {9, 101}, {}, {9}, {}},
           {2, kFeatureArrangement, {1, 20, 160, 96}, {1, 16, 160, 96}, {1, 8}, {9}, {8, 9}, {8, 9}},
           {2, kFeatureWide, {1, 1044, 320, 96}, {1, 16, 160, 96}, {3, 8, 9}, {9}, {8, 9}, {8, 9}},
           {2, kFeatureSpanning, {1, 19, 160, 96}, {1, 19, 160, 96}, {4, 8, 9}, {4, 8, 9}, {8, 9}, {8, 9}},
           {2, kFeatureOutputState, {1, 16, 160, 96}, {1, 16, 160, 96}, {6, 8, 12, 13, 14}, {9}, {8, 9}, {8, 9}},
           {2, kFeaturePartnerDesktop, {1, 0, 160, 96}, {1, 0, 160, 96}, {8, 9}, {8, 9}, {9}, {8}},
           {2, kFeatureWide1, {1, 1044, 160, 96}, {1, 16, 160, 96}, {8, 9, 17}, {9}, {8, 9}, {8, 9}},
           {2, kFeatureDesktop, {1, 16, 160, 96}, {1, 16, 160, 96}, {8, 9, 19}, {8, 9}, {8}, {9}},
           {2, kFeatureGrid2x2, {1, 1044, 320, 192}, {1, 16, 160, 96}, {8, 22}, {9}, {8, 9}, {8, 9}}}) {
    SCOPED_TRACE(testing::Message() << "feature " << c.feature << " on a board of " << c.heads);
    host::BoardProfile profile = host::PlainProfile(c.heads);
    profile.miniport.modes = {{160, 96, 60}, {128, 100, 75}};
    // Enough outputs for the largest layouts in the table, four in a row and two by two.
    profile.miniport.outputs = 4;
    profile.miniport.parameters[kParameterSideBySide] = 1;
    Session session(profile);
    ASSERT_TRUE(session.Load());
    for (uint32_t head = 0; head < c.heads; ++head)
      ASSERT_TRUE(session.EnableHead(head, host::Mode(160, 96, 32)) && session.heads[head]->EnableSurface());
    // On a board with one head the loop doesn't run for the second, and its list stays empty
    // without a question to a head that isn't there.
    const auto inForce = [&](uint32_t head) {
      Words features;
      for (uint32_t feature = 0; feature < 110 && head < c.heads; ++feature)
        if (session.Ask(kAskFeature, {feature}, head)[1]) features.push_back(feature);
      return features;
    };
    // Bits and rate are the same in all rows, so they are checked here and cut off. An answer
    // without a size, such as that of kFeatureDefaultModes, has neither and is let through.
    const auto set = [&](uint32_t isOn, uint32_t isTest) {
      const Words answer = session.Ask(kSetFeature, {c.feature, isOn, isTest}).Part(0, 6);
      EXPECT_TRUE(!answer[2] || (answer[4] == 32 && answer[5] == 60));
      return Words(answer.begin(), answer.begin() + 4);
    };
    const auto news = [&] { return session.Ask(kAskChange).Part(1, 3); };
    // Reading the news uses them up. This first call throws away what came from loading and
    // enabling, so that the next ones tell about the feature alone.
    news();
    Compare(set(1, 1), c.on);
    // A trial gives the same answer as the real change but must not announce anything. Afterwards
    // the news repeat the answer, unless its second word is 0: then there are none, even if the
    // answer has a size, as for kFeaturePartnerDesktop.
    Compare(news(), {0, 0, 0});
    Compare(set(1, 0), c.on);
    Compare(news(), c.on[1] ? Words(c.on.begin() + 1, c.on.end()) : Words(3));
    Compare(inForce(0), c.onFirst);
    Compare(inForce(1), c.onSecond);
    Compare(set(0, 1), c.off);
    Compare(set(0, 0), c.off);
    Compare(inForce(0), c.offFirst);
    Compare(inForce(1), c.offSecond);
  }
}

// What a head has read is what the next change stores, option by option.
TEST_F(WholeAnswers, KeepTheOptionsOfHeads) {
  // Marks the board as one that has options for gaps, which are among the parameters below.
  Say<AdapterStatus>(kRequestQueryInfo, [](AdapterStatus& status) { status.hasGapOptions = 1; });
  constexpr uint32_t kOfBoard[] = {kParameterIsPartitioned, kParameterPartitions};
  constexpr uint32_t kReadOfFirst[] = {kParameterSpanningOwner, kParameterWideKind};
  constexpr uint32_t kOfHead[] = {
      kParameterSingleUse,        kParameterSpanningKind,  kParameterMayHaveBorders,   kParameterHasBorders,
      kParameterPanMode,          kParameterArrangement,   kParameterArrangementWord,  kParameterReflection,
      kParameterSideBySide,       kParameterWideRotation,  kParameterWideTurn,         kParameterGridColumns,
      kParameterGridRows,         kParameterMirrorMayAttach, kParameterMirrorAspect,   kParameterMirrorDrawn,
      kParameterMirrorAspectMode, kParameterMirrorCut,     kParameterMirrorPace,       kParameterHasGaps,
      kParameterFirstGap,         kParameterFirstGap + 1,  kParameterFirstGap + 2,     kParameterFirstGap + 3};
  // Each parameter holds its own id, plus the number of the head where heads differ, so an
  // exchanged pair would show. The driver reads them, they are cleared behind its back, and a
  // change with an empty mask makes it write all of them again from what it remembers.
  for (const uint32_t head : {0, 1}) {
    const auto setAll = [&](uint32_t factor) {
      for (const uint32_t id : kOfBoard) session.miniport.SetParameter(id, factor * id);
      for (const uint32_t id : kReadOfFirst) session.miniport.SetParameter(id, factor * id);
      for (const uint32_t id : kOfHead) session.miniport.SetParameter(id, factor * (id + head), head);
    };
    setAll(1);
    session.Ask(kRestoreDisplay, {}, head);
    setAll(0);
    session.Ask(kSetFeatureParameters, {kFeatureRotation, 0, 0}, head);
    for (const uint32_t id : kOfBoard) EXPECT_EQ(session.miniport.Parameter(id), id);
    // These are set without naming a head but expected back under the head that made the change.
    // For the second head, this shows that it has read the first one's values and stores them as
    // its own.
    for (const uint32_t id : kReadOfFirst) EXPECT_EQ(session.miniport.Parameter(id, head), id);
    for (const uint32_t id : kOfHead) EXPECT_EQ(session.miniport.Parameter(id, head), id + head) << id;
    // This one was never set by the test; it gets the same value as kParameterHasGaps.
    EXPECT_EQ(session.miniport.Parameter(kParameterGapCompensation, head), kParameterHasGaps + head);
  }
  session.miniport.SetParameter(kParameterIsReadOnly, 1);
  // The first head's rows still have the value written back in the loop. They are cleared so that
  // a write in spite of the read-only mark would be seen.
  session.miniport.SetParameter(kParameterGridRows, 0);
  session.Ask(kSetFeatureParameters, {kFeatureRotation, 0, 0});
  EXPECT_EQ(session.miniport.Parameter(kParameterGridRows), 0u);
}

// The desktop loses what the edges between outputs hide: a share of an output's side for each kind of layout.
TEST(WholeFeatures, HideGapsBetweenOutputs) {
  constexpr uint32_t kWidth = 160, kHeight = 96, kSquare = 1 << 20;
  struct Case { uint32_t feature, columns, rows; Words size; };
  // The shares are ten-thousandths of an output's side. Of 160, the gaps take 1000, 2000 and 3000
  // parts, which is 16, 32 and 48. Of 96, 4000 parts are 38.4, cut to 38. Four columns have three
  // gaps, three columns have two, and the square has one each way.
  for (const Case& c : {Case{kFeatureGrid4x1, 4, 1, {640 - 16 - 32 - 48, 96}},
                        {kFeatureGrid3x1, 3, 1, {480 - 16 - 32, 96}},
                        {kFeatureGrid2x2, 2, 2, {320 - 16, 192 - 38}}}) {
    SCOPED_TRACE(c.feature);
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    profile.miniport.outputs = 4;
    Session session(profile);
    const auto show = [&](uint32_t width, uint32_t height) {
      return session.EnableHead(0, host::Mode(width, height, 32)) && session.heads[0]->EnableSurface();
    };
    ASSERT_TRUE(session.Load() && show(kWidth, kHeight));
    ASSERT_EQ(session.Ask(kSetFeature, {kFeatureGaps, 1})[0], 0u);  // there are none
    ASSERT_EQ(session.Ask(kSetFeature, {c.feature, 1})[0], 1u);
    // The layout has a larger desktop, so the head is taken down and enabled again in that mode
    // before its gaps can be set.
    session.DisableHead(0);
    ASSERT_TRUE(show(c.columns * kWidth, c.rows * kHeight));
    const auto set = [&](uint32_t mask, uint32_t value) {
      return session.Ask(kSetFeatureParameters, {kFeatureGaps, 0, mask, value}).Part(0, 6);
    };
    const Words whole = {c.columns * kWidth, c.rows * kHeight, 32, 0};
    // The gaps are stored but not switched on yet, so the whole size is still answered. 999 is
    // read back as 1000 further down. 9501 lies above the limit of 9500 and is refused, which
    // leaves the stored 1000 alone.
    Compare(set(2, 999), Words{2, 10} + whole);
    Compare(set(4, 1999), Words{4, 10} + whole);
    Compare(set(8, 2999), Words{8, 10} + whole);
    Compare(set(kSquare, 3999), Words{kSquare, 10} + whole);
    Compare(set(2, 9501), Words(6));
    const Words less = {1, 10, c.size[0], c.size[1], 32, 0};
    Compare(session.Ask(kSetFeature, {kFeatureGaps, 1}).Part(0, 6), less);
    Compare(session.Ask(kAskFeature, {kFeatureGaps}).Part(0, 2), {1, 1});
    // Five words for the mask and the mode of one output, then four words for each gap, with its
    // share second and the limit third.
    Compare(session.Ask(kAskFeatureParameters, {kFeatureGaps, 15 | kSquare}).Part(0, 21),
            {15 | kSquare, kWidth, kHeight, 32, 60, 1, 1000, 9500, 1, 1, 2000, 9500, 1, 1, 3000, 9500, 1, 1, 4000, 9500,
             1});
    Compare(session.Ask(kSetFeature, {kFeatureGaps, 0}).Part(0, 6), Words{1, 10} + whole);
    Compare(session.Ask(kAskFeature, {kFeatureGaps}).Part(0, 2), {0, 0});
  }
}

// An output has a mode that it likes best, and a list of others, with the standards of televisions.
TEST_F(WholeAnswers, KnowTheModesOfAnOutput) {
  // kBytes counts words, in spite of its name: it is the distance between two modes in the answer.
  // kList is the word where the first of them begins.
  constexpr uint32_t kBytes = sizeof(UtilityMode) / 4, kList = 14, kFlags = 0x02010201;
  session.miniport.AlterReply(kRequestReadModeList, [](host::Reply& reply) {
    auto& list = *reinterpret_cast<ModeListReply*>(&reply.bytes[0]);
    list = {};
    for (uint32_t i = 0; i < 3; ++i) list.entries[i] = {{30 + i, 700 + i, 500 + i, 50 + i}, {0, 1, 0, 1}};
    list.count = 3;
  });
  PreferredModeReply current = {{31, 1, 2, 3}, 1};
  uint32_t asked = 0;
  session.miniport.AlterReply(kRequestPreferredMode, [&](host::Reply& reply) {
    asked = *static_cast<const uint32_t*>(reply.input);
    std::memcpy(&reply.bytes[0], &current, sizeof current);
  });
  Say<OutputInformation>(kRequestHeadInfo, [](OutputInformation& information) { information.hasModeList = 1; });
  // The standard fills the lowest byte of the fifth word, so three flags fit above it and the
  // fourth moves to the next word. For i = 0 that is 0x0102011E and 2. A flag of 0 is told as 1
  // and one of 1 as 2.
  const auto mode = [](uint32_t i) {  // the flags begin behind the standard's byte
    return Words{700 + i, 500 + i, 32, 50 + i, (30 + i) | kFlags << 8, kFlags >> 24};
  };
  const auto ask = [&](uint32_t mask) { return session.Ask(kAskOutputParameters, {kFeaturePreferredMode, 1, mask}); };
  Compare(Trimmed(ask(1).words), {1, 1});
  Compare(Trimmed(session.Ask(kAskOutputParameters, {kFeaturePreferredMode, 4, 7}).words), {});
  session.miniport.SetParameter(kParameterPreferredMode, 1, 1);
  Compare(Trimmed(ask(1).words), {1, 2});
  // The miniport gives 1, 2 and 3 for the size and rate, but its id 31 is in the list, and the
  // list's entry is answered: 701, 501, 51. With id 99, which the list lacks, its own numbers are
  // used.
  Compare(ask(4).Part(0, 8), Words{4, 0} + mode(1));
  EXPECT_EQ(asked, 1u);
  current.mode.id = 99;  // not in the list
  Compare(ask(4).Part(0, 6), {4, 0, 1, 2, 32, 3});
  current.valid = 0;
  Compare(Trimmed(ask(4).words), {4});
  const auto list = ask(2);
  for (uint32_t i = 0; i < 3; ++i) Compare(list.Part(kList + i * kBytes, 6), mode(i));
  Compare(list.Part(kList + 3 * kBytes, 4), Words(4));

  Hear(kRequestSetPreferredMode, 0, 5);
  const auto set = [&](uint32_t mask, uint32_t isTest = 0) {
    return session.Ask(kSetOutputParameters, {kFeaturePreferredMode, 1, isTest, mask, 1, 11, 12, 13, 14, 0x1015})[0];
  };
  // A trial tells what would be taken but sends nothing and stores nothing. Bit 1 is the list of
  // modes, which can't be set, so a mask of 7 comes back as 5.
  EXPECT_EQ(set(5, 1), 5u);
  Compare(heard, {});
  EXPECT_EQ(session.miniport.Parameter(kParameterPreferredMode, 1), 1u);
  EXPECT_EQ(set(7), 5u);
  // The output, width, height and rate go out; the 13 for the bits is left out, and 0x1015 is cut
  // to its low byte. The option counts from 1 for utilities and from 0 in the parameter, so 1 is
  // stored as 0.
  Compare(heard, {1, 11, 12, 14, 0x15});
  EXPECT_EQ(session.miniport.Parameter(kParameterPreferredMode, 1), 0u);
  // The mode and the option stand for themselves: if one of the requests is refused, the other
  // part is still done, and the mask in the answer has only its bit.
  for (const auto& [request, left] :
       {std::pair<uint32_t, uint32_t>{kRequestSetPreferredMode, 1}, {kRequestSetHeadParam, 4}}) {
    session.miniport.RefuseRequest(1, request);
    EXPECT_EQ(set(5), left);
    session.miniport.RefuseRequest(0);
  }
}

// Which output stands where in a row of them.
TEST(WholeFeatures, OrderOutputs) {
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.modes = {{160, 96, 60}};
  profile.miniport.outputs = 3;
  Session session(profile);
  const auto show = [&](uint32_t width) {
    return session.EnableHead(0, host::Mode(width, 96, 32)) && session.heads[0]->EnableSurface();
  };
  ASSERT_TRUE(session.Load() && show(160));
  constexpr uint32_t kNone = 0xFFFFFFFF;
  const auto order = [&] { return session.Ask(kAskOutputOrder).Part(0, 6); };
  // One byte for each place, the lowest first, and each is one more than the output, with 0 for
  // none. So 01, 03, 02, 00 means outputs 0, 2, 1 and an empty place.
  session.miniport.SetParameter(kParameterOutputOrder, 0x00020301);
  Compare(order(), {1, 0, 0, 0, 0, 0});  // one output has no order
  ASSERT_EQ(session.Ask(kSetFeature, {kFeatureGrid3x1, 1})[0], 1u);
  session.DisableHead(0);
  ASSERT_TRUE(show(480));
  Compare(order(), {1, 0, 2, 1, kNone, 1});
  const auto set = [&](const Words& fields) { return session.Panel().Ask(kSetOutputOrder, fields); };
  // A 1 in front makes it a trial: it succeeds, and the order stays 0, 2, 1.
  Compare(set({1, 1, 0, 2, kNone}).Part(0, 2), {1, 1});
  Compare(order(), {1, 0, 2, 1, kNone, 1});
  Compare(set({0, 1, 0, 2, kNone}).Part(0, 2), {1, 1});
  Compare(order(), {1, 1, 0, 2, kNone, 1});
  // With kNone in the first place, the fields name a pair and not a whole row. Outputs 0 and 1
  // change places, and 1, 0, 2 becomes 0, 1, 2.
  Compare(set({0, kNone, 0, 1, kNone}).Part(0, 2), {1, 1});  // these two change places
  Compare(order(), {1, 0, 1, 2, kNone, 1});
  // Outputs 4 and 3 don't exist among three, and the last row names output 1 twice. Such orders
  // fail as a whole, and the order from before is kept.
  for (const Words& wrong : {Words{0, 4, 0, 1, kNone}, {0, 3, 0, 1, kNone}, {0, 1, 1, kNone, kNone}})
    EXPECT_EQ(set(wrong).result, kRequestFailed);
  Compare(order(), {1, 0, 1, 2, kNone, 1});
}

// Older utilities know three settings, by numbers of their own.
TEST_F(WholeAnswers, SpeakToOldUtilities) {
  struct Case { uint32_t number, value; Words before, change, after; };
  // The change to 7 doesn't show in its answer afterwards, while 13 and 14 tell the new value. 12
  // isn't one of the three and gets no answer either way.
  for (const Case& c : {Case{7, 1, {1}, {1, 1}, {1}}, {13, 1, {1}, {1}, {1, 1}}, {14, 2, {1}, {1}, {1, 2}},
                        {12, 1, {}, {}, {}}}) {
    Compare(Answer(kAskOldSetting, {c.number}), c.before);
    Compare(Answer(kSetOldSetting, {c.number, c.value}), c.change);
    Compare(Answer(kAskOldSetting, {c.number}), c.after);
  }
}

// A mode has to fit into the desktop's surface on both sides, even where the output has it.
TEST_F(WholeAnswers, SetModesThatFitIntoTheDesktop) {
  // 100 lines don't fit into the first head's 96, and 160 columns don't fit into the second head's
  // 128, so each of these fails on one side only.
  EXPECT_EQ(session.Ask(kSetMode, {0, 0, 128, 100, 32, 0}, 0)[0], 0u);
  EXPECT_EQ(session.Ask(kSetMode, {0, 0, 160, 96, 32, 0}, 1)[0], 0u);
  EXPECT_EQ(session.Ask(kSetMode, {0, 0, 128, 100, 32, 0}, 1)[0], 1u);
}

// Flags of kinds that nobody asked about don't show.
TEST_F(WholeAnswers, TellFlagsApart) {
  uint32_t flags = 0;
  session.miniport.AlterReply(kRequestOutputFlags,
                              [&](host::Reply& reply) { std::memcpy(&reply.bytes[0], &flags, sizeof flags); });
  for (const auto& [code, kind, bit] :
       {std::array<uint32_t, 3>{kAskPropertyRange, 1, 1}, {kAskPropertyRange, 2, 2}, {kAskPropertyRange, 16, 3},
        {kAskPropertyRange, 8, 4}, {kAskPropertyRange, 4, 5}, {kAskPropertyRange, 32, 6},
        {kAskSecondPropertyFlag, 32, 7}, {kAskSecondPropertyFlag, 64, 8}, {kAskSecondPropertyFlag, 4, 9}}) {
    // The bit alone must be enough, and all the others together without it must not be. This finds
    // both a wrong bit and a mask that is too wide.
    flags = 1u << bit;
    EXPECT_EQ(session.Ask(code, {kind})[0], 1u) << bit;
    flags = ~flags;
    EXPECT_EQ(session.Ask(code, {kind})[0], 0u) << bit;
  }
  // The flags still have the last round's value, each bit but 9, and the answer is limited to the
  // lowest three, so 7 is expected.
  EXPECT_EQ(session.Ask(kAskOutputFlags)[0], flags & 7);

  OutputInformation information = {};
  session.miniport.AlterReply(kRequestHeadInfo, [&](host::Reply& reply) {
    std::memcpy(&reply.bytes[0], &information, sizeof information);
  });
  information.isType3 = 1;
  // 0xEF has each bit but 0x10, and 0x10 is that bit alone. For an output of type 3 it decides
  // whether the output is usable.
  for (const auto& [options, usable] : {std::pair<uint8_t, uint32_t>{0xEF, 0}, {0x10, 1}}) {
    session.miniport.Shared().headOptions = options;
    EXPECT_EQ(session.Ask(kAskOutput, {1}).As<OutputDescription>().flags & OutputDescription::kUsable, usable);
  }
}

// Where the outputs show another picture than the desktop's own pixels.
TEST(WholeFeatures, DescribeOtherPictures) {
  for (const auto& [kind, pixelMode, alpha] : {std::array<uint32_t, 3>{kSurfaceDeeper, 1, 0xC0000000},
                                               {kSurfaceDeeper, 2, 0x80000000},
                                               {kSurfaceTurned, 0, 0xFF000000}}) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{160, 96, 60}};
    profile.miniport.shown = {kind, kind == kSurfaceTurned, pixelMode};
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(160, 96, 32)) && session.heads[0]->EnableSurface());
    // A picture with a pixel mode has ten bits for each colour, and the alpha mask depends on the
    // mode. Otherwise there are eight bits each.
    Compare(session.Ask(kAskChannelMasks).Part(0, 4), pixelMode ? Words{0x3FF00000, 0xFFC00, 0x3FF, alpha}
                                                                : Words{0xFF0000, 0xFF00, 0xFF, alpha});
    // The turned picture swaps the sides of the desktop, so 160 by 96 is told as 96 by 160.
    if (kind == kSurfaceTurned) Compare(session.Ask(kTryFeature, {kFeatureBorders, 0, 0}).Part(0, 4), {1, 96, 160, 32});
  }
}

// The view is where the pointer was, whatever else about it changes.
TEST_F(WholeAnswers, KeepTheViewAtThePointer) {
  ASSERT_EQ(session.Ask(kSetZoom, {2})[0], 1u);
  DrvMovePointer(session.heads[0]->Surface(), 150, 20, nullptr);
  ASSERT_EQ(session.Ask(kSetPanMode, {1})[0], 1u);
  // At a zoom of 2 the view is 80 by 48. Around 150, 20 it would start at 110, -4, and is moved
  // back to 80, 0 to stay on the desktop.
  Compare(session.Ask(kAskView).Part(0, 2), {80, 0});
  DrvMovePointer(session.heads[0]->Surface(), 60, 50, nullptr);
  const Words view = session.Ask(kAskView).Part(0, 2);
  // Half the view before the pointer: 60 - 40 = 20 and 50 - 24 = 26. The position may be off by a
  // few pixels, more across than down.
  EXPECT_NEAR(int(view[0]), 20, 8);
  EXPECT_NEAR(int(view[1]), 26, 1);
  ASSERT_EQ(session.Ask(kSetPanMode, {0})[0], 1u);
  ASSERT_EQ(session.Ask(kSetPanMode, {1})[0], 1u);
  Compare(session.Ask(kAskView).Part(0, 2), view);

  // Wherever a utility moves it, it stays on the desktop.
  ASSERT_EQ(session.Ask(kSetPanMode, {0})[0], 1u);
  constexpr uint32_t kBeyond = 100000, kBefore = 0xFFFFFF00;
  struct Case { Words asked, answer, view; };
  // The answer is the point cut to the desktop, up to 160 and 96, but the view stops earlier, at
  // 80 and 48, so that its far edge ends with the desktop. kBefore is -256 as a signed number and
  // is cut to 0.
  for (const Case& c : {Case{{kBeyond, 20}, {160, 20}, {80, 20}}, {{16, kBeyond}, {16, 96}, {16, 48}},
                        {{kBefore, 30}, {0, 30}, {0, 30}}, {{32, kBefore}, {32, 0}, {32, 0}}}) {
    Compare(session.Ask(kSetView, c.asked).Part(0, 2), c.answer);
    Compare(session.Ask(kAskView).Part(0, 2), c.view);
  }
}

// All that a panel is told about its screens, for desktops of their own and for one alone.
TEST(WholeFeatures, ListWholeScreens) {
  constexpr uint32_t kNowhere = 0x80000000;
  struct Case { uint32_t heads, outputs; std::vector<Words> screens; };  // key, flags and the words that follow
  using Screen = ScreenRecord;
  constexpr uint32_t kAlways = Screen::kListed | Screen::kOrdinaryType, kShown = kAlways | Screen::kShows;
  // The board with one head has a second output that shows nothing, and all eight of its
  // coordinates are kNowhere. With two heads each output shows a desktop, and the second is marked
  // as another one.
  for (const Case& c :
       {Case{1, 2,
             {{0x00, kShown | Screen::kFirstPair | Screen::kOwnDesktop, 0, 0, 160, 96, 0, 0, 160, 96},
              {0x11, kAlways | Screen::kSecondPair | Screen::kOwnDesktop, kNowhere, kNowhere, kNowhere, kNowhere,
               kNowhere, kNowhere, kNowhere, kNowhere}}},
        {2, 2,
         {{0x00, kShown | Screen::kFirstPair | Screen::kOwnDesktop, 0, 0, 160, 96, 0, 0, 160, 96},
          {0x11, kShown | Screen::kFirstPair | Screen::kOtherDesktop, 0, 0, 128, 100, 0, 0, 128, 100}}}}) {
    SCOPED_TRACE(c.heads);
    host::BoardProfile profile = host::PlainProfile(c.heads);
    profile.miniport.modes = {{160, 96, 60}, {128, 100, 60}};
    profile.miniport.outputs = c.outputs;
    Session session(profile);
    ASSERT_TRUE(session.Load());
    for (uint32_t head = 0; head < c.heads; ++head)
      ASSERT_TRUE(session.EnableHead(head, head ? host::Mode(128, 100, 32) : host::Mode(160, 96, 32)) &&
                  session.heads[head]->EnableSurface());
    MiniportShared& shared = session.miniport.Shared();
    shared.boardIdentity[0] = 0x12345678;
    shared.adapterGroupHigh = 0x21;
    shared.adapterGroupMiddle = 0x43;
    const auto reply = session.Ask(kAskScreens);
    EXPECT_EQ(reply[0], c.screens.size());
    for (uint32_t i = 0; i < c.screens.size(); ++i) {
      const Words words = reply.Part(1 + i * sizeof(Screen) / 4, sizeof(Screen) / 4);
      Words expected = Words{0} + c.screens[i] + Words{0x12345678, 0x430021, i, 2};
      // The key has the group of the adapter above its low twelve bits: 0x21 from bit 24 and 0x43
      // from bit 12. The second screen's key is therefore 0x21043011.
      expected[1] |= (0x21u << 12 | 0x43) << 12;
      Compare(Words(words.begin(), words.begin() + expected.size()), expected);
      // The monitor's data isn't in the table. It has to match what the question about the same
      // output gives, and it must not be empty, as two empty ones would match too.
      const auto output = session.Ask(kAskOutput, {i});
      const auto& known = output.As<OutputDescription>();
      const Screen& screen = reply.As<ScreenList>().screens[i];
      EXPECT_EQ(screen.monitorDataBytes, known.monitorDataBytes);
      EXPECT_EQ(std::memcmp(screen.monitorData, known.monitorData, sizeof screen.monitorData), 0);
      EXPECT_NE(known.monitorDataBytes, 0u);
    }
  }
}

// Three features of the first head can be had through the second one, too; others can't.
TEST_F(WholeAnswers, ServeTheFirstHeadThroughTheSecond) {
  const Words view = {11, 12, 113, 94};
  Compare(session.Ask(kSetFeatureParameters, Words{kFeaturePartnerView, 0, 1} + view, 1).Part(0, 1), {1});
  for (const uint32_t head : {0, 1})
    Compare(Answer(kAskFeatureParameters, {kFeaturePartnerView, 1}, head), Words{1} + view);
  // The arrangement is refused through the second head, for setting as for asking. The last
  // question, through the first head, shows that the 5 wasn't stored: the answer has its mask and
  // nothing else.
  Compare(Answer(kSetFeatureParameters, {kFeatureArrangement, 0, 2, 0, 0, 5}, 1), {});
  Compare(Answer(kAskFeatureParameters, {kFeatureArrangement, 15}, 1), {});
  Compare(Answer(kAskFeatureParameters, {kFeatureArrangement, 2}, 0), {2});
}

// The miniport's ranges are three words each, and the answer has four, with a zero in third place.
// After 501 and 502 come 503, 504, 0, 505 and then 506, 507, 0, 508; twelve ranges and the two
// words make 50.
TEST_F(WholeAnswers, TellTheRangesOfMonitors) {
  SayNumbers(kRequestTimingRanges, 501);
  const auto reply = session.Ask(kAskOutput, {1});
  Words expected = {501, 502};
  for (uint32_t i = 0; i < 12; ++i) expected = expected + Words{503 + 3 * i, 504 + 3 * i, 0, 505 + 3 * i};
  Compare(reply.Part(offsetof(OutputDescription, rangeWords) / 4, 50), expected);
}

// Timings belong to an output, and only those that there are have any.
TEST_F(WholeAnswers, ChooseTheTimingsOfAnOutput) {
  const auto set = [&](uint32_t output, uint32_t mask, uint32_t option) {
    return session.Ask(kSetOutputParameters, {kFeatureTimings, output, 0, mask, option, 75, 0, 0, 0, 0}).Part(0, 2);
  };
  session.miniport.AlterReply(kRequestCustomTimingBuild, [](host::Reply& reply) {
    reinterpret_cast<TimingReply*>(&reply.bytes[0])->timing.words[0] =
        static_cast<const AdjustTimingRequest*>(reply.input)->argument;
  });
  ASSERT_EQ(session.Ask(kSetFeature, {kFeatureTimings, 1})[0], 1u);
  // There is no output 4, so nothing is taken. For output 0, bit 0 of the mask covers the option
  // and bit 1 the 75; each is changed below while the other keeps its value.
  Compare(set(4, 1, 1), {0, 0});
  Compare(set(0, 1, 1), {1, 2});
  EXPECT_EQ(session.miniport.Parameter(kParameterOutputOption, 0), 1u);
  const auto ask = [&](uint32_t mask) { return Answer(kAskOutputParameters, {kFeatureTimings, 0, mask}); };
  Compare(ask(1), {1, 1});
  Compare(set(0, 2, 0), {2, 0});
  Compare(ask(3), {3, 1, 75});
  Compare(set(0, 1, 0), {1, 2});
  Compare(ask(3), {3, 0, 75});
}

// What can't be had changes no option that is stored.
TEST_F(WholeAnswers, ForgetRefusedFeatures) {
  const auto grid = [&] {
    return Words{session.miniport.Parameter(kParameterGridColumns), session.miniport.Parameter(kParameterGridRows)};
  };
  // What is stored before the attempt is kept for comparison, since the refused grid of two by two
  // must not leave its columns and rows behind.
  const Words before = grid();
  Compare(Answer(kSetFeature, {kFeatureGrid2x2, 1}), {});
  Compare(grid(), before);

  // An output counts as attached in three ways.
  for (const uint32_t word : {0, 1, 2, 3}) {
    // `word` is captured by value, as the function runs after this statement. In the round with 3
    // none of the words is set, and the output isn't attached.
    Say<AdapterStatus>(kRequestQueryInfo, [word](AdapterStatus& status) {
      const uint32_t is[3] = {word == 0, word == 1, word == 2};
      status.outputs[1] = {is[0], {is[1], is[2]}};
    });
    const OutputState state = session.Ask(kAskOutputState, {1}).As<OutputState>();
    EXPECT_EQ(state.isAttached, word < 3);
    // Only the first of the three words also counts as detected; the other two make the output
    // attached without that flag.
    EXPECT_EQ((state.flags & OutputState::kIsDetected) != 0, word == 0);
    EXPECT_EQ(state.roles, word < 3 ? OutputState::kFilms : 0u);
  }
}

// The feature is asked for with 5 and told as 2 by the first head. The second head doesn't list it
// as its own, yet owner and kind are stored for both heads.
TEST_F(WholeAnswers, SpanBothHeadsTogether) {
  Compare(session.Ask(kSetFeature, {kFeatureSpanning1, 5}).Part(0, 1), {1});
  for (const uint32_t head : {0, 1}) {
    Compare(session.Ask(kAskFeature, {kFeatureSpanning1}, head).Part(0, 2), head ? Words{0, 0} : Words{2, 2});
    EXPECT_EQ(session.miniport.Parameter(kParameterSpanningOwner, head), 2u);
    EXPECT_EQ(session.miniport.Parameter(kParameterSpanningKind, head), 1u);
  }
}

// ---- Settings -------------------------------------------------------------------------------------------------------

// What is stored for each, what the answers say, and what is in force at once.
TEST_F(WholeAnswers, ChangeSettings) {
  // Four settings begin their answers with a word from the adapter's status instead of a 1.
  // Different numbers show which word belongs to which: 53 to the head switch, 54 to the second
  // output, 52 to the grey settings and 51 to deep pictures.
  Say<AdapterStatus>(kRequestQueryInfo, [](AdapterStatus& status) {
    status.words88[0] = 51;
    status.words88[1] = 52;
    status.words104[0] = 53;
    status.words116[0] = 54;
  });
  // The lines are compared as a set, so their order doesn't matter, while equal lines are still
  // counted.
  const auto kept = [&] {
    std::multiset<std::string> all;
    std::istringstream text(session.miniport.Kept());
    for (std::string line; std::getline(text, line);) all.insert(line);
    return all;
  };
  struct Case { uint32_t number, value; Words before, change, after; std::string stored; };
  // The rows share one session and build on each other, so their order matters: text gamma starts
  // at 3 in its second row because the first has set it. Where a change is in force at once, the
  // second word of the answer moves, and the third stays.
  for (const Case& c : {
           Case{kSettingFullScreen, 1, {1, 2, 2}, {1, 1}, {1, 2, 2}, "value 3D.TintamaraFullScreen, 2, 5: 1 0 0 0"},
           {kSettingAAMode, 3, {1, 82, 82}, {1, 1}, {1, 82, 82}, "value 3D.AAMode, 2, 5: 3 0 0 0"},
           {kSettingFiltering, 3, {1, 0xFFFFFF, 0xFFFFFF}, {1, 1}, {1, 0xFFFFFF, 0xFFFFFF},
            "value 3D.TEFilteringOptions, 2, 5: 3 0 0 0"},
           {kSettingFlipOnVBlank, 2, {1, 3, 3}, {1, 1}, {1, 3, 3}, "value 3D.FlipOnVBlank, 2, 5: 2 0 0 0"},
           {kSettingDeepTargets, 1, {1, 2, 2}, {1, 4}, {1, 1, 2}, "parameter 101 of head 0: 1"},
           {kSettingTextGamma, 3, {1, 20, 20}, {1}, {1, 3, 20}, "value DisplayDriver.AlphaTextGamma, 2, 5: 3 0 0 0"},
           {kSettingTextGamma, 0, {1, 3, 20}, {}, {1, 3, 20}, ""},
           {kSettingSecondMemory, 1, {1}, {1, 4}, {1}, "parameter 135 of head 0: 1"},
           {kSettingPointerSize, 2, {1}, {1, 16}, {1, 2}, "parameter 127 of head 0: 2"},
           {kSettingPointerColours, 3, {1}, {1, 16}, {1, 3}, "parameter 128 of head 0: 3"},
           {kSettingDecoder, 2, {1, 1, 2}, {1, 4}, {1, 2, 2}, "value DirectX.DxVaSupport, 2, 5: 0 0 0 0"},
           {kSettingOverlays, 2, {1, 1, 1}, {1, 4}, {1, 2, 1}, "value DirectX.OverlayEnable, 2, 5: 0 0 0 0"},
           {kSettingOverlayPitch, 2, {1, 1, 1}, {1, 1}, {1, 1, 1},
            "value DirectX.OverlayForcePitchEqualToWidth, 2, 5: 0 0 0 0"},
           {kSettingOverlayAutoFlip, 1, {1, 2, 2}, {1, 1}, {1, 2, 2},
            "value DirectX.OverlayAutoFlipEnable, 2, 5: 1 0 0 0"},
           {kSettingOverlayEmulation, 1, {1, 2, 2}, {1, 1}, {1, 2, 2},
            "value DirectX.OverlayEmulationEnable, 2, 5: 1 0 0 0"},
           {kSettingStereo, 1, {1, 2, 2}, {1, 4}, {1, 2, 2}, "value OGL.Stereo, 2, 5: 1 0 0 0"},
           {kSettingOverlayPitchYuy2, 1, {1, 2, 1}, {1, 1}, {1, 2, 1},
            "value DirectX.OverlayYUY2ForcePitchEqualToWidth, 2, 5: 1 0 0 0"},
           {kSettingConfiguration, 3, {}, {1}, {}, "parameter 112 of head 0: 3"},
           {kSettingHeadSwitch, 1, {53, 2, 2}, {1, 4}, {53, 1, 2}, "parameter 181 of head 1: 1"},
           {kSettingSecondOutput, 1, {54, 2, 2}, {1, 4}, {54, 2, 2}, "parameter 73 of head 0: 1"},
           {kSettingGreyPalette, 2, {52, 1, 1}, {}, {52, 2, 1}, "parameter 177 of head 1: 2"},
           {kSettingGreyPalette, 4, {52, 2, 1}, {}, {52, 1, 1}, "parameter 177 of head 1: 4"},  // no such kind
           {kSettingGreyPictures, 1, {52, 2, 2}, {1, 0x60006, 128, 100, 8}, {52, 2, 2}, "parameter 178 of head 1: 1"},
           {kSettingGreyPictures, 2, {52, 2, 2}, {1, 0x40004}, {52, 2, 2}, ""},
           {kSettingPlainPictures, 1, {1, 1, 1}, {1}, {1, 1, 1}, ""},
           {kSettingDeepPictures, 1, {51, 2, 2}, {1, 0x40004}, {1, 1, 2}, "parameter 179 of head 1: 1"},
           {kSettingPlainPictures, 1, {1, 2, 1}, {1, 0x40004}, {1, 1, 1}, ""},
           {5, 1, {}, {}, {}, ""}}) {
    SCOPED_TRACE(testing::Message() << "setting " << c.number << " = " << c.value);
    Compare(Answer(kAskSetting, {c.number}, 1), c.before);
    const auto before = kept();
    // A trial has to give the same answer as the change itself and store nothing. The grey palette
    // is left out of the trials.
    if (c.number != kSettingGreyPalette) Compare(Answer(kSetSetting, {c.number, c.value, 1}, 1), c.change);
    EXPECT_EQ(kept(), before);
    Compare(Answer(kSetSetting, {c.number, c.value, 0}, 1), c.change);
    Compare(Answer(kAskSetting, {c.number}, 1), c.after);
    std::string stored;
    // New or altered lines are collected. A line that only went away isn't noticed, so an empty
    // string means that nothing new was written, not that nothing changed.
    for (const std::string& line : kept())
      if (!before.contains(line)) stored += line;
    EXPECT_EQ(stored, c.stored);
  }
}

// A refused change leaves nothing half done.
TEST_F(WholeAnswers, TakeRefusedSettingsBack) {
  struct Case { uint32_t number, value, request, refused; };
  // The last number tells which of the requests of that kind is refused. With 2, the first has
  // already been carried out when the second fails, so the driver has to undo it.
  for (const Case& c : {Case{kSettingConfiguration, 3, kRequestSendConfig, 1},
                        {kSettingGreyPictures, 1, kRequestSendConfig, 1},
                        {kSettingGreyPictures, 1, kRequestSetHeadParam, 1},
                        {kSettingGreyPictures, 1, kRequestSetHeadParam, 2},
                        {kSettingDeepPictures, 1, kRequestSetHeadParam, 2},
                        {kSettingHeadSwitch, 1, kRequestSetHeadParam, 1},
                        {kSettingSecondMemory, 1, kRequestSetParam, 1},
                        {kSettingAAMode, 3, kRequestWriteValue, 1}}) {
    SCOPED_TRACE(testing::Message() << "setting " << c.number << ", request " << std::hex << c.request);
    // Gives each row the same start, so that what one row asks for isn't already in force for the
    // next.
    for (const uint32_t id : {kParameterHasGreyPalette, kParameterDeepPictures, kParameterConfiguration})
      session.miniport.SetParameter(id, 0);
    const std::string before = session.miniport.Kept();
    session.miniport.RefuseRequest(c.refused, c.request);
    Compare(Answer(kSetSetting, {c.number, c.value, 0}), {});
    // The empty answer alone could have another cause. This makes sure that the request was really
    // sent and refused, and that the comparison below looks at a change that was taken back.
    EXPECT_TRUE(session.miniport.HasRefused());
    session.miniport.RefuseRequest(0);
    EXPECT_EQ(session.miniport.Kept(), before);
  }
}
