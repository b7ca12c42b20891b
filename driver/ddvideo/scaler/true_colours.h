// The picture of a desktop of 8 bits in true colours: filters mix colours, and not places in a palette.
#pragma once

#include "driver/surface/blit3d.h"

// Null without memory.
CSurface* TrueColourSurface(CPdev* device, uint32_t width, uint32_t height);

class CTrueColours {
 public:
  CTrueColours() = default;
  CTrueColours(const CTrueColours&) = delete;
  CTrueColours& operator=(const CTrueColours&) = delete;

  // Gets memory for desktops like this one. It may have to be taken from others.
  BOOL Prepare(CPdev* device, const CSurface* desktop);
  BOOL IsFor(const CSurface* desktop) const {
    return picture_ && picture_->width == desktop->width && picture_->height == desktop->height;
  }
  BOOL Load(const VIDEO_CLUTDATA* colours, BOOL isGrey);
  // Null: nothing was drawn.
  CSurface* Convert(CSurface* desktop, const RECTL& part);
  void Release();

 private:
  CSurface* picture_ = nullptr;
  CSurface* palette_ = nullptr;
  CSurface* black_ = nullptr;  // in the places of tables that aren't needed
  CHandlerTexSet textures_;
  CHandlerStageProgram program_;
};
