// Films whose frames are announced by others than their player: the board has a table of frames, and an event by which
// a client hears that the current one has changed. It then asks for that frame. Under the device lock.
#pragma once

#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/surface/surface.h"

void FrameTableReset(FrameTable* table);
// Null has no place there.
BOOL SurfaceSlotSet(FrameTable* table, uint32_t index, const CSurface* film, uint32_t value);
// Makes the film's frame the current one. FALSE: it has none.
BOOL FrameTableSelect(FrameTable* table, const CSurface* film);
// The film has this place.
BOOL FrameTableHas(const FrameTable* table, uint32_t index, const CSurface* film);
void FrameTableForget(FrameTable* table, const CSurface* film);

// The current frame, when it is one of these films. Null: there is none.
CSurface* FrameTableFilm(const HeadOverlayRecord* overlay);
// The frame to draw in place of one that the port has begun to overwrite. Null: the engine has read that one in time.
CSurface* FrameTableNext(CPdev* pdev, CSurface* film);

// Frames from the video port are soon overwritten. The one to be drawn may be broken by the time the engine reads it:
// then the next one is drawn.
template <class Draw>
BOOL DrawWholeFilm(CPdev* pdev, CSurface** film, Draw draw) {
  constexpr uint32_t kMostTries = 4;  // should the engine be slower than the port
  if (!((*film)->surfaceFlags & kSurfaceOfVideoPort)) return draw();
  if (CSurface* whole = FrameTableFilm(HeadOverlayOf(pdev))) *film = whole;
  for (uint32_t tries = 0; tries < kMostTries; ++tries) {
    if (!draw()) return FALSE;
    CSurface* next = FrameTableNext(pdev, *film);
    if (!next) break;
    *film = next;
  }
  return TRUE;
}

// Sets the client's event; null: it has none any more. FALSE: the event can't be mapped, and the one before stays.
BOOL PresenterMapEvent(CPdev* pdev, HANDLE userEvent);
// Shows the current frame. FALSE: there is none, or the last flip isn't done.
BOOL PresenterReplay(CPdev* pdev);
