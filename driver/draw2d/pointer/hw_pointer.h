// The pointers that the display heads lay over their pictures. Each kind of shape has an object for each head; those of
// the heads that one device spans form a chain, and the first one passes everything on.
#pragma once

#include "driver/display/head_views.h"
#include "driver/draw2d/pointer/pointer_images.h"
#include "driver/draw2d/pointer/pointer_plane.h"

class CPointerState;

class CHwPointer final : public CPointerPlane {
 public:
  CHwPointer(CAdapter* adapter, PointerKind kind, uint32_t head, CPointerShapeCache* cache);
  CHwPointer(const CHwPointer&) = delete;
  CHwPointer& operator=(const CHwPointer&) = delete;

  void Move(int32_t x, int32_t y) override;
  void Hide(BOOL excluding) override;
  void Show(BOOL excluding) override;

  // `chain` is the owner's. FALSE: another device has the pointer.
  BOOL Attach(CPointerState* state, CHwPointer** chain);
  void Detach(CPointerState* state, CHwPointer** chain);
  // FALSE: one of the heads can't show it, and nothing else has changed.
  BOOL SetShape(CPdev* pdev, const PointerShape& shape);
  // A move takes only registers: no image has to be written.
  bool MovesByRegisters() const {
    for (const CHwPointer* pointer = this; pointer; pointer = pointer->next_)
      if (!pointer->image_ || pointer->clipPending) return false;
    return true;
  }
  void Follow();  // after a change of the fields below
  void SetColorMatrix(CPdev* pdev, const PointerColours* colours);
  void SetControlBit(BOOL on);
  void HwPointerPaletteChanged() {
    coloursLoaded_ = FALSE;
    if (!hidden) ReloadPalette();
  }

  const PointerKind kind;
  const uint32_t head;
  CPointerShapeCache* const cache;
  CHwPointer* partner = nullptr;  // of the other head that uses the unit
  CPointerState* owner = nullptr;

  // Where the output shows the desktop.
  RECTL rect = {0, 0, 0, 0};
  POINTL origin = {0, 0};
  uint32_t rotation = 0;
  BOOL isScaled = FALSE;
  SIZEL from = {1, 1}, to = {1, 1};
  BOOL isClipped = FALSE, clipPending = FALSE;
  RECTL clip = {0, 0, 0, 0};  // on the output

 private:
  uint32_t Unit() const { return head & 1; }
  uint32_t Half() const { return 1 + (head >> 1); }
  bool HasUnit() const { return unitOwner_ == Half(); }
  uint32_t Control() const { return hidden ? control_ & ~kPointerMode : control_; }
  void Write(uint32_t offset, uint32_t value);
  bool Meets(int32_t x, int32_t y) const;
  bool LeavesUnit(int32_t x, int32_t y) const;

  void HwPointerMove(int32_t x, int32_t y);  // on this head alone
  void HwPointerClaimUnit();
  void HwPointerLoadPalette();
  void ReloadPalette();
  uint32_t ColourValue(uint32_t colour) const;
  void HwPointerApplyClip(int32_t right, int32_t bottom);
  BOOL HwPointerLoadShape(CPdev* pdev, const PointerShape& shape);
  void ShowImage();
  void TakeShape(const CHwPointer& from);

  CAdapter* const adapter_;
  uint32_t& unitOwner_;
  CHwPointer* next_ = nullptr;
  PointerImage* image_ = nullptr;  // null before the first shape
  uint32_t control_;
  BOOL coloursLoaded_ = FALSE;
  BOOL hasMatrix_ = FALSE;
  int32_t matrix_[3][4] = {};  // for each output channel the parts of red, green and blue, and an offset, in 1 / 65536
};
