/*
 * Keeps the brush that the 2D engine fills with in a surface of 32 cells, and changes it without
 * waiting for fills that are under way. When a fill needs a brush whose serial isn't the loaded
 * one, EngineChannelLoadPattern has the CPU write the next spare cell and the engine copy it to
 * cell 0. A fence for each spare cell tells when it may be written again. The channel gets and
 * loses its memory with the device's mode.
 */
#include "driver/draw2d/engine_channels.h"

#include "driver/draw2d/device2d.h"
#include "driver/draw2d/realized_brush.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/memory/slots.h"
#include "driver/ring/fences.h"

namespace {

// A brush has eight rows of eight pixels. Of 8 bits each, the engine reads them in rows of sixteen.
constexpr uint32_t kBrushSide = 8, kCellsAcross = 4, kCellRows = 8;

uint32_t CellWidth(const CPdev* pdev) { return pdev->bitsPerPixel == 8 ? 2 * kBrushSide : kBrushSide; }

}  // namespace

void CEngineMemory::LayOut(CPdev* pdev, uint32_t width, uint32_t height, Tiling kind) {
  LayoutSetWidthFormat(&layout, width, kind, pdev->layoutCode, 0);
  LayoutSetHeightDepth(&layout, height, 1);
  DevSurfaceRequestMemory(this, pdev, FALSE);
  DevSurfaceDescribe(this, pdev);
}

uint32_t CEngineMemory::AllocateMemory(CVidMemLayout* memory) {
  if (!CDevSurface::AllocateMemory(memory)) return FALSE;
  GpuResourceWaitIdle(this);
  return TRUE;
}

CEngineChannelB::CEngineChannelB(CPdev* pdev)
    : rowBytes(kBrushSide * pdev->bytesPerPixel) {
  LayOut(pdev, kCellsAcross * CellWidth(pdev), kCellRows * kBrushSide, Tiling::Linear);
}

void CEngineChannelB::OnRelease() {
  // The brush goes with the memory. As 0 is no brush's serial, the next fill loads its own again.
  loadedSerial = 0;
  CEngineMemory::OnRelease();
}

uint32_t CEngineChannelB::NextSerial() {
  // After 0xFFFFFFFF the count goes on with 1. Numbers are then given out a second time, so the
  // loaded brush is forgotten, lest a new one be taken for it.
  if (++lastSerial == 0) {
    lastSerial = 1;
    loadedSerial = 0;
  }
  return lastSerial;
}

BOOL EngineChannelLoadPattern(CEngineChannelB* channel, const ColourBrush* brush) {
  // Cell 0 is the one that the engine fills with.
  const uint32_t cell = channel->nextCell + 1, cellWidth = CellWidth(channel->pdev);
  // With nextCell 4 this is cell 5, the second in the second row: x = cellWidth, y = 8.
  const uint32_t x = cell % kCellsAcross * cellWidth, y = cell / kCellsAcross * kBrushSide;

  // Both ways, since a copy of the surface would come back whole.
  uint8_t* pixels = SurfaceGetAddress(channel, nullptr, FALSE, kViewAccessBoth);
  // Nothing has changed yet: the earlier brush stays loaded, and the cell is still the next.
  if (!pixels) return FALSE;
  while (!FencePassed(channel->pdev->shared, channel->cellFences[channel->nextCell])) KernelPause("a cell for a brush");
  const uint32_t rowBytes = channel->rowBytes;
  uint8_t* to = pixels + y * channel->pitch + x * channel->bytesPerPixel;
  for (uint32_t row = 0; row < kBrushSide; ++row, to += channel->pitch) {
    const uint8_t* from = reinterpret_cast<const uint8_t*>(brush->pixels) + row * rowBytes;
    MemCopyBytes(to, from, rowBytes);
    // At 8 bits per pixel a brush's row has 8 bytes; written twice, it fills the cell's 16.
    if (cellWidth != kBrushSide) MemCopyBytes(to + rowBytes, from, rowBytes);
  }
  DevSurfaceUnmap(channel);

  // Fills that are under way still read the old brush.
  constexpr uint32_t kCopyInside =
      kOperationCopy | 0xC << kControlMixShift | 3 << kControlSourceShift | 3 << kControlTargetShift;
  CPrimaryDmaBuffer* ring = channel->pdev->commandRing;
  uint32_t* at = ring->Reserve(12);
  const uint32_t serial = NextFenceSerial(ring->shared);
  at = PutPacket<kPktSurface3, kPktSurface3 + 1, kPktControl, kPktControl>(
      at, channel->EngineAddress(), channel->layout.widthFormat, kControlFence, kCopyInside);
  at = PutPacket<kPktSource, kPktDestination, kPktDraw>(at, y << 16 | x, 0, kBrushSide << 16 | cellWidth);
  PutPacket<kPktColour, kPktFenceTag>(at, 0, serial | kTagWriteBack | kTagNotification);
  ring->MarkedKick();

  channel->block->lastUse = kUnfencedUse;
  channel->cellFences[channel->nextCell] = serial;
  channel->nextCell = (channel->nextCell + 1) % CEngineChannelB::kCells;
  channel->loadedSerial = brush->serial;
  return TRUE;
}

BOOL EngineChannelBModuleInit(CPdev* pdev) { return (pdev->draw2d->patterns = new CEngineChannelB(pdev)) != nullptr; }

void EngineChannelBModuleCleanup(CPdev* pdev) {
  if (pdev->draw2d->patterns) pdev->draw2d->patterns->FreeMemory();
  delete pdev->draw2d->patterns;
  pdev->draw2d->patterns = nullptr;
}

void EngineBuffersModeChange(CPdev* pdev, BOOL enable) {
  // Both objects must have been made by now, as neither pointer is checked.
  pdev->draw2d->patterns->SetResident(pdev, enable);
  pdev->draw2d->colours->SetResident(pdev, enable);
}
