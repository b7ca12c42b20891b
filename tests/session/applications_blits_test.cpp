// Applications draw on their surfaces with random blits, and on plain arrays.
#include <algorithm>
#include <cmath>
#include <random>
#include <sstream>

#include "host/engine/direct_draw.h"
#include "tests/random.h"
#include "tests/session/films.h"
#include "tests/session/session.h"

namespace {

// All surfaces of the random test have this size, so one formula, y * 70 + x, finds a pixel in
// each array of 3150 values.
constexpr LONG kWidth = 70, kHeight = 45;

// A surface and the array that says what it has to hold. Each step is done twice, by the engine on
// the surface and by plain loops on the array, and IsRight compares the two. The array must have
// all its pixels before At is used, as nothing checks the index.
struct Image {
  std::shared_ptr<host::DrawSurface> surface;
  std::vector<uint32_t> pixels;
  // Has to be the colour that was set with SetSourceKey, since Copy works out from it which pixels
  // a keyed blit leaves alone.
  DWORD key = 0;  // of blits from here

  uint32_t& At(LONG x, LONG y) { return pixels[y * kWidth + x]; }
  // Reads the surface back and compares only the bits that belong to a channel, so an unused byte
  // or top bit may hold anything. The first wrong pixel ends the search, and its index is turned
  // back into a place: 143 is column 143 % 70 = 3 in row 143 / 70 = 2.
  testing::AssertionResult IsRight() const {
    const DDPIXELFORMAT& format = surface->Format();
    const uint32_t mask = format.dwRBitMask | format.dwGBitMask | format.dwBBitMask | format.dwRGBAlphaBitMask;
    const std::vector<uint32_t> found = surface->Read();
    // The loop below takes its bounds from the constants, so a short or empty answer has to be
    // caught before it.
    if (found.size() != pixels.size()) return testing::AssertionFailure() << "no pixels";
    for (LONG i = 0; i < kWidth * kHeight; ++i)
      if ((found[i] ^ pixels[i]) & mask)
        return testing::AssertionFailure() << std::hex << found[i] << " in place of " << pixels[i] << std::dec << " at "
                                           << i % kWidth << ", " << i / kWidth;
    return testing::AssertionSuccess();
  }
};

class ApplicationBlits : public testing::Test {
 protected:
  void Start(uint32_t chip) {
    host::BoardProfile profile = host::PlainProfile(1, chip);
    profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    session = std::make_unique<Session>(profile);
    session->miniport.SetOption("DirectX.NonLocalToVideoBlit", 1);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(640, 480, 32)));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
  }
  void Stop() {
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }

  // A random rectangle of this size that lies wholly on the surface. The + 1 lets it touch the
  // right and lower edges and keeps the divisor above 0: a width of 70 gives random() % 1, so left
  // is 0. Sides beyond those of the surface aren't allowed.
  RECTL Part(LONG width, LONG height) {
    const LONG left = random() % (kWidth - width + 1), top = random() % (kHeight - height + 1);
    return {left, top, left + width, top + height};
  }
  // From 1 up to most itself, so no rectangle is ever empty.
  LONG Side(LONG most) { return 1 + random() % most; }

  void Fill(Image& image, uint32_t mask) {
    const RECTL to = Part(Side(kWidth), Side(kHeight));
    const uint32_t value = random() & mask;
    last << "fill " << to.left << ", " << to.top << " - " << to.right << ", " << to.bottom;
    ASSERT_EQ(image.surface->Fill(to, value), DD_OK);
    for (LONG y = to.top; y < to.bottom; ++y)
      for (LONG x = to.left; x < to.right; ++x) image.At(x, y) = value;
  }
  // Blits a random part of one image to a random place on another and works out the same result on
  // the arrays. The two may be one image, but then the caller asks for no stretching.
  void Copy(Image& to, Image& from, bool isStretched) {
    // Factors that lead to the middle of a pixel.
    const auto smaller = [&](LONG most) { return isStretched ? Side(most / 3) : Side(most); };
    // A part to be stretched is at most 70 / 3 = 23 wide and 45 / 3 = 15 high, so three times its
    // size, 69 x 45, still fits on the surface.
    const LONG factorX = isStretched ? 2 + random() % 2 : 1, factorY = isStretched ? 3 : 1;
    RECTL part = Part(smaller(kWidth), smaller(kHeight));
    RECTL place = Part(factorX * (part.right - part.left), factorY * (part.bottom - part.top));
    // Only a factor of 3 in both directions is turned round into a reduction. There the middle of
    // the first pixel leads to 0.5 * 3 = 1.5, the middle of source pixel 1, while a reduction by 2
    // would lead to 1.0, the border between two pixels.
    if (factorX == 3 && random() % 2) std::swap(part, place);
    // Taken after the swap, because these are the sides of the source.
    const LONG width = part.right - part.left, height = part.bottom - part.top;
    host::Blit how;
    // One blit in three has a key, either the one stored on the source or one given with the call.
    // A given key is the first pixel of the part, so the part surely contains it.
    if (random() % 3 == 0) how.key = random() % 2 ? host::Blit::Key::Sources : host::Blit::Key::Given;
    const uint32_t key = how.key == host::Blit::Key::Sources ? from.key : from.At(part.left, part.top);
    how.given = {key, key};
    last << part.left << ", " << part.top << ": " << width << " x " << height << " to " << place.left << ", "
         << place.top << " - " << place.right << ", " << place.bottom << ", key " << int(how.key);
    // The count belongs to the class and not to one object, so only its change across this blit
    // says anything.
    const uint32_t own = host::DirectDraw::OwnBlits();
    ASSERT_EQ(to.surface->Blt(place, *from.surface, part, how), DD_OK) << last.str();
    // From other memory only plain copies are announced.
    const bool isDrivers =
        from.surface->Caps() & DDSCAPS_LOCALVIDMEM || (!isStretched && how.key == host::Blit::Key::None);
    // Checked in one direction only. For stretched or keyed blits from outside local video memory
    // the count may grow or stay.
    EXPECT_TRUE(!isDrivers || host::DirectDraw::OwnBlits() == own) << last.str();
    // Source and target may be the same array, which changes while the loop runs. The copy keeps
    // the pixels from before the blit, and those are what overlapping parts have to show.
    const std::vector<uint32_t> before = from.pixels;
    // The engine looks a little behind the middle of a pixel.
    const double middle = 0.5 + 1.0 / 64;
    for (LONG y = place.top; y < place.bottom; ++y)
      for (LONG x = place.left; x < place.right; ++x) {
        // Goes back from the target to the source, so each target pixel gets one value. From 2
        // columns to 4, the places 0 to 3 give about 0.26, 0.76, 1.26 and 1.76, thus columns 0, 0,
        // 1, 1. Without stretching a column leads to itself.
        const LONG column = LONG(std::floor((x - place.left + middle) * width / (place.right - place.left)));
        const LONG row = LONG(std::floor((y - place.top + middle) * height / (place.bottom - place.top)));
        const uint32_t pixel = before[(part.top + row) * kWidth + part.left + column];
        // Both ends of the key range are equal, so a single value is left out and the target keeps
        // its pixel there. No mask is needed here, since the arrays only ever get values cut to
        // the bits of the format.
        if (how.key == host::Blit::Key::None || pixel != key) to.At(x, y) = pixel;
      }
  }

  std::unique_ptr<Session> session;
  // All choices of a test come from this one generator, so the same sum repeats the same sequence.
  std::mt19937 random{11 + Given("SEED")};
  std::ostringstream last;  // drawing
};

// Makes 40 random fills and blits for each format on each of two chips and compares all four
// surfaces after each step. So a write to the wrong surface is noticed too, and at the step that
// made it.
TEST_F(ApplicationBlits, GiveThePixelsOfPlainArrays) {
  const DDPIXELFORMAT kFormats[] = {
      host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF), host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000),
      host::RgbFormat(16, 0xF800, 0x7E0, 0x1F),    host::RgbFormat(16, 0x7C00, 0x3E0, 0x1F, 0x8000),
      host::RgbFormat(16, 0x7C00, 0x3E0, 0x1F),    host::RgbFormat(16, 0xF00, 0xF0, 0xF)};
  // The order counts: targets come from the first three and sources from all four, so the surface
  // in system memory is only read.
  constexpr DWORD kCaps[] = {DDSCAPS_OFFSCREENPLAIN | DDSCAPS_LOCALVIDMEM, DDSCAPS_TEXTURE | DDSCAPS_LOCALVIDMEM,
                             DDSCAPS_OFFSCREENPLAIN | DDSCAPS_NONLOCALVIDMEM,
                             DDSCAPS_OFFSCREENPLAIN | DDSCAPS_SYSTEMMEMORY};
  for (const uint32_t chip : {0x0001u, 0x0401u}) {
    Start(chip);
    {
      // A block of its own, so that DirectDraw and its surfaces are gone before Stop unloads the
      // driver and looks for what is left.
      host::Process process;
      host::DirectDraw directDraw(*session->heads[0], process);
      for (const DDPIXELFORMAT& format : kFormats) {
        SCOPED_TRACE(testing::Message() << "chip " << std::hex << chip << ", red " << format.dwRBitMask);
        const uint32_t mask = format.dwRBitMask | format.dwGBitMask | format.dwBBitMask | format.dwRGBAlphaBitMask;
        std::vector<Image> images;
        for (const DWORD caps : kCaps) {
          // The reference is good only until the next emplace_back, which may move the images.
          Image& image = images.emplace_back();
          HRESULT why = DD_OK;
          image.surface = directDraw.Create({.width = kWidth, .height = kHeight, .format = format, .caps = caps}, &why);
          ASSERT_TRUE(image.surface) << std::hex << caps << ": " << why;
          for (LONG i = 0; i < kWidth * kHeight; ++i) image.pixels.push_back(random() & mask);
          ASSERT_TRUE(image.surface->Write(image.pixels));
          // Picked from the picture itself, so at least one pixel has the key at the start. A
          // random colour of 32 bits would hardly ever be found.
          image.key = image.pixels[random() % image.pixels.size()];
          image.surface->SetSourceKey({image.key, image.key});
        }
        for (int i = 0; i < 40; ++i) {
          Image &to = images[random() % 3], &from = images[random() % 4];
          last.str({});
          last << i << ": from " << &from - images.data() << " to " << &to - images.data() << ", ";
          if (random() % 3 == 0) Fill(to, mask);
          else Copy(to, from, &to != &from && random() % 2);
          // A failed ASSERT leaves only the method it stands in, so the test has to ask before it
          // goes on.
          if (HasFatalFailure()) return;
          for (Image& image : images)
            ASSERT_TRUE(image.IsRight()) << "surface " << &image - images.data() << ", " << last.str();
        }
      }
    }
    Stop();
  }
}

// A picture in colours that change slowly, as films hold it.
struct Film {
  // The first value changes with each column, the second with each second row and the third with
  // each second column. So all four pixels of a 2 x 2 block share their colour values, and formats
  // that store them once per block lose nothing. At (5, 3) the values are 40 + 10 = 50, 50 + 4 =
  // 54 and 200 - 6 = 194.
  static Yuv At(LONG x, LONG y) { return {40 + 2 * x, 50 + y / 2 * 4, 200 - x / 2 * 3}; }

  // Turns the colour into blue, green and red, in the order of the pixel's bytes from the lowest
  // up, and allows each channel to be 2.5 of 255 off. Clamping is needed: 40, 50, 200 gives a blue
  // of -0.51, which becomes 0, and a red of 0.56, which becomes about 143.
  static bool IsColour(uint32_t pixel, const Yuv& yuv) {
    const double y = (yuv.y - 16) / 219.0, cb = (yuv.u - 128) / 224.0, cr = (yuv.v - 128) / 224.0;
    const double channels[] = {y + 1.772 * cb, y - 0.344 * cb - 0.714 * cr, y + 1.402 * cr};
    for (uint32_t i = 0; i < 3; ++i)
      if (std::abs((pixel >> 8 * i & 0xFF) - std::clamp(channels[i], 0.0, 1.0) * 255) > 2.5) return false;
    return true;
  }
};

TEST_F(ApplicationBlits, ShowFilms) {
  constexpr LONG kFilmWidth = 64, kFilmHeight = 48;
  // The three parts don't overlap on the copy, so the order in which they are checked below makes
  // no difference. Their edges are even, so no block that shares its colour values is split.
  constexpr RECTL kAll = {0, 0, kFilmWidth, kFilmHeight}, kPart = {16, 8, 48, 40}, kCorner = {0, 0, 16, 8},
                  kUploaded = {48, 4, 64, 16};
  Start(0x0001);
  {
    host::Process process;
    host::DirectDraw directDraw(*session->heads[0], process);
    auto screen = directDraw.Create({.width = 3 * kFilmWidth, .height = 3 * kFilmHeight});
    ASSERT_TRUE(screen);
    const uint32_t own = host::DirectDraw::OwnBlits();
    for (const DWORD code : {FourCC("YUY2"), FourCC("UYVY"), FourCC("YV12"), FourCC("NV12")}) {
      SCOPED_TRACE(std::string(reinterpret_cast<const char*>(&code), 4));
      const host::SurfaceWish wish = {.width = kFilmWidth, .height = kFilmHeight, .format = host::CodedFormat(code)};
      auto film = directDraw.Create(wish), copy = directDraw.Create(wish);
      auto memory = directDraw.Create({.width = 32, .height = 20, .format = wish.format, .caps = DDSCAPS_SYSTEMMEMORY});
      ASSERT_TRUE(film && copy && memory);
      ASSERT_NO_FATAL_FAILURE(WriteFilm(*film, Film::At));
      ASSERT_NO_FATAL_FAILURE(WriteFilm(*memory, Film::At));
      // In parts, of which the second one takes nothing from the first.
      ASSERT_EQ(copy->Blt(kPart, *film, kPart), DD_OK);
      ASSERT_EQ(copy->Blt(kCorner, *film, {kFilmWidth - 16, kFilmHeight - 8, kFilmWidth, kFilmHeight}), DD_OK);
      // Pixel (8, 6) goes to (48, 4), so what is shown at (x, y) comes from (x - 40, y + 2).
      ASSERT_EQ(copy->Blt(kUploaded, *memory, {8, 6, 24, 18}), DD_OK);
      // The screen is used for all formats, and their pictures are the same. Without the black
      // ground a blit that draws nothing could pass with the picture of the format before.
      ASSERT_EQ(screen->Fill({0, 0, 3 * kFilmWidth, 3 * kFilmHeight}, 0), DD_OK);
      ASSERT_EQ(screen->Blt({0, 0, 3 * kFilmWidth, 3 * kFilmHeight}, *film, kAll), DD_OK);
      // In their own size and over the enlarged film, so they have to come after it.
      for (const RECTL& part : {kPart, kCorner, kUploaded}) ASSERT_EQ(screen->Blt(part, *copy, part), DD_OK);
      const std::vector<uint32_t> pixels = screen->Read();
      for (LONG y = 0; y < 3 * kFilmHeight; ++y)
        for (LONG x = 0; x < 3 * kFilmWidth; ++x) {
          const auto isIn = [&](const RECTL& r) { return x >= r.left && x < r.right && y >= r.top && y < r.bottom; };
          const uint32_t pixel = pixels[y * 3 * kFilmWidth + x];
          ASSERT_TRUE(Film::IsColour(pixel, isIn(kPart)       ? Film::At(x, y)
                                            : isIn(kCorner)   ? Film::At(x + kFilmWidth - 16, y + kFilmHeight - 8)
                                            : isIn(kUploaded) ? Film::At(x - 40, y + 2)
                                                              : Film::At(x / 3, y / 3)))
              << std::hex << pixel << std::dec << " at " << x << ", " << y;
        }

      // Down to an odd last row, by the engine and by the processor.
      film = directDraw.Create({.width = kFilmWidth, .height = kFilmHeight - 1, .format = wish.format});
      ASSERT_TRUE(film);
      // One colour everywhere, so that the check doesn't depend on how the last of the 47 rows,
      // which has no partner, gets its colour values.
      ASSERT_NO_FATAL_FAILURE(WriteFilm(*film, [](LONG, LONG) { return Film::At(0, 0); }));
      for (const DWORD place : {DDSCAPS_LOCALVIDMEM, DDSCAPS_NONLOCALVIDMEM}) {
        auto texture = directDraw.Create({.width = kFilmWidth, .height = 64, .caps = DDSCAPS_TEXTURE | place});
        ASSERT_TRUE(texture);
        const RECTL all = {0, 0, kFilmWidth, kFilmHeight - 1};
        ASSERT_EQ(texture->Blt(all, *film, all), DD_OK);
        const std::vector<uint32_t> texels = texture->Read();
        // Film and texture are both 64 wide, so the index runs through the first 47 rows without a
        // gap. The 17 rows below them aren't looked at.
        for (LONG i = 0; i < kFilmWidth * (kFilmHeight - 1); ++i)
          ASSERT_TRUE(Film::IsColour(texels[i], Film::At(0, 0))) << std::hex << texels[i] << std::dec << " at " << i;
      }
    }
    EXPECT_EQ(host::DirectDraw::OwnBlits(), own);
  }
  Stop();
}

// The last column is written a second time, for filters. With an odd width its colours belong to no other one.
TEST_F(ApplicationBlits, LeaveFilmsTheirLastColours) {
  constexpr LONG kOddWidth = 17;
  Start(0x0001);
  {
    host::Process process;
    host::DirectDraw directDraw(*session->heads[0], process);
    const auto film =
        directDraw.Create({.width = kOddWidth, .height = 2, .format = host::CodedFormat(FourCC("NV12"))});
    ASSERT_TRUE(film);
    ASSERT_NO_FATAL_FAILURE(WriteFilm(*film, Film::At));
    host::DrawSurface::Pixels pixels;
    ASSERT_EQ(film->Lock(pixels, nullptr, DDLOCK_READONLY), DD_OK);
    // NV12 has its luma rows first and then pairs of u and v, one for each 2 x 2 pixels. With two
    // luma rows the pairs lie in row 2, where column 16 has its u in byte 16 and its v in byte 17,
    // which is kOddWidth.
    EXPECT_EQ(pixels.data[2 * pixels.pitch + kOddWidth], Film::At(kOddWidth - 1, 1).v);
    EXPECT_EQ(film->Unlock(), DD_OK);
  }
  Stop();
}

}  // namespace
