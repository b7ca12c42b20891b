/*
 * Keeps a list of the devices that applications hold open, so that those of an ending process can
 * be closed. Join adds a device if the driver agreed to open it, and Leave takes it off.
 * EndOpenedDevices closes one after another until none of that process is left.
 */
#include "host/engine/opened_device.h"

#include <algorithm>
#include <mutex>

#include "host/engine/inside.h"

namespace host {

namespace {

std::mutex openedLock;
std::vector<OpenedDevice*> opened;  // by all processes

}  // namespace

OpenedDevice::OpenedDevice(DirectDraw& application) : device_(application.device_), process_(application.process_) {
  if (device_) directDraw_.lpGbl = device_->Global();
}

void OpenedDevice::Join(HRESULT answer) {
  result_ = answer;
  if (result_ != DD_OK) {
    device_ = nullptr;
    return;
  }
  device_->Join(*this);
  std::lock_guard guard(openedLock);
  opened.push_back(this);
}

void OpenedDevice::Leave() {
  device_->Leave(*this);
  device_ = nullptr;
  std::lock_guard guard(openedLock);
  std::erase(opened, this);
}

void EndOpenedDevices(const Process& process) {
  // Lets go of the lock before Close, since Leave takes it and it isn't recursive.
  const auto next = [&]() -> OpenedDevice* {
    std::lock_guard guard(openedLock);
    const auto found =
        std::find_if(opened.begin(), opened.end(), [&](auto* device) { return &device->Owner() == &process; });
    return found == opened.end() ? nullptr : *found;
  };
  while (OpenedDevice* device = next()) device->Close();
}

}  // namespace host
