// The pointer of a device: each shape goes to whoever can show it.
#pragma once

#include "driver/draw2d/pointer/drawn_pointer.h"
#include "driver/draw2d/pointer/hw_pointer.h"

// One for each board, with its first device.
class CBoardPointers : public DevObject {
 public:
  CBoardPointers(CPdev* pdev, BOOL* ok);
  ~CBoardPointers();
  CBoardPointers(const CBoardPointers&) = delete;
  CBoardPointers& operator=(const CBoardPointers&) = delete;

  struct Head {
    CPointerShapeCache *mono, *colour;
    CHwPointer* pointers[kPointerKinds];
  };
  Head heads[kBoardHeads] = {};
};

class CPointerState final : public DevObject, public CHeadPointers {
 public:
  explicit CPointerState(CPdev* pdev) : pdev(pdev), drawn(pdev) {}

  BOOL PointerAttachHead(uint32_t head) override;
  void PointerDetachHead(uint32_t head) override;
  void PointerSetHeadRect(uint32_t head, const RECTL& rect) override;
  void PointerSetHeadOrigin(uint32_t head, int32_t x, int32_t y) override;
  void PointerSetHeadScale(uint32_t head, int32_t width, int32_t scaledWidth, int32_t height,
                           int32_t scaledHeight) override;
  void PointerSetHeadRotation(uint32_t head, uint32_t rotation) override;
  void PointerSetHeadClip(uint32_t head, const RECTL* clip) override;
  void PointerSetHeadColorMatrix(uint32_t head, const PointerColours* colours) override;
  void PointerSetHeadControlBit(uint32_t head, BOOL on) override;

  void Select(CPointerPlane* plane);  // it is as visible as the one before
  void PointerSelectNull();
  void PointerStateReset();
  // Board parameters. Images that were made otherwise are forgotten.
  void PointerShapeCacheOption(uint32_t doubleSize);
  void PointerColourCacheOption(uint32_t reduction);
  uint32_t PointerHeads(PointerKind kind) const;  // a bit for each head that shows such shapes for this device

  CPdev* const pdev;
  CPointerPlaneNull nullPlane;
  CPointerPlaneDrawn drawn;
  CPointerPlane* current = &nullPlane;
  CHwPointer* lost = nullptr;  // was the current one when its head went
  CHwPointer* hardware[kPointerKinds] = {};  // chains; null while no head has one for this device
  BOOL hidden = TRUE;          // by the graphics engine
  BOOL isDouble = FALSE;       // shapes have twice their size
  uint32_t colourReduction = 0;  // 0: shapes of too many colours stay as they are
  BOOL mayDraw = FALSE;        // the engine may draw it

 private:
  template <class Act>
  void ForHead(uint32_t head, Act act);
  void EmptyCaches(uint32_t head);
};

BOOL PointerModuleInit(CPdev* pdev);
void PointerModuleCleanup(CPdev* pdev);
// After a mode set, and before the next one.
void PointerEnable(CPdev* pdev, BOOL on);
void PointerDetachHeads(CPdev* pdev);
