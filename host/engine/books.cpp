/*
 * Keeps a table of what drivers have been lent, by address, and ends the program when a driver
 * returns or names something that isn't in it as that kind. Each loan gets a rising serial number;
 * a Books remembers the number at its making and reports later loans that are still in the table.
 * Apart from that, counters decide which requests Refused turns down. The table is shared by all
 * threads under one lock, while the counters belong to each thread and need none.
 */
#include "host/engine/inside.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <unordered_map>
#include <vector>

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#include <sanitizer/common_interface_defs.h>
#endif

namespace host {
namespace {

struct Entry {
  Lent kind;
  uint32_t bytes, tag;
  uint64_t serial;
};

std::mutex lock;
// An address has one entry at most, so lending it again replaces the old one.
std::unordered_map<const void*, Entry> entries;
uint64_t lastSerial = 0;

thread_local uint32_t asked = 0, refuseFrom = 0, refuseTimes = 0;

const char* Name(Lent kind) {
  switch (kind) {
    case Lent::Memory: return "memory";
    case Lent::Event: return "event";
    case Lent::Mapping: return "mapped event";
    case Lent::DriverObject: return "driver object";
    case Lent::Surface: return "surface";
    case Lent::UserMemory: return "user memory";
    case Lent::HeapRange: return "range of a DirectDraw heap";
    case Lent::File: return "mapped file";
    case Lent::FloatState: return "saved floating-point state";
    case Lent::Palette: return "palette";
    case Lent::Clip: return "clip object";
    case Lent::Path: return "path";
    case Lent::Window: return "followed window";
  }
  return "?";
}

// Who asked for a block, as far as the sanitizer remembers it.
std::string Askers([[maybe_unused]] const void* thing) {
  std::string text;
#if defined(__SANITIZE_ADDRESS__)
  void* frames[24];
  int thread;
  // Gives up to 24 callers of the allocation. Only the first six from driver code are kept, and
  // without the sanitizer the text stays empty.
  size_t count = __asan_get_alloc_stack(const_cast<void*>(thing), frames, std::size(frames), &thread);
  int shown = 0;
  for (size_t i = 0; i < count && shown < 6; ++i) {
    char frame[400];
    __sanitizer_symbolize_pc(frames[i], "%f %s:%l", frame, sizeof(frame));
    std::string line = frame;
    if (line.find("host/engine/") != std::string::npos || line.find("driver/") == std::string::npos) continue;
    text += "\n    " + line;
    ++shown;
  }
#endif
  return text;
}

}  // namespace

// Doesn't come back, so callers may rely on what they checked before it.
void Stop(const char* service, const char* what) {
  std::fprintf(stderr, "%s: %s\n", service, what);
  std::abort();
}

bool Refused() {
  const uint32_t k = ++asked;
  // After RefuseAllocation(3, 2) the third and fourth requests are refused. Subtracting, rather
  // than adding refuseTimes to refuseFrom, can't overflow here. Requests are counted even when
  // none is to be refused.
  return refuseFrom && k >= refuseFrom && k - refuseFrom < refuseTimes;
}

void RefuseAllocation(uint32_t k, uint32_t times) {
  asked = 0;
  refuseTimes = times;
  refuseFrom = k;
}

uint32_t AllocationsAsked() { return asked; }

void Lend(Lent kind, const void* thing, uint32_t bytes, uint32_t tag) {
  std::lock_guard guard(lock);
  // Serials start at 1, so a Books made before the first loan, with since_ 0, sees that loan too.
  entries[thing] = {kind, bytes, tag, ++lastSerial};
}

void Return(Lent kind, const void* thing, const char* service) {
  std::lock_guard guard(lock);
  auto found = entries.find(thing);
  // The kind must match as well: an event given back as memory stops the program.
  if (found == entries.end() || found->second.kind != kind) Stop(service, "gives back what it doesn't have");
  entries.erase(found);
}

// The same check as in Return, but the entry stays.
void Expect(Lent kind, const void* thing, const char* service) {
  std::lock_guard guard(lock);
  auto found = entries.find(thing);
  if (found == entries.end() || found->second.kind != kind) Stop(service, "names something that doesn't exist");
}

Books::Books() {
  std::lock_guard guard(lock);
  since_ = lastSerial;
}

uint32_t Books::Count(Lent kind) const {
  std::lock_guard guard(lock);
  uint32_t count = 0;
  for (auto& [thing, entry] : entries) count += entry.kind == kind && entry.serial > since_;
  return count;
}

uint32_t Books::Bytes(Lent kind) const {
  std::lock_guard guard(lock);
  uint32_t bytes = 0;
  for (auto& [thing, entry] : entries)
    if (entry.kind == kind && entry.serial > since_) bytes += entry.bytes;
  return bytes;
}

std::string Books::Left() const {
  std::vector<std::pair<Entry, const void*>> left;
  {
    // Entries are copied under the lock, and the slow search for names of callers runs after it is
    // released.
    std::lock_guard guard(lock);
    for (auto& [thing, entry] : entries)
      if (entry.serial > since_) left.emplace_back(entry, thing);
  }
  // The map has no order of its own; sorting by serial lists things as they were lent.
  std::sort(left.begin(), left.end(), [](auto& a, auto& b) { return a.first.serial < b.first.serial; });
  std::string text;
  for (auto& [entry, thing] : left) {
    text += Name(entry.kind);
    // A tag is four characters in the order of its bytes in memory; 0 means there is none.
    if (entry.tag) text += " " + std::string(reinterpret_cast<const char*>(&entry.tag), 4);
    if (entry.bytes) text += ", " + std::to_string(entry.bytes) + " bytes";
    text += Askers(thing) + "\n";
  }
  return text;
}

}  // namespace host
