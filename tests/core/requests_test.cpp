/*
 * Writes and reads parameters and allocates memory through a session's miniport, and refuses
 * single requests to see the fallbacks: 0 for a parameter, null for memory.
 */
#include "driver/core/requests.h"

#include "tests/session/session.h"

TEST(Requests, ParametersOfBoardAndHeads) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  CPdev* pdev = session.Pdev();
  MiniportSetParam(pdev, 200, 7);
  MiniportSetHeadParam(pdev, 200, 1, 8);
  EXPECT_EQ(MiniportGetParam(pdev, 200), 7u);
  EXPECT_EQ(MiniportGetHeadParam(pdev, 200, 1), 8u);
  session.miniport.RefuseRequest(1);
  EXPECT_EQ(MiniportGetParam(pdev, 200), 0u);

  void* memory = MiniportAllocMemory(pdev, 100);
  EXPECT_NE(memory, nullptr);
  EXPECT_TRUE(MiniportFreeMemory(pdev, memory));
  session.miniport.RefuseRequest(1);
  EXPECT_EQ(MiniportAllocMemory(pdev, 100), nullptr);

  // A head that isn't there takes no requests.
  uint32_t input = 0, output = 5;
  // The 5 must survive, as nothing is written when the call fails.
  EXPECT_FALSE(MiniportGetHeadDword(nullptr, &input, &output));
  EXPECT_EQ(output, 5u);
}
