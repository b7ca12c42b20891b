// Textures of depths. The combiner compares each texel with the third coordinate: 1 where the comparison holds, else 0.
#pragma once

#include <span>

#include "driver/d3d/pixel/pixel_program.h"

struct DepthTexture {
  uint32_t function;   // a D3DCMPFUNC; 0: nobody compares these depths, and they show as a grey
  uint8_t texel;       // the register of the texture's unit, which also gets the result
  uint8_t coordinate;  // the register of the unit that hands on what the depth is compared with
};
// Adds the stages for all of them. Registers are there to compare two.
void AppendDepthStages(std::span<const DepthTexture> textures, PixelCombinerStage* stages, uint32_t* stageCount);
