// What the outputs show of a desktop by way of another surface, compared with what it has to look like.
#pragma once

#include <sstream>

#include "driver/core/render_context.h"
#include "driver/draw2d/device2d.h"
#include "host/engine/drawing.h"
#include "tests/session/session.h"

// Reads the shown surface back from the board's memory and compares it with a bitmap of the
// desktop. Difference maps a desktop point by the driver's own DrawContextMapPoint, brings the
// expected colour by Deep to what a grey or ten-bit picture holds, and looks it up among the
// pixels from PixelsOf. The first mismatch is described in the returned text; an empty one means
// that both agree.
inline std::vector<uint32_t> PixelsOf(Session& session, const CDevSurface& surface) {
  return session.board.ReadPixels({surface.enginePlacement, surface.layout.widthFormat, surface.layout.heightDepth}, 0,
                                  0, surface.width, surface.height);
}

// Widens a channel to ten bits by repeating its upper two, so that 0xFF becomes 1023 and 0x80
// becomes 514. The grey weights add up to 1024, and after the shift by ten white stays 1023.
inline uint32_t Deep(uint32_t pixel, bool isGrey) {
  uint32_t channels[3];
  for (uint32_t i = 0; i < 3; ++i) {
    const uint32_t channel = pixel >> 8 * i & 0xFF;
    channels[i] = channel << 2 | channel >> 6;
  }
  if (isGrey)
    channels[0] = channels[1] = channels[2] = (306 * channels[2] + 601 * channels[1] + 117 * channels[0]) >> 10;
  return channels[2] << 20 | channels[1] << 10 | channels[0];
}

// Where the picture isn't the desktop's, mapped. It is read from memory, and so nobody brings it up to date.
inline std::string Difference(Session& session, const CPdev* pdev, host::Bitmap& desktop, const RECTL* part = nullptr) {
  const C2dRenderContext& context = pdev->transform;
  const CDevSurface& shown = pdev->draw2d->displayed;
  const std::vector<uint32_t> picture = PixelsOf(session, shown);
  const RECTL all = part ? *part : RECTL{0, 0, desktop->sizlBitmap.cx, desktop->sizlBitmap.cy};
  const LONG factor = context.flags & kTransformDoubled ? 2 : 1;
  const bool isDeep = context.flags & (kTransformDeep | kTransformGrey);
  for (LONG y = all.top; y < all.bottom; ++y) {
    for (LONG x = all.left; x < all.right; ++x) {
      POINTL at = {x, y};
      DrawContextMapPoint(context, &at, nullptr, FALSE);
      if (at.x < 0 || at.y < 0 || at.x >= LONG(shown.width) || at.y >= LONG(shown.height))
        return (std::ostringstream() << x << ", " << y << " isn't shown: " << at.x << ", " << at.y).str();
      uint32_t expected = desktop.Pixel(x, y);
      if (isDeep) expected = Deep(expected, context.flags & kTransformGrey);
      expected &= shown.colourMask;
      // A doubled pixel has to fill its whole block: with a factor of 2, i = 3 is one row down and
      // one column right.
      for (LONG i = 0; i < factor * factor; ++i) {
        const uint32_t pixel = picture[(at.y + i / factor) * shown.width + at.x + i % factor] & shown.colourMask;
        if (pixel != expected) {
          return (std::ostringstream() << "the desktop's " << x << ", " << y << " is shown at " << at.x << ", " << at.y
                                       << " as " << std::hex << pixel << " and not as " << expected).str();
        }
      }
    }
  }
  return "";
}
inline std::string Difference(Session& session, host::Bitmap& desktop, const RECTL* part = nullptr, uint32_t head = 0) {
  return Difference(session, session.Pdev(head), desktop, part);
}
