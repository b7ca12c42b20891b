/*
 * Draws a desktop with icons and windows, and a pointer, on the surface it is given. Places and
 * colours follow from the surface's size and from constants, even the time on the clock, so that
 * the same calls on two surfaces of one size can be compared. DrawScene works from the back to the
 * front, as later calls paint over earlier ones. Arrow comes after it: Show hands the pointer to
 * the driver, and Draw paints the same shape into a bitmap.
 */
#include "host/desktop/scene.h"

#include <iterator>

namespace {

constexpr LONG kIcon = 32;

class Scene {
 public:
  Scene(host::Display& display, SURFOBJ& target)
      : canvas_(target), size_(target.sizlBitmap), icon_(display, kIcon, kIcon, host::Keeper::Engine),
        shadow_(display, 1, 1, host::Keeper::Engine) {
    host::Canvas dark(shadow_);
    Fill(dark, {0, 0, 1, 1}, 0, 0, 0);
    host::Canvas drawn(icon_);
    Fill(drawn, {0, 0, kIcon, kIcon}, 0, 96, 104);
    // Twelve squares inside each other, from 24 pixels wide down to 2, while green falls from 250
    // to 74.
    for (LONG i = 0; i < 12; ++i) Fill(drawn, {4 + i, 4 + i, kIcon - 4 - i, kIcon - 4 - i}, 255, 250 - 16 * i, 40);
  }

  void Wallpaper() {
    constexpr LONG kBands = 64;
    // Each band starts where the one before ends, as both edges come from the same division. No
    // row is left out when the height isn't a multiple of 64: 1050 rows give bands of 16 and 17.
    for (LONG i = 0; i < kBands; ++i)
      Fill(canvas_, {0, size_.cy * i / kBands, size_.cx, size_.cy * (i + 1) / kBands}, 8, 48 + i, 96 + 2 * i);
    const std::u16string_view names[] = {u"Papers", u"Pictures", u"Letters", u"Network", u"Waste"};
    for (LONG i = 0; i < 5; ++i) {
      Icon(24, 24 + 72 * i);
      canvas_.Text({20, 58 + 72 * i}, names[i], small_, {.colour = 0xFFFFFF});
    }
    Raised({0, size_.cy - 30, size_.cx, size_.cy});
    Raised({4, size_.cy - 26, 80, size_.cy - 4});
    canvas_.Text({22, size_.cy - 24}, u"Menu", bold_, {});
    canvas_.Text({size_.cx - 48, size_.cy - 23}, u"15:20", small_, {});
  }

  // Shadow, frame, title and contents follow each other from back to front. The shadow's two
  // strips meet at the lower right corner without overlapping, or the corner would be blended
  // twice and come out darker.
  void Window(const RECTL& at, std::u16string_view title, bool isActive) {
    // Its shadow lies on everything below.
    for (const RECTL& side :
         {RECTL{at.right, at.top + 8, at.right + 8, at.bottom + 8}, {at.left + 8, at.bottom, at.right, at.bottom + 8}})
      canvas_.Blend(side, shadow_, {0, 0, 1, 1}, {AC_SRC_OVER, 0, 90, 0});
    Raised(at);
    const LONG left = at.left + 4, right = at.right - 4, top = at.top + 4;
    if (isActive)
      canvas_.Gradient({{left, top, 0x1000, 0x2000, 0x8000, 0}, {right, top + 20, 0x6000, 0xA000, 0xE800, 0}}, {0, 1},
                       GRADIENT_FILL_RECT_H);
    else Fill(canvas_, {left, top, right, top + 20}, 128, 128, 128);
    for (LONG i = 1; i <= 3; ++i) Raised({right - 18 * i, top + 2, right - 18 * i + 16, top + 18});
    canvas_.Text({left + 6, top + 1}, title, bold_, {.colour = 0xFFFFFF});
    Fill(canvas_, {left, top + 22, right, at.bottom - 4}, 255, 255, 255);
    // Contents: a chart whose bars end at the window.
    const RECTL inside = {left + 8, top + 30, right - 8, at.bottom - 12};
    for (LONG x = inside.left, i = 0; x + 12 <= inside.right; x += 16, ++i) {
      // Between 20 and 99 hundredths of the height: the first four bars get 20, 57, 94 and 51.
      const LONG height = (inside.bottom - inside.top) * (20 + i * 37 % 80) / 100;
      Fill(canvas_, {x, inside.bottom - height, x + 12, inside.bottom}, 40 + i * 23 % 200, 90, 200 - i * 31 % 180);
    }
    // A curve over it, and what both are.
    host::Path curve;
    curve.MoveTo(host::Pixel(inside.left, inside.bottom - 20));
    curve.CurveTo(host::Pixel(inside.left + 120, inside.top), host::Pixel(inside.right - 120, inside.bottom),
                  host::Pixel(inside.right, inside.top + 60));
    host::Pen pen(host::MakeRgb(220, 40, 30));
    pen.width = isActive ? 3 : 0;
    canvas_.Stroke(curve, pen);
    for (LONG y = inside.bottom; y > inside.top + 60; y -= 40)
      canvas_.Line({inside.left, y}, {inside.right, y}, host::MakeRgb(150, 150, 150));
    // Text that is wider than the window is cut off at its contents. The clip is taken away
    // afterwards, because the canvas goes on to draw elsewhere.
    canvas_.SetClip({inside});
    canvas_.Text({inside.left + 4, inside.top}, u"Rainfall and wind, by the week", large_, {});
    canvas_.Text({inside.left + 4, inside.top + 30}, u"The red line is the mean of thirty years.", smooth_,
                 {.colour = host::MakeRgb(60, 60, 90)});
    canvas_.SetClip({});
  }

  // As it is seen while somebody drags it.
  void DraggedIcon(LONG x, LONG y) {
    canvas_.Blend({x, y, x + kIcon, y + kIcon}, icon_, {0, 0, kIcon, kIcon}, {AC_SRC_OVER, 0, 150, 0});
  }
  void Icon(LONG x, LONG y) { canvas_.Copy({x, y, x + kIcon, y + kIcon}, icon_, {0, 0}); }

 private:
  static void Fill(host::Canvas& canvas, const RECTL& to, LONG red, LONG green, LONG blue) {
    host::Brush brush(
        host::MakeRgb(static_cast<uint8_t>(red), static_cast<uint8_t>(green), static_cast<uint8_t>(blue)));
    canvas.Fill(to, brush);
  }
  // The fills shrink, so a light edge stays at the left and top and a dark one at the right and
  // bottom.
  void Raised(const RECTL& at) {
    Fill(canvas_, at, 64, 64, 64);
    Fill(canvas_, {at.left, at.top, at.right - 1, at.bottom - 1}, 255, 255, 255);
    Fill(canvas_, {at.left + 1, at.top + 1, at.right - 1, at.bottom - 1}, 208, 204, 196);
  }

  host::Canvas canvas_;
  SIZEL size_;
  host::Bitmap icon_, shadow_;
  host::Font small_{{.height = 15}}, bold_{{.face = host::Face::Bold, .height = 17}};
  host::Font smooth_{{.height = 16, .isSmooth = true}};
  host::Font large_{{.face = host::Face::Serif, .height = 28, .isSmooth = true}};
};

}  // namespace

void DrawScene(host::Display& display, SURFOBJ& target) {
  Scene scene(display, target);
  const SIZEL size = target.sizlBitmap;
  scene.Wallpaper();
  // The windows overlap: at 1024 x 768 this one ends at 614, 460 and the next begins at 409, 307.
  scene.Window({size.cx / 6, size.cy / 8, size.cx * 3 / 5, size.cy * 3 / 5}, u"Last year", false);
  scene.Window({size.cx * 2 / 5, size.cy * 2 / 5, size.cx * 9 / 10, size.cy * 7 / 8}, u"This year", true);
  scene.Icon(size.cx / 2, size.cy / 2);
  scene.DraggedIcon(size.cx / 2 + 48, size.cy / 2 + 8);
}

namespace {

// `#` is the black edge, `.` the white inside, and a blank lets the screen through.
constexpr const char* kArrow[] = {
    "#           ", "##          ", "#.#         ", "#..#        ", "#...#       ", "#....#      ", "#.....#     ",
    "#......#    ", "#.......#   ", "#........#  ", "#.........# ", "#......#####", "#...#..#    ", "#..##..#    ",
    "#.#  #..#   ", "##   #..#   ", "#     #..#  ", "      #..#  ", "       ##   ",
};
constexpr LONG kArrowWidth = 12, kArrowHeight = std::size(kArrow);

}  // namespace

// The upper half of the mask is for AND, the lower for XOR. A blank sets the AND bit and keeps the
// screen, `.` sets the XOR bit for white, and `#` sets neither, for black. The leftmost pixel is a
// byte's highest bit, so x = 9 is 0x40 in the second byte.
Arrow::Arrow() : mask_(kArrowWidth, 2 * kArrowHeight, BMF_1BPP) {
  for (LONG y = 0; y < kArrowHeight; ++y) {
    for (LONG x = 0; x < kArrowWidth; ++x) {
      const BYTE bit = 0x80 >> x % 8;
      const auto set = [&](LONG row) { mask_.Bytes()[row * mask_->lDelta + x / 8] |= bit; };
      if (kArrow[y][x] == ' ') set(y);
      if (kArrow[y][x] == '.') set(kArrowHeight + y);
    }
  }
}

// The hot spot is 0, 0, so `at` is the arrow's tip and its upper left corner, as in Draw. An
// answer other than SPS_ACCEPT_NOEXCLUDE counts as a refusal.
bool Arrow::Show(host::Driver& driver, host::Display& display, POINTL at) {
  RECTL all = {0, 0, kArrowWidth, kArrowHeight};
  return driver.DrvSetPointerShape(display.Surface(), mask_.Object(), nullptr, nullptr, 0, 0, at.x, at.y, &all, 0) ==
         SPS_ACCEPT_NOEXCLUDE;
}

void Arrow::Draw(SURFOBJ& target, POINTL at) {
  constexpr ROP4 kAnd = 0x8888, kXor = 0x6666;
  host::Canvas canvas(target);
  const RECTL to = {at.x, at.y, at.x + kArrowWidth, at.y + kArrowHeight};
  // AND has to come first: it blackens edge and inside, and XOR then turns the inside white. The
  // other way round the inside would end up black.
  canvas.Blt(to, mask_.Object(), {0, 0}, nullptr, kAnd);
  canvas.Blt(to, mask_.Object(), {0, kArrowHeight}, nullptr, kXor);
}
