/*
 * Stores a colour block full of wild values through ColorAdjustSet, reads it back with
 * ColorAdjustGet and checks that each field was brought into its range. A listener on the pdev's
 * notify list shows which event a successful store raises. Refused kinds and a failed miniport
 * request must raise none.
 */
#include "driver/display/colour_adjust.h"

#include "driver/core/device_lock.h"
#include "driver/core/notify.h"
#include "driver/core/requests.h"
#include <cstring>

#include "tests/session/session.h"

TEST(ColourAdjust, KeepsValuesInTheirRangesAndTellsWhoAsked) {
  Session session;
  ASSERT_TRUE(session.Load() && session.EnableHead(0));
  CPdev* pdev = session.Pdev();
  CDevLockGuard lock(pdev);
  CNotifyList list(kHandleMappedEvent, NotifyMatch::Both, 0);
  CNotifyList* before = pdev->notifyList;
  pdev->notifyList = &list;
  struct Told { uint32_t events; ColorAdjustBlock block; } told = {};
  const NotifyDataCallback listen = [](uint32_t events, const void* data, void* context) {
    *static_cast<Told*>(context) = {events, *static_cast<const ColorAdjustBlock*>(data)};
  };
  ASSERT_TRUE(NotifyRegister(&list, 512 | 1024 | 2048 | 4096, listen, &told));

  const ColorAdjustBlock wild = {26, 12000, 7, -1, 0, -200, 30000, 99};
  EXPECT_TRUE(ColorAdjustSet(pdev, 3, wild));
  EXPECT_EQ(told.events, 2048u);
  EXPECT_EQ(told.block.brightness, 12000) << "as it was given";
  ColorAdjustBlock block;
  EXPECT_TRUE(ColorAdjustGet(pdev, 3, &block));
  // Numbers beyond a limit take that limit: 12000 becomes 10000 and -200 becomes -180.
  const ColorAdjustBlock expected = {25, 10000, 1, 0, 1, -180, 20000, 0};
  EXPECT_EQ(memcmp(&block, &expected, sizeof(block)), 0);
  // Kinds are stored apart, so kind 2 is still neutral after the store to kind 3.
  EXPECT_TRUE(ColorAdjustGet(pdev, 2, &block));
  EXPECT_EQ(memcmp(&block, &kNeutralColours, sizeof(block)), 0);

  told = {};
  session.miniport.ForgetRequests();
  for (uint32_t kind : {0u, 5u}) {
    EXPECT_FALSE(ColorAdjustSet(pdev, kind, wild));
    EXPECT_FALSE(ColorAdjustGet(pdev, kind, &block));
  }
  EXPECT_EQ(session.miniport.Requests(), 0u);
  session.miniport.AlterReply(kRequestSetColorAdjust, [](host::Reply& reply) { reply.bytes.assign(4, 0); });
  EXPECT_FALSE(ColorAdjustSet(pdev, 1, wild));
  EXPECT_EQ(told.events, 0u);
  NotifyUnregister(&list, kNotifyEvents, listen, &told);
  // The list lives in this stack frame, so the pdev needs its former list back before the test
  // returns.
  pdev->notifyList = before;
}
