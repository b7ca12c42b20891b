// What is left of a blit when all that stand before it have had their say.
#include "driver/ddvideo/supersample.h"
#include "driver/ddvideo/surface_operations.h"

uint32_t DdXferRun(CPdev* pdev, XferRequest* request) {
  if (IsSupersampled(*request)) [[unlikely]] return SupersampledTransfer(pdev, *request);
  CSurface* destination = request->destination;
  switch (request->kind) {
    case XferRequest::Copy: return SurfaceCopy(destination, request->source, &request->copy);
    case XferRequest::Fill: return SurfaceFill(destination, &request->fill);
    case XferRequest::Blit3d: return SurfaceBlt3d(destination, request->source, &request->blit3d);
    case XferRequest::Upload: {
      const XferRequest::Client& client = request->upload;
      SurfaceUploadRequest upload;
      upload.clientAddress = client.address;
      upload.clientPitch = client.pitch;
      upload.source = client.source;
      upload.destination = {client.destination.left, client.destination.top};
      upload.clientFormat = destination->format->id;
      return SurfaceUpload(destination, upload);
    }
  }
  return 0;
}
