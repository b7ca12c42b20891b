// The processor's view of video memory: the aperture, and the descriptor slots that lay images into it.
//
// Plain memory is mapped straight into the aperture. Tiled images are shown page by page: a page is filled from the
// tiles when the processor first touches it, and what the processor wrote goes back into the tiles before the engine
// works. What the engine draws shows in an open page only after a refresh or a change of the slot. Addresses in the
// aperture are therefore no use for system calls, which don't fault but fail.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "host/board/image.h"
#include "host/board/memory.h"
#include "platform/board.h"

namespace host::chip {

class Windows {
 public:
  Windows(VideoMemory& memory, uint32_t bytes, uint32_t revision);
  ~Windows();
  Windows(const Windows&) = delete;
  Windows& operator=(const Windows&) = delete;

  uint8_t* Base() const { return aperture_; }

  void StoreSlot(uint32_t offset, uint32_t value);

  // What the processor wrote goes into the images. Comes before the engine's work.
  void Collect();

  // All pages are fetched again.
  void Refresh();

  // The processor touched a page of the aperture that isn't open, or not for writing.
  bool Holds(const void* address) const;
  void Touch(const void* address, bool writes);

 private:
  enum PageState : uint8_t {
    kClosed,   // its bytes mean nothing
    kShown,    // can be read
    kChanged,  // can be written; changed_ has the bytes as they were shown
    kMapped,   // is a page of video memory
    kLoose,    // can be written, and nobody will look
  };

  using Words = std::array<uint32_t, 4>;
  struct Slot {
    Words words{};
    bool isOn = false;
  };

  // A window reaches to the next one. One that was closed keeps its place and bytes until another needs them.
  struct Window {
    uint32_t start;
    Words words;
    std::optional<Image> image;
  };

  struct ChangedPage {
    uint32_t page;
    std::unique_ptr<uint8_t[]> before;
  };

  void Open(const Words& words);
  void Close(const Words& words);
  size_t WindowAt(uint32_t offset) const;  // the first that reaches beyond the offset
  uint32_t End(size_t window) const;

  // Visits each piece of memory that shows in [from, to) of the aperture: pointer, aperture offset, length.
  template <typename Visit>
  void ForPieces(const Window& window, uint32_t from, uint32_t to, Visit visit) const;

  bool MapDirectly(size_t window, uint32_t page);
  bool Show(uint32_t page);
  void AllowWrites(uint32_t page);
  void Drop(uint32_t from, uint32_t to);
  void Protect(uint32_t page, uint32_t pages, int access);
  template <typename Act>
  void ForOpenPages(uint32_t from, uint32_t to, Act act);

  VideoMemory& memory_;
  const uint32_t bytes_, revision_;
  const int file_;
  uint8_t* const aperture_;  // as the processor sees it
  uint8_t* const behind_;    // the same pages, always open
  std::vector<uint8_t> states_;
  std::vector<ChangedPage> changed_;
  std::vector<std::unique_ptr<uint8_t[]>> spare_;
  std::array<Slot, kSlotCount> slots_;
  std::vector<Window> windows_;  // by start
};

}  // namespace host::chip
