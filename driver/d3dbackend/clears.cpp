// Clears of rectangles, by the 2D engine where the 3D engine has no quicker way.
#include "driver/d3dbackend/fast_clears.h"
#include "driver/d3dbackend/target_binding.h"
#include "driver/state/engine_users.h"
#include "driver/surface/transfer.h"

namespace {

constexpr uint32_t kInvalidArgument = 0x80070057;

// ---- Pixels ---------------------------------------------------------------------------------------------------------

// A channel of eight bits in fewer ones, rounded.
constexpr uint32_t Fewer(uint32_t channel, uint32_t most) { return ((channel & 0xFF) * most * 2 + 255) / 510; }
// Adding 255 before dividing by 510 rounds to the nearest step, as 510 is twice 255. For 31 steps,
// 4 gives (248 + 255) / 510 = 0 and 5 gives (310 + 255) / 510 = 1.
static_assert(Fewer(255, 31) == 31 && Fewer(4, 31) == 0 && Fewer(5, 31) == 1);

// Of an A8R8G8B8 colour. FALSE for formats that can't be cleared.
BOOL TargetPixel(const CFormatDesc* format, uint32_t colour, uint32_t* pixel) {
  // The shifts leave higher channels above the wanted one, so each use has to cut to eight bits,
  // as Fewer does by itself.
  const uint32_t red = colour >> 16, green = colour >> 8, blue = colour, alpha = colour >> 24;
  switch (format->id) {
    case Format::L8: *pixel = blue & 0xFF; return TRUE;
    case Format::A8L8: *pixel = alpha << 8 | (blue & 0xFF); return TRUE;
    // Blue becomes ten bits in the upper part of the sixteen, and the lower six stay 0: 255 gives
    // 1023 << 6 = 0xFFC0, not 0xFFFF.
    case Format::L16: *pixel = (blue & 0xFF) * 1023 / 255 << 6; return TRUE;
    case Format::R5G6B5: *pixel = Fewer(red, 31) << 11 | Fewer(green, 63) << 5 | Fewer(blue, 31); return TRUE;
    case Format::X1R5G5B5:
    case Format::A1R5G5B5: {
      // Rounded to one bit, alpha counts as opaque from 128 on: 127 gives 509 / 510 = 0, 128 gives
      // 511 / 510 = 1. The format without alpha gets 0 there.
      const uint32_t opaque = format->id == Format::A1R5G5B5 ? Fewer(alpha, 1) : 0;
      *pixel = opaque << 15 | Fewer(red, 31) << 10 | Fewer(green, 31) << 5 | Fewer(blue, 31);
      return TRUE;
    }
  }
  constexpr uint32_t kRed = 0xFF0000, kColours = 0xFFFFFF;
  if (format->masks.red == kRed) {  // the same bits
    *pixel = colour & (kColours | format->masks.alpha);
    return TRUE;
  }
  // What is left needs a pixel of 16 or 32 bits, or there is no value to fill with. On FALSE,
  // `pixel` is not written.
  if (format->formatClass != kFormatRgb || (format->bitsPerPixel != 16 && format->bitsPerPixel != 32)) return FALSE;
  *pixel = ArgbToSurfaceBits(format, colour);
  return TRUE;
}

// What Direct3D's numbers are in a pixel, and which of its bits the order may change. FALSE for formats without depths.
BOOL DepthClearValue(CHwStateTranslator* state, const ClearOrder& order, DepthPixel* pixel) {
  // The caller must have checked that a depth surface is bound.
  const uint32_t format = state->depth->surface->format->id;
  const auto depth = [&order](uint32_t most) -> uint32_t {
    const float z = order.depth;
    if (!(z > 0)) return 0;  // also for NaN
    // `most + 1` is a power of two, so the product is exact and stays below it for each z under 1.
    // For D16, 0.5 gives 0.5 * 65536 = 0x8000.
    return z >= 1 ? most : static_cast<uint32_t>(z * static_cast<float>(most + 1));
  };
  const bool hasDepth = order.flags & kClearDepth, hasStencil = order.flags & kClearStencil;
  // A pixel of 16 bits stands twice in the word, so depth 0x8000 is filled as 0x80008000. A clear
  // of stencil alone gets mask 0 and changes nothing here.
  if (format == Format::D16) {
    *pixel = {depth(0xFFFF) * 0x10001, hasDepth ? 0xFFFFFFFF : 0};
    return TRUE;
  }
  if (format == Format::D15S1) {
    // The stencil is bit 0 of each half, with the depth in the fifteen bits above. Depth 1 with
    // stencil 0 gives 0xFFFE in each half, and a clear of depth alone has the mask 0xFFFEFFFE.
    constexpr uint32_t kStencil = 0x10001;
    *pixel = {(depth(0x7FFF) * 2 | (order.stencil & 1)) * 0x10001,
              (hasStencil ? kStencil : 0) | (hasDepth ? ~kStencil : 0)};
    return TRUE;
  }
  constexpr uint32_t kDepthBits = 0xFFFFFF;
  uint32_t stencil = order.stencil, stencilMask = 0, others = 0;  // `others`: bits that nobody reads
  switch (format) {
    case Format::D24X8: *pixel = {depth(kDepthBits), hasDepth ? 0xFFFFFFFF : 0}; return TRUE;
    case Format::D24S8:
      stencil <<= 24;
      // Of the formats here, D24S8 alone goes by the stencil write mask. In the others a stencil
      // clear changes every stencil bit.
      stencilMask = state->stencilWriteMask << 24;
      break;
    case Format::D24X1S7:
      // The flag is not taken back here: once one value has needed the reduction, later clears of
      // this format put theirs through InSevenBits too, even those that would fit.
      if (state->isStencilReduced || NeedsSevenBits(stencil)) {
        state->isStencilReduced = TRUE;
        stencil = InSevenBits(stencil);
      }
      stencil <<= 25;
      stencilMask = 0xFF000000;
      // `others` joins the mask of every clear, so bit 24 may be overwritten by one of depth
      // alone, whose mask is then 0x01FFFFFF.
      others = 0x01000000;
      break;
    case Format::D24S1: stencil <<= 31; stencilMask = 0x80000000; break;
    // Bits of the number that the format lacks fall out at the top: stencil 5 gives 5 << 30 =
    // 0x40000000, which is stencil 1.
    case Format::D24S2: stencil <<= 30; stencilMask = 0xC0000000; break;
    case Format::D24S3: stencil <<= 29; stencilMask = 0xE0000000; break;
    case Format::D24X4S4:
      stencil <<= 28;
      stencilMask = 0xFF000000;
      others = 0x0F000000;
      break;
    case Format::D24S5: stencil <<= 27; stencilMask = 0xF8000000; break;
    case Format::D24S6: stencil <<= 26; stencilMask = 0xFC000000; break;
    case Format::D24S7: stencil <<= 25; stencilMask = 0xFE000000; break;
    default: return FALSE;
  }
  *pixel = {stencil | depth(kDepthBits), others | (hasStencil ? stencilMask : 0) | (hasDepth ? kDepthBits : 0)};
  return TRUE;
}

// ---- Rectangles -----------------------------------------------------------------------------------------------------

inline void Narrow(RECTL* r, LONG left, LONG top, LONG right, LONG bottom) {
  // Without overlap the result has its edges crossed or equal, so callers have to test for that,
  // as Cut does.
  if (r->left < left) r->left = left;
  if (r->top < top) r->top = top;
  if (r->right > right) r->right = right;
  if (r->bottom > bottom) r->bottom = bottom;
}

// As the interface has them: those that it computes are left to the driver, and count within the viewport.
bool Cut(const CHwStateTranslator* state, const CSurface* surface, uint32_t flags, RECTL* r) {
  // Cutting to the surface first also brings huge rectangles, such as the one for "everything",
  // down to real pixels.
  Narrow(r, 0, 0, static_cast<LONG>(surface->width), static_cast<LONG>(surface->height));
  for (const RECTL* by :
       {flags & kClearComputed ? &state->viewport : nullptr, state->hasScissor ? &state->scissor : nullptr})
    if (by) Narrow(r, by->left, by->top, by->right, by->bottom);
  return r->left < r->right && r->top < r->bottom;
}

// Applications may give corners in either order: {10, 0, 2, 5} becomes {2, 0, 10, 5}. Cut would
// otherwise take such a rectangle for an empty one and drop it.
RECTL RectNormalize(const RECTL& r) {
  return {r.left < r.right ? r.left : r.right, r.top < r.bottom ? r.top : r.bottom, r.left < r.right ? r.right : r.left,
          r.top < r.bottom ? r.bottom : r.top};
}

// Fills one rectangle that Cut has left, and answers the surface that was really filled, which may
// be the companion. The caller keeps it for SurfaceFinishFills, which has to follow the last fill.
CSurface* Fill(const CHwStateTranslator* state, const CSurfaceView* view, const RECTL& r, uint32_t value,
               uint32_t mask) {
  SurfaceFillRequest fill;
  fill.flags = SurfaceFillRequest::OneOfSeveral;
  fill.rectangle = r;
  // Rectangles come in the application's pixels, while a companion has scaleX by scaleY times as
  // many.
  if (state->drawsIntoCompanions) RectScale(&fill.rectangle, state->scaleX, state->scaleY);
  fill.value = value;
  fill.mask = mask;
  CSurface* surface = DrawnSurface(state, view);
  SurfaceFill(surface, &fill);
  return surface;
}

}  // namespace

uint32_t D3dClearTargets(CHwStateTranslator* state, const ClearOrder& order, const RECTL* rectangles, uint32_t count) {
  constexpr RECTL kEverything = {0, 0, 0x7FFFFFFF, 0x7FFFFFFF};
  // Fragments go by the depths from before, also those that another context has left.
  if (CHwStateTranslator* user = state->adapter->rendering.fragmentUser) HwStateResolveAccel(user);
  MoveContents(state);
  // Without kClearComputed, a count of 0 clears nothing and still answers 0.
  if (order.flags & kClearComputed && count == 0) {
    rectangles = &kEverything;  // of the viewport
    count = 1;
  }
  CSurface *colour = nullptr, *depth = nullptr;  // that were filled
  uint32_t answer = 0;
  if (order.flags & kClearTarget && state->colour) {
    uint32_t pixel;
    // Returning here is possible because nothing has been filled yet. Depth and stencil are left
    // alone too.
    if (!TargetPixel(state->colour->surface->format, order.colour, &pixel)) return kInvalidArgument;
    for (uint32_t i = 0; i < count; ++i) {
      RECTL r = RectNormalize(rectangles[i]);
      if (Cut(state, state->colour->surface, order.flags, &r))
        colour = Fill(state, state->colour, r, pixel, state->writeMask);
    }
  }
  if (order.flags & (kClearDepth | kClearStencil) && state->depth) {
    DepthPixel pixel;
    // A failure here must not return at once: the colour fills from above still have to be
    // finished.
    if (DepthClearValue(state, order, &pixel)) {
      for (uint32_t i = 0; i < count; ++i) {
        RECTL r = RectNormalize(rectangles[i]);
        // The order matters: Cut narrows `r`, and DepthClearFast takes the narrowed one. The 2D
        // engine fills just what that refuses, so `depth` stays null if it takes them all.
        if (Cut(state, state->depth->surface, order.flags, &r) && !DepthClearFast(state, order, r, pixel))
          depth = Fill(state, state->depth, r, pixel.value, pixel.mask);
      }
    } else {
      answer = kInvalidArgument;
    }
  }
  // One call finishes both kinds of fills. If depth alone was filled, it takes the first place, as
  // that one is not null in either call.
  if (colour) SurfaceFinishFills(colour, depth);
  else if (depth) SurfaceFinishFills(depth, nullptr);
  return answer;
}
