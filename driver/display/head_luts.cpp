/*
 * Splits the desktop of a head into one region for each output it shows, and gives each region
 * three lookup tables filled from the gamma ramps of its pipe. HeadLutSetSetup builds the regions
 * and allocates the tables, HeadLutUpload fills them, and HeadRegionBegin with HeadRegionNext
 * hands the regions out one by one. Two flags steer this: `valid` says that the tables exist,
 * `uploaded` that they are filled. Releasing the tables clears both, and a listing then yields
 * nothing until the next setup. The cursor and the clipped rectangles live in the set as well, so
 * only one listing can run at a time.
 */
#include "driver/display/head_luts.h"

#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/display/head_table.h"
#include "driver/memory/heap.h"
#include "driver/memory/vidmem_layout.h"

namespace {

constexpr uint32_t kEntries = 1024;
constexpr uint32_t kTableFormat = 0x34;  // ten bits for each colour
constexpr uint32_t kTableMode = 3;       // the texture unit reads it by index
constexpr uint32_t kRow = 32;

enum class Table { Red, Green, Blue };

// Red and blue stand in one column, green in one row.
BOOL TableAllocate(LookupTable* table, CPdev* pdev, Table which) {
  const bool isRow = which == Table::Green;
  SurfaceLayout layout = {};
  LayoutSetWidthFormat(&layout, isRow ? kEntries : 1, Tiling::Source, kTableFormat, isRow ? kTableMode : 0);
  LayoutSetHeightDepth(&layout, isRow ? 1 : kEntries, 1);
  layout.chipWord = pdev->chipWord;
  table->layout = layout;

  // The engine finds the row's entries as in an image 32 pixels wide, and so the CPU has to see them. All chips get the
  // room of the early ones, whose tiles are higher.
  layout.chipWord = 0;
  VidMemRequest& request = table->request;
  request.column = kColumnSecondFirst;
  request.kind = MemoryKind::Local;
  request.head = pdev->headIndex;
  request.size = SurfaceLayoutSize(layout, 1);
  request.alignment = SurfaceBaseAlignment(layout, 1);
  // The CPU sees the row of 1024 by 1 as 32 by 32, while size and alignment above still come from
  // the row's own shape.
  if (isRow) {
    LayoutSetWidthFormat(&layout, kRow, Tiling::Source, kTableFormat, 0);
    LayoutSetHeightDepth(&layout, kEntries / kRow, 1);
  }
  layout.chipWord = pdev->chipWord;
  request.layout = layout;
  if (!table->AllocateMemory(pdev->vidMem->layout)) return FALSE;
  // The place in memory is known only after the allocation, so the engine's layout gets it last.
  table->layout.placement = table->enginePlacement;
  return TRUE;
}

BOOL LutSurfaceWrite(LookupTable* table, const uint16_t* ramp, Table which) {
  uint8_t* to = SurfaceGetAddress(table, nullptr, TRUE, kViewAccessWrite);
  if (!to) return FALSE;
  const uint32_t perRow = which == Table::Green ? kRow : 1, pitch = SurfacePitch(table->request.layout);
  const uint32_t shift = which == Table::Red ? 20 : which == Table::Green ? 10 : 0;
  for (uint32_t i = 0; i < kEntries; ++i)
    reinterpret_cast<uint32_t*>(to + i / perRow * pitch)[i % perRow] = static_cast<uint32_t>(ramp[i] >> 6) << shift;
  DevSurfaceUnmap(table);
  table->block->lastUse = kUnfencedUse;  // texture units read it without a bind
  return TRUE;
}

void ForTables(CHeadLutSet* set, void (*run)(LookupTable* table)) {
  for (uint32_t i = 0; i < 4; ++i)
    for (LookupTable* table : {&set->red[i], &set->green[i], &set->blue[i]}) run(table);
}

// `count` and the regions keep their old contents; it is the cleared `valid` that stops uploads
// and listings from using them.
void ReleaseTables(CHeadLutSet* set) {
  ForTables(set, [](LookupTable* table) { table->FreeMemory(); });
  set->valid = set->uploaded = 0;
}

}  // namespace

// ---- Places of the grid ---------------------------------------------------------------------------------------------

int32_t OutputAtCell(const CHeadTable* table, uint32_t cell) {
  for (uint32_t output = 0; output < kOutputs; ++output) {
    POINTL place;
    // With 3 columns, the place x = 1, y = 1 is cell 4.
    if (OutputSlotCell(table, output, &place) && place.x + table->selected->columns * place.y == cell)
      return static_cast<int32_t>(output);
  }
  return -1;
}

int32_t HeadOutputAtCell(CHeadTable* table, uint32_t cell, uint32_t head) {
  if (head >= kMaximumHeads) return -1;
  // The selection outlasts the call, so later lookups through `selected` read this head too.
  table->selected = &table->heads[head].outputs;
  return OutputAtCell(table, cell);
}

int32_t MirrorRecordPipe(CHeadTable* table) {
  const int32_t output = MirrorRecordFirstOutput(table);
  // The test comes before the cast, which would turn -1 into a huge output number.
  return output < 0 ? -1 : OutputSlotPipe(table, static_cast<uint32_t>(output));
}

// ---- Tables ---------------------------------------------------------------------------------------------------------

CHeadLutSet::~CHeadLutSet() { ReleaseTables(this); }

BOOL HeadLutSetAttach(CPdev* pdev) { return (pdev->headLuts = new CHeadLutSet(pdev)) != nullptr; }

void HeadLutSetDetach(CPdev* pdev) {
  delete pdev->headLuts;
  pdev->headLuts = nullptr;
}

void HeadLutSetReset(CPdev* pdev) {
  if (pdev->headLuts) ReleaseTables(pdev->headLuts);
}

BOOL HeadLutSetSetup(CPdev* pdev) {
  CHeadLutSet* set = pdev->headLuts;
  CHeadTable* heads = pdev->adapter->headTable;
  if (!set) return FALSE;
  // The old tables go before anything can fail, so each FALSE below leaves a set that lists
  // nothing.
  ReleaseTables(set);
  if (!heads) return FALSE;

  const C2dRenderContext& transform = pdev->transform;
  const bool hasTables = transform.active && (transform.flags & kTransformTables);
  set->count = 0;
  for (uint32_t output = 0; output < kOutputs; ++output) {
    const auto head = static_cast<int32_t>(pdev->headIndex);
    if (FindHeadForOutput(heads, output) != head) continue;
    // Regions are numbered without gaps: if the head shows outputs 1 and 3, they become regions 0
    // and 1.
    const uint32_t i = set->count++;
    HeadRegion& region = set->regions[i];
    region = {};
    region.pipe = static_cast<uint32_t>(OutputPipe(heads, output));
    region.reserved = 1;
    region.output = output;
    region.isInverse = 1;
    HeadOutputRect(heads, output, pdev->headIndex, &region.rect);
    if (transform.active && (transform.flags & kTransformMoves))
      Transform2dRect(transform, &region.rect, nullptr, TRUE);
    // Without tables the region still gets its pipe, output and rectangle, but its pointers stay
    // null and `valid` stays 0.
    if (!hasTables) continue;

    // This points into the adapter's ramps and copies nothing, so an upload reads what they hold
    // at that time.
    region.ramps = reinterpret_cast<const GammaRamp1024*>(&pdev->adapter->gamma->ramps[region.pipe]);
    region.isInverse = 0;
    region.red = &set->red[i];
    region.green = &set->green[i];
    region.blue = &set->blue[i];
    if (TableAllocate(&set->red[i], pdev, Table::Red) && TableAllocate(&set->green[i], pdev, Table::Green) &&
        TableAllocate(&set->blue[i], pdev, Table::Blue))
      continue;
    // One table without room gives up all of them, including those of the regions before.
    ReleaseTables(set);
    return FALSE;
  }
  set->valid = hasTables && set->count != 0;
  return TRUE;
}

// ---- Upload ---------------------------------------------------------------------------------------------------------

void GammaInverseLut(const uint16_t* ramp, uint16_t* out, uint32_t n) {
  constexpr uint16_t kGap = 0xFFFF;
  // `out` needs n + 1 entries, the last one as a stop. The marker can't be mistaken for a value:
  // with 1024 entries the largest one written below is 64 * 1023 = 65472.
  for (uint32_t i = 0; i < n; ++i) out[i] = kGap;
  // Swaps index and value. When several entries share a value, the last one wins; values that no
  // entry has stay gaps.
  for (uint32_t i = 0; i < n; ++i) out[ramp[i] >> 6] = static_cast<uint16_t>(64 * i);
  // This entry is no gap, so the search for the end of a gap stops here at the latest.
  out[n] = static_cast<uint16_t>(64 * (n - 1));

  int32_t last = 0;
  for (uint32_t i = 0; i < n; ++i) {
    if (out[i] == kGap) {
      uint32_t end = i + 1;
      while (out[end] == kGap) ++end;
      // Fills a gap in even steps. With 128 before it, three empty entries and 384 behind, the
      // step is (384 - 128) / 4 = 64, which gives 192, 256 and 320.
      const int32_t step = (out[end] - last) / static_cast<int32_t>(end - i + 1);
      for (; i < end; ++i) out[i] = static_cast<uint16_t>(last += step);
    }
    last = out[i];
  }
}

void HeadLutUpload(CHeadLutSet* set, BOOL inverse) {
  if (!set->valid) return;
  CPdev* pdev = set->pdev;
  DevLockExpect(pdev->adapter);
  BOOL isDone = TRUE;  // else the next enumeration tries again
  for (uint32_t i = 0; i < set->count; ++i) {
    HeadRegion& region = set->regions[i];
    const InverseRampRequest question = {region.pipe, region.reserved};
    InverseRampReply answer = {};
    region.isInverse = 1;
    const bool isKnown = MiniportRequest(pdev->miniport, kRequestInverseRamp, &question, &answer) && answer.valid;
    // New tables hold whatever their memory held.
    if (!isKnown && set->uploaded) continue;
    // If the miniport gave no answer, the flag stays 1 and the ramps are written as they are.
    if (isKnown) region.isInverse = answer.isInverted;

    const struct { LookupTable* table; const uint16_t* ramp; Table which; } tables[] = {
        {&set->red[i], region.ramps->red, Table::Red},
        {&set->green[i], region.ramps->green, Table::Green},
        {&set->blue[i], region.ramps->blue, Table::Blue}};
    for (const auto& [table, ramp, which] : tables) {
      uint16_t inverted[kEntries + 1];
      // Ramps that are inverse already must not be inverted again, as that would bring the plain
      // ones back.
      const bool inverts = isKnown && inverse && !region.isInverse;
      if (inverts) GammaInverseLut(ramp, inverted, kEntries);
      // No short circuit here: after one failed write the other tables are still filled.
      isDone &= LutSurfaceWrite(table, inverts ? inverted : ramp, which);
    }
  }
  ++set->uploads;
  set->uploaded = isDone;
}

// ---- Enumeration ----------------------------------------------------------------------------------------------------

uint32_t HeadRegionBegin(CHeadLutSet* set, const RECTL* rect, const POINTL* offset) {
  if (!set->valid) return 0;
  if (!set->uploaded) HeadLutUpload(set, FALSE);
  set->isClipped = rect != nullptr;
  set->cursor = 0;
  if (!rect) return set->count;

  const POINTL moved = offset ? *offset : POINTL{0, 0};
  uint32_t hits = 0;
  // Stands at the end until the first hit moves it, so a rectangle that meets no region lists
  // nothing.
  set->cursor = set->count;
  for (uint32_t i = 0; i < set->count; ++i) {
    RECTL& clipped = set->clipped[i];
    clipped = *rect;
    // An offset of 1920 takes 0 to 100 to 1920 to 2020 on the desktop, where it is cut to the
    // region; the part left is moved back for the caller.
    RectOffset(&clipped, moved.x, moved.y);
    set->isHit[i] = RectIntersectWith(&clipped, set->regions[i].rect) != FALSE;
    if (!set->isHit[i]) continue;
    RectOffset(&clipped, -moved.x, -moved.y);
    if (hits++ == 0) set->cursor = i;
  }
  return hits;
}

BOOL HeadRegionNext(CHeadLutSet* set, HeadRegion* region) {
  // The tables may have been released since HeadRegionBegin; the listing then ends.
  if (!set->valid) set->cursor = set->count;
  if (set->cursor >= set->count) return FALSE;
  const uint32_t i = set->cursor++;
  *region = set->regions[i];
  if (set->isClipped) {
    region->rect = set->clipped[i];
    while (set->cursor < set->count && !set->isHit[set->cursor]) ++set->cursor;
  }
  // The last region is delivered together with FALSE, as is the case of nothing left. A caller has
  // to go by the number from HeadRegionBegin, or use the region before it tests the result.
  return set->cursor < set->count;
}
