// Memory that a client fills with vertices and commands, and where the engine tells it how far it has come.
#pragma once

#include "driver/d3d/client/client.h"
#include "driver/d3d/render_state.h"
#include "driver/ring/renamable_buffer.h"
#include "driver/surface/process_memory.h"

// Memory that client and engine reach at the same time: what the client writes there counts at once.
class CClientBuffer : public DevObject {
 public:
  explicit CClientBuffer(CClient* client) : client(client) {}
  // Takes it out of contexts, and out of buffers that lie inside it.
  ~CClientBuffer();
  CClientBuffer(const CClientBuffer&) = delete;
  CClientBuffer& operator=(const CClientBuffer&) = delete;

  // For kBufferOfClient: the engine never reads it.
  bool IsClients() const { return kind == kBufferOfClient; }
  bool Holds(uint32_t deviceRange, uint32_t bytes) const {
    const uint32_t offset = (deviceRange & ~3u) - (deviceAddress & ~3u);
    return !IsClients() && deviceAddress && offset < size && bytes <= size - offset;
  }

  CClient* const client;
  uint32_t kind = 0;           // ClientBufferKind
  uint32_t choice = 0;         // which of the two ranges in packets counts
  uint32_t size = 0;           // whole pages
  uint32_t userAddress = 0;
  uint32_t deviceAddress = 0;  // with the memory's kind in bits 0 and 1; 0: there is none, or no more
  CCmdBufferChunk* chunk = nullptr;  // owned; null for the client's own memory, and inside of another buffer
  CClientBuffer* inside = nullptr;   // of this one
  const void* lender = nullptr;      // the stream or resource whose memory it is
  ClientBufferView view = {};
  uint32_t process = 0;

  void ReleaseMemory(BOOL isLost = FALSE);  // without the client's knowledge
  bool HasMemory() const { return IsClients() ? userAddress : deviceAddress; }
  // As the driver sees it. Null for the client's own, for what streams and resources lend, and when there is none.
  uint8_t* Memory() const {
    if (chunk) return chunk->cpuBase;
    return inside && inside->chunk ? inside->chunk->cpuBase + (deviceAddress - inside->deviceAddress) : nullptr;
  }
  // For vertices or indices in it.
  VertexSource Source(uint32_t stride, uint32_t offset = 0) const {
    return {.kind = kSourceClient,
            .address = IsClients() ? userAddress : reinterpret_cast<uint32_t>(Memory()),
            .stride = stride,
            .offset = offset,
            .size = size,
            .engineAddress = IsClients() ? 0 : deviceAddress};
  }
};

// A buffer that can be uploaded at any time: draws that were sent before still read the old contents.
class CClientStream : public DevObject {
 public:
  explicit CClientStream(CClient* client) : client(client) {}
  ~CClientStream();
  CClientStream(const CClientStream&) = delete;
  CClientStream& operator=(const CClientStream&) = delete;

  CClient* const client;
  CRenamableBuffer* buffer = nullptr;  // null after a change of the mode
  CSurfaceView* view = nullptr;        // Direct3D's states name it by its own handle
};
// FALSE: there is no memory.
BOOL StreamBufferCreate(CPdev* pdev, CClientStream* stream, uint32_t size);
// From the client's memory. What lies behind the end of the stream is left out. FALSE: it can't be read, or there is no
// way to the stream.
BOOL StreamUpload(CClientStream* stream, uint32_t address, uint32_t size, uint32_t offset);
// From the driver's.
BOOL StreamUpload(CClientStream* stream, const uint8_t* data, uint32_t size);

// Primitives that are sent once and drawn again and again.
class CPrimList : public DevObject {
 public:
  explicit CPrimList(CClient* client) : stream(client) {}

  struct Part { uint32_t kind, first, count; };  // vertices, or indices
  CClientStream stream;  // the vertices, with the indices behind them
  // Where the vertices lie instead, if not there. When the buffer ends before the list, this becomes null, and nothing
  // can be drawn.
  const CClientBuffer* buffer = nullptr;
  BOOL isInBuffer = FALSE;
  uint32_t stride = 0;
  BOOL isIndexed = FALSE;
  uint32_t indexOffset = 0;
  DevVector<Part> parts;
};

// A page of slots, one for each context, that the client's process sees. The engine writes them.
class CKeyedHandleTable : public DevObject {
 public:
  static constexpr uint32_t kSlots = 128, kSlotBytes = 32;

  // The page, without users. Null: refused.
  static CKeyedHandleTable* KeyedPagesAlloc(const CClient* client);
  ~CKeyedHandleTable();
  CKeyedHandleTable(const CKeyedHandleTable&) = delete;
  CKeyedHandleTable& operator=(const CKeyedHandleTable&) = delete;

  // A context that has a slot keeps it, cleared. FALSE: there is none left.
  BOOL KeyedSlotAlloc(const CClientContext* context, CompletionSlot* slot);
  void KeyedSlotFree(const CClientContext* context);
  bool Holds(uint32_t deviceAddress, uint32_t bytes) const;  // bits 0 and 1 name the memory

 private:
  explicit CKeyedHandleTable(const CClient* client) : client_(client), process_(CurrentProcess()) {}

  const CClient* client_;  // knows the device that the head has now
  uint32_t process_;
  CCmdBufferChunk* pages_ = nullptr;  // owned
  uint32_t* memory_ = nullptr;
  uint32_t deviceAddress_ = 0;
  ClientBufferView view_ = {};
  const CClientContext* users_[kSlots] = {};
};
// Frees the client's page: its contexts have no slots from then on.
void ClientFreeCompletionPage(CClient* client);

// Before the memory of a stream or resource goes: buffers that lie in it lose theirs.
void ClientEndLoans(CClient* client, const void* lender);

// TRUE: the driver has given this client the memory, and the engine may write there. Bits 0 and 1 name the kind.
BOOL ClientLends(CClient* client, uint32_t deviceAddress, uint32_t bytes);

// The mode changes: what lies in video memory goes, and the handles stay.
void ClientLoseVertexMemory(CClient* client);
// The client ends.
void ClientFreeVertexMemory(CClient* client);
