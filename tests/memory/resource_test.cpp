#include "driver/memory/resource.h"

#include "driver/chip/serials.h"
#include "driver/core/device_lock.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/process.h"
#include "tests/session/session.h"

namespace {

constexpr uint32_t kFormat32 = 0x30;
constexpr uint32_t kPrimaryColumn = 0, kPlainColumn = 4, kAnyColumn = 13;

class Resources : public testing::Test {
 protected:
  void Start(const host::BoardProfile& profile = host::PlainProfile()) {
    session.emplace(profile);
    ASSERT_TRUE(session->Load());
    ASSERT_TRUE(session->EnableHead(0));
    pdev = session->Pdev();
    layout = pdev->vidMem->layout;
    lock.emplace(pdev);
  }
  void SetUp() override { Start(); }
  void TearDown() override { lock.reset(); }

  void Ask(CGpuResource& resource, MemoryKind kind, uint32_t column, uint32_t width, uint32_t height) {
    VidMemRequest& request = resource.request;
    request.kind = kind;
    request.column = column;
    request.head = 0;
    LayoutSetWidthFormat(&request.layout, width, Tiling::Target, kFormat32, 0);
    LayoutSetHeightDepth(&request.layout, height, 1);
    request.layout.chipWord = pdev->chipWord;
    request.layout.SetSpace(MemoryKindClass(kind));
    request.size = SurfaceLayoutSize(request.layout, 1);
    request.alignment = SurfaceBaseAlignment(request.layout, 1);
  }
  uint32_t BoardPixel(const CGpuResource& resource, uint32_t x, uint32_t y) {
    const SurfaceLayout& image = resource.request.layout;
    return session->board.ReadPixels({resource.placementWord, image.widthFormat, image.heightDepth}, x, y, 1, 1)[0];
  }
  // Writes a pixel the processor's way.
  void Put(CGpuResource& resource, uint32_t x, uint32_t y, uint32_t colour) {
    uint8_t* address = SurfaceGetAddress(&resource, nullptr, 1, kViewAccessBoth);
    ASSERT_TRUE(address);
    reinterpret_cast<uint32_t*>(address + y * SurfacePitch(resource.request.layout))[x] = colour;
    DevSurfaceUnmap(&resource);
  }

  std::optional<Session> session;
  CPdev* pdev = nullptr;
  CVidMemLayout* layout = nullptr;
  std::optional<CDevLockGuard> lock;
};

}  // namespace

TEST_F(Resources, ViewsFollowTheMemoryOfTheirSource) {
  CGpuSurfaceResource source;
  CGpuResource view, viewOfView, part;
  Ask(source, MemoryKind::Local, kPlainColumn, 300, 200);
  ASSERT_TRUE(source.AllocateMemory(layout));
  ASSERT_TRUE(GpuResourceAttachParent(&view, &source));
  ASSERT_TRUE(GpuResourceAttachParent(&viewOfView, &view));
  part.ownPlacement = 1;
  ASSERT_TRUE(GpuResourceAttachParent(&part, &source));
  EXPECT_EQ(viewOfView.view, source.view);
  EXPECT_NE(part.view, source.view);
  Put(viewOfView, 290, 199, 0x123456);
  Put(part, 3, 150, 0x654321);
  EXPECT_EQ(BoardPixel(source, 290, 199), 0x123456u);
  EXPECT_EQ(BoardPixel(source, 3, 150), 0x654321u);

  // Views stay without memory while their source has none.
  source.FreeMemory();
  for (CGpuResource* child : {&view, &viewOfView, &part}) {
    EXPECT_EQ(child->block, nullptr);
    EXPECT_EQ(child->view, nullptr);
    EXPECT_EQ(SurfaceGetAddress(child, nullptr, 1, kViewAccessBoth), nullptr);
  }
  CGpuSurfaceResource other;
  Ask(other, MemoryKind::Local, kPlainColumn, 300, 200);
  ASSERT_TRUE(other.AllocateMemory(layout));
  ASSERT_TRUE(source.AllocateMemory(layout));
  ASSERT_NE(source.placementWord, other.placementWord);
  Put(viewOfView, 7, 8, 0xABCDEF);
  EXPECT_EQ(BoardPixel(source, 7, 8), 0xABCDEFu);

  // The window stays when a view goes that shares it.
  uint8_t* address = SurfaceGetAddress(&source, nullptr, 1, kViewAccessBoth);
  GpuResourceReleaseMemory(&view);
  EXPECT_EQ(viewOfView.block, nullptr);
  ASSERT_TRUE(source.view && source.view->slot >= 0);
  EXPECT_EQ(reinterpret_cast<uint32_t*>(address + 8 * SurfacePitch(source.request.layout))[7], 0xABCDEFu);
  DevSurfaceUnmap(&source);

  GpuResourceReleaseMemory(&viewOfView);
  GpuResourceReleaseMemory(&part);
  GpuResourceReleaseMemory(&source);
  GpuResourceReleaseMemory(&other);
}

// Who goes, or loses the memory, no longer holds the window of those that stay.
TEST_F(Resources, LocksGoWithTheirHolder) {
  CGpuSurfaceResource source;
  CGpuResource view, other, part, last;
  Ask(source, MemoryKind::Local, kPlainColumn, 300, 200);
  ASSERT_TRUE(source.AllocateMemory(layout));
  ASSERT_TRUE(GpuResourceAttachParent(&view, &source));
  ASSERT_TRUE(GpuResourceAttachParent(&other, &source));
  for (CGpuResource* one : {&view, &view, &other}) ASSERT_TRUE(SurfaceGetAddress(one, nullptr, 1, kViewAccessBoth));
  GpuResourceReleaseMemory(&view);
  EXPECT_EQ(source.view->lockCount, 1u);

  part.ownPlacement = 1;
  ASSERT_TRUE(GpuResourceAttachParent(&part, &source));
  for (CGpuResource* one : {&part, static_cast<CGpuResource*>(&source)})
    ASSERT_TRUE(SurfaceGetAddress(one, nullptr, 1, kViewAccessBoth));
  source.FreeMemory();
  ASSERT_TRUE(source.AllocateMemory(layout));
  ASSERT_TRUE(GpuResourceAttachParent(&last, &source));
  ASSERT_TRUE(SurfaceGetAddress(&last, nullptr, 1, kViewAccessBoth));
  // Their locks were on windows that are gone.
  for (CGpuResource* one : {&other, &part, static_cast<CGpuResource*>(&source)}) DevSurfaceUnmap(one);
  EXPECT_EQ(source.view->lockCount, 1u);
  DevSurfaceUnmap(&last);
  EXPECT_EQ(source.view->lockCount, 0u);
  for (CGpuResource* one : {&last, &other, &part}) GpuResourceReleaseMemory(one);
  GpuResourceReleaseMemory(&source);
}

// More surfaces than slots, while the engine draws: who finds no window gets a copy, made after the engine's last word.
TEST_F(Resources, ManySurfacesBetweenProcessorAndEngine) {
  constexpr uint32_t kSurfaces = 25, kWidth = 150, kHeight = 70;
  for (auto profile : {host::PlainProfile(), host::LocalRingsProfile()}) {
    lock.reset();
    ASSERT_NO_FATAL_FAILURE(Start(profile));
    CPrimaryDmaBuffer* ring = pdev->commandRing;
    CGpuSurfaceResource surfaces[kSurfaces];
    uint8_t* addresses[kSurfaces];
    for (uint32_t i = 0; i < kSurfaces; ++i) {
      Ask(surfaces[i], MemoryKind::Local, kPlainColumn, kWidth, kHeight);
      ASSERT_TRUE(surfaces[i].AllocateMemory(layout));
      ring->Emit<kPktSurface1, kPktSurface1 + 1, kPktColour, kPktWriteMask>(
          surfaces[i].placementWord, surfaces[i].request.layout.widthFormat, 0x1000 + i, 0xFFFFFFFF);
      constexpr uint32_t kFillSlot1 = 0xC << kControlMixShift | 1 << kControlSourceShift | 1 << kControlTargetShift;
      ring->Emit<kPktControl, kPktDestination, kPktDraw>(kFillSlot1, 0, kHeight << 16 | kWidth);
      ring->Kick();
      surfaces[i].block->lastUse = kUnfencedUse;

      // Three slots are taken for good. A copy waits by itself.
      const bool hasWindow = i < kSlotCount - 3;
      addresses[i] = SurfaceGetAddress(&surfaces[i], nullptr, hasWindow, kViewAccessBoth);
      ASSERT_TRUE(addresses[i]);
      EXPECT_EQ(surfaces[i].view->slot != ApertureView::kStaged, hasWindow);
    }
    for (uint32_t i = 0; i < kSurfaces; ++i) {
      auto* last = reinterpret_cast<uint32_t*>(addresses[i] + (kHeight - 1) * SurfacePitch(surfaces[i].request.layout));
      EXPECT_EQ(last[kWidth - 1], 0x1000 + i);
      last[kWidth - 1] = 0x2000 + i;
    }
    for (uint32_t i = 0; i < kSurfaces; ++i) DevSurfaceUnmap(&surfaces[i * 7 % kSurfaces]);
    for (uint32_t i = 0; i < kSurfaces; ++i) {
      EXPECT_EQ(BoardPixel(surfaces[i], kWidth - 1, kHeight - 1), 0x2000 + i);
      EXPECT_EQ(BoardPixel(surfaces[i], kWidth - 2, kHeight - 1), 0x1000 + i);
      GpuResourceReleaseMemory(&surfaces[i]);
    }
  }
}

// The start of second memory is visible all the time; what lies there needs no window of its own.
TEST_F(Resources, FrameBufferWindow) {
  CGpuSurfaceResource inside, outside;
  Ask(inside, MemoryKind::Local, kPrimaryColumn, 1024, 768);
  ASSERT_TRUE(inside.AllocateMemory(layout));
  EXPECT_EQ(inside.view, nullptr);
  uint32_t offset = 0;
  uint8_t* address = SurfaceGetAddress(&inside, &offset, 1, kViewAccessBoth);
  ASSERT_TRUE(address);
  EXPECT_EQ(address, pdev->vidMem->base + offset);
  // The window shows bytes in their stored order, so only the first row of a tile is where it seems.
  *reinterpret_cast<uint32_t*>(address) = 0x55AA11;
  DevSurfaceUnmap(&inside);
  EXPECT_EQ(BoardPixel(inside, 0, 0), 0x55AA11u);

  Ask(outside, MemoryKind::Local, kPrimaryColumn, 2048, 1536);
  ASSERT_TRUE(outside.AllocateMemory(layout));  // 12 MB don't fit behind the first
  EXPECT_EQ(outside.cpuAddress, nullptr);
  Put(outside, 2047, 1535, 0x778899);
  EXPECT_EQ(BoardPixel(outside, 2047, 1535), 0x778899u);
  GpuResourceReleaseMemory(&inside);
  GpuResourceReleaseMemory(&outside);
}

TEST_F(Resources, UserMemoryIsRefusedAfterAnOverrun) {
  CGpuSurfaceResource resource;
  Ask(resource, MemoryKind::DriverUser, kAnyColumn, 64, 64);
  ASSERT_TRUE(resource.AllocateMemory(layout));
  uint8_t* address = SurfaceGetAddress(&resource, nullptr, 1, kViewAccessBoth);
  ASSERT_TRUE(address);
  uint8_t guard = address[resource.request.size];
  address[resource.request.size] ^= 1;
  EXPECT_EQ(SurfaceGetAddress(&resource, nullptr, 1, kViewAccessBoth), nullptr);
  address[resource.request.size] = guard;
  EXPECT_EQ(SurfaceGetAddress(&resource, nullptr, 1, kViewAccessBoth), address);
  GpuResourceReleaseMemory(&resource);
}

// The driver writes there itself. A program may give its memory later.
TEST_F(Resources, MemoryOfProgramsIsWritableOrRefused) {
  host::Process program;
  host::InProcess inside(program);
  struct { uint32_t reserved[2]; void* memory; } record = {};
  const void* surface = &record;
  CGpuSurfaceResource resource;
  Ask(resource, MemoryKind::ClientUser, kAnyColumn, 64, 64);
  resource.request.userWord = reinterpret_cast<uint32_t>(&surface);
  ASSERT_TRUE(resource.AllocateMemory(layout));
  const auto address = [&] { return SurfaceGetAddress(&resource, nullptr, 1, kViewAccessBoth); };
  EXPECT_EQ(address(), nullptr);
  record.memory = program.Allocate(resource.request.size + kGuardBytes);
  program.Protect(record.memory, 1, host::Access::Read);
  EXPECT_EQ(address(), nullptr);
  program.Protect(record.memory, 1, host::Access::ReadWrite);
  EXPECT_EQ(address(), record.memory);
  GpuResourceReleaseMemory(&resource);
  program.Free(record.memory);
}

TEST_F(Resources, AnUnfencedUseGetsOneFence) {
  CGpuSurfaceResource resource;
  Ask(resource, MemoryKind::Local, kPlainColumn, 64, 64);
  ASSERT_TRUE(resource.AllocateMemory(layout));
  const uint32_t before = pdev->shared->fenceSerial;
  EXPECT_FALSE(GpuResourceBusy(&resource));
  EXPECT_EQ(pdev->shared->fenceSerial, before);

  resource.block->lastUse = kUnfencedUse;
  EXPECT_TRUE(GpuResourceBusy(&resource));  // the board runs late
  EXPECT_EQ(resource.block->lastUse, before + 8);
  EXPECT_TRUE(GpuResourceBusy(&resource));
  EXPECT_EQ(pdev->shared->fenceSerial, before + 8);
  GpuResourceWaitIdle(&resource);
  EXPECT_FALSE(GpuResourceBusy(&resource));
  EXPECT_EQ(pdev->shared->fenceSerial, before + 8);

  resource.block->retireSerial = pdev->shared->retireSerial = pdev->shared->retireSerial + 1;
  EXPECT_TRUE(GpuResourceBusy(&resource));
  pdev->shared->retireAbort = 1;
  EXPECT_FALSE(GpuResourceBusy(&resource));
  pdev->shared->retireAbort = 0;
  --pdev->shared->retireSerial;

  const uint32_t retired = resource.block->retireSerial = NextRetireSerial(pdev->shared);
  pdev->commandRing->Emit<kPktRetireValue, kPktRetireAddress>(retired, pdev->shared->retireWordAddress);
  pdev->commandRing->Kick();
  GpuResourceWaitIdle(&resource);
  EXPECT_FALSE(GpuResourceBusy(&resource));
  GpuResourceReleaseMemory(&resource);
}

TEST_F(Resources, StagingShrinksUntilItFits) {
  struct Refused : CGpuSurfaceResource {
    uint32_t AllocateMemory(CVidMemLayout*) override {
      sizes.push_back({request.layout.Width(), request.layout.Height(), static_cast<uint32_t>(request.kind)});
      return sizes.size() > limit;
    }
    uint32_t limit = ~0u;
    std::vector<std::array<uint32_t, 3>> sizes;
  } resource;
  SIZEL size = {4096, 64};
  EXPECT_FALSE(GpuResourceAllocStaging(&resource, pdev, &size, kFormat32, kAnyColumn));
  std::vector<std::array<uint32_t, 3>> expected;
  for (uint32_t width = 4096; width >= 32; width /= 2) expected.push_back({width, 64, 0});
  expected.push_back({32, 32, 0});
  for (uint32_t width = 512; width >= 32; width /= 2) expected.push_back({width, 256, 1});
  for (uint32_t height = 128; height >= 32; height /= 2) expected.push_back({32, height, 1});
  EXPECT_EQ(resource.sizes, expected);

  resource.limit = 1;
  resource.sizes.clear();
  size = {600, 40};
  EXPECT_TRUE(GpuResourceAllocStaging(&resource, pdev, &size, kFormat32, kAnyColumn));
  EXPECT_EQ(size.cx, 300);
  EXPECT_EQ(resource.request.size, 320u * 64 * 4);
}
