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

  // TRUE when they did their work.
  virtual BOOL FollowPoint(int32_t x, int32_t y);
  virtual BOOL CentreOnPoint(int32_t x, int32_t y);
  virtual BOOL Resize(int32_t width, int32_t height);
  virtual BOOL SetBounds(int32_t right, int32_t bottom);
  virtual BOOL Move(int32_t left, int32_t top);

  RECTL view;
  RECTL bounds;
  int32_t stepX, stepY;
  RECTL innerZone;  // inside it the pointer doesn't move the view
  uint32_t mode = kPanOff;
};

void PanSetMode(CPanViewport* viewport, uint32_t mode);

// Remembers where the view was last put.
class CPanViewportOrigin final : public CPanViewport {
 public:
  using CPanViewport::CPanViewport;
  BOOL FollowPoint(int32_t x, int32_t y) override;
  BOOL CentreOnPoint(int32_t x, int32_t y) override;
  BOOL Resize(int32_t width, int32_t height) override;
  BOOL Move(int32_t left, int32_t top) override;

  POINTL lastOrigin = {0, 0};
};

// Keeps a record up to date that its owner shares with others, and takes its first view from there.
class CPanViewportLinked final : public CPanViewport {
 public:
  CPanViewportLinked(uint32_t stepX, uint32_t stepY, RECTL* record, const RECTL& bounds);
  BOOL FollowPoint(int32_t x, int32_t y) override;
  BOOL CentreOnPoint(int32_t x, int32_t y) override;
  BOOL Resize(int32_t width, int32_t height) override;
  BOOL Move(int32_t left, int32_t top) override;

  RECTL* record;
};
