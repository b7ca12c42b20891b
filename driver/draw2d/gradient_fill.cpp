// Rectangles whose colours run from one edge to the other.
#include <algorithm>

#include "driver/core/entries.h"
#include "driver/core/geometry.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/draw_context.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/draw2d/rectangle3d.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr LONG kFarthest = 8192;  // of corners: floats are exact enough up to there
constexpr LONG kClipReach = 4095;

// Has the layout of a pair of indices in pMesh. They are used without a check here, so
// DrvGradientFill looks at them first.
struct MeshRect { ULONG upperLeft, lowerRight; };

// A channel of a vertex, of which 0xFF00 is the whole, as a float.
constexpr uint32_t ChannelBits(uint32_t channel) {
  // For 0, channel - 1 wraps, so one comparison finds both 0 and all values from 0xFF00 up.
  constexpr uint32_t kWhole = 0xFF00;
  // Beyond the whole, a step is 128.5 of a float's.
  if (channel - 1 >= kWhole - 1) return channel ? kFloatOne + ((channel - kWhole) * 0x8081 >> 8) : 0;
  // 0x10101 is 2^32 / 0xFF00, rounded down. A channel of 0x8000 gives the part 0x80808000, with no
  // leading zeros. Its highest bit isn't masked off and adds one to the exponent 125: 0x3E800000 +
  // 0x808080 = 0x3F008080. A channel of 0 has left above, as __builtin_clz has no defined result
  // for it.
  const uint32_t part = channel * 0x10101, zeros = __builtin_clz(part);  // of 2^32
  return ((125 - zeros) << 23) + (part << zeros >> 8);
}
static_assert(ChannelBits(0xFF00) == 0x3F800000 && ChannelBits(0x8000) == 0x3F008080 &&
              ChannelBits(0xFFFF) == 0x3F808000);

struct Shade { uint32_t red, green, blue; };
Shade ShadeOf(const TRIVERTEX& vertex) {
  return {ChannelBits(vertex.Red), ChannelBits(vertex.Green), ChannelBits(vertex.Blue)};
}

// Sends three corners: upper left, upper right and lower left. The vertex that comes first along
// the gradient colours that edge, whichever way round the two were given: with p.x = 100 and q.x =
// 20, a horizontal fill takes q's colour for the left edge and p's for the right.
uint32_t* PutShadedRectangle(uint32_t* at, const TRIVERTEX& p, const TRIVERTEX& q, bool isHorizontal) {
  const bool isOrdered = isHorizontal ? p.x < q.x : p.y < q.y;
  const TRIVERTEX &start = isOrdered ? p : q, &end = isOrdered ? q : p;
  const Shade first = ShadeOf(start), last = ShadeOf(end);
  // Colours change along one axis only, so the corner on the other axis repeats the first colour.
  const Shade &across = isHorizontal ? last : first, &down = isHorizontal ? first : last;
  RECTL rect = {start.x, start.y, end.x, end.y};
  // The axis that the colours don't follow may still be the wrong way round.
  if (rect.left > rect.right) std::swap(rect.left, rect.right);
  if (rect.top > rect.bottom) std::swap(rect.top, rect.bottom);
  const uint32_t left = FloatBits(rect.left), right = FloatBits(rect.right);
  const uint32_t top = FloatBits(rect.top), bottom = FloatBits(rect.bottom);
  at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexColour>(at, 0, first.blue, first.green, first.red);
  at = PutPacket<kPktVertex0, kPktVertexZ, kPktVertexY, kPktVertexX>(at, kFloatOne, 0, top, left);
  at = PutPacket<kPktVertex0 + 1, kPktVertexZ, kPktVertexY, kPktVertexColour>(at, 0, across.blue, across.green,
                                                                              across.red);
  at = PutPacket<kPktVertex0 + 1, kPktVertexZ, kPktVertexY, kPktVertexX>(at, kFloatOne, 0, top, right);
  at = PutPacket<kPktVertex0 + 2, kPktVertexZ, kPktVertexY, kPktVertexColour>(at, 0, down.blue, down.green, down.red);
  return PutPacket<kPktVertex0 + 2, kPktVertexZ, kPktVertexYLast, kPktVertexX>(at, kFloatOne, 0, bottom, left);
}
// Six packets, each with a header and four values.
constexpr uint32_t kShadedRectangleWords = 30;

// Where the rectangles lie. FALSE: too far away.
bool FindBounds(const TRIVERTEX* vertices, const MeshRect* mesh, ULONG count, RECTL* bounds) {
  *bounds = {kFarthest, kFarthest, -kFarthest, -kFarthest};
  const auto take = [&](const TRIVERTEX& vertex) {
    *bounds = {std::min(bounds->left, vertex.x), std::min(bounds->top, vertex.y), std::max(bounds->right, vertex.x),
               std::max(bounds->bottom, vertex.y)};
  };
  for (ULONG i = 0; i < count; ++i) {
    take(vertices[mesh[i].upperLeft]);
    take(vertices[mesh[i].lowerRight]);
  }
  // Lets corners from -8192 to 8191 through.
  return bounds->left >= -kFarthest && bounds->top >= -kFarthest && bounds->right < kFarthest &&
         bounds->bottom < kFarthest;
}

// FALSE: nothing was drawn.
BOOL Fill(SURFOBJ* psoDest, CLIPOBJ* pco, const TRIVERTEX* vertices, const MeshRect* mesh, ULONG count,
          bool isHorizontal) {
  CDevSurface* target = DevSurfaceOf(*psoDest);
  CPdev* pdev = target->pdev;
  RECTL bounds;
  if (!FindBounds(vertices, mesh, count, &bounds)) return FALSE;
  RECTL visible = bounds;
  const bool isWhole = IsVisible(pco, psoDest, bounds);
  // Nothing to see counts as done, so the entry doesn't go on to the graphics engine.
  if (!isWhole && !ClipRectTrivial(pco, psoDest, bounds, &visible)) [[unlikely]] return TRUE;
  C2dOperation operation(pdev);
  // Only now: until the operation has the device lock, somebody who needs memory may still evict a surface.
  if (target->flags & (kDevEvicted | kDevOversize)) return FALSE;
  if (operation.HasDuties()) [[unlikely]] {
    if (operation.IsDisabled()) return TRUE;
    SwCursorExclude(pdev, target, &visible);
    DrawContextBindSurface(pdev, target, &visible, pco, FALSE);
  }

  constexpr uint32_t kShaded = 0x1602CC, kTakesVertexColour = 0x200;
  // The clip bit is set only if something is really cut off. A clip object that leaves the bounds
  // whole costs no clip packets.
  const bool isCut = !isWhole && (IsComplex(pco) || RectNotEqual(visible, bounds));
  const uint32_t control = kShaded | (isCut ? uint32_t{kControlClip} : 0);
  BindTarget3d(target);
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  uint32_t* at = PutFence3d(ring->Reserve(kFence3dWords + 5), ring->shared);
  PutPacket<kPktStageInput, kPktStageOutput, kPktBlend, kPktControl>(at, kTakesVertexColour, kStageTakesTexel, 0,
                                                                     control);
  pdev->shared->controlMode = control;

  // Each clip rectangle gets the whole mesh again, under the engine's clipping. If the shaded
  // rectangles were cut instead, their new corners would need colours of their own.
  const auto draw = [&](const RECTL& part) {
    if (isCut)
      ring->Emit<kPktClipTopLeft, kPktClipBottomRight>(PackXY16(part.left, part.top),
                                                       PackXY16(part.right, part.bottom));
    for (ULONG i = 0; i < count; ++i) {
      // Reserved one at a time, so the room asked for at once doesn't grow with the mesh.
      PutShadedRectangle(ring->Reserve(kShadedRectangleWords), vertices[mesh[i].upperLeft],
                         vertices[mesh[i].lowerRight], isHorizontal);
    }
    return true;
  };
  if (isCut && IsComplex(pco)) [[unlikely]] ForClipRects(pco, visible, draw);
  else draw(visible);
  PutFence3d(ring->Reserve(kFence3dWords), ring->shared);
  ring->MarkedKick();
  operation.Drew(target, &visible);
  return TRUE;
}

// Turns away a null target, 8-bit pixels, triangles, and clip bounds that reach 4095 on the right
// or at the bottom. A null clip object passes.
bool CanFill(const CDevSurface* target, const CLIPOBJ* pco, ULONG ulMode) {
  return target && target->format != BMF_8BPP && ulMode != GRADIENT_FILL_TRIANGLE &&
         (!pco || (pco->rclBounds.right < kClipReach && pco->rclBounds.bottom < kClipReach));
}

}  // namespace

BOOL DDICALL DrvGradientFill(SURFOBJ* psoDest, CLIPOBJ* pco, XLATEOBJ* pxlo, TRIVERTEX* pVertex, ULONG nVertex,
                             PVOID pMesh, ULONG nMesh, RECTL* prclExtents, POINTL* pptlDitherOrg, ULONG ulMode) {
  const uint32_t corners = ulMode == GRADIENT_FILL_TRIANGLE ? 3 : 2;
  const auto* indices = static_cast<const ULONG*>(pMesh);
  // Also keeps nMesh * corners within 32 bits: 2^28 times 3 fits, whereas 2^31 times 2 would wrap
  // to 0, and no index would be checked.
  constexpr ULONG kMostMeshes = 1 << 28;  // more don't fit into memory
  if (nMesh > kMostMeshes) return FALSE;
  // Checks the indices before either way is taken, three for a triangle and two for a rectangle.
  for (const ULONG *index = indices, *end = indices + nMesh * corners; index != end; ++index)
    if (*index >= nVertex) return FALSE;
  if (CanFill(DevSurfaceOf(psoDest), pco, ulMode) &&
      Fill(psoDest, pco, pVertex, static_cast<const MeshRect*>(pMesh), nMesh, ulMode == GRADIENT_FILL_RECT_H))
    return TRUE;
  // Reached when CanFill turns the call away or Fill gives up before it draws, so nothing is
  // shaded twice.
  return DdiCallExecute(
      DdiGradientFill(psoDest, pco, pxlo, pVertex, nVertex, pMesh, nMesh, prclExtents, pptlDitherOrg, ulMode));
}
