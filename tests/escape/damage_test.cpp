// An application watches what is drawn on a window, by way of escapes.
#include "driver/draw2d/damage_notifier.h"
#include "host/engine/clip.h"
#include "host/engine/windows.h"
#include "platform/client.h"
#include "tests/session/session.h"

namespace {

// The first word of a kEscapeFollowWindow request. Another value there is refused, as the last
// case shows with 4.
constexpr uint32_t kDamage = 3;

using Rectangles = std::vector<std::array<uint32_t, 4>>;  // left, top, right, bottom

// Gives each case a loaded session with two heads, and a process with one event. Watch and Remove
// send the follow request, Draw reports an area to the notifiers without drawing a pixel, and Take
// reads what was collected. After Unload nothing may be left behind.
class Damage : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(session.Load());
    for (uint32_t head : {0, 1})
      ASSERT_TRUE(session.EnableHead(head, host::Mode(640, 480, 32)) && session.heads[head]->EnableSurface());
  }
  void TearDown() override {
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
    // The flag is global, so a case that sets it would otherwise change the next one.
    host::deletedFollowersAreTold = false;
  }

  // Returns the new notifier, or 0 if it was refused. The reply starts out as sevens, so an answer
  // that leaves it unwritten fails the comparison: the first word has to be 1 or 0, in step with
  // the second.
  uint32_t Watch(HWND window, HANDLE event, uint32_t head = 0) {
    uint32_t request[] = {kDamage, 1, reinterpret_cast<uint32_t>(window), 0, reinterpret_cast<uint32_t>(event)};
    uint32_t reply[2] = {7, 7};
    EXPECT_EQ(Escape(kEscapeFollowWindow, sizeof request, request, sizeof reply, reply, head), 1u);
    EXPECT_EQ(reply[0], reply[1] != 0);
    return reply[1];
  }
  // Four words are enough, since no event is needed. The escape must answer 1 even for a number
  // that names no notifier.
  void Remove(uint32_t notifier, uint32_t head = 0) {
    uint32_t request[] = {kDamage, 0, 0, notifier}, reply = 0;
    EXPECT_EQ(Escape(kEscapeFollowWindow, sizeof request, request, sizeof reply, &reply, head), 1u);
  }
  // The newest first.
  Rectangles Take(uint32_t notifier) {
    // Each answer holds one rectangle at most, and its last word says whether to ask again. A
    // notifier with nothing to tell gives an empty list.
    Rectangles taken;
    for (uint32_t more = 1; more;) {
      const auto reply = session.Ask(kAskDamage, {notifier});
      if (reply[0]) taken.push_back({reply[1], reply[2], reply[3], reply[4]});
      more = reply[5];
    }
    return taken;
  }
  uint32_t Escape(ULONG code, ULONG inputBytes, void* input, ULONG outputBytes, void* output, uint32_t head = 0) {
    return host::Escape(*session.driver, *session.heads[head]->Surface(), code, inputBytes, input, outputBytes, output);
  }
  void Draw(const RECTL& rectangle, CLIPOBJ* clip = nullptr) { DamageNotifyRect(session.Pdev(), rectangle, clip); }
  bool IsTold() { return process.WaitEvent(event, 0); }

  Session session;
  host::Process process;
  host::InProcess inProcess{process};
  HANDLE event = process.CreateEvent();
};

}  // namespace

TEST_F(Damage, IsToldInTheWindowsOwnCoordinates) {
  host::Window window(*session.heads[0]->Surface(), {100, 50, 300, 150});
  const uint32_t notifier = Watch(window.Handle(), event);
  ASSERT_NE(notifier, 0u);

  // Right and bottom are exclusive, so this area ends just where the window begins at x = 100.
  Draw({0, 0, 100, 480});
  EXPECT_FALSE(IsTold());
  Draw({90, 40, 110, 60});
  EXPECT_TRUE(IsTold());
  host::Clip clip({{0, 0, 150, 70}, {160, 70, 170, 80}, {200, 100, 640, 480}, {0, 200, 640, 210}}, {0, 0, 640, 480});
  // Clip, area and window are cut with each other, then moved by the window's corner. {0, 0, 150,
  // 70} leaves {120, 60, 150, 70}, which becomes {20, 10, 50, 20}. The fourth clip rectangle lies
  // below the window and leaves nothing.
  Draw({120, 60, 640, 480}, &clip);
  host::Clip one({{0, 0, 102, 480}}, {0, 0, 640, 480});
  Draw({0, 0, 640, 480}, &one);
  EXPECT_TRUE(IsTold());
  EXPECT_EQ(Take(notifier),
            (Rectangles{{0, 0, 2, 100}, {100, 50, 200, 100}, {60, 20, 70, 30}, {20, 10, 50, 20}, {0, 0, 10, 10}}));
  EXPECT_EQ(Take(notifier), Rectangles());
  session.heads[0]->Tick();
  EXPECT_FALSE(IsTold());

  window.Move({-50, 400, 150, 500});
  // Of the window, {0, 420, 150, 480} is left on the screen. Less the corner (-50, 400) this is
  // {50, 20, 200, 80}.
  window.Cover({{0, 0, 640, 420}});
  Draw({0, 0, 640, 480});
  EXPECT_TRUE(IsTold());
  session.heads[0]->Tick();  // whoever has missed it
  EXPECT_TRUE(IsTold());
  EXPECT_EQ(Take(notifier), (Rectangles{{50, 20, 200, 80}}));
  window.Cover({{0, 0, 640, 480}});
  Draw({0, 0, 640, 480});
  EXPECT_FALSE(IsTold());

  // Nobody looks for a long time.
  window.Move({0, 0, 640, 480});
  window.Cover({});
  std::vector<bool> missing(640 * 2);
  for (LONG i = 0; i < 1100; ++i) {
    Draw({i % 640, i / 640, i % 640 + 1, i / 640 + 1});
    missing[i] = true;
  }
  const auto taken = Take(notifier);
  // 1100 single pixels don't fit into 1024 rectangles. Some must therefore grow to take in others,
  // and the loop below checks that no drawn pixel is left out.
  EXPECT_EQ(taken.size(), 1024u);
  for (const auto& [left, top, right, bottom] : taken) {
    for (uint32_t y = top; y < bottom; ++y)
      for (uint32_t x = left; x < right; ++x) missing[y * 640 + x] = false;
  }
  EXPECT_EQ(std::count(missing.begin(), missing.end(), true), 0);
}

TEST_F(Damage, NotifiersEndInAnyOrder) {
  for (const bool isTold : {false, true}) {
    host::deletedFollowersAreTold = isTold;
    host::Window window(*session.heads[0]->Surface(), {0, 0, 100, 100});
    const uint32_t first = Watch(window.Handle(), event);
    const uint32_t second = Watch(window.Handle(), event, 1);  // a window has one on the whole board
    ASSERT_NE(second, 0u);
    Draw({0, 0, 10, 10});
    EXPECT_EQ(Take(first), Rectangles());
    // Numbers can be used again, so first may equal second. Then 1 takes its place, or the loop
    // would remove the living notifier.
    for (const uint32_t wrong : {0u, 0x41414141u, first == second ? 1u : first}) Remove(wrong);
    EXPECT_EQ(Watch(window.Handle(), reinterpret_cast<HANDLE>(0x77)), 0u);  // no event, and the old one is gone
    Remove(second);

    const uint32_t third = Watch(window.Handle(), event);
    ASSERT_NE(third, 0u);
    Remove(third, 1);
    Remove(third);
    Draw({0, 0, 10, 10});
    EXPECT_FALSE(IsTold());

    const uint32_t fourth = Watch(window.Handle(), event);
    window.Close();
    Remove(fourth);
    EXPECT_EQ(Watch(window.Handle(), event), 0u);
  }

  host::Window window(*session.heads[0]->Surface(), {0, 0, 100, 100});
  host::Window other(*session.heads[1]->Surface(), {0, 0, 100, 100});
  {
    // The guest ends with this block while its notifier still follows the window. Drawing and a
    // new Watch must then get along without the guest's event.
    host::Process guest;
    const host::InProcess inGuest(guest);
    EXPECT_NE(Watch(window.Handle(), guest.CreateEvent()), 0u);
  }
  Draw({0, 0, 10, 10});
  EXPECT_NE(Watch(window.Handle(), event), 0u);
  EXPECT_NE(Watch(other.Handle(), event, 1), 0u);
  session.DisableHead(1);  // before its window
  other.Move({10, 10, 20, 20});
  Draw({0, 0, 10, 10});
  EXPECT_TRUE(IsTold());
}

TEST_F(Damage, RequestsOfEveryLengthAreSafe) {
  host::Window window(*session.heads[0]->Surface(), {0, 0, 100, 100});
  for (const uint32_t create : {0, 1}) {
    for (uint32_t inputBytes = 0; inputBytes <= 20; ++inputBytes) {
      for (uint32_t outputBytes = 1; outputBytes <= 8; ++outputBytes) {
        const uint32_t words[] = {kDamage, create, reinterpret_cast<uint32_t>(window.Handle()), 0,
                                  reinterpret_cast<uint32_t>(event)};
        std::unique_ptr<uint8_t[]> input(new uint8_t[inputBytes]), output(new uint8_t[outputBytes]);
        memcpy(input.get(), words, inputBytes);
        // Creating takes five words in and two out, 20 and 8 bytes. Removing takes four words, 16
        // bytes, and is content with a reply of one byte.
        const bool isEnough = create ? inputBytes >= 20 && outputBytes >= 8 : inputBytes >= 16;
        EXPECT_EQ(Escape(kEscapeFollowWindow, inputBytes, input.get(), outputBytes, output.get()), isEnough);
      }
    }
  }
  uint32_t other[8] = {4}, reply[2] = {};
  EXPECT_EQ(Escape(kEscapeFollowWindow, sizeof other, other, sizeof reply, reply), 0u);
  EXPECT_EQ(Escape(kEscapeFollowWindow, sizeof other, nullptr, sizeof reply, reply), 0u);
  // Refuses the k-th allocation, with k growing until Watch asks for fewer than k. Each refusal
  // has to end in a notifier of 0.
  for (uint32_t k = 1;; ++k) {
    host::RefuseAllocation(k);
    const uint32_t notifier = Watch(window.Handle(), event);
    const bool happened = host::AllocationsAsked() >= k;
    host::RefuseAllocation(0);
    if (!happened) break;
    EXPECT_EQ(notifier, 0u);
  }
}
