/*
 * Draws a scaled copy of what one head shows into surfaces of its own, and flips another pipe to
 * them. Changes of the source ask for a frame through ScalerFollowNow or ScalerRun, and the timer
 * does through ScalerPacedRefresh; these end in Render, which finds the source, draws on the
 * output after the current one and requests the flip. Frames that need preparation or many pieces
 * are left to the timer, with isPending kept set. The shared record holds state and pacing,
 * CBackEndScaler the surfaces. ScalerSetParams has to come before Enable, which needs a valid
 * pipe.
 */
#include "driver/ddvideo/scaler/back_end_scaler.h"

#include <iterator>

#include "driver/core/geometry.h"
#include "driver/core/notify.h"
#include "driver/core/requests.h"
#include "driver/core/stopwatch.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/overlay/overlay.h"
#include "driver/ddvideo/primary.h"
#include "driver/ddvideo/shown_desktop.h"
#include "driver/display/colour_adjust.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_users.h"
#include "driver/display/head_views.h"
#include "driver/display/palette.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/draw_users.h"
#include "driver/draw2d/hw2d.h"
#include "driver/surface/dma_transfer.h"
#include "driver/surface/transfer.h"

namespace {

// While this lives, blits of the output's device use the scaler's tools. The device's own stay as they were prepared.
class CToolsInUse {
 public:
  CToolsInUse(CPdev* pdev, CBlitTools* tools) : place_(&pdev->ddSurfaces->blits), others_(*place_) { *place_ = tools; }
  ~CToolsInUse() { *place_ = others_; }
  CToolsInUse(const CToolsInUse&) = delete;
  CToolsInUse& operator=(const CToolsInUse&) = delete;

 private:
  // Has to stay declared first: others_ is initialised by reading through it.
  CBlitTools** place_;
  CBlitTools* others_;
};

// Drawing takes turns with the scaler only while there is one.
void ShareEngine(CAdapter* adapter, BOOL on) {
  ForEachDevice(adapter, [on](CPdev* pdev) {
    // Both words change, so that an operation that is already under way follows the new state too.
    for (uint32_t* flags : {&pdev->context2d.flags, &pdev->context2d.operationFlags})
      *flags = on ? *flags | kScalerShares : *flags & ~kScalerShares;
  });
}

// One that had to make room for the last one. Its output gets a frame with the timer.
ScalerObject* FindEnabled(MiniportShared* shared) {
  for (ScalerSlot& slot : shared->scalerSlots) {
    if (!slot.inUse || !slot.scaler.isEnabled) continue;
    slot.scaler.isCalibrated = FALSE;
    static_cast<CBackEndScaler*>(slot.scaler.driverPart)->AwaitTimer();  // palettes may have changed
    return &slot.scaler;
  }
  return nullptr;
}

// As large as it fits in there, in its own proportions.
RECTL ScalerFitAspect(SIZEL picture, const RECTL& into) {
  const LONG width = RectWidth(into), height = RectHeight(into);
  if (picture.cx <= 0 || picture.cy <= 0) return into;
  // The product is taken in 64 bits. 640 x 480 into 1280 x 720 would be 960 high, too much, so the
  // height of 720 gives a width of 960, with 160 left free on either side.
  const auto part = [](LONG a, LONG b, LONG c) { return static_cast<LONG>(int64_t{a} * b / c); };
  SIZEL size = {width, part(width, picture.cy, picture.cx)};
  if (size.cy > height) size = {part(height, picture.cx, picture.cy), height};
  if (!size.cx || !size.cy) return into;
  return RectAt(into.left + (width - size.cx) / 2, into.top + (height - size.cy) / 2, size.cx, size.cy);
}

// Of ScalerParameters::outputKind: television sets and the like, which have controls for their colours.
constexpr uint32_t kWithBorders = 4 | 8 | 16 | 32;

// Modes of filters: shrunk to less than two fifths, a picture needs more texels for each pixel.
uint32_t ScalerChooseMode(SIZEL from, const RECTL& to, uint32_t outputKind) {
  const LONG width = RectWidth(to), height = RectHeight(to);
  if (from.cx == width && from.cy == height) return 0;
  const uint64_t share = outputKind & kWithBorders ? 40 : 39;
  // From 1600 x 1200 with a share of 39, 800 x 600 gives 48,000,000 against 74,880,000 and so mode
  // 2; 1024 x 768 gives 78,643,200 and mode 1. Equal sizes have returned mode 0 by now.
  return uint64_t{100} * width * height < share * from.cx * from.cy ? 2 : 1;
}

}  // namespace

// ---- On and off -----------------------------------------------------------------------------------------------------

CBackEndScaler::~CBackEndScaler() { Disable(); }

BOOL CBackEndScaler::CreateOutputs() {
  const SIZEL size = OutputSize();
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.format = FindFormatById(device_->adapter->formats,
                                  parameters.depth == kDepthWide ? Format::YUY2Pairs : Format::X8R8G8B8);
  request.column = kColumnScaler;
  request.width = static_cast<uint32_t>(size.cx);
  request.height = static_cast<uint32_t>(size.cy);
  if (!request.format || size.cx <= 0 || size.cy <= 0) return FALSE;
  for (Output& output : outputs_)
    if (!(output = {.surface = SurfaceCreate(device_, &request)}).surface) return FALSE;
  return TRUE;
}

// The interrupt is asked for last, so that a failure has none to switch off again and Leave can
// take back the rest. While the scaler is enabled another call changes nothing, even for another
// device. The depth is read when the outputs are created, so a new one needs a Disable first.
BOOL CBackEndScaler::Enable(CPdev* device) {
  DevLockExpect(device->adapter);
  if (record->isEnabled) return TRUE;
  device_ = device;
  const InterruptSourceRequest blanks = {kInterruptScaler, record->pipe, TRUE};
  tools_.shadow = new CHw3dShadow(device->engineState);
  if (!tools_.shadow || record->pipe >= kDisplayPipes || !CreateOutputs() ||
      !MiniportRequest(device->miniport, kRequestInterruptSource, &blanks, nullptr)) {
    Leave();
    return FALSE;
  }
  current_ = 0;
  record->isCalibrated = FALSE;
  record->isPending = record->isEnabled = TRUE;
  // The newest scaler takes over. One that was active before stays enabled and may get its turn
  // back through FindEnabled.
  device->shared->activeScaler = record;
  ShareEngine(device->adapter, TRUE);
  ScalerColorWatch(TRUE);
  return TRUE;
}

// The output mustn't show memory that somebody else gets. It is dark until its next mode.
void CBackEndScaler::Disable() {
  if (!record->isEnabled) return;
  DevLockExpect(device_->adapter);
  CAdapter* adapter = device_->adapter;
  record->isEnabled = FALSE;
  ScalerColorWatch(FALSE);
  const InterruptSourceRequest blanks = {kInterruptScaler, record->pipe, FALSE};
  MiniportRequest(device_->miniport, kRequestInterruptSource, &blanks, nullptr);
  if (adapter->shared->activeScaler == record) {
    adapter->shared->activeScaler = FindEnabled(adapter->shared);
    // Asked after activeScaler has changed, so sharing goes on if another scaler has taken over.
    ShareEngine(adapter, PdevHasScaler(device_));
    FlipControllerReset(SharedFlips(device_), nullptr, kFlipDesktop);
  }
  CCrtcUnit* unit = adapter->displayUnits[record->pipe];
  // The address that the pipe was given tells whether it shows one of the outputs. If so, it is
  // switched off and a blank awaited before Leave frees the memory. Leave also clears device_, so
  // it has to come last.
  const uint32_t shown = unit->ReadStartAddress(unit->GetBufferState().requested) & kFlipAddressBits;
  for (const auto& [surface, place] : outputs_) {
    if (!surface->block || (surface->placementWord & kFlipAddressBits) != shown || !unit->IsEnabled()) continue;
    unit->WriteControl(unit->ReadControl() & ~kPipeEnable);
    unit->WaitVblank();
  }
  Leave();
}

// Whichever head's utility changes them.
void CBackEndScaler::ScalerColorWatch(BOOL on) {
  constexpr NotifyDataCallback kChanged = [](uint32_t, const void*, void* scaler) {
    static_cast<CBackEndScaler*>(scaler)->AwaitTimer();
  };
  for (CNotifyList* list : device_->displayConfigs->views->lists) {
    if (!list) continue;
    if (on) NotifyRegister(list, ColorAdjustEvent(kColoursOfTelevision), kChanged, this);
    else NotifyUnregister(list, ColorAdjustEvent(kColoursOfTelevision), kChanged, this);
  }
}

void CBackEndScaler::Leave() {
  LeaveDesktop();
  for (Output& output : outputs_) {
    delete output.surface;
    output = {};
  }
  trueColours_.Release();
  lineFilter_.Release();
  isPrepared_ = FALSE;
  if (tools_.shadow) Hw3dShadowDelete(tools_.shadow);
  tools_.shadow = nullptr;
  tools_.last.isPossible = false;
  tools_.exported = 0;
  device_ = nullptr;
}

void CBackEndScaler::LeaveDesktop() {
  delete desktop_;
  desktop_ = nullptr;
  isDoubled_ = FALSE;
  // The tools may still be set up for the surface that is gone. A later one can have the same
  // address, so they have to be set up anew.
  tools_.last.isPossible = false;
  tools_.textures.dirty = TRUE;
}

// The output shows none of them until the head has a desktop again.
void CBackEndScaler::LoseDesktop() {
  DevLockExpect(device_->adapter);
  LeaveDesktop();
  for (const Output& output : outputs_) SurfaceClearBlack(output.surface);
}

// ---- Frames ---------------------------------------------------------------------------------------------------------

void CBackEndScaler::AwaitTimer() {
  isPrepared_ = FALSE;
  record->isPending = TRUE;
}

CSurface* CBackEndScaler::PaintPicture() {
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.format = FindFormatById(device_->adapter->formats, Format::X8R8G8B8);
  request.column = kColumnScaler;
  request.width = static_cast<uint32_t>(picture.size.cx);
  request.height = static_cast<uint32_t>(picture.size.cy);
  CSurface* surface = SurfaceCreate(device_, &request);
  for (uint32_t i = 0; surface && i < picture.count; ++i) {
    SurfaceFillRequest fill;
    fill.rectangle = picture.rectangles[i].area;
    fill.value = picture.rectangles[i].colour;
    SurfaceFill(surface, &fill);
  }
  return surface;
}

// What the head shows now. Outputs that were set anew show the desktop, whatever was flipped to before.
CSurface* CBackEndScaler::FindSource(CPdev* followed) {
  if (picture.count) return desktop_ ? desktop_ : desktop_ = PaintPicture();
  CSurface* withFilm = OverlayDesktopWithFilm(followed);
  if (withFilm && FlipControllerShows(HeadFlips(followed), withFilm)) return withFilm;
  const CPdevAggregate* aggregate = followed->aggregate;
  CSurface* front = aggregate->frontSurface;
  if (front && front != aggregate->primarySurface && !(front->surfaceFlags & kSurfaceShowsDesktop) &&
      FlipControllerShows(HeadFlips(followed), front))
    return front;
  CDevSurface* memory = &followed->draw2d->primary;
  // The desktop object is kept as long as it shares the memory of the followed device and has its
  // block; otherwise it is made anew.
  if (desktop_ && desktop_->parent == memory && desktop_->block) return desktop_;
  LeaveDesktop();
  const CFormatDesc* format = FindFormatById(followed->adapter->formats, aggregate->primaryFormat);
  desktop_ = DdSurfaceOver(followed, memory, format, DdDesktopSize(followed));
  // This is the scaler's own look at the desktop. Without kSurfaceShowsDesktop, checks such as
  // that of DdExcludeSwCursor pass over it.
  if (desktop_) desktop_->surfaceFlags = 0;
  isDoubled_ = followed->transform.active && followed->transform.flags & kTransformDoubled;
  return desktop_;
}

BOOL CBackEndScaler::PrepareSource(CPdev* followed, CSurface* source) {
  if (source->bitsPerPixel == 8 &&
      !(trueColours_.Prepare(device_, source) && trueColours_.Load(followed->palette->colours.LookupTable, isGrey)))
    return FALSE;
  if (parameters.outputKind & kWithBorders) LoadControls();
  return TRUE;
}

void CBackEndScaler::LoadControls() {
  ColorAdjustBlock block;
  if (!ColorAdjustGet(device_, kColoursOfTelevision, &block)) block = kNeutralColours;
  lineFilter_.Prepare(device_, OutputSize(), static_cast<uint32_t>(block.mode));
  // In the kernel the floating-point registers may hold somebody else's values, so float work
  // stays inside the guard.
  const CFpuGuard floats(&device_->fpuArea);
  controls_ = ColorControlToHw(block);
}

CPdev* CBackEndScaler::Followed() const { return FindPdevByHead(device_->adapter, record->sourceHead); }

// The proportions are those of the turned picture: 1280 x 720 turned by a quarter is fitted as 720
// x 1280. Zoom divides the result, so a zoom of 2 across makes 160 to 1120 into 80 to 560.
RECTL CBackEndScaler::FindPlace(const RECTL& source) const {
  SIZEL size = {RectWidth(source), RectHeight(source)};
  SwapExtentsForRotation(&size, parameters.rotation);
  const RECTL place = parameters.keepsAspect ? ScalerFitAspect(size, destination) : destination;
  return {place.left / zoom.cx, place.top / zoom.cy, place.right / zoom.cx, place.bottom / zoom.cy};
}

RECTL CBackEndScaler::PartOf(SIZEL source) const {
  RECTL part = {0, 0, source.cx, source.cy};
  RectIntersectWith(&part, view);
  return part;
}

// Views count the pixels of the mode, and so do pointers. A doubled desktop has one for 2 x 2 of them.
RECTL CBackEndScaler::PartOf(const CSurface* source) const {
  const SIZEL size = {static_cast<LONG>(source->width), static_cast<LONG>(source->height)};
  // Halving rounds outwards, so that a pixel seen in part is read: 101 to 741 becomes 50 to 371.
  if (!isDoubled_) return PartOf(size);
  const RECTL part = PartOf(SIZEL{2 * size.cx, 2 * size.cy});
  return {part.left / 2, part.top / 2, (part.right + 1) / 2, (part.bottom + 1) / 2};
}

// Counts pixels of the mode even for a doubled desktop, unlike the source rectangle that
// ScalerRender reads. FALSE when no device is found for the followed head.
BOOL CBackEndScaler::GetRects(RECTL* place, RECTL* source, SIZEL* whole) const {
  const CPdev* followed = Followed();
  if (!followed) return FALSE;
  *whole = {followed->width, followed->height};
  *source = PartOf(*whole);
  *place = FindPlace(*source);
  return TRUE;
}

BOOL CBackEndScaler::ScalerRender(Output* output, CSurface* source) {
  Blt3dDesc blit;
  blit.source = PartOf(source);
  SIZEL size = {RectWidth(blit.source), RectHeight(blit.source)};
  SwapExtentsForRotation(&size, blit.rotation = parameters.rotation);
  blit.destination = blit.drawn = FindPlace(blit.source);
  blit.filterMode = ScalerChooseMode(size, blit.destination, parameters.outputKind);
  // Outputs take turns and remember their own places: after a move each is cleared when its turn
  // comes, so that nothing of the old picture stays around the new one.
  if (RectNotEqual(output->place, blit.destination)) {
    SurfaceClearBlack(output->surface);
    output->place = blit.destination;
  }
  // Palette indices can't be blended, so they become colours before softening and filtering.
  if (source->bitsPerPixel == 8 && !(source = trueColours_.Convert(source, blit.source))) return FALSE;
  if (lineFilter_.IsOn() && !(source = lineFilter_.Soften(source, &blit))) return FALSE;
  if (parameters.outputKind & kWithBorders) {
    const CFpuGuard floats(&device_->fpuArea);
    if (!ColorConvertSetFormats(&program_, source, output->surface, &controls_)) return FALSE;
    blit.flags |= Blt3dDesc::OwnProgram;
    blit.program = &program_;
  }
  return SurfaceBlt3d(output->surface, source, &blit);
}

// The pipe still has the layout of the desktop on its own head. On slow boards the engine has to have time for others.
BOOL CBackEndScaler::ShowFirst(Output* output, CSurface* source) {
  constexpr LONGLONG kSecond = 1'000'000;
  const CSurface* surface = output->surface;
  CStopwatch stopwatch;
  StopwatchStart(&stopwatch);
  if (!ScalerRender(output, source)) return FALSE;
  // The engine may still be drawing when ScalerRender returns; without the wait the measured time
  // would leave that out.
  GpuResourceWaitIdle(output->surface);
  StopwatchStop(&stopwatch);
  const LONGLONG time = StopwatchElapsedUs(&stopwatch), period = parameters.refresh ? kSecond / parameters.refresh : 0;
  // At 60 Hz the period is 16,666 microseconds. A frame of 40,000 takes two whole periods and gets
  // a divider of 4, one of 20,000 gets 2, and one that fits gets 1, as does an unknown refresh
  // rate.
  record->divider = period && time > period ? static_cast<uint32_t>(2 * (time / period)) : 1;
  auto* flips = static_cast<CHeadFlipController*>(SharedFlips(device_));
  // This request also hands over the width and format of the output; later frames use the plain
  // one. If it fails, isCalibrated stays FALSE and the next frame is measured again.
  record->isCalibrated =
      FlipControllerRequestAs(flips, {.surface = output->surface}, surface->layouts[kUsageScanOut].widthFormat);
  return record->isCalibrated;
}

BOOL CBackEndScaler::Render(CPdev* followed, BOOL byTimer) {
  DevLockExpect(followed->adapter);
  // Until the outputs are told whom they belong to.
  if (static_cast<CHeadFlipController*>(SharedFlips(device_))->pipes != 1u << record->pipe) return FALSE;
  CHwAccessGuard access(followed->adapter);
  CSurface* source = FindSource(followed);
  if (!source) return FALSE;
  // Sources that the engine doesn't reach as a whole are copied, piece by piece.
  const bool isLarge = source->width > kTextureReach || source->height > kTextureReach;
  const bool isPrepared = isPrepared_ && (source->bitsPerPixel != 8 || trueColours_.IsFor(source));
  const bool isBehind = followed->transform.active && followed->transform.pendingValid;
  // ScalerRun has set isPending before, so a frame refused here is made up by ScalerPacedRefresh.
  // That one also pulls a turned desktop up to date first, which is why a pending transform waits
  // for it.
  if (!byTimer && (isLarge || isBehind || !isPrepared)) return FALSE;
  const uint32_t next = (current_ + 1) % std::size(outputs_);
  const CToolsInUse tools(device_, &tools_);
  if (!isPrepared && !(isPrepared_ = PrepareSource(followed, source))) return FALSE;
  Output* output = &outputs_[next];
  const BOOL isShown =
      record->isCalibrated
          ? ScalerRender(output, source) && FlipControllerRequest(SharedFlips(device_), {.surface = output->surface})
          : ShowFirst(output, source);
  if (!isShown) return FALSE;
  // Advanced only after the flip was accepted: after a failure the same output is drawn again, and
  // not the one on show. isPending then stays set.
  current_ = next;
  record->blanks = 0;
  record->isPending = FALSE;
  record->hasRendered = TRUE;
  return TRUE;
}

// ---- Who asks for frames --------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t kNoHead = 0xFFFFFFFF;

CBackEndScaler* ScalerOf(const ScalerObject* record) { return static_cast<CBackEndScaler*>(record->driverPart); }

}  // namespace

BOOL PdevHasScaler(const CPdev* pdev) { return pdev->shared->activeScaler != nullptr; }

BOOL ScalerRun(CPdev* pdev, ScalerObject* record, uint32_t owner) {
  if (!record->isEnabled || record->sourceHead != (owner & 1)) return FALSE;
  // Set before the tests that follow, so that a frame they refuse is still owed.
  record->isPending = TRUE;
  // The first frame comes with the timer.
  if (!record->isCalibrated || record->blanks < record->divider) return FALSE;
  if (FlipControllerIsPending(SharedFlips(pdev), nullptr, kFlipDesktop)) {
    record->blanks = record->divider - 1;  // until the next one nobody need look again
    return FALSE;
  }
  return ScalerOf(record)->Render(pdev, FALSE);
}

// The head shows something else.
static void Follow(CPdev* pdev, ScalerObject* record) {
  if (!Hw2dSemAcquire(record, pdev->engineOwner)) return;
  ScalerRun(pdev, record, pdev->engineOwner);
  Hw2dSemRelease(record);
}

void ScalerFollowNow(CPdev* pdev, const CSurface* surface) {
  DevLockExpect(pdev->adapter);
  if (surface == pdev->aggregate->frontSurface || surface->surfaceFlags & kSurfaceShowsDesktop)
    Follow(pdev, pdev->shared->activeScaler);
}

void ScalerPacedRefresh(CPdev* pdev) {
  ScalerObject* record = pdev->shared->activeScaler;
  if (!record || !record->isPending || !record->isEnabled) return;
  if (record->sourceHead != pdev->headIndex && record->sourceHead != kNoHead) return;
  // What was drawn on the picture of a turned desktop alone.
  if (pdev->transform.active) DdPrimaryPull(pdev);
  CFlipController* flips = SharedFlips(pdev);
  if (!flips->queue.crtc->IsEnabled() || !Hw2dSemAcquire(record, pdev->engineOwner))
    return;  // asleep: no blank would come
  while (FlipControllerIsPending(flips, nullptr, kFlipDesktop)) KernelPause("flip of a scaled output");
  ScalerOf(record)->Render(pdev, TRUE);
  Hw2dSemRelease(record);
}

// A new palette has to go through PrepareSource, so the head's next frame is left to the timer.
void ScalerPaletteChanged(const CPdev* pdev) {
  ScalerObject* record = pdev->shared->activeScaler;
  if (record && record->isEnabled && record->sourceHead == pdev->headIndex) ScalerOf(record)->AwaitTimer();
}

void ScalersLeave(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  for (ScalerSlot& slot : pdev->shared->scalerSlots) {
    CBackEndScaler* scaler = slot.inUse ? ScalerOf(&slot.scaler) : nullptr;
    if (!scaler) continue;
    // A scaler on the leaving device's head gives up its surfaces. One that merely follows that
    // head stays enabled, with black outputs.
    if (scaler->IsOnHeadOf(pdev)) scaler->Disable();
    else if (slot.scaler.isEnabled && slot.scaler.sourceHead == pdev->headIndex) scaler->LoseDesktop();
  }
}

// ---- The display ----------------------------------------------------------------------------------------------------

BOOL ScalerResetModuleInit(CPdev* pdev) {
  // The slots are shared by the devices, so clearing them is left to one that is alone.
  if (!IsSolePdev(pdev)) return TRUE;
  for (ScalerSlot& slot : pdev->shared->scalerSlots) slot = {};
  pdev->shared->activeScaler = nullptr;
  return TRUE;
}

CBackEndScaler* ScalerAlloc(MiniportShared* shared) {
  for (ScalerSlot& slot : shared->scalerSlots) {
    if (slot.inUse) continue;
    // The slot is taken before the object is made, as that gets a pointer to the record inside it.
    // Without memory for the object the slot is given back.
    slot = {.inUse = TRUE, .scaler = {}};
    slot.scaler.pipe = kScalerNoPipe;
    auto* scaler = new CBackEndScaler(&slot.scaler);
    if (!scaler) slot.inUse = FALSE;
    return scaler;
  }
  return nullptr;
}

void ScalerFree(MiniportShared* shared, CBackEndScaler* scaler) {
  // Read now, because the scaler is gone after the delete. The slots are cleared last, since the
  // destructor's Disable still works on the record.
  const ScalerObject* record = scaler->record;
  delete scaler;
  for (ScalerSlot& slot : shared->scalerSlots)
    if (&slot.scaler == record) slot = {};
}

BOOL ScalerSetEnabled(BOOL on, CPdev* pdev, CBackEndScaler* scaler) {
  if (on) return scaler->Enable(pdev);
  scaler->Disable();
  return TRUE;
}

BOOL ScalerSetParams(CBackEndScaler* scaler, const ScalerParameters& parameters) {
  const SIZEL size = parameters.size;
  // Checked before anything is stored, so FALSE leaves the earlier parameters in force.
  if (parameters.pipe >= kDisplayPipes || size.cx <= 0 || size.cy <= 0) return FALSE;
  scaler->parameters = parameters;
  const RECTL *place = parameters.destination, whole = {0, 0, size.cx, size.cy};
  RECTL inside = whole;
  // Utilities set borders as they like.
  const bool fits = place && RectIntersectWith(&inside, *place) && RectEqual(inside, *place);
  scaler->destination = fits ? inside : whole;
  scaler->parameters.destination = nullptr;  // the caller's
  scaler->record->pipe = parameters.pipe;
  scaler->record->sourceHead = static_cast<uint32_t>(parameters.head);
  scaler->record->isPending = TRUE;
  return TRUE;
}

void ScalerSetZoom(CBackEndScaler* scaler, uint32_t x, uint32_t y) {
  // FindPlace divides by both, so zero counts as 1.
  scaler->zoom = {static_cast<LONG>(x ? x : 1), static_cast<LONG>(y ? y : 1)};
}

void ScalerSetSource(CBackEndScaler* scaler, const RECTL& view) {
  ScalerObject* record = scaler->record;
  scaler->view = view;
  record->isPending = TRUE;
  // A view that goes with the pointer doesn't wait for the timer.
  if (CPdev* followed = record->isEnabled ? scaler->Followed() : nullptr) Follow(followed, record);
}

void ScalerSetPicture(CBackEndScaler* scaler, SIZEL size, const ScalerRectangle* rectangles, uint32_t count) {
  // Keeps the pointer: the array has to live until PaintPicture has read it.
  scaler->picture = {size, rectangles, count};
}

void ScalerSetGrey(CBackEndScaler* scaler, BOOL on) {
  // PrepareSource hands this to the palette, so it shows on eight-bit sources; AwaitTimer makes
  // the palette load again.
  scaler->isGrey = on;
  scaler->AwaitTimer();
}

BOOL HeadScalerRects(const CBackEndScaler* scaler, RECTL* place, RECTL* source, SIZEL* whole) {
  return scaler->record->isEnabled && scaler->GetRects(place, source, whole);
}
