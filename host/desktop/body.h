// A body that turns in fog, lit and textured: on the left by Direct3D's fixed functions, on the right by shaders.
#pragma once

#include "host/board/board.h"
#include "host/engine/direct3d.h"

class Body {
 public:
  explicit Body(host::Display& display) : directDraw_(display, process_) {}
  // Without a context there is no Direct3D.
  bool Start();
  // Draws the next frame and has it shown. False when the driver refuses.
  bool Play();
  // How many pixels of the screen's left half look otherwise than those of the right one. Edges may.
  static uint32_t Differences(const host::Picture& picture);

 private:
  void MakeMesh();
  bool MakeTexture();
  // What both halves have, and what makes each.
  host::D3dCommands Both() const;
  host::D3dCommands ByFunctions() const;
  host::D3dCommands ByShaders() const;
  host::D3dCommands Draw() const;

  host::Process process_;
  host::DirectDraw directDraw_;
  std::shared_ptr<host::DrawSurface> screen_, depth_, texture_;
  std::shared_ptr<host::D3dBuffer> vertices_, indices_;
  uint32_t vertexCount_ = 0, triangles_ = 0;
  std::unique_ptr<host::D3dContext> context_;
  uint32_t frame_ = 0;
};
