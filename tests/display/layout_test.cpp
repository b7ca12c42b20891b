// What display configurations compute without the miniport.
#include <gtest/gtest.h>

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
  ModeRecord single = Mode(1024, 768), grid = Mode(2048, 1536), turned = Mode(768, 1024);
  grid.columns = grid.rows = 2;
  turned.rotation = 1;
  struct Case { uint32_t code; ModeRecord source; uint32_t width, height, rotation; BOOL differs; };
  for (const auto& [code, source, width, height, rotation, differs] : {
           Case{6, single, 2048, 768, 2, TRUE},
           Case{1, single, 1024, 768, 0, FALSE},
           Case{2, single, 768, 1024, 1, TRUE},
           Case{1, turned, 1024, 768, 0, TRUE},
           Case{8, single, 1536, 1024, 1, TRUE},
           Case{12, grid, 1024, 1536, 0, TRUE},
           Case{13, grid, 2048, 1536, 0, FALSE},
           Case{14, grid, 1536, 2048, 1, TRUE},
           Case{99, grid, 1024, 768, 0, TRUE},
       }) {
    ModeRecord result = {};
    EXPECT_EQ(LayoutTransform(code, source, &result), differs) << code;
    EXPECT_EQ(result.width, width) << code;
    EXPECT_EQ(result.height, height) << code;
    EXPECT_EQ(result.rotation, rotation) << code;
  }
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
