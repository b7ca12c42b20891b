// A film where no unit can show one: the outputs show copies of the desktop in which the engine has drawn it. The
// desktop itself stays as it is, and what is drawn there appears with the next copy. Under the device lock and the
// hardware-access guard.
#pragma once

#include "driver/ddvideo/overlay/overlay.h"
#include "driver/ddvideo/overlay/presenter.h"
#include "driver/ddvideo/overlay/unit_overlay.h"

// TRUE with the setting "OverlayEmulationEnable", on heads whose outputs read the desktop's own pixels.
BOOL PlaneIsPossible(const CPdev* pdev);

class COverlayPlane : public DevObject {
 public:
  explicit COverlayPlane(CPdev* pdev) : pdev(pdev) {}
  ~COverlayPlane();
  COverlayPlane(const COverlayPlane&) = delete;
  COverlayPlane& operator=(const COverlayPlane&) = delete;

  // FALSE leaves an object that can only be deleted.
  BOOL Create();

  // FALSE: nothing has changed on the outputs.
  BOOL Update(const COverlayParams& params, const FilmPicture& picture);
  BOOL MoveTo(LONG, LONG) { return FALSE; }  // the picture changes
  BOOL Flip(const FilmPicture& picture, BOOL atOnce);
  // An application flips the screen.
  BOOL ShowOver(CSurface* front, BOOL atOnce);
  void Hide();
  BOOL IsSurfaceBusy(const CSurface* film) const;
  void ReleaseSurface(const CSurface* film);
  void ForgetField() { scene_.frame.field = nullptr; }
  BOOL SetColorControls(const ColorAdjustBlock& colours);
  BOOL IsShown() const { return isShown_; }
  CSurface* OnShow() const { return onShow_; }  // the newest copy

  void DesktopChanged() { isStale_ = TRUE; }
  // Twenty times in a second.
  void Tick();

  CPdev* pdev;

 private:
  struct Scene {
    PresenterFrame frame;
    uint32_t keyFlag = 0;  // of COverlayParams
    uint32_t key = 0;

    bool operator==(const Scene&) const = default;
  };
  BOOL PresentPlane(BOOL atOnce);
  BOOL PresentPlane(CSurface* desktop, BOOL atOnce);
  CSurface* MakeSurface(uint32_t format, SIZEL size, uint32_t column);
  BOOL HasPlaceBeside();
  BOOL FindKeyColour();
  BOOL DrawFilm(CSurface* buffer);

  CSurface* buffers_[2] = {};
  uint32_t next_ = 0;
  CSurface* onShow_ = nullptr;
  BOOL holdsFlipMode_ = FALSE;
  // The engine finds no key among brightness and colours, and doesn't read where it draws: a copy of the film that has
  // the desktop's pixels, for keys and gamma.
  CSurface* filmAlone_ = nullptr;
  uint32_t keyColour_ = 0;  // there
  CFilmPainter painter_;
  CGammaProgram gamma_;
  Scene scene_;
  BOOL isShown_ = FALSE;
  BOOL isStale_ = FALSE;
  uint32_t ticks_ = 0;  // since the last copy
};
