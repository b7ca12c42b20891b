// How the desktop that is drawn on becomes the picture that is shown, when that is another surface: turned, mirrored,
// doubled or deeper.
#pragma once

#include "platform/ddi.h"

class CDevSurface;

enum TransformFlags : uint32_t {
  kTransformAskDepth = 0x1,      // the head says whether the picture is deep or grey
  kTransformDeep = 0x2,          // ten bits for each colour
  kTransformGrey = 0x4,
  kTransformAskRotation = 0x10,  // the head says how far it is turned
  kTransformQuarter = 0x20,
  kTransformHalf = 0x40,
  kTransformThreeQuarters = 0x80,
  kTransformTables = 0x100,      // colours go through the tables of each output
  kTransformCopy = 0x200,        // the same picture once more, for a client
  kTransformDoubled = 0x400,     // 2 x 2 pixels for each
  kTransformSecondOutput = 0x800,
  kTransformMirrored = 0x1000,
  kTransformFlipX = 0x2000,
  kTransformFlipY = 0x4000,

  kTransformTurns = kTransformQuarter | kTransformHalf | kTransformThreeQuarters,
  // The picture's coordinates aren't the desktop's.
  kTransformMoves = kTransformAskRotation | kTransformDoubled | kTransformMirrored,
};

struct C2dRenderContext {
  uint32_t active = 0;  // 0: the desktop itself is shown
  uint32_t flags = 0;   // TransformFlags
  SIZEL size = {0, 0};  // of the desktop
  // Where the windows of the two surfaces begin that are drawn on right now.
  POINTL gdiOrigin = {0, 0}, displayOrigin = {0, 0};

  CDevSurface* drawingSurface = nullptr;    // the desktop's
  CDevSurface* displayedSurface = nullptr;  // the picture's
  RECTL visibleRect = {0, 0, 0, 0};  // the part of the desktop that reaches the picture,
  RECTL mappedRect = {0, 0, 0, 0};   // and where it lies there

  BOOL isPlain = FALSE;  // both have the same pixels, and are in the engine's reach

  // The drawing under way: what it changes, on which of the two surfaces, and the window that it sees of it.
  BOOL updateValid = FALSE, targetIsDisplayed = FALSE;
  RECTL updateRect = {0, 0, 0, 0};  // on the whole surface
  CLIPOBJ* updateClip = nullptr;
  POINTL targetOrigin = {0, 0};

  // What was drawn on the picture itself, and isn't on the desktop yet.
  BOOL deferrable = FALSE, pendingValid = FALSE;
  RECTL pendingRect = {0, 0, 0, 0};

  // Another output shows the picture, too: it changes while that one is blank.
  BOOL waitsForBlank = FALSE, waitingValid = FALSE;
  RECTL waitingRect = {0, 0, 0, 0};
  BOOL copiesEnabled = TRUE;  // no: what is drawn now belongs to a larger drawing, or the picture gets it otherwise
  BOOL isTearFree = FALSE;    // the copy that comes next waits for the beam

  // The outputs read the displayed surface in place of the desktop's.
  bool ShowsOther() const { return active && !(flags & kTransformCopy); }
};

// From the desktop to the picture, or back. `size` takes the place of the desktop's (back: of the picture's); null:
// none.
void DrawContextMapSize(const C2dRenderContext& context, SIZEL* size);
void DrawContextMapPoint(const C2dRenderContext& context, POINTL* point, const SIZEL* size, BOOL inverse);
void Transform2dRect(const C2dRenderContext& context, RECTL* rect, const SIZEL* size, BOOL inverse);
// Inside of an extent: its edges lie between pixels.
inline RECTL TurnedRect(const RECTL& r, uint32_t flags, LONG width, LONG height) {
  RECTL to = r;
  if (flags & kTransformQuarter) to = {height - r.bottom, r.left, height - r.top, r.right};
  else if (flags & kTransformHalf) to = {width - r.right, height - r.bottom, width - r.left, height - r.top};
  else if (flags & kTransformThreeQuarters) to = {r.top, width - r.right, r.bottom, width - r.left};
  if (flags & kTransformFlipX) to = {width - to.right, to.top, width - to.left, to.bottom};
  if (flags & kTransformFlipY) to = {to.left, height - to.bottom, to.right, height - to.top};
  return to;
}
