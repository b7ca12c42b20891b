/*
 * Finds the processor's address for a device address, which register mode needs to read the
 * command stream itself. DeclareBuffer enters a range by its memory pointer and copies it into a
 * bucket for each page that it touches; TranslateLinearAddress tries the last hit, then only the
 * bucket of the address's page. Outside register mode nothing is recorded and no address is found.
 * Lookups move lastHit and the bucket's cursor, so they need the device lock as much as changes
 * do. The registry must exist before CaptureTraceModuleInit, which declares the shared block in
 * it.
 */
#include "driver/core/buffer_registry.h"

#include "driver/core/device_lock.h"
#include "driver/core/node_list.h"
#include "platform/sizes.h"

namespace {

uint32_t PageOf(uint32_t address) { return address & ~(kPageBytes - 1); }

// A range may end at the top of the address space, so pages are counted, not compared.
uint32_t PageCount(const DeclaredRange& range) {
  // With 4096-byte pages, 0x20 bytes at 0x1FF0 give (0xFF0 + 0x20 + 0xFFF) / 0x1000 = 2 pages. The
  // 64-bit sum keeps a large size from overflowing.
  return static_cast<uint32_t>((uint64_t{range.deviceAddress % kPageBytes} + range.size + kPageBytes - 1) / kPageBytes);
}

BOOL BucketAppend(PageBucket* bucket, const DeclaredRange& range) {
  auto* node = new PageBucket::Node;
  if (!node) return FALSE;
  node->range = range;
  LinkLast(bucket, node);
  ++bucket->count;
  return TRUE;
}

void BucketRemove(PageBucket* bucket, PageBucket::Node* node) {
  Unlink(bucket, node);
  --bucket->count;
  delete node;
}

void DeleteBucket(PageBucket* bucket) {
  while (bucket->first) BucketRemove(bucket, bucket->first);
  delete bucket;
}

BOOL ListCursorAdvance(PageBucket* bucket) {
  if (!bucket->cursor || !bucket->cursor->next) return FALSE;
  bucket->cursor = bucket->cursor->next;
  return TRUE;
}

// Null when memory runs out. A new bucket is still empty, so the caller has to fill it or have it
// removed.
PageBucket* BucketForPage(CBufferRegistry* registry, uint32_t page) {
  if (PageBucket** known = registry->pages.Find(page)) return *known;
  auto* bucket = new PageBucket;
  if (bucket && !registry->pages.Set(page, bucket)) {
    delete bucket;
    return nullptr;
  }
  return bucket;
}

void RemoveFromPage(CBufferRegistry* registry, uint32_t page, const uint8_t* memory) {
  PageBucket** known = registry->pages.Find(page);
  if (!known) return;
  PageBucket* bucket = *known;
  for (PageBucket::Node *node = bucket->first, *next; node; node = next) {
    next = node->next;
    if (node->range.memory != memory) continue;
    // lastHit points into the node, so it has to be cleared before the node goes.
    if (registry->lastHit == &node->range) registry->lastHit = nullptr;
    BucketRemove(bucket, node);
  }
  // No empty bucket may stay in the table: FindRange looks at the first node without a test.
  if (bucket->count) return;
  registry->pages.Erase(page);
  delete bucket;
}

const DeclaredRange* FindRange(CBufferRegistry* registry, uint32_t address) {
  if (registry->lastHit && registry->lastHit->Covers(address)) return registry->lastHit;
  PageBucket** known = registry->pages.Find(PageOf(address));
  if (!known) return nullptr;
  PageBucket* bucket = *known;
  bucket->cursor = bucket->first;
  do {
    if (bucket->cursor->range.Covers(address)) return registry->lastHit = &bucket->cursor->range;
  } while (ListCursorAdvance(bucket));
  return nullptr;
}

}  // namespace

// Records what the driver hands to the engine. Nothing switches it on.
class CCaptureTrace : public DevObject {
 public:
  explicit CCaptureTrace(CAdapter* adapter) : adapter(adapter) {}

  CAdapter* adapter;
  WCHAR fileName[260] = u"QVL_IN_FILE.in";
  const WCHAR* lines[10] = {};
  uint32_t active = 0;
};

CBufferRegistry::~CBufferRegistry() {
  // The table holds bare pointers, so the buckets have to be deleted one by one.
  for (auto& page : pages) DeleteBucket(page.value);
}

BOOL DeclareBuffer(CBufferRegistry* registry, void* memory, uint32_t deviceAddress, uint32_t size, MemoryKind) {
  DevLockExpect(registry->adapter);
  if (!registry->adapter->registerMode) return TRUE;
  DeclaredRange range = {deviceAddress, static_cast<uint8_t*>(memory), size};
  // Memory that is declared already is refused, and its first entry stays as it was.
  if (registry->ranges.Find(range.memory) || !registry->ranges.Set(range.memory, range)) return FALSE;
  uint32_t page = PageOf(deviceAddress);
  // The page address may wrap to 0 after the last page; the count ends the loop.
  for (uint32_t left = PageCount(range); left; --left, page += kPageBytes) {
    PageBucket* bucket = BucketForPage(registry, page);
    if (bucket && BucketAppend(bucket, range)) continue;
    // The caller gives the memory back: nothing may lead to it any more.
    UndeclareBuffer(registry, memory);
    return FALSE;
  }
  return TRUE;
}

void UndeclareBuffer(CBufferRegistry* registry, void* memory) {
  DevLockExpect(registry->adapter);
  const DeclaredRange* known = registry->ranges.Find(static_cast<uint8_t*>(memory));
  // Memory that was never declared is passed over, so cleanup can call this whether or not
  // register mode was on.
  if (!known) return;
  uint32_t page = PageOf(known->deviceAddress);
  for (uint32_t left = PageCount(*known); left; --left, page += kPageBytes) {
    RemoveFromPage(registry, page, known->memory);
  }
  registry->ranges.Erase(known->memory);
}

uint8_t* TranslateLinearAddress(CBufferRegistry* registry, uint32_t deviceAddress) {
  if (!registry->adapter->registerMode) return nullptr;
  const DeclaredRange* range = FindRange(registry, deviceAddress);
  // For a range at 0x10000, device address 0x10024 gives memory + 0x24. On null the interpreter
  // reads 0 and drops its stores.
  return range ? range->memory + (deviceAddress - range->deviceAddress) : nullptr;
}

BOOL BufferRegistryModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  if (IsSolePdev(pdev)) adapter->bufferRegistry = new CBufferRegistry(adapter);
  return adapter->bufferRegistry != nullptr;
}

void BufferRegistryModuleCleanup(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return;
  delete pdev->adapter->bufferRegistry;
  pdev->adapter->bufferRegistry = nullptr;
}

BOOL CaptureTraceModuleInit(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return TRUE;
  CAdapter* adapter = pdev->adapter;
  adapter->captureTrace = new CCaptureTrace(adapter);
  if (!adapter->captureTrace) return FALSE;
  MiniportShared* shared = adapter->shared;
  if (DeclareBuffer(adapter->bufferRegistry, shared, shared->deviceAddress, sizeof(MiniportShared), MemoryKind::Bus)) {
    return TRUE;
  }
  CaptureTraceModuleCleanup(pdev);
  return FALSE;
}

// Leaves the shared block declared; RegIoModuleCleanup takes that back and needs the registry for
// it.
void CaptureTraceModuleCleanup(CPdev* pdev) {
  if (!IsSolePdev(pdev)) return;
  delete pdev->adapter->captureTrace;
  pdev->adapter->captureTrace = nullptr;
}
