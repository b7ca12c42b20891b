// NOT DONE: entries and callbacks whose subsystems don't exist yet. Each one answers as it would on a device without a
// surface. An entry leaves this file with the subsystem that serves it.
#include "driver/core/entries.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/dd_driver.h"
#include "driver/ddvideo/driver_info.h"
#include "driver/display/display_users.h"
#include "driver/draw2d/draw_context.h"
#include "driver/ring/renamable_buffer.h"
#include "driver/state/engine_users.h"
#include "driver/surface/surface_users.h"

// ---- Those who draw with the engines, and those who use surfaces ---------------------------------------------------

void SurfaceViewClearLinkedFlag(CSurfaceView*, uint32_t) {}

