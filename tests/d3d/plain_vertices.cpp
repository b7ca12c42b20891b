// From draw commands to the corners of primitives.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/d3d/plain_inside.h"
#include "tests/shaders/fixed_function.h"
#include "tests/shaders/reference.h"

namespace plain {
namespace {

using composed::Vector3;
using composed::Vector4;

// The words hold float bit patterns, so they are copied rather than converted: 0x3F800000 has to
// arrive as 1.0, not as 1065353216.0.
composed::Matrix ToMatrix(const Values& values) {
  composed::Matrix matrix;
  std::memcpy(&matrix, values.data(), sizeof(matrix));
  return matrix;
}
// Reads four consecutive words, so the pointer must have that many behind it.
Vector4 ToVector(const DWORD* values) {
  Vector4 vector;
  std::memcpy(&vector, values, sizeof(vector));
  return vector;
}
Vector4 FromColour(DWORD argb) {
  const Colour colour = FromArgb(argb);
  return {colour[0], colour[1], colour[2], colour[3]};
}
Vector4 ToVector(const D3DCOLORVALUE& colour) { return {colour.r, colour.g, colour.b, colour.a}; }
Vector3 ToVector(const D3DVECTOR& vector) { return {vector.x, vector.y, vector.z}; }

// Multiplies a row vector by a matrix, the Direct3D order, so a translation sits in m[3] and
// counts in proportion to v[3].
Wide Row(const Wide& v, const std::array<Wide, 4>& m) { return m[0] * v[0] + m[1] * v[1] + m[2] * v[2] + m[3] * v[3]; }

// Applying the result equals applying a first and then b. One factor is widened before each
// multiplication, so both products and sums are formed in double.
std::array<Wide, 4> Product(const composed::Matrix& a, const composed::Matrix& b) {
  std::array<Wide, 4> product = {};
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 4; ++column)
      for (int k = 0; k < 4; ++k) product[row][column] += double{a[row][k]} * b[k][column];
  return product;
}

// Gauss-Jordan elimination: every step that turns m into the identity is repeated on a matrix that
// began as the identity, which thereby becomes the inverse. The input must be invertible, because
// each pivot is divided by.
std::array<Wide, 4> Inverse(std::array<Wide, 4> m) {
  std::array<Wide, 4> inverse = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
  for (int column = 0; column < 4; ++column) {
    int pivot = column;
    // The search starts at the diagonal, since the rows above have already served as pivots.
    // Taking the largest magnitude avoids dividing by a zero or tiny number when a better row
    // exists.
    for (int row = column; row < 4; ++row)
      if (std::fabs(m[row][column]) > std::fabs(m[pivot][column])) pivot = row;
    std::swap(m[column], m[pivot]);
    std::swap(inverse[column], inverse[pivot]);
    const double factor = 1 / m[column][column];
    m[column] = m[column] * factor;
    inverse[column] = inverse[column] * factor;
    // Rows above the pivot are cleared as well as those below, so no back substitution is needed
    // afterwards.
    for (int row = 0; row < 4; ++row) {
      if (row == column) continue;
      // Kept in a variable because the next statement turns m[row][column] into zero, while the
      // inverse still needs the same multiple.
      const double part = -m[row][column];
      m[row] = m[row] + m[column] * part;
      inverse[row] = inverse[row] + inverse[column] * part;
    }
  }
  return inverse;
}

// Indexed by D3DDECLTYPE, from FLOAT1 to SHORT4. A type past the table has size 0, so it does not
// advance an offset.
uint32_t BytesOf(uint32_t type) {
  constexpr uint32_t kBytes[] = {4, 8, 12, 16, 4, 4, 4, 8};
  return type < std::size(kBytes) ? kBytes[type] : 0;
}

// Components that the type lacks keep 0, 0, 0, 1, so a FLOAT2 of (5, 6) becomes (5, 6, 0, 1). Only
// D3DCOLOR is scaled to the range 0 to 1; bytes and shorts keep their integer values, so a short
// of 300 becomes 300.0.
Vector4 Decode(const uint8_t* data, uint32_t type) {
  Vector4 value = {0, 0, 0, 1};
  int16_t shorts[4] = {};
  switch (type) {
    case D3DDECLTYPE_FLOAT1:
    case D3DDECLTYPE_FLOAT2:
    case D3DDECLTYPE_FLOAT3:
    case D3DDECLTYPE_FLOAT4: std::memcpy(&value, data, BytesOf(type)); break;
    // In memory the bytes run blue, green, red, alpha, hence the swap of the first and third.
    case D3DDECLTYPE_D3DCOLOR: return {data[2] / 255.0f, data[1] / 255.0f, data[0] / 255.0f, data[3] / 255.0f};
    case D3DDECLTYPE_UBYTE4: return {float(data[0]), float(data[1]), float(data[2]), float(data[3])};
    case D3DDECLTYPE_SHORT2:
    case D3DDECLTYPE_SHORT4:
      // Copied first because vertex data need not be aligned for int16_t.
      std::memcpy(shorts, data, BytesOf(type));
      for (uint32_t i = 0; i < BytesOf(type) / 2; ++i) value[i] = shorts[i];
  }
  return value;
}

// What the registers of fixed-function processing stand for in older declarations.
std::pair<uint8_t, uint8_t> UsageOf(uint32_t reg) {
  // Registers 7 to 14 are the eight texture coordinate sets. The table below serves 0 to 6 by
  // position, so its order must follow the register numbers.
  if (reg >= D3DVSDE_TEXCOORD0 && reg < D3DVSDE_POSITION2) return {D3DDECLUSAGE_TEXCOORD, reg - D3DVSDE_TEXCOORD0};
  constexpr std::pair<uint8_t, uint8_t> kUsages[] = {{D3DDECLUSAGE_POSITION, 0},     {D3DDECLUSAGE_BLENDWEIGHT, 0},
                                                     {D3DDECLUSAGE_BLENDINDICES, 0}, {D3DDECLUSAGE_NORMAL, 0},
                                                     {D3DDECLUSAGE_PSIZE, 0},        {D3DDECLUSAGE_COLOR, 0},
                                                     {D3DDECLUSAGE_COLOR, 1}};
  if (reg == D3DVSDE_POSITION2) return {D3DDECLUSAGE_POSITION, 1};
  if (reg == D3DVSDE_NORMAL2) return {D3DDECLUSAGE_NORMAL, 1};
  return kUsages[reg];
}

}  // namespace

// A vertex format fixes the order of its parts, so the calls to add must stay in this sequence:
// each part's offset is the total size of those before it. XYZ, NORMAL, DIFFUSE and one set of two
// coordinates lie at 0, 12, 24 and 28, which makes 36 bytes.
Declaration Declaration::FromFormat(DWORD format) {
  Declaration made;
  uint16_t offset = 0;
  const auto add = [&](uint32_t type, uint32_t usage, uint32_t index = 0) {
    // Everything comes from stream 0, and ~0u marks that a format names no register.
    made.elements.push_back({{0, offset, uint8_t(type), 0, uint8_t(usage), uint8_t(index)}, ~0u});
    offset += BytesOf(type);
  };
  const DWORD position = format & D3DFVF_POSITION_MASK;
  if (position == D3DFVF_XYZRHW) add(D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT);
  else add(position == D3DFVF_XYZW ? D3DDECLTYPE_FLOAT4 : D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION);
  if (position >= D3DFVF_XYZB1 && position <= D3DFVF_XYZB5) {
    // The position codes XYZB1 to XYZB5 are two apart. XYZB3 gives 4 / 2 + 1 = 3 values; with the
    // LASTBETA flag the last of them is four packed indices, which leaves two float weights.
    uint32_t weights = (position - D3DFVF_XYZB1) / 2 + 1;
    const bool hasIndices = format & D3DFVF_LASTBETA_UBYTE4;
    weights -= hasIndices;
    // FLOAT1 to FLOAT4 are numbered 0 to 3, so a count less one is the type. XYZB1 with indices
    // has no weights left and adds no such element.
    if (weights) add(weights - 1, D3DDECLUSAGE_BLENDWEIGHT);
    if (hasIndices) add(D3DDECLTYPE_UBYTE4, D3DDECLUSAGE_BLENDINDICES);
  }
  if (format & D3DFVF_NORMAL) add(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL);
  if (format & D3DFVF_PSIZE) add(D3DDECLTYPE_FLOAT1, D3DDECLUSAGE_PSIZE);
  if (format & D3DFVF_DIFFUSE) add(D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR);
  if (format & D3DFVF_SPECULAR) add(D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 1);
  const DWORD sets = (format & D3DFVF_TEXCOUNT_MASK) >> D3DFVF_TEXCOUNT_SHIFT;
  for (DWORD i = 0; i < sets; ++i) {
    // Each set has two bits, from bit 16 up. Their codes are not in order of size: 0 means two
    // floats, 1 three, 2 four, and 3 means one.
    const DWORD size = format >> (16 + 2 * i) & 3;
    add(size == 3 ? DWORD{D3DDECLTYPE_FLOAT1} : D3DDECLTYPE_FLOAT2 + size, D3DDECLUSAGE_TEXCOORD, i);
  }
  made.bytes = offset;
  return made;
}

// Walks the token list of a Direct3D 8 declaration, whose top three bits give the kind of token.
// Stream and offset carry over from one token to the next; elements are tied to registers, and
// constants embedded in the list are collected beside them.
Declaration Declaration::FromTokens(const std::vector<DWORD>& tokens, bool hasShader) {
  Declaration made;
  made.hasRegisters = true;
  uint16_t stream = 0, offset = 0;
  for (size_t i = 0; i < tokens.size() && tokens[i] != D3DVSD_END; ++i) {
    const DWORD token = tokens[i], type = token >> 16 & 15;
    switch (token >> 29) {
      case 1:
        stream = token & 15;
        // Offsets count within a stream, so choosing a stream starts again at its beginning.
        offset = 0;
        break;
      case 2: {
        // Bit 28 marks a gap: the type field is then a number of DWORDs to pass over, so 3 moves
        // the offset by 12 bytes.
        if (token & 1u << 28) {
          offset += 4 * type;
          break;
        }
        const uint32_t reg = token & 31;
        // A shader finds its inputs by register, so usages are left at zero for it. Fixed-function
        // processing searches by usage and needs the translation.
        const auto [usage, index] = hasShader ? std::pair<uint8_t, uint8_t>{} : UsageOf(reg);
        made.elements.push_back({{stream, offset, uint8_t(type), 0, usage, index}, reg});
        offset += BytesOf(type);
        break;
      }
      case 4:
        // The token is followed by four words for each constant, all of which must be present.
        // Moving i along with k leaves it on the last word read, so the outer increment lands on
        // the next token: a count of 2 at index 0 continues at 9.
        for (DWORD k = 0; k < (token >> 25 & 15); ++k, i += 4)
          made.constants.push_back({(token & 127) + k, {tokens[i + 1], tokens[i + 2], tokens[i + 3], tokens[i + 4]}});
    }
  }
  return made;
}

namespace {

// What a shader reads, by the usages that its own declarations name.
uint32_t RegisterFor(const std::vector<DWORD>& shader, uint32_t usage, uint32_t index) {
  // Starts at 1 because the first token is the version. An undeclared usage yields ~0u, which Run
  // discards as beyond its inputs.
  for (size_t i = 1; i < shader.size(); ++i) {
    const DWORD opcode = shader[i] & 0xFFFF;
    if (opcode == D3DSIO_END) break;
    // A comment's body may contain words that look like instructions, so its whole length, from
    // bits 16 to 30, is skipped.
    if (opcode == D3DSIO_COMMENT) i += shader[i] >> 16 & 0x7FFF;
    else if (opcode == shader::kDcl && !(shader[i] & 1u << 31)) {
      // Two tokens follow a declaration: the first packs usage and usage index, the second holds
      // the register number in its low 11 bits.
      if ((shader[i + 1] & 31) == usage && (shader[i + 1] >> 16 & 15) == index) return shader[i + 2] & 0x7FF;
      i += 2;
    }
  }
  return ~0u;
}

// Gathers the device's state into the form that composed::Process takes. It reads
// draw.isPretransformed, so that must be settled before the call.
composed::State FixedFunction(const Device& device, const DrawState& draw, const Declaration& declaration) {
  const auto matrix = [&](DWORD which) { return ToMatrix(device.Get({Kind::Transform, which, 0})); };
  const auto has = [&](uint32_t usage, uint32_t index = 0) { return declaration.Find(usage, index) != nullptr; };
  composed::State state;
  const auto& render = draw.render;
  state.pretransformed = draw.isPretransformed;
  state.view = matrix(D3DTS_VIEW);
  state.projection = matrix(D3DTS_PROJECTION);
  const DWORD blend = render[D3DRS_VERTEXBLEND];
  state.tweened = blend == D3DVBF_TWEENING;
  state.tweenedNormal = state.tweened && has(D3DDECLUSAGE_NORMAL, 1);
  state.tweenFactor = draw.Float(D3DRS_TWEENFACTOR);
  // The last weight is implied by the others, so n stored weights blend n + 1 matrices:
  // D3DVBF_2WEIGHTS gives 3. Tweening, zero weights and no blending use one.
  state.matrices = blend >= D3DVBF_1WEIGHTS && blend <= D3DVBF_3WEIGHTS ? blend + 1 : 1;
  // Zero weights also passes the test on blend, since D3DVBF_0WEIGHTS is not 0; each vertex then
  // picks a single matrix by index.
  state.indexed = render[D3DRS_INDEXEDVERTEXBLENDENABLE] && blend && !state.tweened;
  state.world.clear();
  // Without indices at most four matrices can take part, so the larger palette is loaded only for
  // indexed blending.
  for (DWORD i = 0; i < (state.indexed ? 32 : 4); ++i) state.world.push_back(matrix(D3DTS_WORLD + i));

  const Values &port = device.Get({Kind::Viewport, 0, 0}), &range = device.Get({Kind::DepthRange, 0, 0});
  // The rectangle is stored as integers and converted by value, the depth range as float bits and
  // reinterpreted.
  state.viewport = {float(port[0]), float(port[1]),    float(port[2]),
                    float(port[3]), AsFloat(range[0]), AsFloat(range[1])};

  state.lighting = render[D3DRS_LIGHTING];
  state.localViewer = render[D3DRS_LOCALVIEWER];
  state.normalise = render[D3DRS_NORMALIZENORMALS];
  state.ambient = FromColour(render[D3DRS_AMBIENT]);
  // Colours count where the vertex has them.
  const auto source = [&](DWORD which) {
    // With D3DRS_COLORVERTEX off every source is the material. It is also the fallback when the
    // chosen colour is absent from the declaration, as when COLOR2 is asked of vertices with only
    // a diffuse colour.
    const DWORD from = render[D3DRS_COLORVERTEX] ? render[which] : DWORD{D3DMCS_MATERIAL};
    if (from == D3DMCS_COLOR1 && has(D3DDECLUSAGE_COLOR, 0)) return composed::kColour1;
    return from == D3DMCS_COLOR2 && has(D3DDECLUSAGE_COLOR, 1) ? composed::kColour2 : composed::kMaterial;
  };
  state.diffuseSource = source(D3DRS_DIFFUSEMATERIALSOURCE);
  state.specularSource = source(D3DRS_SPECULARMATERIALSOURCE);
  state.ambientSource = source(D3DRS_AMBIENTMATERIALSOURCE);
  state.emissiveSource = source(D3DRS_EMISSIVEMATERIALSOURCE);
  D3DMATERIAL7 material;
  std::memcpy(&material, device.Get({Kind::Material, 0, 0}).data(), sizeof(material));
  state.material = {ToVector(material.diffuse), ToVector(material.ambient), ToVector(material.specular),
                    ToVector(material.emissive), material.power};
  for (const auto& [key, values] : device.All()) {
    if (std::get<0>(key) != Kind::LightOn || !values[0]) continue;
    D3DLIGHT7 light;
    std::memcpy(&light, device.Get({Kind::LightData, std::get<1>(key), 0}).data(), sizeof(light));
    // The Direct3D light types start at 1, so a light that is switched on but has type 0
    // contributes nothing.
    if (!light.dltType) continue;
    state.lights.push_back({composed::LightType(light.dltType),
                            ToVector(light.dcvDiffuse),
                            ToVector(light.dcvSpecular),
                            ToVector(light.dcvAmbient),
                            ToVector(light.dvPosition),
                            ToVector(light.dvDirection),
                            light.dvRange,
                            light.dvFalloff,
                            {light.dvAttenuation0, light.dvAttenuation1, light.dvAttenuation2},
                            light.dvTheta,
                            light.dvPhi});
  }

  // Table fog takes precedence: when a table mode is set, the vertex fog fields keep their
  // defaults.
  if (render[D3DRS_FOGENABLE] && !render[D3DRS_FOGTABLEMODE]) {
    state.vertexFog = composed::FogMode(render[D3DRS_FOGVERTEXMODE]);
    state.rangeFog = render[D3DRS_RANGEFOGENABLE];
    state.fogStart = draw.Float(D3DRS_FOGSTART);
    state.fogEnd = draw.Float(D3DRS_FOGEND);
    state.fogDensity = draw.Float(D3DRS_FOGDENSITY);
  }

  state.pointSizeInVertex = has(D3DDECLUSAGE_PSIZE);
  state.pointScale = render[D3DRS_POINTSCALEENABLE];
  state.pointSize = draw.Float(D3DRS_POINTSIZE);
  state.pointMin = draw.Float(D3DRS_POINTSIZE_MIN);
  state.pointMax = draw.Float(D3DRS_POINTSIZE_MAX);
  state.pointScales = {draw.Float(D3DRS_POINTSCALE_A), draw.Float(D3DRS_POINTSCALE_B), draw.Float(D3DRS_POINTSCALE_C)};

  state.stages.resize(kTextures);
  for (uint32_t i = 0; i < kTextures; ++i) {
    composed::Stage& stage = state.stages[i];
    const DWORD index = draw.stages[i][D3DTSS_TEXCOORDINDEX], flags = draw.stages[i][D3DTSS_TEXTURETRANSFORMFLAGS];
    const Element* set = declaration.Find(D3DDECLUSAGE_TEXCOORD, index & 0xFFFF);
    // For float types the type number plus one is the number of coordinates, so FLOAT2 gives 2.
    // Zero means that the vertex lacks the set.
    stage.coordinates = set ? set->part.Type + 1 : 0;
    // The low half of the index selects a set and the high half a way to generate coordinates:
    // 0x20001 means set 1 with the camera-space position.
    const DWORD generation = index >> 16;
    stage.generation = generation == 1 ? composed::kNormal : generation == 2 ? composed::kPosition
                       : generation == 3 ? composed::kReflection : composed::kCoordinates;
    // Only the low byte is a count; the projection flag, 256, lies above it.
    stage.transformCount = flags & 0xFF;
    stage.matrix = matrix(D3DTS_TEXTURE0 + i);
  }
  return state;
}

}  // namespace

// ---- One draw -------------------------------------------------------------------------------------------------------

class Device::VertexStage {
 public:
  // Turns vertex indices into corners for a single draw, by shader or by fixed-function
  // processing. The constructor reads the render and stage states already in draw and writes back
  // the flags for transformed vertices, vertex shader and table fog, so draw must be filled
  // beforehand and the primitives drawn afterwards.
  VertexStage(const Device& device, DrawState& draw)
      : device_(device), draw_(draw), declaration_(device.CurrentDeclaration()) {
    const DWORD function = device.Get({Kind::Function, 0, 0})[0];
    if (const auto found = device.vertexShaders_.find(function); function && found != device.vertexShaders_.end())
      shader_ = &found->second;
    draw.isPretransformed = declaration_.Find(D3DDECLUSAGE_POSITIONT, 0);
    // Vertices that are already transformed bypass the shader even if one is set.
    if (draw.isPretransformed) shader_ = nullptr;
    draw.hasVertexShader = shader_;
    if (shader_) {
      for (uint32_t i = 0; i < constants_.size(); ++i)
        constants_[i] = ToVector(device.Get({Kind::VertexConstant, i, 0}).data());
    } else {
      state_ = FixedFunction(device, draw, declaration_);
    }
    for (uint32_t i = 0; i < 6; ++i)
      if (draw.render[D3DRS_CLIPPLANEENABLE] >> i & 1) {
        // Enabled planes are packed together: a mask of 5 puts planes 0 and 2 into slots 0 and 1,
        // so a slot is not the plane's own number.
        planes_.push_back(ToVector(device.Get({Kind::ClipPlane, i, 0}).data()));
      }
    // Fixed-function planes are given in world space, and this matrix takes clip positions back
    // there. Without planes it stays zero and its product goes unused.
    if (!planes_.empty()) toWorld_ = Inverse(Product(state_.view, state_.projection));
    const auto projection = ToMatrix(device.Get({Kind::Transform, D3DTS_PROJECTION, 0}));
    // Fog goes by w unless the last column of the projection is 0, 0, 0, 1. An orthographic matrix
    // has that column and uses z; a usual perspective one has 0, 0, 1, 0.
    draw.isTableFogByW =
        !(projection[0][3] == 0 && projection[1][3] == 0 && projection[2][3] == 0 && projection[3][3] == 1);
  }

  // Each index is processed once and then served from the map, so triangles that share a vertex
  // share its corner. Nodes of a std::map do not move on insertion, so the references stay valid
  // while further vertices are added.
  const Corner& Vertex(int64_t index) {
    const auto [found, isNew] = done_.try_emplace(index);
    if (isNew) found->second = shader_ ? Run(index) : Process(index);
    return found->second;
  }

 private:
  // A missing stream or a read outside the buffer yields 0, 0, 0, 1. With stride 32 and offset 12,
  // a FLOAT3 of vertex 2 starts at 76 and needs a buffer of at least 88 bytes.
  Vector4 Fetch(const Element& element, int64_t index) const {
    const Source& source = device_.streams_[element.part.Stream];
    // Signed 64-bit arithmetic lets a negative index come out below zero, where the next test
    // catches it, instead of wrapping round.
    const int64_t at = source.offset + index * source.stride + element.part.Offset;
    if (!source.bytes || at < 0 || at + BytesOf(element.part.Type) > int64_t(source.bytes->size())) return {0, 0, 0, 1};
    return Decode(&(*source.bytes)[at], element.part.Type);
  }

  // Sorts the fetched elements by usage into one vertex, has composed::Process transform and light
  // it, then adds the distances to the clip planes.
  Corner Process(int64_t index) const {
    composed::Vertex vertex;
    std::array<Vector4, 8> sets = {};
    for (const Element& element : declaration_.elements) {
      const Vector4 value = Fetch(element, index);
      const uint32_t number = element.part.UsageIndex;
      const Vector3 direction = {value[0], value[1], value[2]};
      switch (element.part.Usage) {
        case D3DDECLUSAGE_POSITION:
        // Usage index 1 is the second position, the other end of tweening; normals and colours
        // below are split in the same way.
        case D3DDECLUSAGE_POSITIONT: (number ? vertex.secondPosition : vertex.position) = value; break;
        case D3DDECLUSAGE_BLENDWEIGHT: vertex.weights = value; break;
        case D3DDECLUSAGE_BLENDINDICES:
          for (int i = 0; i < 4; ++i) vertex.indices[i] = uint8_t(value[i]);
          break;
        case D3DDECLUSAGE_NORMAL: (number ? vertex.secondNormal : vertex.normal) = direction; break;
        case D3DDECLUSAGE_PSIZE: vertex.pointSize = value[0]; break;
        case D3DDECLUSAGE_COLOR: (number ? vertex.specular : vertex.diffuse) = value; break;
        case D3DDECLUSAGE_TEXCOORD: sets[number] = value;
      }
    }
    // Done after the loop because a stage may choose any set, whatever the order of elements. The
    // mask drops the generation bits and stays within the eight sets, so 0x20001 reads set 1.
    for (uint32_t i = 0; i < kTextures; ++i) vertex.coordinates[i] = sets[draw_.stages[i][D3DTSS_TEXCOORDINDEX] & 7];
    const composed::ProcessedVertex done = composed::Process(state_, vertex);
    Corner corner;
    corner.clip = done.clip;
    corner.screen = done.screen;
    corner.diffuse = done.diffuse;
    corner.specular = done.specular;
    corner.coordinates = done.coordinates;
    corner.fog = done.fog;
    corner.pointSize = done.pointSize;
    corner.isDoubtful = done.isOnEdge;
    const Wide place = Row(corner.clip, toWorld_);
    for (size_t i = 0; i < planes_.size(); ++i)
      for (int k = 0; k < 4; ++k) corner.planes[i] += planes_[i][k] * place[k];
    return corner;
  }

  // Fills the input registers, evaluates the shader and gives each output that it left unwritten a
  // default.
  Corner Run(int64_t index) const {
    shader::Inputs inputs;
    inputs.fill({0, 0, 0, 1});
    for (const Element& element : declaration_.elements) {
      // Older declarations name registers themselves; otherwise the shader's own declarations
      // connect a usage to its register.
      const uint32_t reg =
          declaration_.hasRegisters ? element.reg : RegisterFor(*shader_, element.part.Usage, element.part.UsageIndex);
      if (reg < inputs.size()) inputs[reg] = Fetch(element, index);
    }
    const shader::Results results = shader::Evaluate(*shader_, shader::Layout::kWithDeclarations, constants_, inputs);
    Corner corner;
    // The parameter to carries the defaults and is taken by value; only components in the mask
    // replace them.
    const auto take = [&](const shader::Result& from, Wide to) {
      for (int i = 0; i < 4; ++i) {
        if (!(from.mask >> i & 1)) continue;
        to[i] = from.numbers[i].value;
        // The tolerance is relative for large values and absolute for small ones: 500 allows an
        // error of 0.5, while 0.2 allows 0.001. One component beyond it marks the whole corner as
        // doubtful.
        corner.isDoubtful |= from.numbers[i].error > 1e-3f * std::max(1.0f, std::fabs(from.numbers[i].value));
      }
      return to;
    };
    // Applied to colours and fog only, as positions and texture coordinates may lie outside 0 to
    // 1.
    const auto fraction = [](Wide value) {
      for (double& part : value) part = std::clamp(part, 0.0, 1.0);
      return value;
    };
    corner.clip = take(results.position, {0, 0, 0, 1});
    corner.diffuse = fraction(take(results.colours[0], {1, 1, 1, 1}));
    corner.specular = fraction(take(results.colours[1], {0, 0, 0, 0}));
    for (uint32_t i = 0; i < kTextures; ++i) corner.coordinates[i] = take(results.coordinates[i], {0, 0, 0, 1});
    // Fog is a single number, the first component. Its default of 1 means no fog.
    corner.fog = fraction(take(results.fog, {1, 0, 0, 0}))[0];
    // A size written by the shader replaces the render state, but both are held to the same
    // limits. The minimum must not exceed the maximum, as std::clamp requires.
    corner.pointSize =
        std::clamp<double>(results.pointSize.mask ? results.pointSize.numbers[0].value : draw_.Float(D3DRS_POINTSIZE),
                           draw_.Float(D3DRS_POINTSIZE_MIN), draw_.Float(D3DRS_POINTSIZE_MAX));
    // With a shader the planes stand in clip space.
    for (size_t i = 0; i < planes_.size(); ++i)
      for (int k = 0; k < 4; ++k) corner.planes[i] += planes_[i][k] * corner.clip[k];
    corner.screen = ToScreen(draw_, corner.clip);
    return corner;
  }

  const Device& device_;
  // Const here, so the flags are set through the constructor's own parameter.
  const DrawState& draw_;
  const Declaration declaration_;
  const std::vector<DWORD>* shader_ = nullptr;
  composed::State state_;
  shader::Constants constants_ = {};
  std::vector<Vector4> planes_;
  std::array<Wide, 4> toWorld_ = {};
  std::map<int64_t, Corner> done_;
};

// Returns the first match, or null if there is none. The pointer leads into elements and lasts
// only as long as that vector is unchanged.
const Element* Declaration::Find(uint32_t usage, uint32_t index) const {
  const auto found = std::find_if(elements.begin(), elements.end(), [&](const Element& element) {
    return element.part.Usage == usage && element.part.UsageIndex == index;
  });
  return found == elements.end() ? nullptr : &*found;
}

// Even names are vertex formats.
Declaration Device::CurrentDeclaration() const {
  // A name that is not among the created declarations is itself read as the format's bits.
  const DWORD name = Get({Kind::Declaration, 0, 0})[0];
  const auto found = declarations_.find(name);
  return found == declarations_.end() ? Declaration::FromFormat(name) : found->second;
}

// Takes a snapshot of the device's state, then assembles count primitives. The callback maps a
// position in the drawing order to a vertex index, so indexed and plain draws share this path.
// Without a target or primitives nothing happens.
void Device::Draw(DWORD type, uint32_t count, const std::function<int64_t(uint32_t)>& vertex) {
  if (!target_ || !count) return;
  DrawState state;
  for (DWORD i = 0; i < state.render.size(); ++i) state.render[i] = Render(i);
  for (uint32_t i = 0; i < kStages; ++i) {
    for (DWORD k = 0; k < state.stages[i].size(); ++k) state.stages[i][k] = Stage(i, k);
    if (runtime_ == host::Runtime::Seven) {
      // They had numbers of their own.
      if (DWORD& filter = state.stages[i][D3DTSS_MAGFILTER]; filter == D3DTFG_ANISOTROPIC) filter = D3DTEXF_ANISOTROPIC;
      // The older mip filters count from 1 for none, the later ones from 0: linear goes from 3 to
      // 2.
      state.stages[i][D3DTSS_MIPFILTER] -= D3DTFP_NONE;
    }
    const Place place = Find(state.stages[i][D3DTSS_TEXTUREMAP]);
    state.textures[i] = place.texture.get();
    state.faces[i] = place.face;
  }
  for (uint32_t i = 0; i < 8; ++i)
    std::memcpy(&state.pixelConstants[i], Get({Kind::PixelConstant, i, 0}).data(), sizeof(Colour));
  const auto shader = pixelShaders_.find(Get({Kind::PixelShader, 0, 0})[0]);
  // With no match pixelShader keeps its default.
  if (shader != pixelShaders_.end()) state.pixelShader = &shader->second;
  state.target = &target_.Pixels();
  if (depth_) state.depth = &depth_.Pixels();
  // Needs the target set above, since drawing is limited to the part of the viewport that lies on
  // it. The scissor rectangle can only narrow this further.
  state.clip = Common(ViewportPart(), Whole(*state.target));
  if (state.render[D3DRS_SCISSORTESTENABLE]) {
    const Values& scissor = Get({Kind::Scissor, 0, 0});
    state.clip = Common(state.clip, {LONG(scissor[0]), LONG(scissor[1]), LONG(scissor[2]), LONG(scissor[3])});
  }

  const Values &port = Get({Kind::Viewport, 0, 0}), &range = Get({Kind::DepthRange, 0, 0});
  state.port = {double(port[0]), double(port[1]), double(port[2]), double(port[3])};
  state.near = AsFloat(range[0]);
  state.far = AsFloat(range[1]);

  // Built only once the states above are complete, because its constructor reads them. It lives
  // through the whole loop, as the primitives point into its cache.
  VertexStage vertices(*this, state);
  const auto corner = [&](uint32_t number) { return &vertices.Vertex(vertex(number)); };
  for (uint32_t i = 0; i < count; ++i) {
    Primitive primitive;
    switch (type) {
      case D3DPT_POINTLIST: primitive = {1, nullptr, {corner(i)}}; break;
      case D3DPT_LINELIST: primitive = {2, nullptr, {corner(2 * i), corner(2 * i + 1)}}; break;
      case D3DPT_LINESTRIP: primitive = {2, nullptr, {corner(i), corner(i + 1)}}; break;
      case D3DPT_TRIANGLELIST: primitive = {3, nullptr, {corner(3 * i), corner(3 * i + 1), corner(3 * i + 2)}}; break;
      // Every second one turns the other way.
      case D3DPT_TRIANGLESTRIP:
        // Swapping the last two corners keeps the facing the same: triangle 0 is 0, 1, 2 and
        // triangle 1 is 1, 3, 2. The first corner remains vertex i, which supplies the flat
        // values.
        primitive = {3, nullptr, {corner(i), corner(i + 1 + i % 2), corner(i + 2 - i % 2)}};
        break;
      // The hub comes last, so triangle 0 is 1, 2, 0: the same facing as 0, 1, 2, but with flat
      // values from vertex 1 rather than from the shared hub.
      case D3DPT_TRIANGLEFAN: primitive = {3, corner(i + 1), {corner(i + 1), corner(i + 2), corner(0)}}; break;
      // The type is the same for every pass, so an unknown one leaves before anything is drawn.
      default: return;
    }
    if (!primitive.flat) primitive.flat = primitive.corners[0];
    plain::Draw(state, primitive);
  }
}

}  // namespace plain
