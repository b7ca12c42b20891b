// The windows that OpenGL programs draw in: where they lie on a head, and what is seen of them.
#pragma once

#include "driver/core/containers.h"
#include "driver/core/pdev.h"
#include "driver/surface/surface.h"
#include "platform/client.h"

struct CWindowRecord : DevObject {
  // What other windows leave of it, in the coordinates of the head. For drawing on the screen itself.
  DevVector<RECTL> seen;
  // What only the other followed windows leave of it, in fewer rectangles. For surfaces that these windows share.
  DevVector<RECTL> own;
  DevVector<RECTL> onDesktop;  // as the graphics engine has told it
  DevVector<RECTL> arrived;    // where its last move has put pixels, maybe over another window's that still have to go
  RECTL area = {};             // on the head; may hang over its edges
  RECTL drawable = {};         // the same, or from 0 for a window that isn't shown
  RECTL areaOnDesktop = {};
  WNDOBJ* object = nullptr;
  uint32_t process = 0;        // whose window it is
  BOOL isWhole = FALSE;        // nothing covers it
  BOOL keepsPixels = FALSE;    // the shared surfaces follow when it moves
  BOOL isOffScreen = FALSE;
  BOOL hasChanged = FALSE;     // since a present asked
  BOOL isCopy = FALSE;         // the object belongs to another head's record
  PresentationRing presentations;
};

// Those of a head. It lives as long as the head has a device.
struct CWindowRegistry : DevObject {
  CWindowRegistry() = default;
  ~CWindowRegistry();
  CWindowRegistry(const CWindowRegistry&) = delete;
  CWindowRegistry& operator=(const CWindowRegistry&) = delete;

  DevMap<uint32_t, CWindowRecord*> windows;  // owned
  RECTL screen = {};  // of the mode in which their parts were found

  // Null: nobody has registered it, or it is closed.
  CWindowRecord* WindowRecordLookup(uint32_t window) const {
    CWindowRecord* const* record = windows.Find(window);
    return record ? *record : nullptr;
  }
};
inline CWindowRegistry* WindowRegistryOf(const CPdev* pdev) { return pdev->adapter->clientWindows[pdev->headIndex]; }

// On desktops that are shown doubled, programs draw on the picture itself where the board offers that: windows have all
// of its pixels.
inline BOOL ClientsDrawOnPicture(const CPdev* pdev) {
  return pdev->transform.active && pdev->transform.flags & kTransformDoubled &&
         pdev->shared->boardFeatures & kFeatureDisplayedView;
}

// Programs go on to count in the desktop's pixels, in the first record of packets that have rectangles.
constexpr LONG Doubled(LONG at) { return static_cast<LONG>(2 * static_cast<uint32_t>(at)); }
constexpr RECTL Doubled(const RECTL& r) {
  return {Doubled(r.left), Doubled(r.top), Doubled(r.right), Doubled(r.bottom)};
}

// Where drawing for a window goes on a surface.
struct WindowClip {
  RECTL bounds;  // the window's corner is the origin of its drawing
  const RECTL* rectangles;
  uint32_t count;
  LONG firstRow = 0;  // of the desktop on that surface

  RECTL Part(uint32_t i) const {
    const RECTL& r = rectangles[i];
    return {r.left, r.top + firstRow, r.right, r.bottom + firstRow};
  }
};
// FALSE: there is no such window. The rectangles hold until windows change, which they don't during an escape.
struct ClientResource;
BOOL WindowClipFor(const CPdev* pdev, uint32_t window, const ClientResource* target, WindowClip* clip);

// FALSE: there is no memory for all of them.
BOOL RectsCopy(DevVector<RECTL>* to, const DevVector<RECTL>& from);
BOOL RectsCutOut(DevVector<RECTL>* from, const RECTL& part);
// Orders the parts of a move so that each is read before another one is written over it.
void OrderForMove(DevVector<RECTL>* parts, POINTL distance);
// What the head's programs have drawn on films for the window moves to where it lies now, or goes.
void WindowMovePixels(CPdev* pdev, CWindowRecord* window, const RECTL& areaBefore, const DevVector<RECTL>& seenBefore);
// Erases what was drawn there, where these parts of the window were seen.
void WindowErasePixels(CPdev* pdev, const CWindowRecord* window, const DevVector<RECTL>& parts);

// Windows lie on several boards. Whoever changes their registries, or ends a device, holds this before any device lock.
class CWindowsGuard {
 public:
  CWindowsGuard();
  ~CWindowsGuard();
  CWindowsGuard(const CWindowsGuard&) = delete;
  CWindowsGuard& operator=(const CWindowsGuard&) = delete;
};

// A program wants the driver to follow its window. Without a device lock.
void OglWindowRegister(CPdev* pdev, SURFOBJ* surface, const ClientFollowWindow& request);

BOOL WindowRegistryCreate(CPdev* pdev);
void WindowRegistryDestroy(CPdev* pdev);
