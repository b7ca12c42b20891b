// Streams of commands, as Direct3D programs send them with DrawPrimitives2.
#pragma once

#include "driver/d3d/command_reader.h"
#include "driver/d3d/render_state.h"

// Runs them, and answers in the request: ddrval, where parsing stopped, and the states for programs that want them back.
// Under the device lock and inside the hardware-access guard. The context has its record.
void D3dRunCommands(CD3dContext* context, D3DNTHAL_DRAWPRIMITIVES2DATA* data);

// ---- For the handlers of commands --------------------------------------------------------------------------------------

struct CommandRun {
  CommandRun(CD3dContext* context, D3DNTHAL_DRAWPRIMITIVES2DATA* data);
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

// Anything but 0 ends the stream with that answer. For rows with a record size the reader has `count` whole records;
// others read, and check, for themselves, and leave the reader behind their command.
using CommandHandler = HRESULT (*)(CommandRun& run, uint32_t count);
struct CommandRow {
  CommandHandler handler;
  uint32_t recordBytes;
};
inline constexpr uint32_t kCommandRows = 97;
struct CommandTable {
  CommandRow rows[kCommandRows];

  constexpr void Add(uint32_t operation, uint32_t recordBytes, CommandHandler handler) {
    rows[operation] = {handler, recordBytes};
  }
};

HRESULT CmdRenderState(CommandRun& run, uint32_t count);
HRESULT CmdTextureStageState(CommandRun& run, uint32_t count);
HRESULT CmdViewportInfo(CommandRun& run, uint32_t count);
HRESULT CmdWInfo(CommandRun& run, uint32_t count);
HRESULT CmdZRange(CommandRun& run, uint32_t count);
HRESULT CmdSetMaterial(CommandRun& run, uint32_t count);
HRESULT CmdSetLight(CommandRun& run, uint32_t count);
HRESULT CmdSetTransform(CommandRun& run, uint32_t count);
HRESULT CmdMultiplyTransform(CommandRun& run, uint32_t count);
HRESULT CmdStateSet(CommandRun& run, uint32_t count);
HRESULT CmdSetClipPlane(CommandRun& run, uint32_t count);
HRESULT CmdSetScissorRect(CommandRun& run, uint32_t count);
HRESULT CmdSetVertexShader(CommandRun& run, uint32_t count);
HRESULT CmdSetVertexShaderDecl(CommandRun& run, uint32_t count);
HRESULT CmdSetVertexShaderFunc(CommandRun& run, uint32_t count);
HRESULT CmdSetVertexShaderConst(CommandRun& run, uint32_t count);
HRESULT CmdSetPixelShader(CommandRun& run, uint32_t count);
HRESULT CmdSetPixelShaderConst(CommandRun& run, uint32_t count);
HRESULT CmdSetStreamSource(CommandRun& run, uint32_t count);
HRESULT CmdSetStreamSource2(CommandRun& run, uint32_t count);
HRESULT CmdSetStreamSourceUm(CommandRun& run, uint32_t count);
HRESULT CmdSetIndices(CommandRun& run, uint32_t count);

HRESULT CmdCreateVertexShader(CommandRun& run, uint32_t count);
HRESULT CmdDeleteVertexShader(CommandRun& run, uint32_t count);
HRESULT CmdCreateVertexShaderDecl(CommandRun& run, uint32_t count);
HRESULT CmdDeleteVertexShaderDecl(CommandRun& run, uint32_t count);
HRESULT CmdCreateVertexShaderFunc(CommandRun& run, uint32_t count);
HRESULT CmdDeleteVertexShaderFunc(CommandRun& run, uint32_t count);
HRESULT CmdCreatePixelShader(CommandRun& run, uint32_t count);
HRESULT CmdDeletePixelShader(CommandRun& run, uint32_t count);

HRESULT CmdSetRenderTarget(CommandRun& run, uint32_t count);
HRESULT CmdSetRenderTarget2(CommandRun& run, uint32_t count);
HRESULT CmdSetDepthStencil(CommandRun& run, uint32_t count);
HRESULT CmdClear(CommandRun& run, uint32_t count);
HRESULT CmdTexBlt(CommandRun& run, uint32_t count);
HRESULT CmdVolumeBlt(CommandRun& run, uint32_t count);
HRESULT CmdBufferBlt(CommandRun& run, uint32_t count);
HRESULT CmdBlt(CommandRun& run, uint32_t count);
HRESULT CmdColorFill(CommandRun& run, uint32_t count);

HRESULT CmdPoints(CommandRun& run, uint32_t count);
HRESULT CmdIndexedLineList(CommandRun& run, uint32_t count);
HRESULT CmdIndexedTriangleList(CommandRun& run, uint32_t count);
HRESULT CmdLineList(CommandRun& run, uint32_t count);
HRESULT CmdLineStrip(CommandRun& run, uint32_t count);
HRESULT CmdIndexedLineStrip(CommandRun& run, uint32_t count);
HRESULT CmdTriangleList(CommandRun& run, uint32_t count);
HRESULT CmdTriangleStrip(CommandRun& run, uint32_t count);
HRESULT CmdIndexedTriangleStrip(CommandRun& run, uint32_t count);
HRESULT CmdTriangleFan(CommandRun& run, uint32_t count);
HRESULT CmdIndexedTriangleFan(CommandRun& run, uint32_t count);
HRESULT CmdTriangleFanImmediate(CommandRun& run, uint32_t count);
HRESULT CmdLineListImmediate(CommandRun& run, uint32_t count);
HRESULT CmdIndexedTriangleList2(CommandRun& run, uint32_t count);
HRESULT CmdIndexedLineList2(CommandRun& run, uint32_t count);
HRESULT CmdDrawPrimitive(CommandRun& run, uint32_t count);
HRESULT CmdDrawIndexedPrimitive(CommandRun& run, uint32_t count);
HRESULT CmdClippedTriangleFan(CommandRun& run, uint32_t count);
HRESULT CmdDrawPrimitive2(CommandRun& run, uint32_t count);
HRESULT CmdDrawIndexedPrimitive2(CommandRun& run, uint32_t count);

// FALSE: there are none.
BOOL FindCallVertices(CommandRun* run);
void BindCallVertices(CommandRun* run);
// Before anybody but the 3D engine touches the targets.
void FinishDraws(CommandRun* run);
void FinishCommands(CommandRun* run);
