// From corners to pixels.
//
// Nobody publishes how a driver rounds. Each pixel is therefore drawn nine times, at places and with colours that
// differ a little; where the results lie far apart, the pixel is left open.
#include <algorithm>
#include <bit>
#include <cmath>

#include "tests/d3d/plain_inside.h"

namespace plain {
namespace {

// The trials in Pixel move the place they sample by this much on both axes, which is a little more
// than a sixteenth, 0.0625.
constexpr double kAside = 0.08;    // in pixels: drivers place corners on sixteenths
// Pixel leaves open what lies closer than this to an edge on either side, and doesn't touch what
// lies farther outside.
constexpr double kNear = 0.15;     // an edge
// About 0.64 of a step of 1/255, added or taken away.
constexpr double kNoise = 0.0025;  // of colours
// The most by which a channel may differ from the unmoved trial, about 0.0071. Noise that arrives
// unchanged, 0.0025, stays below it; noise enlarged threefold, 0.0075, doesn't.
constexpr double kApart = 1.8 / 255;

// Makes the corner at `part` of the way from a to b, where 0 is a and 1 is b. What isn't mixed
// here is copied from a.
Corner Between(const DrawState& state, const Corner& a, const Corner& b, double part) {
  Corner corner = a;
  const auto mix = [&](Wide& to, const Wide& x, const Wide& y) { to = x * (1 - part) + y * part; };
  mix(corner.clip, a.clip, b.clip);
  mix(corner.diffuse, a.diffuse, b.diffuse);
  mix(corner.specular, a.specular, b.specular);
  for (uint32_t i = 0; i < kTextures; ++i) mix(corner.coordinates[i], a.coordinates[i], b.coordinates[i]);
  for (size_t i = 0; i < corner.planes.size(); ++i) corner.planes[i] = a.planes[i] * (1 - part) + b.planes[i] * part;
  corner.fog = a.fog * (1 - part) + b.fog * part;
  // Under perspective, places on the screen don't change evenly along an edge, so this one is
  // worked out anew from the mixed clip position.
  corner.screen = ToScreen(state, corner.clip);
  return corner;
}

// Keeps the part of the shape where `height` isn't negative: corners there stay, and each edge
// that changes sides gets a new corner at the crossing. Heights 1 and -3 put it at 1 / 4 of the
// way. The result can be empty. `isClosed` is false for lines, whose single edge would otherwise
// be cut twice, there and back.
std::vector<Corner> Cut(const DrawState& state, const std::vector<Corner>& polygon, bool isClosed, auto height) {
  std::vector<Corner> left;
  for (size_t i = 0; i < polygon.size(); ++i) {
    const Corner &a = polygon[i], &b = polygon[(i + 1) % polygon.size()];
    const double ha = height(a), hb = height(b);
    if (ha >= 0) left.push_back(a);
    // The signs differ, so the divisor can't be 0. A corner at exactly 0 before a negative one is
    // added twice; Fill passes over the edge without length that results.
    if ((i + 1 < polygon.size() || isClosed) && (ha < 0) != (hb < 0))
      left.push_back(Between(state, a, b, ha / (ha - hb)));
  }
  return left;
}

// Everything behind the viewer, before the near and behind the far plane, and what the application cuts off.
std::vector<Corner> Clip(const DrawState& state, std::vector<Corner> polygon) {
  if (state.isPretransformed) return polygon;
  // Settled before the first cut, since cutting changes the number of corners.
  const bool isClosed = polygon.size() > 2;
  const auto cut = [&](auto height) { polygon = Cut(state, polygon, isClosed, height); };
  // This cut comes first and even with clipping turned off: a corner with w at or below 0 has no
  // usable place on the screen.
  cut([](const Corner& corner) { return corner.clip[3] - 1e-5; });
  if (state.render[D3DRS_CLIPPING]) {
    cut([](const Corner& corner) { return corner.clip[2]; });
    cut([](const Corner& corner) { return corner.clip[3] - corner.clip[2]; });
  }
  // The distances are read packed together, not by the number of the plane: with planes 0 and 2
  // enabled, planes[0] and planes[1] are used.
  for (int i = 0; i < std::popcount(state.render[D3DRS_CLIPPLANEENABLE] & 63); ++i)
    cut([&](const Corner& corner) { return corner.planes[i]; });
  return polygon;
}

// A texture that is wound around a body: its coordinates go the short way from corner to corner. TRUE when two corners
// lie on opposite sides, where no way is the short one, or more than a turn apart, which means nothing.
bool Wind(const DrawState& state, std::vector<Corner>& shape) {
  bool isDoubtful = false;
  for (uint32_t i = 0; i < kTextures; ++i) {
    // The low three bits of the index name the coordinate set, and the wrap state goes with the
    // set, not with the stage.
    const DWORD axes = state.render[D3DRS_WRAP0 + (state.stages[i][D3DTSS_TEXCOORDINDEX] & 7)];
    for (uint32_t axis = 0; axis < 4; ++axis) {
      if (!(axes >> axis & 1)) continue;
      double least = 1e9, most = -1e9, first = 1e9, last = -1e9;
      for (Corner& corner : shape) {
        double& at = corner.coordinates[i][axis];
        first = std::min(first, at);
        last = std::max(last, at);
        // Whole turns are taken off until the coordinate lies within half a turn of the first
        // corner's, which itself stays put. With 0.9 there, 0.1 becomes 1.1.
        at -= std::round(at - shape[0].coordinates[i][axis]);
        least = std::min(least, at);
        most = std::max(most, at);
      }
      // Being near the first corner isn't enough: 0, 0.4 and -0.4 need no move, yet they spread
      // over 0.8 and are doubtful.
      isDoubtful |= most - least > 0.499 || last - first > 1.499;
    }
  }
  return isDoubtful;
}

// Twice the area, with a sign: positive when the corners run clockwise on a screen whose y points
// down. Divided by the length of a-b, it's the distance of c from that edge.
double AreaOf(const Wide& a, const Wide& b, const Wide& c) {
  return (b[0] - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (b[1] - a[1]);
}

// Values over the plane of three corners.
class Plane {
 public:
  // Picks the largest triangle of the fan around the first corner, as a thin one would magnify
  // rounding errors; the corners of a clipped triangle share one plane, so any of these would do
  // otherwise. Only pointers are kept: the polygon and the flat corner must outlive the object.
  Plane(const std::vector<Corner>& polygon, const Corner* flat) : flat_(flat) {
    double most = 0;
    for (size_t i = 1; i + 1 < polygon.size(); ++i) {
      const double area = AreaOf(polygon[0].screen, polygon[i].screen, polygon[i + 1].screen);
      if (std::fabs(area) <= std::fabs(most)) continue;
      most = area;
      corners_ = {&polygon[0], &polygon[i], &polygon[i + 1]};
    }
    area_ = most;
  }
  // To be asked before At, Height and Slope: without an area there may be no corners to point to,
  // and the weights would be divided by 0. The second test catches NaN, for which the first is
  // false.
  bool IsEmpty() const { return std::fabs(area_) < 1e-9 || !std::isfinite(area_); }

  // Depth and 1/w change evenly across the screen and take the flat weights; colours, fog and
  // coordinates take the corrected ones. `right` and `below` are the coordinates one pixel further
  // on, from which Sample finds the mipmap level. Places outside the triangle are extrapolated.
  Fragment At(double x, double y) const {
    const std::array<double, 3> here = Weights(x, y), right = Weights(x + 1, y), below = Weights(x, y + 1);
    Fragment fragment = {};
    double overW = 0;
    const std::array<double, 3> flat = Flat(x, y);
    for (int i = 0; i < 3; ++i) {
      const Corner& corner = *corners_[i];
      fragment.depth += corner.screen[2] * flat[i];
      overW += corner.screen[3] * flat[i];
      fragment.diffuse = fragment.diffuse + corner.diffuse * here[i];
      fragment.specular = fragment.specular + corner.specular * here[i];
      fragment.fog += corner.fog * here[i];
      for (uint32_t k = 0; k < kTextures; ++k) {
        fragment.coordinates[k] = fragment.coordinates[k] + corner.coordinates[k] * here[i];
        fragment.right[k] = fragment.right[k] + corner.coordinates[k] * right[i];
        fragment.below[k] = fragment.below[k] + corner.coordinates[k] * below[i];
      }
    }
    // The fourth part of a screen position is 1/w, so the sum has to be turned over again.
    fragment.w = 1 / overW;
    if (flat_) {
      fragment.diffuse = flat_->diffuse;
      fragment.specular = flat_->specular;
    }
    return fragment;
  }
  // The least of the three.
  double Height() const {
    // Twice the area divided by the longest side: with sides of 3, 4 and 5 it's 12 / 5 = 2.4.
    double longest = 0;
    for (int i = 0; i < 3; ++i) {
      const Wide &a = corners_[i]->screen, &b = corners_[(i + 1) % 3]->screen;
      longest = std::max(longest, std::hypot(b[0] - a[0], b[1] - a[1]));
    }
    return std::fabs(area_) / longest;
  }
  // Depth is even across the screen, so one step from any place tells the change everywhere.
  double Slope() const {
    const Fragment here = At(0, 0), right = At(1, 0), below = At(0, 1);
    return std::max(std::fabs(right.depth - here.depth), std::fabs(below.depth - here.depth));
  }

 private:
  // Each weight is the share of the area opposite its corner. They add up to 1, and the sign of
  // the area cancels out, so the direction of the corners doesn't matter.
  std::array<double, 3> Flat(double x, double y) const {
    const Wide at = {x, y, 0, 0};
    const double a = AreaOf(at, corners_[1]->screen, corners_[2]->screen) / area_;
    const double b = AreaOf(corners_[0]->screen, at, corners_[2]->screen) / area_;
    return {a, b, 1 - a - b};
  }
  // Corrected for the perspective.
  std::array<double, 3> Weights(double x, double y) const {
    std::array<double, 3> weights = Flat(x, y);
    double sum = 0;
    // Halfway between corners with w of 1 and 3, the weights 0.5 and 0.5 become 0.5 and 0.167, and
    // after the division 0.75 and 0.25: the nearer corner counts more.
    for (int i = 0; i < 3; ++i) sum += weights[i] *= corners_[i]->screen[3];
    for (double& weight : weights) weight /= sum;
    return weights;
  }

  // Null for smooth shading; otherwise its colours replace the mixed ones.
  const Corner* flat_;
  std::array<const Corner*, 3> corners_ = {};
  double area_ = 0;
};

// ---- What becomes of a pixel ----------------------------------------------------------------------------------------

template <typename Number>
bool Passes(DWORD function, Number a, Number b) {
  // The order of the operands matters: the new value or the reference comes first, what is
  // compared against it second.
  switch (function) {
    case D3DCMP_NEVER: return false;
    case D3DCMP_LESS: return a < b;
    case D3DCMP_EQUAL: return a == b;
    case D3DCMP_LESSEQUAL: return a <= b;
    case D3DCMP_GREATER: return a > b;
    case D3DCMP_NOTEQUAL: return a != b;
    case D3DCMP_GREATEREQUAL: return a >= b;
    default: return true;
  }
}

// `most` has all stencil bits set. With 8 bits, INCR turns 255 into 0 and DECR turns 0 into 255
// through the mask, while the SAT variants stop at the ends. KEEP ends up in the default.
uint32_t ChangeStencil(DWORD operation, uint32_t value, uint32_t reference, uint32_t most) {
  switch (operation) {
    case D3DSTENCILOP_ZERO: return 0;
    case D3DSTENCILOP_REPLACE: return reference & most;
    case D3DSTENCILOP_INCRSAT: return std::min(value + 1, most);
    case D3DSTENCILOP_DECRSAT: return value ? value - 1 : 0;
    case D3DSTENCILOP_INVERT: return ~value & most;
    case D3DSTENCILOP_INCR: return (value + 1) & most;
    case D3DSTENCILOP_DECR: return (value - 1) & most;
    default: return value;
  }
}

Wide Factor(DWORD factor, const Wide& source, const Wide& target) {
  const auto all = [](double value) { return Wide{value, value, value, value}; };
  const auto rest = [](const Wide& value) { return Wide{1 - value[0], 1 - value[1], 1 - value[2], 1 - value[3]}; };
  switch (factor) {
    case D3DBLEND_ZERO: return all(0);
    case D3DBLEND_SRCCOLOR: return source;
    case D3DBLEND_INVSRCCOLOR: return rest(source);
    case D3DBLEND_SRCALPHA: return all(source[3]);
    case D3DBLEND_INVSRCALPHA: return all(1 - source[3]);
    case D3DBLEND_DESTALPHA: return all(target[3]);
    case D3DBLEND_INVDESTALPHA: return all(1 - target[3]);
    case D3DBLEND_DESTCOLOR: return target;
    case D3DBLEND_INVDESTCOLOR: return rest(target);
    // With a source alpha of 0.75 and a target alpha of 0.5, the colours are multiplied by 0.5 and
    // the alpha by 1.
    case D3DBLEND_SRCALPHASAT: {
      const double least = std::min(source[3], 1 - target[3]);
      return {least, least, least, 1};
    }
    default: return all(1);
  }
}

Wide Blend(const DrawState& state, const Wide& source, const Wide& target) {
  if (!state.render[D3DRS_ALPHABLENDENABLE]) return source;
  DWORD first = state.render[D3DRS_SRCBLEND], second = state.render[D3DRS_DESTBLEND];
  // Either of the two BOTH values sets both factors and overrules the destination state.
  if (first == D3DBLEND_BOTHSRCALPHA) first = D3DBLEND_SRCALPHA, second = D3DBLEND_INVSRCALPHA;
  if (first == D3DBLEND_BOTHINVSRCALPHA) first = D3DBLEND_INVSRCALPHA, second = D3DBLEND_SRCALPHA;
  const Wide a = Factor(first, source, target), b = Factor(second, source, target);
  Wide result;
  for (int i = 0; i < 4; ++i) {
    const double x = source[i] * a[i], y = target[i] * b[i];
    switch (state.render[D3DRS_BLENDOP]) {
      case D3DBLENDOP_SUBTRACT: result[i] = x - y; break;
      case D3DBLENDOP_REVSUBTRACT: result[i] = y - x; break;
      // MIN and MAX compare the plain colours; the factors play no part.
      case D3DBLENDOP_MIN: result[i] = std::min(source[i], target[i]); break;
      case D3DBLENDOP_MAX: result[i] = std::max(source[i], target[i]); break;
      default: result[i] = x + y;
    }
    result[i] = std::clamp(result[i], 0.0, 1.0);
  }
  return result;
}

// 1 leaves the colour as it is, 0 gives nothing but fog. Without a table mode the value mixed from
// the corners is used. Linear fog from 10 to 20 gives (20 - 12.5) / 10 = 0.75 at a distance of
// 12.5.
double FogFactor(const DrawState& state, const Fragment& fragment) {
  const DWORD mode = state.render[D3DRS_FOGTABLEMODE];
  if (!mode) return fragment.fog;
  const double distance = state.isTableFogByW ? fragment.w : fragment.depth;
  const double thickness = distance * state.Float(D3DRS_FOGDENSITY);
  const double start = state.Float(D3DRS_FOGSTART), end = state.Float(D3DRS_FOGEND);
  const double factor = mode == D3DFOG_EXP    ? std::exp(-thickness)
                        : mode == D3DFOG_EXP2 ? std::exp(-thickness * thickness)
                                              : (end - distance) / (end - start);
  return std::clamp(factor, 0.0, 1.0);
}

// What one trial would leave behind. Depth and stencil are filled in even when nothing is drawn,
// because a failed test can still change the stencil.
struct Outcome {
  bool isDrawn = false;
  Wide colour = {};          // that stands in the target afterwards
  double depth = 0;
  uint32_t stencil = 0;
  bool isUnsure = false;     // something open was read, or two depths are alike
};

// The depth surface may be wider than the target.
Outcome Try(const DrawState& state, const Fragment& fragment, size_t at, size_t atDepth, float slack) {
  // Writes to no surface, so that Pixel can run its trials against the same contents. The outcome
  // starts as what is there already; a test that fails returns it as it stands by then. The order
  // is shader, alpha, stencil, depth, fog, blending.
  Outcome outcome;
  const auto& render = state.render;
  const Image* const surface =
      state.depth && (render[D3DRS_ZENABLE] || render[D3DRS_STENCILENABLE]) ? state.depth : nullptr;
  uint32_t most = 0;
  double old = 1;
  if (surface) {
    const auto& masks = surface->format.masks;
    const uint32_t pixel = surface->pixels[atDepth];
    // The depth bits as a share of their largest value: masks[0] holds the depth, masks[1] the
    // stencil.
    old = static_cast<double>((pixel & masks[0]) >> std::countr_zero(masks[0])) /
          (masks[0] >> std::countr_zero(masks[0]));
    // A format without stencil bits has a mask of 0, for which the shift would be 32 and
    // undefined.
    most = masks[1] ? masks[1] >> std::countr_zero(masks[1]) : 0;
    outcome.stencil = most ? (pixel & masks[1]) >> std::countr_zero(masks[1]) : 0;
    outcome.isUnsure = surface->IsOpen(atDepth);
  }
  outcome.depth = old;
  outcome.colour = [&] {
    const Colour before = FromPixel(state.target->format, state.target->pixels[at]);
    return Wide{before[0], before[1], before[2], before[3]};
  }();
  const Shaded shaded = Shade(state, fragment);
  if (shaded.isKilled) return outcome;
  outcome.isUnsure |= shaded.isUnsure;
  const double depth = std::clamp(shaded.depth, 0.0, 1.0);
  Wide colour = shaded.colour;

  if (const DWORD function = render[D3DRS_ALPHAFUNC]; render[D3DRS_ALPHATESTENABLE]) {
    // Compared as whole numbers up to 255. An alpha of 0.5 gives 127.5 and rounds to 128; against
    // a reference of 128 it's only 0.5 away and therefore unsure.
    const double alpha = std::clamp(colour[3], 0.0, 1.0) * 255;
    const DWORD reference = render[D3DRS_ALPHAREF] & 255;
    outcome.isUnsure |= function != D3DCMP_ALWAYS && function != D3DCMP_NEVER && std::fabs(alpha - reference) < 1.5;
    if (!Passes(function, DWORD(std::lround(alpha)), reference)) return outcome;
  }

  const bool hasStencil = surface && most && render[D3DRS_STENCILENABLE];
  // Replaces only the bits that the write mask allows. It runs at most once in a trial: on a
  // stencil failure, a depth failure or a pass.
  const auto change = [&](DWORD which) {
    const uint32_t mask = render[D3DRS_STENCILWRITEMASK] & most;
    outcome.stencil = (outcome.stencil & ~mask) |
                      (ChangeStencil(render[which], outcome.stencil, render[D3DRS_STENCILREF], most) & mask);
  };
  if (hasStencil) {
    const DWORD mask = render[D3DRS_STENCILMASK] & most;
    if (!Passes(render[D3DRS_STENCILFUNC], render[D3DRS_STENCILREF] & mask, outcome.stencil & mask)) {
      change(D3DRS_STENCILFAIL);
      return outcome;
    }
  }
  if (surface && render[D3DRS_ZENABLE]) {
    const double step = 1.0 / (surface->format.masks[0] >> std::countr_zero(surface->format.masks[0]));
    // Adds up how far this depth may be off, how far the stored one may be, and one and a half
    // steps of the format.
    const double doubt = slack + surface->Slack(atDepth) + 1.5 * step;
    const DWORD function = render[D3DRS_ZFUNC];
    outcome.isUnsure |= function != D3DCMP_ALWAYS && function != D3DCMP_NEVER && std::fabs(depth - old) <= doubt;
    if (!Passes(function, depth, old)) {
      if (hasStencil) change(D3DRS_STENCILZFAIL);
      return outcome;
    }
    // With depth writes off, the outcome keeps the old depth, and Pixel stores that again.
    if (render[D3DRS_ZWRITEENABLE]) outcome.depth = depth;
  }
  // A depth test that is turned off counts as passed.
  if (hasStencil) change(D3DRS_STENCILPASS);

  // Fog comes after the tests and before blending, and leaves alpha alone, so it can't change the
  // alpha test.
  if (render[D3DRS_FOGENABLE]) {
    const double factor = FogFactor(state, fragment);
    const Colour fog = FromArgb(render[D3DRS_FOGCOLOR]);
    for (int i = 0; i < 3; ++i) colour[i] = fog[i] + (colour[i] - fog[i]) * factor;
  }
  // Only blending reads the target, so only then does doubt about its contents pass on to the
  // result.
  outcome.isUnsure |= render[D3DRS_ALPHABLENDENABLE] && (state.target->IsOpen(at) || state.target->IsRounded(at));
  outcome.colour = Blend(state, colour, outcome.colour);
  outcome.isDrawn = true;
  return outcome;
}

// The pixel itself, then what differs from it in three ways, in all combinations.
constexpr int kTries = 9;

// Of depths.
struct Bias {
  // `value` is added to the depth of each fragment; `doubt` widens the range in which two depths
  // count as alike.
  double value = 0, doubt = 0;
};

// `depthOf` says how deep a place lies in the shape; below 0 it's outside.
void Pixel(const DrawState& state, int32_t x, int32_t y, auto depthOf, auto at, const Bias& bias, bool isDoubtful) {
  // Runs the trials for one pixel, writes the outcome of the unmoved one and marks the pixel as
  // open if another disagrees. `at` gives the fragment for a place.
  const double inside = depthOf(x, y);
  if (inside < -kNear) return;
  isDoubtful |= inside < kNear;
  const size_t index = state.target->Index(x, y), depthIndex = state.depth ? state.depth->Index(x, y) : 0;
  std::array<Outcome, kTries> outcomes;
  std::array<Fragment, kTries> fragments;
  float slack = 0;
  for (int i = 0; i < kTries; ++i) {
    // Trial 0 stays unmoved. In the others, bits 0, 1 and 2 of the number choose the signs for x,
    // y and colour: trial 5 goes right, up and brighter. Trial 8 has none of these bits and stands
    // for three minuses.
    const auto either = [i](int way, double value) { return i == 0 ? 0 : i >> way & 1 ? value : -value; };
    fragments[i] = at(x + either(0, kAside), y + either(1, kAside));
    fragments[i].depth += bias.value;
    // The largest distance in depth from the unmoved trial, plus the doubt of the bias.
    slack = std::max(slack, static_cast<float>(std::fabs(fragments[i].depth - fragments[0].depth) + bias.doubt));
    if (!i) continue;
    const double noise = fragments[i].noise = either(2, kNoise);
    // Whether the count of set bits is odd gives two more signs without more trials: trial 4 gets
    // a positive sideNoise and a negative levelNoise.
    fragments[i].sideNoise = std::popcount(i & 7u) % 2 ? kNoise : -kNoise;
    fragments[i].levelNoise = std::popcount(i & 3u) % 2 ? kNoise : -kNoise;
    for (Wide* colour : {&fragments[i].diffuse, &fragments[i].specular})
      for (double& part : *colour) part = std::clamp(part + noise, 0.0, 1.0);
  }
  // A loop of its own, because each trial needs the slack of all of them.
  for (int i = 0; i < kTries; ++i) outcomes[i] = Try(state, fragments[i], index, depthIndex, slack);

  const Outcome& result = outcomes[0];
  bool isOpen = isDoubtful;
  for (const Outcome& other : outcomes) {
    isOpen |= other.isUnsure || other.isDrawn != result.isDrawn || other.stencil != result.stencil;
    // Written as a negated comparison so that NaN leaves the pixel open.
    for (int i = 0; i < 4; ++i) isOpen |= !(std::fabs(other.colour[i] - result.colour[i]) <= kApart);
  }

  Image& target = *state.target;
  const uint32_t mask = WriteMask(target.format, state.render[D3DRS_COLORWRITEENABLE]);
  if (result.isDrawn || isOpen) {
    const Colour colour = {float(result.colour[0]), float(result.colour[1]), float(result.colour[2]),
                           float(result.colour[3])};
    if (result.isDrawn) target.pixels[index] = (target.pixels[index] & ~mask) | (ToPixel(target.format, colour) & mask);
    const auto& masks = target.format.masks;
    const bool isWhole = mask == (masks[0] | masks[1] | masks[2] | masks[3]);
    // One written channel is enough to open a pixel, but only writing all of them closes it again:
    // the others may still hold something open.
    if (mask && (isOpen || isWhole)) target.SetOpen(index, isOpen);
    target.SetRounded(index);
  }
  // Without either test, Try doesn't read the surface and reports a depth of 1, which mustn't be
  // stored.
  if (!state.depth || !(state.render[D3DRS_ZENABLE] || state.render[D3DRS_STENCILENABLE])) return;
  Image& depth = *state.depth;
  const auto& masks = depth.format.masks;
  uint32_t pixel = ToPixel(depth.format, {static_cast<float>(0), 0, 0, 0});
  // Rounded to the nearest step: with 16 bits, 0.5 gives 32768. It's reckoned in double, as a
  // float has no room for the added half near the top of 24 bits.
  pixel |= static_cast<uint32_t>(result.depth * (masks[0] >> std::countr_zero(masks[0])) + 0.5)
           << std::countr_zero(masks[0]);
  if (masks[1]) pixel |= result.stencil << std::countr_zero(masks[1]);
  const bool isChanged = pixel != (depth.pixels[depthIndex] & (masks[0] | masks[1]));
  depth.pixels[depthIndex] = pixel;
  if (isChanged || isOpen) {
    // The slack belongs to the depth that was just stored; when the old depth stays, so does its
    // slack.
    if (result.isDrawn && state.render[D3DRS_ZWRITEENABLE] && state.render[D3DRS_ZENABLE])
      depth.SetSlack(depthIndex, slack);
    const bool isWritten =
        state.render[D3DRS_STENCILENABLE] || (state.render[D3DRS_ZENABLE] && state.render[D3DRS_ZWRITEENABLE]);
    // Unlike in the target, a sure result doesn't take an older mark away here.
    if (isOpen && isWritten) depth.SetOpen(depthIndex, true);
  }
}

void ForPixels(const DrawState& state, double left, double top, double right, double bottom, auto draw) {
  // Limited first, since converting a double too large for LONG is undefined.
  const auto limit = [](double value) { return static_cast<LONG>(std::clamp(value, -1e6, 1e6)); };
  const RECTL part = Common(
      state.clip, {limit(std::floor(left)) - 1, limit(std::floor(top)) - 1, limit(right) + 3, limit(bottom) + 3});
  for (LONG y = part.top; y < part.bottom; ++y)
    for (LONG x = part.left; x < part.right; ++x) draw(x, y);
}

// How often each pixel of the target was drawn, where that matters.
using Touched = std::vector<uint8_t>;

// Draws a convex polygon with corners in either direction. One without an area draws nothing.
void Fill(const DrawState& state, const std::vector<Corner>& polygon, const Corner* flat, bool isDoubtful,
          const Bias& bias, Touched* touched = nullptr) {
  const Plane plane(polygon, flat);
  if (plane.IsEmpty()) return;
  double sides[4] = {1e9, 1e9, -1e9, -1e9}, area = 0;
  for (size_t i = 0; i < polygon.size(); ++i) {
    const Wide &a = polygon[i].screen, &b = polygon[(i + 1) % polygon.size()].screen;
    for (int k = 0; k < 2; ++k) {
      sides[k] = std::min(sides[k], a[k]);
      sides[2 + k] = std::max(sides[2 + k], a[k]);
    }
    area += a[0] * b[1] - b[0] * a[1];
  }
  // The distance to the nearest edge, positive inside. The sign of the area evens out the
  // direction of the corners. Edges without length are left out, as they would divide by 0.
  const auto depthOf = [&](double x, double y) {
    const Wide at = {x, y, 0, 0};
    double least = 1e9;
    for (size_t i = 0; i < polygon.size(); ++i) {
      const Wide &a = polygon[i].screen, &b = polygon[(i + 1) % polygon.size()].screen;
      const double length = std::hypot(b[0] - a[0], b[1] - a[1]);
      if (length > 1e-9) least = std::min(least, AreaOf(a, b, at) / length * (area < 0 ? -1 : 1));
    }
    return least;
  };
  ForPixels(state, sides[0], sides[1], sides[2], sides[3], [&](LONG x, LONG y) {
    // Counts the pixels that Pixel doesn't drop as outside, so that Draw can find those on more
    // than one edge.
    if (touched) (*touched)[state.target->Index(x, y)] += depthOf(x, y) > -kNear;
    Pixel(state, x, y, depthOf, [&](double u, double v) { return plane.At(u, v); }, bias, isDoubtful);
  });
}

void Line(const DrawState& state, const Corner& a, const Corner& b, const Corner* flat, bool isDoubtful,
          const Bias& bias = {}, Touched* touched = nullptr) {
  const std::vector<Corner> ends = Clip(state, {a, b});
  if (ends.size() < 2) return;
  const Wide &from = ends[0].screen, &to = ends[1].screen;
  // Flat lines have a pixel in each column, steep ones in each row.
  const double flatness = std::fabs(to[0] - from[0]) - std::fabs(to[1] - from[1]);
  // The axis across the line: y for a flat one, x for a steep one. From (0, 0) to (10, 2), the
  // band reaches half a pixel up and down.
  const int aside = flatness >= 0 ? 1 : 0;
  // Close to the diagonal, a small move of the corners could swap the axes.
  isDoubtful |= std::fabs(flatness) < 2 * kAside;
  // Out along one side and back along the other; in another order the band would cross itself.
  std::vector<Corner> band = {ends[0], ends[1], ends[1], ends[0]};
  for (int i = 0; i < 4; ++i) band[i].screen[aside] += i < 2 ? -0.5 : 0.5;
  Fill(state, band, flat, isDoubtful, bias, touched);
  // Which pixels are the first and the last one.
  for (const Corner& end : ends)
    ForPixels(state, end.screen[0], end.screen[1], end.screen[0] - 1, end.screen[1] - 1, [&](LONG x, LONG y) {
      // Passing the end less 1 as the far side makes three by three pixels around it: 5 gives 4 to
      // 6.
      if (state.depth) state.depth->SetOpen(state.depth->Index(x, y), true);
      state.target->SetOpen(state.target->Index(x, y), true);
    });
}

// A square around the corner, measured by the larger of the two distances. It's drawn whole or not
// at all, depending on whether its centre is clipped.
void Point(const DrawState& state, const Corner& corner, bool isDoubtful, const Bias& bias = {}) {
  if (Clip(state, {corner}).empty()) return;
  const double half = corner.pointSize / 2, x = corner.screen[0], y = corner.screen[1];
  const auto depthOf = [&](double u, double v) { return half - std::max(std::fabs(u - x), std::fabs(v - y)); };
  ForPixels(state, x - half, y - half, x + half, y + half, [&](LONG px, LONG py) {
    Pixel(state, px, py, depthOf, [&](double u, double v) {
      // The neighbours get the same coordinates as the point itself, so Sample sees no step and
      // takes the magnifying filter unless a bias or noise outweighs that.
      Fragment fragment = {corner.diffuse, corner.specular, corner.coordinates, corner.coordinates, corner.coordinates,
                           corner.screen[2], 1 / corner.screen[3], corner.fog};
      if (state.IsPointSprite())
        for (uint32_t i = 0; i < kTextures; ++i) {
          // A sprite runs from 0 to 1 across its size: at 8 pixels, each neighbour is 1/8 further
          // on.
          const double s = (u - x + half) / corner.pointSize, t = (v - y + half) / corner.pointSize;
          fragment.coordinates[i] = {s, t, 0, 1};
          fragment.right[i] = {s + 1 / corner.pointSize, t, 0, 1};
          fragment.below[i] = {s, t + 1 / corner.pointSize, 0, 1};
        }
      return fragment;
    }, bias, isDoubtful);
  });
}

}  // namespace

// Copies the corners, since Wind moves their coordinates. That has to come before clipping, which
// mixes coordinates along the edges. Doubt about one corner covers the whole shape.
void Draw(const DrawState& state, const Primitive& primitive) {
  std::vector<Corner> polygon;
  bool isDoubtful = false;
  for (uint32_t i = 0; i < primitive.count; ++i) {
    polygon.push_back(*primitive.corners[i]);
    isDoubtful |= polygon.back().isDoubtful;
  }
  isDoubtful |= Wind(state, polygon);
  const Corner* flat = state.render[D3DRS_SHADEMODE] == D3DSHADE_FLAT ? primitive.flat : nullptr;
  if (primitive.count == 1) return Point(state, polygon[0], isDoubtful);
  if (primitive.count == 2) return Line(state, polygon[0], polygon[1], flat, isDoubtful);

  const std::vector<Corner> seen = Clip(state, polygon);
  if (seen.size() < 3) return;
  double area = 0;
  // Taken from the clipped shape, as corners behind the viewer would spoil the sign. Positive is
  // clockwise on the screen.
  for (size_t i = 1; i + 1 < seen.size(); ++i) area += AreaOf(seen[0].screen, seen[i].screen, seen[i + 1].screen);
  const DWORD cull = state.render[D3DRS_CULLMODE];
  if ((cull == D3DCULL_CW && area > 0) || (cull == D3DCULL_CCW && area < 0)) return;
  // Points and lines have none, but for those that triangles are drawn as.
  const Plane plane(seen, nullptr);
  Bias bias;
  if (!plane.IsEmpty()) {
    const double bySlope = state.Float(D3DRS_SLOPESCALEDEPTHBIAS) * plane.Slope();
    // Moving the corners by kAside tilts a thin triangle more than a broad one, so the doubt grows
    // as the height shrinks: a slope bias of 0.01 at a height of 4 gives 0.0002.
    bias = {state.Float(D3DRS_DEPTHBIAS) + bySlope, std::fabs(bySlope) * kAside / plane.Height()};
  }
  switch (state.render[D3DRS_FILLMODE]) {
    case D3DFILL_POINT:
      // Points and lines start from the unclipped corners and clip themselves; the edges that
      // clipping adds are therefore not drawn.
      for (const Corner& corner : polygon) Point(state, corner, isDoubtful, bias);
      return;
    case D3DFILL_WIREFRAME: {
      Touched touched(state.target->pixels.size());
      for (int i = 0; i < 3; ++i) Line(state, polygon[i], polygon[(i + 1) % 3], flat, isDoubtful, bias, &touched);
      // Nobody says which edge comes last.
      for (size_t i = 0; i < touched.size(); ++i) {
        // One edge alone leaves no question of order.
        if (touched[i] < 2) continue;
        state.target->SetOpen(i, true);
        // The counts are numbered by the target, so the place is worked out from its width before
        // the depth surface is asked for its own index.
        if (state.depth)
          state.depth->SetOpen(state.depth->Index(i % state.target->width, i / state.target->width), true);
      }
      return;
    }
    default: Fill(state, seen, flat, isDoubtful, bias);
  }
}

}  // namespace plain
