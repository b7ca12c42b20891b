/*
 * Gets blocks of command memory, called chunks, and joins them into a ring that a writer fills one
 * chunk at a time. A chunk either owns memory that it allocated from a list of placements, or
 * borrows memory or a surface handed to it; its placed flag tells which. The first
 * CmdBufferAcquire builds the ring and sets the write pointers, and the last CmdBufferRelease
 * takes it down. In between, MakeRoom moves the writer on to a chunk that is no longer pending.
 */
#include "driver/ring/command_buffer.h"

#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/memory/heap.h"
#include "driver/memory/vidmem_layout.h"
#include "platform/sizes.h"

namespace {

// BmDebugFlags that keep command memory out of the system's.
enum : uint32_t { kNoSystemCommands = 1u << 4, kNoBusCommands = 1u << 5, kNoNonLocalCommands = 1u << 6 };

uint32_t PlacementResolve(const CAdapter* adapter, uint32_t memoryKind) {
  if (memoryKind != kMemoryNonLocal) return memoryKind;
  bool asBus = adapter->shared->capabilities & kCapNonLocalAsBus || !NonLocalMemoryAllowed(adapter);
  return asBus ? kMemoryBus : kMemoryNonLocal;
}

void SetMemory(CCmdBufferChunk* chunk, uint32_t memoryKind, uint32_t size, uint32_t busBase) {
  chunk->memoryKind = memoryKind;
  chunk->placementKind = PlacementResolve(chunk->adapter, memoryKind);
  chunk->size = size;
  chunk->busBase = busBase;
}

// busOffset turns a CPU address within the chunk into a bus address by one addition that wraps at
// 32 bits. For busBase 0x10000000 and cpuBase 0x80000000 it is 0x90000000, and 0x80000040 plus
// that gives 0x10000040. SetMemory has to come first, as it sets busBase.
void SetCpuBase(CCmdBufferChunk* chunk, uint8_t* cpuBase) {
  chunk->cpuBase = cpuBase;
  chunk->busOffset = chunk->busBase - reinterpret_cast<uint32_t>(cpuBase);
}

void SetPermanentBase(CCmdBufferChunk* chunk, uint8_t* cpuBase) {
  chunk->permanentlyMapped = TRUE;
  SetCpuBase(chunk, cpuBase);
}

}  // namespace

// ---- Chunks ---------------------------------------------------------------------------------------------------------

void PlacementListAdd(PlacementList* list, MemoryKind kind, uint32_t size) {
  if (list->count == 4) return;
  list->kinds[list->count] = kind;
  list->sizes[list->count++] = size;
}

// CmdChunkAllocate tries the entries in this order, so system memory comes before local.
// kNoSystemCommands refuses both kinds of system memory, which leaves local memory alone in the
// list, whatever registerMode says.
void PlacementListFill(PlacementList* list, const CAdapter* adapter, uint32_t systemBytes, uint32_t localBytes) {
  constexpr uint32_t kCapBusCommands = kCapBusPages | kCapManyChunks;
  const uint32_t refused = SettingValue(adapter->settings, Setting::BmDebugFlags);
  if (NonLocalMemoryAllowed(adapter) && !(refused & (kNoSystemCommands | kNoNonLocalCommands)))
    PlacementListAdd(list, MemoryKind::NonLocal, systemBytes);
  if ((adapter->shared->capabilities & kCapBusCommands) == kCapBusCommands &&
      !(refused & (kNoSystemCommands | kNoBusCommands)))
    PlacementListAdd(list, MemoryKind::Bus, systemBytes);
  // The interpreter follows no range into local memory, unless the ring lies there as well.
  if (!list->count || !adapter->registerMode) PlacementListAdd(list, MemoryKind::Local, localBytes);
}

// A new chunk is a ring of one; CmdChunkLink relies on that for the first chunk of a pool.
CCmdBufferChunk::CCmdBufferChunk(CAdapter* adapter, uint32_t head)
    : next(this), previous(this), adapter(adapter), head(head), shared(adapter->shared) {}

CCmdBufferChunk* CmdChunkCreate(CAdapter* adapter, uint32_t head, const ChunkRequest& request) {
  auto* chunk = new CCmdBufferChunk(adapter, head);
  if (!chunk || CmdChunkAllocate(chunk, request)) return chunk;
  CmdChunkDelete(chunk);
  return nullptr;
}

CCmdBufferChunk* CmdChunkCreateOnSurface(CAdapter* adapter, uint32_t head, CGpuResource* surface) {
  auto* chunk = new CCmdBufferChunk(adapter, head);
  if (!chunk || CmdChunkAttachSurface(chunk, surface)) return chunk;
  CmdChunkDelete(chunk);
  return nullptr;
}

// Takes the first placement that yields a block. On failure the chunk stays without memory, so
// CmdChunkDelete has none to release.
BOOL CmdChunkAllocate(CCmdBufferChunk* chunk, const ChunkRequest& request) {
  DevLockExpect(chunk->adapter);
  auto* resource = new CGpuResource();
  if (!resource) return FALSE;

  VidMemRequest& wanted = resource->request;
  wanted.head = chunk->head;
  wanted.column = kColumnCommands;
  wanted.flags = kRequestNeverEvict;
  LayoutSetWidthFormat(&wanted.layout, 1, Tiling::Buffer, 0x10, 0);
  LayoutSetHeightDepth(&wanted.layout, 1, 1);
  wanted.layout.chipWord = chunk->adapter->chipWord;

  const bool busByHeap = request.nonLocalByHeap && chunk->shared->capabilities & kCapBusPagesByHeap;
  MemoryKind placement = MemoryKind::None;
  for (uint32_t i = 0; i < request.placements.count && !resource->block; ++i) {
    placement = request.placements.kinds[i];
    // The kind asked for may differ from the placement, but the address space set below follows
    // the placement.
    switch (placement) {
      case MemoryKind::Local: wanted.kind = request.localAsCommands ? MemoryKind::Commands : placement; break;
      case MemoryKind::NonLocal: wanted.kind = request.nonLocalByHeap ? MemoryKind::DdNonLocal : placement; break;
      case MemoryKind::Bus: wanted.kind = busByHeap ? MemoryKind::DdNonLocal : placement; break;
      default: continue;
    }
    wanted.layout.linearBytes = AlignUp(request.placements.sizes[i], kPageBytes);
    wanted.layout.SetSpace(static_cast<AddressSpace>(placement));
    wanted.size = SurfaceLayoutSize(wanted.layout, TRUE);
    wanted.alignment = SurfaceBaseAlignment(wanted.layout, TRUE);
    PolicyAllocateVisible(chunk->adapter->vidMem->layout, resource);
  }
  if (!resource->block) {
    delete resource;
    return FALSE;
  }

  uint32_t memoryKind = kMemoryVideo;
  switch (resource->placedKind) {
    case MemoryKind::Local:
    case MemoryKind::Commands: break;
    case MemoryKind::NonLocal:
    case MemoryKind::DdNonLocal: memoryKind = kMemoryNonLocal; break;
    case MemoryKind::Bus: memoryKind = kMemoryBus; break;
    default:
      GpuResourceReleaseMemory(resource);
      delete resource;
      return FALSE;
  }
  chunk->resource = resource;
  // From here the chunk owns the resource, and CmdChunkFree deletes it.
  chunk->placed = TRUE;
  SetMemory(chunk, memoryKind, wanted.layout.linearBytes, resource->placementWord & ~3u);
  if (placement == MemoryKind::Bus) chunk->placementKind = kMemoryBus;  // also when DirectDraw's heap gave it
  // A chunk in plain local memory gets no CPU address here and has to go through CmdChunkMap.
  if (resource->placedKind != MemoryKind::Local) SetPermanentBase(chunk, resource->cpuAddress);
  return TRUE;
}

// The memory stays its owner's: placed remains FALSE and there is no resource, so CmdChunkFree
// releases nothing.
BOOL CmdChunkAttachMemory(CCmdBufferChunk* chunk, uint32_t memoryKind, uint32_t size, uint8_t* cpuBase,
                          uint32_t busBase) {
  if (chunk->placed || !size || !cpuBase || !busBase) return FALSE;
  SetMemory(chunk, memoryKind, size, busBase);
  SetPermanentBase(chunk, cpuBase);
  return TRUE;
}

// The surface is borrowed too, but the chunk keeps the pointer for mapping and retire serials, so
// the surface has to outlive that use.
BOOL CmdChunkAttachSurface(CCmdBufferChunk* chunk, CGpuResource* surface) {
  if (chunk->placed || !surface->block) return FALSE;
  uint32_t memoryKind = kMemoryVideo;
  bool needsWindow = false;
  switch (surface->placedKind) {
    case MemoryKind::Local:
    case MemoryKind::LocalWindowed: needsWindow = true; break;
    case MemoryKind::Commands: break;
    case MemoryKind::NonLocal:
    case MemoryKind::DdNonLocal: memoryKind = kMemoryNonLocal; break;
    case MemoryKind::Bus:
    case MemoryKind::DriverUser:
    case MemoryKind::ClientUser: memoryKind = kMemoryBus; break;
    default: return FALSE;
  }
  uint8_t* cpuBase = needsWindow ? nullptr : SurfaceGetAddress(surface, nullptr, FALSE, 0);
  if (!needsWindow && !cpuBase) return FALSE;
  chunk->resource = surface;
  SetMemory(chunk, memoryKind, surface->block->usableSize, surface->block->engineAddress);
  if (cpuBase) SetPermanentBase(chunk, cpuBase);
  return TRUE;
}

// A successful call is counted and wants its own CmdChunkUnmap; a null result isn't counted.
uint8_t* CmdChunkMap(CCmdBufferChunk* chunk, uint32_t wait) {
  if (!CmdChunkIsMapped(chunk)) {
    if (!chunk->resource) return nullptr;
    uint8_t* cpuBase = SurfaceGetAddress(chunk->resource, nullptr, wait, 0);
    if (!cpuBase) return nullptr;
    SetCpuBase(chunk, cpuBase);
  }
  ++chunk->mapCount;
  // A chunk that was mapped already has skipped SurfaceGetAddress, so the wait has to happen here.
  if (wait && chunk->resource)
    while (GpuResourceRetirePending(chunk->resource)) KernelPause("a chunk to be mapped");
  return chunk->cpuBase;
}

// Returns the count that remains. After two maps the first unmap gives 1 and keeps the address;
// the second gives 0 and drops it, unless the mapping is permanent.
uint32_t CmdChunkUnmap(CCmdBufferChunk* chunk) {
  if (!chunk->mapCount) return 0;
  if (--chunk->mapCount == 0 && !chunk->permanentlyMapped) {
    DevSurfaceUnmap(chunk->resource);
    chunk->cpuBase = nullptr;
    chunk->busOffset = 0;
  }
  return chunk->mapCount;
}

void CmdChunkSetRetireSerial(CCmdBufferChunk* chunk, uint32_t serial) {
  if (chunk->resource && chunk->resource->block) chunk->resource->block->retireSerial = serial;
}

void CmdChunkFree(CCmdBufferChunk* chunk) {
  if (chunk->placed) {
    GpuResourceReleaseMemory(chunk->resource);
    delete chunk->resource;
  }
  // Back to the state of a new chunk except for the links, so it keeps its place in a ring.
  CCmdBufferChunk empty(chunk->adapter, chunk->head);
  empty.next = chunk->next;
  empty.previous = chunk->previous;
  *chunk = empty;
}

// Doesn't unlink: neighbours would still point here, so CmdBufferFreeChunks reads next first and
// takes down the whole ring.
void CmdChunkDelete(CCmdBufferChunk* chunk) {
  CmdChunkFree(chunk);
  delete chunk;
}

void CmdChunkLink(CCmdBufferChunk** current, CCmdBufferChunk* chunk) {
  if (CCmdBufferChunk* last = *current) {
    chunk->previous = last;
    chunk->next = last->next;
    // The old last->next is needed before it is replaced. In a ring of one it is last itself, so
    // the two chunks end up pointing at each other both ways.
    last->next = last->next->previous = chunk;
  }
  *current = chunk;
}

// ---- Rings ----------------------------------------------------------------------------------------------------------

namespace {

// A shorter ring still counts as success: with chunkCount 4 and a failure at the third chunk, two
// remain and the result is TRUE.
BOOL CmdBufferBuildRing(CCmdBufferPool* pool) {
  if (pool->current) return TRUE;
  pool->totalBytes = pool->chunksBuilt = 0;
  PlacementList& placements = pool->params.request.placements;
  while (pool->chunksBuilt < pool->params.chunkCount) {
    CCmdBufferChunk* chunk = CmdChunkCreate(pool->adapter, pool->head, pool->params.request);
    if (!chunk) break;
    // The first chunk settles kind and size for the rest. This narrows the list in the pool's own
    // params, so a ring built again after a release starts from it as well.
    if (!pool->current && !pool->params.keepPlacement) {
      placements = {};
      PlacementListAdd(&placements, static_cast<MemoryKind>(chunk->memoryKind), chunk->size);
    }
    CmdChunkLink(&pool->current, chunk);
    pool->totalBytes += chunk->size;
    ++pool->chunksBuilt;
  }
  if (!pool->current) return FALSE;
  pool->current->flags = CCmdBufferChunk::Current;
  return TRUE;
}

void CmdBufferFreeChunks(CCmdBufferPool* pool) {
  CCmdBufferChunk* chunk = pool->current;
  for (; pool->chunksBuilt; --pool->chunksBuilt) {
    CCmdBufferChunk* next = chunk->next;
    CmdChunkDelete(chunk);
    chunk = next;
  }
  pool->current = nullptr;
  pool->write = pool->lastSubmitted = pool->limit = nullptr;
}

}  // namespace

CCmdBufferPool::CCmdBufferPool(CAdapter* adapter, uint32_t head, const CmdBufferParams& params)
    : params(params), adapter(adapter), head(head) {
  // CmdChunkAllocate then gives local chunks a permanent address, which CmdBufferResetPointers
  // needs.
  this->params.request.localAsCommands = TRUE;  // writers need the CPU's view all the time
}

BOOL CCmdBufferPool::CmdBufferAcquire() {
  DevLockExpect(adapter);
  if (users == 0) {
    // A failure leaves users at 0, so the caller owes no release.
    if (!CmdBufferBuildRing(this)) return FALSE;
    CmdBufferResetPointers(this);
  }
  ++users;
  return TRUE;
}

uint32_t CCmdBufferPool::CmdBufferRelease() {
  DevLockExpect(adapter);
  if (users == 0) return 0;
  if (users == 1) CmdBufferFreeChunks(this);
  return --users;
}

void CCmdBufferPool::MakeRoom() {
  if (chunksBuilt > 1) {
    // Without these marks, the retire check alone keeps the old chunk from being taken again
    // later.
    current->flags &= ~(CCmdBufferChunk::Current | CCmdBufferChunk::Unsubmitted);
    current = CmdBufferAwaitChunk(this);
  }
  CmdBufferResetPointers(this);
}

void CmdBufferResetPointers(CCmdBufferPool* pool) {
  const CCmdBufferChunk* chunk = pool->current;
  pool->write = pool->lastSubmitted = reinterpret_cast<uint32_t*>(chunk->cpuBase);
  // The reserve counts words, not bytes: with a chunk of 0x10000 bytes and a reserve of 16, the
  // limit lies at byte 0xFFC0.
  pool->limit = reinterpret_cast<uint32_t*>(chunk->cpuBase + chunk->size) - pool->params.reserve;
}

// Searches from the chunk behind the current one and stops before the current one, so a ring of
// one gives null. A claim of 0 just looks; otherwise the chunk is marked as it is found. Moving
// pool->current is left to the caller.
CCmdBufferChunk* CmdBufferNextFreeChunk(CCmdBufferPool* pool, uint32_t claim) {
  constexpr uint32_t kTaken = CCmdBufferChunk::Current | CCmdBufferChunk::Unsubmitted;
  for (CCmdBufferChunk* chunk = pool->current->next; chunk != pool->current; chunk = chunk->next) {
    if (chunk->flags & kTaken || GpuResourceRetirePending(chunk->resource)) continue;
    chunk->flags |= claim & kTaken;
    return chunk;
  }
  return nullptr;
}

// Waits without a time limit. In a ring of one it would not return, which is why MakeRoom checks
// chunksBuilt first.
CCmdBufferChunk* CmdBufferAwaitChunk(CCmdBufferPool* pool) {
  for (;;) {
    if (CCmdBufferChunk* chunk = CmdBufferNextFreeChunk(pool, CCmdBufferChunk::Current)) return chunk;
    KernelPause("a free chunk");
  }
}
