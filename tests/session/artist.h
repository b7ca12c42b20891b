// Draws at random on the desktop and on bitmaps, and each call once more on bitmaps of the graphics engine's own.
// Nobody looks before the end, since a look lets a late board catch up.
#pragma once

#include <memory>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "host/engine/drawing.h"

class Artist {
 public:
  Artist(host::Display& display, uint32_t seed);

  void Draw(uint32_t calls);
  // Another program has the board: what is drawn on the desktop is lost, and nobody can read from it.
  void DrawDisabled(uint32_t calls);
  void Repaint();  // the desktop, when it is back
  // A game has the screen: nobody draws on the desktop, or looks at it.
  bool isScreenTaken = false;
  // Applications put something into the fourth byte of pixels, which is no colour.
  bool hasFourthBytes = true;
  // What differs, and on which surface; empty when nothing does.
  std::string Difference();
  uint32_t BitmapsOfDriver() const;
  // What the desktop has to look like.
  host::Bitmap& Desktop() { return *pairs_[0].plain; }

 private:
  // A surface of the driver's, and what it has to look like.
  struct Pair {
    std::unique_ptr<host::Bitmap> bitmap;  // none: the desktop
    std::unique_ptr<host::Bitmap> plain;
    SURFOBJ* surface;
  };

  void Add(LONG width, LONG height);
  void Call();
  template <class Drawing>
  void Both(Pair& target, Drawing drawing);

  LONG Below(LONG limit) { return static_cast<LONG>(random_() % static_cast<uint32_t>(limit)); }
  RECTL AnyRect(const SURFOBJ& surface);
  host::Rgb AnyColour() { return random_() & 0xFFFFFF; }
  std::shared_ptr<host::Brush> AnyBrush();

  host::Display& display_;
  std::mt19937 random_;
  std::vector<Pair> pairs_;  // the first is the desktop
  bool hasDesktop_ = true;
  std::shared_ptr<host::Brush> brushes_[4];  // used again and again
  HPALETTE_ colours_, fewColours_;
  host::Bitmap noise_, deepNoise_, indexes_, nibbles_, mask_;
  host::Font font_;
};
