/*
 * Opens a video port on the driver, starts, changes and stops it through one shared update, and
 * asks it for formats, fields and signals. The constructor has to succeed first, since the other
 * calls give up without a device. Requests go through Ask, which adds the device and, where the
 * request has room for it, the port. What the driver has accepted is kept in local_ and targets_,
 * on which later flips depend.
 */
#include "host/engine/video_port.h"

#include "platform/kernel.h"

namespace host {

VideoPort::VideoPort(DirectDraw& application, SIZEL field, std::optional<DDVIDEOPORTCONNECT> connection)
    : OpenedDevice(application) {
  if (!device_) return;
  DD_GETVPORTCONNECTDATA offer = {};
  // The first request only learns the count; the second, with room for that many, gets the
  // connections themselves.
  if (Ask(offer) != DDHAL_DRIVER_HANDLED || offer.dwNumEntries == 0) {
    Join(DDERR_UNSUPPORTED);
    return;
  }
  offered_.resize(offer.dwNumEntries);
  offer.lpConnect = offered_.data();
  Ask(offer);

  DDVIDEOPORTDESC& wish = local_.ddvpDesc;
  wish.dwSize = sizeof(wish);
  wish.dwFieldWidth = field.cx;
  wish.dwFieldHeight = field.cy;
  wish.dwVBIWidth = field.cx;
  wish.dwMicrosecondsPerField = 20000;
  // Fields of 20000 microseconds make 50 a second, so 720 by 288 gives 10368000 pixels.
  wish.dwMaxPixelsPerSecond = 50 * field.cx * field.cy;
  wish.VideoPortType = connection.value_or(offered_[0]);
  DDVIDEOPORTDESC copy = wish;
  DD_CANCREATEVPORTDATA question = {};
  question.lpDDVideoPortDesc = &copy;
  // Only a refusal ends the attempt; a driver that doesn't handle the question may still create
  // the port.
  if (Ask(question) == DDHAL_DRIVER_HANDLED && question.ddRVal != DD_OK) {
    Join(question.ddRVal);
    return;
  }
  local_.lpDD = &directDraw_;
  DD_CREATEVPORTDATA create = {};
  create.lpDDVideoPortDesc = &copy;
  Join(Ask(create) == DDHAL_DRIVER_HANDLED ? create.ddRVal : DDERR_UNSUPPORTED);
}

void VideoPort::Close() {
  if (!device_) return;
  DD_DESTROYVPORTDATA destroy = {};
  Ask(destroy);
  Leave();
}

// Asks twice, for the number and then for the formats. If the driver leaves the number at zero,
// the result is empty.
std::vector<DDPIXELFORMAT> VideoPort::InputFormats(DWORD which) {
  if (!device_) return {};
  DD_GETVPORTINPUTFORMATDATA data = {};
  data.dwFlags = which;
  Ask(data);
  std::vector<DDPIXELFORMAT> formats(data.dwNumFormats);
  data.lpddpfFormat = formats.data();
  Ask(data);
  return formats;
}

std::vector<DDPIXELFORMAT> VideoPort::OutputFormats(DWORD which) {
  if (!device_) return {};
  DDPIXELFORMAT input = CodedFormat(FourCC("UYVY"));
  DD_GETVPORTOUTPUTFORMATDATA data = {};
  data.dwFlags = which;
  data.lpddpfInputFormat = &input;
  Ask(data);
  std::vector<DDPIXELFORMAT> formats(data.dwNumFormats);
  data.lpddpfOutputFormats = formats.data();
  Ask(data);
  return formats;
}

HRESULT VideoPort::Update(DWORD what, const std::vector<DrawSurface*>& surfaces, const DDVIDEOPORTINFO& how,
                          const std::vector<DrawSurface*>& vbiSurfaces) {
  if (!device_) return DDERR_SURFACELOST;
  // Surfaces for video come first and those for VBI after them. The pointers in list are taken
  // only when targets has stopped growing, because growth would move its elements.
  std::vector<DD_SURFACE_INT> targets;
  for (DrawSurface* surface : surfaces) targets.push_back({surface->Local()});
  for (DrawSurface* surface : vbiSurfaces) targets.push_back({surface->Local()});
  std::vector<DD_SURFACE_INT*> list;
  for (DD_SURFACE_INT& target : targets) list.push_back(&target);

  DDVIDEOPORTINFO info = how;
  info.dwSize = sizeof(info);
  const bool flips = info.dwVPFlags & DDVP_AUTOFLIP;
  DD_UPDATEVPORTDATA data = {};
  if (!surfaces.empty()) data.lplpDDSurface = list.data();
  if (!vbiSurfaces.empty()) data.lplpDDVBISurface = list.data() + surfaces.size();
  if (what != DDRAWI_VPORTSTOP) data.lpVideoInfo = &info;
  data.dwFlags = what;
  if (flips) data.dwNumAutoflip = surfaces.size();
  if (flips) data.dwNumVBIAutoflip = vbiSurfaces.size();
  if (Ask(data) != DDHAL_DRIVER_HANDLED) return DDERR_UNSUPPORTED;
  if (data.ddRVal != DD_OK) return data.ddRVal;
  local_.ddvpInfo = info;
  local_.dwNumAutoflip = data.dwNumAutoflip;
  local_.dwNumVBIAutoflip = data.dwNumVBIAutoflip;
  // Moving the vector keeps its elements where they are, so the addresses that the driver has been
  // given stay good. After a refusal the earlier state is still in place.
  targets_ = std::move(targets);
  local_.lpSurface = surfaces.empty() ? nullptr : &targets_[0];
  local_.lpVBISurface = vbiSurfaces.empty() ? nullptr : &targets_[surfaces.size()];
  return DD_OK;
}

HRESULT VideoPort::Flip(DrawSurface& to, bool waits) {
  if (!device_) return DDERR_SURFACELOST;
  DD_FLIPVPORTDATA flip = {};
  do {
    // The target is null only in the first round, so the pause comes just before repeated
    // attempts.
    if (flip.lpSurfTarg) KernelPause("application: flip of a video port");
    flip.lpSurfCurr = local_.lpSurface ? local_.lpSurface->lpLcl : nullptr;
    flip.lpSurfTarg = to.Local();
    if (Ask(flip) != DDHAL_DRIVER_HANDLED) return DDERR_UNSUPPORTED;
  } while (flip.ddRVal == DDERR_WASSTILLDRAWING && waits);
  // lpSurface points into targets_, so the next flip names this surface as the current one.
  if (flip.ddRVal == DD_OK && local_.lpSurface) local_.lpSurface->lpLcl = flip.lpSurfTarg;
  return flip.ddRVal;
}

HRESULT VideoPort::Field(bool& isOdd) {
  if (!device_) return DDERR_SURFACELOST;
  DD_GETVPORTFIELDDATA data = {};
  if (Ask(data) != DDHAL_DRIVER_HANDLED) return DDERR_UNSUPPORTED;
  isOdd = data.bField;
  return data.ddRVal;
}

HRESULT VideoPort::Signal(DWORD& status) {
  if (!device_) return DDERR_SURFACELOST;
  DD_GETVPORTSIGNALDATA data = {};
  if (Ask(data) != DDHAL_DRIVER_HANDLED) return DDERR_UNSUPPORTED;
  status = data.dwStatus;
  return data.ddRVal;
}

}  // namespace host
