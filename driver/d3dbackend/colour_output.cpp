// How colours get into the target: write mask, logic operation, alpha test and blending, and the part that may be
// drawn.
#include "driver/d3dbackend/engine_codes.h"
#include "driver/d3dbackend/fragment_buffer.h"
#include "driver/d3dbackend/target_binding.h"
#include "driver/state/engine_users.h"
#include "driver/surface/surface.h"
#include "driver/surface/transfer.h"

namespace {

constexpr uint32_t kOne = 2, kZero = 1, kBothSourceAlpha = 12, kBothInverseSourceAlpha = 13;  // Direct3D's factors
constexpr uint32_t kAdd = 1, kSubtract = 2, kMin = 4, kMax = 5;

// The blend word. Its factors stand apart for colours and alpha.
enum BlendField : uint32_t {
  // Each factor has four bits and each operation three, so blending fills bits 0 to 22. Bits 23
  // and 24 belong to TranslateRounding. Each of the two translators keeps the other's bits.
  kBlends = 1u << 0,
  kSourceShift = 1,
  kDestinationShift = 5,
  kSourceAlphaShift = 9,
  kDestinationAlphaShift = 13,
  kOperationShift = 17,
  kAlphaOperationShift = 20,
  kBlendPart = 0x7FFFFF,
  kDithers = 1u << 23,
  kRounds = 3u << 23,
  kRoundingPart = 3u << 23,
};

constexpr uint32_t kFactLogicShift = 4, kFactNoWindow = 1u << 20;  // of the control word

// ---- Masks ----------------------------------------------------------------------------------------------------------

// From a bit for each of red, green, blue, alpha to those of a pixel.
uint32_t ColorWriteMaskBits(const CFormatDesc& format, uint32_t enables) {
  // Worked on as a copy, since the luminance formats get masks of their own below. Their luminance
  // goes by the red bit alone: for A8L8, enables 1 give 0x00FF and 9 give 0xFFFF.
  FormatChannels masks = format.masks;
  if (format.id == Format::L8) masks = {.red = 0xFF};
  if (format.id == Format::A8L8) masks = {.red = 0x00FF, .alpha = 0xFF00};
  if (format.id == Format::L16) masks = {.red = 0xFFFF};
  return (enables & 1 ? masks.red : 0) | (enables & 2 ? masks.green : 0) | (enables & 4 ? masks.blue : 0) |
         (enables & 8 ? masks.alpha : 0);
}

// Repeats a pixel's mask until it fills a word of 32 bits, as fills and the engine's mask take it:
// 0xF800 for 16 bits becomes 0xF800F800. Bits above the pixel's size are dropped, and other sizes
// give 0.
uint32_t ColorWriteMaskReplicate(const CFormatDesc& format, uint32_t mask) {
  switch (format.bitsPerPixel) {
    case 8: return (mask & 0xFF) * 0x01010101;
    case 16: return (mask & 0xFFFF) * 0x00010001;
    case 32: return mask;
    default: return 0;
  }
}

// Makes the mask that clears use as well. It reads the marks in `colour.dirty` itself, so those
// must still be there when this runs. Without a target the mask is 0.
void TranslateWriteMask(CHwStateTranslator* state, const ColourOutputState& colour) {
  uint32_t mask = 0;
  if (state->colour) {
    const CFormatDesc& format = *state->colour->surface->format;
    const uint32_t set = colour.dirty & (kTargetByEnables | kTargetByPlanes);
    // One mark alone says which mask was set last. With both or neither, as after a mere change of
    // target, prefersWriteEnables decides.
    const bool byEnables = set == kTargetByEnables || (set != kTargetByPlanes && colour.prefersWriteEnables);
    mask = ColorWriteMaskReplicate(format,
                                   byEnables ? ColorWriteMaskBits(format, colour.writeEnables) : colour.planeMask);
  }
  state->writeMask = mask;
}

// ---- Blending -------------------------------------------------------------------------------------------------------

struct Factors {
  BlendFactor source, destination;
};

// The two "both" factors set source and destination at once, so `destination` is ignored with
// them. All others are looked up one by one, with regard to whether the target stores alpha.
Factors FactorsOf(uint32_t source, uint32_t destination, TargetAlpha alpha) {
  constexpr BlendFactor kSourceAlpha = {6, 6}, kInverseSourceAlpha = {7, 7};
  if (source == kBothSourceAlpha) return {kSourceAlpha, kInverseSourceAlpha};
  if (source == kBothInverseSourceAlpha) return {kInverseSourceAlpha, kSourceAlpha};
  return {BlendFactorToHw(source, alpha), BlendFactorToHw(destination, alpha)};
}

// A blend that leaves the source as it is needs none.
bool NeedsBlending(const ColourOutputState& colour) {
  if (!colour.blend) return false;
  // Source * 1 plus or minus target * 0 is the source. Minimum and maximum don't count as plain,
  // because they compare with the target whatever the factors say.
  const bool isPlain = colour.sourceBlend == kOne && colour.sourceBlendAlpha == kOne &&
                       colour.destinationBlend == kZero && colour.destinationBlendAlpha == kZero &&
                       (colour.blendOperation == kAdd || colour.blendOperation == kSubtract);
  return !isPlain;
}

// Renews bits 0 to 22 of the blend word from the factors, the operation and the target's format.
// It therefore has to run again after a new target or logic operation, not just after a new blend
// state.
void TranslateBlending(CHwStateTranslator* state, const ColourOutputState& colour) {
  // Blending is switched on just while the logic operation is a copy; any other one turns it off.
  const bool isCopy = D3dBlendToHw(colour.logicOperation) == kLogicCopy;
  const CFormatRecord* record = state->colour ? state->colour->surface->format->records[kUsageTarget] : nullptr;
  const TargetAlpha alpha = record && record->traits.noAlpha ? TargetAlpha::None : TargetAlpha::Stored;
  const Factors colours = FactorsOf(colour.sourceBlend, colour.destinationBlend, alpha);
  // A looked-up factor holds a code for colours and one for alpha, so equal numbers for both need
  // one lookup.
  const bool isOwn =
      colour.sourceBlendAlpha != colour.sourceBlend || colour.destinationBlendAlpha != colour.destinationBlend;
  const Factors alphas = isOwn ? FactorsOf(colour.sourceBlendAlpha, colour.destinationBlendAlpha, alpha) : colours;
  uint32_t factors = colours.source.colour << kSourceShift | colours.destination.colour << kDestinationShift |
                     alphas.source.alpha << kSourceAlphaShift | alphas.destination.alpha << kDestinationAlphaShift;
  // These two take both sides as they are.
  if (colour.blendOperation == kMin || colour.blendOperation == kMax)
    factors = 1 << kSourceShift | 1 << kDestinationShift | 1 << kSourceAlphaShift | 1 << kDestinationAlphaShift;
  // There is one operation in the state, and it goes into both fields.
  const uint32_t operation = D3dBlendOpToHw(colour.blendOperation);
  // The factors are written even if bit 0 stays off, and the rounding bits above kBlendPart are
  // kept.
  state->blend = (state->blend & ~kBlendPart) | (NeedsBlending(colour) && isCopy) * kBlends | factors |
                 operation << kOperationShift | operation << kAlphaOperationShift;
}

void TranslateBlendConstant(CHwStateTranslator* state, const Vec4& constant) {
  const auto ten = [](float value) -> uint32_t {
    // The tests come before the conversion because a float outside the range can't be converted to
    // an integer reliably. Inside, the fraction is cut: 0.5 gives 511.
    return value >= 1 ? 1023 : value > 0 ? static_cast<uint32_t>(value * 1023) : 0;  // NaN is 0
  };
  PixelBlock& pixels = state->shadow->pixels;
  // Each word holds two channels, sixteen bits apart: red 1 and green 0.5 give 1023 << 16 | 511 =
  // 0x03FF01FF.
  ChangeWord(&pixels.blendGreenRed, ten(constant.y) | ten(constant.x) << 16, kGroupBlend, state->shadow);
  ChangeWord(&pixels.blendAlphaBlue, ten(constant.w) | ten(constant.z) << 16, kGroupBlend, state->shadow);
}

// Writes no engine word itself: it leaves the bits in the facts and marks them for whoever puts
// the control word together.
void TranslateControl(const ColourOutputState& colour, ColourOutputFacts* facts) {
  const uint32_t control =
      D3dBlendToHw(colour.logicOperation) << kFactLogicShift | (colour.isClient ? 0 : kFactNoWindow);
  // An equal value leaves `dirty` as it is, so an earlier change that nobody has taken yet isn't
  // lost.
  if (facts->control == control) return;
  facts->control = control;
  facts->dirty = TRUE;
}

// One word takes the switch in bit 0, the function from bit 1 on and the reference in bits 8 to
// 15. The reference is cut to eight bits, or a larger one would spill into the bits above.
void TranslateAlphaTest(CHwStateTranslator* state, const ColourOutputState& colour) {
  constexpr uint32_t kUpperLimits = 0xFF000000;
  ChangeWord(&state->shadow->pixels.alphaTest,
         (colour.alphaTest ? 1 : 0) | D3dCmpFuncToHw(colour.alphaFunction) << 1 | (colour.alphaReference & 0xFF) << 8 |
             kUpperLimits,
         kGroupBlend, state->shadow);
}

void TranslateRounding(CHwStateTranslator* state, const ColourOutputState& colour) {
  const uint32_t format = state->colour ? state->colour->surface->format->id : uint32_t{Format::kNone};
  // These formats get neither rounding bit, whatever the dither state says. Without a target the
  // format is kNone, which counts as one of the others.
  const bool isDeep = format == Format::A2B10G10R10 || format == Format::A2R10G10B10 || format == Format::L16 ||
                      format == Format::A2R10G10B10Second;
  // kRounds includes the bit of kDithers, so both are cleared first. Otherwise bit 24 would stay
  // set after a change from rounding to dithering.
  state->blend = (state->blend & ~kRoundingPart) | !isDeep * (colour.dither ? kDithers : kRounds);
}

// ---- Rectangles -----------------------------------------------------------------------------------------------------

constexpr LONG kLastClipEnd = kEngine3dReach - 1;

// Programs choose these numbers: edges beyond 32 bits are cut.
RECTL RectOf(const ContextRect& r) {
  const auto end = [](int32_t start, int32_t length) {
    // In 32 bits, x = 10 with a width of 0x7FFFFFFF would overflow, and the rectangle could end
    // before it begins. Here its end becomes 0x7FFFFFFF.
    const int64_t sum = int64_t{start} + length;
    return static_cast<LONG>(sum > 0x7FFFFFFF ? 0x7FFFFFFF : sum < -0x7FFFFFFF ? -0x7FFFFFFF : sum);
  };
  return {r.x, r.y, end(r.x, r.width), end(r.y, r.height)};
}

constexpr LONG Between(LONG low, LONG value, LONG high) { return value < low ? low : value > high ? high : value; }

// What draws may change, in pixels of the target.
RECTL ClipOf(CHwStateTranslator* state, const DepthStencilState& depth) {
  // Viewport and scissor are kept in the state as well, because clears cut their rectangles by
  // them.
  state->viewport = RectOf(depth.clip);
  state->scissor = RectOf(depth.scissor);
  // For the OpenGL client the scissor counts even while its test is off. It is given relative to
  // the window, hence the move to the window's place in the target.
  state->hasScissor = depth.scissorTest || depth.isClient;
  if (depth.isClient) RectOffsetWithin(&state->scissor, depth.windowX, depth.windowY);
  const CSurfaceView* target = state->colour ? state->colour : state->depth;
  if (!target || DrawsWouldMiss(target->surface->layouts[kUsageTarget])) return {0, 0, 0, 0};
  // A program may name a depth surface that is smaller than the target: behind it lies the memory of others.
  RECTL clip = WholeOf(target->surface);
  if (state->depth) RectIntersectWith(&clip, WholeOf(state->depth->surface));
  // Any empty step gives the zero rectangle, not one with crossed edges, so PartsOfAxis sees an
  // end of 0 and makes one part.
  if (!RectIntersectWith(&clip, state->viewport) || (state->hasScissor && !RectIntersectWith(&clip, state->scissor)))
    return {0, 0, 0, 0};
  return clip;
}

// Surfaces that reach farther than the engine are drawn on in parts, each from an address of its own. They are no small
// levels, and have no companions.
constexpr LONG kPartUnit = 1024, kPartSide = kEngine3dReach - kPartUnit;  // images can begin at each unit

// One axis of a clip: where its first part begins, and how many there are.
struct PartsOfAxis {
  LONG start = 0;
  uint32_t count = 1;

  PartsOfAxis(LONG from, LONG end) {
    // A clip that ends within the engine's reach needs no move, wherever it begins: one part from
    // 0.
    if (end <= kLastClipEnd) return;
    // Rounded down to where an image can begin: a clip from 3000 starts at 2048. That alone may
    // bring its end within reach, and then the count stays 1.
    start = from / kPartUnit * kPartUnit;
    // The division rounds up, so a rest shorter than a part still gets one.
    if (end - start > kLastClipEnd) count = static_cast<uint32_t>((end - start + kPartSide - 1) / kPartSide);
  }
  // Cuts the axis to one of them, and answers where that begins.
  LONG Cut(uint32_t part, LONG* from, LONG* end) const {
    if (count == 1) return start;
    // Each part begins where the one before ends, so no pixel is drawn twice, which blending would
    // show.
    const LONG at = start + static_cast<LONG>(part) * kPartSide;
    if (*from < at) *from = at;
    if (*end > at + kPartSide) *end = at + kPartSide;
    return at;
  }
};

// What the engine may change now. TRUE: that is in another part than the one that it has.
[[gnu::noinline]] bool ChoosePart(CHwStateTranslator* state, const DepthStencilState& depth) {
  RECTL* const clip = &state->clip;
  *clip = ClipOf(state, depth);
  // Made from the whole clip, before Cut narrows it to one part below.
  const PartsOfAxis columns(clip->left, clip->right), rows(clip->top, clip->bottom);
  // In a grid of another size the old part number would mean another place, or none, so drawing
  // begins again with the first part.
  if (const uint32_t parts = columns.count * rows.count; state->parts != parts) {
    state->parts = parts;
    state->part = state->drawnParts = 0;
  }
  // Parts are numbered along the rows: with 3 columns, part 4 is column 1 of row 1.
  const LONG x = columns.Cut(state->part % columns.count, &clip->left, &clip->right);
  const LONG y = rows.Cut(state->part / columns.count, &clip->top, &clip->bottom);
  if (state->partX == x && state->partY == y) return false;
  // What the engine still has of the surfaces, and their fragments, belongs to where they began.
  HwStateResolveAccel(state);
  // This has to come before partX and partY change, as PlaceSurface makes the engine's addresses
  // from them.
  SurfaceFlushFence(state->adapter, kFlushColour | kFlushDepth, state->colour, state->depth);
  state->partX = x;
  state->partY = y;
  return true;
}

void TranslateClip(CHwStateTranslator* state) {
  // A copy, so that the clip in the state stays in pixels of the whole target.
  RECTL clip = state->clip;
  // The engine counts from the address that it was given: the target's place within its memory is
  // added, and the start of the current part taken away. Scaling comes after that.
  RectOffset(&clip, state->originX - state->partX, state->originY - state->partY);
  if (state->drawsIntoCompanions) RectScale(&clip, state->scaleX, state->scaleY);
  constexpr LONG kLastStart = kLastClipEnd - 1;
  PixelBlock& pixels = state->shadow->pixels;
  // Both numbers must lie between 0 and 0xFFFF: a negative x would set all bits of y. Between sees
  // to the lower end.
  const auto pack = [](LONG x, LONG y) { return static_cast<uint32_t>(x) | static_cast<uint32_t>(y) << 16; };
  ChangeWord(&pixels.clipTopLeft, pack(Between(0, clip.left, kLastStart), Between(0, clip.top, kLastStart)), kGroupClip,
         state->shadow);
  ChangeWord(&pixels.clipBottomRight, pack(Between(0, clip.right, kLastClipEnd), Between(0, clip.bottom, kLastClipEnd)),
             kGroupClip, state->shadow);
}

// ---- The surfaces ---------------------------------------------------------------------------------------------------

// Whether the engine draws into larger surfaces, whose pixels become smooth edges later. TRUE: that has changed.
bool ChooseCompanions(CHwStateTranslator* state, const ColourOutputState& colour, DepthStencilFacts* facts) {
  constexpr uint32_t kIsForced = 1, kOtherMethods = 7 << 1;
  // Any of bits 1 to 3 rules companions out, even with bit 0 set: mode 3 has none. Mode 1 draws
  // into them without `antialias`, while mode 0 needs it.
  const uint32_t mode = colour.antialiasingMode;
  // Without a colour target there are no companions, even if the depth surface has one.
  const ScaleTransform* target = state->colour ? &state->colour->surface->shadowPair : nullptr;
  const ScaleTransform* depths = state->depth ? &state->depth->surface->shadowPair : nullptr;
  // Both have to be of one size.
  const bool draws =
      target && target->shadow && !(mode & kOtherMethods) && (mode & kIsForced || colour.antialias) &&
      (!depths || (depths->shadow && depths->scaleX == target->scaleX && depths->scaleY == target->scaleY));
  const float x = draws ? target->scaleX : 1, y = draws ? target->scaleY : 1;
  // Sizes are compared too, since a new target can have a companion of another scale while `draws`
  // stays true.
  if (draws == static_cast<bool>(state->drawsIntoCompanions) && x == state->scaleX && y == state->scaleY) return false;
  state->drawsIntoCompanions = draws;
  // The state's scale serves clips and fills here, that of the facts the vertex side. They have to
  // stay equal.
  state->scaleX = facts->scaleX = x;
  state->scaleY = facts->scaleY = y;
  facts->dirty |= kDepthFactsScale;
  return true;
}

// What is drawn moves to where the target begins for the engine.
void FindOrigin(CHwStateTranslator* state, const DepthStencilState& depth, DepthStencilFacts* facts) {
  // A small level lies somewhere inside a shared block, so drawing moves to its place there.
  // Companions are drawn on from 0. This reads what ChooseCompanions and ChoosePart have settled,
  // and so comes after both.
  const MipTail* tail = state->colour && !state->drawsIntoCompanions ? &state->colour->surface->tail : nullptr;
  state->originX = tail ? static_cast<int32_t>(tail->x) : 0;
  state->originY = tail ? static_cast<int32_t>(tail->y) : 0;
  // Programs choose a window's place: it may lie at the end of all numbers.
  const auto sum = [](int32_t a, int32_t b) {
    // Signed overflow is undefined in C++, whereas unsigned numbers wrap: 0x7FFFFFFF + 1 becomes
    // the lowest negative number.
    return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
  };
  const int32_t x = sum(depth.windowX, state->originX - state->partX),
                y = sum(depth.windowY, state->originY - state->partY);
  // If nothing has moved, no mark is set, which spares the vertex side its key, viewport, guard
  // band and patterns.
  if (facts->windowX == x && facts->windowY == y) return;
  facts->windowX = x;
  facts->windowY = y;
  facts->dirty |= kDepthFactsWindow;
}

// Null: there is no memory.
const CSurface* LevelDepths(CSurface* depth) {
  // Made at first need and then kept with the depth surface, so later draws find the same one.
  if (depth->levelDepths) return depth->levelDepths;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.format = depth->format;
  request.column = kColumnDepth;
  request.width = MipTail::kWidth;
  request.height = MipTail::kHeight;
  // A failure stores null, so the next call tries again.
  return depth->levelDepths = SurfaceCreate(depth->pdev, &request);
}

// Gives one slot its two words, address and layout. The address moves with the current part, so
// every change of partX or partY has to be followed by this.
void PlaceSurface(CHwStateTranslator* state, const CSurface* surface, uint32_t slot, FormatUsage usage,
                  uint32_t group) {
  const SurfaceLayout& layout = surface->layouts[usage];
  TargetBlock& target = state->shadow->target;
  ChangeWord(&target.addresses[slot], layout.placement + SurfaceByteOffset(layout, state->partX, state->partY), group,
             state->shadow);
  ChangeWord(&target.layouts[slot], layout.widthFormat, group, state->shadow);
}

// FALSE: there is no memory.
BOOL PlaceSurfaces(CHwStateTranslator* state) {
  if (state->colour) PlaceSurface(state, DrawnSurface(state, state->colour), 0, kUsageTarget, kGroupTarget);
  // The words of slot 1 are left as they were.
  if (!state->depth) return TRUE;
  // In a block the bound depth surface isn't drawn on: one of the block's size takes its slot,
  // with the same format.
  const CSurface* depths = state->IsInBlock() ? LevelDepths(state->depth->surface) : DrawnSurface(state, state->depth);
  if (depths) PlaceSurface(state, depths, 1, kUsageDepth, kGroupDepthSurface);
  return depths != nullptr;
}

// Stores the result even if it is null, so a handle that can't be drawn on also unbinds the target
// from before. The later steps all allow for that.
BOOL RenderTargetBind(CHwStateTranslator* state, const ColourOutputState& colour, ColourOutputFacts* facts) {
  CSurfaceView* view = FindTarget(state, colour.target, kUsageTarget);
  state->colour = facts->view = view;
  return view != nullptr;
}

}  // namespace

// Answers null for an unknown handle, a view without a surface or outside local memory, a surface
// without a block, and a format that has no record for this usage. Callers can thus rely on that
// record for what they bind.
CSurfaceView* FindTarget(const CHwStateTranslator* state, ViewHandle handle, FormatUsage usage) {
  CSurfaceView* view = D3dFindView(state->record, handle.kind, handle.handle);
  if (!view || !view->surface || view->location != kViewInLocal) return nullptr;
  return view->surface->block && view->surface->format->records[usage] ? view : nullptr;
}

// The same mask as for draws, for others who have just a format and enables: green alone in R5G6B5
// is 0x07E0, hence 0x07E007E0.
uint32_t ColorWriteMask(const CFormatDesc& format, uint32_t enables) {
  return ColorWriteMaskReplicate(format, ColorWriteMaskBits(format, enables));
}

// Companions are not checked for here: ChooseCompanions sets the flag just if the colour surface
// has one, and the depth surface too if there is one. After a new binding it has to run before
// this.
CSurface* DrawnSurface(const CHwStateTranslator* state, const CSurfaceView* view) {
  CSurface* surface = view->surface;
  return state->drawsIntoCompanions ? surface->shadowPair.shadow : surface;
}

// Runs the steps whose marks are set, in an order that lets each use what earlier ones settled:
// surface, scale, part, origin, places, clip. The depth surface must be bound already. The marks
// in both states are read but not cleared.
BOOL ColorOutputTranslate(CHwStateTranslator* state, const ColourOutputState& colour, const DepthStencilState& depth,
                          ColourOutputFacts* facts, DepthStencilFacts* depthFacts) {
  uint32_t parts = colour.dirty | depth.dirty;
  // A failed binding doesn't end the work. The other steps still run without a target, and the
  // caller learns of it from the answer.
  BOOL isBound = !(parts & kTargetColours) || RenderTargetBind(state, colour, facts);
  // A new scale changes origin, addresses and clip, even if nobody has marked these.
  if (parts & kTargetScale && ChooseCompanions(state, colour, depthFacts))
    parts |= kTargetOrigin | kTargetPlaces | kTargetClip;
  // Another part moves the addresses and the origin, so this has to come before FindOrigin and
  // PlaceSurfaces.
  if (parts & kTargetClip && ChoosePart(state, depth)) parts |= kTargetOrigin | kTargetPlaces;
  if (parts & kTargetOrigin) FindOrigin(state, depth, depthFacts);
  if (parts & kTargetPlaces && !PlaceSurfaces(state)) isBound = FALSE;
  // Waits until here because it needs the origin that FindOrigin may just have changed.
  if (parts & kTargetClip) TranslateClip(state);
  if (parts & kTargetWriteMask) TranslateWriteMask(state, colour);
  if (parts & kTargetBlending) TranslateBlending(state, colour);
  if (parts & kTargetBlendConstant) TranslateBlendConstant(state, colour.blendConstant);
  if (parts & kTargetRounding) TranslateRounding(state, colour);
  if (parts & kTargetAlphaTest) TranslateAlphaTest(state, colour);
  if (parts & kTargetControl) TranslateControl(colour, facts);
  if (parts & kTargetEdges) HwStateTranslateAccel(state, colour);
  return isBound;
}
