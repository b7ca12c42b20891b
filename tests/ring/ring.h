// A device whose command ring gets a long stream of packets.
#pragma once

#include <random>

#include "driver/core/device_lock.h"
#include "driver/ring/fences.h"
#include "tests/session/session.h"

// Packet registers that do nothing but keep their value.
inline constexpr uint8_t kQuiet = 0x10;

inline std::vector<host::RegisterWrite> QuietWrites(const std::vector<host::RegisterWrite>& trace) {
  std::vector<host::RegisterWrite> quiet;
  for (const host::RegisterWrite& write : trace)
    if (write.index >= kQuiet && write.index < kQuiet + 4) quiet.push_back(write);
  return quiet;
}

// Small packets with runs of empty headers between them. The result is what the engine has to see.
class PacketStream {
 public:
  explicit PacketStream(CPrimaryDmaBuffer* ring) : ring_(ring) {}

  void Write() {
    const uint32_t value = count_++;
    switch (value % 3) {
      case 0: Emit<kQuiet>(value); break;
      case 1: Emit<kQuiet + 1, kQuiet>(value, ~value); break;
      case 2: Emit<kQuiet, kQuiet + 3, kQuiet + 2, kQuiet>(value, value * 3, ~value, 7u); break;
    }
  }
  // The same in a frame that isn't handed over yet, with that many empty headers besides. It takes its serial now, as
  // state frames do.
  void WriteFrame(CIndirectCmdBuffer* buffer, uint32_t empty) {
    const uint32_t value = count_++;
    uint32_t* frame = buffer->Frame(3 + empty);
    const uint32_t tag = NextFenceSerial(ring_->shared) | kTagWriteBack;
    std::fill_n(PutPacket<kPktFenceTag, kQuiet + 1>(frame, tag, value), empty, PacketHeader(kPktPad));
    expected.push_back({kQuiet + 1, value});
  }
  void Skip(uint32_t words) {
    for (uint32_t* at = ring_->Reserve(words); words; --words) *at++ = PacketHeader(kPktPad);
  }

  std::vector<host::RegisterWrite> expected;

 private:
  template <uint8_t... registers, class... Values>
  void Emit(Values... values) {
    ring_->Emit<registers...>(values...);
    (expected.push_back({registers, values}), ...);
  }

  CPrimaryDmaBuffer* ring_;
  uint32_t count_ = 0;
};

// The registers of the first difference, if any: whole streams are too long to print.
inline void ExpectSame(const std::vector<host::RegisterWrite>& seen, const std::vector<host::RegisterWrite>& expected) {
  EXPECT_EQ(seen.size(), expected.size());
  for (size_t i = 0; i < std::min(seen.size(), expected.size()); ++i) {
    if (seen[i] == expected[i]) continue;
    ADD_FAILURE() << "write " << i << ": register " << seen[i].index << " = " << seen[i].value << ", not register "
                  << expected[i].index << " = " << expected[i].value;
    return;
  }
}
