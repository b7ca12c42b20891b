// What arrives on the video port, as the board writes it into memory and the miniport brings it to overlays.
#include <gtest/gtest.h>

#include <set>

#include "host/board/board.h"
#include "host/miniport/miniport.h"

namespace {

constexpr uint32_t kTiles = 3u << 16, kYuy2 = kScanPackedYuv << 24 | kScanYuy2, kUyvy = kScanPackedYuv << 24;
constexpr uint32_t kFirst = 0x40000, kSecond = 0x60000, kRubbish = 0xABCD;

// Two pixels share their colours: the even one carries u, the odd one v. With the bit of YUY2 the
// brightness is in the low byte, otherwise in the high one. For even and odd x, {48, 0, 103}
// becomes 0x0030 and 0x6730 as YUY2, 0x3000 and 0x3067 as UYVY.
uint32_t WordOf(const host::YuvSample& sample, uint32_t x, uint32_t format) {
  const uint32_t colour = x & 1 ? sample.v : sample.u;
  return format & kScanYuy2 ? colour << 8 | sample.y : sample.y << 8 | colour;
}

// Each line of each field is another one, and so is each pixel.
void Draw(uint32_t field, uint32_t line, std::vector<host::YuvSample>& samples) {
  for (uint32_t x = 0; x < samples.size(); ++x)
    samples[x] = {uint8_t(16 * field + x), uint8_t(line), uint8_t(100 + field)};
}

class Captures : public testing::TestWithParam<uint32_t> {
 protected:
  // Beyond 80 columns and the captured lines there is room left, in which ExpectField finds
  // anything written too far.
  static constexpr uint32_t kWidth = 100, kHeight = 40;  // of the surfaces; fields are smaller

  void SetUp() override {
    board.Plug({.columns = 80, .lines = 16, .period = 100, .draw = Draw});
    for (const uint32_t address : {kFirst, kSecond})
      board.WritePixels({address, layout}, 0, 0, kWidth, std::vector<uint32_t>(kWidth * kHeight, kRubbish));
    board.Store(kCaptureHeight, 12);  // one has a few lines more than are wanted
  }
  void Set(uint32_t buffer, uint32_t address) {
    board.Store(CaptureAddress(buffer), address);
    board.Store(CaptureSurface(buffer), layout);
  }
  // A field in every `step`-th line from `top` on; nothing else was touched there.
  void ExpectField(uint32_t address, uint32_t field, uint32_t top = 0, uint32_t step = 1) {
    const std::vector<uint32_t> pixels = board.ReadPixels({address, layout}, 0, 0, kWidth, kHeight);
    for (uint32_t y = top; y < kHeight; y += step) {
      const uint32_t line = (y - top) / step;
      std::vector<host::YuvSample> samples(80);
      Draw(field, line, samples);
      for (uint32_t x = 0; x < kWidth; ++x) {
        const bool isField = x < 80 && line < 12;
        const uint32_t want =
            isField ? WordOf({samples[x].y, samples[x & ~1u].u, samples[x & ~1u].v}, x, layout) : kRubbish;
        // This leaves only the helper at the first wrong pixel; the test that called it goes on.
        ASSERT_EQ(pixels[y * kWidth + x], want) << x << ", " << y;
      }
    }
  }

  host::Board board{{.chipWord = 0x0401}};
  const uint32_t layout = kWidth | kTiles | GetParam();
};

TEST_P(Captures, FillTheBuffersThatAreOnInTurn) {
  Set(0, kFirst);
  Set(2, kSecond);
  // Buffer 1 is left out, so the unit has to go from 0 straight to 2.
  board.Store(kCaptureEnabled, CaptureBufferOn(0) | CaptureBufferOn(2));
  board.Field();  // the unit is off
  ASSERT_EQ(board.ReadPixels({kFirst, layout}, 0, 0, 1, 1)[0], kRubbish);
  board.Store(kCaptureControl, kCaptureOn | kCaptureStarted);
  for (uint32_t field = 0; field < 3; ++field) {
    const uint32_t status = board.Load(kCaptureStatus);
    EXPECT_EQ(status & kCaptureOddField, field & 1 ? kCaptureOddField : 0);
    // The status names the buffer by its own number, 2, and not by its place among those that are
    // on.
    EXPECT_EQ(status >> kCaptureFillingShift & kCaptureFilling, field & 1 ? 2u : 0u);
    board.Field();
  }
  ExpectField(kFirst, 2);
  ExpectField(kSecond, 1);

  // Amid a field the unit goes on where it began, but stops at once.
  Set(2, kFirst);
  // The board gets on with its work while registers are read, so these loads bring part of field
  // 3, still into kSecond although buffer 2 has a new address by now.
  for (int i = 0; i < 40; ++i) board.Load(kCaptureStatus);
  const auto half = board.ReadPixels({kSecond, layout}, 0, 0, kWidth, kHeight);
  EXPECT_EQ(half[0], WordOf({48, 0, 103}, 0, layout));
  board.Store(kCaptureControl, 0);
  for (int i = 0; i < 400; ++i) board.Load(kCaptureStatus);
  EXPECT_EQ(board.ReadPixels({kSecond, layout}, 0, 0, kWidth, kHeight), half);
}

TEST_P(Captures, LayFieldsBetweenEachOther) {
  Set(0, kFirst);
  // Both buffers lie at one address, and only the flag keeps the second from overwriting the
  // first.
  Set(1, kFirst | kCaptureOddLines);
  board.Store(kCaptureEnabled, CaptureBufferOn(0) | CaptureBufferOn(1));
  board.Store(kCaptureControl, kCaptureOn | kCaptureStarted | kCaptureInterleaves | CaptureFieldBit(1));
  for (uint32_t field = 0; field < 3; ++field) board.Field();
  // The even lines hold field 2, which replaced field 0, the odd ones field 1. Each call looks at
  // its own lines only, so it takes both to cover the surface.
  ExpectField(kFirst, 2, 0, 2);
  ExpectField(kFirst, 1, 1, 2);
}

INSTANTIATE_TEST_SUITE_P(, Captures, testing::Values(kYuy2, kUyvy),
                         [](auto& test) { return test.param & kScanYuy2 ? "YUY2" : "UYVY"; });

// The driver has recorded plain copies, one for each kind of field, and the desktop's blanks come in between.
TEST(PresentedFields, ReachTheOverlayWholeAndInOrder) {
  constexpr uint32_t kDesktop = 0x10000, kRing = 0x80000, kSize = 0x10000, kWidth = 64, kHeight = 32;
  constexpr uint32_t kLayout = kWidth | kTiles | kYuy2;
  host::Board board({});
  host::Miniport miniport(board);
  MiniportShared& shared = miniport.Shared();
  board.Plug({.columns = kWidth, .lines = kHeight, .period = 400});
  board.Display().SetMode(0, {128, 64});
  board.Display().Connect(0, 0);
  board.Store(PipeStartAddress(0, 0), kDesktop);
  board.Store(PipeSurface(0), 128 | kTiles | kScan32 << 24);
  board.Store(PipeControl(0), kPipeEnable | kPipeImmediate);
  board.Store(PipeSurface(OverlayPipe(0)), kLayout);

  // The lists below point into these vectors, which must therefore neither grow nor go away while
  // the presenter runs.
  std::vector<RegisterValue> writes[2];
  PresenterRecord& record = shared.presenterRecords[2];
  record.inUse = 1;
  record.mode = kPresenterRunsLists;
  record.flipTarget = kFlipTargetOverlays;
  record.bufferCount = 3;
  for (uint32_t i = 0; i < 3; ++i) record.buffers[i] = kRing + i * kSize;
  for (uint32_t odd = 0; odd < 2; ++odd) {
    // Both surfaces have address 0 here. Their registers are named as the patch registers below,
    // so that one recorded list can serve different buffers of the ring.
    writes[odd] = {{PacketRegister(kPktControl), kOperationCopy | 0xC0 | 2 << kControlSourceShift},
                   {PacketRegister(kPktWriteMask), 0xFFFFFFFF},
                   {PacketRegister(kPktSurface0), 0}, {PacketRegister(kPktSurface0 + 1), kWidth | kTiles | 0x20u << 24},
                   {PacketRegister(kPktSurface2), 0}, {PacketRegister(kPktSurface2 + 1), kWidth | kTiles | 0x20u << 24},
                   {PacketRegister(kPktDestination), 0}, {PacketRegister(kPktSource), 0},
                   {PacketRegister(kPktDraw), kHeight << 16 | kWidth}};
    record.lists.lists[odd] = {.state = 1, .reserved1 = 0, .reserved2 = 0, .count = uint32_t(writes[odd].size()),
                               .buffer = writes[odd].data(), .kind = 2, .callerWord = kListDrawsFilm + odd,
                               .reserved7 = RegWriteList::kNone, .patchRegister1 = PacketRegister(kPktSurface2),
                               .reserved9 = RegWriteList::kNone, .patchRegister2 = PacketRegister(kPktSurface0)};
  }
  record.lists.used = 2;
  // The first two frames must have the addresses that capture buffers 0 and 1 get below.
  shared.frameTable = {{{1, kFirst, 0}, {2, kSecond, 1}, {0, 0, kNoFrame}, {0, 0, kNoFrame}}, 0, 2};
  for (uint32_t i = 0; i < 2; ++i) {
    board.Store(CaptureAddress(i), i ? kSecond : kFirst);
    board.Store(CaptureSurface(i), kLayout);
  }
  board.Store(kCaptureEnabled, CaptureBufferOn(0) | CaptureBufferOn(1));
  board.Store(kCaptureHeight, kHeight);
  board.Store(kCaptureControl, kCaptureOn | kCaptureStarted);

  const auto shown = [&] {
    const uint32_t buffer = board.Load(PipeControl(OverlayPipe(0))) >> kPipeShownShift & 3;
    const auto pixels =
        board.ReadPixels({board.Load(PipeStartAddress(OverlayPipe(0), buffer)), kLayout}, 0, 0, kWidth, kHeight);
    // A field is one colour throughout, so pixels can differ only between even and odd columns; a
    // mixture of two fields would show here. kWidth is even, thus i & 1 is the parity of the
    // column.
    for (uint32_t i = 0; i < pixels.size(); ++i) EXPECT_EQ(pixels[i], pixels[i & 1]) << i;
    return pixels[0];
  };
  for (uint32_t field = 0; field < 9; ++field) {
    board.Field();
    board.Blank(0);
    ASSERT_EQ(shown(), WordOf(host::FieldSample(field), 0, kLayout)) << field;
    EXPECT_EQ(shared.frameTable.current, field & 1);
    EXPECT_EQ(shared.engineMode, 0u);
  }

  // While somebody else has the engine, the field waits for the next blank.
  shared.hardwareAccess = 1;
  board.Field();
  board.Blank(0);
  EXPECT_EQ(shown(), WordOf(host::FieldSample(8), 0, kLayout));
  shared.hardwareAccess = 0;
  // Field 9 has to turn up now without another one arriving.
  board.Blank(0);
  board.Blank(0);
  EXPECT_EQ(shown(), WordOf(host::FieldSample(9), 0, kLayout));
  // The vectors were declared after the miniport and so are destroyed before it; from here on the
  // presenter must not run their lists.
  record.mode = kPresenterOff;
}

}  // namespace
