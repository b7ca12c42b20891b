/*
 * Hands out what a built vertex program holds, all of it from state_. A caller of Export can ask
 * for a byte count first, then pass a buffer of at least that size for the records. Properties are
 * stored settings, except for a few that GetProperty answers itself.
 */
#include "driver/shaders/vs/hw_vertex_program.h"

namespace {

BOOL ExportSize(uint32_t size, void* buffer, uint32_t byteSize) {
  if (byteSize < sizeof(size)) return FALSE;
  *static_cast<uint32_t*>(buffer) = size;
  return TRUE;
}

template <class T>
BOOL ExportRecords(const DevVector<T>& records, void* buffer, uint32_t byteSize) {
  // Dividing can't overflow as a product could, and room for part of a record counts for nothing:
  // 2.5 records hold 2.
  if (byteSize / sizeof(T) < records.Size()) return FALSE;
  if (records.Size()) MemCopyBytes(buffer, records.begin(), records.Size() * sizeof(T));
  return TRUE;
}

}  // namespace

BOOL CHwVertexProgram::Export(uint32_t command, void* buffer, uint32_t byteSize) const {
  const ShaderCompileResult& result = state_.result;
  switch (command) {
    case kExportDeclarationBytes:
      return ExportSize(result.declarations.Size() * sizeof(VsDeclRecord), buffer, byteSize);
    case kExportDeclarations: return ExportRecords(result.declarations, buffer, byteSize);
    case kExportConstantBytes: return ExportSize(result.constants.Size() * sizeof(HwConstRecord), buffer, byteSize);
    case kExportConstants: return ExportRecords(result.constants, buffer, byteSize);
    default: return FALSE;
  }
}

void CHwVertexProgram::SetProperty(uint32_t id, uint32_t value) {
  // Values that GetProperty derives from the state can't be set; such ids, and those without a
  // setting, are ignored.
  if (id < kPropSettings && id != kPropInputMask && id != kPropOutputFlags && id != kPropImageBytes)
    state_.settings[id] = value;
}

uint32_t CHwVertexProgram::GetProperty(uint32_t id) const {
  switch (id) {
    case kPropTexcoordProcessing: return 0;  // write only
    case kPropInputMask: return state_.inputMask;
    case kPropOutputFlags: return state_.outputFlagsBody | state_.outputFlagsFixed;
    // end is exclusive: first 2 and end 10 make 8 instructions.
    case kPropImageBytes: return (state_.end - state_.first) * sizeof(HwInstruction);
    default: return id < kPropSettings ? state_.settings[id] : 0;
  }
}
