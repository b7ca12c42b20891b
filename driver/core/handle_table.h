// Objects by the handles that clients choose for them, and the records from which clients' resources are made again.
#pragma once

#include "driver/core/containers.h"

// A slot is empty, holds an object, or is reserved for one that is still to come.
template <class T>
using HandleTable = DevVector<T*>;

template <class T>
T* HandleReserved() {
  return reinterpret_cast<T*>(0xDEADBEEF);
}

// The object behind the handle; null for an empty or reserved slot and behind the table's end.
template <class T>
T* HandleSlotGet(const HandleTable<T>* table, uint32_t i) {
  return i < table->Size() && (*table)[i] != HandleReserved<T>() ? (*table)[i] : nullptr;
}

template <class T>
void HandleSlotSet(HandleTable<T>* table, uint32_t i, T* object) {
  if (i < table->Size()) (*table)[i] = object;
}

template <class T>
void HandleSlotClear(HandleTable<T>* table, uint32_t i) {
  if (i < table->Size()) (*table)[i] = nullptr;
}

// Grows the table to `count` slots that hold `fill`, or drops its tail. FALSE when memory is refused.
template <class T>
BOOL HandleTableResize(HandleTable<T>* table, uint32_t count, T* fill) {
  return table->Resize(count, fill);
}

// FALSE, and the table is unchanged, when the slot is taken or the table can't grow that far.
template <class T>
BOOL HandleSlotInsert(HandleTable<T>* table, T* object, uint32_t i) {
  if (i == 0xFFFFFFFF) return FALSE;
  if (i >= table->Size() && !table->Resize(i + 1, nullptr)) return FALSE;
  if ((*table)[i]) return FALSE;
  (*table)[i] = object;
  return TRUE;
}

// Calls `call` (object, pdev) for every object but that of handle 0.
template <class T>
void HandleTableForEach(const HandleTable<T>* table, auto call, CPdev* pdev) {
  for (uint32_t i = 1; i < table->Size(); ++i)
    if (T* object = HandleSlotGet(table, i)) call(object, pdev);
}

template <class T>
void HandleTableDestroyAll(HandleTable<T>* table) {
  for (uint32_t i = 0; i < table->Size(); ++i) delete HandleSlotGet(table, i);
  table->Clear();
}

struct ClientRecord : DevObject {
  ClientRecord() = default;
  ~ClientRecord() {
    if (ownsData) DevFree(data);
  }
  ClientRecord(const ClientRecord&) = delete;
  ClientRecord& operator=(const ClientRecord&) = delete;

  uint32_t description[11] = {};
  uint8_t* data = nullptr;
  uint32_t dataBytes = 0;
  uint32_t ownsData = 0;
};

// A copy with data of its own, or null.
ClientRecord* ClientRecordClone(const ClientRecord* record);
// FALSE when either has no data, or the destination has no room for all of it.
BOOL ClientRecordCopyData(ClientRecord* to, const ClientRecord* from);
