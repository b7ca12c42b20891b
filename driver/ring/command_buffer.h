// Rings of chunks that the CPU writes packets into and the engine fetches.
#pragma once

#include "driver/chip/registers.h"
#include "driver/memory/resource.h"

struct PlacementList {
  uint32_t count = 0;
  MemoryKind kinds[4] = {};
  uint32_t sizes[4] = {};
};
void PlacementListAdd(PlacementList* list, MemoryKind kind, uint32_t size);  // ignores a fifth
// What the board allows for commands: system memory first, local memory as the last resort.
void PlacementListFill(PlacementList* list, const CAdapter* adapter, uint32_t systemBytes, uint32_t localBytes);

struct ChunkRequest {
  uint32_t localAsCommands = 0;  // MemoryKind::Local is taken from the command heap
  uint32_t nonLocalByHeap = 0;   // MemoryKind::NonLocal is taken from DirectDraw's heap
  PlacementList placements;
};

struct CmdBufferParams {
  uint32_t chunkCount = 0;
  uint32_t keepPlacement = 0;  // every chunk tries the whole list, not only what the first one got
  uint32_t reserve = 0;        // words kept free at the end of a chunk
  ChunkRequest request;
};
static_assert(sizeof(CmdBufferParams) == 14 * 4);

struct CCmdBufferChunk : DevObject {
  enum Flags : uint32_t { Current = 1, Unsubmitted = 2 };

  CCmdBufferChunk(CAdapter* adapter, uint32_t head);

  uint32_t flags = 0;
  CCmdBufferChunk* next;
  CCmdBufferChunk* previous;
  CAdapter* adapter;
  uint32_t head;
  MiniportShared* shared;
  uint32_t memoryKind = 2;     // 0, 2 or 3
  uint32_t placementKind = 2;  // as the engine is told in bits 0-1 of addresses
  CGpuResource* resource = nullptr;
  uint32_t size = 0;
  uint32_t busBase = 0;
  uint8_t* cpuBase = nullptr;
  uint32_t busOffset = 0;  // busBase - cpuBase while mapped
  uint32_t placed = 0;
  uint32_t permanentlyMapped = 0;
  uint32_t mapCount = 0;
};

CCmdBufferChunk* CmdChunkCreate(CAdapter* adapter, uint32_t head, const ChunkRequest& request);
CCmdBufferChunk* CmdChunkCreateOnSurface(CAdapter* adapter, uint32_t head, CGpuResource* surface);
BOOL CmdChunkAllocate(CCmdBufferChunk* chunk, const ChunkRequest& request);
BOOL CmdChunkAttachMemory(CCmdBufferChunk* chunk, uint32_t memoryKind, uint32_t size, uint8_t* cpuBase,
                          uint32_t busBase);
BOOL CmdChunkAttachSurface(CCmdBufferChunk* chunk, CGpuResource* surface);
// The CPU's address, which goes back with an unmap. Null when there is no way to the memory now: nothing is mapped
// then.
uint8_t* CmdChunkMap(CCmdBufferChunk* chunk, uint32_t wait);
uint32_t CmdChunkUnmap(CCmdBufferChunk* chunk);  // mappings left
inline BOOL CmdChunkIsMapped(const CCmdBufferChunk* chunk) { return chunk->permanentlyMapped || chunk->mapCount; }
// 0 while the chunk isn't mapped.
inline uint32_t CmdChunkBusAddress(const CCmdBufferChunk* chunk, const void* cpuAddress) {
  return CmdChunkIsMapped(chunk) ? reinterpret_cast<uint32_t>(cpuAddress) + chunk->busOffset : 0;
}
void CmdChunkSetRetireSerial(CCmdBufferChunk* chunk, uint32_t serial);
void CmdChunkFree(CCmdBufferChunk* chunk);
void CmdChunkDelete(CCmdBufferChunk* chunk);
// Puts a new chunk behind the current one of a ring and makes it the current one.
void CmdChunkLink(CCmdBufferChunk** current, CCmdBufferChunk* chunk);

// A packet header for up to four registers; unused places pad.
constexpr uint32_t PacketHeader(uint8_t a, uint8_t b = kPktPad, uint8_t c = kPktPad, uint8_t d = kPktPad) {
  return a | b << 8 | c << 16 | uint32_t{d} << 24;
}

// Writes such a packet into room that was reserved before; the result is the word behind it.
template <uint8_t... registers, class... Values>
uint32_t* PutPacket(uint32_t* at, Values... values) {
  static_assert(sizeof...(registers) == sizeof...(values) && sizeof...(values) >= 1 && sizeof...(values) <= 4);
  *at = PacketHeader(registers...);
  ((*++at = static_cast<uint32_t>(values)), ...);
  return at + 1;
}

class CCmdBufferPool : public DevObject {
 public:
  CCmdBufferPool(CAdapter* adapter, uint32_t head, const CmdBufferParams& params);

  virtual BOOL CmdBufferAcquire();
  virtual uint32_t CmdBufferRelease();  // users left
  virtual void MakeRoom();              // the current chunk is full: goes on in another

  // Room for `words` in a row. Take serials and read `write` only after this: making room may switch chunks, kick, and
  // take serials of its own.
  uint32_t* Reserve(uint32_t words) {
    uint32_t* at = write;
    if (at + words > limit) [[unlikely]] {
      MakeRoom();
      at = write;
    }
    write = at + words;
    return at;
  }

  // One packet that stores the values in up to four registers. Not for serials: they are taken after Reserve.
  template <uint8_t... registers, class... Values>
  void Emit(Values... values) {
    PutPacket<registers...>(Reserve(1 + sizeof...(values)), values...);
  }

  CmdBufferParams params;
  uint32_t users = 0;
  uint32_t chunksBuilt = 0;
  CAdapter* adapter;
  uint32_t head;
  uint32_t totalBytes = 0;
  CCmdBufferChunk* current = nullptr;
  uint32_t* write = nullptr;          // next free word
  uint32_t* lastSubmitted = nullptr;
  uint32_t* limit = nullptr;          // a writer that would pass it calls MakeRoom

 protected:
  ~CCmdBufferPool() = default;  // owners delete the ring that they made
};

void CmdBufferResetPointers(CCmdBufferPool* pool);
// Null when every other chunk is in use.
CCmdBufferChunk* CmdBufferNextFreeChunk(CCmdBufferPool* pool, uint32_t claim);
// Waits for one and claims it. Only for rings of several chunks.
CCmdBufferChunk* CmdBufferAwaitChunk(CCmdBufferPool* pool);

// The ring that the engine fetches.
class CPrimaryDmaBuffer final : public CCmdBufferPool {
 public:
  // Each of them makes a kick more than one store.
  enum KickFlags : uint32_t {
    kDrainAfterKick = 1u << 0,
    kFenceEveryKick = 1u << 1,
    kPadded = 1u << 2,
    kInLocalMemory = 1u << 3,  // the current chunk
    kNotifying = 1u << 4,      // a notify packet is outstanding
    kInterpreted = 1u << 5,
    kGated = 1u << 7,
    kReadBack = 1u << 8,
    kFlushPosting = 1u << 9,
    kMarked = 1u << 10,
  };

  CPrimaryDmaBuffer(CAdapter* adapter, uint32_t head, const CmdBufferParams& params);

  BOOL CmdBufferAcquire() override;
  void MakeRoom() override;

  // Tells the engine how far it may fetch.
  void Kick() {
    if (kickFlags == 0) [[likely]] KernelStoreRegister(endRegister, RingEnd());
    else DmaKick();
  }
  void DmaKick();
  // With the marks that a fast context switch looks for, when that setting is on.
  void MarkedKick() {
    if (kickFlags == 0) [[likely]] KernelStoreRegister(endRegister, RingEnd());
    else KickBetweenMarks();
  }

  // Tells the engine the end that was last recorded for it, when all words up to there have arrived.
  void SendEnd();

  // The write pointer as the engine is told.
  uint32_t RingEnd() const { return reinterpret_cast<uint32_t>(write) + busOffset; }

  MiniportShared* shared;
  uint8_t* endRegister = nullptr;
  uint32_t pendingNotifications = 0;  // fence-notify packets since the last kick
  uint32_t padUnit = 0;               // words
  uint32_t kickFlags = 0;
  uint32_t busOffset = 0;             // placement kind in bits 0-1
  uint32_t kickFence = 0;             // serial behind the last kick, with kFenceEveryKick

 private:
  void KickBetweenMarks();
  void EnterChunk(CCmdBufferChunk* chunk);
  void PutFences();
  void Pad();
};

// Lets the engine start anew at the write pointer.
void DmaProgramRing(CPrimaryDmaBuffer* ring);

// Between these two the caller writes the engine's registers itself, with DirectFifoWait before each group.
void DirectAccessEnter(CPrimaryDmaBuffer* ring);
void DirectAccessLeave(CPrimaryDmaBuffer* ring);
void DirectAccessWaitReady(CPrimaryDmaBuffer* ring);
void DirectFifoWait(CPrimaryDmaBuffer* ring);

// Ranges that the ring runs through indirect packets. Its data are frames.
class CIndirectCmdBuffer final : public CCmdBufferPool {
 public:
  CIndirectCmdBuffer(CPrimaryDmaBuffer* primary, const CmdBufferParams& params);

  void MakeRoom() override;

  // A frame header and room for its payload.
  uint32_t* Frame(uint32_t payloadWords) {
    uint32_t* at = Reserve(1 + payloadWords);
    *at = payloadWords - 1;
    return at + 1;
  }

  CPrimaryDmaBuffer* primary;
  uint32_t rangeStartFlags = 2;
  uint32_t reserved = 1;
};

// Hands over what was written since the last time.
void DmaFlush(CIndirectCmdBuffer* buffer);
// The same for callers that have more to write to the ring, and kick it then.
void DmaFlushWithoutKick(CIndirectCmdBuffer* buffer);
