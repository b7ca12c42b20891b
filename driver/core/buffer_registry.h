// Memory that the engine was told about, by the addresses at which the engine sees it. While the driver interprets its
// own command stream (CAdapter::registerMode), this is how a device address becomes memory again.
#pragma once

#include "driver/core/containers.h"
#include "driver/core/memory_kind.h"
#include "driver/core/pdev.h"

struct DeclaredRange {
  uint32_t deviceAddress;
  uint8_t* memory;
  uint32_t size;

  bool Covers(uint32_t address) const { return address - deviceAddress < size; }
};

// The ranges that touch one page of device addresses.
struct PageBucket : DevObject {
  struct Node : DevObject {
    Node* next;
    Node* previous;
    DeclaredRange range;
  };

  Node* first = nullptr;
  Node* last = nullptr;
  Node* cursor = nullptr;
  uint32_t count = 0;
};

// Used under the device lock.
class CBufferRegistry : public DevObject {
 public:
  explicit CBufferRegistry(CAdapter* adapter) : adapter(adapter) {}
  ~CBufferRegistry();
  CBufferRegistry(const CBufferRegistry&) = delete;
  CBufferRegistry& operator=(const CBufferRegistry&) = delete;

  CAdapter* adapter;
  DevMap<uint8_t*, DeclaredRange> ranges;  // by their first byte
  DevMap<uint32_t, PageBucket*> pages;     // by device page
  const DeclaredRange* lastHit = nullptr;  // lies in a bucket
};

// Records nothing while the engine fetches its stream itself. FALSE when the memory is declared already or there is no
// room to remember it; the registry is then unchanged.
BOOL DeclareBuffer(CBufferRegistry* registry, void* memory, uint32_t deviceAddress, uint32_t size, MemoryKind kind);
void UndeclareBuffer(CBufferRegistry* registry, void* memory);

// The memory behind a device address; null when nobody declared it.
uint8_t* TranslateLinearAddress(CBufferRegistry* registry, uint32_t deviceAddress);

BOOL BufferRegistryModuleInit(CPdev* pdev);
void BufferRegistryModuleCleanup(CPdev* pdev);

// Also declares the block that driver and miniport share, whose status words the engine writes.
BOOL CaptureTraceModuleInit(CPdev* pdev);
void CaptureTraceModuleCleanup(CPdev* pdev);
