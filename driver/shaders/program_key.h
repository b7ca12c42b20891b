// The state that a composed program was made for. A program fits another state when these words say so.
#pragma once

#include "platform/ddi.h"

struct ProgramKey {
  uint32_t contextMode;
  uint32_t blendMatrices;
  uint32_t primitiveClass;
  uint32_t depthCompareStage;
  uint32_t features;
  uint32_t lightMask;
  uint32_t clipPlanes;
  uint32_t spotLights, pointLights, directionalLights;
  uint32_t colourSources[4][2];  // front and back
  uint32_t stageCount;
  uint32_t stageWords[4];
  uint32_t stageWordsBit31[4];
  uint32_t stageCoordinates[4];
  uint32_t storedStage;  // 0: none, else counted from 1
  uint32_t storedStageBits;
  uint32_t cullMode;
  uint32_t fogMode, isRangeFog, isVertexFog, isTableFog;
  uint32_t flagsBit7, isLit, isLocalViewer;
  uint32_t flagsBit5Or10;
  uint32_t stageFlagsBit2, stageFlagsBit3, stageFlagsBit4;
  uint32_t flagsBit9, flagsBit8;
  uint32_t inputsWord4Bit0;
  uint32_t isClientRangeFog;

  uint32_t stageKey;  // of a stage program; its kind in the top byte
};
static_assert(sizeof(ProgramKey) == (49 + 1) * 4);
