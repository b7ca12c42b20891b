// Borders that the board adds around the desktop of a head: the mode that it sets is larger by them.
#pragma once

#include "driver/core/pdev.h"

// CPdev::modeFlags: bit 1 turns the borders on; their sizes are in the bits above.
inline constexpr uint32_t kModeBordered = 2;

inline uint32_t DisplayBorderOffsetX(const CPdev* pdev, uint32_t width) {
  return pdev->modeFlags & kModeBordered ? width + (pdev->modeFlags >> 4 & 0xFFF) : width;
}

inline uint32_t DisplayBorderOffsetY(const CPdev* pdev, uint32_t height) {
  return pdev->modeFlags & kModeBordered ? height + (pdev->modeFlags >> 16 & 0xFFF) : height;
}
