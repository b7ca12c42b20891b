// Objects by the small numbers by which Direct3D programs know them. Under the device lock.
#pragma once

#include "driver/core/node_list.h"
#include "driver/d3dbackend/surface_view.h"
#include "platform/ddraw.h"

// Owns its objects. Handle 0 is none.
template <class T>
struct CHandleTable : DevObject {
  static constexpr uint32_t kMostSlots = 0x100000;  // programs choose handles, and can't have all memory by that

  explicit CHandleTable(uint32_t growth = 64) : growth(growth ? growth : 64) {}
  ~CHandleTable() { HandleTableDestroy(this); }
  CHandleTable(const CHandleTable&) = delete;
  CHandleTable& operator=(const CHandleTable&) = delete;

  T* operator[](uint32_t handle) const { return handle < capacity ? slots[handle] : nullptr; }

  T** slots = nullptr;
  uint32_t* taken = nullptr;  // a bit for each slot, behind them: free ones are found 32 at a time
  uint32_t growth;  // the first one's
  uint32_t count = 0;
  uint32_t capacity = 0;
  uint32_t freeHint = 1;  // none below it is free
};

// FALSE, and the table is unchanged, when there is no memory or the table would be too large.
template <class T>
BOOL GrowHandleTable(CHandleTable<T>* table, uint32_t more) {
  if (!table->capacity) more = table->growth;
  if (more > table->kMostSlots - table->capacity) return FALSE;
  const uint32_t capacity = table->capacity + more;
  T** grown = static_cast<T**>(DevAlloc(capacity * sizeof(T*) + (capacity + 31) / 32 * sizeof(uint32_t)));
  if (!grown) return FALSE;
  auto* taken = reinterpret_cast<uint32_t*>(grown + capacity);
  taken[0] = 1;  // handle 0 is none
  if (table->capacity) {
    __builtin_memcpy(grown, table->slots, table->capacity * sizeof(T*));
    __builtin_memcpy(taken, table->taken, (table->capacity + 31) / 32 * sizeof(uint32_t));
  }
  DevFree(table->slots);
  table->slots = grown;
  table->taken = taken;
  table->capacity = capacity;
  return TRUE;
}

// The lowest free handle. May be the capacity.
template <class T>
uint32_t HandleTableNextFree(CHandleTable<T>* table) {
  if (!(*table)[table->freeHint]) return table->freeHint;
  const uint32_t words = (table->capacity + 31) / 32;
  uint32_t word = table->freeHint / 32;
  while (word < words && !~table->taken[word]) ++word;
  return table->freeHint = word < words ? word * 32 + __builtin_ctz(~table->taken[word]) : table->capacity;
}

// Answers the handle, or 0 when the object has no place. A slot that is taken keeps its object: the caller still owns
// his.
template <class T>
uint32_t HandleTableSetAt(CHandleTable<T>* table, T* object, uint32_t handle) {
  if (!object || !handle) return 0;
  if ((*table)[handle]) return handle;
  if (handle >= table->kMostSlots) return 0;
  while (handle >= table->capacity)
    if (!GrowHandleTable(table, table->capacity)) return 0;
  table->slots[handle] = object;
  table->taken[handle / 32] |= 1u << handle % 32;
  ++table->count;
  return handle;
}

template <class T>
uint32_t HandleTableInsert(CHandleTable<T>* table, T* object) {
  return HandleTableSetAt(table, object, HandleTableNextFree(table));
}

// Takes the object out without deleting it.
template <class T>
T* HandleTableTake(CHandleTable<T>* table, uint32_t handle) {
  T* object = (*table)[handle];
  if (!object) return nullptr;
  table->slots[handle] = nullptr;
  table->taken[handle / 32] &= ~(1u << handle % 32);
  --table->count;
  if (handle < table->freeHint) table->freeHint = handle;
  return object;
}

template <class T>
void HandleTableRemove(CHandleTable<T>* table, uint32_t handle) { delete HandleTableTake(table, handle); }

template <class T>
void HandleTableDestroyAll(CHandleTable<T>* table) {
  for (uint32_t i = 1; i < table->capacity && table->count; ++i) HandleTableRemove(table, i);
}
template <class T>
void HandleTableDestroy(CHandleTable<T>* table) {
  HandleTableDestroyAll(table);
  DevFree(table->slots);
  table->slots = nullptr;
  table->capacity = 0;
  table->freeHint = 1;
}

// ---- Views ----------------------------------------------------------------------------------------------------------

// Who has handles of views in his state.
class ViewUser {
 public:
  // Its handle names something new, or other memory.
  virtual void ViewChanged(CSurfaceView* view) = 0;
  // What it describes goes, but still has its memory.
  virtual void ViewGone(CSurfaceView* view) = 0;
  // From now on no handle means anything.
  virtual void RecordGone() = 0;

  ViewUser* previous = nullptr;
  ViewUser* next = nullptr;

 protected:
  ~ViewUser() = default;
};

// What a program's DirectDraw object has announced.
struct D3dLocalRecord : DevObject {
  D3dLocalRecord(CAdapter* adapter, uint32_t head) : adapter(adapter), head(head) {}
  // Its users live on.
  ~D3dLocalRecord();
  D3dLocalRecord(const D3dLocalRecord&) = delete;
  D3dLocalRecord& operator=(const D3dLocalRecord&) = delete;

  CAdapter* adapter;
  uint32_t head;
  CHandleTable<CSurfaceView> views[kViewKinds];
  ViewUser* first = nullptr;  // list of users
  ViewUser* last = nullptr;
};

// Null for handles that mean nothing, also of a program whose DirectDraw object has gone.
inline CSurfaceView* D3dFindView(const D3dLocalRecord* record, uint32_t kind, uint32_t handle) {
  return record && kind < kViewKinds ? record->views[kind][handle] : nullptr;
}

// The view of the handle, which describes nothing yet when it is new. Null: there is no memory.
CSurfaceView* D3dViewFindOrCreate(D3dLocalRecord* record, ViewKind kind, uint32_t handle);
void D3dHandleDestroy(D3dLocalRecord* record, uint32_t kind, uint32_t handle);
