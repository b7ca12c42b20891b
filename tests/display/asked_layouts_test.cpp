// What the miniport is asked for: the layout that the parameters of a desktop name, and the size that this makes of the
// mode that is shown.
#include <functional>

#include "driver/core/device_lock.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/head_table.h"
#include "driver/display/mode_match.h"
#include "tests/session/drive_out.h"
#include "tests/session/session.h"

namespace {

// The sides differ, so that a turned desktop (120 x 200), a doubled width (400) and a doubled
// height (240) can be told apart.
constexpr uint32_t kWidth = 200, kHeight = 120;

// Catches what the driver asks of the miniport while it tries a layout. The query gives the key
// and the parameter, the apply request after it gives the size, and Try returns them together.
// What the trial made of the head stays in the members until the next Try.
class AskedLayouts : public testing::Test {
 protected:
  struct Asked {
    uint32_t key, parameter, width, height;
    // Brings the == that EXPECT_EQ needs. GoogleTest calls PrintTo to show values that don't
    // match.
    auto operator<=>(const Asked&) const = default;
    friend void PrintTo(const Asked& asked, std::ostream* out) {
      *out << "layout " << asked.key << " with " << asked.parameter << ", " << asked.width << " x " << asked.height;
    }
  };
  using Choose = std::function<void(CDisplayHead&)>;

  AskedLayouts() : session(Profile()) {}
  // Static, because it runs while the members are still being made.
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.outputs = 4;
    profile.miniport.modes = {{kWidth, kHeight, 60}, {160, 100, 60}, {140, 90, 60}, {250, 150, 60}, {300, 180, 60}};
    return profile;
  }
  // ASSERT_TRUE can't be used in a constructor. The replies are hooked after the surface is on,
  // which keeps the requests made until then out of asked.
  void SetUp() override {
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, 32)) &&
                session.heads[0]->EnableSurface());
    session.miniport.AlterReply(kRequestQueryConfig, [this](host::Reply& reply) {
      const auto& question = *static_cast<const QueryConfigRequest*>(reply.input);
      // Clears the size too, so that it comes from the first apply request after this query.
      asked = {question.key, question.parameter2, 0, 0};
    });
    session.miniport.AlterReply(kRequestApplyConfig, [this](host::Reply& reply) {
      const auto& request = *static_cast<const ApplyConfigRequest*>(reply.input);
      // A further apply request, such as one for a replacement mode, doesn't change the size that
      // was asked for first.
      if (!asked.width) asked.width = request.mode.width, asked.height = request.mode.height;
      isPartitioned = request.config.isPartitioned;
    });
  }
  // On a copy of the head, so that each begins with the desktop that is shown.
  Asked Try(uint32_t type, const Choose& choose) {
    asked = {};
    CPdev* pdev = session.Pdev();
    // Covers the copying as well as the trial, so the shown head can't change in between under the
    // same lock.
    const CDevLockGuard lock(pdev);
    CDisplayHead copy(pdev);
    DisplayHeadCopy(&copy, pdev->displayHead);
    copy.trial = 1;
    choose(copy);
    isDone = DisplaySetConfigType(pdev->displayConfigs, &copy, TRUE, type);
    // The copy ends with this function, so what the trial wrote into it is kept for the tests.
    layout = copy.layoutMode;
    changes = copy.changeFlags;
    return asked;
  }

  Session session;
  Asked asked = {};
  uint32_t isPartitioned = 0, changes = 0;
  BOOL isDone = FALSE;
  ModeRecord layout = {};
};

}  // namespace

TEST_F(AskedLayouts, OfPlainAndTurnedDesktops) {
  const auto ask = [&](uint32_t rotation, uint32_t variant, uint32_t partitions) {
    return Try(kConfigDesktop, [=](CDisplayHead& head) {
      head.parameters.desktop = {{}, variant, rotation};
      // Upright desktops pass this on as their parameter. Turned ones give 1 << (rotation - 1)
      // instead, which is 1, 2 and 4 for the rotations 1, 2 and 3.
      head.parameters.modeSet.readParameter = 7;
      head.isPartitioned = partitions != 0;
      head.partitions = partitions;
    });
  };
  struct Case { uint32_t variant, partitions, plain, turned; };
  // Rotation 4 counts as upright, like 0. The quarter turns 1 and 3 swap the sides, so 200 x 120
  // is asked for as 120 x 200. The half turn 2 has the same key as they do but keeps the size.
  for (const Case& c :
       {Case{0, 0, 0, 20}, {1, 0, 0, 20}, {2, 0, 30, 33}, {0, 2, 0, 20}, {1, 2, 0, 17}, {2, 2, 0, 32}}) {
    SCOPED_TRACE(testing::Message() << "variant " << c.variant << ", " << c.partitions << " parts");
    EXPECT_EQ(ask(0, c.variant, c.partitions), (Asked{c.plain, 7, kWidth, kHeight}));
    EXPECT_EQ(ask(4, c.variant, c.partitions), (Asked{c.plain, 7, kWidth, kHeight}));
    EXPECT_EQ(ask(1, c.variant, c.partitions), (Asked{c.turned, 1, kHeight, kWidth}));
    EXPECT_EQ(ask(2, c.variant, c.partitions), (Asked{c.turned, 2, kWidth, kHeight}));
    EXPECT_EQ(ask(3, c.variant, c.partitions), (Asked{c.turned, 4, kHeight, kWidth}));
  }
  // With three parts, variant 1 has the same key whether it is turned or not.
  for (uint32_t rotation : {0, 1}) EXPECT_EQ(ask(rotation, 1, 3).key, 23u);
  EXPECT_EQ(ask(0, 0, 4).parameter, 7u);

  MiniportShared& shared = session.miniport.Shared();
  for (uint32_t board = 0; board < 24; ++board) {
    // One bit for each board with a key of its own. For board 9, kOwn >> 9 & 1 is 1 and the key is
    // 23; for board 10 it is 0 and so is the key.
    constexpr uint32_t kOwn = 1 << 2 | 1 << 3 | 1 << 4 | 1 << 5 | 1 << 8 | 1 << 9 | 1 << 12 | 1 << 17 | 1 << 18;
    shared.layoutKeyBoard = board;
    shared.layoutKeyTest = 1;
    EXPECT_EQ(ask(0, 0, 0).key, kOwn >> board & 1 ? 23u : 0u) << board;
    // Without this flag none of the boards has a key of its own.
    shared.layoutKeyTest = 0;
    EXPECT_EQ(ask(0, 0, 0).key, 0u) << board;
  }

  // Valid information about the output moves variant 2 from the keys 30, 32 and 33 to 24 and 25.
  // When turned, the parameter is then 16 plus the bit of the rotation: 17, 18 and 20.
  session.miniport.AlterReply(kRequestHeadInfo, [](host::Reply& reply) {
    reinterpret_cast<OutputInformation*>(&reply.bytes[0])->isValid = 1;
  });
  EXPECT_EQ(ask(0, 2, 0), (Asked{24, 7, kWidth, kHeight}));
  EXPECT_EQ(ask(1, 2, 0), (Asked{25, 17, kHeight, kWidth}));
  EXPECT_EQ(ask(2, 2, 2), (Asked{25, 18, kWidth, kHeight}));
  EXPECT_EQ(ask(3, 2, 2), (Asked{25, 20, kHeight, kWidth}));
}

TEST_F(AskedLayouts, OfArrangementsAndGrids) {
  // The word picks 1 over 8, or 9 over 10 where isSecond is set. Reflections 1 and 2 lead to keys
  // of their own, while 3 counts as none: {0, 0, 3} gives 8, just like {0, 0, 0}.
  for (const auto& [isSecond, word, reflection, key] :
       {std::array<uint32_t, 4>{0, 0, 0, 8}, {0, 5, 0, 1}, {1, 0, 0, 10}, {1, 5, 0, 9}, {1, 5, 1, 28}, {0, 0, 2, 29},
        {0, 0, 3, 8}}) {
    const auto choose = [&](CDisplayHead& head) { head.parameters.arrangement = {isSecond, word, reflection}; };
    EXPECT_EQ(Try(kConfigArrangement, choose), (Asked{key, 0, kWidth, kHeight})) << isSecond << word << reflection;
    const auto again = [&](CDisplayHead& head) {
      choose(head);
      // With this type to restore, the key is 6 for each of the rows, whatever its arrangement.
      head.restore.type = kConfigArrangement;
    };
    EXPECT_EQ(Try(kConfigArrangement, again).key, 6u);
  }
  for (const auto& [columns, rows, key] :
       {std::array<uint32_t, 3>{2, 1, 5}, {1, 2, 11}, {3, 1, 12}, {1, 3, 13}, {4, 1, 14}, {1, 4, 15}, {2, 2, 16}}) {
    SCOPED_TRACE(testing::Message() << columns << " x " << rows);
    const auto choose = [&](CDisplayHead& head) { head.parameters.grid = {columns, rows}; };
    // One mode spans all outputs of the grid: 3 x 1 makes 600 x 120, and 2 x 2 makes 400 x 240.
    EXPECT_EQ(Try(kConfigGrid, choose), (Asked{key, 0, columns * kWidth, rows * kHeight}));
    EXPECT_TRUE(isDone);
    EXPECT_EQ(layout.width, columns * kWidth);
    EXPECT_EQ(layout.height, rows * kHeight);
    EXPECT_EQ(changes, kChangeSize | kChangeLayout);
  }
  // A 3 x 2 grid gets none of the keys above. Try clears asked first, so 0 is also what remains if
  // no query is sent.
  EXPECT_EQ(Try(kConfigGrid, [](CDisplayHead& head) { head.parameters.grid = {3, 2}; }).key, 0u);
}

TEST_F(AskedLayouts, OfWideDesktops) {
  struct Case { WideParameters wide; Asked asked; };
  constexpr uint32_t w = kWidth, h = kHeight;
  // Turning the whole desktop by a quarter makes 120 x 400 of 400 x 120. With a turn of 2 the
  // outputs stay side by side and each is turned, which makes 240 x 200. For kind 0 and the
  // rotations 1 to 3, the parameter is the bit of the rotation plus 32 if side by side with a turn
  // below 2, or else plus 16: 33 and 17 for rotation 1.
  for (const Case& c : {Case{{1, 0, 0, 0}, {5, 0, 2 * w, h}},    {{0, 0, 0, 0}, {11, 16, w, 2 * h}},
                        {{1, 0, 4, 0}, {5, 0, 2 * w, h}},        {{0, 0, 4, 2}, {11, 16, w, 2 * h}},
                        {{1, 1, 1, 0}, {18, 0, h, 2 * w}},       {{1, 2, 0, 0}, {31, 0, 2 * w, h}},
                        {{1, 0, 1, 0}, {22, 33, h, 2 * w}},      {{1, 0, 2, 0}, {22, 34, 2 * w, h}},
                        {{1, 0, 3, 1}, {22, 36, h, 2 * w}},      {{1, 0, 1, 2}, {21, 17, 2 * h, w}},
                        {{1, 0, 2, 2}, {21, 18, 2 * w, h}},      {{1, 0, 3, 2}, {21, 20, 2 * h, w}},
                        {{0, 0, 1, 0}, {22, 17, 2 * h, w}},      {{0, 0, 2, 0}, {22, 18, w, 2 * h}},
                        {{0, 0, 3, 2}, {22, 20, 2 * h, w}}}) {
    SCOPED_TRACE(testing::Message() << c.wide.isSideBySide << c.wide.kind << c.wide.rotation << c.wide.turn);
    // Parts don't change the key here, as they can for a plain desktop. The flag just has to
    // arrive in the apply request.
    for (const uint32_t hasParts : {0, 1}) {
      EXPECT_EQ(Try(kConfigWide, [&](CDisplayHead& head) {
                  head.parameters.wide = c.wide;
                  head.isPartitioned = hasParts;
                }), c.asked);
      EXPECT_EQ(isPartitioned, hasParts);
      // Masked, because other changes may be reported as well.
      EXPECT_EQ(changes & (kChangeRefresh | kChangeSize | kChangeLayout), kChangeRefresh | kChangeSize | kChangeLayout);
    }
  }
  // Two outputs are there already: the mode that was set last stays.
  for (const uint32_t kind : {kModeSideBySide, kModeSideBySideTurned, kModeStacked, kModeStackedTurned}) {
    for (const uint32_t isSideBySide : {0, 1}) {
      const Asked result = Try(kConfigWide, [&](CDisplayHead& head) {
        head.parameters.wide = {isSideBySide, 0, 0, 0};
        head.currentBlock.kinds[1].kind = kind;
      });
      const bool isThere = isSideBySide == (kind == kModeSideBySide || kind == kModeSideBySideTurned);
      // The product serves both directions: 400 x 120 and 200 x 240 are both 48000, while the mode
      // that stays is 24000. A turned kind counts like the upright one of its direction.
      EXPECT_EQ(result.width * result.height, kWidth * kHeight * (isThere ? 1 : 2)) << kind;
    }
  }
}

// So does a desktop whose outputs stand in that order already.
TEST_F(AskedLayouts, LeavesTheModeOfAGridThatIsThere) {
  for (const auto& [columns, rows] : {std::array<uint32_t, 2>{2, 1}, {1, 2}, {3, 1}, {1, 3}}) {
    SCOPED_TRACE(testing::Message() << columns << " x " << rows);
    const auto stands = [&](CDisplayHead& head) {
      OutputTable* table = DisplayHeadOutputTable(&head);
      table->columns = columns;
      table->rows = rows;
    };
    // Each shape is asked for while each of them stands. From 2 x 1 to 1 x 2 the size becomes 200
    // x 240; from 2 x 1 to 2 x 1 it stays 200 x 120.
    for (const auto& [across, down] : {std::array<uint32_t, 2>{2, 1}, {1, 2}, {3, 1}, {1, 3}}) {
      const Asked grid = Try(kConfigGrid, [&](CDisplayHead& head) {
        stands(head);
        head.parameters.grid = {across, down};
      });
      const bool isThere = across == columns && down == rows;
      EXPECT_EQ(grid.width, isThere ? kWidth : across * kWidth);
      EXPECT_EQ(grid.height, isThere ? kHeight : down * kHeight);
      // A wide desktop has two outputs, so only 2 x 1 and 1 x 2 can be asked for that way too,
      // with the same sizes as the grid.
      if (across * down != 2) continue;
      const Asked wide = Try(kConfigWide, [&](CDisplayHead& head) {
        stands(head);
        head.parameters.wide = {across == 2, 0, 0, 0};
      });
      EXPECT_EQ(wide.width, isThere ? kWidth : across * kWidth);
      EXPECT_EQ(wide.height, isThere ? kHeight : down * kHeight);
    }
  }
}

// The closest mode is taken in place of one that isn't there, and the change says what will be another one.
TEST_F(AskedLayouts, TakeTheClosestMode) {
  std::vector<ModeRecord> offered;
  // This reply gives the number of records, and the next one writes them to where its request
  // points. Both go by offered, which must not change between them.
  session.miniport.AlterReply(kRequestWriteConfigA,
                              [&](host::Reply& reply) { reply.bytes[0] = uint8_t(offered.size()); });
  session.miniport.AlterReply(kRequestWriteConfigB, [&](host::Reply& reply) {
    std::copy(offered.begin(), offered.end(), static_cast<const ModeRecordsRequest*>(reply.input)->records);
    reply.bytes[0] = uint8_t(offered.size());
  });
  std::vector<std::array<uint32_t, 3>> requests;
  session.miniport.AlterReply(kRequestApplyConfig, [&](host::Reply& reply) {
    const ModeRecord& mode = static_cast<const ApplyConfigRequest*>(reply.input)->mode;
    requests.push_back({mode.width, mode.height, mode.bitsPerPixel});
    auto& answer = *reinterpret_cast<ApplyConfigReply*>(&reply.bytes[0]);
    // Refusing just the first request, the one for the wanted mode, sends the driver to the
    // offered ones. The second request is then its choice.
    if (requests.size() == 1) answer.valid = 0;
  });
  const auto mode = [](uint32_t width, uint32_t height, uint32_t bits) {
    ModeRecord record = {};
    record.width = width;
    record.height = height;
    record.bitsPerPixel = bits;
    return record;
  };
  struct Case { std::vector<ModeRecord> offered; uint32_t chosen, changes; };
  // Wanted is 200 x 120 with 32 bits. 160 x 100 is closer than 140 x 90 or 300 x 180. At 250 x
  // 150, 32 bits win over 16. With no 32-bit mode, the full size at 16 bits wins over 8 bits and
  // over a smaller size.
  for (const Case& c : {Case{{mode(300, 180, 32), mode(140, 90, 32), mode(160, 100, 32)}, 2, kChangeSize},
                        {{mode(300, 180, 32), mode(250, 150, 32), mode(250, 150, 16)}, 1, kChangeSize},
                        {{mode(200, 120, 8), mode(160, 100, 16), mode(200, 120, 16)}, 2, kChangeDepth}}) {
    offered = c.offered;
    requests.clear();
    Try(kConfigArrangement, [](CDisplayHead&) {});
    // Has to stop the test on failure, since requests[1] is read below.
    ASSERT_EQ(requests.size(), 2u);
    const ModeRecord& chosen = offered[c.chosen];
    EXPECT_EQ(requests[1], (std::array{chosen.width, chosen.height, chosen.bitsPerPixel}));
    EXPECT_EQ(changes, c.changes);
    EXPECT_EQ((std::array{layout.width, layout.height, layout.bitsPerPixel}), requests[1]);
  }
  // Without any there is nothing to wait for.
  offered.clear();
  requests.clear();
  Try(kConfigWide, [](CDisplayHead&) {});
  EXPECT_EQ(requests.size(), 1u);
  EXPECT_FALSE(isDone);
  EXPECT_EQ(changes, 0u);
}

namespace {

// The head, with a view of the other one's desktop that is only tried.
struct TriedView : CDisplayHead {
  explicit TriedView(CPdev* pdev) : CDisplayHead(pdev) {
    DisplayHeadCopy(this, pdev->displayHead);
    trial = 1;
    // The copy brings along the parameters of the shown head, so the view is cleared before its
    // own fields are set.
    parameters.partnerView = {};
    parameters.partnerView.view = parameters.partnerView.bounds = {0, 0, 200, 120};
    // Gives the other head for 0 and 1, so both heads must be on.
    parameters.partnerView.followedHead = 1 - pdev->headIndex;
  }
};

}  // namespace

// A view of the other head's desktop is shown in a 4:3 mode, as deep as the head's own if there is one.
TEST(ViewModes, HaveTheShapeOfATelevision) {
  host::BoardProfile profile = host::PlainProfile(2);
  // The first mode is 5:3, and the other three are 4:3.
  profile.miniport.modes = {{200, 120, 60}, {400, 300, 60}, {320, 240, 60}, {640, 480, 60}};
  Session session(profile);
  ASSERT_TRUE(session.Load());
  // The depths differ, so the depth that is asked for tells whose was taken.
  for (const uint32_t head : {0, 1})
    ASSERT_TRUE(session.EnableHead(head, host::Mode(200, 120, head ? 32 : 16)) && session.heads[head]->EnableSurface());
  QueryConfigRequest question = {};
  session.miniport.AlterReply(kRequestQueryConfig, [&](host::Reply& reply) {
    question = *static_cast<const QueryConfigRequest*>(reply.input);
  });
  struct Case { uint32_t onHead, ownLayout, width, height, shownWidth, shownHeight; };
  // With a layout of its own, the view gets the mode it names. The other rows end at 400 x 300
  // whatever they name: nothing, the 5:3 mode, or 640 x 481, which misses 4:3 by one line.
  for (const Case& c : {Case{0, 0, 0, 0, 400, 300}, {1, 0, 0, 0, 400, 300}, {0, 1, 640, 480, 640, 480},
                        {1, 1, 320, 240, 320, 240}, {1, 0, 200, 120, 400, 300}, {0, 0, 640, 481, 400, 300}}) {
    SCOPED_TRACE(testing::Message() << c.onHead << ": " << c.width << " x " << c.height);
    CPdev* pdev = session.Pdev(c.onHead);
    const CDevLockGuard lock(pdev);
    TriedView copy(pdev);
    PartnerViewParameters& view = copy.parameters.partnerView;
    view.ownLayout = c.ownLayout;
    view.mode[0] = c.width;
    view.mode[1] = c.height;
    std::array<uint32_t, 3> asked = {};
    session.miniport.AlterReply(kRequestApplyConfig, [&](host::Reply& reply) {
      const ModeRecord& mode = static_cast<const ApplyConfigRequest*>(reply.input)->mode;
      asked = {mode.width, mode.height, mode.bitsPerPixel};
    });
    EXPECT_TRUE(DisplaySetConfigType(pdev->displayConfigs, &copy, TRUE, kConfigPartnerView));
    EXPECT_EQ(asked, (std::array{c.shownWidth, c.shownHeight, c.onHead ? 32u : 16u}));
    // The question is put for the followed head, not for the one that shows the view. The braces
    // give both keys one type, without which the array's type couldn't be deduced.
    EXPECT_EQ((std::array{question.key, question.parameter2, question.head}),
              (std::array{c.ownLayout ? uint32_t{kLayoutFollowOwn} : uint32_t{kLayoutFollow}, c.ownLayout,
                          1 - c.onHead}));
  }
  // The last handler refers to an asked that ended with its round of the loop.
  session.miniport.AlterReply(kRequestApplyConfig, {});
}

// Where the miniport wants that, a mode is offered only if there is memory for it, and looking for some keeps none.
TEST(ViewModes, HaveRoomInMemory) {
  host::BoardProfile profile = host::PlainProfile(2);
  profile.miniport.modes = {{200, 120, 60}, {800, 600, 60}, {320, 240, 60}};
  Session session(profile);
  ASSERT_TRUE(session.Load());
  for (const uint32_t head : {0, 1})
    ASSERT_TRUE(session.EnableHead(head, host::Mode(200, 120, 32)) && session.heads[head]->EnableSurface());
  session.miniport.AlterReply(kRequestWriteConfigB, [](host::Reply& reply) {
    ModeRecord* records = static_cast<const ModeRecordsRequest*>(reply.input)->records;
    // The first byte of the reply is the number of records, so each one that was written gets the
    // mark.
    for (uint32_t i = 0; i < reply.bytes[0]; ++i) records[i].outputMask |= kMaskMemoryTest;
  });
  CPdev* pdev = session.Pdev();
  const auto chosen = [&] {
    const CDevLockGuard lock(pdev);
    TriedView copy(pdev);
    return DisplaySetConfigType(pdev->displayConfigs, &copy, TRUE, kConfigPartnerView) ? copy.currentMode.width : 0;
  };
  // If a search kept its memory, 800 x 600 would no longer be found in a later round.
  for (uint32_t round = 0; round < 3; ++round) {
    EXPECT_EQ(chosen(), 800u);
    // That leaves 2097152 bytes. One picture of 800 x 600 with 32 bits takes 1920000 and two take
    // 3840000, but two of 320 x 240 need just 614400. The limit ends with the round.
    const LittleMemory memory(pdev, 2u << 20);  // a picture of that size would fit, but not two
    EXPECT_EQ(chosen(), 320u);
    EXPECT_EQ(chosen(), 320u);
  }
}

// ---- The second output ----------------------------------------------------------------------------------------------

// Those that nearly every output has come in a fixed order, behind the board's own.
TEST(SecondOutputModes, HaveAnOrder) {
  using Mode = std::array<uint32_t, 3>;
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.features = kFeatureMirror;
  profile.miniport.outputs = 2;
  profile.miniport.modes = {{640, 480, 60}, {800, 600, 60}, {1024, 768, 75}, {1152, 864, 60}, {1280, 960, 60},
                            {1280, 1024, 60}, {160, 100, 60}};
  const std::vector<Mode> usual = {{1024, 768, 32},  {800, 600, 32},  {1024, 768, 16}, {800, 600, 16},
                                   {640, 480, 32},   {640, 480, 16},  {1280, 1024, 32}, {1280, 960, 32},
                                   {1152, 864, 32},  {1280, 1024, 16}, {1280, 960, 16}, {1152, 864, 16}};
  // The first row has no mode of its own, and the last two lack a height or a depth, which counts
  // as none.
  for (const Mode& own : {Mode{0, 0, 0}, {160, 100, 16}, {800, 600, 16}, {160, 0, 16}, {160, 100, 0}}) {
    profile.miniport.parameters = {
        {kParameterDefaultWidth, own[0]}, {kParameterDefaultHeight, own[1]}, {kParameterDefaultBits, own[2]}};
    std::vector<Mode> expected = usual;
    if (own[1] && own[2]) {
      // A mode that is among the usual ones moves to the front and isn't listed twice: 800 x 600
      // with 16 bits leaves twelve entries, 160 x 100 makes thirteen.
      std::erase(expected, own);
      expected.insert(expected.begin(), own);
    }
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(160, 100, 32)) &&
                session.heads[0]->EnableSurface());
    CPdev* pdev = session.Pdev();
    const CDevLockGuard lock(pdev);
    std::array<uint32_t, 2> rates = {};  // the first, and how many
    const auto find = [&](uint32_t index) {
      CDisplayHead copy(pdev);
      DisplayHeadCopy(&copy, pdev->displayHead);
      copy.trial = 1;
      copy.mirror = {0, 0, 0, 0, 0, index};
      // A reference, so after the call it shows what the call wrote into the copy.
      const ModeRecord& mode = copy.layoutMode;
      if (!DisplayRefreshDefaultModes(pdev->displayConfigs, &copy, TRUE)) return Mode{};
      rates = {mode.refreshRates[0], mode.refreshCount};
      return Mode{mode.width, mode.height, mode.bitsPerPixel};
    };
    std::vector<Mode> found;
    // Asks for one index after another until find returns zeros, which it does when the driver has
    // no more modes.
    for (Mode mode; (mode = find(found.size()))[0];) found.push_back(mode);
    EXPECT_EQ(found, expected);

    // Where the user wants it, the output's own choice comes in their place.
    ConfigBlock& first = pdev->adapter->headTable->heads[0].config;
    // This block belongs to the driver and not to a copy, so it is put back before the session
    // ends.
    const ConfigBlock before = first;
    first.hasSelectedOutput = first.selectedOutput = 1;
    session.miniport.AlterReply(kRequestPreferredMode, [](host::Reply& reply) {
      *reinterpret_cast<PreferredModeReply*>(&reply.bytes[0]) = {{kNoStandard, 1280, 960, 72}, 1};
    });
    // The reply alone changes nothing while the parameter isn't set. Index 1 is used because the
    // board's own mode may stand at 0.
    EXPECT_EQ(find(1), expected[1]);
    session.miniport.SetParameter(kParameterPreferredMode, 1, 1);
    EXPECT_EQ(find(1), (Mode{1280, 960, 32}));
    EXPECT_EQ(rates, (std::array{72u, 1u}));  // also at a rate that the mode hasn't among others
    // With the output no longer selected the usual mode is back, even though the parameter is
    // still set.
    first.selectedOutput = 0;
    EXPECT_EQ(find(1), expected[1]);
    first = before;
  }
}
