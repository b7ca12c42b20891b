// Who has the board's overlay units. A head shows one film at a time, on each of its outputs; it has the units from the
// first surface of a film on to the last. Under the device lock and the hardware-access guard.
#pragma once

#include "driver/core/containers.h"
#include "driver/ddvideo/overlay/plane_overlay.h"
#include "driver/ddvideo/overlay/unit_overlay.h"

struct HeadOverlayRecord {
  struct Film {
    CSurface* surface;
    uint32_t chain;  // the same for surfaces that take turns
  };

  CPdev* pdev = nullptr;  // whose surfaces they are; null: there are none
  DevVector<Film> films;
  uint32_t chains = 0;
  uint32_t chainOnShow = 0;  // 0: none
  uint32_t process = 0;      // that had the first of them
  BOOL isClients = FALSE;    // OpenGL programs draw the only one
  CFlipOverlay* members[kOverlayUnits] = {};
  COverlayPlane* plane = nullptr;  // in place of them, where they can't show films
  CSurface* field = nullptr;  // every other line of the film on show, while fields are shown one by one
  uint32_t fieldOnShow = DdOverlayFlipRequest::kBothFields;
  FilmPicture picture;        // on show
  ColorAdjustBlock colours;
  uint32_t keyFlag = 0;  // for films that are shown without a key of their own
  OverlayKey key = {};
  COverlayParams current;     // of the last film that was shown or hidden
  BOOL isRecorded = FALSE;    // `current` means something
  BOOL isUnchanged = FALSE;   // and the outputs are as it says
  BOOL isLate = FALSE;        // the desktop's view has moved, and the film hasn't yet

  // The part of the desktop that fills the output while that is zoomed. Outlives the films.
  RECTL zoomed = {}, zoomedTo = {};

  BOOL HasMembers() const { return members[0] || members[1] || plane; }
};
struct CPresenterEvent;
struct BoardOverlays : DevObject {
  HeadOverlayRecord heads[kBoardHeads];
  CPresenterEvent* event = nullptr;  // of a client that wants to hear of new frames
};

// Null when the device's applications have no film on the head.
HeadOverlayRecord* HeadOverlayOf(const CPdev* pdev);

// A surface joins the head's films, and the chain of the one before it unless it is the first. FALSE: there is no unit
// for it, and it isn't there.
BOOL HeadOverlayAcquireChain(CPdev* pdev, CSurface* film, BOOL isFirst);
// Before a surface goes. It is on no output afterwards.
void HeadOverlayRelease(CPdev* pdev, CSurface* film);
// A film that OpenGL programs draw on: it lies over the desktop, and isn't seen where it is black. It joins, when it
// hasn't yet, and is shown at once. FALSE: it isn't there, since the head has another one or can't show it.
BOOL HeadOverlayCover(CPdev* pdev, CSurface* film, const RECTL& source, const RECTL& destination);
// Another film is on show.
BOOL HeadOverlayIsTaken(const HeadOverlayRecord* overlay, const CSurface* film);
// A film that is shown by fields begins with the first.
BOOL HeadOverlayUpdate(HeadOverlayRecord* overlay, const COverlayParams& params, uint32_t field = 0);
// Of the film on show, as it is. FALSE: at that place it needs another picture.
BOOL HeadOverlayMove(HeadOverlayRecord* overlay, LONG x, LONG y);
// Brings to the outputs what was drawn on the film on show.
void HeadOverlayFilmChanged(CPdev* pdev, CSurface* film);

// Every other line of a film, until the next such call or flip. Null: refused.
CSurface* HeadOverlayCopyField(HeadOverlayRecord* overlay, CSurface* film, uint32_t field);

void HeadOverlaySetKey(HeadOverlayRecord* overlay, uint32_t flag, const OverlayKey& key);
BOOL HeadOverlaySetColours(HeadOverlayRecord* overlay, const ColorAdjustBlock& colours);

// TRUE: the calling process could show a film now.
BOOL DdOverlayAvailable(const CPdev* pdev);

enum class OverlayFlip { Done, Pending, Failed };
OverlayFlip DdOverlayFlip(CPdev* pdev, const DdOverlayFlipRequest& request);

BOOL OverlayModuleInit(CPdev* pdev);
void OverlayModuleCleanup(CPdev* pdev);
