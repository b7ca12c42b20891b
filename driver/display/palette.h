// Colours of 8-bit modes, and the gamma ramps of the outputs.
#pragma once

#include "driver/core/pdev.h"

// Ramps with ten bits of precision, as the hardware's tables take them.
struct GammaRamp1024 { uint16_t red[1024], green[1024], blue[1024]; };

struct GammaRecord : DevObject {
  GammaRecord* next;
  uint32_t target;
  GammaRamp1024 ramps;
  GammaRamp256 request;  // as the miniport got them. Kept because ramps would drift if they were converted each time
};

// One for each device.
class CDevPalette : public DevObject {
 public:
  CDevPalette(CPdev* pdev, BOOL* ok);
  ~CDevPalette();
  CDevPalette(const CDevPalette&) = delete;
  CDevPalette& operator=(const CDevPalette&) = delete;

  HPALETTE handle = nullptr;            // the graphics engine's
  VIDEO_CLUTDATA* defaults = nullptr;   // 256 colours; null unless the mode has 8 bits
  VIDEO_CLUT colours = {};              // what is loaded; empty until PaletteReload
  VIDEO_CLUT request = {};              // what goes to the miniport
  uint32_t greyMap[256] = {};           // from a grey level to its colour
  uint32_t isGrey = 0;
  GammaRecord* ramps = nullptr;         // the last ones of each output, oldest first
};

BOOL PaletteModuleInit(CPdev* pdev);
void PaletteModuleCleanup(CPdev* pdev);

// Loads the colours that a device begins with. Nothing to do in modes of more than 8 bits.
BOOL PaletteReload(CDevPalette* palette, CPdev* pdev);
// The loaded colour that comes closest to 0x00RRGGBB.
uint32_t PaletteNearestIndex(const CDevPalette* palette, uint32_t colour);
constexpr uint32_t Luminance10(uint32_t red, uint32_t green, uint32_t blue) {
  return (306 * red + 601 * green + 117 * blue) >> 10;
}
// A colour of eight bits a channel, as pictures of ten have it.
inline uint32_t DeepColour(uint32_t colour, bool isGrey, const GammaRamp1024* ramps = nullptr) {
  const auto deepen = [&](uint32_t shift, const uint16_t* ramp) -> uint32_t {
    const uint32_t level = colour >> shift & 0xFF, deep = level << 2 | level >> 6;
    return ramp ? ramp[deep] >> 6 : deep;
  };
  uint32_t red = deepen(16, ramps ? ramps->red : nullptr), green = deepen(8, ramps ? ramps->green : nullptr);
  uint32_t blue = deepen(0, ramps ? ramps->blue : nullptr);
  if (isGrey) red = green = blue = Luminance10(red, green, blue);
  return red << 20 | green << 10 | blue;
}
// The same for a grey that comes with ten bits.
inline uint32_t DeepGrey(uint32_t level, bool isGrey, const GammaRamp1024* ramps) {
  uint32_t red = level, green = level, blue = level;
  if (ramps) red = ramps->red[level] >> 6, green = ramps->green[level] >> 6, blue = ramps->blue[level] >> 6;
  if (isGrey) red = green = blue = Luminance10(red, green, blue);
  return red << 20 | green << 10 | blue;
}

// ---- Gamma ----------------------------------------------------------------------------------------------------------

BOOL GammaRampIsIdentity1024(const uint16_t* ramp);  // null is one, too
BOOL GammaRampIsIdentity256(const uint16_t* ramp);
void GammaRamp1024To256(const uint16_t* from, uint16_t* to);
void GammaRamp256To1024(const uint16_t* from, uint16_t* to);

// FALSE when the target is new and there is no memory for it.
BOOL GammaCacheStore(CDevPalette* palette, uint32_t target, const GammaRamp1024* ramps);
BOOL GammaCacheLookup(const CDevPalette* palette, uint32_t target, GammaRamp1024* ramps);

// Gives the ramps to the miniport and keeps them, with the finer ones that they were made from, if any.
BOOL GammaRampApply(CDevPalette* palette, CPdev* pdev, const SetGammaRequest& request,
                    const GammaRamp1024* finer = nullptr);
// After a mode set: gives the pipe the ramps that it had, or plain ones.
BOOL GammaRampReload(CDevPalette* palette, CPdev* pdev, uint32_t pipe);

// The display pipes that show the device's head; -1 in the places behind the last.
BOOL HeadPipesOfPdev(CPdev* pdev, int32_t (&pipes)[4]);
