// What DirectDraw calls for films that the board decodes or processes.
#pragma once

#include "driver/core/pdev.h"
#include "platform/video.h"

DWORD DDICALL DdGetMoCompGuids(DD_GETMOCOMPGUIDSDATA* data);
DWORD DDICALL DdGetMoCompFormats(DD_GETMOCOMPFORMATSDATA* data);
DWORD DDICALL DdCreateMoComp(DD_CREATEMOCOMPDATA* data);
DWORD DDICALL DdGetMoCompBuffInfo(DD_GETMOCOMPCOMPBUFFDATA* data);
DWORD DDICALL DdGetInternalMoCompInfo(DD_GETINTERNALMOCOMPDATA* data);
DWORD DDICALL DdBeginMoCompFrame(DD_BEGINMOCOMPFRAMEDATA* data);
DWORD DDICALL DdEndMoCompFrame(DD_ENDMOCOMPFRAMEDATA* data);
DWORD DDICALL DdRenderMoComp(DD_RENDERMOCOMPDATA* data);
DWORD DDICALL DdQueryMoCompStatus(DD_QUERYMOCOMPSTATUSDATA* data);
DWORD DDICALL DdDestroyMoComp(DD_DESTROYMOCOMPDATA* data);

// The device's memory goes: its decoder ends, and another head may have the board's. The application's object stays
// until it is destroyed.
void DxvaReleaseSurfaces(CPdev* pdev);
