// A view that moves in whole steps inside a larger desktop and follows the pointer.
#pragma once

#include "driver/core/memory.h"

enum PanMode : uint32_t {
  kPanOff = 1,
  kPanAtEdge = 2,  // moves when the pointer leaves the view
  kPanCentred = 3,
  kPanReport = 4,  // only says whether the point lies inside the bounds
  kPanFixed = 5,
};

class CPanViewport : public DevObject {
 public:
  CPanViewport(uint32_t stepX, uint32_t stepY, const RECTL& view, const RECTL& bounds);
  virtual ~CPanViewport() = default;
  CPanViewport(const CPanViewport&) = delete;
  CPanViewport& operator=(const CPanViewport&) = delete;

  // FALSE: the view is as it was.
  BOOL FollowPoint(int32_t x, int32_t y);
  BOOL CentreOnPoint(int32_t x, int32_t y);
  BOOL Resize(int32_t width, int32_t height);
  BOOL SetBounds(int32_t right, int32_t bottom);
  BOOL Move(int32_t left, int32_t top);
  void PanSetMode(uint32_t newMode);

  RECTL view;
  RECTL bounds;
  int32_t stepX, stepY;
  RECTL innerZone;  // inside it the pointer doesn't move the view
  uint32_t mode = kPanOff;

 protected:
  virtual void OnViewSet() {}
};

// The same, and remembers where the view was put last.
class CPanViewportOrigin final : public CPanViewport {
 public:
  using CPanViewport::CPanViewport;

  POINTL lastOrigin = {0, 0};

 private:
  void OnViewSet() override { lastOrigin = {view.left, view.top}; }
};

// The same, and keeps its owner's record of the view up to date. It begins with the view in that record.
class CPanViewportLinked final : public CPanViewport {
 public:
  CPanViewportLinked(uint32_t stepX, uint32_t stepY, RECTL* record, const RECTL& bounds);

 private:
  void OnViewSet() override { *record_ = view; }

  RECTL* record_;
};
