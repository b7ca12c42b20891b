// Attaching to the blocks that the miniport lends, and the miniport handles of the heads.
#pragma once

#include "driver/core/pdev.h"

BOOL MiniportAttachShared(CPdev* pdev);
void MiniportDetachShared(CPdev* pdev);
// With the driver's end: the next miniport chooses anew.
void ForgetAttachWord();
BOOL PdevLoadChipFlags(CPdev* pdev);

// The code that requests carry for a head.
uint32_t HeadIndexToCode(uint32_t headIndex);

// The head's handle, or that of the first head present for kAnyHead. Null when there is none.
inline constexpr uint32_t kAnyHead = 0xFFFFFFFF;
HANDLE* HeadHandleForIndex(CAdapter* adapter, uint32_t index);

BOOL HeadHandleModuleInit(CPdev* pdev);
void HeadHandleModuleCleanup(CPdev* pdev);
