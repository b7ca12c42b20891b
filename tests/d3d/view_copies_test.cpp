// Copies between surfaces that a program's commands name by their handles.
#include <random>

#include "tests/d3d/one_program.h"
#include "tests/random.h"
#include "tests/session/films.h"

namespace {

// These are distinct single bits, so a sum of two of them names a pair of memories whatever the
// order; the test of texture levels relies on that.
constexpr DWORD kSystem = DDSCAPS_SYSTEMMEMORY, kLocal = DDSCAPS_LOCALVIDMEM, kNonLocal = DDSCAPS_NONLOCALVIDMEM;
const DDPIXELFORMAT k8888 = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000),
                    k565 = host::RgbFormat(16, 0xF800, 0x7E0, 0x1F);

// Pixels lie row after row without gaps, at y * width + x, and a 16 bit pixel takes a whole word
// here too.
struct Level {
  uint32_t width, height;
  std::vector<uint32_t> pixels;
};

// A surface with its chain of smaller levels, filled with noise at the start so that a pixel
// copied to the wrong place, or not at all, shows up in a comparison.
class Texture {
 public:
  Texture(host::DirectDraw& application, const host::SurfaceWish& wish, std::mt19937& random)
      : levels_(wish.levels), surface_(application.Create(wish)) {
    // A failed Create leaves surface_ null and the loop does not run. The test then finds out
    // through operator bool, which it must ask before At or Read.
    for (uint32_t i = 0; surface_ && i < wish.levels; ++i) {
      std::vector<uint32_t> pixels = At(i).Read();
      // A 16 bit surface cannot hold the upper half of the random word, so it is masked off before
      // writing.
      for (uint32_t& pixel : pixels) pixel = random() & (wish.format->dwRGBBitCount == 16 ? 0xFFFF : ~0u);
      At(i).Write(pixels);
    }
  }
  explicit operator bool() const { return surface_ != nullptr; }
  // Level 0 is the surface itself and Back counts from the level after it: level 3 is Back(2).
  host::DrawSurface& At(uint32_t level) { return level ? surface_->Back(level - 1) : *surface_; }
  std::vector<Level> Read() {
    std::vector<Level> levels;
    for (uint32_t i = 0; i < levels_; ++i) {
      const SIZEL size = At(i).Size();
      levels.push_back({static_cast<uint32_t>(size.cx), static_cast<uint32_t>(size.cy), At(i).Read()});
    }
    return levels;
  }

 private:
  uint32_t levels_;
  std::shared_ptr<host::DrawSurface> surface_;
};

// The same on plain arrays.
void CopyLevel(Level& to, const Level& from, RECTL r, POINTL at) {
  // The rectangle is not clipped beforehand; pixel by pixel, what falls outside on either side is
  // left out. With r.left = -2 and at.x = 0, columns -2 and -1 are dropped and source column 0
  // lands in column 2.
  for (LONG y = r.top; y < r.bottom; ++y)
    for (LONG x = r.left; x < r.right; ++x) {
      const LONG toX = x - r.left + at.x, toY = y - r.top + at.y;
      const auto isIn = [](const Level& level, LONG column, LONG row) {
        return column >= 0 && row >= 0 && column < static_cast<LONG>(level.width) &&
               row < static_cast<LONG>(level.height);
      };
      // Asking isIn first also keeps the index right: toY * to.width is unsigned arithmetic, in
      // which a negative row would become a huge number.
      if (isIn(from, x, y) && isIn(to, toX, toY)) to.pixels[toY * to.width + toX] = from.pixels[y * from.width + x];
    }
}

// Levels are paired by size and not by number. For a 64 x 32 source and a 16 x 8 destination, the
// first two source levels find no partner and the third goes to destination level 0. The rectangle
// and the point are halved for the skipped levels too, so they are in the right scale when a pair
// is found.
void CopyTexture(std::vector<Level>& to, const std::vector<Level>& from, RECTL r, POINTL at) {
  size_t next = 0;
  for (const Level& level : from) {
    if (next < to.size() && level.width == to[next].width && level.height == to[next].height)
      CopyLevel(to[next++], level, r, at);
    // Shifting rounds down for negative numbers as well: -3 becomes -2, where a division would
    // give -1 and move the edge inwards.
    r.left >>= 1;
    r.top >>= 1;
    // The far edges round up, so a pixel that is partly covered still counts: columns 5 to 8
    // become 2 to 4, then 1 to 2, then 0 to 1. The near edges have to be halved before this,
    // because the lower limit is taken from their new values.
    r.right = std::max((r.right + 1) >> 1, r.left + 1);
    r.bottom = std::max((r.bottom + 1) >> 1, r.top + 1);
    at = {at.x >> 1, at.y >> 1};
  }
}

using ViewCopies = OneProgram;

TEST_F(ViewCopies, ReachEveryLevelOfATexture) {
  for (const uint32_t chip : {0x0001, 0x0401}) {
    Start(host::PlainProfile(1, chip));
    host::Process process;
    {
      // The inner block makes the application and its surfaces go away before process.End() is
      // called.
      host::DirectDraw application(Display(), process);
      // Seeded anew for each chip, so both go through the same textures and rectangles.
      std::mt19937 random(1 + Given("SEED"));
      for (const DDPIXELFORMAT& format : {k8888, k565})
        for (const DWORD source : {kSystem, kLocal, kNonLocal})
          for (const DWORD destination : {kLocal, kNonLocal, kSystem})
            for (const uint32_t shorter : {0, 2}) {
              // What lies outside of the board's memory on both sides, the runtime copies.
              if (source != kLocal && destination != kLocal && source + destination != kSystem + kNonLocal) continue;
              SCOPED_TRACE(testing::Message()
                           << std::hex << chip << ' ' << format.dwRGBBitCount << ' ' << source << "->" << destination);
              const DWORD caps = DDSCAPS_TEXTURE | DDSCAPS_MIPMAP | DDSCAPS_COMPLEX;
              Texture from(application,
                           {.width = 64, .height = 32, .format = format, .caps = caps | source, .levels = 7}, random);
              // With shorter at 2 this is a 16 x 8 texture of five levels, whose top has to be
              // matched with the third level of the source.
              Texture to(application, {.width = 64u >> shorter, .height = 32u >> shorter, .format = format,
                                       .caps = caps | destination, .levels = 7 - shorter}, random);
              ASSERT_TRUE(from && to);
              // The expectation starts from the destination's own noise, so a pixel written
              // outside of the rectangle is noticed as well. It is carried through the three
              // copies and compared once at the end.
              std::vector<Level> expected = to.Read();
              for (int i = 0; i < 3; ++i) {
                // The result runs from -4 to size + 3, for 64 from -4 to 67, so edges fall on both
                // sides of the picture's borders.
                const auto place = [&](int size) { return static_cast<LONG>(random() % (size + 8)) - 4; };
                RECTL r = {place(64), place(32), place(64), place(32)};
                const POINTL at = {place(64) / 2, place(32) / 2};
                // The first pass replaces its random rectangle by the whole picture at the origin.
                // The later ones thus copy onto a destination that has been copied to before.
                if (i == 0) r = {0, 0, 64, 32};
                // Random corners may come out empty or reversed; such a pass is skipped, for the
                // first one this cannot happen.
                if (r.right <= r.left || r.bottom <= r.top) continue;
                const POINTL point = i ? at : POINTL{0, 0};
                CopyTexture(expected, from.Read(), r, point);
                // The guards are taken in this order and released in reverse at the end of the
                // pass, so the next pass reads the source without holding them.
                host::InProcess in(process);
                CDevLockGuard lock(Adapter());
                CHwAccessGuard access(Adapter());
                EXPECT_TRUE(SurfaceViewTexBlt(View(to.At(0)), View(from.At(0)), r, point));
              }
              const std::vector<Level> levels = to.Read();
              for (size_t i = 0; i < levels.size(); ++i)
                EXPECT_EQ(levels[i].pixels, expected[i].pixels) << "level " << i;
            }
    }
    process.End();
    // The framework calls TearDown once, after the whole body, so between two chips it is done by
    // hand. Session is emptied before the next Start.
    TearDown();
    session.reset();
  }
}

// Their colours follow the last row, which each image has elsewhere.
TEST_F(ViewCopies, MoveFilmsInPlanes) {
  Start();
  host::Process process;
  {
    host::DirectDraw application(Display(), process);
    constexpr struct { DWORD code, rows; } kFilms[] = {
        {FourCC("YV12"), 48}, {FourCC("YV12"), 25}, {FourCC("NV12"), 48}};
    for (const auto& [code, rows] : kFilms) {
      SCOPED_TRACE(testing::Message() << code << ' ' << rows);
      const auto create = [&](DWORD width, DWORD height, DWORD caps = kSystem) {
        return application.Create({.width = width, .height = height, .format = host::CodedFormat(code), .caps = caps});
      };
      // The source picture is cut to 21 rows for YV12, so that the rectangle's last row, 20, is
      // the one without colours. With 22 rows, as for NV12, rows 20 and 21 share a row of colours.
      const bool isOdd = code == FourCC("YV12");  // then the last row has no colours of its own
      const auto film = create(64, rows, 0), other = create(64, rows, DDSCAPS_TEXTURE),
                 from = create(32, isOdd ? 21 : 22), back = create(40, 28), expected = create(40, 28);
      ASSERT_TRUE(film && other && from && back && expected);
      constexpr Yuv kFilm = {1, 2, 3}, kNew = {10, 20, 30}, kBack = {4, 5, 6};
      WriteFilm(*film, [&](LONG, LONG) { return kFilm; });
      WriteFilm(*from, [&](LONG, LONG) { return kNew; });
      WriteFilm(*back, [&](LONG, LONG) { return kBack; });
      {
        host::InProcess in(process);
        CDevLockGuard lock(Adapter());
        CHwAccessGuard access(Adapter());
        // The destination surface comes first, but its rectangle comes last. Both rectangles are
        // 16 x 15, so nothing is scaled, and the odd height ends the copy in the middle of a pair
        // of rows that share their colours.
        EXPECT_TRUE(SurfaceViewStretchBlt({View(*film), 0}, {View(*from), 0}, {8, 6, 24, 21}, {20, 10, 36, 25}));
        EXPECT_TRUE(SurfaceViewStretchBlt({View(*other), 0}, {View(*film), 0}, {0, 0, 64, 25}, {0, 0, 64, 25}));
        // Row 24 of the film, the last one copied, arrives in row 16 here.
        EXPECT_TRUE(SurfaceViewStretchBlt({View(*back), 0}, {View(*other), 0}, {20, 10, 36, 25}, {4, 2, 20, 17}));
      }
      // What colours row 16 ends up with depends on where the chain broke. In NV12 they came along
      // from the source. In YV12 the source had none to give, so a film of 48 rows passes on its
      // own old ones; a film of 25 rows has none for row 24 either, and the last picture keeps
      // what it had.
      const Yuv& last = !isOdd ? kNew : rows % 2 ? kBack : kFilm;
      WriteFilm(*expected, [&](LONG x, LONG y) {
        if (x < 4 || x >= 20 || y < 2 || y > 17) return kBack;
        // Rows 16 and 17 share their colours, so both are given the same u and v, although only
        // row 16 was copied and row 17 keeps its brightness.
        return y < 16 ? kNew : Yuv{y == 16 ? kNew.y : kBack.y, last.u, last.v};
      });
      host::DrawSurface::Pixels found, right;
      ASSERT_EQ(back->Lock(found), DD_OK);
      ASSERT_EQ(expected->Lock(right), DD_OK);
      // Twelve bits for each pixel: 1120 bytes of brightness and 560 of colours, in YV12 as in
      // NV12.
      constexpr uint32_t kBytes = 40 * 28 * 3 / 2;
      EXPECT_EQ(std::vector(found.data, found.data + kBytes), std::vector(right.data, right.data + kBytes));
      EXPECT_EQ(back->Unlock(), DD_OK);
      EXPECT_EQ(expected->Unlock(), DD_OK);
    }
  }
  process.End();
}

// Blocks of 4 x 4 texels travel whole.
TEST_F(ViewCopies, MoveCompressedTextures) {
  for (const uint32_t chip : {0x0001, 0x0401}) {
    Start(host::PlainProfile(1, chip));
    host::Process process;
    {
      host::DirectDraw application(Display(), process);
      std::mt19937 random(5 + Given("SEED"));
      for (const DWORD code : {FourCC("DXT1"), FourCC("DXT3"), FourCC("DXT5")})
        for (const DWORD place : {kLocal, kNonLocal}) {
          SCOPED_TRACE(testing::Message() << std::hex << chip << ' ' << code << ' ' << place);
          const auto create = [&](DWORD where) {
            return application.Create({.width = 64,
                                       .height = 32,
                                       .format = host::CodedFormat(code),
                                       .caps = DDSCAPS_TEXTURE | DDSCAPS_MIPMAP | DDSCAPS_COMPLEX | where,
                                       .levels = 7});
          };
          const auto from = create(kSystem), between = create(place), back = create(kSystem);
          ASSERT_TRUE(from && between && back);
          const uint32_t blockBytes = code == FourCC("DXT1") ? 8 : 16;
          // Sizes round up to whole blocks, so the 2 x 1 level still takes one block, 8 bytes in
          // DXT1. The result is the same whether Size tells the true size or the one rounded up
          // below.
          const auto bytesOf = [&](host::DrawSurface& level) {
            const SIZEL size = level.Size();
            return (size.cx + 3) / 4 * ((size.cy + 3) / 4) * blockBytes;
          };
          const auto levelOf = [](host::DrawSurface& top, uint32_t i) -> host::DrawSurface& {
            return i ? top.Back(i - 1) : top;
          };
          // Some runtimes tell the sizes of whole blocks.
          for (const auto& texture : {from, back}) {
            for (uint32_t i = 0; i < 7; ++i) {
              DD_SURFACE_GLOBAL& global = *levelOf(*texture, i).Local()->lpGbl;
              // Levels 4 to 6, which are 4 x 2, 2 x 1 and 1 x 1, all become 4 x 4 this way. The
              // texture in between keeps its true sizes, so the copies have to pair levels whose
              // sizes differ on paper.
              global.wWidth = (global.wWidth + 3) & ~3u;
              global.wHeight = (global.wHeight + 3) & ~3u;
            }
            EXPECT_EQ(application.Announce(*texture->Local()), DD_OK);
          }
          for (uint32_t i = 0; i < 7; ++i) {
            host::DrawSurface::Pixels pixels;
            ASSERT_EQ(levelOf(*from, i).Lock(pixels), DD_OK);
            // Any bytes will do, since blocks are compared as they are and not decoded.
            for (uint32_t at = 0; at < bytesOf(levelOf(*from, i)); ++at)
              pixels.data[at] = static_cast<uint8_t>(random());
            levelOf(*from, i).Unlock();
          }
          {
            host::InProcess in(process);
            CDevLockGuard lock(Adapter());
            CHwAccessGuard access(Adapter());
            // There and back again: the board's copy is judged by what returns to system memory.
            EXPECT_TRUE(SurfaceViewTexBlt(View(*between), View(*from), {0, 0, 64, 32}, {0, 0}));
            EXPECT_TRUE(SurfaceViewTexBlt(View(*back), View(*between), {0, 0, 64, 32}, {0, 0}));
          }
          for (uint32_t i = 0; i < 7; ++i) {
            host::DrawSurface::Pixels one, other;
            ASSERT_EQ(levelOf(*from, i).Lock(one), DD_OK);
            ASSERT_EQ(levelOf(*back, i).Lock(other), DD_OK);
            EXPECT_EQ(memcmp(one.data, other.data, bytesOf(levelOf(*from, i))), 0) << "level " << i;
            levelOf(*from, i).Unlock();
            levelOf(*back, i).Unlock();
          }
        }
    }
    process.End();
    TearDown();
    session.reset();
  }
}

// What is cut off on one side shortens the other one in proportion.
TEST_F(ViewCopies, StretchPictures) {
  Start();
  host::Process process;
  {
    host::DirectDraw application(Display(), process);
    std::mt19937 random(9 + Given("SEED"));
    const DWORD caps = DDSCAPS_OFFSCREENPLAIN | kLocal;
    Texture from(application, {.width = 32, .height = 20, .format = k8888, .caps = caps}, random);
    Texture to(application, {.width = 64, .height = 60, .format = k8888, .caps = caps}, random);
    ASSERT_TRUE(from && to);
    struct Case { RECTL from, to; RECTL expected; };  // the last one: what is written
    // In the third case the left half of the source lies outside, so the left half of the
    // destination stays as it was. In the fifth, 12 of 20 columns and 8 of 12 rows exist, which
    // leaves 24 of 40 and 24 of 36. The eighth is cut at the left and at the bottom, and the last
    // one is reversed: the call succeeds and writes nothing.
    const Case cases[] = {{{0, 0, 32, 20}, {0, 0, 64, 60}, {0, 0, 64, 60}},
                          {{8, 4, 20, 12}, {10, 20, 34, 44}, {10, 20, 34, 44}},
                          {{-16, 0, 16, 20}, {0, 0, 64, 60}, {32, 0, 64, 60}},
                          {{0, -5, 16, 5}, {0, 0, 32, 30}, {0, 15, 32, 30}},
                          {{20, 12, 40, 24}, {0, 0, 40, 36}, {0, 0, 24, 24}},
                          {{0, 0, 16, 10}, {48, 42, 80, 72}, {48, 42, 64, 60}},
                          {{3, 7, 15, 19}, {20, 31, 32, 43}, {20, 31, 32, 43}},
                          {{-2, 15, 10, 27}, {5, 50, 17, 62}, {7, 50, 17, 55}},
                          {{16, 16, 0, 0}, {0, 0, 32, 32}, {0, 0, 0, 0}}};
    for (const Case& test : cases) {
      SCOPED_TRACE(&test - cases);
      // Read again for each case, as the destination still holds what the cases before have
      // written.
      Level expected = to.Read()[0];
      const Level source = from.Read()[0];
      for (LONG y = test.expected.top; y < test.expected.bottom; ++y)
        for (LONG x = test.expected.left; x < test.expected.right; ++x) {
          // The uncut rectangles go in here, because cutting must not change the scale. In the
          // third case column 32 comes from -16 + 32 * 32 / 64 = 0, the first column that exists.
          // The division rounds down, as at is not below to.
          const auto place = [](LONG at, LONG to, LONG toEnd, LONG from, LONG fromEnd) {
            return from + (at - to) * (fromEnd - from) / (toEnd - to);
          };
          // From here to the end of the loop these names hide the two textures.
          const RECTL &to = test.to, &from = test.from;
          expected.pixels[y * 64 + x] = source.pixels[place(y, to.top, to.bottom, from.top, from.bottom) * 32 +
                                                      place(x, to.left, to.right, from.left, from.right)];
        }
      {
        host::InProcess in(process);
        CDevLockGuard lock(Adapter());
        CHwAccessGuard access(Adapter());
        EXPECT_TRUE(SurfaceViewStretchBlt({View(to.At(0)), 0}, {View(from.At(0)), 0}, test.from, test.to));
      }
      EXPECT_EQ(to.Read()[0].pixels, expected.pixels);
    }
  }
  process.End();
}

// Slice after slice, each as far from the last as the runtime knows it.
struct Volume {
  // The array is filled even if the surface could not be created; the test checks surface before
  // it goes on.
  Volume(host::DirectDraw& application, DWORD place, uint32_t seed) {
    surface = application.Create({.width = kSide, .height = kSide, .format = k8888,
                                  .caps = DDSCAPS_TEXTURE | place, .caps2 = DDSCAPS2_VOLUME, .depth = kSide});
    std::mt19937 random(seed);
    for (uint32_t& texel : texels) texel = random();
    if (surface) Move(true);
  }
  // Copies between the surface and texels, to the surface if writes is set. ASSERT_EQ needs a
  // function that returns nothing, and it leaves only this one: a constructor that called it runs
  // on.
  void Move(bool writes) {
    host::DrawSurface::Pixels pixels;
    ASSERT_EQ(surface->Lock(pixels), DD_OK);
    // A slice may take more room than its rows do, in which case the surface's own number counts.
    // Where that is zero, slices follow each other directly.
    const uint32_t known = surface->Local()->lpGbl->dwBlockSizeY, slicePitch = known ? known : pixels.pitch * kSide;
    for (uint32_t z = 0; z < kSide; ++z)
      for (uint32_t y = 0; y < kSide; ++y) {
        uint8_t* row = pixels.data + z * slicePitch + y * pixels.pitch;
        uint32_t* ours = &texels[(z * kSide + y) * kSide];
        writes ? memcpy(row, ours, 4 * kSide) : memcpy(ours, row, 4 * kSide);
      }
    surface->Unlock();
  }

  static constexpr uint32_t kSide = 16;
  std::shared_ptr<host::DrawSurface> surface;
  std::vector<uint32_t> texels = std::vector<uint32_t>(kSide * kSide * kSide);
};

TEST_F(ViewCopies, MoveBoxesOfVolumes) {
  for (const uint32_t chip : {0x0001, 0x0401}) {
    Start(host::PlainProfile(1, chip));
    host::Process process;
    {
      host::DirectDraw application(Display(), process);
      for (const DWORD place : {kLocal, kNonLocal}) {
        SCOPED_TRACE(testing::Message() << std::hex << chip << ' ' << place);
        Volume from(application, kSystem, 1), between(application, place, 2), back(application, kSystem, 3);
        ASSERT_TRUE(from.surface && between.surface && back.surface);
        // Far edges are exclusive: the box is 10 x 13 x 8 texels and moves by +3, -3 and +3 in x,
        // y and z. It thus fills columns 5 to 14, rows 0 to 12 and slices 4 to 11 of the
        // destination.
        const ViewBox box = {{2, 3, 12, 16}, 1, 9};
        const ViewPoint to = {{5, 0}, 4}, home = {{0, 0}, 0};
        {
          host::InProcess in(process);
          CDevLockGuard lock(Adapter());
          CHwAccessGuard access(Adapter());
          EXPECT_TRUE(SurfaceViewVolumeBlt(View(*between.surface), View(*from.surface), box, to));
          EXPECT_TRUE(SurfaceViewVolumeBlt(View(*back.surface), View(*between.surface), {{0, 0, 16, 16}, 0, 16}, home));
        }
        // This has to be taken before Move(false) below, which overwrites texels with what the
        // surface holds. Until then they are the noise it was filled with.
        std::vector<uint32_t> expected = between.texels;
        constexpr uint32_t n = Volume::kSide;
        for (uint32_t z = 1; z < 9; ++z)
          for (uint32_t y = 3; y < 16; ++y)
            for (uint32_t x = 2; x < 12; ++x)
              expected[((z + 3) * n + y - 3) * n + x + 3] = from.texels[(z * n + y) * n + x];
        between.Move(false);
        back.Move(false);
        EXPECT_EQ(between.texels, expected);
        // The second copy took the whole volume, so the noise around the box must have come along
        // too.
        EXPECT_EQ(back.texels, expected);
      }
    }
    process.End();
    TearDown();
    session.reset();
  }
}

}  // namespace
