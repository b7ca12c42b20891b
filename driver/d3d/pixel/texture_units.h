// What a texture unit of a pixel program gets when a draw finds its texture.
#pragma once

#include "driver/d3d/pixel/pixel_program.h"
#include "driver/d3dbackend/surface_view.h"
#include "driver/surface/surface.h"

struct UnitTexture {
  CSurfaceView* view;           // null for units without one. May have gone since the last draw
  const CFormatRecord* record;  // how the engine reads it
  SurfaceLayout layout;
  bool isMissing;  // black takes its place
  bool isDepth;

  enum Class : uint32_t { kFlat, kCube, kVolume, kTable };
  Class Shape() const { return static_cast<Class>(layout.widthFormat >> 19 & 3); }
  bool IsSigned() const { return record && record->traits.isSigned; }
  bool IsDepth() const { return isDepth; }
  // Bump maps with luminance in alpha; others have it in blue.
  bool HasLuminance() const { return layout.Format() == 45 || layout.Format() == 56; }
};

// `view` is what the unit's stage names, or null. FALSE: the unit can't use it.
BOOL PixelTexUnitBind(const CPixelProgram& program, uint32_t unit, CSurfaceView* view, bool isFiltered,
                      UnitTexture* texture);

// The words of the unit's registers, and what the vertex side has to know. `textures` are those of all units. FALSE:
// such a unit doesn't read textures of this shape.
BOOL TexUnitEmit(const CPixelProgram& program, uint32_t unit, const D3dStateShadow& state, const UnitTexture* textures,
                 uint32_t chipWord, StageRecord* words, StageInputs* inputs);
// Only the words that say how the texture is read: filters, levels, what lies beyond its edges.
void TexUnitSetSampling(const CPixelProgram& program, uint32_t unit, const D3dStateShadow& state,
                        const UnitTexture& texture, StageRecord* words);
