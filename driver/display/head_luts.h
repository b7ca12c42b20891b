// The outputs of a head as parts of its desktop, and the tables through which the engine draws what each of them shows.
#pragma once

#include "driver/display/palette.h"
#include "driver/memory/resource.h"

struct CHeadTable;

// ---- Places of a head's grid, counted row by row; more lookups are in head_table.h ----------------------------------

int32_t OutputAtCell(const CHeadTable* table, uint32_t cell);  // in the output table selected last; -1: none
int32_t HeadOutputAtCell(CHeadTable* table, uint32_t cell, uint32_t head);
int32_t MirrorRecordPipe(CHeadTable* table);  // -1: nothing is mirrored

// ---- Regions --------------------------------------------------------------------------------------------------------

// A table of 1024 entries, which the 3D engine reads as a texture.
struct LookupTable : CGpuSurfaceResource {
  SurfaceLayout layout = {};  // as the engine is told
};

struct HeadRegion {
  const GammaRamp1024* ramps;  // of the pipe; null: the desktop is shown without tables
  const LookupTable* red;
  const LookupTable* green;
  const LookupTable* blue;
  RECTL rect;                  // on the desktop, cut to the rectangle of HeadRegionBegin
  uint32_t pipe;
  uint32_t reserved;           // 1
  uint32_t output;
  uint32_t isInverse;          // the miniport says: the ramps are the inverse ones already
};
static_assert(sizeof(HeadRegion) == 12 * 4);

// One for each device. Everything runs under the device lock.
class CHeadLutSet : public DevObject {
 public:
  explicit CHeadLutSet(CPdev* pdev) : pdev(pdev) {}
  ~CHeadLutSet();
  CHeadLutSet(const CHeadLutSet&) = delete;
  CHeadLutSet& operator=(const CHeadLutSet&) = delete;

  CPdev* pdev;
  HeadRegion regions[4] = {};
  LookupTable red[4], green[4], blue[4];  // of each region
  uint32_t count = 0;
  uint32_t cursor = 0;       // the next region of HeadRegionNext
  RECTL clipped[4] = {};     // each one's part of the rectangle of HeadRegionBegin
  uint32_t isHit[4] = {};
  uint32_t isClipped = 0;    // there is such a rectangle
  uint32_t valid = 0;        // the regions have tables
  uint32_t uploaded = 0;     // and they are filled
  uint32_t uploads = 0;
};

BOOL HeadLutSetAttach(CPdev* pdev);
void HeadLutSetDetach(CPdev* pdev);
// After each mode set. FALSE when there is no room for the tables.
BOOL HeadLutSetSetup(CPdev* pdev);
// Gives the tables' memory back.
void HeadLutSetReset(CPdev* pdev);
// Fills the tables: with the ramps of each pipe, or with what undoes them.
void HeadLutUpload(CHeadLutSet* set, BOOL inverse);

// Begins to list the regions within a rectangle; null: all. The result is their number, which is 0 while the desktop is
// shown without tables. `offset` is added to the rectangle, and subtracted from those of the regions.
uint32_t HeadRegionBegin(CHeadLutSet* set, const RECTL* rect, const POINTL* offset);
// Gives the next region. TRUE: there is another one behind it.
BOOL HeadRegionNext(CHeadLutSet* set, HeadRegion* region);
