#include "driver/d3d/client/vertex_memory.h"

#include "driver/chip/registers.h"
#include "driver/core/board_memory.h"

CCompletionPage* CCompletionPage::Create(CPdev* pdev) {
  constexpr uint32_t kAsItIs = 1;  // the pages aren't the engine's virtual ones
  auto* page = new CCompletionPage(pdev);
  if (!page) return nullptr;
  void* memory = nullptr;
  if (RegisterProcess(pdev, CurrentProcess(), kProcessD3dBuffers) &&
      AllocSysPages(pdev->adapter, 1, &memory, &page->deviceAddress_)) {
    page->memory_ = static_cast<uint32_t*>(memory);
    const auto address = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(memory));
    if (MapAperturePages(pdev, 1, address, kAsItIs, &page->mapping_) && page->mapping_.address) return page;
  }
  delete page;
  return nullptr;
}

CCompletionPage::~CCompletionPage() {
  if (!memory_) return;
  // The engine may still have stores for it.
  if (pdev_->enabled) EngineDrainWait(pdev_->adapter);
  if (mapping_.address) {
    if (process_ == CurrentProcess()) UnmapAperturePages(pdev_, mapping_.address, mapping_.token);
    else BufferViewReleaseLater(pdev_, reinterpret_cast<HANDLE>(process_), {pdev_->headIndex, mapping_.token, mapping_.address, nullptr});
  }
  FreeSysPages(pdev_->adapter, memory_);
}

BOOL CCompletionPage::Take(const CClientContext* context, CompletionSlot* slot) {
  uint32_t i = 0;
  while (i < kSlots && users_[i] != context) ++i;
  for (uint32_t free = 0; i == kSlots && free < kSlots; ++free)
    if (!users_[free]) i = free;
  if (i == kSlots) return FALSE;
  // Draws of the one that had it may still be under way.
  EngineDrainWait(pdev_->adapter);
  users_[i] = context;
  const uint32_t offset = i * kSlotBytes;
  MemFill(memory_ + offset / 4, 0, kSlotBytes);
  *slot = {memory_ + offset / 4, mapping_.address + offset, deviceAddress_ + offset};
  return TRUE;
}

void CCompletionPage::Free(const CClientContext* context) {
  for (const CClientContext*& user : users_)
    if (user == context) user = nullptr;
}

void ClientFreeCompletionPage(CClient* client) {
  if (!client->completionPage) return;
  for (const auto& [handle, context] : client->contexts)
    if (context->slot.memory) context->slot = {};
  delete client->completionPage;
  client->completionPage = nullptr;
}

BOOL ClientLends(const CClient* client, uint32_t deviceAddress, uint32_t bytes) {
  constexpr uint32_t kPageBytes = CCompletionPage::kSlots * CCompletionPage::kSlotBytes;
  const CCompletionPage* page = client->completionPage;
  if (!page) return FALSE;
  const uint32_t offset = (deviceAddress & ~3u) - (page->DeviceAddress() & ~3u);
  return offset < kPageBytes && bytes <= kPageBytes - offset;
}

void ClientLoseVertexMemory(CClient*) {}
void ClientFreeVertexMemory(CClient* client) { ClientFreeCompletionPage(client); }
