/*
 * Checks the driver's colours on an 8 bits desktop: what reaches the miniport's palette, which
 * index counts as nearest to a colour, and how gamma ramps are kept. Start builds the session and
 * takes pdev from it, so it has to come before anything that reads the palette. The tests then
 * change colours through the driver's entries or the palette's functions, and compare the
 * miniport's table or the requests that it got with values worked out here.
 */
#include "driver/display/palette.h"

#include <array>
#include <cstring>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "host/engine/colours.h"
#include "tests/session/session.h"

namespace {

class PaletteTest : public testing::Test {
 protected:
  // The argument becomes the board's grey palette parameter: 0 gives the coloured palette, 1 greys
  // in order of their level, and 2 greys that are found through greyMap.
  void Start(uint32_t switch177 = 0) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.parameters = {{kParameterGreyPalette, switch177}, {kParameterHasGreyPalette, 1}};
    session.emplace(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(800, 600, 8)) &&
                session->heads[0]->EnableSurface());
    pdev = session->Pdev();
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
  // 0x4D is 010 011 01 in bits: red 2 of 7 is 73, green 3 of 7 is 109 and blue 1 of 3 is 85.
  EXPECT_EQ(shown(0x4D), 0x496D55u);  // the cube, bits repeated
  EXPECT_EQ(shown(249), 0xFF0000u);
  EXPECT_EQ(PaletteNearestIndex(pdev->palette, 0xC0C0C0), 7u);
  EXPECT_EQ(PaletteNearestIndex(pdev->palette, 0xFE0101), 224u);  // the first of two reds

  HPALETTE_ colours(PAL_INDEXED, std::vector<host::Rgb>(256, host::MakeRgb(1, 2, 3)), 0, 0, 0);
  session->miniport.ForgetRequests();
  // Ten colours from 250 on would end at 259. Those beyond 255 are dropped, and the other six go
  // out in a single request. A start of 256 leaves nothing and is refused.
  EXPECT_TRUE(DrvSetPalette(HandleOf(pdev), &colours, 0, 250, 10));
  EXPECT_EQ(session->miniport.Requests(), 1u);
  EXPECT_EQ(shown(249), 0xFF0000u);
  EXPECT_EQ(shown(255), 0x010203u);
  EXPECT_FALSE(DrvSetPalette(HandleOf(pdev), &colours, 0, 256, 1));
  session->miniport.RefuseRequest(1);
  EXPECT_FALSE(DrvSetPalette(HandleOf(pdev), &colours, 0, 0, 1));
  EXPECT_FALSE(DrvIcmSetDeviceGammaRamp(HandleOf(pdev), 2, nullptr));
}

// Between the system's colours lies a cube, and the nearest of all is what applications get for theirs.
TEST_F(PaletteTest, HasTheNearestColour) {
  Start();
  const std::array<VIDEO_CLUTDATA, 256> colours = session->miniport.Palette();
  constexpr uint32_t kSystem[] = {0x000000, 0x800000, 0x008000, 0x808000, 0x000080, 0x800080, 0x008080,
                                  0xC0C0C0, 0xC0DCC0, 0xA6CAF0, 0xFFFBF0, 0xA0A0A4, 0x808080, 0xFF0000,
                                  0x00FF00, 0xFFFF00, 0x0000FF, 0xFF00FF, 0x00FFFF, 0xFFFFFF};
  for (uint32_t i = 0; i < 256; ++i) {
    // Rounds value * 255 / most to the nearest whole number by way of twice the value: 2 of 7 is
    // 1020 / 7 = 145, and (145 + 1) / 2 = 73.
    const auto part = [](uint32_t value, uint32_t most) { return (value * 510 / most + 1) / 2; };
    const uint32_t cube = part(i >> 5, 7) << 16 | part(i >> 2 & 7, 7) << 8 | part(i & 3, 3);
    const uint32_t expected = i < 10 ? kSystem[i] : i >= 246 ? kSystem[i - 236] : cube;
    EXPECT_EQ(uint32_t(colours[i].Red << 16 | colours[i].Green << 8 | colours[i].Blue), expected) << i;
  }
  const auto distance = [&](uint32_t i, uint32_t colour) {
    const int red = colours[i].Red - int(colour >> 16), green = colours[i].Green - int(colour >> 8 & 0xFF),
              blue = colours[i].Blue - int(colour & 0xFF);
    return red * red + green * green + blue * blue;
  };
  // A fixed row of 24 bits colours, the same in each run. Distances are compared and not indexes,
  // because two indexes may be equally near.
  for (uint32_t i = 0, colour = 77; i < 300; ++i, colour = (colour * 1664525 + 1013904223) & 0xFFFFFF) {
    const uint32_t found = PaletteNearestIndex(pdev->palette, colour);
    for (uint32_t k = 0; k < 256; ++k) ASSERT_LE(distance(found, colour), distance(k, colour)) << std::hex << colour;
  }
}

TEST_F(PaletteTest, GreysHaveEveryLevelOnce) {
  Start(1);
  for (uint32_t level = 0; level < 256; ++level) {
    EXPECT_EQ(session->miniport.Palette()[level].Blue, level);
    EXPECT_EQ(PaletteNearestIndex(pdev->palette, level * 0x10101), level);
  }
  // Brightness weighs the channels: green counts 0.587 of 255, about 150, and red 0.299, about 76.
  EXPECT_NEAR(PaletteNearestIndex(pdev->palette, 0x00FF00), 150, 2);  // as bright as the colour
  EXPECT_NEAR(PaletteNearestIndex(pdev->palette, 0xFF0000), 76, 2);
  session.reset();

  Start(2);
  const CDevPalette& palette = *pdev->palette;
  for (uint32_t level = 0; level < 256; ++level) {
    // Since all 256 levels are found again at their mapped index, no two of them can share one.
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
  // Bits 4 to 7 of a key are the pipe, and the bits from 12 on tell whose ramp it is. The four
  // keys go to pipes 0, 1, 0 and 1, so the later two replace what others set. With 0xFFFFF as the
  // owner, a lookup finds the pipe's last ramp.
  for (uint32_t key : {0x12345000u, 0xABCDE010u, 0x777000u, 0x12345010u}) {
    for (uint32_t i = 0; i < 1024; ++i) {
      ramps->red[i] = static_cast<uint16_t>(i * i / 20 + (key >> 12));
      ramps->green[i] = static_cast<uint16_t>(i * i / 30 + (key >> 12));
      ramps->blue[i] = static_cast<uint16_t>(i * i / 40 + (key >> 12));
    }
    const SetGammaRequest* sent = nullptr;
    // Looks at the request without changing the reply. The ramp of 1024 steps shrinks to 256, so
    // entry 85 belongs to step 85 * 1023 / 255 = 341. Outside, sent is compared with null and not
    // read, to show that a request was made.
    session->miniport.AlterReply(kRequestSetGammaRamp, [&](host::Reply& reply) {
      sent = static_cast<const SetGammaRequest*>(reply.input);
      for (const auto& [ramp, fine] : {std::pair{sent->ramp.red, ramps->red}, {sent->ramp.green, ramps->green},
                                       {sent->ramp.blue, ramps->blue}}) {
        EXPECT_EQ(ramp[255], fine[1023]);
        EXPECT_NEAR(ramp[85], fine[341], 1);
      }
      EXPECT_EQ((std::array{sent->target, sent->first, sent->count}),
                (std::array{0xFFFFF000 | (key >> 4 & 0xF) * 0x11, 0u, 256u}));
    });
    ASSERT_TRUE(GammaCacheStore(pdev->palette, key, ramps.get()));
    {
      const CDevLockGuard lock(pdev);
      ASSERT_TRUE(GammaRampReload(pdev->palette, pdev, key >> 4 & 0xF));
    }
    EXPECT_NE(sent, nullptr);
    ASSERT_TRUE(GammaCacheLookup(pdev->palette, 0xFFFFF000 | (key & 0xF0), known.get()));
    EXPECT_EQ(memcmp(known.get(), ramps.get(), sizeof *ramps), 0) << key;
  }
  EXPECT_FALSE(GammaCacheLookup(pdev->palette, 0x12345020, known.get()));
}
