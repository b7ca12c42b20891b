// What the vertex engine has made, pixel by pixel: triangles, lines and points.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <vector>

#include "host/board/painter.h"
#include "host/board/vertex_stage.h"
#include "platform/board.h"

namespace host::chip {

namespace {

// Outputs of a vertex program.
enum Output : uint32_t {
  kScreen = 0,
  kDiffuse = 1,
  kSpecular = 2,
  // Unit k takes output 3 + k unless the coordinate formats name another one from 3 to 8, so the
  // back colours can serve as coordinates too.
  kFirstCoordinates = 3,
  kBackDiffuse = 7,
  kBackSpecular = 8,
  kSquare = 9,
  kExtras = 10,
  kClip = 11
};

// Constants that put a position on the screen, and the planes of the application.
constexpr uint32_t kScreenScale = 352, kScreenOffset = 353, kClipPlanes = 364;

constexpr uint32_t kDiffuseIsOn = 1u << 1, kSpecularIsOn = 1u << 2, kFogIsOn = 1u << 5;  // of the stage control
constexpr uint32_t kUnitIsOn = 1u << 8;  // unit k at + k: it takes the vertices' coordinates, also on a point's square

// The raster word.
constexpr uint32_t kIsFlat = 1u << 12, kDepths = 3 << 3;
constexpr uint32_t kDepthsOfOpenGl = 1 << 3;  // they begin at -w, not at 0
// Its bits 0-1: triangles of such an area aren't drawn. Bits 7-8: they show their backs.
enum Culled : uint32_t { kNegative = 1, kPositive = 2 };
enum Filled : uint32_t { kWhole = 0, kEdges = 1, kCorners = 2, kEdges3 = 3 };  // bits 10-11: what triangles are made of

enum Mode : uint32_t { kTriangles = 4, kLines = 5, kSquares = 12, kPoints = 13 };  // operations

// Values are taken here, so near a pixel's corner that filters, which round to 1/256, find whole texels.
constexpr double kValuePoint = 1.0 / 1024;

// What becomes of edges. Other modes know no fragments.
enum FragmentMode : uint32_t { kTouchesFragments = 1, kKeepsFragments = 3 };

using Coordinates = std::array<double, 4>;

// What changes from pixel to pixel: both colours, the fog, and the coordinates of the units, four numbers each.
enum Part : uint32_t { kDiffusePart, kSpecularPart, kFogPart, kUnitParts, kParts = kUnitParts + 4 };
using Values = std::array<Coordinates, kParts>;

struct Vertex {
  // Screen positions and depth change evenly across a primitive, values don't. They are multiplied
  // by w, mixed, and divided by the mixed w.
  double x, y, z, w;  // on the screen; the last is one by the distance
  // Kept apart from z, because Cut computes the depth of new corners from the clip position and
  // has to add this again.
  double depthOffset;
  // The position before the division, in which planes are straight cuts and mixing is linear.
  Coordinates clip;
  Values values;
};

struct Sampled {
  double depth;
  Values values;
};

double Dot(const double* a, const Colour& b) { return a[0] * b[kRed] + a[1] * b[kGreen] + a[2] * b[kBlue]; }

}  // namespace

// For all primitives until a register changes.
struct Engine::PrimitivePainter : Painter {
  explicit PrimitivePainter(Engine& engine)
      : Painter(engine),
        target(engine.Surface(0)),
        area(Intersect(engine.Clip(kEngine3dReach), {0, 0, kEngine3dReach, kEngine3dReach})),
        mix(engine.registers_[kPktControl] >> kControlMixShift, engine.registers_[kPktWriteMask]),
        fragmentMode(engine.smoothsEdges ? engine.registers_[kPktFragmentMode] & 3 : 0),
        fragments(fragmentMode == kKeepsFragments || fragmentMode == kTouchesFragments
                      ? &engine.fragments_[engine.registers_[kPktSurface2]]
                      : nullptr) {
    if (target.elementBytes == 0) Stop("a primitive on an image of %u bits", target.bits);
    // Mixing costs time for each pixel, so only what the combiner, the fog and the units ask for
    // is listed. In triangles and lines the other parts stay 0.
    if (Reads(Combiner::kVertexColour)) parts.push_back(kDiffusePart);
    if (Reads(Combiner::kSecondColour)) parts.push_back(kSpecularPart);
    if (engine.fog_.IsOn()) parts.push_back(kFogPart);
    for (const uint32_t unit : units) parts.push_back(kUnitParts + unit);
  }

  // Those that pixels ask for.
  template <typename Get>
  void MixParts(Values& to, const Get& get) const {
    for (const uint32_t part : parts)
      for (uint32_t i = 0; i < 4; ++i) to[part][i] = get(part, i);
  }

  void Triangle(const Vertex& a, const Vertex& b, const Vertex& c);
  void Line(const Vertex& a, const Vertex& b);
  void Point(const Vertex& vertex);
  void Square(const Vertex& vertex, const Vector& square);

  // `at` gives depth and values anywhere; `point` says where in the pixel they are taken.
  template <typename At>
  void Pixel(int32_t x, int32_t y, const At& at, double point = 0, uint32_t samples = PixelPart::kAll);
  // Of a pixel that has fragments, or gets some.
  void DrawSamples(int32_t x, int32_t y, double depth, double fog, uint32_t samples);
  Texture::Place PlaceOf(size_t k, const Coordinates& coordinates, const Texture::Place* face = nullptr) const;
  template <typename At>
  double DetailOf(size_t k, double x, double y, const At& at, const Texture::Place& place) const;

  const Image target;
  const Area area;
  const Mix mix;
  // Stays 0 when edges aren't smoothed, whatever the register holds, and then `fragments` is null
  // as well.
  const uint32_t fragmentMode;
  Fragments* const fragments;  // null: no pixel has any
  std::vector<uint32_t> parts;
};

// ---- Texture units -------------------------------------------------------------------------------------------------

namespace {

// What a unit does, besides reading a texture at its own coordinates.
enum UnitKind : uint32_t {
  kSamples = 0,
  kSamplesForBump = 1,
  kTakesCoordinates = 2,
  kKills = 3,         // pixels with a coordinate below 0
  kMovedByTexel = 4,  // through a matrix
  kByProduct = 5,     // of the coordinates and another texel
  // Hands on a product and a last coordinate. The units with several products collect these from
  // earlier rows and add their own product as the last one.
  kRow = 8,           // of a matrix that a later unit uses
  kProduct = 9,
  kThreeProducts = 10,
  kByThreeProducts = 11,
  kByTwoProducts = 12,
  kReflected = 13,
  kDepth = 14,  // of the pixel, by two products
  kByColour = 19,
};

constexpr uint32_t kReadsSigned = 1u << 24;  // of the control word

// Another unit's texel as offsets or a direction.
Colour Signed(const Colour& texel, bool isSigned) {
  Colour result;
  for (uint32_t i = 0; i < 4; ++i) {
    // Goes back from 10 bits to the byte of the texel. As a signed number 514 becomes 128 and then
    // 0, while 1023 becomes 127 / 128 and 0 becomes -1.
    const double byte = std::floor(texel[i] / 4);
    result[i] = isSigned ? (byte - 128) / 128 : byte / 256;
  }
  return result;
}

}  // namespace

// `k` counts the painter's textures; the number of the unit is units[k]. With `like`, a cube keeps
// that place's face instead of choosing one, so that two places can be compared on the same plane.
Texture::Place Engine::PrimitivePainter::PlaceOf(size_t k, const Coordinates& c, const Texture::Place* like) const {
  const uint32_t mode = textures[k].Unit().control >> 16 & 7;
  // Odd modes divide by the fourth coordinate. If it is 0, the coordinates stay as they are.
  const double divisor = mode & 1 && c[3] != 0 ? c[3] : 1;
  // Cubes need no divisor, since OnCube divides by the part that points outwards.
  if (textures[k].IsCube()) return OnCube(like ? like->face : CubeFace(c[0], c[1], c[2]), c[0], c[1], c[2]);
  return {c[0] / divisor, c[1] / divisor, textures[k].IsVolume() ? c[2] / divisor : 0, 0};
}

// Compares the place with those one pixel to the right and one below, in texels of the first
// level, and takes the larger step. The logarithm of the squared length is halved instead of
// taking a root: 4 texels per pixel give log2(16) / 2 = 2, which is level 2.
template <typename At>
double Engine::PrimitivePainter::DetailOf(size_t k, double x, double y, const At& at,
                                          const Texture::Place& place) const {
  const Texture& texture = textures[k];
  // Spares two more evaluations of `at` where Sample would give the same for every detail.
  if (!texture.HasDetail()) return 0;
  double most = 0;
  for (const bool isBelow : {false, true}) {
    // First the pixel on the right, then the one below.
    const Values next = at(x + !isBelow, y + isBelow).values;
    const Texture::Place other = PlaceOf(k, next[kUnitParts + units[k]], &place);
    const double s = (other.s - place.s) * texture.Width(), t = (other.t - place.t) * texture.Height(),
                 r = (other.r - place.r) * texture.Depth();
    most = std::max(most, s * s + t * t + r * r);
  }
  // No step at all has no logarithm; -100 lies far on the side of enlarging.
  return most > 0 ? std::log2(most) / 2 : -100;
}

// The one way to the target for all shapes: clip to the area, drop keyed pixels, read the texels,
// set the colours, then test, mix and store. Pixels with fragments leave for DrawSamples before
// the last part.
template <typename At>
void Engine::PrimitivePainter::Pixel(int32_t x, int32_t y, const At& at, double point, uint32_t samples) {
  if (x < area.left || x >= area.right || y < area.top || y >= area.bottom) return;
  const Sampled here = at(x + point, y + point);
  const Values& values = here.values;
  double depth = here.depth;
  bool isKilled = false;
  for (size_t k = 0; k < textures.size() && !isKilled; ++k) {
    // Units that compute their coordinates from other texels are left out, as their place isn't
    // known yet.
    const bool isOwnTexel = (textures[k].Unit().control >> 19 & 31) <= kSamplesForBump;
    isKilled = isOwnTexel && textures[k].IsKey(PlaceOf(k, values[kUnitParts + units[k]]));
  }
  ReadTexels([&](size_t k, const Sources& sources) -> Colour {
    const Texture& texture = textures[k];
    const uint32_t control = texture.Unit().control, kind = control >> 19 & 31;
    const Coordinates& own = values[kUnitParts + units[k]];
    // Computed coordinates are sampled with a detail of 0, since their neighbours would need the
    // other units' texels too.
    auto sample = [&](const Coordinates& coordinates) { return texture.Sample(PlaceOf(k, coordinates), 0); };
    auto product = [&] { return Dot(own.data(), Signed(sources[0], control & kReadsSigned)); };
    // Rows hand on their product, and their last coordinate.
    auto row = [&](uint32_t i) { return sources[i][kRed] / kOne; };
    switch (kind) {
      case kSamples:
      case kSamplesForBump: {
        const Texture::Place place = PlaceOf(k, own);
        return texture.Sample(place, DetailOf(k, x + point, y + point, at, place));
      }
      case kKills:
        // The unit still has to give a colour, so the pixel is just marked here and dropped after
        // the texels have been read.
        isKilled |= std::min({own[0], own[1], own[2]}) < 0;
        [[fallthrough]];
      case kTakesCoordinates: {
        constexpr uint32_t kDividesAll = 7;
        // In this mode alone the coordinates are divided here; the odd modes below it matter to
        // PlaceOf, not to a colour.
        const double divisor = (control >> 16 & 7) == kDividesAll && own[3] != 0 ? own[3] : 1;
        Colour colour;
        for (uint32_t i = 0; i < 3; ++i) colour[i] = std::clamp(own[i] / divisor, 0.0, 1.0) * kOne;
        colour[kAlpha] = kOne;
        return colour;
      }
      case kMovedByTexel: {
        const Colour offset = Signed(sources[0], control & kReadsSigned);
        auto entry = [&](uint32_t i) {
          // Each word holds two signed 16-bit entries, the lower half first: 0x0800 is 1, and
          // 0xFC00 is -0.5.
          return static_cast<int16_t>(texture.Word(kPktUnitCoordinates + i / 2) >> 16 * (i % 2)) / 2048.0;
        };
        Texture::Place place = PlaceOf(k, own);
        // Entries 0 and 1 belong to red, 2 and 3 to green; each pair moves s and then t.
        place.s += entry(0) * offset[kRed] + entry(2) * offset[kGreen];
        place.t += entry(1) * offset[kRed] + entry(3) * offset[kGreen];
        return texture.Sample(place, 0);
      }
      case kByProduct:
        return sample({product(), 0, 0, 1});
      case kRow:
        // Neither number is clamped, since a product may be negative or above one. Both are scaled
        // by kOne because rows travel as colours, and row() divides by it again.
        return {product() * kOne, 0, 0, own[3] * kOne};
      case kProduct: {
        const double value = product() * kOne;
        return {value, value, value, value};
      }
      case kThreeProducts:
        // The first two products come from the rows that the sources name, the third from this
        // unit itself.
        return {row(1) * kOne, row(2) * kOne, product() * kOne, kOne};
      case kByThreeProducts:
        return sample({row(1), row(2), product(), 1});
      case kByTwoProducts:
        return sample({row(1), product(), 0, 1});
      case kReflected: {
        const double normal[] = {row(1), row(2), product()};
        // The direction to the eye is spread over the fourth coordinates of the three units.
        const Colour eye = {sources[1][kAlpha] / kOne, sources[2][kAlpha] / kOne, own[3], 0};
        const double length = Dot(normal, {normal[0], normal[1], normal[2], 0});
        // Mirrors the eye's direction at the normal, which needn't have length 1 because its
        // squared length is divided out. A normal of (0, 0, 2) and an eye of (1, 0, 1) give a
        // factor of 2 * 2 / 4 = 1 and the direction (-1, 0, 1). A normal of 0 leaves the eye's
        // direction negated.
        const double factor = length > 0 ? 2 * Dot(normal, eye) / length : 0;
        return sample({factor * normal[0] - eye[0], factor * normal[1] - eye[1], factor * normal[2] - eye[2], 1});
      }
      case kDepth: {
        const double divisor = product();
        // Replaces the depth of the shape for the tests below; a divisor of 0 gives 1.
        depth = divisor != 0 ? row(1) / divisor : 1;
        return {};
      }
      case kByColour:
        return sample({sources[0][kRed] / kOne, sources[0][kGreen] / kOne, sources[0][kBlue] / kOne, 1});
      default:
        Stop("texture unit %u has control word 0x%08X", units[k], control);
    }
  });
  if (isKilled) return;
  for (uint32_t i = 0; i < 4; ++i) {
    // Mixing can leave the range by a rounding error, so colours are clamped here once more.
    registers[Combiner::kVertexColour][i] = std::clamp(values[kDiffusePart][i], 0.0, 1.0) * kOne;
    registers[Combiner::kSecondColour][i] = std::clamp(values[kSpecularPart][i], 0.0, 1.0) * kOne;
  }

  // A pixel that is covered as a whole and has no parts yet takes the short way. Row and column
  // share one key of 32 bits, which works because the area keeps both small and positive.
  if (fragments && (samples != PixelPart::kAll || fragments->contains(y << 16 | x)))
    return DrawSamples(x, y, depth, values[kFogPart][0], samples);
  uint32_t one = 1, old = 0, pixel;
  uint8_t* data = target.Ahead(x, y, 0, one);
  // `old` began as 0, so the upper bytes of a narrow pixel are defined for mixing.
  std::memcpy(&old, data, target.elementBytes);
  // `pixel` has a value only when the tests were passed.
  if (!Finish(depth, values[kFogPart][0], x, y, old, pixel)) return;
  pixel = mix.Apply(pixel, old);
  std::memcpy(data, &pixel, target.elementBytes);
  // Texture::Ahead compares its texels with these notes, so each store to the target has to be
  // recorded.
  engine.drawn_.Add(DrawnPixels::kColours, targets, data, target.elementBytes);
  ++engine.pixels_;
}

// Each part goes through the tests with the pixel and the depth that it has.
void Engine::PrimitivePainter::DrawSamples(int32_t x, int32_t y, double depth, double fog, uint32_t samples) {
  // Works on the list of parts and not on the colour in memory, which stays as it was. The samples
  // of the parts don't overlap and together make up kAll; the loop keeps it so by splitting a part
  // into its covered and its uncovered samples.
  const Image depths = engine.Surface(1);
  uint32_t one = 1, oldPixel = 0, oldDepth = 0;
  std::memcpy(&oldPixel, target.Ahead(x, y, 0, one), target.elementBytes);
  uint8_t* depthData = depths.Ahead(x, y, 0, one);
  std::memcpy(&oldDepth, depthData, depths.elementBytes);
  std::vector<PixelPart>& parts = (*fragments)[y << 16 | x];
  // A new list begins with one part that has all samples and shows what is in memory. So does one
  // whose depth in memory says that it is forgotten.
  if (parts.empty() || engine.IsForgotten(oldDepth)) parts = {{PixelPart::kAll, oldPixel, oldDepth}};

  // Each part has to start from the same colours, so the registers are put back before every
  // Finish.
  const Combiner::Registers shaded = registers;
  std::vector<PixelPart> now;
  // Parts that look the same are joined, or the list would grow with each shape drawn over the
  // pixel.
  auto add = [&now](const PixelPart& part) {
    for (PixelPart& other : now)
      if (other.pixel == part.pixel && other.depth == part.depth) return void(other.samples |= part.samples);
    now.push_back(part);
  };
  for (const PixelPart& part : parts) {
    // The samples that the shape doesn't cover keep their pixel and depth.
    if (part.samples & ~samples) add({part.samples & ~samples, part.pixel, part.depth});
    if (!(part.samples & samples)) continue;
    PixelPart drawn = {part.samples & samples, part.pixel, part.depth};
    // Finish knows the depth image and not the parts. So the part's depth is put there before, and
    // whatever the tests leave is fetched again after it.
    std::memcpy(depthData, &part.depth, depths.elementBytes);
    registers = shaded;
    uint32_t pixel;
    if (Finish(depth, fog, x, y, part.pixel, pixel)) drawn.pixel = mix.Apply(pixel, part.pixel);
    std::memcpy(&drawn.depth, depthData, depths.elementBytes);
    add(drawn);
  }
  parts = now;
  // The loop has used this place in memory for its own ends. The old depth goes back, with the
  // mark that there are parts if the engine sets one.
  if (engine.MarksFragments()) oldDepth |= kHasFragments;
  std::memcpy(depthData, &oldDepth, depths.elementBytes);
  ++engine.pixels_;
}

// ---- Shapes --------------------------------------------------------------------------------------------------------

void Engine::PrimitivePainter::Triangle(const Vertex& first, const Vertex& second, const Vertex& third) {
  const Vertex* corners[] = {&first, &second, &third};
  auto cross = [](const Vertex& a, const Vertex& b, double x, double y) {
    return (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x);
  };
  // Twice the area, with a sign that tells which way round the corners go.
  double size = cross(first, second, third.x, third.y);
  // Swapping two corners makes the area positive, so inside means positive shares for both
  // directions. Which side is shown has been decided before.
  if (size < 0) {
    std::swap(corners[1], corners[2]);
    size = -size;
  }
  // Also turns away an area that isn't a number.
  if (!(size > 0)) return;

  // Of each corner: how far a point is from the opposite edge.
  auto shares = [&](double x, double y) -> std::array<double, 3> {
    // The three shares add up to `size` at every point, so share / size is the weight of a corner.
    return {cross(*corners[1], *corners[2], x, y), cross(*corners[2], *corners[0], x, y),
            cross(*corners[0], *corners[1], x, y)};
  };
  auto at = [&](double x, double y) -> Sampled {
    std::array<double, 3> part = shares(x, y);
    // In this form three corners of one depth leave all pixels at it.
    const double z = corners[0]->z;
    const double depth = z + part[1] / size * (corners[1]->z - z) + part[2] / size * (corners[2]->z - z);
    double distance = 0;
    for (uint32_t i = 0; i < 3; ++i) {
      // Halfway on the screen between corners with w = 1 and w = 0.5, the weights are 2 to 1:
      // values of 0 and 1 give 1/3, not 1/2.
      part[i] *= corners[i]->w;
      distance += part[i];
    }
    Sampled result = {depth, {}};
    MixParts(result.values, [&](uint32_t k, uint32_t i) {
      return (part[0] * corners[0]->values[k][i] + part[1] * corners[1]->values[k][i] +
              part[2] * corners[2]->values[k][i]) /
             distance;
    });
    return result;
  };
  // Points on an edge belong to the triangle on its right or below it.
  bool holdsEdge[3];
  // Edge i lies opposite corner i. An edge that goes up, or level to the right, is a left or a top
  // one. The neighbour runs through the same edge the other way, so exactly one of the two draws
  // the points on it, and none is mixed twice.
  for (uint32_t i = 0; i < 3; ++i) {
    const Vertex &from = *corners[(i + 1) % 3], &to = *corners[(i + 2) % 3];
    holdsEdge[i] = to.y < from.y || (to.y == from.y && to.x > from.x);
  }
  auto bound = [](double value, int32_t low, int32_t high) {
    // The first pixel whose sample point isn't before the value. Clamping comes ahead of the cast,
    // which couldn't hold very large numbers.
    return static_cast<int32_t>(std::clamp(std::ceil(value - kSamplePoint), double(low), double(high)));
  };
  auto isInside = [&](const std::array<double, 3>& part) {
    for (uint32_t i = 0; i < 3; ++i)
      if (!(part[i] > 0 || (part[i] == 0 && holdsEdge[i]))) return false;
    return true;
  };
  const auto [left, right] = std::minmax({first.x, second.x, third.x});
  const auto [top, bottom] = std::minmax({first.y, second.y, third.y});
  // One step more than needed; isInside decides about the pixels at the border.
  const int32_t endX = bound(right + 1, area.left, area.right), endY = bound(bottom + 1, area.top, area.bottom);
  if (fragmentMode == kKeepsFragments) {
    // A pixel reaches half a step to each side. Values come from its own place, or from the first sample that is
    // covered.
    constexpr uint32_t kSide = PixelPart::kSide;
    for (int32_t y = bound(top - 1, area.top, area.bottom); y < endY; ++y) {
      for (int32_t x = bound(left - 1, area.left, area.right); x < endX; ++x) {
        uint32_t samples = 0;
        double point[2] = {};
        // Counts down, so the point that remains is that of the lowest covered sample.
        for (uint32_t i = kSide * kSide; i-- > 0;) {
          // The samples form a grid around the sample point. With a side of 4, its columns would
          // lie at -0.375, -0.125, 0.125 and 0.375 from there.
          const double across = (i % kSide + 0.5) / kSide - 0.5 + kSamplePoint,
                       down = (i / kSide + 0.5) / kSide - 0.5 + kSamplePoint;
          if (!isInside(shares(x + across, y + down))) continue;
          samples |= 1u << i;
          point[0] = across, point[1] = down;
        }
        if (!samples) continue;
        const std::array<double, 3> there = shares(x + kValuePoint, y + kValuePoint);
        // The pixel's own place is preferred where the triangle holds it, which keeps copies
        // exact.
        if (std::min({there[0], there[1], there[2]}) >= 0) point[0] = point[1] = kValuePoint;
        // The shift goes into `at` itself, so the neighbours that DetailOf asks for are shifted
        // likewise and the differences stay right.
        Pixel(x, y, [&](double px, double py) { return at(px + point[0], py + point[1]); }, 0, samples);
      }
    }
    return;
  }
  for (int32_t y = bound(top, area.top, area.bottom); y < endY; ++y) {
    for (int32_t x = bound(left, area.left, area.right); x < endX; ++x) {
      if (!isInside(shares(x + kSamplePoint, y + kSamplePoint))) continue;
      const std::array<double, 3> there = shares(x + kValuePoint, y + kValuePoint);
      // Where the triangle doesn't hold the place for values, they would be carried on beyond its
      // edge. The sample point is known to lie inside.
      const bool holdsPlace = std::min({there[0], there[1], there[2]}) >= 0;
      Pixel(x, y, at, holdsPlace ? kValuePoint : kSamplePoint);
    }
  }
}

// One pixel in each column or row. The last one belongs to the next line.
void Engine::PrimitivePainter::Line(const Vertex& a, const Vertex& b) {
  const double width = b.x - a.x, height = b.y - a.y;
  // Steps go along the longer direction, so the line has no gaps; the other coordinate is rounded
  // for each step.
  const bool isFlat = std::abs(width) >= std::abs(height);
  const double start = isFlat ? a.x : a.y, length = isFlat ? width : height;
  // Without a length there is no direction, and `part` would divide by 0.
  if (!(std::abs(length) > 0)) return;
  auto at = [&](double x, double y) -> Sampled {
    // Rounded pixels may lie a little before the start or behind the end; they get the values of
    // the ends.
    const double part = std::clamp(((isFlat ? x : y) - start) / length, 0.0, 1.0);
    const double near = (1 - part) * a.w, far = part * b.w;
    Sampled result = {a.z + (b.z - a.z) * part, {}};
    MixParts(result.values,
             [&](uint32_t k, uint32_t i) { return (near * a.values[k][i] + far * b.values[k][i]) / (near + far); });
    return result;
  };
  const int32_t low = isFlat ? area.left : area.top, high = isFlat ? area.right : area.bottom;
  auto nearest = [](double value) { return std::floor(value + 0.5); };
  // Ends far outside are pulled to just beyond the area, which keeps the loop short and the cast
  // within range. Pixel drops what lies outside.
  auto bound = [&](double value) { return static_cast<int32_t>(std::clamp(nearest(value), low - 1.0, high + 1.0)); };
  // From 2.2 to 5.7 this draws 2, 3, 4 and 5. A line that goes on from 5.7 begins at 6, so the
  // joint is drawn once.
  for (int32_t i = bound(start), end = bound(start + length); i != end; i += length > 0 ? 1 : -1) {
    const double part = (i - start) / length;
    // Both limits lie outside the area, so clamping doesn't bring a pixel into view.
    const double across =
        std::clamp(nearest(isFlat ? a.y + height * part : a.x + width * part), -1.0, double(kEngine3dReach));
    Pixel(isFlat ? i : static_cast<int32_t>(across), isFlat ? static_cast<int32_t>(across) : i, at);
  }
}

void Engine::PrimitivePainter::Point(const Vertex& vertex) {
  // Half a pixel is added to find the nearest one. The limits lie outside the area, as with lines.
  const double x = std::clamp(vertex.x + 0.5, -1.0, double(kEngine3dReach)),
               y = std::clamp(vertex.y + 0.5, -1.0, double(kEngine3dReach));
  // The values are the same everywhere, so DetailOf finds no step and textures count as enlarged.
  Pixel(static_cast<int32_t>(std::floor(x)), static_cast<int32_t>(std::floor(y)), [&](double, double) -> Sampled {
    return {vertex.z, vertex.values};
  });
}

// The four numbers of the square are its left, top, right and bottom edge on the screen.
void Engine::PrimitivePainter::Square(const Vertex& vertex, const Vector& square) {
  auto bound = [](double value, int32_t low, int32_t high) {
    return static_cast<int32_t>(std::clamp(std::ceil(value - kSamplePoint), double(low), double(high)));
  };
  // Units without coordinates of the vertex see the square as a picture.
  const uint32_t stages = engine.registers_[kPktStageControl];
  auto at = [&](double x, double y) -> Sampled {
    Sampled result = {vertex.z, vertex.values};
    for (const uint32_t unit : units) {
      if (stages & kUnitIsOn << unit) continue;
      // Goes from 0 at the left and top edge to 1 at the right and bottom one. A square without
      // width or height has no pixels, so nothing is divided by 0.
      result.values[kUnitParts + unit] = {(x - square[0]) / (square[2] - square[0]),
                                          (y - square[1]) / (square[3] - square[1]), 0, 1};
    }
    return result;
  };
  const int32_t right = bound(square[2], area.left, area.right), bottom = bound(square[3], area.top, area.bottom);
  for (int32_t y = bound(square[1], area.top, area.bottom); y < bottom; ++y) {
    for (int32_t x = bound(square[0], area.left, area.right); x < right; ++x) {
      // As in a triangle, values come from near the pixel's corner if that is on the square.
      const bool holdsPlace = x + kValuePoint >= square[0] && y + kValuePoint >= square[1];
      Pixel(x, y, at, holdsPlace ? kValuePoint : kSamplePoint);
    }
  }
}

// ---- Primitives ----------------------------------------------------------------------------------------------------

namespace {

// Leaves the screen position at 0: it doesn't change evenly with the clip position, so Cut
// computes it.
Vertex Between(const Vertex& a, const Vertex& b, double part) {
  auto mix = [part](double from, double to) { return from + (to - from) * part; };
  Vertex v = {};
  v.depthOffset = mix(a.depthOffset, b.depthOffset);
  for (uint32_t i = 0; i < 4; ++i) v.clip[i] = mix(a.clip[i], b.clip[i]);
  for (uint32_t k = 0; k < kParts; ++k)
    for (uint32_t i = 0; i < 4; ++i) v.values[k][i] = mix(a.values[k][i], b.values[k][i]);
  return v;
}

// Three bits, one for each of the first three coordinates.
uint32_t Wrapped(const TextureUnit& unit) { return unit.words[kPktUnitWrap - kPktUnitFilter] >> 11 & 7; }

// Coordinates of a texture that is wound around a body go the short way from the first corner to the others.
void WrapCoordinates(std::span<Vertex> shape, uint32_t unit, uint32_t wrapped) {
  for (uint32_t i = 0; wrapped >> i; ++i) {
    if (!(wrapped >> i & 1)) continue;
    // The first corner stays as it is and the others follow it. If it is at 0.9 and another at
    // 0.1, the latter becomes 1.1, so the texture runs on over 0.2 instead of back over 0.8.
    const double first = shape[0].values[kUnitParts + unit][i];
    for (Vertex& vertex : shape) {
      double& coordinate = vertex.values[kUnitParts + unit][i];
      if (coordinate - first > 0.5) coordinate -= 1;
      else if (coordinate - first < -0.5) coordinate += 1;
    }
  }
}

// What lies on the side of the plane that the product with it makes positive. Few corners: a line stays open.
std::vector<Vertex> Cut(const std::vector<Vertex>& shape, const Coordinates& plane, const VertexEngine& engine,
                        double least = 0) {
  // Not a length but a product that changes evenly along an edge, which is all that finding the
  // crossing needs.
  auto distance = [&](const Vertex& v) {
    return plane[0] * v.clip[0] + plane[1] * v.clip[1] + plane[2] * v.clip[2] + plane[3] * v.clip[3] - least;
  };
  std::vector<Vertex> rest;
  for (size_t i = 0; i < shape.size(); ++i) {
    const double here = distance(shape[i]);
    // Corners on the plane itself stay.
    if (here >= 0) rest.push_back(shape[i]);
    // A line has no edge from its last corner back to the first; following one would find the
    // crossing twice.
    if (shape.size() < 3 && i + 1 == shape.size()) break;
    const Vertex& next = shape[(i + 1) % shape.size()];
    const double there = distance(next);
    if ((here >= 0) == (there >= 0)) continue;
    // One of the two is negative and the other isn't, so the divisor can't be 0. With 3 here and
    // -1 there, the crossing is at 3 / 4 of the way.
    Vertex v = Between(shape[i], next, here / (here - there));
    const Vector &scale = engine.constants[kScreenScale], &offset = engine.constants[kScreenOffset];
    // Needs a fourth coordinate other than 0, which is why Draw cuts by that one first.
    v.w = 1 / v.clip[3];
    v.x = v.clip[0] * v.w * scale[0] + offset[0];
    v.y = v.clip[1] * v.w * scale[1] + offset[1];
    v.z = v.clip[2] * v.w * scale[2] + offset[2] + v.depthOffset;
    rest.push_back(v);
  }
  return rest;
}

}  // namespace

// Null when there is nothing to draw on, or the engine is busy with something else.
Engine::PrimitivePainter* Engine::Painting() {
  const uint32_t mode = registers_[kPktControl] & kControlOperation;
  const bool draws = mode == kTriangles || mode == kLines || mode == kSquares || mode == kPoints;
  if (!draws || Surface(0).width == 0) return nullptr;
  // The painter copies registers when it is made, and it is kept for the primitives that follow.
  if (!painter_) painter_ = std::make_shared<PrimitivePainter>(*this);
  return painter_->hasTextures ? painter_.get() : nullptr;
}

// What the processor has computed itself. It has cut and culled, too.
void Engine::DrawCorners() {
  enum Attribute : uint32_t { kPosition, kDiffuse, kSpecular, kTexture, kFog = 7, kOpposite = 8 };
  PrimitivePainter* painter = Painting();
  if (!painter) return;
  Vertex v[4] = {};
  for (uint32_t i = 0; i < 4; ++i) {
    const Corner& corner = corners_[i];
    auto take = [&](uint32_t attribute) {
      return Coordinates{corner[attribute][0], corner[attribute][1], corner[attribute][2], corner[attribute][3]};
    };
    const Coordinates place = take(kPosition);
    // A w of 0 would make the sum of the weights 0, by which the values are divided.
    v[i] = {place[0], place[1], place[2], place[3] == 0 ? 1 : place[3], 0, {}, {}};
    // A flat shape takes both colours from the first corner; coordinates and fog stay each
    // corner's own.
    const Corner& coloured = corners_[registers_[kPktRaster] & kIsFlat ? 0 : i];
    for (uint32_t k = 0; k < 4; ++k) {
      v[i].values[kDiffusePart][k] = coloured[kDiffuse][k];
      v[i].values[kSpecularPart][k] = coloured[kSpecular][k];
      v[i].values[kUnitParts + k] = take(kTexture + k);
    }
    v[i].values[kFogPart] = take(kFog);
  }
  // The fourth corner is left out: a triangle doesn't have it, and a square computes its
  // coordinates below.
  for (uint32_t k = 0; k < units_.size(); ++k) WrapCoordinates({v, 3}, k, Wrapped(units_[k]));
  switch (registers_[kPktControl] & kControlOperation) {
    case kTriangles:
      return painter->Triangle(v[0], v[1], v[2]);
    case kLines:
      return painter->Line(v[0], v[1]);
    case kPoints:
      return painter->Point(v[0]);
  }
  // A square between two points, on which the coordinates of three corners may differ.
  const Vertex first = v[3];
  // Bit 0 of the index means the opposite column, bit 1 the opposite row. Position, depth and w
  // come from corner 3, so depth is level and the values change evenly.
  for (uint32_t i = 0; i < 4; ++i) {
    v[i].x = i & 1 ? corners_[3][kOpposite][0] : first.x;
    v[i].y = i & 2 ? corners_[3][kOpposite][1] : first.y;
    v[i].z = first.z;
    v[i].w = first.w;
  }
  // The corner that completes a parallelogram: with 0, 1 and 0 at the first three corners, the
  // fourth gets 1 + 0 - 0 = 1.
  for (uint32_t k = kUnitParts; k < kParts; ++k)
    for (uint32_t i = 0; i < 4; ++i) v[3].values[k][i] = v[1].values[k][i] + v[2].values[k][i] - v[0].values[k][i];
  painter->Triangle(v[0], v[1], v[2]);
  // Shares the edge between corners 1 and 2 with the first triangle, whose rule for edges keeps
  // its pixels from being drawn twice.
  painter->Triangle(v[1], v[3], v[2]);
}

// Builds the corners from the program's outputs, cuts them, and decides by the remaining area
// whether a triangle is dropped or shows its back. What is left is drawn as a surface, as edges or
// as corners.
void Engine::Draw(const Primitive& primitive) {
  PrimitivePainter* painting = Painting();
  if (!painting) return;
  const uint32_t stages = registers_[kPktStageControl], formats = registers_[kPktCoordinateFormats];
  const uint32_t raster = registers_[kPktRaster];
  const VertexProgram& program = primitive.program;
  std::vector<Vertex> shape;
  uint32_t diffuse = kDiffuse, specular = kSpecular;
  // May run a second time: `diffuse` and `specular` are looked up at the call, so changing them
  // and calling again gives the colours of the back.
  const auto place = [&] {
    shape.clear();
    for (uint32_t i = 0; i < primitive.corners; ++i) {
      const auto& outputs = primitive.vertices[i].outputs;
      // With flat shading, one corner gives both colours to all of them, while positions and
      // coordinates stay their own.
      const auto& colours = primitive.vertices[raster & kIsFlat ? primitive.flatCorner : i].outputs;
      auto take = [&](uint32_t output, const std::array<Vector, kVertexOutputs>& from, const Coordinates& without) {
        // Outputs that the program doesn't write would hold something left over, so a fixed value
        // takes their place.
        if (!program.Writes(output)) return without;
        return Coordinates{from[output][0], from[output][1], from[output][2], from[output][3]};
      };
      const Coordinates screen = take(kScreen, outputs, {}), extras = take(kExtras, outputs, {0, 0, 0, 1});
      Vertex v = {screen[0],
                  screen[1],
                  screen[2],
                  screen[3],
                  program.Writes(kExtras) & 4 ? extras[2] : 0,
                  take(kClip, outputs, {0, 0, 0, 1}),
                  {}};
      v.values[kDiffusePart] = stages & kDiffuseIsOn ? take(diffuse, colours, {1, 1, 1, 1}) : Coordinates{1, 1, 1, 1};
      v.values[kSpecularPart] = stages & kSpecularIsOn ? take(specular, colours, {}) : Coordinates{};
      // Clamped at the corners, before anything is mixed: a corner of 3 next to one of 0 gives 0.5
      // in the middle, not 1.
      for (const uint32_t part : {kDiffusePart, kSpecularPart})
        for (double& value : v.values[part]) value = std::clamp(value, 0.0, 1.0);
      v.values[kFogPart] = {stages & kFogIsOn && program.Writes(kExtras) & 8 ? extras[3] : 1};
      for (uint32_t k = 0; k < units_.size(); ++k) {
        // Four bits for each unit. Numbers outside 3 to 8 mean the unit's own output, 3 + k.
        const uint32_t output = formats >> 4 * k & 15;
        v.values[kUnitParts + k] = take(
            output >= kFirstCoordinates && output < kSquare ? output : kFirstCoordinates + k, outputs, {0, 0, 0, 1});
      }
      if (v.w == 0) v.w = 1;
      shape.push_back(v);
    }
    for (uint32_t k = 0; k < units_.size(); ++k) WrapCoordinates(shape, k, Wrapped(units_[k]));
  };
  place();

  auto cut = [&](std::vector<Vertex> part) {
    // Vertices that came with a place on the screen have no other.
    if (program.Writes(kClip) == 15) {
      constexpr double kNearest = 1e-6;
      // Has to come first: the cuts that follow divide by the fourth coordinate of new corners,
      // which is now at least kNearest.
      part = Cut(part, {0, 0, 0, 1}, primitive.engine, kNearest);
      const double nearest = (raster & kDepths) == kDepthsOfOpenGl ? 1 : 0;
      // With a fourth coordinate of 2, depths from 0 to 2 remain, or from -2 to 2 in the manner of
      // OpenGL.
      for (const Coordinates& plane : {Coordinates{0, 0, 1, nearest}, {0, 0, -1, 1}})
        part = Cut(part, plane, primitive.engine);
      // One bit for each plane, taken up to the first one that is off.
      for (uint32_t k = 0, planes = registers_[kPktClipControl] >> 16; planes & 1; ++k, planes >>= 1) {
        const Vector& plane = primitive.engine.constants[kClipPlanes + k];
        part = Cut(part, {plane[0], plane[1], plane[2], plane[3]}, primitive.engine);
      }
    }
    // A corner in the eye has no place on the screen, but it is gone by now.
    for (const Vertex& v : part)
      if (!std::isfinite(v.x) || !std::isfinite(v.y) || !std::isfinite(v.z) || !std::isfinite(v.w))
        return std::vector<Vertex>();
    return part;
  };
  std::vector<Vertex> rest = cut(shape);
  // A triangle that is cut keeps three corners or more, and a line two, unless nothing is left.
  if (rest.size() < primitive.corners) return;

  PrimitivePainter& painter = *painting;
  const uint32_t mode = registers_[kPktControl] & kControlOperation;
  uint32_t filled = kWhole;
  if (primitive.corners == 3) {
    double size = 0;
    // Adds up the triangles of the fan. The cut shape is measured, because corners behind the eye
    // have no true place on the screen.
    for (size_t i = 1; i + 1 < rest.size(); ++i)
      size += (rest[i + 1].y - rest[0].y) * (rest[i].x - rest[0].x) -
              (rest[i].y - rest[0].y) * (rest[i + 1].x - rest[0].x);
    if (primitive.isReversed) size = -size;
    // An area of 0 is on neither side, so it isn't culled here; Triangle drops it.
    const auto isOn = [size](uint32_t side) {
      return (side == kPositive && size > 0) || (side == kNegative && size < 0);
    };
    if (isOn(raster & 3)) return;
    if (isOn(raster >> 7 & 3)) {
      diffuse = kBackDiffuse;
      specular = kBackSpecular;
      // The positions come out as before, so the cut gives the same outline with other colours.
      place();
      rest = cut(shape);
    }
    filled = raster >> 10 & 3;
    // The operation overrules the raster word: lines, squares and points can't fill a surface.
    if (mode == kLines) filled = kEdges;
    if (mode == kSquares || mode == kPoints) filled = kCorners;
  }
  if (filled == kEdges || filled == kEdges3) {
    // Not those that clipping has made.
    for (uint32_t i = 0; i < 3; ++i)
      if (const std::vector<Vertex> edge = cut({shape[i], shape[(i + 1) % 3]}); edge.size() == 2)
        painter.Line(edge[0], edge[1]);
  } else if (filled == kCorners || primitive.corners == 1) {
    for (uint32_t i = 0; i < primitive.corners; ++i) {
      // A corner counts if it lies within the planes itself, even where the rest of the triangle
      // is cut off. It is drawn with its uncut values.
      if (cut({shape[i]}).empty()) continue;
      if (mode == kSquares) painter.Square(shape[i], primitive.vertices[i].outputs[kSquare]);
      else painter.Point(shape[i]);
    }
  } else if (primitive.corners == 2) {
    painter.Line(rest[0], rest[1]);
  } else {
    // Cutting a triangle by planes leaves no dents, so a fan from the first corner covers it: five
    // corners make three triangles.
    for (size_t i = 1; i + 1 < rest.size(); ++i) painter.Triangle(rest[0], rest[i], rest[i + 1]);
  }
}

}  // namespace host::chip
