// Codes pictures as MPEG-2 has them, sends them to the driver's decoder, and foretells what comes out.
#pragma once

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <memory>
#include <vector>

#include "host/engine/film_device.h"

// A picture in three planes; the colours have half the columns and rows.
struct Film {
  // Starts as black: 16 for Y, 128 for both colours. Read returns this picture unchanged when it
  // can't lock the surface.
  Film(int width, int height) : width(width), height(height) {
    for (int k = 0; k < 3; ++k) planes[k].assign(Width(k) * Height(k), k ? 128 : 16);
  }
  int Width(int k) const { return k ? width / 2 : width; }
  int Height(int k) const { return k ? height / 2 : height; }
  // Neither form checks its coordinates, so callers keep them within the plane; HalfSample clamps
  // for that reason.
  uint8_t& At(int k, int x, int y) { return planes[k][y * Width(k) + x]; }
  int At(int k, int x, int y) const { return planes[k][y * Width(k) + x]; }

  int width, height;
  std::vector<uint8_t> planes[3];  // Y, Cb, Cr
};

using Block = std::array<int, 64>;
// Covers 16 x 16 samples of Y and 8 x 8 of either colour. SendPart encodes it for the driver, and
// Foretell computes from the same fields what the decoder has to produce.
struct Macroblock {
  // Counts along the rows from the top left: in a picture 96 wide, which has 6 columns, address 8
  // is column 2 of row 1.
  int address = 0;
  int skips = 0;        // that follow and are like this one
  uint32_t type = kMacroblockIntra;  // DxvaMacroblockType
  // In half samples. 0 is forward and 1 backward; with field motion these serve the even lines,
  // and 2 and 3 the odd ones.
  DXVA_MVvalue vectors[4] = {};
  // Four of Y, left to right and then down, then Cb and Cr. With field residuals the first two
  // hold the even lines of Y and the next two the odd lines.
  Block blocks[6] = {};  // what is added; samples less 128 where nothing is predicted
};

// Send writes the picture parameters, opens the picture on the device and passes the macroblocks
// on in parts. SendPart packs a part into the current pair of buffers and executes it; Read then
// fetches the picture for comparison with Foretell's. Check IsReady first, because Send uses the
// surfaces without looking whether they exist.
class FilmPlayer {
 public:
  static constexpr int kBuffers = 2;

  FilmPlayer(host::DirectDraw& directDraw, int width, int height)
      : directDraw(directDraw),
        width(width),
        height(height),
        mode{DXVA_ModeMPEG2_B, 0xB},
        device(directDraw, DXVA_ModeMPEG2_B, {width, height}, &mode, sizeof(mode)) {
    // Leaves the surfaces null, which is how IsReady learns of the failure.
    if (device.Result() != DD_OK) return;
    parameters = MakeBuffer(DXVA_PICTURE_DECODE_BUFFER);
    for (int i = 0; i < kBuffers; ++i) {
      controls[i] = MakeBuffer(DXVA_MACROBLOCK_CONTROL_BUFFER);
      residuals[i] = MakeBuffer(DXVA_RESIDUAL_DIFFERENCE_BUFFER);
    }
    // Four, so that a picture can be decoded while two others serve as its references.
    for (auto& picture : pictures)
      picture = directDraw.Create({.width = DWORD(width), .height = DWORD(height), .format = host::CodedFormat(FourCC("YV12"))});
  }
  bool IsReady() const {
    const auto isThere = [](auto& surface) { return surface != nullptr; };
    return parameters && std::all_of(std::begin(controls), std::end(controls), isThere) &&
           std::all_of(std::begin(residuals), std::end(residuals), isThere) &&
           std::all_of(std::begin(pictures), std::end(pictures), isThere);
  }

  // One picture, in so many calls. References by index; both -1: it predicts nothing.
  HRESULT Send(int picture, const std::vector<Macroblock>& macroblocks, int forward = -1, int backward = -1, int calls = 1) {
    DXVA_PictureParameters head = {};
    head.wDecodedPictureIndex = picture;
    // 0xFFFF is DXVA's index for no reference.
    head.wForwardRefPictureIndex = forward < 0 ? 0xFFFF : forward;
    head.wBackwardRefPictureIndex = backward < 0 ? 0xFFFF : backward;
    // The width has to be a multiple of 16, while the height is rounded up: 40 lines need 3 rows,
    // sent as 2.
    head.wPicWidthInMBminus1 = width / 16 - 1;
    head.wPicHeightInMBminus1 = (height + 15) / 16 - 1;
    head.bMacroblockWidthMinus1 = head.bMacroblockHeightMinus1 = 15;
    head.bBlockWidthMinus1 = head.bBlockHeightMinus1 = head.bBPPminus1 = 7;
    head.bPicStructure = 3;
    // Also selects the short records in SendPart, which have no room for vectors.
    head.bPicIntra = forward < 0 && backward < 0;
    head.bPicBackwardPrediction = backward >= 0;
    // 4:2:0, hence two colour blocks beside the four of Y.
    head.bChromaFormat = 1;
    // Residuals have eight bits, and the overflow blocks carry the remainder.
    head.bPicSpatialResid8 = head.bPicOverflowBlocks = 1;
    Write(*parameters, &head, sizeof(head));
    // A picture that couldn't be begun isn't ended either.
    HRESULT result = device.Begin(*pictures[picture], picture);
    if (result != DD_OK) return result;
    size_t done = 0;
    for (int call = 0; call < calls && result == DD_OK; ++call) {
      // Multiplying before dividing leaves no macroblock over: 10 in 3 calls end at 3, 6 and 10.
      // With more calls than macroblocks some parts are empty.
      const size_t end = macroblocks.size() * (call + 1) / calls;
      result = SendPart({macroblocks.begin() + done, macroblocks.begin() + end}, head.bPicIntra);
      done = end;
      // Runs after the last call too, and after one that failed.
      if (between) between();
    }
    // Closes the picture even when a call failed; the caller gets the result of that call.
    device.End();
    return result;
  }

  Film Read(int index) {
    Film film(width, height);
    host::DrawSurface::Pixels pixels;
    if (pictures[index]->Lock(pixels, nullptr, DDLOCK_READONLY) != DD_OK) return film;
    const uint8_t* at = pixels.data;
    // YV12 keeps Cr before Cb, so plane 2 is read before plane 1. Rows advance by the pitch, which
    // may exceed the width, and colour rows by half of it.
    for (int k : {0, 2, 1})
      for (int y = 0; y < film.Height(k); ++y, at += k ? pixels.pitch / 2 : pixels.pitch)
        std::memcpy(&film.At(k, 0, y), at, film.Width(k));
    pictures[index]->Unlock();
    return film;
  }

  std::shared_ptr<host::DrawSurface> MakeBuffer(DWORD type) {
    // Size, format and capabilities are those the device itself lists for this type.
    const DDCOMPBUFFERINFO kind = device.Buffers().at(type);
    return directDraw.Create({.width = kind.dwWidthToCreate,
                              .height = kind.dwHeightToCreate,
                              .format = kind.ddPixelFormat,
                              .caps = kind.ddCompCaps.dwCaps});
  }
  static void Write(host::DrawSurface& surface, const void* data, size_t bytes) {
    host::DrawSurface::Pixels pixels;
    if (surface.Lock(pixels) != DD_OK) return;
    // Copies without regard to the pitch, as these buffers are plain runs of bytes. The data must
    // fit, since the size isn't checked.
    std::memcpy(pixels.data, data, bytes);
    surface.Unlock();
  }

  host::DirectDraw& directDraw;
  const int width, height;
  // Has to stay declared before device: members are initialised in this order, and the device's
  // constructor receives a pointer to it.
  const DXVA_ConnectMode mode;
  host::FilmDevice device;
  std::shared_ptr<host::DrawSurface> parameters, controls[kBuffers], residuals[kBuffers], pictures[4];
  int next = 0;  // buffers take turns
  std::function<void()> between;  // what others do behind each call

 private:
  HRESULT SendPart(const std::vector<Macroblock>& macroblocks, bool isIntra) {
    std::vector<uint8_t> records, blocks;
    DWORD count = 0;
    for (const Macroblock& macroblock : macroblocks) {
      DXVA_MBctrl_P_HostResidDiff_1 record = {};
      record.wMBaddress = macroblock.address;
      record.wMBtype = macroblock.type | kMacroblockHostResidual;
      // The upper 8 bits hold the skips, the lower 24 where the residuals begin, in units of four
      // bytes: 3 skips after 384 bytes give 0x03000060. It must be computed before this
      // macroblock's own blocks are appended.
      record.dwMB_SNL = macroblock.skips << 24 | blocks.size() / 4;
      // What eight bits can't hold goes into blocks of its own.
      std::vector<uint8_t> overflow;
      for (int i = 0; i < 6; ++i) {
        uint8_t near[64], rest[64];
        bool isCoded = false, isMore = false;
        for (int k = 0; k < 64; ++k) {
          // 200 becomes 127 and 73, -200 becomes -128 and -72. Two signed bytes reach from -256 to
          // 254.
          const int value = macroblock.blocks[i][k], part = std::clamp(value, -128, 127);
          near[k] = part;
          rest[k] = value - part;
          isCoded |= part != 0;
          isMore |= value != part;
        }
        // Blocks of zeros are left out and their bit stays clear. Block 0 has bit 11, block 5 bit
        // 6. A block with overflow is coded too, because its clamped part isn't zero.
        if (isCoded) {
          record.wPatternCode |= 1 << (11 - i);
          blocks.insert(blocks.end(), near, near + 64);
        }
        if (isMore) {
          record.wPC_Overflow |= 1 << (11 - i);
          overflow.insert(overflow.end(), rest, rest + 64);
        }
      }
      // Overflow follows the macroblock's ordinary blocks: with 0 and 4 coded and 0 overflowing,
      // the order is 0, 4, rest of 0.
      blocks.insert(blocks.end(), overflow.begin(), overflow.end());
      std::copy_n(macroblock.vectors, 4, record.MVector);
      const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
      // The intra record is the beginning of the other one, without the vectors, so copying fewer
      // bytes is enough.
      records.insert(records.end(), bytes, bytes + (isIntra ? sizeof(DXVA_MBctrl_I_HostResidDiff_1) : sizeof(record)));
      // Skipped macroblocks have no record but count as macroblocks.
      count += 1 + macroblock.skips;
    }
    host::DrawSurface &control = *controls[next], &residual = *residuals[next];
    Write(control, records.data(), records.size());
    Write(residual, blocks.data(), blocks.size());
    DXVA_BufferDescription head = {}, list = {}, data = {};
    head.dwTypeIndex = DXVA_PICTURE_DECODE_BUFFER;
    list.dwTypeIndex = DXVA_MACROBLOCK_CONTROL_BUFFER;
    data.dwTypeIndex = DXVA_RESIDUAL_DIFFERENCE_BUFFER;
    // The parameters stay at index 0, since their buffer doesn't take turns.
    list.dwBufferIndex = data.dwBufferIndex = next;
    list.dwNumMBsInBuffer = count;
    list.dwDataSize = records.size();
    data.dwDataSize = blocks.size();
    next = (next + 1) % kBuffers;
    const HRESULT result = device.Execute({{head, parameters.get()}, {list, &control}, {data, &residual}});
    // Macroblocks have been read, so that the next ones may be written.
    std::vector<uint8_t> other(records.size(), 0xFF);
    // Were the records read any later, the decoder would find 0xFF in them and the picture would
    // differ from the foretold one.
    Write(control, other.data(), other.size());
    return result;
  }
};

// ---- What comes out --------------------------------------------------------------------------------------------------

// A sample of a plane, between whole ones; in half samples. `step` 2 and `first`: of one field.
inline int HalfSample(const Film& film, int k, int x, int y, int first, int step) {
  // The shift rounds down for negative positions as well: -3 lies between samples -2 and -1, where
  // a division would start from -1.
  const int left = x >> 1, top = y >> 1, right = left + (x & 1), bottom = top + (y & 1);
  const auto at = [&](int column, int row) {
    const int rows = film.Height(k) / step;
    return film.At(k, std::clamp(column, 0, film.Width(k) - 1), first + step * std::clamp(row, 0, rows - 1));
  };
  // One formula serves all cases: on a whole sample the four are equal, and between two it is
  // their average rounded up, 12 for 10 and 13.
  return (at(left, top) + at(right, top) + at(left, bottom) + at(right, bottom) + 2) >> 2;
}

// Adds the residuals to the prediction and writes the macroblock into film. A reference that the
// type calls for must not be null.
inline void Foretell(Film& film, const Macroblock& macroblock, const Film* forward, const Film* backward) {
  const uint32_t type = macroblock.type;
  const int columns = film.width / 16;
  const bool isByField = type & kMacroblockFieldMotion;
  for (int n = 0; n <= macroblock.skips; ++n) {
    // Skipped ones run on into the next row: with 6 columns, address 10 and 3 skips fill columns 4
    // and 5 of row 1, then 0 and 1 of row 2.
    const int column = (macroblock.address + n) % columns, row = (macroblock.address + n) / columns;
    for (int k = 0; k < 3; ++k) {
      const int size = k ? 8 : 16;
      for (int y = 0; y < size; ++y) {
        // The last row of macroblocks may reach below the picture: of 40 lines the third row has
        // only 8.
        if (size * row + y >= film.Height(k)) break;
        for (int x = 0; x < size; ++x) {
          const int toX = size * column + x, toY = size * row + y;
          int sum = 0, count = 0;
          for (int direction : {0, 1}) {
            // Without either direction, and not intra, the prediction is forward.
            const bool isUsed = direction ? type & kMacroblockBackward : type & kMacroblockForward || !(type & kMacroblockBackward);
            if (type & kMacroblockIntra || !isUsed) continue;
            const int which = direction + (isByField && toY & 1 ? 2 : 0);
            const DXVA_MVvalue& vector = macroblock.vectors[which];
            // Colour planes have half the size, so vectors are halved, towards zero: -3 becomes
            // -1, where a shift would give -2.
            const int across = k ? vector.horz / 2 : vector.horz;
            const Film& from = direction ? *backward : *forward;
            if (isByField) {
              // Vertical vectors count in lines of the frame, and a field has half of those: 8
              // means 4 half lines in a field of Y, and 2 in one of colour.
              const int down = k ? vector.vert / 4 : vector.vert / 2;
              // The selection bits of the four vectors follow one another; the division brings the
              // first down to bit 0.
              const int field = type / kMacroblockFieldSelect >> which & 1;
              sum += HalfSample(from, k, 2 * toX + across, 2 * (toY >> 1) + down, field, 2);
            } else {
              sum += HalfSample(from, k, 2 * toX + across, 2 * toY + (k ? vector.vert / 2 : vector.vert), 0, 1);
            }
            ++count;
          }
          // Intra samples are relative to 128; two predictions are averaged and rounded up, 50 and
          // 53 to 52.
          const int base = count == 0 ? 128 : count == 1 ? sum : (sum + 1) >> 1;
          int block = k ? 3 + k : (x >= 8) + 2 * (y >= 8), line = y % 8;
          if (!k && type & kMacroblockFieldResidual) block = (x >= 8) + 2 * (y & 1), line = y >> 1;
          film.At(k, toX, toY) = std::clamp(base + macroblock.blocks[block][8 * line + x % 8], 0, 255);
        }
      }
    }
  }
}

// The largest difference of two pictures.
inline int Distance(const Film& a, const Film& b) {
  // Both must have the same size, as the planes of the first set the bounds. 0 means that they are
  // equal.
  int most = 0;
  for (int k = 0; k < 3; ++k)
    for (size_t i = 0; i < a.planes[k].size(); ++i) most = std::max(most, std::abs(a.planes[k][i] - b.planes[k][i]));
  return most;
}
