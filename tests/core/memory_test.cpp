#include "driver/core/memory.h"

#include <gtest/gtest.h>
#include <sanitizer/asan_interface.h>

#include <cstring>
#include <set>
#include <thread>
#include <vector>

#include "driver/core/block_pool.h"
#include "host/engine/books.h"
#include "host/engine/process.h"

namespace {

struct Memory : testing::Test {
  Memory() { EXPECT_TRUE(SmallBlockHeapCreate()); }
  ~Memory() override { SmallBlockHeapDestroy(); }
};

}  // namespace

TEST_F(Memory, SizeClassesFrom3To128Bytes) {
  BOOL ok;
  CSmallBlockHeap heap(&ok, 2, 7);
  ASSERT_TRUE(ok);
  for (uint32_t bytes : {0u, 1u, 2u, 129u, 0x80000001u, 0xFFFFFFFFu}) EXPECT_EQ(heap.PoolFor(bytes), nullptr) << bytes;
  std::set<CBlockPool*> pools;
  for (uint32_t last = 4; last <= 128; last *= 2) {
    CBlockPool* pool = heap.PoolFor(last);
    EXPECT_EQ(heap.PoolFor(last / 2 + 1), pool);
    pools.insert(pool);
    void* block = pool->Allocate();
    EXPECT_EQ(heap.OwnerOf(block), pool);
    pool->Free(block);
  }
  EXPECT_EQ(pools.size(), 6u);
  EXPECT_EQ(heap.OwnerOf(&heap), nullptr);
}

TEST_F(Memory, ZeroedWhateverTheLastOwnerLeft) {
  for (uint32_t bytes : {1u, 3u, 4u, 5u, 8u, 9u, 16u, 20u, 33u, 100u, 127u, 128u, 129u, 5000u}) {
    void* memory = DevAlloc(bytes);
    memset(memory, 0xEE, bytes);
    DevFree(memory);
    auto* again = static_cast<uint8_t*>(DevAlloc(bytes));
    for (uint32_t i = 0; i < bytes; ++i) ASSERT_EQ(again[i], 0) << bytes;
    DevFree(again);
  }
  DevFree(nullptr);
}

TEST_F(Memory, PoolsGrowAndKeepBlocksApart) {
  constexpr uint32_t kBlocks = 10000;  // three chunks
  std::vector<uint32_t*> blocks;
  for (uint32_t i = 0; i < kBlocks; ++i) {
    blocks.push_back(static_cast<uint32_t*>(DevAlloc(12)));
    for (int word = 0; word < 3; ++word) blocks[i][word] = i;
  }
  for (uint32_t i = 0; i < kBlocks; ++i) {
    ASSERT_EQ(blocks[i][0], i);
    ASSERT_EQ(blocks[i][2], i);
    DevFree(blocks[i]);
  }
  EXPECT_EQ(DevAlloc(16), blocks.back());
}

#if defined(__SANITIZE_ADDRESS__)
TEST_F(Memory, BlocksOutsideTheirUseAreOutOfBounds) {
  auto* block = static_cast<char*>(DevAlloc(20));
  EXPECT_FALSE(__asan_address_is_poisoned(block + 19));
  EXPECT_TRUE(__asan_address_is_poisoned(block + 20));
  DevFree(block);
  EXPECT_TRUE(__asan_address_is_poisoned(block));
}
#endif

TEST_F(Memory, BoardsAllocateAtTheSameTime) {
  auto work = [](uint32_t mark) {
    uint32_t* held[16] = {};
    for (uint32_t i = 0; i < 40000; ++i) {
      uint32_t*& slot = held[i * 7 % 16];
      if (slot) {
        ASSERT_EQ(slot[0], mark);
        ASSERT_EQ(slot[3], mark);
        DevFree(slot);
      }
      slot = static_cast<uint32_t*>(DevAlloc(16));
      slot[0] = slot[3] = mark;
    }
    for (uint32_t* block : held) DevFree(block);
  };
  std::thread threads[] = {std::thread(work, 1), std::thread(work, 2), std::thread(work, 3)};
  for (auto& thread : threads) thread.join();
}

TEST(SmallBlockHeap, RefusedMemoryLeavesNothingBehind) {
  const host::Books books;
  uint32_t refused = 0;
  do {
    host::RefuseAllocation(++refused);
    if (SmallBlockHeapCreate()) break;
    EXPECT_EQ(books.Left(), "") << refused;
  } while (refused < 100);
  host::RefuseAllocation(0);
  EXPECT_EQ(refused, 1 + 6 * 3 + 1u);  // the heap, three things for each pool, and the first run that nothing refuses

  // A pool that can't grow leaves the request to the engine.
  std::vector<void*> blocks;
  for (int i = 0; i < 4096; ++i) blocks.push_back(DevAlloc(100));
  const host::Books later;
  host::RefuseAllocation(1);
  void* last = DevAlloc(100);
  EXPECT_EQ(later.Bytes(host::Lent::Memory), 100u);
  DevFree(last);
  for (void* block : blocks) DevFree(block);
  SmallBlockHeapDestroy();
  EXPECT_EQ(books.Left(), "");
}

TEST(UserMemory, ProbeWantsEveryPageWritable) {
  host::Process process;
  host::InProcess inside(process);
  auto* memory = static_cast<uint8_t*>(process.Allocate(3 * 4096));
  EXPECT_TRUE(ProbeUserBuffer(memory, 3 * 4096));
  EXPECT_FALSE(ProbeUserBuffer(memory, 3 * 4096 + 1));
  process.Protect(memory + 4096, 4096, host::Access::Read);
  EXPECT_TRUE(ProbeUserBuffer(memory + 1, 4095));
  EXPECT_FALSE(ProbeUserBuffer(memory + 1, 4096));
  EXPECT_FALSE(ProbeUserBuffer(memory + 1, 2 * 4096));

  uint8_t own[16];
  EXPECT_FALSE(ProbeUserBuffer(own, sizeof(own)));
  EXPECT_FALSE(ProbeUserBuffer(memory, 0));
  EXPECT_FALSE(ProbeUserBuffer(memory, 0xFFFFFFFF));
  EXPECT_FALSE(ProbeUserBuffer(nullptr, 16));
}

TEST(UserMemory, GuardIsComparedWithoutTrust) {
  host::Process process;
  host::InProcess inside(process);
  auto* guard = static_cast<uint8_t*>(process.Allocate(kGuardBytes));
  memcpy(guard, kUserMemoryGuard, kGuardBytes);
  EXPECT_TRUE(GuardCompare(guard, kUserMemoryGuard));
  EXPECT_FALSE(GuardCompare(guard + 1, kUserMemoryGuard));  // ends behind the page
  guard[15] ^= 1;
  EXPECT_FALSE(GuardCompare(guard, kUserMemoryGuard));
  EXPECT_FALSE(GuardCompare(nullptr, kUserMemoryGuard));
}
