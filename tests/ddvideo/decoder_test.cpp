// The board decodes films.
#include <map>
#include <random>
#include <thread>

#include "tests/ddvideo/foretold_film.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/session.h"

namespace {

// Sends made-up macroblocks to the display driver's film decoder and compares the pictures read
// back with the same macroblocks worked out in software. Scene makes macroblocks that stand alone
// and Predicted makes ones that lean on other pictures. A test hands both kinds to Foretell for
// the expected Film and to FilmPlayer::Send for the board, then measures the two with Distance.
// Other tests question the driver directly: about formats and buffer sizes, about who may hold the
// decoder, and about input that makes no sense. Start loads the session before anything else, and
// Stop unloads it and expects nothing to be left behind.
constexpr int kWidth = 176, kHeight = 144;

// Google Test builds a new fixture for each test, so the session and the random series start
// afresh and the tests don't depend on their order. Within a test, Start may be called again after
// Stop to go through several chips.
class Decoder : public testing::Test {
 protected:
  // Returns void because ASSERT_TRUE can only return from such functions. On a second call the new
  // session is built before the assignment destroys the old one, which Stop has unloaded by then.
  void Start(uint32_t chip = 0x0001, uint32_t copiesByCpu = 0) {
    session = std::make_unique<Session>(host::PlainProfile(2, chip));
    // The option is set before Load, as ShowsOnTheDesktopThatItWorks does with its own.
    session->miniport.SetOption("3D.DdBlitSoft", copiesByCpu);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(640, 480, 32)));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
  }
  // Goes after Start, whose session it extends by head 1. Tests with one screen leave that head
  // off.
  void StartSecond() {
    ASSERT_TRUE(session->EnableHead(1));
    ASSERT_TRUE(session->heads[1]->EnableSurface() && session->heads[1]->EnableDirectDraw());
  }
  // Tries to open a decoder and reports how that went instead of asserting, since many callers
  // expect a refusal. emplace first destroys a device that `device` still holds, so an earlier
  // attempt is gone before the new one is made.
  static HRESULT Open(host::DirectDraw& directDraw, std::optional<host::FilmDevice>& device) {
    const DXVA_ConnectMode mode = {DXVA_ModeMPEG2_A, 0xA};
    device.emplace(directDraw, DXVA_ModeMPEG2_A, SIZEL{kWidth, kHeight}, &mode, sizeof(mode));
    return device->Result();
  }
  // Whatever a test has opened on the session should be closed by now, because LeftBehind is
  // compared with an empty list. That is why most tests keep their DirectDraw and player in an
  // inner block.
  void Stop() {
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  // Every block has samples of its own.
  std::vector<Macroblock> Scene(int width, int height, bool hasFields = false) {
    std::vector<Macroblock> all;
    // The height is rounded up to whole macroblocks and the width down: 176 x 144 gives 11 * 9 =
    // 99.
    for (int i = 0; i < width / 16 * ((height + 15) / 16); ++i) {
      Macroblock macroblock;
      macroblock.address = i;
      if (hasFields && i % 3 == 0) macroblock.type |= kMacroblockFieldResidual;
      for (Block& block : macroblock.blocks) {
        // The slopes keep the samples within eight signed bits: the least is -100 - 7 * 4 = -128,
        // the largest 60 + 7 * 4 + 7 * 4 = 116. Foretell and the board therefore have nothing to
        // clip in these blocks.
        const int start = Number(-100, 60), across = Number(-4, 4), down = Number(0, 4);
        for (int k = 0; k < 64; ++k) block[k] = start + k % 8 * across + k / 8 * down;
      }
      all.push_back(macroblock);
    }
    return all;
  }
  // Macroblocks of every kind. `unit`: of the vectors, in half samples; 4 keeps to whole samples of the colours, too.
  std::vector<Macroblock> Predicted(const FilmPlayer& player, bool hasBackward, int unit) {
    // Walks the picture in address order and rolls a kind from 0 to 9: 0 to 7 are predicted, 8 and
    // 9 are not. The addresses and the skips together cover the whole picture once, so a Film
    // foretold from the result has no stale macroblocks. Only the size and the fields of the
    // player are read.
    std::vector<Macroblock> all;
    const bool isField = player.fields != 3;
    // A single field has half the rows of its frame: 96 x 96 becomes 6 columns and 3 rows.
    // `fields` is 3 for a whole frame, and 1 or 2 for one field.
    const int height = isField ? player.height / 2 : player.height, columns = player.width / 16, rows = height / 16;
    // The step uses the macroblock just added, so one with 14 skips moves the address on by 15.
    // The body ends with push_back on each pass, so back() has something to return.
    for (int i = 0; i < columns * rows; i += 1 + all.back().skips) {
      Macroblock macroblock;
      macroblock.address = i;
      const int kind = Number(0, 9);
      if (kind < 8) {
        // Without a direction it is the first one.
        macroblock.type = (hasBackward ? Number(1, 3) : Number(0, 3) != 0) * kMacroblockForward;
        const bool isByField = Number(0, 2) == 0;
        // Field motion comes in about one of three. The four select bits are set at random, but
        // only where fields are chosen at all: with field motion, or in a field picture.
        macroblock.type |= isByField ? kMacroblockFieldMotion : kMacroblockFrameMotion;
        if (isByField || isField) macroblock.type |= Number(0, 15) * kMacroblockFieldSelect;
        const int x = i % columns * 16, y = i / columns * 16;
        // Each vector moves its block by up to 24 samples and keeps it inside the reference
        // picture. The limits are doubled into half samples, divided by the step and multiplied
        // again, which leaves multiples of the step. In the first column with unit 4, horz is
        // drawn as 0 to 12 and becomes 0 to 48 half samples, or 24 samples to the right.
        for (DXVA_MVvalue& vector : macroblock.vectors) {
          // Within a frame, a field has every other row, so the vertical step doubles. With unit 4
          // the vectors move by 8 half samples, which is 4 rows of the frame and 2 of the field.
          const int down = isByField && !isField ? 2 * unit : unit;
          vector.horz = Number(std::max(-x, -24) * 2 / unit, std::min(player.width - 16 - x, 24) * 2 / unit) * unit;
          vector.vert = Number(std::max(-y, -24) * 2 / down, std::min(height - 16 - y, 24) * 2 / down) * down;
        }
      }
      // In a field picture the rows already belong to one field, so the residuals aren't split
      // again.
      if (Number(0, 2) == 0 && !isField) macroblock.type |= kMacroblockFieldResidual;
      // Kinds 0 to 3 have residuals of zero and so show the bare prediction. Kind 7 goes up to 250
      // either way, beyond eight signed bits, so that the sum with the prediction has to be
      // clipped as well. The others stay within 40.
      const int largest = kind == 7 ? 250 : kind < 4 ? 0 : 40;
      for (Block& block : macroblock.blocks)
        if (Number(0, 2))
          for (int& value : block) value = Number(-largest, largest);
      // A run of skipped macroblocks begins here, longer than a row so that it crosses into the
      // next. With 11 columns it is 14, and after address 0 comes 15. In the last row, at address
      // 88 of 99, it is cut to 10 so that the run ends with the picture. Vectors and type are
      // reset to a plain forward copy, and the residuals of kind 0 are zero already.
      if (kind == 0 && i % columns == 0) {
        macroblock.type = kMacroblockForward | kMacroblockFrameMotion;
        for (DXVA_MVvalue& vector : macroblock.vectors) vector = {};
        macroblock.skips = std::min(columns + 3, columns * rows - 1 - i);
      }
      all.push_back(macroblock);
    }
    return all;
  }
  // Both ends are included, and `least` must not exceed `most`. Each call moves the shared series
  // on, so a new call anywhere changes what later ones in the same test give.
  int Number(int least, int most) { return std::uniform_int_distribution<>(least, most)(random); }

  // Each new Session replaces the former one. Players, DirectDraw objects and artists work on its
  // heads.
  std::unique_ptr<Session> session;
  // The same SEED repeats the same macroblocks, which makes a failure easy to bring back.
  std::mt19937 random{7 + Given("SEED")};
};

TEST_F(Decoder, ShowsPicturesThatPredictNothing) {
  // The third round repeats the first chip with DdBlitSoft set, so the same pictures must come out
  // when that option is on.
  for (const auto& [chip, copiesByCpu] : {std::pair{0x0001, 0}, {0x0401, 0}, {0x0001, 1}}) {
    Start(chip, copiesByCpu);
    {
      // The inner block ends the player and then its DirectDraw before Stop looks for leftovers.
      host::DirectDraw directDraw(*session->heads[0]);
      FilmPlayer player(directDraw, kWidth, kHeight);
      ASSERT_TRUE(player.IsReady());
      // The second round sends the picture with 3 as Send's last argument and splits a third of
      // the residuals by fields. Both rounds write picture 0, so the second also has to replace
      // what the first left there.
      for (int calls : {1, 3}) {
        SCOPED_TRACE(testing::Message() << chip << " " << calls << " " << copiesByCpu);
        const std::vector<Macroblock> scene = Scene(kWidth, kHeight, calls == 3);
        Film expected(kWidth, kHeight);
        for (const Macroblock& macroblock : scene) Foretell(expected, macroblock, nullptr, nullptr);
        EXPECT_EQ(player.Send(0, scene, -1, -1, calls), DD_OK);
        // Without prediction there is no rounding between samples to disagree about, so the match
        // must be exact.
        EXPECT_EQ(Distance(player.Read(0), expected), 0);
      }
    }
    Stop();
  }
}

TEST_F(Decoder, WritesFilmsOnShow) {
  Start();
  {
    host::DirectDraw directDraw(*session->heads[0]);
    FilmPlayer player(directDraw, kWidth, kHeight);
    auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
    // Takes the place of the player's own first picture, so that the decoder draws straight into a
    // surface that the overlay is showing.
    auto& film = player.pictures[0] = directDraw.Create(
        {.width = kWidth, .height = kHeight, .format = host::CodedFormat(FourCC("YV12")), .caps = DDSCAPS_OVERLAY});
    ASSERT_TRUE(player.IsReady() && screen);
    const RECTL all = {0, 0, kWidth, kHeight};
    ASSERT_EQ(film->UpdateOverlay(*screen, all, all), DD_OK);
    // Two levels of grey on the same overlay: the second must appear without another
    // UpdateOverlay.
    for (const int luma : {60, 180}) {
      std::vector<Macroblock> scene = Scene(kWidth, kHeight);
      for (Macroblock& macroblock : scene)
        for (int i = 0; i < 6; ++i) macroblock.blocks[i].fill(i < 4 ? luma - 128 : 0);
      EXPECT_EQ(player.Send(0, scene), DD_OK);
      session->board.Run();
      for (int i = 0; i < 2; ++i) session->board.Blank(0);
      // The screen has full range while film luma runs from 16 to 235. 60 gives 44 * 255 / 219 =
      // 51, and 180 gives 190. The tolerance of 3 leaves room for the conversion on the way.
      EXPECT_NEAR(int(host::NarrowColour(session->board.Look(0).At(60, 50)) & 0xFF), (luma - 16) * 255 / 219, 3);
    }
  }
  Stop();
}

// The film is looked at when it has ended: the board works late, and the player writes new buffers all the time.
// Meanwhile others draw. CALLS=6 adds the larger films, which take long.
TEST_F(Decoder, PredictsPictures) {
  constexpr struct { uint32_t chip; int width, height;
  } kFilms[] = {{0x0001, 352, 240}, {0x0401, 352, 240}, {0x0001, 720, 576},
                {0x0401, 720, 576}, {0x0001, 720, 480}, {0x0401, 720, 480}};
  uint32_t films = Given("CALLS", 2);
  for (const auto& [chip, width, height] : kFilms) {
    // CALLS counts the rows of kFilms to go through. The default of 2 gives the small film on both
    // chips.
    if (!films--) break;
    SCOPED_TRACE(testing::Message() << chip << ", " << width << " x " << height);
    Start(chip);
    {
      host::DirectDraw directDraw(*session->heads[0]);
      FilmPlayer player(directDraw, width, height);
      ASSERT_TRUE(player.IsReady());
      Artist artist(*session->heads[0], chip + Given("SEED"));
      // The player runs this while it sends, so the artist's drawing and the decoder's work get
      // mixed on the same head. The artist's own check at the end shows whether its drawing came
      // through unharmed.
      player.between = [&] { artist.Draw(5); };
      Film first(width, height), last = first, between = first;
      const std::vector<Macroblock> scene = Scene(width, height);
      for (const Macroblock& macroblock : scene) Foretell(first, macroblock, nullptr, nullptr);
      EXPECT_EQ(player.Send(0, scene), DD_OK);
      const std::vector<Macroblock> next = Predicted(player, false, 4);
      // Foretold from `first` as computed, not as read from the board, so nothing has to be read
      // back before the next picture is sent.
      for (const Macroblock& macroblock : next) Foretell(last, macroblock, &first, nullptr);
      EXPECT_EQ(player.Send(1, next, 0, -1, 2), DD_OK);
      const std::vector<Macroblock> middle = Predicted(player, true, 4);
      for (const Macroblock& macroblock : middle) Foretell(between, macroblock, &first, &last);
      // The third picture leans on both earlier ones while neither has been read. If the board
      // took them in the wrong order, it would predict from unfinished pictures.
      EXPECT_EQ(player.Send(2, middle, 0, 1, 3), DD_OK);
      // Vectors with unit 4 land on whole samples, so forward prediction must match exactly. The
      // next picture may be off by 1, as it averages two references.
      EXPECT_EQ(Distance(player.Read(1), last), 0);
      EXPECT_LE(Distance(player.Read(2), between), 1);

      // Between samples, and between two pictures, the board rounds in its own way.
      const std::vector<Macroblock> fine = Predicted(player, true, 1);
      // `between` isn't cleared first: the macroblocks of `fine` and their skips cover the whole
      // picture.
      for (const Macroblock& macroblock : fine) Foretell(between, macroblock, &first, &last);
      EXPECT_EQ(player.Send(3, fine, 0, 1), DD_OK);
      EXPECT_LE(Distance(player.Read(3), between), 1);
      EXPECT_EQ(artist.Difference(), "");
    }
    Stop();
  }
}

// Each frame comes as two pictures, either field first. Second ones may be predicted from the first.
TEST_F(Decoder, PredictsSingleFields) {
  constexpr int kSide = 96;
  constexpr struct {
    // Indices of the reference pictures, -1 for none, then the step of the vectors and the
    // distance allowed. The last two rows use both directions, where averaging may differ by 1.
    int forward, backward, unit, rounding;
  } kFrames[] = {{0, -1, 4, 0}, {1, -1, 4, 0}, {1, 2, 4, 1}, {1, 2, 1, 1}};
  for (uint32_t chip : {0x0001, 0x0401}) {
    Start(chip);
    {
      host::DirectDraw directDraw(*session->heads[0]);
      FilmPlayer player(directDraw, kSide, kSide);
      ASSERT_TRUE(player.IsReady());
      std::vector<Film> films(FilmPlayer::kPictures, Film(kSide, kSide));
      const std::vector<Macroblock> scene = Scene(kSide, kSide);
      for (const Macroblock& macroblock : scene) Foretell(films[0], macroblock, nullptr, nullptr);
      EXPECT_EQ(player.Send(0, scene), DD_OK);
      for (int i = 0; i < int(std::size(kFrames)); ++i) {
        SCOPED_TRACE(testing::Message() << chip << ", frame " << i);
        const auto& [forward, backward, unit, rounding] = kFrames[i];
        // Frames 0 to 3 go to pictures 1, 2, 3 and 3. The last two are both predicted from 1 and
        // 2, so the final one may overwrite its forerunner, which nothing refers to.
        const int picture = std::min(i + 1, 3);
        Film& film = films[picture];
        for (const int second : {0, 1}) {
          // Even frames begin with field 0, odd ones with field 1.
          const int field = (i + second) % 2;
          player.fields = 1 << field;
          player.isSecondField = second;
          // The very first field stands alone and its partner is predicted, so one frame mixes
          // both kinds of picture.
          const bool isIntra = i == 0 && !second;
          const std::vector<Macroblock> all =
              isIntra ? Scene(kSide, kSide / 2) : Predicted(player, backward >= 0, unit);
          Film before = films[forward];
          // The second field of a forward-only frame may refer to the first field of the same
          // frame. That field is therefore copied over the one from the older frame before
          // anything is foretold. `before` is a copy, so films[forward] stays intact for later
          // frames.
          if (second && backward < 0) TakeField(before, film, 1 - field);
          for (const Macroblock& macroblock : all)
            Foretell(film, macroblock, &before, &films[std::max(backward, 0)], field);
          EXPECT_EQ(player.Send(picture, all, isIntra ? -1 : forward, backward, 1 + second), DD_OK);
        }
        EXPECT_LE(Distance(player.Read(picture), film), rounding);
      }
    }
    Stop();
  }
}

// The first row is lost on its way. Only then come macroblocks that are predicted by fields, and none of them has
// samples beyond eight bits.
TEST_F(Decoder, TakesWhatComesOfAPicture) {
  Start();
  {
    host::DirectDraw directDraw(*session->heads[0]);
    FilmPlayer player(directDraw, kWidth, kHeight);
    ASSERT_TRUE(player.IsReady());
    const std::vector<Macroblock> scene = Scene(kWidth, kHeight);
    Film first(kWidth, kHeight), second = first, third = first;
    for (const Macroblock& macroblock : scene) Foretell(first, macroblock, nullptr, nullptr);
    EXPECT_EQ(player.Send(0, scene), DD_OK);
    const std::vector<Macroblock> next = Predicted(player, false, 4);  // leaves something everywhere
    for (const Macroblock& macroblock : next) Foretell(second, macroblock, &first, nullptr);
    EXPECT_EQ(player.Send(1, next, 0), DD_OK);

    // 11 columns and 99 macroblocks put `half` at 55: addresses 11 to 54 use frame motion, 55 to
    // 98 field motion.
    const int columns = kWidth / 16, count = columns * (kHeight / 16), half = (columns + count) / 2;
    std::vector<Macroblock> rest;
    for (int i = columns; i < count; ++i) {
      Macroblock macroblock;
      macroblock.address = i;
      macroblock.type = kMacroblockForward |
                        (i < half ? kMacroblockFrameMotion : kMacroblockFieldMotion | 4 * kMacroblockFieldSelect);
      // In the first half, -180 goes beyond eight signed bits. The second half gets just 0, 1 or
      // 2, so there the small residuals are on their own with the field motion.
      macroblock.blocks[0].fill(i < half ? -180 : i % 3);
      rest.push_back(macroblock);
    }
    // The lost row is expected as 128 in all three planes, not as leftovers of the pictures
    // before. It is 16 rows high in luma and 8 in the colours.
    for (int k = 0; k < 3; ++k) std::fill_n(third.planes[k].begin(), third.Width(k) * (k ? 8 : 16), 128);
    for (const Macroblock& macroblock : rest) Foretell(third, macroblock, &second, nullptr);
    EXPECT_EQ(player.Send(2, rest, 1, -1, 2), DD_OK);
    EXPECT_EQ(Distance(player.Read(2), third), 0);
  }
  Stop();
}

TEST_F(Decoder, LaysPicturesOverFilms) {
  for (uint32_t chip : {0x0001, 0x0401}) {
    SCOPED_TRACE(chip);
    Start(chip);
    {
      host::DirectDraw directDraw(*session->heads[0]);
      FilmPlayer player(directDraw, kWidth, kHeight);
      ASSERT_TRUE(player.IsReady());
      Film film(kWidth, kHeight);
      const std::vector<Macroblock> scene = Scene(kWidth, kHeight);
      for (const Macroblock& macroblock : scene) Foretell(film, macroblock, nullptr, nullptr);
      EXPECT_EQ(player.Send(0, scene), DD_OK);
      DXVA_AYUVsample2 table[16];
      // The alpha of the table is 0 throughout, while the expected picture takes its alpha from
      // the texels. A driver that used the table's would lay on nothing.
      for (auto& [cr, cb, y, alpha] : table) cr = random(), cb = random(), y = random(), alpha = 0;
      std::vector<uint32_t> texels(kWidth * kHeight);
      // The low four bits choose the colour and the high four are the alpha, from 0 to 15.
      for (uint32_t& texel : texels) texel = random() & 0xFF;
      // It leads out of the picture on the right and above.
      // Two others come first, and the board is late.
      DXVA_AYUVsample2 other[16] = {};
      EXPECT_EQ(player.Blend(0, 2, texels, table, {0, 0, kWidth, kHeight}, {0, 0, kWidth, kHeight}), DD_OK);
      EXPECT_EQ(player.Blend(0, 3, texels, other, {0, 0, kWidth, kHeight}, {0, 0, kWidth, kHeight}), DD_OK);
      // 100 x 50 texels land at x 96 to 195 and y -20 to 29. The picture ends at 176, so 20
      // columns are cut on the right and 20 rows at the top.
      EXPECT_EQ(player.Blend(0, 1, texels, table, {8, 10, 108, 60}, {kWidth - 80, -20, kWidth + 20, 30}), DD_OK);
      for (int k = 0; k < 3; ++k) {
        const int scale = k ? 2 : 1;
        for (int y = 0; y < 30 / scale; ++y)
          for (int x = (kWidth - 80) / scale; x < kWidth / scale; ++x) {
            // Row 0 of the picture shows texel row 10 + 20 = 30, and column 96 shows texel column
            // 8. The colour planes have half the size and take every second texel in both
            // directions.
            const uint32_t texel = texels[(y * scale + 30) * kWidth + x * scale - (kWidth - 80) + 8];
            const DXVA_AYUVsample2& colour = table[texel & 15];
            const int over = k == 0 ? colour.bY_Value : k == 1 ? colour.bCbValue : colour.bCrValue, alpha = texel >> 4;
            // Weights are out of 15, so alpha 15 covers fully and 0 leaves the film. With 100 in
            // the film, 40 on top and alpha 5 it gives (100 * 10 + 40 * 5) / 15 = 80.
            film.At(k, x, y) = (film.At(k, x, y) * (15 - alpha) + over * alpha) / 15;
          }
      }
      EXPECT_LE(Distance(player.Read(1), film), 2);

      // Nothing of it is seen where a rectangle is empty, or lies beside the picture.
      constexpr RECTL kSome = {8, 10, 40, 30};
      // An empty target, a target just below the picture, and an empty source. The film must still
      // be copied to picture 2 in each case, so it has to equal picture 0.
      for (const auto& [from, to] : {std::pair{kSome, RECTL{20, 20, 20, 40}},
                                     {kSome, {0, kHeight, 20, kHeight + 20}},
                                     {RECTL{8, 10, 8, 30}, kSome}}) {
        EXPECT_EQ(player.Blend(0, 2, texels, table, from, to), DD_OK);
        EXPECT_EQ(Distance(player.Read(2), player.Read(0)), 0) << to.left << ", " << to.top;
      }

      // However large the rectangles are. A graphic that is gone isn't laid over anything.
      constexpr LONG kLeast = -0x7FFFFFFF - 1, kMost = 0x7FFFFFFF;
      EXPECT_EQ(player.Blend(0, 2, texels, table, {kLeast, 0, kMost, 1}, {kLeast, kLeast, kMost, kMost}), DD_OK);
      player.graphic.reset();
      host::FilmDevice::Buffer combination = {{}, player.combination.get()};
      combination.description.dwTypeIndex = DXVA_ALPHA_BLEND_COMBINATION_BUFFER;
      // The combination buffer is executed on its own after the graphic has been released. Picture
      // 1 must still look as it did after its own blend.
      EXPECT_EQ(player.device.Execute({combination}), DD_OK);
      EXPECT_LE(Distance(player.Read(1), film), 2);
    }
    Stop();
  }
}

TEST_F(Decoder, AgreesOnHowItIsAsked) {
  Start();
  {
    host::DirectDraw directDraw(*session->heads[0]);
    FilmPlayer player(directDraw, kWidth, kHeight);
    ASSERT_TRUE(player.IsReady());
    DXVA_ConfigPictureDecode asked = {}, answer = {};
    asked.guidConfigBitstreamEncryption = asked.guidConfigMBcontrolEncryption = asked.guidConfigResidDiffEncryption =
        DXVA_NoEncrypt;
    asked.bConfigMBcontrolRasterOrder = asked.bConfigResidDiffHost = asked.bConfigSpatialResid8 = 1;
    const DWORD probe = DXVA_QUERYORREPLYFUNCFLAG_DECODER_PROBE_QUERY | kDxvaPictureDecode;
    // The sizes are parameters so that the same question can be put with too few bytes on either
    // side.
    const auto ask = [&](DWORD function, DWORD in = sizeof(asked), DWORD out = sizeof(answer)) {
      return player.device.Render(function, &asked, in, &answer, out);
    };
    EXPECT_EQ(ask(probe), DD_OK);
    EXPECT_EQ(answer.dwFunction, probe | kDxvaFromAccelerator);
    asked.bConfigSpatialResid8 = 0;
    EXPECT_EQ(ask(probe), S_FALSE);
    EXPECT_EQ(answer.dwFunction, probe | kDxvaFromAccelerator | kDxvaRejected);
    // A refusal comes with a counterproposal: the answer holds the value that the driver would
    // take.
    EXPECT_EQ(answer.bConfigSpatialResid8, 1);
    answer = {};
    EXPECT_EQ(ask(probe, sizeof(asked), 4), E_INVALIDARG);
    EXPECT_EQ(ask(probe, 4), E_INVALIDARG);
    // A question of the wrong size must leave the answer untouched, which is why it was cleared
    // before.
    EXPECT_EQ(answer.bConfigSpatialResid8, 0);
    EXPECT_EQ(ask(kDxvaPictureDecode), S_FALSE);  // no question
    EXPECT_EQ(player.device.Render(kDxvaExecute, nullptr, 0, &answer, 4), E_POINTER);

    const DXVA_BufferDescription description = {};
    DWORD word;
    // A DXVA_BufferDescription has ten DWORDs, 40 bytes, so 39 is one short.
    EXPECT_EQ(player.device.Render(kDxvaExecute, &description, 39, &word, 4, {player.parameters.get()}), E_INVALIDARG);
    // Buffers that are too small, or nothing that residuals can lie in.
    auto small = directDraw.Create({.width = 10, .height = 1, .caps = DDSCAPS_SYSTEMMEMORY | DDSCAPS_OFFSCREENPLAIN});
    ASSERT_TRUE(small);
    for (const auto& [type, surface] : {std::pair{DXVA_PICTURE_DECODE_BUFFER, small.get()},
                                        {DXVA_ALPHA_BLEND_COMBINATION_BUFFER, small.get()},
                                        {DXVA_RESIDUAL_DIFFERENCE_BUFFER, small.get()},
                                        {DXVA_RESIDUAL_DIFFERENCE_BUFFER, player.graphic.get()},
                                        {DXVA_IA44_SURFACE_BUFFER, small.get()}}) {
      host::FilmDevice::Buffer buffer = {{}, surface};
      buffer.description.dwTypeIndex = type;
      EXPECT_EQ(player.device.Execute({buffer}), E_INVALIDARG) << type;
    }
    EXPECT_EQ(player.device.Begin(*player.residuals[0], 0), E_INVALIDARG);
    EXPECT_EQ(player.device.Begin(*player.pictures[0], 10), E_INVALIDARG);
    // A decoder that is still open keeps others from opening, so the player's must go before the
    // loops below make their own.
    player.device.Close();

    // Subtitles, which only some modes keep to their place.
    for (const uint16_t number : {0xA, 0xB, 0xC, 0xD}) {
      SCOPED_TRACE(number);
      // Odd modes keep subtitles in place: 0xB and 0xD do, 0xA and 0xC don't.
      const bool keeps = number & 1;
      const DXVA_ConnectMode mode = {DXVA_ModeMPEG2_A, number};
      host::FilmDevice device(directDraw, DXVA_ModeMPEG2_A, {kWidth, kHeight}, &mode, sizeof(mode));
      const auto propose = [&](DWORD function, const auto& proposal, auto& taken) {
        function |= DXVA_QUERYORREPLYFUNCFLAG_DECODER_LOCK_QUERY;
        return device.Render(function, &proposal, sizeof proposal, &taken, sizeof taken);
      };
      DXVA_ConfigAlphaCombine combine = {}, combined = {};
      // Either setting is put to every mode. The one that doesn't fit is answered with S_FALSE and
      // the one that does with DD_OK, so a mode has no choice in this.
      EXPECT_EQ(propose(kDxvaAlphaCombine, combine, combined), keeps ? S_FALSE : DD_OK);
      EXPECT_EQ(combined.bConfigOnlyUsePicDestRectArea, keeps);
      combine.bConfigOnlyUsePicDestRectArea = 1;
      EXPECT_EQ(propose(kDxvaAlphaCombine, combine, combined), keeps ? DD_OK : S_FALSE);
      DXVA_ConfigAlphaLoad load = {}, loaded = {};
      EXPECT_EQ(propose(kDxvaAlphaLoad, load, loaded), S_FALSE);
      EXPECT_EQ(loaded.bConfigDataType, 1);
      // The driver's own counterproposal is sent back as the question and must now be accepted.
      EXPECT_EQ(propose(kDxvaAlphaLoad, loaded, load), DD_OK);
    }

    // The rows lie close to the limits: 18 bytes of mode are enough and 17 aren't, and 640 rows
    // are taken while 644 aren't. Sizes that are zero, negative or huge fail as lack of memory,
    // not as bad arguments.
    struct { DXVA_ConnectMode mode; DWORD bytes; SIZEL size; HRESULT result; } const instances[] = {
        {{{}, 0xA}, 18, {720, 576}, DD_OK},           {{{}, 0xD}, 18, {2048, 640}, DD_OK},
        {{{}, 0xA}, 17, {720, 576}, E_INVALIDARG},    {{{}, 0xFFFF}, 18, {720, 576}, E_INVALIDARG},
        {{{}, 0xA}, 18, {720, 644}, E_OUTOFMEMORY},   {{{}, 0xA}, 18, {100000, 16}, E_OUTOFMEMORY},
        {{{}, 0xA}, 18, {720, -1}, E_OUTOFMEMORY},    {{{}, 0xA}, 18, {0, 0}, E_OUTOFMEMORY}};
    for (const auto& [mode, bytes, size, result] : instances) {
      SCOPED_TRACE(testing::Message() << mode.wRestrictedMode << " " << bytes << " " << size.cx << " " << size.cy);
      // The device is a temporary and ends with this statement, so each row starts with the
      // decoder free.
      EXPECT_EQ(host::FilmDevice(directDraw, DXVA_ModeMPEG2_A, size, &mode, bytes).Result(), result);
    }
  }
  Stop();
}

// With a setting, a square in the desktop's corner has another colour after each picture.
TEST_F(Decoder, ShowsOnTheDesktopThatItWorks) {
  for (const bool isOn : {true, false}) {
    // Start isn't used here because the option has to be in place before Load, and Start loads the
    // session itself.
    session = std::make_unique<Session>(host::PlainProfile(1, 0x0001));
    session->miniport.SetOption("DirectX.DxVaSupportIndicator", isOn);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(640, 480, 32)));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
    {
      host::DirectDraw directDraw(*session->heads[0]);
      FilmPlayer player(directDraw, kWidth, kHeight);
      const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
      ASSERT_TRUE(player.IsReady() && screen);
      // The desktop is kept once the board has finished, so that later differences can only come
      // from the pictures sent.
      session->board.Run();
      const host::Picture before = session->board.Look(0);
      for (uint32_t picture = 0; picture < 3; ++picture) {
        EXPECT_EQ(player.Send(picture, Scene(kWidth, kHeight)), DD_OK);
        session->board.Run();
        const host::Picture shown = session->board.Look(0);
        uint32_t wrong = 0;
        for (uint32_t y = 0; y < shown.height; ++y)
          for (uint32_t x = 0; x < shown.width; ++x) {
            // In the 16 x 16 corner the colour is the picture's number: 0, then 1, then 2.
            // Elsewhere, and everywhere with the setting off, the desktop must be as before.
            const uint32_t expected = isOn && x < 16 && y < 16 ? picture : host::NarrowColour(before.At(x, y));
            // Wrong pixels are counted rather than checked one by one, which would give up to
            // 307200 messages.
            wrong += (host::NarrowColour(shown.At(x, y)) & 0xFFFFFF) != expected;
          }
        EXPECT_EQ(wrong, 0u) << picture;
      }
    }
    Stop();
  }
}

// Applications ask before they open one, and make their buffers as they are told.
TEST_F(Decoder, TellsWhatItTakes) {
  Start();
  host::DirectDrawDevice* device = session->heads[0]->DrawDevice();
  DD_DIRECTDRAW_LOCAL application = {};
  application.lpGbl = device->Global();
  const GUID known[] = {DXVA_ModeMPEG2_A,          DXVA_ModeMPEG2_B,
                        DXVA_ModeMPEG2_C,          DXVA_ModeMPEG2_D,
                        DXVA_DeinterlaceBobDevice, DXVA_DeinterlaceContainerDevice,
                        DXVA_ProcAmpControlDevice};
  constexpr DWORD kKnown = std::size(known);
  // Without an array the driver just tells how many there are. ddRVal goes in as E_FAIL, so DD_OK
  // must have been written by the driver.
  DD_GETMOCOMPGUIDSDATA guids = {&application, 0, nullptr, E_FAIL, nullptr};
  ASSERT_EQ(device->Ask(guids), DDHAL_DRIVER_HANDLED);
  EXPECT_TRUE(guids.dwNumGuids == kKnown && guids.ddRVal == DD_OK);
  // More room than needed, exactly enough, and too little: 9, 7 and 3. The array has one entry
  // beyond the room, marked with DXVA_NoEncrypt, and the marks past the last GUID told must
  // survive.
  for (const DWORD room : {kKnown + 2, kKnown, DWORD{3}}) {
    std::vector<GUID> told(room + 1, DXVA_NoEncrypt);
    guids = {&application, room, told.data(), E_FAIL, nullptr};
    ASSERT_EQ(device->Ask(guids), DDHAL_DRIVER_HANDLED);
    EXPECT_EQ(guids.dwNumGuids, std::min(room, kKnown));
    for (DWORD i = 0; i <= room; ++i)
      EXPECT_TRUE(told[i] == (i < std::min(room, kKnown) ? known[i] : DXVA_NoEncrypt)) << room << ", " << i;
  }
  for (GUID guid : known) {
    const bool isDecoder = guid != DXVA_DeinterlaceBobDevice && guid != DXVA_DeinterlaceContainerDevice &&
                           guid != DXVA_ProcAmpControlDevice;
    DDPIXELFORMAT formats[2] = {};
    DD_GETMOCOMPFORMATSDATA data = {&application, &guid, 0, formats, E_FAIL, nullptr};
    ASSERT_EQ(device->Ask(data), DDHAL_DRIVER_HANDLED);
    // A decoder tells one format and the other devices none. The second entry stays zero in both
    // cases.
    EXPECT_EQ(data.dwNumFormats, isDecoder);
    EXPECT_EQ(formats[0].dwFourCC, isDecoder ? FourCC("YV12") : 0);
    EXPECT_EQ(formats[1].dwFourCC, 0u);
  }

  constexpr DWORD kWide = 720, kHigh = 576, kFilm = kWide * kHigh * 4;
  GUID guid = DXVA_ModeMPEG2_A;
  DD_GETINTERNALMOCOMPDATA scratch = {&application, &guid, kWide, kHigh, {}, 0, E_FAIL, nullptr};
  ASSERT_EQ(device->Ask(scratch), DDHAL_DRIVER_HANDLED);
  EXPECT_EQ(scratch.dwScratchMemAlloc, kWide * kHigh * 6);
  struct Kind { DWORD count, width, height, bytes, bits; bool isVideo; };
  // What to create for each type at 720 x 576. Mostly the bytes are width * height * bits / 8,
  // such as 450 * 32 * 4 = 57600. The IA44 buffer is the exception: it is told with 8 bits per
  // texel but four bytes for each.
  std::map<DWORD, Kind> kinds = {{DXVA_PICTURE_DECODE_BUFFER, {1, 11, 1, 44, 32, false}},
                                 {DXVA_MACROBLOCK_CONTROL_BUFFER, {4, 450, 32, 57600, 32, false}},
                                 {DXVA_RESIDUAL_DIFFERENCE_BUFFER, {4, 1024, 1220, 1024 * 1220, 8, true}},
                                 {DXVA_AYUV_BUFFER, {2, kWide, kHigh, kFilm, 32, false}},
                                 {DXVA_IA44_SURFACE_BUFFER, {2, kWide, kHigh, kFilm, 8, true}},
                                 {DXVA_DPXD_SURFACE_BUFFER, {1, kWide / 2, kHigh, kFilm / 2, 32, false}},
                                 {DXVA_HIGHLIGHT_BUFFER, {1, 6, 1, 24, 32, false}},
                                 {DXVA_DCCMD_SURFACE_BUFFER, {1, 100, 1, 400, 32, false}},
                                 {DXVA_ALPHA_BLEND_COMBINATION_BUFFER, {1, 19, 1, 76, 32, false}},
                                 {DXVA_READ_BACK_BUFFER, {1, kWide, kHigh, kFilm, 32, false}}};
  // Room for 0 means all types, 30 is cut to the number of types, and 9 ends the list early.
  // `told` has 31 entries, so even 30 leaves one to hold the mark.
  for (const DWORD room : {0, 16, 30, 9}) {  // 0: for all
    constexpr DWORD kAll = DXVA_NUM_TYPES_COMP_BUFFERS, kMark = 0x12345678;
    const DWORD count = room ? std::min(room, kAll) : kAll;
    DDCOMPBUFFERINFO told[31];
    for (DDCOMPBUFFERINFO& each : told) each.dwSize = each.dwNumCompBuffers = kMark;
    DD_GETMOCOMPCOMPBUFFDATA data = {&application, &guid, kWide, kHigh, {}, room, told, E_FAIL, nullptr};
    ASSERT_EQ(device->Ask(data), DDHAL_DRIVER_HANDLED);
    EXPECT_EQ(data.dwNumTypesCompBuffs, count);
    EXPECT_EQ(told[count].dwSize, kMark);
    for (DWORD type = 0; type < count; ++type) {
      SCOPED_TRACE(testing::Message() << "type " << type << " of " << room);
      const DDCOMPBUFFERINFO& info = told[type];
      // Types that aren't in the map must be told with zeros, yet still with the size of the
      // structure.
      const Kind kind = kinds.contains(type) ? kinds[type] : Kind{};
      EXPECT_EQ(info.dwSize, sizeof info);
      EXPECT_EQ(info.dwNumCompBuffers, kind.count);
      EXPECT_TRUE(info.dwWidthToCreate == kind.width && info.dwHeightToCreate == kind.height);
      EXPECT_EQ(info.dwBytesToAllocate, kind.bytes);
      EXPECT_EQ(info.ddPixelFormat.dwRGBBitCount, kind.bits);
      EXPECT_EQ((info.ddCompCaps.dwCaps & DDSCAPS_VIDEOMEMORY) != 0, kind.isVideo);
    }
  }
  Stop();
}

TEST_F(Decoder, GivesBackWhatItHadWhenMemoryIsRefused) {
  Start();
  {
    host::DirectDraw directDraw(*session->heads[0]);
    // Taken while the DirectDraw object exists, so it needn't be empty. Each attempt is compared
    // with this state.
    const std::string before = session->LeftBehind();
    std::optional<host::FilmDevice> device;
    uint32_t failures = 0;
    for (uint32_t k = 1, asked = k; asked >= k; ++k) {
      host::RefuseAllocation(k);
      const HRESULT result = Open(directDraw, device);
      asked = host::AllocationsAsked();
      // Refusing is turned off again before the checks, so that it touches nothing but the
      // opening.
      host::RefuseAllocation(0);
      EXPECT_TRUE(result == DD_OK || result == E_OUTOFMEMORY);
      failures += result != DD_OK;
      // A device that did open holds memory of its own and has to go before the comparison.
      device.reset();
      EXPECT_EQ(session->LeftBehind(), before);
    }
    // Without a single failure, the loop would have shown nothing about giving memory back.
    EXPECT_GT(failures, 0u);
  }
  Stop();
}

TEST_F(Decoder, BelongsToOneHeadAtATime) {
  Start();
  StartSecond();
  {
    host::DirectDraw first(*session->heads[0]), second(*session->heads[1]);
    FilmPlayer player(first, kWidth, kHeight);
    ASSERT_TRUE(player.IsReady());
    std::optional<host::FilmDevice> other, third;
    EXPECT_EQ(Open(second, other), E_OUTOFMEMORY);

    // The other head's mode has nothing to do with it.
    ASSERT_TRUE(session->heads[1]->AssertMode(false) && session->heads[1]->AssertMode(true));
    host::DirectDraw again(*session->heads[1]);
    EXPECT_EQ(Open(again, other), E_OUTOFMEMORY);
    const std::vector<Macroblock> scene = Scene(kWidth, kHeight);
    Film film(kWidth, kHeight);
    for (const Macroblock& macroblock : scene) Foretell(film, macroblock, nullptr, nullptr);
    EXPECT_EQ(player.Send(0, scene), DD_OK);
    EXPECT_EQ(Distance(player.Read(0), film), 0);

    // Amid a picture the device loses its memory. Its application notices later.
    EXPECT_EQ(player.Send(1, {scene.begin(), scene.begin() + 20}), DD_OK);
    ASSERT_TRUE(session->heads[0]->AssertMode(false));
    // Losing the mode frees the decoder at once, without the player having closed its device, so
    // the other head can have it.
    EXPECT_EQ(Open(again, other), DD_OK);
    ASSERT_TRUE(session->heads[0]->AssertMode(true));
    EXPECT_NE(player.Send(1, scene), DD_OK);
    host::DirectDraw anew(*session->heads[0]);
    EXPECT_EQ(Open(anew, third), E_OUTOFMEMORY);
    player.device.Close();
    // Closing the stale device must not free the decoder, which belongs to the other head by now.
    // It becomes free when `other` goes.
    EXPECT_EQ(Open(anew, third), E_OUTOFMEMORY);
    other.reset();
    EXPECT_EQ(Open(anew, third), DD_OK);
  }
  Stop();
}

TEST_F(Decoder, OutlivesItsPicturesAndEndsWithItsProcess) {
  Start();
  std::optional<host::FilmDevice> other;
  {
    // Held by a pointer so that the process can end while its DirectDraw and player still exist.
    auto process = std::make_unique<host::Process>();
    host::DirectDraw directDraw(*session->heads[0], *process);
    FilmPlayer player(directDraw, kWidth, kHeight);
    ASSERT_TRUE(player.IsReady());
    const std::vector<Macroblock> scene = Scene(kWidth, kHeight), next = Predicted(player, false, 4);
    EXPECT_EQ(player.Send(0, scene), DD_OK);
    EXPECT_EQ(player.Send(1, {next.begin(), next.begin() + 10}, 0), DD_OK);
    // The picture that the unfinished one refers to is released in the middle. Sending on must
    // still return DD_OK.
    player.pictures[0].reset();
    EXPECT_EQ(player.Send(1, next, 0), DD_OK);  // changes nothing
    host::DirectDraw second(*session->heads[0]);
    EXPECT_EQ(Open(second, other), E_OUTOFMEMORY);
    process.reset();  // without a word
    // The end of the process alone must free the decoder, as nobody has closed the player's
    // device.
    EXPECT_EQ(Open(second, other), DD_OK);
  }
  Stop();
}

// Nothing that an application sends reaches anything but the picture.
TEST_F(Decoder, BelievesNothing) {
  const int calls = Given("CALLS", 20);
  for (uint32_t chip : {0x0001, 0x0401}) {
    Start(chip);
    {
      host::DirectDraw directDraw(*session->heads[0]);
      FilmPlayer player(directDraw, kWidth, kHeight);
      ASSERT_TRUE(player.IsReady());
      EXPECT_EQ(player.Send(0, Scene(kWidth, kHeight)), DD_OK);
      EXPECT_EQ(player.Send(1, Scene(kWidth, kHeight)), DD_OK);
      const Film before[] = {player.Read(0), player.Read(1)};
      for (int call = 0; call < calls; ++call) {
        // A value that is listed twice is twice as likely, which keeps enough of the input
        // sensible to get past the first checks.
        const auto pick = [&](std::initializer_list<uint32_t> values) {
          return values.begin()[Number(0, values.size() - 1)];
        };
        DXVA_PictureParameters head = {};
        head.wForwardRefPictureIndex = pick({0, 1, 9, 0xFFFF});
        head.wBackwardRefPictureIndex = pick({0, 1, 10, 0xFFFF});
        // 10 and 8 fit the film, 11 x 9 macroblocks less one each. The other values are too small
        // or too large.
        head.wPicWidthInMBminus1 = pick({10, 10, 0, 15, 16, 0xFFFF});
        head.wPicHeightInMBminus1 = pick({8, 8, 0, 15, 16, 0xFFFF});
        head.bPicIntra = pick({0, 0, 1});
        FilmPlayer::Write(*player.parameters, &head, sizeof(head));
        std::vector<DXVA_MBctrl_P_HostResidDiff_1> records(Number(1, 40));
        for (auto& record : records) {
          // Valid addresses are 0 to 98. One in four records takes one from beyond, starting right
          // behind the last.
          record.wMBaddress = Number(0, 3) ? Number(0, 98) : pick({99, 200, 0x7FFF, 0xFFFF});
          record.wMBtype = random();
          // The top byte holds the skips, the lower 24 bits the place of the residuals in units of
          // four bytes. 312320 * 4 is 1024 * 1220, the size of the residual buffer in
          // TellsWhatItTakes, so 312319 is its last unit and 312320 the first behind it.
          record.dwMB_SNL = pick({0, 0, 3, 255}) << 24 | pick({0, 96, 312319, 312320, 0xFFFFFF});
          record.wPatternCode = random();
          record.wPC_Overflow = Number(0, 2) ? 0 : random();
          for (auto& vector : record.MVector)
            vector = {int16_t(Number(0, 3) ? Number(-60, 60) : pick({0x7FFF, 0x8000})),
                      int16_t(Number(0, 3) ? Number(-60, 60) : pick({0x7FFF, 0x8000}))};
        }
        FilmPlayer::Write(*player.controls[0], records.data(), records.size() * sizeof(records[0]));
        DXVA_BufferDescription kinds[3] = {};
        kinds[0].dwTypeIndex = DXVA_PICTURE_DECODE_BUFFER;
        kinds[1].dwTypeIndex = Number(0, 9) ? DXVA_MACROBLOCK_CONTROL_BUFFER : random();
        kinds[2].dwTypeIndex = DXVA_RESIDUAL_DIFFERENCE_BUFFER;
        // At most 40 records were written, so 99 and above claim more than there are.
        kinds[1].dwNumMBsInBuffer = pick({99, 40, 1, 0, 1000, 0xFFFFFFFF});
        kinds[2].dwBufferIndex = Number(0, 9) ? 0 : random();
        host::DrawSurface* const residuals[] = {player.residuals[0].get(), player.residuals[1].get(),
                                                player.pictures[0].get(), player.controls[1].get(), nullptr};
        // What the driver has read once may be something else the next time, or gone.
        const std::jthread meddler([&player, seed = random()](const std::stop_token& stop) {
          constexpr uint32_t kBytes = 4096;
          void* const control = reinterpret_cast<void*>(player.controls[0]->Local()->lpGbl->fpVidMem);
          for (std::mt19937 random(seed); !stop.stop_requested();) {
            // Volatile keeps the compiler from dropping writes that nothing in this program seems
            // to read.
            for (int i = 0; i < 100; ++i) static_cast<volatile uint32_t*>(control)[random() % (kBytes / 4)] = random();
            if (random() % 4) continue;
            host::Process::Current().Protect(control, kBytes, host::Access::None);
            // The access is given back before the loop looks at the stop token again, so the
            // thread can't end with the buffer closed.
            host::Process::Current().Protect(control, kBytes, host::Access::ReadWrite);
          }
        });
        // The results aren't checked, since refusing and accepting are both fine here. What counts
        // is that pictures 0 and 1 are unchanged in the end.
        player.device.Begin(*player.pictures[2], Number(0, 4) ? 2 : random());
        player.device.Execute({{kinds[0], player.parameters.get()},
                               {kinds[1], player.controls[0].get()},
                               {kinds[2], residuals[std::max(0, Number(-12, 4))]}});
      }
      EXPECT_EQ(Distance(player.Read(0), before[0]), 0);
      EXPECT_EQ(Distance(player.Read(1), before[1]), 0);
    }
    Stop();
  }
}

}  // namespace
