// The windows that OpenGL programs draw in: where they lie on a head, and what is seen of them. Under the device lock.
#pragma once

#include "driver/core/containers.h"
#include "driver/core/pdev.h"
#include "driver/surface/surface.h"
#include "platform/client.h"

struct RectangleList {
  uint32_t count = 0;
  uint32_t capacity = 0;
  RECTL* rectangles = nullptr;

  const RECTL* begin() const { return rectangles; }
  const RECTL* end() const { return rectangles + count; }
};

struct CWindowRecord : DevObject {
  CWindowRecord() = default;
  ~CWindowRecord();
  CWindowRecord(const CWindowRecord&) = delete;
  CWindowRecord& operator=(const CWindowRecord&) = delete;

  // What other windows leave of it, in the coordinates of the head. For drawing on the screen itself.
  RectangleList seen;
  // All of it but for the parts of other followed windows: fewer rectangles, for surfaces that those windows share.
  RectangleList own;
  RectangleList onDesktop;     // as the graphics engine has told it
  RECTL area = {};             // on the head; may hang over its edges
  RECTL drawable = {};         // the same, or from 0 for a window that isn't shown
  RECTL areaOnDesktop = {};
  WNDOBJ* object = nullptr;
  BOOL isWhole = FALSE;        // nothing covers it
  BOOL keepsPixels = FALSE;    // the shared surfaces follow when it moves
  BOOL isOffScreen = FALSE;
  BOOL hasChanged = FALSE;     // since a present asked
  BOOL isCopy = FALSE;         // another head has registered it, and owns the object
  PresentationRing presentations;
};

// Those of a head. It lives as long as the head has a device.
struct CWindowRegistry : DevObject {
  DevMap<uint32_t, CWindowRecord*> windows;

  // Null: nobody has registered it, or it is closed.
  CWindowRecord* Find(uint32_t window) const {
    CWindowRecord* const* record = windows.Find(window);
    return record ? *record : nullptr;
  }
};
CWindowRegistry* WindowRegistryOf(const CPdev* pdev);

// Where drawing for a window goes on a surface.
struct WindowClip {
  RECTL bounds;  // the window's corner is the origin of its drawing
  const RECTL* rectangles;
  uint32_t count;
};
// FALSE: there is no such window. The rectangles hold until windows change, which they don't during an escape.
BOOL WindowClipFor(const CPdev* pdev, uint32_t window, const CSurface* target, WindowClip* clip);

// A program wants the driver to follow its window. Before the device lock, as it looks at all boards.
void OglWindowRegister(CPdev* pdev, SURFOBJ* surface, const ClientFollowWindow& request);

BOOL WindowRegistryCreate(CPdev* pdev);
void WindowRegistryDestroy(CPdev* pdev);
