// Units of memory.
#pragma once

#include <cstdint>

inline constexpr uint32_t kKB = 1u << 10, kMB = 1u << 20;
inline constexpr uint32_t kPageBytes = 4096;
