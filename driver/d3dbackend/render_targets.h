// Where a context of the 3D engine draws: the surfaces that it has bound, how much of them it may change, and what its
// states mean there. Everything runs under the device lock, and inside the hardware-access guard where packets are
// sent.
#pragma once

#include "driver/core/geometry.h"
#include "driver/d3dbackend/context_state.h"
#include "driver/d3dbackend/view_tables.h"
#include "driver/state/register_shadow.h"

class CHwStateTranslator;

// A context ends: it lets go what it has bound. May be called twice.
void HwStateShutdown(CHwStateTranslator* state);

// Surfaces whose pixels the engine still has to put together, and what it needs for that.
struct ArmedTargets {
  CSurfaceView *colour, *depth;
  uint32_t addresses[3], layouts[3];  // of surface slots
  uint32_t depthTest, fragmentMode, fragmentBuffer;
};

class CHwStateTranslator : public DevObject {
 public:
  CHwStateTranslator() = default;
  ~CHwStateTranslator() { HwStateShutdown(this); }
  CHwStateTranslator(const CHwStateTranslator&) = delete;
  CHwStateTranslator& operator=(const CHwStateTranslator&) = delete;

  // Set by the context, before anything else happens.
  CAdapter* adapter = nullptr;
  uint32_t head = 0;
  CHw3dShadow* shadow = nullptr;
  D3dLocalRecord* record = nullptr;  // whose surfaces the handles name; null after that object's end
  uint32_t isAttached = 0;

  // Null: none, or one that can't be drawn into. Clears and draws leave it out.
  CSurfaceView* colour = nullptr;
  CSurfaceView* depth = nullptr;
  // Smooth edges: the engine draws into the larger companions of both surfaces.
  uint32_t drawsIntoCompanions = 0;
  float scaleX = 1, scaleY = 1;  // pixels there for each one of the target
  // Small levels of a texture share a block: where the target begins there.
  int32_t originX = 0, originY = 0;
  bool IsInBlock() const { return (originX | originY) != 0; }
  uint32_t hasMovedDepths = 0;  // to there
  // What draws may change can reach farther than the engine. How many parts it takes then, and the present one, which
  // begins at this pixel of both surfaces.
  uint32_t parts = 1, part = 0;
  int32_t partX = 0, partY = 0;
  uint32_t drawnParts = 0;  // of a draw that has more to come
  RECTL clip = {0, 0, 0, 0};  // what draws may change of it, in pixels of the target

  // What cuts clears, in pixels of the target.
  RECTL viewport = {0, 0, 0, 0};
  RECTL scissor = {0, 0, 0, 0};
  uint32_t hasScissor = 0;
  uint32_t writeMask = 0xFFFFFFFF;                 // of colours, as the engine takes it
  uint32_t stencilWriteMask = 0xFF;
  uint32_t isStencilReduced = 0;                   // to seven bits

  // Words that depend on how edges are drawn, as they would be without.
  uint32_t blend = 0, depthTest = 0;

  // Smooth edges by fragments, see fragment_buffer.h.
  uint32_t mayKeepFragments = 0;  // the program wanted that when it made the context
  uint32_t keepsFragments = 0;    // with the present states
  uint32_t isArmed = 0;           // draws have left some, in these surfaces
  ArmedTargets armed = {};
};

// ---- Life -----------------------------------------------------------------------------------------------------------

// When the first fields are set.
void HwStateAttach(CHwStateTranslator* state);
// Whether the context may draw smooth edges by fragments: goes by the setting "AAMode" as the program has it.
void HwStateSizeAccel(CHwStateTranslator* state, const CSurface* target, uint32_t antialiasingMode);
// The view is about to go, and with it the memory that it stands for. This is for each context,
void HwStateForgetSurface(CHwStateTranslator* state, const CSurfaceView* view);
// and this once for the board, which may have cleared or compressed it.
void DropFastClearSurface(CAdapter* adapter, const CSurfaceView* view);

// ---- From states to registers ---------------------------------------------------------------------------------------

// In this order, when one of the two groups has changed. They do what the groups' dirty words mark, and leave the marks
// to the caller. FALSE when a surface can't be bound; everything else is translated nevertheless.
BOOL DepthStencilTranslate(CHwStateTranslator* state, const DepthStencilState& depth, DepthStencilFacts* facts);
BOOL ColorOutputTranslate(CHwStateTranslator* state, const ColourOutputState& colour, const DepthStencilState& depth,
                          ColourOutputFacts* facts, DepthStencilFacts* depthFacts);

// ---- Drawing --------------------------------------------------------------------------------------------------------

// Brings the contents to where the engine draws next: others may have led them elsewhere.
void MoveContents(const CHwStateTranslator* state);
// The engine looks for a pixel's depth at the pixel's own place. For a small level depths are moved there before the
// first draw, behind MoveContents, and back with the next flush.
void MoveDepths(CHwStateTranslator* state);
// Makes the context the board's current one and sends what the engine doesn't hold of its state.
void D3dMakeCurrent(CHwStateTranslator* state);
// After each draw.
void HwStateNoteDraw(CHwStateTranslator* state);

// What the engine has drawn reaches memory, and the surfaces know the fence behind it. FALSE: nothing is bound.
enum TargetFlushFlags : uint32_t {
  kFlushColour = 0x100,
  kFlushDepth = 0x200,
  kFlushFenceFirst = 0x400,
  kFlushWithNextKick = 1u << 31,  // the caller has more for the ring
};
BOOL EmitTargetFlush(CHwStateTranslator* state, uint32_t flags);

// ---- Clears ---------------------------------------------------------------------------------------------------------

enum ClearFlags : uint32_t { kClearTarget = 1, kClearDepth = 2, kClearStencil = 4, kClearComputed = 8 };
struct ClearOrder {
  uint32_t flags;   // ClearFlags
  uint32_t colour;  // A8R8G8B8
  float depth;
  uint32_t stencil;
};
// Answers 0, or the interface's error. Many rectangles may come in several calls. The states have been translated; what
// couldn't be bound isn't cleared.
uint32_t D3dClearTargets(CHwStateTranslator* state, const ClearOrder& order, const RECTL* rectangles, uint32_t count);
