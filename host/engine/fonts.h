// Fonts, and strings in them: what applications choose, and what drivers get to see of it.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "platform/ddi.h"

namespace host {

class Driver;
class Glyphs;

enum class Face : uint8_t { Plain, Bold, Serif, Fixed };

struct FontLook {
  Face face = Face::Plain;
  uint32_t height = 16;     // of a line, in pixels
  bool isSmooth = false;    // with grey edges, where the device has them
  HGLYPH firstHandle = 0;   // glyphs are named from here on
  bool operator==(const FontLook&) const = default;
};

// A font made ready for one device. Those that look the same have the same glyphs and iUniq.
struct RealFont : FONTOBJ {
  explicit RealFont(std::shared_ptr<Glyphs> glyphs);
  std::shared_ptr<Glyphs> glyphs;
};

// An application's font. It may write on any surface, and may live longer than the devices.
class Font {
 public:
  explicit Font(const FontLook& look);
  ~Font();
  Font(const Font&) = delete;
  Font& operator=(const Font&) = delete;

  RealFont& For(const SURFOBJ& target);
  // A driver that goes hears of the end of its fonts first.
  static void Forget(const Driver& driver);

 private:
  struct Ready {
    const Driver* driver;  // null: the engine's own, for its bitmaps
    uint32_t device;
    std::unique_ptr<RealFont> font;
  };
  static void Destroy(Ready& ready);

  const FontLook look_;
  std::vector<Ready> real_;
};

// A string from a point on, which is the upper left corner of its first cell.
struct TextLine : STROBJ {
  // Drivers get the glyphs in runs of so many; 0: all at once.
  TextLine(RealFont& font, std::u16string_view text, POINTL at, uint32_t longestRun);

  RECTL cells;  // without what letters reach beyond
  std::vector<GLYPHPOS> glyphs;
  uint32_t longestRun, next = 0;
};

// How smooth letters blend: light is a colour's value to this power. 1 blends the values themselves.
inline double textGamma = 2;

}  // namespace host
