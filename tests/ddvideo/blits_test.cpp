// Applications fill and copy their surfaces, and see when that is done.
#include <climits>
#include <functional>

#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "tests/ddvideo/application_surfaces.h"
#include "tests/session/session.h"

namespace {

using Picture = std::vector<uint32_t>;
// Calls the driver's blit callbacks directly and compares the board's memory with pictures that
// the tests compute themselves. Create registers a surface with the driver, and Fill and Copy wrap
// a request for Blt, which tells an answer from a refusal. Accepted work stays queued until the
// board runs: Pixels runs it before reading, while the tests of status and of presentation choose
// the moment themselves. Further tests pass requests that the driver must leave alone, and check
// that no pixel has changed.
constexpr DDPIXELFORMAT k565 = Rgb(16, 0xF800, 0x7E0, 0x1F), kFilm = Coded(FourCC("YUY2")), kGrey = Rgb(8, 0, 0, 0);

// SetUp starts a plain board for each test. One that needs another profile or setting calls
// TearDown and Start again before it creates surfaces.
class Blits : public testing::Test {
 protected:
  using Surface = ApplicationSurfaces::Surface;

  void SetUp() override { Start(host::PlainProfile()); }
  void Start(const host::BoardProfile& profile, uint32_t flipOnBlank = 3) {
    session = std::make_unique<Session>(profile);
    // Options are set before the driver loads.
    session->miniport.SetOption("3D.FlipOnVBlank", flipOnBlank);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(640, 480, 32)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    // The callbacks find their device through this handle, so it is renewed with each session.
    directDraw.dhpdev = HandleOf(session->Pdev());
  }
  void TearDown() override {
    // Surfaces go before the driver does. The list isn't emptied, so a test that calls this itself
    // must do so before its first Create.
    for (DD_SURFACE_LOCAL* local : application.list) {
      DD_DESTROYSURFACEDATA data = {&directDraw, local, E_FAIL, nullptr};
      DdDestroySurface(&data);
    }
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  Surface& Create(uint32_t width, uint32_t height, const DDPIXELFORMAT& format = kTrueColour,
                  DWORD caps = DDSCAPS_OFFSCREENPLAIN) {
    Surface& surface = application.Add(width, height, format, caps | DDSCAPS_VIDEOMEMORY);
    DDSURFACEDESC description = {};
    description.ddsCaps = surface.local.ddsCaps;
    // The driver gets an array of surfaces, here with a single entry.
    DD_SURFACE_LOCAL* list[] = {&surface.local};
    DD_CREATESURFACEDATA data = {&directDraw, &description, list, 1, E_FAIL, nullptr};
    DdCreateSurface(&data);
    EXPECT_EQ(data.ddRVal, DD_OK);
    return surface;
  }
  // DDERR_UNSUPPORTED stands for a blit that the driver leaves to the runtime.
  static constexpr HRESULT kLeft = E_NOTIMPL;
  HRESULT Blt(DD_BLTDATA& data) {
    data.lpDD = &directDraw;
    // Set to a failure first, so that a request reported as handled but given no answer doesn't
    // pass for DD_OK. A request that isn't handled comes back as kLeft, whatever ddRVal holds.
    data.ddRVal = E_FAIL;
    return DdBlt(&data) == DDHAL_DRIVER_HANDLED ? data.ddRVal : kLeft;
  }
  // The same value serves colour and depth, which share a place in bltFX. The flags decide between
  // them, and 0 asks for neither.
  HRESULT Fill(Surface& surface, const RECTL& to, DWORD value, DWORD flags = DDBLT_COLORFILL) {
    DD_BLTDATA data = {};
    data.lpDDDestSurface = &surface.local;
    data.rDest = to;
    data.dwFlags = flags;
    data.bltFX.dwFillColor = value;
    return Blt(data);
  }
  HRESULT Copy(Surface& to, const RECTL& place, Surface& from, const RECTL& part, DWORD flags = 0, DWORD key = 0) {
    DD_BLTDATA data = {};
    data.lpDDDestSurface = &to.local;
    data.rDest = place;
    data.lpDDSrcSurface = &from.local;
    data.rSrc = part;
    data.dwFlags = DDBLT_ROP | flags;
    // The low and high ends of the key are equal, so it covers a single colour.
    data.bltFX.ddckSrcColorkey = {key, key};
    return Blt(data);
  }
  HRESULT Status(Surface& surface, DWORD what) {
    DD_GETBLTSTATUSDATA data = {&directDraw, &surface.local, what, E_FAIL, nullptr};
    EXPECT_EQ(DdGetBltStatus(&data), DDHAL_DRIVER_HANDLED);
    return data.ddRVal;
  }
  // Finishes all queued work first, so a test that looks at unfinished blits mustn't call this
  // before. Place and size come from the driver's own object and not from the application's
  // description.
  Picture Pixels(const Surface& surface) {
    session->board.Run();
    const CSurface* object = DdSurfaceOf(&surface.local);
    const SurfaceLayout& layout = object->layouts[kUsageMemory];
    return session->board.ReadPixels({layout.placement, layout.widthFormat, layout.heightDepth}, 0, 0, object->width,
                                     object->height);
  }

  std::unique_ptr<Session> session;
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  ApplicationSurfaces application;
};

// Right and bottom are exclusive, as in the driver's rectangles. Pixels are replaced one by one,
// so colour mustn't read the picture that is being drawn.
void Draw(Picture& picture, LONG width, const RECTL& to, const std::function<uint32_t(LONG x, LONG y)>& colour) {
  for (LONG y = to.top; y < to.bottom; ++y)
    for (LONG x = to.left; x < to.right; ++x) picture[y * width + x] = colour(x, y);
}

TEST_F(Blits, FillAndCopy) {
  constexpr LONG kWidth = 100, kHeight = 60;
  for (const DDPIXELFORMAT& format : {kTrueColour, k565, kGrey}) {
    SCOPED_TRACE(format.dwRGBBitCount);
    // What a pixel keeps of a fill value: 0x11223344 becomes 0x3344 at 16 bits and 0x44 at 8. A
    // shift by 32 would be undefined.
    const uint32_t mask = format.dwRGBBitCount == 32 ? 0xFFFFFFFF : (1u << format.dwRGBBitCount) - 1;
    Surface &a = Create(kWidth, kHeight, format), &b = Create(kWidth, kHeight, format);
    Picture ofA(kWidth * kHeight), ofB(kWidth * kHeight);
    const auto fill = [&](Surface& surface, Picture& picture, const RECTL& to, uint32_t value) {
      EXPECT_EQ(Fill(surface, to, value), DD_OK);
      Draw(picture, kWidth, to, [&](LONG, LONG) { return value & mask; });
    };
    const auto copy = [&](Surface& to, Picture& pictureTo, const RECTL& place, Surface& from,
                          const Picture& pictureFrom, POINTL start) {
      // The part has the size of the place, so nothing is stretched: {13, 7, 90, 50} from {3, 9}
      // gives {3, 9, 80, 52}.
      const RECTL part = {start.x, start.y, start.x + place.right - place.left, start.y + place.bottom - place.top};
      EXPECT_EQ(Copy(to, place, from, part), DD_OK);
      // Copied, because source and target may be the same picture, and a pixel drawn early would
      // be read again later.
      const Picture before = pictureFrom;
      Draw(pictureTo, kWidth, place, [&](LONG x, LONG y) {
        return before[(y - place.top + start.y) * kWidth + x - place.left + start.x];
      });
    };
    fill(a, ofA, {0, 0, kWidth, kHeight}, 0x11223344);
    fill(b, ofB, {0, 0, kWidth, kHeight}, 0x55667788);
    // Steps of overlapping rectangles, where the later one must win. The last is {77, 33, 97, 49},
    // still inside the surface.
    for (LONG i = 0; i < 12; ++i) fill(a, ofA, {i * 7, i * 3, i * 8 + 9, i * 4 + 5}, 0x01020304 * i);
    copy(b, ofB, {13, 7, 90, 50}, a, ofA, {3, 9});
    // Source and target overlap, the target 5 to the right and 3 down. Copying from the top left
    // would read pixels already overwritten.
    copy(a, ofA, {10, 10, 60, 40}, a, ofA, {5, 7});
    // A single row, onto the last one of the surface.
    copy(a, ofA, {0, 59, 100, 60}, b, ofB, {0, 20});
    EXPECT_EQ(Pixels(a), ofA);
    EXPECT_EQ(Pixels(b), ofB);
  }
}

TEST_F(Blits, TellWhenTheyAreDone) {
  Surface &a = Create(64, 64), &b = Create(64, 64);
  ASSERT_EQ(Fill(a, {0, 0, 64, 64}, 1), DD_OK);
  ASSERT_EQ(Copy(b, {0, 0, 64, 64}, a, {0, 0, 64, 64}), DD_OK);
  // The board hasn't run yet, so nothing can be done. Surface a counts as busy too, being both
  // filled and read from.
  for (Surface* surface : {&a, &b})
    for (DWORD what : {DDGBS_CANBLT, DDGBS_ISBLTDONE}) EXPECT_EQ(Status(*surface, what), DDERR_WASSTILLDRAWING);
  session->board.Run();
  for (Surface* surface : {&a, &b})
    for (DWORD what : {DDGBS_CANBLT, DDGBS_ISBLTDONE}) EXPECT_EQ(Status(*surface, what), DD_OK);
}

// The processor waits for nobody, and application windows don't lag behind.
TEST_F(Blits, PresentThreeFramesAhead) {
  constexpr DWORD kPresents = DDBLT_PRESENTATION | DDBLT_LAST_PRESENTATION;
  const RECTL all = {0, 0, 64, 64};
  TearDown();
  host::BoardProfile profile = host::PlainProfile();
  // The serials start 320 before they wrap, so they pass 0 during the rounds, and comparing them
  // must still work.
  profile.miniport.fenceSerial = 0u - 8 * 40;
  Start(profile);
  Surface &frame = Create(64, 64), &window = Create(64, 64);
  for (int round = 0; round < 30; ++round) {
    // Three presents are taken without waiting, and the fourth is put off. After the board has run
    // there is room for three again, 30 times over.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Copy(window, all, frame, all, kPresents), DD_OK);
    EXPECT_EQ(Copy(window, all, frame, all, kPresents), DDERR_WASSTILLDRAWING);
    session->board.Run();
  }
  // Unless the serial has passed 0, the rounds have proved nothing about the wrap.
  EXPECT_LT(session->miniport.Shared().fenceSerial, 0x80000000u) << "serials haven't wrapped";
}

// With a setting they do so once in each frame of the output, as long as it has any.
TEST_F(Blits, PresentAtBlanks) {
  constexpr DWORD kPresents = DDBLT_PRESENTATION | DDBLT_LAST_PRESENTATION;
  constexpr int kMostTries = 5000;
  const RECTL all = {0, 0, 64, 64};
  TearDown();
  Start(host::PlainProfile(), 1);
  host::Board& board = session->board;
  uint32_t blanks[2] = {};
  // The function refers to a local array, so it is taken away again at the end, before TearDown.
  board.OnFrame([&](uint32_t pipe) { ++blanks[pipe]; });
  Surface &frame = Create(64, 64), &window = Create(64, 64);
  // Asks again for as long as the driver puts it off. After the last try the answer is still
  // DDERR_WASSTILLDRAWING, and the caller's check fails instead of hanging.
  const auto present = [&] {
    for (int i = 0; i < kMostTries; ++i) {
      const HRESULT answer = Copy(window, all, frame, all, kPresents);
      if (answer != DDERR_WASSTILLDRAWING) return answer;
      KernelPause("test: presentation");
    }
    return DDERR_WASSTILLDRAWING;
  };
  for (int i = 0; i < 5; ++i) EXPECT_EQ(present(), DD_OK);
  // Five presents, one to a frame, have four gaps between them, hence at least four blanks.
  EXPECT_GE(blanks[0], 4u);

  const uint32_t control = board.Load(PipeControl(0));
  // With the pipe off no blank will come, and waiting for one would never end.
  board.Store(PipeControl(0), 0);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(present(), DD_OK) << "the output sleeps";
  board.Store(PipeControl(0), control);

  OutputPlace& place = session->miniport.Shared().headRecords[0].outputs.outputs[0];
  // The record now says that pipe 1 feeds the output. Blanks are counted there from 0, so those of
  // pipe 0 can't satisfy the check.
  place.pipe = 1;
  board.Display().SetMode(1, {640, 480});
  board.Store(PipeControl(1), kPipeEnable);
  blanks[1] = 0;
  for (int i = 0; i < 5; ++i) EXPECT_EQ(present(), DD_OK) << "the output has another pipe";
  EXPECT_GE(blanks[1], 4u);
  // The record and the pipe are put back before the session is unloaded.
  place.pipe = 0;
  board.Store(PipeControl(1), 0);
  board.OnFrame({});
}

TEST_F(Blits, LeaveTheRestToTheRuntime) {
  const RECTL all = {0, 0, 64, 64};
  Surface &a = Create(64, 64), &b = Create(64, 64), &film = Create(64, 64, kFilm);
  // Never passed to the driver for creation, and kept out of the application's list, so TearDown
  // doesn't destroy it.
  Surface without;
  without.local.lpGbl = &without.global;
  ASSERT_EQ(Fill(a, all, 7), DD_OK);
  ASSERT_EQ(Fill(b, all, 9), DD_OK);
  const Picture ofA = Pixels(a), ofB = Pixels(b);
  // Empty, reversed, outside by one pixel, and far outside. In 32 bits the last one's width wraps
  // to 1, so looking at the width alone would accept it.
  for (const RECTL& bad : {RECTL{0, 0, 0, 64},
                           {0, 0, 64, 0},
                           {10, 10, 5, 20},
                           {10, 10, 20, 5},
                           {-1, 0, 10, 10},
                           {0, -1, 10, 10},
                           {0, 0, 65, 64},
                           {0, 0, 64, 65},
                           {0, 0, 5000, 5000},
                           {LONG_MAX - 5, 0, LONG_MAX, 5},
                           {LONG_MIN, LONG_MIN, LONG_MAX, LONG_MAX},
                           {LONG_MAX, 0, LONG_MIN, 64}}) {
    SCOPED_TRACE(testing::Message() << bad.left << ", " << bad.top << " - " << bad.right << ", " << bad.bottom);
    EXPECT_EQ(Fill(a, bad, 1), kLeft);
    EXPECT_EQ(Fill(a, bad, 1, DDBLT_DEPTHFILL), kLeft);
    EXPECT_EQ(Copy(a, bad, b, all), kLeft);
    EXPECT_EQ(Copy(a, all, b, bad), kLeft);
    // Both rectangles are the same here, so the refusal can't be due to stretching.
    EXPECT_EQ(Copy(a, bad, b, bad), kLeft);
  }
  EXPECT_EQ(Fill(a, all, 1, 0), kLeft);
  EXPECT_EQ(Fill(film, all, 1), kLeft);
  EXPECT_EQ(Fill(without, all, 1), kLeft);
  EXPECT_EQ(Copy(a, all, without, all), kLeft);
  EXPECT_EQ(Copy(a, all, without, all, DDBLT_PRESENTATION), kLeft);
  // The part is 44 pixels wide and the place 32, so this would be a stretch.
  EXPECT_EQ(Copy(a, {0, 0, 32, 32}, a, {20, 20, 64, 64}), kLeft);
  EXPECT_EQ(Pixels(a), ofA);
  EXPECT_EQ(Pixels(b), ofB);
  // Status() expects the driver to handle the call, so this one is made by hand.
  DD_GETBLTSTATUSDATA status = {&directDraw, &without.local, DDGBS_CANBLT, E_FAIL, nullptr};
  EXPECT_EQ(DdGetBltStatus(&status), DDHAL_DRIVER_NOTHANDLED);
}

// Their pixels are as large as others', and mean something else.
TEST_F(Blits, DontTakeOtherPixelsForFilms) {
  const RECTL all = {0, 0, 64, 64}, part = {0, 0, 32, 32};
  Surface &film = Create(64, 64, kFilm), &other = Create(64, 64, Coded(FourCC("UYVY"))),
          &planes = Create(64, 64, Coded(FourCC("YV12")));
  Surface &picture = Create(64, 64), &narrow = Create(64, 64, k565), &grey = Create(64, 64, kGrey);
  const Picture before = Pixels(film);
  // Each source is tried at the film's size and at half of it, so that neither the plain nor the
  // stretching way takes it.
  for (Surface* from : {&other, &planes, &picture, &narrow, &grey})
    for (const RECTL& source : {all, part})
      EXPECT_EQ(Copy(film, all, *from, source), kLeft) << from->global.ddpfSurface.dwFourCC;
  Surface& second = Create(64, 64, kFilm);
  // Even a film of the same code isn't stretched onto another.
  EXPECT_EQ(Copy(film, all, second, part), kLeft);
  EXPECT_EQ(Copy(planes, all, grey, all), kLeft);
  EXPECT_EQ(Pixels(film), before);
}

// The application's memory is its own: it may be gone, or never have been there.
TEST_F(Blits, ReadWhatIsThere) {
  host::Process process;
  // The pixels are addresses in this process, and mean something only while the test runs inside
  // it.
  const host::InProcess inProcess(process);
  const RECTL all = {0, 0, 64, 64};
  Surface &a = Create(64, 64), &b = Create(64, 64);
  ASSERT_EQ(Fill(b, all, 9), DD_OK);
  const Picture ofB = Pixels(b);
  Surface system;
  system.local.lpGbl = &system.global;
  system.local.ddsCaps.dwCaps = DDSCAPS_SYSTEMMEMORY | DDSCAPS_OFFSCREENPLAIN;
  system.global.wWidth = system.global.wHeight = 64;
  system.global.ddpfSurface = kTrueColour;
  // 64 pixels of 4 bytes make a row of 256, and the whole picture takes 256 * 64 bytes.
  system.global.lPitch = 256;
  auto* memory = static_cast<uint32_t*>(process.Allocate(256 * 64));
  for (uint32_t i = 0; i < 64 * 64; ++i) memory[i] = i;
  system.global.fpVidMem = reinterpret_cast<ULONG>(memory);
  ASSERT_EQ(Copy(a, all, system, all), DD_OK);
  // Pixel i holds the value i, so the last one proves that the copy reached the end of the memory.
  EXPECT_EQ(Pixels(a)[64 * 64 - 1], 64u * 64 - 1);
  EXPECT_EQ(Copy(a, {0, 0, 32, 64}, system, all), kLeft);

  // The first two pitches lead far beyond the allocation. The last address is 4096 bytes below the
  // top of 32 bits, so a picture of 16384 bytes wraps around.
  for (const auto& [address, pitch] : {std::pair{system.global.fpVidMem, LONG_MAX / 64},
                                       {system.global.fpVidMem, 1 << 20},
                                       {0ul, 256l},
                                       {0xFFFFF000ul, 256l}}) {
    system.global.fpVidMem = address;
    system.global.lPitch = pitch;
    EXPECT_EQ(Copy(a, all, system, all), kLeft) << std::hex << address << ", " << pitch;
  }
  process.Free(memory);
  // Address and pitch are the ones that worked before. Only the memory behind them is gone.
  system.global.fpVidMem = reinterpret_cast<ULONG>(memory);
  system.global.lPitch = 256;
  EXPECT_EQ(Copy(a, all, system, all), kLeft);
  EXPECT_EQ(Pixels(b), ofB);
}

}  // namespace
