// Who wants to be told when something about a head changes: clients by a user-mode event, the driver's own objects by a
// callback.
#pragma once

#include "driver/core/node_list.h"
#include "driver/core/pdev.h"

// ---- User-mode events ----------------------------------------------------------------------------------------------

// A client's event that the driver may signal. The mapping ends with the client's process.
class CMappedEvent : public DevObject {
 public:
  virtual ~CMappedEvent() = default;

  // The process has ended and the mapping with it: nothing is left to release, and the event must not be signalled any
  // more. Called under the device lock; the object may delete itself.
  virtual void OnProcessEnd() = 0;

  PEVENT event = nullptr;
  DRIVEROBJ* mapping = nullptr;
  CAdapter* adapter = nullptr;
  CMappedEvent* nextMapped = nullptr;  // every mapped event of the driver
  bool ended = false;                  // the process's end waits for the device lock
  bool leaving = false;                // the driver itself gives the mapping back
};

// The following run under the device lock.

// Maps the calling process's event. On failure a mapping without an event may be left to release.
BOOL EventMap(CMappedEvent* event, CPdev* pdev, HANDLE userEvent);

// Gives the mapping back, if there is one. From here on the process's end is no longer reported.
// FALSE: the graphics engine refuses.
BOOL EventRelease(CMappedEvent* event, uint32_t handleType);

// Runs at the end of the process, and when the driver itself deletes a mapping.
BOOL DDICALL EventMapCallback(DRIVEROBJ* mapping);

// ---- Notification lists --------------------------------------------------------------------------------------------

inline constexpr uint32_t kNotifyEvents = 0x1FFFF;

// How a list's event mappings are released.
enum NotifyHandleType : uint32_t { kHandleDriverObj = 0x500, kHandleMappedEvent = 0x501 };

// NotifyMatch::Event: a client's registrations are told apart by their event alone.
enum class NotifyMatch : uint32_t { Both = 0, Event = 1 };

using NotifyCallback = void (*)(uint32_t events, void* context);
using NotifyDataCallback = void (*)(uint32_t events, const void* data, void* context);
using NotifyAreaCallback = void (*)(uint32_t events, uint32_t otherHead, const RECTL* a, const RECTL* b, void* context);

// One for each head. Used under the device lock; callbacks run inside the broadcast and must not change the list.
class CNotifyList : public DevObject {
 public:
  CNotifyList(uint32_t handleType, NotifyMatch match, uint32_t head)
      : handleType(handleType), match(match), head(head) {}
  ~CNotifyList();
  CNotifyList(const CNotifyList&) = delete;
  CNotifyList& operator=(const CNotifyList&) = delete;

  uint32_t handleType;
  NotifyMatch match;
  NodeList records;
  uint32_t head;
};

// Another registration of the same callback and context adds its events to the first.
BOOL NotifyRegister(CNotifyList* list, uint32_t events, NotifyDataCallback callback, void* context);
BOOL NotifyRegisterArgs(CNotifyList* list, uint32_t events, NotifyAreaCallback callback, void* context);
BOOL NotifyRegisterCallback(CNotifyList* list, uint32_t events, NotifyCallback callback, void* context);

// FALSE when there is no such registration.
BOOL NotifyUnregister(CNotifyList* list, uint32_t events, PFN callback, const void* context);
template <class... Args>
BOOL NotifyUnregister(CNotifyList* list, uint32_t events, void (*callback)(Args...), const void* context) {
  return NotifyUnregister(list, events, reinterpret_cast<PFN>(callback), context);
}

// The same for an event of the calling process. The key is the client's own; a new registration takes its events away
// from earlier ones of the same event.
BOOL NotifyRegisterEvent(CNotifyList* list, uint32_t events, CPdev* client, uint32_t key, HANDLE userEvent);
BOOL NotifyUnregisterExact(CNotifyList* list, uint32_t events, uint32_t key, HANDLE userEvent);

// Everybody but the data callbacks; area callbacks get no areas. The result is always 1.
uint32_t NotifyBroadcast(CNotifyList* list, uint32_t events);
// User events and area callbacks.
void NotifyBroadcastArgs(CNotifyList* list, uint32_t events, const RECTL* a, const RECTL* b);
// Data callbacks.
void NotifyBroadcastArg(CNotifyList* list, uint32_t events, const void* data);
