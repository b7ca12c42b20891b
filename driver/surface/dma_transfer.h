// What the ways of transferring pixels share: the engine's limits, and how transfers are cut into pieces.
#pragma once

#include <initializer_list>

#include "driver/core/geometry.h"
#include "driver/surface/transfer.h"
#include "platform/board.h"

// The engine's coordinates lie below.
inline constexpr LONG kEngineSide = kEngineReach + 1;
// Larger surfaces are seen through windows that begin at multiples of that. The next so many pixels are in reach.
inline constexpr LONG kWindowStep = 2048;

// How many columns and rows of a tiled texture the 3D engine reaches from its address on. Where rows are longer, it
// reaches half as many of them. Sides of textures are below the limit.
inline constexpr LONG kTextureReach = 2048, kTextureSideLimit = 4096;
// Copies within a surface ask much of the memory. The engine's clock leaves it more room when they are large.
inline constexpr int32_t kLargeCopy = 250000;  // pixels
inline constexpr uint32_t kClockForLargeCopies = 0x3FFF9084;

constexpr uint32_t PackXY16(int32_t x, int32_t y) {
  return static_cast<uint32_t>(y) << 16 | (static_cast<uint32_t>(x) & 0xFFFF);
}
constexpr RECTL RectAt(int32_t x, int32_t y, int32_t width, int32_t height) { return {x, y, x + width, y + height}; }
constexpr RECTL RectMoved(const RECTL& r, int32_t dx, int32_t dy) {
  return {r.left + dx, r.top + dy, r.right + dx, r.bottom + dy};
}

// Bits of a pixel that are compared with a colour key.
inline uint32_t ColourKeyMask(const CFormatDesc* format) {
  if (format->bitsPerPixel <= 16) return 0xFFFFFFFF;
  return format->id == Format::A2R10G10B10 ? 0x3FFFFFFF : 0xFFFFFF;
}

// Whether a surface has all pixels of a rectangle. Its padding counts, too: the memory goes on behind the edges, up to
// the next whole tile.
enum class TransferBy { Engine, Cpu };
BOOL SurfaceHoldsWithPadding(const CSurface* surface, LONG x, LONG y, LONG width, LONG height, TransferBy by);
inline BOOL SurfaceHolds(const CSurface* surface, LONG x, LONG y, LONG width, LONG height, TransferBy by) {
  // Most rectangles keep to the pixels, and the engine reaches all of those.
  const bool isInside = by == TransferBy::Engine && (x | y | width | height) >= 0 &&
                        static_cast<uint32_t>(x) + static_cast<uint32_t>(width) <= surface->width &&
                        static_cast<uint32_t>(y) + static_cast<uint32_t>(height) <= surface->height;
  return isInside || SurfaceHoldsWithPadding(surface, x, y, width, height, by);
}
inline BOOL SurfaceHolds(const CSurface* surface, const RECTL& r, TransferBy by) {
  return SurfaceHolds(surface, r.left, r.top, RectWidth(r), RectHeight(r), by);
}
inline BOOL SurfacesHold(const CSurface* destination, const CSurface* source, const SurfaceCopyRequest& copy,
                         TransferBy by) {
  const RECTL &to = copy.destination, &from = copy.source;
  return SurfaceHolds(destination, to, by) &&
         SurfaceHolds(source, from.left, from.top, RectWidth(to), RectHeight(to), by);
}

// Also a surface and a view of it, as long as both begin at the same pixel. Parts of the two may overlap.
BOOL SurfacesCoincide(const CSurface* a, const CSurface* b);  // in their common memory
inline BOOL SurfacesAreOne(const CSurface* a, const CSurface* b) {
  return a == b || (a->block == b->block && SurfacesCoincide(a, b));
}

// After a copy by the processor: puts a fence behind it, so that whoever waits for the memory waits for the copy, too.
void FenceCpuUse(CSurface* surface, CSurface* other);

// While a surface is brought up to date or its memory rewritten, the transfers that do so start no other sync.
class CSyncing {
 public:
  explicit CSyncing(CSurface* surface) : surface_(surface), before_(SurfaceIsSyncing(surface)) {
    SurfaceSetSyncing(surface, 1);
  }
  ~CSyncing() { SurfaceSetSyncing(surface_, before_); }
  CSyncing(const CSyncing&) = delete;
  CSyncing& operator=(const CSyncing&) = delete;

 private:
  CSurface* surface_;
  BOOL before_;
};

// While this lives, a surface is written in pieces, and nobody passes on what is only half there.
class CWritingInPieces {
 public:
  explicit CWritingInPieces(CSurface* surface) : surface_(SurfaceSyncSuppressed(surface) ? nullptr : surface) {
    if (surface_) SurfaceSyncAndSuppress(surface_);
  }
  ~CWritingInPieces() {
    if (surface_) SurfaceUnsuppressMarkWritten(surface_);
  }
  CWritingInPieces(const CWritingInPieces&) = delete;
  CWritingInPieces& operator=(const CWritingInPieces&) = delete;

 private:
  CSurface* surface_;
};

// Cuts one axis of a copy into pieces, none of which crosses a multiple of `unit`, neither in the source nor in the
// destination. Copies within a surface run backwards where they would overwrite what is still to be read.
struct AxisPiece { int32_t source, destination, length; };
class CAxisWalk {
 public:
  CAxisWalk(int32_t source, int32_t destination, int32_t length, int32_t unit, bool isBackward)
      : source_(source), destination_(destination), rest_(length), unit_(unit), isBackward_(isBackward) {}

  bool Next(AxisPiece* piece) {
    if (rest_ <= 0) return false;
    int32_t length = rest_;
    for (int32_t start : {source_, destination_}) {
      const int32_t room = isBackward_ ? (start + rest_ - 1) % unit_ + 1 : unit_ - start % unit_;
      if (length > room) length = room;
    }
    rest_ -= length;
    const int32_t before = isBackward_ ? rest_ : 0;
    *piece = {source_ + before, destination_ + before, length};
    if (!isBackward_) {
      source_ += length;
      destination_ += length;
    }
    return true;
  }

 private:
  int32_t source_, destination_, rest_;
  int32_t unit_;
  bool isBackward_;
};
