// The 2D engine's surfaces: desktops, device bitmaps, and the engine's own buffers.
#pragma once

#include "driver/memory/resource.h"

class CGdiShadowSurface;
class CSurface;
class CSurfaceBindRing;
struct Device2d;

// CDevSurface::flags. Whoever writes a surface by another way than a bind or a mapping for the graphics engine clears
// kDevZero and kDevCpuCopy.
enum DevSurfaceFlags : uint32_t {
  kDevDisplay = 0x1,        // shown, or drawn on in place of what is shown
  kDevZero = 0x2,           // every pixel is known to be 0
  kDevEvicted = 0x4,        // the picture lies in `evictedDib`
  kDevBorrowed = 0x8,       // the memory is another surface's
  kDevTarget = 0x10,        // bound to one of the engine's slots: to be drawn on,
  kDevSource = 0x20,        // or to be read
  kDevCpuCopy = 0x40,       // `cpuCopy` has the picture
  kDevSmall = 0x80,         // at most 2048 pixels wide and high
  kDevOversize = 0x100,     // beyond kLargestPlainDesktop: the engine needs windows onto it
  kDevInTiles = 0x400,      // in place of kDevOversize, while only a window of it is drawn on
};

class CDevSurface : public CGpuSurfaceResource {
 public:
  static constexpr uint32_t kNoSlot = 0xFFFFFFFF;

  CDevSurface() { SurfaceLayoutInit(&layout); }
  ~CDevSurface() override;
  uint32_t OnEvict() override;
  void OnRelease() override;

  // What the engine's address registers get.
  uint32_t EngineAddress() const { return enginePlacement + windowOffset; }

  SurfaceLayout layout;
  CPdev* pdev = nullptr;
  CSurfaceBindRing* bindRing = nullptr;
  uint32_t flags = 0;              // DevSurfaceFlags
  uint32_t targetSlot = kNoSlot;   // to be ORed into control words
  uint32_t width = 0, height = 0;  // of the layout: the width is a multiple of 32
  uint32_t pitch = 0;              // bytes, as the CPU sees it
  uint32_t format = 0;             // BMF_...
  uint32_t bytesPerPixel = 0;
  uint32_t formatCode = 0;         // kIndexCode ...
  uint32_t colourMask = 0xFFFFFFFF;  // the bits of a pixel that count

  // The window that is drawn on, while a surface is too large to be addressed as a whole.
  POINTL window = {0, 0};
  uint32_t windowOffset = 0;     // bytes, as the engine addresses them
  uint32_t windowCpuOffset = 0;  // and as the CPU does

  CGdiShadowSurface* shadow = nullptr;  // shows the pixels to the graphics engine, while they are mapped
  SURFOBJ* evictedDib = nullptr;
  uint8_t* cpuCopy = nullptr;
};

// Two surfaces that are larger together don't fit into the aperture at the same time: one of them is mapped nowhere.
inline constexpr uint32_t kMappedTogether = 64u << 20;

// CDevSurface::formatCode: numbers of a palette, 5:6:5, and pixels of 32 bits that have eight or ten for each colour.
inline constexpr uint32_t kIndexCode = 17, k565Code = 40, k888Code = 50, kDeepCode = 52;

// The DHSURF of a SURFOBJ. Null for the graphics engine's own bitmaps.
inline CDevSurface* DevSurfaceOf(const SURFOBJ& object) { return reinterpret_cast<CDevSurface*>(object.dhsurf); }
inline CDevSurface* DevSurfaceOf(const SURFOBJ* pso) { return pso ? DevSurfaceOf(*pso) : nullptr; }
inline DHSURF HandleOf(CDevSurface* surface) { return reinterpret_cast<DHSURF>(surface); }

// An evicted surface is an ordinary bitmap of the graphics engine, which takes its object's place then.
inline void TakeEvicted(CDevSurface** surface, SURFOBJ** object) {
  if (!*surface || !((*surface)->flags & kDevEvicted)) return;
  *object = (*surface)->evictedDib;
  *surface = nullptr;
}

// Sets the fields that drawing reads: size, pitch and format, as the layout has them.
void DevSurfaceDescribe(CDevSurface* surface, CPdev* pdev);
// Prepares the request for local memory, whose size and alignment follow from the layout.
void DevSurfaceRequestMemory(CDevSurface* surface, const CPdev* pdev, BOOL evictable);
// Lays a surface out and gives it memory. Null for `size`: the layout is there already. FALSE: there was no memory.
BOOL DevSurfaceAllocate(CDevSurface* surface, CPdev* pdev, const SIZEL* size, BOOL display);
// Makes it a surface of 32-bit pixels with ten bits for each colour.
void DevSurfaceSetDeep(CDevSurface* surface);
// From now on drawing sees the surface from this point on: a multiple of kWindowStep in both directions.
void DevSurfaceMoveWindow(CDevSurface* surface, POINTL origin);
// Lets the surface draw on another object's image, if the 2D engine can use that. `force`: whatever its format.
BOOL DevSurfaceAttachAllocation(CDevSurface* surface, CPdev* pdev, CGpuResource* other, const SurfaceLayout& layout,
                                BOOL display, BOOL force);
// Gives up the picture and its memory.
void SurfReleaseResources(CDevSurface* surface);
// Sets every pixel to 0.
void DevSurfaceClear(CDevSurface* surface);

// For use within one hold of the device lock: its memory can't be taken away meanwhile.
class CTemporarySurface final : public CDevSurface {
 public:
  ~CTemporarySurface() override {
    if (allocated) SurfReleaseResources(this);
  }
  uint32_t OnEvict() override { return FALSE; }
};

// ---- The graphics engine's way to a surface -------------------------------------------------------------------------
// Under the device lock. A SURFOBJ through which the graphics engine draws on the pixels itself; null when the CPU
// can't reach them now. `mayUseCopy`: the CPU's copy will do, too. Mappings nest; each needs an unmap.
SURFOBJ* DevSurfaceMapForEngine(CDevSurface* surface, BOOL mayUseCopy);
void DevSurfaceUnmapForEngine(CDevSurface* surface);
