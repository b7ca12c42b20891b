// Coordinates and colours that the board makes are those that a program could have sent with its vertices.
#include <algorithm>
#include <bit>
#include <cmath>
#include <random>

#include "tests/client/desktop.h"
#include "tests/random.h"

namespace {

using host::GlCommands;
using Vector = std::array<float, 4>;

constexpr uint32_t kWide = 48, kHigh = 40, kTexels = 16, kStages = 3, kFirstTexture = 7;
constexpr LONG kLeft = 20, kTop = 10, kRight = kLeft + kWide, kBottom = kTop + kHigh;  // of the window

// Sent to the board as raw bytes, so the order and sizes of the fields must match the parts named
// in Picture(): 3 + 3 floats, two words and 3 * 2 floats make 56 bytes. The first 32 bytes are
// also copied into another struct by the first test.
struct Corner {
  float place[3], normal[3];
  uint32_t colour, highlight;  // their bytes are red, green, blue and alpha
  float coordinates[kStages][2];
};

class ClientMadeVertices : public client::ProgramDesktop {
 protected:
  ClientMadeVertices() : ProgramDesktop(kRight + 20, kBottom + 20, {kLeft, kTop, kRight, kBottom}) {}

  // Both ends can occur: the remainder runs from 0 to 4095 and is divided by 4095.
  float Part(float least, float most) { return least + (most - least) * float(random() % 4096) / 4095; }
  // Each stage has a texture of its own: a wave in one colour, which goes on behind each end. The later ones add it to
  // what they get.
  GlCommands StartTextured(uint32_t firstOperation) {
    // The textures are made at once, but the commands are only returned, so the caller still has
    // to send them.
    GlCommands start = Start();
    for (uint32_t stage = 0; stage < kStages; ++stage) {
      std::vector<uint32_t> texels(kTexels * kTexels);
      for (uint32_t i = 0; i < texels.size(); ++i) {
        const float u = (i % kTexels + 0.5f) * 6.2832f / kTexels, v = (i / kTexels + 0.5f) * 6.2832f / kTexels;
        // The sum of the waves stays between 7.5 and 247.5 and so fits its byte. Stage 0 fills
        // bits 0 to 7, stage 1 bits 8 to 15 and stage 2 bits 16 to 23. Adding the stages therefore
        // never carries from one into another, and a difference in one colour tells which unit
        // went wrong.
        texels[i] = 0xFF000000 | uint32_t(127.5f + 60 * std::sin(u) + 60 * std::sin(v + 1)) << 8 * stage;
      }
      EXPECT_EQ(program->MakeTexture(kFirstTexture + stage, kTexels, texels), 0u);
      start.Sampler(stage, kSamplerTexture, kFirstTexture + stage)
          .Stage(stage, D3DTSS_COLOROP, stage ? D3DTOP_ADD : firstOperation)
          .Stage(stage, D3DTSS_COLORARG1, D3DTA_TEXTURE)
          .Stage(stage, D3DTSS_COLORARG2, D3DTA_CURRENT)
          .Stage(stage, D3DTSS_TEXCOORDINDEX, stage)
          .Stage(stage, D3DTSS_MAGFILTER, D3DTEXF_LINEAR)
          .Stage(stage, D3DTSS_MINFILTER, D3DTEXF_LINEAR);
    }
    return start;
  }
  std::vector<uint32_t> Picture(const GlCommands& commands, const std::vector<Corner>& corners) {
    // Each set of coordinates has a field of three bits, so the second and third set are the same
    // code moved up by 3 and 6.
    constexpr uint32_t kParts = host::kGlPlace3 | host::kGlNormal | host::kGlColour | host::kGlHighlight |
                                host::kGlCoordinates | host::kGlCoordinates << 3 | host::kGlCoordinates << 6;
    return Picture(commands, host::GlInputOf(kParts), corners, corners.size());
  }
  // Clears the target, appends the caller's states, draws the triangles and reads the window back.
  // States last beyond the call, so a later picture starts with whatever an earlier one left set.
  // The first row of the result is the lowest one of the picture.
  template <typename Data>
  std::vector<uint32_t> Picture(const GlCommands& commands, const ClientVertexInput& input, const Data& data,
                                uint32_t count) {
    GlCommands all;
    all.Drawables(client::kBack, client::kDepth).Clear(D3DCLEAR_TARGET, 0, {0, 0, kWide, kHigh}).Append(commands);
    all.Packet(kPacketVertices, 1, ClientVertices{host::kGlTriangles, input, count, 0, 0, 0}, data);
    EXPECT_EQ(program->Send(all), 0u);
    std::vector<uint32_t> pixels(kWide * kHigh);
    ClientReadPixels request;
    request.resource = client::kBack;
    request.left = kLeft;
    request.top = kTop;
    request.right = kRight;
    request.bottom = kBottom;
    request.pitch = kWide * 4;
    request.rowStep = 1;
    // The answer goes into memory of the program's process, which is why it is copied out before
    // it is freed. The pitch of 48 * 4 bytes leaves no gaps between rows, so one copy of 7680
    // bytes takes it all.
    void* const memory = program->process.Allocate(pixels.size() * 4);
    request.address = reinterpret_cast<uint32_t>(memory);
    EXPECT_EQ(program->Ask(request), 0u);
    std::memcpy(pixels.data(), memory, pixels.size() * 4);
    program->process.Free(memory);
    return pixels;
  }

  // Two triangles that fill most of the window, as seen from SomePlace(). One of them shows its back.
  std::vector<Corner> SomeCorners() {
    std::vector<Corner> corners;
    for (const auto& [x, y] : {std::pair{-2.5f, -2.0f}, {2.5f, -1.5f}, {-2.0f, 2.5f}, {2.5f, -2.0f}, {2.0f, 2.5f},
                               {-2.0f, 2.0f}}) {
      // Initialisers in braces are evaluated from left to right, so a seed gives the same corners
      // with any compiler.
      Corner corner = {{x, y, Part(-1, 1)}, {Part(-0.6f, 0.6f), Part(-0.6f, 0.6f), 0}, uint32_t(random()), 0, {}};
      // Completes a normal of length 1. With x and y at most 0.6 the root is taken of at least 1 -
      // 0.36 - 0.36 = 0.28, so it exists and z stays positive.
      corner.normal[2] = std::sqrt(1 - corner.normal[0] * corner.normal[0] - corner.normal[1] * corner.normal[1]);
      for (auto& set : corner.coordinates)
        for (float& coordinate : set) coordinate = Part(-0.3f, 1.3f);
      corners.push_back(corner);
    }
    // Swapping two corners reverses the winding of their triangle. The two swaps are drawn
    // separately, so a round can show the back of none, one or both.
    if (random() % 2) std::swap(corners[0], corners[1]);
    if (random() % 2) std::swap(corners[3], corners[4]);
    return corners;
  }
  // A turn about the y axis and a shift to about 3 in front of the viewer, who looks along
  // negative z. Vectors are rows here, so the shift stands in the last row.
  D3DMATRIX SomePlace() {
    const float angle = Part(-0.5f, 0.5f), c = std::cos(angle), s = std::sin(angle);
    return {{{c, 0, s, 0}, {0, 1, 0, 0}, {-s, 0, c, 0}, {Part(-0.5f, 0.5f), 0.2f, -3, 1}}};
  }
  static GlCommands Start() {
    // The projection has its near plane at 1 and its far plane at 9: 10 / 8 = 1.25 and 18 / 8 =
    // 2.25. Without a depth test the later triangle covers the earlier where they overlap, in both
    // pictures alike.
    return GlCommands()
        .Viewport(0, 0, kWide, kHigh)
        .Matrix(host::kGlProjection, {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -1.25f, -1}, {0, 0, -2.25f, 0}}})
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_ZENABLE, 0)
        .Render(D3DRS_LIGHTING, 0);
  }
  // How many pixels differ in one of the colours.
  static uint32_t Wrong(const std::vector<uint32_t>& found, const std::vector<uint32_t>& expected, uint32_t shift) {
    uint32_t wrong = 0;
    // Differences of up to 3 steps of 255 pass as rounding.
    for (uint32_t i = 0; i < found.size(); ++i)
      wrong += std::abs(int(found[i] >> shift & 255) - int(expected[i] >> shift & 255)) > 3;
    return wrong;
  }
  // Counts pixels that are not black. The tests use it to make sure that they don't merely compare
  // two empty pictures.
  static uint32_t Seen(const std::vector<uint32_t>& pixels) {
    return std::ranges::count_if(pixels, [](uint32_t pixel) { return (pixel & 0xFFFFFF) != 0; });
  }

  // The fixture is built anew for each test, so each test starts its sequence from the same seed.
  std::mt19937 random{1 + Given("SEED")};
};

// Row vector times matrix. A fourth part of 0 leaves out the shift in the last row, which is how
// normals are turned.
Vector Product(const Vector& v, const D3DMATRIX& m) {
  Vector result = {};
  for (int i = 0; i < 4; ++i)
    for (int k = 0; k < 4; ++k) result[i] += v[k] * m.m[k][i];
  return result;
}
float Dot(const Vector& a, const Vector& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

// What a coordinate is made from.
Vector SourceOf(uint32_t source, const Corner& corner, uint32_t stage, const D3DMATRIX& toEye) {
  const Vector place = {corner.place[0], corner.place[1], corner.place[2], 1}, eye = Product(place, toEye);
  const Vector normal = Product({corner.normal[0], corner.normal[1], corner.normal[2], 0}, toEye);
  const float length = std::sqrt(Dot(eye, eye)), turn = 2 * Dot(normal, eye) / length;
  Vector mirrored = {0, 0, 0, 1};
  // Mirrors the unit vector from the viewer to the corner at the normal. For an eye place of (0,
  // 0, -3) and a normal of (0, 0, 1), turn is -2 and the result is -1 + 2 = 1 in z, straight back
  // at the viewer.
  for (int i = 0; i < 3; ++i) mirrored[i] = eye[i] / length - turn * normal[i];
  switch (source) {
    case kObjectPlane: return place;
    case kEyePlane: return eye;
    case kNormalMap: return {normal[0], normal[1], normal[2], 1};
    case kReflectionMap: return mirrored;
    case kSphereMap: {
      // The vector (0, 0, 1) gives m = 4 and so the middle of the map, 0.5 and 0.5. Straight
      // ahead, at (0, 0, -1), m would be 0.
      const float m = 2 * std::hypot(mirrored[0], mirrored[1], mirrored[2] + 1);
      return {mirrored[0] / m + 0.5f, mirrored[1] / m + 0.5f, 0, 1};
    }
    default: return {corner.coordinates[stage][0], corner.coordinates[stage][1], 0, 1};
  }
}

}  // namespace

// Each unit has a texture, a matrix and sources of its own, and each of its coordinates another one.
TEST_F(ClientMadeVertices, HaveTheCoordinatesThatProgramsCouldSend) {
  GlCommands start = StartTextured(D3DTOP_SELECTARG1);
  for (uint32_t stage = 0; stage < kStages; ++stage) start.Stage(stage, D3DTSS_ALPHAOP, D3DTOP_SELECTARG1);
  ASSERT_EQ(program->Send(start), 0u);
  for (uint32_t round = 0; round < Given("CALLS", 30) && !HasFailure(); ++round) {
    SCOPED_TRACE(testing::Message() << "round " << round);
    const D3DMATRIX toEye = SomePlace();
    const std::vector<Corner> corners = SomeCorners();
    // Copied before the stages add anything, so the two lists share just the model-view matrix.
    // From here on, made tells the board how to work out coordinates, while brought goes with
    // vertices that already have them.
    GlCommands made = GlCommands().Matrix(host::kGlModelView, toEye), brought = made;
    // Begins like Corner, up to the coordinates, so that the copy below can take those 32 bytes as
    // they are. Its sets have room for all four parts.
    struct Whole { float place[3], normal[3]; uint32_t colour, highlight; Vector coordinates[kStages]; };
    std::vector<Whole> complete(corners.size());
    for (uint32_t i = 0; i < corners.size(); ++i) std::memcpy(&complete[i], &corners[i], offsetof(Corner, coordinates));
    std::string matrices;
    for (uint32_t stage = 0; stage < kStages; ++stage) {
      // Copied, by a matrix, or by one whose last column divides the others.
      constexpr uint32_t kFlags[] = {0, 2, 4 | D3DTTFF_PROJECTED};
      // The number of coordinates that are made. With 2, the third and fourth in complete keep the
      // 0 that the vector gave them.
      const uint32_t flags = kFlags[random() % 3], count = flags & 4 ? 4 : 2;
      D3DMATRIX matrix = {};
      // The last column is kept small so that the divisor stays positive. Its entries are at most
      // 0.05, and places reach about 3.2, 2.7 and 5.1 from the viewer, so with the 1 in the corner
      // the divisor is at least about 1 - 0.55 = 0.45.
      for (auto& row : matrix.m)
        for (float& entry : row) entry = Part(-0.5f, 0.5f) * (&entry == &row[3] ? 0.1f : 1);
      matrix.m[3][3] = 1;
      constexpr uint32_t kSources[] = {0, kObjectPlane, kEyePlane, kSphereMap, kReflectionMap, kNormalMap};
      uint32_t generated = 0;
      made.Matrix(host::kGlTexture + stage, matrix).Stage(stage, D3DTSS_TEXTURETRANSFORMFLAGS, flags);
      matrices += std::to_string(flags) + " ";
      for (uint32_t k = 0; k < count; ++k) {
        const uint32_t from = kSources[random() % 6];
        matrices += std::to_string(from);
        // One bit for each coordinate that doesn't come from the vertex. Sources of 0, eye, 0 and
        // normal give binary 1010.
        generated |= uint32_t{from != 0} << k;
        // The stage goes in the low half of the word and the number of the state in the high half.
        made.Packet(kPacketSamplerStates, 1, stage | (kSamplerSource + k) << 16, from);
        for (uint32_t i = 0; i < corners.size(); ++i) {
          const Vector source = SourceOf(from, corners[i], stage, toEye);
          // Coordinate k is its own whole source times column k of the matrix. The sources are not
          // first mixed into one vector: if the second coordinate comes from the eye place, all of
          // x, y, z and w of that place go into it.
          complete[i].coordinates[stage][k] = flags ? Product(source, matrix)[k] : source[k];
        }
      }
      made.Sampler(stage, kSamplerGenerated, generated);
      // The matrix has been applied already, so the board gets the identity. Only the division by
      // the fourth coordinate is left to it, and that flag stays on just when a fourth one was
      // filled. Both lists set the same states in each round, so neither inherits them from the
      // other.
      brought.Sampler(stage, kSamplerGenerated, 0)
          .Matrix(host::kGlTexture + stage, {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}})
          .Stage(stage, D3DTSS_TEXTURETRANSFORMFLAGS, count == 4 ? flags : 0);
    }
    // Code 4 in each of the three fields of three bits from bit 16 on: four floats for each set.
    constexpr uint32_t kFour = 4 << 16 | 4 << 19 | 4 << 22,
                       kParts = host::kGlPlace3 | host::kGlNormal | host::kGlColour | host::kGlHighlight | kFour;
    const std::vector<uint32_t> expected = Picture(brought, host::GlInputOf(kParts), complete, complete.size()),
                                found = Picture(made, corners);
    EXPECT_GT(Seen(expected), kWide * kHigh / 4);
    for (uint32_t stage = 0; stage < kStages; ++stage)
      EXPECT_LT(Wrong(found, expected, 8 * stage), 4u) << "unit " << stage << ": " << matrices;
  }
}

namespace {

using Colour = std::array<float, 3>;
Colour ColourOf(const D3DCOLORVALUE& colour) { return {colour.r, colour.g, colour.b}; }
// Nothing is clamped here, since the sum of several lights may pass 1 on the way. BytesOf() does
// it at the end.
void Add(Colour& sum, const Colour& light, const Colour& own, float factor) {
  for (int i = 0; i < 3; ++i) sum[i] += light[i] * own[i] * factor;
}
// Red ends up in the lowest byte and alpha is 255. A colour of 1, 0.5 and 0 becomes 0xFF0080FF, as
// 0.5 * 255 + 0.5 is 128.
uint32_t BytesOf(const Colour& colour) {
  uint32_t bytes = 0xFF000000;
  for (int i = 0; i < 3; ++i) bytes |= uint32_t(std::clamp(colour[i], 0.0f, 1.0f) * 255 + 0.5f) << 8 * i;
  return bytes;
}
// The first three parts must not all be 0, since they are divided by their length.
Vector Unit(const Vector& v) {
  const float length = std::sqrt(Dot(v, v));
  return {v[0] / length, v[1] / length, v[2] / length, 0};
}
Vector VectorOf(const D3DVECTOR& v) { return {v.x, v.y, v.z, 0}; }

// What one side of a corner shows: its colour, and the highlights on top of it.
struct Shade { Colour colour, highlights; };
// Works in the viewer's space, with the viewer at the origin. Highlights are summed apart from the
// rest because they travel in a colour of their own, and each of the two is clamped by itself.
Shade ShadeOf(const std::vector<D3DLIGHT7>& lights, const D3DMATERIAL7& material, const Colour& ambient,
              const Vector& place, const Vector& normal, bool isLocal) {
  Shade shade = {ColourOf(material.emissive), {}};
  Add(shade.colour, ambient, ColourOf(material.ambient), 1);
  for (const D3DLIGHT7& light : lights) {
    // For a directional light this vector points from the corner to the light and is used as it
    // is. For a spot it is the way in which the light shines, hence the minus in the cosine below.
    Vector way = VectorOf(light.dvDirection);
    float factor = 1;
    if (light.dltType != D3DLIGHT_DIRECTIONAL) {
      way = VectorOf(light.dvPosition);
      for (int i = 0; i < 3; ++i) way[i] -= place[i];
      // The distance has to be taken before the vector is shortened to length 1. With attenuations
      // of 0.5, 0.1 and 0.05 a light at distance 2 counts 1 / (0.5 + 0.2 + 0.2), about 1.11.
      const float far = std::sqrt(Dot(way, way));
      factor = 1 / (light.dvAttenuation0 + light.dvAttenuation1 * far + light.dvAttenuation2 * far * far);
    }
    way = Unit(way);
    if (light.dltType == D3DLIGHT_SPOT) {
      const float cosine = -Dot(way, Unit(VectorOf(light.dvDirection)));
      // The angle is in degrees and measured from the axis to the edge of the cone. Outside it the
      // factor is 0, which takes away the ambient part of the light too.
      factor *= cosine < std::cos(light.dvPhi * 0.0174533f) ? 0 : std::pow(cosine, light.dvFalloff);
    }
    // Added before the test of the side, so a light behind the surface still gives its ambient
    // part, but no diffuse colour and no highlight.
    Add(shade.colour, ColourOf(light.dcvAmbient), ColourOf(material.ambient), factor);
    const float facing = Dot(way, normal);
    if (facing <= 0) continue;
    Add(shade.colour, ColourOf(light.dcvDiffuse), ColourOf(material.diffuse), factor * facing);
    // The direction from the viewer to the corner, or straight ahead for a viewer infinitely far
    // away. Subtracting it from the way to the light gives the vector halfway between light and
    // viewer.
    Vector half = isLocal ? Unit(place) : Vector{0, 0, -1, 0};
    for (int i = 0; i < 3; ++i) half[i] = way[i] - half[i];
    Add(shade.highlights, ColourOf(light.dcvSpecular), ColourOf(material.specular),
        factor * std::pow(std::max(Dot(Unit(half), normal), 0.0f), material.power));
  }
  return shade;
}

}  // namespace

// Up to three lights of all kinds shine on both sides, which have materials of their own.
TEST_F(ClientMadeVertices, HaveTheColoursThatProgramsCouldSend) {
  ASSERT_EQ(program->Send(Start().Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
                              .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE)
                              .Render(D3DRS_SPECULARENABLE, 1)
                              .State(kStateTwoSided, 1)
                              .State(kStateBackFaces, D3DCULL_CCW)),
            0u);
  for (uint32_t round = 0; round < Given("CALLS", 30) && !HasFailure(); ++round) {
    SCOPED_TRACE(testing::Message() << "round " << round);
    const auto colour = [&](float most) { return D3DCOLORVALUE{Part(0, most), Part(0, most), Part(0, most), 1}; };
    // Stretched bodies have normals of other lengths.
    const D3DMATRIX turned = SomePlace();
    const float stretch[] = {Part(0.8f, 1.3f), Part(0.8f, 1.3f), Part(0.8f, 1.3f)};
    D3DMATRIX toEye = turned;
    // Scales the first three rows, which stretches the body along its own axes before it is
    // turned. The last row, the shift, stays.
    for (int i = 0; i < 3; ++i)
      for (float& entry : toEye.m[i]) entry *= stretch[i];
    const bool areWhole = random() % 2;
    std::vector<Corner> corners = SomeCorners();
    const bool isLocal = random() % 2;
    const uint32_t ambient = random() & 0x3F3F3F;
    D3DMATERIAL7 materials[2];
    for (D3DMATERIAL7& material : materials)
      material = {colour(1), colour(1), colour(1), colour(0.2f), float(1 + random() % 12)};
    std::vector<D3DLIGHT7> lights(random() % 4);
    GlCommands lit;
    lit.Matrix(host::kGlModelView, toEye)
        .Render(D3DRS_LIGHTING, 1)
        .Render(D3DRS_LOCALVIEWER, isLocal)
        .State(kStateNormalise, areWhole)
        .Render(D3DRS_AMBIENT, ambient)
        .Material(kFaceFront, materials[0])
        .Material(kFaceBack, materials[1]);
    // Switches all three, since a light from an earlier round would otherwise stay on.
    for (uint32_t i = 0; i < 3; ++i) lit.LightOn(i, i < lights.size());
    for (D3DLIGHT7& light : lights) {
      // The constant attenuation is at least 0.5, so no light counts more than twice, however
      // close it is.
      light = {DWORD(D3DLIGHT_POINT + random() % 3), colour(1), colour(0.8f), colour(0.3f),
               {Part(-2, 2), Part(-2, 2), Part(-1, 1)}, {Part(-0.4f, 0.4f), Part(-0.4f, 0.4f), -1},
               0, float(random() % 3), Part(0.5f, 1), Part(0, 0.2f), Part(0, 0.1f), 0, Part(40, 60)};
      // Directional lights need a vector towards the light, so they point to the viewer's side,
      // where the normals of the front point as well.
      if (light.dltType == D3DLIGHT_DIRECTIONAL) light.dvDirection.z = 1;
      lit.Light(&light - lights.data(), light);
    }
    std::vector<Corner> complete = corners;
    // Goes by triangle, not by corner, because the side that is seen decides on the material and
    // on the sign of the normals.
    for (uint32_t first = 0; first < corners.size(); first += 3) {
      Vector places[3];
      float screen[3][2];
      for (uint32_t i = 0; i < 3; ++i) {
        const float* at = corners[first + i].place;
        places[i] = Product({at[0], at[1], at[2], 1}, toEye);
        // Dividing by -z is sound since the corners stay in front of the viewer: even stretched by
        // 1.3, z grows by at most about 3.25 * 0.48 + 1.3 * 0.88 = 2.7 from -3.
        for (int k = 0; k < 2; ++k) screen[i][k] = places[i][k] / -places[i][2];
      }
      // Corners that run counter-clockwise, with y upwards, show the back: (0, 0), (1, 0), (0, 1)
      // gives 1 > 0.
      const bool isBack = (screen[1][0] - screen[0][0]) * (screen[2][1] - screen[0][1]) >
                          (screen[2][0] - screen[0][0]) * (screen[1][1] - screen[0][1]);
      for (uint32_t i = 0; i < 3; ++i) {
        const float* at = corners[first + i].normal;
        // Normals are divided by the stretch where places are multiplied by it, which keeps them
        // upright on the stretched surface. At a stretch of 1.25 a part of 0.6 becomes 0.48.
        // Without kStateNormalise the changed length goes into the light.
        Vector normal = Product({at[0] / stretch[0], at[1] / stretch[1], at[2] / stretch[2], 0}, turned);
        if (areWhole) normal = Unit(normal);
        if (isBack)
          for (float& part : normal) part = -part;
        // The ambient colour has its red in bits 16 to 23, unlike the colours of the corners,
        // which have it lowest.
        const Colour around = {(ambient >> 16 & 255) / 255.0f, (ambient >> 8 & 255) / 255.0f, (ambient & 255) / 255.0f};
        const Shade shade = ShadeOf(lights, materials[isBack], around, places[i], normal, isLocal);
        complete[first + i].colour = BytesOf(shade.colour);
        complete[first + i].highlight = BytesOf(shade.highlights);
      }
    }
    // The lit picture must come first. The second list only turns lighting off and relies on the
    // model-view matrix that the first one left.
    const std::vector<uint32_t> found = Picture(lit, corners),
                                expected = Picture(GlCommands().Render(D3DRS_LIGHTING, 0), complete);
    EXPECT_GT(Seen(expected), kWide * kHigh / 4);
    for (const uint32_t shift : {0, 8, 16}) EXPECT_LT(Wrong(found, expected, shift), 4u) << "bit " << shift;
  }
}

// The same picture, whatever its vertices are made of. Parts that nobody reads may lie between the others.
TEST_F(ClientMadeVertices, ComeInAnyFormat) {
  enum Code : uint32_t { kNone, kFloats3, kBytes, kSignedWords, kWords, kFloats4, kUnread };  // of colours
  // Modulating brings the colour of the corners into the first unit, which the other test leaves
  // out by selecting the texture alone.
  ASSERT_EQ(program->Send(StartTextured(D3DTOP_MODULATE).Render(D3DRS_SPECULARENABLE, 1)), 0u);
  for (uint32_t round = 0; round < Given("CALLS", 40) && !HasFailure(); ++round) {
    const uint32_t place = random() % 4, normal = random() % 4, colour = random() % 7, tangent = random() % 2,
                   highlight = random() % 7, size = random() % 2, fog = random() % 2;
    // Packs the codes into one word: place from bit 0, normal from 2, colour from 4, tangent at 7,
    // highlight from 8, the sets from 16 in steps of 3, size at 28 and fog at 29. A code of 3 for
    // the third set adds 3 << 22.
    uint32_t sets[4], parts = place | normal << 2 | colour << 4 | tangent << 7 | highlight << 8;
    parts |= size << 28 | fog << 29;
    for (uint32_t i = 0; i < 4; ++i) parts |= (sets[i] = random() % 6) << (16 + 3 * i);
    SCOPED_TRACE(testing::Message() << "round " << round << ", parts " << std::hex << parts);
    std::vector<Corner> corners = SomeCorners();
    std::vector<uint32_t> words;
    const auto put = [&](std::initializer_list<float> values, uint32_t count) {
      for (uint32_t i = 0; i < count; ++i) words.push_back(std::bit_cast<uint32_t>(values.begin()[i]));
    };
    const auto skip = [&](uint32_t count) { words.insert(words.end(), count, 0x7F123456); };
    // Writes a colour in the chosen format. If the board can't get one, it also changes the
    // caller's bytes to the fallback, so that the expected picture is drawn with that colour.
    const auto putColour = [&](uint32_t code, uint32_t& bytes, uint32_t fallback) {
      const auto part = [&](uint32_t i) { return bytes >> 8 * i & 255; };
      const auto both = [&](uint32_t i, float most) {
        // Two neighbouring parts share a word, the first in the low half. At a most of 65535 a
        // byte of 128 becomes 128 * 257 = 32896.
        words.push_back(uint32_t(part(i) * most / 255 + 0.5f) | uint32_t(part(i + 1) * most / 255 + 0.5f) << 16);
      };
      if (code == kNone || code == kUnread) bytes = fallback;
      if (code == kUnread) skip(1);
      if (code == kBytes) words.push_back(bytes);
      if (code == kFloats3 || code == kFloats4)
        put({part(0) / 255.0f, part(1) / 255.0f, part(2) / 255.0f, part(3) / 255.0f}, code == kFloats3 ? 3 : 4);
      if (code == kSignedWords || code == kWords)
        for (const uint32_t i : {0, 2}) both(i, code == kWords ? 65535 : 32767);
    };
    // Each corner is written to words in the chosen format and is itself changed to what the board
    // should make of that. The expected picture is then drawn from the corners in the fixed
    // format. The order of the writes is the layout of the vertex: size, for one, lies between
    // normal and colour, though its bit is near the top.
    for (Corner& corner : corners) {
      float(&at)[3] = corner.place;
      corner.highlight = random() & 0x3F3F3F;
      // Code 3 stores places as signed 16-bit numbers, so they are rounded first, in the corner
      // too. The cast keeps the sign: -3 becomes 0xFFFD.
      if (place == 3)
        for (float& part : at) part = std::round(part);
      if (place == 0) at[2] = 0;
      const auto half = [&](uint32_t i) { return uint32_t{uint16_t(int(at[i]))}; };
      // Codes 0 to 2 stand for two, three or four floats. With two, z counts as 0, as set above.
      if (place < 3) put({at[0], at[1], at[2], 1}, 2 + place);
      else words.insert(words.end(), {half(0) | half(1) << 16, half(2) | 1 << 16});
      // Code 0 adds nothing, while 2 and 3 add that many words which are not read.
      if (normal == 1) put({corner.normal[0], corner.normal[1], corner.normal[2]}, 3);
      else skip(normal);
      if (size) put({1}, 1);
      putColour(colour, corner.colour, ~0u);
      skip(3 * tangent);
      putColour(highlight, corner.highlight, 0);
      if (fog) put({0.5f}, 1);
      for (uint32_t i = 0; i < 4; ++i) {
        // The fourth set has no stage that reads it, so it gets zeros from a spare array.
        float none[2] = {}, (&set)[2] = i < kStages ? corner.coordinates[i] : none;
        if (sets[i] < 5) put({set[0], set[1], 0, 1}, sets[i]);
        else skip(8);
        // Coordinates that the format leaves out count as 0. This has to follow the writing above,
        // which still needs the old values.
        if (sets[i] == 0 || sets[i] == 5) set[0] = 0;
        if (sets[i] < 2 || sets[i] == 5) set[1] = 0;
      }
    }
    const GlCommands placed = GlCommands().Matrix(host::kGlModelView, SomePlace());
    const std::vector<uint32_t> expected = Picture(placed, corners),
                                found = Picture(placed, host::GlInputOf(parts), words, corners.size());
    EXPECT_GT(Seen(expected), kWide * kHigh / 4);
    for (const uint32_t shift : {0, 8, 16}) EXPECT_LT(Wrong(found, expected, shift), 4u) << "bit " << shift;
  }
}

// Strips at several distances, read from the last row up. Corners say how thick it is, or each pixel's depth does.
TEST_F(ClientMadeVertices, LieInFogByTheirDistance) {
  constexpr uint32_t kStrips = 8, kStrip = kHigh / kStrips;
  ASSERT_EQ(program->Send(Start().Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
                              .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE)
                              .Packet(kPacketDepthScale, 1, 0.5f, 0.5f)
                              .Render(D3DRS_FOGENABLE, 1)
                              .Render(D3DRS_FOGCOLOR, 0)),
            0u);
  for (uint32_t round = 0; round < Given("CALLS", 40) && !HasFailure(); ++round) {
    // The end lies at least 1 behind the start, so the division for linear fog is sound. Density
    // times distance stays at or below 3, which leaves some light in plain exponential fog even at
    // the far plane.
    const float near = Part(0.5f, 2), far = near * Part(3, 20), start = Part(0, far / 2), end = start + Part(1, far),
                density = Part(0.3f, 3) / far, deep = far - near;
    const uint32_t mode = D3DFOG_EXP + random() % 3;
    const bool isByPixel = random() % 2;
    SCOPED_TRACE(testing::Message() << "round " << round << ", mode " << mode << ", by pixel " << isByPixel << ", from "
                                    << near << " to " << far << ", fog " << start << " to " << end << ", density "
                                    << density);
    std::vector<Corner> corners;
    float distances[kStrips];
    for (uint32_t i = 0; i < kStrips; ++i) {
      const float z = distances[i] = Part(near * 1.05f, far * 0.95f);
      const auto at = [&](float x, uint32_t row) {
        // Multiplying x and y by the distance cancels the perspective division. Each strip thus
        // spans the full width and an eighth of the height at any distance: strip 0 reaches from y
        // = 1 to 0.75.
        return Corner{{x * z, (1 - 2.0f * row / kStrips) * z, -z}, {0, 0, 1}, ~0u, 0, {}};
      };
      for (const Corner& corner : {at(-1, i), at(1, i), at(-1, i + 1), at(1, i), at(1, i + 1), at(-1, i + 1)})
        corners.push_back(corner);
    }
    const D3DMATRIX projection = {
        {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -(far + near) / deep, -1}, {0, 0, -2 * far * near / deep, 0}}};
    GlCommands fog;
    fog.Matrix(host::kGlModelView, {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}})
        .Matrix(host::kGlProjection, projection)
        .Render(D3DRS_FOGVERTEXMODE, isByPixel ? D3DFOG_NONE : mode)
        .Render(D3DRS_FOGTABLEMODE, isByPixel ? mode : D3DFOG_NONE)
        .RenderFloat(D3DRS_FOGSTART, start)
        .RenderFloat(D3DRS_FOGEND, end)
        .RenderFloat(D3DRS_FOGDENSITY, density);
    const std::vector<uint32_t> pixels = Picture(fog, corners);
    for (uint32_t i = 0; i < kStrips; ++i) {
      const float thickness = density * distances[i];
      // The share of the corner's colour that the fog lets through. Corners are white and the fog
      // is black, so the pixel is this share of 255. For linear fog from 2 to 10 a distance of 4
      // leaves 6 / 8 = 0.75.
      const float left = mode == D3DFOG_EXP    ? std::exp(-thickness)
                         : mode == D3DFOG_EXP2 ? std::exp(-thickness * thickness)
                                               : std::clamp((end - distances[i]) / (end - start), 0.0f, 1.0f);
      // The middle of the strip. Strip 0 is the top one and so comes last: (7 * 5 + 2) * 48 + 24 =
      // 1800.
      const uint32_t middle = ((kStrips - 1 - i) * kStrip + kStrip / 2) * kWide + kWide / 2;
      EXPECT_NEAR(pixels[middle] & 255, left * 255, isByPixel ? 8 : 3)
          << "at " << distances[i];
    }
  }
}

// Planes stand in the viewer's space, however the body is turned that they cut.
TEST_F(ClientMadeVertices, AreSeenOnOneSideOfPlanes) {
  ASSERT_EQ(program->Send(
                Start().Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE)),
            0u);
  for (uint32_t round = 0; round < Given("CALLS", 20) && !HasFailure(); ++round) {
    SCOPED_TRACE(testing::Message() << "round " << round);
    const uint32_t enabled = random() % 64;
    const float z = Part(-6, -2), width = 1 / Part(0.5f, 2), height = 1 / Part(0.5f, 2);
    GlCommands commands;
    // Turns the body by a quarter and doubles it, so (x, y) becomes (-2y, 2x). Planes applied in
    // the body's own space would cut elsewhere.
    commands.Matrix(host::kGlModelView, {{{0, 2, 0, 0}, {-2, 0, 0, 0}, {0, 0, 1, 0}, {0, 0, z, 1}}})
        .Matrix(host::kGlProjection,
                {{{1 / width, 0, 0, 0}, {0, 1 / height, 0, 0}, {0, 0, -1.25f, -1}, {0, 0, -2.25f, 0}}})
        .Render(D3DRS_CLIPPLANEENABLE, enabled);
    std::array<Vector, 6> planes;
    for (uint32_t i = 0; i < planes.size(); ++i) {
      planes[i] = {Part(-1, 1), Part(-1, 1), Part(-0.5f, 0.5f), Part(0, 3)};
      commands.Packet(kPacketClipPlanes, 1, i, planes[i]);
    }
    std::vector<Corner> corners;
    // After doubling, the square reaches 20 to each side, while the window shows at most 2 * 6 =
    // 12. It fills the window, so black pixels come from the planes alone.
    for (const auto& [x, y] : {std::pair{-1, -1}, {1, -1}, {-1, 1}, {1, -1}, {1, 1}, {-1, 1}})
      corners.push_back({{10.0f * x, 10.0f * y, 0}, {0, 0, 1}, ~0u, 0, {}});
    const std::vector<uint32_t> pixels = Picture(commands, corners);
    // The larger side of a pixel at the depth of the square. Pixels whose value for the nearest
    // plane is within this are not judged.
    const float pixel = 2 * std::max(width / kWide, height / kHigh) * -z;
    uint32_t wrong = 0;
    for (uint32_t i = 0; i < pixels.size(); ++i) {
      // From the last row up.
      const float x = ((i % kWide + 0.5f) * 2 / kWide - 1) * width * -z,
                  y = ((i / kWide + 0.5f) * 2 / kHigh - 1) * height * -z;
      // Starts at 1 so that without planes all pixels are expected to show. They are still judged,
      // as pixel is at most 2 * 2 / 40 * 6 = 0.6.
      float least = 1;
      for (uint32_t k = 0; k < planes.size(); ++k)
        if (enabled >> k & 1) least = std::min(least, Dot(planes[k], {x, y, z, 0}) + planes[k][3]);
      // A point shows if it is on the positive side of every enabled plane, that is, if the least
      // value is above 0.
      wrong += std::abs(least) > pixel && (least > 0) != ((pixels[i] & 0xFFFFFF) != 0);
    }
    EXPECT_LT(wrong, 4u) << "planes " << enabled;
  }
}
