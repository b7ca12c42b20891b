/*
 * Builds the 128 bytes in which a monitor describes itself, from nothing but a list of modes and a
 * serial. MonitorData lays down the fixed bytes, gives the preferred mode the first detailed
 * block, and then places each other mode in a two-byte entry if WriteStandard can express it, or
 * in a detailed block while one is free. The checksum comes last because it covers all the rest.
 * No state is kept between calls, and the list must not be empty.
 */
#include "host/miniport/monitor.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "host/miniport/miniport.h"

namespace host {

namespace {

constexpr uint32_t kSync = 8;  // lines and columns before a sync pulse, and how long it is

// Beginning, version, and the colours of ordinary phosphors.
constexpr uint8_t kHeader[] = {0x00, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x00};
constexpr uint8_t kGeneral[] = {1,    3,    0x08, 32,   24,   120,  0xEA, 0xEE, 0x95,
                                0xA3, 0x54, 0x4C, 0x99, 0x26, 0x0F, 0x50, 0x54};

void WriteDetailed(const DisplayMode& mode, uint8_t* out) {
  const SignalTiming timing = TimingOf(mode);
  const uint32_t clock = timing.clock / 10000, columns = timing.columns - mode.width,
                 lines = timing.lines - mode.height;
  // Sides and blanks have twelve bits: the low eight in a byte of their own, the upper four
  // sharing one. A width of 1024 with 256 blank columns gives 0, 0 and 0x41. A side above 4095
  // would lose bits.
  const uint8_t bytes[18] = {
      uint8_t(clock), uint8_t(clock >> 8),
      uint8_t(mode.width), uint8_t(columns), uint8_t(mode.width >> 8 << 4 | columns >> 8),
      uint8_t(mode.height), uint8_t(lines), uint8_t(mode.height >> 8 << 4 | lines >> 8),
      kSync, kSync, kSync << 4 | kSync, 0,
      uint8_t(320), uint8_t(240), 320 >> 8 << 4 | 240 >> 8,  // millimetres
      0, 0, 0x1E};
  std::copy(std::begin(bytes), std::end(bytes), out);
}

// Two bytes for sizes in steps of eight with usual sides. False for others.
bool WriteStandard(const DisplayMode& mode, uint8_t* out) {
  // These limits keep both bytes in range: width / 8 - 31 runs from 1 to 255, and the rate less 60
  // fits in six bits.
  if (mode.width % 8 || mode.width < 256 || mode.width > 2288 || mode.refresh < 60 || mode.refresh > 123) return false;
  constexpr struct { uint32_t width, height; } kSides[] = {{16, 10}, {4, 3}, {5, 4}, {16, 9}};
  for (uint32_t i = 0; i < std::size(kSides); ++i) {
    // Cross-multiplying compares the ratios exactly. 1024 by 768 at 60 matches entry 1 (3072 on
    // both sides) and gives the bytes 97 and 64.
    if (mode.width * kSides[i].height != mode.height * kSides[i].width) continue;
    out[0] = uint8_t(mode.width / 8 - 31);
    out[1] = uint8_t(i << 6 | (mode.refresh - 60));
    return true;
  }
  return false;
}

}  // namespace

SignalTiming TimingOf(const DisplayMode& mode) {
  SignalTiming timing = {mode.width + std::max(mode.width / 4 & ~7u, 32u), mode.height + 41, 0};
  // Adding 5000 rounds to the nearest 10 kHz. 1024 by 768 at 60 has 1280 columns and 809 lines, so
  // 62131200 becomes 62130000.
  timing.clock = (timing.columns * timing.lines * mode.refresh + 5000) / 10000 * 10000;
  return timing;
}

const DisplayMode& PreferredMode(const std::vector<DisplayMode>& modes) {
  // An empty list has no largest element to dereference. The result refers into the caller's
  // vector, which MonitorData relies on.
  return *std::max_element(modes.begin(), modes.end(), [](const DisplayMode& a, const DisplayMode& b) {
    const uint32_t areaOfA = a.width * a.height, areaOfB = b.width * b.height;
    return areaOfA != areaOfB ? areaOfA < areaOfB : a.refresh > b.refresh;
  });
}

std::array<uint8_t, 128> MonitorData(const std::vector<DisplayMode>& modes, uint32_t serial) {
  constexpr uint32_t kMaker = 8, kVersion = 18, kStandard = 38, kDetailed = 54, kDetailedBytes = 18, kChecksum = 127;
  std::array<uint8_t, 128> data = {};
  std::copy(std::begin(kHeader), std::end(kHeader), data.begin());
  constexpr uint32_t kLetters = ('Z' - 64) << 10 | ('M' - 64) << 5 | ('R' - 64);
  constexpr int kWeek = 1, kYear = 2003;
  const uint8_t maker[] = {kLetters >> 8, kLetters & 0xFF, 1, 0, uint8_t(serial), 0, 0, 0, kWeek, kYear - 1990};
  std::copy(std::begin(maker), std::end(maker), data.begin() + kMaker);
  std::copy(std::begin(kGeneral), std::end(kGeneral), data.begin() + kVersion);

  const DisplayMode& preferred = PreferredMode(modes);
  uint8_t *standard = &data[kStandard], *detailed = &data[kDetailed];
  std::fill(standard, detailed, 1);  // unused
  WriteDetailed(preferred, detailed);
  detailed += kDetailedBytes;
  for (const DisplayMode& mode : modes) {
    // Compared by address, so a second entry equal to the preferred one is still written.
    if (&mode == &preferred) continue;
    // A refused mode leaves the entry untouched, so its filler of ones stays valid for the next
    // mode.
    if (standard < &data[kDetailed] && WriteStandard(mode, standard)) {
      standard += 2;
    } else if (detailed < &data[kDetailed + 4 * kDetailedBytes]) {
      WriteDetailed(mode, detailed);
      detailed += kDetailedBytes;
    }
  }
  constexpr uint8_t kNoTiming = 0x10;
  for (; detailed < &data[kDetailed + 4 * kDetailedBytes]; detailed += kDetailedBytes) detailed[3] = kNoTiming;
  // The checksum byte is still zero here, so the sum of all 128 becomes a multiple of 256: a sum
  // of 1000 gives 24.
  data[kChecksum] = uint8_t(-std::accumulate(data.begin(), data.end(), 0));
  return data;
}

}  // namespace host
