/*
 * Fills 8 x 8 squares of a desktop with colour patterns loaded through the driver's pattern
 * channel, and reads the pixels back from the board. A pattern takes its serial from the channel
 * and is loaded when that serial isn't the loaded one; the fixture then writes the drawing packets
 * into the command ring itself. Enable has to come first, as it builds the session and sets the
 * device and channel pointers that the other helpers use.
 */
#include "driver/draw2d/engine_channels.h"

#include <cstring>
#include <random>

#include "driver/draw2d/device2d.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/realized_brush.h"
#include "driver/draw2d/surface_bind.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/ring/command_buffer.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

class ColourBrushes : public testing::Test {
 protected:
  void Enable(uint32_t bits, uint32_t debugFlags = 0) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{340, 50, 60}};
    session.emplace(profile);
    session->miniport.SetOption("System.MmDebugFlags", debugFlags);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);  // no operation waits for its own end
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(340, 50, bits)) &&
                session->heads[0]->EnableSurface());
    pdev = session->Pdev();
    channel = pdev->draw2d->patterns;
  }

  struct Pattern {
    alignas(ColourBrush) uint8_t room[sizeof(ColourBrush)] = {};
    ColourBrush& Brush() { return *reinterpret_cast<ColourBrush*>(room); }
  };
  Pattern Make() {
    Pattern made;
    made.Brush().serial = channel->NextSerial();
    for (uint32_t& word : made.Brush().pixels) word = random();
    return made;
  }

  // Fills the n-th 8 x 8 pixels of the desktop.
  BOOL Fill(Pattern& pattern, uint32_t n) {
    C2dOperation operation(pdev);
    // A load that fails returns before any drawing packet is written, so the square keeps its old
    // pixels.
    if (pattern.Brush().serial != channel->loadedSerial && !EngineChannelLoadPattern(channel, &pattern.Brush()))
      return FALSE;
    CDevSurface* desktop = &pdev->draw2d->primary;
    // The control word below names the desktop by its targetSlot, so the desktop is bound first.
    BindTarget(desktop);
    CPrimaryDmaBuffer* ring = pdev->commandRing;
    ring->Emit<kPktSurface3, kPktSurface3 + 1, kPktSource>(channel->EngineAddress(), channel->layout.widthFormat, 0);
    constexpr uint32_t kFill = 0xC0 | kControlColourPattern | 3 << kControlSourceShift;
    ring->Emit<kPktControl, kPktColour, kPktDestination, kPktDraw>(kFill | desktop->targetSlot, 0, Place(n), 0x80008);
    ring->MarkedKick();
    return TRUE;
  }
  void ExpectFilled(Pattern& pattern, uint32_t n) {
    const CDevSurface& desktop = pdev->draw2d->primary;
    const SurfaceLayout& layout = desktop.layout;
    const std::vector<uint32_t> shown = session->board.ReadPixels(
        {desktop.EngineAddress(), layout.widthFormat, layout.heightDepth}, Place(n) & 0xFFFF, Place(n) >> 16, 8, 8);
    // The pattern is packed at the desktop's depth, while ReadPixels gives a word for each pixel:
    // at 16 bits, pixel 10 is compared with bytes 20 and 21.
    const auto* expected = reinterpret_cast<const uint8_t*>(pattern.Brush().pixels);
    for (uint32_t i = 0; i < 64; ++i)
      ASSERT_EQ(std::memcmp(&shown[i], expected + i * pdev->bytesPerPixel, pdev->bytesPerPixel), 0) << n << ": " << i;
  }
  // Row in the upper half, column in the lower, 40 squares to a row: square 70 is at x 240, y 8.
  static uint32_t Place(uint32_t n) { return n / 40 * 8 << 16 | n % 40 * 8; }

  std::optional<Session> session;
  std::mt19937 random{5 + Given("SEED")};
  CPdev* pdev = nullptr;
  CEngineChannelB* channel = nullptr;
};

}  // namespace

// More than there are cells, with the board behind.
TEST_F(ColourBrushes, ManyInARowAllShow) {
  for (uint32_t bits : {8u, 16u, 32u}) {
    for (uint32_t debugFlags : {0u, 1u}) {  // 1: no window for the CPU
      SCOPED_TRACE(testing::Message() << bits << " bits, " << debugFlags);
      ASSERT_NO_FATAL_FAILURE(Enable(bits, debugFlags));
      std::vector<Pattern> patterns(70);
      for (uint32_t i = 0; i < patterns.size(); ++i) {
        patterns[i] = Make();
        ASSERT_TRUE(Fill(patterns[i], i));
      }
      // Number 69 was loaded last, so number 3 has to be loaded a second time.
      ASSERT_TRUE(Fill(patterns[3], 70));
      ExpectFilled(patterns[3], 70);
      // Read only after all the fills, so that a cell overwritten too early shows as a wrong
      // square.
      for (uint32_t i = 0; i < patterns.size(); ++i) ExpectFilled(patterns[i], i);
    }
  }
}

TEST_F(ColourBrushes, AreLoadedAnewAfterARefusalOrAnotherMode) {
  ASSERT_NO_FATAL_FAILURE(Enable(32, 1));
  Pattern first = Make(), second = Make();
  ASSERT_TRUE(Fill(first, 0));
  host::RefuseAllocation(1);
  EXPECT_FALSE(Fill(second, 1));
  host::RefuseAllocation(0);
  // Had the refused load left its serial behind as the loaded one, this fill would skip the load
  // and show the first pattern.
  ASSERT_TRUE(Fill(second, 1));
  ExpectFilled(second, 1);

  ASSERT_TRUE(session->driver->DrvAssertMode(HandleOf(pdev), FALSE));
  // This pattern was the loaded one, so the fill can fail only if the channel has forgotten its
  // serial.
  EXPECT_FALSE(Fill(second, 2));
  ASSERT_TRUE(session->driver->DrvAssertMode(HandleOf(pdev), TRUE));
  ASSERT_TRUE(Fill(second, 2));
  ExpectFilled(second, 2);
}

// The memory's last owner still has drawing under way.
TEST_F(ColourBrushes, WaitForTheirMemory) {
  ASSERT_NO_FATAL_FAILURE(Enable(32));
  CDevLockGuard lock(pdev);
  EngineBuffersModeChange(pdev, FALSE);
  EngineChannelsModeChange(pdev, FALSE);
  constexpr uint32_t kBytes = 1 << 20;
  CDevSurface other;
  // With the channel's own request, only larger, the surface is meant to get the memory that the
  // channel has just given up.
  other.request = channel->request;
  other.request.size = kBytes;
  ASSERT_TRUE(other.AllocateMemory(pdev->vidMem->layout));
  const uint32_t address = other.EngineAddress();
  pdev->commandRing->Emit<kPktSurface3, kPktSurface3 + 1>(address, channel->layout.widthFormat);
  pdev->commandRing->Emit<kPktControl, kPktColour, kPktDestination, kPktDraw>(0xCC0, 0x123456, 0, 4000 << 16 | 32);
  pdev->commandRing->Kick();
  // Set by hand, as the packets above went straight to the ring, and before FreeMemory gives the
  // block away.
  other.block->lastUse = kUnfencedUse;
  other.FreeMemory();

  EngineBuffersModeChange(pdev, TRUE);
  EngineChannelsModeChange(pdev, TRUE);
  // The channel has to lie within the 512000 bytes that the long fill covers, or the test would
  // prove nothing.
  ASSERT_LT(channel->EngineAddress() - address, 4000u * 128);
  Pattern pattern = Make();
  ASSERT_TRUE(Fill(pattern, 0));
  ExpectFilled(pattern, 0);
}
