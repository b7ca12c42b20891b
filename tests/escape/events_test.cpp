// Utilities lend their events to the driver, and may end at any time.
#include <atomic>
#include <thread>
#include <vector>

#include "driver/core/device_lock.h"
#include "driver/core/notify.h"
#include "tests/session/session.h"

namespace {

using Words = std::vector<uint32_t>;

// Requests are made of 32-bit words, so the handle is cut to its low half; it still names the
// event only if its value fits there.
uint32_t Number(HANDLE event) { return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(event)); }

// The helpers send each request to the device numbered in device, so the same calls reach the new
// device after ChangeMode. Follow and Map take a bare handle number, which means something only
// within a process, so the tests enter one with InProcess first.
class ClientEvents : public testing::Test {
 protected:
  enum Kind : uint32_t { kDisplay = 1, kHeadA = 2, kHeadB = 3, kPresenter = 4, kOther = 6 };

  void SetUp() override { ASSERT_TRUE(session.Load() && session.EnableHead(0) && session.heads[0]->EnableSurface()); }
  // Unloading comes first, since what is left behind can only be judged afterwards. A test may
  // have unloaded the session already.
  void TearDown() override {
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  // The event travels as the seventh word, and the reply's first word is 1 when accepted and 0
  // when refused.
  uint32_t Follow(uint32_t kind, bool isOn, uint32_t event) {
    return session.Panel(device).Ask(kFollowDisplay, {kind, isOn, 7, 0, 0, 0, event}, 4)[0];
  }
  // Returns the token from the reply's second word, 0 on refusal; Unmap needs that token, not the
  // handle.
  uint32_t Map(uint32_t event) { return session.Ask(kLendEvent, {1, event, 0}, device)[1]; }
  uint32_t Unmap(uint32_t token) { return session.Ask(kLendEvent, {0, 0, token}, device)[0]; }
  void Broadcast(uint32_t events) {
    // The device lock is held for the whole walk of the notify list.
    const CDevLockGuard lock(session.Pdev(device));
    NotifyBroadcast(session.Pdev(device)->notifyList, events);
  }
  size_t Mapped() const { return session.books.Count(host::Lent::Mapping); }

  // The graphics engine makes the head's new device before it gives the old one up.
  void ChangeMode() {
    // The index flips between 0 and 1, so from device 0 the old one is 0 and the new one 1. Both
    // exist until DisableHead.
    const uint32_t old = device;
    device = 1 - device;
    ASSERT_TRUE(session.heads[old]->AssertMode(false));
    session.heads[device].emplace(*session.driver, static_cast<DEVICE_OBJECT*>(session.miniport.Device(0)));
    ASSERT_TRUE(session.heads[device]->EnablePdev(host::Mode(800, 600, 32)) && session.heads[device]->EnableSurface());
    session.DisableHead(old);
  }

  Session session;
  uint32_t device = 0;  // which of the session's has the head
};

}  // namespace

TEST_F(ClientEvents, AreMappedOnceAndGivenBack) {
  host::Process process;
  const host::InProcess inside(process);
  const HANDLE event = process.CreateEvent();
  const uint32_t handle = Number(event);
  constexpr struct {
    uint32_t kind, events;
  } kKinds[] = {{kDisplay, 2}, {kHeadA, 0x4000}, {kHeadB, 0x8000}, {kOther, 0x10000}};
  for (const auto& each : kKinds) {
    SCOPED_TRACE(each.kind);
    EXPECT_EQ(Follow(each.kind, true, handle), 1u);
    Broadcast(each.events);
    EXPECT_TRUE(process.WaitEvent(event, 0));
    EXPECT_EQ(Follow(each.kind, false, handle), 1u);
    EXPECT_EQ(Follow(each.kind, false, handle), 0u);
    EXPECT_EQ(Follow(each.kind, true, 0x7777), 0u);
  }
  for (uint32_t kind : {0u, 5u, 7u, 0xFFFFFFFFu}) EXPECT_EQ(Follow(kind, true, handle), 0u) << kind;
  EXPECT_EQ(session.Panel().Ask(kFollowDisplay, {kDisplay, 1, 7, 0, 0, handle}, 4)[0], 0u);  // a word is missing
  EXPECT_EQ(session.Panel().Ask(kFollowDisplay, {kDisplay, 1, 7, 0, 0, 0, handle}, 8)[0], 0u);

  const MiniportShared& shared = session.miniport.Shared();
  EXPECT_EQ(Follow(kPresenter, true, handle), 1u);
  const PEVENT first = shared.presenterEvent;
  // A refused event must leave the earlier presenter in place.
  for (uint32_t unknown : {0u, 0x7777u}) EXPECT_EQ(Follow(kPresenter, true, unknown), 0u);
  EXPECT_TRUE(first && shared.presenterEvent == first);
  // There is one presenter slot, so a new event replaces the old one and the count stays at 1.
  EXPECT_EQ(Follow(kPresenter, true, Number(process.CreateEvent())), 1u);
  EXPECT_NE(shared.presenterEvent, first);
  EXPECT_EQ(Mapped(), 1u);
  EXPECT_EQ(Follow(kPresenter, false, 0), 1u);
  EXPECT_EQ(shared.presenterEvent, nullptr);

  const uint32_t token = Map(handle), other = Map(handle);
  EXPECT_TRUE(token && other && token != other);
  EXPECT_EQ(Map(0x7777), 0u);
  // Braced lists are evaluated left to right, so the first Unmap(token) succeeds and the repeat
  // finds nothing.
  EXPECT_EQ((Words{Unmap(token), Unmap(token), Unmap(0), Unmap(other + 1), Unmap(0xFFFFFFFF)}), (Words{1, 0, 0, 0, 0}));
  EXPECT_EQ(Unmap(other), 1u);
  EXPECT_EQ(Mapped(), 0u);
}

TEST_F(ClientEvents, EndWithTheirProcessAndTheirDevice) {
  host::Process first, second;
  const HANDLE event = first.CreateEvent();
  ASSERT_EQ(second.CreateEvent(), event);  // the same number in both
  uint32_t tokens[2] = {};
  // The first process goes last, so its event holds the presenter slot and its end must clear it.
  for (host::Process* process : {&second, &first}) {
    const host::InProcess inside(*process);
    for (uint32_t kind : {kDisplay, kHeadA, kPresenter}) EXPECT_EQ(Follow(kind, true, Number(event)), 1u);
    tokens[process == &second] = Map(Number(event));
  }
  // One ends while everybody is told.
  std::atomic<bool> hasEnded = false;
  std::thread end([&] {
    first.End();
    hasEnded = true;
  });
  while (!hasEnded) Broadcast(2);
  end.join();
  EXPECT_EQ(session.miniport.Shared().presenterEvent, nullptr);
  EXPECT_EQ(Unmap(tokens[0]), 0u);
  // The second process keeps its display, head and token mappings; its presenter mapping went when
  // the first process took the slot.
  EXPECT_EQ(Mapped(), 3u);

  ChangeMode();
  // Tokens do not outlive the old device, but the display registration does: the wait below
  // succeeds without another Follow.
  EXPECT_EQ(Unmap(tokens[1]), 0u);
  // Uses up a signal left by the earlier broadcasts, so the next wait answers for the new one
  // alone.
  second.WaitEvent(event, 0);
  Broadcast(2);
  EXPECT_TRUE(second.WaitEvent(event, 0));
  {
    const host::InProcess inside(second);
    EXPECT_EQ(Follow(kPresenter, true, Number(event)), 1u);
    EXPECT_NE(Map(Number(event)), 0u);
  }
  session.Unload();
  EXPECT_EQ(Mapped(), 0u);
  second.End();
}

// Whatever the engine refuses, nothing stays.
TEST_F(ClientEvents, LeaveNothingWhenTheyAreRefused) {
  host::Process process;
  const host::InProcess inside(process);
  const uint32_t handle = Number(process.CreateEvent());
  for (uint32_t k = 1; k <= 6; ++k) {
    for (uint32_t kind : {kDisplay, kPresenter}) {
      host::RefuseAllocation(k);
      const uint32_t isFollowed = Follow(kind, true, handle);
      // Refusal is switched off before the clean-up, which must not fail because of it.
      host::RefuseAllocation(0);
      if (isFollowed) {
        EXPECT_EQ(Follow(kind, false, handle), 1u);
      }
      EXPECT_EQ(Mapped(), 0u) << k << ", " << kind;
    }
    host::RefuseAllocation(k);
    const auto reply = session.Panel().Ask(kLendEvent, {1, handle, 0});
    host::RefuseAllocation(0);
    // Both words must agree: 1 with a token, or 0 without.
    EXPECT_EQ(reply[0], reply[1] != 0);
    if (reply[0]) {
      EXPECT_EQ(Unmap(reply[1]), 1u);
    }
    EXPECT_EQ(Mapped(), 0u) << k;
  }
}

// A utility sleeps until another one changes the display, and is told the new size once.
TEST_F(ClientEvents, WakeThoseWhoWaitForTheDisplay) {
  host::Process sleeper, panel;
  const HANDLE event = sleeper.CreateEvent();
  Words change;
  std::atomic<bool> isReady = false;
  std::thread waits([&] {
    const host::InProcess inside(sleeper);
    EXPECT_EQ(Follow(kDisplay, true, Number(event)), 1u);
    // Set only after Follow has returned, so the timing cannot change before the sleeper is
    // registered.
    isReady = true;
    EXPECT_TRUE(sleeper.WaitEvent(event, 10000));
    change = session.Ask(kAskChange).Part(0, 6);
  });
  while (!isReady) std::this_thread::yield();
  {
    const host::InProcess inside(panel);
    EXPECT_EQ(session.Ask(kSetPreferredTiming, {800, 600, 60})[0], 1u);
  }
  // The join also makes it safe to read change, which the other thread wrote.
  waits.join();
  EXPECT_EQ((Words{change[0], change[2], change[3], change[4], change[5]}), (Words{1, 800, 600, 0, 0}));
  EXPECT_NE(change[1], 0u);
  // The first answer used up the change, so asking again succeeds but reports only zeros.
  EXPECT_EQ(session.Ask(kAskChange).Part(0, 6), (Words{1, 0, 0, 0, 0, 0}));
}
