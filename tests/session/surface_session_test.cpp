// Surfaces the way applications use them: created, locked, filled and read back, by processes that end when they like
// and on boards that run out of everything.
#include <cstring>

#include "tests/session/surfaces.h"

namespace {

enum Board { kPlain, kLocalRings };

class SurfaceLayer : public testing::TestWithParam<Board> {
 protected:
  SurfaceSession board{GetParam() == kPlain ? host::PlainProfile() : host::LocalRingsProfile()};
  host::Process process;
  host::InProcess context{process};
};
INSTANTIATE_TEST_SUITE_P(Boards, SurfaceLayer, testing::Values(kPlain, kLocalRings));

struct TextureCase {
  const char* name;
  uint32_t format, width, height, depth, levels, flags, column;
};
constexpr TextureCase kTextures[] = {
    {"mip levels", Format::A8R8G8B8, 128, 64, 1, 8, kSurfaceMipmapped, 5},
    {"mip levels as textures", Format::R5G6B5, 64, 64, 1, 7, kSurfaceMipmapped, 10},
    {"small blocks", Format::DXT1, 128, 128, 1, 8, kSurfaceMipmapped, 5},
    {"large blocks", Format::DXT5, 64, 32, 1, 7, kSurfaceMipmapped, 5},
    {"volume", Format::R5G6B5, 64, 32, 4, 7, kSurfaceVolume, 5},
    {"cube", Format::A8R8G8B8, 64, 64, 1, 7, kSurfaceCube, 5},
    {"cube of blocks", Format::DXT1, 64, 64, 1, 7, kSurfaceCube, 5},
};

// One level of one face, with pixels that no other one has.
struct Level {
  explicit Level(CSurface* surface, uint32_t seed)
      : surface(surface), elements(*surface), pixels(elements.SliceBytes() * surface->depth) {
    for (uint32_t i = 0; i < pixels.size(); ++i) pixels[i] = (i * 7 + (i >> 8) * 5) ^ seed * 73;
  }

  BOOL Upload(std::vector<uint8_t>& client, uint32_t download) const {
    SurfaceUploadRequest request = WholeUpload(client.data(), elements.Pitch(), download);
    request.flags |= SurfaceUploadRequest::Box;
    request.back = surface->depth;
    request.clientSlicePitch = elements.SliceBytes();
    return SurfaceUpload(surface, request);
  }
  // The rows of the first slice, where the CPU sees them.
  template <class Visit>
  bool Lock(uint32_t mode, Visit visit) {
    uint8_t* address = SurfaceLock(surface, mode, nullptr);
    const uint32_t pitch = SurfaceGetPitch(surface) * elements.side, rowBytes = elements.columns * elements.bytes;
    for (uint32_t row = 0; address && row < elements.rows; ++row)
      visit(address + row * pitch, &pixels[row * rowBytes], rowBytes);
    SurfaceUnlock(surface);
    return address != nullptr;
  }

  CSurface* surface;
  Elements elements;
  std::vector<uint8_t> pixels;
};

}  // namespace

// All levels are written before the first one is read, one half through locks and the other by uploads; then each is
// read both ways.
TEST_P(SurfaceLayer, LevelsKeepTheirPixels) {
  for (const TextureCase& test : kTextures)
    for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal, kSurfaceSystem}) {
      SCOPED_TRACE(testing::Message() << test.name << ", placement " << placement);
      CSurfaceRequest request = board.Request(test.format, test.width, test.height, test.flags | placement);
      request.depth = test.depth;
      request.levels = test.levels;
      request.column = test.column;
      std::unique_ptr<CMipCubeTexture> texture(SurfaceCreateTexture(board.pdev, &request));
      ASSERT_TRUE(texture);

      std::vector<Level> levels;
      for (uint32_t face = 0; face < (test.flags & kSurfaceCube ? 6u : 1u); ++face)
        for (uint32_t level = 0; level < test.levels; ++level) {
          CSurface* surface = GetChainSurface(texture.get(), level, face);
          ASSERT_NE(surface, nullptr);
          levels.emplace_back(surface, levels.size());
        }
      for (uint32_t i = 0; i < levels.size(); ++i) {
        Level& level = levels[i];
        ASSERT_TRUE(level.Upload(level.pixels, 0)) << i;
        if (i % 2) continue;
        for (uint32_t at = 0; at < level.elements.SliceBytes(); ++at) level.pixels[at] ^= 0xFF;
        ASSERT_TRUE(level.Lock(kLockReadWrite, [](uint8_t* there, const uint8_t* pixels, uint32_t bytes) {
          std::memcpy(there, pixels, bytes);
        }));
      }
      for (uint32_t i = 0; i < levels.size(); ++i) {
        Level& level = levels[i];
        std::vector<uint8_t> found(level.pixels.size());
        ASSERT_TRUE(level.Upload(found, 1));
        EXPECT_EQ(found, level.pixels) << i;
        uint32_t wrongRows = 0;
        ASSERT_TRUE(level.Lock(kLockRead, [&](const uint8_t* there, const uint8_t* pixels, uint32_t bytes) {
          wrongRows += std::memcmp(there, pixels, bytes) != 0;
        }));
        EXPECT_EQ(wrongRows, 0u) << i;
      }
    }
}

// A process ends with surfaces locked and their images open. Whoever deletes them later finds them whole.
TEST_P(SurfaceLayer, ProcessesLeaveNothingBehind) {
  const uint32_t before = VidMemLocalFree(board.pdev->vidMem->layout, 0, 1);
  const uint32_t userMemory = board.session.books.Count(host::Lent::UserMemory);
  std::vector<std::unique_ptr<CSurface>> surfaces;
  {
    host::Process ending;
    host::InProcess inEnding(ending);
    for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal, kSurfaceSystem})
      for (uint32_t format : {Format::A8R8G8B8, Format::DXT1}) {
        surfaces.push_back(board.Create(format, 36, 36, placement));
        ASSERT_TRUE(surfaces.back());
        ASSERT_NE(SurfaceLock(surfaces.back().get(), kLockReadWrite, nullptr), nullptr);
      }
    EXPECT_GT(board.session.books.Count(host::Lent::UserMemory), userMemory);
  }
  EXPECT_EQ(board.session.books.Count(host::Lent::UserMemory), userMemory);
  EXPECT_EQ(board.session.books.Count(host::Lent::DriverObject), 0u);

  for (auto& surface : surfaces) {
    SurfaceUnlock(surface.get());
    const bool isGone = surface->placedKind == MemoryKind::DriverUser;
    EXPECT_EQ(SurfaceLock(surface.get(), kLockRead, nullptr) == nullptr, isGone);
    SurfaceUnlock(surface.get());
  }
  surfaces.clear();
  EXPECT_EQ(VidMemLocalFree(board.pdev->vidMem->layout, 0, 1), before);
}

// Whatever is missing, the call says so, and works as soon as it is there.
TEST_P(SurfaceLayer, CallsSayWhatTheyCantDo) {
  using Call = BOOL (*)(CSurface* surface, CSurface* inProcess);
  constexpr Call kLock = [](CSurface* surface, CSurface*) -> BOOL {
    const bool isLocked = SurfaceLock(surface, kLockReadWrite, nullptr) != nullptr;
    SurfaceUnlock(surface);
    return isLocked;
  };
  constexpr Call kCopy = [](CSurface* surface, CSurface* inProcess) -> BOOL {
    SurfaceCopyRequest request;
    request.source = request.destination = {0, 0, 36, 36};
    return SurfaceCopy(inProcess, surface, &request);
  };
  constexpr Call kUpload = [](CSurface* surface, CSurface*) -> BOOL {
    std::vector<uint8_t> pixels(36 * 36 * 4);
    return SurfaceUpload(surface, WholeUpload(pixels.data(), Elements(*surface).Pitch(), 1));
  };
  const auto fixed = [&] { return board.Create(Format::A8R8G8B8, 36, 36, kSurfaceLocal | kSurfaceNoViewMode); };

  // Images that have a window for good leave none to others: those of the same kind can't be seen at all, and the rest
  // only as copies.
  std::vector<std::unique_ptr<CSurface>> holders;
  do {
    holders.push_back(fixed());
    ASSERT_TRUE(holders.back());
    ASSERT_LE(holders.size(), kSlotCount);
  } while (kLock(holders.back().get(), nullptr));

  auto plain = board.Create(Format::A8R8G8B8, 36, 36), blocks = board.Create(Format::DXT1, 36, 36);
  auto target = board.Create(Format::A8R8G8B8, 36, 36, kSurfaceSystem);
  auto blockTarget = board.Create(Format::DXT1, 36, 36, kSurfaceSystem);
  ASSERT_TRUE(plain && blocks && target && blockTarget);

  for (Call call : {kLock, kCopy, kUpload}) {
    EXPECT_FALSE(call(holders.back().get(), target.get()));
    host::RefuseAllocation(1, 100);
    EXPECT_FALSE(call(plain.get(), target.get()));
    EXPECT_FALSE(call(blocks.get(), blockTarget.get()));
    host::RefuseAllocation(0);
    EXPECT_TRUE(call(plain.get(), target.get()));
    EXPECT_TRUE(call(blocks.get(), blockTarget.get()));
  }
  holders.erase(holders.begin());
  for (Call call : {kLock, kCopy, kUpload}) EXPECT_TRUE(call(holders.back().get(), target.get()));
}

TEST_P(SurfaceLayer, MemoryOfOthersIsRefused) {
  struct { uint32_t reserved[2]; void* memory; } record = {};
  const auto* pointer = &record;
  constexpr uint32_t kWidth = 32, kHeight = 16, kBytes = kWidth * kHeight * 4;
  uint8_t kernel[kBytes + 16] = {};

  // Neighbours on both sides in the board's memory.
  std::unique_ptr<CSurface> surfaces[3];
  std::vector<uint32_t> grey(kWidth * kHeight, 0x808080);
  for (auto& surface : surfaces) {
    surface = board.Create(Format::A8R8G8B8, kWidth, kHeight);
    ASSERT_TRUE(surface);
    ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(grey.data(), kWidth * 4)));
  }

  CSurfaceRequest request = board.Request(Format::A8R8G8B8, kWidth, kHeight, kSurfaceSystem | kSurfaceClientMemory);
  request.clientAddress = reinterpret_cast<uint32_t>(&pointer);
  auto* client = static_cast<uint8_t*>(host::Process::Current().Allocate(kBytes + 16));
  for (void* memory : {static_cast<void*>(kernel), static_cast<void*>(client + 32), static_cast<void*>(nullptr)}) {
    record.memory = memory;
    std::unique_ptr<CSurface> surface(SurfaceCreate(board.pdev, &request));
    ASSERT_TRUE(surface);
    EXPECT_EQ(SurfaceLock(surface.get(), kLockReadWrite, nullptr), nullptr);
    SurfaceUnlock(surface.get());
    EXPECT_FALSE(SurfaceUpload(surface.get(), WholeUpload(grey.data(), kWidth * 4)));
    record.memory = client;
    EXPECT_EQ(SurfaceLock(surface.get(), kLockReadWrite, nullptr), client);
    SurfaceUnlock(surface.get());
  }
  EXPECT_EQ(std::count(std::begin(kernel), std::end(kernel), 0), kBytes + 16);

  host::Process::Current().Free(client);
  EXPECT_FALSE(SurfaceUpload(surfaces[1].get(), WholeUpload(client, kWidth * 4)));
  EXPECT_FALSE(SurfaceUpload(surfaces[1].get(), WholeUpload(client, kWidth * 4, 1)));
  for (auto& surface : surfaces) EXPECT_EQ(board.Pixels(*surface), grey);
}
