// The processor's windows onto video memory: every image is compared with what the board itself finds in its memory.
#include <map>

#include "driver/core/device_lock.h"
#include "driver/core/features.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "tests/session/session.h"

namespace {

// One image to lay out. Sizes are in pixels for block formats too; Add turns those into blocks of
// 4 by 4 pixels. The name serves failure messages, and format goes as it is into the layout.
struct Shape {
  const char* name;
  Tiling kind;
  uint32_t format, width, height, depth;
};

// Footprints above and below a region's unit, odd sizes, slices whose rows don't fill a power of two.
constexpr Shape kShapes[] = {
    {"buffer", Tiling::Buffer, 0x10, 1, 1, 1},
    {"linear 32", Tiling::Linear, 0x30, 301, 251, 1},
    {"linear 8", Tiling::Linear, 0x10, 70, 33, 1},
    {"target 8", Tiling::Target, 0x10, 500, 520, 1},
    {"target 16", Tiling::Target, 0x20, 131, 97, 1},
    {"target 32", Tiling::Target, 0x30, 300, 203, 1},
    {"source 32", Tiling::Source, 0x30, 33, 1, 1},
    {"source 16, slices", Tiling::Source, 0x20, 520, 40, 5},
    {"source 32, slices", Tiling::Source, 0x30, 200, 83, 4},
    {"texture 8", Tiling::Texture, 0x10, 513, 300, 1},
    {"texture 16", Tiling::Texture, 0x20, 64, 32, 1},
    {"texture 32", Tiling::Texture, 0x30, 170, 75, 1},
    {"texture 32, low", Tiling::Texture, 0x32, 90, 13, 1},
    {"texture 32, slices", Tiling::Texture, 0x32, 65, 40, 4},
    {"texture 16, slices", Tiling::Texture, 0x20, 300, 70, 6},
    {"blocks 4", Tiling::Blocks, 0x08, 1001, 1030, 1},
    {"blocks 8, slices", Tiling::Blocks, 0x09, 530, 30, 4},
    {"blocks 8", Tiling::Blocks, 0x09, 30, 30, 1},
    {"texture 16, one row of tiles", Tiling::Texture, 0x20, 4200, 32, 1},
};

// An image and the bytes it should hold. No copy of the contents is kept: Byte works them out from
// the seed, so changing seed changes what Write stores and what the comparisons expect, but not
// the memory itself.
struct Picture {
  // Not owned. Some tests point this at a table local to the test body, so TearDown, which runs
  // later, may use the view but not the shape.
  const Shape* shape;
  ApertureView view;
  uint32_t seed;
  // Measured in elements, which are pixels or whole blocks: rows counts rows of elements and pitch
  // is the distance between them. Add fills these in from the finished layout.
  uint32_t elementBytes = 0, rowBytes = 0, rows = 0, pitch = 0, slicePitch = 0;

  // The shifted terms break up repeats: at * 13 alone would return to the same value every 256
  // bytes, and row * 7 every 256 rows. Seed 1, slice 0, row 2, byte 130 gives 37 + 14 + 1690 + 5 =
  // 1746, which is 210 in eight bits. As 37 is odd, two seeds less than 256 apart differ in every
  // byte.
  uint8_t Byte(uint32_t slice, uint32_t row, uint32_t at) const {
    return (seed * 37 + slice * 101 + row * 7 + at * 13 + (at >> 7) * 5 + (row >> 5) * 3) & 0xFF;
  }
  // Passes the offset of each row as the processor sees it, row after row, however the board tiles
  // the image. The gap between rowBytes and pitch is neither written nor compared.
  template <typename Visit>
  void ForRows(Visit visit) const {
    for (uint32_t slice = 0; slice < shape->depth; ++slice)
      for (uint32_t row = 0; row < rows; ++row) visit(slice, row, slice * slicePitch + row * pitch);
  }
  void Write(uint8_t* address) const {
    ForRows([&](uint32_t slice, uint32_t row, uint32_t at) {
      for (uint32_t i = 0; i < rowBytes; ++i) address[at + i] = Byte(slice, row, i);
    });
  }
  // Reads through the processor's address, so it shows what a window or a staged copy holds.
  // BoardDifferences is the counterpart that goes round both.
  uint32_t Differences(const uint8_t* address) const {
    uint32_t count = 0;
    ForRows([&](uint32_t slice, uint32_t row, uint32_t at) {
      for (uint32_t i = 0; i < rowBytes; ++i) count += address[at + i] != Byte(slice, row, i);
    });
    return count;
  }
};

// Start has to come first, as Add and Lock need the adapter and the slots it sets up. Images are
// then added at rising places in video memory, locked through their views, and compared from the
// processor's side and the board's.
class Windows : public testing::Test {
 protected:
  void Start(const host::BoardProfile& profile, uint32_t apertureBytes) {
    session.emplace(profile);
    ASSERT_TRUE(session->Load());
    ASSERT_TRUE(session->EnableHead(0));
    adapter = session->Pdev()->adapter;
    // Held until TearDown has deleted the slots, so every bind, lock and unbind of a test runs
    // under the device lock.
    lock.emplace(adapter);
    // A constructor can't return a result, so it reports through ok, which starts as FALSE.
    BOOL ok = FALSE;
    slots = new CDescriptorSlots(&ok, 0, session->board.Aperture(), apertureBytes, adapter);
    ASSERT_TRUE(ok);
    DescriptorSlotsEnable(slots);
  }
  // Views are unbound while the slots still exist, and the slots go before the device lock does.
  // The session is declared first among the members and so is destroyed last.
  void TearDown() override {
    for (auto& picture : pictures) ApertureUnbind(slots, &picture->view);
    delete slots;
    lock.reset();
  }

  // Nothing is allocated from the driver: the image is simply given the next aligned place in
  // video memory. The layout has to be complete, with its length for a buffer, before its
  // alignment and size are asked for.
  Picture& Add(const Shape& shape) {
    // The size is read before the new entry is in, so seeds count up from 0 and the images of a
    // test start with different contents.
    auto& picture = *pictures.emplace_back(new Picture{&shape, {}, static_cast<uint32_t>(pictures.size())});
    SurfaceLayout& layout = picture.view.layout;
    LayoutSetWidthFormat(&layout, shape.width, shape.kind, shape.format, 0);
    LayoutSetHeightDepth(&layout, shape.height, shape.depth);
    layout.chipWord = adapter->chipWord;
    layout.SetSpace(AddressSpace::Local);
    // A buffer is measured by its bytes, not by its width and height, which are 1 in the table.
    if (shape.kind == Tiling::Buffer) layout.linearBytes = 700001;
    next = AlignUp(next, SurfaceBaseAlignment(layout, 1));
    layout.placement = next;
    next += SurfaceLayoutSize(layout, 1) * (shape.kind == Tiling::Linear ? 2 : 1);
    picture.view.slots = slots;

    // A block covers 16 pixels, so it takes 16 * bits / 8 bytes, or twice the bits of a pixel: 8
    // bytes at 4 bits a pixel. Its row of blocks stands for four rows of pixels, hence four times
    // the pitch.
    const uint32_t side = shape.kind == Tiling::Blocks ? 4 : 1;
    picture.elementBytes = side == 4 ? 2 * SurfaceBitsPerPixel(layout) : SurfaceBitsPerPixel(layout) / 8;
    picture.pitch = side * SurfacePitch(layout);
    // Rounded up, so that a partly filled block counts: a height of 1030 gives 258 rows of blocks,
    // and a width of 1001 gives 251 blocks.
    picture.rows = (shape.height + side - 1) / side;
    picture.rowBytes = (shape.width + side - 1) / side * picture.elementBytes;
    if (shape.kind == Tiling::Buffer) picture.rowBytes = layout.linearBytes;
    // Slices start a power of two of pixel rows apart. An aligned height of 48, for instance, puts
    // the next slice 64 rows on. Pixel rows and the plain pitch are used for blocks too, so the
    // factor of four isn't needed here.
    picture.slicePitch = SurfacePitch(layout) * NextPow2(AlignUp(shape.height, SurfaceHeightAlignment(layout)));
    return picture;
  }

  // Gives null when the lock fails, after noting the failure under the shape's name. The test goes
  // on, so callers that write through the address check it first where a failure is to end the
  // test.
  uint8_t* Lock(Picture& picture, uint32_t access) {
    uint8_t* address = nullptr;
    EXPECT_TRUE(ApertureViewLock(&picture.view, nullptr, &address, access)) << picture.shape->name;
    return address;
  }

  // Bytes of the image's rows that the board's memory holds otherwise.
  uint32_t BoardDifferences(const Picture& picture) {
    const SurfaceLayout& layout = picture.view.layout;
    uint32_t count = 0;
    if (picture.shape->kind == Tiling::Buffer) {
      // A stream has no rows: it is read as a linear image, byte by byte.
      const host::ImageWords words = {layout.placement, 1u << 16 | 0x10u << 24 | 1024, 0};
      // The division rounds down to full rows: 700001 bytes are read as 683 rows of 1024.
      auto bytes = session->board.ReadPixels(words, 0, 0, 1024, layout.linearBytes / 1024);
      for (uint32_t i = 0; i < bytes.size(); ++i) count += bytes[i] != picture.Byte(0, 0, i);
      return count;
    }
    const host::ImageWords words = {layout.placement, layout.widthFormat, layout.heightDepth};
    for (uint32_t slice = 0; slice < picture.shape->depth; ++slice) {
      auto pixels = session->board.ReadPixels(words, 0, 0, picture.shape->width, picture.shape->height, slice);
      // The pixels come without gaps between rows, so pixel runs on across them. That fits where
      // an element is one pixel; for block formats it would not, and the tests don't call this for
      // them.
      for (uint32_t row = 0, pixel = 0; row < picture.rows; ++row) {
        for (uint32_t at = 0; at < picture.rowBytes; at += picture.elementBytes, ++pixel) {
          // Byte i of an element sits in bits 8 * i and up of the board's value, the lowest byte
          // first.
          for (uint32_t i = 0; i < picture.elementBytes; ++i)
            count += (pixels[pixel] >> 8 * i & 0xFF) != picture.Byte(slice, row, at + i);
        }
      }
    }
    return count;
  }

  // The image's memory as it lies there.
  std::vector<uint32_t> Stored(const Picture& picture) {
    // Read as bytes in rows of 1024 whatever the tiling, so two images of the same shape can be
    // compared without knowing how their pixels are arranged. Padding is read along with the
    // pixels.
    const host::ImageWords words = {picture.view.layout.placement, 1u << 16 | 0x10u << 24 | 1024, 0};
    return session->board.ReadPixels(words, 0, 0, 1024, SurfaceLayoutSize(picture.view.layout, 1) / 1024);
  }

  // Filled slots must show windows at strictly rising places in the aperture, and each view must
  // know its own slot. Empty slots between them are allowed. Parts of a group share a region, so
  // their offset in it counts too.
  void ExpectOrder() {
    uint32_t last = 0;
    for (uint32_t i = 0; i < kSlotCount; ++i) {
      const ApertureView* view = slots->bound[i];
      if (!view) continue;
      EXPECT_EQ(view->slot, static_cast<int32_t>(i));
      EXPECT_GE(view->region->start + view->regionOffset, last);
      last = view->region->start + view->regionOffset + 1;
    }
  }

  std::optional<Session> session;
  CAdapter* adapter = nullptr;
  CDescriptorSlots* slots = nullptr;
  std::optional<CDevLockGuard> lock;
  // Held by pointer because the slots and groups keep the addresses of the views, which must not
  // move when the vector grows.
  std::vector<std::unique_ptr<Picture>> pictures;
  // A member rather than a local of the test that uses it, since TearDown still unbinds views that
  // point to it.
  ApertureGroup group;
  // Only goes up: the place of an image that was unbound is not given to another, so late writes
  // to a wrong place would show.
  uint32_t next = 16u << 20;
};

// The parameters are the chip word and the size of the aperture in kilobytes.
class WindowSetUps : public Windows, public testing::WithParamInterface<std::tuple<uint32_t, uint32_t>> {};

}  // namespace

// More images than slots. With little aperture some find no window of their own, and with 256 KB none of the larger
// ones does: they are copied tile by tile.
TEST_P(WindowSetUps, ManyImagesLockedAtOnce) {
  auto [chipWord, apertureKilobytes] = GetParam();
  host::BoardProfile profile = host::PlainProfile();
  profile.board.chipWord = chipWord;
  ASSERT_NO_FATAL_FAILURE(Start(profile, apertureKilobytes << 10));
  constexpr uint32_t kImages = 25;
  // There are 19 shapes, so the last six images repeat the first six with seeds of their own.
  for (uint32_t i = 0; i < kImages; ++i) Add(kShapes[i % std::size(kShapes)]);

  std::vector<uint8_t*> addresses;
  uint32_t staged = 0;
  for (auto& picture : pictures) {
    addresses.push_back(Lock(*picture, kViewAccessBoth));
    ASSERT_TRUE(addresses.back());
    staged += picture->view.slot == ApertureView::kStaged;
  }
  // One slot fewer than kSlotCount is to be had for these images; the rest must be staged. It is a
  // lower bound because a small aperture runs out of room before it runs out of slots.
  EXPECT_GE(staged, kImages - (kSlotCount - 1));
  // Written only once all are locked. If two addresses led to the same memory, the later image
  // would spoil the earlier one and the comparisons below would find it.
  for (uint32_t i = 0; i < kImages; ++i) pictures[i]->Write(addresses[i]);
  // 7 has no factor in common with 25, so each image is unlocked exactly once, in the order 3, 10,
  // 17, 24, 6 and so on. The 4 in the last loop works likewise.
  for (uint32_t i = 0; i < kImages; ++i) ApertureViewUnlock(&pictures[(i * 7 + 3) % kImages]->view);

  for (auto& picture : pictures) {
    // Block formats have no pixels to read from the board. Their contents are checked by the read
    // locks below.
    if (picture->shape->kind == Tiling::Blocks) continue;
    EXPECT_EQ(BoardDifferences(*picture), 0u) << picture->shape->name;
  }
  addresses.clear();
  // From the last image to the first, so those that came late before now get the first try at a
  // window.
  for (uint32_t i = kImages; i-- > 0;) {
    addresses.push_back(Lock(*pictures[i], kViewAccessRead));
    ASSERT_TRUE(addresses.back());
    EXPECT_EQ(pictures[i]->Differences(addresses.back()), 0u) << pictures[i]->shape->name;
  }
  for (uint32_t i = 0; i < kImages; ++i) ApertureViewUnlock(&pictures[(i * 4 + 1) % kImages]->view);
}

// Images come and go, some stay locked: slots are taken over, moved and spread, and no window shows the wrong image.
TEST_P(WindowSetUps, ImagesComeAndGo) {
  auto [chipWord, apertureKilobytes] = GetParam();
  host::BoardProfile profile = host::PlainProfile();
  profile.board.chipWord = chipWord;
  ASSERT_NO_FATAL_FAILURE(Start(profile, apertureKilobytes << 10));
  constexpr Shape kSmall[] = {{"target 32", Tiling::Target, 0x30, 80, 50, 1},
                              {"linear 16", Tiling::Linear, 0x20, 33, 9, 1},
                              {"texture 8", Tiling::Texture, 0x10, 64, 90, 1},
                              {"target 8", Tiling::Target, 0x10, 900, 300, 1}};
  for (uint32_t i = 0; i < 30; ++i) Add(kSmall[i % std::size(kSmall)]);

  std::map<Picture*, uint8_t*> locked;
  uint32_t random = 1;
  for (uint32_t step = 0; step < 200; ++step) {
    // The same 200 steps in every run. The upper bits choose the image, as the low bits of such a
    // generator repeat after few steps: the first value is 1103527590, and shifted by 16 it is
    // 16838, which picks image 8 of 30.
    random = random * 1103515245 + 12345;
    Picture& picture = *pictures[(random >> 16) % pictures.size()];
    if (auto found = locked.find(&picture); found != locked.end()) {
      // The address is still that of the image, wherever its slot has gone meanwhile.
      ASSERT_EQ(picture.Differences(found->second), 0u) << step;
      ApertureViewUnlock(&picture.view);
      locked.erase(found);
      // True when the top two bits are zero, about one time in four. Otherwise the unlocked window
      // stays bound and may be taken over later.
      if (random >> 30 == 0) ApertureUnbind(slots, &picture.view);
    } else {
      uint8_t* address = Lock(picture, kViewAccessBoth);
      ASSERT_TRUE(address);
      // New contents for each write, so that old ones can't pass for them. The seeds start at 0 to
      // 29, so steps of 31 never make two images' seeds equal, and a written image has a seed of
      // at least 31.
      picture.seed += 31;
      picture.Write(address);
      locked[&picture] = address;
    }
    ExpectOrder();
  }
  // What is staged reaches the board with the unlock, so this comes before the board's memory is
  // compared.
  for (auto& [picture, address] : locked) ApertureViewUnlock(&picture->view);
  for (auto& picture : pictures) {
    if (picture->seed < pictures.size()) continue;  // never written
    EXPECT_EQ(BoardDifferences(*picture), 0u);
  }
}

// Six runs: two chip words with apertures of 128 MB, 2 MB and 256 KB.
INSTANTIATE_TEST_SUITE_P(Boards, WindowSetUps,
                         testing::Combine(testing::Values(0x0001, 0x0401), testing::Values(128u << 10, 2048, 256)));

// The aperture of 1 MB is chosen so that one of the large images gets a window and a second one,
// locked beside it, does not.
class EachChip : public Windows, public testing::WithParamInterface<uint32_t> {
 protected:
  void SetUp() override {
    host::BoardProfile profile = host::PlainProfile();
    profile.board.chipWord = GetParam();
    Start(profile, 1u << 20);
  }
};
INSTANTIATE_TEST_SUITE_P(Boards, EachChip, testing::Values(0x0001, 0x0401));

// The board gives no pixels of these, but a window and a copy without one have to agree.
TEST_P(EachChip, CompressedImagesWithAndWithoutAWindow) {
  constexpr Shape kLarge = {"blocks 4", Tiling::Blocks, 0x08, 1001, 1030, 1};
  constexpr Shape kDeep = {"blocks 8, slices", Tiling::Blocks, 0x09, 530, 90, 4};
  for (const Shape* shape : {&kLarge, &kDeep}) {
    Picture& shown = Add(*shape);
    Picture& copied = Add(*shape);
    // With the same seed both must end up with the same bytes in memory, by whichever way they got
    // there.
    copied.seed = shown.seed;
    shown.Write(Lock(shown, kViewAccessBoth));
    copied.Write(Lock(copied, kViewAccessBoth));
    EXPECT_GE(shown.view.slot, 0);
    EXPECT_EQ(copied.view.slot, ApertureView::kStaged);
    ApertureViewUnlock(&copied.view);
    // Both unlocks come before the comparison, since the staged copy is written to the board's
    // memory only then.
    ApertureViewUnlock(&shown.view);
    EXPECT_EQ(Stored(shown), Stored(copied)) << shape->name;
  }
}

// What a lock is for decides what is copied when there is no window.
TEST_F(Windows, StagedLocksCopyWhatTheyNeed) {
  host::BoardProfile profile = host::PlainProfile();
  Start(profile, 128u << 20);
  session->miniport.SetOption("System.MmDebugFlags", 1);  // never a window
  // The option is set after the start, so the settings are read again before the first lock.
  FeatureSetRefresh(adapter->settings, session->Pdev(), kSwitchAtRefresh);
  Picture& picture = Add(kShapes[4]);
  // Seeds one apart differ in every byte, so old and new contents can't be mixed up.
  const uint32_t old = picture.seed, other = old + 1;
  picture.Write(Lock(picture, kViewAccessBoth));
  ASSERT_EQ(picture.view.slot, ApertureView::kStaged);
  ApertureViewUnlock(&picture.view);
  // Unlike a window, which stays bound after its last unlock, a staged copy is given up at once.
  EXPECT_EQ(picture.view.slot, ApertureView::kUnbound);

  EXPECT_NE(picture.Differences(Lock(picture, kViewAccessWrite)), 0u);  // nobody has fetched the image
  picture.seed = other;
  // The same copy that the lock above returned; its address was used up in the comparison.
  picture.Write(picture.view.region->cpuAddress);
  ApertureViewUnlock(&picture.view);
  EXPECT_EQ(BoardDifferences(picture), 0u);

  // A lock for reading doesn't copy back: the old contents go into the copy and are dropped with
  // it, and the board still holds the other ones.
  picture.seed = old;
  picture.Write(Lock(picture, kViewAccessRead));
  ApertureViewUnlock(&picture.view);
  picture.seed = other;
  EXPECT_EQ(BoardDifferences(picture), 0u);

  // A second lock that writes makes the copy count, and only the last unlock gives it back.
  Lock(picture, kViewAccessRead);
  picture.seed = old;
  picture.Write(Lock(picture, kViewAccessBoth));
  ApertureViewUnlock(&picture.view);
  // The reading lock still holds the copy here.
  EXPECT_EQ(picture.view.slot, ApertureView::kStaged);
  ApertureViewUnlock(&picture.view);
  EXPECT_EQ(BoardDifferences(picture), 0u);
}

TEST_F(Windows, UnlockedWindowsMakeRoom) {
  Start(host::PlainProfile(), 128u << 20);
  std::vector<Picture*> all;
  for (uint32_t i = 0; i < kSlotCount + 1; ++i) all.push_back(&Add(kShapes[6]));
  // Locks kSlotCount - 1 images, as many as can have windows at once, and leaves two for later.
  // The images are tiny and the aperture is large, so slots run out and not room.
  for (uint32_t i = 0; i + 2 < all.size(); ++i) Lock(*all[i], kViewAccessBoth);
  ApertureViewUnlock(&all[5]->view);
  EXPECT_GE(all[5]->view.slot, 0);  // stays until somebody needs its slot
  Lock(*all[kSlotCount - 1], kViewAccessBoth);
  EXPECT_GE(all[kSlotCount - 1]->view.slot, 0);
  EXPECT_EQ(all[5]->view.slot, ApertureView::kUnbound);
  // Every window is locked now, so no slot can be taken over and the image is staged.
  Lock(*all[kSlotCount], kViewAccessBoth);
  EXPECT_EQ(all[kSlotCount]->view.slot, ApertureView::kStaged);

  ApertureView fixed;
  fixed.flags = kViewFixedOffset;
  fixed.fixedOffset = 64u << 20;
  fixed.layout = {1u << 20, 1, 0x10001, 4096, adapter->chipWord};
  // A view with a fixed place can't be staged instead: without a free slot or an unlocked window
  // to take over, the bind fails.
  EXPECT_FALSE(ApertureBind(slots, &fixed));
  ApertureViewUnlock(&all[0]->view);
  EXPECT_TRUE(ApertureBind(slots, &fixed));
  EXPECT_EQ(fixed.region->start, 64u << 20);
  // This view is a local that TearDown doesn't know, so it must leave the slots before it goes out
  // of scope.
  ApertureUnbind(slots, &fixed);
}

TEST_F(Windows, NeighboursKeepTheirDistance) {
  Start(host::PlainProfile(), 128u << 20);
  ApertureView view;
  view.layout = {1u << 20, 1, 0x10001, 1u << 20, adapter->chipWord};
  // A full megabyte takes a region 0x40000 larger than itself, while 32 bytes less still fit in
  // 0x100000. So some bytes past the end, 32 at most, have to stay within the region.
  for (auto [linearBytes, region] : {std::pair{1u << 20, 0x140000u}, {(1u << 20) - 32, 0x100000u}}) {
    view.layout.linearBytes = linearBytes;
    ASSERT_TRUE(ApertureBind(slots, &view));
    EXPECT_EQ(view.region->size, region);
    ApertureUnbind(slots, &view);
  }
}

// The parts of one picture lie in one region, and come and go together.
TEST_F(Windows, GroupsShareARegion) {
  Start(host::PlainProfile(), 128u << 20);
  group.onDemand = 1;
  for (uint32_t i = 0; i < 3; ++i) {
    Picture& part = Add(kShapes[4]);
    part.view.group = &group;
    // Each part begins where the footprints of those before it end, so the offsets are 0, one
    // footprint and two.
    group.views[group.count++] = {&part.view, group.size};
    group.size += SurfaceFootprint(part.view.layout);
  }
  uint32_t offset = 0;
  uint8_t* address = nullptr;
  for (uint32_t i = 0; i < 3; ++i) {
    ASSERT_TRUE(ApertureViewLock(&pictures[i]->view, &offset, &address, kViewAccessBoth));
    EXPECT_EQ(offset, group.region->engineAddress + group.views[i].offset);
    pictures[i]->Write(group.region->cpuAddress + group.views[i].offset);
  }
  for (uint32_t i = 0; i < 3; ++i) {
    // Compared while still locked: writes through a window reach the board's memory without
    // waiting for the unlock.
    EXPECT_EQ(BoardDifferences(*pictures[i]), 0u);
    ApertureViewUnlock(&pictures[i]->view);
  }

  // Seventeen more windows fit besides; the next one takes a slot of the group, and the whole group goes.
  for (uint32_t i = 0; i < kSlotCount - 3; ++i) Lock(Add(kShapes[6]), kViewAccessBoth);
  EXPECT_EQ(group.region, nullptr);
  for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(pictures[i]->view.slot, ApertureView::kUnbound);
  // The group needs three slots at once and just two are left. Parts of a group aren't staged, so
  // the lock fails and leaves nothing half bound.
  EXPECT_FALSE(ApertureViewLock(&pictures[0]->view, nullptr, &address, kViewAccessBoth));
  EXPECT_EQ(group.region, nullptr);
  ExpectOrder();
  ApertureViewUnlock(&pictures[3]->view);
  EXPECT_TRUE(ApertureViewLock(&pictures[0]->view, nullptr, &address, kViewAccessBoth));

  // As long as one of them is in use, all stay.
  Lock(Add(kShapes[6]), kViewAccessBoth);
  ASSERT_NE(group.region, nullptr);
  EXPECT_EQ(address, group.region->cpuAddress);
  ApertureGroup larger;
  // As large as the whole aperture, which already holds locked windows.
  larger.size = 128u << 20;
  EXPECT_FALSE(ApertureBindGroup(slots, &larger));
}

// A window that is found by its place in the aperture can be held there, apart from the image.
TEST_F(Windows, SlotsLockedByAddress) {
  Start(host::PlainProfile(), 128u << 20);
  Picture& picture = Add(kShapes[4]);
  uint32_t offset = 0;
  ASSERT_TRUE(ApertureViewLock(&picture.view, &offset, nullptr, kViewAccessBoth));
  ASSERT_TRUE(DescriptorSlotLock(slots, offset));
  ApertureViewUnlock(&picture.view);
  // The lock by address counts apart from the view's, so the slot is still held after the image is
  // unlocked.
  EXPECT_FALSE(ApertureSlotUnlocked(slots, offset));
  EXPECT_TRUE(DescriptorSlotUnlock(slots, offset));
  EXPECT_TRUE(ApertureSlotUnlocked(slots, offset));
  // Inside the window, but not at its start, so no slot is found.
  EXPECT_FALSE(DescriptorSlotLock(slots, offset + 4096));
  const uint32_t first = slots->bound[0]->region->engineAddress;
  EXPECT_TRUE(DescriptorSlotLock(slots, first));
  EXPECT_FALSE(ApertureSlotUnlocked(slots, first));
  EXPECT_TRUE(DescriptorSlotUnlock(slots, first));
  EXPECT_TRUE(ApertureSlotUnlocked(slots, first));
}

// Another user of the board may have changed the slots while they were off.
TEST_F(Windows, ShowTheirImagesAgainAfterAnEnable) {
  Start(host::PlainProfile(), 128u << 20);
  Picture& picture = Add(kShapes[4]);
  uint8_t* address = Lock(picture, kViewAccessBoth);
  picture.Write(address);
  // Enables are counted: with the one in Start this makes two, so the first disable leaves the
  // slots on and the second clears them.
  DescriptorSlotsEnable(slots);
  DescriptorSlotsDisable(slots);
  EXPECT_EQ(session->board.Load(16 * picture.view.slot), picture.view.region->start | kSlotValid);
  DescriptorSlotsDisable(slots);
  for (uint32_t i = 0; i < kSlotCount; ++i) EXPECT_EQ(session->board.Load(16 * i), 0u);
  // Every byte written while the slots are off differs from the image, so one that got through
  // would show at the end.
  picture.seed += 1;
  picture.Write(address);  // goes nowhere
  picture.seed -= 1;
  DescriptorSlotsEnable(slots);
  // The address has stayed the same: enabling fills the slot again from its view, without a new
  // lock.
  EXPECT_EQ(picture.Differences(address), 0u);
}
