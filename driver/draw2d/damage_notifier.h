// Tells applications which parts of a window have been drawn on. Everything here takes the device lock itself.
#pragma once

#include "driver/core/notify.h"

class CDevSurface;

// One for each window that somebody watches, on the list of the device that shows it.
class CWindowDamageNotifier final : public CMappedEvent {
 public:
  static constexpr uint32_t kRectangles = 1024;

  explicit CWindowDamageNotifier(CPdev* pdev) : pdev(pdev) {}
  ~CWindowDamageNotifier() override;
  void OnProcessEnd() override { delete this; }

  CPdev* pdev;
  CWindowDamageNotifier* next = nullptr;
  HWND window = nullptr;
  WNDOBJ* object = nullptr;
  RECTL client = {};    // what is seen of it, on the desktop
  POINTL origin = {};   // of the window's own coordinates
  uint32_t count = 0;
  RECTL rectangles[kRectangles];  // in the window
};

// What an application asks for, and what it is told when it wants a notifier.
struct DamageRequest {
  uint32_t create;
  HWND window;
  CWindowDamageNotifier* notifier;  // to remove
  HANDLE userEvent;
};
struct DamageReply { uint32_t success; CWindowDamageNotifier* notifier; };
static_assert(sizeof(DamageRequest) == 16 && sizeof(DamageReply) == 8);
void DamageNotifierSetup(CPdev* pdev, SURFOBJ* surface, const DamageRequest& request, DamageReply* reply);

// Inside a C2dOperation: notes what it is going to draw; null is the whole surface. Only the desktop's is watched.
void DamageExpect(CPdev* pdev, const CDevSurface* surface, const RECTL* rectangle, CLIPOBJ* clip);
// Tells what the operation was expected to draw, if it has drawn.
void DamageOperationEnds(CPdev* pdev, bool hasDrawn);

// Tells of drawing outside of operations. The clip may be null.
void DamageNotifyRect(CPdev* pdev, const RECTL& rectangle, CLIPOBJ* clip);
// Signals applications again that haven't fetched all rectangles.
void DamageNotifySignal(CPdev* pdev);

// Null when the device has no such notifier; an application may name anything.
CWindowDamageNotifier* DamageNotifierFind(const CPdev* pdev, const void* notifier);
// Takes the newest rectangle. FALSE: there is none.
BOOL DamageNotifierPopRect(CWindowDamageNotifier* notifier, RECTL* rectangle, BOOL* more);

// The device ends.
void DamageNotifiersDelete(CPdev* pdev);
