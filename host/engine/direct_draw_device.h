// A display device as DirectDraw sees it: what its driver announced, the heaps in the machine's memory, and the
// driver's callbacks.
#pragma once

#include <memory>
#include <vector>

#include "platform/d3d.h"
#include "platform/ddraw.h"

namespace host {

class Bitmap;
class D3dContext;
class DirectDraw;
class OpenedDevice;
class VideoHeap;

// Direct3D's buffers are asked for by the requests of surfaces, but of callbacks of their own.
template <typename Request>
struct ForBuffer : Request {};

class DirectDrawDevice {
 public:
  // Null when the driver refuses.
  static std::unique_ptr<DirectDrawDevice> Enable(HDEV device);
  // After the driver has let the device go: until then it takes and gives back ranges of the heaps.
  ~DirectDrawDevice();
  DirectDrawDevice(const DirectDrawDevice&) = delete;
  DirectDrawDevice& operator=(const DirectDrawDevice&) = delete;

  // What applications' own objects refer to.
  DD_DIRECTDRAW_GLOBAL* Global() { return &global_; }
  const DD_HALINFO& HalInfo() const { return halInfo_; }
  const std::vector<VIDEOMEMORY>& Heaps() const { return heaps_; }
  const std::vector<DWORD>& FourCCs() const { return fourCCs_; }
  const DD_NONLOCALVIDMEMCAPS& NonLocalCaps() const { return nonLocalCaps_; }
  const std::vector<DDPIXELFORMAT>& Formats() const { return formats_; }  // of Direct3D

  // Hands a request to the driver as the calling thread's process, and returns what the callback does; NOTHANDLED when
  // the driver has none. Applications' requests have been looked through before, a test's may hold anything. An answer
  // that no driver may give stops the program.
  template <typename Request>
  DWORD Ask(Request& request);

  // A bitmap of the driver's over a surface; null when it has none.
  std::unique_ptr<Bitmap> Derive(DD_SURFACE_LOCAL& surface);

  // The driver accepts no more requests soon: every surface goes. Applications find theirs lost.
  void LoseSurfaces(bool isForGood);

  // Who has surfaces here.
  void Join(DirectDraw& application);
  void Leave(DirectDraw& application);
  // Contexts may outlive their application and the device.
  void Join(D3dContext& context);
  void Leave(D3dContext& context);
  // These stay when the device only loses its memory, but must be closed before it ends.
  void Join(OpenedDevice& opened);
  void Leave(OpenedDevice& opened);
  void CloseOpened();

 private:
  explicit DirectDrawDevice(HDEV device);
  bool Query(const GUID& what, void* answer, DWORD bytes);
  void QueryFormats();
  void PlaceHeaps();

  struct Callbacks;
  struct HeapMemory;

  const HDEV device_;
  DD_DIRECTDRAW_GLOBAL global_ = {};
  DD_HALINFO halInfo_ = {};
  std::vector<VIDEOMEMORY> heaps_;  // the driver remembers where its own entries are
  std::vector<DWORD> fourCCs_;
  DD_NONLOCALVIDMEMCAPS nonLocalCaps_ = {};
  std::vector<DDPIXELFORMAT> formats_;
  std::unique_ptr<Callbacks> callbacks_;
  std::vector<std::unique_ptr<HeapMemory>> memory_;
  std::vector<DirectDraw*> applications_;  // under the device's lock
  std::vector<D3dContext*> contexts_;      // likewise
  std::vector<OpenedDevice*> opened_;      // likewise
};

}  // namespace host
