/*
 * Translates what a head's last operation found into the desktop change it calls for, and passes
 * news on to listeners. The translation weighs the requested bits against layoutMode and
 * currentMode, then merges in the caller's flags. The two notifying functions work on the device
 * instead: one collects flags in pendingChange, the other uses up headHasChanged.
 */
#include "driver/display/display_change.h"

#include <initializer_list>

#include "driver/display/display_head.h"

namespace {

constexpr uint32_t kResizeWithLayout = kDisplayResize | kDisplayLayoutChanged;

bool IsSameMode(const ModeRecord& a, const ModeRecord& b) {
  return a.width == b.width && a.height == b.height && a.bitsPerPixel == b.bitsPerPixel &&
         a.refreshInUse == b.refreshInUse;
}

}  // namespace

BOOL ModeFormatDiffers(const CDisplayHead* head, const ModeRecord& mode) {
  return ((head->currentMode.outputMask ^ mode.outputMask) & kMaskDeepColour) != 0;
}

BOOL ModeRotationDiffers(const CDisplayHead* head, const ModeRecord& mode) {
  // Only turned or not counts: rotations 1 and 3 are equal here, 0 and 1 differ.
  return !head->currentMode.rotation != !mode.rotation;
}

BOOL DisplayChangeFlags([[maybe_unused]] CPdev* pdev, CDisplayHead* head, uint32_t* flags,
                        const uint32_t* callerFlags) {
  const uint32_t asked = head->changeFlags;
  const bool isSame = IsSameMode(head->layoutMode, head->currentMode);
  uint32_t change = 0;
  if (asked & kChangePicture) change |= kDisplaySetAgain;
  if (asked & (kChangeSize | kChangeDepth)) change |= kDisplayResize;
  if (asked & (kChangeRefresh | kChangeOutputs)) change |= kResizeWithLayout;
  if (asked & kChangeLayout) change |= kDisplayLayoutChanged;
  if (asked & kChangeSpanning) change |= head->spanningMember ? kDisplayModeChange : kResizeWithLayout;
  if (asked & kChangePartition) {
    // The mode change takes over the resize: size and partition together go from 8 to 0x404.
    if (change & kDisplayResize) change = (change & ~kResizeWithLayout) | kDisplayResizeByMode;
    change |= kDisplayModeChange;
  }

  // The mode already shown needs no resize. A refresh request alone then goes from 0xA to 3, or to
  // 6 if rotation or deep colour differs.
  if (change & kDisplayResize && isSame) {
    const bool isOther = ModeRotationDiffers(head, head->layoutMode) || ModeFormatDiffers(head, head->layoutMode);
    change = (change & ~kDisplayResize) | (isOther ? kDisplayModeChange : kDisplaySetAgain);
  }
  if (asked & kChangeTimings && !(change & kDisplayResize)) change |= kDisplaySetAgain;

  uint32_t caller = callerFlags ? *callerFlags : 0;
  if ((change | caller) & kDisplayModeChange) {
    constexpr uint32_t kCoveredByModeChange = 0xE1;
    change &= ~kCoveredByModeChange;
    // Cleared here too, or the merge below would bring kDisplaySetAgain back.
    caller &= ~kCoveredByModeChange;
  }
  change |= caller;
  if (change & kDisplayResize && change & kDisplaySetAgain) change &= ~(isSame ? kDisplayResize : kDisplaySetAgain);
  *flags = change;
  return TRUE;
}

BOOL HeadFlagsClear(CPdev* pdev) {
  const BOOL hasNews = pdev->notifyList && pdev->headHasChanged;
  // Cleared even without listeners, so a list made later doesn't hear of an old change.
  pdev->headHasChanged = FALSE;
  if (!hasNews) return FALSE;
  for (const uint32_t event : {kEventHeadChanged2, kEventHeadChanged}) NotifyBroadcast(pdev->notifyList, event);
  return TRUE;
}

void DisplayChangeTell(CPdev* pdev, uint32_t flags, uint32_t width, uint32_t height) {
  // Saved first, because a new size overwrites the whole record, flags included.
  const uint32_t before = pdev->pendingChange.flags;
  if (width && height) pdev->pendingChange = {0, width, height, 0, 0};
  pdev->pendingChange.flags = before | flags;
  NotifyBroadcast(pdev->notifyList, kEventDisplayChanged);
}
