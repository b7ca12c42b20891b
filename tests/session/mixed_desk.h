// A desktop on which programs of every kind draw, and what all of it has to look like.
#pragma once

#include <cstring>
#include <map>
#include <sstream>

#include "host/engine/direct_draw.h"
#include "host/engine/windows.h"
#include "host/panel/panel.h"
#include "tests/session/artist.h"
#include "tests/session/drive_out.h"
#include "tests/session/session.h"
#include "tests/session/shown.h"

namespace mixed {

using Surface = std::shared_ptr<host::DrawSurface>;

inline thread_local std::mt19937 random;
inline uint32_t Any(uint32_t below) { return random() % below; }

// A part of something so large.
inline RECTL AnyPart(LONG width, LONG height) {
  const LONG left = Any(width), top = Any(height);
  return {left, top, left + 1 + LONG(Any(width - left)), top + 1 + LONG(Any(height - top))};
}
// A colour that no depth changes.
inline uint32_t AnyColour() {
  const auto wide = [](uint32_t value, uint32_t bits) { return value << (8 - bits) | value >> (2 * bits - 8); };
  return wide(Any(32), 5) << 16 | wide(Any(64), 6) << 8 | wide(Any(32), 5);
}

// What a program has drawn, as colours.
struct Image {
  Image(LONG width, LONG height) : width(width), height(height), pixels(width * height) {}
  uint32_t& At(LONG x, LONG y) { return pixels[y * width + x]; }
  void Fill(const RECTL& part, uint32_t colour) {
    for (LONG y = part.top; y < part.bottom; ++y)
      std::fill(&At(part.left, y), &At(part.left, y) + (part.right - part.left), colour);
  }
  LONG width, height;
  std::vector<uint32_t> pixels;
};

struct Desk;

class Program {
 public:
  explicit Program(Desk& desk) : desk(desk) {}
  virtual ~Program() = default;
  virtual void Step() = 0;
  virtual std::string Difference() = 0;
  virtual void LoseMemory() = 0;  // the display is back after another program had it
  virtual void GiveUp() {}        // something was refused: what it shows may be anything
  virtual RECTL Area() const { return {}; }
  virtual void Cover(const std::vector<RECTL>&) {}  // its window, by others

 protected:
  Desk& desk;
};

// A head with its desktop, and who draws there.
struct Desk {
  Desk(Session& session, uint32_t head) : session(session), head(head) {}

  host::Display& Display() { return *display; }
  CPdev* Pdev() { return PdevOf(display->Pdev()); }
  host::Bitmap& Plain() { return artist->Desktop(); }
  LONG Width() { return Display().Surface()->sizlBitmap.cx; }
  LONG Height() { return Display().Surface()->sizlBitmap.cy; }

  // In place of the device that is there: the graphics engine makes a new one before it gives the old one up. Programs
  // stay, and lose what they had on the display.
  void Open(const DEVMODEW& mode) {
    pressure.reset();
    artist.reset();
    auto next = std::make_unique<host::Display>(*session.driver, session.miniport.Device(head));
    ASSERT_TRUE((!display || display->AssertMode(false)) && next->Enable(mode));
    display = std::move(next);
    bits = mode.dmBitsPerPel;
    artist.emplace(Display(), random());
    artist->hasFourthBytes = false;
    LearnView();
    if (bits != 8) inverted = 0;  // beside a palette the outputs keep their ramps
    pointer = {};
    size_ = {};
    LoseMemory();
  }
  void Close() {
    programs.clear();
    Leave();
  }
  // Its programs stay.
  void Leave() {
    pressure.reset();
    artist.reset();
    display.reset();
    session.board.Run();  // what it still has to do must not need anything that went
  }

  // Another program has the head. What it shows goes, and all video memory.
  void Rest() {
    pressure.reset();
    ASSERT_TRUE(Display().AssertMode(false));
    artist->DrawDisabled(Any(5));
  }
  void LoseMemory() {
    for (auto& [kind, program] : programs)
      if (program) program->LoseMemory();
  }
  void ComeBack() {
    ASSERT_TRUE(Display().AssertMode(true));
    LoseMemory();
    if (!screen) artist->Repaint();
    LearnView();
  }

  // A black one, which is drawn where the head has none of that width.
  void MovePointer() {
    const RECTL to = {LONG(Any(Width())), LONG(Any(Height())), 0, 0};
    if (Any(3)) {
      session.driver->DrvMovePointer(Display().Surface(), to.left, to.top, nullptr);
    } else {
      size_ = {Any(2) ? 32 : 70, 32};
      host::Bitmap black(size_.cx, 2 * size_.cy, BMF_1BPP);
      std::fill_n(black.Bytes(), black->cjBits, 0);
      const ULONG answer = session.driver->DrvSetPointerShape(Display().Surface(), black.Object(), nullptr, nullptr, 0,
                                                              0, to.left, to.top, nullptr, 0);
      EXPECT_TRUE(answer == SPS_ACCEPT_NOEXCLUDE || screen || ShowsOther()) << answer;
    }
    pointer = {to.left, to.top, to.left + size_.cx, to.top + size_.cy};
    LearnView();
  }
  void LearnView() {
    parts.clear();
    for (const host::ControlPanel::Output& output : host::ControlPanel(*session.driver, Display()).Outputs())
      if (output.isOwn && output.number != viewOn) parts.push_back({output.number, output.shown});
  }

  // Those that the driver follows, from the lowest on. `more` lies over all of them. What has been covered has no
  // pixels in the buffer that they share.
  void TellWindows(const std::vector<RECTL>& more = {}) {
    lastInBack = nullptr;
    std::vector<RECTL> covered = more;
    for (size_t i = followed.size(); i; covered.push_back(followed[i]->Area())) followed[--i]->Cover(covered);
  }

  bool ShowsOther() { return Pdev()->transform.active; }

  uint32_t PixelOf(uint32_t colour) const {
    return bits == 8    ? colour & 0xFF
           : bits == 16 ? (colour >> 8 & 0xF800) | (colour >> 5 & 0x7E0) | (colour >> 3 & 0x1F)
                        : colour;
  }
  // A program has shown its picture there.
  void Expect(const host::Window& window, POINTL origin, Image& image) {
    for (const RECTL& part : window.Visible())
      for (LONG y = part.top; y < part.bottom; ++y)
        for (LONG x = part.left; x < part.right; ++x) Expect({x, y}, PixelOf(image.At(x - origin.x, y - origin.y)));
  }
  void Expect(POINTL at, uint32_t pixel) {
    std::memcpy(Plain().Bytes() + at.y * Plain()->lDelta + at.x * bits / 8, &pixel, bits / 8);
  }
  // What is there now counts.
  void Accept(const std::vector<RECTL>& parts) {
    if (screen) return;
    const auto shown = host::Read(*Display().Surface());
    for (const RECTL& part : parts)
      for (LONG y = part.top; y < part.bottom; ++y)
        for (LONG x = part.left; x < part.right; ++x) Expect({x, y}, shown->Pixel(x, y));
  }
  // Through the ramps, with the film that lies over it.
  std::string ShownDifference() {
    if (ShowsOther()) {
      // Greys have been through tables, and colours of few bits were widened otherwise.
      const uint32_t flags = Pdev()->transform.flags;
      if (screen || flags & kTransformGrey || (flags & kTransformDeep && bits < 32)) return "";
      session.driver->DrvMovePointer(Display().Surface(), -1, -1, nullptr);
      return ::Difference(session, Pdev(), Plain());
    }
    for (const Part& each : parts)
      if (const std::string text = ShownDifference(each.output, each.shown); !text.empty())
        return "output " + std::to_string(each.output) + ": " + text;
    return "";
  }
  std::string ShownDifference(uint32_t output, const RECTL& part) {
    session.board.Blank(output);
    const host::Picture shown = session.board.Look(output);
    const uint32_t zoom = shown.width / (part.right - part.left);
    if (shown.width != zoom * (part.right - part.left) || !zoom) return "another size";
    for (LONG i = 0; i < LONG(shown.pixels.size()); ++i) {
      const POINTL at = {part.left + i % LONG(shown.width) / LONG(zoom), part.top + i / LONG(shown.width) / LONG(zoom)};
      if (host::Contains(pointer, {at.x, at.y, at.x + 1, at.y + 1})) continue;
      const bool isFilm = film && host::Contains(filmArea, {at.x, at.y, at.x + 1, at.y + 1});
      if (isFilm && (zoom > 1 || isFilmCoarse)) continue;
      const uint32_t colour = isFilm ? film->At(at.x - filmArea.left, at.y - filmArea.top) : ColourAt(at);
      const uint32_t found = host::NarrowColour(shown.pixels[i]);
      for (uint32_t k = 0; k < 24; k += 8) {
        const int32_t value = colour >> k & 0xFF, expected = inverted >> k & 1 && !isFilm ? 255 - value : value;
        if (std::abs(int32_t(found >> k & 0xFF) - expected) > 1)
          return (std::ostringstream() << "the head shows " << std::hex << found << " in place of " << colour
                                       << ", inverted " << inverted << std::dec << ", at " << at.x << ", " << at.y
                                       << (isFilm ? ", of the film" : ""))
              .str();
      }
    }
    return "";
  }
  uint32_t ColourAt(POINTL at) {
    const uint32_t pixel = screen ? PixelOf(screen->At(at.x, at.y)) : Plain().Pixel(at.x, at.y);
    if (bits == 32) return pixel & 0xFFFFFF;
    if (bits == 8) {
      const VIDEO_CLUTDATA colour = session.miniport.Palette(head)[pixel];
      return uint32_t{colour.Red} << 16 | uint32_t{colour.Green} << 8 | colour.Blue;
    }
    const uint32_t red = pixel >> 11, green = pixel >> 5 & 0x3F, blue = pixel & 0x1F;
    return (red << 3 | red >> 2) << 16 | (green << 2 | green >> 4) << 8 | blue << 3 | blue >> 2;
  }
  std::string Difference() {
    std::string text = isHidden ? "" : artist->Difference();
    for (auto& [kind, program] : programs)
      if (program && text.empty() && !(text = program->Difference()).empty())
        text = "program " + std::to_string(kind) + ": " + text;
    return text.empty() && !isHidden ? ShownDifference() : text;
  }
  // Whether somebody may be out of memory. Those that nobody sees share it with a desktop that may have little.
  bool MayLack() const { return isHidden || pressure; }

  Session& session;
  const uint32_t head;
  bool isHidden = false;  // nobody sees what these programs draw
  std::shared_ptr<host::Display> display;
  uint32_t bits = 0;
  std::optional<Artist> artist;
  std::map<uint32_t, std::unique_ptr<Program>> programs;  // by kind and number; some have ended
  struct Part { uint32_t output; RECTL shown; };
  std::vector<Part> parts;    // of the desktop, on the outputs
  std::optional<uint32_t> viewOn;  // an output that shows a view of one of the desktops
  uint32_t inverted = 0;      // channels, by their lowest bits
  Image* film = nullptr;      // that lies over the desktop
  RECTL filmArea = {};
  bool isFilmCoarse = false;  // as with little memory
  Image* screen = nullptr;    // of the game that has the desktop's place
  std::vector<Program*> followed;
  const Program* lastInBack = nullptr;  // who has drawn in the buffer that OpenGL programs share
  RECTL pointer = {};
  std::optional<LittleMemory> pressure;

 private:
  SIZEL size_ = {};  // of the pointer
};

}  // namespace mixed
