/*
 * Keeps the board's memory in one sparse file and turns the engine's addresses into pointers.
 * Local and second memory lie one behind the other in the file, mapped once as a whole. At picks
 * the way: video memory goes through Find, non-local memory through the page table when one is
 * set, and other addresses are taken as pointers of this process. Requests that can't be met end
 * in Stop; only Find gives null instead.
 */
#include "host/board/memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "platform/board.h"

namespace host::chip {

int CreatePages(const char* name, uint32_t bytes) {
  int file = memfd_create(name, MFD_CLOEXEC);
  if (file < 0 || ftruncate(file, bytes) != 0) Stop("no %u bytes for the board's memory: %s", bytes, strerror(errno));
  return file;
}

// A negative file asks for private, zeroed pages of no file. A given place is taken by force:
// MAP_FIXED replaces whatever was mapped there.
uint8_t* MapPages(void* place, uint32_t bytes, int access, int file, uint32_t fileOffset) {
  int flags = (file < 0 ? MAP_PRIVATE | MAP_ANONYMOUS : MAP_SHARED) | MAP_NORESERVE | (place ? MAP_FIXED : 0);
  void* pages = mmap(place, bytes, access, flags, file, fileOffset);
  if (pages == MAP_FAILED) Stop("no address space for %u bytes of the board: %s", bytes, strerror(errno));
  return static_cast<uint8_t*>(pages);
}

VideoMemory::VideoMemory(uint32_t localBytes, uint32_t secondBytes)
    : localBytes_(localBytes),
      secondBytes_(secondBytes),
      file_(CreatePages("video memory", localBytes + secondBytes)),
      base_(MapPages(nullptr, localBytes + secondBytes, PROT_READ | PROT_WRITE, file_, 0)) {}

VideoMemory::~VideoMemory() {
  munmap(base_, localBytes_ + secondBytes_);
  close(file_);
}

uint8_t* VideoMemory::Find(uint32_t address, uint32_t bytes) const {
  // Sizes are compared with what is left behind the address, as address + bytes could wrap past 32
  // bits.
  if (address < localBytes_ && bytes <= localBytes_ - address) return base_ + address;
  uint32_t offset = address - kSecondMemory;
  if (address >= kSecondMemory && offset < secondBytes_ && bytes <= secondBytes_ - offset)
    return base_ + localBytes_ + offset;
  return nullptr;
}

uint8_t* VideoMemory::At(uint32_t space, uint32_t address, uint32_t bytes) const {
  if (space == kMemoryNonLocal && pageTable_) return FindPages(address, bytes);
  if (space != kMemoryVideo) return reinterpret_cast<uint8_t*>(address);
  uint8_t* data = Find(address, bytes);
  if (data == nullptr) Stop("the engine reaches for %u bytes at 0x%08X, where the board has no memory", bytes, address);
  return data;
}

void VideoMemory::SetPageTable(const uint32_t* entries, uint32_t count) {
  pageTable_ = entries;
  pageCount_ = count;
  ForgetPages();
}

// One pointer has to serve for all the bytes, so the frames must follow each other as the pages
// do. 0x20 bytes at 0x1FF0 touch pages 1 and 2: with page 1 at 0x50000, page 2 must be at 0x51000.
uint8_t* VideoMemory::FindPages(uint32_t address, uint32_t bytes) const {
  constexpr uint32_t kInvalid = 3, kFrameMask = ~(kPageBytes - 1);
  const uint32_t first = address / kPageBytes, last = (address + (bytes ? bytes - 1 : 0)) / kPageBytes;
  uint32_t start = 0;
  for (uint32_t page = first; page <= last; ++page) {
    auto known = knownPages_.find(page);
    if (known == knownPages_.end() && page < pageCount_) known = knownPages_.emplace(page, pageTable_[page]).first;
    if (known == knownPages_.end() || known->second & kInvalid)
      Stop("the engine reaches for %u bytes at 0x%08X, where its page table has none", bytes, address);
    const uint32_t frame = known->second & kFrameMask;
    if (page == first) start = frame;
    if (frame != start + (page - first) * kPageBytes)
      Stop("%u bytes at 0x%08X lie in pages of two owners", bytes, address);
  }
  return reinterpret_cast<uint8_t*>(start + address % kPageBytes);
}

void VideoMemory::Overwrite() {
  constexpr int kRubbish = 0xA7;
  // Only stretches that hold data are filled, as writing into holes would give them pages. Behind
  // the last data lseek fails, which ends the loop.
  for (off_t end = 0, start; (start = lseek(file_, end, SEEK_DATA)) >= 0;) {
    end = lseek(file_, start, SEEK_HOLE);
    std::memset(base_ + start, kRubbish, end - start);
  }
}

uint32_t VideoMemory::FileOffset(uint32_t address) const {
  return address < kSecondMemory ? address : localBytes_ + (address - kSecondMemory);
}

}  // namespace host::chip
