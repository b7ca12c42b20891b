/*
 * Turns the marked parts of a context's state into register values, and lets a draw through when
 * all of them could be translated. D3dDraw validates by way of PrepareDraw, hands the vertices to
 * the pipeline and then notes the textures as in use; who draws by other means puts D3dPrepareDraw
 * before and D3dNoteDraw behind. Validation goes from the targets over fog and pixel shaders to
 * the vertices and the control word, since earlier steps leave facts and marks for later ones.
 * `hasFailed` brings a failed translation back until it succeeds.
 */
#include "driver/d3d/validation.h"

#include <bit>

#include "driver/d3d/contexts.h"
#include "driver/d3d/fog.h"
#include "driver/d3d/pixel/shader_manager.h"
#include "driver/d3d/vertex_pipeline.h"
#include "driver/d3dbackend/pipeline_state.h"
#include "driver/d3dbackend/render_targets.h"
#include "driver/memory/heap.h"
#include "driver/state/engine_state.h"
#include "driver/surface/surface.h"

namespace {

// How the engine rasterises.
void SetControlWord(CD3dRenderState* state) {
  constexpr uint32_t kAlways = 0x860E00;
  const DrawSetup& setup = state->setup;
  const StageSummaryFlags flags = state->units.flags;
  // Needs the flags of the units and the facts of the colour target, which is why Translate comes
  // here last.
  const uint32_t control = kAlways | setup.operation | setup.lastPixel << 22 | flags.controlBit21 << 21 |
                           flags.allCombinerStages << 19 | state->colourFacts.control;
  // Cleared ahead of the comparison, because the facts are used up even when the word comes out
  // the same.
  state->colourFacts.dirty = 0;
  TargetBlock& target = state->context->shadow->target;
  if (target.control == control) return;
  target.control = control;
  target.dirty->groups[0] |= kGroupControl;
}

}  // namespace

BOOL D3dValidateTargets(CD3dRenderState* state) {
  const uint32_t marks = state->depth.dirty | state->colour.dirty;
  // Nothing has changed, so the last outcome still holds.
  if (!marks) return !state->hasUnboundTarget;
  CHwStateTranslator* targets = state->context->targets;
  // Depth is translated when it's marked, but colour each time, as it is worked out from both
  // targets. A failure of the first doesn't keep the second from being tried.
  const BOOL hasDepth = !state->depth.dirty || DepthStencilTranslate(targets, state->depth, &state->depthFacts);
  const BOOL hasColour =
      ColorOutputTranslate(targets, state->colour, state->depth, &state->colourFacts, &state->depthFacts);
  state->hasUnboundTarget = !hasDepth || !hasColour;
  if (state->hasUnboundTarget) return FALSE;
  // After a failure the marks of both stay, and the next call tries again. `marks` still tells of
  // a new scale when they are gone.
  state->depth.dirty = state->colour.dirty = 0;
  if (marks & kTargetScale) MoveContents(targets);
  return TRUE;
}

namespace {

void ForgetMarks(D3dStateShadow* pixel) {
  // Goes from one set bit to the next: 0b101 visits stages 0 and 2. `markedStages` may be cleared
  // only behind the loop.
  for (uint32_t marked = pixel->markedStages; marked; marked &= marked - 1)
    pixel->stages[std::countr_zero(marked)].dirty = 0;
  pixel->dirty = pixel->constantsDirty = pixel->stagesDirty = pixel->markedStages = 0;
}

// What vertices depend on.
BOOL IsVertexMarked(const CD3dRenderState& state) {
  // The marks for matrices and worlds aren't looked at, so they need vertex.dirty or another of
  // these beside them to have an effect.
  return (state.vertex.dirty | state.units.changes | state.units.stageChanges | state.vertexFog.changes |
          state.depthFacts.dirty) != 0;
}
// depthFacts.dirty also sends Translate to the pixel shaders, so this mustn't run before that step
// is done.
void ForgetVertexMarks(CD3dRenderState* state) {
  state->vertex.dirty = state->vertex.matricesDirty = state->vertex.worldDirty = 0;
  state->units.changes = state->units.stageChanges = state->vertexFog.changes = state->depthFacts.dirty = 0;
}

// Others may have drawn on them since.
void NoteTextures(const CD3dRenderState& state) {
  // Units look into memory again when they get their words once more: three groups for each.
  constexpr uint32_t kAllUnits = 0xFFF;
  for (uint32_t i = 0; i < state.units.count; ++i) {
    const CSurfaceView* texture = state.units.stages[i].texture;
    CSurface* surface = texture ? texture->surface : nullptr;
    if (!surface) continue;
    if (surface->shadowPair.current) [[unlikely]]
      SurfaceShadowRestore(&surface->shadowPair, nullptr);  // with smooth edges
    // One stale texture makes all units load their words again, so the flag is cleared to keep
    // later calls from repeating it.
    if (!(surface->viewFlags & kUnitsStale)) continue;
    surface->viewFlags &= ~kUnitsStale;
    state.context->adapter->engineState->pendingStages = kAllUnits;
  }
}

// Each step marks what those behind it read, and leaves its own marks until it has succeeded.
BOOL Translate(CD3dRenderState* state) {
  if (!D3dValidateTargets(state)) return FALSE;
  FogState& fog = state->fog;
  if (fog.isOn && fog.tableMode) {
    const uint32_t isPlaced = state->vertexPrograms->TakesMatrices();
    // A change between programs with and without matrices has to mark the parameters itself, since
    // no fog state was set.
    if (fog.isPlacedByMatrices != isPlaced) fog.dirty |= kFogParameters;
    fog.isPlacedByMatrices = isPlaced;
  }
  // While fog is off, marks other than kFogEnable are dropped below without an update.
  if (fog.dirty & kFogEnable || (fog.dirty && fog.isOn))
    FogUpdate(fog, state->depthFacts, &state->vertexFog, &state->context->shadow->fog);
  fog.dirty = 0;
  // Pixel shaders may write depths, if there are any.
  if (state->pixel.dirty || state->depthFacts.dirty & kDepthFactsView) {
    // Returns ahead of ForgetMarks, so the pixel marks are still there for the next try.
    if (!ShaderManagerSelect(state->pixelPrograms, &state->pixel, &state->units)) return FALSE;
    ForgetMarks(&state->pixel);
    if (state->units.stageChanges & kSummaryCount) NoteTextures(*state);  // more of them, in the middle of a call
  }
  if (IsVertexMarked(*state)) {
    // Stands behind the pixel step, which is given the units and may leave changes in them that
    // vertices depend on.
    if (!state->vertexPrograms->PipeStateValidate()) return FALSE;
    ForgetVertexMarks(state);
  }
  SetControlWord(state);
  return TRUE;
}

}  // namespace

BOOL D3dValidateAndEmit(CD3dRenderState* state) {
  // Clears may have translated the targets, but not what others make of them.
  if (state->colour.dirty | state->colourFacts.dirty | state->depth.dirty | state->depthFacts.dirty | state->fog.dirty |
      state->pixel.dirty | state->vertex.dirty | state->hasFailed) {
    // When a late step fails, marks of earlier ones are already gone, such as that of the fog.
    // It's this flag that makes the next draw translate again.
    state->hasFailed = !Translate(state);
    if (state->hasFailed) return FALSE;
  }
  // Clears the marks of streams and setup, which therefore outlast a failure above.
  if (state->streams.dirty | state->setup.dirty) VertexPipelineUpdate(state->pipeline, state);
  return TRUE;
}

// Draws come by the thousand, and each needs the two that follow.
[[gnu::always_inline]] static inline void NoteDraw(CD3dRenderState* state) {
  if (CHwStateTranslator* targets = state->context->targets; targets->keepsFragments) [[unlikely]]
    HwStateNoteDraw(targets);
  const auto use = [](const CSurface* read) {
    if (read->block) read->block->lastUse = kUnfencedUse;
  };
  for (uint32_t i = 0; i < state->units.count; ++i) {
    const CSurfaceView* texture = state->units.stages[i].texture;
    if (!texture || !texture->surface) continue;
    use(texture->surface);
    const SurfacePair& converted = texture->surface->convertedPair;
    // The companion has a block of its own, which has to be marked as well.
    if (converted.set && converted.companion) [[unlikely]] use(converted.companion);
  }
}

[[gnu::always_inline]] static inline BOOL PrepareDraw(CD3dRenderState* state, uint32_t kind, const DrawOffsets& offsets,
                                                       uint32_t* hasDrawn) {
  CD3dContext* context = state->context;
  // Kind and offsets have to be in the state before validation, because VertexPipelineUpdate takes
  // them from there.
  if (state->streams.primitive != kind) SetPrimitiveType(state, kind);
  if (state->streams.offsets != offsets) D3dSetDrawOffsets(state, offsets);
  if (!D3dValidateAndEmit(state)) return FALSE;
  // A draw that couldn't be prepared leaves this FALSE, so the work falls to the first one that
  // can.
  if (!*hasDrawn) {
    // Others may have had the targets meanwhile.
    context->DrawsOnTarget();
    NoteTextures(*state);
    MoveContents(context->targets);
    if (context->targets->IsInBlock()) [[unlikely]] MoveDepths(context->targets);
  }
  D3dMakeCurrent(context->targets);
  *hasDrawn = TRUE;
  return TRUE;
}

void D3dDraw(CD3dRenderState* state, uint32_t kind, const DrawOffsets& offsets, const VertexRun& vertices,
             uint32_t* hasDrawn) {
  if (!PrepareDraw(state, kind, offsets, hasDrawn)) return;
  VertexPipelineDraw(state->pipeline, vertices);
  NoteDraw(state);
}

// The next draw begins with the part that this one ends with.
BOOL D3dNextPart(CD3dRenderState* state) {
  CHwStateTranslator* targets = state->context->targets;
  if (targets->parts == 1) [[likely]] return FALSE;
  // With three parts, a draw that starts at part 0 goes 0, 1, 2. `part` isn't moved on at the end,
  // so the next draw goes 2, 0, 1 and binds nothing new for its first part.
  if (++targets->drawnParts == targets->parts) {
    targets->drawnParts = 0;
    return FALSE;
  }
  targets->part = (targets->part + 1) % targets->parts;
  // Without a mark the next validation would take the targets for unchanged and stay on the old
  // part.
  state->depth.dirty |= kTargetClip;
  return TRUE;
}

void D3dNoteDraw(CD3dRenderState* state) { NoteDraw(state); }

BOOL D3dPrepareDraw(CD3dRenderState* state, uint32_t kind, const DrawOffsets& offsets, uint32_t* hasDrawn) {
  return PrepareDraw(state, kind, offsets, hasDrawn);
}
