/*
 * Turns shader tokens into an image that the 3D engine can run, and keeps track of whose memory
 * that image is. A CShaderSource first copies the tokens; the compile functions then make two
 * variants of them, and the program's image is that of the current one. Constants are fetched with
 * the compile, input declarations on request. Such an image belongs to its compiled object, so
 * releasing the objects and clearing the image go together.
 */
#include "driver/shaders/hw_program.h"

#include <iterator>

#include "driver/shaders/vs/hw_encoder.h"
#include "platform/kernel.h"

namespace {

struct LongestIdleProgram {
  HwInstruction instructions[kLongestIdleImage / sizeof(HwInstruction)];
};
// The two closing instructions stand at the very end, so a tail of two instructions or more is a
// complete program. IdleImage hands out such tails.
constexpr LongestIdleProgram kIdleProgram = [] {
  LongestIdleProgram program = {};
  HwInstruction* end = std::end(program.instructions);
  for (HwInstruction& instruction : program.instructions) instruction = kHwTemplate;
  end[-2] = kHwEnd;
  end[-1] = kHwAfterEnd;
  return program;
}();

// Settings go back to 0 together with the objects they were applied to, because HwProgramSetOption
// skips values that it has already recorded. An owned image without a compiled object is left for
// the destructor.
void ReleaseCompiled(CHwProgram* program) {
  for (CHwVertexProgram*& compiled : program->compiled) {
    ShaderObjRelease(compiled);
    compiled = nullptr;
  }
  if (program->current) SetProgramImage(program, nullptr, 0, 0, kProgramEntry, 0);
  program->current = nullptr;
  program->isCompiled = 0;
  program->declarations.Clear();
  for (uint32_t& setting : program->settings) setting = 0;
}

HRESULT Compile(CHwProgram* program, const CShaderSource& source, BOOL dx8, BOOL optimise) {
  CShaderTokenBuffer* buffer = dx8 ? ShaderTokenBufferCreate8(source.Code(), source.CodeBytes())
                                   : ShaderTokenBufferCreate(source.Code(), source.CodeBytes());
  ShaderCompileArgs args;
  ShaderCompileArgsInit(&args);
  args.flags = program->compileArgs.flags | kCompileRedirectTexcoords | kCompileOffsetPosition;
  if (!optimise) args.flags &= ~kCompileOptimise;
  program->compileArgs.param = args.param;

  ReleaseCompiled(program);
  // The first round redirects texture coordinates; the flag is cleared before the second. If the
  // first fails, compiled[1] stays null, so the check of `current` below catches a failure of
  // either.
  for (CHwVertexProgram*& compiled : program->compiled) {
    compiled = ShaderObjCompile(buffer, &args);
    args.flags &= ~kCompileRedirectTexcoords;
    if (!compiled) break;
  }
  ShaderObjRelease(buffer);

  program->current = program->compiled[1];
  if (!program->current || !ProgramFetchConstants(program)) {
    ReleaseCompiled(program);
    return D3DERR_INVALIDCALL;
  }
  // Passed as not owned: the compiled object keeps the image, and DevFree must never get it.
  SetProgramImage(program, ShaderObjGetImage(program->current), ShaderObjGetImageSize(program->current), 0,
                  kProgramEntry, 0);
  return 0;
}

// Records of a compiled program, asked for by their size first.
template <class Record>
BOOL Fetch(const CHwVertexProgram* program, ShaderExport sizeCommand, ShaderExport command,
           DevVector<Record>* records) {
  uint32_t bytes = 0;
  ShaderObjExport(program, sizeCommand, &bytes, sizeof(bytes));
  if (!records->Resize(bytes / sizeof(Record), {})) return FALSE;
  ShaderObjExport(program, command, records->begin(), bytes);
  return TRUE;
}

}  // namespace

// ReleaseCompiled has already cleared an image that came from a compiled object, so what is freed
// here is the program's own.
CHwProgram::~CHwProgram() {
  ReleaseCompiled(this);
  if (ownsImage) DevFree(const_cast<HwInstruction*>(image));
}

void SetProgramImage(CHwProgram* program, const HwInstruction* image, uint32_t bytes, uint32_t owned, uint32_t entry,
                     uint32_t value) {
  if (program->ownsImage) DevFree(const_cast<HwInstruction*>(program->image));
  program->image = image;
  program->imageBytes = bytes;
  program->ownsImage = owned;
  program->entries[entry] = value;
  // Rounds up to whole chunks: 1536 bytes take 1535 / 1536 + 1 = 1, and 1537 take 2. Zero is a
  // case of its own because bytes - 1 would wrap.
  program->chunkCount = bytes ? (bytes - 1) / kProgramChunkBytes + 1 : 0;
}

const HwInstruction* IdleImage(uint32_t bytes) {
  return std::end(kIdleProgram.instructions) - bytes / sizeof(HwInstruction);
}

BOOL CShaderSource::ReadCombined(const void* block) {
  // The sizes are read once and used from this copy, so they can't change between the check and
  // the copying.
  uint32_t header[3];
  return KernelCopyFromUser(header, block, sizeof(header)) &&
         Copy(static_cast<const uint8_t*>(block) + sizeof(header), header[1], header[2]);
}

BOOL CShaderSource::ReadFunction(const void* block) {
  uint32_t header[2];
  return KernelCopyFromUser(header, block, sizeof(header)) &&
         Copy(static_cast<const uint8_t*>(block) + sizeof(header), 0, header[1]);
}

BOOL CShaderSource::Copy(const uint8_t* from, uint32_t declarationBytes, uint32_t codeBytes) {
  // Added in 64 bits: in 32, sizes of 0xFFFFFFFF and 2 would wrap to 1 and hide how long the range
  // is.
  const uint64_t bytes = uint64_t{declarationBytes} + codeBytes;
  if (bytes == 0) return TRUE;
  if (bytes > 0xFFFFFFFF || !KernelIsUserRange(from, static_cast<uint32_t>(bytes))) return FALSE;
  uint8_t last;  // before so much memory is asked for
  if (!KernelCopyFromUser(&last, from + bytes - 1, 1)) return FALSE;
  // The code starts at a whole word, wherever the declaration ends.
  const uint32_t codeStart = (declarationBytes + 3) / 4;
  // A declaration of 5 bytes gives codeStart 2, so the code begins at byte 8, where Code() looks
  // for it.
  copy_ = static_cast<uint32_t*>(DevAlloc(4 * codeStart + codeBytes));
  if (!copy_ || !KernelCopyFromUser(copy_, from, declarationBytes) ||
      !KernelCopyFromUser(copy_ + codeStart, from + declarationBytes, codeBytes)) {
    return FALSE;
  }
  // Set last: when a copy fails on a fresh object the sizes are still 0, and Declaration() and
  // Code() answer null.
  declarationBytes_ = declarationBytes;
  codeBytes_ = codeBytes;
  return TRUE;
}

BOOL CShaderSource::Read(const uint8_t* from, uint32_t declarationBytes, uint32_t codeBytes) {
  const uint32_t codeStart = (declarationBytes + 3) / 4;
  copy_ = static_cast<uint32_t*>(DevAlloc(4 * codeStart + codeBytes));
  if (!copy_) return declarationBytes + codeBytes == 0;
  MemCopyBytes(copy_, from, declarationBytes);
  MemCopyBytes(copy_ + codeStart, from + declarationBytes, codeBytes);
  declarationBytes_ = declarationBytes;
  codeBytes_ = codeBytes;
  return TRUE;
}

HRESULT HwProgramCompileVs(CHwProgram* program, const CShaderSource& shader, BOOL dx8, BOOL optimise,
                           uint32_t* inputMask) {
  if (!shader.Code()) return 0;
  const HRESULT result = Compile(program, shader, dx8, optimise);
  if (result) return result;
  *inputMask = ShaderObjGetInputMask(program->current);
  program->isCompiled = 1;
  return 0;
}

HRESULT HwProgramCompileVsFunc(CHwProgram* program, const CShaderSource& function, BOOL optimise) {
  return function.Code() ? Compile(program, function, FALSE, optimise) : 0;
}

BOOL ProgramFetchInputDecls(CHwProgram* program, const VsDeclRecord** records, uint32_t* count) {
  // A caller's count of 0 forces a new fetch even if records are there. The pointer handed out
  // leads into the program's own vector, so the next fetch or compile may make it stale.
  const bool isFetched = program->declarations.Size() && *count;
  if (!isFetched && !Fetch(program->current, kExportDeclarationBytes, kExportDeclarations, &program->declarations))
    return FALSE;
  *records = program->declarations.begin();
  *count = program->declarations.Size();
  return TRUE;
}

BOOL ProgramFetchConstants(CHwProgram* program) {
  return Fetch(program->current, kExportConstantBytes, kExportConstants, &program->constants);
}

BOOL HwProgramSetOption(CHwProgram* program, uint32_t id, uint32_t value) {
  // `id` is used as an index unchecked, and has to be below kPropSettings.
  if (program->settings[id] == value) return FALSE;
  program->settings[id] = value;
  ShaderObjSetProperty(program->compiled[0], id, value);
  // The other program has nothing to redirect.
  if (id != kPropTexcoordProcessing) ShaderObjSetProperty(program->compiled[1], id, value);
  return TRUE;
}
