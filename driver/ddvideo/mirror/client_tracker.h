// Finds the window in which an application shows its film. Utilities are asked for the applications' windows, one
// application after the other, and the window around the film is followed as long as it exists. Under the device lock.
#pragma once

#include "driver/ddvideo/mirror/mirror_window.h"

enum class MirrorClientKind : uint32_t {
  Unknown,  // has a surface for films; some players blit from it
  Overlay,
  Blits,
};
struct MirrorClient {
  uint32_t process;
  MirrorClientKind kind;
  CSurface* film;  // null for overlays

  bool operator==(const MirrorClient&) const = default;
};

struct MirrorWindowEntry { HWND window; RECTL rectangle; };

class CVideoMirrorClient;

// A window that the graphics engine tells about.
struct CFollowedWindow : DevObject {
  CFollowedWindow* next;
  CVideoMirrorClient* owner;
  HWND window;
  WNDOBJ* object;
  CVideoMirror* mirror;  // null: its film is gone
};

class CVideoMirrorClient : public DevObject {
 public:
  static constexpr uint32_t kMostWindows = 90;

  explicit CVideoMirrorClient(CPdev* pdev) : pdev(pdev) {}
  ~CVideoMirrorClient();
  CVideoMirrorClient(const CVideoMirrorClient&) = delete;
  CVideoMirrorClient& operator=(const CVideoMirrorClient&) = delete;

  CPdev* pdev;
  BOOL isActive = FALSE;   // utilities are asked for the next one
  MirrorClient active = {};
  DevVector<MirrorClient> waiting;
  MirrorWindowEntry chosen = {};
  CFollowedWindow* followed = nullptr;
};

// Has the utilities asked for the client's windows. Nothing happens when it waits for that already.
void MirrorClientQueue(CPdev* pdev, const MirrorClient& client);
void MirrorClientRemove(CPdev* pdev, const MirrorClient& client);
// The active application's name and windows. TRUE: one of them shows its film, and can be followed.
BOOL MirrorClientRegister(CPdev* pdev, const char (&name)[12], const MirrorWindowEntry* windows, uint32_t count);
BOOL MirrorClientWindowSetup(CPdev* pdev, SURFOBJ* surface);
// The film's mirror goes.
void MirrorClientUnbind(CVideoMirror* mirror);
