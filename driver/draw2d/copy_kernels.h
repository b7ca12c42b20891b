// The ways in which the 2D engine copies. CopyBitsEngine chooses one, and calls it for each rectangle that the clip
// leaves, inside a C2dOperation. Rectangles aren't empty, and lie inside of both surfaces.
#pragma once

#include "driver/draw2d/copy_engine.h"

// FALSE: the copy has failed, and the rectangle may hold anything.
using CopyKernel = BOOL(SURFOBJ* psoDst, SURFOBJ* psoSrc, XLATEOBJ* pxlo, const RECTL& to, POINTL from,
                        const CopyState& state);

// From one device surface to another, or inside of one.
CopyKernel ScreenBlt;
// The same by the 3D engine, where that is quicker. FALSE: it can't, and nothing was copied.
BOOL ScreenBlt3d(CDevSurface* target, CDevSurface* source, const RECTL& to, POINTL from, const CopyState& state);
// Between surfaces of 8 bits, by a table. Only with HasColourUnits: the 3D engine looks the colours up.
CopyKernel ScreenBltPalette8;
bool HasColourUnits(const CPdev* pdev);
// Binds both surfaces for a copy between them, so that neither takes the other's slot.
void BindBoth(CDevSurface* target, CDevSurface* source);

// Before a copy within a desktop that is shown by way of a picture: makes the same copy within the picture. TRUE: that
// is enough for now, and the desktop is brought up to date when somebody reads it.
BOOL ScreenCopyTransformed(CDevSurface* surface, const RECTL& to, POINTL from, CLIPOBJ* clip, ULONG order,
                           const CopyState& state);

// From a bitmap to a device surface that has an UploadRing. The bitmap may change as soon as they return.
CopyKernel UploadCopy;       // of the same format
CopyKernel UploadTranslate;  // 4 and 8 bits by a table, 24 bits to 16 and 32
CopyKernel CopyBitsScanline8;  // 8 bits by a table, written by the CPU: for single rows the engine isn't worth it
CopyKernel UploadMono;       // 1 bit, by a table
CopyKernel Upload3dPalette8;  // 8 bits by a table, which the 3D engine looks up where that is worth it
CopyKernel Upload3dCopy;  // 24 and 32 bits to 32; greys travel as single bytes
CopyKernel UploadToGrey8;    // 24 and 32 bits, to a palette of greys

// From a device surface to a bitmap. The ROP has to be a copy.
CopyKernel DownloadCopy;    // of the same format
CopyKernel DownloadToMono;  // of 1 bit: the translation says which pixels become 1

// The byte of a bitmap that holds a pixel.
inline uint8_t* PixelAt(const SURFOBJ* dib, POINTL at, LONG bitsPerPixel) {
  return static_cast<uint8_t*>(dib->pvScan0) + at.y * dib->lDelta + at.x * bitsPerPixel / 8;
}

// See CopyState::swapsRedBlue. The rows may begin at any byte.
inline void CopySwapped(uint8_t* to, const uint8_t* from, uint32_t bytes) {
  for (uint32_t i = 0; i < bytes; i += 4) {
    uint32_t pixel;
    __builtin_memcpy(&pixel, from + i, 4);
    pixel = (pixel & 0xFF00FF00) | (pixel >> 16 & 0xFF) | (pixel & 0xFF) << 16;
    __builtin_memcpy(to + i, &pixel, 4);
  }
}

// A surface as the kernels take it.
inline SURFOBJ ObjectOf(CDevSurface* surface) {
  SURFOBJ object = {};
  object.dhsurf = HandleOf(surface);
  object.sizlBitmap = {static_cast<LONG>(surface->width), static_cast<LONG>(surface->height)};
  object.iBitmapFormat = surface->format;
  object.iType = STYPE_DEVBITMAP;
  return object;
}

// Two surfaces may lie on the same pixels.
inline bool IsSameImage(const CDevSurface* a, const CDevSurface* b) {
  return a == b || a->EngineAddress() == b->EngineAddress();
}
