/*
 * Moves pixels between client memory and a surface, by the CPU in both directions, or by the
 * engine from an address that it can read. SurfaceUpload settles pending rendering, maps the
 * surface and has its memory described as an Image, whose elements are pixels or compressed
 * blocks. The request becomes a Box in elements, which is split for borders and adjusted for
 * blocks, pixel pairs or colour planes. CopyBox then clips it and walks slices and rows, either
 * directly or in strips through a small buffer. SurfaceEngineCopy shares none of this: it fills
 * the transfer shadow's registers and emits them. Both entry points expect the device lock.
 */
#include "driver/surface/upload.h"

#include <algorithm>
#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/memory/heap.h"
#include "driver/memory/slots.h"
#include "driver/state/engine_state.h"
#include "driver/surface/attach_list.h"
#include "driver/surface/dma_transfer.h"
#include "driver/surface/pixel_memory.h"

namespace {

// ---- Where the surface's pixels lie ---------------------------------------------------------------------------------

// Elements of a row that can be copied in one go.
struct Strip {
  uint8_t* at;
  // Counts elements, not bytes. It may be less than was asked for, so callers go on from where the
  // strip ended.
  uint32_t count;
  bool isSpread;  // words that lie 16 bytes apart
};

// An element is a pixel, or a block of 4 x 4 texels.
struct Image {
  // The address is only a first guess: DescribeImage moves memory.start on to the level's own
  // first element.
  explicit Image(uint8_t* address) : memory(address) {}
  uint64_t Bytes() const {
    // The distance from the first byte to the end of the last element, without the padding after
    // it. 3 rows of 10 four-byte pixels at a pitch of 64 give 2 * 64 + 40 = 168. Rows and slices
    // must be at least 1, as the subtractions are unsigned.
    return uint64_t{slicePitch} * (slices - 1) + uint64_t{pitch} * (rows - 1) + uint64_t{columns} * elementBytes;
  }
  Strip StripAt(uint32_t x, uint32_t y, uint32_t slice, uint32_t count) const;

  PixelMemory memory;
  uint32_t elementBytes = 0;
  uint32_t columns = 0, rows = 0, slices = 0;
  // Both stay 0 in a tiled image, where StripAt derives addresses from tileColumns instead.
  uint32_t pitch = 0, slicePitch = 0;
  uint32_t tileColumns = 0;           // 0: plain rows
  uint32_t originX = 0, originY = 0;  // in the tile that small levels share
  bool hasPlanes = false;             // the colours follow the last row
};

// Outside of local memory the CPU itself writes the tiles that the engine reads: 32 x 16 texels, in squares of 4 x 4.
Strip Image::StripAt(uint32_t x, uint32_t y, uint32_t slice, uint32_t count) const {
  if (!tileColumns) return {memory.start + slice * slicePitch + y * pitch + x * elementBytes, count, false};
  x += originX;
  y += originY;
  const bool isBlock = elementBytes > 4;  // such a square itself
  // Both shapes cover the same 32 x 16 texels: 8 x 4 blocks of 4 x 4 texels, or 32 x 16 single
  // pixels.
  const uint32_t tileWidth = isBlock ? 8 : 32, tileRows = isBlock ? 4 : 16;
  // The slices of a volume alternate tile by tile: the same tile of all slices lies together
  // before the next tile begins.
  const uint32_t tile = (y / tileRows * tileColumns + x / tileWidth) * slices + slice;
  uint8_t* at = memory.start + tile * tileWidth * tileRows * elementBytes;
  x %= tileWidth;
  y %= tileRows;
  // The neighbouring tile lies elsewhere in memory, so a strip ends at the tile's edge at the
  // latest.
  count = std::min(count, tileWidth - x);
  if (isBlock) return {at + (y * tileWidth + x) * elementBytes, count, false};

  const uint32_t perWord = 4 / elementBytes, inWord = x % perWord;
  // Within a row of squares, each column of words takes 16 bytes, four rows of 4 bytes. For
  // two-byte pixels, x = 5 and y = 6 give 1 * 256 for the row of squares, 2 * 16 for the word, 2 *
  // 4 for the row and 1 * 2 within the word: byte 298.
  at += y / 4 * tileWidth * 4 * elementBytes + x / perWord * 16 + y % 4 * 4 + inWord * elementBytes;
  // Starts inside a word, or less than a word is left: only the neighbours in this one word are
  // contiguous. Afterwards x is at a word's beginning, or the row is done.
  if (inWord || count < perWord) return {at, std::min(count, perWord - inWord), false};
  // Only whole words, which MoveStrip relies on when it steps by 4 bytes. The remainder comes with
  // the next call.
  return {at, count - count % perWord, true};
}

// FALSE when the CPU doesn't see all of it.
BOOL DescribeImage(const CSurface* surface, Image* image) {
  const bool isCompressed = surface->format->formatClass == kFormatCompressed;
  const uint32_t side = FormatBlockSide(*surface->format);
  const uint32_t border = surface->surfaceFlags & kSurfaceHasBorder ? 2 : 0;
  const uint32_t width = surface->width + border, height = surface->height + border;
  // A block has 16 texels, so its bytes are 16 * bitsPerPixel / 8. At 4 bits per texel that makes
  // 8.
  image->elementBytes = isCompressed ? 2 * surface->bitsPerPixel : surface->bytesPerPixel;
  // Rounded up, so that a partly filled block counts: 10 texels with a side of 4 make 3 columns.
  image->columns = (width + side - 1) / side;
  image->rows = (height + side - 1) / side;
  image->slices = surface->depth;
  image->hasPlanes = surface->planar.attached != 0;

  if (SurfaceIsSystemMemory(surface)) {
    // System memory has its rows packed without padding, and the result must still fit into the
    // block.
    image->pitch = image->columns * image->elementBytes;
    image->slicePitch = image->pitch * image->rows;
    return image->Bytes() <= surface->block->usableSize;
  }
  const SurfaceLayout& layout = surface->view ? surface->view->layout : surface->layouts[kUsageMemory];
  // A window shows the level itself, any other address is that of the whole texture.
  if (!surface->view) image->memory.start += surface->containerOffset;
  // The CPU has to do the tiling itself here. In the remaining cases below the memory is addressed
  // as plain rows.
  if (MemoryKindClass(surface->placedKind) != AddressSpace::Local && layout.Kind() > Tiling::Linear) {
    image->tileColumns = AlignUp(width, 32) / 32;
    // The tail is in texels, StripAt counts in elements.
    image->originX = surface->tail.x / side;
    image->originY = surface->tail.y / side;
    return TRUE;
  }
  image->memory.start += surface->tail.byteOffset;
  // The layout's pitch is that of one row of texels, and a row of blocks covers `side` of them.
  image->pitch = side * SurfacePitch(layout);
  image->slicePitch = SurfaceFootprint(layout) / surface->depth;
  // The rest of a very wide image shows in no window.
  if (image->rows > 1) image->columns = std::min(image->columns, image->pitch / image->elementBytes);
  // Compared after the columns were cut, so that a wide image isn't refused for the part that its
  // window lacks.
  return image->Bytes() <= static_cast<uint32_t>(SurfaceFootprint(layout));
}

// ---- The walk that all copies share ---------------------------------------------------------------------------------

struct Client {
  PixelMemory memory;
  uint32_t pitch, slicePitch;
  // Set for downloads: the surface is read and the client is written.
  bool isTarget;
  bool hasEightBits;  // for each colour, where the surface has ten
  uint32_t rows;      // before its colours, where they follow
};

// In elements. Positions may lie outside of the images.
struct Box {
  // Signed and wide, so that negative starts and sums of positions and lengths survive until
  // ClipAxis has dealt with them.
  int64_t x, y;  // in the surface
  int64_t clientX, clientY;
  int64_t width, height;
  // The slices from front up to, but without, back.
  uint32_t front, back;
};

void ClipAxis(int64_t* at, int64_t* clientAt, int64_t* length, int64_t size) {
  // Skips what lies before either image, by the same amount on both sides so that they stay
  // aligned. With at = -3, clientAt = 1, length = 10 and size = 5, three elements are skipped: at
  // = 0, clientAt = 4, length = 5. The length can come out as zero or negative, which callers must
  // check. The client's far end is unknown here and isn't clipped.
  const int64_t before = std::max<int64_t>(0, std::max(-*at, -*clientAt));
  *at += before;
  *clientAt += before;
  *length = std::min(*length - before, size - *at);
}

// The lowest bits of a colour are those of its neighbour, which is as good as any.
constexpr uint32_t ToTenBits(uint32_t pixel) {
  // Red 0x33 becomes 205, which is 4 * 51 plus the top two bits of green 0x66. Blue has no
  // neighbour below it and gets zeros. Of alpha only the top two bits are kept.
  return (pixel & 0xC0000000) | (pixel & 0x00FFC000) << 6 | (pixel & 0x0000FFC0) << 4 | (pixel & 0x000000FF) << 2;
}
constexpr uint32_t ToEightBits(uint32_t pixel) {
  // Drops the two low bits of each colour, which undoes ToTenBits exactly. Alpha comes back with
  // its top two bits only: 0xFF returns as 0xC0.
  return (pixel & 0xC0000000) | (pixel >> 6 & 0x00FF0000) | (pixel >> 4 & 0x0000FF00) | (pixel >> 2 & 0x000000FF);
}
static_assert(ToTenBits(0x00336699) == 0x0CD66A64 && ToEightBits(0x0CD66A64) == 0x00336699);

BOOL MoveStrip(const PixelMemory& memory, const Strip& strip, uint8_t* data, uint32_t bytes, bool toData) {
  if (!strip.isSpread) return toData ? memory.Read(data, strip.at, bytes) : memory.Write(strip.at, data, bytes);
  // The buffer is dense while the surface's words lie 16 bytes apart, hence the factor of 4 on the
  // surface's side only.
  for (uint32_t at = 0; at < bytes; at += 4) {
    if (toData) __builtin_memcpy(data + at, strip.at + 4 * at, 4);
    else __builtin_memcpy(strip.at + 4 * at, data + at, 4);
  }
  return TRUE;
}

// Through a buffer: each side is touched once, whatever the other one needs.
BOOL CopyPieces(const Image& image, const Client& client, uint32_t x, uint32_t y, uint32_t slice, uint32_t count,
                uint8_t* clientAt) {
  // Aligned because the conversion works on it as 32-bit pixels.
  alignas(4) uint8_t buffer[512];
  auto convert = [&](uint32_t (*change)(uint32_t), uint32_t bytes) {
    auto* pixels = reinterpret_cast<uint32_t*>(buffer);
    for (uint32_t i = 0; i < bytes / 4; ++i) pixels[i] = change(pixels[i]);
  };
  // x has no step here: the inner loop moves it on, strip by strip.
  for (uint32_t end = x + count; x < end;) {
    // A whole number of elements, so that no pixel or block is torn between two rounds. 512 bytes
    // hold 128 four-byte pixels or 32 blocks of 16 bytes.
    const uint32_t bytes = std::min<uint32_t>(end - x, sizeof(buffer) / image.elementBytes) * image.elementBytes;
    if (!client.isTarget) {
      if (!client.memory.Read(buffer, clientAt, bytes)) return FALSE;
      if (client.hasEightBits) convert(ToTenBits, bytes);
    }
    // One buffer may need several strips, as each of them ends at a tile's edge or a word's.
    // Strips that went through before a failure stay written.
    for (uint32_t done = 0; done < bytes;) {
      const Strip strip = image.StripAt(x, y, slice, (bytes - done) / image.elementBytes);
      const uint32_t part = strip.count * image.elementBytes;
      if (!MoveStrip(image.memory, strip, buffer + done, part, client.isTarget)) return FALSE;
      x += strip.count;
      done += part;
    }
    if (client.isTarget) {
      if (client.hasEightBits) convert(ToEightBits, bytes);
      if (!client.memory.Write(clientAt, buffer, bytes)) return FALSE;
    }
    clientAt += bytes;
  }
  return TRUE;
}

void Clip(const Image& image, Box* box) {
  // Only the surface's size limits the far end. The caller answers for the client's memory being
  // large enough.
  ClipAxis(&box->x, &box->clientX, &box->width, image.columns);
  ClipAxis(&box->y, &box->clientY, &box->height, image.rows);
}

BOOL CopyBox(const Image& image, const Client& client, Box box) {
  Clip(image, &box);
  // Nothing left after clipping counts as success. From here on the positions aren't negative, so
  // the casts below keep their values.
  if (box.width <= 0 || box.height <= 0) return TRUE;

  const auto x = static_cast<uint32_t>(box.x), y = static_cast<uint32_t>(box.y);
  const auto clientX = static_cast<uint32_t>(box.clientX), clientY = static_cast<uint32_t>(box.clientY);
  const auto width = static_cast<uint32_t>(box.width), height = static_cast<uint32_t>(box.height);
  const uint32_t bytes = width * image.elementBytes;
  // Rows that lie in one piece and need no conversion go straight between the two memories,
  // without the buffer.
  const bool isPlain = !image.tileColumns && !image.memory.isUser && !client.hasEightBits;
  // Slices that the surface doesn't have are left out silently.
  for (uint32_t slice = box.front; slice < std::min(box.back, image.slices); ++slice) {
    uint8_t* at = isPlain ? image.StripAt(x, y, slice, width).at : nullptr;
    // The client's memory begins with slice `front`, not with slice 0.
    uint32_t clientOffset =
        (slice - box.front) * client.slicePitch + clientY * client.pitch + clientX * image.elementBytes;
    for (uint32_t row = 0; row < height; ++row, clientOffset += client.pitch) {
      uint8_t* clientAt = client.memory.At(clientOffset);
      BOOL isDone;
      if (isPlain) {
        isDone = client.isTarget ? client.memory.Write(clientAt, at, bytes) : client.memory.Read(at, clientAt, bytes);
        at += image.pitch;
      } else {
        isDone = CopyPieces(image, client, x, y + row, slice, width, clientAt);
      }
      if (!isDone) return FALSE;
    }
  }
  return TRUE;
}

// ---- What formats ask for -------------------------------------------------------------------------------------------

BOOL UploadBlocks(const Image& image, Client client, Box box) {
  // The client's pitch is given for a row of texels, and a row of blocks spans four of them.
  client.pitch *= 4;
  // The source says which blocks it takes.
  const int64_t right = (client.isTarget ? box.x : box.clientX) + box.width;
  // Both ends are taken before the starts are rounded down, or the last block could be lost.
  const int64_t bottom = (client.isTarget ? box.y : box.clientY) + box.height;
  // The shift rounds down for negative positions too: -1 lands in block -1, where a division would
  // give 0.
  for (int64_t* at : {&box.x, &box.y, &box.clientX, &box.clientY}) *at >>= 2;
  // Covers every block that the source range touches: from texel 2, 5 wide, ends at 7 and gives
  // blocks 0 and 1.
  box.width = ((right + 3) >> 2) - (client.isTarget ? box.x : box.clientX);
  box.height = ((bottom + 3) >> 2) - (client.isTarget ? box.y : box.clientY);
  return CopyBox(image, client, box);
}

// Two pixels share their colour. Rows end with a whole pair, unless one side has no room for its second half.
BOOL UploadPairs(Image image, const Client& client, Box box) {
  // Clipped first, since the test for an odd end below needs the end that is really copied.
  Clip(image, &box);
  if (box.width <= 0) return TRUE;
  const auto hasRoom = [&](int64_t x, uint32_t pitch) { return (x + box.width + 1) * image.elementBytes <= pitch; };
  // An end at pixel 5 is odd, so a sixth is taken if both pitches have 12 bytes for it, at 2 bytes
  // per pixel and a start of 0. A tiled image has a pitch of 0 and gets no extra pixel.
  if ((box.x + box.width) % 2 && hasRoom(box.x, image.pitch) && hasRoom(box.clientX, client.pitch)) {
    ++box.width;
    // Otherwise the clipping in CopyBox would take the added pixel away again. The image is a
    // copy, so the caller's isn't changed.
    image.columns = std::max(image.columns, static_cast<uint32_t>(box.x + box.width));
  }
  return CopyBox(image, client, box);
}

// From pixels to the colours that two of them share, on one axis. What only one side has whole is left out.
void HalveAxis(int64_t* at, int64_t* clientAt, int64_t* length) {
  // Counts the pairs that a range touches. Two pixels from position 1 touch pairs 0 and 1, but
  // from position 0 only pair 0, so the smaller number, 1, is used.
  const auto half = [&](int64_t start) { return (start + *length + 1) / 2 - start / 2; };
  *length = std::min(half(*at), half(*clientAt));
  *at /= 2;
  *clientAt /= 2;
}

// The colours follow the brightness: in pairs, or one behind the other, with half of its rows and columns each.
BOOL UploadTwoPlane(const Image& image, const Client& client, Box box, bool isInPairs) {
  // Halving must start from positions that aren't negative, as its divisions round towards zero.
  Clip(image, &box);
  if (box.width <= 0 || box.height <= 0) return TRUE;
  if (!CopyBox(image, client, box)) return FALSE;
  HalveAxis(&box.x, &box.clientX, &box.width);
  HalveAxis(&box.y, &box.clientY, &box.height);
  Image colour = image;
  Client clientColour = client;
  // The surface and the client each place their colours by their own number of rows, which may
  // differ.
  colour.memory.start = image.memory.At(image.rows * image.pitch);
  clientColour.memory.start = client.memory.At(client.rows * client.pitch);
  if (isInPairs) {
    // A client's row holds pitch / 2 pairs of two bytes. The rounding up in HalveAxis must not
    // reach beyond it.
    box.width = std::min(box.width, client.pitch / 2 - box.clientX);
    colour.elementBytes = 2;
    colour.columns = (image.columns + 1) / 2;
    colour.rows = (image.rows + 1) / 2;
    return CopyBox(colour, clientColour, box);
  }
  // An odd last row has no colours. Only where it stays in its place, what lies there goes along.
  if (client.rows != image.rows || box.y != box.clientY)
    box.height = std::min({box.height, image.rows / 2 - box.y, client.rows / 2 - box.clientY});
  // Each colour has its own plane with half the pitch, so rows and columns shrink on both sides
  // alike.
  colour.columns /= 2;
  colour.pitch /= 2;
  clientColour.pitch /= 2;
  colour.rows = image.rows / 2;
  if (!CopyBox(colour, clientColour, box)) return FALSE;
  // Of an odd number of rows, the last one is the second colour's.
  colour.memory.start = colour.memory.At(colour.rows * colour.pitch);
  // The client's second colour follows half of its own rows, at the halved pitch.
  clientColour.memory.start = clientColour.memory.At(client.rows / 2 * clientColour.pitch);
  // With 5 rows at a pitch of 64, the first colour has 2 rows from byte 320 and the second 3 rows
  // from byte 384. It ends at 480, one and a half times the brightness.
  colour.rows = image.rows - colour.rows;
  return CopyBox(colour, clientColour, box);
}

BOOL UploadByFormat(const CFormatDesc* format, const Image& image, const Client& client, const Box& box) {
  // Has to come before the rounding to blocks, which would turn an empty box at texel 2 into one
  // block.
  if (box.width <= 0 || box.height <= 0) return TRUE;
  if (format->formatClass == kFormatCompressed) return UploadBlocks(image, client, box);
  switch (format->id) {
    case Format::YV12: return UploadTwoPlane(image, client, box, false);
    // Without attached planes the surface is copied like any plain format.
    case Format::NV12: return image.hasPlanes ? UploadTwoPlane(image, client, box, true) : CopyBox(image, client, box);
    case Format::UYVY:
    case Format::YUY2: return UploadPairs(image, client, box);
    default: return CopyBox(image, client, box);
  }
}

// The client's image begins with its border, the surface's ends with it: everything lies one texel further left and up,
// and the first column and row come last.
BOOL SurfaceUploadBordered(const CSurface* surface, const Image& image, const Client& client, const Box& box) {
  // The range from start up to end in the client's order, and where it begins in the surface. For
  // a width of 4, the client's columns 1 to 5 go to 0 to 4, and column 0 goes to 5.
  struct Part { int64_t start, end, at; };
  const int64_t left = client.isTarget ? box.x : box.clientX, top = client.isTarget ? box.y : box.clientY;
  const int64_t width = surface->width, height = surface->height;
  for (const Part& rows : {Part{1, height + 2, 0}, Part{0, 1, height + 1}}) {
    for (const Part& columns : {Part{1, width + 2, 0}, Part{0, 1, width + 1}}) {
      // Up to four parts result. Each one is the overlap of the box with a range of rows and a
      // range of columns, and parts without overlap are skipped.
      const int64_t x = std::max(left, columns.start), y = std::max(top, rows.start);
      Box part = box;
      part.width = std::min(left + box.width, columns.end) - x;
      part.height = std::min(top + box.height, rows.end) - y;
      if (part.width <= 0 || part.height <= 0) continue;
      part.x = columns.at + x - columns.start;
      part.y = rows.at + y - rows.start;
      // The client's position moves by as much as was cut from the part's beginning, so both sides
      // still show the same texel.
      part.clientX += x - left;
      part.clientY += y - top;
      if (!UploadByFormat(surface->format, image, client, part)) return FALSE;
    }
  }
  return TRUE;
}

// ---- The surface's memory for one copy ------------------------------------------------------------------------------

class CMappedSurface {
 public:
  CMappedSurface(CSurface* surface, uint32_t access) : surface_(surface) {
    if (surface->planar.attached) {
      // Planar surfaces are locked through their planes. The destructor tests the same field to
      // release the matching lock.
      address_ = PlanesLock(surface, nullptr);
    } else if (surface->format->id != Format::YV12) {  // which has no place for its colours
      address_ = SurfaceGetAddress(surface, nullptr, 1, access);
    }
  }
  ~CMappedSurface() {
    // Without an address no lock was obtained, and there is nothing to give back.
    if (!address_) return;
    if (surface_->planar.attached) AttachListUnlock(surface_->planar.backing);
    else DevSurfaceUnmap(surface_);
  }
  // A second copy would release the same lock again.
  CMappedSurface(const CMappedSurface&) = delete;
  CMappedSurface& operator=(const CMappedSurface&) = delete;

  uint8_t* Address() const { return address_; }

 private:
  CSurface* surface_;
  uint8_t* address_ = nullptr;
};

BOOL CopyPixels(CSurface* surface, const SurfaceUploadRequest& request) {
  const bool isDownload = request.download != 0;
  Reset3dEngineMode(surface->pdev->engineState, kUseByCpu);
  CMappedSurface mapped(surface, isDownload ? kViewAccessRead : kViewAccessBoth);
  // From here on, leaving early is fine: the destructor of `mapped` unmaps the surface.
  if (!mapped.Address() || !request.clientAddress) return FALSE;
  Image image(mapped.Address());
  if (!DescribeImage(surface, &image)) return FALSE;

  const uint32_t format = surface->format->id;
  const bool hasTenBits = format == Format::A2R10G10B10 || format == Format::A2R10G10B10Second;
  // Only a client that uses the surface's own format gets its ten bits unchanged.
  const bool hasEightBits = hasTenBits && request.clientFormat != format;
  const Client client = {PixelMemory(request.clientAddress), request.clientPitch, request.clientSlicePitch, isDownload,
                         hasEightBits, request.clientRows ? request.clientRows : image.rows};
  const bool isBordered = request.flags & SurfaceUploadRequest::Bordered;
  Box box = {};
  // Without the Box flag only slice 0 is copied, also for WholeSurface.
  box.back = 1;
  if (request.flags & SurfaceUploadRequest::WholeSurface) {
    // Positions stay 0 on both sides. The border adds one texel at each end.
    box.width = surface->width + (isBordered ? 2 : 0);
    box.height = surface->height + (isBordered ? 2 : 0);
  } else {
    // `source` belongs to the side that is read, so the direction decides whether it positions the
    // surface or the client.
    const RECTL& source = request.source;
    (isDownload ? box.x : box.clientX) = source.left;
    (isDownload ? box.y : box.clientY) = source.top;
    (isDownload ? box.clientX : box.x) = request.destination.x;
    (isDownload ? box.clientY : box.y) = request.destination.y;
    // Subtracted in 64 bits, as the difference of two extreme coordinates doesn't fit into 32.
    box.width = int64_t{source.right} - source.left;
    box.height = int64_t{source.bottom} - source.top;
  }
  if (request.flags & SurfaceUploadRequest::Box) {
    box.front = request.front;
    box.back = request.back;
  }
  return isBordered ? SurfaceUploadBordered(surface, image, client, box)
                    : UploadByFormat(surface->format, image, client, box);
}

}  // namespace

BOOL SurfaceUpload(CSurface* surface, const SurfaceUploadRequest& request) {
  DevLockExpect(surface->pdev->adapter);
  // The CPU is about to read what was drawn, so the surface is synchronised before it is mapped.
  if (request.download) SurfaceSync(surface);
  else SurfaceResolveRendering(surface);
  const BOOL isDone = CopyPixels(surface, request);
  // Also after a failure, because some of the rows may have arrived before it.
  if (!request.download) SurfaceMarkWritten(surface);
  return isDone;
}

uint32_t SurfaceEngineCopy(CSurface* surface, const SurfaceEngineCopyRequest& request) {
  CEngineStateOwner* owner = surface->pdev->engineState;
  DevLockExpect(owner->adapter);
  const POINTL& to = request.destination;
  const SIZEL& size = request.size;
  // All refusals come before the first change of state, so 0 means that nothing was emitted.
  if (!surface->block || SurfaceIsSystemMemory(surface) || size.cx <= 0 || size.cy <= 0 ||
      !SurfaceHolds(surface, to.x, to.y, size.cx, size.cy, TransferBy::Engine))
    return 0;
  SurfaceResolveRendering(surface);

  constexpr uint32_t kCopyMix = 12, kSourceSlot = 2;
  const SurfaceLayout& layout = surface->layouts[kUsageEngine2d];
  const AddressSpace space = request.nonLocal ? AddressSpace::NonLocal : AddressSpace::Bus;
  CHw3dShadow* shadow = owner->transfers;
  TargetBlock& target = shadow->target;
  target.control = kOperationCopy | kCopyMix << kControlMixShift | kSourceSlot << kControlSourceShift;
  target.writeMask = 0xFFFFFFFF;
  target.source = PackXY16(request.source.x, request.source.y);
  // Small levels share a tile, and the tail says where in it this one begins. The source has no
  // such offset.
  target.destination = PackXY16(to.x + surface->tail.x, to.y + surface->tail.y);
  target.size = PackXY16(size.cx, size.cy);
  target.addresses[0] = layout.placement + surface->engineOffset;
  target.layouts[0] = layout.widthFormat;
  // The address space is merged into the address, which must leave those bits clear.
  target.addresses[kSourceSlot] = request.address | static_cast<uint32_t>(space);
  target.layouts[kSourceSlot] = layout.Format() << 24;  // one stream of pixels

  // Tells the emitter which groups of the shadow changed. This must be set before EngineStateEmit.
  ShadowDirty& dirty = shadow->dirty[0];
  dirty.kind = kEmitCopy;
  dirty.alternateTarget = 1;
  dirty.groups[0] |= kGroupControl | kGroupWriteMask | kGroupTarget | kGroupRectangle;
  EngineStateEmit(owner, shadow, 0, 0);
  owner->ring->MarkedKick();
  // No fence value is stored for this copy, so the block is noted as used without one.
  surface->block->lastUse = kUnfencedUse;
  SurfaceMarkWritten(surface);
  return 1;
}
