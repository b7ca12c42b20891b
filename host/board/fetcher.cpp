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

void Fetcher::Restart(uint32_t position) { ring_.position = ring_.end = position & kAddressMask; }

void Fetcher::SetEnd(uint32_t end) {
  ring_.end = end & kAddressMask;
  ring_.space = end & ~kAddressMask;
}

void Fetcher::Run() {
  // A notification may move the end while the ring is being fetched; the loop below goes on to the new one.
  if (isRunning_) return;
  isRunning_ = true;
  running = this;
  while (ring_.position != ring_.end) Step(ring_);
  running = nullptr;
  isRunning_ = false;
}

uint32_t Fetcher::Fetch(Stream& stream) {
  uint32_t word;
  memcpy(&word, memory_.At(stream.space, stream.position, 4), 4);
  stream.position += 4;
  if (isInRange_) --frameWords_;
  return word;
}

void Fetcher::Step(Stream& stream) {
  if (indexesLeft_ == 0 || (header_ & 0xFF) == kPktPad) {
    if (repeats_ != 0) {
      --repeats_;
      header_ = repeatHeader_;
    } else {
      packetAddress_ = stream.position;
      header_ = Fetch(stream);
    }
    indexesLeft_ = 4;
    if ((header_ & 0xFF) != kPktPad) ++packets_;
    return;
  }

  uint32_t index = header_ & 0xFF;
  header_ >>= 8;
  --indexesLeft_;
  uint32_t word = Fetch(stream);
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
  if (index == kPktRangeEnd) RunRange(word);
}

void Fetcher::RunRange(uint32_t end) {
  if (isInRange_) Stop("the range that ends at 0x%08X was started inside another range", end);
  range_ = {rangeStart_ & kAddressMask, end & kAddressMask, end & ~kAddressMask};
  if (range_.end < range_.position) Stop("a range from 0x%08X to 0x%08X", range_.position, range_.end);

  uint32_t header = header_, indexesLeft = indexesLeft_;
  bool isFramed = (rangeStart_ & ~kAddressMask) == kRangeFramed;
  isInRange_ = true;
  indexesLeft_ = frameWords_ = 0;
  while (range_.position != range_.end) {
    if (!isFramed || frameWords_ != 0) {
      Step(range_);
      continue;
    }
    // A packet may go on in the next packet frame, so the header stays.
    uint32_t frame = Fetch(range_);
    uint32_t words = FrameWords(frame);
    if (frame & kFrameIsData) {
      const uint32_t bytes = std::min(4 * words, range_.end - range_.position);
      const uint8_t* data = memory_.At(range_.space, range_.position, bytes);
      range_.position += bytes;
      sink_.ExecuteData(frame, range_.space, reinterpret_cast<const uint32_t*>(data), bytes / 4);
      frameWords_ = 0;
    } else {
      frameWords_ = words;
    }
  }
  if (indexesLeft_ != 0 && (header_ & 0xFF) != kPktPad) Stop("the range up to 0x%08X ends inside a packet", range_.end);
  isInRange_ = false;
  header_ = header;
  indexesLeft_ = indexesLeft;
}

}  // namespace host::chip
