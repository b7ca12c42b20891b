// Applications' windows on a desktop, which drivers may follow.
//
//   host::Window window(*display.Surface(), {10, 10, 110, 60});
//   host::Escape(*driver, *display.Surface(), code, ...);  // asks the driver to follow window.Handle()
//   window.Move({50, 20, 150, 70});
#pragma once

#include <mutex>
#include <vector>

#include "host/engine/engine.h"

namespace host {

// The driver is told of every change before the call returns, on the calling thread, and never while it works on
// another thread's escape.
class Window {
 public:
  Window(const SURFOBJ& desktop, const RECTL& client);
  ~Window();  // Close
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  HWND Handle() const { return reinterpret_cast<HWND>(handle_); }

  void Move(const RECTL& client);
  // Others lie over these parts of the desktop.
  void Cover(const std::vector<RECTL>& parts);
  // Both at once.
  void Move(const RECTL& client, const std::vector<RECTL>& coveredThere);
  void Close();

  // What can be seen of it, as long as no window changes.
  std::vector<RECTL> Visible() const;
  static std::unique_lock<std::recursive_mutex> Hold();

  struct Follower;

 private:
  friend WNDOBJ* DDICALL ::EngCreateWnd(SURFOBJ*, HWND, WNDOBJCHANGEPROC, ULONG, int);
  friend ULONG Escape(const Driver&, SURFOBJ&, ULONG, ULONG, void*, ULONG, void*);
  void Tell(bool onlyNew);

  const uint32_t handle_;
  const RECTL desktop_;
  RECTL client_;
  std::vector<RECTL> covered_;
};

// An application's escape. Windows that the driver has begun to follow tell it afterwards where they are.
ULONG Escape(const Driver& driver, SURFOBJ& desktop, ULONG code, ULONG inputBytes, void* input, ULONG outputBytes,
             void* output);

// EngDeleteWnd tells the driver that the window is deleted, too.
extern bool deletedFollowersAreTold;

}  // namespace host
