// Draws films with the 3D engine into two or three surfaces, which take turns where a flip controller shows them. So
// films get every format, size and control of colours, whatever their output can do. Under the device lock and the
// hardware-access guard.
//
// Films that change without their player are drawn again by the miniport: at each field it carries out the register
// writes that the last drawing has recorded (PresenterRecord::lists), into the next of the surfaces.
#pragma once

#include "driver/display/colour_adjust.h"
#include "driver/display/flip_controller.h"
#include "driver/surface/blit3d.h"

// What is drawn of a film.
struct FilmPicture {
  CSurface* film = nullptr;
  CSurface* field = nullptr;  // half as high, drawn in the film's place
  BOOL isField = FALSE;       // one of two that take turns; without `field` the film holds just this one
  BOOL isLowerField = FALSE;  // its lines lie half a line lower
};
struct PresenterFrame : FilmPicture {
  RECTL source = {};
  RECTL window = {};  // where the source belongs; may lead out of what is drawn
  RECTL drawn = {};
  uint32_t flips = 0;     // bit 0 left and right, bit 1 top and bottom
  uint32_t rotation = 0;  // quarter turns
  BOOL isFiltered = TRUE;

  FilmPicture& Picture() { return *this; }
  bool operator==(const PresenterFrame& other) const { return !__builtin_memcmp(this, &other, sizeof(*this)); }
};

// Copies the lines of one parity into a surface that is half as high. `lists` record it, so that it can be repeated.
BOOL DdCopyVideoField(CSurface* field, CSurface* film, uint32_t parity, RegWriteListSet* lists = nullptr);

// Where the register writes of a drawing are recorded, and as what.
struct FilmRecord {
  RegWriteListSet* lists = nullptr;
  uint32_t kind = 0;  // see PresenterList
};

// Draws films with the colours that their viewer has chosen.
class CFilmPainter {
 public:
  void SetColours(const ColorAdjustBlock& colours, BOOL evenWhenNeutral = FALSE);
  // With flags of Blt3dDesc. The key is a pixel of the film's, for ColourKey.
  BOOL Draw(CSurface* buffer, const PresenterFrame& frame, uint32_t flags, uint32_t colourKey = 0,
            const FilmRecord& record = {});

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
  BOOL PresenterCreateBuffers(const CFormatDesc* format, uint32_t width, uint32_t height, uint32_t count);
  void PresenterStop();
  BOOL HasBuffers() const { return buffers[0] != nullptr; }

  // See PresenterMode. FALSE: the mode is as before; it can always be switched off.
  BOOL PresenterSetMode(uint32_t mode, uint32_t parameter = 0, uint32_t parameter2 = 0);

  // Waits until the flip before is done. FALSE: nothing has changed on the output.
  BOOL PresenterStreamPresent(const PresenterFrame& frame, BOOL atOnce);
  // The last film, or the one before, until the last flip is done. Null: any.
  BOOL Holds(const CSurface* film) const;
  void Forget(const CSurface* film);

  CPdev* pdev;
  CFlipController* flips;
  PresenterRecord* record = nullptr;
  CSurface* buffers[kPresenterBuffers] = {};
  const CSurface *lastFilm = nullptr, *filmBefore = nullptr;
  CFilmPainter painter;

 private:
  BOOL PresenterPresentFrame(CSurface* buffer, const PresenterFrame& frame);
};

// A new device has to mind the films that the miniport draws on its board.
void PresentersMark(CPdev* pdev);
