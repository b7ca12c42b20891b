/*
 * Gives the engine one address range over scattered pages of the machine, through a table that
 * lies in system memory itself. PageTableSize settles the range once; the constructor allocates
 * the table, hands its place to the engine and leaves each entry unmapped. PageTableMap and
 * PageTableUnmap then rewrite entries, and both go through PageTableFlush, which can first wait on
 * a fence for work already queued.
 */
#include "driver/memory/page_table.h"

#include "driver/chip/registers.h"
#include "driver/chip/serials.h"
#include "driver/core/board_memory.h"
#include "driver/core/options.h"
#include "driver/core/settings.h"
#include "driver/memory/engine_work.h"
#include "driver/memory/vidmem_layout.h"
#include "platform/sizes.h"

namespace {

constexpr uint32_t kUnmapped = 11;
constexpr uint32_t kSnooped = 8;  // the processor may hold the page in its caches

}  // namespace

uint32_t PageTableSize(const CAdapter* adapter) {
  constexpr uint64_t kForTheSystem = 64 * kMB;
  const uint32_t* words = adapter->shared->systemMemorySize;
  const uint64_t memory = words[0] | uint64_t{words[1]} << 32;
  // Both sides are whole megabytes, so 64.5 MB still counts as 64 and gets the fixed 16 MB. Past
  // this test the subtraction below can't wrap.
  if (memory / kMB <= kForTheSystem / kMB) return 16 * kMB;

  const uint32_t wanted = SettingValue(adapter->settings, Setting::AGPSize);  // MB
  const uint64_t size = uint64_t{wanted && wanted != kUndecided ? wanted : 128} * kMB;
  const uint64_t spare = (memory - kForTheSystem) / 2;
  // A machine with 256 MB has (256 - 64) / 2 = 96 MB to spare, which wins over the default of 128.
  return AlignUp(size < spare ? size : spare, kPageBytes);
}

CEnginePageTable::CEnginePageTable(BOOL* ok, CAdapter* adapter) : adapter(adapter), size(PageTableSize(adapter)) {
  *ok = FALSE;
  const uint32_t tableBytes = size / kPageBytes * sizeof(uint32_t);
  void* memory;
  uint32_t address;
  if (!AllocSysPages(adapter, (tableBytes + kPageBytes - 1) / kPageBytes, &memory, &address)) return;
  entries = static_cast<uint32_t*>(memory);

  for (uint32_t i = 0; i < 4; ++i) RegWrite(adapter, kMmioPageTable0 + 4 * i, 64 * i);
  RegWrite(adapter, kMmioPageTableBase, (address & ~0xFFEu) | 1);
  RegWrite(adapter, kMmioPageTableLast, (address + tableBytes - kPageBytes) & ~(kPageBytes - 1));
  PageTableFlush(this, 0);
  RegWrite(adapter, kMmioPageTableFlush, 1);
  for (uint32_t i = 0; i < size / kPageBytes; ++i) entries[i] = kUnmapped;
  *ok = TRUE;
}

CEnginePageTable::~CEnginePageTable() {
  if (entries) FreeSysPages(adapter, const_cast<uint32_t*>(entries));
}

BOOL PageTableMap(CEnginePageTable* table, uint32_t offset, uint32_t bytes, const uint32_t* frames,
                  uint32_t cacheable) {
  // Subtracting only after the first test keeps a large `bytes` from wrapping past the end.
  if (offset > table->size || bytes > table->size - offset) return FALSE;
  PageTableFlush(table, 1);
  volatile uint32_t* entry = table->entries + offset / kPageBytes;
  // Frame bits 20 to 27 are lost in the shift by 12 and move to bits 4 to 11: frame 0x123456 gives
  // 0x23456010, or 0x23456018 when cacheable.
  for (uint32_t i = 0; i < bytes / kPageBytes; ++i)
    entry[i] = frames[i] << 12 | (frames[i] >> 16 & 0xFF0) | (cacheable ? kSnooped : 0);
  return TRUE;
}

void PageTableUnmap(CEnginePageTable* table, uint32_t offset, uint32_t bytes) {
  PageTableFlush(table, table->adapter->shared->attachWord == 1);
  volatile uint32_t* entry = table->entries + offset / kPageBytes;
  for (uint32_t i = 0; i < bytes / kPageBytes; ++i) entry[i] = kUnmapped;
}

void PageTableFlush(CEnginePageTable* table, uint32_t wait) {
  CAdapter* adapter = table->adapter;
  if (CPrimaryDmaBuffer* ring = wait ? FenceRing(adapter) : nullptr) {
    const uint32_t serial = EmitUseFence(ring);
    while (!FencePassed(adapter->shared, serial)) KernelPause("the engine before its page table changes");
  }
  RegWrite(adapter, kMmioPageTableFlush, 256);
  RegWrite(adapter, kMmioPageTableFlush, 0);
}
