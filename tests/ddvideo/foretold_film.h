// What has to come out of pictures that a board decodes: the rules of MPEG-2, sample by sample.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "host/engine/film_player.h"

using host::Block, host::FilmPlayer, host::Macroblock;
using Film = host::FilmPicture;

// A sample of a plane, between whole ones; in half samples. `step` 2 and `first`: of one field.
inline int HalfSample(const Film& film, int k, int x, int y, int first, int step) {
  const int left = x >> 1, top = y >> 1, right = left + (x & 1), bottom = top + (y & 1);
  const auto at = [&](int column, int row) {
    const int rows = film.Height(k) / step;
    return film.At(k, std::clamp(column, 0, film.Width(k) - 1), first + step * std::clamp(row, 0, rows - 1));
  };
  return (at(left, top) + at(right, top) + at(left, bottom) + at(right, bottom) + 2) >> 2;
}

inline void Foretell(Film& film, const Macroblock& macroblock, const Film* forward, const Film* backward) {
  const uint32_t type = macroblock.type;
  const int columns = film.width / 16;
  const bool isByField = type & kMacroblockFieldMotion;
  for (int n = 0; n <= macroblock.skips; ++n) {
    const int column = (macroblock.address + n) % columns, row = (macroblock.address + n) / columns;
    for (int k = 0; k < 3; ++k) {
      const int size = k ? 8 : 16;
      for (int y = 0; y < size; ++y) {
        if (size * row + y >= film.Height(k)) break;
        for (int x = 0; x < size; ++x) {
          const int toX = size * column + x, toY = size * row + y;
          int sum = 0, count = 0;
          for (int direction : {0, 1}) {
            const bool isUsed = direction ? type & kMacroblockBackward : type & kMacroblockForward || !(type & kMacroblockBackward);
            if (type & kMacroblockIntra || !isUsed) continue;
            const int which = direction + (isByField && toY & 1 ? 2 : 0);
            const DXVA_MVvalue& vector = macroblock.vectors[which];
            const int across = k ? vector.horz / 2 : vector.horz;
            const Film& from = direction ? *backward : *forward;
            if (isByField) {
              const int down = k ? vector.vert / 4 : vector.vert / 2;
              const int field = type / kMacroblockFieldSelect >> which & 1;
              sum += HalfSample(from, k, 2 * toX + across, 2 * (toY >> 1) + down, field, 2);
            } else {
              sum += HalfSample(from, k, 2 * toX + across, 2 * toY + (k ? vector.vert / 2 : vector.vert), 0, 1);
            }
            ++count;
          }
          const int base = count == 0 ? 128 : count == 1 ? sum : (sum + 1) >> 1;
          int block = k ? 3 + k : (x >= 8) + 2 * (y >= 8), line = y % 8;
          if (!k && type & kMacroblockFieldResidual) block = (x >= 8) + 2 * (y & 1), line = y >> 1;
          film.At(k, toX, toY) = std::clamp(base + macroblock.blocks[block][8 * line + x % 8], 0, 255);
        }
      }
    }
  }
}

// The largest difference of two pictures.
inline int Distance(const Film& a, const Film& b) {
  int most = 0;
  for (int k = 0; k < 3; ++k)
    for (size_t i = 0; i < a.planes[k].size(); ++i) most = std::max(most, std::abs(a.planes[k][i] - b.planes[k][i]));
  return most;
}
