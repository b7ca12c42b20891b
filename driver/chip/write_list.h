// Register writes that are recorded for the miniport in place of being carried out.
#pragma once

#include "driver/core/pdev.h"

struct RegisterValue { uint32_t offset, value; };

struct RegWriteList {
  static constexpr uint32_t kRoom = 300;       // pairs that the buffer holds
  static constexpr uint32_t kNone = 0xFFFFFFFF;

  uint32_t state;
  uint32_t reserved1, reserved2;
  uint32_t count;
  RegisterValue* buffer;    // lent by the miniport; null: none yet
  uint32_t kind;            // 0: wants no buffer
  uint32_t callerWord;
  uint32_t reserved7;
  uint32_t patchRegister1;  // the miniport may replace the values of these two, or kNone
  uint32_t reserved9;
  uint32_t patchRegister2;
};
static_assert(sizeof(RegWriteList) == 11 * 4);

struct RegWriteListSet {
  RegWriteList lists[5];
  uint32_t used;
};

void RegListSetInit(RegWriteListSet* set);
// Null when all are in use.
RegWriteList* RegListNext(RegWriteListSet* set);
BOOL RegListOpen(RegWriteList* list, CPdev* pdev, uint32_t kind, uint32_t callerWord, uint32_t patchRegister1,
                 uint32_t patchRegister2);
BOOL RegListAppend(RegWriteList* list, uint32_t offset, uint32_t value);
// Both end the use of every list; the first keeps the buffers for the next use.
void RegListResetAll(RegWriteListSet* set, CPdev* pdev);
void RegListReleaseAll(RegWriteListSet* set, CPdev* pdev);
