/*
 * Follows the data that the devices of one board share: use counts, facts about the machine, and
 * the handles of heads. Sessions load the driver and enable heads, and the tests look at the
 * adapter before and after devices come and go. The last test fills a bare adapter by hand.
 */
#include "driver/core/shared_blocks.h"

#include "tests/session/session.h"

// A second device comes while another thread may hold the hardware and scratch memory for the first.
TEST(SharedBlocks, AttachKeepsWhatIsInUse) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  session.Pdev()->adapter->hardwareAccessCount = 1;
  session.Pdev()->adapter->arenaUsed = 64;
  ASSERT_TRUE(session.EnableHead(1));
  EXPECT_EQ(session.Adapter().hardwareAccessCount, 1u);
  EXPECT_EQ(session.Adapter().arenaUsed, 64u);
  // Taken back before the session ends, as nobody really holds the hardware.
  session.Pdev()->adapter->hardwareAccessCount = 0;
}

TEST(SharedBlocks, TellTheMiniportAboutTheMachine) {
  for (uint32_t processors : {2, 1}) {
    // The machine is shared by the whole process, and the loop leaves it at one processor.
    host::machine.processors = processors;
    Session session;
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0));
    EXPECT_EQ(session.miniport.Shared().multiprocessor, processors - 1);
    EXPECT_NE(session.miniport.Shared().attachWord, 0u);
  }
}

// At a change of modes the engine makes a head's next device before the last one goes.
TEST(SharedBlocks, AHeadKeepsItsHandleUntilItsLastDevice) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  ASSERT_TRUE(session.EnableHead(1));
  CAdapter* adapter = session.Pdev()->adapter;
  {
    // A second device on head 0's handle. Declared in this scope, it goes before the check that
    // the handle is gone.
    host::Display next(*session.driver, session.miniport.Device(0));
    ASSERT_TRUE(next.EnablePdev(host::Mode(800, 600, 16)));
    session.DisableHead(0);
    ASSERT_NE(HeadHandleForIndex(adapter, 0), nullptr);
    // The session's own device is gone by now, so the handle stays on account of the new one.
    EXPECT_EQ(*HeadHandleForIndex(adapter, 0), session.miniport.Device(0));

    EXPECT_EQ(FindPdevByHead(adapter, 0), nullptr);  // not enabled yet
    PdevOf(next.Pdev())->enabled = 1;
    EXPECT_EQ(FindPdevByHead(adapter, 0), PdevOf(next.Pdev()));
    EXPECT_EQ(FindPdevByHead(adapter, 1), nullptr);
    // Undone by hand, since the flag was set by hand and not by enabling the device.
    PdevOf(next.Pdev())->enabled = 0;
  }
  EXPECT_EQ(HeadHandleForIndex(adapter, 0), nullptr);
  EXPECT_EQ(*HeadHandleForIndex(adapter, kAnyHead), session.miniport.Device(1));
}

TEST(SharedBlocks, HandlesOfHeads) {
  CAdapter adapter = {};
  EXPECT_EQ(HeadHandleForIndex(nullptr, 0), nullptr);
  EXPECT_EQ(HeadHandleForIndex(&adapter, kAnyHead), nullptr);
  // Filled from the back, so that finding 2 shows that the lowest filled entry wins, not the first
  // one filled.
  adapter.headHandles[3] = &adapter.headHandleValues[3];
  adapter.headHandles[2] = &adapter.headHandleValues[2];
  EXPECT_EQ(HeadHandleForIndex(&adapter, 2), nullptr);  // only the first two can be asked for
  EXPECT_EQ(HeadHandleForIndex(&adapter, kAnyHead), &adapter.headHandleValues[2]);
  const uint32_t codes[] = {HeadIndexToCode(0), HeadIndexToCode(1), HeadIndexToCode(2), HeadIndexToCode(3)};
  EXPECT_TRUE(codes[0] == 0 && codes[1] == 1 && codes[2] == 0 && codes[3] == 2);
}
