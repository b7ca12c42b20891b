/*
 * Checks how a head that spans two outputs is split into regions and how each output's gamma ramps
 * get into the lookup tables in video memory. HeadLutSetSetup makes the tables once the transform
 * asks for them. HeadRegionBegin then brings their contents up to date and counts the regions that
 * a rectangle touches, and HeadRegionNext hands these out one by one with their tables. The tests
 * read the tables back from the board's memory, so they see what the engine would see.
 */
#include "driver/display/head_luts.h"

#include "driver/core/entries.h"
#include "driver/display/head_table.h"
#include "driver/draw2d/dev_surface.h"
#include "driver/ring/command_buffer.h"
#include "tests/session/surfaces.h"

namespace {

// Head 0 shows 2048 x 768 on outputs 0 and 2, side by side.
class HeadLutsTest : public testing::Test {
 protected:
  explicit HeadLutsTest(uint32_t chipWord = 0x0401) : session(host::PlainProfile(2, chipWord)) {
    MiniportShared& shared = session.session.miniport.Shared();
    // Cleared for all heads first, so that the two outputs set below are the only ones.
    for (HeadRecord& record : shared.headRecords) record.outputs = {};
    HeadRecord& record = shared.headRecords[0];
    record.mode.width = 2048;
    record.mode.height = 768;
    record.outputs.columns = 2;
    record.outputs.rows = 1;
    // Output 2 is in column 0 on pipe 3, output 0 in column 1 on pipe 1. Output, column and pipe
    // all differ, so a mix-up of them shows.
    record.outputs.outputs[2] = {1, 0, 0, 3, 0, 0};
    record.outputs.outputs[0] = {1, 1, 0, 1, 0, 0};
    // A head table is made only if the adapter has none, and TearDown deletes only one made here.
    if (!pdev->adapter->headTable) owned = pdev->adapter->headTable = new CHeadTable(pdev);
  }
  void SetUp() override { ASSERT_TRUE(pdev->headLuts || HeadLutSetAttach(pdev)); }
  void TearDown() override {
    HeadLutSetDetach(pdev);
    if (owned) {
      delete owned;
      pdev->adapter->headTable = nullptr;
    }
  }
  // Turns on the transform that draws through tables, for the whole head. It takes effect at the
  // next HeadLutSetSetup.
  void ShowThroughTables() {
    pdev->transform.active = 1;
    pdev->transform.flags = kTransformTables;
    pdev->transform.size = {2048, 768};
  }

  SurfaceSession session;
  CPdev* pdev = session.pdev;
  CHeadTable* owned = nullptr;
};

}  // namespace

TEST_F(HeadLutsTest, FindsOutputsByTheirPlace) {
  CHeadTable* table = pdev->adapter->headTable;
  EXPECT_EQ(HeadOutputAtCell(table, 0, 0), 2);
  EXPECT_EQ(HeadOutputAtCell(table, 1, 0), 0);
  EXPECT_EQ(HeadOutputAtCell(table, 2, 0), -1);
  EXPECT_EQ(HeadOutputAtCell(table, 0, 7), -1);
  int32_t pipes[4];
  // The pipes come in the order of the cells, from left to right, and unused places are filled
  // with -1.
  EXPECT_TRUE(HeadPipesOfPdev(pdev, pipes));
  EXPECT_EQ(pipes[0], 3);
  EXPECT_EQ(pipes[1], 1);
  EXPECT_EQ(pipes[2], -1);

  // Each of them gets the head's ramps.
  GammaRamp256 ramps = {};
  ramps.green[255] = 0x1240;
  EXPECT_TRUE(DrvIcmSetDeviceGammaRamp(HandleOf(pdev), 1, &ramps));
  const GammaBlock& gamma = session.session.miniport.Gamma();
  // Ramps are indexed by pipe, not by output: 3 and 1 change, while 0 stays although output 0 is
  // in use.
  EXPECT_EQ(gamma.ramps[3].green[1023], 0x1240);
  EXPECT_EQ(gamma.ramps[1].green[1023], 0x1240);
  EXPECT_NE(gamma.ramps[0].green[1023], 0x1240);
}

TEST_F(HeadLutsTest, RegionsAreThePartsThatARectangleTouches) {
  ASSERT_TRUE(HeadLutSetSetup(pdev));
  EXPECT_EQ(HeadRegionBegin(pdev->headLuts, nullptr, nullptr), 0u) << "no tables, no regions";
  ShowThroughTables();
  ASSERT_TRUE(HeadLutSetSetup(pdev));

  HeadRegion region;
  EXPECT_EQ(HeadRegionBegin(pdev->headLuts, nullptr, nullptr), 2u);
  EXPECT_TRUE(HeadRegionNext(pdev->headLuts, &region));
  EXPECT_EQ(region.output, 0u);
  EXPECT_EQ(region.rect.left, 1024);
  // FALSE means that no region follows, but this call has still filled in the last one. A loop
  // must use the region before it looks at the result.
  EXPECT_FALSE(HeadRegionNext(pdev->headLuts, &region));
  EXPECT_EQ(region.pipe, 3u);
  EXPECT_EQ(region.rect.right, 1024);

  // In a window that begins at x = 1000.
  const RECTL asked = {0, 10, 50, 20};
  const POINTL window = {1000, 0};
  EXPECT_EQ(HeadRegionBegin(pdev->headLuts, &asked, &window), 2u);
  EXPECT_TRUE(HeadRegionNext(pdev->headLuts, &region));
  // The rectangle covers 1000 to 1050 on the head and the border between the outputs is at 1024.
  // Regions are given in the window's coordinates, so the right part begins at 1024 - 1000 = 24.
  EXPECT_EQ(region.rect.left, 24);
  EXPECT_EQ(region.rect.right, 50);
  const RECTL left = {0, 0, 10, 10};
  EXPECT_EQ(HeadRegionBegin(pdev->headLuts, &left, nullptr), 1u);
  EXPECT_FALSE(HeadRegionNext(pdev->headLuts, &region));
  EXPECT_EQ(region.output, 2u);
}

TEST_F(HeadLutsTest, TablesHoldTheRampsWhereTheEngineLooks) {
  GammaBlock& gamma = session.session.miniport.Gamma();
  for (uint32_t i = 0; i < 1024; ++i) {
    gamma.ramps[1].red[i] = static_cast<uint16_t>((1023 - i) << 6);
    gamma.ramps[1].green[i] = static_cast<uint16_t>(i / 2 << 6);
  }
  ShowThroughTables();
  ASSERT_TRUE(HeadLutSetSetup(pdev));
  // The first upload can't leave new memory as it is, whatever the miniport says.
  session.session.miniport.RefuseRequest(1, kRequestInverseRamp);
  ASSERT_EQ(HeadRegionBegin(pdev->headLuts, nullptr, nullptr), 2u);
  HeadRegion region;
  HeadRegionNext(pdev->headLuts, &region);

  // Reads the 1024 entries of a table back: the red one is a single column, the green one 32 rows
  // of 32.
  const auto entries = [&](const LookupTable* table, uint32_t width) {
    host::ImageWords words = {table->layout.placement, 0x34020000 | width, 1024 / width};
    return session.session.board.ReadPixels(words, 0, 0, width == 32 ? 32 : 1, 1024 / width);
  };
  // With the inverse refused, the tables hold the ramps themselves. The upper ten bits of a ramp
  // value land at bit 20 for red and at bit 10 for green.
  const std::vector<uint32_t> red = entries(region.red, 1), green = entries(region.green, 32);
  for (uint32_t i : {0u, 1u, 31u, 32u, 511u, 512u, 700u, 1023u}) {
    EXPECT_EQ(red[i], (1023 - i) << 20) << i;
    EXPECT_EQ(green[i], (i / 2) << 10) << i;
  }

  // What undoes a ramp that is half as steep: twice as steep, then at its end.
  HeadLutUpload(pdev->headLuts, TRUE);
  const std::vector<uint32_t> inverse = entries(region.green, 32);
  // The inverse gives the last entry that has the wanted value: i / 2 is 0 up to i = 1 and 200 up
  // to i = 401.
  EXPECT_EQ(inverse[0], 1u << 10);
  EXPECT_EQ(inverse[200], 401u << 10);
  // The red ramp falls evenly and is its own inverse: 1023 - 5 = 1018 either way.
  EXPECT_EQ(entries(region.red, 1)[5], 1018u << 20);

  // Another mode has new tables.
  HeadLutSetReset(pdev);
  session.session.board.Overwrite();
  ASSERT_TRUE(HeadLutSetSetup(pdev));
  HeadRegionBegin(pdev->headLuts, nullptr, nullptr);
  HeadRegionNext(pdev->headLuts, &region);
  EXPECT_EQ(entries(region.red, 1)[5], 1018u << 20);
  // The copy below is compared with the inverse, 401 at entry 200, so the tables must hold it
  // before the drawing is queued.
  HeadLutUpload(pdev->headLuts, TRUE);

  // New ramps reach the tables before anything is drawn through them, and after what the board still has to draw.
  const std::unique_ptr<CSurface> drawn = session.Create(Format::A8R8G8B8, 32, 32);
  const host::ImageWords target = SurfaceSession::Words(*drawn);
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  // Copies the green table as a picture of 32 x 32 into the drawn surface, so each pixel keeps the
  // entry that the board found when it drew.
  ring->Emit<kPktSurface3, kPktSurface3 + 1, kPktSurface2, kPktSurface2 + 1>(
      region.green->layout.placement, 0x34020020u, target.address, target.layout);
  ring->Emit<kPktControl, kPktWriteMask>(
      kOperationCopy | 0xC << kControlMixShift | 3 << kControlSourceShift | 2 << kControlTargetShift, 0xFFFFFFFFu);
  ring->Emit<kPktSource, kPktDestination, kPktDraw>(0u, 0u, 32u << 16 | 32);
  ring->Kick();
  GammaRamp256 black = {};
  ASSERT_TRUE(DrvIcmSetDeviceGammaRamp(HandleOf(pdev), 1, &black));
  HeadRegionBegin(pdev->headLuts, nullptr, nullptr);
  // The picture has the old entry and the table the new one. An upload that overtook the queued
  // copy would turn this pixel black.
  EXPECT_EQ(session.Pixels(*drawn)[200], 401u << 10);
  EXPECT_EQ(entries(region.green, 32)[200], 0u);
}

TEST_F(HeadLutsTest, TablesWithoutRoomLeaveNothing) {
  ShowThroughTables();
  // Room for five of the six tables.
  CDevSurface five[5];
  const SIZEL kTable = {2048, 16};
  for (CDevSurface& surface : five) ASSERT_TRUE(DevSurfaceAllocate(&surface, pdev, &kTable, TRUE));
  std::vector<std::unique_ptr<CDevSurface>> others;
  // Fills the rest of the memory with ever smaller surfaces. The height is halved after each
  // failure, down to 16, so at the end not even one more table fits.
  for (SIZEL size = {2048, 1024}; size.cy >= 16;) {
    others.push_back(std::make_unique<CDevSurface>());
    if (!DevSurfaceAllocate(others.back().get(), pdev, &size, TRUE)) size.cy /= 2;
  }
  for (CDevSurface& surface : five) SurfReleaseResources(&surface);

  // Setup gets five tables and fails on the sixth.
  EXPECT_FALSE(HeadLutSetSetup(pdev));
  EXPECT_EQ(pdev->headLuts->valid, 0u);
  // All five fit again only if the failed setup gave back each table it had taken.
  for (CDevSurface& surface : five) EXPECT_TRUE(DevSurfaceAllocate(&surface, pdev, &kTable, TRUE)) << "still taken";
  for (CDevSurface& surface : five) SurfReleaseResources(&surface);
  for (auto& surface : others) SurfReleaseResources(surface.get());
  // The failure doesn't last: with room again, the same call succeeds.
  EXPECT_TRUE(HeadLutSetSetup(pdev));
}
