// Bitmaps that the graphics engine keeps in video memory. When that runs short, or the device is disabled, the picture
// moves into an ordinary bitmap (CDevSurface::evictedDib), and DdiCallExecute draws on that.
#pragma once

#include "driver/draw2d/dev_surface.h"

class CDevBitmap final : public CDevSurface {
 public:
  // 0: the picture can't be saved, and stays where it is.
  uint32_t OnEvict() override;
  // The surface whose memory this one borrows goes: the bitmap stays, without a picture.
  void OnParentReleased() override;
  void OnParentEvicted() override;

  uint32_t ringSlot = 0;  // of `cpuCopy`
};

// Under the device lock.
// A bitmap whose drawing appears on another object's image; null when the 2D engine can't draw there.
HBITMAP DevBitmapOver(CPdev* pdev, CGpuResource* image);
// The evicted picture, or null. Surfaces that are shown, and those on other surfaces' memory, stay where they are.
SURFOBJ* DevBitmapEvictToDib(CDevSurface* surface);
// FALSE: there is no room for it now, or no way to it, and it stays evicted.
BOOL DevBitmapRestore(CDevSurface* surface);

// Copies between a surface and a bitmap of the same format: `rect` of one gets what begins at `from` in the other.
// FALSE: the CPU has no way to the surface now, and nothing was copied.
BOOL DevSurfaceCopyCpu(CDevSurface* surface, SURFOBJ* dib, const RECTL& rect, POINTL from, BOOL toDevice);

// A bitmap of the graphics engine's own. Its pixels are whatever the memory held. Null: refused.
SURFOBJ* DibCreate(const CPdev* pdev, SIZEL size, ULONG format);
void DibDelete(SURFOBJ* dib);  // or null

// ---- One for each device --------------------------------------------------------------------------------------------

// Copies of small bitmaps in system memory, for those who only read them. Older ones give way.
struct COffscreenRing : DevObject {
  explicit COffscreenRing(uint32_t slotBytes);
  ~COffscreenRing() { DevFree(memory); }
  COffscreenRing(const COffscreenRing&) = delete;
  COffscreenRing& operator=(const COffscreenRing&) = delete;

  static constexpr uint32_t kSlots = 128;

  uint32_t slotBytes;
  uint8_t* memory;  // null: refused
  uint32_t next = 0;
  CDevBitmap* owners[kSlots] = {};  // a copy is valid as long as its owner has kDevCpuCopy
};
void OffscreenRingAssign(COffscreenRing* ring, CDevBitmap* bitmap);

class CDevBitmapPool : public DevObject {
 public:
  CDevBitmapPool() = default;
  ~CDevBitmapPool();  // with the bitmaps that are left
  CDevBitmapPool(const CDevBitmapPool&) = delete;
  CDevBitmapPool& operator=(const CDevBitmapPool&) = delete;

  CDevBitmap* DevBitmapPoolTake();  // null: refused
  void GiveBack(CDevBitmap* bitmap);
  BOOL EvictAll();  // FALSE: pictures are left that can't be saved

 private:
  struct Cell;
  struct Chunk;
  Chunk* chunks_ = nullptr;
  Cell* free_ = nullptr;
};
