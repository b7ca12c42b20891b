// Puts a device in service and takes it out. Under the device lock and the hardware-access guard.
#pragma once

#include "driver/core/pdev.h"

// The first enable of a device. A failure leaves its hardware off.
BOOL PdevEnableHardware(CPdev* pdev);
// Takes both locks itself. Does nothing when the device is in that state already.
BOOL AssertModeWorker(CPdev* pdev, BOOL enable);

void PdevSetEnabled(CPdev* pdev, BOOL enabled);

// Sources of interrupts that the device asks for.
void PdevSetVsyncInterrupt(CPdev* pdev, BOOL enable);
BOOL PdevSetEventSource(CPdev* pdev, BOOL enable);
