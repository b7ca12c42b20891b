// The state of a context that the programs of fixed vertex processing and the stage programs are chosen by.
#pragma once

#include "platform/ddi.h"

class CSurfaceView;

enum ContextMode : uint32_t { kContextClient = 1, kContextDirect3d = 2 };

enum PrimitiveClass : uint32_t {
  kClassPlainPoints = 1,  // of 3D clients
  kClassLines = 2,
  kClassTriangles = 3,
  kClassPoints = 4,
  kClassQuads = 5,
};

// As Direct3D numbers them.
enum FillMode : uint32_t { kFillPoints = 1, kFillEdges = 2, kFillSolid = 3 };
enum ShadeMode : uint32_t { kShadeFlat = 1, kShadeSmooth = 2 };
enum CullMode : uint32_t { kCullNone = 1, kCullClockwise = 2, kCullCounterclockwise = 3 };
enum FogMode : uint32_t { kFogNone, kFogExp, kFogExp2, kFogLinear };

// ---- Texture stages -------------------------------------------------------------------------------------------------

// From kFromObject on they are of clients: where the vertex lies in its own space and in that of the eye, as planes
// take it, and the place on a picture of all around. Patterns go by the place in the window, by the length of each
// line, and by that of a strip's lines together.
enum CoordinateSource : uint32_t {
  kFromVertex,
  kFromNormal,
  kFromPosition,
  kFromReflection,
  kFromObject,
  kFromEye,
  kFromSphere,
  kFromScreen,
  kFromLine,
  kFromStrip
};

struct StageWord {
  uint32_t coordinateSet : 4;
  uint32_t coordinateIndex : 3;  // as the application set it
  uint32_t wrap : 3;             // u, v, w
  uint32_t transformCount : 3;   // coordinates that the texture matrix makes; 0 without one
  uint32_t isProjected : 1;
  uint32_t isCube : 1;
  uint32_t sources : 16;         // CoordinateSource, four bits for each component; clients know more
  uint32_t isRectangle : 1;

  constexpr bool IsPattern() const {
    const uint32_t first = sources & 15;
    return first >= kFromScreen && first <= kFromStrip && sources == first * 0x1111;
  }
};

struct StageInputs {
  CSurfaceView* texture;
  StageWord word;
  float levelScale;
};

struct StageSummaryFlags {
  uint32_t diffuse : 1;
  uint32_t specular : 1;
  uint32_t eyeVector : 1;       // constant; rows of a matrix have it in w
  uint32_t eyeVectorInRows : 1;
  uint32_t cubeByRows : 1;
  uint32_t allCombinerStages : 1;  // bits 19 and 21 of the engine's control word
  uint32_t controlBit21 : 1;
  uint32_t wideLines : 1;
  uint32_t wideLinesLate : 1;
  uint32_t : 23;
};

inline constexpr uint32_t kMostStages = 4;

// StageSummary::changes
enum SummaryDirty : uint32_t {
  kSummaryColours = 1u << 0,       // diffuse or specular
  kSummaryEyeVector = 1u << 1,
  kSummaryEyeVectorInRows = 1u << 2,
  kSummaryCubeByRows = 1u << 3,
  kSummaryAllStages = 1u << 4,
  kSummaryControl = 1u << 5,
  kSummaryWideLines = 1u << 8,
};
// StageSummary::stageChanges, which has those of all stages. Another texture of the same kind means nothing to
// vertices.
enum SummaryStageDirty : uint32_t {
  kSummaryCount = 1u << 0,
  kSummaryCoordinates = 1u << 2,
  kSummaryTransform = 1u << 3,
  kSummarySources = 1u << 4,
  kSummaryScale = 1u << 5,
};

struct StageSummary {
  uint32_t changes, stageChanges;
  uint32_t count;
  StageInputs stages[kMostStages];
  StageSummaryFlags flags;
  float eyeVector[3];
};
static_assert(sizeof(StageSummary) == 19 * 4);

// ---- Fog ------------------------------------------------------------------------------------------------------------

// Where the engine looks into its fog table. The vertex program says so, unless each pixel's depth does.
enum FogPlace : uint32_t { kTableByPixel, kTableByW, kTableByDepth };

struct VertexFog {
  uint32_t changes;
  uint32_t isOn;         // by the vertex program
  uint32_t table;        // FogPlace, for fog by table
  float near, far;       // where the table begins and ends
  uint32_t isByRange;
  float start, end, density;
  uint32_t mode;  // FogMode. All but none take the position in eye space
  uint32_t clientTableMode;
};
static_assert(sizeof(VertexFog) == 11 * 4);

// ---- Vertices -------------------------------------------------------------------------------------------------------

struct VertexFlags {
  uint32_t isClient : 1;
  uint32_t lastPixel : 1;
  uint32_t clipping : 1;
  uint32_t lighting : 1;
  uint32_t localViewer : 1;
  uint32_t normalise : 1;
  uint32_t colourVertex : 1;
  uint32_t indexedMatrices : 1;
  uint32_t pointSprites : 1;
  uint32_t pointScale : 1;
  uint32_t clientNormalise : 1;
  uint32_t pointOffset : 1, edgeOffset : 1, solidOffset : 1;
  uint32_t lights : 4;
  uint32_t scaledOffset : 1;
  // Of program keys: highlights go into the first colour; FixedFunctionKey::backSources.
  uint32_t oneColour : 1;
  uint32_t backSources : 8;
  uint32_t : 4;
};

// VertexModes::blend: how many weights vertices have, or one of these.
enum VertexBlend : uint32_t { kBlendTweens = 4, kBlendByNumberAlone = 5 };

struct VertexModes {
  uint32_t primitive : 4;
  uint32_t fill : 2;
  uint32_t shade : 2;
  uint32_t cull : 2;
  uint32_t : 4;
  uint32_t blend : 3;  // VertexBlend
  uint32_t diffuseSource : 2, specularSource : 2, ambientSource : 2, emissiveSource : 2;
  uint32_t clipPlanes : 6;  // one bit each
  uint32_t : 1;
};

// Set by 3D clients alone.
struct ClientVertexFlags {
  uint32_t singleColour : 1;  // highlights go into the first colour
  uint32_t faceMode : 1;
  uint32_t shaderByHandle : 1;
  uint32_t : 1;
  uint32_t lineStipple : 1;
  uint32_t face : 2;
  uint32_t backDiffuseSource : 2, backSpecularSource : 2, backAmbientSource : 2, backEmissiveSource : 2;
  uint32_t : 17;
};

struct PipeStateInputs {
  VertexFlags flags;
  VertexModes modes;
  ClientVertexFlags clientFlags;
  const StageSummary* stages;
  const VertexFog* fog;
};

// ---- What the pipeline state makes of it ----------------------------------------------------------------------------

struct PipelineFeatures {
  uint32_t scaledScreen : 1;      // positions on the screen go through the viewport's constants
  uint32_t indexedMatrices : 1;
  uint32_t depthBias : 1;         // by slope
  uint32_t cornerPoints : 1;      // triangles are drawn as points with a size
  uint32_t vertexPointSize : 1;
  uint32_t normals : 1;
  uint32_t eyePosition : 1;       // constants 0 to 3 lead to eye space, 329 to 332 on or all the way to clip space
  uint32_t tweenedNormal : 1;
  uint32_t tweenedPosition : 1;
  uint32_t reflection : 1;
  uint32_t twoSided : 1;
  uint32_t emission : 1;
  uint32_t globalAmbient : 1;
  uint32_t scaledLight : 1;       // light constants carry a factor, 334 has what takes it back
  uint32_t normalCoordinates : 1;
  uint32_t positionCoordinates : 1;
  uint32_t stippleRepeats : 1;
  uint32_t wireQuads : 1;
  uint32_t : 14;
};

struct PipelineModes {
  uint32_t context : 2;         // ContextMode
  uint32_t primitiveClass : 3;  // PrimitiveClass
  uint32_t clipPlanes : 3;      // how many
  uint32_t wraps : 1;           // a stage does
  uint32_t : 23;
};

enum BlendMatrices : uint32_t { kPretransformed, kOneMatrix, kFourMatrices = 4, kTweened = 5 };
inline constexpr uint32_t kMostLights = 12;

// What stage programs are chosen by, as far as it isn't in the wraps below.
struct StageKey {
  uint32_t context : 2;
  uint32_t primitiveClass : 3;
  uint32_t clipPlanes : 3;
  uint32_t wraps : 1;
  uint32_t depthBias : 1;
  uint32_t lastPixel : 1;
  uint32_t fill : 2;
  uint32_t cull : 2;
  uint32_t wideLines : 1;
  uint32_t lineStipple : 1, stippleRestarts : 1;
  uint32_t stages : 3;
  uint32_t cornerPoints : 1;
  uint32_t wideLinesLate : 1;
  uint32_t : 1;
  uint32_t kind : 8;  // of the program
};

struct LightInputs {
  uint32_t spots : 4, points : 4, directional : 4;  // their constants follow each other in this order
  uint32_t constantAttenuation : 12;                // a bit for each light
  // Whose colours the material has: 0 its own, 1 and 2 those of the vertex.
  uint32_t diffuseSource : 2, specularSource : 2, ambientSource : 2, emissiveSource : 2;
};

struct FixedFunctionKey {
  uint8_t changes[4];
  PipelineFeatures features;
  PipelineModes modes;
  uint32_t blendMatrices;  // BlendMatrices
  LightInputs lights;
  uint32_t backSources;  // whose colours the back's material has: two bits each, in the order of LightInputs
  struct {
    uint32_t coordinates;  // in the vertex, 0 for all four
    uint32_t wrap;
    uint32_t coordinateIndex;
  } stages[kMostStages];
  uint32_t wrappedStages;
  StageKey stageKey;
};
