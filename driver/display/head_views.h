// Which part of the desktop each output shows, so that the hardware pointer appears where it belongs.
#pragma once

#include "driver/core/vectors.h"
#include "driver/display/display_config.h"

// How the pointer of a device is told about the outputs of a head. The pointer implements it.
class CHeadPointers {
 public:
  virtual BOOL PointerAttachHead(uint32_t head) = 0;  // FALSE: another device's pointer has the head
  virtual void PointerDetachHead(uint32_t head) = 0;
  virtual void PointerSetHeadRect(uint32_t head, const RECTL& rect) = 0;
  virtual void PointerSetHeadOrigin(uint32_t head, int32_t x, int32_t y) = 0;
  virtual void PointerSetHeadScale(uint32_t head, int32_t sourceWidth, int32_t width, int32_t sourceHeight,
                                   int32_t height) = 0;
  virtual void PointerSetHeadRotation(uint32_t head, uint32_t rotation) = 0;
  virtual void PointerSetHeadClip(uint32_t head, const RECTL* clip) = 0;  // null: none
  virtual void PointerSetHeadColorMatrix(uint32_t head, BOOL on, const Mat3* matrix, const Vec3f* offset) = 0;
  virtual void PointerSetHeadControlBit(uint32_t head, BOOL on) = 0;

 protected:
  ~CHeadPointers() = default;
};

struct HeadView {
  BOOL usesMatrix;
  Mat3 base;
  Mat3 work[3];
  Mat3 matrix;
  Vec3f black;
  Vec3f offset;
  CAdapter* adapter;
  uint32_t outputMask;  // of ModeRecord::outputMask
  CHeadPointers* pointers;
  uint32_t index;
  BOOL isClipped;
  RECTL view;    // where the pointer is visible, in desktop coordinates
  RECTL source;  // the part of the desktop that is shown
  SIZEL size;
  BOOL controlBit;
};

class CHeadViewSet : public DevObject {
 public:
  // The notification lists of heads 0-3, null where there is none. They outlive the views.
  CHeadViewSet(CAdapter* adapter, CNotifyList* const (&lists)[4]);
  ~CHeadViewSet();
  CHeadViewSet(const CHeadViewSet&) = delete;
  CHeadViewSet& operator=(const CHeadViewSet&) = delete;

  CAdapter* adapter;
  CNotifyList* lists[4];
  HeadView views[4] = {};
};

BOOL HeadViewsApply(CHeadViewSet* set, CDisplayConfig* config);
BOOL HeadViewsReapply(CHeadViewSet* set, CDisplayConfig* config);  // without detaching first
void HeadViewsDetach(CHeadViewSet* set, CDisplayConfig* config);
void HeadViewSetRect(CHeadViewSet* set, CDisplayConfig* config, uint32_t head, const RECTL& rect);
// One factor for both directions, or the horizontal one in the high half and the vertical one in the low half.
BOOL HeadViewZoom(CHeadViewSet* set, CDisplayConfig* config, uint32_t factor, uint32_t head);
