// What DirectDraw does with surfaces. Each operation is a chain of handlers: the last one carries it out, and those
// before it adapt it to what the head shows. Everything here runs under the device lock.
#pragma once

#include "driver/surface/transfer.h"
#include "platform/ddraw.h"

// A surface object in another one's memory.
struct DdViewRequest {
  DD_SURFACE_LOCAL* local;
  DWORD caps, caps2, caps3;
  const CFormatDesc* format;
  uint32_t width, height;
  CSurface* source;  // whose memory it is
  uint32_t pitch;
};
struct DdSurfaceRequest {
  DD_SURFACE_LOCAL* local;
  DDSURFACEDESC* description;
  const CFormatDesc* format;
  uint32_t width, height, depth;
  uint32_t flags;  // SurfaceRequestFlags in addition to what the description asks for
};
struct DdDestroyRequest { CSurface* surface; };  // null afterwards
struct DdLockRequest {
  static constexpr uint32_t kNoOffset = 0xFFFFFFFF;

  CSurface* surface;
  BOOL read, write;
  uint8_t* address;     // null: there is none now
  uint32_t offset;      // in the aperture, or kNoOffset
  BOOL isBusy;
};
struct DdUnlockRequest { CSurface* surface; };

template <class Result, class Request>
class CSurfaceHandler {
 public:
  virtual Result Execute(CPdev* pdev, Request* request) = 0;
  CSurfaceHandler* SetNext(CSurfaceHandler* following) {
    next = following;
    return this;
  }

 protected:
  ~CSurfaceHandler() = default;  // all lie in the table

  CSurfaceHandler* next = nullptr;
};
using CTransferHandler = CSurfaceHandler<uint32_t, XferRequest>;  // 0: not done
using CCreateViewHandler = CSurfaceHandler<CSurface*, DdViewRequest>;
using CCreateSurfaceHandler = CSurfaceHandler<CSurface*, DdSurfaceRequest>;
using CDestroySurfaceHandler = CSurfaceHandler<uint32_t, DdDestroyRequest>;
using CLockHandler = CSurfaceHandler<BOOL, DdLockRequest>;
using CUnlockHandler = CSurfaceHandler<uint32_t, DdUnlockRequest>;

// The end of a chain: carries the operation out.
template <class Handler, auto run>
class CTerminal;
template <class Result, class Request, Result (*run)(CPdev*, Request*)>
class CTerminal<CSurfaceHandler<Result, Request>, run> final : public CSurfaceHandler<Result, Request> {
 public:
  Result Execute(CPdev* pdev, Request* request) override { return run(pdev, request); }
};

// Comes before others, and calls the next one if it is needed.
template <class Handler, auto run>
class CStep;
template <class Result, class Request, Result (*run)(CPdev*, Request*, CSurfaceHandler<Result, Request>*)>
class CStep<CSurfaceHandler<Result, Request>, run> final : public CSurfaceHandler<Result, Request> {
 public:
  Result Execute(CPdev* pdev, Request* request) override { return run(pdev, request, this->next); }
};

CSurface* DdCreateViewRun(CPdev* pdev, DdViewRequest* request);
CSurface* DdCreateSurfaceRun(CPdev* pdev, DdSurfaceRequest* request);
uint32_t DdDestroySurfaceRun(CPdev* pdev, DdDestroyRequest* request);
uint32_t DdXferRun(CPdev* pdev, XferRequest* request);
BOOL DdLockRun(CPdev* pdev, DdLockRequest* request);
uint32_t DdHandlerUnlock(CPdev* pdev, DdUnlockRequest* request);
