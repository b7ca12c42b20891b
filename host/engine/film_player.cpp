/*
 * Sends pictures to a decoder as macroblocks, blends a graphic over them and reads the result
 * back. The constructor creates the surfaces in the sizes and formats that the driver asks for;
 * unless IsReady then answers true, the other methods must not be called, as they use the surfaces
 * unchecked. Send writes the picture's parameters once and passes the macroblocks on in parts,
 * each through the next pair of control and residual buffers. Decoding, references and blending
 * all name a picture by its index in pictures.
 */
#include "host/engine/film_player.h"

#include <algorithm>
#include <cstring>

namespace host {

FilmPicture::FilmPicture(int width, int height) : width(width), height(height) {
  // Black until something is read: 16 for luma, 128 for both chroma planes.
  for (int k = 0; k < 3; ++k) planes[k].assign(Width(k) * Height(k), k ? 128 : 16);
}

FilmPlayer::FilmPlayer(DirectDraw& directDraw, int width, int height)
    : width(width), height(height), device(directDraw, DXVA_ModeMPEG2_B, {width, height}, &mode, sizeof(mode)) {
  if (device.Result() != DD_OK) return;
  const std::vector<DDCOMPBUFFERINFO> kinds = device.Buffers();
  const auto make = [&](DWORD type) {
    // Takes entry n of the driver's list for type n; at throws if the list is too short.
    const DDCOMPBUFFERINFO& kind = kinds.at(type);
    return directDraw.Create({.width = kind.dwWidthToCreate,
                              .height = kind.dwHeightToCreate,
                              .format = kind.ddPixelFormat,
                              .caps = kind.ddCompCaps.dwCaps});
  };
  parameters = make(DXVA_PICTURE_DECODE_BUFFER);
  for (auto& surface : controls) surface = make(DXVA_MACROBLOCK_CONTROL_BUFFER);
  for (auto& surface : residuals) surface = make(DXVA_RESIDUAL_DIFFERENCE_BUFFER);
  palette = make(DXVA_AYUV_BUFFER);
  graphic = make(DXVA_IA44_SURFACE_BUFFER);
  combination = make(DXVA_ALPHA_BLEND_COMBINATION_BUFFER);
  for (auto& surface : pictures)
    surface =
        directDraw.Create({.width = DWORD(width), .height = DWORD(height), .format = CodedFormat(FourCC("YV12"))});
}

bool FilmPlayer::IsReady() const {
  const auto isThere = [](auto& surface) { return surface != nullptr; };
  return parameters && palette && graphic && combination &&
         std::all_of(std::begin(controls), std::end(controls), isThere) &&
         std::all_of(std::begin(residuals), std::end(residuals), isThere) &&
         std::all_of(std::begin(pictures), std::end(pictures), isThere);
}

// Writes one run of bytes without regard to the pitch, so they must fit the surface. One that
// can't be locked keeps its old contents.
void FilmPlayer::Write(DrawSurface& surface, const void* data, size_t bytes) {
  DrawSurface::Pixels pixels;
  if (surface.Lock(pixels) != DD_OK) return;
  std::copy_n(static_cast<const uint8_t*>(data), bytes, pixels.data);  // there may be none
  surface.Unlock();
}

HRESULT FilmPlayer::Send(int picture, const std::vector<Macroblock>& macroblocks, int forward, int backward,
                         int calls) {
  DXVA_PictureParameters head = {};
  head.wDecodedPictureIndex = picture;
  head.wForwardRefPictureIndex = forward < 0 ? 0xFFFF : forward;
  head.wBackwardRefPictureIndex = backward < 0 ? 0xFFFF : backward;
  head.wPicWidthInMBminus1 = width / 16 - 1;
  // A single field has half the lines, and a partial row counts as a whole one: 1080 lines make 68
  // rows, stored as 67, and a field of 540 makes 34, stored as 33.
  head.wPicHeightInMBminus1 = (height / (fields == 3 ? 1 : 2) + 15) / 16 - 1;
  head.bMacroblockWidthMinus1 = head.bMacroblockHeightMinus1 = 15;
  head.bBlockWidthMinus1 = head.bBlockHeightMinus1 = head.bBPPminus1 = 7;
  head.bPicStructure = fields;
  head.bSecondField = isSecondField;
  head.bPicIntra = forward < 0 && backward < 0;
  head.bPicBackwardPrediction = backward >= 0;
  head.bChromaFormat = 1;
  head.bPicSpatialResid8 = head.bPicOverflowBlocks = 1;
  Write(*parameters, &head, sizeof(head));
  HRESULT result = device.Begin(*pictures[picture], picture);
  if (result != DD_OK) return result;
  size_t done = 0;
  for (int call = 0; call < calls && result == DD_OK; ++call) {
    // Multiplying first makes the last part end exactly at the size: 10 macroblocks in 3 calls end
    // at 3, 6 and 10.
    const size_t end = macroblocks.size() * (call + 1) / calls;
    result = SendPart({macroblocks.begin() + done, macroblocks.begin() + end}, head.bPicIntra);
    done = end;
    if (between) between();
  }
  // Runs after a failed part too, so that the picture doesn't stay begun; its own answer is
  // dropped.
  device.End();
  return result;
}

HRESULT FilmPlayer::SendPart(const std::vector<Macroblock>& macroblocks, bool isIntra) {
  std::vector<uint8_t> records, blocks;
  DWORD count = 0;
  for (const Macroblock& macroblock : macroblocks) {
    DXVA_MBctrl_P_HostResidDiff_1 record = {};
    record.wMBaddress = macroblock.address;
    record.wMBtype = macroblock.type | kMacroblockHostResidual;
    // The offset counts units of four bytes and is taken before this macroblock adds its blocks:
    // after 3 blocks, 192 bytes, it is 48, and with 2 skips the value is 0x02000030.
    record.dwMB_SNL = macroblock.skips << 24 | blocks.size() / 4;
    // What eight bits can't hold goes into blocks of its own.
    std::vector<uint8_t> overflow;
    for (int i = 0; i < 6; ++i) {
      uint8_t near[64], rest[64];
      bool isCoded = false, isMore = false;
      for (int k = 0; k < 64; ++k) {
        // 200 splits into 127 and 73, and -200 into -128 and -72, stored as 0x80 and 0xB8. Both
        // halves fit a signed byte for values from -256 to 254.
        const int value = macroblock.blocks[i][k], part = std::clamp(value, -128, 127);
        near[k] = part;
        rest[k] = value - part;
        isCoded |= part != 0;
        isMore |= value != part;
      }
      if (isCoded) {
        // Block 0 has bit 11, block 5 has bit 6. An all-zero block gets neither a bit nor data.
        record.wPatternCode |= 1 << (11 - i);
        blocks.insert(blocks.end(), near, near + 64);
      }
      if (isMore) {
        record.wPC_Overflow |= 1 << (11 - i);
        overflow.insert(overflow.end(), rest, rest + 64);
      }
    }
    // Overflow blocks follow all ordinary ones of their macroblock, and the next macroblock's
    // offset counts them too.
    blocks.insert(blocks.end(), overflow.begin(), overflow.end());
    std::copy_n(macroblock.vectors, 4, record.MVector);
    const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
    records.insert(records.end(), bytes, bytes + (isIntra ? sizeof(DXVA_MBctrl_I_HostResidDiff_1) : sizeof(record)));
    // Skipped macroblocks have no record but count: a record with 4 skips adds 5.
    count += 1 + macroblock.skips;
  }
  DrawSurface &control = *controls[next_], &residual = *residuals[next_];
  Write(control, records.data(), records.size());
  Write(residual, blocks.data(), blocks.size());
  DXVA_BufferDescription head = {}, list = {}, data = {};
  head.dwTypeIndex = DXVA_PICTURE_DECODE_BUFFER;
  list.dwTypeIndex = DXVA_MACROBLOCK_CONTROL_BUFFER;
  data.dwTypeIndex = DXVA_RESIDUAL_DIFFERENCE_BUFFER;
  list.dwBufferIndex = data.dwBufferIndex = next_;
  list.dwNumMBsInBuffer = count;
  list.dwDataSize = records.size();
  data.dwDataSize = blocks.size();
  next_ = (next_ + 1) % kBuffers;
  const HRESULT result = device.Execute({{head, parameters.get()}, {list, &control}, {data, &residual}});
  // Macroblocks have been read, so that the next ones may be written.
  std::vector<uint8_t> other(records.size(), 0xFF);
  // A driver that reads the control buffer after Execute has returned finds 0xFF instead of
  // macroblocks.
  Write(control, other.data(), other.size());
  return result;
}

HRESULT FilmPlayer::Blend(int from, int to, const std::vector<uint32_t>& texels, const DXVA_AYUVsample2 (&colours)[16],
                          const RECTL& source, const RECTL& place) {
  if (const HRESULT result = device.Begin(*pictures[to], to); result != DD_OK) return result;
  Write(*palette, colours, sizeof(colours));
  if (!graphic->Write(texels)) return DDERR_SURFACEBUSY;
  DXVA_BlendCombination how = {};
  how.wPictureSourceIndex = from;
  how.wBlendedDestinationIndex = to;
  how.GraphicSourceRect = source;
  how.GraphicDestinationRect = place;
  how.bBlendOn = 1;
  Write(*combination, &how, sizeof(how));
  const auto buffer = [](DWORD type, DrawSurface& surface) {
    FilmDevice::Buffer one = {{}, &surface};
    one.description.dwTypeIndex = type;
    return one;
  };
  // The palette goes in a call of its own and is overwritten before the graphic follows, so the
  // driver has to keep the colours between the two calls.
  HRESULT result = device.Execute({buffer(DXVA_AYUV_BUFFER, *palette)});
  // Colours have been read, so that the next ones may be written.
  Write(*palette, std::vector<uint8_t>(sizeof(colours)).data(), sizeof(colours));
  if (result == DD_OK)
    result = device.Execute(
        {buffer(DXVA_IA44_SURFACE_BUFFER, *graphic), buffer(DXVA_ALPHA_BLEND_COMBINATION_BUFFER, *combination)});
  device.End();
  return result;
}

FilmPicture FilmPlayer::Read(int index) {
  FilmPicture film(width, height);
  DrawSurface::Pixels pixels;
  if (pictures[index]->Lock(pixels, nullptr, DDLOCK_READONLY) != DD_OK) return film;
  const uint8_t* at = pixels.data;
  // YV12 stores V before U. The pointer advances by whole rows and so runs straight into the next
  // plane: with a pitch of 768 and 576 lines, V starts at 442368 and U, after 288 rows of 384
  // bytes, at 552960.
  for (int k : {0, 2, 1})
    for (int y = 0; y < film.Height(k); ++y, at += k ? pixels.pitch / 2 : pixels.pitch)
      std::memcpy(&film.At(k, 0, y), at, film.Width(k));
  pictures[index]->Unlock();
  return film;
}

}  // namespace host
