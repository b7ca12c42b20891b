#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/ring/fences.h"

namespace {

constexpr uint32_t kEmptyHeader = PacketHeader(kPktPad);

// BmDebugFlags
enum : uint32_t { kDebugDrain = 1u << 0, kDebugFence = 1u << 1 };

// Writes that wait in a bridge reach the memory before a read of its configuration is answered.
void PciPostingFlush() {
  constexpr uint32_t kConfigAddress = 0xCF8, kConfigData = 0xCFC;
  const uint32_t address = KernelLoadPort(kConfigAddress);
  KernelStorePort(kConfigAddress, 0x80000000);
  for (int i = 0; i < 8; ++i) KernelLoadPort(kConfigData);
  KernelStorePort(kConfigAddress, address);
}

// Keeps the miniport's interrupt away from the end register. Interrupts that come meanwhile leave their kick to the
// driver.
class CRingGate {
 public:
  explicit CRingGate(CPrimaryDmaBuffer* ring) : ring_(ring) {
    if (!(ring->kickFlags & CPrimaryDmaBuffer::kGated)) return;
    while (ring->shared->exchange(&ring->shared->gateWord, kHeld) > 0) KernelPause("gate of the command ring");
  }
  ~CRingGate() {
    MiniportShared* shared = ring_->shared;
    if (!(ring_->kickFlags & CPrimaryDmaBuffer::kGated)) return;
    if (shared->exchange(&shared->gateWord, 0) != kKickWanted) return;
    __atomic_sub_fetch(&shared->pendingNotifications, 1, __ATOMIC_ACQ_REL);
    ring_->SendEnd();
  }
  CRingGate(const CRingGate&) = delete;
  CRingGate& operator=(const CRingGate&) = delete;

 private:
  static constexpr int32_t kHeld = 1, kKickWanted = 2;
  CPrimaryDmaBuffer* ring_;
};

}  // namespace

CPrimaryDmaBuffer::CPrimaryDmaBuffer(CAdapter* adapter, uint32_t head, const CmdBufferParams& params)
    : CCmdBufferPool(adapter, head, params),
      shared(adapter->shared),
      endRegister(adapter->registers + kMmioRingEnd) {
  // Links, fences and padding are written behind the limit.
  constexpr uint32_t kOwnWords = 128;
  if (this->params.reserve < kOwnWords) this->params.reserve = kOwnWords;
}

// Every device runs this; the ring then goes on at its write pointer.
BOOL CPrimaryDmaBuffer::CmdBufferAcquire() {
  DevLockExpect(adapter);
  if (!CCmdBufferPool::CmdBufferAcquire()) return FALSE;
  const uint32_t capabilities = shared->capabilities;
  const uint32_t debugFlags = SettingValue(adapter->settings, Setting::BmDebugFlags);

  padUnit = 0;
  if (current->placementKind == kMemoryBus && !(capabilities & kCapNoPadding))
    padUnit = capabilities & kCapWidePadding ? 16 : 8;

  uint32_t flags = 0;
  if (padUnit) flags |= kPadded;
  if (current->memoryKind != kMemoryBus) {
    if (capabilities & kCapReadBackBeforeKick) flags |= kReadBack;
    if (capabilities & kCapPciPostingFlush) flags |= kFlushPosting;
  }
  if (debugFlags & kDebugDrain) flags |= kDrainAfterKick;
  if (debugFlags & kDebugFence) flags |= kFenceEveryKick;
  if (adapter->registerMode) flags |= kInterpreted;
  if (shared->multiprocessor) flags |= kGated;
  if (SettingValue(adapter->settings, Setting::FastContextSwitching)) flags |= kMarked;
  kickFlags = flags;
  EnterChunk(current);
  DmaProgramRing(this);
  return TRUE;
}

void CPrimaryDmaBuffer::EnterChunk(CCmdBufferChunk* chunk) {
  current = chunk;
  busOffset = chunk->busOffset | chunk->placementKind;
  if (chunk->placementKind == kMemoryVideo) kickFlags |= kInLocalMemory;
  else kickFlags &= ~kInLocalMemory;
}

// Everything here goes behind the limit: room can't be made while room is being made.
void CPrimaryDmaBuffer::MakeRoom() {
  DevLockExpect(adapter);
  if (chunksBuilt == 1) {
    const bool isMarked = kickFlags & kMarked;
    if (isMarked) write = PutPacket<kPktContextMarker>(write, 0);
    Kick();
    EngineDrainWait(adapter);
    CmdBufferResetPointers(this);
    DmaProgramRing(this);
    // Before the restart the engine would never see this one.
    if (isMarked) write = PutPacket<kPktContextMarker>(write, 1);
    return;
  }

  CCmdBufferChunk* next = CmdBufferAwaitChunk(this);
  const uint32_t serial = NextRetireSerial(shared);
  CmdChunkSetRetireSerial(current, serial);
  PutPacket<kPktRetireValue, kPktRetireAddress, kPktJump>(write, serial, shared->retireWordAddress, next->busBase);
  current->flags &= ~(CCmdBufferChunk::Current | CCmdBufferChunk::Unsubmitted);
  EnterChunk(next);
  CmdBufferResetPointers(this);
  MarkedKick();
}

void CPrimaryDmaBuffer::KickBetweenMarks() {
  if (!(kickFlags & kMarked)) return DmaKick();
  Emit<kPktContextMarker>(0);
  DmaKick();
  Emit<kPktContextMarker>(1);
}

void CPrimaryDmaBuffer::DmaKick() {
  DevLockExpect(adapter);
  // Behind the limit nothing has been written since the last kick, and its fences are enough: kick after kick would run
  // out of the chunk.
  if (kickFlags & kFenceEveryKick && write <= limit) PutFences();
  if (padUnit) Pad();
  {
    CRingGate gate(this);
    for (uint32_t i = 0; i < pendingNotifications; ++i) shared->increment(&shared->pendingNotifications);
    shared->ringEnd = RingEnd();
    // While an older notification is outstanding, the miniport sends the end when it has served that.
    if (Fresh(shared->pendingNotifications) <= pendingNotifications) SendEnd();
  }
  pendingNotifications = 0;
  if (Fresh(shared->pendingNotifications) == 0) kickFlags &= ~kNotifying;
  if (kickFlags & kDrainAfterKick) EngineDrainWait(adapter);
  // Later serials may still wait in the indirect buffer.
  if (kickFlags & kFenceEveryKick)
    while (!FencePassed(shared, kickFence)) KernelPause("fence of this kick");
}

void CPrimaryDmaBuffer::PutFences() {
  const uint32_t first = NextFenceSerial(shared);
  kickFence = NextFenceSerial(shared);
  write = PutPacket<kPktControl, kPktControl, kPktControl>(write, kControlFence, 4, kControlFenceVariant);
  write = PutPacket<kPktSpacer, kPktFenceTag, kPktFenceTag, kPktControl>(
      write, 0, first | kTagWriteBack, kickFence | kTagWriteBack, shared->controlMode);
}

void CPrimaryDmaBuffer::Pad() {
  const uint32_t unitBytes = 4 * padUnit;
  const uint32_t rest = SettingValue(adapter->settings, Setting::ForceNonLocalTempBit) ? 16 : 0;
  while (reinterpret_cast<uint32_t>(write) % unitBytes != rest) *write++ = kEmptyHeader;
}

void CPrimaryDmaBuffer::SendEnd() {
  if (kickFlags & kInLocalMemory) WaitBusIdle(adapter);
  if (kickFlags & kReadBack) Fresh(*write);  // pushes out what the processor still gathers
  if (kickFlags & kFlushPosting) PciPostingFlush();
  RegWrite(adapter, kMmioRingEnd, shared->ringEnd);
}

void DmaProgramRing(CPrimaryDmaBuffer* ring) {
  CAdapter* adapter = ring->adapter;
  MiniportShared* shared = ring->shared;
  DevLockExpect(adapter);
  // Kicks that the miniport still holds back would be lost.
  NotificationsWait(adapter);
  FetchIdleWait(adapter);
  shared->ringEnd = ring->RingEnd();
  RegWrite(adapter, kMmioRingPosition, shared->ringEnd & ~3u);
  const uint32_t status = shared->statusWriteBack;
  RegWrite(adapter, kMmioStatusAddress, adapter->registerMode ? status & ~31u : status);
}

// ---- Direct access --------------------------------------------------------------------------------------------------

namespace {
enum : uint32_t { kDirectReady = 1u << 1, kDirectRoom = 1u << 16 };  // of kMmioDirectAccess
}

void DirectFifoWait(CPrimaryDmaBuffer* ring) {
  while (!(RegRead(ring->adapter, kMmioDirectAccess) & kDirectRoom)) KernelPause("room for direct register writes");
}

void DirectAccessWaitReady(CPrimaryDmaBuffer* ring) {
  while (!(RegRead(ring->adapter, kMmioDirectAccess) & kDirectReady)) KernelPause("direct register access");
  DirectFifoWait(ring);
}

void DirectAccessEnter(CPrimaryDmaBuffer* ring) {
  CAdapter* adapter = ring->adapter;
  DevLockExpect(adapter);
  RegWrite(adapter, kMmioDirectAccess, 1);
  DirectAccessWaitReady(ring);
  DirectFifoWait(ring);
  DirectFifoWait(ring);
  RegWrite(adapter, PacketRegister(kPktControl), kControlFenceVariant);
  RegWrite(adapter, PacketRegister(kPktSpacer), 0);
}

void DirectAccessLeave(CPrimaryDmaBuffer* ring) {
  DirectAccessWaitReady(ring);
  DirectFifoWait(ring);
  RegWrite(ring->adapter, kMmioDirectAccess, 0);
}
