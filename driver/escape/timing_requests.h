// Utilities ask how an output shows a mode, and try timings of their own.
#pragma once

#include "driver/escape/utility_service.h"

// By the head that the request came to.
uint32_t ReadOutputOption(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t MonitorMode(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t TryModeTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t TimingOfMode(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t TimingOfRate(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t SetMonitorTimings(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t TrySizeTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);

// Of the mode that is shown.
uint32_t TryTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t SetTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t AdjustedTiming(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
