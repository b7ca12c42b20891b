#include "driver/draw2d/surface_bind.h"

#include "driver/state/engine_users.h"
#include "driver/ring/command_buffer.h"
#include "tests/session/surfaces.h"

namespace {

class SurfaceBindTest : public testing::Test {
 protected:
  void SetUp() override {
    const SIZEL size = {60, 64};
    for (CDevSurface* surface : {&a, &b, &c}) ASSERT_TRUE(DevSurfaceAllocate(surface, session.pdev, &size, FALSE));
  }
  void TearDown() override {
    for (CDevSurface* surface : {&a, &b, &c}) SurfReleaseResources(surface);
  }
  uint32_t Register(uint32_t index) {
    session.pdev->commandRing->Kick();
    session.session.board.Run();
    return session.session.board.PacketRegister(index);
  }

  SurfaceSession session{host::PlainProfile()};
  CSurfaceBindRing* ring = session.pdev->adapter->bindRing;
  CDevSurface a, b, c;
};

}  // namespace

TEST_F(SurfaceBindTest, TargetsTakeTurnsAndLeaveWithAFence) {
  BindTarget(&a);
  BindTarget(&b);
  EXPECT_EQ(a.targetSlot, 0u);
  EXPECT_EQ(b.targetSlot, 0x400u);
  EXPECT_EQ(a.block->lastUse, kUnfencedUse);
  BindTarget(&c);
  EXPECT_EQ(a.targetSlot, CDevSurface::kNoSlot);
  EXPECT_EQ(a.flags & kDevTarget, 0u);
  EXPECT_EQ(a.block->lastUse, session.pdev->shared->fenceSerial);
  EXPECT_EQ(Register(kPktSurface0), c.EngineAddress());
  EXPECT_EQ(Register(kPktSurface0 + 1), 0x30030040u);
  EXPECT_EQ(Register(kPktSurface1), b.EngineAddress());
  // The fence that took its place in the ring is the one that memory waits for.
  EXPECT_FALSE(GpuResourceBusy(&a));

  // Somebody asks whether a bound surface is in use. The next drawing on it must not pass as done.
  session.session.board.Run();
  EXPECT_TRUE(GpuResourceBusy(&b));
  BindTarget(&b);
  EXPECT_EQ(b.block->lastUse, kUnfencedUse);
}

TEST_F(SurfaceBindTest, SourcesLieInTheFirstSlot) {
  BindTarget(&a);
  BindTarget(&b);
  c.flags |= kDevZero;
  BindSource(&c);
  EXPECT_EQ(c.flags & (kDevSource | kDevZero), uint32_t{kDevSource});
  EXPECT_EQ(Register(kPktSurface0 + 1), 0x32020040u);  // as the 3D engine calls the format
  BindTarget(&c);  // copies inside one surface
  EXPECT_EQ(c.targetSlot, 0x400u);
  EXPECT_EQ(b.flags & kDevTarget, 0u);
  BindSource(&a);
  EXPECT_EQ(c.flags & (kDevSource | kDevTarget), uint32_t{kDevTarget});
}

// A slot must not keep a surface whose memory somebody else may have by now.
TEST_F(SurfaceBindTest, MemoryThatGoesLeavesItsSlot) {
  BindTarget(&a);
  BindSource(&b);
  a.FreeMemory();
  EXPECT_TRUE(a.OnEvict());
  b.FreeMemory();
  EXPECT_EQ(ring->slots[0].surface, nullptr);
  EXPECT_EQ(ring->slots[1].surface, nullptr);
  EXPECT_EQ((a.flags | b.flags) & (kDevTarget | kDevSource), 0u);
  BindTarget(&c);
  SurfaceBindRingReset(session.pdev->adapter);
  EXPECT_EQ(c.flags & kDevTarget, 0u);
}
