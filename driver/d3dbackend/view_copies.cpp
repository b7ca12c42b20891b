// Copies that the commands of Direct3D programs ask for.
#include "driver/core/geometry.h"
#include "driver/d3dbackend/surface_view.h"
#include "driver/surface/textures.h"
#include "driver/surface/transfer.h"

namespace {

template <class T>
constexpr T Smaller(T a, T b) { return b < a ? b : a; }
template <class T>
constexpr T Larger(T a, T b) { return a < b ? b : a; }

// One image: a surface, or memory of the program's.
struct Image {
  // An empty Image has width 0, which is how ImageOf and FindLevel say that there is none.
  explicit operator bool() const { return width != 0; }
  bool HasSize(const Image& other) const {
    return width == other.width && height == other.height && depth == other.depth;
  }

  CSurface* surface = nullptr;
  const CSurfaceView* view = nullptr;
  const CFormatDesc* format = nullptr;
  uint32_t width = 0, height = 0, depth = 0;
};

Image ImageOf(CSurface* surface) {
  if (!surface) return {};
  return {surface, nullptr, surface->format, surface->width, surface->height, surface->depth};
}
Image ImageOf(const CSurfaceView* view) {
  // Memory can be copied only when its format is known, so a view without one counts as no image.
  if (!view || !view->memory || !view->format) return {};
  return {nullptr, view, view->format, view->width, view->height, view->depth};
}

// Levels are counted from the view's own.
Image FindLevel(const CSurfaceView* view, uint32_t level) {
  constexpr uint32_t kNoLevel = CMipGroup::kSizeClasses;
  // Also keeps the sums below small, whatever level the program asks for.
  if (level > kNoLevel) return {};
  if (CSurface* surface = view->surface) {
    const CMipCubeTexture* texture = surface->container;
    if (!texture || !level) return level ? Image{} : ImageOf(surface);
    // Turns a level of the view into one of the whole chain. With highest 8, a surface of size
    // class 6 is level 2 of the chain, so level 1 of the view is 8 - 6 + 1 = 3.
    return ImageOf(GetChainSurface(texture, texture->highest - SizeClassOf(surface) + level, surface->face));
  }
  const CMipGroup* group = view->levels;
  if (!group || !level) return level ? Image{} : ImageOf(view);
  // The same count for images in memory, where the view itself may be a smaller level of its
  // group.
  const uint32_t own = group->highest - Log2MaxDim(view->width, view->height, view->depth);
  return ImageOf(MipGroupFind(group, own + level, view->face));
}

// ---- One image to another -------------------------------------------------------------------------------------------

// A stretch of one axis, in both images. What lies outside of either is cut off on both sides.
struct Span {
  // Both starts move by the same amount, so pixels keep their partners. From -2 to 3 with length
  // 10, source size 16 and size 8: before is 2, which gives from 0, to 5 and length 3. The length
  // may end up 0 or negative, and callers have to test it.
  void Clip(uint32_t sourceSize, uint32_t size) {
    const int64_t before = Larger<int64_t>(0, Larger(-from, -to));
    from += before;
    to += before;
    length = Smaller(length - before, Smaller(sourceSize - from, size - to));
  }

  // 64 bits, so that negating, adding or subtracting LONG coordinates of a program can't overflow
  // before they are clipped.
  int64_t from, to, length;
};
struct Box { Span x, y, z; };

LONG Word(int64_t value) { return static_cast<LONG>(value); }
RECTL RectOf(int64_t x, int64_t y, const Box& box) {
  return {Word(x), Word(y), Word(x + box.x.length), Word(y + box.y.length)};
}

// Somebody may have drawn into the larger companion.
void BringBack(CSurface* surface) { SurfaceShadowRestore(&surface->shadowPair, nullptr); }

uint32_t Move(CSurface* surface, const CSurfaceView& client, const Box& box, uint32_t isDownload) {
  // The transfer doesn't convert, so both sides need the same pixel size and format class.
  if (surface->format->bitsPerPixel != client.format->bitsPerPixel ||
      surface->format->formatClass != client.format->formatClass)
    return FALSE;
  SurfaceUploadRequest request;
  request.clientPitch = client.pitch;
  request.clientRows = client.height;
  request.clientSlicePitch = client.slicePitch;
  request.clientFormat = client.format->id;
  request.source = RectOf(box.x.from, box.y.from, box);
  request.destination = {Word(box.x.to), Word(box.y.to)};
  request.download = isDownload;
  // The box names source and destination, but the request needs surface and client. In a download
  // the surface is the source, so the two ends change places.
  const int64_t front = isDownload ? box.z.from : box.z.to, clientFront = isDownload ? box.z.to : box.z.from;
  // The client's first slice is reached through the address, while rows and columns stay in the
  // rectangle.
  request.clientAddress = client.memory + static_cast<uint32_t>(clientFront) * client.slicePitch;
  if (surface->depth > 1) {
    request.flags = SurfaceUploadRequest::Box;
    request.front = static_cast<uint32_t>(front);
    // The end is exclusive: front 2 and length 3 give back 5.
    request.back = static_cast<uint32_t>(front + box.z.length);
  }
  return SurfaceUpload(surface, request);
}

bool IsOtherPixel(const CFormatDesc& to, const CFormatDesc& from) {
  // Pixels without alpha are opaque, whatever lies in its place.
  const bool needsAlpha = to.formatClass == kFormatRgb && to.masks.alpha && !from.masks.alpha;
  // Copying from a format with unused bits to one with alpha at the same place would bring those
  // bits along as alpha, so equal pixel sizes aren't enough for a plain copy.
  return needsAlpha || DdBltNeedsStretchPath(to, from) || DdBltNeedsConversion(to, from);
}

// 0: there is no way, or the pixels didn't arrive.
uint32_t Copy(const Image& to, const Image& from, Box box) {
  box.x.Clip(from.width, to.width);
  box.y.Clip(from.height, to.height);
  box.z.Clip(from.depth, to.depth);
  // A box that lies wholly outside is a success with nothing to do, unlike the FALSE of a copy
  // that has no way.
  if (box.x.length <= 0 || box.y.length <= 0 || box.z.length <= 0) return TRUE;
  // The destination is brought back, too, because the box may cover only a part of it and the rest
  // has to stay current.
  for (CSurface* surface : {to.surface, from.surface})
    if (surface) BringBack(surface);
  if (!to.surface) return from.surface ? Move(from.surface, *to.view, box, TRUE) : FALSE;
  if (!from.surface) return Move(to.surface, *from.view, box, FALSE);
  // The requests below hold rectangles without any depth, so volumes are copied only between a
  // surface and memory.
  if (to.depth > 1) return FALSE;

  SurfaceCopyRequest copy;
  copy.source = RectOf(box.x.from, box.y.from, box);
  copy.destination = RectOf(box.x.to, box.y.to, box);
  if (!IsOtherPixel(*to.format, *from.format)) {
    // Planes are copied as such only when both surfaces have them.
    const bool havePlanes = to.surface->planar.attached && from.surface->planar.attached;
    return (havePlanes ? SurfaceCopyPlanes : SurfaceCopy)(to.surface, from.surface, &copy);
  }
  Blt3dDesc blit;
  BltDescFromArgs(&blit, &copy);
  return SurfaceBlt3d(to.surface, from.surface, &blit);
}

// The same part of the next smaller level.
void Halve(Span* span) {
  // The start is rounded down and the exclusive end up, so that pixels which are covered in part
  // are included. From 3 with length 2 ends at 5, and becomes 1 to 3, again with length 2.
  const int64_t right = span->from + span->length;
  span->from >>= 1;
  span->to >>= 1;
  span->length = Larger((right + 1) >> 1, span->from + 1) - span->from;
}

// The destination may begin with a smaller level than the source.
uint32_t CopyLevels(const CSurfaceView* destination, const CSurfaceView* source, Box box) {
  // The source goes down a level in each round, the destination only after a match. With a source
  // of 256 and a destination of 64, source levels 0 and 1 are skipped and level 2 meets
  // destination level 0.
  uint32_t toLevel = 0;
  Image to = FindLevel(destination, toLevel);
  for (uint32_t level = 0; to; ++level) {
    const Image from = FindLevel(source, level);
    if (!from) break;
    if (from.HasSize(to)) {
      Copy(to, from, box);
      to = FindLevel(destination, ++toLevel);
    }
    // Halved for skipped levels, too, so the box, with its destination point, is given in pixels
    // of the source's first level. In the example above a point at 32 becomes 8 on the first level
    // that is copied.
    Halve(&box.x);
    Halve(&box.y);
    if (from.depth > 1) Halve(&box.z);
  }
  return TRUE;
}

bool IsImage(const CSurfaceView* view) { return view->format && view->location != kViewNowhere; }

// Widened before the subtraction, since the distance between two LONGs may need 33 bits.
int64_t Length(LONG from, LONG to) { return int64_t{to} - from; }

}  // namespace

uint32_t SurfaceViewFill(CSurfaceView* view, uint32_t value, const RECTL& rectangle, uint32_t mask) {
  CSurface* surface = view->surface;
  if (!surface) return FALSE;
  SurfaceFillRequest fill;
  fill.rectangle = rectangle;
  // A rectangle that misses the surface leaves nothing to fill, which is a success.
  if (!RectIntersectWith(&fill.rectangle, {0, 0, Word(surface->width), Word(surface->height)})) return TRUE;
  // Comes before the fill, as the rectangle and the mask may spare pixels or bits that have to be
  // current.
  BringBack(surface);
  fill.value = value;
  fill.mask = mask;
  return SurfaceFill(surface, &fill);
}

uint32_t SurfaceViewTexBlt(CSurfaceView* destination, CSurfaceView* source, const RECTL& from, POINTL to) {
  // Flat images only. Volumes have their own entry, because here the box is always a single slice.
  if (!IsImage(destination) || !IsImage(source) || destination->shape == kViewVolume || source->shape == kViewVolume ||
      destination->format->formatClass != source->format->formatClass)
    return FALSE;
  return CopyLevels(destination, source, {{from.left, to.x, Length(from.left, from.right)},
                                          {from.top, to.y, Length(from.top, from.bottom)},
                                          {0, 0, 1}});
}

uint32_t SurfaceViewVolumeBlt(CSurfaceView* destination, CSurfaceView* source, const ViewBox& from,
                              const ViewPoint& to) {
  if (!IsImage(destination) || !IsImage(source) || destination->shape != kViewVolume || source->shape != kViewVolume)
    return FALSE;
  return CopyLevels(destination, source, {{from.area.left, to.at.x, Length(from.area.left, from.area.right)},
                                          {from.area.top, to.at.y, Length(from.area.top, from.area.bottom)},
                                          {from.front, to.front, int64_t{from.back} - from.front}});
}

uint32_t SurfaceViewBufferBlt(CSurfaceView* destination, CSurfaceView* source, ViewRange from, uint32_t to) {
  if (destination->shape != kViewOfBuffer || source->shape != kViewOfBuffer) return FALSE;
  if (!destination->buffer) return FALSE;
  if (source->buffer)
    return RenamableBufferCopyBuffer(destination->buffer, source->buffer, {from.offset, from.length}, to);
  // An offset at or behind the end is refused first, or the subtraction below would wrap around.
  if (!source->memory || from.offset >= source->size) return FALSE;
  const uint32_t room = source->size - from.offset;
  // A length beyond the source is shortened: size 100, offset 90 and length 20 copy 10 bytes.
  return RenamableBufferCopyFrom(destination->buffer, source->memory, {from.offset, Smaller(from.length, room)}, to);
}

// ---- Stretched copies -----------------------------------------------------------------------------------------------

namespace {

// One axis of two rectangles. What is cut off on one side shortens the other one in proportion.
struct Stretch {
  int64_t from, fromEnd, to, toEnd;

  // Works on one side and adjusts the other by the scale. For -10 to 90 against 0 to 200, 10 are
  // cut in front, so the other side starts at 10 * 200 / 100 = 20.
  static void Cut(int64_t* start, int64_t* end, int64_t size, int64_t* other, int64_t* otherEnd) {
    const int64_t length = *end - *start, otherLength = *otherEnd - *other;
    // Empty or reversed spans stay as they are, which also avoids a division by zero. The test at
    // the end of Clip refuses them.
    if (length <= 0 || otherLength <= 0) return;
    const int64_t before = Larger<int64_t>(0, -*start), behind = Larger<int64_t>(0, *end - size);
    *start += before;
    *end -= behind;
    *other += before * otherLength / length;
    *otherEnd -= behind * otherLength / length;
  }
  bool Clip(uint32_t sourceSize, uint32_t size) {
    Cut(&from, &fromEnd, sourceSize, &to, &toEnd);
    // The second cut starts from what the first one left, and shortens the source in its turn.
    Cut(&to, &toEnd, size, &from, &fromEnd);
    // Needed after both cuts: a span wholly outside ends up reversed, and rounding may leave one
    // side empty.
    return from >= 0 && from < fromEnd && fromEnd <= sourceSize && to >= 0 && to < toEnd && toEnd <= size;
  }
};

}  // namespace

uint32_t SurfaceViewStretchBlt(const ViewLevel& destination, const ViewLevel& source, const RECTL& from,
                               const RECTL& to) {
  if (!IsImage(destination.view) || !IsImage(source.view) || destination.view->shape == kViewVolume ||
      source.view->shape == kViewVolume)
    return FALSE;
  const Image target = FindLevel(destination.view, destination.level), image = FindLevel(source.view, source.level);
  if (!target || !image) return FALSE;
  const int64_t width = Length(from.left, from.right), height = Length(from.top, from.bottom);
  const int64_t toWidth = Length(to.left, to.right), toHeight = Length(to.top, to.bottom);
  const bool canStretch = target.surface && image.surface;
  // Only two surfaces can be stretched. With memory on one side, different sizes are cut to the
  // smaller one and copied pixel for pixel: 64 to 32 copies the first 32.
  if (!canStretch || (width == toWidth && height == toHeight))
    return Copy(target, image, {{from.left, to.left, Smaller(width, toWidth)},
                                {from.top, to.top, Smaller(height, toHeight)},
                                {0, 0, 1}});

  Stretch x = {from.left, from.right, to.left, to.right}, y = {from.top, from.bottom, to.top, to.bottom};
  // TRUE, as in Copy, when nothing is left to draw.
  if (!x.Clip(image.width, target.width) || !y.Clip(image.height, target.height)) return TRUE;
  BringBack(target.surface);
  BringBack(image.surface);
  Blt3dDesc blit;
  blit.source = {Word(x.from), Word(y.from), Word(x.fromEnd), Word(y.fromEnd)};
  // Clipping is done by now, so the whole destination is drawn.
  blit.destination = blit.drawn = {Word(x.to), Word(y.to), Word(x.toEnd), Word(y.toEnd)};
  return SurfaceBlt3d(target.surface, image.surface, &blit);
}
