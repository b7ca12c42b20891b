#include "driver/core/shared_blocks.h"

#include "tests/session/session.h"

// A second device attaches while another thread may hold the hardware for the first.
TEST(SharedBlocks, AttachKeepsARunningHold) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  session.Pdev()->adapter->hardwareAccessCount = 1;
  ASSERT_TRUE(session.EnableHead(1));
  EXPECT_EQ(session.Adapter().hardwareAccessCount, 1u);
  session.Pdev()->adapter->hardwareAccessCount = 0;
}

TEST(SharedBlocks, HandlesOfHeads) {
  CAdapter adapter = {};
  EXPECT_EQ(HeadHandleForIndex(nullptr, 0), nullptr);
  EXPECT_EQ(HeadHandleForIndex(&adapter, kAnyHead), nullptr);
  adapter.headHandles[3] = &adapter.headHandleValues[3];
  adapter.headHandles[2] = &adapter.headHandleValues[2];
  EXPECT_EQ(HeadHandleForIndex(&adapter, 2), nullptr);  // only the first two can be asked for
  EXPECT_EQ(HeadHandleForIndex(&adapter, kAnyHead), &adapter.headHandleValues[2]);
  const uint32_t codes[] = {HeadIndexToCode(0), HeadIndexToCode(1), HeadIndexToCode(2), HeadIndexToCode(3)};
  EXPECT_TRUE(codes[0] == 0 && codes[1] == 1 && codes[2] == 0 && codes[3] == 2);
}
