// Shows a desktop in another size on an output. The 3D engine draws it into one of three surfaces that take turns there:
// with the desktop's own drawing, once a blank at most, and with the timer when something is left to be shown.
#pragma once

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
  RECTL FindPlace(const RECTL& source) const;

  BOOL Enable(CPdev* device);
  void Disable();
  BOOL IsOnHeadOf(const CPdev* pdev) const { return device_ == pdev; }
  void SetSource(const RECTL& view);
  // FALSE: the output goes on showing the last picture.
  BOOL Render(CPdev* followed);
  // Before the desktop's memory goes.
  void LeaveDesktop();

  ScalerObject* record;
  ScalerParameters parameters = {};
  RECTL destination = {0, 0, 0, 0};  // on the output
  RECTL view = {0, 0, 0, 0};         // of the desktop; empty: all of it
  SIZEL zoom = {1, 1};               // the output enlarges by itself

 private:
  struct Output {
    CSurface* surface = nullptr;
    RECTL place = {0, 0, 0, 0};  // of its picture; the rest is black
  };

  BOOL CreateOutputs();
  CSurface* FindSource(CPdev* followed);
  BOOL Draw(Output* output, CSurface* source);
  BOOL Show(CSurface* surface);
  void Calibrate(LONGLONG renderTime);
  void Leave();

  CPdev* device_ = nullptr;  // of the output's head, while it is on
  Output outputs_[3];
  uint32_t current_ = 0;
  CSurface* desktop_ = nullptr;  // as the 3D engine reads it
  CBlitTools tools_;
};

// The device is about to leave its memory: scalers that show its desktop, or on its head, let go of it.
void ScalersLeave(CPdev* pdev);
