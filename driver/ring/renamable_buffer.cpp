/*
 * Keeps the copies of a buffer in a ring and hands the CPU the current one. A lock with rename
 * moves on to the next copy, or adds one if that is still busy, while locks without it stay on the
 * current contents. The copy must not change while lockCount is above zero, because unlocking
 * unmaps whatever is current. The copy functions cut their ranges first and then work through the
 * same lock and unlock.
 */
#include "driver/ring/renamable_buffer.h"

#include "driver/core/device_lock.h"

namespace {

// Boards below this level use a busy copy again, unless the buffer asks for more.
constexpr uint32_t kRenamingLevel = 0x501;

BOOL AddCopy(CRenamableBuffer* buffer, CCmdBufferChunk* copy) {
  if (!copy) return FALSE;
  CmdChunkLink(&buffer->current, copy);
  ++buffer->copies;
  return TRUE;
}

CCmdBufferChunk* CreateCopy(const CRenamableBuffer* buffer) {
  ChunkRequest request;
  PlacementListAdd(&request.placements, buffer->kind, buffer->size);
  return CmdChunkCreate(buffer->adapter, buffer->head, request);
}

// Unlinks the current copy and leaves it to the caller to dispose of. The copy before it becomes
// current; after the last one, current is null.
CCmdBufferChunk* TakeCurrentCopy(CRenamableBuffer* buffer) {
  CCmdBufferChunk* copy = buffer->current;
  copy->previous->next = copy->next;
  copy->next->previous = copy->previous;
  buffer->current = --buffer->copies ? copy->previous : nullptr;
  return copy;
}

// Takes the next copy in the ring, the one left alone longest among those there. If the engine
// still uses it, a new copy is added, up to kMaximumCopies; otherwise the busy one is used and the
// wait is left to the map. Old contents are not carried over.
void Rename(CRenamableBuffer* buffer) {
  buffer->current = buffer->current->next;
  if (GpuResourceRetirePending(buffer->current->resource) && buffer->copies < CRenamableBuffer::kMaximumCopies &&
      (buffer->adapter->shared->boardLevel >= kRenamingLevel || buffer->alwaysRename))
    AddCopy(buffer, CreateCopy(buffer));  // without memory the busy copy has to do
  if (buffer->follower) buffer->follower->OnRenamed(buffer);
}

// Turns the ring until the copy that the process sees is current, so that copy must still be in
// the ring.
void ReleaseClientView(CRenamableBuffer* buffer) {
  const ClientBufferView& view = buffer->clientView;
  while (buffer->current != view.copy) buffer->current = buffer->current->next;
  BufferViewClose(buffer->adapter->firstPdev, buffer->ownerProcess, view, TakeCurrentCopy(buffer), FALSE);
}

// How much of `length` bytes lies inside a buffer of `size`.
uint32_t Clamp(uint32_t length, uint32_t offset, uint32_t size) {
  // An offset at or past the end gives 0 instead of wrapping around. With a size of 128 and an
  // offset of 60 there is room for 68 bytes, so a length of 100 becomes 68.
  const uint32_t room = offset < size ? size - offset : 0;
  return length < room ? length : room;
}

}  // namespace

CRenamableBuffer::CRenamableBuffer(uint32_t size, MemoryKind kind, CAdapter* adapter, uint32_t head, BOOL alwaysRename)
    : ownerProcess(EngGetCurrentProcessId()), adapter(adapter), head(head), kind(kind), size(size),
      alwaysRename(alwaysRename) {}

// Unlocking comes first, while current is still the copy that was locked. The client's copy then
// leaves the ring through BufferViewClose, so the last loop doesn't delete it.
CRenamableBuffer::~CRenamableBuffer() {
  DevLockExpect(adapter);
  while (lockCount) RenamableBufferUnlock(this);
  if (clientView.address) ReleaseClientView(this);
  if (follower) follower->OnBufferGone();
  while (current) CmdChunkDelete(TakeCurrentCopy(this));
}

CRenamableBuffer* RenamableBufferCreate(uint32_t size, MemoryKind kind, CAdapter* adapter, uint32_t head,
                                        BOOL alwaysRename, CGpuResource* surface) {
  DevLockExpect(adapter);
  auto* buffer = new CRenamableBuffer(size, kind, adapter, head, alwaysRename);
  if (!buffer) return nullptr;
  CCmdBufferChunk* first = surface ? CmdChunkCreateOnSurface(adapter, head, surface) : CreateCopy(buffer);
  if (!AddCopy(buffer, first)) {
    delete buffer;
    return nullptr;
  }
  // Later copies are requested by kind, so they go into the same kind of memory as the surface.
  if (surface) buffer->kind = static_cast<MemoryKind>(first->memoryKind);
  return buffer;
}

uint8_t* RenamableBufferLock(CRenamableBuffer* buffer, BOOL wait, BOOL rename) {
  DevLockExpect(buffer->adapter);
  // Inside an outer lock the rename is left out, and the caller gets the copy that is already
  // locked.
  if (rename && !buffer->lockCount) Rename(buffer);
  uint8_t* memory = CmdChunkMap(buffer->current, wait);
  if (memory) ++buffer->lockCount;
  return memory;
}

void RenamableBufferUnlock(CRenamableBuffer* buffer) {
  if (!buffer->lockCount) return;
  --buffer->lockCount;
  CmdChunkUnmap(buffer->current);
}

BOOL RenamableBufferCopyFrom(CRenamableBuffer* buffer, const uint8_t* source, ByteRange range, uint32_t offset) {
  const uint32_t length = Clamp(range.length, offset, buffer->size);
  if (!length) return TRUE;
  // No rename here, as the bytes outside the range have to survive.
  uint8_t* memory = RenamableBufferLock(buffer, TRUE, FALSE);
  if (!memory) return FALSE;
  __builtin_memmove(memory + offset, source + range.offset, length);  // a buffer may be copied into itself
  RenamableBufferUnlock(buffer);
  return TRUE;
}

BOOL RenamableBufferCopyBuffer(CRenamableBuffer* buffer, CRenamableBuffer* source, ByteRange range, uint32_t offset) {
  // Cut by the source here and by the destination in the next function: 100 bytes from offset 200
  // of 256 become 56, and a destination of 64 bytes takes 48 of them at offset 16.
  range.length = Clamp(range.length, range.offset, source->size);
  if (!range.length) return TRUE;
  uint8_t* memory = RenamableBufferLock(source, FALSE, FALSE);
  if (!memory) return FALSE;
  BOOL copied = RenamableBufferCopyFrom(buffer, memory, range, offset);
  RenamableBufferUnlock(source);
  return copied;
}
