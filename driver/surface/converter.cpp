/*
 * Lets the CPU see a surface whose rows follow each other without gaps, by rewriting its memory in
 * place and later back. ConverterLock has Convert carry the image by way of the device's scratch
 * surface, gives the aperture view a matching layout with DescribeWindow, and then asks for the
 * address. ConverterUnlock undoes both steps when the count in lockActive falls to zero, so locks
 * and unlocks have to pair. The board's engine does the copying in both directions.
 */
#include "driver/surface/converter.h"

#include "driver/core/device_lock.h"
#include "driver/memory/slots.h"
#include "driver/surface/dma_transfer.h"
#include "driver/surface/scratch_surface.h"

namespace {

constexpr LONG kStripWidth = 2048;

// The surface as the engine sees its memory while the rows follow each other: strips of a width that it can handle.
class CAsStrips {
 public:
  // Replaces the engine's layout until the destructor puts it back: 1024 x 768 pixels become 384
  // rows of 2048. layout_ is a reference and has to be declared ahead of before_, which is copied
  // through it.
  explicit CAsStrips(CSurface* surface) : layout_(surface->layouts[kUsageEngine2d]), before_(layout_) {
    const uint32_t pixels = surface->width * surface->height;
    LayoutSetWidthFormat(&layout_, kStripWidth, Tiling::Linear, layout_.Format(), 0);
    LayoutSetHeightDepth(&layout_, (pixels + kStripWidth - 1) / kStripWidth, 1);
  }
  ~CAsStrips() { layout_ = before_; }
  CAsStrips(const CAsStrips&) = delete;
  CAsStrips& operator=(const CAsStrips&) = delete;

 private:
  SurfaceLayout& layout_;
  SurfaceLayout before_;
};

// Between the rows of the scratch image and the strips, where a row begins right behind the one before.
BOOL StripRefold(CSurface* surface, CSurface* scratch, bool toStrips) {
  const CAsStrips strips(surface);
  CSurface *to = toStrips ? surface : scratch, *from = toStrips ? scratch : surface;
  const auto width = static_cast<LONG>(surface->width), height = static_cast<LONG>(surface->height);
  bool isFirst = true;
  BOOL isDone = TRUE;
  for (LONG row = 0; isDone && row < height; ++row) {
    for (LONG x = 0, length; isDone && x < width; x += length) {
      // Pixels are counted across the rows, and a piece ends where its row or its strip does. With
      // a width of 1000, row 2 starts at pixel 2000: 48 pixels fill up strip 0, then 952 go to
      // column 0 of strip 1.
      const LONG at = row * width + x, column = at % kStripWidth;
      length = width - x < kStripWidth - column ? width - x : kStripWidth - column;
      const RECTL inImage = RectAt(x, row, length, 1), inStrips = RectAt(column, at / kStripWidth, length, 1);
      SurfaceCopyRequest copy;
      copy.source = toStrips ? inImage : inStrips;
      copy.destination = toStrips ? inStrips : inImage;
      const bool isLast = row == height - 1 && x + length == width;
      // The fence behind the last piece stands for the earlier ones too.
      if (!isLast) copy.flags = SurfaceCopyRequest::NoFence;
      // The first copy sets the engine up for all.
      if (isFirst) {
        isDone = SurfaceDmaCopy(to, from, &copy) != 0;
        to->stripsSetUp = 1;
      } else {
        StripBlit(to, from, &copy);
      }
      isFirst = false;
    }
  }
  to->stripsSetUp = 0;
  return isDone;
}

BOOL CopyImage(CSurface* to, CSurface* from, const CSurface* size) {
  SurfaceCopyRequest copy;
  copy.source = copy.destination = RectAt(0, 0, size->width, size->height);
  return SurfaceDmaCopy(to, from, &copy) != 0;
}

// The window shows memory as it lies when its rows are powers of two. Narrow ones don't lead out of the surface.
void DescribeWindow(CSurface* surface, bool isConverted) {
  ApertureView* view = GpuResourceAperture(surface);
  if (!view) return;
  if (view->region) ApertureUnbind(view->slots, view);
  SurfaceLayout& layout = view->layout;
  const uint32_t placement = layout.placement;
  layout = surface->layouts[kUsageMemory];
  layout.placement = placement;
  if (!isConverted) return;
  constexpr uint32_t kMostRows = 0x3FFF;
  const uint32_t pixels = surface->width * surface->height;
  // The width doubles until the rows fit. With a unit of 64, 2048 x 1024 pixels would take 32768
  // rows, and at 128 still 16384, so the width becomes 256 with 8192 rows.
  uint32_t width = SurfaceAlignUnit();
  while ((pixels + width - 1) / width > kMostRows) width *= 2;
  LayoutSetWidthFormat(&layout, width, Tiling::Linear, layout.Format(), 0);
  LayoutSetHeightDepth(&layout, (pixels + width - 1) / width, 1);
}

BOOL Convert(CSurface* surface, bool toStrips) {
  CSurface* scratch = ScratchSurfaceEnsure(&surface->pdev->ddSurfaces->scratch, surface);
  if (!scratch) return FALSE;
  const CSyncing syncing(surface);
  // Refolding in place would overwrite rows that are still to be read, hence the scratch image.
  // The second copy runs only when the first has succeeded.
  return toStrips ? CopyImage(scratch, surface, surface) && StripRefold(surface, scratch, true)
                  : StripRefold(surface, scratch, false) && CopyImage(surface, scratch, surface);
}

bool CanConvert(const CSurface* surface) {
  return surface->location == kLocationTiles && !surface->planar.attached && !surface->isLevel &&
         surface->width < kEngineSide && surface->height < kEngineSide && surface->depth <= 1;
}

}  // namespace

uint8_t* ConverterLock(CSurfaceConverter* converter, CSurface* surface, uint32_t* apertureOffset) {
  DevLockExpect(surface->pdev->adapter);
  if (!converter->lockActive) {
    if (!CanConvert(surface)) return nullptr;
    SurfaceSync(surface);
    if (!Convert(surface, true)) return nullptr;
    DescribeWindow(surface, true);
  }
  uint8_t* address = SurfaceGetAddress(surface, apertureOffset, 1, kViewAccessBoth);
  if (address) {
    // Counted only when there is an address, so a caller that got null must not unlock.
    ++converter->lockActive;
  } else if (!converter->lockActive) {
    Convert(surface, false);
    DescribeWindow(surface, false);
  }
  return address;
}

void ConverterUnlock(CSurfaceConverter* converter, CSurface* surface) {
  DevSurfaceUnmap(surface);
  // Other locks still rely on the converted rows.
  if (--converter->lockActive) return;
  DescribeWindow(surface, false);
  Convert(surface, false);
}
