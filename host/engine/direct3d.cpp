/*
 * Plays the part of the Direct3D runtime towards a driver: it creates and locks vertex and index
 * buffers and runs contexts that send streams of commands. A buffer comes from the driver or,
 * failing that, from the program's memory, and Release takes the matching way back. A context gets
 * its handle from the driver at construction; Send then puts changes of target before the
 * commands, copies everything into program memory and repeats the call while the driver is busy. A
 * global list under a lock holds the contexts, so that EndContexts can destroy those of one
 * process.
 */
#include "host/engine/direct3d.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>

#include "host/engine/direct_draw_device.h"
#include "host/engine/engine.h"
#include "host/engine/inside.h"
#include "platform/kernel.h"

namespace host {
namespace {

constexpr uint32_t kLeastRoom = 0x10000;  // of the runtime's own buffers

// Guards the list below and nothing inside the contexts. Constructors add to the list, Destroy
// removes.
std::mutex contextsLock;
std::vector<D3dContext*> contexts;

// Far from those of surfaces, though drivers can't rely on it.
std::atomic<DWORD> lastBuffer = 0x8000;

}  // namespace

// Hints that drivers needn't know. Everything else that one doesn't know is an error.
HRESULT DDICALL ParseUnknownCommand(PVOID command, PVOID* resume) {
  D3DHAL_DP2COMMAND header;
  // Copied, since the command need not be aligned for the header.
  std::memcpy(&header, command, sizeof(header));
  // The size of one record. Two records of D3DDP2OP_SETTEXLOD move the driver on by 4 + 2 * 8 = 20
  // bytes. For an unknown operation `resume` stays untouched.
  uint32_t record;
  switch (header.bCommand) {
    case D3DDP2OP_SETPRIORITY:
    case D3DDP2OP_SETTEXLOD: record = 8; break;
    case D3DDP2OP_ADDDIRTYRECT: record = sizeof(DWORD) + sizeof(RECTL); break;
    case D3DDP2OP_ADDDIRTYBOX: record = sizeof(DWORD) + sizeof(D3DBOX); break;
    default: return D3DERR_COMMAND_UNPARSED;
  }
  *resume = static_cast<uint8_t*>(command) + sizeof(header) + header.wStateCount * record;
  return DD_OK;
}

// ---- Buffers --------------------------------------------------------------------------------------------------------

std::shared_ptr<D3dBuffer> DirectDraw::CreateBuffer(const BufferWish& wish, HRESULT* why) {
  HRESULT ignored;
  // Lets the rest of the method write a result whether or not the caller wants one.
  HRESULT& result = why ? *why : ignored;
  result = DDERR_SURFACELOST;
  if (!device_) return nullptr;

  std::shared_ptr<D3dBuffer> buffer(new D3dBuffer);
  buffer->bytes_ = wish.bytes;
  DD_SURFACE_LOCAL& local = buffer->local_;
  // The structures point into the buffer object itself, so it must stay where it is.
  local.lpGbl = &buffer->global_;
  local.lpSurfMore = &buffer->more_;
  local.ddsCaps.dwCaps = DDSCAPS_EXECUTEBUFFER | DDSCAPS_WRITEONLY | wish.caps;
  buffer->more_.ddsCapsEx.dwCaps2 = (wish.hasIndices ? DDSCAPS2_INDEXBUFFER : DDSCAPS2_VERTEXBUFFER) | wish.caps2;
  buffer->more_.dwSurfaceHandle = ++lastBuffer;
  // To the driver a buffer is a surface one line high, as wide as its bytes.
  buffer->global_.wWidth = wish.bytes;
  buffer->global_.wHeight = 1;
  buffer->global_.dwLinearSize = wish.bytes;
  buffer->global_.hCreatorProcess = reinterpret_cast<HANDLE>(process_.Id());
  SetSurfaceProcess(&local, &process_);

  DDSURFACEDESC2 description = {};
  description.dwSize = sizeof(description);
  description.dwFlags = DDSD_CAPS | DDSD_WIDTH | DDSD_HEIGHT;
  description.dwWidth = wish.bytes;
  description.dwHeight = 1;
  description.ddsCaps = local.ddsCaps;
  description.ddsCapsEx = buffer->more_.ddsCapsEx;
  bool isMade = false;
  if (!wish.isSystem) {
    ForBuffer<DD_CANCREATESURFACEDATA> question = {};
    question.lpDDSurfaceDesc = reinterpret_cast<DDSURFACEDESC*>(&description);
    // A driver that doesn't handle the question hasn't refused, so it is still asked to create the
    // buffer.
    if (Ask(question) != DDHAL_DRIVER_HANDLED || question.ddRVal == DD_OK) {
      ForBuffer<DD_CREATESURFACEDATA> request = {};
      DD_SURFACE_LOCAL* list = &local;
      request.lpDDSurfaceDesc = question.lpDDSurfaceDesc;
      request.lplpSList = &list;
      request.dwSCnt = 1;
      isMade = Ask(request) == DDHAL_DRIVER_HANDLED && request.ddRVal == DD_OK;
    }
    if (isMade && !(local.ddsCaps.dwCaps & (DDSCAPS_LOCALVIDMEM | DDSCAPS_NONLOCALVIDMEM)))
      Stop("CreateD3DBuffer", "doesn't say in which memory a buffer is");
    if (isMade && !buffer->global_.fpVidMem) Stop("CreateD3DBuffer", "gives a buffer no address");
  }
  // Reached when the caller wished for system memory and also when the driver didn't make the
  // buffer; both then use memory of the program.
  if (!isMade) {
    local.ddsCaps.dwCaps |= DDSCAPS_SYSTEMMEMORY;
    buffer->memory_ = process_.Allocate(wish.bytes);
    buffer->global_.fpVidMem = reinterpret_cast<ULONG>(buffer->memory_);
    result = E_OUTOFMEMORY;
    if (!buffer->memory_) {
      // Undoes the one step taken outside the buffer. application_ is still null, so the
      // destructor does nothing more.
      SetSurfaceProcess(&local, nullptr);
      return nullptr;
    }
  }
  // From here on Release has work to do, so this has to wait until the memory exists.
  buffer->application_ = this;
  buffers_.push_back(buffer.get());
  result = Announce(local);
  buffer->isAnnounced_ = result == DD_OK;
  // If announcing fails, the last reference goes here and Release gives back what was made.
  return result == DD_OK ? buffer : nullptr;
}

D3dBuffer::~D3dBuffer() { Release(); }

void D3dBuffer::Release() {
  // Makes a second call harmless, such as the destructor's after an explicit Release.
  if (!application_) return;
  while (locks_) Unlock();
  // No memory of our own means that the driver made the buffer and has to destroy it.
  if (!memory_) {
    ForBuffer<DD_DESTROYSURFACEDATA> destroy = {};
    destroy.lpDDSurface = &local_;
    application_->Ask(destroy);
  } else {
    // Announced once more with a null address, before the memory is freed, so that the driver
    // hears of it while the old address is still valid.
    global_.fpVidMem = 0;
    if (isAnnounced_) application_->Announce(local_);
    application_->process_.Free(memory_);
  }
  SetSurfaceProcess(&local_, nullptr);
  std::erase(application_->buffers_, this);
  application_ = nullptr;
}

uint8_t* D3dBuffer::Lock(DWORD flags) {
  if (IsLost()) return nullptr;
  // Needs no driver, and the flags have no effect here.
  if (memory_) {
    ++locks_;
    return static_cast<uint8_t*>(memory_);
  }
  ForBuffer<DD_LOCKDATA> lock = {};
  do {
    // The request is still zero on the first pass, so the pause comes only before a repetition.
    if (lock.lpDDSurface) KernelPause("application: lock of a buffer");
    // The driver has written to the request, so each attempt starts from a fresh one.
    lock = {};
    lock.lpDDSurface = &local_;
    lock.dwFlags = flags;
    lock.fpProcess = application_->view_;
    if (application_->Ask(lock) != DDHAL_DRIVER_HANDLED) return nullptr;
  } while (lock.ddRVal == DDERR_WASSTILLDRAWING);
  if (lock.ddRVal != DD_OK) return nullptr;
  if (!lock.lpSurfData) Stop("LockD3DBuffer", "succeeds without an address");
  ++locks_;
  return static_cast<uint8_t*>(lock.lpSurfData);
}

void D3dBuffer::Unlock() {
  // An Unlock without a Lock is ignored, so the driver sees no more unlocks than successful locks.
  if (IsLost() || !locks_) return;
  --locks_;
  if (memory_) return;
  ForBuffer<DD_UNLOCKDATA> unlock = {};
  unlock.lpDDSurface = &local_;
  application_->Ask(unlock);
}

bool D3dBuffer::Write(const void* data, uint32_t bytes, uint32_t offset, DWORD flags) {
  // Comparing by subtraction can't wrap as offset + bytes could. In a buffer of 100 bytes, 60
  // bytes fit at offset 40 but not at 41.
  uint8_t* to = bytes <= bytes_ && offset <= bytes_ - bytes ? Lock(flags) : nullptr;
  if (!to) return false;
  std::memcpy(to + offset, data, bytes);
  Unlock();
  return true;
}

std::vector<uint8_t> D3dBuffer::Read() {
  const uint8_t* from = Lock(DDLOCK_READONLY);
  // A failed lock gives an empty result, not an error.
  if (!from) return {};
  std::vector<uint8_t> bytes(from, from + bytes_);
  Unlock();
  return bytes;
}

// ---- Contexts -------------------------------------------------------------------------------------------------------

D3dContext::D3dContext(DirectDraw& application, DrawSurface& target, DrawSurface* depth, Runtime runtime)
    : application_(application.IsOpen() ? &application : nullptr),
      device_(application.device_),
      process_(application.process_),
      runtime_(runtime),
      driver_(DriversForgotten()),
      target_(&target),
      depth_(depth) {
  // Describes the runtime's own two buffers. They have no memory until Fill first needs some.
  for (DD_SURFACE_LOCAL* buffer : {&commands_, &vertices_}) {
    buffer->ddsCaps.dwCaps = DDSCAPS_EXECUTEBUFFER | DDSCAPS_SYSTEMMEMORY;
    buffer->lpSurfMore = &more_;
  }
  commands_.lpGbl = &commandMemory_;
  vertices_.lpGbl = &vertexMemory_;
  {
    std::lock_guard guard(contextsLock);
    contexts.push_back(this);
  }
  // For a closed application the context stays in the global list but has no handle, and nothing
  // is asked of a driver.
  if (!application_) return;
  application.contexts_.push_back(this);
  device_->Join(*this);
  // Kept so that Destroy can still reach the driver once device_ is null.
  if (device_->HalInfo().lpD3DHALCallbacks) destroy_ = device_->HalInfo().lpD3DHALCallbacks->ContextDestroy;
  D3DNTHAL_CONTEXTCREATEDATA create = {};
  create.lpDDLcl = &application.local_;
  create.lpDDSLcl = target.Local();
  create.lpDDSZLcl = depth ? depth->Local() : nullptr;
  create.dwPID = process_.Id();
  // The field works both ways: the kind of runtime goes in, the driver's handle comes out.
  create.dwhContext = static_cast<ULONG>(runtime);
  const DWORD answer = application.Ask(create);
  created_ = create.ddrval;
  // handle_ remains 0, which makes Send refuse and Destroy skip the driver.
  if (answer != DDHAL_DRIVER_HANDLED || created_ != DD_OK) return;
  handle_ = create.dwhContext;
  // What the driver knows already. Send compares against these and mentions the targets only when
  // they differ.
  toldTarget_ = target.Local()->lpSurfMore->dwSurfaceHandle;
  toldDepth_ = depth ? depth->Local()->lpSurfMore->dwSurfaceHandle : 0;
  // Lies in the program's memory, because each draw passes its address to the driver; RenderState
  // reads from it.
  states_ = static_cast<DWORD*>(process_.Allocate(kStates * sizeof(DWORD)));
}

D3dContext::~D3dContext() { Destroy(); }

void D3dContext::Destroy() {
  if (handle_) {
    InProcess context(process_);
    D3DNTHAL_CONTEXTDESTROYDATA destroy = {handle_, 0};
    if (device_) device_->Ask(destroy);
    else if (driver_ == DriversForgotten()) destroy_(&destroy);
  }
  handle_ = 0;
  for (void* memory : {reinterpret_cast<void*>(commandMemory_.fpVidMem),
                       reinterpret_cast<void*>(vertexMemory_.fpVidMem), static_cast<void*>(states_)})
    if (memory) process_.Free(memory);
  // Cleared so that a second Destroy, as from the destructor after EndContexts, frees nothing
  // twice.
  commandMemory_ = vertexMemory_ = {};
  states_ = nullptr;
  // Both lists have to be left while the pointers to their owners are still set.
  if (application_) std::erase(application_->contexts_, this);
  if (device_) device_->Leave(*this);
  application_ = nullptr;
  device_ = nullptr;
  std::lock_guard guard(contextsLock);
  std::erase(contexts, this);
}

void EndContexts(const Process& process) {
  // Takes the lock just for the search: Destroy locks the same mutex, which isn't recursive, and
  // also changes the list. So each round searches from the start, and the loop ends because
  // Destroy removes what was found.
  const auto next = [&]() -> D3dContext* {
    std::lock_guard guard(contextsLock);
    for (D3dContext* context : contexts)
      if (&context->Owner() == &process) return context;
    return nullptr;
  };
  while (D3dContext* context = next()) context->Destroy();
}

// The driver hears of this with the next Send, so both surfaces must still exist then.
void D3dContext::SetTarget(DrawSurface& target, DrawSurface* depth) {
  target_ = &target;
  depth_ = depth;
}

// Gives 0 for states out of range and for a context that the driver didn't create.
DWORD D3dContext::RenderState(DWORD state) const { return states_ && state < kStates ? states_[state] : 0; }

// The data lie at the end of the buffer, in the program's memory: who reads on faults.
void D3dContext::Fill(DD_SURFACE_GLOBAL& buffer, const void* data, uint32_t bytes, DWORD& offset) {
  if (!buffer.fpVidMem || buffer.dwLinearSize < bytes) {
    if (buffer.fpVidMem) process_.Free(reinterpret_cast<void*>(buffer.fpVidMem));
    // Twice the need leaves room to grow: 40000 bytes get a buffer of 80000, small ones get
    // kLeastRoom. The old contents aren't carried over.
    buffer.dwLinearSize = std::max(kLeastRoom, (2 * bytes + 3) & ~3u);
    buffer.fpVidMem = reinterpret_cast<ULONG>(process_.Allocate(buffer.dwLinearSize));
    if (!buffer.fpVidMem) Stop("Direct3D", "has no room for a program's commands");
  }
  // Rounded down to four bytes: 10 bytes in a buffer of 65536 begin at 65524 and leave two spare
  // at the end. With 0 bytes the offset is the very end.
  offset = (buffer.dwLinearSize - bytes) & ~3u;
  if (bytes) std::memcpy(reinterpret_cast<uint8_t*>(buffer.fpVidMem) + offset, data, bytes);
}

HRESULT D3dContext::Send(const D3dCommands& commands, const D3dVertices& vertices, bool waits) {
  if (IsLost()) return DDERR_SURFACELOST;
  if (!handle_) return DDERR_UNSUPPORTED;

  D3dCommands all;
  const auto name = [](DrawSurface* surface) { return surface ? surface->Local()->lpSurfMore->dwSurfaceHandle : 0; };
  // Without a target the one last told stands, so it causes no change; without a depth surface the
  // handle is 0.
  const DWORD target = target_ ? name(target_) : toldTarget_, depth = name(depth_);
  if (target != toldTarget_ || depth != toldDepth_) {
    // For this runtime target and depth are separate commands; the others take both in one.
    if (runtime_ == Runtime::Nine) {
      all.Add(D3DDP2OP_SETRENDERTARGET2, D3DHAL_DP2SETRENDERTARGET2{0, target});
      all.Add(D3DDP2OP_SETDEPTHSTENCIL, D3DHAL_DP2SETDEPTHSTENCIL{depth});
    } else {
      all.Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{target, depth});
    }
  }
  // The length of what was put in front, which the caller doesn't know about; it is taken off the
  // error offset below.
  const uint32_t before = static_cast<uint32_t>(all.Bytes().size());
  all.Append(commands);

  D3DNTHAL_DRAWPRIMITIVES2DATA call = {};
  DWORD commandOffset, vertexOffset = 0;
  do {
    if (call.dwhContext) KernelPause("application: draw");
    call = {};
    call.dwhContext = handle_;
    call.dwFlags = D3DHALDP2_EXECUTEBUFFER | D3DHALDP2_SWAPVERTEXBUFFER * DWORD{vertices.isReplaced};
    call.dwVertexType = vertices.format;
    // Filled anew for each attempt, because the bytes are overwritten after every call.
    Fill(commandMemory_, all.Bytes().data(), static_cast<uint32_t>(all.Bytes().size()), commandOffset);
    call.lpDDCommands = &commands_;
    call.dwCommandOffset = commandOffset;
    call.dwCommandLength = static_cast<DWORD>(all.Bytes().size());
    if (vertices.buffer) {
      call.lpDDVertex = vertices.buffer->Local();
    } else if (vertices.data) {
      Fill(vertexMemory_, vertices.data, vertices.bytes, vertexOffset);
      call.dwFlags |= D3DHALDP2_USERMEMVERTICES;
      call.lpVertices = reinterpret_cast<uint8_t*>(vertexMemory_.fpVidMem) + vertexOffset;
    } else {
      // Commands without vertices still get a vertex buffer with a real address, though an empty
      // one.
      Fill(vertexMemory_, nullptr, 0, vertexOffset);
      call.lpDDVertex = &vertices_;
    }
    call.dwVertexOffset = vertices.offset;
    call.dwVertexLength = vertices.count;
    call.lpdwRStates = states_;
    const DWORD answer = Ask(call);
    // The next commands and vertices are written over these at once.
    const auto spoil = [](const DD_SURFACE_GLOBAL& buffer, DWORD offset) {
      // A driver that reads the data after it has returned finds 0xCD instead of its commands.
      std::memset(reinterpret_cast<uint8_t*>(buffer.fpVidMem) + offset, 0xCD, buffer.dwLinearSize - offset);
    };
    spoil(commandMemory_, commandOffset);
    if (vertices.data) spoil(vertexMemory_, vertexOffset);
    if (answer != DDHAL_DRIVER_HANDLED) return DDERR_UNSUPPORTED;
  } while (call.ddrval == DDERR_WASSTILLDRAWING && waits);
  if (call.ddrval == DD_OK) {
    // Noted only on success, so after a failure or a busy answer the next Send repeats the change
    // of target.
    toldTarget_ = target;
    toldDepth_ = depth;
  } else {
    // Turns the driver's offset into one within the caller's commands, comparable with
    // D3dCommands::Last. With data at 65500, 12 bytes in front and an error at 65520, this is 8.
    errorOffset_ = call.dwErrorOffset - commandOffset - before;
  }
  return call.ddrval;
}

DWORD D3dContext::Ask(D3DNTHAL_DRAWPRIMITIVES2DATA& request) {
  // Callers may leave the handle at 0 to mean this context.
  if (!request.dwhContext) request.dwhContext = handle_;
  InProcess context(process_);
  return device_ ? device_->Ask(request) : DDHAL_DRIVER_NOTHANDLED;
}

HRESULT D3dContext::Validate(DWORD& passes) {
  if (!device_) return DDERR_SURFACELOST;
  D3DNTHAL_VALIDATETEXTURESTAGESTATEDATA request = {};
  request.dwhContext = handle_;
  InProcess context(process_);
  device_->Ask(request);
  // Handed over even when the result is an error; with the device lost, `passes` isn't touched.
  passes = request.dwNumPasses;
  return request.ddrval;
}

}  // namespace host
