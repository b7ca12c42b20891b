// The types of display configuration.
#pragma once

#include "driver/display/configs/display_config.h"

class CHeadViewSet;

// A configuration of the type with the parameters that the head has stored. Null for a type that doesn't exist, and
// when memory is refused.
CDisplayConfig* DisplayConfigNew(uint32_t type, CDisplayHead* head, CHeadViewSet* views);

// The same by family; null for a type of another one.
CDisplayConfig* DesktopConfigNew(uint32_t type, CDisplayHead* head);
CDisplayConfig* ViewConfigNew(uint32_t type, CDisplayHead* head, CHeadViewSet* views);
CDisplayConfig* DefaultModesConfigNew(CDisplayHead* head);
CDisplayConfig* TimingConfigNew(CDisplayHead* head);
CDisplayConfig* ColourBarsConfigNew(CDisplayHead* head);
