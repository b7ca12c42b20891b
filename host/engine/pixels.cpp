/*
 * Moves rows of pixels between packed surfaces and the work form of whole bytes, and translates
 * them from one surface's colours to another's. Drawing code gets its source through
 * SourceRow::Read and changes the target between TargetRow::Open and Close. Surfaces of 8 bits and
 * more are used in place where possible. Those of 1 and 4 bits go through buffers that the row
 * objects own and use again, so a returned pointer holds only until the next call on the same
 * object.
 */
#include "host/engine/pixels.h"

#include <algorithm>

#include "host/engine/colours.h"

namespace host {
namespace {

template <uint32_t kFrom, uint32_t kTo, typename Map>
void ConvertPixels(const uint8_t* from, uint8_t* to, uint32_t count, Map map) {
  for (uint32_t i = 0; i < count; ++i, from += kFrom, to += kTo) StorePixel(to, kTo, map(LoadPixel(from, kFrom)));
}

template <uint32_t kFrom, typename Map>
void ConvertFrom(const uint8_t* from, uint8_t* to, uint32_t toBytes, uint32_t count, Map map) {
  switch (toBytes) {
    case 1:
      return ConvertPixels<kFrom, 1>(from, to, count, map);
    case 2:
      return ConvertPixels<kFrom, 2>(from, to, count, map);
    case 3:
      return ConvertPixels<kFrom, 3>(from, to, count, map);
    case 4:
      return ConvertPixels<kFrom, 4>(from, to, count, map);
  }
}

// Turns sizes known at run time into template arguments, so that the compiler can fold the
// switches in LoadPixel and StorePixel.
template <typename Map>
void Convert(const uint8_t* from, uint32_t fromBytes, uint8_t* to, uint32_t toBytes, uint32_t count, Map map) {
  switch (fromBytes) {
    case 1:
      return ConvertFrom<1>(from, to, toBytes, count, map);
    case 2:
      return ConvertFrom<2>(from, to, toBytes, count, map);
    case 3:
      return ConvertFrom<3>(from, to, toBytes, count, map);
    case 4:
      return ConvertFrom<4>(from, to, toBytes, count, map);
  }
}

}  // namespace

void FillPixels(uint8_t* to, uint32_t bytes, uint32_t count, uint32_t pixel) {
  switch (bytes) {
    case 1:
      if (count) std::memset(to, pixel, count);
      return;
    case 3:
      for (uint32_t i = 0; i < count; ++i) StorePixel(to + 3 * i, 3, pixel);
      return;
    case 2:
      // Two pixels go at once: 0x1234 becomes 0x12341234, and an odd last one takes the lower
      // half.
      pixel = (pixel & 0xFFFF) | pixel << 16;
      for (; count >= 2; count -= 2, to += 4) Store(to, pixel);
      if (count) Store<uint16_t>(to, pixel);
      return;
    default:
      for (uint32_t i = 0; i < count; ++i) Store(to + 4 * i, pixel);
  }
}

void ReadPixels(const SURFOBJ& surface, int32_t x, int32_t y, uint32_t count, uint8_t* to) {
  if (surface.iBitmapFormat >= BMF_8BPP) {
    std::memcpy(to, PixelAt(surface, x, y), count * WorkBytes(surface.iBitmapFormat));
    return;
  }
  const uint8_t* row = RowOf(surface, y);
  if (surface.iBitmapFormat == BMF_1BPP) {
    // The leftmost pixel has the highest bit: x = 10 is bit 5 of byte 1.
    for (uint32_t i = 0; i < count; ++i) to[i] = row[(x + i) >> 3] >> (7 - ((x + i) & 7)) & 1;
  } else {
    // Even pixels lie in the high half: x = 3 is the low half of byte 1.
    for (uint32_t i = 0; i < count; ++i) to[i] = row[(x + i) >> 1] >> ((x + i) & 1 ? 0 : 4) & 15;
  }
}

TargetRow::TargetRow(const SURFOBJ& surface) : surface_(surface) {}

uint8_t* TargetRow::Open(int32_t x, int32_t y, uint32_t count) {
  if (surface_.iBitmapFormat >= BMF_8BPP) return PixelAt(surface_, x, y);
  // Reads what is there, since Close writes back the whole count, changed or not.
  bytes_.resize(count);
  ReadPixels(surface_, x_ = x, y_ = y, count_ = count, bytes_.data());
  return bytes_.data();
}

void TargetRow::Close() {
  if (surface_.iBitmapFormat >= BMF_8BPP) return;
  uint8_t* row = RowOf(surface_, y_);
  bool isMono = surface_.iBitmapFormat == BMF_1BPP;
  uint32_t mask = isMono ? 1 : 15;
  for (uint32_t i = 0; i < count_; ++i) {
    uint32_t x = x_ + i, shift = isMono ? 7 - (x & 7) : x & 1 ? 0 : 4;
    uint8_t& byte = row[isMono ? x >> 3 : x >> 1];
    // Neighbours in the same byte keep their bits, and a work byte too large for the format is cut
    // off.
    byte = (byte & ~(mask << shift)) | (bytes_[i] & mask) << shift;
  }
}

SourceRow::SourceRow(const SURFOBJ& source, const SURFOBJ& target, const XLATEOBJ* translation)
    : source_(source),
      translation_(translation),
      bytes_(WorkBytes(source.iBitmapFormat)),
      targetBytes_(WorkBytes(target.iBitmapFormat)),
      isTrivial_(!translation || translation->flXlate & XO_TRIVIAL) {}

const uint8_t* SourceRow::Read(int32_t x, int32_t y, uint32_t count, bool alone) {
  const uint8_t* from;
  // With whole bytes, `alone` needs a copy only where Translate would return its input; otherwise
  // translated_ already stands apart from the surface.
  if (source_.iBitmapFormat >= BMF_8BPP && (!alone || !isTrivial_ || bytes_ != targetBytes_)) {
    from = PixelAt(source_, x, y);
  } else {
    pixels_.resize(count * bytes_);
    ReadPixels(source_, x, y, count, pixels_.data());
    from = pixels_.data();
  }
  return Translate(from, count);
}

const uint8_t* SourceRow::Translate(const uint8_t* from, uint32_t count) {
  if (isTrivial_ && bytes_ == targetBytes_) return from;

  translated_.resize(count * targetBytes_);
  uint8_t* to = translated_.data();
  // Tested before the flags, since translation_ may be null here.
  if (isTrivial_) {
    Convert(from, bytes_, to, targetBytes_, count, [](uint32_t pixel) { return pixel; });
  } else if (translation_->flXlate & XO_TABLE) {
    const ULONG* table = translation_->pulXlate;
    uint32_t entries = translation_->cEntries;
    // Pixels beyond the table become 0 rather than reading past it.
    Convert(from, bytes_, to, targetBytes_, count, [=](uint32_t pixel) { return pixel < entries ? table[pixel] : 0; });
  } else if (translation_->flXlate & XO_TO_MONO) {
    uint32_t background = translation_->pulXlate[0];
    Convert(from, bytes_, to, targetBytes_, count, [=](uint32_t pixel) { return pixel == background ? 1 : 0; });
  } else {
    // What is left must be the engine's own Translation, as the cast isn't checked.
    auto& own = *static_cast<const Translation*>(translation_);
    const HPALETTE_ &source = *own.from, &target = *own.to;
    // The complement differs from the first pixel, so that one is looked up; after it, equal
    // neighbours share an answer. This reads a pixel even if count is 0.
    uint32_t last = ~LoadPixel(from, bytes_), answer = 0;
    Convert(from, bytes_, to, targetBytes_, count, [&](uint32_t pixel) {
      if (pixel != last) answer = target.PixelOf(source.DeepOf(last = pixel));
      return answer;
    });
  }
  return to;
}

}  // namespace host
