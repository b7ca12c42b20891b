/*
 * Works out which source pixels each target pixel shows when a picture is stretched, shrunk or
 * mirrored, and delivers them row by row. Two Axis tables, for columns and rows, are built once
 * and hold the sampled pixel and the block that falls together in each target pixel. Stretched
 * uses them to fetch rows, either by picking the samples or by combining whole blocks, and copies
 * the source first if drawing would overwrite it. Reading needs coordinates that CanTake accepted
 * and a place within Drawn(). Rows are returned in buffers that a later read may reuse.
 */
#include "host/engine/stretched.h"

#include <algorithm>

#include "host/engine/colours.h"
#include "host/engine/own.h"
#include "host/engine/rows.h"

namespace host {
namespace {

// The board samples each pixel so far inside its upper left corner.
constexpr int64_t kInside = 1, kParts = 64;

// C++ cuts quotients towards zero, but mirrored pictures have negative dividends: -7 / 4 must give
// -2, not -1. The divisor has to be positive.
int64_t FloorOf(int64_t dividend, int64_t divisor) {
  int64_t quotient = dividend / divisor;
  return quotient - (dividend % divisor < 0);
}

// `start` is the source column that the first byte of `row` stands for. The pixel size is a
// template argument so that it is constant within the loop.
template <uint32_t kBytes>
void Gather(const uint8_t* row, const Axis::Pixel* pixels, uint32_t count, LONG start, uint8_t* to) {
  for (uint32_t i = 0; i < count; ++i, to += kBytes)
    StorePixel(to, kBytes, LoadPixel(row + static_cast<uintptr_t>(pixels[i].at - start) * kBytes, kBytes));
}

}  // namespace

Axis::Axis(LONG to, LONG toEnd, LONG targetSize, LONG from, LONG fromEnd, LONG first, LONG limit) {
  // Turning both pairs together keeps the picture the same and leaves the target ascending. Any
  // mirroring is then in the sign of `span` alone.
  if (to > toEnd) std::swap(to, toEnd), std::swap(from, fromEnd);
  const int64_t size = int64_t{toEnd} - to, span = int64_t{fromEnd} - from;
  shrinks_ = std::abs(span) > size;
  begin_ = std::max(to, 0);
  for (LONG x = begin_; x < std::min(toEnd, targetSize); ++x) {
    const int64_t i = int64_t{x} - to;
    // Going from 8 to 4 pixels, i = 1 gives 8 * 65 / 256, column 2. Mirrored, i = 0 gives -8 /
    // 256, rounded down to -1, so the first pixel shows column 7 and not 8. With the limits of
    // CanTake the product stays within about 2^60.
    const LONG at = from + FloorOf(span * (kParts * i + kInside), kParts * size);
    if (at < first || at >= limit) {
      // Samples run in one direction, so once they leave the allowed range they don't come back.
      // Before they enter it, `begin_` moves along, which keeps the table without gaps as From()
      // needs.
      if (!pixels_.empty()) break;
      begin_ = x + 1;
      continue;
    }
    // The block's edges, in either order if mirrored. From 8 to 4 pixels, i = 1 takes columns 2
    // and 3.
    const LONG one = from + FloorOf(span * i, size), other = from + FloorOf(span * (i + 1), size);
    Pixel pixel = {at, std::max(std::min(one, other), first), std::min(std::max(one, other), limit)};
    // When enlarging, many blocks are empty: from 4 to 8 pixels, i = 0 spans 0 to 0. They take
    // their sample, so each block has at least one pixel and averages never divide by zero.
    if (pixel.first >= pixel.limit) pixel.first = at, pixel.limit = at + 1;
    pixels_.push_back(pixel);
  }
}

// The entries run in one direction, so the two ends hold the extremes. The table must not be
// empty.
LONG Axis::First() const {
  const Pixel &a = pixels_.front(), &b = pixels_.back();
  return std::min({a.at, a.first, b.at, b.first});
}
LONG Axis::Limit() const {
  const Pixel &a = pixels_.front(), &b = pixels_.back();
  return std::max({a.at + 1, a.limit, b.at + 1, b.limit});
}

// Ends may be in the wrong order but not equal, since Axis divides by the target's length.
bool Stretched::CanTake(const RECTL& to, const RECTL& from) {
  constexpr LONG kMost = 1 << 26;
  for (LONG edge : {to.left, to.top, to.right, to.bottom, from.left, from.top, from.right, from.bottom})
    if (edge < -kMost || edge > kMost) return false;
  return to.left != to.right && to.top != to.bottom && from.left != from.right && from.top != from.bottom;
}

Stretched::Stretched(const SURFOBJ& target, const RECTL& to, const SURFOBJ& source, const RECTL& from,
                     const RECTL& allowed, const XLATEOBJ* translation)
    : target_(target),
      source_(&source),
      columns_(to.left, to.right, target.sizlBitmap.cx, from.left, from.right, allowed.left, allowed.right),
      rows_(to.top, to.bottom, target.sizlBitmap.cy, from.top, from.bottom, allowed.top, allowed.bottom) {
  // Without pixels First() and Limit() have nothing to look at. `row_` stays empty, so nothing may
  // be read then.
  if (IsEmpty(Drawn())) return;
  RECTL read = {columns_.First(), rows_.First(), columns_.Limit(), rows_.Limit()};
  if (DoOverlap(target, Drawn(), source, read)) {
    // Only the part that will be read is copied. `start_` is its corner in the source and is
    // subtracted wherever source coordinates are used later.
    copy_.reset(MakeBitmap({read.right - read.left, read.bottom - read.top}, source.iBitmapFormat));
    start_ = {read.left, read.top};
    RECTL all = Bounds(copy_->object);
    own::CopyBits(&copy_->object, const_cast<SURFOBJ*>(&source), nullptr, nullptr, &all, &start_);
    source_ = &copy_->object;
  }
  // Has to come last, since `source_` may have become the copy.
  row_.emplace(*source_, target, translation);
}

// The result points either into `raw_` or straight into the source, so it must be used before the
// next call.
const uint8_t* Stretched::Raw(LONG x, LONG y, uint32_t count) {
  const Axis::Pixel* pixels = columns_.From(x);
  const LONG row = rows_.From(y)->at - start_.y;
  const uint32_t bytes = WorkBytes(source_->iBitmapFormat);
  raw_.resize(count * bytes);
  if (source_->iBitmapFormat < BMF_8BPP) {
    // Pixels of less than a byte are first widened to one byte each over the whole span. In a
    // mirrored picture the last pixel has the lowest column.
    auto [first, last] = std::minmax(pixels[0].at, pixels[count - 1].at);
    narrow_.resize(last - first + 1);
    ReadPixels(*source_, first - start_.x, row, narrow_.size(), narrow_.data());
    Gather<1>(narrow_.data(), pixels, count, first, raw_.data());
    return raw_.data();
  }
  // On one axis the steps are either all at most 1 or all at least 1, so a total of count - 1
  // means that each is exactly 1 and the source's row can be used as it is.
  if (pixels[count - 1].at - pixels[0].at == static_cast<LONG>(count) - 1)
    return PixelAt(*source_, pixels[0].at - start_.x, row);
  const uint8_t* from = RowOf(*source_, row);
  switch (bytes) {
    case 1: Gather<1>(from, pixels, count, start_.x, raw_.data()); break;
    case 2: Gather<2>(from, pixels, count, start_.x, raw_.data()); break;
    case 3: Gather<3>(from, pixels, count, start_.x, raw_.data()); break;
    case 4: Gather<4>(from, pixels, count, start_.x, raw_.data()); break;
  }
  return raw_.data();
}

// Calls combine(i, pixel) for each pixel that comes to lie in the i-th of the target's.
template <typename Combine>
void Stretched::ForBlocks(LONG x, LONG y, uint32_t count, Combine combine) {
  const Axis::Pixel *pixels = columns_.From(x), *rows = rows_.From(y);
  const uint32_t bytes = WorkBytes(target_.iBitmapFormat);
  const LONG first = std::min(pixels[0].first, pixels[count - 1].first);
  const LONG limit = std::max(pixels[0].limit, pixels[count - 1].limit);
  for (LONG at = rows->first; at < rows->limit; ++at) {
    // The span is read once per source row, already translated, so `combine` gets pixels in the
    // target's format.
    const uint8_t* read = row_->Read(first - start_.x, at - start_.y, limit - first);
    for (uint32_t i = 0; i < count; ++i)
      for (LONG k = pixels[i].first; k < pixels[i].limit; ++k) combine(i, LoadPixel(read + (k - first) * bytes, bytes));
  }
}

const uint8_t* Stretched::Read(LONG x, LONG y, uint32_t count, ULONG mode) {
  const bool combines = mode == BLACKONWHITE || mode == WHITEONBLACK || mode == HALFTONE;
  // Without shrinking no pixel loses its place, so plain sampling is enough. One shrinking axis
  // suffices for combining.
  if (!combines || !(columns_.Shrinks() || rows_.Shrinks())) return Read(x, y, count);
  const uint32_t bytes = WorkBytes(target_.iBitmapFormat);
  combined_.resize(count * bytes);
  uint8_t* to = combined_.data();
  if (mode != HALFTONE) {
    const bool keepsBlack = mode == BLACKONWHITE;
    // The neutral start for each operation: all ones for AND, zero for OR.
    FillPixels(to, bytes, count, keepsBlack ? ~0u : 0);
    ForBlocks(x, y, count, [&](uint32_t i, uint32_t pixel) {
      uint32_t old = LoadPixel(to + i * bytes, bytes);
      StorePixel(to + i * bytes, bytes, keepsBlack ? old & pixel : old | pixel);
    });
    return to;
  }
  struct Sum {
    uint64_t red, green, blue;
    uint32_t count;
  };
  std::vector<Sum> sums(count);
  const HPALETTE_& palette = PaletteOf(target_);
  ForBlocks(x, y, count, [&](uint32_t i, uint32_t pixel) {
    const Deep colour = palette.DeepOf(pixel);
    // Deep colours have ten bits per channel, red on top.
    sums[i].red += colour >> 20;
    sums[i].green += colour >> 10 & 1023;
    sums[i].blue += colour & 1023;
    ++sums[i].count;
  });
  for (uint32_t i = 0; i < count; ++i) {
    const Sum& sum = sums[i];
    // Half the count is added to round to the nearest: a sum of 5 over 2 pixels gives 3.
    auto mean = [&](uint64_t channel) { return static_cast<uint32_t>((channel + sum.count / 2) / sum.count); };
    StorePixel(to + i * bytes, bytes, palette.RoundedPixel(MakeDeep(mean(sum.red), mean(sum.green), mean(sum.blue))));
  }
  return to;
}

}  // namespace host
