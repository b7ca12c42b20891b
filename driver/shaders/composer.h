// Puts engine programs together for vertex processing without a shader, and for the stages behind it.
#pragma once

#include "driver/core/memory.h"
#include "driver/shaders/program_fragment.h"
#include "driver/shaders/program_key.h"
#include "driver/shaders/vs/hw_encoder.h"

enum class Fragment : uint8_t;

// A program while it grows: fragments one behind the other, with their fields set for the state at hand.
class CProgramComposer : public DevObject {
 public:
  void ComposeVertexProgram(const VertexProgramKey& key);
  void ComposeStageProgram(const StageProgramKey& key);

  // A copy for the caller to free; null when memory is refused, or when there is no program for the key.
  HwInstruction* ComposeProgramImage() const;
  uint32_t ImageSize() const { return size_ * sizeof(HwInstruction); }

 private:
  static constexpr uint32_t kMostInstructions = 512;

  void Clear();
  void ComposeAddFragment(Fragment fragment);
  // What follows counts instructions from the start of the last fragment.
  HwInstruction* Edited(uint32_t instruction) {
    if (instruction < size_ - fragment_) return &code_[fragment_ + instruction];
    isWhole_ = false;
    return &nowhere_;
  }
  void ComposeAddPatch(uint32_t instruction, hw_encoding::Field field, uint32_t value) {
    field.Set(Edited(instruction), value);
  }
  void ComposeAddSwizzle(uint32_t instruction, uint32_t swizzle);  // of source B or C
  void ComposeAddValue(uint32_t instruction, uint32_t value);      // over all swizzles and relative operands
  void ComposeSetConstant(uint32_t instruction, hw_encoding::Slot source, uint32_t constant);
  // Its constants become those of another matrix or light.
  void ComposeAddReloc(uint32_t slot);
  // Fills the last block of 32 instructions.
  void ComposePadTo32();

  void Transform(const VertexProgramKey& key);
  void TransformByOne(const VertexProgramKey& key);
  void TransformByMany(const VertexProgramKey& key);
  void Matrix(Fragment fragment, uint32_t matrix, BOOL isIndexed);
  void Points(const VertexProgramKey& key);
  void Fog(const VertexProgramKey& key);
  void TextureCoordinates(const VertexProgramKey& key);
  void Pattern(uint32_t source, uint32_t stage);
  void ClipPlanes(uint32_t count);
  void Light(const VertexProgramKey& key);
  void LightSide(const VertexProgramKey& key, const struct LitSide& side);

  void Assembly(const StageProgramKey& key);
  void Lines(const StageProgramKey& key);
  void Setup(const StageProgramKey& key);
  void PartialSetup(const StageProgramKey& key);
  void Wraps(uint32_t wraps);

  uint32_t fragment_, size_;  // the last fragment starts and ends here
  const ProgramFragment* last_;
  bool isWhole_;
  HwInstruction nowhere_;
  HwInstruction code_[kMostInstructions];
};
