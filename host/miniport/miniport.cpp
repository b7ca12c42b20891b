/*
 * Answers the requests that a display driver sends down to its miniport, and keeps account of what
 * the driver borrows meanwhile. A call on a handle from Device() reaches DeviceControl, which
 * passes it to Control; that counts it, checks its buffers against the table of shapes, lets
 * Answer fill a zeroed reply, applies a change set by a test and only then copies the reply out.
 * Whatever is handed over goes through Lend and must come back through TakeBack, so that
 * LeftBehind can name what is still out. The lock books guards the loans, stored values,
 * parameters and counters, and is taken for short stretches only. The constructor fills the block
 * shared with the driver before it hooks itself to the board's interrupts.
 */
#include "host/miniport/miniport.h"

#include <algorithm>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "host/miniport/inside.h"
#include "platform/sizes.h"

namespace host {

namespace {

constexpr uint32_t kSystemMemoryBytes = 512u << 20;
constexpr uint32_t kAttachWord = 2, kAttachWithPages = 1;

// Control gives kWrongBuffer when the sizes or pointers don't fit the request, and kRefused when a
// test ordered a refusal or the answer itself failed.
enum RequestResult : DWORD { kDone = 0, kWrongBuffer = 87, kRefused = 31 };

// Cuts the pointer to 32 bits. Loans are compared by these numbers and LendMemory's callers turn
// them back into pointers, so memory must lie below 4 GB.
uint32_t AddressOf(const volatile void* memory) { return reinterpret_cast<uintptr_t>(memory); }

// Returns what the word held before. ServiceNotification calls it through shared->exchange to
// learn who held the gate at the moment it was taken, so reading and writing must stay one atomic
// step.
int32_t REGCALL Exchange(volatile uint32_t* word, uint32_t value) {
  return static_cast<int32_t>(__atomic_exchange_n(word, value, __ATOMIC_SEQ_CST));
}

void REGCALL Increment(volatile uint32_t* word) { __atomic_add_fetch(word, 1, __ATOMIC_SEQ_CST); }

// The cast holds because the handles given out by Device() point to the DEVICE_OBJECT part of a
// HeadDevice. That is also how the number of the head gets here, since the request itself doesn't
// carry it.
DWORD DDICALL DeviceControl(DEVICE_OBJECT* device, DWORD code, PVOID in, DWORD inBytes, PVOID out, DWORD outBytes,
                            DWORD* returned) {
  auto* head = static_cast<HeadDevice*>(device);
  return head->miniport->Control(head->head, code, in, inBytes, out, outBytes, returned);
}

// Null means that the code is not in the table; Control then stops the process instead of failing
// the request.
const RequestShape* FindShape(uint32_t code) {
  for (const RequestShape& shape : kRequestShapes) {
    if (shape.code == code) return &shape;
  }
  return nullptr;
}

// Sizes must match exactly unless the table says kAnySize. A null buffer passes only with a length
// of zero, so later copies needn't look at the pointer again.
bool Fits(uint32_t wanted, const void* buffer, uint32_t bytes) {
  return (wanted == kAnySize || wanted == bytes) && (buffer || !bytes);
}

const char* NameOf(Loan kind) {
  switch (kind) {
    case Loan::Attach:
      return "attach";
    case Loan::FrameBuffer:
      return "frame-buffer mapping";
    case Loan::Registers:
      return "register mapping";
    case Loan::ProcessView:
      return "video memory shared with a process";
    case Loan::AperturePages:
      return "aperture pages";
    case Loan::NonLocalRange:
      return "non-local range";
    case Loan::SystemPages:
      return "system pages";
    case Loan::HeapPages:
      return "heap pages";
    case Loan::KernelMemory:
      return "kernel memory";
  }
  return "";
}

// The longest name with the longest remark in use comes to about 110 characters. A much longer
// remark would be cut at 159 and lose its line end, so enlarge the buffer with it.
std::string Line(Loan kind, uint32_t address, uint32_t bytes, uint32_t mark, const char* remark = "") {
  char text[160];
  std::snprintf(text, sizeof text, "%s at 0x%08X, %u bytes, mark %u%s\n", NameOf(kind), address, bytes, mark, remark);
  return text;
}

}  // namespace

// What a parameter reads as while nobody has set it. GetParameter falls back on it, and
// kRequestGetParamEx answers from it alone, whatever was set.
uint32_t UsualParameter(uint32_t id) {
  switch (id) {
    case kParameterSingleUse:
      return 1;
    case kParameterPanMode:
      return 2;
    case kParameterOutputOrder:
      return 0x04030201;
    case kParameterGreyPalette:
      return 1;
    default:
      return 0;
  }
}

// Does not return. Callers count on that: Control uses the shape right after rejecting a null one.
void Reject(uint32_t request, const char* format, ...) {
  std::fprintf(stderr, "The miniport stops at request 0x%06X: ", request);
  va_list values;
  va_start(values, format);
  std::vfprintf(stderr, format, values);
  va_end(values);
  std::fputc('\n', stderr);
  std::abort();
}

// Memory from posix_memalign has to go back through free, not delete.
void FreeMemory::operator()(void* memory) const { std::free(memory); }

// The alignment must be a power of two and a multiple of the size of a pointer, or posix_memalign
// fails. Failure yields an empty Memory, which callers have to test.
Memory AllocateZeroed(uint32_t bytes, uint32_t alignment) {
  void* memory = nullptr;
  if (posix_memalign(&memory, alignment, bytes)) return {};
  std::memset(memory, 0, bytes);
  return Memory(memory);
}

BoardProfile PlainProfile(uint32_t heads, uint32_t chipWord) {
  BoardProfile profile;
  profile.board.chipWord = chipWord;
  profile.miniport.heads = heads;
  return profile;
}

// With engine pages the heap page requests are answered instead of refused, and AttachWord changes
// from 2 to 1.
BoardProfile EnginePagesProfile(uint32_t heads) {
  BoardProfile profile = PlainProfile(heads, 0x2001);
  profile.miniport.hasEnginePages = true;
  return profile;
}

// The capabilities cleared here are what FillShared shows to the driver in the shared block.
BoardProfile LocalRingsProfile(uint32_t heads) {
  BoardProfile profile = PlainProfile(heads, 0x0401);
  profile.miniport.capabilities = 0;
  return profile;
}

// ---- Start ---------------------------------------------------------------------------------------------------------

Miniport::Inside::Inside(Board& board, const MiniportSetup& setup)
    : board(board),
      setup(setup),
      outputs(std::clamp(setup.outputs, setup.heads, kOutputs)),
      adapter(AllocateZeroed(kAdapterBytes, 64)),
      sharedMemory(AllocateZeroed(sizeof(MiniportShared), kPageBytes)),
      gammaMemory(AllocateZeroed(sizeof(GammaBlock), kPageBytes)),
      shared(static_cast<MiniportShared*>(sharedMemory.get())),
      gamma(static_cast<GammaBlock*>(gammaMemory.get())) {
  // Every possible head is prepared, even those that the setup leaves out; Device() decides which
  // of them can be reached.
  for (uint32_t head = 0; head < kHeads; ++head) {
    devices[head].Control = DeviceControl;
    devices[head].miniport = this;
    devices[head].head = head;
  }
  // With a second head each gets its own part of video memory.
  if (setup.heads > 1) parameters = {{{kParameterIsPartitioned, 0}, 1}, {{kParameterPartitions, 0}, 2}};
  // Comes after the defaults for two heads so that the setup can override them. The values count
  // for head 0 only.
  for (auto [id, value] : setup.parameters) parameters[{id, 0}] = value;
  // Overlays are shown by the second pair of pipes.
  for (uint32_t unit = 0; unit < 2; ++unit) flipUnits[kFlipQueueOverlays + unit].drives[2 + unit] = true;
  OfferModes();
  FillShared();
  DescribeBoard();
  // Hooked up last: ServiceNotification calls shared->exchange, which is null until FillShared has
  // run.
  board.OnNotify([this] { ServiceNotification(); });
  board.OnStore([this] { TellEvent(kStore); });
  board.OnBlank([this](uint32_t pipe) { ServiceBlank(pipe); });
  board.OnField([this](const CapturedField& field) { ServiceField(field); });
}

// The callbacks hold a pointer to this object, so they are replaced by empty ones before its
// members go.
Miniport::Inside::~Inside() {
  board.OnBlank({});
  board.OnField({});
  board.OnNotify({});
  board.OnStore({});
}

// The block was allocated zeroed, so a field that isn't set here reads as 0.
void Miniport::Inside::FillShared() {
  const BoardSetup& facts = board.Setup();
  shared->size = sizeof(MiniportShared);
  shared->deviceAddress = AddressOf(shared);
  shared->statusArea = &shared->status;
  // The engine stores a tag 16 bytes behind the address that it was given, cut to 32.
  shared->statusWriteBack = AddressOf(&shared->status) + 32;
  shared->retireWordAddress = AddressOf(&shared->status.retired);
  // The last serial issued and the last one completed start out equal, so no fence is outstanding,
  // wherever in the ring the setup begins.
  shared->fenceSerial = shared->status.fenceTag = setup.fenceSerial;
  shared->retireSerial = shared->status.retired = setup.retireSerial;
  shared->boardLevel = 0x501;
  shared->chipWord = facts.chipWord;
  shared->boardFeatures = setup.features;
  shared->capabilities = setup.capabilities;
  shared->clockB = 200;
  shared->exchange = Exchange;
  shared->increment = Increment;
  shared->drainedValue = kDrainStatusIdle;
  shared->heapLocalBytes = facts.localBytes;
  shared->systemMemorySize[0] = kSystemMemoryBytes;
  shared->localMemorySize = facts.localBytes;
  shared->secondMemorySize = facts.secondBytes;
  for (PointerRecord& record : shared->pointerRecords) record.gamma = IdentityRamp();
  gammaRamps.fill(IdentityRamp());

  gamma->size = sizeof(GammaBlock);
  for (auto& ramps : gamma->ramps) {
    // Spreads 1024 steps over 16 bits: entry 1 is 64, entry 512 is 32768 and entry 1023 is 65472.
    for (uint32_t i = 0; i < 1024; ++i) ramps.red[i] = ramps.green[i] = ramps.blue[i] = i * 64;
  }
}

// ---- The way of a request ------------------------------------------------------------------------------------------

DWORD Miniport::Inside::Control(uint32_t head, DWORD code, const void* in, DWORD inBytes, void* out, DWORD outBytes,
                                DWORD* returned) {
  // Cleared before anything can fail, so a request that fails reports no bytes.
  if (returned) *returned = 0;
  // Comes before the checks, so requests with wrong buffers are counted too and can use up a
  // refusal.
  if (IsRefused(code)) return kRefused;
  const RequestShape* shape = FindShape(code);
  if (!shape) Reject(code, "there is no such request");
  if (!Fits(shape->inputBytes, in, inBytes) || !Fits(shape->outputBytes, out, outBytes)) return kWrongBuffer;

  // Lengths are rounded up to whole words: 6 bytes take 2 words, the spare bytes being 0. The
  // reply starts as zeros, so an answer sets only what differs. As both are copies, the driver may
  // pass one buffer for input and output.
  Request request{head, code, std::vector<uint32_t>((inBytes + 3) / 4), std::vector<uint32_t>((outBytes + 3) / 4)};
  if (inBytes) std::memcpy(request.input.data(), in, inBytes);
  bool succeeds = Answer(request);

  // The change is copied under the lock but called outside it, so that it may itself use methods
  // that take the lock, such as AlterReply.
  std::function<void(Reply&)> change;
  {
    std::lock_guard lock(books);
    if (auto found = replyChanges.find(code); found != replyChanges.end()) change = found->second;
  }
  auto* answered = reinterpret_cast<const uint8_t*>(request.output.data());
  std::vector<uint8_t> bytes(answered, answered + outBytes);
  if (change) {
    // Runs after a failed answer as well, since success is judged only further down.
    Reply reply{head, request.input.data(), bytes, succeeds};
    change(reply);
  }
  if (!succeeds) return kRefused;
  // A change may leave the reply with another length than the driver's buffer, so the copy keeps
  // to the shorter of the two. After a refusal the buffer stays untouched.
  if (outBytes) std::memcpy(out, bytes.data(), std::min<size_t>(outBytes, bytes.size()));
  if (returned) *returned = bytes.size();
  return kDone;
}

// Counts the request, then the calling thread's refusal down. With {3, kAnyRequest} the first two
// requests take the countdown to 2 and 1 and pass, the third takes it to 0 and is refused; from
// then on 0 means that nothing more is refused.
bool Miniport::Inside::IsRefused(uint32_t code) {
  std::lock_guard lock(books);
  ++requestCounts[code];
  // Under kAnyRequest these neither count nor fail, since a refused return would leave its loan
  // open. A refusal that names one of them by code still hits it. Detaching, unmapping video
  // memory and unsharing it aren't listed, so they count like the rest.
  constexpr uint32_t kReturns[] = {kRequestFreeMemory, kRequestFreeSysPages, kRequestFreeHeapPages,
                                   kRequestUnmapAperturePages, kRequestUnmapNonLocalRange};
  const bool isGivenBack = std::find(std::begin(kReturns), std::end(kReturns), code) != std::end(kReturns);
  Refusal& refusal = refusals[std::this_thread::get_id()];
  const bool isMeant = refusal.code == kAnyRequest ? !isGivenBack : refusal.code == code;
  if (!refusal.countdown || !isMeant || --refusal.countdown) return false;
  return refusal.hasCome = true;
}

// True means that the reply counts; false makes Control return kRefused. The lock isn't held here,
// so each case takes it through the methods that it calls.
bool Miniport::Inside::Answer(Request& request) {
  const std::vector<uint32_t>& in = request.input;
  std::vector<uint32_t>& out = request.output;
  switch (request.code) {
    case IOCTL_VIDEO_QUERY_NUM_AVAIL_MODES:
      // Three modes for each size, one per colour depth in ListModes. The factor here and in the
      // next case must follow that loop.
      request.Out<VIDEO_NUM_MODES>() = {ULONG(ListedModes(request.head).size() * 3), sizeof(VIDEO_MODE_INFORMATION)};
      return true;
    case IOCTL_VIDEO_QUERY_AVAIL_MODES:
      // ListModes writes without looking at the room left, so a buffer that is too short is turned
      // away here. Five sizes need room for 15 records.
      if (request.output.size() * 4 < ListedModes(request.head).size() * 3 * sizeof(VIDEO_MODE_INFORMATION))
        return false;
      ListModes(request.head, request.output);
      return true;
    case IOCTL_VIDEO_MAP_VIDEO_MEMORY: {
      uint32_t bytes = board.Setup().apertureBytes;
      // Each mapping adds a loan of its own, although the address is the same every time; a driver
      // that maps twice must unmap twice.
      Lend(Loan::FrameBuffer, AddressOf(board.Aperture()), bytes);
      request.Out<VIDEO_MEMORY_INFORMATION>() = {board.Aperture(), bytes, board.Aperture(), bytes};
      return true;
    }
    case IOCTL_VIDEO_UNMAP_VIDEO_MEMORY:
      return TakeBack(Loan::FrameBuffer, request.In());
    case IOCTL_VIDEO_QUERY_PUBLIC_ACCESS_RANGES:
      Lend(Loan::Registers, AddressOf(board.Registers()), kRegisterWindowBytes);
      request.Out<VIDEO_PUBLIC_ACCESS_RANGES>() = {FALSE, FALSE, board.Registers()};
      return true;
    case IOCTL_VIDEO_FREE_PUBLIC_ACCESS_RANGES:
      return TakeBack(Loan::Registers, request.In());
    case IOCTL_VIDEO_SHARE_VIDEO_MEMORY: {
      const auto& asked = request.In<VIDEO_SHARE_MEMORY>();
      uint32_t bytes = board.Setup().apertureBytes;
      // The offset is checked first so that the subtraction can't wrap, as a sum of offset and
      // size could. In an aperture of 0x1000 bytes, offset 0xF00 leaves 0x100, so a view of 0x200
      // is refused.
      if (asked.ViewOffset > bytes || asked.ViewSize > bytes - asked.ViewOffset) return false;
      uint8_t* view = board.Aperture() + asked.ViewOffset;
      // The process is the mark: the same view may be lent to several processes, and each has to
      // give back its own.
      Lend(Loan::ProcessView, AddressOf(view), asked.ViewSize, AddressOf(asked.ProcessHandle));
      request.Out<VIDEO_SHARE_MEMORY_INFORMATION>() = {asked.ViewOffset, asked.ViewSize, view};
      return true;
    }
    case IOCTL_VIDEO_UNSHARE_VIDEO_MEMORY: {
      const auto& asked = request.In<VIDEO_SHARE_MEMORY>();
      return TakeBack(Loan::ProcessView, AddressOf(asked.RequestedVirtualAddress), AddressOf(asked.ProcessHandle));
    }

    case kRequestQueryHead:
      request.Out<HeadReply>() = {request.head, request.head};
      return true;
    case kRequestAttach:
      return Attach(request);
    case kRequestDetach:
      // A wrong attach word fails before TakeBack is asked, so it leaves no complaint. The head is
      // the mark because all heads borrow the same adapter block.
      return request.In() == AttachWord() && TakeBack(Loan::Attach, AddressOf(adapter.get()), request.head);

    case kRequestAllocSysPages: {
      const auto& asked = request.In<SysPageBlock>();
      if (!asked.bytes || asked.bytes % kPageBytes || (asked.type != 1 && asked.type != 34)) return false;
      // The type serves as the mark, so the pages must be freed under the type they were allocated
      // with.
      uint32_t address = LendMemory(Loan::SystemPages, asked.bytes, kPageBytes, asked.type);
      if (!address) return false;
      request.Out<SysPageBlock>() = {reinterpret_cast<void*>(address), 0, address, 0, asked.bytes, asked.type};
      return true;
    }
    case kRequestFreeSysPages: {
      const auto& asked = request.In<SysPageBlock>();
      return TakeBack(Loan::SystemPages, AddressOf(asked.address), asked.type);
    }
    case kRequestAllocHeapPages: {
      // The numbers of the pages lie behind them.
      const uint32_t bytes = request.In(), pages = bytes / kPageBytes;
      // The limit of 1 << 30 keeps the sum with the page numbers from overflowing. LendMemory then
      // sets a tighter one: pages and numbers together may take 1 << 29 bytes.
      if (!setup.hasEnginePages || !bytes || bytes % kPageBytes || bytes > 1u << 30) return false;
      const uint32_t address = LendMemory(Loan::HeapPages, bytes + 4 * pages, kPageBytes);
      if (!address) return false;
      auto* frames = reinterpret_cast<uint32_t*>(address + bytes);
      // Pages that start at page number 100 are listed as 100, 101, 102 and so on. One loan covers
      // pages and list, so both vanish together when the handle, the address of the first page, is
      // freed.
      for (uint32_t i = 0; i < pages; ++i) frames[i] = address / kPageBytes + i;
      request.Out<HeapPagesReply>() = {address + bytes, bytes, address};
      return true;
    }
    case kRequestFreeHeapPages:
      return setup.hasEnginePages && TakeBack(Loan::HeapPages, request.input[1]);  // the handle
    case kRequestMapAperturePages: {
      const auto& asked = request.In<MapPagesRequest>();
      if (!asked.address || !asked.bytes) return false;
      // Nothing is mapped; the driver gets back the address it named. The loan belongs to the
      // calling process, so the unmapping must come from the same one.
      Lend(Loan::AperturePages, asked.address, asked.bytes, AddressOf(EngGetCurrentProcessId()));
      request.Out<MapPagesReply>() = {asked.address, asked.bytes};
      return true;
    }
    case kRequestUnmapAperturePages: {
      const auto& asked = request.In<MapPagesReply>();
      return TakeBack(Loan::AperturePages, asked.address,
                      AddressOf(EngGetCurrentProcessId()));  // only that process sees them
    }
    case kRequestAllocMemory:
      // An address of 0 means that nothing was lent, and the next line turns it into a refusal.
      request.Out() = LendMemory(Loan::KernelMemory, request.In(), 16);
      return request.Out() != 0;
    case kRequestFreeMemory:
      return TakeBack(Loan::KernelMemory, request.In());

    case kRequestMapNonLocalRange: {
      if (!in[0] || !in[2]) return false;
      // The engine sees system memory where the processor does.
      Lend(Loan::NonLocalRange, in[0], in[2], in[2]);
      out[0] = in[0];
      return true;
    }
    // The second word is the length, which was recorded as the mark; the range must be returned
    // with the address and length it was mapped with.
    case kRequestUnmapNonLocalRange:
      return TakeBack(Loan::NonLocalRange, in[0], in[1]);

    case kRequestReadValue:
      ReadValue(request.In<ValueReadRequest>(), request.Out<ValueReadReply>());
      return true;
    case kRequestWriteValue:
      WriteValue(request.In<ValueWriteRequest>());
      return true;
    case kRequestGetParam:
      request.Out() = GetParameter(request.input[0], request.input[1]);
      return true;
    // A default is what a board says to whom nobody has told otherwise.
    case kRequestGetParamEx:
      request.Out() = UsualParameter(request.In());
      return true;
    case kRequestSetParam:
      // Without a head in the request the value goes to head 0. The other heads don't inherit it:
      // GetParameter looks up the exact pair and otherwise gives the usual value.
      SetParameter(request.input[0], 0, request.input[1]);
      request.Out() = 1;
      return true;
    case kRequestSetHeadParam:
      SetParameter(request.input[0], request.input[1], request.input[2]);
      request.Out() = 1;
      return true;

    case kRequestBoardId:
      out[0] = 1;
      out[1] = ChipRevision(board.Setup().chipWord);
      return true;
    case kRequestPresenterMode: {
      const uint32_t index = request.In();
      // The mode is read from the shared record, so the driver must have written it there before
      // it asks. A wrong index or mode stops the process instead of failing the request.
      if (index >= std::size(shared->presenterRecords) || shared->presenterRecords[index].mode >= kPresenterModes)
        Reject(request.code, "presenter %u", index);
      return true;
    }
    case kRequestOverlayUnit:
      return AnswerOverlayUnit(request.In<OverlayUnitRequest>());

    case kRequestInterruptSource:
    case kRequestFlipUnits:
    case kRequestQueueInterrupt:
    case kRequestUnitInterrupt:
    case kRequestEventSource:
      return AnswerInterrupts(request);
    case kRequestWriteEvent:
      return FollowEvent(kStore, request.In<UserEventRequest>());
    case kRequestBlankEvent:
      // Only 1 names the second pipe; any other number is taken as the first.
      return FollowEvent(request.In<UserEventRequest>().which == 1 ? kBlankOfSecond : kBlankOfFirst,
                         request.In<UserEventRequest>());

    // Changes that a healthy board accepts as they come.
    case kRequest2320AC:
    case kRequest2320B0:
    case kRequest232118:
    case kRequestViewSizeCheck:
      out[0] = 1;
      return true;

    // Notices, and questions to which the answer is 0 or nothing.
    case kRequestAnnounce:
    case kRequestStartNotice:
    case kRequestReenableNotice:
    case kRequestPdevEnabled:
    case kRequestConfigModeInForce:
    case kRequestFenceNotifications:
    case kRequestCustomTimingCheck:
    case kRequestGetHeadDword:
    case kRequest2320A4:
    case kRequestMonitorCheck:
    case kRequest2320C8:
    case kRequest2320CC:
    case kRequest232128:
    case kRequestDisplayChange:
    case kRequestDisplaySize:
    case kRequestUtilityPassThrough:
    case kRequest23219C:
    case kRequestRawData:
    case kRequest232200:
    case kRequest232204:
    case kRequest232208:
    case kRequest23220C:
      // The reply still holds the zeros from Control, and they are the answer.
      return true;
    default:
      return AnswerDisplay(request);
  }
}

// Attach and the detaching request both compare with this word, so they stay in step.
uint32_t Miniport::Inside::AttachWord() const { return setup.hasEnginePages ? kAttachWithPages : kAttachWord; }

bool Miniport::Inside::Attach(Request& request) {
  const auto& asked = request.In<AttachRequest>();
  // The size must match exactly. A driver that sends 0 as its word accepts either kind and learns
  // the right one from the reply.
  if (asked.adapterBytes != kAdapterBytes || (asked.attachWord && asked.attachWord != AttachWord())) return false;
  {
    std::lock_guard lock(books);
    // Cleared for the first attach only; a second head that attaches later must find what the
    // first has written into the common block.
    if (!hasAttached) std::memset(adapter.get(), 0, kAdapterBytes);
    hasAttached = true;
  }
  Lend(Loan::Attach, AddressOf(adapter.get()), kAdapterBytes, request.head);
  request.Out<AttachReply>() = {AttachWord(), 0, adapter.get(), gamma, shared};
  return true;
}

// Sizes of several outputs only while the desktop is spread over them, or will be from the next mode on.
std::vector<OfferedMode> Miniport::Inside::ListedModes(uint32_t head) const {
  constexpr uint32_t kTypeWide = 11, kTypeGrid = 16;
  std::lock_guard lock(books);
  const auto& types = heads[head].storedTypes;
  // One such stored type on this head is enough to offer all sizes.
  const bool isSpread = std::any_of(types.begin(), types.end(), [](const HeadMemory::StoredType& stored) {
    return stored.state == 1 && (stored.type == kTypeWide || stored.type == kTypeGrid);
  });
  std::vector<OfferedMode> modes = offeredModes;
  // A size of 2 by 1 outputs is dropped, one of 1 by 1 stays. The work is done on a copy, so the
  // full offer is there again once the desktop is spread.
  if (!isSpread) std::erase_if(modes, [](const OfferedMode& mode) { return mode.columns * mode.rows > 1; });
  return modes;
}

// The output must have room for three records per size; Answer checks that beforehand.
void Miniport::Inside::ListModes(uint32_t head, std::vector<uint32_t>& output) const {
  auto* mode = reinterpret_cast<VIDEO_MODE_INFORMATION*>(output.data());
  ULONG index = 0;
  for (const OfferedMode& size : ListedModes(head)) {
    for (ULONG bits : {8u, 16u, 32u}) {
      *mode = {};
      mode->Length = sizeof *mode;
      // Runs on over sizes and depths: the second size at 16 bits has index 4.
      mode->ModeIndex = index++;
      mode->VisScreenWidth = mode->VideoMemoryBitmapWidth = size.width;
      mode->VisScreenHeight = mode->VideoMemoryBitmapHeight = size.height;
      // Bytes per line without padding: 1024 pixels at 32 bits give 4096.
      mode->ScreenStride = size.width * bits / 8;
      mode->NumberOfPlanes = 1;
      mode->BitsPerPlane = bits;
      mode->Frequency = size.refresh;
      mode->XMillimeter = 320;
      mode->YMillimeter = 240;
      mode->NumberRedBits = mode->NumberGreenBits = mode->NumberBlueBits = 8;
      mode->AttributeFlags = VIDEO_MODE_GRAPHICS | 1;  // colour
      if (bits == 16) mode->RedMask = 0xF800, mode->GreenMask = 0x07E0, mode->BlueMask = 0x001F;
      if (bits == 32) mode->RedMask = 0xFF0000, mode->GreenMask = 0x00FF00, mode->BlueMask = 0x0000FF;
      // Has to follow the usual 32-bit masks, as it replaces them with three fields of 10 bits.
      if (bits == 32 && setup.deepColour) {
        mode->RedMask = 0x3FF00000, mode->GreenMask = 0x000FFC00, mode->BlueMask = 0x000003FF;
        mode->NumberRedBits = mode->NumberGreenBits = mode->NumberBlueBits = 10;
      }
      ++mode;
    }
  }
}

// The blocks behind the addresses are the driver's own.
bool Miniport::Inside::AnswerOverlayUnit(const OverlayUnitRequest& asked) const {
  // The answer is at most two whole words; a length of 0 succeeds and writes nothing. Only a query
  // for exactly one word asks about doubling, while any other function or length gets hasOverlays
  // in each word.
  if (asked.answerBytes % 4 || asked.answerBytes > 8) return false;
  bool isUnitQuery = asked.function == kOverlayQuery && asked.answerBytes == 4;
  for (uint32_t i = 0; i < asked.answerBytes / 4; ++i)
    asked.answer[i] = isUnitQuery ? setup.doublesOverlays : setup.hasOverlays;
  return true;
}

// ---- Stored values and parameters ----------------------------------------------------------------------------------

namespace {

// All 192 characters belong to the key, including those behind the end of the name. Two requests
// meet only if that rest is equal too, so whoever builds a name should start from zeros.
Miniport::Inside::ValueKey KeyOf(const char (&name)[192], uint32_t selector1, uint32_t selector2) {
  Miniport::Inside::ValueKey key{{}, selector1, selector2};
  std::copy(std::begin(name), std::end(name), key.name.begin());
  return key;
}

}  // namespace

// Sets the status only when the value is missing and otherwise leaves it alone, so the reply has
// to come in zeroed.
void Miniport::Inside::ReadValue(const ValueReadRequest& asked, ValueReadReply& reply) const {
  std::lock_guard lock(books);
  auto found = values.find(KeyOf(asked.key, asked.selector1, asked.selector2));
  if (found == values.end()) {
    reply.status = 1;
    return;
  }
  // A longer value is cut without notice: 10 stored bytes read with a maximum of 4 give the first
  // 4.
  reply.bytes = std::min<uint32_t>({uint32_t(found->second.size()), asked.maximumBytes, sizeof reply.data});
  std::copy_n(found->second.begin(), reply.bytes, reply.data);
}

void Miniport::Inside::WriteValue(const ValueWriteRequest& asked) {
  uint32_t bytes = std::min<uint32_t>(asked.bytes, sizeof asked.data);
  std::lock_guard lock(books);
  // Replaces the old value whole, so a shorter one leaves no tail of it behind.
  values[KeyOf(asked.key, asked.selector1, asked.selector2)].assign(asked.data, asked.data + bytes);
}

// An option that was never set reads as 0, because the reply starts zeroed and ReadValue then adds
// no data. For the same reason a value of fewer than 4 bytes is filled up with zeros.
uint32_t Miniport::Inside::ReadOption(const char* key) const {
  ValueReadRequest request = {{}, kOptionSelector1, kOptionSelector2, sizeof(uint32_t)};
  // strncpy fills the rest of the field with zeros, which the comparison of whole keys needs; the
  // last byte remains 0 from the line above.
  std::strncpy(request.key, key, sizeof request.key - 1);
  ValueReadReply reply = {};
  ReadValue(request, reply);
  uint32_t value;
  std::memcpy(&value, reply.data, sizeof value);
  return value;
}

uint32_t Miniport::Inside::GetParameter(uint32_t id, uint32_t head) const {
  std::lock_guard lock(books);
  auto found = parameters.find({id, head});
  return found == parameters.end() ? UsualParameter(id) : found->second;
}

void Miniport::Inside::SetParameter(uint32_t id, uint32_t head, uint32_t value) {
  std::lock_guard lock(books);
  parameters[{id, head}] = value;
}

// ---- What the driver holds -----------------------------------------------------------------------------------------

uint32_t Miniport::Inside::Lend(Loan kind, uint32_t address, uint32_t bytes, uint32_t mark, Memory memory) {
  std::lock_guard lock(books);
  // The record owns the memory, if any was passed, and frees it when it is erased. For mere
  // addresses it stays empty and the loan is only an entry in the books.
  loans.push_back({kind, address, bytes, mark, std::move(memory)});
  return address;
}

// Returns 0 when the size is over 512 MB or the allocation fails; no loan is recorded then.
uint32_t Miniport::Inside::LendMemory(Loan kind, uint32_t bytes, uint32_t alignment, uint32_t mark) {
  constexpr uint32_t kLargest = 1u << 29;
  if (bytes > kLargest) return 0;
  Memory memory = AllocateZeroed(bytes, alignment);
  // Taken before the memory moves into the loan, after which the local pointer is empty.
  uint32_t address = AddressOf(memory.get());
  return address ? Lend(kind, address, bytes, mark, std::move(memory)) : 0;
}

// Kind, address and mark must all match, and one call closes one loan. Erasing the record also
// frees memory that it owns, so the address is dead afterwards.
bool Miniport::Inside::TakeBack(Loan kind, uint32_t address, uint32_t mark) {
  std::lock_guard lock(books);
  auto found = std::find_if(loans.begin(), loans.end(), [&](const LoanRecord& loan) {
    return loan.kind == kind && loan.address == address && loan.mark == mark;
  });
  if (found == loans.end()) {
    // A return that matches no loan, such as a second one, is kept for LeftBehind besides being
    // refused.
    complaints += Line(kind, address, 0, mark, ": given back, but not lent");
    return false;
  }
  loans.erase(found);
  return true;
}

// ---- For tests -----------------------------------------------------------------------------------------------------

Miniport::Miniport(Board& board, const MiniportSetup& setup) : inside_(std::make_unique<Inside>(board, setup)) {}
// Stands here because the unique_ptr needs the complete type Inside to delete it.
Miniport::~Miniport() = default;

HANDLE Miniport::Device(uint32_t head) const {
  // Null for heads beyond the setup. The cast to the base matters: a HANDLE has lost its type, and
  // DeviceControl receives it as a DEVICE_OBJECT.
  return head < std::min(inside_->setup.heads, kHeads) ? static_cast<DEVICE_OBJECT*>(&inside_->devices[head]) : nullptr;
}
MiniportShared& Miniport::Shared() const { return *inside_->shared; }
GammaBlock& Miniport::Gamma() const { return *inside_->gamma; }
void* Miniport::Adapter() const { return inside_->adapter.get(); }

std::array<VIDEO_CLUTDATA, 256> Miniport::Palette(uint32_t head) const {
  std::lock_guard lock(inside_->books);
  // An unknown head throws here. The palette is copied under the lock, so a later change doesn't
  // reach the caller.
  return inside_->heads.at(head).palette;
}

uint32_t Miniport::Parameter(uint32_t id, uint32_t head) const { return inside_->GetParameter(id, head); }
// Mind the order: value before head here, head before value inside.
void Miniport::SetParameter(uint32_t id, uint32_t value, uint32_t head) { inside_->SetParameter(id, head, value); }
void Miniport::SetOption(const std::string& key, uint32_t value) {
  // Starts zeroed, so the key has a clean tail and matches the one that ReadOption builds. At most
  // 191 characters are copied, which leaves a final 0.
  ValueWriteRequest request{};
  key.copy(request.key, sizeof request.key - 1);
  request.selector1 = kOptionSelector1;
  request.selector2 = kOptionSelector2;
  request.bytes = sizeof value;
  std::memcpy(request.data, &value, sizeof value);
  inside_->WriteValue(request);
}

// Refuses the k-th matching request from now on, counted for the calling thread alone. A new order
// replaces the former one along with its mark that the refusal has come; k = 0 cancels it.
void Miniport::RefuseRequest(uint32_t k, uint32_t code) {
  std::lock_guard lock(inside_->books);
  inside_->refusals[std::this_thread::get_id()] = {k, code};
}
// Must be asked on the thread that gave the order, as each thread has its own record.
bool Miniport::HasRefused() const {
  std::lock_guard lock(inside_->books);
  return inside_->refusals[std::this_thread::get_id()].hasCome;
}
// An empty function removes the change for that code; a new one takes the place of the old.
void Miniport::AlterReply(uint32_t code, std::function<void(Reply&)> change) {
  std::lock_guard lock(inside_->books);
  if (change) {
    inside_->replyChanges[code] = std::move(change);
  } else {
    inside_->replyChanges.erase(code);
  }
}

// Includes requests that were refused or had wrong buffers, because IsRefused counts before
// anything is checked.
uint32_t Miniport::Requests(uint32_t code) const {
  std::lock_guard lock(inside_->books);
  uint32_t sum = 0;
  for (auto [each, count] : inside_->requestCounts) {
    if (code == kAnyRequest || code == each) sum += count;
  }
  return sum;
}
void Miniport::ForgetRequests() {
  std::lock_guard lock(inside_->books);
  inside_->requestCounts.clear();
}

// Wrong returns come first, then the loans still open. An empty text means that whatever was lent
// came back, and nothing else did.
std::string Miniport::LeftBehind() const {
  std::lock_guard lock(inside_->books);
  std::string text = inside_->complaints;
  for (const LoanRecord& loan : inside_->loans) text += Line(loan.kind, loan.address, loan.bytes, loan.mark);
  return text;
}

}  // namespace host
