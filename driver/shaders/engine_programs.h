// The programs of the 3D engine's vertex side, as the state that names them sees them.
#pragma once

#include "driver/core/pdev.h"
#include "driver/shaders/hw_program.h"

inline constexpr uint32_t kProgramNotLoaded = 0xFFFFFFFF;

// The start address of an entry, once the engine can reach the program; kProgramNotLoaded when there is no room for it.
inline uint32_t LoadEngineProgram(CHwProgram*, uint32_t /*restart*/, uint32_t /*entry*/, CPdev*) {
  return kProgramNotLoaded;
}

// The board's preloaded program of a kind, or null.
inline constexpr uint32_t kPrograms3dMode = 15;
inline CHwProgram* ProgramForKind(CAdapter*, uint32_t /*kind*/, uint32_t /*index*/) { return nullptr; }

// TRUE once after program memory has changed: the engine then has to drop what it keeps of it.
inline BOOL TakeProgramMemoryChange(CAdapter*) { return FALSE; }
