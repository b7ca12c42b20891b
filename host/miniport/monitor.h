// What monitors say about themselves: the 128 bytes that every graphics board reads from them.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace host {

struct DisplayMode;

// A mode with the blanks around its picture.
struct SignalTiming {
  uint32_t columns, lines;  // blanks included
  uint32_t clock;           // pixels a second, in whole steps of 10 kHz
};
SignalTiming TimingOf(const DisplayMode& mode);

// The largest mode, at its lowest rate.
const DisplayMode& PreferredMode(const std::vector<DisplayMode>& modes);

// The preferred mode comes first. There is room for three more of any size, and for eight whose sides are as 4 to 3 or
// the like; what finds none isn't mentioned.
std::array<uint8_t, 128> MonitorData(const std::vector<DisplayMode>& modes, uint32_t serial);

}  // namespace host
