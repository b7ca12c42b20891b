// Applications that draw with DirectDraw.
#pragma once

#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "host/engine/windows.h"

// A ball that bounces in a window of the desktop. Another window covers it in part.
class Film {
 public:
  explicit Film(host::Display& display);
  // False when the driver gives no surfaces.
  bool Play(uint32_t frames);
  // Its last frame, as a part of the picture.
  void Draw(SURFOBJ& target) const;

 private:
  POINTL Ball() const;

  host::Display& display_;
  host::Window window_;
  host::Process process_;
  uint32_t frame_ = 0;
};

// A game that has the whole screen for itself, in three buffers.
class Game {
 public:
  explicit Game(host::Display& display) : display_(display), directDraw_(display, process_) {}
  bool Play(uint32_t frames);  // the last one stays until the game ends
  std::unique_ptr<host::Bitmap> LastFrame() const;

 private:
  host::Display& display_;
  host::Process process_;
  host::DirectDraw directDraw_;
  std::shared_ptr<host::DrawSurface> screen_;
  uint32_t frame_ = 0;
};
