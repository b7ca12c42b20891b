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

// With the index of one of the default modes; 0: the output's own, or the first. FALSE: no output is free for films.
BOOL SecondOutputDescribe(CPdev* pdev, uint32_t index, SecondOutput* output);
// FALSE: the output can't show films in this mode. Nothing changes.
BOOL SecondOutputTry(CPdev* pdev, const SecondOutput& output);
// Shows the surface at an address (0: the desktop), and the output's head stays as it is. FALSE: the output is as
// before.
BOOL SecondOutputStart(CPdev* pdev, const SecondOutput& output, uint32_t address);
BOOL SecondOutputStop(CPdev* pdev);
