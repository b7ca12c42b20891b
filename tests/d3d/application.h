// An application that draws with Direct3D on a board, and a plain device beside it that does the same on arrays.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "driver/surface/surface.h"
#include "host/engine/direct3d.h"
#include "tests/d3d/plain_device.h"
#include "tests/session/session.h"

namespace drawn {

// Formats as the runtime names them to drivers.
inline constexpr DDPIXELFORMAT kA8R8G8B8 = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000);
inline constexpr DDPIXELFORMAT kX8R8G8B8 = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF);
inline constexpr DDPIXELFORMAT kR5G6B5 = host::RgbFormat(16, 0xF800, 0x7E0, 0x1F);
inline constexpr DDPIXELFORMAT kA1R5G5B5 = host::RgbFormat(16, 0x7C00, 0x3E0, 0x1F, 0x8000);
inline constexpr DDPIXELFORMAT kX1R5G5B5 = host::RgbFormat(16, 0x7C00, 0x3E0, 0x1F);
inline constexpr DDPIXELFORMAT kA4R4G4B4 = host::RgbFormat(16, 0xF00, 0xF0, 0xF, 0xF000);
inline constexpr DDPIXELFORMAT kX4R4G4B4 = host::RgbFormat(16, 0xF00, 0xF0, 0xF);
// Red lies in the lowest ten bits here and blue above green, the other way round from the formats
// before.
inline constexpr DDPIXELFORMAT kA2B10G10R10 = host::RgbFormat(32, 0x3FF, 0xFFC00, 0x3FF00000, 0xC0000000);
// Written field by field: size, flags, code, bits, then the masks of red or luminance, green, blue
// and alpha.
inline constexpr DDPIXELFORMAT kA8 = {sizeof(DDPIXELFORMAT), DDPF_ALPHA, 0, {8}, {}, {}, {}, {0xFF}};
inline constexpr DDPIXELFORMAT kL8 = {sizeof(DDPIXELFORMAT), DDPF_LUMINANCE, 0, {8}, {0xFF}, {}, {}, {}};
inline constexpr DDPIXELFORMAT kA8L8 = {
    sizeof(DDPIXELFORMAT), DDPF_LUMINANCE | DDPF_ALPHAPIXELS, 0, {16}, {0xFF}, {}, {}, {0xFF00}};
inline constexpr DDPIXELFORMAT kD16 = host::DepthFormat(16, 0xFFFF);
// One bit of stencil at the bottom and fifteen of depth above it: 0xFFFE and 1 together fill the
// 16 bits.
inline constexpr DDPIXELFORMAT kD15S1 = host::DepthFormat(16, 0xFFFE, 1, 1);
inline constexpr DDPIXELFORMAT kD24X8 = host::DepthFormat(32, 0xFFFFFF);
// Bits 24 to 27 belong to nothing: depth takes the low 24, stencil the top four.
inline constexpr DDPIXELFORMAT kD24X4S4 = host::DepthFormat(32, 0xFFFFFF, 4, 0xF0000000);
inline constexpr DDPIXELFORMAT kD24S8 = host::DepthFormat(32, 0xFFFFFF, 8, 0xFF000000);

// What Start sets up unless a test says otherwise: a plain board, no options, 640 by 480 in 32
// bits.
struct Conditions {
  host::BoardProfile profile = host::PlainProfile();
  std::map<std::string, uint32_t> options = {};
  uint32_t width = 640, height = 480, bits = 32;
};

// Keeps a session, a process and its DirectDraw for one test. Each needs the one before, so Start
// makes them in this order and End takes them down in reverse. Whatever a test creates has to be
// gone by then, so hold it in an inner block after Start.
class Direct3d : public testing::Test {
 protected:
  using Surface = std::shared_ptr<host::DrawSurface>;

  void Start(const Conditions& setup = {}) {
    session = std::make_unique<Session>(setup.profile);
    // Set before Load, so that the options stand when the driver starts.
    for (const auto& [key, value] : setup.options) session->miniport.SetOption(key, value);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(setup.width, setup.height, setup.bits)));
    ASSERT_TRUE(Display().EnableSurface() && Display().EnableDirectDraw());
    process.emplace();
    directDraw.emplace(Display(), *process);
    ASSERT_TRUE(directDraw->IsOpen());
  }
  // Nothing may be left, however the test has ended.
  void End() {
    // TearDown calls this again after a test that has ended its session itself; the second call
    // finds nothing to do.
    if (!session) return;
    directDraw.reset();
    process.reset();
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }
  void TearDown() override { End(); }
  host::Display& Display(uint32_t head = 0) { return *session->heads[head]; }

  Surface Target(uint32_t width, uint32_t height, const DDPIXELFORMAT& format = kA8R8G8B8, DWORD caps = 0) {
    return directDraw->Create({.width = width, .height = height, .format = format,
                               .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | DDSCAPS_LOCALVIDMEM | caps});
  }
  Surface Depth(uint32_t width, uint32_t height, const DDPIXELFORMAT& format = kD24S8) {
    const Surface depth = directDraw->Create(
        {.width = width, .height = height, .format = format, .caps = DDSCAPS_ZBUFFER | DDSCAPS_LOCALVIDMEM});
    if (!depth) return nullptr;
    // The driver keeps its CSurface in dwReserved1 of the global part; from there comes the
    // placement that the board is told together with the height.
    const auto* surface = reinterpret_cast<const CSurface*>(depth->Local()->lpGbl->dwReserved1);
    session->board.SetDepthHeight(surface->layouts[kUsageDepth].placement, height);
    return depth;
  }
  // With levels: a texture.
  Surface Texture(host::SurfaceWish wish) {
    wish.caps |= DDSCAPS_TEXTURE;
    return directDraw->Create(wish);
  }

  std::unique_ptr<Session> session;
  std::optional<host::Process> process;
  std::optional<host::DirectDraw> directDraw;
};

// A context and the plain device that gets the same commands.
class Both {
 public:
  // Both sides start from the same initial states. If the context doesn't open, the plain device
  // gets neither surfaces nor states.
  Both(host::DirectDraw& directDraw, host::DrawSurface& target, host::DrawSurface* depth = nullptr,
       host::Runtime runtime = host::Runtime::Nine)
      : context(directDraw, target, depth, runtime), plain(runtime), target_(&target), depth_(depth) {
    EXPECT_EQ(context.Created(), DD_OK);
    if (!context.IsOpen()) return;
    EXPECT_TRUE(plain.Add(target) && (!depth || plain.Add(*depth)));
    Send(plain::InitialStates(runtime));
  }

  // The context goes first; if it refuses the stream, the ASSERT returns before the plain device
  // gets it.
  void Send(const host::D3dCommands& commands, const host::D3dVertices& vertices = {}) {
    ASSERT_EQ(context.Send(commands, vertices), DD_OK) << "at " << context.ErrorOffset();
    plain.SetTarget(target_, depth_);
    plain.Send(commands, vertices);
  }
  // The plain device hears of the new target with the next Send. Just the addresses are kept, so
  // the surfaces must outlive the sending.
  void SetTarget(host::DrawSurface& target, host::DrawSurface* depth) {
    context.SetTarget(target, depth);
    target_ = &target;
    depth_ = depth;
  }

  host::D3dContext context;
  plain::Device plain;

 private:
  host::DrawSurface *target_, *depth_;
};

}  // namespace drawn
