// Bitmaps that the 3D engine turns into pixels: greys and indexes, of which the CPU writes one byte for each pixel.
#include <random>

#include "driver/core/entries.h"
#include "driver/draw2d/device2d.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 3000, kHeight = 90;

class TextureCopies : public testing::Test {
 protected:
  void Start(uint32_t chipWord, uint32_t bits, uint32_t capabilities) {
    host::BoardProfile profile = host::PlainProfile(1, chipWord);
    profile.miniport.capabilities |= capabilities;
    profile.miniport.parameters[kParameterGreyBytes] = 1;
    session.emplace(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(1024, 768, bits)) &&
                session->heads[0]->EnableSurface());
    own.emplace(*session->heads[0], kWidth, kHeight);
    plain.emplace(*session->heads[0], kWidth, kHeight, host::Keeper::Engine);
    ASSERT_TRUE(own->IsDrivers());
  }
  void End() {
    own.reset(), plain.reset();
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }
  LONG Below(LONG limit) { return static_cast<LONG>(random() % limit); }
  // Whether the last copy went to the 3D engine.
  bool WasTexture() { return (session->Pdev()->shared->controlMode & kControlOperation) == kOperationRectangle3d; }

  std::mt19937 random{1 + Given("SEED")};
  std::optional<Session> session;
  std::optional<host::Bitmap> own, plain;
};

// With upload memory on the bus, in both halves of the board's own memory, and in the machine's.
constexpr struct { uint32_t chipWord, capabilities; } kBoards[] = {
    {0x0001, 0}, {0x0001, kCapLocalUploads}, {0x0401, kCapLocalUploads}, {0x0009, kCapNonLocal}};

}  // namespace

TEST_F(TextureCopies, GreysArriveAsTheyAre) {
  for (const auto& [chipWord, capabilities] : kBoards) {
    SCOPED_TRACE(testing::Message() << std::hex << chipWord << ", " << capabilities);
    ASSERT_NO_FATAL_FAILURE(Start(chipWord, 32, capabilities));
    for (const ULONG format : {BMF_24BPP, BMF_32BPP}) {
      const LONG bytes = format == BMF_24BPP ? 3 : 4;
      host::Bitmap source(kWidth, kHeight, format);
      const auto pixel = [&](LONG x, LONG y) {
        return static_cast<uint8_t*>(source->pvScan0) + y * source->lDelta + x * bytes;
      };
      for (LONG y = 0; y < kHeight; ++y)
        for (LONG x = 0; x < kWidth; ++x) memset(pixel(x, y), random(), 3);
      // All grey; then with a colour in the second strip, and in the middle of the first one; then with something
      // behind a grey.
      for (const POINTL colour : {POINTL{-1, 0}, {2500, 40}, {100, 70}, {50, 3}}) {
        SCOPED_TRACE(colour.x);
        if (colour.x >= 0) pixel(colour.x, colour.y)[colour.x == 50 ? bytes - 1 : 1] ^= 0x55;
        for (const RECTL& to : {RECTL{0, 0, kWidth, kHeight}, {5, 3, 2100, 80}, {7, 7, 8, 9}}) {
          for (SURFOBJ* target : {own->Object(), plain->Object()})
            ASSERT_TRUE(host::Canvas(*target).Copy(to, source, {to.left / 2, to.top / 3}));
          EXPECT_TRUE(colour.x >= 0 || WasTexture());
        }
        ASSERT_EQ(host::Difference(*host::Read(*own), *plain), "");
      }
    }
    End();
  }
}

TEST_F(TextureCopies, IndexesGetTheirColours) {
  for (const auto& [chipWord, capabilities] : kBoards) {
    for (const uint32_t bits : {8, 16, 32}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << ", " << capabilities << std::dec << ", " << bits
                                      << " bits");
      ASSERT_NO_FATAL_FAILURE(Start(chipWord, bits, capabilities));
      host::Bitmap source(kWidth, kHeight, BMF_8BPP);
      for (ULONG i = 0; i < source->cjBits; ++i) source.Bytes()[i] = random();
      ULONG colours[256];
      XLATEOBJ table = {0, XO_TABLE, 0, 0, 256, colours};
      for (int i = 0; i < 6; ++i) {
        for (ULONG& colour : colours) colour = bits == 32 ? random() : random() & ((1u << bits) - 1);
        table.iUniq = i / 2;  // the second is another one, although it has the number of none
        if (i % 2) table.iUniq = 0;
        const LONG x = Below(100), y = Below(20);
        RECTL to = {x, y, x + 100 + Below(kWidth - 200), y + 50 + Below(20)};
        POINTL from = {Below(100), Below(20)};
        for (SURFOBJ* target : {own->Object(), plain->Object()}) {
          ASSERT_TRUE(DevSurfaceOf(target) ? DrvCopyBits(target, source.Object(), nullptr, &table, &to, &from)
                                           : EngCopyBits(target, source.Object(), nullptr, &table, &to, &from));
        }
        EXPECT_TRUE(WasTexture());
      }
      ASSERT_EQ(host::Difference(*host::Read(*own), *plain), "");

      if (bits == 8) {  // from one surface to another
        host::Bitmap second(*session->heads[0], kWidth, kHeight),
            expected(*session->heads[0], kWidth, kHeight, host::Keeper::Engine);
        RECTL to = {20, 10, 2900, 80};
        POINTL from = {33, 4};
        ASSERT_TRUE(DrvCopyBits(second.Object(), own->Object(), nullptr, &table, &to, &from));
        EXPECT_TRUE(WasTexture());
        ASSERT_TRUE(EngCopyBits(expected.Object(), plain->Object(), nullptr, &table, &to, &from));
        const auto read = host::Read(second);
        for (LONG py = to.top; py < to.bottom; ++py)
          for (LONG px = to.left; px < to.right; ++px)
            ASSERT_EQ(read->Pixel(px, py), expected.Pixel(px, py)) << px << ", " << py;
      }
      End();
    }
  }
}

// What is enlarged by two from a desktop that is shown doubled, or reduced onto it, is a copy of the shown surface.
TEST(DoubledDesktops, StretchByCopying) {
  constexpr LONG kSide = 200;
  host::BoardProfile profile = host::PlainProfile(1);
  profile.miniport.modes = {{kSide, kSide, 60}};
  profile.miniport.shown = {kSurfaceDoubled};
  Session session(profile);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kSide, kSide, 32)) &&
              session.heads[0]->EnableSurface());
  {
    host::Display& display = *session.heads[0];
    SURFOBJ& desktop = *display.Surface();
    host::Bitmap noise(display, kSide, kSide, host::Keeper::Engine), large(display, 60, 60),
        expected(display, 60, 60, host::Keeper::Engine);
    for (ULONG i = 0; i < noise->cjBits; ++i) noise.Bytes()[i] = i % 4 == 3 ? 0 : 37 * i + i / 251;
    ASSERT_TRUE(host::Canvas(desktop).Copy({0, 0, kSide, kSide}, noise, {0, 0}));
    const uint32_t calls = host::Calls(host::Service::StretchBlt);
    ASSERT_TRUE(host::Canvas(large).Stretch({0, 0, 60, 60}, desktop, {12, 7, 42, 37}));
    EXPECT_EQ(host::Calls(host::Service::StretchBlt), calls);
    ASSERT_TRUE(host::Canvas(expected).Stretch({0, 0, 60, 60}, noise, {12, 7, 42, 37}));
    EXPECT_EQ(host::Difference(*host::Read(large), expected), "");
    const auto mix = [](SURFOBJ& target, SURFOBJ& source) {
      return host::Canvas(target).Stretch({0, 0, 60, 60}, source, {50, 20, 80, 50}, COLORONCOLOR, nullptr, 0x6666);
    };
    ASSERT_TRUE(mix(large, desktop) && mix(expected, noise));
    EXPECT_EQ(host::Difference(*host::Read(large), expected), "");

    // The shown surface gets every pixel, the desktop one of four.
    host::Canvas clipped(desktop);
    clipped.SetClip({{10, 8, 30, 30}});
    const uint32_t before = host::Calls(host::Service::StretchBlt);
    ASSERT_TRUE(clipped.Stretch({5, 3, 25, 17}, noise, {100, 90, 140, 118}));
    EXPECT_EQ(host::Calls(host::Service::StretchBlt), before);
    const CDevSurface& shown = session.Pdev()->draw2d->displayed;
    const auto picture = session.board.ReadPixels(
        {shown.enginePlacement, shown.layout.widthFormat, shown.layout.heightDepth}, 0, 0, shown.width, shown.height);
    for (LONG y = 16; y < 34; ++y)
      for (LONG x = 20; x < 50; ++x)
        ASSERT_EQ(picture[y * shown.width + x], noise.Pixel(100 + x - 10, 90 + y - 6)) << x << ", " << y;
    const auto read = host::Read(desktop);
    for (LONG y = 0; y < 40; ++y) {
      for (LONG x = 0; x < 40; ++x) {
        const bool isDrawn = x >= 10 && y >= 8 && x < 25 && y < 17;
        const uint32_t pixel = read->Pixel(x, y);
        bool isRight = !isDrawn && pixel == noise.Pixel(x, y);
        for (LONG i = 0; isDrawn && i < 4; ++i)
          isRight |= pixel == noise.Pixel(100 + 2 * (x - 5) + i % 2, 90 + 2 * (y - 3) + i / 2);
        ASSERT_TRUE(isRight) << x << ", " << y;
      }
    }
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}
