// What the engine reads and writes: video memory of the board and, by their own addresses, pages of the machine.
#pragma once

#include <cstdint>
#include <map>

namespace host::chip {

inline constexpr uint32_t kPageBytes = 4096;

// Ends the program with a message: nothing sensible can follow what the driver asked for.
[[noreturn]] void Stop(const char* format, ...) __attribute__((format(printf, 1, 2)));

class VideoMemory {
 public:
  VideoMemory(uint32_t localBytes, uint32_t secondBytes);
  ~VideoMemory();
  VideoMemory(const VideoMemory&) = delete;
  VideoMemory& operator=(const VideoMemory&) = delete;

  // Null when the bytes aren't all there.
  uint8_t* Find(uint32_t address, uint32_t bytes) const;

  // Pages of the machine that the engine sees as one range of non-local memory. The table lies in the machine's memory
  // too; the engine keeps what it has read there until it is told to forget it.
  void SetPageTable(const uint32_t* entries, uint32_t count);
  void ForgetPages() { knownPages_.clear(); }

  // The same for an address word, whose bits 0-1 name the memory; stops the program instead of giving null.
  uint8_t* At(uint32_t space, uint32_t address, uint32_t bytes) const;

  // Puts rubbish wherever anything was ever written.
  void Overwrite();

  // To map pages of it a second time.
  int File() const { return file_; }
  uint32_t FileOffset(uint32_t address) const;

 private:
  uint8_t* FindPages(uint32_t address, uint32_t bytes) const;

  uint32_t localBytes_, secondBytes_;
  const uint32_t* pageTable_ = nullptr;
  uint32_t pageCount_ = 0;
  mutable std::map<uint32_t, uint32_t> knownPages_;
  int file_;
  uint8_t* base_;  // local memory, the second memory behind it
};

uint8_t* MapPages(void* place, uint32_t bytes, int access, int file, uint32_t fileOffset);
int CreatePages(const char* name, uint32_t bytes);

}  // namespace host::chip
