// The programs that were composed for a context. What was composed once is found again.
#pragma once

#include "driver/core/node_list.h"
#include "driver/shaders/pipe_inputs.h"
#include "driver/shaders/program_library.h"

struct ComposedPrograms {
  NodeList vertices, stages;
  CHwProgram* recent[kRecentPrograms] = {};  // of those for vertices
  uint32_t recentIndex = 0;                  // of the last one that came in
};

// What a full list doesn't give up: programs that the context's registers name, and those just chosen for them.
struct ProgramsInUse {
  CHwProgram* const* programs = nullptr;
  uint32_t count = 0;
};

// All three answer null when memory is refused, and for states that no program can do.
CHwProgram* GetVertexProgram(CProgramLibrary* library, ComposedPrograms* composed, const PipeStateInputs& inputs,
                             const FixedFunctionKey& key, ProgramsInUse inUse);
CHwProgram* GetProgramKind0(CProgramLibrary* library, ComposedPrograms* composed, const PipeStateInputs& inputs,
                            const FixedFunctionKey& key, ProgramsInUse inUse);
CHwProgram* GetProgramKinds2to6(CProgramLibrary* library, ComposedPrograms* composed, uint32_t kind,
                                const PipeStateInputs& inputs, const FixedFunctionKey& key, ProgramsInUse inUse);

void DeleteComposedPrograms(CProgramLibrary* library, ComposedPrograms* composed);
