/*
 * Creates, evicts, restores and deletes the bitmaps that live in video memory. A new bitmap takes
 * a cell from the pool, gets memory and perhaps a slot for a copy in system memory, is cleared,
 * and is then wrapped in a handle. Eviction copies the picture into a DIB before the memory is
 * freed, and restoring does the reverse. The surface's flags tell where the picture is and whose
 * memory it uses, so they change only once the new place is ready. The pool, the ring and the
 * flags are shared under the device lock.
 */
#include "driver/draw2d/dev_bitmap.h"

#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/display/display_head.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/device2d.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"

// The DIB is associated without hooks, so drawing on it doesn't come back to the driver. It stays
// locked until DibDelete; a handle that can't be associated or locked is deleted here.
SURFOBJ* DibCreate(const CPdev* pdev, SIZEL size, ULONG format) {
  HSURF handle = EngCreateBitmap(size, 0, format, BMF_TOPDOWN | BMF_NOZEROINIT, nullptr);
  SURFOBJ* dib = handle && EngAssociateSurface(handle, pdev->hdev, 0) ? EngLockSurface(handle) : nullptr;
  if (!dib && handle) EngDeleteSurface(handle);
  return dib;
}

void DibDelete(SURFOBJ* dib) {
  if (!dib) return;
  // Read before unlocking, because the SURFOBJ may not be used afterwards.
  HSURF handle = dib->hsurf;
  EngUnlockSurface(dib);
  EngDeleteSurface(handle);
}

namespace {

// Goes by the flag and not by the pointer: GoOnWithoutMemory can leave a bitmap evicted without a
// DIB.
void DevBitmapFreeDib(CDevSurface* surface) {
  if (!(surface->flags & kDevEvicted)) return;
  DibDelete(surface->evictedDib);
  surface->evictedDib = nullptr;
  surface->flags &= ~kDevEvicted;
}

BOOL CopyWhole(CDevSurface* surface, SURFOBJ* dib, BOOL toDevice) {
  // The engine may be in the midst of something else.
  CInnerOperations inner(surface->pdev);
  C2dOperation operation(surface->pdev);
  CHwAccessGuard access(surface->pdev->adapter);
  const RECTL all = {0, 0, static_cast<LONG>(surface->width), static_cast<LONG>(surface->height)};
  SURFOBJ object = ObjectOf(surface);
  // The CPU copies where the 2D engine can't: on a disabled device, for oversized surfaces, and
  // for uploads without an upload ring.
  if (operation.IsDisabled() || surface->flags & kDevOversize || (toDevice && !UploadRing(surface)))
    return DevSurfaceCopyCpu(surface, dib, all, {0, 0}, toDevice);
  return toDevice ? UploadCopy(&object, dib, nullptr, all, {0, 0}, {})
                  : DownloadCopy(dib, &object, nullptr, all, {0, 0}, {});
}

// Small bitmaps are drawn faster where the graphics engine keeps them, and the engine can't address very large ones.
BOOL IsWorthwhile(const CPdev* pdev, SIZEL size) {
  constexpr LONG kSmall = 9, kLargest = 8160;
  const LONG largest = DdiSlotTable.BitBlt == OversizeBitBlt ? kLargest : kLargestPlainDesktop;
  // Both sides must be below 9 to count as small: 8 by 8 is refused, 8 by 200 is not. Empty and
  // negative sizes are refused as well.
  const bool isSmall = (size.cx < kSmall && size.cy < kSmall) || size.cx <= 0 || size.cy <= 0;
  const bool isColourTable = size.cx == 256 && size.cy == 16;
  return pdev->enabled && !isSmall && !isColourTable && size.cx <= largest && size.cy <= largest;
}

// Takes the surface over: when there is no handle, the bitmap has been deleted, and callers must
// neither use it nor give it back. Display surfaces survive, as DrvDeleteDeviceBitmap leaves them
// alone.
HBITMAP HandleWithHooks(CDevSurface* surface, SIZEL size) {
  const CPdev* pdev = surface->pdev;
  HBITMAP handle = EngCreateDeviceBitmap(HandleOf(surface), size, pdev->bitmapFormat);
  if (handle && EngAssociateSurface(handle, pdev->hdev, pdev->hooks)) return handle;
  if (handle) EngDeleteSurface(handle);
  DrvDeleteDeviceBitmap(HandleOf(surface));
  return nullptr;
}

// The picture went with the other surface's memory, so the bitmap goes on with a black DIB. It
// counts as evicted even if the DIB was refused, and since it stays borrowed, DevBitmapRestore
// won't bring it back.
void GoOnWithoutMemory(CDevBitmap* bitmap) {
  if (!(bitmap->flags & kDevBorrowed) || bitmap->flags & kDevEvicted) return;
  const SIZEL size = {static_cast<LONG>(bitmap->width), static_cast<LONG>(bitmap->height)};
  bitmap->evictedDib = DibCreate(bitmap->pdev, size, bitmap->format);
  if (SURFOBJ* dib = bitmap->evictedDib) MemFill(dib->pvBits, 0, dib->cjBits);
  bitmap->flags = (bitmap->flags & ~(kDevCpuCopy | kDevZero)) | kDevEvicted;
}

}  // namespace

uint32_t CDevBitmap::OnEvict() {
  if (flags & kDevEvicted) return CDevSurface::OnEvict();
  if (shadow || flags & kDevInTiles) return FALSE;  // somebody is about to draw on it
  SURFOBJ* dib = DibCreate(pdev, {static_cast<LONG>(width), static_cast<LONG>(height)}, format);
  // Nothing in the bitmap has changed yet, so after a failure it goes on in video memory as
  // before.
  if (!dib || !CopyWhole(this, dib, FALSE)) {
    DibDelete(dib);
    return FALSE;
  }
  evictedDib = dib;
  // The copy in system memory belonged to the picture in video memory; from here on the DIB alone
  // is valid.
  flags &= ~(kDevCpuCopy | kDevZero);
  flags |= kDevEvicted;
  return CDevSurface::OnEvict();
}

void CDevBitmap::OnParentReleased() {
  CDevSurface::OnParentReleased();
  GoOnWithoutMemory(this);
}

void CDevBitmap::OnParentEvicted() {
  CDevSurface::OnParentEvicted();
  GoOnWithoutMemory(this);
}

SURFOBJ* DevBitmapEvictToDib(CDevSurface* surface) {
  DevLockExpect(surface->pdev->adapter);
  // OnEvict saves the picture while the memory is still there; only then may it be freed.
  if (surface->flags & (kDevDisplay | kDevBorrowed) || !surface->OnEvict()) return nullptr;
  surface->FreeMemory();
  return surface->evictedDib;
}

BOOL DevBitmapRestore(CDevSurface* surface) {
  DevLockExpect(surface->pdev->adapter);
  if (!(surface->flags & kDevEvicted)) return TRUE;
  // Borrowed memory belonged to another object, so there is nothing to allocate anew.
  if (surface->flags & kDevBorrowed || !surface->AllocateMemory(surface->pdev->vidMem->layout)) return FALSE;
  // The DIB is kept until the copy has succeeded. If it fails, the new memory goes and the picture
  // is still in the DIB.
  if (!CopyWhole(surface, surface->evictedDib, TRUE)) {
    surface->FreeMemory();
    return FALSE;
  }
  DevBitmapFreeDib(surface);
  return TRUE;
}

// The rectangle lies in the destination and `from` in the source, so the two change sides with the
// direction. Nothing is clipped here: the caller must keep both inside their bitmaps.
BOOL DevSurfaceCopyCpu(CDevSurface* surface, SURFOBJ* dib, const RECTL& rect, POINTL from, BOOL toDevice) {
  // Reading from the copy in system memory saves mapping the surface.
  const bool useCopy = !toDevice && (surface->flags & kDevCpuCopy);
  // Surfaces that no window shows are written back whole.
  const uint32_t access = toDevice ? kViewAccessBoth : kViewAccessRead;
  uint8_t* pixels = useCopy ? surface->cpuCopy : SurfaceGetAddress(surface, nullptr, TRUE, access);
  if (!pixels) return FALSE;

  const POINTL onSurface = toDevice ? POINTL{rect.left, rect.top} : from;
  const POINTL onDib = toDevice ? from : POINTL{rect.left, rect.top};
  const uint32_t bytes = surface->bytesPerPixel, rowBytes = (rect.right - rect.left) * bytes;
  // The copy begins at the surface's own origin, so the window's offset is left out for it. With a
  // pitch of 256 and 4 bytes per pixel, (2,3) lies 3 * 256 + 2 * 4 = 776 bytes in.
  uint8_t* device =
      pixels + (useCopy ? 0 : surface->windowCpuOffset) + onSurface.y * surface->pitch + onSurface.x * bytes;
  uint8_t* system = static_cast<uint8_t*>(dib->pvScan0) + onDib.y * dib->lDelta + onDib.x * LONG(bytes);
  for (LONG row = rect.top; row < rect.bottom; ++row, device += surface->pitch, system += dib->lDelta)
    MemCopyBytes(toDevice ? device : system, toDevice ? system : device, rowBytes);

  if (!useCopy) DevSurfaceUnmap(surface);
  // What was written makes the copy in system memory stale, and the surface no longer counts as
  // cleared.
  if (toDevice) surface->flags &= ~(kDevCpuCopy | kDevZero);
  return TRUE;
}

void SurfReleaseResources(CDevSurface* surface) {
  DevBitmapFreeDib(surface);
  // Borrowed memory is only let go of; freeing it is up to the object that owns it.
  if (surface->flags & kDevBorrowed) {
    GpuResourceReleaseMemory(surface);
    surface->allocated = 0;
    surface->flags &= ~kDevBorrowed;
  } else {
    surface->FreeMemory();
  }
}

// ---- Copies ---------------------------------------------------------------------------------------------------------

COffscreenRing::COffscreenRing(uint32_t slotBytes)
    : slotBytes(slotBytes), memory(static_cast<uint8_t*>(DevAlloc(slotBytes * kSlots))) {}

// Looks for a slot that is unowned or whose owner's copy has become invalid, beginning at `next`.
// After a full round it takes the slot at `next` from its owner. A slot of 4096 bytes holds 32
// rows with a pitch of 128; larger bitmaps get none. The slot isn't filled here: DevSurfaceClear
// does that once the flag is set.
void OffscreenRingAssign(COffscreenRing* ring, CDevBitmap* bitmap) {
  if (!ring || !ring->memory || bitmap->pitch * bitmap->height > ring->slotBytes) return;
  uint32_t slot = ring->next;
  do {
    const CDevBitmap* owner = ring->owners[slot];
    if (!owner || !(owner->flags & kDevCpuCopy)) break;
    slot = (slot + 1) % COffscreenRing::kSlots;
  } while (slot != ring->next);
  // The old owner keeps its pointer, so `cpuCopy` may be read only while the flag is set.
  if (CDevBitmap* owner = ring->owners[slot]) owner->flags &= ~kDevCpuCopy;
  ring->owners[slot] = bitmap;
  ring->next = (slot + 1) % COffscreenRing::kSlots;
  bitmap->ringSlot = slot;
  bitmap->cpuCopy = ring->memory + slot * ring->slotBytes;
  bitmap->flags |= kDevCpuCopy;
}

// ---- Pool -----------------------------------------------------------------------------------------------------------

struct CDevBitmapPool::Cell {
  // Must stay the first member: GiveBack turns the bitmap's address into the cell's.
  alignas(CDevBitmap) uint8_t room[sizeof(CDevBitmap)];
  uint32_t isTaken;
  Cell* next;

  CDevBitmap* Bitmap() { return reinterpret_cast<CDevBitmap*>(room); }
};

// Cells are reused, but chunks go back only when the pool is destroyed.
struct CDevBitmapPool::Chunk : DevObject {
  Chunk* next;
  Cell cells[256];
};

CDevBitmapPool::~CDevBitmapPool() {
  while (Chunk* chunk = chunks_) {
    for (Cell& cell : chunk->cells) {
      if (!cell.isTaken) continue;
      // The destructor of the bitmap doesn't free the DIB, so resources are released first.
      SurfReleaseResources(cell.Bitmap());
      cell.Bitmap()->~CDevBitmap();
    }
    chunks_ = chunk->next;
    delete chunk;
  }
}

CDevBitmap* CDevBitmapPool::DevBitmapPoolTake() {
  if (!free_) {
    auto* chunk = new Chunk;
    if (!chunk) return nullptr;
    chunk->next = chunks_;
    chunks_ = chunk;
    for (Cell& cell : chunk->cells) {
      cell.next = free_;
      free_ = &cell;
    }
  }
  Cell* cell = free_;
  free_ = cell->next;
  cell->isTaken = TRUE;
  return new (cell->room) CDevBitmap;
}

// The bitmap's memory and DIB must have been released already; only the object is destroyed.
void CDevBitmapPool::GiveBack(CDevBitmap* bitmap) {
  auto* cell = reinterpret_cast<Cell*>(bitmap);
  bitmap->~CDevBitmap();
  cell->isTaken = FALSE;
  cell->next = free_;
  free_ = cell;
}

// Stops at the first picture that can't be saved. Those evicted before it stay evicted.
BOOL CDevBitmapPool::EvictAll() {
  for (Chunk* chunk = chunks_; chunk; chunk = chunk->next) {
    for (Cell& cell : chunk->cells) {
      if (!cell.isTaken || cell.Bitmap()->flags & (kDevEvicted | kDevBorrowed)) continue;
      if (!DevBitmapEvictToDib(cell.Bitmap())) return FALSE;
    }
  }
  return TRUE;
}

// ---- Entries --------------------------------------------------------------------------------------------------------

// Clients that have asked for this draw on the picture itself. It counts as cleared, so that nobody clears it.
static HBITMAP PictureFor(CPdev* pdev, SIZEL size) {
  CDevLockGuard lock(pdev);
  CDevSurface* picture = &pdev->draw2d->displayed;
  if (!pdev->enabled || !pdev->transform.active || size.cx != pdev->width || size.cy != pdev->height) return nullptr;
  picture->flags |= kDevZero;
  return HandleWithHooks(picture, size);
}

// Null makes the graphics engine keep the bitmap itself, so a refusal here costs speed and not the
// picture.
HBITMAP DDICALL DrvCreateDeviceBitmap(DHPDEV dhpdev, SIZEL sizl, ULONG iFormat) {
  CPdev* pdev = PdevOf(dhpdev);
  if (pdev->draw2d->pictureClients) [[unlikely]]
    if (HBITMAP picture = PictureFor(pdev, sizl)) return picture;
  CDevBitmap* bitmap;
  {
    // Held until the bitmap is cleared: were it evicted before that, the clear would hit the next owner's memory.
    CDevLockGuard lock(pdev);
    CDevBitmapPool& pool = pdev->draw2d->bitmaps;
    // The pool comes last in the condition, so that no other refusal leaves a cell taken.
    if (iFormat != pdev->bitmapFormat || pdev->displayHead->isFlipping || !IsWorthwhile(pdev, sizl) ||
        !(bitmap = pool.DevBitmapPoolTake()))
      return nullptr;
    if (!DevSurfaceAllocate(bitmap, pdev, &sizl, FALSE)) {
      pool.GiveBack(bitmap);
      return nullptr;
    }
    // Comes before the clear, which also zeroes the slot.
    OffscreenRingAssign(pdev->draw2d->offscreen, bitmap);
    DevSurfaceClear(bitmap);
  }
  return HandleWithHooks(bitmap, sizl);
}

HBITMAP DevBitmapOver(CPdev* pdev, CGpuResource* image) {
  DevLockExpect(pdev->adapter);
  const SurfaceLayout& layout = image->request.layout;
  const SIZEL size = {static_cast<LONG>(layout.Width()), static_cast<LONG>(layout.Height())};
  if (!image->block || !IsWorthwhile(pdev, size)) return nullptr;
  // An image in the desktop's memory gets the desktop's own surface, so that no second surface
  // describes the same pixels.
  for (CDevSurface* desktop : {&pdev->draw2d->primary, &pdev->draw2d->displayed})
    if (desktop->block == image->block) return HandleWithHooks(desktop, size);

  CDevBitmap* bitmap = pdev->draw2d->bitmaps.DevBitmapPoolTake();
  if (!bitmap) return nullptr;
  if (DevSurfaceAttachAllocation(bitmap, pdev, image, layout, FALSE, FALSE)) return HandleWithHooks(bitmap, size);
  pdev->draw2d->bitmaps.GiveBack(bitmap);
  return nullptr;
}

void DDICALL DrvDeleteDeviceBitmap(DHSURF dhsurf) {
  auto* surface = reinterpret_cast<CDevSurface*>(dhsurf);
  if (surface->flags & kDevDisplay) return;
  auto* bitmap = static_cast<CDevBitmap*>(surface);
  Device2d* device = bitmap->pdev->draw2d;
  CDevLockGuard lock(bitmap->pdev);
  // The slot may have passed to another bitmap meanwhile. If it is still this one's, it must be
  // given up, or OffscreenRingAssign would reach into a cell that has been given back.
  if (bitmap->cpuCopy && device->offscreen->owners[bitmap->ringSlot] == bitmap)
    device->offscreen->owners[bitmap->ringSlot] = nullptr;
  SurfReleaseResources(bitmap);
  device->bitmaps.GiveBack(bitmap);
}
