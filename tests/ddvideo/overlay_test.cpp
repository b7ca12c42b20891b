// Films over the desktop, as the outputs show them.
#include <cstdlib>
#include <cstring>
#include <random>
#include <sstream>

#include "driver/core/device_lock.h"
#include "driver/display/colour_adjust.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/pan_viewport.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "platform/kernel.h"
#include "tests/random.h"
#include "tests/session/films.h"
#include "tests/session/session.h"
#include "tests/session/wide_desktop.h"

namespace {

// The size of the mode on each output. Pictures are compared as kWidth * kHeight pixels row by
// row, so the pixel at x, y is at y * kWidth + x; on wider desktops an output shows kWidth columns
// of it.
constexpr LONG kWidth = 160, kHeight = 100;
// Both sides are multiples of kBlock, which gives 4 by 3 whole blocks. Tests that write films by
// themselves mostly keep this size, because Difference takes it for granted.
constexpr LONG kFilmWidth = 64, kFilmHeight = 48, kBlock = 16;  // of one colour

// Tests pick formats by index, so the order matters: 0 has light and colours packed together, 2
// and 3 keep them in planes, and 4 is the 32-bit RGB format that is compared exactly when it isn't
// scaled.
const DDPIXELFORMAT kFormats[] = {host::CodedFormat(FourCC("YUY2")),
                                  host::CodedFormat(FourCC("UYVY")),
                                  host::CodedFormat(FourCC("YV12")),
                                  host::CodedFormat(FourCC("NV12")),
                                  host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF),
                                  host::RgbFormat(16, 0xF800, 0x7E0, 0x1F),
                                  host::RgbFormat(16, 0x7C00, 0x3E0, 0x1F)};

// The fixture drives the driver as a player would and checks what the simulated board puts out.
// Start loads a session with one enabled head and opens DirectDraw on it, MakeFilm creates an
// overlay surface and notes in `colours` how it should look, Show places it, Look takes the
// picture of an output after a blank, and Difference compares that picture with the desktop and
// the film. Stop takes everything down and fails if something stays behind.
class Overlays : public testing::Test {
 protected:
  // What isn't an argument comes from the fields `heads`, `hasOverlays`, `isCoarse` and
  // `isUpsideDown`, so a test sets those before it calls this. A failed assertion leaves this
  // function and not the test, which is why callers wrap it in ASSERT_NO_FATAL_FAILURE.
  void Start(DWORD bits = 32, uint32_t outputs = 1, const host::ShownSurface& shown = {}, bool emulates = false) {
    host::BoardProfile profile = host::PlainProfile(heads);
    profile.miniport.shown = shown;
    profile.miniport.outputs = outputs;
    profile.miniport.hasOverlays = hasOverlays;
    profile.miniport.doublesOverlays = isCoarse;
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    profile.miniport.parameters = {{kParameterReflection, isUpsideDown ? 2 : 1}};
    session = std::make_unique<Session>(profile);
    // Set before Load, so that the driver finds the option when it starts.
    session->miniport.SetOption("DirectX.OverlayEmulationEnable", emulates);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
    // The process is made anew for each Start. emplace destroys one that is still there, so
    // whatever was opened for it has to be gone by then.
    directDraw = std::make_unique<host::DirectDraw>(*session->heads[0], process.emplace());
    screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    ASSERT_TRUE(screen);
  }
  // One part of the desktop on each output.
  void Widen(DWORD bits, uint32_t outputs) {
    // The screen and its DirectDraw belong to the old mode and to the process that emplace
    // replaces below, so they go first. A film isn't released here; the tests widen the desktop
    // before they make one.
    screen.reset();
    directDraw.reset();
    // The qualified name calls the helper of the session's tests; without it the name would mean
    // this method. With three outputs the desktop is 480 columns wide, and output 1 shows columns
    // 160 to 319.
    ASSERT_TRUE(::Widen(*session, outputs, host::Mode(kWidth * outputs, kHeight, bits)));
    ASSERT_TRUE(session->heads[0]->EnableDirectDraw());
    directDraw = std::make_unique<host::DirectDraw>(*session->heads[0], process.emplace());
    screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    ASSERT_TRUE(screen);
  }
  // They are all needed for the desktop.
  void StartWithoutUnits() {
    // The last argument turns emulation on. Without it, creating an overlay on such a desktop
    // fails with DDERR_NOOVERLAYHW, as CoverSeveralOutputs checks.
    ASSERT_NO_FATAL_FAILURE(Start(32, 3, {}, true));
    ASSERT_NO_FATAL_FAILURE(Widen(32, 3));
  }
  // The order is that of dependence: surfaces, then the DirectDraw that made them, then the
  // process, and the session last. Tests that start several sessions call this after each, and a
  // second call does nothing, since the session is gone.
  void Stop() {
    if (!session) return;
    film.reset();
    screen.reset();
    directDraw.reset();
    process.reset();
    session->Unload();
    // Asked after Unload, when the driver has had its chance to free what it took. Anything that a
    // test made the driver lose shows up here, even if the pictures were right.
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }
  // A failed assertion within a test's loop skips the loop's own Stop; then the session is still
  // there and ends here.
  void TearDown() override { Stop(); }

  // Blocks of random colours; `film` holds them, and `colours` what they look like.
  void MakeFilm(const DDPIXELFORMAT& format, DWORD caps = DDSCAPS_OVERLAY) {
    HRESULT why = DD_OK;
    // The film of before is let go when the new one is assigned, so for a moment both exist. Tests
    // that want its memory or its settings gone first reset `film` themselves.
    film = directDraw->Create({.width = kFilmWidth, .height = kFilmHeight, .format = format, .caps = caps}, &why);
    ASSERT_TRUE(film) << std::hex << why;
    constexpr LONG kBlocks = (kFilmWidth / kBlock) * (kFilmHeight / kBlock);
    // The number of the block that a pixel lies in, counted row by row: x = 20, y = 40 gives 40 /
    // 16 * 4 + 20 / 16 = 9, the second block of the third row.
    const auto blockAt = [](LONG x, LONG y) { return y / kBlock * (kFilmWidth / kBlock) + x / kBlock; };
    colours.clear();
    // Coded formats have a FourCC and are written as light and colours; the others have none and
    // are written as pixels made from their masks.
    if (format.dwFourCC) {
      Yuv blocks[kBlocks];
      // Light comes from 60 to 189 and both colours from 100 to 155, so blocks differ mostly in
      // light and stay away from black.
      for (Yuv& block : blocks)
        block = {int32_t(60 + random() % 130), int32_t(100 + random() % 56), int32_t(100 + random() % 56)};
      ASSERT_NO_FATAL_FAILURE(WriteFilm(*film, [&](LONG x, LONG y) { return blocks[blockAt(x, y)]; }));
      // The expected colours come from the values of the blocks and not from reading the film, so
      // a fault in storing it can't hide itself.
      for (LONG i = 0; i < kFilmWidth * kFilmHeight; ++i)
        colours.push_back(ColourOf(blocks[blockAt(i % kFilmWidth, i / kFilmWidth)]));
      // The first block serves as the film's key, which fits colours[0], the colour that
      // Difference takes for the key's.
      const Yuv& key = blocks[0];
      // The key of a coded film has light in bits 16 to 23, then u, then v: y = 100, u = 120, v =
      // 130 gives 0x647882.
      keyPixel = key.y << 16 | key.u << 8 | key.v;
    } else {
      // In the order red, green, blue, so that the loop below, which shifts each channel up by
      // eight bits, ends with red on top.
      const uint32_t masks[] = {uint32_t(format.dwRBitMask), uint32_t(format.dwGBitMask), uint32_t(format.dwBBitMask)};
      std::vector<uint32_t> pixels;
      uint32_t blocks[kBlocks];
      // Bits outside the masks stay 0, so the pixel can also be given as a key that equals it
      // exactly.
      for (uint32_t& block : blocks) block = random() & (masks[0] | masks[1] | masks[2]);
      for (LONG i = 0; i < kFilmWidth * kFilmHeight; ++i) {
        const uint32_t pixel = blocks[blockAt(i % kFilmWidth, i / kFilmWidth)];
        uint32_t colour = 0;
        // Each channel is stretched to 0 to 255 without shifting it down, since the mask has the
        // same shift: 0x400 under 0x7E0 is 1024 * 255 / 2016 = 129.5, which becomes 130.
        for (const uint32_t mask : masks) colour = colour << 8 | uint32_t((pixel & mask) * 255.0 / mask + 0.5);
        pixels.push_back(pixel);
        colours.push_back(colour);
      }
      ASSERT_TRUE(film->Write(pixels));
      // The key in the film's own pixels, not in the expanded colour that colours[0] holds.
      keyPixel = blocks[0];
    }
  }

  // What a player asks for in one call. Without more than a place it means the whole film, shown
  // plainly; `to` has no default of its own. Difference gets the same object, so what is asked and
  // what is expected can't drift apart.
  struct Wish {
    RECTL to, from = {0, 0, kFilmWidth, kFilmHeight};
    DWORD flags = DDOVER_SHOW;
    DDOVERLAYFX effects = {};
  };
  // Hands back the driver's answer unchecked, because several tests expect a refusal.
  HRESULT Show(const Wish& wish) { return film->UpdateOverlay(*screen, wish.to, wish.from, wish.flags, wish.effects); }

  // Waits until the film's last change of buffers has been carried out. A picture taken sooner
  // might still show the buffer of before.
  void Await() {
    while (film->FlipStatus() != DD_OK) KernelPause("test: flip");
  }
  std::vector<uint32_t> Look(uint32_t output = 0) {
    // What the driver has set up comes into effect at a blank, so one passes before the picture is
    // taken. Some tests call Look for this blank alone. Callbacks of OnFrame use the board's own
    // Look instead, which brings no further blank.
    session->board.Blank(output);
    std::vector<uint32_t> pixels = session->board.Look(output).pixels;
    // Brings the board's colours to eight bits per channel, the form that `colours` and the tests'
    // constants have.
    for (uint32_t& pixel : pixels) pixel = host::NarrowColour(pixel);
    return pixels;
  }

  // Where a picture isn't the desktop with the film on it, `left` columns of the desktop away from its corner.
  std::string Difference(const std::vector<uint32_t>& picture, const std::vector<uint32_t>& desktop, const Wish& wish,
                         LONG left = 0) const {
    const RECTL &to = wish.to, &from = wish.from;
    const LONG width = to.right - to.left, height = to.bottom - to.top;
    // A coarse unit counts as scaling even at equal sizes, since it shows columns in pairs and a
    // pixel may take its colour from the column beside it.
    const bool isScaled = isCoarse || width != from.right - from.left || height != from.bottom - from.top;
    // Units hide what is nearly the key, too.
    const auto isLikeKey = [&](uint32_t colour) {
      // Near means at most 5 in each channel. With a key of 0x804020, 0x834522 is like it, with
      // differences of 3, 5 and 2, but 0x864020 isn't. Without this a random block close to the
      // key would count as wrong when it is hidden.
      constexpr int32_t kNear = 5;
      for (uint32_t k = 0; k < 24; k += 8)
        if (std::abs(int32_t(colour >> k & 0xFF) - int32_t(colours[0] >> k & 0xFF)) > kNear) return false;
      return true;
    };
    // A 32-bit RGB film that isn't scaled passes no filter and no conversion, so it has to match
    // bit for bit, apart from what `lost` allows.
    const bool isExact = !isScaled && film->Format().dwRGBBitCount == 32 && !film->Format().dwFourCC;
    for (LONG i = 0; i < kWidth * kHeight; ++i) {
      // These are coordinates of the desktop, as `to` has them, while i counts within the picture
      // of one output. With `left` = 160, column 5 of the picture is column 165 of the desktop.
      const LONG x = i % kWidth + left, y = i / kWidth;
      const uint32_t shown = picture[i];
      // Outside the film's place this is the whole test: the desktop has to be there unchanged.
      bool isRight = shown == desktop[i];
      if (x >= to.left && x < to.right && y >= to.top && y < to.bottom) {
        // With a key on the desktop the film may appear only in the key's stripes. Which those are
        // follows from the column alone, so the desktop must have been drawn by DrawDesktop.
        // Between them the desktop's pixel is right, and anything else is reported below.
        if (wish.flags & DDOVER_KEYDESTOVERRIDE && !isKey(x)) {
          if (isRight) continue;
        } else {
          // What lies within a pixel, and what filters and shared colours take from beside it.
          const LONG reach = isExact ? 0 : isScaled ? 2 : film->Format().dwFourCC ? 1 : 0;
          // Finds the columns or rows of the film that one pixel of the screen may take its colour
          // from. When 64 columns are shown on 128, the step is 0.5 and the pixel 10 from the
          // start covers 4.5 to just below 6, with one pixel more on each side; a reach of 2 makes
          // that columns 2 to 7.
          const auto span = [&](LONG at, LONG start, LONG size, LONG first, LONG end, LONG sides, bool isFlipped) {
            const double step = double(end - first) / size, aside = isCoarse ? 3 : isScaled ? 1 : 0;
            // The small amount taken from the end keeps an end that falls right on a border from
            // counting the next column: unscaled, pixel 10 covers 10 to 10.999999 and so column 10
            // alone.
            double a = (at - start - aside) * step, b = (at - start + 1 + aside) * step - 1e-6;
            // Mirrors the range within the part that is shown: of 64 columns, column 10 becomes
            // column 53. The pair is built from the old values of both before either is assigned.
            if (isFlipped) std::tie(a, b) = std::pair((end - first) - b, (end - first) - a - 1e-6);
            // floor and not a plain cast, which would round towards zero and turn -0.5 into 0
            // instead of -1.
            const LONG low = first + LONG(std::floor(a)) - reach, high = first + LONG(std::floor(b)) + reach;
            // Limited to the whole film and not to the part asked for, since filters may read a
            // little beyond that part, but there is nothing beyond the film.
            return std::pair(std::clamp(low, LONG(0), sides - 1), std::clamp(high, LONG(0), sides - 1));
          };
          const auto [x0, x1] = span(x, to.left, width, from.left, from.right, kFilmWidth,
                                     wish.effects.dwDDFX & DDOVERFX_MIRRORLEFTRIGHT);
          const auto [y0, y1] =
              span(y, to.top, height, from.top, from.bottom, kFilmHeight, wish.effects.dwDDFX & DDOVERFX_MIRRORUPDOWN);
          bool hasKey = false, hasOthers = false, isInside = true;
          // The range of each channel over the pixels that count, starting inverted so that the
          // first one sets both ends.
          int32_t low[3] = {255, 255, 255}, high[3] = {}, widest = 0;
          for (LONG sy = y0; sy <= y1; ++sy)
            for (LONG sx = x0; sx <= x1; ++sx) {
              const uint32_t colour = colours[sy * kFilmWidth + sx];
              hasKey = hasKey || isLikeKey(colour);
              // This compares exactly and hasKey roughly, so a colour that nearly equals the key's
              // counts for both, and the pixel may then be hidden or shown.
              hasOthers = hasOthers || colour != colours[0];
              for (uint32_t k = 0; k < 3; ++k) {
                low[k] = std::min<int32_t>(low[k], colour >> 8 * k & 0xFF);
                high[k] = std::max<int32_t>(high[k], colour >> 8 * k & 0xFF);
                // The ranges only grow, so after the last pixel this is the width of the widest
                // channel.
                widest = std::max(widest, high[k] - low[k]);
              }
            }
          // At edges filters overshoot, and light and colours don't change at the same place.
          const int32_t tolerance = (isExact ? 0 : 5 + widest / 4) + lost;
          // If a channel runs from 40 to 200 among the pixels in reach and is the widest, the
          // tolerance is 5 + 160 / 4 = 45, and anything from -5 to 245 passes. Within a block of
          // one colour it is just 5.
          for (uint32_t k = 0; k < 3; ++k) {
            const int32_t channel = shown >> 8 * k & 0xFF;
            isInside = isInside && channel >= low[k] - tolerance && channel <= high[k] + tolerance;
          }
          // Where the film's key is in reach, the desktop may show through. The film's own colours
          // are right there only if another colour is in reach too, so the middle of the key's
          // block has to show the desktop.
          const bool isKeyed = wish.flags & DDOVER_KEYSRCOVERRIDE && hasKey;
          isRight = isKeyed ? isRight || (hasOthers && isInside) : isInside;
        }
      }
      if (isRight) continue;
      // Only the first wrong pixel is told, as its colour and its place on the desktop. An empty
      // text means that the whole picture is right.
      std::ostringstream text;
      text << std::hex << shown << " at " << std::dec << x << ", " << y;
      return text.str();
    }
    return "";
  }

  // Columns of the key's colour.
  static bool isKey(LONG x) { return x / 8 % 2; }
  // Stripes of eight columns over the whole width of the screen, however many outputs it spans:
  // columns 0 to 7 get the colour, 8 to 15 the key, and so on. Difference relies on just this
  // pattern through isKey.
  void DrawDesktop(uint32_t colour, uint32_t key) {
    for (LONG x = 0; x < screen->Size().cx; x += 8)
      ASSERT_EQ(screen->Fill({x, 0, x + 8, kHeight}, isKey(x) ? key : colour), DD_OK);
  }

  // The same seed gives the same films, places and order of blanks, so a failure can be repeated.
  std::mt19937 random{5 + Given("SEED")};
  std::optional<host::Process> process;
  std::unique_ptr<Session> session;
  std::unique_ptr<host::DirectDraw> directDraw;
  std::shared_ptr<host::DrawSurface> screen, film;
  // One colour for each pixel of the film, row by row, with red on top. The first is the key's.
  // Difference reads this and not the film, so a test that writes a film without MakeFilm fills
  // it, too.
  std::vector<uint32_t> colours;
  // In the form that a request or SetKey takes: a pixel of the film's format, or y, u and v packed
  // together.
  DWORD keyPixel = 0;
  bool hasOverlays = true, isCoarse = false;  // for Start: what the units are
  uint32_t heads = 1;
  bool isUpsideDown = false;  // how the desktop is mirrored
  int32_t lost = 0;  // of a channel, where films are drawn in pixels of fewer bits
};

}  // namespace

// For each depth of the desktop and each format, twelve requests, with what they use chosen by i:
// 0, 4 and 8 aren't scaled, 1, 4 and 10 may be mirrored, 2 and 8 have a key on the desktop, 4 and
// 10 one in the film, and 7 is a fixed case.
TEST_F(Overlays, ShowEveryFormatAndSize) {
  for (const DWORD bits : {32, 16, 8}) {
    ASSERT_NO_FATAL_FAILURE(Start(bits));
    // The key as the desktop's pixels have it: an index of the palette with 8 bits, else full red
    // and blue in the form of the depth.
    const uint32_t key = bits == 8 ? 12 : bits == 16 ? 0xF81F : 0xFF00FF;
    ASSERT_NO_FATAL_FAILURE(DrawDesktop(bits == 8 ? 3 : 0x1234, key));
    const std::vector<uint32_t> desktop = Look();
    for (const DDPIXELFORMAT& format : kFormats) {
      ASSERT_NO_FATAL_FAILURE(MakeFilm(format));
      for (int i = 0; i < 12; ++i) {
        Wish wish;
        if (i % 4) {
          // Both ends can occur. `least` may be negative: the sum is then taken as an unsigned
          // number, and the cast brings the negative value back.
          const auto side = [&](LONG least, LONG most) { return LONG(least + random() % (most - least + 1)); };
          // Doubled, so that edges fall between the pairs of columns and rows that share colours
          // in coded formats.
          const LONG left = side(0, 8) * 2, top = side(0, 6) * 2;
          // At least 16 and at most what is left of the film: with `left` = 16 the width is 16 to
          // 48, and the right edge stays within 64.
          wish.from = {left, top, left + side(8, (kFilmWidth - left) / 2) * 2,
                       top + side(8, (kFilmHeight - top) / 2) * 2};
          // Places may begin beyond the left and upper edges and end beyond the others. One that
          // starts at -40 and is 12 wide isn't seen at all, and then the desktop has to be whole.
          const LONG x = side(-40, kWidth - 20), y = side(-30, kHeight - 20);
          // Values in braces are worked out from left to right, so the order of the random numbers
          // doesn't depend on the compiler.
          wish.to = {x, y, x + side(12, 200), y + side(12, 120)};
        } else {
          const LONG x = LONG(random() % kWidth) - 30, y = LONG(random() % kHeight) - 20;
          wish.to = {x, y, x + kFilmWidth, y + kFilmHeight};
        }
        if (i % 3 == 1) {
          wish.flags |= DDOVER_DDFX;
          // The flag for up and down is twice the one for left and right, so the factors 0 to 3
          // give none, either one, or both.
          wish.effects.dwDDFX = random() % 4 * DDOVERFX_MIRRORLEFTRIGHT;
        }
        if (i % 6 == 2) {
          wish.flags |= DDOVER_KEYDESTOVERRIDE;
          wish.effects.dckDestColorkey = {key, key};
        } else if (i % 6 == 4) {
          wish.flags |= DDOVER_KEYSRCOVERRIDE;
          wish.effects.dckSrcColorkey = {keyPixel, keyPixel};
        }
        // Upside down, with a border between colours right behind the last row.
        if (i == 7) {
          // Replaces whatever was chosen above. Rows 0 to 31 are shown, the first two rows of
          // blocks; a unit that starts too far down shows colours of the third row at the top,
          // outside what Difference allows there.
          wish = {{20, 10, 130, 70}, {2, 0, 58, 2 * kBlock}, DDOVER_SHOW | DDOVER_DDFX, {}};
          wish.effects.dwDDFX = DDOVERFX_MIRRORUPDOWN;
        }
        std::ostringstream what;
        what << bits << " bits, film " << &format - kFormats << ", " << i << ": " << wish.from.left << ", "
             << wish.from.top << " - " << wish.from.right << ", " << wish.from.bottom << " to " << wish.to.left << ", "
             << wish.to.top << " - " << wish.to.right << ", " << wish.to.bottom << ", flags " << std::hex << wish.flags
             << ", " << wish.effects.dwDDFX;
        ASSERT_EQ(Show(wish), DD_OK) << what.str();
        ASSERT_EQ(Difference(Look(), desktop, wish), "") << what.str();
      }
      film.reset();
      // Without the film the picture has to be the desktop exactly, so no part of the overlay may
      // stay on.
      ASSERT_EQ(Look(), desktop);
    }
    Stop();
  }
}

// Whatever lay in their memory before.
TEST_F(Overlays, BeginBlack) {
  ASSERT_NO_FATAL_FAILURE(Start());
  // Far from black, so that a film that isn't shown at all can't pass for a black one.
  ASSERT_EQ(screen->Fill({0, 0, kWidth, kHeight}, 0xC0FFEE), DD_OK);
  const RECTL place = {10, 20, 130, 95};
  for (const DDPIXELFORMAT& format : kFormats) {
    // The first round proves that a filled film lights its place. The second fills a film, lets it
    // go and makes one of the same size and format, which is likely to get the same memory with
    // those colours still in it.
    for (const bool isNew : {false, true}) {
      ASSERT_NO_FATAL_FAILURE(MakeFilm(format));
      if (isNew) {
        film.reset();
        film = directDraw->Create(
            {.width = kFilmWidth, .height = kFilmHeight, .format = format, .caps = DDSCAPS_OVERLAY});
        ASSERT_TRUE(film);
      }
      ASSERT_EQ(Show({.to = place}), DD_OK);
      const std::vector<uint32_t> shown = Look();
      // The mask leaves out the lowest three bits of each channel, so 0x070707 counts as black and
      // 0x080000 doesn't. That leaves room for the rounding of coded formats.
      uint32_t lit = 0;
      for (LONG y = place.top; y < place.bottom; ++y)
        for (LONG x = place.left; x < place.right; ++x) lit += (shown[y * kWidth + x] & 0xF8F8F8) != 0;
      // Both ways at once: a new film has no lit pixel, and a filled one has some.
      EXPECT_EQ(lit == 0, isNew) << &format - kFormats << ", " << lit;
      film.reset();
    }
  }
}

// The outputs were set anew while there was no memory for the film's overlay. Its player goes on, and it is shown
// again.
TEST_F(Overlays, ComeBackWhenThereIsMemory) {
  ASSERT_NO_FATAL_FAILURE(Start());
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
  const Wish wish = {{20, 10, 20 + kFilmWidth, 10 + kFilmHeight}};
  const std::vector<uint32_t> desktop = Look();
  ASSERT_EQ(Show(wish), DD_OK);
  CPdev* pdev = session->Pdev();
  uint32_t hidden = 0;
  // Each round refuses the next allocation during the change of mode, so the failure moves through
  // the whole of it, step by step.
  for (uint32_t k = 1; k < 60 && !HasFailure(); ++k) {
    SCOPED_TRACE(k);
    {
      // The driver's configuration is changed under its lock. The block ends the lock before the
      // picture is taken and the player calls again.
      const CDevLockGuard lock(pdev);
      ASSERT_TRUE(DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, FALSE, kConfigModeSet));
      host::RefuseAllocation(k);
      const BOOL isOn = DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, TRUE, kConfigModeSet);
      host::RefuseAllocation(0);
      // If the refusal made the change fail, it has to succeed at the second attempt, now that
      // there is memory. Otherwise the rest of the round would test a dark output.
      ASSERT_TRUE(isOn || DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, TRUE, kConfigModeSet));
    }
    // Counts the rounds in which the film was missing afterwards. Which ones they are depends on
    // the driver's allocations, so the test only asks that there are some.
    hidden += Look() == desktop;
    // The same request as before, which the driver mustn't take for already done while the film is
    // hidden.
    EXPECT_EQ(Show(wish), DD_OK);
    EXPECT_NE(Look(), desktop);
  }
  // If no refusal had hit the overlay, the loop would have proved nothing.
  EXPECT_GT(hidden, 0u);
}

// Over turned desktops each picture takes memory to draw. There was none, and the player asks for the same place again.
TEST_F(Overlays, ShowNewPicturesWhenThereIsMemory) {
  // Without units and with emulation on, the film is drawn into what is shown.
  hasOverlays = false;
  ASSERT_NO_FATAL_FAILURE(Start(32, 1, {kSurfaceTurned, 2}, true));
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
  // The film covers the whole desktop, so the pixel in the middle is the film's however the
  // desktop is turned.
  const Wish wish = {.to = {0, 0, kWidth, kHeight}};
  ASSERT_EQ(Show(wish), DD_OK);
  const auto centre = [&] {
    Await();
    return Look()[kHeight / 2 * kWidth + kWidth / 2];
  };
  uint32_t late = 0;
  for (uint32_t k = 1; k < 10; ++k) {
    // One grey for each round: 0x303030 in the third, 0x909090 in the last. Its bytes are equal,
    // so memset can write whole rows of the film.
    const uint32_t colour = 0x101010 * k;
    host::DrawSurface::Pixels pixels;
    ASSERT_EQ(film->Lock(pixels), DD_OK);
    for (LONG y = 0; y < kFilmHeight; ++y) std::memset(pixels.data + y * pixels.pitch, 0x10 * k, 4 * kFilmWidth);
    // The refusal is on only while the film is unlocked, which is when the new picture is to be
    // drawn.
    host::RefuseAllocation(k);
    // The player isn't told of the lack of memory: unlocking succeeds even if the old picture
    // stays.
    EXPECT_EQ(film->Unlock(), DD_OK);
    host::RefuseAllocation(0);
    // Counts the rounds in which the old picture was still there.
    late += centre() != colour;
    // Place and flags are those of before, yet the missed picture has to be drawn now.
    EXPECT_EQ(Show(wish), DD_OK);
    EXPECT_EQ(centre(), colour) << k;
  }
  EXPECT_GT(late, 0u);
}

// Against a screen that comes to its blanks at any time. Frames are locked or blitted as soon as that is allowed.
TEST_F(Overlays, ShowEveryFrameWholeAndInOrder) {
  // 70 frames are two turns of the colours, so the step from the brightest back to the darkest
  // occurs as well.
  const uint32_t frames = Given("CALLS", 70);
  constexpr uint32_t kColours = 35;  // that take turns
  constexpr RECTL kPlace = {30, 20, 30 + kFilmWidth, 20 + kFilmHeight}, kAll = {0, 0, kFilmWidth, kFilmHeight};
  for (const int kind : {0, 1, 2, 3}) {
    // Bit 0 chooses between Flip and UpdateOverlay for the next frame, and bit 1 between drawing
    // without units and a unit.
    const bool flips = kind & 1, isDrawn = kind & 2;
    ASSERT_NO_FATAL_FAILURE(isDrawn ? StartWithoutUnits() : Start());
    for (const DDPIXELFORMAT& format :
         {host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF), host::CodedFormat(FourCC("YUY2"))}) {
      SCOPED_TRACE(testing::Message() << (flips ? "flips, " : "updates, ") << (isDrawn ? "drawn, " : "")
                                      << format.dwFourCC);
      // Two back buffers beside the front one, so a frame can be written while another is seen and
      // a third waits.
      film = directDraw->Create({.width = kFilmWidth, .height = kFilmHeight, .format = format, .caps = DDSCAPS_OVERLAY,
                                 .backBuffers = 2});
      // A plain surface of the same format. Every fourth frame is written here and blitted from
      // it, so the film's buffers are filled in both ways.
      const auto studio = directDraw->Create({.width = kFilmWidth, .height = kFilmHeight, .format = format});
      ASSERT_TRUE(film && studio);
      // From 20 to 224 in steps of 6. isOf accepts a difference of 3, so a frame can't be taken
      // for the one before or after it.
      const auto lightOf = [](uint32_t frame) { return int32_t(20 + 6 * (frame % kColours)); };
      const auto write = [&](host::DrawSurface& surface, uint32_t frame) {
        if (format.dwFourCC) {
          WriteFilm(surface, [&](LONG, LONG) { return Yuv{lightOf(frame), 128, 128}; });
        } else {
          EXPECT_TRUE(surface.Write(std::vector<uint32_t>(kFilmWidth * kFilmHeight, 0x10101 * lightOf(frame))));
        }
      };
      // Frame 0 goes into the front buffer before the film is shown, so there is no frame of
      // unknown content.
      write(*film, 0);
      ASSERT_EQ(film->UpdateOverlay(*screen, kPlace, kAll), DD_OK);
      // The number of the frame that is on the screen now. The callback alone moves it on.
      uint32_t shown = 0;
      bool isOn = false;  // before its first frame the desktop is seen
      // Runs at every frame that the board shows, also during the driver's calls below. After a
      // failure it stays silent, as one message is enough.
      session->board.OnFrame([&](uint32_t output) {
        if (output || HasFailure()) return;
        const host::Picture picture = session->board.Look(output);
        // The whole film has to have the colour of its corner. A frame that was still being
        // written, or changed halfway down, would show two.
        const uint32_t colour = picture.At(kPlace.left, kPlace.top);
        for (LONG y = kPlace.top; y < kPlace.bottom; ++y)
          for (LONG x = kPlace.left; x < kPlace.right; ++x) ASSERT_EQ(picture.At(x, y), colour) << x << ", " << y;
        const auto isOf = [&](uint32_t frame) {
          const int32_t light = lightOf(frame);
          const uint32_t expected = format.dwFourCC ? ColourOf({light, 128, 128}) : 0x10101 * light;
          return std::abs(int32_t(expected & 0xFF) - int32_t(host::NarrowColour(colour) & 0xFF)) <= 3;
        };
        isOn = isOn || colour;
        // A frame may stay for several blanks. If it isn't the same one, it must be the very next:
        // a skipped frame, or one from before, fails in the check that follows.
        if (!isOn || isOf(shown)) return;
        ++shown;
        ASSERT_TRUE(isOf(shown)) << std::hex << colour << " after frame " << std::dec << shown - 1;
      });
      for (uint32_t frame = 1; frame < frames && !HasFailure(); ++frame) {
        // With Flip it is the first back buffer that gets written. With UpdateOverlay the three
        // take turns by number: frame 1 goes to the first back buffer, 2 to the second, 3 to the
        // front one.
        host::DrawSurface& next = flips || frame % 3 == 1 ? film->Back() : frame % 3 ? film->Back(1) : *film;
        if (frame % 4) {
          write(next, frame);
        } else {
          write(*studio, frame);
          ASSERT_EQ(next.Blt(kAll, *studio, kAll), DD_OK);
        }
        // Blanks come at random before and after the request, so it meets the screen in different
        // states.
        if (random() % 3 == 0) session->board.Blank(0);
        if (flips) {
          ASSERT_EQ(film->Flip(), DD_OK);
        } else {
          // The buffer itself is named as the film to show, without a flip.
          ASSERT_EQ(next.UpdateOverlay(*screen, kPlace, kAll), DD_OK);
        }
        if (random() % 3 == 0) session->board.Blank(0);
        if (random() % 3 == 0) session->heads[0]->Tick();
      }
      // The last frame may still wait for its blank. It has to be seen before the count is
      // checked.
      Await();
      session->board.Blank(0);
      // The callback refers to variables of this loop, so it is taken away before they go.
      session->board.OnFrame({});
      // The callback lets no frame be skipped, so this says that the last one was reached.
      EXPECT_EQ(shown, frames - 1);
      film.reset();
    }
    Stop();
  }
}

TEST_F(Overlays, ShowSingleFields) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const std::vector<uint32_t> desktop = Look();
  // Beside whole films there are ones that lack up to three lines, so that the fields have unequal
  // numbers of lines or the last rows of the planes are shared by fewer.
  constexpr struct { int format; LONG missing; } kFilms[] = {{0, 0}, {0, 1}, {2, 1}, {2, 2}, {3, 0}, {3, 3}};
  for (const auto& [format, missing] : kFilms) {
    const LONG height = kFilmHeight - missing;
    film = directDraw->Create({.width = kFilmWidth,
                               .height = DWORD(height),
                               .format = kFormats[format],
                               .caps = DDSCAPS_OVERLAY,
                               .backBuffers = 1});
    ASSERT_TRUE(film);
    // The upper and the lower half of both fields.
    const Yuv halves[][2] = {{{60, 110, 140}, {180, 140, 110}}, {{100, 150, 120}, {140, 100, 150}}};
    // Gives the two colours of the half that the line lies in, one for each field. The halves
    // differ so that a field taken from the wrong rows of the film is noticed, too.
    const auto halfAt = [&](LONG y) -> const Yuv(&)[2] { return halves[y >= kFilmHeight / 2]; };
    // In planes rows of colours belong to the fields in turn, as lines do.
    const auto at = [&, shared = format ? 2 : 1](LONG, LONG y) {
      const Yuv& colour = halfAt(y)[y / shared & 1];
      return Yuv{halfAt(y)[y & 1].y, colour.u, colour.v};
    };
    // Both buffers get the same content, so after a flip only the choice of the field can change
    // the picture.
    for (host::DrawSurface* surface : {film.get(), &film->Back()}) ASSERT_NO_FATAL_FAILURE(WriteFilm(*surface, at));
    Wish wish = {.to = {10, 10, 110, 90},
                 .from = {0, 0, kFilmWidth, height},
                 .flags = DDOVER_SHOW | DDOVER_BOB | DDOVER_INTERLEAVED};
    // The picture is to look like a film made of one field alone, each half in that field's
    // colour. Lines of the other field that get mixed in fall outside the range.
    const auto expect = [&](uint32_t field) {
      colours.clear();
      for (LONG y = 0; y < kFilmHeight; ++y) colours.insert(colours.end(), kFilmWidth, ColourOf(halfAt(y)[field]));
      EXPECT_EQ(Difference(Look(), desktop, wish), "")
          << "field " << field << " of " << height << " lines, format " << format;
    };
    ASSERT_EQ(Show(wish), DD_OK);
    // Without a flip so far, the even field is the one that is seen.
    expect(0);
    for (const DWORD flag : {DDFLIP_ODD, DDFLIP_EVEN, DDFLIP_ODD}) {
      ASSERT_EQ(film->Flip(flag), DD_OK);
      Await();
      expect(flag == DDFLIP_ODD);
    }
    // The same one, where less of it is seen.
    ASSERT_EQ(film->SetOverlayPosition(*screen, -20, -10), DD_OK);
    // The size stays 100 by 80; only the corner moves, and 20 columns and 10 rows are cut off.
    wish.to = {-20, -10, 80, 70};
    // The last flip asked for the odd field, and moving the film mustn't change that.
    expect(1);
    // Flips that follow each other without Await between them have to be accepted too, and the
    // film is released right after them.
    for (const DWORD flag : {DDFLIP_EVEN, DDFLIP_ODD, DDFLIP_EVEN}) EXPECT_EQ(film->Flip(flag, nullptr, false), DD_OK);
    film.reset();
  }

  // Planes have something else above and below them.
  for (const int format : {2, 3}) {
    film = directDraw->Create({.width = kFilmWidth,
                               .height = kFilmHeight - 1,
                               .format = kFormats[format],
                               .caps = DDSCAPS_OVERLAY,
                               .backBuffers = 1});
    ASSERT_TRUE(film);
    // Colours far from the neutral 128, so that a row of other memory, or of another plane,
    // changes the picture clearly.
    const Yuv colour = {120, 60, 200};
    // With a single colour the range in Difference has no width, which leaves a tolerance of 5
    // wherever a pixel takes its colour from.
    colours.assign(kFilmWidth * kFilmHeight, ColourOf(colour));
    for (host::DrawSurface* surface : {film.get(), &film->Back()})
      ASSERT_NO_FATAL_FAILURE(WriteFilm(*surface, [&](LONG, LONG) { return colour; }));
    // Once at the film's own height of 47 and once enlarged to 90.
    for (const LONG rows : {kFilmHeight - 1, LONG(90)}) {
      const Wish wish = {.to = {10, 4, 10 + kFilmWidth, 4 + rows},
                         .from = {0, 0, kFilmWidth, kFilmHeight - 1},
                         .flags = DDOVER_SHOW | DDOVER_BOB};
      ASSERT_EQ(Show(wish), DD_OK);
      for (const DWORD flag : {DDFLIP_ODD, DDFLIP_EVEN}) {
        ASSERT_EQ(film->Flip(flag), DD_OK);
        Await();
        EXPECT_EQ(Difference(Look(), desktop, wish), "") << "format " << format << ", " << rows << " rows";
      }
    }
    film.reset();
  }
}

// Where the top of a plane comes to lie, something else lies beyond it.
TEST_F(Overlays, ShowSingleFieldsOnTurnedDesktops) {
  // Counted in quarter turns. With one or three the desktop is taller than it is wide, and the
  // place below fits it both ways.
  for (const uint32_t turns : {1, 2, 3}) {
    ASSERT_NO_FATAL_FAILURE(Start(32, 1, {kSurfaceTurned, turns}));
    const std::vector<uint32_t> desktop = Look();
    for (const int format : {2, 3}) {
      film = directDraw->Create({.width = kFilmWidth,
                                 .height = kFilmHeight,
                                 .format = kFormats[format],
                                 .caps = DDSCAPS_OVERLAY,
                                 .backBuffers = 1});
      ASSERT_TRUE(film);
      const Yuv colour = {120, 60, 200};
      for (host::DrawSurface* surface : {film.get(), &film->Back()})
        ASSERT_NO_FATAL_FAILURE(WriteFilm(*surface, [&](LONG, LONG) { return colour; }));
      for (const LONG rows : {kFilmHeight, LONG(90)}) {
        ASSERT_EQ(Show({.to = {10, 4, 10 + kFilmWidth, 4 + rows}, .flags = DDOVER_SHOW | DDOVER_BOB}), DD_OK);
        ASSERT_EQ(film->Flip(DDFLIP_ODD), DD_OK);
        Await();
        const std::vector<uint32_t> shown = Look();
        // Counts the film's pixels instead of looking for their places, because the film lies
        // elsewhere in the picture with each turn.
        LONG right = 0;
        for (size_t i = 0; i < shown.size(); ++i) {
          int32_t most = 0;
          for (const uint32_t k : {0, 8, 16})
            most = std::max(most, std::abs(int32_t(shown[i] >> k & 0xFF) - int32_t(ColourOf(colour) >> k & 0xFF)));
          // A pixel counts if it isn't the desktop's and no channel is more than 5 off the film's
          // only colour.
          right += shown[i] != desktop[i] && most <= 5;
        }
        // 64 * 48 = 3072 or 64 * 90 = 5760. Fewer means that something from outside the planes was
        // shown, or that rows are missing.
        EXPECT_EQ(right, kFilmWidth * rows) << turns << " turns, format " << format;
      }
      film.reset();
    }
    Stop();
  }
}

TEST_F(Overlays, TellInterlacedOutputsWhichLinesAreTheirs) {
  ASSERT_NO_FATAL_FAILURE(Start());
  // Changes the timing that the driver reads for pipe 0, before the film is made and shown.
  session->miniport.Shared().pipeTimings[0].scanFlags = 1;
  film = directDraw->Create(
      {.width = kFilmWidth, .height = kFilmHeight, .format = kFormats[0], .caps = DDSCAPS_OVERLAY, .backBuffers = 1});
  ASSERT_TRUE(film);
  host::Board& board = session->board;
  const uint32_t pipe = OverlayPipe(0);
  // Also of a film that stands, when it is shown elsewhere or moved.
  for (const LONG top : {10, 11, 12, 15, 16}) {
    // The first three places are asked for with UpdateOverlay, and the last two only move the
    // film. Both ways have to set the lines anew.
    ASSERT_EQ(top < 15 ? Show({.to = {10, top, 110, top + 80}}) : film->SetOverlayPosition(*screen, 10, top), DD_OK);
    Await();
    EXPECT_TRUE(board.Load(OverlayLines(0)) & kOverlayInterlaced);
    // The pipe has several buffers, each with an address register of its own. The control register
    // tells which one is shown, and that one's address carries the bit for the field.
    const uint32_t buffer = (board.Load(PipeControl(pipe)) & kPipeShown) >> kPipeShownShift;
    // The bit follows the line where the film begins: set for 10, 12 and 16, clear for 11 and 15.
    EXPECT_EQ(board.Load(PipeStartAddress(pipe, buffer)) & kPipeFieldParity, top % 2 ? 0 : kPipeFieldParity) << top;
  }
}

// One part of the desktop on each output.
TEST_F(Overlays, CoverSeveralOutputs) {
  for (const uint32_t outputs : {2, 3}) {
    SCOPED_TRACE(testing::Message() << outputs << " outputs");
    ASSERT_NO_FATAL_FAILURE(Start(32, outputs));
    ASSERT_NO_FATAL_FAILURE(Widen(32, outputs));
    ASSERT_NO_FATAL_FAILURE(DrawDesktop(0x1234, 0xFF00FF));
    std::vector<std::vector<uint32_t>> desktop;
    // How each output looks without the film, for the comparison with the film and for the check
    // after it is gone.
    for (uint32_t output = 0; output < outputs; ++output) desktop.push_back(Look(output));
    if (outputs == 3) {
      // The third one needs the pipe that would be the first one's overlay.
      HRESULT why = DD_OK;
      EXPECT_FALSE(
          directDraw->Create({.width = 64, .height = 48, .format = kFormats[0], .caps = DDSCAPS_OVERLAY}, &why));
      EXPECT_EQ(why, DDERR_NOOVERLAYHW);
    } else {
      ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
      // The border between the outputs is at column 160. From 80, 100, 130 and 90 the film, 90
      // columns wide, lies on both outputs; from 200 it is on the second alone.
      for (const LONG left : {80, 100, 130, 200, 90}) {
        Wish wish = {.to = {left, 10, left + 90, 90}};
        // Keys have to work on both sides of the border: the desktop's at the first place, the
        // film's at the last.
        if (left == 80) {
          wish.flags |= DDOVER_KEYDESTOVERRIDE;
          wish.effects.dckDestColorkey = {0xFF00FF, 0xFF00FF};
        } else if (left == 90) {
          wish.flags |= DDOVER_KEYSRCOVERRIDE;
          wish.effects.dckSrcColorkey = {keyPixel, keyPixel};
        }
        // Moves what was shown at 100. The size stays, so the picture has to be that of a request
        // for the new place.
        if (left == 130) EXPECT_EQ(film->SetOverlayPosition(*screen, left, 10), DD_OK);
        else ASSERT_EQ(Show(wish), DD_OK);
        for (uint32_t output = 0; output < outputs; ++output)
          ASSERT_EQ(Difference(Look(output), desktop[output], wish, output * kWidth), "")
              << left << ", output " << output;
      }
      film.reset();
    }
    for (uint32_t output = 0; output < outputs; ++output) EXPECT_EQ(Look(output), desktop[output]) << output;
    Stop();
  }
}

// Films that the unit shows as they lie in memory.
TEST_F(Overlays, RefuseWhatTheUnitCannotDo) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const std::vector<uint32_t> desktop = Look();
  // With DDSCAPS_LIVEVIDEO the unit reads the film itself, so it has to manage the scaling that is
  // asked for.
  ASSERT_NO_FATAL_FAILURE(MakeFilm(host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF), DDSCAPS_OVERLAY | DDSCAPS_LIVEVIDEO));
  const Wish shown = {.to = {10, 10, 10 + kFilmWidth, 10 + kFilmHeight}};
  ASSERT_EQ(Show(shown), DD_OK);
  EXPECT_EQ(Difference(Look(), desktop, shown), "");
  // Much lower, or much narrower, than the film. The unit can't shrink it so far.
  for (const RECTL& to : {RECTL{10, 10, 10 + kFilmWidth, 20}, RECTL{10, 10, 30, 10 + kFilmHeight}}) {
    // Asked twice, since a request that was refused mustn't be remembered as the one in force and
    // then be accepted.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Show({.to = to}), DDERR_NOOVERLAYHW);
    // A refusal leaves the film as it was shown before.
    EXPECT_EQ(Difference(Look(), desktop, shown), "");
  }
  // Enlarging is possible for such a film: twice as wide, at the same height.
  const Wish wide = {.to = {10, 10, 10 + 2 * kFilmWidth, 10 + kFilmHeight}};
  EXPECT_EQ(Show(wide), DD_OK);
  EXPECT_EQ(Difference(Look(), desktop, wide), "");
  HRESULT why = DD_OK;
  // While a live film exists no further overlay is given. Beside ordinary films one can be made,
  // as the next test does.
  EXPECT_FALSE(directDraw->Create({.width = 64, .height = 48, .format = kFormats[0], .caps = DDSCAPS_OVERLAY}, &why));
}

TEST_F(Overlays, AnswerRequestsThatNoProgramMakes) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
  const std::shared_ptr<host::DrawSurface> other =
      directDraw->Create({.width = 64, .height = 48, .format = kFormats[0], .caps = DDSCAPS_OVERLAY});
  const std::shared_ptr<host::DrawSurface> plain = directDraw->Create({.width = 64, .height = 48});
  ASSERT_TRUE(other && plain);
  const std::shared_ptr<host::DrawSurface> chain =
      directDraw->Create({.width = 64, .height = 48, .format = kFormats[0], .caps = DDSCAPS_OVERLAY, .backBuffers = 1});
  ASSERT_TRUE(chain);
  const Wish wish = {.to = {10, 10, 100, 90}};
  ASSERT_EQ(Show(wish), DD_OK);
  // Flipping an overlay that was never shown succeeds and mustn't touch the one that is seen,
  // which is checked further down.
  EXPECT_EQ(chain->Flip(), DD_OK);  // unseen
  {
    // Overlays belong to one process at a time. The stranger's DirectDraw is declared after its
    // process, so it goes first.
    host::Process stranger;
    host::DirectDraw strangers(*session->heads[0], stranger);
    HRESULT why = DD_OK;
    EXPECT_FALSE(strangers.Create({.width = 64, .height = 48, .format = kFormats[0], .caps = DDSCAPS_OVERLAY}, &why));
    EXPECT_EQ(why, DDERR_NOOVERLAYHW);
  }
  // The requests below bypass the runtime, so the calls themselves have to be placed in the
  // player's process.
  const host::InProcess inProcess(*process);
  // Builds the request by hand and gives it straight to the device, with rectangles and surfaces
  // as they are. Whatever it holds, the driver has to report it as handled and put its answer into
  // ddRVal.
  const auto ask = [&](DD_SURFACE_LOCAL* surface, const RECTL& to, const RECTL& from, DWORD flags) {
    DD_UPDATEOVERLAYDATA update = {};
    update.lpDDSrcSurface = surface;
    update.lpDDDestSurface = screen->Local();
    update.rDest = to;
    update.rSrc = from;
    update.dwFlags = flags;
    EXPECT_EQ(session->heads[0]->DrawDevice()->Ask(update), DDHAL_DRIVER_HANDLED);
    return update.ddRVal;
  };
  constexpr RECTL kAll = {0, 0, kFilmWidth, kFilmHeight}, kPlace = {10, 10, 100, 90};
  constexpr LONG kFar = 0x7FFFFFFF;
  // In turn a rectangle without width, one with its edges reversed, one whose width doesn't fit a
  // LONG, and one at the far end of the range. The third is 2 * 0x7FFFFFFF wide, which would come
  // out as -2 in 32 bits. Each is tried as the place and as the part of the film.
  for (const RECTL& r :
       {RECTL{5, 5, 5, 20}, RECTL{20, 20, 5, 5}, RECTL{-kFar, 0, kFar, 20}, RECTL{kFar - 2, kFar - 2, kFar, kFar}}) {
    EXPECT_EQ(ask(film->Local(), r, kAll, DDOVER_SHOW), DDERR_NOOVERLAYHW);
    EXPECT_EQ(ask(film->Local(), kPlace, r, DDOVER_SHOW), DDERR_NOOVERLAYHW);
  }
  // The rectangle is sound in itself but lies beyond the film's 64 columns.
  EXPECT_EQ(ask(film->Local(), kPlace, {70, 0, 80, 10}, DDOVER_SHOW), DDERR_NOOVERLAYHW);
  // The unit is taken by the film that is shown, so a second one has to wait until that is hidden.
  EXPECT_EQ(ask(other->Local(), kPlace, kAll, DDOVER_SHOW), DDERR_NOOVERLAYHW);
  EXPECT_EQ(ask(plain->Local(), kPlace, kAll, DDOVER_SHOW), DDERR_NOOVERLAYHW);
  EXPECT_EQ(ask(nullptr, kPlace, kAll, DDOVER_SHOW), DDERR_NOOVERLAYHW);
  // Hiding what isn't shown is no error, and the empty rectangles don't matter for it.
  EXPECT_EQ(ask(other->Local(), {}, {}, DDOVER_HIDE), DD_OK);
  // This gets another answer than a lack of hardware: the flag itself isn't supported.
  EXPECT_EQ(ask(film->Local(), kPlace, kAll, DDOVER_SHOW | DDOVER_ALPHASRC), E_INVALIDARG);
  // A key for a film that isn't seen is accepted, but the one that is seen must not get it.
  EXPECT_EQ(other->SetKey(DDCKEY_DESTOVERLAY, {0x123456, 0x123456}), DD_OK);
  // After all these requests the film still has to be as the first one placed it.
  EXPECT_EQ(Difference(Look(), desktop, wish), "");
  // Very small places and parts are allowed, so the factors for scaling become extreme: 64 columns
  // on 1, and 1 column on 90. The test asks that they are accepted and survive a blank, not how
  // they look.
  for (LONG width = 1; width <= 3; ++width) {
    EXPECT_EQ(ask(film->Local(), {10, 10, 10 + width, 10 + width}, kAll, DDOVER_SHOW), DD_OK);
    EXPECT_EQ(ask(film->Local(), kPlace, {10, 10, 10 + width, 10 + width}, DDOVER_SHOW), DD_OK);
    Look();
  }
}

TEST_F(Overlays, TakeControlsOfColours) {
  for (const int kind : {0, 1, 2, 3}) {
    // Bit 0 chooses a coded film and bit 1 drawing without units, as colours are adjusted
    // differently in each case.
    const bool isCoded = kind & 1, isDrawn = kind & 2;
    ASSERT_NO_FATAL_FAILURE(isDrawn ? StartWithoutUnits() : Start());
    ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[isCoded ? 2 : 4]));
    ASSERT_EQ(Show({.to = {0, 0, kFilmWidth, kFilmHeight}}), DD_OK);
    // The pixel at 8, 8 is in the middle of the first block, so filters take nothing from another
    // colour.
    const auto look = [&] { return Look()[8 * kWidth + 8]; };
    const auto channel = [](uint32_t colour, uint32_t k) { return int32_t(colour >> 8 * k & 0xFF); };
    const uint32_t plain = look();
    DDCOLORCONTROL controls = {};
    ASSERT_EQ(film->GetColours(controls), DD_OK);
    EXPECT_EQ(controls.lGamma, 1);
    // Kept as the driver reports them, to go back to after each trial. With them the first colour
    // has to come back exactly.
    const DDCOLORCONTROL neutral = controls;
    // dwFlags tells which fields count. The others keep old values in this structure and mustn't
    // be applied.
    controls.dwFlags = DDCOLOR_SATURATION;
    controls.lSaturation = 0;
    ASSERT_EQ(film->SetColours(controls), DD_OK);
    const uint32_t grey = look();
    // Without saturation the three channels are nearly equal, so each is compared with the next
    // one.
    for (uint32_t k : {0, 1})
      EXPECT_NEAR(channel(grey, k), channel(grey, k + 1), 5) << std::hex << plain << ", " << grey;
    controls.dwFlags = DDCOLOR_CONTRAST;
    controls.lContrast = 0;
    ASSERT_EQ(film->SetColours(controls), DD_OK);
    // Without contrast, nothing but black is left.
    for (uint32_t k : {0, 1, 2}) EXPECT_LE(channel(look(), k), 5);
    ASSERT_EQ(film->SetColours(neutral), DD_OK);
    EXPECT_EQ(look(), plain);
    controls.dwFlags = DDCOLOR_GAMMA;
    controls.lGamma = 200;
    ASSERT_EQ(film->SetColours(controls), DD_OK);
    const int rounding = isDrawn ? 8 : 4;  // of dark colours
    // A gamma of 200 takes the square root: a channel of 64 becomes sqrt(64 / 255) * 255, about
    // 128. Contrast and saturation are still 0 in `controls`, but without their flags they have no
    // effect.
    for (uint32_t k : {0, 1, 2}) EXPECT_NEAR(channel(look(), k), std::sqrt(channel(plain, k) / 255.0) * 255, rounding);
    ASSERT_EQ(film->GetColours(controls), DD_OK);
    EXPECT_EQ(controls.lGamma, 200);
    ASSERT_EQ(film->SetColours(neutral), DD_OK);
    EXPECT_EQ(look(), plain);
    // The board's utilities set those of all films.
    CPdev* pdev = session->Pdev();
    {
      // The driver's own function is called here and not a request, so the test takes the lock
      // that goes with it.
      const CDevLockGuard lock(pdev);
      ColorAdjustBlock dark = kNeutralColours;
      dark.contrast = dark.saturation = 0;
      ASSERT_TRUE(ColorAdjustSet(pdev, 3, dark));
    }
    for (uint32_t k : {0, 1, 2}) EXPECT_LE(channel(look(), k), 5);
    // The player sees what was set for the board, and not its own earlier values.
    ASSERT_EQ(film->GetColours(controls), DD_OK);
    EXPECT_EQ(controls.lContrast, 0);
    // What a player sets isn't for the next one's film.
    ASSERT_EQ(film->SetColours(neutral), DD_OK);
    film.reset();
    ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[isCoded ? 2 : 4]));
    ASSERT_EQ(Show({.to = {0, 0, kFilmWidth, kFilmHeight}}), DD_OK);
    // The film before was set back to neutral by its player alone, so the new one begins with the
    // dark settings of the board.
    for (uint32_t k : {0, 1, 2}) EXPECT_LE(channel(look(), k), 5);
    Stop();
  }
}

// The key of the film, or of the desktop's surface.
TEST_F(Overlays, TakeKeysOfSurfaces) {
  ASSERT_NO_FATAL_FAILURE(Start());
  constexpr DWORD kDesktopKey = 0xFF00FF;
  ASSERT_NO_FATAL_FAILURE(DrawDesktop(0x1234, kDesktopKey));
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
  // Written into the surfaces' own structures, where the driver finds a key when the request
  // carries none.
  film->Local()->ddckCKSrcOverlay = {keyPixel, keyPixel};
  screen->Local()->ddckCKDestOverlay = {kDesktopKey, kDesktopKey};
  Wish wish = {.to = {20, 10, 20 + kFilmWidth, 10 + kFilmHeight}};
  std::vector<uint32_t> plain;
  // First the flag that is sent, which refers to a surface's key, and then the one that tells
  // Difference to expect the same result. Difference knows only the flags with a key in the
  // request.
  const std::pair<DWORD, DWORD> flags[] = {
      {0, 0}, {DDOVER_KEYSRC, DDOVER_KEYSRCOVERRIDE}, {DDOVER_KEYDEST, DDOVER_KEYDESTOVERRIDE}};
  for (const auto& [flag, asIfNamed] : flags) {
    wish.flags = DDOVER_SHOW | flag;
    ASSERT_EQ(Show(wish), DD_OK);
    const std::vector<uint32_t> shown = Look();
    wish.flags = DDOVER_SHOW | asIfNamed;
    EXPECT_EQ(Difference(shown, desktop, wish), "") << flag;
    // A key that was ignored would give the picture without a key. In the first round `plain` is
    // still empty, so the comparison is false there as well.
    EXPECT_EQ(shown == plain, false) << flag;
    if (!flag) plain = shown;
  }
}

TEST_F(Overlays, LeaveNothingWhenSomethingIsRefused) {
  // 0 plays with a unit, 1 with a film that flips itself, and 2 without units.
  for (const int kind : {0, 1, 2}) {
    const DWORD flipsItself = kind == 1 ? DWORD{DDOVER_AUTOFLIP} : 0;
    ASSERT_NO_FATAL_FAILURE(kind == 2 ? StartWithoutUnits() : Start());
    const std::vector<uint32_t> desktop = Look();
    // A player's whole life: create, show, flip, set colours, release. It goes on after a failure,
    // as programs do, and returns whether creating, showing and flipping worked.
    const auto play = [&] {
      film = directDraw->Create({.width = kFilmWidth,
                                 .height = kFilmHeight,
                                 .format = kFormats[0],
                                 .caps = DDSCAPS_OVERLAY,
                                 .backBuffers = 1});
      if (!film) return false;
      DDCOLORCONTROL controls = {};
      controls.dwFlags = DDCOLOR_HUE;
      controls.lHue = 20;
      bool isDone = Show({.to = {10, 10, 110, 90},
                          .flags = DDOVER_SHOW | DDOVER_BOB | DDOVER_INTERLEAVED | flipsItself}) == DD_OK;
      // The flip comes first in the condition, so it is tried even if showing failed.
      isDone = film->Flip(DDFLIP_ODD) == DD_OK && isDone;
      film->SetColours(controls);
      film.reset();
      return isDone;
    };
    for (const bool areRequests : {false, true}) {
      // The k-th allocation or request is refused, with k rising until a run gets through without
      // one, so each step fails once.
      for (uint32_t k = 1; k < 200; ++k) {
        SCOPED_TRACE(testing::Message() << (areRequests ? "request " : "allocation ") << k);
        if (areRequests) session->miniport.RefuseRequest(k);
        else host::RefuseAllocation(k);
        const uint32_t asked = host::AllocationsAsked();
        play();
        // If a run asks for 12 allocations, the round with k = 13 refuses none, and 12 < 13 ends
        // the loop. For requests the miniport tells whether it refused any.
        const bool isOver = areRequests ? !session->miniport.HasRefused() : host::AllocationsAsked() - asked < k;
        // Both are switched off before the picture is taken, so that only the player's run meets
        // the failure.
        host::RefuseAllocation(0);
        session->miniport.RefuseRequest(0);
        ASSERT_EQ(Look(), desktop);
        // The guard is needed while a film flips itself. Once the film is gone, also after a
        // failure halfway, it must be off again.
        ASSERT_FALSE(session->Pdev()->context2d.useAccessGuard);
        if (isOver) break;
        // The loop has to end because nothing was left to refuse, not because k ran out.
        ASSERT_LT(k, 199u);
      }
      // After all the failures the same player still has to succeed.
      EXPECT_TRUE(play());
    }
    Stop();
  }
}

TEST_F(Overlays, MoveInAndOutOfTheDesktop) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
  ASSERT_EQ(Show({.to = {0, 0, 90, 70}}), DD_OK);
  // Within the desktop, cut at the left and the top, cut at the right and the bottom, wholly
  // outside, and back, the last time to an odd column and row.
  for (const POINTL& at : {POINTL{10, 5}, {-20, -10}, {30, 20}, {100, 60}, {200, 10}, {40, 10}, {41, 11}}) {
    ASSERT_EQ(film->SetOverlayPosition(*screen, at.x, at.y), DD_OK);
    EXPECT_EQ(Difference(Look(), desktop, {.to = {at.x, at.y, at.x + 90, at.y + 70}}), "") << at.x << ", " << at.y;
  }
  // Until its last picture is shown, others can draw.
  ASSERT_TRUE(film->Write(film->Read()));
  uint32_t framesOfOthers = 0;
  // Counts the frames at which nobody holds the driver's lock. If the driver waited for the blank
  // with the lock held, there would be none.
  session->board.OnFrame([&](uint32_t) { framesOfOthers += !session->Pdev()->adapter->lockFlag; });
  ASSERT_EQ(Show({.to = {0, 0, 90, 70}}), DD_OK);
  session->board.OnFrame({});
  EXPECT_GE(framesOfOthers, 1u);
}

// The unit reads the film itself, and less of it where less is seen.
TEST_F(Overlays, MoveLiveFilms) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4], DDSCAPS_OVERLAY | DDSCAPS_LIVEVIDEO));
  // Once at the film's own height and once at twice that, because the part to read has to be
  // worked out through the scale.
  for (const LONG lines : {1, 2})
    for (const POINTL& at : {POINTL{10, 6}, {-20, -10}, {120, 30}, {30, 80}, {-30, 70}, {110, -24}}) {
      const Wish wish = {.to = {at.x, at.y, at.x + kFilmWidth, at.y + lines * kFilmHeight}};
      ASSERT_EQ(Show(wish), DD_OK);
      EXPECT_EQ(Difference(Look(), desktop, wish), "") << at.x << ", " << at.y << ", " << lines;
    }
}

TEST_F(Overlays, FollowTheirOutputToAnotherPipe) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
  const Wish wish = {.to = {10, 10, 110, 90}};
  ASSERT_EQ(Show(wish), DD_OK);
  EXPECT_EQ(Difference(Look(), desktop, wish), "");
  DDCOLORCONTROL controls = {};
  controls.dwFlags = DDCOLOR_CONTRAST;
  controls.lContrast = 5000;
  ASSERT_EQ(film->SetColours(controls), DD_OK);
  const std::vector<uint32_t> dimmed = Look();
  // With this contrast the film no longer looks like `colours`. So when `dimmed` comes back on
  // another pipe, the settings have come along with the film.
  EXPECT_NE(Difference(dimmed, desktop, wish), "");
  host::Board& board = session->board;
  OutputPlace& place = session->miniport.Shared().headRecords[0].outputs.outputs[0];
  // Pipe 3 gives the film no unit, and from there it goes back to 0. The second 0 is a notice
  // without a change, which must leave the film alone.
  for (const uint32_t pipe : {1, 3, 0, 0}) {
    SCOPED_TRACE(testing::Message() << "pipe " << pipe);
    // Does what a change of the layout does to the hardware: the new pipe gets the old one's
    // address, surface and mode and is enabled before the old one is turned off. The record that
    // the driver reads comes last.
    if (const uint32_t old = place.pipe; old != pipe) {
      board.Store(PipeStartAddress(pipe, 0), board.Load(PipeStartAddress(old, 0)));
      board.Store(PipeSurface(pipe), board.Load(PipeSurface(old)));
      board.Display().SetMode(pipe, {kWidth, kHeight});
      board.Display().Connect(0, pipe);
      board.Store(PipeControl(pipe), kPipeEnable);
      board.Store(PipeControl(old), 0);
      place.pipe = pipe;
    }
    {
      const CDevLockGuard lock(session->Pdev());
      // The notice makes the driver look up the pipes again. It is sent under the lock, after
      // registers and record agree.
      NotifyBroadcast(session->Pdev()->notifyList, kEventLayoutChanged);
    }
    // Blanks are asked for by pipe and pictures by output, and the two numbers differ here. The
    // fixture's Look uses one number for both, so it won't do.
    board.Blank(pipe);
    board.Blank(pipe);
    std::vector<uint32_t> picture = board.Look(0).pixels;
    for (uint32_t& pixel : picture) pixel = host::NarrowColour(pixel);
    // The film is back on a pipe with a unit before the player asks again; on pipe 3 the desktop
    // is seen without it.
    EXPECT_TRUE(picture == (pipe == 3 ? desktop : dimmed));
    EXPECT_EQ(Show(wish), pipe == 3 ? DDERR_NOOVERLAYHW : DD_OK);
  }
}

// Nobody says when a film of this kind has changed, and the desktop is drawn meanwhile.
TEST_F(Overlays, ShowWhatIsWrittenWhileTheyAreLocked) {
  ASSERT_NO_FATAL_FAILURE(Start());
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
  const Wish wish = {.to = {10, 10, 110, 90}, .flags = DDOVER_SHOW | DDOVER_AUTOFLIP};
  ASSERT_EQ(Show(wish), DD_OK);
  EXPECT_TRUE(session->Pdev()->context2d.useAccessGuard);  // or the miniport would draw amid the desktop's drawing
  host::DrawSurface::Pixels pixels;
  ASSERT_EQ(film->Lock(pixels), DD_OK);
  // Draws as the engine does, into the surface of the desktop, while the film stays locked.
  host::Canvas desktop(*session->heads[0]->Surface());
  for (uint32_t light = 40; light < 240; light += 20) {
    for (LONG y = 0; y < kFilmHeight; ++y)
      for (LONG x = 0; x < kFilmWidth; ++x) {
        // In this format each pixel has a byte of light followed by one of colour. 128 is neutral,
        // so the film is grey.
        pixels.data[y * pixels.pitch + 2 * x] = light;
        pixels.data[y * pixels.pitch + 2 * x + 1] = 128;
      }
    colours.assign(kFilmWidth * kFilmHeight, ColourOf({int32_t(light), 128, 128}));
    host::Brush brush(0x10101 * light);
    ASSERT_TRUE(desktop.Fill({0, 0, kWidth, kHeight}, brush));
    // Lets the board carry out the drawing before blanks are counted.
    session->board.Run();
    // Within three blanks the film's new content has to appear, though the player made no call
    // after writing it.
    for (int blank = 0; blank < 3; ++blank) session->board.Blank(0);
    ASSERT_EQ(Difference(Look(), std::vector<uint32_t>(kWidth * kHeight, 0x10101 * light), wish), "") << light;
    // Who locks it for each frame gets it at once.
    EXPECT_EQ(film->Unlock(), DD_OK);
    for (int blank = 0; blank < 3; ++blank) Look();
    // The last argument says not to wait, so a lock that is still held up by the driver's own
    // copying would fail here.
    ASSERT_EQ(film->Lock(pixels, nullptr, 0, false), DD_OK) << light;
  }
  EXPECT_EQ(film->Unlock(), DD_OK);
  // So does who flips it.
  film = directDraw->Create(
      {.width = kFilmWidth, .height = kFilmHeight, .format = kFormats[0], .caps = DDSCAPS_OVERLAY, .backBuffers = 1});
  ASSERT_TRUE(film);
  ASSERT_EQ(Show(wish), DD_OK);
  for (int blank = 0; blank < 3; ++blank) Look();
  EXPECT_EQ(film->Flip(0, nullptr, false), DD_OK);
}

TEST_F(Overlays, ShowWhatIsWrittenAlsoAfterARefusal) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
  const Wish plain = {.to = {10, 10, 110, 90}}, wish = {.to = plain.to, .flags = DDOVER_SHOW | DDOVER_AUTOFLIP};
  uint32_t refused = 0;
  // Each round refuses a later request to the miniport, until the film can be shown without
  // meeting the refusal. That last round is checked like the others.
  for (bool isRefused = true; isRefused && refused < 20; refused += isRefused) {
    // Back to a film that doesn't flip itself, so that the switch is made anew in each round.
    ASSERT_EQ(Show(plain), DD_OK);
    session->miniport.RefuseRequest(refused + 1);
    isRefused = Show(wish) != DD_OK;
    session->miniport.RefuseRequest(0);
    // After the refusal the same request has to take effect in full, and not be passed over as
    // already in force.
    ASSERT_EQ(Show(wish), DD_OK);
    // Another light in each round, so a picture left from the round before is noticed.
    const auto light = int32_t(60 + 10 * refused);
    host::DrawSurface::Pixels pixels;
    ASSERT_EQ(film->Lock(pixels), DD_OK);
    // Even bytes are light and odd ones colour, so a row has two bytes for each pixel.
    for (LONG y = 0; y < kFilmHeight; ++y)
      for (LONG x = 0; x < 2 * kFilmWidth; ++x) pixels.data[y * pixels.pitch + x] = x & 1 ? 128 : light;
    colours.assign(kFilmWidth * kFilmHeight, ColourOf({light, 128, 128}));
    // The film is still locked, so what is seen has got there without any call from the player.
    for (int blank = 0; blank < 3; ++blank) session->board.Blank(0);
    EXPECT_EQ(Difference(Look(), desktop, wish), "") << refused;
    EXPECT_EQ(film->Unlock(), DD_OK);
  }
  // At least one request was refused, or the loop tested nothing.
  EXPECT_GT(refused, 0u);
}

// Where the desktop is shown grey, its key is a grey, too.
TEST_F(Overlays, FindTheirKeyOnGreyDesktops) {
  ASSERT_NO_FATAL_FAILURE(Start(32, 1, {kSurfaceDeeper, 0, 2}));
  ASSERT_NO_FATAL_FAILURE(DrawDesktop(0x204080, 0xFF00FF));
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
  Wish wish = {.to = {20, 10, 20 + kFilmWidth, 10 + kFilmHeight}, .flags = DDOVER_SHOW | DDOVER_KEYDESTOVERRIDE};
  // The key is given as the desktop's pixels have it, in colour, although the output shows neither
  // that colour nor the stripes' other one.
  wish.effects.dckDestColorkey = {0xFF00FF, 0xFF00FF};
  ASSERT_EQ(Show(wish), DD_OK);
  const std::vector<uint32_t> shown = Look();
  EXPECT_EQ(Difference(shown, desktop, wish), "");
  // Difference alone would hardly notice stripes that are missing where both look alike, so the
  // film must also change the picture.
  EXPECT_NE(shown, desktop);
}

// Also where the player moves its film afterwards, and names no key.
TEST_F(Overlays, TakeAnotherKeyWhileTheyAreShown) {
  ASSERT_NO_FATAL_FAILURE(Start());
  // The key here is 0xF800F8, which is inside the range that is set below but equals neither of
  // its ends.
  ASSERT_NO_FATAL_FAILURE(DrawDesktop(0x204080, 0xF800F8));
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
  const Wish plain = {.to = {20, 10, 20 + kFilmWidth, 10 + kFilmHeight}};
  Wish byDesktop = plain, byFilm = plain;
  byDesktop.flags |= DDOVER_KEYDESTOVERRIDE;
  byFilm.flags |= DDOVER_KEYSRCOVERRIDE;
  // Shown without a key at first, so the key arrives while the film is on the screen.
  ASSERT_EQ(Show(plain), DD_OK);
  std::vector<uint32_t> whole = Look();
  EXPECT_EQ(Difference(whole, desktop, plain), "");
  for (const Wish& wish : {byDesktop, byFilm}) {
    const bool isByDesktop = wish.flags == byDesktop.flags;
    // For the desktop a range from 0xF000F0 to 0xFF00FF is named, and for the film a single value.
    const DDCOLORKEY key = isByDesktop ? DDCOLORKEY{0xF000F0, 0xFF00FF} : DDCOLORKEY{keyPixel, keyPixel};
    // Both kinds are set on the film, and nothing else is called before the picture is taken.
    ASSERT_EQ(film->SetKey(isByDesktop ? DDCKEY_DESTOVERLAY : DDCKEY_SRCOVERLAY, key), DD_OK);
    for (const LONG moved : {0, 5}) {
      Wish now = wish;
      now.to.left += moved;
      now.to.right += moved;
      if (moved) {
        // This request has no flag for a key. The one that was set has to stay in force all the
        // same.
        ASSERT_EQ(Show({.to = now.to}), DD_OK);
      }
      const std::vector<uint32_t> shown = Look();
      // `now` carries the flag for the key, which the request didn't, so Difference expects the
      // stripes or the hidden block.
      EXPECT_EQ(Difference(shown, desktop, now), "") << isByDesktop << ", " << moved;
      EXPECT_NE(shown, whole);
    }
    // The next film has none.
    film.reset();
    ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
    // Asked for without a key and at the first place, so a key that was left over would show as
    // holes in the picture.
    ASSERT_EQ(Show(plain), DD_OK);
    whole = Look();
    EXPECT_EQ(Difference(whole, desktop, plain), "");
  }
}

// A player fades its film.
TEST_F(Overlays, LetTheDesktopThrough) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
  Wish wish = {.to = {10, 10, 10 + kFilmWidth, 10 + kFilmHeight}, .flags = DDOVER_SHOW | DDOVER_ALPHADESTCONSTOVERRIDE};
  const auto look = [&](DWORD alpha) {
    // 255 is the film alone, and 128 about half of it and half of the desktop.
    wish.effects.dwAlphaDestConst = alpha;
    EXPECT_EQ(Show(wish), DD_OK);
    return Look();
  };
  const std::vector<uint32_t> whole = look(255), half = look(128);
  EXPECT_EQ(Difference(whole, desktop, wish), "");
  uint32_t wrong = 0;
  for (size_t i = 0; i < half.size(); ++i)
    for (const uint32_t shift : {0, 8, 16}) {
      const auto channel = [shift](uint32_t colour) { return int32_t(colour >> shift & 0xFF); };
      // Twice the mixture is the sum of both pictures: a film of 200 over a desktop of 100 gives
      // 150, and 300 - 200 - 100 = 0. A difference of 4 is left for rounding. Outside the film all
      // three are equal, so the sum is 0 there, too.
      wrong += std::abs(2 * channel(half[i]) - channel(whole[i]) - channel(desktop[i])) > 4;
    }
  EXPECT_EQ(wrong, 0u);
}

// Another film came first, is smaller, and stays longer.
TEST_F(Overlays, HaveAllTheirColumnsAndGo) {
  for (const bool isDrawn : {false, true}) {
    SCOPED_TRACE(isDrawn);
    ASSERT_NO_FATAL_FAILURE(isDrawn ? StartWithoutUnits() : Start());
    const std::vector<uint32_t> desktop = Look();
    auto small = directDraw->Create({.width = 8, .height = 8, .format = kFormats[4], .caps = DDSCAPS_OVERLAY});
    ASSERT_TRUE(small);
    // The first film needs room for only eight columns. What the driver set up for it mustn't
    // limit the larger one.
    ASSERT_EQ(small->UpdateOverlay(*screen, {0, 0, 8, 8}, {0, 0, 8, 8}), DD_OK);
    // Hidden but not released, so it still exists while the other film is shown and let go.
    ASSERT_EQ(small->HideOverlay(*screen), DD_OK);
    ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
    const Wish wish = {.to = {10, 10, 10 + kFilmWidth, 10 + kFilmHeight}};
    ASSERT_EQ(Show(wish), DD_OK);
    EXPECT_EQ(Difference(Look(), desktop, wish), "");
    film.reset();
    // The desktop has to be free although the small film still exists.
    EXPECT_EQ(Look(), desktop);
    // Released before Stop, which takes away the DirectDraw that it belongs to and looks for
    // leftovers.
    small.reset();
    Stop();
  }
}

// From one column to the next the light changes little by little.
TEST_F(Overlays, GrowSmoothly) {
  ASSERT_NO_FATAL_FAILURE(Start());
  // 32 columns in steps of 8 give greys from 0 to 248, a ramp over nearly the whole range.
  constexpr LONG kColumns = 32, kStep = 8;
  film = directDraw->Create({.width = kColumns, .height = kFilmHeight, .format = kFormats[4], .caps = DDSCAPS_OVERLAY});
  ASSERT_TRUE(film);
  for (LONG x = 0; x < kColumns; ++x)
    ASSERT_EQ(film->Fill({x, 0, x + 1, kFilmHeight}, 0x10101 * kStep * x), DD_OK);
  for (const LONG width : {45, 64, 150}) {
    ASSERT_EQ(Show({.to = {5, 10, 5 + width, 90}, .from = {0, 0, kColumns, kFilmHeight}}), DD_OK);
    const std::vector<uint32_t> shown = Look();
    for (LONG x = 0; x < width; ++x)
      ASSERT_NEAR(shown[50 * kWidth + 5 + x] & 0xFF, double(kStep * (kColumns - 1) * x) / (width - 1), 3)
          << x << " of " << width;
  }
}

// Also with an odd width, whose last column has no colours of its own in some formats.
TEST_F(Overlays, KeepTheirColoursAtTheEdge) {
  ASSERT_NO_FATAL_FAILURE(Start());
  // 33 columns have 17 columns of colours, the last of which serves a single column of light.
  constexpr LONG kColumns = 33, kShown = 3 * kColumns;
  for (const DWORD code : {FourCC("YV12"), FourCC("NV12")}) {
    film = directDraw->Create(
        {.width = kColumns, .height = 20, .format = host::CodedFormat(code), .caps = DDSCAPS_OVERLAY});
    ASSERT_TRUE(film);
    // Strong colours, the same everywhere, so neutral values from beyond the edge would show at
    // once.
    WriteFilm(*film, [](LONG, LONG) { return Yuv{128, 200, 60}; });
    ASSERT_EQ(Show({.to = {0, 0, kShown, 60}, .from = {0, 0, kColumns, 20}}), DD_OK);
    const std::vector<uint32_t> shown = Look();
    // The last column shown is compared with the first one, in the row through the middle.
    for (uint32_t i = 0; i < 24; i += 8)
      EXPECT_NEAR(shown[30 * kWidth + kShown - 1] >> i & 0xFF, shown[30 * kWidth] >> i & 0xFF, 3) << code;
    film.reset();
  }
}

// Slow units show each column twice.
TEST_F(Overlays, ComeInPairsOfColumns) {
  isCoarse = true;
  for (const DWORD bits : {32, 8}) {
    ASSERT_NO_FATAL_FAILURE(Start(bits));
    const std::vector<uint32_t> desktop = Look();
    for (const int format : {0, 2, 4}) {
      ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[format]));
      // An even start at the film's own size, an odd start, one beyond the corner, an odd width,
      // and a place of just two columns.
      for (const RECTL& to : {RECTL{20, 10, 20 + kFilmWidth, 10 + kFilmHeight},
                              {21, 10, 151, 90},
                              {-31, -5, 60, 50},
                              {100, 20, 197, 60},
                              {7, 7, 9, 30}}) {
        ASSERT_EQ(Show({.to = to}), DD_OK) << to.left;
        // A film that starts at an odd column comes one column further right: 21 becomes 22. One
        // that begins left of the desktop is cut at column 0, so -31 stays.
        const LONG aside = to.left > 0 && to.left & 1;
        EXPECT_EQ(Difference(Look(), desktop, {.to = {to.left + aside, to.top, to.right + aside, to.bottom}}), "")
            << "film " << format << " from " << to.left;
      }
      ASSERT_EQ(film->SetOverlayPosition(*screen, 33, 40), DD_OK);
      // The last place was 2 columns wide and 23 rows high, so from 33, 40 the film covers 34 to
      // 35 and 40 to 62.
      EXPECT_EQ(Difference(Look(), desktop, {.to = {34, 40, 36, 63}}), "");
    }
    Stop();
  }
}

// The engine's ring, and the states that it refers to.
TEST_F(Overlays, TakeFewWordsAndNothingElse) {
  ASSERT_NO_FATAL_FAILURE(Start());
  film = directDraw->Create(
      {.width = kFilmWidth, .height = kFilmHeight, .format = kFormats[0], .caps = DDSCAPS_OVERLAY, .backBuffers = 2});
  ASSERT_TRUE(film);
  const Wish wish = {.to = {10, 10, 100, 80}};
  ASSERT_EQ(Show(wish), DD_OK);
  const CPdev* pdev = session->Pdev();
  for (int i = 0; i < 6; ++i) {
    Await();
    const uint32_t *ring = pdev->commandRing->write, *states = pdev->indirectBuffer->write;
    // How far both buffers have been filled since the round began. Both are counted, because the
    // ring can hold little while the states that it refers to grow.
    const auto words = [&] { return pdev->commandRing->write - ring + (pdev->indirectBuffer->write - states); };
    const uint32_t memory = host::AllocationsAsked();
    session->miniport.ForgetRequests();
    EXPECT_EQ(Show(wish), DD_OK);
    // In odd rounds it moves down two rows and then back, in even ones it stays. Neither may need
    // the engine.
    EXPECT_EQ(film->SetOverlayPosition(*screen, 10, 10 + i % 2 * 2), DD_OK);
    EXPECT_EQ(film->SetOverlayPosition(*screen, 10, 10), DD_OK);
    EXPECT_EQ(words(), 0);
    EXPECT_EQ(film->Flip(), DD_OK);
    // The film has three buffers. What the first flips set up for them isn't counted, so the limit
    // holds from the fourth on.
    if (i > 2) {
      EXPECT_LE(words(), 125);
    }
    // Neither showing, moving nor flipping may go through the miniport once the film is running.
    EXPECT_EQ(session->miniport.Requests(), 0u);
    EXPECT_LE(host::AllocationsAsked() - memory, 1u);  // floating-point state
    ASSERT_EQ(Show(wish), DD_OK);
  }
}

// The second one's modes, films and applications come and go, and no blank of the first one shows it.
TEST_F(Overlays, OfTwoHeadsKeepApart) {
  // Set before Start, which builds the board's profile from it.
  heads = 2;
  ASSERT_NO_FATAL_FAILURE(Start());
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
  const Wish wish = {.to = {10, 10, 110, 90}};
  ASSERT_EQ(Show(wish), DD_OK);
  uint32_t blanks = 0;
  session->board.OnFrame([&](uint32_t pipe) {
    // The board's own Look is used, since the fixture's would bring on another blank within this
    // callback.
    std::vector<uint32_t> pixels = session->board.Look(0).pixels;
    for (uint32_t& pixel : pixels) pixel = host::NarrowColour(pixel);
    if (pipe || HasFailure()) return;
    ++blanks;
    EXPECT_EQ(Difference(pixels, desktop, wish), "") << "blank " << blanks;
  });
  for (int i = 0; i < 6; ++i) {
    SCOPED_TRACE(i);
    // The second head gets 16 bits in rounds 0 and 3 and 32 in the others, so its depth changes
    // between rounds as well.
    ASSERT_TRUE(session->EnableHead(1, host::Mode(kWidth, kHeight, i % 3 ? 32 : 16)));
    ASSERT_TRUE(session->heads[1]->EnableSurface() && session->heads[1]->EnableDirectDraw());
    // Each round has an application of its own. The inner block takes its surfaces and DirectDraw
    // away before the process itself goes.
    host::Process process;
    {
      host::DirectDraw player(*session->heads[1], process);
      const auto other = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
      const auto another = player.Create({.width = 64, .height = 48, .format = kFormats[1], .caps = DDSCAPS_OVERLAY});
      ASSERT_TRUE(other && another);
      const Yuv colour = {60 + 20 * i, 110, 140};
      ASSERT_NO_FATAL_FAILURE(WriteFilm(*another, [&](LONG, LONG) { return colour; }));
      // Stretched over the whole second output, so any pixel there shows the film's colour.
      ASSERT_EQ(another->UpdateOverlay(*other, {0, 0, kWidth, kHeight}, {0, 0, 64, 48}), DD_OK);
      session->board.Blank(0);
      // Half of all pixels is the start of row 50, at the left edge.
      const uint32_t shown = Look(1)[kWidth * kHeight / 2], expected = ColourOf(colour);
      for (const uint32_t shift : {0, 8, 16}) EXPECT_NEAR(int(shown >> shift & 0xFF), int(expected >> shift & 0xFF), 5);
      // In odd rounds the process ends while its film is still shown, and the driver has to clean
      // up; in the others the surfaces are released first.
      if (i & 1) process.End();
    }
    session->board.Blank(0);
    // The mode is left and entered again with no application there.
    EXPECT_TRUE(session->heads[1]->AssertMode(false) && session->heads[1]->AssertMode(true));
    session->board.Blank(0);
    session->DisableHead(1);
    session->board.Blank(0);
  }
  session->board.OnFrame({});
  // The loop itself asks for 18 blanks of the first head. The rest come while the driver works,
  // and those are the ones at which a disturbance would be seen.
  EXPECT_GT(blanks, 20u);

  // Its modes may have no overlays.
  constexpr uint32_t kHasNoOverlays = 178;
  session->miniport.SetParameter(kHasNoOverlays, 1, 1);
  ASSERT_TRUE(session->EnableHead(1, host::Mode(kWidth, kHeight, 32)));
  ASSERT_TRUE(session->heads[1]->EnableSurface() && session->heads[1]->EnableDirectDraw());
  EXPECT_FALSE(host::DirectDraw(*session->heads[1])
                   .Create({.width = 64, .height = 48, .format = kFormats[1], .caps = DDSCAPS_OVERLAY}));
  // The first head still gets overlays after the second was refused one.
  film.reset();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
  ASSERT_EQ(Show(wish), DD_OK);
  EXPECT_EQ(Difference(Look(), desktop, wish), "");
}

// The outputs of two heads exchange their pipes, and so the heads their units.
TEST_F(Overlays, FollowOutputsThatChangePlaces) {
  heads = 2;
  ASSERT_NO_FATAL_FAILURE(Start());
  ASSERT_TRUE(session->EnableHead(1, host::Mode(kWidth, kHeight, 32)));
  ASSERT_TRUE(session->heads[1]->EnableSurface() && session->heads[1]->EnableDirectDraw());
  // Declared within the test, so this DirectDraw and its surfaces are gone before TearDown unloads
  // the session.
  host::DirectDraw second(*session->heads[1]);
  const auto otherScreen = second.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  const auto otherFilm = second.Create({.width = 64, .height = 48, .format = kFormats[1], .caps = DDSCAPS_OVERLAY});
  ASSERT_TRUE(otherScreen && otherFilm);
  const std::vector<uint32_t> desktop = Look();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
  const Wish wish = {.to = {10, 10, 110, 90}};
  const Yuv colour = {120, 110, 140};
  ASSERT_NO_FATAL_FAILURE(WriteFilm(*otherFilm, [&](LONG, LONG) { return colour; }));
  ASSERT_EQ(Show(wish), DD_OK);
  ASSERT_EQ(otherFilm->UpdateOverlay(*otherScreen, {0, 0, kWidth, kHeight}, {0, 0, 64, 48}), DD_OK);
  host::Board& board = session->board;
  // The heads start on pipes 0 and 1, so each of the four rounds is an exchange.
  for (const uint32_t first : {1, 0, 1, 0}) {
    SCOPED_TRACE(first);
    const uint32_t pipes[] = {first, 1 - first};
    // Both pipes are read before either is written, since each gets what the other has.
    const uint32_t addresses[] = {board.Load(PipeStartAddress(0, 0)), board.Load(PipeStartAddress(1, 0))};
    const uint32_t surfaces[] = {board.Load(PipeSurface(0)), board.Load(PipeSurface(1))};
    for (const uint32_t pipe : {0, 1}) {
      board.Store(PipeStartAddress(pipe, 0), addresses[1 - pipe]);
      board.Store(PipeSurface(pipe), surfaces[1 - pipe]);
      board.Display().Connect(pipe, pipes[pipe]);
      // In this setup each head has the output of its own number, so one index serves for both.
      session->miniport.Shared().headRecords[pipe].outputs.outputs[pipe].pipe = pipes[pipe];
    }
    {
      const CDevLockGuard lock(session->Pdev());
      // A single notice is sent, in turn through the first and the second head. It has to be
      // enough for both films.
      NotifyBroadcast(session->Pdev(first)->notifyList, kEventLayoutChanged);
    }
    // Each pipe blanks twice, in turn, so that both units can be handed over before the pictures
    // are taken.
    for (const uint32_t pipe : {0, 1, 0, 1}) board.Blank(pipe);
    std::vector<uint32_t> pixels = board.Look(0).pixels;
    for (uint32_t& pixel : pixels) pixel = host::NarrowColour(pixel);
    // Output 0 keeps the film of head 0, whichever pipe it is on now.
    EXPECT_EQ(Difference(pixels, desktop, wish), "");
    const uint32_t shown = host::NarrowColour(board.Look(1).At(80, 50)), expected = ColourOf(colour);
    for (const uint32_t shift : {0, 8, 16}) EXPECT_NEAR(int(shown >> shift & 0xFF), int(expected >> shift & 0xFF), 5);
  }
}

TEST_F(Overlays, GrowWithTheirDesktop) {
  ASSERT_NO_FATAL_FAILURE(Start());
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
  ASSERT_EQ(Show({.to = {10, 10, 70, 60}}), DD_OK);
  CPdev* pdev = session->Pdev();
  // Reads the film's window from the registers as left, top, right and bottom. The upper half
  // holds the last column or line that belongs to it, so 1 is added: 0x008B0014 is columns 20 to
  // 140.
  const auto place = [&] {
    const uint32_t columns = session->board.Load(OverlayColumns(0)), lines = session->board.Load(OverlayLines(0));
    return std::vector<uint32_t>{columns & 0xFFF, lines & 0xFFF, (columns >> 16) + 1, (lines >> 16) + 1};
  };
  // The factor is applied first and then the kind of configuration is switched on, or off for a
  // factor of 1, all under one lock.
  const auto zoom = [&](uint32_t factor) {
    const CDevLockGuard lock(pdev);
    ZoomParameters parameters = {factor, kPanFixed, 0};
    return DisplayApplyConfig(pdev->displayConfigs, pdev->displayHead, kConfigZoom, &parameters) &&
           DisplaySetConfigType(pdev->displayConfigs, pdev->displayHead, factor != 1, kConfigZoom);
  };
  ASSERT_TRUE(zoom(2));
  // 10, 10 to 70, 60 becomes 20, 20 to 140, 120, and the last line is cut at the height of 100.
  // The player made no call for this.
  EXPECT_EQ(place(), (std::vector<uint32_t>{20, 20, 140, kHeight}));
  // Its key is found in the pixels that are enlarged.
  constexpr uint32_t kColour = 0x204080, kKey = 0xFF00FF;
  ASSERT_NO_FATAL_FAILURE(DrawDesktop(kColour, kKey));
  Wish keyed = {.to = {10, 10, 70, 60}, .flags = DDOVER_SHOW | DDOVER_KEYDESTOVERRIDE};
  keyed.effects.dckDestColorkey = {kKey, kKey};
  ASSERT_EQ(Show(keyed), DD_OK);
  const std::vector<uint32_t> shown = Look();
  // Column x of the output shows column x / 2 of the desktop, so the stripes are 16 wide. The
  // desktop's colour has to be there exactly where its pixel isn't the key.
  for (LONG x = 20; x < 140; ++x) EXPECT_EQ(shown[30 * kWidth + x] == kColour, !isKey(x / 2)) << x;
  EXPECT_EQ(film->SetOverlayPosition(*screen, 0, 0), DD_OK);
  // A move is given in pixels of the desktop and has to be enlarged as well.
  EXPECT_EQ(place(), (std::vector<uint32_t>{0, 0, 120, kHeight}));
  film.reset();
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
  ASSERT_EQ(Show({.to = {0, 0, 60, 50}}), DD_OK);
  // Also for a film that is first shown while the desktop is enlarged already.
  EXPECT_EQ(place(), (std::vector<uint32_t>{0, 0, 120, kHeight}));
  ASSERT_TRUE(zoom(1));
  // Back to its own size, again without a call from the player.
  EXPECT_EQ(place(), (std::vector<uint32_t>{0, 0, 60, 50}));
  // The monitor goes while its desktop is enlarged, and the output refuses to show the whole. The next mode does.
  for (const uint32_t request : {kRequestViewSizeCheck, kRequestZoomQuery}) {
    ASSERT_TRUE(zoom(2));
    session->miniport.RefuseRequest(1, request);
    // HasRefused makes sure that the request was made at all and the failure did happen.
    ASSERT_TRUE(session->heads[0]->AssertMode(false) && session->miniport.HasRefused());
    ASSERT_TRUE(session->heads[0]->AssertMode(true));
    // The old DirectDraw and screen are of the mode that went, so both are opened anew, for the
    // same process.
    directDraw = std::make_unique<host::DirectDraw>(*session->heads[0], *process);
    screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
    ASSERT_EQ(Show({.to = {0, 0, 60, 50}}), DD_OK);
    EXPECT_EQ(place(), (std::vector<uint32_t>{0, 0, 60, 50})) << std::hex << request;
  }
}

// Whoever gets the memory next writes it at once.
TEST_F(Overlays, ShowNoMemoryThatIsFree) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const std::vector<uint32_t> desktop = Look();
  for (const DWORD caps : {DWORD{DDSCAPS_OVERLAY}, DDSCAPS_OVERLAY | DDSCAPS_LIVEVIDEO}) {
    for (int i = 0; i < 6; ++i) {
      ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4], caps));
      const Wish wish = {.to = {10, 10, 10 + kFilmWidth, 10 + kFilmHeight}};
      ASSERT_EQ(Show(wish), DD_OK);
      // At any moment there is either the film or the bare desktop to see. A mixture, or any other
      // content, is wrong. No blank is asked for, so this can run within a callback.
      const auto isEither = [&] {
        std::vector<uint32_t> pixels = session->board.Look(0).pixels;
        for (uint32_t& pixel : pixels) pixel = host::NarrowColour(pixel);
        EXPECT_TRUE(pixels == desktop || Difference(pixels, desktop, wish) == "") << i << ", caps " << std::hex << caps;
      };
      isEither();
      // Checks the frames that pass while the film is being released.
      session->board.OnFrame([&](uint32_t) { isEither(); });
      film.reset();
      std::vector<std::shared_ptr<host::DrawSurface>> others;
      // Filling new surfaces in video memory is likely to reach what the film had. If the unit
      // still read from there, 0xABCDEF would be seen.
      for (int k = 0; k < 4; ++k) {
        others.push_back(
            directDraw->Create({.width = 160, .height = 120, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_LOCALVIDMEM}));
        ASSERT_TRUE(others.back());
        ASSERT_EQ(others.back()->Fill({0, 0, 160, 120}, 0xABCDEF), DD_OK);
        isEither();
      }
      // The callback refers to `isEither` and `i`, so it is removed before they go.
      session->board.OnFrame({});
      EXPECT_EQ(Look(), desktop);
    }
  }
}

// As if it were drawn there.
TEST_F(Overlays, TurnWithTheDesktop) {
  for (const host::ShownSurface& shown : {host::ShownSurface{kSurfaceTurned, 1},
                                          {kSurfaceTurned, 2},
                                          {kSurfaceTurned, 3},
                                          {kSurfaceMirrored},  // upside down, and then from left to right
                                          {kSurfaceMirrored},
                                          {kSurfaceDoubled},
                                          {kSurfaceDeeper, 0, 1}}) {
    // The first of the two mirrored entries turns this on and the second turns it off again; for
    // the other kinds it is off.
    isUpsideDown = shown.kind == kSurfaceMirrored && !isUpsideDown;
    for (const int kind : {0, 1, 2, 3}) {
      const bool isDrawn = kind & 1, isWhole = kind & 2;  // as large as the desktop
      if (isDrawn && shown.kind == kSurfaceDeeper) continue;
      hasOverlays = !isDrawn;
      ASSERT_NO_FATAL_FAILURE(Start(32, 1, shown, isDrawn));
      // The desktop's size as programs see it, which needn't be that of the mode when it is turned
      // or doubled.
      const SIZEL size = screen->Size();
      RECTL from = {0, 0, kFilmWidth, kFilmHeight}, to = {8, 2, 8 + kFilmWidth, 2 + kFilmHeight};
      ASSERT_TRUE(to.right <= size.cx && to.bottom <= size.cy);
      if (isWhole) {
        from = to = {0, 0, size.cx, size.cy};
        film = directDraw->Create(
            {.width = DWORD(size.cx), .height = DWORD(size.cy), .format = kFormats[4], .caps = DDSCAPS_OVERLAY});
        ASSERT_TRUE(film);
        // Rectangles that begin further in each time and reach the lower right corner, so every
        // one leaves an edge of the one before. The result is the same from no two sides, which
        // shows a wrong turn or mirroring.
        for (LONG x = 0; x < size.cx; x += 10)
          EXPECT_EQ(film->Fill({x, x / 2, size.cx, size.cy}, random() & 0xFFFFFF), DD_OK);
      } else {
        ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
      }
      ASSERT_EQ(Show({.to = to, .from = from}), DD_OK);
      const std::vector<uint32_t> overlay = Look();
      ASSERT_EQ(film->HideOverlay(*screen), DD_OK);
      // The same part of the film is now drawn into the desktop at the same place, by the way that
      // has no overlay. The picture of it is what the overlay has to equal.
      ASSERT_EQ(screen->Blt(to, *film, from), DD_OK);
      session->board.Run();
      const std::vector<uint32_t> drawn = Look();
      const bool isScaled = shown.kind == kSurfaceDoubled;
      size_t others = 0;
      for (size_t i = 0; i < drawn.size(); ++i) {
        int32_t most = 0;
        for (uint32_t shift : {0, 8, 16})
          most = std::max(most, std::abs(int32_t(overlay[i] >> shift & 0xFF) - int32_t(drawn[i] >> shift & 0xFF)));
        // Counts the pixels that differ, with a tolerance of 5 where the desktop is enlarged and
        // none elsewhere.
        others += most > (isScaled ? 5 : 0);
      }
      // Between blocks of colours that are enlarged, a few pixels are mixed.
      EXPECT_LE(others, isScaled ? drawn.size() / 5 : 0)
          << "kind " << shown.kind << ", " << shown.quarterTurns << (isDrawn ? ", without a unit" : "")
          << (isWhole ? ", whole" : "");
      Stop();
    }
  }
}

// Over three outputs, where the films' unit is needed for the desktop.
TEST_F(Overlays, AreDrawnWhereNoUnitIsFree) {
  constexpr uint32_t kOutputs = 3;
  constexpr LONG kWide = kWidth * kOutputs;
  for (const DWORD bits : {32, 16}) {
    ASSERT_NO_FATAL_FAILURE(Start(bits, kOutputs, {}, true));
    ASSERT_NO_FATAL_FAILURE(Widen(bits, kOutputs));
    const uint32_t key = bits == 16 ? 0xF81F : 0xFF00FF;
    // With five bits a channel has steps of about 8, and films are drawn into such pixels here.
    lost = bits == 16 ? 8 : 0;
    ASSERT_NO_FATAL_FAILURE(DrawDesktop(0x1234, key));
    std::vector<std::vector<uint32_t>> desktop;
    for (uint32_t output = 0; output < kOutputs; ++output) desktop.push_back(Look(output));
    // The stripes without anything drawn on them, while `desktop` is kept up to date with what the
    // test draws.
    const std::vector<std::vector<uint32_t>> striped = desktop;
    const auto expect = [&](const Wish& wish, const std::string& what) {
      Await();
      for (uint32_t output = 0; output < kOutputs; ++output)
        ASSERT_EQ(Difference(Look(output), desktop[output], wish, output * kWidth), "")
            << what << ", output " << output;
    };
    // As a plain array has it.
    const auto fill = [&](const RECTL& r, uint32_t colour) {
      // The column tells the output: 170 is column 10 of output 1. So a rectangle that crosses a
      // border is entered into both pictures.
      for (LONG y = r.top; y < r.bottom; ++y)
        for (LONG x = r.left; x < r.right; ++x) desktop[x / kWidth][y * kWidth + x % kWidth] = colour;
    };
    for (const DDPIXELFORMAT& format : kFormats) {
      ASSERT_NO_FATAL_FAILURE(MakeFilm(format));
      // Requests 0 and 4 aren't scaled, 1, 4 and 7 may be mirrored, 2 and 6 have a key on the
      // desktop, and 3 and 7 one in the film.
      for (int i = 0; i < 8; ++i) {
        const auto side = [&](LONG least, LONG most) { return LONG(least + random() % (most - least + 1)); };
        // Over the whole of the three outputs, so films also lie across one border or two.
        const LONG x = side(-40, kWide - 20), y = side(-30, kHeight - 20);
        Wish wish = {.to = {x, y, x + side(12, 300), y + side(12, 120)}};
        if (i % 4 == 0) wish.to = {x, y, x + kFilmWidth, y + kFilmHeight};
        if (i % 3 == 1) {
          wish.flags |= DDOVER_DDFX;
          wish.effects.dwDDFX = random() % 4 * DDOVERFX_MIRRORLEFTRIGHT;
        }
        if (i % 4 == 2) {
          // White squares from earlier rounds may cover the stripes, and Difference expects them
          // whole when the key is the desktop's.
          ASSERT_NO_FATAL_FAILURE(DrawDesktop(0x1234, key));
          desktop = striped;
          wish.flags |= DDOVER_KEYDESTOVERRIDE;
          wish.effects.dckDestColorkey = {key, key};
        } else if (i % 4 == 3) {
          wish.flags |= DDOVER_KEYSRCOVERRIDE;
          wish.effects.dckSrcColorkey = {keyPixel, keyPixel};
        }
        std::ostringstream text;
        text << bits << " bits, film " << &format - kFormats << ", " << i << ": to " << wish.to.left << ", "
             << wish.to.top << " - " << wish.to.right << ", " << wish.to.bottom << ", flags " << std::hex << wish.flags
             << ", " << wish.effects.dwDDFX;
        const std::string what = text.str();
        ASSERT_EQ(Show(wish), DD_OK) << what;
        ASSERT_NO_FATAL_FAILURE(expect(wish, what));
        // No square is drawn in these rounds, for it would change the stripes that the key is
        // looked for in.
        if (wish.flags & DDOVER_KEYDESTOVERRIDE) continue;
        // What others draw below the film, and beside it, comes with the next tick.
        const LONG left = side(0, kWide - 30), top = side(0, kHeight - 30);
        const RECTL drawn = {left, top, left + 30, top + 30};
        host::Brush white(0xFFFFFF);
        host::Canvas canvas(*session->heads[0]->Surface());
        // Once through DirectDraw and once through the engine, as the driver learns of drawing in
        // both ways. With all bits set the pixel is white in either depth.
        if (i % 2) ASSERT_EQ(screen->Fill(drawn, 0xFFFFFFFF), DD_OK);
        else ASSERT_TRUE(canvas.Fill(drawn, white));
        fill(drawn, 0xFFFFFF);
        // The film is drawn together with the desktop, so a change of the desktop needs this tick
        // before it is seen.
        session->heads[0]->Tick();
        ASSERT_NO_FATAL_FAILURE(expect(wish, what + ", drawn"));
      }
      film.reset();
      // What was drawn below the film has to appear in full once it is gone, the white squares
      // included.
      for (uint32_t output = 0; output < kOutputs; ++output) ASSERT_EQ(Look(output), desktop[output]) << output;
    }
    Stop();
  }
}

TEST_F(Overlays, AreDrawnWhereTheBoardGivesNoUnit) {
  hasOverlays = false;
  for (const bool isDrawn : {false, true}) {
    // The board is the same in both rounds; only the option for emulation decides whether a player
    // gets its film.
    ASSERT_NO_FATAL_FAILURE(Start(32, 1, {}, isDrawn));
    const std::vector<uint32_t> desktop = Look();
    if (isDrawn) {
      ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[0]));
      const Wish wish = {.to = {10, 10, 110, 90}};
      ASSERT_EQ(Show(wish), DD_OK);
      EXPECT_EQ(Difference(Look(), desktop, wish), "");
    } else {
      HRESULT why = DD_OK;
      EXPECT_FALSE(
          directDraw->Create({.width = 64, .height = 48, .format = kFormats[0], .caps = DDSCAPS_OVERLAY}, &why));
      EXPECT_EQ(why, DDERR_NOOVERLAYHW);
    }
    Stop();
  }
}

TEST_F(Overlays, StayOnScreensThatTakeTurns) {
  ASSERT_NO_FATAL_FAILURE(StartWithoutUnits());
  // The screen of before goes first, and then one with two back buffers takes its place.
  screen.reset();
  screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
  ASSERT_TRUE(screen);
  ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
  const RECTL all = {0, 0, 3 * kWidth, kHeight};
  const Wish wish = {.to = {20, 10, 20 + kFilmWidth, 10 + kFilmHeight}};
  // Nearly black, and other than the colours 8 to 13 that follow, so each flip of the screen can
  // be told from the one before.
  ASSERT_EQ(screen->Fill(all, 7), DD_OK);
  ASSERT_EQ(Show(wish), DD_OK);
  for (uint32_t colour = 8; colour < 14; ++colour) {
    ASSERT_EQ(screen->Back().Fill(all, colour), DD_OK);
    ASSERT_EQ(screen->Flip(), DD_OK);
    // Only after every second flip, so the film has to be on the new buffer both with a tick and
    // without one.
    if (colour % 2) session->heads[0]->Tick();
    Await();
    EXPECT_EQ(Difference(Look(), std::vector<uint32_t>(kWidth * kHeight, colour), wish), "") << colour;
  }
  ASSERT_EQ(film->HideOverlay(*screen), DD_OK);
  // 13 was the last colour. Hiding must bring back the buffer that is shown now, not an earlier
  // one.
  EXPECT_EQ(Look(), std::vector<uint32_t>(kWidth * kHeight, 13));
  ASSERT_EQ(Show(wish), DD_OK);
  screen.reset();  // the film is still there
  // The driver goes on working for a film whose screen is gone, and then once more after the film
  // is gone, too.
  session->heads[0]->Tick();
  film.reset();
  session->heads[0]->Tick();
}

TEST_F(Overlays, OutliveAnotherProgramsScreen) {
  for (const bool isDrawn : {false, true}) {
    ASSERT_NO_FATAL_FAILURE(isDrawn ? StartWithoutUnits() : Start());
    const std::vector<uint32_t> desktop = Look();
    const Wish wish = {.to = {20, 10, 20 + kFilmWidth, 10 + kFilmHeight}};
    // Three times, so that what one round leaves in the driver meets the next one.
    for (int i = 0; i < 3; ++i) {
      ASSERT_NO_FATAL_FAILURE(MakeFilm(kFormats[4]));
      ASSERT_EQ(Show(wish), DD_OK);
      ASSERT_EQ(Difference(Look(), desktop, wish), "");
      // The head loses its mode while the film is shown. The ticks before and after the return
      // find a film without its desktop.
      ASSERT_TRUE(session->heads[0]->AssertMode(false));
      session->heads[0]->Tick();
      ASSERT_TRUE(session->heads[0]->AssertMode(true));
      session->heads[0]->Tick();
      // Film and screen are released only after the mode is back, as a program does that learns
      // late that it lost them.
      film.reset();
      screen.reset();
      directDraw = std::make_unique<host::DirectDraw>(*session->heads[0], *process);
      screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
      ASSERT_TRUE(screen);
      // Nothing of the old film may be seen, though it was still shown when the mode went.
      EXPECT_EQ(Look(), desktop);
    }
    Stop();
  }
}
