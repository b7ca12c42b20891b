// Utilities enlarge a part of the desktop, and the pointer moves it.
#include <algorithm>
#include <random>

#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

// Enlarges the desktop of one head and checks each pixel on the screen against a picture taken
// before any zoom. SetUp paints the desktop in random colours and keeps that picture, so a test
// that draws on the desktop later would spoil the comparison. The view is moved by request or by
// the pointer; the tests then compare what the driver answers with what the screen shows, on
// turned outputs too.
constexpr uint32_t kWidth = 160, kHeight = 100;

class Zoom : public testing::TestWithParam<std::pair<uint32_t, uint32_t>> {
 protected:
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile(2);
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    if (GetParam().second) profile.miniport.shown = {kSurfaceTurned, GetParam().second};
    return profile;
  }
  void SetUp() override {
    ASSERT_TRUE(session.Load());
    for (uint32_t each : {0, 1})
      ASSERT_TRUE(session.EnableHead(each, host::Mode(kWidth, kHeight, 32)) && session.heads[each]->EnableSurface());
    host::Canvas canvas(*session.heads[head]->Surface());
    std::mt19937 random(1 + Given("SEED"));
    // Random cells of 5 by 2 pixels reveal a view that is off by one: a column changes about a
    // fifth of the pixels, a row about half.
    for (LONG y = 0; y < LONG(kHeight); y += 2)
      for (LONG x = 0; x < LONG(kWidth); x += 5) {
        host::Brush brush(random() & 0xFFFFFF);
        canvas.Fill({x, y, x + 5, y + 2}, brush);
      }
    whole = Shown();
  }
  void TearDown() override {
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  uint32_t SetZoom(uint32_t factor) { return session.Ask(kSetZoom, {factor}, head)[0]; }
  host::Picture Shown() {
    session.board.Run();
    session.board.Blank(head);
    return session.board.Look(head);
  }
  // The place on the screen of a pixel of the desktop.
  POINTL Turned(POINTL at, SIZEL size) const {
    // The size is that of the area before the turn. In 160 by 100, {0, 0} goes to {99, 0} with 1,
    // {159, 99} with 2 and {0, 159} with 3.
    switch (GetParam().second) {
      case 1: return {size.cy - 1 - at.y, at.x};
      case 2: return {size.cx - 1 - at.x, size.cy - 1 - at.y};
      case 3: return {at.y, size.cx - 1 - at.x};
      default: return at;
    }
  }
  void ExpectShown(uint32_t factor, POINTL view) {
    const host::Picture shown = Shown();
    ASSERT_EQ(shown.width, whole.width);
    uint32_t wrong = 0;
    for (LONG y = 0; y < LONG(kHeight); ++y)
      for (LONG x = 0; x < LONG(kWidth); ++x) {
        // Both pictures are in screen order, so both places are turned. With factor 4 and view
        // {16, 30}, the pixel {9, 5} has to show {18, 31} of the desktop. The view must lie wholly
        // on the desktop, or the lookup leaves the picture.
        const POINTL screen = Turned({x, y}, {kWidth, kHeight}),
                     from = Turned({view.x + x / LONG(factor), view.y + y / LONG(factor)}, {kWidth, kHeight});
        wrong += shown.At(screen.x, screen.y) != whole.At(from.x, from.y);
      }
    EXPECT_EQ(wrong, 0u) << factor << " at " << view.x << ", " << view.y;
  }
  POINTL View() {
    const auto view = session.Ask(kAskView, {}, head);
    return {LONG(view[0]), LONG(view[1])};
  }

  const uint32_t head = GetParam().first;
  Session session{Profile()};
  host::Picture whole;
};
INSTANTIATE_TEST_SUITE_P(Heads, Zoom,
                         testing::Values(std::pair(0, 0), std::pair(1, 0), std::pair(0, 1), std::pair(0, 2),
                                         std::pair(0, 3)));

}  // namespace

TEST_P(Zoom, ShowsWhatUtilitiesAskFor) {
  // The last factor is 2 and the last view {16, 30}; the refusals below expect to find both
  // unchanged.
  for (uint32_t factor : {2u, 1u, 4u, 1u, 2u}) {
    EXPECT_EQ(SetZoom(factor), 1u);
    EXPECT_EQ(session.Ask(kAskZoom, {}, head)[0], factor);
    ExpectShown(factor, View());
    if (factor == 1) continue;
    for (const POINTL at : {POINTL{0, 0}, {80, 50}, {16, 30}}) {
      EXPECT_EQ(session.Panel(head).MoveView(at).x, at.x);
      ExpectShown(factor, at);
    }
  }
  // Whoever refuses, screen and answers agree.
  for (uint32_t request : {kRequestViewSizeCheck, kRequestZoomQuery}) {
    session.miniport.RefuseRequest(1, request);
    EXPECT_EQ(SetZoom(1), 0u);
    EXPECT_EQ(session.Ask(kAskZoom, {}, head)[0], 2u);
    ExpectShown(2, {16, 30});
  }
  // A mode ends it.
  ASSERT_TRUE(session.heads[head]->AssertMode(false) && session.heads[head]->AssertMode(true));
  EXPECT_EQ(session.Ask(kAskZoom, {}, head)[0], 1u);
  ExpectShown(1, {});
  if (head) return;
  // So does a desktop that comes back from under a test picture, when the output can't enlarge it any more.
  for (const bool isRefused : {false, true}) {
    EXPECT_EQ(SetZoom(2), 1u);
    ASSERT_TRUE(session.Panel().SwitchFeature(kFeatureColourBars, true).isDone);
    if (isRefused) session.miniport.RefuseRequest(1, kRequestZoomQuery);
    ASSERT_TRUE(session.Panel().SwitchFeature(kFeatureColourBars, false).isDone);
    EXPECT_TRUE(!isRefused || session.miniport.HasRefused());
    session.miniport.RefuseRequest(0);
    const uint32_t factor = isRefused ? 1 : 2;
    EXPECT_EQ(session.Ask(kAskZoom)[0], factor);
    ExpectShown(factor, View());
  }
}

// The pointer stands on the pixel that it points at, pushes the view, and never leaves the screen.
TEST_P(Zoom, FollowsThePointer) {
  if (head) return;  // the graphics engine draws that one itself
  SURFOBJ* desktop = session.heads[head]->Surface();
  host::Bitmap white(1, 2, BMF_1BPP);  // one pixel: nothing of the desktop is left, then all bits change
  // A monochrome shape holds its AND mask above its XOR mask, so two rows make a pointer one pixel
  // high. This sets the leftmost pixel of the XOR row.
  white.Bytes()[white->lDelta] = 0x80;
  RECTL all = {0, 0, 1, 1};
  ASSERT_EQ(session.driver->DrvSetPointerShape(desktop, white.Object(), nullptr, nullptr, 0, 0, 10, 10, &all, 0),
            SPS_ACCEPT_NOEXCLUDE);
  ASSERT_EQ(SetZoom(2), 1u);
  // Each step starts from the view that the last one left. {159, 99} forces it to {80, 50}, {0, 0}
  // back to the origin.
  for (const POINTL at : {POINTL{10, 10}, {79, 49}, {80, 50}, {159, 99}, {100, 99}, {0, 99}, {0, 0}}) {
    SCOPED_TRACE(testing::Message() << at.x << ", " << at.y);
    session.driver->DrvMovePointer(desktop, at.x, at.y, nullptr);
    const POINTL view = View();
    EXPECT_TRUE(at.x >= view.x && at.x < view.x + LONG(kWidth) / 2 && at.y >= view.y &&
                at.y < view.y + LONG(kHeight) / 2);
    const host::Picture moved = Shown();
    // This hides the pointer. If it moved the view as well, far more than one pixel would differ.
    session.driver->DrvMovePointer(desktop, -1, -1, nullptr);
    const host::Picture behind = Shown();
    POINTL found = {-1, -1};
    uint32_t count = 0;
    for (uint32_t y = 0; y < moved.height; ++y)
      for (uint32_t x = 0; x < moved.width; ++x)
        if (moved.At(x, y) != behind.At(x, y)) found = {LONG(x), LONG(y)}, ++count;
    EXPECT_EQ(count, 1u);
    // The pointer isn't enlarged: it covers one of the 2 by 2 screen pixels of its desktop pixel,
    // hence the halves below. At {159, 99} with view {80, 50} and turn 1, {79, 49} becomes {0,
    // 79}, found at x 0 or 1 and y 158 or 159.
    const POINTL pixel = Turned({at.x - view.x, at.y - view.y}, {LONG(kWidth) / 2, LONG(kHeight) / 2});
    EXPECT_EQ(found.x / 2, pixel.x);
    EXPECT_EQ(found.y / 2, pixel.y);
  }
  // Utilities may want it in the middle.
  EXPECT_EQ(session.Ask(kSetPanMode, {1}, head)[0], 1u);
  session.driver->DrvMovePointer(desktop, 80, 50, nullptr);
  const POINTL view = View();
  // The middle is 80 - 40 and 50 - 25. Merely holding the pointer would take one pixel each way
  // from {0, 0}, where the loop left the view.
  EXPECT_NEAR(view.x, 40, 8);
  EXPECT_NEAR(view.y, 25, 1);
}

// Utilities push the view away from it. Whatever the other head does meanwhile, it doesn't stay on the screen.
TEST_P(Zoom, LeavesThePointerBehind) {
  if (head) return;
  host::Bitmap black(32, 64, BMF_1BPP);
  std::fill_n(black.Bytes(), black->cjBits, 0);
  ASSERT_EQ(SetZoom(4), 1u);
  ASSERT_EQ(session.driver->DrvSetPointerShape(session.heads[head]->Surface(), black.Object(), nullptr, nullptr, 0, 0,
                                               150, 90, nullptr, 0),
            SPS_ACCEPT_NOEXCLUDE);
  ASSERT_TRUE(session.heads[1]->AssertMode(false) && session.heads[1]->AssertMode(true));
  // The view is 40 by 25 pixels here, far from the pointer at {150, 90}. The reference picture has
  // no pointer, so a trace of it counts as wrong.
  session.Panel(head).MoveView({0, 0});
  ExpectShown(4, {0, 0});
}

// Magnifiers sleep until the view moves, whoever moves it.
TEST_P(Zoom, WakesThoseWhoFollowIt) {
  if (head) return;
  host::Process magnifier;
  const host::InProcess inside(magnifier);
  const HANDLE event = magnifier.CreateEvent();
  const auto number = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(event));
  EXPECT_EQ(session.Panel(head).Ask(kFollowView, {7, 0, 0, 0, 1, number}, 4)[0], 1u);
  ASSERT_EQ(SetZoom(2), 1u);
  session.Panel(head).MoveView({0, 0});
  // Takes whatever the zoom and the first move may have signalled, so that the next wait has to
  // find nothing.
  magnifier.WaitEvent(event, 0);
  EXPECT_FALSE(magnifier.WaitEvent(event, 0));
  session.Panel(head).MoveView({16, 30});
  EXPECT_TRUE(magnifier.WaitEvent(event, 0));
  // The view reaches only to {95, 79}, so the pointer has to push it.
  session.driver->DrvMovePointer(session.heads[head]->Surface(), 159, 99, nullptr);
  EXPECT_TRUE(magnifier.WaitEvent(event, 0));
}
