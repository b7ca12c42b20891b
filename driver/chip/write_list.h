// Register writes that are recorded for the miniport in place of being carried out.
#pragma once

#include "driver/core/pdev.h"

void RegListSetInit(RegWriteListSet* set);
// Null when all are in use.
RegWriteList* RegListNext(RegWriteListSet* set);
BOOL RegListOpen(RegWriteList* list, CPdev* pdev, uint32_t kind, uint32_t callerWord, uint32_t patchRegister1,
                 uint32_t patchRegister2);
BOOL RegListAppend(RegWriteList* list, uint32_t offset, uint32_t value);
// Both end the use of every list; the first keeps the buffers for the next use.
void RegListResetAll(RegWriteListSet* set, CPdev* pdev);
void RegListReleaseAll(RegWriteListSet* set, CPdev* pdev);
