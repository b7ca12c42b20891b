// Pixel shaders 1.1 to 1.4, instruction by instruction.
#include <algorithm>
#include <cmath>

#include "tests/d3d/plain_inside.h"

namespace plain {
namespace {

Wide Widen(const Colour& colour) { return {colour[0], colour[1], colour[2], colour[3]}; }
// Leaves out the fourth part; DP4 adds it by itself.
double Dot(const Wide& a, const Wide& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
Wide All(double value) { return {value, value, value, value}; }

// Runs a shader for one fragment. Run walks through the tokens and hands texture instructions to
// Texture and the others to Calculate; both get their operands from Read. Registers start at 0 and
// isUnsure is never taken back, so each fragment needs a new Machine.
class Machine {
 public:
  Machine(const DrawState& state, const Fragment& fragment) : state_(state), fragment_(fragment) {
    // The fragment's noise is added to constants from the device. Those that the shader defines
    // replace them in Run and have none.
    for (uint32_t i = 0; i < 8; ++i) constants_[i] = Widen(state.pixelConstants[i]) + Noise();
    inputs_ = {fragment.diffuse, fragment.specular};
  }
  bool Run(const std::vector<DWORD>& tokens);
  Wide colour = {};
  // Negative means none, and RunPixelShader then keeps the fragment's own depth.
  double depth = -1;  // when the shader gives one
  bool isUnsure = false;

 private:
  Wide Read(DWORD token) const;
  void Write(DWORD token, const Wide& value);
  Wide& Register(DWORD token);
  // Numbers beyond the last set give zeros, where the array would have no entry.
  Wide Coordinates(uint32_t number) const { return number < kTextures ? fragment_.coordinates[number] : Wide{}; }
  // With the steps of the fragment's own coordinates: dependent reads have none that are published.
  Wide Look(uint32_t unit, const Wide& at, uint32_t set) const {
    // The neighbours keep their distance from the own coordinates: with own 0.5, right 0.6 and a
    // read at 0.2, the next pixel reads at 0.3. A place other than the own one has 16 times the
    // noise in choosing a level. `set` must be below kTextures.
    const Wide own = Coordinates(set);
    return Sample(state_, unit, at, at + fragment_.right[set] + own * -1, at + fragment_.below[set] + own * -1,
                  fragment_.levelNoise * (at == own ? 1 : 16)) +
           Noise();
  }
  // Moves the first two coordinates by `by` times the stage's 2 x 2 matrix, whose entries are
  // floats kept in DWORDs. With 0.5 in MAT00 and 0 elsewhere, a `by` of 0.2 in the first place
  // adds 0.1 to the first coordinate.
  Wide Shifted(uint32_t stage, const Wide& at, const Wide& by) const {
    const auto entry = [&](DWORD which) { return AsFloat(state_.stages[stage][which]); };
    return {at[0] + by[0] * entry(D3DTSS_BUMPENVMAT00) + by[1] * entry(D3DTSS_BUMPENVMAT10),
            at[1] + by[0] * entry(D3DTSS_BUMPENVMAT01) + by[1] * entry(D3DTSS_BUMPENVMAT11), at[2], at[3]};
  }
  Wide Noise() const { return All(fragment_.noise); }
  bool Texture(DWORD opcode, const DWORD* parameters);
  void Calculate(DWORD opcode, const DWORD* parameters, uint32_t count);

  const DrawState& state_;
  const Fragment& fragment_;
  // Minor version of the shader. 4 changes what texture registers mean, and how TEX and TEXCOORD
  // work.
  uint32_t minor_ = 0;
  std::array<Wide, 8> constants_;
  std::array<Wide, 2> inputs_;
  std::array<Wide, 6> temporaries_ = {}, textures_ = {};
  std::array<double, 3> rows_ = {};  // of a matrix that several instructions multiply with
  // The fourth coordinate of each row, which together make the eye vector for TEXM3x3VSPEC.
  std::array<double, 3> eye_ = {};
  uint32_t rowCount_ = 0;
};

// Whatever isn't a texture register is taken for a temporary. The caller writes through the
// reference.
Wide& Machine::Register(DWORD token) {
  const uint32_t number = token & 0x7FF;
  return (token >> D3DSP_REGTYPE_SHIFT & 7) == D3DSPR_TEXTURE ? textures_[number] : temporaries_[number];
}

Wide Machine::Read(DWORD token) const {
  const uint32_t number = token & 0x7FF;
  Wide from;
  switch (token >> D3DSP_REGTYPE_SHIFT & 7) {
    case D3DSPR_INPUT: from = inputs_[number]; break;
    case D3DSPR_CONST: from = constants_[number]; break;
    // In 1.4 these registers are the coordinates themselves; before, they hold what a texture
    // instruction left in them.
    case D3DSPR_TEXTURE: from = minor_ == 4 ? Coordinates(number) : textures_[number]; break;
    default: from = temporaries_[number];
  }
  Wide value;
  // Two bits choose the source of each part. The modifier works on the parts after this choice.
  for (int i = 0; i < 4; ++i) value[i] = from[token >> (D3DSP_SWIZZLE_SHIFT + 2 * i) & 3];
  for (double& part : value) switch (token >> D3DSP_SRCMOD_SHIFT & 15) {
      case D3DSPSM_NEG: part = -part; break;
      case D3DSPSM_BIAS: part -= 0.5; break;
      case D3DSPSM_BIASNEG: part = 0.5 - part; break;
      case D3DSPSM_SIGN: part = 2 * part - 1; break;
      case D3DSPSM_SIGNNEG: part = 1 - 2 * part; break;
      case D3DSPSM_COMP: part = 1 - part; break;
      case D3DSPSM_X2: part *= 2; break;
      case D3DSPSM_X2NEG: part *= -2; break;
    }
  const DWORD modifier = token >> D3DSP_SRCMOD_SHIFT & 15;
  if (modifier == D3DSPSM_DZ || modifier == D3DSPSM_DW) {
    // The divisor, too, is taken after the swizzle.
    const double divisor = value[modifier == D3DSPSM_DZ ? 2 : 3];
    value[0] /= divisor;
    value[1] /= divisor;
  }
  return value;
}

void Machine::Write(DWORD token, const Wide& value) {
  // Moves the 4-bit shift to the top and back to extend its sign: 1 doubles, 15 is -1 and halves.
  const int shift = static_cast<int>(token << 4) >> 28;  // signed
  Wide& to = Register(token);
  for (int i = 0; i < 4; ++i) {
    if (!(token >> (D3DSP_WRITEMASK_SHIFT + i) & 1)) continue;
    // Scaling comes before saturation, and the limit is tested last, so a saturated result never
    // makes the pixel unsure. Parts that the mask leaves out keep their old value.
    to[i] = std::ldexp(value[i], shift);
    if (token >> D3DSP_DSTMOD_SHIFT & D3DSPDM_SATURATE) to[i] = std::clamp(to[i], 0.0, 1.0);
    // The announced limit.
    isUnsure |= std::fabs(to[i]) > 1.001;
  }
}

// FALSE when the pixel is killed.
bool Machine::Texture(DWORD opcode, const DWORD* parameters) {
  // The number of the destination also chooses the coordinates, and for most reads the stage.
  const uint32_t number = parameters[0] & 0x7FF;
  const Wide own = Coordinates(number);
  const auto rows = [&](bool isLast) {
    // The first row of a matrix starts afresh. Each PAD adds one, and the instruction that ends
    // the matrix sets the count back for the next.
    if (rowCount_ == 0) rows_ = eye_ = {};
    const Wide from = Read(parameters[1]);
    // Texels err each for itself, and the more the longer what they are multiplied with is.
    const double error = 2 * fragment_.sideNoise * std::sqrt(Dot(own, own));
    // The error changes its sign from row to row, so that neighbouring rows move apart and not
    // together.
    rows_[rowCount_] = Dot(own, from) + (rowCount_ % 2 ? error : -error);
    eye_[rowCount_] = own[3];
    // A short one says little of where it points.
    isUnsure |= rowCount_ == 2 && std::hypot(rows_[0], rows_[1], rows_[2]) < 0.3;
    if (isLast) rowCount_ = 0;
    else ++rowCount_;
  };
  Wide& to = textures_[number];
  switch (opcode) {
    case D3DSIO_TEX:
      // The place may come from any register, but the steps to the next pixels need a set of
      // coordinates: register 5 uses set 5 % 4 = 1.
      if (minor_ == 4) Write(parameters[0], Look(number, Read(parameters[1]), (parameters[1] & 0x7FF) % kTextures));
      else to = Look(number, own, number);
      return true;
    case D3DSIO_TEXCOORD:
      if (minor_ == 4) {
        Write(parameters[0], Read(parameters[1]));
      } else {
        // Before 1.4, coordinates taken as a colour are cut to 0 to 1, with alpha 1.
        for (int i = 0; i < 3; ++i) to[i] = std::clamp(own[i], 0.0, 1.0);
        to[3] = 1;
      }
      return true;
    case D3DSIO_TEXKILL: {
      // A temporary is tested by its contents, a texture register by its coordinates. One negative
      // part among the first three kills; 0 doesn't, and the fourth isn't looked at.
      const bool isOfTemporary = (parameters[0] >> D3DSP_REGTYPE_SHIFT & 7) == D3DSPR_TEMP;
      const Wide& tested = isOfTemporary ? temporaries_[number] : own;
      return tested[0] >= 0 && tested[1] >= 0 && tested[2] >= 0;
    }
    case D3DSIO_TEXBEM:
    case D3DSIO_TEXBEML: {
      const Wide by = Read(parameters[1]);
      to = Look(number, Shifted(number, own, by), number);
      if (opcode == D3DSIO_TEXBEML) {
        const auto& stage = state_.stages[number];
        // With 0.5 in the fourth part, a scale of 1 and an offset of 0.25, the colour is
        // multiplied by 0.75. Alpha stays. As this doesn't go through Write, the limit is tested
        // here.
        const double light = by[3] * AsFloat(stage[D3DTSS_BUMPENVLSCALE]) + AsFloat(stage[D3DTSS_BUMPENVLOFFSET]);
        for (int i = 0; i < 3; ++i) to[i] *= light;
        isUnsure |= std::fabs(light) > 1.001 || *std::max_element(to.begin(), to.begin() + 3) > 1.001;
      }
      return true;
    }
    case D3DSIO_TEXREG2AR:
    case D3DSIO_TEXREG2GB:
    case D3DSIO_TEXREG2RGB: {
      const Wide from = Read(parameters[1]);
      // AR takes alpha and red as the two coordinates, GB green and blue.
      const Wide at = opcode == D3DSIO_TEXREG2AR ? Wide{from[3], from[0], 0, 1}
                      : opcode == D3DSIO_TEXREG2GB ? Wide{from[1], from[2], 0, 1} : Wide{from[0], from[1], from[2], 1};
      to = Look(number, at, number);
      return true;
    }
    case D3DSIO_TEXM3x2PAD:
    case D3DSIO_TEXM3x3PAD: rows(false); return true;
    case D3DSIO_TEXM3x2TEX:
      // Needs the PAD before it, which has left the first row in rows_[0].
      rows(true);
      to = Look(number, {rows_[0], rows_[1], 0, 1}, number);
      return true;
    case D3DSIO_TEXM3x2DEPTH:
      rows(true);
      // Quotient of the two rows; a divisor of 0 gives the farthest depth, 1.
      depth = rows_[1] == 0 ? 1 : rows_[0] / rows_[1];
      return true;
    case D3DSIO_TEXM3x3:
      rows(true);
      to = {rows_[0], rows_[1], rows_[2], 1};
      return true;
    case D3DSIO_TEXM3x3TEX:
      rows(true);
      to = Look(number, {rows_[0], rows_[1], rows_[2], 1}, number);
      return true;
    case D3DSIO_TEXM3x3SPEC:
    case D3DSIO_TEXM3x3VSPEC: {
      rows(true);
      const Wide normal = {rows_[0], rows_[1], rows_[2], 0};
      const Wide eye = opcode == D3DSIO_TEXM3x3SPEC ? Read(parameters[2]) : Wide{eye_[0], eye_[1], eye_[2], 0};
      // Reflects the eye vector at the normal. Dividing by the normal's square makes its length
      // irrelevant: normal (0, 0, 2) and eye (1, 0, 1) give (0, 0, 2) - (1, 0, 1) = (-1, 0, 1).
      to = Look(number, normal * (2 * Dot(normal, eye) / Dot(normal, normal)) + eye * -1, number);
      return true;
    }
    case D3DSIO_TEXDP3: to = All(Dot(own, Read(parameters[1]))); return true;
    case D3DSIO_TEXDP3TEX: to = Look(number, {Dot(own, Read(parameters[1])), 0, 0, 1}, number); return true;
    case D3DSIO_TEXDEPTH:
      // Reads temporary 5, whatever the parameter says, so the shader must have filled it before:
      // 0.25 and 0.5 give 0.5.
      depth = temporaries_[5][1] == 0 ? 1 : std::clamp(temporaries_[5][0] / temporaries_[5][1], 0.0, 1.0);
      return true;
  }
  return true;
}

void Machine::Calculate(DWORD opcode, const DWORD* parameters, uint32_t count) {
  // Sources that an instruction doesn't have stay 0, so the loop below can read three each time.
  // All are read before Write, so the destination may be a source as well.
  std::array<Wide, 3> s = {};
  for (uint32_t i = 1; i < count; ++i) s[i - 1] = Read(parameters[i]);
  Wide result;
  if (opcode == D3DSIO_DP3) result = All(Dot(s[0], s[1]));
  else if (opcode == D3DSIO_DP4) result = All(Dot(s[0], s[1]) + s[0][3] * s[1][3]);
  else if (opcode == D3DSIO_BEM) result = Shifted(parameters[0] & 0x7FF, s[0], s[1]);
  else
    for (int i = 0; i < 4; ++i) {
      const double a = s[0][i], b = s[1][i], c = s[2][i];
      switch (opcode) {
        case D3DSIO_ADD: result[i] = a + b; break;
        case D3DSIO_SUB: result[i] = a - b; break;
        case D3DSIO_MUL: result[i] = a * b; break;
        case D3DSIO_MAD: result[i] = a * b + c; break;
        case D3DSIO_LRP: result[i] = a * b + (1 - a) * c; break;
        // Exactly 0.5 takes the second choice here, while 0 in CMP takes the first.
        case D3DSIO_CND: result[i] = a > 0.5 ? b : c; break;
        case D3DSIO_CMP: result[i] = a >= 0 ? b : c; break;
        // MOV comes here, as does any opcode without a case.
        default: result[i] = a;
      }
    }
  Write(parameters[0], result);
}

bool Machine::Run(const std::vector<DWORD>& tokens) {
  // The first token is the version and must be there; instructions begin at the second.
  minor_ = tokens[0] & 0xFF;
  for (size_t i = 1; i < tokens.size() && tokens[i] != D3DSIO_END;) {
    const DWORD opcode = tokens[i] & 0xFFFF;
    if (opcode == D3DSIO_COMMENT) {
      // The length doesn't include the comment's own token: a length of 5 moves on by 6.
      i += 1 + (tokens[i] >> 16 & 0x7FFF);
      continue;
    }
    if (opcode == D3DSIO_DEF) {
      std::array<float, 4> value;
      std::memcpy(&value, &tokens[i + 2], sizeof(value));
      // The & 7 keeps the number within the eight constants. Instruction, register and four floats
      // make the 6 tokens skipped.
      constants_[tokens[i + 1] & 7] = Widen(value);
      i += 6;
      continue;
    }
    const DWORD* parameters = &tokens[i + 1];
    // Parameters have the top bit set and instructions don't, so counting ends at the next
    // instruction.
    uint32_t count = 0;
    while (i + 1 + count < tokens.size() && parameters[count] >> 31) ++count;
    // Moves on before anything runs, because the test for a pair looks at the token that follows.
    i += 1 + count;
    if (opcode == D3DSIO_NOP || opcode == D3DSIO_PHASE) continue;
    // Texture opcodes lie in two ranges, with CND and DEF between them.
    const bool isTexture = (opcode >= D3DSIO_TEXCOORD && opcode <= D3DSIO_TEXM3x3VSPEC) ||
                           (opcode >= D3DSIO_TEXREG2RGB && opcode <= D3DSIO_TEXDEPTH);
    if (!isTexture) {
      // The next one, if it runs at the same time, reads what was there before.
      const bool isPair = i < tokens.size() && tokens[i] & D3DSI_COISSUE && !(tokens[i] >> 31);
      const auto before = temporaries_, texturesBefore = textures_;
      Calculate(opcode, parameters, count);
      if (!isPair) continue;
      const auto after = temporaries_, texturesAfter = textures_;
      // Puts the old registers back, so that the second instruction doesn't see what the first
      // wrote. merge then adds the first one's results.
      temporaries_ = before;
      textures_ = texturesBefore;
      const DWORD second = tokens[i] & 0xFFFF, *others = &tokens[i + 1];
      uint32_t more = 0;
      while (others[more] >> 31) ++more;
      i += 1 + more;
      Calculate(second, others, more);
      const auto merge = [&](auto& now, const auto& first) {
        Wide& to = now[parameters[0] & 0x7FF];
        // Copies only the parts that the first instruction wrote. If it wrote red, green and blue
        // and the second alpha of the same register, both remain.
        for (int k = 0; k < 4; ++k)
          if (parameters[0] >> (D3DSP_WRITEMASK_SHIFT + k) & 1) to[k] = first[parameters[0] & 0x7FF][k];
      };
      if ((parameters[0] >> D3DSP_REGTYPE_SHIFT & 7) == D3DSPR_TEXTURE) merge(textures_, texturesAfter);
      else merge(temporaries_, after);
    } else if (!Texture(opcode, parameters)) {
      // Stops at once, and the colour stays 0.
      return false;
    }
  }
  // The result is always temporary 0, cut to 0 to 1.
  colour = temporaries_[0];
  for (double& part : colour) part = std::clamp(part, 0.0, 1.0);
  return true;
}

}  // namespace

Shaded RunPixelShader(const DrawState& state, const Fragment& fragment) {
  Machine machine(state, fragment);
  Shaded shaded;
  // Must come first, as colour, depth and isUnsure are only known once the shader has run. The
  // state must have a pixel shader.
  shaded.isKilled = !machine.Run(*state.pixelShader);
  shaded.colour = machine.colour;
  shaded.depth = machine.depth >= 0 ? machine.depth : fragment.depth;
  shaded.isUnsure = machine.isUnsure;
  return shaded;
}

}  // namespace plain
