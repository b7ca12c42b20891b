// Greys of ten bits: the desktop's pixels hold eight, but the picture that shows it may have them all.
#include "driver/core/geometry.h"
#include "driver/ddvideo/commands/component_blits.h"
#include "driver/ddvideo/overlay/unit_overlay.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/primary.h"
#include "driver/display/head_luts.h"
#include "driver/display/palette.h"
#include "driver/draw2d/device2d.h"

namespace {

// Pixels that the processor reads. Bytes count as the upper ones of words.
class CGreys {
 public:
  // Members are initialised in the order of their declaration: offset_ has to stand before at_, or
  // its 0 would overwrite what the lock stored there.
  explicit CGreys(CSurface* surface)
      : surface_(surface), at_(SurfaceLock(surface, kLockRead, &offset_)), pitch_(SurfaceGetPitch(surface)),
        isWide_(surface->bitsPerPixel == 16) {}
  ~CGreys() { SurfaceUnlock(surface_); }
  // A copy would unlock the surface a second time.
  CGreys(const CGreys&) = delete;
  CGreys& operator=(const CGreys&) = delete;

  explicit operator bool() const { return at_ != nullptr; }
  uint32_t At(LONG x, LONG y) const {
    const uint8_t* row = at_ + static_cast<uint32_t>(y) * pitch_;
    // The factor repeats the byte, so that the range is kept: 0x80 becomes 0x8080, and 0xFF
    // becomes 0xFFFF.
    return isWide_ ? reinterpret_cast<const uint16_t*>(row)[x] : row[x] * 0x101u;
  }

 private:
  CSurface* surface_;
  uint32_t offset_ = 0;
  const uint8_t* at_;
  uint32_t pitch_;
  bool isWide_;
};

// As the picture has them, through the output's ramps.
BOOL Deepen(CSurface* copy, CSurface* source, CSurface* palette, const RECTL& from, bool isGrey,
            const GammaRamp1024* ramps) {
  constexpr uint32_t kEntries = 256;
  uint16_t levels[kEntries];
  if (palette) {
    const CGreys entries(palette);
    if (!entries) return FALSE;
    // Entries lie side by side in the first row, and are widened to 16 bits if they are bytes.
    for (uint32_t i = 0; i < kEntries; ++i) levels[i] = static_cast<uint16_t>(entries.At(static_cast<LONG>(i), 0));
  }
  const CGreys greys(source);
  uint32_t offset;
  // The copy is locked only if the source could be, and the unlock below depends on the same
  // condition.
  uint8_t* to = greys ? SurfaceLock(copy, kLockWrite, &offset) : nullptr;
  const uint32_t pitch = SurfaceGetPitch(copy);
  for (LONG y = from.top; to && y < from.bottom; ++y, to += pitch)
    for (LONG x = from.left; x < from.right; ++x) {
      const uint32_t grey = greys.At(x, y);
      // The upper byte is the palette's index, also for pictures of bytes: 0x37 was read as 0x3737
      // and gives 0x37 again. The shift by 6 leaves ten bits, so 0xFFFF becomes 1023. The copy
      // starts at the area's corner, hence the subtraction.
      reinterpret_cast<uint32_t*>(to)[x - from.left] =
          DeepGrey((palette ? levels[grey >> 8] : grey) >> 6, isGrey, ramps);
    }
  if (greys) SurfaceUnlock(copy);
  return to != nullptr;
}

}  // namespace

BOOL DeepGreysShow(CPdev* pdev, const ComponentBlit& blit, CSurface* palette, uint32_t quarterTurns) {
  const C2dRenderContext& shown = pdev->transform;
  CDevSurface* displayed = &pdev->draw2d->displayed;
  // Nothing is left to do for other targets, or if the desktop is shown without deep or grey
  // levels, and that counts as success.
  if (!shown.active || !(shown.flags & (kTransformDeep | kTransformGrey)) ||
      !(blit.target->surfaceFlags & kSurfaceShowsDesktop))
    return TRUE;
  const uint32_t turns = shown.flags & kTransformQuarter         ? 1
                         : shown.flags & kTransformHalf          ? 2
                         : shown.flags & kTransformThreeQuarters ? 3
                                                                 : 0;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.format = FindFormatById(pdev->adapter->formats, Format::A2R10G10B10);
  request.column = kColumnOverlay;
  request.width = static_cast<uint32_t>(RectWidth(blit.from));
  request.height = static_cast<uint32_t>(RectHeight(blit.from));
  CSurface* picture = DdSurfaceOver(pdev, displayed, request.format, ShownSize(pdev));
  CSurface* copy = picture ? SurfaceCreate(pdev, &request) : nullptr;
  if (picture) picture->surfaceFlags = 0;  // the desktop has them already, as far as it can

  // Lives until the function returns, and so spans all passes of the loop.
  const CPointerAway pointer(pdev, blit.target, blit.source, &blit.drawn, &blit.from);
  HeadRegion region = {};
  region.rect = blit.drawn;
  // With tables, each region is drawn with its own ramps, and the copy is filled anew for it.
  // Without them the loop runs once, for the whole drawn area and with no ramps.
  const bool hasTables = pdev->headLuts && pdev->headLuts->valid;
  BOOL isDone = copy != nullptr, hasMore = FALSE;
  if (hasTables && !HeadRegionBegin(pdev->headLuts, &blit.drawn, nullptr)) isDone = FALSE;
  while (isDone) {
    if (hasTables) hasMore = HeadRegionNext(pdev->headLuts, &region);
    isDone = Deepen(copy, blit.source, palette, blit.from, shown.flags & kTransformGrey, region.ramps);
    Blt3dDesc draw;
    draw.source = {0, 0, RectWidth(blit.from), RectHeight(blit.from)};
    draw.destination = blit.to;
    draw.drawn = region.rect;
    // Both rectangles are the desktop's and have to be moved in the same way to fit the picture.
    for (RECTL* r : {&draw.destination, &draw.drawn})
      if (shown.flags & kTransformMoves) Transform2dRect(shown, r, nullptr, FALSE);
    // Turns of the blit and of the desktop add up, modulo a full circle: 3 + 2 gives 1.
    draw.rotation = (quarterTurns + turns) & 3;
    isDone = isDone && SurfaceBlt3d(picture, copy, &draw);
    // Leaves with the result of the last region; a failure in an earlier one has ended the loop
    // already.
    if (!hasMore) break;
  }
  delete copy;
  delete picture;
  return isDone;
}
