#include "host/board/machine.h"

#include <sched.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "host/board/board.h"
#include "platform/kernel.h"

namespace host {
namespace {

std::atomic<Board*> boards[8];

// The board whose register window holds the address, and the register's offset.
Board* FindBoard(const volatile void* address, uint32_t& offset) {
  for (auto& slot : boards) {
    Board* board = slot.load(std::memory_order_acquire);
    if (board == nullptr) continue;
    offset = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(board->Registers()));
    if (offset < kRegisterWindowBytes) return board;
  }
  fprintf(stderr, "no board has a register at %p\n", const_cast<const void*>(address));
  abort();
}

// Configuration port pair: the address port keeps its value, no device answers at the data port.
constexpr uint32_t kConfigAddressPort = 0xCF8;
std::atomic<uint32_t> configAddress;

}  // namespace

void PlugIn(Board* board) {
  for (auto& slot : boards) {
    Board* empty = nullptr;
    if (slot.compare_exchange_strong(empty, board)) return;
  }
  fprintf(stderr, "this machine has no free slot for another board\n");
  abort();
}

void PullOut(Board* board) {
  for (auto& slot : boards) {
    Board* expected = board;
    slot.compare_exchange_strong(expected, nullptr);
  }
}

}  // namespace host

extern "C" {

uint32_t REGCALL KernelLoadRegister(const volatile void* address) {
  uint32_t offset;
  host::Board* board = host::FindBoard(address, offset);
  return board->Load(offset);
}

void REGCALL KernelStoreRegister(volatile void* address, uint32_t value) {
  uint32_t offset;
  host::Board* board = host::FindBoard(address, offset);
  board->Store(offset, value);
}

uint32_t REGCALL KernelLoadPort(uint32_t port) {
  return port == host::kConfigAddressPort ? host::configAddress.load() : 0xFFFFFFFF;
}

void REGCALL KernelStorePort(uint32_t port, uint32_t value) {
  if (port == host::kConfigAddressPort) host::configAddress = value;
}

void REGCALL KernelPause(const char*) { sched_yield(); }

}  // extern "C"
