// Short-lived blocks of the board's scratch arena. They nest like the scopes that hold them.
#pragma once

#include "driver/core/pdev.h"

// Zero-filled; null when the arena is full. Under the device lock.
template <class T>
class ScratchBlock {
 public:
  explicit ScratchBlock(CPdev* pdev) : pdev_(pdev), block_(static_cast<T*>(ArenaAlloc(pdev, sizeof(T)))) {
    if (block_) MemFill(block_, 0, sizeof(T));
  }
  ~ScratchBlock() { ArenaRelease(pdev_, block_); }
  ScratchBlock(const ScratchBlock&) = delete;
  ScratchBlock& operator=(const ScratchBlock&) = delete;

  explicit operator bool() const { return block_ != nullptr; }
  T* operator->() const { return block_; }
  T& operator*() const { return *block_; }
  T* Get() const { return block_; }

 private:
  CPdev* pdev_;
  T* block_;
};
