// Copies that the 3D engine draws: stretched, filtered, or into another format.
#pragma once

#include "driver/surface/surface.h"

class CStageProgram;
class CTexUnitSet;
struct RegWriteListSet;

struct Blt3dDesc {
  enum Flags : uint32_t {
    ColourKey = 1, OwnProgram = 2, OwnTextures = 4, NoFence = 8, FieldSource = 16, FieldMode = 96, RecordList = 256
  };

  uint32_t flags = 0;
  RECTL source = {};
  RECTL drawn = {};  // part of `destination`
  uint32_t mask = 0xFFFFFFFF;
  RECTL destination = {};  // the source's counterpart
  uint32_t colourKey = 0;
  uint32_t filterMode = 0;  // 1 and 2: filtered
  uint32_t coordinateWords[2] = {};
  CStageProgram* program = nullptr;
  CTexUnitSet* textures = nullptr;
  uint32_t textureWidth = 0, textureHeight = 0;
  RegWriteListSet* lists = nullptr;
  uint32_t listParameter = 0;
};

// FALSE: nothing was drawn.
inline BOOL SurfaceBlt3d(CSurface* /*destination*/, CSurface* /*source*/, const Blt3dDesc*) { return FALSE; }
