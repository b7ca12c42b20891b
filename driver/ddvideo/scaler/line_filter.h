// Television sets show every other line at a time, and what is one line high flickers there. With this each line has a
// share of its neighbours.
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
  // Draws what the blit would, and leaves it to the blit to bring it to its target. Null: nothing was drawn.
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
