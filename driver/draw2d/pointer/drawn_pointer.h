// A pointer that the engine draws on the desktop, for shapes that the display heads can't show. What lies under it is
// kept beside its image.
#pragma once

#include "driver/draw2d/engine_channels.h"
#include "driver/draw2d/pointer/pointer_plane.h"

class CPointerState;

class CPointerSurface final : public CEngineMemory {
 public:
  CPointerSurface(CPdev* pdev, SIZEL size, uint32_t format);
};

class CPointerPlaneDrawn final : public CPointerPlane {
 public:
  explicit CPointerPlaneDrawn(CPdev* pdev);

  void Move(int32_t x, int32_t y) override;
  void Hide(BOOL excluding) override;
  void Show(BOOL excluding) override;

  void SetResident(BOOL on);
  // Loads the shape and makes it the current one, with the hot spot at `at`. FALSE: it can't be drawn, and nothing has
  // changed.
  BOOL EnginePlaneSetShape(CPointerState* state, const PointerShape& shape, POINTL at);

  RECTL visible = {0, 0, 0, 0};  // on the screen

 private:
  void EnginePlanePlace(int32_t x, int32_t y);
  BOOL UploadShape(const PointerShape& shape, const RECTL& rect, BOOL isDouble);
  BOOL UploadTexture(const PointerShape& shape, const RECTL& rect);
  void DrawTexture(CDevSurface* target, POINTL to, POINTL cut);
  void Copy(CDevSurface* target, POINTL to, CDevSurface* source, POINTL from, SIZEL extent, uint32_t mix);
  void Draw(CDevSurface* target, POINTL to);

  CPdev* const pdev_;
  CPointerSurface surface_, texture_;
  BOOL isTranslucent_ = FALSE;
  SIZEL texels_ = {0, 0};  // of a translucent shape
};
