// Desktops on their way to the pictures that show them turned, mirrored or doubled, and back.
#include <random>

#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/hw2d.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

void SetPixel(SURFOBJ& bitmap, LONG x, LONG y, uint32_t pixel) {
  const LONG bytes = bitmap.iBitmapFormat == BMF_32BPP ? 4 : bitmap.iBitmapFormat == BMF_16BPP ? 2 : 1;
  memcpy(static_cast<uint8_t*>(bitmap.pvScan0) + y * bitmap.lDelta + x * bytes, &pixel, bytes);
}

class TransformedCopies : public testing::Test {
 protected:
  void Start(uint32_t chipWord, uint32_t bits) {
    host::BoardProfile profile = host::PlainProfile(1, chipWord);
    session.emplace(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(1024, 768, bits)) &&
                session->heads[0]->EnableSurface());
  }
  void TearDown() override {
    if (!session) return;
    session->Pdev()->transform = {};
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  // Copies parts of a desktop of this size, and looks at each pixel of the picture.
  void Check(uint32_t flags, SIZEL size) {
    SCOPED_TRACE(testing::Message() << std::hex << flags << std::dec << ", " << size.cx << " x " << size.cy);
    C2dRenderContext& transform = session->Pdev()->transform;
    transform = {};
    transform.flags = flags;
    transform.size = size;
    SIZEL shown = size;
    DrawContextMapSize(transform, &shown);
    host::Display& display = *session->heads[0];
    host::Bitmap desktop(display, size.cx, size.cy), picture(display, shown.cx, shown.cy);
    host::Bitmap noise(display, size.cx, size.cy, host::Keeper::Engine),
        before(display, shown.cx, shown.cy, host::Keeper::Engine);
    ASSERT_TRUE(desktop.IsDrivers() && picture.IsDrivers());
    for (host::Bitmap* each : {&noise, &before})
      for (ULONG i = 0; i < (*each)->cjBits; i += 4) reinterpret_cast<uint32_t&>(each->Bytes()[i]) = random();
    ASSERT_TRUE(host::Canvas(desktop).Copy({0, 0, size.cx, size.cy}, noise, {0, 0}));
    ASSERT_TRUE(host::Canvas(picture).Copy({0, 0, shown.cx, shown.cy}, before, {0, 0}));

    const RECTL parts[] = {{0, 0, size.cx, size.cy / 2}, {size.cx / 3, size.cy - 7, size.cx - 1, size.cy}};
    CDevSurface *drawn = DevSurfaceOf(desktop.Object()), *seen = DevSurfaceOf(picture.Object());
    {
      C2dOperation operation(session->Pdev());
      for (const RECTL& part : parts) DrawContextCopyRect(session->Pdev(), seen, drawn, part, {0, 0}, TRUE);
    }
    host::Bitmap& expected = before;
    for (const RECTL& part : parts) {
      RECTL to = part;
      Transform2dRect(transform, &to, nullptr, FALSE);
      for (LONG y = to.top; y < to.bottom; ++y) {
        for (LONG x = to.left; x < to.right; ++x) {
          POINTL from = {x, y};
          DrawContextMapPoint(transform, &from, nullptr, TRUE);
          SetPixel(expected, x, y, noise.Pixel(from.x, from.y));
        }
      }
    }
    EXPECT_EQ(host::Difference(*host::Read(picture), expected), "");

    // Back again, over something else.
    host::Bitmap empty(display, size.cx, size.cy, host::Keeper::Engine);
    ASSERT_TRUE(host::Canvas(desktop).Copy({0, 0, size.cx, size.cy}, empty, {0, 0}));
    transform.targetIsDisplayed = TRUE;
    {
      C2dOperation operation(session->Pdev());
      for (RECTL part : parts) {
        Transform2dRect(transform, &part, nullptr, FALSE);
        DrawContextCopyRect(session->Pdev(), drawn, seen, part, {0, 0}, TRUE);
      }
    }
    const auto read = host::Read(desktop);
    for (const RECTL& part : parts)
      for (LONG y = part.top; y < part.bottom; ++y)
        for (LONG x = part.left; x < part.right; ++x) ASSERT_EQ(read->Pixel(x, y), noise.Pixel(x, y)) << x << ", " << y;
  }

  std::optional<Session> session;
  std::mt19937 random{1 + Given("SEED")};
};

}  // namespace

TEST_F(TransformedCopies, ShowEachPixelInItsPlace) {
  constexpr struct { uint32_t chipWord, bits; } kBoards[] = {{0x0001, 32}, {0x0009, 16}, {0x0401, 8}};
  for (const auto& [chipWord, bits] : kBoards) {
    SCOPED_TRACE(testing::Message() << "chip " << std::hex << chipWord);
    Start(chipWord, bits);
    if (HasFatalFailure()) return;
    for (uint32_t flags : {0u, 0x20u, 0x40u, 0x80u, 0x2000u, 0x4000u, 0x6000u, 0x400u, 0x420u}) Check(flags, {130, 67});
    // Textures end after 2048 texels; where they are long, after 1024 rows.
    Check(0x40, {2100, 1100});
    Check(0x20, {3000, 40});
    TearDown();
    session.reset();
  }
}
