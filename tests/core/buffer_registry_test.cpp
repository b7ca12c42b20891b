/*
 * Memory ranges are declared with device addresses, and lookups must lead from a device address
 * back to the matching byte. The fixture puts a registry on a bare adapter, holds the device lock
 * throughout and switches recording on. One test refuses each allocation in turn, and the last
 * looks for the shared block in a whole session, over two starts.
 */
#include "driver/core/buffer_registry.h"

#include <gtest/gtest.h>

#include <memory>

#include "driver/core/device_lock.h"
#include "driver/memory/resource.h"
#include "tests/session/session.h"

namespace {

class BufferRegistry : public testing::Test {
 protected:
  BufferRegistry() { adapter->registerMode = 1; }

  BOOL Declare(uint32_t offset, uint32_t deviceAddress, uint32_t size) {
    return DeclareBuffer(registry.get(), memory + offset, deviceAddress, size, MemoryKind::Bus);
  }
  uint8_t* Find(uint32_t deviceAddress) { return TranslateLinearAddress(registry.get(), deviceAddress); }

  // Members are destroyed from the bottom up: the lock goes first, then the registry, then the
  // adapter both depend on. The books come first so that they outlast them.
  const host::Books books;
  std::unique_ptr<CAdapter> adapter = std::make_unique<CAdapter>();
  std::unique_ptr<CBufferRegistry> registry{new CBufferRegistry(adapter.get())};
  CDevLockGuard lock{adapter.get()};
  uint8_t memory[0x4000];
};

TEST_F(BufferRegistry, FindsRangesOnEveryPageTheyTouch) {
  ASSERT_TRUE(Declare(0, 0x10800, 0x2000));
  // The first range ends at 0x12800, where this one starts, so page 0x12000 belongs to both.
  ASSERT_TRUE(Declare(0x2000, 0x12800, 0x100));
  for (uint32_t at : {0x10800u, 0x11000u, 0x127FFu}) EXPECT_EQ(Find(at), memory + at - 0x10800) << at;
  EXPECT_EQ(Find(0x12800), memory + 0x2000);
  for (uint32_t nothing : {0x107FFu, 0x12900u, 0x13000u, 0u}) EXPECT_EQ(Find(nothing), nullptr) << nothing;

  // The device addresses are free, but this memory is declared already.
  EXPECT_FALSE(Declare(0, 0x50000, 0x100));
  UndeclareBuffer(registry.get(), memory + 1);
  UndeclareBuffer(registry.get(), memory);
  EXPECT_EQ(Find(0x12000), nullptr);
  // Removing the first range must leave its neighbour on the shared page.
  EXPECT_EQ(Find(0x128FF), memory + 0x20FF);

  // The last page of all addresses.
  ASSERT_TRUE(Declare(0, 0xFFFFF800, 0x800));
  // The range ends at 2^32, which is 0 in 32 bits, so a plain comparison with its end would fail.
  EXPECT_EQ(Find(0xFFFFFFFF), memory + 0x7FF);
}

TEST_F(BufferRegistry, RecordsNothingWhileTheEngineFetches) {
  adapter->registerMode = 0;
  EXPECT_TRUE(Declare(0, 0x10000, 0x1000));
  EXPECT_EQ(Find(0x10000), nullptr);
  adapter->registerMode = 1;
  // The earlier declaration isn't made up for when the mode changes.
  EXPECT_EQ(Find(0x10000), nullptr);
}

TEST_F(BufferRegistry, ARefusedDeclarationLeavesNothing) {
  ASSERT_TRUE(Declare(0, 0x10000, 0x800));
  uint32_t refused = 0;
  for (;;) {
    // Fails the first allocation, then the second, and so on until the declaration gets through.
    // Refusal ends before the checks, which may allocate themselves.
    host::RefuseAllocation(refused + 1);
    BOOL declared = Declare(0x1000, 0x10800, 0x2000);
    host::RefuseAllocation(0);
    if (declared) break;
    ++refused;
    for (uint32_t at : {0x10800u, 0x11000u, 0x12000u}) EXPECT_EQ(Find(at), nullptr) << refused;
    // Shares page 0x10000 with the refused range and must survive its removal.
    EXPECT_EQ(Find(0x10000), memory);
  }
  EXPECT_GE(refused, 5u);
  registry.reset();
  EXPECT_EQ(books.Count(host::Lent::Memory), 0u);
}

// The interpreter writes serials into the block that driver and miniport share.
TEST(BufferRegistryModule, KnowsTheSharedBlockOnBoardsWithoutFetcher) {
  Session session;
  session.miniport.SetOption("System.BmDebugFlags", 4);
  // The second round shows that Unload leaves a state from which the driver can start again.
  for (int start = 0; start < 2; ++start) {
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0) && session.EnableHead(1));
    // The block must stay known while the other head is still enabled.
    session.DisableHead(0);
    MiniportShared& shared = session.miniport.Shared();
    EXPECT_EQ(
        TranslateLinearAddress(session.Adapter().bufferRegistry, shared.deviceAddress + sizeof(MiniportShared) - 1),
        reinterpret_cast<uint8_t*>(&shared + 1) - 1);
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

}  // namespace
