// Shared by the engine's own files.
#pragma once

#include <memory>
#include <mutex>

#include "host/engine/books.h"
#include "platform/ddi.h"

namespace host {
class Driver;
class Process;
}

struct HSURF_ {
  SURFOBJ object;
  ULONG hooks;
  const HPALETTE_* palette;  // null: the device's, or the format's usual one
  std::unique_ptr<uint8_t[]> bits;
  uint32_t locks;
};

// One display device of the engine.
struct HDEV_ {
  DHPDEV dhpdev;
  host::Driver* driver;
  HPALETTE palette;
  ULONG format, abilities;
  uint32_t serial;  // never again another's
  std::recursive_mutex lock;  // one call at a time
};

namespace host {

// What the platform answers with a blue screen: a driver that breaks the rules of a service.
[[noreturn]] void Stop(const char* service, const char* what);

// The engine's own bitmaps, which no driver knows of: top down, and 0.
HSURF MakeBitmap(SIZEL size, ULONG format);
void FreeBitmap(HSURF bitmap);

// The books. Every service that lends something asks Refused first, and notes the thing with Lend.
bool Refused();
void Lend(Lent kind, const void* thing, uint32_t bytes = 0, uint32_t tag = 0);
void Return(Lent kind, const void* thing, const char* service);  // stops for what was never lent
void Expect(Lent kind, const void* thing, const char* service);

// Ends what the engine keeps for a process, in the process's own context.
void ReleaseDriverObjects(uint32_t process);
void EndDirectDraw(const Process& process);
void EndContexts(const Process& process);
void EndOpenedDevices(const Process& process);
// Nobody can call back into a driver that is gone, nor about windows on a desktop that is.
void ForgetDriverCallbacks();
uint32_t DriversForgotten();  // so far
void ForgetWindowsOn(const SURFOBJ* desktop);

}  // namespace host
