/*
 * Plays moving pictures through DirectDraw and Direct3D and works out the same pictures a second
 * time without them. A frame follows from its number and a size, so the functions for positions
 * and colours serve both ways. Play moves frame_ on before it draws and returns false when a
 * drawing call fails; after a success Film::Draw, Cinema::IsIn and Game::LastFrame stand for the
 * frame drawn last. Blocks::PixelOf is given its frame instead, and Blocks::Play needs a
 * successful Start before it.
 */
#include "host/desktop/applications.h"

#include <algorithm>
#include <cstdlib>

#include "host/engine/engine.h"
#include "host/engine/pixels.h"

namespace {

// ---- The film, in pixels of 32 bits ---------------------------------------------------------------------------------

constexpr LONG kWidth = 220, kHeight = 160, kBall = 40;
constexpr uint32_t kNothing = 0xFF00FF;

// The sums stay within their bytes: y up to 159 takes blue to 0x40 + 159 = 0xDF, and x / 2 up to
// 109 takes green to 0x48 + 109 = 0xB5.
uint32_t Ground(LONG x, LONG y) { return (x / 20 + y / 20) % 2 ? 0x203040 + y : 0x304860 + x / 2 * 0x100; }

uint32_t BallPixel(LONG x, LONG y) {
  // Twice the distance from the ball's middle, so that pixel centres are whole numbers: x 0 gives
  // -39, x 39 gives 39.
  const LONG right = 2 * x + 1 - kBall, down = 2 * y + 1 - kBall;
  if (right * right + down * down > kBall * kBall) return kNothing;
  // The factor runs from 12 to 68 inside the disc, so green is never 0 and no ball pixel equals
  // kNothing.
  return 0xFF2000 + (2 * kBall - right - down) / 2 * 0x101;
}

std::vector<uint32_t> Picture(LONG width, LONG height, uint32_t (*pixel)(LONG, LONG)) {
  std::vector<uint32_t> pixels;
  for (LONG y = 0; y < height; ++y)
    for (LONG x = 0; x < width; ++x) pixels.push_back(pixel(x, y));
  return pixels;
}

// To and fro between 0 and `end`.
LONG Bounce(LONG at, LONG end) {
  // With end 180, 200 gives 160 and 370 gives 10. `at` mustn't be negative, as its remainder would
  // be too, and `end` has to be above 0.
  at %= 2 * end;
  return at < end ? at : 2 * end - at;
}

RECTL WindowOn(SIZEL desktop) {
  const LONG left = desktop.cx / 4, top = desktop.cy * 3 / 10;
  return {left, top, left + kWidth, top + kHeight};
}

// ---- The game, in rectangles ----------------------------------------------------------------------------------------

// Calls fill(rectangle, pixel) for all that a frame consists of.
template <typename Fill>
void DrawFrame(SIZEL size, uint32_t frame, Fill fill) {
  // Later rectangles cover earlier ones, so both callers have to fill in this order. The size has
  // to be more than 60 by 40, or Bounce has no room.
  fill(RECTL{0, 0, size.cx, size.cy}, 16 + frame);
  for (LONG i = 0; i < 24; ++i) {
    const LONG x = Bounce(31 * i + 12 * LONG(frame), size.cx - 60), y = Bounce(87 * i + 7 * LONG(frame), size.cy - 40);
    fill(RECTL{x, y, x + 60, y + 40}, 40 + 8 * i);
  }
}

}  // namespace

Film::Film(host::Display& display)
    : display_(display), window_(*display.Surface(), WindowOn(display.Surface()->sizlBitmap)) {
  const SIZEL size = display.Surface()->sizlBitmap;
  // On a desktop of 1024 by 768 the window is 256 to 476 by 230 to 390 and the cover starts at
  // 409, 307, so it hides the lower right corner.
  window_.Cover({{size.cx * 2 / 5, size.cy * 2 / 5, size.cx * 9 / 10, size.cy * 7 / 8}});
}

POINTL Film::Ball() const { return {Bounce(7 * frame_, kWidth - kBall), Bounce(5 * frame_, kHeight - kBall)}; }

bool Film::Play(uint32_t frames) {
  host::DirectDraw directDraw(display_, process_);
  auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  auto ground = directDraw.Create({.width = kWidth, .height = kHeight});
  auto ball = directDraw.Create({.width = kBall, .height = kBall});
  std::shared_ptr<host::DrawSurface> pictures[3];
  for (auto& picture : pictures) picture = directDraw.Create({.width = kWidth, .height = kHeight});
  if (!screen || !ground || !ball || !pictures[2]) return false;
  if (!ground->Write(Picture(kWidth, kHeight, Ground)) || !ball->Write(Picture(kBall, kBall, BallPixel))) return false;
  ball->SetSourceKey({kNothing, kNothing});

  const RECTL all = {0, 0, kWidth, kHeight}, to = WindowOn(display_.Surface()->sizlBitmap);
  for (uint32_t i = 0; i < frames; ++i) {
    ++frame_;
    // Three pictures take turns. The ground covers the whole picture, which wipes out the ball of
    // its last turn.
    host::DrawSurface& picture = *pictures[i % 3];
    const POINTL at = Ball();
    if (picture.Blt(all, *ground, all) != DD_OK ||
        picture.Blt({at.x, at.y, at.x + kBall, at.y + kBall}, *ball, {0, 0, kBall, kBall},
                    {.key = host::Blit::Key::Sources}) != DD_OK ||
        screen->Blt(to, picture, all, {.window = &window_, .presents = true}) != DD_OK)
      return false;
  }
  return true;
}

float Film::Aspect() { return float(kWidth) / kHeight; }

void Film::Draw(SURFOBJ& target) const {
  host::Bitmap picture(display_, kWidth, kHeight, host::Keeper::Engine);
  const POINTL ball = Ball();
  for (LONG y = 0; y < kHeight; ++y)
    for (LONG x = 0; x < kWidth; ++x) {
      const LONG ballX = x - ball.x, ballY = y - ball.y;
      const bool isBall =
          ballX >= 0 && ballX < kBall && ballY >= 0 && ballY < kBall && BallPixel(ballX, ballY) != kNothing;
      host::StorePixel(host::PixelAt(picture, x, y), 4, isBall ? BallPixel(ballX, ballY) : Ground(x, y));
    }
  host::Canvas canvas(target);
  canvas.SetClip(window_.Visible());
  canvas.Copy(WindowOn(target.sizlBitmap), picture, {0, 0});
}

// ---- The film over the desktop --------------------------------------------------------------------------------------

namespace {

constexpr SIZEL kPictures = {160, 120};  // twice as large on the desktop
// The window is 40 to 360 by 420 to 660; kCover hides 110 by 100 pixels of its lower right corner.
constexpr RECTL kCinema = {40, 420, 40 + 2 * kPictures.cx, 420 + 2 * kPictures.cy}, kCover = {250, 560, 420, 700};
constexpr uint32_t kKey = 0x100010;

}  // namespace

Cinema::Cinema(host::Display& display) : window_(*display.Surface(), kCinema), directDraw_(display, process_) {
  window_.Cover({kCover});
}

// Waves that run to the right, behind a disc.
Cinema::Light Cinema::At(LONG x, LONG y) const {
  const LONG right = x - Bounce(3 * frame_, kPictures.cx), down = y - Bounce(2 * frame_, kPictures.cy);
  if (right * right + down * down < 400) return {170, 60, 170};
  // The wave repeats after 128 pixels, and 64 frames at 2 pixels are just that, so it doesn't jump
  // when frame_ % 64 starts again. Adding 128 keeps Bounce's argument at 2 or more.
  return {60 + Bounce(x + 128 - LONG(frame_ % 64) * 2, 64), 150 - y / 4, 100 + y / 4};
}

bool Cinema::Play(uint32_t frames) {
  screen_ = directDraw_.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  film_ = directDraw_.Create({.width = DWORD(kPictures.cx),
                              .height = DWORD(kPictures.cy),
                              .format = host::CodedFormat(FourCC("YUY2")),
                              .caps = DDSCAPS_OVERLAY,
                              .backBuffers = 2});
  // The key has to lie on the screen before the overlay is shown, as DDOVER_KEYDESTOVERRIDE lets
  // it appear only where this colour is.
  if (!screen_ || !film_ || screen_->Fill(kCinema, kKey, {.window = &window_}) != DD_OK) return false;
  DDOVERLAYFX effects = {};
  effects.dckDestColorkey = {kKey, kKey};
  for (uint32_t i = 0; i < frames; ++i) {
    ++frame_;
    host::DrawSurface::Pixels pixels;
    if (film_->Back().Lock(pixels) != DD_OK) return false;
    for (LONG y = 0; y < kPictures.cy; ++y)
      for (LONG x = 0; x < kPictures.cx; ++x) {
        const Light light = At(x, y);
        pixels.data[y * pixels.pitch + 2 * x] = light.y;
        // YUY2 has brightness in the even bytes, and u and v in turns between them: pixel 4 writes
        // bytes 8 and 9 with u, pixel 5 bytes 10 and 11 with v.
        pixels.data[y * pixels.pitch + 2 * x + 1] = x & 1 ? light.v : light.u;
      }
    film_->Back().Unlock();
    if (film_->Flip() != DD_OK) return false;
    // Done once, after the first Flip, so that a finished picture is in front when the overlay
    // appears.
    if (!i && film_->UpdateOverlay(*screen_, kCinema, {0, 0, kPictures.cx, kPictures.cy},
                                   DDOVER_SHOW | DDOVER_KEYDESTOVERRIDE, effects) != DD_OK)
      return false;
  }
  while (film_->FlipStatus() == DDERR_WASSTILLDRAWING) directDraw_.WaitForBlank();
  return true;
}

bool Cinema::IsIn(const host::Picture& picture) const {
  constexpr int kSteps = 12;
  uint32_t others = 0;  // at the disc's edge there may be a few
  for (LONG y = kCinema.top; y < kCinema.bottom; ++y)
    for (LONG x = kCinema.left; x < kCinema.right; ++x) {
      if (x >= kCover.left && x < kCover.right && y >= kCover.top && y < kCover.bottom) continue;
      const Light light = At((x - kCinema.left) / 2, (y - kCinema.top) / 2);
      // In the order blue, green, red, which the shifts by 8 * i below follow. The disc's {170,
      // 60, 170} gives about 42, 172 and 246.
      const double grey = 1.164 * (light.y - 16), colours[] = {grey + 2.018 * (light.u - 128),
                                                              grey - 0.813 * (light.v - 128) - 0.391 * (light.u - 128),
                                                              grey + 1.596 * (light.v - 128)};
      const uint32_t shown = host::NarrowColour(picture.At(x, y));
      bool isLike = true;
      for (uint32_t i = 0; i < 3; ++i)
        isLike = isLike && std::abs(int(shown >> 8 * i & 0xFF) - int(std::clamp(colours[i], 0.0, 255.0))) <= kSteps;
      others += !isLike;
    }
  // The limit is 1536, of 76800 - 11000 = 65800 pixels compared.
  return others < 2 * kPictures.cx * kPictures.cy / 25;
}

// ---- The game's and the blocks' frames ------------------------------------------------------------------------------

bool Game::Play(uint32_t frames) {
  screen_ = directDraw_.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
  if (!screen_) return false;
  for (uint32_t i = 0; i < frames; ++i) {
    ++frame_;
    HRESULT worst = DD_OK;
    DrawFrame(screen_->Size(), frame_, [&](const RECTL& to, uint32_t pixel) {
      if (const HRESULT result = screen_->Back().Fill(to, pixel); result != DD_OK) worst = result;
    });
    if (worst != DD_OK || screen_->Flip() != DD_OK) return false;
  }
  while (screen_->FlipStatus() == DDERR_WASSTILLDRAWING) directDraw_.WaitForBlank();
  return true;
}

std::unique_ptr<host::Bitmap> Game::LastFrame() const {
  const SIZEL size = display_.Surface()->sizlBitmap;
  auto picture = std::make_unique<host::Bitmap>(display_, size.cx, size.cy, host::Keeper::Engine);
  SURFOBJ& target = *picture;
  const uint32_t bytes = host::WorkBytes(target.iBitmapFormat);
  DrawFrame(size, frame_, [&](const RECTL& to, uint32_t pixel) {
    for (LONG y = to.top; y < to.bottom; ++y)
      host::FillPixels(host::PixelAt(target, to.left, y), bytes, to.right - to.left, pixel);
  });
  return picture;
}

// ---- The blocks -----------------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t kBlocks = 12;

struct Block {
  RECTL place;
  uint32_t colour;
};

Block BlockOf(SIZEL size, uint32_t frame, uint32_t i) {
  // On 768 lines a side is 96. Sideways all blocks move 9 pixels a frame, while down and up block
  // i has its own speed, 5 + i.
  const LONG side = size.cy / 8, x = Bounce(117 * LONG(i) + 9 * LONG(frame), size.cx - side);
  const LONG y = Bounce(61 * LONG(i) + LONG(5 + i) * LONG(frame), size.cy - side);
  return {{x, y, x + side, y + side}, 0x30C0FF ^ (i * 0x14110B) ^ i << 20};
}
// Red and blue rise by 2 a frame, up to 0x8E and 0x9E, so nothing carries into the next byte;
// after 64 frames they start again.
uint32_t GroundOf(uint32_t frame) { return 0x101020 + frame % 64 * 0x20002; }

}  // namespace

bool Blocks::Start() {
  screen_ = directDraw_.Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE, .backBuffers = 2});
  if (!screen_) return false;
  context_ = std::make_unique<host::D3dContext>(directDraw_, screen_->Back());
  return context_->IsOpen();
}

bool Blocks::Play() {
  const SIZEL size = screen_->Size();
  ++frame_;
  host::D3dCommands commands;
  commands.Viewport(0, 0, size.cx, size.cy).Scene(true).Clear(D3DCLEAR_TARGET, GroundOf(frame_));
  for (uint32_t i = 0; i < kBlocks; ++i) {
    const Block block = BlockOf(size, frame_, i);
    // A Clear limited to one rectangle paints the block; later blocks lie over earlier ones.
    commands.Clear(D3DCLEAR_TARGET, block.colour, 1, 0, {&block.place, 1});
  }
  commands.Scene(false);
  return context_->Send(commands) == DD_OK && screen_->Flip() == DD_OK;
}

uint32_t Blocks::PixelOf(SIZEL size, uint32_t frame, LONG x, LONG y) {
  // Goes from the last block to the first, since the one drawn last is on top. The test comes
  // before the decrement, so the unsigned i ends properly after 0.
  for (uint32_t i = kBlocks; i-- > 0;) {
    const Block block = BlockOf(size, frame, i);
    const RECTL& r = block.place;
    if (x >= r.left && x < r.right && y >= r.top && y < r.bottom) return block.colour;
  }
  return GroundOf(frame);
}
