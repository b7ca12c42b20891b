/*
 * Copies, stretches and converts surfaces by having the 3D engine draw rectangles with the source
 * as texture. SurfaceBlt3d sorts out what the engine can't reach, fills a Blt3dSetup and hands it
 * to SurfaceStretchBlt, where a CBlit checks the request, updates the shadow, writes state and
 * corners into the ring and kicks it, with a fence if wanted. The device's CBlitTools outlive the
 * blits and hold the shadow, the corners and a record of the last blit, which lets a similar one
 * go out with new addresses alone. Whoever changes one of these has to keep the others in step.
 */
#include "driver/surface/blit3d.h"

#include <algorithm>
#include <cstddef>

#include "driver/core/device_lock.h"
#include "driver/core/fpu_area.h"
#include "driver/core/geometry.h"
#include "driver/memory/heap.h"
#include "driver/ring/fences.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"
#include "driver/surface/scratch_surface.h"

namespace {

constexpr LONG kTargetReach = kEngine3dReach;
constexpr LONG kWidestTexture = 4064;  // tiled ones: wider ones have to be copied
constexpr LONG kPieceTexels = 1024;    // to be read for a piece; it may begin anywhere in the first tiles
// The target's address moves in steps of kTargetUnit, so a piece may begin up to 1023 pixels
// behind it. With that much taken off, its end stays within the engine's reach.
constexpr LONG kTargetUnit = 1024, kTargetPiece = kTargetReach - kTargetUnit;

constexpr bool IsWithin(const RECTL& r, LONG width, LONG height) {
  return r.left >= 0 && r.top >= 0 && r.right <= width && r.bottom <= height;
}

constexpr LONG Floor(float value) {
  const auto cut = static_cast<LONG>(value);
  return static_cast<float>(cut) > value ? cut - 1 : cut;
}
constexpr float Size(float value) { return value < 0 ? -value : value; }
constexpr LONG Bounded(LONG value, LONG low, LONG high) { return value < low ? low : value > high ? high : value; }

// One axis of a rectangle in equal pieces, but for the last.
struct Pieces {
  LONG start, end, size;

  // Sizes are made even, which keeps the pairs of lines together that share a row of field
  // colours. 1000 pixels in 3 pieces give 333, then 334, so the pieces are 334, 334 and 332. A
  // range shorter than its count goes in steps of 1.
  Pieces(LONG start, LONG end, LONG count) : start(start), end(end), size((end - start) / count) {
    size += size & 1;
    if (!size) size = 1;
  }
  LONG EndOf(LONG at) const { return end - at > size ? at + size : end; }
};

// The part of a texture that belongs to a piece: the corner of the target, and what changes with each pixel.
struct TexelWalk {
  float s, t;  // in texels
  float sAcross, tAcross, sDown, tDown;

  // Corner 0 is the start, corner 1 lies across from it and corner 2 below. Divided by the piece's
  // size, their distances become steps per pixel: 2048 texels over 1024 pixels give sAcross = 2.
  // With a width and height of 1 the steps are the whole edges, as DrawPieces uses them.
  TexelWalk(const TexUnit& unit, const BlitQuadCoords& coords, uint32_t k, LONG width, LONG height) {
    auto s0 = [&](uint32_t corner) { return coords.corners[corner].units[k].u * static_cast<float>(unit.width); };
    auto t0 = [&](uint32_t corner) { return coords.corners[corner].units[k].v * static_cast<float>(unit.height); };
    s = s0(0);
    t = t0(0);
    sAcross = (s0(1) - s) / static_cast<float>(width);
    tAcross = (t0(1) - t) / static_cast<float>(width);
    sDown = (s0(2) - s) / static_cast<float>(height);
    tDown = (t0(2) - t) / static_cast<float>(height);
  }

  // With the neighbours that a filter takes.
  RECTL Area(const TexUnit& unit, LONG width, LONG height) const {
    // Steps are negative when the picture is turned or flipped, so either end collects the steps
    // that lead its way. A start of 10.5 with one texel per pixel over 4 pixels reaches 13.5 and
    // gives texels 9 to 15, the end being 16. The bounds keep at least one texel, inside the
    // texture.
    auto span = [&](float start, float across, float down, LONG size, LONG* first, LONG* end) {
      const float x = across * static_cast<float>(width - 1), y = down * static_cast<float>(height - 1);
      *first = Bounded(Floor(start + (x < 0 ? x : 0) + (y < 0 ? y : 0)) - 1, 0, size - 1);
      *end = Bounded(Floor(start + (x > 0 ? x : 0) + (y > 0 ? y : 0)) + 3, *first + 1, size);
    };
    RECTL area;
    span(s, sAcross, sDown, static_cast<LONG>(unit.width), &area.left, &area.right);
    span(t, tAcross, tDown, static_cast<LONG>(unit.height), &area.top, &area.bottom);
    return area;
  }
};

// Target and sources get the serial of the new fence as their last use, or kUnfencedUse without
// one.
void FinishBlit(CSurface* target, CTexUnitSet* set, bool isFenced) {
  CPrimaryDmaBuffer* ring = target->pdev->commandRing;
  uint32_t serial = kUnfencedUse;
  if (isFenced) {
    uint32_t* at = ring->Reserve(5);
    serial = NextFenceSerial(ring->shared);
    // The control word is switched for the tags and put back to the ring's own mode in the same
    // packet.
    PutPacket<kPktControl, kPktFenceTag, kPktFenceTag, kPktControl>(at, kControlFence, serial | kTagWriteBack, serial,
                                                                    ring->shared->controlMode);
  }
  target->block->lastUse = serial;
  set->SetSourceMode(serial);
  ring->MarkedKick();
  SurfaceMarkWritten(target);
}

// `first` skips words that an earlier part of the same picture has already sent; DrawAgain passes
// 0 and sends both parts.
void EmitCorners(const CBlitTools& tools, uint32_t first, CPrimaryDmaBuffer* ring) {
  const uint32_t words = tools.cornerWords - first;
  __builtin_memcpy(ring->Reserve(words), tools.corners + first, 4 * words);
}

// Has no address in it: surfaces with equal sides need the same state and corners, and
// TakeSurfaces can put one in the other's place.
CBlitTools::Side SideOf(const CSurface* surface, uint32_t usage) {
  const SurfaceLayout& layout = surface->layouts[usage];
  return {surface->format,    surface->width,    surface->height, surface->surfaceFlags & kSurfaceHasBorder,
          layout.widthFormat, layout.heightDepth};
}

bool HasPlanes(const CSurface* surface) {
  const uint32_t format = surface->format->id;
  return format == Format::YV12 || format == Format::NV12;
}
// Where the colours of a film with planes lie, and in the format's place the luma's size and first row.
CBlitTools::Side ChromaOf(const CSurface* film) {
  // The picture's size and first row decide where the texture coordinates in the saved corners
  // point, so a film that differs in them can't reuse those.
  CBlitTools::Side side = SideOf(film->planar.chroma, kUsageBlitSource);
  side.flags = film->planar.firstRow << 1 | side.flags;
  side.width = film->planar.width;
  side.height = film->planar.height;
  return side;
}

// Between the same surfaces, or others of their kind.
bool IsLikeTheLast(const CBlitTools& tools, const CSurface* destination, const CSurface* source,
                   const Blt3dDesc& blit) {
  const CBlitTools::Repetition& last = tools.last;
  if (!last.isPossible || last.destination != SideOf(destination, kUsageTarget) ||
      last.source != SideOf(source, kUsageBlitSource) ||
      __builtin_memcmp(&last.blit, &blit, offsetof(Blt3dDesc, program)))
    return false;
  // The description's `program` lies behind the bytes compared above. The revision stands for it,
  // so a program built anew at the same address doesn't pass.
  const CStageProgram* program = blit.flags & Blt3dDesc::OwnProgram ? blit.program : &tools.program;
  if (program->dirty || program->revision != last.program) return false;
  // Levels of textures lie in memory of others.
  return !source->isLevel && !destination->isLevel && (!HasPlanes(source) || last.chroma == ChromaOf(source));
}

// Lives for one blit. What has to outlast it, such as the shadow, the corner words and the copies
// of the units, lies in the tools, and even coords_ is the tools' own array. The setup is held by
// reference and must stay as it is until Run returns.
class CBlit {
 public:
  CBlit(CSurface* destination, const Blt3dSetup& setup)
      : target_(destination),
        setup_(setup),
        set_(setup.textures),
        drawn_(setup.placement.drawn),
        tools_(*destination->pdev->ddSurfaces->blits),
        shadow_(tools_.shadow),
        coords_(tools_.places) {}
  ~CBlit() {
    for (CSurface* surface : temporaries_) {
      // The engine still reads it.
      if (surface && surface->block) surface->block->lastUse = kUnfencedUse;
      delete surface;
    }
  }
  CBlit(const CBlit&) = delete;
  CBlit& operator=(const CBlit&) = delete;

  BOOL Run();

 private:
  void FindPlaces(const RECTL& drawn);
  void FindFieldColours();
  BOOL PrepareTemporaries();
  bool HoldsUnits() const;
  void SetState();
  BOOL DrawPieces();
  BOOL DrawPiece(const RECTL& piece);
  BOOL PlaceTexture(uint32_t k, const RECTL& piece);
  void FindCorners(const RECTL& piece);
  BOOL Record();

  // Units that are off and linear textures give false, and so are neither moved nor copied nor
  // counted for pieces.
  bool IsTiled(uint32_t k) const { return !set_->units[k].IsOff() && Kind(k) > Tiling::Linear; }
  Tiling Kind(uint32_t k) const { return static_cast<Tiling>(set_->units[k].words.widthFormat >> 16 & 7); }
  // An equal value sets no mark, so a group that the shadow already holds isn't sent again on its
  // account.
  void Change(uint32_t* word, uint32_t value, uint32_t group) const {
    if (*word == value) return;
    *word = value;
    shadow_->dirty[0].groups[0] |= group;
  }

  CSurface* target_;
  const Blt3dSetup& setup_;
  CTexUnitSet* set_;
  RECTL drawn_;
  CBlitTools& tools_;
  CHw3dShadow* shadow_;
  BlitQuadCoords& coords_;
  CSurface* temporaries_[kStages] = {};
  // `isInPieces_` makes DrawPiece find the places anew for its piece and keeps Run from
  // remembering the blit. `hasDrawn_` tells that corners are in the ring, so that Run finishes the
  // blit even when a later piece fails.
  bool isInPieces_ = false, isTargetLarge_ = false, hasDrawn_ = false;
  uint32_t firstCorner_ = 0;  // among the tools' words
};

// Just the drawn part is replaced while source and destination stay, so a piece gets the scale and
// the texels that it would have as part of the whole.
void CBlit::FindPlaces(const RECTL& drawn) {
  QuadPlacement placement = setup_.placement;
  placement.drawn = drawn;
  TexUnitSetQuadCoords(set_, &coords_, placement);
  if (setup_.hasFieldColours) FindFieldColours();
}

// The fields have every other row of colours. Two lines of a field share one.
void CBlit::FindFieldColours() {
  const TexUnit& luma = set_->units[0];
  // The luma line at the top corner of the piece, counted from the first row of the picture.
  const LONG line = Floor((coords_.corners[0].units[0].v - luma.top) * static_cast<float>(luma.height));
  for (uint32_t k = 1; k < set_->unitCount; ++k) {
    const TexUnit& unit = set_->units[k];
    const auto height = static_cast<float>(unit.height);
    LONG row = line / 4 * 2 + line % 2;
    if (row >= Floor(unit.down * height + 0.5f)) row = row > 1 ? row - 2 : 0;
    // All corners get the middle of one row, so the colours don't change down the piece. That fits
    // two lines at most, which is why DrawPieces cuts such a picture into pairs.
    for (auto& corner : coords_.corners) corner.units[k].v = unit.top + (static_cast<float>(row) + 0.5f) / height;
  }
}

// What can't be read in place is copied, piece by piece. The surfaces are made before the engine gets its state,
// because an eviction on their behalf would take it away.
BOOL CBlit::PrepareTemporaries() {
  bool hasAny = false;
  for (uint32_t k = 0; k < set_->unitCount; ++k) {
    if (!IsTiled(k)) continue;
    const TexUnit& unit = set_->units[k];
    const auto width = static_cast<LONG>(unit.width), height = static_cast<LONG>(unit.height);
    if (width <= kTextureReach && height <= kTextureReach) continue;
    isInPieces_ = true;
    // Behind the edge of a texture that doesn't begin at its address a filter would find something else.
    const bool isFiltered = (unit.words.levels & 0x1B) != 0;
    // These are read in place, from an address that PlaceTexture moves for the piece.
    if (width <= kWidestTexture && height <= kWidestTexture && !isFiltered && Kind(k) <= Tiling::Target) continue;

    CSurface* source = set_->SourceOf(k);
    if (!source) return FALSE;
    // 1024 texels for the piece and 64 more for the filter's neighbours and the rounding to even
    // columns. A texture of 5000 by 600 gets a copy of 1088 by 600.
    constexpr LONG kSide = kPieceTexels + 64;
    CSurfaceRequest request;
    request.flags = kSurfaceLocal;
    request.format = source->format;
    request.column = kColumnPlain;
    request.usageWord = source->usageWord;
    request.width = static_cast<uint32_t>(width < kSide ? width : kSide);
    request.height = static_cast<uint32_t>(height < kSide ? height : kSide);
    temporaries_[k] = SurfaceCreate(target_->pdev, &request);
    if (!temporaries_[k]) return FALSE;
    hasAny = true;
  }
  if (hasAny) set_->dirty = TRUE;  // somebody may have had to make room
  return TexUnitSetValidate(set_);
}

// Compares with the words that SetState kept at its last export and not with the shadow, whose
// addresses PlaceTexture may have moved.
bool CBlit::HoldsUnits() const {
  if (tools_.unitCount != set_->unitCount) return false;
  for (uint32_t k = 0; k < set_->unitCount; ++k)
    if (__builtin_memcmp(&tools_.units[k], &set_->units[k].words, sizeof(StageRecord)) != 0) return false;
  return true;
}

void CBlit::SetState() {
  const bool hasWideScale = IsLaterChip(target_->pdev->chipWord) && set_->unitCount >= 3;
  TexStageBlock& block = tools_.stages;
  // Revisions are never 0, so an `exported` of 0 forces a new export.
  const bool isSameProgram = tools_.exported == setup_.program->revision;
  if (!isSameProgram || !HoldsUnits()) {
    // When just the units are new, the block still has the program's stages from the last export.
    // TexRecordAssign then marks what differs from the shadow.
    TexUnitSetExport(set_, &block, target_->pdev->chipWord);
    if (!isSameProgram) StageProgramExport(setup_.program, &block);
    block.sampleScale = FloatWord(hasWideScale ? 15 : 31);
    TexRecordAssign(&shadow_->textures, &block);
    tools_.unitCount = set_->unitCount;
    for (uint32_t k = 0; k < set_->unitCount; ++k) tools_.units[k] = set_->units[k].words;
    tools_.exported = setup_.program->revision;
  }

  uint32_t control = set_->coordMask | setup_.mode;
  if (block.samplerCount != 5) control |= kControlAllStages;
  if (setup_.program->programFlag) control |= kControlCombines;
  if (!hasWideScale) control |= 0x200000;
  TargetBlock& target = shadow_->target;
  const SurfaceLayout& layout = target_->layouts[kUsageTarget];
  Change(&target.control, control, kGroupControl);
  Change(&target.writeMask, setup_.mask, kGroupWriteMask);
  // The target from its start on; for a large one DrawPiece moves this address with the pieces.
  Change(&target.addresses[0], layout.placement, kGroupTarget);
  Change(&target.layouts[0], layout.widthFormat, kGroupTarget);
  // Whatever an earlier user of the shadow has left, these settings get the values a blit needs,
  // and Record writes the same ones into its list.
  Change(&shadow_->pixels.fragmentMode, 0, kGroupClip);
  Change(&shadow_->pixels.alphaTest, 0, kGroupBlend);
  Change(&shadow_->pixels.blend, setup_.blends ? 3u << 23 : 0, kGroupBlend);
  Change(&shadow_->depth.range[0], 0xFFFFFFFF, kGroupDepthRange);
  Change(&shadow_->depth.range[1], 0x7FFFFFFF, kGroupDepthRange);
  Change(&shadow_->depth.test, 0, kGroupDepthTest);
}

// Gives the engine the texture from an address on that lies near to what the piece needs, or a copy of that.
BOOL CBlit::PlaceTexture(uint32_t k, const RECTL& piece) {
  const TexUnit& unit = set_->units[k];
  const auto width = static_cast<LONG>(unit.width), height = static_cast<LONG>(unit.height);
  if (!IsTiled(k) || (width <= kTextureReach && height <= kTextureReach)) return TRUE;
  const TexelWalk walk(unit, coords_, k, RectWidth(piece), RectHeight(piece));
  const RECTL area = walk.Area(unit, RectWidth(piece), RectHeight(piece));
  SurfaceLayout layout = {unit.words.address, unit.words.widthFormat, unit.words.heightDepth, 0,
                          target_->pdev->chipWord};
  LONG x = 0, y = 0;
  if (CSurface* copy = temporaries_[k]) {
    layout = copy->layouts[kUsageBlitSource];
    // At the texture's edges the copy has its own.
    const LONG lastX = width - static_cast<LONG>(layout.Width()), lastY = height - static_cast<LONG>(layout.Height());
    // An even column, moved back where the copy would stick out: with a texture 5000 wide, a copy
    // 1088 wide and area.left 4500, x is 3912 and texel 4500 lies at 588 in the copy.
    x = Bounded(area.left & ~1, 0, lastX);
    y = Bounded(area.top & ~1, 0, lastY);
    SurfaceCopyRequest request;
    request.flags = SurfaceCopyRequest::NoFence;
    request.source = {x < area.left ? x : area.left, area.top, (area.right + 1) & ~1, area.bottom};
    if (request.source.right > width) request.source.right = width;
    request.destination = RectMoved(request.source, -x, -y);
    CSurface* source = set_->SourceOf(k);
    // SurfaceCopy would have the 3D engine read these.
    const bool isByCpu = source->location >= kLocationTexture;
    if (!(isByCpu ? SurfaceCpuCopy : SurfaceCopy)(copy, source, &request)) return FALSE;
  } else {
    // The address moves to a column divisible by 64 and a row divisible by twice the height
    // alignment. An area.left of 1000 gives x = 960, and the coordinates below make up for the 40
    // texels between.
    const auto rows = static_cast<LONG>(2 * SurfaceHeightAlignment(layout));
    x = area.left / 64 * 64;
    y = area.top / rows * rows;
    layout.placement += SurfaceByteOffset(layout, x, y);
  }

  StageRecord& words = shadow_->textures.stages[k];
  if (words.address != layout.placement || words.widthFormat != layout.widthFormat ||
      words.heightDepth != layout.heightDepth) {
    // This goes straight into the shadow, past the tools' copies of the units. Clearing `exported`
    // makes the next SetState export and compare everything again; otherwise it would take the
    // moved address for the texture's own.
    words.address = layout.placement;
    words.widthFormat = layout.widthFormat;
    words.heightDepth = layout.heightDepth;
    shadow_->dirty[0].groups[1] |= kStageControl << 3 * k;
    tools_.exported = 0;
  }
  // A copy that begins at 0, 0 needs this too, because its size may differ from the texture's.
  if (x | y || temporaries_[k]) {
    for (auto& corner : coords_.corners) {
      auto& at = corner.units[k];
      // Back to texels, less the part skipped, then as a share of the new size: u = 0.5 of 5000
      // texels is 2500, and with x = 2400 in a copy 1088 wide it becomes 100 / 1088.
      at.u = (at.u * static_cast<float>(width) - static_cast<float>(x)) / static_cast<float>(layout.Width());
      at.v = (at.v * static_cast<float>(height) - static_cast<float>(y)) / static_cast<float>(layout.Height());
    }
  }
  return TRUE;
}

// The third coordinates don't matter, and so nobody writes them.
void CBlit::FindCorners(const RECTL& piece) {
  // Fills the tools' corner words from firstCorner_ on and leaves their end in cornerWords. They
  // stay there after the blit, so that DrawAgain can send them once more.
  constexpr uint32_t kOne = FloatWord(1), kPlaces = 4;
  uint32_t *next = tools_.corners + firstCorner_, *header = next;
  uint32_t place = kPlaces;
  const auto put = [&](uint32_t index, uint32_t value) {
    // A packet is a header with four indices of one byte, followed by their values. The header
    // starts out full of pads; XOR with index ^ kPktPad turns one of them into the index. Pads
    // left over in the last packet take no value.
    if (place == kPlaces) {
      header = next++;
      *header = PacketHeader(kPktPad);
      place = 0;
    }
    *header ^= (index ^ kPktPad) << 8 * place++;
    *next++ = value;
  };
  const auto corner = [&put](uint32_t number, uint32_t w, uint32_t yIndex, float y, uint32_t xIndex, float x) {
    put(kPktVertex0 + number, w);
    put(yIndex, FloatWord(y));
    put(xIndex, FloatWord(x));
  };
  // Texture coordinates go ahead of the positions, because the last position starts the drawing.
  for (uint32_t k = 0; k < set_->unitCount; ++k) {
    if (!coords_.unitOn[k]) continue;
    for (uint32_t number = 0; number < 3; ++number) {
      const auto& at = coords_.corners[number].units[k];
      corner(number, 0, kPktVertexY, at.v, kPktVertexTexture + k, at.u);
    }
  }
  const auto left = static_cast<float>(piece.left), top = static_cast<float>(piece.top);
  corner(0, kOne, kPktVertexY, top, kPktVertexX, left);
  corner(1, kOne, kPktVertexY, top, kPktVertexX, static_cast<float>(piece.right));
  corner(2, kOne, kPktVertexYLast, static_cast<float>(piece.bottom), kPktVertexX, left);  // draws
  tools_.cornerWords = static_cast<uint32_t>(next - tools_.corners);
}

BOOL CBlit::DrawPiece(const RECTL& piece) {
  CPdev* pdev = target_->pdev;
  // The order matters: PlaceTexture reads and shifts the coordinates that FindPlaces has just made
  // for this piece.
  if (isInPieces_) {
    FindPlaces(piece);
    for (uint32_t k = 0; k < set_->unitCount; ++k)
      if (!PlaceTexture(k, piece)) return FALSE;
  }
  RECTL at = RectMoved(piece, target_->tail.x, target_->tail.y);
  if (isTargetLarge_) {
    const SurfaceLayout& layout = target_->layouts[kUsageTarget];
    // With at.left = 3000 the address moves to column 2048 and the piece begins at 952.
    const LONG x = at.left / kTargetUnit * kTargetUnit, y = at.top / kTargetUnit * kTargetUnit;
    Change(&shadow_->target.addresses[0], layout.placement + SurfaceByteOffset(layout, x, y), kGroupTarget);
    at = RectMoved(at, -x, -y);
  }

  // The state goes through the engine's buffer and has to be flushed ahead of the corners, which
  // are put into the ring directly and would otherwise draw with the state before.
  EngineStateEmit(pdev->engineState, shadow_, 0, 1);
  DmaFlushWithoutKick(pdev->engineState->buffer);
  FindCorners(at);
  EmitCorners(tools_, firstCorner_, pdev->commandRing);
  hasDrawn_ = true;
  // Until there is a fence.
  for (CSurface* copy : temporaries_)
    if (copy) copy->block->lastUse = kUnfencedUse;
  return TRUE;
}

BOOL CBlit::DrawPieces() {
  const auto width = static_cast<LONG>(target_->layouts[kUsageTarget].Width());
  const auto height = static_cast<LONG>(target_->layouts[kUsageTarget].Height());
  isTargetLarge_ = width > kTargetReach || height > kTargetReach;
  // A blit in one piece keeps the coordinates that Run has found for the whole.
  if (!isInPieces_ && !isTargetLarge_ && !setup_.hasFieldColours) return DrawPiece(drawn_);

  // How many texels lie along the edges tells the number of pieces. Two lines that share their colours are one.
  isInPieces_ = true;
  LONG columns = 1, rows = setup_.hasFieldColours ? (RectHeight(drawn_) + 1) / 2 : 1;
  auto grow = [](LONG* count, float texels) {
    // 1023 texels make one piece, 1024 already two, and 2500 three.
    const LONG needed = Floor(Size(texels) + 0.5f) / kPieceTexels + 1;
    if (*count < needed) *count = needed;
  };
  for (uint32_t k = 0; k < set_->unitCount; ++k) {
    if (!IsTiled(k)) continue;
    // Has to run before the first DrawPiece, which replaces the whole picture's coordinates with
    // its own. Both s and t count along both edges, because in a turned picture a row of the
    // target follows a column of the texture.
    const TexelWalk walk(set_->units[k], coords_, k, 1, 1);
    grow(&columns, walk.sAcross);
    grow(&columns, walk.tAcross);
    grow(&rows, walk.sDown);
    grow(&rows, walk.tDown);
  }
  if (isTargetLarge_) {
    // Scaled so that kTargetPiece pixels weigh as much as kPieceTexels texels, which lets `grow`
    // count both.
    grow(&columns, static_cast<float>(RectWidth(drawn_)) * kPieceTexels / kTargetPiece);
    grow(&rows, static_cast<float>(RectHeight(drawn_)) * kPieceTexels / kTargetPiece);
  }
  const Pieces across(drawn_.left, drawn_.right, columns), down(drawn_.top, drawn_.bottom, rows);
  // A failure in the middle leaves the pieces drawn so far, and Run still finishes them.
  for (LONG y = down.start; y < down.end; y = down.EndOf(y))
    for (LONG x = across.start; x < across.end; x = across.EndOf(x))
      if (!DrawPiece({x, y, across.EndOf(x), down.EndOf(y)})) return FALSE;
  return TRUE;
}

// Writes the blit once more as registers into the next of the caller's lists, in one piece
// whatever DrawPieces did.
BOOL CBlit::Record() {
  constexpr uint32_t kListOfBlit = 1;
  CPdev* pdev = target_->pdev;
  RegWriteList* list = RegListNext(setup_.lists);
  if (!list || !RegListOpen(list, pdev, kListOfBlit, setup_.listParameter, PacketRegister(kPktUnitAddress),
                            PacketRegister(kPktSurface0)))
    return FALSE;
  const TargetBlock& target = shadow_->target;
  const SurfaceLayout& layout = target_->layouts[kUsageTarget];
  // The target's address comes from the layout and not from the shadow, where a blit in pieces may
  // have left that of its last one.
  const RegisterValue words[] = {{kPktControl, target.control},
                                 {kPktWriteMask, target.writeMask},
                                 {kPktSurface0, layout.placement},
                                 {kPktSurface0 + 1, layout.widthFormat},
                                 {kPktFragmentMode, 0},
                                 {kPktAlphaTest, 0},
                                 {kPktBlend, shadow_->pixels.blend},
                                 {kPktDepthRange, 0xFFFFFFFF},
                                 {kPktDepthRange + 1, 0x7FFFFFFF},
                                 {kPktDepthTest, 0},
                                 {kPktSampleScale, shadow_->textures.sampleScale}};
  for (const RegisterValue& word : words)
    RegListAppend(list, PacketRegister(static_cast<uint8_t>(word.offset)), word.value);
  StageProgramEmit(setup_.program, list);

  // After a blit in pieces coords_ belong to the last piece, so those of the whole are found
  // again.
  FindPlaces(drawn_);
  const RECTL at = RectMoved(drawn_, target_->tail.x, target_->tail.y);
  // The same three corners as in FindCorners: top left, top right, bottom left.
  const LONG x[] = {at.left, at.right, at.left}, y[] = {at.top, at.top, at.bottom};
  for (uint32_t corner = 0; corner < 3; ++corner) {
    coords_.corners[corner].x = static_cast<float>(x[corner]);
    coords_.corners[corner].y = static_cast<float>(y[corner]);
  }
  TexUnitSetEmit(set_, pdev, list, &coords_);
  list->state = 1;
  return TRUE;
}

// FALSE can also mean that something has been drawn, when a later piece or the recording failed.
BOOL CBlit::Run() {
  CPdev* pdev = target_->pdev;
  const QuadPlacement& placement = setup_.placement;
  const LONG border = target_->surfaceFlags & kSurfaceHasBorder ? 2 : 0;
  const RECTL all = {0, 0, static_cast<LONG>(target_->width) + border, static_cast<LONG>(target_->height) + border};
  const bool drawsAny = RectIntersectWith(&drawn_, placement.destination) && RectIntersectWith(&drawn_, all);
  // Where every other line is read, from the second on, the last step leads out.
  const LONG lastLine = placement.filterMode == 2;
  // The source has to lie wholly inside the picture; unlike the target it isn't clipped, since
  // that would change the scale.
  if (!target_->block || !target_->format->records[kUsageTarget] || !drawsAny || RectIsEmpty(placement.source) ||
      !IsWithin(placement.source, placement.width, placement.height + lastLine))
    return FALSE;

  set_->Release();
  // Release may have blitted itself: go on only if the last blit is still this one's first part.
  const bool continuesLast = setup_.continues && tools_.last.isPossible && tools_.last.target == target_ &&
                             tools_.last.from == set_->SourceOf(0) && tools_.cornerWords <= CBlitTools::kCornerWords;
  // The second part's corners go behind those of the first, so that one repetition draws both.
  if (continuesLast) firstCorner_ = tools_.cornerWords;
  // Cleared up front, so that a blit that fails below leaves nothing to repeat.
  tools_.last.isPossible = false;
  // The guard stays until Run returns, because coordinates, pieces and corners are all computed
  // with floats.
  CFpuGuard floats(&pdev->fpuArea);
  if (setup_.program->dirty || tools_.exported != setup_.program->revision) {
    // Cleared before the attempt, so that after a failed build no program is taken for the
    // exported one.
    tools_.exported = 0;
    if (!StageProgramValidate(setup_.program)) return FALSE;
  }
  if (!TexUnitSetValidate(set_) || !PrepareTemporaries()) return FALSE;
  Reset3dEngineMode(pdev->engineState, kUseBy3d);
  FindPlaces(drawn_);
  SetState();
  const BOOL isDone = DrawPieces();
  // A second part counts only if the first was remembered, or the repetition would draw half the
  // picture. A blit in pieces can't be repeated, since the tools keep the corners of its last
  // piece alone.
  if (setup_.repeatable && isDone && !isInPieces_ && (continuesLast || !setup_.continues)) {
    const CSurface* source = set_->SourceOf(0);
    tools_.last = {true,
                   *setup_.repeatable,
                   target_,
                   source,
                   SideOf(target_, kUsageTarget),
                   SideOf(source, kUsageBlitSource),
                   HasPlanes(source) ? ChromaOf(source) : CBlitTools::Side{},
                   setup_.program->revision};
  }
  // Now, because those who learn of the new pixels may blit with the same tools.
  const BOOL isRecorded = !isDone || !setup_.lists || Record();
  // Also after a failure: corners already in the ring use the surfaces, and that use has to be
  // noted.
  if (hasDrawn_) FinishBlit(target_, set_, setup_.isFenced);
  return isDone && isRecorded;
}

}  // namespace

// The tools belong to the whole device, so two blits mustn't run at once; the caller holds the
// device lock.
BOOL SurfaceStretchBlt(CSurface* destination, const Blt3dSetup& setup) {
  DevLockExpect(destination->pdev->adapter);
  return CBlit(destination, setup).Run();
}

// ---- The usual ones -------------------------------------------------------------------------------------------------

namespace {

bool IsForCpu(const CSurface* surface) { return SurfaceIsSystemMemory(surface) || surface->type == kSurfaceLinear; }

// `area` may be one plane of the surface, as in BlitPlanes.
BlitSource WholeSource(CSurface* surface, const RECTL& area, uint32_t filterMode) {
  BlitSource source;
  source.surface = surface;
  source.area = area;
  source.filterMode = filterMode;
  return source;
}

// Whether the set was built for this one. Another surface may lie where the last one was.
bool HoldsSource(const CBlitTexSet& set, const BlitSource& source) {
  // Flags on either side, such as a colour key, rule out a match. The pointer alone wouldn't tell
  // that the memory behind it has changed, so address and layout are compared as well.
  const BlitSource& held = set.sources[0];
  const SurfaceLayout& layout = source.surface->layouts[kUsageBlitSource];
  const StageRecord& words = set.units[0].words;
  return !set.dirty && set.unitCount == 1 && held.surface == source.surface && !(held.flags | source.flags) &&
         held.filterMode == source.filterMode && RectEqual(held.area, source.area) && !source.surface->isLevel &&
         set.units[0].left == 0 && set.units[0].top == 0 && words.address == layout.placement &&
         words.widthFormat == layout.widthFormat && words.heightDepth == layout.heightDepth;
}

// Others of their kind have taken the places of the last surfaces.
void TakeSurfaces(CBlitTools* tools, const CSurface* destination, CSurface* source) {
  CHw3dShadow& shadow = *tools->shadow;
  uint32_t* marked = shadow.dirty[0].groups;
  const uint32_t target = destination->layouts[kUsageTarget].placement;
  // An address that stays the same sets no mark, so repeating a blit between the same two surfaces
  // marks nothing here.
  if (shadow.target.addresses[0] != target) {
    shadow.target.addresses[0] = target;
    marked[0] |= kGroupTarget;
  }
  for (uint32_t k = 0; k < tools->unitCount; ++k) {
    // Unit 0 reads the source itself, the others its colours. The two colour planes of YV12 share
    // one surface and differ just in their coordinates.
    CSurface* from = k ? source->planar.chroma : source;
    const uint32_t address = from->layouts[kUsageBlitSource].placement;
    tools->textures.sources[k].surface = from;
    uint32_t& held = shadow.textures.stages[k].address;
    if (held == address) continue;
    // The exported block, SetState's copy for comparison, the texture set and, through `held`, the
    // shadow change together. If one stayed behind, the next full blit would see a match or a
    // difference that isn't there.
    held = tools->stages.stages[k].address = tools->units[k].address = tools->textures.units[k].words.address = address;
    marked[1] |= kStageControl << 3 * k;
  }
  tools->last.target = destination;
  tools->last.from = source;
}

// Sends the corners that the last blit left in the tools, both parts if it had two. No coordinates
// are computed, which spares the setup and the CFpuGuard of Run.
void DrawAgain(CSurface* destination, CSurface* source, CBlitTools* tools) {
  CPdev* pdev = destination->pdev;
  CEngineStateOwner* engine = pdev->engineState;
  TakeSurfaces(tools, destination, source);
  Reset3dEngineMode(engine, kUseBy3d);
  EngineStateEmit(engine, tools->shadow, 0, 1);
  DmaFlushWithoutKick(engine->buffer);
  EmitCorners(*tools, 0, pdev->commandRing);
  FinishBlit(destination, &tools->textures, !(tools->last.blit.flags & Blt3dDesc::NoFence));
}

// TRUE: the blit might draw over texels that it still has to read. Where each pixel only becomes another colour in its
// place, that can't happen.
bool OverwritesItself(const CSurface* destination, const CSurface* source, const Blt3dDesc& blit) {
  // Different blocks have no texels in common, and textures of the caller's own aren't judged
  // here.
  if (destination->block != source->block || blit.flags & Blt3dDesc::OwnTextures) return false;
  const bool isInPlace = RectEqual(blit.source, blit.destination) && !(blit.rotation & 3) && !blit.flips;
  // Within one surface, a source from 0 to 100 and a drawn part from 50 to 150 share 50 to 100,
  // and SurfaceBlt3d refuses the blit.
  RECTL common = blit.source;
  return !isInPlace && SurfacesAreOne(destination, source) && RectIntersectWith(&common, blit.drawn);
}

// A filter would mix the first row with what lies above it in the surface, and fields that lie half a row higher begin
// there. So the first rows are read from their middles on.
BOOL DrawPlanes(CSurface* destination, Blt3dSetup* setup, bool isFiltered) {
  constexpr uint32_t kWholeRows = 2;
  QuadPlacement& placement = setup->placement;
  const uint32_t halfTexel = placement.halfTexel, mode = placement.filterMode, rotation = placement.rotation & 3;
  const RECTL &all = placement.drawn, &to = placement.destination;
  // The target's length along the source's columns, which is its width after a quarter turn.
  const LONG height = rotation & 1 ? RectWidth(to) : RectHeight(to), rows = RectHeight(placement.source);
  const bool isSafe = !halfTexel && (rotation || !isFiltered);
  // One blit is enough when no row above the picture can get in: from source row 1 on, or from row
  // 2 if a half texel and a filter come together.
  if (isSafe || placement.source.top > (halfTexel && isFiltered) || rows <= 0 || mode & kWholeRows)
    return SurfaceStretchBlt(destination, *setup);
  placement.halfTexel = 0;
  // A picture that isn't enlarged goes out in one part, without the half texel.
  if (height <= rows) return SurfaceStretchBlt(destination, *setup);

  // Where the source's top comes to lie.
  constexpr LONG RECTL::*kEdges[] = {&RECTL::top, &RECTL::right, &RECTL::bottom, &RECTL::left};
  // 0 to 3 stand for top, right, bottom and left. A quarter turn moves on by one and a flip in bit
  // 1 by two, so rotation 1 gives the right edge; `edge ^ 2` is the side across.
  const uint32_t edge = (rotation + (placement.flips & 2)) & 3;
  LONG RECTL::*const near = kEdges[edge], RECTL::*const far = kEdges[edge ^ 2];
  const LONG steps = halfTexel && isFiltered ? 4 : 2;  // colours have half as many rows
  // The target lines that one source row fills, or two rows if half texel and filter come
  // together, rounded: 480 rows on 1080 lines give (4 + 1) / 2 = 2, or (9 + 1) / 2 = 5.
  const LONG first = (steps * height / rows + 1) / 2;
  const LONG end = to.*near + (edge == 0 || edge == 3 ? first : -first);
  RECTL above = all, others = all;
  // The cut stays within the drawn part, so clipping can leave either side empty.
  above.*far = others.*near = std::clamp(end, std::min(all.*near, all.*far), std::max(all.*near, all.*far));
  if (!RectIsEmpty(above)) {
    placement.drawn = above;
    if (isFiltered) placement.filterMode = mode | kWholeRows;
    if (!SurfaceStretchBlt(destination, *setup)) return FALSE;
    if (RectIsEmpty(others)) return TRUE;
    placement.drawn = others;
    // Run puts the corners of the rest behind those of this part and remembers both as one blit.
    setup->continues = TRUE;
  }
  // The rest has true rows above it to filter with, and gets back the mode and the half texel that
  // the caller asked for.
  placement.filterMode = mode;
  placement.halfTexel = halfTexel;
  return SurfaceStretchBlt(destination, *setup);
}

// Luma and colour differences lie in planes of their own.
BOOL BlitPlanes(CSurface* destination, CSurface* source, const Blt3dDesc& blit, Blt3dSetup* setup) {
  const PlanarLayout& planar = source->planar;
  CSurface* chroma = planar.chroma;
  const auto width = static_cast<LONG>(planar.width), height = static_cast<LONG>(planar.height);
  const auto first = static_cast<LONG>(planar.firstRow);
  // The picture can begin below the surface's first row.
  const BlitSource luma = WholeSource(source, {0, first, width, first + height}, blit.filterMode);
  if (source->format->id == Format::YV12) {
    // With a picture of 720 by 480, v takes rows 0 to 239 of the chroma surface and u rows 240 to
    // 479, both 360 wide.
    BlitSource v = WholeSource(chroma, {0, 0, width / 2, height / 2}, blit.filterMode);
    BlitSource u = WholeSource(chroma, {0, height / 2, width / 2, height / 2 * 2}, blit.filterMode);
    v.flags = u.flags = BlitSource::HeightIsBottom;
    BlitTexSetSources(static_cast<CBlitTexSet*>(setup->textures), &luma, &v, &u);
  } else {
    // A texel holds both colour differences here, so one unit does for them.
    const BlitSource uv = WholeSource(chroma, {0, 0, width / 2, static_cast<LONG>(chroma->height)}, blit.filterMode);
    BlitTexSetSources(static_cast<CBlitTexSet*>(setup->textures), &luma, &uv);
  }
  // The source rectangle counts within the picture, and Run checks it against this size instead of
  // the surface's.
  setup->placement.width = planar.width;
  setup->placement.height = planar.height;
  setup->hasFieldColours = blit.flags & Blt3dDesc::FieldColours;
  return DrawPlanes(destination, setup, blit.filterMode != 0);
}

}  // namespace

BOOL SurfaceBlt3d(CSurface* destination, CSurface* source, const Blt3dDesc* blit) {
  CPdev* pdev = destination->pdev;
  DevLockExpect(pdev->adapter);
  if (!destination->block || !source->block) return FALSE;
  const bool isOutOfReach = destination->location == kLocationTexture || destination->location == kLocationNonLocal;
  // What the engine can't reach, as target or as source, is stretched in software.
  if (isOutOfReach || IsForCpu(destination) || IsForCpu(source)) return SurfaceSoftStretch(destination, source, *blit);
  CBlitTools* tools = pdev->ddSurfaces->blits;
  // These may blit, too.
  SurfaceSync(source);
  const bool hasPlanes = HasPlanes(source) && !(blit->flags & Blt3dDesc::OwnTextures);
  if (hasPlanes) {
    CSurface* chroma = source->planar.attached ? source->planar.chroma : nullptr;
    if (!chroma || !chroma->block) return FALSE;
    SurfaceSync(chroma);
  }
  // Tested before the repetition, since surfaces of the same kind as the last ones may share
  // memory where those didn't.
  if (OverwritesItself(destination, source, *blit)) return FALSE;
  if (IsLikeTheLast(*tools, destination, source, *blit)) {
    DrawAgain(destination, source, tools);
    return TRUE;
  }
  // From here on the tools' program and textures may change, and the record of the last blit
  // wouldn't describe them any more.
  tools->last.isPossible = false;

  const uint32_t flags = blit->flags;
  Blt3dSetup setup;
  setup.placement = {blit->source, blit->destination, blit->drawn, source->width, source->height};
  setup.placement.rotation = blit->rotation;
  setup.placement.flips = blit->flips;
  setup.placement.filterMode = (flags & Blt3dDesc::FieldMode) >> Blt3dDesc::kFieldModeShift;
  setup.placement.halfTexel = flags & Blt3dDesc::FieldSource;
  setup.mask = blit->mask;
  setup.isFenced = !(flags & Blt3dDesc::NoFence);
  setup.blends = flags & Blt3dDesc::Blend;
  if (flags & Blt3dDesc::RecordList) {
    if (!blit->lists) return FALSE;
    setup.lists = blit->lists;
    setup.listParameter = blit->listParameter;
  }
  setup.program = flags & Blt3dDesc::OwnProgram ? blit->program : &tools->program;
  // The tools' own program follows the two formats; a caller's program has to suit them already.
  if (!(flags & Blt3dDesc::OwnProgram) && !ColorConvertSetFormats(&tools->program, source, destination)) return FALSE;
  if (flags & Blt3dDesc::OwnTextures) {
    setup.textures = blit->textures;
    setup.placement.width = blit->textureWidth;
    setup.placement.height = blit->textureHeight;
    // `repeatable` stays unset, since TakeSurfaces exchanges the surfaces of the tools' textures
    // and not of the caller's.
    return SurfaceStretchBlt(destination, setup);
  }

  setup.textures = &tools->textures;
  // Levels of textures lie in memory of others.
  if (!(flags & Blt3dDesc::RecordList) && !source->isLevel && !destination->isLevel) setup.repeatable = blit;
  if (hasPlanes) return BlitPlanes(destination, source, *blit, &setup);
  const RECTL& from = blit->source;
  const RECTL& to = blit->destination;
  const bool isStretched = RectWidth(from) != RectWidth(to) || RectHeight(from) != RectHeight(to);
  // At equal size no filter is needed, and without one a large texture may be read in place where
  // it would otherwise be copied.
  BlitSource texture = WholeSource(source, WholeOf(source), isStretched ? blit->filterMode : 0);
  if (flags & Blt3dDesc::ColourKey) {
    texture.flags = BlitSource::ColourKey;
    texture.colourKey = blit->colourKey;
  }
  // An unchanged source keeps the set as it was built, and then HoldsUnits can spare the export
  // too.
  if (!HoldsSource(tools->textures, texture)) BlitTexSetSources(&tools->textures, &texture);
  return SurfaceStretchBlt(destination, setup);
}
