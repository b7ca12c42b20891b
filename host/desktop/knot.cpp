/*
 * Draws a turning, knotted rope through OpenGL's path in the driver, in a window that another one
 * covers in part, and checks that nothing outside the visible part has changed. Start builds the
 * mesh and texture, draws a frame on the overlay plane and sends the state that stays. Play relies
 * on that state and sends only a clear, a new matrix and the strips. Place and Cover fix the
 * geometry for both the drawing and the check.
 */
#include "host/desktop/knot.h"

#include <cmath>
#include <numbers>

#include "host/engine/pixels.h"

namespace {

constexpr LONG kWidth = 320, kHeight = 270;
constexpr uint32_t kTexture = 10, kPlane = 11, kAlong = 192, kAround = 16;  // of the rope
// The rope's middle stays within 3 of the centre, so with kThick the knot lies between 5.88 and
// 13.12 from the eye, inside the 4 to 16 that Look allows.
constexpr float kTurn = 2 * std::numbers::pi_v<float>, kThick = 0.62f, kDistance = 9.5f;
constexpr ClientVertexInput kInput = host::GlInputOf(host::kGlPlace3 | host::kGlNormal | host::kGlCoordinates);
constexpr uint32_t kGround = 0x182030;

RECTL Place(SIZEL desktop) {
  // The window starts 140 left of and 70 above the one that covers it. On 1024 by 768 it is at
  // (269, 237) and the cover at (409, 307), which leaves an L of 140 columns and 70 rows in view.
  const LONG left = desktop.cx * 2 / 5 - 140, top = desktop.cy * 2 / 5 - 70;
  return {left, top, left + kWidth, top + kHeight};
}
RECTL Cover(SIZEL desktop) { return {desktop.cx * 2 / 5, desktop.cy * 2 / 5, desktop.cx * 9 / 10, desktop.cy * 7 / 8}; }

struct Point { float x, y, z; };
Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
Point operator*(Point a, float f) { return {a.x * f, a.y * f, a.z * f}; }
Point Cross(Point a, Point b) { return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x}; }
// The vector must not be zero, as its length is divided by.
Point Normalised(Point a) { return a * (1 / std::sqrt(a.x * a.x + a.y * a.y + a.z * a.z)); }

// The middle of the rope.
Point At(float t) {
  // A trefoil: twice around the centre while it swings in and out three times. It closes at t =
  // kTurn.
  const float far = 2 + std::cos(3 * t);
  return {far * std::cos(2 * t), far * std::sin(2 * t), std::sin(3 * t)};
}

}  // namespace

Knot::Knot(host::Driver& driver, host::Display& display)
    : program_(driver, *display.Surface(), Place(display.Surface()->sizlBitmap)),
      desktop_(display.Surface()->sizlBitmap) {
  // Tells the window which part of it is hidden.
  program_.window.Cover({Cover(desktop_)});
}

// A strip for each piece of the rope, around it.
void Knot::MakeMesh() {
  const auto ring = [](uint32_t i, uint32_t k) {
    const float t = kTurn * i / kAlong, a = kTurn * k / kAround;
    // The direction comes from two points close by on either side.
    const Point middle = At(t), along = Normalised(At(t + 0.01f) - At(t - 0.01f));
    // side and up span the rope's cross-section. The cross product with the z axis can't vanish:
    // the rope circles at a distance of at least 1, so it never runs straight along z.
    const Point side = Normalised(Cross(along, {0, 0, 1})), up = Cross(side, along);
    const Point normal = side * std::cos(a) + up * std::sin(a), place = middle + normal * kThick;
    return Vertex{place.x, place.y, place.z, normal.x, normal.y, normal.z, 24.0f * i / kAlong, 2.0f * k / kAround};
  };
  // Each strip joins ring i to ring i + 1, with the points taken in turn. k runs up to kAround
  // itself to close the circle, so a strip has 2 * 17 = 34 vertices. Play depends on that number.
  for (uint32_t i = 0; i < kAlong; ++i)
    for (uint32_t k = 0; k <= kAround; ++k) {
      strips_.push_back(ring(i, k));
      strips_.push_back(ring(i + 1, k));
    }
}

bool Knot::Start() {
  constexpr uint32_t kSide = 32;
  std::vector<uint32_t> pixels;
  // Diagonal stripes, with a light one across them. At x = 20, y = 4 the sum 24 is no light
  // stripe, and (4 + 32 - 20) % 32 = 16 is not below 16: blue. Each pattern repeats after 32, so
  // the texture joins without a seam.
  for (uint32_t i = 0; i < kSide * kSide; ++i)
    pixels.push_back((i % kSide + i / kSide) % kSide < 4            ? 0xFFF8F0E0
                     : (i / kSide + kSide - i % kSide) % kSide < 16 ? 0xFFE07020
                                                                    : 0xFF2878B8);
  MakeMesh();
  // The calls on program_ give 0 for success, hence the negations, and the first failure ends the
  // chain. Look comes last because DrawFrame leaves the plane as the target, and Look sets it back
  // to the window's buffers for Play.
  return !program_.Open(desktop_.cx, desktop_.cy) && !program_.MakeTexture(kTexture, kSide, pixels) && DrawFrame() &&
         !program_.Send(Look());
}

// Around a part of the knot, on the plane above the desktop: it needn't be drawn again when the knot turns.
bool Knot::DrawFrame() {
  constexpr RECTL kOuter = {90, 60, 290, 200}, kInner = {93, 63, 287, 197};
  if (program_.Make(kPlane, {.flags = kResourceOverlay, .kind = kResourcePlain, .format = program_.kA8R8G8B8,
                             .width = uint32_t(desktop_.cx), .height = uint32_t(desktop_.cy)}))
    return false;
  // The second clear empties the middle of the first and leaves a border 3 pixels wide. In the
  // other order the whole rectangle would be filled.
  return !program_.Send(host::GlCommands()
                            .Drawables(kPlane, program_.kDepth)
                            .Clear(D3DCLEAR_TARGET, 0xFFF0A0, kOuter)
                            .Clear(D3DCLEAR_TARGET, 0, kInner));
}

// What stays from frame to frame.
host::GlCommands Knot::Look() const {
  // The eye looks along negative z. kDeep is 16 / (4 - 16) = -4/3, which gives depth 0 at z = -4
  // and, with 16 / 16, depth 1 at z = -16.
  constexpr float kNear = 4, kFar = 16, kDeep = kFar / (kNear - kFar);
  D3DLIGHT7 sun = {}, lamp = {};
  sun.dltType = D3DLIGHT_DIRECTIONAL;
  sun.dcvDiffuse = {0.75f, 0.72f, 0.65f, 1};
  sun.dcvSpecular = {0.6f, 0.6f, 0.6f, 1};
  sun.dcvAmbient = {0.2f, 0.22f, 0.28f, 1};
  sun.dvDirection = {-0.5f, 0.6f, 0.65f};
  lamp.dltType = D3DLIGHT_SPOT;
  lamp.dcvDiffuse = {0.9f, 0.3f, 0.2f, 1};
  lamp.dvPosition = {4, -3, -4};
  lamp.dvDirection = {-0.65f, 0.4f, -0.65f};
  lamp.dvFalloff = 1;
  lamp.dvAttenuation0 = 1;
  lamp.dvPhi = 35;
  host::GlCommands commands;
  commands.Drawables(program_.kBack, program_.kDepth).Viewport(0, 0, kWidth, kHeight);
  commands.Render(D3DRS_ZENABLE, 1).Render(D3DRS_ZWRITEENABLE, 1).Render(D3DRS_ZFUNC, D3DCMP_LESSEQUAL);
  commands.Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_LIGHTING, 1).Render(D3DRS_SPECULARENABLE, 1);
  // The factor kWidth / kHeight keeps the knot's shape in a window that isn't square: 2.8 * 160
  // and 3.32 * 135 are both about 448 pixels.
  commands.Matrix(host::kGlProjection,
                  {{{2.8f, 0, 0, 0}, {0, 2.8f * kWidth / kHeight, 0, 0}, {0, 0, kDeep, -1}, {0, 0, kDeep * kNear, 0}}});
  commands.Light(0, sun).LightOn(0, true).Light(1, lamp).LightOn(1, true);
  commands.Material(kFaceFront, {{1, 1, 1, 1}, {1, 1, 1, 1}, {0.5f, 0.5f, 0.5f, 1}, {}, 24});
  commands.Sampler(0, kSamplerTexture, kTexture)
      .Stage(0, D3DTSS_MAGFILTER, D3DTEXF_LINEAR)
      .Stage(0, D3DTSS_MINFILTER, D3DTEXF_LINEAR);
  commands.Stage(0, D3DTSS_COLOROP, D3DTOP_MODULATE).Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE);
  commands.Stage(0, D3DTSS_COLORARG2, D3DTA_DIFFUSE).Stage(1, D3DTSS_COLOROP, D3DTOP_DISABLE);
  return commands;
}

bool Knot::Play() {
  // Taken before frame_ moves on, so the first frame has a = 0 and b = 1.9.
  const float a = 0.05f * frame_, b = 1.9f + 0.03f * frame_;
  ++frame_;
  const float c = std::cos(a), s = std::sin(a), d = std::cos(b), t = std::sin(b);
  host::GlCommands commands;
  commands.Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, kGround, {0, 0, kWidth, kHeight});
  commands.Matrix(host::kGlModelView,
                  {{{c, s * d, s * t, 0}, {-s, c * d, c * t, 0}, {0, -t, d, 0}, {0, 0, -kDistance, 1}}});
  // Must match the count that MakeMesh pushes for each i, or the strips would start in the wrong
  // places.
  constexpr uint32_t kStrip = 2 * (kAround + 1);
  for (uint32_t i = 0; i < kAlong; ++i) commands.Vertices(host::kGlTriangleStrip, kInput, &strips_[i * kStrip], kStrip);
  // Nothing is presented when the driver refuses the commands.
  return !program_.Send(commands) && !program_.Present(kWidth, kHeight);
}

bool Knot::IsIn(host::Bitmap& desktop, const host::Picture& picture) const {
  const RECTL place = Place(desktop_), cover = Cover(desktop_);
  const auto isIn = [](const RECTL& r, LONG x, LONG y) {
    return x >= r.left && x < r.right && y >= r.top && y < r.bottom;
  };
  uint32_t changed = 0, inside = 0;
  for (LONG y = 0; y < desktop_.cy; ++y)
    for (LONG x = 0; x < desktop_.cx; ++x) {
      const bool isSame = host::NarrowColour(picture.At(x, y)) == (desktop.Pixel(x, y) & 0xFFFFFF);
      // Outside the window and under its cover the picture must equal the desktop exactly; one
      // other pixel is enough to fail.
      if (!isIn(place, x, y) || isIn(cover, x, y)) {
        if (!isSame) return false;
        continue;
      }
      ++inside;
      changed += !isSame;
    }
  // In the visible part a few pixels may match the desktop by chance. On 1024 by 768 it has 320 *
  // 270 - 180 * 200 = 50400 pixels, of which more than 49896 must have changed. With none in view
  // the answer is false.
  return changed > inside * 99 / 100;
}
