// Programs draw in windows that move and lie over each other.
#include "tests/client/desktop.h"
#include "tests/client/everything.h"

using client::Program;

namespace {
// Programs clear or draw into a buffer, present it through a window, and the desktop's pixels are
// then compared with a list of coloured rectangles. Rectangles later in that list lie over earlier
// ones, and an empty string from Difference means a match. The tests set themselves which parts of
// a window others cover, with window.Cover, before they draw and present. Areas for clears and
// presents count from the window's corner, while the expected rectangles count from the desktop's.
class ClientWindows : public client::Desktop {};
}  // namespace

TEST_F(ClientWindows, ShowWhatIsSeenOfThem) {
  // Held in an optional so that the program can end in the middle of the test, while the other one
  // goes on.
  std::optional<Program> red(std::in_place, session, RECTL{100, 100, 300, 250});
  red->Open();
  ASSERT_EQ(red->Send(Program::Clear(0xFF0000, {0, 0, 200, 150})), 0u);
  ASSERT_EQ(red->Present(200, 150), 0u);
  EXPECT_EQ(Difference({{{100, 100, 300, 250}, 0xFF0000}}), "");

  // Another program's window lies over it, and both hang over an edge.
  Program blue(session, {250, 200, 700, 400});
  blue.Open();
  // Red has to be told of the part that blue takes from it. The cover ends at 640 although blue's
  // window goes on to 700, as do the 450 columns that blue presents from 250.
  red->window.Cover({{250, 200, 640, 400}});
  ASSERT_EQ(blue.Send(Program::Clear(0x0000FF, {0, 0, 450, 200})), 0u);
  ASSERT_EQ(blue.Present(450, 200), 0u);
  // The area is larger than the window on all sides. Green must still end at red's own edges and
  // must not touch the corner from 250, 200 to 300, 250, which stays blue.
  ASSERT_EQ(red->Send(Program::Clear(0x00FF00, {-5, -5, 1000, 1000})), 0u);
  ASSERT_EQ(red->Present(200, 150), 0u);
  EXPECT_EQ(Difference({{{100, 100, 300, 250}, 0x00FF00}, {{250, 200, 640, 400}, 0x0000FF}}), "");
  // Nor has it changed what the other one draws on.
  ASSERT_EQ(blue.Present(450, 200), 0u);
  EXPECT_EQ(Difference({{{100, 100, 300, 250}, 0x00FF00}, {{250, 200, 640, 400}, 0x0000FF}}), "");

  // A closed window shows nothing any more.
  red->window.Close();
  // Presenting to a closed window succeeds and shows nothing, whereas commands for it are answered
  // with kClientUnknownWindow.
  EXPECT_EQ(red->Present(200, 150), 0u);
  EXPECT_EQ(red->Send(Program::Clear(0xFFFFFF, {0, 0, 200, 150})), uint32_t{kClientUnknownWindow});
  red.reset();  // its process ends without a word
  EXPECT_EQ(blue.Present(450, 200), 0u);
  EXPECT_EQ(blue.Ask(ClientDestroy()), 0u);
}

// Buffers are deeper than the desktop, which nobody may have with other pixels than its own.
TEST_F(ClientWindows, ShowDeepBuffersOnFlatDesktops) {
  constexpr uint32_t kR5G6B5 = 23;
  // The head starts again with 16 bits, and its surface has to be there before a Program is built,
  // because the constructor takes it from the head.
  session.DisableHead(0);
  ASSERT_TRUE(session.EnableHead(0, host::Mode(width, height, 16)) && session.heads[0]->EnableSurface() &&
              session.heads[0]->EnableDirectDraw());
  Program program(session, {100, 100, 200, 150});
  program.FollowWindow();
  ASSERT_EQ(program.Create(), 0u);
  // MakeBuffers is refused on this desktop, so the buffers are made one by one: the front with the
  // desktop's 16 bits, the back and depth buffers with 32.
  EXPECT_EQ(program.MakeBuffers(width, height), uint32_t{kClientResourceRefused});
  ASSERT_EQ(program.Make(
                client::kFront,
                {.flags = kResourceFront, .kind = kResourcePlain, .format = kR5G6B5, .width = width, .height = height}),
            0u);
  ASSERT_EQ(program.Make(client::kBack, {.flags = kResourceBack,
                                         .kind = kResourcePlain,
                                         .format = client::kA8R8G8B8,
                                         .width = width,
                                         .height = height}),
            0u);
  ASSERT_EQ(program.Make(client::kDepth, {.flags = kResourceDepth,
                                          .kind = kResourcePlain,
                                          .format = client::kD24S8,
                                          .width = width,
                                          .height = height}),
            0u);
  // Others share it with the same pixels, or not at all.
  Program other(session, {0, 0, 10, 10});
  ASSERT_EQ(other.Create(), 0u);
  // Even the desktop's own format is refused here, as the back buffer already exists with
  // A8R8G8B8.
  EXPECT_EQ(other.Make(client::kBack,
                       {.flags = kResourceBack, .kind = kResourcePlain, .format = kR5G6B5, .width = 10, .height = 10}),
            uint32_t{kClientResourceRefused});

  ASSERT_EQ(program.MakeContext(), 0u);
  ASSERT_EQ(program.Send(Program::Clear(0xFF0000, {0, 0, 50, 50})), 0u);
  ASSERT_EQ(program.Send(Program::Clear(0x0000FF, {50, 0, 100, 50})), 0u);
  ASSERT_EQ(program.Present(100, 50), 0u);
  // Presenting turns 32 bits into 16. Full red, 0xFF, keeps its upper five bits, 31, and 31 << 11
  // is 0xF800; full blue becomes 31, or 0x001F.
  EXPECT_EQ(Difference({{{100, 100, 150, 150}, 0xF800}, {{150, 100, 200, 150}, 0x001F}}), "");
}

TEST_F(ClientWindows, HoldTheirProgramsBack) {
  Program program(session, {100, 100, 300, 250});
  program.Open();
  // Gives back the status instead of checking it, since busy and pending are answers that the test
  // expects on the way.
  const auto swap = [&](uint32_t resource = client::kBack) {
    ClientSwap request;
    request.waits = 1;
    request.context = 1;
    request.resource = resource;
    request.window = program.Window();
    return program.Ask(request);
  };
  EXPECT_EQ(swap(99), uint32_t{kClientNoSource});
  // Once a blank.
  const auto finish = [&] {
    // Starts as pending so that the loop runs at least once. The board runs before each try, but a
    // blank comes just at tries 0 and 50. A swap that stays pending for 100 tries is returned as
    // such and fails the caller's check.
    uint32_t status = kClientSwapPending;
    for (uint32_t i = 0; i < 100 && status == kClientSwapPending; ++i) {
      session.board.Run();
      if (i % 50 == 0) session.board.Blank(0);
      status = swap();
    }
    return status;
  };
  ASSERT_EQ(finish(), 0u);
  for (uint32_t frame = 0; frame < 5; ++frame) {
    ASSERT_EQ(program.Send(Program::Clear(frame, {0, 0, 200, 150})), 0u);
    EXPECT_EQ(swap(), uint32_t{kClientSwapBusy});  // the engine has to have drawn it
    ASSERT_EQ(program.Present(200, 150), 0u);
    EXPECT_EQ(finish(), 0u);
  }
}

// Frames go out between draws whose states nobody sends again.
TEST_F(ClientWindows, ShowSurfacesOfTheirOwn) {
  constexpr uint32_t kOwn = 9;
  Program program(session, {100, 100, 160, 150});
  program.Open();
  ASSERT_EQ(program.Make(kOwn, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 60, .height = 50}), 0u);
  // The target and the cull mode are sent this once. The draws below send nothing but vertices, so
  // a present that left other states in the engine would spoil the next strip.
  ASSERT_EQ(program.Send(host::GlCommands()
                             .Drawables(kOwn, 0)
                             .Clear(D3DCLEAR_TARGET, 0, {0, 0, 60, 50})
                             .Render(D3DRS_CULLMODE, D3DCULL_NONE)),
            0u);
  ClientPresent frame;
  frame.flags = kPresentPlain;
  frame.window = program.Window();
  frame.source = kOwn;
  frame.destination = client::kFront;
  // Both boxes are the same, so the frame is copied without being enlarged.
  frame.from = frame.to = {0, 0, 0, 60, 50, 1};
  std::vector<std::pair<RECTL, uint32_t>> expected;
  for (LONG x = 0; x < 60; x += 10) {
    const float left = x, right = x + 10;
    const client::Corner corners[] = {
        {left, 0, 0, 1, ~0u}, {right, 0, 0, 1, ~0u}, {right, 50, 0, 1, ~0u}, {left, 50, 0, 1, ~0u}};
    ASSERT_EQ(program.Send(host::GlCommands().Vertices(host::kGlQuads, client::kInput, corners, 4)), 0u);
    ASSERT_EQ(program.Ask(frame), 0u);
    // The surface is not cleared again, so earlier strips must stay and the list grows. At x = 20
    // the new strip is 120 to 130 on the desktop.
    expected.push_back({{100 + x, 100, 110 + x, 150}, 0xFFFFFF});
    EXPECT_EQ(Difference(expected), "") << x;
  }
}

// An enlarged frame is one picture, whatever lies over its window.
TEST_F(ClientWindows, ShowEnlargedFramesBehindOthers) {
  Program program(session, {100, 100, 220, 190});
  program.Open();
  // The first cover cuts the window from top to bottom and the second reaches in from the right,
  // so what is seen falls into several rectangles.
  program.window.Cover({{130, 90, 150, 300}, {180, 120, 300, 140}});
  ASSERT_EQ(program.Send(Program::Clear(0xFF0000, {0, 0, 40, 30})), 0u);
  ASSERT_EQ(program.Send(Program::Clear(0x00FF00, {20, 10, 40, 30})), 0u);
  ClientPresent frame;
  frame.flags = kPresentPlain;
  frame.window = program.Window();
  frame.source = client::kBack;
  frame.destination = client::kFront;
  frame.from = {0, 0, 0, 40, 30, 1};
  // Three times as large in both directions. The green part starts at 20, 10 in the source, so at
  // 60, 30 in the window and at 160, 130 on the desktop.
  frame.to = {0, 0, 0, 120, 90, 1};
  ASSERT_EQ(program.Ask(frame), 0u);
  EXPECT_EQ(Difference({{{100, 100, 220, 190}, 0xFF0000}, {{160, 130, 220, 190}, 0x00FF00}, {{130, 100, 150, 190}, 0},
                        {{180, 120, 220, 140}, 0}}), "");

  // Over an edge as well. Programs have no pixels beside the screen, from where the window's left half would come.
  program.window.Cover({});
  // Source column c now lands on screen column 3c - 30. The source lies in the buffer where the
  // window lies on the screen, so its columns 0 to 29 would be left of the screen. Column 30 is
  // the first that exists and lands on 60; green starts at 35 and lands on 75.
  program.window.Move({-30, 250, 90, 340});
  ASSERT_EQ(program.Send(Program::Clear(0x0000FF, {0, 0, 40, 30})), 0u);
  ASSERT_EQ(program.Send(Program::Clear(0x00FF00, {35, 0, 40, 30})), 0u);
  ASSERT_EQ(program.Ask(frame), 0u);
  const std::vector<uint32_t> pixels = Pixels(session.Pdev(0));
  EXPECT_EQ(pixels[300 * width + 59] & 0xFFFFFF, 0u);
  EXPECT_EQ(pixels[300 * width + 60] & 0xFFFFFF, 0x0000FFu);
  EXPECT_EQ(pixels[300 * width + 74] & 0xFFFFFF, 0x0000FFu);
  EXPECT_EQ(pixels[300 * width + 75] & 0xFFFFFF, 0x00FF00u);
  EXPECT_EQ(pixels[300 * width + 89] & 0xFFFFFF, 0x00FF00u);
}
