// What a device announces to DirectDraw and Direct3D.
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_driver.h"
#include "tests/session/session.h"

namespace {

struct Announced {
  explicit Announced(const std::map<std::string, uint32_t>& options = {}, const host::BoardProfile& profile = host::PlainProfile())
      : session(profile) {
    for (const auto& [key, value] : options) session.miniport.SetOption(key, value);
    if (!session.Load() || !session.EnableHead(0)) std::abort();
    driver = session.Pdev()->ddDriver;
  }
  Session session;
  const CDdDriver* driver;
};

TEST(Capabilities, FollowTheSettings) {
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

TEST(Capabilities, ListTheFormatsOfEachChip) {
  for (uint32_t chip : {0x0001u, 0x0401u}) {
    const Announced announced({}, host::PlainProfile(1, chip));
    const CDdDriver& driver = *announced.driver;
    const bool isFirst = chip == 1;
    ASSERT_EQ(driver.formatCount, isFirst ? 33u : 34u);
    EXPECT_EQ(driver.formats[16].dwFourCC, isFirst ? FourCC("UYVY") : FourCC("DXT1"));
    EXPECT_EQ(driver.formats[driver.formatCount - 1].dwFourCC, isFirst ? DWORD{D3DFMT_A2R10G10B10} : FourCC("YUY2"));
    EXPECT_EQ(driver.d3dDriverData.dwNumTextureFormats, 15u);
    EXPECT_EQ(driver.depthFormats.formats[1].dwZBitMask, 0xFFFEu);
  }
}

}  // namespace
