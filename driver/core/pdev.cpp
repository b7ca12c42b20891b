/*
 * Asks the miniport about a device's head and keeps the two lists that devices stand in: the
 * board's ring, which is only searched here, and the driver-wide chain that starts at DriverPdevs.
 */
#include "driver/core/pdev.h"

#include "driver/core/requests.h"

constinit CPdev* DriverPdevs = nullptr;

BOOL PdevQueryHead(CPdev* pdev) {
  const uint32_t request = 0;
  HeadReply reply = {};
  // An index that isn't below kBoardHeads counts as a refusal; the device then keeps its headIndex
  // and engineOwner.
  if (!MiniportRequest(pdev->miniport, kRequestQueryHead, &request, &reply) || reply.headIndex >= kBoardHeads)
    return FALSE;
  pdev->headIndex = reply.headIndex;
  pdev->engineOwner = pdev->headIndex == 0 ? 4 : 5;
  return TRUE;
}

BOOL MiniportSetPdevEnabled(CPdev* pdev, uint32_t enabled) {
  uint32_t reply;
  return MiniportRequest(pdev->miniport, kRequestPdevEnabled, &enabled, &reply);
}

BOOL QueryMultiprocessor() {
  DWORD processors = 0;
  EngQuerySystemAttribute(EngNumberOfProcessors, &processors);
  return processors > 1;
}

BOOL IsSolePdev(const CPdev* pdev) {
  const CPdev* first = pdev->adapter->firstPdev;
  // A device alone in the ring is its own neighbour.
  return !first || (first == pdev && first->previous == first);
}

BOOL IsOnlyPdevOnHead(const CPdev* pdev) {
  const CPdev* first = pdev->adapter->firstPdev;
  const CPdev* other = first;
  if (!first) return TRUE;
  do {
    // Disabled devices count too, unlike in FindPdevByHead.
    if (other != pdev && other->headIndex == pdev->headIndex) return FALSE;
    other = other->next;
  } while (other != first);
  return TRUE;
}

CPdev* FindPdevByHead(CAdapter* adapter, uint32_t headIndex) {
  CPdev* first = adapter ? adapter->firstPdev : nullptr;
  CPdev* pdev = first;
  if (!first) return nullptr;
  do {
    if (pdev->enabled && pdev->headIndex == headIndex) return pdev;
    pdev = pdev->next;
  } while (pdev != first);
  return nullptr;
}

BOOL PdevListAdd(CPdev* pdev) {
  pdev->nextOfDriver = DriverPdevs;
  DriverPdevs = pdev;
  return TRUE;
}

void PdevListRemove(CPdev* pdev) {
  // link is the address of the pointer to change, so the head needs no case of its own. A device
  // that isn't listed changes nothing.
  for (CPdev** link = &DriverPdevs; *link; link = &(*link)->nextOfDriver) {
    if (*link != pdev) continue;
    *link = pdev->nextOfDriver;
    pdev->nextOfDriver = nullptr;
    return;
  }
}
