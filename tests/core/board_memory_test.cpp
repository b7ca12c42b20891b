/*
 * Sessions with altered boards and miniport replies check how the driver sizes and maps video
 * memory and how it obtains system pages. Options and altered replies are set before Load or the
 * call that reads them. Tests that take pages or views compare the miniport's LeftBehind text
 * before and after, so a failed step must give back what it took.
 */
#include "driver/core/board_memory.h"
#include "driver/core/buffer_registry.h"
#include "driver/core/device_lock.h"
#include "driver/memory/process_mapping.h"
#include "driver/memory/vidmem_layout.h"
#include "tests/session/session.h"

TEST(BoardMemory, ManagedSizeFollowsFrameBufferAndParameter) {
  struct Case { uint32_t frameBuffer, parameter, size; };
  // With parameter 0 the frame buffer decides: 256 MB gives 128 MB, and 0x1FFFFFF comes down to
  // 0x1FC0000, a multiple of 0x40000. A parameter may go above that default, as 192 MB does, but
  // 128 MB is cut to a frame buffer of 64 MB.
  for (auto [frameBuffer, parameter, size] : {Case{256u << 20, 0, 128u << 20}, Case{256u << 20, 0x3000000, 0x3000000},
                                              Case{0x1FFFFFF, 0, 0x1FC0000}, Case{64u << 20, 128u << 20, 64u << 20},
                                              Case{256u << 20, 192u << 20, 192u << 20}}) {
    host::BoardProfile profile = host::PlainProfile();
    profile.board.apertureBytes = 256u << 20;
    profile.miniport.parameters[152] = parameter;
    Session session(profile);
    // The length is captured by value and put into the reply when the driver asks, so this has to
    // precede Load.
    session.miniport.AlterReply(IOCTL_VIDEO_MAP_VIDEO_MEMORY, [length = frameBuffer](host::Reply& reply) {
      reinterpret_cast<VIDEO_MEMORY_INFORMATION*>(reply.bytes.data())->FrameBufferLength = length;
    });
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0));
    EXPECT_EQ(session.Pdev()->vidMem->memorySize, size);
    EXPECT_EQ(session.Pdev()->vidMem->base, session.board.Aperture());
  }
}

TEST(BoardMemory, BusSetupOfLaterChips) {
  host::BoardProfile profile = host::PlainProfile();
  profile.board.chipWord = 0x2001;
  Session session(profile);
  session.miniport.SetOption("System.PCIExCtrl", 0x3);
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  EXPECT_EQ(session.board.Load(kMmioBusSetup), 0x1010u);
  EXPECT_EQ(session.board.Load(kMmioBusLanes), 0x03020100u);

  void* memory = nullptr;
  uint32_t deviceAddress = 0;
  CAdapter* adapter = session.Pdev()->adapter;
  const uint32_t requests = session.miniport.Requests(kRequestAllocSysPages);
  EXPECT_FALSE(AllocSysPagesType34(adapter, 1, &memory, &deviceAddress));
  // An unchanged count shows that the driver refuses by itself, before it asks the miniport.
  EXPECT_EQ(session.miniport.Requests(kRequestAllocSysPages), requests);
}

TEST(BoardMemory, SystemPagesAreDeclaredOrGivenBack) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(1));  // pages come through whichever head is there
  CAdapter* adapter = session.Pdev(1)->adapter;
  CDevLockGuard lock(adapter);
  // Taken after the head is enabled, so that later comparisons see only this test's pages.
  const std::string before = session.miniport.LeftBehind();
  void* memory = nullptr;
  uint32_t deviceAddress = 0;

  adapter->registerMode = 1;  // the registry records in this mode only
  ASSERT_TRUE(AllocSysPages(adapter, 3, &memory, &deviceAddress));
  // The last byte of three pages, offset 12287, shows that the whole block is declared, not just
  // its first page.
  EXPECT_EQ(TranslateLinearAddress(adapter->bufferRegistry, deviceAddress + 3 * 4096 - 1),
            static_cast<uint8_t*>(memory) + 3 * 4096 - 1);
  EXPECT_TRUE(FreeSysPages(adapter, memory));
  EXPECT_EQ(TranslateLinearAddress(adapter->bufferRegistry, deviceAddress), nullptr);

  ASSERT_TRUE(AllocSysPagesType34(adapter, 1, &memory, &deviceAddress));
  EXPECT_TRUE(FreeSysPagesType34(adapter, memory));

  // The miniport reports a place that is declared already, so the pages can't be.
  void* first = nullptr;
  ASSERT_TRUE(AllocSysPages(adapter, 1, &first, &deviceAddress));
  // The block stays allocated but is no longer declared; FreeSysPages must still succeed with it
  // below.
  UndeclareBuffer(adapter->bufferRegistry, first);
  const std::string oneTaken = session.miniport.LeftBehind();
  void* declared = nullptr;
  // Runs after the miniport has chosen the address and before the driver sees it. The driver's own
  // declaration then meets one for the same memory and fails.
  session.miniport.AlterReply(kRequestAllocSysPages, [&](host::Reply& reply) {
    declared = reinterpret_cast<SysPageBlock*>(reply.bytes.data())->address;
    DeclareBuffer(adapter->bufferRegistry, declared, 0x1000, 4096, MemoryKind::Bus);
  });
  EXPECT_FALSE(AllocSysPages(adapter, 1, &memory, &deviceAddress));
  EXPECT_EQ(memory, nullptr);
  // The pages of the failed call went back to the miniport, and only the first block is still out.
  EXPECT_EQ(session.miniport.LeftBehind(), oneTaken);
  // This declaration is the test's own, so the driver doesn't remove it.
  UndeclareBuffer(adapter->bufferRegistry, declared);
  EXPECT_TRUE(FreeSysPages(adapter, first));
  EXPECT_EQ(session.miniport.LeftBehind(), before);
  adapter->registerMode = 0;
}

TEST(BoardMemory, ViewsForProcesses) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  CPdev* pdev = session.Pdev();
  const std::string before = session.miniport.LeftBehind();
  const HANDLE process = reinterpret_cast<HANDLE>(0x44);

  void* view = MiniportShareVideoMemory(pdev, process);
  EXPECT_NE(view, nullptr);
  EXPECT_TRUE(MiniportUnshareVideoMemory(pdev, view, process));
  // Refuses the next share request, which must come out as null.
  session.miniport.RefuseRequest(1, IOCTL_VIDEO_SHARE_VIDEO_MEMORY);
  EXPECT_EQ(MiniportShareVideoMemory(pdev, process), nullptr);

  MapPagesReply pages = {};
  ASSERT_TRUE(MapAperturePages(pdev, 2, 0x5000, 1, &pages));
  // For two pages the token is 8192. Unmapping needs it together with the address.
  EXPECT_EQ(pages.token, 2u * 4096);
  EXPECT_TRUE(UnmapAperturePages(pdev, pages.address, pages.token));
  EXPECT_EQ(session.miniport.LeftBehind(), before);
}
