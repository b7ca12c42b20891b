// Blits by the 3D engine, against the nearest texels of plain arrays.
#include "driver/surface/blit3d.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "driver/chip/write_list.h"
#include "driver/surface/dma_transfer.h"
#include "tests/random.h"
#include "tests/session/surfaces.h"

namespace {

// Pairs a surface with a plain array that says what the surface should hold. Fill writes both,
// Blit changes the array alone, and Shows compares them. A test therefore calls the driver and
// Blit with the same description, and a driver call that is refused needs no Blit.
struct Picture {
  Picture(SurfaceSession& board, uint32_t format, int32_t width, int32_t height, uint32_t column = kColumnTarget)
      : board(board), width(width), height(height) {
    CSurfaceRequest request = board.Request(format, width, height);
    request.column = column;
    surface.reset(SurfaceCreate(board.pdev, &request));
    if (!surface) std::abort();
  }
  // Rows follow each other without gaps. There is no range check, and the array is empty until
  // Fill or the test itself gives it its size.
  uint32_t& At(int32_t x, int32_t y) { return pixels[y * width + x]; }
  // 32 bits are a case of their own, because shifting a 32-bit one by 32 is undefined. 16 bits
  // give FFFF.
  uint32_t Mask() const { return surface->bitsPerPixel == 32 ? ~0u : (1u << surface->bitsPerPixel) - 1; }

  // All pixels differ, as far as their bits allow.
  void Fill(uint32_t seed) {
    pixels.resize(width * height);
    // The factor is odd, so the products stay different in their lowest 16 bits for up to 65536
    // pixels in a row. A 16-bit picture of 200 by 150 has 30000 pixels and no colour twice, which
    // makes a texel taken from the wrong place visible.
    for (int32_t i = 0; i < width * height; ++i) pixels[i] = (i * 2654435761u + seed) & Mask();
    board.session.board.WritePixels(SurfaceSession::Words(*surface), 0, 0, width, pixels);
  }

  // What a blit makes of it.
  void Blit(Picture& from, const Blt3dDesc& blit) {
    // The place in the source follows from the whole destination, while the loops cover the drawn
    // part. That is why a blit done in parts must look like one done at once, and why drawn has to
    // lie inside the target here.
    const RECTL &to = blit.destination, &source = blit.source;
    const double sourceWidth = source.right - source.left, sourceHeight = source.bottom - source.top;
    const bool hasKey = blit.flags & Blt3dDesc::ColourKey;
    for (int32_t y = blit.drawn.top; y < blit.drawn.bottom; ++y)
      for (int32_t x = blit.drawn.left; x < blit.drawn.right; ++x) {
        // The engine looks a little behind the middle of a pixel.
        constexpr double kMiddle = 0.5 + 1.0 / 64;
        // The sum stays below the full width: the last of 100 columns gives 99.516 / 100. So u and
        // v lie strictly between 0 and 1, 1 - u does as well, and the rounded texel can't leave
        // the source rectangle.
        double u = (x - to.left + kMiddle) / (to.right - to.left), v = (y - to.top + kMiddle) / (to.bottom - to.top);
        // A turn maps (u, v) to (v, 1 - u). The upper left corner of the target, near (0, 0), then
        // looks at (0, 1), the lower left corner of the source. Flips come after the turns and so
        // apply to the directions of the source.
        for (uint32_t turn = 0; turn < blit.rotation; ++turn) std::tie(u, v) = std::pair(v, 1 - u);
        if (blit.flips & 1) u = 1 - u;
        if (blit.flips & 2) v = 1 - v;
        const uint32_t pixel = from.At(source.left + int32_t(std::floor(u * sourceWidth)),
                                       source.top + int32_t(std::floor(v * sourceHeight)));
        // With a key, pixels of that colour leave the target as it was.
        if (!hasKey || pixel != blit.colourKey) At(x, y) = pixel;
      }
  }

  testing::AssertionResult Shows() {
    const std::vector<uint32_t> found = board.Pixels(*surface);
    for (int32_t i = 0; i < width * height; ++i)
      if (found[i] != pixels[i])
        return testing::AssertionFailure() << std::hex << found[i] << " in place of " << pixels[i] << std::dec << " at "
                                           << i % width << ", " << i / width;
    return testing::AssertionSuccess();
  }

  SurfaceSession& board;
  std::unique_ptr<CSurface> surface;
  int32_t width, height;
  std::vector<uint32_t> pixels;
};

// Draws the whole destination. Tests that want a part change drawn afterwards.
Blt3dDesc BlitOf(const RECTL& source, const RECTL& destination) {
  Blt3dDesc blit;
  blit.source = source;
  blit.destination = blit.drawn = destination;
  return blit;
}

struct Board {
  uint32_t chipWord;
  bool atOnce;
};
class Blits3d : public testing::TestWithParam<Board> {
 protected:
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile(1, GetParam().chipWord);
    profile.board.atOnce = GetParam().atOnce;
    return profile;
  }
  // Plays a recorded list back through the ring. An entry holds a register's offset in the packet
  // window; divided by 4 it is the number that a packet header takes, and each entry becomes a
  // header with one value. The board runs to the end, so the pixels can be read on return.
  void CarryOut(const RegWriteList& list) {
    CPrimaryDmaBuffer* ring = board.pdev->commandRing;
    for (uint32_t i = 0; i < list.count; ++i) {
      uint32_t* at = ring->Reserve(2);
      at[0] = PacketHeader(static_cast<uint8_t>((list.buffer[i].offset - kMmioPackets) / 4));
      at[1] = list.buffer[i].value;
    }
    ring->MarkedKick();
    board.session.board.Run();
  }

  SurfaceSession board{Profile()};
};
// The name has the chip word in decimal, so 0x0401 runs as Chip1025.
INSTANTIATE_TEST_SUITE_P(Boards, Blits3d,
                         testing::Values(Board{0x0001, false}, Board{0x0009, true}, Board{0x0401, false}),
                         [](auto& info) { return "Chip" + std::to_string(info.param.chipWord); });

TEST_P(Blits3d, GiveThePixelsOfPlainArrays) {
  for (uint32_t format : {Format::A8R8G8B8, Format::R5G6B5}) {
    Picture target(board, format, 200, 150), source(board, format, 120, 97);
    source.Fill(1);
    target.Fill(2);
    for (uint32_t rotation = 0; rotation < 4; ++rotation)
      for (uint32_t flips = 0; flips < 4; ++flips)
        for (const RECTL& to : {RECTL{10, 20, 83, 60}, RECTL{3, 5, 199, 148}, RECTL{50, 40, 170, 137}}) {
          SCOPED_TRACE(testing::Message() << "format " << format << ", " << rotation << " turns, flips " << flips
                                          << ", to " << to.left);
          Blt3dDesc blit = BlitOf({0, 0, 120, 97}, to);
          blit.rotation = rotation;
          blit.flips = flips;
          // The key is the colour of one texel, and no other texel has it. The pixels that show
          // this texel must keep what the target held before.
          if (flips == 1) {
            blit.flags = Blt3dDesc::ColourKey;
            blit.colourKey = source.At(60, 50);
          }
          // Now and then the source is a part of the picture, 83 by 82 texels. The key's texel at
          // (60, 50) still lies in it.
          if (rotation == flips) blit.source = {7, 9, 90, 91};
          // Also in parts.
          const LONG middle = (to.left + to.right) / 2 + 3;
          // The cut is off the centre: for 10 to 83 it falls at 49. Coordinates that were counted
          // from the drawn part instead of the destination would show a jump there.
          for (const RECTL& part : {RECTL{to.left, to.top, middle, to.bottom}, {middle, to.top, to.right, to.bottom}}) {
            blit.drawn = part;
            ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), source.surface.get(), &blit));
            target.Blit(source, blit);
          }
          ASSERT_TRUE(target.Shows());
        }
  }
}

TEST_P(Blits3d, CutWhatIsTooLarge) {
  struct Case {
    SIZEL source, target;
    uint32_t rotation;
    uint32_t column = kColumnTarget;
  };
  // Widths and heights beyond what one pass takes, on the side of the source or of the target,
  // with and without turns. 5001 to 1667 is exactly three to one, so a piece that starts one texel
  // off shows in its whole width.
  for (const Case& test : {Case{{3000, 70}, {1000, 50}, 0}, {{70, 3000}, {500, 60}, 1}, {{3000, 40}, {7, 5}, 0},
                           {{5000, 60}, {700, 60}, 0}, {{60, 5000}, {40, 900}, 2}, {{100, 60}, {4100, 33}, 0},
                           {{5001, 31}, {1667, 62}, 0}, {{3000, 20}, {1000, 10}, 0, kColumnTiledTexture}}) {
    SCOPED_TRACE(testing::Message() << test.source.cx << " x " << test.source.cy << " to " << test.target.cx);
    Picture target(board, Format::A8R8G8B8, test.target.cx, test.target.cy);
    Picture source(board, Format::A8R8G8B8, test.source.cx, test.source.cy, test.column);
    source.Fill(3);
    target.Fill(4);
    Blt3dDesc blit = BlitOf({0, 0, test.source.cx, test.source.cy}, {0, 0, test.target.cx, test.target.cy});
    blit.rotation = test.rotation;
    ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), source.surface.get(), &blit));
    // The pieces were copied, and others may have the copies' memory before the engine has read it.
    constexpr LONG kSide = 1088;
    CSurfaceRequest request =
        board.Request(Format::A8R8G8B8, std::min(kSide, test.source.cx), std::min(kSide, test.source.cy));
    request.column = kColumnPlain;
    const std::unique_ptr<CSurface> next(SurfaceCreate(board.pdev, &request));
    ASSERT_TRUE(next);
    // The new surface is as large as a piece can be and so likely to get the memory of one. The
    // processor fills it with 55 at once; if the engine hadn't finished reading the piece by then,
    // those bytes would appear in the target.
    uint8_t* pixels = SurfaceLock(next.get(), kLockWrite, nullptr);
    ASSERT_TRUE(pixels);
    std::memset(pixels, 0x55, next->height * SurfaceGetPitch(next.get()));
    SurfaceUnlock(next.get());
    target.Blit(source, blit);
    EXPECT_TRUE(target.Shows());
  }
}

TEST_P(Blits3d, RefuseWhatHasNoPixels) {
  Picture target(board, Format::A8R8G8B8, 100, 100), source(board, Format::A8R8G8B8, 100, 100);
  Picture neighbour(board, Format::A8R8G8B8, 100, 100);
  for (Picture* picture : {&target, &source, &neighbour}) picture->Fill(5);
  const RECTL all = {0, 0, 100, 100};
  // Empty, turned round in either direction, and wholly outside on both sides. In the fourth,
  // right minus left wraps to 1 in 32 bits, so a check of the difference alone would take it for a
  // narrow rectangle.
  for (const RECTL& bad : {RECTL{10, 10, 10, 20}, {20, 10, 10, 20}, {10, 20, 20, 10}, {INT32_MAX, 0, INT32_MIN, 9},
                           {100, 0, 200, 100}, {-50, 0, 0, 100}}) {
    // Each bad rectangle takes a turn as source, as destination and as drawn part, and each has to
    // be refused. The third picture is there to show writes that miss the target.
    Blt3dDesc blits[] = {BlitOf(bad, all), BlitOf(all, bad), BlitOf(all, all)};
    blits[2].drawn = bad;
    for (const Blt3dDesc& blit : blits)
      EXPECT_FALSE(SurfaceBlt3d(target.surface.get(), source.surface.get(), &blit)) << bad.left;
  }
  // What is outside isn't drawn.
  Blt3dDesc blit = BlitOf(all, {-50, -30, 50, 70});
  ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), source.surface.get(), &blit));
  blit.drawn = {0, 0, 50, 70};
  target.Blit(source, blit);
  for (Picture* picture : {&target, &source, &neighbour}) EXPECT_TRUE(picture->Shows());
}

// A blit like the last one sends only its corners. What has changed meanwhile has to be noticed.
TEST_P(Blits3d, SeeWhatChangesBetweenThem) {
  Picture target(board, Format::A8R8G8B8, 90, 80), source(board, Format::A8R8G8B8, 64, 64);
  Picture other(board, Format::A8R8G8B8, 64, 64), narrow(board, Format::R5G6B5, 90, 80);
  const RECTL all = {0, 0, 64, 64};
  Blt3dDesc blit = BlitOf(all, {5, 5, 85, 75});
  auto draw = [&](Picture& to, Picture& from) {
    ASSERT_TRUE(SurfaceBlt3d(to.surface.get(), from.surface.get(), &blit));
    // Nothing is computed for the narrow target. It has another format, and is drawn just to
    // change the engine's state.
    if (&to != &narrow) to.Blit(from, blit);
  };
  uint32_t seed = 10;
  for (Picture* picture : {&target, &source, &other, &narrow}) picture->Fill(++seed);
  // Each turn draws, changes one thing, and draws again, so the second blit finds the remembered
  // state of the first. The last turn changes nothing.
  for (uint32_t change = 0; change < 8; ++change) {
    SCOPED_TRACE(change);
    draw(target, source);
    switch (change) {
      // The engine has to finish with the old pixels before they are overwritten, as WritePixels
      // goes to the board directly and the driver doesn't hear of it.
      case 0: board.session.board.Run(), source.Fill(++seed); break;
      case 1: draw(target, other); break;
      case 2: draw(narrow, source); break;
      // Stays set for the turns that follow, so they draw flipped too.
      case 3: blit.flips = 1; break;
      case 4: {  // the engine has copied in between
        SurfaceCopyRequest copy;
        copy.source = copy.destination = all;
        ASSERT_TRUE(SurfaceCopy(source.surface.get(), other.surface.get(), &copy));
        source.pixels = other.pixels;
        break;
      }
      // Source and target overlap, so the blit is refused. The refusal must not spoil what is
      // remembered for the next one.
      case 5: EXPECT_FALSE(SurfaceBlt3d(target.surface.get(), target.surface.get(), &blit)); break;
      case 6: {  // a smaller image takes the place of the source
        // The old source is freed first, so that its memory and its remembered address can pass to
        // the smaller image. The blit still asks for 64 columns of an image with 40 and has to be
        // refused. After that a new surface of the old size takes the source's place.
        source.surface.reset();
        Picture next(board, Format::A8R8G8B8, 40, 64);
        next.Fill(++seed);
        EXPECT_FALSE(SurfaceBlt3d(target.surface.get(), next.surface.get(), &blit));
        source.surface = board.Create(Format::A8R8G8B8, 64, 64);
        source.Fill(++seed);
      }
    }
    draw(target, source);
    ASSERT_TRUE(target.Shows());
  }

  const uint32_t* before = board.pdev->commandRing->write;
  draw(target, source);
  // Counted in words of the ring, for a blit equal to the one just before it.
  EXPECT_LE(board.pdev->commandRing->write - before, 40);
}

TEST_P(Blits3d, DontReadWhatTheyDraw) {
  Picture picture(board, Format::A8R8G8B8, 200, 100);
  picture.Fill(8);
  // Column 79 belongs to both rectangles, so the blit is refused. With 79 as the source's right
  // edge, which is itself outside, the rectangles merely touch and the blit is allowed.
  Blt3dDesc blit = BlitOf({0, 0, 80, 80}, {79, 0, 200, 100});
  EXPECT_FALSE(SurfaceBlt3d(picture.surface.get(), picture.surface.get(), &blit));
  EXPECT_TRUE(picture.Shows());
  blit.source.right = 79;
  ASSERT_TRUE(SurfaceBlt3d(picture.surface.get(), picture.surface.get(), &blit));
  picture.Blit(picture, blit);
  EXPECT_TRUE(picture.Shows());
}

// Whoever carries out the recorded registers gets the same picture.
TEST_P(Blits3d, CanBeRecorded) {
  Picture target(board, Format::A8R8G8B8, 90, 80), source(board, Format::A8R8G8B8, 64, 50);
  source.Fill(20);
  target.Fill(21);
  RegWriteListSet lists;
  RegListSetInit(&lists);
  Blt3dDesc blit = BlitOf({0, 0, 64, 50}, {5, 9, 85, 75});
  blit.flags = Blt3dDesc::RecordList;
  blit.lists = &lists;
  blit.listParameter = 77;
  ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), source.surface.get(), &blit));
  const RegWriteList& list = lists.lists[0];
  EXPECT_EQ(list.state, 1u);
  EXPECT_EQ(list.callerWord, 77u);
  // Both pictures get new contents between recording and replay. The expected result is computed
  // from the new source, so it can match only if the list does the drawing when it is carried out.
  board.session.board.Run();
  source.Fill(22);
  target.Fill(23);
  CarryOut(list);
  target.Blit(source, blit);
  EXPECT_TRUE(target.Shows());

  // With this count of used lists there is no room for another, and the blit has to say so. The
  // lists are released afterwards, with the device that recorded them.
  lists.used = 5;
  EXPECT_FALSE(SurfaceBlt3d(target.surface.get(), source.surface.get(), &blit));
  RegListReleaseAll(&lists, board.pdev);
}

// Small levels of a texture share a piece of memory.
TEST_P(Blits3d, KeepToTheLevelsOfTextures) {
  // A side of 64 halves down to 1 in seven levels. A side of 16 reaches 1 at the fifth and stays
  // there.
  constexpr LONG kLevels = 7;
  for (const uint32_t column : {kColumnTexture, kColumnTiledTexture})
    for (const SIZEL size : {SIZEL{64, 16}, SIZEL{16, 64}}) {
      CSurfaceRequest request = board.Request(Format::A8R8G8B8, size.cx, size.cy, kSurfaceLocal | kSurfaceMipmapped);
      request.column = column;
      request.levels = kLevels;
      const std::unique_ptr<CMipCubeTexture> texture(SurfaceCreateTexture(board.pdev, &request));
      ASSERT_TRUE(texture);
      Picture source(board, Format::A8R8G8B8, 80, 80), target(board, Format::A8R8G8B8, 128, 128);
      source.Fill(1);
      target.Fill(2);
      std::vector<uint32_t> expected[kLevels];
      // The fill has to come first, because it gives the expected arrays their size; the later
      // ways overwrite them in place. The first letter tells the ways apart.
      for (const char* way : {"fill", "copy", "blit", "stretch"}) {
        SCOPED_TRACE(testing::Message() << "column " << column << ", width " << size.cx << ", " << way);
        for (LONG level = 0; level < kLevels; ++level) {
          CSurface* surface = GetChainSurface(texture.get(), level, 0);
          // The source rectangle moves with the level, so two levels that were swapped or laid
          // over each other don't hold the same texels.
          const LONG width = surface->width, height = surface->height, x = level, y = 2 * level + 1;
          const RECTL all = {0, 0, width, height}, from = RectMoved(all, x, y);
          if (*way == 'f') {
            SurfaceFillRequest fill;
            fill.rectangle = all;
            fill.value = 0x1234 + level;
            ASSERT_TRUE(SurfaceFill(surface, &fill));
            expected[level].assign(width * height, fill.value);
            continue;
          }
          const bool isStretched = *way == 's';
          const Blt3dDesc blit = BlitOf(isStretched ? RECTL{0, 0, 48, 48} : from, all);
          SurfaceCopyRequest copy;
          copy.source = from;
          copy.destination = all;
          ASSERT_TRUE(*way == 'c' ? SurfaceCopy(surface, source.surface.get(), &copy)
                                  : SurfaceBlt3d(surface, source.surface.get(), &blit));
          for (LONG i = 0; i < width * height; ++i) {
            // The texel under the middle of a pixel, (at + 1/2) * 48 / side, in whole numbers. For
            // the fourth of 16 columns this is 7 * 24 / 16 = 10.
            const auto stretched = [](LONG at, LONG side) { return (2 * at + 1) * 24 / side; };
            const LONG column = i % width, row = i / width;
            expected[level][i] = isStretched ? source.At(stretched(column, width), stretched(row, height))
                                             : source.At(x + column, y + row);
          }
        }
        // Read back after all levels are written, so a level that spills into the memory of its
        // neighbours is caught. The position in tail finds a level inside a shared piece.
        for (LONG level = 0; level < kLevels; ++level) {
          const CSurface& surface = *GetChainSurface(texture.get(), level, 0);
          EXPECT_EQ(board.session.board.ReadPixels(SurfaceSession::Words(surface), surface.tail.x, surface.tail.y,
                                                   surface.width, surface.height),
                    expected[level])
              << level;
        }
      }
      // Also within one.
      for (LONG level = 0; level < kLevels; ++level) {
        CSurface* surface = GetChainSurface(texture.get(), level, 0);
        const LONG width = surface->width, height = surface->height;
        if (width < 2) continue;
        SurfaceCopyRequest copy;
        copy.source = {0, 0, width - 1, height};
        // Moves the level one column to the right over itself, and the first column stays. The
        // rectangles overlap, so the expected rows are copied from their ends backwards. A level
        // one column wide has nothing to move.
        copy.destination = {1, 0, width, height};
        ASSERT_TRUE(SurfaceCopy(surface, surface, &copy));
        for (LONG y = 0; y < height; ++y)
          std::copy_backward(&expected[level][y * width], &expected[level][(y + 1) * width - 1],
                             &expected[level][(y + 1) * width - 1] + 1);
      }
      // And from them.
      for (LONG level = 0; level < kLevels; ++level) {
        SCOPED_TRACE(testing::Message() << "column " << column << ", from level " << level);
        CSurface* surface = GetChainSurface(texture.get(), level, 0);
        const LONG width = surface->width, height = surface->height;
        SurfaceCopyRequest copy;
        copy.source = {0, 0, width, height};
        // The copy goes to the lower right corner of the target and the blit to the upper left,
        // where its rows are doubled: row y appears at 2y and 2y + 1. The two places don't meet,
        // so one check covers both.
        copy.destination = RectMoved(copy.source, 128 - width, 128 - height);
        const Blt3dDesc blit = BlitOf(copy.source, {1, 0, 1 + width, 2 * height});
        ASSERT_TRUE(SurfaceCopy(target.surface.get(), surface, &copy));
        ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), surface, &blit));
        for (LONG i = 0; i < width * height; ++i) {
          const LONG x = i % width, y = i / width;
          target.At(128 - width + x, 128 - height + y) = expected[level][i];
          target.At(1 + x, 2 * y) = target.At(1 + x, 2 * y + 1) = expected[level][i];
        }
        ASSERT_TRUE(target.Shows());
      }
    }
}

// Filtered, a texture that is too large looks as a small one with the same texels.
TEST_P(Blits3d, FilterWhatIsTooLarge) {
  for (const LONG width : {3000, 5000}) {
    Picture large(board, Format::A8R8G8B8, width, 10), wide(board, Format::A8R8G8B8, width / 2, 25);
    Picture small(board, Format::A8R8G8B8, 400, 10), narrow(board, Format::A8R8G8B8, 200, 25);
    large.Fill(1);
    // The small picture repeats 400 columns of the large one from here: from 1600 for a width of
    // 3000, from 3600 for 5000. Both blits halve the width, so column x of the narrow result
    // belongs to column first / 2 + x of the wide one.
    const LONG first = width - 1400;
    small.pixels.resize(400 * 10);
    for (LONG y = 0; y < 10; ++y)
      for (LONG x = 0; x < 400; ++x) small.At(x, y) = large.At(first + x, y);
    board.session.board.WritePixels(SurfaceSession::Words(*small.surface), 0, 0, 400, small.pixels);
    Blt3dDesc blit = BlitOf({0, 0, width, 10}, {0, 0, width / 2, 25});
    blit.filterMode = 1;
    ASSERT_TRUE(SurfaceBlt3d(wide.surface.get(), large.surface.get(), &blit));
    blit.source.right = 400;
    blit.destination.right = blit.drawn.right = 200;
    ASSERT_TRUE(SurfaceBlt3d(narrow.surface.get(), small.surface.get(), &blit));
    const std::vector<uint32_t> ofLarge = board.Pixels(*wide.surface), ofSmall = board.Pixels(*narrow.surface);
    int32_t largest = 0;
    for (LONG y = 0; y < 25; ++y)
      for (LONG x = 2; x < 198; ++x)
        for (uint32_t shift = 0; shift < 32; shift += 8) {
          const int32_t found = ofLarge[y * (width / 2) + first / 2 + x] >> shift & 0xFF;
          largest = std::max(largest, std::abs(found - static_cast<int32_t>(ofSmall[y * 200 + x] >> shift & 0xFF)));
        }
    EXPECT_LE(largest, 4) << width;
  }
}

// An image in colours that change slowly, as the formats of video hold it.
struct Video {
  static constexpr int32_t kWidth = 96, kHeight = 64;

  struct Yuv { int32_t y, u, v; };
  // U and V change at each second row or column, as formats with halved colour planes can't hold
  // more. Y ends at 230, U at 174, and V falls to 59, so even 25 more keeps each of them within a
  // byte.
  static Yuv At(int32_t x, int32_t y) { return {40 + x * 2, 50 + y / 2 * 4, 200 - x / 2 * 3}; }

  Video(SurfaceSession& board, uint32_t format, int32_t brighter = 0) : surface(board.Create(format, kWidth, kHeight)) {
    const bool isYv12 = format == Format::YV12, isPlanar = isYv12 || format == Format::NV12;
    std::vector<uint32_t> pixels, colours;
    const auto at = [&](int32_t x, int32_t y) {
      const Yuv yuv = At(x, y);
      return Yuv{yuv.y + brighter, yuv.u + brighter, yuv.v + brighter};
    };
    for (int32_t y = 0; y < kHeight; ++y)
      for (int32_t x = 0; x < kWidth; ++x) {
        const Yuv yuv = at(x, y);
        const uint32_t colour = x & 1 ? yuv.v : yuv.u;
        // Packed formats hold a Y and one of the colours in each pixel, U in even columns and V in
        // odd ones. YUY2 has Y in the low byte, UYVY in the high one. Planar formats have just the
        // Y here.
        pixels.push_back(isPlanar ? yuv.y : format == Format::YUY2 ? yuv.y | colour << 8 : colour | yuv.y << 8);
      }
    board.session.board.WritePixels(SurfaceSession::Words(*surface), 0, 0, kWidth, pixels);
    if (!isPlanar) return;

    // V above U, or both in one texel.
    for (int32_t plane = 0; plane < (isYv12 ? 2 : 1); ++plane)
      for (int32_t y = 0; y < kHeight; y += 2)
        for (int32_t x = 0; x < kWidth; x += 2) {
          const Yuv yuv = at(x, y);
          colours.push_back(!isYv12 ? yuv.u | yuv.v << 8 : plane == 0 ? yuv.v : yuv.u);
        }
    // YV12 gets a plane of half the width and full height, V in the upper 32 rows and U in the
    // lower. NV12 gets 32 rows whose texels hold U in the low byte and V in the high one.
    auto chroma = board.Create(isYv12 ? Format::YV12 : Format::A8L8, kWidth / 2, isYv12 ? kHeight : kHeight / 2);
    board.session.board.WritePixels(SurfaceSession::Words(*chroma), 0, 0, kWidth / 2, colours);
    surface->planar.width = kWidth;
    surface->planar.height = kHeight;
    surface->planar.chroma = chroma.release();  // belongs to it
    surface->planar.attached = 1;
  }

  std::unique_ptr<CSurface> surface;
};

void ExpectColour(uint32_t pixel, const Video::Yuv& yuv, const char* where) {
  // Y runs from 16 to 235 and the colours lie around 128: (16, 128, 128) is black and (235, 128,
  // 128) is white. The channels come out as blue, green and red, in the order of the pixel's
  // bytes.
  const double y = (yuv.y - 16) / 219.0, cb = (yuv.u - 128) / 224.0, cr = (yuv.v - 128) / 224.0;
  const double channels[] = {y + 1.772 * cb, y - 0.344 * cb - 0.714 * cr, y + 1.402 * cr};
  for (uint32_t i = 0; i < 3; ++i)
    ASSERT_NEAR(pixel >> 8 * i & 0xFF, std::clamp(channels[i], 0.0, 1.0) * 255, 2)
        << where << ", channel " << i << " of " << std::hex << pixel;
}

TEST_P(Blits3d, ConvertVideo) {
  constexpr struct { uint32_t format; const char* name; } kFormats[] = {
      {Format::YUY2, "YUY2"}, {Format::UYVY, "UYVY"}, {Format::YV12, "YV12"}, {Format::NV12, "NV12"}};
  for (const auto& [format, name] : kFormats) {
    Video video(board, format);
    const RECTL all = {0, 0, Video::kWidth, Video::kHeight};
    Picture target(board, Format::A8R8G8B8, Video::kWidth, Video::kHeight * 3 + 20);
    constexpr int32_t kTop = 7, kRows = 3 * Video::kHeight;
    Blt3dDesc blit;
    std::vector<uint32_t> found;
    // The plain blit comes last, because its description and its picture are used again after the
    // loop.
    for (const uint32_t field : {+Blt3dDesc::FieldSource, 0u}) {  // half a row higher, or as it is
      blit = BlitOf(all, all);
      blit.flags = field;
      ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), video.surface.get(), &blit)) << name;
      found = board.Pixels(*target.surface);
      for (int32_t y = 0; y < Video::kHeight; ++y)
        for (int32_t x = 0; x < Video::kWidth; ++x)
          ASSERT_NO_FATAL_FAILURE(ExpectColour(found[y * Video::kWidth + x], Video::At(x, y), name));

      // Stretched and filtered, nothing of another plane comes in.
      blit.destination = blit.drawn = {0, kTop, Video::kWidth, kTop + kRows};
      blit.filterMode = 1;
      ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), video.surface.get(), &blit)) << name;
      found = board.Pixels(*target.surface);
      // The first and last rows are the ones where a filter could reach past the edge of a plane,
      // for YV12 from V into U. At three times the height they show rows 0 and 63 of the film.
      for (uint32_t row : {0, kRows - 1})
        ASSERT_NO_FATAL_FAILURE(ExpectColour(found[(kTop + row) * Video::kWidth], Video::At(0, row / 3), name));
    }
    blit.flips = 2;  // the same picture
    ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), video.surface.get(), &blit)) << name;
    const std::vector<uint32_t> flipped = board.Pixels(*target.surface);
    // Flipped, row r has to show what row kRows - 1 - r showed before. One column is enough for a
    // change of rows.
    for (int32_t row = 0; row < kRows; ++row)
      for (const uint32_t shift : {0, 8, 16})
        ASSERT_NEAR(flipped[(kTop + row) * Video::kWidth + 50] >> shift & 0xFF,
                    found[(kTop + kRows - 1 - row) * Video::kWidth + 50] >> shift & 0xFF, 4)
            << name << ", row " << row;

    // Fields lie half a row higher on turned desktops, too.
    blit.flips = 0;
    blit.rotation = 2;
    ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), video.surface.get(), &blit)) << name;
    const std::vector<uint32_t> turned = board.Pixels(*target.surface);
    blit.flags = Blt3dDesc::FieldSource;
    ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), video.surface.get(), &blit)) << name;
    // On a target turned by 180 degrees the shift by half a row has to have some effect. The test
    // asks for a difference, not for exact colours.
    EXPECT_NE(board.Pixels(*target.surface), turned) << name;
  }
}

TEST_P(Blits3d, CanBeRecordedOfFilms) {
  Video video(board, Format::YV12);
  const RECTL all = {0, 0, Video::kWidth, Video::kHeight};
  Picture target(board, Format::A8R8G8B8, Video::kWidth + 20, Video::kHeight);
  RegWriteListSet lists;
  RegListSetInit(&lists);
  Blt3dDesc blit = BlitOf(all, RectMoved(all, 13, 0));
  blit.flags = Blt3dDesc::RecordList;
  blit.lists = &lists;
  ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), video.surface.get(), &blit));
  board.session.board.Run();
  // Overwrites whatever the recording may have drawn, so the colours below can come from the
  // replay alone. The film is drawn 13 columns to the right, and the comparison adds them.
  target.Fill(1);
  CarryOut(lists.lists[0]);
  const std::vector<uint32_t> found = board.Pixels(*target.surface);
  for (int32_t y = 0; y < Video::kHeight; ++y)
    for (int32_t x = 0; x < Video::kWidth; ++x)
      ASSERT_NO_FATAL_FAILURE(ExpectColour(found[y * target.width + x + 13], Video::At(x, y), "recorded"));
  RegListReleaseAll(&lists, board.pdev);
}

// The same blits once between others that are like them, and once behind one that isn't: surfaces, places and programs
// change at random.
TEST_P(Blits3d, ShowTheFilmThatTheyAreGiven) {
  std::mt19937 random(GetParam().chipWord + Given("SEED"));
  auto any = [&](uint32_t count) { return static_cast<uint32_t>(random() % count); };
  const RECTL all = {0, 0, Video::kWidth, Video::kHeight};
  Picture other(board, Format::A8R8G8B8, 30, 20);
  other.Fill(1);
  for (uint32_t format : {Format::YV12, Format::NV12, Format::YUY2}) {
    Video films[] = {{board, format}, {board, format, 10}, {board, format, 25}};
    Picture targets[] = {{board, Format::A8R8G8B8, 100, 80}, {board, Format::A8R8G8B8, 100, 80}};
    CColorConvertProgram programs[2];
    // Eight counts before a 32-bit number wraps to 0, so the comparison of revisions also has to
    // hold across the wrap.
    LastStageRevision = 0xFFFFFFF8;  // the computer has been on for weeks
    for (uint32_t step = 0; step < 40; ++step) {
      Blt3dDesc blit = BlitOf(all, all);
      blit.drawn.right = 20;
      if (any(3) == 0) blit.destination = blit.drawn = {3, 5, 23, 80};
      blit.filterMode = any(2);
      CSurface* film = films[any(3)].surface.get();
      Picture& target = targets[any(2)];
      // Two programs are shared by films of different brightness and set up again with changing
      // controls. An object at the same address may thus hold another program than in the blit
      // before.
      if (any(2)) {
        blit.flags = Blt3dDesc::OwnProgram;
        blit.program = &programs[any(2)];
        ProcAmp controls;
        controls.enabled = TRUE;
        controls.brightness = any(4) ? 0.0f : 0.1f;
        ASSERT_TRUE(ColorConvertSetFormats(static_cast<CColorConvertProgram*>(blit.program), film, target.surface.get(),
                                           &controls));
      }
      ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), film, &blit));
      // Half of the steps go straight on, so that several blits follow each other without a
      // reading in between.
      if (any(2)) continue;
      const std::vector<uint32_t> found = board.Pixels(*target.surface);
      const Blt3dDesc between = BlitOf({0, 0, 10, 10}, {10, 0, 30, 20});
      // An ordinary blit from one part of a picture to another replaces the film's textures and
      // program. The film is then drawn once more with the same description. A difference means
      // that the first drawing had kept something from the blit before it.
      ASSERT_TRUE(SurfaceBlt3d(other.surface.get(), other.surface.get(), &between));
      ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), film, &blit));
      ASSERT_EQ(found, board.Pixels(*target.surface)) << "format " << format << ", step " << step;
    }
  }
}

// A surface whose companion is behind is converted first, by a blit of its own.
TEST_P(Blits3d, BringCompanionsUpToDateBefore) {
  Video video(board, Format::YUY2);
  const std::unique_ptr<CSurface> companion(SurfaceCreateConverted(video.surface.get()));
  ASSERT_TRUE(companion);
  Blt3dDesc blit = BlitOf({0, 0, Video::kWidth, Video::kHeight}, {0, 0, 2 * Video::kWidth, 3 * Video::kHeight});
  blit.filterMode = 1;
  std::vector<uint32_t> pictures[2];
  for (uint32_t isBehind : {0, 1}) {
    Picture target(board, Format::A8R8G8B8, 2 * Video::kWidth, 3 * Video::kHeight);
    // The first turn says that the companion is up to date and the second that it is behind. The
    // stretched picture must be the same in both.
    SurfaceSetDirty(video.surface.get(), isBehind);
    ASSERT_TRUE(SurfaceBlt3d(target.surface.get(), video.surface.get(), &blit));
    pictures[isBehind] = board.Pixels(*target.surface);
  }
  EXPECT_TRUE(pictures[0] == pictures[1]);
  ASSERT_NO_FATAL_FAILURE(ExpectColour(board.Pixels(*companion)[0], Video::At(0, 0), "companion"));

  // Whoever uses the companion itself gets what has been written since, too.
  SurfaceFillRequest black;
  black.rectangle = {0, 0, Video::kWidth, Video::kHeight};
  // Two pixels of YUY2 with Y at 16 and both colours at 128, which is black. The highest byte is
  // left out of the comparison below.
  black.value = 0x80108010;
  ASSERT_TRUE(SurfaceFill(video.surface.get(), &black));
  SurfaceSync(companion.get());
  EXPECT_EQ(board.Pixels(*companion)[0] & 0xFFFFFF, 0u);
  Video other(board, Format::YUY2, 20);
  SurfaceCopyRequest copy;
  copy.source = copy.destination = black.rectangle;
  ASSERT_TRUE(SurfaceCopy(video.surface.get(), other.surface.get(), &copy));
  // A copy into the film has to leave the companion behind just as the fill did, or this call
  // would keep the black.
  SurfaceSync(companion.get());
  const Video::Yuv brighter = {Video::At(0, 0).y + 20, Video::At(0, 0).u + 20, Video::At(0, 0).v + 20};
  ASSERT_NO_FATAL_FAILURE(ExpectColour(board.Pixels(*companion)[0], brighter, "companion after a copy"));
}

TEST_P(Blits3d, ConvertByTheProcessor) {
  struct Case { uint32_t from, pixel, to, expected; };
  // Wider channels repeat their highest bits: red 16 of 5 bits becomes 84, green 32 of 6 bits
  // becomes 82, and a missing alpha reads as FF. Narrower ones are cut: 80 and 40 give 32 and 8 in
  // FC08. X8R8G8B8 keeps the highest byte as it was.
  for (const Case& test : {Case{Format::R5G6B5, 0x8410, Format::A8R8G8B8, 0xFF848284},
                           {Format::A8R8G8B8, 0x80FF8040, Format::R5G6B5, 0xFC08},
                           {Format::A8R8G8B8, 0x80FF8040, Format::A4R4G4B4, 0x8F84},
                           {Format::A4R4G4B4, 0x8F84, Format::A8R8G8B8, 0x88FF8844},
                           {Format::A8R8G8B8, 0x80FF8040, Format::X8R8G8B8, 0x80FF8040}}) {
    Picture source(board, test.from, 20, 10);
    source.pixels.assign(20 * 10, test.pixel);
    board.session.board.WritePixels(SurfaceSession::Words(*source.surface), 0, 0, 20, source.pixels);
    const std::unique_ptr<CSurface> target = board.Create(test.to, 30, 40, kSurfaceSystem);
    ASSERT_TRUE(target);
    const Blt3dDesc blit = BlitOf({0, 0, 20, 10}, {0, 0, 30, 40});
    ASSERT_TRUE(SurfaceBlt3d(target.get(), source.surface.get(), &blit));
    const uint8_t* pixels = SurfaceLock(target.get(), kLockRead, nullptr);
    for (uint32_t i = 0; i < 30 * 40; ++i) {
      uint32_t found = 0;
      // Steps through the surface as one run of pixels, which needs a pitch of exactly 30 pixels.
      // The source has one colour, so the change of size plays no part in the result.
      std::memcpy(&found, pixels + i * target->bytesPerPixel, target->bytesPerPixel);
      ASSERT_EQ(found, test.expected) << test.from << " to " << test.to << ", " << i;
    }
    SurfaceUnlock(target.get());
  }
  for (const uint32_t format : {Format::YUY2, Format::UYVY}) {
    Video video(board, format);
    const std::unique_ptr<CSurface> target =
        board.Create(Format::A8R8G8B8, Video::kWidth, Video::kHeight, kSurfaceSystem);
    const RECTL all = {0, 0, Video::kWidth, Video::kHeight};
    const Blt3dDesc blit = BlitOf(all, all);
    ASSERT_TRUE(target && SurfaceBlt3d(target.get(), video.surface.get(), &blit));
    const auto* pixels = reinterpret_cast<const uint32_t*>(SurfaceLock(target.get(), kLockRead, nullptr));
    for (int32_t y = 0; y < Video::kHeight; ++y)
      for (int32_t x = 0; x < Video::kWidth; ++x)
        ASSERT_NO_FATAL_FAILURE(ExpectColour(pixels[y * Video::kWidth + x], Video::At(x, y), "by the processor"));
    SurfaceUnlock(target.get());
  }
}

// Where the engine can't draw.
TEST_P(Blits3d, StretchByTheProcessor) {
  Picture source(board, Format::A8R8G8B8, 60, 40);
  source.Fill(6);
  CSurfaceRequest request = board.Request(Format::A8R8G8B8, 100, 90);
  request.column = kColumnTiledTexture;
  const std::unique_ptr<CSurface> texture(SurfaceCreate(board.pdev, &request));
  const std::unique_ptr<CSurface> system = board.Create(Format::A8R8G8B8, 100, 90, kSurfaceSystem);
  for (CSurface* target : {texture.get(), system.get()}) {
    ASSERT_TRUE(target);
    // 50 by 30 texels become 100 by 60 pixels, so each texel covers two by two. Pixel (10, 20),
    // the first one drawn, shows texel (8, 14) of the source.
    Blt3dDesc blit = BlitOf({3, 4, 53, 34}, {0, 0, 100, 60});
    blit.drawn = {10, 20, 100, 60};
    ASSERT_TRUE(SurfaceBlt3d(target, source.surface.get(), &blit));
    const uint8_t* pixels = SurfaceLock(target, kLockRead, nullptr);
    ASSERT_TRUE(pixels);
    const uint32_t pitch = SurfaceGetPitch(target);
    for (int32_t y = 20; y < 60; ++y)
      for (int32_t x = 10; x < 100; ++x)
        ASSERT_EQ(reinterpret_cast<const uint32_t*>(pixels + y * pitch)[x], source.At(3 + x / 2, 4 + y / 2));
    SurfaceUnlock(target);
    // The source has 60 columns. The processor's way has to refuse a rectangle beyond them just as
    // the engine's does.
    blit.source.right = 1000;
    EXPECT_FALSE(SurfaceBlt3d(target, source.surface.get(), &blit));
  }
}

// Each head has tools of its own, and all share the engine.
TEST(BlitsOfTwoHeads, DontDisturbEachOther) {
  SurfaceSession board(host::PlainProfile(2, 0x0401));
  ASSERT_TRUE(board.session.EnableHead(1));
  CPdev* const pdevs[] = {board.pdev, board.session.Pdev(1)};
  pdevs[1]->enabled = 1;
  {
    std::vector<std::unique_ptr<Picture>> pictures;
    for (uint32_t i = 0; i < 8; ++i) {
      // A picture belongs to the head that is current when it is created: the first four to head
      // 0, the others to head 1. Two neighbours share head and format, so either can be drawn into
      // the other.
      board.pdev = pdevs[i / 4];
      pictures.push_back(std::make_unique<Picture>(board, i & 2 ? Format::R5G6B5 : Format::A8R8G8B8, 140 + 9 * i, 150));
      pictures.back()->Fill(i);
    }
    std::mt19937 random(5 + Given("SEED"));
    auto below = [&random](uint32_t end) { return static_cast<LONG>(random() % end); };
    Blt3dDesc blit;
    Picture *from = nullptr, *to = nullptr;
    for (uint32_t step = 0; step < 300; ++step) {
      // Often the same again.
      if (step == 0 || below(4)) {
        const uint32_t pair = below(4) * 2, which = below(2);
        from = pictures[pair + which].get();
        to = pictures[pair + 1 - which].get();
        const LONG width = 8 + below(20) * 2, height = 8 + below(20) * 2;
        auto scaled = [&](LONG size) { return below(2) ? size : below(2) ? size / 2 : size * 2; };
        // The limits keep each rectangle inside the smallest picture, 140 by 150: a source ends at
        // 89 + 46 = 135 at most, a doubled destination at 39 + 92 = 131. Sizes are even, so
        // halving them is exact.
        const LONG x = below(90), y = below(90), left = below(40), top = below(40);
        blit = BlitOf({x, y, x + width, y + height}, {left, top, left + scaled(width), top + scaled(height)});
        blit.flips = below(4);
      }
      switch (below(6)) {
        case 0: {
          // The processor overwrites what the engine may still have to read.
          const uint32_t bytes = from->surface->bytesPerPixel;
          // Blits that read row 95 may still be waiting in the ring. The lock has to let them
          // finish first, or they would draw the new colours.
          uint8_t* pixels = SurfaceLock(from->surface.get(), kLockReadWrite, nullptr);
          ASSERT_TRUE(pixels);
          for (LONG i = 0; i < from->width; ++i) {
            from->At(i, 95) = random() & from->Mask();
            memcpy(pixels + 95 * SurfaceGetPitch(from->surface.get()) + i * bytes, &from->At(i, 95), bytes);
          }
          SurfaceUnlock(from->surface.get());
          break;
        }
        case 1: {
          SurfaceCopyRequest copy;
          copy.source = copy.destination = {10, 10, 130, 140};
          ASSERT_TRUE(SurfaceCopy(from->surface.get(), to->surface.get(), &copy));
          for (LONG y = 10; y < 140; ++y)
            for (LONG x = 10; x < 130; ++x) from->At(x, y) = to->At(x, y);
          break;
        }
        default:
          ASSERT_TRUE(SurfaceBlt3d(to->surface.get(), from->surface.get(), &blit));
          to->Blit(*from, blit);
      }
      // Compared every 50 steps and for the pictures of both heads, so damage to a picture that
      // took no part is found as well.
      if (step % 50 != 49) continue;
      for (auto& picture : pictures) ASSERT_TRUE(picture->Shows()) << step;
    }
  }
  board.pdev = pdevs[0];
  pdevs[1]->enabled = 0;
}

// Pieces of a large texture need memory. Without it nothing is drawn, or all.
TEST_P(Blits3d, AreWholeOrRefusedWhenMemoryIs) {
  Picture target(board, Format::A8R8G8B8, 700, 60), source(board, Format::A8R8G8B8, 5000, 60);
  source.Fill(3);
  target.Fill(4);
  const Blt3dDesc blit = BlitOf({0, 0, 5000, 60}, {0, 0, 700, 60});
  // Makes the k-th allocation fail, for one k after another, until a blit asks for fewer than k. A
  // refused blit must leave the target untouched, a successful one must have drawn all of it. The
  // count is read before the refusal is switched off, and that happens before Shows, which may
  // need memory itself.
  for (uint32_t k = 1;; ++k) {
    host::RefuseAllocation(k);
    const BOOL isDone = SurfaceBlt3d(target.surface.get(), source.surface.get(), &blit);
    const bool wasAsked = host::AllocationsAsked() >= k;
    host::RefuseAllocation(0);
    if (isDone) target.Blit(source, blit);
    ASSERT_TRUE(target.Shows()) << k;
    if (!wasAsked) break;
    target.Fill(4 + k);
  }
  std::vector<std::unique_ptr<CSurface>> all;
  // Uses up the memory with large surfaces first and fills the gaps with smaller ones, until none
  // of 40 by 40 fits. The pieces of the source then have no place.
  for (const uint32_t side : {2000, 300, 40}) {
    CSurfaceRequest request = board.Request(Format::A8R8G8B8, side, side);
    request.column = kColumnPlain;
    while (CSurface* surface = SurfaceCreate(board.pdev, &request)) all.emplace_back(surface);
  }
  // New contents, so that the picture left by the last successful blit can't pass for an untouched
  // target.
  target.Fill(40);
  EXPECT_FALSE(SurfaceBlt3d(target.surface.get(), source.surface.get(), &blit));
  EXPECT_TRUE(target.Shows());
}

}  // namespace
