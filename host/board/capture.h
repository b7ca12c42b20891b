// The capture unit: whatever arrives on the video port goes into buffers in video memory, field after field, as long as
// the unit is on. It asks nobody whether the memory is still theirs.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "host/board/memory.h"
#include "platform/board.h"

namespace host {

struct YuvSample { uint8_t y, u, v; };

// What is plugged into the port. Fields arrive one behind the other; the odd ones hold the lines below those of the
// even ones.
struct PortSignal {
  uint32_t columns = 720, lines = 288;  // of a field's picture
  uint32_t period = 1300;  // lines that an output scans while a field arrives, the pause behind it included
  // The pixels of a line. Without it they come from FieldSample.
  std::function<void(uint32_t field, uint32_t line, std::vector<YuvSample>& samples)> draw = {};
};
// One colour for each field, so that two of them can't be mixed up, and 64 of them one after another are all different.
constexpr YuvSample FieldSample(uint32_t field) {
  return {static_cast<uint8_t>(64 + 40 * (field & 3)), static_cast<uint8_t>(74 + 36 * (field >> 2 & 3)),
          static_cast<uint8_t>(74 + 36 * (field >> 4 & 3))};
}

struct CapturedField {
  static constexpr uint32_t kNoBuffer = 0xFFFFFFFF;
  uint32_t number;  // odd ones are odd fields
  uint32_t buffer;  // kNoBuffer: it went nowhere
};

namespace chip {

class Capture {
 public:
  Capture(const VideoMemory& memory, uint32_t revision) : memory_(memory), revision_(revision) {}

  void Plug(PortSignal signal);
  uint32_t Load(uint32_t offset) const;
  void Store(uint32_t offset, uint32_t value);

  bool IsOn() const { return Register(kCaptureControl) & kCaptureOn || !isBetween_; }
  // An output scans so many lines meanwhile. The answer tells whether a field has ended.
  bool Pass(uint32_t lines);
  // All that is missing of the field. False when the unit is off.
  bool PassToEnd();
  const CapturedField& Last() const { return last_; }
  uint64_t Lines() const { return lines_; }  // written so far

 private:
  static constexpr uint32_t kNoBuffer = CapturedField::kNoBuffer;

  uint32_t Register(uint32_t offset) const { return registers_[(offset - CaptureVbiAddress(0)) / 4]; }
  uint32_t& Register(uint32_t offset) { return registers_[(offset - CaptureVbiAddress(0)) / 4]; }
  void Begin();
  void Write(uint32_t end);

  const VideoMemory& memory_;
  const uint32_t revision_;
  std::array<uint32_t, 15> registers_ = {};
  PortSignal signal_;
  std::vector<YuvSample> samples_;
  uint32_t passed_ = 0;   // of the field's time
  uint32_t written_ = 0;  // of its lines
  uint64_t lines_ = 0;
  bool isBetween_ = true;  // no field has begun
  CapturedField now_ = {0, kNoBuffer}, last_ = {0, kNoBuffer};
  uint32_t address_ = 0, layout_ = 0;  // as they were when the field began
};

}  // namespace chip
}  // namespace host
