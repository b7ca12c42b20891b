/*
 * Keeps one linked list of subscribers for each kind of event and calls them in the order in which
 * they subscribed. A subscriber's hub pointer tells whether it is on a list, and its event tells
 * which one, so leaving needs no search.
 */
#include "driver/core/event_hub.h"

#include "driver/core/node_list.h"

CEventSubscriber::~CEventSubscriber() { EventHubUnsubscribe(this); }

CEventHub::~CEventHub() {
  // Each round unlinks the first subscriber and clears its hub, so its own destructor later finds
  // nothing to leave.
  for (auto& list : lists) {
    while (list.first) EventHubUnsubscribe(list.first);
  }
}

BOOL EventHubSubscribe(CEventHub* hub, HubEvent event, CEventSubscriber* subscriber) {
  if (!hub || !subscriber || subscriber->hub) return FALSE;
  subscriber->hub = hub;
  subscriber->event = event;
  LinkLast(&hub->lists[static_cast<uint32_t>(event)], subscriber);
  return TRUE;
}

BOOL EventHubUnsubscribe(CEventSubscriber* subscriber) {
  if (!subscriber->hub) return FALSE;
  Unlink(&subscriber->hub->lists[static_cast<uint32_t>(subscriber->event)], subscriber);
  subscriber->hub = nullptr;
  return TRUE;
}

void EventHubTell(CEventHub* hub, HubEvent event, CPdev* pdev, const void* request, CSurface* surface) {
  auto& list = hub->lists[static_cast<uint32_t>(event)];
  for (CEventSubscriber* each = list.first; each; each = each->next) {
    each->leaving = !each->Notify(pdev, request, surface);
  }
  // Only now, so that everybody sees the event before anybody leaves.
  for (CEventSubscriber *each = list.first, *next; each; each = next) {
    next = each->next;
    if (each->leaving) EventHubUnsubscribe(each);
  }
}
