/*
 * Obtains and frees the buffer for a caller's floating-point state, whose size is asked for at
 * construction.
 */
#include "driver/core/fpu_area.h"

#include "driver/core/requests.h"

// Without a buffer the engine returns the size it needs.
CFpuSaveArea::CFpuSaveArea() : size(EngSaveFloatingPointState(nullptr, 0)) {}

CFpuSaveArea::~CFpuSaveArea() { FpuSaveAreaRelease(this); }

BOOL FpuSaveAreaAttach(CFpuSaveArea* area, CPdev* pdev) {
  area->pdev = pdev;
  if (pdev && !area->buffer && area->size) area->buffer = MiniportAllocMemory(pdev, area->size);
  return area->buffer != nullptr;
}

void FpuSaveAreaRelease(CFpuSaveArea* area) {
  if (!area->pdev || !area->buffer) return;
  MiniportFreeMemory(area->pdev, area->buffer);
  // Makes a second release, such as the destructor's after module cleanup, do nothing.
  area->buffer = nullptr;
}

BOOL FpuAreaModuleInit(CPdev* pdev) {
  FpuSaveAreaAttach(&pdev->fpuArea, pdev);
  return TRUE;
}

void FpuAreaModuleCleanup(CPdev* pdev) { FpuSaveAreaRelease(&pdev->fpuArea); }
