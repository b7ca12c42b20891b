// Desktops that the outputs show by way of another surface: turned, mirrored, doubled, grey or deeper.
#include <sstream>

#include "driver/core/render_context.h"
#include "driver/draw2d/device2d.h"
#include "tests/session/artist.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 160, kHeight = 100;

struct Shown { const char* name; host::ShownSurface surface; uint32_t bits = 32, chipWord = 0x0001; };

std::vector<uint32_t> PixelsOf(Session& session, const CDevSurface& surface) {
  return session.board.ReadPixels({surface.enginePlacement, surface.layout.widthFormat, surface.layout.heightDepth}, 0, 0,
                                  surface.width, surface.height);
}

uint32_t Deep(uint32_t pixel, bool isGrey) {
  uint32_t channels[3];
  for (uint32_t i = 0; i < 3; ++i) {
    const uint32_t channel = pixel >> 8 * i & 0xFF;
    channels[i] = channel << 2 | channel >> 6;
  }
  if (isGrey) channels[0] = channels[1] = channels[2] = (306 * channels[2] + 601 * channels[1] + 117 * channels[0]) >> 10;
  return channels[2] << 20 | channels[1] << 10 | channels[0];
}

// Where the picture isn't the desktop's, mapped. Both are read from memory, and so nobody brings them up to date.
std::string Difference(Session& session) {
  const CPdev* pdev = session.Pdev();
  const C2dRenderContext& context = pdev->transform;
  const CDevSurface &drawn = pdev->draw2d->primary, &shown = pdev->draw2d->displayed;
  const std::vector<uint32_t> desktop = PixelsOf(session, drawn), picture = PixelsOf(session, shown);
  const LONG factor = context.flags & kTransformDoubled ? 2 : 1;
  const bool isDeep = context.flags & (kTransformDeep | kTransformGrey);
  for (LONG y = 0; y < kHeight / factor; ++y) {
    for (LONG x = 0; x < kWidth / factor; ++x) {
      POINTL at = {x, y};
      DrawContextMapPoint(context, &at, nullptr, FALSE);
      if (at.x < 0 || at.y < 0 || at.x >= LONG(shown.width) || at.y >= LONG(shown.height))
        return (std::ostringstream() << x << ", " << y << " isn't shown: " << at.x << ", " << at.y).str();
      uint32_t expected = desktop[y * drawn.width + x];
      if (isDeep) expected = Deep(expected, context.flags & kTransformGrey);
      for (LONG i = 0; i < factor * factor; ++i) {
        const uint32_t pixel = picture[(at.y + i / factor) * shown.width + at.x + i % factor];
        constexpr uint32_t kSeenOfDeep = 0x3FFFFFFF;
        if ((pixel ^ expected) & (isDeep ? kSeenOfDeep : ~0u)) {
          return (std::ostringstream() << "the desktop's " << x << ", " << y << " is shown at " << at.x << ", " << at.y
                                       << " as " << std::hex << pixel << " and not as " << expected).str();
        }
      }
    }
  }
  return "";
}

}  // namespace

TEST(ShownDesktops, AreInStepWithWhatIsDrawn) {
  for (const Shown& test : {Shown{"turned by a quarter", {kSurfaceTurned, 1}},
                            {"turned by half", {kSurfaceTurned, 2}, 16},
                            {"turned by three quarters", {kSurfaceTurned, 3}, 8, 0x0401},
                            {"mirrored", {kSurfaceMirrored}},
                            {"doubled", {kSurfaceDoubled}},
                            {"ten bits", {kSurfaceDeeper, 0, 1}},
                            {"grey", {kSurfaceDeeper, 0, 2}},
                            {"grey by tables, turned", {kSurfaceDeeperTurned, 1, 3}}}) {
    SCOPED_TRACE(testing::Message() << test.name << ", " << test.bits << " bits");
    host::BoardProfile profile = host::PlainProfile(1, test.chipWord);
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    profile.miniport.shown = test.surface;
    Session session(profile);
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, test.bits)));
    ASSERT_TRUE(session.heads[0]->EnableSurface());
    {
      Artist artist(*session.heads[0], test.bits);
      for (int i = 0; i < 60; ++i) {
        artist.Draw(1);
        if (const std::string difference = Difference(session); !difference.empty()) {
          ADD_FAILURE() << "call " << i << ": " << difference;
          break;
        }
      }
      EXPECT_EQ(artist.Difference(), "");
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// It is a part of the picture alone, and goes without a trace.
TEST(ShownDesktops, HaveAPointerThatTheEngineDraws) {
  for (const Shown& test : {Shown{"turned by a quarter", {kSurfaceTurned, 1}},
                            {"turned by three quarters", {kSurfaceTurned, 3}, 16},
                            {"doubled", {kSurfaceDoubled}},
                            {"ten bits", {kSurfaceDeeper, 0, 1}}}) {
    SCOPED_TRACE(test.name);
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    profile.miniport.shown = test.surface;
    profile.miniport.parameters[kParameterDrawnPointer] = 1;
    Session session(profile);
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, test.bits)));
    ASSERT_TRUE(session.heads[0]->EnableSurface());
    {
      SURFOBJ* desktop = session.heads[0]->Surface();
      const LONG width = test.surface.kind == kSurfaceDoubled ? 40 : 70, height = 12;
      host::Bitmap black(width, 2 * height, BMF_1BPP);
      std::fill_n(black.Bytes(), black->cjBits, 0);
      Artist artist(*session.heads[0], test.bits);
      ASSERT_EQ(session.driver->DrvSetPointerShape(desktop, black.Object(), nullptr, nullptr, 0, 0, 5, 6, nullptr, 0),
                SPS_ACCEPT_NOEXCLUDE);
      for (LONG i = 0; i < 20; ++i) {
        artist.Draw(1);
        const POINTL at = {2 + i, 30 - i};
        session.driver->DrvMovePointer(desktop, at.x, at.y, nullptr);
        const CDevSurface& shown = session.Pdev()->draw2d->displayed;
        const std::vector<uint32_t> picture = PixelsOf(session, shown);
        uint32_t wrong = 0;
        for (LONG y = 0; y < height; ++y) {
          for (LONG x = 0; x < width; ++x) {
            POINTL mapped = {at.x + x, at.y + y};
            DrawContextMapPoint(session.Pdev()->transform, &mapped, nullptr, FALSE);
            wrong += picture[mapped.y * shown.width + mapped.x] != 0;
          }
        }
        EXPECT_EQ(wrong, 0u) << i;
      }
      session.driver->DrvMovePointer(desktop, -1, -1, nullptr);
      EXPECT_EQ(Difference(session), "");
      EXPECT_EQ(artist.Difference(), "");
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}
