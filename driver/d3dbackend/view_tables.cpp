/*
 * Finds, creates and destroys a record's views by kind and handle, and passes changes of a view on
 * to the users in the record's list.
 */
#include "driver/d3dbackend/view_tables.h"

#include "driver/core/device_lock.h"
#include "driver/d3dbackend/render_targets.h"

D3dLocalRecord::~D3dLocalRecord() {
  DevLockExpect(adapter);
  // Their state names views by handles, so nobody needs to hear of each one.
  while (ViewUser* user = first) {
    // Taken off the list first, so the loop advances and the user is free to go when it hears of
    // it.
    Unlink(this, user);
    user->RecordGone();
  }
  for (ViewKind kind : {kViewSurface, kViewBuffer, kViewCompanion}) HandleTableDestroyAll(&views[kind]);
}

void D3dObjectNotify(CSurfaceView* view) {
  if (!view || !view->record) return;
  for (ViewUser* user = view->record->first; user; user = user->next) user->ViewChanged(view);
}

CSurfaceView* D3dViewFindOrCreate(D3dLocalRecord* record, ViewKind kind, uint32_t handle) {
  DevLockExpect(record->adapter);
  CHandleTable<CSurfaceView>& table = record->views[kind];
  if (CSurfaceView* view = table[handle]) return view;
  auto* view = new CSurfaceView(record, kind, handle);
  // Fails for handle 0, for one beyond the table's limit and without memory; the view is still
  // ours then.
  if (!view || HandleTableSetAt(&table, view, handle)) return view;
  delete view;
  return nullptr;
}

void D3dHandleDestroy(D3dLocalRecord* record, uint32_t kind, uint32_t handle) {
  DevLockExpect(record->adapter);
  if (kind < kViewKinds) HandleTableRemove(&record->views[kind], handle);
}
