// Commands that draw without vertices, and those that say where to draw.
#include <bit>

#include "driver/d3d/commands.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/validation.h"
#include "driver/d3d/vertex_pipeline.h"
#include "driver/d3dbackend/render_targets.h"

namespace {

// Rounded, in the formats of colours. A single bit of alpha is on for all that isn't transparent.
BOOL ColorFillConvert(const CFormatDesc* format, uint32_t colour, uint32_t* pixel) {
  // Leaves `pixel` unset for any other format, so callers have to look at the answer before they
  // use it.
  if (!format || format->formatClass != kFormatRgb || (format->bitsPerPixel != 16 && format->bitsPerPixel != 32))
    return FALSE;
  const auto part = [](uint32_t channel, uint32_t mask) -> uint32_t {
    // An empty mask, as in formats without alpha, would give a shift of 32 below, which C++ leaves
    // undefined.
    if (!mask) return 0;
    // The bits of a mask have to be neighbours: 0xF800 gives a shift of 11 and a largest value of
    // 31.
    const uint32_t shift = std::countr_zero(mask), most = mask >> shift;
    // Adding half of the divisor rounds to the nearest step: 128 in five bits is (128 * 31 * 2 +
    // 255) / 510 = 16, where cutting off would give 15. A single bit can't be rounded this way,
    // since an alpha of 1 would become 0.
    return most == 1 ? (channel != 0) << shift : ((channel & 0xFF) * most * 2 + 255) / 510 << shift;
  };
  const FormatChannels& masks = format->masks;
  *pixel = part(colour >> 16 & 0xFF, masks.red) | part(colour >> 8 & 0xFF, masks.green) |
           part(colour & 0xFF, masks.blue) | part(colour >> 24, masks.alpha);
  return TRUE;
}

// For a copy or fill. The desktop may be it.
CSurfaceView* Surface(const Dp2ParseState& run, uint32_t handle) {
  CSurfaceView* view = run.context->FindView(kViewSurface, handle);
  // A view without a surface is returned too, but not noted, so a caller that needs the surface
  // has to test for it.
  if (view && view->surface) run.context->DrawsOn(view->surface);
  return view;
}

}  // namespace

// ---- Targets --------------------------------------------------------------------------------------------------------

HRESULT CmdSetRenderTarget(Dp2ParseState& run, uint32_t count) {
  // Without records, count - 1 would wrap around to 0xFFFFFFFF of them to skip.
  if (!count) return 0;
  FinishDraws(&run);
  // The last record wins, so those before it are passed over unread: of three records two are
  // skipped.
  run.reader.Skip((count - 1) * sizeof(D3DHAL_DP2SETRENDERTARGET));
  const auto record = run.reader.Read<D3DHAL_DP2SETRENDERTARGET>();
  D3dSetColourTarget(run.state, record.hRenderTarget);
  D3dSetDepthTarget(run.state, record.hZBuffer);
  return 0;
}

HRESULT CmdSetRenderTarget2(Dp2ParseState& run, uint32_t count) {
  if (!count) return 0;
  FinishDraws(&run);
  run.reader.Skip((count - 1) * sizeof(D3DHAL_DP2SETRENDERTARGET2));
  // The depth target stays as it is, unlike with CmdSetRenderTarget.
  D3dSetColourTarget(run.state, run.reader.Read<D3DHAL_DP2SETRENDERTARGET2>().hRenderTarget);
  return 0;
}

HRESULT CmdSetDepthStencil(Dp2ParseState& run, uint32_t count) {
  if (!count) return 0;
  FinishDraws(&run);
  run.reader.Skip((count - 1) * sizeof(D3DHAL_DP2SETDEPTHSTENCIL));
  // Read as a single word, which leaves the reader behind the record as long as that holds nothing
  // but the handle.
  D3dSetDepthTarget(run.state, run.reader.Word());
  return 0;
}

// ---- Clears ---------------------------------------------------------------------------------------------------------

HRESULT CmdClear(Dp2ParseState& run, uint32_t count) {
  // Tested for the header and all the rectangles before anything is read or drawn, so a command
  // that is cut off is refused as a whole.
  if (!run.reader.Has(sizeof(D3DHAL_DP2CLEAR) + count * sizeof(RECTL))) return D3DERR_COMMAND_UNPARSED;
  const auto record = run.reader.Read<D3DHAL_DP2CLEAR>();
  const ClearOrder order = {record.dwFlags, record.dwFillColor, record.dvFillDepth, record.dwFillStencil};
  if (run.hasDrawn) FinishDraws(&run);
  // A target that can't be bound doesn't keep the other one from being cleared.
  if (run.state->depth.dirty | run.state->colour.dirty) D3dValidateTargets(run.state);
  run.context->DrawsOnTarget();
  HRESULT answer = 0;
  // Runs once even with a count of 0, so a clear without rectangles still reaches D3dClearTargets.
  // Forty rectangles go as 16, 16 and 8, and the first failure ends the loop.
  do {
    constexpr uint32_t kAtOnce = 16;
    RECTL rectangles[kAtOnce];
    const uint32_t n = count < kAtOnce ? count : kAtOnce;
    run.reader.Copy(rectangles, n * sizeof(RECTL));
    answer = static_cast<HRESULT>(D3dClearTargets(run.context->targets, order, rectangles, n));
    count -= n;
  } while (count && !answer);
  return answer;
}

HRESULT CmdColorFill(Dp2ParseState& run, uint32_t count) {
  FinishDraws(&run);
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2COLORFILL>();
    CSurfaceView* view = Surface(run, record.dwSurface);
    uint32_t pixel;
    // The order of the tests matters: the format is read through a view that exists, and `pixel`
    // has a value once the conversion has succeeded. A record that fails them is passed over, and
    // the next one is still read.
    if (view && view->surface && ColorFillConvert(view->format, record.Color, &pixel))
      SurfaceViewFill(view, pixel, record.rRect);
  }
  return 0;
}

// ---- Copies ---------------------------------------------------------------------------------------------------------

HRESULT CmdTexBlt(Dp2ParseState& run, uint32_t count) {
  FinishDraws(&run);
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2TEXBLT>();
    CSurfaceView *to = Surface(run, record.dwDDDestSurface), *from = Surface(run, record.dwDDSrcSurface);
    // An unknown handle costs this one copy, not the rest of the command.
    if (to && from) SurfaceViewTexBlt(to, from, record.rSrc, record.pDest);
  }
  return 0;
}

HRESULT CmdVolumeBlt(Dp2ParseState& run, uint32_t count) {
  FinishDraws(&run);
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2VOLUMEBLT>();
    CSurfaceView *to = Surface(run, record.dwDDDestSurface), *from = Surface(run, record.dwDDSrcSurface);
    const D3DBOX& box = record.srcBox;
    // The record has these corners unsigned, and braces don't narrow them to LONG without a cast.
    if (to && from)
      SurfaceViewVolumeBlt(to, from,
                           {{static_cast<LONG>(box.Left), static_cast<LONG>(box.Top), static_cast<LONG>(box.Right),
                             static_cast<LONG>(box.Bottom)}, box.Front, box.Back},
                           {{static_cast<LONG>(record.dwDestX), static_cast<LONG>(record.dwDestY)}, record.dwDestZ});
  }
  return 0;
}

// The other copies begin with FinishDraws. Here it's the fence that matters: it gives the chunks
// which earlier draws noted a serial, before the loop copies from or to them.
HRESULT CmdBufferBlt(Dp2ParseState& run, uint32_t count) {
  // Draws may still read them.
  EmitFencePacket(run.state->pipeline);
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2BUFFERBLT>();
    CSurfaceView* to = run.context->FindView(kViewBuffer, record.dwDDDestSurface);
    CSurfaceView* from = run.context->FindView(kViewBuffer, record.dwDDSrcSurface);
    if (to && from) SurfaceViewBufferBlt(to, from, {record.rSrc.Offset, record.rSrc.Size}, record.dwOffset);
  }
  return 0;
}

HRESULT CmdBlt(Dp2ParseState& run, uint32_t count) {
  FinishDraws(&run);
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2BLT>();
    // Both handles are looked up before either view is tested, so the surface of a found one is
    // noted even when the other is missing.
    const ViewLevel to = {Surface(run, record.dwDest), record.dwDestMipLevel};
    const ViewLevel from = {Surface(run, record.dwSource), record.dwSourceMipLevel};
    if (to.view && from.view) SurfaceViewStretchBlt(to, from, record.rSource, record.rDest);
  }
  return 0;
}
