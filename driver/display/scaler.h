// What the display needs of the back-end scaler, which stretches a surface over an output.
// NOT DONE: there is none until the video subsystem exists, and a configuration goes on without it.
#pragma once

#include "driver/display/surface_plan.h"

class CBackEndScaler;

struct ScalerParameters {
  uint32_t mode;  // type bit of the configuration, or 65535
  int32_t head;
  uint32_t refresh;
  uint32_t outputKind;
  const RECTL* destination;  // null: as large as the source
  uint32_t pipe;
};

// Null when none is free.
inline CBackEndScaler* ScalerAlloc(MiniportShared*) { return nullptr; }
inline void ScalerFree(MiniportShared*, CBackEndScaler*) {}
inline BOOL ScalerSetEnabled(BOOL, CPdev*, CBackEndScaler*) { return FALSE; }
inline int32_t ScalerOutputPipe(const ScalerObject*) { return -1; }  // of the board's active one
inline BOOL ScalerSetParams(CBackEndScaler*, const ScalerParameters&) { return FALSE; }
inline void ScalerSetZoom(CBackEndScaler*, uint32_t, uint32_t) {}
inline void ScalerSetSource(CBackEndScaler*, const RECTL&) {}
// Where the picture appears on the desktop, what is shown of the source, and the source's size. FALSE when it scales none.
inline BOOL ScalerGetRects(const CBackEndScaler*, RECTL*, RECTL*, SIZEL*) { return FALSE; }
