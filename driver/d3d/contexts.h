// What a program draws with: its state, and the surfaces that it draws on.
#pragma once

#include "driver/core/device_lock.h"
#include "driver/d3dbackend/render_targets.h"
#include "driver/surface/surface.h"

class CD3dRenderState;
struct CHw3dShadow;

// Who asked for a context.
enum ClientKind : uint32_t { kClientDirect3d = 0, kClientOpenGl = 1 };

struct ContextRequest;

class CD3dContext final : public DevObject, public ViewUser {
 public:
  CD3dContext() = default;
  ~CD3dContext();
  CD3dContext(const CD3dContext&) = delete;
  CD3dContext& operator=(const CD3dContext&) = delete;

  void ViewChanged(CSurfaceView* view) override;
  void ViewGone(CSurfaceView* view) override;
  void RecordGone() override;

  BOOL D3dContextInit(CPdev* pdev, const ContextRequest& request);
  // Gives back all that it has, but for its handle.
  void Close();

  // Null for handles that mean nothing.
  CSurfaceView* FindView(uint32_t kind, uint32_t viewHandle) const { return D3dFindView(record, kind, viewHandle); }
  // Null: there is none, or no more.
  CSurfaceView* ColourTarget() const;
  // A device of the head, whichever is there: the context may outlive each. Null: there is none left.
  CPdev* Device() const { return FindPdevByHead(adapter, head); }

  CAdapter* adapter = nullptr;  // null after the head's last device has gone: the context can only be destroyed
  uint32_t head = 0;
  uint32_t handle = 0;
  uint32_t interfaceVersion = 0;  // of the runtime: below 4 numbers mean other things, and streams are bound otherwise
  ClientKind clientKind = kClientDirect3d;
  uint32_t process = 0;
  D3dLocalRecord* record = nullptr;  // null after its DirectDraw object has gone: nothing can be drawn

  // Owned.
  CHw3dShadow* shadow = nullptr;  // the engine's registers as the context wants them
  CD3dRenderState* state = nullptr;
  CHwStateTranslator* targets = nullptr;

  // Before commands change a surface: on the desktop the drawn pointer has to go first, and others may show it.
  void DrawsOn(const CSurface* surface) {
    if (surface->surfaceFlags & kSurfaceShowsDesktop && !changesDesktop) [[unlikely]] BeginDesktop(surface);
  }
  void DrawsOnTarget() {
    if (targets->colour) DrawsOn(targets->colour->surface);
  }
  void EndDesktop(const RECTL* changed);  // null: perhaps all of it

  uint32_t changesDesktop = FALSE;  // in this call
  uint32_t frameCounter = 0;  // of finished scenes

 private:
  void BeginDesktop(const CSurface* surface);
};

// Finds a context and holds the device lock of its board.
class CD3dContextGuard {
 public:
  explicit CD3dContextGuard(uint32_t handle);
  ~CD3dContextGuard() {
    if (adapter_) DevLockRelease(adapter_);
  }
  CD3dContextGuard(const CD3dContextGuard&) = delete;
  CD3dContextGuard& operator=(const CD3dContextGuard&) = delete;

  // Null for a handle that means nothing, and for a context whose devices have gone.
  CD3dContext* Get() const { return context_; }

 private:
  CAdapter* adapter_;
  CD3dContext* context_;
};

struct ContextRequest {
  D3dLocalRecord* record;
  CSurface *colour, *depth;  // the second one may be null
  uint32_t process, interfaceVersion;
  ClientKind kind;
};
// Under the locks of the surfaces' device. Null: there is no memory, or the program hasn't announced a surface.
CD3dContext* D3dContextCreate(CPdev* pdev, const ContextRequest& request);
void D3dContextTableDestroy(uint32_t handle);
// The driver ends.
void D3dContextTableDestroyAll();

// A mode was set: the engine has lost all states.
void D3dDevicesReenable(CPdev* pdev);
// The head's last device goes. Programs still know their contexts, but can only end them.
void D3dContextsClose(CPdev* pdev);
