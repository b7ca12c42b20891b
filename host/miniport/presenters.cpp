// Films whose frames the miniport draws: the driver has recorded how, and the miniport repeats it for each field that
// the video port has received, or at each blank where the film changes by itself.
#include <algorithm>

#include "host/board/drawn_pixels.h"
#include "host/miniport/inside.h"

namespace host {

namespace {

uint32_t Read(const uint32_t& word) { return __atomic_load_n(&word, __ATOMIC_ACQUIRE); }
void Write(uint32_t& word, uint32_t value) { __atomic_store_n(&word, value, __ATOMIC_RELEASE); }

// The lists for one kind of field have neighbouring numbers. One that stands alone serves both.
bool IsForField(const RegWriteListSet& set, uint32_t work, bool isOdd) {
  for (const uint32_t even : {kListDrawsFilm, kListCopiesField, kListDrawsField}) {
    if (work != even && work != even + 1) continue;
    if (work == even + isOdd) return true;
    return std::none_of(set.lists, set.lists + set.used, [&](auto& list) { return list.callerWord == even + isOdd; });
  }
  return true;
}

bool DrawsFilm(uint32_t work) {
  return work - kListDrawsFilm < 2 || work - kListDrawsField < 2;
}

}  // namespace

void Miniport::Inside::ServiceField(const CapturedField& field) {
  FrameTable& frames = shared->frameTable;
  const auto* frame = field.buffer < std::size(frames.frames) ? &frames.frames[field.buffer] : nullptr;
  const bool flips = frame && Read(frame->value) != kNoFrame;
  if (flips) Write(frames.current, field.buffer);
  for (uint32_t i = 0; i < std::size(shared->presenterRecords); ++i) {
    const PresenterRecord& record = shared->presenterRecords[i];
    if (!record.inUse || (record.mode != kPresenterRunsLists && record.mode != kPresenterRunsLists2)) continue;
    waitingFields[i] = {true, bool(field.number & 1), field.buffer, flips ? frame->address & ~kCaptureOddLines : 0};
    if (DrawField(i)) waitingFields[i].waits = false;
  }
  TellOfFrame();
}

// Overlays are drawn for at the blanks of the output that they lie over.
void Miniport::Inside::ServicePresenters(uint32_t pipe) {
  bool isHeard = false;
  for (uint32_t i = 0; i < std::size(shared->presenterRecords); ++i) {
    const PresenterRecord& record = shared->presenterRecords[i];
    WaitingField& field = waitingFields[i];
    if (!record.inUse || record.mode == kPresenterOff) field.waits = false;
    if (!record.inUse || record.flipTarget - kFlipTargetOverlays != pipe) continue;
    isHeard |= record.mode == kPresenterLooksUp || record.mode == kPresenterRunsLists4;
    if (record.mode == kPresenterRunsLists4) field = {true, !field.isOdd, CapturedField::kNoBuffer, 0};
    // What is being written again can't be shown whole any more.
    const uint32_t filling = board.Load(kCaptureStatus) >> kCaptureFillingShift & kCaptureFilling;
    if (field.waits && field.buffer == filling) field.waits = false;
    if (field.waits && DrawField(i)) field.waits = false;
  }
  if (isHeard) TellOfFrame();
}

void Miniport::Inside::TellOfFrame() {
  if (PEVENT event = __atomic_load_n(&shared->presenterEvent, __ATOMIC_ACQUIRE)) EngSetEvent(event);
}

// FALSE when that has to wait: somebody else has the engine, or the last field isn't on the screen yet.
bool Miniport::Inside::DrawField(uint32_t index) {
  PresenterRecord& record = shared->presenterRecords[index];
  const uint32_t unit = record.flipTarget - kFlipTargetOverlays;
  if (unit >= kOverlayUnits) return true;
  if (shared->exchange(&shared->hardwareAccess, 1) > 0) return false;
  FlipQueueState& queue = shared->flipQueues[kFlipQueueOverlays + unit];
  const uint32_t control = board.Load(PipeControl(OverlayPipe(unit)));
  const uint32_t shown = control >> kPipeShownShift & 3;
  const uint32_t requested = control >> PipeFieldShift(OverlayPipe(unit)) >> kPipeBufferShift & 3;
  const bool isFree = board.Load(kMmioDrainStatus) & kDrainStatusIdle && !Read(queue.count) && shown == requested;
  if (isFree) RunLists(record, waitingFields[index]);
  Write(shared->hardwareAccess, 0);
  return isFree;
}

void Miniport::Inside::RunLists(PresenterRecord& record, const WaitingField& field) {
  const RegWriteListSet& set = record.lists;
  const auto isMeant = [&](const RegWriteList& list) {
    return list.state == 1 && list.buffer && IsForField(set, list.callerWord, field.isOdd);
  };
  const auto* end = set.lists + std::min<size_t>(set.used, std::size(set.lists));
  if (record.hasFailed || record.bufferCount == 0 || record.current >= record.bufferCount) return;
  if (std::none_of(set.lists, end, [&](auto& list) { return isMeant(list) && DrawsFilm(list.callerWord); })) return;
  const uint32_t target = record.buffers[record.current];
  for (const RegWriteList* list = set.lists; list != end; ++list) {
    if (!isMeant(*list)) continue;
    const uint32_t work = list->callerWord;
    const bool readsFilm = work - kListDrawsFilm < 2 || work - kListCopiesField < 2;
    const bool drawsBuffer = work - kListCopiesField >= 2;
    uint32_t source = readsFilm ? field.address : work == kListAppliesGamma ? target : 0;
    for (uint32_t i = 0; i < std::min(list->count, RegWriteList::kRoom); ++i) {
      auto [offset, value] = list->buffer[i];
      if (source && offset == list->patchRegister1) {  // of the first texture: the others are tables
        value = source;
        source = 0;
      }
      if (drawsBuffer && offset == list->patchRegister2) value = target;
      board.Store(offset, value);
    }
    // For the next list to read, or a pipe to show.
    board.Store(PacketRegister(kPktControl), kOperationSynchronise7 | chip::kDeliverColours);
  }
  shared->engineMode = 0;  // the driver has to set everything anew
  record.current = (record.current + 1) % record.bufferCount;

  // As the driver would flip.
  const uint32_t index = kFlipQueueOverlays + record.flipTarget - kFlipTargetOverlays;
  FlipQueueState& queue = shared->flipQueues[index];
  queue.bufferCounter = (queue.bufferCounter + 1) % kPipeBuffers;
  if (queue.paired && queue.bufferCounter & 1) queue.bufferCounter = (queue.bufferCounter + 1) % kPipeBuffers;
  queue.entries[queue.writeIndex] = {queue.bufferCounter, target, 0, kFlipHandedOver};
  queue.previousAddress = queue.lastAddress;
  queue.lastAddress = target & ~31u;
  queue.writeIndex = (queue.writeIndex + 1) % std::size(queue.entries);
  Write(queue.count, queue.count + 1);
  ShowFlip(index);
}

}  // namespace host
