// What the 3D engine has drawn but not brought to memory yet. It does when a control word tells it to.
#pragma once

#include <algorithm>
#include <array>
#include <bitset>
#include <cstdint>
#include <map>
#include <unordered_map>

#include "host/board/memory.h"

namespace host::chip {

// Of control words that synchronise.
inline constexpr uint32_t kDeliverColours = 1u << 8, kDeliverDepths = 1u << 9;

class DrawnPixels {
 public:
  enum Kind : uint32_t { kColours, kDepths };
  using Surfaces = std::array<uint32_t, 2>;  // address words, by kind
  static constexpr Surfaces kNoSurfaces = {~0u, ~0u};

  void Add(Kind kind, const Surfaces& targets, const void* pixels, uint32_t bytes) {
    Pages& pages = drawn_[kind][targets[kind]];
    ForPages(pixels, bytes, [&](uintptr_t page, uint32_t from, uint32_t to) {
      std::bitset<kPageBytes>& marks = pages[page];
      for (uint32_t i = from; i < to; ++i) marks.set(i);
    });
  }
  void Deliver(uint32_t control) {
    if (control & kDeliverColours) drawn_[kColours].clear();
    if (control & kDeliverDepths) drawn_[kDepths].clear();
  }

  bool IsEmpty() const { return drawn_[kColours].empty() && drawn_[kDepths].empty(); }
  // Whether some of these were drawn, not counting what was drawn on `others`.
  bool Holds(const void* pixels, uint32_t bytes, const Surfaces& others) const {
    bool holds = false;
    for (uint32_t kind = 0; kind < drawn_.size(); ++kind) {
      for (const auto& [surface, pages] : drawn_[kind]) {
        if (surface == others[kind]) continue;
        ForPages(pixels, bytes, [&](uintptr_t page, uint32_t from, uint32_t to) {
          const auto marks = pages.find(page);
          for (uint32_t i = from; marks != pages.end() && i < to; ++i) holds |= marks->second[i];
        });
      }
    }
    return holds;
  }

 private:
  using Pages = std::unordered_map<uintptr_t, std::bitset<kPageBytes>>;

  template <typename Act>
  static void ForPages(const void* pixels, uint32_t bytes, Act act) {
    for (uintptr_t at = reinterpret_cast<uintptr_t>(pixels), end = at + bytes; at < end;) {
      const uint32_t from = at % kPageBytes, to = std::min<uintptr_t>(kPageBytes, from + (end - at));
      act(at / kPageBytes, from, to);
      at += to - from;
    }
  }

  std::array<std::map<uint32_t, Pages>, 2> drawn_;
};

}  // namespace host::chip
