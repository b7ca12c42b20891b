// The miniport's insides, shared by its source files.
#pragma once

#include <array>
#include <cassert>
#include <mutex>
#include <thread>

#include "host/miniport/miniport.h"

namespace host {

inline constexpr uint32_t kHeads = 2;

struct FreeMemory { void operator()(void* memory) const; };
using Memory = std::unique_ptr<void, FreeMemory>;
Memory AllocateZeroed(uint32_t bytes, uint32_t alignment);

// One request with private copies of its buffers: what comes in is as long as the sender said, what goes out is zeroed.
struct Request {
  uint32_t head;
  uint32_t code;
  std::vector<uint32_t> input;
  std::vector<uint32_t> output;

  template <typename T = uint32_t>
  const T& In() const {
    assert(sizeof(T) <= input.size() * 4);
    return *reinterpret_cast<const T*>(input.data());
  }
  template <typename T = uint32_t>
  T& Out() {
    assert(sizeof(T) <= output.size() * 4);
    return *reinterpret_cast<T*>(output.data());
  }
};

// What the driver can hold of the miniport.
enum class Loan { Attach, FrameBuffer, Registers, ProcessView, AperturePages, NonLocalRange, SystemPages, HeapPages, KernelMemory };

struct LoanRecord {
  Loan kind;
  uint32_t address;
  uint32_t bytes;
  uint32_t mark;  // what has to come back with the address: page type, handle, process
  Memory memory;  // when it was allocated for this loan
};

struct HeadDevice : DEVICE_OBJECT {
  Miniport::Inside* miniport;
  uint32_t head;
};

struct Miniport::Inside {
  Inside(Board& board, const MiniportSetup& setup);
  ~Inside();

  DWORD Control(uint32_t head, DWORD code, const void* in, DWORD inBytes, void* out, DWORD outBytes, DWORD* returned);
  bool IsRefused(uint32_t code);
  bool Answer(Request& request);

  void FillShared();
  bool Attach(Request& request);
  void ListModes(std::vector<uint32_t>& output) const;
  void ReadValue(const ValueReadRequest& asked, ValueReadReply& reply) const;
  bool WriteValue(const ValueWriteRequest& asked);
  uint32_t GetParameter(uint32_t id, uint32_t head) const;
  void SetParameter(uint32_t id, uint32_t head, uint32_t value);

  uint32_t Lend(Loan kind, uint32_t address, uint32_t bytes, uint32_t mark = 0, Memory memory = {});
  uint32_t LendMemory(Loan kind, uint32_t bytes, uint32_t alignment, uint32_t mark = 0);
  bool TakeBack(Loan kind, uint32_t address, uint32_t mark = 0);

  Board& board;
  const MiniportSetup setup;
  std::array<HeadDevice, kHeads> devices;

  Memory adapter;
  Memory sharedMemory;
  Memory gammaMemory;
  MiniportShared* shared;
  GammaBlock* gamma;

  // Guards everything below. Never held while the board runs, whose interrupt may come on any thread.
  mutable std::mutex books;

  bool hasAttached = false;
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> parameters;  // by {parameter, head}
  struct ValueKey {
    std::array<char, 192> name;
    uint32_t selector1, selector2;
    auto operator<=>(const ValueKey&) const = default;
  };
  std::map<ValueKey, std::vector<uint8_t>> values;

  std::vector<LoanRecord> loans;
  std::string complaints;

  std::map<uint32_t, uint32_t> requestCounts;
  uint32_t refuseCountdown = 0;
  uint32_t refuseCode = kAnyRequest;
  bool hasRefused = false;
  std::map<uint32_t, std::function<void(Reply&)>> replyChanges;

  std::vector<std::thread> holders;
};

}  // namespace host
