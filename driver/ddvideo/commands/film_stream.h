// Function 8 of the boards' video component: its frames on the second output. Under the device lock, the
// hardware-access guard and a CFpuGuard.
#pragma once

#include "driver/ddvideo/mirror/mirror_device.h"
#include "platform/video.h"

// A frame as the component describes it.
struct StreamFrame {
  uint32_t width, height, format, pitch, flags;
  float aspect, outputAspect;
  RECTL shown;

  bool operator==(const StreamFrame& other) const { return !__builtin_memcmp(this, &other, sizeof(other)); }
};

class CFilmStream : public DevObject {
 public:
  CFilmStream(CPdev* pdev, CVideoPresenter* presenter) : pdev(pdev), presenter(presenter) {}
  ~CFilmStream();
  CFilmStream(const CFilmStream&) = delete;
  CFilmStream& operator=(const CFilmStream&) = delete;

  CPdev* pdev;
  CVideoPresenter* presenter;
  CSurface* film = nullptr;  // the last frame
  StreamFrame last = {};
};

// Null: the board has no such output, or no memory.
CFilmStream* VideoCmdCreateStream(CPdev* pdev);
// Carries out the command of a lock. FALSE: the command is wrong, or its frame isn't shown.
BOOL VideoCmdLockDispatch(CFilmStream* stream, const VideoStreamBlock& block);
