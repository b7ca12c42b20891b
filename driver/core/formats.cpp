/*
 * Turns a constant table of pixel formats into descriptors that belong to the adapter, and
 * translates between these and the names, masks and colours of other interfaces. FormatModuleInit
 * builds the registry with the device lock held; each descriptor takes its usage records from
 * FormatLookup at that moment, so FormatTableFill has to run earlier. A surface request goes from
 * FormatForSurface through PixelFormatToId or the code table to a Format id, and FindFormatById
 * turns the id into a descriptor. FormatPackValue and FormatEncodeColor work on such a descriptor
 * and write only their output word.
 */
#include "driver/core/formats.h"

#include <bit>
#include <iterator>

#include "driver/core/device_lock.h"
#include "driver/core/settings.h"

namespace {

using namespace Format;

constexpr uint32_t kNonLocal = kFormatNonLocal, kShown = kFormatDisplayable, kOverlay = kFormatOverlaySource;

// One row of the constant table. Its address never changes, so it also serves as the tag of the
// descriptor made from it.
struct FormatRow {
  uint32_t id;
  uint32_t formatClass;
  uint32_t bitsPerPixel;
  uint32_t flags;
  uint32_t fourCC;
  // Zero where a row names no mask, as in all compressed, YUV and private rows.
  FormatChannels masks = {};
};

// In the order of registration.
constexpr FormatRow kFormats[] = {
    {R5G6B5, kFormatRgb, 16, kNonLocal | kShown | kOverlay, 0, {0xF800, 0x07E0, 0x001F}},
    {A4R4G4B4, kFormatRgb, 16, kNonLocal | kShown, 0, {0x0F00, 0x00F0, 0x000F, 0xF000}},
    {X4R4G4B4, kFormatRgb, 16, kNonLocal | kShown, 0, {0x0F00, 0x00F0, 0x000F}},
    {A1R5G5B5, kFormatRgb, 16, kNonLocal | kShown | kOverlay, 0, {0x7C00, 0x03E0, 0x001F, 0x8000}},
    {X1R5G5B5, kFormatRgb, 16, kNonLocal | kShown | kOverlay, 0, {0x7C00, 0x03E0, 0x001F}},
    {X8R8G8B8, kFormatRgb, 32, kNonLocal | kShown | kOverlay, 0, {0x00FF0000, 0x0000FF00, 0x000000FF}},
    {A8R8G8B8, kFormatRgb, 32, kNonLocal | kShown | kOverlay, 0, {0x00FF0000, 0x0000FF00, 0x000000FF, 0xFF000000}},
    {X8B8G8R8, kFormatRgb, 32, kNonLocal, 0, {0x000000FF, 0x0000FF00, 0x00FF0000}},
    {A8B8G8R8, kFormatRgb, 32, kNonLocal, 0, {0x000000FF, 0x0000FF00, 0x00FF0000, 0xFF000000}},
    {A2B10G10R10, kFormatRgb, 32, kNonLocal | kShown, 0, {0x000003FF, 0x000FFC00, 0x3FF00000, 0xC0000000}},
    {A2R10G10B10, kFormatRgb, 32, kNonLocal | kShown | kOverlay, 0, {0x3FF00000, 0x000FFC00, 0x000003FF, 0xC0000000}},
    {A2R10G10B10Second, kFormatRgb, 32, kNonLocal | kOverlay, 0, {0x3FF00000, 0x000FFC00, 0x000003FF, 0xC0000000}},

    {D16, kFormatDepth, 16, 0, 0, {.depth = 0xFFFF}},
    {D15S1, kFormatDepth, 16, 0, 0, {.depth = 0xFFFE, .stencil = 0x1}},
    {D24S8, kFormatDepth, 32, 0, 0, {.depth = 0xFFFFFF, .stencil = 0xFF000000}},
    {D24X8, kFormatDepth, 32, 0, 0, {.depth = 0xFFFFFF}},
    {D24X1S7, kFormatDepth, 32, 0, 0, {.depth = 0xFFFFFF, .stencil = 0xFE000000, .extra = 0x1000000}},
    {D24S2, kFormatDepth, 32, 0, 0, {.depth = 0xFFFFFF, .stencil = 0xC0000000}},
    {D24S3, kFormatDepth, 32, 0, 0, {.depth = 0xFFFFFF, .stencil = 0xE0000000}},
    {D24S5, kFormatDepth, 32, 0, 0, {.depth = 0xFFFFFF, .stencil = 0xF8000000}},
    {D24S6, kFormatDepth, 32, 0, 0, {.depth = 0xFFFFFF, .stencil = 0xFC000000}},
    {D24S7, kFormatDepth, 32, 0, 0, {.depth = 0xFFFFFF, .stencil = 0xFE000000}},
    {D24X4S4, kFormatDepth, 32, 0, 0, {.depth = 0xFFFFFF, .stencil = 0xF0000000}},
    {D24S1, kFormatDepth, 32, 0, 0, {.depth = 0xFFFFFF, .stencil = 0x80000000}},

    {DXT1, kFormatCompressed, 4, kNonLocal, FourCC("DXT1")},
    {DXT2, kFormatCompressed, 8, kNonLocal, FourCC("DXT2")},
    {DXT3, kFormatCompressed, 8, kNonLocal, FourCC("DXT3")},
    {DXT4, kFormatCompressed, 8, kNonLocal, FourCC("DXT4")},
    {DXT5, kFormatCompressed, 8, kNonLocal, FourCC("DXT5")},

    {A8, kFormatGrey, 8, kNonLocal, 0, {.alpha = 0xFF}},

    {L8, kFormatGrey, 8, kNonLocal, 0, {.luminance = 0xFF}},
    {L16, kFormatGrey, 16, kNonLocal, 0, {.luminance = 0xFFFF}},
    {A8L8, kFormatGrey, 16, kNonLocal, 0, {.alpha = 0xFF00, .luminance = 0xFF}},

    {V8U8, kFormatSigned, 16, kNonLocal, 0, {.v = 0xFF00, .u = 0xFF}},
    {L6V5U5, kFormatSignedGrey, 16, kNonLocal, 0, {.luminance = 0xFC00, .v = 0x3E0, .u = 0x1F}},
    {X8L8V8U8, kFormatSignedGrey, 32, kNonLocal, 0, {.luminance = 0xFF0000, .v = 0xFF00, .u = 0xFF}},
    {V16U16, kFormatSigned, 32, kNonLocal, 0, {.v = 0xFFFF0000, .u = 0xFFFF}},
    {Q8W8V8U8, kFormatSigned, 32, kNonLocal, 0, {.v = 0xFF00, .u = 0xFF}},
    {A2W10V10U10, kFormatSigned, 32, kNonLocal, 0, {.v = 0xFFC00, .u = 0x3FF}},

    {UYVY, kFormatYuv, 16, kShown | kOverlay, FourCC("UYVY")},
    {YUY2, kFormatYuv, 16, kShown | kOverlay, FourCC("YUY2")},
    {YUY2Pairs, kFormatYuv, 32, kNonLocal | kShown | kOverlay, FourCC("YUY2")},
    {YV12, kFormatYuv, 8, kShown, FourCC("YV12")},
    {NV12, kFormatYuv, 8, kShown, FourCC("NV12")},

    {CommandChannel, kFormatPrivate, 32, kNonLocal, FourCC("QVL0")},
    {IcdBuffer, kFormatPrivate, 32, kNonLocal, FourCC("ICD0")},
    {Private8, kFormatPrivate, 8, kNonLocal, PrivateFormat(1)},
};

// Distinct ids, none of them kNone, in exactly kFormatCount rows mean that each id from 1 to 47
// has its row. A new format needs an enum entry, a row and a higher kFormatCount, or the build
// stops here.
constexpr bool EveryFormatHasOneRow() {
  bool seen[kFormatCount + 1] = {};
  for (const FormatRow& row : kFormats) {
    // An id above kFormatCount would index past the array, which constant evaluation rejects as a
    // compile error.
    if (row.id == kNone || seen[row.id]) return false;
    seen[row.id] = true;
  }
  // The comparison with kRoom is what lets FormatRegistryBuild ignore a full registry.
  return std::size(kFormats) == kFormatCount && kFormatCount <= CFormatRegistry::kRoom;
}
static_assert(EveryFormatHasOneRow());

// What a number means as a D3DFORMAT, and as a format code of the 3D client's commands.
struct CodeRow { uint32_t code, d3dFormat, clientFormat; };

// One row serves both name spaces, so a code may mean different things: 31 is A2B10G10R10 as a
// D3DFORMAT but A8B8G8R8 to the client. kNone marks a side on which the code has no meaning. Each
// code may stand here only once, since FindCode stops at the first match.
constexpr CodeRow kCodes[] = {
    {20, X8R8G8B8, X8R8G8B8},
    {21, A8R8G8B8, A8R8G8B8},
    {22, X8R8G8B8, X8R8G8B8},
    {23, R5G6B5, R5G6B5},
    {24, X1R5G5B5, X1R5G5B5},
    {25, A1R5G5B5, A1R5G5B5},
    {26, A4R4G4B4, A4R4G4B4},
    {28, A8, A8},
    {30, X4R4G4B4, X4R4G4B4},
    {31, A2B10G10R10, A8B8G8R8},
    {32, kNone, X8B8G8R8},
    {35, A2R10G10B10, kNone},
    {40, kNone, A2R10G10B10},
    {41, kNone, A2R10G10B10},
    {42, kNone, A2B10G10R10},
    {43, kNone, A2B10G10R10},
    {50, L8, L8},
    {51, A8L8, A8L8},
    {60, V8U8, V8U8},
    {61, L6V5U5, L6V5U5},
    {62, X8L8V8U8, X8L8V8U8},
    {63, Q8W8V8U8, kNone},
    {64, V16U16, V16U16},
    {67, A2W10V10U10, kNone},
    {70, D16, kNone},
    {73, D15S1, D15S1},
    {75, D24S8, D24S8},
    {77, D24X8, D24X8},
    {79, D24X4S4, D24X1S7},
    {80, D16, D16},
    {81, kNone, V8U8},
    {90, kNone, A8L8},
    {PrivateFormat(1), Private8, kNone},
    {PrivateFormat(2), A2R10G10B10, kNone},
    {PrivateFormat(3), CommandChannel, kNone},
    {FourCC("DXT1"), DXT1, DXT1},
    {FourCC("DXT2"), DXT2, DXT2},
    {FourCC("DXT3"), DXT3, DXT3},
    {FourCC("DXT4"), DXT4, DXT4},
    {FourCC("DXT5"), DXT5, DXT5},
    {FourCC("UYVY"), UYVY, UYVY},
    {FourCC("YUY2"), YUY2, YUY2},
};

const CodeRow* FindCode(uint32_t code) {
  for (const CodeRow& row : kCodes)
    if (row.code == code) return &row;
  return nullptr;
}

// countr_zero gives 32 for an empty mask, and shifting a 32-bit word by 32 is undefined, so an
// absent channel gets shift 0. A mask of 0x07E0 gives 5.
constexpr uint32_t LowestBit(uint32_t mask) { return mask ? std::countr_zero(mask) : 0; }

// The values are positional and have to follow the order of the fields in FormatChannels.
FormatChannels ShiftsOf(const FormatChannels& masks) {
  return {LowestBit(masks.red),       LowestBit(masks.green), LowestBit(masks.blue), LowestBit(masks.alpha),
          LowestBit(masks.luminance), LowestBit(masks.v),     LowestBit(masks.u),    LowestBit(masks.depth),
          LowestBit(masks.stencil),   LowestBit(masks.extra)};
}

// Null when memory is refused. The initializer is positional too: its first braces are the
// DevObject base, and the empty ones after bitsPerPixel leave all records null until the loop
// fills them.
CFormatDesc* MakeFormat(const FormatRow& row) {
  auto* format = new CFormatDesc{{},       row.id, row.formatClass, &row, row.flags, row.fourCC, row.bitsPerPixel, {},
                                 row.masks, ShiftsOf(row.masks)};
  if (!format) return nullptr;
  // This is the only place where records are looked up. A descriptor made before FormatTableFill
  // would keep null records and refuse every use.
  for (uint32_t usage = 0; usage < kFormatUsages; ++usage) format->records[usage] = FormatLookup(row.id, usage);
  return format;
}

}  // namespace

// ---- The board's formats --------------------------------------------------------------------------------------------

CFormatRegistry::~CFormatRegistry() {
  // Counts only what was added, so a registry whose build stopped halfway is freed correctly as
  // well.
  for (uint32_t i = 0; i < count; ++i) delete formats[i];
}

// Takes ownership only on TRUE; with FALSE the descriptor still belongs to the caller.
BOOL FormatRegistryAdd(CFormatRegistry* registry, CFormatDesc* format) {
  if (registry->count == CFormatRegistry::kRoom) return FALSE;
  registry->formats[registry->count++] = format;
  return TRUE;
}

BOOL FormatRegistryBuild(CFormatRegistry* registry, const CDeviceFeatureSet* settings) {
  // Only the pointer is kept, and FormatForSurface reads through it later, so the settings have to
  // outlive the registry's use.
  registry->settings = settings;
  for (const FormatRow& row : kFormats) {
    CFormatDesc* format = MakeFormat(row);
    if (!format) return FALSE;
    // Can't fail on an empty registry: the static_assert keeps the rows within kRoom.
    FormatRegistryAdd(registry, format);
  }
  return TRUE;
}

BOOL FormatModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  DevLockExpect(adapter);
  // The registry belongs to the adapter and is shared by its devices, so a further device uses the
  // one that is already there.
  if (IsSolePdev(pdev)) {
    adapter->formats = new CFormatRegistry;
    if (!adapter->formats || !FormatRegistryBuild(adapter->formats, adapter->settings)) {
      // Frees a partly built registry too. The sole-device test still holds at this point, and
      // deleting null does nothing.
      FormatModuleCleanup(pdev);
      return FALSE;
    }
  }
  return TRUE;
}

void FormatModuleCleanup(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  DevLockExpect(adapter);
  // While another device remains, its descriptors must stay valid.
  if (!IsSolePdev(pdev)) return;
  delete adapter->formats;
  adapter->formats = nullptr;
}

// No row has the id kNone, so a failed translation can be passed in unchecked and comes out as
// null.
const CFormatDesc* FindFormatById(const CFormatRegistry* registry, uint32_t id) {
  for (uint32_t i = 0; i < registry->count; ++i)
    if (registry->formats[i]->id == id) return registry->formats[i];
  return nullptr;
}

// ---- Names of other interfaces --------------------------------------------------------------------------------------

uint32_t FormatIdFromD3dFormat(uint32_t value) {
  const CodeRow* row = FindCode(value);
  // kNone also for codes that only the client knows, such as 40.
  return row ? row->d3dFormat : kNone;
}

uint32_t FormatIdFromIcdFormat(uint32_t code) {
  const CodeRow* row = FindCode(code);
  return row ? row->clientFormat : kNone;
}

const CFormatDesc* FindFormatForIcd(const CFormatRegistry* registry, uint32_t code) {
  return FindFormatById(registry, FormatIdFromIcdFormat(code));
}

namespace {

// Bit count and red mask decide; green and blue masks are not looked at. The alpha mask counts
// only with DDPF_ALPHAPIXELS: 16 bits with red 0x7C00 and alpha 0x8000 is A1R5G5B5 with the flag
// and X1R5G5B5 without it.
uint32_t RgbFormat(const DDPIXELFORMAT& format) {
  uint32_t alpha = format.dwFlags & DDPF_ALPHAPIXELS ? format.dwRGBAlphaBitMask : 0;
  switch (format.dwRGBBitCount) {
    case 8:
      return L8;
    case 16:
      switch (format.dwRBitMask) {
        case 0x7C00: return alpha ? A1R5G5B5 : X1R5G5B5;
        case 0xF800: return R5G6B5;
        case 0x0F00: return alpha == 0xF000 ? A4R4G4B4 : X4R4G4B4;
      }
      return kNone;
    case 32:
      switch (format.dwRBitMask) {
        case 0x00FF0000: return alpha == 0xFF000000 ? A8R8G8B8 : X8R8G8B8;
        case 0x3FF00000: return A2R10G10B10;
        case 0x000003FF: return A2B10G10R10;
      }
  }
  return kNone;
}

uint32_t BumpFormat(const DDPIXELFORMAT& format) {
  if (!(format.dwFlags & DDPF_BUMPLUMINANCE)) {
    return format.dwBumpDuBitMask == 0xFF && format.dwBumpBitCount == 16 ? V8U8 : kNone;
  }
  // The width of du tells the layouts with luminance apart: 0x1F is the 5-bit one, 0xFF the 8-bit
  // one.
  switch (format.dwBumpDuBitMask) {
    case 0x1F: return L6V5U5;
    case 0xFF: return X8L8V8U8;
    case 0xFFFF: return V16U16;
  }
  return kNone;
}

uint32_t LuminanceFormat(const DDPIXELFORMAT& format) {
  bool isByte = format.dwLuminanceBitMask == 0xFF;
  if (format.dwFlags & DDPF_ALPHAPIXELS) return isByte ? A8L8 : kNone;
  // Without alpha, whatever isn't a byte mask is taken for L16; with alpha, only the byte mask has
  // a format.
  return isByte ? L8 : L16;
}

// Bit depth and mask are alternatives: a request that fills in only one of them is still
// recognised. For example, 32 bits with 8 stencil bits and mask 0xFFFFFF passes the first test,
// counts as wide and becomes D24S8.
uint32_t DepthFormat(const DDPIXELFORMAT& format) {
  uint32_t bits = format.dwZBufferBitDepth;
  uint32_t stencilBits = format.dwStencilBitDepth;
  uint32_t mask = format.dwZBitMask;
  bool isWide = bits == 24 || bits == 32 || mask == 0xFFFFFF;
  // Stencil bits count here if the flag confirms them or the mask has depth in its low 24 bits.
  if (stencilBits && (format.dwFlags & DDPF_STENCILBUFFER || mask & 0xFFFFFF)) {
    if (bits == 15 || bits == 16 || mask == 0xEFFF) return D15S1;
    if (!isWide) return kNone;
    switch (stencilBits) {
      case 1: return D24S1;
      case 2: return D24S2;
      case 3: return D24S3;
      case 4: return D24X4S4;
      case 5: return D24S5;
      case 6: return D24S6;
      case 8: return D24S8;
    }
    // Reached with 7 stencil bits or more than 8.
    return D24X1S7;
  }
  if (bits == 16 || mask == 0xFFFF) return D16;
  if (!isWide && mask != 0xFFFFFFFF) return kNone;
  // A stencil count other than 0 gets here only without the stencil flag and with the mask's low
  // 24 bits empty, so the bit depth alone made it wide.
  switch (stencilBits) {
    case 0: return D24X8;
    case 1: return D24S1;
    case 4: return D24X4S4;
    case 8: return D24S8;
  }
  return D24X1S7;
}

uint32_t FourCCFormat(uint32_t code) {
  switch (code) {
    case FourCC("UYVY"): return UYVY;
    case FourCC("YUY2"): return YUY2;
    case FourCC("DXT1"): return DXT1;
    case FourCC("DXT2"): return DXT2;
    case FourCC("DXT3"): return DXT3;
    case FourCC("DXT4"): return DXT4;
    case FourCC("DXT5"): return DXT5;
    // The row of YUY2Pairs carries the FourCC YUY2 just as YUY2 does, so the pairs have to be
    // requested under a different code.
    case FourCC("QVLY"): return YUY2Pairs;
    case FourCC("YV12"): return YV12;
    case FourCC("NV12"): return NV12;
    case FourCC("2AAA"): return A2R10G10B10;
    case FourCC("QVL0"): return CommandChannel;
    case FourCC("ICD0"): return IcdBuffer;
  }
  return kNone;
}

}  // namespace

// The first flag that matches decides, and a kNone from its helper is final: later flags are not
// tried. The order therefore matters for a request with several flags.
uint32_t PixelFormatToId(const DDPIXELFORMAT& format) {
  if (format.dwFlags & DDPF_RGB) return RgbFormat(format);
  if (format.dwFlags & DDPF_BUMPDUDV) return BumpFormat(format);
  if (format.dwFlags & DDPF_LUMINANCE) return LuminanceFormat(format);
  if (format.dwFlags & DDPF_ALPHA) return A8;
  if (format.dwFlags & DDPF_ZBUFFER) return DepthFormat(format);
  if (format.dwFlags & DDPF_FOURCC) return FourCCFormat(format.dwFourCC);
  return kNone;
}

const CFormatDesc* FormatForSurface(const CFormatRegistry* registry, const DDPIXELFORMAT& format) {
  if (!(format.dwFlags & DDPF_D3DFORMAT)) {
    // The setting overrides the request before its bits are read, so even a 16-bit depth request
    // gets D24S8.
    if (format.dwFlags & DDPF_ZBUFFER && SettingValue(registry->settings, Setting::ForceDepthToS8Z24Lumbra)) {
      return FindFormatById(registry, D24S8);
    }
    // kNone is 0, so an unrecognised request falls through.
    if (uint32_t id = PixelFormatToId(format)) return FindFormatById(registry, id);
    // Some applications put a D3DFORMAT into the FourCC without saying so.
    if (!(format.dwFlags & DDPF_FOURCC)) return nullptr;
  }
  // Serves declared D3DFORMATs and FourCCs that were not recognised above. A FourCC field of 21
  // has no case in FourCCFormat and becomes A8R8G8B8 here.
  return FindFormatById(registry, FormatIdFromD3dFormat(format.dwFourCC));
}

// ---- Colours --------------------------------------------------------------------------------------------------------

namespace {

// bits has to stay below 32, or the shift that makes the mask is undefined. Field(0xF81F, 11, 5)
// is 31.
constexpr uint32_t Field(uint32_t pixel, uint32_t shift, uint32_t bits) { return pixel >> shift & ((1u << bits) - 1); }

// Nothing is masked: a channel wider than its place would spill into its neighbour. The same holds
// for Pack10, whose alpha has only two bits.
constexpr uint32_t Pack8(uint32_t alpha, uint32_t red, uint32_t green, uint32_t blue) {
  return alpha << 24 | red << 16 | green << 8 | blue;
}
constexpr uint32_t Pack10(uint32_t alpha, uint32_t red, uint32_t green, uint32_t blue) {
  return alpha << 30 | red << 20 | green << 10 | blue;
}

// To ten bits: what is missing below repeats the upper bits.
constexpr uint32_t Widen5(uint32_t value) { return value << 5 | value; }
// 0x3F becomes 0x3FF, and 0x20 becomes 0x208.
constexpr uint32_t Widen6(uint32_t value) { return value << 4 | value >> 2; }

// Swaps red with blue; alpha and green stay: 0x11223344 becomes 0x11443322.
constexpr uint32_t Exchange8(uint32_t pixel) {
  return Pack8(Field(pixel, 24, 8), Field(pixel, 0, 8), Field(pixel, 8, 8), Field(pixel, 16, 8));
}
constexpr uint32_t Exchange10(uint32_t pixel) {
  return Pack10(Field(pixel, 30, 2), Field(pixel, 0, 10), Field(pixel, 10, 10), Field(pixel, 20, 10));
}

struct Argb { uint32_t alpha, red, green, blue; };

// Rounds down, but 255 reaches top exactly. The largest top in use, 0xFFFF, keeps the product
// within 32 bits.
constexpr uint32_t Scale(uint32_t channel, uint32_t top) { return channel * top / 255; }
// A colour only reaches the positive half of a signed channel, whose sign bit the engine wants inverted.
constexpr uint32_t Signed(uint32_t channel, uint32_t signBit) { return Scale(channel, signBit - 1) ^ signBit; }

// BT.601 in thousandths: whole numbers give the exact result and leave the caller's floating-point state alone.
constexpr uint32_t EncodeYuv(const Argb& colour) {
  // Signed, because the negative terms below would wrap in unsigned arithmetic.
  int32_t r = colour.red, g = colour.green, b = colour.blue;
  // 16500 is the offset of 16 plus one half for rounding. White gives 235545 and so 235; black
  // gives 16.
  uint32_t y = (257 * r + 504 * g + 98 * b + 16500) / 1000;
  // 128500 is the offset of 128 plus one half. The negative weights sum to 439 here and in v, so
  // the numerator stays between 16555 and 240445: it is never negative, division rounds to
  // nearest, and greys give exactly 128.
  uint32_t u = (439 * b - 148 * r - 291 * g + 128500) / 1000;
  uint32_t v = (439 * r - 368 * g - 71 * b + 128500) / 1000;
  return Pack8(colour.alpha, y, u, v);
}

}  // namespace

// Depending on the format, the result has four 8-bit channels, a 2-bit alpha over three 10-bit
// channels, or luminance in the upper half. The usage matters because its record says whether
// channels are signed or exchanged. It indexes the records directly and has to be below
// kFormatUsages.
BOOL FormatPackValue(const CFormatDesc* format, uint32_t* out, uint32_t pixel, uint32_t usage) {
  const CFormatRecord* record = format->records[usage];
  if (!record) return FALSE;
  bool isSigned = record->traits.isSigned;
  bool isExchanged = record->traits.exchanged;

  switch (format->id) {
    case A4R4G4B4:
    case X4R4G4B4: {
      // A format without alpha counts as opaque. The factor 0x11 doubles every nibble into a byte,
      // so 0xF80F becomes 0xFF8800FF.
      uint32_t alpha = format->id == X4R4G4B4 ? 0xF : Field(pixel, 12, 4);
      *out = 0x11 * Pack8(alpha, Field(pixel, 8, 4), Field(pixel, 4, 4), Field(pixel, 0, 4));
      return TRUE;
    }
    case A1R5G5B5:
    case X1R5G5B5: {
      // The single alpha bit fills both bits of the wider form, giving 3 or 0.
      uint32_t alpha = format->id == X1R5G5B5 || pixel & 0x8000 ? 3 : 0;
      *out = Pack10(alpha, Widen5(Field(pixel, 10, 5)), Widen5(Field(pixel, 5, 5)), Widen5(Field(pixel, 0, 5)));
      return TRUE;
    }
    case R5G6B5: {
      // 0xF800 becomes 0xFFF00000, or 0xC00003FF when red and blue are exchanged.
      uint32_t upper = Widen5(Field(pixel, 11, 5)), lower = Widen5(Field(pixel, 0, 5));
      uint32_t green = Widen6(Field(pixel, 5, 6));
      *out = isExchanged ? Pack10(3, lower, green, upper) : Pack10(3, upper, green, lower);
      return TRUE;
    }
    case A8R8G8B8:
      // Inverting the top bit of each byte maps two's complement to unsigned values in the same
      // order: 0x80 becomes 0 and 0x7F becomes 0xFF.
      if (isSigned) pixel ^= 0x80808080;
      *out = isExchanged ? Exchange8(pixel) : pixel;
      return TRUE;
    case X8R8G8B8:
      // The top byte needs no inversion, since it is overwritten with 0xFF whatever the pixel held
      // there.
      if (isSigned) pixel ^= 0x00808080;
      *out = (isExchanged ? Exchange8(pixel) : pixel) | 0xFF000000;
      return TRUE;
    case A2B10G10R10:
    case A2R10G10B10:
      // Bits 31, 29, 19 and 9 are the top bits of the 2-bit alpha and the three 10-bit channels.
      if (isSigned) pixel ^= 0xA0080200;
      *out = isExchanged ? Exchange10(pixel) : pixel;
      return TRUE;
    // The factor copies the byte into all three colours: 0x80 becomes 0xFF808080.
    case L8:
      *out = 0xFF000000 | Field(pixel, 0, 8) * 0x010101;
      return TRUE;
    // Bits of the pixel above the sixteenth are shifted out, and the lower half is always full.
    case L16:
      *out = pixel << 16 | 0xFFFF;
      return TRUE;
    case A8:
      *out = pixel << 24;
      return TRUE;
    case A8L8:
      *out = Field(pixel, 8, 8) << 24 | Field(pixel, 0, 8) * 0x010101;
      return TRUE;
  }
  return FALSE;
}

// The result isn't squeezed to the format's own width: R5G6B5 gets a word with 10-bit channels, as
// FormatPackValue produces for it. White gives 0xFFFFFFFF from both. Formats without a case return
// FALSE and leave out untouched.
BOOL FormatEncodeColor(const CFormatDesc* format, uint32_t* out, uint32_t colour) {
  Argb c = {Field(colour, 24, 8), Field(colour, 16, 8), Field(colour, 8, 8), Field(colour, 0, 8)};
  switch (format->id) {
    case DXT1: case DXT2: case DXT3: case DXT4: case DXT5:
    case A4R4G4B4: case X4R4G4B4:
    case A8R8G8B8: case X8R8G8B8: case A8B8G8R8: case X8B8G8R8:
    case L8: case A8: case A8L8:
    case V8U8:
      *out = colour;
      return TRUE;
    case A1R5G5B5: case X1R5G5B5: case R5G6B5:
    case A2B10G10R10: case A2R10G10B10: case A2R10G10B10Second:
      *out = Pack10(Scale(c.alpha, 3), Scale(c.red, 1023), Scale(c.green, 1023), Scale(c.blue, 1023));
      return TRUE;
    // Depth comes from red alone, repeated over 24 bits, so 0x80 becomes 0x808080.
    case D24X8:
      *out = c.red * 0x010101;
      return TRUE;
    // Red supplies the luminance. 0xFFFF is 257 times 255, so the scaling is exact: 0x80 becomes
    // 0x8080.
    case L16:
      *out = 0xFFFF0000 | Scale(c.red, 0xFFFF);
      return TRUE;
    // Blue stays unsigned in the top byte, while red and green become signed: 0xFFFF0080 gives
    // 0x80FF80FF.
    case L6V5U5:
    case X8L8V8U8:
      *out = Pack8(c.blue, Signed(c.red, 0x80), Signed(c.green, 0x80), 0xFF);
      return TRUE;
    case Q8W8V8U8:
      *out = Pack8(Signed(c.alpha, 0x80), Signed(c.red, 0x80), Signed(c.green, 0x80), Signed(c.blue, 0x80));
      return TRUE;
    // Green and alpha are dropped. A channel of 0 becomes 0x8000 and 255 becomes 0xFFFF.
    case V16U16:
      *out = Signed(c.blue, 0x8000) << 16 | Signed(c.red, 0x8000);
      return TRUE;
    // Alpha is only scaled to its two bits, without the sign treatment that Q8W8V8U8 gives it.
    case A2W10V10U10:
      *out = Pack10(Scale(c.alpha, 3), Signed(c.red, 0x200), Signed(c.green, 0x200), Signed(c.blue, 0x200));
      return TRUE;
    case UYVY:
    case YUY2:
      *out = EncodeYuv(c);
      return TRUE;
  }
  return FALSE;
}
