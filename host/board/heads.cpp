#include "host/board/heads.h"

#include <algorithm>

namespace host {

using chip::Image;
using chip::Stop;

Heads::Heads(const chip::VideoMemory& memory, uint32_t revision, std::recursive_mutex& working)
    : memory_(memory), revision_(revision), working_(working) {
  connections_.fill(kNoPipe);
  for (Pipe& pipe : pipes_) {
    for (uint32_t i = 0; i < 1024; ++i) pipe.ramp.red[i] = pipe.ramp.green[i] = pipe.ramp.blue[i] = i << 6;
  }
}

// ---- Registers -----------------------------------------------------------------------------------------------------

uint32_t Heads::Load(uint32_t offset) { return Register(offset); }

void Heads::Store(uint32_t offset, uint32_t value) {
  for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe) {
    if (offset == PipeControl(pipe)) return StoreControl(pipe, value);
  }
  Register(offset) = value;
}

void Heads::StoreControl(uint32_t pipe, uint32_t value) {
  constexpr uint32_t kOwn = kPipeShown | kPipeBlankToggle;
  uint32_t& control = Register(PipeControl(pipe));
  control = (control & kOwn) | (value & ~kOwn);
  if (control & kPipeEnable && control & kPipeImmediate << PipeFieldShift(pipe)) ShowRequested(pipe);
}

void Heads::ShowRequested(uint32_t pipe) {
  uint32_t& control = Register(PipeControl(pipe));
  uint32_t buffer = (control >> PipeFieldShift(pipe) & kPipeBuffer) >> kPipeBufferShift;
  control = (control & ~kPipeShown) | buffer << kPipeShownShift;
  pipes_[pipe].address = Register(PipeStartAddress(pipe, buffer)) & ~kPipeFieldParity;
}

// ---- Settings ------------------------------------------------------------------------------------------------------

void Heads::SetMode(uint32_t pipe, const PipeMode& mode) {
  std::lock_guard lock(working_);
  pipes_.at(pipe).mode = mode;
}

void Heads::Connect(uint32_t output, uint32_t pipe) {
  std::lock_guard lock(working_);
  connections_.at(output) = pipe;
}

void Heads::SetPalette(uint32_t pipe, const Palette& palette) {
  std::lock_guard lock(working_);
  pipes_.at(pipe).palette = palette;
}

void Heads::SetRamp(uint32_t pipe, const Ramp& ramp) {
  std::lock_guard lock(working_);
  pipes_.at(pipe).ramp = ramp;
}

// ---- Scanning ------------------------------------------------------------------------------------------------------

Image Heads::ImageOf(uint32_t pipe) {
  return Image(memory_, pipes_[pipe].address, Register(PipeSurface(pipe)), 0, revision_);
}

Picture Heads::Look(uint32_t output) {
  std::lock_guard lock(working_);
  Picture picture;
  uint32_t pipe = connections_.at(output);
  if (pipe != kNoPipe && IsOn(pipe)) Scan(pipe, picture);
  return picture;
}

void Heads::Scan(uint32_t index, Picture& picture) {
  const Pipe& pipe = pipes_[index];
  const PipeMode& mode = pipe.mode;
  Image image = ImageOf(index);
  const uint32_t format = Register(PipeSurface(index)) >> 24 & 0x3F;
  if (mode.left + mode.width > image.columns) {
    Stop("pipe %u shows columns %u to %u of a surface with %u", index, mode.left, mode.left + mode.width,
         image.columns);
  }

  // Tables for each channel of a pixel hold the finished colour.
  std::array<uint32_t, 1024> red, green, blue;
  auto fill = [&](uint32_t redBits, uint32_t greenBits, uint32_t blueBits) {
    // A narrow value is repeated until it fills ten bits.
    auto entry = [](uint32_t i, uint32_t bits) { return i << (10 - bits) | i >> (2 * bits - 10); };
    for (uint32_t i = 0; i < 1u << redBits; ++i) red[i] = uint32_t(pipe.ramp.red[entry(i, redBits)] >> 6) << 20;
    for (uint32_t i = 0; i < 1u << greenBits; ++i) green[i] = uint32_t(pipe.ramp.green[entry(i, greenBits)] >> 6) << 10;
    for (uint32_t i = 0; i < 1u << blueBits; ++i) blue[i] = pipe.ramp.blue[entry(i, blueBits)] >> 6;
  };
  bool isDeep = format == kScan101010 || (format == kScan32 && mode.isDeepColour);
  if (format == kScan565) fill(5, 6, 5);
  else if (isDeep) fill(10, 10, 10);
  else fill(8, 8, 8);

  picture.width = mode.width;
  picture.height = mode.height;
  picture.pixels.resize(mode.width * mode.height);
  uint32_t* out = picture.pixels.data();
  auto scan = [&]<typename Pixel>(Pixel, auto colourOf) {
    for (uint32_t y = 0; y < mode.height; ++y) {
      for (uint32_t x = 0; x < mode.width;) {
        uint32_t count = mode.width - x;
        auto* data = reinterpret_cast<const Pixel*>(image.Ahead(mode.left + x, mode.top + y, 0, count));
        for (uint32_t i = 0; i < count; ++i) *out++ = colourOf(data[i]);
        x += count;
      }
    }
  };
  switch (format) {
    case kScanPalette: {
      std::array<uint32_t, 256> colours;
      std::transform(pipe.palette.begin(), pipe.palette.end(), colours.begin(), [&](uint32_t colour) {
        return red[colour >> 16 & 0xFF] | green[colour >> 8 & 0xFF] | blue[colour & 0xFF];
      });
      return scan(uint8_t(), [&](uint32_t pixel) { return colours[pixel]; });
    }
    case kScan565:
      return scan(uint16_t(), [&](uint32_t pixel) {
        return red[pixel >> 11] | green[pixel >> 5 & 0x3F] | blue[pixel & 0x1F];
      });
    case kScan32:
    case kScan888:
    case kScan101010:
      if (isDeep) {
        return scan(uint32_t(), [&](uint32_t pixel) {
          return red[pixel >> 20 & 0x3FF] | green[pixel >> 10 & 0x3FF] | blue[pixel & 0x3FF];
        });
      }
      return scan(uint32_t(), [&](uint32_t pixel) {
        return red[pixel >> 16 & 0xFF] | green[pixel >> 8 & 0xFF] | blue[pixel & 0xFF];
      });
    default: Stop("pipe %u can't show pixels of format 0x%02X", index, format);
  }
}

}  // namespace host
