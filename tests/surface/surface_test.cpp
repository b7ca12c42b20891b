// Surfaces, their images in the memory of processes, and who goes first.
#include "driver/surface/surface.h"

#include <cstring>
#include <functional>
#include <numeric>
#include <tuple>
#include <vector>

#include "driver/core/features.h"
#include "driver/surface/cube_borders.h"
#include "driver/surface/process_memory.h"
#include "tests/session/surfaces.h"

namespace {

constexpr uint32_t kMB = 1u << 20;

// Gives each test a loaded driver with head 0 enabled. Create, Delete, Lock and Unlock hold the
// device lock for their own call; a test that calls the driver directly takes a CDevLockGuard
// itself. The guard can be nested, which tests that hold it around these helpers depend on. A test
// has to delete what it creates, because TearDown expects nothing to be left behind.
class Surfaces : public testing::Test {
 protected:
  void SetUp() override {
    host::RefuseAllocation(1);  // without its pools the driver asks for the smallest object, and has to give it back
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0));
    pdev = session.Pdev();
    pdev->enabled = 1;
    // Counted once the device is up, so that tests can compare with what is held before they make
    // any surface.
    userMemory = UserMemory();
  }
  void TearDown() override {
    // The heap goes first, as DdHeapRemove still needs the device. What is left behind is read
    // last, when the driver has had its chance to return everything.
    if (heap) RemoveHeap();
    pdev->enabled = 0;
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }

  // A non-local heap of which everybody sees the same bytes.
  void AnnounceHeap(uint32_t bytes = kMB) {
    // A megabyte more than asked is allocated, because aligning the start can skip up to kMB - 1
    // bytes and the whole heap has to fit behind it.
    heapMemory = std::make_unique<uint8_t[]>(bytes + kMB);
    const uint32_t start = AlignUp(reinterpret_cast<uint32_t>(heapMemory.get()), kMB);
    // The end address is inclusive, hence the - 1.
    entry = {0, start, start + bytes - 1, 0, 0, nullptr};
    heap = std::make_unique<host::VideoHeap>(entry);
    pdev->aggregate->nonLocalHeap = &entry;
    DD_DIRECTDRAW_GLOBAL directDraw = {};
    directDraw.dhpdev = HandleOf(pdev);
    DD_UPDATENONLOCALHEAPDATA data = {&directDraw, 0, start, start, 0, 0};
    CDevLockGuard lock(pdev);
    DdUpdateNonLocalHeap(&data);
  }

  void RemoveHeap() {
    CDevLockGuard lock(pdev);
    // The driver lets go of the heap before the object behind entry is destroyed. The bytes
    // themselves stay until the next AnnounceHeap or the end of the test.
    DdHeapRemove(pdev);
    heap.reset();
  }

  CSurfaceRequest Request(uint32_t format, uint32_t width, uint32_t height, uint32_t flags = kSurfaceLocal) {
    CSurfaceRequest request;
    request.format = FindFormatById(pdev->adapter->formats, format);
    request.column = 5;
    request.flags = flags;
    request.width = width;
    request.height = height;
    return request;
  }
  CSurface* Create(const CSurfaceRequest& request) {
    CDevLockGuard lock(pdev);
    return SurfaceCreate(pdev, &request);
  }
  // Compressed, and of a size that the processor can't see in a window.
  CSurface* CreateWithImage() { return Create(Request(Format::DXT1, 36, 36)); }
  void Delete(CSurface* surface) {
    CDevLockGuard lock(pdev);
    delete surface;
  }
  // A lock that returned null has to be undone with Unlock too, and the tests below do so.
  uint8_t* Lock(CSurface* surface, uint32_t mode = kLockReadWrite) {
    CDevLockGuard lock(pdev);
    return SurfaceLock(surface, mode, nullptr);
  }
  void Unlock(CSurface* surface) {
    CDevLockGuard lock(pdev);
    SurfaceUnlock(surface);
  }
  // All bytes differ from their neighbours. The image is spoilt afterwards, so that only the surface has them.
  void Fill(CSurface* surface, uint8_t value) {
    uint8_t* pixels = Lock(surface);
    ASSERT_NE(pixels, nullptr);
    const std::vector<uint8_t> pattern = Pattern(surface, value);
    std::memcpy(pixels, pattern.data(), pattern.size());
    Unlock(surface);
    // The pointer is used after its unlock, so Fill suits surfaces whose image stays in the
    // process between locks.
    std::memset(pixels, 0xEE, pattern.size());
  }
  void ExpectFilled(CSurface* surface, uint8_t value) {
    const uint8_t* pixels = Lock(surface, kLockRead);
    ASSERT_NE(pixels, nullptr);
    EXPECT_EQ(std::vector<uint8_t>(pixels, pixels + ImageBytes(surface)), Pattern(surface, value));
    Unlock(surface);
  }
  static std::vector<uint8_t> Pattern(const CSurface* surface, uint8_t value) {
    std::vector<uint8_t> pattern(ImageBytes(surface));
    // Neighbours differ by 7 or 8. Without i / 256 the pattern would repeat after 256 bytes, since
    // 256 * 7 is 0 modulo 256; with it, byte 256 is value + 1, and data moved by such a distance
    // shows.
    for (uint32_t i = 0; i < pattern.size(); ++i) pattern[i] = static_cast<uint8_t>(value + i * 7 + i / 256);
    return pattern;
  }
  static uint32_t ImageBytes(const CSurface* surface) {
    // A size of 0 means that the surface has no image in a process, which the texture test uses to
    // leave such surfaces out.
    return surface->hasUserBacking ? surface->userBacking.size : surface->sharedBacking.size;
  }
  uint32_t UserMemory() const { return session.books.Count(host::Lent::UserMemory); }
  uint32_t LocalFree() const { return VidMemLocalFree(pdev->vidMem->layout, 0, 1); }

  Session session{host::PlainProfile(2, 0x0009)};
  CPdev* pdev = nullptr;
  uint32_t userMemory = 0;
  std::unique_ptr<uint8_t[]> heapMemory;
  VIDEOMEMORY entry = {};
  std::unique_ptr<host::VideoHeap> heap;
};

// ---- Creation ------------------------------------------------------------------------------------------------------

TEST_F(Surfaces, TakeLocalMemoryThenNonLocalThenThatOfTheProcess) {
  AnnounceHeap();
  const uint32_t before = LocalFree();
  const CSurfaceRequest request = Request(Format::A8R8G8B8, 512, 512, kSurfacePlacements);
  const CSurfaceRequest asked = request;
  std::vector<CSurface*> surfaces;
  std::vector<MemoryKind> order;
  do {
    surfaces.push_back(Create(request));
    ASSERT_NE(surfaces.back(), nullptr);
    const MemoryKind kind = surfaces.back()->placedKind;
    // A kind is noted when it differs from the last one, so a return to an earlier kind would add
    // another entry and fail the comparison below. Each surface takes 512 * 512 * 4 bytes, one
    // megabyte, which fills the small heap quickly.
    if (order.empty() || order.back() != kind) order.push_back(kind);
  } while (order.back() != MemoryKind::DriverUser);
  EXPECT_EQ(order, (std::vector{MemoryKind::Local, MemoryKind::DdNonLocal, MemoryKind::DriverUser}));
  // The driver may try several placements for one request, but the caller's request has to come
  // back untouched so that it can be used again, as it is in the loop above.
  EXPECT_EQ(std::memcmp(&request, &asked, sizeof(request)), 0);

  for (CSurface* surface : surfaces) Delete(surface);
  EXPECT_EQ(LocalFree(), before);
  EXPECT_EQ(UserMemory(), userMemory);
}

TEST_F(Surfaces, HaveSizesThatLayoutsCanHold) {
  struct Case {
    uint32_t width, height, flags;
    uint32_t gotWidth, gotHeight;  // 0: refused
  };
  // A border takes two texels off each side, so 66 x 34 gives 64 x 32, and a side of 2 or less
  // leaves nothing and is refused. The large sizes guard against 32-bit overflow: 0x10000 x 0x4001
  // pixels of four bytes are 2^32 + 0x40000 bytes, which would pass for 256 KB if the upper half
  // were lost, and 0x80000000 x 2 would wrap to 0.
  constexpr Case kCases[] = {
      {64, 32, kSurfaceLocal, 64, 32},
      {66, 34, kSurfaceLocal | kSurfaceBordered, 64, 32},
      {3, 3, kSurfaceLocal | kSurfaceBordered, 1, 1},
      {2, 34, kSurfaceLocal | kSurfaceBordered, 0, 0},
      {34, 1, kSurfaceSystem | kSurfaceBordered, 0, 0},
      {2, 34, kSurfaceSystem | kSurfaceBordered, 0, 0},
      {3, 4, kSurfaceSystem | kSurfaceBordered, 1, 2},
      {16383, 1, kSurfaceLocal | kSurfaceNoCompanion, 16383, 1},
      {16416, 16, kSurfaceLocal, 0, 0},
      {16, 16384, kSurfaceLocal, 0, 0},
      {65536, 1, kSurfaceLocal | kSurfaceLinearBuffer, 65536, 1},
      {524288, 1, kSurfaceLocal | kSurfaceLinearBuffer, 0, 0},
      {16416, 16, kSurfaceSystem, 16416, 16},
      {16383, 16383, kSurfaceLocal, 0, 0},
      {0x10000, 0x4001, kSurfaceLocal | kSurfaceAsBuffer, 0, 0},
      {0x10000, 0x4001, kSurfaceSystem, 0, 0},
      {0x80000000, 2, kSurfaceSystem, 0, 0},
      {0xFFFFFFFF, 0xFFFFFFFF, kSurfaceSystem, 0, 0},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.width << " x " << test.height << ", flags " << test.flags);
    CSurface* surface = Create(Request(Format::A8R8G8B8, test.width, test.height, test.flags));
    ASSERT_EQ(surface != nullptr, test.gotWidth != 0);
    if (!surface) continue;
    EXPECT_EQ(surface->width, test.gotWidth);
    EXPECT_EQ(surface->height, test.gotHeight);
    Delete(surface);
  }
  // Rounded up to whole blocks, the sides don't fit into 32 bits themselves.
  EXPECT_EQ(Create(Request(Format::DXT1, 0xFFFFFFFF, 0xFFFFFFFF, kSurfaceSystem)), nullptr);
  for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal}) {
    CSurfaceRequest request = Request(Format::A8R8G8B8, 16, 16383, placement);
    // With its extra row the surface has 16384 rows, the height that the table above has refused.
    request.extraRows = 1;
    EXPECT_FALSE(Create(request));
    request = Request(Format::A8R8G8B8, 16, 16, placement);
    // The slices have 4096 * 16 = 65536 rows together, although one slice alone is small.
    request.depth = 4096;
    EXPECT_FALSE(Create(request));
  }
}

TEST_F(Surfaces, OfOneRowHaveTheirPixelsAsABuffer) {
  struct Case {
    uint32_t width, height, column, usageWord;
    bool hasBuffer;
  };
  // Next to the first case, each refusal changes one thing: width 62 is below the smallest, 65 is
  // odd, and two rows, column 4 or usage bit 9 each rule the buffer out.
  constexpr Case kCases[] = {
      {64, 1, 9, 0, true},  {64, 1, 3, 0, true},   {66, 1, 8, 0, true},  {62, 1, 9, 0, false},
      {65, 1, 9, 0, false}, {64, 2, 9, 0, false},  {64, 1, 4, 0, false}, {64, 1, 9, 1 << 9, false},
      {1062, 1, 9, 0, true},
  };
  const uint32_t before = LocalFree();
  // The flag serves twice: as the value of the option, and as the order in which a surface and its
  // buffer are deleted.
  for (bool mainFirst : {true, false}) {
    // Once through windows and once without them.
    session.miniport.SetOption("System.MmDebugFlags", mainFirst);
    {
      CDevLockGuard lock(pdev);
      // The driver is already running, so the option set above has to be read again before
      // surfaces are made.
      FeatureSetRefresh(pdev->adapter->settings, pdev, kSwitchAtRefresh);
    }
    for (const Case& test : kCases) {
      SCOPED_TRACE(testing::Message() << test.width << " x " << test.height << ", column " << test.column);
      CSurfaceRequest request = Request(Format::A8R8G8B8, test.width, test.height);
      request.column = test.column;
      request.usageWord = test.usageWord;
      CSurface* surface = Create(request);
      ASSERT_NE(surface, nullptr);
      ASSERT_EQ(surface->bufferPair.set != 0, test.hasBuffer);
      if (CSurface* buffer = surface->bufferPair.companion) {
        EXPECT_EQ(buffer->type, kSurfaceLinear);
        EXPECT_EQ(buffer->request.column, 9u);
        EXPECT_EQ(buffer->bufferPair.main, surface);
        std::vector<uint32_t> pixels(test.width);
        std::iota(pixels.begin(), pixels.end(), 1);
        std::memcpy(Lock(surface), pixels.data(), test.width * 4);
        Unlock(surface);
        // Written through the surface and read through the buffer, with nothing copied by the test
        // in between: the two have to show the same pixels.
        EXPECT_EQ(std::memcmp(Lock(buffer, kLockRead), pixels.data(), test.width * 4), 0);
        Unlock(buffer);
        {
          // Also what the board has yet to draw.
          CDevLockGuard lock(pdev);
          SurfaceFillRequest fill;
          fill.rectangle = {0, 0, static_cast<LONG>(test.width), 1};
          fill.value = 0x123456;
          ASSERT_TRUE(SurfaceFill(surface, &fill));
        }
        EXPECT_EQ(reinterpret_cast<uint32_t*>(Lock(buffer, kLockRead))[test.width - 1], 0x123456u);
        Unlock(buffer);
        // If the buffer goes first, its surface has to forget it, or the surface's own deletion
        // would reach for it again. Otherwise the buffer is left to the deletion of the surface,
        // and the memory count below shows that it went along.
        if (!mainFirst) Delete(buffer);
        EXPECT_EQ(surface->bufferPair.set != 0, mainFirst);
      }
      Delete(surface);
      EXPECT_EQ(LocalFree(), before);
    }
  }
}

// Whoever is refused something halfway gives back the rest.
TEST_F(Surfaces, AreMadeWholeOrLeaveNothing) {
  AnnounceHeap();
  CDevLockGuard lock(pdev);
  const std::unique_ptr<CSurface> plain(Create(Request(Format::A8R8G8B8, 64, 64)));
  const std::unique_ptr<CSurface> greys(Create(Request(Format::V8U8, 64, 64)));
  CSurfaceRequest ofCube = Request(Format::A8R8G8B8, 32, 32, kSurfaceLocal | kSurfaceMipmapped | kSurfaceCube);
  ofCube.column = kColumnTexture;
  ofCube.levels = 6;
  const std::unique_ptr<CMipCubeTexture> cube(SurfaceCreateTexture(pdev, &ofCube));
  ASSERT_TRUE(plain && greys && cube);

  const auto makeBorders = [&] {
    CSurface* top = CubeCompanionCreate(cube.get());
    // What is held here is the texture that top belongs to, so that all its surfaces go at once. A
    // refused creation gives null.
    const std::unique_ptr<CMipCubeTexture> companion(top ? top->container : nullptr);
  };
  // Each way makes something and deletes it at once, so afterwards the books must read as before.
  // Deleting null does nothing, which covers the refused runs.
  std::vector<std::function<void()>> ways = {[&] { delete SurfaceCreateView(plain.get(), nullptr); },
                                             [&] { delete SurfaceCreateConverted(greys.get()); }, makeBorders};
  struct Case { uint32_t format, width, height, depth, flags; };
  static constexpr Case kCases[] = {
      {Format::A8R8G8B8, 64, 1, 1, kSurfaceLocal},  // also as a buffer
      {Format::DXT1, 36, 36, 1, kSurfaceLocal},
      {Format::YUY2, 720, 480, 1, kSurfaceLocal | kSurfaceConverter},
      {Format::R5G6B5, 40, 30, 1, kSurfaceNonLocal},
      {Format::R5G6B5, 40, 30, 1, kSurfacePlacements},
      {Format::DXT1, 60, 36, 1, kSurfaceLocal | kSurfaceMipmapped},
      {Format::L8, 15, 15, 1, kSurfaceNonLocal | kSurfaceMipmapped | kSurfaceCube},
      {Format::R5G6B5, 32, 16, 4, kSurfacePlacements | kSurfaceMipmapped | kSurfaceVolume},
      {Format::A8R8G8B8, 32, 16, 1, kSurfaceSystem | kSurfaceMipmapped},
  };
  // The lambdas run after this loop has ended. They refer to the elements of kCases through test,
  // so it has to stay a reference; a copy would be gone by then.
  for (const Case& test : kCases)
    ways.push_back([&] {
      CSurfaceRequest request = Request(test.format, test.width, test.height, test.flags);
      request.column = kColumnTexture;
      request.depth = test.depth;
      request.levels = 4;
      if (test.flags & kSurfaceMipmapped) return delete SurfaceCreateTexture(pdev, &request);
      const std::unique_ptr<CSurface> surface(SurfaceCreate(pdev, &request));
      if (!surface || !surface->converter) return;
      for (uint32_t i = 0; i < 2; ++i) {  // a lock takes another one for a while, also after it was refused
        SurfaceLock(surface.get(), kLockReadWrite, nullptr);
        SurfaceUnlock(surface.get());
      }
    });
  // Local memory, the number and the bytes of allocations, process memory and what the miniport
  // has lent are compared together, so that a loss in one can't hide behind the others.
  const auto held = [&] {
    const host::Books& books = session.books;
    return std::tuple(LocalFree(), books.Count(host::Lent::Memory), books.Bytes(host::Lent::Memory), UserMemory(),
                      session.miniport.LeftBehind());
  };
  for (uint32_t way = 0; way < ways.size(); ++way) {
    ways[way]();  // lists keep their memory
    const auto before = held();
    bool isRefused = true;
    // Refuses the first allocation, then the second and so on, until a run asks for fewer than k
    // and so meets no refusal. A way with three allocations runs for k = 1 to 4, the last time
    // undisturbed.
    for (uint32_t k = 1; isRefused; ++k) {
      SCOPED_TRACE(testing::Message() << "way " << way << ", refusal " << k);
      host::RefuseAllocation(k);
      ways[way]();
      isRefused = host::AllocationsAsked() >= k;
      // Refusing ends here, after the count for this run has been read, so that nothing later in
      // the round is affected.
      host::RefuseAllocation(0);
      ASSERT_TRUE(held() == before);
    }
  }
}

// ---- Images in the process's memory --------------------------------------------------------------------------------

TEST_F(Surfaces, ShowTheirPixelsInTheProcess) {
  AnnounceHeap();
  for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal}) {
    SCOPED_TRACE(placement);
    host::Process process;
    host::InProcess context(process);
    CSurface* surface = Create(Request(Format::DXT1, 36, 36, placement));
    ASSERT_NE(surface, nullptr);
    Fill(surface, 0x5A);
    ExpectFilled(surface, 0x5A);

    // Nobody has written since, so that the image is taken as it is.
    uint8_t* pixels = Lock(surface, kLockRead);
    Unlock(surface);
    // Changed directly in the image after the unlock. A lock that read the surface again would
    // show the pattern's byte instead, 0x5A + 5 * 7 = 125.
    pixels[5] = 1;
    EXPECT_EQ(Lock(surface, kLockRead)[5], 1);
    Unlock(surface);
    // Now the surface has other pixels, and they are read.
    {
      CDevLockGuard lock(pdev);
      SurfaceMarkWritten(surface);
    }
    pixels[5] = 2;
    EXPECT_EQ(Lock(surface, kLockRead)[5], 1);
    Unlock(surface);
    Delete(surface);
  }
}

TEST_F(Surfaces, LeaveNothingInAProcessThatEnds) {
  AnnounceHeap();
  std::vector<CSurface*> surfaces;
  {
    host::Process process;
    host::InProcess context(process);
    for (uint32_t placement : {kSurfaceLocal, kSurfaceLocal, kSurfaceNonLocal, kSurfaceNonLocal}) {
      surfaces.push_back(Create(Request(Format::DXT1, 36, 36, placement)));
      // These locks are left open on purpose, so that the process ends with its surfaces still
      // locked.
      ASSERT_NE(Lock(surfaces.back()), nullptr);
    }
    // The two local surfaces have memory of their own and the two non-local ones share one piece:
    // 2 + 1 = 3.
    EXPECT_EQ(UserMemory(), userMemory + 3);  // the heap has one image
    Unlock(surfaces[0]);
    Delete(surfaces[0]);
    surfaces.erase(surfaces.begin());
    // Deleting a surface doesn't return its memory at once; the count falls when the process ends.
    EXPECT_EQ(UserMemory(), userMemory + 3);
  }
  EXPECT_EQ(UserMemory(), userMemory);
  EXPECT_EQ(session.books.Count(host::Lent::DriverObject), 0u);

  // Its surfaces may be used by others, until somebody deletes them.
  host::Process heir;
  host::InProcess context(heir);
  for (CSurface* surface : surfaces) {
    // The lock taken in the process that ended still counts and is undone here. After that Fill's
    // lock gives the surface a new image, in this process.
    Unlock(surface);
    Fill(surface, 4);
    ExpectFilled(surface, 4);
    Delete(surface);
  }
}

TEST_F(Surfaces, FreeAnImageInItsOwnProcess) {
  host::Process owner, other;
  CSurface* surface;
  {
    host::InProcess context(owner);
    surface = CreateWithImage();
    Fill(surface, 1);
  }
  {
    host::InProcess context(other);
    // The image lies in the owner's memory, which means nothing in this process, so the lock has
    // to fail instead of returning that address.
    EXPECT_EQ(Lock(surface), nullptr);
    Unlock(surface);
    Delete(surface);
    // Making another surface is when given-up images are freed, but this process can't free the
    // owner's memory, so one piece remains.
    Delete(CreateWithImage());
    EXPECT_EQ(UserMemory(), userMemory + 1);
  }
  host::InProcess context(owner);
  // This size and format needs no image in the process, and creating it frees nothing even in the
  // right process. The next surface that does need one sets the freeing off.
  Delete(Create(Request(Format::A8R8G8B8, 64, 64)));
  EXPECT_EQ(UserMemory(), userMemory + 1);
  Delete(CreateWithImage());
  EXPECT_EQ(UserMemory(), userMemory);
}

// Whoever locks a surface first has its image, even if the process that made it has those of others.
TEST_F(Surfaces, HaveTheirImageInTheProcessThatLocksThem) {
  AnnounceHeap();
  for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal}) {
    SCOPED_TRACE(placement);
    host::Process maker, user;
    CSurface *locked, *other;
    {
      host::InProcess context(maker);
      // The image is made at the first lock and not at creation. So locked gets its image here
      // through Fill, while other leaves this block without one.
      locked = CreateWithImage();
      other = Create(Request(Format::DXT1, 36, 36, placement));
      Fill(locked, 1);
    }
    {
      host::InProcess context(user);
      Fill(other, 2);
      ExpectFilled(other, 2);
    }
    host::InProcess context(maker);
    // The first lock in the user's process has tied the image to that process, so even the maker
    // gets null now. Its own surface still works.
    EXPECT_EQ(Lock(other), nullptr);
    Unlock(other);
    ExpectFilled(locked, 1);
    Delete(other);
    Delete(locked);
  }
}

TEST_F(Surfaces, LeaveDamagedMemoryAlone) {
  AnnounceHeap();
  for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal}) {
    SCOPED_TRACE(placement);
    host::Process process;
    host::InProcess context(process);
    CSurface* surface = Create(Request(Format::DXT1, 36, 36, placement));
    Fill(surface, 7);
    uint8_t* pixels = Lock(surface);
    // The guard bytes lie directly before the pixels, and this is the first of them.
    uint8_t* guard = pixels - kGuardBytes;
    // The image gets other bytes than the surface has, so that a copy at the unlock would show.
    std::memset(pixels, 8, ImageBytes(surface));
    ++*guard;
    // With the guard changed, the unlock must not copy the 8s into the surface, and the next lock
    // is refused. Once the guard is right again, the surface still has its 7s.
    Unlock(surface);
    EXPECT_EQ(Lock(surface), nullptr);
    Unlock(surface);
    --*guard;
    ExpectFilled(surface, 7);

    // This time the guard stays changed, so the memory isn't freed by the next creation either. It
    // counts until the process ends with this round.
    ++*guard;
    Delete(surface);
    Delete(CreateWithImage());
    EXPECT_EQ(UserMemory(), userMemory + 1);
  }
}

// DirectDraw may announce another heap, and a larger one needs a larger image.
TEST_F(Surfaces, ShareOneImageOfTheHeapInTheirProcess) {
  host::Process process;
  host::InProcess context(process);
  for (const uint32_t megabytes : {1, 2, 1}) {
    SCOPED_TRACE(megabytes);
    AnnounceHeap(megabytes * kMB);
    // One surface takes 480 * 256 * 4 = 491520 bytes, so two fit into each megabyte and leave
    // 65536 bytes, enough for the small one below. That makes 2 * megabytes + 1 surfaces, three or
    // five.
    const CSurfaceRequest large = Request(Format::A8R8G8B8, 480, 256, kSurfaceNonLocal);
    std::vector<CSurface*> surfaces;
    while (CSurface* surface = Create(large)) surfaces.push_back(surface);
    surfaces.push_back(Create(Request(Format::DXT1, 36, 36, kSurfaceNonLocal)));
    ASSERT_TRUE(surfaces.back() && surfaces.size() == 2 * megabytes + 1);
    // Both are filled before either is read back, so pixels of one that landed in the other would
    // be noticed.
    for (CSurface* surface : {surfaces.front(), surfaces.back()}) Fill(surface, 1);
    for (CSurface* surface : {surfaces.front(), surfaces.back()}) ExpectFilled(surface, 1);
    // One piece of memory serves all surfaces of the heap, also in the second round: an image that
    // has become too small is replaced and not kept next to the larger one.
    EXPECT_EQ(UserMemory(), userMemory + 1);
    for (CSurface* surface : surfaces) Delete(surface);
    RemoveHeap();
  }
}

// A lock that gets no memory says so; its unlock leaves the surface as it was, and the next lock works.
TEST_F(Surfaces, SurviveTheRefusalOfEachThingThatALockNeeds) {
  AnnounceHeap();
  {  // once for all: the list of processes keeps its memory
    host::Process process;
    host::InProcess context(process);
    CSurface* surface = CreateWithImage();
    Fill(surface, 1);
    Delete(surface);
  }
  for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal}) {
    uint32_t refused = 0;
    for (uint32_t k = 1;; ++k) {
      SCOPED_TRACE(testing::Message() << "placement " << placement << ", refusal " << k);
      host::Process process;
      host::InProcess context(process);
      CSurface* surface = Create(Request(Format::DXT1, 36, 36, placement));
      {
        CDevLockGuard lock(pdev);
        // The pixels are written through a direct address and not through Lock, so that the
        // surface has no image yet when refusals begin and its first lock has to ask for
        // everything.
        uint8_t* memory = SurfaceGetAddress(surface, nullptr, 1, 0);
        std::memset(memory, 9, 64);
        DevSurfaceUnmap(surface);
      }
      host::RefuseAllocation(k);
      const uint8_t* pixels = Lock(surface);
      // Tells whether the k-th allocation was asked for at all. The first round in which it wasn't
      // has gone through undisturbed and ends the loop.
      const bool happened = host::AllocationsAsked() >= k;
      Unlock(surface);
      host::RefuseAllocation(0);
      // Not each refusal has to make the lock fail, but at least one must, or the loop would have
      // tested nothing.
      refused += !pixels;
      pixels = Lock(surface);
      ASSERT_NE(pixels, nullptr);
      // The failed lock and its unlock must not have copied an unfilled image over the surface.
      EXPECT_EQ(pixels[0], 9);
      Unlock(surface);
      Delete(surface);
      if (!happened) break;
    }
    EXPECT_GE(refused, 1u);
    EXPECT_EQ(UserMemory(), userMemory);
  }
}

// Only the process itself can free its memory: at its next surface, whatever devices there are by then, or at its end.
TEST_F(Surfaces, LeaveMemoryOfGoneDevicesToTheirProcess) {
  for (const bool otherHeadStays : {false, true}) {
    SCOPED_TRACE(otherHeadStays);
    host::Process returning, ending, staying[2];
    // Each of the four processes is left with two pieces of memory, one for its local surface and
    // one for the heap, hence the 8 below. Nothing in these blocks frees them, though the surfaces
    // are deleted and the heap removed.
    for (host::Process* process : {&returning, &ending, &staying[0], &staying[1]}) {
      host::InProcess context(*process);
      AnnounceHeap();
      CSurface* surfaces[] = {CreateWithImage(), Create(Request(Format::DXT1, 36, 36, kSurfaceNonLocal))};
      for (CSurface* surface : surfaces) {
        Fill(surface, 1);
        Delete(surface);
      }
      RemoveHeap();
    }
    EXPECT_EQ(UserMemory(), userMemory + 8);
    // With head 1 enabled a device remains when head 0 goes; otherwise none does. The memory has
    // to be accounted for in both cases.
    ASSERT_TRUE(!otherHeadStays || session.EnableHead(1));
    pdev->enabled = 0;
    session.DisableHead(0);
    EXPECT_EQ(UserMemory(), userMemory + 8);
    ending.End();
    EXPECT_EQ(UserMemory(), userMemory + 6);

    ASSERT_TRUE(session.EnableHead(0));
    pdev = session.Pdev();
    pdev->enabled = 1;
    // Made outside the four processes, this surface frees none of their memory.
    Delete(Create(Request(Format::A8R8G8B8, 64, 64)));
    EXPECT_EQ(UserMemory(), userMemory + 6);
    {
      host::InProcess context(returning);
      // The same kind of surface, made inside one of them, frees both of its pieces, although the
      // device they were made for is gone: 6 becomes 4.
      Delete(Create(Request(Format::A8R8G8B8, 64, 64)));
      EXPECT_EQ(UserMemory(), userMemory + 4);
    }
    // As many objects remain as there are processes that still hold memory, the two staying ones.
    EXPECT_EQ(session.books.Count(host::Lent::DriverObject), 2u);

    pdev->enabled = 0;
    // Unloading gives up the driver's objects but can't free memory of other processes. The last
    // four pieces go when those processes end.
    session.Unload();
    EXPECT_EQ(session.books.Count(host::Lent::DriverObject), 0u);
    for (host::Process& process : staying) process.End();
    EXPECT_EQ(UserMemory(), userMemory);
    // The next round and TearDown both need a loaded driver and a valid pdev, and the old pointer
    // is no longer one.
    ASSERT_TRUE(session.Load() && session.EnableHead(0));
    pdev = session.Pdev();
    pdev->enabled = 1;
  }
}

// ---- Views ---------------------------------------------------------------------------------------------------------

TEST_F(Surfaces, OutliveTheirViewsAndTheOtherWayRound) {
  const uint32_t before = LocalFree();
  host::Process process;
  host::InProcess context(process);
  for (bool viewFirst : {true, false}) {
    SCOPED_TRACE(viewFirst);
    CSurface* surface = CreateWithImage();
    Fill(surface, 1);
    CDevLockGuard lock(pdev);
    CSurface* view = SurfaceCreateView(surface, nullptr);
    ASSERT_NE(view, nullptr);
    // Fill spoils the image it wrote through, so the pixels that come back through the other one
    // have to come from memory that both share.
    Fill(view, 2);
    ExpectFilled(surface, 2);
    Fill(surface, 3);
    ExpectFilled(view, 3);

    delete (viewFirst ? view : surface);
    Delete(CreateWithImage());  // frees what has been given up
    if (viewFirst) {
      ExpectFilled(surface, 3);
      delete surface;
    } else {
      // Deleting the surface returns its memory although the view still exists. The view is left
      // without pixels: its lock gives null, and whoever holds it still has to delete it.
      EXPECT_EQ(LocalFree(), before);
      EXPECT_EQ(Lock(view), nullptr);
      Unlock(view);
      delete view;
    }
  }
  EXPECT_EQ(LocalFree(), before);
}

// ---- Status --------------------------------------------------------------------------------------------------------

TEST_F(Surfaces, KnowWhoHasToFollowAWrite) {
  CSurfaceRequest request = Request(Format::A8R8G8B8, 64, 1);
  request.column = 9;
  CSurface* surface = Create(request);
  CSurface* buffer = surface->bufferPair.companion;
  ASSERT_NE(buffer, nullptr);
  CDevLockGuard lock(pdev);
  auto dirty = [](const CSurface* one) { return (one->status & kSurfaceDirty) != 0; };

  // While marks are suppressed a write is remembered but makes neither surface dirty, so
  // SurfaceSync has nothing to do. Lifting the suppression makes up for it on both at once.
  SurfaceSyncAndSuppress(surface);
  SurfaceMarkWritten(surface);
  EXPECT_FALSE(dirty(surface) || dirty(buffer));
  EXPECT_FALSE(SurfaceSync(surface));
  SurfaceUnsuppressMarkWritten(surface);
  EXPECT_TRUE(dirty(surface) && dirty(buffer));
  // A sync asked of either one of the pair cleans both, here through the buffer after a write to
  // the main surface.
  EXPECT_TRUE(SurfaceSync(buffer));
  EXPECT_FALSE(dirty(surface) || dirty(buffer));
  EXPECT_FALSE(SurfaceIsSyncing(surface) || SurfaceIsSyncing(buffer));

  delete surface;
}

// Filters read one row more than an odd image has.
TEST_F(Surfaces, OfOddHeightRepeatTheirLastRow) {
  CSurface* surface = Create(Request(Format::A8R8G8B8, 64, 5));
  CSurface* copy = Create(Request(Format::A8R8G8B8, 64, 2));
  auto* pixels = reinterpret_cast<uint32_t*>(Lock(surface));
  ASSERT_NE(pixels, nullptr);
  // Row 4 is the last of five. The pitch is in bytes and pixels has four of them each, hence the
  // division.
  for (uint32_t x = 0; x < 64; ++x) pixels[4 * SurfaceGetPitch(surface) / 4 + x] = 0x1000 + x;
  Unlock(surface);
  {
    CDevLockGuard lock(pdev);
    SurfaceCopyRequest request;
    // The source rectangle ends at row 6 while the image has rows 0 to 4, so its second row is the
    // repeated one.
    request.source = {0, 4, 64, 6};
    request.destination = {0, 0, 64, 2};
    EXPECT_TRUE(SurfaceCopy(copy, surface, &request));
  }
  pixels = reinterpret_cast<uint32_t*>(Lock(copy, kLockRead));
  ASSERT_NE(pixels, nullptr);
  // Row 1 of the copy comes from row 5 of the source and has to equal row 4.
  for (uint32_t x = 0; x < 64; ++x) EXPECT_EQ(pixels[SurfaceGetPitch(copy) / 4 + x], 0x1000 + x);
  Unlock(copy);
  Delete(copy);
  Delete(surface);
}

TEST_F(Surfaces, RepeatTheLastColumnOfNarrowerPlanes) {
  CSurface* luma = Create(Request(Format::L8, 70, 24));
  CSurface* chroma = Create(Request(Format::L8, 70, 24));
  for (CSurface* plane : {luma, chroma}) {
    uint8_t* pixels = Lock(plane);
    ASSERT_NE(pixels, nullptr);
    for (uint32_t y = 0; y < 24; ++y)
      for (uint32_t x = 0; x < 70; ++x) pixels[y * SurfaceGetPitch(plane) + x] = static_cast<uint8_t>(x + 3 * y);
    Unlock(plane);
  }
  {
    CDevLockGuard lock(pdev);
    // The picture covers 40 columns and 16 rows of a 70 x 24 surface and starts at row 4. The rest
    // holds other pixels that must not change.
    luma->planar.width = 40;
    luma->planar.height = 16;
    luma->planar.firstRow = 4;
    luma->planar.chroma = chroma;
    luma->planar.attached = 1;
    SurfaceSync(luma);
    // The planes are separated again before each is locked and deleted by itself.
    luma->planar = {};
  }
  struct Case { CSurface* plane; uint32_t column, top, bottom; };
  // The repeated column lies just right of the picture: 40 for luma in rows 4 to 19, and 20 for
  // chroma in rows 0 to 7, since chroma has half the size.
  for (const Case& test : {Case{luma, 40, 4, 20}, Case{chroma, 20, 0, 8}}) {
    const uint8_t* pixels = Lock(test.plane, kLockRead);
    ASSERT_NE(pixels, nullptr);
    for (uint32_t y = 0; y < 24; ++y)
      for (uint32_t x = 0; x < 70; ++x) {
        // Pixels were x + 3 * y, so a copy of the column to the left is smaller by one. The
        // largest value is 69 + 69 = 138, so nothing wraps in a byte.
        const bool isRepeated = x == test.column && y >= test.top && y < test.bottom;
        ASSERT_EQ(pixels[y * SurfaceGetPitch(test.plane) + x], x - isRepeated + 3 * y) << x << ", " << y;
      }
    Unlock(test.plane);
    Delete(test.plane);
  }
}

// ---- Textures ------------------------------------------------------------------------------------------------------

TEST_F(Surfaces, OfATextureHaveImagesOfTheirOwn) {
  AnnounceHeap();
  struct Case { uint32_t format, width, height, depth, flags; };
  constexpr Case kCases[] = {
      {Format::DXT1, 60, 36, 1, kSurfaceLocal | kSurfaceMipmapped},
      {Format::L8, 62, 30, 1, kSurfaceNonLocal | kSurfaceMipmapped},
      {Format::L8, 15, 15, 1, kSurfaceNonLocal | kSurfaceMipmapped | kSurfaceCube},
      {Format::R5G6B5, 32, 16, 4, kSurfaceNonLocal | kSurfaceMipmapped | kSurfaceVolume},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(testing::Message() << "format " << test.format << ", flags " << test.flags);
    host::Process process;
    host::InProcess context(process);
    CSurfaceRequest request = Request(test.format, test.width, test.height, test.flags);
    request.depth = test.depth;
    request.levels = 4;
    CDevLockGuard lock(pdev);
    CMipCubeTexture* texture = SurfaceCreateTexture(pdev, &request);
    ASSERT_NE(texture, nullptr);
    std::vector<CSurface*> surfaces;
    // Faces that a texture doesn't have give null and are passed over, as are surfaces without an
    // image in the process.
    for (uint32_t level = 0; level < request.levels; ++level)
      for (uint32_t face = 0; face < CMipCubeTexture::kFaces; ++face)
        if (CSurface* surface = GetChainSurface(texture, level, face); surface && ImageBytes(surface))
          surfaces.push_back(surface);
    EXPECT_GE(surfaces.size(), 3u);

    // All are locked at once.
    std::vector<uint8_t*> images;
    // All images are written before any is compared, each from another starting value, so two that
    // overlapped would spoil each other's bytes.
    for (CSurface* surface : surfaces) images.push_back(Lock(surface));
    for (uint32_t i = 0; i < surfaces.size(); ++i) {
      const std::vector<uint8_t> pattern = Pattern(surfaces[i], static_cast<uint8_t>(i * 31));
      std::memcpy(images[i], pattern.data(), pattern.size());
    }
    for (uint32_t i = 0; i < surfaces.size(); ++i) {
      const std::vector<uint8_t> pattern = Pattern(surfaces[i], static_cast<uint8_t>(i * 31));
      EXPECT_EQ(std::memcmp(images[i], pattern.data(), pattern.size()), 0) << "surface " << i;
      Unlock(surfaces[i]);
    }
    delete texture;
  }
}

TEST_F(Surfaces, OfATextureGoOneByOneWithTheirCompanions) {
  const uint32_t before = LocalFree();
  for (uint32_t shape : {0u + kSurfaceMipmapped, kSurfaceMipmapped | kSurfaceCube})
    for (bool bordered : {false, true}) {
      SCOPED_TRACE(testing::Message() << "shape " << shape << ", bordered " << bordered);
      const uint32_t border = bordered ? 2 : 0;
      // The border is added to the size asked for, so both variants have 64 x 64 texels inside and
      // level 1 is 32 wide in either case.
      CSurfaceRequest request = Request(Format::V8U8, 64 + border, 64 + border, kSurfaceLocal | shape);
      if (bordered) request.flags |= kSurfaceBordered;
      request.column = 9;
      request.levels = 7;
      CDevLockGuard lock(pdev);
      CMipCubeTexture* texture = SurfaceCreateTexture(pdev, &request);
      ASSERT_NE(texture, nullptr);
      CSurface* second = GetChainSurface(texture, 1, 0);
      // One surface is converted, but the check further down finds a companion on each surface of
      // the texture.
      CSurface* converted = SurfaceCreateConverted(second);
      ASSERT_NE(converted, nullptr);
      EXPECT_EQ(converted, second->convertedPair.companion);
      EXPECT_EQ(converted->width, 32u);
      EXPECT_EQ(converted->format->id, Format::Q8W8V8U8);

      // A view isn't one of the texture's surfaces.
      delete SurfaceCreateView(second, nullptr);
      EXPECT_EQ(GetChainSurface(texture, 1, 0), second);

      std::vector<CSurface*> surfaces;
      for (uint32_t level = 0; level < request.levels; ++level)
        for (uint32_t face = 0; face < CMipCubeTexture::kFaces; ++face)
          if (CSurface* surface = GetChainSurface(texture, level, face)) surfaces.push_back(surface);
      // From 64 down to 1 there are seven levels, times six faces for a cube.
      EXPECT_EQ(surfaces.size(), shape & kSurfaceCube ? 42u : 7u);
      for (CSurface* surface : surfaces) {
        EXPECT_TRUE(surface->convertedPair.set);
        // The texture itself is never deleted here. Once the last of its surfaces is gone, its
        // memory and that of the companions has to be back.
        delete surface;
      }
      EXPECT_EQ(LocalFree(), before);
    }
}

TEST_F(Surfaces, InAProcessHoldWholeBlocks) {
  host::Process process;
  host::InProcess context(process);
  // The levels have sides of 60, 30, 15 and 7. Those that aren't multiples of four still need
  // whole blocks: 30 pixels take 8 blocks across.
  CSurfaceRequest request = Request(Format::DXT1, 60, 60, kSurfaceSystem | kSurfaceMipmapped);
  request.levels = 4;
  CDevLockGuard lock(pdev);
  CMipCubeTexture* texture = SurfaceCreateTexture(pdev, &request);
  ASSERT_NE(texture, nullptr);
  for (uint32_t level = 0; level < request.levels; ++level) {
    CSurface* surface = GetChainSurface(texture, level, 0);
    // A surface of the same size made by itself has to agree with the level in pitch and size.
    CSurface* single = Create(Request(Format::DXT1, surface->width, surface->height, kSurfaceSystem));
    ASSERT_NE(single, nullptr);
    for (CSurface* one : {surface, single}) {
      const Elements elements(*one);
      std::vector<uint8_t> pixels(elements.SliceBytes()), found(pixels.size());
      for (uint32_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i * 5 + level);
      EXPECT_TRUE(SurfaceUpload(one, WholeUpload(pixels.data(), elements.Pitch())));
      // With the last argument 1 the copy goes the other way, from the surface into found.
      EXPECT_TRUE(SurfaceUpload(one, WholeUpload(found.data(), elements.Pitch(), 1)));
      EXPECT_EQ(found, pixels) << level;
      EXPECT_EQ(SurfaceGetPitch(one), elements.Pitch());
    }
    Delete(single);
  }
  delete texture;
}

// ---- Linear images and non-local memory on several chips -----------------------------------------------------------

class SurfacesOnChips : public testing::TestWithParam<uint32_t> {
 protected:
  std::unique_ptr<CSurface> Create(uint32_t format, uint32_t column, uint32_t usageWord) {
    CSurfaceRequest request = board.Request(format, 100, 37);
    request.column = column;
    request.usageWord = usageWord;
    return std::unique_ptr<CSurface>(SurfaceCreate(board.pdev, &request));
  }
  static std::vector<uint32_t> Pattern(uint32_t seed) {
    std::vector<uint32_t> pixels(100 * 37);
    for (uint32_t i = 0; i < pixels.size(); ++i) pixels[i] = i * 0x10203 + seed;
    return pixels;
  }
  static void Upload(CSurface* surface, std::vector<uint32_t> pixels) {
    EXPECT_TRUE(SurfaceUpload(surface, WholeUpload(pixels.data(), 400)));
  }
  static std::vector<uint32_t> Read(const CSurface* surface, const uint8_t* address) {
    std::vector<uint32_t> pixels(100 * 37);
    // The surface's pitch can be larger than the 400 bytes of a row of pixels, so Read and Write
    // go row by row instead of copying the image in one piece.
    for (uint32_t y = 0; y < 37; ++y) std::memcpy(&pixels[y * 100], address + y * SurfaceGetPitch(surface), 400);
    return pixels;
  }
  static void Write(const CSurface* surface, uint8_t* address, const std::vector<uint32_t>& pixels) {
    for (uint32_t y = 0; y < 37; ++y) std::memcpy(address + y * SurfaceGetPitch(surface), &pixels[y * 100], 400);
  }

  // The order of these three matters: the process has to exist before it is entered, and members
  // are destroyed in reverse, so it is left before it ends and the board goes last.
  SurfaceSession board{host::PlainProfile(1, GetParam())};
  host::Process process;
  host::InProcess context{process};
};
// A class of its own, so that its tests run just for 0x2001, where a lock can lead to a linear
// image.
class SurfacesOnLateChips : public SurfacesOnChips {};
INSTANTIATE_TEST_SUITE_P(Boards, SurfacesOnChips, testing::Values(0x0001, 0x0401, 0x2001));
INSTANTIATE_TEST_SUITE_P(Boards, SurfacesOnLateChips, testing::Values(0x2001));

TEST_P(SurfacesOnChips, PassPixelsOnWhereverTheProcessorSeesThem) {
  struct Case {
    uint32_t column, usageWord;
    bool isLinear[3];  // by lock mode, on late chips
  };
  // Bit 9 asks for a linear image in column 5 and does nothing in column 6, where bit 11 does it.
  // With bit 10 added to bit 9, one lock mode out of three still gets one.
  constexpr Case kCases[] = {
      {5, 0, {false, false, false}},
      {5, 1 << 9, {true, true, true}},
      {6, 1 << 9, {false, false, false}},
      {6, 1 << 11, {true, true, true}},
      {5, 1 << 9 | 1 << 10, {false, true, false}},
  };
  for (const Case& test : kCases) {
    // Made before and after the tested surface and checked at the end, these two show whether
    // anything was written outside it.
    std::unique_ptr<CSurface> before = Create(Format::A8R8G8B8, 5, 0);
    std::unique_ptr<CSurface> surface = Create(Format::A8R8G8B8, test.column, test.usageWord);
    std::unique_ptr<CSurface> after = Create(Format::A8R8G8B8, 5, 0);
    ASSERT_TRUE(before && surface && after);
    Upload(before.get(), Pattern(1));
    Upload(after.get(), Pattern(2));
    // The last mode repeats the first, now that locks of the other kinds have gone before it.
    for (uint32_t mode : {kLockReadWrite, kLockRead, kLockWrite, kLockReadWrite}) {
      SCOPED_TRACE(testing::Message() << "column " << test.column << ", usage " << test.usageWord << ", mode " << mode);
      const bool isLinear = GetParam() >= 0x2000 && test.isLinear[mode];
      const auto drawn = Pattern(100 + mode), written = Pattern(200 + mode);
      Upload(surface.get(), drawn);
      uint32_t offset;
      uint8_t* address = SurfaceLock(surface.get(), mode, &offset);
      ASSERT_NE(address, nullptr);
      // An address in a linear image has no offset to report, and 0xFFFFFFFF says so.
      EXPECT_EQ(offset == 0xFFFFFFFF, isLinear);
      // Who only writes needs no copy of what is there.
      EXPECT_EQ(Read(surface.get(), address) == drawn, mode != kLockWrite || !isLinear);
      if (mode != kLockRead) Write(surface.get(), address, written);
      SurfaceUnlock(surface.get());
      EXPECT_EQ(board.Pixels(*surface), mode == kLockRead ? drawn : written);
    }
    EXPECT_EQ(board.Pixels(*before), Pattern(1));
    EXPECT_EQ(board.Pixels(*after), Pattern(2));
  }
}

TEST_P(SurfacesOnChips, LieInNonLocalMemoryAsTheEngineReadsThem) {
  struct Case { uint32_t format, width, height, flags; };
  constexpr Case kCases[] = {
      {Format::A8R8G8B8, 75, 37, 0}, {Format::R5G6B5, 133, 70, 0},
      {Format::L8, 77, 35, 0},       {Format::A8R8G8B8, 40, 9, kSurfaceInRows},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(testing::Message() << "format " << test.format << ", flags " << test.flags);
    // Two, because images of one process share their memory.
    std::unique_ptr<CSurface> surfaces[2];
    uint8_t* images[2];
    for (uint32_t i : {0, 1}) {
      surfaces[i] = board.Create(test.format, test.width, test.height, test.flags | kSurfaceNonLocal);
      ASSERT_TRUE(surfaces[i]);
      images[i] = SurfaceLock(surfaces[i].get(), kLockReadWrite, nullptr);
      ASSERT_NE(images[i], nullptr);
    }
    const uint32_t bytes = surfaces[0]->bytesPerPixel, pitch = SurfaceGetPitch(surfaces[0].get());
    std::vector<uint32_t> expected[2];
    for (uint32_t i : {0, 1})
      for (uint32_t at = 0; at < test.width * test.height; ++at) {
        // The shift binds before the &, so two-byte pixels are cut to 0xFFFF and four-byte ones
        // are kept whole. The 77 makes the two images differ.
        const uint32_t pixel = (at * 0x01020305 + i * 77) & 0xFFFFFFFF >> (32 - 8 * bytes);
        std::memcpy(images[i] + at / test.width * pitch + at % test.width * bytes, &pixel, bytes);
        expected[i].push_back(pixel);
      }
    // Both are unlocked before either is compared, so that the second unlock can't disturb the
    // first surface unnoticed.
    for (uint32_t i : {0, 1}) SurfaceUnlock(surfaces[i].get());
    for (uint32_t i : {0, 1}) EXPECT_EQ(board.Pixels(*surfaces[i]), expected[i]) << i;
  }
}

// What the processor has written is only where its first lock led it.
TEST_P(SurfacesOnLateChips, ShowTheSamePixelsToEveryLock) {
  for (uint32_t usageWord : {1u << 9, 1u << 9 | 1u << 10}) {
    SCOPED_TRACE(usageWord);
    std::unique_ptr<CSurface> surface = Create(Format::A8R8G8B8, 5, usageWord);
    Upload(surface.get(), Pattern(1));
    uint8_t* address = SurfaceLock(surface.get(), kLockReadWrite, nullptr);
    ASSERT_NE(address, nullptr);
    Write(surface.get(), address, Pattern(2));
    // A lock inside another has to follow the outer one, whatever its own mode would lead to
    // alone, or it would miss what was just written.
    EXPECT_EQ(SurfaceLock(surface.get(), kLockRead, nullptr), address);
    EXPECT_EQ(Read(surface.get(), address), Pattern(2));
    {
      host::Process other;
      host::InProcess inOther(other);
      const uint8_t* seen = SurfaceLock(surface.get(), kLockRead, nullptr);
      // Another process may be refused while the lock is open, but if it gets an address, the new
      // pixels have to be there. The unlock is due in either case.
      if (seen) {
        EXPECT_EQ(Read(surface.get(), seen), Pattern(2));
      }
      SurfaceUnlock(surface.get());
    }
    SurfaceUnlock(surface.get());
    // One lock is still open after the unlock above, so the address remains good, and it is the
    // last unlock that has to bring these pixels to the surface.
    Write(surface.get(), address, Pattern(3));
    SurfaceUnlock(surface.get());
    EXPECT_EQ(board.Pixels(*surface), Pattern(3));

    host::Process other;
    host::InProcess inOther(other);
    const uint8_t* seen = SurfaceLock(surface.get(), kLockRead, nullptr);
    ASSERT_NE(seen, nullptr);
    EXPECT_EQ(Read(surface.get(), seen), Pattern(3));
    SurfaceUnlock(surface.get());
  }
}

TEST_P(SurfacesOnLateChips, MayBeHigherThanTheEngineReaches) {
  constexpr uint32_t kWidth = 64, kHeight = 5000;
  CSurfaceRequest request = board.Request(Format::A8R8G8B8, kWidth, kHeight);
  request.usageWord = 1 << 9;
  std::unique_ptr<CSurface> surface(SurfaceCreate(board.pdev, &request));
  ASSERT_TRUE(surface);
  std::vector<uint32_t> pixels(kWidth * kHeight);
  for (uint32_t i = 0; i < pixels.size(); ++i) pixels[i] = i * 0x10203;
  ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(pixels.data(), kWidth * 4)));
  uint32_t offset;
  auto* seen = reinterpret_cast<uint32_t*>(SurfaceLock(surface.get(), kLockReadWrite, &offset));
  ASSERT_NE(seen, nullptr);
  EXPECT_EQ(offset, 0xFFFFFFFF);
  // 64 * 5000 * 4 = 1280000 bytes are 312.5 pages of 4096, so a size rounded down would cut off
  // the last rows.
  EXPECT_GE(surface->linearLock.mapping.size, pixels.size() * 4);  // the last row ends within a page
  EXPECT_EQ(std::memcmp(seen, pixels.data(), pixels.size() * 4), 0);
  // Inverting changes each pixel, so the comparison after the unlock can't succeed with what was
  // uploaded before.
  for (uint32_t i = 0; i < pixels.size(); ++i) seen[i] = pixels[i] = ~pixels[i];
  SurfaceUnlock(surface.get());
  EXPECT_TRUE(board.Pixels(*surface) == pixels);
}

// Blocks, and surfaces for whose linear image no window is left.
TEST_P(SurfacesOnLateChips, DoWithoutALinearImage) {
  for (uint32_t format : {Format::DXT1, Format::DXT5}) {
    SCOPED_TRACE(format);
    CSurfaceRequest request = board.Request(format, 64, 64);
    request.usageWord = 1 << 9;
    std::unique_ptr<CSurface> blocks(SurfaceCreate(board.pdev, &request));
    ASSERT_TRUE(blocks);
    const Elements elements(*blocks);
    std::vector<uint8_t> pixels(elements.SliceBytes());
    for (uint32_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i * 7 + i / 256);
    ASSERT_TRUE(SurfaceUpload(blocks.get(), WholeUpload(pixels.data(), elements.Pitch())));
    const uint8_t* seen = SurfaceLock(blocks.get(), kLockRead, nullptr);
    ASSERT_NE(seen, nullptr);
    EXPECT_EQ(std::memcmp(seen, pixels.data(), pixels.size()), 0);
    SurfaceUnlock(blocks.get());
  }

  std::vector<std::unique_ptr<CSurface>> holders;
  // Each surface stays locked and so keeps its window. The loop ends with the first lock that gets
  // none, and from then on the next surface has to manage without.
  do holders.push_back(board.Create(Format::A8R8G8B8, 32, 32, kSurfaceLocal | kSurfaceNoViewMode));
  while (SurfaceLock(holders.back().get(), kLockReadWrite, nullptr));
  std::unique_ptr<CSurface> surface = Create(Format::A8R8G8B8, 5, 1 << 9);
  for (bool hasWindow : {false, true}) {
    SCOPED_TRACE(hasWindow);
    // Letting the holders go frees their windows, and the same surface then gets its linear image
    // at the next lock.
    if (hasWindow) holders.clear();
    Upload(surface.get(), Pattern(hasWindow));
    uint8_t* address = SurfaceLock(surface.get(), kLockReadWrite, nullptr);
    ASSERT_NE(address, nullptr);
    EXPECT_EQ(surface->linearLock.companion != nullptr, hasWindow);
    // The processor sees the same pixels either way, so a caller need not know whether there was a
    // window.
    EXPECT_EQ(Read(surface.get(), address), Pattern(hasWindow));
    Write(surface.get(), address, Pattern(7));
    SurfaceUnlock(surface.get());
    EXPECT_EQ(board.Pixels(*surface), Pattern(7));
  }
}

}  // namespace
