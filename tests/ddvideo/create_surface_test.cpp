// Surfaces of applications come and go.
#include "driver/ddvideo/create_surface.h"

#include <list>

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/display/display_head.h"
#include "driver/memory/vidmem_layout.h"
#include "tests/session/session.h"

namespace {

constexpr uint32_t kWidth = 200, kHeight = 120;

constexpr DDPIXELFORMAT Rgb(DWORD bits, DWORD red, DWORD green, DWORD blue, DWORD alpha = 0) {
  return {sizeof(DDPIXELFORMAT), DDPF_RGB | (alpha ? DDPF_ALPHAPIXELS : 0u), 0, {bits}, {red}, {green}, {blue}, {alpha}};
}
constexpr DDPIXELFORMAT Coded(DWORD code) { return {sizeof(DDPIXELFORMAT), DDPF_FOURCC, code, {}, {}, {}, {}, {}}; }
constexpr DDPIXELFORMAT Depth(DWORD bits, DWORD mask) {
  return {sizeof(DDPIXELFORMAT), DDPF_ZBUFFER, 0, {bits}, {}, {mask}, {}, {}};
}
constexpr DDPIXELFORMAT kTrueColour = Rgb(32, 0xFF0000, 0xFF00, 0xFF);

// What the runtime keeps of a surface.
struct Application {
  struct Surface {
    DD_SURFACE_LOCAL local = {};
    DD_SURFACE_GLOBAL global = {};
    DD_SURFACE_MORE more = {};
  };
  Surface& Add(uint32_t width, uint32_t height, const DDPIXELFORMAT& format, DWORD caps, DWORD caps2 = 0) {
    Surface& surface = surfaces.emplace_back();
    surface.local.lpGbl = &surface.global;
    surface.local.lpSurfMore = &surface.more;
    surface.local.ddsCaps.dwCaps = caps;
    surface.more.ddsCapsEx.dwCaps2 = caps2;
    surface.global.wWidth = width;
    surface.global.wHeight = height;
    surface.global.ddpfSurface = format;
    list.push_back(&surface.local);
    return surface;
  }

  std::list<Surface> surfaces;
  std::vector<DD_SURFACE_LOCAL*> list;
};

class CreateSurface : public testing::Test {
 protected:
  void Start(uint32_t width = kWidth, uint32_t height = kHeight, uint32_t bits = 32) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{width, height, 60}};
    session = std::make_unique<Session>(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(width, height, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    pdev = session->Pdev();
    directDraw.dhpdev = HandleOf(pdev);
  }
  void TearDown() override {
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  HRESULT CanCreate(DWORD width, DWORD height, const DDPIXELFORMAT& format, DWORD caps) {
    DDSURFACEDESC description = Describe(width, height, format, caps);
    DD_CANCREATESURFACEDATA data = {&directDraw, &description, TRUE, E_FAIL, nullptr};
    EXPECT_EQ(DdCanCreateSurface(&data), DDHAL_DRIVER_HANDLED);
    return data.ddRVal;
  }
  HRESULT Create(Application& application) {
    const DD_SURFACE_GLOBAL& first = *application.list[0]->lpGbl;
    description = Describe(first.wWidth, first.wHeight, first.ddpfSurface, application.list[0]->ddsCaps.dwCaps);
    DD_CREATESURFACEDATA data = {&directDraw, &description, application.list.data(), application.list.size(), E_FAIL, nullptr};
    EXPECT_EQ(DdCreateSurface(&data), DDHAL_DRIVER_HANDLED);
    return data.ddRVal;
  }
  void Destroy(Application& application) {
    for (DD_SURFACE_LOCAL* local : application.list) {
      DD_DESTROYSURFACEDATA data = {&directDraw, local, E_FAIL, nullptr};
      EXPECT_EQ(DdDestroySurface(&data), DDHAL_DRIVER_HANDLED);
      EXPECT_EQ(data.ddRVal, DD_OK);
      EXPECT_EQ(DdSurfaceOf(local), nullptr);
    }
  }
  uint32_t Free() const { return VidMemLocalFree(pdev->vidMem->layout, 0, TRUE); }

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
  CPdev* pdev = nullptr;
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  DDSURFACEDESC description = {};
};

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
      {64, 64, Coded(FourCC("YUY2")), DDSCAPS_OVERLAY, DDERR_NOOVERLAYHW},
      {64, 64, Coded(FourCC("QVL0")), DDSCAPS_OFFSCREENPLAIN, DDERR_INVALIDPIXELFORMAT},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << test.width << " x " << test.height << ", caps " << std::hex << test.caps);
    EXPECT_EQ(CanCreate(test.width, test.height, test.format, test.caps), test.answer);
  }
}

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
    SCOPED_TRACE(testing::Message() << test.width << " x " << test.height << ", " << test.format.dwRGBBitCount << " bits");
    Application application;
    const Application::Surface& surface = application.Add(test.width, test.height, test.format, test.caps | DDSCAPS_VIDEOMEMORY);
    ASSERT_EQ(Create(application), DD_OK);
    EXPECT_TRUE(surface.local.ddsCaps.dwCaps & DDSCAPS_LOCALVIDMEM);
    EXPECT_NE(surface.global.fpVidMem, 0u);
    EXPECT_EQ(surface.global.lPitch, test.pitch);
    const bool isCompressed = DdSurfaceOf(&surface.local)->format->formatClass == kFormatCompressed;
    EXPECT_EQ(description.dwFlags & (DDSD_PITCH | DDSD_LINEARSIZE), isCompressed ? DDSD_LINEARSIZE : DDSD_PITCH);
    EXPECT_LT(Free(), before);
    Destroy(application);
    EXPECT_EQ(Free(), before);
  }
}

TEST_F(CreateSurface, RefusesWhatNoMemoryHolds) {
  Start();
  const uint32_t before = Free();
  for (const auto& [width, height] : {std::pair{0u, 64u}, {64u, 0u}, {16384u, 1u}, {1u, 0xFFFFFFFFu}, {16383u, 16383u}}) {
    Application application;
    application.Add(64, 64, kTrueColour, DDSCAPS_OFFSCREENPLAIN);
    application.Add(width, height, kTrueColour, DDSCAPS_OFFSCREENPLAIN);
    EXPECT_EQ(Create(application), DDERR_OUTOFVIDEOMEMORY);
    EXPECT_EQ(Free(), before);
    Destroy(application);
  }
}

// The screen's back buffers put the head into another mode. The last one to go ends it, also when not all of them came.
TEST_F(CreateSurface, FlipsAsLongAsThereAreBackBuffers) {
  Start();
  const uint32_t before = Free();
  const uint32_t& isFlipping = pdev->displayHead->isFlipping;
  Application application;
  for (int i = 0; i < 2; ++i) application.Add(kWidth, kHeight, kTrueColour, DDSCAPS_FLIP | DDSCAPS_BACKBUFFER);
  ASSERT_EQ(Create(application), DD_OK);
  DD_DESTROYSURFACEDATA data = {&directDraw, application.list[0], E_FAIL, nullptr};
  DdDestroySurface(&data);
  EXPECT_TRUE(isFlipping);
  Destroy(application);
  EXPECT_FALSE(isFlipping);
  EXPECT_EQ(Free(), before);

  while (application.list.size() * kWidth * kHeight * 4 < before)
    application.Add(kWidth, kHeight, kTrueColour, DDSCAPS_FLIP | DDSCAPS_BACKBUFFER);
  EXPECT_EQ(Create(application), DDERR_OUTOFVIDEOMEMORY);
  EXPECT_FALSE(isFlipping);
  EXPECT_EQ(Free(), before);
}

}  // namespace
