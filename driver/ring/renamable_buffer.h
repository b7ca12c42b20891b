// Buffers whose contents the CPU can replace while the engine still reads the old ones: the new contents go into
// another copy.
#pragma once

#include "driver/ring/command_buffer.h"

class CRenamableBuffer;

// What follows the buffer's current copy.
class BufferFollower {
 public:
  virtual void OnRenamed(CRenamableBuffer* buffer) = 0;
  virtual void OnBufferGone() = 0;

 protected:
  ~BufferFollower() = default;
};

// The buffer's pages as a client process sees them.
struct ClientBufferView {
  uint32_t head, size, address;
  const CCmdBufferChunk* copy;  // that they are
};

class CRenamableBuffer : public DevObject {
 public:
  static constexpr uint32_t kMaximumCopies = 8;

  CRenamableBuffer(uint32_t size, MemoryKind kind, CAdapter* adapter, uint32_t head, BOOL alwaysRename);
  virtual ~CRenamableBuffer();
  CRenamableBuffer(const CRenamableBuffer&) = delete;
  CRenamableBuffer& operator=(const CRenamableBuffer&) = delete;

  HANDLE ownerProcess;
  ClientBufferView clientView = {};  // address 0: none
  uint8_t* clientMemory = nullptr;   // what the process works on while it can't see the pages
  CAdapter* adapter;
  uint32_t head;
  MemoryKind kind;
  uint32_t size;
  uint32_t copies = 0;
  CCmdBufferChunk* current = nullptr;  // in the ring of all copies
  uint32_t lockCount = 0;
  BufferFollower* follower = nullptr;
  BOOL alwaysRename;  // also on boards where a busy copy is used again
};

// Over an existing surface, or in memory of its own. Null when there is no memory.
CRenamableBuffer* RenamableBufferCreate(uint32_t size, MemoryKind kind, CAdapter* adapter, uint32_t head,
                                        BOOL alwaysRename, CGpuResource* surface);

// Null when there is no way to the memory now; otherwise an unlock follows. With `rename` the old contents are lost.
uint8_t* RenamableBufferLock(CRenamableBuffer* buffer, BOOL wait, BOOL rename);
void RenamableBufferUnlock(CRenamableBuffer* buffer);

// Both cut the range to what the buffers hold. FALSE when a buffer can't be reached.
struct ByteRange { uint32_t offset, length; };
BOOL RenamableBufferCopyFrom(CRenamableBuffer* buffer, const uint8_t* source, ByteRange range, uint32_t offset);
BOOL RenamableBufferCopyBuffer(CRenamableBuffer* buffer, CRenamableBuffer* source, ByteRange range, uint32_t offset);

// The process loses its view, and then the pages go. With `isLost` it doesn't know yet, and may write there for a
// while.
void BufferViewClose(CPdev* pdev, HANDLE process, const ClientBufferView& view, CCmdBufferChunk* chunk, BOOL isLost);
