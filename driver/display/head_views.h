// Which part of the desktop each output shows, so that the hardware pointer appears where it belongs.
#pragma once

#include "driver/display/configs/display_config.h"

struct CHeadTable;

// How colours get to an output that takes them as luminance and two differences.
struct PointerColours {
  float matrix[9];  // 3 x input + output
  float offset[3];
};

// How the pointer of a device is told about the outputs of a head. The pointer implements it.
class CHeadPointers {
 public:
  virtual BOOL PointerAttachHead(uint32_t head) = 0;  // FALSE: another device's pointer has the head
  virtual void PointerDetachHead(uint32_t head) = 0;
  virtual void PointerSetHeadRect(uint32_t head, const RECTL& rect) = 0;
  virtual void PointerSetHeadOrigin(uint32_t head, int32_t x, int32_t y) = 0;
  virtual void PointerSetHeadScale(uint32_t head, int32_t width, int32_t scaledWidth, int32_t height,
                                   int32_t scaledHeight) = 0;
  virtual void PointerSetHeadRotation(uint32_t head, uint32_t rotation) = 0;
  virtual void PointerSetHeadClip(uint32_t head, const RECTL* clip) = 0;                  // null: none
  virtual void PointerSetHeadColorMatrix(uint32_t head, const PointerColours* colours) = 0;  // null: none
  virtual void PointerSetHeadControlBit(uint32_t head, BOOL on) = 0;

 protected:
  ~CHeadPointers() = default;
};

// The hardware pointer of head i shows on the output that record i of a configuration describes.
struct HeadView {
  static constexpr uint32_t kNobody = 0xFFFFFFFF;

  uint32_t index;
  uint32_t owner = kNobody;  // head of the device whose pointer shows here
  BOOL usesColours = FALSE;
  PointerColours colours;
  BOOL isClipped = FALSE;
  RECTL view = {};    // where the pointer is visible, in desktop coordinates
  RECTL source = {};  // the same on the output
  SIZEL size = {};
  BOOL controlBit = FALSE;
  CAdapter* adapter;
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
  HeadView views[4];
  BOOL knowsColours = FALSE;
};

// FALSE also when the configuration doesn't place the pointer.
BOOL HeadViewsApply(CHeadViewSet* set, CDisplayConfig* config);
BOOL HeadViewsReapply(CHeadViewSet* set, CDisplayConfig* config);  // without detaching first
void HeadViewsDetach(CHeadViewSet* set, CDisplayConfig* config);
void HeadViewSetRect(CHeadViewSet* set, CDisplayConfig* config, uint32_t head, const RECTL& rect);
// One factor for both directions, or the horizontal one in the high half and the vertical one in the low half.
BOOL HeadViewZoom(CHeadViewSet* set, CDisplayConfig* config, uint32_t factor, uint32_t head);
uint32_t HeadViewPointerMode(const CDisplayConfig* config);
// The output's part of the head's desktop, without the gaps before it.
BOOL HeadViewOutputRect(CHeadTable* table, uint32_t output, uint32_t head, RECTL* rect);
