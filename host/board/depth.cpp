/*
 * Decides for each pixel whether it passes the stencil and depth tests, and updates the depth
 * surface on the way. The constructor takes the state out of the packet registers and the widths
 * from the surface's format. Passes then reads one pixel, tests stencil before depth, writes back
 * what both make of it, and reports a changed pixel to drawn_.
 */
#include "host/board/depth.h"

#include <algorithm>
#include <cstring>

#include "platform/board.h"

namespace host::chip {

namespace {

enum Format : uint32_t { kDepth16 = 0x2A, kDepth15Stencil1 = 0x2B, kDepth24 = 0x36 };

// What becomes of a stencil. Counting goes by its lowest bit.
uint32_t Changed(uint32_t operation, uint32_t stencil, uint32_t reference, uint32_t unit) {
  // A stencil fills the upper bits of a byte. With three bits the unit is 0x20 and the most 0xE0;
  // operation 4 wraps from there to 0, while 6 stays.
  const uint32_t most = 0x100 - unit;
  switch (operation & 7) {
    case 1:
      return reference;
    case 2:
      return ~stencil & 0xFF;
    case 3:
      return 0;
    case 4:
      return (stencil + unit) & 0xFF;
    case 5:
      return (stencil - unit) & 0xFF;
    case 6:
      return stencil >= most ? most : stencil + unit;
    case 7:
      return stencil < unit ? 0 : stencil - unit;
    default:
      return stencil;
  }
}

}  // namespace

DepthTest::DepthTest(const VideoMemory& memory, const std::array<uint32_t, 256>& registers, uint32_t revision,
                     DrawnPixels& drawn)
    : word_(registers[kPktDepthTest]),
      stencil_(registers[kPktStencil]),
      writes_(registers[kPktDepthWrites]),
      stencilBits_(std::min(word_ >> 17 & 15, 8u)),
      image_(memory, registers[kPktSurface1], registers[kPktSurface1 + 1], 0, revision),
      drawn_(drawn),
      targets_{registers[kPktSurface0], registers[kPktSurface1]} {
  // While the tests are off, the surface may have any format.
  if (!IsOn()) return;
  const uint32_t format = registers[kPktSurface1 + 1] >> 24 & 0x3F;
  switch (format) {
    case kDepth16:
      depthBits_ = 16;
      break;
    case kDepth15Stencil1:
      depthBits_ = 15;
      break;
    case kDepth24:
      depthBits_ = 24;
      break;
    default:
      Stop("a depth test in a surface of format 0x%02X", format);
  }
  if (depthBits_ == 16) stencilBits_ = 0;
}

bool DepthTest::Passes(int32_t x, int32_t y, double depth) const {
  uint32_t one = 1, pixel = 0;
  uint8_t* data = image_.Ahead(x, y, 0, one);
  std::memcpy(&pixel, data, image_.elementBytes);
  const uint32_t old = pixel;

  const uint32_t most = (1u << depthBits_) - 1;
  // Depth 1 would come to one more than fits, so it is held at the largest value: in 16 bits 0.5
  // gives 32768 and 1.0 gives 65535.
  const uint32_t now = static_cast<uint32_t>(std::clamp(depth * (most + 1.0), 0.0, double(most)));
  const bool isLow = depthBits_ == 15;  // the stencil lies in the lowest bit
  const uint32_t before = isLow ? pixel >> 1 : pixel & most;
  const uint32_t stencilMask = 0xFF00 >> stencilBits_ & 0xFF;
  uint32_t stencil = (isLow ? pixel << 7 : pixel >> 24) & stencilMask;

  bool passes = true, isNear = true;
  uint32_t shift = 14;  // of the operation that the result asks for
  if (word_ & kTestsStencil && stencilBits_) {
    const uint32_t mask = stencil_ & stencilMask;
    passes = Compares(word_ >> 5, (stencil_ >> 8) & mask, stencil & mask);
    if (!passes) shift = 8;
  }
  if (passes && word_ & kTestsDepth) isNear = Compares(word_ >> 1, now, before);
  // A failed stencil test leaves isNear true, so its own operation at bit 8 stays selected.
  if (!isNear) shift = 11;
  if (word_ & kTestsStencil && stencilBits_) {
    const uint32_t written = writes_ & stencilMask;
    // The stencil changes even if the pixel fails, so the surface may be written although the
    // answer is false.
    const uint32_t changed = Changed(word_ >> shift, stencil, stencil_ >> 8 & stencilMask, 0x100 >> stencilBits_);
    stencil = (stencil & ~written) | (changed & written);
    pixel = isLow ? (pixel & ~1u) | stencil >> 7 : (pixel & ~(stencilMask << 24)) | stencil << 24;
  }
  passes = passes && isNear;
  // A depth is stored only while the depth test is on; the write bit alone isn't enough.
  if (passes && word_ & kTestsDepth && writes_ & 0x100) pixel = isLow ? now << 1 | (pixel & 1) : (pixel & ~most) | now;
  std::memcpy(data, &pixel, image_.elementBytes);
  if (pixel != old) drawn_.Add(DrawnPixels::kDepths, targets_, data, image_.elementBytes);
  return passes;
}

}  // namespace host::chip
