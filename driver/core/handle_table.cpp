/*
 * Copies client records: a clone gets a buffer of its own, while a data copy fills the buffer that
 * the destination already has.
 */
#include "driver/core/handle_table.h"

ClientRecord* ClientRecordClone(const ClientRecord* record) {
  auto* copy = new ClientRecord;
  if (!copy) return nullptr;
  __builtin_memcpy(copy->description, record->description, sizeof(copy->description));
  if (!record->data) return copy;
  copy->data = static_cast<uint8_t*>(DevAlloc(record->dataBytes));
  if (!copy->data) {
    // ownsData is still 0 here, so the destructor frees no data.
    delete copy;
    return nullptr;
  }
  copy->dataBytes = record->dataBytes;
  copy->ownsData = 1;
  __builtin_memcpy(copy->data, record->data, record->dataBytes);
  return copy;
}

BOOL ClientRecordCopyData(ClientRecord* to, const ClientRecord* from) {
  if (!to->data || !from->data || to->dataBytes < from->dataBytes) return FALSE;
  __builtin_memcpy(to->data, from->data, from->dataBytes);
  return TRUE;
}
