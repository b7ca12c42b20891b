// Draws films with the 3D engine into two or three surfaces, which take turns where a flip controller shows them. So films
// get every format, size and control of colours, whatever their output can do. Under the device lock and the
// hardware-access guard.
#pragma once

#include "driver/display/colour_adjust.h"
#include "driver/display/flip_controller.h"
#include "driver/surface/blit3d.h"

struct PresenterFrame {
  CSurface* film = nullptr;
  CSurface* field = nullptr;  // of the film: half as high, drawn in its place
  RECTL source = {};
  RECTL window = {};  // where the source belongs; may lead out of what is drawn
  RECTL drawn = {};
  uint32_t flips = 0;     // bit 0 left and right, bit 1 top and bottom
  uint32_t rotation = 0;  // quarter turns
  BOOL isFiltered = TRUE;
  BOOL isLowerField = FALSE;  // its lines lie half a line lower

  bool operator==(const PresenterFrame& other) const { return !__builtin_memcmp(this, &other, sizeof(*this)); }
};

// Draws films with the colours that their viewer has chosen.
class CFilmPainter {
 public:
  void SetColours(const ColorAdjustBlock& colours);
  // With flags of Blt3dDesc. The key is a pixel of the film's, for ColourKey.
  BOOL Draw(CSurface* buffer, const PresenterFrame& frame, uint32_t flags, uint32_t colourKey = 0);

 private:
  ProcAmp colours_;
  BOOL hasColours_ = FALSE;
  CColorConvertProgram program_;  // with these controls
  const CFormatDesc* programFormat_ = nullptr;  // of the films that it converts
};

class CPresenterStream : public DevObject {
 public:
  // `flips` outlives the stream.
  CPresenterStream(CPdev* pdev, CFlipController* flips, uint32_t kind);
  ~CPresenterStream();
  CPresenterStream(const CPresenterStream&) = delete;
  CPresenterStream& operator=(const CPresenterStream&) = delete;

  // FALSE: all four records are taken, or there is no memory.
  BOOL CreateBuffers(const CFormatDesc* format, uint32_t width, uint32_t height, uint32_t count);
  void Stop();
  BOOL HasBuffers() const { return buffers[0] != nullptr; }

  // Waits until the flip before is done. FALSE: nothing has changed on the output.
  BOOL Show(const PresenterFrame& frame, BOOL atOnce);
  // The last film, or the one before, until the last flip is done. Null: any.
  BOOL Holds(const CSurface* film) const;
  void Forget(const CSurface* film);

  CPdev* pdev;
  CFlipController* flips;
  PresenterRecord* record = nullptr;
  CSurface* buffers[kPresenterBuffers] = {};
  const CSurface *lastFilm = nullptr, *filmBefore = nullptr;
  CFilmPainter painter;
};
