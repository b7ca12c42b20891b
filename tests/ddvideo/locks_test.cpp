// Applications write into their surfaces by themselves.

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/surface/transfer.h"
#include "tests/session/session.h"

namespace {

constexpr DDPIXELFORMAT kTrueColour = {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, {32}, {0xFF0000}, {0xFF00}, {0xFF}, {0}};
constexpr DDPIXELFORMAT kBlocks = {sizeof(DDPIXELFORMAT), DDPF_FOURCC, FourCC("DXT5"), {}, {}, {}, {}, {}};

// The tests play the part of DirectDraw: they fill its structures and call the driver's callbacks
// themselves. Start loads a session and maps the memory, Create and Destroy frame the life of a
// surface, and TearDown compares what is left with the state noted at the start.
class Locks : public testing::Test {
 protected:
  // These stand for the structures that DirectDraw owns. Create links them, and the driver refers
  // to them until Destroy, so a surface has to be destroyed before its Surface leaves the scope.
  struct Surface {
    DD_SURFACE_LOCAL local = {};
    DD_SURFACE_GLOBAL global = {};
    DD_SURFACE_MORE more = {};
  };

  void Start(const std::map<std::string, uint32_t>& options = {}, uint32_t chip = 0x0001) {
    session = std::make_unique<Session>(host::PlainProfile(1, chip));
    for (const auto& [key, value] : options) session->miniport.SetOption(key, value);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(640, 480, 32)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    pdev = session->Pdev();
    directDraw.dhpdev = HandleOf(pdev);
    // Noted before the view is mapped, so TearDown has to unmap it before it compares.
    before = session->LeftBehind();
    view = Map(process);
  }
  // Tests may call this themselves to end a round. The session is gone afterwards, so the call by
  // the framework returns at once.
  void TearDown() override {
    if (!session) return;
    EXPECT_EQ(Map(process, view), view);
    EXPECT_EQ(session->LeftBehind(), before);
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }

  // Maps if no address is given, otherwise unmaps that one. A failure gives 0.
  ULONG Map(const host::Process& by, ULONG mapped = 0) {
    DD_MAPMEMORYDATA data = {&directDraw, !mapped, reinterpret_cast<HANDLE>(by.Id()), mapped, E_FAIL};
    EXPECT_EQ(DdMapMemory(&data), DDHAL_DRIVER_HANDLED);
    return data.ddRVal == DD_OK ? data.fpProcess : 0;
  }

  CSurface* Create(Surface& surface, uint32_t width, uint32_t height, const DDPIXELFORMAT& format = kTrueColour,
                   DWORD caps = DDSCAPS_OFFSCREENPLAIN) {
    surface.local.lpGbl = &surface.global;
    surface.local.lpSurfMore = &surface.more;
    surface.local.ddsCaps.dwCaps = caps | DDSCAPS_VIDEOMEMORY;
    surface.global.wWidth = width;
    surface.global.wHeight = height;
    surface.global.ddpfSurface = format;
    DDSURFACEDESC description = {};
    description.ddsCaps = surface.local.ddsCaps;
    DD_SURFACE_LOCAL* list[] = {&surface.local};
    DD_CREATESURFACEDATA data = {&directDraw, &description, list, 1, E_FAIL, nullptr};
    DdCreateSurface(&data);
    EXPECT_EQ(data.ddRVal, DD_OK);
    host::SetSurfaceProcess(&surface.local, &process);
    return DdSurfaceOf(&surface.local);
  }
  void Destroy(Surface& surface) {
    DD_DESTROYSURFACEDATA data = {&directDraw, &surface.local, E_FAIL, nullptr};
    DdDestroySurface(&data);
    host::SetSurfaceProcess(&surface.local, nullptr);
  }

  // An address must come exactly when the lock succeeds. The view goes along as the process's
  // mapping, so a test can set it to 0 to see a lock fail.
  DD_LOCKDATA Lock(Surface& surface, const RECTL* area = nullptr, DWORD flags = 0) {
    DD_LOCKDATA data = {
        &directDraw, &surface.local, area != nullptr, area ? *area : RECTL{}, nullptr, E_FAIL, nullptr, flags, view};
    EXPECT_EQ(DdLock(&data), DDHAL_DRIVER_HANDLED);
    EXPECT_EQ(data.ddRVal == DD_OK, data.lpSurfData != nullptr);
    return data;
  }
  uint32_t* Pixels(Surface& surface, const RECTL* area = nullptr, DWORD flags = 0) {
    return static_cast<uint32_t*>(Lock(surface, area, flags).lpSurfData);
  }
  void Unlock(Surface& surface) {
    DD_UNLOCKDATA data = {&directDraw, &surface.local, E_FAIL, nullptr};
    EXPECT_EQ(DdUnlock(&data), DDHAL_DRIVER_NOTHANDLED);
    EXPECT_EQ(data.ddRVal, DD_OK);
  }

  // Reads the board's memory where the image lies, past any lock, so it shows just what has really
  // arrived there.
  uint32_t Shown(const CSurface& surface, uint32_t x, uint32_t y) {
    const SurfaceLayout& layout = surface.layouts[kUsageMemory];
    return session->board.ReadPixels({layout.placement, layout.widthFormat, layout.heightDepth}, x, y, 1, 1)[0];
  }
  // The fill is only queued: until the board runs, the engine still has it to do, and locks are
  // refused.
  void Fill(CSurface* surface, const RECTL& rect, uint32_t value) {
    CDevLockGuard lock(pdev);
    SurfaceFillRequest fill;
    fill.rectangle = rect;
    fill.value = value;
    EXPECT_TRUE(SurfaceFill(surface, &fill));
  }

  std::unique_ptr<Session> session;
  CPdev* pdev = nullptr;
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  host::Process process;
  // Declared after the process it refers to, so it is left before that goes.
  host::InProcess inProcess{process};
  ULONG view = 0;
  std::string before;
};

// Also when no image gets a window, as if the aperture were full.
TEST_F(Locks, LeadToThePixels) {
  for (uint32_t staged : {0, 1}) {
    SCOPED_TRACE(staged);
    Start({{"System.MmDebugFlags", staged}});
    Surface surface;
    CSurface* object = Create(surface, 100, 50);
    const RECTL part = {10, 20, 30, 40};
    uint32_t* pixels = Pixels(surface, &part);
    ASSERT_TRUE(pixels);
    const uint32_t pitch = surface.global.lPitch / 4;
    pixels[0] = 0x123456;
    // The address is that of the area's corner, but rows keep the pitch of the whole surface. So
    // this is pixel 11, 21.
    pixels[pitch + 1] = 0x654321;
    Unlock(surface);
    EXPECT_EQ(Shown(*object, 10, 20), 0x123456u);
    EXPECT_EQ(Shown(*object, 11, 21), 0x654321u);

    // The last unlock brings what came through all of them.
    uint32_t* first = Pixels(surface);
    // Even a lock that discards the contents must leave them here, since another lock is still
    // open on the same pixels.
    uint32_t* second = Pixels(surface, nullptr, DDLOCK_READONLY | DDLOCK_DISCARDCONTENTS);
    ASSERT_TRUE(first && second);
    EXPECT_EQ(second[20 * pitch + 10], 0x123456u);
    first[0] = 1;
    second[1] = 2;
    Unlock(surface);
    Unlock(surface);
    Unlock(surface);  // one too many
    EXPECT_EQ(Shown(*object, 0, 0), 1u);
    EXPECT_EQ(Shown(*object, 1, 0), 2u);

    // What is locked can go.
    ASSERT_TRUE(Pixels(surface));
    Destroy(surface);
    TearDown();
  }
}

TEST_F(Locks, AreRefusedWhileTheEngineDraws) {
  Start();
  Surface surface;
  CSurface* object = Create(surface, 64, 64);
  Fill(object, {0, 0, 64, 64}, 7);
  EXPECT_EQ(Lock(surface).ddRVal, DDERR_WASSTILLDRAWING);
  session->board.Run();
  uint32_t* pixels = Pixels(surface);
  ASSERT_TRUE(pixels);
  EXPECT_EQ(pixels[0], 7u);
  Unlock(surface);

  // Without a view of the memory there is no address, and nothing stays locked.
  const ULONG known = view;
  // Several failed attempts in a row, so that a count raised by any of them would show.
  view = 0;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Lock(surface).ddRVal, DDERR_WASSTILLDRAWING);
  view = known;
  EXPECT_EQ(object->lockCount, 0u);
  Destroy(surface);
}

// Later chips may lend plain rows beside the image. What the application leaves as it is must be in them, too.
TEST_F(Locks, KeepWhatIsntWritten) {
  Start({{"DirectX.DdLockFlags", 1u << 5}}, 0x2001);
  // The plain rows belong to this process, so it has to be entered for the lock and ended after
  // the surface is gone.
  host::Process application;
  const host::InProcess context(application);
  Surface surface;
  CSurface* object = Create(surface, 64, 64, kTrueColour, DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE);
  Fill(object, {0, 0, 64, 64}, 7);
  session->board.Run();
  uint32_t* pixels = Pixels(surface);
  ASSERT_TRUE(pixels);
  ASSERT_TRUE(object->linearLock.linear);
  // One pixel is written and its neighbour is not. If the rows weren't filled from the image
  // first, bringing them back would wipe out the neighbour's 7.
  pixels[1] = 8;
  Unlock(surface);
  EXPECT_EQ(Shown(*object, 1, 0), 8u);
  EXPECT_EQ(Shown(*object, 2, 0), 7u);
  Destroy(surface);
  application.End();
}

// The mode is changed by another process, and the application writes on in what it has locked.
TEST_F(Locks, StayWithTheirProcess) {
  Start({{"DirectX.DdLockFlags", 1u << 5}}, 0x2001);
  constexpr DWORD kTarget = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE;
  host::Process application, next;
  // Volatile, as the two addresses could lead to the same memory: the compiler must really store
  // both values and read the first again.
  const auto lock = [&](Surface& surface, host::Process& process) -> volatile uint32_t* {
    const host::InProcess context(process);
    Create(surface, 64, 64, kTrueColour, kTarget);
    session->board.Run();
    return Pixels(surface);
  };
  for (uint32_t round = 0; round < 2; ++round) {
    Surface surface, other;
    volatile uint32_t* const pixels = lock(surface, application);
    // The surface goes while it is locked. Its old address must stay usable, yet must not reach
    // what the next process gets.
    Destroy(surface);
    volatile uint32_t* const others = lock(other, next);
    ASSERT_TRUE(pixels && others);
    *others = 7;
    *pixels = 8;
    EXPECT_EQ(*others, 7u) << round;
    Destroy(other);
  }
  application.End();
  next.End();
}

TEST_F(Locks, FindBlocksOfTexels) {
  Start();
  Surface surface;
  Create(surface, 128, 64, kBlocks, DDSCAPS_TEXTURE);
  const auto* whole = static_cast<uint8_t*>(Lock(surface).lpSurfData);
  const RECTL part = {32, 8, 64, 64};
  const auto* at = static_cast<uint8_t*>(Lock(surface, &part).lpSurfData);
  // 8 rows of texels down, and 32 / 4 = 8 blocks of 16 bytes to the right, 128 bytes.
  EXPECT_EQ(at - whole, 8 * static_cast<int>(SurfaceGetPitch(DdSurfaceOf(&surface.local))) + 32 / 4 * 16);
  Unlock(surface);
  Unlock(surface);
  Destroy(surface);
}

// A copy belongs to its process: that may write behind its end, or give the memory away.
TEST_F(Locks, TrustNoCopy) {
  Start({{"System.MmDebugFlags", 1}});
  Surface surface;
  CSurface* object = Create(surface, 64, 64);
  Fill(object, {0, 0, 64, 64}, 7);
  session->board.Run();

  uint32_t* pixels = Pixels(surface);
  ASSERT_TRUE(pixels);
  {
    host::Process other;
    host::InProcess context(other);
    // The copy lies in the first process, so another one can't be given its address.
    EXPECT_EQ(Lock(surface).ddRVal, DDERR_WASSTILLDRAWING);
  }
  pixels[0] = 1;
  pixels[64 * surface.global.lPitch / 4 + 1] = 1;  // in the guard
  Unlock(surface);
  // With the guard overwritten nothing of the copy is brought back, not even the pixel that was
  // written properly.
  EXPECT_EQ(Shown(*object, 0, 0), 7u);
  EngFreePrivateUserMem(&surface.local, pixels);

  pixels = Pixels(surface);
  ASSERT_TRUE(pixels);
  // Now the memory goes before the unlock, which has to notice that and must not read from it.
  EngFreePrivateUserMem(&surface.local, pixels);
  Unlock(surface);
  EXPECT_EQ(Shown(*object, 0, 0), 7u);
  Destroy(surface);
}

}  // namespace
