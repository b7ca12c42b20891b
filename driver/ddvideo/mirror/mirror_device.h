// The board's mirror of films: who wants to be seen on the second output, and whose turn it is. The output is switched
// on with the first frame. Under the device lock, the hardware-access guard and a CFpuGuard.
#pragma once

#include "driver/core/containers.h"
#include "driver/ddvideo/mirror/video_presenter.h"
#include "driver/display/head_queries.h"
#include "platform/ddraw.h"

// An application whose films are mirrored as it blits them.
struct CMirrorSource {
  BOOL isOn = FALSE;
  uint32_t process = 0;
  float aspect = kAspect16To9, outputAspect = kAspect16To9;
  CVideoPresenter* presenter = nullptr;
};

class CVideoMirrorDevice : public DevObject {
 public:
  explicit CVideoMirrorDevice(CAdapter* adapter) : adapter(adapter) {}
  ~CVideoMirrorDevice();
  CVideoMirrorDevice(const CVideoMirrorDevice&) = delete;
  CVideoMirrorDevice& operator=(const CVideoMirrorDevice&) = delete;

  CAdapter* adapter;
  CVideoMirrorOutput* output = nullptr;
  DevVector<CVideoPresenter*> presenters;
  CVideoPresenter* linked = nullptr;  // the one that the output shows, or would show
  UtilityMode chosen = {};            // for the output, in place of its own; without a width: none is
  uint32_t framesToSkip = 0;          // after a refusal, until the output is asked for again
  BOOL isBehind = FALSE;              // the last frame came before the output had shown the one before it
  CMirrorSource source;
};

// ---- Presenters -----------------------------------------------------------------------------------------------------

// The first one is shown, the others wait. Null: no memory.
CVideoPresenter* MirrorPresenterCreate(CPdev* pdev);
void MirrorPresenterRelease(CVideoPresenter* presenter);
// Another part of the film, or another place. FALSE: it isn't shown now.
BOOL PresenterUpdate(CVideoPresenter* presenter, const MirrorPicture& picture, const FilmPicture& part = {});
// The next frame, from a film like the last one.
BOOL PresenterPresent(CVideoPresenter* presenter, const FilmPicture& part);

enum class MirrorCycled : uint32_t { Done = 0, NothingThere = 1, NoOther = 2, Off = 4 };
MirrorCycled MirrorCyclePresenter(CPdev* pdev);

// ---- Modes of the output --------------------------------------------------------------------------------------------

// The output's modes, while it is on. The result is their number.
uint32_t MirrorOutputList(CPdev* pdev, uint32_t capacity, UtilityMode* modes);
enum class MirrorSelected : uint32_t { Done = 0, AsBefore = 1, Lost = 2, Refused = 5 };
// Sets one of those modes, in which the films go on.
MirrorSelected MirrorOutputSelect(CPdev* pdev, const UtilityMode& mode);

// ---- Applications ---------------------------------------------------------------------------------------------------

struct MirrorSourceSettings { uint32_t isOn, process; float aspect, outputAspect; };
void MirrorSourceConfigure(CPdev* pdev, const MirrorSourceSettings& settings);
void MirrorFilmOnBlt(CPdev* pdev, const DD_BLTDATA& data, CSurface* film);
// An application has blitted a film.
inline void MirrorOnBlt(CPdev* pdev, const DD_BLTDATA& data, CSurface* film) {
  const CVideoMirrorDevice* device = pdev->adapter->videoMirror;
  if (device && (device->source.isOn || film->mirror)) [[unlikely]] MirrorFilmOnBlt(pdev, data, film);
}

// ---- Around it ------------------------------------------------------------------------------------------------------

// Shows the film again after the controls of its colours have changed.
void VideoMirrorRefresh(CVideoMirrorDevice* device);
// Twenty times a second: shows the last frame of a film that stands still, if that was left out.
void VideoMirrorTick(CPdev* pdev);
// The surface goes.
void VideoMirrorForget(CPdev* pdev, CSurface* film);
// Before a head changes its mode, and after that: films go on with their next frame.
void VideoMirrorEnable(CPdev* pdev, BOOL enable);
// Films run without it on boards that can't mirror them, and where memory is refused.
void VideoMirrorModuleInit(CPdev* pdev);
void VideoMirrorModuleCleanup(CPdev* pdev);
