// What a device announces to DirectDraw and Direct3D.
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_driver.h"
#include "tests/session/session.h"

namespace {

struct Announced {
  explicit Announced(const std::map<std::string, uint32_t>& options = {},
                     const host::BoardProfile& profile = host::PlainProfile())
      : session(profile) {
    for (const auto& [key, value] : options) session.miniport.SetOption(key, value);
    if (!session.Load() || !session.EnableHead(0)) std::abort();
    driver = session.Pdev()->ddDriver;
  }
  Session session;
  const CDdDriver* driver;
};

TEST(Capabilities, FollowTheSettings) {
  // Films are decoded, and their pictures processed.
  EXPECT_EQ(Announced().driver->guidCount, 7u);
  EXPECT_EQ(Announced({{"DirectX.DxVaNineSupport", 0}}).driver->guidCount, 4u);
  EXPECT_EQ(Announced({{"DirectX.DxVaSupport", 0}}).driver->guidCount, 0u);
  const DDNTCORECAPS all = Announced().driver->halInfo.ddCaps;
  const Announced bare({{"DirectX.OverlayEnable", 0}, {"3D.D3DEnable", 0}});
  const DD_HALINFO& info = bare.driver->halInfo;
  EXPECT_EQ(info.ddCaps.dwCaps, 0x95420340u);
  EXPECT_EQ(info.ddCaps.dwFXCaps, 0x15400u);
  EXPECT_EQ(info.ddCaps.dwMaxVisibleOverlays, 0u);
  EXPECT_EQ(info.dwFlags, DDHALINFO_GETDRIVERINFOSET);
  EXPECT_EQ(info.lpD3DGlobalDriverData, nullptr);
  EXPECT_EQ(all.dwCaps, 0x95427B41u);
  EXPECT_EQ(all.dwFXCaps, 0x1FFD540Cu);
  EXPECT_EQ(all.dwMaxVisibleOverlays, 1u);
  EXPECT_EQ(all.dwRops[6], 0x1000u);
  EXPECT_EQ(all.ddsCaps.dwCaps & 0x4232D8u, 0x4232D8u);
}

// Older and newer runtimes read different blocks, and applications fail when these disagree.
TEST(Capabilities, AgreeWithEachOther) {
  struct Case {
    const char* name;
    std::map<std::string, uint32_t> options;
    uint32_t board;
    DWORD caps2, newerCaps2, surfaces, device;
  };
  for (const Case& test : {
           Case{"as it comes", {}, 0, 0x2062F870, 0x2062F870, 0xC232D8, 0x219AEF1},
           Case{"memory of the machine", {}, kCapNonLocal, 0x2062FE70, 0x2062FE70, 0x30C232D8, 0x219BEF1},
           Case{"no overlays", {{"DirectX.OverlayEnable", 0}}, 0, 0x2062F830, 0x20629800, 0xC23258, 0x219AEF1},
           Case{"video ports, index buffers",
                {{"DirectX.VPEEnable", 1}, {"DirectX.VertexBuffers", 0x100}},
                0,
                0x2062F874,
                0x2062F874,
                0x8C232D8,
                0x419AEF1},
           Case{"registers through memory", {{"System.BmDebugFlags", 4}}, 0, 0x2062F870, 0x2062F870, 0x4232D8, 0x8AEF1},
       }) {
    SCOPED_TRACE(test.name);
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.capabilities |= test.board;
    const Announced announced(test.options, profile);
    const CDdDriver& driver = *announced.driver;
    EXPECT_EQ(driver.halInfo.ddCaps.dwCaps2, test.caps2);
    EXPECT_EQ(driver.d3dCaps8.Caps2, test.newerCaps2);
    EXPECT_EQ(driver.halInfo.ddCaps.ddsCaps.dwCaps, test.surfaces);
    EXPECT_EQ(driver.halInfo.lpD3DBufCallbacks != nullptr, (test.surfaces & DDSCAPS_EXECUTEBUFFER) != 0);
    for (const DWORD device : {driver.d3dDriverData.hwCaps.dwDevCaps, driver.d3dCaps8.DevCaps, driver.d3dCaps9.DevCaps})
      EXPECT_EQ(device, test.device);
  }
}

TEST(Capabilities, ListTheFormatsOfEachChip) {
  for (uint32_t chip : {0x0001u, 0x0401u}) {
    const Announced announced({}, host::PlainProfile(1, chip));
    const CDdDriver& driver = *announced.driver;
    const bool isFirst = chip == 1;
    ASSERT_EQ(driver.formatCount, isFirst ? 33u : 34u);
    EXPECT_EQ(driver.formats[16].dwFourCC, isFirst ? FourCC("UYVY") : FourCC("DXT1"));
    EXPECT_EQ(driver.formats[driver.formatCount - 1].dwFourCC, isFirst ? DWORD{D3DFMT_A2R10G10B10} : FourCC("YUY2"));
    EXPECT_EQ(driver.d3dDriverData.dwNumTextureFormats, 15u);
    // Bits of depth and of stencil.
    std::vector<std::pair<DWORD, DWORD>> depths;
    for (uint32_t i = 0; i < driver.depthFormats.count; ++i) {
      const DDPIXELFORMAT& format = driver.depthFormats.formats[i];
      EXPECT_EQ((format.dwFlags & DDPF_STENCILBUFFER) != 0, format.dwStencilBitMask != 0);
      depths.emplace_back(format.dwZBitMask, format.dwStencilBitMask);
    }
    EXPECT_EQ(depths, (decltype(depths){{0xFFFF, 0}, {0xFFFE, 1}, {0xFFFFFF, 0xF0000000}, {0xFFFFFF, 0xFF000000}}));
  }
}

// The rest of the machine needs memory, too, and a board with little of its own has no use for much more.
TEST(Capabilities, TakeTheirShareOfTheMachinesMemory) {
  struct Case { uint32_t level, localMb; uint64_t machineMb; uint32_t heapMb; };
  const auto expect = [](uint32_t option, std::initializer_list<Case> cases) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    Announced announced({{"3D.AGPSize", option}}, profile);
    CPdev* pdev = announced.session.Pdev();
    MiniportShared& shared = announced.session.miniport.Shared();
    const uint32_t level = shared.boardLevel, localBytes = shared.heapLocalBytes;
    for (const Case& test : cases) {
      SCOPED_TRACE(testing::Message() << std::hex << test.level << std::dec << ", " << test.localMb << " and "
                                      << test.machineMb << " MB");
      shared.boardLevel = test.level;
      shared.heapLocalBytes = test.localMb << 20;
      shared.systemMemorySize[0] = static_cast<uint32_t>(test.machineMb << 20);
      shared.systemMemorySize[1] = static_cast<uint32_t>(test.machineMb >> 12);
      DWORD counted = 7, listed = 7;
      VIDEOMEMORY heap = {};
      DdFillAgpHeap(pdev->ddDriver, &counted, nullptr);
      DdFillAgpHeap(pdev->ddDriver, &listed, &heap);
      EXPECT_EQ(counted, test.heapMb ? 1u : 0u);
      EXPECT_EQ(listed, counted);
      EXPECT_EQ(heap.fpEnd, test.heapMb ? (test.heapMb << 20) - 1 : 0);
    }
    pdev->aggregate->nonLocalHeap = nullptr;
    shared.boardLevel = level;
    shared.heapLocalBytes = localBytes;
  };
  expect(0xFFFFFFFF, {{0x501, 128, 256, 96}, {0x501, 256, 1024, 128}, {0x501, 256, 5000, 128}, {0x501, 64, 1024, 52},
                      {0x501, 128, 64, 16}, {0x501, 128, 65, 0}, {0x501, 8, 1024, 0}, {0x500, 64, 1024, 16},
                      {0x500, 128, 1024, 32}, {0x4FF, 256, 1024, 16}});
  expect(100, {{0x501, 64, 256, 100}});
  expect(0, {{0x501, 64, 256, 0}});
}

}  // namespace
