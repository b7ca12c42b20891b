// Against the flicker of television sets, which show only every other line at a time: each line is mixed with its
// neighbours.
#pragma once

#include "driver/state/stage_program.h"
#include "driver/surface/blit3d.h"

class CLineFilter {
 public:
  CLineFilter() = default;
  CLineFilter(const CLineFilter&) = delete;
  CLineFilter& operator=(const CLineFilter&) = delete;

  // `share`: of each neighbour, in percent. Without memory for it lines stay as they are.
  void Prepare(CPdev* device, SIZEL output, uint32_t share);
  BOOL IsOn() const { return softened_ != nullptr; }
  // Draws the softened picture into a surface of its own, which the changed blit then copies to the target. Null:
  // nothing was drawn.
  CSurface* Soften(CSurface* source, Blt3dDesc* blit);
  void Release();

 private:
  CSurface* scaled_ = nullptr;
  CSurface* softened_ = nullptr;
  RECTL place_ = {0, 0, 0, 0};  // of the picture; the rest of `scaled_` is black
  uint32_t share_ = 0;
  CBlitTexSet lines_;
  CMipStageProgram sum_;
};
