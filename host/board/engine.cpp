/*
 * Carries out what register writes ask of the drawing engine. Write stores the word first and
 * then, depending on the register, starts a 2D operation, a depth clear or a resolve of fragments,
 * or passes the word on to a texture unit, the combiner, the fog or the corners. 2D operations
 * take their parameters from the registers, so these must be written before the word that starts
 * one. Execute picks the pixel type from the target's element size, and the operation then clips
 * and writes through a Mix.
 */
#include "host/board/engine.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/board.h"

namespace host::chip {

namespace {

int32_t LowHalf(uint32_t word) { return static_cast<int16_t>(word); }
int32_t HighHalf(uint32_t word) { return static_cast<int16_t>(word >> 16); }

constexpr uint32_t Repeated(uint32_t bit) { return bit & 1 ? ~0u : 0; }

// The engine moves pixel after pixel. With a good direction that is a block copy; with a bad one pixels are read after
// they have been overwritten, and the picture shows it.
template <typename Pixel>
void CopyInOrder(Pixel* to, const Pixel* from, uint32_t count, bool backward) {
  // memmove gives the same result when the runs don't overlap, or when each pixel is read before
  // the copy overwrites it. Otherwise the loops must stay: going forward with `to` one pixel after
  // `from`, A B C arrives as A A A, since each read sees the pixel just written.
  bool isSafe = to + count <= from || from + count <= to || (backward ? to >= from : to <= from);
  if (isSafe) {
    memmove(to, from, count * sizeof(Pixel));
  } else if (backward) {
    for (uint32_t i = count; i-- > 0;) to[i] = from[i];
  } else {
    for (uint32_t i = 0; i < count; ++i) to[i] = from[i];
  }
}

}  // namespace

// The table's bits 3 to 0 answer for source and target both set, source only, target only and
// neither. 0xC therefore copies the source, and 0x6 is an exclusive or. Higher bits are ignored,
// which lets callers pass the control word shifted but not masked.
Mix::Mix(uint32_t table, uint32_t mask)
    : both(Repeated(table >> 3)),
      sourceOnly(Repeated(table >> 2)),
      targetOnly(Repeated(table >> 1)),
      none(Repeated(table)),
      mask(mask) {}

template <typename Pixel>
bool Mix::IsPlainCopy() const {
  return both && sourceOnly && !targetOnly && !none && static_cast<Pixel>(mask) == static_cast<Pixel>(~0u);
}

Engine::Engine(VideoMemory& memory, uint32_t revision) : memory_(memory), revision_(revision) {
  registers_[kPktWriteMask] = ~0u;
}

void Engine::Write(uint32_t index, uint32_t value, bool isInFrame) {
  registers_[index] = value;
  painter_.reset();
  // Before the operations below, so that pixels which a resolve adds to drawn_ wait for a later
  // delivery. Deliver itself looks at bits 8 and 9 for the kinds to drop.
  if (index == kPktControl && (value & 15) >= 6 && (value & 15) <= 7) drawn_.Deliver(value);
  // These registers mirror the ones from kPktSource on: the value is stored there too, where the
  // operations read it, and the write starts the operation.
  if (index >= kPktDrawSource && index <= kPktDrawColour) {
    registers_[index - kPktDrawSource + kPktSource] = value;
    Execute();
  } else if (index == kPktControl && (value & (kControlOperation | kControlNoOperation)) == kOperationClearDepth) {
    ClearDepth();
  } else if (index == kPktControl && (value & kControlOperation) == kOperationResolve) {
    ResolveFragments();
  } else if (index >= kPktUnitFilter && index < kPktUnitFilter + units_[0].words.size()) {
    units_[unit_].words[index - kPktUnitFilter] = value;
  } else if (index >= kPktUnitControl && index < kPktUnitControl + units_.size()) {
    unit_ = index - kPktUnitControl;
    units_[unit_].control = value;
  } else if ((index >= kPktStageAlphaInput && index <= kPktStageOutput) ||
             (index >= kPktStageConstants && index < kPktStageConstants + 4)) {
    combiner_.Write(index, value);
  } else if (index >= kPktFogControl && index <= kPktFogTable) {
    fog_.Write(index, value);
  } else if (index >= kPktVertex0 && index < kPktVertexX + corners_[0].size()) {
    WriteCorner(index, value, isInFrame);
  }
}

// No register says where the surface ends.
void Engine::ClearDepth() {
  const Image depths = Surface(1);
  const auto height = depthHeights.find(registers_[kPktSurface1]);
  if (height == depthHeights.end())
    Stop("a clear of the depth surface at 0x%08X, whose height nobody has told", registers_[kPktSurface1]);
  if (depths.elementBytes != 2 && depths.elementBytes != 4) Stop("a clear of depths of %u bits", depths.bits);
  // The clear reaches only addresses below this end. Each run is judged by the address of its
  // first pixel, and a skipped run isn't counted in pixels_.
  const uint32_t value = registers_[kPktDepthClear], end = depths.address + FastClearBytes(revision_);
  for (uint32_t y = 0; y < height->second; ++y) {
    for (uint32_t x = 0; x < depths.width;) {
      uint32_t count = depths.width - x;
      if (depths.Locate(x, y, 0, count) < end) {
        uint8_t* data = depths.Ahead(x, y, 0, count);
        if (depths.elementBytes == 4) std::fill_n(reinterpret_cast<uint32_t*>(data), count, value);
        else std::fill_n(reinterpret_cast<uint16_t*>(data), count, static_cast<uint16_t>(value));
        pixels_ += count;
      }
      x += count;
    }
  }
}

void Engine::ResolveFragments() {
  const auto buffer = fragments_.find(registers_[kPktSurface2]);
  if (buffer == fragments_.end()) return;
  const Image target = Surface(0), depths = Surface(1);
  const uint32_t layout = registers_[kPktSurface0 + 1];
  for (const auto& [place, parts] : buffer->second) {
    const int32_t x = place & 0xFFFF, y = place >> 16;
    uint32_t one = 1, depth = 0;
    uint8_t *pixelData = target.Ahead(x, y, 0, one), *depthData = depths.Ahead(x, y, 0, one);
    memcpy(&depth, depthData, depths.elementBytes);
    // Where the depth surface carries the mark, a pixel without it has no valid parts any more, as
    // after a clear to a value that lacks it.
    if (IsForgotten(depth)) continue;
    Colour sum = {};
    const PixelPart* largest = &parts[0];
    for (const PixelPart& part : parts) {
      const Colour colour = UnpackPixel(part.pixel, layout);
      // Each part counts by its share of the samples: with a quarter of them set, it adds a
      // quarter of its colour. Samples that no part holds add nothing.
      const int weight = __builtin_popcount(part.samples);
      for (uint32_t i = 0; i < 4; ++i) sum[i] += colour[i] * weight / (PixelPart::kSide * PixelPart::kSide);
      if (weight > __builtin_popcount(largest->samples)) largest = &part;
    }
    const uint32_t pixel = PackPixel(sum, layout, Rounding::Nearest);
    // Depths aren't averaged: the part with the most samples gives its own, the first one among
    // equals. The mark goes, as the pixel now holds a plain depth.
    depth = MarksFragments() ? largest->depth & ~kHasFragments : largest->depth;
    memcpy(pixelData, &pixel, target.elementBytes);
    memcpy(depthData, &depth, depths.elementBytes);
    drawn_.Add(DrawnPixels::kColours, Targets(), pixelData, target.elementBytes);
    drawn_.Add(DrawnPixels::kDepths, Targets(), depthData, depths.elementBytes);
  }
  fragments_.erase(buffer);
}

// Stencils of at most seven bits leave one.
bool Engine::MarksFragments() const {
  return (registers_[kPktSurface1 + 1] >> 24 & 0x3F) == 0x36 && (registers_[kPktDepthTest] >> 17 & 15) < 8;
}

Image Engine::Surface(uint32_t slot) const {
  return Image(memory_, registers_[kPktSurface0 + 2 * slot], registers_[kPktSurface0 + 2 * slot + 1], 0, revision_);
}

// Right and bottom never exceed `reach`, with or without a clip rectangle. Left and top may be
// INT32_MIN, so callers must intersect them or widen to 64 bits before subtracting.
Area Engine::Clip(int32_t reach) const {
  if (!(registers_[kPktControl] & kControlClip)) return {INT32_MIN, INT32_MIN, reach, reach};
  uint32_t first = registers_[kPktClipTopLeft], end = registers_[kPktClipBottomRight];
  return {LowHalf(first), HighHalf(first), std::min(LowHalf(end), reach), std::min(HighHalf(end), reach)};
}

void Engine::Execute() {
  uint32_t control = registers_[kPktControl];
  if ((control & kControlOperation) > kOperationExpand) return;
  // A line has no size: the same register holds the fraction of its starting point, where zeros
  // are valid.
  bool hasSize = (control & kControlOperation) != kOperationLine;
  uint32_t size = registers_[kPktSize];
  if (hasSize && ((size & 0xFFFF) == 0 || size >> 16 == 0)) return;

  // It neither sees what the 3D engine still has, nor keeps it from arriving later.
  if (!drawn_.IsEmpty()) Stop("2D operation 0x%08X while what the 3D engine has drawn is on its way", control);
  Image target = Surface(control >> kControlTargetShift & 3);
  switch (target.elementBytes) {
    case 1: return Execute<uint8_t>(target);
    case 2: return Execute<uint16_t>(target);
    case 4: return Execute<uint32_t>(target);
    default: Stop("2D operation 0x%08X on an image of %u bits", control, target.bits);
  }
}

template <typename Pixel>
void Engine::Execute(const Image& target) {
  switch (registers_[kPktControl] & kControlOperation) {
    case kOperationFill: return Fill<Pixel>(target);
    case kOperationLine: return Line<Pixel>(target);
    case kOperationCopy: return Copy<Pixel>(target);
    case kOperationExpand: return Expand<Pixel>(target);
  }
}

// ---- Fills ---------------------------------------------------------------------------------------------------------

template <typename Pixel>
void Engine::Fill(const Image& target) {
  uint32_t control = registers_[kPktControl];
  uint32_t size = registers_[kPktSize];
  int32_t left = LowHalf(registers_[kPktDestination]), top = HighHalf(registers_[kPktDestination]);
  Area area = Intersect(Clip(kEngineReach), {left, top, left + int32_t(size & 0xFFFF), top + int32_t(size >> 16)});
  Mix mix(control >> kControlMixShift, registers_[kPktWriteMask]);

  bool hasPattern = control & (kControlColourPattern | kControlMonoPattern);
  uint32_t patternX = control >> kControlPatternXShift, patternY = control >> kControlPatternYShift;
  // One line of the pattern, eight pixels. Without a pattern it stays one colour; with one it is
  // loaded anew for each line.
  Pixel row[8];
  std::fill_n(row, 8, static_cast<Pixel>(registers_[kPktColour]));

  for (int32_t y = area.top; y < area.bottom; ++y) {
    // The unsigned sum wraps, so lines above zero work too: y = -1 with patternY 0 gives row 7.
    uint32_t patternRow = (y + patternY) & 7;
    if (control & kControlColourPattern) {
      Image pattern = Surface(control >> kControlSourceShift & 3);
      if (pattern.elementBytes != sizeof(Pixel))
        Stop("a pattern of %u bits for a target of %u", pattern.bits, target.bits);
      for (uint32_t x = 0; x < 8;) {
        uint32_t count = 8 - x;
        const uint8_t* pixels = pattern.Ahead(x, patternRow, 0, count);
        memcpy(row + x, pixels, count * sizeof(Pixel));
        x += count;
      }
    } else if (control & kControlMonoPattern) {
      // Four rows to a register, the first in the lowest byte: row 5 is in the second register,
      // shifted down by 8. The loop tests only the low eight bits, with the leftmost pixel at bit
      // 7.
      uint32_t bits = registers_[kPktPatternRows0 + patternRow / 4] >> patternRow % 4 * 8;
      for (uint32_t x = 0; x < 8; ++x) row[x] = registers_[bits & (0x80 >> x) ? kPktColour : kPktBackColour];
    }

    for (int32_t x = area.left; x < area.right;) {
      uint32_t count = area.right - x;
      Pixel* to = Ahead<Pixel>(target, x, y, count);
      if (!hasPattern && mix.IsPlainCopy<Pixel>()) {
        std::fill_n(to, count, row[0]);
      } else {
        // Counted from the surface's x rather than the rectangle's left edge, so neighbouring
        // fills join without a break in the pattern.
        for (uint32_t i = 0; i < count; ++i) to[i] = mix.Apply(row[(x + i + patternX) & 7], to[i]);
      }
      x += count;
    }
  }
}

// ---- Copies --------------------------------------------------------------------------------------------------------

template <typename Pixel>
void Engine::Copy(const Image& target) {
  uint32_t control = registers_[kPktControl];
  int32_t width = registers_[kPktSize] & 0xFFFF, height = registers_[kPktSize] >> 16;
  // For a copy to the left or upwards, these coordinates name the rightmost column or the bottom
  // row, which is copied first.
  int32_t toX = LowHalf(registers_[kPktDestination]), toY = HighHalf(registers_[kPktDestination]);
  int32_t fromX = LowHalf(registers_[kPktSource]), fromY = HighHalf(registers_[kPktSource]);
  Area clip = Clip(kEngineReach);
  Mix mix(control >> kControlMixShift, registers_[kPktWriteMask]);
  bool isBackward = control & kControlRightToLeft, isUpward = control & kControlBottomToTop;

  Image source = Surface(control >> kControlSourceShift & 3);
  if (source.elementBytes != sizeof(Pixel))
    Stop("a copy from an image of %u bits to one of %u", source.bits, target.bits);
  if (source.kind == Tiling::Stream) {
    // Rows follow each other without gaps from an element on.
    source.SetPitch(width);
    fromX = registers_[kPktSource];
    fromY = 0;
  } else if ((isBackward ? fromX + 1 : fromX + width) > kEngineReach ||
             (isUpward ? fromY + 1 : fromY + height) > kEngineReach) {
    Stop("a copy from %d, %d on, %d x %d pixels", fromX, fromY, width, height);
  }

  bool hasKey = control & kControlColourKey;
  // The key shares its register with the fill colour. With a mask of zero each pixel matches, and
  // nothing is copied.
  Pixel key = registers_[kPktColour], keyMask = registers_[kPktColourMask];
  bool isPlain = mix.IsPlainCopy<Pixel>() && !hasKey;

  // Columns inside the clip rectangle, counted in the direction of the copy.
  int32_t first =
      isBackward ? std::max<int64_t>(0, int64_t{toX} - clip.right + 1) : std::max<int64_t>(0, int64_t{clip.left} - toX);
  // Going left, pixel i lands on toX - i. With toX 9, width 10 and a clip rectangle from 2 to 8, i
  // runs from 2 to 7, that is from column 7 down to 2. The 64 bits are needed because clip.left
  // may be INT32_MIN.
  int32_t end = isBackward ? std::min<int64_t>(width, int64_t{toX} - clip.left + 1)
                           : std::min<int64_t>(width, int64_t{clip.right} - toX);
  for (int32_t row = 0; row < height; ++row) {
    int32_t y = isUpward ? toY - row : toY + row;
    int32_t sourceY = isUpward ? fromY - row : fromY + row;
    if (y < clip.top || y >= clip.bottom) continue;
    for (int32_t i = first; i < end;) {
      uint32_t count = end - i;
      uint8_t *to, *from;
      if (isBackward) {
        // Behind's pointer is for the leftmost pixel of the run and so depends on count. The first
        // call lets the target limit count, the second the source; the third gets the target's
        // pointer for the final length.
        target.Behind(toX - i, y, 0, count);
        from = source.Behind(fromX - i, sourceY, 0, count);
        to = target.Behind(toX - i, y, 0, count);
      } else {
        to = target.Ahead(toX + i, y, 0, count);
        from = source.Ahead(fromX + i, sourceY, 0, count);
      }
      auto* toPixels = reinterpret_cast<Pixel*>(to);
      auto* fromPixels = reinterpret_cast<const Pixel*>(from);
      if (isPlain) {
        CopyInOrder(toPixels, fromPixels, count, isBackward);
      } else {
        for (uint32_t k = 0; k < count; ++k) {
          uint32_t at = isBackward ? count - 1 - k : k;
          Pixel pixel = fromPixels[at];
          if (hasKey && ((pixel ^ key) & keyMask) == 0) continue;
          toPixels[at] = mix.Apply(pixel, toPixels[at]);
        }
      }
      pixels_ += count;
      i += count;
    }
  }
}

// ---- One-bit sources -----------------------------------------------------------------------------------------------

template <typename Pixel>
void Engine::Expand(const Image& target) {
  uint32_t control = registers_[kPktControl];
  int32_t width = registers_[kPktSize] & 0xFFFF, height = registers_[kPktSize] >> 16;
  int32_t left = LowHalf(registers_[kPktDestination]), top = HighHalf(registers_[kPktDestination]);
  Area area = Intersect(Clip(kEngineReach), {left, top, left + width, top + height});
  Mix mix(control >> kControlMixShift, registers_[kPktWriteMask]);
  bool isTransparent = control & kControlTransparent;
  Pixel colour = registers_[kPktColour], back = registers_[kPktBackColour];

  Image source = Surface(control >> kControlSourceShift & 3);
  if (source.bits != 1 || source.kind > Tiling::Rows) {
    Stop("an expansion from an image of %u bits and kind %u", source.bits, static_cast<uint32_t>(source.kind));
  }
  bool isStream = source.kind == Tiling::Stream;
  int64_t pitch = isStream ? width : source.columns;
  uint32_t start = registers_[kPktSource];
  int64_t firstBit = isStream ? start : HighHalf(start) * pitch + LowHalf(start);

  for (int32_t y = area.top; y < area.bottom; ++y) {
    for (int32_t x = area.left; x < area.right;) {
      uint32_t count = area.right - x;
      Pixel* to = Ahead<Pixel>(target, x, y, count);
      // Counted from the unclipped corner, so clipping cuts the picture instead of moving it. With
      // left 10, x 13, a pitch of 20 and firstBit 0, the third row starts at bit 43, which is bit
      // 3 of byte 5.
      int64_t bit = firstBit + (y - top) * pitch + (x - left);
      const uint8_t* bits = source.BitsFrom(bit, count);
      uint32_t shift = bit & 7;
      for (uint32_t i = 0; i < count; ++i) {
        // The highest bit of a byte is the leftmost pixel: with shift 3, i = 0 tests 0x10, and i =
        // 5 goes on with 0x80 of the next byte.
        bool isSet = bits[(shift + i) / 8] & (0x80 >> (shift + i) % 8);
        if (isSet || !isTransparent) to[i] = mix.Apply(isSet ? colour : back, to[i]);
      }
      x += count;
    }
  }
}

// ---- Lines ---------------------------------------------------------------------------------------------------------

// Points in sixteenths of a pixel. The last pixel belongs to the next line, which starts where this one ended.
template <typename Pixel>
void Engine::Line(const Image& target) {
  uint32_t control = registers_[kPktControl];
  Area clip = Clip(kEngineReach);
  Mix mix(control >> kControlMixShift, registers_[kPktWriteMask]);
  Pixel colour = registers_[kPktColour];

  bool isWhole = control & kControlWholePixels;
  auto point = [&](uint32_t index, uint32_t fractionIndex) {
    uint32_t at = registers_[index];
    // Taking off 8 below puts pixel centres at multiples of 16. Whole pixels get the fraction 8,
    // so pixel 5 becomes 5 * 16 + 8 - 8 = 80, its centre.
    uint32_t fraction = isWhole ? 0x80008000 : registers_[fractionIndex];
    return std::array<int32_t, 2>{16 * LowHalf(at) + int32_t(fraction >> 12 & 15) - 8,
                                  16 * HighHalf(at) + int32_t(fraction >> 28) - 8};
  };
  auto from = point(kPktSource, kPktSize), to = point(kPktDestination, kPktLineEndFraction);
  // After both points are read and before the return below, so the next line goes on from here
  // even if this one draws nothing.
  registers_[kPktSource] = registers_[kPktDestination];
  if (!isWhole) registers_[kPktSize] = registers_[kPktLineEndFraction];

  // One pixel for each step along the longer axis, whose pixel centres decide what belongs to the line.
  int32_t along = std::abs(to[0] - from[0]) >= std::abs(to[1] - from[1]) ? 0 : 1, across = 1 - along;
  int32_t length = to[along] - from[along];
  if (length == 0) return;
  int32_t step = length > 0 ? 1 : -1;
  // The first pixel centre at or past the point in the direction of travel. From 80 to 112 the
  // loop draws 5 and 6, from 112 back to 80 it draws 7 and 6; the end is left out both ways.
  auto centre = [&](int32_t at) { return length > 0 ? (at + 15) >> 4 : at >> 4; };
  for (int32_t at = centre(from[along]), end = centre(to[along]); at != end; at += step) {
    int64_t sixteenths = int64_t{16 * at - from[along]} * (to[across] - from[across]);
    // Rounded to the nearer pixel, halves down.
    int64_t exact = int64_t{from[across]} * length + sixteenths;
    int64_t unit = int64_t{16} * length;
    // exact / unit is the position across, in pixels. The rounding below needs a positive divisor.
    if (unit < 0) exact = -exact, unit = -unit;
    int64_t doubled = 2 * exact + unit - 1;
    // Rounds down after adding just under half a unit. With unit 160, exact 240 (1.5) gives 639 /
    // 320 = 1, and 241 gives 641 / 320 = 2. Division truncates towards zero, so negative values
    // need their own branch: -240 gives -321 and then -2.
    int32_t side =
        static_cast<int32_t>(doubled >= 0 ? doubled / (2 * unit) : -((-doubled + 2 * unit - 1) / (2 * unit)));
    int32_t x = along == 0 ? at : side, y = along == 0 ? side : at;
    if (x < clip.left || x >= clip.right || y < clip.top || y >= clip.bottom) continue;
    uint32_t count = 1;
    Pixel* pixel = Ahead<Pixel>(target, x, y, count);
    *pixel = mix.Apply(colour, *pixel);
  }
}

}  // namespace host::chip
