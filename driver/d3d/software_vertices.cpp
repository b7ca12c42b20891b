/*
 * Turns a run of vertices into corner packets for the rasteriser. SoftwareDraw builds an
 * SwVertexPath for the run and picks the method for the primitive; that method walks the vertex
 * numbers, Read makes a Corner of decoded inputs placed on the target, and Point, Square, Line or
 * Triangle write corners to the command buffer. Culling, fill modes, flat colours and point sizes
 * are settled here, before the packets are written. The path refers to the render state and the
 * fetch block instead of copying them, so both must outlive the draw.
 */
#include "driver/d3d/software_vertices.h"

#include <algorithm>
#include <bit>

#include "driver/d3d/contexts.h"
#include "driver/d3dbackend/vertex_declaration.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/register_shadow.h"

namespace {

// What vertices deliver, by the numbers of fixed processing.
enum Input : uint32_t { kPosition, kPointSize = 4, kDiffuse, kSpecular, kCoordinates, kFog = 11, kInputs };
// What a corner has for the rasteriser, by registers.
enum Attribute : uint32_t {
  kDiffuseAttribute = 1,
  kSpecularAttribute,
  kCoordinateAttribute,
  kFogAttribute = 7,
  kOpposite
};
// A corner takes at most registers 0 to 7, each as one header and four floats. Frames are sized
// for this, so a triangle asks for 3 * 8 * 5 = 120 words.
constexpr uint32_t kMostAttributes = 8, kAttributeWords = 5;

struct Corner {
  Vec4 inputs[kInputs];
};

float* Components(Vec4* v) { return &v->x; }

Vec4 SwDecodeElement(const uint32_t* vertex, uint32_t dwords, uint32_t element) {
  // The set bits of the mask count the element's dwords. An element with an empty mask, or one
  // that would end behind the vertex, keeps its defaults, where ones = 8 gives 0, 0, 0, 1.
  const uint32_t offset = element >> 4 & 0xFF, mask = element >> 22 & 15, ones = element >> 26 & 15;
  Vec4 value;
  float* to = Components(&value);
  for (uint32_t i = 0; i < 4; ++i) to[i] = ones >> i & 1;
  if (!mask || offset + __builtin_popcount(mask) > dwords) return value;
  const uint32_t* from = vertex + offset;
  switch (element >> 12 & 15) {
    case kFetchFloats:
      // The vertex holds only the components in the mask, packed: with mask 5 the first float goes
      // to x and the second to z.
      for (uint32_t i = 0; i < 4; ++i)
        if (mask >> i & 1) to[i] = std::bit_cast<float>(*from++);
      break;
    case kFetchBytes:
    case kFetchMatrixNumbers:
      for (uint32_t i = 0; i < 4; ++i) to[i] = *from >> 8 * i & 0xFF;
      break;
    case kFetchByteFractions:
      for (uint32_t i = 0; i < 4; ++i) to[i] = (*from >> 8 * i & 0xFF) * (1 / 255.0f);
      break;
    case kFetchColour:
      // Colours are stored as ARGB from the top byte: 0xFF804020 gives x 0x80, y 0x40, z 0x20 and
      // w 0xFF, each divided by 255.
      for (uint32_t i = 0; i < 4; ++i) to[i] = (*from >> (i == 3 ? 24 : 16 - 8 * i) & 0xFF) * (1 / 255.0f);
      break;
    case kFetchSignedWords:
      // The low half of a dword comes first, and the cast brings the sign: 0xFFFF0001 gives 1 and
      // -1. Bit 1 of the mask tells that a second dword follows.
      for (uint32_t i = 0; i < (mask & 2 ? 4u : 2u); ++i) to[i] = static_cast<int16_t>(from[i / 2] >> 16 * (i % 2));
      break;
  }
  return value;
}

class SwVertexPath {
 public:
  SwVertexPath(const CVertexPipeline& pipeline, CIndirectCmdBuffer* buffer, const IndexReader* indices, uint32_t first)
      : state_(*pipeline.context->state),
        fetch_(pipeline.context->shadow->vertices),
        buffer_(buffer),
        indices_(indices),
        first_(first),
        reader_(pipeline),
        units_(std::min(state_.units.count, kMostStages)) {}

  BOOL CanRead() const { return reader_.CanRead(); }
  void Points(uint32_t count, BOOL haveSizes);
  void Lines(uint32_t count, uint32_t step, BOOL isClosed = FALSE);
  void Triangles(uint32_t count, const IndexReader* flags);
  void Strip(uint32_t count);
  void Fan(uint32_t count, const uint32_t* flags);
  void Quads(uint32_t count, BOOL isStrip);

 private:
  BOOL Read(uint32_t number, Corner* corner) const;
  void AdjustCoordinates(Corner* corner) const;
  float SwPointSize(const Corner& corner, BOOL isOwn) const;
  // Bit i of edges stands for the line from corner i to the next one, with bit 2 for the line back
  // to the first. It matters only when edges are drawn.
  void Triangle(uint32_t a, uint32_t b, uint32_t c, BOOL isReversed = FALSE, uint32_t edges = 7);
  void Line(const Corner& a, const Corner& b, const Corner& colours);
  void Point(const Corner& corner);
  void Square(const Corner& corner, float size);

  void Put(PacketFrame* frame, uint32_t place, uint32_t attribute, const Vec4& value, BOOL isLast = FALSE) const {
    frame->Packet(PacketHeader(static_cast<uint8_t>(kPktVertex0 + place), kPktVertexZ,
                               isLast ? kPktVertexYLast : kPktVertexY, static_cast<uint8_t>(kPktVertexX + attribute)),
                  FloatWord(value.w), FloatWord(value.z), FloatWord(value.y), FloatWord(value.x));
  }
  void PutRest(PacketFrame* frame, uint32_t place, const Corner& corner, const Corner& colours) const;
  void SwEmitVertex(PacketFrame* frame, uint32_t place, const Corner& corner, const Corner& colours,
                    BOOL isLast) const {
    PutRest(frame, place, corner, colours);
    Put(frame, place, 0, corner.inputs[kPosition], isLast);
  }
  const Corner& ColoursOf(const Corner& own, const Corner& first) const {
    return state_.vertex.modes.shade == kShadeFlat ? first : own;
  }

  const CD3dRenderState& state_;
  const VertexFetchBlock& fetch_;
  CIndirectCmdBuffer* buffer_;
  const IndexReader* indices_;
  const uint32_t first_;  // without indices
  const VertexReader reader_;
  const uint32_t units_;
};

// ---- Vertices -------------------------------------------------------------------------------------------------------

BOOL SwVertexPath::Read(uint32_t number, Corner* corner) const {
  uint32_t words[VertexReader::kMostDwords];
  const uint32_t vertex = indices_ ? (*indices_)[number] : first_ + number;
  // A vertex that can't be read makes Triangle and Lines drop the whole primitive, and Points that
  // one point.
  if (!reader_.Has(vertex) || !reader_.Read(vertex, words)) return FALSE;
  *corner = {};
  for (uint32_t i = 0; i < fetch_.elementCount; ++i) {
    const uint32_t input = fetch_.elements[i] >> 16 & 15;
    // The field has 4 bits and reaches 15, so numbers from 12 on are passed over to stay inside
    // the array. When two elements name one input, the later wins.
    if (input < kInputs) corner->inputs[input] = SwDecodeElement(words, reader_.Dwords(), fetch_.elements[i]);
  }
  const VertexFog& fog = state_.vertexFog;
  Vec4& position = corner->inputs[kPosition];
  if (fog.table != kTableByPixel) {
    // w is the reciprocal of the distance. With near 10, far 110 and w 0.02 the distance is 50 and
    // the factor 0.4. When near and far are equal the factor becomes a step, 0 up to near and 1
    // beyond.
    const float range = fog.far - fog.near, distance = position.w != 0 ? 1 / position.w : 0;
    corner->inputs[kFog].w = range != 0 ? (distance - fog.near) / range : distance > fog.near;
  }
  // OpenGL programs count from their window's corner.
  const DepthStencilFacts& target = state_.depthFacts;
  position.x = target.OnTargetX(position.x + target.windowX);
  position.y = target.OnTargetY(position.y + target.windowY);
  AdjustCoordinates(corner);
  return TRUE;
}

// What pixel programs want of coordinates. Elsewhere the vertex program sees to it.
void SwVertexPath::AdjustCoordinates(Corner* corner) const {
  const StageSummaryFlags flags = state_.units.flags;
  Vec4* sets = corner->inputs + kCoordinates;
  for (uint32_t i = 0; i < units_; ++i) {
    const StageInputs& stage = state_.units.stages[i];
    Vec4& set = sets[i];
    // The last coordinate divides the others.
    if (stage.word.isProjected && stage.word.transformCount == 3) set = {set.x, set.y, 0, set.z};
    if (stage.word.isProjected && stage.word.transformCount == 2) set = {set.x, 0, 0, set.y};
    if (stage.word.isCube) set = {set.x * stage.levelScale, set.y * stage.levelScale, set.z * stage.levelScale, set.w};
    // Comes after the steps above, so the eye vector replaces whatever they left in w. Set 0 has
    // no part in it.
    if (flags.eyeVector && i) set.w = state_.units.eyeVector[i - 1];
  }
  // The rows of the matrix are sets 1 to 3, so all stages have to be in use.
  if (units_ < kMostStages || !(flags.eyeVectorInRows | flags.cubeByRows)) return;
  Vec4 &x = sets[1], &y = sets[2], &z = sets[3];
  if (flags.eyeVectorInRows) {
    Vec3 eye;
    Vec3Normalize(&eye, {x.w, y.w, z.w});
    x.w = eye.x;
    y.w = eye.y;
    z.w = eye.z;
  }
  if (flags.cubeByRows) {
    // One divisor for the three rows keeps their proportions, and the 1 in the list means that it
    // can't be zero and never enlarges. Diagonal values of 4, 2 and 1 divide all rows by 4, while
    // w stays unscaled.
    const float longest =
        std::max({__builtin_fabsf(x.x), __builtin_fabsf(y.y), __builtin_fabsf(z.z), 1.0f});
    for (Vec4* row : {&x, &y, &z}) *row = {row->x / longest, row->y / longest, row->z / longest, row->w};
  }
}

float SwVertexPath::SwPointSize(const Corner& corner, BOOL isOwn) const {
  constexpr float kLargest = 2048;
  const VertexState& in = state_.vertex;
  float size = isOwn ? corner.inputs[kPointSize].w : in.pointSize;
  // The lower limit is applied last and wins over the upper ones. The scale follows, so the limits
  // count before scaling: size 10 with limits 1 and 8 and scale 2 gives 16.
  return std::max(std::min({size, in.pointMax, kLargest}), in.pointMin) * state_.depthFacts.scaleX;
}

// ---- Corners --------------------------------------------------------------------------------------------------------

void SwVertexPath::PutRest(PacketFrame* frame, uint32_t place, const Corner& corner, const Corner& colours) const {
  const StageSummaryFlags flags = state_.units.flags;
  if (flags.diffuse) Put(frame, place, kDiffuseAttribute, colours.inputs[kDiffuse]);
  if (flags.specular) Put(frame, place, kSpecularAttribute, colours.inputs[kSpecular]);
  for (uint32_t i = 0; i < units_; ++i) Put(frame, place, kCoordinateAttribute + i, corner.inputs[kCoordinates + i]);
  if (state_.vertexFog.isOn | state_.vertexFog.table) {
    const float factor = corner.inputs[kFog].w;
    Put(frame, place, kFogAttribute, {factor, 0, 0, 0});
  }
}

void SwVertexPath::Point(const Corner& corner) {
  PacketFrame frame(buffer_, kMostAttributes * kAttributeWords);
  SwEmitVertex(&frame, 0, corner, corner, TRUE);
}

// The rasteriser takes coordinates from three corners, and the place from the fourth.
void SwVertexPath::Square(const Corner& corner, float size) {
  const Vec4& middle = corner.inputs[kPosition];
  PacketFrame frame(buffer_, (3 * kMostAttributes + 2) * kAttributeWords);
  for (uint32_t i = 0; i < 3; ++i) {
    // A copy, since sprites get coordinates of their own: (0, 0), (1, 0) and (0, 1) for the three
    // corners.
    Corner own = corner;
    if (state_.vertex.flags.pointSprites)
      for (uint32_t k = 0; k < units_; ++k) own.inputs[kCoordinates + k] = {i == 1 ? 1.0f : 0, i == 2 ? 1.0f : 0, 0, 1};
    PutRest(&frame, i, own, own);
  }
  const float half = size / 2;
  Put(&frame, 3, kOpposite, {middle.x + half, middle.y + half, 0, 0});
  Put(&frame, 3, 0, {middle.x - half, middle.y - half, middle.z, middle.w}, TRUE);
}

void SwVertexPath::Line(const Corner& a, const Corner& b, const Corner& colours) {
  PacketFrame frame(buffer_, 2 * kMostAttributes * kAttributeWords);
  SwEmitVertex(&frame, 0, a, ColoursOf(a, colours), FALSE);
  SwEmitVertex(&frame, 1, b, ColoursOf(b, colours), TRUE);
}

void SwVertexPath::Triangle(uint32_t a, uint32_t b, uint32_t c, BOOL isReversed, uint32_t edges) {
  Corner corners[3];
  if (!Read(a, &corners[0]) || !Read(b, &corners[1]) || !Read(c, &corners[2])) return;
  const VertexModes modes = state_.vertex.modes;
  if (modes.cull != kCullNone) {
    const auto side = [&](uint32_t i) {
      const Vec4 &from = corners[0].inputs[kPosition], &to = corners[i].inputs[kPosition];
      return Vec3{to.x - from.x, to.y - from.y, 0};
    };
    const Vec3 first = side(1), second = side(2);
    // Twice the signed area: with corners (0, 0), (10, 0) and (0, 10) it is 100, which counts as
    // clockwise. Triangles without area aren't culled, and the test precedes the fill modes, so a
    // culled triangle draws no edges or points either.
    const float area = second.y * first.x - first.y * second.x;
    const BOOL isClockwise = isReversed ? area < 0 : area > 0;
    if (area != 0 && isClockwise == (modes.cull == kCullClockwise)) return;
  }
  if (modes.fill == kFillEdges) {
    for (uint32_t i = 0; i < 3; ++i)
      if (edges >> i & 1) Line(corners[i], corners[(i + 1) % 3], corners[0]);
    return;
  }
  if (modes.fill == kFillPoints) {
    const BOOL haveSizes = state_.setup.operation == kDrawSquares;
    for (const Corner& corner : corners) haveSizes ? Square(corner, SwPointSize(corner, FALSE)) : Point(corner);
    return;
  }
  PacketFrame frame(buffer_, 3 * kMostAttributes * kAttributeWords);
  for (uint32_t i = 0; i < 3; ++i) SwEmitVertex(&frame, i, corners[i], ColoursOf(corners[i], corners[0]), i == 2);
}

// ---- Primitives -----------------------------------------------------------------------------------------------------

void SwVertexPath::Points(uint32_t count, BOOL haveSizes) {
  BOOL isOwn = FALSE;
  for (uint32_t i = 0; i < fetch_.elementCount; ++i) isOwn |= (fetch_.elements[i] >> 16 & 15) == kPointSize;
  for (uint32_t i = 0; i < count; ++i) {
    Corner corner;
    if (!Read(i, &corner)) continue;
    haveSizes ? Square(corner, SwPointSize(corner, isOwn)) : Point(corner);
  }
}

void SwVertexPath::Lines(uint32_t count, uint32_t step, BOOL isClosed) {
  Corner a, b;
  for (uint32_t i = 0; i + 1 < count; i += step)
    if (Read(i, &a) && Read(i + 1, &b)) Line(a, b, a);
  if (isClosed && count > 1 && Read(count - 1, &a) && Read(0, &b)) Line(a, b, a);
}

void SwVertexPath::Triangles(uint32_t count, const IndexReader* flags) {
  for (uint32_t i = 0; i + 2 < count; i += 3)
    Triangle(i, i + 1, i + 2, FALSE, flags ? flags->FlagsBehind(i + 2) >> 8 & 7 : 7);
}

void SwVertexPath::Strip(uint32_t count) {
  // Every second triangle winds the other way. The flag turns the culling test instead of swapping
  // corners, so corner i stays first and gives the flat colour.
  for (uint32_t i = 0; i + 2 < count; ++i) Triangle(i, i + 1, i + 2, i & 1);
}

// The first corner gives a flat triangle its colour: not the middle.
void SwVertexPath::Fan(uint32_t count, const uint32_t* flags) {
  for (uint32_t i = 1; i + 1 < count; ++i) {
    // Of the middle's edges only the first and the last one are outside.
    const auto flag = [&](uint32_t edge) { return edge < 32 ? *flags >> edge & 1 : 0; };
    // With four corners and all flags set, the first triangle gets 5 (its outer edge and the one
    // from the middle) and the last gets 3.
    const uint32_t edges = !flags ? 7 : flag(i) | (i + 2 == count ? flag(i + 1) : 0) << 1 | (i == 1 ? flag(0) : 0) << 2;
    Triangle(i, i + 1, 0, FALSE, edges);
  }
}

// The line that cuts one in two isn't an edge.
void SwVertexPath::Quads(uint32_t count, BOOL isStrip) {
  for (uint32_t i = 0; i + 3 < count; i += isStrip ? 2 : 4) {
    // A list quad runs 0, 1, 2, 3; in a strip the last two are crossed, giving 0, 1, 3, 2. Both
    // halves begin at i and so share its flat colour.
    const uint32_t third = i + 2 + (isStrip != 0), last = i + 3 - (isStrip != 0);
    Triangle(i, i + 1, third, FALSE, 3);
    Triangle(i, third, last, FALSE, 6);
  }
}

}  // namespace

void SoftwareDraw(const CVertexPipeline& pipeline, CIndirectCmdBuffer* buffer, const IndexReader* indices,
                  const VertexRun& run) {
  const uint32_t count = run.count;
  SwVertexPath path(pipeline, buffer, indices, run.first);
  if (!path.CanRead()) return;
  switch (pipeline.primitive) {
    case kPixelPoints:
    case kPointList: return path.Points(count, pipeline.primitive == kPointList);
    case kLineList:
    case kIndexedLines: return path.Lines(count, 2);
    case kLineStrip:
    case kLineLoop: return path.Lines(count, 1, pipeline.primitive == kLineLoop);
    case kTriangleList: return path.Triangles(count, nullptr);
    // The edge bits are fetched through the index reader, so without indices all edges are drawn.
    case kEdgeTriangles: return path.Triangles(count, indices);
    case kTriangleStrip: return path.Strip(count);
    case kTriangleFan: return path.Fan(count, nullptr);
    case kEdgeFan: return path.Fan(count, &run.edgeFlags);
    case kQuadList:
    case kQuadStrip: return path.Quads(count, pipeline.primitive == kQuadStrip);
  }
}
