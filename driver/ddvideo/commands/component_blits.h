// Blits that carry out a command block of the boards' video component. Under the device lock, the hardware-access guard
// and a CFpuGuard.
#pragma once

#include "driver/surface/transfer.h"
#include "platform/video.h"

// What a blit reads and draws on, once the block has had its say.
struct ComponentBlit {
  CSurface *source = nullptr, *target = nullptr;
  RECTL from = {}, to = {};
  RECTL drawn = {};  // part of `to`: windows may be covered
};
struct ComponentSide {
  uint32_t name;  // 0: the blit's own surface
  const RECTL& rectangle;
};
// The one that the name stands for, or else the blit's own. Null: there is none.
CSurface* ComponentBlitSurface(CPdev* pdev, const DD_SURFACE_LOCAL* own, uint32_t name);
// FALSE: there is no such surface, or no such place on it.
BOOL ComponentBlitTake(CPdev* pdev, const DD_BLTDATA& data, const ComponentSide& source, const ComponentSide& target,
                       ComponentBlit* blit);

// As blits of applications are done. The request is made, but for its surfaces.
HRESULT ComponentBlitRun(CPdev* pdev, const ComponentBlit& blit, XferRequest* request);
// With programs of the component's own. Each source has its area; the pixel on the target's corner falls on that of the
// areas.
struct ComponentDrawing {
  CTexUnitSet* textures;
  CStageProgram* program;
  uint32_t mask = 0xFFFFFFFF;
  uint32_t rotation = 0;
  uint32_t fieldMode = 0;
};
HRESULT ComponentBlitDraw(CPdev* pdev, const ComponentBlit& blit, const ComponentDrawing& drawing);

// A program whose stages are a table.
struct FixedStages {
  uint32_t count;
  CombinerStage stages[5];
};
class CFixedStageProgram final : public CStageProgram {
 public:
  explicit CFixedStageProgram(const FixedStages& fixed) : fixed_(fixed) { dirty = TRUE; }
  BOOL Build() override;

 private:
  const FixedStages& fixed_;
};

// What a blit carries out: function 4 makes pictures of others, function 9 shows greys.
HRESULT VideoCmdBltDispatch(CPdev* pdev, const DD_BLTDATA& data, uint32_t command, CSurface** marker);
HRESULT GreyCommandRun(CPdev* pdev, const DD_BLTDATA& data, uint32_t command);
// After greys of 16 bits, or those of such a palette, were drawn on a desktop that is shown with ten: the picture gets
// all of them. Null: no palette. FALSE: it shows what the desktop has.
BOOL DeepGreysShow(CPdev* pdev, const ComponentBlit& blit, CSurface* palette, uint32_t quarterTurns);

// What blocks are answered about a surface.
uint32_t ComponentAddressOf(const CSurface* surface);
template <class Block>
BOOL ReadCommand(uint32_t command, Block* block) {
  return command && KernelCopyFromUser(block, reinterpret_cast<void*>(command), sizeof(Block));
}
template <class Block>
BOOL WriteCommand(uint32_t command, const Block& block) {
  return KernelCopyToUser(reinterpret_cast<void*>(command), &block, sizeof(Block));
}
