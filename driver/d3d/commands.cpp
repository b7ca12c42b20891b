/*
 * Runs a DrawPrimitives2 request: a stream of commands, in which a header of four bytes gives an
 * operation and a count, and records follow. Dp2ExecuteLoop keeps one Dp2ParseState for the call,
 * Dp2Setup aims its reader at the stream, and RunCommand looks the operation up in a table and
 * calls the handler there. Handlers share that state and its reader, which has to stand at the
 * next header when RunCommand returns. Operations without a handler go to the runtime, which can
 * say where to resume. The first answer other than 0 ends the stream, and Dp2End still runs for
 * what came before it.
 */
#include "driver/d3d/commands.h"

#include "driver/d3d/contexts.h"
#include "driver/d3d/state_blocks.h"
#include "driver/d3d/vertex_pipeline.h"
#include "driver/ddvideo/dd_driver.h"

namespace {

// Leaves the reader where it is, so it fits rows with a record size, whose records RunCommand
// skips itself. In a row with size 0, the records would be taken for the next header.
HRESULT Ignore(Dp2ParseState&, uint32_t) { return 0; }

// Constants that shaders of the announced versions can't read: a register, their count and then four words each.
HRESULT SkipConstants(Dp2ParseState& run, uint32_t count) {
  // The length varies from record to record, so it can't be checked for the whole command at once.
  for (; count; --count) {
    if (!run.reader.Has(sizeof(D3DHAL_DP2SETSHADERCONST))) return D3DERR_COMMAND_UNPARSED;
    // In 64 bits, because 0x10000000 registers of 16 bytes make 2^32, which would be 0 in 32 bits
    // and pass the check. What passes is no more than Left, so the cast below loses nothing.
    const uint64_t bytes = uint64_t{run.reader.Read<D3DHAL_DP2SETSHADERCONST>().dwCount} * 16;
    if (!run.reader.Has(bytes)) return D3DERR_COMMAND_UNPARSED;
    run.reader.Skip(static_cast<uint32_t>(bytes));
  }
  return 0;
}

// Palettes belong to textures that nobody can make here.
HRESULT SkipPalette(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    if (!run.reader.Has(sizeof(D3DHAL_DP2UPDATEPALETTE))) return D3DERR_COMMAND_UNPARSED;
    run.reader.Skip(4);
    // The upper half of the second word is the number of entries, at four bytes apiece: 0x01000000
    // means 256 entries and 1024 bytes. The largest number, 65535, gives 262140, so 32 bits are
    // enough here.
    const uint32_t bytes = (run.reader.Word() >> 16) * 4;
    if (!run.reader.Has(bytes)) return D3DERR_COMMAND_UNPARSED;
    run.reader.Skip(bytes);
  }
  return 0;
}

// The runtime knows what to do with commands that the driver doesn't know: where to go on, for instance.
HRESULT Dp2Unknown(Dp2ParseState* run, const uint8_t* header) {
  const CPdev* pdev = run->context->Device();
  const auto ask =
      reinterpret_cast<PFND3DPARSEUNKNOWNCOMMAND>(pdev->ddDriver ? pdev->ddDriver->parseUnknownCommand : nullptr);
  if (!ask) return D3DERR_COMMAND_UNPARSED;
  PVOID resume = nullptr;
  const HRESULT answer = ask(const_cast<uint8_t*>(header), &resume);
  // The runtime's own error goes back unchanged, and ends the stream.
  if (answer) return answer;
  const uint8_t* at = static_cast<const uint8_t*>(resume);
  // Position and rest add up to the same end wherever the reader stands in the stream, so callers
  // may have read past the header.
  const uint8_t* end = run->reader.Position() + run->reader.Left();
  // The place has to lie behind the header, or the same command would come round again without
  // end. A resume that is still null fails here too. The end itself is allowed: nothing is left
  // then, and the loop in Dp2ExecuteLoop stops.
  if (at <= header || at > end) return D3DERR_COMMAND_UNPARSED;
  run->reader = CommandReader(at, static_cast<uint32_t>(end - at));
  return 0;
}

// A command without a name. With a mark in its first byte it can't be read; else the runtime may know it.
constexpr uint32_t kNameless = 9;
// Looks at the first byte behind the header without consuming it. RunCommand has already read the
// header, so the runtime is given the place one D3DHAL_DP2COMMAND before the records.
HRESULT AskUnlessMarked(Dp2ParseState& run, uint32_t) {
  constexpr uint8_t kMarked = 2;
  const uint8_t* records = run.reader.Position();
  if (!run.reader.Has(1) || *const_cast<const volatile uint8_t*>(records) & kMarked) return D3DERR_COMMAND_UNPARSED;
  return Dp2Unknown(&run, records - sizeof(D3DHAL_DP2COMMAND));
}

// Rows that aren't filled have a null handler, by which RunCommand knows what to pass to the
// runtime. The table is made at compile time, so adding an operation of kCommandRows or above
// doesn't compile.
constexpr Dp2HandlerTable kCommands = [] {
  Dp2HandlerTable t = {};
  t.Add(D3DDP2OP_RENDERSTATE, sizeof(D3DHAL_DP2RENDERSTATE), CmdRenderState);
  t.Add(D3DDP2OP_TEXTURESTAGESTATE, sizeof(D3DHAL_DP2TEXTURESTAGESTATE), CmdTextureStageState);
  t.Add(D3DDP2OP_VIEWPORTINFO, sizeof(D3DHAL_DP2VIEWPORTINFO), CmdViewportInfo);
  t.Add(D3DDP2OP_WINFO, sizeof(D3DHAL_DP2WINFO), CmdWInfo);
  t.Add(D3DDP2OP_ZRANGE, 0, CmdZRange);
  t.Add(D3DDP2OP_SETMATERIAL, sizeof(D3DMATERIAL7), CmdSetMaterial);
  t.Add(D3DDP2OP_SETLIGHT, 0, CmdSetLight);
  t.Add(D3DDP2OP_SETTRANSFORM, sizeof(D3DHAL_DP2SETTRANSFORM), CmdSetTransform);
  t.Add(D3DDP2OP_MULTIPLYTRANSFORM, sizeof(D3DHAL_DP2SETTRANSFORM), D3dMultiplyTransforms);
  t.Add(D3DDP2OP_STATESET, sizeof(D3DHAL_DP2STATESET), CmdStateSet);
  t.Add(D3DDP2OP_SETCLIPPLANE, sizeof(D3DHAL_DP2SETCLIPPLANE), CtxSetClipPlanes);
  t.Add(D3DDP2OP_SETSCISSORRECT, sizeof(RECTL), CmdSetScissorRect);
  t.Add(D3DDP2OP_SETVERTEXSHADER, sizeof(D3DHAL_DP2VERTEXSHADER), CmdSetVertexShader);
  t.Add(D3DDP2OP_SETVERTEXSHADERDECL, sizeof(D3DHAL_DP2VERTEXSHADER), CmdSetVertexShaderDecl);
  t.Add(D3DDP2OP_SETVERTEXSHADERFUNC, sizeof(D3DHAL_DP2VERTEXSHADER), CmdSetVertexShaderFunc);
  t.Add(D3DDP2OP_SETVERTEXSHADERCONST, 0, CmdSetVertexShaderConst);
  t.Add(D3DDP2OP_SETPIXELSHADER, sizeof(D3DHAL_DP2PIXELSHADER), CmdSetPixelShader);
  t.Add(D3DDP2OP_SETPIXELSHADERCONST, 0, CmdSetPixelShaderConst);
  t.Add(D3DDP2OP_SETSTREAMSOURCE, sizeof(D3DHAL_DP2SETSTREAMSOURCE), CmdSetStreamSource);
  t.Add(D3DDP2OP_SETSTREAMSOURCE2, sizeof(D3DHAL_DP2SETSTREAMSOURCE2), CmdSetStreamSource2);
  t.Add(D3DDP2OP_SETSTREAMSOURCEUM, sizeof(D3DHAL_DP2SETSTREAMSOURCEUM), CmdSetStreamSourceUm);
  t.Add(D3DDP2OP_SETINDICES, sizeof(D3DHAL_DP2SETINDICES), CmdSetIndices);

  t.Add(D3DDP2OP_CREATEVERTEXSHADER, 0, CmdCreateVertexShader);
  t.Add(D3DDP2OP_DELETEVERTEXSHADER, sizeof(D3DHAL_DP2VERTEXSHADER), CmdDeleteVertexShader);
  t.Add(D3DDP2OP_CREATEVERTEXSHADERDECL, 0, D3dCreateVertexShaderDecl);
  t.Add(D3DDP2OP_DELETEVERTEXSHADERDECL, sizeof(D3DHAL_DP2VERTEXSHADER), D3dDeleteVertexShaderDecl);
  t.Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, 0, D3dCreateVertexShaderFunc);
  t.Add(D3DDP2OP_DELETEVERTEXSHADERFUNC, sizeof(D3DHAL_DP2VERTEXSHADER), D3dDeleteVertexShaderFunc);
  t.Add(D3DDP2OP_CREATEPIXELSHADER, 0, CmdCreatePixelShader);
  t.Add(D3DDP2OP_DELETEPIXELSHADER, sizeof(D3DHAL_DP2PIXELSHADER), CmdDeletePixelShader);

  t.Add(D3DDP2OP_SETRENDERTARGET, sizeof(D3DHAL_DP2SETRENDERTARGET), CmdSetRenderTarget);
  t.Add(D3DDP2OP_SETRENDERTARGET2, sizeof(D3DHAL_DP2SETRENDERTARGET2), CmdSetRenderTarget2);
  t.Add(D3DDP2OP_SETDEPTHSTENCIL, sizeof(D3DHAL_DP2SETDEPTHSTENCIL), CmdSetDepthStencil);
  t.Add(D3DDP2OP_CLEAR, 0, CmdClear);
  t.Add(D3DDP2OP_TEXBLT, sizeof(D3DHAL_DP2TEXBLT), CmdTexBlt);
  t.Add(D3DDP2OP_VOLUMEBLT, sizeof(D3DHAL_DP2VOLUMEBLT), CmdVolumeBlt);
  t.Add(D3DDP2OP_BUFFERBLT, sizeof(D3DHAL_DP2BUFFERBLT), CmdBufferBlt);
  t.Add(D3DDP2OP_BLT, sizeof(D3DHAL_DP2BLT), CmdBlt);
  // It has the same record as D3DDP2OP_BLT, so one handler does for both.
  t.Add(D3DDP2OP_SURFACEBLT, sizeof(D3DHAL_DP2BLT), CmdBlt);
  t.Add(D3DDP2OP_COLORFILL, sizeof(D3DHAL_DP2COLORFILL), CmdColorFill);

  t.Add(D3DDP2OP_POINTS, sizeof(D3DHAL_DP2POINTS), CmdPoints);
  t.Add(D3DDP2OP_INDEXEDLINELIST, sizeof(D3DHAL_DP2INDEXEDLINELIST), CmdIndexedLineList);
  t.Add(D3DDP2OP_INDEXEDTRIANGLELIST, sizeof(D3DHAL_DP2INDEXEDTRIANGLELIST), CmdIndexedTriangleList);
  t.Add(D3DDP2OP_LINELIST, 0, CmdLineList);
  t.Add(D3DDP2OP_LINESTRIP, 0, CmdLineStrip);
  t.Add(D3DDP2OP_INDEXEDLINESTRIP, 0, CmdIndexedLineStrip);
  t.Add(D3DDP2OP_TRIANGLELIST, 0, CmdTriangleList);
  t.Add(D3DDP2OP_TRIANGLESTRIP, 0, CmdTriangleStrip);
  t.Add(D3DDP2OP_INDEXEDTRIANGLESTRIP, 0, CmdIndexedTriangleStrip);
  t.Add(D3DDP2OP_TRIANGLEFAN, 0, CmdTriangleFan);
  t.Add(D3DDP2OP_INDEXEDTRIANGLEFAN, 0, CmdIndexedTriangleFan);
  t.Add(D3DDP2OP_TRIANGLEFAN_IMM, 0, CmdTriangleFanImmediate);
  t.Add(D3DDP2OP_LINELIST_IMM, 0, CmdLineListImmediate);
  t.Add(D3DDP2OP_INDEXEDTRIANGLELIST2, 0, CmdIndexedTriangleList2);
  t.Add(D3DDP2OP_INDEXEDLINELIST2, 0, CmdIndexedLineList2);
  t.Add(D3DDP2OP_DRAWPRIMITIVE, sizeof(D3DHAL_DP2DRAWPRIMITIVE), CmdDrawPrimitive);
  t.Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE, sizeof(D3DHAL_DP2DRAWINDEXEDPRIMITIVE), CmdDrawIndexedPrimitive);
  t.Add(D3DDP2OP_CLIPPEDTRIANGLEFAN, sizeof(D3DHAL_DP2CLIPPEDTRIANGLEFAN), CmdClippedTriangleFan);
  t.Add(D3DDP2OP_DRAWPRIMITIVE2, sizeof(D3DHAL_DP2DRAWPRIMITIVE2), CmdDrawPrimitive2);
  t.Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE2, sizeof(D3DHAL_DP2DRAWINDEXEDPRIMITIVE2), CmdDrawIndexedPrimitive2);

  // Known, and of no use here.
  t.Add(D3DDP2OP_SETPALETTE, sizeof(D3DHAL_DP2SETPALETTE), Ignore);
  t.Add(D3DDP2OP_CREATELIGHT, sizeof(D3DHAL_DP2CREATELIGHT), Ignore);
  t.Add(D3DDP2OP_DELETEQUERY, 4, Ignore);
  // Nothing is done for these, but their size has to be right: it is what leads RunCommand to the
  // next command.
  for (const uint32_t i : {D3DDP2OP_CREATEQUERY, D3DDP2OP_RESPONSECONTINUE, D3DDP2OP_RESPONSEQUERY,
                           D3DDP2OP_GENERATEMIPSUBLEVELS, D3DDP2OP_ISSUEQUERY, D3DDP2OP_SETSTREAMSOURCEFREQ})
    t.Add(i, 8, Ignore);
  // Size 0, since the entries behind each record make its length vary, and SkipPalette has to move
  // the reader itself.
  t.Add(D3DDP2OP_UPDATEPALETTE, 0, SkipPalette);
  t.Add(kNameless, 0, AskUnlessMarked);
  for (const uint32_t i : {D3DDP2OP_SETVERTEXSHADERCONSTI, D3DDP2OP_SETVERTEXSHADERCONSTB,
                           D3DDP2OP_SETPIXELSHADERCONSTI, D3DDP2OP_SETPIXELSHADERCONSTB})
    t.Add(i, 0, SkipConstants);
  return t;
}();

HRESULT RunCommand(Dp2ParseState* run) {
  const uint8_t* header = run->reader.Position();
  if (!run->reader.Has(sizeof(D3DHAL_DP2COMMAND))) return D3DERR_COMMAND_UNPARSED;
  // The operation is the low byte and the count the upper half; the byte between them is ignored.
  // 0x00020008 is D3DDP2OP_RENDERSTATE with 2 records, which take 16 bytes.
  const uint32_t word = run->reader.Word();
  const uint32_t operation = word & 255, count = word >> 16;
  // A byte reaches 255 and the table has 97 rows, so the bound is checked before a row is touched.
  const CommandRow* row = operation < kCommandRows ? &kCommands.rows[operation] : nullptr;
  if (!row || !row->handler) return Dp2Unknown(run, header);
  if (!row->recordBytes) return row->handler(*run, count);

  // The count is at most 65535, so the product fits 32 bits for any record below 64 KB.
  const uint32_t bytes = row->recordBytes * count;
  if (!run->reader.Has(bytes)) return D3DERR_COMMAND_UNPARSED;
  // The handler may read as much or as little of its records as it likes: the reader is put back
  // and then moved over exactly these bytes, so the next header is found either way.
  const CommandReader all = run->reader;
  const HRESULT answer = row->handler(*run, count);
  run->reader = all;
  run->reader.Skip(bytes);
  return answer;
}

// FALSE for a request without commands, or without the vertices that it speaks of.
BOOL Dp2Setup(Dp2ParseState* run) {
  D3DNTHAL_DRAWPRIMITIVES2DATA* data = run->data;
  const DD_SURFACE_GLOBAL* commands = data->lpDDCommands ? data->lpDDCommands->lpGbl : nullptr;
  if (!commands || !commands->fpVidMem) return FALSE;
  // Added in 64 bits: an offset of 0xFFFFFFF0 and a length of 0x20 would wrap to 0x10 in 32 bits
  // and seem to fit. A stream may end exactly where the surface does.
  if (uint64_t{data->dwCommandOffset} + data->dwCommandLength > commands->dwLinearSize) return FALSE;
  run->reader = CommandReader(reinterpret_cast<const uint8_t*>(commands->fpVidMem) + data->dwCommandOffset,
                              data->dwCommandLength);
  return FindCallVertices(run);
}

}  // namespace

Dp2ParseState::Dp2ParseState(CD3dContext* context, D3DNTHAL_DRAWPRIMITIVES2DATA* data)
    : context(context), state(context->state), data(data) {
  FindRecording();
}

// Handlers look at this pointer instead of the depth, so it goes stale unless this is called again
// when the depth leaves 0 or returns to it.
void Dp2ParseState::FindRecording() { recording = state->stateBlocks->depth ? state->stateBlocks : nullptr; }

void Dp2ExecuteLoop(CD3dContext* context, D3DNTHAL_DRAWPRIMITIVES2DATA* data) {
  Dp2ParseState run(context, data);
  if (!Dp2Setup(&run)) {
    // Nothing has run yet, so Dp2End isn't called and dwErrorOffset stays as it was.
    data->ddrval = E_INVALIDARG;
    return;
  }
  data->ddrval = 0;
  if (run.state->streams.inBuffers) VertexPipelineFindRenamed(run.state->pipeline, &run.state->streams);
  // This comes before the loop because the first command may already draw.
  if (context->interfaceVersion < kInterface8) Dp2BindLegacyStream(&run);
  run.start = run.reader.Position();
  // The body runs at least once, so a stream of no bytes fails in RunCommand for want of a header
  // instead of passing as done.
  do {
    const uint8_t* header = run.reader.Position();
    if (const HRESULT answer = RunCommand(&run)) {
      data->ddrval = answer;
      // Counted from the start of the command surface, as the program's offset is: with a stream
      // at 256 and a bad command 40 bytes into it, the answer is 296. It points at the header, not
      // at the record that failed.
      data->dwErrorOffset = data->dwCommandOffset + static_cast<uint32_t>(header - run.start);
      break;
    }
  } while (run.reader.Left());
  Dp2End(&run);
}
