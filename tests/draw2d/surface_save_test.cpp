/*
 * Checks that the pixels of kept surfaces outlive the surfaces themselves. A surface enters the
 * record through its restore function, gets a pattern and is saved together with the others; once
 * it is deleted, a new one of the same size takes the pixels back through the same function. Other
 * tests put depth surfaces into the record, or use one slot by itself with a surface of another
 * width or without memory. New surfaces are filled with 0xEE, which shows where nothing has been
 * written since.
 */
#include "driver/draw2d/surface_save.h"
#include "tests/session/surfaces.h"

namespace {

class SurfaceSave : public testing::Test {
 protected:
  struct Special {
    BOOL (*restore)(CSurfaceSaveRecord* record, CSurface* surface);
    uint32_t index;
    uint32_t format, width, height;
  };
  static constexpr Special kSpecials[] = {
      {SpecialSurfaceRestore0, kKeptBack, Format::A8R8G8B8, 40, 9},
      {SpecialSurfaceRestore1, kKeptThird, Format::R5G6B5, 33, 12},
      {SpecialSurfaceRestore2, kKeptBoth, Format::A8R8G8B8, 40, 9},
      {SpecialSurfaceRestore5, kKeptFilmBack, Format::A8R8G8B8, 200, 3},
      {SpecialSurfaceRestore6, kKeptSecondFilmBack, Format::R5G6B5, 33, 12},
      {SpecialSurfaceRestore7, kKeptSecondEyeBack, Format::A8R8G8B8, 40, 9},
  };

  // A surface of the client's, which knows no pixels yet.
  CSurface* Make(const Special& special, uint32_t wider = 0) {
    CSurface* surface = session.Create(special.format, special.width + wider, special.height).release();
    ForBytes(surface, [](uint8_t& byte, uint32_t) { byte = 0xEE; });
    return surface;
  }
  static void ForBytes(CSurface* surface, auto run) {
    uint8_t* pixels = SurfaceLock(surface, kLockReadWrite, nullptr);
    ASSERT_NE(pixels, nullptr);
    const uint32_t row = surface->width * surface->bytesPerPixel;
    // i counts the bytes of the picture without what lies between its rows. With rows of 66 bytes,
    // byte 70 is the fifth of the second row, pixels[pitch + 4].
    for (uint32_t i = 0; i < row * surface->height; ++i) run(pixels[i / row * SurfaceGetPitch(surface) + i % row], i);
    SurfaceUnlock(surface);
  }
  // 7 * 256 is 0 in a byte, so without i / 256 the pattern would repeat after 256 bytes and could
  // hide misplaced rows. index tells the surfaces apart.
  static uint8_t Pattern(uint32_t index, uint32_t i) { return static_cast<uint8_t>(index * 31 + i * 7 + i / 256); }

  SurfaceSession session{host::PlainProfile()};
  CSurfaceSaveRecord* record = session.pdev->surfaceSave;
};

}  // namespace

// Those that are left at the end go with the device.
TEST_F(SurfaceSave, SurfacesThatAreMadeAnewHaveTheirPixels) {
  for (const Special& special : kSpecials) {
    CSurface* surface = Make(special);
    EXPECT_TRUE(special.restore(record, surface));
    ASSERT_EQ(record->surfaces[special.index], surface);
    ForBytes(surface, [&](uint8_t& byte, uint32_t i) { byte = Pattern(special.index, i); });
  }
  EXPECT_TRUE(SurfaceSaveAll(record));
  for (const Special& special : kSpecials) {
    EXPECT_EQ(record->surfaces[special.index]->lockCount, 0u);
    // The old surface goes before the new one is made, so the pixels have to come from the slot.
    delete record->surfaces[special.index];
    CSurface* surface = Make(special);
    EXPECT_TRUE(special.restore(record, surface));
    EXPECT_EQ(surface->lockCount, 0u);
    uint32_t differences = 0;
    ForBytes(surface, [&](uint8_t& byte, uint32_t i) { differences += byte != Pattern(special.index, i); });
    EXPECT_EQ(differences, 0u) << special.index;
  }
  for (const SurfaceSaveSlot& slot : record->slots) EXPECT_EQ(slot.pixels, nullptr);
}

TEST_F(SurfaceSave, DepthsArentReadBack) {
  for (const KeptSurface kept : {kKeptDepth, kKeptAllOnes, kKeptSecondEyeDepth}) {
    // These have the format of the back buffer here: their place in the record decides, not the
    // format.
    record->surfaces[kept] = Make(kSpecials[0]);
    EXPECT_FALSE(SurfaceSaveAll(record)) << kept;
  }
}

TEST_F(SurfaceSave, PixelsThatFitNowhereAreDropped) {
  SurfaceSaveSlot slot = {};
  EXPECT_FALSE(SurfaceSaveSlotCapture(&slot, nullptr));
  const std::unique_ptr<CSurface> surface(Make(kSpecials[0])), wider(Make(kSpecials[0], 1));
  ForBytes(surface.get(), [](uint8_t& byte, uint32_t) { byte = 1; });
  ASSERT_TRUE(SurfaceSaveSlotCapture(&slot, surface.get()));
  // One column more is no failure, but the pixels are dropped and the surface keeps its 0xEE.
  EXPECT_TRUE(SurfaceSaveSlotRestore(&slot, wider.get()));
  EXPECT_EQ(slot.pixels, nullptr);
  ForBytes(wider.get(), [](uint8_t& byte, uint32_t) { ASSERT_EQ(byte, 0xEE); });

  // Nothing stale is left when a surface can't be read.
  ASSERT_TRUE(SurfaceSaveSlotCapture(&slot, surface.get()));
  GpuResourceReleaseMemory(surface.get());
  EXPECT_FALSE(SurfaceSaveSlotCapture(&slot, surface.get()));
  EXPECT_EQ(slot.pixels, nullptr);
}
