// Surfaces that reach beyond the engine's coordinates, and the linear image that conversions work in.
#include <random>

#include "driver/surface/dma_transfer.h"
#include "driver/surface/scratch_surface.h"
#include "tests/random.h"
#include "tests/session/surfaces.h"

namespace {

// gtest sets the parameter before it constructs the fixture, so the member initialiser of the
// board can already use it. Each test gets a board of its own.
class OnBothChips : public testing::TestWithParam<uint32_t> {
 protected:
  SurfaceSession board{host::PlainProfile(1, GetParam())};
};

// Where four tiles of a surface meet, with all columns.
class WideSurfaces : public OnBothChips {
 protected:
  // The moves below take 2048 as the distance between tiles. The width of 4100 is two such steps
  // and 4 columns more, and rows 2020 to 2079 pass 2048 at row 28 of the window. Tests count rows
  // from kTop, so row 0 of a vector is row 2020 of the surface.
  static constexpr LONG kWidth = 4100, kHeight = 2080, kTop = 2020, kRows = kHeight - kTop;

  std::vector<uint32_t> Read(const CSurface& surface) {
    return board.session.board.ReadPixels(SurfaceSession::Words(surface), 0, kTop, kWidth, kRows);
  }
  // Returns what it wrote, as the model that tests update beside the surface. The shift leaves
  // values from 0 to 255, which fit the one byte of an L8 pixel. Rows above kTop are not written.
  std::vector<uint32_t> Randomise(const CSurface& surface) {
    std::mt19937 random(kWidth + Given("SEED"));
    std::vector<uint32_t> pixels(kWidth * kRows);
    for (uint32_t& pixel : pixels) pixel = random() >> 24;
    board.session.board.WritePixels(SurfaceSession::Words(surface), 0, kTop, kWidth, pixels);
    return pixels;
  }
};
INSTANTIATE_TEST_SUITE_P(Boards, WideSurfaces, testing::Values(0x0001, 0x0401));

class ScratchSurfaces : public OnBothChips {};
INSTANTIATE_TEST_SUITE_P(Boards, ScratchSurfaces, testing::Values(0x0001, 0x0401));

}  // namespace

TEST_P(WideSurfaces, AreCopiedAcrossAllTiles) {
  struct Move { LONG fromX, fromY, toX, toY, width, height; };
  // Coordinates are relative to kTop, and every move stays within 4100 by 60, for example 1100 +
  // 3000 = 4100. Within one surface, all but the last overlap themselves, to the right, left,
  // down, up and along diagonals, so a copy in the wrong order would read pixels it has already
  // replaced. Even the first shares columns 2048 to 2051.
  constexpr Move kMoves[] = {
      {0, 0, 2048, 0, 2052, 60},      // whole tiles apart
      {1000, 5, 1100, 5, 3000, 50},   {1100, 5, 1000, 5, 3000, 50}, {60, 0, 60, 10, 4030, 50},
      {60, 10, 60, 0, 4030, 50},      {0, 0, 40, 7, 4060, 53},      {40, 0, 0, 7, 4060, 53},
      {0, 7, 40, 0, 4060, 53},        {40, 7, 0, 0, 4060, 53},      {4070, 3, 5, 20, 30, 33},
  };
  for (uint32_t flags : {kSurfaceLocal + 0u, kSurfaceLocal | kSurfaceInRows}) {
    auto surface = board.Create(Format::L8, kWidth, kHeight, flags);
    auto other = board.Create(Format::L8, kWidth, kHeight, flags);
    ASSERT_TRUE(surface && other);
    std::vector<uint32_t> source = Randomise(*surface), target(source.size());
    // The new surface gets the zeros that target starts with, so that pixels no move has touched
    // can be compared too.
    board.session.board.WritePixels(SurfaceSession::Words(*other), 0, kTop, kWidth, target);

    // Surfaces and models carry over from one move to the next. A wrong copy would spoil all later
    // comparisons, which is why the checks are ASSERTs.
    for (const Move& move : kMoves)
      for (bool isWithin : {false, true}) {
        SCOPED_TRACE(testing::Message() << "flags " << flags << ", from " << move.fromX << ", " << move.fromY << " to "
                                        << move.toX << ", " << move.toY << (isWithin ? " within" : ""));
        SurfaceCopyRequest request;
        request.source = RectAt(move.fromX, kTop + move.fromY, move.width, move.height);
        request.destination = RectAt(move.toX, kTop + move.toY, move.width, move.height);
        CSurface* destination = isWithin ? surface.get() : other.get();
        ASSERT_TRUE(SurfaceCopy(destination, surface.get(), &request));

        // When the copy is within one surface, expected is source itself. Copying rows from this
        // snapshot gives the result of an overlapping move as if all pixels were read first.
        const std::vector<uint32_t> before = source;
        std::vector<uint32_t>& expected = isWithin ? source : target;
        for (LONG y = 0; y < move.height; ++y)
          std::copy_n(&before[(move.fromY + y) * kWidth + move.fromX], move.width,
                      &expected[(move.toY + y) * kWidth + move.toX]);
        ASSERT_TRUE(Read(*destination) == expected);
      }
  }
}

TEST_P(WideSurfaces, AreFilledAcrossAllTiles) {
  auto surface = board.Create(Format::L8, kWidth, kHeight);
  ASSERT_TRUE(surface);
  std::vector<uint32_t> expected = Randomise(*surface);
  SurfaceFillRequest request;
  // Right and bottom are exclusive. The last rectangle takes one column before 2048, one column
  // from 4096 on, and one row from 2048 on, since its last row 28 is row 2020 + 28.
  for (const RECTL& r : {RECTL{4000, 10, 4099, 20}, RECTL{3, 15, 4066, 60}, RECTL{2047, 0, 4097, 29}}) {
    request.rectangle = RectMoved(r, 0, kTop);
    // The rectangles overlap, so a new value for each shows which fill came last.
    ++request.value;
    ASSERT_TRUE(SurfaceFill(surface.get(), &request));
    for (LONG y = r.top; y < r.bottom; ++y)
      std::fill(&expected[y * kWidth + r.left], &expected[y * kWidth + r.right], request.value);
    ASSERT_TRUE(Read(*surface) == expected) << r.left << ", " << r.top;
  }
}

TEST_P(WideSurfaces, MayBeHighInstead) {
  constexpr LONG kColumns = 90, kAll = 4300;
  auto surface = board.Create(Format::L8, kColumns, kAll), other = board.Create(Format::L8, kColumns, kAll);
  ASSERT_TRUE(surface && other);
  std::vector<uint32_t> pixels(kColumns * kAll);
  // The product wraps at 32 bits and its top byte is kept: 1 gives 158, 2 gives 60. Neighbours
  // differ, so a shifted copy is noticed.
  for (uint32_t i = 0; i < pixels.size(); ++i) pixels[i] = i * 2654435761u >> 24;
  for (CSurface* each : {surface.get(), other.get()})
    board.session.board.WritePixels(SurfaceSession::Words(*each), 0, 0, kColumns, pixels);
  std::vector<uint32_t> expected = pixels;
  struct Move { POINTL from, to; };
  // The first two moves join rows beyond 4096 with rows near the top, in both directions. The
  // third reads rows 2000 to 2139, across 2048. All read from surface, which stays unchanged, so
  // pixels serves as the source throughout.
  for (const auto& [from, to] : {Move{{3, 4150}, {20, 5}}, {{20, 5}, {3, 4150}}, {{0, 2000}, {9, 2090}}}) {
    SurfaceCopyRequest copy;
    copy.source = RectAt(from.x, from.y, 60, 140);
    copy.destination = RectAt(to.x, to.y, 60, 140);
    ASSERT_TRUE(SurfaceCopy(other.get(), surface.get(), &copy));
    for (LONG y = 0; y < 140; ++y)
      std::copy_n(&pixels[(from.y + y) * kColumns + from.x], 60, &expected[(to.y + y) * kColumns + to.x]);
  }
  SurfaceFillRequest fill;
  fill.rectangle = {7, 4030, 80, 4120};
  fill.value = 0x5A;
  ASSERT_TRUE(SurfaceFill(other.get(), &fill));
  for (LONG y = 4030; y < 4120; ++y) std::fill(&expected[y * kColumns + 7], &expected[y * kColumns + 80], 0x5A);
  EXPECT_TRUE(board.Pixels(*other) == expected);
  EXPECT_TRUE(board.Pixels(*surface) == pixels);
}

// Wherever a copy stops for want of memory, the surface can be used as before.
TEST_P(WideSurfaces, SurviveCopiesThatFail) {
  auto surface = board.Create(Format::L8, kWidth, kHeight);
  ASSERT_TRUE(surface);
  uint32_t failed = 0;
  // k moves the refusal one allocation further each time. The loop ends with the first copy that
  // asks for fewer than k allocations, as nothing was refused there.
  for (uint32_t k = 1;; ++k) {
    SCOPED_TRACE(k);
    SurfaceCopyRequest request;
    request.source = RectAt(0, kTop, 4080, 50);
    request.destination = RectAt(5, kTop + 1, 4080, 50);
    host::RefuseAllocation(k, 1000);
    const uint32_t isDone = SurfaceCopy(surface.get(), surface.get(), &request);
    const bool happened = host::AllocationsAsked() >= k;
    host::RefuseAllocation(0);
    // A refused allocation need not make the copy fail, so the test asks for one failure at least,
    // not one for each k.
    failed += !isDone;
    // Checked after copies that succeed as well as after those that fail.
    EXPECT_EQ(surface->engineOffset, 0u);
    EXPECT_FALSE(SurfaceSyncSuppressed(surface.get()));
    if (!happened) break;
  }
  EXPECT_GE(failed, 1u);
}

// ---- The linear image -----------------------------------------------------------------------------------------------

TEST_P(ScratchSurfaces, ServeEveryFormatInTurn) {
  // Taken before anything is created, for comparison once everything is released.
  const uint32_t before = VidMemLocalFree(board.pdev->vidMem->layout, 0, 1);
  ScratchSurface scratch = {};
  ScratchSurfaceAddRef(&scratch);
  ScratchSurfaceAddRef(&scratch);
  constexpr LONG kWidth = 100, kHeight = 37;
  uint32_t served = 0;
  for (uint32_t i = 0; i < board.pdev->adapter->formats->count; ++i) {
    const uint32_t format = board.pdev->adapter->formats->formats[i]->id;
    SCOPED_TRACE(format);
    auto surface = board.Create(format, kWidth, kHeight);
    if (!surface || surface->format->formatClass == kFormatCompressed) continue;
    // Comes before YV12 is skipped, so that format still has the size of its image checked.
    CSurface* linear = ScratchSurfaceEnsure(&scratch, surface.get());
    ASSERT_NE(linear, nullptr);
    EXPECT_GE(scratch.surface->block->size, surface->block->size);
    if (format == Format::YV12) continue;  // its colours lie elsewhere
    ++served;

    const Elements elements(*surface);
    std::vector<uint8_t> pixels(elements.SliceBytes()), expected(pixels.size()), found(pixels.size());
    // The pattern starts at i, so that each format begins with other bytes than the one before.
    for (uint32_t at = 0; at < pixels.size(); ++at) pixels[at] = static_cast<uint8_t>(at * 7 + i);
    ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(pixels.data(), elements.Pitch())));
    SurfaceCopyRequest copy;
    copy.source = copy.destination = RectAt(0, 0, kWidth, kHeight);
    ASSERT_TRUE(SurfaceCopy(linear, surface.get(), &copy));

    ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(expected.data(), elements.Pitch(), 1)));
    SurfaceUploadRequest download = WholeUpload(found.data(), elements.Pitch(), 1);
    // The linear image can be larger than this surface, so the request is narrowed from the whole
    // image to the rectangle that was copied.
    download.flags = 0;
    download.source = copy.source;
    ASSERT_TRUE(SurfaceUpload(linear, download));
    EXPECT_TRUE(found == expected);
  }
  // Formats can be skipped above; without this the test would pass even if all of them were.
  EXPECT_GE(served, 10u);

  // It grows, and stays as large as it was.
  auto large = board.Create(Format::A8R8G8B8, 300, 200), small = board.Create(Format::R5G6B5, 70, 20);
  ASSERT_TRUE(ScratchSurfaceEnsure(&scratch, large.get()));
  const CSurface* grown = scratch.surface;
  EXPECT_GE(grown->block->size, large->block->size);
  // The caller gets the wrapper, while scratch.surface is the memory behind it. That this pointer
  // stays the same shows that nothing was allocated anew for the smaller surface.
  EXPECT_EQ(ScratchSurfaceEnsure(&scratch, small.get()), scratch.wrapper);
  EXPECT_EQ(scratch.surface, grown);

  // Both must go before the free memory is compared at the end.
  large.reset();
  small.reset();
  ScratchSurfaceRelease(&scratch);
  // Two references were added, so the first release must leave the image in place and the second
  // must free it.
  EXPECT_EQ(scratch.surface, grown);
  ScratchSurfaceRelease(&scratch);
  EXPECT_EQ(scratch.surface, nullptr);
  EXPECT_EQ(VidMemLocalFree(board.pdev->vidMem->layout, 0, 1), before);
}
