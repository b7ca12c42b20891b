// What utilities are told about one output of a board.
#pragma once

#include "driver/core/pdev.h"

struct OutputDescription {
  enum Type : uint32_t { kPlain = 1, kWithMonitorData = 2, kType3 = 3, kType4 = 4, kType5 = 5 };
  enum Flag : uint32_t { kUsable = 1, kSelected = 2 };
  struct TimingRange { uint32_t first, second, reserved, third; };

  uint32_t isValid;
  uint32_t type;
  uint32_t flags;
  uint32_t monitorDataBytes;
  uint8_t monitorData[256];
  uint32_t rangeWords[2];
  TimingRange ranges[12];
};
static_assert(sizeof(OutputDescription) == 472);

struct OutputState {
  enum Flag : uint32_t { kCanShowFilms = 1, kIsPlaced = 2, kIsConfigured = 4, kIsDetected = 8 };
  enum Role : uint32_t { kFilms = 1, kMirrors = 2, kDefaultModes = 8 };

  uint32_t isValid;
  uint32_t isAttached;
  uint32_t hasPipe;
  RECTL part;   // of the desktop that it belongs to
  RECTL shown;  // what a zoom leaves of that
  uint32_t flags;
  uint32_t roles;
};
static_assert(sizeof(OutputState) == 52);

// The answer is valid where they are TRUE, and zero otherwise.
BOOL DescribeOutput(CPdev* pdev, uint32_t output, OutputDescription* answer);  // without its ranges
// Without kIsConfigured, which takes a look at the whole configuration.
BOOL QueryOutputState(CPdev* pdev, const AdapterStatus& status, uint32_t output, OutputState* answer);
// FALSE: the miniport doesn't say what is attached.
BOOL ReadAdapterStatus(CPdev* pdev, AdapterStatus* status);
