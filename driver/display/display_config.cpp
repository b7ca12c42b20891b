/*
 * Answers FALSE to a request to program the scaler, which it ignores.
 */
#include "driver/display/display_config.h"

BOOL CDisplayConfig::ProgramScaler(CBackEndScaler*) { return FALSE; }
