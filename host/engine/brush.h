// Brushes: what applications choose, and what drivers get to see of it.
#pragma once

#include <memory>
#include <vector>

#include "host/engine/colours.h"
#include "platform/ddi.h"

namespace host {

constexpr ULONG kNoSolidColour = 0xFFFFFFFF;

// A brush made ready for one kind of target.
struct RealBrush : BRUSHOBJ {
  RealBrush() : BRUSHOBJ{kNoSolidColour, nullptr, 0} {}
  ~RealBrush();

  Rgb colour = kNoSolidColour;
  // The pattern as the driver gets it, and as pixels of the target.
  HSURF pattern = nullptr;
  std::unique_ptr<Translation> translation;
  ULONG hatch = 0;
  uint32_t width = 0, height = 0;
  std::vector<uint8_t> pixels;

  HDEV device = nullptr;
  SURFOBJ* target = nullptr;  // of the drawing call that runs
  std::unique_ptr<uint8_t[]> memory;
};

// For lines and letters, which have the nearest colour where areas mix one.
struct Ink : RealBrush {
  Ink(Rgb colour, const SURFOBJ& target) {
    this->colour = colour;
    iSolidColor = PaletteOf(target).PixelOfRgb(colour);
  }
};

// Rows of a brush, laid over a target.
class BrushRow {
 public:
  // A drawing without a brush gets zeros.
  BrushRow(const BRUSHOBJ* brush, const POINTL* origin, const SURFOBJ& target, uint32_t widest);
  const uint8_t* Read(int32_t x, int32_t y, uint32_t count);

 private:
  const RealBrush* pattern_ = nullptr;
  POINTL origin_ = {};
  uint32_t bytes_;
  std::vector<uint8_t> row_;
};

enum class Hatch : uint8_t { Horizontal, Vertical, FallingDiagonal, RisingDiagonal, Cross, DiagonalCross };

// An application's brush. It may draw on any surface.
class Brush {
 public:
  explicit Brush(Rgb colour);
  Brush(Hatch hatch, Rgb fore, Rgb back);
  // 8 rows of 8 bits.
  Brush(const uint8_t (&rows)[8], Rgb fore, Rgb back);
  // The picture of a bitmap, which is copied.
  explicit Brush(const SURFOBJ& picture);
  ~Brush();
  Brush(const Brush&) = delete;
  Brush& operator=(const Brush&) = delete;

  BRUSHOBJ* For(SURFOBJ& target);

 private:
  std::unique_ptr<RealBrush> Realize(const SURFOBJ& target) const;
  bool Dither(RealBrush& brush, const SURFOBJ& target) const;

  Rgb colour_ = kNoSolidColour, fore_ = 0, back_ = 0;
  HSURF picture_ = nullptr;
  ULONG hatch_ = 0;
  struct Ready {
    const HPALETTE_* palette;
    ULONG format;
    uint32_t device;
    std::unique_ptr<RealBrush> brush;
  };
  std::vector<Ready> real_;
};

}  // namespace host
