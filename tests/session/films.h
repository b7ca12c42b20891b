// Films as programs write them, in every format that is announced.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "host/engine/direct_draw.h"

// WriteFilm cuts the values to eight bits. ColourOf takes y from 16 to 235 as black to white, and
// u and v of 128 as no colour.
struct Yuv { int32_t y, u, v; };

// A film in one of the coded formats; colours of pixels that share them are the last one's.
template <class At>
void WriteFilm(host::DrawSurface& surface, const At& at) {
  host::DrawSurface::Pixels pixels;
  ASSERT_EQ(surface.Lock(pixels), DD_OK);
  const SIZEL size = surface.Size();
  const DWORD code = surface.Format().dwFourCC;
  const bool isPlanar = code == FourCC("YV12") || code == FourCC("NV12");
  uint8_t* colours = pixels.data + pixels.pitch * size.cy;
  for (LONG y = 0; y < size.cy; ++y)
    for (LONG x = 0; x < size.cx; ++x) {
      const Yuv yuv = at(x, y);
      uint8_t* row = pixels.data + y * pixels.pitch;
      const uint8_t u = yuv.u, v = yuv.v;
      if (!isPlanar) {
        const bool isLumaFirst = code == FourCC("YUY2");
        // In YUY2 pixel 2 has its luma in byte 4 and u in byte 5, pixel 3 its luma in byte 6 and v
        // in byte 7. Other packed codes swap the two bytes of each pair.
        row[2 * x + !isLumaFirst] = yuv.y;
        row[2 * x + isLumaFirst] = x & 1 ? v : u;
        continue;
      }
      row[x] = yuv.y;
      if (code == FourCC("NV12")) {
        colours[y / 2 * pixels.pitch + (x & ~1)] = u;
        colours[y / 2 * pixels.pitch + (x | 1)] = v;
      } else if (y / 2 < size.cy / 2) {
        // The v plane comes first, at half the pitch: with 48 lines and a pitch of 64, u starts
        // 768 bytes after v. An odd last line is left out, as its v would land in the u plane.
        colours[y / 2 * pixels.pitch / 2 + x / 2] = v;
        colours[(size.cy / 2 + y / 2) * pixels.pitch / 2 + x / 2] = u;
      }
    }
  EXPECT_EQ(surface.Unlock(), DD_OK);
}

// As 0x00RRGGBB, rounded.
inline uint32_t ColourOf(const Yuv& yuv) {
  const double y = (yuv.y - 16) / 219.0, cb = (yuv.u - 128) / 224.0, cr = (yuv.v - 128) / 224.0;
  // Clamped before the cast, since a negative double has no defined value as uint32_t.
  const auto part = [](double value) { return static_cast<uint32_t>(std::clamp(value, 0.0, 1.0) * 255 + 0.5); };
  return part(y + 1.402 * cr) << 16 | part(y - 0.344 * cb - 0.714 * cr) << 8 | part(y + 1.772 * cb);
}
