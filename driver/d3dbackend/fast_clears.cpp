#include "driver/d3dbackend/fast_clears.h"

#include <bit>

#include "driver/core/settings.h"
#include "driver/d3dbackend/engine_codes.h"
#include "driver/d3dbackend/fragment_buffer.h"
#include "driver/memory/heap.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/engine_state.h"
#include "driver/state/engine_users.h"
#include "driver/surface/transfer.h"

namespace {

// The float of a whole number below 2^24. Who flushes has the program's floats in the processor.
constexpr uint32_t FloatOfWhole(uint32_t number) {
  if (number == 0) return 0;
  const int top = 31 - std::countl_zero(number);
  return (127 + top) << 23 | (number << (23 - top) & 0x7FFFFF);
}
static_assert(FloatOfWhole(1) == FloatWord(1) && FloatOfWhole(1027) == FloatWord(1027));

// One of the owner's prepared states, with the depth surface for a target, too: its colours don't change.
enum PreparedState { kForCleared, kForCompressed, kForQuads };

// Draws a rectangle into the depth surface with what the shadow says of the test. `depth` is a float's word.
void DrawDepths(CSurface* surface, CHw3dShadow* shadow, const RECTL& r, uint32_t depth) {
  CPdev* pdev = surface->pdev;
  CEngineStateOwner* owner = pdev->engineState;
  TargetBlock& target = shadow->target;
  const SurfaceLayout &ofDepth = surface->layouts[kUsageDepth], &ofPixels = surface->layouts[kUsageEngine2d];
  target.addresses[0] = ofPixels.placement;
  target.layouts[0] = ofPixels.widthFormat;
  target.addresses[1] = ofDepth.placement;
  target.layouts[1] = ofDepth.widthFormat;
  shadow->dirty[0].groups[0] |= kGroupControl | kGroupWriteMask | kGroupTarget | kGroupDepthSurface | kGroupDepthTest |
                                kGroupSampleScale | kGroupClip | kGroupBlend;
  EngineStateEmit(owner, shadow, 0, 0);
  DmaFlush(owner->buffer);
  {
    constexpr uint32_t kOne = FloatWord(1);
    const uint32_t left = FloatOfWhole(r.left), top = FloatOfWhole(r.top), right = FloatOfWhole(r.right),
                   bottom = FloatOfWhole(r.bottom);
    PacketWriter out(pdev->commandRing, 15);
    out.Emit<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexX>(kOne, depth, top, left);
    out.Emit<kPktVertex0 + 1, kPktVertexZ, kPktVertexY, kPktVertexX>(kOne, depth, top, right);
    out.Emit<kPktVertex0 + 2, kPktVertexZ, kPktVertexYLast, kPktVertexX>(kOne, depth, bottom, left);
  }
  pdev->commandRing->MarkedKick();
}

// The engine writes out what it only had in its books when it draws over everything once.
void ClosingPass(CSurfaceView* view, PreparedState state) {
  CSurface* surface = view->surface;
  if (!surface || !surface->block) return;
  DrawDepths(surface, surface->pdev->engineState->defaults[state], WholeOf(surface), 0);
  surface->block->lastUse = kUnfencedUse;
}

bool CanPack(const CSurface* surface) {
  const uint32_t format = surface->format->id;
  return IsLaterChip(surface->pdev->chipWord) && SettingValue(surface->pdev, Setting::EnableZCompLumbra) &&
         format >= Format::D24S8 && format <= Format::D24S7 && format != Format::D24S5 &&
         surface->location == kLocationTiles;
}

// How many rows the engine keeps books of.
LONG RowsInBooks(const CSurface* surface) {
  const bool isLater = IsLaterChip(surface->pdev->chipWord);
  const uint32_t most = isLater ? 0x3C0000 : 0x300000, tileRows = isLater ? 16 : 32;
  if (surface->width * surface->height * surface->bytesPerPixel <= most) return static_cast<LONG>(surface->height);
  const uint32_t tiles = most / (surface->bytesPerPixel * 32 * tileRows);
  return static_cast<LONG>(tiles / ((surface->width + 31) / 32) * tileRows);
}

void FillRest(CSurface* surface, LONG firstRow, uint32_t value) {
  SurfaceFillRequest fill;
  fill.rectangle = WholeOf(surface);
  fill.rectangle.top = firstRow;
  fill.value = value;
  if (firstRow < fill.rectangle.bottom) SurfaceFill(surface, &fill);
}

void ClearWhole(CHwStateTranslator* state, uint32_t value) {
  CSurfaceView* view = state->depth;
  BoardRendering& board = state->adapter->rendering;
  CEngineStateOwner* owner = state->adapter->engineState;
  FillRest(view->surface, RowsInBooks(view->surface), value);
  board.fastCleared = view;
  if (!board.compressed && owner->packsDepth) board.compressed = view;
  // The command clears what is in the depth surface's slot, and others have used that.
  D3dMakeCurrent(state);
  ClearDepthSurface(owner->buffer, value);
  view->surface->block->lastUse = kUnfencedUse;
}

// Only the 3D engine writes packed depths.
void DepthViewClearQuad(CHwStateTranslator* state, const ClearOrder& order, const RECTL& r, const DepthPixel& pixel) {
  constexpr uint32_t kTestsDepth = 1, kAlwaysNear = 7 << 1, kTestsStencil = 1 << 4, kWritesDepth = 1 << 8;
  constexpr uint32_t kReplaceAlways = 7 << 5 | 1 << 8 | 1 << 11 | 1 << 14;
  CSurface* surface = state->depth->surface;
  CEngineStateOwner* owner = state->adapter->engineState;
  CHw3dShadow* shadow = owner->defaults[kForQuads];
  const DepthBlock before = shadow->depth;
  const bool hasDepth = order.flags & kClearDepth, hasStencil = order.flags & kClearStencil;
  shadow->depth.test = hasDepth * (kTestsDepth | kAlwaysNear) | hasStencil * (kTestsStencil | kReplaceAlways) |
                       RtFormatToHw(surface->format->id) << 17;
  shadow->depth.stencil = pixel.value >> 24 << 8 | 0xFF;
  shadow->depth.writes = hasDepth * kWritesDepth | (hasStencil ? pixel.mask >> 24 : 0);
  const float depth = order.depth > 0 ? order.depth : 0;
  DrawDepths(surface, shadow, r, FloatWord(depth));
  shadow->depth = before;
  surface->block->lastUse = kUnfencedUse;
}

}  // namespace

void TargetViewFlush(CSurfaceView* view) {
  CAdapter* adapter = view->record->adapter;
  BoardRendering& board = adapter->rendering;
  if (board.fastCleared != view) return;
  board.fastCleared = nullptr;  // the pass itself uses the surface
  SetFastClearMode(adapter->indirectBuffer, TRUE, board.compressed == view);
  ClosingPass(view, kForCleared);
  SetFastClearMode(adapter->indirectBuffer, FALSE, FALSE);
}

void DepthViewFlush(CSurfaceView* view) {
  CAdapter* adapter = view->record->adapter;
  BoardRendering& board = adapter->rendering;
  if (board.compressed != view) return;
  TargetViewFlush(view);
  board.compressed = nullptr;
  SetFastClearMode(adapter->indirectBuffer, FALSE, TRUE);
  ClosingPass(view, kForCompressed);
  SetFastClearMode(adapter->indirectBuffer, FALSE, FALSE);
  adapter->engineState->packsDepth = 0;
}

void SurfaceViewSyncTarget(CSurfaceView* view) {
  if (view->surface && view->surface->boundContext) HwStateResolveAccel(view->surface->boundContext);
  TargetViewFlush(view);
  DepthViewFlush(view);
}

void RenderTargetsFinish(CAdapter* adapter) {
  BoardRendering& board = adapter->rendering;
  HwStateReleaseAccel(adapter);
  if (board.fastCleared) TargetViewFlush(board.fastCleared);
  if (board.compressed) DepthViewFlush(board.compressed);
}

BOOL DepthClearFast(CHwStateTranslator* state, const ClearOrder& order, const RECTL& r, const DepthPixel& pixel) {
  CSurfaceView* view = state->depth;
  const CSurface* surface = view->surface;
  // The engine's books are about one view. Others of the same memory would find the depths from before. Nobody tells
  // levels of a texture that they have such.
  if (surface->memoryShared || surface->container) return FALSE;
  // Draws on a part of a large surface don't begin where the books do.
  if (surface->width >= kEngine3dReach || surface->height >= kEngine3dReach) return FALSE;
  BoardRendering& board = state->adapter->rendering;
  const bool clearsWhole = SettingValue(state->adapter->settings, Setting::EnableZinit);
  const bool packs = CanPack(view->surface);
  if (!clearsWhole && !packs && board.fastCleared != view && board.compressed != view) return FALSE;
  if (state->drawsIntoCompanions || state->IsInBlock()) return FALSE;  // the engine has another surface

  CEngineStateOwner* owner = state->adapter->engineState;
  owner->packsDepth = packs;
  // The engine's command knows no mask.
  if (clearsWhole && pixel.mask == 0xFFFFFFFF && RectEqual(r, WholeOf(view->surface)) &&
      (!board.fastCleared || board.fastCleared == view)) {
    ClearWhole(state, pixel.value);
    return TRUE;
  }
  TargetViewFlush(view);
  if (!packs || (board.compressed && board.compressed != view)) return FALSE;

  const bool isAlone =
      board.contexts < 2 || SettingValue(state->adapter->settings, Setting::UseZCompInMultContextLumbra);
  if (!isAlone || SettingValue(state->adapter->settings, Setting::Use2DClearForceZUncompLumbra)) {
    DepthViewFlush(view);
    return FALSE;
  }
  if (!board.compressed) {
    board.compressed = view;
    SetDepthClearMode(owner->buffer, TRUE);
  }
  SetFastClearMode(owner->buffer, TRUE, TRUE);
  DepthViewClearQuad(state, order, r, pixel);
  return TRUE;
}
