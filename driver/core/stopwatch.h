// Measures time with the machine's performance counter.
#pragma once

#include "platform/ddi.h"

class CStopwatch {
 public:
  CStopwatch();

  uint32_t running = 0;
  LONGLONG start = 0;  // counter values
  LONGLONG end = 0;
  LONGLONG frequency;  // counts in a second
};

void StopwatchReset(CStopwatch* stopwatch);
void StopwatchStart(CStopwatch* stopwatch);
void StopwatchStop(CStopwatch* stopwatch);
// 0 while it runs.
LONGLONG StopwatchElapsedUs(const CStopwatch* stopwatch);
