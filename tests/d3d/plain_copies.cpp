// What the commands do that copy and fill.
#include <algorithm>

#include "tests/d3d/plain_device.h"

namespace plain {
namespace {

// Halves the end of a range whose start is halved already. Odd ends round up, so 0 to 5 becomes 0
// to 3, and at least one texel remains: 0 to 1 stays 0 to 1.
int32_t Half(int32_t end, int32_t start) { return std::max((end + 1) / 2, start + 1); }

// Unscaled. Whatever lies outside of either stays behind; compressed ones are copied in whole blocks.
void CopyPart(Image& to, int32_t x, int32_t y, int32_t z, const Image& from, const auto& part) {
  // Nothing is converted here; with unlike formats the target stays as it was.
  if (to.format != from.format) return;
  const bool hasBlocks = to.format.kind == PixelFormat::kBlocks;
  const int32_t side = hasBlocks ? 4 : 1;
  // Counted in blocks for compressed images, where a started block is a whole one: a width of 6
  // makes two.
  const auto row = [&](const Image& image) { return hasBlocks ? (image.width + 3) / 4 : image.width; };
  const auto rows = [&](const Image& image) { return hasBlocks ? (image.height + 3) / 4 : image.height; };
  for (int32_t dz = 0; dz < part.back - part.front; ++dz)
    for (int32_t dy = 0; dy < part.bottom - part.top; dy += side)
      for (int32_t dx = 0; dx < part.right - part.left; dx += side) {
        // For blocks this asks about the upper left texel, so a block that begins inside is copied
        // whole even if the image ends within it.
        if (!to.Contains(x + dx, y + dy, z + dz) || !from.Contains(part.left + dx, part.top + dy, part.front + dz))
          continue;
        // Counts pixels, or blocks if there are any: (4, 8) in a compressed image 16 wide is block
        // 8 / 4 * 4 + 4 / 4 = 9.
        const uint32_t target = ((z + dz) * rows(to) + (y + dy) / side) * row(to) + (x + dx) / side;
        const uint32_t source =
            ((part.front + dz) * rows(from) + (part.top + dy) / side) * row(from) + (part.left + dx) / side;
        const uint32_t bytes = to.format.bytes;
        if (hasBlocks) std::copy_n(&from.blocks[source * bytes], bytes, &to.blocks[target * bytes]);
        else to.pixels[target] = from.pixels[source];
        // The open mark is kept per pixel and has to move along with it; blocks have none to copy.
        if (!hasBlocks) to.SetOpen(target, from.IsOpen(source));
      }
}

}  // namespace

// From the level of the source that is as large as the target on, as far as both go.
void Device::CopyLevels(const Place& to, const Place& from, int32_t x, int32_t y, int32_t z, Box part) {
  uint32_t level = to.level;
  // The source steps on in each round, the target just after a level of equal size. From 64 to 32
  // texels, level 0 of the source is passed over and its level 1 goes to the target's first.
  for (uint32_t i = from.level; i < from.texture->levels && level < to.texture->levels; ++i) {
    Image& target = to.texture->Level(to.face, level);
    const Image& source = from.texture->Level(from.face, i);
    const bool isLike = target.width == source.width && target.height == source.height && target.depth == source.depth;
    if (isLike) CopyPart(target, x, y, z, source, part);
    if (isLike) ++level;
    // The position is given for the target's first level, so it isn't halved while larger source
    // levels are passed over. The part belongs to the source and is halved every time.
    if (isLike || level != to.level) x /= 2, y /= 2, z /= 2;
    part = {part.left / 2,
            part.top / 2,
            Half(part.right, part.left / 2),
            Half(part.bottom, part.top / 2),
            part.front / 2,
            Half(part.back, part.front / 2)};
  }
}

void Device::CopyTexture(const D3DHAL_DP2TEXBLT& record) {
  const Place to = Find(record.dwDDDestSurface), from = Find(record.dwDDSrcSurface);
  const RECTL& part = record.rSrc;
  // Does nothing unless both surfaces are found. A flat texture is a box one slice deep.
  if (to && from)
    CopyLevels(to, from, record.pDest.x, record.pDest.y, 0, {part.left, part.top, part.right, part.bottom, 0, 1});
}

void Device::CopyVolume(const D3DHAL_DP2VOLUMEBLT& record) {
  const Place to = Find(record.dwDDDestSurface), from = Find(record.dwDDSrcSurface);
  const D3DBOX& box = record.srcBox;
  if (to && from)
    CopyLevels(to, from, record.dwDestX, record.dwDestY, record.dwDestZ,
               {int32_t(box.Left), int32_t(box.Top), int32_t(box.Right), int32_t(box.Bottom), int32_t(box.Front),
                int32_t(box.Back)});
}

void Device::CopyBuffer(const D3DHAL_DP2BUFFERBLT& record) {
  const auto to = buffers_.find(record.dwDDDestSurface), from = buffers_.find(record.dwDDSrcSurface);
  if (to == buffers_.end() || from == buffers_.end()) return;
  // A copy, because both handles may name the same buffer and the ranges may overlap.
  const std::vector<uint8_t> source = from->second;
  // Counting in 64 bits keeps offset plus i from wrapping around. Bytes past the end of either
  // buffer are left out.
  for (uint64_t i = 0; i < record.rSrc.Size && record.rSrc.Offset + i < source.size(); ++i)
    if (record.dwOffset + i < to->second.size()) to->second[record.dwOffset + i] = source[record.rSrc.Offset + i];
}

// Surfaces in video memory are scaled and change their format, others are copied as they are.
void Device::CopySurface(const D3DHAL_DP2BLT& record) {
  Place to = Find(record.dwDest), from = Find(record.dwSource);
  if (!to || !from) return;
  // Only a texture with several levels follows the record's level, limited to its last one;
  // otherwise the place stays as found.
  const auto choose = [](Place& place, DWORD level) {
    if (place.texture->levels > 1) place.level = std::min<DWORD>(level, place.texture->levels - 1);
  };
  choose(to, record.dwDestMipLevel);
  choose(from, record.dwSourceMipLevel);
  Image& target = to.Pixels();
  const Image source = from.Pixels();  // may be the target
  const RECTL &d = record.rDest, &s = record.rSource;
  const LONG width = d.right - d.left, height = d.bottom - d.top;
  const bool isScaled = width != s.right - s.left || height != s.bottom - s.top;
  // Compressed surfaces of one format and size also go this way, block by block.
  if (!isScaled && target.format == source.format)
    return CopyPart(target, d.left, d.top, 0, source, Box{s.left, s.top, s.right, s.bottom, 0, 1});
  // Clipped to the target. An empty or reversed rectangle has no rounds, so the divisions below
  // don't meet a width or height of 0.
  for (LONG y = std::max(d.top, 0); y < std::min<LONG>(d.bottom, target.height); ++y)
    for (LONG x = std::max(d.left, 0); x < std::min<LONG>(d.right, target.width); ++x) {
      // Takes the source texel under the middle of the target pixel. From 2 to 4 wide the columns
      // are 0, 0, 1, 1; from 4 to 2 they are 1 and 3.
      const LONG u = s.left + (2 * (x - d.left) + 1) * (s.right - s.left) / (2 * width);
      const LONG v = s.top + (2 * (y - d.top) + 1) * (s.bottom - s.top) / (2 * height);
      // The target keeps its pixel where the source has none.
      if (!source.Contains(u, v)) continue;
      target.At(x, y) = ToPixel(target.format, source.Texel(u, v));
      target.SetOpen(target.Index(x, y), source.IsOpen(source.Index(u, v)));
    }
}

void Device::Fill(const D3DHAL_DP2COLORFILL& record) {
  const Place place = Find(record.dwSurface);
  // Surfaces outside of video memory are left alone, and so are formats that aren't plain colour.
  if (!place || !place.texture->isInVideoMemory) return;
  Image& image = place.Pixels();
  if (image.format.kind != PixelFormat::kColour) return;
  const RECTL part = Common(record.rRect, Whole(image));
  for (LONG y = part.top; y < part.bottom; ++y)
    for (LONG x = part.left; x < part.right; ++x) {
      image.At(x, y) = ToPixel(image.format, FromArgb(record.Color));
      // The pixel has a definite value now, so its open mark goes.
      image.SetOpen(image.Index(x, y), false);
    }
}

}  // namespace plain
