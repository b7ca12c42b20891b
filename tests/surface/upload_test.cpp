// Client pixels into surfaces and back: every image is compared with what the board finds in its memory.
#include "driver/surface/upload.h"

#include <cstring>
#include <random>

#include "tests/random.h"
#include "tests/session/surfaces.h"

namespace {

// The parameter is the chip word of the board.
class Uploads : public testing::TestWithParam<uint32_t> {
 protected:
  SurfaceSession board{host::PlainProfile(1, GetParam())};
};
INSTANTIATE_TEST_SUITE_P(Boards, Uploads, testing::Values(0x0001, 0x0401));

struct Case {
  const char* name;
  uint32_t format, width, height, flags;
};
// Sizes are uneven on purpose, so rows and tiles end partly filled. The blocks are 4 x 4 pixels,
// so 61 x 35 takes 16 x 9 of them, the last ones only partly used.
constexpr Case kCases[] = {
    {"32 bits", Format::A8R8G8B8, 75, 37, kSurfaceLocal},
    {"16 bits", Format::R5G6B5, 133, 70, kSurfaceLocal},
    {"8 bits", Format::L8, 77, 35, kSurfaceLocal},
    {"linear", Format::A8R8G8B8, 40, 9, kSurfaceLocal | kSurfaceInRows},
    {"small blocks", Format::DXT1, 128, 50, kSurfaceLocal},
    {"large blocks", Format::DXT5, 61, 35, kSurfaceLocal},
    {"32 bits, tiles", Format::A8R8G8B8, 75, 37, kSurfaceNonLocal},
    {"16 bits, tiles", Format::R5G6B5, 133, 70, kSurfaceNonLocal},
    {"8 bits, tiles", Format::L8, 77, 35, kSurfaceNonLocal},
    {"small blocks, tiles", Format::DXT1, 128, 50, kSurfaceNonLocal},
    {"large blocks, tiles", Format::DXT5, 61, 35, kSurfaceNonLocal},
    {"process", Format::R5G6B5, 33, 20, kSurfaceSystem},
};

}  // namespace

// Rectangles of all sizes at any place, also partly or wholly outside of the surface, in both directions. The driver's
// own memory is as good as that of a process, which is slow to read: an upload fetches each byte that it needs once.
TEST_P(Uploads, MoveEveryRectangle) {
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.name);
    auto surface = board.Create(test.format, test.width, test.height, test.flags);
    ASSERT_TRUE(surface);
    // From here on the test counts in elements, a pixel or a whole block, and turns to pixels only
    // for the request.
    const Elements elements(*surface);
    const int32_t side = elements.side, columns = elements.columns, rows = elements.rows;
    const uint32_t element = elements.bytes, pitch = elements.Pitch();

    std::mt19937 random(test.width + Given("SEED"));
    const auto fill = [&](std::vector<uint8_t>& bytes) {
      for (uint8_t& byte : bytes) byte = random() >> 8;
    };
    // The first two say what the surface and the client's image should hold. The driver's own
    // memory and the process's are the two places that the transfers really use.
    std::vector<uint8_t> inSurface(columns * rows * element), atClient(inSurface.size()), ours(inSurface.size());
    ClientImage theirs(inSurface.size());
    fill(inSurface);
    std::memcpy(theirs.data, inSurface.data(), theirs.bytes);
    ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(theirs.data, pitch)));

    // Four steps make a round: up from the driver's memory, up from the process's, then down to
    // each of them.
    for (uint32_t step = 0; step < 60; ++step) {
      uint8_t* data = step % 2 ? theirs.data : ours.data();
      // Fresh bytes in each step: an upload brings something new, and a download must leave all
      // bytes outside its rectangle alone.
      fill(atClient);
      std::memcpy(data, atClient.data(), atClient.size());

      SurfaceUploadRequest request = WholeUpload(data, pitch, step / 2 % 2);
      // Without the flags of a whole upload, the rectangle and the destination below count.
      request.flags = 0;
      const int32_t x = random() % columns, y = random() % rows;  // in the client's image, which has all of it
      // Both may be 0, so empty rectangles are tried as well.
      const int32_t width = random() % (columns - x + 1), height = random() % (rows - y + 1);
      // From 4 elements before the surface to 3 past its end. The cast comes before the
      // subtraction, which would otherwise wrap around in unsigned numbers.
      const int32_t surfaceX = static_cast<int32_t>(random() % (columns + 8)) - 4;
      const int32_t surfaceY = static_cast<int32_t>(random() % (rows + 8)) - 4;
      // A download reads from the surface and an upload from the client, so source and destination
      // change places. With blocks, element 3 begins at pixel 12.
      const int32_t left = request.download ? surfaceX : x, top = request.download ? surfaceY : y;
      request.source = {left * side, top * side, (left + width) * side, (top + height) * side};
      request.destination = {(request.download ? x : surfaceX) * side, (request.download ? y : surfaceY) * side};
      const uint64_t before = host::BytesReadFromUser();
      ASSERT_TRUE(SurfaceUpload(surface.get(), request));
      const uint64_t read = host::BytesReadFromUser() - before;

      uint32_t copied = 0;
      // With a width of 0 the loop doesn't run, so there is no division by zero. What lies outside
      // of the surface is skipped one element at a time, as the driver's clipping should do.
      for (int32_t i = 0; i < width * height; ++i) {
        const int32_t atX = surfaceX + i % width, atY = surfaceY + i / width;
        if (atX < 0 || atY < 0 || atX >= columns || atY >= rows) continue;
        uint8_t* there = &inSurface[(atY * columns + atX) * element];
        uint8_t* here = &atClient[((y + i / width) * columns + x + i % width) * element];
        std::memcpy(request.download ? here : there, request.download ? there : here, element);
        copied += element;
      }
      const bool isFetched = data == theirs.data && !request.download && test.flags != kSurfaceSystem;
      // Reads are counted only for uploads from the process to video memory; in the other cases
      // the line compares a number with itself. An exact match means that clipped parts aren't
      // fetched and nothing is fetched twice.
      ASSERT_EQ(isFetched ? read : copied, copied) << step;
      ASSERT_EQ(std::memcmp(data, atClient.data(), atClient.size()), 0) << step;
    }

    // Reads the whole surface back, which shows what the uploads may have written outside their
    // rectangles.
    ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(theirs.data, pitch, 1)));
    EXPECT_EQ(std::memcmp(theirs.data, inSurface.data(), theirs.bytes), 0);
    // The comparison with the board's own view is left to surfaces of single pixels that the board
    // can reach.
    if (side == 4 || test.flags == kSurfaceSystem) continue;
    const auto pixels = board.Pixels(*surface);
    for (uint32_t i = 0; i < pixels.size(); ++i)
      ASSERT_EQ(std::memcmp(&pixels[i], &inSurface[i * element], element), 0) << i;
  }
}

// The engine finds the blocks of non-local memory in tiles of 8 x 4.
TEST_P(Uploads, LayBlocksInTiles) {
  auto surface = board.Create(Format::DXT1, 64, 32, kSurfaceNonLocal);
  ASSERT_TRUE(surface);
  std::vector<uint64_t> blocks(16 * 8);
  for (uint32_t i = 0; i < blocks.size(); ++i) blocks[i] = i;
  // The pitch is that of one row of pixels. A row of 16 blocks has 128 bytes and covers four of
  // them, hence 32.
  ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(blocks.data(), 32)));
  const auto* memory = reinterpret_cast<const uint64_t*>(surface->block->cpuAddress);
  for (uint32_t i = 0; i < blocks.size(); ++i) {
    const uint32_t x = i % 16, y = i / 16;
    // Two tiles lie side by side, with 32 blocks each. Block 93 is at 13, 5: tile 1 * 2 + 1 = 3,
    // and 1 * 8 + 5 within it, so it is found at 96 + 13 = 109.
    EXPECT_EQ(memory[(y / 4 * 2 + x / 8) * 32 + y % 4 * 8 + x % 8], i);
  }
}

TEST_P(Uploads, WidenAndNarrowColours) {
  struct Case { uint32_t format, clientFormat, stored; };
  constexpr uint32_t kPixel = 0x80336699;
  // Converted, 0x33, 0x66 and 0x99 become 0x0CD, 0x19A and 0x264 in ten bits, and alpha 0x80
  // becomes 2. Shifted back they give the old values, so the download returns the same pixel.
  // Where the client has the surface's own format, the word passes unchanged.
  for (const Case& test : {Case{Format::A2R10G10B10, Format::A8R8G8B8, 0x8CD66A64},
                           Case{Format::A2R10G10B10, Format::A2R10G10B10, kPixel},
                           Case{Format::A2R10G10B10Second, Format::A8R8G8B8, 0x8CD66A64},
                           Case{Format::A2R10G10B10Second, Format::A2R10G10B10Second, kPixel}}) {
    for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal}) {
      auto surface = board.Create(test.format, 200, 3, placement);
      ASSERT_TRUE(surface);
      std::vector<uint32_t> pixels(200 * 3, kPixel);
      SurfaceUploadRequest request = WholeUpload(pixels.data(), 800);
      request.clientFormat = test.clientFormat;
      ASSERT_TRUE(SurfaceUpload(surface.get(), request));
      EXPECT_EQ(board.Pixels(*surface), std::vector<uint32_t>(pixels.size(), test.stored));
      // Cleared first, so that the pixels found afterwards can only come from the surface.
      pixels.assign(pixels.size(), 0);
      request.download = 1;
      ASSERT_TRUE(SurfaceUpload(surface.get(), request));
      EXPECT_EQ(pixels, std::vector<uint32_t>(pixels.size(), kPixel));
    }
  }
}

TEST_P(Uploads, EndPackedRowsWithAWholePair) {
  // Two pixels share their colours, so a row of 5 is stored as 6.
  auto surface = board.Create(Format::YUY2, 5, 2);
  ASSERT_TRUE(surface);
  uint16_t pixels[2][6] = {{1, 2, 3, 4, 5, 6}, {7, 8, 9, 10, 11, 12}};
  ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(pixels, 12)));
  EXPECT_EQ(board.Pixels(*surface, 6, 2), (std::vector<uint32_t>{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));
  // A part that begins amid a pair ends with a whole one, too.
  uint16_t others[2][6] = {{21, 22, 23, 24, 25, 26}, {27, 28, 29, 30, 31, 32}};
  SurfaceUploadRequest part = WholeUpload(others, 12);
  part.flags = 0;
  // Columns 1 and 2 are asked for. The part ends amid the second pair, so column 3 comes along and
  // 24 arrives as well.
  part.source = {1, 0, 3, 1};
  part.destination = {1, 0};
  ASSERT_TRUE(SurfaceUpload(surface.get(), part));
  EXPECT_EQ(board.Pixels(*surface, 6, 2), (std::vector<uint32_t>{1, 22, 23, 24, 5, 6, 7, 8, 9, 10, 11, 12}));
  // Rows without room for it have only half of the last pair.
  ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(pixels, 10)));
  EXPECT_EQ(board.Pixels(*surface, 6, 2), (std::vector<uint32_t>{1, 2, 3, 4, 5, 6, 6, 7, 8, 9, 10, 12}));
}

TEST_P(Uploads, TurnBordersToTheEnd) {
  constexpr uint32_t kWidth = 8, kHeight = 6;
  for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal}) {
    auto surface = board.Create(Format::A8R8G8B8, kWidth, kHeight, placement | kSurfaceBordered);
    ASSERT_TRUE(surface);
    std::vector<uint32_t> image(kWidth * kHeight), turned(image.size());
    for (uint32_t i = 0; i < image.size(); ++i) {
      image[i] = 100 + i;
      // Each pixel moves one to the left and one up, and the first column and row come round to
      // the end. Pixel 9, at 1, 1, goes to the corner, and pixel 0 to the last place, 47.
      turned[(i / kWidth + kHeight - 1) % kHeight * kWidth + (i + kWidth - 1) % kWidth] = 100 + i;
    }
    SurfaceUploadRequest request = WholeUpload(image.data(), kWidth * 4);
    request.flags |= SurfaceUploadRequest::Bordered;
    ASSERT_TRUE(SurfaceUpload(surface.get(), request));
    EXPECT_EQ(board.Pixels(*surface, kWidth, kHeight), turned);

    auto back = image;
    request.clientAddress = reinterpret_cast<uint8_t*>(back.data());
    request.download = 1;
    ASSERT_TRUE(SurfaceUpload(surface.get(), request));
    EXPECT_EQ(back, image);

    // Parts, also where the border meets the rest.
    uint32_t value = 1000;
    // One part without any border, one with a piece of the top row, one whole row with the left
    // border, and one column from the border to the bottom.
    for (const RECTL& part : {RECTL{1, 2, 5, 5}, {2, 0, 7, 3}, {0, 1, 8, 2}, {4, 0, 5, 6}}) {
      // The values go on from part to part, so a pixel left over from an earlier one can't pass
      // for a new one.
      for (uint32_t& pixel : image) pixel = value++;
      request = WholeUpload(image.data(), kWidth * 4);
      request.flags = SurfaceUploadRequest::Bordered;
      request.source = part;
      // The destination counts the border too, like the client's image. The surface's turned order
      // doesn't show in the request.
      request.destination = {part.left, part.top};
      ASSERT_TRUE(SurfaceUpload(surface.get(), request));
      for (uint32_t y = part.top; y < uint32_t(part.bottom); ++y)
        for (uint32_t x = part.left; x < uint32_t(part.right); ++x)
          turned[(y + kHeight - 1) % kHeight * kWidth + (x + kWidth - 1) % kWidth] = image[y * kWidth + x];
      EXPECT_EQ(board.Pixels(*surface, kWidth, kHeight), turned);
    }

    // The corner alone.
    request = WholeUpload(image.data(), kWidth * 4);
    request.flags = SurfaceUploadRequest::Bordered;
    request.source = {0, 0, 1, 1};
    // The corner of the border is the very last pixel of the surface.
    image[0] = turned.back() = 7;
    ASSERT_TRUE(SurfaceUpload(surface.get(), request));
    EXPECT_EQ(board.Pixels(*surface, kWidth, kHeight), turned);
  }
}

// A process may free its memory at any time, or name what isn't its own.
TEST_P(Uploads, RefuseMemoryThatEnds) {
  for (uint32_t format : {Format::A8R8G8B8, Format::A2R10G10B10Second}) {
    auto surface = board.Create(format, 32, 8);
    ASSERT_TRUE(surface);
    // The image has exactly the 8 rows of the surface, so that any shift leads out of it.
    ClientImage client(32 * 4 * 8);
    SurfaceUploadRequest request = WholeUpload(client.data, 32 * 4);
    std::memset(client.data, 0, client.bytes);
    ASSERT_TRUE(SurfaceUpload(surface.get(), request));
    std::memset(client.data, 0xFF, client.bytes);
    request.clientAddress += 32 * 4 * 3;  // the last three rows lie behind it
    EXPECT_FALSE(SurfaceUpload(surface.get(), request));
    // The failure comes amid the copy, while the surface is in use. Its lock has to be given back
    // on this way too.
    EXPECT_EQ(surface->view->lockCount, 0u);
    const auto pixels = board.Pixels(*surface);
    // The five rows before the end have arrived, with no zero left in them, and the last three are
    // still as they were.
    EXPECT_EQ(std::count(pixels.begin(), pixels.begin() + 32 * 5, 0u), 0);
    EXPECT_EQ(std::count(pixels.begin() + 32 * 5, pixels.end(), 0u), 32 * 3);

    request.download = 1;
    EXPECT_FALSE(SurfaceUpload(surface.get(), request));
    // Out of the part of the address space that processes have.
    request.clientPitch = 0x60000000;
    EXPECT_FALSE(SurfaceUpload(surface.get(), request));
    request.clientAddress = nullptr;
    EXPECT_FALSE(SurfaceUpload(surface.get(), request));
    EXPECT_EQ(surface->view->lockCount, 0u);
  }
}

TEST_P(Uploads, MarkOnlyWhatWasWritten) {
  auto surface = board.Create(Format::A8R8G8B8, 4, 4);
  ASSERT_TRUE(surface);
  uint32_t pixels[16] = {};
  for (uint32_t download : {1, 0}) {
    // Both marks are cleared in each round. A download has to leave them so, while an upload sets
    // both.
    surface->status = surface->viewFlags = 0;
    ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(pixels, 16, download)));
    EXPECT_EQ((surface->status & kSurfaceDirty) != 0, !download);
    EXPECT_EQ((surface->viewFlags & kImageStale) != 0, !download);
  }
}

TEST_P(Uploads, LetTheEngineFetchRows) {
  for (uint32_t format : {Format::A8R8G8B8, Format::R5G6B5}) {
    auto surface = board.Create(format, 64, 16);
    ASSERT_TRUE(surface);
    std::vector<uint32_t> expected(64 * 16);
    std::vector<uint32_t> zeros(expected);
    ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(zeros.data(), 64 * surface->bytesPerPixel)));
    // Room for 20 x 5 pixels of 4 bytes. With 2 bytes per pixel only the first half is used.
    std::vector<uint32_t> rows(20 * 5);
    for (uint32_t i = 0; i < rows.size(); ++i) {
      // Pixel 0 lands at 30, 4, which is index 4 * 64 + 30 = 286. The values stay below 65536 and
      // so fit both formats.
      expected[(i / 20 + 4) * 64 + 30 + i % 20] = 1000 + i;
      const uint32_t pixel = 1000 + i;
      // The rows follow each other without gaps, as the request below names no pitch. The low
      // bytes of the value come first in memory.
      std::memcpy(reinterpret_cast<uint8_t*>(rows.data()) + i * surface->bytesPerPixel, &pixel, surface->bytesPerPixel);
    }
    SurfaceEngineCopyRequest request;
    request.address = reinterpret_cast<uint32_t>(rows.data());
    request.destination = {30, 4};
    request.size = {20, 5};
    // Taken before the engine's copy and held until the end of the round.
    CHwAccessGuard access(board.pdev->adapter);
    ASSERT_TRUE(SurfaceEngineCopy(surface.get(), request));
    // The call returns before the engine is done, so the rows must stay in place until then.
    // Reading the pixels lets it finish, and only after that is the surface free.
    EXPECT_TRUE(GpuResourceBusy(surface.get()));
    EXPECT_EQ(board.Pixels(*surface), expected);
    EXPECT_FALSE(GpuResourceBusy(surface.get()));
    // Column 64 is the first one outside, so the copy is refused.
    request.destination.x = 64;
    EXPECT_FALSE(SurfaceEngineCopy(surface.get(), request));
  }
}
