// Rectangles of pixels: blits, copies, stretches and parallelograms, each through one loop over the target's rows.
#include <algorithm>
#include <memory>

#include "host/engine/brush.h"
#include "host/engine/clip.h"
#include "host/engine/colours.h"
#include "host/engine/inside.h"
#include "host/engine/own.h"
#include "host/engine/pixels.h"
#include "host/engine/rop.h"

namespace host {
namespace {

constexpr ROP4 kSourceCopy = 0xCCCC;

// source(x, y, count) gives the pixels that fall on the target's from (x, y) on. choose(x, y, count, run) calls
// run(isSet, first, count) for runs of pixels that take the first or the second operation.
template <typename Source, typename Choose>
void DrawRows(const SURFOBJ& target, CLIPOBJ* clip, const RECTL& drawn, bool isUpward, BRUSHOBJ* brush, POINTL* origin,
              ROP4 rop4, Source source, Choose choose) {
  if (IsEmpty(drawn)) return;
  const Rop3 fore(rop4 & 0xFF), back(rop4 >> 8 & 0xFF);
  const bool isSplit = (rop4 & 0xFF) != (rop4 >> 8 & 0xFF);
  const bool usesPattern = fore.UsesPattern() || back.UsesPattern();
  const uint32_t bytes = WorkBytes(target.iBitmapFormat);
  BrushRow pattern(brush, origin, target, usesPattern ? drawn.right - drawn.left : 0);
  TargetRow row(target);
  ForClip(clip, drawn, [&](const RECTL& part) {
    uint32_t width = part.right - part.left;
    for (LONG i = 0; i < part.bottom - part.top; ++i) {
      LONG y = isUpward ? part.bottom - 1 - i : part.top + i;
      const uint8_t* s = source(part.left, y, width);
      const uint8_t* p = usesPattern ? pattern.Read(part.left, y, width) : nullptr;
      uint8_t* t = row.Open(part.left, y, width);
      if (!isSplit) {
        fore.Apply(t, s, p, width * bytes);
      } else {
        choose(part.left, y, width, [&](bool isSet, uint32_t first, uint32_t count) {
          uint32_t at = first * bytes;
          (isSet ? fore : back).Apply(t + at, s ? s + at : s, p ? p + at : p, count * bytes);
        });
      }
      row.Close();
    }
  });
}

constexpr auto kAllSet = [](LONG, LONG, uint32_t count, auto run) { run(true, 0, count); };
constexpr auto kNoSource = [](LONG, LONG, uint32_t) -> const uint8_t* { return nullptr; };

bool DoOverlap(const SURFOBJ& a, const SURFOBJ& b, const RECTL& drawn, LONG dx, LONG dy) {
  auto range = [](const SURFOBJ& surface, const RECTL& r) {
    uintptr_t first = reinterpret_cast<uintptr_t>(RowOf(surface, r.top));
    uintptr_t last = reinterpret_cast<uintptr_t>(RowOf(surface, r.bottom - 1));
    uintptr_t left = r.left * BitsPerPixel(surface.iBitmapFormat) / 8;
    uintptr_t right = (r.right * BitsPerPixel(surface.iBitmapFormat) + 7) / 8;
    return std::pair{std::min(first, last) + left, std::max(first, last) + right};
  };
  auto to = range(a, drawn), from = range(b, Move(drawn, dx, dy));
  return to.first < from.second && from.first < to.second;
}

}  // namespace

// ---- Without stretching ---------------------------------------------------------------------------------------------

static void Blit(SURFOBJ& target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation, const RECTL& to,
                 POINTL* from, POINTL* maskFrom, BRUSHOBJ* brush, POINTL* origin, ROP4 rop4) {
  const Rop3 fore(rop4 & 0xFF), back(rop4 >> 8 & 0xFF);
  if (fore.IsNothing() && back.IsNothing()) return;
  RECTL drawn = Intersect(to, Bounds(target));
  if (!fore.UsesSource() && !back.UsesSource()) source = nullptr;
  if ((rop4 & 0xFF) == (rop4 >> 8 & 0xFF)) mask = nullptr;

  LONG dx = source ? (from ? from->x : 0) - to.left : 0, dy = source ? (from ? from->y : 0) - to.top : 0;
  LONG maskX = (maskFrom ? maskFrom->x : 0) - to.left, maskY = (maskFrom ? maskFrom->y : 0) - to.top;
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
  bool overlaps = DoOverlap(target, *source, drawn, dx, dy);
  std::unique_ptr<HSURF_, void (*)(HSURF)> copy(nullptr, FreeBitmap);
  if (overlaps && clip && clip->iDComplexity == DC_COMPLEX) {
    copy.reset(MakeBitmap({drawn.right - drawn.left, drawn.bottom - drawn.top}, source->iBitmapFormat));
    RECTL all = {0, 0, drawn.right - drawn.left, drawn.bottom - drawn.top};
    POINTL start = {drawn.left + dx, drawn.top + dy};
    Blit(copy->object, source, nullptr, nullptr, nullptr, all, &start, nullptr, nullptr, nullptr, kSourceCopy);
    source = &copy->object;
    dx = -drawn.left, dy = -drawn.top;
    overlaps = false;
  }
  bool isUpward = overlaps && (RowOf(*source, drawn.top + dy) < RowOf(target, drawn.top)) == (target.lDelta > 0);
  bool isAlone = overlaps && !(fore.IsCopy() && !mask);
  SourceRow rows(*source, target, translation);
  DrawRows(
      target, clip, drawn, isUpward, brush, origin, rop4,
      [&](LONG x, LONG y, uint32_t count) { return rows.Read(x + dx, y + dy, count, isAlone); }, choose);
}

BOOL own::BitBlt(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to,
                 POINTL* from, POINTL* maskFrom, BRUSHOBJ* brush, POINTL* origin, ROP4 rop4) {
  Blit(*target, source, mask, clip, translation, *to, from, maskFrom, brush, origin, rop4);
  return TRUE;
}

BOOL own::CopyBits(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* translation, RECTL* to, POINTL* from) {
  Blit(*target, source, nullptr, clip, translation, *to, from, nullptr, nullptr, nullptr, kSourceCopy);
  return TRUE;
}

}  // namespace host
