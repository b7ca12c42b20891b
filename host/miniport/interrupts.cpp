// What the miniport does when the board interrupts: requests that wait for the engine, kicks that the driver held back,
// flips at the vertical blank.
#include <algorithm>
#include <cstring>
#include <map>
#include <utility>

#include "host/miniport/inside.h"

namespace host {

namespace {

constexpr uint32_t kGateFree = 0, kGateKickWanted = 2;

uint32_t Read(const uint32_t& word) { return __atomic_load_n(&word, __ATOMIC_ACQUIRE); }
void Write(uint32_t& word, uint32_t value) { __atomic_store_n(&word, value, __ATOMIC_RELEASE); }
void Decrement(uint32_t& word) { __atomic_sub_fetch(&word, 1, __ATOMIC_ACQ_REL); }

// Code by which interrupt requests name a pipe.
uint32_t CodeOfPipe(uint32_t pipe) { return pipe == 3 ? 2 : pipe & 1; }

}  // namespace

// ---- Notifications of the engine -----------------------------------------------------------------------------------

void Miniport::Inside::ServiceNotification() {
  CarryOutRequests();
  if (!shared->multiprocessor) {
    Decrement(shared->pendingNotifications);
    ReleaseHeldKick();
    return;
  }
  // While the driver holds the gate, it does the rest itself when it lets go.
  switch (shared->exchange(&shared->gateWord, kGateKickWanted)) {
    case kGateFree:
      Decrement(shared->pendingNotifications);
      ReleaseHeldKick();
      Write(shared->gateWord, kGateFree);
      break;
    case kGateKickWanted:
      Decrement(shared->pendingNotifications);
      break;  // it owes one kick already
  }
}

void Miniport::Inside::CarryOutRequests() {
  CFenceRequestQueue& queue = shared->fenceRequests;
  while (Read(queue.count)) {
    const auto& entry = queue.entries[queue.readIndex];
    if (!IsFencePassed(entry.serial)) return;
    // Both kinds of record start alike.
    auto* request = static_cast<FlipRequest*>(entry.record);
    if (request->type == kFenceRequestFlip) {
      PassFlip(*request);
    } else {
      mirrorAddress = static_cast<MirrorRequest*>(entry.record)->address;
    }
    Write(request->flags, request->flags | kFenceRequestFree);
    queue.readIndex = (queue.readIndex + 1) % std::size(queue.entries);
    Decrement(queue.count);
  }
}

// Serials run in a ring; this one was passed when the engine stands between it and the last one issued.
bool Miniport::Inside::IsFencePassed(uint32_t serial) const {
  uint32_t completed = Read(shared->status.fenceTag) & ~7u;
  uint32_t issued = Read(shared->fenceSerial);
  return ((completed >= serial) ^ (issued >= completed) ^ (issued >= serial)) == 1;
}

void Miniport::Inside::ReleaseHeldKick() {
  uint32_t end = Read(shared->ringEnd);
  const bool isLocal = (end & 3) == kMemoryVideo;  // the driver can't run that one
  if (end != board.Load(kMmioRingEnd) && (isLocal || !IsRingRunByDriver())) board.Store(kMmioRingEnd, end);
}

// A debugging option makes the driver execute its ring itself; the board then never learns of ring ends.
bool Miniport::Inside::IsRingRunByDriver() const {
  constexpr uint32_t kRunByDriver = 1u << 2;
  return ReadOption("System.BmDebugFlags") & kRunByDriver;
}

// ---- Flips ---------------------------------------------------------------------------------------------------------

// The engine has drawn the oldest flip that nobody has passed yet.
void Miniport::Inside::PassFlip(const FlipRequest& request) {
  uint32_t index =
      request.target < kFlipTargetOverlays ? request.target : request.target - kFlipTargetOverlays + kFlipQueueOverlays;
  if (index >= kFlipQueues) return;
  FlipQueueState& queue = shared->flipQueues[index];
  if (!(request.mask & queue.acceptMask)) return;
  uint32_t position = queue.readIndex;
  while (position != queue.writeIndex && queue.entries[position].status != kFlipQueued) {
    position = (position + 1) % std::size(queue.entries);
  }
  if (position == queue.writeIndex) return;
  if (queue.armed) {
    Write(queue.entries[position].status, kFlipHandedOver);
    return;
  }
  // Flips that still wait for their blank are older and must not come after it.
  uint32_t next = (position + 1) % std::size(queue.entries);
  while (queue.readIndex != next) ShowFlip(index);
}

void Miniport::Inside::ShowFlip(uint32_t index) {
  FlipQueueState& queue = shared->flipQueues[index];
  FlipEntry& entry = queue.entries[queue.readIndex];
  FlipUnits units;
  {
    std::lock_guard lock(books);
    units = flipUnits[index];
  }
  uint32_t buffer = entry.buffer % 4;
  for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe) {
    if (!units.drives[pipe]) continue;
    uint32_t address = units.offsets[pipe] + entry.address;
    board.Store(PipeStartAddress(pipe, buffer), address);
    if (queue.paired) board.Store(PipeStartAddress(pipe, (buffer + 1) % 4), address ^ 4);  // the other field

    uint32_t shift = PipeFieldShift(pipe);
    uint32_t control = board.Load(PipeControl(pipe)) & ~((kPipeBuffer | kPipeImmediate) << shift);
    control |= buffer << kPipeBufferShift << shift;
    if (entry.immediate || queue.immediateMode == 1) control |= kPipeImmediate << shift;
    if (pipe >= 2) control = queue.paired ? control | kPipePaired << shift : control & ~(kPipePaired << shift);
    board.Store(PipeControl(pipe), control);
  }
  queue.readIndex = (queue.readIndex + 1) % std::size(queue.entries);
  Decrement(queue.count);
  queue.blanks = 0;
  Write(entry.status, kFlipDone);
}

// ---- Events of programs ---------------------------------------------------------------------------------------------

// Whose process ends takes its event along.
static std::mutex followedLock;
static std::map<PVOID, std::pair<Miniport::Inside*, uint32_t>> followed;

BOOL DDICALL Miniport::Inside::ForgetEvent(DRIVEROBJ* mapping) {
  std::lock_guard guard(followedLock);
  const auto found = followed.find(mapping->pvObj);
  if (found == followed.end()) return TRUE;
  const auto [miniport, kind] = found->second;
  followed.erase(found);
  std::lock_guard lock(miniport->books);
  miniport->userEvents[kind] = {};
  return TRUE;
}

bool Miniport::Inside::FollowEvent(uint32_t kind, const UserEventRequest& asked) {
  UserEvent before;
  {
    std::lock_guard guard(followedLock);
    std::lock_guard lock(books);
    before = std::exchange(userEvents[kind], {});
    followed.erase(before.event);
  }
  if (before.mapping) EngUnmapEvent(before.mapping);
  // A program that wants none names none.
  UserEvent next = {};
  if (!asked.enable || !(next.mapping = EngMapEvent(nullptr, asked.event, &next.event, ForgetEvent, nullptr)))
    return true;
  std::lock_guard guard(followedLock);
  std::lock_guard lock(books);
  followed[next.event] = {this, kind};
  userEvents[kind] = next;
  return true;
}

void Miniport::Inside::TellEvent(uint32_t kind) {
  std::lock_guard lock(books);
  if (userEvents[kind].event) EngSetEvent(userEvents[kind].event);
}

// ---- Vertical blank ------------------------------------------------------------------------------------------------

void Miniport::Inside::ShowAtOnce(uint32_t pipe, uint32_t address) {
  const uint32_t control = board.Load(PipeControl(pipe));
  const uint32_t buffer = control >> PipeFieldShift(pipe) >> kPipeBufferShift & 3;
  board.Store(PipeStartAddress(pipe, buffer), address);
  board.Store(PipeControl(pipe), control | kPipeImmediate << PipeFieldShift(pipe));
  board.Store(PipeControl(pipe), control);
}

void Miniport::Inside::ShowFilmFor(bool isSecondEye, uint32_t overlay) {
  uint32_t address;
  {
    std::lock_guard lock(books);
    address = eyeFilms[overlay][isSecondEye];
  }
  if (address && board.Display().IsOverlay(OverlayPipe(overlay))) ShowAtOnce(OverlayPipe(overlay), address);
}

void Miniport::Inside::ServiceBlank(uint32_t pipe) {
  std::set<std::array<uint32_t, 2>> sources;
  std::array<FlipUnits, kFlipQueues> units;
  {
    std::lock_guard lock(books);
    sources = interruptSources;
    units = flipUnits;
  }
  if (sources.contains({kInterruptBlankCounter, pipe & 1})) {
    uint32_t& counter = shared->vblankCounters[pipe & 1];
    Write(counter, counter + 1);
  }
  if (sources.contains({kInterruptMirror, CodeOfPipe(pipe)})) {
    if (++shared->mirrorFrames[0] == 0) ++shared->mirrorFrames[1];
    if (uint32_t address = mirrorAddress.exchange(kNoAddress); address != kNoAddress) {
      ShowAtOnce(pipe, address);
      Write(shared->mirrorFlipStatus, 0);
    }
  }
  if (ScalerObject* scaler = shared->activeScaler; scaler && sources.contains({kInterruptScaler, pipe})) {
    ++scaler->blanks;
  }
  if (pipe < 2) TellEvent(pipe ? kBlankOfSecond : kBlankOfFirst);
  MoveView(pipe);
  if (pipe < kOverlayUnits) ShowFilmFor(board.Load(PipeControl(OverlayPipe(pipe))) & kPipeBlankToggle, pipe);
  CheckPresenters();
  for (uint32_t index = 0; index < kFlipQueues; ++index) {
    // With several pipes the first one beats the time; that of an overlay is the one below it.
    const auto& drives = units[index].drives;
    uint32_t first = std::find(drives.begin(), drives.end(), true) - drives.begin();
    if (index >= kFlipQueueOverlays && board.Display().IsOverlay(first)) first -= OverlayPipe(0);
    if (!units[index].interrupts || first != pipe) continue;
    FlipQueueState& queue = shared->flipQueues[index];
    if (++queue.blanks < queue.interval) continue;
    if (queue.readIndex != queue.writeIndex && queue.entries[queue.readIndex].status == kFlipHandedOver)
      ShowFlip(index);
  }
  ServicePresenters(pipe);
}

// A film that is drawn anew at each blank needs something to be drawn into. Between two requests of the driver it may
// lack that for a moment.
void Miniport::Inside::CheckPresenters() {
  constexpr uint32_t kMoment = 100;  // blanks
  for (uint32_t i = 0; i < std::size(shared->presenterRecords); ++i) {
    const PresenterRecord& record = shared->presenterRecords[i];
    const bool lacksBuffers = IsPresenterActive(record.mode) && (!record.inUse || record.bufferCount == 0);
    blanksWithoutBuffers[i] = lacksBuffers ? blanksWithoutBuffers[i] + 1 : 0;
    if (blanksWithoutBuffers[i] > kMoment)
      Reject(kRequestPresenterMode, "presenter %u is in mode %u without buffers", i, record.mode);
  }
}

// ---- Requests ------------------------------------------------------------------------------------------------------

bool Miniport::Inside::AnswerInterrupts(Request& request) {
  switch (request.code) {
    case kRequestInterruptSource: {
      const auto& asked = request.In<InterruptSourceRequest>();
      std::lock_guard lock(books);
      if (asked.enable) {
        interruptSources.insert({asked.source, asked.which});
      } else {
        interruptSources.erase({asked.source, asked.which});
      }
      return true;
    }
    case kRequestFlipUnits: {
      const auto& asked = request.In<FlipUnitsRequest>();
      if (asked.queue >= kFlipQueueOverlays) return false;
      FlipUnits units = {};
      // The pipes of one head show neighbouring parts of a surface; the first one shows its start.
      uint32_t start = 0;
      bool isFirst = true;
      for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe) {
        if (!asked.drivesPipe[pipe]) continue;
        uint32_t address = board.Load(PipeStartAddress(pipe, 0));
        if (isFirst) start = address;
        isFirst = false;
        units.drives[pipe] = true;
        units.offsets[pipe] = address > start ? address - start : 0;
      }
      std::lock_guard lock(books);
      flipUnits[asked.queue] = units;
      return true;
    }
    case kRequestQueueInterrupt:
    case kRequestUnitInterrupt: {
      const auto& asked = request.In<FlipInterruptRequest>();
      bool isOverlay = request.code == kRequestUnitInterrupt;
      uint32_t queue = isOverlay ? kFlipQueueOverlays + asked.which : asked.which;
      if (queue >= (isOverlay ? kFlipQueues : kFlipQueueOverlays)) return false;
      std::lock_guard lock(books);
      flipUnits[queue].interrupts = asked.enable;
      return true;
    }
    case kRequestEventSource: {
      constexpr uint32_t kFilms = 128;  // one for each eye
      const std::vector<uint32_t>& words = request.input;
      for (uint32_t overlay = 0; overlay < kOverlayUnits && words[0] == kFilms; ++overlay) {
        ShowFilmFor(false, overlay);
        std::lock_guard lock(books);
        if (flipUnits[words[1]].drives[overlay]) eyeFilms[overlay] = {words[3], words[4]};
      }
      return true;
    }
    default:
      return false;
  }
}

}  // namespace host
