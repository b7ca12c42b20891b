#include "host/board/machine.h"

#include <sched.h>
#include <signal.h>
#include <ucontext.h>

#include <atomic>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "host/board/board.h"
#include "host/board/fetcher.h"
#include "host/board/memory.h"
#include "platform/kernel.h"

namespace host {

void chip::Stop(const char* format, ...) {
  fputs("The board stops: ", stderr);
  va_list values;
  va_start(values, format);
  vfprintf(stderr, format, values);
  va_end(values);
  fputc('\n', stderr);
  chip::Fetcher::ReportPacket();
  abort();
}

using chip::Stop;

namespace {

std::atomic<Board*> boards[8];
std::atomic<uint32_t> cacheFlushes;

// The board whose register window holds the address, and the register's offset.
Board* FindBoard(const volatile void* address, uint32_t& offset) {
  for (auto& slot : boards) {
    Board* board = slot.load(std::memory_order_acquire);
    if (board == nullptr) continue;
    offset =
        static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(board->Registers()));
    if (offset < kRegisterWindowBytes) return board;
  }
  Stop("no board has a register at %p", const_cast<const void*>(address));
}

// ---- Touches of an aperture ----------------------------------------------------------------------------------------

struct sigaction otherFaults;

void OnFault(int signal, siginfo_t* info, void* context) {
  constexpr greg_t kFaultWrites = 2;
  bool writes = static_cast<ucontext_t*>(context)->uc_mcontext.gregs[REG_ERR] & kFaultWrites;
  for (auto& slot : boards) {
    Board* board = slot.load(std::memory_order_acquire);
    if (board && board->Touch(info->si_addr, writes)) return;
  }
  chip::Fetcher::ReportPacket();
  if (otherFaults.sa_flags & SA_SIGINFO) return otherFaults.sa_sigaction(signal, info, context);
  if (otherFaults.sa_handler != SIG_DFL && otherFaults.sa_handler != SIG_IGN) return otherFaults.sa_handler(signal);
  // The access faults again, with the usual end.
  ::signal(signal, SIG_DFL);
}

void WatchFaults() {
  struct sigaction action = {};
  action.sa_sigaction = OnFault;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
  sigaction(SIGSEGV, &action, &otherFaults);
}

// ---- Waits ---------------------------------------------------------------------------------------------------------

std::atomic<uint32_t> changes;  // counts how often a board had something to do

// A wait that goes on while nothing changes. Many loops give up by themselves after some thousand looks. After that
// another thread may still hold what is waited for: it gets its turns, of which there are as many on a busy machine.
struct IdleWait {
  const char* name = "";
  uint32_t changes;
  uint32_t looks;
};
thread_local IdleWait idleWait;
constexpr uint32_t kQuickLooks = 1 << 14, kSlowLooks = 2000;

void Wait(const char* name) {
  const uint32_t seen = changes;
  if (seen != idleWait.changes || strcmp(name, idleWait.name) != 0) idleWait = {name, seen, 0};
  if (++idleWait.looks < kQuickLooks) return;
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  if (idleWait.looks > kQuickLooks + kSlowLooks) Stop("the wait for \"%s\" can never end", name);
}

// ---- Ports ---------------------------------------------------------------------------------------------------------

// Configuration port pair: the address port keeps its value, no device answers at the data port.
constexpr uint32_t kConfigAddressPort = 0xCF8;
std::atomic<uint32_t> configAddress;

}  // namespace

void PlugIn(Board* board) {
  static const bool isWatching = (WatchFaults(), true);
  static_cast<void>(isWatching);
  for (auto& slot : boards) {
    Board* empty = nullptr;
    if (slot.compare_exchange_strong(empty, board)) return;
  }
  Stop("this machine has no room for another board");
}

void PullOut(Board* board) {
  for (auto& slot : boards) {
    Board* expected = board;
    slot.compare_exchange_strong(expected, nullptr);
  }
}

uint32_t CacheFlushes() { return cacheFlushes; }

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
  if (offset == kMmioRingEnd) board->ExpectArrived(value);
  board->Store(offset, value);
}

uint32_t REGCALL KernelLoadPort(uint32_t port) {
  return port == host::kConfigAddressPort ? host::configAddress.load() : 0xFFFFFFFF;
}

void REGCALL KernelStorePort(uint32_t port, uint32_t value) {
  if (port == host::kConfigAddressPort) host::configAddress = value;
}

void REGCALL KernelFlushCaches() { ++host::cacheFlushes; }

void REGCALL KernelPause(const char* wait) {
  bool hasRun = false;
  for (auto& slot : host::boards) {
    host::Board* board = slot.load(std::memory_order_acquire);
    if (board) hasRun |= board->Wait();
  }
  if (hasRun) ++host::changes;
  host::Wait(wait);
  sched_yield();
}

}  // extern "C"
