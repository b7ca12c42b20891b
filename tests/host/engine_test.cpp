/*
 * Checks the services that the engine offers to a driver, from guarded access to an application's
 * memory up to driver objects that end with their process. Which process is current depends on the
 * host::InProcess in scope, and memory and handles are judged by it. Callbacks leave their traces
 * in the global ending, which a test has to clear before it counts them. Where things are lent,
 * host::Books tells what hasn't been given back, both before the end, to show that it was counted,
 * and after it.
 */
#include "host/engine/engine.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <thread>
#include <vector>

#include "platform/kernel.h"

namespace {

TEST(GuardedAccess, FaultsAnswerFalseAndKeepWhatWasCopied) {
  host::Process process, other;
  host::InProcess context(process);
  constexpr uint32_t kPage = 4096;
  // Two pages, of which the application uses the end; a closed one follows.
  auto* user = static_cast<uint8_t*>(process.Allocate(kPage + 8));
  // The allocation ends with the second page, so it starts 4088 bytes into the first, and the
  // second page begins 8 bytes on.
  auto* second = user + 8;
  std::memset(user, 7, kPage + 8);
  uint8_t kernel[2 * kPage] = {};

  EXPECT_TRUE(KernelCopyFromUser(kernel, user, kPage + 8));
  EXPECT_EQ(kernel[kPage + 7], 7);
  EXPECT_EQ(kernel[kPage + 8], 0);
  // One byte more than the allocation reaches the closed page.
  EXPECT_FALSE(KernelCopyFromUser(kernel, user, kPage + 9));
  // The source is memory of the kernel's side, which doesn't count as the application's although
  // it can be read.
  EXPECT_FALSE(KernelCopyFromUser(kernel, kernel + 100, 4));
  EXPECT_FALSE(KernelCopyFromUser(kernel, user, 0xFFFFFFFF));
  EXPECT_FALSE(KernelCopyToUser(nullptr, kernel, 4));

  process.Protect(second, kPage, host::Access::Read);
  std::memset(kernel, 9, sizeof(kernel));
  // Five bytes fit before the page that is read-only, the other six don't. The call fails, but the
  // five stay written: second[-5] is 9 and second[0] still 7.
  EXPECT_FALSE(KernelCopyToUser(second - 5, kernel, 11));
  EXPECT_EQ(second[-5], 9);
  EXPECT_EQ(second[0], 7);
  EXPECT_TRUE(KernelCopyFromUser(kernel, second, 1));
  EXPECT_TRUE(KernelProbeUserWrite(second - 1));
  EXPECT_FALSE(KernelProbeUserWrite(second));

  {
    // The address means nothing in the other process, so copying and probing fail.
    // KernelIsUserRange looks at the numbers alone and still agrees.
    host::InProcess elsewhere(other);
    EXPECT_FALSE(KernelCopyFromUser(kernel, user, 1));
    EXPECT_FALSE(KernelProbeUserWrite(user));
    EXPECT_TRUE(KernelIsUserRange(user, 1));
  }
  process.Free(user);
  EXPECT_FALSE(KernelCopyFromUser(kernel, user, 1));
}

TEST(Events, TimeoutsAreRealAndSettingWakes) {
  using namespace std::chrono;
  PEVENT event;
  ASSERT_TRUE(EngCreateEvent(&event));
  auto start = steady_clock::now();
  auto waited = [&] { return duration_cast<milliseconds>(steady_clock::now() - start).count(); };

  // Times count in units of 100 ns. A positive one is a moment, here one long past, so the wait
  // ends at once; a negative one is a span from now.
  LONGLONG longGone = 1;
  EXPECT_FALSE(EngWaitForSingleObject(event, &longGone));
  LONGLONG relative = -200'000;  // 20 ms
  EXPECT_FALSE(EngWaitForSingleObject(event, &relative));
  // Only the lower bound is checked, since a busy machine may wake the thread much later.
  EXPECT_GE(waited(), 20);

  std::thread setter([&] {
    std::this_thread::sleep_for(milliseconds(5));
    EngSetEvent(event);
  });
  // Without a timeout the wait lasts until the setting. It also succeeds if the setter comes
  // first, because the event stays set until a waiter takes it.
  EXPECT_TRUE(EngWaitForSingleObject(event, nullptr));
  EXPECT_FALSE(EngWaitForSingleObject(event, &longGone));  // one waiter for each setting
  // The setter must be done with the event before it is deleted.
  setter.join();
  EngDeleteEvent(event);
}

// What OnEnd has seen, in the order of its calls. While user is null the check of the user memory
// is left out.
struct Ending {
  std::vector<DRIVEROBJ*> objects;
  std::vector<HANDLE> processes;
  void* user;
} ending;

// The answer depends on pvObj, so a test can make the callback say FALSE by clearing that pointer.
BOOL DDICALL OnEnd(DRIVEROBJ* object) {
  ending.objects.push_back(object);
  ending.processes.push_back(EngGetCurrentProcessId());
  EXPECT_TRUE(!ending.user || KernelProbeUserWrite(ending.user));  // memory outlives the callbacks
  return object->pvObj != nullptr;
}

TEST(Processes, EndRunsTheDriversCallbacksInTheProcess) {
  const host::Books books;
  ending = {};
  host::Process process, other;
  PEVENT mapped, unmapped;
  DRIVEROBJ *mapping, *object;
  {
    host::InProcess context(process);
    HANDLE mine = process.CreateEvent();
    // A handle that this process doesn't own gives no mapping.
    EXPECT_EQ(EngMapEvent(nullptr, reinterpret_cast<HANDLE>(0x4444), &mapped, OnEnd, nullptr), nullptr);
    ASSERT_TRUE(mapping = EngMapEvent(nullptr, mine, &mapped, OnEnd, nullptr));
    // The driver sets its own pointer and the application sees it through its handle: both name
    // one event. The timeout of 0 shows that the setting is there already.
    EngSetEvent(mapped);
    EXPECT_TRUE(process.WaitEvent(mine, 0));

    // Unmapping runs no callback, deleting with TRUE does. That is why one object only is noted
    // after two releases.
    DRIVEROBJ* released = EngMapEvent(nullptr, mine, &unmapped, OnEnd, nullptr);
    EXPECT_TRUE(EngUnmapEvent(released));
    released = EngMapEvent(nullptr, mine, &unmapped, OnEnd, nullptr);
    EXPECT_TRUE(EngDeleteDriverObj(released, TRUE, FALSE));
    EXPECT_EQ(ending.objects, std::vector{released});

    object = EngCreateDriverObj(&ending, OnEnd, nullptr);
    ASSERT_EQ(EngLockDriverObj(object), object);
    EXPECT_EQ(object->pvObj, &ending);
    // OnEnd will answer FALSE for this object, and still nothing of it may be left after the
    // process has ended.
    object->pvObj = nullptr;
    EngUnlockDriverObj(object);
    // Set only now, so the callbacks above skip the check and those at the end of the process make
    // it.
    ending.user = EngAllocUserMem(10000, 0x4C565144);
  }
  // The tag is shown by its bytes, lowest first: 0x44, 0x51, 0x56 and 0x4C read DQVL.
  EXPECT_EQ(books.Left(), "mapped event\ndriver object\nuser memory DQVL, 10000 bytes\n");

  ending.objects.clear();
  ending.processes.clear();
  other.End();
  EXPECT_TRUE(ending.objects.empty());
  process.End();
  EXPECT_EQ(ending.objects, (std::vector{mapping, object}));
  // The scope of InProcess is over here, so the engine itself has to make the ending process
  // current for its callbacks.
  EXPECT_EQ(ending.processes, std::vector<HANDLE>(2, reinterpret_cast<HANDLE>(process.Id())));
  EXPECT_EQ(books.Left(), "");
}

// A device that writes its answer whatever its status is, and spoils its input afterwards. A
// caller that hands it the real buffers would be found out by both.
struct EchoDevice : DEVICE_OBJECT {
  DWORD status = 0;
  static DWORD DDICALL Answer(DEVICE_OBJECT* device, DWORD, PVOID in, DWORD inBytes, PVOID out, DWORD,
                              DWORD* returned) {
    std::memcpy(out, in, inBytes);
    static_cast<char*>(in)[0] = '-';
    *returned = inBytes;
    return static_cast<EchoDevice*>(device)->status;
  }
  EchoDevice() : DEVICE_OBJECT{Answer} {}
};

TEST(DeviceRequests, AnswersArriveOnlyOnSuccess) {
  EchoDevice device;
  char in[4] = "new", out[8] = "old old";
  DWORD returned = 0;
  device.status = 1;
  EXPECT_EQ(EngDeviceIoControl(&device, 1, in, 3, out, 8, &returned), 1u);
  EXPECT_STREQ(out, "old old");
  device.status = 0;
  // Answer stores through returned without a check, so the engine has to pass a place of its own
  // when the driver gives none. Three bytes come back, without a terminator, which turns "old old"
  // into "new old".
  EXPECT_EQ(EngDeviceIoControl(&device, 1, in, 3, out, 8, nullptr), 0u);
  EXPECT_STREQ(out, "new old");
  EXPECT_STREQ(in, "new");
}

TEST(Books, TheChosenAllocationIsRefused) {
  const host::Books books;
  // Counts from this call: the memory succeeds, the event is refused and the next memory succeeds
  // again. The refused one is counted as asked too, which makes three.
  host::RefuseAllocation(2);
  PVOID first = EngAllocMem(FL_ZERO_MEMORY, 100, 0);
  PEVENT event;
  EXPECT_FALSE(EngCreateEvent(&event));
  PVOID third = EngAllocMem(0, 100, 0);
  ASSERT_TRUE(first && third);
  EXPECT_EQ(host::AllocationsAsked(), 3u);
  host::RefuseAllocation(0);
  EXPECT_EQ(books.Count(host::Lent::Memory), 2u);
  EngFreeMem(first);
  EngFreeMem(third);
  EXPECT_EQ(books.Left(), "");
}

TEST(VideoHeap, RangesAreAlignedApartAndInside) {
  // The end is the last byte inside. With steps of 0x1000 the start 0x1004 rounds up to 0x2000, so
  // the places are 0x2000, 0x3000 and 0x4000. The second request is one byte larger than a step
  // and reaches into 0x4000, hence nothing is left for the third until 0x2000 is freed.
  VIDEOMEMORY entry = {0, 0x1004, 0x4FFF, 0, 0, nullptr};
  host::VideoHeap heap(entry);
  SURFACEALIGNMENT alignment = {0x1000, 0, 0, 0};
  LONG pitch;
  EXPECT_EQ(HeapVidMemAllocAligned(&entry, 0x1000, 1, &alignment, &pitch), 0x2000u);
  EXPECT_EQ(HeapVidMemAllocAligned(&entry, 0x1001, 1, &alignment, &pitch), 0x3000u);
  EXPECT_EQ(HeapVidMemAllocAligned(&entry, 0x1000, 1, &alignment, &pitch), 0u);
  VidMemFree(entry.lpHeap, 0x2000);
  EXPECT_EQ(HeapVidMemAllocAligned(&entry, 0x1000, 1, &alignment, &pitch), 0x2000u);
  EXPECT_EQ(pitch, 0x1000);
}

}  // namespace
