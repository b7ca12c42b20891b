// Applications ask for whatever comes to their minds, in any order.
#include <climits>
#include <random>

#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "tests/ddvideo/application_surfaces.h"
#include "tests/session/session.h"

namespace {

constexpr uint32_t kWidth = 96, kHeight = 64;

class RandomCalls : public testing::Test {
 protected:
  using Surface = ApplicationSurfaces::Surface;
  // More surfaces than this aren't made: a draw of 0 with a full list turns into a blit.
  static constexpr size_t kMost = 12;

  void SetUp() override {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    // The serial starts 4000 short of the end of 32 bits, so that the count can run over to zero
    // while the calls go on.
    profile.miniport.fenceSerial = 0u - 8 * 500;
    session = std::make_unique<Session>(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, 32)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    directDraw.dhpdev = HandleOf(session->Pdev());
    // Results start as E_FAIL here and in the calls below, so a handled call that writes none is
    // noticed.
    DD_MAPMEMORYDATA map = {&directDraw, TRUE, reinterpret_cast<HANDLE>(process->Id()), 0, E_FAIL};
    DdMapMemory(&map);
    ASSERT_EQ(map.ddRVal, DD_OK);
    view = map.fpProcess;
  }
  void TearDown() override {
    while (!application.list.empty()) Destroy(0);
    // Surfaces go before the mapping and the driver, and the process goes after both. LeftBehind
    // is asked once all of them are gone.
    DD_MAPMEMORYDATA map = {&directDraw, FALSE, reinterpret_cast<HANDLE>(process->Id()), view, E_FAIL};
    DdMapMemory(&map);
    session->Unload();
    inProcess.reset();
    process.reset();  // some images stay until then
    EXPECT_EQ(session->LeftBehind(), "");
  }

  // A most of zero would divide by zero, so callers that pass the list's size need a surface in
  // it.
  uint32_t Below(uint32_t most) { return random() % most; }
  template <class T, size_t count>
  T Any(const T (&choices)[count]) { return choices[Below(count)]; }

  // Eleven of twelve lie from 0 to 99, a little beyond the 96 columns. The rest come from the odd
  // values, among them the ends of the number range, where a width or a sum overflows.
  LONG Coordinate() {
    constexpr LONG kOdd[] = {LONG_MIN, LONG_MAX, -1, 0, 5000, 0x10000, LONG_MAX - 3};
    return Below(12) ? LONG(Below(kWidth + 4)) : Any(kOdd);
  }
  RECTL Rect() {
    if (Below(3) == 0) return {0, 0, 16, 16};
    RECTL rect = {Coordinate(), Coordinate(), Coordinate(), Coordinate()};
    // One pair in eight keeps the order it was drawn in, so some rectangles stay inverted.
    if (Below(8) && rect.left > rect.right) std::swap(rect.left, rect.right);
    if (Below(8) && rect.top > rect.bottom) std::swap(rect.top, rect.bottom);
    return rect;
  }
  // One in twenty is a surface that was never passed to DdCreateSurface.
  DD_SURFACE_LOCAL* Pick() { return Below(20) ? application.list[Below(application.list.size())] : &nobodys.local; }

  void Create() {
    const DDPIXELFORMAT formats[] = {kTrueColour, kTrueColour, Rgb(16, 0xF800, 0x7E0, 0x1F), Rgb(8, 0, 0, 0), Coded(FourCC("YUY2")),
                                     Coded(FourCC("YV12")), Coded(FourCC("NV12")), Coded(FourCC("DXT1")), Depth(16, 0xFFFF),
                                     Rgb(32, 1, 2, 4)};
    constexpr DWORD kCaps[] = {DDSCAPS_OFFSCREENPLAIN, DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE, DDSCAPS_TEXTURE,
                               DDSCAPS_FLIP | DDSCAPS_COMPLEX | DDSCAPS_BACKBUFFER, DDSCAPS_PRIMARYSURFACE | DDSCAPS_FLIP | DDSCAPS_COMPLEX,
                               DDSCAPS_OVERLAY, DDSCAPS_ZBUFFER};
    constexpr uint32_t kSides[] = {1, 16, 33, kWidth, 200};
    const DWORD caps = Any(kCaps);
    // What can be flipped gets the size and format of the mode, and the rest get any side and
    // format.
    const bool isScreens = caps & DDSCAPS_FLIP;
    Surface& surface = application.Add(isScreens ? kWidth : Any(kSides), isScreens ? kHeight : Any(kSides),
                                       isScreens ? kTrueColour : Any(formats), caps | DDSCAPS_VIDEOMEMORY);
    DDSURFACEDESC description = {};
    description.ddsCaps = surface.local.ddsCaps;
    DD_SURFACE_LOCAL* list[] = {&surface.local};
    DD_CREATESURFACEDATA data = {&directDraw, &description, list, 1, E_FAIL, nullptr};
    DdCreateSurface(&data);
    // Running out of memory is a fair answer. The surface stays in the list even then, so later
    // calls also meet surfaces that got no memory.
    EXPECT_TRUE(data.ddRVal == DD_OK || data.ddRVal == DDERR_OUTOFVIDEOMEMORY);
    host::SetSurfaceProcess(&surface.local, &*process);
  }
  void Destroy(size_t index) {
    DD_SURFACE_LOCAL* local = application.list[index];
    DD_DESTROYSURFACEDATA data = {&directDraw, local, E_FAIL, nullptr};
    DdDestroySurface(&data);
    host::SetSurfaceProcess(local, nullptr);
    application.list.erase(application.list.begin() + index);
  }

  // Left to the runtime, done, or put off.
  void Expect(DWORD answer, HRESULT result, HRESULT also = DD_OK) {
    // An answer of not handled leaves the result open, so its E_FAIL counts for nothing. A handled
    // call may fail in just the one way that also names, as Lock does with E_FAIL.
    EXPECT_TRUE(answer == DDHAL_DRIVER_NOTHANDLED || result == DD_OK || result == DDERR_WASSTILLDRAWING || result == also)
        << std::hex << result;
  }
  void Blt() {
    constexpr DWORD kFlags[] = {DDBLT_COLORFILL, DDBLT_DEPTHFILL, DDBLT_ROP, DDBLT_ROP, DDBLT_ROP | DDBLT_KEYSRC,
                                DDBLT_ROP | DDBLT_KEYSRCOVERRIDE, DDBLT_ROP | DDBLT_PRESENTATION | DDBLT_LAST_PRESENTATION, 0};
    DD_BLTDATA data = {};
    data.lpDD = &directDraw;
    data.lpDDDestSurface = Pick();
    data.lpDDSrcSurface = Pick();
    // The board's 3D engine doesn't read compressed texels yet.
    if (data.lpDDSrcSurface->lpGbl->ddpfSurface.dwFourCC == FourCC("DXT1")) data.lpDDSrcSurface = data.lpDDDestSurface;
    data.rDest = Rect();
    // Equal rectangles make at least half of the blits unscaled, and with the same surface on both
    // sides a copy onto itself.
    data.rSrc = Below(2) ? data.rDest : Rect();
    data.dwFlags = Below(30) ? Any(kFlags) : random();
    data.bltFX.dwFillColor = random();
    data.ddRVal = E_FAIL;
    const DWORD answer = DdBlt(&data);
    Expect(answer, data.ddRVal);
  }
  void Flip() {
    constexpr DWORD kFlags[] = {0, DDFLIP_NOVSYNC, DDFLIP_INTERVAL2, DDFLIP_INTERVAL4, DDFLIP_ODD};
    // Both surfaces are picked independently, so they may be the same one or belong to no common
    // chain.
    DD_FLIPDATA data = {&directDraw, Pick(), Pick(), Any(kFlags), E_FAIL, nullptr, nullptr, nullptr};
    const DWORD answer = DdFlip(&data);
    Expect(answer, data.ddRVal);
  }
  void Ask() {
    DD_GETBLTSTATUSDATA blit = {&directDraw, Pick(), random() & 3u, E_FAIL, nullptr};
    DWORD answer = DdGetBltStatus(&blit);
    Expect(answer, blit.ddRVal);
    DD_GETFLIPSTATUSDATA flip = {&directDraw, Pick(), random() & 3u, E_FAIL, nullptr};
    answer = DdGetFlipStatus(&flip);
    Expect(answer, flip.ddRVal);
    DD_SETCOLORKEYDATA key = {&directDraw, Pick(), DWORD(random()), {1, 1}, E_FAIL, nullptr};
    DdSetColorKey(&key);
  }
  void Lock() {
    DD_LOCKDATA data = {&directDraw, Pick(), 0, {}, nullptr, E_FAIL, nullptr, DWORD(random()), view};
    const DWORD answer = DdLock(&data);
    Expect(answer, data.ddRVal, E_FAIL);
    // A successful lock has to give memory that can be written. The volatile access keeps the
    // compiler from dropping the write.
    if (answer == DDHAL_DRIVER_HANDLED && data.ddRVal == DD_OK) static_cast<volatile uint8_t*>(data.lpSurfData)[0] = 5;
  }
  void Unlock() {
    DD_UNLOCKDATA data = {&directDraw, Pick(), E_FAIL, nullptr};
    // No lock has to come before it, as the surface is picked at random, and each unlock is left
    // to the runtime.
    EXPECT_EQ(DdUnlock(&data), DDHAL_DRIVER_NOTHANDLED);
  }

  std::unique_ptr<Session> session;
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  std::optional<host::Process> process{std::in_place};
  std::optional<host::InProcess> inProcess{std::in_place, *process};
  ULONG view = 0;
  ApplicationSurfaces application;
  Surface nobodys = [] { return Surface{}; }();
  // The fixed seed makes a failing sequence come again.
  std::mt19937 random{3};
};

TEST_F(RandomCalls, AreAllAnswered) {
  // Blt reads the pixel format through lpGbl of whatever Pick returns, so this comes before the
  // first call.
  nobodys.local.lpGbl = &nobodys.global;
  for (int i = 0; i < 5000 && !HasFailure(); ++i) {
    const uint32_t what = Below(40);
    // Pick needs a surface in the list, so an empty one is dealt with first. Of the 40 numbers 18
    // blit and 5 flip.
    if (application.list.empty() || (what == 0 && application.list.size() < kMost)) Create();
    else if (what == 1) Destroy(Below(application.list.size()));
    else if (what < 20) Blt();
    else if (what < 25) Flip();
    else if (what < 28) Lock();
    else if (what < 31) Unlock();
    else if (what < 34) session->board.Blank(0);
    else if (what < 36) session->board.Run();
    else Ask();
  }
}

}  // namespace
