/*
 * Chooses a mode from a list by depth and size, keeps single values within a list of permitted
 * ones, and works out the mode record that a desktop shape makes of a source mode. ModeMatch
 * settles the depth first and then looks for a size among the modes of that depth only.
 * LayoutTransform is table-driven: a shape gives the factors for one cell, whether the sides are
 * swapped, and the rotation. The functions keep no state and write their results through pointers.
 */
#include "driver/display/mode_match.h"

#include "driver/core/geometry.h"
#include "driver/display/configs/display_config.h"

namespace {

struct DepthChoice { BOOL found; uint32_t depth; };

DepthChoice ChooseDepth(const ModeRecord* modes, uint32_t count, uint32_t asked, uint32_t flags) {
  DepthChoice best = {};
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t depth = modes[i].bitsPerPixel;
    bool isBetter;
    // With depths of 8, 16 and 32 and 16 asked for, deeper gives 32 and shallower gives 8, because
    // the asked depth itself doesn't count. From 8, deeper gives 16, the nearest one. Without any
    // of the three depth flags nothing is found.
    if (flags & kMatchDeeper) isBetter = depth > asked && (!best.found || depth < best.depth);
    else if (flags & kMatchShallower) isBetter = depth < asked && (!best.found || depth > best.depth);
    else isBetter = flags & kMatchDepth && depth == asked;
    if (isBetter) best = {TRUE, depth};
  }
  return best;
}

struct Transform {
  uint8_t widthFactor, heightFactor;  // kGrid: the columns or rows of the source
  bool isTurned;
  uint8_t rotation;
};
// Both values lie outside the real ones: no factor is 0, and rotations run from 0 to 3.
constexpr uint8_t kGrid = 0, kAsBefore = 4;
constexpr Transform kTransforms[] = {  // by DesktopShape
    /* 0 */ {1, 1, false, 0},
    /* 1 */ {1, 1, false, 0},
    /* 2 */ {1, 1, true, 1},
    /* 3 */ {1, 1, false, 2},
    /* 4 */ {1, 1, true, 3},
    /* 5 */ {2, 1, true, 1},
    /* 6 */ {2, 1, false, 2},
    /* 7 */ {2, 1, true, 3},
    /* 8 */ {1, 2, true, 1},
    /* 9 */ {1, 2, false, 2},
    /* 10 */ {1, 2, true, 3},
    /* 11 */ {2, 1, false, kAsBefore},
    /* 12 */ {1, 2, false, kAsBefore},
    /* 13 */ {kGrid, kGrid, false, kAsBefore},
    /* 14 */ {kGrid, kGrid, true, 1},
    /* 15 */ {kGrid, 1, false, 2},
    /* 16 */ {kGrid, kGrid, true, 3},
};

}  // namespace

BOOL ModeMatch(const ModeRecord* modes, uint32_t count, const ModeRecord& request, uint32_t flags, uint32_t* index) {
  if (!flags) flags = kMatchSize | kMatchDepth;
  const DepthChoice depth = ChooseDepth(modes, count, request.bitsPerPixel, flags);
  if (!depth.found) return FALSE;

  // Distances beyond the request in the direction that is wanted; the first side decides before the second.
  const int64_t direction = flags & kMatchNotBelow ? 1 : -1;
  int64_t bestFirst = INT64_MAX, bestSecond = INT64_MAX;
  BOOL found = FALSE;
  for (uint32_t i = 0; i < count; ++i) {
    if (modes[i].bitsPerPixel != depth.depth) continue;
    // Widening to 64 bits lets a mode smaller than the request give a negative distance instead of
    // a huge one.
    const int64_t dw = int64_t{modes[i].width} - request.width, dh = int64_t{modes[i].height} - request.height;
    if (flags & kMatchSize) {
      // The loop doesn't stop at a match, so the last of several equal modes is the answer.
      if (dw || dh) continue;
    } else if (flags & (kMatchNotBelow | kMatchNotAbove)) {
      // With 1024 asked for, a width of 1280 is 256 away. Not below keeps +256, while not above
      // turns it into -256, which is rejected.
      const int64_t first = direction * (flags & kMatchHeightFirst ? dh : dw);
      const int64_t second = direction * (flags & kMatchHeightFirst ? dw : dh);
      if (first < 0 || first > bestFirst || (first == 0 && second < 0)) continue;
      bestFirst = first;
      if (second >= bestSecond) continue;
      bestSecond = second;
    } else {
      continue;
    }
    *index = i;
    found = TRUE;
  }
  return found;
}

BOOL ModeValueInList(const uint8_t* values, uint32_t count, uint32_t value) {
  // The bytes are widened for the comparison, so a value above 255 matches none of them.
  for (uint32_t i = 0; i < count; ++i)
    if (values[i] == value) return TRUE;
  return FALSE;
}

void ModeValueChoose(uint32_t* chosen, uint32_t value, const uint8_t* values, uint32_t count, uint32_t fallback) {
  // 0 and 0xFFFFFFFF pass without being listed. The fallback isn't checked against the list.
  const bool isKept = value == 0 || value == 0xFFFFFFFF || ModeValueInList(values, count, value);
  *chosen = isKept ? value : fallback;
}

BOOL LayoutTransform(uint32_t shape, const ModeRecord& source, ModeRecord* result) {
  const bool isSourceTurned = IsSideways(source.rotation);
  // A count of 0 means an undivided desktop.
  const uint32_t columns = source.columns ? source.columns : 1, rows = source.rows ? source.rows : 1;
  const SIZEL cell = ModeCellSize(source, isSourceTurned);

  // Unknown shapes are treated like shape 0: one cell, unturned.
  const Transform& transform = kTransforms[shape < sizeof kTransforms / sizeof kTransforms[0] ? shape : 0];
  const uint32_t w = cell.cx * (transform.widthFactor == kGrid ? columns : transform.widthFactor);
  const uint32_t h = cell.cy * (transform.heightFactor == kGrid ? rows : transform.heightFactor);
  result->kind = 0;
  // The factors apply before the sides are swapped. A cell of 1280 x 1024 with shape 5 becomes
  // 2560 x 1024 and then 1024 wide and 2560 high.
  result->width = transform.isTurned ? h : w;
  result->height = transform.isTurned ? w : h;
  result->bitsPerPixel = source.bitsPerPixel;
  // Shapes 11 to 13 leave the rotation alone, so the caller has to have filled it in; the
  // comparison below reads it.
  if (transform.rotation != kAsBefore) result->rotation = transform.rotation;
  // `result` has to be a different record from `source`, or this would compare the new values with
  // themselves and find no change.
  return result->width != source.width || result->height != source.height || result->rotation != source.rotation;
}
