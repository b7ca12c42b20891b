/*
 * Keeps one file of pages mapped twice: images are filled in through behind_, while the protection
 * of aperture_ decides which accesses fault. StoreSlot turns slot words into the sorted list
 * windows_. Touch opens pages, by mapping video memory over them or by copying from the images,
 * and keeps a copy of those opened for writing; Collect compares the copies with the pages and
 * stores the differences in the images. It finds the images through windows_, so it has to run
 * before that list changes. states_ has to agree with the pages' protection.
 */
#include "host/board/windows.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace host::chip {

namespace {

constexpr uint32_t kPagesInSequence = 16;  // opened together when the processor walks through an image
constexpr uint32_t kPagesMapped = 256;

uint32_t StartOf(const std::array<uint32_t, 4>& words) { return words[0] & (kSlotValid - 1); }
uint32_t PageOf(uint32_t offset) { return offset / kPageBytes; }
uint32_t PageAfter(uint32_t offset) { return (offset + kPageBytes - 1) / kPageBytes; }

}  // namespace

// Both mappings show the same bytes of file_. states_ starts with zeros, which is kClosed and fits
// the missing access to aperture_.
Windows::Windows(VideoMemory& memory, uint32_t bytes, uint32_t revision)
    : memory_(memory),
      bytes_(bytes),
      revision_(revision),
      file_(CreatePages("aperture", bytes)),
      aperture_(MapPages(nullptr, bytes, PROT_NONE, file_, 0)),
      behind_(MapPages(nullptr, bytes, PROT_READ | PROT_WRITE, file_, 0)),
      states_(bytes / kPageBytes) {}

Windows::~Windows() {
  munmap(aperture_, bytes_);
  munmap(behind_, bytes_);
  close(file_);
}

// ---- Slots ---------------------------------------------------------------------------------------------------------

void Windows::StoreSlot(uint32_t offset, uint32_t value) {
  Slot& slot = slots_[offset / 16];
  uint32_t word = offset / 4 % 4;
  // The first word switches a slot off until the last one is written; the others move a window that is on.
  bool turnsOn = word == 3 ? (slot.words[0] & kSlotValid) != 0 : word != 0 && slot.isOn;
  // An equal value leaves an open window's pages open. The first word doesn't return here, since
  // turnsOn is false for it: storing it switches the slot off even when it is unchanged.
  if (slot.isOn && turnsOn && slot.words[word] == value) return;

  // Bytes not yet collected belong to the windows as they lie now; after Close or Open they would
  // go to the wrong image or to none.
  if (slot.isOn || turnsOn) Collect();
  if (slot.isOn) {
    // Has to be off before Close, which would otherwise find this slot among those that still hold
    // the window.
    slot.isOn = false;
    Close(slot.words);
  }
  slot.words[word] = value;
  if (turnsOn) {
    slot.isOn = true;
    Open(slot.words);
  }
}

void Windows::Open(const Words& words) {
  uint32_t start = StartOf(words);
  if (start >= bytes_) Stop("a window at 0x%08X lies outside of the aperture", start);

  auto first =
      std::lower_bound(windows_.begin(), windows_.end(), start, [](auto& w, uint32_t at) { return w.start < at; });
  // While slots are moved up or down, two of them hold the same window.
  if (first != windows_.end() && first->start == start && first->image && first->words == words) return;

  // The new window takes the place of one with the same start and of closed ones behind it. With
  // closed windows at 0x10000 and 0x20000 and an open one at 0x40000, a window opened at 0x10000
  // removes the two and reaches to 0x40000.
  auto last = first;
  while (last != windows_.end() && (last->start == start || !last->image)) ++last;
  uint32_t end = last == windows_.end() ? bytes_ : last->start;
  first = windows_.erase(first, last);
  windows_.insert(first, {start, words, Image(memory_, words[1], words[2], words[3], revision_)});
  Drop(start, end);
}

void Windows::Close(const Words& words) {
  uint32_t start = StartOf(words);
  for (const Slot& other : slots_) {
    if (other.isOn && StartOf(other.words) == start) return Open(other.words);
  }
  // Only the image goes. Without its entry the window before would reach over these pages, because
  // End takes the next start.
  for (Window& window : windows_) {
    if (window.start == start) window.image.reset();
  }
}

// Takes the one before the first window that starts beyond the offset. The answer is also 0 for an
// empty list or an offset before all windows, so callers have to check for both.
size_t Windows::WindowAt(uint32_t offset) const {
  auto next =
      std::upper_bound(windows_.begin(), windows_.end(), offset, [](uint32_t at, auto& w) { return at < w.start; });
  return next == windows_.begin() ? 0 : next - windows_.begin() - 1;
}

uint32_t Windows::End(size_t window) const {
  return window + 1 < windows_.size() ? windows_[window + 1].start : bytes_;
}

// ---- From the images to the aperture and back ----------------------------------------------------------------------

template <typename Visit>
void Windows::ForPieces(const Window& window, uint32_t from, uint32_t to, Visit visit) const {
  const Image& image = *window.image;
  auto piece = [&](uint32_t address, uint32_t bytes) {
    uint8_t* data =
        image.space == kMemoryVideo ? memory_.Find(address, bytes) : memory_.At(image.space, address, bytes);
    if (data) visit(data, from, bytes);
  };

  bool isPlain = image.kind == Tiling::Stream || image.kind == Tiling::Rows || image.elementBytes == 0;
  if (isPlain) {
    while (from < to) {
      uint32_t address = image.address + (from - window.start);
      uint32_t bytes = std::min(to - from, kPageBytes - address % kPageBytes);
      piece(address, bytes);
      from += bytes;
    }
    return;
  }

  uint32_t side = image.kind == Tiling::Blocks ? 4 : 1;
  uint32_t pitch = image.WindowPitch() * side;
  uint32_t sliceRows = image.depth > 1 ? image.WindowSliceRows() / side : ~0u;
  while (from < to) {
    // With a pitch of 1024, elements of 4 bytes and 200 columns, offset 1030 in the window is row
    // 1, byte 6: x is 1 and 2 bytes are skipped. A count of 199 gives 199 * 4 - 2 = 794 bytes. The
    // next turn is at x 200, beyond the columns, and steps over the row's last 224 bytes.
    uint32_t row = (from - window.start) / pitch;
    uint32_t inRow = (from - window.start) % pitch;
    uint32_t bytes = std::min(to - from, pitch - inRow);
    uint32_t x = inRow / image.elementBytes;
    uint32_t slice = row / sliceRows;
    if (x < image.columns && slice < image.depth) {
      uint32_t skipped = inRow % image.elementBytes;
      uint32_t count = std::min((skipped + bytes + image.elementBytes - 1) / image.elementBytes, image.columns - x);
      uint32_t address = image.Locate(x, row % sliceRows, slice, count) + skipped;
      bytes = std::min(bytes, count * image.elementBytes - skipped);
      piece(address, bytes);
    }
    from += bytes;
  }
}

void Windows::Collect() {
  for (size_t i = 0; i < changed_.size();) {
    // Nobody may write while the bytes are compared.
    size_t run = 1;
    while (i + run < changed_.size() && changed_[i + run].page == changed_[i].page + run) ++run;
    Protect(changed_[i].page, run, PROT_READ);
    i += run;
  }
  for (ChangedPage& changed : changed_) {
    states_[changed.page] = kShown;
    uint32_t from = changed.page * kPageBytes;
    uint32_t to = from + kPageBytes;
    bool isChanged = memcmp(behind_ + from, changed.before.get(), kPageBytes) != 0;
    for (size_t i = WindowAt(from); isChanged && i < windows_.size() && windows_[i].start < to; ++i) {
      if (!windows_[i].image) continue;
      ForPieces(windows_[i], std::max(from, windows_[i].start), std::min(to, End(i)),
                [&](uint8_t* data, uint32_t at, uint32_t bytes) {
                  const uint8_t* now = behind_ + at;
                  const uint8_t* before = changed.before.get() + (at - from);
                  if (memcmp(now, before, bytes) == 0) return;
                  for (uint32_t k = 0; k < bytes; ++k) {
                    // Only bytes the processor changed are stored, so what the engine drew beside
                    // them since the page was shown survives.
                    if (now[k] != before[k]) data[k] = now[k];
                  }
                });
    }
    spare_.push_back(std::move(changed.before));
  }
  changed_.clear();
}

void Windows::Refresh() {
  // Saves what was written and turns changed pages into shown ones, which are then closed. Mapped
  // pages show memory itself and loose ones have no image, so both stay.
  Collect();
  ForOpenPages(0, bytes_, [&](uint32_t page, uint32_t pages, PageState state) {
    if (state != kShown) return;
    Protect(page, pages, PROT_NONE);
    memset(&states_[page], kClosed, pages);
  });
}

// ---- Pages ---------------------------------------------------------------------------------------------------------

bool Windows::Holds(const void* address) const {
  // An address below aperture_ gives a negative difference, which is huge as uint32_t, so one
  // comparison tests both ends.
  return static_cast<uint32_t>(static_cast<const uint8_t*>(address) - aperture_) < bytes_;
}

void Windows::Touch(const void* address, bool writes) {
  uint32_t page = PageOf(static_cast<uint32_t>(static_cast<const uint8_t*>(address) - aperture_));
  if (states_[page] == kClosed && !windows_.empty() && MapDirectly(WindowAt(page * kPageBytes), page)) return;

  bool isSequence = page > 0 && (states_[page - 1] == kShown || states_[page - 1] == kChanged);
  // If page 32 is shown and 33 is touched, up to 16 pages, 33 to 48, are opened at once.
  uint32_t last = isSequence ? std::min(page + kPagesInSequence, PageOf(bytes_)) : page + 1;
  uint8_t state = states_[page];
  uint32_t end = page;
  // Neighbours in the same state are worth opening along; what they show is never older than what the engine did.
  while (end < last && states_[end] == state && (state == kClosed || state == kShown)) {
    // Show fills the page before AllowWrites copies it; the other way round Collect would take the
    // fetched image for the processor's writes.
    bool hasImage = state == kShown || Show(end);
    if (hasImage && writes) AllowWrites(end);
    if (!hasImage) states_[end] = kLoose;
    ++end;
    if (!hasImage) break;
  }
  for (uint32_t i = page; i < end;) {
    uint32_t run = 1;
    while (i + run < end && states_[i + run] == states_[i]) ++run;
    Protect(i, run, states_[i] == kShown ? PROT_READ : PROT_READ | PROT_WRITE);
    i += run;
  }
}

// Memory that lies in order is simply there, as long as its pages fall on pages of the aperture.
bool Windows::MapDirectly(size_t index, uint32_t page) {
  const Window& window = windows_[index];
  if (!window.image || window.image->space != kMemoryVideo) return false;
  if (window.image->kind != Tiling::Stream && window.image->kind != Tiling::Rows) return false;
  // May wrap round below zero, which the later additions undo: start 0x20000 and address 0x5000
  // give 0xFFFE5000, and offset 0x21000 then leads to 0x6000.
  uint32_t shift = window.image->address - window.start;
  if (shift % kPageBytes != 0) return false;

  // Takes whole pages inside the window from the block of 256 around the page: page 300 asks for
  // 256 to 511, less what lies outside. A page shared with a neighbour fails the test below and is
  // left to Show.
  uint32_t first = std::max(page / kPagesMapped * kPagesMapped, PageAfter(window.start));
  uint32_t end = std::min(page / kPagesMapped * kPagesMapped + kPagesMapped, PageOf(End(index)));
  if (page < first || page >= end) return false;
  if (!memory_.Find(shift + first * kPageBytes, (end - first) * kPageBytes)) {
    first = page;
    end = page + 1;
    if (!memory_.Find(shift + first * kPageBytes, kPageBytes)) return false;
  }
  MapPages(aperture_ + first * kPageBytes, (end - first) * kPageBytes, PROT_READ | PROT_WRITE, memory_.File(),
           memory_.FileOffset(shift + first * kPageBytes));
  std::fill(states_.begin() + first, states_.begin() + end, kMapped);
  return true;
}

// False when no window lies there: then the page keeps the bytes that it had.
bool Windows::Show(uint32_t page) {
  uint32_t from = page * kPageBytes;
  uint32_t to = from + kPageBytes;
  bool hasImage = false;
  for (size_t i = WindowAt(from); i < windows_.size() && windows_[i].start < to; ++i) {
    const Window& window = windows_[i];
    if (!window.image) continue;
    hasImage = true;
    ForPieces(window, std::max(from, window.start), std::min(to, End(i)),
              [&](const uint8_t* data, uint32_t at, uint32_t bytes) { memcpy(behind_ + at, data, bytes); });
  }
  if (hasImage) states_[page] = kShown;
  return hasImage;
}

void Windows::AllowWrites(uint32_t page) {
  std::unique_ptr<uint8_t[]> before;
  if (spare_.empty()) {
    before = std::make_unique<uint8_t[]>(kPageBytes);
  } else {
    before = std::move(spare_.back());
    spare_.pop_back();
  }
  memcpy(before.get(), behind_ + page * kPageBytes, kPageBytes);
  // A page gets in once at most until Collect: Touch calls this for shown pages only, and the page
  // is changed from here on.
  changed_.push_back({page, std::move(before)});
  states_[page] = kChanged;
}

void Windows::Protect(uint32_t page, uint32_t pages, int access) {
  if (mprotect(aperture_ + page * kPageBytes, pages * kPageBytes, access) != 0) Stop("the aperture can't be protected");
}

// Runs of equal state among the pages that aren't closed.
template <typename Act>
void Windows::ForOpenPages(uint32_t from, uint32_t to, Act act) {
  static constexpr uint8_t kAllClosed[64] = {};
  uint32_t end = PageAfter(to);
  for (uint32_t page = PageOf(from); page < end;) {
    // Steps over 64 closed pages at once; kClosed has to be 0 for this.
    if (page + sizeof kAllClosed <= end && memcmp(&states_[page], kAllClosed, sizeof kAllClosed) == 0) {
      page += sizeof kAllClosed;
      continue;
    }
    uint32_t run = 1;
    while (page + run < end && states_[page + run] == states_[page]) ++run;
    if (states_[page] != kClosed) act(page, run, static_cast<PageState>(states_[page]));
    page += run;
  }
}

void Windows::Drop(uint32_t from, uint32_t to) {
  ForOpenPages(from, to, [&](uint32_t page, uint32_t pages, PageState state) {
    if (state == kMapped) {
      // Protection alone would leave video memory in place; the page of file_ at the same offset
      // has to come back, so that bytes filled in through behind_ show again.
      MapPages(aperture_ + page * kPageBytes, pages * kPageBytes, PROT_NONE, file_, page * kPageBytes);
    } else {
      Protect(page, pages, PROT_NONE);
    }
    memset(&states_[page], kClosed, pages);
  });
}

}  // namespace host::chip
