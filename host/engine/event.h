#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

namespace host {

// Lets one waiter through for each time it is set.
struct Event {
  bool Set() {
    std::lock_guard guard(lock);
    bool before = set;
    set = true;
    changed.notify_one();
    return before;
  }
  void Wait() {
    std::unique_lock guard(lock);
    changed.wait(guard, [this] { return set; });
    set = false;
  }
  bool Wait(std::chrono::nanoseconds atMost) {
    std::unique_lock guard(lock);
    bool was = changed.wait_for(guard, atMost, [this] { return set; });
    if (was) set = false;
    return was;
  }

  std::mutex lock;
  std::condition_variable changed;
  bool set = false;
};

}  // namespace host

// What a driver's pointer to an event names. Several may share an application's event.
struct ENG_EVENT {
  std::shared_ptr<host::Event> event;
};
