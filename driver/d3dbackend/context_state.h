// What a Direct3D context has set, in groups, and what the translators of one group hand on to those behind them.
//
// Marks name what has to be made anew, not what was set: whoever changes a state marks all that is made of it, and
// whoever makes something goes by its own mark alone. Numbers are those of Direct3D unless a comment says otherwise.
#pragma once

#include "driver/core/containers.h"
#include "driver/core/vectors.h"
#include "driver/shaders/pipe_inputs.h"
#include "driver/shaders/shader_constants.h"
#include "platform/client.h"

class CSurfaceView;

// A view in one of the three tables of the context's D3dLocalRecord. Handle 0: none.
struct ViewHandle {
  uint32_t kind = 1;
  uint32_t handle = 0;

  bool operator==(const ViewHandle&) const = default;
};

// Left, top and size, as viewports have them.
struct ContextRect {
  int32_t x, y, width, height;

  bool operator==(const ContextRect&) const = default;
};

// Bits 0 and 1-3 of the antialiasing mode: 1 and 1 are the fragment form.
constexpr bool IsFragmentForm(uint32_t antialiasingMode) { return (antialiasingMode & 15) == 3; }

// ---- Colour output --------------------------------------------------------------------------------------------------

// What is made of the two groups for surfaces. Their marks have one numbering.
enum TargetPart : uint32_t {
  kTargetColours = 1u << 0,      // the bound surfaces
  kTargetDepths = 1u << 1,
  kTargetScale = 1u << 2,        // whether the engine draws into larger companions
  kTargetOrigin = 1u << 3,
  kTargetPlaces = 1u << 4,       // in the engine's slots
  kTargetClip = 1u << 5,
  kTargetWriteMask = 1u << 6,
  kTargetBlending = 1u << 7,
  kTargetBlendConstant = 1u << 8,
  kTargetRounding = 1u << 9,
  kTargetAlphaTest = 1u << 10,
  kTargetDepthTest = 1u << 11,
  kTargetStencil = 1u << 12,
  kTargetControl = 1u << 13,     // bits of the engine's control word
  kTargetEdges = 1u << 14,       // how edges are drawn, and the words that go by that
  kTargetViewport = 1u << 15,
  kTargetDepthRange = 1u << 16,
  // These two say which mask is in force.
  kTargetByEnables = 1u << 17,
  kTargetByPlanes = 1u << 18,
};

// By what was set.
enum ColourOutputDirty : uint32_t {
  kColourTarget = kTargetColours | kTargetScale | kTargetOrigin | kTargetPlaces | kTargetClip | kTargetWriteMask |
                  kTargetBlending | kTargetRounding | kTargetEdges,
  kColourDither = kTargetRounding | kTargetEdges,
  kColourWriteEnables = kTargetWriteMask | kTargetEdges | kTargetByEnables,  // excludes the next one
  kColourPlaneMask = kTargetWriteMask | kTargetEdges | kTargetByPlanes,
  kColourLogic = kTargetBlending | kTargetControl | kTargetEdges,
  kColourAntialias = kTargetScale | kTargetEdges,
  kColourAlphaTest = kTargetAlphaTest,
  kColourBlend = kTargetBlending | kTargetEdges,
  kColourBlendConstant = kTargetBlendConstant,
  kColourAntialiasingMode = kTargetScale | kTargetEdges,
  kColourPrimitiveClass = kTargetEdges,
};

struct ColourOutputState {
  uint32_t dirty = 0;                // ColourOutputDirty
  uint32_t antialiasingMode = 0;     // "AAMode" as the scene has it
  uint32_t primitiveClass = 0;       // 0 points, 1 lines, 2 triangles, 3 quads
  ViewHandle target;
  uint32_t dither = 0;
  uint32_t writeEnables = 15;        // a bit for each of red, green, blue, alpha
  uint32_t planeMask = 0xFFFFFFFF;   // pixel bits
  uint32_t logicOperation = 13;      // R2_COPYPEN
  uint32_t antialias = 0;            // 0 none, 2 in any order, 3 multisampling and sorted
  uint32_t alphaTest = 0, alphaReference = 0, alphaFunction = 8;
  uint32_t blend = 0, blendOperation = 1;
  uint32_t sourceBlend = 2, sourceBlendAlpha = 2, destinationBlend = 1, destinationBlendAlpha = 1;
  Vec4 blendConstant = {};           // red, green, blue, alpha
  uint32_t isClient = 0;             // of the OpenGL client
  uint32_t prefersWriteEnables = 0;  // a new target takes its mask from them, not from the plane mask
};

struct ColourOutputFacts {
  uint32_t dirty = 0;              // control has changed
  CSurfaceView* view = nullptr;    // bound
  uint32_t control = 0;            // bits 4-7 and 20 of the engine's control word
};

// ---- What the vertex side makes of everything -----------------------------------------------------------------------

enum VertexPart : uint32_t {
  kPartBinding = 1u << 0,        // declaration and shader
  kPartKey = 1u << 1,            // what programs are chosen by
  kPartVertexProgram = 1u << 2,
  kPartStageProgram = 1u << 3,
  // Constants.
  kPartViewport = 1u << 4,
  kPartDepthBias = 1u << 5,
  kPartPoints = 1u << 6,
  kPartFog = 1u << 7,
  kPartStages = 1u << 8,
  kPartPatterns = 1u << 9,
  kPartCamera = 1u << 10,        // view and projection as one matrix
  kPartProjection = 1u << 11,
  kPartTextureMatrices = 1u << 12,
  kPartClipPlanes = 1u << 13,
  kPartLights = 1u << 14,
  // Words of the engine and of draws.
  kPartRaster = 1u << 15,
  kPartGuardBand = 1u << 16,
  kPartStageControl = 1u << 17,
  kPartSetup = 1u << 18,
  kPartFetch = 1u << 19,
  kAllParts = (1u << 20) - 1,
  // These have marks of their own.
  kPartMatrices = 1u << 20,      // VertexState::matricesDirty, worldDirty
  kPartShaderConstants = 1u << 21,
};

// ---- Depth and stencil ----------------------------------------------------------------------------------------------

enum DepthStencilDirty : uint32_t {
  kDepthTarget = kTargetDepths | kTargetDepthTest | kTargetStencil | kTargetScale | kTargetPlaces | kTargetClip |
      kTargetEdges,
  kDepthRange = kTargetDepthRange,
  kDepthTest = kTargetDepthTest | kTargetEdges,
  kDepthStencil = kTargetStencil | kTargetEdges,
  kDepthClip = kTargetClip,          // viewport, scissor and its switch, as they cut draws and clears
  kDepthViewport = kTargetViewport,  // the rectangle that vertices are scaled to
  kDepthWindow = kTargetOrigin | kTargetClip,  // of the OpenGL client
};

struct DepthStencilState {
  uint32_t dirty = 0;  // DepthStencilDirty
  ViewHandle target;
  float minZ = 0, maxZ = 1;
  uint32_t test = 0, writes = 1, function = 4;
  uint32_t stencil = 0, stencilFail = 1, stencilDepthFail = 1, stencilPass = 1, stencilFunction = 8;
  uint32_t stencilReference = 0, stencilMask = 0xFFFFFFFF, stencilWriteMask = 0xFFFFFFFF;
  uint32_t scissorTest = 0;
  ContextRect viewport = {0, 0, 640, 480};                // scales vertices
  ContextRect clip = {0, 0, 640, 480};                    // cuts draws, and is what CLEAR takes for "all"
  ContextRect scissor = {0, 0, 0x7FFFFFFF, 0x7FFFFFFF};   // while scissorTest is on
  int32_t windowX = 0, windowY = 0;
  uint32_t isClient = 0;
};

enum DepthFactsDirty : uint32_t {
  kDepthFactsFunction = kPartDepthBias,
  kDepthFactsResolution = kPartDepthBias,
  kDepthFactsViewport = kPartViewport | kPartGuardBand,
  kDepthFactsWindow = kPartKey | kPartViewport | kPartGuardBand | kPartPatterns,
  kDepthFactsScale = kDepthFactsWindow | kPartPoints,
  kDepthFactsView = 1u << 31,  // the bound view, for pixels
};

struct DepthStencilFacts {
  uint32_t dirty = 0;                  // DepthFactsDirty
  CSurfaceView* view = nullptr;        // bound
  uint32_t function = 0;               // as Direct3D numbers it
  float minZ = 0, maxZ = 1;            // as of the last translation, for fog
  float resolution = 1.5259022e-5f;    // the least step of a depth
  ContextRect viewport = {};
  int32_t windowX = 0, windowY = 0;
  float scaleX = 1, scaleY = 1;        // pixels of the target for each pixel that the application knows
  // Whole coordinates are the middles of pixels.
  float OnTargetX(float x) const { return scaleX * x + (scaleX - 1) / 2; }
  float OnTargetY(float y) const { return scaleY * y + (scaleY - 1) / 2; }
};

// ---- Fog ------------------------------------------------------------------------------------------------------------

enum FogDirty : uint32_t { kFogColour = 1, kFogEnable = 2, kFogParameters = 4 };

struct FogState {
  uint32_t dirty = 0;                     // FogDirty
  float nearW = 0, farW = 1;              // WINFO
  const Mat4* projection = nullptr;       // VertexState::projection
  uint32_t isOn = 0, isByRange = 0;
  uint32_t isPlacedByMatrices = 0;        // what is drawn: no vertex shader, no places on the screen
  uint32_t colour = 0;                    // alpha, red, green, blue
  uint32_t tableMode = 0, vertexMode = 0;  // FogMode
  float start = 0, end = 1, density = 1;
  uint32_t clientTableMode = 0;
  uint32_t isClient = 0;
  float clientMinZ = 0;
};

// ---- Vertices -------------------------------------------------------------------------------------------------------

// By what was set.
enum VertexDirty : uint32_t {
  kVertexPrimitive = kPartKey | kPartViewport | kPartDepthBias | kPartRaster | kPartSetup,
  kVertexMaterial = kPartKey | kPartLights,
  kVertexLights = kPartKey | kPartLights,
  kVertexWorld = kPartMatrices,  // and all others
  kVertexClipPlanes = kPartKey | kPartClipPlanes,
  kVertexConstants = kPartShaderConstants,
  kVertexFill = kPartKey | kPartStageProgram | kPartViewport | kPartDepthBias | kPartRaster | kPartSetup,
  kVertexShade = kPartRaster | kPartSetup,
  kVertexLastPixel = kPartSetup,
  kVertexCull = kPartStageProgram | kPartRaster | kPartSetup,
  kVertexLighting = kPartKey | kPartVertexProgram | kPartRaster | kPartFetch,
  kVertexAmbient = kPartKey,
  kVertexLocalViewer = kPartKey | kPartVertexProgram,
  kVertexNormalise = kPartVertexProgram,
  kVertexColourSources = kPartKey,
  kVertexBlend = kPartKey | kPartFog,  // matrices and tween factor
  kVertexPoints = kPartKey | kPartVertexProgram | kPartPoints | kPartGuardBand | kPartStageControl,
  kVertexDepthRange = kPartViewport,
  kVertexDepthBias = kPartKey | kPartViewport | kPartDepthBias,
  kVertexPattern = kPartPatterns,      // of lines, or where that of areas begins
  kVertexFunction = kPartBinding,      // the shader
  kVertexDeclaration = kPartBinding,
};
// The same for what pixels want of vertices, for fog, the key and the binding.
inline constexpr uint32_t kPartsOfStages = kPartKey | kPartVertexProgram | kPartStages | kPartPatterns |
                                           kPartTextureMatrices | kPartRaster | kPartStageControl | kPartFetch;
inline constexpr uint32_t kPartsOfFog = kPartKey | kPartVertexProgram | kPartFog | kPartStageControl | kPartFetch;
inline constexpr uint32_t kPartsOfKey = kPartVertexProgram | kPartStageProgram | kPartRaster | kPartGuardBand |
                                        kPartStageControl | kPartSetup | kPartFetch;
inline constexpr uint32_t kPartsOfBinding = kPartKey | kPartVertexProgram | kPartStageControl | kPartSetup | kPartFetch;

// VertexState::matricesDirty. The texture matrices follow.
enum MatrixDirty : uint32_t { kMatrixView = 1, kMatrixProjection = 2, kMatrixTexture0 = 4 };

inline constexpr uint32_t kWorldMatrices = 32, kTextureMatrices = 8;

enum LightType : uint32_t { kLightPoint = 1, kLightSpot = 2, kLightDirectional = 3 };

// As applications send it, but for the angles of spots, which are the cosines of their halves.
struct Light {
  uint32_t type;
  Vec4 diffuse, specular, ambient;
  Vec3 position, direction;
  float range, falloff, attenuation[3];
  float innerCosine, outerCosine;
};
static_assert(sizeof(Light) == 104);

// The power takes the place of the specular alpha, which nobody uses.
struct Material {
  Vec4 diffuse, ambient, specular, emissive;
};

inline constexpr uint32_t kClipPlanes = 6;

struct VertexState : PipeStateInputs {
  uint32_t dirty = 0;          // VertexDirty
  uint32_t matricesDirty = 0;  // MatrixDirty
  uint32_t worldDirty = 0;     // a bit for each world matrix
  float minZ = 0, maxZ = 1;
  // For column vectors, as constants hold them: the application's are transposed when they arrive.
  Mat4 view = kIdentity4, projection = kIdentity4;
  Mat4 world[kWorldMatrices], texture[kTextureMatrices];
  DevMap<uint32_t, Light> lights;             // by index + 1
  uint32_t enabledLights[kMostLights] = {};   // index + 1; 0 for free places. flags.lights has their number
  Vec4 clipPlanes[kClipPlanes] = {};
  ClientVertexInput input = {{0, 0, 0, ~0u, ~0u, ~0u, ~0u}};  // of the OpenGL client, unless it has a shader
  uint32_t declaration = 0, function = 0;     // handles. Below runtime 9 both are the shader's, or a vertex format
  Vec4 ambient = {};
  float tweenFactor = 0;
  float pointSize = 1, pointMin = 1, pointMax = 64, pointScales[3] = {1, 0, 0};
  float slopeBias = 0, depthBias = 0;
  uint32_t linePattern = 0;    // bits 16-31: the pixels for each of its bits
  int32_t windowBottom = 0;    // of the OpenGL client, where areas' patterns begin
  Material material = {};                     // also in fixedFunction, from kConstMaterial on
  ContextConstants* constants = nullptr;
  const DepthStencilFacts* depthFacts = nullptr;
};

enum DrawSetupDirty : uint32_t {
  kSetupDeclaration = 1,  // what streams deliver
  kSetupVertexMode = 2,
  kSetupFetch = 4,        // the fetch words
};

// What becomes of vertices: bits 0-3 of the engine's control word.
enum DrawOperation : uint32_t { kDrawTriangles = 4, kDrawLines = 5, kDrawSquares = 12, kDrawPoints = 13 };

// What the vertex side hands on to the streams and to the control word.
struct DrawSetup {
  uint32_t dirty = 0;                    // DrawSetupDirty
  const uint32_t* fetchWords = nullptr;  // of the bound declaration: `elements` of them
  uint32_t elements = 0;
  uint32_t isWireframe = 0;              // triangles are drawn as the edges that their flags name
  uint32_t cull = 0, shade = 0;          // for those edges
  uint32_t diffuseOffset = 0, specularOffset = 0;  // dwords in their vertices
  uint32_t operation = kDrawSquares;     // DrawOperation
  uint32_t lastPixel = 0;
  uint32_t hasDepthBias = 0;             // draw commands say so
};
