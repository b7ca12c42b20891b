#include "driver/core/fpu_area.h"

#include "tests/session/session.h"

TEST(FpuArea, ADeviceLivesWithoutABuffer) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  EXPECT_TRUE(session.Pdev()->fpuArea.buffer);
  session.miniport.RefuseRequest(1, kRequestAllocMemory);
  ASSERT_TRUE(session.EnableHead(1));
  EXPECT_FALSE(session.Pdev(1)->fpuArea.buffer);
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}
