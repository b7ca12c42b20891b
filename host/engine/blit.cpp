// Blits and copies.
#include <memory>

#include "host/engine/inside.h"
#include "host/engine/own.h"
#include "host/engine/rows.h"

namespace host {
namespace {

// Both bytes are the same operation, so Blit needs no mask for it.
constexpr ROP4 kSourceCopy = 0xCCCC;

constexpr auto kNoSource = [](LONG, LONG, uint32_t) -> const uint8_t* { return nullptr; };

void Blit(SURFOBJ& target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation, const RECTL& to,
          POINTL* from, POINTL* maskFrom, BRUSHOBJ* brush, POINTL* origin, ROP4 rop4) {
  const Rop3 fore(rop4 & 0xFF), back(rop4 >> 8 & 0xFF);
  if (fore.IsNothing() && back.IsNothing()) return;
  RECTL drawn = Intersect(to, Bounds(target));
  // An unused source or mask is dropped, so that its bounds don't cut the drawing below.
  if (!fore.UsesSource() && !back.UsesSource()) source = nullptr;
  if ((rop4 & 0xFF) == (rop4 >> 8 & 0xFF)) mask = nullptr;

  // Offsets lead from target to source coordinates. With to.left 100 and from->x 30, dx is -70 and
  // target column 105 reads source column 35.
  LONG dx = source ? (from ? from->x : 0) - to.left : 0, dy = source ? (from ? from->y : 0) - to.top : 0;
  LONG maskX = (maskFrom ? maskFrom->x : 0) - to.left, maskY = (maskFrom ? maskFrom->y : 0) - to.top;
  // Source bounds are moved into target coordinates: a width of 50 covers columns 70 to 120 in
  // that example. Nothing outside the source is read.
  if (source) drawn = Intersect(drawn, Move(Bounds(*source), -dx, -dy));
  if (mask) drawn = Intersect(drawn, Move(Bounds(*mask), -maskX, -maskY));
  if (IsEmpty(drawn)) return;

  auto choose = [&](LONG x, LONG y, uint32_t count, auto run) {
    if (mask)
      ForRuns(RowOf(*mask, y + maskY), x + maskX, count, run);
    else
      run(true, 0, count);
  };
  if (!source) return DrawRows(target, clip, drawn, false, brush, origin, rop4, kNoSource, choose);

  // Pixels must be read before they are drawn over.
  bool overlaps = DoOverlap(target, drawn, *source, Move(drawn, dx, dy));
  std::unique_ptr<HSURF_, void (*)(HSURF)> copy(nullptr, FreeBitmap);
  // With a complex clip the overlap isn't left to the order of rows. The needed part is copied
  // first, untranslated, since `rows` translates later. The inner call has no clip and a fresh
  // target, so it doesn't recurse again.
  if (overlaps && clip && clip->iDComplexity == DC_COMPLEX) {
    copy.reset(MakeBitmap({drawn.right - drawn.left, drawn.bottom - drawn.top}, source->iBitmapFormat));
    RECTL all = {0, 0, drawn.right - drawn.left, drawn.bottom - drawn.top};
    POINTL start = {drawn.left + dx, drawn.top + dy};
    Blit(copy->object, source, nullptr, nullptr, nullptr, all, &start, nullptr, nullptr, nullptr, kSourceCopy);
    source = &copy->object;
    // The copy's corner (0, 0) stands for the corner of `drawn`.
    dx = -drawn.left, dy = -drawn.top;
    overlaps = false;
  }
  // When the source lies higher in the picture, as in scrolling down, the lowest rows go first,
  // before they are drawn over. A negative lDelta reverses what the comparison of addresses means.
  bool isUpward = overlaps && (RowOf(*source, drawn.top + dy) < RowOf(target, drawn.top)) == (target.lDelta > 0);
  bool isAlone = overlaps && !(fore.IsCopy() && !mask);
  SourceRow rows(*source, target, translation);
  DrawRows(
      target, clip, drawn, isUpward, brush, origin, rop4,
      [&](LONG x, LONG y, uint32_t count) { return rows.Read(x + dx, y + dy, count, isAlone); }, choose);
}

}  // namespace

BOOL DDICALL own::BitBlt(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation,
                         RECTL* to, POINTL* from, POINTL* maskFrom, BRUSHOBJ* brush, POINTL* origin, ROP4 rop4) {
  Blit(*target, source, mask, clip, translation, *to, from, maskFrom, brush, origin, rop4);
  return TRUE;
}

// Overlaps are handled as in BitBlt, and a copy that is clipped away entirely still counts as
// done.
BOOL DDICALL own::CopyBits(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to,
                           POINTL* from) {
  Blit(*target, source, nullptr, clip, translation, *to, from, nullptr, nullptr, nullptr, kSourceCopy);
  return TRUE;
}

}  // namespace host
