#include "driver/d3dbackend/engine_codes.h"
#include "driver/d3dbackend/render_targets.h"
