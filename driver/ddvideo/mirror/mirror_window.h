// What the second output shows of a film that an application has on the desktop: the film as a whole, or as much of it
// as the application's window shows. Under the device lock, the hardware-access guard and a CFpuGuard.
#pragma once

#include "driver/ddvideo/mirror/mirror_device.h"
#include "driver/ddvideo/overlay/overlay.h"

class CVideoMirror : public DevObject {
 public:
  explicit CVideoMirror(CPdev* pdev) : pdev(pdev) {}
  ~CVideoMirror();
  CVideoMirror(const CVideoMirror&) = delete;
  CVideoMirror& operator=(const CVideoMirror&) = delete;

  CPdev* pdev;
  CVideoPresenter* presenter = nullptr;
  uint32_t process = 0;        // of a film that is blitted
  BOOL hasWindow = FALSE;      // the next word counts
  RECTL window = {};           // on the desktop
  RECTL source = {}, target = {};  // the film in its surface, and on the desktop
  SIZEL size = {};             // of the surface
  BOOL isCropped = FALSE;      // the window shows only this part of the surface
  RECTL crop = {};
  SIZEL measured = {};         // what the film was last said to measure
  uint32_t options = 0;        // MirrorOption
};

// What utilities choose for films over the desktop.
enum MirrorOption : uint32_t {
  kMirrorIgnoresPace = 1u << 0,
  kMirrorReserved1 = 1u << 1, kMirrorReserved2 = 1u << 2, kMirrorReserved3 = 3u << 3,
  kMirrorOneField = 1u << 5,  // of whole pictures, whose fields don't belong together
  kMirrorRate30 = 1u << 6, kMirrorRate25 = 1u << 7,
};
// Sets the options that the mask names. With an empty mask the board's own settings count again.
void MirrorClientSetOptions(CPdev* pdev, uint32_t options, uint32_t mask);

void VideoMirrorSetWindowRect(CVideoMirror* mirror, const RECTL& window);
void VideoMirrorClearWindowRect(CVideoMirror* mirror);
// Works out which part of the film the output shows, and in which shape.
MirrorPicture VideoMirrorGeometry(CVideoMirror* mirror, CSurface* film);

// ---- Films over the desktop -----------------------------------------------------------------------------------------

// An application shows its film, shows it in another way, or hides it.
void MirrorOverlayUpdate(CPdev* pdev, const COverlayParams& params);
void MirrorOverlayFlip(CPdev* pdev, CSurface* film);
// The film on show has been drawn on.
void MirrorOverlayDrawn(CPdev* pdev, CSurface* film);
void VideoMirrorDetach(CPdev* pdev);

// ---- Films that are blitted -----------------------------------------------------------------------------------------

// The film's own mirror shows it.
void MirrorWindowOnBlt(CPdev* pdev, const DD_BLTDATA& data, CSurface* film);
