/*
 * Prepares the texture units for blits: it turns source surfaces into register words and works out
 * the texture coordinates of the rectangle to draw. Setting the sources only stores them and marks
 * the set dirty. The next export or emit validates the set, which runs the Build of its class to
 * fill the units. TexUnitSetQuadCoords reads the sizes and offsets that Build left in the units,
 * so it has to come after validation and before the corners are emitted.
 */
#include "driver/surface/texture_set.h"

#include "driver/memory/heap.h"
#include "platform/board.h"

namespace {

constexpr uint32_t kUnitOff = 0x10000;
constexpr uint32_t kUnitTexture = 0x40100;
constexpr uint32_t kClamped = 0x49;  // beyond its edges a texture goes on with its last texels
// The size lies in the low 14 bits of both layout words. The bits above it hold other things and
// must be kept when a size is replaced.
constexpr uint32_t kSizeMask = 0x3FFF;

// Texture coordinates that the units take, by how many are on.
constexpr uint8_t kCoordinateSets[kStages + 1][kStages] = {{}, {0}, {0, 2}, {0, 1, 3}, {0, 1, 2, 3}};
// Each coordinate set n of the row above contributes bit 12 + n: sets 0, 1 and 3 give 0x1000 +
// 0x2000 + 0x8000 = 0xB000. The two tables have to change together.
constexpr uint32_t kCoordMasks[kStages + 1] = {0, 0x1000, 0x5000, 0xB000, 0xF000};

uint32_t LayoutFormat(uint32_t count, uint32_t k) {
  if (count <= 2) return 0x500000;
  return count == 3 && k == 2 ? 0x400000 : 0x1600000;
}
uint32_t SampleScale(const CTexUnitSet* set) { return set->unitCount > 2 ? FloatWord(16) : FloatWord(32); }

void SetUnitOff(TexUnit* unit) {
  *unit = {};
  unit->words.control = kUnitOff;
  // The mask was cleared to 0, and a texel masked with 0 can't equal this key. TexUnitSetKey
  // replaces both words.
  unit->words.key = 0xFFFFFFFF;
}

void TakeLayout(TexUnit* unit, const SurfaceLayout& layout) {
  unit->words.address = layout.placement;
  unit->words.widthFormat = layout.widthFormat;
  unit->words.heightDepth = layout.heightDepth;
}

// Only the control packet depends on k. The others are the same for each unit, so they have to
// follow the control word of the unit that they belong to. A unit that is off needs nothing more
// than its control word.
void TexUnitEmit(const TexUnit& unit, uint32_t k, RegWriteList* list) {
  auto write = [list](uint8_t packet, uint32_t value) { RegListAppend(list, PacketRegister(packet), value); };
  const StageRecord& words = unit.words;
  write(static_cast<uint8_t>(kPktUnitControl + k), words.control);
  if (unit.IsOff()) return;
  write(kPktUnitFilter, words.levels);
  write(kPktUnitWrap, words.wrap);
  write(kPktUnitBorder, words.border);
  write(kPktUnitKey, words.key);
  write(kPktUnitKeyMask, words.keyMask);
  write(kPktUnitCoordinates, words.coordinates);
  write(kPktUnitAuxiliary, words.auxiliary);
  write(kPktUnitAddress, words.address);
  write(kPktUnitLayout, words.widthFormat);
  write(kPktUnitHeight, words.heightDepth);
}

// The third word of the last corner completes the rectangle.
void EmitCorners(const BlitQuadCoords& coords, RegWriteList* list) {
  auto write = [list](uint32_t packet, uint32_t value) {
    RegListAppend(list, PacketRegister(static_cast<uint8_t>(packet)), value);
  };
  // Texture coordinates of all units go out before any position, because the last position
  // completes the rectangle. The first word of a corner is 0 here and 1 in the position loop.
  for (uint32_t k = 0; k < kStages; ++k) {
    if (!coords.unitOn[k]) continue;
    for (uint32_t corner = 0; corner < 3; ++corner) {
      write(kPktVertex0 + corner, 0);
      write(kPktVertexZ, 0);
      // In this loop the Y packet carries v, and u follows in the packet of the unit's own
      // texture.
      write(kPktVertexY, FloatWord(coords.corners[corner].units[k].v));
      write(kPktVertexTexture + k, FloatWord(coords.corners[corner].units[k].u));
    }
  }
  for (uint32_t corner = 0; corner < 3; ++corner) {
    write(kPktVertex0 + corner, FloatWord(1));
    write(kPktVertexZ, 0);
    write(corner == 2 ? kPktVertexYLast : kPktVertexY, FloatWord(coords.corners[corner].y));
    write(kPktVertexX, FloatWord(coords.corners[corner].x));
  }
}

// The drawn part of the destination, in fractions of its sides.
struct Fractions {
  float x0, x1, y0, y1;
};

// Turns a part of the unit square by quarters, keeping x0 <= x1 and y0 <= y1 for an ordered part.
// One quarter takes the left strip {0, 0.25, 0, 1} to the top strip {0, 1, 0, 0.25}.
Fractions QuadFractionRotate(const Fractions& f, uint32_t quarters) {
  switch (quarters) {
    case 1: return {1 - f.y1, 1 - f.y0, f.x0, f.x1};
    case 2: return {1 - f.x1, 1 - f.x0, 1 - f.y1, 1 - f.y0};
    case 3: return {f.y0, f.y1, 1 - f.x1, 1 - f.x0};
    default: return f;
  }
}

// The corners of the source that come to lie top left, top right and bottom left: bit 0 right, bit 1 bottom.
constexpr uint8_t kTurnedCorners[4][3] = {{0, 1, 2}, {2, 0, 3}, {3, 2, 1}, {1, 3, 0}};

struct TexSpan {
  float from, to;
};

void QuadCornerAssign(BlitQuadCoords* coords, uint32_t k, const TexSpan& u, const TexSpan& v, uint32_t rotation) {
  const float hu = coords->halfTexel[k].u, hv = coords->halfTexel[k].v;
  for (uint32_t corner = 0; corner < 3; ++corner) {
    const bool right = kTurnedCorners[rotation][corner] & 1, bottom = kTurnedCorners[rotation][corner] & 2;
    // The first pair addresses the source area. The second runs over the whole texture, from 0 to
    // 1, moved by the same half texel.
    coords->corners[corner].units[k] = {right ? u.to : u.from, bottom ? v.to : v.from, right ? hu + 1 : hu,
                                        bottom ? hv + 1 : hv};
  }
}

}  // namespace

BOOL TexUnitSetKey(StageRecord* words, const CFormatDesc* format, uint32_t key) {
  if (!FormatPackValue(format, &words->key, key, kUsageTexture)) return FALSE;
  // Of pixels that have no alpha the unit reads the unused bits, which may be anything.
  words->keyMask = format->id == Format::X1R5G5B5   ? 0x3FFFFFFF
                   : format->id == Format::X4R4G4B4 ? 0x00FFFFFF
                                                    : 0xFFFFFFFF;
  // The key loses the same bits as the texels. A bit left in the key but masked out of the texel
  // would keep the two from ever matching.
  words->key &= words->keyMask;
  return TRUE;
}

CTexUnitSet::CTexUnitSet() {
  for (TexUnit& unit : units) SetUnitOff(&unit);
}

BOOL TexUnitSetValidate(CTexUnitSet* set) {
  if (!set->dirty) return TRUE;
  // A failed Build leaves the set dirty, so the next call tries again instead of using units that
  // are only partly filled.
  if (!set->Build()) return FALSE;
  set->dirty = FALSE;
  set->built = TRUE;
  return TRUE;
}

BOOL TexUnitSetExport(CTexUnitSet* set, TexStageBlock* block, uint32_t chipWord) {
  const BOOL isValid = TexUnitSetValidate(set);
  if (isValid) {
    block->stageCount = set->unitCount;
    for (uint32_t k = 0; k < set->unitCount; ++k) {
      block->stages[k] = set->units[k].words;
      // The layout format depends on how many units are on, so it is filled in here rather than
      // kept with the unit's words.
      block->stages[k].layoutFormat = LayoutFormat(set->unitCount, k);
    }
  }
  if (IsLaterChip(chipWord)) {
    block->flags |= 1;
    block->sampleScale = SampleScale(set);
  }
  return isValid;
}

BOOL TexUnitSetEmit(CTexUnitSet* set, CPdev* pdev, RegWriteList* list, const BlitQuadCoords* coords) {
  const BOOL isValid = TexUnitSetValidate(set);
  if (isValid) {
    const bool isLater = IsLaterChip(pdev->chipWord);
    for (uint32_t k = 0; k < set->unitCount; ++k) {
      TexUnitEmit(set->units[k], k, list);
      // This packet has no unit number either, so it is written directly after the words of its
      // unit.
      if (isLater) RegListAppend(list, PacketRegister(kPktUnitLayoutFormat), LayoutFormat(set->unitCount, k));
    }
    if (isLater) RegListAppend(list, PacketRegister(kPktSampleScale), SampleScale(set));
  }
  if (coords) EmitCorners(*coords, list);
  return isValid;
}

// Computes where each corner of the destination reads in each texture. The destination must have
// an area and the source space a width and height, since all of them are divisors.
void TexUnitSetQuadCoords(const CTexUnitSet* set, BlitQuadCoords* coords, const QuadPlacement& placement) {
  const uint32_t rotation = placement.rotation & 3;
  const RECTL& to = placement.destination;
  const auto width = static_cast<float>(to.right - to.left), height = static_cast<float>(to.bottom - to.top);
  const RECTL& drawn = placement.drawn;
  // The drawn part is given in the target's directions, so it is turned back by the opposite
  // rotation to lie in the source's. For a destination from 0 to 100 of which 25 to 50 is drawn,
  // x0 is 0.25 and x1 is 0.5 before the turn.
  Fractions part = QuadFractionRotate({static_cast<float>(drawn.left - to.left) / width,
                                             static_cast<float>(drawn.right - to.left) / width,
                                             static_cast<float>(drawn.top - to.top) / height,
                                             static_cast<float>(drawn.bottom - to.top) / height},
                                            (4 - rotation) & 3);

  const RECTL& from = placement.source;
  const auto spaceWidth = static_cast<float>(placement.width), spaceHeight = static_cast<float>(placement.height);
  const float su = static_cast<float>(from.right - from.left) / spaceWidth;
  const float sv = static_cast<float>(from.bottom - from.top) / spaceHeight;
  const float uStart = static_cast<float>(from.left) / spaceWidth, vStart = static_cast<float>(from.top) / spaceHeight;
  const bool isOnSide = rotation & 1;
  // A flip swaps the direction as well as the side: the part from 0.25 to 0.5 becomes 0.75 to 0.5,
  // so the coordinates run backwards.
  const bool isFlippedX = placement.flips & 1, isFlippedY = placement.flips & 2;
  // What is cut off on one side of the target lies on the other side of a flipped source.
  if (isFlippedX) part.x0 = 1 - part.x0, part.x1 = 1 - part.x1;
  if (isFlippedY) part.y0 = 1 - part.y0, part.y1 = 1 - part.y1;

  for (uint32_t k = 0; k < kStages; ++k) {
    const TexUnit& unit = set->units[k];
    auto& half = coords->halfTexel[k];
    coords->unitOn[k] = k < set->unitCount && !unit.IsOff();
    coords->unitFiltered[k] = coords->unitOn[k] && unit.words.Filter() != 0;
    half = {0, 0};
    if (!coords->unitOn[k]) continue;

    const auto texels = static_cast<float>(unit.width), rows = static_cast<float>(unit.height);
    // With 256 texels, an area over half of them, the whole source and a destination 64 wide, this
    // is 256 / 64 * 0.5 = 2. On its side, the source's width runs along the destination's height.
    float du = texels / (isOnSide ? height : width) * unit.across * su;  // texels for each pixel
    float dv = rows / (isOnSide ? width : height) * unit.down * sv;
    // Half a turn and three quarters reverse u, one quarter and half a turn reverse v, as
    // kTurnedCorners shows. A flip along the same axis cancels that, hence the comparison.
    if (isFlippedX != (rotation >= 2)) du = -du;
    if (isFlippedY != (rotation == 1 || rotation == 2)) dv = -dv;
    half = {0.5f / texels, 0.5f / rows};
    // Where the shift is scaled, it becomes half a destination pixel instead of half a texel: at 2
    // texels per pixel and 256 texels it is 2 * 0.5 / 256, one whole texel. Mode 0 scales both
    // axes, 1 only v, 2 only u and 3 neither. A step of 0 leaves the half texel as it is.
    if (placement.filterMode != 1 && placement.filterMode != 3 && du != 0) half.u *= du;
    if (placement.filterMode != 2 && placement.filterMode != 3 && dv != 0) half.v *= dv;

    // Maps a fraction of the source rectangle into the texture. With scale 0.5, start 0 and size
    // 1, the fraction 0.25 lands at 0.125, and the shift then adds the half texel and the place
    // where the area begins.
    auto span = [](float scale, float start, float size, float first, float last, float shift) {
      return TexSpan{scale * (start + size * first) + shift, scale * (start + size * last) + shift};
    };
    TexSpan u = span(unit.across, uStart, su, part.x0, part.x1, half.u + unit.left);
    TexSpan v = span(unit.down, vStart, sv, part.y0, part.y1,
                     half.v + unit.top - (placement.halfTexel ? 0.5f / rows : 0));
    QuadCornerAssign(coords, k, u, v, rotation);
  }
}

// ---- Sources of blits -----------------------------------------------------------------------------------------------

namespace {

uint32_t FilterWord(uint32_t mode) { return 0x1000 | (mode == 2 ? 0x9 : mode == 1 ? 0x12 : 0); }

// Fills one unit from its source. On FALSE the unit may be half filled, which is why the set then
// has to stay dirty.
BOOL BlitTexSetUnitSetup(CBlitTexSet* set, uint32_t k, uint32_t coordinateSet) {
  const BlitSource& source = set->sources[k];
  const CSurface* surface = source.surface;
  TexUnit& unit = set->units[k];
  // Starts from a cleared unit, so that no colour key of an earlier source remains.
  SetUnitOff(&unit);
  StageRecord& words = unit.words;
  words.control = kUnitTexture | 1u << coordinateSet;
  words.levels = FilterWord(source.filterMode);
  words.wrap = kClamped;
  if (source.flags & BlitSource::ColourKey && !TexUnitSetKey(&words, surface->format, source.colourKey)) return FALSE;
  TakeLayout(&unit, surface->layouts[kUsageBlitSource]);
  // The replacements come after TakeLayout, which would overwrite them, and before the size is
  // read back from the words.
  if (source.flags & BlitSource::OwnAddress) words.address = source.address;
  if (source.flags & BlitSource::HeightIsBottom)
    words.heightDepth = (words.heightDepth & ~kSizeMask) | (static_cast<uint32_t>(source.area.bottom) & kSizeMask);

  unit.width = words.widthFormat & kSizeMask;
  unit.height = words.heightDepth & kSizeMask;
  // Both sizes are divisors below and in TexUnitSetQuadCoords.
  if (!unit.width || !unit.height) return FALSE;
  // A small level begins inside of the block that it shares.
  const bool isInTail = surface->isLevel && surface->tail.inTail;
  const auto x = static_cast<int32_t>(isInTail ? surface->tail.x : 0);
  const auto y = static_cast<int32_t>(isInTail ? surface->tail.y : 0);
  const auto width = static_cast<float>(unit.width), height = static_cast<float>(unit.height);
  // Offsets are fractions of the texture. An area that begins at 0 in a level whose tail.x is 16
  // gives 16 / 64 = 0.25 in a texture 64 wide. The tail moves only the start, not the extent.
  unit.left = static_cast<float>(x + source.area.left) / width;
  unit.top = static_cast<float>(y + source.area.top) / height;
  unit.across = static_cast<float>(source.area.right - source.area.left) / width;
  unit.down = static_cast<float>(source.area.bottom - source.area.top) / height;
  return TRUE;
}

}  // namespace

// Stamps the memory blocks of the sources with the serial as their last use. Sources without a
// surface or a block are passed over.
void CBlitTexSet::SetSourceMode(uint32_t serial) {
  for (const BlitSource& source : sources)
    if (source.surface && source.surface->block) source.surface->block->lastUse = serial;
}

// Syncs the source surfaces, and leaves the sources themselves in the set.
void CBlitTexSet::Release() {
  for (const BlitSource& source : sources)
    if (source.surface) SurfaceSync(source.surface);
}

BOOL CBlitTexSet::Build() {
  // Counting stops at the first empty place: with sources 0 and 2 given but not 1, only one unit
  // is built and source 2 is ignored.
  unitCount = 0;
  while (unitCount < kStages && sources[unitCount].surface) ++unitCount;
  if (!unitCount) return FALSE;
  coordMask = kCoordMasks[unitCount];
  for (uint32_t k = 0; k < unitCount; ++k)
    if (!BlitTexSetUnitSetup(this, k, kCoordinateSets[unitCount][k])) return FALSE;
  // Units above the count may still hold an earlier, larger set, so they are switched off.
  for (uint32_t k = unitCount; k < kStages; ++k) SetUnitOff(&units[k]);
  return TRUE;
}

BOOL BlitTexSetSources(CBlitTexSet* set, const BlitSource* s0, const BlitSource* s1, const BlitSource* s2,
                       const BlitSource* s3) {
  if (!s0) return FALSE;
  const BlitSource* given[kStages] = {s0, s1, s2, s3};
  // Places that aren't given are reset, otherwise a source from the previous blit would be counted
  // by Build. The surface pointers have to stay valid while the set is in use.
  for (uint32_t k = 0; k < kStages; ++k) set->sources[k] = given[k] ? *given[k] : BlitSource{};
  set->dirty = TRUE;
  return TRUE;
}

void HandlerTexSetSource(CHandlerTexSet* set, CSurface* surface, const SurfaceLayout* const (&tables)[3]) {
  BlitSource source;
  source.surface = surface;
  BlitTexSetSources(set, &source);
  // Only pointers are kept, so the layouts must live until Build has read them.
  for (uint32_t i = 0; i < 3; ++i) set->tables[i] = tables[i];
}

BOOL CHandlerTexSet::Build() {
  // The source's texel says where to look in the tables, the last of which comes first.
  constexpr uint32_t kControls[kStages] = {0x40E01, 0x880102, 0x880104, 0x800108};
  if (!sources[0].surface) return FALSE;
  // Only the source takes coordinates from the rectangle, so one set is enough although all units
  // are on.
  coordMask = kCoordMasks[1];
  unitCount = kStages;
  for (uint32_t k = 0; k < kStages; ++k) {
    TexUnit& unit = units[k];
    SetUnitOff(&unit);
    unit.words.control = kControls[k];
    unit.words.wrap = kClamped;
    // Tables keep a size of 1, which TexUnitSetQuadCoords can divide by.
    unit.width = unit.height = 1;
    if (k == 0) {
      TakeLayout(&unit, sources[0].surface->layouts[kUsageBlitSource]);
      unit.width = unit.words.widthFormat & kSizeMask;
      unit.height = unit.words.heightDepth & kSizeMask;
      // The whole surface is the source here; the area in the BlitSource isn't used.
      unit.across = unit.down = 1;
    } else {
      // Units 1, 2 and 3 take tables 2, 1 and 0. A missing table fails the whole set.
      if (!tables[kStages - 1 - k]) return FALSE;
      TakeLayout(&unit, *tables[kStages - 1 - k]);
    }
  }
  return TRUE;
}
