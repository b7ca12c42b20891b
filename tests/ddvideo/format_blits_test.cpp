// Blits turn every announced format into the colours of a picture.
#include <algorithm>
#include <array>
#include <cstring>
#include <random>

#include "driver/ddvideo/dd_callbacks.h"
#include "host/engine/direct_draw.h"
#include "host/engine/direct_draw_device.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

// Red, green, blue and alpha, up to 255.
using Texel = std::array<double, 4>;

// The first letter lands in the lowest byte. The parameter's type takes just literals of four
// letters, as the fifth place is the closing zero.
constexpr DWORD Code(const char (&name)[5]) { return name[0] | name[1] << 8 | name[2] << 16 | DWORD(name[3]) << 24; }

// The last letter is masked off, so all codes that differ from DXT1 in their digit alone match as
// well.
bool IsCompressed(const DDPIXELFORMAT& format) {
  return format.dwFlags & DDPF_FOURCC && (format.dwFourCC & 0xFFFFFF) == (Code("DXT1") & 0xFFFFFF);
}

// Dividing by the mask itself saves the shift: 16 of a five-bit part is 16 / 31 * 255, about
// 131.6. An absent part gets the value given, which keeps the division away from zero.
double Part(uint32_t pixel, uint32_t mask, double without) {
  return mask ? (pixel & mask) / double(mask) * 255 : without;
}

Texel TexelOf(uint32_t pixel, const DDPIXELFORMAT& format) {
  const double alpha = Part(pixel, format.dwRGBAlphaBitMask, 255);
  return {Part(pixel, format.dwRBitMask, 0), Part(pixel, format.dwGBitMask, 0), Part(pixel, format.dwBBitMask, 0),
          alpha};
}

// From blocks of 4 x 4: the first kind has two or three steps between its colours, the others have alpha in front, as
// it is or in steps.
Texel TexelOf(const uint8_t* block, DWORD code, uint32_t x, uint32_t y) {
  // A DXT1 block is 8 bytes of colours. The others are 16 bytes, with the colours in the second
  // half.
  const uint8_t* colours = block + (code == Code("DXT1") ? 0 : 8);
  const uint32_t first = colours[0] | colours[1] << 8, second = colours[2] | colours[3] << 8;
  const DDPIXELFORMAT kEnds = host::RgbFormat(16, 0xF800, 0x7E0, 0x1F);
  const Texel a = TexelOf(first, kEnds), b = TexelOf(second, kEnds);
  // The order of the two end colours selects the kind, but just for DXT1. In the other codes it
  // has no meaning, and there are four steps either way.
  const bool isShort = code == Code("DXT1") && first <= second;
  // Thirds of the way from the first colour to the second, by index. Index 2 is one third; in the
  // short kind it is 1.5 thirds, the middle.
  const double steps[2][4] = {{0, 3, 1, 2}, {0, 3, 1.5, 0}};
  // Each row of the block is one byte, with two bits per texel and the leftmost texel lowest.
  const uint32_t step = colours[4 + y] >> 2 * x & 3;
  // The fourth index of the short kind is transparent black, so alpha is 0 here as well.
  if (isShort && step == 3) return {};
  Texel texel;
  for (int i = 0; i < 4; ++i) texel[i] = a[i] + (b[i] - a[i]) * steps[isShort][step] / 3;

  const uint32_t at = 4 * y + x;
  if (code == Code("DXT2") || code == Code("DXT3")) {
    // Four bits per texel, two texels in a byte, the left one in the low half. Times 17 spreads
    // them evenly, as 15 * 17 = 255.
    texel[3] = (block[at / 2] >> (at & 1 ? 4 : 0) & 15) * 17;
  } else if (code != Code("DXT1")) {
    uint32_t index = 0;
    // The bits are gathered one by one, because an index may straddle two bytes: that of texel 2
    // is bits 6 to 8, so it ends in the byte after.
    for (uint32_t bit = 0; bit < 3; ++bit) index |= (block[2 + (3 * at + bit) / 8] >> (3 * at + bit) % 8 & 1) << bit;
    const double from = block[0], to = block[1];
    const double larger[] = {from,
                             to,
                             (6 * from + to) / 7,
                             (5 * from + 2 * to) / 7,
                             (4 * from + 3 * to) / 7,
                             (3 * from + 4 * to) / 7,
                             (2 * from + 5 * to) / 7,
                             (from + 6 * to) / 7};
    const double smaller[] = {
        from, to, (4 * from + to) / 5, (3 * from + 2 * to) / 5, (2 * from + 3 * to) / 5, (from + 4 * to) / 5, 0, 255};
    // Here the order of the two alpha ends selects the table: six steps between them, or four
    // steps and the constants 0 and 255.
    texel[3] = (block[0] > block[1] ? larger : smaller)[index];
  }
  return texel;
}

// A surface together with what a plain decoder makes of its bits, row by row without padding.
struct Image {
  std::shared_ptr<host::DrawSurface> surface;
  std::vector<Texel> texels;
};

// With noise in it.
bool Fill(Image& image, std::mt19937& random) {
  const auto [width, height] = image.surface->Size();
  const DDPIXELFORMAT& format = image.surface->Format();
  image.texels.resize(width * height);
  if (!IsCompressed(format)) {
    std::vector<uint32_t> pixels(width * height);
    for (size_t i = 0; i < pixels.size(); ++i) {
      // Noise fills just the bits a pixel has. 32 bits are a case of their own, since shifting a
      // 32-bit one by 32 is undefined.
      pixels[i] = random() & (format.dwRGBBitCount == 32 ? ~0u : (1u << format.dwRGBBitCount) - 1);
      image.texels[i] = TexelOf(pixels[i], format);
    }
    return image.surface->Write(pixels);
  }
  host::DrawSurface::Pixels pixels;
  if (image.surface->Lock(pixels) != DD_OK) return false;
  const LONG bytes = format.dwFourCC == Code("DXT1") ? 8 : 16;
  // Sizes are rounded up to whole blocks: 33 x 18 has 9 x 5 of them. The pitch is the distance of
  // two rows of blocks.
  for (LONG row = 0; row < (height + 3) / 4; ++row)
    for (LONG i = 0; i < (width + 3) / 4 * bytes; ++i) pixels.data[row * pixels.pitch + i] = random();
  for (LONG y = 0; y < height; ++y)
    for (LONG x = 0; x < width; ++x)
      image.texels[y * width + x] =
          TexelOf(pixels.data + y / 4 * pixels.pitch + x / 4 * bytes, format.dwFourCC, x % 4, y % 4);
  return image.surface->Unlock() == DD_OK;
}

// The board counts in 1/1024, and cuts what the target has no bits for. Pixels without alpha may turn into any.
void ExpectLike(const std::vector<uint32_t>& drawn, const DDPIXELFORMAT& format, const std::vector<Texel>& expected,
                LONG width, bool hasAlpha) {
  ASSERT_EQ(drawn.size(), expected.size());
  for (size_t i = 0; i < drawn.size(); ++i) {
    const Texel texel = TexelOf(drawn[i], format);
    const uint32_t masks[] = {format.dwRBitMask, format.dwGBitMask, format.dwBBitMask,
                              hasAlpha ? format.dwRGBAlphaBitMask : 0};
    for (int part = 0; part < 4; ++part) {
      if (!masks[part]) continue;
      // One unit of the target's last place, in the scale up to 255: about 8.2 for five bits.
      // Cutting may lose nearly all of it, and the 0.5 leaves room for the board's own rounding.
      const double step = 255.0 / ((1u << __builtin_popcount(masks[part])) - 1);
      ASSERT_NEAR(texel[part], expected[i][part], step + 0.5)
          << "part " << part << " at " << i % width << ", " << i / width;
    }
  }
}

}  // namespace

TEST(FormatBlits, GiveTheColoursOfAPlainDecoder) {
  for (const uint32_t chip : {0x0001u, 0x0401u}) {
    host::BoardProfile profile = host::PlainProfile(1, chip);
    profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(640, 480, 32)));
    ASSERT_TRUE(session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
    {
      // This object and its surfaces live in an inner scope, so they are gone before the session
      // is unloaded.
      host::DirectDraw directDraw(*session.heads[0]);
      ASSERT_TRUE(directDraw.IsOpen());
      std::vector<DDPIXELFORMAT> formats;
      const auto* facts = session.heads[0]->DrawDevice()->HalInfo().lpD3DGlobalDriverData;
      for (DWORD i = 0; i < facts->dwNumTextureFormats; ++i) {
        const DDPIXELFORMAT& format = facts->lpTextureFormats[i].ddpfPixelFormat;
        // TexelOf can decode just these two kinds, so other announced formats are left out.
        if (IsCompressed(format) || format.dwFlags & DDPF_RGB) formats.push_back(format);
      }
      EXPECT_GE(std::count_if(formats.begin(), formats.end(), IsCompressed), 5);

      std::mt19937 random(5 + Given("SEED"));
      DD_DIRECTDRAW_GLOBAL device = {};
      device.dhpdev = HandleOf(session.Pdev());
      for (const DDPIXELFORMAT& format : formats)
        for (const DWORD place : {DDSCAPS_LOCALVIDMEM, DDSCAPS_NONLOCALVIDMEM})
          for (const SIZEL size : {SIZEL{1, 1}, {2, 3}, {33, 18}, {70, 40}}) {
            SCOPED_TRACE(testing::Message() << "chip " << std::hex << chip << ", code " << format.dwFourCC << ", masks "
                                            << format.dwRBitMask << " " << format.dwRGBAlphaBitMask << ", place "
                                            << place << std::dec << ", " << size.cx << " x " << size.cy);
            const DWORD width = size.cx, height = size.cy;
            // The noise is written into system memory and then copied to the texture, so uploads
            // of each format are tested on the way. The small and odd sizes have blocks that reach
            // over the edge.
            Image image = {
                directDraw.Create({.width = width, .height = height, .format = format, .caps = DDSCAPS_SYSTEMMEMORY}),
                {}};
            const auto texture = directDraw.Create(
                {.width = width, .height = height, .format = format, .caps = DDSCAPS_TEXTURE | place});
            ASSERT_TRUE(image.surface && texture);
            ASSERT_TRUE(Fill(image, random));
            const RECTL all = {0, 0, size.cx, size.cy};
            const uint32_t ownBlits = directDraw.OwnBlits();
            ASSERT_EQ(texture->Blt(all, *image.surface, all), DD_OK);
            // The count must not move: the driver has to copy the picture itself, without the
            // engine stepping in.
            EXPECT_EQ(directDraw.OwnBlits(), ownBlits);
            struct Target { DDPIXELFORMAT format; DWORD caps; };
            constexpr DDPIXELFORMAT kTrue = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000);
            constexpr DDPIXELFORMAT kHigh = host::RgbFormat(16, 0xF800, 0x7E0, 0x1F);
            for (const auto& [to, caps] : {Target{kTrue, DDSCAPS_OFFSCREENPLAIN | DDSCAPS_LOCALVIDMEM},
                                           {kHigh, DDSCAPS_OFFSCREENPLAIN | DDSCAPS_LOCALVIDMEM},
                                           {kHigh, DDSCAPS_TEXTURE | DDSCAPS_LOCALVIDMEM},
                                           {kTrue, DDSCAPS_TEXTURE | DDSCAPS_NONLOCALVIDMEM}}) {
              if (IsCompressed(format) && !(caps & DDSCAPS_OFFSCREENPLAIN)) continue;  // the 3D engine can't draw there
              auto target = directDraw.Create({.width = width, .height = height, .format = to, .caps = caps});
              ASSERT_TRUE(target);
              // Some that the driver can do, too, it doesn't announce.
              DD_BLTDATA blit = {};
              blit.lpDD = &device;
              blit.lpDDDestSurface = target->Local();
              blit.lpDDSrcSurface = texture->Local();
              blit.rDest = blit.rSrc = all;
              blit.dwFlags = DDBLT_ROP;
              // Handled says merely that the driver has answered. Whether the blit worked stands
              // in ddRVal.
              ASSERT_EQ(DdBlt(&blit), DDHAL_DRIVER_HANDLED);
              ASSERT_EQ(blit.ddRVal, DD_OK);
              // An ASSERT in a helper leaves the helper alone. This wrapper ends the test as well,
              // instead of going on with the next target after a mismatch.
              ASSERT_NO_FATAL_FAILURE(ExpectLike(target->Read(), to, image.texels, size.cx,
                                                 IsCompressed(format) || format.dwRGBAlphaBitMask));
            }
          }
    }
    session.Unload();
  }
}
