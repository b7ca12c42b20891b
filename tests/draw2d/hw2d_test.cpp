// Drawing takes turns with the scaler at the engine's semaphore.
#include "driver/draw2d/hw2d.h"

#include "driver/ring/command_buffer.h"
#include "tests/session/surfaces.h"

namespace {

class Hw2dTest : public testing::Test {
 protected:
  void SetUp() override {
    // The semaphore starts free and the engine in 2D, so an operation has only the semaphore to
    // take.
    scaler->semaphore = scaler->semaphoreOwner = 0;
    pdev->shared->activeScaler = scaler.get();
    pdev->shared->engineMode = kEngineMode2d;
    pdev->context2d.flags = pdev->context2d.operationFlags = kScalerShares;
  }
  void TearDown() override {
    // The scaler is destroyed before the session, as members go in reverse order, so the shared
    // pointer to it has to be cleared first.
    pdev->shared->activeScaler = nullptr;
    pdev->context2d.flags = kDisabled2d;
    pdev->context2d.operationFlags = 0;
  }

  SurfaceSession session{host::PlainProfile()};
  CPdev* pdev = session.pdev;
  std::unique_ptr<ScalerObject> scaler = std::make_unique<ScalerObject>();
};

}  // namespace

TEST_F(Hw2dTest, TheOutermostOperationHoldsTheSemaphore) {
  ASSERT_EQ(pdev->engineOwner, 4u);
  {
    C2dOperation outer(pdev);
    { C2dOperation inner(pdev); }
    // The inner operation has ended, but must not have released what the outer one holds.
    EXPECT_EQ(scaler->semaphore, 1u);
    EXPECT_EQ(scaler->semaphoreOwner, 4u);
    C2dOperation part(pdev, FALSE);
  }
  EXPECT_EQ(scaler->semaphore, 0u);
  EXPECT_EQ(scaler->semaphoreOwner, 0u);
  EXPECT_EQ(pdev->adapter->lockDepth, 1u);  // the session's
}

// The scaler works for a head under the same number as the head's drawing.
TEST_F(Hw2dTest, WhatSomebodyElseTookStaysTaken) {
  for (const uint32_t owner : {4u, 5u}) {
    ASSERT_TRUE(Hw2dSemAcquire(scaler.get(), owner));
    { C2dOperation operation(pdev); }
    // With owner 4 the semaphore carries the operation's own number, so the number alone can't
    // tell it whether the release is its to make.
    EXPECT_EQ(scaler->semaphore, 1u) << owner;
    EXPECT_EQ(scaler->semaphoreOwner, owner);
    Hw2dSemRelease(scaler.get());
  }
}

TEST_F(Hw2dTest, TheEngineComesBackTo2dWhenOthersHadIt) {
  for (const uint32_t flag : {uint32_t{kReturnFromOthers}, uint32_t{kScalerShares}}) {
    SCOPED_TRACE(flag);
    const uint32_t* write = pdev->commandRing->write;
    pdev->context2d.flags = flag;
    { C2dOperation operation(pdev); }
    // With the engine already in 2D, nothing may be written to the ring.
    EXPECT_EQ(pdev->commandRing->write, write);
    pdev->shared->engineMode = kEngineMode3d;
    { C2dOperation operation(pdev); }
    EXPECT_EQ(pdev->shared->engineMode, uint32_t{kEngineMode2d});
  }

  pdev->shared->engineMode = kEngineMode3d;
  // kScalerShares is still set from the loop's last round; kDisabled2d has to outweigh it and
  // leave the engine in 3D.
  pdev->context2d.flags |= kDisabled2d;
  { C2dOperation operation(pdev); }
  EXPECT_EQ(pdev->shared->engineMode, uint32_t{kEngineMode3d});
  pdev->shared->engineMode = kEngineMode2d;
}
