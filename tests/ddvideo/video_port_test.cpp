// What comes in by the video port, from there to the outputs.
#include <functional>
#include <random>

#include "driver/core/device_lock.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/overlay/frame_table.h"
#include "driver/surface/surface.h"
#include "host/engine/video_port.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/films.h"
#include "tests/session/session.h"
#include "tests/session/surfaces.h"

namespace {

// Plays fields from a simulated board through a video port into surfaces, and checks what head 0
// shows, what lies in memory and what the calls return. A test usually calls Start to load a
// session, Connect to make a film and begin the capture, and Watch to hang a callback on the
// board's frames. The callback recognises a field by its colour and adds its number to a shared
// list, which ExpectOrder judges once the callback is taken off. Stop undoes this from the port
// down to the session, so a test may go through several boards in turn.
constexpr uint32_t kWidth = 160, kHeight = 100;
constexpr SIZEL kField = {64, 24};
// 100 x 60 pixels, so a field of 64 x 24 is enlarged in both directions. The tests that draw on
// the same desktop keep left of x = 30, because Watch compares the pixels inside this rectangle.
constexpr RECTL kPlace = {30, 20, 130, 80};
constexpr uint32_t kFields = 64;  // that look different

// Which field a colour belongs to; fields before the first one are black.
constexpr uint32_t kNone = 0xFFFFFFFF;
// Tries the 64 sample colours in order and takes the first whose three channels each lie within 6
// of the given ones; a channel that is 7 off rules it out. The top byte is ignored. The answer
// stays below kFields, so whoever counts further has to allow for the wrap.
uint32_t FieldOf(uint32_t colour) {
  for (uint32_t field = 0; field < kFields; ++field) {
    const host::YuvSample sample = host::FieldSample(field);
    const uint32_t want = ColourOf({sample.y, sample.u, sample.v});
    bool isLike = true;
    for (const uint32_t shift : {0, 8, 16})
      isLike &= std::abs(int(colour >> shift & 0xFF) - int(want >> shift & 0xFF)) <= 6;
    if (isLike) return field;
  }
  return kNone;
}

// Fixture for one session with two heads, where the film and its port belong to head 0. Start,
// Open and Connect use ASSERT, which leaves only the function it stands in, so callers wrap them
// in ASSERT_NO_FATAL_FAILURE. A test that calls Start again has to call Stop first.
class VideoPorts : public testing::Test {
 protected:
  void Start(host::BoardProfile profile = host::PlainProfile(2)) {
    // Set before the session is built from the profile. The second mode is there for the tests
    // that switch head 1 to 200 x 150.
    profile.miniport.modes = {{kWidth, kHeight, 60}, {200, 150, 60}};
    session = std::make_unique<Session>(profile);
    session->miniport.SetOption("DirectX.VPEEnable", 1);
    // Without overlays in the hardware profile a film can only be seen if the emulation is on, and
    // ShowWholeFieldsAmidTheDesktop depends on that.
    if (!profile.miniport.hasOverlays) session->miniport.SetOption("DirectX.OverlayEmulationEnable", 1);
    session->board.Plug({.columns = kField.cx, .lines = kField.cy, .period = 450});
    ASSERT_TRUE(session->Load());
    for (const uint32_t head : {0, 1}) {
      ASSERT_TRUE(session->EnableHead(head, host::Mode(kWidth, kHeight, 32)));
      ASSERT_TRUE(session->heads[head]->EnableSurface() && session->heads[head]->EnableDirectDraw());
    }
    Open();
  }
  // Begins a new application on head 0. emplace ends the previous process before it makes the
  // next, so the previous DirectDraw object has to be gone by then: call Close before opening
  // again.
  void Open() {
    directDraw = std::make_unique<host::DirectDraw>(*session->heads[0], process.emplace());
    screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    ASSERT_TRUE(screen);
  }
  // Goes from user to used: the port before the film it writes, and the surfaces before the
  // DirectDraw object that made them. The process stays, since Stop or the next Open ends it.
  void Close() {
    port.reset();
    film.reset();
    screen.reset();
    directDraw.reset();
  }
  // May be called twice, as the second call finds no session and returns. Leftovers are asked for
  // after Unload, when the driver should have given back what it held.
  void Stop() {
    if (!session) return;
    // The callback holds this fixture and looks at the board, so it goes before anything it might
    // see half taken down.
    session->board.OnFrame({});
    Close();
    process.reset();
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }
  // Runs after a failed ASSERT too, so a test that broke off in the middle still closes its port
  // and unloads.
  void TearDown() override { Stop(); }

  // Fields go into a film of so many surfaces, which is shown.
  void Connect(DWORD surfaces, DWORD flags, DWORD format = FourCC("YUY2"), DWORD overlayFlags = DDOVER_SHOW) {
    // An interleaved surface takes the lines of both fields, so it is 48 lines high instead of 24.
    const bool isWhole = flags & DDVP_INTERLEAVE;
    film = directDraw->Create({.width = DWORD(kField.cx), .height = DWORD(isWhole ? 2 * kField.cy : kField.cy),
                               .format = host::CodedFormat(format), .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT,
                               .backBuffers = surfaces - 1});
    ASSERT_TRUE(film);
    port = std::make_unique<host::VideoPort>(*directDraw, kField);
    ASSERT_EQ(port->Result(), DD_OK);
    // The film itself comes first and its back buffers follow, so four surfaces give the film and
    // Back(0) to Back(2).
    targets = {film.get()};
    for (DWORD i = 1; i < surfaces; ++i) targets.push_back(&film->Back(i - 1));
    // Without autoflip the port gets a single target: index 1, the first back buffer, if there is
    // one, otherwise index 0, the film itself.
    if (!(flags & DDVP_AUTOFLIP)) targets = {targets[surfaces > 1]};
    DDVIDEOPORTINFO how = {};
    how.dwVPFlags = flags;
    ASSERT_EQ(port->Start(targets, how), DD_OK);
    ASSERT_EQ(film->UpdateOverlay(*screen, kPlace, {0, 0, film->Size().cx, film->Size().cy}, overlayFlags), DD_OK);
  }

  // Each blank has to show one whole field, and none that is older than the last. What comes before the first one has
  // ended may be a part of it.
  void Watch() {
    // Pending work, one field and two blanks pass before the callback is set, so that what was on
    // its way earlier isn't judged. The list starts empty, so a second Watch in the same session
    // counts anew from whichever field it sees first.
    session->board.Run();
    session->board.Field();
    for (int i = 0; i < 2; ++i) session->board.Blank(0);
    shown.clear();
    session->board.OnFrame([this](uint32_t pipe) {
      // Only head 0's pipe shows the film. After a failure the callback does nothing more, as
      // otherwise each later frame would repeat the message.
      if (pipe || HasFailure()) return;
      const host::Picture picture = session->board.Look(0);
      // The first pixel compared sets the colour for the rest. With a margin of two pixels the
      // comparison covers x from 32 to 127 and y from 22 to 77.
      const uint32_t colour = host::NarrowColour(picture.At(kPlace.left + 2, kPlace.top + 2));
      for (LONG y = kPlace.top + 2; y < kPlace.bottom - 2; ++y)
        for (LONG x = kPlace.left + 2; x < kPlace.right - 2; ++x)
          for (const uint32_t shift : {0, 8, 16}) {
            const int difference =
                int(host::NarrowColour(picture.At(x, y)) >> shift & 0xFF) - int(colour >> shift & 0xFF);
            // This is what finds a picture made of two fields: their colours differ by more than 3
            // in some channel, and the message names the field that the first pixel belongs to.
            ASSERT_LE(std::abs(difference), 3) << x << ", " << y << " beside field " << FieldOf(colour);
          }
      const uint32_t field = FieldOf(colour);
      // An unknown colour, such as the black before the first field, is allowed only while nothing
      // has been recorded. A field shown again adds nothing. Numbers go on past 63: after 62,
      // field 1 gives 62 + (1 - 62) % 64 = 65 in unsigned arithmetic. A step backwards becomes a
      // leap, as field 9 after 10 gives 73, and ExpectOrder then reports the gap.
      if (field == kNone) {
        ASSERT_TRUE(shown.empty()) << std::hex << colour;
      }
      else if (shown.empty() || shown.back() % kFields != field)
        shown.push_back(shown.empty() ? field : shown.back() + (field - shown.back()) % kFields);
    });
  }
  // A gap of 1 means that no field was left out, and a gap of 3 that two were. Take the callback
  // off before this, so that the list no longer grows.
  void ExpectOrder(uint32_t least, uint32_t longestGap) {
    EXPECT_GE(shown.size(), least);
    for (size_t i = 1; i < shown.size(); ++i)
      EXPECT_LE(shown[i] - shown[i - 1], longestGap) << "after field " << shown[i - 1];
  }

  // Lines that have gone into memory while a few fields came.
  uint64_t Captured() {
    session->board.Field();  // a part of it has come before
    const uint64_t before = session->board.Progress().capturedLines;
    for (int i = 0; i < 4; ++i) session->board.Field();
    // With fields of 24 lines a running capture gives 96 here, and one that has ended gives 0.
    // Lines of the field that was under way at the call aren't counted.
    return session->board.Progress().capturedLines - before;
  }

  // The same SEED gives the same choices again, as long as the draws before them stay the same. A
  // new draw in a loop therefore changes what comes after it.
  std::mt19937 random{3 + Given("SEED")};
  // Lies outside the DirectDraw object, which gets a reference to it and has to go first.
  std::optional<host::Process> process;
  std::unique_ptr<Session> session;
  std::unique_ptr<host::DirectDraw> directDraw;
  std::shared_ptr<host::DrawSurface> screen, film;
  std::unique_ptr<host::VideoPort> port;
  // Plain pointers into film, good only as long as that lives. Connect fills the list anew.
  std::vector<host::DrawSurface*> targets;
  // Field numbers counted on past kFields, in the order in which head 0 showed them, without
  // repetitions.
  std::vector<uint32_t> shown;
};

}  // namespace

// Each kind of film is tested twice in one session: first with fields and blanks in step, where
// hardly one may be missing, then amid other drawing, where the pictures must still be whole but
// fields may be skipped.
TEST_F(VideoPorts, ShowEachFieldByThemselves) {
  host::BoardProfile atOnce = host::PlainProfile(2);
  atOnce.board.atOnce = true;
  // The kinds differ in profile, number of surfaces, flip flags and format. Those that interleave
  // also need the bob flags on the overlay, and their films are twice as high.
  const struct {
    host::BoardProfile profile;
    DWORD surfaces, flags, format;
    DWORD overlayFlags = DDOVER_SHOW;
  } kinds[] = {
      {host::PlainProfile(2), 2, DDVP_AUTOFLIP, FourCC("YUY2")},
      {host::LocalRingsProfile(2), 4, DDVP_AUTOFLIP, FourCC("UYVY")},
      {host::PlainProfile(2, 0x0401), 1, 0, FourCC("YUY2")},
      {atOnce, 1, DDVP_INTERLEAVE, FourCC("YUY2"), DDOVER_SHOW | DDOVER_BOB | DDOVER_INTERLEAVED},
      {host::EnginePagesProfile(2), 2, DDVP_AUTOFLIP | DDVP_INTERLEAVE, FourCC("UYVY"),
       DDOVER_SHOW | DDOVER_BOB | DDOVER_INTERLEAVED},
  };
  for (const auto& kind : kinds) {
    ASSERT_NO_FATAL_FAILURE(Start(kind.profile));
    SCOPED_TRACE(testing::Message() << kind.surfaces << " surfaces, flags " << kind.flags);
    ASSERT_NO_FATAL_FAILURE(Connect(kind.surfaces, kind.flags, kind.format, kind.overlayFlags));
    Watch();
    // One blank follows each field, so thirty fields have to leave at least 29 entries with none
    // left out between them.
    for (uint32_t i = 0; i < 30; ++i) {
      session->board.Field();
      session->board.Blank(0);
    }
    session->board.OnFrame({});
    ExpectOrder(29, 1);

    // Others draw meanwhile, and blanks come when they want.
    Watch();
    for (uint32_t i = 0; i < 150; ++i) {
      // x is at most 19 and the box is 10 wide, so it ends at 29, just left of the film; y + 8 is
      // at most 97 of 100 lines. Drawing over the film would spoil the comparison in Watch.
      const LONG x = random() % 20, y = random() % 90;
      ASSERT_EQ(screen->Fill({x, y, x + 10, y + 8}, random()), DD_OK);
      if (i % 7 == 0) {
        ASSERT_EQ(screen->Blt({0, 82, 20, 92}, *screen, {0, 0, 20, 10}), DD_OK);
      }
      // The film is moved to where it already is, which must not disturb what is shown.
      if (i % 11 == 0) film->SetOverlayPosition(*screen, kPlace.left, kPlace.top);
      if (i % 3 == 0) {
        ASSERT_EQ(screen->Read().size(), kWidth * kHeight);
      }
      // The values read are dropped. The random number of reads shifts the point within a field at
      // which the next calls come, as this loop never calls Field or Blank itself.
      for (uint32_t lines = random() % 60; lines; --lines) session->board.Load(kCaptureStatus);
      // Four rounds in five go by without it, so the drawing calls also meet work that is still
      // pending.
      if (i % 5 == 0) session->board.Run();
    }
    session->board.OnFrame({});
    EXPECT_GE(shown.size(), kind.surfaces == 1 ? 1u : 4u);  // a single surface is soon overwritten
    Stop();
  }
}

// Where no unit lays them over the desktop, they are drawn into its picture.
TEST_F(VideoPorts, ShowWholeFieldsAmidTheDesktop) {
  host::BoardProfile profile = host::PlainProfile(2);
  // Start sees this and turns the emulation on.
  profile.miniport.hasOverlays = false;
  // Used as a factor for flags: 0 leaves them out and 1 puts them in.
  for (const DWORD isInterleaved : {0, 1}) {
    SCOPED_TRACE(isInterleaved);
    ASSERT_NO_FATAL_FAILURE(Start(profile));
    ASSERT_NO_FATAL_FAILURE(Connect(2, DDVP_AUTOFLIP | isInterleaved * DDVP_INTERLEAVE, FourCC("YUY2"),
                                    DDOVER_SHOW | isInterleaved * (DDOVER_BOB | DDOVER_INTERLEAVED)));
    const auto play = [&](int fields) {
      for (int i = 0; i < fields; ++i) {
        session->board.Field();
        session->heads[0]->Tick();
        session->board.Blank(0);
      }
    };
    // Four fields pass unwatched, so that the start of the emulation isn't judged.
    play(4);
    Watch();
    play(30);
    session->board.OnFrame({});
    // Of thirty fields at least 10 have to be seen with at most two left out in a row;
    // interleaved, at least 6 with at most three left out.
    ExpectOrder(10 - 4 * isInterleaved, 3 + isInterleaved);
    Stop();
  }
}

// The miniport draws fields with the engine that everybody uses.
TEST_F(VideoPorts, SpoilNothingThatIsDrawnMeanwhile) {
  host::BoardProfile late = host::PlainProfile(2), atOnce = late;
  atOnce.board.atOnce = true;
  for (const host::BoardProfile& profile : {late, atOnce}) {
    ASSERT_NO_FATAL_FAILURE(Start(profile));
    ASSERT_NO_FATAL_FAILURE(Connect(2, DDVP_AUTOFLIP));
    const auto from = directDraw->Create({.width = 20, .height = 20}),
               to = directDraw->Create({.width = 60, .height = 50});
    ASSERT_TRUE(from && to);
    Watch();
    {
      // Each artist draws on a head of its own and compares its result at the end. The block ends
      // them before Stop takes the heads away.
      Artist first(*session->heads[0], random()), second(*session->heads[1], random());
      for (int i = 0; i < 80; ++i) {
        const uint32_t colour = random() & 0xFFFFFF;
        // One plain colour goes into a small surface and is stretched into a larger one, so each
        // pixel of the result must have that colour. The first artist, the reads and on odd rounds
        // the second artist come between the two steps, where a field drawn with the same engine
        // could upset them.
        ASSERT_EQ(from->Fill({0, 0, 20, 20}, colour), DD_OK);
        first.Draw(2);
        if (i % 3) session->board.Run();
        for (uint32_t lines = random() % 200; lines; --lines) session->board.Load(kCaptureStatus);
        if (i % 2) second.Draw(1);  // mostly with the 2D side, before and after a field
        ASSERT_EQ(to->Blt({0, 0, 60, 50}, *from, {0, 0, 20, 20}), DD_OK);
        if (i % 2 == 0) second.Draw(1);
        if (i % 8 == 0) {
          for (const uint32_t pixel : to->Read()) ASSERT_EQ(pixel & 0xFFFFFF, colour) << i;
        }
      }
      EXPECT_EQ(first.Difference(), "");
      EXPECT_EQ(second.Difference(), "");
    }
    session->board.OnFrame({});
    EXPECT_GE(shown.size(), 8u);
    Stop();
  }
}

// The application changes how they are shown while the next field arrives. Of two surfaces the one on show is soon
// written again.
TEST_F(VideoPorts, ShowWholeFieldsWhateverIsChanged) {
  // Both settings of the board and both numbers of surfaces get the same calls. Only the wholeness
  // of the pictures and a least number of fields are asked for, not their spacing.
  host::BoardProfile late = host::PlainProfile(2), atOnce = late;
  atOnce.board.atOnce = true;
  for (const host::BoardProfile& profile : {late, atOnce})
    for (const DWORD surfaces : {4, 2}) {
      SCOPED_TRACE(testing::Message() << surfaces << " surfaces");
      ASSERT_NO_FATAL_FAILURE(Start(profile));
      ASSERT_NO_FATAL_FAILURE(Connect(surfaces, DDVP_AUTOFLIP));
      Watch();
      for (LONG i = 0, count = Given("CALLS", 60); i < count; ++i) {
        // Up to 449 reads against a period of 450, so that the change falls at ever different
        // points of a field.
        for (uint32_t lines = random() % 450; lines; --lines) session->board.Load(kCaptureStatus);
        // The left edge of the source goes 0, 2, up to 14 and back to 0. Even steps keep together
        // the two pixels that share their colour values in YUY2. As a field has one colour
        // throughout, the cut doesn't change what Watch expects.
        ASSERT_EQ(film->UpdateOverlay(*screen, kPlace, {2 * (i % 8), 0, kField.cx, kField.cy}), DD_OK);
        session->board.Run();
        session->board.Blank(0);
      }
      session->board.OnFrame({});
      EXPECT_GE(shown.size(), 15u);
      Stop();
    }
}

// Somebody writes them past their player, as a port does.
TEST_F(VideoPorts, DrawFilmsAnewThatOthersWrite) {
  ASSERT_NO_FATAL_FAILURE(Start());
  film = directDraw->Create({.width = DWORD(kField.cx),
                             .height = DWORD(kField.cy),
                             .format = host::CodedFormat(FourCC("YUY2")),
                             .caps = DDSCAPS_OVERLAY});
  ASSERT_TRUE(film);
  ASSERT_EQ(film->UpdateOverlay(*screen, kPlace, {0, 0, kField.cx, kField.cy}, DDOVER_SHOW | DDOVER_AUTOFLIP), DD_OK);
  // Asks the driver's own surface object where the film lies, since the pixels are to be written
  // there directly, without a lock or a blit that would tell the driver of them.
  const SurfaceLayout& layout = reinterpret_cast<CSurface*>(film->Local()->lpGbl->dwReserved1)->layouts[kUsageEngine2d];
  const HANDLE event = process->CreateEvent();
  Watch();
  for (uint32_t i = 0; i < 40; ++i) {
    const host::YuvSample sample = host::FieldSample(i);
    std::vector<uint32_t> pixels(kField.cx * kField.cy);
    // YUY2 as words of 16 bits: brightness in the low byte, and in the high byte u for even pixels
    // and v for odd ones. A line has 64 pixels, so each one begins with u again.
    for (uint32_t k = 0; k < pixels.size(); ++k) pixels[k] = (k & 1 ? sample.v : sample.u) << 8 | sample.y;
    if (i == 2) {
      // The event handle belongs to the process, so the call is made in its context, and with the
      // device lock held.
      const host::InProcess context(*process);
      const CDevLockGuard lock(session->Pdev());
      EXPECT_TRUE(PresenterMapEvent(session->Pdev(), event));
    }
    // A wait of 0 only looks. Rounds 0 to 2 must find nothing, as the event is mapped in round 2
    // and no blank has passed since then; from round 3 on the blanks of the round before have to
    // have set it.
    EXPECT_EQ(process->WaitEvent(event, 0), i > 2);  // each frame is announced
    session->board.WritePixels({layout.placement, layout.widthFormat}, 0, 0, kField.cx, pixels);
    ASSERT_EQ(screen->Fill({0, LONG(i), 20, LONG(i) + 20}, random()), DD_OK);
    if (i & 1) session->board.Run();
    for (int k = 0; k < 3; ++k) session->board.Blank(0);
  }
  session->board.OnFrame({});
  ExpectOrder(20, 2);
}

// The application says where the next field goes, and shows the last one.
TEST_F(VideoPorts, TakeTheSurfaceThatTheApplicationGives) {
  ASSERT_NO_FATAL_FAILURE(Start());
  ASSERT_NO_FATAL_FAILURE(Connect(4, 0));
  Watch();
  bool isOdd = false, isNext = false;
  ASSERT_EQ(port->Field(isOdd), DD_OK);
  // The first two back buffers take turns. In round 0 Back(0) is being filled, Back(1) is named
  // for the next field, and once the running field has ended Back(0) is shown. Round 1 does the
  // same with the two exchanged.
  for (uint32_t i = 0, filling = 0; i < 40; ++i, filling = !filling) {
    // Has to come before the wait: the port changes surfaces when a field ends, so a later call
    // would let the next field go into the surface that is about to be shown.
    ASSERT_EQ(port->Flip(film->Back(!filling)), DD_OK);
    // A change of parity means that the field has ended. The loop has no other way out, so the
    // parity has to change while it is asked for.
    do {
      ASSERT_EQ(port->Field(isNext), DD_OK);
    } while (isNext == isOdd);
    isOdd = isNext;
    ASSERT_EQ(film->Flip(0, &film->Back(filling)), DD_OK);
  }
  session->board.OnFrame({});
  ExpectOrder(36, 2);
}

// A film begins black, and the first field isn't painted over when the board comes to that.
TEST_F(VideoPorts, KeepTheirFirstField) {
  ASSERT_NO_FATAL_FAILURE(Start());
  film = directDraw->Create({.width = DWORD(kField.cx),
                             .height = DWORD(kField.cy),
                             .format = host::CodedFormat(FourCC("YUY2")),
                             .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT});
  ASSERT_TRUE(film);
  port = std::make_unique<host::VideoPort>(*directDraw, kField);
  ASSERT_EQ(port->Start({film.get()}), DD_OK);
  // No Run comes between the creation of the film and these fields, so clearing it to black may
  // still be pending when the capture begins.
  for (int i = 0; i < 2; ++i) session->board.Field();
  ASSERT_EQ(port->Stop(), DD_OK);
  const std::vector<uint32_t> pixels = film->Read();
  // Brightness 16 is black in video, so anything above it comes from a field. The second check
  // compares the first pixels of the first and last lines, which agree if the field is there from
  // top to bottom.
  EXPECT_GT(pixels[0] & 0xFF, 16u);
  EXPECT_EQ(pixels[0], pixels[kField.cx * (kField.cy - 1)]);
}

// VBI has surfaces of its own. Of a picture's surfaces that take turns by themselves, one is exchanged.
TEST_F(VideoPorts, TakeOtherSurfacesOfEachKind) {
  ASSERT_NO_FATAL_FAILURE(Start());
  film = directDraw->Create({.width = DWORD(kField.cx),
                             .height = DWORD(kField.cy),
                             .format = host::CodedFormat(FourCC("YUY2")),
                             .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT,
                             .backBuffers = 3});
  const auto makeVbi = [&](LONG width, DWORD height) {
    return directDraw->Create({.width = DWORD(width), .height = height, .format = host::CodedFormat(FourCC("YUY2")),
                               .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_VIDEOPORT});
  };
  // One is two columns too narrow and the other one line too short for the ten VBI lines asked for
  // below.
  const std::shared_ptr<host::DrawSurface> vbi[] = {makeVbi(kField.cx, 10), makeVbi(kField.cx, 10)},
                                           tooSmall[] = {makeVbi(kField.cx - 2, 10), makeVbi(kField.cx, 9)};
  ASSERT_TRUE(film && vbi[0] && vbi[1] && tooSmall[0] && tooSmall[1]);
  port = std::make_unique<host::VideoPort>(*directDraw, kField);
  DDVIDEOPORTINFO how = {};
  how.dwVPFlags = DDVP_AUTOFLIP;
  how.dwVBIHeight = 10;
  for (const auto& surface : tooSmall)
    EXPECT_EQ(port->Start({film.get(), &film->Back(0)}, how, {surface.get()}), E_NOTIMPL);
  // Succeeds right after two refusals, so these must not have left the port half started.
  ASSERT_EQ(port->Start({film.get(), &film->Back(0)}, how, {vbi[0].get()}), DD_OK);
  for (const auto& surface : tooSmall) EXPECT_EQ(port->Flip(*surface, false), E_NOTIMPL);
  ASSERT_EQ(film->UpdateOverlay(*screen, kPlace, {0, 0, kField.cx, kField.cy}), DD_OK);
  // The addresses the board captures to: first that of VBI, then the two for the picture.
  const auto buffers = [this] {
    host::Board& board = session->board;
    return std::array{board.Load(CaptureVbiAddress(0)), board.Load(CaptureAddress(0)), board.Load(CaptureAddress(1))};
  };
  const auto first = buffers();
  EXPECT_TRUE(session->board.Load(kCaptureEnabled) & CaptureVbiBufferOn(0));
  // Only the VBI address may change here; the picture's two have to stay.
  ASSERT_EQ(port->Flip(*vbi[1]), DD_OK);
  const auto second = buffers();
  EXPECT_NE(second[0], first[0]);
  EXPECT_TRUE(second[1] == first[1] && second[2] == first[2]);
  // Back(1) wasn't among the surfaces given to Start. It has to replace exactly one of the two
  // picture addresses, which is why the check below compares two comparisons.
  ASSERT_EQ(port->Flip(film->Back(1)), DD_OK);
  const auto third = buffers();
  EXPECT_EQ(third[0], second[0]);
  EXPECT_NE(third[1] == second[1], third[2] == second[2]);
  Watch();
  for (int i = 0; i < 10; ++i) {
    session->board.Field();
    session->board.Blank(0);
  }
  session->board.OnFrame({});
  ExpectOrder(9, 1);
}

// Half the columns, the lines of both fields by turns, and none of those before the picture.
TEST_F(VideoPorts, TakeWhatIsWantedOfAField) {
  // Neighbouring columns differ by 3, lines by 7 and the two fields by 90, so a shifted or swapped
  // line is noticed. The sum is cut to a byte, as 63, 23 and 1 give 440 and so 184, but source and
  // expectation use the same function.
  const auto lumaOf = [](uint32_t x, uint32_t line, uint32_t isOdd) { return uint8_t(3 * x + 7 * line + 90 * isOdd); };
  for (const DWORD isHalved : {0, 1}) {
    for (const DWORD isWhole : {0, 1}) {
      SCOPED_TRACE(testing::Message() << isHalved << isWhole);
      ASSERT_NO_FATAL_FAILURE(Start());
      // Takes the place of the signal from Start. The callback refers to variables of this round,
      // so the session has to end within it, as it does with Stop below.
      session->board.Plug({.columns = kField.cx,
                           .lines = kField.cy,
                           .period = 450,
                           .draw = [&](uint32_t field, uint32_t line, std::vector<host::YuvSample>& samples) {
                             for (uint32_t x = 0; x < samples.size(); ++x)
                               samples[x] = {lumaOf(x, line, isWhole & field), 128, 128};
                           }});
      film = directDraw->Create({.width = DWORD(kField.cx) >> isHalved,
                                 .height = DWORD(kField.cy) << isWhole,
                                 .format = host::CodedFormat(FourCC("YUY2")),
                                 .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT});
      port = std::make_unique<host::VideoPort>(*directDraw, kField);
      ASSERT_TRUE(film && port->Result() == DD_OK);
      for (const LONG top : {9, 30}) {
        DDVIDEOPORTINFO how = {};
        how.dwVPFlags = DDVP_CROP | isWhole * DDVP_INTERLEAVE | isHalved * DDVP_PRESCALE;
        how.rCrop = {0, top, kField.cx, top + kField.cy};
        how.dwPrescaleWidth = kField.cx >> isHalved;
        how.dwPrescaleHeight = kField.cy;
        ASSERT_EQ(port->Start({film.get()}, how), DD_OK);
        // Behind the first half line the unit counts one more.
        EXPECT_EQ(session->board.Load(kCaptureLines) >> kCaptureFirstLineShift & 0x3F, uint32_t(top + (top == 30)));
        // Enough for both parities to arrive whole, which an interleaved surface needs to have its
        // even and odd lines filled.
        for (int i = 0; i < 4; ++i) session->board.Field();
        ASSERT_EQ(port->Stop(), DD_OK);
        const std::vector<uint32_t> pixels = film->Read();
        const uint32_t columns = kField.cx >> isHalved;
        ASSERT_EQ(pixels.size(), columns * (kField.cy << isWhole));
        for (uint32_t i = 0; i < pixels.size(); ++i) {
          const uint32_t x = i % columns, row = i / columns;
          ASSERT_EQ(pixels[i] & 0xFF, lumaOf(x << isHalved, row >> isWhole, isWhole & row)) << x << ", " << row;
        }
      }
      Stop();
    }
  }
}

// After Stop the application flips the film by hand, and its own pictures have to appear: the port
// must not go on choosing the surface that is shown.
TEST_F(VideoPorts, LeaveTheirFilmToTheApplication) {
  ASSERT_NO_FATAL_FAILURE(Start());
  ASSERT_NO_FATAL_FAILURE(Connect(2, DDVP_AUTOFLIP));
  for (int i = 0; i < 3; ++i) session->board.Field();
  ASSERT_EQ(port->Stop(), DD_OK);
  session->board.Run();
  for (int i = 0; i < 2; ++i) session->board.Blank(0);  // the last field may have waited for one
  for (const uint32_t light : {60u, 120u, 180u}) {
    // The high byte 0x80 means no colour, so the low byte alone sets a shade of grey.
    ASSERT_TRUE(film->Back().Write(std::vector<uint32_t>(kField.cx * kField.cy, 0x8000 | light)));
    ASSERT_EQ(film->Flip(), DD_OK);
    session->board.Run();
    for (int i = 0; i < 2; ++i) session->board.Blank(0);
    const uint32_t shown = host::NarrowColour(session->board.Look(0).At(kPlace.left + 5, kPlace.top + 5)) & 0xFF;
    // Brightness from 16 to 235 is spread over 0 to 255, so 60 becomes about 51, 120 about 121 and
    // 180 about 191. Any one channel will do for grey. The local variable hides the fixture's list
    // of the same name.
    EXPECT_NEAR(double(shown), (light - 16) * 255 / 219.0, 4);
  }
}

// Whoever ends a capture, nothing is written afterwards; and what has nothing to do with it doesn't end it.
TEST_F(VideoPorts, WriteNothingAfterTheirEnd) {
  // Each entry has an act and says whether the capture must have ended after it. The acts take
  // members away in an unusual order, and Stop still has to cope with what is left.
  const struct { const char* what; std::function<void()> act; bool ends = true; } ends[] = {
      {"stopped", [this] { EXPECT_EQ(port->Stop(), DD_OK); }},
      {"closed", [this] { port.reset(); }},
      {"its surfaces go", [this] { film.reset(); }},
      {"its process ends", [this] { process.reset(); }},
      {"another surface goes", [this] { directDraw->Create({.width = 40, .height = 40}); }, false},
      {"another mode on the other head", [this] {
         session->DisableHead(1);
         ASSERT_TRUE(session->EnableHead(1, host::Mode(200, 150, 32)) && session->heads[1]->EnableSurface());
         ASSERT_TRUE(session->heads[1]->EnableDirectDraw());
       }, false},
      {"the display is switched off", [this] { session->heads[0]->AssertMode(false); }},
      {"the display goes", [this] { session->DisableHead(0); }},
  };
  for (const bool isAtOnce : {false, true}) {
    for (const auto& end : ends) {
      SCOPED_TRACE(testing::Message() << end.what << (isAtOnce ? ", at once" : ""));
      host::BoardProfile profile = host::PlainProfile(2);
      profile.board.atOnce = isAtOnce;
      ASSERT_NO_FATAL_FAILURE(Start(profile));
      ASSERT_NO_FATAL_FAILURE(Connect(2, DDVP_AUTOFLIP));
      EXPECT_EQ(Captured(), 4u * kField.cy);
      end.act();
      // Captured lets one more field pass before it counts, then expects 0 or the full 96 lines.
      EXPECT_EQ(Captured(), end.ends ? 0 : 4u * kField.cy);
      Stop();
    }
  }
}

// The board goes on with the old surface until the field ends.
TEST_F(VideoPorts, LeaveASurfaceBeforeItGoes) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const host::SurfaceWish wish = {.width = DWORD(kField.cx),
                                  .height = DWORD(kField.cy),
                                  .format = host::CodedFormat(FourCC("YUY2")),
                                  .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT};
  auto first = directDraw->Create(wish), second = directDraw->Create(wish);
  ASSERT_TRUE(first && second);
  port = std::make_unique<host::VideoPort>(*directDraw, kField);
  ASSERT_EQ(port->Start({first.get()}), DD_OK);
  for (uint32_t i = 0; i < 30; ++i) {
    // Up to 399 reads of a period of 450, so that the flip and the release fall at different
    // points of a field.
    for (uint32_t lines = random() % 400; lines; --lines) session->board.Load(kCaptureStatus);
    ASSERT_EQ(port->Flip(*second), DD_OK);
    // The place has to be noted while the surface exists. After the release its memory is filled
    // with a pattern, and two fields later the pattern must be untouched; so the release may not
    // be finished while the board still writes there.
    const host::ImageWords place = SurfaceSession::Words(*DdSurfaceOf(first->Local()));
    first.reset();
    // From now on others have its memory.
    const std::vector<uint32_t> pixels(kField.cx * kField.cy, 0x1234);
    session->board.WritePixels(place, 0, 0, kField.cx, pixels);
    session->board.Field();
    session->board.Field();
    ASSERT_EQ(session->board.ReadPixels(place, 0, 0, kField.cx, kField.cy), pixels) << i;
    // The port now writes into the former second surface, which becomes the one to be given up in
    // the next round. Its successor may get the memory that has just been freed.
    first = std::move(second);
    second = directDraw->Create(wish);
    ASSERT_TRUE(second);
  }
}

// Checks the answers to an application's questions: connections, formats, signal and field. Then
// it tries connections that differ from the one offered.
TEST_F(VideoPorts, TellWhatTheyCan) {
  ASSERT_NO_FATAL_FAILURE(Start());
  port = std::make_unique<host::VideoPort>(*directDraw, kField);
  ASSERT_EQ(port->Result(), DD_OK);
  ASSERT_EQ(port->Offered().size(), 1u);
  EXPECT_EQ(port->Offered()[0].dwFlags, DWORD{DDVPCONNECT_DOUBLECLOCK | DDVPCONNECT_INVERTPOLARITY |
                                              DDVPCONNECT_HALFLINE | DDVPCONNECT_INTERLACED});
  EXPECT_EQ(port->Offered()[0].dwPortWidth, 8u);
  // Collects the format codes in the order given, and checks on the way that each is a coded
  // format with 16 bits per pixel.
  const auto codes = [](const std::vector<DDPIXELFORMAT>& formats) {
    std::vector<DWORD> list;
    for (const DDPIXELFORMAT& format : formats) {
      EXPECT_TRUE(format.dwFlags == DDPF_FOURCC && format.dwYUVBitCount == 16) << list.size();
      list.push_back(format.dwFourCC);
    }
    return list;
  };
  EXPECT_EQ(codes(port->InputFormats()), (std::vector<DWORD>{FourCC("UYVY")}));
  EXPECT_EQ(codes(port->OutputFormats()), (std::vector<DWORD>{FourCC("YUY2"), FourCC("UYVY")}));
  EXPECT_EQ(codes(port->InputFormats(DDVPFORMAT_VBI)), (std::vector<DWORD>{FourCC("YUY2")}));
  EXPECT_EQ(codes(port->OutputFormats(DDVPFORMAT_VBI)), (std::vector<DWORD>{FourCC("YUY2")}));
  bool isOdd = false;
  // Nothing has been started, so there is no current field to tell of, though the signal itself is
  // there.
  EXPECT_EQ(port->Field(isOdd), DDERR_VIDEONOTACTIVE);
  DWORD status = 0;
  EXPECT_EQ(port->Signal(status), DD_OK);
  EXPECT_EQ(status, DWORD{DDVPSQ_SIGNALOK});

  // Each of the two differs from the offer in one point only, the width or an additional flag, and
  // has to be refused for it.
  DDVIDEOPORTCONNECT wide = port->Offered()[0], other = wide;
  wide.dwPortWidth = 16;
  other.dwFlags |= DDVPCONNECT_VACT;
  for (const DDVIDEOPORTCONNECT& connection : {wide, other})
    EXPECT_EQ(host::VideoPort(*directDraw, kField, connection).Result(), DDERR_CURRENTLYNOTAVAIL);

  // The miniport learns how the signal comes.
  DDVIDEOPORTCONNECT upright = port->Offered()[0];
  EXPECT_EQ(session->miniport.Shared().videoPort[1], 1u);
  upright.dwFlags &= ~DDVPCONNECT_INVERTPOLARITY;
  // Assignment alone would build the new port while the old one still held the board's only one.
  port.reset();
  port = std::make_unique<host::VideoPort>(*directDraw, kField, upright);
  EXPECT_EQ(port->Result(), DD_OK);
  EXPECT_EQ(session->miniport.Shared().videoPort[1], 0u);
}

// Refuses the first, second, third and so on allocation in a whole run of a film, then the same
// with requests to the miniport. After each run the desktop has to look as before and nothing may
// be captured.
TEST_F(VideoPorts, LeaveNothingWhenSomethingIsRefused) {
  ASSERT_NO_FATAL_FAILURE(Start());
  // One run from creation to release. It returns whether each step worked, but plays the fields
  // and cleans up in either case; if there is no film, Start isn't reached.
  const auto play = [&] {
    film = directDraw->Create({.width = DWORD(kField.cx),
                               .height = DWORD(2 * kField.cy),
                               .format = host::CodedFormat(FourCC("YUY2")),
                               .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT,
                               .backBuffers = 1});
    port = std::make_unique<host::VideoPort>(*directDraw, kField);
    DDVIDEOPORTINFO how = {};
    how.dwVPFlags = DDVP_AUTOFLIP | DDVP_INTERLEAVE;
    const bool isDone = film && port->Start({film.get(), &film->Back()}, how) == DD_OK &&
                        film->UpdateOverlay(*screen, kPlace, {0, 0, kField.cx, 2 * kField.cy},
                                            DDOVER_SHOW | DDOVER_BOB | DDOVER_INTERLEAVED) == DD_OK;
    for (int i = 0; i < 3; ++i) {
      session->board.Run();
      session->board.Field();
      session->board.Blank(0);
    }
    port.reset();
    film.reset();
    return isDone;
  };
  const auto look = [&] {
    session->board.Run();
    session->board.Blank(0);
    return session->board.Look(0).pixels;
  };
  const std::vector<uint32_t> desktop = look();
  for (const bool areRequests : {false, true})
    for (uint32_t k = 1, isOver = 0; !isOver; ++k) {
      SCOPED_TRACE(testing::Message() << (areRequests ? "request " : "allocation ") << k);
      ASSERT_LT(k, 200u);
      const uint32_t asked = host::AllocationsAsked();
      if (areRequests) session->miniport.RefuseRequest(k);
      else host::RefuseAllocation(k);
      play();
      // Over once the run was too short to reach number k: if it makes 12 allocations, k = 13
      // refuses nothing and is the last. The count is taken before the checks below can add to it.
      isOver = areRequests ? !session->miniport.HasRefused() : host::AllocationsAsked() - asked < k;
      // Both refusals are taken back first, so that the checks themselves can't run into them.
      host::RefuseAllocation(0);
      session->miniport.RefuseRequest(0);
      ASSERT_EQ(look(), desktop);
      ASSERT_EQ(Captured(), 0u);
    }
  // After all the refusals an undisturbed run must still work from end to end.
  EXPECT_TRUE(play());
}

// The board has one.
TEST_F(VideoPorts, BelongToOneHeadAtATime) {
  Start();
  // Same process but the other head, so that only the owner of the port differs.
  host::DirectDraw other(*session->heads[1], *process);
  port = std::make_unique<host::VideoPort>(*directDraw, kField);
  ASSERT_EQ(port->Result(), DD_OK);
  EXPECT_NE(host::VideoPort(other, kField).Result(), DD_OK);
  port.reset();
  EXPECT_EQ(host::VideoPort(other, kField).Result(), DD_OK);
}

// The kernel's own components read surfaces without a lock.
TEST_F(VideoPorts, TellWhereASurfaceLies) {
  ASSERT_NO_FATAL_FAILURE(Start());
  port = std::make_unique<host::VideoPort>(*directDraw, kField);
  film = directDraw->Create({.width = DWORD(kField.cx),
                             .height = DWORD(kField.cy),
                             .format = host::CodedFormat(FourCC("YUY2")),
                             .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT});
  ASSERT_TRUE(film);
  // Brightness x + 3 * y reaches 63 + 69 = 132 at most and so fits into a byte without wrapping.
  ASSERT_NO_FATAL_FAILURE(WriteFilm(*film, [](LONG x, LONG y) { return Yuv{int32_t(x + 3 * y), 100, 150}; }));
  for (int i = 0; i < 3; ++i) {
    DD_SYNCSURFACEDATA data = {};
    data.lpDDSurface = film->Local();
    ASSERT_EQ(port->Ask(data), DDHAL_DRIVER_HANDLED);
    // Two bytes per pixel, so a line takes at least 128 bytes.
    ASSERT_TRUE(data.fpLockPtr && data.lPitch >= 2 * kField.cx);
    const auto* pixels = reinterpret_cast<const uint8_t*>(data.fpLockPtr);
    for (const LONG y : {LONG(0), kField.cy - 1}) {
      EXPECT_EQ(pixels[y * data.lPitch], 3 * y);
      EXPECT_EQ(pixels[y * data.lPitch + 2 * (kField.cx - 1)], kField.cx - 1 + 3 * y);
    }
  }
  DD_SYNCVIDEOPORTDATA data = {};
  EXPECT_EQ(port->Ask(data), DDHAL_DRIVER_HANDLED);
}

// No field may leave the surfaces, however the application describes them.
TEST_F(VideoPorts, StayWithinTheirSurfaces) {
  ASSERT_NO_FATAL_FAILURE(Start());
  const auto make = [&](LONG width, LONG height) {
    return directDraw->Create({.width = DWORD(width),
                               .height = DWORD(height),
                               .format = host::CodedFormat(FourCC("YUY2")),
                               .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT});
  };
  for (int i = 0, count = Given("CALLS", 60); i < count; ++i) {
    // Takes one of the values at random; a value listed twice comes up twice as often.
    const auto pick = [&](std::initializer_list<LONG> values) { return values.begin()[random() % values.size()]; };
    const SIZEL field = {pick({32, 64, 128}), pick({8, 24, 60})};
    session->board.Plug({.columns = DWORD(field.cx), .lines = DWORD(field.cy), .period = 300});
    port = std::make_unique<host::VideoPort>(*directDraw, field);
    ASSERT_EQ(port->Result(), DD_OK);
    const LONG width = pick({32, 64, 128}), height = pick({8, 24, 48, 120});
    // Neighbours in memory on both sides.
    const auto before = make(64, 64), film = make(width, height), second = make(pick({32, 128}), pick({8, 60})),
               behind = make(64, 64);
    ASSERT_TRUE(before && film && second && behind);
    // The neighbours are filled before the capture starts, and any pixel that differs later was
    // written outside the film or the second surface.
    const std::vector<uint32_t> pixels(64 * 64, 0x5A5A);
    ASSERT_TRUE(before->Write(pixels) && behind->Write(pixels));
    DDVIDEOPORTINFO how = {};
    how.dwVPFlags = random() & (DDVP_CROP | DDVP_INTERLEAVE | DDVP_PRESCALE | DDVP_SKIPEVENFIELDS | DDVP_SKIPODDFIELDS);
    // Top and bottom are picked separately, so the rectangle may be upside down or reach far
    // beyond the field.
    how.rCrop = {0, pick({0, 4, 70}), field.cx, pick({4, 24, 60, 0x7FFFFFFF})};
    how.dwPrescaleWidth = pick({field.cx, field.cx / 2, 7});
    how.dwPrescaleHeight = pick({field.cy, field.cy, 3});
    how.dwVBIHeight = pick({0, 0, 6, 100});
    SCOPED_TRACE(testing::Message() << i << ": fields " << field.cx << " x " << field.cy << ", surface " << width
                                    << " x " << height << ", flags " << how.dwVPFlags);
    const HRESULT started = port->Start({film.get()}, how);
    const bool isScaled = how.dwVPFlags & DDVP_PRESCALE;
    const bool isScalable = how.dwPrescaleHeight == DWORD(field.cy) && how.dwPrescaleWidth != 7;
    if ((width < field.cx && !isScaled) || (isScaled && !isScalable) ||
        (how.dwVPFlags & DDVP_CROP && how.rCrop.top == 70) || how.dwVBIHeight == 100) {
      EXPECT_EQ(started, E_NOTIMPL);
    }
    session->board.Field();
    // The second surface may be smaller than the first, so its size has to be checked anew here.
    // The result doesn't matter.
    if (started == DD_OK) port->Flip(*second, false);
    for (int k = 0; k < 3; ++k) session->board.Field();
    ASSERT_EQ(before->Read(), pixels);
    ASSERT_EQ(behind->Read(), pixels);
    port.reset();
  }

  // The unit writes pixels of 16 bits, whatever a surface has.
  for (const DDPIXELFORMAT& format :
       {host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF), host::RgbFormat(16, 0xF800, 0x7E0, 0x1F),
        host::RgbFormat(8, 0, 0, 0), host::CodedFormat(FourCC("YV12")), host::CodedFormat(FourCC("NV12"))}) {
    session->board.Plug({.columns = DWORD(kField.cx), .lines = DWORD(kField.cy)});
    port = std::make_unique<host::VideoPort>(*directDraw, kField);
    for (const DWORD kind : {DDSCAPS_OVERLAY, DDSCAPS_OFFSCREENPLAIN}) {
      const auto other = directDraw->Create(
          {.width = DWORD(kField.cx), .height = DWORD(kField.cy), .format = format, .caps = kind | DDSCAPS_VIDEOPORT});
      // Where such a surface can't even be made, there is nothing to refuse.
      if (!other) continue;
      EXPECT_EQ(port->Start({other.get()}), E_NOTIMPL) << format.dwFourCC << ", " << format.dwRGBBitCount;
      const auto film = make(kField.cx, kField.cy);
      // Flip needs a running capture to be refused for its surface, so a fitting one is started
      // first.
      ASSERT_EQ(port->Start({film.get()}), DD_OK);
      EXPECT_EQ(port->Flip(*other, false), E_NOTIMPL);
      EXPECT_EQ(port->Stop(), DD_OK);
    }
    port.reset();
  }

  // What no runtime lets through.
  port = std::make_unique<host::VideoPort>(*directDraw, kField);
  const auto surface = make(kField.cx, kField.cy);
  // One entry refers to a real surface, the other to none. The requests are built by hand, as the
  // helper would fill them in properly.
  DD_SURFACE_INT target = {surface->Local()}, none = {nullptr};
  // Longer than the count of 100 tried below, but far shorter than 0xFFFFFFFF, so the count has to
  // be checked before the list is walked.
  std::vector<DD_SURFACE_INT*> list(120, &target);
  DDVIDEOPORTINFO how = {};
  how.dwSize = sizeof(how);
  for (const DWORD flags : {DWORD{DDVP_AUTOFLIP}, DWORD{DDVP_AUTOFLIP | DDVP_INTERLEAVE}, DWORD{0}})
    for (const DWORD count : {0u, 3u, 5u, 100u, 0xFFFFFFFFu})
      for (const bool hasNone : {false, true}) {
        list[0] = hasNone ? &none : &target;
        how.dwVPFlags = flags;
        DD_UPDATEVPORTDATA data = {};
        data.lplpDDSurface = list.data();
        data.lpVideoInfo = &how;
        data.dwFlags = DDRAWI_VPORTSTART;
        data.dwNumAutoflip = count;
        EXPECT_EQ(port->Ask(data), DDHAL_DRIVER_HANDLED);
        // With autoflip each of these counts has to be refused, whatever the list holds. Without
        // it only the missing surface is judged.
        if (flags || hasNone) {
          EXPECT_EQ(data.ddRVal, E_NOTIMPL) << flags << ", " << count;
        }
      }
  EXPECT_EQ(port->Stop(), DD_OK);
}

// Other heads and other applications come and go meanwhile.
TEST_F(VideoPorts, GoOnWhileModesChange) {
  host::BoardProfile late = host::PlainProfile(2), atOnce = late;
  atOnce.board.atOnce = true;
  for (const host::BoardProfile& profile : {late, atOnce}) {
    ASSERT_NO_FATAL_FAILURE(Start(profile));
    ASSERT_NO_FATAL_FAILURE(Connect(2, DDVP_AUTOFLIP));
    Watch();
    // Head 1 begins with 160 x 100, so each of the three widths is a real change of mode.
    for (const uint32_t width : {200u, kWidth, 200u}) {
      session->DisableHead(1);
      ASSERT_TRUE(session->EnableHead(1, host::Mode(width, width == 200 ? 150 : kHeight, 32)));
      ASSERT_TRUE(session->heads[1]->EnableSurface() && session->heads[1]->EnableDirectDraw());
      // Process, DirectDraw object and desktop last for one round and go in reverse order, before
      // head 1 is switched off again.
      host::Process other;
      host::DirectDraw visitor(*session->heads[1], other);
      const auto desktop = visitor.Create({.caps = DDSCAPS_PRIMARYSURFACE});
      ASSERT_TRUE(desktop);
      for (int i = 0; i < 4; ++i) {
        ASSERT_EQ(desktop->Fill({0, 0, 100, 100}, random()), DD_OK);
        session->board.Run();
        session->board.Field();
        session->board.Blank(0);
      }
    }
    session->board.OnFrame({});
    // Three rounds of four fields. A gap of 3 allows for fields that pass while the modes change.
    ExpectOrder(12, 3);

    // The film's own display takes its surfaces away, and the application begins again.
    for (const bool isOn : {false, true}) session->heads[0]->AssertMode(isOn);
    // Switching the display on again must not bring the capture back by itself.
    EXPECT_EQ(Captured(), 0u);
    Close();
    ASSERT_NO_FATAL_FAILURE(Open());
    ASSERT_NO_FATAL_FAILURE(Connect(2, DDVP_AUTOFLIP));
    Watch();
    for (int i = 0; i < 6; ++i) {
      session->board.Field();
      session->board.Blank(0);
    }
    session->board.OnFrame({});
    ExpectOrder(5, 1);
    Stop();
  }
}
