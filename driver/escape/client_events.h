// Events of utilities that stay mapped until they are given back, their process ends, or the device does. Under the
// device lock.
#pragma once

#include "driver/core/notify.h"

class CClientEvent final : public CMappedEvent {
 public:
  void OnProcessEnd() override;

  CPdev* pdev = nullptr;
  CClientEvent* next = nullptr;  // in the device's list
  uint32_t token = 0;  // by which the utility names it
};

// Null when the calling process has no such event. The token is never used again, by no device.
CClientEvent* ClientEventMap(CPdev* pdev, HANDLE userEvent);
// FALSE when the device has issued no such token, or the engine doesn't let go.
BOOL ClientEventUnmap(CPdev* pdev, uint32_t token);
