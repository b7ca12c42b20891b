// Lets the CPU see the planes of a YUV image one behind the other, through windows that open and close together.
#pragma once

#include "driver/memory/slots.h"

class CSurface;

class CAttachList : public DevObject {
 public:
  CAttachList(CDescriptorSlots* slots, uint32_t bytes);
  ~CAttachList();
  CAttachList(const CAttachList&) = delete;
  CAttachList& operator=(const CAttachList&) = delete;

  CDescriptorSlots* slots;
  ApertureGroup group;
};

// FALSE when the list is full.
BOOL AttachListAdd(CAttachList* list, ApertureView* view, uint32_t offset);
// FALSE: there is no room for the windows now. Each successful lock is followed by an unlock.
BOOL AttachListLock(CAttachList* list, uint8_t** address, uint32_t* apertureOffset);
void AttachListUnlock(CAttachList* list);

// The visible image of a surface with planes, after all drawing into it. Null when it can't be reached.
uint8_t* PlanesLock(CSurface* surface, uint32_t* apertureOffset);
