// Pieces of engine programs, from which the composer puts programs together. fragments.vp has their code.
#pragma once

#include "driver/shaders/vs/hw_instruction.h"

// Constants of one matrix, and of one light. Instructions that read those of the first one can be moved to another.
inline constexpr uint32_t kSlotRegisters = 7;

struct FragmentRelocation {
  uint8_t instruction;
  uint8_t source;  // which one reads the constant: 0 A, 1 B, 2 C
};

struct ProgramFragment {
  uint16_t first, instructions;  // of kFragmentCode
  uint16_t firstRelocation, relocations;
};
