/*
 * Packs image descriptions into the words of a SurfaceLayout and derives alignments, pitches and
 * sizes from them. The alignments depend on tiling, bits per pixel, address space and chip.
 * SurfaceLayoutSize turns them into bytes of memory, while SurfacePitch and SurfaceFootprint give
 * the extent that a CPU window covers. 0xFFFFFFFF marks an image that can't exist or is too large.
 * Nothing here keeps state.
 */
#include "driver/memory/surface_layout.h"

#include <initializer_list>

#include "driver/core/format_records.h"

namespace {

constexpr uint32_t kWidthUnit = 32;
constexpr uint32_t kWidestPitch = 8192;  // pixels
constexpr uint32_t kNone = 0xFFFFFFFF;

// Alignments in bytes by bits per pixel; 0 where the hardware has no such image.
struct Alignments {
  uint16_t bits1, bits4, bits8, bits16, bits32;

  constexpr uint32_t For(uint32_t bits) const {
    uint32_t alignment = bits == 1    ? bits1
                         : bits == 4  ? bits4
                         : bits == 8  ? bits8
                         : bits == 16 ? bits16
                         : bits == 32 ? bits32
                                      : 0;
    return alignment ? alignment : kNone;
  }
};

// Indexed by the three tiling bits; the two empty rows at the end keep codes 6 and 7 inside the
// table. Buffers get their numbers in SurfaceBaseAlignment.
constexpr Alignments kNonLocal[] = {
    /* Buffer */ {},
    /* Linear */ {32, 0, 32, 64, 128},
    /* Source */ {0, 0, 512, 1024, 2048},
    /* Target */ {0, 0, 512, 1024, 2048},
    /* Texture */ {0, 0, 512, 1024, 2048},
    /* Blocks */ {0, 256, 512, 0, 0},
    {},
    {},
};
constexpr Alignments kLocalWhole[] = {
    /* Buffer */ {},
    /* Linear */ {64, 0, 64, 128, 256},
    /* Source */ {0, 0, 8192, 4096, 8192},
    /* Target */ {0, 0, 8192, 4096, 8192},
    /* Texture */ {0, 0, 4096, 8192, 8192},
    /* Blocks */ {0, 2048, 4096, 0, 0},
    {},
    {},
};
constexpr Alignments kLocalPacked[] = {
    /* Buffer */ {},
    /* Linear */ {64, 0, 64, 64, 256},
    /* Source */ {0, 0, 1024, 2048, 4096},
    /* Target */ {0, 0, 1024, 2048, 4096},
    /* Texture */ {0, 0, 1024, 2048, 2048},
    /* Blocks */ {0, 512, 1024, 0, 0},
    {},
    {},
};

void SetBits(uint32_t* word, uint32_t mask, uint32_t value) { *word = (*word & ~mask) | (value & mask); }

}  // namespace

void SurfaceLayoutInit(SurfaceLayout* layout) {
  *layout = {static_cast<uint32_t>(AddressSpace::Unplaced), 0, 1u << 16, 0, 0};
}

// Fields that are too wide are cut, not refused, and bits outside the mask survive. Width 640,
// Target, format 0x30 and mode 0 give 0x30030280 in a cleared word.
void LayoutSetWidthFormat(SurfaceLayout* layout, uint32_t width, Tiling kind, uint32_t format, uint32_t mode) {
  SetBits(&layout->widthFormat, 0x3F1F3FFF,
          (width & 0x3FFF) | (static_cast<uint32_t>(kind) & 7) << 16 | (mode & 3) << 19 | (format & 0x3F) << 24);
}

uint32_t* LayoutSetHeightDepth(SurfaceLayout* layout, uint32_t height, uint32_t depth) {
  SetBits(&layout->heightDepth, 0x0FFF3FFF, (height & 0x3FFF) | (depth & 0xFFF) << 16);
  return &layout->heightDepth;
}

uint32_t SurfaceAlignUnit() { return kWidthUnit; }

uint32_t SurfaceBaseAlignment(const SurfaceLayout& layout, uint32_t wholeAllocation) {
  const auto kind = static_cast<uint32_t>(layout.Kind());
  const uint32_t bits = SurfaceBitsPerPixel(layout);
  if (layout.Space() != AddressSpace::Local) return layout.Kind() == Tiling::Buffer ? 32 : kNonLocal[kind].For(bits);

  uint32_t alignment = layout.Kind() == Tiling::Buffer ? (wholeAllocation ? 512 : 64)
                       : wholeAllocation               ? kLocalWhole[kind].For(bits)
                                                       : kLocalPacked[kind].For(bits);
  // A missing entry is all ones, and half of that is still no power of two, so SurfaceLayoutSize
  // refuses it on either chip.
  return layout.IsLaterChip() ? alignment / 2 : alignment;
}

uint32_t SurfaceHeightAlignment(const SurfaceLayout& layout) {
  if (layout.Space() != AddressSpace::Local) return 16;
  const bool isLater = layout.IsLaterChip();
  switch (layout.Kind()) {
    case Tiling::Buffer: return 1;
    case Tiling::Linear: return 2;
    case Tiling::Source:
    case Tiling::Target: return isLater ? 16 : 32;
    case Tiling::Texture:
    case Tiling::Blocks:
      if (isLater) return 32;
      // A 32-bit texture 16 rows high is aligned to 16, one of 17 rows to 32. Other pixel sizes
      // change from 32 to 64 above 32 rows.
      if (SurfaceBitsPerPixel(layout) == 32) return layout.Height() > 16 ? 32 : 16;
      return layout.Height() > 32 ? 64 : 32;
  }
  return kNone;
}

bool DrawsWouldMiss(const SurfaceLayout& layout) {
  if (layout.Kind() < Tiling::Texture || layout.Width() <= kWidthUnit) return false;
  // Compares with the same image at the greatest height. A local 32-bit texture of 64 by 16 on an
  // early chip has 16 against 32, so draws would miss; at 20 rows both are 32.
  SurfaceLayout high = layout;
  LayoutSetHeightDepth(&high, kLargestSide, layout.Depth());
  return SurfaceHeightAlignment(layout) != SurfaceHeightAlignment(high);
}

uint32_t SurfaceLayoutSize(const SurfaceLayout& layout, uint32_t wholeAllocation) {
  if (layout.Kind() > Tiling::Blocks) return kNone;
  uint64_t bytes = layout.linearBytes;
  if (layout.Kind() != Tiling::Buffer) {
    // Computed in 64 bits so that overflow can be seen at the end. A local 32-bit Target of 800 by
    // 600 on an early chip takes 800 * 608 * 4 = 1945600 bytes, which the alignment of 8192 for a
    // whole allocation raises to 1949696.
    bytes = uint64_t{SurfaceBitsPerPixel(layout)} * AlignUp(layout.Height(), SurfaceHeightAlignment(layout)) *
            AlignUp(layout.Width(), kWidthUnit) / 8 * layout.Depth();
  }
  const uint64_t alignment = SurfaceBaseAlignment(layout, wholeAllocation);
  if (alignment & (alignment - 1)) return kNone;  // the hardware has no such image
  bytes = (bytes + alignment - 1) & ~(alignment - 1);
  return bytes > kNone ? kNone : static_cast<uint32_t>(bytes);
}

int32_t SurfacePitch(const SurfaceLayout& layout) {
  const uint32_t bits = SurfaceBitsPerPixel(layout), width = layout.Width();
  if (width >= kWidestPitch) return bits * kWidestPitch / 8;
  // At 32 bits, a width of 800 gives 3200 bytes for linear images, but 4096 for tiled ones, whose
  // width goes up to 1024.
  if (layout.Kind() <= Tiling::Linear) return bits * AlignUp(width, kWidthUnit) / 8;
  return layout.Kind() <= Tiling::Blocks ? bits * NextPow2Min32(width) / 8 : 0;
}

int32_t SurfaceFootprint(const SurfaceLayout& layout) {
  if (layout.Kind() == Tiling::Buffer) return AlignUp(layout.linearBytes, 32);
  if (layout.Kind() == Tiling::Linear) return SurfacePitch(layout) * AlignUp(layout.Height(), 2);
  if (layout.Kind() > Tiling::Blocks) return 0;
  uint32_t rows = AlignUp(layout.Height(), SurfaceHeightAlignment(layout));
  // Each slice of a volume starts at a power of two of rows: 48 aligned rows and depth 4 make 64 *
  // 4 = 256.
  if (layout.Depth() > 1) rows = NextPow2(rows) * layout.Depth();
  return SurfacePitch(layout) * rows;
}

uint32_t LinearBufferLayout(uint32_t bytes, uint32_t format, uint32_t* rows, uint32_t* rowTexels) {
  if (format != Format::L8 && format != Format::A8L8) return 0;
  const uint32_t widest = format == Format::A8L8 && bytes > 16u << 20 ? 4096 : 2048;
  const uint32_t texels = bytes / 4 + (bytes % 4 != 0);
  // Doubles the rows until one row fits. 1 MB of L8 is 262144 texels: 64 rows would need 4096
  // each, 128 rows need 2048, which fits.
  for (*rows = 64;; *rows *= 2) {
    *rowTexels = AlignUp((texels + *rows - 1) / *rows, 64);
    if (*rowTexels <= widest) return *rows * *rowTexels * 4;
  }
}

uint32_t NextPow2(uint32_t value) {
  // Zero and one are handled apart because __builtin_clz is undefined for 0. Above 2^31 the next
  // power doesn't fit, and the result is 0.
  if (value < 2) return 1;
  return value > 1u << 31 ? 0 : 1u << (32 - __builtin_clz(value - 1));
}

uint32_t NextPow2Min32(uint32_t value) { return NextPow2(value < kWidthUnit ? kWidthUnit : value); }
