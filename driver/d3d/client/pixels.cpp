// Pixels on their way between OpenGL programs and their surfaces and textures.
#include <algorithm>

#include "driver/core/geometry.h"
#include "driver/d3d/client/commands.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/resources.h"
#include "driver/d3d/client/vertex_memory.h"
#include "driver/d3d/client/windows.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/shown_desktop.h"
#include "driver/ddvideo/supersample.h"
#include "driver/state/engine_state.h"
#include "driver/surface/textures.h"
#include "driver/surface/transfer.h"

namespace {

// Pixels as their program counts them. Those of a linear buffer lie one behind the other, whatever the engine takes
// them for.
struct Pixels {
  Pixels(const ClientResource* resource, CSurface* surface)
      : surface(surface),
        isLinear(resource->linearBits != 0),
        bits(isLinear ? resource->linearBits : surface->format->bitsPerPixel),
        all(isLinear ? ClientBufferArea(resource) : WholeOf(surface)) {}

  CSurface* const surface;
  const bool isLinear;
  const uint32_t bits;
  const RECTL all;
};

// Compressed images have blocks in the place of pixels, and in films two share their colour: nobody draws on those.
bool HasPixels(const ClientResource* resource) {
  const uint32_t kind = resource->surface->format->formatClass;
  return resource->IsTarget() && (resource->linearBits || (kind != kFormatCompressed && kind != kFormatYuv));
}

// The driver's own copy of an image: the program's can change, or go.
class CPixelBlock {
 public:
  CPixelBlock(uint32_t rowBytes, uint32_t rows)
      : rowBytes_(rowBytes), rows_(rows), pixels_(static_cast<uint8_t*>(DevAlloc(rowBytes * rows))) {}
  ~CPixelBlock() { DevFree(pixels_); }
  CPixelBlock(const CPixelBlock&) = delete;
  CPixelBlock& operator=(const CPixelBlock&) = delete;

  uint8_t* Get() const { return pixels_; }
  // Row 0 of the client's image lies at the address. FALSE: it isn't the process's memory.
  BOOL Exchange(uint32_t address, int64_t pitch, BOOL isToClient) const {
    for (uint32_t y = 0; y < rows_; ++y) {
      const int64_t at = address + y * pitch;
      if (at <= 0 || at > 0xFFFFFFFF) return FALSE;
      void* client = reinterpret_cast<void*>(static_cast<uint32_t>(at));
      uint8_t* own = pixels_ + y * rowBytes_;
      if (!(isToClient ? KernelCopyToUser(client, own, rowBytes_) : KernelCopyFromUser(own, client, rowBytes_)))
        return FALSE;
    }
    return TRUE;
  }
  void ExchangeRedAndBlue() const {
    for (uint8_t *at = pixels_, *end = pixels_ + rowBytes_ * rows_; at != end; at += 4) {
      const uint8_t red = at[0];
      at[0] = at[2];
      at[2] = red;
    }
  }

 private:
  const uint32_t rowBytes_, rows_;
  uint8_t* const pixels_;
};

BOOL TransferLinear(const Pixels& buffer, const RECTL& area, uint8_t* pixels, uint32_t pitch, BOOL isDownload) {
  Reset3dEngineMode(buffer.surface->pdev->engineState, kUseByCpu);
  uint8_t* memory = SurfaceLock(buffer.surface, isDownload ? kLockRead : kLockReadWrite, nullptr);
  const uint32_t pixelBytes = buffer.bits / 8, bytes = (area.right - area.left) * pixelBytes;
  for (LONG y = area.top; memory && y < area.bottom; ++y, pixels += pitch) {
    uint8_t* own = memory + (y * buffer.all.right + area.left) * pixelBytes;
    MemCopyBytes(isDownload ? pixels : own, isDownload ? own : pixels, bytes);
  }
  SurfaceUnlock(buffer.surface);
  return memory != nullptr;
}

BOOL Transfer(const Pixels& image, const RECTL& area, uint8_t* pixels, uint32_t pitch, BOOL isDownload) {
  if (image.isLinear) return TransferLinear(image, area, pixels, pitch, isDownload);
  CSurface* surface = image.surface;
  if (surface->shadowPair.current) SupersampleResolve(surface);
  SurfaceUploadRequest request;
  request.clientAddress = pixels;
  request.clientPitch = pitch;
  request.clientFormat = surface->format->id;
  request.download = isDownload;
  request.source = isDownload ? area : RECTL{0, 0, area.right - area.left, area.bottom - area.top};
  if (!isDownload) request.destination = {area.left, area.top};
  return SurfaceUpload(surface, request);
}

// The front buffer is the desktop: it has a pointer on it, and others may show or watch it.
class CScreenAccess {
 public:
  CScreenAccess(CPdev* pdev, const ClientResource* resource, const RECTL& area)
      : pdev_(pdev), resource_(resource), part_(OnDesktop(pdev, resource, area)),
        pointer_(pdev, part_.surface, nullptr, &part_.area, nullptr) {
    if (IsShown()) DdPrimaryPull(pdev);
  }
  void Changed(const RECTL& part) const {
    if (IsShown()) DdPrimaryPush(pdev_, &part);
    if (resource_->memory->special == kSpecialFront) DdDesktopChanged(pdev_, OnDesktop(pdev_, resource_, part).area);
  }

 private:
  bool IsShown() const { return resource_->surface->surfaceFlags & kSurfaceShowsDesktop; }

  CPdev* const pdev_;
  const ClientResource* const resource_;
  const DesktopPart part_;
  const CPointerAway pointer_;
};

// A part of the copy's rectangle.
uint32_t CopyPart(const ClientPixelCopy& copy, const Pixels& image, const RECTL& part) {
  const uint32_t pixelBytes = 1u << copy.sizeCode, width = part.right - part.left, rows = part.bottom - part.top;
  const int64_t pitch = int64_t{copy.rowLength} * pixelBytes, height = int64_t{copy.bitmap.bottom} - copy.bitmap.top;
  const int64_t x = int64_t{part.left} - copy.area.left, y = int64_t{part.top} - copy.area.top;
  const int64_t first = copy.address + (copy.isBottomUp ? height - 1 - y : y) * pitch + x * pixelBytes;
  const CPixelBlock block(width * pixelBytes, rows);
  if (!block.Get() || first <= 0 || first > 0xFFFFFFFF) return kClientCopyFailed;
  const auto address = static_cast<uint32_t>(first);
  const int64_t step = copy.isBottomUp ? -pitch : pitch;
  const bool isExchanged = copy.order == kPixelsRgba && pixelBytes == 4;
  if (copy.isUpload) {
    if (!block.Exchange(address, step, FALSE)) return kClientCopyFailed;
    if (isExchanged) block.ExchangeRedAndBlue();
    return Transfer(image, part, block.Get(), width * pixelBytes, FALSE) ? kClientDone : kClientCopyFailed;
  }
  if (!Transfer(image, part, block.Get(), width * pixelBytes, TRUE)) return kClientCopyFailed;
  if (isExchanged) block.ExchangeRedAndBlue();
  return block.Exchange(address, step, TRUE) ? kClientDone : kClientCopyFailed;
}

uint32_t CopyPixels(CPdev* pdev, const CClient* client, const ClientPixelCopy& copy, BOOL inWindow) {
  const ClientResource* resource = ClientFind(client->resources, copy.resource);
  // Plain images have no other levels, whatever the program says.
  CSurface* surface = !resource            ? nullptr
                      : resource->texture ? GetChainSurface(resource->texture, copy.level, copy.face)
                                          : resource->surface;
  if (!surface) return kClientCopyNoResource;
  if (!HasPixels(resource)) return kClientCopyNoTarget;
  const Pixels image(resource, surface);
  WindowClip clip = {image.all, &image.all, 1};
  if (inWindow) {
    WindowClip seen;
    if (copy.window && !WindowClipFor(pdev, copy.window, resource, &seen)) return kClientCopyNoWindow;
    if (copy.isClipped && !copy.window) return kClientCopyUnnamedWindow;
    if (copy.isClipped) clip = seen;
  }
  constexpr uint32_t kLongestRow = 1 << 28;  // all addresses can be counted then
  const int64_t width = int64_t{copy.bitmap.right} - copy.bitmap.left,
                height = int64_t{copy.bitmap.bottom} - copy.bitmap.top;
  if (copy.sizeCode > 2 || 8u << copy.sizeCode != image.bits || width <= 0 || height <= 0 || width > copy.rowLength ||
      copy.rowLength > kLongestRow)
    return kClientCopyWrongBitmap;
  // The bitmap may have less.
  RECTL inside = copy.area;
  if (int64_t{inside.right} - inside.left > width) inside.right = inside.left + static_cast<LONG>(width);
  if (int64_t{inside.bottom} - inside.top > height) inside.bottom = inside.top + static_cast<LONG>(height);
  if (!RectIntersectWith(&inside, image.all)) return kClientDone;
  const CScreenAccess screen(pdev, resource, inside);
  for (uint32_t i = 0; i < clip.count; ++i) {
    RECTL part = inside;
    if (!RectIntersectWith(&part, clip.Part(i))) continue;
    if (const uint32_t status = CopyPart(copy, image, part)) return status;
    if (copy.isUpload) screen.Changed(part);
  }
  return kClientDone;
}

}  // namespace

uint32_t ClientEscCopyPixels(const ClientCall& call, const ClientCopyPixels& request, ClientReply*) {
  return CopyPixels(call.pdev, call.client, request.copy, TRUE);
}

uint32_t PacketCopyPixels(ClientRun& run, uint32_t count) {
  if (!run.context->mayDraw) return kClientDone;
  FinishClientDraws(&run);
  for (; count; --count) {
    const uint32_t status = CopyPixels(run.pdev, run.context->client, run.reader.Read<ClientPixelCopy>(), FALSE);
    if (status && status != kClientCopyNoResource && status != kClientCopyNoTarget) return status;
  }
  return kClientDone;
}

// From the last row up.
uint32_t ClientEscReadPixels(const ClientCall& call, const ClientReadPixels& request, ClientReply*) {
  const ClientResource* resource = ClientFind(call.client->resources, request.resource);
  if (!resource || !resource->surface || !HasPixels(resource) || request.rowStep <= 0) return kClientReadFailed;
  const Pixels image(resource, resource->surface);
  const uint32_t pixelBytes = image.bits / 8;
  const RECTL& all = image.all;
  constexpr LONG kFarthest = -0x8000;
  if (request.left < kFarthest) return kClientReadFailed;
  // What lies on the left of the surface is read as 0.
  const LONG outside = request.left < 0 ? std::max<LONG>(std::min<LONG>(request.right, 0) - request.left, 0) : 0;
  RECTL seen = {request.left, request.top, request.right, request.bottom};
  if (!RectIntersectWith(&seen, all)) seen = {0, 0, 0, 0};
  const CScreenAccess screen(call.pdev, resource, seen);
  int64_t address = request.address;
  for (int64_t y = request.bottom; y > request.top; y -= request.rowStep, address += request.pitch) {
    if (y > all.bottom) {
      // Nothing is there: on with the rows that are.
      const int64_t rows = (y - all.bottom + request.rowStep - 1) / request.rowStep;
      y -= (rows - 1) * request.rowStep;
      address += (rows - 1) * request.pitch;
      continue;
    }
    if (y <= 0) break;
    const LONG left = std::max<LONG>(request.left, 0), right = std::min(request.right, all.right);
    const LONG pixels = right > left ? right - left : 0;
    if (!outside && !pixels) break;
    const uint32_t outsideBytes = outside * pixelBytes, rowBytes = outsideBytes + pixels * pixelBytes;
    // Each transfer waits for the engine.
    constexpr uint32_t kAtOnce = 1 << 18;
    const int64_t most = request.rowStep > 1 ? 1 : std::max<int64_t>(kAtOnce / rowBytes, 1);
    const auto rows = static_cast<LONG>(std::min(most, y - std::max<LONG>(request.top, 0)));
    const RECTL part = {left, static_cast<LONG>(y) - rows, right, static_cast<LONG>(y)};
    const CPixelBlock block(rowBytes, rows);
    const int64_t last = address + (rows - 1) * int64_t{request.pitch};  // of the upper row
    if (!block.Get() || last <= 0 || last > 0xFFFFFFFF) return kClientReadFailed;
    if (outside) MemFill(block.Get(), 0, rowBytes * rows);
    if ((pixels && !Transfer(image, part, block.Get() + outsideBytes, rowBytes, TRUE)) ||
        !block.Exchange(static_cast<uint32_t>(last), -int64_t{request.pitch}, TRUE))
      return kClientReadFailed;
    y -= rows - 1;
    address = last;
  }
  return kClientDone;
}

// ---- Textures -------------------------------------------------------------------------------------------------------

namespace {

// Borders belong to it, and whole blocks.
BOOL IsInside(const ClientBox& box, const Pixels& image) {
  const CSurface* surface = image.surface;
  const uint32_t side = FormatBlockSide(*surface->format), border = surface->surfaceFlags & kSurfaceHasBorder ? 2 : 0;
  return box.left >= 0 && box.top >= 0 && box.left < box.right && box.top < box.bottom &&
         static_cast<uint32_t>(box.right) <= AlignUp(image.all.right + border, side) &&
         static_cast<uint32_t>(box.bottom) <= AlignUp(image.all.bottom + border, side) &&
         box.front >= 0 && box.front < box.back && static_cast<uint32_t>(box.back) <= surface->depth;
}

void Upload(const Pixels& image, const ClientBox& box, uint8_t* pixels, uint32_t pitch, uint32_t slicePitch) {
  if (image.isLinear) {
    TransferLinear(image, {box.left, box.top, box.right, box.bottom}, pixels, pitch, FALSE);
    return;
  }
  CSurface* surface = image.surface;
  if (surface->shadowPair.current) SupersampleResolve(surface);
  SurfaceUploadRequest request;
  if (surface->depth > 1) request.flags = SurfaceUploadRequest::Box;
  request.clientAddress = pixels;
  request.clientPitch = pitch;
  request.clientSlicePitch = slicePitch;
  request.clientFormat = surface->format->id;
  request.source = {0, 0, box.right - box.left, box.bottom - box.top};
  request.destination = {box.left, box.top};
  if (surface->surfaceFlags & kSurfaceHasBorder) {
    // Counted in the client's whole image.
    request.flags |= SurfaceUploadRequest::Bordered;
    request.source = {box.left, box.top, box.right, box.bottom};
    request.clientAddress -= box.top * pitch + box.left * surface->format->bitsPerPixel / 8;
  }
  request.front = box.front;
  request.back = box.back;
  SurfaceUpload(surface, request);
}

// The buffer begins with the image's pixels, whatever its own are.
void CopyWithBuffer(const Pixels& image, CSurface* buffer, BOOL isToBuffer) {
  const uint32_t pitch = image.all.right * image.bits / 8;
  const uint64_t bytes = image.isLinear ? uint64_t{pitch} * image.all.bottom : ClientLevelBytes(*image.surface);
  if (bytes > uint64_t{SurfaceGetPitch(buffer)} * buffer->height) return;
  if (image.surface->shadowPair.current) SupersampleResolve(image.surface);
  if (uint8_t* memory = SurfaceLock(buffer, isToBuffer ? kLockReadWrite : kLockRead, nullptr)) {
    if (image.isLinear) TransferLinear(image, image.all, memory, pitch, isToBuffer);
    else ClientMoveLevel(image.surface, memory, isToBuffer);
  }
  SurfaceUnlock(buffer);
}

void CopyTexture(const ClientRun& run, const ClientTextureUpload& record) {
  const auto& resources = run.context->client->resources;
  const ClientResource *to = ClientFind(resources, record.destination), *from = ClientFind(resources, record.source);
  CSurface* target = to ? ClientLevelSurface(to, record.level, record.face) : nullptr;
  if (!target || !from || !from->surface || target == from->surface) return;
  const CScreenAccess source(run.pdev, from, WholeOf(from->surface)), screen(run.pdev, to, WholeOf(target));
  if (to->linearBits) CopyWithBuffer({from, from->surface}, target, TRUE);
  else if (from->linearBits) CopyWithBuffer({to, target}, from->surface, FALSE);
  else CopyBetweenSurfaces(run.pdev, target, from->surface, WholeOf(target), WholeOf(from->surface));
  screen.Changed(WholeOf(target));
}

void UploadTexture(CPdev* pdev, const CClient* client, const ClientTextureUpload& record) {
  const ClientResource* texture = ClientFind(client->resources, record.destination);
  CSurface* surface = texture ? ClientLevelSurface(texture, record.level, record.face) : nullptr;
  const CClientBuffer* buffer = ClientFind(client->buffers, record.buffer);
  ClientBox box = record.box;
  if (surface && surface->depth <= 1) {
    box.front = 0;
    box.back = 1;
  }
  if (!surface || !buffer) return;
  const Pixels image(texture, surface);
  if (!IsInside(box, image)) return;
  const uint32_t side = FormatBlockSide(*surface->format);
  const uint32_t width = AlignUp(static_cast<uint32_t>(box.right - box.left), side);
  const uint32_t rows = AlignUp(static_cast<uint32_t>(box.bottom - box.top), side);
  const uint32_t pitch = width * image.bits / 8;
  const uint64_t bytes = uint64_t{pitch} * rows * static_cast<uint32_t>(box.back - box.front);
  if (bytes > 0x7FFFFFFF) return;
  const auto size = static_cast<uint32_t>(bytes);
  const auto upload = [&](uint8_t* pixels) {
    const RECTL area = {box.left, box.top, box.right, box.bottom};
    const CScreenAccess screen(pdev, texture, area);
    Upload(image, box, pixels, pitch, pitch * rows);
    screen.Changed(area);
  };
  if (!buffer->IsClients() && buffer->Memory()) {
    // The client may also say where it sees the buffer itself.
    constexpr uint32_t kByClientsAddress = 3;
    const uint32_t offset = record.isClients || buffer->choice == kByClientsAddress
                                ? record.address - buffer->userAddress
                                : (record.deviceAddress & ~3u) - (buffer->deviceAddress & ~3u);
    if (offset < buffer->size && size <= buffer->size - offset) return upload(buffer->Memory() + offset);
  }
  if (!record.isClients && !buffer->IsClients()) return;
  const CPixelBlock block(size, 1);
  if (block.Get() && block.Exchange(record.address, 0, FALSE)) upload(block.Get());
}

}  // namespace

uint32_t PacketUploads(ClientRun& run, uint32_t count) {
  constexpr uint32_t kFromResource = ~0u;
  if (!run.context->mayDraw) return kClientDone;
  FinishClientDraws(&run);
  for (; count; --count) {
    const auto record = run.reader.Read<ClientTextureUpload>();
    if (record.buffer == kFromResource) CopyTexture(run, record);
    else UploadTexture(run.pdev, run.context->client, record);
  }
  return kClientDone;
}
