/*
 * Keeps the registrations of a head and delivers broadcasts to them, by setting a user event or
 * calling a callback. A registration is a NotifyRecord on the list's records; one for a user event
 * is also linked into the driver-wide MappedEvents, so that the end of its process can find it.
 * The device lock guards the records, MappingsLock the links between mapped events. Where both are
 * needed, the device lock is taken first.
 */
#include "driver/core/notify.h"

#include "driver/core/device_lock.h"

namespace {

// Processes end on any thread, while device locks are per board: the list of mapped events has a lock of its own.
constinit uint32_t MappingsLock = 0;
// Linked through nextMapped. FindMapped and ForgetMapped take no lock themselves: their callers
// hold MappingsLock.
constinit CMappedEvent* MappedEvents = nullptr;

// The link that leads to the mapping's event; it holds null when there is none.
CMappedEvent** FindMapped(const DRIVEROBJ* mapping) {
  CMappedEvent** link = &MappedEvents;
  while (*link && (*link)->mapping != mapping) link = &(*link)->nextMapped;
  return link;
}

// Walks the links instead of the events, so the first event needs no special case. An event that
// isn't listed changes nothing.
void ForgetMapped(const CMappedEvent* event) {
  CMappedEvent** link = &MappedEvents;
  while (*link && *link != event) link = &(*link)->nextMapped;
  if (*link) *link = event->nextMapped;
}

struct NotifyRecord final : CMappedEvent {
  enum Kind : uint32_t { UserEvent = 1, Area = 2, Data = 3, Plain = 4 };

  NotifyRecord(CNotifyList* list, Kind kind, uint32_t events)
      : list(list), kind(kind), events(events & kNotifyEvents) {}
  void OnProcessEnd() override;

  CNotifyList* list;
  Kind kind;
  // The events still registered. RemoveEvents deletes the record when the last bit goes.
  uint32_t events;

  // Callbacks.
  PFN callback = nullptr;
  void* context = nullptr;

  // User events. A handle means something only inside its process.
  uint32_t key = 0;
  HANDLE userEvent = nullptr;
  HANDLE process = nullptr;
};

NotifyRecord* RecordOf(const ListNode* node) { return static_cast<NotifyRecord*>(node->payload); }

// Doesn't go through DeleteRecord, because the mapping has ended already. The record doesn't know
// its list node, hence the search.
void NotifyRecord::OnProcessEnd() {
  ListRemove(&list->records, ListFind(&list->records, this));
  delete this;
}

// The record must be off the list, or never have been on it. For callbacks EventRelease finds no
// mapping and returns at once.
void DeleteRecord(NotifyRecord* record) {
  EventRelease(record, record->list->handleType);
  delete record;
}

// Area, Data and Plain are not told apart: callback and context alone identify a registration.
auto IsCallback(PFN callback, const void* context) {
  return [=](const NotifyRecord* record) {
    return record->kind != NotifyRecord::UserEvent && record->callback == callback && record->context == context;
  };
}

// The process is captured when the test is made, so another process's equal handle value doesn't
// match.
auto IsEventOfCaller(const CNotifyList* list, uint32_t key, HANDLE userEvent) {
  return [=, process = EngGetCurrentProcessId()](const NotifyRecord* record) {
    return record->kind == NotifyRecord::UserEvent && record->process == process && record->userEvent == userEvent &&
           (list->match == NotifyMatch::Event || record->key == key);
  };
}

// One user event may have several registrations, each for events of its own.
template <class Matches>
BOOL RemoveEvents(CNotifyList* list, uint32_t events, Matches matches) {
  BOOL found = FALSE;
  for (ListNode *node = list->records.first, *next; node; node = next) {
    // Read first, because the node may be deleted below.
    next = node->next;
    NotifyRecord* record = RecordOf(node);
    if (!matches(record)) continue;
    found = TRUE;
    // A record for 0x7 that loses 0x3 stays with 0x4; one that loses 0x7 is deleted.
    record->events &= ~events;
    if (record->events) continue;
    ListRemove(&list->records, node);
    DeleteRecord(record);
  }
  return found;
}

BOOL RegisterCallback(CNotifyList* list, NotifyRecord::Kind kind, uint32_t events, PFN callback, void* context) {
  if (!callback) return FALSE;
  auto matches = IsCallback(callback, context);
  for (ListNode* node = list->records.first; node; node = node->next) {
    if (!matches(RecordOf(node))) continue;
    // The first registration keeps its kind; just the events are merged.
    RecordOf(node)->events |= events & kNotifyEvents;
    return TRUE;
  }
  auto* record = new NotifyRecord(list, kind, events);
  if (!record) return FALSE;
  record->callback = callback;
  record->context = context;
  if (ListAppend(&list->records, record)) return TRUE;
  DeleteRecord(record);
  return FALSE;
}

// A record is served once however many bits match, and gets the whole broadcast: one registered
// for 0x2 is told 0x6 when 0x6 is sent. The next node is read after the delivery, so the delivery
// must not remove the current one.
template <class Deliver>
void ForEachOf(CNotifyList* list, uint32_t events, Deliver deliver) {
  for (ListNode* node = list->records.first; node; node = node->next) {
    if (RecordOf(node)->events & events) deliver(RecordOf(node));
  }
}

void CallArea(const NotifyRecord* record, uint32_t events, const RECTL* a, const RECTL* b) {
  // With two heads, 0 and 1, this gives the other one.
  reinterpret_cast<NotifyAreaCallback>(record->callback)(events, 1 - record->list->head, a, b, record->context);
}

}  // namespace

BOOL EventMap(CMappedEvent* event, CPdev* pdev, HANDLE userEvent) {
  DevLockExpect(pdev->adapter);
  event->mapping = EngMapEvent(pdev->hdev, userEvent, &event->event, EventMapCallback, nullptr);
  if (!event->mapping) return FALSE;
  // Set before the event is linked: from then on EventMapCallback may find it and needs the
  // adapter to know which device lock to take.
  event->adapter = pdev->adapter;
  const CSharedLockGuard lock(&MappingsLock);
  event->nextMapped = MappedEvents;
  MappedEvents = event;
  // Without an event the mapping is listed all the same, and the caller must still call
  // EventRelease.
  return event->event != nullptr;
}

BOOL EventRelease(CMappedEvent* event, uint32_t handleType) {
  if (!event->mapping) return TRUE;
  bool isEnding;
  BOOL isReleased = TRUE;
  {
    const CSharedLockGuard lock(&MappingsLock);
    // Makes EventMapCallback, which also runs when the mapping is deleted below, leave the object
    // alone. The lock is dropped before that call because the callback takes it too.
    event->leaving = true;
    isEnding = event->ended;
  }
  // The event stays known until its mapping is gone. A process that ends right now then waits for the device lock, and
  // with it the mapping lives on.
  if (!isEnding) {
    isReleased = handleType == kHandleDriverObj ? EngDeleteDriverObj(event->mapping, TRUE, FALSE)
                                                : EngUnmapEvent(event->mapping);
  }
  const CSharedLockGuard lock(&MappingsLock);
  ForgetMapped(event);  // not by the mapping: another event may have that address already
  event->mapping = nullptr;
  return isReleased;
}

// Looks the mapping up twice. The first time gives the adapter and marks the event as ended;
// MappingsLock is then dropped, since waiting for the device lock while holding it could deadlock
// with EventRelease, which takes them the other way round. After the wait the event may be gone,
// so the old pointer isn't used again.
BOOL DDICALL EventMapCallback(DRIVEROBJ* mapping) {
  CAdapter* adapter = nullptr;
  {
    const CSharedLockGuard lock(&MappingsLock);
    if (CMappedEvent* event = *FindMapped(mapping)) {
      adapter = event->adapter;
      event->ended = true;
    }
  }
  if (!adapter) return TRUE;
  CDevLockGuard guard(adapter);
  // Whoever held the device lock until now may have let go of the event, or is this very thread, which does so.
  CMappedEvent* event;
  {
    const CSharedLockGuard lock(&MappingsLock);
    event = *FindMapped(mapping);
    if (event && event->leaving) event = nullptr;
    if (event) ForgetMapped(event);
  }
  // The event is unlinked by now and may delete itself here, so nothing touches it afterwards.
  if (event) event->OnProcessEnd();
  return TRUE;
}

// The list's own destructor would free just the nodes, so the records are released here first.
CNotifyList::~CNotifyList() {
  while (records.first) {
    NotifyRecord* record = RecordOf(records.first);
    ListRemove(&records, records.first);
    DeleteRecord(record);
  }
}

BOOL NotifyRegister(CNotifyList* list, uint32_t events, NotifyDataCallback callback, void* context) {
  // The callback is stored as a plain PFN; the kind tells the broadcasts which type to cast it
  // back to.
  return RegisterCallback(list, NotifyRecord::Data, events, reinterpret_cast<PFN>(callback), context);
}

BOOL NotifyRegisterArgs(CNotifyList* list, uint32_t events, NotifyAreaCallback callback, void* context) {
  return RegisterCallback(list, NotifyRecord::Area, events, reinterpret_cast<PFN>(callback), context);
}

BOOL NotifyRegisterCallback(CNotifyList* list, uint32_t events, NotifyCallback callback, void* context) {
  return RegisterCallback(list, NotifyRecord::Plain, events, reinterpret_cast<PFN>(callback), context);
}

BOOL NotifyUnregister(CNotifyList* list, uint32_t events, PFN callback, const void* context) {
  return RemoveEvents(list, events, IsCallback(callback, context));
}

BOOL NotifyRegisterEvent(CNotifyList* list, uint32_t events, CPdev* client, uint32_t key, HANDLE userEvent) {
  // An event registered for 0x3 and then for 0x2 ends up with two records, 0x1 and 0x2, so a
  // broadcast of one bit sets it once.
  NotifyUnregisterExact(list, events, key, userEvent);
  auto* record = new NotifyRecord(list, NotifyRecord::UserEvent, events);
  if (!record) return FALSE;
  record->key = key;
  record->userEvent = userEvent;
  record->process = EngGetCurrentProcessId();
  // Mapping comes first, so every user event on the list has an event to set. If either step
  // fails, DeleteRecord gives back whatever was mapped.
  if (EventMap(record, client, userEvent) && ListAppend(&list->records, record)) return TRUE;
  DeleteRecord(record);
  return FALSE;
}

BOOL NotifyUnregisterExact(CNotifyList* list, uint32_t events, uint32_t key, HANDLE userEvent) {
  return RemoveEvents(list, events, IsEventOfCaller(list, key, userEvent));
}

uint32_t NotifyBroadcast(CNotifyList* list, uint32_t events) {
  ForEachOf(list, events, [=](const NotifyRecord* record) {
    if (record->kind == NotifyRecord::UserEvent) EngSetEvent(record->event);
    if (record->kind == NotifyRecord::Area) CallArea(record, events, nullptr, nullptr);
    if (record->kind == NotifyRecord::Plain) {
      reinterpret_cast<NotifyCallback>(record->callback)(events, record->context);
    }
  });
  return 1;
}

void NotifyBroadcastArgs(CNotifyList* list, uint32_t events, const RECTL* a, const RECTL* b) {
  ForEachOf(list, events, [=](const NotifyRecord* record) {
    if (record->kind == NotifyRecord::UserEvent) EngSetEvent(record->event);
    if (record->kind == NotifyRecord::Area) CallArea(record, events, a, b);
  });
}

void NotifyBroadcastArg(CNotifyList* list, uint32_t events, const void* data) {
  ForEachOf(list, events, [=](const NotifyRecord* record) {
    if (record->kind == NotifyRecord::Data) {
      reinterpret_cast<NotifyDataCallback>(record->callback)(events, data, record->context);
    }
  });
}
