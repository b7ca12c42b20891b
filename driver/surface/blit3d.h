// Copies that the 3D engine draws: stretched, turned, filtered, or into another format.
#pragma once

#include "driver/surface/colour_programs.h"
#include "driver/surface/surface.h"
#include "driver/surface/texture_set.h"

struct CHw3dShadow;
struct RegWriteListSet;

struct Blt3dDesc {
  enum Flags : uint32_t {
    ColourKey = 1, OwnProgram = 2, OwnTextures = 4, NoFence = 8, FieldSource = 16, FieldMode = 96, Blend = 128,
    RecordList = 256, FieldColours = 512  // of planes: each line has the colours of its own field
  };
  static constexpr uint32_t kFieldModeShift = 5;

  uint32_t flags = 0;
  RECTL source = {};
  RECTL drawn = {};  // part of `destination`
  uint32_t mask = 0xFFFFFFFF;
  RECTL destination = {};  // where the whole source would go
  uint32_t colourKey = 0;
  uint32_t filterMode = 0;  // 1 and 2: filtered
  uint32_t rotation = 0;  // quarter turns
  uint32_t flips = 0;     // bit 0 left and right, bit 1 top and bottom
  CStageProgram* program = nullptr;
  CTexUnitSet* textures = nullptr;
  uint32_t textureWidth = 0, textureHeight = 0;
  RegWriteListSet* lists = nullptr;
  uint32_t listParameter = 0;
};

// FALSE: nothing was drawn, or not all of it.
BOOL SurfaceBlt3d(CSurface* destination, CSurface* source, const Blt3dDesc* blit);
// For destinations that the engine can't draw into: the processor takes the nearest texels.
BOOL SurfaceSoftStretch(CSurface* destination, CSurface* source, const Blt3dDesc& blit);

// A blit with its textures and its program. The source's rectangles count in a space of placement.width x height.
struct Blt3dSetup {
  CStageProgram* program;
  CTexUnitSet* textures;
  QuadPlacement placement;
  uint32_t mask = 0xFFFFFFFF;
  uint32_t mode = 0x1000CC;  // of the control word
  uint32_t isFenced = TRUE;
  uint32_t blends = FALSE;
  RegWriteListSet* lists = nullptr;  // null: nothing is recorded
  uint32_t listParameter = 0;
  const Blt3dDesc* repeatable = nullptr;  // set when the device's own textures are used: the next blit may be the same
  BOOL continues = FALSE;                 // this draws another part of the blit before
  BOOL hasFieldColours = FALSE;           // see Blt3dDesc::FieldColours
};
BOOL SurfaceStretchBlt(CSurface* destination, const Blt3dSetup& setup);

// What the blits of a device draw with when the caller has nothing of his own.
struct CBlitTools {
  CBlitTools() { TexStageBlockInit(&stages); }

  CColorConvertProgram program;
  CBlitTexSet textures;
  CHw3dShadow* shadow = nullptr;
  BlitQuadCoords places;

  // What the shadow was given last, so that a similar blit needn't compare all of it.
  TexStageBlock stages;
  StageRecord units[kStages] = {};
  uint32_t unitCount = 0;
  uint32_t exported = 0;  // CStageProgram::revision; 0: the shadow may hold something else

  // The last blit. To repeat it, only its corners are sent; and for other surfaces of the same kind their addresses.
  struct Side {
    const CFormatDesc* format;
    uint32_t width, height, flags, widthFormat, heightDepth;

    bool operator==(const Side&) const = default;
  };
  struct Repetition {
    bool isPossible = false;
    Blt3dDesc blit;
    const CSurface *target = nullptr, *from = nullptr;
    Side destination = {}, source = {}, chroma = {};
    uint32_t program = 0;  // revision
  } last;
  static constexpr uint32_t kCornerWords = 15 * (kStages + 1);
  uint32_t corners[2 * kCornerWords] = {};  // packets: films that are stretched are drawn in two parts
  uint32_t cornerWords = 0;
};
