// A driver of a few lines. Its surfaces are plain memory that nobody else knows of: whoever draws on them has to ask
// it.
#pragma once

#include <cstring>
#include <vector>

#include "host/engine/engine.h"
#include "host/engine/pixels.h"
#include "platform/ddi.h"

namespace small_driver {

// Plays the driver's part in the display driver interface, with little drawing of its own. Enable
// hands over the table of entries; EnablePdev then makes a Device, and CompletePdev gives it the
// engine's handle, which MakeSurface needs for the desktop and for bitmaps. The drawing entries
// count themselves in the shared state, wrap target and source in Shown and pass the call to the
// matching service of the engine; BitBlt and TextOut do some simple cases themselves. The settings
// in state have to be in place before the engine enables a device, as EnablePdev and EnableSurface
// read them then.
struct State {
  uint32_t bits = 32;
  LONG width = 100, height = 60;
  // MakeSurface passes hooks on with each surface, to name the drawing calls that the engine
  // should send here. EnablePdev adds abilities to the device's capability flags.
  ULONG hooks = 0, abilities = 0;
  bool takesBitmaps = true;
  ULONG ditherAnswer = DCR_DRIVER;
  // What it was asked for.
  uint32_t drawings, copies, brushes, bitmaps, ticks, fonts;
};
// Static storage is zeroed before the defaults are applied, so the counters without an initializer
// start at 0. Devices share this one object, so their counts add up.
inline State state;

// Made by EnablePdev and freed by DisablePdev. hdev is null until CompletePdev, desktop until
// EnableSurface.
struct Device {
  HDEV hdev;
  HPALETTE palette;
  HSURF desktop;
};
// Owned through the DHSURF that the engine holds: DeleteBitmap frees it for a bitmap,
// DisableSurface for the desktop.
struct Surface {
  std::vector<uint8_t> memory;
  LONG pitch;
};
// Room for 8 by 8 pixels of up to 4 bytes. Smaller ones are packed at the front without gaps: at 1
// byte each, a row takes 8 bytes and the pattern 64 of the 256.
struct Pattern {
  uint8_t pixels[8][8 * 4];
};

inline Device* DeviceOf(DHPDEV dhpdev) { return reinterpret_cast<Device*>(dhpdev); }
inline Surface* SurfaceOf(DHSURF dhsurf) { return reinterpret_cast<Surface*>(dhsurf); }

// A surface as the engine's services can draw on it.
class Shown {
 public:
  // Null and surfaces without a dhsurf pass through as they are. For the others a copy of the
  // header is changed, so the engine's own object keeps its dhsurf.
  explicit Shown(SURFOBJ* object) : object_(object) {
    if (!object || !object->dhsurf) return;
    shown_ = *object;
    // A null dhsurf marks a surface that the engine may draw on by itself, through pvScan0 and
    // lDelta.
    shown_.dhsurf = nullptr;
    shown_.pvBits = shown_.pvScan0 = SurfaceOf(object->dhsurf)->memory.data();
    shown_.lDelta = SurfaceOf(object->dhsurf)->pitch;
    object_ = &shown_;
  }
  // The pointer may lead into this very object, so it is good while the Shown lives; a temporary
  // among a call's arguments lasts until the call is done. A copied Shown would point into the one
  // it was copied from.
  operator SURFOBJ*() { return object_; }

 private:
  SURFOBJ* object_;
  SURFOBJ shown_;
};

inline HSURF MakeSurface(Device& device, SIZEL size, ULONG format, decltype(&EngCreateDeviceBitmap) create) {
  // The 12 bytes keep the pitch apart from the width: 100 pixels of 4 bytes give 412 instead of
  // 400, and 60 such rows take 24720 bytes.
  LONG pitch = size.cx * host::WorkBytes(format) + 12;
  auto* surface = new Surface{std::vector<uint8_t>(pitch * size.cy), pitch};
  HSURF handle = create(reinterpret_cast<DHSURF>(surface), size, format);
  EngAssociateSurface(handle, device.hdev, state.hooks);
  return handle;
}

inline DHPDEV DDICALL EnablePdev(DEVMODEW*, WCHAR*, ULONG, HSURF*, ULONG, GDIINFO* gdi, ULONG, DEVINFO* dev, HDEV,
                                 WCHAR*, HANDLE) {
  *gdi = {};
  *dev = {};
  gdi->cBitsPixel = state.bits;
  gdi->cPlanes = 1;
  auto* device = new Device{};
  if (state.bits == 8) {
    ULONG colours[256] = {};
    // Three bits each for the two low bytes and two bits for the third, spread over the range of a
    // byte. Index 10 has 2 in its low bits and 1 in the next: 72 | 36 << 8, or 0x2448. Index 255
    // gives 0xFFFCFC.
    for (uint32_t i = 0; i < 256; ++i) colours[i] = (i & 7) * 36 | (i >> 3 & 7) * 36 << 8 | (i >> 6) * 85 << 16;
    device->palette = EngCreatePalette(PAL_INDEXED, 256, colours, 0, 0, 0);
    dev->flGraphicsCaps = GCAPS_COLOR_DITHER;
  } else {
    device->palette = EngCreatePalette(PAL_BITFIELDS, 0, nullptr, 0xFF0000, 0x00FF00, 0x0000FF);
  }
  // Has to follow the branches, since the dither flag is set there by plain assignment and would
  // wipe out the abilities.
  dev->flGraphicsCaps |= state.abilities;
  dev->hpalDefault = device->palette;
  // Asks for the regular calls that Synchronize counts as ticks.
  dev->flGraphicsCaps2 = GCAPS2_SYNCTIMER;
  return reinterpret_cast<DHPDEV>(device);
}
inline void DDICALL CompletePdev(DHPDEV dhpdev, HDEV hdev) { DeviceOf(dhpdev)->hdev = hdev; }
inline void DDICALL DisablePdev(DHPDEV dhpdev) {
  EngDeletePalette(DeviceOf(dhpdev)->palette);
  delete DeviceOf(dhpdev);
}
inline HSURF DDICALL EnableSurface(DHPDEV dhpdev) {
  Device& device = *DeviceOf(dhpdev);
  return device.desktop = MakeSurface(device, {state.width, state.height}, state.bits == 8 ? BMF_8BPP : BMF_32BPP,
                                      EngCreateDeviceSurface);
}
inline void DDICALL DisableSurface(DHPDEV dhpdev) {
  HSURF desktop = DeviceOf(dhpdev)->desktop;
  // Device keeps just the handle, so the surface is locked to get at its dhsurf, and unlocked
  // before the handle is deleted.
  SURFOBJ* object = EngLockSurface(desktop);
  delete SurfaceOf(object->dhsurf);
  EngUnlockSurface(object);
  EngDeleteSurface(desktop);
}
inline void DDICALL Notify(SURFOBJ*, ULONG, PVOID) {}
inline void DDICALL DisableDriver() {}
// The addition is atomic, unlike those of the other counters, so calls that overlap on several
// threads lose no tick.
inline void DDICALL Synchronize(SURFOBJ*, RECTL*, ULONG events) {
  __atomic_add_fetch(&state.ticks, events & 1, __ATOMIC_RELAXED);
}

inline HBITMAP DDICALL CreateBitmap(DHPDEV dhpdev, SIZEL size, ULONG format) {
  if (!state.takesBitmaps) return nullptr;
  // Counts bitmaps that exist now, as DeleteBitmap takes them off again. The desktop is not among
  // them: EnableSurface goes to MakeSurface directly.
  ++state.bitmaps;
  return MakeSurface(*DeviceOf(dhpdev), size, format, EngCreateDeviceBitmap);
}
inline void DDICALL DeleteBitmap(DHSURF dhsurf) {
  --state.bitmaps;
  delete SurfaceOf(dhsurf);
}

// Repeats the three bytes of the colour through 64 pixels: 0x332211 gives 0x11, 0x22, 0x33, 0x11
// and so on. As 8 is no multiple of 3, the second row starts with 0x33. The pattern is written
// whatever the answer is.
inline ULONG DDICALL DitherColor(DHPDEV, ULONG, ULONG rgb, ULONG* pattern) {
  auto* pixels = reinterpret_cast<uint8_t*>(pattern);
  for (uint32_t i = 0; i < 64; ++i) pixels[i] = rgb >> (i % 3) * 8;
  return state.ditherAnswer;
}
inline BOOL DDICALL RealizeBrush(BRUSHOBJ* brush, SURFOBJ* target, SURFOBJ* picture, SURFOBJ*, XLATEOBJ* colours,
                                 ULONG) {
  if (picture->sizlBitmap.cx != 8 || picture->sizlBitmap.cy != 8) return FALSE;
  auto* pattern = static_cast<Pattern*>(BRUSHOBJ_pvAllocRbrush(brush, sizeof(Pattern)));
  if (!pattern) return FALSE;
  ++state.brushes;
  // The target's header lends its format, so the copy below translates the picture into pixels
  // that BitBlt can put on the target unchanged.
  SURFOBJ pixels = *target;
  pixels.dhsurf = nullptr;
  pixels.sizlBitmap = {8, 8};
  pixels.pvBits = pixels.pvScan0 = pattern;
  pixels.lDelta = 8 * host::WorkBytes(target->iBitmapFormat);
  RECTL all = {0, 0, 8, 8};
  POINTL start = {0, 0};
  return EngCopyBits(&pixels, picture, nullptr, colours, &all, &start);
}
inline BOOL DDICALL CopyBits(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* colours, RECTL* to,
                             POINTL* from) {
  ++state.copies;
  return EngCopyBits(Shown(target), Shown(source), clip, colours, to, from);
}
// Patterns that fill without a clip are drawn from what the driver made of them.
inline BOOL DDICALL BitBlt(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* colours, RECTL* to,
                           POINTL* from, POINTL* maskFrom, BRUSHOBJ* brush, POINTL* origin, ROP4 rop4) {
  ++state.drawings;
  Shown shown(target);
  // The brush is looked at last, since an operation without a pattern may come without one.
  // 0xFFFFFFFF stands for a brush that has no solid colour.
  const bool isPattern = rop4 == 0xF0F0 && !clip && target->dhsurf && brush->iSolidColor == 0xFFFFFFFF;
  // The engine calls RealizeBrush here if the brush has no pattern yet. Null, as for pictures of
  // another size than 8 by 8, leads to EngBitBlt.
  auto* pattern = isPattern ? static_cast<Pattern*>(BRUSHOBJ_pvGetRbrush(brush)) : nullptr;
  if (!pattern) return EngBitBlt(shown, Shown(source), mask, clip, colours, to, from, maskFrom, brush, origin, rop4);
  const uint32_t bytes = host::WorkBytes(target->iBitmapFormat);
  const auto* pixels = reinterpret_cast<const uint8_t*>(pattern);
  // The pattern is anchored at origin, and & 7 wraps negative distances too: x = 3 with an origin
  // of 5 gives -2 & 7, which is column 6.
  for (LONG y = to->top; y < to->bottom; ++y)
    for (LONG x = to->left; x < to->right; ++x)
      std::memcpy(host::PixelAt(*shown, x, y), pixels + (((y - origin->y) & 7) * 8 + ((x - origin->x) & 7)) * bytes,
                  bytes);
  return TRUE;
}

// Plain letters without a ground, pixel by pixel; a font is known by the mark that it got at its first string.
inline BOOL DDICALL TextOut(SURFOBJ* target, STROBJ* string, FONTOBJ* font, CLIPOBJ* clip, RECTL* extra, RECTL* opaque,
                            BRUSHOBJ* fore, BRUSHOBJ* back, POINTL* origin, MIX mix) {
  ++state.drawings;
  if (!font->pvConsumer) ++state.fonts;
  font->pvConsumer = &state;
  Shown shown(target);
  if (clip || opaque || font->flFontType & FO_GRAY16)
    return EngTextOut(shown, string, font, clip, extra, opaque, fore, back, origin, mix);
  ULONG count = string->cGlyphs;
  GLYPHPOS* run = string->pgp;
  // Without pgp the glyphs come in batches from STROBJ_bEnum, which has to start from the first
  // one.
  if (!run) STROBJ_vEnumStart(string);
  for (BOOL more = TRUE; more;) {
    // FALSE means that no batch follows, but the one just delivered still has to be drawn, so the
    // loop tests more after the glyphs.
    more = string->pgp ? FALSE : STROBJ_bEnum(string, &count, &run);
    for (ULONG i = 0; i < count; ++i) {
      const GLYPHBITS& glyph = *run[i].pgdf->pgb;
      // With a fixed advance the places are counted from the first glyph: from x = 10 with an
      // advance of 8, glyph 3 stands at 34.
      const POINTL at =
          string->ulCharInc ? POINTL{run[0].ptl.x + LONG(i * string->ulCharInc), run[0].ptl.y} : run[i].ptl;
      // Rows of a glyph fill whole bytes, with the leftmost pixel in the highest bit. At a width
      // of 9 a row takes 2 bytes, so pixel (8, 1) is bit 0x80 of byte 3.
      for (LONG y = 0; y < glyph.sizlBitmap.cy; ++y)
        for (LONG x = 0; x < glyph.sizlBitmap.cx; ++x)
          if (glyph.aj[y * ((glyph.sizlBitmap.cx + 7) / 8) + x / 8] & 0x80 >> x % 8)
            std::memcpy(host::PixelAt(*shown, at.x + glyph.ptlOrigin.x + x, at.y + glyph.ptlOrigin.y + y),
                        &fore->iSolidColor, host::WorkBytes(target->iBitmapFormat));
    }
  }
  return TRUE;
}
inline void DDICALL DestroyFont(FONTOBJ* font) {
  // A font that TextOut never marked was not counted either. Clearing the mark keeps a second call
  // from taking it off twice.
  if (font->pvConsumer == &state) --state.fonts;
  font->pvConsumer = nullptr;
}
inline BOOL DDICALL StretchBlt(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* colours,
                               COLORADJUSTMENT* adjustment, POINTL* origin, RECTL* to, RECTL* from, POINTL* maskFrom,
                               ULONG mode) {
  // The mask goes on unwrapped, here and in the other entries that take one, so it has to be a
  // bitmap that the engine can read itself.
  ++state.drawings;
  return EngStretchBlt(Shown(target), Shown(source), mask, clip, colours, adjustment, origin, to, from, maskFrom, mode);
}
inline BOOL DDICALL StretchBltRop(SURFOBJ* target, SURFOBJ* source, SURFOBJ* mask, CLIPOBJ* clip, XLATEOBJ* colours,
                                  COLORADJUSTMENT* adjustment, POINTL* origin, RECTL* to, RECTL* from, POINTL* maskFrom,
                                  ULONG mode, BRUSHOBJ* brush, ROP4 rop4) {
  ++state.drawings;
  return EngStretchBltROP(Shown(target), Shown(source), mask, clip, colours, adjustment, origin, to, from, maskFrom,
                          mode, brush, rop4);
}
inline BOOL DDICALL TransparentBlt(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* colours, RECTL* to,
                                   RECTL* from, ULONG colour, ULONG reserved) {
  ++state.drawings;
  return EngTransparentBlt(Shown(target), Shown(source), clip, colours, to, from, colour, reserved);
}
inline BOOL DDICALL AlphaBlend(SURFOBJ* target, SURFOBJ* source, CLIPOBJ* clip, XLATEOBJ* colours, RECTL* to,
                               RECTL* from, BLENDOBJ* blend) {
  ++state.drawings;
  return EngAlphaBlend(Shown(target), Shown(source), clip, colours, to, from, blend);
}
inline BOOL DDICALL GradientFill(SURFOBJ* target, CLIPOBJ* clip, XLATEOBJ* colours, TRIVERTEX* vertices,
                                 ULONG vertexCount, PVOID mesh, ULONG meshCount, RECTL* extents, POINTL* origin,
                                 ULONG mode) {
  ++state.drawings;
  return EngGradientFill(Shown(target), clip, colours, vertices, vertexCount, mesh, meshCount, extents, origin, mode);
}

inline BOOL DDICALL Enable(ULONG, ULONG, DRVENABLEDATA* data) {
// The static_cast makes the compiler check each function against its entry's type before the
// reinterpret_cast drops the signature.
#define SMALL_DRIVER_ENTRY(name, function) \
  { INDEX_##name, reinterpret_cast<PFN>(static_cast<PFN_##name>(function)) }
  // Static because data keeps a pointer to it after Enable returns.
  static DRVFN table[] = {
      SMALL_DRIVER_ENTRY(DrvEnablePDEV, EnablePdev),
      SMALL_DRIVER_ENTRY(DrvCompletePDEV, CompletePdev),
      SMALL_DRIVER_ENTRY(DrvDisablePDEV, DisablePdev),
      SMALL_DRIVER_ENTRY(DrvEnableSurface, EnableSurface),
      SMALL_DRIVER_ENTRY(DrvDisableSurface, DisableSurface),
      SMALL_DRIVER_ENTRY(DrvDisableDriver, DisableDriver),
      SMALL_DRIVER_ENTRY(DrvNotify, Notify),
      SMALL_DRIVER_ENTRY(DrvSynchronizeSurface, Synchronize),
      SMALL_DRIVER_ENTRY(DrvCreateDeviceBitmap, CreateBitmap),
      SMALL_DRIVER_ENTRY(DrvDeleteDeviceBitmap, DeleteBitmap),
      SMALL_DRIVER_ENTRY(DrvDitherColor, DitherColor),
      SMALL_DRIVER_ENTRY(DrvRealizeBrush, RealizeBrush),
      SMALL_DRIVER_ENTRY(DrvCopyBits, CopyBits),
      SMALL_DRIVER_ENTRY(DrvBitBlt, BitBlt),
      SMALL_DRIVER_ENTRY(DrvTextOut, TextOut),
      SMALL_DRIVER_ENTRY(DrvDestroyFont, DestroyFont),
      SMALL_DRIVER_ENTRY(DrvStretchBlt, StretchBlt),
      SMALL_DRIVER_ENTRY(DrvStretchBltROP, StretchBltRop),
      SMALL_DRIVER_ENTRY(DrvTransparentBlt, TransparentBlt),
      SMALL_DRIVER_ENTRY(DrvAlphaBlend, AlphaBlend),
      SMALL_DRIVER_ENTRY(DrvGradientFill, GradientFill),
  };
#undef SMALL_DRIVER_ENTRY
  *data = {0x30000, std::size(table), table};
  return TRUE;
}

}  // namespace small_driver
