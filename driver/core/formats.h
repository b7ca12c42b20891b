// The pixel formats that the board supports, what other interfaces call them, and colours in them.
#pragma once

#include "driver/core/format_records.h"
#include "driver/core/pdev.h"
#include "platform/ddraw.h"

enum FormatClass : uint32_t {
  kFormatCompressed = 1, kFormatRgb, kFormatDepth, kFormatGrey, kFormatSigned, kFormatSignedGrey, kFormatYuv,
  kFormatPrivate
};

enum FormatFlags : uint32_t {
  kFormatNonLocal = 1,     // may lie outside of the board's own memory
  kFormatDisplayable = 2,  // overlays take it
  kFormatOverlaySource = 4,
};

// One word for each channel that a pixel can have.
struct FormatChannels {
  uint32_t red = 0, green = 0, blue = 0, alpha = 0, luminance = 0, v = 0, u = 0, depth = 0, stencil = 0, extra = 0;
};

struct CFormatDesc : DevObject {
  uint32_t id;  // Format::...
  uint32_t formatClass;
  const void* tag;  // an address that no other format has
  uint32_t flags;
  uint32_t fourCC;  // or private code
  uint32_t bitsPerPixel;
  const CFormatRecord* records[kFormatUsages];  // null: the format can't be used so
  FormatChannels masks;
  FormatChannels shifts;  // of each mask's lowest bit
};
static_assert(sizeof(CFormatDesc) == 144);

// Outputs and overlay units show such pixels as they lie in memory.
inline bool IsShownAsItLies(const CFormatDesc& format) {
  return format.formatClass == kFormatRgb && format.flags & kFormatDisplayable;
}

// Texels on each side of what a format packs together.
inline uint32_t FormatBlockSide(const CFormatDesc& format) { return format.formatClass == kFormatCompressed ? 4 : 1; }

// Films whose brightness and colours lie side by side.
inline bool IsPackedYuv(const CFormatDesc& format) { return format.id == Format::YUY2 || format.id == Format::UYVY; }

// RGB whose channels lie elsewhere, or have other sizes.
inline bool IsOtherRgb(const CFormatDesc& a, const CFormatDesc& b) {
  return a.formatClass == kFormatRgb && b.formatClass == kFormatRgb &&
         (a.masks.red != b.masks.red || a.masks.green != b.masks.green || a.masks.blue != b.masks.blue);
}

// The board's formats. They don't change while the board has a device, so that no reader needs a lock.
class CFormatRegistry : public DevObject {
 public:
  static constexpr uint32_t kRoom = 48;

  ~CFormatRegistry();

  CFormatDesc* formats[kRoom] = {};  // owned
  const CDeviceFeatureSet* settings = nullptr;
  uint32_t count = 0;
};

BOOL FormatModuleInit(CPdev* pdev);
void FormatModuleCleanup(CPdev* pdev);

// FALSE when memory is refused; what was registered until then stays the registry's.
BOOL FormatRegistryBuild(CFormatRegistry* registry, const CDeviceFeatureSet* settings);
BOOL FormatRegistryAdd(CFormatRegistry* registry, CFormatDesc* format);

// All find null, or id 0, for what the board doesn't support.
const CFormatDesc* FindFormatById(const CFormatRegistry* registry, uint32_t id);
const CFormatDesc* FindFormatForIcd(const CFormatRegistry* registry, uint32_t code);
const CFormatDesc* FormatForSurface(const CFormatRegistry* registry, const DDPIXELFORMAT& format);
uint32_t FormatIdFromD3dFormat(uint32_t value);   // a D3DFORMAT, FourCC or private code
uint32_t FormatIdFromIcdFormat(uint32_t code);    // a format code of the 3D client's commands, or a FourCC
uint32_t PixelFormatToId(const DDPIXELFORMAT& format);

// A pixel in the form in which the engine compares texels with a colour key. FALSE, and nothing written, for formats
// that have no such form.
BOOL FormatPackValue(const CFormatDesc* format, uint32_t* out, uint32_t pixel, uint32_t usage);
// The pixel of an A8R8G8B8 colour.
BOOL FormatEncodeColor(const CFormatDesc* format, uint32_t* out, uint32_t colour);
