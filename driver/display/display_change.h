// What a change of a head's configuration means for its desktop, and handing it on to the miniport.
#pragma once

#include "driver/core/pdev.h"
#include "driver/display/head_events.h"

class CDisplayHead;

enum DisplayChange : uint32_t {
  kDisplaySetAgain = 1,
  kDisplayLayoutChanged = 2,
  kDisplayModeChange = 4,
  kDisplayResize = 8,
  kDisplayResizeByMode = 0x400,  // handled by the mode change
};

// TRUE when the head's current mode and the record differ in depth of colour, or when one of them is turned.
BOOL ModeFormatDiffers(const CDisplayHead* head, const ModeRecord& mode);
BOOL ModeRotationDiffers(const CDisplayHead* head, const ModeRecord& mode);

// Derives the flags from what the head's last operation found; the caller's own (null: none) are merged in.
BOOL DisplayChangeFlags(CPdev* pdev, CDisplayHead* head, uint32_t* flags, const uint32_t* callerFlags);
// TRUE for heads that have an ordinary desktop and their own part of video memory.
BOOL DisplayConfigCheck(CPdev* pdev, CDisplayConfigManager* manager, const CDisplayHead* head);
BOOL DisplayConfigCommit(CPdev* pdev, CDisplayHead* head, uint32_t flags);
BOOL DisplayConfigSend(CPdev* pdev, const ConfigBlock& block);
// Sends an output's option to the miniport and stores the block that carries it: both or neither.
BOOL HeadOutputOptionSend(CPdev* pdev, uint32_t value, uint32_t output);

// Utilities hear of a change once: those who wait for one are woken, and the first that asks is told. Without a size
// the desktop keeps the one that it has.
void DisplayChangeTell(CPdev* pdev, uint32_t flags, uint32_t width, uint32_t height);

// Tells those who follow the head that it has changed. FALSE: it hasn't since the last time.
BOOL HeadFlagsClear(CPdev* pdev);
