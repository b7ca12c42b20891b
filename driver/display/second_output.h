// The output that shows films beside the first head's desktop. Everything here runs under the device lock.
#pragma once

#include "driver/display/display_head.h"

struct SecondOutput {
  uint32_t number;       // of the output
  ModeRecord mode;       // in which films are shown
  BOOL saysMode;         // the miniport knows which mode it is in
  BOOL isTelevision;
  uint32_t television;   // 1: of 30 frames a second, else of 25
};

// Finds the output, and a mode for it: `index` names one of the default modes; 0 is the output's own mode, or the first
// one. FALSE: no output is free for films.
BOOL SecondOutputDescribe(CPdev* pdev, uint32_t index, SecondOutput* output);
// FALSE: the output can't show films in this mode. Nothing changes.
BOOL SecondOutputTry(CPdev* pdev, const SecondOutput& output);
// Shows the surface at this address, or the desktop for 0. The output's head isn't changed. FALSE: nothing is changed.
BOOL SecondOutputStart(CPdev* pdev, const SecondOutput& output, uint32_t address);
BOOL SecondOutputStop(CPdev* pdev);
