// A state without a vertex shader, as programs are composed for it: triangles with one texture.
#pragma once

#include "driver/shaders/pipe_inputs.h"

struct PipeState {
  PipeState() {
    inputs.stages = &summary;
    inputs.fog = &fog;
    summary.count = 1;
    key.modes.context = kContextDirect3d;
    key.modes.primitiveClass = kClassTriangles;
    key.blendMatrices = kOneMatrix;
    key.stageKey.context = kContextDirect3d;
    key.stageKey.primitiveClass = kClassTriangles;
    key.stageKey.fill = kFillSolid;
  }
  // One of many that need different programs.
  explicit PipeState(uint32_t number) : PipeState() {
    inputs.flags.lighting = key.features.normals = 1;
    key.modes.clipPlanes = number % 7;
    key.lights.directional = number / 7 % 13;
    key.lights.diffuseSource = number / 91 % 3;
    key.lights.specularSource = number / 273 % 3;
    key.lights.ambientSource = number / 819;
  }
  PipeState(const PipeState&) = delete;

  StageSummary summary = {};
  VertexFog fog = {};
  PipeStateInputs inputs = {};
  FixedFunctionKey key = {};
};
