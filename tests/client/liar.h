// A program that works, but for a wrong word here and there. While the driver reads what it has written, another thread
// of its own changes it.
#pragma once

#include <atomic>
#include <mutex>
#include <random>
#include <set>
#include <thread>

#include "tests/client/program.h"

namespace client {

// Writes into the memory that a call is about.
class Scribbler {
 public:
  // The thread runs from construction until the jthread's destructor asks it to stop. It takes the
  // lock for each single write, so Start() and Stop() can get in between two writes of a burst.
  explicit Scribbler(uint32_t seed) : thread_([this, seed](std::stop_token stop) {
      std::minstd_rand random(seed);
      while (!stop.stop_requested()) {
        for (uint32_t i = 0; i < 50; ++i) {
          std::lock_guard guard(lock_);
          if (!words_) break;
          volatile uint32_t& word = words_[random() % count_];
          // Half of the time one bit is flipped. Otherwise two words in three become a number
          // below 32, and the rest large ones; the factor 3 gets beyond 2^31, where the generator
          // ends.
          word = random() % 2 ? word ^ 1u << random() % 32 : random() % 3 ? random() % 32 : random() * 3;
          hasBegun_ = true;
        }
        std::this_thread::yield();
      }
    }) {}
  // It is at work when this returns.
  void Start(uint32_t address, uint32_t bytes) {
    Set(address, bytes);
    while (!hasBegun_) std::this_thread::yield();
  }
  // Waits for the lock, so once it returns no write is under way and the memory can be put right.
  void Stop() { Set(0, 0); }

 private:
  void Set(uint32_t address, uint32_t bytes) {
    std::lock_guard guard(lock_);
    // Zero bytes mean that there is nothing to write into. Otherwise at least 4 are needed, since
    // the thread divides by the count of words.
    words_ = bytes ? reinterpret_cast<volatile uint32_t*>(address) : nullptr;
    count_ = bytes / 4;
    // Cleared under the lock, so Start() waits for a write into the new memory and isn't content
    // with an earlier one.
    hasBegun_ = false;
  }

  std::mutex lock_;
  volatile uint32_t* words_ = nullptr;
  uint32_t count_ = 0;
  std::atomic<bool> hasBegun_ = false;
  // Declared last, so that the thread finds the other members ready and is joined before they go.
  std::jthread thread_;
};

// The generator and the scribbler are borrowed and must outlive the program.
class Liar : public Program {
 public:
  Liar(Session& session, host::Display& display, const RECTL& area, std::minstd_rand& random, Scribbler& scribbler)
      : Program(session, *display.Surface(), area), random_(random), scribbler_(scribbler) {
    device = &display;
  }

  ULONG Escape(ULONG code, ULONG inputBytes, void* input, ULONG outputBytes, void* output) override {
    ++calls;
    std::vector<uint32_t> words(inputBytes / 4);
    std::memcpy(words.data(), input, inputBytes);
    // What the request names lies where it says; the request itself is in the driver's hands already.
    uint32_t address = 0, bytes = 0;
    std::vector<uint8_t> before;
    if (code == kEscapeClient) {
      switch (words[0]) {
        case ClientExecute::kNumber: address = words[8], bytes = words[10]; break;
        case ClientCreateList::kNumber: address = words[random_() % 2 ? 8 : 12], bytes = 16; break;
        case ClientCreateStream::kNumber: address = words[8], bytes = 8; break;
        case ClientUploadStream::kNumber: address = words[10], bytes = words[8]; break;
        case ClientCreateShader::kNumber: address = words[8], bytes = 60; break;
        case ClientCopyPixels::kNumber: address = words[12], bytes = 1600; break;
      }
      if (bytes >= 4) {
        before.resize(bytes);
        std::memcpy(before.data(), reinterpret_cast<void*>(address), bytes);
        if (words[0] == ClientExecute::kNumber && random_() % 2)
          Change(reinterpret_cast<uint32_t*>(address), bytes / 4);
        if (random_() % 2) scribbler_.Start(address, bytes);
      }
      // The first six words, with the function and the client, stay as they are, so the request
      // still reaches its function. The address was taken before this, so the right memory is
      // restored below.
      if (words.size() > 6 && random_() % 8 == 0) Change(&words[6], words.size() - 6);
    }
    const ULONG result = Program::Escape(code, inputBytes, words.data(), outputBytes, output);
    scribbler_.Stop();
    // Has to follow Stop(), or a late write would spoil the memory again. It also takes back what
    // the call itself may have written there.
    if (!before.empty()) std::memcpy(reinterpret_cast<void*>(address), before.data(), bytes);
    if (code == kEscapeClient && !*static_cast<const uint32_t*>(output)) served.insert(words[0]);
    return result;
  }

  uint32_t calls = 0;
  std::set<uint32_t> served;  // functions that have worked

 private:
  void Change(uint32_t* words, uint32_t count) {
    // Limits of signed and unsigned words, small numbers and one random one. One or two words get
    // such a value or a flipped bit.
    const uint32_t edges[] = {0,    1,       2,          3,          4,          13,         255,
                              4096, 0x10000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFC, 0xFFFFFFFF, uint32_t(random_() * 3)};
    for (uint32_t n = 1 + random_() % 2; n; --n) {
      uint32_t& word = words[random_() % count];
      word = random_() % 2 ? edges[random_() % std::size(edges)] : word ^ 1u << random_() % 32;
    }
  }

  std::minstd_rand& random_;
  Scribbler& scribbler_;
};

}  // namespace client
