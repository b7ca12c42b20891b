// Blits of pattern, source and target together. The engine combines two of them at a time, so these take several steps
// by way of a temporary surface.
#pragma once

#include <array>

#include "driver/draw2d/dev_surface.h"

enum class RopImage : uint8_t { None, Pattern, Source, Target, Temporary };

// `to` becomes `from` and itself, combined: bit 2 x from + to of `mix`.
struct RopStep {
  RopImage to = RopImage::None, from = RopImage::None;  // None ends a program
  uint8_t mix = 0;
};
// The source is never read after the target was written: they may overlap.
using RopProgram = std::array<RopStep, 6>;
extern const std::array<RopProgram, 256> Rop3ProgramTable;

// For ROPs without a mask that need all three. FALSE: it failed in the midst; what was drawn stays.
BOOL BitBltDecomposed(SURFOBJ* psoTrg, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg, POINTL* pptlSrc,
                      BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4);
