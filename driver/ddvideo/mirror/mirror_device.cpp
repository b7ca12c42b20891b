/*
 * Decides which film the second output shows. Presenters register with the adapter's mirror
 * device, but only the linked one gets through Show, which switches the output on if need be and
 * draws; the others keep their picture until the link passes to them. Blits come in through
 * MirrorFilmOnBlt, either for a film with its own mirror or from the one configured process, and
 * end in PresenterUpdate when the picture changes or in PresenterPresent for one more frame. A
 * frame the output didn't take sets isBehind, and VideoMirrorTick tries it again.
 */
#include "driver/ddvideo/mirror/mirror_device.h"

#include "driver/core/device_lock.h"
#include "driver/core/formats.h"
#include "driver/core/geometry.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/mirror/client_tracker.h"
#include "driver/display/display_users.h"
#include "driver/surface/process_memory.h"

namespace {

void DeleteOutput(CVideoMirrorDevice* device) {
  delete device->output;
  device->output = nullptr;
}

// FALSE: it hasn't that mode. Televisions have just their own, whatever their list offers.
BOOL Choose(CPdev* first, const UtilityMode& mode, SecondOutput* output) {
  if (output->isTelevision && (mode.width != output->mode.width || mode.height != output->mode.height)) return FALSE;
  // Tried on a copy, so that a refused mode leaves the caller's description as it was.
  SecondOutput chosen = *output;
  chosen.mode.width = mode.width;
  chosen.mode.height = mode.height;
  chosen.mode.refreshInUse = mode.refresh;
  if (!SecondOutputTry(first, chosen)) return FALSE;
  *output = chosen;
  return TRUE;
}

// On, and black. FALSE: there is none.
BOOL StartOutput(CVideoMirrorDevice* device, CPdev* first) {
  if (!device->output) {
    SecondOutput description;
    BOOL isComplete = FALSE;
    if (SecondOutputDescribe(first, 0, &description)) {
      // If the mode is refused, the description keeps its own, and the output starts with that.
      if (device->chosen.width) Choose(first, device->chosen, &description);  // the monitor may be another one by now
      device->output = new CVideoMirrorOutput(first, &isComplete, description);
    }
    // Covers a missing description, a failed allocation and an output that was built only in part.
    if (!isComplete) DeleteOutput(device);
  }
  if (device->output && MirrorOutputStart(device->output)) {
    // A place worked out for an earlier output may not fit this one.
    if (device->linked) device->linked->isPlaced = FALSE;
    return TRUE;
  }
  // Without the object, the next try describes the monitor anew.
  DeleteOutput(device);
  return FALSE;
}

// Switched on when a film needs it. Where that is refused, asking again for each frame would slow down the film itself.
BOOL HasOutput(CVideoMirrorDevice* device) {
  constexpr uint32_t kPatience = 30;
  if (device->output && device->output->started) return TRUE;
  CPdev* first = FindPdevByHead(device->adapter, 0);
  if (!first) return FALSE;
  // After a refusal 30 calls return here, and the 31st tries to start the output again.
  if (device->framesToSkip) {
    --device->framesToSkip;
    return FALSE;
  }
  if (StartOutput(device, first)) return TRUE;
  device->framesToSkip = kPatience;
  return FALSE;
}

// The output stays on and black when there are no more films.
BOOL MirrorKeepOutput(const CAdapter* adapter) {
  enum : uint32_t { Never, Always, WhereNoDesktopIs };  // there never is one
  const uint32_t setting = SettingValue(adapter->settings, Setting::PVOutputAlwaysOn);
  return setting == Always || setting == WhereNoDesktopIs;
}

BOOL Show(CVideoMirrorDevice* device, CVideoPresenter* presenter, BOOL waits) {
  // Without an output isBehind stays as it was; it only tells about frames that were offered to
  // one.
  if (presenter != device->linked || !HasOutput(device)) return FALSE;
  device->isBehind = !PresenterShow(presenter, device->output, waits);
  return !device->isBehind;
}

void MirrorManagerLink(CVideoMirrorDevice* device, CVideoPresenter* presenter) {
  device->linked = presenter;
  if (!presenter) return;
  presenter->isPlaced = FALSE;
  // What the former presenter drew has to go, since the next film may cover less of the screen.
  if (device->output) MirrorOutputClear(device->output);
  // Waits for its turn, because a film that stands still brings no other frame.
  Show(device, presenter, TRUE);
}

// The one behind it, or the first. Null: there is no other.
CVideoPresenter* MirrorManagerNextPresenter(const CVideoMirrorDevice* device, const CVideoPresenter* after) {
  const auto& all = device->presenters;
  for (uint32_t i = 0; i < all.Size(); ++i) {
    if (all[i] != after) continue;
    // Of three, the last is followed by the first. A single one comes back to itself, which counts
    // as no other.
    CVideoPresenter* next = all[i + 1 == all.Size() ? 0 : i + 1];
    return next == after ? nullptr : next;
  }
  return nullptr;
}

}  // namespace

CVideoMirrorDevice::~CVideoMirrorDevice() {
  // This list owns the presenters; `linked` and the source's pointer only refer to them.
  for (CVideoPresenter* presenter : presenters) delete presenter;
  delete output;
}

// ---- Presenters -----------------------------------------------------------------------------------------------------

CVideoPresenter* MirrorPresenterCreate(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  auto* presenter = device ? new CVideoPresenter(device) : nullptr;
  if (!presenter) return nullptr;
  if (!device->presenters.Append(presenter)) {
    delete presenter;
    return nullptr;
  }
  // Linked without being shown, as it has no picture yet.
  if (!device->linked) device->linked = presenter;
  return presenter;
}

void MirrorPresenterRelease(CVideoPresenter* presenter) {
  CVideoMirrorDevice* device = presenter->device;
  DevLockExpect(device->adapter);
  if (presenter == device->linked) {
    // The link passes on while the presenter is still listed, because its place in the list tells
    // which one is next.
    MirrorManagerLink(device, MirrorManagerNextPresenter(device, presenter));
    if (!device->linked && device->output) {
      if (MirrorKeepOutput(device->adapter)) MirrorOutputClear(device->output);
      else DeleteOutput(device);
    }
  }
  // After a removal the index steps back to check the entry that moved up. At 0 it wraps around,
  // and the increment brings it to 0 again.
  for (uint32_t i = 0; i < device->presenters.Size(); ++i)
    if (device->presenters[i] == presenter) device->presenters.RemoveAt(i--);
  delete presenter;
}

BOOL PresenterUpdate(CVideoPresenter* presenter, const MirrorPicture& picture, const FilmPicture& part) {
  // Compared before the picture is replaced. The same film in a new place may be standing still,
  // so this frame waits for the output instead of being left out.
  const BOOL isPaused = picture.film == presenter->picture.film;
  presenter->picture = picture;
  presenter->part = part;
  presenter->isPlaced = FALSE;
  return Show(presenter->device, presenter, isPaused);
}

BOOL PresenterPresent(CVideoPresenter* presenter, const FilmPicture& part) {
  // Source, aspects and place stay as PresenterUpdate left them, so this is only right for a film
  // with the same source rectangle.
  presenter->picture.film = part.film;
  presenter->part = part;
  return Show(presenter->device, presenter, FALSE);
}

MirrorCycled MirrorCyclePresenter(CPdev* pdev) {
  CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  if (!device || !FindPdevByHead(device->adapter, 0)) return MirrorCycled::Off;
  DevLockExpect(pdev->adapter);
  if (!device->linked) return MirrorCycled::NothingThere;
  CVideoPresenter* next = MirrorManagerNextPresenter(device, device->linked);
  if (!next) return MirrorCycled::NoOther;
  MirrorManagerLink(device, next);
  return MirrorCycled::Done;
}

// ---- Modes of the output --------------------------------------------------------------------------------------------

uint32_t MirrorOutputList(CPdev* pdev, uint32_t capacity, UtilityMode* modes) {
  DevLockExpect(pdev->adapter);
  const CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  CPdev* first = FindPdevByHead(pdev->adapter, 0);
  if (!device || !device->output || !first) return 0;
  return HeadModeListQuery(first, device->output->description.number, capacity, modes);
}

MirrorSelected MirrorOutputSelect(CPdev* pdev, const UtilityMode& mode) {
  DevLockExpect(pdev->adapter);
  CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  CPdev* first = FindPdevByHead(pdev->adapter, 0);
  SecondOutput wanted = device->output->description;
  // Tried while the old output still runs, so a refused mode changes nothing on the screen.
  if (!Choose(first, mode, &wanted)) return MirrorSelected::Refused;
  const UtilityMode before = device->chosen;
  // The surfaces have the size of the old mode, so the whole output is built anew. StartOutput
  // reads `chosen`, which therefore has to be set before it.
  DeleteOutput(device);
  device->chosen = mode;
  BOOL isDone = StartOutput(device, first);
  const BOOL isChosen = isDone;
  if (!isChosen) {
    // The new mode passed the trial but didn't start, so the earlier choice gets another chance.
    device->chosen = before;
    isDone = StartOutput(device, first);
  }
  if (isDone && device->linked) Show(device, device->linked, TRUE);
  // Done with the new mode, AsBefore with the earlier choice, Lost when neither starts and there
  // is no output left.
  return isChosen ? MirrorSelected::Done : isDone ? MirrorSelected::AsBefore : MirrorSelected::Lost;
}

// ---- Applications ---------------------------------------------------------------------------------------------------

namespace {

void MirrorSourceRelease(CMirrorSource* source) {
  if (source->presenter) MirrorPresenterRelease(source->presenter);
  source->presenter = nullptr;
}

}  // namespace

void MirrorSourceConfigure(CPdev* pdev, const MirrorSourceSettings& settings) {
  CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  if (!device) return;
  CMirrorSource& source = device->source;
  // Before the assignment below, which sets the presenter to null and would lose it.
  MirrorSourceRelease(&source);
  source = {settings.isOn != 0, settings.process, settings.aspect, settings.outputAspect};
}

static void MirrorSourceOnBlt(CPdev* pdev, const DD_BLTDATA& data, CSurface* film) {
  CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  CMirrorSource& source = device->source;
  // Films may be put together before they are shown.
  const DWORD target = data.lpDDDestSurface->ddsCaps.dwCaps;
  // A blit to the primary surface counts for any film, one into a flipping chain only for YUV
  // films.
  const bool isShown =
      target & DDSCAPS_PRIMARYSURFACE || (target & DDSCAPS_FLIP && film->format->formatClass == kFormatYuv);
  if (!isShown || source.process != CurrentProcess()) return;
  // Under other windows a frame comes in pieces.
  RECTL whole = data.IsClipped ? data.rOrigSrc : data.rSrc;
  // Cut to the film's size. If nothing is left, the blit is ignored.
  if (!RectIntersectWith(&whole, WholeOf(film))) return;
  CVideoPresenter* presenter = source.presenter;
  // Made with the first blit that counts. When memory is refused, the next blit tries again.
  if (!presenter && !(presenter = source.presenter = MirrorPresenterCreate(pdev))) return;
  // With the same source rectangle only the surface changes. After VideoMirrorForget the film is
  // null, which leads to a full update. The aspects needn't be compared, as new settings release
  // the presenter.
  if (presenter->picture.film && RectEqual(presenter->picture.source, whole)) {
    PresenterPresent(presenter, {film});
    return;
  }
  PresenterUpdate(presenter, {film, whole, source.aspect, source.outputAspect});
}

void MirrorFilmOnBlt(CPdev* pdev, const DD_BLTDATA& data, CSurface* film) {
  // A film's own mirror goes before the configured source, so one blit isn't shown twice.
  if (film->mirror) MirrorWindowOnBlt(pdev, data, film);
  else if (pdev->adapter->videoMirror->source.isOn) MirrorSourceOnBlt(pdev, data, film);
}

// ---- Around it ------------------------------------------------------------------------------------------------------

void VideoMirrorRefresh(CVideoMirrorDevice* device) {
  if (device->linked) Show(device, device->linked, TRUE);
}

void VideoMirrorTick(CPdev* pdev) {
  CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  if (!device || !device->isBehind || !device->linked || !device->output || !device->output->started) return;
  const CSurface* film = device->linked->picture.film;
  // While an application holds a lock it may be writing the picture. isBehind stays set, and a
  // later tick shows it.
  if (!film || film->applicationLocks.count) return;
  const CHwAccessGuard access(pdev->adapter);
  const CFpuGuard fpu(&pdev->aggregate->fpuArea);
  // Doesn't wait: if the output is still busy, isBehind is set again for the next tick.
  Show(device, device->linked, FALSE);
}

void VideoMirrorForget(CPdev* pdev, CSurface* film) {
  CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  if (!device) return;
  MirrorClientRemove(pdev, {0, MirrorClientKind::Unknown, film});
  CVideoPresenter*& ofSource = device->source.presenter;
  // Asked before the loop, which takes the film away from this presenter too.
  const BOOL isOver = ofSource && ofSource->picture.film == film;
  for (CVideoPresenter* presenter : device->presenters) {
    if (presenter->picture.film == film) presenter->picture.film = nullptr;
    if (presenter->part.field == film) presenter->part = {};
  }
  if (isOver) MirrorSourceRelease(&device->source);  // its next film may take long to come
}

void VideoMirrorEnable(CPdev* pdev, BOOL enable) {
  CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  if (!device) return;
  DevLockExpect(pdev->adapter);
  // Nothing is started when enabling. With no frames left to skip, the next film frame does it at
  // once.
  if (!enable) DeleteOutput(device);
  device->framesToSkip = 0;
}

void MirrorLinkPresenter(CPdev* pdev, BOOL on) {
  CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  if (device && device->output) MirrorOutputInterrupt(device->output, on);
}

void VideoMirrorModuleInit(CPdev* pdev) {
  if (!(pdev->shared->boardFeatures & kFeatureMirror)) return;
  // The adapter's first PDEV makes the device and later ones share it, while each gets its own
  // overlay mirror and tracker.
  if (IsSolePdev(pdev)) pdev->adapter->videoMirror = new CVideoMirrorDevice(pdev->adapter);
  if (!pdev->adapter->videoMirror) return;
  pdev->aggregate->overlayMirror = new CVideoMirror(pdev);
  pdev->aggregate->mirrorClients = new CVideoMirrorClient(pdev);
}

void VideoMirrorModuleCleanup(CPdev* pdev) {
  CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  // Mirror and tracker go with their PDEV, while the device still stands. The device itself goes
  // with the last PDEV.
  if (CPdevAggregate* aggregate = pdev->aggregate) {
    delete aggregate->overlayMirror;
    delete aggregate->mirrorClients;
  }
  if (!IsSolePdev(pdev)) return;
  delete device;
  pdev->adapter->videoMirror = nullptr;
}
