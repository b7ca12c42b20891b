// Whoever shows the pointer: nobody, the display heads, or the 2D engine.
#pragma once

#include "driver/core/pdev.h"

enum PointerKind : uint32_t { kMonoPointer, kColourPointer, kAlphaPointer, kPointerKinds };

enum PointerPlaneFlags : uint32_t {
  kShowsNothing = 0x1,
  kShowsDrawn = 0x2,     // the engine draws it on the desktop
  kShowsHardware = 0x4,
  kShowsMono = 0x8,
  kShowsColour = 0x10,
  kShowsAlpha = 0x20,
};

// A pointer as the graphics engine gives it. `mask` has the AND bits above the XOR bits.
struct PointerShape {
  SURFOBJ* mask;
  SURFOBJ* colour;  // null: monochrome
  XLATEOBJ* xlate;
  BOOL isTranslucent;  // the colours have an alpha channel
  RECTL rect;       // the part that has pixels
  POINTL hot;
};

class CPointerPlane : public DevObject {
 public:
  // The hot spot's place on the desktop.
  virtual void Move(int32_t x, int32_t y) = 0;
  // `excluding`: inside of a drawing operation, which makes room for itself.
  virtual void Hide(BOOL excluding) = 0;
  virtual void Show(BOOL excluding) = 0;

  uint32_t flags = 0;
  SIZEL size = {0, 0};
  POINTL hot = {0, 0};
  POINTL place = {0, 0};
  BOOL hidden = TRUE;

 protected:
  explicit CPointerPlane(uint32_t flags) : flags(flags) {}
  ~CPointerPlane() = default;
};

class CPointerPlaneNull final : public CPointerPlane {
 public:
  CPointerPlaneNull() : CPointerPlane(kShowsNothing) {}
  void Move(int32_t x, int32_t y) override { place = {x, y}; }
  void Hide(BOOL) override { hidden = TRUE; }
  void Show(BOOL) override { hidden = FALSE; }
};
