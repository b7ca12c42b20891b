// Applications let surfaces take turns on the screen.
#pragma once

#include "driver/display/flip_controller.h"

// Shows a surface of the desktop's size. FALSE: the flip before it hasn't been shown yet, or this one can't be.
BOOL PrimaryFlipExecute(CPdev* pdev, const ScreenFlip& flip);
// The screen shows its memory as it is: as many lines as the mode has, in the desktop's pixels.
bool DdFitsScreen(const CPdev* pdev, const CSurface* surface);
// Until no flip from or to this surface is pending. Null: none at all.
void DdFinishFlips(CPdev* pdev, const CSurface* surface);

// For calls that have to wait for a flip: they give the device lock back and answer this, until it is shown.
// Somebody may flip all the time: when no looks are left, they wait with the lock.
inline constexpr DWORD kDdNotYet = 0xFFFFFFFF;
template <auto kServe, class Data>
DWORD DdServeBetweenFlips(Data* data) {
  uint32_t looksLeft = 20'000;
  DWORD answer;
  while ((answer = kServe(data, looksLeft)) == kDdNotYet) [[unlikely]] {
    --looksLeft;
    FlipControllerPause();
  }
  return answer;
}
