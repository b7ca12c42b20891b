// One program of the 3D engine as the driver handles it: preloaded, composed, or compiled from a vertex shader.
#pragma once

#include "driver/shaders/program_key.h"
#include "driver/shaders/vs/toolkit.h"
#include "platform/d3d.h"

// Where a program may be entered. Stage programs of kinds 2 to 6 have an entry of that number.
inline constexpr uint32_t kProgramEntries = 11;
inline constexpr uint32_t kProgramEntry = 8;  // of a program that has only one

// What program memory is divided into.
inline constexpr uint32_t kProgramChunkBytes = 1536;

struct CHwProgram : DevObject {
  CHwProgram() = default;
  ~CHwProgram();
  CHwProgram(const CHwProgram&) = delete;
  CHwProgram& operator=(const CHwProgram&) = delete;

  uint32_t isStatic = 0;    // preloaded: no memory and no list gives it up
  uint32_t isResident = 0;  // the engine can run it where it is
  uint32_t ownsImage = 1;
  uint32_t evictable = 1;        // 0 while state that names it is being written
  uint32_t firstChunk = 0;
  uint32_t codeAddress = 0;            // of its first instruction, as start addresses have it; while it is resident
  uint32_t startAddress = 0;           // when it was last loaded
  uint32_t lastUse = 0;                // fence serial behind the last work that ran it
  uint32_t boundPlaces = 0;            // places of the engine's registers that hold it, a bit for each
  CHwProgram* nextUnfenced = nullptr;  // of those that no fence stands behind yet
  uint32_t isUnfenced = 0;
  uint32_t imageBytes = 0;
  const HwInstruction* image = nullptr;
  uint32_t chunkCount = 0;
  uint32_t entries[kProgramEntries] = {};  // instructions

  // Of a compiled shader: with texture coordinates redirected, and without.
  CHwVertexProgram* compiled[2] = {};
  CHwVertexProgram* current = nullptr;  // the one whose image this is
  uint32_t isCompiled = 0;
  ShaderCompileArgs compileArgs = {kCompileOptimise, 4};
  DevVector<VsDeclRecord> declarations;
  DevVector<HwConstRecord> constants;  // that the shader defines
  uint32_t settings[kPropSettings] = {};

  ProgramKey key = {};
};

// The image stays the caller's unless it is `owned`. `value` is the instruction of that entry.
void SetProgramImage(CHwProgram* program, const HwInstruction* image, uint32_t bytes, uint32_t owned, uint32_t entry,
                     uint32_t value);

// An image that does nothing, for programs that are only named. At most kLongestIdleImage bytes.
inline constexpr uint32_t kLongestIdleImage = 4932;
const HwInstruction* IdleImage(uint32_t bytes);

// Whoever deletes a program that the engine may have seen calls InvalidateCachedProgram first.
inline void DeleteProgram(CHwProgram* program) { delete program; }

// ---- Vertex shaders -------------------------------------------------------------------------------------------------

// A copy of what an application hands over: its own memory may change at any time. Both parts are null when empty.
class CShaderSource {
 public:
  CShaderSource() = default;
  ~CShaderSource() { DevFree(copy_); }
  CShaderSource(const CShaderSource&) = delete;
  CShaderSource& operator=(const CShaderSource&) = delete;

  // FALSE when the sizes lead out of the process's memory, or memory is refused.
  BOOL ReadCombined(const void* block);  // {handle, declaration bytes, code bytes, declaration, code}
  BOOL ReadFunction(const void* block);  // {handle, code bytes, code}
  // From memory that the driver can read, and whose size is known.
  BOOL Read(const uint8_t* from, uint32_t declarationBytes, uint32_t codeBytes);

  const uint32_t* Declaration() const { return declarationBytes_ ? copy_ : nullptr; }
  uint32_t DeclarationBytes() const { return declarationBytes_; }
  const uint32_t* Code() const { return codeBytes_ ? copy_ + (declarationBytes_ + 3) / 4 : nullptr; }
  uint32_t CodeBytes() const { return codeBytes_; }

 private:
  BOOL Copy(const uint8_t* from, uint32_t declarationBytes, uint32_t codeBytes);

  uint32_t* copy_ = nullptr;
  uint32_t declarationBytes_ = 0, codeBytes_ = 0;
};

// Both answer 0 or D3DERR_INVALIDCALL. Without code nothing is compiled, and nothing wrong. Bit n of the mask: the
// shader reads input n.
HRESULT HwProgramCompileVs(CHwProgram* program, const CShaderSource& shader, BOOL dx8, BOOL optimise,
                           uint32_t* inputMask);
HRESULT HwProgramCompileVsFunc(CHwProgram* program, const CShaderSource& function, BOOL optimise);

// What the current compiled program says of itself. FALSE when memory is refused; what was there before stays.
BOOL ProgramFetchInputDecls(CHwProgram* program, const VsDeclRecord** records, uint32_t* count);
BOOL ProgramFetchConstants(CHwProgram* program);

// TRUE when the setting (HwProgramProperty) has changed; HwProgramRebuild then makes the program anew.
BOOL HwProgramSetOption(CHwProgram* program, uint32_t id, uint32_t value);
