// Direct3D as the driver's kernel interface has it.
#pragma once

#include "platform/ddraw.h"

inline constexpr HRESULT D3DERR_INVALIDCALL = static_cast<HRESULT>(0x8876086C);
