// Applications fill, copy and stretch their surfaces.
#pragma once

#include "driver/surface/transfer.h"
#include "platform/ddraw.h"

// 0: not done. The request is told to those who watch the device's surfaces.
uint32_t DdBltDispatch(CPdev* pdev, XferRequest* request);
