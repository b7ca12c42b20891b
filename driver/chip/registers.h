// The engine's registers, and the waits until it is idle.
#pragma once

#include "driver/core/pdev.h"
#include "platform/board.h"

// A word that the engine or the miniport may have changed.
inline uint32_t Fresh(const uint32_t& word) { return *const_cast<const volatile uint32_t*>(&word); }

// The store itself, with what goes along with it. The engine takes some writes to packet registers ahead; every 17th
// asks whether there is room.
void AwaitWriteRoom(CAdapter* adapter);
inline void RegStore(CAdapter* adapter, uint32_t offset, uint32_t value) {
  constexpr uint32_t kWritesAhead = 16;
  MiniportShared* shared = adapter->shared;
  if (offset - kMmioPackets < 4 * kPacketRegisters && ++shared->registerWrites > kWritesAhead) AwaitWriteRoom(adapter);
  KernelStoreRegister(adapter->registers + offset, value);
  if (offset == PacketRegister(kPktControl) && IsControlMode(value)) shared->controlMode = value;
  if (offset == kMmio8FC) shared->register8FC = value;
}

// Every register write of the driver. In register mode the board's command stream is interpreted on this side.
void RegWriteShadowed(CAdapter* adapter, uint32_t offset, uint32_t value);
inline void RegWrite(CAdapter* adapter, uint32_t offset, uint32_t value) {
  if (adapter->registerMode) [[unlikely]] RegWriteShadowed(adapter, offset, value);
  else RegStore(adapter, offset, value);
}

uint32_t RegReadShadowed(CAdapter* adapter, uint32_t offset);
inline uint32_t RegRead(CAdapter* adapter, uint32_t offset) {
  if (adapter->registerMode) [[unlikely]] return RegReadShadowed(adapter, offset);
  return KernelLoadRegister(adapter->registers + offset);
}
uint32_t RegReadStatusBit0(CAdapter* adapter, uint32_t head);

// Until everything that was handed over is done, notifications included.
void EngineDrainWait(CAdapter* adapter);
// Until the engine has stopped fetching.
void FetchIdleWait(CAdapter* adapter);
void NotificationsWait(CAdapter* adapter);
void WaitBusIdle(CAdapter* adapter);

// The largest number of slices of a volume texture.
uint32_t VolumeDepthLimit(uint32_t width, uint32_t height, uint32_t bordered, uint32_t extended);

BOOL RegIoModuleInit(CPdev* pdev);
void RegIoModuleCleanup(CPdev* pdev);
