// Raster operations, on whole bytes at a time.
#pragma once

#include <cstdint>
#include <cstring>

#include "host/engine/pixels.h"

namespace host {

// Bit 4 p + 2 s + d of the number is what pattern bit p, source bit s and target bit d give.
class Rop3 {
 public:
  explicit Rop3(uint8_t number) : number_(number) {
    for (uint32_t i = 0; i < 4; ++i) {
      uint32_t zero = number >> 2 * i & 1, one = number >> (2 * i + 1) & 1;
      and_[i] = zero != one ? ~0u : 0;
      xor_[i] = zero ? ~0u : 0;
    }
  }

  bool UsesPattern() const { return (number_ >> 4 ^ number_) & 0x0F; }
  bool UsesSource() const { return (number_ >> 2 ^ number_) & 0x33; }
  bool IsNothing() const { return number_ == 0xAA; }
  bool IsCopy() const { return number_ == 0xCC; }

  // Source and pattern may be null when they aren't used. Only a plain copy may overlap.
  void Apply(uint8_t* target, const uint8_t* source, const uint8_t* pattern, uint32_t bytes) const {
    switch (number_) {
      case 0xAA:
        return;
      case 0xCC:
        std::memmove(target, source, bytes);
        return;
      case 0xF0:
        std::memcpy(target, pattern, bytes);
        return;
      case 0x00:
      case 0xFF:
        std::memset(target, number_, bytes);
        return;
    }
    if (!UsesPattern()) {
      if (!UsesSource())
        return ForWords(target, target, target, bytes, [=, this](auto d, auto, auto) { return Mix(0, d); });
      return ForWords(target, source, source, bytes,
                      [=, this](auto d, auto s, auto) { return Choose(s, Mix(0, d), Mix(1, d)); });
    }
    if (!UsesSource())
      return ForWords(target, pattern, pattern, bytes,
                      [=, this](auto d, auto p, auto) { return Choose(p, Mix(0, d), Mix(2, d)); });
    ForWords(target, source, pattern, bytes, [=, this](auto d, auto s, auto p) {
      return Choose(p, Choose(s, Mix(0, d), Mix(1, d)), Choose(s, Mix(2, d), Mix(3, d)));
    });
  }

 private:
  uint32_t Mix(uint32_t i, uint32_t d) const { return (d & and_[i]) ^ xor_[i]; }
  static uint32_t Choose(uint32_t by, uint32_t zero, uint32_t one) { return zero ^ (by & (zero ^ one)); }

  template <typename Operation>
  static void ForWords(uint8_t* target, const uint8_t* a, const uint8_t* b, uint32_t bytes, Operation operation) {
    uint32_t i = 0;
    for (; i + 4 <= bytes; i += 4)
      Store<uint32_t>(target + i, operation(Load<uint32_t>(target + i), Load<uint32_t>(a + i), Load<uint32_t>(b + i)));
    for (; i < bytes; ++i) target[i] = operation(uint32_t{target[i]}, uint32_t{a[i]}, uint32_t{b[i]});
  }

  uint8_t number_;
  uint32_t and_[4], xor_[4];
};

// What lines do with each pixel: R2_* with a colour.
class PixelMix {
 public:
  PixelMix(uint32_t mix, uint32_t colour) {
    uint32_t table = (mix & 0xFF) - 1;  // bit 2 p + d
    auto both = [&](uint32_t d) { return (table >> d & 1 ? ~colour : 0) | (table >> (2 + d) & 1 ? colour : 0); };
    xor_ = both(0);
    and_ = both(0) ^ both(1);
  }
  uint32_t operator()(uint32_t target) const { return (target & and_) ^ xor_; }

 private:
  uint32_t and_, xor_;
};

}  // namespace host
