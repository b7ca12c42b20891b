// Applications use the driver's surfaces.
#include <list>
#include <random>

#include "host/engine/direct_draw.h"
#include "host/engine/direct_draw_device.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

// Runs whole applications against a loaded driver: they create surfaces, draw, flip, and then let
// go or are ended while still holding on. Start brings up one head of 200 by 120, and the tests
// reach it through Display(). Most checks compare pixels with a copy kept by the test, or free
// video memory before and after. TearDown unloads the driver and expects nothing left behind, so
// whatever a test creates must be gone by then.
class Applications : public testing::Test {
 protected:
  void Start(host::BoardProfile profile = host::PlainProfile(), uint32_t bits = 32) {
    // The one mode has to match the one that EnableHead asks for below. Both kinds of non-local
    // capability are added to whatever the profile brings.
    profile.miniport.modes = {{200, 120, 60}};
    profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    session = std::make_unique<Session>(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(200, 120, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
  }
  void TearDown() override {
    // What is left behind can be counted only after unloading, when the driver has had its chance
    // to free everything.
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
  host::Display& Display() { return *session->heads[0]; }

  std::unique_ptr<Session> session;
};

// All of them live at the same time, and each keeps its own pixels.
TEST_F(Applications, KeepPixelsInEveryAnnouncedFormat) {
  const host::BoardProfile kProfiles[] = {host::PlainProfile(), host::PlainProfile(1, 0x0401),
                                          host::EnginePagesProfile()};
  // Taken by reference, because the end of the loop tells the last profile by its address.
  for (const host::BoardProfile& profile : kProfiles) {
    const uint32_t chip = profile.board.chipWord;
    Start(profile);
    host::Process process;
    {
      host::DirectDraw directDraw(Display(), process);
      ASSERT_TRUE(directDraw.IsOpen());
      struct Image {
        std::shared_ptr<host::DrawSurface> surface;
        std::vector<uint32_t> pixels;
      };
      std::vector<Image> images;
      // The seed is fixed unless SEED is given, so a failure can be repeated.
      std::mt19937 random(3 + Given("SEED"));
      const host::DirectDrawDevice& device = *Display().DrawDevice();
      const auto make = [&](const host::SurfaceWish& wish) {
        SCOPED_TRACE(testing::Message() << "format " << wish.format->dwFourCC << ", " << wish.format->dwRGBBitCount
                                        << " bits, caps " << std::hex << wish.caps << ", chip " << chip);
        HRESULT why;
        Image image = {directDraw.Create(wish, &why), {}};
        if (!image.surface) {
          // A refusal is accepted for one reason alone: non-local memory has run out. In local
          // memory every format must succeed.
          EXPECT_TRUE(wish.caps & DDSCAPS_NONLOCALVIDMEM && why == DDERR_OUTOFVIDEOMEMORY) << why;
          return;
        }
        // Reading first gives the number of pixels, whatever the format. They are then replaced by
        // random ones.
        image.pixels = image.surface->Read();
        const uint32_t bytes = image.surface->Format().dwRGBBitCount / 8;
        // Values are cut to what a pixel holds: 16 bits give 0xFFFF. Four bytes are handled apart,
        // since a shift by 32 is undefined, and so are formats that state no bit count.
        for (uint32_t& pixel : image.pixels) pixel = random() & (bytes == 4 || !bytes ? ~0u : (1u << 8 * bytes) - 1);
        EXPECT_TRUE(image.pixels.empty() || image.surface->Write(image.pixels));
        images.push_back(image);
      };
      for (const DWORD place : {DDSCAPS_LOCALVIDMEM, DDSCAPS_NONLOCALVIDMEM}) {
        for (DWORD i = 0; i < device.HalInfo().lpD3DGlobalDriverData->dwNumTextureFormats; ++i) {
          const DDSURFACEDESC& format = device.HalInfo().lpD3DGlobalDriverData->lpTextureFormats[i];
          make({.width = 64, .height = 32, .format = format.ddpfPixelFormat, .caps = DDSCAPS_TEXTURE | place});
        }
        for (const DWORD code : device.FourCCs())
          make({.width = 70, .height = 30, .format = host::CodedFormat(code), .caps = DDSCAPS_OFFSCREENPLAIN | place});
      }
      // There are 15 texture formats, so textures alone make 30 in two places. More than that
      // needs coded surfaces as well.
      EXPECT_GT(images.size(), profile.miniport.hasEnginePages ? 18u : 30u);  // such pages are the engine's alone
      // Compared after the last one was written, so a surface that overlaps another shows here.
      // Comparing to true keeps whole pictures out of the message.
      for (Image& image : images)
        EXPECT_EQ(image.surface->Read() == image.pixels, true) << image.surface->Format().dwFourCC;
      if (profile.miniport.hasEnginePages) {  // elsewhere the runtime counts them
        const auto [total, free] = directDraw.Available(DDSCAPS_NONLOCALVIDMEM);
        EXPECT_TRUE(free && free < total) << free << " of " << total;
      }
    }
    // The surfaces and the DirectDraw object are gone by now, so this process ends in good order.
    // Other tests end it earlier.
    process.End();
    // Each profile needs a session of its own. The last one is left to the fixture, which calls
    // TearDown itself.
    if (&profile != &kProfiles[2]) TearDown();
  }
}

// Whoever creates surfaces, ends, or is refused: the desktop keeps its bitmaps, and the memory comes back.
TEST_F(Applications, LeaveTheDesktopAsItWas) {
  Start();
  host::Process process;
  // The second bitmap is kept by the engine and gets the same drawing, so it serves as the
  // expected picture at the end.
  host::Bitmap bitmap(Display(), 100, 100), plain(Display(), 100, 100, host::Keeper::Engine);
  host::Brush brush(host::MakeRgb(7, 8, 9));
  for (SURFOBJ* target : {bitmap.Object(), plain.Object()}) host::Canvas(*target).Fill({0, 0, 100, 100}, brush);
  host::DirectDraw desktop(Display());
  // Measured when the bitmaps already exist, so that their memory isn't mistaken for a leak.
  const uint32_t before = desktop.Available(DDSCAPS_LOCALVIDMEM).free;
  {
    host::DirectDraw directDraw(Display(), process);
    std::vector<std::shared_ptr<host::DrawSurface>> surfaces;
    HRESULT why;
    // The loop ends with an empty pointer in the list, so a size above 20 means at least 20 real
    // surfaces.
    do
      surfaces.push_back(directDraw.Create(
          {.width = 1000, .height = 1000, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_LOCALVIDMEM}, &why));
    while (surfaces.back());
    EXPECT_EQ(why, DDERR_OUTOFVIDEOMEMORY);
    EXPECT_GT(surfaces.size(), 20u);
    host::DrawSurface::Pixels pixels;
    // The lock is still held when the process ends, and mustn't keep the surface or its memory
    // alive.
    EXPECT_EQ(surfaces[0]->Lock(pixels), DD_OK);
    process.End();
    EXPECT_TRUE(surfaces[0]->IsLost());
  }
  EXPECT_EQ(desktop.Available(DDSCAPS_LOCALVIDMEM).free, before);
  EXPECT_EQ(host::Difference(*host::Read(bitmap), plain), "");
}

// However a full-screen application ends, the desktop is shown again and its bitmaps may lie in video memory.
TEST_F(Applications, GiveTheScreenBack) {
  Start();
  host::DirectDraw desktop(Display());
  const auto picture = [&] { return session->board.Look(0).pixels; };
  const auto paint = [&] {
    host::Brush ground(host::MakeRgb(90, 80, 70)), window(host::MakeRgb(7, 8, 9));
    host::Canvas canvas(*Display().Surface());
    canvas.Fill({0, 0, 200, 120}, ground);
    canvas.Fill({20, 10, 100, 110}, window);
  };
  paint();
  const auto before = picture();
  const uint32_t free = desktop.Available(DDSCAPS_LOCALVIDMEM).free;
  enum End { kRefused, kReleased, kKilled };
  // The second release comes after a killed process, and shows that the screen can be taken again.
  for (const End end : {kRefused, kReleased, kKilled, kReleased}) {
    SCOPED_TRACE(end);
    host::Process process;
    {
      host::DirectDraw directDraw(Display(), process);
      // One buffer takes 200 * 120 * 4 = 96000 bytes. With 1000000 free this asks for 10 + 1
      // buffers, or 1056000 bytes, which can't fit.
      const DWORD buffers = end == kRefused ? free / (200 * 120 * 4) + 1 : 2;
      HRESULT why;
      auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = buffers}, &why);
      ASSERT_EQ(why, end == kRefused ? DDERR_OUTOFVIDEOMEMORY : DD_OK);
      if (screen) {
        // While an application has the screen, new bitmaps don't go to the driver. The end of the
        // loop expects them there again.
        EXPECT_FALSE(host::Bitmap(Display(), 50, 50).IsDrivers());
        // Two back buffers and the screen make three, so three rounds of fill and flip overwrite
        // each of them, the desktop's too.
        for (const DWORD colour : {0xFF0000, 0x00FF00, 0x0000FF}) {
          EXPECT_EQ(screen->Back().Fill({0, 0, 200, 120}, colour), DD_OK);
          EXPECT_EQ(screen->Flip(), DD_OK);
        }
        host::DrawSurface::Pixels pixels;
        // Only the killed application locks a buffer, and it never unlocks it.
        EXPECT_TRUE(end != kKilled || screen->Back(1).Lock(pixels) == DD_OK);
        EXPECT_EQ(screen->Back().Fill({0, 0, 200, 120}, 0x123456), DD_OK);
      }
      // Ended while the screen object still lives. In the other cases leaving the block lets go of
      // it.
      if (end == kKilled) process.End();
    }
    session->board.Blank(0);
    // After a refusal nothing is painted again: the old picture must have stayed untouched.
    if (end != kRefused) paint();  // the desktop was one of the buffers
    EXPECT_TRUE(picture() == before);
    EXPECT_EQ(desktop.Available(DDSCAPS_LOCALVIDMEM).free, free);
    EXPECT_TRUE(host::Bitmap(Display(), 50, 50).IsDrivers());
  }
}

TEST_F(Applications, DrawPlainlyOnTheScreen) {
  Start();
  host::DirectDraw directDraw(Display());
  auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  ASSERT_TRUE(screen);
  host::Brush brush(host::MakeRgb(1, 2, 3));
  {
    auto bitmap = screen->Derive();
    ASSERT_TRUE(bitmap);
    host::Canvas(*bitmap).Fill({50, 60, 150, 100}, brush);
  }
  // The pixel at 140, 70 lies inside the filled rectangle, and a row has 200 pixels.
  EXPECT_EQ(screen->Read()[70 * 200 + 140], 0x010203u);
  screen.reset();
  // Read from the board this time, since the drawing must stay on the screen after the surface is
  // released.
  EXPECT_EQ(host::NarrowColour(session->board.Look(0).At(140, 70)), 0x010203u);

  // On a buffer, too. Whoever asks then whether it may be flipped to isn't put off for ever.
  screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 1});
  ASSERT_TRUE(screen);
  auto bitmap = screen->Back().Derive();
  ASSERT_TRUE(bitmap);
  host::Canvas(*bitmap).Fill({50, 60, 150, 100}, brush);
  // The derived bitmap is still held here. The bound turns an endless wait into a failure.
  for (int asked = 0; screen->Back().FlipStatus(DDGFS_CANFLIP) != DD_OK; ++asked) ASSERT_LT(asked, 100);
  bitmap.reset();
  EXPECT_EQ(screen->Back().Read()[70 * 200 + 140], 0x010203u);
}

// The small ones share a block of memory.
TEST_F(Applications, DrawPlainlyOnSingleLevels) {
  Start();
  host::DirectDraw directDraw(Display());
  constexpr uint32_t kLevels = 7;
  const auto texture = directDraw.Create({.width = 64, .height = 64, .caps = DDSCAPS_TEXTURE, .levels = kLevels});
  ASSERT_TRUE(texture);
  // Level 0 is the texture itself, and level i hangs behind it as buffer i - 1. Seven levels lead
  // from 64 down to 64 >> 6 = 1.
  const auto level = [&](uint32_t i) -> host::DrawSurface& { return i ? texture->Back(i - 1) : *texture; };
  std::vector<uint32_t> expected[kLevels];
  for (uint32_t i = 0; i < kLevels; ++i) {
    expected[i].assign((64 >> i) * (64 >> i), 0);
    ASSERT_TRUE(level(i).Write(expected[i]));
  }
  for (uint32_t i = 0; i < kLevels; ++i) {
    const auto bitmap = level(i).Derive();
    // Such a level keeps the zeros written before, and is still compared below.
    if (!bitmap) continue;  // the engine has other ways
    host::Brush brush(host::MakeRgb(0, 0, i + 1));
    host::Canvas(*bitmap).Fill({0, 0, 64 >> i, 64 >> i}, brush);
    expected[i].assign(expected[i].size(), i + 1);
  }
  // Read after the last drawing, so that a fill which spills into a neighbour in the same block is
  // noticed.
  for (uint32_t i = 0; i < kLevels; ++i) EXPECT_EQ(level(i).Read(), expected[i]) << i;
}

TEST_F(Applications, GiveSpritesTheirKeyWithTheirMemory) {
  Start();
  host::DirectDraw directDraw(Display());
  constexpr RECTL kWhole = {0, 0, 4, 1};
  auto sprite = directDraw.Create({.width = 4, .height = 1, .sourceKey = DDCOLORKEY{5, 5}});
  auto picture = directDraw.Create({.width = 4, .height = 1});
  ASSERT_TRUE(sprite && picture && sprite->Write({1, 5, 2, 5}) && picture->Write({6, 7, 8, 9}));
  // The blit names no colour, so the key 5 must come from the sprite's creation. Of 1, 5, 2, 5 the
  // fives are left out, and 7 and 9 of the picture stay.
  EXPECT_EQ(picture->Blt(kWhole, *sprite, kWhole, {.key = host::Blit::Key::Sources}), DD_OK);
  EXPECT_EQ(picture->Read(), (std::vector<uint32_t>{1, 7, 2, 9}));
}

TEST_F(Applications, SeeADoubledDesktopInItsOwnPixels) {
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.shown = {kSurfaceDoubled};
  Start(profile);
  host::DirectDraw directDraw(Display());
  auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  ASSERT_TRUE(screen);
  // The mode has 200 by 120 pixels. Doubled both ways, the desktop has 100 by 60 of its own.
  EXPECT_EQ(screen->Read().size(), 100u * 60);
}

}  // namespace
