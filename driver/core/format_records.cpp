#include "driver/core/format_records.h"

#include <iterator>

namespace {

using namespace Format;

constexpr CFormatRecord kRecords[] = {
    {A8R8G8B8, kUsageTexture, 50, {.textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A8R8G8B8, kUsageTextureFirst, 50, {.textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A8R8G8B8, kUsageTarget, 50},
    {A8R8G8B8, kUsageMemory, 50},
    {A8R8G8B8, kUsageEngine2d, 48},
    {A8R8G8B8, kUsageOverlay, 50},
    {A8R8G8B8, kUsageBlitSource, 50},
    {A8R8G8B8, kUsageScanOut, 50},

    {X8R8G8B8, kUsageTexture, 51, {.textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {X8R8G8B8, kUsageTextureFirst, 51, {.textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {X8R8G8B8, kUsageTarget, 50, {.noAlpha = 1}},
    {X8R8G8B8, kUsageMemory, 51},
    {X8R8G8B8, kUsageEngine2d, 48},
    {X8R8G8B8, kUsageOverlay, 50},
    {X8R8G8B8, kUsageBlitSource, 51},
    {X8R8G8B8, kUsageScanOut, 50},

    {A8B8G8R8, kUsageTexture, 50, {.exchanged = 1, .textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A8B8G8R8, kUsageTextureFirst, 50, {.exchanged = 1, .textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A8B8G8R8, kUsageTarget, 50},
    {A8B8G8R8, kUsageMemory, 50},
    {A8B8G8R8, kUsageEngine2d, 48},
    {A8B8G8R8, kUsageOverlay, 50},
    {A8B8G8R8, kUsageBlitSource, 50, {.exchanged = 1}},
    {A8B8G8R8, kUsageScanOut, 50},

    {X8B8G8R8, kUsageTexture, 51, {.exchanged = 1, .textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {X8B8G8R8, kUsageTextureFirst, 51, {.exchanged = 1, .textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {X8B8G8R8, kUsageTarget, 50, {.noAlpha = 1}},
    {X8B8G8R8, kUsageMemory, 51},
    {X8B8G8R8, kUsageEngine2d, 48},
    {X8B8G8R8, kUsageBlitSource, 51, {.exchanged = 1}},
    {X8B8G8R8, kUsageScanOut, 50},

    {R5G6B5, kUsageTexture, 40, {.textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {R5G6B5, kUsageTextureFirst, 40, {.textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {R5G6B5, kUsageTarget, 40},
    {R5G6B5, kUsageMemory, 40},
    {R5G6B5, kUsageEngine2d, 32},
    {R5G6B5, kUsageBlitSource, 40},
    {R5G6B5, kUsageScanOut, 40},
    {R5G6B5, kUsageOverlay, 40},

    {A1R5G5B5, kUsageTexture, 38, {.textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A1R5G5B5, kUsageTextureFirst, 38, {.textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A1R5G5B5, kUsageTarget, 38},
    {A1R5G5B5, kUsageMemory, 38},
    {A1R5G5B5, kUsageEngine2d, 32},
    {A1R5G5B5, kUsageBlitSource, 38},
    {A1R5G5B5, kUsageOverlay, 38},

    {X1R5G5B5, kUsageTexture, 39, {.textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {X1R5G5B5, kUsageTextureFirst, 39, {.textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {X1R5G5B5, kUsageTarget, 38, {.noAlpha = 1}},
    {X1R5G5B5, kUsageMemory, 39},
    {X1R5G5B5, kUsageEngine2d, 32},
    {X1R5G5B5, kUsageBlitSource, 38},
    {X1R5G5B5, kUsageOverlay, 39},

    {A4R4G4B4, kUsageTexture, 36, {.textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A4R4G4B4, kUsageTextureFirst, 36, {.textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A4R4G4B4, kUsageTarget, 36},
    {A4R4G4B4, kUsageMemory, 36},
    {A4R4G4B4, kUsageEngine2d, 32},
    {A4R4G4B4, kUsageBlitSource, 36},

    {A2B10G10R10, kUsageTexture, 52, {.exchanged = 1, .textureUses = 31, .texelKind = 4}},
    {A2B10G10R10, kUsageTextureFirst, 52, {.exchanged = 1, .textureUses = 31, .texelKind = 4}},
    {A2B10G10R10, kUsageMemory, 52},
    {A2B10G10R10, kUsageEngine2d, 48},
    {A2B10G10R10, kUsageBlitSource, 52, {.exchanged = 1}},
    {A2B10G10R10, kUsageScanOut, 52},

    {A2R10G10B10, kUsageTexture, 52, {.textureUses = 31, .texelKind = 4}},
    {A2R10G10B10, kUsageTextureFirst, 52, {.textureUses = 31, .texelKind = 4}},
    {A2R10G10B10, kUsageTarget, 52},
    {A2R10G10B10, kUsageMemory, 52},
    {A2R10G10B10, kUsageEngine2d, 48},
    {A2R10G10B10, kUsageBlitSource, 52},
    {A2R10G10B10, kUsageScanOut, 52},

    {A2R10G10B10Second, kUsageTexture, 52, {.textureUses = 31, .texelKind = 4}},
    {A2R10G10B10Second, kUsageTextureFirst, 52, {.textureUses = 31, .texelKind = 4}},
    {A2R10G10B10Second, kUsageTarget, 52},
    {A2R10G10B10Second, kUsageMemory, 52},
    {A2R10G10B10Second, kUsageEngine2d, 48},
    {A2R10G10B10Second, kUsageBlitSource, 52},
    {A2R10G10B10Second, kUsageScanOut, 52},
    {A2R10G10B10Second, kUsageOverlay, 52},

    {X4R4G4B4, kUsageTexture, 37, {.textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {X4R4G4B4, kUsageTextureFirst, 37, {.textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {X4R4G4B4, kUsageTarget, 36, {.noAlpha = 1}},
    {X4R4G4B4, kUsageMemory, 36},
    {X4R4G4B4, kUsageEngine2d, 32},
    {X4R4G4B4, kUsageBlitSource, 36},

    {A8, kUsageTexture, 18, {.textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A8, kUsageTextureFirst, 18, {.textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A8, kUsageMemory, 18},
    {A8, kUsageEngine2d, 16},
    {A8, kUsageBlitSource, 18},
    {A8, kUsageTarget, 17},

    {L8, kUsageTexture, 17, {.textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {L8, kUsageTextureFirst, 17, {.textureUses = 31, .texelKind = 4, .colourKey = 1}},
    {L8, kUsageTarget, 17},
    {L8, kUsageMemory, 17},
    {L8, kUsageEngine2d, 16},
    {L8, kUsageBlitSource, 17},
    {L8, kUsageScanOut, 16},

    {A8L8, kUsageTexture, 34, {.textureUses = 31, .texelKind = 4, .alpha = 1}},
    {A8L8, kUsageTextureFirst, 34, {.textureUses = 31, .texelKind = 4, .colourKey = 1, .alpha = 1}},
    {A8L8, kUsageTarget, 34},
    {A8L8, kUsageMemory, 34},
    {A8L8, kUsageEngine2d, 32},
    {A8L8, kUsageBlitSource, 34},

    {L16, kUsageTexture, 33, {.textureUses = 31, .texelKind = 4}},
    {L16, kUsageTextureFirst, 33, {.textureUses = 31, .texelKind = 4}},
    {L16, kUsageTarget, 33},
    {L16, kUsageMemory, 33},
    {L16, kUsageEngine2d, 32},
    {L16, kUsageBlitSource, 33},

    {V8U8, kUsageTexture, 44, {.exchanged = 1, .isSigned = 1, .textureUses = 31, .texelKind = 8}},
    {V8U8, kUsageTextureFirst, 44, {.exchanged = 1, .isSigned = 1, .textureUses = 31, .texelKind = 8}},
    {V8U8, kUsageMemory, 44},
    {V8U8, kUsageEngine2d, 32},
    {V8U8, kUsageBlitSource, 44},

    {L6V5U5, kUsageTextureFirst, 45, {.exchanged = 1, .isSigned = 1, .textureUses = 19, .texelKind = 8}},
    {L6V5U5, kUsageMemory, 45},
    {L6V5U5, kUsageEngine2d, 32},
    {L6V5U5, kUsageBlitSource, 45},

    {X8L8V8U8, kUsageTextureFirst, 56, {.exchanged = 1, .isSigned = 1, .textureUses = 19, .texelKind = 8}},
    {X8L8V8U8, kUsageMemory, 51},
    {X8L8V8U8, kUsageEngine2d, 48},
    {X8L8V8U8, kUsageBlitSource, 51},

    {Q8W8V8U8, kUsageTexture, 50, {.exchanged = 1, .isSigned = 1, .textureUses = 31, .texelKind = 4}},
    {Q8W8V8U8, kUsageTextureFirst, 50, {.exchanged = 1, .isSigned = 1, .textureUses = 31, .texelKind = 4}},
    {Q8W8V8U8, kUsageMemory, 50},
    {Q8W8V8U8, kUsageEngine2d, 48},
    {Q8W8V8U8, kUsageBlitSource, 50},

    {V16U16, kUsageTextureFirst, 58, {.exchanged = 1, .isSigned = 1, .textureUses = 3, .texelKind = 8}},
    {V16U16, kUsageMemory, 58},
    {V16U16, kUsageEngine2d, 48},
    {V16U16, kUsageBlitSource, 58},

    {A2W10V10U10, kUsageTextureFirst, 52, {.exchanged = 1, .isSigned = 1, .textureUses = 23, .texelKind = 4}},
    {A2W10V10U10, kUsageMemory, 52},
    {A2W10V10U10, kUsageEngine2d, 48},
    {A2W10V10U10, kUsageBlitSource, 52},

    {DXT1, kUsageTexture, 8, {.textureUses = 31, .texelKind = 4, .alpha = 1}},
    {DXT1, kUsageMemory, 8},
    {DXT1, kUsageBlitSource, 8},
    {DXT1, kUsageEngine2d, 16},

    {DXT2, kUsageTexture, 9, {.textureUses = 31, .texelKind = 4, .alpha = 1}},
    {DXT2, kUsageMemory, 9},
    {DXT2, kUsageBlitSource, 9},
    {DXT2, kUsageEngine2d, 16},

    {DXT3, kUsageTexture, 10, {.textureUses = 31, .texelKind = 4, .alpha = 1}},
    {DXT3, kUsageMemory, 10},
    {DXT3, kUsageBlitSource, 10},
    {DXT3, kUsageEngine2d, 16},

    {DXT4, kUsageTexture, 11, {.textureUses = 31, .texelKind = 4, .alpha = 1}},
    {DXT4, kUsageMemory, 11},
    {DXT4, kUsageBlitSource, 11},
    {DXT4, kUsageEngine2d, 16},

    {DXT5, kUsageTexture, 12, {.textureUses = 31, .texelKind = 4, .alpha = 1}},
    {DXT5, kUsageMemory, 12},
    {DXT5, kUsageBlitSource, 12},
    {DXT5, kUsageEngine2d, 16},

    {D15S1, kUsageDepth, 43},
    {D15S1, kUsageMemory, 43},
    {D15S1, kUsageEngine2d, 32},
    {D15S1, kUsageBlitSource, 40},
    {D15S1, kUsageTarget, 40},

    {D24X1S7, kUsageDepth, 54},
    {D24X1S7, kUsageMemory, 54},
    {D24X1S7, kUsageEngine2d, 48},

    {D24S8, kUsageDepth, 54},
    {D24S8, kUsageMemory, 54},
    {D24S8, kUsageEngine2d, 48},
    {D24S8, kUsageBlitSource, 50},
    {D24S8, kUsageTarget, 50},

    {D24X8, kUsageDepth, 54},
    {D24X8, kUsageMemory, 54},
    {D24X8, kUsageEngine2d, 48},
    {D24X8, kUsageBlitSource, 50},
    {D24X8, kUsageTarget, 50},
    {D24X8, kUsageTexture, 50, {.textureUses = 31, .texelKind = 4}},

    {D24X4S4, kUsageDepth, 54},
    {D24X4S4, kUsageMemory, 54},
    {D24X4S4, kUsageEngine2d, 48},
    {D24X4S4, kUsageBlitSource, 50},
    {D24X4S4, kUsageTarget, 50},

    {D24S1, kUsageDepth, 54},
    {D24S1, kUsageMemory, 54},
    {D24S1, kUsageEngine2d, 48},
    {D24S1, kUsageBlitSource, 50},
    {D24S1, kUsageTarget, 50},

    {D24S2, kUsageDepth, 54},
    {D24S2, kUsageMemory, 54},
    {D24S2, kUsageEngine2d, 48},
    {D24S2, kUsageBlitSource, 50},
    {D24S2, kUsageTarget, 50},

    {D24S3, kUsageDepth, 54},
    {D24S3, kUsageMemory, 54},
    {D24S3, kUsageEngine2d, 48},
    {D24S3, kUsageBlitSource, 50},
    {D24S3, kUsageTarget, 50},

    {D24S5, kUsageDepth, 54},
    {D24S5, kUsageMemory, 54},
    {D24S5, kUsageEngine2d, 48},
    {D24S5, kUsageBlitSource, 50},
    {D24S5, kUsageTarget, 50},

    {D24S6, kUsageDepth, 54},
    {D24S6, kUsageMemory, 54},
    {D24S6, kUsageEngine2d, 48},
    {D24S6, kUsageBlitSource, 50},
    {D24S6, kUsageTarget, 50},

    {D24S7, kUsageDepth, 54},
    {D24S7, kUsageMemory, 54},
    {D24S7, kUsageEngine2d, 48},
    {D24S7, kUsageBlitSource, 50},
    {D24S7, kUsageTarget, 50},

    {D16, kUsageDepth, 42},
    {D16, kUsageMemory, 42},
    {D16, kUsageEngine2d, 32},
    {D16, kUsageBlitSource, 40},
    {D16, kUsageTarget, 40},

    {UYVY, kUsageTexture, 46, {.textureUses = 32}},
    {UYVY, kUsageMemory, 46},
    {UYVY, kUsageBlitSource, 46},
    {UYVY, kUsageEngine2d, 32},
    {UYVY, kUsageOverlay, 46},
    {UYVY, kUsageVideo, 46},
    {UYVY, kUsageTarget, 34, {.textureUses = 32}},

    {YUY2, kUsageTexture, 46, {.textureUses = 32, .luminanceFirst = 1}},
    {YUY2, kUsageMemory, 46, {.luminanceFirst = 1}},
    {YUY2, kUsageBlitSource, 46, {.luminanceFirst = 1}},
    {YUY2, kUsageEngine2d, 32},
    {YUY2, kUsageOverlay, 46, {.luminanceFirst = 1}},
    {YUY2, kUsageVideo, 46, {.luminanceFirst = 1}},
    {YUY2, kUsageTarget, 34, {.textureUses = 32}},

    {YUY2Pairs, kUsageTexture, 50, {.textureUses = 32}},
    {YUY2Pairs, kUsageTarget, 50},
    {YUY2Pairs, kUsageMemory, 50},
    {YUY2Pairs, kUsageBlitSource, 50},
    {YUY2Pairs, kUsageEngine2d, 48},
    {YUY2Pairs, kUsageOverlay, 59},
    {YUY2Pairs, kUsageScanOut, 59},

    {YV12, kUsageMemory, 16},
    {YV12, kUsageEngine2d, 16},
    {YV12, kUsageBlitSource, 18},
    {YV12, kUsageTarget, 17},

    {NV12, kUsageMemory, 16},
    {NV12, kUsageEngine2d, 16},
    {NV12, kUsageBlitSource, 18},
};
static_assert(std::size(kRecords) == 244);

constexpr bool EveryUseHasOneRecord() {
  bool seen[kFormatCount + 1][kFormatUsages] = {};
  for (const CFormatRecord& record : kRecords) {
    bool& use = seen[record.format][record.usage];
    if (use) return false;
    use = true;
  }
  return true;
}
static_assert(EveryUseHasOneRecord());

constinit uint32_t RecordCount = 0;

}  // namespace

void FormatTableFill() { RecordCount = std::size(kRecords); }

const CFormatRecord* FormatLookup(uint32_t format, uint32_t usage) {
  for (uint32_t i = 0; i < RecordCount; ++i)
    if (kRecords[i].format == format && kRecords[i].usage == usage) return &kRecords[i];
  return nullptr;
}
