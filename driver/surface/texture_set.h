// What the texture units of the 3D engine read while it draws a blit, and where each corner of the target lies in it.
#pragma once

#include "driver/chip/write_list.h"
#include "driver/state/texture_stages.h"
#include "driver/surface/surface.h"

struct TexUnit {
  StageRecord words;  // what the engine gets
  uint32_t width, height;  // in texels
  float left, top;         // of the part that is read, as parts of the whole
  float across, down;      // its size

  bool IsOff() const { return words.Filter() == 1; }
};

// Texels with this pixel value are left out. FALSE, and nothing changed, for formats that know no keys.
BOOL TexUnitSetKey(StageRecord* words, const CFormatDesc* format, uint32_t key);

class CTexUnitSet : public DevObject {
 public:
  CTexUnitSet();
  virtual ~CTexUnitSet() = default;

  // Gets the fence behind the drawing: until it has passed, the engine may read the sources.
  virtual void SetSourceMode(uint32_t /*serial*/) {}
  // Before the sources are read: ends all drawing into them.
  virtual void Release() {}
  virtual BOOL Build() { return FALSE; }
  // Null where a unit reads something else.
  virtual CSurface* SourceOf(uint32_t /*unit*/) const { return nullptr; }

  uint32_t coordMask = 0;  // into the control word of the drawing: the coordinates that each corner has
  TexUnit units[kStages];
  uint32_t unitCount = 0;  // in use
  uint32_t dirty = FALSE, built = FALSE;
};

// How a blit lies on the texture units: by unit, and for the top left, top right and bottom left corner.
struct BlitQuadCoords {
  struct Coordinate { float u, v, e, f; };
  struct Corner {
    float x, y;  // on the target; from the caller
    Coordinate units[kStages];
  };

  uint32_t unitOn[kStages];
  uint32_t unitFiltered[kStages];
  Corner corners[3];
  struct { float u, v; } halfTexel[kStages];
};

struct QuadPlacement {
  RECTL source;          // in a space of the size below
  RECTL destination;     // where the whole source would go
  RECTL drawn;           // part of `destination`
  uint32_t width, height;
  uint32_t rotation = 0;  // quarter turns
  uint32_t flips = 0;     // bit 0 left and right, bit 1 top and bottom
  uint32_t filterMode = 0;
  uint32_t halfTexel = 0;  // non-zero: half a row higher
};

// Build the set when its parameters have changed. FALSE when that fails.
BOOL TexUnitSetValidate(CTexUnitSet* set);
// Writes the units' words into a block, which TexRecordAssign then takes over into a shadow.
BOOL TexUnitSetExport(CTexUnitSet* set, TexStageBlock* block, uint32_t chipWord);
// `coords` may be null.
BOOL TexUnitSetEmit(CTexUnitSet* set, CPdev* pdev, RegWriteList* list, const BlitQuadCoords* coords);
// Fills in everything but the corners' positions. The set is valid. Computes with floats: under a CFpuGuard.
void TexUnitSetQuadCoords(const CTexUnitSet* set, BlitQuadCoords* coords, const QuadPlacement& placement);

// ---- Sources of blits -----------------------------------------------------------------------------------------------

struct BlitSource {
  enum Flags : uint32_t { ColourKey = 1, HeightIsBottom = 2, OwnAddress = 4 };

  uint32_t flags = 0;
  CSurface* surface = nullptr;
  uint32_t address = 0;  // with OwnAddress, in place of the surface's
  RECTL area = {};       // in texels of the surface
  uint32_t filterMode = 0;  // 1 and 2: filtered
  uint32_t colourKey = 0;   // a pixel
};

class CBlitTexSet : public CTexUnitSet {
 public:
  void SetSourceMode(uint32_t serial) override;
  void Release() override;
  BOOL Build() override;
  CSurface* SourceOf(uint32_t unit) const override { return sources[unit].surface; }

  BlitSource sources[kStages];
};
// The first is needed, the others may be null. The surfaces have to live until the set has been exported or emitted,
// and released.
BOOL BlitTexSetSources(CBlitTexSet* set, const BlitSource* s0, const BlitSource* s1 = nullptr,
                       const BlitSource* s2 = nullptr, const BlitSource* s3 = nullptr);

// A source whose colours go through three tables.
class CHandlerTexSet final : public CBlitTexSet {
 public:
  CHandlerTexSet() { dirty = TRUE; }
  BOOL Build() override;

  const SurfaceLayout* tables[3] = {};
};
void HandlerTexSetSource(CHandlerTexSet* set, CSurface* surface, const SurfaceLayout* const (&tables)[3]);
