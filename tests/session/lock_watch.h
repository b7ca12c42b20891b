// How long somebody waits for the outputs while he holds the device lock: meanwhile nobody else can draw.
#pragma once

#include <execinfo.h>
#include <sanitizer/common_interface_defs.h>

#include "driver/core/device_lock.h"
#include "host/board/heads.h"
#include "tests/session/session.h"

// For sessions of one thread: beside others a blank may pass between two looks.
class LockWatch {
 public:
  // The picture of the highest output: for one frame of it somebody may wait, and look once more at something else.
  LockWatch(Session& session, uint32_t height)
      : board_(session.board),
        adapter_(const_cast<CAdapter&>(session.Adapter())),
        frame_(height + host::Heads::kBlankLines) {
    board_.OnLines([this](uint32_t lines) { See(lines); });
  }
  ~LockWatch() { board_.OnLines({}); }

 private:
  static constexpr uint32_t kSeen = 2;

  void See(uint32_t lines) {
    if (lines == 1 || !DevLockIsHeld(&adapter_)) return;  // the engine works, or nobody has to wait
    const uint64_t before = std::exchange(packets_, board_.Progress().packets);
    // Whoever takes the lock anew writes 1 over this.
    const bool isSame = __atomic_exchange_n(&adapter_.lockFlag, kSeen, __ATOMIC_RELAXED) == kSeen;
    if (!isSame) lines_ = 0;
    // How long the engine works says nothing where the board begins late.
    else if (packets_ == before || board_.Setup().atOnce) lines_ += lines;
    EXPECT_LE(lines_, frame_ + 2 * lines) << "lines pass while " << Entry() << " has the device lock";
  }
  // The driver's function that was called from outside. Only the sanitizers can name it.
  static std::string Entry() {
    std::string entry = "somebody";
#if defined(__SANITIZE_ADDRESS__)
    void* callers[64];
    for (int i = 0, count = backtrace(callers, std::size(callers)); i < count; ++i) {
      char function[200], file[200];
      __sanitizer_symbolize_pc(static_cast<char*>(callers[i]) - 1, "%f", function, sizeof function);
      __sanitizer_symbolize_pc(static_cast<char*>(callers[i]) - 1, "%s", file, sizeof file);
      if (std::string(file).find("driver/") != std::string::npos) entry = function;
    }
#endif
    return entry;
  }

  host::Board& board_;
  CAdapter& adapter_;
  const uint32_t frame_;  // in lines
  uint64_t packets_ = 0;
  uint32_t lines_ = 0;  // for which the same holder has waited
};
