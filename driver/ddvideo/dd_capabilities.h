// What a device announces: DirectDraw's part in dd_driver.cpp, and one file each for Direct3D's and the films'.
#pragma once

#include "driver/core/settings.h"
#include "driver/ddvideo/dd_driver.h"
#include "driver/memory/vidmem_layout.h"

// Callbacks, capabilities and formats. Direct3D's repeat some of DirectDraw's, which come first.
void DdFillD3d(CDdDriver* driver);
void DdFillVideo(CDdDriver* driver);

inline constexpr uint32_t kTextureFormatCount = 15;
uint32_t D3dFormatCount(const CPdev* pdev);

constexpr DWORD WordWhen(bool condition, DWORD word) { return condition ? word : 0; }

inline bool IsOn(const CPdev* pdev, Setting setting) { return SettingValue(pdev, setting) != 0; }

// Memory of the machine that the second head doesn't use.
inline bool HasNonLocalTextures(const CPdev* pdev) {
  return NonLocalMemoryAllowed(pdev->adapter) && pdev->headIndex == 0;
}

// Vertex buffers (bit 0) and index buffers (bit 8) that the engine reads by itself.
inline constexpr uint32_t kVertexBuffers = 1u << 0, kIndexBuffers = 1u << 8;
uint32_t EngineBuffers(const CPdev* pdev);
