/*
 * Keeps the display pipes' registers, moves their raster lines and builds the picture that an
 * output shows. A new start address stays in the registers until ShowRequested makes it the one to
 * scan, at a blank or at once if the control word asks for that. Pass and PassToBlank bring the
 * blanks. Look finds the output's pipe, and Scan turns its surface into ten-bit channels and has
 * the overlay and the pointer drawn over them. The setters and Look take the shared lock
 * themselves; Load, Store and the Pass methods don't.
 */
#include "host/board/heads.h"

#include <algorithm>

namespace host {

using chip::Image;
using chip::Stop;

Heads::Heads(const chip::VideoMemory& memory, uint32_t revision, std::recursive_mutex& working)
    : memory_(memory), revision_(revision), working_(working) {
  connections_.fill(kNoPipe);
  for (uint32_t i = 0; i < kDisplayPipes; ++i) pipes_[i].line = 17 * i;  // they don't keep step
  for (Pipe& pipe : pipes_) {
    for (uint32_t i = 0; i < 1024; ++i) pipe.ramp.red[i] = pipe.ramp.green[i] = pipe.ramp.blue[i] = i << 6;
  }
}

// ---- Registers -----------------------------------------------------------------------------------------------------

uint32_t Heads::Load(uint32_t offset) {
  for (uint32_t unit = 0; unit < 2; ++unit) {
    const Pipe& pipe = pipes_[unit];
    const uint32_t blankLine = std::max(pipe.mode.height, 1u) - 1;
    if (offset == PipeCurrentLine(unit)) return pipe.line;
    if (offset == PipeBlankLine(unit)) return blankLine;
    if (offset == PipeFlipLine(unit)) return blankLine << kPipeFlipLineShift;
    if (offset == PointerColour(unit)) return SelectedColour(unit);
  }
  return Register(offset);
}

void Heads::Store(uint32_t offset, uint32_t value) {
  for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe) {
    if (offset == PipeControl(pipe)) return StoreControl(pipe, value);
  }
  for (uint32_t unit = 0; unit < 2; ++unit) {
    // Goes to the entry that PointerControl selects at this moment, so the index has to be written
    // before the colour.
    if (offset == PointerColour(unit)) SelectedColour(unit) = value;
  }
  for (uint32_t unit = 0; unit < kOverlayUnits; ++unit) StoreOverlay(unit, offset, value);
  Register(offset) = value;
}

bool Heads::IsOverlay(uint32_t pipe) const {
  // Pipes 0 and 1 are never overlays. Connecting an output to a later pipe makes it an ordinary
  // one, with blanks of its own.
  return pipe >= 2 && std::find(connections_.begin(), connections_.end(), pipe) == connections_.end();
}

uint32_t& Heads::SelectedColour(uint32_t unit) {
  return pointerColours_[unit][Register(PointerControl(unit)) >> kPointerIndexShift & 15];
}

void Heads::StoreControl(uint32_t pipe, uint32_t value) {
  constexpr uint32_t kOwn = kPipeShown | kPipeBlankToggle;
  uint32_t& control = Register(PipeControl(pipe));
  // The shown buffer and the blank toggle belong to the pipe: a write leaves both as they are.
  control = (control & kOwn) | (value & ~kOwn);
  const bool isShowing = control & kPipeEnable || IsOverlay(pipe);
  if (isShowing && control & kPipeImmediate << PipeFieldShift(pipe)) ShowRequested(pipe);
}

void Heads::ShowRequested(uint32_t pipe) {
  uint32_t& control = Register(PipeControl(pipe));
  uint32_t buffer = (control >> PipeFieldShift(pipe) & kPipeBuffer) >> kPipeBufferShift;
  control = (control & ~kPipeShown) | buffer << kPipeShownShift;
  // A copy, so that later writes to the start address don't move the picture before the next call.
  // The space in the low two bits stays for Image to take apart.
  pipes_[pipe].address = Register(PipeStartAddress(pipe, buffer)) & ~kPipeFieldParity;
}

// ---- Raster --------------------------------------------------------------------------------------------------------

uint32_t Heads::Pass(uint32_t lines) {
  uint32_t blanks = 0;
  for (uint32_t i = 0; i < kDisplayPipes; ++i) {
    if (!IsOn(i)) continue;
    Pipe& pipe = pipes_[i];
    const uint32_t height = pipe.mode.height, all = height + kBlankLines;
    const uint32_t linesToBlank = (pipe.line < height ? height : height + all) - pipe.line;
    pipe.line = (pipe.line + lines) % all;
    // A round has at least kBlankLines lines, even at height 0, so within that limit no pipe
    // passes two blanks in one call.
    if (lines < linesToBlank) continue;
    BeginBlank(i);
    blanks |= 1u << i;
  }
  return blanks;
}

bool Heads::PassToBlank(uint32_t pipe) {
  if (!IsOn(pipe)) return false;
  // Pass sees a whole round ahead of this line, so it doesn't report the same blank again.
  pipes_[pipe].line = pipes_[pipe].mode.height;
  BeginBlank(pipe);
  return true;
}

void Heads::BeginBlank(uint32_t pipe) {
  ShowRequested(pipe);
  // IsOn is false for an overlay, so Pass skips it and it has its blank together with its pipe.
  // The call nests only once, as an overlay is pipe 2 or higher and takes the first branch.
  if (pipe >= 2) Register(PipeControl(pipe)) ^= kPipeBlankToggle;
  else if (IsOverlay(OverlayPipe(pipe))) BeginBlank(OverlayPipe(pipe));
}

// ---- Settings ------------------------------------------------------------------------------------------------------

void Heads::SetMode(uint32_t pipe, const PipeMode& mode) {
  std::lock_guard lock(working_);
  pipes_.at(pipe).mode = mode;
  pipes_.at(pipe).view = {};
}

void Heads::SetView(uint32_t pipe, const PipeView& view) {
  std::lock_guard lock(working_);
  const PipeMode& mode = pipes_.at(pipe).mode;
  // With a width of 1024 and zoom 2, 512 columns are seen, so left ends at 512. The zoom is a
  // divisor and must not be 0.
  pipes_.at(pipe).view = {view.zoom, std::min(view.left, mode.width - mode.width / view.zoom),
                          std::min(view.top, mode.height - mode.height / view.zoom)};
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
  auto drawOverlay = [&] {
    if (index < kOverlayUnits && IsOverlay(OverlayPipe(index))) DrawOverlay(index, image, picture);
  };
  // SetView keeps the view within the mode's rectangle, so this check covers enlarged pictures as
  // well.
  if (mode.left + mode.width > image.columns) {
    Stop("pipe %u shows columns %u to %u of a surface with %u", index, mode.left, mode.left + mode.width,
         image.columns);
  }

  // Tables for each channel of a pixel hold the finished colour.
  std::array<uint32_t, 1024> red, green, blue;
  auto fill = [&](uint32_t redBits, uint32_t greenBits, uint32_t blueBits) {
    // A narrow value is repeated until it fills ten bits.
    auto entry = [](uint32_t i, uint32_t bits) { return i << (10 - bits) | i >> (2 * bits - 10); };
    // Full stays full: five bits of 31 become 1023, and eight bits of 0x80 become 0x202. Only the
    // upper ten of the ramp's sixteen bits go on to the channel's place.
    for (uint32_t i = 0; i < 1u << redBits; ++i) red[i] = uint32_t(pipe.ramp.red[entry(i, redBits)] >> 6) << 20;
    for (uint32_t i = 0; i < 1u << greenBits; ++i) green[i] = uint32_t(pipe.ramp.green[entry(i, greenBits)] >> 6) << 10;
    for (uint32_t i = 0; i < 1u << blueBits; ++i) blue[i] = pipe.ramp.blue[entry(i, blueBits)] >> 6;
  };
  bool isDeep = format == kScan101010 || (format == kScan32 && mode.isDeepColour);
  if (format == kScan565 || format == kScan565Texture) fill(5, 6, 5);
  else if (isDeep) fill(10, 10, 10);
  else fill(8, 8, 8);

  picture.width = mode.width;
  picture.height = mode.height;
  picture.pixels.resize(mode.width * mode.height);
  uint32_t* out = picture.pixels.data();
  const auto [zoom, left, top] = pipe.view;
  auto scan = [&]<typename Pixel>(Pixel, auto colourOf) {
    // A size that the enlargement doesn't divide ends with the last pixel once more.
    const uint32_t columns = mode.width / zoom;
    for (uint32_t y = 0; y < mode.height; ++y) {
      uint32_t* const end = out + mode.width;
      // With 600 rows and zoom 7, 85 rows are seen and fill 595; the last five show row 84 again.
      const uint32_t row = mode.top + top + std::min(y / zoom, mode.height / zoom - 1);
      for (uint32_t x = 0; x < columns;) {
        uint32_t count = columns - x;
        // Ahead cuts count down to the pixels that lie together, so a row of a tiled surface is
        // read run by run.
        auto* data = reinterpret_cast<const Pixel*>(image.Ahead(mode.left + left + x, row, 0, count));
        if (zoom == 1)
          for (uint32_t i = 0; i < count; ++i) *out++ = colourOf(data[i]);
        else
          for (uint32_t i = 0; i < count; ++i) out = std::fill_n(out, zoom, colourOf(data[i]));
        x += count;
      }
      while (out < end) *out = out[-1], ++out;
    }
  };
  switch (format) {
    case kScanPalette: {
      std::array<uint32_t, 256> colours;
      std::transform(pipe.palette.begin(), pipe.palette.end(), colours.begin(), [&](uint32_t colour) {
        return red[colour >> 16 & 0xFF] | green[colour >> 8 & 0xFF] | blue[colour & 0xFF];
      });
      // Here a pointer has indexes, too. An overlay has colours.
      scan(uint8_t(), [](uint32_t pixel) { return pixel; });
      drawOverlay();
      DrawPointer(index, true, picture);
      // The lookup has to come after the pointer, whose indexes need the palette too. Pixels
      // marked with kIsColour are finished and just lose the mark.
      for (uint32_t& pixel : picture.pixels) pixel = pixel & kIsColour ? pixel & ~kIsColour : colours[pixel];
      return;
    }
    case kScan565:
    case kScan565Texture:
      scan(uint16_t(), [&](uint32_t pixel) {
        return red[pixel >> 11] | green[pixel >> 5 & 0x3F] | blue[pixel & 0x1F];
      });
      break;
    case kScan32:
    case kScan888:
    case kScan101010:
      if (isDeep) {
        scan(uint32_t(), [&](uint32_t pixel) {
          return red[pixel >> 20 & 0x3FF] | green[pixel >> 10 & 0x3FF] | blue[pixel & 0x3FF];
        });
      } else {
        scan(uint32_t(), [&](uint32_t pixel) {
          return red[pixel >> 16 & 0xFF] | green[pixel >> 8 & 0xFF] | blue[pixel & 0xFF];
        });
      }
      break;
    // A television's colours pass no ramp.
    case kScanYuv32:
      scan(uint32_t(), [&](uint32_t pixel) { return ColourOf(pixel, format, false); });
      break;
    default: Stop("pipe %u can't show pixels of format 0x%02X", index, format);
  }
  drawOverlay();
  DrawPointer(index, false, picture);
}

// ---- Pointers ------------------------------------------------------------------------------------------------------

namespace {

// Weighs each ten-bit channel by itself and adds half of opaque to round to the nearest: 0 under
// 1023 at alpha 16 of 31 gives 528. Alpha must not exceed opaque, or the subtraction wraps.
uint32_t Blend(uint32_t pixel, uint32_t over, uint32_t alpha, uint32_t opaque) {
  uint32_t blended = 0;
  for (uint32_t shift : {0, 10, 20}) {
    const uint32_t from = pixel >> shift & 0x3FF, to = over >> shift & 0x3FF;
    blended |= (from * (opaque - alpha) + to * alpha + opaque / 2) / opaque << shift;
  }
  return blended;
}

}  // namespace

// Its colours don't pass the ramp, unless they are indexes into the palette, as the picture's pixels are then.
void Heads::DrawPointer(uint32_t pipe, bool isIndexed, Picture& picture) {
  // Two units serve four pipes: the lowest bit of the pipe picks the unit, and the unit's select
  // bit says whether the lower or the upper pair shows it.
  const uint32_t unit = pipe & 1, mode = Register(PointerControl(unit)) & kPointerMode;
  const bool isOfSecondKind = Register(PointerUnitSelect(unit)) & kPointerSecondHalf;
  if (mode == kPointerOff || isOfSecondKind != (pipe >= 2)) return;
  const bool isMono = mode == kPointerMono;
  const uint32_t format = Register(PointerImageFormat(unit));
  if ((!isMono && mode != kPointerColours) || format != (isMono ? kMonoPointerFormat : kColourPointerFormat))
    Stop("pointer %u has mode %u and an image of format 0x%08X", unit, mode, format);

  const uint32_t address = Register(PointerImageAddress(unit)), position = Register(PointerPosition(unit));
  const uint32_t rowBytes = isMono ? kMonoPointerRowBytes : kColourPointerRowBytes;
  const uint8_t* image = memory_.At(address & 3, address & ~3u, kPointerSize * rowBytes);
  // Wraps where the image begins outside.
  const uint32_t left = (position >> kPointerXShift & kPointerPositionMask) - kPointerSize;
  const uint32_t top = (position >> kPointerYShift & kPointerPositionMask) - kPointerSize;

  for (uint32_t y = 0; y < kPointerSize; ++y) {
    for (uint32_t x = 0; x < kPointerSize; ++x) {
      if (left + x >= picture.width || top + y >= picture.height) continue;
      const auto planes = [&](uint32_t first, uint32_t count) {
        uint32_t bits = 0;
        for (uint32_t i = 0; i < count; ++i) {
          // Each plane has eight bytes of a row, with the leftmost pixel in the lowest bit: x = 10
          // is bit 2 of byte 1.
          const uint32_t byte = image[y * rowBytes + 8 * (first + i) + x / 8];
          bits |= (byte >> x % 8 & 1) << i;
        }
        return bits;
      };
      const auto colourAt = [&](uint32_t index) {
        const uint32_t colour = pointerColours_[unit][index];
        return isIndexed ? colour & 0xFF : WidenColour(colour);
      };
      uint32_t& pixel = picture.pixels[(top + y) * picture.width + left + x];
      if (isMono) {
        const uint32_t bit = planes(kPlaneXor, 1);
        // AND 0 sets colour 0 or 1 by the XOR bit; AND 1 keeps the pixel or, with XOR 1, inverts
        // it. An index is inverted in eight bits to stay an index, a colour in thirty so that
        // kIsColour survives.
        if (!planes(kPlaneAnd, 1)) pixel = colourAt(bit);
        else if (bit) pixel ^= isIndexed && !(pixel & kIsColour) ? 0xFF : 0x3FFFFFFF;
        continue;
      }
      constexpr uint32_t kOpaque = 31;
      const uint32_t colour = colourAt(planes(kPlaneIndex, 4)), alpha = planes(kPlaneAlpha, 5);
      // Indexes can't be mixed: without inversion, alpha of 16 and up replaces the index below,
      // and less leaves it.
      if (planes(kPlaneInvert, 1)) pixel ^= colour;
      else if (!isIndexed) pixel = Blend(pixel, colour, alpha, kOpaque);
      else if (alpha > kOpaque / 2) pixel = colour;
    }
  }
}

}  // namespace host
