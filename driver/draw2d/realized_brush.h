// Patterned brushes as the 2D engine takes them.
#pragma once

#include "driver/draw2d/dev_surface.h"

struct RealizedBrush {
  // Inside a C2dOperation, on a device that is enabled. Patterns begin at `origin`; null: at (0, 0). `mix` is as in
  // fills.h. FALSE: the pattern can't be loaded now, and nothing was drawn.
  virtual BOOL Fill(CDevSurface* surface, const RECTL& rect, const POINTL* origin, uint32_t mix) const = 0;

 protected:
  ~RealizedBrush() = default;  // they lie in the graphics engine's memory
};

struct MonoBrush final : RealizedBrush {
  BOOL Fill(CDevSurface* surface, const RECTL& rect, const POINTL* origin, uint32_t mix) const override;

  uint32_t colour, backColour;  // of set and clear bits, as the engine's registers take them
  uint32_t rows[2];             // a byte for each row, the first one lowest; 0x80 is the leftmost pixel
};

struct ColourBrush final : RealizedBrush {
  BOOL Fill(CDevSurface* surface, const RECTL& rect, const POINTL* origin, uint32_t mix) const override;

  uint32_t serial;      // of its pattern, never 0
  uint32_t pixels[64];  // 8 rows of 8 pixels as the device has them, without padding
};
