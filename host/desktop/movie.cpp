/*
 * Plays a film that is computed, so that the screen can be checked against the formula behind it.
 * Play turns Landscape into macroblocks for the player, has the subtitle blended in and copies the
 * result to the window. Differences works out the same frame once more and counts the pixels that
 * are off. Start has to succeed before Play, which counts the frames for both.
 */
#include "host/desktop/movie.h"

#include <algorithm>
#include <cmath>

#include "host/engine/pixels.h"

namespace {

constexpr int kWidth = 352, kHeight = 240;
// Even, so that the colour parts, which have half the size, move by a whole sample with each
// frame.
constexpr int kStep = 2;  // the camera moves by so many columns with each frame
constexpr RECTL kSubtitle = {16, 196, 336, 228};
constexpr POINTL kWindow = {300, 200};

struct Sample { double part[3]; };  // Y, Cb, Cr

// Hills under a sky, as far as the camera gets.
Sample Landscape(double x, double y) {
  // y grows downwards. `far` stays between 77 and 143 and `near` between 145 and 185, so the two
  // ridges don't cross.
  const double far = 110 + 24 * std::sin(x / 47) + 9 * std::sin(x / 13), near = 165 + 20 * std::sin(x / 71 + 2);
  if (y > near) return {{70 + 20 * std::sin(x / 5) * std::sin(y / 4), 100, 118}};
  if (y > far) return {{110 - (y - far) / 2, 120, 105}};
  return {{150 + y / 3, 160 - y / 8, 112 + y / 10}};
}
int Coded(int k, int x, int y, int frame) {
  // Cb and Cr have half the columns and rows, so their sample 10 is taken at 20 of the landscape.
  const int scale = k ? 2 : 1;
  return std::clamp(int(std::lround(Landscape(x * scale + kStep * frame, y * scale).part[k])), 16, 235);
}

// A part of the frame as it is.
host::Macroblock Whole(int column, int row, int frame) {
  host::Macroblock macroblock;
  macroblock.address = row * (kWidth / 16) + column;
  for (int i = 0; i < 6; ++i)
    for (int k = 0; k < 64; ++k) {
      // Blocks 0 to 3 are the quarters of Y, 4 is Cb and 5 is Cr. Block 3 begins 8 columns and 8
      // rows into the macroblock.
      const int x = (i < 4 ? 16 * column + i % 2 * 8 : 8 * column) + k % 8,
                y = (i < 4 ? 16 * row + i / 2 * 8 : 8 * row) + k / 8;
      macroblock.blocks[i][k] = Coded(std::max(i - 3, 0), x, y, frame) - 128;
    }
  return macroblock;
}

}  // namespace

bool Movie::Start() {
  screen_ = directDraw_.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  player_ = std::make_unique<host::FilmPlayer>(directDraw_, kWidth, kHeight);
  if (!screen_ || !player_->IsReady()) return false;
  Write(u"And so they came home.");
  return true;
}

// Letters are white, and what is around them darker than the film.
void Movie::Write(std::u16string_view text) {
  const LONG width = kSubtitle.right - kSubtitle.left, height = kSubtitle.bottom - kSubtitle.top;
  host::Bitmap letters(width, height, BMF_32BPP);
  host::Canvas canvas(letters);
  host::Brush black(0);
  canvas.Fill({0, 0, width, height}, black);
  host::Font font({.height = 24, .isSmooth = true});
  canvas.Text({40, 3}, text, font, {.colour = 0xFFFFFF});
  subtitle_.assign(kWidth * kHeight, 0);
  for (LONG y = 0; y < height; ++y)
    for (LONG x = 0; x < width; ++x) {
      const uint32_t light = letters.Pixel(x, y) >> 4 & 15;
      // Four bits of opacity above four of brightness. A full letter gives 0xFF, its surroundings
      // 0x80, a little over half opaque.
      subtitle_[y * kWidth + x] = std::max(light, 8u) << 4 | light;
    }
}

bool Movie::Play() {
  ++frame_;
  constexpr int kColumns = kWidth / 16, kRows = kHeight / 16;
  std::vector<host::Macroblock> macroblocks;
  for (int row = 0; row < kRows; ++row)
    for (int column = 0; column < kColumns; ++column) {
      // Only what comes into view is new.
      if (frame_ == 0 || column == kColumns - 1) {
        macroblocks.push_back(Whole(column, row, frame_));
        continue;
      }
      host::Macroblock moved;
      moved.address = row * kColumns + column;
      moved.type = kMacroblockForward | kMacroblockFrameMotion;
      // In half pixels, so 4 means 2 columns further right in the frame before. For the last
      // column that would reach beyond the edge, so it is sent whole.
      moved.vectors[0].horz = 2 * kStep;
      macroblocks.push_back(moved);
    }
  // Pictures 0 and 1 take turns as the new frame and the one it is predicted from. The subtitle
  // goes into 2 or 3, or the next frame would carry it along.
  const int now = frame_ % 2, before = 1 - now, shown = 2 + now;
  DXVA_AYUVsample2 colours[16];
  for (int i = 0; i < 16; ++i) colours[i] = {128, 128, uint8_t(16 + i * 219 / 15), 0};
  const RECTL all = {0, 0, kWidth, kHeight};
  const RECTL to = {kWindow.x, kWindow.y, kWindow.x + kWidth, kWindow.y + kHeight};
  return player_->Send(now, macroblocks, frame_ ? before : -1) == DD_OK &&
         player_->Blend(now, shown, subtitle_, colours,
                        {0, 0, kSubtitle.right - kSubtitle.left, kSubtitle.bottom - kSubtitle.top},
                        kSubtitle) == DD_OK &&
         screen_->Blt(to, *player_->pictures[shown], all) == DD_OK;
}

uint32_t Movie::Differences(const host::Picture& picture) const {
  constexpr double kNear = 12;
  uint32_t count = 0;
  for (int y = 0; y < kHeight; ++y)
    for (int x = 0; x < kWidth; ++x) {
      double part[3];
      for (int k = 0; k < 3; ++k) part[k] = Coded(k, k ? x / 2 : x, k ? y / 2 : y, frame_);
      if (x >= kSubtitle.left && x < kSubtitle.right && y >= kSubtitle.top && y < kSubtitle.bottom) {
        const uint32_t texel = subtitle_[(y - kSubtitle.top) * kWidth + x - kSubtitle.left];
        // Undoes the packing of Write: 0x80 mixes in 8 / 15 of black, 0xFF replaces the film with
        // white.
        const double alpha = (texel >> 4) / 15.0, over[] = {16 + (texel & 15) * 219 / 15.0, 128, 128};
        for (int k = 0; k < 3; ++k) part[k] += (over[k] - part[k]) * alpha;
      }
      const double light = 1.164 * (part[0] - 16), blue = part[1] - 128, red = part[2] - 128;
      const double rgb[] = {light + 1.596 * red, light - 0.813 * red - 0.391 * blue, light + 2.018 * blue};
      const uint32_t pixel = picture.At(kWindow.x + x, kWindow.y + y);
      bool isNear = true;
      // The output has ten bits a channel, red on top. Divided by 4 they compare with 0 to 255.
      for (int i = 0; i < 3; ++i)
        isNear &= std::abs((pixel >> (20 - 10 * i) & 0x3FF) / 4.0 - std::clamp(rgb[i], 0.0, 255.0)) < kNear;
      count += !isNear;
    }
  return count;
}
