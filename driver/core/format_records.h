// What the board's engines call a pixel format: one record for each use that a format can be put to.
#pragma once

#include <cstdint>

namespace Format {
enum Id : uint32_t {
  kNone,
  DXT1, DXT2, DXT3, DXT4, DXT5,
  A4R4G4B4, X4R4G4B4, A1R5G5B5, X1R5G5B5, R5G6B5, A8R8G8B8, X8R8G8B8, A8B8G8R8, X8B8G8R8, A2B10G10R10, A2R10G10B10,
  D16, D15S1, D24S8, D24X8, D24X1S7, D24S1, D24S2, D24S3, D24X4S4, D24S5, D24S6, D24S7,
  L8, L16, A8, A8L8,
  V8U8, L6V5U5, X8L8V8U8, Q8W8V8U8, V16U16, A2W10V10U10,
  YV12, NV12, UYVY, YUY2, YUY2Pairs,  // YUY2Pairs: a pixel is a pair of YUY2's
  CommandChannel, IcdBuffer, Private8,
  A2R10G10B10Second,
};
}  // namespace Format
inline constexpr uint32_t kFormatCount = 47;

enum FormatUsage : uint32_t {
  kUsageEngine2d,      // what the 2D engine reads and writes
  kUsageTarget,        // what the 3D engine draws into
  kUsageTexture,
  kUsageTextureFirst,  // preferred to kUsageTexture where a format has both
  kUsageDepth,
  kUsageMemory,        // a surface's memory as a whole
  kUsageOverlay,
  kUsageBlitSource,    // what the 3D engine copies from; takes the place of kUsageMemory where a format has it
  kUsageScanOut,
  kUsageVideo,
  kFormatUsages
};

// How a surface's layout follows from the request for it.
enum FormatRecordFlags : uint32_t {
  kRecordPlainMode = 1 << 0,     // neither cube face nor volume
  kRecordOneLevel = 1 << 1,
  kRecordWholeTiles = 1 << 2,    // width is a multiple of 32
  kRecordOneFace = 1 << 3,       // depth 1 for cube faces
  kRecordInsideBorder = 1 << 4,  // sizes don't count the border
  kRecordRowsOfBuffer = 1 << 5,  // a linear buffer is an image 32 pixels wide
};

struct FormatTraits {
  uint32_t exchanged = 0;       // red in the low bits
  uint32_t isSigned = 0;
  uint32_t noAlpha = 0;         // the bits above the colours hold nothing
  uint32_t textureUses = 0;     // mask of what texture units can do with it
  uint32_t texelKind = 0;       // 8: offsets into another texture; 4: everything else
  uint32_t colourKey = 0;       // texels can be compared with a key
  uint32_t alpha = 0;
  uint32_t luminanceFirst = 0;  // byte order of packed YUV
};

struct CFormatRecord {
  uint32_t flags;  // kRecord...
  uint32_t format;
  uint32_t usage;
  uint32_t code;  // of the hardware, 6 bits
  FormatTraits traits;

  constexpr CFormatRecord(uint32_t format, uint32_t usage, uint32_t code, const FormatTraits& traits = {})
      : flags(FlagsOf(usage)), format(format), usage(usage), code(code), traits(traits) {}

 private:
  static constexpr uint32_t FlagsOf(uint32_t usage) {
    switch (usage) {
      case kUsageMemory:
      case kUsageBlitSource:
        return kRecordPlainMode | kRecordOneLevel | kRecordOneFace | kRecordRowsOfBuffer;
      case kUsageTexture:
      case kUsageTextureFirst:
        return kRecordInsideBorder;
      default:
        return kRecordWholeTiles | kRecordRowsOfBuffer;
    }
  }
};
static_assert(sizeof(CFormatRecord) == 48);

// Once, before the first device exists. Until then the board has no formats.
void FormatTableFill();

// Null when the format can't be used so.
const CFormatRecord* FormatLookup(uint32_t format, uint32_t usage);
