// What a device announces to DirectDraw and Direct3D.
#include <cstring>

#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_driver.h"
#include "tests/session/session.h"

namespace {

// Loads the driver with chosen options on a chosen board and compares the tables it announces with
// fixed values. Options go in before loading, and driver then points into the session's own
// device, so it holds as long as the Announced object does. Some tests compare single words under
// different settings, one compares whole blocks word by word, and one changes the shared record of
// a running session to see how the heap's size follows.
struct Announced {
  explicit Announced(const std::map<std::string, uint32_t>& options = {},
                     const host::BoardProfile& profile = host::PlainProfile())
      : session(profile) {
    for (const auto& [key, value] : options) session.miniport.SetOption(key, value);
    // A constructor can't use the ASSERT macros, which return from the function, so a driver that
    // fails to load ends the program here.
    if (!session.Load() || !session.EnableHead(0)) std::abort();
    driver = session.Pdev()->ddDriver;
  }
  Session session;
  const CDdDriver* driver;
};

TEST(Capabilities, FollowTheSettings) {
  // Films are decoded, and their pictures processed.
  EXPECT_EQ(Announced().driver->guidCount, 7u);
  // Three of the seven depend on this setting, and the whole list on the next one.
  EXPECT_EQ(Announced({{"DirectX.DxVaNineSupport", 0}}).driver->guidCount, 4u);
  EXPECT_EQ(Announced({{"DirectX.DxVaSupport", 0}}).driver->guidCount, 0u);
  // Copied, because the temporary and its session are gone at the end of the statement. The object
  // bare stays alive instead, so a reference into it will do.
  const DDNTCORECAPS all = Announced().driver->halInfo.ddCaps;
  const Announced bare({{"DirectX.OverlayEnable", 0}, {"3D.D3DEnable", 0}});
  const DD_HALINFO& info = bare.driver->halInfo;
  // With overlays and Direct3D off, 0x7801 is missing from the full 0x95427B41.
  EXPECT_EQ(info.ddCaps.dwCaps, 0x95420340u);
  EXPECT_EQ(info.ddCaps.dwFXCaps, 0x15400u);
  EXPECT_EQ(info.ddCaps.dwMaxVisibleOverlays, 0u);
  EXPECT_EQ(info.dwFlags, DDHALINFO_GETDRIVERINFOSET);
  // With Direct3D off the pointer is null, so whoever reads the texture formats through it must
  // check first.
  EXPECT_EQ(info.lpD3DGlobalDriverData, nullptr);
  EXPECT_EQ(all.dwCaps, 0x95427B41u);
  EXPECT_EQ(all.dwFXCaps, 0x1FFD540Cu);
  EXPECT_EQ(all.dwMaxVisibleOverlays, 1u);
  // One bit for each raster operation, 32 to a word. A plain copy is 0xCC = 204 = 6 * 32 + 12,
  // hence bit 12 of word 6.
  EXPECT_EQ(all.dwRops[6], 0x1000u);
  // Checks that these bits are present. Others may be set besides.
  EXPECT_EQ(all.ddsCaps.dwCaps & 0x4232D8u, 0x4232D8u);
}

// Older and newer runtimes read different blocks, and applications fail when these disagree.
TEST(Capabilities, AgreeWithEachOther) {
  // The member board is added to the profile's capabilities. The words after it are the expected
  // ones, and surfaces also decides whether buffer callbacks must be there.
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
    // The older and the newer word are compared separately, since they needn't be equal: without
    // overlays they are 0x2062F830 and 0x20629800.
    EXPECT_EQ(driver.halInfo.ddCaps.dwCaps2, test.caps2);
    EXPECT_EQ(driver.d3dCaps8.Caps2, test.newerCaps2);
    EXPECT_EQ(driver.halInfo.ddCaps.ddsCaps.dwCaps, test.surfaces);
    // Surfaces and callbacks go together: 0xC232D8 has the bit 0x800000 and comes with callbacks,
    // 0x4232D8 hasn't and comes with a null pointer.
    EXPECT_EQ(driver.halInfo.lpD3DBufCallbacks != nullptr, (test.surfaces & DDSCAPS_EXECUTEBUFFER) != 0);
    // Three generations of the interface carry this word, and it must be the same in each.
    for (const DWORD device : {driver.d3dDriverData.hwCaps.dwDevCaps, driver.d3dCaps8.DevCaps, driver.d3dCaps9.DevCaps})
      EXPECT_EQ(device, test.device);
  }
}

TEST(Capabilities, ListTheFormatsOfEachChip) {
  for (uint32_t chip : {0x0001u, 0x0401u}) {
    const Announced announced({}, host::PlainProfile(1, chip));
    const CDdDriver& driver = *announced.driver;
    const bool isFirst = chip == 1;
    // An ASSERT, because the lines below index the table by this count.
    ASSERT_EQ(driver.formatCount, isFirst ? 33u : 34u);
    // The chips' tables differ from the middle on, so a format's index holds for one chip and not
    // for the other.
    EXPECT_EQ(driver.formats[16].dwFourCC, isFirst ? FourCC("UYVY") : FourCC("DXT1"));
    EXPECT_EQ(driver.formats[driver.formatCount - 1].dwFourCC, isFirst ? DWORD{D3DFMT_A2R10G10B10} : FourCC("YUY2"));
    EXPECT_EQ(driver.d3dDriverData.dwNumTextureFormats, 15u);
    // Bits of depth and of stencil.
    std::vector<std::pair<DWORD, DWORD>> depths;
    for (uint32_t i = 0; i < driver.depthFormats.count; ++i) {
      const DDPIXELFORMAT& format = driver.depthFormats.formats[i];
      // The flag and the mask must agree, or a runtime would see a stencil without bits, or bits
      // without a stencil.
      EXPECT_EQ((format.dwFlags & DDPF_STENCILBUFFER) != 0, format.dwStencilBitMask != 0);
      depths.emplace_back(format.dwZBitMask, format.dwStencilBitMask);
    }
    // In order: 16 bits of depth alone, 15 with 1 of stencil, 24 with 4, and 24 with 8. The order
    // is compared, too.
    EXPECT_EQ(depths, (decltype(depths){{0xFFFF, 0}, {0xFFFE, 1}, {0xFFFFFF, 0xF0000000}, {0xFFFFFF, 0xFF000000}}));
  }
}

// The rest of the machine needs memory, too, and a board with little of its own has no use for much more.
TEST(Capabilities, TakeTheirShareOfTheMachinesMemory) {
  // A heapMb of 0 means that no heap is expected at all.
  struct Case { uint32_t level, localMb; uint64_t machineMb; uint32_t heapMb; };
  // One session serves all cases of an option. Every case overwrites what the driver knows of the
  // board and the machine, and then asks anew.
  const auto expect = [](uint32_t option, std::initializer_list<Case> cases) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    Announced announced({{"3D.AGPSize", option}}, profile);
    CPdev* pdev = announced.session.Pdev();
    MiniportShared& shared = announced.session.miniport.Shared();
    // Kept to be put back at the end, because the session still has to unload with its real
    // values.
    const uint32_t level = shared.boardLevel, localBytes = shared.heapLocalBytes;
    for (const Case& test : cases) {
      SCOPED_TRACE(testing::Message() << std::hex << test.level << std::dec << ", " << test.localMb << " and "
                                      << test.machineMb << " MB");
      shared.boardLevel = test.level;
      shared.heapLocalBytes = test.localMb << 20;
      // The size is 64 bits of bytes in two words. For 5000 MB the high word is 5000 >> 12 = 1,
      // and the low one holds the other 904 MB.
      shared.systemMemorySize[0] = static_cast<uint32_t>(test.machineMb << 20);
      shared.systemMemorySize[1] = static_cast<uint32_t>(test.machineMb >> 12);
      // Starts at 7, so that a call which leaves the count alone is noticed.
      DWORD counted = 7, listed = 7;
      VIDEOMEMORY heap = {};
      // Asked twice, as a runtime does: first for the count without a place for the heap, then for
      // the heap itself. Both must give the same count.
      DdFillAgpHeap(pdev->ddDriver, &counted, nullptr);
      DdFillAgpHeap(pdev->ddDriver, &listed, &heap);
      EXPECT_EQ(counted, test.heapMb ? 1u : 0u);
      EXPECT_EQ(listed, counted);
      // The end is the last byte and not the one after it: 96 MB end at 0x5FFFFFF. With no heap
      // the structure stays zero.
      EXPECT_EQ(heap.fpEnd, test.heapMb ? (test.heapMb << 20) - 1 : 0);
    }
    // Without the capability there is no heap, whatever the option says.
    shared.capabilities &= ~kCapNonLocalHeap;
    DWORD counted = 7;
    DdFillAgpHeap(pdev->ddDriver, &counted, nullptr);
    EXPECT_EQ(counted, 0u) << "the machine has no such memory";
    pdev->aggregate->nonLocalHeap = nullptr;
    shared.boardLevel = level;
    shared.heapLocalBytes = localBytes;
  };
  // The same option value gives different sizes by level, board and machine, while 100 below gives
  // exactly 100 MB and 0 gives none. The results don't grow evenly: a machine of 64 MB gets 16,
  // one of 65 gets nothing.
  expect(0xFFFFFFFF, {{0x501, 128, 256, 96}, {0x501, 256, 1024, 128}, {0x501, 256, 5000, 128}, {0x501, 64, 1024, 52},
                      {0x501, 128, 64, 16}, {0x501, 128, 65, 0}, {0x501, 8, 1024, 0}, {0x500, 64, 1024, 16},
                      {0x500, 128, 1024, 32}, {0x4FF, 256, 1024, 16}});
  expect(100, {{0x501, 64, 256, 100}});
  expect(0, {{0x501, 64, 256, 0}});
}

// Programs choose their ways by these words, and the least change sends them another one.
TEST(Capabilities, AreTheWordsThatProgramsKnow) {
  const Announced announced({{"DirectX.VPEEnable", 1}});
  const CDdDriver& driver = *announced.driver;
  DDNTCORECAPS core = driver.halInfo.ddCaps;
  // Cleared in a copy, which the table below then points to. The driver's own block stays as it
  // is.
  core.dwVidMemTotal = 0;  // the board's
  // Structures of different types are compared as plain 32-bit words. The member count is the
  // length of the block in words, and the words listed may stop early when only zeros follow.
  const struct {
    const char* name;
    const void* found;
    std::vector<uint32_t> words;  // the rest is 0
    size_t count;
  } blocks[] = {
      {"newest runtimes", &driver.d3dCaps9,
       {0, 0, 0x95427B41, 0x2062F874, 0, 0, 3, 0x219AEF1,                                                  //
        0x102CF3, 0x7F349A7, 0xFF, 0x1FFF, 0x1FFF, 0xFF, 0xC528A, 0x1EC4D,                                 //
        0x703073F, 0x703073F, 0x703073F, 0x3F, 0x3F, 0x1F, 2048, 2048, 2048, 255, 2048, 2,                 //
        0, FloatWord(-8160), FloatWord(-8160), FloatWord(8160), FloatWord(8160), 0,                        //
        0xFF, 0x100008, 0x3FEFFFF, 4, 4, 0x7F, 12, 6, 4, 0x1F, FloatWord(2048),                            //
        0x7FFFFFFF, 0x7FFFFFFF, 8, 65535, 0xFFFE0101, 256, 0xFFFF0103, FloatWord(1), 1, 0, 0, 0, 0, 0, 1, 1},
       sizeof(D3DCAPS9) / 4},
      {"older runtimes", &driver.d3dDriverData.hwCaps,
       {172, 0x1E3, 2, 0x219AEF1, 8, 0, 0, 16, 0, 0, 0,                                                        //
        56, 0x102CF3, 0x7F349A7, 0xFF, 0x1FFF, 0x1FFF, 0xFF, 0xC528A, 0x1EC4D, 0x703073F, 0xCF, 0x3F, 0, 0,    //
        56, 0x102CF3, 0x7F349A7, 0xFF, 0x1FFF, 0x1FFF, 0xFF, 0xC528A, 0x1EC4D, 0x703073F, 0xCF, 0x3F, 0, 0,    //
        0x500, 0x400, 0, 0x8000},
       sizeof(D3DNTHALDEVICEDESC_V1) / 4},
      {"textures and vertices", &driver.d3dExtendedCaps,
       {116, 1, 2048, 1, 2048, 0, 0, 0, 0, 255, 2048, 2,
        FloatWord(-8160), FloatWord(-8160), FloatWord(8160), FloatWord(8160), 0,
        0xFF, 8, 0x3FEFFFF, 4 << 16 | 4, 12, 0, 4 << 16 | 6, 0x7F},
       sizeof(D3DHAL_D3DEXTENDEDCAPS) / 4},
      {"DirectDraw", &core,
       {316, 0x95427B41, 0x2062F874, 0x72390, 0x1FFD540C, 0x40, 0, 0, 0, 0, 0, 0x4800, 0x4800, 0, 0x500, 0, 0, 1,
        0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x1000, 0, 0x8C232D8, 31, 2048000, 0, 0, 0, 0, 0, 0, 0,
        0x80000040, 0, 0, 0, 0, 0, 0, 0, 0, 0x1000, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
        0, 0, 0, 0, 1, 0, 0x800},
       sizeof(DDNTCORECAPS) / 4},
      {"video ports", &driver.videoPortCaps,
       {72, 0x7F, 2048, 2048, 1023, 0, 0x2ACF, 0xF0009, 4, 2, 720, 2, 2, 0, 0, 2, 2, 2}, sizeof(DDVIDEOPORTCAPS) / 4},
      {"the kernel", &driver.kernelCaps, {12, 0x166, 5}, 3},
  };
  for (const auto& block : blocks) {
    std::vector<uint32_t> expected = block.words, found(block.count);
    // Pads the list with zeros to the block's length, so the words not listed are compared as
    // well.
    expected.resize(block.count);
    // Copied as bytes, so floating point members are compared by their bits, as FloatWord gives
    // them.
    std::memcpy(found.data(), block.found, 4 * block.count);
    EXPECT_EQ(found, expected) << block.name;
  }

  // Each block of callbacks begins with its size.
  const std::pair<const void*, uint32_t> callbacks[] = {
      {&driver.callbacks, sizeof driver.callbacks},         {&driver.surfaceCallbacks, sizeof driver.surfaceCallbacks},
      {&driver.d3dCallbacks, sizeof driver.d3dCallbacks},   {&driver.d3dCallbacks2, sizeof driver.d3dCallbacks2},
      {&driver.d3dCallbacks3, sizeof driver.d3dCallbacks3}, {&driver.paletteCallbacks, sizeof driver.paletteCallbacks},
      {&driver.miscellaneous2Callbacks, sizeof driver.miscellaneous2Callbacks},
      {&driver.d3dBufferCallbacks, sizeof driver.d3dBufferCallbacks},
      {&driver.motionCompCallbacks, sizeof driver.motionCompCallbacks},
      {&driver.videoPortCallbacks, sizeof driver.videoPortCallbacks},
      {&driver.kernelCallbacks, sizeof driver.kernelCallbacks}};
  // A size that doesn't match its structure would make a runtime read too little or too much.
  for (const auto& [block, bytes] : callbacks)
    EXPECT_EQ(*static_cast<const uint32_t*>(block), bytes);

  constexpr DWORD kMipmapped = 0x401008, kFlat = 0x1000;
  // The columns follow DDPIXELFORMAT from dwFlags on, leaving out its size. Members not written
  // are 0, so a coded format must have no bits and no masks.
  const DWORD textures[][7] = {  // flags, code, bits, masks
      {0x40, 0, 16, 0x7C00, 0x3E0, 0x1F, 0},        {0x41, 0, 16, 0x7C00, 0x3E0, 0x1F, 0x8000},
      {0x41, 0, 16, 0xF00, 0xF0, 0xF, 0xF000},      {0x40, 0, 16, 0xF800, 0x7E0, 0x1F, 0},
      {0x40, 0, 32, 0xFF0000, 0xFF00, 0xFF, 0},     {0x41, 0, 32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000},
      {0x80000, 0, 16, 0xFF, 0xFF00, 0, 0},         {0xC0000, 0, 16, 0x1F, 0x3E0, 0xFC00, 0},
      {4, FourCC("DXT1")}, {4, FourCC("DXT2")}, {4, FourCC("DXT3")}, {4, FourCC("DXT4")}, {4, FourCC("DXT5")},
      {0x20000, 0, 8, 0xFF},                        {0x20000, 0, 16, 0xFFFF}};
  ASSERT_EQ(driver.textureFormatCount, std::size(textures));
  for (uint32_t i = 0; i < std::size(textures); ++i) {
    const DDSURFACEDESC& found = driver.textureFormats[i];
    // Compares 28 bytes from dwFlags on, which is the rest of the format. A change to the order of
    // the columns breaks this.
    EXPECT_EQ(std::memcmp(&found.ddpfPixelFormat.dwFlags, textures[i], sizeof textures[i]), 0) << i;
    // Entries 6 and 7 are announced without mipmaps.
    EXPECT_EQ(found.ddsCaps.dwCaps, i == 6 || i == 7 ? kFlat : kMipmapped) << i;
    EXPECT_EQ(found.dwFlags, 0x1001u);
  }
  std::vector<DWORD> operations;
  // The order of the formats counts as much as their operations, so adding one in the middle
  // shifts the list.
  for (uint32_t i = 0; i < driver.formatCount; ++i) operations.push_back(driver.formats[i].dwOperations);
  EXPECT_EQ(operations,
            (std::vector<DWORD>{0x8600F, 0x86C0F, 0x86C0F, 0x8600F, 0x8600F, 0xF, 7,    0xF,  0x82007, 0xF, 0xF,
                                3,       1,       3,       3,       3,       0x6008, 0x6008, 7, 7, 7, 7, 7,
                                0xC0,    0xC0,    0xC0,    0xC0,    0,       0, 0, 1, 0xF, 0x82C07}));
  // The four entries go in pairs that differ in their lowest bit: 10 and 12 expect 0 in the two
  // alpha settings, 11 and 13 expect 1.
  for (const uint32_t index : {10, 11, 12, 13}) {
    const DXVA_ConfigPictureDecode& config = driver.pictureDecode[index];
    EXPECT_TRUE(config.bConfigMBcontrolRasterOrder && config.bConfigResidDiffHost && config.bConfigSpatialResid8);
    EXPECT_EQ(driver.alphaLoad[index].bConfigDataType, index & 1);
    EXPECT_EQ(driver.alphaCombine[index].bConfigOnlyUsePicDestRectArea, index & 1);
  }
}

}  // namespace
