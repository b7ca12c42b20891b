// Applications queue drawing much faster than the engine does it. Without a brake the desktop would lag seconds behind
// the pointer.
#pragma once

#include "driver/core/pdev.h"
#include "driver/core/stopwatch.h"

// One for each device. Everything here runs under the device lock.
struct CTransferPacer {
  static constexpr uint32_t kSamples = 10;

  uint32_t work = 0;            // queued by estimate, in units of which a second takes so and so many
  uint32_t limit = 0xFFFFFFFF;  // more than that, and drawing waits
  uint32_t budget = 0;          // what the engine does from one tick to the next
  uint32_t largestLag = 0;      // milliseconds
  uint32_t samplesLeft = 0;     // of the engine's rate, which is measured while it isn't known
  uint32_t rates[kSamples] = {};  // units in a second, in rising order
  uint32_t lastFlush = 0;       // fence serial
  uint32_t idleTicks = 0;
  // How it waits: each operation for its own end until the engine has been idle for a while, or now and then for the
  // flush before the last.
  BOOL deferredWait = FALSE, waitPending = FALSE;
  CStopwatch stopwatch;
};

void TransferPacerOverLimit(CPdev* pdev, CTransferPacer* pacer, uint32_t units);
// Before an operation writes its packets. What it costs by rule of thumb: a pixel of a copy is one unit.
inline void TransferPacerCharge(CPdev* pdev, CTransferPacer* pacer, uint32_t units) {
  pacer->work += units;
  if (pacer->work > pacer->limit) [[unlikely]] TransferPacerOverLimit(pdev, pacer, units);
}

void TransferPacerFlush(CPdev* pdev, CTransferPacer* pacer);
// Twenty times in a second.
void TransferPacerTick(CPdev* pdev, CTransferPacer* pacer);
// After a transfer to whose begin `work` was 0 and the stopwatch was started.
void TransferPacerMeasure(CPdev* pdev, CTransferPacer* pacer);
