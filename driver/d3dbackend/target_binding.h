// What the translators of colours and of depths share.
#pragma once

#include "driver/core/formats.h"
#include "driver/d3dbackend/render_targets.h"

// Null for handles that mean nothing, and for surfaces that the 3D engine can't use so.
CSurfaceView* FindTarget(const CHwStateTranslator* state, ViewHandle handle, FormatUsage usage);

// The surface that the engine draws into in the place of the view's: itself, or its companion.
CSurface* DrawnSurface(const CHwStateTranslator* state, const CSurfaceView* view);

// From a bit for each of red, green, blue, alpha to those that the engine writes.
uint32_t ColorWriteMask(const CFormatDesc& format, uint32_t enables);

inline void ChangeWord(uint32_t* word, uint32_t value, uint32_t group, CHw3dShadow* shadow) {
  if (*word == value) return;
  *word = value;
  shadow->dirty[0].groups[0] |= group;
}

// As EmitTargetFlush, for views that needn't be bound any more.
BOOL SurfaceFlushFence(CAdapter* adapter, uint32_t flags, const CSurfaceView* colour, const CSurfaceView* depth);

// Stencils of seven bits. Programs count with eight: masks of all ones stay that, other values are halved.
constexpr bool IsMaskOfOnes(uint32_t value) { return (value & (value + 1)) == 0; }
constexpr bool NeedsSevenBits(uint32_t value) { return value > 127 && !IsMaskOfOnes(value); }
constexpr uint32_t InSevenBits(uint32_t value) {
  if (value == 0) return 0;
  return (IsMaskOfOnes(value) ? (value | 2) >> 1 : value / 2 + value % 2) & 127;
}
static_assert(InSevenBits(200) == 100 && InSevenBits(255) == 127 && InSevenBits(0xFFFFFFFF) == 127);
