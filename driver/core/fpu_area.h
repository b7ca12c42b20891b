// Where a caller's floating-point state is kept while the driver computes.
#pragma once

#include "driver/core/memory.h"

class CFpuSaveArea : public DevObject {
 public:
  CFpuSaveArea();
  ~CFpuSaveArea();
  CFpuSaveArea(const CFpuSaveArea&) = delete;
  CFpuSaveArea& operator=(const CFpuSaveArea&) = delete;

  CPdev* pdev = nullptr;
  void* buffer = nullptr;  // from the miniport
  uint32_t size;           // that the graphics engine asks for
  uint32_t saves = 0;      // nested; only the outermost uses the buffer
};

// Binds the area to the device and obtains its buffer. TRUE when it has one.
BOOL FpuSaveAreaAttach(CFpuSaveArea* area, CPdev* pdev);
void FpuSaveAreaRelease(CFpuSaveArea* area);

// The driver may compute with floats while it holds this. Nothing is saved when the area has no buffer.
class CFpuGuard {
 public:
  explicit CFpuGuard(CFpuSaveArea* area) : area_(nullptr) {
    if (!area->buffer || (area->saves == 0 && !EngSaveFloatingPointState(area->buffer, area->size))) return;
    ++area->saves;
    area_ = area;
  }
  ~CFpuGuard() {
    if (area_ && --area_->saves == 0) EngRestoreFloatingPointState(area_->buffer);
  }
  CFpuGuard(const CFpuGuard&) = delete;
  CFpuGuard& operator=(const CFpuGuard&) = delete;

  BOOL IsSaved() const { return area_ != nullptr; }

 private:
  CFpuSaveArea* area_;  // null: nothing to restore
};

// The device's own area. A device without a buffer works; its callers' state is then not saved.
BOOL FpuAreaModuleInit(CPdev* pdev);
void FpuAreaModuleCleanup(CPdev* pdev);
