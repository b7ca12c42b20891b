// What programs keep behind their windows, and how it comes to the screen.
#include <array>
#include <bit>

#include "driver/core/device_lock.h"
#include "driver/d3d/client/client.h"
#include "host/engine/drawing.h"
#include "tests/client/desktop.h"
#include "tests/session/shown.h"

using client::Program;

namespace {

// One program with a window of 40 by 30 at (100, 100) on a desktop of 320 columns. The buffers it
// shares with other programs span the whole desktop, so boxes count from the window's corner or,
// with kPresentUncutBoxes, from the desktop's.
class ClientFrames : public client::ProgramDesktop {
 protected:
  enum : uint32_t { kFilm = 5, kEye = 6, kSum = 7 };
  static constexpr RECTL kArea = {100, 100, 140, 130};
  static constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF;

  explicit ClientFrames(uint32_t rows = 240) : ProgramDesktop(320, rows, kArea) {}
  // Two rows more than the desktop has. A film is read one row below its window, so a window that
  // reaches down to row 239 needs row 240 of the film.
  uint32_t Make(uint32_t resource, uint32_t flags) {
    return program->Make(
        resource,
        {.flags = flags, .kind = kResourcePlain, .format = client::kA8R8G8B8, .width = width, .height = height + 2});
  }
  // A frame of the whole window, with both boxes counted from its corner. Boxes hold left, top and
  // 0, then right, bottom and 1, so {0, 0, 0, 40, 30, 1} is 40 by 30.
  ClientPresent Frame(uint32_t source, uint32_t destination) const {
    ClientPresent request;
    request.flags = kPresentPlain;
    request.window = program->Window();
    request.source = source;
    request.destination = destination;
    request.from = request.to = {0, 0, 0, 40, 30, 1};
    return request;
  }
  uint32_t Clear(uint32_t colour) { return program->Send(Program::Clear(colour, {0, 0, 40, 30})); }

};

}  // namespace

TEST_F(ClientFrames, ShowSeveralWindows) {
  Program other(session, {200, 50, 260, 80});
  other.FollowWindow();
  ASSERT_EQ(program->Send(Program::Clear(kRed, {0, 0, 40, 30})), 0u);
  ClientPresent request = Frame(client::kBack, client::kFront);
  auto* windows = static_cast<uint32_t*>(program->process.Allocate(12));
  windows[0] = program->Window();
  // The unknown window in the middle must neither fail the request nor keep the one after it from
  // being shown.
  windows[1] = 12345;  // nobody's
  windows[2] = other.Window();
  request.flags |= kPresentManyWindows | kPresentUncutBoxes;
  request.window = 3;
  request.windows = reinterpret_cast<uint32_t>(windows);
  request.from = request.to = {0, 0, 0, 320, 240, 1};
  // The second one's part of the shared buffer has been cleared by nobody.
  ClientPresent fill = Frame(0, client::kBack);
  // Without a source, this paints the box with the colour in parameters[1]. The tests use it to
  // colour parts of a buffer that several windows share.
  fill.flags = kPresentFromDestination | kPresentUncutBoxes;
  fill.window = other.Window();
  fill.parameters[1] = kGreen;
  // The box is cut to the other window, from (200, 50) to (260, 80): left is max(190, 200), top
  // max(40, 50), right min(230, 260), bottom min(240, 80). So 200 to 230 across and 50 to 80 down
  // turn green, and the window's right half stays black.
  fill.to = {190, 40, 0, 230, 240, 1};
  ASSERT_EQ(program->Ask(fill), 0u);
  ASSERT_EQ(program->Ask(request), 0u);
  EXPECT_EQ(Difference({{kArea, kRed}, {{200, 50, 230, 80}, kGreen}}), "");

  // A sum reads further down in its own target; the lower window is named first.
  Program upper(session, {100, 150, 140, 160}), lower(session, {100, 160, 140, 180});
  fill = Frame(0, client::kFront);
  fill.flags = kPresentFromDestination | kPresentUncutBoxes;
  for (const auto& [at, top, colour] : {std::tuple{&upper, 150, kRed}, {&lower, 160, kGreen}, {&lower, 170, kRed}}) {
    at->FollowWindow();
    fill.window = at->Window();
    fill.parameters[1] = colour;
    fill.to = {100, top, 0, 140, top + 10, 1};
    ASSERT_EQ(program->Ask(fill), 0u);
  }
  // The sum moves rows 160 to 180 up by 10. If the lower window were done first, as listed, its
  // rows 160 to 170 would become red before the upper one reads them. The pixel at (110, 155)
  // comes from (110, 165) and must be green.
  windows[0] = lower.Window();
  windows[1] = upper.Window();
  ClientPresent sum = request;
  sum.flags = kPresentTwoSources | kPresentManyWindows | kPresentUncutBoxes;
  sum.window = 2;
  sum.second = client::kFront;
  sum.parameters[0] = 256;
  sum.from = {100, 160, 0, 140, 180, 1};
  sum.to = {100, 150, 0, 140, 170, 1};
  ASSERT_EQ(program->Ask(sum), 0u);
  session.board.Run();
  EXPECT_EQ(Pixels(session.Pdev())[155 * width + 110], kGreen);

  // On its left it reads what it has drawn already, and doesn't draw at all.
  for (const auto& [left, colour] : {std::pair{100, kRed}, {120, kGreen}}) {
    for (Program* each : {&upper, &lower}) {
      fill.window = each->Window();
      fill.parameters[1] = colour;
      // Each window colours its own part of the box, so together they give a red half from 100 to
      // 120 and a green one from 120 to 140, both 30 rows high.
      fill.to = {left, 150, 0, left + 20, 180, 1};
      ASSERT_EQ(program->Ask(fill), 0u);
    }
  }
  for (const auto& [from, to, at, colour] : {std::tuple{100, 110, 125, kGreen}, {110, 100, 115, kGreen}}) {
    // Moving right by 10, the pixel at 125 would come from 115, which is red; it is still green,
    // as nothing was drawn. Moving left by 10, the pixel at 115 comes from 125 and turns from red
    // to green.
    sum.from = {from, 150, 0, from + 30, 180, 1};
    sum.to = {to, 150, 0, to + 30, 180, 1};
    ASSERT_EQ(program->Ask(sum), 0u);
    session.board.Run();
    EXPECT_EQ(Pixels(session.Pdev())[155 * width + at], colour) << from;
  }

  // Nor from further up.
  for (const auto& [at, top, colour] : {std::tuple{&upper, 150, kRed}, {&lower, 160, kGreen}, {&lower, 170, kGreen}}) {
    fill.window = at->Window();
    fill.parameters[1] = colour;
    fill.to = {100, top, 0, 140, top + 10, 1};
    ASSERT_EQ(program->Ask(fill), 0u);
  }
  // Moving down by 10, the pixel at (110, 165) would come from (110, 155), which is red. Green
  // shows that the sum was left out, though the request still returns 0.
  sum.from = {100, 150, 0, 140, 170, 1};
  sum.to = {100, 160, 0, 140, 180, 1};
  ASSERT_EQ(program->Ask(sum), 0u);
  session.board.Run();
  EXPECT_EQ(Pixels(session.Pdev())[165 * width + 110], kGreen);

  // At 4 bytes a name, 1 << 30 names take 2 to the power of 32 bytes, which is 0 in 32 bits. A
  // count that large must end with status 0 all the same.
  request.window = 1u << 30;
  EXPECT_EQ(program->Ask(request), 0u);
  program->process.Free(windows);
}

// Windows that nothing covers may lie over each other. What holds both is shown once.
TEST_F(ClientFrames, ShowWindowsThatOverlap) {
  constexpr RECTL kPlaces[][2] = {{{10, 20, 60, 50}, {40, 30, 90, 80}},    // to the lower right
                                  {{140, 70, 190, 130}, {110, 30, 160, 90}},  // to the upper left
                                  {{210, 70, 260, 95}, {240, 40, 300, 80}},  // to the upper right
                                  {{20, 150, 110, 200}, {30, 160, 50, 170}}};  // inside
  ClientPresent fill = Frame(0, client::kBack);
  fill.flags = kPresentFromDestination | kPresentUncutBoxes;
  auto* windows = static_cast<uint32_t*>(program->process.Allocate(8));
  std::optional<Program> pairs[std::size(kPlaces)][2];
  const auto follow = [&](std::optional<Program>& one, const RECTL& place) {
    one.emplace(session, place);
    ClientFollowWindow request;
    request.window = one->Window();
    request.isWhole = 1;
    uint32_t nothing = 0;
    // Escape gives 1 for success here, where Ask gives 0. An ASSERT in a lambda leaves just the
    // lambda, so the test itself goes on after a failure in it.
    ASSERT_EQ(one->Escape(kEscapeFollowWindow, sizeof request, &request, sizeof nothing, &nothing), 1u);
  };
  Parts expected;
  std::optional<Program> desktop;
  follow(desktop, {0, 0, 320, 240});
  fill.window = desktop->Window();
  fill.parameters[1] = kRed;
  // A window over the whole desktop lets the shared buffer be painted red everywhere. Whatever a
  // request shows beyond its windows then stands out as red.
  fill.to = {0, 0, 0, 320, 240, 1};
  ASSERT_EQ(program->Ask(fill), 0u);
  for (uint32_t i = 0; i < std::size(kPlaces); ++i) {
    for (const uint32_t k : {0, 1}) {
      follow(pairs[i][k], kPlaces[i][k]);
      windows[k] = pairs[i][k]->Window();
    }
    ClientPresent request = Frame(client::kBack, client::kFront);
    request.flags |= kPresentManyWindows | kPresentUncutBoxes;
    request.window = 2;
    request.windows = reinterpret_cast<uint32_t>(windows);
    request.from = request.to = {0, 0, 0, 320, 240, 1};
    ASSERT_EQ(program->Ask(request), 0u);
    const auto& [a, b] = kPlaces[i];
    // The smallest box around both windows is shown, with corners that belong to neither. The
    // first pair, {10, 20, 60, 50} and {40, 30, 90, 80}, gives {10, 20, 90, 80}, so (80, 25) is
    // red too. The boxes of the four pairs don't overlap, so the list can simply grow.
    expected.push_back({{std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
                         std::max(a.bottom, b.bottom)}, kRed});
    EXPECT_EQ(Difference(expected), "") << i;
  }
  program->process.Free(windows);
}

// OpenGL's accumulation buffer: numbers from -1 to 1, so that the middle is 0.
TEST_F(ClientFrames, AddUp) {
  enum Mode : uint32_t { kAccumulate = 256, kLoad, kReturn };
  constexpr uint32_t kOwnSum = 30;  // begins with the window
  // kSum spans the desktop and is addressed like the shared buffers, while kOwnSum has just the
  // window's size. The same sums must come out of both.
  ASSERT_EQ(Make(kSum, kResourceThirdBuffer), 0u);
  ASSERT_EQ(program->Make(kOwnSum, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 40, .height = 30}),
            0u);
  for (const uint32_t kept : {uint32_t{kSum}, kOwnSum}) {
    const auto sum = [&](Mode mode, uint32_t source, uint32_t destination, float scale) {
      ClientPresent request = Frame(source, destination);
      request.flags = kPresentTwoSources;
      // The kept buffer is the second source in all three modes, even where it is also the source
      // or the destination. The scale travels as the bits of a float.
      request.second = kept;
      request.parameters[0] = mode;
      request.parameters[2] = std::bit_cast<uint32_t>(scale);
      return program->Ask(request);
    };
    ASSERT_EQ(Clear(0x400020), 0u);
    ASSERT_EQ(program->Ask(Frame(client::kBack, client::kFront)), 0u);
    // Red is loaded as 0x40, becomes 0x40 + 0x10 / 2 = 0x48, and is doubled to 0x90 on return.
    // Green gives 0 + 0x40 / 2 = 0x20, doubled 0x40; blue gives 0x20 + 0x10 / 2 = 0x28, doubled
    // 0x50.
    ASSERT_EQ(sum(kLoad, client::kBack, kept, 1), 0u);
    ASSERT_EQ(Clear(0x104010), 0u);
    ASSERT_EQ(sum(kAccumulate, client::kBack, kept, 0.5f), 0u);
    ASSERT_EQ(sum(kReturn, kept, client::kFront, 2), 0u);
    const uint32_t pixel = Pixels(session.Pdev())[110 * width + 110];
    // From -1 to 1 one step of eight bits is worth two levels of colour, and returning with a
    // scale of 2 makes four of them, hence the tolerance.
    for (const auto& [shift, colour] : {std::pair{16, 0x90}, {8, 0x40}, {0, 0x50}})
      EXPECT_NEAR(pixel >> shift & 255, colour, 4) << kept << ", " << shift;
  }

  // Of a buffer that is its own target only where it is.
  ClientPresent larger = Frame(client::kBack, client::kBack);
  larger.flags = kPresentTwoSources;
  larger.second = client::kBack;
  // Half the rows for the same target make reads fall on other rows than the ones being drawn.
  // What counts is the status, and that the board gets through the work.
  larger.from.bottom = 15;
  for (const uint32_t source : {uint32_t{client::kBack}, uint32_t{kSum}}) {
    larger.source = source;
    EXPECT_EQ(program->Ask(larger), 0u);
    session.board.Run();
  }

  // Also when it is lower than the frame, wherever that is read.
  constexpr uint32_t kLow = 31, kFrame = 32;
  for (const auto& [resource, rows] : {std::pair{kLow, 20u}, {kFrame, 40u}})
    ASSERT_EQ(program->Make(resource,
                            {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 40, .height = rows}), 0u);
  ClientPresent lower = Frame(kFrame, kLow);
  lower.flags = kPresentTwoSources;
  lower.second = kLow;
  lower.parameters[0] = kAccumulate;
  for (const int32_t by : {0, 5}) {
    // Both boxes are 30 rows high while kLow has 20. In the second pass reading begins 5 rows
    // further down, up to row 35 of kFrame's 40, and drawing 5 columns to the right.
    lower.from = {0, by, 0, 35, 30 + by, 1};
    lower.to = {by, 0, 0, 35 + by, 30, 1};
    EXPECT_EQ(program->Ask(lower), 0u);
    session.board.Run();
  }

  // Parts of one memory may be of several sizes: one isn't read where another one is drawn on.
  constexpr uint32_t kWhole = 33, kPart = 34;
  ClientCreateResource part;
  part.description = {.flags = kResourceMipmapped, .kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 64,
                      .height = 64};
  ClientCreateResourceReply made = {};
  ASSERT_EQ(program->Make(kWhole, part.description, &made), 0u);
  part.resource = kPart;
  // The identity of kWhole makes kPart another view of the same memory, 16 rows high instead of
  // 64. The sum below draws on the one and reads the other, five rows apart.
  part.identity = made.identity;
  part.description.height = 16;
  ASSERT_EQ(program->Ask(part), 0u);
  lower.destination = kWhole;
  lower.second = kPart;
  lower.from = {0, 0, 0, 35, 30, 1};
  lower.to = {0, 5, 0, 35, 35, 1};
  EXPECT_EQ(program->Ask(lower), 0u);
  session.board.Run();

  ClientPresent lacking = Frame(client::kBack, client::kFront);
  lacking.flags = kPresentTwoSources;
  lacking.second = 99;
  EXPECT_EQ(program->Ask(lacking), uint32_t{kClientNoSecondSource});
}

// Films and frames follow their window, a row lower than the desktop.
TEST_F(ClientFrames, MoveWithTheirWindow) {
  ClientFollowWindow follow;
  follow.window = program->Window();
  follow.keepsPixels = 1;
  uint32_t nothing = 0;
  ASSERT_EQ(program->Escape(kEscapeFollowWindow, sizeof follow, &follow, sizeof nothing, &nothing), 1u);
  ASSERT_EQ(Make(kFilm, kResourceOverlay), 0u);
  ClientPresent keep = Frame(client::kBack, kFilm);
  keep.flags |= kPresentUncutBoxes;
  keep.from = {100, 100, 0, 140, 129, 1};
  // On a film the window's row y lies at y + 1. Only 29 of the window's 30 rows are kept, so the
  // last row of what is shown later has not been drawn.
  keep.to = {100, 101, 0, 140, 130, 1};
  ASSERT_EQ(Clear(kRed), 0u);
  ASSERT_EQ(program->Ask(keep), 0u);
  ClientPresent show = Frame(kFilm, client::kFront);
  show.flags |= kPresentUncutBoxes;
  // The third window is 50 by 40, larger than the 40 by 30 it was before. Its first 40 columns and
  // 29 rows are red, (200, 10) to (240, 39), and what it gained is black. Earlier places keep
  // their red, since nobody repaints the desktop.
  for (const RECTL& area : {RECTL{110, 90, 150, 120}, RECTL{105, 95, 145, 125}, RECTL{200, 10, 250, 50}}) {
    program->window.Move(area);
    show.to = {area.left, area.top, 0, area.right, area.bottom, 1};
    show.from = show.to;
    ++show.from.top;
    ++show.from.bottom;
    ASSERT_EQ(program->Ask(show), 0u);
  }
  // What it had not covered before is black.
  EXPECT_EQ(Difference({{{110, 90, 150, 119}, kRed},
                        {{105, 95, 145, 124}, kRed},
                        {{105, 124, 145, 125}, 0},
                        {{200, 10, 250, 50}, 0},
                        {{200, 10, 240, 39}, kRed}}),
            "");
}

// Something lies over it, and stays there.
TEST_F(ClientFrames, MoveInPieces) {
  ASSERT_TRUE(program->FollowWindow(true));
  ASSERT_EQ(Make(kFilm, kResourceOverlay), 0u);
  constexpr RECTL kAbove = {115, 110, 125, 118};
  program->window.Cover({kAbove});
  host::GlCommands rows;
  rows.Drawables(kFilm, client::kDepth);
  // Every row has a colour of its own, so a wrong shift shows. Row 29, the last, gives 0xA1774D,
  // and no byte runs over into the next.
  const auto colour = [](LONG row) { return 0x102030u + 0x050301u * row; };
  for (LONG y = 0; y < 30; ++y) rows.Clear(D3DCLEAR_TARGET, colour(y), {0, y, 40, y + 1});
  for (const POINTL& by : {POINTL{4, 3}, POINTL{-3, -4}, POINTL{5, -2}}) {
    program->window.Move(kArea);
    ASSERT_EQ(program->Send(rows), 0u);
    const RECTL now = {kArea.left + by.x, kArea.top + by.y, kArea.right + by.x, kArea.bottom + by.y};
    program->window.Move(now);
    ClientPresent show = Frame(kFilm, client::kFront);
    show.flags |= kPresentUncutBoxes;
    show.to = {now.left, now.top, 0, now.right, now.bottom, 1};
    show.from = {now.left, now.top + 1, 0, now.right, now.bottom + 1, 1};
    ASSERT_EQ(program->Ask(show), 0u);
    const std::vector<uint32_t> pixels = Pixels(session.Pdev());
    const auto isAbove = [&](LONG x, LONG y) {
      return x >= kAbove.left && x < kAbove.right && y >= kAbove.top && y < kAbove.bottom;
    };
    for (LONG y = now.top; y < now.bottom; ++y)
      for (LONG x = now.left; x < now.right; ++x) {
        if (isAbove(x, y)) continue;
        // The pixel at (x, y) was at (x - by.x, y - by.y) before the move. If the cover lay there,
        // it wasn't drawn and is black now: moved by (4, 3), the gap is 119 to 129 across and 113
        // to 121 down. What the cover hides now is skipped.
        ASSERT_EQ(pixels[y * width + x] & 0xFFFFFF, isAbove(x - by.x, y - by.y) ? 0 : colour(y - now.top))
            << x << ", " << y;
      }
  }
}

TEST_F(ClientFrames, HaveAllRowsOfTheirWindow) {
  ASSERT_EQ(Make(kFilm, kResourceOverlay), 0u);
  ClientPresent show = Frame(kFilm, client::kFront);
  show.flags |= kPresentUncutBoxes;
  show.to = {kArea.left, kArea.top, 0, kArea.right, kArea.bottom, 1};
  // The clear counts from the window's corner, and the frame reads the film one row lower. All 30
  // rows come out red only if drawing on a film goes one row lower too.
  show.from = {kArea.left, kArea.top + 1, 0, kArea.right, kArea.bottom + 1, 1};
  ASSERT_EQ(
      program->Send(host::GlCommands().Drawables(kFilm, client::kDepth).Clear(D3DCLEAR_TARGET, kRed, {0, 0, 40, 30})),
      0u);
  ASSERT_EQ(program->Ask(show), 0u);
  EXPECT_EQ(Difference({{kArea, kRed}}), "");
  ClientPresent keep = Frame(client::kBack, kFilm);
  keep.flags |= kPresentUncutBoxes;
  keep.from = show.to;
  keep.to = show.from;
  ASSERT_EQ(Clear(kGreen), 0u);
  ASSERT_EQ(program->Ask(keep), 0u);
  ASSERT_EQ(program->Ask(show), 0u);
  EXPECT_EQ(Difference({{kArea, kGreen}}), "");
}

TEST_F(ClientFrames, ShowEachEyeItsPicture) {
  ClientSetStereoPair pair;
  pair.left = client::kFront;
  pair.right = kEye;
  // A destination of 0 means the second eye's picture, which can be shown only while a pair is
  // active.
  ClientPresent toEye = Frame(client::kBack, 0);
  EXPECT_EQ(program->Ask(toEye), uint32_t{kClientNoPair});
  ASSERT_EQ(Make(kEye, kResourceSecondEye), 0u);
  ASSERT_EQ(program->Ask(pair), 0u);
  ClientPairReply reply = {};
  ASSERT_EQ(program->Ask(ClientQueryPair(), &reply), 0u);
  EXPECT_TRUE(reply.isActive);

  // Both see the desktop; the window differs, whichever comes first and however it is drawn.
  constexpr uint32_t kGrey = 0x808080;
  // Difference looks at the desktop, which is the left picture, and displayed holds the right one.
  // The corner is drawn on the desktop by others and must be the same in both.
  const auto expect = [&](uint32_t leftColour, uint32_t rightColour, uint32_t corner) {
    EXPECT_EQ(Difference({{kArea, leftColour}, {{10, 10, 20, 20}, corner}}), "");
    const std::vector<uint32_t> pixels = PixelsOf(session, session.Pdev()->draw2d->displayed);
    for (LONG y = 0; y < LONG(height); ++y)
      for (LONG x = 0; x < LONG(width); ++x) {
        const uint32_t expected = x >= kArea.left && x < kArea.right && y >= kArea.top && y < kArea.bottom ? rightColour
                                  : x >= 10 && x < 20 && y >= 10 && y < 20                                 ? corner
                                                                                                           : 0;
        ASSERT_EQ(pixels[y * width + x] & 0xFFFFFF, expected) << x << ", " << y;
      }
  };
  const auto fill = [&](uint32_t colour) {
    host::Brush brush(colour);
    ASSERT_TRUE(host::Canvas(*session.heads[0]->Surface()).Fill({10, 10, 20, 20}, brush));
  };
  // The right picture is shown before the left one. Afterwards the front buffer and kEye are
  // cleared directly, and each time only one of the pictures may change.
  ASSERT_EQ(Clear(kBlue), 0u);
  ASSERT_EQ(program->Ask(toEye), 0u);
  ASSERT_EQ(Clear(kRed), 0u);
  ASSERT_EQ(program->Present(40, 30), 0u);
  fill(kGreen);
  expect(kRed, kBlue, kGreen);
  ASSERT_EQ(
      program->Send(
          host::GlCommands().Drawables(client::kFront, client::kDepth).Clear(D3DCLEAR_TARGET, kGreen, {0, 0, 40, 30})),
      0u);
  expect(kGreen, kBlue, kGreen);
  ASSERT_EQ(
      program->Send(host::GlCommands().Drawables(kEye, client::kDepth).Clear(D3DCLEAR_TARGET, kRed, {0, 0, 40, 30})),
      0u);
  fill(kGrey);
  expect(kGreen, kRed, kGrey);

  // What others show is for both.
  {
    Program other(session, kArea);
    other.Open(width, height);
    ASSERT_EQ(other.Send(Program::Clear(kBlue, {0, 0, 40, 30})), 0u);
    ASSERT_EQ(other.Present(40, 30), 0u);
    expect(kBlue, kBlue, kGrey);
  }

  // While an application has the screen, the desktop alone changes.
  CPdev* pdev = session.Pdev();
  {
    CDevLockGuard lock(pdev);
    ClientFeaturesSuspend(pdev);
  }
  EXPECT_EQ(program->Ask(toEye), uint32_t{kClientNoPair});
  ASSERT_EQ(Clear(kRed), 0u);
  // During the suspension only the desktop turns red. Once the features resume, both pictures must
  // be red: the right one takes over the desktop anew, and its blue is gone.
  ASSERT_EQ(program->Present(40, 30), 0u);
  {
    CDevLockGuard lock(pdev);
    ClientFeaturesResume(pdev);
  }
  expect(kRed, kRed, kGrey);

  ASSERT_EQ(program->Ask(ClientStopPair()), 0u);
  ASSERT_EQ(program->Ask(ClientQueryPair(), &reply), 0u);
  EXPECT_FALSE(reply.isActive);
  EXPECT_FALSE(pdev->transform.active);  // what draws on the desktop draws once again

  // It ends with the mode, and with the program.
  ASSERT_EQ(program->Ask(pair), 0u);
  ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
  ASSERT_EQ(program->Ask(ClientAttach()), 0u);
  ASSERT_EQ(program->Ask(ClientQueryPair(), &reply), 0u);
  EXPECT_FALSE(reply.isActive);
  // After the change of mode the buffers and the second eye are made again before the pair is
  // asked for once more.
  ASSERT_EQ(program->MakeBuffers(width, height), 0u);
  ASSERT_EQ(Make(kEye, kResourceSecondEye), 0u);
  EXPECT_EQ(program->Ask(pair), 0u);
}

// What lies over a window stays on both pictures of the screen. Behind it programs keep their pixels, as long as they
// aren't the covering one's.
TEST_F(ClientFrames, LeaveWhatCoversThem) {
  constexpr RECTL kCover = {120, 90, 200, 110};
  ASSERT_EQ(Make(kEye, kResourceSecondEye), 0u);
  program->window.Cover({kCover});
  const auto clear = [&](uint32_t target, uint32_t colour) {
    return program->Send(
        host::GlCommands().Drawables(target, client::kDepth).Clear(D3DCLEAR_TARGET, colour, {0, 0, 40, 30}));
  };
  for (const uint32_t target : {uint32_t{client::kFront}, uint32_t{kEye}, uint32_t{client::kBack}})
    ASSERT_EQ(clear(target, kRed), 0u);
  // The cover hides 120 to 140 across and 100 to 110 down. Its part outside the window is black
  // anyway, so the whole of kCover can be listed as black.
  const Parts seen = {{kArea, kRed}, {kCover, 0}};
  EXPECT_EQ(Difference(seen), "");
  program->window.Cover({});
  // The second eye is on the screen, so clearing it left a gap under the cover, and the gap comes
  // along when it is copied. The back buffer was cleared in full in spite of the cover, and its
  // frame closes the gap.
  for (const auto& [resource, parts] : {std::pair{uint32_t{kEye}, seen}, {uint32_t{client::kBack}, Parts{seen[0]}}}) {
    ClientPresent request = Frame(resource, client::kFront);
    ASSERT_EQ(program->Ask(request), 0u);
    EXPECT_EQ(Difference(parts), "") << resource;
  }
}

// What is drawn on the desktop is for the second eye as well, unless the board doesn't show it.
TEST_F(ClientFrames, StayOnOneScreenWhenTheBoardRefuses) {
  ASSERT_EQ(Make(kEye, kResourceSecondEye), 0u);
  ClientSetStereoPair pair;
  pair.left = client::kFront;
  pair.right = kEye;
  // One request is refused, so the pair fails once and works when it is asked for again.
  // HasRefused makes sure that the refusal really took place.
  session.miniport.RefuseRequest(1, kRequestEventSource);
  EXPECT_EQ(program->Ask(pair), uint32_t{kClientPair64Refused});
  EXPECT_TRUE(session.miniport.HasRefused());
  constexpr uint32_t kGrey = 0x808080;
  host::Brush green(kGreen), grey(kGrey);
  ASSERT_TRUE(host::Canvas(*session.heads[0]->Surface()).Fill({10, 10, 20, 20}, green));
  EXPECT_FALSE(session.Pdev()->transform.active);
  EXPECT_EQ(program->Ask(Frame(client::kBack, 0)), uint32_t{kClientNoPair});
  ASSERT_EQ(program->Ask(pair), 0u);
  ASSERT_TRUE(host::Canvas(*session.heads[0]->Surface()).Fill({30, 10, 40, 20}, grey));
  const Parts expected = {{{10, 10, 20, 20}, kGreen}, {{30, 10, 40, 20}, kGrey}};
  EXPECT_EQ(Difference(expected), "");
  // Green was drawn while there was no pair. It must be in the second picture as well, so starting
  // a pair has to bring the desktop over.
  EXPECT_EQ(DifferenceIn(PixelsOf(session, session.Pdev()->draw2d->displayed), expected), "");
}

// Behind smaller pictures lies the memory of others.
TEST_F(ClientFrames, HaveWholePicturesForBothEyes) {
  constexpr uint32_t kSmall = 30, kR5G6B5 = 23;
  ClientSetStereoPair pair;
  pair.left = client::kFront;
  pair.right = kEye;
  // The desktop's pixels don't fit there.
  ASSERT_EQ(program->Make(kEye, {.flags = kResourceSecondEye, .kind = kResourcePlain, .format = kR5G6B5, .width = width,
                                 .height = height}),
            0u);
  EXPECT_EQ(program->Ask(pair), uint32_t{kClientDualSurfaceRefused});
  ClientDestroyResource destroy;
  destroy.resource = kEye;
  ASSERT_EQ(program->Ask(destroy), 0u);

  ASSERT_EQ(Make(kEye, kResourceSecondEye), 0u);
  ASSERT_EQ(program->Make(kSmall, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 16, .height = 16}),
            0u);
  for (const auto& [left, right] : {std::pair<uint32_t, uint32_t>{kSmall, kEye}, {client::kFront, kSmall}}) {
    pair.left = left;
    // Either half may be the one that is too small. Both cases are refused with the same status,
    // and the desktop must go on being drawn once.
    pair.right = right;
    EXPECT_EQ(program->Ask(pair), uint32_t{kClientPair64Refused}) << left;
    EXPECT_FALSE(session.Pdev()->transform.active) << left;
  }
}

// A line below the desktop tells glasses which eye it is for.
TEST(ClientEyes, AreMarked) {
  constexpr uint32_t kEye = 5;
  constexpr LONG kWidth = 160, kHeight = 96;
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  Session session(profile);
  session.miniport.SetOption("OGL.Stereo", 1);
  session.miniport.SetOption("OGL.StereoDisplayMode", 1);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, 32)) &&
              session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
  {
    Program program(session, {0, 0, 50, 50});
    program.Open(kWidth, kHeight);
    ASSERT_EQ(program.Make(kEye, {.flags = kResourceSecondEye,
                                  .kind = kResourcePlain,
                                  .format = client::kA8R8G8B8,
                                  .width = kWidth,
                                  .height = kHeight}),
              0u);
    ClientSetStereoPair pair;
    pair.left = client::kFront;
    pair.right = kEye;
    ASSERT_EQ(program.Ask(pair), 0u);
    session.board.Run();
    const Device2d* desktops = session.Pdev()->draw2d;
    // The mark is blue on the row right below the desktop, row 96: 160 / 4 = 40 pixels for the
    // left eye, 160 * 3 / 4 = 120 for the right, and the rest of the row is black.
    for (const auto& [eye, end] : {std::pair{&desktops->primary, kWidth / 4}, {&desktops->displayed, kWidth * 3 / 4}}) {
      ASSERT_GT(eye->height, uint32_t{kHeight});
      const std::vector<uint32_t> pixels = PixelsOf(session, *eye);
      for (LONG x = 0; x < kWidth; ++x) ASSERT_EQ(pixels[kHeight * eye->width + x], x < end ? 0xFFu : 0u) << x;
    }
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// Whoever takes an eye's surface away leaves the desktop, and the other programs, as they are.
TEST_F(ClientFrames, LoseAnEye) {
  Program other(session, {200, 50, 240, 80});
  other.Open(width, height);
  constexpr ClientResourceDescription kEyes = {
      .flags = kResourceSecondEye, .kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 320, .height = 242};
  ClientSetStereoPair pair;
  pair.left = client::kFront;
  pair.right = kEye;
  ClientDestroyResource destroy;
  destroy.resource = kEye;
  // Both programs call their eye 6. Numbers belong to a program, so these are two surfaces, and
  // destroying one leaves the other.
  for (Program* each : {&*program, &other}) ASSERT_EQ(each->Make(kEye, kEyes) | each->Ask(pair), 0u);
  ClientPairReply reply = {};
  // The pair now belongs to the other program, and the loss of the first one's eye must not end
  // it. Destroying the other's own eye does.
  ASSERT_EQ(program->Ask(destroy), 0u);
  ASSERT_EQ(other.Ask(ClientQueryPair(), &reply), 0u);
  EXPECT_TRUE(reply.isActive);
  EXPECT_EQ(other.Ask(Frame(client::kBack, 0)), 0u);
  ASSERT_EQ(other.Ask(destroy), 0u);
  ASSERT_EQ(other.Ask(ClientQueryPair(), &reply), 0u);
  EXPECT_FALSE(reply.isActive);
  CPdev* pdev = session.Pdev();
  {
    CDevLockGuard lock(pdev);
    ClientFeaturesSuspend(pdev);
    ClientFeaturesResume(pdev);
  }
  host::Brush brush(kGreen);
  ASSERT_TRUE(host::Canvas(*session.heads[0]->Surface()).Fill({10, 10, 20, 20}, brush));
  EXPECT_EQ(Difference({{{10, 10, 20, 20}, kGreen}}), "");
  ASSERT_EQ(program->Make(kEye, kEyes) | program->Ask(pair), 0u);
  ASSERT_EQ(program->Ask(ClientQueryPair(), &reply), 0u);
  EXPECT_TRUE(reply.isActive);
}

namespace {
class SmoothClientFrames : public ClientFrames {
 protected:
  // Twice as many rows are the most that the engine reads, and the depths have two more.
  SmoothClientFrames() : ClientFrames(1024) { session.miniport.SetOption("3D.AAMode", 0x51); }
};
}  // namespace

// The engine draws for all windows in one larger buffer.
TEST_F(SmoothClientFrames, HaveSmoothEdges) {
  Program other(session, {200, 50, 240, 80});
  other.Open(width, height);
  ASSERT_EQ(other.Send(Program::Clear(kGreen, {0, 0, 40, 30})), 0u);
  ASSERT_EQ(Clear(kBlue), 0u);
  // Three corners follow, of five words each: x, y, 0, 1 and the colour. In 0xFF0000FF red is the
  // lowest byte, so it comes to the screen as 0xFF0000. The edge from (40, 0) to (0, 30) cuts the
  // window in two.
  std::vector<uint32_t> triangle = {kPacketVertices, 1, 4, 0x822, 0, 0, ~0u, ~0u, ~0u, ~0u, 3, 0, 0, 0};
  for (const auto& [x, y] : {std::pair{0.0f, 0.0f}, {40.0f, 0.0f}, {0.0f, 30.0f}})
    for (const uint32_t word :
         {std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y), 0u, std::bit_cast<uint32_t>(1.0f), 0xFF0000FF})
      triangle.push_back(word);
  ASSERT_EQ(program->Send(triangle), 0u);
  ASSERT_EQ(program->Present(40, 30), 0u);
  ASSERT_EQ(other.Present(40, 30), 0u);
  const std::vector<uint32_t> pixels = Pixels(session.Pdev());
  const auto at = [&](LONG x, LONG y) { return pixels[y * width + x] & 0xFFFFFF; };
  EXPECT_EQ(at(102, 102), kRed);
  EXPECT_EQ(at(138, 128), kBlue);
  EXPECT_EQ(at(220, 60), kGreen);
  uint32_t mixed = 0;
  // A hard edge leaves only red and blue, so the count would be 0. The smoothed one crosses 40
  // columns and 30 rows, so more than 20 mixed pixels can be expected.
  for (LONG y = 100; y < 130; ++y)
    for (LONG x = 100; x < 140; ++x) mixed += at(x, y) != kRed && at(x, y) != kBlue;
  EXPECT_GT(mixed, 20u);

  // Another mode keeps what was drawn.
  ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
  ASSERT_EQ(program->Ask(ClientAttach()), 0u);
  ASSERT_EQ(program->MakeBuffers(width, height), 0u);
  ASSERT_EQ(program->MakeContext(), 0u);
  ASSERT_EQ(program->Present(40, 30), 0u);
  EXPECT_EQ(Pixels(session.Pdev())[102 * width + 102] & 0xFFFFFF, kRed);
}

// Each pixel of the desktop has four on the screen. Programs draw on all of them, where the board lets them.
TEST(ClientPictures, HaveTheScreensDetail) {
  constexpr uint32_t kWidth = 160, kHeight = 100, kRed = 0xFF0000, kGreen = 0x00FF00;
  for (const bool isOffered : {true, false}) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    profile.miniport.shown = {kSurfaceDoubled};
    if (isOffered) profile.miniport.features |= kFeatureDisplayedView;
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, 32)) &&
                session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
    {
      Program program(session, {10, 10, 30, 25});
      // Where the view is offered, the buffers have the screen's 160 by 100 pixels, otherwise the
      // desktop's 80 by 50. Both must look the same on the screen.
      const uint32_t scale = isOffered ? 2 : 1;
      program.Open(kWidth / 2 * scale, kHeight / 2 * scale);
      ClientConfigReply config = {};
      ASSERT_EQ(program.Ask(ClientGetConfig(), &config), 0u);
      EXPECT_EQ(config.doubledOutput, isOffered);
      // Clears count in the desktop's pixels, frames in the surface's.
      ASSERT_EQ(program.Send(Program::Clear(kRed, {0, 0, 20, 15})), 0u);
      ASSERT_EQ(program.Send(Program::Clear(kGreen, {0, 0, 5, 15})), 0u);
      ASSERT_EQ(program.Present(20 * scale, 15 * scale), 0u);
      const auto expect = [&](const RECTL& green) {  // in the window, on the screen
        const std::vector<uint32_t> pixels = PixelsOf(session, session.Pdev()->draw2d->displayed);
        for (LONG y = 0; y < LONG(kHeight); ++y)
          for (LONG x = 0; x < LONG(kWidth); ++x) {
            // The window from (10, 10) to (30, 25) is doubled to (20, 20) and (60, 50) on the
            // screen. The green part is given in screen pixels from its corner.
            const bool isInside = x >= 20 && x < 60 && y >= 20 && y < 50;
            const bool isGreen = x - 20 >= green.left && x - 20 < green.right && y - 20 >= green.top &&
                                 y - 20 < green.bottom;
            ASSERT_EQ(pixels[y * kWidth + x] & 0xFFFFFF, !isInside ? 0u : isGreen ? kGreen : kRed) << x << ", " << y;
          }
      };
      expect({0, 0, 10, 30});
      // So do scissors, and what a projection leads to.
      struct Place { float x, y, z, w; uint32_t colour; };
      constexpr ClientVertexInput kInput = host::GlInputOf(host::kGlPlace4 | host::kGlColour);
      constexpr Place kAll[] = {{-1, -1, 0.5f, 1, 0xFF00FF00}, {1, -1, 0.5f, 1, 0xFF00FF00},
                                {1, 1, 0.5f, 1, 0xFF00FF00}, {-1, 1, 0.5f, 1, 0xFF00FF00}};
      const host::GlCommands start = host::GlCommands()
                                         .Drawables(client::kBack, client::kDepth)
                                         .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                                         .Render(D3DRS_LIGHTING, 0)
                                         .Clear(D3DCLEAR_TARGET, kRed, {0, 0, 20, 15});
      for (const bool isScissor : {false, true}) {
        SCOPED_TRACE(isScissor);
        host::GlCommands commands = start;
        // The corners span everything from -1 to 1, so the scissor or the viewport alone decides
        // what turns green. Both begin at (3, 2) and are 8 by 5, which doubled is 6 to 22 across
        // and 4 to 14 down.
        if (isScissor) commands.Viewport(0, 0, 20, 15).Scissor(3, 2, 8, 5);
        else commands.Viewport(3, 2, 8, 5);
        ASSERT_EQ(program.Send(commands.Vertices(host::kGlQuads, kInput, kAll, 4)), 0u);
        ASSERT_EQ(program.Present(20 * scale, 15 * scale), 0u);
        expect({6, 4, 22, 14});
      }
      // These desktops have their own projection.
      constexpr D3DMATRIX kNarrow = {{{0.5f, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
      host::GlCommands narrow = start;
      narrow.Viewport(0, 0, 20, 15).Scissor(0, 0, 20, 15);
      // Half the width of 20 pixels leaves 5 to 15, which is 10 to 30 on the screen. So 14 and 26
      // are green below, 6 and 34 red.
      narrow.Packet(kPacketDoubledTransforms, 1, uint32_t{host::kGlProjection}, kNarrow);
      ASSERT_EQ(program.Send(narrow.Vertices(host::kGlQuads, kInput, kAll, 4)), 0u);
      ASSERT_EQ(program.Present(20 * scale, 15 * scale), 0u);
      const std::vector<uint32_t> pixels = PixelsOf(session, session.Pdev()->draw2d->displayed);
      for (const auto& [x, colour] : {std::pair{6u, kRed}, {14u, kGreen}, {26u, kGreen}, {34u, kRed}})
        EXPECT_EQ(pixels[35 * kWidth + 20 + x] & 0xFFFFFF, colour) << x;
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// The sum of two buffers comes to the screen like any other frame.
TEST(ClientPictures, ShowSumsOnTurnedDesktops) {
  constexpr uint32_t kSum = 7, kLoad = 257, kReturn = 258;
  constexpr LONG kWidth = 160, kHeight = 100;
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  profile.miniport.shown = {kSurfaceTurned, 1};
  Session session(profile);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, 32)) &&
              session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
  {
    Program program(session, {10, 10, 50, 40});
    program.Open(kWidth, kHeight);
    ASSERT_EQ(program.Make(kSum, {.flags = kResourceThirdBuffer,
                                  .kind = kResourcePlain,
                                  .format = client::kA8R8G8B8,
                                  .width = kWidth,
                                  .height = kHeight}),
              0u);
    ASSERT_EQ(program.Send(Program::Clear(0x204060, {0, 0, 40, 30})), 0u);
    ClientPresent request;
    request.flags = kPresentTwoSources;
    request.window = program.Window();
    request.second = kSum;
    request.from = request.to = {0, 0, 0, 40, 30, 1};
    request.parameters[2] = std::bit_cast<uint32_t>(1.0f);
    // Loading the back buffer into the sum and returning it from there, both with a scale of 1,
    // must give the same colour back.
    for (const auto& [mode, from, to] : {std::array{kLoad, client::kBack, kSum}, {kReturn, kSum, client::kFront}}) {
      request.parameters[0] = mode;
      request.source = from;
      request.destination = to;
      ASSERT_EQ(program.Ask(request), 0u);
    }
    session.board.Run();
    const CDevSurface& shown = session.Pdev()->draw2d->displayed;
    // A quarter turn puts the desktop's (x, y) in row x and column height - 1 - y. For (20, 20)
    // that is row 20, column 79.
    const uint32_t pixel = PixelsOf(session, shown)[20 * shown.width + kHeight - 1 - 20];
    // A step of the sum is worth two levels of colour, and no scale enlarges it here.
    for (const uint32_t shift : {0, 8, 16}) EXPECT_NEAR(pixel >> shift & 255, 0x204060 >> shift & 255, 2) << shift;
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}
