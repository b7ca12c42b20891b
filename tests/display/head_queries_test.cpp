// What utilities and the hardware pointer learn about a head that shows a desktop.
#include "driver/display/head_queries.h"

#include <algorithm>
#include <array>

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/display/board_class.h"
#include "driver/display/colour_adjust.h"
#include "driver/display/head_table.h"
#include "driver/display/head_views.h"
#include "driver/display/mode_set.h"
#include "tests/session/session.h"

namespace {

struct Pointers final : CHeadPointers {
  struct Planes {
    BOOL isAttached;
    RECTL rect, clip;
    POINTL origin;
    int32_t scale[4];
    uint32_t rotation;
    BOOL isClipped, isBordered, isPaired;
    PointerColours colours;
  } heads[4] = {};

  BOOL PointerAttachHead(uint32_t head) override { return heads[head].isAttached = TRUE; }
  void PointerDetachHead(uint32_t head) override { heads[head].isAttached = FALSE; }
  void PointerSetHeadRect(uint32_t head, const RECTL& rect) override { heads[head].rect = rect; }
  void PointerSetHeadOrigin(uint32_t head, int32_t x, int32_t y) override { heads[head].origin = {x, y}; }
  void PointerSetHeadScale(uint32_t head, int32_t width, int32_t toWidth, int32_t height, int32_t toHeight) override {
    int32_t* scale = heads[head].scale;
    scale[0] = width, scale[1] = toWidth, scale[2] = height, scale[3] = toHeight;
  }
  void PointerSetHeadRotation(uint32_t head, uint32_t rotation) override { heads[head].rotation = rotation; }
  void PointerSetHeadClip(uint32_t head, const RECTL* clip) override {
    heads[head].isClipped = clip != nullptr;
    if (clip) heads[head].clip = *clip;
  }
  void PointerSetHeadColorMatrix(uint32_t head, const PointerColours* colours) override {
    heads[head].isBordered = colours != nullptr;
    if (colours) heads[head].colours = *colours;
  }
  void PointerSetHeadControlBit(uint32_t head, BOOL isOn) override { heads[head].isPaired = isOn != 0; }
};

class HeadQueries : public testing::Test {
 protected:
  HeadQueries() : session(Profile()) {}
  ~HeadQueries() override {
    if (session.heads[0]) Pdev()->headPointers = nullptr;
  }
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.outputs = 2;
    profile.miniport.modes = {{200, 120, 60}, {340, 50, 75}};
    return profile;
  }
  void SetUp() override {
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(200, 120, 32)) && session.heads[0]->EnableSurface());
  }
  CPdev* Pdev() { return session.Pdev(); }

  Session session;
  Pointers pointers;
};

template <class T>
std::function<void(host::Reply&)> Alter(void (*change)(T&)) {
  return [change](host::Reply& reply) { change(*reinterpret_cast<T*>(reply.bytes.data())); };
}

}  // namespace

TEST_F(HeadQueries, ListTheModesOfAnOutput) {
  const CDevLockGuard lock(Pdev());
  // A monitor that comes after the driver has asked for their number brings more than there is room for.
  session.miniport.AlterReply(kRequestWriteConfigB, [](host::Reply& reply) { ++reply.bytes[0]; });
  ConfigModeRequest last = {0, Pdev()->displayHead->currentBlock};
  ConfigModeReply listed;
  while (ConfigBlockCache(Pdev(), last, &listed) && listed.valid) ++last.index;
  EXPECT_EQ(last.index, 6u);

  UtilityMode modes[43];
  ASSERT_EQ(HeadModeListQuery(Pdev(), 0, 43, modes), 2u);
  EXPECT_EQ(modes[1].width, 340u);
  EXPECT_EQ(modes[1].refresh, 75u);
  EXPECT_EQ(modes[1].id, 255);
  EXPECT_EQ(HeadModeListQuery(Pdev(), 0, 1, modes), 1u);
  EXPECT_EQ(HeadModeListQuery(Pdev(), 0, 0, modes), 0u);
  // The mode that is shown is one of them in any case.
  Pdev()->displayHead->currentMode.width = 210;
  ASSERT_EQ(HeadModeListQuery(Pdev(), 0, 43, modes), 3u);
  EXPECT_EQ(modes[2].width, 210u);
  Pdev()->displayHead->currentMode.width = 200;

  session.miniport.AlterReply(kRequestHeadInfo, Alter<OutputInformation>([](auto& info) { info.hasCurrentMode = 1; }));
  ASSERT_EQ(HeadModeListQuery(Pdev(), 0, 43, modes), 1u);
  EXPECT_EQ(modes[0].width, 200u);

  session.miniport.AlterReply(kRequestHeadInfo, Alter<OutputInformation>([](auto& info) { info.hasModeList = 1; }));
  session.miniport.AlterReply(kRequestReadModeList, Alter<ModeListReply>([](auto& list) {
    for (uint32_t i = 0; i < 32; ++i) list.entries[i] = {{i, 720, 576, 50}, {0, 0, i == 5, 0}};
    list.count = 1000;
  }));
  ASSERT_EQ(HeadModeListQuery(Pdev(), 0, 43, modes), 32u);
  EXPECT_EQ(modes[5].id, 5);
  EXPECT_EQ(modes[5].flags[2], 2);
  EXPECT_EQ(modes[5].flags[3], 1);
  EXPECT_TRUE(HeadModeFind(Pdev(), 31, modes));
  EXPECT_FALSE(HeadModeFind(Pdev(), 32, modes));
}

TEST_F(HeadQueries, KeepOptionsOfOutputsThatExist) {
  const CDevLockGuard lock(Pdev());
  EXPECT_TRUE(HeadOutputOptionSet(Pdev(), 1, 1));
  EXPECT_TRUE(HeadOutputOptionGet(Pdev(), 1));
  EXPECT_FALSE(HeadOutputOptionGet(Pdev(), 0));
  session.miniport.ForgetRequests();
  EXPECT_FALSE(HeadOutputOptionSet(Pdev(), 1, 0x01000000));
  EXPECT_FALSE(HeadOutputOptionGet(Pdev(), 4));

  OutputTable* table = DisplayHeadOutputTable(Pdev()->displayHead);
  table->optionIsCommon = 1;
  table->commonOutput = 4;
  EXPECT_FALSE(HeadOutputOptionSet(Pdev(), 1, 0));
  EXPECT_EQ(session.miniport.Requests(), 0u);
  table->commonOutput = 1;
  EXPECT_TRUE(HeadOutputOptionGet(Pdev(), 0));
}

TEST_F(HeadQueries, ZoomWhereThePointerIs) {
  const CDevLockGuard lock(Pdev());
  CDisplayHead* head = Pdev()->displayHead;
  DisplayHeadNotifyConfigs(Pdev()->displayConfigs, head, 100, 60);
  for (uint32_t factor : {0u, 3u, 8u, 0x80000001u}) EXPECT_FALSE(HeadViewRecenter(Pdev(), factor)) << factor;
  EXPECT_FALSE(DisplayHasConfig(Pdev()->displayConfigs, head, kConfigZoom));
  for (uint32_t factor : {2u, 4u}) {
    EXPECT_TRUE(HeadViewRecenter(Pdev(), factor));
    const int32_t width = 200 / factor, height = 120 / factor;
    EXPECT_NEAR(head->outputs[0].viewX, 100 - width / 2, 8) << factor;
    EXPECT_NEAR(head->outputs[0].viewY, 60 - height / 2, 1) << factor;
  }
  EXPECT_TRUE(HeadViewRecenter(Pdev(), 1));
  EXPECT_EQ(head->outputs[0].viewX, 0u);
}

// The desktop has no pixels for the edges between outputs.
TEST_F(HeadQueries, OutputsOverlapByTheGapsBetweenThem) {
  const CDevLockGuard lock(Pdev());
  CHeadTable* table = Pdev()->adapter->headTable;
  HeadRecord& record = table->heads[0];
  const HeadRecord before = record;
  record.mode.width = 800;
  record.mode.height = 600;
  record.mode.columnGaps[0] = 10;
  record.mode.rowGap = 6;
  record.mode.columns = record.mode.rows = record.outputs.columns = record.outputs.rows = 2;
  for (uint32_t i = 0; i < 4; ++i) record.outputs.outputs[i] = {1, i % 2, i / 2, i, 0, 0};
  RECTL rect;
  ASSERT_TRUE(HeadViewOutputRect(table, 3, 0, &rect));
  EXPECT_TRUE(RectEqual(rect, {390, 294, 790, 594}));
  ASSERT_TRUE(HeadViewOutputRect(table, 0, 0, &rect));
  EXPECT_TRUE(RectEqual(rect, {0, 0, 400, 300}));
  EXPECT_FALSE(HeadViewOutputRect(table, 0, 1, &rect));
  record = before;
}

TEST_F(HeadQueries, GapsComeBackAfterARestart) {
  constexpr std::pair<uint32_t, uint32_t> kGaps[] = {
      {kLayoutTwoColumns, 10}, {kLayoutThreeColumns, 20}, {kLayoutFourColumns, 30}, {kLayoutSquare, 40}};
  {
    const CDevLockGuard lock(Pdev());
    CDisplayHead* head = Pdev()->displayHead;
    head->layoutValues[0] = 1;
    for (const auto& [layout, gap] : kGaps) EXPECT_TRUE(HeadLayoutValueSet(head, layout, gap));
    EXPECT_TRUE(DisplayHeadSaveOptions(head, FALSE));
  }
  session.DisableHead(0);
  session.miniport.AlterReply(kRequestQueryInfo, [](host::Reply& reply) {
    reinterpret_cast<AdapterStatus*>(reply.bytes.data())->hasGapOptions = 1;
  });
  SetUp();
  for (const auto& [layout, gap] : kGaps)
    EXPECT_EQ(HeadViewOutputValue(Pdev()->displayHead, layout), gap + 1) << layout;
}

TEST_F(HeadQueries, PointersAppearWhereTheOutputShowsThem) {
  const CDevLockGuard lock(Pdev());
  CDisplayConfigManager* manager = Pdev()->displayConfigs;
  CDisplayConfig* config;
  ASSERT_TRUE(DisplayCurrentConfig(manager, Pdev()->displayHead, &config));
  Pdev()->headPointers = &pointers;
  const Pointers::Planes& planes = pointers.heads[0];
  ASSERT_TRUE(HeadViewsApply(manager->views, config));
  EXPECT_TRUE(planes.isAttached);
  EXPECT_FALSE(pointers.heads[1].isAttached);
  EXPECT_EQ(planes.rect.right, 200);
  EXPECT_EQ(planes.rect.bottom, 120);
  EXPECT_EQ(planes.scale[0], planes.scale[1]);
  EXPECT_FALSE(planes.isClipped || planes.isBordered);

  struct Case { uint32_t factor; BOOL accepted; int32_t width, height; };
  for (const auto& [factor, accepted, width, height] : {Case{2, TRUE, 400, 240}, {2 << 16 | 1, TRUE, 400, 120},
                                                        {3, FALSE, 400, 120}, {2 << 16, FALSE, 400, 120}}) {
    EXPECT_EQ(HeadViewZoom(manager->views, config, factor, 0), accepted) << factor;
    EXPECT_EQ(planes.scale[1], width) << factor;
    EXPECT_EQ(planes.scale[3], height) << factor;
  }

  // A part of it is enlarged with the rest.
  HeadView& view = manager->views->views[0];
  const HeadView before = view;
  view.source = {10, 20, 70, 100};
  view.isClipped = TRUE;
  EXPECT_TRUE(HeadViewZoom(manager->views, config, 2 << 16 | 4, 0));
  EXPECT_TRUE(RectEqual(planes.clip, {20, 80, 140, 400}));
  EXPECT_EQ((std::array{planes.scale[0], planes.scale[1], planes.scale[2], planes.scale[3]}),
            (std::array{60, 120, 80, 320}));
  view = before;

  // Colours follow the adjustment once an output takes them that way.
  manager->views->views[0].usesColours = TRUE;
  ColorAdjustBlock colours = kNeutralColours;
  ASSERT_TRUE(ColorAdjustSet(Pdev(), 2, colours));
  EXPECT_NEAR(planes.colours.offset[0], 16, 0.01);
  const float luminance = planes.colours.matrix[3];
  EXPECT_NEAR(luminance, 0.504, 0.001);
  colours.contrast = 5000;
  ASSERT_TRUE(ColorAdjustSet(Pdev(), 2, colours));
  EXPECT_NEAR(planes.colours.matrix[3], luminance / 2, 0.001);

  HeadViewsDetach(manager->views, config);
  EXPECT_FALSE(planes.isAttached);
}

TEST_F(HeadQueries, DesktopsAreSmallerByTheirGaps) {
  const CDevLockGuard lock(Pdev());
  CDisplayHead& head = *Pdev()->displayHead;
  const ModeRecord before = head.layoutMode;
  struct Case { uint32_t columns, rows, gaps[3], rowGap, width, height; };
  for (const Case& c : {Case{1, 1, {10, 20, 30}, 6, 900, 700}, {2, 1, {10, 0, 0}, 6, 890, 700},
                        {3, 1, {10, 20, 0}, 6, 870, 700}, {4, 1, {10, 20, 30}, 6, 840, 700},
                        {2, 2, {10, 20, 30}, 6, 890, 694}, {1, 2, {10, 20, 30}, 6, 900, 700}}) {
    head.layoutMode.columns = c.columns;
    head.layoutMode.rows = c.rows;
    std::copy(std::begin(c.gaps), std::end(c.gaps), head.layoutMode.columnGaps);
    head.layoutMode.rowGap = c.rowGap;
    for (const uint32_t isOn : {0, 1}) {
      session.miniport.SetParameter(kParameterGapCompensation, isOn);
      EXPECT_EQ(DisplayWidthLessBorders(Pdev(), &head, 900), isOn ? c.width : 900) << c.columns << " x " << c.rows;
      EXPECT_EQ(DisplayHeightLessBorders(Pdev(), &head, 700), isOn ? c.height : 700) << c.columns << " x " << c.rows;
    }
  }
  head.layoutMode = before;
}

TEST_F(HeadQueries, BeginWithTheBoardsWayToPan) {
  const CDevLockGuard lock(Pdev());
  CDisplayHead copy(Pdev());
  for (const auto& [stored, options, mode] :
       {std::array<uint32_t, 3>{0, 0, 2}, {0, 1 << 4, 1}, {0, 0xEF, 2}, {3, 1 << 4, 3}}) {
    session.miniport.SetParameter(kParameterPanMode, stored);
    session.miniport.Shared().headOptions = static_cast<uint8_t>(options);
    ASSERT_TRUE(DisplayHeadInit(&copy, Pdev()));
    EXPECT_EQ(copy.parameters.zoom.panMode, mode);
    EXPECT_EQ(copy.parameters.zoom.factor, 1u);
  }
}

TEST_F(HeadQueries, KnowTheBoard) {
  const HANDLE miniport = session.miniport.Device();
  struct Case { uint32_t board, boardClass; };
  for (const auto& [id, boardClass] : {Case{849, 1}, {1024, 1}, {1280, 1}, {1281, 1}, {2384, 4}, {2432, 4}, {2448, 4},
                                       {850, 0}, {0, 0}, {1282, 0}}) {
    session.miniport.AlterReply(kRequestBoardId, [id = id](host::Reply& reply) {
      *reinterpret_cast<BoardIdReply*>(&reply.bytes[0]) = {id, 77};
    });
    BoardClass board;
    BoardClassQuery(&board, &miniport);
    EXPECT_EQ((std::array{board.boardId, board.revision, board.boardClass}), (std::array{id, 77u, boardClass}));
    session.miniport.RefuseRequest(1);
    BoardClassQuery(&board, &miniport);
    EXPECT_EQ(board.boardId + board.revision + board.boardClass, 0u);
    BoardClassQuery(&board, nullptr);
    EXPECT_EQ(board.boardId, 0u);
  }
}

TEST_F(HeadQueries, TellLayoutsApart) {
  const CDevLockGuard lock(Pdev());
  OutputTable& grid = Pdev()->adapter->headTable->heads[1].outputs;
  const OutputTable before = grid;
  constexpr uint32_t kLayouts[] = {kLayoutTwoColumns, kLayoutThreeColumns, kLayoutFourColumns, kLayoutSquare, 16};
  struct Case { uint32_t columns, rows, layouts; };
  for (const auto& [columns, rows, layouts] : {Case{1, 1, 0}, {2, 1, 1}, {3, 1, 3}, {4, 1, 7}, {2, 2, 9}, {1, 4, 0},
                                               {3, 2, 1}, {4, 2, 1}, {2, 0, 0}, {1, 2, 0}}) {
    grid.columns = columns;
    grid.rows = rows;
    for (uint32_t i = 0; i < std::size(kLayouts); ++i)
      EXPECT_EQ(HeadLayoutIs(Pdev(), 1, kLayouts[i]), BOOL(layouts >> i & 1)) << columns << " x " << rows << ", " << i;
  }
  grid = before;
  EXPECT_FALSE(HeadLayoutIs(Pdev(), 4, kLayoutTwoColumns));
}

// An output that knows two standards.
TEST_F(HeadQueries, SwitchTheStateOfAnOutput) {
  const CDevLockGuard lock(Pdev());
  uint32_t state = 0x80000001, isOn = 7;
  session.miniport.AlterReply(kRequestHeadInfo, [&](host::Reply& reply) {
    reinterpret_cast<OutputInformation*>(&reply.bytes[0])->state = state;
  });
  session.miniport.AlterReply(kRequestGetHeadDword,
                              [&](host::Reply& reply) { isOn = *static_cast<const uint32_t*>(reply.input); });
  for (const uint32_t next : {2u, 1u, 2u, 0u}) {
    EXPECT_TRUE(HeadSetState(Pdev(), next));
    EXPECT_EQ(isOn, next != 0);
    EXPECT_EQ(HeadQueryState(Pdev()), next ? next : 2);
  }
  EXPECT_FALSE(HeadSetState(Pdev(), 3));
  for (const uint32_t request : {kRequestSetHeadParam, kRequestGetHeadDword}) {
    session.miniport.RefuseRequest(1, request);
    EXPECT_FALSE(HeadSetState(Pdev(), 1));
    session.miniport.RefuseRequest(0);
    EXPECT_EQ(HeadQueryState(Pdev()), 2u);
  }
  for (state = 0; state < 4; ++state) EXPECT_EQ(HeadQueryState(Pdev()), state == 1 ? 2u : 0u);

  constexpr int32_t kNone = -1;
  constexpr int32_t kCodes[3][6] = {{kNone, kNone, kNone, kNone, kNone, kNone},
                                    {2, 1, 4, kNone, kNone, kNone},
                                    {kNone, 1, 0, kNone, 2, kNone}};
  for (uint32_t kind = 0; kind < 3; ++kind)
    for (uint32_t index = 0; index < 6; ++index) EXPECT_EQ(OutputCodeMap(kind, index), kCodes[kind][index]);
}

TEST_F(HeadQueries, EnlargeWhatTheOutputCan) {
  const CDevLockGuard lock(Pdev());
  CDisplayHead& head = *Pdev()->displayHead;
  OutputRecord& output = *DisplayHeadShownOutput(&head);
  const uint32_t flags = output.flags;
  const ModeRecord mode = head.currentMode;
  const auto factors = [&] {
    uint32_t all = 0;
    for (uint32_t factor = 1; factor <= 4; factor *= 2) all |= HeadOutputCapsTest(Pdev(), factor) ? factor : 0;
    return all;
  };
  for (const auto& [flag, expected] : {std::pair<uint32_t, uint32_t>{0, 0}, {kOutputZoom1, 1}, {kOutputZoom2, 2},
                                       {kOutputZoom4, 4}, {kOutputZoom1 | kOutputZoom4, 5}}) {
    output.flags = flag;
    EXPECT_EQ(factors(), expected);
  }
  output.flags = kOutputZoom1 | kOutputZoom2 | kOutputZoom4;
  EXPECT_EQ(factors(), 7u);
  head.currentMode.columns = 2;
  EXPECT_EQ(factors(), 1u);
  head.currentMode.columns = 1;
  head.currentMode.rows = 2;
  EXPECT_EQ(factors(), 1u);
  head.currentMode = mode;
  head.currentMode.outputMask |= kMaskBorders2;
  EXPECT_EQ(factors(), 1u);
  head.currentMode = mode;
  output.flags = flags;
}

// On a desktop over several outputs each has its own part, turned as the output is.
TEST_F(HeadQueries, PointersHaveThePartOfEachOutput) {
  const CDevLockGuard lock(Pdev());
  CDisplayConfigManager* manager = Pdev()->displayConfigs;
  CDisplayConfig* config;
  ASSERT_TRUE(DisplayCurrentConfig(manager, Pdev()->displayHead, &config));
  HeadRecord& record = Pdev()->adapter->headTable->heads[0];
  const HeadRecord before = record;
  const ModeRecord mode = config->mode;
  Pdev()->headPointers = &pointers;
  const auto sides = [](const RECTL& r) { return std::array{r.left, r.top, r.right, r.bottom}; };
  for (const uint32_t rotation : {0, 1, 2, 3}) {
    SCOPED_TRACE(rotation);
    const bool isTurned = rotation & 1;
    const LONG width = 100, height = 120;  // of each output's part
    record.mode.columns = record.outputs.columns = config->mode.columns = 2;
    record.mode.rows = record.outputs.rows = config->mode.rows = 1;
    record.mode.rotation = config->mode.rotation = config->rotation = rotation;
    record.mode.width = config->mode.width = isTurned ? height : 2 * width;
    record.mode.height = config->mode.height = isTurned ? 2 * width : height;
    for (uint32_t i : {0, 1}) {
      record.outputs.outputs[i] = {1, 1 - i, 0, i, 0, 0};
      config->mode.outputMask |= kMaskOutputRecord[i];
      config->outputs[i].width = 90 + i;
      config->outputs[i].height = 130 + i;
      config->outputs[i].flags = i ? uint32_t{kOutputPaired} : 0;
    }
    ASSERT_TRUE(HeadViewsApply(manager->views, config));
    for (LONG i : {0, 1}) {
      const Pointers::Planes& planes = pointers.heads[i];
      const LONG left = (1 - i) * width, shown = 90 + i;
      EXPECT_TRUE(planes.isAttached);
      EXPECT_EQ(sides(planes.rect), (std::array{left, LONG(0), left + width, height}));
      EXPECT_EQ(planes.rotation, rotation);
      EXPECT_TRUE(planes.isClipped == (shown != width || height != 130 + i));
      EXPECT_EQ(sides(planes.clip), (std::array{LONG(0), LONG(0), shown, height}));
      EXPECT_EQ(planes.isPaired, i == 1);
      EXPECT_EQ((std::array{planes.scale[0], planes.scale[1], planes.scale[2], planes.scale[3]}),
                isTurned ? (std::array{int32_t(height), int32_t(height), int32_t(shown), int32_t(shown)})
                         : (std::array{int32_t(shown), int32_t(shown), int32_t(height), int32_t(height)}));
    }
  }
  record = before;
  config->mode = mode;
  config->rotation = 0;
}
