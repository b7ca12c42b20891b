// The second output as films see it: surfaces of its size that take turns there, and the controls of its colours. Under
// the device lock, the hardware-access guard and a CFpuGuard.
#pragma once

#include "driver/core/stopwatch.h"
#include "driver/ddvideo/overlay/presenter.h"
#include "driver/display/second_output.h"

// How a film's frames follow each other.
struct FilmPace {
  uint32_t rate = 0;         // hundredths of a frame in a second; 0: nobody has said it
  BOOL isIgnored = FALSE;    // the output goes by the board's setting alone
};

enum class MirrorPlacement : uint32_t {
  KeepAspect,
  Fill,
  Native,  // pixel by pixel, when it fits
};

struct MirrorFrame {
  FilmPicture picture;
  RECTL source;       // in the film
  RECTL destination;  // on the output
  BOOL waits;         // wait for the frame before: there may be no later one
  FilmPace pace = {};
  MirrorPlacement placement = MirrorPlacement::KeepAspect;  // by which `destination` was found
};

class CVideoMirrorOutput : public DevObject {
 public:
  static constexpr uint32_t kMostSurfaces = 3;

  // On the first head's device. Nothing is shown before the first frame.
  CVideoMirrorOutput(CPdev* pdev, BOOL* success, const SecondOutput& description);
  ~CVideoMirrorOutput();
  CVideoMirrorOutput(const CVideoMirrorOutput&) = delete;
  CVideoMirrorOutput& operator=(const CVideoMirrorOutput&) = delete;

  CPdev* pdev;
  SecondOutput description;
  SIZEL size = {};  // in pixels; a television's are not square
  BOOL started = FALSE;
  BOOL isInterrupted = FALSE;  // the head is being switched, and may show films again afterwards
  struct {
    CSurface* surface;
    RECTL drawn;  // the rest is black
  } surfaces[kMostSurfaces] = {};
  uint32_t count = 0, next = 0;

  CFilmPainter painter;  // in the colours that the user wants there
  int32_t gamma = 100;   // percent

  // A television shows each frame of films that are as fast as itself: the miniport changes them at its blanks.
  BOOL countsBlanks = FALSE, isPaced = FALSE;
  struct {
    uint32_t blank, frames, rate;
    CStopwatch watch;
  } meter = {};

 private:
  BOOL CreateSurfaces();
  BOOL Subscribe();
};

// FALSE: the frame isn't shown, because the last one still waits for its blank, or because there is no output.
BOOL MirrorOutputPresent(CVideoMirrorOutput* output, const MirrorFrame& frame);
// Black, until there is a frame.
BOOL MirrorOutputStart(CVideoMirrorOutput* output);
void MirrorOutputStop(CVideoMirrorOutput* output);
// Others switch the output off, or on again.
void MirrorOutputInterrupt(CVideoMirrorOutput* output, BOOL on);
BOOL MirrorOutputIsPending(CVideoMirrorOutput* output);
// Black, at once.
void MirrorOutputClear(CVideoMirrorOutput* output);
