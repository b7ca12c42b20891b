/*
 * Gives drivers events and driver objects, and ends those objects with their process. They live in
 * one list under one mutex, and the driver names an object by the address of its first member.
 * Ending one takes two steps: under the mutex a thread enters itself as the ender, then it runs
 * the callback without the mutex and takes the object off the list afterwards. So when a driver's
 * release and the process's end meet on the same object, just one of them ends it.
 */
#include "host/engine/event.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <mutex>

#include "host/engine/inside.h"
#include "host/engine/process.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, bytes)
#define ASAN_UNPOISON_MEMORY_REGION(address, bytes)
#endif

namespace host {
namespace {

// A mapped event or a driver object: both end with their process. The driver may read the first member only while it
// has it locked, or in its callback.
struct LifetimeObject {
  // Alignment and size of 16 make the poison cover whole granules of AddressSanitizer, so it hides
  // the DRIVEROBJ but not the members behind it, which stay readable here.
  alignas(16) DRIVEROBJ object;
  PEVENT event;  // of a mapped event
  uint32_t process;
  bool locked;
  HANDLE ender;  // the thread that is ending it
};
static_assert(sizeof(DRIVEROBJ) == 16);

std::mutex lock;
// A list, because addresses of its elements are handed out and must not change as others come and
// go.
std::list<LifetimeObject> objects;

void Close([[maybe_unused]] LifetimeObject& object) { ASAN_POISON_MEMORY_REGION(&object.object, sizeof(DRIVEROBJ)); }
void Open([[maybe_unused]] LifetimeObject& object) { ASAN_UNPOISON_MEMORY_REGION(&object.object, sizeof(DRIVEROBJ)); }

DRIVEROBJ* Make(const DRIVEROBJ& content, PEVENT event) {
  std::lock_guard guard(lock);
  auto& object = objects.emplace_back(LifetimeObject{content, event, Process::Current().Id(), false, nullptr});
  Lend(event ? Lent::Mapping : Lent::DriverObject, &object);
  Close(object);
  return &object.object;
}

// The caller has the lock.
LifetimeObject& Find(DRIVEROBJ* name, const char* service) {
  for (auto& object : objects)
    if (&object.object == name) return object;
  Stop(service, "names an object that doesn't exist");
}

// Ends an object that has its ender, whatever its callback answers.
BOOL End(LifetimeObject& object, bool call, const char* service) {
  // Runs without the mutex, so that the callback may call services that take it. The object stays
  // open afterwards, as its node is about to be freed.
  Open(object);
  BOOL answer = TRUE;
  if (call && object.object.pFreeProc) answer = object.object.pFreeProc(&object.object);
  std::lock_guard guard(lock);
  Return(object.event ? Lent::Mapping : Lent::DriverObject, &object, service);
  delete object.event;
  objects.remove_if([&](auto& one) { return &one == &object; });
  return answer;
}

// For a driver's own release. It comes to nothing when the process's end was faster and waits in the callback.
BOOL Release(DRIVEROBJ* name, bool call, bool locked, const char* service) {
  LifetimeObject* object;
  {
    std::lock_guard guard(lock);
    object = &Find(name, service);
    if (object->ender == EngGetCurrentThreadId()) Stop(service, "releases an object in its own callback");
    // The caller has to know the lock's state: deleting a locked object with bLocked FALSE answers
    // FALSE and leaves it in the list.
    if (object->ender || object->locked != locked) return FALSE;
    object->ender = EngGetCurrentThreadId();
  }
  return End(*object, call, service);
}

}  // namespace

void ReleaseDriverObjects(uint32_t process) {
  // Searches from the front each time, since the list may change while End runs the callback.
  // Objects that have an ender are passed over, so this may return while another thread is still
  // in a callback.
  for (;;) {
    LifetimeObject* next = nullptr;
    {
      std::lock_guard guard(lock);
      for (auto& object : objects)
        if (object.process == process && !object.ender) {
          next = &object;
          break;
        }
      if (!next) return;
      next->ender = EngGetCurrentThreadId();
    }
    End(*next, true, "process end");
  }
}

static std::atomic<uint32_t> driversForgotten;
uint32_t DriversForgotten() { return driversForgotten; }

void ForgetDriverCallbacks() {
  ++driversForgotten;
  std::lock_guard guard(lock);
  // End skips a null pFreeProc, so objects that outlive their driver can still be ended once its
  // code is unloaded.
  for (auto& object : objects) {
    Open(object);
    object.object.pFreeProc = nullptr;
    Close(object);
  }
}

}  // namespace host

using namespace host;

extern "C" {

BOOL DDICALL EngCreateEvent(PEVENT* ppEvent) {
  if (Refused()) return FALSE;
  *ppEvent = new ENG_EVENT{std::make_shared<Event>()};
  Lend(Lent::Event, *ppEvent);
  return TRUE;
}

BOOL DDICALL EngDeleteEvent(PEVENT pEvent) {
  Return(Lent::Event, pEvent, "EngDeleteEvent");
  delete pEvent;
  return TRUE;
}

LONG DDICALL EngSetEvent(PEVENT pEvent) { return pEvent->event->Set(); }

BOOL DDICALL EngWaitForSingleObject(PEVENT pEvent, LONGLONG* pTimeOut) {
  using namespace std::chrono;
  constexpr LONGLONG kUnitsTo1970 = 116444736000000000;
  if (!pTimeOut) {
    pEvent->event->Wait();
    return TRUE;
  }
  constexpr LONGLONG kYear = 365LL * 24 * 3600 * 10'000'000;
  // Negative means relative, in units of 100 ns: -10'000'000 becomes 1'000'000'000 ns, one second.
  // The cap of a year keeps the negation and the later product with 100 within 64 bits.
  LONGLONG units = -std::max(*pTimeOut, -kYear);
  if (*pTimeOut >= 0) {
    auto now = duration_cast<nanoseconds>(system_clock::now().time_since_epoch()).count() / 100 + kUnitsTo1970;
    // An absolute time that has passed, zero included, becomes 0 and merely polls the event.
    units = std::max<LONGLONG>(0, *pTimeOut - now);
  }
  return pEvent->event->Wait(nanoseconds(units * 100));
}

DRIVEROBJ* DDICALL EngMapEvent(HDEV hDev, HANDLE hUserObject, PEVENT* pEvent, FREEOBJPROC pfnCallback, PVOID) {
  auto event = Process::Current().FindEvent(hUserObject);
  if (!event || Refused()) return nullptr;
  *pEvent = new ENG_EVENT{event};
  // The new ENG_EVENT shares the application's Event, and End deletes it together with the
  // mapping.
  return Make({*pEvent, pfnCallback, hDev, hDev ? hDev->dhpdev : nullptr}, *pEvent);
}

BOOL DDICALL EngUnmapEvent(DRIVEROBJ* pMapping) { return Release(pMapping, false, false, "EngUnmapEvent"); }

BOOL DDICALL EngDeleteDriverObj(DRIVEROBJ* pDriverObj, BOOL bCallBack, BOOL bLocked) {
  return Release(pDriverObj, bCallBack, bLocked, "EngDeleteDriverObj");
}

HDRVOBJ DDICALL EngCreateDriverObj(PVOID pvObj, FREEOBJPROC pFreeObjProc, HDEV hdev) {
  if (Refused()) return nullptr;
  return Make({pvObj, pFreeObjProc, hdev, hdev ? hdev->dhpdev : nullptr}, nullptr);
}

DRIVEROBJ* DDICALL EngLockDriverObj(HDRVOBJ hdo) {
  std::lock_guard guard(lock);
  auto& object = Find(hdo, "EngLockDriverObj");
  // Locks don't nest: a second one gets null, even on the same thread.
  if (object.locked) return nullptr;
  object.locked = true;
  Open(object);
  return &object.object;
}

BOOL DDICALL EngUnlockDriverObj(HDRVOBJ hdo) {
  std::lock_guard guard(lock);
  auto& object = Find(hdo, "EngUnlockDriverObj");
  if (!object.locked) return FALSE;
  object.locked = false;
  Close(object);
  return TRUE;
}

}  // extern "C"
