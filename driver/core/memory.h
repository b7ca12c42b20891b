// Every object of the driver comes from here.
#pragma once

#include "platform/ddi.h"

class CPdev;

// The four bytes "DKES" in memory order.
inline constexpr ULONG kPoolTag = 'D' | 'K' << 8 | 'E' << 16 | 'S' << 24;

// Zero-filled memory, or null. Small sizes cost a pop from a free list.
void* DevAlloc(uint32_t bytes);
void DevFree(void* memory);

// Base of everything that lives in the driver's memory: `new` gives null when memory is refused.
struct DevObject {
  static void* operator new(size_t bytes) noexcept { return DevAlloc(static_cast<uint32_t>(bytes)); }
  static void* operator new(size_t, void* where) noexcept { return where; }
  static void operator delete(void* memory) { DevFree(memory); }
};

// The driver-wide pools behind DevAlloc live from the driver's start to its end. Without them every allocation goes to
// the graphics engine.
BOOL SmallBlockHeapCreate();
void SmallBlockHeapDestroy();

// The board's scratch arena: short-lived blocks, released back to the first. Under the device lock.
void* ArenaAlloc(CPdev* pdev, uint32_t bytes);
BOOL ArenaRelease(CPdev* pdev, void* memory);
BOOL ArenaModuleInit(CPdev* pdev);
void ArenaModuleCleanup(CPdev* pdev);

void MemCopyBytes(void* to, const void* from, uint32_t bytes);
void MemFill(void* to, uint8_t value, uint32_t bytes);

// Plain data in the arena, zeroed, for as long as this object lives. False when the arena is full.
template <class T>
class CArenaBlock {
 public:
  explicit CArenaBlock(CPdev* pdev) : pdev_(pdev), block_(static_cast<T*>(ArenaAlloc(pdev, sizeof(T)))) {
    if (block_) MemFill(block_, 0, sizeof(T));
  }
  ~CArenaBlock() {
    if (block_) ArenaRelease(pdev_, block_);
  }
  CArenaBlock(const CArenaBlock&) = delete;
  CArenaBlock& operator=(const CArenaBlock&) = delete;

  explicit operator bool() const { return block_ != nullptr; }
  T* operator->() const { return block_; }
  T& operator*() const { return *block_; }

 private:
  CPdev* pdev_;
  T* block_;
};

// TRUE when the whole range is user memory that the process may write.
BOOL ProbeUserBuffer(void* address, uint32_t bytes);

inline constexpr ULONG kUserMemoryTag = 'D' | 'Q' << 8 | 'V' << 16 | 'L' << 24;
// Marks user memory that the driver owns. GuardCompare is FALSE on a mismatch or a fault.
inline constexpr uint32_t kGuardBytes = 16;
extern const uint8_t kUserMemoryGuard[kGuardBytes];
BOOL GuardCompare(const void* address, const uint8_t* pattern);
