// Requests of utilities with wrong words in them, wrong sizes, or a board that refuses: each gets an answer, and the
// desktops stay.
#include <algorithm>
#include <cstring>
#include <random>
#include <set>

#include "tests/escape/panels.h"
#include "tests/escape/utility_requests.h"
#include "tests/random.h"

namespace {

using Words = std::vector<uint32_t>;

class UtilityRequests : public PanelTest {
 protected:
  struct State {
    std::string kept;  // by the miniport
    std::vector<Words> answers, pictures;
    bool operator==(const State&) const = default;
  };
  State Look() {
    State state = {session->miniport.Kept(), {}, {}};
    for (uint32_t head = 0; head < 2; ++head) {
      if (!session->heads[head]) continue;
      host::ControlPanel panel = Panel(head);
      for (const UtilityWish& wish : UtilityWishes(kWidth, kHeight, 0, 0))
        if (IsQuestion(wish.code)) state.answers.push_back(panel.Ask(wish.code, wish.fields, wish.replyBytes).words);
    }
    for (uint32_t output = 0; output < 4; ++output) state.pictures.push_back(session->board.Look(output).pixels);
    return state;
  }
};

}  // namespace

TEST_F(UtilityRequests, AreAllServed) {
  for (uint32_t heads : {1, 2}) {
    Start(Profile(heads, 2));
    host::Process process;
    const host::InProcess inside(process);
    const uint32_t event = uint32_t(reinterpret_cast<uintptr_t>(process.CreateEvent()));
    const uint32_t memory = uint32_t(reinterpret_cast<uintptr_t>(process.Allocate(kWidth * kHeight * 4)));
    std::set<uint32_t> unknown;
    for (const UtilityWish& wish : UtilityWishes(kWidth, kHeight, event, memory))
      if (!Panel(heads - 1).Ask(wish.code, wish.fields, wish.replyBytes).result) unknown.insert(wish.code);
    EXPECT_EQ(unknown, std::set<uint32_t>());
    TearDown();
  }
}

TEST_F(UtilityRequests, ThatOnlyTryLeaveNoTrace) {
  Start(Profile(2, 4));
  for (uint32_t head : {0, 1}) Panel(head).FetchNews();
  const State before = Look();
  for (const UtilityWish& wish : UtilityWishes(kWidth, kHeight, 0, 0)) {
    if (!IsTrial(wish)) continue;
    SCOPED_TRACE(wish.Name());
    for (uint32_t head : {0, 1}) {
      Panel(head).Ask(wish.code, wish.fields);
      EXPECT_EQ(Panel(head).FetchNews().flags, 0u);
    }
    ASSERT_EQ(session->miniport.Kept(), before.kept);
  }
  const State after = Look();
  EXPECT_EQ(after.pictures, before.pictures);
  for (uint32_t i = 0; i < before.answers.size(); ++i) EXPECT_EQ(after.answers[i], before.answers[i]) << i;
}

// Whatever is refused on the way: the answer says whether it was done, and that is true. STEP=1 refuses everything in
// its turn.
TEST_F(UtilityRequests, SayWhetherTheyWereCarriedOut) {
  const std::set<uint32_t> codes = {
      kSetOutputParameters, kSetOutputOrder, kSetColour, kSetRamps, kSetZoom, kSetSetting, kSetValue,
      kSetOutputOption, kSetPanMode, kSetPreferredTiming, kSetProfile, kSetProperty, kSetHeadState};
  const uint32_t step = Given("STEP", 23);
  std::vector<UtilityWish> wishes = UtilityWishes(kWidth, kHeight, 0, 0);
  std::erase_if(wishes, [&](const UtilityWish& wish) {
    const bool areBorders = wish.code == kSetFeatureParameters && wish.fields[0] == kFeatureBorders;
    // Of the palette's kind the answer never says anything.
    return !(codes.contains(wish.code) || areBorders) || IsTrial(wish) ||
           (wish.code == kSetSetting && wish.fields[0] == kSettingGreyPalette);
  });
  uint32_t number = 0;
  for (size_t i = 0; i < wishes.size(); i += step == 1 ? 1 : 3) {
    const UtilityWish& wish = wishes[i];
    SCOPED_TRACE(wish.Name());
    for (const bool refusesMemory : {false, true}) {
      Start(Profile(2));
      const State before = Look();
      const host::ControlPanel::Reply done = Panel().Ask(wish.code, wish.fields, wish.replyBytes);
      const State after = Look();
      TearDown();
      Start(Profile(2));
      bool wasRefused = true;
      for (uint32_t k = 1 + number++ % step; wasRefused; k += step) {
        SCOPED_TRACE(testing::Message() << (refusesMemory ? "allocation " : "request ") << k);
        if (refusesMemory) host::RefuseAllocation(k);
        else session->miniport.RefuseRequest(k);
        const host::ControlPanel::Reply reply = Panel().Ask(wish.code, wish.fields, wish.replyBytes);
        wasRefused = refusesMemory ? host::AllocationsAsked() >= k : session->miniport.HasRefused();
        host::RefuseAllocation(0);
        session->miniport.RefuseRequest(0);
        EXPECT_EQ(session->Adapter().arenaUsed, 0u);
        const bool isDone = reply.result == done.result && reply[0] == done[0];
        const State now = Look(), &expected = isDone ? after : before;
        // A value that the board has anyway may be stored once more.
        if (after.kept != before.kept) {
          EXPECT_EQ(now.kept, expected.kept) << isDone;
        }
        EXPECT_TRUE(now.pictures == expected.pictures) << isDone;
        for (uint32_t i = 0; i < now.answers.size(); ++i)
          EXPECT_EQ(now.answers[i], expected.answers[i]) << isDone << ", answer " << i;
        if (HasFailure()) return;
        if (!isDone) continue;
        TearDown();
        Start(Profile(2));
      }
      TearDown();
    }
  }
}

// ---- Any words ------------------------------------------------------------------------------------------------------

namespace {

// A program whose buffers end where the next access would fault.
struct Utility {
  static constexpr uint32_t kRoom = 8192;
  Utility()
      : event(uint32_t(reinterpret_cast<uintptr_t>(process.CreateEvent()))),
        input(static_cast<uint8_t*>(process.Allocate(kRoom))),
        output(static_cast<uint8_t*>(process.Allocate(kRoom))),
        wishes(UtilityWishes(PanelTest::kWidth, PanelTest::kHeight, event,
                             uint32_t(reinterpret_cast<uintptr_t>(input)))) {}

  host::Process process;
  const uint32_t event;
  uint8_t *const input, *const output;
  const std::vector<UtilityWish> wishes;
};

}  // namespace

TEST_F(UtilityRequests, AreAnsweredWhateverTheySay) {
  const uint32_t calls = Given("CALLS", 3000), seed = Given("SEED"), quarterTurns = seed % 4;
  std::mt19937 random(1 + seed);
  const auto any = [&](uint32_t below) { return uint32_t(random() % below); };
  host::BoardProfile profile = Profile(2, 4);
  if (quarterTurns) profile.miniport.shown = {kSurfaceTurned, quarterTurns};
  if (any(2)) profile.miniport.features = kFeatureMirror;
  profile.board.atOnce = !any(3);
  Start(profile);
  std::optional<Utility> utilities[2];
  for (auto& utility : utilities) utility.emplace();
  uint32_t served = 0;

  for (uint32_t i = 0; i < calls && !HasFailure(); ++i) {
    std::optional<Utility>& own = utilities[any(2)];
    const UtilityWish& wish = own->wishes[any(own->wishes.size())];
    SCOPED_TRACE(testing::Message() << "request " << i << ": " << std::hex << wish.code);
    Words request = {wish.code, uint32_t(12 + 4 * wish.fields.size()), wish.replyBytes};
    request.insert(request.end(), wish.fields.begin(), wish.fields.end());
    const uint32_t kEdges[] = {0,
                               1,
                               2,
                               3,
                               4,
                               5,
                               87,
                               1025,
                               65535,
                               0x7FFFFFFF,
                               0x80000000,
                               0xFFFFFFFF,
                               0xFFFFFFFE,
                               own->event,
                               any(30),
                               1u << any(32),
                               uint32_t(random())};
    for (uint32_t k = any(4); k && request.size() > 3; --k)
      request[3 + any(std::min<size_t>(request.size() - 3, 24))] = kEdges[any(std::size(kEdges))];
    if (!any(8)) request[1 + any(2)] = kEdges[any(std::size(kEdges))];
    if (!any(64)) request.assign(Utility::kRoom / 4, 0x61616161), request[0] = wish.code;
    ULONG escape = any(8) ? kEscapeUtility : kEscapeUtility2;
    if (!any(16)) {
      escape = kEscapeUtilityLarge;
      request.resize(any(4) ? 6160 / 4 : 4);
      request[0] = kSetFineRamps + any(2);
      request[1] = request[2] = any(4) ? 6160 : kEdges[any(std::size(kEdges))];
    }
    const uint32_t inputBytes = any(16) ? 4 * request.size() : any(4 * request.size());
    const uint32_t outputBytes = any(4) ? std::min(request[2], Utility::kRoom) : any(Utility::kRoom);
    std::memset(own->output, 0xCC, Utility::kRoom);
    uint8_t *const from = own->input + Utility::kRoom - inputBytes, *const to =
                                                                        own->output + Utility::kRoom - outputBytes;
    std::memcpy(from, request.data(), inputBytes);

    if (!any(8)) session->miniport.RefuseRequest(1 + any(20));
    if (!any(8)) host::RefuseAllocation(1 + any(6), 1 + any(2));
    {
      const host::InProcess inside(own->process);
      SURFOBJ* desktop = session->heads[any(2)]->Surface();
      served += session->driver->DrvEscape(desktop, escape, inputBytes, from, outputBytes, to) == 1;
    }
    session->miniport.RefuseRequest(0);
    host::RefuseAllocation(0);
    EXPECT_EQ(session->Adapter().arenaUsed, 0u);
    EXPECT_TRUE(std::all_of(own->output, to, [](uint8_t byte) { return byte == 0xCC; }));
    EXPECT_TRUE(wish.code == kCopyDesktop || !std::memcmp(from, request.data(), inputBytes));

    if (!any(50)) session->board.Blank(any(4));
    if (!any(50)) session->board.Run();
    if (!any(200)) {
      host::Display& display = *session->heads[any(2)];
      EXPECT_TRUE(display.AssertMode(false) && display.AssertMode(true));
    }
    if (!any(500)) own.emplace();
    // The system sets a mode: what the desktop has become by now takes one of these sizes.
    if (!any(300)) {
      const uint32_t head = any(2);
      constexpr SIZEL kSizes[] = {{kWidth, kHeight},     {2 * kWidth, kHeight}, {kWidth, 2 * kHeight},
                                  {3 * kWidth, kHeight}, {4 * kWidth, kHeight}, {2 * kWidth, 2 * kHeight}};
      EXPECT_TRUE(
          std::any_of(std::begin(kSizes), std::end(kSizes), [&](SIZEL size) { return Show(head, size.cx, size.cy); }));
      if (!session->heads[head]) break;
    }
  }
  EXPECT_GT(served, calls / 2);

  // Back to plain desktops.
  for (auto& utility : utilities) utility.reset();
  for (uint32_t head : {0, 1}) {
    host::ControlPanel panel = Panel(head);
    for (uint32_t feature : {1, 2, 3, 4, 5, 12, 16, 17, 18, 21, 22, 23, 25, 26, 27, 28, 100, 101})
      panel.SwitchFeature(feature, false);
    panel.SwitchFeature(kFeaturePartnerDesktop, true);
    panel.ChangeSetting(kSettingPlainPictures, 1);
  }
  for (uint32_t head : {0, 1}) {
    ASSERT_TRUE(Show(head, kWidth, kHeight)) << head;
    EXPECT_EQ(Difference(head, 1, quarterTurns), "") << head;
  }
}
