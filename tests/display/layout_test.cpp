// What display configurations compute without the miniport.
#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "driver/display/configs/config_lists.h"
#include "driver/display/mode_match.h"
#include "driver/display/pan_viewport.h"

namespace {

ModeRecord Mode(uint32_t width, uint32_t height, uint32_t bits = 32) {
  ModeRecord mode = {};
  mode.width = width;
  mode.height = height;
  mode.bitsPerPixel = bits;
  return mode;
}

int Match(const std::vector<ModeRecord>& modes, const ModeRecord& request, uint32_t flags) {
  uint32_t index = 0;
  return ModeMatch(modes.data(), modes.size(), request, flags, &index) ? int(index) : -1;
}

}  // namespace

TEST(DisplayModes, TheClosestModeIsChosenByTheFlags) {
  const std::vector<ModeRecord> modes = {Mode(800, 600), Mode(1024, 768), Mode(960, 720), Mode(800, 600, 16),
                                         Mode(640, 480, 8)};
  struct Case { ModeRecord request; uint32_t flags; int index; };
  for (const auto& [request, flags, index] : {
           Case{Mode(1000, 700), 12, 2},
           Case{Mode(1000, 700), 10, 1},
           Case{Mode(1024, 768), 0, 1},
           Case{Mode(1000, 700), 9, -1},
           Case{Mode(800, 600, 24), 17, 0},   // next depth above
           Case{Mode(800, 600, 24), 33, 3},   // next depth below
           Case{Mode(800, 600, 8), 33, -1},
           Case{Mode(2000, 650), 12 | 64, 0},  // the height decides
           Case{Mode(800, 500), 12, -1},       // as wide, but higher
       }) {
    EXPECT_EQ(Match(modes, request, flags), index) << request.width << 'x' << request.height << " flags " << flags;
  }
  // A mode that is too high doesn't hide a smaller one behind it.
  EXPECT_EQ(Match({Mode(800, 600), Mode(640, 480)}, Mode(800, 500), 12), 1);
}

TEST(DisplayModes, ALayoutTurnsAndMultipliesTheDesktop) {
  constexpr uint32_t w = 300, h = 200, kAsBefore = 9;
  struct Case { uint32_t width, height, rotation; };  // of a single desktop, by the layout's code
  constexpr Case kCases[] = {{w, h, 0},     {w, h, 0},         {h, w, 1},         {w, h, 2},
                             {h, w, 3},     {h, 2 * w, 1},     {2 * w, h, 2},     {h, 2 * w, 3},
                             {2 * h, w, 1}, {w, 2 * h, 2},     {2 * h, w, 3},     {2 * w, h, kAsBefore},
                             {w, 2 * h, kAsBefore}, {3 * w, 2 * h, kAsBefore}, {2 * h, 3 * w, 1}, {3 * w, h, 2},
                             {2 * h, 3 * w, 3}, {w, h, 0}};
  for (uint32_t code = 0; code < std::size(kCases); ++code) {
    for (const uint32_t before : {0, 1, 2, 3}) {
      SCOPED_TRACE(testing::Message() << "code " << code << ", " << before << " quarter turns before");
      const Case& expected = kCases[code];
      ModeRecord source = before % 2 ? Mode(2 * h, 3 * w, 16) : Mode(3 * w, 2 * h, 16), result = {};
      source.kind = result.kind = 21;
      source.columns = 3;
      source.rows = 2;
      source.rotation = result.rotation = before;
      const uint32_t rotation = expected.rotation == kAsBefore ? before : expected.rotation;
      EXPECT_EQ(LayoutTransform(code, source, &result), expected.width != source.width ||
                                                            expected.height != source.height || rotation != before);
      EXPECT_EQ(result.width, expected.width);
      EXPECT_EQ(result.height, expected.height);
      EXPECT_EQ(result.rotation, rotation);
      EXPECT_EQ(result.kind, 0u);
      EXPECT_EQ(result.bitsPerPixel, 16u);
    }
  }
  ModeRecord single = Mode(w, h), result;
  EXPECT_FALSE(LayoutTransform(kShapeGrid, single, &(result = {})));
  EXPECT_EQ(result.width, w);
}

TEST(DisplayPan, TheViewFollowsThePointerInsideItsBounds) {
  const RECTL bounds = {0, 0, 1600, 1200};
  CPanViewportOrigin viewport(8, 1, {0, 0, 800, 600}, bounds);
  EXPECT_FALSE(viewport.FollowPoint(900, 0));  // off
  viewport.PanSetMode(kPanAtEdge);
  EXPECT_TRUE(viewport.FollowPoint(805, 100));
  EXPECT_EQ(viewport.view.left, 8);
  EXPECT_EQ(viewport.lastOrigin.x, 8);
  EXPECT_FALSE(viewport.FollowPoint(1700, 100));  // outside the bounds
  EXPECT_TRUE(viewport.FollowPoint(0, 0));
  EXPECT_FALSE(viewport.FollowPoint(0, 0));
  EXPECT_TRUE(viewport.FollowPoint(1600, 1200));
  EXPECT_EQ(viewport.view.right, 1600);
  EXPECT_EQ(viewport.view.bottom, 1200);

  viewport.PanSetMode(kPanCentred);
  viewport.FollowPoint(700, 600);
  EXPECT_NEAR(viewport.view.left + 400, 700, 8);
  EXPECT_NEAR(viewport.view.top + 300, 600, 1);

  viewport.PanSetMode(kPanReport);
  const RECTL before = viewport.view;
  EXPECT_TRUE(viewport.FollowPoint(10, 10));
  EXPECT_EQ(viewport.view.left, before.left);

  EXPECT_FALSE(viewport.Resize(1601, 600));
  EXPECT_FALSE(viewport.Resize(0, 600));
  EXPECT_FALSE(viewport.Move(801, 0));
  EXPECT_FALSE(viewport.Move(-8, 0));
  EXPECT_TRUE(viewport.Move(800, 600));
  EXPECT_TRUE(viewport.Resize(1600, 1200));
  EXPECT_EQ(viewport.view.left, 0);
  EXPECT_EQ(viewport.view.bottom, 1200);

  CPanViewport odd(8, 1, {0, 0, 700, 525}, {0, 0, 1400, 1050});
  odd.CentreOnPoint(1399, 1049);
  EXPECT_EQ(odd.view.top, 525);
  EXPECT_EQ(odd.view.bottom, 1050);
}

// Step by step, as long as the pointer is beyond the zone in which nothing moves, and the view still inside its bounds.
TEST(DisplayPan, TheViewGoesNoFartherThanItMust) {
  constexpr RECTL kBounds = {0, 0, 1000, 700};
  const auto sides = [](const RECTL& r) { return std::array{r.left, r.top, r.right, r.bottom}; };
  for (const SIZEL steps : {SIZEL{1, 1}, {8, 1}, {16, 4}}) {
    for (const uint32_t mode : {kPanAtEdge, kPanCentred}) {
      CPanViewportOrigin viewport(steps.cx, steps.cy, {320, 160, 620, 360}, kBounds);
      viewport.PanSetMode(mode);
      RECTL view = {320, 160, 620, 360}, zone = {320, 160, 619, 359};
      if (mode == kPanCentred) {
        const LONG left = (470 - steps.cx / 2) / steps.cx * steps.cx, top = (260 - steps.cy / 2) / steps.cy * steps.cy;
        zone = {left, top, left + steps.cx, top + steps.cy};
      }
      for (uint32_t i = 0, random = 5; i < 400; ++i, random = random * 1664525 + 1013904223) {
        const POINTL at = {LONG(random >> 8 & 1023), LONG(random >> 18 & 1023) * 3 / 4};
        const RECTL before = view;
        const bool isInside = at.x <= kBounds.right && at.y <= kBounds.bottom;
        const auto move = [&](LONG RECTL::*low, LONG RECTL::*high, LONG point, LONG step) {
          for (const LONG by : {step, -step})
            while ((by > 0 ? point > zone.*high && view.*high + by <= kBounds.*high
                           : point < zone.*low && view.*low + by >= kBounds.*low)) {
              for (RECTL* each : {&view, &zone}) each->*low += by, each->*high += by;
            }
        };
        if (isInside) move(&RECTL::left, &RECTL::right, at.x, steps.cx);
        if (isInside) move(&RECTL::top, &RECTL::bottom, at.y, steps.cy);
        ASSERT_EQ(viewport.FollowPoint(at.x, at.y), BOOL(sides(view) != sides(before))) << at.x << ", " << at.y;
        ASSERT_EQ(sides(viewport.view), sides(view)) << at.x << ", " << at.y << " in mode " << mode;
        ASSERT_EQ(viewport.lastOrigin.x, view.left);
        ASSERT_EQ(viewport.lastOrigin.y, view.top);
      }
    }
  }
}

TEST(DisplayPan, ALinkedViewStaysInsideTheFollowedDesktop) {
  for (RECTL given :
       {RECTL{-100000, 0, 100000, 5}, RECTL{5000, 5000, 6000, 6000}, RECTL{0, 0, 0, 0}, RECTL{9, 9, 3, 3}}) {
    CPanViewportLinked viewport(8, 1, &given, {0, 0, 1024, 768});
    EXPECT_GE(given.left, 0);
    EXPECT_LE(given.right, 1024);
    EXPECT_LE(given.bottom, 768);
    EXPECT_LT(given.left, given.right);
    viewport.CentreOnPoint(5, 5);
    EXPECT_EQ(given.left, viewport.view.left);
  }
}

TEST(DisplayConfigs, SayWhichOutputCounts) {
  CDisplayConfig config(kConfigDesktop, nullptr);
  for (uint32_t i = 0; i < kOutputs; ++i) {
    config.outputs[i].width = 100 + i;
    config.outputs[i].height = 200 + i;
    config.outputs[i].zoomX = uint16_t(2 + i);
    config.outputs[i].zoomY = uint16_t(i == 2 ? 0 : 6 + i);
  }
  const auto rect = [&] {
    RECTL shown;
    return DisplayConfigOutputRect(&config, &shown) ? std::array{shown.left, shown.top, shown.right, shown.bottom}
                                                    : std::array<LONG, 4>{};
  };
  EXPECT_EQ(DispCfgHeadIndex(&config), kNoOutputRecord);
  EXPECT_EQ(DispCfgOutputKind(&config), 1u);
  EXPECT_EQ(rect(), (std::array<LONG, 4>{}));
  for (uint32_t i = 0; i < kOutputs; ++i) {
    SCOPED_TRACE(i);
    config.mode.outputMask = kMaskOutputRecord[i];
    EXPECT_EQ(DispCfgHeadIndex(&config), i);
    EXPECT_EQ(DispCfgOutputKind(&config), 1u);
    EXPECT_EQ(rect(), (std::array<LONG, 4>{0, 0, LONG(100 + i), LONG(200 + i)}));
    config.outputs[i].flags = kOutputPaired;
    EXPECT_EQ(DispCfgOutputKind(&config), 2u);
    config.mode.outputMask |= kMaskBorders2;
    EXPECT_EQ(DispCfgOutputKind(&config), i == 3 ? 32u : 8u);
    config.mode.outputMask |= kMaskBorders;
    EXPECT_EQ(DispCfgOutputKind(&config), i == 3 ? 16u : 4u);
    uint32_t factors[2];
    DisplayConfigOutputScale(&config, i, factors);
    EXPECT_EQ(factors[0], 2 + i);
    EXPECT_EQ(factors[1], i == 2 ? 4 : 6 + i);
    DisplayConfigOutputScale(&config, kNoOutputRecord, factors);
    EXPECT_EQ(factors[0] * factors[1], 1u);
  }
  config.mode.outputMask = kMaskOutputRecord[3] | kMaskOutputRecord[2];
  EXPECT_EQ(DispCfgHeadIndex(&config), 2u);
}

TEST(DisplayConfigs, TurnPartsWithTheDesktop) {
  constexpr std::array<LONG, 4> kTurned[] = {
      {10, 20, 40, 90}, {30, 10, 100, 40}, {160, 30, 190, 100}, {20, 160, 90, 190}};
  for (uint32_t turns = 0; turns < 4; ++turns) {
    const RECTL part = RotateRect({10, 20, 40, 90}, {200, 120}, turns);
    EXPECT_EQ((std::array{part.left, part.top, part.right, part.bottom}), kTurned[turns]) << turns;
  }
}

TEST(DisplayLists, TheLastExclusiveConfigurationIsCurrent) {
  CConfigListSet set;
  CDisplayConfig desktop(kConfigDesktop, nullptr), wide(kConfigWide, nullptr), bars(kConfigColourBars, nullptr);
  CDisplayConfig zoom(kConfigZoom, nullptr), zoom2(kConfigZoom, nullptr);
  for (CDisplayConfig* config : {&desktop, &wide, &bars}) config->kind = kListExclusive;
  for (CDisplayConfig* config : {&desktop, &wide}) config->flags |= kConfigMayReplace;
  zoom.kind = zoom2.kind = kListAdditive;

  EXPECT_FALSE(ConfigListAttach(&set, TRUE, nullptr));
  EXPECT_EQ(ConfigListReplaced(&set, &desktop), nullptr);
  for (CDisplayConfig* config : {&desktop, &wide, &bars, &zoom, &zoom2})
    EXPECT_TRUE(ConfigListAttach(&set, TRUE, config));
  EXPECT_EQ(ConfigListCurrent(&set), &bars);
  EXPECT_EQ(wide.state, ConfigState::Inactive);
  EXPECT_EQ(ConfigListFindByType(&set, kConfigZoom), &zoom);
  EXPECT_EQ(zoom2.state, ConfigState::Inactive);
  EXPECT_EQ(ConfigListNextAfterDetach(&set, &bars), &wide);
  EXPECT_EQ(ConfigListNextAfterDetach(&set, &desktop), &wide);
  EXPECT_EQ(ConfigListNextAfterDetach(&set, &zoom), nullptr);

  // Brought to the front again, the desktop stands in the list once.
  ConfigListAttach(&set, TRUE, &desktop);
  EXPECT_EQ(ConfigListCurrent(&set), &desktop);
  ConfigListAttach(&set, FALSE, &desktop);
  EXPECT_EQ(ConfigListCurrent(&set), &bars);
  EXPECT_FALSE(ConfigListContains(&set, kConfigDesktop));
}
