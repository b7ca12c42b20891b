// A picture of a desktop, in the calls that applications make.
#pragma once

#include "host/engine/drawing.h"

// Wallpaper, overlapping windows and icons; everything keeps its place in desktops of any size.
void DrawScene(host::Display& display, SURFOBJ& target);

// An arrow with its tip as the hot spot.
class Arrow {
 public:
  Arrow();
  // The driver shows it. False: that is up to the graphics engine.
  bool Show(host::Driver& driver, host::Display& display, POINTL at);
  // As a part of the picture.
  void Draw(SURFOBJ& target, POINTL at);

 private:
  host::Bitmap mask_;
};
