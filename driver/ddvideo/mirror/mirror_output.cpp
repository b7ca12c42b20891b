/*
 * Runs the second output with two or three surfaces in the size of its mode. MirrorOutputStart
 * clears them and switches the output on with the first; MirrorOutputPresent draws each frame into
 * surfaces[next] and then either queues a paced flip with the miniport or asks the flip controller
 * for one. MirrorOutputIsPending looks at both ways, and no frame is drawn before the last flip is
 * through. Colour changes arrive by notification and go to the painter and, except for
 * televisions, to the pipe's gamma ramp. The output has to be stopped before its surfaces go.
 */
#include "driver/ddvideo/mirror/mirror_output.h"

#include "driver/core/device_lock.h"
#include "driver/core/formats.h"
#include "driver/core/geometry.h"
#include "driver/core/notify.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/core/vectors.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/mirror/mirror_device.h"
#include "driver/display/colour_adjust.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/head_luts.h"
#include "driver/display/head_table.h"
#include "driver/display/palette.h"
#include "driver/ring/fences.h"
#include "driver/surface/transfer.h"

namespace {

// Like the mode's own pixels, but with ten bits for each colour where there is room.
uint32_t FormatOf(const SecondOutput& description) {
  if (description.isTelevision) return Format::YUY2Pairs;
  switch (description.mode.bitsPerPixel) {
    case 15: return Format::A1R5G5B5;
    case 16: return Format::R5G6B5;
    default: return Format::A2R10G10B10;
  }
}

// Equal edges count as covered.
BOOL Covers(const RECTL& outer, const RECTL& inner) {
  return outer.left <= inner.left && outer.top <= inner.top && outer.right >= inner.right &&
         outer.bottom >= inner.bottom;
}

// The controller isn't this output's own, so requests to it name kFlipSecondOutput.
CFlipController* Flips(const CVideoMirrorOutput* output) { return SharedFlips(output->pdev); }

// ---- Colours --------------------------------------------------------------------------------------------------------

uint32_t KindOf(const CVideoMirrorOutput* output) {
  return output->description.isTelevision ? kColoursOfTelevisionFilms : kColoursOfFilms;
}

void MirrorOutputApplyGamma(CVideoMirrorOutput* output) {
  // The exponent below divides by gamma, so zero and less are left out.
  if (output->description.isTelevision || output->gamma <= 0) return;
  const int32_t pipe = MirrorRecordPipe(output->pdev->adapter->headTable);
  CArenaBlock<SetGammaRequest> request(output->pdev);
  if (pipe < 0 || !request) return;
  request->target = GammaTarget(pipe);
  request->count = 256;
  request->flags = kGammaReloadsPointers | 1;
  for (uint32_t i = 0; i < 256; ++i) {
    // Gamma 100 gives a straight line, 128 becoming 32768; gamma 200 takes the square root, 128
    // becoming 46340. Dividing by 256 rather than 255 keeps the last entry below 65536, which
    // wouldn't fit into 16 bits.
    const double value = Power(i / 256.0, 100.0 / output->gamma) * 65536;
    request->ramp.red[i] = request->ramp.green[i] = request->ramp.blue[i] = static_cast<uint16_t>(value);
  }
  GammaRampApply(output->pdev->palette, output->pdev, *request);
}

void MirrorOutputApplyColour(CVideoMirrorOutput* output, const ColorAdjustBlock& block) {
  // A television gets brightness and colours of every film, also where they lie in planes.
  output->painter.SetColours(block, output->description.isTelevision);
  // Compared before it is overwritten. An output that is off only remembers the value, and
  // MirrorOutputStart loads the ramp.
  const BOOL isNewGamma = output->gamma != block.gamma;
  output->gamma = block.gamma;
  if (isNewGamma && output->started) MirrorOutputApplyGamma(output);
}

void OnColoursChange(uint32_t, const void* block, void* context) {
  auto* output = static_cast<CVideoMirrorOutput*>(context);
  CPdev* pdev = output->pdev;
  const CHwAccessGuard access(pdev->adapter);
  const CFpuGuard fpu(&pdev->aggregate->fpuArea);
  MirrorOutputApplyColour(output, *static_cast<const ColorAdjustBlock*>(block));
  // New colours only show in what is drawn from now on, so a film that stands still is drawn
  // again.
  if (output->started) VideoMirrorRefresh(pdev->adapter->videoMirror);
}

}  // namespace

CVideoMirrorOutput::CVideoMirrorOutput(CPdev* pdev, BOOL* success, const SecondOutput& description)
    : pdev(pdev), description(description) {
  DevLockExpect(pdev->adapter);
  size = {static_cast<LONG>(description.mode.width), static_cast<LONG>(description.mode.height)};
  // The shared block outlives the outputs, and a mark left by an earlier one would look like a
  // frame that is still to come.
  pdev->shared->mirrorFlipStatus = 0;
  pdev->shared->mirrorQueue = Flips(this)->FlipRequestTarget();
  *success = CreateSurfaces() && Subscribe();
}

BOOL CVideoMirrorOutput::CreateSurfaces() {
  CSurfaceRequest request;
  request.format = FindFormatById(pdev->adapter->formats, FormatOf(description));
  request.flags = kSurfaceLocal;
  request.column = kColumnOverlay;
  request.width = description.mode.width;
  request.height = description.mode.height;
  if (!request.format) return FALSE;
  count = description.isTelevision ? 3 : 2;
  for (uint32_t i = 0; i < count; ++i) {
    CSurface* surface = surfaces[i].surface = SurfaceCreate(pdev, &request);
    // The flip needs an address, so a surface without one of its own is refused. Those made so far
    // are left to the destructor.
    if (!surface || Flips(this)->FlipSurfaceAddress(surface) == kAnyAddress) return FALSE;
  }
  return TRUE;
}

CVideoMirrorOutput::~CVideoMirrorOutput() {
  // First of all, so that no change of colours reaches an output that is being taken apart. This
  // also covers a Subscribe that gave up halfway.
  for (CNotifyList* list : pdev->displayConfigs->notifyLists)
    NotifyUnregister(list, ColorAdjustEvent(KindOf(this)), OnColoursChange, this);
  // Waits for the last flip, after which the surfaces can be deleted.
  MirrorOutputStop(this);
  for (auto& each : surfaces) delete each.surface;
}

BOOL CVideoMirrorOutput::Subscribe() {
  ColorAdjustBlock block;
  if (!ColorAdjustGet(pdev, KindOf(this), &block)) block = kNeutralColours;
  // Before registering, so that the painter has colours from the start. The output isn't on yet,
  // so gamma is only noted.
  MirrorOutputApplyColour(this, block);
  for (CNotifyList* list : pdev->displayConfigs->notifyLists)
    if (!NotifyRegister(list, ColorAdjustEvent(KindOf(this)), OnColoursChange, this)) return FALSE;
  return TRUE;
}

BOOL MirrorOutputIsPending(CVideoMirrorOutput* output) {
  if (!output->started) return FALSE;
  uint32_t& status = output->pdev->shared->mirrorFlipStatus;
  // A paced frame is marked here until it has been shown; other flips are known to the controller,
  // which is asked below. The status is read anew each time because the miniport changes it.
  if (Fresh(status) & kMirrorFramePending) {
    if (Flips(output)->queue.crtc->IsEnabled()) return TRUE;
    // Left set, the mark would keep those who wait for the frame in their loop for good.
    status = 0;  // there is no blank to come
  }
  return FlipControllerIsPending(Flips(output), nullptr, kFlipSecondOutput);
}

namespace {

// Its surfaces may go afterwards.
void Finish(CVideoMirrorOutput* output) {
  while (MirrorOutputIsPending(output)) KernelPause("last frame of a second output");
  FlipControllerReset(Flips(output), nullptr, kFlipSecondOutput);
}

BOOL MirrorOutputVblankCounter(const CVideoMirrorOutput* output, BOOL on) {
  const int32_t pipe = MirrorRecordPipe(output->pdev->adapter->headTable);
  // Only televisions have their blanks counted. On FALSE countsBlanks stays off, and no frame is
  // paced.
  if (!output->description.isTelevision || pipe < 0) return FALSE;
  const InterruptSourceRequest request = {kInterruptMirror, kPipeCodes[pipe], static_cast<uint32_t>(on)};
  return MiniportRequest(output->pdev->miniport, kRequestInterruptSource, &request, nullptr);
}

// It shows the first surface.
void Begin(CVideoMirrorOutput* output) {
  FlipControllerReset(Flips(output), output->surfaces[0].surface, kFlipSecondOutput);
  // The first surface is on the screen, so drawing starts with the second.
  output->next = 1;
  output->started = TRUE;
  output->isInterrupted = FALSE;
}

}  // namespace

BOOL MirrorOutputStart(CVideoMirrorOutput* output) {
  if (output->started) return TRUE;
  MirrorOutputClear(output);
  CSurface* first = output->surfaces[0].surface;
  GpuResourceWaitIdle(first);  // the output shows its memory from the first moment on
  // On a refusal `started` stays FALSE, and a later call can try again.
  if (!SecondOutputStart(output->pdev, output->description, Flips(output)->FlipSurfaceAddress(first))) return FALSE;
  Begin(output);
  output->countsBlanks = MirrorOutputVblankCounter(output, TRUE);
  MirrorOutputApplyGamma(output);  // the pipe still has the last one's
  return TRUE;
}

void MirrorOutputStop(CVideoMirrorOutput* output) {
  // An interrupted output isn't started, but it hasn't been switched off either, so it goes the
  // same way.
  if (!output->started && !output->isInterrupted) return;
  Finish(output);
  if (output->countsBlanks) MirrorOutputVblankCounter(output, FALSE);
  output->countsBlanks = FALSE;
  SecondOutputStop(output->pdev);
  output->started = output->isInterrupted = FALSE;
}

void MirrorOutputClear(CVideoMirrorOutput* output) {
  for (uint32_t i = 0; i < output->count; ++i) {
    SurfaceClearBlack(output->surfaces[i].surface);
    // An empty rectangle stands for a surface that is black all over.
    output->surfaces[i].drawn = {};
  }
}

// Which field a television shows first. The last pipe differs at 25 frames a second.
static uint32_t FieldParity(const CVideoMirrorOutput* output) {
  constexpr int32_t kLastPipe = kDisplayPipes - 1;
  // Gives 0 only for the last pipe at 25 frames a second, otherwise 1.
  return output->description.television == 1 || MirrorRecordPipe(output->pdev->adapter->headTable) != kLastPipe;
}

namespace {

// With three surfaces 0, 1, 2, 0; with two 0, 1, 0.
void Advance(CVideoMirrorOutput* output) { output->next = output->next + 1 == output->count ? 0 : output->next + 1; }

BOOL FlipToNext(CVideoMirrorOutput* output) {
  ScreenFlip flip = {output->surfaces[output->next].surface};
  flip.mask = kFlipSecondOutput;
  if (output->description.isTelevision) {
    flip.flags = ScreenFlip::HasInterval | ScreenFlip::HasParity;
    flip.interval = 1;
    flip.parity = FieldParity(output);
    output->pdev->shared->mirrorTvFlip |= kMirrorFlipsTelevision;
  }
  // When the flip is refused `next` stays, and the following frame is drawn into the same surface.
  if (!FlipControllerRequest(Flips(output), flip)) return FALSE;
  Advance(output);
  return TRUE;
}

}  // namespace

void MirrorOutputInterrupt(CVideoMirrorOutput* output, BOOL on) {
  // An output whose pipe was set anew comes back without having been interrupted.
  if (on && (output->isInterrupted || output->started)) {
    // The surface that was shown last: 0 when `next` is 1, and 2 when `next` is 0 of three. Taken
    // before Begin, which sets `next` to 1.
    const uint32_t last = (output->next ? output->next : output->count) - 1;
    Begin(output);
    output->next = last;  // a film that stands has no other frame
    FlipToNext(output);
  }
  if (on || !output->started) return;
  // While `started` is still set, as otherwise nothing would count as pending and the wait would
  // end at once.
  Finish(output);
  output->started = FALSE;
  output->isInterrupted = TRUE;
}

namespace {

// Hundredths of a frame in a second.
uint32_t FrameRate(CVideoMirrorOutput* output) {
  constexpr uint32_t kPause = 4, kFrames = 24;
  auto& meter = output->meter;
  const uint32_t blank = Fresh(output->pdev->shared->mirrorFrames[0]);
  // More than four blanks between two frames are a pause, which would spoil the measurement, so it
  // begins again. The unsigned difference stays right when the counter wraps around.
  if (blank - meter.blank > kPause) meter.frames = 0;
  meter.blank = blank;
  if (!meter.frames) StopwatchStart(&meter.watch);
  // The first call starts the watch and the 25th stops it, which makes 24 intervals. Until then
  // the last result holds.
  if (meter.frames++ < kFrames) return meter.rate;
  StopwatchStop(&meter.watch);
  const LONGLONG elapsed = StopwatchElapsedUs(&meter.watch);
  // 24 frames in 1,001,000 microseconds give 2397, or 23.97 frames a second. The product exceeds
  // 32 bits, hence LONGLONG.
  meter.rate = elapsed > 0 ? static_cast<uint32_t>(LONGLONG{kFrames} * 100'000'000 / elapsed) : 1;
  meter.frames = 0;
  return meter.rate;
}

void MirrorOutputRateMatch(CVideoMirrorOutput* output, const MirrorFrame& frame) {
  // Films of single fields have as many again.
  output->isPaced = output->countsBlanks && !(frame.picture.isField && !frame.picture.field);
  if (!output->isPaced) return;
  enum : uint32_t { kPaced = 0, kUnpaced = 1, kAlwaysPaced = 2 };  // and never
  const uint32_t setting = SettingValue(output->pdev->adapter->settings, Setting::MirrorPacing);
  // In hundredths, like FrameRate. Pacing suits a film less than 1.5 frames a second away: 2397 is
  // paced at 2500, but not at 3000.
  const int32_t refresh = output->description.television == 1 ? 3000 : 2500;
  const int32_t rate = frame.pace.rate ? frame.pace.rate : FrameRate(output);
  // Settings 0 and 1 leave the choice to the rate, and differ only for films whose pace is
  // ignored: 0 paces them, 1 doesn't. 2 paces in both cases, and higher values never do.
  if (setting >= kAlwaysPaced || frame.pace.isIgnored) output->isPaced = setting == kPaced || setting == kAlwaysPaced;
  else output->isPaced = refresh - rate < 150 && rate - refresh < 150;
}

}  // namespace

static void TellMiniport(MiniportShared* shared, const MirrorFrame& frame) {
  const RECTL& source = frame.source;
  const LONG sides[] = {source.left, source.top, source.right, source.bottom};
  for (uint32_t i = 0; i < 4; ++i) shared->mirrorSource[i] = static_cast<uint32_t>(sides[i]);
  uint32_t flags = frame.picture.field ? uint32_t{kMirrorFrameHasFields} : 0;
  // A placement that is neither of the two sets both flags.
  if (frame.placement != MirrorPlacement::KeepAspect) flags |= kMirrorFrameFills;
  if (frame.placement != MirrorPlacement::Fill) flags |= kMirrorFrameKeepsAspect;
  shared->mirrorFrameFlags = flags;
}

BOOL MirrorOutputPresent(CVideoMirrorOutput* output, const MirrorFrame& frame) {
  DevLockExpect(output->pdev->adapter);
  if (!output->started) return FALSE;
  // Before the wait, so that frames which are then refused still count for the film's rate.
  MirrorOutputRateMatch(output, frame);
  TellMiniport(output->pdev->shared, frame);
  while (MirrorOutputIsPending(output)) {
    // The frame is left out, and the caller learns of it by the FALSE.
    if (!frame.waits) return FALSE;
    KernelPause("frame on the second output");
  }
  auto& next = output->surfaces[output->next];
  // A film at {0, 96, 1024, 672} over an earlier one at {0, 0, 1024, 768} would leave strips of
  // the old picture above and below.
  if (!Covers(frame.destination, next.drawn)) SurfaceClearBlack(next.surface);
  next.drawn = frame.destination;

  PresenterFrame drawn;
  // What shows fields itself gets both.
  if (output->isPaced) drawn.film = frame.picture.film;
  else drawn.Picture() = frame.picture;
  drawn.source = frame.source;
  drawn.window = drawn.drawn = frame.destination;
  // On failure there is no flip, so the screen keeps the frame before.
  if (!output->painter.Draw(next.surface, drawn, 0)) return FALSE;
  if (output->isPaced) {
    MiniportShared* shared = output->pdev->shared;
    const uint32_t parity = FieldParity(output) ? kPipeFieldParity : 0;
    // Set before the request is queued. The miniport may be done with it at once, and a mark set
    // afterwards would stay.
    shared->mirrorFlipStatus = kMirrorFramePending;
    if (QueueMirrorRequest(output->pdev->adapter->fenceRequests, output->pdev->commandRing,
                           {Flips(output)->FlipSurfaceAddress(next.surface) | parity})) {
      Advance(output);
      return TRUE;
    }
    // The request wasn't queued, so nobody would take the mark back. The frame goes out with an
    // ordinary flip instead.
    shared->mirrorFlipStatus = 0;
  }
  return FlipToNext(output);
}
