// What the driver's vertex programs hand on is what the board needs to draw.
#include <gtest/gtest.h>

#include <cmath>

#include "tests/host/primitives.h"
#include "tests/shaders/composed.h"

// A chequered floor that passes under the camera and ends far away.
TEST(ComposedPrograms, DrawAFloorInPerspective) {
  constexpr uint32_t kSide = 64, kSquares = 8, kPitch = 32;
  constexpr float kNear = 0.5f, kFar = 50, kHeight = 1, kWidth = 10, kStart = -5, kEnd = 40;
  composed::State state;
  state.viewport.width = state.viewport.height = kSide;
  // Depth runs from 0 at kNear to 1 at kFar after the division by w, which is z itself here: at z
  // = 50, (50 - 0.5) * 50 / 49.5 / 50 = 1.
  const float depth = kFar / (kFar - kNear);
  state.projection = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, depth, 1}, {0, 0, -kNear * depth, 0}}};
  state.stages = {composed::Stage{}};

  host::Board board({});
  Primitives primitives(board, true);
  std::vector<uint32_t> picture(kSide * kSide), texture(kSquares * kPitch);
  // Each texel differs from the others and from the 0 of an untouched pixel, so a pixel's value
  // tells which texel it came from.
  for (uint32_t i = 0; i < texture.size(); ++i) texture[i] = 0xFF000001 + i;
  primitives.DrawInto(picture, kSide);
  primitives.Texture(texture, kSquares, 0x40101);
  primitives.Constants(352, {{kSide / 2, -float(kSide) / 2, 1, 1}, {kSide / 2, kSide / 2, 0, kSide}});
  primitives.Set(
      {{kPktControl, 0xC4 | kControlClip}, {kPktClipTopLeft, 0}, {kPktClipBottomRight, kSide << 16 | kSide}});

  // The near corners lie at z = -5, behind the camera. Their w is negative, so the triangles have
  // to be clipped before the division.
  auto corner = [&](bool isRight, bool isFar) {
    composed::Vertex vertex;
    vertex.position = {isRight ? kWidth : -kWidth, -kHeight, isFar ? kEnd : kStart, 1};
    vertex.coordinates[0] = {float(isRight), float(isFar), 0, 1};
    return vertex;
  };
  const composed::Triangle halves[] = {{corner(false, false), corner(false, true), corner(true, false)},
                                       {corner(true, false), corner(false, true), corner(true, true)}};
  for (const composed::Triangle& half : halves) {
    const host::DrawnTriangle outputs = composed::Draw(state, half);
    std::vector<Primitives::Vertex> vertices;
    for (const auto& o : outputs) {
      vertices.push_back({o[0], o[1], o[2], {o[3], o[4], o[5], o[6]}, {0, 0, 0, 1}, o[11]});
    }
    primitives.Draw(Primitives::kTriangles, vertices);
  }

  uint32_t seen = 0;
  for (uint32_t y = 0; y < kSide; ++y)
    for (uint32_t x = 0; x < kSide; ++x) {
      // Where the pixel's ray meets the floor. Corners lie on sixteenths of pixels: nothing near an edge counts.
      const float down = (y + 1 / 64.f) / (kSide / 2) - 1, right = (x + 1 / 64.f) / (kSide / 2) - 1;
      // A ray falls by down for each unit forward. Pixel (48, 48) has down and right of about 0.5,
      // so it meets the floor at distance 2 and x = 1: s is 4.4, t is 1.24, and texel 1 * 32 + 4
      // is expected.
      const float distance = kHeight / down;
      const float s = (right * distance / kWidth + 1) / 2 * kSquares,
                  t = (distance - kStart) / (kEnd - kStart) * kSquares;
      const bool isFloor = down > 0 && distance < kEnd && s > 0 && s < kSquares;
      auto isNearEdge = [](float at) { return std::abs(at - std::round(at)) < 0.1f; };
      // Around the horizon the distance grows without bound. Above it s and t mean nothing, so
      // texel edges count only below.
      if (std::abs(down) < 0.1f || (down > 0 && (isNearEdge(s) || isNearEdge(t)))) continue;
      ASSERT_EQ(picture[y * kSide + x], isFloor ? texture[uint32_t(t) * kPitch + uint32_t(s)] : 0) << x << ", " << y;
      seen += isFloor;
    }
  // Guards against a picture in which nearly all floor pixels were skipped.
  EXPECT_GT(seen, 500u);
}
