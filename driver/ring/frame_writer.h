// Packets written into room that was reserved for all of them at once.
#pragma once

#include "driver/ring/command_buffer.h"

class PacketWriter {
 public:
  // Serials taken after this are in the order in which the engine sees them.
  PacketWriter(CCmdBufferPool* ring, uint32_t mostWords) : ring_(ring), next_(ring->Reserve(mostWords)) {}
  ~PacketWriter() { ring_->write = next_; }
  PacketWriter(const PacketWriter&) = delete;
  PacketWriter& operator=(const PacketWriter&) = delete;

  template <uint8_t... registers, class... Values>
  void Emit(Values... values) {
    next_ = PutPacket<registers...>(next_, values...);
  }

  // For registers that are chosen at run time.
  template <class... Values>
  void Packet(uint32_t header, Values... values) {
    static_assert(sizeof...(values) >= 1 && sizeof...(values) <= 4);
    *next_++ = header;
    ((*next_++ = static_cast<uint32_t>(values)), ...);
  }

 protected:
  CCmdBufferPool* ring_;
  uint32_t* next_;
};

// One frame of the indirect buffer. Without a packet nothing is left of it.
class PacketFrame : public PacketWriter {
 public:
  PacketFrame(CIndirectCmdBuffer* buffer, uint32_t mostWords) : PacketWriter(buffer, 1 + mostWords), header_(next_++) {}
  ~PacketFrame() {
    uint32_t words = next_ - header_ - 1;
    if (words != 0)
      *header_ = words - 1;
    else
      next_ = header_;
  }

 private:
  uint32_t* header_;
};
