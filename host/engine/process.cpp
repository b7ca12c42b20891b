/*
 * Simulates processes inside one program: user memory with an owner for each page, guarded copies
 * to and from it, process ids and events. InProcess sets the calling thread's process, and the
 * guarded copies compare that with the page owners in `space`. They check the range, then the
 * owner, then copy with instructions whose faults OnFault turns into a failed result. Applications
 * get blocks from Process::Allocate and drivers from AllocateLent; Process::End frees both kinds,
 * after it has ended DirectDraw and released the driver objects.
 */
#include "host/engine/process.h"

#include <signal.h>
#include <sys/mman.h>
#include <ucontext.h>

#include <atomic>
#include <cstring>
#include <mutex>
#include <vector>

#include "host/engine/event.h"
#include "host/engine/inside.h"
#include "platform/sizes.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#endif

namespace host {
namespace {

// ---- The user part of the address space -----------------------------------------------------------------------------

// All processes share one range, and every page knows whose it is: an address of another process faults, as it would
// there.
constexpr uint32_t kPages = 65536;

struct Block {
  uint32_t page, pages;
  bool lent;  // allocated by the driver
};

class UserSpace {
 public:
  UserSpace() {
    // Reserves addresses only, without access or memory. The address is a wish, so `start` takes
    // what mmap returns.
    void* at = mmap(reinterpret_cast<void*>(0x60000000), kPages * kPageBytes, PROT_NONE,
                    MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (at == MAP_FAILED) Stop("user memory", "no room in the address space");
    start = reinterpret_cast<uintptr_t>(at);
  }

  bool Contains(const void* address, uint32_t bytes) const {
    // An address below the range wraps to a large offset and fails the first test; subtracting in
    // the second avoids a sum that could overflow. `start` is 0 until the constructor has run.
    uint32_t offset = reinterpret_cast<uintptr_t>(address) - start;
    return start && offset <= kPages * kPageBytes && bytes <= kPages * kPageBytes - offset;
  }

  // How many of the bytes lie in pages of the process.
  uint32_t Own(const void* address, uint32_t bytes, uint16_t process) const {
    uint32_t offset = reinterpret_cast<uintptr_t>(address) - start;
    // The first step goes to the next page's start, later ones a whole page. The caller must have
    // checked the range with Contains.
    for (uint32_t done = 0; done < bytes; done += kPageBytes - (offset + done) % kPageBytes)
      if (owners_[(offset + done) / kPageBytes].load(std::memory_order_relaxed) != process) return done;
    return bytes;
  }

  void* Allocate(uint32_t bytes, uint16_t process, bool lent) {
    if (bytes == 0 || bytes > kPages * kPageBytes) return nullptr;
    uint32_t pages = (bytes + kPageBytes - 1) / kPageBytes;
    std::lock_guard guard(lock_);
    uint32_t page = FindRoom(pages + 1);  // one more stays closed behind the block
    if (page == kPages) return nullptr;
    auto* base = reinterpret_cast<uint8_t*>(start + page * kPageBytes);
    if (mprotect(base, pages * kPageBytes, PROT_READ | PROT_WRITE) != 0) return nullptr;
    // The closed page gets the owner too, which keeps other blocks out of it. Own counts it as
    // well, so a copy that runs into it is stopped by the fault.
    for (uint32_t i = 0; i <= pages; ++i) owners_[page + i] = process;
    // Freed addresses aren't used again soon: whoever still has one faults.
    next_ = page + pages + 1;
    // Applications' blocks end at the page's end, rounded to 4 bytes: with pages of 4096, 10 bytes
    // start at 4084 and leave 2 behind. Lent ones start with the page.
    void* address = lent ? base : base + (pages * kPageBytes - bytes) / 4 * 4;
    blocks_[address] = {page, pages, lent};
    return address;
  }

  bool Free(void* address, uint16_t process, bool lent) {
    std::lock_guard guard(lock_);
    auto found = blocks_.find(address);
    // Only the block's exact start counts, from its own process and through the same kind of call.
    if (found == blocks_.end() || found->second.lent != lent || owners_[found->second.page] != process) return false;
    Remove(found);
    return true;
  }

  void FreeAll(uint16_t process) {
    std::lock_guard guard(lock_);
    for (auto block = blocks_.begin(); block != blocks_.end();) {
      auto next = std::next(block);
      if (owners_[block->second.page] == process) {
        if (block->second.lent) Return(Lent::UserMemory, block->first, "process end");
        Remove(block);
      }
      block = next;
    }
  }

  uintptr_t start = 0;

 private:
  // First fit from next_ on, with lock_ held; kPages means none. Wrapping starts the run anew, as
  // the range's two ends don't touch, and the extra `pages` steps find a run that begins before
  // next_ and reaches over it.
  uint32_t FindRoom(uint32_t pages) const {
    uint32_t run = 0;
    for (uint32_t looked = 0, page = next_; looked < kPages + pages; ++looked, ++page) {
      if (page >= kPages) page = run = 0;
      run = owners_[page].load(std::memory_order_relaxed) ? 0 : run + 1;
      if (run == pages) return page + 1 - pages;
    }
    return kPages;
  }

  void Remove(std::map<void*, Block>::iterator block) {
    auto [page, pages, lent] = block->second;
    void* base = reinterpret_cast<void*>(start + page * kPageBytes);
    // A fresh mapping in its place also gives the memory back.
    mmap(base, pages * kPageBytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0);
    for (uint32_t i = 0; i <= pages; ++i) owners_[page + i] = 0;
    blocks_.erase(block);
  }

  // Changed under lock_, but Own reads it without, hence atomic.
  std::atomic<uint16_t> owners_[kPages] = {};  // process id, 0 for none
  std::mutex lock_;
  uint32_t next_ = 0;
  std::map<void*, Block> blocks_;
} space;

// ---- Guarded access -------------------------------------------------------------------------------------------------

// Instructions that may fault on user memory, each with the place to go on at.
struct Guard { uintptr_t at, next; };
// The linker defines both names for the section host_guards, so each ON_FAULT adds its entry to
// the table by itself.
extern "C" const Guard __start_host_guards[], __stop_host_guards[];
#define ON_FAULT(at, next) ".pushsection host_guards, \"aw\"\n.long " at ", " next "\n.popsection\n"

struct sigaction before[NSIG];

// Goes on at `next` only if the address is in the user range and the instruction is listed. Any
// other fault, also a driver's direct access to closed user memory, goes to the handler that was
// there before.
void OnFault(int signal, siginfo_t* info, void* context) {
  auto& eip = static_cast<ucontext_t*>(context)->uc_mcontext.gregs[REG_EIP];
  if (space.Contains(info->si_addr, 1))
    for (const Guard* guard = __start_host_guards; guard != __stop_host_guards; ++guard)
      if (guard->at == static_cast<uintptr_t>(eip)) {
        eip = guard->next;
        return;
      }
  auto& old = before[signal];
  if (old.sa_flags & SA_SIGINFO) {
    old.sa_sigaction(signal, info, context);
  } else if (old.sa_handler != SIG_DFL && old.sa_handler != SIG_IGN) {
    old.sa_handler(signal);
  } else {
    ::signal(signal, SIG_DFL);  // the access is tried again, and ends the program
  }
}

struct FaultHandler {
  FaultHandler() {
    struct sigaction action = {};
    action.sa_sigaction = OnFault;
    // SA_NODEFER keeps the signal unblocked while the handler runs, so that a former handler may
    // jump out of it.
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (int signal : {SIGSEGV, SIGBUS}) sigaction(signal, &action, &before[signal]);
  }
} faultHandler;

// FALSE leaves what was copied before the fault.
__attribute__((noinline)) bool Copy(void* to, const void* from, uint32_t bytes) {
  // 10 bytes go as 2 words and 2 bytes. A fault leaves the number still to go in ecx, so `left` is
  // 0 only when both moves have finished.
  uint32_t left = bytes / 4;
  asm volatile(
      "1: rep movsl\n"
      "   movl %[rest], %%ecx\n"
      "2: rep movsb\n"
      "3:\n" ON_FAULT("1b", "3b") ON_FAULT("2b", "3b")
      : "+D"(to), "+S"(from), "+c"(left)
      : [rest] "r"(bytes % 4)
      : "memory");
  return left == 0;
}

// The copy itself isn't instrumented: a driver's buffer that is too small would go unnoticed.
void CheckKernelBuffer([[maybe_unused]] const void* buffer, [[maybe_unused]] uint32_t bytes) {
#if defined(__SANITIZE_ADDRESS__)
  // Reading the first bad byte makes the sanitizer report it.
  if (bytes)
    if (void* bad = __asan_region_is_poisoned(const_cast<void*>(buffer), bytes)) *static_cast<volatile uint8_t*>(bad);
#endif
}

// ---- Processes ------------------------------------------------------------------------------------------------------

// Ids come again as soon as their process has ended.
std::mutex idsLock;
std::vector<uint32_t>& FreeIds() {
  // Never destroyed, so that processes which end while the program exits can still return their
  // ids. Callers hold idsLock.
  static auto* ids = new std::vector<uint32_t>;
  return *ids;
}
uint32_t TakeId() {
  // Ids are multiples of 4 from 8 on; 0 stays free to mean no owner.
  static uint32_t last = 4;
  const std::lock_guard guard(idsLock);
  if (FreeIds().empty()) return last += 4;
  const uint32_t id = FreeIds().back();
  FreeIds().pop_back();
  return id;
}

Process& First() {
  static auto* first = new Process;
  return *first;
}

thread_local Process* current = nullptr;

uint16_t CurrentOwner() { return static_cast<uint16_t>(Process::Current().Id()); }

std::mutex surfacesLock;
std::map<const DD_SURFACE_LOCAL*, uint32_t> surfaceProcesses;

}  // namespace

Process::Process() : id_(TakeId()) {
  // Page owners have 16 bits. 65532 is the last id that fits, which allows 16382 processes at
  // once.
  if (id_ > 0xFFFF) Stop("Process", "too many processes");
}

Process::~Process() {
  // The id goes back last: a new process with the same one would otherwise own the pages not yet
  // freed.
  End();
  const std::lock_guard guard(idsLock);
  FreeIds().push_back(id_);
}

Process& Process::Current() { return current ? *current : First(); }

void Process::End() {
  // What follows runs as this process, whichever one the caller is in. Driver objects go before
  // the memory, since their callbacks may still need it.
  InProcess context(*this);
  EndDirectDraw(*this);
  ReleaseDriverObjects(id_);
  space.FreeAll(static_cast<uint16_t>(id_));
  std::lock_guard guard(lock_);
  events_.clear();
}

void* Process::Allocate(uint32_t bytes) { return space.Allocate(bytes, static_cast<uint16_t>(id_), false); }

void Process::Free(void* address) {
  if (!space.Free(address, static_cast<uint16_t>(id_), false)) Stop("Process::Free", "not a block of the process");
}

void Process::Protect(void* address, uint32_t bytes, Access access) {
  // mprotect wants a page's start and rounds the length up itself: with pages of 4096, 32 bytes at
  // offset 4080 change two pages.
  uintptr_t start = reinterpret_cast<uintptr_t>(address) & ~(kPageBytes - 1);
  uintptr_t end = reinterpret_cast<uintptr_t>(address) + bytes;
  int flags = access == Access::None ? PROT_NONE : access == Access::Read ? PROT_READ : PROT_READ | PROT_WRITE;
  if (!space.Contains(address, bytes) || mprotect(reinterpret_cast<void*>(start), end - start, flags) != 0)
    Stop("Process::Protect", "not user memory");
}

// Objects nest: each puts back what it found, so they must end in reverse order and on the thread
// that made them.
InProcess::InProcess(Process& process) : before_(current) { current = &process; }
InProcess::~InProcess() { current = before_; }

HANDLE Process::CreateEvent() {
  std::lock_guard guard(lock_);
  uintptr_t handle = 4;
  while (events_.contains(reinterpret_cast<HANDLE>(handle))) handle += 4;
  return events_.emplace(reinterpret_cast<HANDLE>(handle), std::make_shared<Event>()).first->first;
}

std::shared_ptr<Event> Process::FindEvent(HANDLE event) {
  std::lock_guard guard(lock_);
  auto found = events_.find(event);
  // The caller shares the event, so it outlives a process that ends during a wait, and lock_ is
  // free meanwhile.
  return found == events_.end() ? nullptr : found->second;
}

void Process::SetEvent(HANDLE event) {
  if (auto found = FindEvent(event)) found->Set();
}

bool Process::WaitEvent(HANDLE event, uint32_t milliseconds) {
  auto found = FindEvent(event);
  return found && found->Wait(std::chrono::milliseconds(milliseconds));
}

void SetSurfaceProcess(const DD_SURFACE_LOCAL* surface, const Process* process) {
  std::lock_guard guard(surfacesLock);
  if (process) surfaceProcesses[surface] = process->Id();
  else surfaceProcesses.erase(surface);
}

static std::atomic<uint64_t> bytesReadFromUser;
uint64_t BytesReadFromUser() { return bytesReadFromUser; }

namespace {

PVOID AllocateLent(uint32_t bytes, uint32_t tag, uint32_t process) {
  if (Refused()) return nullptr;
  void* address = space.Allocate(bytes, static_cast<uint16_t>(process), true);
  if (address) Lend(Lent::UserMemory, address, bytes, tag);
  return address;
}

// Another process has other memory at that address, or none: the block stays until its own process ends.
void FreeLent(void* address, uint32_t process) {
  if (space.Free(address, static_cast<uint16_t>(process), true)) Return(Lent::UserMemory, address, "EngFreeUserMem");
}

uint32_t SurfaceProcess(const DD_SURFACE_LOCAL* surface) {
  std::lock_guard guard(surfacesLock);
  auto found = surfaceProcesses.find(surface);
  return found == surfaceProcesses.end() ? 0 : found->second;
}

}  // namespace
}  // namespace host

using namespace host;

extern "C" {

int32_t REGCALL KernelIsUserRange(const void* address, uint32_t bytes) { return space.Contains(address, bytes); }

int32_t REGCALL KernelCopyFromUser(void* to, const void* from, uint32_t bytes) {
  if (!space.Contains(from, bytes)) return 0;
  // Bytes before the first page of another owner are still copied, but the result is 0: of 5000
  // bytes from the start of a 4096-byte page, with the next page foreign, 4096 arrive.
  uint32_t own = space.Own(from, bytes, CurrentOwner());
  CheckKernelBuffer(to, own);
  bytesReadFromUser += own;
  return Copy(to, from, own) && own == bytes;
}

int32_t REGCALL KernelCopyToUser(void* to, const void* from, uint32_t bytes) {
  if (!space.Contains(to, bytes)) return 0;
  uint32_t own = space.Own(to, bytes, CurrentOwner());
  CheckKernelBuffer(from, own);
  return Copy(to, from, own) && own == bytes;
}

int32_t REGCALL KernelProbeUserWrite(void* address) {
  if (!space.Contains(address, 1) || !space.Own(address, 1, CurrentOwner())) return 0;
  int32_t written = 0;
  // An aligned word can't cross into the next page. Adding 0 under lock tests writing without
  // losing another thread's change; on a fault `written` stays 0.
  auto* word = reinterpret_cast<uint32_t*>(reinterpret_cast<uintptr_t>(address) & ~3u);
  asm volatile(
      "1: lock addl $0, (%[word])\n"
      "   movl $1, %[written]\n"
      "2:\n" ON_FAULT("1b", "2b")
      : [written] "+r"(written)
      : [word] "r"(word)
      : "memory");
  return written;
}

HANDLE DDICALL EngGetCurrentProcessId() { return reinterpret_cast<HANDLE>(Process::Current().Id()); }

HANDLE DDICALL EngGetCurrentThreadId() {
  static std::atomic<uintptr_t> last = 0x1000;
  thread_local uintptr_t id = last += 4;
  return reinterpret_cast<HANDLE>(id);
}

PVOID DDICALL EngAllocUserMem(ULONG cj, ULONG tag) { return AllocateLent(cj, tag, Process::Current().Id()); }
void DDICALL EngFreeUserMem(PVOID pv) { FreeLent(pv, Process::Current().Id()); }

PVOID DDICALL EngAllocPrivateUserMem(DD_SURFACE_LOCAL* psl, ULONG cj, ULONG tag) {
  // The surface's process counts here, not the caller's; a surface without one gets nothing.
  uint32_t process = SurfaceProcess(psl);
  return process ? AllocateLent(cj, tag, process) : nullptr;
}
void DDICALL EngFreePrivateUserMem(DD_SURFACE_LOCAL* psl, PVOID pv) {
  if (uint32_t process = SurfaceProcess(psl)) FreeLent(pv, process);
}

}  // extern "C"
