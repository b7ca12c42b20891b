/*
 * Brings the fields of the video port into buffers in video memory, with the lines that an output
 * scans as its clock. Pass moves the time on: Begin picks a field's buffer and holds its address
 * and layout, Write stores the lines that are due by then, and at the end of the period now_
 * becomes last_. Store only changes registers, so switching the unit on or off takes effect at the
 * next Pass. isBetween_ makes that Pass start a field from its first line.
 */
#include "host/board/capture.h"

#include <algorithm>

#include "host/board/image.h"

namespace host::chip {

void Capture::Plug(PortSignal signal) {
  signal_ = std::move(signal);
  isBetween_ = true;
}

uint32_t Capture::Load(uint32_t offset) const {
  if (offset != kCaptureStatus) return Register(offset);
  // A field that goes nowhere reads as buffer 0; the status word alone can't tell the two apart.
  const uint32_t buffer = now_.buffer == kNoBuffer ? 0 : now_.buffer;
  return (now_.number & 1 ? kCaptureOddField : 0) | buffer << kCaptureFillingShift;
}

void Capture::Store(uint32_t offset, uint32_t value) {
  constexpr uint32_t kKnown = kCaptureOn | kCaptureScales | kCaptureInterleaves | kCaptureStarted | kCaptureNarrow |
                              kCaptureDoubleClock | CaptureFieldBit(0) | CaptureFieldBit(1) | CaptureFieldBit(2) |
                              CaptureFieldBit(3);
  if (offset == kCaptureControl && value & ~kKnown) Stop("the capture unit doesn't know all bits of 0x%08X", value);
  Register(offset) = value;
}

bool Capture::Pass(uint32_t lines) {
  if (!(Register(kCaptureControl) & kCaptureOn)) {
    isBetween_ = true;
    return false;
  }
  if (isBetween_) Begin();
  passed_ += lines;
  constexpr uint32_t kPause = 8;  // of the time, one part
  const uint32_t time = signal_.period - signal_.period / kPause;
  // The picture takes about seven eighths of the period. With 288 lines and a period of 1300, time
  // is 1138, so 569 scanned lines bring 144 lines of the field. The minimum holds the count during
  // the pause.
  Write(std::min(uint64_t{passed_} * signal_.lines / time, uint64_t{signal_.lines}));
  if (passed_ < signal_.period) return false;
  // Time beyond the period is dropped: one call ends at most one field, however many lines it
  // passes.
  passed_ = 0;
  last_ = now_;
  ++now_.number;
  Begin();
  return true;
}

bool Capture::PassToEnd() { return Pass(signal_.period - std::min(passed_, signal_.period)); }

// Buffers take turns. Where lines lie two apart, each one has the lines of one kind of field.
void Capture::Begin() {
  if (isBetween_) passed_ = 0;
  isBetween_ = false;
  written_ = 0;
  const uint32_t enabled = Register(kCaptureEnabled), before = now_.buffer;
  const bool interleaves = Register(kCaptureControl) & kCaptureInterleaves;
  now_.buffer = kNoBuffer;
  for (uint32_t i = 1; i <= kCaptureBuffers; ++i) {
    // The search starts behind the last buffer and comes to that one at the end, so a single
    // enabled buffer can be filled again. After kNoBuffer it starts at buffer 0.
    const uint32_t buffer = ((before == kNoBuffer ? kCaptureBuffers - 1 : before) + i) % kCaptureBuffers;
    if (!(enabled & CaptureBufferOn(buffer))) continue;
    const uint32_t address = Register(CaptureAddress(buffer));
    if (!(Register(kCaptureControl) & CaptureFieldBit(buffer)) != !(address & kCaptureOddLines))
      Stop("address and control word of the capture unit have buffer %u for other lines", buffer);
    if (interleaves && !(address & kCaptureOddLines) != !(now_.number & 1)) continue;
    now_.buffer = buffer;
    address_ = address;
    layout_ = Register(CaptureSurface(buffer));
    return;
  }
}

void Capture::Write(uint32_t end) {
  const uint32_t control = Register(kCaptureControl);
  end = std::min(end, Register(kCaptureHeight));
  if (now_.buffer == kNoBuffer || !(Register(kCaptureEnabled) & CaptureBufferOn(now_.buffer)) || written_ >= end)
    return;
  const Image image(memory_, address_ & ~kCaptureOddLines, layout_, 0, revision_);
  if (image.bits != 16)
    Stop("the capture unit can't write pixels of %u bits (layout word 0x%08X)", image.bits, layout_);
  const bool isLumaFirst = layout_ & kScanYuy2, interleaves = control & kCaptureInterleaves;
  const uint32_t step = (control & (kCaptureScales | kCaptureNarrow)) == (kCaptureScales | kCaptureNarrow) ? 2 : 1;
  const uint32_t columns = signal_.columns / step;
  // A draw routine must leave at least this many samples, since the loop below indexes them
  // without a check.
  samples_.resize(signal_.columns);
  for (; written_ < end; ++written_, ++lines_) {
    if (signal_.draw) signal_.draw(now_.number, written_, samples_);
    else std::fill(samples_.begin(), samples_.end(), FieldSample(now_.number));
    const uint32_t row = interleaves ? 2 * written_ + (now_.number & 1) : written_;
    for (uint32_t x = 0; x < columns;) {
      uint32_t count = columns - x;
      uint8_t* data = image.Ahead(x, row, 0, count);
      for (uint32_t i = 0; i < count; ++i, ++x, data += 2) {
        // Two pixels share their colours, those of the first.
        const YuvSample &own = samples_[x * step], &first = samples_[(x & ~1u) * step];
        // With kScanYuy2 a pair lies as y0 u y1 v, otherwise as u y0 v y1. At step 2, pixel 3
        // takes y from sample 6 and v from sample 4.
        data[!isLumaFirst] = own.y;
        data[isLumaFirst] = x & 1 ? first.v : first.u;
      }
    }
  }
}

}  // namespace host::chip
