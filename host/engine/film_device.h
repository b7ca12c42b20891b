// A decoder or a video processor that an application has opened.
//
//   const DXVA_ConnectMode mode = {DXVA_ModeMPEG2_A, DXVA_RESTRICTED_MODE_MPEG2_A};
//   host::FilmDevice decoder(directDraw, DXVA_ModeMPEG2_A, {720, 576}, &mode, sizeof(mode));
//   decoder.Begin(*picture, 0);
//   decoder.Execute({{{.dwTypeIndex = DXVA_PICTURE_DECODE_BUFFER}, parameters.get()}, ...});
//   decoder.End();
#pragma once

#include <vector>

#include "host/engine/opened_device.h"
#include "platform/video.h"

namespace host {

class FilmDevice : public OpenedDevice {
 public:
  FilmDevice(DirectDraw& application, const GUID& guid, SIZEL size, const void* data, DWORD bytes);
  ~FilmDevice() { Close(); }

  // Buffers that the driver wants, by type.
  std::vector<DDCOMPBUFFERINFO> Buffers();

  HRESULT Begin(DrawSurface& picture, uint16_t index);
  HRESULT End();
  struct Buffer {
    DXVA_BufferDescription description;
    DrawSurface* surface;
  };
  HRESULT Execute(const std::vector<Buffer>& buffers);
  // Queries of either kind, and blits: whatever the driver's callback takes.
  HRESULT Render(DWORD function, const void* input, DWORD inputBytes, void* output, DWORD outputBytes,
                 const std::vector<DrawSurface*>& surfaces = {});
  void Close() override;

 private:
  DD_MOTIONCOMP_LOCAL local_ = {};
};

}  // namespace host
