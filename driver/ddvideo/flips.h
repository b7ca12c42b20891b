// Applications let surfaces take turns on the screen.
#pragma once

#include "driver/display/flip_controller.h"

// Shows a surface of the desktop's size. FALSE: the flip before it hasn't been shown yet, or this one can't be.
BOOL PrimaryFlipExecute(CPdev* pdev, const ScreenFlip& flip);
// The screen can show the surface as it is: it has the mode's size and the desktop's format.
bool DdFitsScreen(const CPdev* pdev, const CSurface* surface);
// Waits until no flip from or to this surface is pending; null: no flip at all.
void DdFinishFlips(CPdev* pdev, const CSurface* surface);

// Calls that have to wait for a flip give the device lock back, answer this, and are made again.
inline constexpr DWORD kDdNotYet = 0xFFFFFFFF;
template <auto kServe, class Data>
DWORD DdServeBetweenFlips(Data* data) {
  uint32_t looksLeft = kLooksForFlips;
  DWORD answer;
  while ((answer = kServe(data, looksLeft)) == kDdNotYet) [[unlikely]] {
    --looksLeft;
    FlipControllerPause();
  }
  return answer;
}
