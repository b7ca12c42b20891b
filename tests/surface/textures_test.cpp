// Textures in video memory: every level and face is written through its lock, and the board finds it where the layout
// words say.
#include "driver/surface/upload.h"
#include "tests/host/primitives.h"
#include "tests/session/surfaces.h"

namespace {

struct TextureCase {
  const char* name;
  uint32_t format, flags, width, height, depth, levels;
};

// Tests below pick entries 0 and 3 by position, so new cases belong at the end. The bordered size
// includes one texel on either side: 66 x 34 holds 64 x 32, which halves to 1 x 1 in seven levels.
constexpr TextureCase kTextures[] = {
    {"whole chain, 32 bits", Format::A8R8G8B8, kSurfaceMipmapped, 64, 64, 1, 7},
    {"wide, 16 bits", Format::R5G6B5, kSurfaceMipmapped, 256, 8, 1, 9},
    {"odd, 8 bits", Format::L8, kSurfaceMipmapped, 300, 77, 1, 3},
    {"one small level", Format::A8R8G8B8, kSurfaceMipmapped, 8, 4, 1, 4},
    {"bordered", Format::A8R8G8B8, kSurfaceMipmapped | kSurfaceBordered, 66, 34, 1, 7},
    {"cube", Format::A8R8G8B8, kSurfaceCube, 64, 64, 1, 7},
    {"small cube, 16 bits", Format::A1R5G5B5, kSurfaceCube, 16, 16, 1, 5},
    {"volume", Format::A8R8G8B8, kSurfaceVolume, 64, 32, 8, 6},
    {"volume, 16 bits", Format::R5G6B5, kSurfaceVolume, 32, 32, 4, 3},
};

class Textures : public testing::Test {
 protected:
  // Replaces the whole session, and pdev with it. Textures made in the earlier session have to be
  // deleted before this is called again.
  void Start(const host::BoardProfile& profile) {
    surfaces.reset();
    surfaces.emplace(profile);
    pdev = surfaces->pdev;
  }

  // Adds kSurfaceLocal to the flags of the case; tests that want another placement have to take it
  // out again.
  CSurfaceRequest Request(const TextureCase& texture) const {
    CSurfaceRequest request =
        surfaces->Request(texture.format, texture.width, texture.height, texture.flags | kSurfaceLocal);
    request.depth = texture.depth;
    request.levels = texture.levels;
    return request;
  }

  // Walks face by face and level by level, skipping empty slots. The order is the same on repeated
  // walks, so a test can pair surfaces with a list by position. One copy of the visitor serves the
  // whole walk and may keep state.
  template <class Visit>
  static void ForSurfaces(CMipCubeTexture* texture, Visit visit) {
    for (auto& face : texture->surfaces)
      for (CSurface* surface : face)
        if (surface) visit(surface);
  }

  // Gives a value that depends on face, level, slice and position, so a texel read from the wrong
  // place is likely to differ. On face 0, level 0, slice 0, the texel at x = 1, y = 0 is
  // 0x01030507 + 0x10101 = 0x01040608, cut to 0x0608 for 16 bits.
  static uint32_t Pixel(const CSurface* surface, uint32_t x, uint32_t y, uint32_t z) {
    const uint32_t pixel =
        (surface->face * 11 + surface->levelIndex * 5 + z * 3 + 1) * 0x01030507 + x * 0x10101 + y * 0x1F00D;
    if (surface->format->formatClass == kFormatCompressed) return pixel & 0xFFFF;  // of a block
    // Four-byte pixels skip the mask because shifting a 32-bit one by 32 is undefined.
    return surface->bytesPerPixel == 4 ? pixel : pixel & ((1u << surface->bitsPerPixel) - 1);
  }

  // Pixels, or blocks of one colour.
  static void FillElements(CSurface* surface) {
    const Elements elements(*surface);
    const uint32_t slices = surface->depth, border = surface->surfaceFlags & kSurfaceHasBorder ? 2 : 0;
    // Volumes and bordered surfaces are written through a lock; the rest go through SurfaceUpload,
    // so both ways of filling are covered. A null pointer here selects the upload path from here
    // on.
    uint8_t* locked = slices > 1 || border ? SurfaceLock(surface, kLockReadWrite, nullptr) : nullptr;
    const uint32_t pitch = locked ? SurfaceGetPitch(surface) : elements.columns * elements.bytes;
    std::vector<uint8_t> image(locked ? 0 : pitch * elements.rows);
    uint8_t* data = locked ? locked : image.data();
    // The footprint spans the whole depth, so dividing by it gives the bytes of one slice. The
    // upload path has a single slice and needs no step.
    const uint32_t slicePitch =
        locked ? SurfaceFootprint(surface->layouts[kUsageMemory]) / surface->layouts[kUsageMemory].Depth() : 0;
    for (uint32_t z = 0; z < slices; ++z)
      for (uint32_t y = 0; y < elements.rows; ++y)
        for (uint32_t x = 0; x < elements.columns; ++x) {
          uint8_t* to = data + z * slicePitch + y * pitch + x * elements.bytes;
          const uint32_t pixel = Pixel(surface, x, y, z);
          if (elements.side == 1) {
            memcpy(to, &pixel, elements.bytes);
            continue;
          }
          // The colour half of a DXT block is its last 8 bytes and starts with two 16-bit end
          // colours. Writing both the same and leaving the indices zero makes the block one
          // colour: offsets 0 and 2 in an 8-byte block, 8 and 10 in a 16-byte one.
          memset(to, 0, elements.bytes);
          for (uint32_t i : {8, 6}) memcpy(to + elements.bytes - i, &pixel, 2);
        }
    // The upload takes its pitch per row of texels, not per row of blocks. A DXT1 level 128 wide
    // has 32 blocks of 8 bytes, 256 in a row, and passes 64.
    if (locked) SurfaceUnlock(surface);
    else EXPECT_TRUE(SurfaceUpload(surface, WholeUpload(data, elements.side == 1 ? pitch : pitch / elements.side)));
  }

  // Draws the surface at its own size into host memory and compares the result with Pixel. The
  // unit gets the layout words of the first surface, so the board has to find the level and face
  // by itself.
  void ExpectSampled(Primitives& primitives, const CSurface* first, const CSurface* surface) {
    SCOPED_TRACE(testing::Message() << "face " << surface->face << " level " << surface->levelIndex);
    // The target pitch is in pixels and must be at least the widest level tested, which is 300.
    constexpr uint32_t kPitch = 320, kFormat565 = 0x28;
    const FormatUsage usage = first->format->records[kUsageTextureFirst] ? kUsageTextureFirst : kUsageTexture;
    const SurfaceLayout& layout = first->layouts[usage];
    const Elements elements(*surface);
    // Blocks carry 565 colours, so compressed textures are drawn to a 565 target, where the stored
    // 16 bits can be compared unchanged.
    const uint32_t format = elements.side == 4 ? kFormat565 : layout.Format(),
                   bytes = elements.side == 4 ? 2 : elements.bytes;
    // Four bytes are reserved per pixel whatever the format, which is enough for the narrower ones
    // too. The board writes here directly, so the vector has to outlive the draws.
    std::vector<uint32_t> memory(kPitch * surface->height);
    // Levels are given in sixteenths, so level 3 is 48. The same value goes into both level fields
    // below to pin sampling to that one level; it must fit a byte, which limits the index to 15.
    const uint32_t level = 16 * surface->levelIndex, width = surface->width, height = surface->height;
    const bool isFlat = surface->type == kSurfacePlain;
    primitives.Set({{kPktSurface0, Primitives::AddressOf(memory.data()) | kMemoryBus},
                    {kPktSurface0 + 1, kPitch | 1u << 16 | format << 24},
                    {kPktUnitControl, isFlat ? 0x40101u : 0x60101u},
                    {kPktUnitFilter, 0x1C0u << 16 | 1u << 6},
                    {kPktUnitWrap, level << 24 | level << 16 | 0x49},
                    {kPktUnitKeyMask, 0},
                    {kPktUnitAddress, layout.placement},
                    {kPktUnitLayout, layout.widthFormat},
                    {kPktUnitHeight, layout.heightDepth}});
    // Slices are drawn over one another in the same memory, so each is compared before the next is
    // drawn.
    for (uint32_t z = 0; z < surface->depth; ++z) {
      auto corner = [&](float x, float y) {
        // Maps the corner from 0..1 to -1..1 across a cube face. The table follows the face order
        // +X, -X, +Y, -Y, +Z, -Z: the centre of face 4 gives (0, 0, 1), and the top left corner of
        // face 0 gives (1, 1, 1).
        const float s = 2 * x - 1, t = 2 * y - 1;
        const Primitives::Four directions[] = {{1, -t, -s}, {-1, -t, s}, {s, 1, t},
                                               {s, -1, -t}, {s, -t, 1},  {-s, -t, -1}};
        Primitives::Vertex vertex = {.screen = {x * width, y * height, 0, 1}};
        // A volume is sampled at the middle of its slice, so that neighbouring slices do not
        // count: slice 3 of 8 lies at 3.5 / 8 = 0.4375.
        vertex.coordinates[0] = surface->type == kSurfaceCubeFace
                                    ? directions[surface->face]
                                    : Primitives::Four{x, y, (z + 0.5f) / surface->depth, 1};
        return vertex;
      };
      primitives.Draw(Primitives::kTriangleStrip, {corner(0, 0), corner(1, 0), corner(0, 1), corner(1, 1)});
      uint32_t wrong = 0;
      for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
          // Dividing by the block side gives the texels of a block the one value that FillElements
          // stored for it.
          const uint32_t pixel = Pixel(surface, x / elements.side, y / elements.side, z);
          // Mismatches are counted rather than asserted one by one, so a misplaced surface reports
          // one failure per slice.
          wrong += memcmp(reinterpret_cast<uint8_t*>(memory.data()) + (y * kPitch + x) * bytes, &pixel, bytes) != 0;
        }
      EXPECT_EQ(wrong, 0u) << "slice " << z;
    }
  }

  std::optional<SurfaceSession> surfaces;
  CPdev* pdev = nullptr;
};

// The width and height of a surface leave the border out; this is what both its sides add to
// either of them.
uint32_t BorderOf(const CSurface* surface) { return surface->surfaceFlags & kSurfaceHasBorder ? 2 : 0; }

// Bytes from one slice to the next in the image that a lock gives.
uint32_t SlicePitch(const CSurface* surface) {
  const SurfaceLayout& layout = surface->layouts[kUsageMemory];
  return static_cast<uint32_t>(SurfaceFootprint(layout)) / layout.Depth();
}

}  // namespace

TEST_F(Textures, LevelsAndFacesLieApartWhereTheEngineLooks) {
  for (const auto& profile : {host::PlainProfile(), host::LocalRingsProfile()}) {
    Start(profile);
    for (const TextureCase& texture : kTextures) {
      SCOPED_TRACE(texture.name);
      const CSurfaceRequest request = Request(texture);
      CMipCubeTexture* made = SurfaceCreateTexture(pdev, &request);
      ASSERT_TRUE(made);
      EXPECT_EQ(made->count, texture.levels * (texture.flags & kSurfaceCube ? 6 : 1));

      // All at once: those of a cube are more than there are windows.
      std::vector<uint8_t*> images;
      ForSurfaces(made, [&](CSurface* surface) { images.push_back(SurfaceLock(surface, kLockReadWrite, nullptr)); });
      // Takes the pointers in the order in which the previous walk stored them. A failed assertion
      // leaves only this visit, not the test, because it returns from the lambda.
      ForSurfaces(made, [&, next = images.begin()](CSurface* surface) mutable {
        uint8_t* pixels = *next++;
        ASSERT_TRUE(pixels);
        const uint32_t pitch = SurfaceGetPitch(surface), bytes = surface->bytesPerPixel;
        for (uint32_t z = 0; z < surface->depth; ++z)
          for (uint32_t y = 0; y < surface->height + BorderOf(surface); ++y)
            for (uint32_t x = 0; x < surface->width + BorderOf(surface); ++x) {
              const uint32_t pixel = Pixel(surface, x, y, z);
              memcpy(pixels + z * SlicePitch(surface) + y * pitch + x * bytes, &pixel, bytes);
            }
      });
      // The locks are released before the board's memory is read, since an image that got no
      // window is staged and need not be in video memory yet.
      ForSurfaces(made, SurfaceUnlock);
      ForSurfaces(made, [&](CSurface* surface) {
        SCOPED_TRACE(testing::Message() << "face " << surface->face << " level " << surface->levelIndex);
        const SurfaceLayout& layout = surface->layouts[kUsageMemory];
        const uint32_t width = surface->width + BorderOf(surface), height = surface->height + BorderOf(surface);
        uint32_t wrong = 0;
        for (uint32_t z = 0; z < surface->depth; ++z) {
          // Reads through the memory layout rather than the lock, so an error in the lock's own
          // addressing cannot cancel itself out. The tail offsets locate the surface within the
          // area that the layout describes.
          const std::vector<uint32_t> seen =
              surfaces->session.board.ReadPixels({layout.placement, layout.widthFormat, layout.heightDepth},
                                                 surface->tail.x, surface->tail.y, width, height, z);
          for (uint32_t i = 0; i < width * height; ++i) wrong += seen[i] != Pixel(surface, i % width, i / width, z);
        }
        EXPECT_EQ(wrong, 0u);
      });
      delete made;
    }
  }
}

// All levels through the words of the first.
TEST_F(Textures, EveryTexelIsSampledWhereItLies) {
  // Kept out of kTextures because the test above writes one value per pixel, which does not suit
  // blocks.
  constexpr TextureCase kCompressed[] = {{"DXT1", Format::DXT1, kSurfaceMipmapped, 128, 64, 1, 8},
                                         {"DXT5 cube", Format::DXT5, kSurfaceCube, 64, 64, 1, 7}};
  std::vector<TextureCase> textures(std::begin(kTextures), std::end(kTextures));
  textures.insert(textures.end(), std::begin(kCompressed), std::end(kCompressed));
  for (const uint32_t chip : {0x0001, 0x0401}) {
    Start(host::PlainProfile(1, chip));
    for (const TextureCase& texture : textures)
      for (const uint32_t placement : {kSurfaceLocal, kSurfaceNonLocal}) {
        // Non-local placement is tried on the first chip only, and not for volumes or bordered
        // textures.
        if (placement == kSurfaceNonLocal && (chip != 0x0001 || texture.flags & (kSurfaceVolume | kSurfaceBordered)))
          continue;
        SCOPED_TRACE(testing::Message() << texture.name << ", chip " << chip << ", placement " << placement);
        CSurfaceRequest request = Request(texture);
        request.flags = (request.flags & ~kSurfaceLocal) | placement;
        CMipCubeTexture* made = SurfaceCreateTexture(pdev, &request);
        ASSERT_TRUE(made);
        // The whole texture is filled before any of it is sampled, so a level or face that
        // overwrites another shows up as wrong texels.
        ForSurfaces(made, [&](CSurface* surface) { FillElements(surface); });
        Primitives primitives(surfaces->session.board);
        ForSurfaces(made, [&](CSurface* surface) { ExpectSampled(primitives, GetChainSurface(made, 0, 0), surface); });
        delete made;
      }
  }
}

TEST_F(Textures, WhatNoLayoutHoldsIsRefused) {
  Start(host::PlainProfile());
  // A refusal must give back whatever it had taken, so the free video memory is compared after
  // each case.
  const uint32_t free = VidMemLocalFree(pdev->vidMem->layout, 0, 1);
  constexpr TextureCase kRefused[] = {
      {"too wide", Format::A8R8G8B8, kSurfaceMipmapped, 16384, 16, 1, 1},
      {"too large", Format::A8R8G8B8, kSurfaceMipmapped, 16383, 16383, 1, 1},
      {"cube too large", Format::A8R8G8B8, kSurfaceCube, 8192, 8192, 1, 1},
      {"too deep", Format::L8, kSurfaceVolume, 512, 512, 65, 1},
      {"six small levels", Format::L8, kSurfaceVolume, 16, 16, 64, 7},
      {"more levels than halvings", Format::L8, kSurfaceMipmapped, 64, 64, 1, 8},
      {"nothing but border", Format::L8, kSurfaceMipmapped | kSurfaceBordered, 2, 2, 1, 1},
      {"no width", Format::L8, kSurfaceMipmapped, 0, 4, 1, 1},
      {"no level", Format::L8, kSurfaceMipmapped, 4, 4, 1, 0},
  };
  for (const TextureCase& texture : kRefused) {
    SCOPED_TRACE(texture.name);
    const CSurfaceRequest request = Request(texture);
    EXPECT_FALSE(SurfaceCreateTexture(pdev, &request));
    EXPECT_EQ(VidMemLocalFree(pdev->vidMem->layout, 0, 1), free);
  }

  // No layout limits system memory, but its addresses and the table of levels do.
  constexpr uint32_t kAll = 0xFFFFFFFF;
  // Several sizes are chosen to overflow: 2048 x 2048 x 1024 is exactly 2^32 and would be 0 in 32
  // bits, and 0x10000 x 0x10000 x 4 is 2^34. Rounding a width of kAll up to whole blocks would
  // wrap as well, as kAll + 3 is 2.
  constexpr TextureCase kRefusedInSystem[] = {
      {"too large", Format::A8R8G8B8, kSurfaceMipmapped, 0x10000, 0x10000, 1, 1},
      {"larger than numbers", Format::DXT5, kSurfaceVolume, kAll, kAll, kAll, 1},
      {"too deep", Format::L8, kSurfaceVolume, 2048, 2048, 1024, 1},
      {"more levels than halvings", Format::L8, kSurfaceCube, 64, 64, 1, 8},
      {"any number of levels", Format::DXT1, kSurfaceMipmapped, 64, 64, 1, kAll},
      {"nothing but border", Format::L8, kSurfaceMipmapped | kSurfaceBordered, 2, 2, 1, 1},
      {"no height", Format::L8, kSurfaceMipmapped, 4, 0, 1, 1},
      {"no slice", Format::L8, kSurfaceVolume, 4, 4, 0, 1},
  };
  const std::string before = surfaces->session.books.Left();
  for (const TextureCase& texture : kRefusedInSystem) {
    SCOPED_TRACE(texture.name);
    CSurfaceRequest request = Request(texture);
    // Request has set the local flag and no case names either placement, so toggling both turns
    // local off and system on. A case that carried one of them would come out wrong.
    request.flags ^= kSurfaceLocal | kSurfaceSystem;
    EXPECT_FALSE(SurfaceCreateTexture(pdev, &request));
    EXPECT_EQ(surfaces->session.books.Left(), before);
  }
}

TEST_F(Textures, ARefusedAllocationLeavesNothing) {
  Start(host::PlainProfile());
  const uint32_t free = VidMemLocalFree(pdev->vidMem->layout, 0, 1);
  const CSurfaceRequest request = Request(kTextures[3]);
  const std::string before = surfaces->session.books.Left();
  // Refuses the first allocation, then the second and so on, to visit the failure points of the
  // creation in turn. Refusal is switched off again before the result is deleted or checked.
  for (uint32_t k = 1;; ++k) {
    host::RefuseAllocation(k);
    CMipCubeTexture* made = SurfaceCreateTexture(pdev, &request);
    host::RefuseAllocation(0);
    if (made) {
      delete made;
      // Success with k up to 5 does not end the loop, so at least the first five allocations are
      // tried. A later success means that creation can finish despite the refusal set for k.
      if (k > 5) break;
    }
    ASSERT_EQ(surfaces->session.books.Left(), before) << k;
    ASSERT_EQ(VidMemLocalFree(pdev->vidMem->layout, 0, 1), free) << k;
    // Keeps the loop from running on if creation never succeeds.
    ASSERT_LT(k, 1000u);
  }
}

TEST_F(Textures, ALockThatGetsNoWindowSaysSo) {
  Start(host::PlainProfile());
  CSurfaceRequest request = Request(kTextures[0]);
  // Drops the mipmap flag, leaving a plain local surface.
  request.flags = kSurfaceLocal;
  std::vector<CSurface*> made;
  // One surface more than there are slots, so the locks cannot all be served by windows.
  for (uint32_t i = 0; i < kSlotCount + 1; ++i) made.push_back(SurfaceCreate(pdev, &request));

  // When the slots are used up the image has to be staged, and there is no memory for that either.
  host::RefuseAllocation(1, 0xFFFFFFFF);
  uint32_t locked = 0, offset = 0;
  // Stops at the first lock that returns null; locked is then both the number of locks held and
  // the index of the surface that failed. The assertion keeps that index inside the list.
  while (uint8_t* pixels = SurfaceLock(made[locked], kLockReadWrite, &offset)) {
    // Marks the image for the check at the end. The mark is one byte, so it can tell at most 255
    // surfaces apart.
    pixels[0] = static_cast<uint8_t>(locked + 1);
    ASSERT_LT(++locked, made.size());
  }
  // A failed lock reports an offset of all ones. Unlocking after it is allowed and must leave the
  // count at zero, not wrap below it.
  EXPECT_EQ(offset, 0xFFFFFFFFu);
  SurfaceUnlock(made[locked]);
  EXPECT_EQ(made[locked]->lockCount, 0u);
  host::RefuseAllocation(0);

  // The earlier locks are still held, so no slot has come free; the same surface can be locked now
  // because memory for staging is available again.
  EXPECT_TRUE(SurfaceLock(made[locked], kLockReadWrite, &offset));
  SurfaceUnlock(made[locked]);
  for (uint32_t i = 0; i < locked; ++i) {
    SurfaceUnlock(made[i]);
    // Locks again to show that the mark written under the first lock outlived its unlock.
    EXPECT_EQ(SurfaceLock(made[i], kLockRead, nullptr)[0], i + 1);
    SurfaceUnlock(made[i]);
  }
  for (CSurface* surface : made) delete surface;
}
