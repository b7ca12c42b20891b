// What Direct3D has drawn with smooth edges is what applications see. The tests play Direct3D's part:
// SurfaceShadowUpdate comes before its drawing.
#include "driver/ddvideo/supersample.h"

#include <random>

#include "driver/core/device_lock.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/display/display_head.h"
#include "driver/memory/vidmem_layout.h"
#include "tests/ddvideo/application_surfaces.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

using Picture = std::vector<uint32_t>;
constexpr uint32_t kWidth = 96, kHeight = 32;
// The capabilities make the difference: mode 0x51 gives a companion to surfaces with
// DDSCAPS_3DDEVICE, but none to a plain offscreen surface.
constexpr DWORD kTarget = DDSCAPS_3DDEVICE | DDSCAPS_OFFSCREENPLAIN,
                kBack = DDSCAPS_3DDEVICE | DDSCAPS_FLIP | DDSCAPS_BACKBUFFER;
constexpr DDPIXELFORMAT kColours = Rgb(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000);  // every bit means something
// Doubles both sides without needing the antialiasing hint: a target of 64 by 48 gets a companion
// of 128 by 96.
constexpr uint32_t kOn = 0x51;  // AAMode

// Calls the driver's DirectDraw callbacks directly with structures filled in by hand. Each surface
// can have a companion, a larger one in `shadowPair` that Direct3D draws into. While the pair is
// `current` the companion has the newest picture, and whoever reads the surface must get it scaled
// down. Start comes before everything else, and End checks that neither video memory nor anything
// else is left behind.
class Supersampled : public testing::Test {
 protected:
  using Surface = ApplicationSurfaces::Surface;

  void Start(uint32_t mode = kOn, bool isDeep = false) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    if (isDeep) profile.miniport.shown = {kSurfaceDeeper, 0, 1};
    session = std::make_unique<Session>(profile);
    session->miniport.SetOption("3D.AAMode", mode);
    // These three options follow isDeep, so a run with ten bits differs from the other in more
    // than the depth of the displayed surface.
    for (const char* option : {"3D.TintamaraFullScreen", "3D.TintamaraRender", "3D.OGLTearingFree"})
      session->miniport.SetOption(option, isDeep);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, 32)) &&
                session->heads[0]->EnableSurface());
    pdev = session->Pdev();
    directDraw.dhpdev = HandleOf(pdev);
    // Measured once the desktop has its memory, so that any difference in End comes from the
    // surfaces of the test.
    free = Free();
    mapped = Map(0);
  }
  // Surfaces go first, then the mapping, then the driver. Free needs the loaded driver and must
  // come before Unload. The reset tells TearDown that nothing is left to do, so a test may call
  // Start and End several times.
  void End() {
    for (DD_SURFACE_LOCAL* local : application.list) Destroy(*local);
    application.list.clear();
    EXPECT_EQ(Free(), free);
    Map(mapped);
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }
  void TearDown() override {
    // Also runs after a failed ASSERT, so that a test which stops early still cleans up.
    if (session) End();
  }
  // Maps video memory for the process if `before` is 0 and otherwise undoes the mapping at that
  // address. Start keeps the result, which Locked passes on with each lock.
  ULONG Map(ULONG before) {
    DD_MAPMEMORYDATA data = {&directDraw, !before, reinterpret_cast<HANDLE>(host::Process::Current().Id()), before,
                             E_FAIL};
    EXPECT_EQ(DdMapMemory(&data), DDHAL_DRIVER_HANDLED);
    return data.fpProcess;
  }
  uint32_t Free() const { return VidMemLocalFree(pdev->vidMem->layout, 0, TRUE); }

  // Null means that the driver refused. The answer starts as E_FAIL, so a callback that sets
  // nothing counts as a refusal too. Only tests that expect to run out of memory call this
  // directly.
  Surface* TryCreate(uint32_t width, uint32_t height, DWORD caps, const DDPIXELFORMAT& format = kColours,
                     DWORD caps2 = 0) {
    Surface& surface = application.Add(width, height, format, caps | DDSCAPS_VIDEOMEMORY, caps2);
    DDSURFACEDESC description = {};
    description.ddsCaps = surface.local.ddsCaps;
    DD_SURFACE_LOCAL* list[] = {&surface.local};
    DD_CREATESURFACEDATA data = {&directDraw, &description, list, 1, E_FAIL, nullptr};
    DdCreateSurface(&data);
    return data.ddRVal == DD_OK ? &surface : nullptr;
  }
  template <class... Arguments>
  Surface& Create(const Arguments&... arguments) {
    Surface* surface = TryCreate(arguments...);
    // There is no surface to refer to, and an ASSERT can't leave a function that returns a
    // reference.
    if (!surface) std::abort();
    return *surface;
  }
  void Destroy(DD_SURFACE_LOCAL& local) {
    DD_DESTROYSURFACEDATA data = {&directDraw, &local, E_FAIL, nullptr};
    EXPECT_EQ(DdDestroySurface(&data), DDHAL_DRIVER_HANDLED);
  }

  // E_NOTIMPL says that the driver didn't handle the blit at all, which keeps this apart from a
  // blit that it handled and refused.
  HRESULT Blt(DD_BLTDATA& data) {
    data.lpDD = &directDraw;
    data.ddRVal = E_FAIL;
    return DdBlt(&data) == DDHAL_DRIVER_HANDLED ? data.ddRVal : E_NOTIMPL;
  }
  HRESULT Fill(Surface& surface, const RECTL& to, DWORD colour) {
    DD_BLTDATA data = {};
    data.lpDDDestSurface = &surface.local;
    data.rDest = to;
    data.dwFlags = DDBLT_COLORFILL;
    data.bltFX.dwFillColor = colour;
    return Blt(data);
  }
  // The source key is a range with a single colour in it. It matters only if `flags` asks for a
  // key.
  HRESULT Copy(Surface& to, const RECTL& place, Surface& from, const RECTL& part, DWORD flags = 0, DWORD key = 0) {
    DD_BLTDATA data = {};
    data.lpDDDestSurface = &to.local;
    data.rDest = place;
    data.lpDDSrcSurface = &from.local;
    data.rSrc = part;
    data.dwFlags = DDBLT_ROP | flags;
    data.bltFX.ddckSrcColorkey = {key, key};
    return Blt(data);
  }
  // `from` is the surface now in front and `to` the one to be shown. DDERR_WASSTILLDRAWING comes
  // back to the caller, who decides whether to try again.
  HRESULT Flip(Surface& from, Surface& to, DWORD flags) {
    DD_FLIPDATA data = {&directDraw, &from.local, &to.local, flags, E_FAIL, nullptr, nullptr, nullptr};
    EXPECT_EQ(DdFlip(&data), DDHAL_DRIVER_HANDLED);
    return data.ddRVal;
  }
  // As the application finds them. Then it writes others, if there are any.
  Picture Locked(Surface& surface, const Picture& written = {}) {
    DD_LOCKDATA data = {};
    data.lpDD = &directDraw;
    data.lpDDSurface = &surface.local;
    // An empty `written` makes the lock read-only. Otherwise it must have a pixel for every one of
    // the surface, in rows without gaps.
    data.dwFlags = written.empty() ? DWORD{DDLOCK_READONLY} : 0;
    data.fpProcess = mapped;
    while (DdLock(&data) == DDHAL_DRIVER_HANDLED && data.ddRVal == DDERR_WASSTILLDRAWING) KernelPause("test: lock");
    EXPECT_EQ(data.ddRVal, DD_OK);
    // The empty picture has the wrong size, so a later comparison fails too instead of passing by
    // chance.
    if (data.ddRVal != DD_OK) return {};
    Picture picture;
    for (uint32_t y = 0; y < surface.global.wHeight; ++y) {
      // Rows lie lPitch bytes apart, which can be more than their pixels need. Pixels are taken to
      // have 32 bits.
      auto* row = reinterpret_cast<uint32_t*>(static_cast<uint8_t*>(data.lpSurfData) + y * surface.global.lPitch);
      // Each row is read before it is overwritten, so the result is always the content from before
      // the call.
      picture.insert(picture.end(), row, row + surface.global.wWidth);
      if (!written.empty()) std::copy_n(written.begin() + y * surface.global.wWidth, surface.global.wWidth, row);
    }
    DD_UNLOCKDATA unlock = {&directDraw, &surface.local, E_FAIL, nullptr};
    DdUnlock(&unlock);
    return picture;
  }

  // From here on Direct3D draws into the companion.
  CSurface* Render(Surface& surface) {
    // The update runs under the device lock. Afterwards `current` must be set, since what Direct3D
    // draws next exists in the companion only.
    const CDevLockGuard lock(pdev);
    ScaleTransform& pair = DdSurfaceOf(&surface.local)->shadowPair;
    SurfaceShadowUpdate(&pair, nullptr);
    EXPECT_TRUE(pair.current);
    return pair.shadow;
  }
  // Each pixel of the surface becomes half of one colour and half of another.
  void DrawStripes(Surface& surface, uint32_t even, uint32_t odd) {
    // Render takes the device lock for itself and has released it before the guard below takes it
    // again.
    CSurface* companion = Render(surface);
    const CDevLockGuard lock(pdev);
    // Stripes are one companion pixel wide. In a companion of twice the width, columns 10 and 11
    // make up column 5 of the surface, one in each colour.
    for (LONG x = 0; x < static_cast<LONG>(companion->width); ++x) {
      SurfaceFillRequest fill;
      fill.rectangle = {x, 0, x + 1, static_cast<LONG>(companion->height)};
      fill.value = x % 2 ? odd : even;
      ASSERT_TRUE(SurfaceFill(companion, &fill));
    }
  }

  std::unique_ptr<Session> session;
  CPdev* pdev = nullptr;
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  ApplicationSurfaces application;
  // Free video memory at the end of Start, to which End must return.
  uint32_t free = 0;
  // Where this process sees video memory. It is used for locks and given back in End.
  ULONG mapped = 0;
};

constexpr RECTL kAll = {0, 0, kWidth, kHeight};

TEST_F(Supersampled, SurfacesHaveLargerCompanions) {
  const DDPIXELFORMAT depth = Depth(16, 0xFFFF), largeDepth = Depth(32, 0xFFFFFF);
  constexpr DWORD kHint = DDSCAPS2_HINTANTIALIASING;
  struct Case {
    uint32_t mode;
    DWORD caps, caps2;  // of the target
    uint32_t width, height;
    // Zeros mean that there must be no companion.
    uint32_t columns, rows;            // of its companion
    uint32_t depthColumns, depthRows;  // of a depth buffer's that comes after it
  };
  // Mode 0x31000051 scales by 5/4 and 7/4, so 64 by 48 becomes 80 by 84. A width of 1600 would
  // double to 3200 but stops at 2047, and a surface 2048 wide gets none. Mode 0x50 needs the hint.
  // With 0x41 the depth buffer has a companion after a back buffer but not after an offscreen
  // target.
  for (const Case& test : {
           Case{0x52, kTarget, 0, 64, 48, 0, 0, 0, 0},
           {0x52, kTarget, kHint, 64, 48, 0, 0, 0, 0},
           {0x53, kTarget, 0, 64, 48, 0, 0, 0, 0},
           {0x50, kTarget, 0, 64, 48, 0, 0, 0, 0},
           {0x50, kTarget, kHint, 64, 48, 128, 96, 128, 96},
           {0x51, kTarget, 0, 64, 48, 128, 96, 128, 96},
           {0x51, DDSCAPS_OFFSCREENPLAIN, 0, 64, 48, 0, 0, 128, 96},
           {0x31000051, kTarget, 0, 64, 48, 80, 84, 80, 84},
           {0x41, kTarget, 0, 64, 48, 128, 96, 0, 0},
           {0x41, kBack, 0, kWidth, kHeight, 2 * kWidth, 2 * kHeight, 2 * kWidth, 2 * kHeight},
           {0x51, kTarget, 0, 1600, 32, 2047, 64, 2047, 64},
           {0x51, kTarget, 0, 2048, 32, 0, 0, 0, 0},
       }) {
    SCOPED_TRACE(testing::Message() << std::hex << test.mode << ", " << test.caps << std::dec << ", " << test.width);
    Start(test.mode);
    const auto expect = [](const Surface& surface, uint32_t columns, uint32_t rows) {
      const ScaleTransform& pair = DdSurfaceOf(&surface.local)->shadowPair;
      // Checked before the size is read, as the companion may be null. An ASSERT leaves only this
      // lambda.
      ASSERT_EQ(pair.shadow != nullptr, columns != 0);
      if (!columns) return;
      EXPECT_EQ(pair.shadow->width, columns);
      EXPECT_EQ(pair.shadow->height, rows);
    };
    // The order counts: the depth buffer comes second, since its companion must have the size that
    // goes with the target before it.
    expect(Create(test.width, test.height, test.caps, kColours, test.caps2), test.columns, test.rows);
    expect(Create(test.width, test.height, DDSCAPS_ZBUFFER, depth), test.depthColumns, test.depthRows);
    End();
  }
  Start(0x54);
  Create(64, 64, kTarget, kColours, kHint);
  // After a hinted target a depth buffer of 32 bits must get this format, while one of 16 bits
  // keeps its own.
  EXPECT_EQ(DdSurfaceOf(&Create(64, 64, DDSCAPS_ZBUFFER, largeDepth).local)->format->id, Format::D24X1S7);
  Create(64, 64, kTarget, kColours, kHint);
  EXPECT_EQ(DdSurfaceOf(&Create(64, 64, DDSCAPS_ZBUFFER, depth).local)->format->id, Format::D16);
}


// Each pixel has four of the same colour in the companion: whoever draws where, all is as without one. So it is with
// ten bits for each colour, and while surfaces take turns on the screen.
class SupersampledDrawing : public Supersampled, public testing::WithParamInterface<bool> {};

TEST_P(SupersampledDrawing, IsAsOnOtherSurfaces) {
  Start(kOn, GetParam());
  const uint32_t known = GetParam() ? 0xFFFFFF : 0xFFFFFFFF;  // two bits are left for the rest
  // Bounds for the indices: 0 and 1 take turns on the screen, all below 4 can have a companion,
  // and 4 is a plain surface without one.
  constexpr int kOnScreen = 2, kTargets = 4, kAllSurfaces = 5;
  Surface* surfaces[kAllSurfaces] = {&Create(kWidth, kHeight, DDSCAPS_PRIMARYSURFACE | DDSCAPS_FLIP | DDSCAPS_3DDEVICE),
                                     &Create(kWidth, kHeight, kBack), &Create(kWidth, kHeight, kTarget),
                                     &Create(kWidth, kHeight, kTarget),
                                     &Create(kWidth, kHeight, DDSCAPS_OFFSCREENPLAIN)};
  // Repeats a request only while the surface is busy. Any other answer, good or bad, goes back to
  // the caller.
  const auto untilDone = [](const auto& request) {
    HRESULT answer;
    while ((answer = request()) == DDERR_WASSTILLDRAWING) KernelPause("test: a surface in use");
    return answer;
  };
  // What each surface should contain. Every successful operation is repeated here, and comparisons
  // are made against it.
  Picture pictures[kAllSurfaces];
  for (int i = 0; i < kAllSurfaces; ++i) {
    ASSERT_EQ(Fill(*surfaces[i], kAll, i), DD_OK);
    pictures[i].assign(kWidth * kHeight, i);
  }
  // Built by hand rather than by the driver, as it lies in the process's own memory. Its address
  // must fit into a ULONG.
  Surface system;
  system.local.lpGbl = &system.global;
  system.local.ddsCaps.dwCaps = DDSCAPS_SYSTEMMEMORY | DDSCAPS_OFFSCREENPLAIN;
  system.global.wWidth = kWidth;
  system.global.wHeight = kHeight;
  system.global.ddpfSurface = kColours;
  system.global.lPitch = kWidth * 4;
  auto* memory = static_cast<uint32_t*>(host::Process::Current().Allocate(kWidth * kHeight * 4));
  system.global.fpVidMem = reinterpret_cast<ULONG>(memory);
  // Fills the system surface and keeps a copy of it. The copy also serves as the picture that an
  // application writes under a lock.
  const Picture client = [&] {
    Picture pixels;
    for (uint32_t i = 0; i < kWidth * kHeight; ++i) pixels.push_back(memory[i] = i * 0x10307);
    return pixels;
  }();

  std::mt19937 random(3 + Given("SEED"));
  const auto below = [&](LONG n) { return static_cast<LONG>(random() % static_cast<uint32_t>(n)); };
  // Counts the differing pixels and reports them once. The ASSERTs end only this lambda, so
  // callers within the loop need ASSERT_NO_FATAL_FAILURE to stop the test.
  const auto expectSame = [&](Picture found, int index) {
    ASSERT_EQ(found.size(), pictures[index].size());
    uint32_t wrong = 0;
    for (size_t i = 0; i < found.size(); ++i) wrong += ((found[i] ^ pictures[index][i]) & known) != 0;
    ASSERT_EQ(wrong, 0u) << "pixels of surface " << index;
  };
  int front = 0;
  uint32_t found = 0, flips = 0;
  for (int step = 0; step < 400; ++step) {
    SCOPED_TRACE(step);
    const int to = below(kAllSurfaces), from = below(kAllSurfaces);
    const LONG width = 1 + below(kWidth), height = 1 + below(kHeight);
    // Both rectangles have the same size and stay inside: a width of 96 leaves only column 0 to
    // start from.
    const POINTL at = {below(kWidth - width + 1), below(kHeight - height + 1)};
    const POINTL start = {below(kWidth - width + 1), below(kHeight - height + 1)};
    const RECTL place = {at.x, at.y, at.x + width, at.y + height},
                part = {start.x, start.y, start.x + width, start.y + height};
    // Repeats an operation in the expected picture. The source is copied first, because it may be
    // the picture being changed, with overlapping rectangles.
    const auto draw = [&](const Picture* source, uint32_t colour) {
      const Picture before = source ? *source : Picture();
      for (LONG y = 0; y < height; ++y)
        for (LONG x = 0; x < width; ++x)
          pictures[to][(at.y + y) * kWidth + at.x + x] = source ? before[(start.y + y) * kWidth + start.x + x] : colour;
    };
    switch (below(7)) {
      case 0: case 1:
        // Moves the newest picture into the companion and changes no pixel, so nothing is expected
        // to differ. The surface in front is left out.
        if (to < kTargets && to != front) Render(*surfaces[to]);
        break;
      case 2:
        ASSERT_EQ(untilDone([&] { return Fill(*surfaces[to], place, step * 0x12345); }), DD_OK);
        draw(nullptr, step * 0x12345);
        break;
      case 3: {
        const HRESULT answer = untilDone([&] { return Copy(*surfaces[to], place, system, part); });
        // With ten bits the driver may leave a copy from system memory into a target to others.
        // Nothing was drawn then, so the expected picture stays as it is.
        if (answer == E_NOTIMPL && GetParam() && to < kTargets) break;
        ASSERT_EQ(answer, DD_OK);
        draw(&client, 0);
        break;
      }
      case 4:
        ASSERT_EQ(untilDone([&] { return Copy(*surfaces[to], place, *surfaces[from], part); }), DD_OK);
        draw(&pictures[from], 0);
        break;
      case 5:
        // Locks happen only in steps divisible by 3. Odd ones among them also overwrite the entire
        // surface, even ones only read.
        if (step % 3) break;
        ASSERT_NO_FATAL_FAILURE(expectSame(Locked(*surfaces[to], step % 2 ? client : Picture()), to));
        // Only after the comparison, because Locked returns what was there before it wrote.
        if (step % 2) pictures[to] = client;
        ++found;
        break;
      case 6:
        // Only the other one of the two surfaces that flip can be brought to the front.
        if (to >= kOnScreen || to == front) break;
        ASSERT_EQ(untilDone([&] { return Flip(*surfaces[front], *surfaces[to], 0); }), DD_OK);
        front = to;
        ++flips;
        // Odd steps go straight on, so that later operations meet a flip that may still be under
        // way. Even ones wait until it is done and look at the screen.
        if (step % 2) break;
        untilDone([&] {
          DD_GETFLIPSTATUSDATA status = {&directDraw, &surfaces[to]->local, DDGFS_ISFLIPDONE, E_FAIL, nullptr};
          DdGetFlipStatus(&status);
          return status.ddRVal;
        });
        // The fourth byte of what is on the screen isn't under test, so it is taken from the
        // expected picture and only colours are compared.
        Picture shown = session->board.Look(0).pixels;
        for (uint32_t& pixel : shown)
          pixel = host::NarrowColour(pixel) | (pictures[to][&pixel - shown.data()] & 0xFF000000);
        ASSERT_NO_FATAL_FAILURE(expectSame(shown, to));
        break;
    }
  }
  for (int i = 0; i < kAllSurfaces; ++i) expectSame(Locked(*surfaces[i]), i);
  // Shows that locks and flips took place at all, as the steps are chosen at random.
  EXPECT_GT(found, 0u);
  EXPECT_GT(flips, 0u);
  host::Process::Current().Free(memory);
}

INSTANTIATE_TEST_SUITE_P(, SupersampledDrawing, testing::Bool(), [](const auto& test) {
  return test.param ? "TenBits" : "EightBits";
});

TEST_F(Supersampled, EdgesAreSmoothForEverybody) {
  Start();
  Surface &target = Create(kWidth, kHeight, kTarget), &window = Create(kWidth, kHeight, DDSCAPS_OFFSCREENPLAIN);
  const auto expectGrey = [](const Picture& picture) {
    // Half black and half white is 127.5 in each colour. The tolerance of 2 leaves room for
    // rounding, and the fourth byte isn't examined.
    for (const uint32_t pixel : picture)
      for (const int shift : {0, 8, 16}) ASSERT_NEAR(pixel >> shift & 0xFF, 0x80, 2);
  };
  EXPECT_EQ(DrvDeriveSurface(&directDraw, &target.local), nullptr)
      << "the graphics engine would draw beside the companion";
  DrawStripes(target, 0, 0xFFFFFFFF);
  constexpr DWORD kPresents = DDBLT_PRESENTATION | DDBLT_LAST_PRESENTATION;
  // Three presentations may be outstanding and the fourth is refused. Nothing between them may
  // wait for the drawing to end, or the fourth would be accepted.
  for (int i = 0; i < 3; ++i) ASSERT_EQ(Copy(window, kAll, target, kAll, kPresents), DD_OK);
  EXPECT_EQ(Copy(window, kAll, target, kAll, kPresents), DDERR_WASSTILLDRAWING);
  expectGrey(Locked(window));
  // Reading the target as the source of a blit must leave the companion current. This is checked
  // before the target itself is locked.
  EXPECT_TRUE(DdSurfaceOf(&target.local)->shadowPair.current);
  expectGrey(Locked(target));
  // What isn't seen has no part in what is.
  DrawStripes(target, 0, 0xFFFFFFFF);
  for (const uint32_t key : {0u, 0xFFFFFFFFu}) {
    ASSERT_EQ(Fill(window, kAll, 0x123456), DD_OK);
    ASSERT_EQ(Copy(window, kAll, target, kAll, DDBLT_KEYSRCOVERRIDE, key), DD_OK);
    // A key of 0 leaves out the black stripes and draws the white ones as 0xFFFFFFFF, and a white
    // key leaves only 0. So a pixel is either the window's old colour or ~key, never grey or a
    // mixture with the key.
    for (const uint32_t pixel : Locked(window)) ASSERT_TRUE(pixel == 0x123456 || pixel == ~key) << std::hex << pixel;
  }
}

// Also where pixels of the companion belong to two of the surface.
TEST_F(Supersampled, BlitsReachTheEdges) {
  // Here five companion columns cover four of the surface, and seven rows cover four. A width of
  // 97 would need 121.25 columns, so the last pixels don't come out even.
  Start(0x31000051);
  for (const auto& [width, height] : {std::pair{97u, 33u}, {1600u, 31u}, {1501u, 5u}}) {
    const RECTL all = {0, 0, static_cast<LONG>(width), static_cast<LONG>(height)};
    Surface &target = Create(width, height, kTarget), &other = Create(width, height, kTarget);
    for (Surface* surface : {&target, &other}) {
      // The old colour goes into the companion as well. If the next fill or copy missed an edge, a
      // 1 would be mixed into the pixels there and the exact comparison would fail.
      ASSERT_EQ(Fill(*surface, all, 1), DD_OK);
      Render(*surface);
    }
    ASSERT_EQ(Fill(target, all, 0x12345678), DD_OK);
    ASSERT_EQ(Copy(other, all, target, all), DD_OK);
    for (Surface* surface : {&target, &other})
      EXPECT_EQ(Locked(*surface), Picture(width * height, 0x12345678)) << width;
  }
}

TEST_F(Supersampled, DepthsStayWhatTheyAre) {
  Start();
  constexpr DDPIXELFORMAT kDepth = Depth(32, 0xFFFFFF);
  DD_BLTDATA clear = {};
  clear.rDest = kAll;
  clear.dwFlags = DDBLT_DEPTHFILL;
  clear.bltFX.dwFillDepth = 0x123456;
  Surface& before = Create(kWidth, kHeight, DDSCAPS_ZBUFFER, kDepth);  // which leaves its memory to the next one
  clear.lpDDDestSurface = &before.local;
  ASSERT_EQ(Blt(clear), DD_OK);
  Destroy(before.local);
  Surface &depth = Create(kWidth, kHeight, DDSCAPS_ZBUFFER, kDepth),
          &copy = Create(kWidth, kHeight, DDSCAPS_ZBUFFER, kDepth);
  // A new depth buffer must read as 0, although its memory still held 0x123456 from the one
  // before.
  EXPECT_EQ(Locked(depth), Picture(kWidth * kHeight, 0));
  Render(depth);
  clear.lpDDDestSurface = &depth.local;
  clear.bltFX.dwFillDepth = 0xABCDEF;
  ASSERT_EQ(Blt(clear), DD_OK);
  // Depths can't be averaged as colours are: the mean, 0x800000, would belong to neither stripe.
  // Each value read must be one of the two that were drawn.
  DrawStripes(depth, 0x100000, 0xF00000);
  ASSERT_EQ(Copy(copy, kAll, depth, kAll), DD_OK);
  for (Surface* surface : {&copy, &depth})
    for (const uint32_t pixel : Locked(*surface))
      ASSERT_TRUE(pixel == 0x100000 || pixel == 0xF00000) << std::hex << pixel;
}

TEST_F(Supersampled, FlipsShowWhatIsDrawn) {
  Start();
  Surface &front = Create(kWidth, kHeight, DDSCAPS_PRIMARYSURFACE | DDSCAPS_FLIP | DDSCAPS_3DDEVICE),
          &back = Create(kWidth, kHeight, kBack);
  // One pixel is enough, since each picture here has a single colour.
  const auto shown = [&] { return host::NarrowColour(session->board.Look(0).At(5, 5)); };
  const auto wait = [&](const auto& isDone) {
    while (!isDone()) KernelPause("test: flip");
  };
  const auto isShown = [&](Surface& surface) {
    DD_GETFLIPSTATUSDATA status = {&directDraw, &surface.local, DDGFS_ISFLIPDONE, E_FAIL, nullptr};
    EXPECT_EQ(DdGetFlipStatus(&status), DDHAL_DRIVER_HANDLED);
    return status.ddRVal == DD_OK;
  };
  // Both stripes have the same colour, which makes a plain picture that exists only in the
  // companion. The flip has to bring it onto the surface.
  DrawStripes(back, 0x111111, 0x111111);
  ASSERT_EQ(Flip(front, back, 0), DD_OK);
  wait([&] { return isShown(back); });
  ASSERT_EQ(shown(), 0x111111u);
  // The next but one is drawn while the last one is still on the screen.
  DrawStripes(back, 0x333333, 0x333333);
  DrawStripes(front, 0x222222, 0x222222);
  // The interval of four frames keeps `back` on the screen for a while after the flip has been
  // accepted.
  ASSERT_EQ(Flip(back, front, DDFLIP_INTERVAL4), DD_OK);
  DD_LOCKDATA lock = {};
  lock.lpDD = &directDraw;
  lock.lpDDSurface = &back.local;
  // A lock on `back` would need its companion's picture in memory that the screen still shows, so
  // it must be refused for now.
  EXPECT_TRUE(DdLock(&lock) == DDHAL_DRIVER_HANDLED && lock.ddRVal == DDERR_WASSTILLDRAWING);
  uint32_t refused = 0;
  // Each refused flip must leave the screen alone: 0x333333 may not appear before the flip is
  // accepted. The count below makes sure that there was at least one refusal.
  wait([&] {
    const HRESULT answer = Flip(front, back, 0);
    if (answer == DD_OK) return true;
    ++refused;
    EXPECT_NE(shown(), 0x333333u) << "drawn on the screen";
    return false;
  });
  EXPECT_GT(refused, 0u);
  wait([&] { return isShown(back); });
  EXPECT_EQ(shown(), 0x333333u);
}

TEST_F(Supersampled, SurfacesGoWhileTheyAreInUse) {
  Start();
  Surface& window = Create(kWidth, kHeight, DDSCAPS_OFFSCREENPLAIN);
  ASSERT_EQ(Fill(window, kAll, 0), DD_OK);
  // Each round has a colour of its own, so the window can't pass with what an earlier round left
  // there.
  for (uint32_t round = 1; round < 4; ++round) {
    Surface& target = Create(kWidth, kHeight, kTarget);
    Render(target);
    ASSERT_EQ(Fill(target, kAll, round), DD_OK);
    ASSERT_EQ(Copy(window, kAll, target, kAll), DD_OK);
    // Destroyed without waiting for the copy above. The window must still get the target's
    // picture, although the next surface is filled right away.
    Destroy(target.local);
    Surface& next = Create(2 * kWidth, 2 * kHeight, DDSCAPS_OFFSCREENPLAIN);  // in the same memory
    ASSERT_EQ(Fill(next, {0, 0, 2 * kWidth, 2 * kHeight}, 99), DD_OK);
    EXPECT_EQ(Locked(window), Picture(kWidth * kHeight, round));
    Destroy(next.local);
  }
}

TEST_F(Supersampled, SurfacesDoWithoutACompanionWhenMemoryIsShort) {
  Start();
  bool hasSmaller = false, hasNone = false;
  // Surfaces of one size are made until one doesn't fit, then those of half the side. All of them
  // stay until TearDown, so memory keeps getting shorter.
  for (uint32_t side = 1024; side >= 64; side /= 2)
    while (Surface* surface = TryCreate(side, side, kTarget)) {
      const CSurface* companion = DdSurfaceOf(&surface->local)->shadowPair.shadow;
      hasSmaller |= companion && companion->width < 2 * side;
      hasNone |= !companion;
      // Drawing must work on each surface, with a companion or without.
      EXPECT_EQ(Fill(*surface, {0, 0, 64, 64}, 7), DD_OK);
    }
  EXPECT_TRUE(hasSmaller);
  EXPECT_TRUE(hasNone);
}

}  // namespace
