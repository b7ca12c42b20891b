// A session in which surfaces can be made. The test plays DirectDraw's part: the device has a non-local heap, of which
// driver, board and test see the same bytes.
#pragma once

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/memory/dd_heap.h"
#include "driver/memory/heap.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/surface/surface.h"
#include "driver/surface/textures.h"
#include "driver/surface/transfer.h"
#include "tests/session/session.h"

// Holds the device lock as long as it lives.
class SurfaceSession {
 public:
  // Options are set before the driver loads. The device lock is taken as soon as the device is
  // known, and the window slots and the heap are set up under it. Any failure aborts, as a
  // constructor can't use ASSERT.
  explicit SurfaceSession(const host::BoardProfile& profile, const std::map<std::string, uint32_t>& options = {})
      : session(profile) {
    for (const auto& [key, value] : options) session.miniport.SetOption(key, value);
    if (!session.Load() || !session.EnableHead(0)) std::abort();
    pdev = session.Pdev();
    pdev->enabled = 1;
    lock_.emplace(pdev);
    DescriptorSlotsEnable(pdev->vidMem->slots);

    // Twice the heap's size is allocated so that an aligned piece always fits. Memory at
    // 0x10012340 gives a start of 0x10200000, and the heap ends at 0x103FFFFF, inside the
    // allocation.
    const uint32_t start = AlignUp(reinterpret_cast<uint32_t>(heapMemory_.get()), kHeapBytes);
    heapEntry_ = {0, start, start + kHeapBytes - 1, 0, 0, nullptr};
    heap_.emplace(heapEntry_);
    pdev->aggregate->nonLocalHeap = &heapEntry_;
    DD_DIRECTDRAW_GLOBAL directDraw = {};
    directDraw.dhpdev = HandleOf(pdev);
    DD_UPDATENONLOCALHEAPDATA data = {&directDraw, 0, start, start, 0, 0};
    DdUpdateNonLocalHeap(&data);
  }
  // Undoes the constructor: heap and slots go while the lock is still held, the lock is released
  // before the driver unloads, and only then is it checked that nothing was left behind. Surfaces
  // must be gone by now.
  ~SurfaceSession() {
    DdHeapRemove(pdev);
    DescriptorSlotsDisable(pdev->vidMem->slots);
    pdev->enabled = 0;
    lock_.reset();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  SurfaceSession(const SurfaceSession&) = delete;
  SurfaceSession& operator=(const SurfaceSession&) = delete;

  // Depth and levels keep the request's defaults, so callers with volumes or chains set them
  // afterwards.
  CSurfaceRequest Request(uint32_t format, uint32_t width, uint32_t height, uint32_t flags = kSurfaceLocal) const {
    CSurfaceRequest request;
    request.format = FindFormatById(pdev->adapter->formats, format);
    request.column = 5;
    request.flags = flags;
    request.width = width;
    request.height = height;
    return request;
  }
  std::unique_ptr<CSurface> Create(uint32_t format, uint32_t width, uint32_t height, uint32_t flags = kSurfaceLocal) {
    const CSurfaceRequest request = Request(format, width, height, flags);
    return std::unique_ptr<CSurface>(SurfaceCreate(pdev, &request));
  }

  static host::ImageWords Words(const CSurface& surface) {
    const SurfaceLayout& layout = surface.layouts[kUsageMemory];
    return {layout.placement, layout.widthFormat, layout.heightDepth};
  }
  // What the engine reads.
  std::vector<uint32_t> Pixels(const CSurface& surface, uint32_t width, uint32_t height) {
    return session.board.ReadPixels(Words(surface), 0, 0, width, height);
  }
  std::vector<uint32_t> Pixels(const CSurface& surface) { return Pixels(surface, surface.width, surface.height); }

  Session session;
  CPdev* pdev = nullptr;

 private:
  static constexpr uint32_t kHeapBytes = 2u << 20;

  std::optional<CDevLockGuard> lock_;
  std::unique_ptr<uint8_t[]> heapMemory_{new uint8_t[2 * kHeapBytes]};
  VIDEOMEMORY heapEntry_ = {};
  std::optional<host::VideoHeap> heap_;
};

// In the calling process's memory, right before pages that nobody may touch.
class ClientImage {
 public:
  explicit ClientImage(uint32_t bytes)
      : bytes(bytes), data(static_cast<uint8_t*>(host::Process::Current().Allocate(bytes))) {}
  // Frees in the process that is current at that moment, so the image must go while the one it was
  // created in is still current.
  ~ClientImage() { host::Process::Current().Free(data); }
  ClientImage(const ClientImage&) = delete;
  ClientImage& operator=(const ClientImage&) = delete;

  const uint32_t bytes;
  uint8_t* const data;
};

// The elements of a surface: pixels, or blocks of 4 x 4 texels. Pitches count a row of texels.
struct Elements {
  // The other members are computed from side, which must stay declared first. Sizes round up to
  // whole blocks: a 36 x 36 image of DXT1 has 9 x 9 blocks of 8 bytes, and a level of 1 x 1 still
  // has one block.
  explicit Elements(const CSurface& surface)
      : side(surface.format->formatClass == kFormatCompressed ? 4 : 1),
        bytes(side == 4 ? 2 * surface.bitsPerPixel : surface.bytesPerPixel),
        columns((surface.width + side - 1) / side),
        rows((surface.height + side - 1) / side) {}
  // Bytes of a row of blocks spread over its four rows of texels: 9 * 8 / 4 = 18 for that image.
  uint32_t Pitch() const { return columns * bytes / side; }
  uint32_t SliceBytes() const { return rows * columns * bytes; }

  uint32_t side, bytes, columns, rows;
};

// Only borrows the data, which has to outlive the call that gets the request. Callers may clear or
// add flags before they use it.
inline SurfaceUploadRequest WholeUpload(void* data, uint32_t pitch, uint32_t download = 0) {
  SurfaceUploadRequest request;
  request.flags = SurfaceUploadRequest::WholeSurface;
  request.clientAddress = static_cast<uint8_t*>(data);
  request.clientPitch = pitch;
  request.download = download;
  return request;
}
