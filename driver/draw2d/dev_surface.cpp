/*
 * Describes surfaces to the 2D engine, gets their memory and clears them. DevSurfaceAllocate makes
 * a layout from a size, or uses the one that DevSurfaceAttachAllocation has taken from another
 * object, derives the surface's fields from it, and asks for memory last. Whatever moves a surface
 * or takes its memory away also unbinds it, because the engine's slots would otherwise go on
 * naming the old place. The end of the file creates and deletes the device's 2D state.
 */
#include "driver/draw2d/dev_surface.h"

#include "driver/core/entries.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/pointer/sw_cursor.h"
#include "driver/draw2d/surface_bind.h"
#include "driver/memory/heap.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/ring/command_buffer.h"
#include "driver/surface/dma_transfer.h"

namespace {

// Fills the fourth surface slot's image with the colour.
constexpr uint32_t kClear = kOperationFill | 0xC << kControlMixShift | 3 << kControlTargetShift;
constexpr uint32_t kPlainWidth = 1024;

// Allocation classes of device bitmaps: the memory that the desktop doesn't lie in.
constexpr uint32_t kBitmapColumn = kColumnSecondFirst, kBitmapColumnFarDesktop = kColumnMainFirst;

uint32_t ColourMask(uint32_t formatCode) {
  return formatCode == kDeepCode ? 0x3FFFFFFF : formatCode == k888Code ? 0xFFFFFF : 0xFFFFFFFF;
}

// A surface as deep as the desktop takes the desktop's format code. Others get a fixed one: 16
// bits beside a 32-bit desktop give k565Code and 2 bytes per pixel.
void TakeFormat(CDevSurface* surface, const CPdev* pdev) {
  const uint32_t bits = SurfaceBitsPerPixel(surface->layout);
  surface->bytesPerPixel = bits / 8;
  surface->format = bits == 8 ? BMF_8BPP : bits == 16 ? BMF_16BPP : BMF_32BPP;
  surface->formatCode = bits == pdev->bitsPerPixel ? pdev->surfaceCode
                        : bits == 8                ? kIndexCode
                        : bits == 16               ? k565Code
                                                   : k888Code;
  surface->colourMask = ColourMask(surface->formatCode);
}

}  // namespace

// The ring is set only in DevSurfaceAllocate, so a surface that was refused earlier has nothing to
// unbind.
CDevSurface::~CDevSurface() {
  if (bindRing) SurfaceUnbind(bindRing, this);
}

// The engine's slots must not name memory that is somebody else's.
uint32_t CDevSurface::OnEvict() {
  if (bindRing) SurfaceUnbind(bindRing, this);
  return CGpuSurfaceResource::OnEvict();
}

void CDevSurface::OnRelease() {
  if (bindRing) SurfaceUnbind(bindRing, this);
  CGpuSurfaceResource::OnRelease();
}

void DevSurfaceRequestMemory(CDevSurface* surface, const CPdev* pdev, BOOL evictable) {
  SurfaceLayout& layout = surface->layout;
  layout.SetSpace(AddressSpace::Local);
  layout.chipWord = pdev->chipWord;

  VidMemRequest& request = surface->request;
  request.kind = MemoryKind::Local;
  request.column = pdev->primaryPlacement & kSecondMemory ? kBitmapColumnFarDesktop : kBitmapColumn;
  request.evictable = evictable;
  request.head = pdev->headIndex;
  request.size = SurfaceLayoutSize(layout, 1);
  request.alignment = SurfaceBaseAlignment(layout, 1);
  // Copied last, so that the request has the address space and chip word set above.
  request.layout = layout;
}

// The fields are copies of what the layout says, so a changed layout needs another call. It also
// sets the format code anew, which undoes DevSurfaceSetDeep.
void DevSurfaceDescribe(CDevSurface* surface, CPdev* pdev) {
  const SurfaceLayout& layout = surface->layout;
  TakeFormat(surface, pdev);
  surface->pdev = pdev;
  surface->pitch = SurfacePitch(layout);
  surface->width = layout.Width();
  surface->height = layout.Height();
}

// Without a size, layout and request must have been filled in already. The width is rounded up to
// the alignment unit, so the surface can be wider than the bitmap asked for.
BOOL DevSurfaceAllocate(CDevSurface* surface, CPdev* pdev, const SIZEL* size, BOOL display) {
  SurfaceLayout& layout = surface->layout;
  if (size) {
    LayoutSetWidthFormat(&layout, AlignUp(size->cx, SurfaceAlignUnit()), Tiling::Target, pdev->layoutCode, 0);
    LayoutSetHeightDepth(&layout, size->cy, 1);
    DevSurfaceRequestMemory(surface, pdev, !display);
  }
  DevSurfaceDescribe(surface, pdev);
  // Overwrites all flags, so callers must set theirs afterwards.
  surface->flags = display ? uint32_t{kDevDisplay} : 0;
  if (surface->width <= kTextureReach && surface->height <= kTextureReach) surface->flags |= kDevSmall;
  if (surface->width > kLargestPlainDesktop || surface->height > kLargestPlainDesktop) surface->flags |= kDevOversize;
  // Multiplied in 64 bits: 65536 rows of 65536 bytes would come out as 0 in 32.
  if (!display && uint64_t{surface->height} * surface->pitch > pdev->draw2d->largestBitmap) return FALSE;

  surface->window = {0, 0};
  surface->windowOffset = surface->windowCpuOffset = 0;
  surface->bindRing = pdev->adapter->bindRing;
  SurfaceUnbind(surface->bindRing, surface);
  surface->targetSlot = CDevSurface::kNoSlot;
  return surface->AllocateMemory(pdev->vidMem->layout);
}

void DevSurfaceSetDeep(CDevSurface* surface) {
  surface->formatCode = kDeepCode;
  surface->colourMask = ColourMask(kDeepCode);
}

void DevSurfaceMoveWindow(CDevSurface* surface, POINTL origin) {
  if (surface->window.x == origin.x && surface->window.y == origin.y) return;
  // Memory has the pixels in columns of tiles.
  const uint32_t rows = SurfaceHeightAlignment(surface->layout),
                 width = AlignUp(surface->layout.Width(), SurfaceAlignUnit());
  surface->window = origin;
  // A step to the right passes a column's full height for each pixel, a step down a full row, so
  // the origin has to lie on a tile's corner. With 128 rows, a width of 1024 and 4 bytes, (16,128)
  // gives (16 * 128 + 128 * 1024) * 4 = 532480. The CPU's offset is counted in plain rows instead:
  // with a pitch of 4096 it is 524352.
  surface->windowOffset = (origin.x * rows + origin.y * width) * surface->bytesPerPixel;
  surface->windowCpuOffset = origin.y * surface->pitch + origin.x * surface->bytesPerPixel;
  // The slots still have the old offset.
  SurfaceUnbind(surface->bindRing, surface);
}

BOOL DevSurfaceAttachAllocation(CDevSurface* surface, CPdev* pdev, CGpuResource* other, const SurfaceLayout& layout,
                                BOOL display, BOOL force) {
  // As the 2D engine calls the formats that it can take.
  uint32_t format = layout.Format();
  if (format >= 0x10 && format <= 0x12) format = 0x10;
  else if (format == 0x20 || format == 0x21 || format == 0x28) format = 0x20;
  else if (format == 0x30 || format == 0x32 || format == 0x33) format = 0x30;

  constexpr uint32_t kSpecialLayout = 0xC0D80000, kOtherLevels = 0xF0000000;
  const bool isTiled = layout.Kind() == Tiling::Source || layout.Kind() == Tiling::Target;
  // Force lifts only the demand for the desktop's format; the other conditions hold for everybody.
  // They are tested before anything is attached, so a refusal leaves the surface as it was.
  if ((!force && format != pdev->layoutCode) || layout.Space() != AddressSpace::Local || !isTiled ||
      (layout.widthFormat & kSpecialLayout) || layout.Depth() != 1 || (layout.heightDepth & kOtherLevels))
    return FALSE;
  if (!other->block || !GpuResourceAttachParent(surface, other)) return FALSE;

  surface->layout = layout;
  LayoutSetWidthFormat(&surface->layout, AlignUp(layout.Width(), SurfaceAlignUnit()), Tiling::Target, format, 0);
  surface->request.layout = surface->layout;
  if (!DevSurfaceAllocate(surface, pdev, nullptr, display)) {
    // Gives up the hold on the other object that attaching has taken.
    GpuResourceReleaseMemory(surface);
    return FALSE;
  }
  if (force) surface->enginePlacement = surface->layout.placement;
  // Set after DevSurfaceAllocate, which resets the flags. It makes SurfReleaseResources let go of
  // the memory instead of freeing it.
  surface->flags |= kDevBorrowed;
  return TRUE;
}

// Fills the surface with zeros through the 2D engine. On a disabled device it returns early and
// the surface doesn't count as cleared.
void DevSurfaceClear(CDevSurface* surface) {
  CPdev* pdev = surface->pdev;
  const RECTL all = {0, 0, static_cast<LONG>(surface->width), static_cast<LONG>(surface->height)};
  C2dOperation operation(pdev);
  if (operation.HasDuties()) {
    if (operation.IsDisabled()) return;
    SwCursorExclude(pdev, surface, &all);
  }
  // The order of the pixels doesn't matter: rows of a plain image are what the engine reaches of any surface.
  const bool isOversize = (surface->flags & kDevOversize) != 0;
  uint32_t address = surface->EngineAddress();
  CPrimaryDmaBuffer* ring = pdev->commandRing;
  const auto clear = [&](uint32_t widthFormat, uint32_t width, uint32_t height) {
    // Height in the upper half, width in the lower: 1024 by 768 is 0x03000400.
    const uint32_t size = height << 16 | width;
    ring->Emit<kPktSurface3, kPktSurface3 + 1>(address, widthFormat);
    if (!FillsInStrips(pdev) || height < 2) {
      ring->Emit<kPktControl, kPktColour, kPktDestination, kPktDraw>(kClear, 0, 0, size);
    } else {
      ring->Emit<kPktControl, kPktColour>(kClear, 0);
      pdev->shared->controlMode = kClear;
      FillLongSpans(pdev, size, 0);
    }
  };
  if (!isOversize) {
    clear(surface->layout.widthFormat, surface->width, surface->height);
  } else {
    SurfaceLayout plain = surface->layout;
    // Counts the rows that alignment adds too, since the tiles' pixels are spread over them.
    uint32_t pixels = surface->width * AlignUp(surface->height, SurfaceHeightAlignment(plain));
    while (pixels) {
      // Full rows of 1024 come first, then the rest in rows of one alignment unit: with a unit of
      // 64, 512 pixels left make 8 rows. The count must stay a multiple of the unit, as a smaller
      // rest would give no rows and the loop wouldn't end.
      const uint32_t width = pixels >= kPlainWidth ? kPlainWidth : SurfaceAlignUnit();
      const uint32_t rows = pixels / width < kEngineReach ? pixels / width : kEngineReach;
      LayoutSetWidthFormat(&plain, width, Tiling::Linear, plain.Format(), 0);
      clear(plain.widthFormat, width, rows);
      address += width * rows * surface->bytesPerPixel;
      pixels -= width * rows;
    }
  }
  ring->MarkedKick();
  operation.Drew(surface, &all);

  // The next bind tells that it isn't clear any longer.
  SurfaceUnbind(surface->bindRing, surface);
  surface->block->lastUse = kUnfencedUse;
  // Those who read the copy in system memory must see the cleared picture too.
  if (surface->flags & kDevCpuCopy) MemFill(surface->cpuCopy, 0, surface->pitch * surface->height);
  surface->flags |= kDevZero;
}

BOOL DevBitmapsModuleInit(CPdev* pdev) {
  constexpr uint32_t kCopiedPixels = 1024;
  if (!(pdev->draw2d = new Device2d)) return FALSE;
  // A refused ring doesn't fail the start: OffscreenRingAssign then gives no copies. At 4 bytes
  // per pixel a slot has 4096 bytes.
  pdev->draw2d->offscreen = new COffscreenRing(kCopiedPixels * pdev->bytesPerPixel);
  return TRUE;
}

// Also fit for a device whose start failed, and for a second call, as the pointer is null then.
// Saved screen and shadow surfaces go first, while the 2D state they hang on still exists.
void DevBitmapsModuleCleanup(CPdev* pdev) {
  if (!pdev->draw2d) return;
  SavedScreenDelete(pdev->draw2d);
  ShadowSurfacesDelete(pdev->draw2d);
  delete pdev->draw2d->offscreen;
  delete pdev->draw2d;
  pdev->draw2d = nullptr;
}
