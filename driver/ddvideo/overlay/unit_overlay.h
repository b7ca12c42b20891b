// A film on one of the board's two overlay units, which lays it over the picture of the pipe with the same number. The
// unit stretches lines, but no columns, and shows few formats: so it mostly gets what a presenter has drawn for it.
// Under the device lock and the hardware-access guard.
#pragma once

#include "driver/ddvideo/overlay/overlay.h"
#include "driver/ddvideo/overlay/presenter.h"

// The outputs may read a turned or doubled picture in place of the desktop: how large that is, where a film's window
// lies on it, and how the film has to be turned.
SIZEL ShownSize(const CPdev* pdev);
RECTL OverlayWindow(const CPdev* pdev, const COverlayParams& params, PresenterFrame* frame);

// How a surface lies on the output. `destination` is the part of `whole` that can be seen there.
struct OverlayPlace {
  RECTL source;  // in the surface
  RECTL destination, whole;

  bool operator==(const OverlayPlace& other) const { return !__builtin_memcmp(this, &other, sizeof(*this)); }
};

// What the unit's scaler is told.
struct OverlayScaling {
  uint32_t step, start, end;
  uint32_t filters;

  bool operator==(const OverlayScaling&) const = default;
};
// FALSE for what it can't do: another height, and lines that become shorter.
BOOL OverlayScale(const OverlayPlace& place, BOOL mayFilter, uint32_t columnsAtOnce, uint32_t linesAtOnce,
                  OverlayScaling* scaling);

class CFlipOverlay : public DevObject {
 public:
  CFlipOverlay(CPdev* pdev, uint32_t unit) : pdev(pdev), unit(unit) {}
  ~CFlipOverlay();
  CFlipOverlay(const CFlipOverlay&) = delete;
  CFlipOverlay& operator=(const CFlipOverlay&) = delete;

  // For films like this one. `viewLines` is the height of an output that shows the desktop in another size; 0: it
  // doesn't. FALSE leaves an object that can only be deleted.
  BOOL Create(CSurface* film, uint32_t viewLines);
  // The part of the desktop that the output shows, and where. Empty: all of it, as it is.
  void SetViewport(const RECTL& desktop, const RECTL& output);

  // FALSE: nothing has changed on the output.
  BOOL Update(const COverlayParams& params, const FilmPicture& picture);
  // FALSE, and nothing done, when more than the place would change: where parts of the film come or go.
  BOOL MoveTo(LONG x, LONG y);
  // The next picture, in the same place.
  BOOL Flip(const FilmPicture& picture, BOOL atOnce);
  void Hide();
  BOOL IsSurfaceBusy(const CSurface* film) const;
  void ReleaseSurface(const CSurface* film);
  BOOL SetColorControls(const ColorAdjustBlock& colours);
  BOOL IsShown() const { return isShown_; }

  CPdev* pdev;
  uint32_t unit;
  uint32_t width = 0;  // of the film that it was made for
  COverlayFlipController* flips = nullptr;
  CPresenterStream* presenter = nullptr;  // null: the unit shows the films' own memory

 private:
  struct Key {
    enum Kind : uint32_t { None, Film, Desktop } kind = None;
    uint32_t low = 0, high = 0x3FFFFFFF;  // as the unit has them

    bool operator==(const Key&) const = default;
  };

  uint32_t Read(uint32_t offset) const;
  void Write(uint32_t offset, uint32_t value) const;
  void LoadTables();
  void SetGamma(int32_t percent);
  Key KeyFor(const COverlayParams& params) const;
  BOOL SetFieldMode(const COverlayParams& params);
  BOOL ComputeGeometry(const COverlayParams& params, OverlayPlace* place, PresenterFrame* frame) const;
  void WriteScaler(const RECTL& source, const OverlayScaling& scaling);
  bool IsInterlaced() const;
  void WriteDestination(const RECTL& destination);
  void SetBlend(BOOL on, uint32_t alpha);
  void TurnOn();

  RECTL desktop_ = {}, output_ = {};
  BOOL isShown_ = FALSE;
  BOOL isFresh_ = TRUE;  // the unit doesn't hold what is below
  OverlayPlace place_ = {};
  OverlayScaling scaling_ = {};
  PresenterFrame frame_ = {};
  Key key_;
  BOOL blends_ = FALSE;
  uint32_t alpha_ = 0;
  uint32_t linesAtOnce_ = 1;
  uint32_t columnsAtOnce_ = 1;  // 2: the unit is too slow for single ones
  int32_t gamma_ = 100;
};
