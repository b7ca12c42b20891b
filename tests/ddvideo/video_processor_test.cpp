// The board makes frames of fields, and adjusts the colours of films.
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <map>
#include <random>

#include "host/engine/film_device.h"
#include "tests/random.h"
#include "tests/session/films.h"
#include "tests/session/session.h"

namespace {

// Both are multiples of 16, so pairs of pixels, the halved colour planes of YV12 and the blocks of
// 8 by 8 that are sampled below fit without a remainder.
constexpr int kWidth = 64, kHeight = 48;

// Each brings almost one channel alone to its limit: RgbOf gives {254, 0, 0} for kRed and {0, 0,
// 255} for kBlue. A pixel taken from the wrong field is therefore off by about 255, far beyond the
// tolerances used here.
constexpr Yuv kRed = {81, 90, 240}, kBlue = {41, 240, 110};

// By ITU-R BT.601.
std::array<int, 3> RgbOf(const Yuv& colour) {
  // Luma starts at 16 for black, and both colour differences have their zero at 128. A grey of
  // {126, 128, 128} gives 1.164 * 110, or 128, in each channel.
  const double y = 1.164 * (colour.y - 16), u = colour.u - 128, v = colour.v - 128;
  // Values are clamped before they are rounded, as the matrix overshoots for strong colours: the
  // blue of kRed comes out at about -1 and has to count as 0.
  const auto whole = [](double value) { return int(std::lround(std::clamp(value, 0.0, 255.0))); };
  return {whole(y + 1.596 * v), whole(y - 0.813 * v - 0.391 * u), whole(y + 2.018 * u)};
}
// Takes the channel that differs most, so one tolerance bounds all three. Red is in bits 16 to 23
// of the pixel and blue in the lowest ones; the top byte is ignored.
int Distance(uint32_t pixel, const std::array<int, 3>& colour) {
  int most = 0;
  for (int k = 0; k < 3; ++k) most = std::max(most, std::abs(int(pixel >> (16 - 8 * k) & 0xFF) - colour[k]));
  return most;
}

// Each test gets a session of its own with one head in use, and makes its devices and surfaces
// through directDraw. Devices take their surfaces as a list at Render, the target first and the
// source after it. Surfaces and devices made in a test are locals, so they are gone before
// TearDown unloads the session.
class VideoProcessor : public testing::Test {
 protected:
  void SetUp() override { Start(host::PlainProfile(1, 0x0001)); }
  void Start(const host::BoardProfile& profile) {
    session = std::make_unique<Session>(profile);
    // The steps build on each other and stop at the first that fails: the head is enabled after
    // loading, its surface next, then DirectDraw on it. Only then can directDraw be made from the
    // head.
    ASSERT_TRUE(session->Load() && session->EnableHead(0));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
    directDraw.emplace(*session->heads[0]);
  }
  void TearDown() override {
    // directDraw was made from a head of the session, so it has to go before the session is
    // unloaded.
    directDraw.reset();
    session->Unload();
    // This runs after every test, so a test that passes its own checks still fails if its session
    // leaves something behind.
    EXPECT_EQ(session->LeftBehind(), "");
  }

  std::shared_ptr<host::DrawSurface> Film(DWORD code, int width = kWidth, int height = kHeight) {
    return directDraw->Create({.width = DWORD(width), .height = DWORD(height), .format = host::CodedFormat(code)});
  }
  // No format is asked for here. The tests read such a surface as 32-bit pixels, so what is drawn
  // from a film into it has been converted to RGB.
  std::shared_ptr<host::DrawSurface> Picture(int width, int height) {
    return directDraw->Create({.width = DWORD(width), .height = DWORD(height)});
  }
  // Even lines have the first colour, odd ones the second.
  static void Paint(host::DrawSurface& film, const Yuv& even, const Yuv& odd) {
    // Both packed formats take two bytes a pixel, YUY2 as Y U Y V and UYVY as U Y V Y. Whatever
    // isn't YUY2 is written as UYVY, so films in planes such as YV12 must not come here.
    const bool isYuy2 = film.Format().dwFourCC == FourCC("YUY2");
    host::DrawSurface::Pixels pixels;
    ASSERT_EQ(film.Lock(pixels), DD_OK);
    for (int y = 0; y < film.Size().cy; ++y)
      for (int x = 0; x < film.Size().cx; ++x) {
        const Yuv& colour = y & 1 ? odd : even;
        uint8_t* at = pixels.data + y * pixels.pitch + 2 * x;
        // The flag serves as the index: luma goes to byte 0 of a pixel in YUY2 and to byte 1 in
        // UYVY, and the colour byte takes the other place.
        at[!isYuy2] = colour.y;
        // Two neighbours share one pair of colour values: the even column carries U and the odd
        // one V.
        at[isYuy2] = x & 1 ? colour.v : colour.u;
      }
    film.Unlock();
  }
  // Collects the lines without the padding that the pitch may add, so films with different pitches
  // can be compared. A film of 64 by 48 gives 6144 bytes; one that can't be locked gives none.
  // Like Paint, it counts on two bytes a pixel.
  static std::vector<uint8_t> Bytes(host::DrawSurface& film) {
    std::vector<uint8_t> bytes;
    host::DrawSurface::Pixels pixels;
    if (film.Lock(pixels, nullptr, DDLOCK_READONLY) != DD_OK) return bytes;
    for (int y = 0; y < film.Size().cy; ++y)
      bytes.insert(bytes.end(), pixels.data + y * pixels.pitch, pixels.data + y * pixels.pitch + 2 * film.Size().cx);
    film.Unlock();
    return bytes;
  }
  static DXVA_VideoDesc Description(DWORD code, int width = kWidth, int height = kHeight) {
    return {sizeof(DXVA_VideoDesc), DWORD(width), DWORD(height), DXVA_SampleFieldInterleavedEvenFirst, code, {}, {}};
  }
  // The sample lasts from 1000 to 2000, so its first field is due at 1000 and its second at 1500.
  // The target time alone chooses between them; order tells which lines the first field has. The
  // source pointer stays null because the surfaces are handed to Render separately.
  static DXVA_DeinterlaceBlt Bob(const RECTL& to, const RECTL& from, bool isFirst, DWORD order) {
    DXVA_DeinterlaceBlt blt = {};
    blt.Size = sizeof(blt);
    blt.SrcRect = from;
    blt.DstRect = to;
    blt.NumSourceSurfaces = 1;
    blt.Source[0] = {1000, 2000, order, nullptr};
    blt.rtTarget = isFirst ? 1000 : 1500;
    return blt;
  }

  std::unique_ptr<Session> session;
  std::optional<host::DirectDraw> directDraw;
};

TEST_F(VideoProcessor, ShowsOneFieldAtATime) {
  for (DWORD code : {FourCC("YUY2"), FourCC("UYVY")}) {
    const DXVA_VideoDesc film = Description(code);
    host::FilmDevice bob(*directDraw, DXVA_DeinterlaceBobDevice, {kWidth, kHeight}, &film, sizeof(film));
    ASSERT_EQ(bob.Result(), DD_OK);
    auto source = Film(code);
    ASSERT_TRUE(source);
    // The sizes cover an unscaled frame, one that is wider but lower with an odd height, one
    // enlarged both ways and one shrunk both ways.
    for (const auto& [width, height] : {std::pair{kWidth, kHeight}, {100, 37}, {200, 180}, {20, 10}}) {
      auto picture = Picture(width, height);
      for (bool isFirst : {true, false})
        for (DWORD order : {DXVA_SampleFieldInterleavedEvenFirst, DXVA_SampleFieldInterleavedOddFirst}) {
          SCOPED_TRACE(testing::Message() << code << " " << width << " " << isFirst << " " << order);
          const auto blt = Bob({0, 0, width, height}, {0, 0, kWidth, kHeight}, isFirst, order);
          Paint(*source, kRed, kBlue);
          EXPECT_EQ(bob.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {picture.get(), source.get()}), DD_OK);
          // The colours are swapped here, so a frame made from the film as it is now would show
          // exactly the wrong one. Render must have secured the old contents, or finished with
          // them, before the film can be locked again.
          Paint(*source, kBlue, kRed);  // the next sample comes before the board has drawn
          // With even lines first, the first field is even and the second odd; with odd lines
          // first it is the other way round. So the first field of an odd-first sample must be all
          // blue, the colour of the odd lines.
          const bool isEven = isFirst == (order == DXVA_SampleFieldInterleavedEvenFirst);
          int most = 0;
          for (const uint32_t pixel : picture->Read())
            most = std::max(most, Distance(pixel, RgbOf(isEven ? kRed : kBlue)));
          // The bound holds for the worst pixel of the whole picture, so not even one line at an
          // edge may take colour from the other field. The small rest is left for rounding in the
          // conversion.
          EXPECT_LE(most, 4);
        }
    }

    // Into another film, lines and colours stay what they are.
    auto frame = Film(code), other = Film(FourCC("YV12"));
    ASSERT_TRUE(frame && other);
    Paint(*source, kRed, kBlue);
    // The first field of an odd-first sample has the blue lines, so the whole frame must become
    // blue. Nothing is converted between films of one format, which is why the bytes have to match
    // exactly.
    const auto blt = Bob({0, 0, kWidth, kHeight}, {0, 0, kWidth, kHeight}, true, DXVA_SampleFieldInterleavedOddFirst);
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {frame.get(), source.get()}), DD_OK);
    auto expected = Film(code);
    Paint(*expected, kBlue, kBlue);
    EXPECT_EQ(Bytes(*frame), Bytes(*expected));

    const auto narrow = Bob({0, 0, 32, kHeight}, {0, 0, kWidth, kHeight}, true, DXVA_SampleFieldInterleavedOddFirst);
    const auto outside =
        Bob({0, 0, kWidth, kHeight}, {0, 0, kWidth, kHeight + 2}, true, DXVA_SampleFieldInterleavedOddFirst);
    // From here on each call has one thing wrong: a target or a source in another format than the
    // device was made for, a rectangle that doesn't fit, no source in the list, or an input of 64
    // bytes, which is too short for the structure.
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {other.get(), source.get()}), E_INVALIDARG);
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {frame.get(), other.get()}), E_INVALIDARG);
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &narrow, sizeof(blt), nullptr, 0, {frame.get(), source.get()}), E_INVALIDARG);
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &outside, sizeof(blt), nullptr, 0, {frame.get(), source.get()}), E_INVALIDARG);
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {frame.get()}), E_INVALIDARG);
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &blt, 64, nullptr, 0, {frame.get(), source.get()}), E_INVALIDARG);
    // The frame still has the bytes of the last good call, so none of the refused ones drew
    // anything before it was turned down.
    EXPECT_EQ(Bytes(*frame), Bytes(*expected));
  }
}

// Lines of either field come to lie where they were: a scene that stands still doesn't jump.
TEST_F(VideoProcessor, KeepsLinesInTheirPlace) {
  const DXVA_VideoDesc film = Description(FourCC("YUY2"));
  host::FilmDevice bob(*directDraw, DXVA_DeinterlaceBobDevice, {kWidth, kHeight}, &film, sizeof(film));
  // The picture is four times as high as the film, so a shift of a fraction of a film line becomes
  // visible.
  auto source = Film(FourCC("YUY2")), picture = Picture(kWidth, 4 * kHeight);
  ASSERT_TRUE(bob.Result() == DD_OK && source && picture);
  host::DrawSurface::Pixels pixels;
  ASSERT_EQ(source->Lock(pixels), DD_OK);
  for (int y = 0; y < kHeight; ++y)
    for (int x = 0; x < kWidth; ++x) {
      // Luma climbs by 4 a line, from 20 to 208, and so stays within the nominal range without
      // clipping. On such an even slope a shift in height shows as a change of the mean
      // brightness.
      pixels.data[y * pixels.pitch + 2 * x] = 20 + 4 * y;
      pixels.data[y * pixels.pitch + 2 * x + 1] = 128;
    }
  source->Unlock();
  double sums[2] = {};
  for (bool isFirst : {true, false}) {
    const auto blt =
        Bob({0, 0, kWidth, 4 * kHeight}, {0, 0, kWidth, kHeight}, isFirst, DXVA_SampleFieldInterleavedEvenFirst);
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {picture.get(), source.get()}), DD_OK);
    const std::vector<uint32_t> shown = picture->Read();
    for (int y = 4 * 8; y < 4 * (kHeight - 8); ++y) sums[isFirst] += shown[y * kWidth] & 0xFF;
  }
  // One film line makes a difference of 4 * 1.164, or about 4.7, in the picture. A tolerance of 1
  // therefore lets the two fields lie apart by no more than about a fifth of a line.
  EXPECT_NEAR(sums[0] / (4 * (kHeight - 16)), sums[1] / (4 * (kHeight - 16)), 1);
}

TEST_F(VideoProcessor, CopiesPartsOfFilms) {
  host::FilmDevice control(*directDraw, DXVA_ProcAmpControlDevice, {kWidth, kHeight}, nullptr, 0);
  auto source = Film(FourCC("YUY2")), copy = Film(FourCC("YUY2"));
  ASSERT_TRUE(control.Result() == DD_OK && source && copy);
  Paint(*source, kRed, kBlue);
  const std::vector<uint8_t> before = Bytes(*source);
  // Any line may go to any other, as 11 goes to 2 here, because each line of YUY2 has its own
  // colours. Columns have to keep their parity, since U and V alternate along a line. The last
  // part would need scaling, from 32 columns to 16.
  struct { RECTL from, to; HRESULT result; } const parts[] = {
      {{20, 11, 52, 27}, {4, 2, 36, 18}, DD_OK},
      {{21, 11, 53, 27}, {4, 2, 36, 18}, E_INVALIDARG},  // both colours would change their places
      {{20, 11, 52, 27}, {4, 2, 20, 18}, E_INVALIDARG}};
  for (const auto& [from, to, result] : parts) {
    Paint(*copy, {16, 128, 128}, {16, 128, 128});
    std::vector<uint8_t> expected = Bytes(*copy);
    // The destination comes before the source in this structure. Brightness 0, contrast 5, hue 0
    // and saturation 5 are the defaults, which change nothing, so the copy can be compared byte by
    // byte.
    const DXVA_ProcAmpControlBlt blt = {sizeof(blt), to, from, 1, 0, 5, 0, 5};
    EXPECT_EQ(control.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {copy.get(), source.get()}), result);
    for (LONG y = to.top; result == DD_OK && y < to.bottom; ++y)
      std::copy_n(&before[2 * (kWidth * (y - to.top + from.top) + from.left)], 2 * (to.right - to.left),
                  &expected[2 * (kWidth * y + to.left)]);
    const std::vector<uint8_t> copied = Bytes(*copy);
    // Finds the first byte that differs, for the message. The iterators are read only when the
    // check fails, and then they don't point to the end.
    const auto [a, b] = std::mismatch(copied.begin(), copied.end(), expected.begin());
    EXPECT_TRUE(a == copied.end()) << from.left << ": byte " << a - copied.begin() << " is " << int(*a) << ", not "
                                   << int(*b);
  }
}

// Both planes of colours have half as many lines, too.
TEST_F(VideoProcessor, CopiesPartsOfFilmsInPlanes) {
  host::FilmDevice control(*directDraw, DXVA_ProcAmpControlDevice, {kWidth, kHeight}, nullptr, 0);
  auto source = Film(FourCC("YV12")), copy = Film(FourCC("YV12")), picture = Picture(kWidth, kHeight);
  ASSERT_TRUE(control.Result() == DD_OK && source && copy && picture);
  // U changes only every 8 lines and V only every 8 columns, so subsampling loses nothing inside a
  // block of 8 by 8. The pixel at 20, 12 gets {80, 108, 140}.
  const auto colour = [](LONG x, LONG y) -> Yuv { return {60 + x, 100 + y / 8 * 8, 150 - x / 8 * 5}; };
  constexpr Yuv kGrey = {126, 128, 128};
  ASSERT_NO_FATAL_FAILURE(WriteFilm(*source, colour));
  // Two lines share one line of colours, so the first lines of source and destination must both be
  // even or both be odd: 12 to 2 and 13 to 3 work, 13 to 2 and 12 to 3 don't. The last part has 16
  // lines for 14.
  struct { RECTL from, to; HRESULT result; } const parts[] = {
      {{20, 12, 52, 28}, {4, 2, 36, 18}, DD_OK},
      {{20, 13, 52, 29}, {4, 3, 36, 19}, DD_OK},
      {{20, 13, 52, 29}, {4, 2, 36, 18}, E_INVALIDARG},
      {{20, 12, 52, 28}, {4, 3, 36, 19}, E_INVALIDARG},
      {{20, 12, 52, 28}, {4, 2, 36, 16}, E_INVALIDARG}};
  for (const auto& [from, to, result] : parts) {
    SCOPED_TRACE(testing::Message() << from.top << " to " << to.top << " - " << to.bottom);
    ASSERT_NO_FATAL_FAILURE(WriteFilm(*copy, [&](LONG, LONG) { return kGrey; }));
    const DXVA_ProcAmpControlBlt blt = {sizeof(blt), to, from, 1, 0, 5, 0, 5};
    EXPECT_EQ(control.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {copy.get(), source.get()}), result);
    const RECTL all = {0, 0, kWidth, kHeight};
    // The copy is converted to RGB by an ordinary blit, so the check looks at pixels and needn't
    // know how the planes lie in memory.
    ASSERT_EQ(picture->Blt(all, *copy, all), DD_OK);
    const std::vector<uint32_t> shown = picture->Read();
    // In the middle of areas that have one colour.
    for (LONG y = 4; y < kHeight; y += 8)
      for (LONG x = 4; x < kWidth; x += 8) {
        const bool isInside = x > to.left + 2 && x < to.right - 2 && y > to.top + 2 && y < to.bottom - 2,
                   isOutside = x < to.left - 2 || x > to.right + 2 || y < to.top - 2 || y > to.bottom + 2;
        if (!isInside && !isOutside) continue;
        // A point of the copy is traced back to the source: 12, 12 in the first part comes from
        // 28, 22, where the colour is {88, 116, 135}. Outside the part, and everywhere after a
        // refusal, the grey must remain.
        const Yuv expected =
            isInside && result == DD_OK ? colour(x - to.left + from.left, y - to.top + from.top) : kGrey;
        EXPECT_LE(Distance(shown[y * kWidth + x], RgbOf(expected)), 12) << x << ", " << y;
      }
  }
}

// Everything is in its range, and inside of the surfaces.
TEST_F(VideoProcessor, RefusesWhatItCannotAdjust) {
  host::FilmDevice control(*directDraw, DXVA_ProcAmpControlDevice, {kWidth, kHeight}, nullptr, 0);
  auto source = Film(FourCC("YUY2")), picture = Picture(40, 60);
  ASSERT_TRUE(control.Result() == DD_OK && source && picture);
  Paint(*source, kRed, kRed);
  const RECTL all = {0, 0, kWidth, kHeight}, to = {0, 0, 40, 60};
  constexpr uint32_t kBefore = 0x123456;
  // Tries one adjustment on a freshly filled picture and returns its result. It also ties the
  // result to the effect: the first pixel keeps the fill colour exactly when the call is refused.
  const auto render = [&](const RECTL& destination, const RECTL& from, float brightness, float contrast, float hue,
                          float saturation) {
    EXPECT_EQ(picture->Fill(to, kBefore), DD_OK);
    const DXVA_ProcAmpControlBlt blt = {sizeof(blt), destination, from, 1, brightness, contrast, hue, saturation};
    const HRESULT result =
        control.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {picture.get(), source.get()});
    EXPECT_EQ((picture->Read()[0] & 0xFFFFFF) == kBefore, result != DD_OK);
    return result;
  };
  // Each rectangle passes one edge of the source by a single pixel, so each of the four bounds is
  // tested on its own. The next loop does the same for the destination of 40 by 60.
  for (const RECTL& from : {RECTL{-1, 0, kWidth, kHeight}, {0, -1, kWidth, kHeight}, {0, 0, kWidth + 1, kHeight},
                            {0, 0, kWidth, kHeight + 1}})
    EXPECT_EQ(render(to, from, 0, 5, 0, 5), E_INVALIDARG) << from.left << " - " << from.right << ", " << from.bottom;
  for (const RECTL& place : {RECTL{-1, 0, 40, 60}, {0, -1, 40, 60}, {0, 0, 41, 60}, {0, 0, 40, 61}})
    EXPECT_EQ(render(place, all, 0, 5, 0, 5), E_INVALIDARG) << place.left << " - " << place.right;
  // The order is that of the parameters of render: brightness, contrast, hue, saturation.
  constexpr float kMiddle[] = {0, 5, 0, 5}, kLeast[] = {-100, 0, -180, 0}, kMost[] = {100, 10, 180, 10};
  // One control at a time leaves its middle value. Both limits belong to the range, and a
  // hundredth beyond either is refused: contrast 10 passes and 10.01 doesn't.
  for (uint32_t i = 0; i < 4; ++i)
    for (const auto& [value, result] : {std::pair{kLeast[i], DD_OK}, {kMost[i], DD_OK},
                                        {kLeast[i] - 0.01f, E_INVALIDARG}, {kMost[i] + 0.01f, E_INVALIDARG}}) {
      float values[4];
      std::copy_n(kMiddle, 4, values);
      values[i] = value;
      EXPECT_EQ(render(to, all, values[0], values[1], values[2], values[3]), result) << i << ": " << value;
    }
}

// The display may be somebody else's for a while. Films are lost, devices stay.
TEST_F(VideoProcessor, DrawsOnWhatIsShown) {
  // SetUp has already started a session with the plain profile. It has to be ended properly before
  // Start replaces it; the new one is ended by the TearDown that follows the test.
  TearDown();
  host::BoardProfile profile = host::PlainProfile(1);
  profile.miniport.shown = {kSurfaceTurned, 2};
  Start(profile);
  const DWORD code = FourCC("YUY2");
  const DXVA_VideoDesc description = Description(code);
  host::FilmDevice control(*directDraw, DXVA_ProcAmpControlDevice, {kWidth, kHeight}, &description,
                           sizeof(description));
  host::FilmDevice bob(*directDraw, DXVA_DeinterlaceBobDevice, {kWidth, kHeight}, &description, sizeof(description));
  const RECTL all = {0, 0, kWidth, kHeight}, place = {100, 100, 100 + kWidth, 100 + kHeight};
  {
    auto screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    auto source = Film(code);
    auto film = directDraw->Create(
        {.width = kWidth, .height = kHeight, .format = host::CodedFormat(code), .caps = DDSCAPS_OVERLAY});
    ASSERT_TRUE(screen && source && film);
    // The overlay shows the whole film at 100, 100, so it lies clear of the top left corner of the
    // screen, where the same frames are drawn directly.
    ASSERT_EQ(film->UpdateOverlay(*screen, place, all), DD_OK);
    for (const Yuv& colour : {kRed, kBlue}) {
      Paint(*source, colour, colour);
      for (host::DrawSurface* target : {screen.get(), film.get()}) {
        const auto frame = Bob(all, all, true, DXVA_SampleFieldInterleavedEvenFirst);
        const DXVA_ProcAmpControlBlt adjusted = {sizeof(adjusted), all, all, 1, 0, 5, 0, 5};
        // Red frames are made by bob and blue ones by control, each for the screen and for the
        // overlay. Since the second colour covers the first, a device that draws nothing is
        // noticed.
        EXPECT_EQ(colour.y == kRed.y
                      ? bob.Render(kDxvaVideoBlt, &frame, sizeof(frame), nullptr, 0, {target, source.get()})
                      : control.Render(kDxvaVideoBlt, &adjusted, sizeof(adjusted), nullptr, 0, {target, source.get()}),
                  DD_OK);
      }
      session->board.Run();
      for (int i = 0; i < 2; ++i) session->board.Blank(0);
      const host::Picture shown = session->board.Look(0);
      // The picture is turned, so a point is looked up from the far corner: 20, 20 of the screen
      // is found at width - 20, height - 20. The second point, 120, 120, lies within the overlay.
      for (const RECTL& of : {all, place})
        EXPECT_LE(Distance(host::NarrowColour(shown.At(shown.width - of.left - 20, shown.height - of.top - 20)),
                           RgbOf(colour)),
                  5)
            << of.left;
    }
  }
}

TEST_F(VideoProcessor, OutlivesItsDisplaysRest) {
  const DXVA_VideoDesc description = Description(FourCC("YUY2"));
  host::FilmDevice bob(*directDraw, DXVA_DeinterlaceBobDevice, {kWidth, kHeight}, &description, sizeof(description));
  ASSERT_EQ(bob.Result(), DD_OK);
  for (int i = 0; i < 3; ++i) {
    SCOPED_TRACE(i);
    // The surfaces of a round are lost with the mode, so each round makes new ones, while bob
    // stays the same throughout. films is declared before its surfaces and so is destroyed after
    // them.
    host::DirectDraw films(*session->heads[0]);
    const host::SurfaceWish wish = {.width = kWidth, .height = kHeight, .format = host::CodedFormat(FourCC("YUY2"))};
    const auto source = films.Create(wish), frame = films.Create(wish),
               picture = films.Create({.width = 100, .height = 37});
    ASSERT_TRUE(source && frame && picture);
    Paint(*source, kRed, kBlue);
    const auto blt = Bob({0, 0, 100, 37}, {0, 0, kWidth, kHeight}, true, DXVA_SampleFieldInterleavedOddFirst);
    const auto copy = Bob({0, 0, kWidth, kHeight}, {0, 0, kWidth, kHeight}, true, DXVA_SampleFieldInterleavedOddFirst);
    // Both ways of making a frame are tried in each round, scaled into a picture and copied into a
    // film, so that whatever bob needs for either must work again after the mode has returned.
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {picture.get(), source.get()}), DD_OK);
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &copy, sizeof(copy), nullptr, 0, {frame.get(), source.get()}), DD_OK);
    int most = 0;
    for (const uint32_t pixel : picture->Read()) most = std::max(most, Distance(pixel, RgbOf(kBlue)));
    EXPECT_LE(most, 4);
    ASSERT_TRUE(session->heads[0]->AssertMode(false));
    session->board.Overwrite();
    // While the mode is given up, Render has to fail; with which code is left open. The mode is
    // taken back afterwards, or the next round couldn't make its surfaces.
    EXPECT_NE(bob.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {picture.get(), source.get()}), DD_OK);
    ASSERT_TRUE(session->heads[0]->AssertMode(true));
  }
}

// With the controls as they are by default nothing changes; a film keeps its colours until frames are made of it.
TEST_F(VideoProcessor, AdjustsColours) {
  const DWORD code = FourCC("YUY2");
  const DXVA_VideoDesc film = Description(code);
  host::FilmDevice control(*directDraw, DXVA_ProcAmpControlDevice, {kWidth, kHeight}, &film, sizeof(film));
  host::FilmDevice bob(*directDraw, DXVA_DeinterlaceBobDevice, {kWidth, kHeight}, &film, sizeof(film));
  ASSERT_TRUE(control.Result() == DD_OK && bob.Result() == DD_OK);
  auto source = Film(code), copy = Film(code);
  auto picture = Picture(kWidth, kHeight);
  const Yuv grey = {126, 128, 128};
  Paint(*source, grey, grey);
  const RECTL all = {0, 0, kWidth, kHeight};
  DXVA_ProcAmpControlBlt blt = {sizeof(blt), all, all, 1, 0, 5, 0, 5};
  // blt is captured by reference, so changes made to it between the calls apply to the next one,
  // and stay until they are undone.
  const auto adjust = [&](host::DrawSurface& to) {
    return control.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {&to, source.get()});
  };
  // The film is a uniform grey, so the blue byte of the first pixel stands for all channels and
  // the whole picture.
  const auto shown = [&] { return picture->Read()[0] & 0xFF; };
  EXPECT_EQ(adjust(*picture), DD_OK);
  EXPECT_NEAR(shown(), 128, 6);
  // Half of the middle value halves the luma above black: 110 becomes 55, which is shown as about
  // 64 instead of 128.
  blt.Contrast = 2.5f;
  EXPECT_EQ(adjust(*picture), DD_OK);
  const uint32_t darker = shown();
  EXPECT_LT(darker, 100u);
  // NAN is neither below the least value nor above the greatest, so a test for those two alone
  // would let it through. Brightness is put back afterwards, but contrast stays at 2.5 for the
  // copy.
  blt.Brightness = NAN;
  EXPECT_EQ(adjust(*picture), E_INVALIDARG);
  blt.Brightness = 0;

  // The next two frames get them.
  EXPECT_EQ(adjust(*copy), DD_OK);
  const auto frame = Bob(all, all, true, DXVA_SampleFieldInterleavedEvenFirst);
  // All three calls ask for the same field at the same time. It is thus the number of frames made,
  // not the time, that ends the adjustment: two are darker, and the third shows the film's own
  // grey of 128.
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &frame, sizeof(frame), nullptr, 0, {picture.get(), copy.get()}), DD_OK);
    EXPECT_NEAR(shown(), i < 2 ? darker : 128, 6) << i;
  }
}

// Contrast and saturation are 1 in the middle of their ranges; brightness is told in percent.
TEST_F(VideoProcessor, FollowsThePublishedFormulas) {
  const DXVA_VideoDesc film = Description(FourCC("YUY2"));
  host::FilmDevice control(*directDraw, DXVA_ProcAmpControlDevice, {kWidth, kHeight}, &film, sizeof(film));
  ASSERT_EQ(control.Result(), DD_OK);
  auto source = Film(FourCC("YUY2")), picture = Picture(kWidth, kHeight);
  const RECTL all = {0, 0, kWidth, kHeight};
  for (const Yuv& colour : {Yuv{120, 100, 150}, {90, 150, 110}, {160, 128, 128}, kRed}) {
    Paint(*source, colour, colour);
    for (float hue : {-180.0f, -90.0f, -30.0f, 0.0f, 45.0f, 120.0f})
      for (float saturation : {0.0f, 2.5f, 5.0f, 8.0f})
        for (float contrast : {2.5f, 5.0f, 6.0f})
          for (float brightness : {-10.0f, 0.0f, 5.0f}) {
            const DXVA_ProcAmpControlBlt blt = {sizeof(blt), all, all, 1, brightness, contrast, hue, saturation};
            ASSERT_EQ(control.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {picture.get(), source.get()}),
                      DD_OK);
            // Contrast also scales the colours, so saturation is multiplied by it. With contrast
            // 2.5 and saturation 5, s is 0.5 and both luma and colours are halved.
            const double c = contrast / 5, s = c * saturation / 5, angle = hue * M_PI / 180, u = colour.u - 128,
                         v = colour.v - 128;
            // Contrast works on luma above black, and brightness is added after it, unscaled: 5
            // adds about 9.8. For {160, 128, 128} with contrast 6 and brightness 5, y is 144 * 1.2
            // + 9.8 = 182.6, which gives 213 in each channel.
            const double y = (colour.y - 16) * c + brightness * 0.0077 * 255;
            // Hue turns the pair of U and V around its zero: at -90 degrees the new U is -v and
            // the new V is u, each times s.
            const double newU = (u * std::cos(angle) + v * std::sin(angle)) * s,
                         newV = (v * std::cos(angle) - u * std::sin(angle)) * s;
            const auto whole = [](double value) { return int(std::lround(std::clamp(value, 0.0, 255.0))); };
            // Only the final channels are clamped. Clamping luma or colours earlier would give
            // other results for strong settings.
            const std::array<int, 3> expected = {whole(1.164 * y + 1.596 * newV),
                                                 whole(1.164 * y - 0.813 * newV - 0.391 * newU),
                                                 whole(1.164 * y + 2.018 * newU)};
            EXPECT_LE(Distance(picture->Read()[0], expected), 6)
                << colour.y << " " << colour.u << " " << colour.v << ": hue " << hue << ", saturation " << saturation
                << ", contrast " << contrast << ", brightness " << brightness << ": " << std::hex << picture->Read()[0]
                << " for " << std::dec << expected[0] << " " << expected[1] << " " << expected[2];
          }
  }
}

TEST_F(VideoProcessor, SaysWhatItCan) {
  const DXVA_VideoDesc film = Description(FourCC("UYVY")), planes = Description(FourCC("YV12"));
  host::FilmDevice container(*directDraw, DXVA_DeinterlaceContainerDevice, {kWidth, kHeight}, nullptr, 0);
  ASSERT_EQ(container.Result(), DD_OK);
  // Questions go through Render as well: the function code says what is asked, and the two buffers
  // take the question and the answer. No surfaces are needed.
  const auto ask = [&](DWORD function, const auto& question, auto& answer) {
    return container.Render(function, &question, sizeof(question), &answer, sizeof(answer));
  };
  DXVA_DeinterlaceQueryAvailableModes modes;
  EXPECT_EQ(ask(kDxvaQueryAvailableModes, film, modes), DD_OK);
  EXPECT_TRUE(modes.Size == 20 && modes.NumGuids == 1 && modes.Guids[0] == DXVA_DeinterlaceBobDevice);
  // Films in planes can't be made into frames. modes still held 1 from the answer before, so the 0
  // shows that the refused call has cleared the count.
  EXPECT_EQ(ask(kDxvaQueryAvailableModes, planes, modes), E_INVALIDARG);
  EXPECT_EQ(modes.NumGuids, 0u);

  DXVA_DeinterlaceQueryModeCaps mode = {sizeof(mode), DXVA_DeinterlaceBobDevice, film};
  DXVA_DeinterlaceCaps caps;
  EXPECT_EQ(ask(kDxvaQueryModeCaps, mode, caps), DD_OK);
  EXPECT_TRUE(caps.Size == 32 && caps.d3dOutputFormat == FourCC("UYVY") && caps.VideoProcessingCaps == 7 &&
              caps.DeinterlaceTechnology == DXVA_DeinterlaceTech_BOBVerticalStretch);
  // The device that adjusts colours is no way of deinterlacing, so it has no capabilities to tell
  // here.
  mode.Guid = DXVA_ProcAmpControlDevice;
  EXPECT_EQ(ask(kDxvaQueryModeCaps, mode, caps), E_INVALIDARG);

  DXVA_ProcAmpControlCaps controls;
  EXPECT_EQ(ask(kDxvaProcAmpQueryCaps, film, controls), DD_OK);
  // The four controls are single bits, and 15 is all of them together. Below, 16 is the next bit,
  // which belongs to no control.
  EXPECT_EQ(controls.ProcAmpControlProps, 15u);
  DXVA_ProcAmpControlQueryRange range = {sizeof(range), DXVA_ProcAmp_Saturation, film};
  DXVA_VideoPropertyRange values;
  EXPECT_EQ(ask(kDxvaProcAmpQueryRange, range, values), DD_OK);
  EXPECT_TRUE(values.MaxValue == 10 && values.DefaultValue == 5 && values.StepSize == 0.01f);
  // The limits are the ones that RefusesWhatItCannotAdjust holds Render to, so the two must be
  // changed together. A range is four floats without gaps: least, greatest, default and step. That
  // is why memcmp can compare them.
  const std::map<DWORD, DXVA_VideoPropertyRange> ranges = {{DXVA_ProcAmp_Brightness, {-100, 100, 0, 1}},
                                                           {DXVA_ProcAmp_Contrast, {0, 10, 5, 0.01f}},
                                                           {DXVA_ProcAmp_Hue, {-180, 180, 0, 1}}};
  for (const auto& [property, expected] : ranges) {
    range.ProcAmpControlProp = property;
    EXPECT_EQ(ask(kDxvaProcAmpQueryRange, range, values), DD_OK);
    EXPECT_EQ(std::memcmp(&values, &expected, sizeof values), 0) << property;
  }
  range.ProcAmpControlProp = 16;
  EXPECT_EQ(ask(kDxvaProcAmpQueryRange, range, values), E_INVALIDARG);
  // An answer of four bytes has no room for the modes. The call must be refused and must not write
  // even the part that would fit.
  DWORD small = 7;
  EXPECT_EQ(ask(kDxvaQueryAvailableModes, film, small), E_INVALIDARG);
  EXPECT_EQ(small, 7u);
}

// Whatever the rectangles and surfaces are, only the target changes.
TEST_F(VideoProcessor, KeepsToItsTarget) {
  const int calls = Given("CALLS", 200);
  // A fixed seed makes the calls repeatable; CALLS and SEED allow longer or different runs.
  std::mt19937 random(5 + Given("SEED"));
  const auto pick = [&](std::initializer_list<LONG> values) { return values.begin()[random() % values.size()]; };
  const DXVA_VideoDesc film = Description(FourCC("YUY2"));
  host::FilmDevice control(*directDraw, DXVA_ProcAmpControlDevice, {kWidth, kHeight}, &film, sizeof(film));
  host::FilmDevice bob(*directDraw, DXVA_DeinterlaceBobDevice, {kWidth, kHeight}, &film, sizeof(film));
  // guard, source and last are never targets, and all start with the same contents, so one copy of
  // the bytes serves to check the three. second is drawn on, so it isn't compared at the end.
  auto guard = Film(FourCC("YUY2")), source = Film(FourCC("YUY2")), second = Film(FourCC("YUY2")),
       last = Film(FourCC("YUY2"));
  auto picture = Picture(100, 60), planes = Film(FourCC("YV12"));
  for (auto& one : {guard, source, second, last}) Paint(*one, kRed, kBlue);
  const std::vector<uint8_t> before = Bytes(*guard);
  const auto rectangle = [&] {
    const auto side = [&] {
      // The values lie at, just beyond and far beyond the edges. With the largest and smallest
      // LONG, a width or height taken as a plain difference would overflow 32 bits. Sides are
      // drawn independently, so rectangles may also be empty or reversed.
      return pick({0, 0, 1, 7, 30, kHeight, kWidth, kWidth + 1, 100, -1, 0x7FFFFFFF, LONG(0x80000000)});
    };
    // Half of the rectangles are the whole film, so that a fair share of the calls isn't stopped
    // by its rectangles and reaches the drawing.
    return random() % 2 ? RECTL{0, 0, kWidth, kHeight} : RECTL{side(), side(), side(), side()};
  };
  for (int i = 0; i < calls; ++i) {
    // Target and source are chosen independently, so a target may be missing, planes may meet a
    // device made for YUY2, and a picture may be drawn onto itself.
    host::DrawSurface* const targets[] = {picture.get(), second.get(), planes.get(), nullptr};
    host::DrawSurface* const sources[] = {source.get(), source.get(), planes.get(), picture.get()};
    const std::vector<host::DrawSurface*> surfaces = {targets[random() % 4], sources[random() % 4]};
    if (random() % 2) {
      const auto blt = Bob(rectangle(), rectangle(), random() % 2, random() % 6);
      // The result doesn't matter here: a call may be refused or carried out, as long as it leaves
      // the other films alone.
      bob.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, surfaces);
    } else {
      const auto value = [&] { return float(pick({0, 1, 5, 10, 11, -100, 180, -181})); };
      const DXVA_ProcAmpControlBlt blt = {sizeof(blt), rectangle(), rectangle(), 1, value(), value(), value(), value()};
      control.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, surfaces);
    }
  }
  for (auto& one : {guard, source, last}) EXPECT_EQ(Bytes(*one), before);
}

}  // namespace
