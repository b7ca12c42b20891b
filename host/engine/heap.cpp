/*
 * Hands out address ranges of a driver's video memory, first fit from the low end. Allocate walks
 * the ranges, which the map keeps in order of address, and takes the first gap that is wide enough
 * after alignment; Free accepts only the exact start of a range. The engine's books know each
 * range by its Range pointer. The two services reach the heap through the pointer that the driver
 * passes.
 */
#include "host/engine/heap.h"

#include "host/engine/inside.h"

namespace host {

VideoHeap::VideoHeap(VIDEOMEMORY& entry) : entry_(entry) { entry.lpHeap = this; }

VideoHeap::~VideoHeap() {
  for (auto& [start, range] : ranges_) Return(Lent::HeapRange, range.get(), "VideoHeap");
  entry_.lpHeap = nullptr;
}

ULONG VideoHeap::Allocate(uint64_t bytes, uint32_t alignment) {
  if (bytes == 0 || Refused()) return 0;
  std::lock_guard guard(lock_);
  // Address 0 would read as a refusal.
  uint64_t at = entry_.fpStart ? entry_.fpStart : 1;
  auto align = [=](uint64_t address) { return (address + alignment - 1) / alignment * alignment; };
  for (auto& [start, range] : ranges_) {
    if (align(at) + bytes <= start) break;
    at = start + uint64_t{range->bytes};
  }
  at = align(at);
  // fpEnd is itself the last usable address, hence the 1 added in 64 bits, where it can't wrap.
  if (at + bytes > entry_.fpEnd + uint64_t{1}) return 0;
  auto& range = ranges_[static_cast<ULONG>(at)] = std::make_unique<Range>(Range{static_cast<uint32_t>(bytes)});
  Lend(Lent::HeapRange, range.get(), range->bytes);
  return static_cast<ULONG>(at);
}

void VideoHeap::Free(ULONG address) {
  std::lock_guard guard(lock_);
  auto found = ranges_.find(address);
  if (found == ranges_.end()) Stop("VidMemFree", "names a range that doesn't exist");
  // Comes before erase, which frees the Range that the books know.
  Return(Lent::HeapRange, found->second.get(), "VidMemFree");
  ranges_.erase(found);
}

}  // namespace host

extern "C" {

ULONG DDICALL HeapVidMemAllocAligned(VIDEOMEMORY* lpVidMem, DWORD dwWidth, DWORD dwHeight,
                                     SURFACEALIGNMENT* lpAlignment, LONG* lpNewPitch) {
  if (!lpVidMem->lpHeap) return 0;
  uint64_t pitch = dwWidth;
  if (lpAlignment && lpAlignment->dwPitchAlignment)
    pitch = (pitch + lpAlignment->dwPitchAlignment - 1) / lpAlignment->dwPitchAlignment * lpAlignment->dwPitchAlignment;
  uint32_t start = lpAlignment && lpAlignment->dwStartAlignment ? lpAlignment->dwStartAlignment : 1;
  ULONG address = static_cast<host::VideoHeap*>(lpVidMem->lpHeap)->Allocate(pitch * dwHeight, start);
  if (address && lpNewPitch) *lpNewPitch = static_cast<LONG>(pitch);
  return address;
}

void DDICALL VidMemFree(PVOID pvmh, ULONG ptr) { static_cast<host::VideoHeap*>(pvmh)->Free(ptr); }

}  // extern "C"
