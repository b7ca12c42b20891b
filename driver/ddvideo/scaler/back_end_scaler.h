// Shows a desktop in another size on an output. The 3D engine draws it into one of three surfaces that take turns
// there: with the desktop's own drawing, once a blank at most, and with the timer when something is left to be shown.
#pragma once

#include "driver/ddvideo/scaler/line_filter.h"
#include "driver/ddvideo/scaler/true_colours.h"
#include "driver/display/flip_controller.h"
#include "driver/display/scaler.h"
#include "driver/surface/blit3d.h"

class CBackEndScaler : public DevObject {
 public:
  explicit CBackEndScaler(ScalerObject* record) : record(record) { record->driverPart = this; }
  ~CBackEndScaler();
  CBackEndScaler(const CBackEndScaler&) = delete;
  CBackEndScaler& operator=(const CBackEndScaler&) = delete;

  SIZEL OutputSize() const { return {parameters.size.cx / zoom.cx, parameters.size.cy / zoom.cy}; }
  CPdev* Followed() const;  // while it is on
  // See HeadScalerRects.
  BOOL GetRects(RECTL* place, RECTL* source, SIZEL* whole) const;

  BOOL Enable(CPdev* device);
  void Disable();
  BOOL IsOnHeadOf(const CPdev* pdev) const { return device_ == pdev; }
  // Something has changed, and the next tick of the timer has to draw it.
  void AwaitTimer();
  // FALSE: the output goes on showing the last picture. Only the timer may ask others for memory.
  BOOL Render(CPdev* followed, BOOL byTimer);
  // Before the desktop's memory goes.
  void LoseDesktop();

  ScalerObject* record;
  ScalerParameters parameters = {};
  RECTL destination = {0, 0, 0, 0};  // on the output, as it comes out there
  RECTL view = {0, 0, 0, 0};         // of the desktop; empty: all of it
  SIZEL zoom = {1, 1};               // the output enlarges by itself
  BOOL isGrey = FALSE;
  struct { SIZEL size; const ScalerRectangle* rectangles; uint32_t count; } picture = {};  // in place of a desktop

 private:
  struct Output {
    CSurface* surface = nullptr;
    RECTL place = {0, 0, 0, 0};  // of its picture; the rest is black
  };

  void LeaveDesktop();
  RECTL PartOf(SIZEL source) const;
  RECTL PartOf(const CSurface* source) const;
  RECTL FindPlace(const RECTL& source) const;
  BOOL CreateOutputs();
  CSurface* PaintPicture();
  CSurface* FindSource(CPdev* followed);
  BOOL PrepareSource(CPdev* followed, CSurface* source);
  void LoadControls();
  void ScalerColorWatch(BOOL on);
  BOOL ScalerRender(Output* output, CSurface* source);
  BOOL ShowFirst(Output* output, CSurface* source);
  void Leave();

  CPdev* device_ = nullptr;  // of the output's head, while it is on
  Output outputs_[3];
  uint32_t current_ = 0;
  CSurface* desktop_ = nullptr;  // as the 3D engine reads it
  BOOL isDoubled_ = FALSE;       // the head shows it so
  CTrueColours trueColours_;
  CLineFilter lineFilter_;
  BOOL isPrepared_ = FALSE;
  CColorConvertProgram program_;
  ProcAmp controls_;             // of television sets and the like
  CBlitTools tools_;
};

// The miniport keeps the records, also those of a driver that was never told to go.
BOOL ScalerResetModuleInit(CPdev* pdev);

// Applications have drawn into a surface, or flipped to it.
void ScalerFollowNow(CPdev* pdev, const CSurface* surface);
inline void ScalerFollow(CPdev* pdev, const CSurface* surface) {
  if (pdev->shared->activeScaler) [[unlikely]] ScalerFollowNow(pdev, surface);
}

// The device is about to leave its memory: scalers that show its desktop, or on its head, let go of it.
void ScalersLeave(CPdev* pdev);
