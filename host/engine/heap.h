#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "platform/ddraw.h"

namespace host {

// The engine's own heap over an entry of a driver's heap list: DirectDraw and the driver take ranges from it. The entry
// names it as lpHeap for as long as it lives.
class VideoHeap {
 public:
  explicit VideoHeap(VIDEOMEMORY& entry);
  ~VideoHeap();
  VideoHeap(const VideoHeap&) = delete;
  VideoHeap& operator=(const VideoHeap&) = delete;

  ULONG Allocate(uint64_t bytes, uint32_t alignment);  // 0: no room
  void Free(ULONG address);

 private:
  struct Range { uint32_t bytes; };

  VIDEOMEMORY& entry_;
  std::mutex lock_;
  std::map<ULONG, std::unique_ptr<Range>> ranges_;
};

}  // namespace host
