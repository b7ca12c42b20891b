#include "driver/draw2d/work_buffer.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <random>

#include "driver/draw2d/device2d.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/realized_brush.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/draw2d/surface_bind.h"
#include "driver/ring/command_buffer.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

class WorkBuffers : public testing::Test {
 protected:
  void Start(uint32_t bits, uint32_t secondBytes, uint32_t chipWord = 1) {
    host::BoardProfile profile = host::PlainProfile(1, chipWord);
    profile.board.secondBytes = secondBytes;
    profile.miniport.modes = {{340, 50, 60}};
    session.emplace(profile);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);  // no operation waits for its own end
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(340, 50, bits)) &&
                session->heads[0]->EnableSurface());
    pdev = session->Pdev();
    images = pdev->draw2d->workImages;
  }

  std::optional<Session> session;
  CPdev* pdev = nullptr;
  CEngineChannelC** images = nullptr;
};

}  // namespace

// Colour tables fill a ring several times, with the board behind. Each has to arrive whole.
TEST_F(WorkBuffers, ColourTablesArriveWhole) {
  constexpr uint32_t kTables = 60, kAcross = 32, kDown = 8, kInARow = 10;
  for (const uint32_t secondBytes : {0u, 64u << 20}) {
    for (const uint32_t bits : {8u, 16u, 32u}) {
      SCOPED_TRACE(testing::Message() << bits << " bits, second memory " << secondBytes);
      ASSERT_NO_FATAL_FAILURE(Start(bits, secondBytes));
      CEngineChannelA* channel = pdev->draw2d->colours;
      for (CEngineChannelC* image : {images[0], images[1]}) {  // room for sixteen
        CWorkBuffer2d* ring = image->buffer;
        ring->size = 16 * 256 * bits / 8;
        ring->records[ring->page ^ 1][0] = {ring->size, 0};
      }
      std::mt19937 random(9 + Given("SEED"));
      std::vector<std::vector<ULONG>> tables;
      XLATEOBJ table = {};
      table.flXlate = XO_TABLE;
      CDevSurface& desktop = pdev->draw2d->primary;
      const auto place = [](uint32_t i) { return POINTL{LONG(i % kInARow * kAcross), LONG(i / kInARow * kDown)}; };
      for (uint32_t i = 0; i < kTables; ++i) {
        std::vector<ULONG>& colours = tables.emplace_back(i % 7 ? 256 : 33);
        for (ULONG& colour : colours) colour = random();
        table.iUniq = i + 1;
        table.cEntries = colours.size();
        table.pulXlate = colours.data();
        C2dOperation operation(pdev);
        ASSERT_TRUE(EngineChannelLoadBitmap(channel, &table));
        // The next one replaces it: the desktop keeps a picture.
        BindTarget(&desktop);
        constexpr uint32_t kCopy = kOperationCopy | 0xC << kControlMixShift | 2 << kControlSourceShift;
        pdev->commandRing->Emit<kPktControl, kPktSource, kPktDestination, kPktDraw>(
            kCopy | desktop.targetSlot, 0, place(i).y << 16 | place(i).x, kDown << 16 | kAcross);
      }
      pdev->commandRing->Kick();
      for (uint32_t i = 0; i < kTables; ++i) {
        const std::vector<uint32_t> arrived =
            session->board.ReadPixels({desktop.EngineAddress(), desktop.layout.widthFormat, desktop.layout.heightDepth},
                                      place(i).x, place(i).y, kAcross, kDown);
        for (uint32_t k = 0; k < tables[i].size(); ++k)
          ASSERT_EQ(std::memcmp(&arrived[k], &tables[i][k], bits / 8), 0) << i << ": " << k;
      }

      const auto isWritten = [&] {
        C2dOperation operation(pdev);
        const uint32_t* write = pdev->commandRing->write;
        EXPECT_TRUE(EngineChannelLoadBitmap(channel, &table));
        return pdev->commandRing->write != write;
      };
      EXPECT_FALSE(isWritten()) << "loaded already";
      ASSERT_TRUE(session->heads[0]->AssertMode(false) && session->heads[0]->AssertMode(true));
      EXPECT_TRUE(isWritten()) << "its memory was lost";
      C2dOperation operation(pdev);
      table.iUniq = 0;
      table.cEntries = 257;
      EXPECT_FALSE(EngineChannelLoadBitmap(channel, &table));
    }
  }
}

TEST_F(WorkBuffers, WaitForWhoeverHasTheirBytes) {
  ASSERT_NO_FATAL_FAILURE(Start(32, 0));
  CDevLockGuard lock(pdev);
  CWorkBuffer2d* ring = images[0]->buffer;
  ASSERT_TRUE(ring->block);
  EXPECT_FALSE(WorkRingReserve(ring, ring->size + 1));
  const uint32_t quarter = ring->size / 4;
  for (uint32_t i = 1; i <= 4; ++i) {
    ASSERT_TRUE(WorkRingReserve(ring, quarter));
    EXPECT_EQ(ring->last->start, (i - 1) * quarter);
    EXPECT_EQ(ring->retireFence, 0u);
    ring->last->fence = 8 * i;
  }
  ASSERT_TRUE(WorkRingReserve(ring, quarter / 2));
  EXPECT_EQ(ring->last->start, 0u);
  EXPECT_EQ(ring->retireFence, 8u);
  ring->last->fence = 40;
  ASSERT_TRUE(WorkRingReserve(ring, quarter));
  EXPECT_EQ(ring->retireFence, 16u);
  ring->last->fence = 48;
  // More pieces than a turn can record.
  for (uint32_t i = 0; i < 2000; ++i) ASSERT_TRUE(WorkRingReserve(ring, 16));
  EXPECT_EQ(ring->retireFence, 48u);
}

// Brushes and colour tables are still on their way when the device gives up their memory, and others write there at
// once.
TEST_F(WorkBuffers, LeaveTheirMemoryWhenTheBoardIsDoneWithIt) {
  constexpr uint32_t kBytes = 32;  // at the start, where a row of the brush goes, and the first colours
  for (const uint32_t secondBytes : {0u, 64u << 20}) {
    ASSERT_NO_FATAL_FAILURE(Start(32, secondBytes));
    std::vector<ULONG> colours(256, 0x123456);
    XLATEOBJ table = {};
    table.flXlate = XO_TABLE;
    table.pulXlate = colours.data();
    table.cEntries = 256;
    alignas(ColourBrush) uint8_t room[sizeof(ColourBrush)] = {};
    auto& brush = *reinterpret_cast<ColourBrush*>(room);
    Device2d* device = pdev->draw2d;
    CEngineMemory* const ring = images[secondBytes != 0]->buffer;
    for (CEngineMemory* memory :
         {ring, static_cast<CEngineMemory*>(device->patterns), static_cast<CEngineMemory*>(device->colours)}) {
      SCOPED_TRACE(testing::Message() << "second memory " << secondBytes << ", " << memory->request.size << " bytes");
      C2dOperation operation(pdev);
      ++table.iUniq;
      brush.serial = device->patterns->NextSerial();
      ASSERT_TRUE(EngineChannelLoadBitmap(device->colours, &table));
      ASSERT_TRUE(EngineChannelLoadPattern(device->patterns, &brush));
      const uint32_t address = memory->EngineAddress();
      memory->FreeMemory();
      std::vector<std::unique_ptr<CDevSurface>> others;
      do {
        others.push_back(std::make_unique<CDevSurface>());
        others.back()->request = memory->request;
      } while (others.back()->AllocateMemory(pdev->vidMem->layout) && others.back()->EngineAddress() != address);
      CDevSurface& next = *others.back();
      EXPECT_TRUE(next.block) << "nobody got the memory";
      const auto look = [&](auto visit) {
        uint8_t* pixels = SurfaceGetAddress(&next, nullptr, TRUE, kViewAccessBoth);
        ASSERT_TRUE(pixels);
        visit(pixels);
        DevSurfaceUnmap(&next);
      };
      look([](uint8_t* pixels) { std::fill_n(pixels, kBytes, 0x55); });
      session->board.Run();
      look([&](const uint8_t* pixels) { EXPECT_EQ(std::count(pixels, pixels + kBytes, 0x55), kBytes); });
      if (memory == ring) {
        const SurfaceLayout& layout = device->colours->layout;
        EXPECT_EQ(session->board.ReadPixels({device->colours->EngineAddress(), layout.widthFormat, layout.heightDepth},
                                            0, 0, 1, 1)[0],
                  0x123456u);
      }
      for (auto& other : others) other->FreeMemory();
      ASSERT_TRUE(memory->AllocateMemory(pdev->vidMem->layout));
    }
  }
}
