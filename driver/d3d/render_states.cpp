/*
 * Takes Direct3D render states by number, remembers their values and spreads them over the colour,
 * depth, fog, pixel and vertex state, marking what changed. D3dSetRenderState and
 * D3dSetRenderStates drop a value that is already there; Change then skips overridden states,
 * stores the value and calls the state's action from kActions, if it has one. D3dRenderStateInit
 * has to come first: it makes the owned parts, sends kDefaults along the same path and marks
 * everything. D3dStateNotifySurface sets marks as well, for whatever uses a given view.
 */
#include <algorithm>
#include <array>
#include <bit>

#include "driver/core/profiles.h"
#include "driver/core/settings.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/pixel/shader_manager.h"
#include "driver/d3d/render_state.h"
#include "driver/d3d/state_blocks.h"
#include "driver/d3d/validation.h"
#include "driver/d3d/vertex_pipeline.h"
#include "driver/d3dbackend/pipeline_state.h"

namespace {

// Direct3D passes floats as their bits in a DWORD: 0x3F800000 is 1.0, and a plain conversion would
// make about a billion of it.
float AsFloat(uint32_t word) { return std::bit_cast<float>(word); }

using State = CD3dRenderState;
using Action = void (__attribute__((regparm(3))) *)(State*, uint32_t value, uint32_t which);

// Gives setters of different forms the one signature that the table needs. `Do` is a function or a
// lambda without captures, known at compile time, so each use becomes a function of its own. The
// attribute has to match that of Action, or the arguments would be looked for in the wrong places.
template <auto Do>
__attribute__((regparm(3))) void Act(State* state, uint32_t value, uint32_t which) {
  // Setters that serve several states, such as the one for D3DRS_WRAP0 and those after it, also
  // take the state's number; the others are called without it.
  if constexpr (std::is_invocable_v<decltype(Do), State&, uint32_t, uint32_t>) Do(*state, value, which);
  else Do(*state, value);
}

void MarkStages(State& s, uint32_t stage, uint32_t dirty) { D3dMarkStage(&s, stage, dirty); }

// ---- Texture states of the oldest programs: they are stage 0's ------------------------------------------------------

constexpr uint32_t kFilterPoint = 1, kFilterLinear = 2, kFilterAnisotropic = 3;

// Old programs have no anisotropic filter to choose. An anisotropy above 1 turns their linear
// filter into one; 0 and 1 leave it linear.
uint32_t SmoothFilter(const State& s) {
  return s.values[D3DRENDERSTATE_ANISOTROPY] > 1 ? kFilterAnisotropic : kFilterLinear;
}

void SetMagnification(State& s, uint32_t value) {
  constexpr uint32_t kLinear = 2;
  // Whatever isn't linear counts as nearest, unknown values included.
  s.pixel.stages[0].sampler.magnify = value == kLinear ? SmoothFilter(s) : kFilterPoint;
  MarkStages(s, 0, kStageFilter);
}

void SetMinification(State& s, uint32_t value) {
  // From 1 on: nearest, linear, then both within the nearest level, then both between two levels.
  constexpr struct { uint8_t isSmooth, mip; } kFilters[] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}, {0, 2}, {1, 2}};
  // For 0 the subtraction wraps to a huge number, so one comparison rejects both 0 and values
  // above 6, and the filters stay as they were. A value of 5 takes row 4: nearest within a level,
  // linear between two.
  if (value - 1 < std::size(kFilters)) {
    SamplerWord& sampler = s.pixel.stages[0].sampler;
    sampler.minify = kFilters[value - 1].isSmooth ? SmoothFilter(s) : kFilterPoint;
    sampler.mip = kFilters[value - 1].mip;
  }
  MarkStages(s, 0, kStageFilter);
}

// How a texture and the colours of the vertices make one colour, by one number.
void SetTextureBlend(State& s, uint32_t value) {
  enum : uint32_t { kModulate = 2, kDecalAlpha = 3, kModulateAlpha = 4, kModulateMask = 6, kAdd = 8 };
  // This lies just past D3DTOP_LERP (26), the last of Direct3D's own operations, so no program's
  // operation is mistaken for it.
  constexpr uint32_t kModulateIfTextureHasAlpha = 27;
  StageShadow& stage = s.pixel.stages[0];
  // The whole blend happens in stage 0. A second stage left on by earlier settings would change
  // its result.
  s.pixel.stages[1].colour.operation = D3DTOP_DISABLE;
  stage.colour.arguments[1] = stage.alpha.arguments[1] = D3DTA_TEXTURE;
  // Values without a case below keep these and show the texture alone, both colour and alpha.
  uint32_t colour = D3DTOP_SELECTARG1, alpha = D3DTOP_SELECTARG1;
  switch (value) {
    case kModulate:
    case kModulateMask: colour = D3DTOP_MODULATE; alpha = kModulateIfTextureHasAlpha; break;
    // The texture's alpha mixes its colour over the vertex's, while the resulting alpha is the
    // vertex's own: argument 2 becomes D3DTA_DIFFUSE below.
    case kDecalAlpha: colour = D3DTOP_BLENDTEXTUREALPHA; alpha = D3DTOP_SELECTARG2; break;
    case kModulateAlpha: colour = alpha = D3DTOP_MODULATE; break;
    case kAdd: colour = D3DTOP_ADD; alpha = D3DTOP_SELECTARG2; break;
  }
  stage.colour.operation = colour;
  stage.alpha.operation = alpha;
  // With D3DTOP_SELECTARG1 the alpha operation is the same, so neither reads argument 2 and it can
  // stay as it is.
  if (colour != D3DTOP_SELECTARG1) stage.colour.arguments[2] = stage.alpha.arguments[2] = D3DTA_DIFFUSE;
  MarkStages(s, 0, kStageOperation);
  MarkStages(s, 1, kStageOperation);
}

// ---- Others that are more than a field ------------------------------------------------------------------------------

void SetVertexBlend(State& s, uint32_t value) {
  // D3DVBF_TWEENING is 255 and D3DVBF_0WEIGHTS is 256, so both need modes of their own. Smaller
  // values are the number of weights and are stored directly; anything above 256 leaves the mode
  // alone.
  if (value == D3DVBF_TWEENING) s.vertex.modes.blend = kBlendTweens;
  else if (value == D3DVBF_0WEIGHTS) s.vertex.modes.blend = kBlendByNumberAlone;
  else if (value < D3DVBF_TWEENING) s.vertex.modes.blend = value;
  s.vertex.dirty |= kVertexBlend;
}

// Steps of old programs, which have no slope of their own.
void SetDepthSteps(State& s, uint32_t value) {
  VertexFlags& flags = s.vertex.flags;
  s.vertex.depthBias = static_cast<float>(value);
  // The slope follows from the steps, a quarter for each: a value of 4 gives a bias of 4 and a
  // slope of 1. A value of 0 clears both and turns the offset off.
  s.vertex.slopeBias = s.vertex.depthBias * 0.25f;
  flags.solidOffset = flags.scaledOffset = value != 0;
  // Steps move solid triangles only, so this takes back what SetDepthBias may have turned on for
  // points and edges.
  flags.pointOffset = flags.edgeOffset = 0;
  s.vertex.dirty |= kVertexDepthBias;
}

void SetDepthBias(State& s, float* field, uint32_t value) {
  VertexFlags& flags = s.vertex.flags;
  *field = AsFloat(value);
  // `field` is one of two biases. A 0 in it says nothing of the other one, so the offsets go on
  // for any value; with both at 0 they move nothing.
  flags.pointOffset = flags.edgeOffset = flags.solidOffset = 1;
  s.vertex.dirty |= kVertexDepthBias;
}

void SetTextureFactor(State& s, uint32_t value) {
  // The colour is converted once, and each stage gets a copy, because Direct3D has one factor for
  // all stages while StageShadow keeps its own.
  const Vec4 factor = ColourToFloats(value);
  for (uint32_t i = 0; i < kApplicationStages; ++i) s.pixel.stages[i].factor = factor;
  MarkStages(s, 0, kStageFactor);  // stands for all
}

// ---- The table ------------------------------------------------------------------------------------------------------

#define SET(statement, mark) Act<[](State& s, uint32_t v) { statement; mark; }>
// COLOUR and DEPTH take a field's name and store the value unchanged. FOG, VERTEX and SAMPLER take
// a whole assignment, because most of their values are converted or cut to a few bits first.
#define COLOUR(field, bits) SET(s.colour.field = v, s.colour.dirty |= bits)
#define DEPTH(field, bits) SET(s.depth.field = v, s.depth.dirty |= bits)
#define FOG(statement, bits) SET(s.fog.statement, s.fog.dirty |= bits)
#define VERTEX(statement, bits) SET(s.vertex.statement, s.vertex.dirty |= bits)
// These are states from before there were several stages, so they reach stage 0 and nothing else.
#define SAMPLER(statement, bits) SET(s.pixel.stages[0].statement, MarkStages(s, 0, bits))

// States without an action are only remembered.
constexpr std::array<Action, kRenderStates> kActions = [] {
  std::array<Action, kRenderStates> t = {};
  t[D3DRS_ZENABLE] = DEPTH(test, kDepthTest);
  t[D3DRS_ZWRITEENABLE] = DEPTH(writes, kDepthTest);
  t[D3DRS_ZFUNC] = DEPTH(function, kDepthTest);
  t[D3DRS_STENCILENABLE] = DEPTH(stencil, kDepthStencil);
  t[D3DRS_STENCILFAIL] = DEPTH(stencilFail, kDepthStencil);
  t[D3DRS_STENCILZFAIL] = DEPTH(stencilDepthFail, kDepthStencil);
  t[D3DRS_STENCILPASS] = DEPTH(stencilPass, kDepthStencil);
  t[D3DRS_STENCILFUNC] = DEPTH(stencilFunction, kDepthStencil);
  t[D3DRS_STENCILREF] = DEPTH(stencilReference, kDepthStencil);
  t[D3DRS_STENCILMASK] = DEPTH(stencilMask, kDepthStencil);
  t[D3DRS_STENCILWRITEMASK] = DEPTH(stencilWriteMask, kDepthStencil);
  t[D3DRS_SCISSORTESTENABLE] = DEPTH(scissorTest, kDepthClip);

  t[D3DRS_DITHERENABLE] = COLOUR(dither, kColourDither);
  // Whichever of the two came last is in force.
  t[D3DRS_COLORWRITEENABLE] =
      SET(s.colour.writeEnables = v, s.colour.dirty = (s.colour.dirty & ~kColourPlaneMask) | kColourWriteEnables);
  // Each of the two takes away the other's mark, and the marks alone tell which came last. After
  // D3dStateMarkAllDirty both are set.
  t[D3DRENDERSTATE_PLANEMASK] =
      SET(s.colour.planeMask = v, s.colour.dirty = (s.colour.dirty & ~kColourWriteEnables) | kColourPlaneMask);
  t[D3DRENDERSTATE_ROP2] = COLOUR(logicOperation, kColourLogic);
  // D3DANTIALIAS_SORTDEPENDENT (1) becomes 2 and D3DANTIALIAS_SORTINDEPENDENT (2) becomes 3; other
  // values turn it off. The multisample state below writes the same field, and its 3 equals the
  // second of these.
  t[D3DRENDERSTATE_ANTIALIAS] =
      SET(s.colour.antialias = v == 1 || v == 2 ? v + 1 : 0, s.colour.dirty |= kColourAntialias);
  t[D3DRS_MULTISAMPLEANTIALIAS] = SET(s.colour.antialias = v ? 3 : 0, s.colour.dirty |= kColourAntialias);
  t[D3DRS_ALPHATESTENABLE] = COLOUR(alphaTest, kColourAlphaTest);
  t[D3DRS_ALPHAREF] = COLOUR(alphaReference, kColourAlphaTest);
  t[D3DRS_ALPHAFUNC] = COLOUR(alphaFunction, kColourAlphaTest);
  t[D3DRS_ALPHABLENDENABLE] = COLOUR(blend, kColourBlend);
  t[D3DRS_BLENDOP] = COLOUR(blendOperation, kColourBlend);
  // There are no separate states for alpha here, so the factor has to go into both fields, or
  // alpha would keep an old one.
  t[D3DRS_SRCBLEND] = SET(s.colour.sourceBlend = s.colour.sourceBlendAlpha = v, s.colour.dirty |= kColourBlend);
  t[D3DRS_DESTBLEND] =
      SET(s.colour.destinationBlend = s.colour.destinationBlendAlpha = v, s.colour.dirty |= kColourBlend);

  t[D3DRS_FOGENABLE] = FOG(isOn = v != 0, kFogEnable);
  t[D3DRS_RANGEFOGENABLE] = FOG(isByRange = v != 0, kFogEnable);
  t[D3DRS_FOGCOLOR] = FOG(colour = v, kFogColour);
  t[D3DRS_FOGTABLEMODE] = FOG(tableMode = v, kFogParameters);
  t[D3DRS_FOGVERTEXMODE] = FOG(vertexMode = v, kFogParameters);
  t[D3DRS_FOGSTART] = FOG(start = AsFloat(v), kFogParameters);
  t[D3DRS_FOGEND] = FOG(end = AsFloat(v), kFogParameters);
  t[D3DRS_FOGDENSITY] = FOG(density = AsFloat(v), kFogParameters);

  t[D3DRS_SPECULARENABLE] = SET(s.pixel.flags.specular = v != 0, s.pixel.dirty |= kPixelSpecular);
  t[D3DRENDERSTATE_COLORKEYENABLE] = SET(s.pixel.flags.colourKey = v != 0, s.pixel.dirty |= kPixelColourKey);
  t[D3DRENDERSTATE_COLORKEYBLENDENABLE] = SET(s.pixel.flags.colourKeyBlend = v != 0, s.pixel.dirty |= kPixelColourKey);
  // U and V are bits 0 and 1 of the same word that the D3DRS_WRAP0 states fill, so the old states
  // and D3DRS_WRAP0 overwrite each other. Only the one bit is replaced.
  t[D3DRENDERSTATE_WRAPU] =
      SET(s.pixel.flags.wrap = (s.pixel.flags.wrap & ~1u) | (v != 0), s.pixel.dirty |= kPixelWrap);
  t[D3DRENDERSTATE_WRAPV] =
      SET(s.pixel.flags.wrap = (s.pixel.flags.wrap & ~2u) | (v != 0) << 1, s.pixel.dirty |= kPixelWrap);
  for (uint32_t i = 0; i < kApplicationStages; ++i)
    t[D3DRS_WRAP0 + i] = Act<[](State& s, uint32_t v, uint32_t which) {
      // Each coordinate set has three bits: D3DRS_WRAP0 + 2 with a value of 3 clears bits 6-8 and
      // sets bits 6 and 7.
      const uint32_t shift = 3 * (which - D3DRS_WRAP0);
      s.pixel.flags.wrap = (s.pixel.flags.wrap & ~(7u << shift)) | (v & 7) << shift;
      s.pixel.dirty |= kPixelWrap;
    }>;

  t[D3DRS_TEXTUREFACTOR] = Act<SetTextureFactor>;
  t[D3DRENDERSTATE_TEXTUREHANDLE] = Act<[](State& s, uint32_t v) { D3dSetTexture(&s, 0, v); }>;
  t[D3DRENDERSTATE_TEXTUREMAG] = Act<SetMagnification>;
  t[D3DRENDERSTATE_TEXTUREMIN] = Act<SetMinification>;
  t[D3DRENDERSTATE_TEXTUREMAPBLEND] = Act<SetTextureBlend>;
  t[D3DRENDERSTATE_TEXTUREADDRESS] =
      SAMPLER(sampler.addressU = s.pixel.stages[0].sampler.addressV = v & 7, kStageAddress);
  t[D3DRENDERSTATE_TEXTUREADDRESSU] = SAMPLER(sampler.addressU = v & 7, kStageAddress);
  t[D3DRENDERSTATE_TEXTUREADDRESSV] = SAMPLER(sampler.addressV = v & 7, kStageAddress);
  t[D3DRENDERSTATE_BORDERCOLOR] = SAMPLER(border = v, kStageBorder);
  t[D3DRENDERSTATE_MIPMAPLODBIAS] = SAMPLER(levelBias = AsFloat(v), kStageLevels);
  t[D3DRENDERSTATE_ANISOTROPY] = SAMPLER(sampler.anisotropy = std::min(v, 3u), kStageFilter);

  // Triangles drawn as points may become squares, which is why a new fill mode also touches
  // coordinates. The marks stand in parentheses because the preprocessor would otherwise take
  // their commas for more arguments.
  t[D3DRS_FILLMODE] = SET(s.vertex.modes.fill = v & 3,
                          (s.vertex.dirty |= kVertexFill, s.pixel.dirty |= kPixelPattern, D3dMarkCoordinates(&s)));
  t[D3DRS_LINEPATTERN] =
      SET(s.vertex.linePattern = v, (s.vertex.dirty |= kVertexPattern, s.pixel.dirty |= kPixelPattern));
  // The pattern has no field of its own: Change has put the word into `values`, and only the mark
  // is left to do. The 32 rows of the pattern share this action.
  t[D3DRENDERSTATE_STIPPLEENABLE] = Act<[](State& s, uint32_t) { s.pixel.dirty |= kPixelPattern; }>;
  for (uint32_t i = 0; i < 32; ++i) t[D3DRENDERSTATE_STIPPLEPATTERN00 + i] = t[D3DRENDERSTATE_STIPPLEENABLE];
  t[D3DRS_SHADEMODE] = VERTEX(modes.shade = v & 3, kVertexShade);
  t[D3DRS_CULLMODE] = VERTEX(modes.cull = v & 3, kVertexCull);
  t[D3DRS_LASTPIXEL] = VERTEX(flags.lastPixel = v != 0, kVertexLastPixel);
  t[D3DRS_CLIPPING] = VERTEX(flags.clipping = v != 0, 0);
  t[D3DRS_LIGHTING] = VERTEX(flags.lighting = v != 0, kVertexLighting);
  t[D3DRS_AMBIENT] = VERTEX(ambient = ColourToFloats(v), kVertexAmbient);
  t[D3DRS_LOCALVIEWER] = VERTEX(flags.localViewer = v != 0, kVertexLocalViewer);
  t[D3DRS_NORMALIZENORMALS] = VERTEX(flags.normalise = v != 0, kVertexNormalise);
  t[D3DRS_COLORVERTEX] = VERTEX(flags.colourVertex = v != 0, kVertexColourSources);
  t[D3DRS_DIFFUSEMATERIALSOURCE] = VERTEX(modes.diffuseSource = v & 3, kVertexColourSources);
  t[D3DRS_SPECULARMATERIALSOURCE] = VERTEX(modes.specularSource = v & 3, kVertexColourSources);
  t[D3DRS_AMBIENTMATERIALSOURCE] = VERTEX(modes.ambientSource = v & 3, kVertexColourSources);
  t[D3DRS_EMISSIVEMATERIALSOURCE] = VERTEX(modes.emissiveSource = v & 3, kVertexColourSources);
  t[D3DRS_VERTEXBLEND] = Act<SetVertexBlend>;
  t[D3DRS_INDEXEDVERTEXBLENDENABLE] = VERTEX(flags.indexedMatrices = v != 0, kVertexBlend);
  t[D3DRS_TWEENFACTOR] = VERTEX(tweenFactor = AsFloat(v), kVertexBlend);
  t[D3DRS_CLIPPLANEENABLE] = VERTEX(modes.clipPlanes = v & 0x3F, kVertexClipPlanes);
  // The size, sprites and scaling can turn points into squares or back, so they go through
  // D3dMarkPoints. The limits and factors around them need only the mark for points.
  t[D3DRS_POINTSIZE] = SET(s.vertex.pointSize = AsFloat(v), D3dMarkPoints(&s));
  t[D3DRS_POINTSIZE_MIN] = VERTEX(pointMin = AsFloat(v), kVertexPoints);
  t[D3DRS_POINTSIZE_MAX] = VERTEX(pointMax = AsFloat(v), kVertexPoints);
  t[D3DRS_POINTSCALE_A] = VERTEX(pointScales[0] = AsFloat(v), kVertexPoints);
  t[D3DRS_POINTSCALE_B] = VERTEX(pointScales[1] = AsFloat(v), kVertexPoints);
  t[D3DRS_POINTSCALE_C] = VERTEX(pointScales[2] = AsFloat(v), kVertexPoints);
  t[D3DRS_POINTSPRITEENABLE] = SET(s.vertex.flags.pointSprites = v != 0, D3dMarkPoints(&s));
  t[D3DRS_POINTSCALEENABLE] = SET(s.vertex.flags.pointScale = v != 0, D3dMarkPoints(&s));
  // This writes both biases that the next two states set one by one, so whichever state came last
  // holds.
  t[D3DRS_ZBIAS] = Act<SetDepthSteps>;
  t[D3DRS_DEPTHBIAS] = Act<[](State& s, uint32_t v) { SetDepthBias(s, &s.vertex.depthBias, v); }>;
  t[D3DRS_SLOPESCALEDEPTHBIAS] = Act<[](State& s, uint32_t v) { SetDepthBias(s, &s.vertex.slopeBias, v); }>;
  // This one acts on the context at once instead of waiting for validation. A repeated value
  // doesn't get here, so each call is a change between begin and end, or between two different
  // values that count as begin.
  t[D3DRENDERSTATE_SCENECAPTURE] = Act<[](State& s, uint32_t v) { D3dSceneCapture(s.context, v != 0); }>;
  return t;
}();

// What a context has before anybody sets anything. All others begin with 0, those of old textures without effect.
constexpr uint32_t kOne = std::bit_cast<uint32_t>(1.0f);
// Rows of 0 would do nothing, because `values` starts at 0 and D3dSetRenderState drops what is
// already there.
constexpr struct { uint16_t state; uint32_t value;
} kDefaults[] = {
    {D3DRS_ZENABLE, D3DZB_TRUE},
    {D3DRS_FILLMODE, D3DFILL_SOLID},
    {D3DRS_SHADEMODE, D3DSHADE_GOURAUD},
    {D3DRS_LINEPATTERN, 0x1FFFF},
    {D3DRENDERSTATE_ROP2, 13},
    {D3DRENDERSTATE_PLANEMASK, 0xFFFFFFFF},
    {D3DRS_ZWRITEENABLE, 1},
    {D3DRS_LASTPIXEL, 1},
    {D3DRS_SRCBLEND, D3DBLEND_ONE},
    {D3DRS_DESTBLEND, D3DBLEND_ZERO},
    {D3DRS_CULLMODE, D3DCULL_CCW},
    {D3DRS_ZFUNC, D3DCMP_LESSEQUAL},
    {D3DRS_ALPHAFUNC, D3DCMP_ALWAYS},
    {D3DRS_FOGEND, kOne},
    {D3DRS_FOGDENSITY, kOne},
    {D3DRS_STENCILFAIL, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILZFAIL, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILPASS, D3DSTENCILOP_KEEP},
    {D3DRS_STENCILFUNC, D3DCMP_ALWAYS},
    {D3DRS_STENCILMASK, 0xFFFFFFFF},
    {D3DRS_STENCILWRITEMASK, 0xFFFFFFFF},
    {D3DRS_CLIPPING, 1},
    {D3DRS_LIGHTING, 1},
    {D3DRS_COLORVERTEX, 1},
    {D3DRS_LOCALVIEWER, 1},
    {D3DRS_DIFFUSEMATERIALSOURCE, D3DMCS_COLOR1},
    {D3DRS_SPECULARMATERIALSOURCE, D3DMCS_COLOR2},
    {D3DRS_POINTSIZE, kOne},
    {D3DRS_POINTSIZE_MIN, kOne},
    {D3DRS_POINTSIZE_MAX, std::bit_cast<uint32_t>(64.0f)},
    {D3DRS_POINTSCALE_A, kOne},
    {D3DRS_COLORWRITEENABLE, 15},
    {D3DRS_BLENDOP, D3DBLENDOP_ADD},
};

// `which` must be below kRenderStates; both callers check it. A value for an overridden state is
// lost, not kept for later: once the override ends, the next value is compared with the one from
// before it. The value is stored before the action runs, so actions can read `values`.
inline void Change(CD3dRenderState* state, uint32_t which, uint32_t value) {
  if (state->overridden[which / 32] >> which % 32 & 1) return;
  state->values[which] = value;
  if (const Action action = kActions[which]) action(state, value, which);
}

}  // namespace

void D3dSetRenderState(CD3dRenderState* state, uint32_t which, uint32_t value) {
  // Direct3D adds 256 to a state's number to override it: 263 stands for state 7, D3DRS_ZENABLE.
  // The number 256 is itself below kRenderStates, so it is treated as a state and state 0 has no
  // override.
  if (which >= kRenderStates) {
    // Tells whether the state behind may be set any more.
    const uint32_t overridden = which - (kRenderStates - 1);
    if (overridden >= kRenderStates) return;
    const uint32_t bit = 1u << overridden % 32;
    uint32_t& word = state->overridden[overridden / 32];
    // Only the bit changes. The state keeps its value and its action doesn't run.
    word = value ? word | bit : word & ~bit;
    return;
  }
  if (state->values[which] != value) Change(state, which, value);
}

void D3dSetRenderStates(CD3dRenderState* state, CommandReader records, uint32_t count) {
  for (; count; --count) {
    const uint32_t which = records.Word(), value = records.Word();
    // Ordinary states skip the call, and the range check has been made by then. Overrides take
    // effect in their place in the list, so they hold for the pairs after them.
    if (which >= kRenderStates) [[unlikely]] D3dSetRenderState(state, which, value);
    else if (state->values[which] != value) Change(state, which, value);
  }
}

Vec4 ColourToFloats(uint32_t colour) {
  // Multiplying by 1 / 255 brings 255 to 1: 0x80FF0000 is a full red with an alpha of about 0.502.
  const auto channel = [colour](uint32_t shift) { return static_cast<float>(colour >> shift & 255) * (1 / 255.0f); };
  return {channel(16), channel(8), channel(0), channel(24)};
}

// ---- Life -----------------------------------------------------------------------------------------------------------

CD3dRenderState::CD3dRenderState() {
  colour.dirty = depth.dirty = fog.dirty = 0;
  // From here on the parts point to each other inside this object, so a copy would still refer to
  // the old one. That is why the class can't be copied.
  fog.projection = &vertex.projection;
  pixel.depthFacts = vertex.depthFacts = &depthFacts;
  vertex.stages = &units;
  vertex.fog = &vertexFog;
  vertex.constants = &constants;
  for (Mat4& matrix : vertex.world) matrix = kIdentity4;
  for (Mat4& matrix : vertex.texture) matrix = kIdentity4;
}

// The parts go in the opposite order of their making. Those that D3dRenderStateInit never reached
// are null, which delete accepts.
CD3dRenderState::~CD3dRenderState() {
  delete pixelPrograms;
  delete vertexPrograms;
  delete pipeline;
  delete stateBlocks;
}

// What users of the board have set for all textures, or for those of a program.
static void ReadTextureSettings(D3dStateShadow* pixel, const CD3dContext* context) {
  const CAdapter* adapter = context->adapter;
  // The override has a byte for each of the three filters, which FilterWord takes apart.
  pixel->filterOverride = AppProfileTEFilteringOptions(adapter->profileAccessor, context->process);
  // A byte for each unit: a sign, and sixteenths of a level.
  uint32_t biases = SettingValue(adapter->settings, Setting::TELodBias);
  // The lowest byte belongs to unit 0: 0x10 is a whole level and 0x88 is -0.5. Only the first four
  // stages have an adjustment; LevelBias adds it to the program's own bias.
  for (uint32_t i = 0; i < 4; ++i, biases >>= 8) {
    const float bias = static_cast<float>(biases & 0x7F) / 16;
    pixel->stages[i].levelBiasAdjustment = biases & 0x80 ? -bias : bias;
  }
}

BOOL D3dRenderStateInit(CD3dRenderState* state, CD3dContext* context) {
  if (!context) return FALSE;
  // The context has to be there before any state is set, since actions and D3dStateMarkAllDirty
  // reach through it.
  state->context = context;
  state->stateBlocks = new CStateBlockSet(state);
  state->pipeline = new CVertexPipeline(context);
  state->vertexPrograms =
      new CPipelineState(context->adapter, &state->vertex, &state->setup, &context->shadow->programs);
  state->pixelPrograms = new CShaderManager(context);
  // After a failure the parts that were made stay in the state, and its destructor deletes them.
  if (!state->stateBlocks || !state->pipeline || !state->vertexPrograms || !state->pixelPrograms) return FALSE;
  const bool isClient = context->clientKind == kClientOpenGl;
  state->colour.isClient = state->depth.isClient = state->fog.isClient = state->vertex.flags.isClient = isClient;
  // D3DRS_COLORWRITEENABLE came with Direct3D 8; programs of older interfaces know only the plane
  // mask.
  state->colour.prefersWriteEnables = context->interfaceVersion >= kInterface8;
  state->colour.antialiasingMode = D3dAntialiasingMode(context);
  ReadTextureSettings(&state->pixel, context);
  for (const auto& row : kDefaults) D3dSetRenderState(state, row.state, row.value);
  // Until an OpenGL program says otherwise, its materials have all their colours themselves.
  if (isClient) D3dSetRenderState(state, D3DRS_COLORVERTEX, FALSE);
  // StreamState starts with kPrimitiveKinds, which is no kind at all, so a real one has to be set.
  SetPrimitiveType(state, kTriangleList);
  // The defaults marked only what differs from 0. Fields that stay 0 have to reach the engine as
  // well.
  D3dStateMarkAllDirty(state);
  return TRUE;
}

// ---- Marks ----------------------------------------------------------------------------------------------------------

void D3dStateMarkAllDirty(CD3dRenderState* state) {
  constexpr uint32_t kAll = 0xFFFFFFFF;
  state->colour.dirty = state->depth.dirty = state->fog.dirty = kAll;
  state->pixel.dirty = state->pixel.constantsDirty = state->pixel.stagesDirty = kAll;
  // Stages are marked twice, by a bit in this mask and by the bits in the stage itself, and both
  // have to be set.
  state->pixel.markedStages = (1u << kTextureStages) - 1;
  for (StageShadow& stage : state->pixel.stages) stage.dirty = kAll;
  state->vertex.dirty = state->vertex.matricesDirty = state->vertex.worldDirty = kAll;
  state->streams.dirty = kAll;
  // The constants keep their own record of what is marked, and marking them takes the adapter; the
  // constructor has no context yet and leaves this to D3dRenderStateInit.
  ShaderConstMarkAll(&state->constants.fixedFunction, state->context->adapter);
  ShaderConstMarkAll(&state->constants.shaders, state->context->adapter);
}

void D3dStateNotifySurface(CD3dRenderState* state, const CSurfaceView* view) {
  StreamState& streams = state->streams;
  // The extra round with i = 8 is the index buffer, whose mark kStreamIndices is 1 << 8 and so
  // fits the same shift.
  for (uint32_t i = 0; i <= kVertexStreams; ++i) {
    const VertexSource& source = i < kVertexStreams ? streams.streams[i] : streams.indices;
    // Only buffers are named by handle. The other sources keep addresses, which might happen to
    // equal one, so the kind is compared first.
    if (source.kind == kSourceBuffer && view->kind == kViewBuffer && source.address == view->handle)
      streams.dirty |= 1u << i;
  }
  // Targets are compared by the view in the facts rather than by handle. Nothing is unbound here:
  // the bindings stay, and only marks are set.
  if (state->depthFacts.view == view) state->depth.dirty |= kDepthTarget;
  if (state->colourFacts.view == view) state->colour.dirty |= kColourTarget;
  // The loop doesn't stop at the first match, because one texture can be set in several stages.
  for (uint32_t i = 0; i < kTextureStages; ++i) {
    const ViewHandle& texture = state->pixel.stages[i].texture;
    if (texture.handle == view->handle && texture.kind == view->kind) MarkStages(*state, i, kStageTexture);
  }
}
