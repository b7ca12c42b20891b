/*
 * Holds register access for register mode and the waits for the engine. A write that moves the end
 * of a ring outside local memory runs the interpreter in place of reaching the engine, and reads
 * of the fetcher's positions come from the shadow that the interpreter keeps. The waits poll
 * registers or shared words, and EngineDrainWait joins several of them in order. The module
 * functions act for the board's sole device only.
 */
#include "driver/chip/registers.h"

#include <algorithm>

#include "driver/chip/interpreter.h"
#include "driver/core/buffer_registry.h"
#include "driver/core/chip_revision.h"

void AwaitWriteRoom(CAdapter* adapter) {
  adapter->shared->registerWrites = 0;
  while (!(KernelLoadRegister(adapter->registers + kMmioDrainStatus) & kDrainStatusIdle)) {
    KernelPause("room for register writes");
  }
}

void RegWriteShadowed(CAdapter* adapter, uint32_t offset, uint32_t value) {
  constexpr uint32_t kShadowed = 0x800;
  if (offset < kShadowed) (*adapter->interpreter)[offset] = value;
  // The engine alone reaches a ring in local memory, so it fetches that one itself.
  if (offset == kMmioRingEnd && (value & 3) != kMemoryVideo) return InterpretRing(adapter, value & ~3u);
  RegStore(adapter, offset, value);
}

uint32_t RegReadShadowed(CAdapter* adapter, uint32_t offset) {
  switch (offset) {
    case kMmioRingPosition:
    case kMmioRingEnd: return (*adapter->interpreter)[offset];
    case kMmioRangePosition: return (*adapter->interpreter)[PacketRegister(kPktRangeStart)];
    case kMmioRangeEnd: return (*adapter->interpreter)[PacketRegister(kPktRangeEnd)];
    default: return KernelLoadRegister(adapter->registers + offset);
  }
}

uint32_t RegReadStatusBit0(CAdapter* adapter, uint32_t head) { return RegRead(adapter, HeadStatus(head)) & 1; }

void NotificationsWait(CAdapter* adapter) {
  while (Fresh(adapter->shared->pendingNotifications)) KernelPause("notifications of the engine");
}

void FetchIdleWait(CAdapter* adapter) {
  RegRead(adapter, kMmioFetchStatus);  // the first look may still show the state before the last kick
  while (!(RegRead(adapter, kMmioFetchStatus) & kFetchStatusIdle)) KernelPause("end of the fetching");
}

void EngineDrainWait(CAdapter* adapter) {
  MiniportShared* shared = adapter->shared;
  // Notifications and fetching come first: while commands still arrive, an idle engine may be idle
  // only for a moment.
  NotificationsWait(adapter);
  FetchIdleWait(adapter);
  while (RegRead(adapter, kMmioDrainStatus) != Fresh(shared->drainedValue)) KernelPause("idle engine");
  shared->registerWrites = 0;
}

void WaitBusIdle(CAdapter* adapter) {
  const bool isLate = IsLatestChip(adapter->chipWord);
  for (;;) {
    uint32_t status = RegRead(adapter, kMmioBusStatus);
    // Chips other than the latest need bits 4 and 6 set and bits 0 to 2 clear: 0x58 passes, 0x51
    // doesn't.
    if (isLate ? status & 1 : (status & 0x57) == 0x50) return;
    KernelPause("idle bus");
  }
}

// A border widens both sides before the size is judged: 256 x 256 allows 256 slices, but with
// borders it counts as 258 x 258 and allows 64.
uint32_t VolumeDepthLimit(uint32_t width, uint32_t height, uint32_t bordered, uint32_t extended) {
  if (bordered) {
    width += 2;
    height += 2;
  }
  const uint32_t larger = std::max(width, height), smaller = std::min(width, height);
  if (larger > 2048) return 0;
  if (larger > 1024) return 4;
  if (larger > 512) return 16;
  if (larger > 256) return smaller <= 256 && extended ? 128 : 64;
  return 256;
}

// The configuration switches register mode on later, and only then is the shared block declared.
BOOL RegIoModuleInit(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return TRUE;
  CAdapter* adapter = pdev->adapter;
  adapter->registerMode = 0;
  // The parentheses zero the state, so the first run starts with a packet header at ring position
  // 0.
  adapter->interpreter = new InterpreterState();
  return adapter->interpreter != nullptr;
}

void RegIoModuleCleanup(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return;
  // Needs the registry to exist still; a block that was never declared is passed over.
  UndeclareBuffer(pdev->adapter->bufferRegistry, pdev->shared);
  delete pdev->adapter->interpreter;
  pdev->adapter->interpreter = nullptr;
}
