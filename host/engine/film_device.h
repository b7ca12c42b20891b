// A decoder or a video processor that an application has opened.
//
//   const DXVA_ConnectMode mode = {DXVA_ModeMPEG2_A, DXVA_RESTRICTED_MODE_MPEG2_A};
//   host::FilmDevice decoder(directDraw, DXVA_ModeMPEG2_A, {720, 576}, &mode, sizeof(mode));
//   decoder.Begin(*picture, 0);
//   decoder.Execute({{{.dwTypeIndex = DXVA_PICTURE_DECODE_BUFFER}, parameters.get()}, ...});
//   decoder.End();
#pragma once

#include <vector>

#include "host/engine/direct_draw.h"
#include "platform/video.h"

namespace host {

class FilmDevice {
 public:
  FilmDevice(DirectDraw& application, const GUID& guid, SIZEL size, const void* data, DWORD bytes);
  ~FilmDevice() { Close(); }
  FilmDevice(const FilmDevice&) = delete;
  FilmDevice& operator=(const FilmDevice&) = delete;

  const Process& Owner() const { return process_; }
  HRESULT Result() const { return result_; }  // of its creation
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
  // As when the application closes it. The display does that before its device goes.
  void Close();

 private:
  DirectDrawDevice* device_;
  Process& process_;
  DD_DIRECTDRAW_LOCAL directDraw_ = {};
  DD_MOTIONCOMP_LOCAL local_ = {};
  HRESULT result_ = DDERR_UNSUPPORTED;
};

}  // namespace host
