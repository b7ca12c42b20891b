/*
 * Makes a counterpart with borders for a cube texture and draws those borders from the
 * neighbouring faces. CubeCompanionCreate allocates the counterpart and links its surfaces to the
 * texture's own. CubeBordersUpdate then goes through the levels: the tables tell which edge of
 * which face each border repeats, and how far it has to be turned. Corners follow the edges, first
 * drawn as a mean on faces 0 and 1, then copied from there to the other four.
 */
#include "driver/surface/cube_borders.h"

#include "driver/core/device_lock.h"
#include "driver/surface/blit3d.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr uint32_t kFaces = CMipCubeTexture::kFaces;
enum Edge : uint8_t { kLeft, kRight, kTop, kBottom };

// The border at `edge` of `face` receives the outermost texels at `touching` of `neighbour`,
// turned by `turns`.
struct EdgeRow {
  uint8_t face;
  Edge edge;
  uint8_t neighbour;
  Edge touching;
  uint8_t turns;  // quarters
};
// Each seam of the cube stands here twice, once from either face, and the two turns add up to 0 or
// 4. Face 0 has the right column of face 2 above it, turned once to become a row; face 2 has the
// top row of face 0 at its right, turned three times. A change to one entry needs its counterpart
// changed too.
constexpr EdgeRow kEdges[] = {
    {0, kRight, 5, kLeft, 0},  {0, kLeft, 4, kRight, 0},  {0, kTop, 2, kRight, 1},  {0, kBottom, 3, kRight, 3},
    {1, kRight, 4, kLeft, 0},  {1, kLeft, 5, kRight, 0},  {1, kTop, 2, kLeft, 3},   {1, kBottom, 3, kLeft, 1},
    {2, kRight, 0, kTop, 3},   {2, kLeft, 1, kTop, 1},    {2, kTop, 5, kTop, 2},    {2, kBottom, 4, kTop, 0},
    {3, kRight, 0, kBottom, 1}, {3, kLeft, 1, kBottom, 3}, {3, kTop, 4, kBottom, 0}, {3, kBottom, 5, kBottom, 2},
    {4, kRight, 0, kLeft, 0},  {4, kLeft, 1, kRight, 0},  {4, kTop, 2, kBottom, 0}, {4, kBottom, 3, kTop, 0},
    {5, kRight, 1, kLeft, 0},  {5, kLeft, 0, kRight, 0},  {5, kTop, 2, kTop, 2},    {5, kBottom, 3, kBottom, 2},
};

// Bit 0: right, bit 1: bottom.
enum Corner : uint8_t { kTopLeft, kTopRight, kBottomLeft, kBottomRight };
struct CornerRow {
  uint8_t face;
  Corner corner;
  struct { uint8_t face; Corner corner; } meeting[3];
};
// The cube's eight corners, as faces 0 and 1 have four each and share none. `meeting` names the
// same corner as seen from its three faces, the face itself included.
constexpr CornerRow kCorners[] = {
    {0, kBottomRight, {{0, kBottomRight}, {5, kBottomLeft}, {3, kBottomRight}}},
    {0, kBottomLeft, {{4, kBottomRight}, {0, kBottomLeft}, {3, kTopRight}}},
    {0, kTopRight, {{0, kTopRight}, {5, kTopLeft}, {2, kTopRight}}},
    {0, kTopLeft, {{4, kTopRight}, {0, kTopLeft}, {2, kBottomRight}}},
    {1, kBottomRight, {{1, kBottomRight}, {4, kBottomLeft}, {3, kTopLeft}}},
    {1, kBottomLeft, {{1, kBottomLeft}, {5, kBottomRight}, {3, kBottomLeft}}},
    {1, kTopRight, {{1, kTopRight}, {4, kTopLeft}, {2, kBottomLeft}}},
    {1, kTopLeft, {{1, kTopLeft}, {5, kTopRight}, {2, kTopLeft}}},
};
// Corners of faces 2 to 5, by Corner: where faces 0 and 1 have the same one.
struct CornerOf { uint8_t face; Corner corner; };
// Has to agree with `meeting` above: the top left corner of face 2 is that of face 1, and both
// stand in the last row of kCorners.
constexpr CornerOf kSameCorners[4][4] = {
    {{1, kTopLeft}, {0, kTopRight}, {1, kTopRight}, {0, kTopLeft}},
    {{1, kBottomRight}, {0, kBottomLeft}, {1, kBottomLeft}, {0, kBottomRight}},
    {{1, kTopRight}, {0, kTopLeft}, {1, kBottomRight}, {0, kBottomLeft}},
    {{0, kTopRight}, {1, kTopLeft}, {0, kBottomRight}, {1, kBottomLeft}},
};

struct Level {
  CSurface* faces[kFaces];
  // Texels along a face without its border; the border takes the two columns and rows behind them.
  LONG edge;

  RECTL Inside(Edge side) const {
    switch (side) {
      case kLeft: return RectAt(0, 0, 1, edge);
      case kRight: return RectAt(edge - 1, 0, 1, edge);
      case kTop: return RectAt(0, 0, edge, 1);
      default: return RectAt(0, edge - 1, edge, 1);
    }
  }
  // With an edge of 75 the right border is column 75 and the left one column 76, the last of the
  // image. A coordinate of -1 that wraps around 77 texels thus meets the left border.
  RECTL Border(Edge side) const {
    switch (side) {
      case kLeft: return RectAt(edge + 1, 0, 1, edge);
      case kRight: return RectAt(edge, 0, 1, edge);
      case kTop: return RectAt(0, edge + 1, edge, 1);
      default: return RectAt(0, edge, edge, 1);
    }
  }
  RECTL Inside(Corner corner) const {
    return RectAt(corner & 1 ? edge - 1 : 0, corner & 2 ? edge - 1 : 0, 1, 1);
  }
  RECTL Border(Corner corner) const {
    return RectAt(corner & 1 ? edge : edge + 1, corner & 2 ? edge : edge + 1, 1, 1);
  }

  BOOL Copy(uint32_t to, const RECTL& destination, uint32_t from, const RECTL& source, uint32_t turns) const {
    // A plain copy can't turn its pixels, so turned edges are drawn by the 3D engine. Source and
    // destination have their sides exchanged when the turn is odd.
    if (turns) {
      Blt3dDesc blit;
      blit.source = source;
      blit.destination = blit.drawn = destination;
      blit.rotation = turns;
      return SurfaceBlt3d(faces[to], faces[from], &blit);
    }
    SurfaceCopyRequest copy;
    copy.source = source;
    copy.destination = destination;
    return SurfaceCopy(faces[to], faces[from], &copy) != 0;
  }
};

// Three faces meet in a corner; its texel is their mean.
BOOL CubeCornerFill(const Level& level) {
  auto* program = new CMipStageProgram;
  auto* textures = new CBlitTexSet;
  // Either may be null. The loop then ends at once, and deleting null does nothing.
  BOOL isDone = program && textures;
  for (const CornerRow& row : kCorners) {
    if (!isDone) break;
    BlitSource sources[3];
    for (uint32_t i = 0; i < 3; ++i) {
      sources[i].surface = level.faces[row.meeting[i].face];
      sources[i].area = level.Inside(row.meeting[i].corner);
    }
    BlitTexSetSources(textures, &sources[0], &sources[1], &sources[2]);
    const RECTL texel = level.Border(row.corner);
    Blt3dSetup setup;
    setup.program = program;
    setup.textures = textures;
    setup.placement = {{0, 0, 1, 1}, texel, texel, 1, 1};
    isDone = SurfaceStretchBlt(level.faces[row.face], setup);
  }
  delete textures;
  delete program;
  // These copies need the corners of faces 0 and 1 to be drawn already. Copying the mean also
  // gives the three faces the identical texel.
  for (uint32_t face = 2; face < kFaces; ++face)
    for (uint32_t corner = 0; isDone && corner < 4; ++corner) {
      const CornerOf& same = kSameCorners[face - 2][corner];
      isDone = level.Copy(face, level.Border(static_cast<Corner>(corner)), same.face, level.Border(same.corner), 0);
    }
  return isDone;
}

BOOL CubeLevelBorders(const CMipCubeTexture* texture, uint32_t index) {
  Level level;
  for (uint32_t face = 0; face < kFaces; ++face) {
    level.faces[face] = GetChainSurface(texture, index, face);
    // All six faces are checked before the first border is drawn, so a level without borders stays
    // untouched.
    if (!level.faces[face] || !(level.faces[face]->surfaceFlags & kSurfaceHasBorder)) return FALSE;
  }
  level.edge = static_cast<LONG>(level.faces[0]->width);
  // The copies read inner texels and write border texels, so the order of the edges doesn't
  // matter.
  for (const EdgeRow& row : kEdges)
    if (!level.Copy(row.face, level.Border(row.edge), row.neighbour, level.Inside(row.touching), row.turns))
      return FALSE;
  return CubeCornerFill(level);
}

}  // namespace

uint32_t MipSizeClass(uint32_t edge) {
  // Halves 1200 as long as the result still covers the edge: 256 gives 300, because 150 would be
  // too small, and 64 gives 75. Edges above 1200 get 1200, so the counterpart is smaller than the
  // face then.
  uint32_t size = 1200;
  while (size / 2 >= edge && size > 1) size /= 2;
  return size;
}

CSurface* CubeCompanionCreate(CMipCubeTexture* texture) {
  const CSurface* top = GetChainSurface(texture, 0, 0);
  if (!top) return nullptr;
  DevLockExpect(top->pdev->adapter);
  constexpr uint32_t kBorder = 2;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal | kSurfaceCube | kSurfaceSharedStatus | kSurfaceBordered;
  // The borders are drawn into the companion, so a format that can't be a target is replaced by
  // A8R8G8B8.
  request.format = top->format->records[kUsageTarget]
                       ? top->format
                       : FindFormatById(top->pdev->adapter->formats, Format::A8R8G8B8);
  request.column = kColumnTexture;
  request.width = MipSizeClass(top->width) + kBorder;
  request.height = MipSizeClass(top->height) + kBorder;
  // Both ends of the range count: levels 0 to 3 are four.
  const uint32_t levels = texture->highest - texture->lowest + 1;
  if (levels > 1) {
    request.flags |= kSurfaceMipmapped;
    request.levels = levels;
  }
  if (!request.format) return nullptr;
  CMipCubeTexture* companion = SurfaceCreateTexture(top->pdev, &request);
  if (!companion) return nullptr;
  for (uint32_t level = 0; level < levels; ++level)
    for (uint32_t face = 0; face < kFaces; ++face) {
      CSurface *from = GetChainSurface(texture, level, face), *to = GetChainSurface(companion, level, face);
      // A level or face that is absent on either side is left without a link.
      if (from && to) SurfaceLink(&CSurface::borderedPair, to, from);
    }
  return GetChainSurface(companion, 0, 0);
}

BOOL CubeBordersUpdate(CMipCubeTexture* texture) {
  CSurface* top = GetChainSurface(texture, 0, 0);
  if (!top) return FALSE;
  DevLockExpect(top->pdev->adapter);
  // The copies would bring the faces up to date each time.
  SurfaceSetSyncing(top, 1);
  BOOL isDone = TRUE;
  for (uint32_t level = 0; isDone && level <= texture->highest - texture->lowest; ++level)
    isDone = CubeLevelBorders(texture, level);
  // Reached after a failure too, as the loop ends without returning; the mark must not stay set.
  SurfaceSetSyncing(top, 0);
  if (isDone) SurfaceSetDirty(top, 0);
  return isDone;
}
