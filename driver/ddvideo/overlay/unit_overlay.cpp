/*
 * Puts a film's picture into an overlay unit's registers and keeps a copy of what the unit holds,
 * so that an update writes just what has changed. Create has to succeed first. Update then turns
 * the parameters into a place, a scaling and a key, flips to the new picture, writes scaler,
 * destination and mixer where they differ, and turns the unit on last. Flip and MoveTo are shorter
 * ways that rely on the copies Update left. isFresh_ marks those copies as void: a new viewport, a
 * hidden film or a failed present sets it, and the next successful Update writes the whole state
 * again.
 */
#include "driver/ddvideo/overlay/unit_overlay.h"

#include <iterator>

#include "driver/chip/registers.h"
#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/core/vectors.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/primary.h"
#include "driver/display/colour_adjust.h"
#include "driver/display/head_table.h"
#include "driver/display/palette.h"
#include "driver/memory/resource.h"

// ---- Scaling --------------------------------------------------------------------------------------------------------

// Positions have 14 bits behind the point.
BOOL OverlayScale(const OverlayPlace& place, BOOL mayFilter, uint32_t columnsAtOnce, uint32_t linesAtOnce,
                  OverlayScaling* scaling) {
  constexpr uint32_t kOne = 1u << 14;
  const uint32_t lines = static_cast<uint32_t>(RectHeight(place.source)) * linesAtOnce;
  const auto height = static_cast<uint32_t>(RectHeight(place.whole)),
             to = static_cast<uint32_t>(RectWidth(place.whole));
  const auto from = static_cast<uint32_t>(RectWidth(place.source));
  // One line too many is accepted because cropping rounds down: 240 lines shown doubled with 101
  // output lines hidden at the top leave 190 source lines, so 380 for a height of 379.
  if (!to || !from || (lines != height && lines != height + 1)) return FALSE;
  // With filtering, the first and last columns of both sides are laid on each other, hence the one
  // taken from both widths: 640 columns on 1280 give a step of 639 * 16384 / 1279 = 8185.
  const uint32_t k = columnsAtOnce, f = mayFilter && k * from != to && to >= 3;
  const uint32_t step = ((from - f) << 14) / (to - f);
  uint32_t carry = 0;
  // The truncated step can fall short of the film's last column over a wide picture. The same
  // position is computed with 20 bits behind the point, and if it lands in a later column the step
  // grows by one. Example: 999 columns on 1000 give 16367, which ends in column 997, while the
  // finer sum ends in 998; 16368 gets there too.
  if (!f) carry = (((((from << 20) / to) * (to - 1)) >> 6) & 0x3FFC000) > (((to - 1) * step) & ~(kOne - 1));
  const uint32_t whole = step * k + carry;
  // More than one source column for each fetch would make the film narrower, which the unit can't
  // do.
  if (whole > kOne) return FALSE;

  const auto hidden = static_cast<uint32_t>(place.destination.left - place.whole.left);
  // n is the index of the last fetch that can be seen, counted from the left edge of the whole
  // picture, hidden columns included.
  const uint32_t n = static_cast<uint32_t>(place.destination.right - place.whole.left - 1) / k, end = n * step * k;
  const auto width = static_cast<uint32_t>(RectWidth(place.destination));
  const uint32_t first = static_cast<uint32_t>(place.source.left) << 14;
  if (whole == kOne) {
    // A step of a whole column has no room in its register. What is missing is made up for at the start.
    scaling->step = (kOne - 1) * 4;
    // Example: 640 columns unscaled give n = 639, so the start is 639/16384 of a column, and 639
    // steps of 16383/16384 end exactly at column 639.
    scaling->start = first + hidden / k * (kOne - 1) - n * (kOne - 1) + end;
    scaling->end = first + end;
  } else {
    scaling->step = whole * 4;
    scaling->start = first + (step + carry) * hidden;
    scaling->end = (width - 1) / k * whole + scaling->start;
  }
  // Two more bits behind the point, as for the step above: 16 in total, so a step below one column
  // stays under 65536.
  scaling->start *= 4;
  scaling->end *= 4;
  scaling->filters = f;
  return TRUE;
}

SIZEL ShownSize(const CPdev* pdev) {
  SIZEL size = DdDesktopSize(pdev);
  if (pdev->transform.active) DrawContextMapSize(pdev->transform, &size);
  return size;
}

RECTL OverlayWindow(const CPdev* pdev, const COverlayParams& params, PresenterFrame* frame) {
  RECTL window = params.destination;
  const C2dRenderContext& shown = pdev->transform;
  // The division moves the flag FlipX down to bit 0 and the one above it to bit 1, which is how
  // frame->flips counts them.
  frame->flips = params.flags / COverlayParams::FlipX & 3;
  if (!shown.active) return window;
  if (shown.flags & kTransformMoves) {
    Transform2dRect(shown, &window, nullptr, FALSE);
    frame->rotation = shown.flags & kTransformQuarter         ? 1
                      : shown.flags & kTransformHalf          ? 2
                      : shown.flags & kTransformThreeQuarters ? 3
                                                              : 0;
  }
  // Exclusive or, because a film mirrored by its player and once more by the desktop comes out
  // unmirrored.
  if (shown.flags & kTransformFlipX) frame->flips ^= 1;
  if (shown.flags & kTransformFlipY) frame->flips ^= 2;
  return window;
}

namespace {

// Weights of eight neighbours, for each sixteenth of a column up to a half: a sign and ten bits.
constexpr uint16_t kTaps[64] = {
    1025, 3, 1059, 1015, 44,  1029, 0, 1025,  //
    1025, 5, 1084, 990,  97,  1035, 0, 1025,  //
    1025, 6, 1100, 949,  161, 1043, 0, 1025,  //
    1025, 7, 1109, 894,  233, 1052, 1, 1025,  //
    1025, 6, 1112, 827,  313, 1062, 1, 1025,  //
    1025, 6, 1110, 750,  398, 1073, 2, 1025,  //
    1025, 5, 1104, 666,  487, 1084, 3, 1025,  //
    1025, 4, 1095, 577,  577, 1095, 4, 1025};

// The two lowest bits of each ten-bit channel. A key's upper bound has them set, so that a byte of
// 200 matches everything from 800 to 803.
constexpr uint32_t kStepsOfByte = 0x300C03;  // the units compare ten bits of each channel

// The unit takes the last position, not the one behind it: columns 100 to 740 become first 100 and
// last 739. The masks keep a value from spilling into the other half.
uint32_t SpanWord(LONG first, LONG end) {
  return (static_cast<uint32_t>(end - 1) & kOverlayPlaceMask) << kOverlayLastShift |
         (static_cast<uint32_t>(first) & kOverlayPlaceMask);
}

struct Bytes { int32_t red, green, blue; };

// Widens and bounds the bytes, then puts them into the upper eight of each channel's ten bits.
// Without the bounds, 254 + 2 would carry into the neighbouring channel.
constexpr uint32_t KeyWord(const Bytes& colour, int32_t wider) {
  const auto bounded = [wider](int32_t value) {
    value += wider;
    return static_cast<uint32_t>(value < 0 ? 0 : value > 255 ? 255 : value);
  };
  return bounded(colour.red) << 22 | bounded(colour.green) << 12 | bounded(colour.blue) << 2;
}

// As desktops have it that are shown grey.
uint32_t GreyWord(const Bytes& colour) {
  const auto channel = [](int32_t value) { return static_cast<uint32_t>(value); };
  // The two lowest bits are cleared to give the same form as KeyWord; KeyFor sets them again for
  // the upper bound.
  return DeepColour(channel(colour.red) << 16 | channel(colour.green) << 8 | channel(colour.blue), true) &
         ~kStepsOfByte;
}

// Brings a channel of another width to eight bits. Channels of four to seven bits repeat their top
// bits at the bottom, so that full stays full: 31 of five bits gives 248 | 7 = 255. Wider ones
// lose their lowest bits, and an absent channel counts as 0.
int32_t ByteOf(uint32_t pixel, uint32_t mask, uint32_t shift) {
  const auto bits = static_cast<uint32_t>(__builtin_popcount(mask));
  if (!bits) return 0;
  const uint32_t value = (pixel & mask) >> shift;
  return static_cast<int32_t>(bits >= 8 ? value >> (bits - 8) : value << (8 - bits) | value >> (2 * bits - 8));
}

Bytes ColorKeyToRgb(const CFormatDesc& format, uint32_t pixel) {
  // Y lies in bits 16 to 23, U in 8 to 15, V in 0 to 7. The factors are 256ths and the 128 rounds:
  // Y = 235 without colour gives (298 * 219 + 128) >> 8 = 255. Y above that range gives more than
  // 255, which KeyWord bounds.
  if (format.formatClass == kFormatYuv) {
    const int32_t light = 298 * (static_cast<int32_t>(pixel >> 16 & 0xFF) - 16);
    const int32_t u = static_cast<int32_t>(pixel >> 8 & 0xFF) - 128, v = static_cast<int32_t>(pixel & 0xFF) - 128;
    return {(light + 409 * v + 128) >> 8, (light - 100 * u - 208 * v + 128) >> 8, (light + 516 * u + 128) >> 8};
  }
  if (format.formatClass != kFormatRgb) return {0, 0, static_cast<int32_t>(pixel & 0xFF)};  // an index counts as blue
  return {ByteOf(pixel, format.masks.red, format.shifts.red), ByteOf(pixel, format.masks.green, format.shifts.green),
          ByteOf(pixel, format.masks.blue, format.shifts.blue)};
}

// 0 when the request is refused.
uint32_t AskMiniport(CPdev* pdev, OverlayUnitFunction function, uint32_t question) {
  // The result starts at 0, so a refused query in Create reads as a unit that needs no doubled
  // columns.
  uint32_t result = 0, reply = 0;
  const OverlayUnitRequest request = {function, &question, sizeof(question), &result, sizeof(result)};
  return MiniportRequest(pdev->miniport, kRequestOverlayUnit, &request, &reply) ? result : 0;
}
void OverlayBandwidthNotify(CPdev* pdev, uint32_t shown) { AskMiniport(pdev, kOverlayShown, shown); }

}  // namespace

// ---- The unit -------------------------------------------------------------------------------------------------------

uint32_t CFlipOverlay::Read(uint32_t offset) const { return RegRead(pdev->adapter, offset); }
void CFlipOverlay::Write(uint32_t offset, uint32_t value) const { RegWrite(pdev->adapter, offset, value); }

BOOL CFlipOverlay::Create(CSurface* film, uint32_t viewLines) {
  BOOL ok = FALSE;
  width = film->width;
  // ok is FALSE beforehand, so the test below also catches an allocation that gave null and ran no
  // constructor.
  flips = new COverlayFlipController(pdev->adapter, unit, &ok);
  if (!ok) return FALSE;
  constexpr uint32_t kDoublesColumns = 3, kCleared = 0x8E97F;
  columnsAtOnce_ = AskMiniport(pdev, kOverlayQuery, unit) & kDoublesColumns ? 2 : 1;
  const uint32_t options = Read(OverlayPipeOptions(unit)) & ~kOverlayPipeOption;
  Write(OverlayPipeOptions(unit), columnsAtOnce_ == 2 ? options | kOverlayPipeOption : options);
  // The ramp starts switched off, which is what the initial gamma_ of 100 stands for. SetGamma
  // skips a value equal to gamma_, so the two have to agree.
  Write(PipeControl(OverlayPipe(unit)), (Read(PipeControl(OverlayPipe(unit))) & ~kCleared) | kOverlayGammaOff);

  // Such a film can be read by the unit directly, and presenter stays null; the other methods tell
  // the two ways apart by that. An output with another height needs a presenter to scale the
  // lines.
  if (film->request.column == kColumnLiveOverlay && !viewLines) {
    FlipControllerReset(flips, film, kFlipDesktop);
  } else {
    presenter = new CPresenterStream(pdev, flips, unit);
    if (!presenter) return FALSE;
    const CFormatDesc* format = FindFormatById(pdev->adapter->formats, Format::X8R8G8B8);
    // The unit stretches lines by itself, so that they needn't be longer than the film's.
    const uint32_t width = columnsAtOnce_ == 2 ? film->width / 2 + 1 : film->width,
                   height = (viewLines ? viewLines : static_cast<uint32_t>(ShownSize(pdev).cy)) + 1;
    // Each try asks for less memory: the full size, then two thirds of the columns, then half the
    // lines as well. ComputeGeometry goes by the size of the buffers that were made. For 1080
    // lines the last try has 541, enough for 540 that are shown doubled.
    if (!presenter->PresenterCreateBuffers(format, width, height, 2) &&
        !presenter->PresenterCreateBuffers(format, (width * 2 + 2) / 3, height, 2) &&
        !presenter->PresenterCreateBuffers(format, (width * 2 + 2) / 3, (height + 1) / 2, 2))
      return FALSE;
  }
  LoadTables();
  return TRUE;
}

CFlipOverlay::~CFlipOverlay() {
  // Hide still uses both objects, so it comes before the deletes; the presenter was given the flip
  // controller, so it goes first.
  Hide();
  delete presenter;
  delete flips;
}

void CFlipOverlay::LoadTables() {
  Write(OverlayClampLow(unit), 0);
  Write(OverlayClampHigh(unit), KeyWord({255, 255, 255}, 0));
  // The index is set once; the 32 words, two weights in each, then go through the same register in
  // order.
  Write(OverlayTapIndex(unit), 0);
  for (uint32_t i = 0; i < std::size(kTaps); i += 2)
    Write(OverlayTaps(unit), uint32_t{kTaps[i]} << kOverlayTapShift1 | uint32_t{kTaps[i + 1]} << kOverlayTapShift2);
}

void CFlipOverlay::SetGamma(int32_t percent) {
  constexpr int32_t kNone = 100;
  // Values below 1 are ignored, which also keeps the division below from meeting a zero.
  if (percent == gamma_ || percent < 1) return;
  gamma_ = percent;
  const uint32_t control = Read(PipeControl(OverlayPipe(unit)));
  if (percent == kNone) {
    Write(PipeControl(OverlayPipe(unit)), control | kOverlayGammaOff);
    return;
  }
  Write(OverlayGammaIndex(unit), 0);
  for (uint32_t i = 0; i < 256; ++i) {
    // Example: at 200 percent the exponent is 0.5, so entry 64 becomes 256 * 0.5 = 128.
    const auto light = static_cast<uint32_t>(256 * Power(i / 256.0, 100.0 / percent));
    Write(OverlayGammaRed(unit), light << kOverlayGammaShift);
    Write(OverlayGammaGreen(unit), light << kOverlayGammaShift);
    // Blue comes last because its write carries the bit that moves on to the next entry.
    Write(OverlayGammaBlue(unit), light << kOverlayGammaShift | kOverlayGammaNext);
  }
  // The ramp is switched on after it has been filled, so that no half-loaded one is set in use by
  // this call.
  Write(PipeControl(OverlayPipe(unit)), control & ~kOverlayGammaOff);
}

void CFlipOverlay::WriteScaler(const RECTL& source, const OverlayScaling& scaling) {
  constexpr uint32_t kWide = 64;  // columns, from which on the miniport wants to know
  uint32_t control =
      Read(PipeControl(OverlayPipe(unit))) & ~(kOverlayFilters | kOverlayDoublesLines | kOverlayDoublesColumns);
  if (scaling.filters) control |= kOverlayFilters;
  if (linesAtOnce_ == 2) control |= kOverlayDoublesLines;
  if (columnsAtOnce_ == 2) control |= kOverlayDoublesColumns;
  // The old count has to be read before the register is overwritten below. It decides whether the
  // miniport hears of the change: from 720 to 48 columns it does, from 720 to 640 it doesn't.
  const uint32_t before = (Read(OverlayLastColumn(unit)) >> 16) + 1, columns = static_cast<uint32_t>(source.right);
  Write(OverlayStep(unit), scaling.step);
  Write(PipeControl(OverlayPipe(unit)), control);
  Write(OverlaySourceStart(unit), scaling.start);
  Write(OverlaySourceEnd(unit), scaling.end);
  Write(OverlayLastColumn(unit), static_cast<uint32_t>(source.right - 1) << 16);
  Write(OverlayFirstLine(unit), static_cast<uint32_t>(source.top));
  Write(OverlayEndLine(unit), static_cast<uint32_t>(source.bottom));
  // While the film is hidden nothing is reported here, since TurnOn does that.
  if (isShown_ && (before >= kWide) != (columns >= kWide)) OverlayBandwidthNotify(pdev, TRUE);
}

bool CFlipOverlay::IsInterlaced() const { return pdev->shared->pipeTimings[unit].scanFlags & 1; }

void CFlipOverlay::WriteDestination(const RECTL& destination) {
  Write(OverlayColumns(unit), SpanWord(destination.left, destination.right));
  Write(OverlayLines(unit), SpanWord(destination.top, destination.bottom) | (IsInterlaced() ? kOverlayInterlaced : 0));
}

// Update calls this after scaler, place and key have been written. The wait keeps the unit from
// becoming visible before the first picture has been taken.
void CFlipOverlay::TurnOn() {
  while (FlipControllerIsPending(flips, nullptr, kFlipDesktop)) KernelPause("first picture of a film");
  Write(OverlayMixer(unit), Read(OverlayMixer(unit)) | kOverlayVisible);
  Write(PipeControl(OverlayPipe(unit)), Read(PipeControl(OverlayPipe(unit))) | kPipeEnable);
  isShown_ = TRUE;
  OverlayBandwidthNotify(pdev, TRUE);
}

void CFlipOverlay::Hide() {
  // This makes repeated calls harmless to the pipe and the flip controller: the destructor, Update
  // and ReleaseSurface call it without asking first.
  if (!isShown_) return;
  uint32_t output;
  const uint32_t pipe = OverlayPipe(unit);
  // Another head may have got the pipe for an output meanwhile.
  if (!FindOutputOfPipe(pdev->adapter->headTable, pipe, 0, &output))
    Write(PipeControl(pipe), Read(PipeControl(pipe)) & ~kPipeEnable);
  FlipControllerWaitVblank(flips);
  Write(OverlayMixer(unit), Read(OverlayMixer(unit)) & ~kOverlayVisible);
  // The presenter's mode is turned off before the flip controller under it is reset.
  if (presenter) presenter->PresenterSetMode(kPresenterOff);
  FlipControllerReset(flips, nullptr, kFlipDesktop);
  isShown_ = FALSE;
  OverlayBandwidthNotify(pdev, FALSE);
}

// ---- What is shown --------------------------------------------------------------------------------------------------

void CFlipOverlay::SetViewport(const RECTL& desktop, const RECTL& output) {
  if (RectEqual(desktop, desktop_) && RectEqual(output, output_)) return;
  desktop_ = desktop;
  output_ = output;
  // Nothing is written here; the next Update recomputes the place and writes all of it.
  isFresh_ = TRUE;
}

CFlipOverlay::Key CFlipOverlay::KeyFor(const COverlayParams& params) const {
  // The desktop's key wins if both flags are set, because the unit has one pair of key registers.
  if (params.flags & COverlayParams::DestinationKey) {
    const CFormatDesc* format = FindFormatById(pdev->adapter->formats, pdev->aggregate->primaryFormat);
    Bytes low = ColorKeyToRgb(*format, params.destinationKey.low),
          high = ColorKeyToRgb(*format, params.destinationKey.high);
    if (pdev->transform.active && pdev->transform.flags & kTransformGrey)
      return {Key::Desktop, GreyWord(low), GreyWord(high) | kStepsOfByte};
    return {Key::Desktop, KeyWord(low, 0), KeyWord(high, 0) | kStepsOfByte};
  }
  if (params.flags & COverlayParams::SourceKey) {
    const CFormatDesc& format = *params.surface->format;
    // Where the engine has computed the film's colours, they aren't exactly these.
    const int32_t tolerance = format.formatClass == kFormatRgb && format.bitsPerPixel == 32 ? 0 : 2;
    // Example: with a tolerance of 2, a channel of 100 matches 98 to 102, which is 392 to 411 in
    // ten bits.
    return {Key::Film, KeyWord(ColorKeyToRgb(format, params.sourceKey.low), -tolerance),
            KeyWord(ColorKeyToRgb(format, params.sourceKey.high), tolerance) | kStepsOfByte};
  }
  // The default key spans the whole range of colours and has no kind, so Update leaves the source
  // key bit off.
  return {};
}

// FALSE: nothing of the film can be seen.
BOOL CFlipOverlay::ComputeGeometry(const COverlayParams& params, OverlayPlace* place, PresenterFrame* frame) const {
  RECTL whole = OverlayWindow(pdev, params, frame);
  RECTL seen = whole;
  const bool isPart = desktop_.right > desktop_.left;
  const SIZEL size = ShownSize(pdev);
  if (!RectIntersectWith(&seen, isPart ? desktop_ : RECTL{0, 0, size.cx, size.cy})) return FALSE;
  if (isPart) {
    const auto map = [this](RECTL* r) {
      const auto scale = [](LONG at, LONG from, LONG fromSize, LONG to, LONG toSize) {
        // The product is formed in 64 bits before dividing. With a desktop part of 1920 columns on
        // 1280, position 960 becomes 640.
        return to + (fromSize == toSize ? at - from : static_cast<LONG>(int64_t{at - from} * toSize / fromSize));
      };
      const LONG width = RectWidth(desktop_), height = RectHeight(desktop_);
      const LONG newWidth = RectWidth(output_), newHeight = RectHeight(output_);
      *r = {scale(r->left, desktop_.left, width, output_.left, newWidth),
            scale(r->top, desktop_.top, height, output_.top, newHeight),
            scale(r->right, desktop_.left, width, output_.left, newWidth),
            scale(r->bottom, desktop_.top, height, output_.top, newHeight)};
    };
    // Both rectangles go through the same mapping edge by edge, so edges that coincided before
    // still do, and MoveTo can compare them.
    map(&whole);
    map(&seen);
  }
  if (columnsAtOnce_ == 2 && seen.left & 1) {
    // Pairs of columns begin at even ones.
    const LONG end = isPart ? output_.right : size.cx;
    // The film moves one column to the right: 101 to 741 becomes 102 to 742. At the output's edge
    // the right side stays, and a single last column leaves nothing to show.
    RectOffset(&whole, 1, 0);
    seen = {seen.left + 1, seen.top, seen.right < end ? seen.right + 1 : end, seen.bottom};
    if (seen.left >= seen.right) return FALSE;
  }
  place->destination = seen;
  // Just the columns keep their hidden parts. Hidden lines are left out of the source instead, as
  // the unit's scaler has no start for lines.
  place->whole = {whole.left, seen.top, whole.right, seen.bottom};
  if (!presenter) {
    const LONG lines = RectHeight(whole) > RectHeight(params.source) + 1 ? 2 : 1;  // for each of the film
    place->source = params.source;
    // Output lines are turned into film lines: with each shown twice, 100 hidden at the top skip
    // 50 of the film. The bottom's difference is zero or negative.
    place->source.top += (seen.top - whole.top) / lines;
    place->source.bottom += (seen.bottom - whole.bottom) / lines;
    return place->source.top < place->source.bottom;
  }

  const CSurface* buffer = presenter->buffers[0];
  // A buffer with too few lines is drawn at half height, and the unit shows each line twice.
  const LONG lines = RectHeight(seen) > static_cast<LONG>(buffer->height) ? 2 : 1;
  const LONG columns = RectWidth(whole) > 1 ? RectWidth(whole) / static_cast<LONG>(columnsAtOnce_) : 1;
  const LONG width = columns < static_cast<LONG>(buffer->width) ? columns : static_cast<LONG>(buffer->width);
  // The buffer holds the film's full width even where columns are hidden; the scaler's start skips
  // those. The lines are rounded up so that an odd last one is covered.
  place->source = frame->drawn = {0, 0, width, (RectHeight(seen) + lines - 1) / lines};
  frame->source = params.source;
  // Relative to the first visible line, so the top is negative when the film begins above it: 100
  // hidden lines give -100, or -50 when doubled.
  frame->window = {0, (whole.top - seen.top) / lines, width, (whole.bottom - seen.top + lines - 1) / lines};
  return TRUE;
}

void CFlipOverlay::SetBlend(BOOL on, uint32_t alpha) {
  // Merely remembers what Update has just written to the mixer.
  blends_ = on;
  alpha_ = alpha;
}

// Films that change without their player.
BOOL CFlipOverlay::SetFieldMode(const COverlayParams& params) {
  const BOOL isCaptured = (params.surface->surfaceFlags & kSurfaceOfVideoPort) != 0;
  const BOOL flipsItself = (params.flags & COverlayParams::AutoFlip) != 0;
  if (!presenter) return TRUE;
  if (isCaptured && flipsItself) return FALSE;  // the port does it
  constexpr uint32_t kParameter = 20;
  return presenter->PresenterSetMode(isCaptured    ? kPresenterRunsLists
                                     : flipsItself ? kPresenterRunsLists4
                                                   : kPresenterOff,
                                     kParameter);
}

BOOL CFlipOverlay::Update(const COverlayParams& params, const FilmPicture& picture) {
  DevLockExpect(pdev->adapter);
  OverlayPlace place;
  PresenterFrame frame;
  if (!params.shown || !ComputeGeometry(params, &place, &frame)) {
    Hide();
    // What the registers held counts as lost while the film is hidden, so its return writes
    // everything. Having nothing to show is a success.
    isFresh_ = TRUE;
    return TRUE;
  }
  const Key key = KeyFor(params);
  // Filtering would mix the key colour with its neighbours, and the mixed pixels would no longer
  // match the key.
  frame.isFiltered = key.kind != Key::Film;
  frame.Picture() = picture;
  const uint32_t linesAtOnce = RectHeight(place.whole) > RectHeight(place.source) ? 2 : 1;
  OverlayScaling scaling;
  if (!OverlayScale(place, frame.isFiltered, columnsAtOnce_, linesAtOnce, &scaling)) return FALSE;

  // Read before SetFieldMode, which may change it; a changed mode makes the whole state count as
  // new.
  const uint32_t modeBefore = presenter ? presenter->record->mode : kPresenterOff;
  if (!SetFieldMode(params)) return FALSE;
  // The output's fields take their lines with each flip.
  const uint32_t parityBefore = flips->defaultParity, parity = IsInterlaced() && !(place.destination.top & 1);
  const bool isNew =
      isFresh_ || !isShown_ || (presenter && presenter->record->mode != modeBefore) || parity != parityBefore;
  // Set before Flip, which hands its picture to this controller, and put back if that fails.
  flips->defaultParity = parity;
  if (isNew || !(frame == frame_) || params.surface->surfaceFlags & kSurfaceNewFilm) {
    const PresenterFrame before = frame_;
    // Flip starts from frame_, so the new frame has to be there first. On failure the old one
    // returns, as it is still what the output shows.
    frame_ = frame;
    if (!Flip(picture, !isShown_)) {
      frame_ = before;
      flips->defaultParity = parityBefore;
      return FALSE;
    }
  }
  const BOOL blends = (params.flags & COverlayParams::Alpha) != 0;
  if (isNew || !(place == place_)) {
    // The new picture belongs to the new place.
    while (FlipControllerIsPending(flips, nullptr, kFlipDesktop)) KernelPause("picture of a film that moves");
    if (isNew || !(scaling == scaling_) || linesAtOnce != linesAtOnce_ || RectNotEqual(place.source, place_.source)) {
      linesAtOnce_ = linesAtOnce;
      scaling_ = scaling;
      WriteScaler(place.source, scaling);
    }
    WriteDestination(place.destination);
    place_ = place;
  }
  if (isNew || !(key == key_) || blends != blends_ || params.alpha != alpha_) {
    // These fields are rebuilt from nothing; the mixer's other bits, such as the visible one, are
    // kept.
    constexpr uint32_t kOurs = kOverlayBlends | kOverlayConstantAlpha | kOverlaySourceKey | 0xFF << kOverlayAlphaShift;
    uint32_t mixer = Read(OverlayMixer(unit)) & ~kOurs;
    if (key.kind == Key::Film) mixer |= kOverlaySourceKey;
    if (blends) {
      mixer = (mixer & ~kOverlayOpaque) | kOverlayBlends;
      if (params.alpha != COverlayParams::kAlphaOfPixels)
        mixer |= kOverlayConstantAlpha | (params.alpha & 0xFF) << kOverlayAlphaShift;
    }
    Write(OverlayKeyLow(unit), key.low);
    Write(OverlayKeyHigh(unit), key.high);
    Write(OverlayMixer(unit), mixer);
    key_ = key;
    SetBlend(blends, params.alpha);
  }
  // Cleared after the registers have been written, so an earlier failure leaves the next Update to
  // do everything.
  isFresh_ = FALSE;
  if (!isShown_) TurnOn();
  return TRUE;
}

BOOL CFlipOverlay::MoveTo(LONG x, LONG y) {
  // The place must be one that Update has written without a viewport or a transform, since x and y
  // are used here as output positions unchanged.
  if (!isShown_ || isFresh_ || !presenter || desktop_.right || pdev->transform.active) return FALSE;
  const RECTL &old = place_.destination, &whole = place_.whole;
  const LONG right = x + RectWidth(old), bottom = y + RectHeight(old);
  // Pairs of columns need an even x. On an interlaced output the line must stay odd or even, as
  // the parity for flips was chosen from it: from 100 to 102 is possible, to 103 isn't.
  if ((columnsAtOnce_ == 2 && x & 1) || (IsInterlaced() && (y ^ old.top) & 1)) return FALSE;
  // A film that is cut at an edge would need other source lines or another start, not just new
  // positions.
  const bool wasWhole = old.left == whole.left && old.right == whole.right && !frame_.window.top &&
                        frame_.window.bottom == frame_.drawn.bottom;
  if (!wasWhole || x < 0 || y < 0 || right > pdev->width || bottom > pdev->height) return FALSE;
  place_.destination = place_.whole = {x, y, right, bottom};
  WriteDestination(place_.destination);
  return TRUE;
}

BOOL CFlipOverlay::Flip(const FilmPicture& picture, BOOL atOnce) {
  // Works on a copy, so that frame_ still names the picture on the output if the flip fails.
  PresenterFrame frame = frame_;
  frame.Picture() = picture;
  if (presenter) {
    if (!presenter->PresenterStreamPresent(frame, atOnce)) {
      isFresh_ = TRUE;  // the miniport may have lost its lists
      return FALSE;
    }
  } else {
    while (FlipControllerIsPending(flips, nullptr, kFlipDesktop)) KernelPause("flip of a film");
    ScreenFlip flip = {picture.film};
    if (atOnce) flip.flags |= ScreenFlip::Immediate;
    if (!FlipControllerRequest(flips, flip)) return FALSE;
  }
  frame_ = frame;
  return TRUE;
}

BOOL CFlipOverlay::IsSurfaceBusy(const CSurface* film) const {
  return presenter ? presenter->Holds(film) : FlipControllerIsPending(flips, film, kFlipDesktop);
}

void CFlipOverlay::ReleaseSurface(const CSurface* film) {
  // The unit may be reading this film, so it is hidden before the memory goes. Otherwise, without
  // a presenter, an unfinished flip has to end first.
  if (frame_.film == film) {
    Hide();
    frame_.film = nullptr;
    isFresh_ = TRUE;
  } else if (!presenter) {
    while (FlipControllerIsPending(flips, film, kFlipDesktop)) KernelPause("flip from a film that goes");
  }
  if (presenter) presenter->Forget(film);
}

BOOL CFlipOverlay::SetColorControls(const ColorAdjustBlock& colours) {
  SetGamma(colours.gamma);
  // Gamma belongs to the pipe and has been set by now; the other controls need the presenter's
  // painter, so a film shown from its own memory reports FALSE.
  if (!presenter) return FALSE;
  presenter->painter.SetColours(colours);
  // The current picture is drawn again at once, since a paused film would otherwise keep its old
  // colours.
  return !isShown_ || Flip(frame_.Picture(), TRUE);
}
