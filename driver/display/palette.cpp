/*
 * Keeps the colour table of an 8-bit device and brings it to the miniport. The constructor
 * prepares the default colours, and PaletteReload copies them into the loaded table and sends them
 * through DrvSetPalette, the same entry by which the graphics engine changes colours. That loaded
 * table is the shared state: DrvSetPalette writes it even while the device isn't enabled, and
 * PaletteNearestIndex searches it. In deeper modes there are no default colours, and the palette
 * is a handle made from the channel masks.
 */
#include "driver/display/palette.h"

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/display/display_users.h"

namespace {

using Colour = VIDEO_CLUTDATA;

constexpr uint32_t kFixed = 10;  // at each end of the palette, for the system's own colours

// Their places are 0-9 and 246-255.
constexpr uint32_t FixedPlace(uint32_t i) { return i < kFixed ? i : 256 - 2 * kFixed + i; }
// Entries 0-9 go to the same places, entries 10-19 to the end: 10 goes to 256 - 20 + 10 = 246.
constexpr Colour kSystemColours[2 * kFixed] = {
    {0, 0, 0, 0},       {128, 0, 0, 0},     {0, 128, 0, 0},     {128, 128, 0, 0},   {0, 0, 128, 0},
    {128, 0, 128, 0},   {0, 128, 128, 0},   {192, 192, 192, 0}, {192, 220, 192, 0}, {166, 202, 240, 0},
    {255, 251, 240, 0}, {160, 160, 164, 0}, {128, 128, 128, 0}, {255, 0, 0, 0},     {0, 255, 0, 0},
    {255, 255, 0, 0},   {0, 0, 255, 0},     {255, 0, 255, 0},   {0, 255, 255, 0},   {255, 255, 255, 0},
};
// The twenty levels must differ from one another. A repeated one would leave 237 others for the
// 236 places between the ends, and FillGreys would overwrite place 246.
constexpr uint8_t kSystemGreys[2 * kFixed] = {0,   38,  75,  113, 12,  52,  89, 192, 208, 195,
                                              250, 160, 128, 76,  149, 225, 29, 105, 178, 255};

// HeadSetting::GreyPalette
enum GreyPalette : uint32_t { kGreyLevels = 1, kGreySystem = 2 };

constexpr Colour Grey(uint32_t level) {
  const auto byte = static_cast<BYTE>(level);
  return {byte, byte, byte, 0};
}

// Three bits of red and green, two of blue, and the system's colours.
void FillColours(Colour* to) {
  for (uint32_t i = 0; i < 256; ++i) {
    // The bits are repeated downward so that the largest value becomes 255 and not 224. Index 182
    // is 101 101 10 in binary: red and green are 5, which gives 160 | 20 | 2 = 182, and blue is 2,
    // which gives 170.
    const uint32_t red = i >> 5, green = i >> 2 & 7, blue = i & 3;
    to[i] = {static_cast<BYTE>(red << 5 | red << 2 | red >> 1), static_cast<BYTE>(green << 5 | green << 2 | green >> 1),
             static_cast<BYTE>(blue * 0x55), 0};
  }
  // Must follow the loop above, since it replaces the first and last ten of its colours.
  for (uint32_t i = 0; i < 2 * kFixed; ++i) to[FixedPlace(i)] = kSystemColours[i];
}

// Every grey level has a place: the system's first, then the others in their order.
void FillGreys(Colour* to, uint32_t (&placeOf)[256]) {
  bool isTaken[256] = {};
  for (uint32_t i = 0; i < 2 * kFixed; ++i) {
    to[FixedPlace(i)] = Grey(kSystemGreys[i]);
    isTaken[kSystemGreys[i]] = true;
  }
  // Level 0 is a system grey, so level 1 is the first to be placed here, at 10. The last lands at
  // 245.
  uint32_t place = kFixed;
  for (uint32_t level = 0; level < 256; ++level)
    if (!isTaken[level]) to[place++] = Grey(level);
  // The reverse table. Each level occurs exactly once, so no element stays unset: level 38 stands
  // at place 1, and placeOf[38] is 1.
  for (uint32_t i = 0; i < 256; ++i) placeOf[to[i].Red] = i;
}

uint32_t Square(int32_t difference) { return static_cast<uint32_t>(difference * difference); }

}  // namespace

// `ok` turns TRUE only with a handle. On failure the object may hold part of its memory, which the
// destructor gives back.
CDevPalette::CDevPalette(CPdev* pdev, BOOL* ok) {
  *ok = FALSE;
  if (pdev->bitmapFormat == BMF_8BPP) {
    defaults = static_cast<Colour*>(DevAlloc(256 * sizeof(Colour)));
    if (!defaults) return;
    const uint32_t kind = SettingValue(pdev, HeadSetting::GreyPalette);
    // Other values of the setting, 0 among them, give the colour palette.
    isGrey = kind == kGreyLevels || kind == kGreySystem;
    if (kind == kGreyLevels) {
      for (uint32_t i = 0; i < 256; ++i) {
        defaults[i] = Grey(i);
        greyMap[i] = i;
      }
    } else if (kind == kGreySystem) {
      FillGreys(defaults, greyMap);
    } else {
      FillColours(defaults);
    }
    handle = EngCreatePalette(PAL_INDEXED, 256, reinterpret_cast<ULONG*>(defaults), 0, 0, 0);
  } else {
    handle = EngCreatePalette(PAL_BITFIELDS, 0, nullptr, pdev->redMask, pdev->greenMask, pdev->blueMask);
  }
  *ok = handle != nullptr;
}

CDevPalette::~CDevPalette() {
  if (handle) EngDeletePalette(handle);
  DevFree(defaults);
  while (GammaRecord* record = ramps) {
    // The list moves on before the record goes, because `next` is read from it.
    ramps = record->next;
    delete record;
  }
}

BOOL PaletteModuleInit(CPdev* pdev) {
  BOOL ok = FALSE;
  pdev->palette = new CDevPalette(pdev, &ok);
  // The constructor may have failed after allocating the defaults, so the object is deleted here
  // and the pointer cleared.
  if (!ok) PaletteModuleCleanup(pdev);
  return ok;
}

void PaletteModuleCleanup(CPdev* pdev) {
  delete pdev->palette;
  pdev->palette = nullptr;
}

BOOL DDICALL DrvSetPalette(DHPDEV dhpdev, PALOBJ* ppalo, ULONG, ULONG iStart, ULONG cColors) {
  CPdev* pdev = PdevOf(dhpdev);
  CDevLockGuard lock(pdev);
  // Checked first so that 256 - iStart below is at least 1. A start of 250 with 20 colours is then
  // cut to 6.
  if (iStart >= 256) return FALSE;
  if (cColors > 256 - iStart) cColors = 256 - iStart;
  CDevPalette* palette = pdev->palette;
  Colour* table = palette->colours.LookupTable;
  // Without a palette object the table counts as filled already; that is how PaletteReload calls.
  // Otherwise the colours go straight to their places in the table.
  if (ppalo && PALOBJ_cGetColors(ppalo, iStart, cColors, reinterpret_cast<ULONG*>(table + iStart)) != cColors)
    return FALSE;
  // Another device has the head now, or a program in text mode. They are loaded when this one is back.
  if (!pdev->enabled) return TRUE;
  ScalerPaletteChanged(pdev);

  if (SettingValue(pdev, HeadSetting::GreyPalette) != 0) {
    VIDEO_COLOR_LUT_DATA request = {sizeof(request.Red) * 3, 1, {}, {}, {}};
    // This request has no first entry or count, so the whole table goes, however few colours
    // changed.
    for (uint32_t i = 0; i < 256; ++i) {
      request.Red[i] = table[i].Red;
      request.Green[i] = table[i].Green;
      request.Blue[i] = table[i].Blue;
    }
    if (!MiniportRequest(pdev->miniport, IOCTL_VIDEO_SET_COLOR_LUT_DATA, &request, nullptr)) return FALSE;
    PointerPaletteChanged(pdev->adapter);
    return TRUE;
  }

  // The request always has 256 places. What stands behind the last colour doesn't count.
  VIDEO_CLUT& request = palette->request;
  // The request is packed from its start: with iStart 10, its place 0 holds colour 10 of the
  // table.
  request.NumEntries = static_cast<USHORT>(cColors);
  request.FirstEntry = static_cast<USHORT>(iStart);
  for (uint32_t i = 0; i < cColors; ++i) {
    request.LookupTable[i] = table[iStart + i];
    // Clears the fourth byte, which the graphics engine may have filled in the table.
    request.LookupTable[i].Unused = 0;
  }
  if (!MiniportRequest(pdev->miniport, IOCTL_VIDEO_SET_COLOR_REGISTERS, &request, nullptr)) return FALSE;
  PointerPaletteChanged(pdev->adapter);
  return TRUE;
}

BOOL PaletteReload(CDevPalette* palette, CPdev* pdev) {
  if (!palette->defaults) return TRUE;
  // Until these are set the table counts as empty, and PaletteNearestIndex returns 0.
  palette->colours.NumEntries = 256;
  palette->colours.FirstEntry = 0;
  for (uint32_t i = 0; i < 256; ++i) palette->colours.LookupTable[i] = palette->defaults[i];
  return DrvSetPalette(HandleOf(pdev), nullptr, 0, 0, 256);
}

uint32_t PaletteNearestIndex(const CDevPalette* palette, uint32_t colour) {
  const int32_t red = colour >> 16 & 0xFF, green = colour >> 8 & 0xFF, blue = colour & 0xFF;
  const int32_t grey = static_cast<int32_t>(Luminance10(red, green, blue));
  // One more than the greatest distance, 3 * 65025, so the first entry is taken in any case. On a
  // tie the lower index stays, and an exact match ends the search.
  uint32_t best = 3 * 255 * 255 + 1, nearest = 0;
  for (uint32_t i = palette->colours.FirstEntry; i < palette->colours.NumEntries && best != 0; ++i) {
    const Colour& entry = palette->colours.LookupTable[i];
    // A grey palette is compared by blue alone, as its channels are equal. Pure red, 0xFF0000, is
    // looked for as grey 306 * 255 >> 10 = 76.
    const uint32_t distance = palette->isGrey ? Square(entry.Blue - grey)
                                              : Square(entry.Red - red) + Square(entry.Green - green) +
                                                    Square(entry.Blue - blue);
    if (distance >= best) continue;
    best = distance;
    nearest = i;
  }
  return nearest;
}
