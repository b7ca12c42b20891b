// Copies and fills between surfaces, against the same on plain arrays. After each one all pixels are compared, as the
// board finds them in its memory.
#include "driver/surface/transfer.h"

#include <numeric>
#include <random>

#include "tests/session/drive_out.h"
#include "tests/session/surfaces.h"

namespace {

// One kind of board that the tests run on. byCpu sets the driver's 3D.DdBlitSoft setting, and it
// also picks the function that the first test fills with.
struct Set {
  const char* name;
  bool byCpu;
  host::BoardProfile profile;
};
// Googletest finds this by its argument and prints the name for a failed parameter, instead of the
// raw bytes of the struct.
void PrintTo(const Set& set, std::ostream* out) { *out << set.name; }

std::vector<Set> Sets() {
  auto plain = [](uint32_t chipWord, bool atOnce) {
    host::BoardProfile profile = host::PlainProfile(1, chipWord);
    profile.board.atOnce = atOnce;
    // The serial starts 0x1000 steps below zero, so its wrap falls within the run of a test and
    // not after days of work.
    profile.miniport.fenceSerial = 0xFFFFF000;  // wraps soon
    return profile;
  };
  return {{"Revision0", false, plain(0x0001, false)},   {"Revision0AtOnce", false, plain(0x0001, true)},
          {"Revision4", false, plain(0x0401, false)},   {"LocalRings", false, host::LocalRingsProfile()},
          {"EnginePages", false, host::EnginePagesProfile()},
          {"FetchesAhead", false, plain(0x0005, false)},
          {"Revision0Cpu", true, plain(0x0001, false)}, {"Revision32Cpu", true, plain(0x2001, true)}};
}

// Every test gets a session of its own for its set. The pictures are locals of the test body, so
// their surfaces are gone before the board is.
class Transfers : public testing::TestWithParam<Set> {
 protected:
  SurfaceSession board{GetParam().profile, {{"3D.DdBlitSoft", GetParam().byCpu}}};
};
// The set's name becomes part of the test's name, so it must be unique among the sets and made of
// letters and digits.
INSTANTIATE_TEST_SUITE_P(Boards, Transfers, testing::ValuesIn(Sets()), [](auto& info) { return info.param.name; });

constexpr uint32_t kAllBits = 0xFFFFFFFF;

// A surface, and what it should show.
struct Picture {
  // The pixels stay empty until Fill or the test itself gives them a size. A constructor can't use
  // ASSERT, so a surface that wasn't created ends the whole run. PixelMask reads bits, which must
  // therefore be set before keyMask.
  Picture(SurfaceSession& board, uint32_t format, int32_t width, int32_t height)
      : board(board), surface(board.Create(format, width, height)), width(width), height(height) {
    if (!surface) std::abort();
    bits = surface->bitsPerPixel;
    keyMask = bits == 32 ? 0xFFFFFF : PixelMask();
  }
  // A shift by 32 is undefined, so 32 bits are a case of their own. 16 bits give 0xFFFF.
  uint32_t PixelMask() const { return bits == 32 ? kAllBits : (1u << bits) - 1; }

  void Fill(uint32_t seed) {
    std::minstd_rand random(seed);
    // Each pixel becomes 0 to 4 times 0x01234567, with bit 31 flipped at random, cut to the size
    // of a pixel. In 8 bits twice the factor is 0xCE, and bit 31 is lost.
    pixels.resize(width * height);
    // Few different values, so that there are some of each key; the highest byte isn't part of it.
    for (uint32_t& pixel : pixels) pixel = ((random() >> 8) % 5 * 0x01234567 ^ random() % 2 << 31) & PixelMask();
    // This goes straight to the board's memory and not through the transfers under test, so the
    // array and the surface start out equal.
    board.session.board.WritePixels(SurfaceSession::Words(*surface), 0, 0, width, pixels);
  }

  // Does on the arrays what SurfaceCopy should do on the surfaces. It checks no bounds, so the
  // request must lie inside both pictures.
  void Copy(const Picture& from, const SurfaceCopyRequest& request) {
    const RECTL &to = request.destination, &source = request.source;
    // The source may be this very picture. With a copy of it, no pixel is read after it was
    // overwritten, which is the result that an overlapping move has to give.
    const std::vector<uint32_t> before = from.pixels;
    const bool hasKey = request.flags & SurfaceCopyRequest::ColourKey;
    for (int32_t y = to.top; y < to.bottom; ++y)
      for (int32_t x = to.left; x < to.right; ++x) {
        const uint32_t pixel = before[(y - to.top + source.top) * from.width + x - to.left + source.left];
        // Pixels that equal the key are left out. With key 0x02468ACE in 32 bits, 0x82468ACE
        // differs in bit 31 alone; keyMask drops that bit, so this pixel isn't copied either.
        if (!hasKey || ((pixel ^ request.colourKey) & keyMask)) Put(x, y, pixel, request.mask);
      }
  }
  void Fill(const SurfaceFillRequest& request) {
    const RECTL& to = request.rectangle;
    for (int32_t y = to.top; y < to.bottom; ++y)
      for (int32_t x = to.left; x < to.right; ++x) Put(x, y, request.value & PixelMask(), request.mask);
  }
  // Bits outside the mask keep what was there. In 8 bits with mask 0x3C3C3C3C, 0xEF over 0x8A
  // gives 0x2C | 0x82, which is 0xAE.
  void Put(int32_t x, int32_t y, uint32_t pixel, uint32_t mask) {
    uint32_t& at = pixels[y * width + x];
    at = (pixel & mask) | (at & ~mask & PixelMask());
  }

  // Compares the whole surface and not just the rectangle, so a stray write elsewhere shows as
  // well. The message names the first pixel that differs, with its place.
  testing::AssertionResult Shows() const {
    const std::vector<uint32_t> found = board.Pixels(*surface);
    if (found == pixels) return testing::AssertionSuccess();
    for (int32_t i = 0; i < width * height; ++i)
      if (found[i] != pixels[i])
        return testing::AssertionFailure() << std::hex << found[i] << " in place of " << pixels[i] << std::dec << " at "
                                           << i % width << ", " << i / width;
    // No pixel differs up to here, so the two vectors must differ in length.
    return testing::AssertionFailure();
  }

  // Only a reference: the session has to outlive the picture.
  SurfaceSession& board;
  std::unique_ptr<CSurface> surface;
  int32_t width, height;
  uint32_t bits, keyMask;
  std::vector<uint32_t> pixels;
};

// Right and bottom are the first column and row that are no longer part of it. What isn't set
// here, such as flags and mask, keeps the request's defaults.
SurfaceCopyRequest CopyOf(int32_t fromX, int32_t fromY, int32_t toX, int32_t toY, int32_t width, int32_t height) {
  SurfaceCopyRequest request;
  request.source = {fromX, fromY, fromX + width, fromY + height};
  request.destination = {toX, toY, toX + width, toY + height};
  return request;
}
SurfaceFillRequest FillOf(const RECTL& rectangle, uint32_t value) {
  SurfaceFillRequest request;
  request.rectangle = rectangle;
  request.value = value;
  return request;
}

// Formats and masks go together by index: 8, 16 and 32 bits. The first mask repeats in every byte
// and the second in every half word, as fits their pixels.
constexpr uint32_t kFormats[] = {Format::L8, Format::R5G6B5, Format::A8R8G8B8};
constexpr uint32_t kMasks[] = {0x3C3C3C3C, 0x0FF00FF0, 0x00FF0F0F};  // the engine repeats small pixels in a word

}  // namespace

TEST_P(Transfers, GiveThePixelsOfPlainArrays) {
  constexpr SIZEL kSizes[] = {{64, 64}, {33, 71}, {517, 131}, {5000, 100}};
  for (uint32_t i = 0; i < std::size(kFormats); ++i) {
    for (const SIZEL& size : kSizes) {
      SCOPED_TRACE(testing::Message() << size.cx << " x " << size.cy << ", format " << kFormats[i]);
      const int32_t w = size.cx, h = size.cy;
      Picture one(board, kFormats[i], w, h), other(board, kFormats[i], w, h);
      one.Fill(1);
      other.Fill(2);

      // The whole surface, a part with uneven edges, the last pixel and a single one further in.
      // At 64 x 64 the second is 21, 16 to 63, 61.
      const RECTL rectangles[] = {{0, 0, w, h}, {w / 3, h / 4, w - 1, h - 3}, {w - 1, h - 1, w, h}, {7, 9, 8, 9}};
      for (const RECTL& r : rectangles) {
        SurfaceFillRequest fill = FillOf(r, 0x89ABCDEF);
        // Only the first rectangle starts at column 0, so the whole surface is filled with all
        // bits and the others through the mask.
        if (r.left) fill.mask = kMasks[i];
        // Fills by the processor have a function of their own here, while the copies below call
        // the same one on all boards.
        ASSERT_TRUE(GetParam().byCpu ? SurfaceCpuFill(one.surface.get(), &fill)
                                     : SurfaceFill(one.surface.get(), &fill));
        one.Fill(fill);
        ASSERT_TRUE(one.Shows()) << "fill at " << r.left;
      }

      // The array's copy knows nothing of DirectRegisters: that way may change how the engine is
      // driven, but not a single pixel.
      struct {
        uint32_t flags, mask;
      } const ways[] = {{0, kAllBits},
                        {SurfaceCopyRequest::ColourKey, kAllBits},
                        {0, kMasks[i]},
                        {SurfaceCopyRequest::ColourKey, kMasks[i]},
                        {SurfaceCopyRequest::DirectRegisters, kAllBits}};
      for (const auto& way : ways) {
        // At 64 x 64 this takes 12, 3 to 47, 36 and puts it at 1, 21. Source and destination begin
        // at different columns and rows, yet stay inside for all four sizes.
        SurfaceCopyRequest request = CopyOf(w / 5, 3, 1, h / 3, w / 2 + 3, h / 2 + 1);
        request.flags = way.flags;
        request.mask = way.mask;
        // One of the five values that Fill makes, so some pixels match. It is set for the ways
        // without the flag too, which have to ignore it.
        request.colourKey = 2 * 0x01234567;
        one.Copy(other, request);
        ASSERT_TRUE(SurfaceCopy(one.surface.get(), other.surface.get(), &request));
        ASSERT_TRUE(one.Shows()) << "copy, flags " << way.flags;
      }
      // The five copies only read the other surface, so it must still show its first fill.
      ASSERT_TRUE(other.Shows());

      SurfaceCopyRequest whole = CopyOf(0, 0, 0, 0, w, h);
      other.Copy(one, whole);
      ASSERT_TRUE(SurfaceCopy(other.surface.get(), one.surface.get(), &whole));
      ASSERT_TRUE(other.Shows());
    }
  }
}

TEST_P(Transfers, MoveWithinASurface) {
  constexpr POINTL kDirections[] = {{1, 0}, {-1, 0}, {0, 1}, {0, -1}, {1, 1}, {-1, 1}, {1, -1}, {-1, -1}};
  struct {
    SIZEL size;
    // A 0 fills up the list and is skipped below.
    int32_t distances[4];
  } const cases[] = {{{301, 93}, {1, 8, 13, 30}}, {{70, 80}, {1, 2, 12, 24}}, {{5000, 100}, {33, 0, 0, 0}}};
  for (uint32_t i = 0; i < std::size(kFormats); ++i) {
    for (const auto& test : cases) {
      const int32_t w = test.size.cx, h = test.size.cy;
      // The neighbour is never a target. If a move wrote outside its own surface into this one,
      // the check at the end would show it.
      Picture one(board, kFormats[i], w, h), neighbour(board, kFormats[i], w, h);
      one.Fill(3);
      neighbour.Fill(4);
      // Views have the same pixels, so a copy between them is one within the surface.
      const std::unique_ptr<CSurface> view(SurfaceCreateView(one.surface.get(), nullptr));
      ASSERT_TRUE(view);
      uint32_t turn = 0;
      for (int32_t distance : test.distances) {
        // This extra step makes 9 per distance, not 8, so a direction meets another pair of
        // surface and view each time. Rightward moves have turns 2, 11, 20 and 29: from the view,
        // within the view, within the surface, and from the surface to the view.
        ++turn;
        for (const POINTL& direction : kDirections) {
          if (distance == 0) continue;
          ++turn;
          CSurface *to = (turn & 1 ? view : one.surface).get(), *from = (turn & 2 ? view : one.surface).get();
          const int32_t dx = direction.x * distance, dy = direction.y * distance;
          SCOPED_TRACE(testing::Message()
                       << w << " x " << h << " by " << dx << ", " << dy << ", format " << kFormats[i]);
          // The start leaves room for negative moves. At width 301 and dx -13, columns 15 to 297
          // go to 2 to 284. The two columns at the left and the last three are never touched,
          // while the rows reach the edges.
          const int32_t x = std::max(0, -dx) + 2, y = std::max(0, -dy);
          SurfaceCopyRequest request = CopyOf(x, y, x + dx, y + dy, w - std::abs(dx) - 5, h - std::abs(dy));
          // One distance of the first case moves with a colour key, so keyed copies overlap their
          // source as well.
          if (distance == 13) request.flags = SurfaceCopyRequest::ColourKey;
          one.Copy(one, request);
          ASSERT_TRUE(SurfaceCopy(to, from, &request));
          ASSERT_TRUE(one.Shows());
        }
      }
      EXPECT_TRUE(neighbour.Shows());
    }
  }
}

// The other surface that some of these copies need may be small.
TEST_P(Transfers, MoveWithinASurfaceWithLittleMemory) {
  // Both are created before the memory is made scarce, as they need far more than the 32 KiB
  // below: the wide one alone has 301 * 93 * 4 = 111972 bytes.
  Picture wide(board, Format::A8R8G8B8, 301, 93), tall(board, Format::A8R8G8B8, 60, 300);
  const LittleMemory memory(board.pdev, 32u << 10);
  for (Picture* one : {&wide, &tall}) {
    one->Fill(3);
    for (const int32_t dy : {-1, 0, 1})
      for (const int32_t dx : {-1, 0, 1}) {
        SCOPED_TRACE(testing::Message() << one->width << ": " << dx << ", " << dy);
        // A margin of one pixel keeps all nine moves inside, among them the one by 0, 0, which
        // copies the part onto itself.
        SurfaceCopyRequest request = CopyOf(1, 1, 1 + dx, 1 + dy, one->width - 2, one->height - 2);
        one->Copy(*one, request);
        ASSERT_TRUE(SurfaceCopy(one->surface.get(), one->surface.get(), &request));
        ASSERT_TRUE(one->Shows());
      }
  }
}

TEST_P(Transfers, RefuseWhatIsOutside) {
  Picture one(board, Format::A8R8G8B8, 300, 100), neighbour(board, Format::A8R8G8B8, 300, 100);
  one.Fill(5);
  neighbour.Fill(6);
  // Besides plain overruns there is a right edge left of the left one, a width that overflows 32
  // bits, and a height of 0x10000, which would be 0 if it were cut to 16 bits.
  const RECTL outside[] = {{-1, 0, 10, 10},
                           {0, -5, 10, 10},
                           {290, 0, 400, 10},
                           {0, 50, 10, 400},
                           {0, 0, 70000, 10},
                           {10, 10, 5, 20},
                           {INT32_MIN, 0, INT32_MAX, 1},
                           {0, 0, 1, 0x10000},
                           {4096, 0, 4100, 10}};
  for (const RECTL& r : outside) {
    SCOPED_TRACE(testing::Message() << r.left << " " << r.top << " " << r.right << " " << r.bottom);
    SurfaceFillRequest fill = FillOf(r, 7);
    EXPECT_FALSE(SurfaceFill(one.surface.get(), &fill));
    SurfaceCopyRequest copy;
    copy.source = copy.destination = r;
    EXPECT_FALSE(SurfaceCopy(one.surface.get(), neighbour.surface.get(), &copy));
    EXPECT_FALSE(SurfaceCopy(one.surface.get(), one.surface.get(), &copy));
  }
  // Here the destination is inside and only the source isn't, so checking the destination alone
  // wouldn't do.
  for (const POINTL& from : {POINTL{400, 0}, {0, 200}, {-30, 0}}) {
    SurfaceCopyRequest copy = CopyOf(from.x, from.y, 0, 0, 20, 20);
    EXPECT_FALSE(SurfaceCopy(one.surface.get(), neighbour.surface.get(), &copy));
  }
  // A refused request may not have done a part of its work first.
  EXPECT_TRUE(one.Shows());
  EXPECT_TRUE(neighbour.Shows());
}

// Each of their rows begins at a whole tile, and the last one ends there.
TEST_P(Transfers, ReadBuffersRowByRow) {
  constexpr int32_t kWidth = 720, kHeight = 12;
  std::unique_ptr<CSurface> buffers[2];
  for (auto& buffer : buffers)
    ASSERT_TRUE(buffer = board.Create(Format::R5G6B5, kWidth, kHeight, kSurfaceLocal | kSurfaceAsBuffer));
  // Buffer 0 is written once more after buffer 1. If their memory overlapped, whichever came
  // first, this would spoil buffer 1, as their values differ by one.
  for (uint32_t i : {0, 1, 0}) {
    auto* rows = reinterpret_cast<uint16_t*>(SurfaceLock(buffers[i].get(), kLockReadWrite, nullptr));
    ASSERT_TRUE(rows);
    const int32_t pitch = SurfaceGetPitch(buffers[i].get()) / 2;
    // The padding behind column 720 is written too, up to the end of the last row. Pixel 5 of row
    // 2 gets 2 * 720 + 5 + i = 1445 + i, and the largest value still fits 16 bits.
    for (int32_t at = 0; at < pitch * kHeight; ++at) rows[at] = at / pitch * kWidth + at % pitch + i;
    SurfaceUnlock(buffers[i].get());
  }
  Picture target(board, Format::R5G6B5, kWidth, kHeight);
  // Fill isn't called for this picture, so its array needs its size here.
  target.pixels.resize(kWidth * kHeight);
  for (uint32_t i : {0, 1}) {
    SurfaceCopyRequest request = CopyOf(0, 0, 0, 0, kWidth, kHeight);
    ASSERT_TRUE(SurfaceCopy(target.surface.get(), buffers[i].get(), &request));
    std::iota(target.pixels.begin(), target.pixels.end(), i);
    EXPECT_TRUE(target.Shows());
  }
}

TEST_P(Transfers, ClearPackedColoursToBlack) {
  // Black is 0x10 for brightness and 0x80 for colour. The two formats hold the same bytes in
  // swapped order: brightness is at the odd bytes in UYVY and at the even ones in YUY2.
  struct Case { uint32_t format; uint8_t even, odd; };
  for (const Case& test : {Case{Format::UYVY, 0x80, 0x10}, Case{Format::YUY2, 0x10, 0x80}}) {
    auto surface = board.Create(test.format, 64, 16);
    ASSERT_TRUE(surface && SurfaceClearBlack(surface.get()));
    const uint8_t* bytes = SurfaceLock(surface.get(), kLockRead, nullptr);
    ASSERT_TRUE(bytes);
    EXPECT_EQ(bytes[0], test.even);
    EXPECT_EQ(bytes[1], test.odd);
    SurfaceUnlock(surface.get());
  }
}

// Copies that the engine can't do in place need another surface. Without one they say so, and nothing stays as if they
// were still going on.
TEST_P(Transfers, GoOnAfterACopyWithoutATemporarySurface) {
  Picture one(board, Format::R5G6B5, 200, 60);
  one.Fill(7);
  uint32_t refused = 0;
  // Each round lets the allocations fail from a later one on, until the copy asks for fewer than k
  // and so runs undisturbed. This reaches every place where it can be refused.
  for (uint32_t k = 1; k < 200; ++k) {
    SurfaceCopyRequest request = CopyOf(0, 0, 0, 1, 20, 50);
    host::RefuseAllocation(k, 1000);
    const bool isDone = SurfaceCopy(one.surface.get(), one.surface.get(), &request);
    const bool hasRefused = host::AllocationsAsked() >= k;
    host::RefuseAllocation(0);
    // The array moves only if the copy says that it is done. After a refusal the surface must show
    // its old pixels.
    if (isDone) one.Copy(one, request);
    ASSERT_TRUE(one.Shows()) << k;
    if (!isDone) ++refused;
    if (!hasRefused) break;
  }
  // Without a single refusal the engine's boards would have tested nothing. The processor may need
  // no other surface.
  EXPECT_TRUE(refused || GetParam().byCpu);
  SurfaceCopyRequest request = CopyOf(0, 0, 0, 1, 20, 50);
  one.Copy(one, request);
  ASSERT_TRUE(SurfaceCopy(one.surface.get(), one.surface.get(), &request));
  EXPECT_TRUE(one.Shows());
}

// Fills go column by column, unless a setting forbids it.
TEST(TransferCosts, DesktopsTakeAHandfulOfPackets) {
  for (uint32_t wholeFills : {0, 2}) {
    SurfaceSession board(host::PlainProfile(), {{"DirectX.DdFlags", wholeFills}});
    Picture one(board, Format::A8R8G8B8, 1024, 768), other(board, Format::A8R8G8B8, 1024, 768);
    // Counts the packets that the board takes for one transfer, and runs it to the end before the
    // second reading. EXPECT is used since ASSERT can't leave a function that returns a value.
    auto packets = [&](auto transfer) {
      const uint64_t before = board.session.board.Progress().packets;
      EXPECT_TRUE(transfer());
      board.session.board.Run();
      return board.session.board.Progress().packets - before;
    };
    SurfaceCopyRequest copy = CopyOf(0, 0, 0, 0, 1024, 768);
    SurfaceFillRequest fill = FillOf(copy.destination, 0);
    EXPECT_LT(packets([&] { return SurfaceCopy(one.surface.get(), other.surface.get(), &copy); }), 12);
    // By columns, a fill may take one more packet for every 32 pixels of width: 12 + 32 = 44 is
    // the limit, against 12 for a whole one.
    EXPECT_LT(packets([&] { return SurfaceFill(one.surface.get(), &fill); }), wholeFills ? 12 : 12 + 1024 / 32);
  }
}
