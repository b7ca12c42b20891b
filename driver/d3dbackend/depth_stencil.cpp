// Depth and stencil states as the engine's registers have them.
#include "driver/d3dbackend/engine_codes.h"
#include "driver/d3dbackend/target_binding.h"
#include "driver/surface/surface.h"

namespace {

constexpr uint32_t kAlways = 8;  // Direct3D's

// The word of the depth test.
enum DepthTestField : uint32_t {
  // The word has three parts that don't overlap: bits 0 to 3 for depth, 4 to 16 for the stencil's
  // test and operations, 17 to 20 for the count of stencil bits. Each translator below replaces
  // only its own part.
  kTestsDepth = 1u << 0,
  kDepthFunctionShift = 1,
  kTestsStencil = 1u << 4,
  kStencilFunctionShift = 5,
  kStencilFailShift = 8,
  kStencilDepthFailShift = 11,
  kStencilPassShift = 14,
  kStencilBitsShift = 17,
  kDepthPart = 0xF,
  kStencilPart = 0x1FFF0,
  kStencilBits = 0xFu << kStencilBitsShift,
};
constexpr uint32_t kWritesDepth = 1u << 8;  // of the word of writes, above the stencil's write mask

// Raises the fact's dirty bit only if the value differs, so telling the same thing twice costs
// nothing.
template <class T>
void Tell(T* fact, const T& value, uint32_t bit, DepthStencilFacts* facts) {
  if (*fact == value) return;
  *fact = value;
  facts->dirty |= bit;
}

// The value isn't masked, so it has to fit its part already, or it spills into the neighbours.
void SetPart(uint32_t* word, uint32_t part, uint32_t value) { *word = (*word & ~part) | value; }

// Comes before the tests are translated, as both ask state->depth whether there is a buffer.
// Handle 0 means that none is wanted and counts as success; FALSE means that a handle was given
// but no view was found for it.
BOOL DepthStencilBind(CHwStateTranslator* state, const DepthStencilState& depth, DepthStencilFacts* facts) {
  CSurfaceView* view = FindTarget(state, depth.target, kUsageDepth);
  state->depth = view;
  Tell(&facts->view, view, kDepthFactsView, facts);
  // One step of the largest depth.
  constexpr float kStepOf16 = 1.5259022e-5f, kStepOf15 = 1.0f / 0x7FFF, kStepOf24 = 1.0f / 0xFFFFFF;
  // Also stands when there is no view.
  float step = kStepOf16;
  uint32_t stencilBits = 0;
  if (view) {
    const uint32_t format = view->surface->format->id;
    stencilBits = RtFormatToHw(format);
    step = format == Format::D16 ? kStepOf16 : format == Format::D15S1 ? kStepOf15 : kStepOf24;
  }
  Tell(&facts->resolution, step, kDepthFactsResolution, facts);
  // TranslateStencil reads this count back from the word.
  SetPart(&state->depthTest, kStencilBits, stencilBits << kStencilBitsShift);
  return view || depth.target.handle == 0;
}

void TranslateTest(CHwStateTranslator* state, const DepthStencilState& depth, DepthStencilFacts* facts) {
  // A test that always passes and writes nothing is none.
  const bool isOn = depth.test && state->depth && (depth.function != kAlways || depth.writes);
  // Without a test Direct3D writes no depths either.
  const bool writes = isOn && depth.writes;
  // For example, function 8 with writes has code 7, which gives 7 << 1 | 1 = 0xF.
  const uint32_t function = D3dCmpFuncToHw(depth.function) << kDepthFunctionShift;
  SetPart(&state->depthTest, kDepthPart, function | isOn * kTestsDepth);
  // The writes go straight to the shadow. The test word waits in the state until
  // HwStateTranslateAccel has adapted it to fragments.
  ChangeWord(&state->shadow->depth.writes, (state->shadow->depth.writes & ~kWritesDepth) | writes * kWritesDepth,
             kGroupDepthTest, state->shadow);
  Tell(&facts->function, depth.function, kDepthFactsFunction, facts);
}

void TranslateStencil(CHwStateTranslator* state, const DepthStencilState& depth) {
  CHw3dShadow* shadow = state->shadow;
  const uint32_t bits = state->depthTest >> kStencilBitsShift & 15;
  uint32_t reference = depth.stencilReference, mask = depth.stencilMask, writes = depth.stencilWriteMask;
  if (state->depth && state->depth->surface->format->id == Format::D24X1S7) {
    // One value that doesn't fit is enough to convert all three, so that they stay comparable with
    // each other.
    state->isStencilReduced = NeedsSevenBits(reference) || NeedsSevenBits(mask) || NeedsSevenBits(writes);
    if (state->isStencilReduced) {
      reference = InSevenBits(reference);
      mask = InSevenBits(mask);
      writes = InSevenBits(writes);
    }
  }
  state->stencilWriteMask = writes;
  const bool isOn = depth.stencil && state->depth;
  SetPart(&state->depthTest, kStencilPart,
          isOn * kTestsStencil | D3dCmpFuncToHw(depth.stencilFunction) << kStencilFunctionShift |
               D3dStencilOpToHw(depth.stencilFail) << kStencilFailShift |
               D3dStencilOpToHw(depth.stencilDepthFail) << kStencilDepthFailShift |
               D3dStencilOpToHw(depth.stencilPass) << kStencilPassShift);
  // Values stand at the top of their byte.
  const auto raised = [bits](uint32_t value) { return (value & 0xFF) << 8 >> bits & 0xFF; };
  // With 4 stencil bits, 0x5 becomes 0x500 >> 4 = 0x50; with 8 it stays as it is, and with none it
  // becomes 0. The mask takes the low byte, the reference the one above.
  ChangeWord(&shadow->depth.stencil, raised(mask) | raised(reference) << 8, kGroupDepthTest, shadow);
  // Only the low byte changes, as TranslateTest keeps its depth write bit right above it.
  ChangeWord(&shadow->depth.writes, (shadow->depth.writes & ~0xFFu) | raised(writes), kGroupDepthTest, shadow);
}

}  // namespace

// A failed binding doesn't stop the rest: state->depth is null then, and tests translated after it
// come out as off.
BOOL DepthStencilTranslate(CHwStateTranslator* state, const DepthStencilState& depth, DepthStencilFacts* facts) {
  const uint32_t parts = depth.dirty;
  const BOOL isBound = !(parts & kTargetDepths) || DepthStencilBind(state, depth, facts);
  if (parts & kTargetDepthTest) TranslateTest(state, depth, facts);
  if (parts & kTargetStencil) TranslateStencil(state, depth);
  if (parts & kTargetViewport) Tell(&facts->viewport, depth.viewport, kDepthFactsViewport, facts);
  if (parts & kTargetDepthRange) {
    facts->minZ = depth.minZ;
    facts->maxZ = depth.maxZ;
  }
  return isBound;
}
