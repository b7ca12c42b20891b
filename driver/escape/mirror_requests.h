// Utilities say which films the second output shows.
#pragma once

#include "driver/escape/utility_service.h"

uint32_t ShowNextFilm(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t FollowProcess(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
uint32_t ChooseMirrorOptions(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
// Which application is asked for, and where its windows are.
uint32_t FindFilmWindows(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply);
