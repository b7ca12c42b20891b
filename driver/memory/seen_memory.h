// When an image goes that a program has locked, the program may go on writing there. So the memory and its window stay
// until the program knows, or until others find no room.
#pragma once

#include "driver/memory/resource.h"

class CSeenMemory : public CGpuResource {
 public:
  // Null: the program doesn't see the image's own memory, or there is none to remember it.
  static CSeenMemory* Create(CGpuResource* image);
  ~CSeenMemory() override { GpuResourceReleaseMemory(this); }

  void OnParentReleased() override;
};
