/*
 * Carries out the command stream on the processor: Run reads words from the ring and turns them
 * into register stores or memory writes until the ring position reaches the given end. A header
 * names up to four packet registers, lowest byte first, and each takes one data word. Position
 * switches between ring and range, so the same steps serve both. Progress lives in
 * InterpreterState, so a packet cut off by the end of the ring goes on in the next run; a range is
 * finished within the run that entered it.
 */
#include "driver/chip/interpreter.h"

#include <algorithm>

#include "driver/chip/registers.h"
#include "driver/core/buffer_registry.h"

namespace {

constexpr uint32_t kAddressMask = ~3u;

// A framed range is one frame of packets after another, whose words make one stream, and between them any frames of
// data, which only the 3D engine reads.
constexpr uint32_t kDataFrame = 3u << 24;
constexpr uint32_t FrameWords(uint32_t frame) {
  uint32_t count = (frame & 0xFFFF) + 1;
  bool isPairs = (frame >> 26 & 7) == 1;  // 16-bit vertex indices
  // Two indices share a word and an odd one takes a whole word: 0x04000004 stands for 5 indices in
  // 3 words.
  return isPairs ? (count + 1) / 2 : count;
}

class CInterpreter {
 public:
  explicit CInterpreter(CAdapter* adapter) : adapter_(adapter), state_(*adapter->interpreter) {}

  void Run(uint32_t end) {
    while (inRange_ || state_[kMmioRingPosition] != end) {
      // The frame goes first, since a packet may run on from one packet frame into the next.
      if (framed_ && state_.frameWords == 0) BeginFrame();
      else if (state_.indexesLeft == 0 || (state_.header & 0xFF) == kPktPad) BeginPacket();
      else ExecuteIndex();
      if (inRange_ && !((Position() ^ RangeEnd()) & kAddressMask)) LeaveRange();
    }
  }

 private:
  uint32_t& Position() { return state_[inRange_ ? PacketRegister(kPktRangeStart) : uint32_t{kMmioRingPosition}]; }
  uint32_t RangeEnd() { return state_[PacketRegister(kPktRangeEnd)]; }
  uint8_t* Memory(uint32_t address) { return TranslateLinearAddress(adapter_->bufferRegistry, address & kAddressMask); }

  uint32_t Fetch() {
    uint32_t& position = Position();
    const uint8_t* memory = Memory(position);
    position += 4;
    if (framed_) --state_.frameWords;
    // Unknown memory reads as 0, but the position has moved, so Run still gets on.
    return memory ? *reinterpret_cast<const uint32_t*>(memory) : 0;
  }

  void BeginFrame() {
    uint32_t frame = Fetch();
    uint32_t words = FrameWords(frame);
    if (frame & kDataFrame) {
      uint32_t left = (RangeEnd() & kAddressMask) - (Position() & kAddressMask);
      // A data frame is skipped, but not past the end of the range, where Run's test for equality
      // would miss it.
      Position() += std::min(4 * words, left);
      words = 0;
    }
    // Fetch counted the frame's own header too and took frameWords from 0 to 0xFFFFFFFF; this sets
    // it right.
    state_.frameWords = words;
  }

  void BeginPacket() {
    uint32_t& repeats = state_[PacketRegister(kPktRepeat)];
    if (repeats) {
      --repeats;
      state_.header = state_[PacketRegister(kPktRepeatHeader)];
    } else {
      state_.header = Fetch();
    }
    state_.indexesLeft = 4;
  }

  void ExecuteIndex() {
    const uint32_t index = state_.header & 0xFF;
    const uint32_t word = Fetch();
    state_[PacketRegister(index)] = word;
    state_.header >>= 8;
    --state_.indexesLeft;
    switch (index) {
      case kPktIgnore:
      case kPktRangeStart: break;
      case kPktRepeat: state_.indexesLeft = 0; break;
      case kPktRetireAddress: Store(word, state_[PacketRegister(kPktRetireValue)]); break;
      case kPktJump: state_[kMmioRingPosition] = word; break;
      case kPktRangeEnd:
        if (word & ~kAddressMask) EnterRange();
        break;
      case kPktFenceTag: PassFence(word); break;
      default: RegStore(adapter_, PacketRegister(index), word); break;
    }
  }

  void EnterRange() {
    // Packets of the range overwrite header and count, so the rest of the ring's packet waits here
    // until LeaveRange.
    outerHeader_ = state_.header;
    outerIndexes_ = state_.indexesLeft;
    state_.header = state_.indexesLeft = state_.frameWords = 0;
    inRange_ = true;
    framed_ = (Position() & ~kAddressMask) == kRangeFramed;
  }

  void LeaveRange() {
    state_.header = outerHeader_;
    state_.indexesLeft = outerIndexes_;
    inRange_ = framed_ = false;
  }

  // The engine gets the tag without the write-back bit. With that bit set, this side also writes
  // the full tag to the status memory and holds up the stream until the engine reports the plain
  // tag.
  void PassFence(uint32_t tag) {
    const uint32_t plainTag = tag & ~uint32_t{kTagWriteBack};
    RegStore(adapter_, PacketRegister(kPktFenceTag), plainTag);
    if (!(tag & kTagWriteBack)) return;
    Store((state_[kMmioStatusAddress] & ~31u) + 16, tag);
    while (KernelLoadRegister(adapter_->registers + kMmioLastTag) != plainTag) KernelPause("fence tag of the engine");
  }

  void Store(uint32_t address, uint32_t value) {
    if (uint8_t* memory = Memory(address)) *reinterpret_cast<volatile uint32_t*>(memory) = value;
  }

  CAdapter* adapter_;
  InterpreterState& state_;
  bool inRange_ = false, framed_ = false;
  uint32_t outerHeader_ = 0, outerIndexes_ = 0;
};

}  // namespace

void InterpretRing(CAdapter* adapter, uint32_t end) { CInterpreter(adapter).Run(end); }
