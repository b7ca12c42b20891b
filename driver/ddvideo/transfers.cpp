// The last handler of blits: it carries them out.
#include "driver/ddvideo/deep_colour.h"
#include "driver/ddvideo/supersample.h"
#include "driver/ddvideo/surface_operations.h"

static uint32_t Upload(CSurface* destination, const XferRequest::Client& client) {
  SurfaceUploadRequest upload;
  upload.clientAddress = client.address;
  upload.clientPitch = client.pitch;
  upload.clientRows = client.rows;
  upload.source = client.source;
  upload.destination = {client.destination.left, client.destination.top};
  upload.clientFormat = (destination->eightBits ? destination->eightBits : destination)->format->id;
  return SurfaceUpload(destination, upload);
}

uint32_t DdXferRun(CPdev*, XferRequest* request) {
  CSurface* destination = request->destination;
  if (destination->shadowPair.current) return SupersampledTransfer(*request);
  if (request->kind == XferRequest::Fill) {
    if (HasTenBits(*destination->format)) return DdFillDeep(destination, &request->fill);
    return SurfaceFill(destination, &request->fill);
  }
  if (request->kind == XferRequest::Upload) return Upload(destination, request->upload);
  CSurface* source = request->source;
  if (source->shadowPair.current) return SupersampledTransfer(*request);
  return request->kind == XferRequest::Copy ? SurfaceCopy(destination, source, &request->copy)
                                            : SurfaceBlt3d(destination, source, &request->blit3d);
}
