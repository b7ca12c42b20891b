// Where a context of the 3D engine draws: the surfaces that it has bound, how much of them it may change, and what its
// states mean there. Everything runs under the device lock, and inside the hardware-access guard where packets are sent.
#pragma once

#include "driver/core/geometry.h"
#include "driver/state/register_shadow.h"

class CFragmentBuffer;
class CSurfaceView;
struct ColourOutputFacts;   // context_state.h
struct ColourOutputState;
struct D3dLocalRecord;      // view_tables.h
struct DepthStencilFacts;
struct DepthStencilState;

class CHwStateTranslator : public DevObject {
 public:
  CHwStateTranslator() = default;
  ~CHwStateTranslator();  // HwStateShutdown comes first
  CHwStateTranslator(const CHwStateTranslator&) = delete;
  CHwStateTranslator& operator=(const CHwStateTranslator&) = delete;

  CAdapter* adapter = nullptr;
  uint32_t head = 0;
  uint32_t index = 0;               // the context's handle
  CHw3dShadow* shadow = nullptr;
  D3dLocalRecord* record = nullptr;  // whose surfaces the handles name; null after that object's end
  uint32_t hasWriteEnables = 0;      // COLORWRITEENABLE counts, not PLANEMASK: from the runtime's version 8 on
  uint32_t isInScene = 0;

  // Null: none, or one that can't be drawn into. Clears and draws leave it out.
  CSurfaceView* colour = nullptr;
  CSurfaceView* depth = nullptr;
  // What draws may change, in pixels of the surfaces that the engine draws into.
  RECTL clip = {0, 0, 0, 0};
  // Smooth edges: the engine draws into the larger companions of both surfaces.
  uint32_t drawsIntoCompanions = 0;
  float scaleX = 1, scaleY = 1;      // pixels there for each one of the target

  uint32_t writeMask = 0xFFFFFFFF;   // of the colour, as the engine takes it
  uint32_t stencilWriteMask = 0xFF;
  uint32_t isStencilReduced = 0;     // to seven bits

  CFragmentBuffer* fragments = nullptr;  // owned; null: edges stay as they are
};

// ---- Life -----------------------------------------------------------------------------------------------------------

// The fields up to `isInScene` are the caller's; they are set before.
void HwStateAttach(CHwStateTranslator* state);
// Before a context ends: it draws no more, and lets go what it holds.
void HwStateShutdown(CHwStateTranslator* state);
// A view ends, and with it the memory that it stands for.
void HwStateForgetSurface(CHwStateTranslator* state, CSurfaceView* view);
// The same for what the board as a whole remembers. Once for each view.
void BoardForgetSurface(CAdapter* adapter, CSurfaceView* view);

// ---- From states to registers ---------------------------------------------------------------------------------------

// In this order; both are FALSE when a surface can't be bound. They read the groups' dirty words and leave them.
BOOL DepthStencilTranslate(CHwStateTranslator* state, const DepthStencilState& depth, DepthStencilFacts* facts);
BOOL ColorOutputTranslate(CHwStateTranslator* state, const ColourOutputState& colour, const DepthStencilState& depth,
                          ColourOutputFacts* facts, DepthStencilFacts* depthFacts);
BOOL HwStateTranslateAccel(CHwStateTranslator* state, const ColourOutputState& colour, const DepthStencilState& depth);

// ---- Drawing --------------------------------------------------------------------------------------------------------

// Makes the context the board's current one and sends what the engine doesn't hold of its state.
void D3dMakeCurrent(CHwStateTranslator* state);
// After each draw.
void HwStateNoteDraw(CHwStateTranslator* state);

// What the engine has drawn reaches memory, and the surfaces know the fence behind it. FALSE: nothing is bound.
enum TargetFlushFlags : uint32_t { kFlushColour = 0x100, kFlushDepth = 0x200, kFlushFenceFirst = 0x400 };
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
uint32_t D3dClearTargets(CHwStateTranslator* state, const DepthStencilState& depth, const ClearOrder& order,
                         const RECTL* rectangles, uint32_t count);
