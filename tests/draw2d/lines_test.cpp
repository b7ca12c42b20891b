// Lines by the board, drawn once more by the graphics engine on a bitmap of its own.
#include <algorithm>
#include <array>
#include <random>

#include "driver/core/device_lock.h"
#include "driver/draw2d/dev_bitmap.h"
#include "driver/ring/command_buffer.h"
#include "tests/draw2d/drawn_twice.h"

namespace {

constexpr LONG kWidth = 340, kHeight = 90;

class Lines : public DrawnTwice {
 protected:
  Lines() : DrawnTwice(kWidth, kHeight) {}

  // The options and the refusal have to be in place before Begin, which loads the driver and
  // enables the surface. The ground isn't black, because there an xor would look like a plain
  // copy.
  void Start(const host::BoardProfile& board, uint32_t bits, const std::map<std::string, uint32_t>& options = {},
             uint32_t refusedPages = 0) {
    Prepare(board);
    for (const auto& [key, value] : options) session->miniport.SetOption(key, value);
    if (refusedPages) session->miniport.RefuseRequest(refusedPages, kRequestAllocSysPages);
    Begin(bits, 0x405060);
  }
  // The engine's services for lines. The pictures would match even if the driver passed its lines
  // on, so the tests compare this count before and after.
  static uint32_t FallbackCalls() {
    return host::Calls(host::Service::StrokePath) + host::Calls(host::Service::LineTo);
  }

  // Now and then far outside.
  POINTL AnyPixel() {
    // One in twenty lies between -8000 and 7999 both ways; the others stay within 20 pixels of the
    // surface.
    if (random() % 20 == 0) return {Below(16000) - 8000, Below(16000) - 8000};
    return {Below(kWidth + 40) - 20, Below(kHeight + 40) - 20};
  }
  std::vector<RECTL> AnyClip() {
    // No clip, a single rectangle or sixty, each as likely.
    std::vector<RECTL> clip(std::array{0, 1, 60}[random() % 3]);
    for (RECTL& part : clip) {
      const LONG x = Below(kWidth), y = Below(kHeight);
      part = {x, y, x + 1 + Below(kWidth), y + 1 + Below(40)};
    }
    return clip;
  }
  host::Path AnyPath() {
    host::Path path;
    const bool isWhole = random() % 2;
    const auto anyPoint = [&] {
      const POINTL pixel = AnyPixel();
      // Path points are in sixteenths of a pixel: pixel 5 with a fraction of 7 is 87. The choice
      // is made once for the path, as picking for each point would hardly ever give a path of
      // whole pixels only.
      return isWhole ? host::Pixel(pixel.x, pixel.y) : POINTFIX{16 * pixel.x + Below(16), 16 * pixel.y + Below(16)};
    };
    if (random() % 2) path.longestRun = 1 + Below(4);
    // Two paths in three have one figure, the others one to four.
    for (LONG figures = 1 + (random() % 3 ? 0 : Below(4)); figures; --figures) {
      path.MoveTo(anyPoint());
      // May be empty, so that a figure can consist of its starting point alone.
      std::vector<POINTFIX> points(Below(8));
      for (POINTFIX& point : points) point = anyPoint();
      path.LineTo(points);
      if (random() % 2) path.Close();
    }
    return path;
  }
};

}  // namespace

TEST_F(Lines, ComeOutAsTheGraphicsEngineDrawsThem) {
  for (const uint32_t chipWord : {0x0001u, 0x0009u, 0x0101u, 0x0401u}) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ", " << bits << " bits");
      ASSERT_NO_FATAL_FAILURE(Start(host::PlainProfile(1, chipWord), bits));
      const uint32_t calls = FallbackCalls();
      for (int i = 0; i < 300; ++i) {
        const std::vector<RECTL> clip = AnyClip();
        const host::Rgb colour = random() & 0xFFFFFF;
        // The mixes run from 1 to 16, R2_BLACK to R2_WHITE.
        const MIX mix = random() % 16 + 1;
        const POINTL from = AnyPixel(), to = AnyPixel();
        // Like the rest, picked before Draw, which runs the lambda for both surfaces.
        host::Path path = AnyPath();
        Draw([&](host::Canvas& canvas) {
          canvas.SetClip(clip);
          return i % 2 ? canvas.Line(from, to, colour, mix) : canvas.Stroke(path, colour, mix);
        });
      }
      EXPECT_EQ(FallbackCalls(), calls);
      EXPECT_EQ(Difference(), "");
    }
  }
}

// Whatever the ring is made of, and wherever one of its chunks ends.
TEST_F(Lines, OfLongPathsGoOnFromChunkToChunk) {
  constexpr uint32_t kBus = kCapManyChunks | kCapBusPages;
  struct Case {
    const char* name;
    host::BoardProfile profile = host::PlainProfile();
    std::map<std::string, uint32_t> options = {};
    uint32_t refusedPages = 0;
  };
  Case cases[] = {{"eight chunks"},
                  {"small chunks in local memory", host::LocalRingsProfile()},
                  {"padded, with marks and fences",
                   host::PlainProfile(),
                   {{"OGL.FastContextSwitching", 1}, {"System.BmDebugFlags", 2}}},
                  {"one chunk", host::PlainProfile(), {{"System.BmDebugFlags", 2}}, 2}};
  cases[2].profile.miniport.capabilities = kBus;
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    ASSERT_NO_FATAL_FAILURE(Start(test.profile, 32, test.options, test.refusedPages));
    // Makes sure that the case has the ring it is meant to test: a single chunk where pages were
    // refused, another number where not.
    ASSERT_EQ(session->Pdev()->commandRing->chunksBuilt == 1, test.refusedPages != 0);
    const uint32_t calls = FallbackCalls();
    // Steps of 16 keep every point on a whole pixel, at most 4 pixels on in each direction; steps
    // of 3 move it by 12 sixteenths at most and mostly leave it between pixels.
    for (const LONG unit : {16, 3}) {
      host::Path path;
      POINTFIX at = host::Pixel(100, 40);
      std::vector<POINTFIX> points(33000);
      for (POINTFIX& point : points) {
        const auto stepped = [&](LONG from, LONG size) {
          // Keeps the points on the surface: across, from 0 to 16 * 339 = 5424.
          return std::clamp<LONG>(from + unit * (Below(9) - 4), 0, 16 * (size - 1));
        };
        point = at = {stepped(at.x, kWidth), stepped(at.y, kHeight)};
      }
      // By now this is the last of the points, so the figure starts where it ends and Close has no
      // distance left to cover.
      path.MoveTo(at);
      path.LineTo(points);
      path.Close();
      for (const std::vector<RECTL>& clip : {std::vector<RECTL>{}, {{20, 10, 120, 50}, {120, 30, 200, 80}}})
        Draw([&](host::Canvas& canvas) {
          canvas.SetClip(clip);
          // With xor, a piece of the path that is lost or drawn twice where a chunk ends shows in
          // the picture.
          return canvas.Stroke(path, 0x123456, R2_XORPEN);
        });
    }
    EXPECT_EQ(FallbackCalls(), calls);
    EXPECT_EQ(Difference(), "");
  }
}

// A word for each point, two for those between pixels.
TEST_F(Lines, TakeFewWords) {
  Start(host::PlainProfile(), 32);
  const auto wordsOf = [&](uint32_t count, LONG fraction) {
    host::Path path;
    path.MoveTo(host::Pixel(3, 3));
    std::vector<POINTFIX> points(count - 1);
    // The index goes up before it is used, so x starts at pixel 6 and y stays at 9 plus the
    // fraction.
    for (LONG i = 0; POINTFIX& point : points) point = {16 * (5 + ++i % 50), 16 * 9 + fraction};
    path.LineTo(points);
    host::Canvas canvas(Desktop());
    // The first stroke takes on what is needed only once, such as realizing the brush; the second
    // is counted.
    canvas.Stroke(path, 0xFF);
    const uint32_t* start = session->Pdev()->commandRing->write;
    session->miniport.ForgetRequests();
    host::RefuseAllocation(0);
    canvas.Stroke(path, 0xFF);
    EXPECT_EQ(host::AllocationsAsked() + session->miniport.Requests(), 0u);
    return session->Pdev()->commandRing->write - start;
  };
  EXPECT_EQ(wordsOf(2, 0), 4 + 2);
  EXPECT_EQ(wordsOf(1000, 0), 4 + 1000);
  // The starting point is on a whole pixel, yet costs two words like the others: the fraction
  // decides for the whole path.
  EXPECT_EQ(wordsOf(1000, 5), 5 + 2 * 1000);
}

// Straight to the entries: the engine itself would cut lines off, or not ask for them.
TEST_F(Lines, ChangeNothingOutsideTheSurface) {
  for (const uint32_t bits : {8u, 32u}) {
    Start(host::PlainProfile(), bits);
    host::Brush red(0xFF), hatched(host::Hatch::Cross, 0xFF, 0xFF00);
    // Besides lines that cross or miss the surface there is one of no length, several with ends
    // close to 8192 on either side, and one from 70000, which doesn't fit into 16 bits.
    constexpr POINTL kLines[][2] = {{{-50, -20}, {400, 120}}, {{339, 89}, {340, 90}},     {{5, 5}, {5, 5}},
                                    {{0, 89}, {339, 300}},    {{-8193, 4}, {20, 8191}},   {{70000, 3}, {2, 3}},
                                    {{8190, 50}, {-8192, 9}}, {{-3, -3}, {-9000, -9000}}, {{340, 0}, {340, 90}}};
    for (host::Brush* brush : {&red, &hatched}) {
      for (const auto& [from, to] : kLines) {
        host::Path path;
        path.MoveTo(host::Pixel(from.x, from.y));
        path.LineTo({host::Pixel(to.x, to.y)});
        // Right and bottom are exclusive, hence the 1: the line from (5, 5) to itself still has
        // bounds of one pixel. The minimum and maximum allow for lines that run left or up.
        RECTL bounds = {std::min(from.x, to.x), std::min(from.y, to.y), std::max(from.x, to.x) + 1,
                        std::max(from.y, to.y) + 1};
        LINEATTRS thin = {};
        // With everything else zero, this is a solid cosmetic line one pixel wide.
        thin.elWidth.l = 1;
        POINTL origin = {0, 0};
        for (SURFOBJ* target : {&Desktop(), plain->Object()}) {
          const bool isDrivers = target->dhsurf;
          ASSERT_TRUE((isDrivers ? &DrvLineTo : &EngLineTo)(target, nullptr, brush->For(*target), from.x, from.y, to.x,
                                                            to.y, &bounds, R2_XORPEN));
          ASSERT_TRUE((isDrivers ? &DrvStrokePath : &EngStrokePath)(target, &path, nullptr, nullptr,
                                                                    brush->For(*target), &origin, &thin, R2_NOT));
        }
      }
    }
    EXPECT_EQ(Difference(), "");
  }
}

TEST_F(Lines, FollowAnEvictedBitmap) {
  Start(host::PlainProfile(), 16);
  host::Display& display = *session->heads[0];
  host::Bitmap own(display, 60, 50), expected(display, 60, 50, host::Keeper::Engine);
  // A bitmap that the engine keeps would have nothing to evict, and the test would pass for
  // nothing.
  ASSERT_TRUE(own.IsDrivers());
  for (uint32_t i = 0; i < 3; ++i) {
    for (SURFOBJ* target : {own.Object(), expected.Object()}) {
      host::Canvas canvas(*target);
      host::Path path;
      path.MoveTo(host::Pixel(5, LONG(10 * i)));
      path.LineTo({host::Pixel(50, 7), host::Pixel(20, 45)});
      ASSERT_TRUE(canvas.Stroke(path, 0xFF00FF) && canvas.Line({0, LONG(9 * i)}, {60, 20}, 0xFFFF, R2_XORPEN));
    }
    // Taken after the drawing and held to the end of the round, so the bitmap moves under the
    // device lock.
    CDevLockGuard lock(session->Pdev());
    CDevSurface* surface = DevSurfaceOf(own.Object());
    // Rounds 0 and 2 evict the bitmap and round 1 brings it back. The strokes of round 1 thus meet
    // it evicted, those of round 2 restored, and the comparison at the end reads it evicted.
    ASSERT_TRUE(i % 2 ? DevBitmapRestore(surface) != FALSE : DevBitmapEvictToDib(surface) != nullptr);
  }
  EXPECT_EQ(host::Difference(*host::Read(own), expected), "");
}
