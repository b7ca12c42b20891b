/*
 * Turns an application's use of a decoder or video processor into requests to the driver's motion
 * compensation callbacks. The constructor creates the device and Close destroys it; in between a
 * picture is begun, given buffers and ended, with Execute a special case of Render. Creation,
 * frames and destruction all name the device by the address of local_, so the object must stay in
 * place while it is open. Without a device_ nothing reaches the driver.
 */
#include "host/engine/film_device.h"

namespace host {

FilmDevice::FilmDevice(DirectDraw& application, const GUID& guid, SIZEL size, const void* data, DWORD bytes)
    : OpenedDevice(application) {
  if (!device_) return;
  DD_CREATEMOCOMPDATA create = {};
  create.lpMoComp = &local_;
  create.lpGuid = &local_.guid;
  create.dwUncompWidth = size.cx;
  create.dwUncompHeight = size.cy;
  create.ddUncompPixelFormat = CodedFormat(FourCC("YV12"));
  // The driver gets a writable copy that lives until the constructor ends, or null when there are
  // no bytes.
  std::vector<uint8_t> copy(static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + bytes);
  create.lpData = bytes ? copy.data() : nullptr;
  create.dwDataSize = bytes;
  local_.lpDD = &directDraw_;
  local_.guid = guid;
  local_.dwUncompWidth = create.dwUncompWidth;
  local_.dwUncompHeight = create.dwUncompHeight;
  local_.ddUncompPixelFormat = create.ddUncompPixelFormat;
  create.lpDD = &directDraw_;
  InProcess context(process_);
  // When the driver doesn't handle the request, ddRVal isn't its answer, so the device counts as
  // unsupported.
  Join(device_->Ask(create) == DDHAL_DRIVER_HANDLED ? create.ddRVal : DDERR_UNSUPPORTED);
}

void FilmDevice::Close() {
  if (!device_) return;
  InProcess context(process_);
  DD_DESTROYMOCOMPDATA destroy = {};
  destroy.lpDD = &directDraw_;
  destroy.lpMoComp = &local_;
  device_->Ask(destroy);
  Leave();
}

std::vector<DDCOMPBUFFERINFO> FilmDevice::Buffers() {
  if (!device_) return {};
  DD_GETMOCOMPCOMPBUFFDATA data = {};
  data.lpDD = &directDraw_;
  data.lpGuid = &local_.guid;
  data.dwWidth = local_.dwUncompWidth;
  data.dwHeight = local_.dwUncompHeight;
  data.ddPixelFormat = local_.ddUncompPixelFormat;
  device_->Ask(data);
  // The first request has no array and yields only the count; the second fills that many entries.
  std::vector<DDCOMPBUFFERINFO> buffers(data.dwNumTypesCompBuffs);
  data.lpCompBuffInfo = buffers.data();
  device_->Ask(data);
  return buffers;
}

HRESULT FilmDevice::Begin(DrawSurface& picture, uint16_t index) {
  if (!device_) return DDERR_SURFACELOST;
  InProcess context(process_);
  DD_BEGINMOCOMPFRAMEDATA data = {};
  data.lpDD = &directDraw_;
  data.lpMoComp = &local_;
  data.lpDestSurface = picture.Local();
  data.lpInputData = &index;
  data.dwInputDataSize = sizeof(index);
  device_->Ask(data);
  return data.ddRVal;
}

HRESULT FilmDevice::End() {
  if (!device_) return DDERR_SURFACELOST;
  DD_ENDMOCOMPFRAMEDATA data = {};
  data.lpDD = &directDraw_;
  data.lpMoComp = &local_;
  device_->Ask(data);
  return data.ddRVal;
}

HRESULT FilmDevice::Execute(const std::vector<Buffer>& buffers) {
  // Entry n of one list belongs to entry n of the other: descriptions travel as input data,
  // surfaces as buffer infos.
  std::vector<DXVA_BufferDescription> descriptions;
  std::vector<DrawSurface*> surfaces;
  for (const Buffer& buffer : buffers) {
    descriptions.push_back(buffer.description);
    surfaces.push_back(buffer.surface);
  }
  DWORD answer = 0;
  return Render(kDxvaExecute, descriptions.data(), descriptions.size() * sizeof(DXVA_BufferDescription), &answer,
                sizeof(answer), surfaces);
}

HRESULT FilmDevice::Render(DWORD function, const void* input, DWORD inputBytes, void* output, DWORD outputBytes,
                           const std::vector<DrawSurface*>& surfaces) {
  if (!device_) return DDERR_SURFACELOST;
  InProcess context(process_);
  std::vector<DDMOCOMPBUFFERINFO> infos;
  // A null surface still takes its place, so that the infos stay in step with the descriptions.
  for (DrawSurface* surface : surfaces)
    infos.push_back({sizeof(DDMOCOMPBUFFERINFO), surface ? surface->Local() : nullptr, 0, 0, nullptr});
  DD_RENDERMOCOMPDATA data = {};
  data.lpDD = &directDraw_;
  data.lpMoComp = &local_;
  data.dwNumBuffers = infos.size();
  data.lpBufferInfo = infos.empty() ? nullptr : infos.data();
  data.dwFunction = function;
  data.lpInputData = const_cast<void*>(input);
  data.dwInputDataSize = inputBytes;
  data.lpOutputData = output;
  data.dwOutputDataSize = outputBytes;
  device_->Ask(data);
  return data.ddRVal;
}

}  // namespace host
