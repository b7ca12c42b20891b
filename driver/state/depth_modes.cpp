// How the 3D engine treats the depth surface: modes that stay until the next one. The words sent last are kept, as most
// callers only make sure.
#include "driver/ring/fences.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/engine_state.h"

namespace {

constexpr uint32_t kClearMode = 0x108;
constexpr uint32_t kFastCleared = 0x200;  // of the drawing mode
constexpr uint32_t kUncompressed = 0x200;  // of clears
constexpr uint32_t kCompressed = 0x800;   // of the drawing mode, from revision 4

void SendMode(CIndirectCmdBuffer* buffer, uint32_t mode) {
  MiniportShared* shared = buffer->adapter->shared;
  buffer->rangeStartFlags = kRangeFramed;
  {
    PacketFrame frame(buffer, 7);
    // Packed depths have to reach memory in the mode in which they were written.
    if (buffer->adapter->engineState->packsDepth) {
      const uint32_t serial = NextFenceSerial(shared);
      frame.Emit<kPktControl, kPktFenceTag, kPktFenceTag>(kControlDepthFlush, serial | kTagWriteBack, serial);
    }
    frame.Emit<kPktControl, kPktControl>(mode, shared->controlMode);
  }
  DmaFlush(buffer);
}

}  // namespace

void SetFastClearMode(CIndirectCmdBuffer* buffer, BOOL on, BOOL compression) {
  CEngineStateOwner* owner = buffer->adapter->engineState;
  const uint32_t mode = CEngineStateOwner::kPlainDrawing | (on ? kFastCleared : 0) |
                        (compression && IsLaterChip(buffer->adapter->chipWord) ? kCompressed : 0);
  if (mode == owner->drawingMode) return;
  SendMode(buffer, mode);
  owner->drawingMode = mode;
}

void SetDepthClearMode(CIndirectCmdBuffer* buffer, BOOL force) {
  CEngineStateOwner* owner = buffer->adapter->engineState;
  const uint32_t mode = kClearMode | (owner->packsDepth ? 0 : kUncompressed);
  if (!force && !((mode ^ owner->depthClearMode) & kUncompressed)) return;
  SendMode(buffer, mode);
  owner->depthClearMode = mode;
}

void ClearDepthSurface(CIndirectCmdBuffer* buffer, uint32_t value) {
  constexpr uint32_t kClear = 8;
  CAdapter* adapter = buffer->adapter;
  CEngineStateOwner* owner = adapter->engineState;
  MiniportShared* shared = adapter->shared;
  const uint32_t mode = IsLaterChip(adapter->chipWord) && !owner->packsDepth ? kUncompressed : 0;
  buffer->rangeStartFlags = kRangeFramed;
  {
    PacketFrame frame(buffer, 8);
    if (owner->packsDepth) {
      const uint32_t serial = NextFenceSerial(shared);
      frame.Emit<kPktControl, kPktFenceTag, kPktFenceTag>(kControlDepthFlush, serial | kTagWriteBack, serial);
    }
    frame.Emit<kPktDepthClear, kPktControl, kPktControl>(value, kClear | mode, shared->controlMode);
  }
  DmaFlush(buffer);
  owner->depthClearMode = kClear | mode;
}
