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

TEST(FpuArea, NestedUsersLeaveTheCallersStateAlone) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  CFpuSaveArea& area = session.Pdev()->fpuArea;
  uint16_t callers = 0x27F, changed = 0xF7F, now;
  asm volatile("fldcw %0" : : "m"(callers));
  {
    CFpuGuard outer(&area);
    EXPECT_TRUE(outer.IsSaved());
    {
      CFpuGuard inner(&area);
      EXPECT_EQ(area.saves, 2u);
    }
    asm volatile("fldcw %0" : : "m"(changed));
  }
  asm volatile("fnstcw %0\n\tfninit" : "=m"(now));
  EXPECT_EQ(now, callers);
  EXPECT_EQ(area.saves, 0u);
}
