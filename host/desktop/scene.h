// A picture of a desktop, in the calls that applications make.
#pragma once

#include "host/engine/engine.h"

// Wallpaper, overlapping windows and icons; everything keeps its place in desktops of any size.
void DrawScene(host::Display& display, SURFOBJ& target);
