// Blits that carry out a command block of the boards' video component. Under the device lock, the hardware-access guard
// and a CFpuGuard.
#pragma once

#include "driver/surface/transfer.h"
#include "platform/video.h"

// What a blit reads and what it draws on. The command block may name other surfaces and areas than the blit does.
struct ComponentBlit {
  CSurface *source = nullptr, *target = nullptr;
  RECTL from = {}, to = {};
  RECTL drawn = {};  // part of `to`: windows may be covered
};
struct ComponentSide {
  uint32_t name;  // 0: the blit's own surface
  const RECTL& rectangle;
};
// The surface that the block names, or else the blit's own. Null: there is none.
CSurface* ComponentBlitSurface(CPdev* pdev, const DD_SURFACE_LOCAL* own, uint32_t name);
// FALSE: there is no such surface, or no such place on it.
BOOL ComponentBlitTake(CPdev* pdev, const DD_BLTDATA& data, const ComponentSide& source, const ComponentSide& target,
                       ComponentBlit* blit);

// Does a blit as applications' blits are done. The request is complete but for the surfaces.
HRESULT ComponentBlitRun(CPdev* pdev, const ComponentBlit& blit, XferRequest* request);
// A drawing with one of the component's own programs. Each source has an area, whose corner falls on the corner of the
// target's.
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
class CVideoStageProgram final : public CStageProgram {
 public:
  explicit CVideoStageProgram(const FixedStages& fixed) : fixed_(fixed) { dirty = TRUE; }
  BOOL Build() override;

 private:
  const FixedStages& fixed_;
};

// What a blit carries out: function 4 makes pictures of others, function 9 shows greys.
HRESULT VideoCmdBltDispatch(CPdev* pdev, const DD_BLTDATA& data, uint32_t command, CSurface** marker);
HRESULT GreyCommandRun(CPdev* pdev, const DD_BLTDATA& data, uint32_t command);
// For desktops that are shown with ten bits a colour, after greys of 16 bits were drawn on them, or greys of such a
// palette (null: none): brings their finer levels to the picture. FALSE: the picture shows what the desktop has.
BOOL DeepGreysShow(CPdev* pdev, const ComponentBlit& blit, CSurface* palette, uint32_t quarterTurns);

// What blocks are answered about a surface. FALSE: it has no address. Desktops may have 0.
BOOL ComponentAddressOf(const CSurface* surface, uint32_t* address);
template <class Block>
BOOL ReadCommand(uint32_t command, Block* block) {
  return command && KernelCopyFromUser(block, reinterpret_cast<void*>(command), sizeof(Block));
}
template <class Block>
BOOL WriteCommand(uint32_t command, const Block& block) {
  return KernelCopyToUser(reinterpret_cast<void*>(command), &block, sizeof(Block));
}
