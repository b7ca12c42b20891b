#include "driver/memory/window_copy.h"

#include "driver/chip/registers.h"
#include "driver/memory/engine_work.h"
#include "driver/memory/vidmem_layout.h"

namespace {

constexpr uint32_t kTileWidth = 32;

// The rows of an image as a window shows them. An element is a pixel, or a block of 4 x 4 texels.
struct WindowRows {
  explicit WindowRows(const SurfaceLayout& layout) {
    const uint32_t side = layout.Kind() == Tiling::Blocks ? 4 : 1;
    const uint32_t bits = SurfaceBitsPerPixel(layout);
    const uint32_t pitch = SurfacePitch(layout);
    elementBytes = side == 4 ? 2 * bits : bits / 8;
    rowPitch = side * pitch;
    rowBytes = (layout.Width() + side - 1) / side * elementBytes;
    if (rowBytes > rowPitch) rowBytes = rowPitch;  // the rest of a very wide image shows in no window
    rows = (layout.Height() + side - 1) / side;
    slices = layout.Depth() ? layout.Depth() : 1;
    slicePitch = pitch * NextPow2(AlignUp(layout.Height(), SurfaceHeightAlignment(layout)));
  }

  uint32_t elementBytes, rowPitch, rowBytes, rows, slices, slicePitch;
};

bool IsPlain(const SurfaceLayout& layout) { return layout.Kind() == Tiling::Buffer || layout.Kind() == Tiling::Linear; }

uint32_t PlainBytes(const SurfaceLayout& layout) {
  return layout.Kind() == Tiling::Buffer ? layout.linearBytes : SurfaceFootprint(layout);
}

// The window of the default view, moved from one piece of an image to the next.
class MovingWindow {
 public:
  MovingWindow(CDescriptorSlots* slots, const SurfaceLayout& piece)
      : slots_(slots), view_(slots->defaultView), old_(view_->layout) {
    view_->layout = piece;
    DescriptorSlotWrite(slots_, view_->slot);
  }
  ~MovingWindow() {
    view_->layout = old_;
    DescriptorSlotWrite(slots_, view_->slot);
  }
  MovingWindow(const MovingWindow&) = delete;
  MovingWindow& operator=(const MovingWindow&) = delete;

  uint8_t* MoveTo(uint32_t placement) {
    RegWrite(slots_->adapter, kMmioSlots + 16 * view_->slot + 4, placement);
    return view_->region->cpuAddress;
  }
  uint32_t Bytes() const { return view_->region->size; }

 private:
  CDescriptorSlots* slots_;
  ApertureView* view_;
  SurfaceLayout old_;
};

void CopyPiece(uint8_t* window, uint8_t* linear, uint32_t bytes, CopyDirection direction) {
  if (direction == CopyDirection::FromImage) MemCopyBytes(linear, window, bytes);
  else MemCopyBytes(window, linear, bytes);
}

BOOL ApertureCopyLinear(CDescriptorSlots* slots, uint8_t* linear, const SurfaceLayout& layout,
                        CopyDirection direction) {
  SurfaceLayout piece = layout;
  LayoutSetWidthFormat(&piece, 1, Tiling::Buffer, 0, 0);
  MovingWindow window(slots, piece);
  const uint32_t bytes = PlainBytes(layout);
  for (uint32_t at = 0, step; at < bytes; at += step) {
    step = bytes - at < window.Bytes() ? bytes - at : window.Bytes();
    CopyPiece(window.MoveTo(layout.placement + at), linear + at, step, direction);
  }
  return TRUE;
}

// How an image is cut into tiles of 32 columns that lie one behind the other.
struct TileOrder {
  uint32_t columns, depth;
  uint32_t unitRows;    // rows of one piece of memory
  uint32_t indexRows;   // rows that share a number; twice as many when two pieces lie side by side
  bool isPaired;
  uint32_t unitShift;   // log2 of a piece's bytes

  uint32_t Offset(uint32_t column, uint32_t y, uint32_t slice) const {
    uint32_t row = y / indexRows;
    uint32_t swapSlice = depth % 2 == 0 ? (column ^ row) & 1 : 0;
    uint32_t swapColumn = columns % 2 == 0 ? row & 1 : 0;
    uint32_t index = (swapSlice ^ slice) + ((column ^ swapColumn) + row * columns) * depth;
    if (isPaired) index = 2 * index + ((y / unitRows ^ slice >> 1) & 1);
    return index << unitShift;
  }
};

BOOL CopyTiles(CDescriptorSlots* slots, uint8_t* linear, const SurfaceLayout& layout, const TileOrder& order,
               CopyDirection direction) {
  const WindowRows image(layout);
  SurfaceLayout piece = layout;
  piece.widthFormat = (layout.widthFormat & ~0x3FFFu) | kTileWidth;
  LayoutSetHeightDepth(&piece, order.unitRows, 1);
  const WindowRows tile(piece);
  MovingWindow window(slots, piece);

  for (uint32_t slice = 0; slice < image.slices; ++slice) {
    for (uint32_t row = 0; row < image.rows; row += tile.rows) {
      uint32_t rows = image.rows - row < tile.rows ? image.rows - row : tile.rows;
      for (uint32_t column = 0; column * tile.rowBytes < image.rowBytes; ++column) {
        uint32_t x = column * tile.rowBytes;
        uint32_t bytes = image.rowBytes - x < tile.rowBytes ? image.rowBytes - x : tile.rowBytes;
        uint8_t* from = window.MoveTo(layout.placement + order.Offset(column, row / tile.rows * order.unitRows, slice));
        uint8_t* to = linear + slice * image.slicePitch + row * image.rowPitch + x;
        for (uint32_t i = 0; i < rows; ++i)
          CopyPiece(from + i * tile.rowPitch, to + i * image.rowPitch, bytes, direction);
      }
    }
  }
  return TRUE;
}

uint32_t TileColumns(const SurfaceLayout& layout) { return AlignUp(layout.Width(), kTileWidth) / kTileWidth; }
uint32_t Slices(const SurfaceLayout& layout) { return layout.Depth() ? layout.Depth() : 1; }

BOOL ApertureCopyTiled(CDescriptorSlots* slots, uint8_t* linear, const SurfaceLayout& layout,
                       CopyDirection direction) {
  const uint32_t bits = SurfaceBitsPerPixel(layout);
  if (bits != 8 && bits != 16 && bits != 32) return FALSE;
  const uint32_t rows = layout.IsLaterChip() ? 16 : 32;
  const uint32_t shift = __builtin_ctz(rows * kTileWidth * bits / 8);
  return CopyTiles(slots, linear, layout, {TileColumns(layout), Slices(layout), rows, rows, false, shift}, direction);
}

// Early chips lay two pieces side by side where an image is high enough.
BOOL CopyTextureTiles(CDescriptorSlots* slots, uint8_t* linear, const SurfaceLayout& layout, uint32_t rows,
                      uint32_t shift, CopyDirection direction) {
  const bool isPaired = !layout.IsLaterChip() && layout.Height() > rows;
  const uint32_t indexRows = layout.IsLaterChip() ? rows : 2 * rows;
  return CopyTiles(slots, linear, layout, {TileColumns(layout), Slices(layout), rows, indexRows, isPaired, shift},
                   direction);
}

BOOL ApertureCopyKind4(CDescriptorSlots* slots, uint8_t* linear, const SurfaceLayout& layout,
                       CopyDirection direction) {
  const uint32_t bits = SurfaceBitsPerPixel(layout);
  if (bits != 8 && bits != 16 && bits != 32) return FALSE;
  // On early chips the pieces of wide texels have half the rows.
  const uint32_t rows = bits == 32 && !layout.IsLaterChip() ? 16 : 32;
  const uint32_t shift = __builtin_ctz(rows * kTileWidth * bits / 8);
  return CopyTextureTiles(slots, linear, layout, rows, shift, direction);
}

BOOL ApertureCopyKind5(CDescriptorSlots* slots, uint8_t* linear, const SurfaceLayout& layout,
                       CopyDirection direction) {
  constexpr uint32_t kSmallBlocks = 0x08;  // format of blocks of 8 bytes
  return CopyTextureTiles(slots, linear, layout, 32, layout.Format() == kSmallBlocks ? 9 : 10, direction);
}

// Until the engine has done everything that it was given, and the windows show it.
void SettleMemory(CAdapter* adapter) {
  if (adapter->firstPdev && FenceRing(adapter)) AwaitAllWork(adapter);
  RegWrite(adapter, kMmioWindowSync, 1);
}

// Copies between the image and its copy: through a window of its own when the default view's place is enough for one.
BOOL CopyImage(CDescriptorSlots* slots, ApertureView* view, uint8_t* linear, CopyDirection direction) {
  ApertureUnbind(slots, slots->defaultView);
  const uint32_t viewMode = view->viewMode;
  view->viewMode = 0;  // this bind must not stage in its turn
  BOOL isBound = ApertureBind(slots, view);
  view->viewMode = viewMode;
  if (isBound) {
    uint8_t* window = view->region->cpuAddress;
    if (direction == CopyDirection::FromImage) ApertureCopyRows(linear, window, view->layout);
    else ApertureCopyRows(window, linear, view->layout);
    ApertureUnbind(slots, view);
  }
  BOOL hasDefault = ApertureBind(slots, slots->defaultView);
  return isBound || (hasDefault && ApertureCopyByTiling(slots, linear, view->layout, direction));
}

// The smallest levels of a texture lie in one image, and each has a view of its own.
bool MayBeShared(const SurfaceLayout& layout) {
  constexpr uint32_t kLevelRows = 16;
  return !IsPlain(layout) && layout.Width() <= kTileWidth && layout.Height() <= kLevelRows;
}

// Behind the copy of such an image lies what it was at first, and room for what the image has become since. Nobody has
// written where the copy is still the same.
void TakeOthersPixels(CDescriptorSlots* slots, ApertureView* view, uint8_t* copy) {
  const uint32_t bytes = SurfaceFootprint(view->layout);
  uint8_t *first = copy + bytes, *now = first + bytes;
  RegWrite(slots->adapter, kMmioWindowSync, 1);
  if (!CopyImage(slots, view, now, CopyDirection::FromImage)) return;
  for (uint32_t i = 0; i < bytes; ++i)
    if (copy[i] == first[i]) copy[i] = now[i];
}

}  // namespace

CVidMemBlock* ApertureStageLinear(CDescriptorSlots* slots, ApertureView* view) {
  const uint32_t bytes = SurfaceFootprint(view->layout);
  const bool isShared = MayBeShared(view->layout);
  CVidMemBlock* copy = slots->stagingHeap->HeapAllocateSimple(isShared ? 3 * bytes : bytes, 1);
  if (!copy || view->flags & kViewWriteOnly) return copy;
  SettleMemory(slots->adapter);
  if (CopyImage(slots, view, copy->cpuAddress, CopyDirection::FromImage)) {
    if (isShared) MemCopyBytes(copy->cpuAddress + bytes, copy->cpuAddress, bytes);
    return copy;
  }
  copy->Release();
  return nullptr;
}

void ApertureUnstage(CDescriptorSlots* slots, ApertureView* view) {
  CVidMemBlock* copy = view->region;
  // The view has to be free for a window.
  view->region = nullptr;
  view->slot = ApertureView::kUnbound;
  view->unlocked = 1;
  if (!(view->flags & kViewReadOnly)) {
    if (MayBeShared(view->layout) && !(view->flags & kViewWriteOnly)) TakeOthersPixels(slots, view, copy->cpuAddress);
    CopyImage(slots, view, copy->cpuAddress, CopyDirection::ToImage);
  }
  copy->Release();
}

BOOL ApertureCopyByTiling(CDescriptorSlots* slots, uint8_t* linear, const SurfaceLayout& layout,
                          CopyDirection direction) {
  switch (layout.Kind()) {
    case Tiling::Buffer:
    case Tiling::Linear: return ApertureCopyLinear(slots, linear, layout, direction);
    case Tiling::Source:
    case Tiling::Target: return ApertureCopyTiled(slots, linear, layout, direction);
    case Tiling::Texture: return ApertureCopyKind4(slots, linear, layout, direction);
    case Tiling::Blocks: return ApertureCopyKind5(slots, linear, layout, direction);
  }
  return FALSE;
}

void ApertureCopyRows(uint8_t* to, const uint8_t* from, const SurfaceLayout& layout) {
  if (IsPlain(layout)) {
    MemCopyBytes(to, from, PlainBytes(layout));
    return;
  }
  const WindowRows image(layout);
  for (uint32_t slice = 0; slice < image.slices; ++slice) {
    for (uint32_t row = 0; row < image.rows; ++row) {
      uint32_t at = slice * image.slicePitch + row * image.rowPitch;
      MemCopyBytes(to + at, from + at, image.rowBytes);
    }
  }
}
