// Reads a stream of commands that its sender can still change, from another thread: every word is read once, by value,
// and what is checked is what is used.
#pragma once

#include <type_traits>

#include "platform/ddi.h"

class CommandReader {
 public:
  CommandReader() = default;
  CommandReader(const void* start, uint32_t bytes)
      : at_(static_cast<const uint8_t*>(start)), end_(static_cast<const uint8_t*>(start) + bytes) {}

  uint32_t Left() const { return static_cast<uint32_t>(end_ - at_); }
  BOOL Has(uint64_t bytes) const { return bytes <= Left(); }
  const uint8_t* Position() const { return at_; }

  // The caller has made sure that so much is left.
  void Skip(uint32_t bytes) { at_ += bytes; }
  uint32_t Word() {
    const uint32_t word = WordAt(at_);
    at_ += 4;
    return word;
  }
  // A record of whole words.
  template <class T>
  T Read() {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) % 4 == 0);
    T value;
    Copy(&value, sizeof value);
    return value;
  }
  void Copy(void* to, uint32_t bytes) {
    uint32_t* words = static_cast<uint32_t*>(to);
    for (uint32_t i = 0; i < bytes / 4; ++i) words[i] = WordAt(at_ + 4 * i);
    at_ += bytes;
  }
  uint32_t HalfWord() {
    const uint32_t value = reinterpret_cast<const volatile Half*>(at_)->value;
    at_ += 2;
    return value;
  }
  // A part of the stream for itself.
  CommandReader Take(uint32_t bytes) {
    const CommandReader part(at_, bytes);
    at_ += bytes;
    return part;
  }

 private:
  // Words may lie at any even place: behind records of two bytes.
  struct [[gnu::packed, gnu::may_alias]] Whole { uint32_t value; };
  struct [[gnu::packed, gnu::may_alias]] Half { uint16_t value; };
  static uint32_t WordAt(const uint8_t* at) { return reinterpret_cast<const volatile Whole*>(at)->value; }

  const uint8_t* at_ = nullptr;
  const uint8_t* end_ = nullptr;
};
