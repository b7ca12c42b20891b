// Brings what was drawn on the desktop to the picture that shows it, or back: turned, mirrored, doubled, in other
// colours.
#include <algorithm>

#include "driver/core/lent_lock.h"
#include "driver/core/stopwatch.h"
#include "driver/display/display_head.h"
#include "driver/display/display_units.h"
#include "driver/display/flip_controller.h"
#include "driver/display/head_luts.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/rectangle3d.h"
#include "driver/state/stage_program.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr LONG kBand = 64;  // rows of the picture that are written behind the beam

bool FollowsBeam(const C2dRenderContext& context) {
  return context.waitsForBlank || (context.isTearFree && !context.targetIsDisplayed);
}

// One copy, while the engine is set up for it.
class CTransformedCopy {
 public:
  CTransformedCopy(CPdev* pdev, CDevSurface* target, CDevSurface* source, POINTL offset)
      : pdev_(pdev),
        ring_(pdev->commandRing),
        context_(pdev->transform),
        target_(target),
        source_(source),
        offset_(offset) {
    // On the way back the turn has to be undone. A quarter and three quarters undo each other, so
    // the XOR with both bits swaps them; a half turn undoes itself and stays.
    turn_ = context_.flags & kTransformTurns;
    if (context_.targetIsDisplayed && turn_ & (kTransformQuarter | kTransformThreeQuarters))
      turn_ ^= kTransformQuarter | kTransformThreeQuarters;
  }

  // SetUp, Draw and Close go together in this order, once per region. SetUp also sets unit_, which
  // tells the tiles whether tables are in use.
  void SetUp(const HeadRegion* region);
  void Draw(const RECTL& rect, BOOL isFirst);
  void Close(bool hasTables);
  void Fence() { PutFence3d(ring_->Reserve(kFence3dWords), ring_->shared); }

 private:
  bool IsSideways() const { return turn_ & (kTransformQuarter | kTransformThreeQuarters); }
  void DrawContextCopyTile(const RECTL& rect, SIZEL tile, BOOL isFirst);
  void DdWaitRasterClear(const RECTL& to);

  CPdev* const pdev_;
  CPrimaryDmaBuffer* const ring_;
  const C2dRenderContext& context_;
  CDevSurface* const target_;
  const CDevSurface* const source_;
  const POINTL offset_;
  uint32_t turn_;
  uint32_t unit_ = kUnit0Texture;
  // Computed from context_, so it has to stay declared after it: members are initialised in the
  // order of their declaration.
  const bool followsBeam_ = FollowsBeam(context_);
  bool beamStands_ = false;
};

void CTransformedCopy::SetUp(const HeadRegion* region) {
  constexpr uint32_t kLooksInTables = 0x40E01, kFirstTable = 4;
  uint32_t input = 0;  // of the last stage: the texel, or the tables' sum
  if (region) {
    // Each table has one colour, and nothing in the places of the others.
    const auto table = [&]<uint8_t unit>(uint32_t control, const LookupTable* from) {
      ring_->Emit<unit, kPktUnitAddress, kPktUnitLayout, kPktUnitHeight>(
          control, from->enginePlacement, from->layout.widthFormat, from->layout.heightDepth);
    };
    // Units 3, 2 and 1 look up red, green and blue. Two stages add up the results, and the last
    // stage takes that sum in place of the texel.
    table.operator()<kPktUnitControl + 3>(0x800108, region->red);
    table.operator()<kPktUnitControl + 2>(0x880104, region->green);
    table.operator()<kPktUnitControl + 1>(0x880102, region->blue);
    ring_->Emit<kPktStageInput, kPktStageOutput, kPktStageInput, kPktStageOutput>(0x8020, 0x400C00, 0x10062, 0x400C00);
    unit_ = kLooksInTables;
    input = kFirstTable;
  } else {
    ring_->Emit<kPktUnitControl + 1>(kUnit1Off);
  }
  // input fills two fields that lie five bits apart: 0 without tables, 4 << 5 | 4 = 0x84 with
  // them. Grey sets further bits there and needs the three weights as constants.
  if (context_.flags & kTransformGrey)
    ring_->Emit<kPktStageInput, kPktStageOutput, kPktStageConstants, kPktStageConstants + 1>(
        (input | 0x380000) << 5 | input, 0x1401000, kRedWeight, kGreenWeight << 16 | kBlueWeight);
  else
    ring_->Emit<kPktStageInput, kPktStageOutput, kPktStageConstants, kPktStageConstants + 1>(input << 5 | input,
                                                                                             kStageTakesTexel, 0, 0);
  ring_->Emit<kPktUnitControl, kPktUnitLayout, kPktUnitHeight>(unit_, TextureLayout(source_),
                                                               source_->layout.heightDepth);
}

// Takes back what SetUp switched on, so hasTables has to be the same in both calls.
void CTransformedCopy::Close(bool hasTables) {
  if (hasTables) {
    ring_->Emit<kPktSpacer>(0);
    ring_->Emit<kPktUnitControl, kPktUnitControl + 1, kPktUnitControl + 2, kPktUnitControl + 3>(kUnit0Off, 0, 0, 0);
    ring_->Emit<kPktStageInput, kPktStageOutput, kPktStageInput, kPktStageOutput>(0x82, kStageTakesTexel, 0x84,
                                                                                  kStageTakesTexel);
  } else {
    ring_->Emit<kPktSpacer, kPktUnitControl, kPktUnitControl + 1>(0, kUnit0Off, 0);
  }
}

// From the top of the picture to its end, as the beam goes.
void CTransformedCopy::Draw(const RECTL& rect, BOOL isFirst) {
  SIZEL tile = {kTextureReach, source_->width > kTextureReach ? kTextureReach / 2 : kTextureReach};
  // A band is 64 rows of the picture. After a sideways turn these are columns of the source, so
  // the tile's width is cut instead of its height.
  if (followsBeam_) (IsSideways() ? tile.cx : tile.cy) = kBand;
  // A half turn brings the source's lower right corner to the picture's top left, so both axes run
  // backwards. A quarter begins at the lower left and three quarters at the upper right, so one
  // axis does. That keeps the tiles in the beam's order.
  const bool isLeftward = turn_ & (kTransformHalf | kTransformThreeQuarters);
  const bool isUpward = turn_ & (kTransformHalf | kTransformQuarter);
  if (IsSideways()) {
    ForTiles(rect.left, rect.right, tile.cx, isLeftward, [&](LONG left, LONG right, bool) {
      ForTiles(rect.top, rect.bottom, tile.cy, isUpward, [&](LONG top, LONG bottom, bool isStart) {
        DrawContextCopyTile({left, top, right, bottom}, tile, isStart);
      });
    });
  } else {
    ForTiles(rect.top, rect.bottom, tile.cy, isUpward, [&](LONG top, LONG bottom, bool) {
      ForTiles(rect.left, rect.right, tile.cx, isLeftward, [&](LONG left, LONG right, bool isStart) {
        // Without a turn the caller's isFirst counts too: DrawContextCopyStaged sets it for the
        // first piece of a band, and with waitsForBlank the later pieces follow without a wait.
        DrawContextCopyTile({left, top, right, bottom}, tile, isStart && (turn_ || isFirst));
      });
    });
  }
}

void CTransformedCopy::DrawContextCopyTile(const RECTL& rect, SIZEL tile, BOOL isFirst) {
  // Texture coordinates count from the tile's own corner. The mask rounds down and so needs tile
  // sizes that are powers of two: left = 130 with a width of 64 gives 128, and s0 stands for 2
  // pixels.
  const POINTL origin = {rect.left & -tile.cx, rect.top & -tile.cy};
  RECTL to = RectMoved(rect, offset_.x, offset_.y);
  // The wait compares with lines of the beam and needs picture coordinates, so the target's window
  // is subtracted after it.
  Transform2dRect(context_, &to, nullptr, context_.targetIsDisplayed);
  // The second output has just become blank: what lies beside the first tile of a row can follow it.
  if (followsBeam_ && (isFirst || !context_.waitsForBlank)) DdWaitRasterClear(to);
  to = RectMoved(to, -target_->window.x, -target_->window.y);

  const SurfaceLayout& layout = source_->layout;
  uint32_t s0 = FractionBits(rect.left - origin.x, layout.Width()),
           s1 = FractionBits(rect.right - origin.x, layout.Width());
  uint32_t t0 = FractionBits(rect.top - origin.y, layout.Height()),
           t1 = FractionBits(rect.bottom - origin.y, layout.Height());
  // Which edges of the source lie left and right, and at the top and the bottom.
  const bool isMirroredX = context_.flags & kTransformFlipX, isMirroredY = context_.flags & kTransformFlipY;
  // A sideways turn lays the source's s axis upright in the picture, so there the vertical flip
  // swaps s and the horizontal one swaps t.
  if (IsSideways() ? isMirroredY : isMirroredX) std::swap(s0, s1);
  if (IsSideways() ? isMirroredX : isMirroredY) std::swap(t0, t1);
  const TexturePoint corners[4] = {{s0, t0}, {s1, t0}, {s1, t1}, {s0, t1}};  // clockwise
  // The source corner that lands at the target's top left. The rectangle takes it, the next one
  // clockwise and the one before it: corners 0, 1, 3 without a turn, 2, 3, 1 for a half turn and
  // 3, 0, 2 for a quarter.
  const uint32_t start = turn_ & kTransformQuarter ? 3 : turn_ & kTransformHalf ? 2 : turn_ ? 1 : 0;

  const bool hasTables = unit_ != kUnit0Texture;
  uint32_t* at = ring_->Reserve(4 + (hasTables ? 3 * 5 : 0) + kTexturedRectangleWords);
  at = PutPacket<kPktControl, kPktUnitControl, kPktUnitAddress>(
      at, kControlRectangle, unit_, source_->enginePlacement + TileOffset(source_, origin));
  if (hasTables) {  // they have coordinates of their own
    at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexTexture + 3>(at, 0, 0, 0, 0);
    at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexTexture + 2>(at, 0, 0, 0, 0);
    at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexTexture + 1>(at, 0, 0, 0, 0);
  }
  PutTexturedRectangle(at, to, {corners[start], corners[(start + 1) % 4], corners[(start + 3) % 4]});
  if (!followsBeam_) return;
  // Behind the beam a tile is fenced and sent at once; left in the ring, it would be drawn later
  // than the moment that was waited for.
  Fence();
  ring_->MarkedKick();
}

// Until the beam has left the rows, or is far above them.
void CTransformedCopy::DdWaitRasterClear(const RECTL& to) {
  constexpr LONGLONG kLongestUs = 50000;
  constexpr int kMostRounds = 3;  // small pictures on two outputs may have no such moment
  FenceEmitWait(pdev_, 0, 0);
  // Two of the four pipes tell their line. The others go with them.
  const uint32_t pipes = static_cast<const CHeadFlipController*>(HeadFlips(pdev_))->pipes;
  // The lowest pipe in the mask decides, or the head's index if the mask is 0. With pipes =
  // 0b1100, ctz gives 2 and raster becomes 0.
  const uint32_t raster = (pipes ? __builtin_ctz(pipes) : pdev_->headIndex) & 1;
  if (beamStands_ || !pdev_->adapter->displayUnits[raster]->IsEnabled()) return;
  // Two outputs, one above the other, are drawn at the same time.
  const ModeRecord& mode = pdev_->displayHead->currentMode;
  // The first picture row of the lower output, such as 1080 in a height of 2160, or 0 without such
  // a pair. Both outputs count lines from 0, so a tile in the lower half adds it to the line.
  const LONG half = mode.columns == 1 && mode.rows == 2 ? (IsSideways() ? mode.width : mode.height) / 2 : 0;
  const bool isInBoth = half && to.top < half && half <= to.bottom;
  const LONG lower = half && to.top >= half ? half : 0;

  const CLentLock lent(pdev_->adapter);
  CStopwatch sinceMove;
  LONG last = -1;
  for (int rounds = 0; rounds < kMostRounds;) {
    const LONG line = RegRead(pdev_->adapter, PipeCurrentLine(raster)) & kPipeLineMask;
    const bool isAbove = line + lower < to.top - kBand;
    // A tile in both halves needs both beams clear. With half = 1080 and rows 1040 to 1100, line
    // has to be less than 976 (1040 - 64) for the upper output and at least 20 (20 + 1080 = 1100)
    // for the lower.
    if (isInBoth ? isAbove && line + half >= to.bottom : isAbove || line + lower >= to.bottom) return;
    if (line != last) {
      // A line smaller than the last one means a new frame. As last begins at -1, the first
      // reading counts as movement and starts the stopwatch before it is ever stopped.
      rounds += line < last;
      last = line;
      StopwatchStart(&sinceMove);
    } else {
      StopwatchStop(&sinceMove);
      if (StopwatchElapsedUs(&sinceMove) >= kLongestUs) break;
    }
    KernelPause("the beam");
  }
  // The beam stood still for 50 ms, or three frames brought no fitting moment. The tile is drawn
  // all the same, and later tiles of this copy don't wait.
  beamStands_ = true;
}

}  // namespace

void DrawContextCopyRect(CPdev* pdev, CDevSurface* target, CDevSurface* source, const RECTL& rect, POINTL offset,
                         BOOL isFirst) {
  // Tables say how the desktop's colours are shown. What was drawn on the picture has been through them.
  const bool hasTables = pdev->headLuts && pdev->headLuts->valid && !pdev->transform.targetIsDisplayed;
  if (hasTables && !HeadRegionBegin(pdev->headLuts, &rect, &offset)) return;
  BindTarget3d(target);
  source->block->lastUse = kUnfencedUse;
  CTransformedCopy copy(pdev, target, source, offset);
  copy.Fence();
  pdev->commandRing->Emit<kPktBlend>(0);
  HeadRegion region;
  BOOL hasMore = FALSE;
  // Without tables hasMore stays FALSE and one round draws the whole rectangle. With them each
  // region brings three tables of its own, so the engine is set up and closed again for each.
  do {
    if (hasTables) {
      hasMore = HeadRegionNext(pdev->headLuts, &region);
      for (const LookupTable* table : {region.red, region.green, region.blue}) table->block->lastUse = kUnfencedUse;
    }
    copy.SetUp(hasTables ? &region : nullptr);
    copy.Draw(hasTables ? region.rect : rect, isFirst);
    copy.Close(hasTables);
  } while (hasMore);
  copy.Fence();
  pdev->commandRing->MarkedKick();
}

namespace {

// The 2D engine brings a piece of a source to where the 3D engine can read it.
void FetchPiece(CPdev* pdev, CDevSurface* source, const CDevSurface& between, POINTL from, SIZEL size) {
  // The window begins at the multiple of kWindowStep at or below from, and the packets name
  // positions relative to it. The piece lands at 0, 0 of the staging surface.
  DevSurfaceMoveWindow(source, {from.x & -kWindowStep, from.y & -kWindowStep});
  if (!(source->flags & kDevTarget)) {
    source->bindRing->current = &source->bindRing->slots[1];
    SurfaceBind(source->bindRing, source, FALSE);
  }
  source->block->lastUse = kUnfencedUse;
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  ring->Emit<kPktSurface3, kPktSurface3 + 1, kPktControl>(between.EngineAddress(), between.layout.widthFormat,
                                                          kControlFence);
  ring->Emit<kPktControl, kPktSource, kPktDestination, kPktDraw>(
      kOperationCopy | 0xC << kControlMixShift | 3 << kControlTargetShift | SourceSlotOf(source),
      PackXY16(from.x - source->window.x, from.y - source->window.y), 0, PackXY16(size.cx, size.cy));
}

}  // namespace

// Walks the target in bands from the top, finds the part of the source behind each cell, fetches
// it piece by piece into a staging surface and has DrawContextCopyRect draw it from there. Both
// windows move on the way and are put back at the end.
void DrawContextCopyStaged(CPdev* pdev, CDevSurface* target, CDevSurface* source, const RECTL& rect) {
  const C2dRenderContext& context = pdev->transform;
  const LONG band = FollowsBeam(context) ? kBand : kWindowStep;
  const bool isSideways = context.flags & (kTransformQuarter | kTransformThreeQuarters);
  SIZEL size = isSideways ? SIZEL{band, kWindowStep} : SIZEL{kWindowStep, band};
  size = {std::min(size.cx, RectWidth(rect)), std::min(size.cy, RectHeight(rect))};
  CTemporarySurface between;
  // Staging memory is asked for first in the half where the source does not lie.
  if (!GpuResourceAllocStaging(&between, pdev, &size, source->layout.Format(),
                               source->enginePlacement & kSecondMemory ? kColumnMainFirst : kColumnSecondFirst))
    return;  // the picture keeps what it has there until it changes again
  // Doubled pixels stay together on their way back.
  if (context.flags & kTransformDoubled && context.targetIsDisplayed) size = {size.cx & ~1, size.cy & ~1};
  between.layout = between.request.layout;
  between.bindRing = source->bindRing;
  DevSurfaceDescribe(&between, pdev);
  between.formatCode = source->formatCode;

  // No piece crosses from one window to the next, neither of the source nor of the target.
  const POINTL sourceWindow = source->window, targetWindow = target->window;
  RECTL to = rect;
  Transform2dRect(context, &to, nullptr, context.targetIsDisplayed);
  ForTiles(to.top, to.bottom, band, false, [&](LONG top, LONG bottom, bool) {
    BOOL isFirst = TRUE;
    ForTiles(to.left, to.right, kWindowStep, false, [&](LONG left, LONG right, bool) {
      RECTL cell = {left, top, right, bottom};
      // The flag is the opposite of the one used for to, since this leads from the target back to
      // the source.
      Transform2dRect(context, &cell, nullptr, !context.targetIsDisplayed);
      DevSurfaceMoveWindow(target, {left & -kWindowStep, top & -kWindowStep});
      ForTiles(cell.top, cell.bottom, kWindowStep, false, [&](LONG windowTop, LONG windowBottom, bool) {
        ForTiles(cell.left, cell.right, kWindowStep, false, [&](LONG windowLeft, LONG windowRight, bool) {
          for (LONG y = windowTop; y < windowBottom; y += size.cy) {
            for (LONG x = windowLeft; x < windowRight; x += size.cx) {
              const SIZEL piece = {std::min(size.cx, windowRight - x), std::min(size.cy, windowBottom - y)};
              FetchPiece(pdev, source, between, {x, y}, piece);
              // The piece lies at 0, 0 in between, and the offset gives it back its place in the
              // source. The next fetch overwrites it, so a fetch and its copy have to stay
              // together in the ring.
              DrawContextCopyRect(pdev, target, &between, {0, 0, piece.cx, piece.cy}, {x, y}, isFirst);
              isFirst = FALSE;
            }
          }
        });
      });
    });
  });
  DevSurfaceMoveWindow(source, sourceWindow);
  DevSurfaceMoveWindow(target, targetWindow);
  between.block->lastUse = kUnfencedUse;
}
