// DirectDraw as applications use it.
//
//   host::DirectDraw directDraw(display, process);
//   auto surface = directDraw.Create({.width = 64, .height = 64});
//   surface->Fill({0, 0, 64, 64}, 0xFF8000);
//   auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
//   screen->Back().Blt({0, 0, 64, 64}, *surface, {0, 0, 64, 64});
//   screen->Flip();
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "host/engine/direct_draw_device.h"
#include "host/engine/process.h"
#include "platform/ddraw.h"

namespace host {

struct BufferWish;
class Bitmap;
class D3dBuffer;
class D3dContext;
class Display;
class OpenedDevice;
class Window;

// What only applications get to see, besides the drivers' answers.
inline constexpr HRESULT DDERR_INVALIDRECT = static_cast<HRESULT>(0x88760096);
inline constexpr HRESULT DDERR_SURFACEBUSY = static_cast<HRESULT>(0x887601AE);
inline constexpr HRESULT DDERR_SURFACELOST = static_cast<HRESULT>(0x887601C2);
inline constexpr HRESULT DDERR_NOTLOCKED = static_cast<HRESULT>(0x88760248);
inline constexpr HRESULT DDERR_UNSUPPORTED = E_NOTIMPL;

constexpr DDPIXELFORMAT RgbFormat(DWORD bits, DWORD red, DWORD green, DWORD blue, DWORD alpha = 0) {
  return {sizeof(DDPIXELFORMAT),
          DDPF_RGB | DDPF_ALPHAPIXELS * DWORD{alpha != 0},
          0,
          {bits},
          {red},
          {green},
          {blue},
          {alpha}};
}
constexpr DDPIXELFORMAT CodedFormat(DWORD fourCC) {
  return {sizeof(DDPIXELFORMAT), DDPF_FOURCC, fourCC, {0}, {0}, {0}, {0}, {0}};
}
constexpr DDPIXELFORMAT DepthFormat(DWORD bits, DWORD depth, DWORD stencilBits = 0, DWORD stencil = 0) {
  return {sizeof(DDPIXELFORMAT),
          DDPF_ZBUFFER | DDPF_STENCILBUFFER * DWORD{stencil != 0},
          0,
          {bits},
          {stencilBits},
          {depth},
          {stencil},
          {0}};
}

struct SurfaceWish {
  DWORD width = 0, height = 0;  // 0: the screen's
  std::optional<DDPIXELFORMAT> format = {};  // none: the screen's
  // Without SYSTEMMEMORY it is video memory. The engine adds what belongs to back buffers, levels and faces.
  DWORD caps = DDSCAPS_OFFSCREENPLAIN;
  DWORD caps2 = 0, caps3 = 0;
  DWORD backBuffers = 0;
  DWORD levels = 1;
  DWORD depth = 1;  // above 1: a volume
  std::optional<DDCOLORKEY> sourceKey = {};
};

struct Blit {
  enum class Key { None, Sources, Given } key = Key::None;  // which pixels stay behind
  DDCOLORKEY given = {};
  const Window* window = nullptr;  // draws only where it can be seen
  bool presents = false;           // shows a finished frame: no more than three are under way
  bool waits = true;               // or DDERR_WASSTILLDRAWING comes back
};

// One surface of an application. Those that were created together go together.
class DrawSurface {
 public:
  struct Pixels {
    uint8_t* data;
    LONG pitch;  // of a row of blocks, with compressed formats
  };

  SIZEL Size() const;
  const DDPIXELFORMAT& Format() const;
  DWORD Caps() const;
  bool IsLost() const;

  // Those that came with this one: back buffers in their order; levels from the second on, and the same of each further
  // face.
  DrawSurface& Back(uint32_t index = 0);

  HRESULT Lock(Pixels& pixels, const RECTL* part = nullptr, DWORD flags = 0, bool waits = true);
  HRESULT Unlock();

  HRESULT Fill(const RECTL& to, DWORD value, const Blit& how = {});
  HRESULT FillDepth(const RECTL& to, DWORD value);
  HRESULT Blt(const RECTL& to, DrawSurface& source, const RECTL& from, const Blit& how = {});
  // Shows the next back buffer, or the given one. This surface is then what is shown, and the others have changed
  // places.
  HRESULT Flip(DWORD flags = 0, DrawSurface* to = nullptr, bool waits = true);

  // Films over the desktop. The flags are DDOVER_...; without DDOVER_SHOW the film is hidden.
  HRESULT UpdateOverlay(DrawSurface& screen, const RECTL& to, const RECTL& from, DWORD flags = DDOVER_SHOW,
                        const DDOVERLAYFX& effects = {});
  HRESULT HideOverlay(DrawSurface& screen);
  HRESULT SetOverlayPosition(DrawSurface& screen, LONG x, LONG y);
  HRESULT GetColours(DDCOLORCONTROL& colours);
  HRESULT SetColours(const DDCOLORCONTROL& colours);  // those that its flags name

  HRESULT BltStatus(DWORD what = DDGBS_ISBLTDONE);
  HRESULT FlipStatus(DWORD what = DDGFS_ISFLIPDONE);
  HRESULT SetSourceKey(DDCOLORKEY key) { return SetKey(DDCKEY_SRCBLT, key); }
  HRESULT SetKey(DWORD which, DDCOLORKEY key);  // DDCKEY_...

  // Pixels of a locked surface, row after row. Empty when it can't be locked.
  std::vector<uint32_t> Read();
  bool Write(const std::vector<uint32_t>& pixels);

  // Plain drawing on the surface; null when the driver has no bitmap for it.
  std::unique_ptr<Bitmap> Derive();

  // What the driver knows it by at the moment: for requests that no application makes.
  DD_SURFACE_LOCAL* Local() const;

 private:
  friend class DirectDraw;
  struct Memory;
  struct Family;

  explicit DrawSurface(Family& family, Memory& memory) : family_(&family), memory_(&memory) {}
  HRESULT Control(DWORD what, DDCOLORCONTROL& colours);
  HRESULT Draw(const RECTL& to, DrawSurface* source, const RECTL& from, DWORD flags, DWORD value, const Blit& how);

  Family* family_;
  Memory* memory_;
};

// An application's use of a display.
class DirectDraw {
 public:
  explicit DirectDraw(Display& display, Process& process = Process::Current());
  // As when the process ends: locks, blits and flips may be under way.
  ~DirectDraw();
  DirectDraw(const DirectDraw&) = delete;
  DirectDraw& operator=(const DirectDraw&) = delete;

  // The device has DirectDraw, and the process sees its memory.
  bool IsOpen() const { return device_ != nullptr; }
  Process& Owner() const { return process_; }

  std::shared_ptr<DrawSurface> Create(const SurfaceWish& wish, HRESULT* why = nullptr);
  std::shared_ptr<D3dBuffer> CreateBuffer(const BufferWish& wish, HRESULT* why = nullptr);

  HRESULT WaitForBlank(DWORD flags = DDWAITVB_BLOCKBEGIN);
  struct Amount { DWORD total, free; };
  Amount Available(DWORD caps);

  // Blits that the engine has drawn by itself so far, in all applications: neither the driver nor its board did.
  static uint32_t OwnBlits();

  // Tells the driver's Direct3D of a surface and of all that are attached to it; of one without memory, that it goes.
  HRESULT Announce(DD_SURFACE_LOCAL& surface);

  // The device goes, and all surfaces on it.
  void Lose();

  // Whether the application stays when its display gets another mode. It has lost its surfaces and buffers then, and
  // its contexts wait for new ones until it sees the display's memory again.
  bool staysThroughModes = false;
  bool Restore() { return SeeMemory(); }

 private:
  friend class D3dBuffer;
  friend class D3dContext;
  friend class DrawSurface;
  friend class OpenedDevice;

  template <typename Request>
  DWORD Ask(Request& request) {
    InProcess context(process_);
    return device_->Ask(request);
  }
  void SetExclusive(bool isOn);
  bool SeeMemory();
  void LoseSurfaces();
  void LeaveMemory();
  friend class DirectDrawDevice;

  DirectDrawDevice* device_ = nullptr;
  Process& process_;
  DD_DIRECTDRAW_LOCAL local_ = {};  // what the driver knows the application by
  ULONG view_ = 0;  // of the video memory in the process
  bool seesMemory_ = false;
  std::vector<DrawSurface::Family*> families_;
  std::vector<D3dBuffer*> buffers_;
  std::vector<D3dContext*> contexts_;
};

}  // namespace host
