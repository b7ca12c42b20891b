// The engine's registers, and the waits until it is idle.
#pragma once

#include "driver/core/pdev.h"
#include "platform/board.h"

// Every register write of the driver. In register mode the board's command stream is interpreted on this side.
void RegWrite(CAdapter* adapter, uint32_t offset, uint32_t value);
uint32_t RegRead(CAdapter* adapter, uint32_t offset);

// Until everything that was handed over is done, notifications included.
void EngineDrainWait(CAdapter* adapter);
void WaitBusIdle(CAdapter* adapter);

uint32_t VolumeDepthLimit(uint32_t width, uint32_t height, uint32_t bordered, uint32_t extended);

BOOL RegIoModuleInit(CPdev* pdev);
void RegIoModuleCleanup(CPdev* pdev);
