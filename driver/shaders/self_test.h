// A test of the 3D engine's constant memory, for boards under suspicion.
#pragma once

#include "driver/shaders/program_library.h"

inline constexpr uint32_t kSelfTestRounds = 100;

// Before the engine has any other user. FALSE when a constant doesn't keep its value.
BOOL EngineSelfTest(CProgramLibrary* library, uint32_t rounds);

// The four words of an entry in one of the engine's memories. The result is how many words such an entry has.
uint32_t EngineMemProbe(uint32_t (*entry)[4], CAdapter* adapter, uint32_t type, uint32_t bank, uint32_t index);
