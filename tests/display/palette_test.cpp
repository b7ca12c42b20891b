#include "driver/display/palette.h"

#include <cstring>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "host/engine/colours.h"
#include "tests/session/session.h"

namespace {

class PaletteTest : public testing::Test {
 protected:
  void Start(uint32_t switch177 = 0) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.parameters = {{kParameterGreyPalette, switch177}, {kParameterHasGreyPalette, 1}};
    session.emplace(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(800, 600, 8)));
    pdev = session->Pdev();
    ASSERT_TRUE(PaletteReload(pdev->palette, pdev));
  }
  std::optional<Session> session;
  CPdev* pdev = nullptr;
};

}  // namespace

TEST_F(PaletteTest, ColoursReachTheHead) {
  Start();
  const auto shown = [&](uint32_t i) {
    const VIDEO_CLUTDATA colour = session->miniport.Palette()[i];
    return static_cast<uint32_t>(colour.Red << 16 | colour.Green << 8 | colour.Blue);
  };
  EXPECT_EQ(shown(7), 0xC0C0C0u);
  EXPECT_EQ(shown(0x4D), 0x496D55u);  // the cube, bits repeated
  EXPECT_EQ(shown(249), 0xFF0000u);
  EXPECT_EQ(PaletteNearestIndex(pdev->palette, 0xC0C0C0), 7u);
  EXPECT_EQ(PaletteNearestIndex(pdev->palette, 0xFE0101), 224u);  // the first of two reds

  HPALETTE_ colours(PAL_INDEXED, std::vector<host::Rgb>(256, host::MakeRgb(1, 2, 3)), 0, 0, 0);
  session->miniport.ForgetRequests();
  EXPECT_TRUE(DrvSetPalette(HandleOf(pdev), &colours, 0, 250, 10));
  EXPECT_EQ(session->miniport.Requests(), 1u);
  EXPECT_EQ(shown(249), 0xFF0000u);
  EXPECT_EQ(shown(255), 0x010203u);
  EXPECT_FALSE(DrvSetPalette(HandleOf(pdev), &colours, 0, 256, 1));
  session->miniport.RefuseRequest(1);
  EXPECT_FALSE(DrvSetPalette(HandleOf(pdev), &colours, 0, 0, 1));
  EXPECT_FALSE(DrvIcmSetDeviceGammaRamp(HandleOf(pdev), 2, nullptr));
}

TEST_F(PaletteTest, GreysHaveEveryLevelOnce) {
  Start(2);
  const CDevPalette& palette = *pdev->palette;
  for (uint32_t level = 0; level < 256; ++level) {
    EXPECT_EQ(palette.defaults[palette.greyMap[level]].Red, level);
    EXPECT_EQ(PaletteNearestIndex(&palette, level * 0x10101), palette.greyMap[level]) << level;
  }
  EXPECT_EQ(palette.greyMap[12], 4u);
  EXPECT_EQ(session->miniport.Palette()[4].Green, 12);
}

// Everybody who sets ramps has keys of his own, and the pipe keeps the last one through a mode set.
TEST_F(PaletteTest, PipesKeepTheLastRampThatAnybodySet) {
  Start();
  auto ramps = std::make_unique<GammaRamp1024>(), known = std::make_unique<GammaRamp1024>();
  for (uint32_t key : {0x12345000u, 0xABCDE010u, 0x777000u, 0x12345010u}) {
    for (uint32_t i = 0; i < 1024; ++i)
      ramps->red[i] = ramps->green[i] = ramps->blue[i] = static_cast<uint16_t>(i * i / 20 + (key >> 12));
    ASSERT_TRUE(GammaCacheStore(pdev->palette, key, ramps.get()));
    {
      const CDevLockGuard lock(pdev);
      ASSERT_TRUE(GammaRampReload(pdev->palette, pdev, key >> 4 & 0xF));
    }
    ASSERT_TRUE(GammaCacheLookup(pdev->palette, 0xFFFFF000 | (key & 0xF0), known.get()));
    EXPECT_EQ(memcmp(known.get(), ramps.get(), sizeof *ramps), 0) << key;
  }
  EXPECT_FALSE(GammaCacheLookup(pdev->palette, 0x12345020, known.get()));
}
