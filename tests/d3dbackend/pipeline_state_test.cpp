// What a context has set reaches the vertex engine, whatever it had set before.
#include "driver/d3dbackend/pipeline_state.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <memory>
#include <random>

#include "driver/state/engine_state.h"
#include "host/board/vertex_engine.h"
#include "host/engine/process.h"
#include "tests/random.h"
#include "tests/session/session.h"
#include "tests/shaders/random_shader.h"
#include "tests/shaders/scenes.h"

namespace {

using composed::State;

Vec4 VecOf(const composed::Vector4& v) { return {v[0], v[1], v[2], v[3]}; }
Vec3 VecOf(const composed::Vector3& v) { return {v[0], v[1], v[2]}; }
// Turns rows into columns: at[c] gathers column c of the matrix, so that one dot product with a
// row vector gives component c of the result.
Mat4 MatrixOf(const composed::Matrix& matrix) {
  Mat4 columns;
  for (int r = 0; r < 4; ++r)
    for (int c = 0; c < 4; ++c) columns.at[c][r] = matrix[r][c];
  return columns;
}

// A vertex as an application lays it out.
class Layout {
 public:
  // The order of the calls to Add is the order in memory, and Data follows it by walking the same
  // list. What is left out here must not be needed by the state: a vertex that is already
  // transformed has neither weights nor normals.
  explicit Layout(const State& state) {
    // The float types are numbered in a row, so three components give D3DDECLTYPE_FLOAT3.
    auto floats = [](uint32_t count) { return static_cast<uint8_t>(D3DDECLTYPE_FLOAT1 + count - 1); };
    if (state.pretransformed) {
      Add(D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT);
    } else {
      Add(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION);
      // Blending n matrices takes n - 1 weights, because the last one is what the others leave of
      // 1. A single matrix has no weight at all.
      if (!state.tweened && state.matrices > 1) Add(floats(state.matrices - 1), D3DDECLUSAGE_BLENDWEIGHT);
      if (state.indexed) Add(D3DDECLTYPE_UBYTE4, D3DDECLUSAGE_BLENDINDICES);
      Add(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL);
      if (state.tweened) Add(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION, 1);
      if (state.tweened && state.tweenedNormal) Add(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL, 1);
    }
    if (state.pointSizeInVertex) Add(D3DDECLTYPE_FLOAT1, D3DDECLUSAGE_PSIZE);
    Add(D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_COLOR);
    Add(D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_COLOR, 1);
    // Stage i finds its coordinates in set i; SetStages sets the same numbers.
    for (uint32_t i = 0; i < state.stages.size(); ++i)
      Add(floats(state.stages[i].coordinates), D3DDECLUSAGE_TEXCOORD, i);
  }

  // Packs the vertices one behind the other without gaps, so the result is three times dwords
  // long.
  std::vector<uint32_t> Data(const composed::Triangle& triangle) const {
    std::vector<uint32_t> data;
    for (const composed::Vertex& vertex : triangle) {
      for (const D3DVERTEXELEMENT9& element : elements) {
        // Float types take as many words as they have components; the others used here, such as
        // UBYTE4, fit in one. Add counts in the same way, and the two have to agree or the offsets
        // in the elements would be wrong.
        const uint32_t count = element.Type <= D3DDECLTYPE_FLOAT4 ? element.Type + 1 : 1;
        data.resize(data.size() + count);
        memcpy(&*data.end() - count, Find(vertex, element), 4 * count);
      }
    }
    return data;
  }

  std::vector<D3DVERTEXELEMENT9> elements;
  uint32_t dwords = 0;

 private:
  void Add(uint8_t type, uint8_t usage, uint32_t index = 0) {
    // The offset is taken before dwords grows: it is the size of what has been added so far.
    elements.push_back(
        {0, static_cast<uint16_t>(4 * dwords), type, D3DDECLMETHOD_DEFAULT, usage, static_cast<uint8_t>(index)});
    dwords += type <= D3DDECLTYPE_FLOAT4 ? type + 1 : 1;
  }
  // Gives the start of a field, of which Data copies as many words as the element has. With two
  // weights declared, it takes the first two.
  static const void* Find(const composed::Vertex& vertex, const D3DVERTEXELEMENT9& element) {
    switch (element.Usage) {
      case D3DDECLUSAGE_POSITION:
      case D3DDECLUSAGE_POSITIONT: return element.UsageIndex ? &vertex.secondPosition : &vertex.position;
      case D3DDECLUSAGE_BLENDWEIGHT: return &vertex.weights;
      case D3DDECLUSAGE_BLENDINDICES: return &vertex.indices;
      case D3DDECLUSAGE_NORMAL: return element.UsageIndex ? &vertex.secondNormal : &vertex.normal;
      case D3DDECLUSAGE_PSIZE: return &vertex.pointSize;
      case D3DDECLUSAGE_COLOR: return element.UsageIndex ? &vertex.specular : &vertex.diffuse;
      default: return &vertex.coordinates[element.UsageIndex];
    }
  }
};

// The groups of a context that vertices depend on. Marks are set as its own setters do.
class Context {
 public:
  // Both in_ and the pipeline keep the addresses of members of this object, so it has to stay
  // where it was built. The pipeline comes last, when what it is given has been filled in.
  explicit Context(CPdev* pdev) : pdev_(pdev), shadow_(new CHw3dShadow(pdev->engineState)) {
    in_.stages = &stages_;
    in_.fog = &fog_;
    in_.constants = constants_.get();
    in_.depthFacts = &depth_;
    in_.flags.colourVertex = 1;
    in_.flags.pointOffset = in_.flags.edgeOffset = in_.flags.solidOffset = 1;
    for (Mat4& matrix : in_.world) matrix = kIdentity4;
    for (Mat4& matrix : in_.texture) matrix = kIdentity4;
    // Everything counts as changed at first, so the first PipeStateValidate cannot take anything
    // for already done.
    in_.dirty = in_.matricesDirty = in_.worldDirty = ~0u;
    pipeline_.reset(new CPipelineState(pdev->adapter, &in_, &setup_, &shadow_->programs));
  }
  ~Context() {
    // The pipeline was given a pointer into the shadow, so it has to go first. Left to the
    // destruction of members, it would outlive the shadow.
    pipeline_.reset();
    Hw3dShadowDelete(shadow_);
  }

  void Set(const State& state, const Layout& layout);
  // The marks are wiped only after a success; after a failure they stay for the next attempt.
  BOOL Validate() {
    if (!pipeline_->PipeStateValidate()) return FALSE;
    in_.dirty = in_.matricesDirty = in_.worldDirty = fog_.changes = stages_.changes = stages_.stageChanges =
        depth_.dirty = 0;
    return TRUE;
  }
  // From vertices that lie one behind the other.
  host::DrawnTriangle Draw(host::Board& board, const std::vector<uint32_t>& vertices);

  // Null: none.
  void SetShader(const shader::Shader* code, const shader::Constants& constants);
  void SetElements(const std::vector<D3DVERTEXELEMENT9>& elements);

 private:
  template <class Value>
  static void Put(Value* to, const Value& value, uint32_t* dirty, uint32_t mark) {
    // An equal value leaves no mark, which is what lets the test see whether a mark is enough for
    // what depends on it. Bytes are compared, so going from 0.0 to -0.0 counts as a change. Both
    // arguments must have exactly the same type, hence the conversions at some of the calls.
    if (memcmp(to, &value, sizeof(value)) == 0) return;
    *to = value;
    *dirty |= mark;
  }
  void SetVertexState(const State& state);
  void SetFog(const State& state);
  void SetLights(const State& state);
  void SetStages(const State& state);

  CPdev* pdev_;
  CHw3dShadow* shadow_;
  std::unique_ptr<ContextConstants> constants_{new ContextConstants};
  StageSummary stages_ = {};
  VertexFog fog_ = {};
  DepthStencilFacts depth_;
  VertexState in_ = {};
  DrawSetup setup_;
  std::unique_ptr<CPipelineState> pipeline_;
  std::vector<D3DVERTEXELEMENT9> elements_;
};

// Only stores values and marks; Validate has to follow before Draw sees any of it. A shader set
// earlier stays in place.
void Context::Set(const State& state, const Layout& layout) {
  SetVertexState(state);
  SetFog(state);
  SetLights(state);
  SetStages(state);
  SetElements(layout.elements);
}

void Context::SetElements(const std::vector<D3DVERTEXELEMENT9>& elements) {
  auto same = [](const D3DVERTEXELEMENT9& a, const D3DVERTEXELEMENT9& b) { return memcmp(&a, &b, sizeof(a)) == 0; };
  // Lists of different lengths are unequal too, as both ends are given.
  if (std::equal(elements_.begin(), elements_.end(), elements.begin(), elements.end(), same)) return;
  elements_ = elements;
  if (in_.declaration) pipeline_->Shaders().VsDeclDelete(in_.declaration);
  // The next odd handle, never zero, which stands for none: 0 gives 3, 3 gives 5, 15 gives 1. A
  // new declaration thus has another handle than the one just deleted.
  in_.declaration = (in_.declaration + 2) % 16 | 1;
  ASSERT_EQ(pipeline_->Shaders().VsDeclCreate(in_.declaration, elements_.data(), elements_.size()), 0);
  in_.dirty |= kVertexDeclaration;
}

void Context::SetVertexState(const State& state) {
  VertexFlags flags = in_.flags;
  VertexModes modes = in_.modes;
  // The copies are changed by one setter at a time and then stored whole. As what went before is
  // stored already, only the bits just set can differ, and they get their own mark: switching the
  // lighting marks kVertexLighting and nothing else.
  auto change = [&](uint32_t mark, auto set) {
    set();
    Put(&in_.flags, flags, &in_.dirty, mark);
    Put(&in_.modes, modes, &in_.dirty, mark);
  };
  change(kVertexLighting, [&] { flags.lighting = state.lighting; });
  change(kVertexLocalViewer, [&] { flags.localViewer = state.localViewer; });
  change(kVertexNormalise, [&] { flags.normalise = state.normalise; });
  change(kVertexColourSources, [&] {
    modes.diffuseSource = state.diffuseSource;
    modes.specularSource = state.specularSource;
    modes.ambientSource = state.ambientSource;
    modes.emissiveSource = state.emissiveSource;
  });
  change(kVertexBlend, [&] {
    flags.indexedMatrices = state.indexed;
    // Tweening is 4 and a single matrix chosen by index is 5. Otherwise the number is that of the
    // weights, from 0 for one matrix to 3 for four.
    modes.blend = state.tweened ? 4 : state.indexed && state.matrices == 1 ? 5 : state.matrices - 1;
  });
  change(kVertexPoints, [&] { flags.pointScale = state.pointScale; });
  change(kVertexPrimitive, [&] { modes.primitive = state.points ? 1 : 5; });
  change(kVertexFill, [&] { modes.fill = state.trianglesAsPoints ? kFillPoints : kFillSolid; });
  // One bit for each plane, from the lowest: three planes give 7, none gives 0.
  change(kVertexClipPlanes, [&] { modes.clipPlanes = (1u << state.clipPlanes.size()) - 1; });

  auto put = [&](auto* to, auto value, uint32_t mark) { Put(to, value, &in_.dirty, mark); };
  // Planes beyond the count keep their old values and are switched off by their bit alone.
  for (uint32_t i = 0; i < state.clipPlanes.size(); ++i)
    put(&in_.clipPlanes[i], VecOf(state.clipPlanes[i]), kVertexClipPlanes);
  put(&in_.tweenFactor, state.tweenFactor, kVertexBlend);
  put(&in_.pointSize, state.pointSize, kVertexPoints);
  put(&in_.pointMin, state.pointMin, kVertexPoints);
  put(&in_.pointMax, state.pointMax, kVertexPoints);
  for (int i = 0; i < 3; ++i) put(&in_.pointScales[i], state.pointScales[i], kVertexPoints);
  put(&in_.slopeBias, state.slopeBias, kVertexDepthBias);
  put(&in_.depthBias, state.depthBias, kVertexDepthBias);
  put(&in_.minZ, state.viewport.minZ, kVertexDepthRange);
  put(&in_.maxZ, state.viewport.maxZ, kVertexDepthRange);

  Put(&in_.view, MatrixOf(state.view), &in_.matricesDirty, kMatrixView);
  Put(&in_.projection, MatrixOf(state.projection), &in_.matricesDirty, kMatrixProjection);
  // Matrices have a mark each in worldDirty; those beyond the state's count keep what an earlier
  // state put there.
  for (uint32_t i = 0; i < state.world.size(); ++i)
    Put(&in_.world[i], MatrixOf(state.world[i]), &in_.worldDirty, 1u << i);
  // The marks of single matrices do not show in dirty, so one common mark there announces them.
  if (in_.worldDirty) in_.dirty |= kVertexWorld;

  const auto& port = state.viewport;
  const ContextRect viewport = {int32_t(port.x), int32_t(port.y), int32_t(port.width), int32_t(port.height)};
  // The viewport and the scale reach the pipeline through the pointer in in_.depthFacts, and are
  // marked in that structure and not in in_.dirty.
  Put(&depth_.viewport, viewport, &depth_.dirty, kDepthFactsViewport);
  Put(&depth_.scaleX, state.pixelScale, &depth_.dirty, kDepthFactsScale);
  Put(&depth_.scaleY, state.pixelScale, &depth_.dirty, kDepthFactsScale);
}

void Context::SetFog(const State& state) {
  VertexFog fog = fog_;
  fog.table = state.tableFogByW ? kTableByW : kTableByPixel;
  // Fog from the table by w excludes fog at the vertices, whatever the state asks for there. The
  // mode is then 0 too.
  fog.isOn = !state.tableFogByW && state.vertexFog != composed::kNoFog;
  fog.near = state.fogNearW;
  fog.far = state.fogFarW;
  fog.mode = fog.isOn ? state.vertexFog : 0;
  fog.isByRange = state.rangeFog;
  fog.start = state.fogStart;
  fog.end = state.fogEnd;
  fog.density = state.fogDensity;
  // The mark lies inside the structure that is being replaced. This works because fog began as a
  // copy, with the marks so far, and because Put sets the new mark after the assignment, which
  // would otherwise wipe it.
  Put(&fog_, fog, &fog_.changes, 1);
}

void Context::SetLights(const State& state) {
  for (uint32_t i = 0; i < kMostLights; ++i) {
    // Lights are known by i + 1, since 0 means that the place is empty. The places after the last
    // light are emptied, or lights of an earlier state would go on shining.
    const uint32_t enabled = i < state.lights.size() ? i + 1 : 0;
    Put(&in_.enabledLights[i], enabled, &in_.dirty, kVertexLights);
    if (!enabled) continue;
    const composed::Light& from = state.lights[i];
    Light light = {};
    light.type = from.type;
    light.diffuse = VecOf(from.diffuse);
    light.specular = VecOf(from.specular);
    light.ambient = VecOf(from.ambient);
    light.position = VecOf(from.position);
    light.direction = VecOf(from.direction);
    light.range = from.range;
    light.falloff = from.falloff;
    for (int k = 0; k < 3; ++k) light.attenuation[k] = from.attenuation[k];
    // The angles span the whole cone, while the angle to its axis is only half of that.
    light.innerCosine = std::cos(from.theta / 2);
    light.outerCosine = std::cos(from.phi / 2);
    // Put compares with what is there, so a light used for the first time needs an entry. Entries
    // stay when a light is switched off, and if it returns unchanged only its place in
    // enabledLights is marked.
    if (!in_.lights.Find(enabled)) in_.lights.Set(enabled, {});
    Put(in_.lights.Find(enabled), light, &in_.dirty, kVertexLights);
  }
  // Stored without a mark of its own: another number of lights also changes an entry of
  // enabledLights, which has marked kVertexLights by now.
  in_.flags.lights = std::min<size_t>(state.lights.size(), kMostLights);
  const composed::Material& from = state.material;
  Material material = {VecOf(from.diffuse), VecOf(from.ambient), VecOf(from.specular), VecOf(from.emissive)};
  // The fourth component of the specular colour carries the power, in place of the alpha copied
  // above.
  material.specular.w = from.power;
  Put(&in_.material, material, &in_.dirty, kVertexMaterial);
  // The order here is that of the registers from kConstMaterial on. These constants are handed
  // over each time, whether or not the material was marked as changed.
  const Vec4 colours[] = {material.diffuse, material.ambient, material.specular, material.emissive};
  for (uint32_t i = 0; i < kConstsOfMaterial; ++i)
    ShaderConstSet(&constants_->fixedFunction, kConstMaterial + i, colours[i]);
  Put(&in_.ambient, VecOf(state.ambient), &in_.dirty, kVertexAmbient);
}

void Context::SetStages(const State& state) {
  StageSummaryFlags flags = stages_.flags;
  // Both colours are present in whatever Layout builds.
  flags.diffuse = flags.specular = 1;
  flags.eyeVector = state.hasEyeVector;
  flags.eyeVectorInRows = state.eyeVectorInRows;
  flags.cubeByRows = state.cubeByRows;
  // The flags are stored in one piece, so a change of any of them sets all three marks.
  Put(&stages_.flags, flags, &stages_.changes, kSummaryEyeVector | kSummaryEyeVectorInRows | kSummaryCubeByRows);
  for (int i = 0; i < 3; ++i) Put(&stages_.eyeVector[i], state.eyeVector[i], &stages_.changes, kSummaryEyeVector);
  Put(&stages_.count, uint32_t(state.stages.size()), &stages_.stageChanges, kSummaryCount);
  for (uint32_t i = 0; i < state.stages.size(); ++i) {
    const composed::Stage& from = state.stages[i];
    StageInputs& stage = stages_.stages[i];
    StageWord word = {};
    word.coordinateSet = word.coordinateIndex = i;
    word.transformCount = from.transformCount;
    word.isProjected = from.projected;
    word.isCube = from.cubeSize != 0;
    // Repeats the same source in four groups of four bits, one for each coordinate: 2 becomes
    // 0x2222.
    word.sources = from.generation * 0x1111;
    Put(&stage.word, word, &stages_.stageChanges, kSummaryCoordinates | kSummaryTransform | kSummarySources);
    Put(&stage.levelScale, composed::CubeScale(from.cubeSize), &stages_.stageChanges, kSummaryScale);
    // The matrix of a stage lives in in_ and has its mark there, one bit for each stage, not among
    // the stage changes.
    Put(&in_.texture[i], MatrixOf(from.matrix), &in_.matricesDirty, kMatrixTexture0 << i);
  }
}

void Context::SetShader(const shader::Shader* code, const shader::Constants& constants) {
  CVertexShaders& shaders = pipeline_->Shaders();
  if (!code && !in_.function) return;
  // The old function has to be deleted before the new one is created, since both use the same
  // handle, 5. For the same reason the handle does not betray a change, and the mark has to.
  if (in_.function) shaders.VsFunctionDelete(in_.function);
  in_.dirty |= kVertexFunction;
  in_.function = 0;
  if (!code) return;

  const std::vector<uint32_t> tokens = code->Tokens();
  const uint32_t bytes = 4 * tokens.size();
  host::Process& process = host::Process::Current();
  // Two words go ahead of the tokens, of which the second holds their length in bytes.
  auto* block = static_cast<uint32_t*>(process.Allocate(8 + bytes));
  block[1] = bytes;
  memcpy(block + 2, tokens.data(), bytes);
  CShaderSource source;
  ASSERT_TRUE(source.ReadFunction(block));
  // The block is gone before VsFunctionCreate gets the source, so ReadFunction has to have taken
  // what it needs by then.
  process.Free(block);
  in_.function = 5;
  ASSERT_EQ(shaders.VsFunctionCreate(in_.function, source), 0);
  ShaderConstLoad(&constants_->shaders, 0, constants.size(), constants.data());
  // Constants that the shader defines itself are loaded after those of the application, so they
  // win where both name the same register.
  for (const HwConstRecord& record : shaders.VsFunctionFind(in_.function)->constants)
    ShaderConstLoad(&constants_->shaders, record.constantRegister, 1, record.value);
  in_.dirty |= kVertexConstants;
}

// Takes the fetch words that the last Validate left in setup_, puts them into the shadow, emits
// the state and then sends three words that start the drawing. The board's triangle comes back
// with the components that the program does not write set to zero.
host::DrawnTriangle Context::Draw(host::Board& board, const std::vector<uint32_t>& data) {
  VertexFetchBlock& block = shadow_->vertices;
  block.elementCount = setup_.elements;
  for (uint32_t i = 0; i < setup_.elements; ++i) {
    const VertexFetch fetch = std::bit_cast<VertexFetch>(setup_.fetchWords[i]);
    // The fields are packed anew, from the offset at bit 4 up to the ones at bit 26. Bit 31 marks
    // the last element, which tells where the list ends.
    block.elements[i] = fetch.offset << 4 | fetch.conversion << 12 | fetch.input << 16 | fetch.mask << 22 |
                        fetch.ones << 26 | (i + 1 == setup_.elements ? 1u << 31 : 0);
  }
  block.primitive = 0x305C;
  shadow_->dirty[0].groups[0] |= kGroupElements | kGroupPrimitive;
  EngineStateEmit(pdev_->engineState, shadow_, 0, 0);
  // The board gets the plain address of the array, in 32 bits, so data must stay alive until the
  // flush is through.
  const uint32_t first = reinterpret_cast<uint32_t>(data.data()), end = first + 4 * data.size();
  // The first word holds the words of one vertex, less one, from bit 17 on: 48 words for three
  // vertices give 15. The end address lies just behind the data.
  const uint32_t frame[] = {0x17000001 | (data.size() / 3 - 1) << 17, first, end};
  std::copy_n(frame, 3, pdev_->indirectBuffer->Reserve(3));
  DmaFlush(pdev_->indirectBuffer);
  const auto triangles = board.TakeTriangles();
  EXPECT_EQ(triangles.size(), 1u);
  // EXPECT_EQ does not leave the function, so this keeps triangles[0] from being read when there
  // is none.
  if (triangles.size() != 1) return {};
  // What no program writes is what the last one has left.
  const CHwProgram& program = *shadow_->programs.programs[kVertexProgram];
  const host::chip::VertexProgram written(program.image->words, program.imageBytes / sizeof(HwInstruction));
  host::DrawnTriangle drawn = triangles[0];
  // Without this, a leftover from another program would make two equal draws differ in the
  // comparison of bytes.
  for (auto& vertex : drawn)
    for (uint32_t i = 0; i < 4 * vertex.size(); ++i)
      if (!(written.Writes(i / 4) >> i % 4 & 1)) vertex[i / 4][i % 4] = 0;
  return drawn;
}

class PipelineState : public testing::Test {
 protected:
  PipelineState() {
    // A constructor cannot give up a test with ASSERT, and without a running session the members
    // below would have nothing to work on.
    if (!session.Load() || !session.EnableHead(0) || !session.heads[0]->EnableSurface()) abort();
    lock.emplace(session.Pdev()->adapter);
    // Throws away what starting up may have drawn, so that Draw finds just its own triangle.
    session.board.TakeTriangles();
  }
  ~PipelineState() override {
    // The lock refers to the adapter, so it is released before the session is unloaded.
    lock.reset();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }

  Session session;
  // Optional, because there is no adapter to lock until Load has succeeded.
  std::optional<CDevLockGuard> lock;
};

// What an application changes between two draws: a few of these, taken from another scene.
using Change = void (*)(composed::Scene&, const composed::Scene&);
// A failure names changes by their place in this list. Inserting one in the middle renumbers the
// rest and alters what a given seed plays.
constexpr Change kChanges[] = {
    [](composed::Scene& scene, const composed::Scene& other) { scene = other; },
    // Vertices and what depends on their layout.
    [](composed::Scene& scene, const composed::Scene& other) {
      // These go together, since Layout is built from them and the triangle has to hold what they
      // call for. Taken one by one, they could ask for weights or coordinates that do not fit the
      // vertices.
      State& to = scene.state;
      const State& from = other.state;
      scene.triangle = other.triangle;
      to.pretransformed = from.pretransformed;
      to.world = from.world;
      to.matrices = from.matrices;
      to.indexed = from.indexed;
      to.tweened = from.tweened;
      to.tweenedNormal = from.tweenedNormal;
      to.stages = from.stages;
      to.eyeVectorInRows = from.eyeVectorInRows;
      to.cubeByRows = from.cubeByRows;
      to.hasEyeVector = from.hasEyeVector;
    },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.world.back() = other.state.world.back(); },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.world[0] = other.state.world[0]; },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.view = other.state.view; },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.projection = other.state.projection; },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.tweenFactor = other.state.tweenFactor; },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.viewport = other.state.viewport; },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.pixelScale = other.state.pixelScale; },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.clipPlanes = other.state.clipPlanes; },
    [](composed::Scene& scene, const composed::Scene&) { scene.state.lighting = !scene.state.lighting; },
    [](composed::Scene& scene, const composed::Scene&) { scene.state.localViewer = !scene.state.localViewer; },
    [](composed::Scene& scene, const composed::Scene&) { scene.state.normalise = !scene.state.normalise; },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.lights = other.state.lights; },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.material = other.state.material; },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.ambient = other.state.ambient; },
    [](composed::Scene& scene, const composed::Scene& other) {
      // The four sources share one mark, kVertexColourSources.
      scene.state.diffuseSource = other.state.diffuseSource;
      scene.state.specularSource = other.state.specularSource;
      scene.state.ambientSource = other.state.ambientSource;
      scene.state.emissiveSource = other.state.emissiveSource;
    },
    [](composed::Scene& scene, const composed::Scene& other) {
      scene.state.vertexFog = other.state.vertexFog;
      scene.state.tableFogByW = other.state.tableFogByW;
      scene.state.rangeFog = other.state.rangeFog;
    },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.fogEnd = other.state.fogEnd; },
    [](composed::Scene& scene, const composed::Scene& other) {
      // Just the matrices of stages that both scenes have: the number of stages, and with it the
      // layout of the vertices, stays as it is.
      const size_t count = std::min(scene.state.stages.size(), other.state.stages.size());
      for (size_t i = 0; i < count; ++i) scene.state.stages[i].matrix = other.state.stages[i].matrix;
    },
    [](composed::Scene& scene, const composed::Scene& other) {
      scene.state.points = other.state.points;
      scene.state.trianglesAsPoints = other.state.trianglesAsPoints;
    },
    [](composed::Scene& scene, const composed::Scene& other) {
      scene.state.pointSize = other.state.pointSize;
      scene.state.pointScale = other.state.pointScale;
    },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.slopeBias = other.state.slopeBias; },
    [](composed::Scene& scene, const composed::Scene& other) { scene.state.depthBias = other.state.depthBias; },
};

TEST_F(PipelineState, VerticesComeOutAsTheFormulasSayWhateverWasSetBefore) {
  const uint32_t first = Given("SEED"), states = Given("CALLS", 500);
  std::mt19937 random(first);
  // This context lives through all the states and collects whatever is left over, while a fresh
  // one is made for each state to compare it with.
  auto old = std::make_unique<Context>(session.Pdev());
  uint32_t different = 0;
  composed::Scene scene(first);
  for (uint32_t i = 0; i < states && different < 10; ++i) {
    const composed::Scene other(first + i);
    std::string changes;
    // One or two changes, so that a forgotten mark is not hidden by many others that happen to
    // cause the same work.
    for (uint32_t k = 1 + random() % 2; k-- > 0;) {
      const uint32_t change = random() % std::size(kChanges);
      kChanges[change](scene, other);
      changes += ' ' + std::to_string(change);
    }
    const Layout layout(scene.state);
    // Both contexts go through the same steps with the same data, so what they draw may differ
    // only by their past.
    auto draw = [&](Context& context) {
      context.Set(scene.state, layout);
      EXPECT_TRUE(context.Validate()) << "state " << i;
      return context.Draw(session.board, layout.Data(scene.triangle));
    };
    // The old context draws first, after the fresh one of the round before has used the same
    // board.
    const host::DrawnTriangle drawn = draw(*old);
    Context fresh(session.Pdev());
    const host::DrawnTriangle expected = draw(fresh);
    const std::string differences = Differences(scene.state, scene.triangle, [&] { return drawn; });
    // Two separate checks: the formulas allow for rounding, whereas the two contexts have to agree
    // to the last bit. A state that passes the first and fails the second points at something left
    // over from earlier.
    if (differences.empty() && memcmp(&drawn, &expected, sizeof(drawn)) == 0) continue;
    ++different;
    ADD_FAILURE() << "state " << i << " after changes" << changes
                  << (differences.empty() ? ": a new context draws otherwise" : ":\n") << differences;
  }
}

// A vertex of sixteen elements, of any types.
struct AnyVertex {
  explicit AnyVertex(std::mt19937& random) {
    // Each element has 16 bytes to itself whatever its type, so a vertex is 256 bytes long and
    // element i starts at 16 * i. The types run from FLOAT1 to SHORT4.
    for (uint8_t i = 0; i < kElements; ++i)
      elements.push_back({0, uint16_t(16 * i), uint8_t(random() % 8), 0, D3DDECLUSAGE_TEXCOORD, i});
  }

  static constexpr uint32_t kElements = 16;
  using Data = std::array<std::array<uint32_t, 4>, kElements>;

  // Floats where there are any.
  Data Fill(std::mt19937& random) const {
    const shader::Inputs floats = shader::RandomInputs(random);
    Data data;
    memcpy(&data, &floats, sizeof(data));
    // The integer types take any bits, while random bits read as floats could be infinite or no
    // numbers at all.
    for (const D3DVERTEXELEMENT9& element : elements)
      if (element.Type > D3DDECLTYPE_FLOAT4)
        for (uint32_t& word : data[element.UsageIndex]) word = random();
    return data;
  }
  // What a shader finds in its input.
  shader::Vector Read(const Data& data, uint32_t i) const {
    // Components that the element does not have are filled from here: a FLOAT2 arrives as x, y, 0,
    // 1.
    shader::Vector input = {0, 0, 0, 1};
    uint8_t bytes[16];
    int16_t words[8];
    memcpy(bytes, &data[i], 16);
    memcpy(words, &data[i], 16);
    switch (const uint32_t type = elements[i].Type) {
      // In memory the bytes run blue, green, red, alpha, so red is the third one. 255 becomes 1.
      case D3DDECLTYPE_D3DCOLOR: return {bytes[2] / 255.0f, bytes[1] / 255.0f, bytes[0] / 255.0f, bytes[3] / 255.0f};
      case D3DDECLTYPE_UBYTE4: return {float(bytes[0]), float(bytes[1]), float(bytes[2]), float(bytes[3])};
      // Signed and not scaled: the word 0xFFFF arrives as -1.
      case D3DDECLTYPE_SHORT2: return {float(words[0]), float(words[1]), 0, 1};
      case D3DDECLTYPE_SHORT4: return {float(words[0]), float(words[1]), float(words[2]), float(words[3])};
      default: memcpy(&input, &data[i], 4 * (type + 1)); return input;
    }
  }

  std::vector<D3DVERTEXELEMENT9> elements;
};

// Between draws without one. The shader's own results are compared elsewhere: here it is inputs and constants that
// count.
TEST_F(PipelineState, ShadersFindTheirInputsAndConstants) {
  constexpr uint32_t kRounds = 60;
  Context context(session.Pdev());
  std::mt19937 random(1 + Given("SEED"));
  for (uint32_t round = 0; round < kRounds; ++round) {
    const composed::Scene scene(random());
    const Layout layout(scene.state);
    // Takes away the shader of the round before, so the fixed functions have to recover from it
    // before the next shader replaces them.
    context.SetShader(nullptr, {});
    context.Set(scene.state, layout);
    ASSERT_TRUE(context.Validate());
    const host::DrawnTriangle fixed = context.Draw(session.board, layout.Data(scene.triangle));
    ASSERT_EQ(Differences(scene.state, scene.triangle, [&] { return fixed; }), "") << "round " << round;

    shader::Shader code = shader::RandomShader(random, {.slots = 20 + random() % 60});
    // Each input gets a set of coordinates that no other has.
    uint32_t set = random();
    // The usage goes into the low bits and the set from bit 16 on. Counting up from a random
    // start, modulo 16, gives different sets to up to sixteen inputs, so a mix-up of registers and
    // elements cannot go unnoticed.
    for (auto& statement : code.statements)
      if (statement[0] == shader::kDcl) statement[1] = shader::kRegister | D3DDECLUSAGE_TEXCOORD | (set++ % 16) << 16;
    const shader::Constants constants = shader::RandomConstants(random);
    const AnyVertex vertex(random);
    // Replaces the declaration that Set made from the scene. The rest of the scene's state stays
    // in force under the shader.
    context.SetElements(vertex.elements);
    context.SetShader(&code, constants);
    ASSERT_TRUE(context.Validate());
    std::vector<uint32_t> data;
    std::array<shader::Inputs, 3> inputs;
    for (shader::Inputs& input : inputs) {
      const AnyVertex::Data own = vertex.Fill(random);
      for (const auto& element : own) data.insert(data.end(), element.begin(), element.end());
      // Repeats by hand what the pipeline has to work out: the declared set picks the element, and
      // the register number says which input receives it.
      for (const auto& statement : code.statements)
        if (statement[0] == shader::kDcl) input[statement[2] & 15] = vertex.Read(own, statement[1] >> 16 & 15);
    }
    const host::DrawnTriangle drawn = context.Draw(session.board, data);

    for (uint32_t i = 0; i < 3; ++i) {
      // The expected results come from running the tokens in software on the inputs as Read
      // decodes them.
      const shader::Results expected = Evaluate(code.Tokens(), code.layout, constants, inputs[i]);
      auto compare = [&](const shader::Result& result, uint32_t output) {
        // Components that the shader does not write are passed over. For the others Allows
        // decides, as the board need not round like the reference.
        for (uint32_t c = 0; c < 4; ++c)
          EXPECT_TRUE(!(result.mask >> c & 1) || result.numbers[c].Allows(drawn[i][output][c]))
              << "round " << round << ", output " << output << ", component " << c;
      };
      // The position is found in output 11 and the two colours in 1 and 2.
      compare(expected.position, 11);
      compare(expected.colours[0], 1);
      compare(expected.colours[1], 2);
    }
  }
}

}  // namespace
