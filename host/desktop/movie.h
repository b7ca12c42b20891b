// A film that the board decodes, with a subtitle, in a window of the desktop.
#pragma once

#include "host/board/board.h"
#include "host/engine/drawing.h"
#include "host/engine/film_player.h"

class Movie {
 public:
  explicit Movie(host::Display& display) : display_(display), directDraw_(display, process_) {}
  // False when the driver has no decoder.
  bool Start();
  // Decodes the next frame and has it shown. False when the driver refuses.
  bool Play();
  // How many pixels of the window look otherwise than the film was before it was coded.
  uint32_t Differences(const host::Picture& picture) const;

 private:
  void Write(std::u16string_view text);

  host::Display& display_;
  host::Process process_;
  host::DirectDraw directDraw_;
  std::shared_ptr<host::DrawSurface> screen_;
  std::unique_ptr<host::FilmPlayer> player_;
  std::vector<uint32_t> subtitle_;
  int frame_ = -1;
};
