// Where memory that the engine uses comes from.
#pragma once

#include <cstdint>

// Which memory serves an allocation: the row of a head's policy table.
enum class MemoryKind : uint32_t {
  Local = 0,
  LocalWindowed = 1,     // local, reached by the CPU through a descriptor slot
  NonLocal = 2,          // system pages or engine virtual memory
  Bus = 3,               // pages addressed on the bus, or memory that the caller gives
  DriverUser = 4,
  ClientUser = 5,
  Commands = 6,          // local memory that the CPU sees all the time
  DdNonLocal = 7,
  EngineVirtual = 8,
  Count = 9,
  None = 10
};
