// Where the CPU leaves small things that the 2D engine reads: the colour brush that it fills with.
#pragma once

#include "driver/draw2d/dev_surface.h"

struct ColourBrush;

// Memory that the engine reads again and again. It has it while the device's mode is set.
class CEngineMemory : public CDevSurface {
 public:
  // Waits for those who had the memory before.
  uint32_t AllocateMemory(CVidMemLayout* layout) override;

 protected:
  void LayOut(CPdev* pdev, uint32_t width, uint32_t height, Tiling kind);
};

// Colour brushes. The engine always fills with the top left cell of a small surface. New brushes are written to the
// other cells, so that nobody waits for fills with older ones, and the engine copies them to the first.
//
//   if (brush->serial != channel->loadedSerial && !EngineChannelLoadPattern(channel, brush)) return FALSE;
//   ... {kPktSurface3, kPktSurface3 + 1, kPktSource}: channel->EngineAddress(), channel->layout.widthFormat, 0 ...
class CEngineChannelB final : public CEngineMemory {
 public:
  explicit CEngineChannelB(CPdev* pdev);
  void OnRelease() override;

  // For a brush that is realized now; never 0.
  uint32_t NextSerial();

  const uint32_t rowBytes;
  uint32_t lastSerial = 0;
  uint32_t loadedSerial = 0;  // 0: none

  static constexpr uint32_t kCells = 31;
  uint32_t nextCell = 0;
  uint32_t cellFences[kCells] = {};  // behind them the engine has taken the cell's brush
};

// Inside a C2dOperation, before the target is drawn on: it uses the fourth surface slot, and replaces the control word.
// FALSE: there is no memory, or the CPU has no way to it now.
BOOL EngineChannelLoadPattern(CEngineChannelB* channel, const ColourBrush* brush);

BOOL EngineChannelBModuleInit(CPdev* pdev);
void EngineChannelBModuleCleanup(CPdev* pdev);

// A device's mode is set, or given up: the objects get their memory, or lose it.
void EngineBuffersModeChange(CPdev* pdev, BOOL enable);
