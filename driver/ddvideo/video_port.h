// The board's video port: the fields that arrive there go into surfaces of an application, and from there to overlays.
// The board has one capture unit, so it has one port. Under the device lock.
#pragma once

#include "driver/core/pdev.h"
#include "platform/board.h"
#include "platform/video.h"

class CSurface;

class CVideoPortObject : public DevObject {
 public:
  CVideoPortObject(CPdev* pdev, const DDVIDEOPORTDESC& description);
  ~CVideoPortObject() { Stop(); }
  CVideoPortObject(const CVideoPortObject&) = delete;
  CVideoPortObject& operator=(const CVideoPortObject&) = delete;

  // Also while it runs. FALSE, and nothing changed: the surfaces or the rest can't be like that.
  BOOL VideoPortUpdate(const DD_UPDATEVPORTDATA& data);
  void Stop();
  BOOL VideoPortIsRunning() const { return isRunning_; }
  BOOL VideoPortFieldIsOdd() const;

  // The next field goes to the surface, or its VBI. FALSE: it is too small.
  BOOL CanTake(const CSurface* surface) const;
  void VideoPortFlipTo(CSurface* surface);
  // Of the surface's kind.
  BOOL VideoPortFlipPending(const CSurface* surface);

  // The surface goes, and the board must not write there any more.
  void Forget(const CSurface* surface);

 private:
  // A surface has one for each field when their lines take turns.
  struct Buffer {
    CSurface* surface;
    BOOL hasOddLines;
  };
  struct Plan {
    uint32_t columns, lines;  // captured of a field
    BOOL isHalved;
    BOOL isInterleaved, flips;
    uint32_t firstLine, vbiLines;
    Buffer video[kCaptureBuffers];
    Buffer vbi[kCaptureVbiBuffers];
    uint32_t videoCount, vbiCount;
  };

  BOOL IsForVbi(const CSurface* surface) const;
  BOOL MakePlan(const DD_UPDATEVPORTDATA& data, Plan* plan) const;
  BOOL TakeSurfaces(const DD_UPDATEVPORTDATA& data, Plan* plan) const;
  void VideoPortWriteVideoSlot(uint32_t index) const;
  void WriteVbiBuffer(uint32_t index) const;
  void VideoPortWriteControl(BOOL on) const;

  CPdev* pdev_;
  SIZEL field_;
  uint32_t vbiWidth_;
  BOOL hasDoubleClock_;
  BOOL isRunning_ = FALSE;
  Plan plan_ = {};

  struct Flip {
    const CSurface* left;  // the field that had begun still goes there
    BOOL isPending, wasFieldOdd;
  };
  Flip flips_[2] = {};  // the second one of VBI
};

// Before a surface of the device goes, and before the device loses its memory.
void VideoPortForget(CPdev* pdev, const CSurface* surface);
void VideoPortStop(CPdev* pdev);

DWORD DDICALL DdCanCreateVideoPort(DD_CANCREATEVPORTDATA* data);
DWORD DDICALL DdCreateVideoPort(DD_CREATEVPORTDATA* data);
DWORD DDICALL DdFlipVideoPort(DD_FLIPVPORTDATA* data);
DWORD DDICALL DdGetVideoPortBandwidth(DD_GETVPORTBANDWIDTHDATA* data);
DWORD DDICALL DdGetVideoPortInputFormats(DD_GETVPORTINPUTFORMATDATA* data);
DWORD DDICALL DdGetVideoPortOutputFormats(DD_GETVPORTOUTPUTFORMATDATA* data);
DWORD DDICALL DdGetVideoPortField(DD_GETVPORTFIELDDATA* data);
DWORD DDICALL DdGetVideoPortConnectInfo(DD_GETVPORTCONNECTDATA* data);
DWORD DDICALL DdDestroyVideoPort(DD_DESTROYVPORTDATA* data);
DWORD DDICALL DdGetVideoPortFlipStatus(DD_GETVPORTFLIPSTATUSDATA* data);
DWORD DDICALL DdUpdateVideoPort(DD_UPDATEVPORTDATA* data);
DWORD DDICALL DdWaitForVideoPortSync(DD_WAITFORVPORTSYNCDATA* data);
DWORD DDICALL DdGetVideoSignalStatus(DD_GETVPORTSIGNALDATA* data);
// For the kernel's own video components.
DWORD DDICALL DdSyncSurfaceData(DD_SYNCSURFACEDATA* data);
DWORD DDICALL DdSyncVideoPortData(DD_SYNCVIDEOPORTDATA* data);
