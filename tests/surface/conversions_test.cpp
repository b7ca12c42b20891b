// Surfaces that the processor sees in another layout or format than the engine.
#include <array>
#include <cmath>

#include "driver/surface/converter.h"
#include "driver/surface/cube_borders.h"
#include "tests/session/surfaces.h"

namespace {

// The factor is odd, so no two positions below 65536 share a full 32-bit pixel. Masked to fewer
// bits, values do repeat.
uint32_t PixelAt(uint32_t x, uint32_t y) { return (y << 16 | x) * 2654435761u; }

// The pattern is moved sideways by first, so that two surfaces of one size can be filled with
// different pixels and told apart.
void Fill(SurfaceSession& board, const CSurface& surface, uint32_t width, uint32_t height, uint32_t mask,
          uint32_t first = 0) {
  std::vector<uint32_t> pixels;
  for (uint32_t y = 0; y < height; ++y)
    for (uint32_t x = 0; x < width; ++x) pixels.push_back(PixelAt(x + first, y) & mask);
  board.session.board.WritePixels(SurfaceSession::Words(surface), 0, 0, width, pixels);
}

TEST(ConvertedLayouts, ShowRowsWithoutGapsAndComeBack) {
  for (uint32_t chipWord : {0x0009, 0x0401}) {
    SurfaceSession board(host::PlainProfile(1, chipWord));
    for (const auto& [format, width, height] : {std::array<uint32_t, 3>{Format::YUY2, 720, 480},
                                                {Format::A8R8G8B8, 101, 67},
                                                {Format::L8, 1024, 32},
                                                {Format::R5G6B5, 256, 100}}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << std::dec << ": " << width << " x " << height);
      auto surface = board.Create(format, width, height, kSurfaceLocal | kSurfaceConverter);
      auto neighbour = board.Create(format, width, height);
      ASSERT_TRUE(surface && surface->converter && neighbour);
      // A shift by 32 would be undefined, so four-byte pixels get their mask outright; two bytes
      // give (1 << 16) - 1 = 0xFFFF.
      const uint32_t bytes = surface->bytesPerPixel, mask = bytes == 4 ? ~0u : (1u << 8 * bytes) - 1;
      Fill(board, *surface, width, height, mask);
      Fill(board, *neighbour, width, height, mask, 7);
      const std::vector<uint32_t> before = board.Pixels(*surface), other = board.Pixels(*neighbour);

      uint8_t* pixels = SurfaceLock(surface.get(), kLockReadWrite, nullptr);
      ASSERT_TRUE(pixels);
      // Rows follow each other without padding, 101 pixels of four bytes taking 404 bytes, and the
      // loop below depends on it when it finds pixel i at i * bytes.
      ASSERT_EQ(SurfaceGetPitch(surface.get()), width * bytes);
      // A second lock sees the same, and the window next to it shows another surface.
      EXPECT_EQ(SurfaceLock(surface.get(), kLockRead, nullptr), pixels);
      // This undoes the second lock alone. The first one still holds, so pixels has to stay
      // readable while the neighbour is locked as well.
      SurfaceUnlock(surface.get());
      EXPECT_TRUE(SurfaceLock(neighbour.get(), kLockReadWrite, nullptr));
      for (uint32_t i = 0; i < width * height; ++i) {
        uint32_t pixel = 0;
        memcpy(&pixel, pixels + i * bytes, bytes);
        ASSERT_EQ(pixel, before[i]) << i % width << ", " << i / width;
      }
      // Just the last row is changed, through the pointer of the first lock. The final unlock has
      // to bring it back to the surface without disturbing the rows above.
      memset(pixels + (height - 1) * width * bytes, 0x55, width * bytes);
      SurfaceUnlock(neighbour.get());
      SurfaceUnlock(surface.get());
      std::vector<uint32_t> after = before;
      std::fill(after.end() - width, after.end(), 0x55555555 & mask);
      EXPECT_EQ(board.Pixels(*surface), after);
      // Others find the pixels where they are otherwise.
      std::vector<uint8_t> image(width * height * bytes);
      for (uint32_t i = 0; i < width * height; ++i) {
        // The row is fixed at 7 and i runs on over the whole image, so the upload doesn't repeat
        // what Fill wrote.
        after[i] = PixelAt(i, 7) & mask;
        memcpy(&image[i * bytes], &after[i], bytes);
      }
      ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(image.data(), width * bytes)));
      EXPECT_EQ(board.Pixels(*surface), after);
      EXPECT_EQ(board.Pixels(*neighbour), other);
    }
  }
}

TEST(ConvertedFormats, Widen) {
  SurfaceSession board(host::PlainProfile());
  struct Case { uint32_t format, pixel, expected; };
  // Each case is one pixel and the 32-bit pixel it becomes. Short channels are stretched to the
  // full range: 0x8F03 has the nibbles 8, F, 0 and 3 and gives 88, FF, 00 and 33. Signed ones keep
  // their sign: 0x560F holds 21, -16 and 15 in six, five and five bits, which give 2A, 80 and 7F.
  for (const Case& test : {Case{Format::A4R4G4B4, 0x8F03, 0x88FF0033}, {Format::R5G6B5, 0xF81F, 0xFFFF00FF},
                           {Format::X1R5G5B5, 0x7FFF, 0xFFFFFFFF}, {Format::A1R5G5B5, 0x8000, 0xFF000000},
                           {Format::A8, 0x7B, 0x7B000000}, {Format::L8, 0x7B, 0xFF7B7B7B},
                           {Format::A8L8, 0x407B, 0x407B7B7B}, {Format::V8U8, 0x7F80, 0x7F7F7F80},
                           {Format::A8R8G8B8, 0x12345678, 0x12345678}, {Format::L6V5U5, 0x560F, 0x7F2A807F},
                           {Format::X8L8V8U8, 0x338001, 0x7F198001}, {Format::Q8W8V8U8, 0x12345678, 0x12345678},
                           {Format::V16U16, 0x80007FFF, 0x7F7F807F}, {Format::A2W10V10U10, 0xC00801FF, 0x7F00807F},
                           {Format::A2B10G10R10, 0xE00003FF, 0xFFFF007F}, {Format::X4R4G4B4, 0x0F03, 0xFFFF0033},
                           {Format::X8R8G8B8, 0x345678, 0xFF345678},
                           {Format::YUY2, 0x8010, 0xFF000000}, {Format::UYVY, 0xEB80, 0xFFFEFEFE}}) {
    const bool isFilm = test.format == Format::YUY2 || test.format == Format::UYVY;
    // The two YUV formats are tried without a border, the others both with and without one.
    for (const uint32_t border : isFilm ? std::vector<uint32_t>{0} : std::vector<uint32_t>{0, kSurfaceBordered}) {
      auto surface = board.Create(test.format, 40, 30, kSurfaceLocal | border);
      auto companion = board.Create(Format::A8R8G8B8, 40, 30, kSurfaceLocal | border);
      ASSERT_TRUE(surface && companion) << test.format;
      // The image is uniform, 40 * 30 = 1200 equal pixels, so the test depends on what a pixel
      // becomes and not on where it lies. The size is passed to Pixels below because a bordered
      // surface gives its width without the border.
      board.session.board.WritePixels(SurfaceSession::Words(*surface), 0, 0, 40,
                                      std::vector<uint32_t>(1200, test.pixel));
      SurfaceConvertToCompanion({companion.get(), surface.get(), 1});
      EXPECT_EQ(board.Pixels(*companion, 40, 30), std::vector<uint32_t>(1200, test.expected))
          << test.format << ", border " << border;
    }
  }
}

// ---- Cubes ----------------------------------------------------------------------------------------------------------

using Direction = std::array<double, 3>;

// Through a point of a face, from -1 to 1 across and down.
Direction Through(uint32_t face, double u, double v) {
  // The component of the face's own axis is 1 or -1 and the other two come from u and v. Values a
  // little beyond 1 are allowed: the direction then passes the edge, and TexelIn finds it on the
  // neighbouring face.
  switch (face) {
    case 0: return {1, -v, -u};
    case 1: return {-1, -v, u};
    case 2: return {u, 1, v};
    case 3: return {u, -1, -v};
    case 4: return {u, -v, 1};
    default: return {-u, -v, -1};
  }
}

uint32_t TexelIn(const Direction& d, uint32_t edge) {
  const double x = std::abs(d[0]), y = std::abs(d[1]), z = std::abs(d[2]);
  // The longest component chooses the axis and its sign the face: (-1, 0.2, 0.3) gives face 1. On
  // a tie the later axis wins, so (1, 1, 0.5) gives face 2.
  const uint32_t face = x > y && x > z ? (d[0] < 0) : y > z ? 2 + (d[1] < 0) : 4 + (d[2] < 0);
  const double longest = std::max({x, y, z});
  for (uint32_t row = 0; row < edge; ++row)
    for (uint32_t column = 0; column < edge; ++column) {
      const Direction at = Through(face, (2 * column + 1.0) / edge - 1, (2 * row + 1.0) / edge - 1);
      bool isHere = true;
      // Dividing by the longest component puts the direction on the plane of the face. Texel
      // centres are 2 / edge apart there, so a texel holds the points up to 1 / edge from its
      // centre; the extra hundredth is for rounding. On a boundary between texels the first in row
      // order is taken.
      for (uint32_t i = 0; i < 3; ++i) isHere &= std::abs(at[i] - d[i] / longest) <= 1.01 / edge;
      if (isHere) return face << 16 | row << 8 | column;
    }
  return ~0u;
}

TEST(CubeBorders, AreTheNeighboursTexelsThatTouchThem) {
  struct Cube { uint32_t chipWord, size, levels; };
  for (const Cube& cube : {Cube{0x0001, 75, 1}, {0x0401, 18, 3}}) {
    SurfaceSession board(host::PlainProfile(1, cube.chipWord));
    CSurfaceRequest request = board.Request(Format::A8R8G8B8, cube.size, cube.size, kSurfaceLocal | kSurfaceCube);
    request.column = kColumnTexture;
    request.levels = cube.levels;
    const std::unique_ptr<CMipCubeTexture> texture(SurfaceCreateTexture(board.pdev, &request));
    ASSERT_TRUE(texture);
    CSurface* top = CubeCompanionCreate(texture.get());
    ASSERT_TRUE(top);
    EXPECT_EQ(top->width, cube.size);
    CMipCubeTexture* companion = top->container;
    const auto texel = [](uint32_t level, uint32_t face, uint32_t row, uint32_t column) {
      return level << 24 | face << 16 | row << 8 | column;
    };
    for (uint32_t level = 0; level < cube.levels; ++level)
      for (uint32_t face = 0; face < 6; ++face) {
        CSurface* surface = GetChainSurface(companion, level, face);
        EXPECT_TRUE(GetChainSurface(texture.get(), level, face)->borderedPair.set && surface->borderedPair.set);
        const uint32_t side = surface->width + 2;
        std::vector<uint32_t> pixels;
        // Each texel carries its own level, face, row and column, so a wrong one tells where it
        // came from. The two border rows and columns are numbered as well, and the update has to
        // replace them.
        for (uint32_t i = 0; i < side * side; ++i) pixels.push_back(texel(level, face, i / side, i % side));
        // The image starts at tail.x and tail.y within the surface's memory, so writing and
        // reading both have to add that place.
        const MipTail& at = surface->tail;
        board.session.board.WritePixels(SurfaceSession::Words(*surface), at.x, at.y, side, pixels);
      }
    ASSERT_TRUE(CubeBordersUpdate(companion));
    for (uint32_t level = 0; level < cube.levels; ++level)
      for (uint32_t face = 0; face < 6; ++face) {
        SCOPED_TRACE(testing::Message() << cube.size << ", level " << level << ", face " << face);
        const CSurface& surface = *GetChainSurface(companion, level, face);
        const uint32_t edge = surface.width, side = edge + 2;
        const std::vector<uint32_t> found = board.session.board.ReadPixels(
            SurfaceSession::Words(surface), surface.tail.x, surface.tail.y, side, side);
        const auto touching = [&](double u, double v) { return level << 24 | TexelIn(Through(face, u, v), edge); };
        for (uint32_t i = 0; i < edge; ++i) {
          // Texels are 2 / edge wide, so 0.1 / edge past the edge is a twentieth of a texel: far
          // enough to leave the face, too little to miss the texel that touches it.
          const double along = (2 * i + 1.0) / edge - 1, behind = 1 + 0.1 / edge;
          EXPECT_EQ(found[i * side + edge], touching(behind, along)) << "right of " << i;
          // The border lies behind the image on both axes. Column edge continues the image to the
          // right, and column edge + 1 holds what would be column -1; rows work likewise.
          EXPECT_EQ(found[i * side + edge + 1], touching(-behind, along)) << "left of " << i;
          EXPECT_EQ(found[edge * side + i], touching(along, behind)) << "below " << i;
          EXPECT_EQ(found[(edge + 1) * side + i], touching(along, -behind)) << "above " << i;
          for (uint32_t k = 0; k < edge; ++k) ASSERT_EQ(found[i * side + k], texel(level, face, i, k));
        }
        // Corners are means of three faces.
        for (const auto& [x, y] : {std::pair{0, 0}, {1, 0}, {0, 1}, {1, 1}}) {
          // The value of in is the centre of the outermost texel. Keeping one component at full
          // length and drawing the other two in to it leads, axis by axis, to the corner texel of
          // each of the three faces that meet here.
          const double u = x ? 1 : -1, v = y ? 1 : -1, in = 1 - 1.0 / edge;
          const Direction corner = Through(face, u, v);
          uint32_t sum = 0;
          for (uint32_t axis = 0; axis < 3; ++axis) {
            Direction d = corner;
            for (uint32_t i = 0; i < 3; ++i) d[i] *= i == axis ? 1 : in;
            // Bits 8 to 15 are the row number, the one channel whose mean is checked. The
            // tolerance of 2 leaves room for rounding.
            sum += TexelIn(d, edge) >> 8 & 0xFF;
          }
          EXPECT_NEAR(found[(y ? edge : edge + 1) * side + (x ? edge : edge + 1)] >> 8 & 0xFF, sum / 3.0, 2);
        }
      }
  }
}

}  // namespace
