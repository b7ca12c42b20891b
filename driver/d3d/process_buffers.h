// Direct3D buffers by the process that locked them.
#pragma once

#include <cstdint>

struct CAdapter;

// The process ends.
inline void D3dBuffersForget(CAdapter*, uint32_t /*head*/, uint32_t /*process*/) {}
