// Streams of commands, as Direct3D programs send them with DrawPrimitives2.
#pragma once

#include "driver/d3d/command_reader.h"
#include "driver/d3d/render_state.h"

// Runs them, and answers in the request: ddrval, where parsing stopped, and the states for programs that want them
// back. Under the device lock and inside the hardware-access guard. The context has its record.
void Dp2ExecuteLoop(CD3dContext* context, D3DNTHAL_DRAWPRIMITIVES2DATA* data);

// ---- For the handlers of commands -----------------------------------------------------------------------------------

struct Dp2ParseState {
  Dp2ParseState(CD3dContext* context, D3DNTHAL_DRAWPRIMITIVES2DATA* data);
  void FindRecording();  // once one begins or ends

  CD3dContext* context;
  CD3dRenderState* state;
  D3DNTHAL_DRAWPRIMITIVES2DATA* data;
  CommandReader reader;      // at the records of the current command
  CStateBlockSet* recording;  // null unless states have to be noted

  const uint8_t* start;       // of the stream

  // The vertices that came with the call. Programs that bind none have all of theirs here.
  uint32_t vertices = 0;     // address
  uint32_t vertexBytes = 0;  // at most
  uint32_t buffer = 0;       // the handle, when they lie in one of the driver's
  uint32_t stride = 0;       // 0 unless the call says what they are

  uint32_t hasDrawn = FALSE;  // and nobody waits for that yet
};

// Anything but 0 ends the stream with that answer. Where a handler's row in the table has a record size, the reader has
// `count` whole records. Other handlers check for themselves, and leave the reader behind their command.
using CommandHandler = HRESULT (*)(Dp2ParseState& run, uint32_t count);
struct CommandRow {
  CommandHandler handler;
  uint32_t recordBytes;
};
inline constexpr uint32_t kCommandRows = 97;
struct Dp2HandlerTable {
  CommandRow rows[kCommandRows];

  constexpr void Add(uint32_t operation, uint32_t recordBytes, CommandHandler handler) {
    rows[operation] = {handler, recordBytes};
  }
};

HRESULT CmdRenderState(Dp2ParseState& run, uint32_t count);
HRESULT CmdTextureStageState(Dp2ParseState& run, uint32_t count);
HRESULT CmdViewportInfo(Dp2ParseState& run, uint32_t count);
HRESULT CmdWInfo(Dp2ParseState& run, uint32_t count);
HRESULT CmdZRange(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetMaterial(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetLight(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetTransform(Dp2ParseState& run, uint32_t count);
HRESULT D3dMultiplyTransforms(Dp2ParseState& run, uint32_t count);
HRESULT CmdStateSet(Dp2ParseState& run, uint32_t count);
HRESULT CtxSetClipPlanes(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetScissorRect(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetVertexShader(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetVertexShaderDecl(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetVertexShaderFunc(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetVertexShaderConst(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetPixelShader(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetPixelShaderConst(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetStreamSource(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetStreamSource2(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetStreamSourceUm(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetIndices(Dp2ParseState& run, uint32_t count);

HRESULT CmdCreateVertexShader(Dp2ParseState& run, uint32_t count);
HRESULT CmdDeleteVertexShader(Dp2ParseState& run, uint32_t count);
HRESULT D3dCreateVertexShaderDecl(Dp2ParseState& run, uint32_t count);
HRESULT D3dDeleteVertexShaderDecl(Dp2ParseState& run, uint32_t count);
HRESULT D3dCreateVertexShaderFunc(Dp2ParseState& run, uint32_t count);
HRESULT D3dDeleteVertexShaderFunc(Dp2ParseState& run, uint32_t count);
HRESULT CmdCreatePixelShader(Dp2ParseState& run, uint32_t count);
HRESULT CmdDeletePixelShader(Dp2ParseState& run, uint32_t count);

HRESULT CmdSetRenderTarget(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetRenderTarget2(Dp2ParseState& run, uint32_t count);
HRESULT CmdSetDepthStencil(Dp2ParseState& run, uint32_t count);
HRESULT CmdClear(Dp2ParseState& run, uint32_t count);
HRESULT CmdTexBlt(Dp2ParseState& run, uint32_t count);
HRESULT CmdVolumeBlt(Dp2ParseState& run, uint32_t count);
HRESULT CmdBufferBlt(Dp2ParseState& run, uint32_t count);
HRESULT CmdBlt(Dp2ParseState& run, uint32_t count);
HRESULT CmdColorFill(Dp2ParseState& run, uint32_t count);

HRESULT CmdPoints(Dp2ParseState& run, uint32_t count);
HRESULT CmdIndexedLineList(Dp2ParseState& run, uint32_t count);
HRESULT CmdIndexedTriangleList(Dp2ParseState& run, uint32_t count);
HRESULT CmdLineList(Dp2ParseState& run, uint32_t count);
HRESULT CmdLineStrip(Dp2ParseState& run, uint32_t count);
HRESULT CmdIndexedLineStrip(Dp2ParseState& run, uint32_t count);
HRESULT CmdTriangleList(Dp2ParseState& run, uint32_t count);
HRESULT CmdTriangleStrip(Dp2ParseState& run, uint32_t count);
HRESULT CmdIndexedTriangleStrip(Dp2ParseState& run, uint32_t count);
HRESULT CmdTriangleFan(Dp2ParseState& run, uint32_t count);
HRESULT CmdIndexedTriangleFan(Dp2ParseState& run, uint32_t count);
HRESULT CmdTriangleFanImmediate(Dp2ParseState& run, uint32_t count);
HRESULT CmdLineListImmediate(Dp2ParseState& run, uint32_t count);
HRESULT CmdIndexedTriangleList2(Dp2ParseState& run, uint32_t count);
HRESULT CmdIndexedLineList2(Dp2ParseState& run, uint32_t count);
HRESULT CmdDrawPrimitive(Dp2ParseState& run, uint32_t count);
HRESULT CmdDrawIndexedPrimitive(Dp2ParseState& run, uint32_t count);
HRESULT CmdClippedTriangleFan(Dp2ParseState& run, uint32_t count);
HRESULT CmdDrawPrimitive2(Dp2ParseState& run, uint32_t count);
HRESULT CmdDrawIndexedPrimitive2(Dp2ParseState& run, uint32_t count);

// FALSE: there are none.
BOOL FindCallVertices(Dp2ParseState* run);
void Dp2BindLegacyStream(Dp2ParseState* run);
// Before anybody but the 3D engine touches the targets.
void FinishDraws(Dp2ParseState* run);
void Dp2End(Dp2ParseState* run);
