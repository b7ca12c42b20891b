// A video port that an application has opened: what comes from outside goes into its surfaces.
//
//   host::VideoPort port(directDraw, {720, 288});
//   port.Start({film.get(), &film->Back()}, {.dwVPFlags = DDVP_AUTOFLIP});
//   film->UpdateOverlay(*screen, to, from);
#pragma once

#include <vector>

#include "host/engine/opened_device.h"
#include "platform/video.h"

namespace host {

class VideoPort : public OpenedDevice {
 public:
  // Connected in the first way that the driver offers, but for what the application wants otherwise.
  VideoPort(DirectDraw& application, SIZEL field, std::optional<DDVIDEOPORTCONNECT> connection = {});
  ~VideoPort() { Close(); }

  const std::vector<DDVIDEOPORTCONNECT>& Offered() const { return offered_; }
  std::vector<DDPIXELFORMAT> InputFormats(DWORD which = DDVPFORMAT_VIDEO);
  std::vector<DDPIXELFORMAT> OutputFormats(DWORD which = DDVPFORMAT_VIDEO);

  // One surface, or with DDVP_AUTOFLIP those that take turns.
  HRESULT Start(const std::vector<DrawSurface*>& surfaces, const DDVIDEOPORTINFO& how = {},
                const std::vector<DrawSurface*>& vbiSurfaces = {}) {
    return Update(DDRAWI_VPORTSTART, surfaces, how, vbiSurfaces);
  }
  // The same while it runs.
  HRESULT Change(const std::vector<DrawSurface*>& surfaces, const DDVIDEOPORTINFO& how = {}) {
    return Update(DDRAWI_VPORTUPDATE, surfaces, how, {});
  }
  HRESULT Stop() { return Update(DDRAWI_VPORTSTOP, {}, {}, {}); }
  // The next fields go there.
  HRESULT Flip(DrawSurface& to, bool waits = true);
  HRESULT Field(bool& isOdd);  // that arrives now
  HRESULT Signal(DWORD& status);
  void Close() override;

  // Whatever the driver's callbacks take, for requests that no application makes.
  template <typename Request>
  DWORD Ask(Request& request) {
    request.lpDD = &directDraw_;
    if constexpr (requires { request.lpVideoPort = &local_; }) request.lpVideoPort = &local_;
    InProcess context(process_);
    return device_->Ask(request);
  }

 private:
  HRESULT Update(DWORD what, const std::vector<DrawSurface*>& surfaces, const DDVIDEOPORTINFO& how,
                 const std::vector<DrawSurface*>& vbiSurfaces);

  DD_VIDEOPORT_LOCAL local_ = {};
  std::vector<DDVIDEOPORTCONNECT> offered_;
  std::vector<DD_SURFACE_INT> targets_;
};

}  // namespace host
