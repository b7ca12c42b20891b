// Fetches packets from the ring and from the ranges that it names, and hands the words on.
#pragma once

#include <cstdint>

#include "host/board/memory.h"

namespace host::chip {

class PacketSink {
 public:
  virtual void Execute(uint32_t index, uint32_t value) = 0;
  // A frame of a range that holds no packets. `space` is the memory in which the range lies.
  virtual void ExecuteData(uint32_t frame, uint32_t space, const uint32_t* words, uint32_t count) = 0;

 protected:
  ~PacketSink() = default;
};

class Fetcher {
 public:
  Fetcher(const VideoMemory& memory, PacketSink& sink) : memory_(memory), sink_(sink) {}

  void Restart(uint32_t position);
  void SetEnd(uint32_t end);  // with the ring's memory in bits 0-1
  bool HasWork() const { return isInRange_ || ring_.position != ring_.end; }
  // Packets of the 3D engine's own ranges.
  bool IsInFrames() const { return isInRange_ && isFramed_; }
  bool IsRunning() const { return isRunning_; }
  // Executes the next packet, of the ring or of a range.
  void Run();

  uint32_t Position() const { return ring_.position; }
  uint32_t End() const { return ring_.end; }
  uint32_t RangePosition() const { return range_.position; }
  uint32_t RangeEnd() const { return range_.end; }
  uint64_t Packets() const { return packets_; }

  // For whoever ends the program: names the packet that this thread was executing, if any.
  static void ReportPacket();

 private:
  struct Stream { uint32_t position = 0, end = 0, space = 0; };

  uint32_t Fetch();
  void Step();
  void EnterRange(uint32_t end);
  void BeginFrame();
  void LeaveRange();
  bool IsInPacket() const;

  const VideoMemory& memory_;
  PacketSink& sink_;
  Stream ring_, range_;
  bool isRunning_ = false;
  bool isInRange_ = false, isFramed_ = false;

  uint32_t header_ = 0;  // the next index lowest
  uint32_t indexesLeft_ = 0;
  uint32_t outerHeader_ = 0, outerIndexes_ = 0;  // of the packet that started the range
  uint32_t repeatHeader_ = 0;
  uint32_t repeats_ = 0;
  uint32_t rangeStart_ = 0;
  uint32_t frameWords_ = 0;  // left of a packet frame
  uint32_t packetAddress_ = 0;
  uint64_t packets_ = 0;
};

}  // namespace host::chip
