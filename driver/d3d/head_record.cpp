/*
 * Keeps for each head of an adapter a map from DirectDraw locals to the records it owns. Init
 * makes the head's record once; Create needs that and the device lock. Cleanup frees all of it,
 * but only with the last pdev on the head.
 */
#include "driver/d3d/head_record.h"

#include "driver/core/device_lock.h"
#include "driver/d3d/contexts.h"

D3dLocalRecord* D3dLocalRecordFind(D3dHeadRecord* head, DD_DIRECTDRAW_LOCAL* local) {
  D3dLocalRecord** record = head->locals.Find(local);
  return record ? *record : nullptr;
}

D3dLocalRecord* D3dLocalRecordCreate(CPdev* pdev, DD_DIRECTDRAW_LOCAL* local) {
  DevLockExpect(pdev->adapter);
  D3dHeadRecord* head = pdev->adapter->direct3d[pdev->headIndex];
  if (D3dLocalRecord* record = D3dLocalRecordFind(head, local)) return record;
  auto* record = new D3dLocalRecord(pdev->adapter, pdev->headIndex);
  // A null from `new` is returned as it is. If the map can't take the record, nobody would own it,
  // so it is deleted here.
  if (!record || head->locals.Set(local, record)) return record;
  delete record;
  return nullptr;
}

void D3dLocalRecordRemove(D3dHeadRecord* head, DD_DIRECTDRAW_LOCAL* local) {
  D3dLocalRecord* record = D3dLocalRecordFind(head, local);
  if (!record) return;
  head->locals.Erase(local);
  delete record;
}

BOOL D3dHandleTablesModuleInit(CPdev* pdev) {
  D3dHeadRecord*& head = pdev->adapter->direct3d[pdev->headIndex];
  if (!head) head = new D3dHeadRecord;
  return head != nullptr;
}

void D3dHandleTablesModuleCleanup(CPdev* pdev) {
  if (!IsOnlyPdevOnHead(pdev)) return;
  CAdapter* adapter = pdev->adapter;
  CDevLockGuard lock(adapter);
  D3dHeadRecord*& head = adapter->direct3d[pdev->headIndex];
  if (!head) return;
  for (auto& [local, record] : head->locals) delete record;
  D3dContextsClose(pdev);
  delete head;
  head = nullptr;
}
