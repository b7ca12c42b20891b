// Simulated processes: who the calling thread belongs to, the user part of the address space, and the events that
// applications own.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "platform/ddi.h"

namespace host {

struct Event;

enum class Access { None, Read, ReadWrite };

class Process {
 public:
  Process();
  ~Process();  // ends it
  Process(const Process&) = delete;
  Process& operator=(const Process&) = delete;

  // The calling thread's. Threads belong to a first process, which never ends, until InProcess says otherwise.
  static Process& Current();

  uint32_t Id() const { return id_; }

  // Does what the platform does at a process's end: drivers' callbacks for mapped events and driver objects, then user
  // memory and handles go. Call it outside of any call into the driver.
  void End();

  // The application's own memory. It ends at the end of a page, so that a driver that reaches too far faults.
  void* Allocate(uint32_t bytes);
  void Free(void* address);
  // Changes whole pages.
  void Protect(void* address, uint32_t bytes, Access access);

  // The application's own events. Handle values are the same in every process.
  HANDLE CreateEvent();
  void SetEvent(HANDLE event);
  bool WaitEvent(HANDLE event, uint32_t milliseconds);  // and resets it

  std::shared_ptr<Event> FindEvent(HANDLE event);

 private:
  const uint32_t id_;
  std::mutex lock_;
  std::map<HANDLE, std::shared_ptr<Event>> events_;
};

// Whose memory EngAllocPrivateUserMem gets for a DirectDraw surface; null forgets the surface.
void SetSurfaceProcess(const DD_SURFACE_LOCAL* surface, const Process* process);

// What drivers have read from user memory so far.
uint64_t BytesReadFromUser();

// Moves the calling thread into a process for as long as the object lives.
class InProcess {
 public:
  explicit InProcess(Process& process);
  ~InProcess();
  InProcess(const InProcess&) = delete;
  InProcess& operator=(const InProcess&) = delete;

 private:
  Process* before_;
};

}  // namespace host
