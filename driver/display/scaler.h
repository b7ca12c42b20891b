// What the display needs of the back-end scaler, which stretches a desktop or another picture over an output. It lies
// higher, where surfaces are blitted. All of it runs under the device lock.
#pragma once

#include "driver/core/pdev.h"

class CBackEndScaler;

struct ScalerParameters {
  int32_t head;  // whose desktop is shown; -1: none
  uint32_t refresh;
  uint32_t outputKind;
  const RECTL* destination;  // null: the whole output
  uint32_t pipe;
  SIZEL size;      // of the output
  uint32_t depth;  // of its pixels, or a SurfaceDepth
  BOOL keepsAspect;
  uint32_t rotation;  // quarter turns
};

// Null when none is free.
CBackEndScaler* ScalerAlloc(MiniportShared* shared);
void ScalerFree(MiniportShared* shared, CBackEndScaler* scaler);
// `pdev` is the device of the output's head. FALSE: the output goes on showing what it showed.
BOOL ScalerSetEnabled(BOOL on, CPdev* pdev, CBackEndScaler* scaler);
inline int32_t ScalerOutputPipe(const ScalerObject* active) { return active ? static_cast<int32_t>(active->pipe) : -1; }
// FALSE: nothing can be shown so.
BOOL ScalerSetParams(CBackEndScaler* scaler, const ScalerParameters& parameters);
// The output enlarges by these factors itself, so the scaler draws a smaller picture.
void ScalerSetZoom(CBackEndScaler* scaler, uint32_t x, uint32_t y);
// Sets the part of the desktop that is shown. Before the first call that is all of it.
void ScalerSetSource(CBackEndScaler* scaler, const RECTL& view);
// A picture that is shown in place of a desktop: rectangles, each over the ones before.
struct ScalerRectangle { RECTL area; uint32_t colour; };
void ScalerSetPicture(CBackEndScaler* scaler, SIZEL size, const ScalerRectangle* rectangles, uint32_t count);
// Whether the colours of an 8-bit desktop are shown as greys.
void ScalerSetGrey(CBackEndScaler* scaler, BOOL on);
// Where the picture appears on the output, what is shown of the source, and the source's size. FALSE when it shows
// none.
BOOL HeadScalerRects(const CBackEndScaler* scaler, RECTL* place, RECTL* source, SIZEL* whole);
