// A film that wants to be seen on the second output: which part of it, and in which shape. Under the device lock, the
// hardware-access guard and a CFpuGuard.
#pragma once

#include "driver/ddvideo/mirror/mirror_output.h"

inline constexpr float kAspect4To3 = 4.0f / 3, kAspect16To9 = 16.0f / 9;

struct MirrorPicture {
  CSurface* film = nullptr;
  RECTL source = {};
  float aspect = kAspect4To3;        // of what the source shows
  float outputAspect = 0;            // of the output's screen; 0: nobody has named it
  MirrorPlacement placement = MirrorPlacement::KeepAspect;
  FilmPace pace = {};
  RECTL whole = {};  // has that aspect, when the source is only what there is of it
};

class CVideoMirrorDevice;

class CVideoPresenter : public DevObject {
 public:
  explicit CVideoPresenter(CVideoMirrorDevice* device) : device(device) {}

  CVideoMirrorDevice* device;
  MirrorPicture picture;  // without a film: there has been none, or it is gone
  FilmPicture part;       // of it, for films that are shown by fields
  BOOL isPlaced = FALSE;  // the next word is true of the output
  RECTL destination = {};
};

// Of films and screens. Television's pixels aren't square.
float AspectOf(const SIZEL& size);
// Where the source belongs on an output.
RECTL PresenterPlace(const SIZEL& output, const MirrorPicture& picture);
// TRUE: the output shows the film as it is now.
BOOL PresenterShow(CVideoPresenter* presenter, CVideoMirrorOutput* output, BOOL waits);
