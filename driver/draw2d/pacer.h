// Applications queue drawing much faster than the engine does it. Without a brake the desktop would lag seconds behind
// the pointer.
#pragma once

#include "driver/core/pdev.h"
#include "driver/core/stopwatch.h"

// One for each device. Everything here runs under the device lock.
struct CTransferPacer {
  static constexpr uint32_t kSamples = 10;

  uint32_t work = 0;            // queued and not done yet, by estimate: a copied pixel is one unit
  uint32_t limit = 0xFFFFFFFF;  // more than that, and drawing waits
  uint32_t budget = 0;          // what the engine does from one tick to the next
  uint32_t largestLag = 0;      // milliseconds
  uint32_t samplesLeft = 0;     // of the engine's rate, which is measured while it isn't known
  uint32_t rates[kSamples] = {};  // units in a second, in rising order
  uint32_t lastFlush = 0;       // fence serial
  uint32_t idleTicks = 0;
  // How drawing waits. Deferred: each operation waits for its own end, until the engine has been idle for a while. Else
  // the one that reaches the limit waits for the flush before.
  BOOL deferredWait = FALSE, waitPending = FALSE;
  CStopwatch stopwatch;
};

void TransferPacerOverLimit(CPdev* pdev, CTransferPacer* pacer, uint32_t units);
// Before an operation writes its packets: counts what it costs, and waits when the engine is too far behind.
inline void TransferPacerCharge(CPdev* pdev, CTransferPacer* pacer, uint32_t units) {
  pacer->work += units;
  if (pacer->work > pacer->limit) [[unlikely]] TransferPacerOverLimit(pdev, pacer, units);
}

void TransferPacerFlush(CPdev* pdev, CTransferPacer* pacer);
// Twenty times in a second.
void TransferPacerTick(CPdev* pdev, CTransferPacer* pacer);
// Measures the engine's rate, after a transfer that began with `work` at 0 and a started stopwatch.
void TransferPacerMeasure(CPdev* pdev, CTransferPacer* pacer);
