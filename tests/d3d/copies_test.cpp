// Copies between all memories give the texels of plain arrays.
#include <random>

#include "tests/d3d/application.h"
#include "tests/random.h"

namespace {

using namespace drawn;

// Copies, conversions and fills done by the driver are held against the texels of plain arrays.
// The fixture opens a device with flags for non-local memory and keeps one target and the object
// both for the length of a test. Four tests fill surfaces with Noise, which records them in
// both->plain, send commands through both and then call ExpectSame; the one for buffers records
// its bytes itself. Two others send to both->context alone and compare with colours known
// beforehand. A surface has to be recorded before it can be compared.
constexpr DWORD kMemories[] = {DDSCAPS_LOCALVIDMEM, DDSCAPS_NONLOCALVIDMEM, DDSCAPS_SYSTEMMEMORY};

class Direct3dCopies : public Direct3d {
 protected:
  // The capability flags must be in the profile before Start takes it. If the target is missing,
  // the ASSERT ends the set-up before it is dereferenced, and googletest leaves out the test body.
  void SetUp() override {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    Start({.profile = profile});
    target = Target(16, 16);
    ASSERT_TRUE(target);
    both.emplace(*directDraw, *target);
  }
  // both was built on the target and on directDraw, so it goes first, then the target, and the
  // device last. This also runs after a failed SetUp, when both may still be empty; its reset then
  // does nothing.
  void TearDown() override {
    both.reset();
    target.reset();
    End();
  }
  // Gives 0 to limit - 1. The limit must not be 0, as the remainder would divide by it.
  uint32_t Below(uint32_t limit) { return random() % limit; }

  // All levels and faces are full of noise.
  Surface Noise(const host::SurfaceWish& wish) {
    const Surface first = Texture(wish);
    if (!first) return nullptr;
    const uint32_t faces = wish.caps2 & DDSCAPS2_CUBEMAP ? 6 : 1;
    // Surface 0 is the first one itself, and the others follow as Back(i - 1), all levels of a
    // face before the next face. A cube with 6 levels has 36 of them, and level 2 of face 1 is
    // surface 8, or Back(7).
    for (uint32_t i = 0; i < faces * wish.levels; ++i) {
      host::DrawSurface& surface = i ? first->Back(i - 1) : *first;
      plain::Image image;
      EXPECT_TRUE(plain::Load(surface, image));
      const auto& masks = image.format.masks;
      // Bits that no mask covers stay 0, so the noise holds just what the format can express: for
      // R5G6B5 the low 16 bits.
      for (uint32_t& pixel : image.pixels) pixel = random() & (masks[0] | masks[1] | masks[2] | masks[3]);
      for (uint8_t& byte : image.blocks) byte = random();
      EXPECT_TRUE(plain::Store(surface, image));
    }
    // Recorded once the noise is in place, with the same levels and faces as the loop, because
    // ExpectSame asks for each of these surfaces later.
    EXPECT_TRUE(both->plain.Add(*first, wish.levels, faces));
    return first;
  }
  // Walks the surfaces in the order Noise filled them, so wish must have the same levels and faces
  // as theirs; its caps don't matter here. An empty text from Difference means a match. steps is
  // handed on to it: 0 by default, 1 in the test that scales.
  void ExpectSame(host::DrawSurface& first, const host::SurfaceWish& wish, uint32_t steps = 0) {
    const uint32_t faces = wish.caps2 & DDSCAPS2_CUBEMAP ? 6 : 1;
    for (uint32_t i = 0; i < faces * wish.levels; ++i)
      EXPECT_EQ(both->plain.Difference(i ? first.Back(i - 1) : first, steps), "") << "surface " << i;
  }
  // Commands name a surface by this handle. It is read through a living surface, so the name of
  // one that is to go must be fetched beforehand.
  static DWORD NameOf(host::DrawSurface& surface) { return surface.Local()->lpSurfMore->dwSurfaceHandle; }

  Surface target;
  std::optional<Both> both;
  // googletest makes a new fixture for each test, so each starts this sequence afresh, and the
  // same seed gives the same noise and rectangles whichever tests run.
  std::mt19937 random{5 + Given("SEED")};
};

TEST_F(Direct3dCopies, OfTexturesCopyAllTheirLevels) {
  const host::SurfaceWish kWishes[] = {
      {.width = 64, .height = 32, .format = kA8R8G8B8, .levels = 7},
      {.width = 40, .height = 24, .format = kR5G6B5},
      {.width = 32, .height = 32, .format = host::CodedFormat(FourCC("DXT1")), .levels = 6},
      {.width = 32, .height = 64, .format = host::CodedFormat(FourCC("DXT5")), .levels = 3},
      {.width = 32, .height = 32, .format = kA4R4G4B4, .caps2 = DDSCAPS2_CUBEMAP, .levels = 6},
  };
  // Six of the nine pairs of memories remain: local and non-local memory each go to local and to
  // system memory, and system memory goes to the other two.
  for (const host::SurfaceWish& kind : kWishes)
    for (const DWORD from : kMemories)
      for (const DWORD to : kMemories) {
        if (from == DDSCAPS_SYSTEMMEMORY && to == DDSCAPS_SYSTEMMEMORY) continue;
        if (from != DDSCAPS_SYSTEMMEMORY && to == DDSCAPS_NONLOCALVIDMEM) continue;  // no runtime asks for it
        SCOPED_TRACE(testing::Message() << "wish " << &kind - kWishes << std::hex << ", from " << from << " to " << to);
        host::SurfaceWish wish = kind;
        wish.caps = from;
        const Surface source = Noise(wish);
        wish.caps = to;
        // The copy starts with noise of its own, so texels that the command misses, or writes
        // outside its part, stand out.
        const Surface copy = Noise(wish);
        ASSERT_TRUE(source && copy);
        const bool isCoded = kind.format->dwFlags & DDPF_FOURCC;
        const LONG step = isCoded ? 4 : 1, width = wish.width, height = wish.height;
        RECTL part = {0, 0, width, height};
        POINTL at = {0, 0};
        // Half of the time only a part is copied. For the 64 by 32 texture its left and top are 0
        // to 3, its right edge is 62 to 64 and its bottom 30 to 32.
        if (Below(2))
          part = {LONG(Below(4)) * step, LONG(Below(4)) * step, width - step * LONG(Below(3)),
                  height - step * LONG(Below(3))};
        // The place isn't kept within the copy: a whole 64 wide level put at 5 would reach to 69,
        // so parts that run over the edge are compared too.
        if (!isCoded && Below(2)) at = {LONG(Below(6)), LONG(Below(6))};
        // An edge at 4 lies between two blocks in the first level but would be at 2, inside a
        // block, in the next one. The whole level has no such edges.
        if (isCoded && kind.levels > 1) part = {0, 0, width, height};
        host::D3dCommands commands;
        // One command for each face names its first level, and ExpectSame then looks at all
        // levels. With 6 levels face 1 begins at surface 6, which is Back(5).
        for (uint32_t face = 0; face < (kind.caps2 & DDSCAPS2_CUBEMAP ? 6 : 1); ++face) {
          const auto name = [&](host::DrawSurface& first) {
            return NameOf(face ? first.Back(face * wish.levels - 1) : first);
          };
          commands.Add(D3DDP2OP_TEXBLT, D3DHAL_DP2TEXBLT{name(*copy), name(*source), at, part, 0});
        }
        both->Send(commands);
        ExpectSame(*copy, wish);
        // The source is compared as well, so a copy that went the wrong way is seen even if the
        // other texture looks right.
        ExpectSame(*source, wish);
        if (HasFailure()) return;
      }
}

TEST_F(Direct3dCopies, OfVolumesCopyBoxes) {
  host::SurfaceWish wish = {
      .width = 16, .height = 8, .format = kA8R8G8B8, .caps2 = DDSCAPS2_VOLUME, .levels = 3, .depth = 8};
  for (const auto& [from, to] :
       {std::pair{DDSCAPS_SYSTEMMEMORY, DDSCAPS_LOCALVIDMEM}, {DDSCAPS_LOCALVIDMEM, DDSCAPS_SYSTEMMEMORY}}) {
    SCOPED_TRACE(from);
    wish.caps = from;
    const Surface source = Noise(wish);
    wish.caps = to;
    const Surface copy = Noise(wish);
    ASSERT_TRUE(source && copy);
    // D3DBOX goes left, top, right, bottom, front, back, so the second box has 8 by 4 by 4 texels
    // from (4, 2, 2). It goes to the corner it came from, where the first copy has already put the
    // same texels, so it must leave the finest level as it was.
    for (const D3DBOX& box : {D3DBOX{0, 0, 16, 8, 0, 8}, D3DBOX{4, 2, 12, 6, 2, 6}}) {
      both->Send(host::D3dCommands().Add(
          D3DDP2OP_VOLUMEBLT,
          D3DHAL_DP2VOLUMEBLT{NameOf(*copy), NameOf(*source), box.Left, box.Top, box.Front, box, 0}));
      ExpectSame(*copy, wish);
    }
  }
}

TEST_F(Direct3dCopies, OfBuffersCopyRanges) {
  for (const bool isFromSystem : {true, false}) {
    auto source = directDraw->CreateBuffer({.bytes = 5000, .isSystem = isFromSystem});
    auto copy = directDraw->CreateBuffer({.bytes = 3000});
    ASSERT_TRUE(source && copy);
    for (host::D3dBuffer* buffer : {source.get(), copy.get()}) {
      std::vector<uint8_t> bytes(buffer->Bytes());
      for (uint8_t& byte : bytes) byte = random();
      ASSERT_TRUE(buffer->Write(bytes.data(), bytes.size()));
      both->plain.Add(*buffer);
    }
    // Offset in the copy, offset in the source, length. The third range would end at 3400 in a
    // copy of 3000 bytes and the last at 5090 in a source of 5000, so each runs over one end.
    for (const auto& [offset, from, bytes] :
         {std::array<DWORD, 3>{0, 0, 100}, {7, 301, 999}, {2900, 0, 500}, {0, 4990, 100}}) {
      both->Send(host::D3dCommands().Add(
          D3DDP2OP_BUFFERBLT, D3DHAL_DP2BUFFERBLT{copy->Handle(), source->Handle(), offset, {from, bytes}, 0}));
      // Compared as a single truth value, so a failure prints the offset and not the bytes.
      EXPECT_EQ(copy->Read() == both->plain.Of(*copy), true) << offset;
    }
  }
}

// Their names may still stand in a stream.
TEST_F(Direct3dCopies, OfSurfacesThatHaveGoneDoNothing) {
  for (const DWORD memory : kMemories) {
    const Surface copy = Texture({.width = 16, .height = 16, .format = kA8R8G8B8, .caps = DDSCAPS_LOCALVIDMEM});
    Surface gone = Texture({.width = 16, .height = 16, .format = kA8R8G8B8, .caps = memory});
    ASSERT_TRUE(copy && gone && copy->Write(std::vector<uint32_t>(256, 0x12345678)));
    // Fetched while the surface still lives; after the reset nothing is left to ask.
    const DWORD name = NameOf(*gone);
    gone.reset();
    const Surface next =
        Texture({.width = 16, .height = 16, .format = kA8R8G8B8, .caps = memory});  // may have its memory
    // Were the old name given to the new surface, the commands below would rightly change it, so
    // the names have to differ.
    ASSERT_TRUE(next && next->Write(std::vector<uint32_t>(256, 0x87654321)) && NameOf(*next) != name);
    const RECTL all = {0, 0, 16, 16};
    host::D3dCommands commands;
    commands.Add(D3DDP2OP_TEXBLT, D3DHAL_DP2TEXBLT{NameOf(*copy), name, {0, 0}, all, 0})
        .Add(D3DDP2OP_TEXBLT, D3DHAL_DP2TEXBLT{name, NameOf(*copy), {0, 0}, all, 0});
    // BLT names the source first, TEXBLT the destination. So the lost surface is read here and
    // written by the fill, as it was read and written by the two commands above.
    commands.Add(D3DDP2OP_BLT, D3DHAL_DP2BLT{name, all, 0, NameOf(*copy), all, 0, 0})
        .Add(D3DDP2OP_COLORFILL, D3DHAL_DP2COLORFILL{name, all, 0});
    // A lost name must not fail the call either. If its memory were still read, the copy could
    // show 0x87654321; if it were still written, next could show 0x12345678 or the 0 of the fill.
    EXPECT_EQ(both->context.Send(commands), DD_OK);
    EXPECT_EQ(copy->Read(), std::vector<uint32_t>(256, 0x12345678));
    EXPECT_EQ(next->Read(), std::vector<uint32_t>(256, 0x87654321));
  }
}

// In one call with the draws before and behind them.
TEST_F(Direct3dCopies, HaveWhatWasJustDrawn) {
  constexpr uint32_t kCopies = 4, kColours[] = {0xFF102030, 0xFF405060, 0xFF708090, 0xFFA0B0C0};
  for (const DWORD operation : {D3DDP2OP_BLT, D3DDP2OP_TEXBLT})
    for (const DWORD memory : {DDSCAPS_LOCALVIDMEM, DDSCAPS_SYSTEMMEMORY}) {
      SCOPED_TRACE(testing::Message() << operation << std::hex << " to " << memory);
      // Laid out as D3DFVF_TLVERTEX asks: position with w, two colours, one pair of coordinates.
      struct { float x, y, z, w; DWORD colour, second; float u, v; } corners[3 * kCopies] = {};
      // Corners 3 * i to 3 * i + 2 form the triangle (0, 0), (40, 0), (0, 40) in colour i. The
      // centre of the last pixel, (15.5, 15.5), adds up to 31, less than 40, so the whole target
      // is covered.
      for (uint32_t i = 0; i < 3 * kCopies; ++i)
        corners[i] = {i % 3 == 1 ? 40.0f : 0, i % 3 == 2 ? 40.0f : 0, 0.5f, 1, kColours[i / 3], 0, 0, 0};
      host::D3dCommands commands;
      commands.Viewport(0, 0, 16, 16).Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_LIGHTING, 0);
      commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_TLVERTEX});
      commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])});
      std::vector<Surface> copies;
      for (uint32_t i = 0; i < kCopies; ++i) {
        copies.push_back(Texture({.width = 16, .height = 16, .format = kA8R8G8B8, .caps = memory}));
        ASSERT_TRUE(copies[i]);
        // Draw i paints over the target before copy i reads it. Copy 1 must be 0xFF405060; made
        // too early it would be 0xFF102030, and after all draws 0xFFA0B0C0.
        commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 3 * i, 1});
        const RECTL all = {0, 0, 16, 16};
        if (operation == D3DDP2OP_BLT)
          commands.Add(D3DDP2OP_BLT, D3DHAL_DP2BLT{NameOf(*target), all, 0, NameOf(*copies[i]), all, 0, 0});
        else commands.Add(D3DDP2OP_TEXBLT, D3DHAL_DP2TEXBLT{NameOf(*copies[i]), NameOf(*target), {0, 0}, all, 0});
      }
      ASSERT_EQ(both->context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3 * kCopies}), DD_OK);
      for (uint32_t i = 0; i < kCopies; ++i) EXPECT_EQ(copies[i]->Read(), std::vector<uint32_t>(256, kColours[i])) << i;
    }
}

TEST_F(Direct3dCopies, OfOneColourAreRounded) {
  for (const DDPIXELFORMAT& format : {kA8R8G8B8, kX8R8G8B8, kR5G6B5, kA1R5G5B5, kX1R5G5B5, kA4R4G4B4, kX4R4G4B4, kL8}) {
    SCOPED_TRACE(plain::NameOf(plain::FormatOf(format)));
    const host::SurfaceWish wish = {
        .width = 20, .height = 20, .format = format, .caps = DDSCAPS_LOCALVIDMEM | DDSCAPS_3DDEVICE};
    const Surface surface = Noise(wish);
    ASSERT_TRUE(surface);
    host::D3dCommands commands;
    // Each row has a colour of its own from column 1 to 18, so the noise in columns 0 and 19 must
    // stay. No step of difference is allowed: the rounding to the format has to match exactly.
    for (LONG y = 0; y < 20; ++y)
      commands.Add(D3DDP2OP_COLORFILL,
                   D3DHAL_DP2COLORFILL{
                       NameOf(*surface), {1, y, 19, y + 1}, DWORD((random() & 0xFFFFFF) | Below(2) * 0xFF000000)});
    both->Send(commands);
    ExpectSame(*surface, wish);
  }
}

TEST_F(Direct3dCopies, OfSurfacesScaleAndConvert) {
  const DDPIXELFORMAT kFormats[] = {kA8R8G8B8, kX8R8G8B8, kR5G6B5, kA1R5G5B5};
  for (const DDPIXELFORMAT& from : kFormats)
    for (const DDPIXELFORMAT& to : kFormats) {
      SCOPED_TRACE(testing::Message() << &from - kFormats << " to " << &to - kFormats);
      const host::SurfaceWish wish = {
          .width = 48, .height = 40, .format = to, .caps = DDSCAPS_LOCALVIDMEM | DDSCAPS_3DDEVICE};
      const Surface source =
          Noise({.width = 32, .height = 32, .format = from, .caps = DDSCAPS_LOCALVIDMEM | DDSCAPS_3DDEVICE});
      const Surface copy = Noise(wish);
      ASSERT_TRUE(source && copy);
      // 16 by 16 texels go to 16 by 16 pixels, so this copy converts without scaling.
      both->Send(host::D3dCommands().Add(
          D3DDP2OP_BLT, D3DHAL_DP2BLT{NameOf(*source), {4, 2, 20, 18}, 0, NameOf(*copy), {3, 5, 19, 21}, 0, 0}));
      // Both copies read the source and not an earlier result, so a difference of one step can't
      // grow from one check to the next.
      ExpectSame(*copy, wish, 1);
      // Twice and thrice as large: no texel's border meets a pixel.
      both->Send(host::D3dCommands().Add(
          D3DDP2OP_SURFACEBLT, D3DHAL_DP2BLT{NameOf(*source), {0, 0, 16, 12}, 0, NameOf(*copy), {8, 2, 40, 38}, 0, 0}));
      // 16 by 12 texels became 32 by 36 pixels, whose centres lie at 1/4 and 3/4 of a texel across
      // and at 1/6, 1/2 and 5/6 down.
      ExpectSame(*copy, wish, 1);
      // The rectangle begins 5 rows above the surface, so rows 0 to 11 are what can be filled,
      // over a part of the scaled copy.
      both->Send(host::D3dCommands().Add(D3DDP2OP_COLORFILL,
                                         D3DHAL_DP2COLORFILL{NameOf(*copy), {10, -5, 30, 12}, 0xFF4080C0}));
      ExpectSame(*copy, wish, 1);
      if (HasFailure()) return;
    }
}

}  // namespace
