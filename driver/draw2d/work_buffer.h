// Rings of memory through which the CPU hands data to the engine, and gets some back.
#pragma once

#include "driver/draw2d/engine_channels.h"

struct XLATEOBJ;

// Where a ring lies. Those outside of local memory serve all devices of the board.
enum class WorkBufferKind : uint8_t {
  NonLocal, NonLocalDownload, Bus, BusDownload, Local, LocalSecond, LocalFar, None
};

class CWorkBuffer2d final : public CEngineMemory {
 public:
  CWorkBuffer2d(const CPdev* pdev, WorkBufferKind kind, uint32_t bytes);
  void OnRelease() override;

  struct Reservation {
    uint32_t start;
    uint32_t fence;  // behind it the engine has read it: for its user to set
  };
  static constexpr uint32_t kRecords = 511;

  const WorkBufferKind kind;
  uint32_t size = 0;
  uint32_t next = 0;         // offsets in the ring
  uint32_t retireFence = 0;  // of the last one who used what was reserved last
  Reservation* last = nullptr;

  // Of this turn, and of the one before.
  Reservation records[2][kRecords] = {};
  uint32_t page = 0, used = 0, passed = 0;
};

// The engine writes these pages without telling the processor's caches.
bool IsUncached(const CWorkBuffer2d* buffer, const MiniportShared* shared);

// Takes the next bytes. They may be written when `retireFence` has passed. FALSE: there are never so many.
BOOL WorkRingReserve(CWorkBuffer2d* buffer, uint32_t bytes);
// Takes the next bytes, from a multiple of 64 on, and waits until they may be written. The CPU's way to them goes back
// with DevSurfaceUnmap, and whoever reads them is named in `last`. Null: there is no way now, or never so many.
uint8_t* WorkRingOpen(CWorkBuffer2d* buffer, CPrimaryDmaBuffer* ring, uint32_t bytes);

// A ring as an image of a width that can change: what the 3D engine reads as a texture, and what downloads are written
// to.
class CEngineChannelC final : public CDevSurface {
 public:
  CEngineChannelC(CPdev* pdev, CWorkBuffer2d* buffer) : buffer(buffer) { this->pdev = pdev; }
  uint32_t AllocateMemory(CVidMemLayout* memory) override;
  void FreeMemory() override;

  CWorkBuffer2d* const buffer;
};

// The ring for pixels on their way to a surface: the one in the other half of the engine's memory, if there is one.
// Null: neither has memory.
CWorkBuffer2d* UploadRing(const CDevSurface* target);

// The colours that the engine puts in the place of indexes.
class CEngineChannelA final : public CEngineMemory {
 public:
  explicit CEngineChannelA(CPdev* pdev);
  uint32_t AllocateMemory(CVidMemLayout* memory) override;
  void OnRelease() override;

  uint32_t loadedTable = 0;  // XLATEOBJ::iUniq; 0: none
};
// Inside a C2dOperation. Uses the third and the fourth surface slot. FALSE: there is no such table, or no way for it.
BOOL EngineChannelLoadBitmap(CEngineChannelA* channel, XLATEOBJ* pxlo);

BOOL EngineChannelsModuleInit(CPdev* pdev);
void EngineChannelsModuleCleanup(CPdev* pdev);
void EngineChannelsModeChange(CPdev* pdev, BOOL enable);
BOOL EngineChannelAModuleInit(CPdev* pdev);
void EngineChannelAModuleCleanup(CPdev* pdev);
