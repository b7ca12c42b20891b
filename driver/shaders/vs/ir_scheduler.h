// The order in which a shader's operations run.
#pragma once

#include "driver/shaders/vs/ir_program.h"

// Longer programs keep their order. No stream with declarations gets that long.
inline constexpr uint32_t kMaxScheduledOperations = 1024;

// Puts operations that don't need each other between a late result and its reader, and two operations into one node
// where the engine can issue both. Temporaries may change their registers for it. Expects one node for each operation,
// and what the operations read. Changes nothing when memory is refused.
void ScheduleOperations(DevVector<IrOperation>* operations, DevVector<IrNode>* nodes);
