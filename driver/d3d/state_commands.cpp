// Commands that set something. While a state block is being recorded, they also say what.
#include <algorithm>

#include "driver/d3d/commands.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/state_blocks.h"

namespace {

// Notes the key alone. The value is read from the state when the recording ends, so it doesn't
// matter whether a handler calls this before or after its setter.
void Note(const Dp2ParseState& run, StateKind kind, uint32_t index = 0) {
  if (run.recording) [[unlikely]] StateBlockRecordKey(run.recording, kind, index);
}

// Turns edges into left, top, width and height: 10 and 110 give 100. The subtraction is unsigned
// because a signed one could overflow; from -2147483648 to 2147483647 it wraps to -1.
ContextRect FromEdges(const RECTL& rect) {
  return {rect.left, rect.top, static_cast<int32_t>(uint32_t(rect.right) - uint32_t(rect.left)),
          static_cast<int32_t>(uint32_t(rect.bottom) - uint32_t(rect.top))};
}

}  // namespace

HRESULT CmdRenderState(Dp2ParseState& run, uint32_t count) {
  // A recording needs the number of each state, so the pairs are read one at a time here;
  // otherwise D3dSetRenderStates takes the whole run.
  if (run.recording) {
    for (; count; --count) {
      const uint32_t which = run.reader.Word(), value = run.reader.Word();
      if (which < 256) Note(run, kKeyRenderState, which);
      D3dSetRenderState(run.state, which, value);
    }
  } else {
    D3dSetRenderStates(run.state, run.reader, count);
  }
  constexpr uint32_t kStatesForRuntime = 96;
  // Hands back values 0 to 95, which is 384 bytes, once after the whole command.
  if (run.data->dwFlags & D3DHALDP2_EXECUTEBUFFER)
    KernelCopyToUser(run.data->lpdwRStates, run.state->values, kStatesForRuntime * 4);
  return 0;
}

HRESULT CmdTextureStageState(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t word = run.reader.Word(), value = run.reader.Word();
    // The low half is the stage and the high half the state: 0x000B0002 is stage 2, state 11, so
    // key index 75.
    const uint32_t stage = word & 0xFFFF, which = word >> 16;
    // StageKey has room for 32 states a stage. Without the test, state 33 of stage 0 would be
    // noted as state 1 of stage 1.
    if (run.recording && stage < kApplicationStages && which <= D3DTSS_RESULTARG)
      Note(run, kKeyStageState, StageKey(stage, which));
    D3dSetTextureStageState(run.state, stage, which, value);
  }
  return 0;
}

HRESULT CmdViewportInfo(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) D3dSetViewport(run.state, run.reader.Read<ContextRect>());
  Note(run, kKeyViewport);
  return 0;
}

HRESULT CmdWInfo(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto range = run.reader.Read<D3DHAL_DP2WINFO>();
    // StateKind has no key for this range, so nothing is noted.
    D3dSetFogRange(run.state, range.dvWNear, range.dvWFar);
  }
  return 0;
}

// One range, whatever the count says.
HRESULT CmdZRange(Dp2ParseState& run, uint32_t) {
  if (!run.reader.Has(sizeof(D3DHAL_DP2ZRANGE))) return D3DERR_COMMAND_UNPARSED;
  const auto range = run.reader.Read<D3DHAL_DP2ZRANGE>();
  D3dSetDepthRange(run.state, range.dvMinZ, range.dvMaxZ);
  Note(run, kKeyDepthRange);
  return 0;
}

HRESULT CmdSetMaterial(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    Material material = run.reader.Read<Material>();
    // The record is one word longer than Material; that last word takes the place of specular.w.
    run.reader.Copy(&material.specular.w, sizeof material.specular.w);
    D3dSetMaterial(run.state, material);
  }
  Note(run, kKeyMaterial);
  return 0;
}

HRESULT CmdSetLight(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    // Records differ in length, as only light data is followed by a Light. So each is tested on
    // its own, and what came before one that is cut off stays set.
    if (!run.reader.Has(sizeof(D3DHAL_DP2SETLIGHT))) return D3DERR_COMMAND_UNPARSED;
    const auto record = run.reader.Read<D3DHAL_DP2SETLIGHT>();
    switch (record.dwDataType) {
      case D3DHAL_SETLIGHT_ENABLE:
      case D3DHAL_SETLIGHT_DISABLE:
        Note(run, kKeyLightEnable, record.dwIndex);
        D3dLightEnable(run.state, record.dwIndex, record.dwDataType == D3DHAL_SETLIGHT_ENABLE);
        break;
      case D3DHAL_SETLIGHT_DATA:
        if (!run.reader.Has(sizeof(Light))) return D3DERR_COMMAND_UNPARSED;
        Note(run, kKeyLightData, record.dwIndex);
        D3dSetLightData(run.state, record.dwIndex, run.reader.Read<Light>());
        break;
    }
  }
  return 0;
}

HRESULT CmdSetTransform(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t which = run.reader.Word();
    // The number goes in as the command has it; MatrixSlot brings double numbers together, and
    // unknown ones get no key.
    Note(run, kKeyTransform, which);
    D3dSetTransform(run.state, which, run.reader.Take(sizeof(Mat4)));
  }
  return 0;
}

HRESULT D3dMultiplyTransforms(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t which = run.reader.Word();
    Note(run, kKeyTransform, which);
    // A block gets the product, not the factor: executing it sets the matrix outright, whatever
    // was there before.
    D3dMultiplyTransform(run.state, which, run.reader.Read<Mat4>());
  }
  return 0;
}

HRESULT CmdStateSet(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2STATESET>();
    if (!D3dStateSet(run.state->stateBlocks, record.dwOperation, record.dwParam, record.sbType)) return E_FAIL;
    // The operation may have begun or ended a recording, and the commands that follow go by
    // `run.recording`.
    run.FindRecording();
  }
  return 0;
}

HRESULT CtxSetClipPlanes(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const uint32_t index = run.reader.Word();
    Note(run, kKeyClipPlane, index);
    CtxSetClipPlane(run.state, index, run.reader.Read<Vec4>());
  }
  return 0;
}

HRESULT CmdSetScissorRect(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) CtxSetRectList(run.state, FromEdges(run.reader.Read<RECTL>()));
  Note(run, kKeyScissor);
  return 0;
}

// ---- Shaders and constants ------------------------------------------------------------------------------------------

HRESULT CmdSetVertexShader(Dp2ParseState& run, uint32_t count) {
  // One handle sets both declaration and function, so both keys are noted. The first error from
  // the setter ends the command.
  Note(run, kKeyDeclaration);
  Note(run, kKeyFunction);
  for (; count; --count)
    if (const HRESULT answer = D3dSetVertexShader(run.state, run.reader.Word())) return answer;
  return 0;
}

HRESULT CmdSetVertexShaderDecl(Dp2ParseState& run, uint32_t count) {
  Note(run, kKeyDeclaration);
  for (; count; --count) D3dSetVertexShaderDecl(run.state, run.reader.Word());
  return 0;
}

HRESULT CmdSetVertexShaderFunc(Dp2ParseState& run, uint32_t count) {
  Note(run, kKeyFunction);
  for (; count; --count)
    if (const HRESULT answer = D3dSetVertexShaderFunc(run.state, run.reader.Word())) return answer;
  return 0;
}

namespace {

// Calls `set` (first, count, values) for each run of constants. Those that no register has are passed over.
HRESULT ReadConstants(Dp2ParseState& run, uint32_t count, uint32_t registers, auto set) {
  for (; count; --count) {
    if (!run.reader.Has(sizeof(D3DHAL_DP2SETSHADERCONST))) return D3DERR_COMMAND_UNPARSED;
    const auto record = run.reader.Read<D3DHAL_DP2SETSHADERCONST>();
    // The product can pass 32 bits: a count of 0x10000000 times 16 would become 0, and the test
    // below would let it through.
    const uint64_t bytes = uint64_t{record.dwCount} * sizeof(Vec4);
    if (!run.reader.Has(bytes)) return D3DERR_COMMAND_UNPARSED;
    const uint32_t first = std::min(record.dwRegister, registers - 1);
    set(first, std::min(record.dwCount, registers - first), reinterpret_cast<const Vec4*>(run.reader.Position()));
    // Skips what was sent, not what was set: with 8 registers, a run of 4 from register 6 sets 2
    // but takes 64 bytes, and the next record starts after them.
    run.reader.Skip(static_cast<uint32_t>(bytes));
  }
  return 0;
}

}  // namespace

HRESULT CmdSetVertexShaderConst(Dp2ParseState& run, uint32_t count) {
  return ReadConstants(run, count, CShaderConstCache::kOfPrograms,
                       [&run](uint32_t first, uint32_t n, const Vec4* values) {
                         // Each constant has a key of its own, so a run of 4 from register 10
                         // notes 10 to 13.
                         if (run.recording)
                           for (uint32_t i = 0; i < n; ++i) Note(run, kKeyVertexConstant, first + i);
                         ShaderConstLoad(&run.state->constants.shaders, first, n, values);
                         // An empty run changes no constant and leaves the dirty bits alone.
                         if (n) run.state->vertex.dirty |= kVertexConstants;
                       });
}

HRESULT CmdSetPixelShaderConst(Dp2ParseState& run, uint32_t count) {
  return ReadConstants(run, count, kPixelShaderConstants, [&run](uint32_t first, uint32_t n, const Vec4* values) {
    if (run.recording)
      for (uint32_t i = 0; i < n; ++i) Note(run, kKeyPixelConstant, first + i);
    D3dSetPixelShaderConstants(run.state, first, n, values);
  });
}

HRESULT CmdSetPixelShader(Dp2ParseState& run, uint32_t count) {
  if (!count) return 0;
  Note(run, kKeyPixelShader);
  // The last shader counts, so of 3 records the first 2 are skipped. A count of 0 has returned
  // above, or count - 1 would wrap.
  run.reader.Skip((count - 1) * sizeof(D3DHAL_DP2PIXELSHADER));
  D3dSetPixelShader(run.state, run.reader.Word());
  return 0;
}

// ---- Vertex sources -------------------------------------------------------------------------------------------------

HRESULT CmdSetStreamSource(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2SETSTREAMSOURCE>();
    Note(run, kKeyStream, record.dwStream);
    // ApplySource lets kSourceBuffer through, so a block can set this stream again. This record
    // has no offset, and the field keeps its default.
    CtxSetStreamSource(run.state, record.dwStream,
                       {.kind = kSourceBuffer, .address = record.dwVBHandle, .stride = record.dwStride});
  }
  return 0;
}

HRESULT CmdSetStreamSource2(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2SETSTREAMSOURCE2>();
    Note(run, kKeyStream, record.dwStream);
    // A block stores the whole VertexSource, so the offset comes back with it.
    CtxSetStreamSource(run.state, record.dwStream,
                       {.kind = kSourceBuffer, .address = record.dwVBHandle, .stride = record.dwStride,
                        .offset = record.dwOffset});
  }
  return 0;
}

HRESULT CmdSetIndices(Dp2ParseState& run, uint32_t count) {
  for (; count; --count) {
    const auto record = run.reader.Read<D3DHAL_DP2SETINDICES>();
    // Indices have a single key, so after several records a block gets the last source.
    Note(run, kKeyIndices);
    CtxSetIndexSource(run.state, {.kind = kSourceBuffer, .address = record.dwVBHandle, .stride = record.dwStride});
  }
  return 0;
}
