// What DirectDraw asks a device about itself.
#pragma once

#include "platform/ddraw.h"

DWORD DDICALL DdGetDriverInfo(DD_GETDRIVERINFODATA* data);
DWORD DDICALL DdSetExclusiveMode(DD_SETEXCLUSIVEMODEDATA* data);
