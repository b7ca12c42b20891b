// Applications that draw with DirectDraw.
#pragma once

#include "host/board/heads.h"
#include "host/engine/direct3d.h"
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
  uint32_t Process() const { return process_.Id(); }
  static float Aspect();

 private:
  POINTL Ball() const;

  host::Display& display_;
  host::Window window_;
  host::Process process_;
  uint32_t frame_ = 0;
};

// A film that the board itself lays over the desktop, wherever that has a certain colour: in the film's window.
class Cinema {
 public:
  explicit Cinema(host::Display& display);
  // False when the driver has no overlay.
  bool Play(uint32_t frames);  // the last one stays until the cinema closes
  // The last frame, and nothing where another window covers it.
  bool IsIn(const host::Picture& picture) const;

 private:
  struct Light { int32_t y, u, v; };
  Light At(LONG x, LONG y) const;

  host::Window window_;
  host::Process process_;
  host::DirectDraw directDraw_;
  std::shared_ptr<host::DrawSurface> screen_, film_;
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

// Blocks that circle on the whole screen, drawn by clears of Direct3D's alone.
class Blocks {
 public:
  explicit Blocks(host::Display& display) : directDraw_(display, process_) {}
  // Without one there is no Direct3D.
  bool Start();
  // Draws the next frame and has it shown. False when the driver refuses.
  bool Play();
  uint32_t Frame() const { return frame_; }
  static uint32_t PixelOf(SIZEL size, uint32_t frame, LONG x, LONG y);

 private:
  host::Process process_;
  host::DirectDraw directDraw_;
  std::shared_ptr<host::DrawSurface> screen_;
  std::unique_ptr<host::D3dContext> context_;
  uint32_t frame_ = 0;
};
