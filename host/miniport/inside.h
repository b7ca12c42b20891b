// The miniport's insides, shared by its source files.
#pragma once

#include <array>
#include <atomic>
#include <cassert>
#include <mutex>
#include <optional>
#include <set>
#include <thread>

#include "host/miniport/miniport.h"

namespace host {

inline constexpr uint32_t kHeads = 2;
inline constexpr uint32_t kTelevision = 1;  // output that may be one

struct FreeMemory {
  void operator()(void* memory) const;
};
using Memory = std::unique_ptr<void, FreeMemory>;
Memory AllocateZeroed(uint32_t bytes, uint32_t alignment);

// Ends the program: the driver asks for something that makes no sense, and no answer would show it.
[[noreturn]] void Reject(uint32_t request, const char* format, ...) __attribute__((format(printf, 2, 3)));

// What a board parameter is until somebody sets it.
uint32_t UsualParameter(uint32_t id);

inline GammaRamp256 IdentityRamp() {
  GammaRamp256 ramp;
  for (uint32_t i = 0; i < 256; ++i) ramp.red[i] = ramp.green[i] = ramp.blue[i] = i * 257;
  return ramp;
}

struct ModeSize {
  uint32_t width, height, bitsPerPixel;
};
// A mode of the list: what one output can show, or a desktop over a grid of them.
struct OfferedMode {
  uint32_t width, height, refresh;
  uint32_t columns, rows;
};

// One request with private copies of its buffers: what comes in is as long as the sender said, what goes out is zeroed.
struct Request {
  uint32_t head;
  uint32_t code;
  std::vector<uint32_t> input;
  std::vector<uint32_t> output;

  template <typename T = uint32_t>
  const T& In() const {
    assert(sizeof(T) <= input.size() * 4);
    return *reinterpret_cast<const T*>(input.data());
  }
  template <typename T = uint32_t>
  T& Out() {
    assert(sizeof(T) <= output.size() * 4);
    return *reinterpret_cast<T*>(output.data());
  }
};

// What the driver can hold of the miniport.
enum class Loan {
  Attach,
  FrameBuffer,
  Registers,
  ProcessView,
  AperturePages,
  NonLocalRange,
  SystemPages,
  HeapPages,
  KernelMemory,
};

struct LoanRecord {
  Loan kind;
  uint32_t address;
  uint32_t bytes;
  uint32_t mark;  // what has to come back with the address: page type, size, process, head
  Memory memory;  // when it was allocated for this loan
};

// What the miniport remembers for one head beside its record in the shared block.
struct HeadMemory {
  ModeSize lastAsked = {};
  std::optional<ConfigBlock> config;  // in force, or sent for the next mode set
  std::array<VIDEO_CLUTDATA, 256> palette = {};
  struct StoredType {
    uint32_t type, state;
  };
  std::vector<StoredType> storedTypes;
  std::optional<TimingRecord> timing;  // that a utility has put in place of the mode's own
  std::vector<std::array<uint32_t, 6>> monitorTimings;  // as a utility knows them
  std::map<std::array<uint32_t, 3>, OfferTimingReply> offeredTimings;  // by the mode that they are for
};

// What utilities have told the miniport about an output.
struct OutputMemory {
  std::optional<std::array<uint32_t, 3>> preferred;  // width, height, refresh
  std::optional<ListedMode> chosen;
};

// The display pipes that show a flip queue's surfaces.
struct FlipUnits {
  std::array<bool, kDisplayPipes> drives;
  std::array<uint32_t, kDisplayPipes> offsets;  // of each pipe's picture in the surface
  bool interrupts;                              // armed flips are shown at the blank
};

struct HeadDevice : DEVICE_OBJECT {
  Miniport::Inside* miniport;
  uint32_t head;
};

struct Miniport::Inside {
  Inside(Board& board, const MiniportSetup& setup);
  ~Inside();

  DWORD Control(uint32_t head, DWORD code, const void* in, DWORD inBytes, void* out, DWORD outBytes, DWORD* returned);
  bool IsRefused(uint32_t code);
  bool Answer(Request& request);

  // Requests about displays.
  bool AnswerDisplay(Request& request);
  void OfferModes();
  ModeSize TelevisionMode() const;
  std::vector<uint8_t> RatesOf(const ModeSize& size) const;
  bool ConfigOfKey(uint32_t head, uint32_t key, ConfigBlock& config) const;
  const ShownSurface& ShownOn(uint32_t head) const {
    return head && setup.secondShown ? *setup.secondShown : setup.shown;
  }
  // Films beside the desktop aren't turned with it.
  ShownSurface ShownIn(uint32_t head, const ModeRecord& mode) const {
    return mode.kind == kModeMirror ? ShownSurface() : ShownOn(head);
  }
  bool MakeMode(uint32_t head, const ConfigBlock& config, const ModeSize& size, ModeRecord& mode) const;
  std::vector<ModeRecord> ModesOf(uint32_t head, const ConfigBlock& config) const;
  uint32_t PlanAddress(uint32_t head) const;
  void ConfigureMode(uint32_t head, const ApplyConfigRequest& asked, ApplyConfigReply& reply);
  void ValidateMode(uint32_t head, const ValidateConfigRequest& asked, ValidateConfigReply& reply) const;
  void PlanSurfaces(uint32_t head, const SurfacePlanRequest& asked, SurfacePlanReply& reply) const;
  void CheckSurfaces(const ProgramHeadRequest& asked) const;
  void ProgramHead(uint32_t head, const ProgramHeadRequest& asked, ApplyConfigReply& reply);
  void ShowOnOutput(uint32_t head, uint32_t output, const ProgramHeadRequest& asked, const OutputTable& table);
  void StopOutput(uint32_t output, uint32_t pipe);
  void StopHead(uint32_t head);
  bool SetZoom(uint32_t head, uint32_t zoom);
  void MoveView(uint32_t pipe);
  void StoreType(uint32_t head, uint32_t index, uint32_t type, uint32_t state);
  void LoadPalette(uint32_t head);
  void LoadRamp(uint32_t pipe, const GammaRamp256& ramp);
  bool SetGamma(const SetGammaRequest& asked);

  // What outputs and their monitors say.
  bool AnswerOutputs(Request& request);
  void DescribeBoard();
  void TellTiming(uint32_t output, const DisplayMode& mode);
  void DescribeOutput(uint32_t output, OutputInformation& information) const;
  void DescribeFeatures(AdapterStatus& status) const;
  bool ModeOfOutput(uint32_t output, ListedMode& mode) const;
  void ListModesOf(uint32_t output, ModeListReply& reply) const;
  bool HasMonitor(uint32_t output) const;

  // Events of OpenGL programs: of the blanks of each head, and of the engine's stores.
  enum UserEventKind : uint32_t { kBlankOfFirst, kBlankOfSecond, kStore, kUserEvents };
  bool FollowEvent(uint32_t kind, const UserEventRequest& asked);
  void TellEvent(uint32_t kind);
  static BOOL DDICALL ForgetEvent(DRIVEROBJ* mapping);

  // The interrupt side. Runs inside the board, on whatever thread lets it run.
  bool AnswerInterrupts(Request& request);
  void ServiceNotification();
  void CarryOutRequests();
  bool IsFencePassed(uint32_t serial) const;
  void ReleaseHeldKick();
  void PassFlip(const FlipRequest& request);
  void ShowFlip(uint32_t queue);
  void ShowAtOnce(uint32_t pipe, uint32_t address);
  void ShowFilmFor(bool isSecondEye, uint32_t overlay);
  void ServiceBlank(uint32_t pipe);
  void CheckPresenters();
  void ServiceField(const CapturedField& field);
  void ServicePresenters(uint32_t pipe);
  void TellOfFrame();
  bool DrawField(uint32_t presenter);
  struct WaitingField {
    bool waits, isOdd;
    uint32_t buffer;   // of the capture unit
    uint32_t address;  // 0: the film's own
  };
  void RunLists(PresenterRecord& record, const WaitingField& field);
  bool IsRingRunByDriver() const;

  void FillShared();
  uint32_t AttachWord() const;
  bool Attach(Request& request);
  bool AnswerOverlayUnit(const OverlayUnitRequest& asked) const;
  std::vector<OfferedMode> ListedModes(uint32_t head) const;
  void ListModes(uint32_t head, std::vector<uint32_t>& output) const;
  void ReadValue(const ValueReadRequest& asked, ValueReadReply& reply) const;
  void WriteValue(const ValueWriteRequest& asked);
  uint32_t ReadOption(const char* key) const;
  uint32_t GetParameter(uint32_t id, uint32_t head) const;
  void SetParameter(uint32_t id, uint32_t head, uint32_t value);

  uint32_t Lend(Loan kind, uint32_t address, uint32_t bytes, uint32_t mark = 0, Memory memory = {});
  uint32_t LendMemory(Loan kind, uint32_t bytes, uint32_t alignment, uint32_t mark = 0);
  bool TakeBack(Loan kind, uint32_t address, uint32_t mark = 0);

  Board& board;
  const MiniportSetup setup;
  const uint32_t outputs;  // attached
  std::vector<DisplayMode> monitorModes;
  std::vector<OfferedMode> offeredModes;
  std::array<HeadDevice, kHeads> devices;

  Memory adapter;
  Memory sharedMemory;
  Memory gammaMemory;
  MiniportShared* shared;
  GammaBlock* gamma;

  static constexpr uint32_t kNoAddress = 0xFFFFFFFF;
  std::atomic<uint32_t> mirrorAddress = kNoAddress;  // of the frame that the mirror output shows at its next blank

  std::array<WaitingField, 4> waitingFields = {};  // of each presenter; only interrupts use it

  // Guards everything below. Never held while the board runs, whose interrupt may come on any thread.
  mutable std::mutex books;

  bool hasAttached = false;
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> parameters;  // by {parameter, head}
  struct ValueKey {
    std::array<char, 192> name;
    uint32_t selector1, selector2;
    auto operator<=>(const ValueKey&) const = default;
  };
  std::map<ValueKey, std::vector<uint8_t>> values;

  std::array<HeadMemory, kHeads> heads;
  std::map<uint32_t, ColorAdjustBlock> colourAdjustments;         // by output kind
  std::map<uint32_t, std::array<uint32_t, 12>> outputProperties;  // by key
  std::map<uint32_t, uint32_t> setProperties;                     // the same: masks of those that somebody has set
  uint32_t selectedKind = 0;                                      // of output, by the keys 5, 7 and 8
  std::array<OutputMemory, kOutputs> outputMemories;
  std::array<GammaRamp256, 5> gammaRamps;                         // by display pipe

  struct UserEvent {
    DRIVEROBJ* mapping;
    PEVENT event;
  };
  std::array<UserEvent, kUserEvents> userEvents = {};
  std::set<std::array<uint32_t, 2>> interruptSources;  // switched on: {InterruptSource, which}
  std::array<FlipUnits, kFlipQueues> flipUnits = {};
  std::array<std::array<uint32_t, 2>, kOverlayUnits> eyeFilms = {};  // of each overlay: addresses that take turns
  std::array<uint32_t, 4> blanksWithoutBuffers = {};  // of each presenter

  std::vector<LoanRecord> loans;
  std::string complaints;

  std::map<uint32_t, uint32_t> requestCounts;
  struct Refusal {
    uint32_t countdown = 0, code = kAnyRequest;
    bool hasCome = false;
  };
  std::map<std::thread::id, Refusal> refusals;
  std::map<uint32_t, std::function<void(Reply&)>> replyChanges;
};

}  // namespace host
