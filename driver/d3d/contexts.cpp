/*
 * Keeps the Direct3D contexts of all boards in one table of handles, and sets them up and takes
 * them down. CD3dContextGuard turns a handle into a context: it finds the board, takes that
 * board's device lock and checks that the lookup still holds. A context ends in two steps: Close
 * gives up what it has on the board and clears its adapter, then TakeClosedContext frees the
 * handle so that the memory can go. D3dContextsClose takes the first step alone, and the handle
 * stays until it is destroyed.
 */
#include "driver/d3d/contexts.h"

#include "driver/core/profiles.h"
#include "driver/d3d/render_state.h"
#include "driver/d3dbackend/target_users.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/shown_desktop.h"
#include "driver/shaders/program_library.h"
#include "driver/state/engine_state.h"

// ---- Contexts of all boards -----------------------------------------------------------------------------------------

namespace {

constinit CHandleTable<CD3dContext>* D3dContextTable = nullptr;  // while there are any
constinit uint32_t tableLock = 0;     // it serves all boards
constinit uint32_t tableChanges = 0;  // contexts that came, were closed, or went
void NoteChange() { __atomic_fetch_add(&tableChanges, 1, __ATOMIC_RELAXED); }

// The table's lock is let go before anybody waits for a device lock, because AddContext and
// ForEachContext take the two in the other order. After that the context may be closed or deleted,
// so its pointer mustn't be followed before the board's lock is held.
struct FoundContext {
  explicit FoundContext(uint32_t handle) {
    const CSharedLockGuard lock(&tableLock);
    context = D3dContextTable ? (*D3dContextTable)[handle] : nullptr;
    adapter = context ? context->adapter : nullptr;
    // Read while the table is still locked, so that the number belongs to this lookup: contexts
    // enter and leave under the same lock.
    changes = __atomic_load_n(&tableChanges, __ATOMIC_RELAXED);
  }

  CD3dContext* context;
  CAdapter* adapter;
  uint32_t changes;
};

BOOL AddContext(CD3dContext* context) {
  constexpr uint32_t kUsual = 16;
  const CSharedLockGuard lock(&tableLock);
  if (!D3dContextTable) D3dContextTable = new CHandleTable<CD3dContext>(kUsual);
  NoteChange();
  context->handle = D3dContextTable ? HandleTableInsert(D3dContextTable, context) : 0;
  // 0 means failure, whether of the table or of the insertion, and so walks over the table begin
  // at 1.
  return context->handle != 0;
}

// Null: it isn't there, or it has a device.
CD3dContext* TakeClosedContext(uint32_t handle) {
  const CSharedLockGuard lock(&tableLock);
  const CD3dContext* found = D3dContextTable ? (*D3dContextTable)[handle] : nullptr;
  // An adapter marks a context that is still open. Close has to clear it first.
  if (!found || found->adapter) return nullptr;
  NoteChange();
  CD3dContext* context = HandleTableTake(D3dContextTable, handle);
  if (!D3dContextTable->count) {
    delete D3dContextTable;
    D3dContextTable = nullptr;
  }
  return context;
}

// The call runs with the table locked, so it may close a context but must not add or take one.
void ForEachContext(const CAdapter* adapter, auto call) {
  const CSharedLockGuard lock(&tableLock);
  for (uint32_t i = 1; D3dContextTable && i < D3dContextTable->capacity; ++i)
    if (CD3dContext* context = (*D3dContextTable)[i]; context && context->adapter == adapter) call(context);
}

}  // namespace

CD3dContextGuard::CD3dContextGuard(uint32_t handle) : adapter_(nullptr), context_(nullptr) {
  const FoundContext found(handle);
  if (!found.adapter) return;
  adapter_ = found.adapter;
  DevLockAcquireAdapter(adapter_);
  context_ = found.context;
  // A change on any board leads to the second lookup; an equal number means that the first one
  // still holds.
  if (found.changes == __atomic_load_n(&tableChanges, __ATOMIC_RELAXED)) return;
  // Until now it may have ended, and another board's may have its handle.
  const FoundContext again(handle);
  // A context of another board is refused, since the lock held here isn't the one that guards it.
  context_ = again.adapter == adapter_ ? again.context : nullptr;
}

CD3dContext* D3dContextCreate(CPdev* pdev, const ContextRequest& request) {
  DevLockExpect(pdev->adapter);
  auto* context = new CD3dContext;
  if (!context) return nullptr;
  context->adapter = pdev->adapter;
  context->head = pdev->headIndex;
  if (AddContext(context)) {
    if (context->D3dContextInit(pdev, request)) return context;
    // Close comes first because it clears the adapter; otherwise TakeClosedContext would return
    // null, and the handle would outlive the memory deleted below.
    context->Close();
    TakeClosedContext(context->handle);
  }
  delete context;
  return nullptr;
}

void D3dContextTableDestroy(uint32_t handle) {
  CD3dContextGuard guard(handle);
  CD3dContext* context = guard.Get();
  if (!context) {
    // Either D3dContextsClose has closed it earlier and its memory is still to be freed, or the
    // handle is unknown and null is deleted, which does nothing.
    delete TakeClosedContext(handle);
    return;
  }
  // Kept aside, since Close clears the context's own pointer.
  CAdapter* adapter = context->adapter;
  CHwAccessGuard access(adapter);  // the engine may have to finish what it has drawn
  context->Close();
  delete TakeClosedContext(handle);
  uint32_t others = 0;
  ForEachContext(adapter, [&](CD3dContext*) { ++others; });
  if (!others) adapter->programLibrary->ProgramMemReset(FALSE);
}

void D3dContextTableDestroyAll() {
  // The table is tested at each step because taking the last context deletes it.
  for (uint32_t i = 1; D3dContextTable && i < D3dContextTable->capacity; ++i) D3dContextTableDestroy(i);
  // It stays without contexts when the first one finds no memory.
  delete D3dContextTable;
  D3dContextTable = nullptr;
}

// ---- A context ------------------------------------------------------------------------------------------------------

CD3dContext::~CD3dContext() { Close(); }

BOOL CD3dContext::D3dContextInit(CPdev* pdev, const ContextRequest& request) {
  interfaceVersion = request.interfaceVersion;
  clientKind = request.kind;
  process = request.process;
  record = request.record;
  // From here on the context is among the record's users while state and targets are still null,
  // which is why ViewChanged, ViewGone and RecordGone test them. If a later step fails, Close
  // unlinks it.
  LinkLast(record, static_cast<ViewUser*>(this));

  const CSurfaceView* colour = SurfaceViewOf(request.colour, record);
  const CSurfaceView* depth = request.depth ? SurfaceViewOf(request.depth, record) : nullptr;
  // A depth surface may be absent, but one that is named has to be found.
  if (!colour || (request.depth && !depth)) return FALSE;

  shadow = new CHw3dShadow(pdev->engineState);
  targets = new CHwStateTranslator;
  state = new CD3dRenderState;
  if (!shadow || !targets || !state) return FALSE;
  BltStateSetClipReject(&shadow->programs, adapter);
  targets->adapter = adapter;
  targets->head = head;
  targets->shadow = shadow;
  targets->record = record;
  HwStateAttach(targets);

  constexpr uint32_t kTransformedVertices = 0x1C4;  // with two colours and one texture
  if (!D3dRenderStateInit(state, this)) return FALSE;
  HwStateSizeAccel(targets, request.colour, AppProfileAAMode(adapter->profileAccessor, process));
  D3dSetVertexShader(state, kTransformedVertices);
  D3dSetColourTarget(state, colour->handle);
  D3dSetDepthTarget(state, depth ? depth->handle : 0);
  return TRUE;
}

void CD3dContext::Close() {
  // Makes a second call harmless: the destructor calls this again for contexts that are closed
  // already.
  if (!adapter) return;
  DevLockExpect(adapter);
  NoteChange();
  if (record) Unlink(record, static_cast<ViewUser*>(this));
  if (targets) HwStateShutdown(targets);
  // The shadow goes last, as targets points to it.
  delete state;
  delete targets;
  Hw3dShadowDelete(shadow);
  state = nullptr;
  targets = nullptr;
  shadow = nullptr;
  record = nullptr;
  adapter = nullptr;
}

CSurfaceView* CD3dContext::ColourTarget() const { return FindView(kViewSurface, state->colour.target.handle); }

void CD3dContext::ViewChanged(CSurfaceView* view) {
  if (state) D3dStateNotifySurface(state, view);
}

void CD3dContext::ViewGone(CSurfaceView* view) {
  if (targets) HwStateForgetSurface(targets, view);
  if (state) D3dStateNotifySurface(state, view);
}

void CD3dContext::RecordGone() {
  // With this cleared, Close won't unlink from a record that no longer exists.
  record = nullptr;
  if (targets) {
    for (CSurfaceView* view : {targets->colour, targets->depth})
      if (view) HwStateForgetSurface(targets, view);
    targets->record = nullptr;
  }
  if (state) D3dStateMarkAllDirty(state);
}

void CD3dContext::BeginDesktop(const CSurface* surface) {
  CPdev* pdev = Device();
  if (!pdev) return;
  changesDesktop = TRUE;
  DdPrimaryPull(pdev);
  DdExcludeSwCursor(pdev, surface, nullptr, nullptr, nullptr);
}

// Ends what BeginDesktop began. Null stands for the whole head: at 1024 by 768 that is {0, 0,
// 1024, 768}.
void CD3dContext::EndDesktop(const RECTL* changed) {
  changesDesktop = FALSE;
  CPdev* pdev = Device();
  DdPrimaryPush(pdev, changed);
  DdDesktopChanged(pdev, changed ? *changed : RECTL{0, 0, pdev->width, pdev->height});
  DdRestoreSwCursor(pdev);
}

void D3dDevicesReenable(CPdev* pdev) {
  pdev->adapter->rendering.hasNoFragments = FALSE;  // this head may have the memory
  ForEachContext(pdev->adapter, [](CD3dContext* context) {
    if (context->state) D3dStateMarkAllDirty(context->state);
  });
}

void ContextsForgetFragments(CAdapter* adapter) {
  ForEachContext(adapter, [](CD3dContext* context) {
    // Marks just this part of the colour state, where D3dDevicesReenable marks everything.
    if (context->state) context->state->colour.dirty |= kColourAntialias;
  });
}

void D3dContextsClose(CPdev* pdev) {
  ForEachContext(pdev->adapter, [&](CD3dContext* context) {
    // The walk covers the whole board, so contexts of its other heads are passed over.
    if (context->head == pdev->headIndex) context->Close();
  });
}
