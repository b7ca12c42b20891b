#include "driver/core/notify.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <thread>
#include <vector>

#include "driver/core/device_lock.h"
#include "host/engine/engine.h"

namespace {

TEST(NodeList, KeepsOrderAndLinksThroughRemovals) {
  NodeList list;
  int items[4];
  ListNode* nodes[4];
  for (int i = 0; i < 4; ++i) nodes[i] = ListAppend(&list, &items[i]);
  ASSERT_TRUE(ListAppend(&list, &items[1]));

  EXPECT_EQ(ListFind(&list, &items[1]), nodes[1]);
  EXPECT_EQ(ListFind(&list, &items[1], nodes[2]), list.last);
  for (ListNode* node : {nodes[0], nodes[2], list.last}) ListRemove(&list, node);
  ListRemove(&list, nullptr);
  EXPECT_EQ(list.count, 2u);

  EXPECT_EQ(list.first->payload, &items[1]);
  EXPECT_EQ(list.first->next, list.last);
  EXPECT_EQ(list.last->payload, &items[3]);
  EXPECT_EQ(list.last->previous, list.first);
  EXPECT_EQ(list.last->next, nullptr);
}

struct Calls {
  std::vector<uint32_t> plain, area, data;
  const RECTL* a = nullptr;
  const void* given = nullptr;
};

void OnPlain(uint32_t events, void* calls) { static_cast<Calls*>(calls)->plain.push_back(events); }
void OnArea(uint32_t events, uint32_t otherHead, const RECTL* a, const RECTL*, void* context) {
  auto* calls = static_cast<Calls*>(context);
  calls->area.insert(calls->area.end(), {events, otherHead});
  calls->a = a;
}
void OnData(uint32_t events, const void* data, void* context) {
  auto* calls = static_cast<Calls*>(context);
  calls->data.push_back(events);
  calls->given = data;
}

TEST(NotifyList, BroadcastsReachWhoCanTakeThem) {
  CNotifyList list(kHandleMappedEvent, NotifyMatch::Event, 1);
  Calls calls;
  ASSERT_TRUE(NotifyRegisterCallback(&list, 2, OnPlain, &calls));
  ASSERT_TRUE(NotifyRegisterCallback(&list, 0x20008, OnPlain, &calls));
  ASSERT_TRUE(NotifyRegisterArgs(&list, 10, OnArea, &calls));
  ASSERT_TRUE(NotifyRegister(&list, 10, OnData, &calls));
  EXPECT_FALSE(NotifyRegister(&list, 10, nullptr, &calls));
  EXPECT_EQ(list.records.count, 3u);

  EXPECT_EQ(NotifyBroadcast(&list, 2), 1u);
  NotifyBroadcast(&list, 8 | 4);
  NotifyBroadcast(&list, 0x20000);
  RECTL area = {};
  NotifyBroadcastArgs(&list, 8, &area, nullptr);
  NotifyBroadcastArg(&list, 8, "data");
  EXPECT_EQ(calls.plain, (std::vector<uint32_t>{2, 12}));
  EXPECT_EQ(calls.area, (std::vector<uint32_t>{2, 0, 12, 0, 8, 0}));
  EXPECT_EQ(calls.a, &area);
  EXPECT_EQ(calls.data, std::vector<uint32_t>{8});
  EXPECT_STREQ(static_cast<const char*>(calls.given), "data");

  EXPECT_FALSE(NotifyUnregister(&list, 2, OnPlain, &list));
  EXPECT_TRUE(NotifyUnregister(&list, 2, OnPlain, &calls));
  NotifyBroadcast(&list, 2);
  NotifyBroadcast(&list, 8);
  EXPECT_EQ(calls.plain, (std::vector<uint32_t>{2, 12, 8}));
  EXPECT_TRUE(NotifyUnregister(&list, 8, OnPlain, &calls));
  EXPECT_FALSE(NotifyUnregister(&list, 8, OnPlain, &calls));
}

// A device with a lock, as far as registrations need one.
class NotifyEvents : public testing::TestWithParam<NotifyHandleType> {
 protected:
  NotifyEvents() {
    std::memset(static_cast<void*>(pdev), 0, sizeof(CPdev));
    pdev->adapter = adapter.get();
  }

  BOOL Register(uint32_t events, uint32_t key, HANDLE event) { return RegisterOn(&list, events, key, event); }
  BOOL RegisterOn(CNotifyList* on, uint32_t events, uint32_t key, HANDLE event) {
    CDevLockGuard guard(adapter.get());
    return NotifyRegisterEvent(on, events, pdev, key, event);
  }
  bool Told(host::Process& process, HANDLE event, uint32_t events) {
    NotifyBroadcast(&list, events);
    return process.WaitEvent(event, 0);
  }

  const host::Books books;
  std::unique_ptr<CAdapter> adapter = std::make_unique<CAdapter>();
  alignas(CPdev) uint8_t memory[sizeof(CPdev)];
  CPdev* pdev = reinterpret_cast<CPdev*>(memory);
  CNotifyList list{GetParam(), NotifyMatch::Event, 0};
};

INSTANTIATE_TEST_SUITE_P(HandleTypes, NotifyEvents, testing::Values(kHandleDriverObj, kHandleMappedEvent));

TEST_P(NotifyEvents, RegistrationsOfOneEventDivideItsEvents) {
  host::Process process;
  host::InProcess context(process);
  HANDLE event = process.CreateEvent();
  ASSERT_TRUE(Register(2, 7, event));
  ASSERT_TRUE(Register(0x2000, 8, event));
  ASSERT_TRUE(Register(2, 7, event));  // in place of the first
  EXPECT_EQ(list.records.count, 2u);
  EXPECT_TRUE(Told(process, event, 0x2000));
  EXPECT_FALSE(Told(process, event, 0x200));

  EXPECT_TRUE(NotifyUnregisterExact(&list, 0x2000, 9, event));
  EXPECT_FALSE(Told(process, event, 0x2000));
  EXPECT_TRUE(Told(process, event, 2));
  EXPECT_TRUE(NotifyUnregisterExact(&list, 2, 7, event));
  EXPECT_FALSE(NotifyUnregisterExact(&list, 2, 7, event));
  EXPECT_EQ(books.Count(host::Lent::Mapping), 0u);

  EXPECT_FALSE(Register(2, 7, nullptr));
  for (uint32_t k = 1; k <= 3; ++k) {
    host::RefuseAllocation(k);
    EXPECT_FALSE(Register(2, 7, event)) << k;
  }
  host::RefuseAllocation(0);
  EXPECT_EQ(list.records.count, 0u);
  EXPECT_EQ(books.Count(host::Lent::Mapping), 0u);
}

TEST_P(NotifyEvents, AProcessTakesOnlyItsOwnRegistrationsWithIt) {
  host::Process first, second;
  HANDLE event = first.CreateEvent();
  ASSERT_EQ(second.CreateEvent(), event);  // the same number in both
  for (host::Process* process : {&first, &second}) {
    host::InProcess context(*process);
    ASSERT_TRUE(Register(2, 7, event));
    ASSERT_TRUE(Register(8, 7, event));
  }
  EXPECT_TRUE(Told(first, event, 2) && second.WaitEvent(event, 0));

  {
    host::InProcess context(first);
    EXPECT_TRUE(NotifyUnregisterExact(&list, 2, 7, event));
    EXPECT_EQ(list.records.count, 3u);
  }
  first.End();
  EXPECT_EQ(list.records.count, 2u);
  EXPECT_TRUE(Told(second, event, 8));
  EXPECT_FALSE(DevLockIsHeld(adapter.get()));
}

TEST_P(NotifyEvents, TheListReleasesWhatIsLeft) {
  host::Process process;
  host::InProcess context(process);
  {
    CNotifyList shortLived(GetParam(), NotifyMatch::Both, 0);
    for (uint32_t key : {7, 8}) ASSERT_TRUE(RegisterOn(&shortLived, 2, key, process.CreateEvent()));
    EXPECT_EQ(books.Count(host::Lent::Mapping), 2u);
  }
  EXPECT_EQ(books.Count(host::Lent::Mapping), 0u);
}

// The end of the process has to wait for a thread that holds the device lock, and that may well remove a registration
// which ends.
TEST_P(NotifyEvents, ProcessEndMeetsTheDriversOwnRemoval) {
  host::Process process;
  host::InProcess context(process);
  HANDLE kept = process.CreateEvent(), removed = process.CreateEvent();
  ASSERT_TRUE(Register(2, 7, removed));
  ASSERT_TRUE(Register(2, 7, kept));
  std::thread end;
  {
    CDevLockGuard guard(adapter.get());
    end = std::thread([&] { process.End(); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(list.records.count, 2u);
    EXPECT_TRUE(NotifyUnregisterExact(&list, 2, 7, removed));
  }
  end.join();
  EXPECT_EQ(list.records.count, 0u);
  EXPECT_EQ(books.Count(host::Lent::Mapping), 0u);
}

// Nor may a process end between the driver's last look at a registration and the release of its mapping.
TEST_P(NotifyEvents, ProcessesEndWhileTheirRegistrationsGo) {
  for (uint32_t round = 0; round < 200; ++round) {
    host::Process process;
    HANDLE event = process.CreateEvent();
    {
      host::InProcess context(process);
      ASSERT_TRUE(Register(2, 7, event));
    }
    std::atomic<uint32_t> ready = 0;
    std::thread end([&] {
      for (++ready; ready < 2;) {}
      process.End();
    });
    {
      host::InProcess context(process);
      CDevLockGuard guard(adapter.get());
      for (++ready; ready < 2;) {}
      for (uint32_t delay = 0; delay < round * 20; ++delay) asm volatile("");
      NotifyUnregisterExact(&list, 2, 7, event);
    }
    end.join();
  }
  EXPECT_EQ(list.records.count, 0u);
  EXPECT_EQ(books.Count(host::Lent::Mapping), 0u);
}

}  // namespace
