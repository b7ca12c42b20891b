// Modes, outputs and colours. Head i shows output i through display pipe i.
#include <algorithm>
#include <cstring>
#include <utility>

#include "host/miniport/inside.h"

namespace host {

namespace {

// Answers the driver's requests about modes, outputs and colours, from listing what the attached
// outputs can show to programming the display pipes. AnswerDisplay sorts the requests and passes
// on those that it doesn't know. A mode set starts from a configuration of outputs in a grid,
// which is checked, turned into mode records and at last programmed by ProgramHead, which writes
// the shared records first and then sets up each active output. Zoom, view and colour changes find
// their pipes through those shared records, so they reach nothing before a mode is set.
// Configurations, palettes and ramps are kept under the books lock, which is let go before the
// board is called.
constexpr ColorAdjustBlock kNeutralColour = {0, 750, 1, 10000, 100, 0, 10000, 1};

struct Grid {
  uint32_t key, columns, rows;
};
// ConfigOfKey looks up a layout's key here, and OfferModes multiplies the desktop sizes by these
// grids.
constexpr Grid kGrids[] = {{kLayoutGrid2x1, 2, 1}, {kLayoutGrid1x2, 1, 2}, {kLayoutGrid3x1, 3, 1},
                           {kLayoutGrid1x3, 1, 3}, {kLayoutGrid4x1, 4, 1}, {kLayoutGrid1x4, 1, 4},
                           {kLayoutGrid2x2, 2, 2}};

// The head's own output comes first, the others in their order.
ConfigBlock MakeConfig(uint32_t head, uint32_t kind, uint32_t columns, uint32_t rows) {
  // Zeroing leaves the kinds behind the first at 0, which ends the list for whoever walks it, and
  // leaves outputs outside the grid inactive.
  ConfigBlock config = {};
  config.kinds[0].kind = kind;
  OutputTable& table = config.tables[0];
  table.columns = columns;
  table.rows = rows;
  for (uint32_t cell = 0; cell < columns * rows; ++cell) {
    // Cells up to the head's number shift down by one to make room for its output in cell 0. With
    // head 1 and four cells, cells 0, 1, 2 and 3 get outputs 1, 0, 2 and 3.
    uint32_t output = cell == 0 ? head : cell <= head ? cell - 1 : cell;
    // Cells run row by row: in a grid of 2 x 2, cell 3 is column 1 of row 1.
    table.outputs[output] = {1, cell % columns, cell / columns, output, 0, 0};
  }
  return config;
}

// Kinds and tables run in parallel, and the first kind of 0 ends both. The result points into the
// configuration and lives no longer than it; null means that the kind isn't listed, which callers
// reject.
const OutputTable* TableOfKind(const ConfigBlock& config, uint32_t kind) {
  for (uint32_t i = 0; i < kConfigTables && config.kinds[i].kind; ++i) {
    if (config.kinds[i].kind == kind) return &config.tables[i];
  }
  return nullptr;
}

// The driver may change words of a block, but its outputs still have to stand somewhere.
void CheckConfig(uint32_t request, const ConfigBlock& config) {
  if (!config.kinds[0].kind) Reject(request, "the configuration has no kind of mode");
  for (uint32_t i = 0; i < kConfigTables && config.kinds[i].kind; ++i) {
    const OutputTable& table = config.tables[i];
    // Bits of the pipes and cells that this table has taken so far. They start anew for each kind,
    // so tables of different kinds may use the same pipe.
    uint32_t pipes = 0, cells = 0;
    for (uint32_t n = 0; n < kOutputs; ++n) {
      const OutputPlace& place = table.outputs[n];
      if (!place.active) continue;
      if (place.column >= table.columns || place.row >= table.rows || place.pipe >= kDisplayPipes) {
        Reject(request, "output %u stands in column %u, row %u of a grid of %u x %u, on pipe %u", n, place.column,
               place.row, table.columns, table.rows, place.pipe);
      }
      // Row r begins at bit r * kOutputs, so column 1 of row 0 and column 0 of row 1 get different
      // bits.
      uint32_t cell = 1u << (place.row * kOutputs + place.column);
      if (cells & cell || pipes >> place.pipe & 1) Reject(request, "output %u stands where another one does", n);
      cells |= cell;
      pipes |= 1u << place.pipe;
    }
    if (!cells) Reject(request, "kind %u of the configuration has no output", config.kinds[i].kind);
  }
}

uint32_t ScanFormatOf(uint32_t request, uint32_t depth) {
  switch (depth) {
    case 8: return kScanPalette;
    case 16: return kScan565;
    case 32:
    // Deep colour has the same scan format as 32 bits; ShowOnOutput tells the pipe the difference
    // through SetMode.
    case kDepthDeepColour: return kScan32;
    case kDepthWide: return kScanYuv32;
    default: Reject(request, "no output shows a surface of depth 0x%X", depth);
  }
}

// Modes count the desktop's pixels, outputs those of the picture.
struct PictureSize { uint32_t width, height; };
// An odd number of quarter turns swaps the sides: a desktop of 1280 x 1024 turned once makes a
// picture of 1024 x 1280.
PictureSize PictureOf(const ModeRecord& mode, const ShownSurface& shown) {
  return shown.quarterTurns % 2 ? PictureSize{mode.height, mode.width} : PictureSize{mode.width, mode.height};
}

constexpr uint32_t kScanTiling = 3;
// Rounds up to a multiple of 32 pixels: 1366 becomes 1376, and 1024 stays.
constexpr uint32_t ScanWidth(uint32_t width) { return (width + 31) / 32 * 32; }

// From 256 to 1024 steps. The value of an eight-bit colour comes out as it was.
void Stretch(const uint16_t (&from)[256], uint16_t (&to)[1024]) {
  bool isIdentity = true;
  // An identity ramp is treated apart, since each of the 1024 steps can then carry its own index
  // in the upper ten bits instead of an interpolated value.
  for (uint32_t i = 0; i < 256; ++i) isIdentity &= from[i] == i * 257;
  // Repeats the upper two bits at the lower end, so that 0 goes to 0, 64 to 257 and 255 to 1023.
  // Neighbours therefore lie 4 steps apart, or 5 where a multiple of 64 is reached.
  auto place = [](uint32_t i) { return i << 2 | i >> 6; };
  for (uint32_t i = 0; i < 255; ++i) {
    int32_t start = place(i), steps = place(i + 1) - start, rise = from[i + 1] - from[i];
    // At k = 0 the given value comes out unchanged, and the steps up to the next one lie on a
    // line. From 1000 to 1400 in 4 steps gives 1000, 1100, 1200 and 1300. The rise is signed, so
    // falling ramps work too.
    for (int32_t k = 0; k < steps; ++k) to[start + k] = isIdentity ? (start + k) * 64 : from[i] + rise * k / steps;
  }
  // The loop fills the gaps between neighbours and so stops short of the last step.
  to[1023] = isIdentity ? 1023 * 64 : from[255];
}

}  // namespace

// ---- Modes ---------------------------------------------------------------------------------------------------------

void Miniport::Inside::OfferModes() {
  // Single outputs come first, then the same modes for each grid that the attached outputs can
  // fill: 1280 x 1024 on two columns is offered as 2560 x 1024. The list is only appended to, so a
  // second call would double it.
  for (const DisplayMode& mode : setup.modes) offeredModes.push_back({mode.width, mode.height, mode.refresh, 1, 1});
  for (const Grid& grid : kGrids) {
    if (grid.columns * grid.rows > outputs) continue;
    for (const DisplayMode& mode : setup.modes) {
      offeredModes.push_back(
          {mode.width * grid.columns, mode.height * grid.rows, mode.refresh, grid.columns, grid.rows});
    }
  }
}

// A value of 30 gives 486 lines and any other 576, even 0. RatesOf and ModesOf therefore test for
// a television themselves.
ModeSize Miniport::Inside::TelevisionMode() const { return {720, setup.television == 30 ? 486u : 576u, kDepthWide}; }

// An empty list means that this size can't be had with this depth, and callers refuse it. Rates
// come in the order of the mode list, and the first serves as the default. The grid isn't looked
// at, so callers that care about it compare columns and rows themselves.
std::vector<uint8_t> Miniport::Inside::RatesOf(const ModeSize& size) const {
  std::vector<uint8_t> rates;
  if (size.bitsPerPixel == kDepthWide && setup.television) {
    const ModeSize screen = TelevisionMode();
    if (size.width == screen.width && size.height == screen.height) rates.push_back(setup.television);
    return rates;
  }
  // Without a television the wide depth ends here too and gets no rates.
  if (size.bitsPerPixel != 8 && size.bitsPerPixel != 16 && size.bitsPerPixel != 32) return rates;
  for (const OfferedMode& mode : offeredModes) {
    bool isNew = std::find(rates.begin(), rates.end(), mode.refresh) == rates.end();
    if (mode.width == size.width && mode.height == size.height && isNew) rates.push_back(mode.refresh);
  }
  return rates;
}

// False for a layout that the attached outputs can't have.
bool Miniport::Inside::ConfigOfKey(uint32_t head, uint32_t key, ConfigBlock& config) const {
  for (const Grid& grid : kGrids) {
    if (key != grid.key) continue;
    // A known grid that needs too many outputs is refused here and doesn't fall through to the
    // plain layout below.
    if (grid.columns * grid.rows > outputs) return false;
    config = MakeConfig(head, kModePlain, grid.columns, grid.rows);
    return true;
  }
  // The partner's output shows a view of this head's desktop.
  if (key == kLayoutFollow || key == kLayoutFollowOwn) {
    // Only heads 0 and 1 have a partner; for a larger one, 1 - head would wrap around.
    if (outputs < 2 || head > 1) return false;
    config = MakeConfig(1 - head, kModeView, 1, 1);
    return true;
  }
  if (key == kLayoutColourBars) {
    config = MakeConfig(head, kModeColourBars, 1, 1);
    return true;
  }
  // The second output mirrors video beside the desktop.
  bool isMirror = key == kLayoutDefaultModes && shared->boardFeatures & kFeatureMirror && outputs > 1;
  // A key that matched nothing above isn't refused but gets a single output. The mirror stands on
  // output 1, whichever head asks.
  config = isMirror ? MakeConfig(1, kModeMirror, 1, 1) : MakeConfig(head, kModePlain, 1, 1);
  return true;
}

// False for a size that isn't in the mode list.
bool Miniport::Inside::MakeMode(uint32_t head, const ConfigBlock& config, const ModeSize& size,
                                ModeRecord& mode) const {
  std::vector<uint8_t> rates = RatesOf(size);
  // Leaves the caller's record untouched, since it is cleared only further down.
  if (rates.empty()) return false;
  // Modes are made for the first kind of the configuration; further kinds play no part here.
  const OutputTable& table = config.tables[0];
  mode = {};
  mode.kind = config.kinds[0].kind;
  mode.width = size.width;
  mode.height = size.height;
  mode.bitsPerPixel = size.bitsPerPixel;
  // A record has room for a fixed number of rates, and those beyond it are dropped.
  mode.refreshCount = std::min(rates.size(), std::size(mode.refreshRates));
  std::copy_n(rates.begin(), mode.refreshCount, mode.refreshRates);
  mode.refreshInUse = rates[0];
  for (uint32_t n = 0; n < kOutputs; ++n) {
    if (table.outputs[n].active) mode.outputMask |= kMaskFollowsHead[n] | kMaskShownOn[n];
  }
  // The first output's record asks for a hardware pointer. That of the second one would keep a scaler, which only
  // pictures of another size need.
  const bool isScaled = mode.kind == kModeView || mode.kind == kModeColourBars;
  // Unscaled kinds look at output 0 alone, so a plain desktop on output 1 sets no record bit.
  // Scaled kinds set one for each active output.
  for (uint32_t n = 0; n < (isScaled ? kOutputs : 1); ++n)
    if (table.outputs[n].active) mode.outputMask |= kMaskOutputRecord[n];
  if (setup.hasBorders && isScaled) mode.outputMask |= kMaskBorders;
  if (setup.deepColour && size.bitsPerPixel == 32) mode.outputMask |= kMaskDeepColour;
  mode.columns = table.columns;
  mode.rows = table.rows;
  // The kind has to be in the record by now, because ShownIn decides by it whether the desktop's
  // turn applies.
  mode.rotation = ShownIn(head, mode).quarterTurns;
  mode.pixelMode = ShownIn(head, mode).pixelMode;
  return true;
}

std::vector<ModeRecord> Miniport::Inside::ModesOf(uint32_t head, const ConfigBlock& config) const {
  const OutputTable& table = config.tables[0];
  std::vector<ModeRecord> records;
  for (const OfferedMode& size : offeredModes) {
    // Only sizes made for exactly this grid count, even if another grid offers the same width and
    // height.
    if (size.columns != table.columns || size.rows != table.rows) continue;
    auto hasSize = [&](const ModeRecord& record) { return record.width == size.width && record.height == size.height; };
    if (std::any_of(records.begin(), records.end(), hasSize)) continue;  // one record holds all rates
    // The sizes come from the mode list itself, so MakeMode finds a rate for each of the three
    // depths and its result needs no look.
    for (uint32_t bits : {8u, 16u, 32u})
      MakeMode(head, config, {size.width, size.height, bits}, records.emplace_back());
  }
  // The television's mode isn't in the mode list and is added by hand, but only for a single
  // output that is the television's.
  if (setup.television && table.outputs[kTelevision].active && table.columns * table.rows == 1)
    MakeMode(head, config, TelevisionMode(), records.emplace_back());
  return records;
}

void Miniport::Inside::ConfigureMode(uint32_t head, const ApplyConfigRequest& asked, ApplyConfigReply& reply) {
  ModeSize size = {asked.mode.width, asked.mode.height, asked.mode.bitsPerPixel};
  {
    // An ordinary desktop asks without a size and means the one that was asked for last.
    std::lock_guard lock(books);
    if (size.width) heads[head].lastAsked = size;
    // Before any size was asked for, this is 0 x 0 with 0 bits. RatesOf has no rate for that, so
    // the reply isn't valid.
    size = heads[head].lastAsked;
  }
  reply.valid = MakeMode(head, asked.config, size, reply.mode);
}

// A size that takes several outputs is in the mode list, but no single output can show it.
void Miniport::Inside::ValidateMode(uint32_t head, const ValidateConfigRequest& asked,
                                    ValidateConfigReply& reply) const {
  const ModeRecord& mode = asked.mode;
  const OutputTable* table = TableOfKind(asked.config, mode.kind);
  if (!table) Reject(kRequestValidateConfig, "the configuration has no modes of kind %u", mode.kind);
  std::vector<uint8_t> rates = RatesOf({mode.width, mode.height, mode.bitsPerPixel});
  auto fits = [&](const OfferedMode& offered) {
    return offered.width == mode.width && offered.height == mode.height && offered.columns == table->columns &&
           offered.rows == table->rows;
  };
  const bool isTelevision = mode.bitsPerPixel == kDepthWide && table->outputs[kTelevision].active;
  // RatesOf also knows sizes that belong to other grids, hence the second test: 2560 x 1024 that
  // is offered on 2 x 1 outputs doesn't fit a grid of 1 x 1. A television's mode would fail that
  // test, as the list lacks it, and is let through by its depth and output. Returning here leaves
  // the zeroed reply invalid.
  if (rates.empty() || (!isTelevision && std::none_of(offeredModes.begin(), offeredModes.end(), fits))) return;
  // Each record gets the same values, whether its output is active or not.
  for (OutputRecord& output : reply.outputs) {
    output.present = 1;
    const PictureSize picture = PictureOf(mode, ShownIn(head, mode));
    // The picture is split after turning, so the table's columns divide its width and not the
    // desktop's. Unturned, 2560 x 1024 on 2 x 1 outputs gives each 1280 x 1024.
    output.width = picture.width / table->columns;
    output.height = picture.height / table->rows;
    output.zoomX = output.zoomY = 1;
    output.viewStepX = 8;
    output.viewStepY = 1;
    output.refresh = rates[0];
    output.flags = kOutputZoom1 | kOutputZoom2 | kOutputZoom4;
  }
  reply.valid = 1;
}

// Inside the head's part of local memory, but not where the driver will put its first surface: whoever shows this place
// has forgotten to say where the surface really is.
uint32_t Miniport::Inside::PlanAddress(uint32_t head) const {
  constexpr uint32_t kBehindStart = 2u << 20;
  uint32_t quarter = board.Setup().localBytes / 4;
  uint32_t parts = GetParameter(kParameterPartitions, 0);
  // Head 0 starts at the beginning of memory. Head 1 starts at a quarter of it with four
  // partitions, otherwise at three quarters. With 256 MB that makes 66 MB or 194 MB, the 2 MB
  // included.
  return head * (parts == 4 ? quarter : 3 * quarter) + kBehindStart;
}

void Miniport::Inside::PlanSurfaces(uint32_t head, const SurfacePlanRequest& asked, SurfacePlanReply& reply) const {
  const ModeRecord& mode = asked.mode;
  // A size that nobody offers leaves the zeroed reply, which says that it isn't valid.
  if (RatesOf({mode.width, mode.height, mode.bitsPerPixel}).empty()) return;
  uint32_t depth = setup.deepColour && mode.bitsPerPixel == 32 ? uint32_t(kDepthDeepColour) : mode.bitsPerPixel;
  reply.surfaces[0] = {mode.width, mode.height, depth, PlanAddress(head), head, kSurfacePrimary, 1 + head, {}};
  // Kind 0 needs no second surface. Any other adds one of the picture's size, with its sides
  // swapped after an odd turn, while the first keeps the desktop's. The deeper kinds get deep
  // colour whatever the desktop's depth is.
  if (const uint32_t kind = ShownIn(head, mode).kind) {
    const PictureSize picture = PictureOf(mode, ShownIn(head, mode));
    if (kind == kSurfaceDeeper || kind == kSurfaceDeeperTurned) depth = kDepthDeepColour;
    reply.surfaces[1] = {picture.width, picture.height, depth, PlanAddress(head), head, kind, 1 + head, {}};
  }
  reply.valid = 1;
}

// ---- Outputs -------------------------------------------------------------------------------------------------------

void Miniport::Inside::CheckSurfaces(const ProgramHeadRequest& asked) const {
  const BoardSetup& facts = board.Setup();
  for (const SurfaceDescriptor& surface : asked.surfaces) {
    if (!surface.kind) continue;
    // Lines are counted at their rounded width: 1366 x 768 with 32 bits takes 1376 * 768 * 4 =
    // 4227072 bytes.
    uint32_t bytes = ScanWidth(surface.width) * surface.height * (surface.depth == 8 ? 1 : surface.depth == 16 ? 2 : 4);
    // One bit of the address tells which memory is meant, and the rest is the offset in it.
    uint32_t offset = surface.address & ~kSecondMemory;
    uint32_t room = surface.address & kSecondMemory ? facts.secondBytes : facts.localBytes;
    // The offset is tested first so that room - offset can't wrap. The sum of offset and bytes is
    // avoided because it could.
    bool isThere = offset < room && bytes <= room - offset;
    if (surface.kind >= kSurfaceKinds || surface.head >= kMaximumHeads || surface.pool > 8 || !isThere) {
      Reject(kRequestApplyConfigEx, "surface of kind %u: %u x %u at 0x%08X, head %u, pool %u", surface.kind,
             surface.width, surface.height, surface.address, surface.head, surface.pool);
    }
  }
}

void Miniport::Inside::ProgramHead(uint32_t head, const ProgramHeadRequest& asked, ApplyConfigReply& reply) {
  const ModeRecord& mode = asked.mode;
  const OutputTable* table = TableOfKind(asked.config, mode.kind);
  // The mode's kind chooses the table, and everything below relies on it.
  if (!table) Reject(kRequestApplyConfigEx, "the configuration has no modes of kind %u", mode.kind);
  if (RatesOf({mode.width, mode.height, mode.bitsPerPixel}).empty() || mode.columns != table->columns ||
      mode.rows != table->rows) {
    Reject(kRequestApplyConfigEx, "nobody was offered %u x %u with %u bits on %u x %u outputs", mode.width, mode.height,
           mode.bitsPerPixel, mode.columns, mode.rows);
  }
  CheckSurfaces(asked);
  reply.mode = mode;
  reply.mode.refreshInUse = asked.refresh;
  reply.valid = 1;

  // The driver reads the records as soon as it has the answer. An output belongs to one record only.
  const bool isMirror = mode.kind == kModeMirror || mode.kind == kModeView;
  // Mirrors and views share one record, whichever head asks for them.
  HeadRecord& record = isMirror ? shared->mirrorRecord : shared->headRecords[head];
  // A copy, because the record is cleared below and the outputs that it loses still have to be
  // stopped afterwards.
  const OutputTable before = record.outputs;
  for (HeadRecord& other : shared->headRecords) {
    for (uint32_t n = 0; n < kOutputs; ++n) {
      if (table->outputs[n].active) other.outputs.outputs[n] = {};
    }
  }
  record = {};
  record.mode = reply.mode;
  record.config = asked.config;
  record.outputs = *table;
  // A mirror or view leaves the head's own configuration in force, and with it a timing that a
  // utility has set. A new desktop mode drops that timing.
  if (!isMirror) {
    std::lock_guard lock(books);
    heads[head].config = asked.config;
    heads[head].timing.reset();
  }

  // Only right once the new records are written: it tells which outputs nobody has claimed since.
  auto belongsToNobody = [this](uint32_t n) {
    return !shared->mirrorRecord.outputs.outputs[n].active &&
           std::none_of(std::begin(shared->headRecords), std::end(shared->headRecords),
                        [n](const HeadRecord& each) { return each.outputs.outputs[n].active; });
  };
  if (!isMirror && shared->mirrorRecord.mode.kind) {
    // Setting a desktop mode ends a mirror or view. Its record is emptied before belongsToNobody
    // looks, or its outputs would still count as taken and keep running.
    const OutputTable mirrored = std::exchange(shared->mirrorRecord, {}).outputs;
    for (uint32_t n = 0; n < kOutputs; ++n) {
      if (mirrored.outputs[n].active && belongsToNobody(n)) StopOutput(n, mirrored.outputs[n].pipe);
    }
  }
  for (uint32_t n = 0; n < kOutputs; ++n) {
    // An output that the new table drops is stopped through the pipe it had before, unless another
    // record holds it.
    if (table->outputs[n].active) ShowOnOutput(head, n, asked, *table);
    else if (before.outputs[n].active && belongsToNobody(n)) StopOutput(n, before.outputs[n].pipe);
  }
  // Has to follow the writing of the record, through which it finds the head's pipes.
  LoadPalette(head);
}

void Miniport::Inside::ShowOnOutput(uint32_t head, uint32_t output, const ProgramHeadRequest& asked,
                                    const OutputTable& table) {
  const ModeRecord& mode = asked.mode;
  const OutputPlace& place = table.outputs[output];
  // A surface counts only if its slot is used, it begins exactly at the address to show and it
  // belongs to this head.
  auto isShown = [&](const SurfaceDescriptor& surface) {
    return surface.kind && surface.address == mode.primaryAddress && surface.head == head;
  };
  const SurfaceDescriptor* surface = std::find_if(asked.surfaces, std::end(asked.surfaces), isShown);
  if (surface == std::end(asked.surfaces)) {
    Reject(kRequestApplyConfigEx, "the head shows 0x%08X, where none of its surfaces lies", mode.primaryAddress);
  }

  const PictureSize picture = PictureOf(mode, ShownIn(head, mode));
  uint32_t pipe = place.pipe, width = picture.width / table.columns, height = picture.height / table.rows;
  // The layout word takes the surface's rounded width in its low bits, the tiling from bit 16 and
  // the format from bit 24. The width is that of the surface, which can be larger than this
  // output's part.
  uint32_t layout = ScanWidth(surface->width) | kScanTiling << 16 |
                    ScanFormatOf(kRequestApplyConfigEx, surface->depth) << 24;
  // Each output shows its own part of the picture: with two columns of 1280 pixels, the one in
  // column 1 starts at 1280.
  board.Display().SetMode(pipe, {width, height, place.column * width, place.row * height,
                               surface->depth == kDepthDeepColour});
  board.Display().Connect(output, pipe);
  TellTiming(output, {width, height, asked.refresh});
  // 0 stands for no zoom, and MoveView reads it as 1.
  shared->pipeTimings[pipe].zoomX = shared->pipeTimings[pipe].zoomY = 0;
  // Ramps start anew: the driver loads its own. With a palette it doesn't, and they stay in force.
  if (mode.bitsPerPixel != 8) LoadRamp(pipe, IdentityRamp());
  else LoadRamp(pipe, gammaRamps[pipe]);

  board.Store(PipeStartAddress(pipe, 0), mode.primaryAddress);
  board.Store(PipeSurface(pipe), layout);
  // Address and layout are stored before the pipe is enabled. The immediate bit, which sits in the
  // pipe's own field, is in the first control word only; the next store takes it away and leaves
  // the pipe enabled.
  board.Store(PipeControl(pipe), kPipeEnable | kPipeImmediate << PipeFieldShift(pipe));
  board.Store(PipeControl(pipe), kPipeEnable);
}

void Miniport::Inside::StopOutput(uint32_t output, uint32_t pipe) {
  // Only the enable bit goes; the other control bits stay as they were.
  board.Store(PipeControl(pipe), board.Load(PipeControl(pipe)) & ~kPipeEnable);
  board.Display().Connect(output, Heads::kNoPipe);
}

void Miniport::Inside::StopHead(uint32_t head) {
  // The record keeps its outputs, so it still names them after the stop. Those of a mirror or view
  // stand in another record and go on.
  const OutputTable& table = shared->headRecords[head].outputs;
  for (uint32_t n = 0; n < kOutputs; ++n) {
    if (table.outputs[n].active) StopOutput(n, table.outputs[n].pipe);
  }
}

// For all pipes that show the head's desktop, from their next blank on.
bool Miniport::Inside::SetZoom(uint32_t head, uint32_t zoom) {
  if (head >= kHeads || (zoom != 1 && zoom != 2 && zoom != 4)) return false;
  // Just notes the factor for MoveView to use. A head without active outputs is no failure.
  for (const OutputPlace& output : shared->headRecords[head].outputs.outputs)
    if (output.active) shared->pipeTimings[output.pipe].zoomX = shared->pipeTimings[output.pipe].zoomY = zoom;
  return true;
}

// The driver writes where the view begins; a board that shows the desktop turned sees it elsewhere.
void Miniport::Inside::MoveView(uint32_t pipe) {
  const uint32_t zoom = std::max<uint32_t>(shared->pipeTimings[pipe].zoomX, 1);
  // The pipe tells which head it shows. If no head's record has it, as with a mirror's pipe, the
  // view stays where it is.
  for (uint32_t head = 0; head < kHeads; ++head) {
    const HeadRecord& record = shared->headRecords[head];
    const OutputPlace* place =
        std::find_if(record.outputs.outputs, std::end(record.outputs.outputs),
                     [pipe](const OutputPlace& each) { return each.active && each.pipe == pipe; });
    if (place == std::end(record.outputs.outputs)) continue;
    const auto& view = record.pipes[pipe];
    // The room left between the view's far edge and the desktop's. For 1280 x 1024 at zoom 2 and a
    // view at 100, 50, right is 1280 - 640 - 100 = 540 and bottom is 1024 - 512 - 50 = 462.
    const uint32_t right = record.mode.width - record.mode.width / zoom - view.viewX;
    const uint32_t bottom = record.mode.height - record.mode.height / zoom - view.viewY;
    // One entry for each number of quarter turns. The view at 100, 50 above begins at 462, 100
    // after one turn, at 540, 462 after two and at 50, 540 after three.
    const PipeView views[] = {
        {zoom, view.viewX, view.viewY}, {zoom, bottom, view.viewX}, {zoom, right, bottom}, {zoom, view.viewY, right}};
    board.Display().SetView(pipe, zoom == 1 ? PipeView() : views[ShownOn(head).quarterTurns & 3]);
    return;
  }
}

// A list ends with type 0.
void Miniport::Inside::StoreType(uint32_t head, uint32_t index, uint32_t type, uint32_t state) {
  std::lock_guard lock(books);
  auto& types = heads[head].storedTypes;
  // The index may equal the size, which appends; anything beyond would leave a gap.
  if (index > types.size()) Reject(kRequestStoredTypeWrite, "entry %u of a list of %zu types", index, types.size());
  // Writing an entry cuts off all behind it: entry 1 of a list of three leaves two, or one if the
  // type is 0. Lists are therefore written from the front.
  types.resize(index);
  if (type) types.push_back({type, state});
}

// ---- Colours -------------------------------------------------------------------------------------------------------

// The head's colours go to every pipe that shows it.
void Miniport::Inside::LoadPalette(uint32_t head) {
  // Filled under the lock and handed over after it, since the board mustn't run while books is
  // held.
  Heads::Palette colours;
  {
    std::lock_guard lock(books);
    std::transform(heads[head].palette.begin(), heads[head].palette.end(), colours.begin(),
                   [](const VIDEO_CLUTDATA& entry) { return entry.Red << 16 | entry.Green << 8 | entry.Blue; });
  }
  for (const OutputPlace& output : shared->headRecords[head].outputs.outputs) {
    if (output.active) board.Display().SetPalette(output.pipe, colours);
  }
}

void Miniport::Inside::LoadRamp(uint32_t pipe, const GammaRamp256& ramp) {
  {
    std::lock_guard lock(books);
    // The ramp is kept as it came, so that it can be read back and loaded again when a palette
    // mode is set. In that case the argument is this very entry, and the copy changes nothing.
    gammaRamps[pipe] = ramp;
  }
  auto& stretched = gamma->ramps[pipe];
  Stretch(ramp.red, stretched.red);
  Stretch(ramp.green, stretched.green);
  Stretch(ramp.blue, stretched.blue);
  // A pipe that the display lacks still has its ramp remembered and stretched, but there is
  // nothing to load it into.
  if (pipe >= kDisplayPipes) return;
  Heads::Ramp loaded;
  std::copy_n(stretched.red, 1024, loaded.red);
  std::copy_n(stretched.green, 1024, loaded.green);
  std::copy_n(stretched.blue, 1024, loaded.blue);
  board.Display().SetRamp(pipe, loaded);

  // A pointer's colours don't pass the ramp, and the driver does it for them. With a palette they are indexes, which
  // the pipe looks up like those of the desktop.
  for (uint32_t head = 0; head < std::size(shared->headRecords); ++head) {
    const HeadRecord& record = shared->headRecords[head];
    for (const OutputPlace& output : record.outputs.outputs) {
      if (!output.active || output.pipe != pipe) continue;
      shared->pointerRecords[head].gamma = record.mode.bitsPerPixel == 8 ? IdentityRamp() : ramp;
    }
  }
}

bool Miniport::Inside::SetGamma(const SetGammaRequest& asked) {
  // Bits 4 to 7 hold the pipe: a target of 0x21 means pipe 2.
  uint32_t pipe = asked.target >> 4 & 0xF;  // behind the output
  if (asked.first || asked.count != 256) {
    Reject(kRequestSetGammaRamp, "a ramp of %u entries from %u on", asked.count, asked.first);
  }
  if (pipe >= std::size(gamma->ramps)) return false;
  LoadRamp(pipe, asked.ramp);
  return true;
}

// ---- Requests ------------------------------------------------------------------------------------------------------

bool Miniport::Inside::AnswerDisplay(Request& request) {
  // False is for heads and pipes out of range and for requests that aren't taken. A layout, zoom
  // or mode that can't be had is answered with true and a 0 in the reply.
  const std::vector<uint32_t>& in = request.input;
  std::vector<uint32_t>& out = request.output;
  uint32_t head = request.head;
  switch (request.code) {
    case IOCTL_VIDEO_RESET_DEVICE:
      StopHead(head);
      return true;
    case IOCTL_VIDEO_SET_COLOR_REGISTERS: {
      const auto& asked = request.In<VIDEO_CLUT>();
      // Both numbers have 16 bits, so their sum can't wrap. No colours from entry 256 on pass and
      // copy nothing.
      if (asked.FirstEntry + asked.NumEntries > 256) {
        Reject(request.code, "%u colours from entry %u on", asked.NumEntries, asked.FirstEntry);
      }
      {
        std::lock_guard lock(books);
        std::copy_n(asked.LookupTable, asked.NumEntries, heads[head].palette.begin() + asked.FirstEntry);
      }
      LoadPalette(head);
      return true;
    }
    case IOCTL_VIDEO_SET_COLOR_LUT_DATA: {
      const auto& asked = request.In<VIDEO_COLOR_LUT_DATA>();
      constexpr uint32_t kRgb256Words = 1;
      // Three colours of 256 words each make 3 * 256 * 2 = 1536 bytes.
      if (asked.Length != 1536 || asked.LutDataFormat != kRgb256Words) {
        Reject(request.code, "a table of %u bytes in format %u", asked.Length, asked.LutDataFormat);
      }
      {
        std::lock_guard lock(books);
        for (uint32_t i = 0; i < 256; ++i) {
          // Takes the low eight bits of each word.
          heads[head].palette[i] = {BYTE(asked.Red[i]), BYTE(asked.Green[i]), BYTE(asked.Blue[i]), 0};
        }
      }
      LoadPalette(head);
      return true;
    }

    case kRequestCurrentConfig: {
      std::lock_guard lock(books);
      // Until a configuration is set or sent, the head has its own output alone.
      request.Out<ConfigBlock>() = heads[head].config.value_or(MakeConfig(head, kModePlain, 1, 1));
      return true;
    }
    case kRequestQueryConfig: {
      const auto& asked = request.In<QueryConfigRequest>();
      auto& reply = request.Out<QueryConfigReply>();
      if (asked.head >= kHeads) return false;
      // Answers for the head named in the request's data, which needn't be the one that asks.
      reply.valid = ConfigOfKey(asked.head, asked.key, reply.config);
      return true;
    }
    case kRequestApplyConfig:
      // Every request here that brings a configuration has it checked before its tables are used.
      CheckConfig(request.code, request.In<ApplyConfigRequest>().config);
      ConfigureMode(head, request.In<ApplyConfigRequest>(), request.Out<ApplyConfigReply>());
      return true;
    case kRequestValidateConfig:
      CheckConfig(request.code, request.In<ValidateConfigRequest>().config);
      ValidateMode(head, request.In<ValidateConfigRequest>(), request.Out<ValidateConfigReply>());
      return true;
    case kRequestResolveConfigMode:
      CheckConfig(request.code, request.In<SurfacePlanRequest>().config);
      PlanSurfaces(head, request.In<SurfacePlanRequest>(), request.Out<SurfacePlanReply>());
      return true;
    case kRequestApplyConfigEx:
      CheckConfig(request.code, request.In<ProgramHeadRequest>().config);
      ProgramHead(head, request.In<ProgramHeadRequest>(), request.Out<ApplyConfigReply>());
      return true;
    case kRequestSendConfig: {
      CheckConfig(request.code, request.In<ConfigBlock>());
      std::lock_guard lock(books);
      // Only remembered: the outputs stay as they are until ProgramHead runs.
      heads[head].config = request.In<ConfigBlock>();
      return true;
    }
    case kRequestModeNumber:
      // Counts three depths for each offered mode, without the merging that ModesOf does.
      if (in[0] >= 3 * offeredModes.size()) Reject(request.code, "the mode list has no entry %u", in[0]);
      return true;
    case kRequestWriteConfigA:
      CheckConfig(request.code, request.In<ConfigBlock>());
      // Tells how many records the next request would yield for the same configuration, so that
      // the asker can make room.
      out[0] = ModesOf(head, request.In<ConfigBlock>()).size();
      return true;
    case kRequestWriteConfigB: {
      const auto& asked = request.In<ModeRecordsRequest>();
      CheckConfig(request.code, asked.config);
      std::vector<ModeRecord> records = ModesOf(head, asked.config);
      // A list that is too long is cut to the room given, and the reply holds the number of
      // records really copied.
      out[0] = std::min<size_t>(records.size(), asked.capacity);
      std::copy_n(records.begin(), out[0], asked.records);
      return true;
    }
    // Another size than the one that was asked for: only where a test wants it.
    case kRequestModeOverride:
      return false;

    case kRequestZoomQuery:
      out[0] = SetZoom(request.In<ZoomRequest>().head, request.In<ZoomRequest>().zoom);
      return true;

    case kRequestStoredTypeRead: {
      // A configuration that wasn't active is none to come back to.
      if (in[0] >= kHeads) return false;
      std::lock_guard lock(books);
      uint32_t index = in[1];
      for (const HeadMemory::StoredType& stored : heads[in[0]].storedTypes) {
        // The index counts only entries of state 1, because it isn't decremented for others. With
        // states 1, 0, 1, index 1 yields the third entry. If the list runs out, the zeroed reply
        // stands.
        if (stored.state != 1 || index--) continue;
        out[0] = stored.type;
        out[2] = 1;
        break;
      }
      return true;
    }
    case kRequestStoredTypeWrite:
      if (in[0] >= kHeads) return false;
      StoreType(in[0], in[1], in[2], in[3]);
      return true;

    case kRequestSetGammaRamp:
      out[0] = SetGamma(request.In<SetGammaRequest>());
      return true;
    case kRequestGetGammaRamp: {
      uint32_t pipe = in[0] >> 4 & 0xF;
      // The pipe number can be up to 15, more than there are ramps.
      if (pipe >= gammaRamps.size()) return false;
      std::lock_guard lock(books);
      out[0] = 1;
      std::memcpy(&out[1], &gammaRamps[pipe], sizeof(GammaRamp256));
      return true;
    }
    case kRequestInverseRamp:
      out[0] = 1;
      return true;
    case kRequestSetColorAdjust: {
      ColorAdjustBlock block = request.In<ColorAdjustBlock>();
      // The field carries the kind on the way in and a valid mark on the way out, so the kind is
      // read before it is overwritten. The block is then stored ready to be returned as it is.
      uint32_t kind = block.kindOrValid;
      block.kindOrValid = 1;
      std::lock_guard lock(books);
      colourAdjustments[kind] = block;
      out[0] = 1;
      return true;
    }
    case kRequestGetColorAdjust: {
      std::lock_guard lock(books);
      auto found = colourAdjustments.find(in[0]);
      // A kind that nobody has adjusted gets the neutral values, and no entry is made for it.
      request.Out<ColorAdjustBlock>() = found == colourAdjustments.end() ? kNeutralColour : found->second;
      return true;
    }
    default:
      return AnswerOutputs(request);
  }
}

}  // namespace host
