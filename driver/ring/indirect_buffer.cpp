/*
 * Hands frames of the indirect buffer to the engine by writing their start and end addresses into
 * the primary ring, and manages both buffers for the board. A flush covers what lies between
 * `lastSubmitted` and `write`, then moves `lastSubmitted` up, so the next one begins where it
 * ended. A full chunk is flushed and given a retire serial before writing goes on elsewhere. The
 * sole device creates and deletes the buffers, while every device acquires and releases both.
 */
#include "driver/ring/indirect_buffer.h"

#include "driver/core/device_lock.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/ring/fences.h"

CIndirectCmdBuffer::CIndirectCmdBuffer(CPrimaryDmaBuffer* primary, const CmdBufferParams& params)
    : CCmdBufferPool(primary->adapter, primary->head, params), primary(primary) {}

namespace {

// FALSE: the range is empty.
BOOL PutRange(CIndirectCmdBuffer* buffer, uint32_t start, uint32_t end, uint32_t startFlags, uint32_t endKind) {
  // This also catches a chunk that isn't mapped, for which both addresses are 0.
  if (start >= end) return FALSE;
  CPrimaryDmaBuffer* ring = buffer->primary;
  DevLockExpect(ring->adapter);
  if (endKind == kMemoryVideo) WaitBusIdle(ring->adapter);  // what the CPU wrote has to arrive first
  // Flags and memory kind share a word with the address, whose two lowest bits are 0 for whole
  // words: start 0x1000 with flags 2 is stored as 0x1002.
  ring->Emit<kPktIgnore, kPktRangeStart, kPktRangeEnd, kPktIgnore>(0, start | startFlags, end | endKind, 0);
  return TRUE;
}

}  // namespace

void DmaFlushWithoutKick(CIndirectCmdBuffer* buffer) {
  CCmdBufferChunk* chunk = buffer->current;
  chunk->flags &= ~CCmdBufferChunk::Unsubmitted;
  if (buffer->lastSubmitted == buffer->write) return;
  PutRange(buffer, CmdChunkBusAddress(chunk, buffer->lastSubmitted), CmdChunkBusAddress(chunk, buffer->write),
           buffer->rangeStartFlags, chunk->placementKind);
  // Otherwise the next flush would run the same frames again.
  buffer->lastSubmitted = buffer->write;
}

void DmaFlush(CIndirectCmdBuffer* buffer) {
  CCmdBufferChunk* chunk = buffer->current;
  IndirectChunkSubmit(buffer, chunk, CmdChunkBusAddress(chunk, buffer->lastSubmitted),
                      CmdChunkBusAddress(chunk, buffer->write), buffer->rangeStartFlags);
  buffer->lastSubmitted = buffer->write;
}

void IndirectChunkSubmit(CIndirectCmdBuffer* buffer, CCmdBufferChunk* chunk, uint32_t start, uint32_t end,
                         uint32_t startFlags) {
  chunk->flags &= ~CCmdBufferChunk::Unsubmitted;
  IndirectBufferSubmit(buffer, start, end, startFlags, chunk->placementKind);
}

void IndirectBufferSubmit(CIndirectCmdBuffer* buffer, uint32_t start, uint32_t end, uint32_t startFlags,
                          uint32_t endKind) {
  // An empty range has put nothing into the ring, so there is nothing to kick for.
  if (PutRange(buffer, start, end, startFlags, endKind)) buffer->primary->MarkedKick();
}

void IndirectBufferPut(CIndirectCmdBuffer* buffer, uint32_t start, uint32_t end, uint32_t startFlags,
                       uint32_t endKind) {
  PutRange(buffer, start, end, startFlags, endKind);
}

// The packet stands behind the ranges already in the ring, so the engine gets to the serial only
// after them. The chunk is given the same serial to be compared with.
void IndirectChunkRetire(CCmdBufferChunk* chunk, CPrimaryDmaBuffer* primary) {
  // Making room may take a serial too, and they have to reach the engine in order.
  uint32_t* packet = primary->Reserve(3);
  const uint32_t serial = NextRetireSerial(primary->shared);
  packet[0] = PacketHeader(kPktRetireValue, kPktRetireAddress);
  packet[1] = serial;
  packet[2] = primary->shared->retireWordAddress;
  CmdChunkSetRetireSerial(chunk, serial);
  primary->MarkedKick();
}

// The flush has to come first. If the retire packet stood ahead of the chunk's last range, the
// chunk could be taken for free while its frames are still to be run.
void CIndirectCmdBuffer::MakeRoom() {
  DmaFlush(this);
  IndirectChunkRetire(current, primary);
  // With a single chunk there is no other to go on in, so its own memory has to be idle before it
  // is written again.
  if (chunksBuilt == 1)
    while (GpuResourceRetirePending(current->resource)) KernelPause("the only indirect chunk");
  CCmdBufferPool::MakeRoom();
}

// ---- The board's command buffers ------------------------------------------------------------------------------------

namespace {

void FillParams(const CPdev* pdev, CmdBufferParams* primary, CmdBufferParams* indirect) {
  constexpr uint32_t kManyChunks = kCapManyChunks | kCapManyChunks2;
  constexpr uint32_t kOnlyLocal = kCapLocalRings | kCapLocalRingsOnly;
  constexpr uint32_t kHeapRest = 1024;
  const MiniportShared* shared = pdev->shared;
  // Both bits of the mask are needed; one alone doesn't count.
  const bool many = (shared->capabilities & kManyChunks) == kManyChunks;
  const bool onlyLocal = (shared->capabilities & kOnlyLocal) == kOnlyLocal && shared->secondMemorySize;

  const uint32_t chunks = many || onlyLocal ? 8 : 2;
  const uint32_t heapBytes = VidMemLayoutCmdHeapSize(pdev->vidMem->layout);
  // Both buffers draw on the command heap, hence twice the chunk count. A heap of 33792 bytes
  // gives (33792 - 1024) / 4 = 8192 with 2 chunks and 2048 with 8. The test keeps a small heap
  // from wrapping below zero.
  const uint32_t localBytes = heapBytes > kHeapRest ? (heapBytes - kHeapRest) / (2 * chunks) : 0;

  primary->chunkCount = indirect->chunkCount = chunks;
  indirect->keepPlacement = TRUE;
  if (onlyLocal) {
    PlacementListAdd(&primary->request.placements, MemoryKind::Local, localBytes);
    PlacementListAdd(&indirect->request.placements, MemoryKind::Local, localBytes);
  } else {
    // The sizes balance the chunk counts: 8 x 256 KiB or 2 x 1 MiB for the ring, and 8 x 128 KiB
    // or 2 x 512 KiB for the frames.
    PlacementListFill(&primary->request.placements, pdev->adapter, many ? 256 << 10 : 1 << 20, localBytes);
    PlacementListFill(&indirect->request.placements, pdev->adapter, many ? 128 << 10 : 512 << 10, localBytes);
  }
}

void DeleteBuffers(CAdapter* adapter) {
  // The indirect buffer goes first because it points to the ring. Either may be null, as after a
  // creation that failed halfway.
  delete adapter->indirectBuffer;
  delete adapter->commandRing;
  adapter->indirectBuffer = nullptr;
  adapter->commandRing = nullptr;
}

BOOL CreateBuffers(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  CmdBufferParams primary, indirect;
  FillParams(pdev, &primary, &indirect);
  adapter->commandRing = new CPrimaryDmaBuffer(adapter, pdev->headIndex, primary);
  if (!adapter->commandRing) return FALSE;
  // The constructor reads adapter and head from the ring, which therefore has to exist by now.
  adapter->indirectBuffer = new CIndirectCmdBuffer(adapter->commandRing, indirect);
  if (adapter->indirectBuffer) return TRUE;
  DeleteBuffers(adapter);
  return FALSE;
}

}  // namespace

BOOL CmdBuffersModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (IsSolePdev(pdev) && !CreateBuffers(pdev)) return FALSE;
  // The device gets its pointers only when both buffers are acquired, so a failure leaves none of
  // them set here.
  if (adapter->commandRing->CmdBufferAcquire()) {
    if (adapter->indirectBuffer->CmdBufferAcquire()) {
      pdev->commandRing = adapter->commandRing;
      pdev->indirectBuffer = adapter->indirectBuffer;
      pdev->vidMem->layout->commandBuffer = adapter->commandRing;
      return TRUE;
    }
    adapter->commandRing->CmdBufferRelease();
  }
  // When a later device fails, the others still use the buffers, so only the sole one deletes
  // them.
  if (IsSolePdev(pdev)) DeleteBuffers(adapter);
  return FALSE;
}

void CmdBuffersModuleCleanup(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  const BOOL last = IsSolePdev(pdev);
  if (last) {
    EngineDrainWait(adapter);  // the engine may still fetch what is freed here
    pdev->vidMem->layout->commandBuffer = nullptr;
  }
  // Each device gives back its own use. The objects are deleted only after the last one has done
  // so.
  pdev->indirectBuffer->CmdBufferRelease();
  pdev->commandRing->CmdBufferRelease();
  pdev->indirectBuffer = nullptr;
  pdev->commandRing = nullptr;
  if (last) DeleteBuffers(adapter);
}
