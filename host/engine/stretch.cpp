// Pictures that change their size or shape on the way, or leave a colour out.
#include "host/engine/colours.h"
#include "host/engine/own.h"
#include "host/engine/rows.h"
#include "host/engine/stretched.h"

namespace host {
namespace {

// The low byte of a ROP4 applies where the mask is set, the high byte where it is clear. With both
// alike, no mask is needed.
constexpr ROP4 kSourceCopy = 0xCCCC;
// 0xCC copies where the bit is set, 0xAA leaves the target alone elsewhere.
constexpr ROP4 kCopyWhereSet = 0xAACC;

// The leftmost pixel is the highest bit of its byte: x = 10 is in byte 1, shifted down by 5.
bool IsBitSet(const uint8_t* row, LONG x) { return row[x >> 3] >> (7 - (x & 7)) & 1; }

}  // namespace

// The halftone's origin is the brush's as well.
BOOL DDICALL own::StretchBltROP(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation,
                                COLORADJUSTMENT*, POINTL* origin, RECTL* to, RECTL* from, POINTL* maskFrom, ULONG mode,
                                BRUSHOBJ* brush, ROP4 rop4) {
  const Rop3 fore(rop4 & 0xFF), back(rop4 >> 8 & 0xFF);
  // Comes before all checks, so a call that changes nothing succeeds whatever its rectangles are.
  if (fore.IsNothing() && back.IsNothing()) return TRUE;
  const bool usesSource = fore.UsesSource() || back.UsesSource();
  // With the same operation on both sides the mask decides nothing. Dropping it also keeps its
  // size from limiting what is drawn.
  if ((rop4 & 0xFF) == (rop4 >> 8 & 0xFF)) mask = nullptr;
  // Without source and mask nothing is left to stretch, so this is a plain fill. BitBlt is given
  // the rectangle with its edges in order, as `to` may be mirrored.
  if (!usesSource && !mask) {
    RECTL filled = Ordered(*to);
    return own::BitBlt(target, nullptr, nullptr, clip, nullptr, &filled, nullptr, nullptr, brush, origin, rop4);
  }
  if (!source || !Stretched::CanTake(*to, *from)) return FALSE;

  // The mask lies over the source.
  const RECTL read = Ordered(*from);
  // Without a starting point the mask is read from its own corner.
  const LONG maskX = mask && maskFrom ? maskFrom->x : 0, maskY = mask && maskFrom ? maskFrom->y : 0;
  RECTL allowed = Bounds(*source);
  // The mask's bounds in coordinates of the source: with read.left = 100 and maskX = 8, the mask's
  // column 0 lies at column 92. Target pixels whose sample falls outside the mask aren't drawn, so
  // the lookup below stays within its rows.
  if (mask) allowed = Intersect(allowed, Move(Bounds(*mask), read.left - maskX, read.top - maskY));
  Stretched picture(*target, *to, *source, *from, allowed, translation);
  // Rows can go downward whatever the rectangles are, because Stretched reads from a copy where
  // source and target overlap.
  DrawRows(
      *target, clip, picture.Drawn(), false, brush, origin, rop4,
      [&](LONG x, LONG y, uint32_t count) { return usesSource ? picture.Read(x, y, count, mode) : nullptr; },
      [&](LONG x, LONG y, uint32_t count, auto run) {
        // Reached when the two operations differ but the caller gave no mask: the first then
        // applies everywhere.
        if (!mask) return run(true, 0, count);
        // Undoes the move above, from source to mask coordinates. The mask is sampled at the
        // single pixel `at`, even where the mode combines several pixels of the source.
        const uint8_t* bits = RowOf(*mask, picture.Rows().From(y)->at - read.top + maskY);
        const Axis::Pixel* columns = picture.Columns().From(x);
        ForEqual(count, [&](uint32_t i) { return IsBitSet(bits, columns[i].at - read.left + maskX); }, run);
      });
  return TRUE;
}

BOOL DDICALL own::StretchBlt(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation,
                             COLORADJUSTMENT* adjustment, POINTL* origin, RECTL* to, RECTL* from, POINTL* maskFrom,
                             ULONG mode) {
  // Neither operation uses a pattern, so the brush may be null.
  return own::StretchBltROP(target, source, mask, clip, translation, adjustment, origin, to, from, maskFrom, mode,
                            nullptr, mask ? kCopyWhereSet : kSourceCopy);
}

BOOL DDICALL own::TransparentBlt(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to,
                                 RECTL* from, ULONG colour, ULONG) {
  if (!Stretched::CanTake(*to, *from)) return FALSE;
  // Bits that belong to no colour don't count.
  const HPALETTE_& palette = PaletteOf(*source);
  const uint32_t bytes = WorkBytes(source->iBitmapFormat);
  // Indexed pixels are compared by the whole index. Otherwise only bits of a channel count: with
  // masks 0xFF0000, 0xFF00 and 0xFF the top byte of a 32-bit pixel is ignored.
  const uint32_t meant = palette.IsIndexed() ? 0xFF : palette.masks[0] | palette.masks[1] | palette.masks[2];
  Stretched picture(*target, *to, *source, *from, Bounds(*source), translation);
  // Carries the row from the first function below to the second. This relies on DrawRows asking
  // for the source of a row right before it asks for that row's runs.
  const uint8_t* raw = nullptr;
  DrawRows(
      *target, clip, picture.Drawn(), false, nullptr, nullptr, kCopyWhereSet,
      [&](LONG x, LONG y, uint32_t count) {
        // The colour is given in the source's format, so it has to be compared with pixels that
        // aren't translated yet.
        raw = picture.Raw(x, y, count);
        return picture.Translate(raw, count);
      },
      [&](LONG, LONG, uint32_t count, auto run) {
        // A set run is one that differs from the colour and is copied. Pixels that match take the
        // second operation, which does nothing.
        ForEqual(count, [&](uint32_t i) { return ((LoadPixel(raw + i * bytes, bytes) ^ colour) & meant) != 0; }, run);
      });
  return TRUE;
}

// ---- Parallelograms -------------------------------------------------------------------------------------------------

namespace {

// The way back from the target to a source. Pixels are sampled where those of stretched pictures are, so that upright
// parallelograms give the same.
class Slanted {
 public:
  // Corners come in sixteenths of a pixel. `start_` is scaled to 1/64 and the two edges stay in
  // 1/16, so the products in Find and `area_` share one unit. `area_` is negative if the
  // parallelogram is mirrored.
  Slanted(const POINTFIX (&corners)[3], const RECTL& from)
      : start_{int64_t{corners[0].x} * kScale, int64_t{corners[0].y} * kScale},
        across_{int64_t{corners[1].x} - corners[0].x, int64_t{corners[1].y} - corners[0].y},
        down_{int64_t{corners[2].x} - corners[0].x, int64_t{corners[2].y} - corners[0].y},
        area_((across_.x * down_.y - across_.y * down_.x) * kScale),
        from_(from) {}

  bool IsFlat() const { return area_ == 0; }
  // Solves for the shares of the two edges that lead from the first corner to the sample point,
  // each a cross product over the area. The point is 1/64 inside the pixel. For an upright 10 by
  // 10 square at 0 and a source just as wide, x = 3 gives 193 * 160 * 10 / 102400, which is column
  // 3.
  bool Find(LONG x, LONG y, POINTL& at) const {
    const int64_t dx = int64_t{x} * kParts + 1 - start_.x, dy = int64_t{y} * kParts + 1 - start_.y;
    return Find(dx * down_.y - dy * down_.x, from_.left, from_.right, at.x) &&
           Find(across_.x * dy - across_.y * dx, from_.top, from_.bottom, at.y);
  }

 private:
  static constexpr int64_t kParts = 64, kScale = kParts / 16;
  struct Vector {
    int64_t x, y;
  };
  bool Find(int64_t part, LONG first, LONG limit, LONG& at) const {
    const int64_t whole = area_ < 0 ? -area_ : area_;
    // Turning both signs leaves the quotient as it was and lets one range check serve mirrored
    // shapes as well.
    if (area_ < 0) part = -part;
    // Shares from 0 up to but not including 1 are inside, so neighbouring parallelograms don't
    // both draw their common edge.
    if (part < 0 || part >= whole) return false;
    at = first + static_cast<LONG>(part * (limit - first) / whole);
    return true;
  }

  Vector start_, across_, down_;
  int64_t area_;
  RECTL from_;
};

}  // namespace

BOOL DDICALL own::PlgBlt(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation,
                         COLORADJUSTMENT*, POINTL*, POINTFIX* corners, RECTL* from, POINTL* maskFrom, ULONG) {
  constexpr FIX kMost = 1 << 20;  // 65536 pixels
  const POINTFIX three[] = {corners[0], corners[1], corners[2]};
  // The corner opposite the first: the sum of the other two less the first.
  const POINTFIX fourth = {three[1].x + three[2].x - three[0].x, three[1].y + three[2].y - three[0].y};
  RECTL bounds = {fourth.x, fourth.y, fourth.x, fourth.y};
  for (const POINTFIX& corner : three) {
    // Keeps the edges within 2^21 sixteenths, and so the area in Slanted within 2^45.
    if (std::abs(corner.x) > kMost || std::abs(corner.y) > kMost) return FALSE;
    bounds = {std::min(bounds.left, corner.x), std::min(bounds.top, corner.y), std::max(bounds.right, corner.x),
              std::max(bounds.bottom, corner.y)};
  }
  // From sixteenths to whole pixels. The shift rounds down for negative numbers too, and the 1
  // makes the far edges exclusive: 165 gives 11, so pixel 10 is included. A box that is too wide
  // does no harm, as Find rejects what lies outside.
  bounds = {bounds.left >> 4, bounds.top >> 4, (bounds.right >> 4) + 1, (bounds.bottom >> 4) + 1};
  const Slanted way(three, *from);
  // Corners on one line enclose no pixel. It also keeps Find from dividing by zero.
  if (way.IsFlat()) return TRUE;

  RECTL drawn = Intersect(bounds, Bounds(*target)), read = Intersect(*from, Bounds(*source));
  if (IsEmpty(drawn) || IsEmpty(read)) return TRUE;
  const LONG maskX = mask && maskFrom ? maskFrom->x : 0, maskY = mask && maskFrom ? maskFrom->y : 0;
  if (mask) read = Intersect(read, Move(Bounds(*mask), from->left - maskX, from->top - maskY));
  // Pixels of any row may come from any other.
  std::unique_ptr<HSURF_, void (*)(HSURF)> copy(MakeBitmap(source->sizlBitmap, source->iBitmapFormat), FreeBitmap);
  POINTL start = {read.left, read.top};
  // The part goes to the same place in the copy as in the source, so the results of Find index the
  // copy without an offset.
  own::CopyBits(&copy->object, source, nullptr, nullptr, &read, &start);

  const uint32_t bytes = WorkBytes(source->iBitmapFormat);
  SourceRow row(copy->object, *target, translation);
  std::vector<uint8_t> pixels, isSet;
  DrawRows(
      *target, clip, drawn, false, nullptr, nullptr, kCopyWhereSet,
      [&](LONG x, LONG y, uint32_t count) {
        // Pixels that aren't found stay zero here but never reach the target, since `isSet` sends
        // them to the operation that does nothing.
        pixels.assign(count * bytes, 0);
        isSet.assign(count, 0);
        for (uint32_t i = 0; i < count; ++i) {
          POINTL at;
          // Being inside the parallelogram isn't enough: `read` is also cut to the source and the
          // mask, which keeps both lookups below within bounds.
          if (!way.Find(x + i, y, at) || !Contains(read, {at.x, at.y, at.x + 1, at.y + 1})) continue;
          if (mask && !IsBitSet(RowOf(*mask, at.y - from->top + maskY), at.x - from->left + maskX)) continue;
          ReadPixels(copy->object, at.x, at.y, 1, pixels.data() + i * bytes);
          isSet[i] = 1;
        }
        return row.Translate(pixels.data(), count);
      },
      [&](LONG, LONG, uint32_t count, auto run) { ForEqual(count, [&](uint32_t i) { return isSet[i] != 0; }, run); });
  return TRUE;
}

}  // namespace host
