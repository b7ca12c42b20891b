// Textures whose levels and faces are surfaces in one allocation.
#pragma once

#include "driver/surface/surface.h"

// Finds the surfaces by face and size class: floor(log2) of the longest side. It owns them, and the allocation.
class CMipCubeTexture : public DevObject {
 public:
  static constexpr uint32_t kFaces = 6, kSizeClasses = 12;

  explicit CMipCubeTexture(CGpuResource* allocation) : allocation(allocation) {}
  ~CMipCubeTexture();
  CMipCubeTexture(const CMipCubeTexture&) = delete;
  CMipCubeTexture& operator=(const CMipCubeTexture&) = delete;

  bool Holds(const CSurface* surface) const;

  uint32_t count = 0;
  uint32_t applications = 0;  // surfaces that are an application's: the others go with the last of these
  uint32_t lowest = 0, highest = 0;  // occupied classes
  uint32_t counts[kSizeClasses] = {};
  CSurface* surfaces[kFaces][kSizeClasses] = {};
  CGpuResource* allocation;  // null for levels with memory of their own
};

constexpr uint32_t Log2MaxDim(uint32_t width, uint32_t height, uint32_t depth) {
  return 31 - __builtin_clz(width | height | depth | 1);
}

inline uint32_t SizeClassOf(const CSurface* surface) {
  return Log2MaxDim(surface->width, surface->height, surface->depth);
}

inline bool CMipCubeTexture::Holds(const CSurface* surface) const {
  const uint32_t sizeClass = SizeClassOf(surface);
  return sizeClass < kSizeClasses && surfaces[surface->face][sizeClass] == surface;
}

// FALSE when the place is taken.
BOOL SurfaceClassTableAdd(CMipCubeTexture* texture, CSurface* surface);
// The result is the size class.
uint32_t SurfaceClassTableRemove(CMipCubeTexture* texture, CSurface* surface);

// Levels are counted from the largest. Null for those that the texture doesn't have.
inline CSurface* GetChainSurface(const CMipCubeTexture* texture, uint32_t level, uint32_t face) {
  if (face >= CMipCubeTexture::kFaces || level > texture->highest - texture->lowest) return nullptr;
  return texture->surfaces[face][texture->highest - level];
}
