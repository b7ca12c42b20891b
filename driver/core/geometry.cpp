/*
 * Holds the rectangle and rotation helpers that are too large for the header; each works only on
 * what its caller passes.
 */
#include "driver/core/geometry.h"

#include <iterator>

namespace {

LONG Lower(LONG a, LONG b) { return a < b ? a : b; }
LONG Higher(LONG a, LONG b) { return a > b ? a : b; }

// Going through 64 bits keeps the low 32 bits of a value beyond int32_t, where a direct conversion
// would be undefined.
int32_t CutToInteger(double value) { return static_cast<int32_t>(static_cast<int64_t>(value)); }

}  // namespace

BOOL RectUnion(RECTL* r, const RECTL& s) {
  *r = {Lower(r->left, s.left), Lower(r->top, s.top), Higher(r->right, s.right), Higher(r->bottom, s.bottom)};
  return TRUE;
}

void RectScale(RECTL* r, float sx, float sy) {
  // Both extents are taken before the corner is overwritten; unsigned subtraction wraps without
  // undefined behaviour.
  uint32_t width = static_cast<uint32_t>(r->right) - static_cast<uint32_t>(r->left);
  uint32_t height = static_cast<uint32_t>(r->bottom) - static_cast<uint32_t>(r->top);
  r->left = CutToInteger(double{sx} * r->left);
  r->top = CutToInteger(double{sy} * r->top);
  r->right = r->left + CutToInteger(double{sx} * width);
  r->bottom = r->top + CutToInteger(double{sy} * height);
}

BOOL SwapExtentsForRotation(SIZEL* extent, uint32_t orientation) {
  if (IsSideways(orientation)) *extent = {extent->cy, extent->cx};
  return TRUE;
}

BOOL RotationTableLookup(ConfigBlock* block, uint32_t kind, OutputTable** table) {
  *table = block->tables;
  // A kind of 0 ends the list early.
  for (uint32_t i = 0; i < std::size(block->tables) && block->kinds[i].kind; ++i) {
    if (block->kinds[i].kind != kind) continue;
    *table = &block->tables[i];
    return TRUE;
  }
  return FALSE;
}
