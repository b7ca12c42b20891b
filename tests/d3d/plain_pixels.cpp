// Textures and their stages.
#include <algorithm>
#include <cmath>

#include "tests/d3d/plain_inside.h"

namespace plain {
namespace {

// The filters and stages below reckon in doubles, so a colour's four channels are carried over
// unchanged.
Wide Widen(const Colour& colour) { return {colour[0], colour[1], colour[2], colour[3]}; }
double Fraction(double value) { return std::clamp(value, 0.0, 1.0); }

// ---- Textures -------------------------------------------------------------------------------------------------------

// The texel that a number stands for; -1 for the border.
int64_t Address(int64_t at, int64_t size, DWORD mode) {
  // The remainder takes the sign of the value in C++, so one period is added before the second
  // division. With period 4, -1 gives -1, then 3.
  const auto turn = [](int64_t value, int64_t period) { return ((value % period) + period) % period; };
  switch (mode) {
    case D3DTADDRESS_MIRROR: {
      // The second half of a double period runs backwards, and the edge texel comes twice: with
      // size 4, places 4 and 5 give 3 and 2, and -1 turns to 7 and gives 0.
      const int64_t place = turn(at, 2 * size);
      return place < size ? place : 2 * size - 1 - place;
    }
    // Mirrored about 0 only: -1 gives 0 and -2 gives 1. Farther out, the last texel stays.
    case D3DTADDRESS_MIRRORONCE: return std::min(at < 0 ? -1 - at : at, size - 1);
    case D3DTADDRESS_CLAMP: return std::clamp<int64_t>(at, 0, size - 1);
    case D3DTADDRESS_BORDER: return at < 0 || at >= size ? -1 : at;
    default: return turn(at, size);
  }
}

// Blends the texels around a place whose coordinates run from 0 to 1 over the image. Linear
// filtering weighs 4 of them, or 8 in a volume; otherwise one has the full weight.
Wide Look(const Image& image, const std::array<DWORD, 33>& stage, const Wide& at, bool isLinear, bool isCube) {
  const DWORD modes[] = {stage[D3DTSS_ADDRESSU], stage[D3DTSS_ADDRESSV], stage[D3DTSS_ADDRESSW]};
  const int64_t sizes[] = {image.width, image.height, image.depth};
  int64_t first[3] = {};
  double part[3] = {};
  const int axes = image.depth > 1 ? 3 : 2;
  for (int i = 0; i < axes; ++i) {
    // Texel centres lie at halves. With 4 texels, 0.5 gives 2 - 0.5 = 1.5 when linear, so texels 1
    // and 2 count half each; without filtering it gives texel 2.
    const double place = at[i] * sizes[i] - (isLinear ? 0.5 : 0);
    // Converting a double that doesn't fit into int64_t is undefined, so the place is limited
    // first.
    first[i] = static_cast<int64_t>(std::floor(std::clamp(place, -1e9, 1e9)));
    part[i] = isLinear ? place - first[i] : 0;
  }
  Wide sum = {};
  // Bit i of the corner picks the lower or the upper neighbour on axis i. With parts 0.25 and 0.5,
  // corner 1 weighs 0.25 * 0.5 = 0.125.
  for (int corner = 0; corner < 1 << axes; ++corner) {
    double weight = 1;
    int64_t texel[3] = {};
    bool isBorder = false;
    for (int i = 0; i < axes; ++i) {
      const int step = corner >> i & 1;
      weight *= step ? part[i] : 1 - part[i];
      // A cube's faces are clamped whatever the stage says, so a filter at the rim repeats the
      // face's own last texel and doesn't reach the next face.
      texel[i] = Address(first[i] + step, sizes[i], isCube ? DWORD{D3DTADDRESS_CLAMP} : modes[i]);
      isBorder |= texel[i] < 0;
    }
    // Without linear filtering the parts are 0, which leaves only corner 0.
    if (weight == 0) continue;
    sum = sum +
          Widen(isBorder ? FromArgb(stage[D3DTSS_BORDERCOLOR]) : image.Texel(texel[0], texel[1], texel[2])) * weight;
  }
  return sum;
}

struct Direction { uint32_t axis; bool isNegative; };

// A place on a face from 0 to 1.
Wide OnFace(const Wide& v, const Direction& side) {
  // Dividing by the largest component gives -1 to 1, which is then moved to 0 to 1. For (2, 1, -1)
  // on the positive x side, s is 1 and t is -1, which gives 0.75 and 0.25.
  const double x = v[0], y = v[1], z = v[2], major = std::fabs(v[side.axis]);
  double s = x, t = -y;
  if (side.axis == 0) s = side.isNegative ? z : -z;
  else if (side.axis == 1) t = side.isNegative ? -z : z;
  else if (side.isNegative) s = -x;
  return {(s / major + 1) / 2, (t / major + 1) / 2, 0, 0};
}

}  // namespace

// `right` and `below` are the coordinates one pixel further on; only their distance from `at`
// counts, for the choice of the mipmap level. The steps build on each other: divide, find the
// face, find the level, then look up. A stage without a texture gives opaque black.
Wide Sample(const DrawState& state, uint32_t number, Wide at, Wide right, Wide below, double noise) {
  Texture* const texture = state.textures[number];
  if (!texture) return {0, 0, 0, 1};
  const auto& stage = state.stages[number];
  const DWORD flags = stage[D3DTSS_TEXTURETRANSFORMFLAGS];
  if (flags & D3DTTFF_PROJECTED) {
    // The low byte counts the coordinates, and the last of them divides: a count of 3 divides by
    // the third. Without a count, or with a vertex shader, it's the fourth. The neighbours are
    // divided as well, so that the distances stay comparable.
    const uint32_t last = (flags & 0xFF && !state.hasVertexShader ? flags & 0xFF : 4) - 1;
    for (Wide* place : {&at, &right, &below}) *place = *place * (1 / (*place)[last]);
  }
  uint32_t face = state.faces[number];
  const bool isCube = texture->faces == 6;
  if (isCube) {
    Direction side = {0, false};
    // Only a strictly larger component takes over, so x wins a tie with y or z, and y one with z.
    for (uint32_t i = 1; i < 3; ++i)
      if (std::fabs(at[i]) > std::fabs(at[side.axis])) side.axis = i;
    side.isNegative = at[side.axis] < 0;
    face = 2 * side.axis + side.isNegative;
    // The neighbours go onto the face of `at` even if they point at another one; distances between
    // places on two faces would mean nothing.
    for (Wide* place : {&right, &below, &at}) *place = OnFace(*place, side);
  }
  const Image& top = texture->Level(face, 0);
  const auto texels = [&](const Wide& to) {
    const double x = (to[0] - at[0]) * top.width, y = (to[1] - at[1]) * top.height;
    const double z = top.depth > 1 ? (to[2] - at[2]) * top.depth : 0;
    return std::sqrt(x * x + y * y + z * z);
  };
  // The level is the logarithm of the longer step in texels: a step of 4 gives level 2. The 1e-9
  // keeps the logarithm finite when neither neighbour differs. A noise of 0.0025 moves the level
  // by a quarter.
  const double detail =
      std::log2(std::max({texels(right), texels(below), 1e-9})) + AsFloat(stage[D3DTSS_MIPMAPLODBIAS]) + 100 * noise;
  const bool isLinear = stage[detail > 0 ? D3DTSS_MINFILTER : D3DTSS_MAGFILTER] >= D3DTEXF_LINEAR;
  // The stage may name a level beyond the last one; the std::min in the clamps below keeps their
  // bounds in order then.
  const double least = stage[D3DTSS_MAXMIPLEVEL], most = texture->levels - 1;
  const auto look = [&](double level) {
    return Look(texture->Level(face, uint32_t(std::clamp(level, std::min(least, most), most))), stage, at, isLinear,
                isCube);
  };
  switch (stage[D3DTSS_MIPFILTER]) {
    case D3DTEXF_POINT: return look(std::floor(detail + 0.5));
    case D3DTEXF_LINEAR: {
      // Level 1.25 takes three quarters of level 1 and a quarter of level 2. At the last level the
      // part is 0, and `look` holds the level after it back to the last.
      const double level = std::clamp(detail, std::min(least, most), most), part = level - std::floor(level);
      return look(std::floor(level)) * (1 - part) + look(std::floor(level) + 1) * part;
    }
    default: return look(least);
  }
}

// ---- Stages ---------------------------------------------------------------------------------------------------------

namespace {

// Works out one operation in each channel; RunStages takes the colour from one call and the alpha
// from another. `alpha` matters only to operations that blend by an alpha the caller picks. Those
// that name the alpha of an argument read a[3] themselves.
Wide Combine(DWORD operation, const std::array<Wide, 3>& arguments, double alpha) {
  const auto& [zeroth, a, b] = arguments;
  Wide result = {};
  if (operation == D3DTOP_DOTPRODUCT3) {
    double sum = 0;
    // This is (2a - 1) * (2b - 1), as 0 to 1 stands for -1 to 1 here. Two arguments of (0.5, 0.5,
    // 1) give 4 * 0.25 = 1.
    for (int i = 0; i < 3; ++i) sum += 4 * (a[i] - 0.5) * (b[i] - 0.5);
    result.fill(Fraction(sum));
    return result;
  }
  for (int i = 0; i < 4; ++i) {
    const double x = a[i], y = b[i];
    double value = 0;
    switch (operation) {
      case D3DTOP_SELECTARG1: value = x; break;
      case D3DTOP_SELECTARG2: value = y; break;
      case D3DTOP_MODULATE: value = x * y; break;
      case D3DTOP_MODULATE2X: value = 2 * x * y; break;
      case D3DTOP_MODULATE4X: value = 4 * x * y; break;
      case D3DTOP_ADD: value = x + y; break;
      case D3DTOP_ADDSIGNED: value = x + y - 0.5; break;
      case D3DTOP_ADDSIGNED2X: value = 2 * (x + y - 0.5); break;
      case D3DTOP_SUBTRACT: value = x - y; break;
      case D3DTOP_ADDSMOOTH: value = x + y - x * y; break;
      case D3DTOP_BLENDDIFFUSEALPHA:
      case D3DTOP_BLENDTEXTUREALPHA:
      case D3DTOP_BLENDFACTORALPHA:
      case D3DTOP_BLENDCURRENTALPHA: value = x * alpha + y * (1 - alpha); break;
      // The first argument counts as already multiplied by its alpha, so only the second is
      // weighed.
      case D3DTOP_BLENDTEXTUREALPHAPM: value = x + y * (1 - alpha); break;
      case D3DTOP_MODULATEALPHA_ADDCOLOR: value = x + a[3] * y; break;
      case D3DTOP_MODULATECOLOR_ADDALPHA: value = x * y + a[3]; break;
      case D3DTOP_MODULATEINVALPHA_ADDCOLOR: value = x + (1 - a[3]) * y; break;
      case D3DTOP_MODULATEINVCOLOR_ADDALPHA: value = (1 - x) * y + a[3]; break;
      case D3DTOP_MULTIPLYADD: value = zeroth[i] + x * y; break;
      case D3DTOP_LERP: value = zeroth[i] * x + (1 - zeroth[i]) * y; break;
      default: value = x;
    }
    result[i] = Fraction(value);
  }
  return result;
}

// Hands `current` from stage to stage, beginning with the diffuse colour; `other` is the second
// register, which a stage can choose for its result. `shift` and `luminance` carry a bump map's
// effect into the next stage.
Wide RunStages(const DrawState& state, const Fragment& fragment) {
  Wide current = fragment.diffuse, other = {}, shift = {};
  double luminance = 1;
  const Wide factor = Widen(FromArgb(state.render[D3DRS_TEXTUREFACTOR]));
  for (uint32_t i = 0; i < kStages; ++i) {
    const auto& stage = state.stages[i];
    const DWORD operation = stage[D3DTSS_COLOROP];
    // The first disabled stage ends the chain, whatever the later ones are set to.
    if (operation <= D3DTOP_DISABLE) break;
    Wide texel = {0, 0, 0, 1};  // without a texture
    if (i < kTextures && state.textures[i]) {
      // Nobody says how large pixels are where a bump map moves them.
      const double noise = fragment.levelNoise * (shift == Wide{} ? 1 : 16);
      // The shift goes to the neighbours too; otherwise the move itself would look like a large
      // step between pixels and pick a coarser level.
      texel = Sample(state, i, fragment.coordinates[i] + shift, fragment.right[i] + shift, fragment.below[i] + shift,
                     noise);
      for (double& part : texel) part += fragment.noise;
      if (luminance != 1)
        for (int k = 0; k < 3; ++k) texel[k] = Fraction(texel[k] * luminance);
    }
    // Reset only after the lookup above has used them, so that a bump map acts on the very next
    // stage and no further.
    shift = {};
    luminance = 1;
    if (operation == D3DTOP_BUMPENVMAP || operation == D3DTOP_BUMPENVMAPLUMINANCE) {
      const auto entry = [&](DWORD which) { return AsFloat(stage[which]); };
      shift = {texel[0] * entry(D3DTSS_BUMPENVMAT00) + texel[1] * entry(D3DTSS_BUMPENVMAT10),
               texel[0] * entry(D3DTSS_BUMPENVMAT01) + texel[1] * entry(D3DTSS_BUMPENVMAT11), 0, 0};
      // Of a few bits.
      shift[0] += 2 * fragment.noise;
      shift[1] += 2 * fragment.sideNoise;
      if (operation == D3DTOP_BUMPENVMAPLUMINANCE)
        luminance = texel[3] * entry(D3DTSS_BUMPENVLSCALE) + entry(D3DTSS_BUMPENVLOFFSET);
      // A bump stage yields no colour: `current` stays as the stage before left it.
      continue;
    }
    // The complement comes before the alpha is spread: an alpha of 0.25 with both modifiers gives
    // 0.75 in all four channels.
    const auto argument = [&](DWORD which, bool isAlpha) {
      Wide value;
      switch (which & D3DTA_SELECTMASK) {
        case D3DTA_DIFFUSE: value = fragment.diffuse; break;
        case D3DTA_TEXTURE: value = texel; break;
        case D3DTA_TFACTOR: value = factor; break;
        case D3DTA_SPECULAR: value = fragment.specular; break;
        case D3DTA_TEMP: value = other; break;
        default: value = current;
      }
      if (which & D3DTA_COMPLEMENT)
        for (double& part : value) part = 1 - part;
      if (which & D3DTA_ALPHAREPLICATE || isAlpha) value.fill(value[3]);
      return value;
    };
    // Takes the numbers of the stage's settings, not their values, so that colour and alpha can
    // share it. `current` is overwritten only at the end of the stage, so both calls see the same
    // input.
    const auto combine = [&](DWORD what, DWORD first, DWORD second, DWORD zeroth, bool isAlpha) {
      const double alpha = what == D3DTOP_BLENDDIFFUSEALPHA    ? fragment.diffuse[3]
                           : what == D3DTOP_BLENDFACTORALPHA   ? factor[3]
                           : what == D3DTOP_BLENDCURRENTALPHA  ? current[3]
                                                               : texel[3];
      return Combine(
          what, {argument(stage[zeroth], isAlpha), argument(stage[first], isAlpha), argument(stage[second], isAlpha)},
          alpha);
    };
    Wide result = combine(operation, D3DTSS_COLORARG1, D3DTSS_COLORARG2, D3DTSS_COLORARG0, false);
    // A dot product gives alpha, too.
    if (operation != D3DTOP_DOTPRODUCT3)
      result[3] = stage[D3DTSS_ALPHAOP] <= D3DTOP_DISABLE
                      ? current[3]
                      : combine(stage[D3DTSS_ALPHAOP], D3DTSS_ALPHAARG1, D3DTSS_ALPHAARG2, D3DTSS_ALPHAARG0, true)[3];
    (stage[D3DTSS_RESULTARG] == D3DTA_TEMP ? other : current) = result;
  }
  return current;
}

}  // namespace

// A pixel shader takes the place of the stages and of the specular sum. Fog isn't applied here but
// in Try, after the tests.
Shaded Shade(const DrawState& state, const Fragment& fragment) {
  if (state.pixelShader) return RunPixelShader(state, fragment);
  Shaded shaded = {.colour = RunStages(state, fragment), .depth = fragment.depth};
  if (state.render[D3DRS_SPECULARENABLE])
    for (int i = 0; i < 3; ++i) shaded.colour[i] = Fraction(shaded.colour[i] + fragment.specular[i]);
  return shaded;
}

}  // namespace plain
