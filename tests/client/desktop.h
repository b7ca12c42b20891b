// Desktops on which programs have windows.
#pragma once

#include <functional>
#include <optional>
#include <sstream>

#include "driver/core/pdev.h"
#include "driver/draw2d/device2d.h"
#include "tests/client/program.h"

namespace client {

// Loads the driver for a board with two heads, enables head 0 and checks after each test that
// nothing is left behind. It also compares the pixels of a desktop with lists of coloured
// rectangles.
class Desktop : public testing::Test {
 protected:
  using Change = void (*)(host::BoardProfile& profile);
  explicit Desktop(uint32_t width = 640, uint32_t height = 480, Change change = nullptr)
      : width(width), height(height), session(Profile(change)) {}
  // The change comes last, so it can replace the mode as well. This runs while session is still
  // being made, so it may read width and height but not session.
  host::BoardProfile Profile(Change change) const {
    host::BoardProfile profile = host::PlainProfile(2);
    profile.miniport.modes = {{width, height, 60}};
    if (change) change(profile);
    return profile;
  }
  void SetUp() override {
    host::RefuseAllocation(1);  // without its pools the driver asks for the smallest object, and has to give it back
    ASSERT_TRUE(session.Load() && EnableDevice());
  }
  bool EnableDevice(uint32_t head = 0, POINTL origin = {0, 0}) {
    return session.EnableHead(head, host::Mode(width, height, 32, 60, origin)) &&
           session.heads[head]->EnableSurface() && session.heads[head]->EnableDirectDraw();
  }
  void TearDown() override {
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }

  // What the driver keeps, whoever has asked for it.
  std::string Held() const {
    // The loop counts on Window being the last kind; one added after it would be left out.
    std::ostringstream text;
    for (uint32_t kind = 0; kind <= uint32_t(host::Lent::Window); ++kind)
      text << session.books.Count(host::Lent(kind)) << " of " << session.books.Bytes(host::Lent(kind)) << ", ";
    text << session.miniport.LeftBehind().size();
    return text.str();
  }
  // Of the desktop.
  std::vector<uint32_t> Pixels(const CPdev* pdev) {
    session.board.Run();
    const CDevSurface& surface = pdev->draw2d->primary;
    return session.board.ReadPixels({surface.enginePlacement, surface.layout.widthFormat, surface.layout.heightDepth},
                                    0, 0, width, height);
  }
  // Where it isn't what the list says; the last rectangle that holds a pixel counts.
  using Parts = std::vector<std::pair<RECTL, uint32_t>>;
  std::string Difference(const Parts& expected, uint32_t head = 0) {
    return DifferenceOn(session.Pdev(head), expected);
  }
  std::string DifferenceOn(const CPdev* pdev, const Parts& expected) { return DifferenceIn(Pixels(pdev), expected); }
  // Goes row by row and returns the first pixel that differs, or an empty text. Right and bottom
  // edges lie outside a rectangle, and a pixel in no rectangle must be 0.
  std::string DifferenceIn(const std::vector<uint32_t>& pixels, const Parts& expected) const {
    for (LONG y = 0; y < LONG(height); ++y)
      for (LONG x = 0; x < LONG(width); ++x) {
        uint32_t colour = 0;
        for (const auto& [r, c] : expected)
          if (x >= r.left && x < r.right && y >= r.top && y < r.bottom) colour = c;
        // The top byte is dropped from the pixel alone, so a listed colour with any of those bits
        // set never matches.
        const uint32_t pixel = pixels[y * width + x] & 0xFFFFFF;
        if (pixel != colour)
          return (std::ostringstream() << x << ", " << y << ": " << std::hex << pixel << " in place of " << colour)
              .str();
      }
    return "";
  }

  // These stand before session because members are made in the order of declaration, and Profile
  // reads them to make it.
  const uint32_t width, height;
  Session session;
};


// With a program that has a window.
class ProgramDesktop : public Desktop {
 protected:
  ProgramDesktop(uint32_t width, uint32_t height, const RECTL& window, Change change = nullptr)
      : Desktop(width, height, change), window_(window) {}
  // The program is made from a loaded session with an enabled head, so the base has to come first.
  void SetUp() override {
    Desktop::SetUp();
    program.emplace(session, window_);
    program->Open(width, height);
  }
  // In reverse, the program goes while the driver is still loaded, before the base looks for what
  // is left.
  void TearDown() override {
    program.reset();
    Desktop::TearDown();
  }

  std::optional<Program> program;

 private:
  const RECTL window_;
};

}  // namespace client
