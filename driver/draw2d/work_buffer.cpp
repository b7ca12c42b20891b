/*
 * Manages the rings of memory through which data passes between the CPU and the 2D engine, and
 * loads colour tables through them. WorkRingOpen maps a ring, has WorkRingReserve take a piece,
 * waits until the engine has passed the fence of what lay there and returns the address; the
 * caller then fills it, emits its commands and stores their serial in the last record. Each ring
 * is also wrapped in an image that the device holds. Module start picks the kinds of memory for
 * two upload and two download rings; non-local and bus rings belong to the adapter and are shared
 * by its devices.
 */
#include "driver/draw2d/work_buffer.h"

#include "driver/core/device_lock.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/display/palette.h"
#include "driver/draw2d/device2d.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/ring/fences.h"
#include "driver/ring/programs.h"
#include "driver/state/engine_state.h"
#include "platform/sizes.h"

namespace {

struct Place { MemoryKind kind; uint8_t column; };
// Indexed by the number of the kind, so the rows have to keep the order of WorkBufferKind. The
// None row just fills its place: CEngineChannelC::AllocateMemory returns before such a buffer gets
// memory.
constexpr Place kPlaces[] = {
    /* NonLocal */ {MemoryKind::NonLocal, 20},
    /* NonLocalDownload */ {MemoryKind::NonLocal, 19},
    /* Bus */ {MemoryKind::Bus, 20},
    /* BusDownload */ {MemoryKind::Bus, 19},
    /* Local */ {MemoryKind::Local, 22},
    /* LocalSecond */ {MemoryKind::Local, 24},
    /* LocalFar */ {MemoryKind::Local, 23},
    /* None */ {MemoryKind::Local, 22},
};

// Relies on the non-local and bus kinds coming first in the enum. Buffers of the other kinds
// belong to one device and are freed with its image.
bool IsShared(WorkBufferKind kind) { return kind <= WorkBufferKind::BusDownload; }

bool HasNonLocalAlone(const MiniportShared* shared) { return (shared->capabilities & 0x30) == kCapNonLocal; }

}  // namespace

bool IsUncached(const CWorkBuffer2d* buffer, const MiniportShared* shared) {
  return buffer->kind == WorkBufferKind::BusDownload && HasNonLocalAlone(shared);
}

// ---- Rings ----------------------------------------------------------------------------------------------------------

CWorkBuffer2d::CWorkBuffer2d(const CPdev* pdev, WorkBufferKind kind, uint32_t bytes) : kind(kind), size(bytes) {
  const Place& place = kPlaces[static_cast<uint32_t>(kind)];
  LayoutSetWidthFormat(&layout, SurfaceAlignUnit(), Tiling::Buffer, pdev->layoutCode, 0);
  LayoutSetHeightDepth(&layout, 1, 1);
  layout.linearBytes = bytes;
  layout.chipWord = pdev->chipWord;
  layout.SetSpace(MemoryKindClass(place.kind));
  request.kind = place.kind;
  request.column = place.column;
  request.head = pdev->headIndex;
  request.size = SurfaceLayoutSize(layout, 1);
  request.alignment = SurfaceBaseAlignment(layout, 1);
  request.layout = layout;
  // Stands for an empty turn before the first one: its end mark starts at size, which next can't
  // exceed, so WorkRingReserve finds nothing to wait for.
  records[1][0] = {size, 0};
}

void CWorkBuffer2d::OnRelease() {
  next = used = passed = retireFence = 0;
  // page may be 1 by now, so the end mark goes to whichever page counts as the older turn.
  records[page ^ 1][0] = {size, 0};
  CEngineMemory::OnRelease();
}

// Doesn't wait itself; retireFence names what has to pass before the piece is written. With size
// 1024 and pieces of 384, two start at 0 and 384. The third doesn't fit into the remaining 256, so
// a new turn begins at 0 with next = 384: the old record at 0 is overtaken and gives its fence,
// the one at 384 is not.
BOOL WorkRingReserve(CWorkBuffer2d* buffer, uint32_t bytes) {
  if (bytes > buffer->size) return FALSE;
  uint32_t start = buffer->next;
  const bool isFull = buffer->used == CWorkBuffer2d::kRecords - 1;
  if (bytes > buffer->size - start || isFull) {
    // The last record ends the turn, for the next one to stop at.
    CWorkBuffer2d::Reservation* turn = buffer->records[buffer->page];
    turn[buffer->used] = {buffer->size, 0};
    buffer->passed = 0;
    // A turn that runs out of records ends early: all of them have to be done before the ring begins anew.
    if (isFull)
      for (; buffer->passed < buffer->used; ++buffer->passed)
        if (turn[buffer->passed].fence) buffer->retireFence = turn[buffer->passed].fence;
    buffer->page ^= 1;
    buffer->used = start = 0;
  }
  buffer->next = start + bytes;
  const CWorkBuffer2d::Reservation* older = buffer->records[buffer->page ^ 1];
  // Older pieces that begin before next are overlapped. The latest fence found replaces the
  // earlier ones, and a fence of 0 was not set and is skipped.
  for (; older[buffer->passed].start < buffer->next; ++buffer->passed)
    if (older[buffer->passed].fence) buffer->retireFence = older[buffer->passed].fence;
  buffer->last = &buffer->records[buffer->page][buffer->used++];
  *buffer->last = {start, 0};
  buffer->block->lastUse = kUnfencedUse;
  return TRUE;
}

namespace {

// The ring begins anew: what the engine has read of it ahead is no longer true.
void RestartRing(CPrimaryDmaBuffer* ring) {
  // Both ways end with controlMode, so the control word in use holds again afterwards. Code that
  // relies on its own control word across WorkRingOpen has to store it there first, as
  // MonoTextDirect does.
  MiniportShared* shared = ring->shared;
  if (!(shared->capabilities & kCapLocalRings))
    return ring->Emit<kPktControl, kPktControl>(kControlFenceVariant, shared->controlMode);
  uint32_t* at = ring->Reserve(kFence3dWords + 2);
  PutPacket<kPktControl>(PutFence3d(at, shared), shared->controlMode);
}

}  // namespace

// On success the buffer stays mapped and the caller unmaps it; on null nothing is left mapped. The
// serial has to be in last->fence before the next call.
uint8_t* WorkRingOpen(CWorkBuffer2d* buffer, CPrimaryDmaBuffer* ring, uint32_t bytes) {
  constexpr uint32_t kUnit = 64;
  uint8_t* memory = SurfaceGetAddress(buffer, nullptr, FALSE, kViewAccessBoth);
  if (!memory) return nullptr;
  buffer->next = AlignUp(buffer->next, kUnit);
  // Rounding can pass a size that is no multiple of 64: 990 of 1000 becomes 1024. Without this
  // limit, size - start in WorkRingReserve would wrap to a huge number and the piece would lie
  // outside the ring.
  if (buffer->next > buffer->size) buffer->next = buffer->size;
  if (!WorkRingReserve(buffer, bytes)) {
    DevSurfaceUnmap(buffer);
    return nullptr;
  }
  const uint32_t start = buffer->last->start;
  if (start == 0) RestartRing(ring);
  while (!FencePassed(ring->shared, buffer->retireFence)) KernelPause("room for what the 2D engine reads");
  return memory + start;
}

// ---- Rings as images ------------------------------------------------------------------------------------------------

uint32_t CEngineChannelC::AllocateMemory(CVidMemLayout* memory) {
  if (buffer->kind == WorkBufferKind::None || allocated) return allocated;
  if (!buffer->AllocateMemory(memory)) return FALSE;
  ownPlacement = TRUE;
  if (!GpuResourceAttachParent(this, buffer)) {
    // A shared buffer keeps its memory here, as other devices may be using it.
    if (!IsShared(buffer->kind)) buffer->FreeMemory();
    return FALSE;
  }
  layout = buffer->layout;
  if (IsShared(buffer->kind)) {
    // The same bytes seen as an image: 512 KB make 128 rows of 4096.
    constexpr uint32_t kWidth = 4096;
    LayoutSetWidthFormat(&layout, kWidth, Tiling::Linear, pdev->layoutCode, 0);
    LayoutSetHeightDepth(&layout, buffer->size / kWidth, 1);
  } else {
    constexpr uint32_t kRows = 8192;
    // The height is fixed, and the width doubles until it reaches size / 8192. For 256 KB that is
    // 32, so the first value of 64 stays.
    uint32_t width = 64;
    while (width < buffer->size / kRows) width *= 2;
    LayoutSetWidthFormat(&layout, width, Tiling::Target, pdev->layoutCode, 0);
    LayoutSetHeightDepth(&layout, kRows, 1);
  }
  layout.placement = buffer->enginePlacement;
  enginePlacement = buffer->enginePlacement;
  DevSurfaceDescribe(this, pdev);
  if (view) view->layout = layout;
  return allocated = TRUE;
}

void CEngineChannelC::FreeMemory() {
  if (!allocated) return;
  allocated = FALSE;
  GpuResourceDetachFromParent(this);
  if (!IsShared(buffer->kind)) buffer->FreeMemory();
}

// ---- Colour tables --------------------------------------------------------------------------------------------------

CEngineChannelA::CEngineChannelA(CPdev* pdev) { LayOut(pdev, 64, 8, Tiling::Target); }

// The programs that look colours up are built after this, and name the table.
uint32_t CEngineChannelA::AllocateMemory(CVidMemLayout* memory) {
  if (!CEngineMemory::AllocateMemory(memory)) return FALSE;
  pdev->colourTable = {TRUE, EngineAddress(), layout.widthFormat, layout.heightDepth, formatCode};
  return TRUE;
}

void CEngineChannelA::OnRelease() {
  // With the identity forgotten, the next EngineChannelLoadBitmap copies its table again. The
  // program named the old address and so may not be used as it is.
  loadedTable = 0;
  pdev->colourTable = {};
  if (CCmdProgram* program = pdev->programs.prelude2dExt) program->CmdProgramInvalidate();
  CEngineMemory::OnRelease();
}

namespace {

// Whether the second ring has memory, and that in the surface's half or in the other one.
bool HasSecondRing(const CDevSurface* surface, bool isFar) {
  const CWorkBuffer2d* second = surface->pdev->draw2d->workImages[1]->buffer;
  return second->block &&
         ((second->EngineAddress() ^ surface->EngineAddress()) & kSecondMemory) == (isFar ? kSecondMemory : 0);
}

}  // namespace

CWorkBuffer2d* UploadRing(const CDevSurface* target) {
  CEngineChannelC* const* rings = target->pdev->draw2d->workImages;
  // Takes the second ring if it lies in the other half of memory than the target, so that the
  // engine reads from one and writes to the other; otherwise the first.
  CWorkBuffer2d* ring = rings[HasSecondRing(target, true)]->buffer;
  // The engine's virtual memory has no way in for the CPU.
  return ring->block && (ring->cpuAddress || ring->view) ? ring : nullptr;
}

BOOL EngineChannelLoadBitmap(CEngineChannelA* channel, XLATEOBJ* pxlo) {
  constexpr uint32_t kMostColours = 256, kAcross = 32;
  // A table with an iUniq of 0 has no identity and is loaded each time, such as the changed ones
  // that CKeyedColours makes.
  if (pxlo->iUniq && pxlo->iUniq == channel->loadedTable) return TRUE;
  CWorkBuffer2d* buffer = channel->pdev->draw2d->workImages[HasSecondRing(channel, false)]->buffer;  // beside it
  const ULONG* colours = XLATEOBJ_piVector(pxlo);
  // Rows hold 32 colours and the last is rounded up: 33 colours make 2 rows, and the most, 256,
  // make 8, the height given to the table.
  const uint32_t count = pxlo->cEntries, rows = (count + kAcross - 1) / kAcross, bytes = channel->bytesPerPixel;
  if (!channel->block || !buffer->block || !colours || !count || count > kMostColours) return FALSE;

  CPrimaryDmaBuffer* ring = channel->pdev->commandRing;
  uint8_t* to = WorkRingOpen(buffer, ring, rows * kAcross * bytes);
  if (!to) return FALSE;
  for (uint32_t i = 0; i < count; ++i, to += bytes) __builtin_memcpy(to, &colours[i], bytes);
  DevSurfaceUnmap(buffer);

  // A ring may serve devices of different depths.
  SurfaceLayout source = buffer->layout;
  LayoutSetWidthFormat(&source, source.Width(), Tiling::Buffer, channel->layout.Format(), 0);
  constexpr uint32_t kCopy =
      kOperationCopy | 0xC << kControlMixShift | 3 << kControlSourceShift | 2 << kControlTargetShift;
  uint32_t* at = ring->Reserve(13);
  const uint32_t serial = NextFenceSerial(ring->shared);
  at = PutPacket<kPktSurface3, kPktSurface3 + 1, kPktSurface2, kPktSurface2 + 1>(
      at, buffer->EngineAddress(), source.widthFormat, channel->EngineAddress(), channel->layout.widthFormat);
  // Source positions count pixels: at 4 bytes per pixel, a piece at byte 256 starts at pixel 64.
  at = PutPacket<kPktControl, kPktSource, kPktDestination, kPktDraw>(at, kCopy, buffer->last->start / bytes, 0,
                                                                     rows << 16 | kAcross);
  PutPacket<kPktColour, kPktFenceTag>(at, 0, serial | kTagWriteBack | kTagNotification);
  ring->MarkedKick();
  // The copy has pointed surface 2 at the table, so LoadGlyphSource has to see a difference and
  // set the glyph cache again before the next letters.
  channel->pdev->adapter->engine2dState->glyphSource = 0xFFFFFFFF;

  buffer->last->fence = serial;
  channel->block->lastUse = kUnfencedUse;
  channel->loadedTable = pxlo->iUniq;
  return TRUE;
}

// ---- Modules --------------------------------------------------------------------------------------------------------

namespace {

struct Wanted { WorkBufferKind kind; uint32_t bytes; };

void ChooseUploads(const CPdev* pdev, Wanted (&wanted)[4]) {
  constexpr uint32_t kBusUploads = kCapBusPages | kCapManyChunks;
  const MiniportShared& shared = *pdev->shared;
  const bool hasNonLocal = NonLocalMemoryAllowed(pdev->adapter);
  const bool hasBus = (shared.capabilities & kBusUploads) == kBusUploads;
  const bool hasTwoMemories = shared.localMemorySize && shared.secondMemorySize;
  const bool prefersLocal = !SettingValue(pdev, Setting::ForceNonLocalTempBit) &&
                            (shared.capabilities & kCapLocalUploads || !hasNonLocal);
  // Two local rings are the first choice if preferred, and otherwise the last resort after
  // non-local and bus memory. If none of these fits, the entries stay None and UploadRing returns
  // null.
  if (!(hasTwoMemories && prefersLocal)) {
    if (hasNonLocal) {
      wanted[0] = {WorkBufferKind::NonLocal, 512 * kKB};
      return;
    }
    if (hasBus) {
      wanted[0] = {WorkBufferKind::Bus, 256 * kKB};
      return;
    }
    if (!hasTwoMemories) return;
  }
  const uint32_t bytes = uint64_t{shared.localMemorySize} + shared.secondMemorySize > 128 * kMB ? 256 * kKB : 128 * kKB;
  wanted[0] = {WorkBufferKind::Local, bytes};
  wanted[1] = {WorkBufferKind::LocalSecond, bytes};
}

void ChooseDownloads(const CPdev* pdev, Wanted (&wanted)[4]) {
  constexpr uint32_t kBytes = 128 * 1024, kBusDownloads = kCapManyChunks2 | kCapManyChunks;
  if ((pdev->shared->capabilities & kBusDownloads) == kBusDownloads)
    wanted[2] = {WorkBufferKind::BusDownload, kBytes};
  else if (HasNonLocalAlone(pdev->shared) || IsVirtualMemoryOn(pdev->adapter->settings, pdev->adapter))
    wanted[2] = {WorkBufferKind::NonLocalDownload, kBytes};
  // The same kind and size, but slot 3 gets a buffer of its own.
  wanted[3] = wanted[2];
}

}  // namespace

BOOL EngineChannelsModuleInit(CPdev* pdev) {
  Wanted wanted[4] = {
      {WorkBufferKind::None, 0}, {WorkBufferKind::None, 0}, {WorkBufferKind::None, 0}, {WorkBufferKind::None, 0}};
  ChooseUploads(pdev, wanted);
  ChooseDownloads(pdev, wanted);
  for (uint32_t i = 0; i < 4; ++i) {
    CWorkBuffer2d*& shared = pdev->adapter->workBuffers[i];
    CWorkBuffer2d* buffer = IsShared(wanted[i].kind) ? shared : nullptr;
    if (!buffer) buffer = new CWorkBuffer2d(pdev, wanted[i].kind, wanted[i].bytes);
    CEngineChannelC* image = buffer ? new CEngineChannelC(pdev, buffer) : nullptr;
    // The adapter gets a shared buffer even if its image failed, so the cleanup can find it. A
    // private one has no other owner yet and is deleted at once.
    if (buffer && IsShared(wanted[i].kind)) shared = buffer;
    else if (!image) delete buffer;
    if (!image) {
      EngineChannelsModuleCleanup(pdev);
      return FALSE;
    }
    pdev->draw2d->workImages[i] = image;
  }
  pdev->draw2d->turnsGrey = pdev->palette->isGrey && MiniportGetParam(pdev, kParameterGreyUploads) == 1;
  return TRUE;
}

// Also clears up after a start that failed halfway, as empty slots are skipped. An image gives up
// its memory before its buffer is deleted, and shared buffers go with the last device.
void EngineChannelsModuleCleanup(CPdev* pdev) {
  for (uint32_t i = 0; i < 4; ++i) {
    if (CEngineChannelC*& image = pdev->draw2d->workImages[i]) {
      image->FreeMemory();
      if (!IsShared(image->buffer->kind)) delete image->buffer;
      delete image;
      image = nullptr;
    }
    CWorkBuffer2d*& shared = pdev->adapter->workBuffers[i];
    if (!shared || !IsSolePdev(pdev)) continue;
    shared->FreeMemory();
    delete shared;
    shared = nullptr;
  }
}

void EngineChannelsModeChange(CPdev* pdev, BOOL enable) {
  // Needs a successful EngineChannelsModuleInit, since the four images are used without a test for
  // null.
  for (CEngineChannelC* image : pdev->draw2d->workImages) image->SetResident(pdev, enable);
}

BOOL EngineChannelAModuleInit(CPdev* pdev) { return (pdev->draw2d->colours = new CEngineChannelA(pdev)) != nullptr; }

void EngineChannelAModuleCleanup(CPdev* pdev) {
  if (pdev->draw2d->colours) pdev->draw2d->colours->FreeMemory();
  delete pdev->draw2d->colours;
  pdev->draw2d->colours = nullptr;
}
