/*
 * Runs the colour conversion and gamma programs on one set of texels at a time through RunProgram
 * and compares the result with the same conversion worked out here in doubles. Expected colours
 * are in eight-bit steps: Wide takes them to the ten-bit scale that the programs are fed with, and
 * Pixel takes a result back. The tests choose a program's source and target by writing its fields,
 * and give it new controls through ColorConvertSetProcAmp.
 */
#include "driver/surface/colour_programs.h"

#include <algorithm>
#include <cmath>

#include "tests/state/combiner.h"

namespace {

using host::chip::Colour;

constexpr uint32_t kYuvSources[] = {CColorConvertProgram::SourceYuv, CColorConvertProgram::SourcePlanes3,
                                    CColorConvertProgram::SourcePlanes2};

// Eight bits as the engine sees them, and what it makes of a result.
double Wide(double value) {
  // The fraction is cut off, then the two top bits are repeated below the others, so that both
  // ends of the range are kept: 255 becomes 1020 | 3 = 1023, 128 becomes 512 | 2 = 514.
  const auto whole = static_cast<uint32_t>(value);
  return whole << 2 | whole >> 6;
}
// Rounding up comes before the shift, so 939.2 counts as 940 and gives 235, where cutting it off
// would give 234.
int Pixel(double channel) { return static_cast<int>(std::ceil(std::clamp(channel, 0.0, 1023.0))) >> 2; }

// As the texture units deliver it: packed in one texel, or from planes.
Texels YuvTexels(uint32_t source, double y, double u, double v) {
  y = Wide(y), u = Wide(u), v = Wide(v);
  switch (source) {
    case CColorConvertProgram::SourcePlanes3:
      return {Colour{0, 0, 0, y}, Colour{0, 0, 0, v}, Colour{}, Colour{0, 0, 0, u}};
    case CColorConvertProgram::SourcePlanes2: return {Colour{0, 0, 0, y}, Colour{}, Colour{u, u, u, v}, Colour{}};
    default: return {Colour{y, u, v, 1023}};
  }
}

struct Controls {
  double brightness = 0, contrast = 1, saturation = 1, hue = 0;
  operator ProcAmp() const { return {TRUE, float(brightness), float(contrast), float(saturation), float(hue)}; }
};

Colour ToRgb(double y, double u, double v, const Controls& c) {
  double luma = (y - 16) * c.contrast + c.brightness * 256;
  // Hue turns the pair of u and v around their neutral 128, in radians, so a grey stays grey
  // whatever hue and saturation are.
  double du = c.saturation * (std::cos(c.hue) * (u - 128) + std::sin(c.hue) * (v - 128));
  double dv = c.saturation * (std::cos(c.hue) * (v - 128) - std::sin(c.hue) * (u - 128));
  auto bounded = [](double value) { return std::round(std::clamp(value, 0.0, 255.0)); };
  return {bounded(1.164 * luma + 1.596 * dv), bounded(1.164 * luma - 0.392 * du - 0.813 * dv),
          bounded(1.164 * luma + 2.017 * du), 0};
}

Texels RgbTexel(const Colour& colour) { return {Colour{Wide(colour[0]), Wide(colour[1]), Wide(colour[2]), 1023}}; }

void ExpectSame(const Colour& colour, const Colour& expected, double steps) {
  // A failed ASSERT leaves this function and not the test that called it, which goes on with its
  // next colour. The fourth channel isn't compared.
  for (uint32_t i = 0; i < 3; ++i) ASSERT_NEAR(Pixel(colour[i]), expected[i], steps) << i;
}

TEST(ColourPrograms, YuvBecomesRgb) {
  for (uint32_t source : kYuvSources) {
    CColorConvertProgram program;
    program.sourceClass = source;
    program.destClass = CColorConvertProgram::TargetRgb;
    // Luma takes the values 16, 89, 162 and 235, with both ends of its range among them. Many of
    // these combinations lie outside RGB, which is why ToRgb has to clamp.
    for (int y = 16; y <= 235; y += 73) {
      for (int u = 16; u <= 240; u += 32) {
        for (int v = 16; v <= 240; v += 32) {
          SCOPED_TRACE(testing::Message() << source << ": " << y << ", " << u << ", " << v);
          ExpectSame(RunProgram(&program, YuvTexels(source, y, u, v)), ToRgb(y, u, v, {}), 2);
        }
      }
    }
  }
}

TEST(ColourPrograms, ControlsChangeThePicture) {
  for (const Controls& controls : {Controls{0.1, 1, 1, 0}, Controls{0, 1.5, 1, 0}, Controls{0, 1, 0.5, 0},
                                   Controls{0, 1, 1, 0.7}, Controls{-0.1, 0.8, 1.3, -0.3}}) {
    CColorConvertProgram program;
    program.destClass = CColorConvertProgram::TargetRgb;
    ProcAmp procAmp = controls;
    ColorConvertSetProcAmp(&program, &procAmp);
    ExpectSame(RunProgram(&program, YuvTexels(0, 120, 100, 150)), ToRgb(120, 100, 150, controls), 2);

    // The same on the way through RGB.
    program.sourceClass = CColorConvertProgram::SourceRgb;
    // A source or target written into a program that has already run needs dirty set by hand.
    program.dirty = TRUE;
    // This colour is rounded to whole steps before the program sees it, and the wider tolerance of
    // 4 has to cover that error too.
    Colour rgb = ToRgb(120, 100, 150, {});
    ExpectSame(RunProgram(&program, RgbTexel(rgb)), ToRgb(120, 100, 150, controls), 4);
  }
}

TEST(ColourPrograms, RgbBecomesYuvWithinItsLimits) {
  CColorConvertProgram program;
  program.sourceClass = CColorConvertProgram::SourceRgb;
  ExpectSame(RunProgram(&program, RgbTexel({255, 255, 255})), {235, 128, 128}, 2);
  ExpectSame(RunProgram(&program, RgbTexel(ToRgb(120, 100, 150, {}))), {120, 100, 150}, 2);
  // Brighter than white.
  ProcAmp procAmp = Controls{0.3};
  ColorConvertSetProcAmp(&program, &procAmp);
  // 940 is 235 << 2: white made brighter by 0.3 still ends at the upper limit of luma.
  EXPECT_EQ(RunProgram(&program, {Colour{1023, 1023, 1023}})[0], 940);
  procAmp.brightness = -0.3f;
  ColorConvertSetProcAmp(&program, &procAmp);
  // Black has luma 16, and -0.3 takes about 77 steps away, so the sum is negative and ends at 0.
  EXPECT_EQ(RunProgram(&program, {Colour{0, 0, 0}})[0], 0);
}

TEST(ColourPrograms, NeutralControlsLeaveColoursAlone) {
  CColorConvertProgram program;
  program.sourceClass = CColorConvertProgram::SourceRgb;
  program.destClass = CColorConvertProgram::TargetRgb;
  // Contrast and saturation this close to 1 count as neutral: the texel has to come out exactly,
  // with its fourth channel.
  ProcAmp procAmp = Controls{0, 1.00005, 0.99, 0};
  ColorConvertSetProcAmp(&program, &procAmp);
  EXPECT_EQ(RunProgram(&program, {Colour{100, 200, 300, 400}}), (Colour{100, 200, 300, 400}));
  EXPECT_EQ(program.stageCount, 1u);
  program.destClass = CColorConvertProgram::TargetGreys;
  program.dirty = TRUE;
  double grey = 0.299 * 100 + 0.587 * 200 + 0.114 * 50;
  ExpectSame(RunProgram(&program, RgbTexel({100, 200, 50})), {grey, grey, grey}, 1);
}

TEST(ColourPrograms, Gammas) {
  CGammaProgram program;
  // The lower limit lies between this value and 0.35, which is accepted below.
  EXPECT_FALSE(GammaSet(&program, 0.3499, 7));
  EXPECT_FALSE(GammaSet(&program, std::nan(""), 7));
  for (double gamma : {0.35, 0.45, 0.7, 1.0, 1.5, 2.2, 3.0}) {
    SCOPED_TRACE(gamma);
    ASSERT_TRUE(GammaSet(&program, gamma, 7));
    for (int x = 0; x <= 255; x += 5) {
      double from = x * 1023 / 255.0, to = 1023 * std::pow(from / 1023, gamma);
      Colour colour = RunProgram(&program, {Colour{from, from, from}});
      // Both sides are on the ten-bit scale here, so 16 allows four eight-bit steps.
      ASSERT_NEAR(colour[0], to, 16) << x;
    }
  }
}

}  // namespace
