/*
 * Switches a display device on and off as the graphics engine asks, and starts its hardware the
 * first time. DrvAssertMode moves bitmaps out before a disable and hands over to AssertModeWorker,
 * which takes the locks and picks Enable, Disable or a reset still owed. Disable stops drawing,
 * clears the head's video memory and then asks the miniport for a reset. Enable shows a mode first
 * and then sets up ring, state and memory. Enable and PdevEnableHardware both end in BringBack.
 * The fields enabled and resetOwed carry the outcome from one call to the next.
 */
#include "driver/device/mode_switch.h"

#include <iterator>

#include "driver/core/chip_revision.h"
#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/core/features.h"
#include "driver/core/profiles.h"
#include "driver/core/requests.h"
#include "driver/core/shared_blocks.h"
#include "driver/d3d/client/client.h"
#include "driver/d3dbackend/fast_clears.h"
#include "driver/ddvideo/commands/component_surfaces.h"
#include "driver/ddvideo/dd_users.h"
#include "driver/ddvideo/decoder/motion_comp.h"
#include "driver/ddvideo/mirror/mirror_device.h"
#include "driver/ddvideo/scaler/back_end_scaler.h"
#include "driver/ddvideo/vertical_blank.h"
#include "driver/ddvideo/video_port.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/flip_controller.h"
#include "driver/display/head_luts.h"
#include "driver/display/mode_list.h"
#include "driver/display/mode_set.h"
#include "driver/display/palette.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/engine_channels.h"
#include "driver/draw2d/pointer/pointer.h"
#include "driver/draw2d/primary_surfaces.h"
#include "driver/draw2d/surface_save.h"
#include "driver/draw2d/text/glyph_cache.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/ring/fences.h"
#include "driver/ring/programs.h"
#include "driver/shaders/program_library.h"
#include "driver/state/engine_state.h"

namespace {

void HeadOff(CPdev* pdev) { DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, FALSE, kConfigModeSet); }

BOOL ResetDevice(CPdev* pdev) { return MiniportRequest(pdev->miniport, IOCTL_VIDEO_RESET_DEVICE, nullptr, nullptr); }

// Whether the miniport grants these requests doesn't hold up an enable or a disable: no result is
// passed on.
void SetInterrupts(CPdev* pdev, BOOL enable) {
  PdevSetVsyncInterrupt(pdev, enable);
  PdevSetEventSource(pdev, enable);
}

// Drawing has to end before its memory goes, and the head has to leave that memory before anybody else gets it: both
// locks are held until the reset.
BOOL Disable(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  // Has to come before the evictions below, which take away the video memory where surfaces still
  // have their contents.
  SurfaceSaveAll(pdev->surfaceSave);
  ClientReleaseHeadResources(pdev);
  VideoMirrorEnable(pdev, FALSE);  // behind the programs: each leaves the output to the next film
  Switch2dState(pdev->adapter->engine2dState, pdev);
  // The engine finishes its queued work before the steps below take channels, buffers and surfaces
  // that it may still be using.
  EngineDrainWait(adapter);
  FlipControllerReset(HeadFlips(pdev), nullptr, kFlipDesktop);
  FlipControllerReset(SharedFlips(pdev), nullptr, kFlipDesktop);
  SetInterrupts(pdev, FALSE);
  DdEnableVblankCounter(pdev, FALSE);
  // From here to the engine buffers the order is the reverse of BringBack's: program store,
  // pointer, channels, members, buffers. A step added to one of the two functions needs its
  // counterpart at the mirrored place in the other.
  CmdProgramStoreModeChange(pdev->programs.store, FALSE);
  PointerEnable(pdev, FALSE);

  EngineChannelsModeChange(pdev, FALSE);
  PdevNotifyMembersModeChange(pdev, FALSE);
  EngineBuffersModeChange(pdev, FALSE);
  HeadLutSetReset(pdev);
  ScalersLeave(pdev);
  PrimarySurfacesSetResident(pdev, FALSE);
  RenderTargetsFinish(adapter);
  VideoPortStop(pdev);
  DxvaReleaseSurfaces(pdev);
  ComponentSurfacesUnpinAll(pdev);
  VidMemEvictAllForHead(pdev->vidMem->layout, pdev->headIndex);
  DescriptorSlotsDisable(pdev->vidMem->slots);

  MiniportSetPdevEnabled(pdev, 0);
  HeadOff(pdev);
  NotifyMiniportEnable(pdev, 0);
  const BOOL isReset = ResetDevice(pdev);

  Invalidate2dStateAll(pdev->adapter->engine2dState);
  // The device counts as disabled even if the reset failed, so the teardown above isn't run a
  // second time. The failure is kept in resetOwed, and the next call to disable tries just the
  // reset.
  PdevSetEnabled(pdev, FALSE);
  pdev->resetOwed = !isReset;
  return isReset;
}

// The head went on showing its picture when the device was disabled.
BOOL SendOwedReset(CPdev* pdev) {
  // By now it may be another device's.
  if (FindPdevByHead(pdev->adapter, pdev->headIndex) || ResetDevice(pdev)) pdev->resetOwed = FALSE;
  // TRUE also when the head has another device by now: a reset would hit that device, so the debt
  // is dropped without one.
  return !pdev->resetOwed;
}

// Looks the mode up again by size, depth and refresh rate, since its index is what the miniport
// goes by. If no mode fits, the old modeIndex stays.
BOOL PickMode(CPdev* pdev) {
  DEVMODEW request = {};
  request.dmPelsWidth = pdev->width;
  request.dmPelsHeight = pdev->height;
  request.dmBitsPerPel = pdev->bitsPerPixel;
  request.dmDisplayFrequency = pdev->refresh;
  VIDEO_MODE_INFORMATION mode;
  if (!ModePick(pdev->miniport, request, &mode)) return FALSE;
  pdev->modeIndex = mode.ModeIndex;
  return TRUE;
}

// Stops at the first step that fails and undoes nothing, so Enable has to release the primary
// surfaces itself.
BOOL Show(CPdev* pdev) { return PickMode(pdev) && PrimarySurfacesSetResident(pdev, TRUE) && DisplayModeSet(pdev); }

// Another kind of desktop has been chosen since, which has no mode of this size. It goes on waiting for its own.
BOOL ShowAsBefore(CPdev* pdev) {
  if (!pdev->shownDesktop.type) return FALSE;
  const DesktopChoice chosen = DisplayChooseDesktop(pdev, pdev->shownDesktop);
  const BOOL isShown = Show(pdev);
  // The newer choice is put back whether or not the earlier desktop could be shown.
  DisplayChooseDesktop(pdev, chosen);
  return isShown;
}

void ReadSettingsAgain(CPdev* pdev) {
  FeatureSetRefresh(pdev->adapter->settings, pdev, kSwitchAtRefresh);
  FeatureSetRefresh(pdev->features, pdev, kSwitchAtRefresh);
  AppProfileBuildDefault(pdev->adapter->profileAccessor);
}

// What lives in video memory or registers, at the first start as after each return. The head shows its mode already,
// and the engine has its ring and its state.
void BringBack(CPdev* pdev) {
  EngineBuffersModeChange(pdev, TRUE);
  PdevNotifyMembersModeChange(pdev, TRUE);
  EngineChannelsModeChange(pdev, TRUE);
  PointerEnable(pdev, TRUE);
  CmdProgramStoreModeChange(pdev->programs.store, TRUE);
  D3dDevicesReenable(pdev);
  // Interrupts and the notices to the miniport wait until buffers, channels, pointer and programs
  // are back.
  SetInterrupts(pdev, TRUE);
  NotifyMiniportEnable(pdev, 1);
  MiniportSetPdevEnabled(pdev, 1);
  VideoMirrorEnable(pdev, TRUE);
}

BOOL Enable(CPdev* pdev) {
  MiniportRequest(pdev->miniport, kRequestReenableNotice, nullptr, nullptr);
  if (pdev->modeFlags & kModeSubstituted) {
    // The block carries half the device's size: a device of 2048 by 1536 sends 1024 by 768. Its
    // last field goes as 0, and the reply isn't used.
    ModeOverrideBlock half = {static_cast<uint32_t>(pdev->width / 2), static_cast<uint32_t>(pdev->height / 2),
                              pdev->bitsPerPixel, 0};
    MiniportModeOverride(pdev->miniport, &half);
  }
  ReadSettingsAgain(pdev);
  VideoMirrorEnable(pdev, FALSE);  // its output may be this device's
  PdevSetEnabled(pdev, TRUE);
  // The chosen desktop is tried first, then the one shown before. If neither works, the surfaces
  // and the enabled mark are taken back, and a later enable starts afresh.
  if (!Show(pdev) && !ShowAsBefore(pdev)) {
    PrimarySurfacesSetResident(pdev, FALSE);
    PdevSetEnabled(pdev, FALSE);
    return FALSE;
  }

  DrawContextTurn(pdev);
  HeadLutSetSetup(pdev);
  Invalidate2dStateAll(pdev->adapter->engine2dState);
  DescriptorSlotsEnable(pdev->vidMem->slots);
  VidMemRelayout(pdev->vidMem->layout);
  DmaProgramRing(pdev->commandRing);
  ProgramLibraryReload(pdev);
  EngineStateReset(pdev->engineState);
  if (!IsLatestChip(pdev->chipWord) && pdev->headIndex == 0) VidMemSetNonLocalHeap(pdev->vidMem->layout, 0, nullptr);

  BringBack(pdev);
  if (pdev->palette->defaults) DrvSetPalette(HandleOf(pdev), nullptr, 0, 0, 256);  // as it was set last
  pdev->shared->attachWord = pdev->adapter->attachWord;
  return TRUE;
}

void SetFlipMode(CPdev* pdev, BOOL on) {
  pdev->displayHead->isFlipping = on;
  VidMemRelayout(pdev->vidMem->layout);
  ScalerObject* scaler = pdev->shared->activeScaler;
  // There may be no active scaler, and a head beyond the end of its array is passed over.
  if (scaler && pdev->headIndex < std::size(scaler->isFlipping)) scaler->isFlipping[pdev->headIndex] = on;
}

}  // namespace

// The lock is held over both the eviction and the switch, so that no bitmap returns to video
// memory in between. The counter goes up with every enable call, even one that finds the device
// enabled already.
BOOL DDICALL DrvAssertMode(DHPDEV dhpdev, BOOL bEnable) {
  CPdev* pdev = PdevOf(dhpdev);
  const CDevLockBetweenFlips lock(pdev->adapter);
  if (bEnable) ++SurfaceEnableCount;
  // Others overwrite the board's memory. The graphics engine keeps a device that can't leave it now.
  else if (pdev->enabled && !pdev->draw2d->bitmaps.EvictAll()) return FALSE;
  return AssertModeWorker(pdev, bEnable);
}

BOOL AssertModeWorker(CPdev* pdev, BOOL enable) {
  CDevLockGuard lock(pdev);
  CHwAccessGuard access(pdev->adapter);
  // Has to precede the comparison below: the device is already marked disabled, so that comparison
  // would answer TRUE and the reset would not be sent.
  if (!enable && pdev->resetOwed) return SendOwedReset(pdev);
  // Both sides are reduced to true or false, as a BOOL may hold any nonzero value: 2 and 1 are the
  // same state here.
  if ((enable != 0) == (pdev->enabled != 0)) return TRUE;
  return enable ? Enable(pdev) : Disable(pdev);
}

// Picks no mode, as the constructor has stored modeIndex, and leaves pdev->enabled alone.
BOOL PdevEnableHardware(CPdev* pdev) {
  VideoMirrorEnable(pdev, FALSE);
  if (!DisplayModeSet(pdev)) return FALSE;
  // The head shows its mode by now, so a failure has to turn it off and reset. If that reset fails
  // too, it is owed, and the next disable through AssertModeWorker sends it.
  if (!HeadLutSetSetup(pdev) || !PaletteReload(pdev->palette, pdev)) {
    HeadLutSetReset(pdev);
    HeadOff(pdev);
    pdev->resetOwed = !ResetDevice(pdev);
    return FALSE;
  }
  DmaProgramRing(pdev->commandRing);
  DescriptorSlotsEnable(pdev->vidMem->slots);
  EngineStateReset(pdev->engineState);
  Invalidate2dStateAll(pdev->adapter->engine2dState);
  BringBack(pdev);
  return TRUE;
}

// Keeps enabled and the 2D context's kDisabled2d flag in step, so neither should be written
// elsewhere on its own.
void PdevSetEnabled(CPdev* pdev, BOOL enabled) {
  pdev->enabled = enabled;
  if (enabled) {
    pdev->context2d.flags &= ~kDisabled2d;
    pdev->resetOwed = FALSE;  // the next disable has to run whole
  } else {
    pdev->context2d.flags |= kDisabled2d;
    PointerDetachHeads(pdev);  // another device may show the head next
  }
}

void PdevSetVsyncInterrupt(CPdev* pdev, BOOL enable) {
  const uint32_t head = HeadIndexToCode(pdev->headIndex);
  // The setting can hold back the head's own interrupt, but the request is sent in any case, with
  // 0 for off. The second output below goes by enable alone.
  const BOOL wanted = enable && SettingValue(pdev, Setting::VSyncInt);
  const InterruptSourceRequest request = {kInterruptHead, head, static_cast<uint32_t>(wanted)};
  MiniportRequest(pdev->miniport, kRequestInterruptSource, &request, nullptr);

  if (!pdev->transform.active || !(pdev->transform.flags & kTransformSecondOutput)) return;
  const InterruptSourceRequest second = {kInterruptSecondOutput, head, static_cast<uint32_t>(enable)};
  const BOOL done = MiniportRequest(pdev->miniport, kRequestInterruptSource, &second, nullptr);
  // The mirror goes on only if the miniport accepted the second interrupt; a refusal or a disable
  // turns it off.
  DrawContextSetMirror(pdev, done && enable);
}

BOOL PdevSetEventSource(CPdev* pdev, BOOL enable) {
  if (!SettingValue(pdev, Setting::HeadEvents)) return FALSE;
  constexpr uint32_t kHeadEvents = 64;
  // Nine words are sent; the six not listed are zero.
  const uint32_t request[9] = {kHeadEvents, HeadIndexToCode(pdev->headIndex), static_cast<uint32_t>(enable)};
  return MiniportRequest(pdev->miniport, kRequestEventSource, request, nullptr);
}

// The flag is set before the interrupt comes on, and PdevLeaveFlipMode turns the interrupt off
// before it clears the flag. Keep the two functions mirrored.
void PdevEnterFlipMode(CPdev* pdev) {
  SetFlipMode(pdev, TRUE);
  ClientFeaturesSuspend(pdev);
  VsyncIrqEnable(pdev);
}

void PdevLeaveFlipMode(CPdev* pdev) {
  VsyncIrqDisable(pdev);
  SetFlipMode(pdev, FALSE);
  ClientFeaturesResume(pdev);
}
