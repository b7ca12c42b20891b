// The board makes frames of fields, and adjusts the colours of films.
#include <cmath>

#include "host/engine/film_device.h"
#include "tests/session/session.h"

namespace {

constexpr int kWidth = 64, kHeight = 48;

struct Yuv { int y, u, v; };
constexpr Yuv kRed = {81, 90, 240}, kBlue = {41, 240, 110};

// By ITU-R BT.601.
std::array<int, 3> RgbOf(const Yuv& colour) {
  const double y = 1.164 * (colour.y - 16), u = colour.u - 128, v = colour.v - 128;
  const auto whole = [](double value) { return int(std::lround(std::clamp(value, 0.0, 255.0))); };
  return {whole(y + 1.596 * v), whole(y - 0.813 * v - 0.391 * u), whole(y + 2.018 * u)};
}
int Distance(uint32_t pixel, const std::array<int, 3>& colour) {
  int most = 0;
  for (int k = 0; k < 3; ++k) most = std::max(most, std::abs(int(pixel >> (16 - 8 * k) & 0xFF) - colour[k]));
  return most;
}

class VideoProcessor : public testing::Test {
 protected:
  void SetUp() override {
    session = std::make_unique<Session>(host::PlainProfile(1, 0x0001));
    ASSERT_TRUE(session->Load() && session->EnableHead(0));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
    directDraw.emplace(*session->heads[0]);
  }
  void TearDown() override {
    directDraw.reset();
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  std::shared_ptr<host::DrawSurface> Film(DWORD code, int width = kWidth, int height = kHeight) {
    return directDraw->Create({.width = DWORD(width), .height = DWORD(height), .format = host::CodedFormat(code)});
  }
  std::shared_ptr<host::DrawSurface> Picture(int width, int height) {
    return directDraw->Create({.width = DWORD(width), .height = DWORD(height)});
  }
  // Even lines have the first colour, odd ones the second.
  static void Paint(host::DrawSurface& film, const Yuv& even, const Yuv& odd) {
    const bool isYuy2 = film.Format().dwFourCC == FourCC("YUY2");
    host::DrawSurface::Pixels pixels;
    ASSERT_EQ(film.Lock(pixels), DD_OK);
    for (int y = 0; y < film.Size().cy; ++y)
      for (int x = 0; x < film.Size().cx; ++x) {
        const Yuv& colour = y & 1 ? odd : even;
        uint8_t* at = pixels.data + y * pixels.pitch + 2 * x;
        at[!isYuy2] = colour.y;
        at[isYuy2] = x & 1 ? colour.v : colour.u;
      }
    film.Unlock();
  }
  static DXVA_VideoDesc Description(DWORD code, int width = kWidth, int height = kHeight) {
    return {sizeof(DXVA_VideoDesc), DWORD(width), DWORD(height), DXVA_SampleFieldInterleavedEvenFirst, code, {}, {}};
  }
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
    Paint(*source, kRed, kBlue);
    for (const auto& [width, height] : {std::pair{kWidth, kHeight}, {100, 37}, {200, 180}, {20, 10}}) {
      auto picture = Picture(width, height);
      for (bool isFirst : {true, false})
        for (DWORD order : {DXVA_SampleFieldInterleavedEvenFirst, DXVA_SampleFieldInterleavedOddFirst}) {
          SCOPED_TRACE(testing::Message() << code << " " << width << " " << isFirst << " " << order);
          const auto blt = Bob({0, 0, width, height}, {0, 0, kWidth, kHeight}, isFirst, order);
          EXPECT_EQ(bob.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {picture.get(), source.get()}), DD_OK);
          const bool isEven = isFirst == (order == DXVA_SampleFieldInterleavedEvenFirst);
          int most = 0;
          for (const uint32_t pixel : picture->Read()) most = std::max(most, Distance(pixel, RgbOf(isEven ? kRed : kBlue)));
          EXPECT_LE(most, 4);
        }
    }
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
  const auto adjust = [&](host::DrawSurface& to) {
    return control.Render(kDxvaVideoBlt, &blt, sizeof(blt), nullptr, 0, {&to, source.get()});
  };
  const auto shown = [&] { return picture->Read()[0] & 0xFF; };
  EXPECT_EQ(adjust(*picture), DD_OK);
  EXPECT_NEAR(shown(), 128, 6);
  blt.Contrast = 2.5f;
  EXPECT_EQ(adjust(*picture), DD_OK);
  const uint32_t darker = shown();
  EXPECT_LT(darker, 100u);
  blt.Brightness = NAN;
  EXPECT_EQ(adjust(*picture), E_INVALIDARG);
  blt.Brightness = 0;

  // The next two frames get them.
  EXPECT_EQ(adjust(*copy), DD_OK);
  const auto frame = Bob(all, all, true, DXVA_SampleFieldInterleavedEvenFirst);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(bob.Render(kDxvaVideoBlt, &frame, sizeof(frame), nullptr, 0, {picture.get(), copy.get()}), DD_OK);
    EXPECT_NEAR(shown(), i < 2 ? darker : 128, 6) << i;
  }
}

}  // namespace
