/*
 * Keeps a fixed set of lists of register writes: RegListNext hands out a list, RegListOpen readies
 * it and RegListAppend fills it. A buffer is made when its list is first opened and survives
 * RegListResetAll; RegListReleaseAll gives it back.
 */
#include "driver/chip/write_list.h"

#include <iterator>

#include "driver/core/requests.h"

void RegListSetInit(RegWriteListSet* set) {
  *set = {};
  for (RegWriteList& list : set->lists) list.patchRegister1 = list.patchRegister2 = RegWriteList::kNone;
}

RegWriteList* RegListNext(RegWriteListSet* set) {
  return set->used < std::size(set->lists) ? &set->lists[set->used++] : nullptr;
}

BOOL RegListOpen(RegWriteList* list, CPdev* pdev, uint32_t kind, uint32_t callerWord, uint32_t patchRegister1,
                 uint32_t patchRegister2) {
  list->kind = kind;
  list->callerWord = callerWord;
  list->patchRegister1 = patchRegister1;
  list->patchRegister2 = patchRegister2;
  list->reserved7 = list->reserved9 = RegWriteList::kNone;
  // Kind 0 closes a list: count and state stay as they are until the next opening, and no memory
  // is needed, so this can't fail.
  if (kind == 0) return TRUE;

  if (!list->buffer)
    list->buffer = static_cast<RegisterValue*>(MiniportAllocMemory(pdev, RegWriteList::kRoom * sizeof(RegisterValue)));
  // After a failure the list still counts as used, and RegListAppend refuses it for want of a
  // buffer.
  if (!list->buffer) return FALSE;
  list->state = list->reserved2 = list->count = 0;
  return TRUE;
}

BOOL RegListAppend(RegWriteList* list, uint32_t offset, uint32_t value) {
  // The last pair of the buffer stays free.
  if (!list->buffer || list->count >= RegWriteList::kRoom - 1) return FALSE;
  list->buffer[list->count++] = {offset, value};
  return TRUE;
}

void RegListResetAll(RegWriteListSet* set, CPdev* pdev) {
  for (; set->used; --set->used)
    RegListOpen(&set->lists[set->used - 1], pdev, 0, 0, RegWriteList::kNone, RegWriteList::kNone);
}

void RegListReleaseAll(RegWriteListSet* set, CPdev* pdev) {
  // A list that was reset isn't in use any more, but still has its buffer.
  for (RegWriteList& list : set->lists) {
    if (!list.buffer) continue;
    MiniportFreeMemory(pdev, list.buffer);
    list.buffer = nullptr;
    list.state = 0;
  }
  set->used = 0;
}
