/*
 * Builds combiner stages that convert colours between RGB, YUV and greys with picture controls, or
 * that raise colours to a power for gamma. For a conversion, the surfaces' formats are first
 * reduced to a source and a target class. Build then has Compose fold matrices, controls and
 * offsets into one matrix and one offset, which the stages compute channel by channel. For gamma,
 * the power is replaced by polynomials whose coefficients become stage constants. The setters mark
 * a program dirty when a change affects its stages; they build nothing themselves.
 */
#include "driver/surface/colour_programs.h"

namespace {

// ITU-R BT.601. Luma begins at 16 of 256, colour differences lie around 128.
constexpr Mat4 kRgbToYuv = {{{0.257f, 0.504f, 0.098f, 0}, {-0.148f, -0.291f, 0.439f, 0}, {0.439f, -0.368f, -0.071f, 0},
                             {0, 0, 0, 1}}};
constexpr Mat4 kYuvToRgb = {{{1.164f, 0, 1.596f, 0}, {1.164f, -0.392f, -0.813f, 0}, {1.164f, 2.017f, 0, 0},
                             {0, 0, 0, 1}}};
// 16 / 256 for luma and 128 / 256 for both colour differences.
constexpr Vec3 kYuvZero = {0.0625f, 0.5f, 0.5f};

// The result is one product after the other: first `a`, then `b`.
Mat4 Then(const Mat4& a, const Mat4& b) {
  Mat4 product;
  Mat4Multiply(&product, a, b);
  return product;
}

// Uses only the upper left 3 x 3 part. Translations are kept apart in `offset`, so the fourth
// column stays 0 in the matrices here.
Vec3 Applied(const Mat4& m, const Vec3& v) {
  const float* rows[] = {m.at[0], m.at[1], m.at[2]};
  auto sum = [&](const float* row) { return row[0] * v.x + row[1] * v.y + row[2] * v.z; };
  return {sum(rows[0]), sum(rows[1]), sum(rows[2])};
}

Vec3 Sum(const Vec3& a, const Vec3& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr Vec3 Negative(const Vec3& v) { return {-v.x, -v.y, -v.z}; }

void SetColour(StageConstant* constant, float red, float green, float blue) {
  constant->SetColour(FloatToFixed(red), FloatToFixed(green), FloatToFixed(blue));
}

// What the controls do to luma without its offset, and to the colour differences around 0.
Mat4 ControlMatrix(const ProcAmp& controls) {
  float sine, cosine;
  SineAndCosine(controls.hue, &sine, &cosine);
  const float s = controls.saturation;
  // Contrast scales luma; hue turns the two colour differences about their zero point and
  // saturation scales them. Contrast 1, saturation 1 and hue 0 give the identity. Brightness has
  // no place here, because it is an addition: Compose puts it into the offset.
  return {{{controls.contrast, 0, 0, 0}, {0, s * cosine, s * sine, 0}, {0, -s * sine, s * cosine, 0}, {0, 0, 0, 1}}};
}

bool IsNeutral(const ProcAmp& controls) {
  auto within = [](float value, float low, float high) { return value >= low && value <= high; };
  return within(controls.contrast, 0.9999f, 1.0001f) && within(controls.hue, -0.0001f, 0.0001f) &&
         within(controls.saturation, 0.9899f, 1.0001f) && within(controls.brightness, -0.0001f, 0.0001f);
}

}  // namespace

// ---- Between RGB and YUV --------------------------------------------------------------------------------------------

BOOL CColorConvertProgram::Compose() {
  const bool fromYuv = sourceClass == SourceYuv || sourceClass == SourcePlanes3 || sourceClass == SourcePlanes2;
  // Controls that are off become the identity and a brightness of 0, so the formulas below need no
  // separate case for them.
  const Mat4 controls = procAmp.enabled ? ControlMatrix(procAmp) : kIdentity4;
  const Vec3 brightness = {procAmp.enabled ? procAmp.brightness : 0, 0, 0};
  needsConversion = TRUE;
  if (fromYuv) {
    // The matrix is applied to texels that still contain the YUV zero point. Its removal is
    // therefore carried through the controls as well: controls x (texel - zero) = controls x texel
    // + controls x (-zero).
    offset = Sum(Applied(controls, Negative(kYuvZero)), brightness);
    if (destClass == TargetYuv) {
      needsConversion = procAmp.enabled;
      matrix = controls;
      // The target wants the zero point back. With neutral controls the two shifts cancel and the
      // offset is 0.
      offset = Sum(offset, kYuvZero);
    } else {
      matrix = Then(controls, kYuvToRgb);
      // The offset so far is in YUV and must go through the same matrix as the colour. Without
      // controls, red gets -(0.0625 x 1.164 + 0.5 x 1.596), about -0.871.
      offset = Applied(kYuvToRgb, offset);
    }
    return TRUE;
  }
  if (destClass == TargetYuv) {
    // The controls come second because they work on YUV, and at this point luma has no offset yet.
    // The zero point is added only at the end, so contrast doesn't scale it.
    matrix = Then(kRgbToYuv, controls);
    offset = Sum(kYuvZero, brightness);
    // Greys can't become YUV; Build then fails before it has touched a stage.
    return sourceClass == SourceRgb;
  }
  // RGB to RGB needs stages only for controls that have a visible effect. The way through YUV and
  // back isn't exact with these rounded coefficients: red returns to itself with 1.164 x 0.257 +
  // 1.596 x 0.439, about 0.9998.
  needsConversion = procAmp.enabled && !IsNeutral(procAmp);
  matrix = Then(Then(kRgbToYuv, controls), kYuvToRgb);
  offset = Applied(kYuvToRgb, brightness);
  return TRUE;
}

BOOL CColorConvertProgram::Build() {
  if (!Compose()) return FALSE;
  if (needsConversion) BuildConversionStages();
  else Start(1, 1);
  if (destClass != TargetGreys) return TRUE;

  const uint32_t result = outputSelect >= 1 && outputSelect <= 5 ? outputSelect : 0;
  // Appended behind whatever was set up above, so stageCount must be final by now. The weights
  // turn three channels into one grey.
  CombinerStage& grey = stages[stageCount++];
  grey = {};
  grey.flags = CombinerStage::Constant0;
  grey.input = (result | 0x380000) << 5;
  grey.output = (outputSelect & 15) << 20 | 0x1000;
  grey.constants[0].SetColour(kRedWeight, kGreenWeight, kBlueWeight);
  return TRUE;
}

// One stage for each channel of the source: its column of the matrix times the channel, and what came before. Planes
// come from texels of their own.
void CColorConvertProgram::BuildConversionStages() {
  constexpr float kScale = 0.2490234375f;  // 255 / 1024; the last stage multiplies by 4
  constexpr uint32_t kAlphaOfTexel = 4;
  constexpr uint32_t kOperandB = 31u << 14, kCurrent = 4u << 14;
  // Replaces the five bits that name the register and leaves the rest of the input word alone.
  auto texel = [](uint32_t input, uint32_t reg) { return (input & ~(31u << 5)) | reg << 5; };

  Start(3, 1);
  const bool hasPlanes = sourceClass == SourcePlanes3 || sourceClass == SourcePlanes2;
  struct Operand {
    uint32_t reg, part;
  };
  // Entry k feeds column k of the matrix, so the order must be that of the matrix: red, green,
  // blue or Y, U, V.
  const Operand packed[] = {{0, 3}, {0, 2}, {0, 1}};
  const Operand planes3[] = {{0, kAlphaOfTexel}, {3, kAlphaOfTexel}, {1, kAlphaOfTexel}};  // V lies before U
  const Operand planes2[] = {{0, kAlphaOfTexel}, {2, 0}, {2, kAlphaOfTexel}};
  const Operand* operands = !hasPlanes ? packed : sourceClass == SourcePlanes3 ? planes3 : planes2;
  for (uint32_t k = 0; k < 3; ++k) {
    CombinerStage& stage = stages[k];
    stage.flags = k == 0 ? CombinerStage::Constant0 | CombinerStage::Constant1 : CombinerStage::Constant0;
    stage.input = texel(0x703C000, operands[k].reg);
    // Only the first stage adds the offset. The later ones add the running result instead,
    // otherwise the offset would count three times.
    if (k != 0) stage.input = (stage.input & ~kOperandB) | kCurrent;
    stage.output = 0x400800 | operands[k].part;
    // Column k holds what channel k gives to each of the three results. Scaling keeps large
    // coefficients small: 2.017 becomes about 0.502.
    SetColour(&stage.constants[0], matrix.at[0][k] * kScale, matrix.at[1][k] * kScale, matrix.at[2][k] * kScale);
    // Scaled down like the products, so that the final multiplication by 4 restores both. An
    // offset of -0.871 is stored as about -0.218.
    SetColour(&stage.constants[1], offset.x * 0.25f, offset.y * 0.25f, offset.z * 0.25f);
  }
  constexpr uint32_t kTimesFour = 2u << 17;
  const uint32_t target = (outputSelect & 15) << 20;
  // Only now does the sum have its true size, and only now does it go to the selected output.
  stages[2].output = (stages[2].output & ~(15u << 20 | 7u << 17)) | kTimesFour | target;
  if (destClass != TargetYuv) return;

  // The result stays within what YUV allows.
  stageCount = 5;
  const uint32_t result = outputSelect & 31;
  stages[3] = stages[4] = {};
  stages[3].flags = stages[4].flags = CombinerStage::Constant0;
  stages[3].input = (result | 0x381C00) << 5;
  stages[4].input = result << 14 | 0x70001C0;
  stages[3].output = stages[4].output = target | 0x5C00;
  // Upper limits: 235 / 256 for luma and 240 / 256 for the colour differences. The stage after
  // this one sets the lower limits.
  SetColour(&stages[3].constants[0], 0.91796875f, 0.9375f, 0.9375f);
  SetColour(&stages[4].constants[0], 0, 0.0625f, 0.0625f);
}

void COpaqueConvertProgram::BuildConversionStages() {
  CColorConvertProgram::BuildConversionStages();
  CombinerStage& last = stages[stageCount - 1];
  // The last stage depends on the target: index 2 for RGB, 4 for YUV. Its colour input doesn't use
  // the second constant, so flagging that for alpha doesn't add the offset again.
  last.flags |= CombinerStage::OwnAlpha | CombinerStage::Constant1;
  last.alphaInput = 0x1E0;
  last.alphaOutput = (outputSelect & 15) << 20 | 0x400;
  last.constants[1].SetAlpha(0x3FF);
}

namespace {

// False when the format can't be the source.
bool SourceClassOf(const CFormatDesc* format, uint32_t* result) {
  // The ids come first because they decide the class regardless of formatClass. What remains is
  // read as RGB if its formatClass allows it.
  switch (format->id) {
    case Format::YV12: *result = CColorConvertProgram::SourcePlanes3; return true;
    case Format::NV12: *result = CColorConvertProgram::SourcePlanes2; return true;
    case Format::UYVY:
    case Format::YUY2: *result = CColorConvertProgram::SourceYuv; return true;
    case Format::A2R10G10B10Second: *result = CColorConvertProgram::SourceGreys; return true;
    case Format::L8:
    case Format::A8L8: *result = CColorConvertProgram::SourceRgb; return true;
  }
  *result = CColorConvertProgram::SourceRgb;
  return format->formatClass == kFormatCompressed || format->formatClass == kFormatRgb ||
         format->formatClass == kFormatDepth;
}

// Narrower than the source side: compressed formats can be read but not drawn into.
bool DestClassOf(const CFormatDesc* format, uint32_t* result) {
  switch (format->id) {
    case Format::YUY2Pairs: *result = CColorConvertProgram::TargetYuv; return true;
    case Format::A2R10G10B10Second: *result = CColorConvertProgram::TargetGreys; return true;
    case Format::L8:
    case Format::A8L8: *result = CColorConvertProgram::TargetRgb; return true;
  }
  *result = CColorConvertProgram::TargetRgb;
  return format->formatClass == kFormatRgb || format->formatClass == kFormatDepth;
}

}  // namespace

BOOL ColorConvertSetFormats(CColorConvertProgram* program, const CSurface* source, const CSurface* destination,
                            const ProcAmp* procAmp) {
  uint32_t from, to;
  // Both formats are checked before anything is stored, so a refusal leaves the program as it was.
  if (!SourceClassOf(source->format, &from) || !DestClassOf(destination->format, &to)) return FALSE;
  // Stages depend on the classes, not on the formats. Going from YUY2 to UYVY needs no rebuild.
  if (program->sourceClass != from || program->destClass != to) program->dirty = TRUE;
  program->sourceClass = from;
  program->destClass = to;
  ColorConvertSetProcAmp(program, procAmp);
  return TRUE;
}

void ColorConvertSetProcAmp(CColorConvertProgram* program, const ProcAmp* procAmp) {
  ProcAmp& now = program->procAmp;
  const ProcAmp next = procAmp ? *procAmp : ProcAmp{};
  const bool isSame = now.enabled == next.enabled && now.brightness == next.brightness &&
                      now.contrast == next.contrast && now.saturation == next.saturation && now.hue == next.hue;
  // Values that differ while the controls are off on both sides don't reach the stages, so they
  // are stored without a rebuild. The flag is only ever set here, so an earlier request for a
  // rebuild survives.
  if (!isSame && (now.enabled || next.enabled)) program->dirty = TRUE;
  now = next;
}

// ---- Gamma ----------------------------------------------------------------------------------------------------------

BOOL ChebyshevFit(double gamma, double a, double b, uint32_t degree, double* coefficients) {
  // Approximates x to the power of gamma on a..b, which must differ, and writes degree + 1
  // coefficients, lowest power first. A degree above 4 is refused and leaves `coefficients`
  // untouched.
  constexpr uint32_t kMaxDegree = 4;
  constexpr double kPi = 3.1415927410125732;
  // T0 to T4 by their powers.
  constexpr double kSeries[kMaxDegree + 1][kMaxDegree + 1] = {
      {1}, {0, 1}, {-1, 0, 2}, {0, -3, 0, 4}, {1, 0, -8, 0, 8}};
  if (degree > kMaxDegree) return FALSE;

  const uint32_t nodes = degree + 1;
  auto cosine = [](double angle) {
    double result;
    asm("fcos" : "=t"(result) : "0"(angle));
    return result;
  };
  // Samples at the Chebyshev nodes, which lie strictly inside the interval. For degree 3 on 0..1
  // they run from about 0.962 down to 0.038, so Power isn't asked for 0 itself.
  double values[kMaxDegree + 1];
  for (uint32_t k = 0; k < nodes; ++k)
    values[k] = Power(cosine(kPi * (k + 0.5) / nodes) * (b - a) / 2 + (a + b) / 2, gamma);
  double inY[kMaxDegree + 1] = {};  // y runs from -1 to 1
  for (uint32_t j = 0; j < nodes; ++j) {
    double sum = 0;
    for (uint32_t k = 0; k < nodes; ++k) sum += values[k] * cosine(kPi * j * (k + 0.5) / nodes);
    // The constant term is a plain mean; the others count double, as the discrete cosine sum
    // requires.
    sum *= (j == 0 ? 1.0 : 2.0) / nodes;
    for (uint32_t i = 0; i <= j; ++i) inY[i] += sum * kSeries[j][i];
  }

  // y = slope x + shift, put in power by power.
  const double slope = 2 / (b - a), shift = -(a + b) / (b - a);
  for (uint32_t i = 0; i < nodes; ++i) coefficients[i] = 0;
  for (uint32_t i = nodes; i-- > 0;) {
    // Horner's scheme on whole polynomials: multiply by (slope x + shift), then add the next
    // coefficient. j runs downwards because each step still needs the old value below it.
    for (uint32_t j = degree; j > 0; --j) coefficients[j] = coefficients[j] * shift + coefficients[j - 1] * slope;
    coefficients[0] = coefficients[0] * shift + inY[i];
  }
  return TRUE;
}

BOOL GammaSet(CGammaProgram* program, double gamma, uint32_t channels) {
  // Written as a negation so that NaN is refused too.
  if (!(gamma >= 0.35)) return FALSE;
  // Below 1 the curve is very steep near black, where one cubic would fit badly, so the range is
  // split.
  const uint32_t mode = gamma == 1 ? CGammaProgram::PassThrough
                        : gamma > 1 ? CGammaProgram::OnePiece : CGammaProgram::TwoPieces;
  if (mode != program->gammaMode) program->dirty = TRUE;
  program->gammaMode = mode;
  for (uint32_t i = 0; i < 3; ++i) {
    // Bit i of `channels` selects channel i. An unchanged value causes no rebuild.
    if (!(channels >> i & 1) || program->gammas[i] == gamma) continue;
    program->gammas[i] = gamma;
    program->dirty = TRUE;
  }
  return TRUE;
}

namespace {

struct GammaStage {
  uint32_t flags, input, output;
  // Coefficients of the polynomials, 0-3 for small values and 4-8 for the others, and what they are divided by.
  uint8_t first, second;
  // A divisor must match the scale that the running sum has at that stage, so divisors and output
  // words can only be changed together. For small values the added coefficients are divided by
  // 1024, 128 and 16 in turn.
  uint16_t firstDivisor, secondDivisor;
};
// Horner's scheme again: a row with flags 6 starts a polynomial with its two highest coefficients,
// and each row with flags 4 multiplies by the colour and adds the next lower one.
constexpr GammaStage kOnePiece[] = {
    {6, 0x703C000, 0x400800, 3, 2, 2, 2},
    {4, 0x203C000, 0x400800, 3, 1, 2, 2},
    {4, 0x203C000, 0x420800, 3, 0, 2, 2},
};
constexpr GammaStage kTwoPieces[] = {
    {6, 0x703C000, 0x560800, 3, 2, 1024, 1024}, {4, 0x283C000, 0x560800, 3, 1, 1024, 128},
    {4, 0x283C000, 0x560800, 3, 0, 1024, 16},   {6, 0x703C000, 0x400800, 8, 7, 4, 4},
    {4, 0x203C000, 0x400800, 8, 6, 4, 4},       {4, 0x203C000, 0x420800, 8, 5, 4, 4},
    {4, 0x203C000, 0x420800, 8, 4, 4, 2},
};
// 1 / 256 and 19 / 256.
constexpr double kSmallest = 0.00390625, kSplit = 0.07421875;

}  // namespace

BOOL CGammaProgram::Build() {
  if (gammaMode == PassThrough) {
    Start(1, 1);
    return TRUE;
  }
  const bool isSplit = gammaMode == TwoPieces;
  double fits[3][9] = {};
  for (uint32_t i = 0; i < 3; ++i) {
    // A cubic fills entries 0 to 3. The second fit has degree 4 and fills 4 to 8, exactly the rest
    // of the row; the tables rely on this layout.
    ChebyshevFit(gammas[i], isSplit ? kSmallest : 0, isSplit ? kSplit : 1, 3, fits[i]);
    if (isSplit) ChebyshevFit(gammas[i], kSplit, 1, 4, fits[i] + 4);
  }

  const GammaStage* rows = isSplit ? kTwoPieces : kOnePiece;
  const uint32_t count = isSplit ? 7 : 3;
  // Nine is the seven rows of the table plus the two stages at the end that choose between the
  // pieces.
  Start(isSplit ? 9 : 3, 1);
  for (uint32_t k = 0; k < count; ++k) {
    const GammaStage& row = rows[k];
    CombinerStage& stage = stages[k];
    stage.flags = row.flags;
    stage.input = row.input;
    stage.output = row.output;
    auto set = [&](StageConstant* constant, uint32_t coefficient, uint32_t divisor) {
      // The three channels may have different gammas, so each constant carries the same
      // coefficient from three separate fits.
      auto value = [&](uint32_t i) { return static_cast<float>(fits[i][coefficient] / divisor); };
      SetColour(constant, value(0), value(1), value(2));
    };
    set(&stage.constants[0], row.first, row.firstDivisor);
    set(&stage.constants[1], row.second, row.secondDivisor);
  }
  if (!isSplit) return TRUE;

  // Small values take the first polynomial, and what is close to black becomes black.
  stages[7].flags = CombinerStage::Constant0;
  stages[7].input = 0x28001C0;
  stages[7].output = 0x425C00;
  SetColour(&stages[7].constants[0], kSplit, kSplit, kSplit);
  stages[8].flags = CombinerStage::Constant0 | CombinerStage::Constant1;
  stages[8].input = 0x78001C0;
  stages[8].output = 0x405C00;
  SetColour(&stages[8].constants[0], kSmallest, kSmallest, kSmallest);
  return TRUE;
}
