/*
 * Keeps the board's shared table of frames, where a film is known by its address, and the event
 * through which a client hears of changes. FrameTableFilm turns the current entry back into a
 * surface by searching the overlay's films, and PresenterReplay flips to that surface.
 */
#include "driver/ddvideo/overlay/frame_table.h"

#include <iterator>

#include "driver/chip/registers.h"
#include "driver/core/device_lock.h"
#include "driver/core/notify.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/overlay/head_overlay.h"

static uint32_t KeyOf(const CSurface* film) { return reinterpret_cast<uintptr_t>(film); }

void FrameTableReset(FrameTable* table) {
  for (auto& frame : table->frames) frame = {0, 0, kNoFrame};
  table->current = 0;
  table->fieldMode = DdOverlayFlipRequest::kBothFields;
}

// Null would get key 0, which marks an empty place. The index isn't checked here and has to lie
// within the table.
BOOL SurfaceSlotSet(FrameTable* table, uint32_t index, const CSurface* film, uint32_t value) {
  if (!film) return FALSE;
  table->frames[index] = {KeyOf(film), film->placementWord, value};
  return TRUE;
}

BOOL FrameTableSelect(FrameTable* table, const CSurface* film) {
  for (uint32_t i = 0; i < std::size(table->frames); ++i) {
    if (table->frames[i].key != KeyOf(film)) continue;
    table->current = i;
    return TRUE;
  }
  return FALSE;
}

BOOL FrameTableHas(const FrameTable* table, uint32_t index, const CSurface* film) {
  return index < std::size(table->frames) && table->frames[index].key == KeyOf(film);
}

// If this was the current film, the index stays, and FrameTableFilm answers null because of
// kNoFrame.
void FrameTableForget(FrameTable* table, const CSurface* film) {
  for (auto& frame : table->frames)
    if (frame.key == KeyOf(film)) frame = {0, 0, kNoFrame};
}

CSurface* FrameTableFilm(const HeadOverlayRecord* overlay) {
  const FrameTable& table = overlay->pdev->shared->frameTable;
  // Read once, so that the check and the uses below see the same index.
  const uint32_t current = Fresh(table.current);
  if (current >= std::size(table.frames) || Fresh(table.frames[current].value) == kNoFrame) return nullptr;
  for (const HeadOverlayRecord::Film& film : overlay->films)
    if (KeyOf(film.surface) == table.frames[current].key) return film.surface;
  return nullptr;
}

CSurface* FrameTableNext(CPdev* pdev, CSurface* film) {
  // Only when the engine has finished does the port's position tell whether it got in the way of
  // the reading.
  GpuResourceWaitIdle(film);
  const uint32_t filling = RegRead(pdev->adapter, kCaptureStatus) >> kCaptureFillingShift & kCaptureFilling;
  CSurface* whole =
      FrameTableHas(&pdev->shared->frameTable, filling, film) ? FrameTableFilm(HeadOverlayOf(pdev)) : nullptr;
  // If the current frame is this very film, there is no other to draw.
  return whole == film ? nullptr : whole;
}

// ---- The client's event ---------------------------------------------------------------------------------------------

// The miniport signals it. Its words name the mapping as long as that lives.
struct CPresenterEvent final : CMappedEvent {
  explicit CPresenterEvent(BoardOverlays* overlays) : overlays(overlays) {}
  void OnProcessEnd() override {
    Withdraw();
    delete this;
  }
  void Withdraw() {
    // An event that has been replaced must not clear the words of its successor.
    if (overlays->event != this) return;
    overlays->event = nullptr;
    adapter->shared->presenterEvent = nullptr;
    adapter->shared->presenterMapping = nullptr;
  }

  BoardOverlays* overlays;
};

BOOL PresenterMapEvent(CPdev* pdev, HANDLE userEvent) {
  DevLockExpect(pdev->adapter);
  BoardOverlays* overlays = pdev->adapter->overlays;
  CPresenterEvent *before = overlays->event, *event = nullptr;
  if (userEvent) {
    event = new CPresenterEvent(overlays);
    if (!event) return FALSE;
    // The new event is mapped before the old one is touched, so a failure leaves the old one in
    // use.
    if (!EventMap(event, pdev, userEvent)) {
      EventRelease(event, kHandleDriverObj);
      delete event;
      return FALSE;
    }
  }
  if (before) before->Withdraw();
  if (event) {
    overlays->event = event;
    // The mapping is set first and the event last, while Withdraw clears them the other way round:
    // as long as the event's word is set, so is the mapping's.
    pdev->shared->presenterMapping = event->mapping;
    pdev->shared->presenterEvent = event->event;
  }
  // Not before the shared words have let go of its mapping.
  if (before) EventRelease(before, kHandleDriverObj);
  delete before;
  return TRUE;
}

BOOL PresenterReplay(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  const HeadOverlayRecord* overlay = HeadOverlayOf(pdev);
  CSurface* film = overlay ? FrameTableFilm(overlay) : nullptr;
  if (!film) return FALSE;
  // The flip needs both guards; they are taken only once there is a film to flip to.
  const CHwAccessGuard access(pdev->adapter);
  const CFpuGuard fpu(&pdev->aggregate->fpuArea);
  const uint32_t field = Fresh(pdev->shared->frameTable.fieldMode);
  return !OverlayHolds(pdev, nullptr) && DdOverlayFlip(pdev, {film, field}) == OverlayFlip::Done;
}
