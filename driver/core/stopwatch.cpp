#include "driver/core/stopwatch.h"

namespace {

// Asked once in the driver's life. Threads that meet here store the same value.
constinit LONGLONG Frequency = 0;
constinit uint32_t FrequencyKnown = 0;

LONGLONG CounterFrequency() {
  if (!__atomic_load_n(&FrequencyKnown, __ATOMIC_ACQUIRE)) {
    EngQueryPerformanceFrequency(&Frequency);
    __atomic_store_n(&FrequencyKnown, 1, __ATOMIC_RELEASE);
  }
  return Frequency;
}

}  // namespace

CStopwatch::CStopwatch() : frequency(CounterFrequency()) {}

void StopwatchReset(CStopwatch* stopwatch) {
  stopwatch->running = 0;
  stopwatch->start = stopwatch->end = 0;
}

void StopwatchStart(CStopwatch* stopwatch) {
  StopwatchReset(stopwatch);
  stopwatch->running = 1;
  EngQueryPerformanceCounter(&stopwatch->start);
}

void StopwatchStop(CStopwatch* stopwatch) {
  EngQueryPerformanceCounter(&stopwatch->end);
  stopwatch->running = 0;
}

LONGLONG StopwatchElapsedUs(const CStopwatch* stopwatch) {
  return stopwatch->running ? 0 : (stopwatch->end - stopwatch->start) * 1'000'000 / stopwatch->frequency;
}
