// The current state of a Direct3D context. Setters compare with what is there, store what translators want and mark it;
// D3dValidateAndEmit (validation.h) brings what is marked to the engine.
//
// Everything here runs under the device lock.
#pragma once

#include "driver/d3d/command_reader.h"
#include "driver/d3d/pixel/stage_state.h"
#include "platform/d3d.h"

class CD3dContext;
class CPipelineState;
class CShaderManager;
class CStateBlockSet;
class CVertexPipeline;

// CD3dContext::interfaceVersion.
enum D3dInterface : uint32_t { kInterface7 = 3, kInterface8 = 4, kInterface9 = 5 };

// As draws and emitters number primitives. Draw commands of newer runtimes use 1 to 3 and 5 to 7.
enum PrimitiveKind : uint32_t {
  kPixelPoints,  // single pixels, whatever size is set
  kPointList,
  kLineList,
  kLineStrip,
  kLineLoop,
  kTriangleList,
  kTriangleStrip,
  kTriangleFan,
  kEdgeFan,        // with edge flags for the whole fan
  kQuadList,
  kQuadStrip,
  kIndexedLines,   // as old runtimes send them
  kEdgeTriangles,  // three indices and edge flags each
  kPrimitiveKinds
};

// ---- Vertex sources -------------------------------------------------------------------------------------------------

enum SourceKind : uint32_t {
  kNoSource,
  kSourceBuffer,
  kSourceUser,  // the program's memory, which may go at any time
  kSourceCall,  // memory that the runtime keeps for as long as the call runs
  kSourceClient,  // a buffer of the OpenGL client: it is taken away before it goes
};

struct VertexSource {
  uint32_t kind = kNoSource;  // SourceKind
  uint32_t address = 0;       // handle of a buffer, or an address
  uint32_t stride = 0;
  uint32_t offset = 0;        // in the buffer
  uint32_t size = 0;          // bytes at the address; buffers know theirs
  uint32_t engineAddress = 0;  // of a client's buffer, with the space in bits 0-1; 0: the engine doesn't reach it

  bool operator==(const VertexSource&) const = default;
};

inline constexpr uint32_t kVertexStreams = 8, kMostStride = 65534;

// Where vertex 0 of a draw lies in its streams: a number of whole vertices, and bytes in addition.
struct DrawOffsets {
  uint32_t bytes = 0;
  int32_t vertices = 0;

  bool operator==(const DrawOffsets&) const = default;
};

// StreamState::dirty. Bits 0-7: the streams.
enum StreamDirty : uint32_t {
  kStreamAll = 0xFF,
  kStreamIndices = 1u << 8,
  kStreamPrimitive = 1u << 9,
  kStreamOffsets = 1u << 10,
};

struct StreamState {
  uint32_t dirty = 0;  // StreamDirty
  uint32_t primitive = kPrimitiveKinds;
  VertexSource streams[kVertexStreams] = {};
  VertexSource indices = {};
  // Which of them are buffers, and which go with the call. Bits as in StreamDirty.
  uint32_t inBuffers = 0, inCall = 0;
  DrawOffsets offsets = {};
};

// ---- The state ------------------------------------------------------------------------------------------------------

inline constexpr uint32_t kRenderStates = 257;

class CD3dRenderState : public DevObject {
 public:
  CD3dRenderState();
  ~CD3dRenderState();
  CD3dRenderState(const CD3dRenderState&) = delete;
  CD3dRenderState& operator=(const CD3dRenderState&) = delete;

  CD3dContext* context = nullptr;
  CStateBlockSet* stateBlocks = nullptr;  // owned

  uint32_t values[kRenderStates] = {};    // as the runtime sent them last
  uint32_t overridden[(kRenderStates + 31) / 32] = {};  // a bit for each state that may not be set

  ColourOutputState colour;
  ColourOutputFacts colourFacts;
  DepthStencilState depth;
  DepthStencilFacts depthFacts;
  FogState fog;
  VertexFog vertexFog = {};
  D3dStateShadow pixel;
  StageSummary units = {};
  VertexState vertex;
  DrawSetup setup;
  StreamState streams;
  ContextConstants constants;

  // Owned.
  CVertexPipeline* pipeline = nullptr;
  CPipelineState* vertexPrograms = nullptr;
  CShaderManager* pixelPrograms = nullptr;
  uint32_t hasUnboundTarget = FALSE;  // and so has the last validation
  uint32_t hasFailed = FALSE;         // the last validation did: nothing is drawn
};

// FALSE: there is no memory. The context has its record, and whatever is drawn into.
BOOL D3dRenderStateInit(CD3dRenderState* state, CD3dContext* context);

void D3dSetRenderState(CD3dRenderState* state, uint32_t which, uint32_t value);
// So many pairs of a state and its value.
void D3dSetRenderStates(CD3dRenderState* state, CommandReader records, uint32_t count);

// Of an A8R8G8B8: red, green, blue, alpha.
Vec4 ColourToFloats(uint32_t colour);

// ---- Texture stages -------------------------------------------------------------------------------------------------

void D3dMarkStage(CD3dRenderState* state, uint32_t stage, uint32_t dirty);
// Call this when points may become squares, or no longer: the engine then takes projected coordinates otherwise, and
// the state's words have to be made anew.
void D3dMarkCoordinates(CD3dRenderState* state);
// Points have another size. Those in place of triangles are squares only if that isn't 1.
inline void D3dMarkPoints(CD3dRenderState* state) {
  state->vertex.dirty |= kVertexPoints;
  if (state->vertex.modes.fill == kFillPoints) D3dMarkCoordinates(state);
}
// D3DTSS_TEXTUREMAP is the texture. Stages and states that aren't there are ignored.
void D3dSetTextureStageState(CD3dRenderState* state, uint32_t stage, uint32_t which, uint32_t value);
uint32_t D3dTextureStageState(const CD3dRenderState& state, uint32_t stage, uint32_t which);
void D3dSetTexture(CD3dRenderState* state, uint32_t stage, uint32_t handle);

void D3dSetPixelShader(CD3dRenderState* state, uint32_t handle);
void D3dSetPixelShaderConstants(CD3dRenderState* state, uint32_t first, uint32_t count, const Vec4* values);

// ---- Vertices -------------------------------------------------------------------------------------------------------

void SetPrimitiveType(CD3dRenderState* state, uint32_t kind);

// Transforms by Direct3D's numbers; others than the known ones are ignored. The matrix is the application's.
void D3dSetTransform(CD3dRenderState* state, uint32_t which, CommandReader matrix);
// The same with the matrix in the form that the state keeps.
void D3dSetStoredTransform(CD3dRenderState* state, uint32_t which, const Mat4& matrix);
const Mat4* D3dStoredTransform(CD3dRenderState* state, uint32_t which);
void D3dMultiplyTransform(CD3dRenderState* state, uint32_t which, const Mat4& matrix);

void D3dSetMaterial(CD3dRenderState* state, const Material& material);
void D3dSetBackMaterial(CD3dRenderState* state, const Material& material);  // of the OpenGL client
void D3dLightEnable(CD3dRenderState* state, uint32_t index, BOOL on);
void D3dSetLightData(CD3dRenderState* state, uint32_t index, const Light& light);
// Of the OpenGL client: in eye space, with angles in degrees from the middle of the cone.
void D3dSetClientLight(CD3dRenderState* state, uint32_t index, const Light& light);
void CtxSetClipPlane(CD3dRenderState* state, uint32_t index, const Vec4& plane);
void D3dSetDepthRange(CD3dRenderState* state, float minZ, float maxZ);
void D3dSetFogRange(CD3dRenderState* state, float nearW, float farW);

HRESULT D3dSetVertexShader(CD3dRenderState* state, uint32_t handle);
void D3dSetVertexShaderDecl(CD3dRenderState* state, uint32_t handle);
HRESULT D3dSetVertexShaderFunc(CD3dRenderState* state, uint32_t handle);

// What vertices of the OpenGL client have.
void VertexInputDescCopy(CD3dRenderState* state, const ClientVertexInput& input);

void CtxSetStreamSource(CD3dRenderState* state, uint32_t stream, const VertexSource& source);
void CtxSetIndexSource(CD3dRenderState* state, const VertexSource& source);
// What came with the call may be gone before the next one.
void D3dForgetCallSources(CD3dRenderState* state);
void D3dSetDrawOffsets(CD3dRenderState* state, const DrawOffsets& offsets);

// ---- Targets and rectangles -----------------------------------------------------------------------------------------

void D3dSetColourTarget(CD3dRenderState* state, uint32_t handle);
void D3dSetDepthTarget(CD3dRenderState* state, uint32_t handle);
// Sets both of the following.
void D3dSetViewport(CD3dRenderState* state, const ContextRect& rect);
// The rectangle that vertices are scaled to.
void CtxSetScissorRects(CD3dRenderState* state, const ContextRect& rect);
// The rectangle that draws and clears are cut to.
void CtxSetViewportRect(CD3dRenderState* state, const ContextRect& rect);
// The scissor's rectangle.
void CtxSetRectList(CD3dRenderState* state, const ContextRect& rect);
// Of the OpenGL client: where its window lies. Vertices, viewport and scissor count from there.
void CtxSetWindow(CD3dRenderState* state, int32_t x, int32_t y);
inline void D3dSetWindowBottom(CD3dRenderState* state, int32_t y) {
  if (state->vertex.windowBottom == y) return;
  state->vertex.windowBottom = y;
  state->vertex.dirty |= kVertexPattern;
}

// ---- Marks ----------------------------------------------------------------------------------------------------------

void D3dStateMarkAllDirty(CD3dRenderState* state);
// The view changed, or is about to go.
void D3dStateNotifySurface(CD3dRenderState* state, const CSurfaceView* view);
