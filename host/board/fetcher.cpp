/*
 * Reads headers and words from the ring, or from a range that a packet names, and hands pairs of
 * index and word to the sink. A header holds up to four eight-bit indexes, lowest first, each with
 * a word of its own behind it. Run repeats Step, which does one small thing per call. Progress is
 * kept in the fields, so a packet cut off by the ring's end goes on in a later Run.
 */
#include "host/board/fetcher.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/board.h"

namespace host::chip {

namespace {

constexpr uint32_t kAddressMask = ~3u;

// Frames of a framed range: packet words, or data of the 3D engine.
constexpr uint32_t kFrameIsData = 3u << 24;
// The low half holds the count less one. Vertex indices come two to a word, rounded up: a field of
// 4 means 5 indices in 3 words.
uint32_t FrameWords(uint32_t frame) {
  uint32_t count = (frame & 0xFFFF) + 1;
  bool isPairs = (frame >> 26 & 7) == 1;  // 16-bit vertex indices
  return isPairs ? (count + 1) / 2 : count;
}

thread_local const Fetcher* running;

}  // namespace

void Fetcher::ReportPacket() {
  if (!running) return;
  fprintf(stderr, "The board was at the packet at 0x%08X of the %s; the ring has been fetched up to 0x%08X.\n",
          running->packetAddress_, running->isInRange_ ? "range" : "ring", running->ring_.position);
}

void Fetcher::Restart(uint32_t position) {
  if (HasWork()) Stop("the ring is moved to 0x%08X while the engine still fetches it", position);
  ring_.position = ring_.end = position & kAddressMask;
}

void Fetcher::SetEnd(uint32_t end) {
  ring_.end = end & kAddressMask;
  ring_.space = end & ~kAddressMask;
}

bool Fetcher::IsInPacket() const { return indexesLeft_ != 0 && (header_ & 0xFF) != kPktPad; }

void Fetcher::Run() {
  // Keeps a call from within the sink from fetching in the middle of a step.
  if (isRunning_) return;
  isRunning_ = true;
  running = this;
  // Empty headers aren't worth a stop.
  const uint64_t before = packets_;
  while (HasWork() && (packets_ == before || IsInPacket())) Step();
  running = nullptr;
  isRunning_ = false;
}

uint32_t Fetcher::Fetch() {
  Stream& stream = isInRange_ ? range_ : ring_;
  uint32_t word;
  memcpy(&word, memory_.At(stream.space, stream.position, 4), 4);
  stream.position += 4;
  // May wrap below zero without effect: BeginFrame sets the count right after its fetch, and
  // unframed ranges don't use it.
  if (isInRange_) --frameWords_;
  return word;
}

void Fetcher::Step() {
  if (isInRange_ && range_.position == range_.end) return LeaveRange();
  // Ahead of the packet checks, so that a packet can go on behind the first word of a new frame.
  if (isInRange_ && isFramed_ && frameWords_ == 0) return BeginFrame();
  if (!IsInPacket()) {
    if (repeats_ != 0) {
      --repeats_;
      header_ = repeatHeader_;
    } else {
      packetAddress_ = isInRange_ ? range_.position : ring_.position;
      header_ = Fetch();
    }
    indexesLeft_ = 4;
    if (IsInPacket()) ++packets_;
    return;
  }

  uint32_t index = header_ & 0xFF;
  // Before the word is handled, so that EnterRange saves only the indexes still to come.
  header_ >>= 8;
  --indexesLeft_;
  uint32_t word = Fetch();
  switch (index) {
    case kPktIgnore: return;
    case kPktRepeatHeader: repeatHeader_ = word; break;
    case kPktRepeat:
      repeats_ = word;
      indexesLeft_ = 0;
      break;
    case kPktJump: ring_.position = word & kAddressMask; break;
    case kPktRangeStart: rangeStart_ = word; break;
    default: break;
  }
  sink_.Execute(index, word);
  if (index == kPktRangeEnd) EnterRange(word);
}

void Fetcher::EnterRange(uint32_t end) {
  if (isInRange_) Stop("the range that ends at 0x%08X was started inside another range", end);
  // The low two bits of the end name the memory; those of the start say whether the range is
  // framed.
  range_ = {rangeStart_ & kAddressMask, end & kAddressMask, end & ~kAddressMask};
  if (range_.end < range_.position) Stop("a range from 0x%08X to 0x%08X", range_.position, range_.end);
  outerHeader_ = header_;
  outerIndexes_ = indexesLeft_;
  isFramed_ = (rangeStart_ & ~kAddressMask) == kRangeFramed;
  isInRange_ = true;
  indexesLeft_ = frameWords_ = 0;
}

// Packet words, of which a packet may go on in the next such frame, or data.
void Fetcher::BeginFrame() {
  uint32_t frame = Fetch();
  frameWords_ = FrameWords(frame);
  if (!(frame & kFrameIsData)) return;
  const uint32_t bytes = std::min(4 * frameWords_, range_.end - range_.position);
  const uint8_t* data = memory_.At(range_.space, range_.position, bytes);
  range_.position += bytes;
  frameWords_ = 0;
  sink_.ExecuteData(frame, range_.space, reinterpret_cast<const uint32_t*>(data), bytes / 4);
}

void Fetcher::LeaveRange() {
  if (IsInPacket()) Stop("the range up to 0x%08X ends inside a packet", range_.end);
  isInRange_ = false;
  header_ = outerHeader_;
  indexesLeft_ = outerIndexes_;
}

}  // namespace host::chip
