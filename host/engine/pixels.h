// Rows of pixels, as the engine's drawing code works on them: a pixel has one to four whole bytes. Pixels of one and
// four bits get a byte each meanwhile.
#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

#include "platform/ddi.h"

namespace host {

constexpr uint32_t BitsPerPixel(ULONG format) {
  constexpr uint8_t bits[] = {0, 1, 4, 8, 16, 24, 32};
  return bits[format];
}
constexpr uint32_t WorkBytes(ULONG format) { return format < BMF_8BPP ? 1 : format - BMF_8BPP + 1; }

// Surfaces may be windows of larger ones, whose first row lies outside of any memory.
inline uint8_t* RowOf(const SURFOBJ& surface, int32_t y) {
  return reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(surface.pvScan0) +
                                    static_cast<uintptr_t>(y) * static_cast<uintptr_t>(surface.lDelta));
}
inline uint8_t* PixelAt(const SURFOBJ& surface, int32_t x, int32_t y) {
  return reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(RowOf(surface, y)) +
                                    static_cast<uintptr_t>(x) * WorkBytes(surface.iBitmapFormat));
}

template <typename Word>
Word Load(const uint8_t* from) {
  Word word;
  std::memcpy(&word, from, sizeof(word));
  return word;
}
template <typename Word>
void Store(uint8_t* to, Word word) {
  std::memcpy(to, &word, sizeof(word));
}

inline uint32_t LoadPixel(const uint8_t* from, uint32_t bytes) {
  switch (bytes) {
    case 1:
      return *from;
    case 2:
      return Load<uint16_t>(from);
    case 3:
      return Load<uint16_t>(from) | from[2] << 16;
    default:
      return Load<uint32_t>(from);
  }
}
inline void StorePixel(uint8_t* to, uint32_t bytes, uint32_t pixel) {
  switch (bytes) {
    case 1:
      *to = pixel;
      break;
    case 2:
      Store<uint16_t>(to, pixel);
      break;
    case 3:
      Store<uint16_t>(to, pixel), to[2] = pixel >> 16;
      break;
    default:
      Store<uint32_t>(to, pixel);
      break;
  }
}
void FillPixels(uint8_t* to, uint32_t bytes, uint32_t count, uint32_t pixel);

void ReadPixels(const SURFOBJ& surface, int32_t x, int32_t y, uint32_t count, uint8_t* to);

class TargetRow {
 public:
  explicit TargetRow(const SURFOBJ& surface);
  // Pixels to change, in the surface's own memory where that has whole bytes.
  uint8_t* Open(int32_t x, int32_t y, uint32_t count);
  void Close();

 private:
  const SURFOBJ& surface_;
  std::vector<uint8_t> bytes_;
  int32_t x_ = 0, y_ = 0;
  uint32_t count_ = 0;
};

// Rows of one surface as pixels of another.
class SourceRow {
 public:
  SourceRow(const SURFOBJ& source, const SURFOBJ& target, const XLATEOBJ* translation);
  // `alone`: not in the surface's memory, which may change before the row has been used.
  const uint8_t* Read(int32_t x, int32_t y, uint32_t count, bool alone = false);
  // Of pixels that were read already.
  const uint8_t* Translate(const uint8_t* pixels, uint32_t count);

 private:
  const SURFOBJ& source_;
  const XLATEOBJ* translation_;
  const uint32_t bytes_, targetBytes_;
  bool isTrivial_;
  std::vector<uint8_t> pixels_, translated_;
};

// Calls run(isSet, first, count) for runs of equal bits.
template <typename Run>
void ForRuns(const uint8_t* bits, uint32_t firstBit, uint32_t count, Run run) {
  auto at = [&](uint32_t i) { return (bits[(firstBit + i) >> 3] >> (7 - ((firstBit + i) & 7)) & 1) != 0; };
  for (uint32_t i = 0; i < count;) {
    bool isSet = at(i);
    uint32_t end = i + 1;
    const uint8_t whole = isSet ? 0xFF : 0;
    while (end < count) {
      if (((firstBit + end) & 7) == 0 && end + 8 <= count && bits[(firstBit + end) >> 3] == whole)
        end += 8;
      else if (at(end) == isSet)
        ++end;
      else
        break;
    }
    run(isSet, i, end - i);
    i = end;
  }
}

}  // namespace host
