// A camera on the board's video port, and the program that shows what it sees.
#pragma once

#include "host/board/board.h"
#include "host/engine/video_port.h"

class Camera {
 public:
  Camera(host::Board& board, host::Display& display);
  ~Camera() { board_.Plug({}); }
  // Shows so many fields; the last one stays. False when the driver has no port or no overlay.
  bool Play(uint32_t fields);
  // The last field, or the one before it when the last came too late.
  bool IsIn(const host::Picture& picture) const { return Shows(picture, last_) || Shows(picture, last_ - 1); }

 private:
  static bool Shows(const host::Picture& picture, uint32_t field);

  host::Board& board_;
  host::Process process_;
  host::DirectDraw directDraw_;
  std::shared_ptr<host::DrawSurface> screen_, film_;
  uint32_t last_ = 0;
};
