// What texture stages and pixel shaders make of their inputs, by the published meaning of each operation. Numbers are
// read with a little noise: where results of several runs lie far apart, nobody can say what is right.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <ostream>
#include <random>
#include <vector>

#include "driver/d3d/pixel/stage_state.h"
#include "platform/d3d.h"

namespace published {

using Colour = std::array<double, 4>;  // red, green, blue, alpha

// Stages reads textures as finished samples. Shader never touches them and works out what a
// texture shows from coordinates, isSigned and bump.
struct Inputs {
  Colour textures[4], diffuse, specular, constants[8];
  // For shaders, whose textures show the place: u in red and blue, v in green and alpha.
  Colour coordinates[4];
  bool isSigned[4];  // the textures of shaders: from -1 to 1
  StageBump bump[4];
};

// One evaluation is one run over fixed inputs: each read of an input draws its own noise from the
// shared generator, or none if that is null. The inputs are kept by reference and must outlive it.
class Evaluation {
 public:
  Evaluation(const Inputs& inputs, std::mt19937* noise) : inputs_(inputs), noise_(noise) {}

  // Runs the stages in order until the first whose colour operation is D3DTOP_DISABLE. Without any
  // active stage the diffuse colour passes through.
  Colour Stages(const D3dStateShadow& state) {
    Colour current = Noisy(inputs_.diffuse), temporary = {};
    for (const StageShadow& stage : state.stages) {
      if (stage.colour.operation == D3DTOP_DISABLE) break;
      // The place of the stage in the array also picks its texture, so the loop has to go by
      // reference; a copied stage would give a meaningless difference.
      const uint32_t k = &stage - state.stages;
      auto read = [&](uint32_t argument, uint32_t channel) {
        if (argument & D3DTA_ALPHAREPLICATE) channel = 3;
        double value = 0;
        switch (argument & D3DTA_SELECTMASK) {
          case D3DTA_DIFFUSE: value = inputs_.diffuse[channel]; break;
          case D3DTA_CURRENT: value = current[channel]; break;
          case D3DTA_TEXTURE: value = inputs_.textures[k][channel]; break;
          // Takes the factor's members as an array from x on, so they must be four adjacent floats
          // in channel order.
          case D3DTA_TFACTOR: value = (&stage.factor.x)[channel]; break;
          case D3DTA_SPECULAR: value = inputs_.specular[channel]; break;
          case D3DTA_TEMP: value = temporary[channel]; break;
        }
        // Noise comes before the complement, and anew for each read: an argument used twice has
        // two slightly different values.
        value = Noisy(value);
        return argument & D3DTA_COMPLEMENT ? 1 - value : value;
      };
      // Collected apart from current, since later channels still read the old one: alpha
      // replication in red must not meet an alpha this stage has already written.
      Colour result;
      for (uint32_t i = 0; i < 4; ++i) {
        // A dot product fills all four channels, so alpha follows the colour operation here and
        // the stage's own alpha operation is ignored.
        const bool isDot = stage.colour.operation == D3DTOP_DOTPRODUCT3;
        const StageOperation& operation = i < 3 || isDot ? stage.colour : stage.alpha;
        auto argument = [&](uint32_t n, uint32_t channel) { return read(operation.arguments[n], channel); };
        // The third argument of the three-argument operations is stored first, at index 0.
        const double a = argument(1, i), b = argument(2, i), c = argument(0, i);
        const double alphaOf1 = argument(1, 3);
        double value = current[i];
        auto mix = [&](double share) { return a * share + b * (1 - share); };
        switch (operation.operation) {
          case D3DTOP_SELECTARG1: value = a; break;
          case D3DTOP_SELECTARG2: value = b; break;
          case D3DTOP_MODULATE: value = a * b; break;
          case D3DTOP_MODULATE2X: value = 2 * a * b; break;
          case D3DTOP_MODULATE4X: value = 4 * a * b; break;
          case D3DTOP_ADD: value = a + b; break;
          case D3DTOP_ADDSIGNED: value = a + b - 0.5; break;
          case D3DTOP_ADDSIGNED2X: value = 2 * (a + b - 0.5); break;
          case D3DTOP_SUBTRACT: value = a - b; break;
          case D3DTOP_ADDSMOOTH: value = a + b - a * b; break;
          case D3DTOP_BLENDDIFFUSEALPHA: value = mix(read(D3DTA_DIFFUSE, 3)); break;
          case D3DTOP_BLENDTEXTUREALPHA: value = mix(read(D3DTA_TEXTURE, 3)); break;
          case D3DTOP_BLENDFACTORALPHA: value = mix(read(D3DTA_TFACTOR, 3)); break;
          case D3DTOP_BLENDTEXTUREALPHAPM: value = a + b * (1 - read(D3DTA_TEXTURE, 3)); break;
          case D3DTOP_BLENDCURRENTALPHA: value = mix(read(D3DTA_CURRENT, 3)); break;
          case D3DTOP_MODULATEALPHA_ADDCOLOR: value = a + alphaOf1 * b; break;
          case D3DTOP_MODULATECOLOR_ADDALPHA: value = a * b + alphaOf1; break;
          case D3DTOP_MODULATEINVALPHA_ADDCOLOR: value = (1 - alphaOf1) * b + a; break;
          case D3DTOP_MODULATEINVCOLOR_ADDALPHA: value = (1 - a) * b + alphaOf1; break;
          // Arguments are stretched from 0..1 to -1..1 first: (1, 0.5, 0.5) with itself gives 1 *
          // 1 + 0 + 0 = 1. The inner k hides the stage number only here; read still uses the
          // stage's.
          case D3DTOP_DOTPRODUCT3:
            value = 0;
            for (uint32_t k : {0, 1, 2}) value += (2 * argument(1, k) - 1) * (2 * argument(2, k) - 1);
            break;
          case D3DTOP_MULTIPLYADD: value = c + a * b; break;
          case D3DTOP_LERP: value = c * a + (1 - c) * b; break;
          // An operation not listed, such as a disabled alpha, keeps what its destination held:
          // current by the initial value, or temporary here.
          default:
            if (stage.result == D3DTA_TEMP) value = temporary[i];
            break;
        }
        // Each stage saturates before the next reads it: 0.8 + 0.7 becomes 1, and subtracting 0.5
        // afterwards leaves 0.5, not 1.
        result[i] = std::clamp(value, 0.0, 1.0);
      }
      (stage.result == D3DTA_TEMP ? temporary : current) = result;
    }
    if (state.flags.specular)
      for (uint32_t i : {0, 1, 2}) current[i] = std::min(current[i] + inputs_.specular[i], 1.0);
    return current;
  }

  // Interprets a token stream that must close with D3DSIO_END. Arithmetic results wait in writes
  // until the next instruction that isn't co-issued; the final colour is register 0 of file 0.
  Colour Shader(const std::vector<uint32_t>& tokens) {
    Colour files[4][8] = {};
    files[1][0] = inputs_.diffuse;
    files[1][1] = inputs_.specular;
    std::copy_n(inputs_.constants, 8, files[2]);
    // Bits 28 to 30 name the file and the low three the register: 0x90000001 is files[1][1], the
    // specular colour.
    auto target = [&](uint32_t token) -> Colour& { return files[token >> 28 & 7][token & 7]; };
    std::vector<std::pair<uint32_t, Colour>> writes;
    // Applies the waiting results by their write masks, red at bit 16 to alpha at bit 19; channels
    // outside the mask keep their old values.
    auto commit = [&] {
      for (const auto& [token, value] : writes)
        for (uint32_t i = 0; i < 4; ++i)
          if (token >> (16 + i) & 1) target(token)[i] = value[i];
      writes.clear();
    };
    // Token 0 is the version, so instructions start at 1.
    for (size_t at = 1; (tokens[at] & 0xFFFF) != D3DSIO_END;) {
      const uint32_t opcode = tokens[at] & 0xFFFF, to = tokens[at + 1];
      // A co-issued instruction leaves its partner's result waiting, so both halves of a pair read
      // the registers as they were before it.
      if (!(tokens[at] & D3DSI_COISSUE)) commit();
      size_t next = at + 1;
      // Skips its six tokens by count, because raw floats would mislead the scan below: -1.0f has
      // the top bit set like a parameter, 0.5f hasn't.
      if (opcode == D3DSIO_DEF) {
        for (uint32_t i = 0; i < 4; ++i) target(to)[i] = std::bit_cast<float>(tokens[at + 2 + i]);
        at += 6;
        continue;
      }
      while (tokens[next] >> 31) ++next;
      // D3DSIO_CND and D3DSIO_CMP are arithmetic though their numbers lie among the texture
      // instructions. Texture results are written at once and whole, without a mask.
      if (opcode >= D3DSIO_TEXCOORD && opcode != D3DSIO_CND && opcode != D3DSIO_CMP) {
        target(to) = Texture(opcode, to & 3, next - at > 2 ? tokens[at + 2] : 0, files[3]);
        at = next;
        continue;
      }
      auto read = [&](uint32_t n, uint32_t channel) {
        const uint32_t token = tokens[at + 2 + n];
        // Two bits for each channel, from bit 16 on, choose the source channel. Noise comes before
        // the modifier, so modifiers 4 and 5 double it.
        double x = Noisy(target(token)[token >> (16 + 2 * channel) & 3]);
        switch (token >> 24 & 15) {
          case 1: return -x;
          case 2: return x - 0.5;
          case 3: return 0.5 - x;
          case 4: return 2 * x - 1;
          case 5: return 1 - 2 * x;
          case 6: return 1 - x;
          default: return x;
        }
      };
      Colour result;
      for (uint32_t i = 0; i < 4; ++i) {
        auto value = [&](uint32_t n) { return read(n, i); };
        // D3DSIO_MOV has no case below: its first source is already the result.
        double x = value(0);
        switch (opcode) {
          case D3DSIO_ADD: x += value(1); break;
          case D3DSIO_SUB: x -= value(1); break;
          case D3DSIO_MUL: x *= value(1); break;
          case D3DSIO_MAD: x = x * value(1) + value(2); break;
          case D3DSIO_LRP: x = x * value(1) + (1 - x) * value(2); break;
          // Exactly 0.5 takes the last source, while D3DSIO_CMP takes the middle one at exactly 0.
          // Near these limits noise flips the choice between runs, which is how Expected comes to
          // span a wide range.
          case D3DSIO_CND: x = x > 0.5 ? value(1) : value(2); break;
          case D3DSIO_CMP: x = x >= 0 ? value(1) : value(2); break;
          case D3DSIO_DP3:
          case D3DSIO_DP4:
            x = 0;
            for (uint32_t k = 0; k < (opcode == D3DSIO_DP4 ? 4 : 3); ++k) x += read(0, k) * read(1, k);
            break;
        }
        // Reads bits 24 to 27 as a signed number: moving them to the top and back extends the
        // sign. 1 doubles the result, 15 becomes -1 and halves it.
        const int32_t shift = static_cast<int32_t>(to << 4) >> 28;
        x = std::ldexp(x, shift);
        // Saturation follows the scale: 0.75 doubled is 1.5 and becomes 1. Without the bit, values
        // outside 0..1 live on in the register.
        result[i] = to >> 20 & 1 ? std::clamp(x, 0.0, 1.0) : x;
      }
      writes.push_back({to, result});
      at = next;
    }
    // The last instruction, or pair, is still waiting when the loop ends.
    commit();
    return files[0][0];
  }

 private:
  Colour Texture(uint32_t opcode, uint32_t k, uint32_t from, const Colour* texels) {
    const Colour at = Noisy(inputs_.coordinates[k]);
    Colour source = Noisy(Noisy(texels[from & 3]));  // units take eight bits of each other's texels
    if ((from >> 24 & 15) == 4)
      for (double& value : source) value = 2 * value - 1;
    // Gives the colour a texture shows at a place. Coordinates stop at its edges, and signed
    // textures stretch the result: u = 0.75 reads as 0.5.
    auto place = [&](double u, double v) {
      u = std::clamp(u, 0.0, 1.0), v = std::clamp(v, 0.0, 1.0);
      if (inputs_.isSigned[k]) u = 2 * u - 1, v = 2 * v - 1;
      return Colour{u, v, u, v};
    };
    const double product = at[0] * source[0] + at[1] * source[1] + at[2] * source[2];
    const StageBump& bump = inputs_.bump[k];
    switch (opcode) {
      case D3DSIO_TEX: return place(at[0], at[1]);
      case D3DSIO_TEXCOORD: return {at[0], at[1], at[2], 1};
      case D3DSIO_TEXBEM:
      case D3DSIO_TEXBEML: {
        // The matrix lies column by column: u moves by matrix[0] * red + matrix[2] * green.
        // Luminance below takes the texel's blue as it was before any stretching, and leaves alpha
        // alone.
        Colour colour = place(at[0] + bump.matrix[0] * source[0] + bump.matrix[2] * source[1],
                              at[1] + bump.matrix[1] * source[0] + bump.matrix[3] * source[1]);
        if (opcode == D3DSIO_TEXBEML)
          for (uint32_t i : {0, 1, 2}) colour[i] *= texels[from & 3][2] * bump.luminanceScale + bump.luminanceOffset;
        return colour;
      }
      case D3DSIO_TEXREG2AR: return place(source[3], source[0]);
      case D3DSIO_TEXREG2GB: return place(source[1], source[2]);
      case D3DSIO_TEXREG2RGB: return place(source[0], source[1]);
      case D3DSIO_TEXDP3TEX: return place(product, 0);
      case D3DSIO_TEXDP3: return {product, product, product, product};
      case D3DSIO_TEXM3x2PAD:
      // Keeps a matrix row for the instruction that closes the matrix; that one adds the last row
      // as its own product.
      case D3DSIO_TEXM3x3PAD: rows_.push_back(product); return {};
      default: break;
    }
    // Takes the rows away so that the next matrix starts empty. Whatever gets here needs its pads
    // first: one before D3DSIO_TEXM3x2TEX, two before the others.
    const std::vector<double> rows = std::move(rows_);
    rows_.clear();
    return opcode == D3DSIO_TEXM3x2TEX ? place(rows[0], product) : Colour{rows[0], rows[1], product, 1};
  }

  // At most 0.0025 either way, about 0.64 of a step of 255.
  double Noisy(double value) {
    return noise_ ? value + std::uniform_real_distribution<>(-0.0025, 0.0025)(*noise_) : value;
  }
  Colour Noisy(const Colour& colour) {
    return {Noisy(colour[0]), Noisy(colour[1]), Noisy(colour[2]), Noisy(colour[3])};
  }

  const Inputs& inputs_;
  std::mt19937* noise_;
  std::vector<double> rows_;
};

// What each channel may be, in steps of 255.
struct Expected {
  double least[4], most[4];

  // A channel whose runs lie more than 12 steps apart, as when a comparison flips, makes the whole
  // colour unknown.
  bool IsKnown() const {
    for (uint32_t i = 0; i < 4; ++i)
      if (most[i] - least[i] > 12) return false;
    return true;
  }
  // Takes a pixel with alpha in the top byte, then red, green and blue. With runs from 100 to 104
  // the allowance is 3 + 2 = 5, so 95 to 109 holds.
  bool Holds(uint32_t pixel) const {
    constexpr uint32_t kShifts[] = {16, 8, 0, 24};
    for (uint32_t i = 0; i < 4; ++i) {
      // Where noise shows, rounding does.
      const double value = pixel >> kShifts[i] & 0xFF, allowed = 3 + (most[i] - least[i]) / 2;
      if (value < least[i] - allowed || value > most[i] + allowed) return false;
    }
    return true;
  }
};

inline std::ostream& operator<<(std::ostream& out, const Expected& expected) {
  for (uint32_t i = 0; i < 4; ++i) out << (i ? ", " : "(") << expected.least[i] << " to " << expected.most[i];
  return out << ")";
}

// Calls evaluate on 17 fresh evaluations and gathers the range of each channel. The first run is
// exact; the others share one generator with a fixed seed, so they differ from each other but
// repeat from test to test.
template <class Evaluate>
Expected Expect(const Inputs& inputs, Evaluate evaluate) {
  std::mt19937 noise(1);
  Expected expected;
  // Start beyond 0..255 on the wrong sides, so that the first run replaces both.
  std::fill_n(expected.least, 4, 1000);
  std::fill_n(expected.most, 4, -1000);
  for (int run = 0; run < 17; ++run) {
    Evaluation evaluation(inputs, run ? &noise : nullptr);
    const Colour colour = evaluate(evaluation);
    for (uint32_t i = 0; i < 4; ++i) {
      const double value = std::clamp(colour[i], 0.0, 1.0) * 255;
      expected.least[i] = std::min(expected.least[i], value);
      expected.most[i] = std::max(expected.most[i], value);
    }
  }
  return expected;
}

}  // namespace published
