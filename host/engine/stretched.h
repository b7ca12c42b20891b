// Pictures whose size changes on the way to the target.
#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "host/engine/inside.h"
#include "host/engine/pixels.h"

namespace host {

// Calls run(isSet, first, count) for runs of pixels of which isSet(i) says the same.
template <typename IsSet, typename Run>
void ForEqual(uint32_t count, IsSet isSet, Run run) {
  for (uint32_t i = 0; i < count;) {
    const bool first = isSet(i);
    uint32_t end = i + 1;
    while (end < count && isSet(end) == first) ++end;
    run(first, i, end - i);
    i = end;
  }
}

// How the columns, or the rows, of a source fall on those of a target.
class Axis {
 public:
  // Ends in the wrong order mirror the picture. What has no pixel between `first` and `limit` of the source isn't
  // drawn.
  Axis(LONG to, LONG toEnd, LONG targetSize, LONG from, LONG fromEnd, LONG first, LONG limit);

  struct Pixel {
    LONG at;            // the one of the source that the target's shows
    LONG first, limit;  // and all those that come together in it
  };
  const Pixel* From(LONG at) const { return pixels_.data() + (at - begin_); }
  LONG Begin() const { return begin_; }
  LONG End() const { return begin_ + static_cast<LONG>(pixels_.size()); }
  bool Shrinks() const { return shrinks_; }
  // Of the source, in all.
  LONG First() const;
  LONG Limit() const;

 private:
  LONG begin_ = 0;
  bool shrinks_;
  std::vector<Pixel> pixels_;
};

class Stretched {
 public:
  // Takes only what lies within `allowed` of the source.
  Stretched(const SURFOBJ& target, const RECTL& to, const SURFOBJ& source, const RECTL& from, const RECTL& allowed,
            const XLATEOBJ* translation);
  // Coordinates that the arithmetic has room for.
  static bool CanTake(const RECTL& to, const RECTL& from);

  RECTL Drawn() const { return {columns_.Begin(), rows_.Begin(), columns_.End(), rows_.End()}; }
  const Axis& Columns() const { return columns_; }
  const Axis& Rows() const { return rows_; }

  // What falls on the target's pixels from (x, y) on, as the source has it and as pixels of the target.
  const uint8_t* Raw(LONG x, LONG y, uint32_t count);
  const uint8_t* Translate(const uint8_t* raw, uint32_t count) { return row_->Translate(raw, count); }
  const uint8_t* Read(LONG x, LONG y, uint32_t count) { return Translate(Raw(x, y, count), count); }
  // The same by one of the modes, which say what becomes of pixels that find no place of their own.
  const uint8_t* Read(LONG x, LONG y, uint32_t count, ULONG mode);

 private:
  template <typename Combine>
  void ForBlocks(LONG x, LONG y, uint32_t count, Combine combine);

  const SURFOBJ& target_;
  const SURFOBJ* source_;
  Axis columns_, rows_;
  // Drawing must not change what is still to be read.
  std::unique_ptr<HSURF_, void (*)(HSURF)> copy_{nullptr, FreeBitmap};
  POINTL start_ = {};  // of the copy
  std::optional<SourceRow> row_;
  std::vector<uint8_t> narrow_, raw_, combined_;
};

}  // namespace host
