/*
 * Format codes, pixel masks and colours go through the driver's lookups and conversions and are
 * compared with tables of expected values. The fixture fills the global table of records and then
 * builds a registry of descriptions that point into it. Its index operator turns an id into the
 * description to expect, and kNone into null. Where settings matter, a ConfigBoard and a
 * FormatDevice supply them. The last test lets two devices of one board share a registry.
 */
#include "driver/core/formats.h"

#include "tests/core/config_fixture.h"

namespace {

using namespace Format;

struct Formats : testing::Test {
  Formats() {
    // Has to come first, because the registry takes its records from this table.
    FormatTableFill();
    EXPECT_TRUE(FormatRegistryBuild(&registry, nullptr));
  }
  const CFormatDesc* operator[](uint32_t id) const { return FindFormatById(&registry, id); }

  CFormatRegistry registry;
};

// DirectDraw overlays these fields. For depth formats, bits is the depth size, mask1 the number of
// stencil bits and mask2 the depth mask; for luminance and bump formats, mask1 is the luminance or
// du mask.
DDPIXELFORMAT Pixels(uint32_t flags, uint32_t bits, uint32_t mask1 = 0, uint32_t mask2 = 0, uint32_t alpha = 0) {
  DDPIXELFORMAT format = {};
  format.dwSize = sizeof(format);
  format.dwFlags = flags;
  format.dwRGBBitCount = bits;
  format.dwRBitMask = mask1;
  format.dwGBitMask = mask2;
  format.dwRGBAlphaBitMask = alpha;
  return format;
}
DDPIXELFORMAT Code(uint32_t flags, uint32_t code) {
  DDPIXELFORMAT format = Pixels(flags, 0);
  format.dwFourCC = code;
  return format;
}

// A device with its formats, under the board's lock.
struct FormatDevice : ConfigDevice {
  explicit FormatDevice(ConfigBoard& board, uint32_t head = 0) : ConfigDevice(board, head) {
    // The base class's destructor runs the matching cleanup, so there is none here.
    EXPECT_TRUE(ConfigModuleInit(*this));
  }
};

}  // namespace

TEST(FormatRecords, NoneBeforeTheDriverStarts) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process of its own, in which no driver has started yet
  // The child process turns the null answer into exit code 0.
  EXPECT_EXIT(_exit(FormatLookup(A8R8G8B8, kUsageMemory) ? 1 : 0), testing::ExitedWithCode(0), "");
}

TEST_F(Formats, RecordsByUse) {
  EXPECT_EQ(FormatLookup(A8R8G8B8, kUsageDepth), nullptr);
  EXPECT_EQ(FormatLookup(D16, kUsageDepth)->code, 42u);
  EXPECT_EQ(FormatLookup(X8R8G8B8, kUsageTarget)->traits.noAlpha, 1u);
  for (uint32_t usage = 0; usage < kFormatUsages; ++usage) {
    EXPECT_EQ(FormatLookup(CommandChannel, usage), nullptr);
    // Compares pointers: the description must refer to the table's own records, for uses without a
    // record also by null.
    EXPECT_EQ(registry.formats[0]->records[usage], FormatLookup(R5G6B5, usage));
  }
  const CFormatRecord* record = FormatLookup(YUY2, kUsageMemory);
  EXPECT_EQ(record->traits.luminanceFirst, 1u);
  EXPECT_EQ(record->flags, 0x2Bu);
  EXPECT_EQ(FormatLookup(YUY2, kUsageTexture)->flags, 0x10u);
  EXPECT_EQ(FormatLookup(YUY2, kUsageVideo)->flags, 0x24u);
}

TEST_F(Formats, DescriptionsFollowTheMasks) {
  const CFormatDesc* format = (*this)[A2B10G10R10];
  // A shift is the place of the mask's lowest bit, and a channel that the format lacks has 0.
  EXPECT_EQ(format->shifts.red, 0u);
  EXPECT_EQ(format->shifts.green, 10u);
  EXPECT_EQ(format->shifts.blue, 20u);
  EXPECT_EQ(format->shifts.alpha, 30u);
  EXPECT_EQ(format->shifts.stencil, 0u);
  // Depth takes bits 0 to 23, the unused bit is 24, and the stencil starts above it.
  EXPECT_EQ((*this)[D24X1S7]->shifts.stencil, 25u);
  EXPECT_EQ((*this)[D24X1S7]->shifts.extra, 24u);
  EXPECT_EQ((*this)[kNone], nullptr);
}

TEST_F(Formats, PixelFormatsOfSurfaces) {
  constexpr uint32_t kDepthStencil = DDPF_ZBUFFER | DDPF_STENCILBUFFER;
  const struct { DDPIXELFORMAT pixels; uint32_t id; } cases[] = {
      {Pixels(DDPF_RGB, 8), L8},
      {Pixels(DDPF_RGB, 16, 0x7C00, 0x3E0, 0x8000), X1R5G5B5},  // the mask doesn't count without its flag
      {Pixels(DDPF_RGB | DDPF_ALPHAPIXELS, 16, 0x7C00, 0x3E0, 0x8000), A1R5G5B5},
      {Pixels(DDPF_RGB, 16, 0xF800), R5G6B5},
      {Pixels(DDPF_RGB | DDPF_ALPHAPIXELS, 16, 0x0F00, 0xF0, 0xF000), A4R4G4B4},
      {Pixels(DDPF_RGB, 16, 0x0F00), X4R4G4B4},
      {Pixels(DDPF_RGB, 16, 0x1F), kNone},
      {Pixels(DDPF_RGB | DDPF_ALPHAPIXELS, 32, 0xFF0000, 0xFF00, 0xFF000000), A8R8G8B8},
      {Pixels(DDPF_RGB, 32, 0xFF0000), X8R8G8B8},
      {Pixels(DDPF_RGB, 32, 0x3FF00000), A2R10G10B10},
      {Pixels(DDPF_RGB, 32, 0x3FF), A2B10G10R10},
      {Pixels(DDPF_RGB, 24, 0xFF0000), kNone},

      {Pixels(DDPF_BUMPDUDV, 16, 0xFF), V8U8},
      {Pixels(DDPF_BUMPDUDV, 32, 0xFF), kNone},
      {Pixels(DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE, 16, 0x1F), L6V5U5},
      {Pixels(DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE, 32, 0xFF), X8L8V8U8},
      {Pixels(DDPF_LUMINANCE, 8, 0xFF), L8},
      {Pixels(DDPF_LUMINANCE, 16, 0xFFFF), L16},
      {Pixels(DDPF_LUMINANCE | DDPF_ALPHAPIXELS, 16, 0xFF), A8L8},
      {Pixels(DDPF_LUMINANCE | DDPF_ALPHAPIXELS, 8, 0xF), kNone},
      {Pixels(DDPF_ALPHA, 8), A8},

      {Pixels(DDPF_ZBUFFER, 16, 0, 0xFFFF), D16},
      {Pixels(DDPF_ZBUFFER, 32, 0, 0xFFFFFF), D24X8},
      {Pixels(DDPF_ZBUFFER, 15, 0, 0xFFFFFFFF), D24X8},
      {Pixels(DDPF_ZBUFFER, 15, 0, 0x7FFF), kNone},
      {Pixels(DDPF_ZBUFFER, 16, 1, 0xFFFE), D15S1},  // the depth mask alone tells of a stencil
      {Pixels(DDPF_ZBUFFER, 32, 5, 0), D24X1S7},     // nothing does: few stencil sizes are known
      {Pixels(kDepthStencil, 16, 1), D15S1},
      {Pixels(kDepthStencil, 32, 8, 0xFFFFFF), D24S8},
      {Pixels(kDepthStencil, 32, 4, 0xFFFFFF), D24X4S4},
      {Pixels(kDepthStencil, 32, 5, 0xFFFFFF), D24S5},
      {Pixels(kDepthStencil, 32, 7, 0xFFFFFF), D24X1S7},
      {Pixels(kDepthStencil, 20, 8), kNone},

      {Code(DDPF_FOURCC, FourCC("NV12")), NV12},
      {Code(DDPF_FOURCC, FourCC("QVLY")), YUY2Pairs},
      {Code(DDPF_FOURCC, FourCC("2AAA")), A2R10G10B10},
      {Code(DDPF_FOURCC, 22), X8R8G8B8},  // a D3DFORMAT that doesn't say so
      {Code(DDPF_FOURCC, PrivateFormat(3)), CommandChannel},
      {Code(DDPF_FOURCC, FourCC("ABCD")), kNone},
      {Code(DDPF_D3DFORMAT, 35), A2R10G10B10},
      {Code(DDPF_D3DFORMAT, FourCC("NV12")), kNone},
      {Code(0, 22), kNone},
  };
  CFormatRegistry& formats = registry;
  ConfigBoard board;
  FormatDevice device(board);
  // The registry was built without a device and has no settings yet. It gets the board's here, so
  // that the switch set further down reaches it.
  formats.settings = board.adapter->settings;
  for (const auto& [pixels, id] : cases) {
    // Unknown formats have kNone in the table, for which the index gives null, so one comparison
    // serves both outcomes.
    EXPECT_EQ(FormatForSurface(&formats, pixels), (*this)[id])
        << std::hex << pixels.dwFlags << ", " << pixels.dwFourCC << ", " << pixels.dwRGBBitCount << ", "
        << pixels.dwRBitMask << ", " << pixels.dwGBitMask;
  }

  board.miniport.SetOption("3D.ForceDepthToS8Z24Lumbra", 1);
  // The option takes effect only when the settings are read again.
  FeatureSetRefresh(board.adapter->settings, device, kSwitchAll);
  // The switch turns a depth format given by masks into D24S8. A colour format, and D16 asked for
  // by its D3D code, stay as they are.
  EXPECT_EQ(FormatForSurface(&formats, Pixels(DDPF_ZBUFFER, 16, 0, 0xFFFF)), (*this)[D24S8]);
  EXPECT_EQ(FormatForSurface(&formats, Pixels(DDPF_RGB, 16, 0xF800)), (*this)[R5G6B5]);
  EXPECT_EQ(FormatForSurface(&formats, Code(DDPF_D3DFORMAT, 80)), (*this)[D16]);
}

TEST_F(Formats, CodesOfD3dAndItsClients) {
  // One code can mean different formats to the two sides: 31 is A2B10G10R10 to D3D but A8B8G8R8 to
  // a client, and 41 is known to the client alone.
  const struct { uint32_t code, d3dFormat, clientFormat; } cases[] = {
      {0, kNone, kNone},
      {20, X8R8G8B8, X8R8G8B8},
      {22, X8R8G8B8, X8R8G8B8},
      {31, A2B10G10R10, A8B8G8R8},
      {41, kNone, A2R10G10B10},
      {79, D24X4S4, D24X1S7},
      {100, kNone, kNone},
      {FourCC("DXT3"), DXT3, DXT3},
      {FourCC("YV12"), kNone, kNone},
      {PrivateFormat(1), Private8, kNone},
  };
  for (const auto& [code, d3dFormat, clientFormat] : cases) {
    EXPECT_EQ(FormatIdFromD3dFormat(code), d3dFormat) << code;
    EXPECT_EQ(FormatIdFromIcdFormat(code), clientFormat) << code;
    EXPECT_EQ(FindFormatForIcd(&registry, code), (*this)[clientFormat]) << code;
  }
}

TEST_F(Formats, PixelsForComparisonWithAKey) {
  // Channels widen by repeating their bits. In A4R4G4B4, 0x1234 becomes 0x11223344. Formats with 5
  // or 6 bits go to ten: red 1 in 0x0421 becomes 0x21, and green 1 in 0xF820 becomes 0x10. A
  // missing alpha counts as full, hence 0xFF or the top two bits set.
  const struct { uint32_t id, pixel, packed; } cases[] = {
      {A4R4G4B4, 0x1234, 0x11223344},
      {X4R4G4B4, 0x1234, 0xFF223344},
      {A1R5G5B5, 0x0421, 0x02108421},
      {A1R5G5B5, 0xFC00, 0xFFF00000},
      {A1R5G5B5, 0x8000, 0xC0000000},
      {X1R5G5B5, 0x0421, 0xC2108421},
      {R5G6B5, 0xF820, 0xFFF00000 | 0x10 << 10},
      {A8R8G8B8, 0x12345678, 0x12345678},
      {X8R8G8B8, 0x12345678, 0xFF345678},
      {A2R10G10B10, 0x92345678, 0x92345678},
      {A2B10G10R10, 0x800003FF, 0xBFF00000},
      {L8, 0xAB12, 0xFF121212},
      {L16, 0x1234, 0x1234FFFF},
      {A8, 0x12, 0x12000000},
      {A8L8, 0x1234, 0x12343434},
  };
  uint32_t packed;
  for (const auto& [id, pixel, expected] : cases) {
    ASSERT_TRUE(FormatPackValue((*this)[id], &packed, pixel, kUsageTexture)) << id;
    EXPECT_EQ(packed, expected) << id;
  }

  // What the hardware is told about a format counts, not its name.
  auto as = [&](uint32_t id, uint32_t pixel, const FormatTraits& traits) {
    // Puts a record with the given traits into a copy of the description, so the shared registry
    // stays unchanged. Record and copy live only for this call.
    CFormatRecord record(id, kUsageTexture, 0, traits);
    CFormatDesc format = *(*this)[id];
    format.records[kUsageTexture] = &record;
    EXPECT_TRUE(FormatPackValue(&format, &packed, pixel, kUsageTexture));
    return packed;
  };
  // Exchanged puts the full red of 0xF800 into the lowest ten bits, where blue would be.
  EXPECT_EQ(as(R5G6B5, 0xF800, {.exchanged = 1}), 0xC00003FFu);
  // Red and blue change places first, giving 0x12785634. Signed then flips the top bit of each
  // byte, which gives 0x92F8D6B4.
  EXPECT_EQ(as(A8R8G8B8, 0x12345678, {.exchanged = 1, .isSigned = 1}), 0x92F8D6B4u);
  // Alpha is filled in after the sign flip, or it would read 0x7F.
  EXPECT_EQ(as(X8R8G8B8, 0x12345678, {.exchanged = 1, .isSigned = 1}), 0xFFF8D6B4u);
  // With ten bits the flipped bit is 0x200 in each colour, and alpha 0 becomes 2.
  EXPECT_EQ(as(A2R10G10B10, 0, {.isSigned = 1}), 0xA0080200u);

  packed = 7;
  EXPECT_FALSE(FormatPackValue((*this)[A8R8G8B8], &packed, 1, kUsageDepth));
  EXPECT_FALSE(FormatPackValue((*this)[YUY2], &packed, 1, kUsageTexture));
  // Neither a use without a record nor a format that can't be packed may write to the result.
  EXPECT_EQ(packed, 7u);
}

TEST_F(Formats, PixelsOfColours) {
  // Colours come as A8R8G8B8. Ten-bit channels are scaled and cut: 0x80 * 1023 / 255 gives 0x201,
  // where repeating bits would give 0x202. Depth and luminance repeat the red byte, 0x34. Signed
  // bytes land in the upper half: in Q8W8V8U8, 0 becomes 0x80 and 0x80 becomes 0xBF. YUV formats
  // use video range, so white has luma 0xEB and black 0x10, with alpha carried over.
  const struct { uint32_t id, colour, pixel; } cases[] = {
      {DXT5, 0x12345678, 0x12345678},
      {V8U8, 0x12345678, 0x12345678},
      {R5G6B5, 0xFFFFFFFF, 0xFFFFFFFF},
      {A2R10G10B10, 0xAA80FF01, 0xA01FFC04},
      {D24X8, 0x12345678, 0x00343434},
      {L16, 0x12345678, 0xFFFF3434},
      {L6V5U5, 0xFF00FF12, 0x1280FFFF},
      {Q8W8V8U8, 0x00FF80FF, 0x80FFBFFF},
      {V16U16, 0xFFFF0000, 0x8000FFFF},
      {A2W10V10U10, 0xFFFF0080, 0xFFF80300},
      {YUY2, 0xFFFFFFFF, 0xFFEB8080},
      {UYVY, 0x00000000, 0x00108080},
      {YUY2, 0x80FF0000, 0x80525AF0},
      {UYVY, 0x000000FF, 0x0029F06E},
  };
  uint32_t pixel;
  for (const auto& [id, colour, expected] : cases) {
    ASSERT_TRUE(FormatEncodeColor((*this)[id], &pixel, colour)) << id;
    EXPECT_EQ(pixel, expected) << id;
  }
  pixel = 7;
  // These formats have no encoding for a colour; the call fails and must leave the pixel alone.
  for (uint32_t id : {D16, D24S8, D24S7, YV12, YUY2Pairs, Private8}) {
    EXPECT_FALSE(FormatEncodeColor((*this)[id], &pixel, 1)) << id;
  }
  EXPECT_EQ(pixel, 7u);
}

TEST(FormatModule, OneRegistryForEachBoard) {
  FormatTableFill();
  ConfigBoard board;
  // Held by pointer so that this device can go while the second still uses the registry.
  auto first = std::make_unique<FormatDevice>(board);
  ASSERT_TRUE(FormatModuleInit(*first));
  FormatDevice second(board, 1);
  ASSERT_TRUE(FormatModuleInit(second));
  EXPECT_EQ(second->adapter->formats, (*first)->adapter->formats);
  // Module cleanup comes before the device's own end, as it still needs the adapter through it.
  FormatModuleCleanup(*first);
  first.reset();
  // Reads the registry after the device that built it is gone.
  EXPECT_EQ(second->adapter->formats->count, kFormatCount);
  FormatModuleCleanup(second);
  // The last device to leave takes the registry down and clears the adapter's pointer.
  EXPECT_EQ(board.adapter->formats, nullptr);
}
