// Which registers there are. The board believes nothing: whoever touches another one has made a mistake.
#pragma once

#include <array>
#include <cstdint>

#include "platform/board.h"

namespace host::chip {

enum class Unit : uint8_t {
  Windows,    // the processor's view of video memory
  Bus,
  Fetcher,    // command ring and ranges
  Programs,   // those of the vertex engine
  Drawing,    // packet registers
  Outputs,    // display pipes, pointers, overlays
  VideoPort,
};

struct RegisterRow {
  const char* name;
  Unit unit;
  uint32_t first, count;      // offset, and how many follow each other
  uint32_t revision = 0;      // the first chip that has it
  bool isReadOnly = false;
};

// The registers of one chip.
class RegisterMap {
 public:
  explicit RegisterMap(uint32_t revision);

  // Both end the program when this chip has no such register.
  const RegisterRow& Loaded(uint32_t offset) const {
    uint8_t row = rows_[offset / 4 % rows_.size()];
    if (row == kNone || offset % 4 != 0 || offset >= kRegisterWindowBytes) Refuse("read", offset);
    return Row(row);
  }
  const RegisterRow& Stored(uint32_t offset) const {
    const RegisterRow& row = Loaded(offset);
    if (row.isReadOnly) Refuse("written", offset);
    return row;
  }

 private:
  static constexpr uint8_t kNone = 0xFF;
  static const RegisterRow& Row(uint8_t row);
  [[noreturn]] void Refuse(const char* access, uint32_t offset) const;

  const uint32_t revision_;
  std::array<uint8_t, kRegisterWindowBytes / 4> rows_;
};

}  // namespace host::chip
