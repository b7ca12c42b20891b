/*
 * Asks one display driver for its DirectDraw callbacks and stands between it and everything that
 * uses them. Enable collects the driver's tables, capabilities, formats and heaps once; after
 * that, requests go through Ask, which finds the callback by the request's type, calls it under
 * the device's lock and holds the driver to the answers listed for it here. The other methods lay
 * out heaps in the machine's memory and keep lists of the applications, contexts and opened
 * devices on the display, under that same lock. Those lists decide who is told when surfaces are
 * lost or the device goes.
 */
#include "host/engine/direct_draw_device.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdio>
#include <mutex>

#include "host/engine/direct3d.h"
#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "host/engine/engine.h"
#include "host/engine/heap.h"
#include "host/engine/inside.h"
#include "host/engine/opened_device.h"
#include "platform/video.h"

namespace host {

// Starts as zeros, so a table that the driver doesn't fill in has no flags and all its callbacks
// count as missing. Enable fills it; Ask only reads it.
struct DirectDrawDevice::Callbacks {
  DD_CALLBACKS device = {};
  DD_SURFACECALLBACKS surface = {};
  DD_PALETTECALLBACKS palette = {};
  DD_MISCELLANEOUSCALLBACKS miscellaneous = {};
  DD_MISCELLANEOUS2CALLBACKS applications = {};
  DD_COLORCONTROLCALLBACKS colours = {};
  DD_NTCALLBACKS modes = {};
  // Contexts and buffers are copied from the tables that halInfo_ points to, if the driver gave
  // such pointers. The first three tables come from DrvEnableDirectDraw, the others from Query.
  D3DNTHAL_CALLBACKS contexts = {};
  D3DNTHAL_CALLBACKS3 commands = {};
  DD_D3DBUFCALLBACKS buffers = {};
  DD_MOTIONCOMPCALLBACKS films = {};
  DD_VIDEOPORTCALLBACKS ports = {};
  DD_KERNELCALLBACKS kernel = {};
};

namespace {

// ---- What drivers may answer ----------------------------------------------------------------------------------------

constexpr HRESULT kUnanswered = static_cast<HRESULT>(0xCDCDCDCD);

// Ties a request's type to its callback, at compile time: the name for messages, the answers that
// are allowed, and where to find the function. A request without a specialization doesn't compile
// in Ask.
template <typename Request>
struct Callback;
// Of gives the function only when its flag is set in the table's dwFlags. A pointer without its
// flag is ignored, and Ask then acts as if the driver had declined.
#define CALLBACK(Request, table, member, flag, ...)                                                           \
  template <>                                                                                                 \
  struct Callback<Request> {                                                                                  \
    static constexpr const char* kName = #member;                                                             \
    static constexpr HRESULT kAnswers[] = {__VA_ARGS__};                                                      \
    static auto Of(const auto& callbacks) {                                                                   \
      return callbacks.table.dwFlags & (flag) ? callbacks.table.member : nullptr;                             \
    }                                                                                                         \
  }
CALLBACK(DD_CANCREATESURFACEDATA, device, CanCreateSurface, DDHAL_CB32_CANCREATESURFACE, DD_OK,
         DDERR_INVALIDPIXELFORMAT, DDERR_TOOBIGWIDTH, DDERR_TOOBIGHEIGHT, DDERR_NOOVERLAYHW, DDERR_OUTOFVIDEOMEMORY);
CALLBACK(DD_CREATESURFACEDATA, device, CreateSurface, DDHAL_CB32_CREATESURFACE, DD_OK, DDERR_OUTOFVIDEOMEMORY);
CALLBACK(DD_GETSCANLINEDATA, device, GetScanLine, DDHAL_CB32_GETSCANLINE, DD_OK, DDERR_VERTICALBLANKINPROGRESS);
CALLBACK(DD_WAITFORVERTICALBLANKDATA, device, WaitForVerticalBlank, DDHAL_CB32_WAITFORVERTICALBLANK, DD_OK);
CALLBACK(DD_MAPMEMORYDATA, device, MapMemory, DDHAL_CB32_MAPMEMORY, DD_OK, E_FAIL);
// Where DD_OK stands alone, the driver can't fail: once it says HANDLED, any other answer ends in
// Stop. It can still decline with NOTHANDLED.
CALLBACK(DD_DESTROYSURFACEDATA, surface, DestroySurface, DDHAL_SURFCB32_DESTROYSURFACE, DD_OK);
// Listed failures are ordinary results and reach the caller. DDERR_WASSTILLDRAWING is one of them,
// so waiting and trying again is the caller's affair, not that of Ask.
CALLBACK(DD_LOCKDATA, surface, Lock, DDHAL_SURFCB32_LOCK, DD_OK, DDERR_WASSTILLDRAWING, E_FAIL);
CALLBACK(DD_UNLOCKDATA, surface, Unlock, DDHAL_SURFCB32_UNLOCK, DD_OK);
CALLBACK(DD_BLTDATA, surface, Blt, DDHAL_SURFCB32_BLT, DD_OK, DDERR_WASSTILLDRAWING, S_FALSE, E_INVALIDARG,
         E_OUTOFMEMORY);
CALLBACK(DD_GETBLTSTATUSDATA, surface, GetBltStatus, DDHAL_SURFCB32_GETBLTSTATUS, DD_OK, DDERR_WASSTILLDRAWING);
CALLBACK(DD_FLIPDATA, surface, Flip, DDHAL_SURFCB32_FLIP, DD_OK, DDERR_WASSTILLDRAWING);
CALLBACK(DD_GETFLIPSTATUSDATA, surface, GetFlipStatus, DDHAL_SURFCB32_GETFLIPSTATUS, DD_OK, DDERR_WASSTILLDRAWING);
CALLBACK(DD_SETCOLORKEYDATA, surface, SetColorKey, DDHAL_SURFCB32_SETCOLORKEY, DD_OK);
CALLBACK(DD_UPDATEOVERLAYDATA, surface, UpdateOverlay, DDHAL_SURFCB32_UPDATEOVERLAY, DD_OK, DDERR_NOOVERLAYHW,
         E_INVALIDARG);
CALLBACK(DD_SETOVERLAYPOSITIONDATA, surface, SetOverlayPosition, DDHAL_SURFCB32_SETOVERLAYPOSITION, DD_OK,
         DDERR_NOOVERLAYHW);
CALLBACK(DD_GETAVAILDRIVERMEMORYDATA, miscellaneous, GetAvailDriverMemory, DDHAL_MISCCB32_GETAVAILDRIVERMEMORY, DD_OK);
CALLBACK(DD_COLORCONTROLDATA, colours, ColorControl, DDHAL_COLOR_COLORCONTROL, DD_OK, E_NOTIMPL);
CALLBACK(DD_SETEXCLUSIVEMODEDATA, modes, SetExclusiveMode, DDHAL_NTCB32_SETEXCLUSIVEMODE, DD_OK);
CALLBACK(DD_CREATESURFACEEXDATA, applications, CreateSurfaceEx, DDHAL_MISC2CB32_CREATESURFACEEX, DD_OK, E_OUTOFMEMORY,
         E_INVALIDARG);
CALLBACK(DD_DESTROYDDLOCALDATA, applications, DestroyDDLocal, DDHAL_MISC2CB32_DESTROYDDLOCAL, DD_OK);
CALLBACK(DD_GETDRIVERSTATEDATA, applications, GetDriverState, DDHAL_MISC2CB32_GETDRIVERSTATE, DD_OK, E_NOTIMPL);
CALLBACK(D3DNTHAL_VALIDATETEXTURESTAGESTATEDATA, commands, ValidateTextureStageState,
         D3DHAL3_CB32_VALIDATETEXTURESTAGESTATE, DD_OK, D3DHAL_CONTEXT_BAD, D3DERR_WRONGTEXTUREFORMAT,
         D3DERR_UNSUPPORTEDCOLOROPERATION);
// D3DERR_COMMAND_UNPARSED is allowed here, but CheckAnswer also wants the error offset to lie
// within the commands that were handed over.
CALLBACK(D3DNTHAL_DRAWPRIMITIVES2DATA, commands, DrawPrimitives2, D3DHAL3_CB32_DRAWPRIMITIVES2, DD_OK,
         D3DHAL_CONTEXT_BAD, DDERR_WASSTILLDRAWING, E_INVALIDARG, E_FAIL, E_OUTOFMEMORY, D3DERR_NOTFOUND,
         D3DERR_INVALIDCALL, D3DERR_COMMAND_UNPARSED);
// Buffers use the same structures as surfaces but another table. Since the type alone selects the
// callback, ForBuffer gives them types of their own; a plain DD_LOCKDATA would go to the surfaces'
// Lock.
CALLBACK(ForBuffer<DD_CANCREATESURFACEDATA>, buffers, CanCreateD3DBuffer, DDHAL_D3DBUFCB32_CANCREATED3DBUF, DD_OK,
         E_NOTIMPL);
CALLBACK(ForBuffer<DD_CREATESURFACEDATA>, buffers, CreateD3DBuffer, DDHAL_D3DBUFCB32_CREATED3DBUF, DD_OK, E_NOTIMPL,
         DDERR_OUTOFVIDEOMEMORY);
CALLBACK(ForBuffer<DD_DESTROYSURFACEDATA>, buffers, DestroyD3DBuffer, DDHAL_D3DBUFCB32_DESTROYD3DBUF, DD_OK);
CALLBACK(ForBuffer<DD_LOCKDATA>, buffers, LockD3DBuffer, DDHAL_D3DBUFCB32_LOCKD3DBUF, DD_OK, DDERR_WASSTILLDRAWING,
         E_FAIL);
CALLBACK(ForBuffer<DD_UNLOCKDATA>, buffers, UnlockD3DBuffer, DDHAL_D3DBUFCB32_UNLOCKD3DBUF, DD_OK);
// For films, ports and the kernel's callbacks the flags are written as numbers. Each has to match
// the bit that the driver sets in dwFlags for that member.
CALLBACK(DD_GETMOCOMPGUIDSDATA, films, GetMoCompGuids, 0x1, DD_OK);
CALLBACK(DD_GETMOCOMPFORMATSDATA, films, GetMoCompFormats, 0x2, DD_OK);
CALLBACK(DD_CREATEMOCOMPDATA, films, CreateMoComp, 0x4, DD_OK, E_INVALIDARG, E_OUTOFMEMORY);
CALLBACK(DD_GETMOCOMPCOMPBUFFDATA, films, GetMoCompBuffInfo, 0x8, DD_OK);
CALLBACK(DD_GETINTERNALMOCOMPDATA, films, GetInternalMoCompInfo, 0x10, DD_OK);
CALLBACK(DD_BEGINMOCOMPFRAMEDATA, films, BeginMoCompFrame, 0x20, DD_OK, E_INVALIDARG);
CALLBACK(DD_ENDMOCOMPFRAMEDATA, films, EndMoCompFrame, 0x40, DD_OK);
CALLBACK(DD_RENDERMOCOMPDATA, films, RenderMoComp, 0x80, DD_OK, S_FALSE, E_POINTER, E_INVALIDARG);
CALLBACK(DD_QUERYMOCOMPSTATUSDATA, films, QueryMoCompStatus, 0x100, DD_OK);
CALLBACK(DD_DESTROYMOCOMPDATA, films, DestroyMoComp, 0x200, DD_OK);
CALLBACK(DD_CANCREATEVPORTDATA, ports, CanCreateVideoPort, 0x1, DD_OK, DDERR_CURRENTLYNOTAVAIL);
CALLBACK(DD_CREATEVPORTDATA, ports, CreateVideoPort, 0x2, DD_OK, DDERR_CURRENTLYNOTAVAIL);
CALLBACK(DD_FLIPVPORTDATA, ports, FlipVideoPort, 0x4, DD_OK, DDERR_WASSTILLDRAWING, E_NOTIMPL);
CALLBACK(DD_GETVPORTBANDWIDTHDATA, ports, GetVideoPortBandwidth, 0x8, DD_OK);
CALLBACK(DD_GETVPORTINPUTFORMATDATA, ports, GetVideoPortInputFormats, 0x10, DD_OK);
CALLBACK(DD_GETVPORTOUTPUTFORMATDATA, ports, GetVideoPortOutputFormats, 0x20, DD_OK);
CALLBACK(DD_GETVPORTFIELDDATA, ports, GetVideoPortField, 0x80, DD_OK, DDERR_VIDEONOTACTIVE);
CALLBACK(DD_GETVPORTCONNECTDATA, ports, GetVideoPortConnectInfo, 0x200, DD_OK);
CALLBACK(DD_DESTROYVPORTDATA, ports, DestroyVideoPort, 0x400, DD_OK);
CALLBACK(DD_GETVPORTFLIPSTATUSDATA, ports, GetVideoPortFlipStatus, 0x800, DD_OK);
CALLBACK(DD_UPDATEVPORTDATA, ports, UpdateVideoPort, 0x1000, DD_OK, E_NOTIMPL);
CALLBACK(DD_WAITFORVPORTSYNCDATA, ports, WaitForVideoPortSync, 0x2000, DD_OK);
CALLBACK(DD_GETVPORTSIGNALDATA, ports, GetVideoSignalStatus, 0x4000, DD_OK);
CALLBACK(DD_SYNCSURFACEDATA, kernel, SyncSurfaceData, 0x1, DD_OK);
CALLBACK(DD_SYNCVIDEOPORTDATA, kernel, SyncVideoPortData, 0x2, DD_OK);
#undef CALLBACK

// These two have no flags.
template <>
struct Callback<D3DNTHAL_CONTEXTCREATEDATA> {
  static constexpr const char* kName = "ContextCreate";
  static constexpr HRESULT kAnswers[] = {DD_OK, E_OUTOFMEMORY};
  // The pointer itself says whether there is a callback. It is null when the driver gave no table
  // for contexts, and Ask then answers E_NOTIMPL.
  static auto Of(const auto& callbacks) { return callbacks.contexts.ContextCreate; }
};
template <>
struct Callback<D3DNTHAL_CONTEXTDESTROYDATA> {
  static constexpr const char* kName = "ContextDestroy";
  static constexpr HRESULT kAnswers[] = {DD_OK};
  static auto Of(const auto& callbacks) { return callbacks.contexts.ContextDestroy; }
};

// The structures spell their result field in two ways. This gives Ask one reference through which
// it can both preset and read it.
template <typename Request>
HRESULT& ResultOf(Request& request) {
  // The branch that isn't taken is dropped at compile time, so a structure needs only one of the
  // two fields.
  if constexpr (requires { request.ddRVal; }) return request.ddRVal;
  else return request.ddrval;
}

// The CheckAnswer functions look for answers that are allowed by themselves but don't fit the rest
// of the structure. They run only after the driver has said HANDLED and its answer was found in
// the list.
void CheckAnswer(const D3DNTHAL_CONTEXTCREATEDATA& context) {
  if (context.ddrval == DD_OK && !context.dwhContext) Stop("ContextCreate", "succeeds without a context");
}
// The offset is taken relative to the first command, in unsigned arithmetic, so one comparison
// covers both ends. With commands at 100 and a length of 40, 100 to 139 pass; 140 gives 40 and is
// refused, and 90 wraps to 4294967286 and is refused too. Calls with less than one command header
// are left out.
void CheckAnswer(const D3DNTHAL_DRAWPRIMITIVES2DATA& call) {
  if (call.ddrval == D3DERR_COMMAND_UNPARSED && call.dwCommandLength >= sizeof(D3DHAL_DP2COMMAND) &&
      call.dwErrorOffset - call.dwCommandOffset >= call.dwCommandLength)
    Stop("DrawPrimitives2", "refuses a command that it wasn't given");
}
// A caller would write through this address, so success with a null one has to be caught before it
// gets there.
void CheckAnswer(const DD_LOCKDATA& lock) {
  if (lock.ddRVal == DD_OK && !lock.lpSurfData) Stop("Lock", "succeeds without an address");
}
void CheckAnswer(const DD_GETAVAILDRIVERMEMORYDATA& memory) {
  if (memory.dwFree > memory.dwTotal) Stop("GetAvailDriverMemory", "has more free than there is");
}
// For requests without a rule of their own. Overload resolution prefers the plain functions above
// when the type is exactly theirs.
void CheckAnswer(const auto&) {}

}  // namespace

// Returns what the driver returned, HANDLED or NOTHANDLED; the result proper is left in the
// request. Where lpDD can point to the device's global object it is filled in here, so callers
// needn't set it. Where lpDD has another type that line is compiled out, and the caller must have
// set it.
template <typename Request>
DWORD DirectDrawDevice::Ask(Request& request) {
  using Rules = Callback<Request>;
  const auto callback = Rules::Of(*callbacks_);
  // Those for films name the application's object.
  if constexpr (requires { request.lpDD = &global_; }) request.lpDD = &global_;
  HRESULT& answer = ResultOf(request);
  // A mark that is in no list of answers. If it is still there afterwards, the driver hasn't
  // written a result: with NOTHANDLED that becomes E_NOTIMPL, with HANDLED it fails the search
  // below.
  answer = kUnanswered;
  DWORD result = DDHAL_DRIVER_NOTHANDLED;
  if (callback) {
    // Held for the driver's call alone, so that callbacks of one device don't run at the same time
    // on different threads. The checks afterwards only need the request.
    std::lock_guard guard(device_->lock);
    result = callback(&request);
  }
  // A missing callback also ends up here, because result starts as NOTHANDLED. If the driver
  // declined but wrote a result all the same, that result stays and isn't checked against the
  // list.
  if (result == DDHAL_DRIVER_NOTHANDLED) {
    if (answer == kUnanswered) answer = E_NOTIMPL;
    return result;
  }
  if (result != DDHAL_DRIVER_HANDLED) Stop(Rules::kName, "returns neither HANDLED nor NOTHANDLED");
  if (std::find(std::begin(Rules::kAnswers), std::end(Rules::kAnswers), answer) == std::end(Rules::kAnswers)) {
    // Stop gets only fixed texts, so the offending value is printed first.
    std::fprintf(stderr, "0x%08X: ", static_cast<unsigned>(answer));
    Stop(Rules::kName, "gives an answer that it doesn't have");
  }
  CheckAnswer(request);
  return result;
}
// Ask is defined here and not in the header, so other sources can link only to the versions
// instantiated below. A new request needs a line here as well as its Callback above; without this
// one the linker misses it.
#define ASK(Request) template DWORD DirectDrawDevice::Ask(Request&)
ASK(DD_CANCREATESURFACEDATA);
ASK(DD_CREATESURFACEDATA);
ASK(DD_GETSCANLINEDATA);
ASK(DD_WAITFORVERTICALBLANKDATA);
ASK(DD_MAPMEMORYDATA);
ASK(DD_DESTROYSURFACEDATA);
ASK(DD_LOCKDATA);
ASK(DD_UNLOCKDATA);
ASK(DD_BLTDATA);
ASK(DD_GETBLTSTATUSDATA);
ASK(DD_FLIPDATA);
ASK(DD_GETFLIPSTATUSDATA);
ASK(DD_SETCOLORKEYDATA);
ASK(DD_UPDATEOVERLAYDATA);
ASK(DD_SETOVERLAYPOSITIONDATA);
ASK(DD_GETAVAILDRIVERMEMORYDATA);
ASK(DD_COLORCONTROLDATA);
ASK(DD_SETEXCLUSIVEMODEDATA);
ASK(DD_CREATESURFACEEXDATA);
ASK(DD_DESTROYDDLOCALDATA);
ASK(DD_GETDRIVERSTATEDATA);
ASK(D3DNTHAL_CONTEXTCREATEDATA);
ASK(D3DNTHAL_CONTEXTDESTROYDATA);
ASK(D3DNTHAL_DRAWPRIMITIVES2DATA);
ASK(D3DNTHAL_VALIDATETEXTURESTAGESTATEDATA);
ASK(DD_GETMOCOMPGUIDSDATA);
ASK(DD_GETMOCOMPFORMATSDATA);
ASK(DD_CREATEMOCOMPDATA);
ASK(DD_GETMOCOMPCOMPBUFFDATA);
ASK(DD_GETINTERNALMOCOMPDATA);
ASK(DD_BEGINMOCOMPFRAMEDATA);
ASK(DD_ENDMOCOMPFRAMEDATA);
ASK(DD_RENDERMOCOMPDATA);
ASK(DD_QUERYMOCOMPSTATUSDATA);
ASK(DD_DESTROYMOCOMPDATA);
ASK(DD_CANCREATEVPORTDATA);
ASK(DD_CREATEVPORTDATA);
ASK(DD_FLIPVPORTDATA);
ASK(DD_GETVPORTBANDWIDTHDATA);
ASK(DD_GETVPORTINPUTFORMATDATA);
ASK(DD_GETVPORTOUTPUTFORMATDATA);
ASK(DD_GETVPORTFIELDDATA);
ASK(DD_GETVPORTCONNECTDATA);
ASK(DD_DESTROYVPORTDATA);
ASK(DD_GETVPORTFLIPSTATUSDATA);
ASK(DD_UPDATEVPORTDATA);
ASK(DD_WAITFORVPORTSYNCDATA);
ASK(DD_GETVPORTSIGNALDATA);
ASK(DD_SYNCSURFACEDATA);
ASK(DD_SYNCVIDEOPORTDATA);
ASK(ForBuffer<DD_CANCREATESURFACEDATA>);
ASK(ForBuffer<DD_CREATESURFACEDATA>);
ASK(ForBuffer<DD_DESTROYSURFACEDATA>);
ASK(ForBuffer<DD_LOCKDATA>);
ASK(ForBuffer<DD_UNLOCKDATA>);
#undef ASK

// ---- From the driver's first answers on -----------------------------------------------------------------------------

std::unique_ptr<DirectDrawDevice> DirectDrawDevice::Enable(HDEV device) {
  // Gives null when the driver has no DirectDraw or turns it down, which is no error.
  // Contradictions in its answers go to Stop instead.
  const Driver& driver = *device->driver;
  std::unique_ptr<DirectDrawDevice> made(new DirectDrawDevice(device));
  DWORD heaps = 0, fourCCs = 0;
  if (!driver.DrvGetDirectDrawInfo || !driver.DrvEnableDirectDraw) return nullptr;
  // The first call passes no arrays and only learns how many heaps and codes there are. The second
  // fills arrays of that size, so the counts must be the same both times; a larger count could
  // mean that the driver wrote past the end.
  if (!driver.DrvGetDirectDrawInfo(device->dhpdev, &made->halInfo_, &heaps, nullptr, &fourCCs, nullptr)) return nullptr;
  made->heaps_.assign(heaps, {});
  made->fourCCs_.assign(fourCCs, 0);
  if (!driver.DrvGetDirectDrawInfo(device->dhpdev, &made->halInfo_, &heaps, made->heaps_.data(), &fourCCs,
                                   made->fourCCs_.data()))
    return nullptr;
  if (made->halInfo_.dwSize != sizeof(DD_HALINFO)) Stop("DrvGetDirectDrawInfo", "fills a structure of another size");
  if (heaps != made->heaps_.size() || fourCCs != made->fourCCs_.size())
    Stop("DrvGetDirectDrawInfo", "counts differently the second time");
  Callbacks& callbacks = *made->callbacks_;
  if (!driver.DrvEnableDirectDraw(device->dhpdev, &callbacks.device, &callbacks.surface, &callbacks.palette))
    return nullptr;
  // Results of these queries are ignored on purpose: a table that the driver doesn't know stays
  // zero, and its requests are then answered with E_NOTIMPL.
  made->Query(GUID_MiscellaneousCallbacks, &callbacks.miscellaneous, sizeof(callbacks.miscellaneous));
  made->Query(GUID_Miscellaneous2Callbacks, &callbacks.applications, sizeof(callbacks.applications));
  made->Query(GUID_ColorControlCallbacks, &callbacks.colours, sizeof(callbacks.colours));
  made->Query(GUID_NTCallbacks, &callbacks.modes, sizeof(callbacks.modes));
  made->Query(GUID_MotionCompCallbacks, &callbacks.films, sizeof(callbacks.films));
  made->Query(GUID_VideoPortCallbacks, &callbacks.ports, sizeof(callbacks.ports));
  made->Query(GUID_KernelCallbacks, &callbacks.kernel, sizeof(callbacks.kernel));
  // Asked only when the capabilities announce it; otherwise nonLocalCaps_ stays as it was.
  if (made->halInfo_.ddCaps.dwCaps2 & DDCAPS2_NONLOCALVIDMEMCAPS)
    made->Query(GUID_NonLocalVidMemCaps, &made->nonLocalCaps_, sizeof(made->nonLocalCaps_));
  // Copied, so that Callback::Of finds these tables in the same place as the others and needs no
  // test for null.
  if (made->halInfo_.lpD3DHALCallbacks) callbacks.contexts = *made->halInfo_.lpD3DHALCallbacks;
  if (made->halInfo_.lpD3DBufCallbacks) callbacks.buffers = *made->halInfo_.lpD3DBufCallbacks;
  made->Query(GUID_D3DCallbacks3, &callbacks.commands, sizeof(callbacks.commands));
  // No data are asked for: the driver is told an address.
  made->Query(GUID_D3DParseUnknownCommandCallback, reinterpret_cast<void*>(&ParseUnknownCommand), sizeof(PVOID));
  if (made->halInfo_.dwFlags & DDHALINFO_GETDRIVERINFO2) made->QueryFormats();
  // Comes once heaps_ has its final content: the addresses are written into its entries, and the
  // driver is told through Query, which relies on halInfo_.
  made->PlaceHeaps();
  return made;
}

DirectDrawDevice::DirectDrawDevice(HDEV device) : device_(device), callbacks_(new Callbacks) {
  // Has to be set before the first Query, which names the driver's device by it.
  global_.dhpdev = device->dhpdev;
}

// FALSE when the driver has nothing to say.
bool DirectDrawDevice::Query(const GUID& what, void* answer, DWORD bytes) {
  // The flag tells whether the GetDriverInfo pointer means anything, so both are needed.
  if (!(halInfo_.dwFlags & DDHALINFO_GETDRIVERINFOSET) || !halInfo_.GetDriverInfo) return false;
  DD_GETDRIVERINFODATA data = {global_.dhpdev, sizeof(data), 0, what, bytes, answer, 0, kUnanswered};
  std::lock_guard guard(device_->lock);
  if (halInfo_.GetDriverInfo(&data) != DDHAL_DRIVER_HANDLED) return false;
  // DDERR_CURRENTLYNOTAVAIL is the normal way to say no and gives false. Anything else but DD_OK
  // goes to Stop, and so does kUnanswered when the driver claims HANDLED without writing a result.
  if (data.ddRVal != DD_OK && data.ddRVal != DDERR_CURRENTLYNOTAVAIL)
    Stop("GetDriverInfo", "gives an answer that it doesn't have");
  return data.ddRVal == DD_OK;
}

// Fills formats_ with the driver's own list. It stays empty if the driver doesn't give a count.
void DirectDrawDevice::QueryFormats() {
  // These questions share one GUID. The header at the start of the buffer says which is meant, and
  // the driver writes its answer into the same buffer. The header is written anew for each
  // question, while fields set beforehand, such as the index, are kept.
  auto ask = [&](auto& data, DWORD type) {
    data.gdi2 = {0, D3DGDI2_MAGIC, type, sizeof(data)};
    return Query(GUID_GetDriverInfo2, &data, sizeof(data));
  };
  DD_DXVERSION version = {};
  version.dwDXVersion = 0x900;
  // The driver hears the version before it is asked for formats. Whether it answers doesn't
  // matter.
  ask(version, D3DGDI2_TYPE_DXVERSION);
  DD_GETFORMATCOUNTDATA count = {};
  if (!ask(count, D3DGDI2_TYPE_GETFORMATCOUNT)) return;
  for (DWORD i = 0; i < count.dwFormatCount; ++i) {
    DD_GETFORMATDATA format = {};
    format.dwFormatIndex = i;
    // With a count of 3 the indices 0, 1 and 2 are asked for, and each must succeed.
    if (!ask(format, D3DGDI2_TYPE_GETFORMAT)) Stop("GetDriverInfo", "has fewer formats than it says");
    formats_.push_back(format.format);
  }
}

// ---- Heaps in the machine's memory ----------------------------------------------------------------------------------

// Drivers say how large such a heap is to be; where it lies, they are told.
struct DirectDrawDevice::HeapMemory {
  // The end is inclusive, hence the 1: from 0 to 0xFFFFFF makes 0x1000000 bytes. The size is taken
  // before the body overwrites the entry with real addresses.
  explicit HeapMemory(VIDEOMEMORY& entry) : bytes(entry.fpEnd - entry.fpStart + 1) {
    // Reserves addresses, while pages take up memory only once they are touched. A driver may thus
    // ask for a large heap and use little of it.
    address = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (address == MAP_FAILED) Stop("DirectDraw", "has no room for the driver's heap");
    // The entry keeps its length but now holds addresses of this process. VideoHeap is made from
    // it, so this must come first.
    entry.fpStart = reinterpret_cast<uintptr_t>(address);
    entry.fpEnd = entry.fpStart + (bytes - 1);
    heap = std::make_unique<VideoHeap>(entry);
  }
  ~HeapMemory() {
    // The heap goes before the memory that it manages. Left to the members' own destruction, it
    // would go only after munmap.
    heap.reset();
    munmap(address, bytes);
  }

  const size_t bytes;
  void* address;
  std::unique_ptr<VideoHeap> heap;
};

void DirectDrawDevice::PlaceHeaps() {
  // The index is the one in the driver's list, and not that in memory_. If heap 0 is local and
  // heap 1 isn't, memory_ has one element, but the driver is told 1.
  for (DWORD i = 0; i < heaps_.size(); ++i) {
    VIDEOMEMORY& entry = heaps_[i];
    // Other heaps keep the addresses that the driver gave.
    if (!(entry.dwFlags & VIDMEM_ISNONLOCAL)) continue;
    // Must precede HeapMemory, whose size is computed without a check: a start of 0x1000 and an
    // end of 0xFFF would make 0 bytes.
    if (entry.fpEnd <= entry.fpStart) Stop("DrvGetDirectDrawInfo", "announces an empty heap");
    memory_.push_back(std::make_unique<HeapMemory>(entry));
    // The engine sees the machine's memory where the processor does.
    DD_UPDATENONLOCALHEAPDATA place = {&global_, i, entry.fpStart, entry.fpStart, 0, DD_OK};
    // A driver that doesn't answer is accepted; the heap stays where it was placed.
    Query(GUID_UpdateNonLocalHeap, &place, sizeof(place));
  }
}

// Null both when the driver lacks the function and when it declines this surface. The driver's
// call is made under the same lock as the callbacks in Ask.
std::unique_ptr<Bitmap> DirectDrawDevice::Derive(DD_SURFACE_LOCAL& surface) {
  const Driver& driver = *device_->driver;
  if (!driver.DrvDeriveSurface) return nullptr;
  std::lock_guard guard(device_->lock);
  const HBITMAP bitmap = driver.DrvDeriveSurface(&global_, &surface);
  if (!bitmap) return nullptr;
  Expect(Lent::Surface, bitmap, "DrvDeriveSurface");
  return std::make_unique<Bitmap>(&bitmap->object);
}

void DirectDrawDevice::Join(DirectDraw& application) {
  std::lock_guard guard(device_->lock);
  applications_.push_back(&application);
}
// Removes by address; one that isn't in the list changes nothing.
void DirectDrawDevice::Leave(DirectDraw& application) {
  std::lock_guard guard(device_->lock);
  std::erase(applications_, &application);
}

// For good, every application loses its DirectDraw. Otherwise those with staysThroughModes lose
// only their surfaces and their view of the video memory, and can ask for the view again with
// Restore.
void DirectDrawDevice::LoseSurfaces(bool isForGood) {
  std::lock_guard guard(device_->lock);
  // A copy, so the loop doesn't depend on applications_ staying unchanged while applications are
  // being told.
  const std::vector<DirectDraw*> all = applications_;
  // From the last that joined to the first: with three, 2, 1, 0. With none the body never runs, as
  // i is tested before it is decreased.
  for (size_t i = all.size(); i--;) {
    if (isForGood || !all[i]->staysThroughModes) {
      all[i]->Lose();
    } else {
      all[i]->LoseSurfaces();
      all[i]->LeaveMemory();
    }
  }
}

// The list is there for the destructor, which has to reach the contexts that are still joined.
void DirectDrawDevice::Join(D3dContext& context) {
  std::lock_guard guard(device_->lock);
  contexts_.push_back(&context);
}
void DirectDrawDevice::Leave(D3dContext& context) {
  std::lock_guard guard(device_->lock);
  std::erase(contexts_, &context);
}

void DirectDrawDevice::Join(OpenedDevice& opened) {
  std::lock_guard guard(device_->lock);
  opened_.push_back(&opened);
}
void DirectDrawDevice::Leave(OpenedDevice& opened) {
  std::lock_guard guard(device_->lock);
  std::erase(opened_, &opened);
}
// Each Close must take its device off opened_, as Leave does, or the loop wouldn't end. Reading
// the last element anew each time allows the list to shrink meanwhile.
void DirectDrawDevice::CloseOpened() {
  std::lock_guard guard(device_->lock);
  while (!opened_.empty()) opened_.back()->Close();
}

// Contexts may outlive the device. Those still in the list get a null device_, so they don't keep
// a pointer to what is gone.
DirectDrawDevice::~DirectDrawDevice() {
  for (D3dContext* context : contexts_) context->device_ = nullptr;
}

}  // namespace host
