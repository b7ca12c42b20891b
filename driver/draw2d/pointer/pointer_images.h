// Pointers in the form in which the display heads read them, and the last ones of each head.
#pragma once

#include "driver/draw2d/engine_channels.h"
#include "platform/board.h"

struct PointerCuts {
  int32_t left, top, right, bottom;

  bool operator==(const PointerCuts&) const = default;
  bool IsAll() const {
    constexpr int32_t kAll = kPointerSize;
    return left >= kAll || top >= kAll || right >= kAll || bottom >= kAll;
  }
};

struct PointerImage {
  static constexpr uint32_t kMostColours = 15;

  uint32_t keys[2];  // the graphics engine's numbers of the surfaces; 0: not to be found again
  uint32_t colours[kMostColours], colourCount;
  uint32_t offset;     // in the cache's memory
  uint32_t staleRows;  // that the memory may still have of a taller shape
  uint32_t height;
  PointerCuts cuts;    // what isn't shown of it now
  uint32_t rows[kPointerSize][2 * kColourPlanes];
};

class CPointerShapeCache final : public CEngineMemory {
 public:
  CPointerShapeCache(const CPdev* pdev, BOOL isMono);
  ~CPointerShapeCache() { DevFree(images); }
  CPointerShapeCache(const CPointerShapeCache&) = delete;
  CPointerShapeCache& operator=(const CPointerShapeCache&) = delete;
  uint32_t AllocateMemory(CVidMemLayout* memory) override;

  static constexpr uint32_t kImages = 6;
  uint32_t ImageBytes() const { return kPointerSize * rowBytes; }

  const BOOL isMono;
  const uint32_t rowBytes;
  PointerImage* images;  // null: refused
  uint32_t next = 0;
  uint32_t spareOffset = 0, spareStaleRows = 0;  // room for the next image, which the head doesn't read
};

// The image that was made of these surfaces. Without one: the oldest, which is free now and has no keys.
PointerImage* ShapeCacheLookup(CPointerShapeCache* cache, uint32_t key1, uint32_t key2, BOOL* isHit);
void ShapeCacheReset(CPointerShapeCache* cache);
// Writes the image to video memory, without what `cuts` takes away. Under the device lock. FALSE: there is no way now.
BOOL PointerImageWrite(CPointerShapeCache* cache, PointerImage* image);
// Writes it to the spare room instead, because the head still shows the image as it was.
BOOL PointerImageCut(CPointerShapeCache* cache, PointerImage* image, const PointerCuts& cuts);

// Where a pixel of a picture lies when that is turned: by quarters, or mirrored (4 and 5).
void TurnPoint(POINTL* point, SIZEL size, uint32_t rotation);

// Both fill in rows, colours and height. FALSE: the heads can't show such a shape.
void PointerImageFromMask(PointerImage* image, const SURFOBJ& mask, SIZEL size, uint32_t rotation);
struct PointerColourRules {
  uint32_t rotation;
  BOOL mayReduce;     // more than 15 colours become fewer
  BOOL cannotInvert;  // the output takes luminance and colour differences
};
// Without a mask, the colours have an alpha channel.
BOOL PointerImageFromColours(CPdev* pdev, PointerImage* image, const SURFOBJ* mask, const SURFOBJ& colour, SIZEL size,
                             XLATEOBJ* xlate, const PointerColourRules& rules);
// Each pixel becomes 2 x 2.
void HwPointerDoubleImage(PointerImage* image, BOOL isMono);
