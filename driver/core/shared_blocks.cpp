#include "driver/core/shared_blocks.h"

#include "driver/core/requests.h"

namespace {

// Chosen by the miniport at the first attach; the same for all boards.
constinit uint32_t attachWord = 0;

}  // namespace

BOOL MiniportAttachShared(CPdev* pdev) {
  const AttachRequest request = {attachWord, sizeof(CAdapter), {}};
  AttachReply reply = {};
  if (!MiniportRequest(pdev->miniport, kRequestAttach, &request, &reply)) return FALSE;
  if (attachWord == 0) attachWord = reply.attachWord;

  // A block of another size belongs to another miniport: nothing may be written there.
  auto* adapter = static_cast<CAdapter*>(reply.adapter);
  if (!adapter || !reply.shared || reply.shared->size != sizeof(MiniportShared)) return FALSE;
  if (reply.gamma && reply.gamma->size != sizeof(GammaBlock)) return FALSE;

  pdev->adapter = adapter;
  pdev->shared = adapter->shared = reply.shared;
  adapter->gamma = reply.gamma;
  adapter->attachWord = reply.shared->attachWord = attachWord;
  if (!adapter->firstPdev) adapter->hardwareAccessCount = 0;  // else another device may hold the hardware right now
  return TRUE;
}

void MiniportDetachShared(CPdev* pdev) {
  uint32_t reply;
  MiniportRequest(pdev->miniport, kRequestDetach, &attachWord, &reply);
}

void ForgetAttachWord() { attachWord = 0; }

BOOL PdevLoadChipFlags(CPdev* pdev) {
  pdev->chipWord = pdev->adapter->chipWord = pdev->shared->chipWord;
  return TRUE;
}

uint32_t HeadIndexToCode(uint32_t headIndex) {
  switch (headIndex) {
    case 1: return 1;
    case 3: return 2;
    default: return 0;
  }
}

HANDLE* HeadHandleForIndex(CAdapter* adapter, uint32_t index) {
  if (!adapter) return nullptr;
  if (index < 2) return adapter->headHandles[index];
  if (index == kAnyHead) {
    for (HANDLE* handle : adapter->headHandles)
      if (handle) return handle;
  }
  return nullptr;
}

BOOL HeadHandleModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  const uint32_t head = pdev->headIndex;
  if (head >= sizeof(adapter->headHandles) / sizeof(adapter->headHandles[0])) return FALSE;
  if (IsOnlyPdevOnHead(pdev) && !adapter->headHandles[head]) {
    adapter->headHandleValues[head] = pdev->miniport;
    adapter->headHandles[head] = &adapter->headHandleValues[head];
  }
  return adapter->headHandles[head] != nullptr;
}

void HeadHandleModuleCleanup(CPdev* pdev) {
  if (!IsOnlyPdevOnHead(pdev)) return;
  pdev->adapter->headHandleValues[pdev->headIndex] = nullptr;
  pdev->adapter->headHandles[pdev->headIndex] = nullptr;
}
