// Engine virtual memory: pages of the machine that the engine sees as one range, through a table of its own.
#pragma once

#include "driver/core/pdev.h"

struct CEnginePageTable : DevObject {
  CEnginePageTable(BOOL* ok, CAdapter* adapter);
  ~CEnginePageTable();
  CEnginePageTable(const CEnginePageTable&) = delete;
  CEnginePageTable& operator=(const CEnginePageTable&) = delete;

  CAdapter* adapter;
  uint32_t size;                        // bytes that the engine can reach through the table
  volatile uint32_t* entries = nullptr; // one for each page
};

// How much of the machine's memory the engine may get.
uint32_t PageTableSize(const CAdapter* adapter);

// Offsets and sizes are whole pages. FALSE when they don't lie in the range.
BOOL PageTableMap(CEnginePageTable* table, uint32_t offset, uint32_t bytes, const uint32_t* frames, uint32_t cacheable);
void PageTableUnmap(CEnginePageTable* table, uint32_t offset, uint32_t bytes);
// Makes the engine read the table anew; `wait`: not before it has done all work so far.
void PageTableFlush(CEnginePageTable* table, uint32_t wait);
