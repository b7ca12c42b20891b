#include "driver/core/device_lock.h"

#include <sanitizer/common_interface_defs.h>

namespace {

constexpr uint32_t kRetryMicroseconds = 100;

uint32_t CurrentThread() { return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(EngGetCurrentThreadId())); }

}  // namespace

// Apart from the ordinary way, which finds the lock free.
__attribute__((cold)) void DevLockWait(CAdapter* adapter) {
  do SleepMicroseconds(kRetryMicroseconds);
  while (__atomic_exchange_n(&adapter->lockFlag, 1, __ATOMIC_ACQUIRE));
}

BOOL DevLockIsHeld(const CAdapter* adapter) {
  return __atomic_load_n(&adapter->lockOwner, __ATOMIC_RELAXED) == CurrentThread();
}

#if defined(__SANITIZE_ADDRESS__)
void DevLockExpect(const CAdapter* adapter) {
  if (DevLockIsHeld(adapter)) return;
  __sanitizer_print_stack_trace();
  __builtin_trap();
}
#endif

void HwAccessWait(MiniportShared* shared) {
  while (!HwAccessTry(shared)) {
    KernelPause("hardware access");
    SleepMicroseconds(kRetryMicroseconds);
  }
}

void SleepMicroseconds(uint32_t microseconds) {
  PEVENT event;
  if (!EngCreateEvent(&event)) return;
  // Relative times are negative. Absolute time 1 is long past and ends the wait at once.
  LONGLONG timeout = microseconds ? -10 * LONGLONG{microseconds} : 1;
  EngWaitForSingleObject(event, &timeout);
  EngDeleteEvent(event);
}
