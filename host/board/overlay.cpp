// Two overlays, each over the picture of one pipe: stretched in width, hidden by colour keys, and blended.
#include <algorithm>
#include <cmath>

#include "host/board/heads.h"

namespace host {

using chip::Image;
using chip::Stop;

namespace {

constexpr uint32_t kTaps = 8, kPhases = 16;

uint32_t Channel(uint32_t pixel, uint32_t k) { return pixel >> 10 * k & 0x3FF; }  // blue first, or V
// The top bits come again below, so that 0xFF gives 0x3FF and 0x80 gives 0x202.
uint32_t Widen(uint32_t byte) { return byte << 2 | byte >> 6; }

// Brightness from 16 to 235, colours around 128.
uint32_t ColourOfYuv(uint32_t y, uint32_t u, uint32_t v) {
  // Made signed before subtracting, or values below 16 and 128 would wrap. Brightness 235 without
  // colour comes to 254.9 of 255, which gives 1023 in all three channels.
  const double light = 1.164 * (int32_t(y) - 16), blue = int32_t(u) - 128, red = int32_t(v) - 128;
  auto part = [](double value) { return static_cast<uint32_t>(std::clamp(value * 1023 / 255 + 0.5, 0.0, 1023.0)); };
  return part(light + 1.596 * red) << 20 | part(light - 0.813 * red - 0.391 * blue) << 10 | part(light + 2.018 * blue);
}

// Both limits belong to the range, and one channel outside it is enough to fail.
bool IsInside(uint32_t pixel, uint32_t low, uint32_t high) {
  for (uint32_t k = 0; k < 3; ++k)
    if (Channel(pixel, k) < Channel(low, k) || Channel(pixel, k) > Channel(high, k)) return false;
  return true;
}

bool IsYuv(uint32_t format) { return format == kScanPackedYuv || format == kScanYuv32; }

}  // namespace

// Brings a pixel to ten bits a channel, red on top. Short channels are filled up with their own
// top bits: 31 of five bits gives 31 << 5 | 31 = 1023, 63 of six bits gives 63 << 4 | 15 = 1023.
// Palette indices and packed YUV have no case here, so callers must treat them first.
uint32_t Heads::ColourOf(uint32_t pixel, uint32_t format, bool isDeep) {
  auto widen = [pixel](uint32_t shift, uint32_t bits) {
    const uint32_t value = pixel >> shift & ((1u << bits) - 1);
    return value << (10 - bits) | value >> (2 * bits - 10);
  };
  if (isDeep) format = kScan101010;
  switch (format) {
    case 0x26:
    case 0x27: return widen(10, 5) << 20 | widen(5, 5) << 10 | widen(0, 5);
    case kScan565:
    case kScan565Texture: return widen(11, 5) << 20 | widen(5, 6) << 10 | widen(0, 5);
    case kScan32:
    case kScan888: return WidenColour(pixel);
    case kScan101010: return pixel & 0x3FFFFFFF;
    case kScanYuv32: return ColourOfYuv(pixel >> 16 & 0xFF, pixel >> 8 & 0xFF, pixel & 0xFF);
    default: Stop("no output shows pixels of format 0x%02X", format);
  }
}

void Heads::StoreOverlay(uint32_t unit, uint32_t offset, uint32_t value) {
  Overlay& overlay = overlays_[unit];
  if (offset == OverlayTaps(unit)) {
    uint32_t& index = Register(OverlayTapIndex(unit));
    for (const uint32_t shift : {kOverlayTapShift1, kOverlayTapShift2}) {
      const uint32_t tap = value >> shift & 0x7FF;
      // Bit 10 is the sign and the rest the size in 1/1024: 0x200 is 0.5, 0x600 is -0.5. The index
      // register moves on with each weight, two for a word, so a table can be sent without setting
      // it again.
      overlay.taps[index++ % overlay.taps.size()] = (tap & 0x400 ? -1 : 1) * double(tap & 0x3FF) / 1024;
    }
  } else if (offset == OverlayGammaBlue(unit)) {
    uint32_t& index = Register(OverlayGammaIndex(unit));
    // Writing blue stores the whole entry, so green and red must be in their registers by then.
    const uint32_t entries[] = {value, Register(OverlayGammaGreen(unit)), Register(OverlayGammaRed(unit))};
    for (uint32_t k = 0; k < 3; ++k) overlay.gamma[k][index & 0xFF] = entries[k] >> kOverlayGammaShift;
    if (value & kOverlayGammaNext) ++index;
  }
}

// Works on a picture that already shows the desktop, since blending reads what lies there. Each
// pixel is sampled from the source, clamped, turned into a ten-bit colour, tested against the key,
// blended and stored.
void Heads::DrawOverlay(uint32_t unit, const Image& desktop, Picture& picture) {
  const uint32_t mixer = Register(OverlayMixer(unit)), control = Register(PipeControl(OverlayPipe(unit)));
  if (!(mixer & kOverlayVisible) || !(control & kPipeEnable)) return;
  const PipeMode& mode = pipes_[unit].mode;
  const auto [zoom, viewLeft, viewTop] = pipes_[unit].view;
  const Overlay& overlay = overlays_[unit];
  const Image image = ImageOf(OverlayPipe(unit));
  const uint32_t layout = Register(PipeSurface(OverlayPipe(unit))), format = layout >> 24 & 0x3F;
  const uint32_t desktopFormat = Register(PipeSurface(unit)) >> 24 & 0x3F;
  const bool isYuv = IsYuv(format);

  auto span = [&](uint32_t word, uint32_t limit) {
    // The register names the last place itself, so 0 to 639 becomes 0 to 640 with the end outside,
    // cut at the picture's edge.
    const uint32_t first = word & kOverlayPlaceMask, last = word >> kOverlayLastShift & kOverlayPlaceMask;
    return std::pair(first, std::min(last + 1, limit));
  };
  const auto [left, right] = span(Register(OverlayColumns(unit)), picture.width);
  const auto [top, bottom] = span(Register(OverlayLines(unit)), picture.height);
  if (left >= right || top >= bottom) return;
  const uint32_t columnsAtOnce = control & kOverlayDoublesColumns ? 2 : 1,
                 linesAtOnce = control & kOverlayDoublesLines ? 2 : 1;
  const uint32_t start = Register(OverlaySourceStart(unit)), step = Register(OverlayStep(unit)) & 0xFFFF;
  const int32_t lastColumn = Register(OverlayLastColumn(unit)) >> 16;
  const uint32_t firstLine = Register(OverlayFirstLine(unit)), endLine = Register(OverlayEndLine(unit));
  // Checked before anything is read: endLine - 1 mustn't fall below firstLine, and the columns
  // read must lie in the surface.
  if (firstLine >= endLine || lastColumn >= int32_t(image.columns)) {
    Stop("overlay %u shows columns up to %d and lines %u to %u of a surface with %u columns", unit, lastColumn,
         firstLine, endLine, image.columns);
  }
  const uint32_t keyLow = Register(OverlayKeyLow(unit)), keyHigh = Register(OverlayKeyHigh(unit));
  const uint32_t clampLow = Register(OverlayClampLow(unit)), clampHigh = Register(OverlayClampHigh(unit));

  // A line of the source: brightness and colours, or red, green and blue, as bytes but for deep pixels.
  std::vector<std::array<double, 3>> line(lastColumn + 1);
  std::vector<uint8_t> alphas(lastColumn + 1, 0xFF);
  // The line decoded last stays in `line`, so lines that are doubled or repeated are read once.
  uint32_t lineRead = ~0u;
  auto read = [&](uint32_t y) {
    if (y == lineRead) return;
    lineRead = y;
    for (int32_t x = 0; x <= lastColumn; ++x) {
      uint32_t one = 1, pixel = 0;
      std::copy_n(image.Ahead(x, y, 0, one), image.elementBytes, reinterpret_cast<uint8_t*>(&pixel));
      if (format == kScanPackedYuv) {
        uint32_t other = 0;
        // Two neighbours share their colours: the even pixel carries the first and the odd one the
        // second, each beside its own brightness. Column 6 therefore looks at 7, and 7 at 6.
        std::copy_n(image.Ahead(x ^ 1, y, 0, one), image.elementBytes, reinterpret_cast<uint8_t*>(&other));
        const uint32_t pair[] = {x & 1 ? other : pixel, x & 1 ? pixel : other}, light = layout & kScanYuy2 ? 0 : 8;
        line[x] = {double(pixel >> light & 0xFF), double(pair[0] >> (8 - light) & 0xFF),
                   double(pair[1] >> (8 - light) & 0xFF)};
      } else if (isYuv) {
        line[x] = {double(pixel >> 16 & 0xFF), double(pixel >> 8 & 0xFF), double(pixel & 0xFF)};
      } else {
        const uint32_t colour = ColourOf(pixel, format, false);
        for (uint32_t k = 0; k < 3; ++k) line[x][k] = Channel(colour, k);
        // YUV and pixels of other sizes keep 0xFF, which blends as opaque.
        if (image.elementBytes == 4) alphas[x] = pixel >> 24;
      }
    }
  };
  // Between columns it weighs eight of them. Of sixteen places only the nearer half has weights of its own.
  auto sample = [&](uint32_t place) {
    auto column = [&](int32_t x) -> const std::array<double, 3>& { return line[std::clamp(x, 0, lastColumn)]; };
    // The lower 16 bits of `place` are a fraction, rounded to sixteenths; a full 16 carries into
    // the next column. 0x2D000 gives phase 13, nearer to column 3 than to 2, so the weights of
    // phase 3 are used back to front on columns -1 to 6, where -1 is read as 0.
    const uint32_t phase = ((place & 0xFFFF) + 0x800) >> 12;
    const int32_t x = (place >> 16) + phase / kPhases;
    if (!(control & kOverlayFilters) || phase % kPhases == 0)
      return column(control & kOverlayFilters ? x : place >> 16);
    const bool isFar = phase > kPhases / 2;
    const double* weights = &overlay.taps[((isFar ? kPhases - phase : phase) - 1) * kTaps];
    std::array<double, 3> sum = {};
    for (uint32_t tap = 0; tap < kTaps; ++tap)
      for (uint32_t k = 0; k < 3; ++k)
        sum[k] += weights[isFar ? kTaps - 1 - tap : tap] * column(x + int32_t(tap) - 3)[k];
    return sum;
  };

  for (uint32_t y = top; y < bottom; ++y) {
    // When the overlay is taller than its source, the last line is repeated.
    read(std::min(firstLine + (y - top) / linesAtOnce, endLine - 1));
    for (uint32_t x = left; x < right; ++x) {
      // Divided before multiplying, so that both columns of a doubled pair get the same place. A
      // step of 0x8000 moves on by half a source column.
      const uint32_t place = start + (x - left) / columnsAtOnce * step;
      std::array<double, 3> parts = sample(place);
      uint32_t bytes[3];
      for (uint32_t k = 0; k < 3; ++k) {
        // Limits count in fourths of bytes.
        const uint32_t unitsOfByte = isYuv ? 1 : 4;
        const double low = (clampLow >> 10 * k & 0x3FF) / 4 * unitsOfByte;
        // The division drops the lower two bits of a limit. For ten-bit colours the upper limit
        // gets 3 back, so that 0x3FF stays 1023 instead of 1020. std::clamp demands bounds in
        // order, hence std::max.
        const double high = (clampHigh >> 10 * k & 0x3FF) / 4 * unitsOfByte + (unitsOfByte - 1);
        bytes[k] = static_cast<uint32_t>(std::clamp(parts[k] + 0.5, low, std::max(low, high)));
      }
      uint32_t colour;
      if (isYuv) {
        colour = ColourOfYuv(bytes[0], bytes[1], bytes[2]);
      } else {
        if (!(control & kOverlayGammaOff))
          for (uint32_t k = 0; k < 3; ++k) bytes[k] = Widen(overlay.gamma[k][bytes[k] >> 2]);
        colour = bytes[2] << 20 | bytes[1] << 10 | bytes[0];
      }

      uint32_t& pixel = picture.pixels[y * picture.width + x];
      if (mixer & kOverlaySourceKey) {
        // A source key cuts out the overlay's own colours in the range, compared after clamping
        // and gamma.
        if (IsInside(colour, keyLow, keyHigh)) continue;
      } else if (keyLow != 0 || keyHigh != 0x3FFFFFFF) {
        // Without a source key the overlay shows only where the desktop's colour lies in the
        // range. The full range would let everything pass, so the desktop isn't read for it.
        uint32_t one = 1, below = 0;
        // Zoomed pixels go back to the desktop pixel they came from: with a zoom of 2, x = 101
        // reads column 50 of the view.
        const uint32_t column = mode.left + viewLeft + std::min(x / zoom, mode.width / zoom - 1),
                       row = mode.top + viewTop + std::min(y / zoom, mode.height / zoom - 1);
        std::copy_n(desktop.Ahead(column, row, 0, one), desktop.elementBytes, reinterpret_cast<uint8_t*>(&below));
        // An index counts as blue.
        below = desktopFormat == kScanPalette ? below << 2 : ColourOf(below, desktopFormat, mode.isDeepColour);
        if (!IsInside(below, keyLow, keyHigh)) continue;
      }
      if (mixer & kOverlayBlends) {
        const uint32_t under = desktopFormat == kScanPalette ? WidenColour(pipes_[unit].palette[pixel]) : pixel;
        // Alpha is taken from the source column at or left of the place, without filtering.
        const uint32_t own = alphas[std::min<int32_t>(place >> 16, lastColumn)];
        const uint32_t alpha = mixer & kOverlayConstantAlpha ? mixer >> kOverlayAlphaShift & 0xFF : own;
        uint32_t blended = 0;
        // Adding 127 rounds to the nearest: 1023 over 0 with an alpha of 128 gives 514.
        for (uint32_t k = 0; k < 3; ++k)
          blended |= (Channel(colour, k) * alpha + Channel(under, k) * (255 - alpha) + 127) / 255 << 10 * k;
        colour = blended;
      }
      // Over a palette desktop the picture holds indices, so a finished colour has to be marked as
      // one.
      pixel = desktopFormat == kScanPalette ? colour | kIsColour : colour;
    }
  }
}

}  // namespace host
