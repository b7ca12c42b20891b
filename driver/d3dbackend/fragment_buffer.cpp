/*
 * Lets smoothed draws leave edge fragments in one buffer per board, and later has the engine
 * resolve them into the colour target. HwStateSizeAccel settles how much memory is wanted, and
 * HwStateTranslateAccel decides for the current state whether fragments are kept, finds the buffer
 * at first need and puts the final words into the shadow. HwStateNoteDraw then records the targets
 * of the first such draw, and HwStateResolveAccel works from that record, whatever the state says
 * by then. The board remembers a single user, through which others can force the resolve before
 * they touch the surfaces or free the buffer.
 */
#include "driver/d3dbackend/fragment_buffer.h"

#include <bit>

#include "driver/core/settings.h"
#include "driver/d3dbackend/engine_codes.h"
#include "driver/d3dbackend/target_binding.h"
#include "driver/d3dbackend/target_users.h"
#include "driver/memory/heap.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/engine_state.h"
#include "driver/state/engine_users.h"
#include "driver/surface/transfer.h"

namespace {

// PixelBlock::fragmentMode
enum EdgeMode : uint32_t {
  kEdgesPlain = 0,
  kEdgesLeaveNone = 1,  // but respect fragments that are there
  kEdgesByCoverage = 2,  // without a buffer
  kEdgesLeaveFragments = 3,
  // Covers the four modes above, which are values of one field and not separate flags.
  kEdgePart = 3,
  kAdjustsDepth = 1u << 3,
};
constexpr uint32_t kBufferLayout = 0x10000020;

// ---- The memory -----------------------------------------------------------------------------------------------------

// From the setting's megabytes, and more for large targets.
uint32_t WantedBytes(const CAdapter* adapter, const CSurface* target, uint32_t antialiasingMode) {
  constexpr uint32_t kGrowsWithTarget = 1u << 6;
  // The larger ratio to 1024 x 768 wins. 1600 x 1200 gives 2.44 by area and 1.56 by diagonal, so
  // 2.44; 640 x 480 gives 0.39 and 0.625, so 0.625. Small targets thus get less than the setting
  // says.
  float factor = 1;
  if (antialiasingMode & kGrowsWithTarget) {
    const auto width = static_cast<float>(target->width), height = static_cast<float>(target->height);
    const float byArea = width * height / (1024 * 768);
    const float byDiagonal = __builtin_sqrtf(width * width + height * height) / 1280;
    factor = byArea > byDiagonal ? byArea : byDiagonal;
  }
  // The setting's word holds the bits of a float, not a whole number.
  const float bytes = std::bit_cast<float>(SettingValue(adapter->settings, Setting::FragSize)) * factor * (1 << 20);
  const uint32_t most = IsLaterChip(adapter->chipWord) ? 0x800000 : 0x1000000;
  if (!(bytes > 0)) return 0;  // also for what is no number
  // Compared before the conversion, since a float too large for the integer has no defined result.
  return bytes >= static_cast<float>(most) ? most : static_cast<uint32_t>(bytes);
}

// Below this, fragments aren't worth keeping: HwStateSizeAccel leaves them off, and AccelAllocate
// gives up.
constexpr uint32_t kLeastBytes = 1 << 16;

// When memory is short, programs make do with less: there may be no more than a smaller buffer has just left.
CSurface* AccelAllocate(CPdev* pdev, uint32_t bytes, uint32_t column) {
  constexpr uint32_t kWidth = 2048, kStep = 2 << 20;
  // Steps of 2 MB down to 2 MB, then halves: 8, 6, 4, 2, 1 MB and so on, with 64 KB as the last
  // try.
  for (; bytes >= kLeastBytes; bytes -= bytes / 2 < kStep ? bytes / 2 : kStep) {
    CSurfaceRequest request;
    request.flags = kSurfaceLocal;
    request.format = FindFormatById(pdev->adapter->formats, Format::L8);
    request.column = column;
    request.width = kWidth;
    // L8 has one byte per pixel, so 8 MB are 4096 rows.
    request.height = bytes / kWidth;
    if (CSurface* buffer = SurfaceCreate(pdev, &request)) {
      SurfaceFillRequest fill;
      fill.rectangle = WholeOf(buffer);
      SurfaceFill(buffer, &fill);
      return buffer;
    }
  }
  return nullptr;
}

// A failed search is remembered in hasNoFragments until HwStateSizeAccel or HwStateReleaseAccel
// clears it.
BOOL HasBuffer(CHwStateTranslator* state) {
  BoardRendering& board = state->adapter->rendering;
  // Memory is searched once, not at each draw.
  if (board.fragments || board.hasNoFragments) return board.fragments != nullptr;
  // It serves programs on all heads, of which some have no memory for such.
  const auto search = [&](uint32_t column) {
    // The check of board.fragments ends the loop at the first success, and turns the second search
    // into nothing if the first has found memory.
    for (uint32_t head = 0; head < kBoardHeads && !board.fragments; ++head)
      if (CPdev* pdev = FindPdevByHead(state->adapter, head))
        board.fragments = AccelAllocate(pdev, board.fragmentBytes, column);
  };
  search(kColumnThirdImage);
  // Large desktops take all of later boards' banks, which are small. Then it lies beside what is drawn on.
  if (IsLaterChip(state->adapter->chipWord)) search(kColumnTarget);
  board.hasNoFragments = !board.fragments;
  return board.fragments != nullptr;
}

// ---- The state ------------------------------------------------------------------------------------------------------

BOOL HwStateAccelDecide(CHwStateTranslator* state, const ColourOutputState& colour) {
  constexpr uint32_t kAsked = 3;
  // HasBuffer is asked last, at the end, because it may allocate; states that can't keep fragments
  // anyway shouldn't take memory.
  if (!state->mayKeepFragments || !state->colour || !state->depth || state->drawsIntoCompanions || state->IsInBlock())
    return FALSE;
  // Both surfaces have to want it, as fragments carry colour and depth together.
  const bool isWanted = state->colour->surface->wantsSmoothEdges && state->depth->surface->wantsSmoothEdges;
  if (!IsFragmentForm(colour.antialiasingMode) && (colour.antialias != kAsked || !isWanted)) return FALSE;
  // Logic operations know no parts of pixels.
  return D3dBlendToHw(colour.logicOperation) == kLogicCopy && HasBuffer(state);
}

// Copies of the state's words. ForFragments changes only these, so the state still has the plain
// ones when fragments are no longer kept.
struct FinalWords {
  uint32_t blend, writeMask, depthTest;
};

// Fragments are whole pixels that have passed a test. What isn't to be written is blended away, and where there is no
// test, everything passes.
FinalWords ForFragments(FinalWords words, const CFormatDesc& format) {
  constexpr uint32_t kBlends = 1, kSourceOnly = 0x203, kSourceOnlyPart = 0x7FFDFC;
  constexpr uint32_t kKeepColours = 0x21, kKeepColoursPart = 0xE01DE, kKeepAlpha = 0x2001, kKeepAlphaPart = 0x71DE00;
  constexpr uint32_t kColours = 7, kAlpha = 8, kTestsDepth = 1, kTestPart = 0xF, kAlwaysNear = 7 << 1;
  // Blending that is off becomes blending that takes the source alone, so that the steps below can
  // blend colours or alpha away.
  if (!(words.blend & kBlends)) words.blend = (words.blend & ~kSourceOnlyPart) | kSourceOnly;
  const uint32_t colours = ColorWriteMask(format, kColours), alpha = ColorWriteMask(format, kAlpha),
                 mask = words.writeMask;
  // Blending can hold back all colours, alpha or both, but no single channel. A mask of red alone,
  // for example, stays as it is.
  if (mask == 0 || mask == colours || mask == alpha) {
    if (!(mask & colours)) words.blend = (words.blend & ~kKeepColoursPart) | kKeepColours;
    // True for a mask of colours only, and for an empty one if the format has alpha at all.
    if (alpha & ~mask) words.blend = (words.blend & ~kKeepAlphaPart) | kKeepAlpha;
    words.writeMask = 0xFFFFFFFF;
  }
  // This passes everything but writes no depths: the bit for that is in another word, which isn't
  // touched here.
  if (!(words.depthTest & kTestsDepth)) words.depthTest = (words.depthTest & ~kTestPart) | kTestsDepth | kAlwaysNear;
  return words;
}

// SurfaceViewSyncTarget follows this mark from a surface to the context whose fragments have to be
// resolved first.
void MarkUsed(CSurfaceView* view, CHwStateTranslator* user) {
  if (view && view->surface) view->surface->boundContext = user;
}

}  // namespace

// Expects the targets and the state's blend, mask and test words to be translated already, as it
// makes the final words from them.
void HwStateTranslateAccel(CHwStateTranslator* state, const ColourOutputState& colour) {
  CHw3dShadow* shadow = state->shadow;
  BoardRendering& board = state->adapter->rendering;
  const BOOL keeps = HwStateAccelDecide(state, colour);
  // Fragments belong to the targets they were drawn on, so they are resolved before others take
  // their place.
  if (state->isArmed && (!keeps || state->colour != state->armed.colour || state->depth != state->armed.depth))
    HwStateResolveAccel(state);
  // HwStateNoteDraw relies on this at the draw itself.
  state->keepsFragments = keeps;

  FinalWords words = {state->blend, state->writeMask, state->depthTest};
  uint32_t edges = colour.antialias == 2 ? kEdgesByCoverage : kEdgesPlain;
  if (keeps) {
    constexpr uint32_t kTriangles = 2;
    words = ForFragments(words, *state->colour->surface->format);
    // Classes below triangles leave no fragments of their own, but the buffer is bound for them,
    // too, because they may cross edges that have some.
    edges = colour.primitiveClass < kTriangles ? kEdgesLeaveNone : kEdgesLeaveFragments;
    ChangeWord(&shadow->target.addresses[2], board.fragments->placementWord, kGroupTarget, shadow);
    ChangeWord(&shadow->target.layouts[2], kBufferLayout, kGroupTarget, shadow);
    // What lies behind the buffer is somebody else's.
    constexpr uint32_t kSizePart = 0xFFFFC000, kSizeOfByte = 64;
    // A row of 2048 bytes counts 0x20000, so the size never reaches into the 14 low bits that are
    // kept. The largest buffer, 16 MB, gives 0x40000000 and still fits.
    const uint32_t size = board.fragments->width * board.fragments->height * kSizeOfByte;
    ChangeWord(&shadow->pixels.fragmentBuffer, (shadow->pixels.fragmentBuffer & ~kSizePart) | size, kGroupClip, shadow);
  }
  constexpr uint32_t kChipsThatAdjust = 0x3C0;
  uint32_t mode = (shadow->pixels.fragmentMode & ~(kEdgePart | kAdjustsDepth)) | edges;
  if (state->adapter->chipWord & kChipsThatAdjust && SettingValue(state->adapter->settings, Setting::AdjustZ))
    mode |= kAdjustsDepth;
  ChangeWord(&shadow->pixels.fragmentMode, mode, kGroupClip, shadow);
  // Written in either case: without fragments these are the state's own words, which undo what an
  // earlier call has adapted.
  ChangeWord(&shadow->pixels.blend, words.blend, kGroupBlend, shadow);
  ChangeWord(&shadow->target.writeMask, words.writeMask, kGroupWriteMask, shadow);
  ChangeWord(&shadow->depth.test, words.depthTest, kGroupDepthTest, shadow);
}

void HwStateSizeAccel(CHwStateTranslator* state, const CSurface* target, uint32_t antialiasingMode) {
  constexpr uint32_t kFragments = 1, kEverywhere = 1u << 4;
  // Bits 1 to 3 of the mode have to be 1, and bit 4 has to be set.
  if ((antialiasingMode >> 1 & 7) != kFragments || !(antialiasingMode & kEverywhere)) return;
  if (!IsFragmentForm(antialiasingMode) && !target->wantsSmoothEdges) return;
  const uint32_t bytes = WantedBytes(state->adapter, target, antialiasingMode);
  if (bytes < kLeastBytes) return;
  state->mayKeepFragments = 1;
  BoardRendering& board = state->adapter->rendering;
  board.hasNoFragments = FALSE;  // since the last search others may have given memory back
  // The buffer only grows. Targets that want less share the larger one.
  if (bytes <= board.fragmentBytes) return;
  // Nothing is allocated here. HasBuffer does so with the new size when a state first needs it.
  HwStateReleaseAccel(state->adapter);
  board.fragmentBytes = bytes;
}

// The order matters: the resolve still reads from the buffer and notes its last use, and contexts
// have to forget it before it is deleted.
void HwStateReleaseAccel(CAdapter* adapter) {
  BoardRendering& board = adapter->rendering;
  if (board.fragmentUser) HwStateResolveAccel(board.fragmentUser);
  if (board.fragments && board.contexts) ContextsForgetFragments(adapter);
  delete board.fragments;
  board.fragments = nullptr;
  board.hasNoFragments = 0;
}

// ---- Use ------------------------------------------------------------------------------------------------------------

void HwStateNoteDraw(CHwStateTranslator* state) {
  // Only the first draw after a resolve is noted. Later ones add to the same fragments, and
  // HwStateTranslateAccel resolves when the targets change.
  if (!state->keepsFragments || state->isArmed) return;
  const CHw3dShadow& shadow = *state->shadow;
  state->isArmed = 1;
  state->adapter->rendering.fragmentUser = state;
  // The words come from the shadow as this draw had them, since the shadow may hold others by the
  // time of the resolve.
  state->armed = {state->colour,     state->depth, {}, {}, shadow.depth.test, shadow.pixels.fragmentMode,
                  shadow.pixels.fragmentBuffer};
  // Slot 0 is colour, 1 depth and 2 the fragment buffer.
  for (uint32_t slot = 0; slot < 3; ++slot) {
    state->armed.addresses[slot] = shadow.target.addresses[slot];
    state->armed.layouts[slot] = shadow.target.layouts[slot];
  }
  MarkUsed(state->colour, state);
  MarkUsed(state->depth, state);
}

void HwStateResolveAccel(CHwStateTranslator* state) {
  if (!state->isArmed) return;
  constexpr uint32_t kResolve = 9;
  CAdapter* adapter = state->adapter;
  CIndirectCmdBuffer* buffer = adapter->indirectBuffer;
  const ArmedTargets& armed = state->armed;
  // Cleared before anything is sent, so a call that comes back here in the meantime returns at
  // once. The record itself stays intact and is read to the end.
  state->isArmed = 0;
  adapter->rendering.fragmentUser = nullptr;
  MarkUsed(armed.colour, nullptr);
  MarkUsed(armed.depth, nullptr);

  buffer->rangeStartFlags = kRangeFramed;
  {
    // Room for two groups of four values and one of three, each with a word in front. It has to
    // change along with what is emitted.
    PacketFrame frame(buffer, 5 + 5 + 4);
    frame.Emit<kPktSurface0, kPktSurface0 + 1, kPktSurface2, kPktSurface2 + 1>(armed.addresses[0], armed.layouts[0],
                                                                               armed.addresses[2], armed.layouts[2]);
    frame.Emit<kPktSurface1, kPktSurface1 + 1, kPktDepthTest, kPktFragmentMode>(armed.addresses[1], armed.layouts[1],
                                                                                armed.depthTest, armed.fragmentMode);
    // The control word is written twice: first to start the resolve, then to restore the mode that
    // draws use.
    frame.Emit<kPktFragmentBuffer, kPktControl, kPktControl>(armed.fragmentBuffer, kResolve,
                                                             adapter->shared->controlMode);
  }
  DmaFlush(buffer);
  // No shadow has seen these writes.
  constexpr uint32_t kWritten = kGroupTarget | kGroupDepthSurface | kGroupDepthTest | kGroupClip;
  // The next emission therefore writes the shadow's own words over those of the resolve.
  EngineStateMarkDirty(adapter->engineState, kWritten, kWritten);
  SurfaceFlushFence(adapter, kFlushColour | kFlushDepth, armed.colour, armed.depth);
  // The buffer was read by the same commands, so it takes over the colour surface's last use,
  // which the flush has to set first. It must still exist here.
  adapter->rendering.fragments->block->lastUse = armed.colour->surface->block->lastUse;
}

// Resolves for whichever context has fragments on the board, not just one of this device.
void ResolveCurrentContext(CPdev* pdev) {
  if (CHwStateTranslator* user = pdev->adapter->rendering.fragmentUser) HwStateResolveAccel(user);
}
