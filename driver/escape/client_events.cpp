/*
 * Keeps the mapped events of each device in a linked list that starts in its utilities state. An
 * event joins the list before EventMap is tried, so a failed mapping, an unmap by token and the
 * destructor can all end in the same Release.
 */
#include "driver/escape/client_events.h"

#include "driver/escape/utility_service.h"

namespace {

constinit uint32_t LastToken = 0;

// Boards have a lock each.
uint32_t NewToken() {
  uint32_t token;
  // The addition is atomic because two boards can draw a token under different locks, and 0 is
  // passed over when the counter wraps.
  do token = __atomic_add_fetch(&LastToken, 1, __ATOMIC_RELAXED);
  while (!token);
  return token;
}

void Unlink(CClientEvent* event) {
  CClientEvent** link = &event->pdev->utilities->events;
  while (*link != event) link = &(*link)->next;
  *link = event->next;
}

BOOL Release(CClientEvent* event) {
  Unlink(event);
  const BOOL isReleased = EventRelease(event, kHandleDriverObj);
  delete event;
  return isReleased;
}

}  // namespace

void CClientEvent::OnProcessEnd() {
  Unlink(this);
  delete this;
}

CClientEvent* ClientEventMap(CPdev* pdev, HANDLE userEvent) {
  auto* event = new CClientEvent;
  if (!event) return nullptr;
  event->pdev = pdev;
  event->token = NewToken();
  event->next = pdev->utilities->events;
  pdev->utilities->events = event;
  if (EventMap(event, pdev, userEvent)) return event;
  Release(event);
  return nullptr;
}

BOOL ClientEventUnmap(CPdev* pdev, uint32_t token) {
  for (CClientEvent* event = pdev->utilities->events; event; event = event->next)
    if (event->token == token) return Release(event);
  return FALSE;
}

UtilityState::~UtilityState() {
  while (events) Release(events);
  delete idle;
}
