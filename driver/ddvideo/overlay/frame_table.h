// Films whose frames are announced by others than their player: the board has a table of frames, and an event by which a
// client hears that the current one has changed. It then asks for that frame. Under the device lock.
#pragma once

#include "driver/surface/surface.h"

struct HeadOverlay;

void FrameTableReset(FrameTable* table);
// Null has no place there.
BOOL SurfaceSlotSet(FrameTable* table, uint32_t index, const CSurface* film, uint32_t value);
// Makes the film's frame the current one. FALSE: it has none.
BOOL FrameTableSelect(FrameTable* table, const CSurface* film);
// The film has this place.
BOOL FrameTableHas(const FrameTable* table, uint32_t index, const CSurface* film);
void FrameTableForget(FrameTable* table, const CSurface* film);

// The current frame, when it is one of these films. Null: there is none.
CSurface* FrameTableFilm(const HeadOverlay* overlay);

// In place of the event before, if there was one. Null: none any more. FALSE: it can't be mapped, and the one before stays.
BOOL PresenterMapEvent(CPdev* pdev, HANDLE userEvent);
// Shows the current frame. FALSE: there is none, or the last flip isn't done.
BOOL PresenterReplay(CPdev* pdev);
