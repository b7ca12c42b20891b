// What a program draws with: its state, and the surfaces that it draws on.
#pragma once

#include "driver/core/containers.h"
#include "driver/core/device_lock.h"
#include "driver/d3dbackend/view_tables.h"

class CD3dRenderState;
struct CHw3dShadow;
struct ProcessBuffers;

// Who asked for a context.
enum ClientKind : uint32_t { kClientDirect3d = 0, kClientOpenGl = 1 };

class CD3dContext final : public DevObject, public ViewUser {
 public:
  CD3dContext() = default;
  ~CD3dContext();
  CD3dContext(const CD3dContext&) = delete;
  CD3dContext& operator=(const CD3dContext&) = delete;

  void ViewChanged(CSurfaceView* view) override;
  void ViewGone(CSurfaceView* view) override;
  void RecordGone() override;

  // Null for handles that mean nothing.
  CSurfaceView* FindView(uint32_t kind, uint32_t viewHandle) const { return D3dFindView(record, kind, viewHandle); }
  // Any device of the head: each lives shorter than the context may. Null: it has none left.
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

  uint32_t sceneActive = 0;
  uint32_t frameCounter = 0;  // of finished scenes
};

// Every context of the driver. A lookup counts until the device lock of the context's board is let go.
class CD3dContextGuard {
 public:
  // Takes the device lock. Null for a handle that means nothing, and for a context that can't draw any more.
  explicit CD3dContextGuard(uint32_t handle);
  ~CD3dContextGuard() {
    if (context_) DevLockRelease(context_->adapter);
  }
  CD3dContextGuard(const CD3dContextGuard&) = delete;
  CD3dContextGuard& operator=(const CD3dContextGuard&) = delete;

  CD3dContext* Get() const { return context_; }

 private:
  CD3dContext* context_ = nullptr;
};

// What Direct3D keeps for a head.
struct D3dHeadRecord : DevObject {
  DevMap<DD_DIRECTDRAW_LOCAL*, D3dLocalRecord*> locals;  // owned
  DevMap<uint32_t, ProcessBuffers*> buffers;             // by process; owned
};

D3dLocalRecord* D3dLocalRecordFind(D3dHeadRecord* head, DD_DIRECTDRAW_LOCAL* local);
// Finds it, too, if it is there. Null: there is no memory.
D3dLocalRecord* D3dLocalRecordCreate(D3dHeadRecord* record, CPdev* pdev, DD_DIRECTDRAW_LOCAL* local);
void D3dLocalRecordRemove(D3dHeadRecord* head, DD_DIRECTDRAW_LOCAL* local);

BOOL D3dHandleTablesModuleInit(CPdev* pdev);
void D3dHandleTablesModuleCleanup(CPdev* pdev);
