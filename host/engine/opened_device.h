// What an application has opened beside surfaces: a decoder, a video processor, a video port. It stays when the display
// loses its memory.
#pragma once

#include "host/engine/direct_draw.h"

namespace host {

class OpenedDevice {
 public:
  OpenedDevice(const OpenedDevice&) = delete;
  OpenedDevice& operator=(const OpenedDevice&) = delete;
  virtual ~OpenedDevice() = default;

  const Process& Owner() const { return process_; }
  HRESULT Result() const { return result_; }  // of its creation
  // As when the application closes it. The display does that before its device goes.
  virtual void Close() = 0;

 protected:
  explicit OpenedDevice(DirectDraw& application);
  // After the driver has answered whether it opens it.
  void Join(HRESULT answer);
  void Leave();

  DirectDrawDevice* device_;  // null when it isn't open
  Process& process_;
  DD_DIRECTDRAW_LOCAL directDraw_ = {};

 private:
  HRESULT result_ = DDERR_UNSUPPORTED;
};

}  // namespace host
