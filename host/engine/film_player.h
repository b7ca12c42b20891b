// Codes pictures as MPEG-2 has them, and sends them to the driver's decoder.
//
//   host::FilmPlayer player(directDraw, 352, 240);
//   player.Send(0, macroblocks);     // a picture that predicts nothing
//   player.Send(1, others, 0);       // one that is predicted from it
//   screen->Blt(to, *player.pictures[1], all);
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "host/engine/film_device.h"

namespace host {

// A picture in three planes; the colours have half the columns and rows.
struct FilmPicture {
  FilmPicture(int width, int height);
  int Width(int k) const { return k ? width / 2 : width; }
  int Height(int k) const { return k ? height / 2 : height; }
  uint8_t& At(int k, int x, int y) { return planes[k][y * Width(k) + x]; }
  int At(int k, int x, int y) const { return planes[k][y * Width(k) + x]; }

  int width, height;
  std::vector<uint8_t> planes[3];  // Y, Cb, Cr
};

using Block = std::array<int, 64>;
struct Macroblock {
  int address = 0;
  int skips = 0;                     // that follow and are like this one
  uint32_t type = kMacroblockIntra;  // DxvaMacroblockType
  DXVA_MVvalue vectors[4] = {};
  Block blocks[6] = {};  // what is added; samples less 128 where nothing is predicted
};

class FilmPlayer {
 public:
  static constexpr int kBuffers = 2, kPictures = 4;

  FilmPlayer(DirectDraw& directDraw, int width, int height);
  bool IsReady() const;

  // One picture, in so many calls. References by index; both -1: it predicts nothing.
  HRESULT Send(int picture, const std::vector<Macroblock>& macroblocks, int forward = -1, int backward = -1,
               int calls = 1);
  // Lays a graphic over a picture: texels with an alpha and the number of a colour, four bits each. `to` is the result.
  HRESULT Blend(int from, int to, const std::vector<uint32_t>& texels, const DXVA_AYUVsample2 (&colours)[16],
                const RECTL& source, const RECTL& place);
  FilmPicture Read(int index);

  const int width, height;
  const DXVA_ConnectMode mode = {DXVA_ModeMPEG2_B, 0xB};
  FilmDevice device;
  std::shared_ptr<DrawSurface> parameters, controls[kBuffers], residuals[kBuffers], pictures[kPictures];
  std::shared_ptr<DrawSurface> palette, graphic, combination;
  std::function<void()> between;  // what others do behind each call
  // What the next pictures are of a frame: 1 its top field, 2 the bottom one, 3 both.
  uint8_t fields = 3;
  bool isSecondField = false;

  static void Write(DrawSurface& surface, const void* data, size_t bytes);

 private:
  HRESULT SendPart(const std::vector<Macroblock>& macroblocks, bool isIntra);

  int next_ = 0;  // buffers take turns
};

}  // namespace host
