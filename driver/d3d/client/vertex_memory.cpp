/*
 * Gives a client process memory that it and the engine both reach: buffers, streams that can be
 * refilled, and a page of completion slots. The create calls check the handle, build the object,
 * enter it in the client's table last, and delete it again when a step fails. A buffer has pages
 * of its own, lies inside another buffer, borrows from a stream or a locked resource, or is the
 * client's own memory. An owner that goes first takes the memory from those that depend on it.
 * FreePages follows a wait for the engine while the device is enabled.
 */
#include "driver/d3d/client/vertex_memory.h"

#include "driver/chip/registers.h"
#include "driver/core/board_memory.h"
#include "driver/core/settings.h"
#include "driver/d3d/client/functions.h"
#include "driver/memory/heap.h"
#include "platform/board.h"
#include "platform/sizes.h"

namespace {

// 128 MiB, far enough below 4 GiB that rounding a size up to whole pages can't wrap around to
// zero.
constexpr uint32_t kLargest = 0x8000000;

// The chunk goes to exactly one of the two calls. A view without an address means that OpenView
// failed or was never reached.
void FreePages(CPdev* pdev, uint32_t process, const ClientBufferView& view, CCmdBufferChunk* pages, BOOL isLost) {
  if (view.address) BufferViewClose(pdev, reinterpret_cast<HANDLE>(process), view, pages, isLost);
  else CmdChunkDelete(pages);
}

// Writes the view only after each step has succeeded, so after a failure its address is still 0,
// as FreePages expects.
BOOL OpenView(CPdev* pdev, const void* memory, uint32_t bytes, BOOL isAsItIs, ClientBufferView* view) {
  SeenPagesCloseLeft(pdev, kPagesOfOpenGl);  // now the program knows that the mode has changed
  MapPagesReply reply = {};
  const auto address = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(memory));
  if (!RegisterProcess(pdev, CurrentProcess(), kProcessD3dBuffers) ||
      !MapAperturePages(pdev, bytes / kPageBytes, address, isAsItIs, &reply) || !reply.address)
    return FALSE;
  *view = {pdev->headIndex, reply.token, reply.address, nullptr};
  return TRUE;
}

}  // namespace

// ---- Completion slots -----------------------------------------------------------------------------------------------

CKeyedHandleTable* CKeyedHandleTable::KeyedPagesAlloc(const CClient* client) {
  CPdev* pdev = client->pdev;
  auto* page = new CKeyedHandleTable(client);
  if (!page) return nullptr;
  ChunkRequest request;
  PlacementListAdd(&request.placements, MemoryKind::Bus, kPageBytes);
  page->pages_ = CmdChunkCreate(pdev->adapter, pdev->headIndex, request);
  if (page->pages_) {
    page->memory_ = reinterpret_cast<uint32_t*>(page->pages_->cpuBase);
    page->deviceAddress_ = page->pages_->busBase;
    // Each slot's address is built from this word, so the flag set here reaches all of them.
    if (SettingValue(pdev, Setting::DMAWriteEvent)) page->deviceAddress_ |= kStoreInterrupts;
    if (OpenView(pdev, page->memory_, kPageBytes, TRUE, &page->view_)) return page;
  }
  // The destructor copes with missing pages and with a missing view, so this serves both failures.
  delete page;
  return nullptr;
}

CKeyedHandleTable::~CKeyedHandleTable() {
  if (!pages_) return;
  // The engine may still have stores for it.
  if (client_->pdev->enabled) EngineDrainWait(client_->pdev->adapter);
  // The process noted at construction counts here, not the one that happens to run the destructor.
  FreePages(client_->pdev, process_, view_, pages_, FALSE);
}

// Looks for the context's own slot first and for a free one only after that; the other way round,
// one context could take up two. The index stays at kSlots as long as neither is found.
BOOL CKeyedHandleTable::KeyedSlotAlloc(const CClientContext* context, CompletionSlot* slot) {
  uint32_t i = 0;
  while (i < kSlots && users_[i] != context) ++i;
  for (uint32_t free = 0; i == kSlots && free < kSlots; ++free)
    if (!users_[free]) i = free;
  if (i == kSlots) return FALSE;
  // Draws of the one that had it may still be under way.
  EngineDrainWait(client_->pdev->adapter);
  users_[i] = context;
  // Slot 3 begins at byte 96, which is word 24 of memory_.
  const uint32_t offset = i * kSlotBytes;
  // Cleared after the wait above, or a late store for the former user could land in the fresh
  // slot.
  MemFill(memory_ + offset / 4, 0, kSlotBytes);
  constexpr uint32_t kSignals = 2;  // the miniport tells of such stores
  const uint32_t signals = SettingValue(client_->pdev, Setting::DMAWriteEvent) ? kSignals : 0;
  *slot = {memory_ + offset / 4, view_.address + offset, (deviceAddress_ + offset) | signals};
  return TRUE;
}

// Neither waits nor clears: KeyedSlotAlloc does both when it hands the slot out again.
void CKeyedHandleTable::KeyedSlotFree(const CClientContext* context) {
  for (const CClientContext*& user : users_)
    if (user == context) user = nullptr;
}

// An address below the page wraps to a huge offset and fails the first test. The second subtracts
// instead of adding, so a large byte count can't overflow: in a page of 4096 bytes, offset 4092
// has room for 4 bytes but not for 8.
bool CKeyedHandleTable::Holds(uint32_t deviceAddress, uint32_t bytes) const {
  const uint32_t offset = (deviceAddress & ~3u) - (deviceAddress_ & ~3u);
  return offset < kPageBytes && bytes <= kPageBytes - offset;
}

// Slots that lie in a buffer of the client instead are left alone. The contexts come before the
// delete because Holds needs the page, and the null at the end keeps ClientLends from asking it
// later.
void ClientFreeCompletionPage(CClient* client) {
  if (!client->completionPage) return;
  for (const auto& [handle, context] : client->contexts)
    if (client->completionPage->Holds(context->slot.deviceAddress, 4)) context->slot = {};
  delete client->completionPage;
  client->completionPage = nullptr;
}

// Borrowed buffers are passed over, since their memory is a stream's or a resource's. The range
// has to fit into a single buffer or the page; two neighbours that cover it together don't count.
BOOL ClientLends(CClient* client, uint32_t deviceAddress, uint32_t bytes) {
  for (const auto& [handle, buffer] : client->buffers)
    if (!buffer->lender && buffer->Holds(deviceAddress, bytes)) return TRUE;
  return client->completionPage && client->completionPage->Holds(deviceAddress, bytes);
}

// ---- Buffers --------------------------------------------------------------------------------------------------------

namespace {

// Pages that the engine reads while the client writes them.
BOOL GetPages(CPdev* pdev, CClientBuffer* buffer) {
  ChunkRequest request;
  PlacementListAdd(&request.placements, buffer->kind == kBufferInVideoMemory ? MemoryKind::NonLocal : MemoryKind::Bus,
                   buffer->size);
  buffer->chunk = CmdChunkCreate(pdev->adapter, pdev->headIndex, request);
  // The client keeps one address for the buffer's whole life, so the chunk has to stay mapped. On
  // FALSE it remains in the buffer, and ReleaseMemory frees it when ClientEscCreateBuffer deletes
  // the buffer.
  if (!buffer->chunk || !buffer->chunk->permanentlyMapped) return FALSE;
  buffer->process = CurrentProcess();
  const BOOL isAsItIs = !IsVirtualMemoryOn(pdev->adapter->settings, pdev->adapter);
  if (!OpenView(pdev, buffer->chunk->cpuBase, buffer->size, isAsItIs, &buffer->view)) return FALSE;
  buffer->userAddress = buffer->view.address;
  // Until this is set, Holds answers false for the buffer.
  buffer->deviceAddress = buffer->chunk->busBase | buffer->chunk->placementKind;
  return TRUE;
}

// A part of another buffer, under a handle of its own.
BOOL GetPart(CClient* client, const ClientCreateBuffer& request, CClientBuffer* buffer) {
  for (const auto& [handle, other] : client->buffers) {
    // Only a buffer that is neither a part nor borrowed can be the outer one. So `inside` is never
    // more than one step deep, and the destructor needs to look no further.
    if (other->inside || other->lender || !other->Holds(request.deviceAddress, buffer->size)) continue;
    buffer->inside = other;
    const uint32_t offset = (request.deviceAddress & ~3u) - (other->deviceAddress & ~3u);
    buffer->userAddress = other->userAddress + offset;
    // The offset is a multiple of 4, so the kind in bits 0 and 1 comes through the sum unchanged.
    buffer->deviceAddress = other->deviceAddress + offset;
    return TRUE;
  }
  return FALSE;
}

// In memory that the client knows from a stream, or from a resource that it has locked.
BOOL Borrow(CClient* client, const ClientCreateBuffer& request, CClientBuffer* buffer) {
  const auto isIn = [&](const void* lender, uint32_t start, uint32_t size) {
    const uint32_t offset = (request.deviceAddress & ~3u) - (start & ~3u);
    // The first test makes sure that size - offset can't wrap in the second. The buffer is changed
    // only when both pass, so the search can go on after a miss.
    if (offset >= size || buffer->size > size - offset) return FALSE;
    buffer->lender = lender;
    buffer->userAddress = request.address;
    buffer->deviceAddress = start + offset;
    return TRUE;
  };
  for (const auto& [handle, stream] : client->streams) {
    const CCmdBufferChunk* copy = stream->buffer ? stream->buffer->current : nullptr;
    if (copy && isIn(stream, copy->busBase | copy->placementKind, stream->buffer->size)) return TRUE;
  }
  for (const auto& [handle, resource] : client->resources) {
    const CSurface* surface = resource->locked;
    if (surface && surface->block && isIn(resource, surface->placementWord, surface->block->usableSize)) return TRUE;
  }
  return FALSE;
}

BOOL ClientBufferCreate(const ClientCall& call, const ClientCreateBuffer& request, CClientBuffer* buffer) {
  if (!request.size || request.size > kLargest) return FALSE;
  buffer->kind = request.kind;
  buffer->choice = request.choice;
  // With pages of 4096 bytes, 5000 becomes 8192. GetPart and Borrow compare this rounded size, so
  // a range whose last page runs past its owner is refused.
  buffer->size = AlignUp(request.size, kPageBytes);
  switch (request.kind) {
    case kBufferInVideoMemory:
    case kBufferInPages:
      if (!request.isProvided) return GetPages(call.pdev, buffer);
      // GetPart leaves the buffer as it was when it finds nothing, so Borrow can follow it.
      return GetPart(call.client, request, buffer) || Borrow(call.client, request, buffer);
    // Holds asks IsClients first, so this address isn't mistaken for one of the engine's.
    case kBufferOfClient: buffer->userAddress = buffer->deviceAddress = request.address; return TRUE;
    default: return FALSE;
  }
}

// Draws that are under way still read it.
void ForgetBuffer(const CClientBuffer* buffer) {
  for (const auto& [handle, context] : buffer->client->contexts) {
    if (context->vertexBuffer == buffer) context->vertexBuffer = nullptr;
    for (CD3dContext* each : context->contexts)
      for (uint32_t stream = 0; each && stream < kVertexStreams; ++stream) {
        // Source describes this buffer with the stride and offset that the stream has now, so
        // equality means that the stream reads from it. The addresses are part of that, which is
        // why ForgetBuffer has to run before ReleaseMemory sets them to zero.
        const VertexSource& source = each->state->streams.streams[stream];
        if (source == buffer->Source(source.stride, source.offset)) CtxSetStreamSource(each->state, stream, {});
      }
  }
}

}  // namespace

CClientBuffer::~CClientBuffer() {
  ForgetBuffer(this);
  // Lists that use a part are found through `inside`, so they come before the loop below, which
  // clears that field.
  for (const auto& [handle, list] : client->lists)
    if (list->buffer && (list->buffer == this || list->buffer->inside == this)) list->buffer = nullptr;
  for (const auto& [handle, other] : client->buffers) {
    if (other->inside != this) continue;
    ForgetBuffer(other);
    // A part has no chunk and no lender, so this doesn't wait. The wait comes with the owner's own
    // ReleaseMemory, before the pages go.
    other->ReleaseMemory();
  }
  ReleaseMemory();
}

// Kind, choice and size stay, while everything that leads to memory is cleared. A second call
// therefore finds nothing to wait for or to free.
void CClientBuffer::ReleaseMemory(BOOL isLost) {
  if ((chunk || lender) && client->pdev->enabled) EngineDrainWait(client->adapter);
  // Has to happen while deviceAddress still names the chunk, or Holds would find nothing. Slots
  // with a `memory` pointer come from KeyedSlotAlloc and lie in the completion page.
  if (chunk)
    for (const auto& [handle, context] : client->contexts)
      if (!context->slot.memory && Holds(context->slot.deviceAddress, 4)) context->slot = {};
  if (chunk) FreePages(client->pdev, process, view, chunk, isLost);
  chunk = nullptr;
  inside = nullptr;
  lender = nullptr;
  view = {};
  userAddress = deviceAddress = 0;
}

// The lender must not be null: that would match each buffer that borrows nothing.
void ClientEndLoans(CClient* client, const void* lender) {
  for (const auto& [handle, buffer] : client->buffers) {
    if (buffer->lender != lender) continue;
    ForgetBuffer(buffer);
    buffer->ReleaseMemory();
  }
}

uint32_t ClientEscCreateBuffer(const ClientCall& call, const ClientCreateBuffer& request,
                               ClientCreateBufferReply* reply) {
  constexpr uint32_t kNoBuffers = 1u << 2;  // of BmDebugFlags
  // Bit 2 turns buffers off: flags of 4 or 6 do, 3 doesn't. The client's own memory is accepted
  // regardless.
  const bool areOffered =
      !(SettingValue(call.pdev, Setting::BmDebugFlags) & kNoBuffers) && SettingValue(call.pdev, Setting::TessaryEnable);
  if (request.kind != kBufferOfClient && !areOffered) return kClientNoBuffers;
  if (!request.buffer) return kClientBufferZero;
  auto& buffers = call.client->buffers;
  if (buffers.Find(request.buffer)) return kClientBufferInUse;
  auto* buffer = new CClientBuffer(call.client);
  if (!buffer) return kClientOutOfMemory;
  uint32_t status = kClientDone;
  if (!ClientBufferCreate(call, request, buffer)) status = kClientBufferRefused;
  else if (!buffers.Set(request.buffer, buffer)) status = kClientBufferNotEntered;
  // Relies on kClientDone being zero. The buffer isn't in the table after either failure, so no
  // handle is left that leads to it.
  if (status) {
    delete buffer;
    return status;
  }
  reply->address = buffer->userAddress;
  // The client gets the bare address: 0x10001 goes out as 0x10000. Its own address is returned
  // with all its bits.
  reply->deviceAddress = buffer->IsClients() ? buffer->deviceAddress : buffer->deviceAddress & ~3u;
  reply->size = buffer->size;
  return kClientDone;
}

uint32_t ClientEscDestroyBuffer(const ClientCall& call, const ClientDestroyBuffer& request, ClientReply*) {
  if (!request.buffer) return kClientBufferZero;
  CClientBuffer* buffer = ClientFind(call.client->buffers, request.buffer);
  if (!buffer) return kClientUnknownBuffer;
  // Erased before the delete, because the destructor walks this table and must not meet the buffer
  // that is going.
  call.client->buffers.Erase(request.buffer);
  delete buffer;
  return kClientDone;
}

// ---- Streams --------------------------------------------------------------------------------------------------------

BOOL StreamBufferCreate(CPdev* pdev, CClientStream* stream, uint32_t size) {
  if (!size || size > kLargest) return FALSE;
  // NonLocal memory is tried first, and Bus only when that gave no buffer.
  for (const MemoryKind kind : {MemoryKind::NonLocal, MemoryKind::Bus}) {
    if (stream->buffer) break;
    stream->buffer =
        RenamableBufferCreate(AlignUp(size, kPageBytes), kind, pdev->adapter, pdev->headIndex, TRUE, nullptr);
  }
  if (!stream->buffer) return FALSE;
  D3dLocalRecord* record = stream->client->record;
  // If there is no view, the buffer stays with the stream, whose destructor deletes it.
  stream->view = D3dViewFindOrCreate(record, kViewBuffer, HandleTableNextFree(&record->views[kViewBuffer]));
  if (stream->view) BuildBufferView(stream->view, stream->buffer);
  return stream->view != nullptr;
}

// Loans end while the memory is still there, then the view goes, and the buffer that it describes
// comes last.
CClientStream::~CClientStream() {
  ClientEndLoans(client, this);
  if (view) D3dHandleDestroy(client->record, kViewBuffer, view->handle);
  delete buffer;
}

namespace {

// `copy` (to, size) fills the place, or answers FALSE.
template <class Copy>
BOOL Upload(CClientStream* stream, uint32_t size, uint32_t offset, Copy copy) {
  CRenamableBuffer* buffer = stream->buffer;
  if (!buffer) return FALSE;
  if (offset >= buffer->size) return TRUE;
  // In a buffer of 4096 bytes, 200 bytes at offset 4000 are cut to 96.
  if (size > buffer->size - offset) size = buffer->size - offset;
  if (!size) return TRUE;
  // Draws that are under way go on reading the old copy. The rest of it belongs to the new one, too.
  CCmdBufferChunk* old = buffer->current;
  const BOOL isBusy = GpuResourceRetirePending(old->resource);
  uint8_t* memory = RenamableBufferLock(buffer, FALSE, isBusy);
  // The copy that the lock gave may itself still be in use. Then it is unlocked and locked once
  // more with the other flag, and must not be written before that.
  if (memory && GpuResourceRetirePending(buffer->current->resource)) {
    RenamableBufferUnlock(buffer);
    memory = RenamableBufferLock(buffer, TRUE, FALSE);
  }
  if (!memory) return FALSE;
  // Needed only if the lock switched to another copy. An upload of the full size overwrites all of
  // it and can do without.
  if (buffer->current != old && size < buffer->size) MemCopyBytes(memory, old->cpuBase, buffer->size);
  // The answer is kept until after the unlock, so that a failed read gives the lock back, too.
  const BOOL isRead = copy(memory + offset, size);
  RenamableBufferUnlock(buffer);
  return isRead;
}

}  // namespace

BOOL StreamUpload(CClientStream* stream, uint32_t address, uint32_t size, uint32_t offset) {
  return Upload(stream, size, offset, [address](uint8_t* to, uint32_t bytes) {
    return KernelCopyFromUser(to, reinterpret_cast<const void*>(address), bytes);
  });
}

BOOL StreamUpload(CClientStream* stream, const uint8_t* data, uint32_t size) {
  return Upload(stream, size, 0, [data](uint8_t* to, uint32_t bytes) -> BOOL {
    MemCopyBytes(to, data, bytes);
    return TRUE;
  });
}

uint32_t ClientEscCreateStream(const ClientCall& call, const ClientCreateStream& request,
                               ClientCreateStreamReply* reply) {
  if (!request.stream) return kClientStreamZero;
  auto& streams = call.client->streams;
  if (streams.Find(request.stream)) return kClientStreamInUse;
  auto* stream = new CClientStream(call.client);
  if (!stream) return kClientOutOfMemory;
  uint32_t status = kClientDone;
  // A stream that starts empty skips the upload, and its address isn't read.
  if (!StreamBufferCreate(call.pdev, stream, request.size) ||
      (!request.isEmpty && !StreamUpload(stream, request.address, request.size, 0)))
    status = kClientStreamRefused;
  else if (!streams.Set(request.stream, stream)) status = kClientStreamNotEntered;
  if (status) {
    delete stream;
    return status;
  }
  reply->identity = stream->view->handle;
  // Names the copy that is current now; a later upload may switch to another.
  reply->deviceAddress = stream->buffer->current->busBase;
  return kClientDone;
}

uint32_t ClientEscDestroyStream(const ClientCall& call, const ClientDestroyStream& request, ClientReply*) {
  if (!request.stream) return kClientStreamZero;
  CClientStream* stream = ClientFind(call.client->streams, request.stream);
  if (!stream) return kClientUnknownStream;
  call.client->streams.Erase(request.stream);
  delete stream;
  return kClientDone;
}

uint32_t ClientEscUploadStream(const ClientCall& call, const ClientUploadStream& request, ClientReply*) {
  if (!request.stream) return kClientStreamZero;
  CClientStream* stream = ClientFind(call.client->streams, request.stream);
  // The condition takes in both sides of the ||, so an unknown stream answers kClientDone without
  // an upload.
  return !stream || StreamUpload(stream, request.address, request.size, request.offset) ? kClientDone
                                                                                        : kClientUploadFailed;
}

// ---- All of it ------------------------------------------------------------------------------------------------------

void ClientLoseVertexMemory(CClient* client) {
  // The client's own memory doesn't depend on the mode, so those buffers keep their addresses.
  for (const auto& [handle, buffer] : client->buffers)
    if (!buffer->IsClients()) buffer->ReleaseMemory(TRUE);
}

void ClientFreeVertexMemory(CClient* client) {
  // Buffers go first: their destructor still looks through the lists, and the streams then have no
  // loans left to end.
  ClientDeleteAll(&client->buffers);
  ClientDeleteAll(&client->streams);
  ClientDeleteAll(&client->lists);
  ClientFreeCompletionPage(client);
}
