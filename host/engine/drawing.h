// Drawing as applications do it. A call is given once: the driver gets it when it draws such calls on the surface
// itself (hooks them), and the engine draws the others.
//
//   host::Canvas canvas(*display.Surface());
//   host::Brush blue(host::MakeRgb(0, 0, 128));
//   canvas.Fill({10, 10, 200, 100}, blue);
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/engine/brush.h"
#include "host/engine/clip.h"
#include "host/engine/colours.h"
#include "host/engine/engine.h"
#include "host/engine/fonts.h"
#include "host/engine/paths.h"
#include "platform/ddi.h"

namespace host {

enum class Keeper { Driver, Engine };

// A bitmap that an application made.
class Bitmap {
 public:
  Bitmap(LONG width, LONG height, ULONG format, const HPALETTE_* palette = nullptr);
  // With the pixels of a display. Its driver may take it in, if it is asked.
  Bitmap(Display& display, LONG width, LONG height, Keeper keeper = Keeper::Driver);
  explicit Bitmap(SURFOBJ* drivers) : object_(drivers) {}
  ~Bitmap();
  Bitmap(const Bitmap&) = delete;
  Bitmap& operator=(const Bitmap&) = delete;

  operator SURFOBJ&() { return *object_; }
  SURFOBJ* Object() { return object_; }
  SURFOBJ* operator->() { return object_; }
  bool IsDrivers() const { return object_->dhsurf != nullptr; }

  // The engine's own only: Read gives one of any surface.
  uint32_t Pixel(LONG x, LONG y) const;
  uint8_t* Bytes() { return static_cast<uint8_t*>(object_->pvBits); }

 private:
  SURFOBJ* object_;
};

// What a surface holds; the driver copies its own.
std::unique_ptr<Bitmap> Read(SURFOBJ& surface);

// Where two bitmaps of the same kind first differ; empty when they don't.
std::string Difference(const Bitmap& a, const Bitmap& b);

// Draws along paths.
struct Pen {
  Pen(Rgb colour) : colour(colour) {}
  Rgb colour;
  Brush* brush = nullptr;  // in place of the colour, for wide lines
  float width = 0;         // 0: thin lines, as Canvas::Line draws them
  ULONG join = JOIN_ROUND, cap = ENDCAP_ROUND;
  bool isDotted = false;       // thin lines: every other pixel
  std::vector<float> dashes;  // and the gaps between them: pixels of wide lines, three each of thin ones
};

// How often drivers were given a kind of call so far.
uint32_t CallsGiven(ULONG hook);

class Canvas {
 public:
  explicit Canvas(SURFOBJ& target) : target_(target), clip_{Bounds(target)} {}

  void SetClip(const std::vector<RECTL>& rectangles);  // none: everything is drawn
  void SetOrigin(POINTL brushOrigin) { origin_ = brushOrigin; }

  // Answers are the driver's; a call of which the clip leaves nothing is never made.
  bool Fill(const RECTL& to, Brush& brush, uint32_t rop3 = 0xF0);
  // The last point isn't drawn.
  bool Line(POINTL from, POINTL to, Rgb colour, MIX mix = R2_COPYPEN);
  bool Stroke(Path& path, const Pen& pen, MIX mix = R2_COPYPEN);
  struct Lettering {
    Rgb colour = 0;
    std::optional<Rgb> ground = {};  // fills the string's cells, or `box`
    std::optional<RECTL> box = {};
    uint32_t longestRun = 0;  // drivers get the glyphs in runs of so many; 0: all at once
  };
  // From the upper left corner of the first character's cell on.
  bool Text(POINTL at, std::u16string_view text, Font& font, const Lettering& look);
  bool Copy(const RECTL& to, SURFOBJ& source, POINTL from);
  struct Mask {
    SURFOBJ* bits;
    POINTL from;
  };
  bool Blt(const RECTL& to, SURFOBJ* source, POINTL from, Brush* brush, ROP4 rop4, const Mask* mask = nullptr);

  // Rectangles of any size, the target's with its corners in any order. What isn't inside of the source is refused.
  bool Stretch(const RECTL& to, SURFOBJ& source, const RECTL& from, ULONG mode = COLORONCOLOR,
               const Mask* mask = nullptr);
  bool Stretch(const RECTL& to, SURFOBJ& source, const RECTL& from, ULONG mode, Brush* brush, ROP4 rop4,
               const Mask* mask = nullptr);
  bool CopyWithout(ULONG sourcePixel, const RECTL& to, SURFOBJ& source, const RECTL& from);
  bool Blend(const RECTL& to, SURFOBJ& source, const RECTL& from, BLENDFUNCTION how);
  // The corners of the source's top left, top right and bottom left.
  bool Slant(const POINTFIX (&corners)[3], SURFOBJ& source, const RECTL& from, const Mask* mask = nullptr);
  // Two corners for each rectangle, three for each triangle.
  bool Gradient(std::vector<TRIVERTEX> corners, std::vector<ULONG> mesh, ULONG mode);

 private:
  Clip ClipFor(const RECTL& to, const SURFOBJ* source, POINTL from) const;
  // Makes a call on the driver, or lets the engine draw by itself: then there is no driver.
  using Call = std::function<bool(Driver* driver, SURFOBJ& target, SURFOBJ* source)>;
  bool Draw(ULONG hook, const RECTL& drawn, SURFOBJ* source, const RECTL& read, const Call& call);

  SURFOBJ& target_;
  std::vector<RECTL> clip_;
  POINTL origin_ = {};
};

}  // namespace host
