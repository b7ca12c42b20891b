// What has to come out of pictures that a board decodes: the rules of MPEG-2, sample by sample.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "host/engine/film_player.h"

using host::Block, host::FilmPlayer, host::Macroblock;
using Film = host::FilmPicture;

// A sample of a plane, between whole ones; in half samples. `step` 2 and `first`: of one field.
inline int HalfSample(const Film& film, int k, int x, int y, int first, int step) {
  // The shift rounds down for negative numbers too: x = -3 lies between samples -2 and -1. An even
  // coordinate takes the same sample twice.
  const int left = x >> 1, top = y >> 1, right = left + (x & 1), bottom = top + (y & 1);
  const auto at = [&](int column, int row) {
    const int rows = film.Height(k) / step;
    // Clamping counts rows of the chosen field, so a vector past the edge repeats the last line of
    // the same parity.
    return film.At(k, std::clamp(column, 0, film.Width(k) - 1), first + step * std::clamp(row, 0, rows - 1));
  };
  // One formula serves all cases: (4a + 2) >> 2 is a, and (2a + 2b + 2) >> 2 is the average of
  // two, rounded up.
  return (at(left, top) + at(right, top) + at(left, bottom) + at(right, bottom) + 2) >> 2;
}

// `field`: the picture is only the top field, 0, or the bottom one, 1.
inline void Foretell(Film& film, const Macroblock& macroblock, const Film* forward, const Film* backward,
                     int field = -1) {
  const uint32_t type = macroblock.type;
  const int columns = film.width / 16;
  const bool isField = field >= 0, isByField = !isField && type & kMacroblockFieldMotion;
  // A field picture without field motion has a vector for its upper half and another for its lower
  // one.
  const bool hasHalves = isField && !(type & kMacroblockFieldMotion);
  // Skipped macroblocks repeat the type, vectors and blocks of the one before them.
  for (int n = 0; n <= macroblock.skips; ++n) {
    const int column = (macroblock.address + n) % columns, row = (macroblock.address + n) / columns;
    for (int k = 0; k < 3; ++k) {
      const int size = k ? 8 : 16;
      for (int y = 0; y < size; ++y) {
        if (size * row + y >= film.Height(k) >> isField) break;
        for (int x = 0; x < size; ++x) {
          const int toX = size * column + x, toY = size * row + y;
          int sum = 0, count = 0;
          for (int direction : {0, 1}) {
            // With neither direction set, the prediction is a forward one.
            const bool isUsed =
                direction ? type & kMacroblockBackward : type & kMacroblockForward || !(type & kMacroblockBackward);
            if (type & kMacroblockIntra || !isUsed) continue;
            // Vectors 0 and 1 are the first forward and backward ones, 2 and 3 those of the odd
            // lines or the lower half.
            const int which = direction + ((isByField && toY & 1) || (hasHalves && y >= size / 2) ? 2 : 0);
            const DXVA_MVvalue& vector = macroblock.vectors[which];
            // Division cuts towards zero, so -3 becomes -1 for the smaller planes; a shift would
            // give -2.
            const int across = k ? vector.horz / 2 : vector.horz;
            const Film& from = direction ? *backward : *forward;
            const int line = isByField ? toY >> 1 : toY,
                      down = (k ? vector.vert / 2 : vector.vert) / (isByField ? 2 : 1);
            const bool isFromField = isField || isByField;
            const int bottom = isFromField ? type / kMacroblockFieldSelect >> which & 1 : 0;
            sum += HalfSample(from, k, 2 * toX + across, 2 * line + down, bottom, isFromField ? 2 : 1);
            ++count;
          }
          const int base = count == 0 ? 128 : count == 1 ? sum : (sum + 1) >> 1;
          int block = k ? 3 + k : (x >= 8) + 2 * (y >= 8), line = y % 8;
          if (!k && type & kMacroblockFieldResidual) block = (x >= 8) + 2 * (y & 1), line = y >> 1;
          film.At(k, toX, isField ? 2 * toY + field : toY) =
              std::clamp(base + macroblock.blocks[block][8 * line + x % 8], 0, 255);
        }
      }
    }
  }
}

inline void TakeField(Film& film, const Film& from, int field) {
  for (int k = 0; k < 3; ++k)
    for (int y = field; y < film.Height(k); y += 2)
      for (int x = 0; x < film.Width(k); ++x) film.At(k, x, y) = from.At(k, x, y);
}

// The largest difference of two pictures.
inline int Distance(const Film& a, const Film& b) {
  int most = 0;
  for (int k = 0; k < 3; ++k)
    for (size_t i = 0; i < a.planes[k].size(); ++i) most = std::max(most, std::abs(a.planes[k][i] - b.planes[k][i]));
  return most;
}
