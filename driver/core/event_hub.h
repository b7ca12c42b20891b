// Lets objects of the driver watch what happens to the surfaces of one device, without those paths knowing who watches.
// Used under the device lock.
#pragma once

#include "driver/core/memory.h"

class CEventHub;
class CSurface;
struct DdOverlayFlipRequest;
struct DdSurfaceRequest;
struct DdViewRequest;
struct ScreenFlip;
struct XferRequest;

// What a subscriber's Notify gets beside the device.
enum class HubEvent : uint32_t {
  ViewCreated,       // DdViewRequest, the new surface or null
  SurfaceCreated,    // DdSurfaceRequest, the new surface or null
  SurfaceDestroyed,  // the surface, which still exists
  Blt,               // XferRequest; it is about to run
  OverlayFlip,       // DdOverlayFlipRequest
  PrimaryFlip,       // ScreenFlip; it is about to be done
  Count
};

// On one list of one hub at most. Leaves it when it is destroyed.
class CEventSubscriber : public DevObject {
 public:
  CEventSubscriber() = default;
  virtual ~CEventSubscriber();
  CEventSubscriber(const CEventSubscriber&) = delete;
  CEventSubscriber& operator=(const CEventSubscriber&) = delete;

  // 0 asks to be taken off the list. Nobody may subscribe or leave from in here.
  virtual uint32_t Notify(CPdev* pdev, const void* request, CSurface* surface) = 0;

  CEventHub* hub = nullptr;  // null while not subscribed
  HubEvent event = {};
  CEventSubscriber* previous = nullptr;
  CEventSubscriber* next = nullptr;
  bool leaving = false;
};

class CEventHub : public DevObject {
 public:
  CEventHub() = default;
  ~CEventHub();  // the subscribers live on
  CEventHub(const CEventHub&) = delete;
  CEventHub& operator=(const CEventHub&) = delete;

  struct {
    CEventSubscriber* first = nullptr;
    CEventSubscriber* last = nullptr;
  } lists[static_cast<uint32_t>(HubEvent::Count)];
};

// FALSE when the subscriber is on a list already.
BOOL EventHubSubscribe(CEventHub* hub, HubEvent event, CEventSubscriber* subscriber);
inline BOOL EventHubSubscribe2(CEventHub* hub, CEventSubscriber* subscriber) {
  return EventHubSubscribe(hub, HubEvent::SurfaceDestroyed, subscriber);
}
// FALSE when it is on none.
BOOL EventHubUnsubscribe(CEventSubscriber* subscriber);

void EventHubTell(CEventHub* hub, HubEvent event, CPdev* pdev, const void* request, CSurface* surface);
inline void EventHubNotify(CEventHub* hub, HubEvent event, CPdev* pdev, const void* request, CSurface* surface) {
  // Mostly nobody watches.
  if (hub->lists[static_cast<uint32_t>(event)].first) EventHubTell(hub, event, pdev, request, surface);
}

inline void EventHubNotify0(CEventHub* hub, CPdev* pdev, const DdViewRequest* request, CSurface* created) {
  EventHubNotify(hub, HubEvent::ViewCreated, pdev, request, created);
}
inline void EventHubNotify1(CEventHub* hub, CPdev* pdev, const DdSurfaceRequest* request, CSurface* created) {
  EventHubNotify(hub, HubEvent::SurfaceCreated, pdev, request, created);
}
inline void EventHubNotify2(CEventHub* hub, CPdev* pdev, CSurface* surface) {
  EventHubNotify(hub, HubEvent::SurfaceDestroyed, pdev, nullptr, surface);
}
inline void EventHubNotify3(CEventHub* hub, CPdev* pdev, const XferRequest* request) {
  EventHubNotify(hub, HubEvent::Blt, pdev, request, nullptr);
}
inline void EventHubNotify4(CEventHub* hub, CPdev* pdev, const DdOverlayFlipRequest* request) {
  EventHubNotify(hub, HubEvent::OverlayFlip, pdev, request, nullptr);
}
inline void EventHubNotify5(CEventHub* hub, CPdev* pdev, const ScreenFlip* request) {
  EventHubNotify(hub, HubEvent::PrimaryFlip, pdev, request, nullptr);
}
