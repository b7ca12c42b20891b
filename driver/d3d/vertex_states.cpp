/*
 * Stores what callers set for the vertex side of a draw, and for its targets and rectangles, in
 * CD3dRenderState, and marks what has changed. Nearly all setters compare first and return if
 * nothing differs; otherwise they store the value and raise a bit in the dirty mask of the part
 * concerned, so that repeated calls cost no later work. Some changes mark a second part:
 * projection and depth range reach the fog, and a window's move reaches the clip. Transforms all
 * find their matrix through PlaceOf, lights share keys of index + 1, and vertex sources go through
 * SetSource, which also keeps the masks of where they lie.
 */
#include <algorithm>
#include <bit>

#include "driver/d3d/contexts.h"
#include "driver/d3d/render_state.h"
#include "driver/d3d/state_blocks.h"
#include "driver/d3dbackend/pipeline_state.h"

namespace {

// Compares bits, not numbers: 0.0 and -0.0 differ, while a NaN equals its own copy. Padding would
// count too, so T should have none.
template <class T>
BOOL IsSame(const T& a, const T& b) {
  return !__builtin_memcmp(&a, &b, sizeof a);
}

// World matrices have two sets of numbers. More than kWorldMatrices: none.
uint32_t WorldIndex(uint32_t which) {
  if (which == D3DTRANSFORMSTATE_WORLD) return 0;
  // The subtraction is unsigned: a smaller number wraps to a huge one and fails the test. WORLD1
  // gives 1, since matrix 0 has its own number above.
  if (which - D3DTRANSFORMSTATE_WORLD1 < 3) return which - D3DTRANSFORMSTATE_WORLD1 + 1;
  // Wraps in the same way for numbers below D3DTS_WORLD, which puts them beyond kWorldMatrices,
  // where PlaceOf finds nothing.
  return which - D3DTS_WORLD;
}

// Where a matrix lies and which bits tell of its change. World matrices have theirs in worldDirty,
// the others in matricesDirty. A null matrix means that the number names none, and callers have to
// test for it before they write or mark.
struct MatrixPlace {
  Mat4* matrix;
  uint32_t worldDirty, matricesDirty;
};
MatrixPlace PlaceOf(VertexState* vertex, uint32_t which) {
  if (which == D3DTS_VIEW) return {&vertex->view, 0, kMatrixView};
  if (which == D3DTS_PROJECTION) return {&vertex->projection, 0, kMatrixProjection};
  const uint32_t texture = which - D3DTS_TEXTURE0;
  // Numbers below D3DTS_TEXTURE0 wrap and fail here, then go on to the world matrices.
  // D3DTS_TEXTURE0 + 2 gives matrix 2 and the bit kMatrixTexture0 << 2.
  if (texture < kTextureMatrices) return {&vertex->texture[texture], 0, kMatrixTexture0 << texture};
  const uint32_t world = WorldIndex(which);
  if (world < kWorldMatrices) return {&vertex->world[world], 1u << world, 0};
  return {};
}

void MarkMatrix(CD3dRenderState* state, const MatrixPlace& place) {
  state->vertex.worldDirty |= place.worldDirty;
  state->vertex.matricesDirty |= place.matricesDirty;
  // Raised for view, projection and texture matrices as well; only the two masks above tell which
  // matrix it was.
  state->vertex.dirty |= kVertexWorld;
  // Fog by depth has to know what a depth means.
  if (place.matricesDirty & kMatrixProjection) state->fog.dirty |= kFogParameters;
}

}  // namespace

// The kind indexes kClasses unchecked, so it has to be below kPrimitiveKinds.
void SetPrimitiveType(CD3dRenderState* state, uint32_t kind) {
  // Points, lines, triangles, quads.
  constexpr uint8_t kClasses[kPrimitiveKinds] = {0, 0, 1, 1, 1, 2, 2, 2, 2, 3, 3, 1, 2};
  const auto isPlainTriangles = [](uint32_t each) { return each >= kTriangleList && each <= kTriangleFan; };
  // Has to be worked out before the next line overwrites the previous kind. The range test needs
  // list, strip and fan to have neighbouring numbers.
  const BOOL isOtherOrder = isPlainTriangles(kind) && isPlainTriangles(state->streams.primitive);
  state->streams.primitive = state->vertex.modes.primitive = kind;
  state->streams.dirty |= kStreamPrimitive;
  if (isOtherOrder) return;  // of the same triangles' corners
  state->vertex.dirty |= kVertexPrimitive;
  // Changes within a class, such as between two kinds of class 1, leave the colour state alone.
  if (state->colour.primitiveClass != kClasses[kind]) {
    state->colour.primitiveClass = kClasses[kind];
    state->colour.dirty |= kColourPrimitiveClass;
  }
  D3dMarkCoordinates(state);
}

// ---- Transforms -----------------------------------------------------------------------------------------------------

void D3dSetTransform(CD3dRenderState* state, uint32_t which, CommandReader matrix) {
  const MatrixPlace place = PlaceOf(&state->vertex, which);
  if (!place.matrix) return;
  uint32_t(&to)[4][4] = reinterpret_cast<uint32_t(&)[4][4]>(*place.matrix);
  uint32_t differences = 0;
#pragma GCC unroll 4
  // The words come with k as the slow index but are stored under [i][k], so the matrix is
  // transposed on the way: word 1 goes to [1][0], word 4 to [0][1].
  for (uint32_t k = 0; k < 4; ++k) {
#pragma GCC unroll 4
    for (uint32_t i = 0; i < 4; ++i) {
      const uint32_t word = matrix.Word();
      // Gathers differing bits of all sixteen words, so one test after the loop decides. Each word
      // is read just once, and the value compared is the value stored.
      differences |= to[i][k] ^ word;
      to[i][k] = word;
    }
  }
  if (differences) MarkMatrix(state, place);
}

// Takes a matrix in the layout that the state keeps, so nothing is transposed, unlike in
// D3dSetTransform.
void D3dSetStoredTransform(CD3dRenderState* state, uint32_t which, const Mat4& matrix) {
  const MatrixPlace place = PlaceOf(&state->vertex, which);
  if (!place.matrix || IsSame(*place.matrix, matrix)) return;
  *place.matrix = matrix;
  MarkMatrix(state, place);
}

// Points into the state itself, or is null for a number without a matrix. Writing through it would
// leave no mark.
const Mat4* D3dStoredTransform(CD3dRenderState* state, uint32_t which) { return PlaceOf(&state->vertex, which).matrix; }

void D3dMultiplyTransform(CD3dRenderState* state, uint32_t which, const Mat4& matrix) {
  const MatrixPlace place = PlaceOf(&state->vertex, which);
  if (!place.matrix) return;
  // Vertices go through the new one first.
  Mat4MultiplyInPlace(place.matrix, matrix);
  // There is no comparison here: even a product with the identity counts as a change.
  MarkMatrix(state, place);
}

// ---- Lights and materials -------------------------------------------------------------------------------------------

static void SetMaterialConstants(CD3dRenderState* state, uint32_t first, const Material& material) {
  CShaderConstCache* constants = &state->constants.fixedFunction;
  __builtin_memcpy(&constants->values[first], &material, sizeof material);
  // The range is given by its first and last register, hence the - 1.
  ShaderConstMarkDirty(constants, first, first + kConstsOfMaterial - 1);
  state->vertex.dirty |= kVertexMaterial;
}

void D3dSetMaterial(CD3dRenderState* state, const Material& material) {
  if (IsSame(state->vertex.material, material)) return;
  state->vertex.material = material;
  SetMaterialConstants(state, kConstMaterial, material);
}

void D3dSetBackMaterial(CD3dRenderState* state, const Material& material) {
  // The back material has no copy in the vertex state as the front one has, so the constants
  // themselves serve for the comparison.
  if (__builtin_memcmp(&state->constants.fixedFunction.values[kConstBackMaterial], &material, sizeof material))
    SetMaterialConstants(state, kConstBackMaterial, material);
}

void D3dLightEnable(CD3dRenderState* state, uint32_t index, BOOL on) {
  VertexState& vertex = state->vertex;
  // Zero marks a free place in enabledLights, so lights are kept as index + 1: light 4 is stored
  // as 5. The index 0xFFFFFFFF wraps to 0 and is turned away below.
  const uint32_t light = index + 1;
  uint32_t* const end = vertex.enabledLights + kMostLights;
  uint32_t* const place = std::find(vertex.enabledLights, end, light);
  // Also returns when the light is already as wanted, which keeps a light from taking two places
  // and the count from drifting.
  if (!light || (place != end) == (on != 0)) return;
  if (on) {
    uint32_t* const free = std::find(vertex.enabledLights, end, 0u);
    // With all kMostLights places taken, the call has no effect. A light without stored data can
    // be enabled only for clients.
    if (free == end || (!vertex.lights.Find(light) && !vertex.flags.isClient)) return;
    *free = light;
    ++vertex.flags.lights;
  } else {
    *place = 0;
    // The place is emptied where it is and the others don't move up, so the list can have gaps.
    // The next light enabled takes the first one.
    --vertex.flags.lights;
  }
  vertex.dirty |= kVertexLights;
}

namespace {

// The key is index + 1, as in enabledLights, and callers keep 0 out.
void StoreLight(CD3dRenderState* state, uint32_t key, const Light& light) {
  if (Light* present = state->vertex.lights.Find(key)) {
    if (IsSame(*present, light)) return;
    *present = light;
  } else if (!state->vertex.lights.Set(key, light)) {
    // The light could not be stored, so nothing has changed and nothing is marked.
    return;
  }
  state->vertex.dirty |= kVertexLights;
}

}  // namespace

void D3dSetLightData(CD3dRenderState* state, uint32_t index, const Light& light) {
  const uint32_t key = index + 1;
  if (!key) return;
  Light stored = light;
  // What blocks hold has gone this way before.
  if (light.type == kLightSpot && !state->stateBlocks->isApplying) {
    float sine;
    // Until here the field holds the whole angle of the cone in radians, despite its name; from
    // here on, the cosine of half of it. An angle of 2.0944 becomes cos(1.0472), about 0.5.
    SineAndCosine(light.innerCosine * 0.5, &sine, &stored.innerCosine);
    SineAndCosine(light.outerCosine * 0.5, &sine, &stored.outerCosine);
  }
  StoreLight(state, key, stored);
}

void D3dSetClientLight(CD3dRenderState* state, uint32_t index, const Light& light) {
  constexpr double kDegree = 3.14159265358979323846 / 180;
  if (index + 1 == 0) return;
  Light stored = light;
  if (light.type == kLightSpot) {
    float sine;
    // Here the angle comes in degrees and is already measured from the axis, so it isn't halved:
    // 60 becomes 0.5, the same as 2.0944 radians in D3dSetLightData.
    SineAndCosine(light.innerCosine * kDegree, &sine, &stored.innerCosine);
    SineAndCosine(light.outerCosine * kDegree, &sine, &stored.outerCosine);
  }
  StoreLight(state, index + 1, stored);
}

// ---- Clip planes, depth range ---------------------------------------------------------------------------------------

void CtxSetClipPlane(CD3dRenderState* state, uint32_t index, const Vec4& plane) {
  if (index >= kClipPlanes || IsSame(state->vertex.clipPlanes[index], plane)) return;
  state->vertex.clipPlanes[index] = plane;
  state->vertex.dirty |= kVertexClipPlanes;
}

void D3dSetDepthRange(CD3dRenderState* state, float minZ, float maxZ) {
  // Compares numbers, unlike IsSame: -0.0 passes for 0.0, and a NaN counts as a change each time.
  if (state->depth.minZ == minZ && state->depth.maxZ == maxZ) return;
  state->depth.minZ = minZ;
  state->depth.maxZ = maxZ;
  state->depth.dirty |= kDepthRange;
  state->fog.dirty |= kFogParameters;
  if (state->vertex.flags.isClient) return;  // OpenGL programs say apart what becomes of their vertices' depths
  state->vertex.minZ = minZ;
  state->vertex.maxZ = maxZ;
  state->vertex.dirty |= kVertexDepthRange;
}

void D3dSetFogRange(CD3dRenderState* state, float nearW, float farW) {
  if (state->fog.nearW == nearW && state->fog.farW == farW) return;
  state->fog.nearW = nearW;
  state->fog.farW = farW;
  state->fog.dirty |= kFogParameters;
}

// ---- Vertex shaders -------------------------------------------------------------------------------------------------

namespace {

void LoadConstants(CD3dRenderState* state, const DevVector<HwConstRecord>& records) {
  for (const HwConstRecord& record : records)
    ShaderConstLoad(&state->constants.shaders, record.constantRegister, 1, record.value);
  // Marked only if there were records, as an empty list has written nothing.
  if (records.Size()) state->vertex.dirty |= kVertexConstants;
}

// Those that a shader defines. With older runtimes they become the application's. The declaration's come behind them.
void LoadFunctionConstants(CD3dRenderState* state, uint32_t handle) {
  const CHwProgram* program = state->vertexPrograms->Shaders().VsFunctionFind(handle);
  if (state->context->interfaceVersion >= kInterface9) {
    // The call is needed without a program too: null takes the place of the previous shader's
    // constants.
    ShaderConstSetOwn(&state->constants.shaders, program ? &program->constants : nullptr);
  } else if (program) {
    LoadConstants(state, program->constants);
  }
}

}  // namespace

HRESULT D3dSetVertexShader(CD3dRenderState* state, uint32_t handle) {
  VertexState& vertex = state->vertex;
  // Setting the same handle again must not load its constants again, or it would overwrite what
  // the application has put into those registers since.
  if (vertex.declaration == handle && vertex.function == handle) return 0;
  vertex.declaration = vertex.function = handle;
  vertex.dirty |= kVertexDeclaration | kVertexFunction;
  LoadFunctionConstants(state, handle);
  if (const CVertexDecl* declaration = state->vertexPrograms->Shaders().VsDeclFind(handle))
    LoadConstants(state, declaration->Constants());
  return 0;
}

// Changes the declaration alone. Its constants aren't loaded here, as they are in
// D3dSetVertexShader.
void D3dSetVertexShaderDecl(CD3dRenderState* state, uint32_t handle) {
  if (state->vertex.declaration == handle) return;
  state->vertex.declaration = handle;
  state->vertex.dirty |= kVertexDeclaration;
}

HRESULT D3dSetVertexShaderFunc(CD3dRenderState* state, uint32_t handle) {
  if (state->vertex.function == handle) return 0;
  // Tested before anything is stored, so a failing call leaves the present function in place.
  // Handle 0 is accepted and means no function.
  if (handle && !state->vertexPrograms->Shaders().HasFunction(handle)) return D3DERR_NOTFOUND;
  state->vertex.function = handle;
  state->vertex.dirty |= kVertexFunction;
  LoadFunctionConstants(state, handle);
  return 0;
}

void VertexInputDescCopy(CD3dRenderState* state, const ClientVertexInput& input) {
  if (state->vertex.input == input) return;
  state->vertex.input = input;
  state->vertex.dirty |= kVertexDeclaration | kVertexFunction;
}

// ---- Vertex sources -------------------------------------------------------------------------------------------------

namespace {

// The same bit stands for a source in dirty, inBuffers and inCall. If stream 2 goes from a buffer
// to user memory, bit 4 leaves inBuffers and enters inCall.
void SetSource(StreamState* streams, VertexSource* field, const VertexSource& source, uint32_t bit) {
  if (*field == source) return;
  *field = source;
  streams->dirty |= bit;
  streams->inBuffers = source.kind == kSourceBuffer ? streams->inBuffers | bit : streams->inBuffers & ~bit;
  streams->inCall =
      source.kind == kSourceUser || source.kind == kSourceCall ? streams->inCall | bit : streams->inCall & ~bit;
}

}  // namespace

void CtxSetStreamSource(CD3dRenderState* state, uint32_t stream, const VertexSource& source) {
  if (stream >= kVertexStreams) return;
  SetSource(&state->streams, &state->streams.streams[stream], source, 1u << stream);
}

void CtxSetIndexSource(CD3dRenderState* state, const VertexSource& source) {
  SetSource(&state->streams, &state->streams.indices, source, kStreamIndices);
}

void D3dForgetCallSources(CD3dRenderState* state) {
  // Walks a copy of the mask, because the setters below change inCall itself. Each step drops the
  // lowest bit: 0b101 gives stream 0, then stream 2.
  for (uint32_t bits = state->streams.inCall; bits; bits &= bits - 1) {
    const uint32_t i = std::countr_zero(bits);
    // Relies on kStreamIndices lying above the bits of all streams: whatever isn't a stream is
    // taken for the indices.
    if (i < kVertexStreams) CtxSetStreamSource(state, i, {});
    else CtxSetIndexSource(state, {});
  }
}

void D3dSetDrawOffsets(CD3dRenderState* state, const DrawOffsets& offsets) {
  state->streams.offsets = offsets;
  // Marked without a comparison, so each call counts as a change.
  state->streams.dirty |= kStreamOffsets;
}

// ---- Targets and rectangles -----------------------------------------------------------------------------------------

void D3dSetColourTarget(CD3dRenderState* state, uint32_t handle) {
  // Only the handle is compared. Another surface behind the same handle goes unnoticed here.
  if (state->colour.target.handle == handle) return;
  state->colour.target.handle = handle;
  state->colour.dirty |= kColourTarget;
}

void D3dSetDepthTarget(CD3dRenderState* state, uint32_t handle) {
  if (state->depth.target.handle == handle) return;
  state->depth.target.handle = handle;
  state->depth.dirty |= kDepthTarget;
}

namespace {

void SetRect(CD3dRenderState* state, ContextRect* field, const ContextRect& rect, uint32_t dirty) {
  if (*field == rect) return;
  *field = rect;
  state->depth.dirty |= dirty;
}

}  // namespace

void CtxSetScissorRects(CD3dRenderState* state, const ContextRect& rect) {
  SetRect(state, &state->depth.viewport, rect, kDepthViewport);
}
void CtxSetViewportRect(CD3dRenderState* state, const ContextRect& rect) {
  SetRect(state, &state->depth.clip, rect, kDepthClip);
}
// Shares kDepthClip with depth.clip, so a change of either rectangle raises the same mark.
void CtxSetRectList(CD3dRenderState* state, const ContextRect& rect) {
  SetRect(state, &state->depth.scissor, rect, kDepthClip);
}
// Gives depth.viewport and depth.clip the same rectangle. Each is compared on its own, so only the
// one that differs is marked.
void D3dSetViewport(CD3dRenderState* state, const ContextRect& rect) {
  CtxSetScissorRects(state, rect);
  CtxSetViewportRect(state, rect);
}
void CtxSetWindow(CD3dRenderState* state, int32_t x, int32_t y) {
  if (state->depth.windowX == x && state->depth.windowY == y) return;
  state->depth.windowX = x;
  state->depth.windowY = y;
  // The clip is marked though no rectangle has changed: the window's position alone is reason
  // enough to work it out again.
  state->depth.dirty |= kDepthWindow | kDepthClip;
}
