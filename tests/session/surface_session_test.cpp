// Surfaces the way applications use them: created, locked, filled and read back, by processes that end when they like
// and on boards that run out of everything.
#include <cstring>
#include <random>

#include "tests/random.h"
#include "tests/session/surfaces.h"

namespace {

// Writes known images into surfaces in local, non-local and system memory, and checks that they
// come back whole while windows, allocations, processes or parent surfaces run out or go away. A
// Level pairs one surface with the pixels it should hold and moves them by lock or upload, so a
// test writes through one path and reads through another. The fixture loads a session for the
// board under test and makes one process current, in which the test body runs. Failures are
// provoked through the host, which refuses the k-th allocation or ends a process, and the same
// call has to work again once the cause is gone.
enum Board { kPlain, kLocalRings, kLaterChip, kEnginePages, kSmallAperture };

// The engine-pages board replaces the whole profile, while the later chip and the small aperture
// of 16 MiB alter a single field of the plain one. An added board that combines two of these has
// to mind the order of the lines.
host::BoardProfile ProfileOf(Board board) {
  host::BoardProfile profile = board == kLocalRings ? host::LocalRingsProfile() : host::PlainProfile();
  if (board == kLaterChip) profile.board.chipWord = 0x0401;
  if (board == kEnginePages) profile = host::EnginePagesProfile();
  if (board == kSmallAperture) profile.board.apertureBytes = 16u << 20;
  return profile;
}

struct TextureCase {
  const char* name;
  uint32_t format, width, height, depth, levels, flags, column;
};
// Levels count down to the one of 1 x 1: a width of 100 halves to 50, 25, 12, 6, 3 and 1, which
// makes 7. The longer side decides, so 32 x 64 has 7 as well. Depth doesn't lengthen the chain in
// any row.
constexpr TextureCase kTextures[] = {
    {"mip levels", Format::A8R8G8B8, 128, 64, 1, 8, kSurfaceMipmapped, 5},
    {"odd mip levels", Format::L8, 100, 30, 1, 7, kSurfaceMipmapped, 5},
    {"odd mip levels of blocks", Format::DXT1, 60, 36, 1, 6, kSurfaceMipmapped, 5},
    {"mip levels as textures", Format::R5G6B5, 64, 64, 1, 7, kSurfaceMipmapped, 10},
    {"small blocks", Format::DXT1, 128, 128, 1, 8, kSurfaceMipmapped, 5},
    {"large blocks", Format::DXT5, 64, 32, 1, 7, kSurfaceMipmapped, 5},
    {"volume", Format::R5G6B5, 64, 32, 4, 7, kSurfaceVolume, 5},
    {"odd volume", Format::A8R8G8B8, 40, 24, 3, 6, kSurfaceVolume, 5},
    {"volume of odd height", Format::A8R8G8B8, 105, 71, 5, 7, kSurfaceVolume, 5},
    {"volume of blocks", Format::DXT5, 32, 64, 4, 7, kSurfaceVolume, 5},
    {"odd volume of blocks", Format::DXT1, 36, 20, 5, 6, kSurfaceVolume, 5},
    {"cube", Format::A8R8G8B8, 64, 64, 1, 7, kSurfaceCube, 5},
    {"cube of blocks", Format::DXT1, 64, 64, 1, 7, kSurfaceCube, 5},
};

// One level of one face, with pixels that no other one has.
struct Level {
  // The size of the image comes from elements, so elements must stay declared ahead of pixels;
  // members are initialized in the order of their declaration, whatever the list here says.
  explicit Level(CSurface* surface, uint32_t seed)
      : surface(surface), elements(*surface), pixels(elements.SliceBytes() * surface->depth) {
    // Only the low byte is kept. The second term breaks the period of 256 that i * 7 alone would
    // have: byte 0 gives 0 and byte 256 gives 5 before the seed is mixed in. As 73 is odd, seeds
    // below 256 yield different images; with seed 1, byte 1 is 7 ^ 73 = 78.
    for (uint32_t i = 0; i < pixels.size(); ++i) pixels[i] = (i * 7 + (i >> 8) * 5) ^ seed * 73;
  }

  // Moves the box of all slices at once. The client's image is packed, with no gap between rows or
  // slices, so the vector must hold at least as many bytes as pixels does; with download set it is
  // the one written to.
  BOOL Upload(std::vector<uint8_t>& client, uint32_t download) const {
    SurfaceUploadRequest request = WholeUpload(client.data(), elements.Pitch(), download);
    request.flags |= SurfaceUploadRequest::Box;
    request.back = surface->depth;
    request.clientSlicePitch = elements.SliceBytes();
    return SurfaceUpload(surface, request);
  }
  // The rows of all slices, where the CPU sees them.
  template <class Visit>
  bool Lock(uint32_t mode, Visit visit) {
    // A refused lock gives null. Then the loop visits no row, the unlock still follows, and the
    // caller gets false.
    uint8_t* address = SurfaceLock(surface, mode, nullptr);
    // The surface's pitch counts a row of texels, but a row of blocks covers four of them, hence
    // the factor. For DXT1 at a width of 36 there are 9 blocks of 8 bytes, so 72 bytes are visited
    // in every row of blocks.
    const uint32_t pitch = SurfaceGetPitch(surface) * elements.side, rowBytes = elements.columns * elements.bytes;
    // One counter runs through the rows of all slices. With 32 rows to a slice, row 70 is row 6 of
    // slice 2 in the surface, while in the packed image it simply starts at 70 * rowBytes.
    for (uint32_t row = 0; address && row < elements.rows * surface->depth; ++row)
      visit(address + row / elements.rows * SlicePitch() + row % elements.rows * pitch, &pixels[row * rowBytes],
            rowBytes);
    SurfaceUnlock(surface);
    return address != nullptr;
  }
  // The distance between slices depends on which memory the lock shows, so the backings are asked
  // first. System memory without one is packed like the client's image, and otherwise the
  // footprint of the whole volume is divided evenly among its slices.
  uint32_t SlicePitch() const {
    if (surface->hasUserBacking) return surface->userBacking.slicePitch;
    if (surface->hasSharedBacking) return surface->sharedBacking.slicePitch;
    if (SurfaceIsSystemMemory(surface)) return elements.SliceBytes();
    return SurfaceFootprint(surface->layouts[kUsageMemory]) / surface->depth;
  }

  CSurface* surface;
  Elements elements;
  std::vector<uint8_t> pixels;
};

enum Way { kByLock, kByUpload, kByCopy };

class SurfaceLayer : public testing::TestWithParam<Board> {
 protected:
  // Counts k from 1. The caller raises it until the result is false, which means that the move
  // asked for fewer than k things and so ran undisturbed. One is added to answered when the first
  // move reports failure, so that the caller can tell whether any refusal came through at all.
  bool RefusedMove(uint32_t placement, uint32_t format, Way way, bool isOut, uint32_t k, uint32_t* answered);

  // Members go in reverse order: the context is left first, then the process ends, and the session
  // unloads last, when its check for leftovers no longer sees what the process held.
  SurfaceSession board{ProfileOf(GetParam())};
  host::Process process;
  host::InProcess context{process};
};

// Moves an image into a new surface of a new process, or out of it, while the k-th thing that is asked for is refused,
// and then once more. False when fewer things are asked for.
bool SurfaceLayer::RefusedMove(uint32_t placement, uint32_t format, Way way, bool isOut, uint32_t k,
                               uint32_t* answered) {
  // Every attempt gets a process of its own, so no view opened by an earlier attempt is there to
  // be reused and hide a refusal. The surfaces are declared later and therefore go before the
  // process does.
  host::Process fresh;
  host::InProcess inFresh(fresh);
  const auto surface = board.Create(format, 36, 36, placement), other = board.Create(format, 36, 36, kSurfaceSystem);
  // ASSERT macros return without a value and can't be used in a function that returns bool.
  if (!surface || !other) std::abort();
  // Both have seed 1 and the same size, so their images are equal and one expected image serves
  // for either direction.
  Level inSurface(surface.get(), 1), inOther(other.get(), 1);
  const std::vector<uint8_t>& image = inSurface.pixels;
  std::vector<uint8_t> found(image.size());
  // Fills the source before anything is refused. For a move out that is the surface under test,
  // otherwise the other one, which matters to the copy alone.
  EXPECT_TRUE((isOut ? inSurface : inOther).Upload(inSurface.pixels, 0));

  // The position in found is set anew on each call, so the second move writes from the start
  // again, over whatever a failed first one left.
  const auto move = [&]() -> bool {
    SurfaceCopyRequest copy;
    copy.source = copy.destination = {0, 0, 36, 36};
    uint8_t* at = found.data();
    switch (way) {
      case kByUpload: return inSurface.Upload(isOut ? found : inSurface.pixels, isOut);
      // The destination comes first, then the source.
      case kByCopy: return SurfaceCopy((isOut ? other : surface).get(), (isOut ? surface : other).get(), &copy);
      case kByLock:
        // Rows come in the order of the packed image, so advancing by the bytes of a row is enough
        // to gather them in found. On the way in found isn't touched and each row is taken from
        // the Level's own image.
        return inSurface.Lock(isOut ? kLockRead : kLockReadWrite,
                              [&](uint8_t* there, const uint8_t* row, uint32_t bytes) {
                                std::memcpy(isOut ? at : there, isOut ? there : row, bytes);
                                at += bytes;
                              });
    }
    return false;
  };
  // A move out by lock or upload has already put the pixels into found, and the short circuit
  // keeps them from being overwritten. Otherwise the destination is read back: the other surface
  // after a copy out, the surface under test after any move in.
  const auto expectMoved = [&] {
    const bool isFound = isOut && way != kByCopy;
    EXPECT_TRUE(isFound || (isOut ? inOther : inSurface).Upload(found, 1));
    EXPECT_EQ(found, image) << "refusal " << k;
  };
  host::RefuseAllocation(k);
  // The two declarators are evaluated in order, so the count is taken after the move. If a move
  // asks for 5 things and k is 7, nothing was refused and the result is false.
  const bool isDone = move(), isRefused = host::AllocationsAsked() >= k;
  // Refusals must end before the pixels are read back, or the check itself could run into one.
  host::RefuseAllocation(0);
  if (isDone) expectMoved();
  *answered += !isDone;
  EXPECT_TRUE(move()) << "refusal " << k;
  expectMoved();
  return isRefused;
}

INSTANTIATE_TEST_SUITE_P(Boards, SurfaceLayer, testing::Values(kPlain, kLocalRings, kLaterChip));

// Adds nothing to its base but a name of its own, since parameters are given per fixture class and
// these tests need other boards.
class SurfaceWindows : public SurfaceLayer {};
INSTANTIATE_TEST_SUITE_P(Boards, SurfaceWindows, testing::Values(kPlain, kLocalRings, kEnginePages, kSmallAperture));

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

      // Images are stored face after face, so level 2 of face 1 of a cube with 7 levels is number
      // 9. The number is also the seed, and a cube's 42 images all differ.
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
        // Flips all bits of the expected image, so each byte that the lock fails to replace still
        // has its uploaded value and shows up as wrong.
        for (uint8_t& byte : level.pixels) byte ^= 0xFF;
        ASSERT_TRUE(level.Lock(kLockReadWrite, [](uint8_t* there, const uint8_t* pixels, uint32_t bytes) {
          std::memcpy(there, pixels, bytes);
        }));
      }
      for (uint32_t i = 0; i < levels.size(); ++i) {
        Level& level = levels[i];
        std::vector<uint8_t> found(level.pixels.size());
        ASSERT_TRUE(level.Upload(found, 1));
        EXPECT_EQ(found, level.pixels) << i;
        // Counts the wrong rows instead of expecting each to be right, which keeps a failure down
        // to one message for a level.
        uint32_t wrongRows = 0;
        ASSERT_TRUE(level.Lock(kLockRead, [&](const uint8_t* there, const uint8_t* pixels, uint32_t bytes) {
          wrongRows += std::memcmp(there, pixels, bytes) != 0;
        }));
        EXPECT_EQ(wrongRows, 0u) << i;
      }
    }
}

// Those that find no window are seen as copies; the engine finds the pixels of all of them in its memory.
TEST_P(SurfaceWindows, MoreAreLockedThanThereAreWindows) {
  constexpr uint32_t kSurfaces = 25;
  static_assert(kSurfaces > kSlotCount);
  struct Kind { uint32_t format, column, flags; };
  // The first four surfaces take entry 0, and the others cycle through the remaining four: surface
  // 4 takes entry 1, surface 7 entry 4 and surface 8 entry 1 again.
  constexpr Kind kKinds[] = {{Format::A8R8G8B8, 10, kSurfaceLocal},
                             {Format::R5G6B5, 5, kSurfaceLocal},
                             {Format::A8R8G8B8, 5, kSurfaceLocal | kSurfaceInRows},
                             {Format::L8, 10, kSurfaceLocal},
                             {Format::A8R8G8B8, 5, kSurfaceLocal}};
  std::vector<std::unique_ptr<CSurface>> surfaces;
  std::vector<Level> images;
  for (uint32_t i = 0; i < kSurfaces; ++i) {
    // Wide texels of textures can only be seen in windows.
    const Kind& kind = kKinds[i < 4 ? 0 : 1 + i % 4];
    // No two widths are alike, from 30 for the first to 342 for the last, and heights lie between
    // 85 and 115. Surface 8 is 134 x 90.
    CSurfaceRequest request = board.Request(kind.format, 30 + 13 * i, 85 + 5 * (i % 7), kind.flags);
    request.column = kind.column;
    surfaces.emplace_back(SurfaceCreate(board.pdev, &request));
    ASSERT_TRUE(surfaces.back());
    images.emplace_back(surfaces.back().get(), i);
  }
  // Level's own Lock unlocks before it returns, so it can't serve here, where the locks are held
  // together. This one leaves out block rows and slices, which is enough for these kinds: none is
  // compressed and none has depth.
  const auto forRows = [](Level& image, uint8_t* address, auto visit) {
    const uint32_t bytes = image.elements.columns * image.elements.bytes, pitch = SurfaceGetPitch(image.surface);
    for (uint32_t row = 0; row < image.elements.rows; ++row)
      visit(address + row * pitch, &image.pixels[row * bytes], bytes);
  };

  std::vector<uint8_t*> addresses;
  // No pixel is written until every lock is held. A window taken from one surface for a later one
  // would make its address useless, and the writes below would show it.
  for (Level& image : images) {
    addresses.push_back(SurfaceLock(image.surface, kLockReadWrite, nullptr));
    ASSERT_NE(addresses.back(), nullptr);
  }
  for (uint32_t i = 0; i < kSurfaces; ++i) forRows(images[i], addresses[i], std::memcpy);
  // 7 and 25 have no common factor, so each surface is unlocked exactly once, in the order 3, 10,
  // 17, 24, 6 and so on, unlike the order of the locks. Another count of surfaces has to keep that
  // property, here and for the factor 4 at the end.
  for (uint32_t i = 0; i < kSurfaces; ++i) SurfaceUnlock(images[(i * 7 + 3) % kSurfaces].surface);

  for (Level& image : images) {
    const auto pixels = board.Pixels(*image.surface);
    uint32_t wrong = 0;
    // The engine's reading has a word for each pixel, of which only the first bytes are compared:
    // 2 for R5G6B5, 1 for L8.
    for (uint32_t i = 0; i < pixels.size(); ++i)
      wrong += std::memcmp(&pixels[i], &image.pixels[i * image.elements.bytes], image.elements.bytes) != 0;
    EXPECT_EQ(wrong, 0u) << &image - images.data();
  }
  for (uint32_t i = 0; i < kSurfaces; ++i) {
    // These locks are kept too, so later surfaces are read while the earlier ones still hold their
    // windows.
    uint8_t* address = SurfaceLock(images[i].surface, kLockRead, nullptr);
    ASSERT_NE(address, nullptr);
    uint32_t wrongRows = 0;
    forRows(images[i], address, [&](const uint8_t* there, const uint8_t* pixels, uint32_t bytes) {
      wrongRows += std::memcmp(there, pixels, bytes) != 0;
    });
    EXPECT_EQ(wrongRows, 0u) << i;
  }
  for (uint32_t i = 0; i < kSurfaces; ++i) SurfaceUnlock(images[(i * 4 + 1) % kSurfaces].surface);
}

// A process ends with surfaces locked and their images open. Whoever deletes them later, with or without an unlock,
// finds them whole.
TEST_P(SurfaceLayer, ProcessesLeaveNothingBehind) {
  const uint32_t before = VidMemLocalFree(board.pdev->vidMem->layout, 0, 1);
  const uint32_t userMemory = board.session.books.Count(host::Lent::UserMemory);
  const CDescriptorSlots* slots = board.pdev->vidMem->slots;
  // Counts the free slots, those bound to nothing. The same count at the end shows that no surface
  // kept its window.
  const auto windows = std::count(std::begin(slots->bound), std::end(slots->bound), nullptr);
  std::vector<std::unique_ptr<CSurface>> surfaces;
  {
    // The context goes before the process at the closing brace, so the process ends with six
    // surfaces still locked. Their objects live on in the vector outside.
    host::Process ending;
    host::InProcess inEnding(ending);
    for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal, kSurfaceSystem})
      for (uint32_t format : {Format::A8R8G8B8, Format::DXT1}) {
        surfaces.push_back(board.Create(format, 36, 36, placement));
        ASSERT_TRUE(surfaces.back());
        ASSERT_NE(SurfaceLock(surfaces.back().get(), kLockReadWrite, nullptr), nullptr);
      }
    // Makes sure that the process really held images, without which the comparison after its end
    // would prove nothing.
    EXPECT_GT(board.session.books.Count(host::Lent::UserMemory), userMemory);
  }
  EXPECT_EQ(board.session.books.Count(host::Lent::UserMemory), userMemory);
  EXPECT_EQ(board.session.books.Count(host::Lent::DriverObject), 0u);

  for (auto& surface : surfaces) {
    SurfaceUnlock(surface.get());
    // Memory of this kind belonged to the ended process and can't be locked any more, so null is
    // expected. The other kinds must lock again from the process that is current now.
    const bool isGone = surface->placedKind == MemoryKind::DriverUser;
    EXPECT_EQ(SurfaceLock(surface.get(), kLockRead, nullptr) == nullptr, isGone);
    SurfaceUnlock(surface.get());
  }
  // Results are ignored, since some surfaces have lost their memory. The rest are locked once more
  // so that they are deleted in that state.
  for (auto& surface : surfaces) SurfaceLock(surface.get(), kLockReadWrite, nullptr);
  surfaces.clear();
  EXPECT_EQ(VidMemLocalFree(board.pdev->vidMem->layout, 0, 1), before);
  EXPECT_EQ(std::count(std::begin(slots->bound), std::end(slots->bound), nullptr), windows);
}

// A surface and its view, of which either goes first. What is left without memory says so.
TEST_P(SurfaceLayer, ViewsAndSurfacesOutliveEachOther) {
  const uint32_t before = VidMemLocalFree(board.pdev->vidMem->layout, 0, 1);
  for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal, kSurfaceSystem})
    for (uint32_t format : {Format::A8R8G8B8, Format::DXT1})
      for (bool isLevel : {false, true})
        for (bool viewFirst : {false, true}) {
          SCOPED_TRACE(testing::Message() << "placement " << placement << ", format " << format << ", level " << isLevel
                                          << ", view first " << viewFirst);
          CSurfaceRequest request = board.Request(format, 36, 36, placement);
          if (isLevel) request.flags |= kSurfaceMipmapped;
          // Exactly one of the two owners is filled. A level belongs to its texture, so the
          // surface itself is only borrowed.
          std::unique_ptr<CMipCubeTexture> texture(isLevel ? SurfaceCreateTexture(board.pdev, &request) : nullptr);
          std::unique_ptr<CSurface> plain(isLevel ? nullptr : SurfaceCreate(board.pdev, &request));
          CSurface* surface = isLevel ? GetChainSurface(texture.get(), 0, 0) : plain.get();
          ASSERT_TRUE(surface);
          std::unique_ptr<CSurface> view(SurfaceCreateView(surface, nullptr));
          ASSERT_TRUE(view);

          // Both have the same seed because they describe the same memory: what goes in through
          // the view must come out through the surface.
          Level whole(surface, 3), seen(view.get(), 3);
          std::vector<uint8_t> found(whole.pixels.size());
          ASSERT_TRUE(seen.Upload(seen.pixels, 0));
          ASSERT_TRUE(whole.Upload(found, 1));
          EXPECT_EQ(found, whole.pixels);
          // The lock is left open on purpose in both branches: in one the view is deleted with it,
          // in the other the surface is deleted beneath it.
          EXPECT_TRUE(SurfaceLock(view.get(), kLockReadWrite, nullptr));
          if (viewFirst) {
            view.reset();
            // Cleared, as it still holds the right pixels from the download above and a call that
            // moved nothing would pass.
            found.assign(found.size(), 0);
            ASSERT_TRUE(whole.Upload(found, 1));
            EXPECT_EQ(found, whole.pixels);
            continue;
          }
          // One of these is empty and its reset does nothing. From here on surface and whole refer
          // to a deleted object, and only view and seen may be used.
          texture.reset();
          plain.reset();
          SurfaceUnlock(view.get());
          // The memory is given back although the view still exists. The check stands before the
          // next surface is created, which takes local memory itself.
          EXPECT_EQ(VidMemLocalFree(board.pdev->vidMem->layout, 0, 1), before);
          auto other = board.Create(format, 36, 36);
          ASSERT_TRUE(other);
          for (uint32_t mode : {kLockReadWrite, kLockRead}) {
            EXPECT_FALSE(SurfaceLock(view.get(), mode, nullptr));
            SurfaceUnlock(view.get());
          }
          for (uint32_t download : {0, 1}) EXPECT_FALSE(seen.Upload(found, download));
          SurfaceCopyRequest copy;
          SurfaceFillRequest fill;
          copy.source = copy.destination = fill.rectangle = {0, 0, 36, 36};
          EXPECT_FALSE(SurfaceCopy(view.get(), other.get(), &copy));
          EXPECT_FALSE(SurfaceCopy(other.get(), view.get(), &copy));
          EXPECT_FALSE(SurfaceFill(view.get(), &fill));
        }
  EXPECT_EQ(VidMemLocalFree(board.pdev->vidMem->layout, 0, 1), before);
}

// Whatever is missing, the call says so, and works as soon as it is there.
TEST_P(SurfaceLayer, CallsSayWhatTheyCantDo) {
  using Call = BOOL (*)(CSurface* surface, CSurface* inProcess);
  // The lambdas capture nothing, so they convert to plain function pointers and can be run through
  // in one loop. What a call doesn't need, such as the second surface here, it ignores.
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
    // Also enough for the compressed surface, whose 81 blocks of 8 bytes take 648 of the 5184.
    std::vector<uint8_t> pixels(36 * 36 * 4);
    return SurfaceUpload(surface, WholeUpload(pixels.data(), Elements(*surface).Pitch(), 1));
  };
  const auto fixed = [&] { return board.Create(Format::A8R8G8B8, 36, 36, kSurfaceLocal | kSurfaceNoViewMode); };

  // Images that have a window for good leave none to others: those of the same kind can't be seen at all, and the rest
  // only as copies.
  std::vector<std::unique_ptr<CSurface>> holders;
  // The loop ends with the first image that can't be locked, so the last holder is the one without
  // a window and all before it have theirs. If as many as kSlotCount got one, the next round would
  // stop at the assertion.
  do {
    holders.push_back(fixed());
    ASSERT_TRUE(holders.back());
    ASSERT_LE(holders.size(), kSlotCount);
  } while (kLock(holders.back().get(), nullptr));

  auto plain = board.Create(Format::A8R8G8B8, 36, 36), blocks = board.Create(Format::DXT1, 36, 36);
  auto target = board.Create(Format::A8R8G8B8, 36, 36, kSurfaceSystem);
  auto blockTarget = board.Create(Format::DXT1, 36, 36, kSurfaceSystem);
  ASSERT_TRUE(plain && blocks && target && blockTarget);

  // The last holder fails even with memory to spare, as it lacks a window. The other two fail only
  // while allocations are refused, and succeed right after with the same surfaces.
  for (Call call : {kLock, kCopy, kUpload}) {
    EXPECT_FALSE(call(holders.back().get(), target.get()));
    host::RefuseAllocation(1, 100);
    EXPECT_FALSE(call(plain.get(), target.get()));
    EXPECT_FALSE(call(blocks.get(), blockTarget.get()));
    host::RefuseAllocation(0);
    EXPECT_TRUE(call(plain.get(), target.get()));
    EXPECT_TRUE(call(blocks.get(), blockTarget.get()));
  }
  // Deleting the first holder frees its window, which is all that the last one was waiting for.
  holders.erase(holders.begin());
  for (Call call : {kLock, kCopy, kUpload}) EXPECT_TRUE(call(holders.back().get(), target.get()));
}

// One thing after the other is refused, with windows left and without. A call that says it worked has moved all pixels,
// and the next one does.
TEST_P(SurfaceLayer, EveryRefusalIsAnswered) {
  std::vector<std::unique_ptr<CSurface>> holders;
  for (bool hasWindows : {true, false}) {
    // With windows left the loop doesn't run at all. In the second pass it creates and locks
    // surfaces until a lock fails, and the holders keep the windows during the whole pass.
    for (bool isLocked = !hasWindows; isLocked; isLocked = SurfaceLock(holders.back().get(), kLockRead, nullptr))
      holders.push_back(board.Create(Format::A8R8G8B8, 36, 36, kSurfaceLocal | kSurfaceNoViewMode));
    uint32_t answered = 0;
    for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal, kSurfaceSystem})
      for (uint32_t format : {Format::A8R8G8B8, Format::DXT1})
        for (Way way : {kByLock, kByUpload, kByCopy})
          for (bool isOut : {false, true}) {
            SCOPED_TRACE(testing::Message() << "windows " << hasWindows << ", placement " << placement << ", format "
                                            << format << ", way " << way << ", out " << isOut);
            // Each step refuses the next thing in turn until a move gets by without a refusal. The
            // limit of 100 stops a move that never gets that far.
            for (uint32_t k = 1; RefusedMove(placement, format, way, isOut, k, &answered); ++k) ASSERT_LT(k, 100u);
            if (HasFailure()) return;
          }
    // Without this the test would also pass if no refusal had ever reached a move.
    EXPECT_GT(answered, 0u);
  }
}

// Rectangles of any kind: a surface takes what it has room for, and its neighbours in memory keep their pixels.
TEST_P(SurfaceLayer, RectanglesDontLeaveTheirSurface) {
  constexpr LONG kLeast = -0x7FFFFFFF - 1, kMost = 0x7FFFFFFF;
  // Of the 20 values three are 0, so edges at the origin are drawn more often. 35, 36 and 64 lie
  // just inside, on and beyond the border of a surface 36 wide, and the extremes make differences
  // of edges overflow 32 bits. Edges are drawn independently, so rectangles may be empty or
  // inverted.
  constexpr LONG kEdges[] = {kLeast, -4065, -32, -1, 0,  0,   0,    1,    7,     16,
                             17,     32,    35,  36, 64, 100, 4064, 4065, 16384, kMost};
  std::mt19937 random(5 + Given("SEED"));
  const auto rectangle = [&] {
    const auto edge = [&] { return kEdges[random() % std::size(kEdges)]; };
    // Initializers in braces are evaluated from left to right, so a seed gives the same rectangles
    // with every compiler.
    return RECTL{edge(), edge(), edge(), edge()};
  };
  for (uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal, kSurfaceSystem})
    for (uint32_t format : {Format::A8R8G8B8, Format::L8, Format::DXT1}) {
      CSurfaceRequest request = board.Request(format, 36, 36, placement | kSurfaceMipmapped);
      request.levels = 6;
      std::unique_ptr<CSurface> surfaces[3];
      for (auto& surface : surfaces) ASSERT_TRUE(surface = board.Create(format, 36, 36, placement));
      std::unique_ptr<CMipCubeTexture> texture(SurfaceCreateTexture(board.pdev, &request));
      ASSERT_TRUE(texture);
      // Numbers 0 to 2 are the plain surfaces and 3 to 8 the levels of the texture, whose sides
      // are 36, 18, 9, 4, 2 and 1.
      std::vector<Level> levels;
      for (auto& surface : surfaces) levels.emplace_back(surface.get(), levels.size());
      for (uint32_t level = 0; level < request.levels; ++level)
        levels.emplace_back(GetChainSurface(texture.get(), level, 0), levels.size());

      // Picks the middle plain surface and the levels 0, 1, 2 and 4, which have other images
      // before and after them. Number 0 must not be among them, because the copies below read from
      // it.
      for (uint32_t written : {1, 3, 4, 5, 7}) {
        SCOPED_TRACE(testing::Message() << "placement " << placement << ", format " << format << ", surface "
                                        << written);
        for (Level& level : levels) ASSERT_TRUE(level.Upload(level.pixels, 0));
        CSurface* target = levels[written].surface;
        std::vector<uint8_t> client(256 * 256);
        for (uint32_t step = 0; step < 200; ++step) {
          SurfaceCopyRequest copy;
          SurfaceFillRequest fill;
          copy.source = rectangle();
          copy.destination = fill.rectangle = rectangle();
          // Results are ignored, as many of these rectangles may rightly be refused. What counts
          // is that no image but the target's changes.
          switch (step % 4) {
            case 0: SurfaceFill(target, &fill); break;
            case 1: SurfaceCopy(target, surfaces[0].get(), &copy); break;
            case 2: SurfaceCopy(target, target, &copy); break;
            case 3: {
              SurfaceUploadRequest upload = WholeUpload(client.data(), 256);
              // Drops the flag for the whole surface, so that the rectangles below apply. The
              // source is at most 63 x 63, and even with 4 bytes to a pixel its rows need 252 of
              // the 256 bytes of the client's pitch.
              upload.flags = 0;
              upload.source = {0, 0, static_cast<LONG>(random() % 64), static_cast<LONG>(random() % 64)};
              upload.destination = {copy.destination.left, copy.destination.top};
              SurfaceUpload(target, upload);
            }
          }
        }
        for (uint32_t i = 0; i < levels.size(); ++i) {
          std::vector<uint8_t> found(levels[i].pixels.size());
          ASSERT_TRUE(levels[i].Upload(found, 1));
          EXPECT_TRUE(i == written || found == levels[i].pixels) << i;
        }
      }
    }
}

TEST_P(SurfaceLayer, MemoryOfOthersIsRefused) {
  // The request gets the address of pointer, pointer leads to this record, and the image's address
  // stands behind the two reserved words. Changing memory therefore redirects a surface that
  // already exists.
  struct { uint32_t reserved[2]; void* memory; } record = {};
  const auto* pointer = &record;
  constexpr uint32_t kWidth = 32, kHeight = 16, kBytes = kWidth * kHeight * 4;
  uint8_t kernel[kBytes + 16] = {};

  // Neighbours on both sides in the board's memory.
  std::unique_ptr<CSurface> surfaces[3];
  // One colour everywhere, equal to the fill value, so that each way can run between any of the
  // surfaces and leave the pixels as they were.
  std::vector<uint32_t> grey(kWidth * kHeight, 0x808080);
  for (auto& surface : surfaces) {
    surface = board.Create(Format::A8R8G8B8, kWidth, kHeight);
    ASSERT_TRUE(surface);
    ASSERT_TRUE(SurfaceUpload(surface.get(), WholeUpload(grey.data(), kWidth * 4)));
  }

  // Ways to and from the pixels that work. None changes any.
  constexpr uint32_t kAllWays = 6;
  // Adds up the calls that succeed: 0 when the surface's memory is refused, 6 when everything
  // works.
  const auto ways = [&](CSurface* surface) -> uint32_t {
    SurfaceCopyRequest copy;
    SurfaceFillRequest fill;
    copy.source = copy.destination = fill.rectangle = {0, 0, kWidth, kHeight};
    fill.value = grey[0];
    std::vector<uint32_t> found(grey);
    const bool isLocked = SurfaceLock(surface, kLockReadWrite, nullptr);
    SurfaceUnlock(surface);
    return isLocked + SurfaceUpload(surface, WholeUpload(grey.data(), kWidth * 4)) +
           SurfaceUpload(surface, WholeUpload(found.data(), kWidth * 4, 1)) + SurfaceFill(surface, &fill) +
           SurfaceCopy(surface, surfaces[1].get(), &copy) + SurfaceCopy(surfaces[1].get(), surface, &copy);
  };

  CSurfaceRequest request = board.Request(Format::A8R8G8B8, kWidth, kHeight, kSurfaceSystem | kSurfaceClientMemory);
  request.clientAddress = reinterpret_cast<uint32_t>(&pointer);
  auto* client = static_cast<uint8_t*>(host::Process::Current().Allocate(kBytes + 16));
  std::unique_ptr<CSurface> surface;
  // Three addresses that must not be used: one outside the process's memory, one whose image needs
  // 32 + 2048 bytes of an allocation of 2064 and so ends 16 bytes too late, and null.
  for (void* memory : {static_cast<void*>(kernel), static_cast<void*>(client + 32), static_cast<void*>(nullptr)}) {
    record.memory = memory;
    surface.reset(SurfaceCreate(board.pdev, &request));
    ASSERT_TRUE(surface);
    EXPECT_EQ(ways(surface.get()), 0u);
    // The same surface works once the record names proper memory, so the address is looked up when
    // it is used and not kept from the creation.
    record.memory = client;
    EXPECT_EQ(SurfaceLock(surface.get(), kLockReadWrite, nullptr), client);
    SurfaceUnlock(surface.get());
    EXPECT_EQ(ways(surface.get()), kAllWays);
  }
  EXPECT_EQ(std::count(std::begin(kernel), std::end(kernel), 0), kBytes + 16);

  // The record still names this memory, which no longer belongs to the process. The surface must
  // notice that, and so must uploads that are handed the address directly.
  host::Process::Current().Free(client);
  EXPECT_EQ(ways(surface.get()), 0u);
  EXPECT_FALSE(SurfaceUpload(surfaces[1].get(), WholeUpload(client, kWidth * 4)));
  EXPECT_FALSE(SurfaceUpload(surfaces[1].get(), WholeUpload(client, kWidth * 4, 1)));
  for (auto& one : surfaces) EXPECT_EQ(board.Pixels(*one), grey);
}
