/*
 * Feeds a computed scene, line by line, into the board's video port, shows it through an overlay,
 * and checks the desktop's picture against the same scene. The constructor plugs in the source,
 * which notes in last_ the field it has finished; Play waits on that number. SceneAt serves both
 * sides, so a change to the scene needs no change to the check.
 */
#include "host/desktop/camera.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr SIZEL kField = {360, 144};                            // of pictures with twice the lines
constexpr RECTL kPlace = {40, 6, 40 + 2 * 360, 6 + 2 * 288};    // on the desktop

// A boat under sail crosses a lake, below a sun.
host::YuvSample SceneAt(uint32_t field, int x, int y) {
  // The boat moves 3 to the right per field and starts again at 40 after 280: in field 100 it is
  // at 40 + 300 % 280 = 60. The tests below run from front to back, and the first that fits wins.
  const int boat = 40 + int(field) * 3 % 280, sunX = x - 280, sunY = y - 50;
  if (y > 185 && y < 205 && std::abs(x - boat) < 40 - (y - 185)) return {70, 100, 180};
  if (y > 90 && y <= 180 && x >= boat && x - boat < (y - 90) / 2) return {225, 128, 128};
  if (y > 110 && y <= 180 && x < boat - 3 && boat - x < (y - 110) / 2) return {170, 120, 140};
  if (y > 85 && y <= 185 && x < boat && x >= boat - 3) return {50, 120, 140};
  if (sunX * sunX + sunY * sunY < 900) return {210, 40, 160};
  if (y > 150) return {uint8_t(110 - (y - 150) / 3 + ((x + 3 * y + int(field)) / 12 % 2) * 8), 155, 105};
  return {uint8_t(130 + y / 3), uint8_t(165 - y / 8), uint8_t(105 + y / 10)};
}

}  // namespace

Camera::Camera(host::Board& board, host::Display& display) : board_(board), directDraw_(display, process_) {
  board.Plug({.columns = kField.cx, .lines = kField.cy, .period = 1300,
              .draw = [this](uint32_t field, uint32_t line, std::vector<host::YuvSample>& samples) {
                // Even fields carry the even lines of the picture, odd fields the odd ones.
                const int y = 2 * line + (field & 1);
                for (size_t x = 0; x < samples.size(); ++x) samples[x] = SceneAt(field, x, y);
                // Set at the last line only, so last_ names a field that was delivered in full.
                if (line + 1 == kField.cy) last_ = field;
              }});
}

bool Camera::Play(uint32_t fields) {
  screen_ = directDraw_.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  film_ = directDraw_.Create({.width = DWORD(kField.cx),
                              .height = DWORD(kField.cy),
                              .format = host::CodedFormat(FourCC("YUY2")),
                              .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT,
                              .backBuffers = 1});
  host::VideoPort port(directDraw_, kField);
  if (!screen_ || !film_ || port.Result() != DD_OK) return false;
  DDVIDEOPORTINFO how = {};
  // The port itself flips between the two surfaces of film_ as fields arrive.
  how.dwVPFlags = DDVP_AUTOFLIP;
  if (port.Start({film_.get(), &film_->Back()}, how) != DD_OK) return false;
  if (film_->UpdateOverlay(*screen_, kPlace, {0, 0, kField.cx, kField.cy}) != DD_OK) return false;
  while (last_ < fields) directDraw_.WaitForBlank();
  const bool isStopped = port.Stop() == DD_OK;
  for (int i = 0; i < 2; ++i) directDraw_.WaitForBlank();
  return isStopped;
}

bool Camera::Shows(const host::Picture& picture, uint32_t field) {
  constexpr int kSteps = 16;
  uint32_t others = 0;  // colours run into each other at edges
  for (LONG y = kPlace.top; y < kPlace.bottom; ++y)
    for (LONG x = kPlace.left; x < kPlace.right; ++x) {
      const host::YuvSample light = SceneAt(field, (x - kPlace.left) / 2, (y - kPlace.top) / 4 * 2 + (field & 1));
      // In the order blue, green, red, to match the shifts below. The sun's red comes to about
      // 277, hence the clamp.
      const double grey = 1.164 * (light.y - 16), colours[] = {grey + 2.018 * (light.u - 128),
                                                              grey - 0.813 * (light.v - 128) - 0.391 * (light.u - 128),
                                                              grey + 1.596 * (light.v - 128)};
      const uint32_t shown = host::NarrowColour(picture.At(x, y));
      for (uint32_t i = 0; i < 3; ++i)
        if (std::abs(int(shown >> 8 * i & 0xFF) - int(std::clamp(colours[i], 0.0, 255.0))) > kSteps) {
          ++others;
          break;
        }
    }
  // Up to 4 percent of the 720 by 576 pixels may differ.
  return others < 4 * 360 * 288 / 25;
}
