// Brings the mode of a device to its head.
#pragma once

#include "driver/display/configs/surface_plan.h"
#include "driver/display/display_head.h"

// Under the device lock and the hardware-access guard. After a refused trial the head is as before.
BOOL DisplayModeSet(CPdev* pdev);
BOOL HeadTrialMode(CPdev* pdev, ModeRecord* mode, OutputRecord (*outputs)[4], uint32_t refresh);
// Mode and outputs come back as they were configured.
BOOL HeadApplyBaseMode(CPdev* pdev, CDisplayHead* head, ModeRecord* mode, OutputRecord (*outputs)[4], uint32_t refresh);

// The surfaces that the device's mode takes.
BOOL PrimaryPlanQuery(CPdev* pdev, CDisplaySurfacePlan* plan);
// The device's mode as its outputs show it, which may be turned or have another pixel format.
BOOL ShownModeQuery(CPdev* pdev, ModeRecord* mode);

// The part of a desktop over several outputs that they really show: without the gaps between them.
uint32_t DisplayWidthLessBorders(CPdev* pdev, const CDisplayHead* head, uint32_t width);
uint32_t DisplayHeightLessBorders(CPdev* pdev, const CDisplayHead* head, uint32_t height);
