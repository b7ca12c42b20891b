/*
 * Works out where the levels of a texture lie in memory, once, and then answers samples from them.
 * A sample starts with parts of the sides: FromLevel picks the level and the face and turns the
 * parts into texels, Mixed weighs the neighbours if the filter asks for it, and Texel applies the
 * address modes, reads and unpacks. For cubes, CubeFace and OnCube have to turn a direction into a
 * face and a place on it first. Reading uncompressed texels ends the program if what was drawn
 * there hasn't arrived yet.
 */
#include "host/board/texture.h"

#include <algorithm>
#include <cmath>

namespace host::chip {

namespace {

// Tiled textures are addressed with fewer bits than their layout words have. Plain rows and tables aren't.
constexpr uint32_t kTiledTextureLimit = 4096;  // of their sides
constexpr uint32_t kTiledTextureReach = 2048;  // texels from the address, either way

constexpr uint32_t kLayoutHasBorder = 1u << 22, kLayoutIsYuy2 = 1u << 23;
constexpr uint32_t kFormatYuvPairs = 0x2E;

constexpr uint32_t kFaces = 6;

// Address modes: what lies beyond an edge.
enum Wrap : uint32_t {
  kAgain = 0,  // the texture once more
  kLastTexel = 1,
  kMirrored = 4,
  kMirroredOnce = 5,  // then the last texel
  kOwnBorder = 6,     // the texture's, or the colour where it has none
  kBorderColour = 7,
};
// Floor keeps positions within 2^30 on either side, so no real position can be mistaken for this.
constexpr int32_t kBeyond = INT32_MIN;  // no texel

// ---- Levels --------------------------------------------------------------------------------------------------------

// Levels of up to 16 x 16 texels share an image, in these places.
constexpr uint32_t kTailSide = 16, kTailWidth = 32;
// Indexed by the number of small levels before. Those of a square texture, with sides of 16, 8, 4,
// 2 and 1, fill the five places without touching each other.
constexpr struct { uint32_t x, y; } kTailPlaces[] = {{0, 0}, {16, 0}, {24, 0}, {16, 8}, {24, 8}};

// The unit needn't be a power of two, but not 0: 33 with a unit of 32 gives 64.
uint32_t RoundUp(uint32_t value, uint32_t unit) { return (value + unit - 1) / unit * unit; }

// Images that lie one behind the other begin at multiples of this.
uint32_t Alignment(const Image& image, bool early) {
  const uint32_t bits = image.bits;
  // Rows of 16 bits per texel begin at multiples of 64 bytes here, those of 4 bits at 32 instead
  // of 16.
  if (image.space != kMemoryVideo) return image.kind == Tiling::Rows ? std::max(4 * bits, 32u) : 64 * bits;
  uint32_t bytes;
  switch (image.kind) {
    case Tiling::Rows:
      bytes = bits == 32 ? 256 : 64;
      break;
    case Tiling::Source:
    case Tiling::Target:
      bytes = 128 * bits;
      break;
    default:
      // 8 bits per texel give 1024 bytes; from 16 bits on the limit of 2048 holds.
      bytes = std::min(128 * bits, 2048u);
      break;
  }
  return early ? bytes : bytes / 2;
}

// The unit grows with the image on early chips: 20 rows of 16 bits in the default kind are stored
// as 32, but 40 rows as 64.
uint32_t StoredRows(const Image& image, uint32_t height, bool early) {
  uint32_t unit;
  if (image.space != kMemoryVideo) {
    unit = 16;
  } else if (image.kind == Tiling::Rows) {
    unit = 2;
  } else if (image.kind == Tiling::Source || image.kind == Tiling::Target) {
    unit = early ? 32 : 16;
  } else if (!early) {
    unit = 32;
  } else if (image.bits == 32) {
    unit = height > 16 ? 32 : 16;
  } else {
    unit = height > 32 ? 64 : 32;
  }
  return RoundUp(height, unit);
}

uint32_t StoredBytes(const Image& image, uint32_t width, uint32_t height, uint32_t depth, bool early) {
  // The width is a multiple of 32 here, so dividing by 8 loses nothing. In plain rows, 100 x 50
  // texels of 16 bits take 16 * 50 * 128 / 8 = 12800 bytes.
  const uint32_t bytes = image.bits * StoredRows(image, height, early) * RoundUp(width, 32) / 8 * depth;
  return RoundUp(bytes, Alignment(image, early));
}

}  // namespace

// The unit and the drawn pixels are kept by address and have to outlive the texture. Layout, shape
// and levels are taken now, while Word reads the unit's registers anew, so a unit with changed
// words needs a new Texture.
Texture::Texture(const TextureUnit& unit, const VideoMemory& memory, uint32_t revision, const DrawnPixels& drawn,
                 const DrawnPixels::Surfaces& targets)
    : layout(unit.words[kPktUnitLayout - kPktUnitFilter]),
      filters((unit.words[0] & 0x1B) != 0),
      unit_(&unit),
      drawn_(&drawn),
      targets_(targets),
      shape_(static_cast<Shape>(layout >> 19 & 3)),
      kind_(unit.control >> 19 & 31),
      format_(layout >> 24 & 0x3F),
      border_(layout & kLayoutHasBorder ? 2 : 0) {
  const bool early = revision < 4;
  // The low 14 bits are cleared because each image puts its own width there. For a table, bits
  // 16-18 are replaced by 1.
  const uint32_t words = (shape_ == kTable ? (layout & ~0x70000u) | 1u << 16 : layout) & ~0x3FFFu;
  // One word holds the height in bits 0-13, the depth in bits 16-27 and the number of smaller
  // levels above.
  const uint32_t sizes = Word(kPktUnitHeight), smallerLevels = sizes >> 28, faces = IsCube() ? kFaces : 1;
  const uint32_t width = layout & 0x3FFF, height = sizes & 0x3FFF;
  const uint32_t depth = shape_ == kVolume ? std::max(sizes >> 16 & 0xFFF, 1u) : 1;
  if (border_ && depth > 1) Stop("a volume whose texels have a border");

  uint32_t address = Word(kPktUnitAddress), faceBytes = 0, smallLevels = 0;
  Image image(memory, address, words | (width + border_), depth << 16 | (height + border_), revision);
  isTiled_ = image.kind != Tiling::Stream && image.kind != Tiling::Rows;
  if (isTiled_ && std::max(width, height) >= kTiledTextureLimit)
    Stop("a tiled texture of %u x %u texels: its sides have to be below %u", width, height, kTiledTextureLimit);
  // Runs at least once, so levels_[0] exists, which Width, Height and Depth rely on.
  for (uint32_t level = 0; level <= smallerLevels; ++level) {
    // The first level keeps a side of 0, by which Exists tells that there is no texture. Smaller
    // levels stop shrinking at 1.
    auto shrunk = [level](uint32_t side) { return level ? std::max(side >> level, 1u) : side; };
    const uint32_t columns = shrunk(width) + border_, rows = shrunk(height) + border_, slices = shrunk(depth);
    // Both sides count, with their border: a level of 32 x 4 still has an image of its own.
    const bool isSmall = columns <= kTailSide && rows <= kTailSide;
    if (smallLevels == std::size(kTailPlaces)) Stop("a texture with %u small levels", smallLevels + 1);
    // Once a small level has come, the later ones stay in its image and differ in their place
    // alone. With 64 x 64 texels, the sides 64 and 32 get images of their own, and 16 down to 1
    // share the third.
    if (smallLevels == 0) {
      if (level) image = Image(memory, address, words | columns, slices << 16 | rows, revision);
      faceBytes = StoredBytes(image, columns, rows, slices, early);
      // The shared image has its full 32 x 16 texels even if its first level is smaller, or the
      // next face would begin too early.
      if (isSmall) faceBytes = std::max(faceBytes, StoredBytes(image, kTailWidth, kTailSide, slices, early));
    }
    const auto [x, y] = kTailPlaces[smallLevels];
    for (uint32_t face = 0; face < faces; ++face) {
      // All faces of one level are stored before the next level, so an entry's index is level *
      // faces + face.
      levels_.push_back({image, x, y, columns - border_, rows - border_, slices});
      levels_.back().image.address += face * faceBytes;
    }
    // The address needn't move on any more, as sides only shrink and the remaining levels are
    // small too.
    if (isSmall)
      ++smallLevels;
    else
      address += faces * faceBytes;
  }
}

// ---- Texels --------------------------------------------------------------------------------------------------------

int32_t Texture::Floor(double value) {
  constexpr int32_t kFarthest = 1 << 30;
  // Written this way round so that a value that isn't a number ends here as well. The limit leaves
  // room to add a neighbour or a level's place without overflow.
  if (!(value > -kFarthest)) return -kFarthest;
  if (value > kFarthest) return kFarthest;
  const auto cut = static_cast<int32_t>(value);
  // The cast cuts towards 0: -0.5 becomes 0, and this makes it -1.
  return cut - (value < cut);
}

int32_t Texture::Inside(int32_t at, uint32_t size, Axis axis) const {
  // As an unsigned number, a negative position is far too large, so one comparison tests both
  // edges. The size must not be 0, since some modes below divide by it.
  if (static_cast<uint32_t>(at) < size) return at;
  const int32_t sides = static_cast<int32_t>(size), last = sides - 1;
  const uint32_t mode = Word(kPktUnitWrap) >> 3 * axis & 7;
  // The remainder of a negative number is negative in C++: -1 with a unit of 8 has to become 7.
  auto rest = [at](int32_t unit) { return at % unit < 0 ? at % unit + unit : at % unit; };
  switch (mode) {
    case kAgain:
      return rest(sides);
    case kLastTexel:
      return std::clamp(at, 0, last);
    case kMirrored:
      // With 8 texels, 8 leads to 7 and 9 to 6, while -1 leads to 0.
      return std::min(rest(2 * sides), 2 * sides - 1 - rest(2 * sides));
    case kMirroredOnce:
      // -1 leads to 0 and -3 to 2; from -9 on the last texel stays.
      return std::min(at < 0 ? -1 - at : at, last);
    // With 8 texels, the right border is at 8 and the left one at 9.
    case kOwnBorder:
      // It lies behind the texels: first the one on the right, then the one on the left.
      if (border_) return at < 0 ? sides + 1 : sides;
      return kBeyond;
    case kBorderColour:
      return kBeyond;
    default:
      Stop("a texture with address mode %u", mode);
  }
}

const uint8_t* Texture::Ahead(const Level& level, int32_t x, int32_t y, int32_t z, uint32_t& count) const {
  if (isTiled_ && static_cast<uint32_t>(std::max(x, y)) >= kTiledTextureReach)
    Stop("texel (%d, %d) of a tiled texture: the 3D engine reaches %u from its address", x, y, kTiledTextureReach);
  const uint8_t* texels = level.image.Ahead(x + level.x, y + level.y, z, count);
  // The count is used as the image has left it, so just the texels that are handed out are
  // compared with the drawn ones.
  if (!drawn_->IsEmpty() && drawn_->Holds(texels, count * level.image.elementBytes, targets_))
    Stop("texture 0x%08X is read while what was drawn there is on its way", Word(kPktUnitAddress));
  return texels;
}

uint32_t Texture::Pixel(const Level& level, int32_t x, int32_t y, int32_t z) const {
  // Starts at 0, so that the upper bytes of narrower texels are defined.
  uint32_t one = 1, pixel = 0;
  const uint8_t* data = Ahead(level, x, y, z, one);
  std::copy_n(data, level.image.elementBytes, reinterpret_cast<uint8_t*>(&pixel));
  return pixel;
}

Colour Texture::Texel(const Level& level, int32_t x, int32_t y, int32_t z) const {
  x = Inside(x, level.width, kU);
  y = shape_ == kTable ? 0 : Inside(y, level.height, kV);
  if (shape_ == kVolume) z = Inside(z, level.depth, kW);
  // Comes before any access, so kBeyond never gets into an address.
  if (x == kBeyond || y == kBeyond || z == kBeyond) return ColourOfWord(Word(kPktUnitBorder), layout);

  if (level.image.kind == Tiling::Blocks) {
    uint32_t one = 1;
    const uint32_t column = x + level.x, row = y + level.y;
    if (std::max(column, row) >= kTiledTextureReach)
      Stop("texel (%d, %d) of a compressed texture: the 3D engine reaches %u from its address", x, y,
           kTiledTextureReach);
    // Blocks have 4 x 4 texels: column 6 and row 9 are texel (2, 1) of block (1, 2).
    return UnpackTexel(level.image.Ahead(column / 4, row / 4, z, one), layout, column % 4, row % 4);
  }
  if (level.image.elementBytes == 0)
    Stop("the 3D engine doesn't sample format 0x%02X in tiles of kind %u", format_,
         static_cast<uint32_t>(level.image.kind));
  if (format_ != kFormatYuvPairs) {
    const uint32_t pixel = Pixel(level, x, y, z);
    // An empty texel, with alpha 0, lets Mixed fade towards the key instead of mixing its colour
    // in.
    if (BlendsKey() && HasKey(PixelForKey(pixel, layout))) return {};
    return UnpackPixel(pixel, layout);
  }
  // Two pixels share their colour: Y U Y V, or U Y V Y.
  uint32_t pair = Pixel(level, x & ~1, y, z) | Pixel(level, x | 1, y, z) << 16;
  uint32_t first = layout & kLayoutIsYuy2 ? 0 : 8;
  auto part = [&](uint32_t shift) {
    uint32_t value = pair >> shift & 0xFF;
    // Widens 8 bits to 10 by repeating the upper two: 0xFF becomes 1023 and 0x80 becomes 514.
    return double(value << 2 | value >> 6);
  };
  // The channels still hold brightness and colour differences; nothing is converted to red, green
  // and blue here.
  return {part(first + (x & 1) * 16), part(8 - first), part(24 - first), kOne};
}

bool Texture::HasPixels() const {
  const uint32_t modes = Word(kPktUnitWrap);
  return levels_[0].image.kind != Tiling::Blocks && (modes & 7) <= kLastTexel && (modes >> 3 & 7) <= kLastTexel;
}

bool Texture::HasDetail() const {
  const uint32_t filter = Word(kPktUnitFilter), range = Word(kPktUnitWrap);
  // The upper two bytes hold the largest and the smallest level allowed, in sixteenths. If they
  // leave no choice and enlarging filters like shrinking, the detail can't change the result.
  const bool hasChoice = (range >> 24) > (range >> 16 & 0xFF);
  return (hasChoice && (filter >> 6 & 3) != 0) || (filter & 3) != (filter >> 3 & 3);
}

bool Texture::IsKey(const Place& place) const {
  if (Word(kPktUnitKeyMask) == 0 || BlendsKey()) return false;
  const int32_t column = Column(place.s), row = Row(place.t);
  // Takes the first level of the face and its nearest texel, whatever the filter says.
  const Level& level = levels_[place.face];
  const bool isPixel = column != kBeyond && row != kBeyond && level.image.kind != Tiling::Blocks;
  const uint32_t word =
      isPixel ? PixelForKey(Pixel(level, column, row, 0), layout) : WordOfColour(Texel(level, column, row, 0), layout);
  return HasKey(word);
}

// ---- Samples -------------------------------------------------------------------------------------------------------

// Of the texels around a point. Positions are rounded first, or single precision would spoil exact copies.
Colour Texture::Mixed(const Level& level, double x, double y, double z) const {
  const bool isVolume = shape_ == kVolume;
  // Half a texel is taken off because texels have their centres at halves: 3.5 gives texel 3
  // alone, 4 gives equal shares of 3 and 4.
  const double at[] = {std::round((x - 0.5) * 256) / 256, std::round((y - 0.5) * 256) / 256,
                       isVolume ? std::round((z - 0.5) * 256) / 256 : 0};
  const double first[] = {double(Floor(at[0])), double(Floor(at[1])), double(Floor(at[2]))};
  Colour colour{};
  for (int32_t corner = 0; corner < (isVolume ? 8 : 4); ++corner) {
    double weight = 1;
    int32_t texel[3];
    for (int32_t axis = 0; axis < 3; ++axis) {
      // Bit 0 of the corner steps along x, bit 1 along y, bit 2 along z. On flat textures z stays
      // at 0 with a weight of 1.
      const int32_t next = corner >> axis & 1;
      weight *= next ? at[axis] - first[axis] : first[axis] + 1 - at[axis];
      texel[axis] = static_cast<int32_t>(first[axis]) + next;
    }
    // A texel without weight must not be read: it may lie where reading would end the program.
    if (weight == 0) continue;
    const Colour part = Texel(level, texel[0], texel[1], texel[2]);
    for (uint32_t channel = 0; channel < 4; ++channel) colour[channel] += weight * part[channel];
  }
  return colour;
}

Colour Texture::Sample(double s, double t) const {
  const Level& level = levels_[0];
  const double x = s * level.width, y = t * level.height;
  return filters ? Mixed(level, x, y, 0) : Texel(level, Floor(x), Floor(y), 0);
}

Colour Texture::FromLevel(uint32_t number, const Place& place, bool isMixed) const {
  const uint32_t faces = IsCube() ? kFaces : 1;
  // Numbers beyond the smallest level give the smallest. In a cube with 3 levels, number 5 and
  // face 4 lead to entry 2 * 6 + 4 = 16.
  const Level& level = levels_[std::min<size_t>(number, levels_.size() / faces - 1) * faces + place.face];
  const double x = place.s * level.width, y = place.t * level.height, z = IsVolume() ? place.r * level.depth : 0;
  return isMixed ? Mixed(level, x, y, z) : Texel(level, Floor(x), Floor(y), Floor(z));
}

Colour Texture::Sample(const Place& place, double detail) const {
  const uint32_t filter = Word(kPktUnitFilter), range = Word(kPktUnitWrap);
  // In sixteenths, from -4 on.
  const double bias = (static_cast<int32_t>(filter << 7) >> 23) / 16.0 + 4;
  // The upper limit is raised to the lower one if need be, since clamp requires them in order.
  const double level =
      std::clamp(detail + bias, (range >> 16 & 0xFF) / 16.0, std::max(range >> 24, range >> 16 & 0xFF) / 16.0);
  // Decided before the limits are applied, so a range that begins at level 2 doesn't turn
  // enlarging into shrinking.
  const bool isEnlarged = detail + bias <= 0;
  const bool isMixed = filter >> (isEnlarged ? 3 : 0) & 3;
  switch (filter >> 6 & 3) {
    case 0:
      return FromLevel(0, place, isMixed);
    case 1:
      return FromLevel(static_cast<uint32_t>(level + 0.5), place, isMixed);
  }
  // Level 1.25 is three quarters of level 1 and one quarter of level 2. The level isn't negative,
  // so the casts below round down.
  const double share = level - std::floor(level);
  const Colour larger = FromLevel(static_cast<uint32_t>(level), place, isMixed);
  if (share == 0) return larger;
  const Colour smaller = FromLevel(static_cast<uint32_t>(level) + 1, place, isMixed);
  Colour colour;
  for (uint32_t i = 0; i < 4; ++i) colour[i] = larger[i] + (smaller[i] - larger[i]) * share;
  return colour;
}

Colour Texture::LookUp(const Colour& index) const {
  // Kinds other than kByAlphaRed are read as green and blue, so callers ask IsLookedUp first.
  const double u = kind_ == kByAlphaRed ? index[kAlpha] : index[kGreen];
  const double v = kind_ == kByAlphaRed ? index[kRed] : index[kBlue];
  return Sample(u / 1024, v / 1024);
}

// ---- Cubes ---------------------------------------------------------------------------------------------------------

namespace {

// Right, down and outwards on each face: axis and direction.
constexpr struct {
  // Axes count from 1, since a 0 could carry no sign: -3 is the negative z direction.
  int8_t right, down, out;
} kCubeFaces[kFaces] = {{-3, -2, 1}, {3, -2, -1}, {1, 3, 2}, {1, -3, -2}, {1, -2, 3}, {-1, -2, -3}};

}  // namespace

uint32_t CubeFace(double x, double y, double z) {
  const double parts[] = {x, y, z};
  uint32_t axis = std::abs(x) >= std::abs(y) ? 0 : 1;
  // Ties go to x before y, and to either of them before z. The direction (-3, 1, 2) hits face 1.
  if (std::abs(z) > std::abs(parts[axis])) axis = 2;
  return 2 * axis + (parts[axis] < 0);
}

// The face may be another one than CubeFace would choose; the place can then lie outside 0 to 1.
// On face 0, (2, 1, 0) gives s = (0 / 2 + 1) / 2 = 0.5 and t = (-1 / 2 + 1) / 2 = 0.25.
Texture::Place OnCube(uint32_t face, double x, double y, double z) {
  const double parts[] = {x, y, z};
  auto along = [&](int8_t axis) { return axis < 0 ? -parts[-axis - 1] : parts[axis - 1]; };
  const auto& [right, down, out] = kCubeFaces[face];
  const double length = along(out);
  return {(along(right) / length + 1) / 2, (along(down) / length + 1) / 2, 0, face};
}

}  // namespace host::chip
