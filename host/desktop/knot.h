// A knot that turns in a window, lit and textured by OpenGL. Another window lies over a part of it.
#pragma once

#include "host/board/heads.h"
#include "host/client/gl_program.h"
#include "host/engine/drawing.h"

class Knot {
 public:
  Knot(host::Driver& driver, host::Display& display);
  // False when the driver has no OpenGL.
  bool Start();
  // Draws the next frame and has it shown.
  bool Play();
  // The desktop around the window shows what was there before, and the window nothing of it.
  bool IsIn(host::Bitmap& desktop, const host::Picture& picture) const;

 private:
  host::GlCommands Look() const;
  bool DrawFrame();
  void MakeMesh();

  host::GlProgram program_;
  const SIZEL desktop_;
  struct Vertex { float x, y, z, normalX, normalY, normalZ, u, v; };
  std::vector<Vertex> strips_;
  uint32_t frame_ = 0;
};
