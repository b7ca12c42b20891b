// Films run on the second output, beside the desktop on which applications show them.
#include <algorithm>
#include <cmath>
#include <limits>

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/ddvideo/mirror/mirror_window.h"
#include "driver/display/colour_adjust.h"
#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "host/engine/video_component.h"
#include "host/engine/video_port.h"
#include "host/engine/windows.h"
#include "tests/client/program.h"
#include "tests/session/films.h"
#include "tests/session/session.h"

namespace {

// Desktop and output differ in size, so the width of a picture tells whose it is. The output is
// 4:3, the desktop isn't.
constexpr uint32_t kWidth = 320, kHeight = 200, kOutputWidth = 160, kOutputHeight = 120;

constexpr uint32_t kOfFilm = 2;

// Most tests have the same course: Start brings up the desktop, Follow names a process, something
// is drawn there, and Second reads what the other output shows. Its width is 0 while it is off.
class Mirror : public testing::Test {
 protected:
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.outputs = 2;
    profile.miniport.features = kFeatureMirror;
    // The third mode is for tests that give a desktop another size.
    profile.miniport.modes = {{kWidth, kHeight, 60}, {kOutputWidth, kOutputHeight, 60}, {200, 120, 60}};
    profile.miniport.parameters = {
        {kParameterDefaultWidth, kOutputWidth}, {kParameterDefaultHeight, kOutputHeight}, {kParameterDefaultBits, 32},
        {kParameterMirrorMayAttach, 1},         {kParameterMirrorAspectMode, kOfFilm},    {kParameterMirrorCut, 1}};
    return profile;
  }
  void Start(const host::BoardProfile& profile = Profile(), uint32_t smoothing = 0) {
    session = std::make_unique<Session>(profile);
    // Options are set before the driver is loaded. Tests that change one later set the mode anew,
    // so that it is read.
    session->miniport.SetOption("3D.AAMode", smoothing);
    ASSERT_TRUE(session->Load() && Enable(kWidth, kHeight));
  }
  // The steps build on each other: the device, its surface, then DirectDraw on that surface.
  bool Enable(uint32_t width, uint32_t height) {
    return session->EnableHead(0, host::Mode(width, height, 32)) && Display().EnableSurface() &&
           Display().EnableDirectDraw();
  }
  // The session is kept, unlike in a test that resets it. Whoever starts several sessions has to
  // unload each one first, and leaves the last to the framework or resets it.
  void TearDown() override {
    if (!session) return;
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
  host::Display& Display() { return *session->heads[0]; }
  // The films of a process appear on the second output, which has the given aspect.
  void Follow(const host::Process& process, float aspect, float outputAspect = 4.0f / 3) {
    EXPECT_TRUE(session->Panel().ShowFilms(process.Id(), aspect, outputAspect));
  }
  // Repeats the request until it is done, up to 100 times. Each round lets the board finish and
  // passes a blank of the desktop, as the swap waits for one. The result is the last status, 0
  // when the frame was swapped.
  uint32_t Swap(client::Program& program, uint32_t frame = client::kBack) {
    ClientSwap swap;
    swap.waits = 1;
    swap.context = 1;
    swap.resource = frame;
    swap.window = program.Window();
    // Not zero, so that the loop is entered at all.
    uint32_t status = kClientSwapPending;
    for (uint32_t i = 0; i < 100 && status; ++i) {
      session->board.Run();
      session->board.Blank(0);
      status = program.Ask(swap);
    }
    return status;
  }
  // Drawing has to be finished before the blanks, or a frame that waits for it would come too
  // late. Afterwards what a blank brings in is in place, and the picture can be looked at.
  host::Picture Second() {
    session->board.Run();
    session->board.Blank(1);
    session->board.Blank(1);
    return session->board.Look(1);
  }

  std::unique_ptr<Session> session;
};

TEST_F(Mirror, ShowsFilmsAsTheyAreBlitted) {
  Start();
  host::Process process;
  Follow(process, 16.0f / 9);
  host::DirectDraw player(Display(), process);
  auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  auto film = player.Create(
      {.width = 64, .height = 36, .format = host::CodedFormat(FourCC("YUY2")), .caps = DDSCAPS_OFFSCREENPLAIN});
  ASSERT_TRUE(screen && film);
  for (uint32_t luma : {16u, 100u, 200u}) {
    // In YUY2 a pixel is two bytes, luma in the low one. 128 for the other means no colour.
    ASSERT_TRUE(film->Write(std::vector<uint32_t>(64 * 36, 0x8000 | luma)));
    ASSERT_EQ(screen->Blt({10, 10, 138, 82}, *film, {0, 0, 64, 36}), DD_OK);
    const host::Picture shown = Second();
    ASSERT_EQ(shown.width, kOutputWidth);
    // Luma from 16 to 235 becomes 0 to 255: 100 gives 84 * 255 / 219 = 97.
    const int grey = (int(luma) - 16) * 255 / 219;
    for (uint32_t y = 0; y < kOutputHeight; ++y) {
      const int expected = y >= 15 && y < 105 ? grey : 0;
      for (uint32_t x = 0; x < kOutputWidth; ++x)
        ASSERT_NEAR(int(host::NarrowColour(shown.At(x, y)) & 0xFF), expected, 3) << x << ", " << y << " at " << luma;
    }
  }
  EXPECT_EQ(session->board.Look(0).width, kWidth);
}

// A film that waits for the output goes before its turn comes.
TEST_F(Mirror, ForgetsFilmsOfOpenGlPrograms) {
  Start();
  constexpr uint32_t kFilm = 9;
  client::Program first(*session, {20, 20, 84, 68}), second(*session, {20, 20, 84, 68});
  for (client::Program* program : {&first, &second}) {
    program->Open(kWidth, kHeight);
    // Both programs use the same number for their film, and each must mean its own.
    ASSERT_EQ(program->Make(kFilm, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 40, .height = 30}),
              0u);
    ClientSetMirror mirror;
    mirror.create = 1;
    ASSERT_EQ(program->Ask(mirror), 0u);
    ClientUpdateMirror frame;
    frame.resource = kFilm;
    frame.area = {0, 0, 40, 30};
    ASSERT_EQ(program->Ask(frame), 0u);
  }
  ClientDestroyResource destroy;
  destroy.resource = kFilm;
  // First the waiting film loses its picture, then the one that is shown loses its program. So the
  // turn passes to a film with nothing left to show. The test is that the board gets through the
  // next frames, and that nothing is left behind.
  ASSERT_EQ(second.Ask(destroy), 0u);
  ASSERT_EQ(first.Ask(ClientDestroy()), 0u);
  Second();
}

// It asks for the window to be followed, and tells of every frame.
TEST_F(Mirror, ShowsFramesOfOpenGlPrograms) {
  // Once plainly and once with smooth edges, where a frame takes another way from the back buffer
  // to the output.
  for (const uint32_t smoothing : {0, 0x51}) {
    SCOPED_TRACE(smoothing);
    Start(Profile(), smoothing);
    {
      // In a scope of its own, so that the program ends before the session is unloaded.
      client::Program program(*session, {20, 20, 84, 68});
      program.Open(kWidth, kHeight);
      ClientSetMirror mirror;
      mirror.create = 1;
      mirror.window = program.Window();
      ASSERT_EQ(program.Ask(mirror), 0u);
      // Its own surface begins with the window, that of all programs with the desktop.
      constexpr uint32_t kOwn = 20;
      ASSERT_EQ(
          program.Make(kOwn, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 64, .height = 48}), 0u);
      // The back buffer comes twice in different colours, so a frame that was left standing would
      // be noticed. Then comes the program's own surface.
      for (const auto& [colour, frame] : {std::pair{0xFF0000u, uint32_t{client::kBack}}, {0x0000FFu, client::kBack},
                                          {0x00FFFFu, kOwn}}) {
        host::GlCommands clear;
        clear.Drawables(frame, client::kDepth).Clear(D3DCLEAR_TARGET, colour, {0, 0, 64, 48});
        ASSERT_EQ(program.Send(clear), 0u);
        ASSERT_EQ(Swap(program, frame), 0u);
        const host::Picture shown = Second();
        // The window is 64 x 48 and thus 4:3 like the output, so the film must reach into both
        // corners. A wrong offset would bring in black or the desktop.
        for (const auto& [x, y] : {std::pair{1u, 1u}, {kOutputWidth - 2, kOutputHeight - 2}})
          EXPECT_EQ(host::NarrowColour(shown.At(x, y)) & 0xFFFFFF, colour);
      }
      // Frames that it sends itself.
      ASSERT_EQ(program.Send(client::Program::Clear(0x00FF00, {0, 0, 64, 48})), 0u);
      ClientUpdateMirror frame;
      frame.resource = client::kBack;
      // For the back buffer the area is given in the desktop's coordinates: it is the place of the
      // window.
      frame.area = {20, 20, 84, 68};
      ASSERT_EQ(program.Ask(frame), 0u);
      const host::Picture shown = Second();
      for (const auto& [x, y] : {std::pair{1u, 1u}, {kOutputWidth - 2, kOutputHeight - 2}})
        EXPECT_EQ(host::NarrowColour(shown.At(x, y)) & 0xFFFFFF, 0x00FF00u);
    }
    // Unloaded and reset in each round, so nothing remains for the framework to unload a second
    // time.
    TearDown();
    session.reset();
  }
}

// With smooth edges the pictures of all programs lie in one larger buffer.
TEST_F(Mirror, LeavesPicturesOfOtherProgramsAsTheyAre) {
  Start(Profile(), 0x22000051);  // one and a half times as large
  // The two windows overlap between columns 60 and 84 of the desktop.
  client::Program program(*session, {20, 20, 84, 68}), other(*session, {60, 20, 124, 68});
  for (client::Program* each : {&program, &other}) each->Open(kWidth, kHeight);
  ClientSetMirror mirror;
  mirror.create = 1;
  mirror.window = program.Window();
  ASSERT_EQ(program.Ask(mirror), 0u);
  // Has the other program present its picture and reads one pixel of it from the desktop, in row
  // 40.
  const auto shown = [&](uint32_t x) {
    EXPECT_EQ(other.Present(64, 48), 0u);
    session->board.Run();
    return host::NarrowColour(session->board.Look(0).At(x, 40)) & 0xFFFFFF;
  };
  // A thin line.
  ASSERT_EQ(other.Send(client::Program::Clear(0xFFFFFF, {40, 0, 41, 48})), 0u);
  // Scaling may have blended the line with its surroundings. So its colour is noted, not assumed,
  // and has to be the same afterwards.
  const uint32_t line = shown(100);
  ASSERT_EQ(Swap(program), 0u);
  // These 40 columns end where the other window begins, so drawing them mustn't touch its picture
  // either.
  ASSERT_EQ(program.Send(client::Program::Clear(0x00FF00, {0, 0, 40, 48})), 0u);
  EXPECT_EQ(shown(100), line);

  // What it draws without smooth edges, where its window covers the other one.
  constexpr uint32_t kPlainDepth = 20, kBlue = 0x0000FF;
  // A depth buffer without smoothing makes the program draw straight into the plain picture, past
  // the larger buffer.
  ASSERT_EQ(other.Make(kPlainDepth,
                       {.kind = kResourcePlain, .format = client::kD24S8, .width = kWidth, .height = kHeight}),
            0u);
  ASSERT_EQ(other.Send(host::GlCommands()
                           .Drawables(client::kBack, kPlainDepth)
                           .Clear(D3DCLEAR_TARGET, kBlue, {0, 0, 64, 48})),
            0u);
  ClientUpdateMirror frame;
  frame.resource = client::kBack;
  frame.area = {20, 20, 84, 68};
  ASSERT_EQ(program.Ask(frame), 0u);
  // Column 70 lies in the overlap. If the frame were made from the larger buffer for the whole
  // window, the blue there would be lost.
  EXPECT_EQ(shown(70), kBlue);
}

// A program may also send its frames one by one, and say how they lie on the output.
TEST_F(Mirror, ShowsWhatOpenGlProgramsSend) {
  Start();
  client::Program program(*session, {20, 20, 84, 68});
  program.Open(kWidth, kHeight);
  constexpr uint32_t kFrame = 20, kRed = 0xFF0000, kGreen = 0x00FF00;
  ASSERT_EQ(program.Make(kFrame, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 64, .height = 48}), 0u);
  // Red above and green below, so the colour on the output tells which part of the frame was
  // taken.
  ASSERT_EQ(program.Send(host::GlCommands()
                             .Drawables(kFrame, client::kDepth)
                             .Clear(D3DCLEAR_TARGET, kRed, {0, 0, 64, 24})
                             .Clear(D3DCLEAR_TARGET, kGreen, {0, 24, 64, 48})),
            0u);
  ClientUpdateMirror frame;
  frame.resource = kFrame;
  EXPECT_EQ(program.Ask(frame), uint32_t{kClientMirrorRefused});  // it has asked for none yet
  enum : uint32_t { kKeepsAspect, kFills, kAsItIs, kNamesAspect, kNamesScreen };
  constexpr RECTL kUpper = {0, 0, 64, 24}, kLower = {0, 24, 64, 48};
  // The halves are 8:3, so across 160 columns they are 60 lines high and begin at 30. As it is, 64
  // x 24 lies in the middle at 48, 48. An aspect of 2:3 makes 80 columns of 120 lines; a screen of
  // 8:3 is filled. In the last two the surface covers half of 128 columns, thus 80 of 160, and 24
  // of 72 lines, thus the lowest 40 of 120.
  const struct { uint32_t flags; RECTL area; float aspect, screen; RECTL shown; } cases[] = {
      {kKeepsAspect, {0, 0, 64, 24}, 0, 0, {0, 30, 160, 90}},
      {kKeepsAspect, kLower, 0, 0, {0, 30, 160, 90}},
      {kFills, kUpper, 0, 0, {0, 0, 160, 120}},
      {kAsItIs, kUpper, 0, 0, {48, 48, 112, 72}},
      {kNamesAspect, kUpper, 2.0f / 3, 0, {40, 0, 120, 120}},
      {kNamesScreen, kUpper, 0, 8.0f / 3, {0, 0, 160, 120}},
      // What hangs over the edge of the frame's surface is black.
      {kFills, {-64, 0, 64, 24}, 0, 0, {80, 0, 160, 120}},
      {kKeepsAspect, {0, -48, 64, 24}, 0, 0, {26, 80, 133, 120}},
  };
  // No case has these flags, so the first one asks for the mirror.
  uint32_t flags = ~0u;
  for (const auto& c : cases) {
    ClientSetMirror mirror;
    mirror.create = 1;
    // The first request starts the stream, and later ones change how it lies without starting
    // anew.
    mirror.keepsStream = &c != cases;
    mirror.flags = c.flags;
    mirror.aspect = c.aspect;
    mirror.screenAspect = c.screen;
    // If the flags are those of the case before, nothing is asked: the second case changes the
    // area alone, and the frame has to be enough.
    ASSERT_EQ(flags == c.flags ? 0 : program.Ask(mirror), 0u);
    flags = c.flags;
    frame.area = c.area;
    // Sent twice, as a program may repeat a frame without any change.
    for (int again : {0, 1}) ASSERT_EQ(program.Ask(frame), 0u) << again;
    const host::Picture shown = Second();
    const auto at = [&](LONG x, LONG y) { return host::NarrowColour(shown.At(x, y)) & 0xFFFFFF; };
    // An area that begins below the top is the lower half. One that begins above the surface still
    // shows the red half.
    const uint32_t colour = c.area.top > 0 ? kGreen : kRed;
    const auto& [left, top, right, bottom] = c.shown;
    for (const auto& [x, y] : {std::pair{left + 1, top + 1}, {right - 2, bottom - 8}})
      EXPECT_EQ(at(x, y), colour) << c.flags << ": " << x << ", " << y;
    // Just outside the picture it must be black. Where it reaches the edge there is nothing to
    // look at.
    EXPECT_EQ(top ? at(80, top - 2) : 0, 0u) << c.flags;
    EXPECT_EQ(left ? at(left - 2, 60) : 0, 0u) << c.flags;
  }
  // An empty area, whose bottom is above its top, is taken without an error and must do no harm.
  frame.area = {10, 10, 10, 5};
  EXPECT_EQ(program.Ask(frame), 0u);
  // The output is black when it sends no more, and may be had again.
  frame.area = kUpper;
  // Off, on and off again: the second round shows that refusing isn't final, the third that the
  // output doesn't keep the red frame.
  for (const uint32_t isOn : {0, 1, 0}) {
    ClientSetMirror mirror;
    mirror.create = isOn;
    ASSERT_EQ(program.Ask(mirror), 0u);
    EXPECT_EQ(program.Ask(frame), isOn ? 0u : uint32_t{kClientMirrorRefused});
    EXPECT_EQ(host::NarrowColour(Second().At(80, 60)) & 0xFFFFFF, isOn ? kRed : 0);
  }
}

// Left half 60, right half 180; or one grey.
bool Paint(host::DrawSurface& film, uint32_t left, uint32_t right) {
  // Needs a surface with two bytes per pixel. The columns left of the middle get the first luma,
  // the rest the second, and the chroma bytes get 128, which is no colour.
  host::DrawSurface::Pixels pixels;
  if (film.Lock(pixels) != DD_OK) return false;
  const SIZEL size = film.Size();
  for (LONG y = 0; y < size.cy; ++y)
    for (LONG x = 0; x < size.cx; ++x) {
      pixels.data[y * pixels.pitch + 2 * x] = x < size.cx / 2 ? left : right;
      pixels.data[y * pixels.pitch + 2 * x + 1] = 128;
    }
  return film.Unlock() == DD_OK;
}
// What a luma becomes on the screen, cut to whole numbers: 60 gives 51 and 180 gives 190.
int Grey(int luma) { return (luma - 16) * 255 / 219; }

// The same film, but another part of it.
TEST_F(Mirror, ShowsThePartThatIsBlitted) {
  Start();
  host::Process process;
  Follow(process, 4.0f / 3);
  host::DirectDraw player(Display(), process);
  auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  auto film = player.Create(
      {.width = 64, .height = 48, .format = host::CodedFormat(FourCC("YUY2")), .caps = DDSCAPS_OFFSCREENPLAIN});
  ASSERT_TRUE(screen && film && Paint(*film, 60, 180));
  // The film itself isn't written again. The new source rectangle alone has to bring another
  // picture, and going back has to work as well.
  for (const LONG left : {0, 32, 0}) {
    ASSERT_EQ(screen->Blt({10, 10, 138, 106}, *film, {left, 0, left + 32, 48}), DD_OK);
    // Each part has a single grey, so one pixel in the middle is enough.
    const uint32_t shown = host::NarrowColour(Second().At(kOutputWidth / 2, kOutputHeight / 2));
    EXPECT_NEAR(int(shown & 0xFF), Grey(left ? 180 : 60), 3) << left;
  }
}

// A film over the desktop is flipped, and later cut to what its window shows.
TEST_F(Mirror, ShowsFilmsOverTheDesktopAndFollowsTheirWindows) {
  Start();
  host::Process process;
  host::DirectDraw player(Display(), process);
  auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  auto film = player.Create({.width = 160,
                             .height = 120,
                             .format = host::CodedFormat(FourCC("YUY2")),
                             .caps = DDSCAPS_OVERLAY,
                             .backBuffers = 2});
  ASSERT_TRUE(screen && film);
  ASSERT_TRUE(Paint(*film, 60, 180));
  // The left half is seen.
  const RECTL place = {20, 10, 180, 130};
  // The window lies exactly on the film at first, so nothing is cut off by it.
  auto window = std::make_unique<host::Window>(*Display().Surface(), place);
  // The source is 80 columns wide but is stretched to 160 on the desktop. One column of the film
  // is thus two of the window there, which matters when the window changes its width below.
  ASSERT_EQ(film->UpdateOverlay(*screen, place, {0, 0, 80, 120}), DD_OK);
  auto at = [](const host::Picture& picture, uint32_t x, uint32_t y) {
    return int(host::NarrowColour(picture.At(x, y)) & 0xFF);
  };
  host::Picture shown = Second();
  ASSERT_EQ(shown.width, kOutputWidth);
  EXPECT_EQ(session->board.Look(0).width, kWidth);
  EXPECT_NEAR(at(session->board.Look(0), 100, 60), Grey(60), 5);
  // Two thirds of the height, as the part is 2:3
  EXPECT_NEAR(at(shown, 80, 60), Grey(60), 3);
  // The part of 80 x 120 keeps its shape and has columns 40 to 119, so column 30 is black.
  EXPECT_EQ(at(shown, 30, 60), 0);
  // One flip more than there are surfaces, so the chain comes round to the first one.
  for (int luma : {40, 90, 140, 190}) {
    ASSERT_TRUE(Paint(film->Back(), luma, luma));
    ASSERT_EQ(film->Flip(), DD_OK);
    EXPECT_NEAR(at(Second(), 80, 60), Grey(luma), 3);
  }
  // Two within a blank, and then none: the last one comes with the timer.
  for (int luma : {40, 190}) {
    ASSERT_TRUE(Paint(film->Back(), luma, luma));
    ASSERT_EQ(film->Flip(), DD_OK);
  }
  Second();
  // After the second flip no other frame follows that could push it on. So the desktop's timer has
  // to bring it to the output.
  Display().Tick();
  EXPECT_NEAR(at(Second(), 80, 60), Grey(190), 3);
  // Nobody sees another one.
  auto hidden = player.Create({.width = 160,
                               .height = 120,
                               .format = host::CodedFormat(FourCC("YUY2")),
                               .caps = DDSCAPS_OVERLAY,
                               .backBuffers = 1});
  // This overlay was never put on the desktop. Its flips must not take the output from the film
  // that is seen.
  ASSERT_TRUE(hidden && Paint(hidden->Back(), 60, 60));
  ASSERT_EQ(hidden->Flip(), DD_OK);
  EXPECT_NEAR(at(Second(), 80, 60), Grey(190), 3);
  hidden.reset();

  // Utilities find the process, and name its windows.
  auto asked = session->Ask(kSetFilmWindows, {1});
  EXPECT_EQ(asked[0], 1u);
  EXPECT_EQ(asked[1], process.Id());
  const auto handle = reinterpret_cast<uint32_t>(window->Handle());
  // From the fifth word on, each window has a handle and its four edges. The first covers the
  // whole desktop, the second lies exactly on the film and has to be the one chosen.
  EXPECT_EQ(session->Ask(kSetFilmWindows, {2, 0, 0, 0, 77, 0, 0, 320, 200, handle, 20, 10, 180, 130})[0], 1u);
  uint32_t setup[3] = {2, 0, 1}, reply = 0;
  EXPECT_EQ(host::Escape(*session->driver, *Display().Surface(), kEscapeFollowWindow, sizeof setup, setup, sizeof reply,
                         &reply),
            1u);
  EXPECT_EQ(reply, 1u);
  // Once the window is being followed, no utility is asked any more.
  EXPECT_EQ(session->Ask(kSetFilmWindows, {1})[0], 0u);
  shown = Second();
  EXPECT_NEAR(at(shown, 80, 60), Grey(190), 3);
  // The window grows to the right, and shows more of the film.
  ASSERT_TRUE(Paint(film->Back(), 60, 180));
  ASSERT_EQ(film->Flip(), DD_OK);
  // Twice as wide, the window has room for 160 columns of the film instead of 80. That is all of
  // it, 4:3, so the output is filled and the right half appears.
  window->Move({20, 10, 340, 130});
  shown = Second();
  EXPECT_NEAR(at(shown, 30, 60), Grey(60), 3);
  EXPECT_NEAR(at(shown, 130, 60), Grey(180), 3);
  // The film moves, and then its window lies tightly around it.
  ASSERT_EQ(film->SetOverlayPosition(*screen, 60, 10), DD_OK);
  for (const LONG right : {220, 221}) window->Move({60, 10, right, 130});  // on each of the output's surfaces
  shown = Second();
  EXPECT_EQ(at(shown, 30, 60), 0);
  EXPECT_NEAR(at(shown, 80, 60), Grey(60), 3);
  // It shows more once again, and goes: what is left is what the player wanted.
  for (const LONG right : {319, 320}) window->Move({60, 10, right, 130});
  EXPECT_NEAR(at(Second(), 130, 60), Grey(180), 3);
  // Without the window, the source rectangle that the player gave counts again, though the window
  // had shown more.
  window.reset();
  for (const LONG right : {220, 221})
    ASSERT_EQ(film->UpdateOverlay(*screen, {60, 10, right, 130}, {0, 0, 80, 120}), DD_OK);
  shown = Second();
  EXPECT_EQ(at(shown, 30, 60), 0);
  EXPECT_NEAR(at(shown, 80, 60), Grey(60), 3);
}

}  // namespace

// ---- Several films, and their ends ----------------------------------------------------------------------------------

namespace {

// An application that blits films of one grey, and uses all free memory for something else.
class Player {
 public:
  // The display has to outlive the player, which keeps a reference to it.
  explicit Player(host::Display& display) : display_(display) { Restart(); }
  // Begins anew in the same process, as a player does that has lost its surfaces. They are given
  // back first, since they belong to the old DirectDraw object.
  bool Restart() {
    film_.reset();
    screen_.reset();
    // The new object is made before the old one is destroyed, so for a moment the process has two.
    directDraw_ = std::make_unique<host::DirectDraw>(display_, process);
    screen_ = directDraw_->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    return screen_ != nullptr;
  }
  bool Open(LONG width = 64, LONG height = 48) {
    film_ = directDraw_->Create({.width = DWORD(width),
                                 .height = DWORD(height),
                                 .format = host::CodedFormat(FourCC("YUY2")),
                                 .caps = DDSCAPS_OFFSCREENPLAIN});
    return film_ != nullptr;
  }
  // Needs an open film. It is drawn in its own size at the corner of the desktop, cut to the
  // window's visible part if there is one.
  bool Show(int luma) {
    const SIZEL size = film_->Size();
    return Paint(*film_, luma, luma) &&
           screen_->Blt({0, 0, size.cx, size.cy}, *film_, {0, 0, size.cx, size.cy}, {.window = window}) == DD_OK;
  }
  void Close() { film_.reset(); }
  // Takes squares until no more fit, large ones first and then smaller ones for the gaps, and
  // fills each with a colour that no film has. All are given back at the end, but the colour stays
  // in the memory. A picture that is shown from memory never written, or already given back, is
  // then recognized by it.
  void TakeFreeMemory() {
    for (DWORD side : {1024u, 256u, 64u})
      while (auto surface = directDraw_->Create(
                 {.width = side, .height = side, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_LOCALVIDMEM})) {
        surface->Fill({0, 0, LONG(side), LONG(side)}, kForeign);
        taken_.push_back(surface);
      }
    taken_.clear();
  }

  // It isn't grey, so no film of one grey can be taken for it.
  static constexpr uint32_t kForeign = 0xFF00FF;
  host::Process process;
  const host::Window* window = nullptr;  // films are drawn where it can be seen

 private:
  host::Display& display_;
  std::unique_ptr<host::DirectDraw> directDraw_;
  std::shared_ptr<host::DrawSurface> screen_, film_;
  std::vector<std::shared_ptr<host::DrawSurface>> taken_;
};

bool IsForeign(uint32_t pixel) { return host::NarrowColour(pixel) == Player::kForeign; }

}  // namespace

// What a port captures changes on the desktop without a word from anybody. The output would stay at its first field.
TEST_F(Mirror, StaysOffWhileAVideoPortIsOpen) {
  // Not by Start, as that leaves no place to set this option before the driver is loaded.
  session = std::make_unique<Session>(Profile());
  session->miniport.SetOption("DirectX.VPEEnable", 1);
  ASSERT_TRUE(session->Load() && Enable(kWidth, kHeight));
  host::DirectDraw player(Display());
  const auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  const auto film = player.Create({.width = 64,
                                   .height = 48,
                                   .format = host::CodedFormat(FourCC("YUY2")),
                                   .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT});
  // Luma 235 is white, so a pixel that isn't zero means that the film is seen.
  ASSERT_TRUE(screen && film && film->Write(std::vector<uint32_t>(64 * 48, 0x80EB)));
  const auto isSeen = [&] {
    const host::Picture shown = Second();
    return shown.width && shown.At(kOutputWidth / 2, kOutputHeight / 2);
  };
  // The last port is opened while the output shows the film.
  for (const bool isOpen : {true, false, true}) {
    // The port closes at the end of each round by leaving the scope.
    std::optional<host::VideoPort> port;
    if (isOpen) port.emplace(player, SIZEL{64, 24});
    // Nothing is seen yet in the first two rounds. In the third the film is still up from the
    // round before, and opening the port has to take it off the output.
    EXPECT_FALSE(isSeen());
    ASSERT_EQ(film->UpdateOverlay(*screen, {10, 10, 138, 106}, {0, 0, 64, 48}), DD_OK);
    EXPECT_EQ(isSeen(), !isOpen);
    // After the round without a port the film isn't hidden, as the next round needs it.
    if (isOpen) {
      ASSERT_EQ(film->HideOverlay(*screen), DD_OK);
    }
  }
}

TEST_F(Mirror, ShowsOneFilmAfterTheOther) {
  Start();
  // Looks at every frame of both outputs, also those between the steps of the test. So memory that
  // is shown too early or too long is caught even if it is there for just one blank.
  session->board.OnFrame([&](uint32_t pipe) {
    const host::Picture shown = session->board.Look(pipe);
    EXPECT_EQ(std::count_if(shown.pixels.begin(), shown.pixels.end(), IsForeign), 0) << pipe;
  });
  // The grey in the middle, or -1 if the output is off. That differs from black, which is 0.
  const auto middle = [&] {
    const host::Picture shown = Second();
    return shown.width ? int(host::NarrowColour(shown.At(shown.width / 2, shown.height / 2)) & 0xFF) : -1;
  };
  Player other(Display());
  // Puts the foreign colour into the free memory before the mirror takes its surfaces from there.
  other.TakeFreeMemory();
  {
    Player player(Display());
    ASSERT_TRUE(player.Open());
    Follow(player.process, 4.0f / 3);
    ASSERT_TRUE(player.Show(100));
    EXPECT_NEAR(middle(), Grey(100), 3);
    EXPECT_EQ(session->Ask(kShowNextFilm)[1], 2u);  // there is no other

    // A film over the desktop waits for its turn.
    host::DirectDraw directDraw(Display(), other.process);
    auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
    auto film = directDraw.Create(
        {.width = 64, .height = 48, .format = host::CodedFormat(FourCC("YUY2")), .caps = DDSCAPS_OVERLAY});
    ASSERT_TRUE(film && Paint(*film, 180, 180));
    ASSERT_EQ(film->UpdateOverlay(*screen, {100, 100, 164, 148}, {0, 0, 64, 48}), DD_OK);
    // The film that has the output keeps it when another one begins.
    EXPECT_NEAR(middle(), Grey(100), 3);
    EXPECT_EQ(session->Ask(kShowNextFilm)[0], 1u);
    EXPECT_NEAR(middle(), Grey(180), 3);
    EXPECT_EQ(session->Ask(kShowNextFilm)[0], 1u);
    EXPECT_NEAR(middle(), Grey(100), 3);
    // When a film ends, the turn passes to the next by itself.
    player.Close();  // the other one needn't be asked for
    EXPECT_NEAR(middle(), Grey(180), 3);
    // The player's new film has to wait now. Its grey of 60 must not be seen before the overlay is
    // gone.
    ASSERT_TRUE(player.Open() && player.Show(60));
    EXPECT_NEAR(middle(), Grey(180), 3);
    // When it ends, the first one is back.
    film.reset();
    // What the ended film leaves is painted over at once, so an output still reading from there
    // would fail the check of each frame.
    other.TakeFreeMemory();
    EXPECT_NEAR(middle(), Grey(60), 3);

    // A film's surface goes while it is shown, and comes back in another size.
    player.Close();
    other.TakeFreeMemory();
    // The film is gone and its memory is overwritten, but the output stays on. The grey itself
    // isn't fixed here, while the foreign colour is ruled out by the check above.
    EXPECT_GE(middle(), 0);
    ASSERT_TRUE(player.Open(128, 96) && player.Show(150));
    EXPECT_NEAR(middle(), Grey(150), 3);

    // Others have the board for a while.
    ASSERT_TRUE(Display().AssertMode(false));
    // While others have the board, the contents of its memory are lost. The mirror must not show
    // what it had before, and the player makes its surfaces anew.
    session->board.Overwrite();
    ASSERT_TRUE(Display().AssertMode(true));
    ASSERT_TRUE(player.Restart() && player.Open() && player.Show(90));
    EXPECT_NEAR(middle(), Grey(90), 3);
    // The process ends with its film still open, and its objects are destroyed only afterwards.
    player.process.End();
  }
  ASSERT_TRUE(other.Restart());
  other.TakeFreeMemory();
  // 0, not -1: with no film left the output is still on, but black.
  EXPECT_EQ(middle(), 0);
  EXPECT_EQ(session->board.Look(0).width, kWidth);
  // The function refers to things in this test, so it is taken off before TearDown lets the board
  // run again.
  session->board.OnFrame({});
}

// The desktop gets another size, and its films begin anew.
TEST_F(Mirror, OutlivesAnotherMode) {
  Start();
  host::Process process;
  Follow(process, 4.0f / 3);
  constexpr uint32_t kWidths[] = {kWidth, 200, kWidth};
  for (uint32_t i = 0; i < std::size(kWidths); ++i) {
    SCOPED_TRACE(kWidths[i]);
    // Old and new device alternate between two places, as both exist for a while.
    std::optional<host::Display>& display = session->heads[i % 2];
    if (i) {  // the graphics engine makes the new device before it gives the old one up
      // The old device is switched off, the new one is built on the same board, and just then the
      // old one is given up. So what the old one clears away late must not hit the mirror of the
      // new one.
      ASSERT_TRUE(session->heads[1 - i % 2]->AssertMode(false));
      display.emplace(*session->driver, static_cast<DEVICE_OBJECT*>(session->miniport.Device(0)));
      ASSERT_TRUE(display->EnablePdev(host::Mode(kWidths[i], kWidths[i] == kWidth ? kHeight : 120, 32)));
      ASSERT_TRUE(display->EnableSurface() && display->EnableDirectDraw());
      session->DisableHead(1 - i % 2);
    }
    host::DirectDraw player(*display, process);
    const auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
    // In each mode a film is blitted and another is overlaid, as the mirror learns of them in
    // different ways.
    for (const bool isOverlay : {false, true}) {
      const DWORD caps = isOverlay ? DDSCAPS_OVERLAY : DDSCAPS_OFFSCREENPLAIN;
      const auto film =
          player.Create({.width = 64, .height = 48, .format = host::CodedFormat(FourCC("YUY2")), .caps = caps});
      ASSERT_TRUE(screen && film && Paint(*film, 100, 100));
      const RECTL all = {0, 0, 64, 48};
      ASSERT_EQ(isOverlay ? film->UpdateOverlay(*screen, all, all) : screen->Blt(all, *film, all), DD_OK);
      const host::Picture shown = Second();
      // The output keeps its own mode whatever the size of the desktop.
      ASSERT_EQ(shown.width, kOutputWidth) << isOverlay;
      EXPECT_NEAR(int(host::NarrowColour(shown.At(80, 60)) & 0xFF), Grey(100), 3) << isOverlay;
    }
  }
}

// A film gets the output when its turn comes, though it sends no other frame. When the device stops, all films go, one
// after the other, and the output goes with them.
TEST_F(Mirror, GoesFromFilmToFilmUntilTheDeviceStops) {
  session = std::make_unique<Session>(Profile());
  session->miniport.SetOption("DirectX.PVOutputAlwaysOn", 1);
  ASSERT_TRUE(session->Load() && Enable(kWidth, kHeight));
  {
    constexpr uint32_t kGreen = 0x00FF00;
    client::Program first(*session, {20, 20, 84, 68}), second(*session, {120, 20, 184, 68});
    // The order matters: the first program to ask has the output, the second waits.
    for (client::Program* program : {&first, &second}) {
      program->Open(kWidth, kHeight);
      ClientSetMirror mirror;
      mirror.create = 1;
      ASSERT_EQ(program->Ask(mirror), 0u);
    }
    ASSERT_EQ(second.Send(client::Program::Clear(kGreen, {0, 0, 64, 48})), 0u);
    ClientUpdateMirror frame;
    frame.resource = client::kBack;
    frame.area = {120, 20, 184, 68};
    // The frame is taken although it isn't this film's turn, and is kept until then.
    ASSERT_EQ(second.Ask(frame), 0u);
    EXPECT_EQ(Second().width, 0u);  // the first one has sent none yet
    EXPECT_EQ(session->Ask(kShowNextFilm)[0], 1u);
    // The second film appears without sending again, so its last frame must have been kept.
    const host::Picture shown = Second();
    ASSERT_EQ(shown.width, kOutputWidth);
    EXPECT_EQ(host::NarrowColour(shown.At(80, 60)) & 0xFFFFFF, kGreen);
    EXPECT_EQ(session->Ask(kShowNextFilm)[0], 1u);
    ASSERT_EQ(first.Ask(frame), 0u);
    // Both films are still there when the device stops, and the turn must not pass to one that is
    // about to go as well.
    ASSERT_TRUE(Display().AssertMode(false));
  }
  session->DisableHead(0);
  // The head has to come up again after that, with nothing left in the way.
  EXPECT_TRUE(Enable(kWidth, kHeight));
}

// The output's monitor goes and comes while a film runs there. Each time the system sets the desktop's mode anew.
TEST_F(Mirror, OutlivesItsMonitor) {
  Start();
  Player player(Display());
  Follow(player.process, 4.0f / 3);
  for (const bool isThere : {true, false, true}) {
    SCOPED_TRACE(isThere);
    // Without a monitor the answer about the default modes is marked as not valid. The driver then
    // finds no mode for the output, and the mirror must stay off.
    session->miniport.AlterReply(kRequestQueryConfig, [&](host::Reply& reply) {
      if (!isThere && static_cast<const QueryConfigRequest*>(reply.input)->key == kLayoutDefaultModes)
        reinterpret_cast<QueryConfigReply*>(reply.bytes.data())->valid = FALSE;
    });
    // Off and on again, which is how a new mode reaches the driver. The player has lost its
    // surfaces by then and starts over.
    ASSERT_TRUE(Display().AssertMode(false) && Display().AssertMode(true));
    ASSERT_TRUE(player.Restart() && player.Open());
    for (const int luma : {100, 150}) {
      ASSERT_TRUE(player.Show(luma));
      const host::Picture shown = Second();
      ASSERT_EQ(shown.width, isThere ? kOutputWidth : 0);
      if (isThere) {
        EXPECT_NEAR(int(host::NarrowColour(shown.At(80, 60)) & 0xFF), Grey(luma), 3);
      }
      // The desktop has to show the film in each round, also when there is no second monitor.
      EXPECT_NEAR(int(host::NarrowColour(session->board.Look(0).At(5, 5)) & 0xFF), Grey(luma), 5);
    }
  }
}

// Whatever is refused, the film runs on the desktop, nothing is lost, and later it is mirrored again.
TEST_F(Mirror, OutlivesRefusals) {
  Start();
  // The output must go off with the film, or its memory would still be in use when the free memory
  // is compared.
  session->miniport.SetOption("DirectX.PVOutputAlwaysOn", 0);
  ASSERT_TRUE(Display().AssertMode(false) && Display().AssertMode(true));  // reads it
  Player player(Display());
  ASSERT_TRUE(player.Open());
  // Asked through a DirectDraw object that lives just for the question, so it doesn't count
  // itself.
  const auto free = [&] { return host::DirectDraw(Display()).Available(DDSCAPS_LOCALVIDMEM).free; };
  const uint32_t before = free();
  for (const bool isRequest : {false, true}) {
    // The first request is refused in the first round, the second in the next, and so on. Thus
    // each step on the way to the mirror fails once. It is over when a round gets through without
    // reaching its refusal.
    for (uint32_t k = 1, isOver = false; !isOver; ++k) {
      SCOPED_TRACE(testing::Message() << (isRequest ? "request " : "allocation ") << k);
      Follow(player.process, 4.0f / 3);
      if (isRequest) session->miniport.RefuseRequest(k);
      else host::RefuseAllocation(k);
      for (const int luma : {100, 120, 140}) {
        ASSERT_TRUE(player.Show(luma));
        EXPECT_EQ(session->board.Look(0).width, kWidth);
        const host::Picture shown = Second();
        // The output may stay off after a refusal, but if it shows something, it has to be the
        // current film.
        if (shown.width) {
          EXPECT_NEAR(int(host::NarrowColour(shown.At(80, 60)) & 0xFF), Grey(luma), 3);
        }
      }
      // Requests tell whether one was refused. For allocations, fewer of them than k means the
      // same.
      isOver = isRequest ? !session->miniport.HasRefused() : host::AllocationsAsked() < k;
      // Refusals are switched off before the mirror is ended, so the cleaning up is tested without
      // them.
      session->miniport.RefuseRequest(0);
      host::RefuseAllocation(0);
      EXPECT_EQ(session->Ask(kSetFilmProcess, {0})[0], 1u);
      EXPECT_EQ(session->board.Look(1).width, 0u);
      // The same amount after each refusal: whatever was taken before the failing step has been
      // given back.
      EXPECT_EQ(free(), before);
    }
  }
}

// A television has pixels that aren't square, and colours of its own, which the user changes.
TEST_F(Mirror, ShowsFilmsOnATelevision) {
  for (const uint32_t frames : {25u, 30u}) {
    host::BoardProfile profile = Profile();
    profile.miniport.television = frames;
    Start(profile);
    const auto output = session->Ask(kAskSecondOutput, {0, 0});
    EXPECT_EQ(output[15], 1u);
    EXPECT_EQ(output[16] == 1, frames == 30);
    {
      Player player(Display());
      ASSERT_TRUE(player.Open());
      Follow(player.process, 16.0f / 9);
      // With 25 frames a second the picture has 576 lines, with 30 it has 486. The width is 720
      // for both, so the pixels aren't square.
      const uint32_t lines = frames == 25 ? 576 : 486;
      for (const int luma : {60, 120, 180}) {
        ASSERT_TRUE(player.Show(luma));
        const host::Picture shown = Second();
        ASSERT_TRUE(shown.width == 720 && shown.height == lines);
        const auto at = [&](uint32_t y) { return int(host::NarrowColour(shown.At(360, y)) & 0xFF); };
        EXPECT_NEAR(at(lines / 2), Grey(luma), 4);
        // 16:9 on a screen of 4:3 takes three quarters of the height, which leaves an eighth
        // above: 72 lines of 576 or 60 of 486. Two lines on either side of that edge must be film
        // and black.
        EXPECT_NEAR(at(lines / 8 + 2), Grey(luma), 4);
        EXPECT_NEAR(at(lines / 8 - 2), 0, 1);
        // The pipe's control register tells which of its start addresses is in use, and that one
        // is checked.
        const uint32_t buffer = (session->board.Load(PipeControl(1)) & kPipeShown) >> kPipeShownShift;
        EXPECT_TRUE(session->board.Load(PipeStartAddress(1, buffer)) &
                    kPipeFieldParity);  // or its fields change places
      }
      const MiniportShared& shared = session->miniport.Shared();
      // The miniport reads these from the memory it shares with the driver, so they have to fit
      // the output.
      EXPECT_EQ(shared.mirrorFrameFlags, uint32_t{kMirrorFrameKeepsAspect});
      EXPECT_EQ(shared.mirrorTvFlip, kMirrorFlipsTelevision);
      // The fourth value is half of the 10000 that the gamma test has there, and so is the grey:
      // 190 becomes 95.
      const ColorAdjustBlock darker = {0, 750, 1, 5000, 100, 0, 10000, 0};
      {
        // The device lock is held for the call alone and released before the board goes on.
        const CDevLockGuard lock(session->Pdev());
        ASSERT_TRUE(ColorAdjustSet(session->Pdev(), 4, darker));
      }
      EXPECT_NEAR(int(host::NarrowColour(Second().At(360, lines / 2)) & 0xFF), Grey(180) / 2, 4);

      // It has no other mode, whatever its list offers.
      host::DirectDraw directDraw(Display(), player.process);
      host::VideoFunction stream(directDraw, kVideoCmdStream);
      // The wish lies in the process's own memory, since the driver reads it from there and writes
      // the status back.
      auto* wish = static_cast<VideoStreamOutputs*>(player.process.Allocate(sizeof(VideoStreamOutputs)));
      *wish = {200, 120, 32, 0, 0, 0};
      VideoStreamBlock block = {};
      block.flags = kStreamControl;
      block.control = kStreamSelectOutput;
      block.parameters = reinterpret_cast<uint32_t>(wish);
      // Sending succeeds although the wish is refused. The refusal stands in the status, and the
      // picture must keep its lines.
      ASSERT_TRUE(stream.Send(block));
      EXPECT_EQ(wish->status, kOutputRefused);
      EXPECT_EQ(Second().height, lines);
    }
    // The last session is left for the framework to unload.
    if (frames == 25) TearDown();
  }
}

// A television may show frames in its own pace: the miniport passes them on, then.
TEST_F(Mirror, PacesFilmsAsItIsTold) {
  struct Case { uint32_t setting; bool ofFilm, ofOthers; };  // whose pace the player calls its own, and others
  for (const Case& c : {Case{2, true, true}, {3, false, false}, {1, false, false}, {0, true, false}}) {
    host::BoardProfile profile = Profile();
    profile.miniport.television = 25;
    // The pacing is a parameter of the board, so each setting needs a session of its own.
    profile.miniport.parameters[kParameterMirrorPacing] = c.setting;
    Start(profile);
    {
      host::Process process;
      host::DirectDraw player(Display(), process);
      host::VideoFunction stream(player, kVideoCmdStream);
      ASSERT_TRUE(stream.IsOpen());
      auto* pixels = static_cast<uint32_t*>(process.Allocate(64 * 48 * 4));
      for (const bool isOwn : {true, false}) {
        // These two settings are tested just with frames in the player's own pace.
        if (!isOwn && c.setting < 2) continue;  // as fast as the frames come
        SCOPED_TRACE(testing::Message() << "setting " << c.setting << ", own " << isOwn);
        for (uint32_t frame = 0; frame < 2; ++frame) {
          // The second frame is brighter, 120 after 80, so an old one that stays is noticed.
          std::fill_n(pixels, 64 * 48, 0x010101 * (80 + 40 * frame));
          VideoStreamBlock block = {};
          block.width = 64;
          block.height = 48;
          block.format = kStreamX8R8G8B8;
          block.pixels = reinterpret_cast<uint32_t>(pixels);
          block.flags = isOwn ? uint32_t{kStreamOwnPace} : 0;
          ASSERT_TRUE(stream.Send(block));
          // Read before Second, as the blanks there may already complete the frame that is
          // pending.
          const bool isPaced = session->miniport.Shared().mirrorFlipStatus & kMirrorFramePending;
          EXPECT_EQ(isPaced, isOwn ? c.ofFilm : c.ofOthers);
          EXPECT_NEAR(int(host::NarrowColour(Second().At(360, 288)) & 0xFF), int(80 + 40 * frame), 4);
        }
      }
      process.Free(pixels);
    }
    TearDown();
    session.reset();
  }
  Start();
}

// Films whose fields don't belong together are seen by single ones, but for televisions that keep their pace: these
// show both in turn.
TEST_F(Mirror, ShowsFieldsOfFilms) {
  for (const uint32_t television : {0u, 25u, 30u}) {
    host::BoardProfile profile = Profile();
    profile.miniport.television = television;
    // Without this feature the board doesn't offer the options that are set below.
    profile.miniport.features |= kFeatureMirrorOptions;
    Start(profile);
    {
      host::DirectDraw player(Display());
      auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
      auto film = player.Create({.width = 160,
                                 .height = 120,
                                 .format = host::CodedFormat(FourCC("YUY2")),
                                 .caps = DDSCAPS_OVERLAY,
                                 .backBuffers = 1});
      ASSERT_TRUE(screen && film);
      for (host::DrawSurface* each : {film.get(), &film->Back()})
        ASSERT_NO_FATAL_FAILURE(WriteFilm(*each, [](LONG, LONG y) { return Yuv{y & 1 ? 180 : 60, 128, 128}; }));
      const auto shown = [&] {
        const host::Picture picture = Second();
        return picture.width ? int(host::NarrowColour(picture.At(picture.width / 2, picture.height / 2)) & 0xFF) : -1;
      };
      // Both fields in turn look like their mean: luma 120 gives 121. A tolerance of 45 allows for
      // uneven blending but keeps out 51 and 190, the greys of a single field.
      const int both = Grey(120);
      const auto show = [&](DWORD flags) {
        return film->UpdateOverlay(*screen, {20, 10, 180, 130}, {0, 0, 160, 120}, DDOVER_SHOW | flags);
      };
      constexpr uint32_t kOneField = 1 << 4, kRate30 = 1 << 24, kRate25 = 1 << 25;
      // First a rate that isn't the television's, so its pace can't be kept and single fields are
      // shown there, too.
      session->Ask(kSetFilmOptions, {television == 25 ? kRate30 : kRate25});
      ASSERT_EQ(show(DDOVER_BOB | DDOVER_INTERLEAVED), DD_OK);
      EXPECT_NEAR(shown(), Grey(60), 3);
      // Each flip names its field. The surfaces have the same contents, so it is the flag alone
      // that changes the grey.
      for (const DWORD flag : {DDFLIP_ODD, DDFLIP_EVEN, DDFLIP_ODD}) {
        ASSERT_EQ(film->Flip(flag), DD_OK);
        EXPECT_NEAR(shown(), Grey(flag == DDFLIP_ODD ? 180 : 60), 3) << television;
      }
      // Now the rate fits. A television has to show both fields, while a monitor goes on with
      // single ones.
      session->Ask(kSetFilmOptions, {television == 25 ? kRate25 : kRate30});
      for (const DWORD flag : {DDFLIP_EVEN, DDFLIP_ODD}) {
        ASSERT_EQ(film->Flip(flag), DD_OK);
        EXPECT_NEAR(shown(), television ? both : Grey(flag == DDFLIP_ODD ? 180 : 60), television ? 45 : 3)
            << television;
        if (!television) continue;
        const uint32_t buffer = (session->board.Load(PipeControl(1)) & kPipeShown) >> kPipeShownShift;
        EXPECT_TRUE(session->board.Load(PipeStartAddress(1, buffer)) & kPipeFieldParity);
      }
      if (!television) {
        // A film shown without the flags for fields has both. The option then forces a single one,
        // the even lines.
        ASSERT_EQ(show(0), DD_OK);
        session->Ask(kSetFilmOptions, {kOneField});
        EXPECT_NEAR(shown(), Grey(60), 3);
        // Taken back, so that the next session begins without it if options are kept anywhere.
        session->Ask(kSetFilmOptions, {0});
      }
    }
    TearDown();
    session.reset();
  }
  Start();
}

// The output's curve is the user's, and doesn't outlive it.
TEST_F(Mirror, ShowsFilmsWithTheGammaOfTheOutput) {
  Start();
  session->miniport.SetOption("DirectX.PVOutputAlwaysOn", 0);
  ASSERT_TRUE(Display().AssertMode(false) && Display().AssertMode(true));  // reads it
  Player player(Display());
  ASSERT_TRUE(player.Open());
  // It returns to 100 after 200, so a curve that outlived its film would be noticed.
  for (const int32_t gamma : {100, 200, 100, 50}) {
    const auto choose = [this](int32_t percent) {
      const CDevLockGuard lock(session->Pdev());
      return ColorAdjustSet(session->Pdev(), 3, {0, 750, 1, 10000, percent, 0, 10000, 0});
    };
    const auto expect = [this](int32_t percent) {
      // The curve is a power of 100 / percent: at 200 it is the square root, which turns 97 into
      // 157. At 100 the grey stays as it is.
      const double expected = 255 * std::pow(Grey(100) / 255.0, 100.0 / percent);
      EXPECT_NEAR(int(host::NarrowColour(Second().At(80, 60)) & 0xFF), expected, 4) << percent;
    };
    ASSERT_TRUE(choose(gamma));
    Follow(player.process, 4.0f / 3);
    ASSERT_TRUE(player.Show(100));
    expect(gamma);
    // No frame follows the change, so the new curve has to reach the picture that is already
    // there.
    ASSERT_TRUE(choose(gamma + 50));  // while the film is on
    expect(gamma + 50);
    // Ends the mirror, so the next round sets its curve while no film is shown.
    EXPECT_EQ(session->Ask(kSetFilmProcess, {0})[0], 1u);
  }
}

// Every blank shows one whole frame, and none comes after a later one.
TEST_F(Mirror, ShowsWholeFramesInOrder) {
  Start();
  Player player(Display());
  ASSERT_TRUE(player.Open());
  Follow(player.process, 4.0f / 3);
  uint32_t last = 0, changes = 0;
  // Called for the frames of both pipes, but it is the second output that counts, and just while
  // it is on.
  session->board.OnFrame([&](uint32_t pipe) {
    const host::Picture shown = session->board.Look(1);
    if (pipe != 1 || !shown.width) return;
    // A frame has one grey throughout. A picture put together from two of them would have more
    // than one colour.
    const uint32_t grey = OnlyColour(shown) & 0xFF;
    // The films get brighter from frame to frame, so a darker picture would be an older one that
    // came too late.
    EXPECT_GE(grey, last);
    changes += grey != last;
    last = grey;
  });
  for (int luma = 20; luma < 220; ++luma) {
    ASSERT_TRUE(player.Show(luma));
    // One blank for three frames: the player is faster than the output, and some of its frames
    // have to be left out.
    if (luma % 3 == 0) session->board.Blank(1);
  }
  // Two within a blank, and then none: the last one comes with the timer.
  ASSERT_TRUE(player.Show(221) && player.Show(234));
  Second();
  Display().Tick();
  Second();
  EXPECT_NEAR(int(last), Grey(234), 3);
  session->board.OnFrame({});
  // There are 67 blanks in the loop, one for each multiple of 3 from 21 to 219. Most of them have
  // to bring a new frame, or the mirror falls behind.
  EXPECT_GT(changes, 50u);
}

// These players blit their films. Their own mirrors begin when a utility has found them and then their windows.
TEST_F(Mirror, FindsTheFilmsOfKnownPlayers) {
  Start();
  Player player(Display());
  ASSERT_TRUE(player.Open() && player.Show(100));
  EXPECT_EQ(Second().width, 0u);
  host::Window window(*Display().Surface(), {0, 0, 64, 48});
  // Something lies over part of the window. The desktop's film is cut there, but the mirror must
  // show all of it.
  window.Cover({{10, 10, 30, 20}});
  player.window = &window;
  const auto handle = reinterpret_cast<uint32_t>(window.Handle());
  // As in the other lists, but with a name in the words that are zero there. It belongs to a
  // player that the driver knows, and one window with its edges follows.
  const auto tell = [&] {
    return session->Ask(kSetFilmWindows, {2, FourCC("Quic"), FourCC("kTim"), FourCC("e 7 "), handle, 0, 0, 64, 48})[0];
  };
  EXPECT_EQ(session->Ask(kSetFilmWindows, {1})[1], player.process.Id());
  // Finding the process is not enough. The list of windows is accepted only after the player has
  // blitted once more.
  EXPECT_EQ(tell(), 0u);
  ASSERT_TRUE(player.Show(110));
  EXPECT_EQ(tell(), 1u);
  // The mirror begins with the first frame after the window is known.
  ASSERT_TRUE(player.Show(120));
  EXPECT_NEAR(int(OnlyColour(Second()) & 0xFF), Grey(120), 3);  // the whole film, nothing black around it
  uint32_t setup[3] = {2, 0, 1}, reply = 0;
  host::Escape(*session->driver, *Display().Surface(), kEscapeFollowWindow, sizeof setup, setup, sizeof reply, &reply);
  EXPECT_EQ(reply, 1u);
  player.Close();
  // The output must go black and not read from the surface that is gone, though the window still
  // tells of its moves.
  window.Move({10, 10, 74, 58});  // its film is gone
  EXPECT_EQ(OnlyColour(Second()), 0u);
}

// The same for the films of any process that a utility names.
TEST_F(Mirror, ShowsWholeFilmsUnderOtherWindows) {
  Start();
  host::Process process;
  Follow(process, 4.0f / 3);
  host::DirectDraw player(Display(), process);
  auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  auto film = player.Create({.width = 64, .height = 48, .format = host::CodedFormat(FourCC("YUY2"))});
  ASSERT_TRUE(screen && film && Paint(*film, 60, 180));
  host::Window window(*Display().Surface(), {0, 0, 64, 48});
  // The left 40 of 64 columns are hidden, so the desktop gets just the right part of the film.
  window.Cover({{0, 0, 40, 48}});
  ASSERT_EQ(screen->Blt({0, 0, 64, 48}, *film, {0, 0, 64, 48}, {.window = &window}), DD_OK);
  const host::Picture shown = Second();
  ASSERT_EQ(shown.width, kOutputWidth);
  // Each column of the film is two and a half of the output. Column 40 is thus column 16 of the
  // film, which is covered on the desktop but must be seen here.
  EXPECT_NEAR(int(host::NarrowColour(shown.At(40, 60)) & 0xFF), Grey(60), 3);
  EXPECT_NEAR(int(host::NarrowColour(shown.At(120, 60)) & 0xFF), Grey(180), 3);
}

// A utility is asked for the window of each film, once.
TEST_F(Mirror, AsksForTheWindowOfEachFilm) {
  Start();
  host::DirectDraw player(Display());
  auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  // One pixel narrower than the film's place, which begins at 20. Such a small difference must
  // still count as the film's window.
  host::Window window(*Display().Surface(), {21, 10, 180, 130});
  const auto handle = reinterpret_cast<uint32_t>(window.Handle());
  for (int i = 0; i < 2; ++i) {
    // Its application is asked for first.
    auto other = player.Create({.width = 64, .height = 48, .format = host::CodedFormat(FourCC("YUY2"))});
    SCOPED_TRACE(i);
    auto film = player.Create(
        {.width = 160, .height = 120, .format = host::CodedFormat(FourCC("YUY2")), .caps = DDSCAPS_OVERLAY});
    ASSERT_TRUE(film);
    // The film changes its part three times, but there is just one question to be answered
    // afterwards.
    for (const LONG right : {160, 120, 80}) {
      ASSERT_EQ(film->UpdateOverlay(*screen, {20, 10, 180, 130}, {0, 0, right, 120}), DD_OK);
    }
    // An answer without any window finds nothing and must leave the question open.
    EXPECT_EQ(session->Ask(kSetFilmWindows, {2})[0], 0u);
    EXPECT_EQ(session->Ask(kSetFilmWindows, {1})[0], 1u);
    // The film's own, one that is three pixels too narrow, one around it, and two that no screen has.
    EXPECT_EQ(session->Ask(kSetFilmWindows, {2, 0, 0, 0, handle, 21, 10, 180, 130, 77, 23, 10, 180, 130, 78, 0, 0, 320,
                                             200, 79, 1u << 31, 10, 180, 130, 80, 21, 10, 0x7FFFFFFF, 130})[0],
              1u);
    uint32_t setup[3] = {2, 0, 1}, reply = 0;
    host::Escape(*session->driver, *Display().Surface(), kEscapeFollowWindow, sizeof setup, setup, sizeof reply,
                 &reply);
    EXPECT_EQ(reply, 1u);
    EXPECT_EQ(session->Ask(kSetFilmWindows, {1})[0], 0u);
    film.reset();
    // The film is gone but the window still exists, so a move must not bring the mirror back. It
    // then returns to its place for the second round.
    window.Move({21, 11, 180, 131});  // nothing is shown there now
    window.Move({21, 10, 180, 130});
  }
}

TEST_F(Mirror, DescribesTheOutput) {
  Start();
  const auto output = session->Ask(kAskSecondOutput, {0, 0});
  using Words = std::vector<uint32_t>;
  constexpr uint32_t kUnknown = 0xFFFFFFFF, kPipe = 17;
  EXPECT_EQ(output.Part(0, 7), (Words{1, kOutputWidth, kOutputHeight, 32, 0, kUnknown, 0xFF}));
  EXPECT_EQ(output[kPipe], 1u);
  // The second word chooses what is asked for: 0 the output as it is, 1 an entry of its list of
  // modes.
  const auto mode = [&](uint32_t index) { return session->Ask(kAskSecondOutput, {index, 1}).Part(0, 5); };
  EXPECT_EQ(mode(0), (Words{1, kWidth, kHeight, 32, 60}));
  EXPECT_EQ(mode(1), (Words{1, kOutputWidth, kOutputHeight, 32, 60}));
  EXPECT_EQ(mode(2), (Words{1, 200, 120, 32, 60}));
  // Behind the last entry all words are zero, also the first, which says whether there is one.
  EXPECT_EQ(mode(3), Words(5));
  // Indexes far outside the list, up to the largest number, have to be refused like the one just
  // behind it.
  for (const uint32_t mode : {43u, ~0u}) EXPECT_EQ(session->Ask(kAskSecondOutput, {mode, 1})[0], 0u);
}

TEST_F(Mirror, ShowsTheDesktopForUtilities) {
  Start();
  const auto ask = [&](uint32_t isOn, uint32_t isTest, uint32_t address = 0, uint32_t width = kOutputWidth) {
    return session->Ask(kSetSecondOutput,
                        {isOn, isTest, width, kOutputHeight, 32, 60, 0, 0, 0, 0, 0, 0, 0, 0, address})[0];
  };
  host::Brush colour(0x336633);
  host::Canvas(*Display().Surface()).Fill({0, 0, LONG(kWidth), LONG(kHeight)}, colour);
  // A test says whether the mode could be had, but changes nothing: the output is still off below.
  EXPECT_EQ(ask(1, 1), 1u);
  for (uint32_t isTest : {1, 0}) EXPECT_EQ(ask(1, isTest, 0, 10000), 0u);
  EXPECT_EQ(ask(1, 0, 0x300000), 0u);  // whatever lies there
  EXPECT_EQ(Second().width, 0u);
  // Reading the changes clears them, so the next answer has just what the switching on brings.
  session->Ask(kAskChange);
  EXPECT_EQ(ask(1, 0), 1u);
  EXPECT_EQ(session->Ask(kAskChange)[1], 16u);  // utilities are told
  const host::Picture picture = Second();
  EXPECT_EQ(picture.width, kOutputWidth);
  // The desktop is 320 x 200 and the output 4:3, yet there is one colour throughout. So the
  // desktop fills the output without black edges.
  EXPECT_EQ(OnlyColour(picture), 0x336633u);
  // Switching off ignores the address that was refused when switching on.
  EXPECT_EQ(ask(0, 0, 0x300000), 1u);  // nothing of it is shown
  EXPECT_EQ(Second().width, 0u);
}

// With a setting also what is drawn on the film that the desktop shows, and no flip tells of.
TEST_F(Mirror, ShowsWhatIsDrawnOnFilms) {
  for (const uint32_t setting : {0, 2}) {
    host::BoardProfile profile = Profile();
    profile.miniport.parameters[kParameterMirrorDrawn] = setting;
    Start(profile);
    {
      host::DirectDraw player(Display());
      const auto screen = player.Create({.caps = DDSCAPS_PRIMARYSURFACE});
      // There are no back buffers, so the player paints right into the surface that is shown, and
      // no flip can follow.
      const auto film = player.Create(
          {.width = 64, .height = 48, .format = host::CodedFormat(FourCC("YUY2")), .caps = DDSCAPS_OVERLAY});
      ASSERT_TRUE(screen && film && Paint(*film, 60, 60));
      ASSERT_EQ(film->UpdateOverlay(*screen, {10, 10, 74, 58}, {0, 0, 64, 48}), DD_OK);
      EXPECT_NEAR(int(OnlyColour(Second()) & 0xFF), Grey(60), 3);
      ASSERT_TRUE(Paint(*film, 180, 180));
      // With the setting the new grey comes by itself. Without it the output keeps the last frame
      // it was told of.
      EXPECT_NEAR(int(OnlyColour(Second()) & 0xFF), Grey(setting ? 180 : 60), 3);
    }
    TearDown();
    session.reset();
  }
}

// The part that the window shows, and its shape.
TEST_F(Mirror, CutsFilmsToTheirWindows) {
  constexpr uint32_t kOfWindow = 3;
  struct Case { uint32_t mode; SIZEL size; RECTL target, window, part; float aspect; };
  const RECTL none = {};
  // A target of 360 x 576 without stretching keeps its own shape, while 720 x 576 counts as 4:3.
  // The 8 lines below 1080 are cut off. By the window, 720 x 480 on the desktop is 1.5. A target
  // that is tiny or empty says nothing, so the film's size decides, and a mode of 0 takes the
  // aspect that is set.
  const Case cases[] = {
      {kOfFilm, {720, 576}, {100, 100, 820, 676}, {96, 96, 824, 680}, {0, 0, 720, 576}, 4.0f / 3},
      {kOfFilm, {720, 576}, {0, 0, 360, 576}, {0, 0, 360, 576}, {0, 0, 360, 576}, 360.0f / 576},
      {kOfFilm, {1920, 1088}, {0, 0, 960, 544}, none, {0, 0, 1920, 1080}, 16.0f / 9},
      {kOfWindow, {640, 480}, {0, 0, 720, 480}, none, {0, 0, 640, 480}, 1.5f},
      {kOfWindow, {720, 480}, {0, 0, 8, 8}, none, {0, 0, 720, 480}, 4.0f / 3},
      {kOfWindow, {640, 320}, {0, 0, 400, 0}, none, {0, 0, 640, 320}, 2},
      {0, {640, 320}, {0, 0, 400, 300}, none, {0, 0, 640, 320}, 16.0f / 9},  // nobody has chosen: as it is set
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(&each - cases);
    host::BoardProfile profile = Profile();
    profile.miniport.parameters[kParameterMirrorAspectMode] = each.mode;
    // The aspect is stored with 16 bits behind the point, so 16:9 is 116508.
    profile.miniport.parameters[kParameterMirrorAspect] = 65536 * 16 / 9;
    Start(profile);
    {
      // The geometry is asked directly, with a mirror and a surface made by hand. The device lock
      // is held as long as they live.
      const CDevLockGuard lock(session->Pdev());
      CSurface film;
      film.width = each.size.cx;
      film.height = each.size.cy;
      CVideoMirror mirror(session->Pdev());
      mirror.source = {0, 0, each.part.right, each.size.cy};
      mirror.target = each.target;
      // An empty rectangle in the table means that no window is known.
      if (each.window.right) VideoMirrorSetWindowRect(&mirror, each.window);
      const MirrorPicture picture = VideoMirrorGeometry(&mirror, &film);
      EXPECT_TRUE(RectEqual(picture.source, each.part)) << picture.source.right << ", " << picture.source.bottom;
      EXPECT_NEAR(picture.aspect, each.aspect, 0.001f);
      // A target a few pixels wider than the film mustn't change the aspect, which has to snap to
      // the intended one.
      mirror.target.right += 7;  // the frame of the window
      EXPECT_NEAR(VideoMirrorGeometry(&mirror, &film).aspect, each.aspect, 0.001f);
      // Wide screens have square pixels.
      const RECTL place = PresenterPlace({160, 90}, picture);
      // The place has whole pixels, at most 90 lines of them, so the aspect can't be met exactly.
      EXPECT_NEAR(float(RectWidth(place)) / RectHeight(place), each.aspect, 0.03f);
    }
    TearDown();
    session.reset();
  }
  // Lines of a television stay lines.
  for (const LONG lines : {480, 484, 486}) {
    // Heights near the screen's own aren't stretched. They begin at the top, so each line stays in
    // its field and none are blended.
    const RECTL place = PresenterPlace({720, 486}, {.source = {0, 0, 720, lines}});
    EXPECT_EQ(place.top, 0);
    EXPECT_EQ(place.bottom, lines);
  }
}

// Whatever utilities say, the film stays visible, and other memory is left alone.
TEST_F(Mirror, TakesAnythingFromUtilities) {
  Start();
  Player player(Display());
  ASSERT_TRUE(player.Open());
  for (const float aspect :
       {0.0f, -1.0f, 1e30f, 1e-30f, std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()}) {
    for (const bool isOutputs : {false, true}) {
      // The senseless value is given first as the film's aspect and then as the output's, each
      // time with a good one for the other.
      Follow(player.process, isOutputs ? 4.0f / 3 : aspect, isOutputs ? aspect : 4.0f / 3);
      ASSERT_TRUE(player.Show(100));
      // Whatever the aspect, the middle of the output has to show the film.
      EXPECT_NEAR(int(host::NarrowColour(Second().At(80, 60)) & 0xFF), Grey(100), 3) << aspect;
    }
  }
  // 91 windows, and no end of the list.
  for (const uint32_t count : {91u, 106u}) {
    // 106 windows of 5 words behind the first 4 fill all 534, so no zero ends the list. With 91
    // there are zeros behind.
    std::vector<uint32_t> fields(534);
    fields[0] = 2;
    // Each window has the same number in all its words and so is empty. From the 17th on the
    // numbers pass 0x7FFFFFFF and are negative as edges.
    for (uint32_t i = 0; i < count; ++i) std::fill_n(&fields[4 + 5 * i], 5, 0x7FFFFFF0 + i);
    EXPECT_EQ(session->Ask(kSetFilmWindows, fields)[0], 0u);
  }
}

// The second head's desktop needs the output, and gives it back.
TEST_F(Mirror, MakesWayForASecondDesktop) {
  host::BoardProfile profile = host::PlainProfile(2);
  // The plain profile with two heads gets the modes and parameters of the mirror, so both can
  // claim the second output.
  const host::MiniportSetup single = Profile().miniport;
  profile.miniport.features = single.features;
  profile.miniport.modes = single.modes;
  // Parameters that the profile already has are kept, as insert doesn't replace them.
  profile.miniport.parameters.insert(single.parameters.begin(), single.parameters.end());
  Start(profile);
  Player player(Display());
  ASSERT_TRUE(player.Open());
  Follow(player.process, 4.0f / 3);
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(player.Show(100 + i));
    ASSERT_EQ(Second().width, kOutputWidth) << i;
    // A mode 200 wide, so the width alone tells whether the desktop or the film has the output.
    ASSERT_TRUE(session->EnableHead(1, host::Mode(200, 120, 32)) && session->heads[1]->EnableSurface());
    // The film goes on for many frames, and none of them may take the output back. Every tenth is
    // checked.
    for (int frame = 0; frame < 70; ++frame) {
      ASSERT_TRUE(player.Show(100));
      if (frame % 10 == 0) {
        EXPECT_EQ(Second().width, 200u);
      }
    }
    // Gives the output back. The next frame of the film has to get it again, in the second round
    // and after the loop.
    session->DisableHead(1);
  }
  ASSERT_TRUE(player.Show(150));
  EXPECT_NEAR(int(host::NarrowColour(Second().At(80, 60)) & 0xFF), Grey(150), 3);
}

// So does the first one's, when a utility has it cover both outputs. The last frame comes back before there is another.
// A desktop that is turned leaves it upright.
TEST_F(Mirror, ComesBackAfterAWideDesktop) {
  for (const host::ShownSurface& shown : {host::ShownSurface(), {kSurfaceTurned, 1}}) {
    host::BoardProfile profile = Profile();
    profile.miniport.shown = shown;
    Start(profile);
    {
      Player player(Display());
      ASSERT_TRUE(player.Open());
      Follow(player.process, 4.0f / 3);
      const auto expect = [&](int luma) {
        const host::Picture second = Second();
        ASSERT_EQ(second.width, kOutputWidth);
        // Near the top, in the middle and near the bottom: a film of 4:3 that lies upright fills
        // the whole height.
        for (const uint32_t y : {1u, 60u, kOutputHeight - 2})
          EXPECT_NEAR(int(host::NarrowColour(second.At(80, y)) & 0xFF), Grey(luma), 3);
      };
      int luma = 40;
      // One, two and three frames before the switch, so that another of the output's surfaces may
      // be the last one shown each time.
      for (const int frames : {1, 2, 3}) {
        for (int i = 0; i < frames; ++i) {
          // Each frame is brighter than the one before, from 60 to 160, so an older one that comes
          // back is recognized.
          ASSERT_TRUE(player.Show(luma += 20));
          expect(luma);
        }
        for (const uint32_t isOn : {1, 0}) EXPECT_EQ(session->Ask(kSetFeature, {kFeatureWide, isOn})[0], 1u);
        // Nothing was drawn since the switch, so the last frame has to be brought back by the
        // driver itself.
        expect(luma);
      }
    }
    TearDown();
    session.reset();
  }
}
