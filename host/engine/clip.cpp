/*
 * Turns lists of rectangles into clip regions and serves them to display drivers as CLIPOBJ
 * objects. Region flattens overlapping rectangles into sorted, disjoint bands; a Clip cuts such a
 * region to one drawing's rectangle and classes the result as trivial, rectangular or complex.
 * CLIPOBJ_cEnumStart must run before CLIPOBJ_bEnum: it fills the list and resets the position that
 * bEnum then advances. Both live in the Clip itself, so one object has one enumeration at a time.
 */
#include "host/engine/clip.h"

#include "host/engine/inside.h"

namespace host {

// Cuts the plane at each distinct top and bottom, so that within a strip every rectangle either
// spans it or misses it. For {0,0,10,10} and {5,5,15,15} the edges are 0, 5, 10, 15 and the result
// is {0,0,10,5}, {0,5,15,10}, {5,10,15,15}.
std::vector<RECTL> Region(const std::vector<RECTL>& rectangles) {
  std::vector<LONG> edges;
  for (const RECTL& r : rectangles) {
    if (!IsEmpty(r)) edges.insert(edges.end(), {r.top, r.bottom});
  }
  std::sort(edges.begin(), edges.end());
  edges.erase(std::unique(edges.begin(), edges.end()), edges.end());

  std::vector<RECTL> region, band;
  size_t above = 0;  // where the band above starts
  for (size_t i = 0; i + 1 < edges.size(); ++i) {
    LONG top = edges[i], bottom = edges[i + 1];
    band.clear();
    for (const RECTL& r : rectangles) {
      if (!IsEmpty(r) && r.top <= top && r.bottom >= bottom) band.push_back({r.left, top, r.right, bottom});
    }
    std::sort(band.begin(), band.end(), [](auto& a, auto& b) { return a.left < b.left; });
    size_t start = region.size();
    for (const RECTL& r : band) {
      // Spans that overlap or just touch become one. The check against start keeps a span from
      // joining one of the band above.
      if (region.size() > start && region.back().right >= r.left)
        region.back().right = std::max(region.back().right, r.right);
      else
        region.push_back(r);
    }
    // Equal bands that touch are one.
    bool isSame = region.size() - start == start - above && start > above && region[above].bottom == top;
    for (size_t k = 0; isSame && k < start - above; ++k) {
      isSame = region[above + k].left == region[start + k].left && region[above + k].right == region[start + k].right;
    }
    if (isSame) {
      // The new band is dropped and the one above grows down instead. `above` stays, so a third
      // equal band can extend it again: {0,0,4,4} over {0,4,4,8} ends as {0,0,4,8}.
      region.resize(start);
      for (size_t k = above; k < start; ++k) region[k].bottom = bottom;
    } else {
      above = start;
    }
  }
  return region;
}

Clip::Clip() : CLIPOBJ{} {
  iDComplexity = DC_RECT;
  iFComplexity = FC_RECT;
}

Clip::Clip(const std::vector<RECTL>& region, const RECTL& drawn) : Clip() {
  static ULONG lastUnique = 0;
  // Numbers start at 1; a clip from the default constructor keeps 0. Relaxed order is enough,
  // since only the number itself must be unique.
  iUniq = __atomic_add_fetch(&lastUnique, 1, __ATOMIC_RELAXED);
  for (const RECTL& r : region) {
    RECTL part = Intersect(r, drawn);
    if (!IsEmpty(part)) rectangles.push_back(part);
  }
  // With nothing left the bounds stay zero and the kind stays DC_RECT, for which ForClip draws
  // nothing.
  if (rectangles.empty()) return;
  rclBounds = rectangles[0];
  for (const RECTL& r : rectangles) {
    rclBounds = {std::min(rclBounds.left, r.left), std::min(rclBounds.top, r.top), std::max(rclBounds.right, r.right),
                 std::max(rclBounds.bottom, r.bottom)};
  }
  if (rectangles.size() > 1) {
    iDComplexity = DC_COMPLEX;
    iFComplexity = rectangles.size() <= 4 ? FC_RECT4 : FC_COMPLEX;
  } else if (rclBounds.left == drawn.left && rclBounds.top == drawn.top && rclBounds.right == drawn.right &&
             rclBounds.bottom == drawn.bottom) {
    // ForClip doesn't look at the bounds of a trivial clip, so this holds only for drawings within
    // the same `drawn`.
    iDComplexity = DC_TRIVIAL;
  }
}

}  // namespace host

using namespace host;

extern "C" {

CLIPOBJ* DDICALL EngCreateClip() {
  if (Refused()) return nullptr;
  auto* clip = new Clip;
  Lend(Lent::Clip, static_cast<CLIPOBJ*>(clip));
  return clip;
}

void DDICALL EngDeleteClip(CLIPOBJ* pco) {
  Return(Lent::Clip, pco, "EngDeleteClip");
  delete static_cast<Clip*>(pco);
}

ULONG DDICALL CLIPOBJ_cEnumStart(CLIPOBJ* pco, BOOL, ULONG iType, ULONG iDirection, ULONG cLimit) {
  if (iType != CT_RECTANGLES) Stop("CLIPOBJ_cEnumStart", "knows rectangles only");
  auto* clip = static_cast<Clip*>(pco);
  clip->next = 0;
  if (clip->iDComplexity == DC_COMPLEX)
    clip->enumerated = clip->rectangles;
  else
    clip->enumerated = {clip->rclBounds};
  bool isLeftward = iDirection == CD_LEFTDOWN || iDirection == CD_LEFTUP;
  bool isUpward = iDirection == CD_RIGHTUP || iDirection == CD_LEFTUP;
  // Rightward and downward needs no sorting, because Region already delivers that order.
  if (isLeftward || isUpward) {
    std::sort(clip->enumerated.begin(), clip->enumerated.end(), [=](const RECTL& a, const RECTL& b) {
      if (a.top != b.top) return isUpward ? a.top > b.top : a.top < b.top;
      return isLeftward ? a.left > b.left : a.left < b.left;
    });
  }
  ULONG count = clip->enumerated.size();
  // A cLimit of 0 means no limit. With a limit of 4 and five rectangles the answer is 0xFFFFFFFF,
  // yet the enumeration is ready all the same.
  return cLimit && count > cLimit ? 0xFFFFFFFF : count;
}

BOOL DDICALL CLIPOBJ_bEnum(CLIPOBJ* pco, ULONG cj, ULONG* pul) {
  auto* clip = static_cast<Clip*>(pco);
  auto* out = reinterpret_cast<ENUMRECTS*>(pul);
  if (cj < sizeof(ULONG) + sizeof(RECTL)) Stop("CLIPOBJ_bEnum", "is given no room for a rectangle");
  // A buffer of 40 bytes has room for (40 - 4) / 16 = 2 rectangles. The check above keeps the
  // subtraction from wrapping.
  uint32_t room = (cj - sizeof(ULONG)) / sizeof(RECTL), left = clip->enumerated.size() - clip->next;
  out->c = std::min(room, left);
  std::copy_n(clip->enumerated.begin() + clip->next, out->c, out->arcl);
  clip->next += out->c;
  // TRUE means that more are to come. At the end of the list the count is 0 and the answer FALSE.
  return clip->next < clip->enumerated.size();
}

}  // extern "C"
