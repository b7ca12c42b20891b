/*
 * Runs the board's capture unit for DirectDraw video ports: it checks what an application asks
 * for, turns that into a plan of buffers and programs the unit with it. Callbacks that touch the
 * port take the device lock, find the port through PortOf and hand the work to CVideoPortObject.
 * An update builds its plan aside, stops what runs, and then writes lines, buffer slots and, last,
 * the control register. Flips exchange surfaces within the running plan and count as pending until
 * the parity of the field changes. Surfaces that flip by themselves are also entered in the frame
 * table that the device shares.
 */
#include "driver/ddvideo/video_port.h"

#include <iterator>

#include "driver/chip/registers.h"
#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/ddvideo/dd_capabilities.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/mirror/mirror_window.h"
#include "driver/ddvideo/overlay/frame_table.h"
#include "driver/surface/transfer.h"

namespace {

// The one kind of connection on offer. DdGetVideoPortConnectInfo hands it out, and CanConnect
// measures each request against it, so a change here changes both.
constexpr DDVIDEOPORTCONNECT kConnection = {
    sizeof(DDVIDEOPORTCONNECT), 8, {},
    DDVPCONNECT_DOUBLECLOCK | DDVPCONNECT_INVERTPOLARITY | DDVPCONNECT_HALFLINE | DDVPCONNECT_INTERLACED, 0};

}  // namespace

// ---- The capture unit -----------------------------------------------------------------------------------------------

CVideoPortObject::CVideoPortObject(CPdev* pdev, const DDVIDEOPORTDESC& description)
    : pdev_(pdev),
      field_{static_cast<LONG>(description.dwFieldWidth), static_cast<LONG>(description.dwFieldHeight)},
      vbiWidth_(description.dwVBIWidth),
      hasDoubleClock_(description.VideoPortType.dwFlags & DDVPCONNECT_DOUBLECLOCK) {
  pdev->shared->videoPort[1] = (description.VideoPortType.dwFlags & DDVPCONNECT_INVERTPOLARITY) != 0;
}

BOOL CVideoPortObject::VideoPortFieldIsOdd() const {
  return (RegRead(pdev_->adapter, kCaptureStatus) & kCaptureOddField) != 0;
}

// Brings one slot of the unit in line with plan_.video. An empty slot gets zeros, so no address of
// an earlier plan stays behind. The two lowest bits of the placement aren't part of the address
// and are masked off before the flag for odd lines is added.
void CVideoPortObject::VideoPortWriteVideoSlot(uint32_t index) const {
  const Buffer& buffer = plan_.video[index];
  const SurfaceLayout* layout = buffer.surface ? &buffer.surface->layouts[kUsageVideo] : nullptr;
  RegWrite(pdev_->adapter, CaptureAddress(index),
           layout ? (layout->placement & ~3u) | (buffer.hasOddLines ? kCaptureOddLines : 0) : 0);
  RegWrite(pdev_->adapter, CaptureSurface(index), layout ? layout->widthFormat : 0);
}

void CVideoPortObject::WriteVbiBuffer(uint32_t index) const {
  const CSurface* surface = plan_.vbi[index].surface;
  RegWrite(pdev_->adapter, CaptureVbiAddress(index), surface ? surface->layouts[kUsageVideo].placement & ~3u : 0);
}

// Derives both registers from plan_ alone, so the plan must be complete before this is called with
// TRUE. Forget relies on that when it switches the unit off and on again without a new plan.
void CVideoPortObject::VideoPortWriteControl(BOOL on) const {
  constexpr LONG kWide = 640;
  uint32_t enabled = 0, control = 0;
  if (on) {
    control = kCaptureOn | kCaptureStarted;
    if (hasDoubleClock_) control |= kCaptureDoubleClock;
    if (plan_.isInterleaved) control |= kCaptureInterleaves;
    if (plan_.isHalved) control |= kCaptureScales;
    // A field of 640 columns or more is narrow only when halved: 720 columns become 360 and set
    // the bit, 720 unhalved don't.
    if (plan_.isHalved || field_.cx < kWide) control |= kCaptureNarrow;
    for (uint32_t i = 0; i < kCaptureBuffers; ++i) {
      if (plan_.video[i].surface) enabled |= CaptureBufferOn(i);
      if (plan_.video[i].hasOddLines) control |= CaptureFieldBit(i);
    }
    for (uint32_t i = 0; i < kCaptureVbiBuffers; ++i)
      if (plan_.vbi[i].surface) enabled |= CaptureVbiBufferOn(i);
  }
  CAdapter* adapter = pdev_->adapter;
  // The order is reversed between on and off: the buffers are enabled before the unit starts, and
  // disabled only after it was told to stop. So it doesn't run with a stale set of buffers.
  if (on) RegWrite(adapter, kCaptureEnabled, enabled);
  RegWrite(adapter, kCaptureControl, control);
  if (!on) RegWrite(adapter, kCaptureEnabled, 0);
  RegRead(adapter, kCaptureStatus);  // behind it the unit has heard of the change
}

// ---- What an application asks for -----------------------------------------------------------------------------------

// All surfaces are looked at before any is used.
BOOL CVideoPortObject::TakeSurfaces(const DD_UPDATEVPORTDATA& data, Plan* plan) const {
  // Gives nullptr for an empty entry as well as for a surface that the unit can't write: one of
  // another device, without memory, not packed YUV, not displayable or not made for a video port.
  // CanTake asks the same of the target of a flip.
  const auto find = [this](DD_SURFACE_INT** list, uint32_t i) -> CSurface* {
    CSurface* surface = list[i] ? DdSurfaceOf(list[i]->lpLcl) : nullptr;
    const bool isUsable = surface && surface->pdev == pdev_ && surface->block && IsPackedYuv(*surface->format) &&
                          GpuResourceIsDisplayable(surface) && surface->surfaceFlags & kSurfaceOfVideoPort;
    return isUsable ? surface : nullptr;
  };
  // Without autoflip only the first surface of the list counts, whatever dwNumAutoflip says. No
  // list means no video surfaces, which is fine as long as there are some for VBI.
  const uint32_t count = !data.lplpDDSurface ? 0 : plan->flips ? data.dwNumAutoflip : 1;
  // Keeps the buffers to four at most: two interleaved surfaces with two buffers each, or four
  // surfaces with one each. Surfaces that hold a single field have to come in twos or fours to
  // take turns.
  const bool isCountRight = !plan->flips || !count || (plan->isInterleaved ? count <= 2 : count == 2 || count == 4);
  const uint32_t vbiCount = !data.lplpDDVBISurface ? 0 : data.dwNumVBIAutoflip ? data.dwNumVBIAutoflip : 1;
  if (!isCountRight || vbiCount > kCaptureVbiBuffers || !(count + vbiCount)) return FALSE;
  const uint32_t perSurface = plan->isInterleaved ? 2 : 1;
  for (uint32_t i = 0; i < count; ++i) {
    CSurface* surface = find(data.lplpDDSurface, i);
    if (!surface || surface->width < plan->columns) return FALSE;
    // An interleaved surface holds two fields, so one of 480 lines has room for 240 of each. Too
    // few lines shorten the capture to what the smallest surface holds, whereas too few columns
    // refuse the request.
    const uint32_t lines = surface->height / perSurface;
    if (lines < plan->lines) plan->lines = lines;
    for (uint32_t field = 0; field < perSurface; ++field)
      plan->video[plan->videoCount++] = {surface, static_cast<BOOL>(field)};
  }
  // Here a surface that is too low is refused, too: the number of VBI lines is never cut to fit.
  for (uint32_t i = 0; i < vbiCount; ++i) {
    CSurface* surface = find(data.lplpDDVBISurface, i);
    if (!surface || surface->width < vbiWidth_ || surface->height < plan->vbiLines) return FALSE;
    plan->vbi[plan->vbiCount++].surface = surface;
  }
  // No lines are left if, say, an interleaved surface is just one line high: 1 / 2 is 0.
  return plan->lines != 0;
}

// Fills in size, flags and VBI lines first, since TakeSurfaces measures the surfaces against them
// and may still lower the number of lines. Works on the caller's plan only, and plan_ stays
// untouched if something is refused.
BOOL CVideoPortObject::MakePlan(const DD_UPDATEVPORTDATA& data, Plan* plan) const {
  constexpr uint32_t kMostFirstLines = 62;  // that the unit can skip
  if (!data.lpVideoInfo) return FALSE;
  const DDVIDEOPORTINFO& info = *data.lpVideoInfo;
  const auto width = static_cast<uint32_t>(field_.cx), height = static_cast<uint32_t>(field_.cy);
  *plan = {};
  plan->columns = width;
  plan->lines = height;
  plan->isInterleaved = (info.dwVPFlags & DDVP_INTERLEAVE) != 0;
  plan->flips = (info.dwVPFlags & DDVP_AUTOFLIP) != 0;
  if (info.dwVPFlags & DDVP_PRESCALE) {
    // The unit can leave the width as it is or halve it, and can't scale the height. Of a field
    // 720 columns wide, 720 and 360 are accepted and 400 is refused.
    plan->isHalved = info.dwPrescaleWidth == width / 2;
    if (info.dwPrescaleHeight != height || !(plan->isHalved || info.dwPrescaleWidth == width)) return FALSE;
    if (plan->isHalved) plan->columns /= 2;
  }
  plan->vbiLines = info.dwVBIHeight;
  if (info.dwVPFlags & DDVP_CROP) {
    // Only the top of the rectangle goes into the plan, as the number of lines to skip. The bottom
    // merely has to lie below it; how many lines are captured depends on the field and the
    // surfaces.
    if (info.rCrop.top < 0 || info.rCrop.top >= info.rCrop.bottom) return FALSE;
    plan->firstLine = static_cast<uint32_t>(info.rCrop.top);
  }
  return plan->firstLine <= kMostFirstLines && plan->vbiLines <= kMostFirstLines && TakeSurfaces(data, plan);
}

BOOL CVideoPortObject::VideoPortUpdate(const DD_UPDATEVPORTDATA& data) {
  constexpr uint32_t kSecondCount = 23;  // from this line on the unit counts the first half line, too
  DevLockExpect(pdev_->adapter);
  Plan plan;
  // Must come before Stop: a request that is refused leaves the running capture as it was.
  if (!MakePlan(data, &plan)) return FALSE;
  // What runs already goes on amid its field, and would still write to the surfaces before.
  const BOOL wasRunning = isRunning_;
  // Also empties plan_, flips_ and isRunning_. That is why wasRunning is read before it and the
  // new plan is stored after it.
  Stop();
  plan_ = plan;
  // Only a fresh start clears the surfaces; an update in the middle of a capture keeps the
  // pictures they hold. The entry for odd lines names the same surface as the one before it, so it
  // is skipped.
  for (uint32_t i = 0; i < plan.videoCount && !wasRunning; ++i)
    if (!plan.video[i].hasOddLines) SurfaceClearBlack(plan.video[i].surface);
  // Drawing that is still under way, the clearing above included, has to be done before the unit
  // writes to the same memory.
  for (const Buffer& buffer : plan.video)
    if (buffer.surface) GpuResourceWaitIdle(buffer.surface);

  CAdapter* adapter = pdev_->adapter;
  // The VBI lines can't be more than the lines skipped at the top. With 22 skipped and 30 wanted,
  // vbi is 22 and the range is written as 1 to 23; with nothing skipped it is 1 to 1.
  const uint32_t first = plan.firstLine, vbi = plan.vbiLines < first ? plan.vbiLines : first;
  // The first line is written twice, and only the first value gets the correction: 22 stays 22,
  // but 23 is written as 24 there and as 23 in the other place.
  RegWrite(adapter, kCaptureLines,
           (first + (first >= kSecondCount)) << kCaptureFirstLineShift | 1 << kCaptureVbiStartShift |
               first << kCaptureFirstLineAgainShift | (vbi + 1) << kCaptureVbiEndShift);
  RegWrite(adapter, kCaptureHeight, plan.lines);
  FrameTable* table = &pdev_->shared->frameTable;
  // Stop did this only if the port was running, so a first start needs it here.
  FrameTableReset(table);
  // Goes through all slots, not just videoCount of them, so that the ones the plan doesn't use are
  // zeroed. Only surfaces that flip by themselves get an entry in the frame table.
  for (uint32_t i = 0; i < kCaptureBuffers; ++i) {
    VideoPortWriteVideoSlot(i);
    if (plan.flips && plan.video[i].surface) SurfaceSlotSet(table, i, plan.video[i].surface, i);
  }
  for (uint32_t i = 0; i < kCaptureVbiBuffers; ++i) WriteVbiBuffer(i);
  // Last, because it starts the unit, which from then on uses the lines, height and addresses
  // written above.
  VideoPortWriteControl(TRUE);
  isRunning_ = TRUE;
  return TRUE;
}

// Does nothing when the port isn't running, so the destructor and VideoPortStop can call it at any
// time. Dropping the plan also drops its pointers to surfaces, and a later Forget has nothing to
// find.
void CVideoPortObject::Stop() {
  if (!isRunning_) return;
  DevLockExpect(pdev_->adapter);
  VideoPortWriteControl(FALSE);
  FrameTableReset(&pdev_->shared->frameTable);
  plan_ = {};
  flips_[0] = flips_[1] = {};
  isRunning_ = FALSE;
}

// ---- Flips ----------------------------------------------------------------------------------------------------------

BOOL CVideoPortObject::IsForVbi(const CSurface* surface) const {
  constexpr uint32_t kMostLines = 50;
  return plan_.vbiCount && !(surface->surfaceFlags & kSurfaceOverlay) && surface->height < kMostLines;
}

// Measures against the running plan, so it means something only while the port runs: after Stop
// the plan is empty and every size would fit. With 240 lines a field, an interleaved target needs
// 480.
BOOL CVideoPortObject::CanTake(const CSurface* surface) const {
  if (surface->pdev != pdev_ || !surface->block || !IsPackedYuv(*surface->format) ||
      !GpuResourceIsDisplayable(surface) || !(surface->surfaceFlags & kSurfaceOfVideoPort))
    return FALSE;
  if (IsForVbi(surface)) return surface->width >= vbiWidth_ && surface->height >= plan_.vbiLines;
  return surface->width >= plan_.columns && surface->height >= plan_.lines * (plan_.isInterleaved ? 2 : 1);
}

// The unit looks for its buffer when a field begins.
BOOL CVideoPortObject::VideoPortFlipPending(const CSurface* surface) {
  // A pending flip ends when the field's parity differs from the one noted at the flip, as a new
  // field has then begun. Nothing else clears the flag while the port runs, so it is only up to
  // date after this call.
  Flip& flip = flips_[IsForVbi(surface)];
  if (flip.isPending && VideoPortFieldIsOdd() != flip.wasFieldOdd) flip.isPending = FALSE;
  return flip.isPending;
}

// Expects a surface that CanTake accepted and no pending flip of its kind, since the note about
// the earlier flip is overwritten. The old surface is noted before its slots are rewritten, so
// that Forget knows the rest of the field may still go there.
void CVideoPortObject::VideoPortFlipTo(CSurface* surface) {
  DevLockExpect(pdev_->adapter);
  const BOOL isFieldOdd = VideoPortFieldIsOdd();
  if (IsForVbi(surface)) {
    flips_[1] = {plan_.vbi[0].surface, TRUE, isFieldOdd};
    // All VBI buffers get the same surface, however many the update had named.
    for (uint32_t i = 0; i < plan_.vbiCount; ++i) {
      plan_.vbi[i].surface = surface;
      WriteVbiBuffer(i);
    }
    return;
  }
  if (!plan_.videoCount) return;
  // Of surfaces that take turns by themselves one is exchanged.
  uint32_t first = 0, end = plan_.videoCount;
  if (plan_.flips) {
    const uint32_t perSurface = plan_.isInterleaved ? 2 : 1;
    // With two interleaved surfaces there are four buffers: an odd field exchanges 2 and 3, an
    // even one 0 and 1. With a single interleaved surface 2 % 2 is 0, so its own two buffers are
    // exchanged either way and the index stays within the plan.
    first = isFieldOdd ? perSurface % plan_.videoCount : 0;
    end = first + perSurface;
  }
  flips_[0] = {plan_.video[first].surface, TRUE, isFieldOdd};
  for (uint32_t i = first; i < end; ++i) {
    // Only the surface changes. hasOddLines belongs to the slot and stays, so an interleaved
    // target gets both of its fields.
    plan_.video[i].surface = surface;
    VideoPortWriteVideoSlot(i);
    if (plan_.flips) SurfaceSlotSet(&pdev_->shared->frameTable, i, surface, i);
  }
}

// A surface that is still in the plan ends the whole capture. One that was only left by a flip
// costs a restart, with plan and slots as they are.
void CVideoPortObject::Forget(const CSurface* surface) {
  if (!isRunning_) return;
  for (const Buffer& buffer : plan_.video)
    if (buffer.surface == surface) return Stop();
  for (const Buffer& buffer : plan_.vbi)
    if (buffer.surface == surface) return Stop();
  if (surface != flips_[0].left && surface != flips_[1].left) return;
  // The rest of this field is lost.
  flips_[0].left = flips_[1].left = nullptr;
  VideoPortWriteControl(FALSE);
  VideoPortWriteControl(TRUE);
}

void VideoPortForget(CPdev* pdev, const CSurface* surface) {
  if (CVideoPortObject* port = pdev->aggregate->videoPort) port->Forget(surface);
}
void VideoPortStop(CPdev* pdev) {
  if (CVideoPortObject* port = pdev->aggregate->videoPort) port->Stop();
}

// ---- Callbacks ------------------------------------------------------------------------------------------------------

namespace {

// Requests name the port, but only one that is there counts.
CVideoPortObject* PortOf(const CPdev* pdev, const DD_VIDEOPORT_LOCAL* local) {
  CVideoPortObject* port = pdev->aggregate->videoPort;
  // The reserved word is only compared and never turned back into a pointer, so the name of a port
  // that is gone gives nullptr.
  return port && local && local->dwReserved1 == reinterpret_cast<uintptr_t>(port) ? port : nullptr;
}

// The flags are the most a request may have: double clock alone is accepted, as is none at all,
// but a flag outside kConnection is refused.
BOOL CanConnect(const CPdev* pdev, const DDVIDEOPORTDESC& description) {
  const DDVIDEOPORTCONNECT& wish = description.VideoPortType;
  return IsOn(pdev, Setting::VPEEnable) && wish.guidTypeID == kConnection.guidTypeID &&
         wish.dwPortWidth == kConnection.dwPortWidth && !(wish.dwFlags & ~kConnection.dwFlags);
}

// FALSE: a device of the board has it.
BOOL IsUnitFree(CPdev* pdev) {
  // The other heads count because they share the unit. The device itself is asked separately
  // below, so the answer doesn't depend on its being found by head.
  for (uint32_t head = 0; head < kBoardHeads; ++head) {
    const CPdev* other = FindPdevByHead(pdev->adapter, head);
    if (other && other->aggregate && other->aggregate->videoPort) return FALSE;
  }
  return !pdev->aggregate->videoPort;
}

// Into the list if there is one.
void ListFormats(DDPIXELFORMAT* list, DWORD* count, std::initializer_list<DWORD> codes) {
  for (DWORD code : codes) {
    if (list) {
      list[*count] = {};
      list[*count].dwSize = sizeof(DDPIXELFORMAT);
      list[*count].dwFlags = DDPF_FOURCC;
      list[*count].dwFourCC = code;
      list[*count].dwYUVBitCount = 16;
      list[*count].dwYBitMask = list[*count].dwUBitMask = list[*count].dwVBitMask = 0xFFFFFFFF;
    }
    ++*count;
  }
}

}  // namespace

DWORD DDICALL DdCanCreateVideoPort(DD_CANCREATEVPORTDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  data->ddRVal = CanConnect(pdev, *data->lpDDVideoPortDesc) ? DD_OK : DDERR_CURRENTLYNOTAVAIL;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdCreateVideoPort(DD_CREATEVPORTDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  const DDVIDEOPORTDESC& description = *data->lpDDVideoPortDesc;
  data->ddRVal = DDERR_CURRENTLYNOTAVAIL;
  data->lpVideoPort->dwReserved1 = 0;
  // Zero wraps around to the largest DWORD and fails the comparison, so one test covers both ends:
  // sides from 1 to kLargestSide pass.
  const bool isPossible = description.dwFieldWidth - 1 < kLargestSide && description.dwFieldHeight - 1 < kLargestSide;
  if (!isPossible || !CanConnect(pdev, description) || !IsUnitFree(pdev)) return DDHAL_DRIVER_HANDLED;
  auto* port = new CVideoPortObject(pdev, description);
  if (!port) return DDHAL_DRIVER_HANDLED;
  pdev->aggregate->videoPort = port;
  data->lpVideoPort->dwReserved1 = reinterpret_cast<uintptr_t>(port);
  const COverlayParams* shown = OverlayOnShow(pdev);
  // An overlay may show a surface made for a video port before the port itself exists. Its mirror
  // has to go now, and only this step needs the hardware and the FPU.
  if (shown && shown->surface->surfaceFlags & kSurfaceOfVideoPort) {
    const CHwAccessGuard access(pdev->adapter);
    const CFpuGuard fpu(&pdev->aggregate->fpuArea);
    VideoMirrorDetach(pdev);  // see MirrorOverlayUpdate
  }
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdDestroyVideoPort(DD_DESTROYVPORTDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  if (CVideoPortObject* port = PortOf(pdev, data->lpVideoPort)) {
    // Needed for the delete: the destructor calls Stop, which writes registers if the port still
    // runs.
    CHwAccessGuard access(pdev->adapter);
    pdev->aggregate->videoPort = nullptr;
    delete port;
    data->lpVideoPort->dwReserved1 = 0;
  }
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdUpdateVideoPort(DD_UPDATEVPORTDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  data->ddRVal = E_NOTIMPL;
  CVideoPortObject* port = PortOf(pdev, data->lpVideoPort);
  if (!port || !pdev->enabled) return DDHAL_DRIVER_HANDLED;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  // Start and update take the same path, and VideoPortUpdate finds out by itself whether the port
  // runs already. Whatever isn't done keeps the E_NOTIMPL from above.
  if (data->dwFlags == DDRAWI_VPORTSTOP) {
    port->Stop();
    data->ddRVal = DD_OK;
  } else if ((data->dwFlags == DDRAWI_VPORTSTART || data->dwFlags == DDRAWI_VPORTUPDATE) &&
             port->VideoPortUpdate(*data)) {
    data->ddRVal = DD_OK;
  }
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdFlipVideoPort(DD_FLIPVPORTDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  data->ddRVal = E_NOTIMPL;
  CVideoPortObject* port = PortOf(pdev, data->lpVideoPort);
  CSurface* surface = DdSurfaceOf(data->lpSurfTarg);
  // The check for a running port has to stand before CanTake, which would otherwise measure
  // against an empty plan.
  if (!port || !port->VideoPortIsRunning() || !surface || !port->CanTake(surface)) return DDHAL_DRIVER_HANDLED;
  CHwAccessGuard access(pdev->adapter);
  // One flip of each kind can wait at a time. A second one within the same field changes nothing
  // and is answered with DDERR_WASSTILLDRAWING, so the caller can try again.
  const BOOL isPending = port->VideoPortFlipPending(surface);
  if (!isPending) port->VideoPortFlipTo(surface);
  data->ddRVal = isPending ? DDERR_WASSTILLDRAWING : DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdGetVideoPortField(DD_GETVPORTFIELDDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  const CVideoPortObject* port = PortOf(pdev, data->lpVideoPort);
  const BOOL isRunning = port && port->VideoPortIsRunning();
  // bField is left alone unless the port runs, as there is no field to speak of.
  if (isRunning) data->bField = port->VideoPortFieldIsOdd();
  data->ddRVal = isRunning ? DD_OK : DDERR_VIDEONOTACTIVE;
  return DDHAL_DRIVER_HANDLED;
}

// ---- What the port is like ------------------------------------------------------------------------------------------

DWORD DDICALL DdGetVideoPortConnectInfo(DD_GETVPORTCONNECTDATA* data) {
  // The number is given even without lpConnect, so a caller can ask for it before it provides the
  // room.
  data->dwNumEntries = 1;
  if (data->lpConnect) *data->lpConnect = kConnection;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdGetVideoPortBandwidth(DD_GETVPORTBANDWIDTHDATA* data) {
  constexpr DWORD kAnyStretch = 1000;
  DDVIDEOPORTBANDWIDTH& answer = *data->lpBandwidth;
  // Two questions share this call: with DDVPB_TYPE the answer is the kind of limit, without it the
  // limits themselves, which are the same for all four uses. Each leaves the other's members
  // untouched.
  if (data->dwFlags & DDVPB_TYPE) {
    answer.dwSize = sizeof(answer);
    answer.dwCaps = DDVPBCAPS_DESTINATION;
  } else {
    answer.dwOverlay = answer.dwColorkey = answer.dwYInterpolate = answer.dwYInterpAndColorkey = kAnyStretch;
  }
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdGetVideoPortInputFormats(DD_GETVPORTINPUTFORMATDATA* data) {
  data->dwNumFormats = 0;
  if (data->dwFlags & DDVPFORMAT_VIDEO) ListFormats(data->lpddpfFormat, &data->dwNumFormats, {FourCC("UYVY")});
  if (data->dwFlags & DDVPFORMAT_VBI) ListFormats(data->lpddpfFormat, &data->dwNumFormats, {FourCC("YUY2")});
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdGetVideoPortOutputFormats(DD_GETVPORTOUTPUTFORMATDATA* data) {
  data->dwNumFormats = 0;
  // Asked for both kinds, this lists three entries: YUY2 and UYVY for video, then YUY2 once more
  // for VBI.
  if (data->dwFlags & DDVPFORMAT_VIDEO)
    ListFormats(data->lpddpfOutputFormats, &data->dwNumFormats, {FourCC("YUY2"), FourCC("UYVY")});
  if (data->dwFlags & DDVPFORMAT_VBI) ListFormats(data->lpddpfOutputFormats, &data->dwNumFormats, {FourCC("YUY2")});
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdGetVideoSignalStatus(DD_GETVPORTSIGNALDATA* data) {
  // A fixed answer; the unit isn't asked.
  data->dwStatus = DDVPSQ_SIGNALOK;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

// Nobody has to wait: flips say themselves whether they are too early.
DWORD DDICALL DdGetVideoPortFlipStatus(DD_GETVPORTFLIPSTATUSDATA* data) {
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}
DWORD DDICALL DdWaitForVideoPortSync(DD_WAITFORVPORTSYNCDATA* data) {
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdSyncSurfaceData(DD_SYNCSURFACEDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  CSurface* surface = DdSurfaceOf(data->lpDDSurface);
  if (!pdev->enabled || !surface || !surface->block) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  data->dwSurfaceOffset = surface->placementWord & ~3u;
  // The surface is locked just to learn its address and unlocked at once.
  data->fpLockPtr = reinterpret_cast<ULONG>(SurfaceLock(surface, kLockReadWrite, nullptr));
  SurfaceUnlock(surface);
  data->lPitch = static_cast<LONG>(SurfaceGetPitch(surface));
  data->dwOverlayOffset = surface->surfaceFlags & kSurfaceOverlay ? data->dwSurfaceOffset : 0;
  data->dwDriverReserved1 = data->dwDriverReserved2 = data->dwDriverReserved3 = data->dwDriverReserved4 = 0;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdSyncVideoPortData(DD_SYNCVIDEOPORTDATA* data) {
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}
