// Combiner programs that convert colours: between RGB and YUV, with the controls of a television set, and by a gamma.
// They compute with floats when they are built: under a CFpuGuard.
#pragma once

#include "driver/core/vectors.h"
#include "driver/state/stage_program.h"
#include "driver/surface/surface.h"

struct ProcAmp {
  uint32_t enabled = FALSE;
  float brightness = 0, contrast = 1, saturation = 1, hue = 0;  // hue in radians
};

class CColorConvertProgram : public CStageProgram {
 public:
  enum Source : uint32_t { SourceYuv, SourceRgb, SourceGreys, SourcePlanes3, SourcePlanes2 };
  enum Target : uint32_t { TargetYuv, TargetRgb, TargetGreys };

  CColorConvertProgram() { dirty = TRUE; }
  BOOL Build() override;
  virtual void BuildConversionStages();

  ProcAmp procAmp;
  uint32_t needsConversion = FALSE;  // found by the last Build
  uint32_t outputSelect = 4;         // register that the result goes to
  uint32_t sourceClass = SourceYuv, destClass = TargetYuv;
  Mat4 matrix = kIdentity4;  // what the stages do: result = matrix x source + offset
  Vec3 offset = {0, 0, 0};

 private:
  BOOL Compose();
};

// The same for targets with an alpha channel, which becomes 1.
class COpaqueConvertProgram final : public CColorConvertProgram {
 public:
  void BuildConversionStages() override;
};

// FALSE when there is no conversion between the formats; the program stays as it was. `procAmp` may be null.
BOOL ColorConvertSetFormats(CColorConvertProgram* program, const CSurface* source, const CSurface* destination,
                            const ProcAmp* procAmp = nullptr);
void ColorConvertSetProcAmp(CColorConvertProgram* program, const ProcAmp* procAmp);

class CGammaProgram final : public CStageProgram {
 public:
  enum Mode : uint32_t { PassThrough, TwoPieces, OnePiece };

  CGammaProgram() { dirty = TRUE; }
  BOOL Build() override;

  uint32_t gammaMode = PassThrough;
  double gammas[3] = {1, 1, 1};  // red, green, blue
};
// Channels: bit 0 red, 1 green, 2 blue. FALSE, and nothing changes, when the gamma is below 0.35.
BOOL GammaSet(CGammaProgram* program, double gamma, uint32_t channels);

// Coefficients of the polynomial in x, up to the degree, that comes close to x^gamma between a and b. FALSE for degrees
// above 4.
BOOL ChebyshevFit(double gamma, double a, double b, uint32_t degree, double* coefficients);
