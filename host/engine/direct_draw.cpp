/*
 * Plays the runtime's side of DirectDraw against a display driver: it builds the surface
 * structures that the driver reads and fills in, sends it requests through Ask, and does by itself
 * the blits that the driver hasn't announced or leaves alone. A DirectDraw joins the device, and
 * its Create makes a family of surfaces that live and go together. Each DrawSurface points at one
 * Memory of its family, and flips swap these pointers, so a surface keeps its role while its
 * memory changes. A family without an application is lost. Lose takes an application down in a
 * fixed order: contexts, surfaces, the driver's local data, the memory view, and last the device.
 */
#include "host/engine/direct_draw.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <mutex>

#include "host/engine/clip.h"
#include "host/engine/direct3d.h"
#include "host/engine/direct_draw_device.h"
#include "host/engine/drawing.h"
#include "host/engine/engine.h"
#include "host/engine/inside.h"
#include "host/engine/own_blits.h"
#include "host/engine/pixels.h"
#include "host/engine/windows.h"
#include "platform/d3d.h"
#include "platform/kernel.h"

namespace host {

// One surface as the driver knows it.
struct DrawSurface::Memory {
  // The three structures point at each other once Create has joined them, and the driver is handed
  // their addresses. So a Memory must not move, which is why the family holds each one through a
  // pointer of its own.
  DD_SURFACE_LOCAL local = {};
  DD_SURFACE_GLOBAL global = {};
  DD_SURFACE_MORE more = {};
  // The nodes of both attachment lists. A std::list never moves its elements, so the raw pointers
  // in local stay good as more are added.
  std::list<DD_ATTACHLIST> links;
  void* processMemory = nullptr;  // that the engine gave it
  // Successful locks that haven't been undone. Draw and Flip refuse to work while it isn't zero,
  // and Release unlocks whatever is left.
  uint32_t locks = 0;
};

// What was created together.
struct DrawSurface::Family {
  // Does nothing if the application's end has already released the surfaces, because application
  // is null by then.
  ~Family() { Release(true); }
  // isAsked is true when the last owner lets the family go and false when the application ends. It
  // decides the order in which the surfaces are destroyed.
  void Release(bool isAsked);
  void ShowDesktop();

  DirectDraw* application = nullptr;  // null when the surfaces are gone
  bool hasScreen = false;             // for itself
  // Set once the driver has been told of the family by Announce. It makes Release tell the driver
  // of the end of system memory surfaces too.
  bool isAnnounced = false;
  // In order of creation until Release turns it round. Flips don't touch it, so memories[0] stays
  // the one that the screen began with.
  std::vector<std::unique_ptr<Memory>> memories;
  std::vector<std::unique_ptr<DrawSurface>> surfaces;
};

namespace {

constexpr DWORD kVideoPlaces = DDSCAPS_LOCALVIDMEM | DDSCAPS_NONLOCALVIDMEM;
constexpr ROP4 kSourceCopy = 0xCC0020;

// Guards the list below and nothing else. It isn't recursive, and Lose takes it, so nobody may
// hold it while calling Lose.
std::mutex applicationsLock;
std::vector<DirectDraw*> applications;
std::atomic<uint32_t> ownBlits;

// Puts a new node before the old head. The node belongs to links, the list of the Memory whose
// chain grows, and so lives as long as that Memory.
void Link(DD_ATTACHLIST*& list, std::list<DD_ATTACHLIST>& links, DD_SURFACE_LOCAL& to) {
  links.push_front({list, &to});
  list = &links.front();
}

// ---- Wishes ---------------------------------------------------------------------------------------------------------

// What a wish comes to: the caps that the driver reads, and how many surfaces there are.
struct Plan {
  // A primary surface has the display's size, whatever the wish says, and so has any surface for a
  // side that is given as zero.
  Plan(const SurfaceWish& wish, const DD_HALINFO& hal) : format(wish.format.value_or(hal.vmiData.ddpfDisplay)) {
    const bool isPrimary = wish.caps & DDSCAPS_PRIMARYSURFACE;
    width = wish.width && !isPrimary ? wish.width : hal.vmiData.dwDisplayWidth;
    height = wish.height && !isPrimary ? wish.height : hal.vmiData.dwDisplayHeight;
    caps = wish.caps;
    // Only the kind of memory is asked for here. The driver has to add local or non-local by
    // itself, which CheckPlace insists on.
    if (!(caps & DDSCAPS_SYSTEMMEMORY)) caps |= DDSCAPS_VIDEOMEMORY;
    faces = wish.caps2 & DDSCAPS2_CUBEMAP ? 6 : 1;
    levels = std::max<DWORD>(wish.levels, 1);
    if (wish.backBuffers) caps |= DDSCAPS_FLIP | DDSCAPS_COMPLEX;
    if (levels > 1) caps |= DDSCAPS_MIPMAP | DDSCAPS_COMPLEX;
    if (faces > 1) caps |= DDSCAPS_COMPLEX;
    // Back buffers exclude faces and levels from the count. Two back buffers give 3 surfaces; a
    // cube of 3 levels gives 6 * 3 = 18.
    count = wish.backBuffers ? 1 + wish.backBuffers : faces * levels;
  }

  DDPIXELFORMAT format;
  DWORD width, height, caps, faces, levels, count;
};

bool IsAnnounced(const Plan& plan, const DirectDrawDevice& device) {
  constexpr DWORD kKinds = DDSCAPS_FLIP | DDSCAPS_OFFSCREENPLAIN | DDSCAPS_OVERLAY | DDSCAPS_PRIMARYSURFACE |
                           DDSCAPS_TEXTURE | DDSCAPS_3DDEVICE | DDSCAPS_ZBUFFER | DDSCAPS_MIPMAP | DDSCAPS_VIDEOPORT;
  // Leaves the kinds that are asked for and that the driver lacks; a single one is enough to
  // refuse. A texture with mipmaps needs both bits in the driver's caps, for example.
  if (plan.caps & kKinds & ~device.HalInfo().ddCaps.ddsCaps.dwCaps) return false;
  // Only the boards' own components know of surfaces that hold commands.
  if (!(plan.format.dwFlags & DDPF_FOURCC) || plan.format.dwFourCC == FourCC("QVL0")) return true;
  // A driver may name a FourCC in either of two lists, so being in one of them is enough.
  const auto& codes = device.FourCCs();
  const auto& formats = device.Formats();
  return std::find(codes.begin(), codes.end(), plan.format.dwFourCC) != codes.end() ||
         std::any_of(formats.begin(), formats.end(),
                     [&](auto& known) { return known.dwFourCC == plan.format.dwFourCC; });
}

// What the driver says of a surface that it made.
void CheckPlace(const DD_SURFACE_LOCAL& local, const DirectDrawDevice& device) {
  // Looks at what the driver wrote into the structures when it said that a surface was made. A
  // broken promise ends in Stop rather than in an error for the caller.
  const DD_SURFACE_GLOBAL& global = *local.lpGbl;
  const DWORD place = local.ddsCaps.dwCaps & kVideoPlaces;
  if (!place) Stop("CreateSurface", "doesn't say in which memory a surface is");
  // Address zero can be right for the screen, so the primary surface is let through.
  if (!global.fpVidMem && !(local.ddsCaps.dwCaps & DDSCAPS_PRIMARYSURFACE))
    Stop("CreateSurface", "gives a surface no address");
  // The heap must be one of the device's own entries, compared by address and not by contents, and
  // the surface must start within it. The heap's end counts as inside.
  if (place == DDSCAPS_NONLOCALVIDMEM && global.lpVidMemHeap) {
    const auto& heaps = device.Heaps();
    const auto isNamed = [&](const VIDEOMEMORY& heap) {
      return global.lpVidMemHeap == &heap && global.fpVidMem >= heap.fpStart && global.fpVidMem <= heap.fpEnd;
    };
    if (std::none_of(heaps.begin(), heaps.end(), isNamed))
      Stop("CreateSurface", "places a surface outside of its heap");
  }
  // Formats made of blocks give their whole size where others give a pitch; the two fields share
  // their storage. For 100 pixels of 4 bytes a pitch of 399 is too short and 400 will do, while
  // blocks are measured over all their rows.
  const PixelShape shape(global.ddpfSurface);
  const uint64_t least = shape.RowBytes(global.wWidth);
  if (shape.side > 1 ? global.dwLinearSize < least * shape.Rows(global.wHeight) : global.lPitch < LONG(least))
    Stop("CreateSurface", "gives a surface rows that are too short");
}

}  // namespace

// ---- Applications ---------------------------------------------------------------------------------------------------

DirectDraw::DirectDraw(Display& display, Process& process) : device_(display.DrawDevice()), process_(process) {
  // Without a device the object stays as good as lost: Create, WaitForBlank and Available see the
  // null pointer, and Lose has nothing to undo.
  if (!device_) return;
  local_.lpGbl = device_->Global();
  // A driver that fails to map its memory gets no application. This comes before Join, so there is
  // nothing to leave again.
  if (!SeeMemory()) {
    device_ = nullptr;
    return;
  }
  device_->Join(*this);
  std::lock_guard guard(applicationsLock);
  applications.push_back(this);
}

DirectDraw::~DirectDraw() { Lose(); }

// False only if the driver handled the request and failed. One that doesn't handle it has nothing
// to map; seesMemory_ isn't set then, and LeaveMemory won't ask it to unmap.
bool DirectDraw::SeeMemory() {
  DD_MAPMEMORYDATA map = {};
  map.bMap = TRUE;
  map.hProcess = reinterpret_cast<HANDLE>(process_.Id());
  if (Ask(map) != DDHAL_DRIVER_HANDLED) return true;
  // Each later lock hands this address back to the driver, which tells it where the process sees
  // the video memory.
  view_ = map.fpProcess;
  return seesMemory_ = map.ddRVal == DD_OK;
}

// Each Release must take its entry off the list, or these loops would never end. The newest go
// first.
void DirectDraw::LoseSurfaces() {
  while (!buffers_.empty()) buffers_.back()->Release();
  while (!families_.empty()) families_.back()->Release(false);
}

// The request's bMap stays false, which means unmap. The flag is cleared before asking, so the
// driver is asked once at most.
void DirectDraw::LeaveMemory() {
  if (!seesMemory_) return;
  seesMemory_ = false;
  DD_MAPMEMORYDATA unmap = {};
  unmap.hProcess = reinterpret_cast<HANDLE>(process_.Id());
  unmap.fpProcess = view_;
  if (Ask(unmap) == DDHAL_DRIVER_HANDLED && unmap.ddRVal != DD_OK)
    Stop("MapMemory", "leaves the video memory in a process that ends");
}

// Comes from the destructor or from the process's end, whichever is first; the null device_ makes
// the second call do nothing. Surfaces must go before the local data and the memory view, because
// destroying them still sends requests in this application's name.
void DirectDraw::Lose() {
  if (!device_) return;
  // Contexts stay with the driver, which has lost what they draw with.
  for (D3dContext* context : contexts_) context->application_ = nullptr;
  // The contexts remain, but they must not reach back into this object, so their pointers were
  // cleared before the list is emptied.
  contexts_.clear();
  LoseSurfaces();
  DD_DESTROYDDLOCALDATA end = {};
  end.pDDLcl = &local_;
  Ask(end);
  LeaveMemory();
  device_->Leave(*this);
  device_ = nullptr;
  std::lock_guard guard(applicationsLock);
  // EndDirectDraw loops until it finds no application of the process, so this removal is what ends
  // its loop.
  std::erase(applications, this);
}

void EndDirectDraw(const Process& process) {
  // Nobody promises drivers whether surfaces or contexts end first.
  const bool isContextsTurn = process.Id() & 4;
  // Bit 2 of the process's number picks the order, so both get tried, yet a given number always
  // gives the same one. 1236 has the bit and ends its contexts first; 1240 hasn't and begins with
  // the opened devices.
  if (isContextsTurn) EndContexts(process);
  else EndOpenedDevices(process);
  // Searches from the start each time and drops the lock before returning, since Lose changes the
  // list and needs the lock itself.
  const auto next = [&]() -> DirectDraw* {
    std::lock_guard guard(applicationsLock);
    for (DirectDraw* application : applications)
      if (&application->Owner() == &process) return application;
    return nullptr;
  };
  while (DirectDraw* application = next()) application->Lose();
  if (!isContextsTurn) EndContexts(process);
  else EndOpenedDevices(process);
}

uint32_t DirectDraw::OwnBlits() { return ownBlits; }

void DirectDraw::SetExclusive(bool isOn) {
  DD_SETEXCLUSIVEMODEDATA data = {};
  data.dwEnterExcl = isOn;
  Ask(data);
}

// The call is optional for drivers: one that doesn't handle it counts as content.
HRESULT DirectDraw::Announce(DD_SURFACE_LOCAL& surface) {
  DD_CREATESURFACEEXDATA data = {};
  data.lpDDLcl = &local_;
  data.lpDDSLcl = &surface;
  return Ask(data) == DDHAL_DRIVER_HANDLED ? data.ddRVal : DD_OK;
}

HRESULT DirectDraw::WaitForBlank(DWORD flags) {
  if (!device_) return DDERR_SURFACELOST;
  DD_WAITFORVERTICALBLANKDATA data = {};
  data.dwFlags = flags;
  Ask(data);
  // A test for the blank has two good answers: DD_OK within it and S_FALSE outside. For other
  // flags, and for failures, the driver's own result goes back unchanged.
  return data.ddRVal == DD_OK && flags == DDWAITVB_I_TESTVB && !data.bIsInVB ? S_FALSE : data.ddRVal;
}

DirectDraw::Amount DirectDraw::Available(DWORD caps) {
  DD_GETAVAILDRIVERMEMORYDATA data = {};
  data.DDSCaps.dwCaps = caps;
  // Zero for both amounts stands for a lost application as well as for a driver that doesn't
  // answer.
  if (!device_ || Ask(data) != DDHAL_DRIVER_HANDLED) return {};
  return {data.dwTotal, data.dwFree};
}

// ---- Surfaces come and go -------------------------------------------------------------------------------------------

std::shared_ptr<DrawSurface> DirectDraw::Create(const SurfaceWish& wish, HRESULT* why) {
  // Takes the reason when the caller gives no place for it, so that the rest can write to result
  // without asking.
  HRESULT ignored;
  HRESULT& result = why ? *why : ignored;
  if (!device_) {
    result = DDERR_SURFACELOST;
    return nullptr;
  }
  const Plan plan(wish, device_->HalInfo());
  // Holds for unannounced kinds at once, and further down for a driver that neither handles the
  // creation nor asks for process memory.
  result = DDERR_UNSUPPORTED;
  const bool isSystem = plan.caps & DDSCAPS_SYSTEMMEMORY;
  // System memory needs nothing of the driver, so its caps don't matter and it isn't asked
  // beforehand.
  if (!isSystem && !IsAnnounced(plan, *device_)) return nullptr;

  DDSURFACEDESC description = {};
  description.dwSize = sizeof(description);
  description.dwFlags = DDSD_CAPS | DDSD_WIDTH | DDSD_HEIGHT | DDSD_PIXELFORMAT;
  description.dwWidth = plan.width;
  description.dwHeight = plan.height;
  description.ddpfPixelFormat = plan.format;
  description.ddsCaps.dwCaps = plan.caps;
  if (wish.backBuffers) description.dwFlags |= DDSD_BACKBUFFERCOUNT;
  description.dwBackBufferCount = wish.backBuffers;
  if (plan.levels > 1) description.dwFlags |= DDSD_MIPMAPCOUNT;
  description.dwMipMapCount = plan.levels;
  if (wish.sourceKey) {
    description.dwFlags |= DDSD_CKSRCBLT;
    description.ddckCKSrcBlt = *wish.sourceKey;
  }

  if (!isSystem) {
    DD_CANCREATESURFACEDATA question = {};
    question.lpDDSurfaceDesc = &description;
    question.bIsDifferentPixelFormat = !IsSameFormat(plan.format, device_->HalInfo().vmiData.ddpfDisplay);
    // Only an explicit no stops the creation. A driver without this function has no objection.
    if (Ask(question) == DDHAL_DRIVER_HANDLED && question.ddRVal != DD_OK) {
      result = question.ddRVal;
      return nullptr;
    }
  }

  auto family = std::make_shared<DrawSurface::Family>();
  std::vector<DD_SURFACE_LOCAL*> locals;
  // Shared by all applications and raised before use, so the first surface gets 1.
  static std::atomic<DWORD> lastHandle = 0;
  for (DWORD i = 0; i < plan.count; ++i) {
    DrawSurface::Memory& memory = *family->memories.emplace_back(new DrawSurface::Memory);
    // Levels of one face follow each other. In a cube of 3 levels, i = 7 is face 2 at level 1.
    // Back buffers are all of full size, so both stay zero for them.
    const DWORD face = wish.backBuffers ? 0 : i / plan.levels, level = wish.backBuffers ? 0 : i % plan.levels;
    // Each level halves the sides but never to nothing: 256 x 4 at level 3 is 32 x 1.
    memory.global.wWidth = std::max<DWORD>(plan.width >> level, 1);
    memory.global.wHeight = std::max<DWORD>(plan.height >> level, 1);
    memory.global.ddpfSurface = plan.format;
    memory.global.hCreatorProcess = reinterpret_cast<HANDLE>(process_.Id());
    // Counts the levels from this one down, itself included: of 3 levels, level 1 says 2.
    memory.more.dwMipMapCount = plan.levels - level;
    memory.more.dwSurfaceHandle = ++lastHandle;
    memory.more.ddsCapsEx = {wish.caps2, wish.caps3, wish.depth > 1 ? std::max<DWORD>(wish.depth >> level, 1) : 0};
    // The bits of the six faces lie side by side, so shifting the first one by the face's number
    // gives the right one.
    if (plan.faces > 1) memory.more.ddsCapsEx.dwCaps2 |= DDSCAPS2_CUBEMAP_POSITIVEX << face;
    if (level) memory.more.ddsCapsEx.dwCaps2 |= DDSCAPS2_MIPMAPSUBLEVEL;
    memory.local.lpGbl = &memory.global;
    memory.local.lpSurfMore = &memory.more;
    memory.local.ddsCaps.dwCaps = plan.caps;
    if (wish.backBuffers) {
      // Only the front one is the primary surface, although all of them got the plan's caps.
      if (i) memory.local.ddsCaps.dwCaps &= ~DDSCAPS_PRIMARYSURFACE;
      memory.local.ddsCaps.dwCaps |= i ? DDSCAPS_BACKBUFFER : DDSCAPS_FRONTBUFFER;
    }
    if (wish.sourceKey) {
      memory.local.dwFlags = DDSD_CKSRCBLT;
      memory.local.ddckCKSrcBlt = *wish.sourceKey;
    }
    locals.push_back(&memory.local);
  }
  // Ties both ways: the first finds the second in its own list, and the second finds the first in
  // its list of origins. Each node is kept by the Memory at whose end it hangs.
  const auto attach = [&](DWORD to, DWORD what) {
    DrawSurface::Memory &one = *family->memories[to], &other = *family->memories[what];
    Link(one.local.lpAttachList, one.links, other.local);
    Link(other.local.lpAttachListFrom, other.links, one.local);
  };
  if (wish.backBuffers) {  // in a circle
    // With two back buffers: 0 to 1, 1 to 2 and 2 back to 0.
    for (DWORD i = 0; i < plan.count; ++i) attach(i, (i + 1) % plan.count);
  } else {
    // Each level hangs on the larger one before it, and the top of each further face hangs on the
    // first surface. With 3 levels, 1 hangs on 0, 2 on 1, 3 on 0 again and 4 on 3.
    for (DWORD i = 1; i < plan.count; ++i) attach(i % plan.levels ? i - 1 : 0, i);
  }

  // Done before the driver sees the surfaces. Failure below and Release both take it back with
  // null.
  for (DD_SURFACE_LOCAL* local : locals) SetSurfaceProcess(local, &process_);
  bool isMade = false;
  if (isSystem) {
    isMade = true;
    for (auto& memory : family->memories) {
      const PixelShape shape(plan.format);
      // Rows are rounded up to 4 bytes: 5 pixels of 3 bytes take 15, so the pitch is 16.
      const uint32_t pitch = (shape.RowBytes(memory->global.wWidth) + 3) & ~3u;
      const DWORD slices = std::max<DWORD>(memory->more.ddsCapsEx.dwVolumeDepth, 1);
      const uint32_t slice = shape.ImageBytes(pitch, memory->global.wHeight), bytes = slice * slices;
      if (slices > 1) memory->global.dwBlockSizeY = slice;
      memory->processMemory = process_.Allocate(bytes);
      // One failure is enough for the whole family, but the loop goes on; what was allocated is
      // freed by Release.
      isMade &= memory->processMemory != nullptr;
      memory->global.fpVidMem = reinterpret_cast<ULONG>(memory->processMemory);
      if (shape.side > 1) memory->global.dwLinearSize = bytes;
      else memory->global.lPitch = pitch;
    }
    result = isMade ? DD_OK : E_OUTOFMEMORY;
  } else {
    family->hasScreen = wish.backBuffers && plan.caps & DDSCAPS_PRIMARYSURFACE;
    // The driver learns of exclusive mode before it makes the screen's surfaces. If they fail, the
    // mode is switched off again below, otherwise when the family goes.
    if (family->hasScreen) SetExclusive(true);
    DD_CREATESURFACEDATA request = {};
    request.lpDDSurfaceDesc = &description;
    request.lplpSList = locals.data();
    request.dwSCnt = plan.count;
    // There are three outcomes: the driver handled it and its result counts; it left the marker
    // for user memory and the engine allocates; or it did neither and the surfaces are
    // unsupported.
    const DWORD answer = Ask(request);
    if (answer == DDHAL_DRIVER_HANDLED) {
      isMade = request.ddRVal == DD_OK;
      if (isMade)
        for (const DD_SURFACE_LOCAL* local : locals) CheckPlace(*local, *device_);
      result = request.ddRVal;
    } else if (locals[0]->lpGbl->fpVidMem == DDHAL_PLEASEALLOC_USERMEM) {
      // The driver has written the size that it needs into each surface. Its marker is replaced by
      // the real address, which the driver finds there from now on.
      isMade = true;
      for (auto& memory : family->memories) {
        memory->processMemory = process_.Allocate(memory->global.dwUserMemSize);
        isMade &= memory->processMemory != nullptr;
        memory->global.fpVidMem = reinterpret_cast<ULONG>(memory->processMemory);
      }
      result = isMade ? DD_OK : E_OUTOFMEMORY;
    }
  }
  for (auto& memory : family->memories) family->surfaces.emplace_back(new DrawSurface(*family, *memory));
  // Running out of memory counts as registered too, so that the family's destructor, which runs at
  // the return below, gives everything back. Without application set, Release would do nothing.
  if (isMade || result == E_OUTOFMEMORY) {
    family->application = this;
    families_.push_back(family.get());
  } else {
    for (DD_SURFACE_LOCAL* local : locals) SetSurfaceProcess(local, nullptr);
    if (family->hasScreen) SetExclusive(false);
  }
  if (!isMade) return nullptr;
  // Set before the driver answers, so that a refusal still leads to the full release. Only the
  // first surface is announced, as the others hang on it through the lists.
  family->isAnnounced = true;
  if (result = Announce(*locals[0]); result != DD_OK) return nullptr;
  // The pointer leads to the first surface but owns the family, so the back buffers and levels
  // live as long as somebody holds it.
  return {family, family->surfaces[0].get()};
}

// Takes the family away from the driver once; later calls see that application is null. Everything
// up to the last line still needs the application, so that is cleared at the very end.
void DrawSurface::Family::Release(bool isAsked) {
  if (!application) return;
  DirectDraw& directDraw = *application;
  // Contexts hold plain pointers to what they draw on. They are cleared here, or they would point
  // at surfaces that are about to be deleted.
  for (D3dContext* context : directDraw.contexts_)
    for (DrawSurface** drawn : {&context->target_, &context->depth_})
      if (*drawn && (*drawn)->family_ == this) *drawn = nullptr;
  for (auto& memory : memories)
    for (; memory->locks; --memory->locks) {
      // Such locks never reached the driver, so they are merely counted down.
      if (memory->local.ddsCaps.dwCaps & DDSCAPS_SYSTEMMEMORY) continue;
      DD_UNLOCKDATA unlock = {};
      unlock.lpDDSurface = &memory->local;
      directDraw.Ask(unlock);
    }
  // Has to come before the order is reversed, since it takes memories[0] for the desktop's.
  ShowDesktop();
  // Nobody promises drivers an order: applications let the screen go last, the end of a process takes it first.
  if (isAsked) std::reverse(memories.begin(), memories.end());
  for (auto& memory : memories) {
    if (!(memory->local.ddsCaps.dwCaps & DDSCAPS_SYSTEMMEMORY)) {
      DD_DESTROYSURFACEDATA destroy = {};
      destroy.lpDDSurface = &memory->local;
      // A driver may leave the end to the engine only where the engine gave the memory.
      if (directDraw.Ask(destroy) != DDHAL_DRIVER_HANDLED && !memory->processMemory)
        Stop("DestroySurface", "leaves a surface to the engine that the driver has made");
    } else if (isAnnounced) {
      // The driver made nothing here to destroy, but it knows the handle. Announcing the surface
      // without an address tells it that the surface is gone.
      memory->global.fpVidMem = 0;
      directDraw.Announce(memory->local);
    }
    SetSurfaceProcess(&memory->local, nullptr);
    // Only now, when the driver has let go of the surface, may its memory be freed.
    if (memory->processMemory) directDraw.process_.Free(memory->processMemory);
    memory->processMemory = nullptr;
  }
  if (hasScreen) directDraw.SetExclusive(false);
  std::erase(directDraw.families_, this);
  application = nullptr;
}

void DrawSurface::Family::ShowDesktop() {
  // After flips the front surface may sit on another Memory than at the start. If so, the first
  // one must be shown again before it is destroyed.
  Memory* shown = surfaces[0]->memory_;
  if (shown == memories[0].get() || !hasScreen) return;
  DD_FLIPDATA flip = {};
  do {
    // The field is null in the first round only, so there is a pause before each repetition but
    // not before the first try.
    if (flip.lpSurfCurr) KernelPause("application's end: flip to the desktop");
    flip.lpSurfCurr = &shown->local;
    flip.lpSurfTarg = &memories[0]->local;
  } while (application->Ask(flip) == DDHAL_DRIVER_HANDLED && flip.ddRVal == DDERR_WASSTILLDRAWING);
}

SIZEL DrawSurface::Size() const { return {LONG(memory_->global.wWidth), LONG(memory_->global.wHeight)}; }
const DDPIXELFORMAT& DrawSurface::Format() const { return memory_->global.ddpfSurface; }
DWORD DrawSurface::Caps() const { return memory_->local.ddsCaps.dwCaps; }
bool DrawSurface::IsLost() const { return !family_->application; }
DD_SURFACE_LOCAL* DrawSurface::Local() const { return &memory_->local; }
// Counts from behind the front: Back(0) is surfaces[1]. An index too high throws.
DrawSurface& DrawSurface::Back(uint32_t index) { return *family_->surfaces.at(index + 1); }

// ---- Memory ---------------------------------------------------------------------------------------------------------

HRESULT DrawSurface::Lock(Pixels& pixels, const RECTL* part, DWORD flags, bool waits) {
  if (IsLost()) return DDERR_SURFACELOST;
  const SIZEL size = Size();
  const RECTL all = {0, 0, size.cx, size.cy};
  // No part means the whole surface. A part has to be non-empty and lie entirely within it.
  if (part && (IsEmpty(*part) || !Contains(all, *part))) return DDERR_INVALIDRECT;
  const DD_SURFACE_GLOBAL& global = memory_->global;
  const PixelShape shape(global.ddpfSurface);
  DD_LOCKDATA lock = {};
  DWORD answer = DDHAL_DRIVER_NOTHANDLED;
  if (!(Caps() & DDSCAPS_SYSTEMMEMORY)) {
    do {
      if (lock.lpDDSurface) KernelPause("application: lock");
      // Each try starts afresh, because the driver may have written into the request.
      lock = {};
      lock.lpDDSurface = &memory_->local;
      lock.bHasRect = part != nullptr;
      lock.rArea = part ? *part : RECTL{};
      lock.dwFlags = flags;
      lock.fpProcess = family_->application->view_;
      answer = family_->application->Ask(lock);
    } while (answer == DDHAL_DRIVER_HANDLED && lock.ddRVal == DDERR_WASSTILLDRAWING && waits);
    if (answer == DDHAL_DRIVER_HANDLED && lock.ddRVal != DD_OK) return lock.ddRVal;
  }
  // Blocks have no pitch of their own, so it is their whole size over their rows. 64 x 64 pixels
  // in 4 x 4 blocks of 8 bytes take 2048 bytes in 16 rows, which is 128 a row.
  pixels.pitch = shape.side > 1 ? LONG(global.dwLinearSize / shape.Rows(global.wHeight)) : global.lPitch;
  if (answer == DDHAL_DRIVER_HANDLED) {
    // The driver's address is taken as the start of the locked part already. Only for memory that
    // the engine gave is the part's offset added by hand.
    pixels.data = static_cast<uint8_t*>(lock.lpSurfData);
  } else if (memory_->processMemory) {
    pixels.data = static_cast<uint8_t*>(memory_->processMemory);
    if (part) pixels.data += shape.Offset(part->left, part->top, pixels.pitch);
  } else {
    return DDERR_UNSUPPORTED;
  }
  // Counted for every kind of memory, so each success needs its Unlock before the surface can be
  // drawn or flipped.
  ++memory_->locks;
  return DD_OK;
}

HRESULT DrawSurface::Unlock() {
  if (IsLost()) return DDERR_SURFACELOST;
  // Keeps the count from going below zero and the driver from hearing of an unlock without a lock.
  if (!memory_->locks) return DDERR_NOTLOCKED;
  --memory_->locks;
  if (Caps() & DDSCAPS_SYSTEMMEMORY) return DD_OK;
  DD_UNLOCKDATA unlock = {};
  unlock.lpDDSurface = &memory_->local;
  family_->application->Ask(unlock);
  return DD_OK;
}

std::vector<uint32_t> DrawSurface::Read() {
  const SIZEL size = Size();
  const PixelShape shape(Format());
  Pixels locked;
  // Empty stands for failure: a format without whole pixels or a lock that was refused.
  if (!shape.IsPlain() || Lock(locked, nullptr, DDLOCK_READONLY) != DD_OK) return {};
  std::vector<uint32_t> pixels;
  pixels.reserve(size.cx * size.cy);
  for (LONG y = 0; y < size.cy; ++y)
    for (LONG x = 0; x < size.cx; ++x)
      pixels.push_back(LoadPixel(locked.data + y * locked.pitch + x * shape.bytes, shape.bytes));
  Unlock();
  return pixels;
}

bool DrawSurface::Write(const std::vector<uint32_t>& pixels) {
  const SIZEL size = Size();
  const PixelShape shape(Format());
  Pixels locked;
  // The pixels come row by row without gaps and must be exactly as many as the surface has. Gaps
  // between rows belong to the pitch and stay untouched.
  if (!shape.IsPlain() || pixels.size() != size_t(size.cx * size.cy) || Lock(locked) != DD_OK) return false;
  for (LONG y = 0; y < size.cy; ++y)
    for (LONG x = 0; x < size.cx; ++x)
      StorePixel(locked.data + y * locked.pitch + x * shape.bytes, shape.bytes, pixels[y * size.cx + x]);
  return Unlock() == DD_OK;
}

// ---- Blits ----------------------------------------------------------------------------------------------------------

HRESULT DrawSurface::Fill(const RECTL& to, DWORD value, const Blit& how) {
  return Draw(to, nullptr, to, DDBLT_COLORFILL, value, how);
}
HRESULT DrawSurface::FillDepth(const RECTL& to, DWORD value) {
  return Draw(to, nullptr, to, DDBLT_DEPTHFILL, value, {});
}
HRESULT DrawSurface::Blt(const RECTL& to, DrawSurface& source, const RECTL& from, const Blit& how) {
  DWORD flags = DDBLT_ROP;
  // The first takes the key that the source carries, the second the one given with this blit.
  if (how.key == Blit::Key::Sources) flags |= DDBLT_KEYSRC;
  if (how.key == Blit::Key::Given) flags |= DDBLT_KEYSRCOVERRIDE;
  return Draw(to, &source, from, flags, 0, how);
}

namespace {

// Whether the driver has announced a blit at all.
bool IsAnnounced(const DirectDrawDevice& device, const DD_BLTDATA& blit) {
  const DDNTCORECAPS& caps = device.HalInfo().ddCaps;
  const DD_SURFACE_LOCAL &to = *blit.lpDDDestSurface, *from = blit.lpDDSrcSurface;
  // The driver is never asked to draw into system memory; that always falls to the engine.
  if (to.ddsCaps.dwCaps & DDSCAPS_SYSTEMMEMORY) return false;
  if (blit.dwFlags & DDBLT_COLORFILL) return caps.dwCaps & DDCAPS_BLTCOLORFILL;
  if (blit.dwFlags & DDBLT_DEPTHFILL) return caps.dwCaps & DDCAPS_BLTDEPTHFILL;

  // Between two places other words may hold than within the board's memory.
  struct { DWORD caps, keys, effects; } can = {caps.dwCaps, caps.dwCKeyCaps, caps.dwFXCaps};
  const DWORD source = from->ddsCaps.dwCaps;
  if (source & DDSCAPS_SYSTEMMEMORY) {
    // Without the bit for system memory all caps become zero, so the test for plain blits fails
    // below.
    can = {caps.dwSVBCaps & DDCAPS_CANBLTSYSMEM ? caps.dwSVBCaps : 0, caps.dwSVBCKeyCaps, caps.dwSVBFXCaps};
  } else if ((source & kVideoPlaces) == DDSCAPS_NONLOCALVIDMEM && to.ddsCaps.dwCaps & DDSCAPS_LOCALVIDMEM &&
             caps.dwCaps2 & DDCAPS2_NONLOCALVIDMEMCAPS) {
    const DD_NONLOCALVIDMEMCAPS& other = device.NonLocalCaps();
    can = {other.dwNLVBCaps, other.dwNLVBCKeyCaps, other.dwNLVBFXCaps};
  }
  if (!(can.caps & DDCAPS_BLT)) return false;
  if (blit.dwFlags & (DDBLT_KEYSRC | DDBLT_KEYSRCOVERRIDE) && !(can.keys & DDCKEYCAPS_SRCBLT)) return false;
  // Equal sizes need no ability. From 100 to 200 pixels needs stretching and from 200 to 100
  // shrinking, each direction on its own.
  const auto changes = [&](LONG toSize, LONG fromSize, DWORD stretch, DWORD shrink) {
    return toSize == fromSize || can.effects & (toSize > fromSize ? stretch : shrink);
  };
  const RECTL &d = blit.rDest, &s = blit.rSrc;
  return changes(d.right - d.left, s.right - s.left, DDFXCAPS_BLTSTRETCHX, DDFXCAPS_BLTSHRINKX) &&
         changes(d.bottom - d.top, s.bottom - s.top, DDFXCAPS_BLTSTRETCHY, DDFXCAPS_BLTSHRINKY);
}

// The part of a source that falls on a part of the target.
RECTL PartOf(const RECTL& from, const RECTL& to, const RECTL& part) {
  // Scales in proportion and rounds down; 64 bits keep the product from overflowing. If 0 to 100
  // is drawn on 0 to 200, the part from 50 to 150 comes from 25 to 75.
  const auto scale = [](LONG at, LONG toStart, LONG toEnd, LONG fromStart, LONG fromEnd) {
    return fromStart + LONG(int64_t(at - toStart) * (fromEnd - fromStart) / (toEnd - toStart));
  };
  RECTL piece = {scale(part.left, to.left, to.right, from.left, from.right),
                 scale(part.top, to.top, to.bottom, from.top, from.bottom),
                 scale(part.right, to.left, to.right, from.left, from.right),
                 scale(part.bottom, to.top, to.bottom, from.top, from.bottom)};
  // A narrow part can round to nothing: 50 to 51 in that example gives 25 to 25. It becomes 25 to
  // 26, as an empty source couldn't be drawn.
  piece.right = std::max(piece.right, piece.left + 1);
  piece.bottom = std::max(piece.bottom, piece.top + 1);
  return piece;
}

}  // namespace

HRESULT DrawSurface::Draw(const RECTL& to, DrawSurface* source, const RECTL& from, DWORD flags, DWORD value,
                          const Blit& how) {
  if (IsLost() || (source && source->IsLost())) return DDERR_SURFACELOST;
  // Checked before anything is drawn, and the engine's own drawing further down relies on it, as
  // it locks both surfaces itself.
  if (memory_->locks || (source && source->memory_->locks)) return DDERR_SURFACEBUSY;
  const auto whole = [](const DrawSurface& surface) { return RECTL{0, 0, surface.Size().cx, surface.Size().cy}; };
  if (IsEmpty(to) || (source && (IsEmpty(from) || !Contains(whole(*source), from)))) return DDERR_INVALIDRECT;
  std::vector<RECTL> parts = {to};
  // Declared outside of the branch so that it holds the windows until the method returns.
  // Otherwise they could move between finding the visible parts and drawing them.
  std::unique_lock<std::recursive_mutex> windowsStay;
  if (how.window) {
    windowsStay = Window::Hold();
    parts.clear();
    // Whatever is covered or lies off the surface is dropped. If nothing is left, the loop doesn't
    // run and the blit succeeds.
    for (const RECTL& visible : how.window->Visible())
      if (const RECTL part = Intersect(Intersect(visible, to), whole(*this)); !IsEmpty(part)) parts.push_back(part);
  } else if (!Contains(whole(*this), to)) {
    return DDERR_INVALIDRECT;
  }

  DirectDraw& application = *family_->application;
  for (size_t i = 0; i < parts.size(); ++i) {
    DD_BLTDATA blit = {};
    blit.lpDDDestSurface = &memory_->local;
    blit.lpDDSrcSurface = source ? &source->memory_->local : nullptr;
    blit.rDest = parts[i];
    if (source) blit.rSrc = PartOf(from, to, parts[i]);
    blit.dwFlags = flags;
    if (how.presents) blit.dwFlags |= DDBLT_PRESENTATION;
    // Marks the end of one presentation that is split into several blits, so only the last part
    // carries it.
    if (how.presents && i + 1 == parts.size()) blit.dwFlags |= DDBLT_LAST_PRESENTATION;
    blit.bltFX.dwSize = sizeof(blit.bltFX);
    blit.bltFX.dwROP = source ? kSourceCopy : 0;
    blit.bltFX.dwFillColor = value;
    blit.bltFX.ddckSrcColorkey = how.given;
    blit.IsClipped = how.window != nullptr;
    // The whole rectangles go along beside the part's own, so the driver can still tell the scale
    // that was meant.
    blit.rOrigDest = to;
    blit.rOrigSrc = from;
    DWORD answer = DDHAL_DRIVER_NOTHANDLED;
    // An unannounced blit never reaches the driver: answer stays at not handled and the engine
    // takes over.
    while (IsAnnounced(*application.device_, blit) &&
           (answer = application.Ask(blit)) == DDHAL_DRIVER_HANDLED && blit.ddRVal == DDERR_WASSTILLDRAWING) {
      // What has been begun is finished.
      if (!how.waits && i == 0) return blit.ddRVal;
      KernelPause("application: blit");
    }
    if (answer == DDHAL_DRIVER_HANDLED) continue;

    // The engine draws by itself.
    const bool isWithin = source && source->memory_ == memory_;
    Pixels target = {}, image = {};
    HRESULT result = Lock(target);
    if (result != DD_OK) return result;
    if (isWithin) image = target;
    else if (source) result = source->Lock(image, nullptr, DDLOCK_READONLY);
    if (result == DD_OK) {
      const OwnImage own = {target.data, target.pitch, Format()};
      std::optional<DDCOLORKEY> key;
      if (how.key == Blit::Key::Given) key = how.given;
      // A source that has no key set is copied whole, even if its key was asked for.
      if (how.key == Blit::Key::Sources && source->memory_->local.dwFlags & DDSD_CKSRCBLT)
        key = source->memory_->local.ddckCKSrcBlt;
      const bool isDrawn = source
                               ? OwnCopy(own, blit.rDest, {image.data, image.pitch, source->Format()}, blit.rSrc, key)
                               : OwnFill(own, blit.rDest, value);
      result = isDrawn ? DD_OK : DDERR_UNSUPPORTED;
      // Only finished drawing counts, so OwnBlits tells how often the engine had to step in; each
      // visible part counts by itself.
      if (isDrawn) ++ownBlits;
      if (source && !isWithin) source->Unlock();
    }
    Unlock();
    if (result != DD_OK) return result;
  }
  return DD_OK;
}

HRESULT DrawSurface::BltStatus(DWORD what) {
  if (IsLost()) return DDERR_SURFACELOST;
  // The engine's drawing is complete when Draw returns, so there is nothing to wait for.
  if (Caps() & DDSCAPS_SYSTEMMEMORY) return DD_OK;
  DD_GETBLTSTATUSDATA data = {};
  data.lpDDSurface = &memory_->local;
  data.dwFlags = what;
  family_->application->Ask(data);
  return data.ddRVal;
}

HRESULT DrawSurface::SetKey(DWORD which, DDCOLORKEY key) {
  if (IsLost()) return DDERR_SURFACELOST;
  // The flag tells Draw that the stored key is valid. The key is kept in the surface first, so it
  // holds whether or not the driver handles the request.
  if (which == DDCKEY_SRCBLT) memory_->local.dwFlags |= DDSD_CKSRCBLT;
  (which == DDCKEY_DESTOVERLAY ? memory_->local.ddckCKDestOverlay : memory_->local.ddckCKSrcBlt) = key;
  if (Caps() & DDSCAPS_SYSTEMMEMORY) return DD_OK;
  DD_SETCOLORKEYDATA data = {};
  data.lpDDSurface = &memory_->local;
  data.dwFlags = which;
  data.ckNew = key;
  family_->application->Ask(data);  // who leaves it to the engine reads it in the surface
  return DD_OK;
}

// ---- Flips ----------------------------------------------------------------------------------------------------------

HRESULT DrawSurface::Flip(DWORD flags, DrawSurface* to, bool waits) {
  if (IsLost()) return DDERR_SURFACELOST;
  auto& surfaces = family_->surfaces;
  // Only the front surface can flip. A target that is named has to be another one of the same
  // family.
  if (!(Caps() & DDSCAPS_FLIP) || surfaces[0].get() != this || (to && (to->family_ != family_ || to == this)))
    return DDERR_UNSUPPORTED;
  // A locked buffer anywhere in the family stops the flip, as its holder would find the address
  // under another surface.
  if (std::any_of(surfaces.begin(), surfaces.end(), [](auto& surface) { return surface->memory_->locks; }))
    return DDERR_SURFACEBUSY;
  Memory* target = to ? to->memory_ : surfaces[1]->memory_;
  DD_FLIPDATA flip = {};
  do {
    if (flip.lpSurfCurr) KernelPause("application: flip");
    flip.lpSurfCurr = &memory_->local;
    flip.lpSurfTarg = &target->local;
    flip.dwFlags = flags;
    if (family_->application->Ask(flip) != DDHAL_DRIVER_HANDLED) return DDERR_UNSUPPORTED;
  } while (flip.ddRVal == DDERR_WASSTILLDRAWING && waits);
  if (flip.ddRVal != DD_OK) return flip.ddRVal;
  if (to) {
    // With a named target just these two trade places, and the other buffers keep theirs.
    std::swap(memory_, to->memory_);
  } else {
    // Moves all one place forward and the front to the end: A, B, C becomes B, A, C and then B, C,
    // A. Nothing is swapped unless the driver has accepted the flip.
    for (size_t i = 1; i < surfaces.size(); ++i) std::swap(surfaces[i - 1]->memory_, surfaces[i]->memory_);
  }
  return DD_OK;
}

HRESULT DrawSurface::FlipStatus(DWORD what) {
  if (IsLost()) return DDERR_SURFACELOST;
  DD_GETFLIPSTATUSDATA data = {};
  data.lpDDSurface = &memory_->local;
  data.dwFlags = what;
  family_->application->Ask(data);
  return data.ddRVal;
}

// ---- Overlays -------------------------------------------------------------------------------------------------------

HRESULT DrawSurface::UpdateOverlay(DrawSurface& screen, const RECTL& to, const RECTL& from, DWORD flags,
                                   const DDOVERLAYFX& effects) {
  if (IsLost() || screen.IsLost()) return DDERR_SURFACELOST;
  if (!(Caps() & DDSCAPS_OVERLAY)) return DDERR_UNSUPPORTED;
  // The rectangles matter only when the overlay is to be shown, which is why HideOverlay can pass
  // empty ones.
  if (flags & DDOVER_SHOW && (IsEmpty(to) || IsEmpty(from) || !Contains({0, 0, Size().cx, Size().cy}, from)))
    return DDERR_INVALIDRECT;
  DD_UPDATEOVERLAYDATA update = {};
  update.lpDDDestSurface = &screen.memory_->local;
  update.rDest = to;
  update.lpDDSrcSurface = &memory_->local;
  update.rSrc = from;
  update.dwFlags = flags;
  update.overlayFX = effects;
  update.overlayFX.dwSize = sizeof(effects);
  // The engine doesn't step in for overlays as it does for blits, so an unhandled request is an
  // error.
  return family_->application->Ask(update) == DDHAL_DRIVER_HANDLED ? update.ddRVal : DDERR_UNSUPPORTED;
}

HRESULT DrawSurface::HideOverlay(DrawSurface& screen) { return UpdateOverlay(screen, {}, {}, DDOVER_HIDE); }

HRESULT DrawSurface::SetOverlayPosition(DrawSurface& screen, LONG x, LONG y) {
  if (IsLost() || screen.IsLost()) return DDERR_SURFACELOST;
  if (!(Caps() & DDSCAPS_OVERLAY)) return DDERR_UNSUPPORTED;
  DD_SETOVERLAYPOSITIONDATA position = {};
  position.lpDDSrcSurface = &memory_->local;
  position.lpDDDestSurface = &screen.memory_->local;
  position.lXPos = x;
  position.lYPos = y;
  return family_->application->Ask(position) == DDHAL_DRIVER_HANDLED ? position.ddRVal : DDERR_UNSUPPORTED;
}

HRESULT DrawSurface::Control(DWORD what, DDCOLORCONTROL& colours) {
  if (IsLost()) return DDERR_SURFACELOST;
  DD_COLORCONTROLDATA data = {};
  data.lpDDSurface = &memory_->local;
  // The driver works on the caller's structure itself, reading it or filling it in as the flag
  // says.
  data.lpColorData = &colours;
  data.dwFlags = what;
  return family_->application->Ask(data) == DDHAL_DRIVER_HANDLED ? data.ddRVal : DDERR_UNSUPPORTED;
}
HRESULT DrawSurface::GetColours(DDCOLORCONTROL& colours) { return Control(DDRAWI_GETCOLOR, colours); }
HRESULT DrawSurface::SetColours(const DDCOLORCONTROL& colours) {
  // Control needs something it may write to, so the caller's constant values are copied, and what
  // the driver changes there is dropped.
  DDCOLORCONTROL copy = colours;
  return Control(DDRAWI_SETCOLOR, copy);
}

// ---- The desktop's drawing ------------------------------------------------------------------------------------------

std::unique_ptr<Bitmap> DrawSurface::Derive() {
  // System memory surfaces aren't offered to the desktop's drawing, so the caller must be ready
  // for null.
  if (IsLost() || Caps() & DDSCAPS_SYSTEMMEMORY) return nullptr;
  return family_->application->device_->Derive(memory_->local);
}

}  // namespace host
