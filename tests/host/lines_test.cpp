// Lines that the graphics engine draws itself, held against the line unit of a board: nobody can tell who drew them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "host/board/board.h"
#include "host/engine/drawing.h"
#include "host/engine/own.h"
#include "tests/random.h"

namespace {

constexpr LONG kWidth = 200, kHeight = 120;

// Keeps the low 32 bits, all that a board register holds, so the tests need a program whose memory
// lies in the first 4 GB.
uint32_t AddressOf(const void* memory) { return reinterpret_cast<uintptr_t>(memory); }
// The mask keeps a negative x out of y's half: Half(-1, 2) is 0x2FFFF.
uint32_t Half(LONG x, LONG y) { return uint32_t(y) << 16 | (uint32_t(x) & 0xFFFF); }

// Draws by handing command words straight to a board, without the engine, so that its pixels can
// serve as the measure for the engine's. Clip and image are set by earlier commands and stay in
// force for the lines that follow.
class LineUnit {
 public:
  explicit LineUnit(uint32_t bits)
      : board_(host::BoardSetup{}),
        image_{0x10000, kWidth | 2 << 16 |
                            (bits == 8    ? 0x10u
                             : bits == 16 ? 0x20u
                                          : 0x30u)
                                << 24} {
    Run({0x21218988, image_.address, image_.layout});
  }
  void SetClip(const RECTL& r) { Run({0x2121CBCA, Half(r.left, r.top), Half(r.right, r.bottom)}); }
  void DrawWhole(POINTL from, POINTL to, uint32_t colour, MIX mix) {
    // MIX counts from 1 to 16 but the field at bit 4 from 0 to 15, hence the subtraction: mix 16
    // puts 0xF0 there.
    Run({0xE2C1C5C0, 0xB00001 | (mix - 1) << 4, colour, Half(from.x, from.y), Half(to.x, to.y)});
  }
  // Points are the nearest pixel and the way from there.
  void Draw(const std::vector<POINTFIX>& points, uint32_t colour, MIX mix) {
    // Coordinates are in sixteenths of a pixel, and halves round up: 23 gives pixel 1, 24 gives
    // pixel 2.
    auto whole = [](POINTFIX p) { return Half((p.x + 8) >> 4, (p.y + 8) >> 4); };
    // The rest is counted from half a pixel before the nearest one, so it is never negative: 23 is
    // pixel 1 with rest 15, 24 is pixel 2 with rest 0. Position is 16 * whole - 8 + rest.
    auto rest = [](POINTFIX p) { return ((p.x - 8) & 15u) << 12 | ((p.y - 8) & 15u) << 28; };
    Run({0xC3C1C5C0, 0x800001 | (mix - 1) << 4, colour, whole(points[0]), rest(points[0])});
    // Each further point is a command of its own and goes on from the point before, so nothing
    // else may be drawn in between.
    for (size_t i = 1; i < points.size(); ++i) Run({0x2121E4C2, whole(points[i]), rest(points[i])});
  }
  std::vector<uint32_t> Pixels() { return board_.ReadPixels(image_, 0, 0, kWidth, kHeight); }

 private:
  // The board reads the words from the caller's memory by address. Callers pass temporaries, so
  // the board has to be through with them before this returns.
  void Run(const std::vector<uint32_t>& words) {
    board_.Store(kMmioRingPosition, AddressOf(words.data()));
    board_.Store(kMmioRingEnd, AddressOf(words.data() + words.size()) | kMemoryBus);
    board_.Run();
  }
  host::Board board_;
  host::ImageWords image_;
};

// Both sides get the same 480 shapes per format on one surface and are compared at the end, so
// mixes that use the destination meet earlier drawing. A differing pixel therefore doesn't tell
// which shape caused it.
TEST(EngineLines, EqualTheBoardsInEveryMix) {
  std::minstd_rand random(3 + Given("SEED"));
  auto below = [&](LONG limit) { return LONG(random() % uint32_t(limit)); };
  for (ULONG format : {BMF_8BPP, BMF_16BPP, BMF_32BPP}) {
    const uint32_t bits = format == BMF_8BPP ? 8 : format == BMF_16BPP ? 16 : 32;
    LineUnit unit(bits);
    host::Bitmap bitmap(kWidth, kHeight, format);
    for (int i = 0; i < 480; ++i) {
      // 16, 3 and 7 have no common factor, so within 336 rounds each mix meets both ways of
      // drawing and each special direction.
      const MIX mix = i % 16 + 1;
      // The generator stays below 2^31; times 3, the top bit gets set too.
      const uint32_t colour = random() * 3;
      // Left is at most 89 and right at least 100, top at most 49 and bottom at least 60: the clip
      // is never empty and never leaves the surface.
      RECTL part = {below(90), below(50), 100 + below(100), 60 + below(60)};
      unit.SetClip(part);
      CLIPOBJ clip = {0, part, DC_RECT, FC_RECT, TC_RECTANGLES, 0};
      // The engine gets the colour cut to the format's bits, 0xFF for 8, while the board is given
      // all 32.
      BRUSHOBJ brush = {colour & ~0u >> (32 - bits), nullptr, 0};
      // Beyond the edges as well, and often level, upright or at 45 degrees.
      auto point = [&] { return POINTL{below(kWidth + 100) - 50, below(kHeight + 100) - 50}; };
      POINTL from = point(), to = point();
      if (i % 7 == 0) to.x = from.x;
      if (i % 7 == 1) to.y = from.y;
      if (i % 7 == 2) to = {from.x + 40, from.y + (i & 8 ? 40 : -40)};
      if (i % 3) {
        unit.DrawWhole(from, to, colour, mix);
        host::own::LineTo(bitmap.Object(), &clip, &brush, from.x, from.y, to.x, to.y, nullptr, mix);
      } else {
        std::vector<POINTFIX> points;
        // Points lie up to 49 15/16 pixels right of and below the start, so most fall between
        // pixels.
        for (int k = 0; k < 4; ++k) points.push_back({16 * from.x + below(800), 16 * from.y + below(800)});
        host::Path path;
        path.MoveTo(points[0]);
        path.LineTo({points.begin() + 1, points.end()});
        if (i & 4) {
          path.Close();
          // The board has no word for closing here; the closing line is drawn as one more point.
          points.push_back(points[0]);
        }
        LINEATTRS plain = {};
        unit.Draw(points, colour, mix);
        host::own::StrokePath(bitmap.Object(), &path, &clip, nullptr, &brush, nullptr, &plain, mix);
      }
    }
    const std::vector<uint32_t> pixels = unit.Pixels();
    for (LONG y = 0; y < kHeight; ++y)
      for (LONG x = 0; x < kWidth; ++x)
        ASSERT_EQ(bitmap.Pixel(x, y), pixels[y * kWidth + x]) << x << ", " << y << " with format " << format;
  }
}

// A path as a driver copies it, from runs of a few points, draws the same lines.
TEST(EnginePaths, ComeWholeThroughTheirRuns) {
  host::Path path;
  path.MoveTo(host::Pixel(5, 5));
  // A second move without a line replaces the first. 83 / 16 is no whole number, which is why
  // PO_ALL_INTEGERS must be clear below.
  path.MoveTo({83, 100});
  path.LineTo({host::Pixel(60, 9), host::Pixel(70, 70), host::Pixel(20, 90)});
  path.Close();
  path.LineTo({host::Pixel(100, 100)});  // from where the closed figure began
  path.MoveTo(host::Pixel(190, 10));
  path.CurveTo(host::Pixel(150, 20), host::Pixel(199, 110), host::Pixel(110, 60));
  EXPECT_EQ(path.fl & PO_ALL_INTEGERS, 0u);
  host::Bitmap expected(kWidth, kHeight, BMF_32BPP);
  // With XOR a pixel drawn twice vanishes, so a line repeated where two runs meet would show.
  ASSERT_TRUE(host::Canvas(expected).Stroke(path, 0xFFFFFF, R2_XORPEN));
  for (uint32_t longest : {1u, 2u, 3u, ~0u}) {
    path.longestRun = longest;
    PATHOBJ* copy = EngCreatePath();
    PATHDATA run;
    POINTFIX start = {};
    PATHOBJ_vEnumStart(&path);
    // The last run arrives together with FALSE, so the body must handle it before the loop ends.
    for (BOOL more = TRUE; more;) {
      more = PATHOBJ_bEnum(&path, &run);
      ASSERT_TRUE(run.count > 0 && run.count <= longest);
      const bool begins = run.flags & PD_BEGINSUBPATH;
      if (begins) PATHOBJ_bMoveTo(copy, start = run.pptfx[0]);
      // The first point of a figure went into the move. With runs of one point that leaves a count
      // of 0 here.
      PATHOBJ_bPolyLineTo(copy, run.pptfx + begins, run.count - begins);
      // The closing run may come long after the one that began the figure, so the start is kept
      // across runs.
      if (run.flags & PD_CLOSEFIGURE) PATHOBJ_bPolyLineTo(copy, &start, 1);
    }
    host::Bitmap bitmap(kWidth, kHeight, BMF_32BPP);
    ASSERT_TRUE(host::Canvas(bitmap).Stroke(*static_cast<host::Path*>(copy), 0xFFFFFF, R2_XORPEN));
    EXPECT_EQ(host::Difference(bitmap, expected), "") << longest;
    EngDeletePath(copy);
  }
}

// Round lines cover what is no farther from them than half their width, and draw it once.
TEST(EngineLines, WideOnesCoverTheirWidth) {
  const POINTL points[] = {{30, 30}, {150, 40}, {60, 90}, {120, 20}};
  host::Path path;
  path.MoveTo(host::Pixel(points[0].x, points[0].y));
  for (int i = 1; i < 4; ++i) path.LineTo({host::Pixel(points[i].x, points[i].y)});
  for (float width : {2.0f, 7.0f, 19.0f}) {
    host::Pen pen(0xFFFFFF);
    pen.width = width;
    host::Bitmap bitmap(kWidth, kHeight, BMF_8BPP);
    host::Canvas canvas(bitmap);
    // The three rectangles leave a gap at x from 80 to 89, y from 55 down, which isOut repeats.
    canvas.SetClip({{0, 0, 80, 120}, {80, 0, 200, 55}, {90, 55, 200, 120}});
    // R2_NOT turns a pixel covered twice back to 0, so crossings and joints are tested for single
    // drawing.
    ASSERT_TRUE(canvas.Stroke(path, pen, R2_NOT));
    for (LONG y = 0; y < kHeight; ++y) {
      for (LONG x = 0; x < kWidth; ++x) {
        double distance = 1000;
        for (int i = 1; i < 4; ++i) {
          const double dx = points[i].x - points[i - 1].x, dy = points[i].y - points[i - 1].y;
          const double along = ((x - points[i - 1].x) * dx + (y - points[i - 1].y) * dy) / (dx * dx + dy * dy);
          // Clamping measures beyond the ends from the end point itself, which gives round ends:
          // (20, 30) is 10 away from the first line.
          const double part = std::clamp(along, 0.0, 1.0);
          distance = std::min(distance, std::hypot(x - points[i - 1].x - part * dx, y - points[i - 1].y - part * dy));
        }
        const bool isOut = x >= 80 && x < 90 && y >= 55;
        if (std::abs(distance - width / 2) < 0.2) continue;  // corners of the polygon that stands for a circle
        ASSERT_EQ(bitmap.Pixel(x, y) != 0, distance < width / 2 && !isOut) << x << ", " << y << " with width " << width;
      }
    }
  }
}

// Dashes and gaps, counted in pixels along the line.
TEST(EngineLines, DashesHaveTheirLengths) {
  struct Case {
    bool isDotted;
    float width;
    std::vector<float> dashes;
    const char* picture;
  };
  // At width 0 one dash unit makes three pixels, so {2, 1} is six on and three off; at width 3
  // lengths are plain pixels. An odd list swaps its roles each time round: {4, 2, 1} is 4 on, 2
  // off, 1 on, then 4 off, 2 on, 1 off.
  const Case cases[] = {{true, 0, {}, "#.#.#.#.#.#.#.#.#.#."},
                        {false, 0, {2, 1}, "######...######...##"},
                        {false, 0, {1}, "###...###...###...##"},
                        {false, 1, {4, 2, 1}, "####..#....##.####.."},
                        {false, 3, {5, 3}, "#####...#####...####"}};
  for (const Case& c : cases) {
    host::Bitmap bitmap(20, 7, BMF_8BPP);
    host::Pen pen(0xFFFFFF);
    pen.isDotted = c.isDotted;
    pen.width = c.width;
    pen.dashes = c.dashes;
    // Other caps would lengthen the dashes of the wide pen and shorten its gaps.
    pen.cap = ENDCAP_BUTT;
    host::Path path;
    path.MoveTo(host::Pixel(0, 3));
    path.LineTo({host::Pixel(20, 3)});
    ASSERT_TRUE(host::Canvas(bitmap).Stroke(path, pen));
    std::string picture;
    for (LONG x = 0; x < 20; ++x) picture += bitmap.Pixel(x, 3) ? '#' : '.';
    EXPECT_EQ(picture, c.picture);
  }
}

}  // namespace
