// Surfaces of applications come and go.
#include "driver/ddvideo/create_surface.h"

#include <cstring>
#include <optional>
#include <random>
#include <set>

#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/dd_driver.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/ddvideo/overlay/presenter.h"
#include "driver/ddvideo/overlay/unit_overlay.h"
#include "driver/display/display_head.h"
#include "driver/display/flip_controller.h"
#include "driver/memory/vidmem_layout.h"
#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "tests/ddvideo/application_surfaces.h"
#include "tests/random.h"
#include "tests/session/surfaces.h"

namespace {

// Calls the driver's DirectDraw surface callbacks as the runtime would and compares answers,
// descriptions, pixels and free memory with what is expected. The fixture loads a session, turns
// on head 0 and passes lists of surfaces to create and destroy; the free memory measured before
// and after shows what was not given back. Further tests build sessions of their own for small
// boards, large desktops and the formats that the driver announces. Where a test reaches past the
// callbacks to a CSurface of the fixture's session, it takes the device lock first. Surfaces have
// to be destroyed before the session is unloaded, because the teardown expects nothing to be left.
constexpr uint32_t kWidth = 200, kHeight = 120;

// Start is called by each test and not by the framework, since tests choose the size and depth of
// the desktop and one of them starts three sessions in a row. The helpers depend on what it
// stores: before Start, pdev is null and directDraw names no device.
class CreateSurface : public testing::Test {
 protected:
  // The board offers just the one mode that is then asked for, so the size in the profile and the
  // size in EnableHead have to stay the same. A failed ASSERT leaves this function and not the
  // test that called it; the test would then go on with a null pdev.
  void Start(uint32_t width = kWidth, uint32_t height = kHeight, uint32_t bits = 32) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{width, height, 60}};
    session = std::make_unique<Session>(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(width, height, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    pdev = session->Pdev();
    // The callbacks receive directDraw and no pdev, so this handle is their way to the device. It
    // has to be set again with each session, because a handle of the previous one would name a
    // device that is gone.
    directDraw.dhpdev = HandleOf(pdev);
  }
  // What is left is asked after Unload, when the driver had its chance to release everything.
  // MayTakeAPartOfTheDesktop also calls this by hand between two sessions.
  void TearDown() override {
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  // Asks without creating anything. The answer starts as E_FAIL, so a callback that claims to have
  // handled the call but writes no result is noticed by the comparison in the test.
  HRESULT CanCreate(DWORD width, DWORD height, const DDPIXELFORMAT& format, DWORD caps) {
    DDSURFACEDESC description = Describe(width, height, format, caps);
    DD_CANCREATESURFACEDATA data = {&directDraw, &description, TRUE, E_FAIL, nullptr};
    EXPECT_EQ(DdCanCreateSurface(&data), DDHAL_DRIVER_HANDLED);
    return data.ddRVal;
  }
  // Describes the whole list by its first surface, so the list mustn't be empty. The description
  // is the fixture's member and not a local, because the driver writes flags into it which
  // TellsTheRuntimeWhatItGot reads afterwards.
  HRESULT Create(ApplicationSurfaces& application) {
    const DD_SURFACE_GLOBAL& first = *application.list[0]->lpGbl;
    description = Describe(first.wWidth, first.wHeight, first.ddpfSurface, application.list[0]->ddsCaps.dwCaps);
    DD_CREATESURFACEDATA data = {&directDraw, &description, application.list.data(), application.list.size(),
                                 E_FAIL,      nullptr};
    EXPECT_EQ(DdCreateSurface(&data), DDHAL_DRIVER_HANDLED);
    return data.ddRVal;
  }
  // Works for lists whose creation was refused and for surfaces that are gone already: the
  // callback has to answer DD_OK for these, too, and leave no driver surface attached. Tests
  // therefore call it without looking at the result of Create. The entries stay in the list, so
  // the same list can be created again.
  void Destroy(ApplicationSurfaces& application) {
    for (DD_SURFACE_LOCAL* local : application.list) {
      DD_DESTROYSURFACEDATA data = {&directDraw, local, E_FAIL, nullptr};
      EXPECT_EQ(DdDestroySurface(&data), DDHAL_DRIVER_HANDLED);
      EXPECT_EQ(data.ddRVal, DD_OK);
      EXPECT_EQ(DdSurfaceOf(local), nullptr);
    }
  }
  // Counts bytes of local video memory. Tests take the number before their first surface and
  // expect exactly the same one after the last is destroyed, so even a small block that stays
  // behind is seen.
  uint32_t Free() const { return VidMemLocalFree(pdev->vidMem->layout, 0, TRUE); }

  // Sets neither DDSD_PITCH nor DDSD_LINEARSIZE, so if one of them is there after a creation, the
  // driver has put it there.
  static DDSURFACEDESC Describe(DWORD width, DWORD height, const DDPIXELFORMAT& format, DWORD caps) {
    DDSURFACEDESC description = {};
    description.dwSize = sizeof(description);
    description.dwFlags = DDSD_CAPS | DDSD_WIDTH | DDSD_HEIGHT | DDSD_PIXELFORMAT;
    description.dwWidth = width;
    description.dwHeight = height;
    description.ddpfPixelFormat = format;
    description.ddsCaps.dwCaps = caps;
    return description;
  }

  std::unique_ptr<Session> session;
  // Belongs to the session and is of no use once that is unloaded; Start fetches the new one.
  CPdev* pdev = nullptr;
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  DDSURFACEDESC description = {};
};

// The rows stand in pairs around the limits: 8160 is accepted in both directions, 8161 in neither,
// while targets and textures are refused at smaller sizes already. The unknown colour masks give
// the same error with and without DDSCAPS_NONLOCALVIDMEM, so the format is judged before the
// place. YUY2 outside local memory is a known format, and its refusal is about memory instead.
TEST_F(CreateSurface, IsAskedForBefore) {
  Start();
  struct Case {
    DWORD width, height;
    DDPIXELFORMAT format;
    DWORD caps;
    HRESULT answer;
  };
  const Case cases[] = {
      {64, 64, kTrueColour, DDSCAPS_OFFSCREENPLAIN, DD_OK},
      {8160, 8160, kTrueColour, DDSCAPS_OFFSCREENPLAIN, DD_OK},
      {8161, 64, kTrueColour, DDSCAPS_OFFSCREENPLAIN, DDERR_TOOBIGWIDTH},
      {64, 8161, kTrueColour, DDSCAPS_OFFSCREENPLAIN, DDERR_TOOBIGHEIGHT},
      {4065, 64, kTrueColour, DDSCAPS_3DDEVICE, DDERR_TOOBIGWIDTH},
      {2049, 64, kTrueColour, DDSCAPS_TEXTURE, DDERR_TOOBIGWIDTH},
      {64, 2049, Coded(FourCC("DXT1")), DDSCAPS_TEXTURE, DDERR_TOOBIGHEIGHT},
      {64, 64, Rgb(32, 1, 2, 4), DDSCAPS_OFFSCREENPLAIN, DDERR_INVALIDPIXELFORMAT},
      {64, 64, Rgb(32, 1, 2, 4), DDSCAPS_OFFSCREENPLAIN | DDSCAPS_NONLOCALVIDMEM, DDERR_INVALIDPIXELFORMAT},
      {64, 64, Coded(FourCC("YUY2")), DDSCAPS_OFFSCREENPLAIN | DDSCAPS_NONLOCALVIDMEM, DDERR_OUTOFVIDEOMEMORY},
      {64, 64, Coded(FourCC("YUY2")), DDSCAPS_OVERLAY, DD_OK},
      {64, 64, Coded(FourCC("DXT1")), DDSCAPS_OVERLAY, DDERR_INVALIDPIXELFORMAT},
      {64, 64, Coded(FourCC("YUY2")), DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT, DDERR_OUTOFVIDEOMEMORY},  // there is none
      {64, 64, Coded(FourCC("QVL0")), DDSCAPS_OFFSCREENPLAIN, DD_OK},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << test.width << " x " << test.height << ", caps " << std::hex << test.caps);
    EXPECT_EQ(CanCreate(test.width, test.height, test.format, test.caps), test.answer);
  }
}

// The expected numbers follow from the rows. 65 pixels of 16 bits take 130 bytes and get a pitch
// of 256, 100 bytes get 128, and 720 pixels of YUY2 take 1440 bytes and get 2048. Compressed
// images count blocks of 4 x 4 pixels: 2 x 2 in DXT1 still needs one block of 8 bytes, and 64 x 32
// in DXT5 has 16 x 8 blocks of 16 bytes, which makes 2048.
TEST_F(CreateSurface, TellsTheRuntimeWhatItGot) {
  Start();
  const uint32_t before = Free();
  struct Case {
    uint32_t width, height;
    DDPIXELFORMAT format;
    DWORD caps;
    LONG pitch;  // or size of compressed images
  };
  const Case cases[] = {
      {64, 64, kTrueColour, DDSCAPS_OFFSCREENPLAIN, 256},
      {65, 3, Rgb(16, 0xF800, 0x7E0, 0x1F), DDSCAPS_OFFSCREENPLAIN, 256},
      {100, 50, Rgb(8, 0, 0, 0), DDSCAPS_OFFSCREENPLAIN, 128},
      {64, 64, Depth(16, 0xFFFF), DDSCAPS_ZBUFFER, 128},
      {64, 64, kTrueColour, DDSCAPS_3DDEVICE | DDSCAPS_OFFSCREENPLAIN, 256},
      {2, 2, Coded(FourCC("DXT1")), DDSCAPS_TEXTURE, 8},
      {64, 32, Coded(FourCC("DXT5")), DDSCAPS_TEXTURE, 2048},
      {720, 576, Coded(FourCC("YUY2")), DDSCAPS_OFFSCREENPLAIN, 2048},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << test.width << " x " << test.height << ", " << test.format.dwRGBBitCount
                                    << " bits");
    ApplicationSurfaces application;
    const ApplicationSurfaces::Surface& surface =
        application.Add(test.width, test.height, test.format, test.caps | DDSCAPS_VIDEOMEMORY);
    ASSERT_EQ(Create(application), DD_OK);
    // The request says DDSCAPS_VIDEOMEMORY and leaves open which kind. The driver has to write its
    // choice into the caps of the surface.
    EXPECT_TRUE(surface.local.ddsCaps.dwCaps & DDSCAPS_LOCALVIDMEM);
    EXPECT_NE(surface.global.fpVidMem, 0u);
    // lPitch and dwLinearSize share their storage in DD_SURFACE_GLOBAL, so this one comparison
    // serves plain and compressed images alike.
    EXPECT_EQ(surface.global.lPitch, test.pitch);
    const bool isCompressed = DdSurfaceOf(&surface.local)->format->formatClass == kFormatCompressed;
    // Exactly one of the two flags has to be set. With both or with none, the runtime couldn't
    // tell how to read the shared field.
    EXPECT_EQ(description.dwFlags & (DDSD_PITCH | DDSD_LINEARSIZE), isCompressed ? DDSD_LINEARSIZE : DDSD_PITCH);
    EXPECT_LT(Free(), before);
    Destroy(application);
    EXPECT_EQ(Free(), before);
  }
}

// A harmless surface comes first in each list, so the refusal happens when something has been
// asked for already and the first one must be given back. The height of 0xFFFFFFFF makes the size
// overflow: at 4 bytes a row, it wraps to 0xFFFFFFFC in 32 bits. 16383 x 16383 doesn't wrap, but
// takes 1,073,610,756 bytes.
TEST_F(CreateSurface, RefusesWhatNoMemoryHolds) {
  Start();
  const uint32_t before = Free();
  for (const auto& [width, height] :
       {std::pair{0u, 64u}, {64u, 0u}, {16384u, 1u}, {1u, 0xFFFFFFFFu}, {16383u, 16383u}}) {
    ApplicationSurfaces application;
    application.Add(64, 64, kTrueColour, DDSCAPS_OFFSCREENPLAIN);
    application.Add(width, height, kTrueColour, DDSCAPS_OFFSCREENPLAIN);
    EXPECT_EQ(Create(application), DDERR_OUTOFVIDEOMEMORY);
    // Measured before Destroy, so it is the refused creation itself that has to return the memory,
    // and not the cleanup after it.
    EXPECT_EQ(Free(), before);
    Destroy(application);
  }
}

// The screen's back buffers put the head into another mode. The last one to go ends it, also when not all of them came.
TEST_F(CreateSurface, FlipsAsLongAsThereAreBackBuffers) {
  Start();
  const uint32_t before = Free();
  // A reference and not a copy: each check below reads what the head says at that moment.
  const uint32_t& isFlipping = pdev->displayHead->isFlipping;
  ApplicationSurfaces application;
  for (int i = 0; i < 2; ++i) application.Add(kWidth, kHeight, kTrueColour, DDSCAPS_FLIP | DDSCAPS_BACKBUFFER);
  ASSERT_EQ(Create(application), DD_OK);
  // One of the two back buffers goes by hand, and the head must go on flipping for the other.
  // Destroy then passes over the whole list, so this first surface is destroyed a second time,
  // which must still be answered with DD_OK and must not end anything twice.
  DD_DESTROYSURFACEDATA data = {&directDraw, application.list[0], E_FAIL, nullptr};
  DdDestroySurface(&data);
  EXPECT_TRUE(isFlipping);
  Destroy(application);
  EXPECT_FALSE(isFlipping);
  EXPECT_EQ(Free(), before);

  // A back buffer takes 200 x 120 x 4 = 96,000 bytes. The list, which still has its two entries
  // from above, grows until it wants at least as much as was free. Each buffer alone would fit, so
  // the refusal comes after others of the list have been placed, and both the flipping and their
  // memory have to be taken back.
  while (application.list.size() * kWidth * kHeight * 4 < before)
    application.Add(kWidth, kHeight, kTrueColour, DDSCAPS_FLIP | DDSCAPS_BACKBUFFER);
  EXPECT_EQ(Create(application), DDERR_OUTOFVIDEOMEMORY);
  EXPECT_FALSE(isFlipping);
  EXPECT_EQ(Free(), before);
}

// The memory of what is shown, or about to be, stays until the desktop is there again.
TEST_F(CreateSurface, LeavesTheScreenBeforeItGoes) {
  Start();
  const host::Rgb kDesktop = host::MakeRgb(0, 64, 128);
  host::Brush brush(kDesktop);
  host::Canvas(*session->heads[0]->Surface()).Fill({0, 0, kWidth, kHeight}, brush);
  // Looks at what the head puts out and not at the memory of the desktop, so it tells which image
  // is being scanned. One pixel is enough, since the desktop has a single colour and the back
  // buffers are expected to show 0.
  const auto shown = [&] { return host::NarrowColour(session->board.Look(0).At(7, 7)); };
  const uint32_t desktop = shown();
  enum State { kAboutTo, kShown, kLeaving, kAsleep };
  for (const State state : {kAboutTo, kShown, kLeaving, kAsleep}) {
    SCOPED_TRACE(state);
    const bool isShown = state == kShown || state == kLeaving;
    ApplicationSurfaces application;
    for (int i = 0; i < 2; ++i) application.Add(kWidth, kHeight, kTrueColour, DDSCAPS_FLIP | DDSCAPS_BACKBUFFER);
    ASSERT_EQ(Create(application), DD_OK);
    // Holds the bytes that are free while both buffers exist. The frame callback compares with it:
    // a different number would mean that the buffers' memory was given back.
    const uint32_t used = Free();
    {
      const CDevLockGuard lock(pdev);
      ScreenFlip flip = {DdSurfaceOf(application.list[0])};
      flip.flags = ScreenFlip::HasInterval;
      // The interval keeps the flip waiting for some frames. For the states that don't wait for it
      // below, the desktop is therefore still shown when the buffers are destroyed.
      flip.interval = 3;
      ASSERT_TRUE(FlipControllerRequest(HeadFlips(pdev), flip));
      while (isShown && FlipControllerIsPending(HeadFlips(pdev), nullptr, kFlipDesktop)) KernelPause("test: flip");
      EXPECT_EQ(shown(), isShown ? 0 : desktop);
      // Without a surface the request goes by address. The desktop's is taken from the placement
      // word without its two low bits.
      flip.surface = nullptr;
      flip.address = pdev->primaryPlacement & ~3u;
      EXPECT_TRUE(state != kLeaving || FlipControllerRequest(HeadFlips(pdev), flip));
    }
    // Runs for each frame, also for those that pass while Destroy is at work, and so catches an
    // early release that would be over when Destroy returns. It refers to locals of this round and
    // has to be taken off again before the round ends.
    session->board.OnFrame([&](uint32_t) {
      // Nobody gets the memory while it is seen.
      EXPECT_TRUE(shown() == desktop || Free() == used);
    });
    const uint32_t control = session->board.Load(PipeControl(0));
    // With the pipe off, the flip that is requested can't be waited for in the usual way. Destroy
    // has to come back all the same.
    if (state == kAsleep) session->board.Store(PipeControl(0), control & ~kPipeEnable);
    Destroy(application);
    EXPECT_TRUE(state == kAsleep || shown() == desktop);
    // Reads the register again and sets the one bit, instead of writing back the value saved
    // before, so that other bits changed during Destroy are kept.
    if (state == kAsleep) session->board.Store(PipeControl(0), session->board.Load(PipeControl(0)) | kPipeEnable);
    // Has to come before the next round: the callback refers to variables that end with this one.
    session->board.OnFrame({});
    session->board.Blank(0);
    EXPECT_EQ(shown(), desktop);
  }
}

// The primary surface is 63 x 3 on a desktop of 200 x 120. Locking and unlocking it for writing,
// without changing a byte, mustn't alter any pixel of the screen, neither within the small part
// nor beside or below it.
TEST_F(CreateSurface, LeavesTheDesktopAroundIt) {
  Start();
  host::Canvas canvas(*session->heads[0]->Surface());
  for (LONG y = 0; y < 6; ++y) {
    // Each row has its own shade of red, so an image written back with a wrong pitch or a row too
    // low would be seen.
    host::Brush brush(host::MakeRgb(y, 100, 0));
    canvas.Fill({0, y, kWidth, y + 1}, brush);
  }
  const std::vector<uint32_t> before = session->board.Look(0).pixels;
  ApplicationSurfaces application;
  application.Add(63, 3, kTrueColour, DDSCAPS_PRIMARYSURFACE | DDSCAPS_VIDEOMEMORY);
  ASSERT_EQ(Create(application), DD_OK);
  {
    const CDevLockGuard lock(pdev);
    for (int i = 0; i < 2; ++i) {
      ASSERT_TRUE(SurfaceLock(DdSurfaceOf(application.list[0]), kLockReadWrite, nullptr));
      SurfaceUnlock(DdSurfaceOf(application.list[0]));
    }
  }
  EXPECT_TRUE(session->board.Look(0).pixels == before);
  Destroy(application);
}

// Fills the small primary surface through the Blt callback and looks at the whole screen. A pitch
// taken from the 60 columns of the part instead of the desktop's would put pixels outside it. Each
// colour depth gets a session of its own.
TEST_F(CreateSurface, MayTakeAPartOfTheDesktop) {
  constexpr LONG kPartWidth = 60, kPartHeight = 35;
  for (const uint32_t bits : {8u, 16u, 32u}) {
    Start(kWidth, kHeight, bits);
    host::Brush black(0);
    host::Canvas(*session->heads[0]->Surface()).Fill({0, 0, kWidth, kHeight}, black);
    ApplicationSurfaces application;
    // The format has to agree with the desktop's depth, because a primary surface in another one
    // is refused, as ShowsTheDesktopOnlyInColours checks.
    const DDPIXELFORMAT format = bits == 8 ? Rgb(8, 0, 0, 0) : bits == 16 ? Rgb(16, 0xF800, 0x7E0, 0x1F) : kTrueColour;
    application.Add(kPartWidth, kPartHeight, format, DDSCAPS_PRIMARYSURFACE | DDSCAPS_VIDEOMEMORY);
    ASSERT_EQ(Create(application), DD_OK);
    DD_BLTDATA data = {};
    data.lpDD = &directDraw;
    data.lpDDDestSurface = application.list[0];
    data.rDest = {0, 0, kPartWidth, kPartHeight};
    data.dwFlags = DDBLT_COLORFILL;
    // All bits are set, so the same value is a colour other than black in 8, 16 and 32 bits.
    data.bltFX.dwFillColor = ~0u;
    EXPECT_EQ(DdBlt(&data), DDHAL_DRIVER_HANDLED);
    const host::Picture shown = session->board.Look(0);
    for (LONG y = 0; y < LONG(kHeight); ++y)
      for (LONG x = 0; x < LONG(kWidth); ++x)
        ASSERT_EQ(host::NarrowColour(shown.At(x, y)) != 0, x < kPartWidth && y < kPartHeight)
            << bits << " bits: " << x << ", " << y;
    Destroy(application);
    // Start replaces the session without unloading it, so the first two are taken down here. The
    // last one is left to the framework, which calls TearDown itself after the test.
    if (bits != 32) TearDown();
  }
}

// Fills the memory with bitmaps of the desktop, then creates surfaces until one is refused. The
// bitmaps have to make room, and their pictures must survive the move.
TEST_F(CreateSurface, DrivesOutTheDesktopsBitmapsWithTheirPictures) {
  Start();
  constexpr LONG kSide = 600;
  struct Picture {
    // Holds the same picture twice: one bitmap that the driver keeps and one that the engine
    // keeps. The second is never in video memory's way and serves as the reference at the end.
    explicit Picture(host::Display& display)
        : bitmap(display, kSide, kSide), plain(display, kSide, kSide, host::Keeper::Engine) {}
    host::Bitmap bitmap, plain;
  };
  std::list<Picture> pictures;
  for (int i = 0; i < 10; ++i) {
    Picture& picture = pictures.emplace_back(*session->heads[0]);
    // If the driver didn't hold the bitmap from the start, nothing could be driven out and the
    // test would prove nothing.
    ASSERT_TRUE(picture.bitmap.IsDrivers());
    for (SURFOBJ* target : {picture.bitmap.Object(), picture.plain.Object()}) {
      host::Canvas canvas(*target);
      for (LONG j = 0; j < 20; ++j) {
        // Colour and rectangle change with both counters, so the pictures differ from one another
        // and have many edges. The parts stay within a byte: at i = 9 and j = 19 they are 180, 228
        // and 84.
        host::Brush brush(host::MakeRgb(i * 20, j * 12, 255 - j * i));
        canvas.Fill({j * 7, j * 9, kSide - j * 11, kSide - j * 5}, brush);
      }
    }
  }
  DD_GETAVAILDRIVERMEMORYDATA available = {};
  available.lpDD = &directDraw;
  available.DDSCaps.dwCaps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_LOCALVIDMEM;
  EXPECT_EQ(DdGetAvailDriverMemory(&available), DDHAL_DRIVER_HANDLED);
  // What the bitmaps occupy counts as available, since they can leave: 10 x 600 x 600 x 4 =
  // 14,400,000 bytes on top of what is really free.
  EXPECT_GE(available.dwFree, Free() + 10 * kSide * kSide * 4);
  EXPECT_GE(available.dwTotal, available.dwFree);

  std::list<ApplicationSurfaces> applications;
  uint32_t bytes = 0;
  // Each round asks for 512 x 512 x 4 bytes, which is one megabyte. The loop ends with the first
  // refusal, so the last entry of the list holds no surface although its bytes are counted;
  // Destroy below accepts it like the others.
  do {
    ApplicationSurfaces& application = applications.emplace_back();
    application.Add(512, 512, kTrueColour, DDSCAPS_OFFSCREENPLAIN | DDSCAPS_LOCALVIDMEM);
    bytes += 512 * 512 * 4;
  } while (Create(applications.back()) == DD_OK);
  // The driver must be able to keep what it promised: at least about nine tenths of the announced
  // bytes have to be found, with the rest left for gaps and rounding.
  EXPECT_GT(bytes, available.dwFree * 9 / 10);
  for (Picture& picture : pictures) EXPECT_EQ(host::Difference(*host::Read(picture.bitmap), picture.plain), "");
  for (ApplicationSurfaces& application : applications) Destroy(application);
}

// Each use has its own part of the memory, and the screen and the 2D engine can't show what only the 3D engine reads.
TEST(CreateSurfaces, AskForTheMemoryOfTheirUse) {
  constexpr uint32_t kBoth = kSurfaceLocal | kSurfaceNonLocal;
  constexpr DWORD kTexture = DDSCAPS_TEXTURE, kFlip = DDSCAPS_FLIP | DDSCAPS_BACKBUFFER,
                  kPlain = DDSCAPS_OFFSCREENPLAIN;
  constexpr DDPIXELFORMAT kHighColour = Rgb(16, 0xF800, 0x7E0, 0x1F), kFilm = Coded(FourCC("YUY2"));
  using Options = std::map<std::string, uint32_t>;
  // The caps go in; column, flags and usage are what the request must hold afterwards. The options
  // are settings which the driver has to be started with for this row.
  struct Case {
    const char* name;
    DDPIXELFORMAT format;
    DWORD caps, caps2;
    uint32_t column, flags, usage = 0;
    Options options = {};
  };
  const Case cases[] = {
      {"image", kTrueColour, kPlain, 0, kColumnPlain, kBoth},
      {"local image", kTrueColour, kPlain | DDSCAPS_LOCALVIDMEM, 0, kColumnPlain, kSurfaceLocal},
      {"non-local image", kTrueColour, kPlain | DDSCAPS_NONLOCALVIDMEM, 0, kColumnPlain, kSurfaceNonLocal},
      {"depths", Depth(16, 0xFFFF), DDSCAPS_ZBUFFER, 0, kColumnDepth, kSurfaceLocal},
      {"back buffer", kTrueColour, kFlip, 0, kColumnFlip, kSurfaceLocal},
      {"target", kTrueColour, kFlip | DDSCAPS_3DDEVICE, 0, kColumnTarget, kSurfaceLocal},
      {"target without locks", kTrueColour, DDSCAPS_3DDEVICE, DDSCAPS2_NOTUSERLOCKABLE, kColumnTarget, kSurfaceLocal,
       kUseUnlocked},
      {"target and texture", kHighColour, kTexture | DDSCAPS_3DDEVICE, 0, kColumnTarget, kSurfaceLocal},
      {"texture", kTrueColour, kTexture, 0, kColumnTexture, kBoth},
      {"texture of 16 bits", kHighColour, kTexture, 0, kColumnTiledTexture, kBoth},
      {"texture of 16 bits on the screen", kHighColour, kTexture | kFlip, 0, kColumnFlip, kSurfaceLocal},
      {"film as texture", kFilm, kTexture, 0, kColumnTexture, kBoth},
      {"changing texture", kTrueColour, kTexture, DDSCAPS2_HINTDYNAMIC, kColumnTexture, kBoth,
       kUseLinearLocks | kUseDynamic},
      {"changing texture of 16 bits", kHighColour, kTexture, DDSCAPS2_HINTDYNAMIC, kColumnTiledTexture, kBoth,
       kUseDynamic},
      {"somebody's bytes", Rgb(8, 0xFF0000, 0xFF00, 0xFF, 0x88000000), kPlain, 0, kColumnPlain,
       kBoth | kSurfaceAsBuffer},
      {"texture in plain order", kHighColour, kTexture, 0, kColumnTexture, kBoth, 0, Options{{"3D.UseTextiled", 0}}},
      {"texture outside", kTrueColour, kTexture, 0, kColumnTexture, kSurfaceNonLocal, 0,
       Options{{"3D.ForceAGPTextures", 1}}},
      {"target and texture, textures outside", kTrueColour, kTexture | DDSCAPS_3DDEVICE, 0, kColumnTarget,
       kSurfaceLocal, 0, Options{{"3D.ForceAGPTextures", 1}}},
      {"packed film", kFilm, kPlain, 0, kColumnPlain, kBoth | kSurfacePackedImage, 0,
       Options{{"DirectX.OffscreenPlainYUY2ForcePitchEqualToWidth", 1}}},
  };
  std::optional<SurfaceSession> session;
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    // Rows without options share one session, and a row with options gets a new one. The session
    // stays after its row, so rows without options have to stand before the others; behind them,
    // they would run with the settings of the row before.
    if (!session || !test.options.empty()) session.emplace(host::PlainProfile(), test.options);
    ApplicationSurfaces application;
    const DD_SURFACE_LOCAL& local = application.Add(100, 50, test.format, test.caps, test.caps2).local;
    DDSURFACEDESC description = {};
    description.ddsCaps.dwCaps = test.caps;
    CSurfaceRequest request;
    request.format = FormatForSurface(session->pdev->adapter->formats, test.format);
    // An unknown format would end in a null pointer that DdFillSurfaceRequest shouldn't be given,
    // so the test stops here.
    ASSERT_NE(request.format, nullptr);
    request.width = 100;
    request.height = 50;
    DdFillSurfaceRequest(session->pdev, local, description, &request);
    EXPECT_EQ(request.column, test.column);
    EXPECT_EQ(request.flags, test.flags);
    EXPECT_EQ(request.usageWord, test.usage);
  }
}

// Small boards have one memory, and the machine may have none for them.
TEST(CreateSurfaceOnSmallBoards, ServesEveryUse) {
  struct Case { const char* name; DDPIXELFORMAT format; DWORD caps, caps2 = 0; };
  constexpr DWORD kTexture = DDSCAPS_TEXTURE;
  const Case cases[] = {{"image", kTrueColour, DDSCAPS_OFFSCREENPLAIN},
                        {"depths", Depth(16, 0xFFFF), DDSCAPS_ZBUFFER},
                        {"target", kTrueColour, DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE},
                        {"texture", kTrueColour, kTexture},
                        {"texture of 16 bits", Rgb(16, 0xF800, 0x7E0, 0x1F), kTexture},
                        {"changing texture", kTrueColour, kTexture, DDSCAPS2_HINTDYNAMIC},
                        {"film", Coded(FourCC("YUY2")), DDSCAPS_OVERLAY},
                        {"picture over the desktop", kTrueColour, DDSCAPS_OVERLAY | DDSCAPS_LIVEVIDEO},
                        {"film from a camera", Coded(FourCC("YUY2")), DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT}};
  for (const uint32_t chip : {0x0001, 0x0401}) {
    host::BoardProfile profile = host::PlainProfile(1, chip);
    profile.board.secondBytes = 0;
    Session session(profile);
    // Set before Load, so that it is there when the driver starts. The film from a camera depends
    // on it: without the option, IsAskedForBefore expects an overlay with DDSCAPS_VIDEOPORT to be
    // refused.
    session.miniport.SetOption("DirectX.VPEEnable", 1);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(640, 480, 32)));
    ASSERT_TRUE(session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
    {
      // The process and its DirectDraw object end with this block, before the session is unloaded.
      // They would otherwise outlive the driver and count among what is left behind.
      host::Process process;
      host::DirectDraw directDraw(*session.heads[0], process);
      for (const Case& test : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << chip << ": " << test.name);
        HRESULT why = DD_OK;
        const auto surface = directDraw.Create(
            {.width = 64, .height = 32, .format = test.format, .caps = test.caps, .caps2 = test.caps2}, &why);
        EXPECT_TRUE(surface) << std::hex << why;
        host::DrawSurface::Pixels pixels;
        // A surface that couldn't be created is reported by the line before; here it is passed
        // over, so that the remaining uses are still tried.
        EXPECT_TRUE(!surface || surface->Lock(pixels) == DD_OK);
      }
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// Their overlay unit has smaller pictures only where there is no room for others.
TEST(CreateSurfaceOnSmallBoards, ServesLargeFilms) {
  struct Case { uint32_t megabytes, columns; };  // of the second memory, of the unit's pictures
  for (const Case& test : {Case{0, 1280}, {8, 1920}}) {
    SCOPED_TRACE(test.megabytes);
    host::BoardProfile profile = host::PlainProfile(1, 0x0401);
    profile.board.localBytes = 32 << 20;
    profile.board.secondBytes = test.megabytes << 20;
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(1280, 1024, 32)) &&
                session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
    host::DirectDraw player(*session.heads[0]);
    const DDPIXELFORMAT format = Coded(FourCC("YUY2"));
    const auto film =
        player.Create({.width = 1920, .height = 1080, .format = format, .caps = DDSCAPS_OVERLAY, .backBuffers = 2});
    ASSERT_TRUE(film);
    // These are the presenter's pictures and not the surfaces of the player, which keep the size
    // that was asked for.
    EXPECT_EQ(HeadOverlayOf(session.Pdev())->members[0]->presenter->buffers[0]->width, test.columns);
  }
}

// Pictures of this size reach across all banks of a memory. The small one has room for three.
TEST(CreateSurfaceOnLargeDesktops, GivesGamesTheirDepths) {
  struct Case { uint32_t local, second; DWORD backBuffers; };  // megabytes
  for (const Case& test : {Case{64, 64, 2}, {32, 0, 1}}) {
    SCOPED_TRACE(test.local);
    host::BoardProfile profile = host::PlainProfile(1, 0x0401);
    profile.board.localBytes = test.local << 20;
    profile.board.secondBytes = test.second << 20;
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(1920, 1200, 32)) &&
                session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
    host::DirectDraw game(*session.heads[0]);
    const auto screen =
        game.Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE, .backBuffers = test.backBuffers});
    // The screen is still held while the depths are created, so they have to find their place
    // beside it and not in its stead.
    EXPECT_TRUE(screen && game.Create({.format = Depth(32, 0xFFFFFFFF), .caps = DDSCAPS_ZBUFFER}));
  }
}

// A target is of little use to a program that then gets no depths for it. The first part wants
// both for two programs on one head; the second wants the target itself refused when its depths
// wouldn't fit, so that the program can go down to a size where both do.
TEST(CreateSurfaceOnLargeDesktops, LeavesRoomForDepths) {
  constexpr DWORD kWidth = 1920, kHeight = 1200;
  const auto start = [](Session& session, uint32_t heads) {
    bool isDone = session.Load();
    // Once a step has failed, the later ones are skipped, so no head is enabled on a session that
    // isn't loaded.
    for (uint32_t head = 0; head < heads; ++head)
      isDone = isDone && session.EnableHead(head, host::Mode(kWidth, kHeight, 32)) &&
               session.heads[head]->EnableSurface() && session.heads[head]->EnableDirectDraw();
    return isDone;
  };
  const auto makeTarget = [](host::DirectDraw& program, DWORD width, DWORD height) {
    return program.Create({.width = width, .height = height, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE});
  };
  const auto makeDepths = [](host::DirectDraw& program, DWORD width, DWORD height) {
    return program.Create(
        {.width = width, .height = height, .format = Depth(32, 0xFFFFFFFF), .caps = DDSCAPS_ZBUFFER});
  };
  {
    // A game and a large window: their targets don't find a bank each.
    host::BoardProfile profile = host::PlainProfile();
    // Without a second memory, the game's screen, its back buffer, the depths and the other
    // program's pair all have to share the local one.
    profile.board.secondBytes = 0;
    Session session(profile);
    ASSERT_TRUE(start(session, 1));
    host::DirectDraw game(*session.heads[0]), program(*session.heads[0]);
    const auto screen = game.Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE, .backBuffers = 1});
    const auto depths = makeDepths(game, kWidth, kHeight);
    ASSERT_TRUE(screen && depths);
    // The game's surfaces live until the end of the block. The second program therefore gets what
    // is really left beside a running game.
    const auto target = makeTarget(program, kWidth, kHeight);
    EXPECT_TRUE(target && makeDepths(program, kWidth, kHeight));
  }
  // The second head's part has room for such a target, but not for its depths, too. The program tries a smaller one.
  Session session;
  // The default board is used here with both heads on, each with a desktop of its own.
  ASSERT_TRUE(start(session, 2));
  host::DirectDraw program(*session.heads[1]);
  const auto tooLarge = makeTarget(program, kWidth, kHeight);
  EXPECT_FALSE(tooLarge);
  // Three quarters in each direction make 1440 x 900, which is 5,184,000 bytes for the target and
  // as many for the depths, against 9,216,000 each at full size.
  const auto target = makeTarget(program, kWidth * 3 / 4, kHeight * 3 / 4);
  EXPECT_TRUE(target && makeDepths(program, kWidth * 3 / 4, kHeight * 3 / 4));
}

// ---- Plain drawing --------------------------------------------------------------------------------------------------

// A bitmap over a surface, as the graphics engine gets it.
class Derived {
 public:
  // A refused surface has no handle, and then object_ stays null and nothing is locked.
  Derived(DD_DIRECTDRAW_GLOBAL& directDraw, DD_SURFACE_LOCAL* surface)
      : handle_(DrvDeriveSurface(&directDraw, surface)) {
    if (handle_) object_ = EngLockSurface(handle_);
  }
  // The order matters. The driver's handle is read while the object is still locked, because the
  // object mustn't be used after EngUnlockSurface. The driver then drops its part, and the
  // engine's handle goes last.
  ~Derived() {
    if (!handle_) return;
    const DHSURF surface = object_->dhsurf;
    EngUnlockSurface(object_);
    DrvDeleteDeviceBitmap(surface);
    EngDeleteSurface(handle_);
  }
  // Two owners of one handle would delete it twice.
  Derived(const Derived&) = delete;
  Derived& operator=(const Derived&) = delete;

  bool IsThere() const { return handle_ != nullptr; }
  // Needs a bitmap that is there, since it draws on the locked object without asking. The result
  // tells whether the drawing was done, which MayGoBeforeItsBitmap relies on after the surface is
  // gone.
  bool Fill(const RECTL& to, host::Rgb colour) {
    host::Brush brush(colour);
    return host::Canvas(*object_).Fill(to, brush);
  }

 private:
  HBITMAP handle_;
  SURFOBJ* object_ = nullptr;
};

// Of the cases, a bitmap is derived just for the 70 x 40 surface in the desktop's own format. The
// 8 x 8 one has the right format but is refused for its size, and the one with ten bits a colour
// has 32 bits as well, but its colours lie elsewhere.
TEST_F(CreateSurface, IsDrawnOnLikeABitmap) {
  Start();
  struct Case {
    DDPIXELFORMAT format;
    uint32_t width, height;
    bool isTaken;
  };
  for (const Case& test :
       {Case{kTrueColour, 70, 40, true}, Case{kTrueColour, 8, 8, false},
        Case{Rgb(16, 0xF800, 0x7E0, 0x1F), 70, 40, false}, Case{Rgb(32, 0x3FF00000, 0xFFC00, 0x3FF), 70, 40, false},
        Case{Coded(FourCC("YUY2")), 70, 40, false}}) {
    ApplicationSurfaces application;
    application.Add(test.width, test.height, test.format, DDSCAPS_OFFSCREENPLAIN);
    ASSERT_EQ(Create(application), DD_OK);
    {
      // Lives in a block of its own, so that the bitmap is gone before its surface is destroyed.
      // The opposite order is tested by MayGoBeforeItsBitmap.
      Derived bitmap(directDraw, application.list[0]);
      EXPECT_EQ(bitmap.IsThere(), test.isTaken);
      if (test.isTaken) {
        EXPECT_TRUE(bitmap.Fill({0, 0, 70, 40}, host::MakeRgb(1, 2, 3)) &&
                    bitmap.Fill({5, 6, 70, 7}, host::MakeRgb(4, 5, 6)));
        const CDevLockGuard lock(pdev);
        CSurface* surface = DdSurfaceOf(application.list[0]);
        const uint8_t* image = SurfaceLock(surface, kLockRead, nullptr);
        // The pitch counts bytes, so it is added before the cast to whole pixels. The top byte
        // belongs to no colour and is masked out.
        const auto pixel = [&](uint32_t x, uint32_t y) {
          return reinterpret_cast<const uint32_t*>(image + y * SurfaceGetPitch(surface))[x] & 0xFFFFFF;
        };
        // The second rectangle covers columns 5 to 69 of row 6. So the last pixel of the surface
        // and column 4 of row 6 keep the first colour, and column 69 of row 6 has the second. Red
        // lies in the highest of the three bytes: (1, 2, 3) is 0x010203.
        EXPECT_EQ(pixel(69, 39), 0x010203u);
        EXPECT_EQ(pixel(69, 6), 0x040506u);
        EXPECT_EQ(pixel(4, 6), 0x010203u);
        SurfaceUnlock(surface);
      }
    }
    Destroy(application);
  }
}

// The memory is somebody else's then.
TEST_F(CreateSurface, MayGoBeforeItsBitmap) {
  Start();
  for (const bool isRefused : {false, true}) {
    ApplicationSurfaces first, second;
    for (ApplicationSurfaces* application : {&first, &second})
      application->Add(70, 40, kTrueColour, DDSCAPS_OFFSCREENPLAIN);
    ASSERT_EQ(Create(first), DD_OK);
    Derived bitmap(directDraw, first.list[0]);
    ASSERT_TRUE(bitmap.Fill({0, 0, 70, 40}, host::MakeRgb(1, 2, 3)));
    // Makes allocations fail just while the surface goes, so that the driver can't get a new home
    // for the bitmap. It then has to cut the bitmap off instead of leaving it on the old memory.
    if (isRefused) host::RefuseAllocation(1, 100);
    Destroy(first);
    host::RefuseAllocation(0);
    ASSERT_EQ(Create(second), DD_OK);
    {
      const CDevLockGuard lock(pdev);
      SurfaceFillRequest black;
      black.rectangle = {0, 0, 70, 40};
      SurfaceFill(DdSurfaceOf(second.list[0]), &black);
    }
    // With memory for it, the bitmap lives on and can be drawn on. Without, drawing must fail and
    // not land in the second surface.
    EXPECT_EQ(bitmap.Fill({0, 0, 70, 40}, host::MakeRgb(1, 2, 3)), !isRefused);
    const CDevLockGuard lock(pdev);
    const auto words = SurfaceSession::Words(*DdSurfaceOf(second.list[0]));
    // A vector made with just a size holds zeros, so this expects 2800 black pixels. They are read
    // from the board's memory and not through a lock.
    EXPECT_EQ(session->board.ReadPixels(words, 0, 0, 70, 40), std::vector<uint32_t>(70 * 40));
    Destroy(second);
  }
}

// Its memory and registers are somebody else's then.
TEST_F(CreateSurface, IsLeftToTheRuntimeWhileTheDisplayRests) {
  Start();
  ApplicationSurfaces application, other;
  for (ApplicationSurfaces* each : {&application, &other}) each->Add(64, 48, kTrueColour, DDSCAPS_OFFSCREENPLAIN);
  ASSERT_EQ(Create(application), DD_OK);
  ASSERT_TRUE(session->heads[0]->AssertMode(false));
  DD_SURFACE_LOCAL* const surface = application.list[0];
  // Takes the data by value and fills in the two fields that these structures have in common. Both
  // signs are checked: the return value must say that the call wasn't handled, and ddRVal must
  // still hold the odd value put there, as an answer written along with it would contradict the
  // return value.
  const auto expectLeft = [&](const char* name, auto* callback, auto data) {
    constexpr HRESULT kUnanswered = 77;
    data.lpDD = &directDraw;
    data.ddRVal = kUnanswered;
    EXPECT_EQ(callback(&data), DDHAL_DRIVER_NOTHANDLED) << name;
    EXPECT_EQ(data.ddRVal, kUnanswered) << name;
  };
  // For structures that call their surface lpDDSurface. Blt and Flip name theirs differently and
  // are filled in by hand below.
  const auto ofSurface = [&](auto data) {
    data.lpDDSurface = surface;
    return data;
  };
  // Hides the fixture's member of the same name; here no test looks at what the driver writes into
  // it.
  DDSURFACEDESC description = Describe(64, 48, kTrueColour, DDSCAPS_OFFSCREENPLAIN);
  expectLeft("CanCreateSurface", DdCanCreateSurface, DD_CANCREATESURFACEDATA{nullptr, &description, TRUE, 0, nullptr});
  expectLeft("CreateSurface", DdCreateSurface,
             DD_CREATESURFACEDATA{nullptr, &description, other.list.data(), 1, 0, nullptr});
  expectLeft("DestroySurface", DdDestroySurface, ofSurface(DD_DESTROYSURFACEDATA{}));
  expectLeft("Lock", DdLock, ofSurface(DD_LOCKDATA{}));
  expectLeft("Unlock", DdUnlock, ofSurface(DD_UNLOCKDATA{}));
  expectLeft("SetColorKey", DdSetColorKey, ofSurface(DD_SETCOLORKEYDATA{}));
  expectLeft("GetBltStatus", DdGetBltStatus, ofSurface(DD_GETBLTSTATUSDATA{}));
  expectLeft("GetFlipStatus", DdGetFlipStatus, ofSurface(DD_GETFLIPSTATUSDATA{}));
  expectLeft("GetAvailDriverMemory", DdGetAvailDriverMemory, DD_GETAVAILDRIVERMEMORYDATA{});
  expectLeft("GetScanLine", DdGetScanLine, DD_GETSCANLINEDATA{});
  expectLeft("WaitForVerticalBlank", DdWaitForVerticalBlank, DD_WAITFORVERTICALBLANKDATA{});
  DD_BLTDATA fill = {};
  fill.lpDDDestSurface = surface;
  fill.rDest = {0, 0, 10, 10};
  fill.dwFlags = DDBLT_COLORFILL;
  expectLeft("Blt", DdBlt, fill);
  DD_FLIPDATA flip = {};
  flip.lpSurfCurr = flip.lpSurfTarg = surface;
  expectLeft("Flip", DdFlip, flip);
  EXPECT_EQ(DrvDeriveSurface(&directDraw, surface), nullptr);
  // DestroySurface was among the calls above, but as it was left unhandled, the driver's surface
  // must still be attached.
  EXPECT_NE(DdSurfaceOf(surface), nullptr);
  // The mode has to be back before Destroy, which expects its calls to be handled.
  ASSERT_TRUE(session->heads[0]->AssertMode(true));
  Destroy(application);
}

// ---- Planes and textures --------------------------------------------------------------------------------------------

// The processor finds the colours right behind the last row, wherever the board has them.
TEST_F(CreateSurface, ShowsPlanesAsOneImage) {
  Start();
  const uint32_t before = Free();
  host::Process process;
  const host::InProcess context(process);
  struct Case {
    const char (&code)[5];
    uint32_t width, height;
    LONG pitch;
  };
  for (const Case& test :
       {Case{"YV12", 48, 20, 48}, Case{"YV12", 128, 50, 128}, Case{"YV12", 65, 33, 65}, Case{"YV12", 720, 576, 720},
        Case{"NV12", 48, 20, 128}, Case{"NV12", 48, 21, 128}, Case{"NV12", 64, 64, 256},
        Case{"NV12", 720, 576, 1024}}) {
    SCOPED_TRACE(testing::Message() << test.code << ", " << test.width << " x " << test.height);
    ApplicationSurfaces application;
    const DD_SURFACE_GLOBAL& global =
        application.Add(test.width, test.height, Coded(FourCC(test.code)), DDSCAPS_OFFSCREENPLAIN | DDSCAPS_VIDEOMEMORY)
            .global;
    ASSERT_EQ(Create(application), DD_OK);
    EXPECT_EQ(global.lPitch, test.pitch);
    {
      const CDevLockGuard lock(pdev);
      CSurface* surface = DdSurfaceOf(application.list[0]);
      const uint32_t pitch = global.lPitch, rows = test.height;
      // Neighbours differ by 3 and rows by 7, so a shift by a column or a row is noticed. At (30,
      // 5) the value is 90 + 35 + 1 = 126; larger sums wrap around in the byte.
      const auto valueAt = [](uint32_t x, uint32_t y) { return static_cast<uint8_t>(x * 3 + y * 7 + 1); };
      // Visits the brightness and then the colours, each byte with the value it should have, under
      // one lock. Writing and checking both go through here, so they can't disagree about the
      // layout. The offsets of 11 columns and of all rows keep the colours from repeating the
      // brightness.
      const auto forAll = [&](auto visit) {
        uint8_t* image = SurfaceLock(surface, kLockReadWrite, nullptr);
        ASSERT_NE(image, nullptr);
        for (uint32_t y = 0; y < rows; ++y)
          for (uint32_t x = 0; x < test.width; ++x) visit(image[y * pitch + x], valueAt(x, y));
        const bool isYv12 = test.code[0] == 'Y';
        // YV12 has two planes of half the pitch and half the rows one behind the other, which
        // together make as many short rows as the image has. NV12 has one plane of pairs with the
        // full pitch and half the rows, rounded up: 21 rows of brightness have 11 of colours.
        const uint32_t colourPitch = isYv12 ? pitch / 2 : pitch, colourRows = isYv12 ? rows : (rows + 1) / 2;
        for (uint32_t y = 0; y < colourRows; ++y)
          for (uint32_t x = 0; x < (isYv12 ? test.width / 2 : test.width); ++x)
            visit(image[rows * pitch + y * colourPitch + x], valueAt(x + 11, y + rows));
        SurfaceUnlock(surface);
      };
      forAll([](uint8_t& pixel, uint8_t value) { pixel = value; });
      // Counts the wrong bytes and reports one number, instead of a failure for each of up to
      // several hundred thousand bytes.
      uint32_t wrong = 0;
      forAll([&](const uint8_t& pixel, uint8_t value) { wrong += pixel != value; });
      EXPECT_EQ(wrong, 0u);
      if (test.code[0] == 'Y') {
        // A part takes its share of both colours along, and leaves what lies below it.
        constexpr uint8_t kNew = 0x55;
        std::vector<uint8_t> part(2 * pitch * rows, kNew);
        SurfaceUploadRequest upload = WholeUpload(part.data(), pitch);
        upload.flags = 0;
        // One colour value covers 2 x 2 pixels, so the part is cut to even sides: 65 x 33 becomes
        // 64 x 32.
        upload.source = {0, 0, LONG(test.width & ~1), LONG(rows & ~1)};
        ASSERT_TRUE(SurfaceUpload(surface, upload));
        const uint8_t* image = SurfaceLock(surface, kLockRead, nullptr);
        const uint32_t firstRows = rows / 2;
        // With 33 rows, each colour plane has 16, so short rows 0 to 31 are new. Row 32 lies below
        // both planes and must keep its old value. Column 9 stands for the whole row.
        for (uint32_t y = 0; y < rows; ++y)
          EXPECT_EQ(image[rows * pitch + y * (pitch / 2) + 9], y < 2 * firstRows ? kNew : valueAt(9 + 11, y + rows))
              << y;
        SurfaceUnlock(surface);
        // Puts the pattern back, so that the next part is compared with known surroundings.
        forAll([](uint8_t& pixel, uint8_t value) { pixel = value; });

        // In the brightness this covers columns 8 to 23 and rows 4 to 11. In each colour plane it
        // is half of that, columns 4 to 11 and rows 2 to 5.
        upload.source = {8, 4, 24, 12};
        upload.destination = {8, 4};
        ASSERT_TRUE(SurfaceUpload(surface, upload));
        image = SurfaceLock(surface, kLockRead, nullptr);
        wrong = 0;
        for (uint32_t y = 0; y < rows; ++y)
          for (uint32_t x = 0; x < test.width; ++x) {
            const bool isNew = x >= 8 && x < 24 && y >= 4 && y < 12;
            wrong += image[y * pitch + x] != (isNew ? kNew : valueAt(x, y));
          }
        for (uint32_t y = 0; y < rows; ++y)
          for (uint32_t x = 0; x < test.width / 2; ++x) {
            // Folds both planes onto one, since the same rectangle has to be new in each. With 20
            // rows a plane has 10, so row 12 of the colours is row 2 of the second plane.
            const uint32_t row = y % firstRows;
            const bool isNew = x >= 4 && x < 12 && row >= 2 && row < 6;
            wrong += image[rows * pitch + y * (pitch / 2) + x] != (isNew ? kNew : valueAt(x + 11, y + rows));
          }
        EXPECT_EQ(wrong, 0u);
        SurfaceUnlock(surface);
        forAll([](uint8_t& pixel, uint8_t value) { pixel = value; });
      }
      const PlanarLayout& planar = surface->planar;
      // Reads a pixel by the surface's own words, as the board addresses it, and so past the
      // window that the lock gives to the processor.
      const auto engineSees = [&](const CSurface& plane, uint32_t x, uint32_t y) {
        return session->board.ReadPixels(SurfaceSession::Words(plane), x, y, 1, 1)[0];
      };
      EXPECT_EQ(engineSees(*surface, 30, planar.firstRow + 5), valueAt(30, 5));
      // A colour pixel of YV12 is one byte, so column 6 is byte 6 of its row. In NV12 a pixel is a
      // pair and column 6 begins at byte 12; the mask takes the first byte of that pair.
      EXPECT_EQ(engineSees(*planar.chroma, 6, 7) & 0xFF, valueAt((test.code[0] == 'Y' ? 6 : 12) + 11, 7 + rows));
    }
    Destroy(application);
    EXPECT_EQ(Free(), before);
  }
}

// The board copies from film to film, and each is read as soon as it is locked. All together need more windows than
// there are.
TEST_F(CreateSurface, ReadsPlanesThatTheBoardStillWrites) {
  Start();
  host::Process process;
  const host::InProcess context(process);
  // Brightness and colours together take 128 x 50 x 3 / 2 = 9600 bytes.
  constexpr LONG kColumns = 128, kRows = 50, kBytes = kColumns * kRows * 3 / 2;
  ApplicationSurfaces films;
  for (int i = 0; i < 12; ++i) films.Add(kColumns, kRows, Coded(FourCC("YV12")), DDSCAPS_OFFSCREENPLAIN);
  ASSERT_EQ(Create(films), DD_OK);
  {
    const CDevLockGuard lock(pdev);
    std::vector<uint8_t> picture(kBytes);
    // The second term changes every 256 bytes. Without it, the pattern would repeat there, and a
    // copy displaced by 256 bytes would look right.
    for (LONG i = 0; i < kBytes; ++i) picture[i] = static_cast<uint8_t>(i * 7 + i / 256);
    // Null marks the first film, which has no source and is filled by the processor.
    CSurface* before = nullptr;
    for (const DD_SURFACE_LOCAL* local : films.list) {
      CSurface* film = DdSurfaceOf(local);
      SurfaceCopyRequest copy;
      copy.source = copy.destination = {0, 0, kColumns, kRows};
      ASSERT_TRUE(!before || SurfaceCopyPlanes(film, before, &copy));
      uint8_t* image = SurfaceLock(film, before ? kLockRead : kLockWrite, nullptr);
      ASSERT_NE(image, nullptr);
      if (!before) std::memcpy(image, picture.data(), kBytes);
      EXPECT_EQ(std::memcmp(image, picture.data(), kBytes), 0);
      SurfaceUnlock(film);
      before = film;
    }

    // Two columns have one colour, also the last one of a copy and its neighbour.
    CSurface* part = DdSurfaceOf(films.list[0]);
    std::memset(SurfaceLock(part, kLockWrite, nullptr), 0, kBytes);
    SurfaceUnlock(part);
    // The copy is 101 columns wide and so ends in the middle of a colour pair. Column 100 and its
    // colour at position 50 have to arrive. Column 101 and the colour at 51 must remain 0,
    // although the source has other values at both places.
    constexpr LONG kLast = 100;
    SurfaceCopyRequest copy;
    copy.source = copy.destination = {0, 0, kLast + 1, kRows};
    ASSERT_TRUE(SurfaceCopyPlanes(part, before, &copy));
    const uint8_t* image = SurfaceLock(part, kLockRead, nullptr);
    for (const LONG at : {kLast, kColumns * kRows + kLast / 2}) EXPECT_EQ(image[at], picture[at]);
    for (const LONG at : {kLast + 1, kColumns * kRows + kLast / 2 + 1}) EXPECT_EQ(image[at], 0);
    SurfaceUnlock(part);
  }
  Destroy(films);
}

// Each half of the film has one colour; its edges are mixtures.
TEST_F(CreateSurface, TurnsPlanesIntoColours) {
  Start();
  host::Process process;
  const host::InProcess context(process);
  for (const DWORD code : {FourCC("YV12"), FourCC("NV12")}) {
    for (const auto& [width, height] : {std::pair{48u, 20u}, {128u, 50u}, {100u, 32u}}) {
      SCOPED_TRACE(testing::Message() << std::string(reinterpret_cast<const char*>(&code), 4) << ", " << width << " x "
                                      << height);
      ApplicationSurfaces film, picture;
      film.Add(width, height, Coded(code), DDSCAPS_OFFSCREENPLAIN);
      picture.Add(width, height, kTrueColour, DDSCAPS_OFFSCREENPLAIN);
      ASSERT_TRUE(Create(film) == DD_OK && Create(picture) == DD_OK);
      {
        const CDevLockGuard lock(pdev);
        CSurface *from = DdSurfaceOf(film.list[0]), *to = DdSurfaceOf(picture.list[0]);
        uint8_t* image = SurfaceLock(from, kLockReadWrite, nullptr);
        const uint32_t pitch = film.list[0]->lpGbl->lPitch;
        // Brightness first, then the two colour values, blue difference before red difference.
        const uint8_t kYuv[2][3] = {{81, 90, 240}, {145, 54, 34}};  // red, green
        for (uint32_t y = 0; y < height; ++y)
          for (uint32_t x = 0; x < width; ++x) image[y * pitch + x] = kYuv[x >= width / 2][0];
        uint8_t* colours = image + height * pitch;
        for (uint32_t y = 0; y < height / 2; ++y)
          for (uint32_t x = 0; x < width / 2; ++x) {
            // The colour planes are half as wide as the image, so the border between the halves
            // lies at a quarter of its width.
            const uint8_t* yuv = kYuv[x >= width / 4];
            // NV12 stores the two colour values side by side, the blue difference first. YV12 has
            // them in planes of half the pitch, the red difference first and the other one height
            // / 2 short rows further down.
            if (code == FourCC("NV12")) {
              colours[y * pitch + 2 * x] = yuv[1];
              colours[y * pitch + 2 * x + 1] = yuv[2];
            } else {
              colours[y * (pitch / 2) + x] = yuv[2];
              colours[(y + height / 2) * (pitch / 2) + x] = yuv[1];
            }
          }
        SurfaceUnlock(from);
        Blt3dDesc blit;
        blit.source = blit.destination = blit.drawn = {0, 0, LONG(width), LONG(height)};
        // The engine draws into the first, the processor into the second.
        CSurfaceRequest request;
        request.flags = kSurfaceSystem;
        request.format = to->format;
        request.width = width;
        request.height = height;
        // Not made through the callbacks, so the test owns it. It is declared after the guard and
        // therefore deleted while the lock is still held.
        const std::unique_ptr<CSurface> system(SurfaceCreate(pdev, &request));
        for (CSurface* target : {to, system.get()}) {
          ASSERT_TRUE(target);
          ASSERT_TRUE(SurfaceBlt3d(target, from, &blit));
          const uint8_t* result = SurfaceLock(target, kLockRead, nullptr);
          // The samples keep 4 columns away from the border, where the colours are mixed, but
          // include the outer edges. At a width of 48 they are columns 0, 20, 28 and 47, two on
          // each side.
          for (const uint32_t y : {0u, height / 2, height - 1})
            for (const uint32_t x : {0u, width / 2 - 4, width / 2 + 4, width - 1}) {
              const uint8_t* pixel = result + y * SurfaceGetPitch(target) + x * 4;
              const bool isRed = x < width / 2;
              // The bytes of a pixel lie in the order blue, green, red, so index 2 is red. The
              // tolerance of 3 leaves room for rounding.
              EXPECT_NEAR(pixel[2], isRed ? 255 : 0, 3) << x << ", " << y;
              EXPECT_NEAR(pixel[1], isRed ? 0 : 255, 3) << x << ", " << y;
              EXPECT_NEAR(pixel[0], 0, 3) << x << ", " << y;
            }
          SurfaceUnlock(target);
        }
      }
      Destroy(film);
      Destroy(picture);
    }
  }
}

// Such a texture is the application's own memory: the driver says how much it takes, and the runtime gets it.
TEST_F(CreateSurface, LeavesPrivateTexturesToTheRuntime) {
  Start();
  host::Process process;
  const host::InProcess context(process);
  ApplicationSurfaces application;
  application.AddLevels(16, Coded(PrivateFormat(1), DDPF_D3DFORMAT), DDSCAPS_TEXTURE | DDSCAPS_MIPMAP);
  DD_CREATESURFACEDATA data = {&directDraw, &description, application.list.data(), application.list.size(),
                               E_FAIL,      nullptr};
  EXPECT_EQ(DdCreateSurface(&data), DDHAL_DRIVER_NOTHANDLED);
  for (DD_SURFACE_LOCAL* local : application.list) {
    DD_SURFACE_GLOBAL& global = *local->lpGbl;
    // This special address is the driver's request for user memory of dwUserMemSize bytes. Without
    // it, the allocation below would have no meaningful size.
    ASSERT_EQ(global.fpVidMem, DDHAL_PLEASEALLOC_USERMEM);
    EXPECT_EQ(global.lPitch, LONG(global.wWidth));
    uint8_t* memory = static_cast<uint8_t*>(process.Allocate(global.dwUserMemSize));
    global.fpVidMem = reinterpret_cast<ULONG>(memory);
    {
      const CDevLockGuard lock(pdev);
      CSurface* surface = DdSurfaceOf(local);
      // The lock must hand out the very address the runtime entered after the creation, so the
      // driver has to look it up in the surface and can't keep an earlier one.
      EXPECT_EQ(SurfaceLock(surface, kLockReadWrite, nullptr), memory);
      SurfaceUnlock(surface);
    }
    DD_DESTROYSURFACEDATA destroy = {&directDraw, local, E_FAIL, nullptr};
    EXPECT_EQ(DdDestroySurface(&destroy), DDHAL_DRIVER_NOTHANDLED);
    // Freed after the destroy call, so that the driver's surface never refers to memory that is
    // gone.
    process.Free(memory);
  }
}

// Each list breaks the rule that a level has half the sides of the one before: a size that
// repeats, 31 instead of 32, a level that grows, an empty one, and a first level that is too wide.
// The first entry is often good by itself, and still no entry may keep a driver surface.
TEST_F(CreateSurface, RefusesListsThatAreNoTexture) {
  Start();
  const uint32_t before = Free();
  constexpr DWORD kCaps = DDSCAPS_TEXTURE | DDSCAPS_MIPMAP;
  struct Size { uint32_t width, height; };
  for (const std::vector<Size>& sizes : {std::vector<Size>{{64, 64}, {32, 32}, {32, 32}},
                                         {{64, 64}, {31, 32}},
                                         {{32, 32}, {64, 64}},
                                         {{64, 64}, {0, 0}},
                                         {{16384, 1}}}) {
    ApplicationSurfaces application;
    for (const Size& size : sizes) application.Add(size.width, size.height, kTrueColour, kCaps);
    EXPECT_EQ(Create(application), DDERR_OUTOFVIDEOMEMORY);
    for (const DD_SURFACE_LOCAL* local : application.list) EXPECT_EQ(DdSurfaceOf(local), nullptr);
    EXPECT_EQ(Free(), before);
  }
  // One surface stands for all levels.
  ApplicationSurfaces application;
  ApplicationSurfaces::Surface& surface = application.Add(64, 64, kTrueColour, DDSCAPS_TEXTURE);
  surface.more.ddsCapsEx.dwCaps3 = DDSCAPS3_LIGHTWEIGHTMIPMAP;
  // Asks for far more levels than there can be. From 64 the sides go 32, 16, 8, 4, 2, 1, so the
  // driver has to stop at 6 smaller ones.
  surface.more.dwMipMapCount = 40;
  ASSERT_EQ(Create(application), DD_OK);
  EXPECT_EQ(DdSurfaceOf(&surface.local)->smallerLevels, 6u);
  Destroy(application);
  EXPECT_EQ(Free(), before);
}

// ---- Refusals and nonsense ------------------------------------------------------------------------------------------

TEST_F(CreateSurface, LeavesNothingBehindWhateverIsRefused) {
  Start();
  host::Process process;
  const host::InProcess context(process);
  const uint32_t before = Free();
  constexpr DWORD kLevels = DDSCAPS_TEXTURE | DDSCAPS_MIPMAP;
  using Fill = void (*)(ApplicationSurfaces&);
  // Functions and not finished lists, because each round needs fresh surfaces. The lambdas capture
  // nothing and so convert to plain pointers.
  constexpr Fill kApplications[] = {
      [](ApplicationSurfaces& to) {
        for (int i = 0; i < 2; ++i) to.Add(kWidth, kHeight, kTrueColour, DDSCAPS_FLIP | DDSCAPS_BACKBUFFER);
      },
      [](ApplicationSurfaces& to) {
        for (int i = 0; i < 3; ++i) to.Add(100, 50, Coded(FourCC("YUY2")), DDSCAPS_FLIP | DDSCAPS_OVERLAY);
      },
      [](ApplicationSurfaces& to) { to.Add(100, 50, Coded(FourCC("YV12")), DDSCAPS_OFFSCREENPLAIN); },
      [](ApplicationSurfaces& to) { to.Add(100, 50, Coded(FourCC("NV12")), DDSCAPS_OFFSCREENPLAIN); },
      [](ApplicationSurfaces& to) { to.AddCube(8, kTrueColour, kLevels); },
      [](ApplicationSurfaces& to) { to.AddLevels(16, kTrueColour, kLevels, DDSCAPS2_VOLUME); },
  };
  for (const Fill& fill : kApplications) {
    bool isOver = false;
    for (uint32_t k = 1; !isOver; ++k) {
      SCOPED_TRACE(testing::Message() << "application " << &fill - kApplications << ", allocation " << k);
      ApplicationSurfaces application;
      fill(application);
      host::RefuseAllocation(k);
      const HRESULT answer = Create(application);
      // With five allocations in a complete run, rounds 1 to 5 have a refusal and round 6 counts 5
      // < 6. The count is read before the refusal is lifted in the next line.
      isOver = host::AllocationsAsked() < k;
      host::RefuseAllocation(0);
      // A refusal needn't stop the creation, since the driver may do without what it asked for. An
      // error, however, is accepted just in rounds where something was refused.
      EXPECT_TRUE(answer == DD_OK || (answer == DDERR_OUTOFVIDEOMEMORY && !isOver));
      Destroy(application);
      ASSERT_EQ(Free(), before);
      ASSERT_FALSE(HeadOverlayOf(pdev));
      ASSERT_FALSE(pdev->displayHead->isFlipping);
      // An error path that returns without unlocking would leave this above zero.
      ASSERT_EQ(session->Adapter().lockDepth, 0u);
    }
  }
}

// Others have as many bits, but would find their pixels elsewhere.
// Several applications have the desktop, and those that are left go on.
TEST_F(CreateSurface, SharesTheDesktop) {
  Start();
  ApplicationSurfaces first, second;
  for (ApplicationSurfaces* each : {&first, &second}) {
    each->Add(kWidth, kHeight, kTrueColour, DDSCAPS_PRIMARYSURFACE);
    ASSERT_EQ(Create(*each), DD_OK);
  }
  // Taken while both applications have the desktop. The first to go mustn't replace or clear it;
  // the second must clear both pointers.
  const CSurface* desktop = pdev->aggregate->primarySurface;
  ASSERT_NE(desktop, nullptr);
  Destroy(first);
  EXPECT_EQ(pdev->aggregate->primarySurface, desktop);
  EXPECT_EQ(pdev->aggregate->frontSurface, desktop);
  Destroy(second);
  EXPECT_EQ(pdev->aggregate->primarySurface, nullptr);
  EXPECT_EQ(pdev->aggregate->frontSurface, nullptr);
}

// YUY2 and the depths have 16 bits a pixel like the desktop and are refused nonetheless, so the
// number of bits isn't what decides.
TEST_F(CreateSurface, ShowsTheDesktopOnlyInColours) {
  Start(kWidth, kHeight, 16);
  struct Case { DDPIXELFORMAT format; HRESULT result;
  } const cases[] = {{Rgb(16, 0xF800, 0x7E0, 0x1F), DD_OK},
                     {Coded(FourCC("YUY2")), DDERR_OUTOFVIDEOMEMORY},
                     {Depth(16, 0xFFFF), DDERR_OUTOFVIDEOMEMORY},
                     {kTrueColour, DDERR_OUTOFVIDEOMEMORY}};
  for (const Case& test : cases) {
    ApplicationSurfaces application;
    application.Add(kWidth, kHeight, test.format, DDSCAPS_PRIMARYSURFACE);
    EXPECT_EQ(Create(application), test.result) << test.format.dwFourCC << ", " << test.format.dwRGBBitCount << " bits";
    Destroy(application);
  }
}

// Some surfaces are locked or drawn on when they go, and some go twice.
TEST_F(CreateSurface, TakesNonsense) {
  Start();
  host::Process process;
  const host::InProcess context(process);
  const uint32_t before = Free();
  // The seed can be changed from outside, and the same one gives the same sequence again.
  std::mt19937 random(5 + Given("SEED"));
  const auto oneOf = [&](const auto& values) { return values[random() % std::size(values)]; };
  // Mixes ordinary sides with those at the limits, such as 2048 and 2049 or 16383 and 16384, and
  // with values whose products overflow 32 bits.
  constexpr DWORD kSides[] = {0, 1, 2, 3, 16, 31, 64, 65, 200, 120, 2048, 2049, 16383, 16384, 0x7FFFFFFF, 0xFFFFFFFF};
  constexpr DWORD kMasks[] = {0, 1, 0xFF, 0xF800, 0x7E0, 0x1F, 0xFF0000, 0xFF00, 0x88000000, 0xFFFFFFFF};
  constexpr DWORD kCodes[] = {0,
                              21,
                              23,
                              50,
                              80,
                              FourCC("YV12"),
                              FourCC("NV12"),
                              FourCC("YUY2"),
                              FourCC("DXT1"),
                              FourCC("QVL0"),
                              FourCC("ICD0"),
                              PrivateFormat(1),
                              PrivateFormat(2),
                              PrivateFormat(3),
                              0xFFFFFFFF};
  constexpr DWORD kFlags[] = {DDPF_RGB,       DDPF_FOURCC, DDPF_D3DFORMAT, DDPF_ZBUFFER,
                              DDPF_LUMINANCE, DDPF_ALPHA,  DDPF_BUMPDUDV,  0};
  constexpr DWORD kBits[] = {0, 4, 8, 16, 24, 32, 64};
  uint32_t made = 0;
  std::list<ApplicationSurfaces> applications;
  // Takes the oldest application. About one surface in eight is destroyed a second time; that
  // answer isn't checked, but the call must not disturb the rest.
  const auto destroyOne = [&] {
    ApplicationSurfaces& application = applications.front();
    for (DD_SURFACE_LOCAL* local : application.list) {
      DD_DESTROYSURFACEDATA data = {&directDraw, local, E_FAIL, nullptr};
      DdDestroySurface(&data);
      EXPECT_EQ(data.ddRVal, DD_OK);
      if (random() % 8 == 0) DdDestroySurface(&data);
    }
    applications.pop_front();
  };
  for (int i = 0; i < 3000; ++i) {
    DDPIXELFORMAT format = {32,
                            oneOf(kFlags),
                            oneOf(kCodes),
                            {oneOf(kBits)},
                            {oneOf(kMasks)},
                            {oneOf(kMasks)},
                            {oneOf(kMasks)},
                            {oneOf(kMasks)}};
    // Half of the rounds use a good format, since purely random ones would seldom get past the
    // first check and the count of made surfaces at the end wouldn't be reached.
    if (random() % 2) format = kTrueColour;
    // Joining two random numbers with AND leaves each bit set in one of four cases, so the
    // combinations stay sparse enough for some to be accepted. System memory is left out of the
    // caps.
    const DWORD caps = random() & random() & ~DDSCAPS_SYSTEMMEMORY, caps2 = random() % 4 ? 0 : random() & random();
    ApplicationSurfaces& application = applications.emplace_back();
    for (uint32_t count = 1 + random() % 3; count; --count) {
      ApplicationSurfaces::Surface& surface =
          application.Add(oneOf(kSides), oneOf(kSides), format, caps, caps2, oneOf(kSides));
      surface.more.ddsCapsEx.dwCaps3 = random() % 4 ? 0 : random() & random();
      surface.more.dwMipMapCount = random() % 20;
    }
    CanCreate(oneOf(kSides), oneOf(kSides), format, caps);
    // Drawn anew and so mostly in disagreement with the surfaces of the list, which the driver has
    // to bear.
    description = Describe(oneOf(kSides), oneOf(kSides), format, caps);
    DD_CREATESURFACEDATA data = {&directDraw, &description, application.list.data(), application.list.size(),
                                 E_FAIL,      nullptr};
    DdCreateSurface(&data);
    // The result started as E_FAIL, so this also fails if the callback leaves it unwritten.
    ASSERT_TRUE(data.ddRVal == DD_OK || data.ddRVal == DDERR_OUTOFVIDEOMEMORY);
    made += data.ddRVal == DD_OK;
    // Held until the end of the round, so a destroyOne at its end runs under it, too.
    const CDevLockGuard lock(pdev);
    if (CSurface* surface = DdSurfaceOf(application.list[0]); surface && surface->placedKind == MemoryKind::Local) {
      SurfaceFillRequest fill;
      fill.rectangle = {0, 0, LONG(surface->width), LONG(surface->height)};
      if (random() % 2) SurfaceFill(surface, &fill);
      // Deliberately without an unlock: the surface is later destroyed while it is locked.
      if (random() % 2) SurfaceLock(surface, random() % 3, nullptr);
    }
    // Keeps several applications alive at once, but few. With eight in the list the condition is
    // always true, so no more than seven go into the next round.
    if (applications.size() > random() % 8) destroyOne();
  }
  while (!applications.empty()) destroyOne();
  // Guards the test itself: if nearly everything were refused, the remaining checks would pass
  // without having tried much.
  EXPECT_GT(made, 100u);
  EXPECT_EQ(Free(), before);
  EXPECT_FALSE(pdev->displayHead->isFlipping);
}

// ---- Formats --------------------------------------------------------------------------------------------------------

// Writes all surfaces, then looks whether each of them still has its own bytes.
class Contents {
 public:
  explicit Contents(const ApplicationSurfaces& application) : application_(application) {
    ForAll([](uint8_t* row, uint32_t bytes, uint8_t value) { std::memset(row, value, bytes); });
  }
  bool AreThere() {
    bool same = true;
    ForAll([&](const uint8_t* row, uint32_t bytes, uint8_t value) {
      same &= std::all_of(row, row + bytes, [&](uint8_t byte) { return byte == value; });
    });
    return same;
  }

 private:
  // Gives the same surface the same value each time, as the count starts anew and follows the
  // order of the list. This is how AreThere knows what the constructor wrote. Values are distinct
  // for up to 255 surfaces. A failed lock ends the walk here, not in the calling test.
  template <typename Visit>
  void ForAll(Visit visit) {
    uint8_t value = 0;
    for (const DD_SURFACE_LOCAL* local : application_.list) {
      CSurface* surface = DdSurfaceOf(local);
      uint8_t* image = SurfaceLock(surface, kLockReadWrite, nullptr);
      ASSERT_NE(image, nullptr);
      const uint32_t width = local->lpGbl->wWidth, height = local->lpGbl->wHeight;
      const bool isCompressed = surface->format->formatClass == kFormatCompressed;
      // Compressed images are walked in rows of blocks, where a started block counts as a whole
      // one: a height of 2 still has one row.
      const uint32_t rows = isCompressed ? (height + 3) / 4 : height;
      // A block has 16 pixels and so takes 2 bytes for each bit of a pixel. At 4 bits that is 8
      // bytes, and 64 pixels across make 16 blocks or 128 bytes. Bytes between the end of a row
      // and the pitch are left alone.
      const uint32_t rowBytes =
          isCompressed ? (width + 3) / 4 * 2 * surface->bitsPerPixel : width * surface->bytesPerPixel;
      // The driver reports the size of the whole compressed image and no pitch, so the pitch is
      // worked out: 2048 bytes in 16 rows of blocks give 128.
      const uint32_t pitch = isCompressed ? local->lpGbl->dwLinearSize / rows : local->lpGbl->lPitch;
      ++value;
      for (uint32_t y = 0; y < rows; ++y) visit(image + y * pitch, rowBytes, value);
      SurfaceUnlock(surface);
    }
  }

  // Refers to the list and doesn't copy it, so the application has to outlive this object.
  const ApplicationSurfaces& application_;
};

// What the board still draws mustn't reach those who get the memory next.
TEST(CreateSurfaces, GoWhileTheyAreDrawn) {
  SurfaceSession session(host::PlainProfile());
  host::Process process;
  const host::InProcess context(process);
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  directDraw.dhpdev = HandleOf(session.pdev);
  for (const DWORD place : {DDSCAPS_LOCALVIDMEM, DDSCAPS_NONLOCALVIDMEM}) {
    std::set<uint32_t> places;
    for (uint8_t round = 0; round < 5; ++round) {
      ApplicationSurfaces application;
      application.AddLevels(64, kTrueColour, DDSCAPS_TEXTURE | DDSCAPS_MIPMAP | place);
      DDSURFACEDESC description = {};
      description.ddsCaps = application.list[0]->ddsCaps;
      DD_CREATESURFACEDATA data = {&directDraw, &description, application.list.data(), application.list.size(),
                                   E_FAIL,      nullptr};
      ASSERT_EQ(DdCreateSurface(&data), DDHAL_DRIVER_HANDLED);
      ASSERT_EQ(data.ddRVal, DD_OK);
      places.insert(DdSurfaceOf(application.list[0])->placementWord);
      Contents contents(application);
      session.session.board.Run();
      EXPECT_TRUE(contents.AreThere());
      for (DD_SURFACE_LOCAL* local : application.list) {
        SurfaceFillRequest fill;
        fill.rectangle = {0, 0, LONG(local->lpGbl->wWidth), LONG(local->lpGbl->wHeight)};
        // Its bytes are 0xEE, far from the small counting values of Contents, so a late fill can't
        // pass for the right picture.
        fill.value = 0xEEEEEEEE;
        EXPECT_TRUE(SurfaceFill(DdSurfaceOf(local), &fill));
      }
      // Follows the fills without any wait in the test. Holding the memory back until the board is
      // done is up to the driver.
      for (DD_SURFACE_LOCAL* local : application.list) {
        DD_DESTROYSURFACEDATA destroy = {&directDraw, local, E_FAIL, nullptr};
        DdDestroySurface(&destroy);
      }
    }
    // Five rounds must have used fewer than four places. If the driver gave out new memory each
    // time, a late fill would hit nobody and the test would pass for the wrong reason.
    EXPECT_LT(places.size(), 4u) << "nobody gets the same memory again";
  }
}

// Goes through the driver's own list of formats and tries each use that it announces there. What
// is announced has to be created, the question beforehand must have the same answer, and the
// surfaces of one application mustn't overlap.
TEST(CreateSurfaces, InEveryAnnouncedFormat) {
  for (const uint32_t chip : {0x0001u, 0x0401u}) {
    SurfaceSession session(host::PlainProfile(1, chip));
    host::Process process;
    const host::InProcess context(process);
    CPdev* pdev = session.pdev;
    DD_DIRECTDRAW_GLOBAL directDraw = {};
    directDraw.dhpdev = HandleOf(pdev);
    const uint32_t before = VidMemLocalFree(pdev->vidMem->layout, 0, TRUE);

    // The whole course for one application: ask, create, compare, write and read back, destroy.
    // The destruction runs after a refusal as well, and the free memory must be the same after
    // each application, so a leak is reported with the format that caused it.
    const auto create = [&](ApplicationSurfaces& application, const char* what) {
      DDSURFACEDESC description = {};
      description.ddsCaps = application.list[0]->ddsCaps;
      description.ddpfPixelFormat = application.list[0]->lpGbl->ddpfSurface;
      SCOPED_TRACE(testing::Message() << what << " of format " << description.ddpfPixelFormat.dwFourCC << ", caps "
                                      << std::hex << description.ddsCaps.dwCaps << ", chip " << chip);
      DD_CANCREATESURFACEDATA question = {&directDraw, &description, TRUE, E_FAIL, nullptr};
      DdCanCreateSurface(&question);
      DD_CREATESURFACEDATA data = {&directDraw, &description, application.list.data(), application.list.size(),
                                   E_FAIL,      nullptr};
      EXPECT_EQ(DdCreateSurface(&data), DDHAL_DRIVER_HANDLED);
      EXPECT_EQ(data.ddRVal, question.ddRVal);
      const DWORD code = description.ddpfPixelFormat.dwFourCC;
      const bool isFilm = code == FourCC("YUY2") || code == FourCC("UYVY");  // which the machine's memory can't hold
      // Reads as: everything announced succeeds, apart from films that are asked for outside local
      // memory.
      EXPECT_EQ(data.ddRVal == DD_OK, !isFilm || !(description.ddsCaps.dwCaps & DDSCAPS_NONLOCALVIDMEM));
      if (data.ddRVal == DD_OK) {
        EXPECT_TRUE(Contents(application).AreThere());
      }
      for (DD_SURFACE_LOCAL* local : application.list) {
        DD_DESTROYSURFACEDATA destroy = {&directDraw, local, E_FAIL, nullptr};
        DdDestroySurface(&destroy);
      }
      EXPECT_EQ(VidMemLocalFree(pdev->vidMem->layout, 0, TRUE), before);
    };
    const CDdDriver& driver = *pdev->ddDriver;
    for (uint32_t i = 0; i < driver.formatCount; ++i) {
      const DDPIXELFORMAT format = Coded(driver.formats[i].dwFourCC, DDPF_D3DFORMAT);
      const DWORD uses = driver.formats[i].dwOperations;
      // PrivateFormat(1) gets its memory from the runtime, as LeavesPrivateTexturesToTheRuntime
      // shows, so the handled answer that create expects wouldn't come.
      if (format.dwFourCC == PrivateFormat(1) || format.dwFourCC == PrivateFormat(3)) continue;
      for (const DWORD place : {DDSCAPS_LOCALVIDMEM, DDSCAPS_NONLOCALVIDMEM}) {
        constexpr DWORD kTexture = DDSCAPS_TEXTURE | DDSCAPS_MIPMAP | DDSCAPS_COMPLEX;
        ApplicationSurfaces levels, cube, volume, plain, target, depth;
        levels.AddLevels(64, format, kTexture | place);
        cube.AddCube(32, format, kTexture | place);
        volume.AddLevels(32, format, kTexture | place, DDSCAPS2_VOLUME);
        plain.Add(70, 30, format, DDSCAPS_OFFSCREENPLAIN | place);
        // The lists above are prepared for every format, which reaches no driver yet. Just those
        // whose operation is announced are really created.
        if (uses & D3DFORMAT_OP_TEXTURE) create(levels, "texture");
        if (uses & D3DFORMAT_OP_CUBETEXTURE) create(cube, "cube");
        if (uses & D3DFORMAT_OP_VOLUMETEXTURE) create(volume, "volume");
        if (uses & D3DFORMAT_OP_OFFSCREENPLAIN) create(plain, "image");
      }
      ApplicationSurfaces target, depth;
      // Outside the loop over the two places, because targets and depths are asked for without
      // naming one: DDSCAPS_VIDEOMEMORY leaves the choice to the driver.
      target.Add(70, 30, format, DDSCAPS_3DDEVICE | DDSCAPS_VIDEOMEMORY);
      depth.Add(70, 30, format, DDSCAPS_ZBUFFER | DDSCAPS_VIDEOMEMORY);
      if (uses & D3DFORMAT_OP_OFFSCREEN_RENDERTARGET) create(target, "target");
      if (uses & D3DFORMAT_OP_ZSTENCIL) create(depth, "depth");
    }
  }
}

}  // namespace
