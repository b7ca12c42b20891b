#include "host/board/board.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>

#include "host/board/inside.h"
#include "host/board/machine.h"

namespace host {

using namespace chip;

namespace {

constexpr uint32_t kNotifyRaise = 2;
constexpr uint32_t kTagOffset = 16;  // behind the status address, cut to 32
constexpr uint32_t kLinesOfWait = 37;
static_assert(kLinesOfWait <= Heads::kBlankLines);

// The engine reports its progress in the machine's memory, where other threads look for it.
void Report(uint32_t address, uint32_t value) {
  __atomic_store_n(reinterpret_cast<uint32_t*>(address & ~3u), value, __ATOMIC_RELEASE);
}

}  // namespace

Board::Inside::Inside(const BoardSetup& setup)
    : setup(setup),
      registerWindow(MapPages(nullptr, kRegisterWindowBytes, PROT_NONE, -1, 0)),
      memory(setup.localBytes, setup.secondBytes),
      windows(memory, setup.apertureBytes, ChipRevision(setup.chipWord)),
      engine(memory, ChipRevision(setup.chipWord)),
      vertexStage(memory, [this](const Primitive& primitive) { engine.Draw(primitive); }),
      fetcher(memory, *this),
      heads(memory, ChipRevision(setup.chipWord), working),
      capture(memory, ChipRevision(setup.chipWord)),
      map(ChipRevision(setup.chipWord)),
      registers(kRegisterWindowBytes / 4) {
  engine.smoothsEdges = setup.smoothsEdges;
}

Board::Inside::~Inside() { munmap(registerWindow, kRegisterWindowBytes); }

uint32_t Board::Inside::Load(uint32_t offset) {
  std::lock_guard lock(working);
  ++accesses;
  map.Loaded(offset);
  switch (offset) {
    case kMmioRingPosition:
    case kMmioRangePosition:
    case kMmioRangeEnd:
    case kMmioLastTag:
    case kMmioDrainStatus:
    case kMmioFetchStatus:
    case kMmioProgramStatus:
    case kMmioProgramRoom:
    case kMmioDirectAccess: Run(Pace::Packet); break;
  }
  switch (offset) {
    case kMmioBusStatus: isBusSeenIdle = true; return ChipRevision(setup.chipWord) < 32 ? 0x50 : 1;
    case kMmioRingPosition: return fetcher.Position();
    case kMmioRangePosition: return fetcher.RangePosition();
    case kMmioRangeEnd: return fetcher.RangeEnd();
    case kMmioDrainStatus: return IsIdle() ? kDrainStatusIdle : 0;
    case kMmioFetchStatus: return IsIdle() ? kFetchStatusIdle : 0;
    case kMmioProgramStatus: return IsIdle() ? 0x63A78001 : 0;
    case kMmioProgramRoom: return 0x00000100;
    case kMmioDirectAccess: return IsIdle() && registers[offset / 4] & 1 ? 0x00010002 : 0;
    case kMmioProbeData: return vertexStage.Probe(registers[kMmioProbeSelect / 4]);
  }
  if (offset >= kMmioPackets && offset < kMmioPackets + 0x400) return engine.Register((offset - kMmioPackets) / 4);
  if (offset >= kMmioHeads) {
    PassLines(1);
    return offset >= CaptureVbiAddress(0) && offset <= kCaptureStatus ? capture.Load(offset) : heads.Load(offset);
  }
  return registers[offset / 4];
}

void Board::Inside::Store(uint32_t offset, uint32_t value) {
  std::lock_guard lock(working);
  ++accesses;
  const Unit unit = map.Stored(offset).unit;
  if (unit == Unit::VideoPort) return capture.Store(offset, value);
  if (offset >= kMmioHeads) return heads.Store(offset, value);
  registers[offset / 4] = value;
  switch (unit) {
    case Unit::Windows:
      if (offset == kMmioWindowSync) windows.Refresh();
      else windows.StoreSlot(offset - kMmioSlots, value);
      break;
    case Unit::Bus:
      if (offset >= kMmioPageTable0 && offset <= kMmioPageTableFlush) StorePageTable(offset);
      break;
    case Unit::Fetcher:
      if (offset == kMmioRingPosition) fetcher.Restart(value);
      if (offset != kMmioRingEnd) break;
      fetcher.SetEnd(value);
      if (setup.atOnce) Run(Pace::Everything);
      break;
    case Unit::Programs:
      if (offset == kMmioProgramIndex) vertexStage.StartUpload(value);
      if (offset == kMmioProgramWord) vertexStage.Upload(value);
      if (offset == kMmioProgramSource) vertexStage.RunFromMemory(value & 1);
      break;
    case Unit::Drawing:
      windows.Collect();
      Execute((offset - kMmioPackets) / 4, value);
      break;
    default: break;
  }
}

void Board::Inside::StorePageTable(uint32_t offset) {
  if (offset == kMmioPageTableFlush) return memory.ForgetPages();
  const uint32_t base = registers[kMmioPageTableBase / 4], last = registers[kMmioPageTableLast / 4];
  const bool isOn = base & 1 && registers[kMmioPageTable0 / 4 + 3];
  const uint32_t address = base & ~(kPageBytes - 1);
  memory.SetPageTable(isOn ? reinterpret_cast<const uint32_t*>(address) : nullptr, (last + kPageBytes - address) / 4);
}

bool Board::Inside::Run(Pace pace) {
  std::lock_guard lock(working);
  if (IsIdle() || fetcher.IsRunning() || isInterrupted) return false;
  windows.Collect();
  hasReported = false;
  do {
    fetcher.Run();
    PassLines(1);
  } while (!IsIdle() && (pace == Pace::Everything || (pace == Pace::Report && !hasReported)));
  return true;
}

void Board::Inside::PassLines(uint32_t lines) {
  if (isInterrupted || fetcher.IsRunning()) return;
  if (beam) {
    isInterrupted = true;
    beam(lines);
    isInterrupted = false;
  }
  const uint32_t blanks = heads.Pass(lines);
  for (uint32_t pipe = 0; blanks >> pipe; ++pipe)
    if (blanks >> pipe & 1) InterruptAtBlank(pipe);
  if (!capture.IsOn()) return;
  windows.Collect();
  if (capture.Pass(lines)) InterruptAtField();
}

void Board::Inside::InterruptAtField() {
  windows.Refresh();
  isInterrupted = true;
  if (field) field(capture.Last());
  isInterrupted = false;
}

void Board::Inside::InterruptAtBlank(uint32_t pipe) {
  isInterrupted = true;
  if (frame) frame(pipe);
  if (blank) blank(pipe);
  isInterrupted = false;
}

void Board::Inside::Execute(uint32_t index, uint32_t value) {
  map.Stored(::PacketRegister(index));
  if (isTracing) trace.push_back({index, value});
  engine.Write(index, value, fetcher.IsInFrames());
  vertexStage.Write(index, value);
  switch (index) {
    case kPktRetireAddress:
      lastRetired = engine.Register(kPktRetireValue);
      hasReported = true;
      Report(value, lastRetired);
      if (value & kStoreInterrupts && store) store();
      break;
    case kPktFenceTag:
      registers[kMmioLastTag / 4] = value & ~kTagWriteBack;
      if (value & kTagWriteBack) {
        uint32_t status = registers[kMmioStatusAddress / 4];
        if (status == 0) Stop("fence tag 0x%08X, but the engine doesn't know where to report it", value);
        Report((status & ~31u) + kTagOffset, value);
        hasReported = true;
      }
      break;
    case kPktNotify:
      if (value != kNotifyRaise || !notify) break;
      hasReported = true;
      isInterrupted = true;
      notify();
      isInterrupted = false;
      break;
  }
}

void Board::Inside::ExecuteData(uint32_t frame, uint32_t space, const uint32_t* words, uint32_t count) {
  constexpr uint32_t kFrameIsDraw = 3u << 24;
  if ((frame & kFrameIsDraw) == kFrameIsDraw) return vertexStage.Draw(frame, space, words, count);
  if (frame >> 24 == 0x41 && count >= 4) vertexStage.TakeConstants(words, count);
}

Board::Board(const BoardSetup& setup) : inside_(new Inside(setup)) { PlugIn(this); }
Board::~Board() { PullOut(this); }

const BoardSetup& Board::Setup() const { return inside_->setup; }
uint8_t* Board::Registers() const { return inside_->registerWindow; }
uint8_t* Board::Aperture() const { return inside_->windows.Base(); }
void Board::OnNotify(std::function<void()> routine) { inside_->notify = std::move(routine); }
void Board::OnStore(std::function<void()> routine) { inside_->store = std::move(routine); }
void Board::OnBlank(std::function<void(uint32_t pipe)> routine) {
  std::lock_guard lock(inside_->working);
  inside_->blank = std::move(routine);
}
void Board::OnField(std::function<void(const CapturedField& field)> routine) {
  std::lock_guard lock(inside_->working);
  inside_->field = std::move(routine);
}
uint32_t Board::Load(uint32_t offset) { return inside_->Load(offset); }
void Board::Store(uint32_t offset, uint32_t value) { inside_->Store(offset, value); }
void Board::ExpectArrived(uint32_t ringEnd) {
  std::lock_guard lock(inside_->working);
  if ((ringEnd & 3) != kMemoryVideo) return;
  if (!inside_->isBusSeenIdle)
    Stop("a kick up to 0x%08X of the board's memory, but nobody has seen the bus idle since the last one", ringEnd);
  inside_->isBusSeenIdle = false;
}
Heads& Board::Display() { return inside_->heads; }
bool Board::Run() { return inside_->Run(Inside::Pace::Everything); }
void Board::Overwrite() {
  Run();
  std::lock_guard lock(inside_->working);
  inside_->memory.Overwrite();
}
bool Board::Wait() {
  std::lock_guard lock(inside_->working);
  inside_->PassLines(kLinesOfWait);
  return inside_->Run(Inside::Pace::Report);
}

bool Board::Touch(const void* address, bool writes) {
  if (!inside_->windows.Holds(address)) return false;
  std::lock_guard lock(inside_->working);
  inside_->windows.Touch(address, writes);
  return true;
}

namespace {

Image ImageOfPixels(const Board::Inside& inside, const ImageWords& words) {
  Image image(inside.memory, words.address, words.layout, words.heightDepth, ChipRevision(inside.setup.chipWord));
  if (image.elementBytes == 0 || image.elementBytes > 4) Stop("layout word 0x%08X has no whole pixels", words.layout);
  return image;
}

}  // namespace

// ---- For tests -----------------------------------------------------------------------------------------------------

Picture Board::Look(uint32_t output) {
  std::lock_guard lock(inside_->working);
  inside_->Run(Inside::Pace::Everything);
  inside_->windows.Collect();
  return inside_->heads.Look(output);
}

void Board::Blank(uint32_t pipe) {
  std::lock_guard lock(inside_->working);
  if (inside_->heads.PassToBlank(pipe)) inside_->InterruptAtBlank(pipe);
}

void Board::Plug(PortSignal signal) {
  std::lock_guard lock(inside_->working);
  inside_->capture.Plug(std::move(signal));
}

void Board::Field() {
  std::lock_guard lock(inside_->working);
  inside_->windows.Collect();
  if (inside_->capture.PassToEnd()) inside_->InterruptAtField();
}

void Board::OnFrame(std::function<void(uint32_t pipe)> routine) {
  std::lock_guard lock(inside_->working);
  inside_->frame = std::move(routine);
}

void Board::OnLines(std::function<void(uint32_t lines)> routine) {
  std::lock_guard lock(inside_->working);
  inside_->beam = std::move(routine);
}

std::vector<uint32_t> Board::ReadPixels(const ImageWords& words, uint32_t x, uint32_t y, uint32_t width,
                                        uint32_t height, uint32_t slice) {
  std::lock_guard lock(inside_->working);
  inside_->Run(Inside::Pace::Everything);
  inside_->windows.Collect();
  Image image = ImageOfPixels(*inside_, words);
  std::vector<uint32_t> pixels(width * height);
  for (uint32_t row = 0; row < height; ++row) {
    for (uint32_t column = 0; column < width;) {
      uint32_t count = width - column;
      const uint8_t* data = image.Ahead(x + column, y + row, slice, count);
      uint32_t* out = &pixels[row * width + column];
      for (uint32_t i = 0; i < count; ++i) memcpy(out + i, data + i * image.elementBytes, image.elementBytes);
      column += count;
    }
  }
  return pixels;
}

void Board::WritePixels(const ImageWords& words, uint32_t x, uint32_t y, uint32_t width,
                        const std::vector<uint32_t>& pixels, uint32_t slice) {
  std::lock_guard lock(inside_->working);
  inside_->Run(Inside::Pace::Everything);
  inside_->windows.Collect();
  Image image = ImageOfPixels(*inside_, words);
  for (uint32_t i = 0; i < pixels.size(); ++i) {
    uint32_t one = 1;
    uint8_t* data = image.Ahead(x + i % width, y + i / width, slice, one);
    memcpy(data, &pixels[i], image.elementBytes);
  }
}

uint32_t Board::PacketRegister(uint32_t index) {
  std::lock_guard lock(inside_->working);
  return inside_->engine.Register(index);
}

BoardProgress Board::Progress() {
  std::lock_guard lock(inside_->working);
  const Fetcher& fetcher = inside_->fetcher;
  return {fetcher.Packets(), inside_->engine.Pixels(), fetcher.Position(), fetcher.End(),
          inside_->lastRetired, inside_->accesses, inside_->capture.Lines()};
}

BoardState Board::State() {
  std::lock_guard lock(inside_->working);
  inside_->Run(Inside::Pace::Everything);
  const Engine& engine = inside_->engine;
  BoardState state;
  for (uint32_t i = 0; i < kPacketRegisters; ++i) {
    const bool isOfFetcher = (i >= kPktIgnore && i <= kPktRangeEnd) || i == kPktContextMarker || i == kPktFenceTag;
    state.registers[i] = isOfFetcher || i == kPktSpacer ? 0 : engine.Register(i);
  }
  for (uint32_t i = 0; i < state.units.size(); ++i) {
    const TextureUnit& unit = engine.Units()[i];
    std::copy(unit.words.begin(), unit.words.end(), state.units[i].begin());
    state.units[i].back() = unit.control;
  }
  for (uint32_t i = 0; i < state.stages.size(); ++i) state.stages[i] = engine.Stages().StageWords(i);
  state.fogTable = engine.FogState().Table();
  state.elements = inside_->vertexStage.Elements();
  state.constants = inside_->vertexStage.Constants();
  return state;
}

void Board::SetDepthHeight(uint32_t address, uint32_t height) {
  std::lock_guard lock(inside_->working);
  inside_->engine.depthHeights[address] = height;
}

void Board::StartTrace() {
  std::lock_guard lock(inside_->working);
  inside_->trace.clear();
  inside_->isTracing = true;
}

std::vector<DrawnTriangle> Board::TakeTriangles() {
  std::lock_guard lock(inside_->working);
  inside_->Run(Inside::Pace::Everything);
  std::vector<DrawnTriangle> drawn;
  for (const auto& triangle : inside_->vertexStage.triangles)
    drawn.push_back({triangle[0].outputs, triangle[1].outputs, triangle[2].outputs});
  inside_->vertexStage.triangles.clear();
  inside_->vertexStage.isCollecting = true;
  return drawn;
}

std::vector<RegisterWrite> Board::TakeTrace() {
  std::lock_guard lock(inside_->working);
  inside_->isTracing = false;
  return std::move(inside_->trace);
}

}  // namespace host
