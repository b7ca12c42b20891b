// Modes, outputs and colours. Head i shows output i through display pipe i.
#include <algorithm>
#include <cstring>

#include "host/miniport/inside.h"

namespace host {

namespace {

constexpr uint32_t kPlainKind = 1;
constexpr uint32_t kOutputMasks[kHeads] = {0x105, 0x00A};
constexpr ColorAdjustBlock kNeutralColour = {0, 750, 1, 10000, 100, 0, 10000, 1};
// Properties of an output travel with a mask that has an order of its own for the last words.
constexpr uint32_t kPropertyMaskBits[12] = {0, 1, 2, 3, 4, 5, 6, 10, 11, 7, 8, 9};

ConfigBlock PlainConfig(uint32_t head) {
  ConfigBlock config = {};
  config.kinds[0].kind = kPlainKind;
  config.tables[0].columns = config.tables[0].rows = 1;
  config.tables[0].outputs[head] = {1, 0, 0, head, 0, 0};
  return config;
}

const OutputTable* TableOfKind(const ConfigBlock& config, uint32_t kind) {
  for (uint32_t i = 0; i < std::size(config.tables) && config.kinds[i].kind; ++i) {
    if (config.kinds[i].kind == kind) return &config.tables[i];
  }
  return nullptr;
}

// From 256 to 1024 steps.
void Stretch(const uint16_t (&from)[256], uint16_t (&to)[1024]) {
  bool isIdentity = true;
  for (uint32_t i = 0; i < 256; ++i) isIdentity &= from[i] == i * 257;
  for (uint32_t i = 0; i < 1024; ++i) {
    uint32_t entry = i * 255 / 1023;
    int32_t fraction = i * 255 % 1023;
    int32_t step = fraction ? from[entry + 1] - from[entry] : 0;
    to[i] = isIdentity ? i * 64 : from[entry] + step * fraction / 1023;
  }
}

}  // namespace

// ---- Modes ---------------------------------------------------------------------------------------------------------

std::vector<uint8_t> Miniport::Inside::RatesOf(const ModeSize& size) const {
  std::vector<uint8_t> rates;
  if (size.bitsPerPixel != 8 && size.bitsPerPixel != 16 && size.bitsPerPixel != 32) return rates;
  for (const DisplayMode& mode : setup.modes) {
    if (mode.width == size.width && mode.height == size.height) rates.push_back(mode.refresh);
  }
  return rates;
}

// False for a size that isn't in the mode list.
bool Miniport::Inside::MakeMode(uint32_t head, const ModeSize& size, ModeRecord& mode) const {
  std::vector<uint8_t> rates = RatesOf(size);
  if (rates.empty()) return false;
  mode = {};
  mode.kind = kPlainKind;
  mode.width = size.width;
  mode.height = size.height;
  mode.bitsPerPixel = size.bitsPerPixel;
  mode.refreshCount = std::min(rates.size(), std::size(mode.refreshRates));
  std::copy_n(rates.begin(), mode.refreshCount, mode.refreshRates);
  mode.refreshInUse = rates[0];
  mode.outputMask = kOutputMasks[head];
  mode.columns = mode.rows = 1;
  return true;
}

std::vector<ModeRecord> Miniport::Inside::ModesOfHead(uint32_t head) const {
  std::vector<ModeRecord> records;
  for (const DisplayMode& size : setup.modes) {
    auto hasSize = [&](const ModeRecord& record) { return record.width == size.width && record.height == size.height; };
    if (std::any_of(records.begin(), records.end(), hasSize)) continue;  // one record holds all rates
    for (uint32_t bits : {8u, 16u, 32u}) MakeMode(head, {size.width, size.height, bits}, records.emplace_back());
  }
  return records;
}

void Miniport::Inside::ConfigureMode(uint32_t head, const ModeRecord& asked, ApplyConfigReply& reply) {
  ModeSize size = {asked.width, asked.height, asked.bitsPerPixel};
  {
    // An ordinary desktop asks without a size and means the one that was asked for last.
    std::lock_guard lock(books);
    if (size.width) heads[head].lastAsked = size;
    size = heads[head].lastAsked;
  }
  reply.valid = MakeMode(head, size, reply.mode);
}

void Miniport::Inside::ValidateMode(const ModeRecord& mode, ValidateConfigReply& reply) const {
  std::vector<uint8_t> rates = RatesOf({mode.width, mode.height, mode.bitsPerPixel});
  if (rates.empty()) return;
  for (OutputRecord& output : reply.outputs) {
    output.present = 1;
    output.width = mode.width;
    output.height = mode.height;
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
  return head * (parts == 4 ? quarter : 3 * quarter) + kBehindStart;
}

void Miniport::Inside::PlanSurfaces(uint32_t head, const ModeRecord& mode, SurfacePlanReply& reply) const {
  if (RatesOf({mode.width, mode.height, mode.bitsPerPixel}).empty()) return;
  reply.surfaces[0] = {mode.width, mode.height, mode.bitsPerPixel, PlanAddress(head), head, 1, 1 + head, {}};
  reply.valid = 1;
}

void Miniport::Inside::ProgramHead(uint32_t head, const ProgramHeadRequest& asked, ApplyConfigReply& reply) {
  const OutputTable* table = TableOfKind(asked.config, asked.mode.kind);
  if (!table || RatesOf({asked.mode.width, asked.mode.height, asked.mode.bitsPerPixel}).empty()) return;
  for (const OutputPlace& output : table->outputs) {
    if (output.active && output.pipe >= kDisplayPipes) return;
  }
  reply.mode = asked.mode;
  reply.mode.refreshInUse = asked.refresh;
  reply.valid = 1;

  // The driver reads the records as soon as it has the answer. An output belongs to one head only.
  for (HeadRecord& record : shared->headRecords) {
    for (uint32_t n = 0; n < std::size(table->outputs); ++n) {
      if (table->outputs[n].active) record.outputs.outputs[n] = {};
    }
  }
  HeadRecord& record = shared->headRecords[head];
  record = {};
  record.mode = reply.mode;
  record.config = asked.config;
  record.outputs = *table;

  for (const OutputPlace& output : table->outputs) {
    if (!output.active) continue;
    board.Store(PipeStartAddress(output.pipe, 0), asked.mode.primaryAddress);
    board.Store(PipeControl(output.pipe), kPipeEnable | kPipeImmediate << PipeFieldShift(output.pipe));
    board.Store(PipeControl(output.pipe), kPipeEnable);
  }
}

void Miniport::Inside::StopHead(uint32_t head) {
  for (const OutputPlace& output : shared->headRecords[head].outputs.outputs) {
    if (output.active) board.Store(PipeControl(output.pipe), board.Load(PipeControl(output.pipe)) & ~kPipeEnable);
  }
}

bool Miniport::Inside::ModeOfOutput(uint32_t output, ListedMode& mode) const {
  for (const HeadRecord& record : shared->headRecords) {
    if (output >= std::size(record.outputs.outputs) || !record.outputs.outputs[output].active) continue;
    mode = {kNoStandard, record.mode.width, record.mode.height, record.mode.refreshInUse};
    return true;
  }
  return false;
}

// A list ends with type 0.
void Miniport::Inside::StoreType(uint32_t head, uint32_t index, uint32_t type, uint32_t state) {
  std::lock_guard lock(books);
  auto& types = heads[head].storedTypes;
  if (index > types.size()) return;
  types.resize(index);
  if (type) types.push_back({type, state});
}

// ---- Colours -------------------------------------------------------------------------------------------------------

bool Miniport::Inside::SetGamma(const SetGammaRequest& asked) {
  uint32_t pipe = asked.target & 0xF;
  if (pipe >= std::size(gamma->ramps) || asked.count != 256) return false;
  {
    std::lock_guard lock(books);
    gammaRamps[pipe] = asked.ramp;
  }
  Stretch(asked.ramp.red, gamma->ramps[pipe].red);
  Stretch(asked.ramp.green, gamma->ramps[pipe].green);
  Stretch(asked.ramp.blue, gamma->ramps[pipe].blue);
  for (uint32_t head = 0; head < std::size(shared->headRecords); ++head) {
    for (const OutputPlace& output : shared->headRecords[head].outputs.outputs) {
      if (output.active && output.pipe == pipe) shared->pointerRecords[head].gamma = asked.ramp;
    }
  }
  return true;
}

// ---- Requests ------------------------------------------------------------------------------------------------------

bool Miniport::Inside::AnswerDisplay(Request& request) {
  const std::vector<uint32_t>& in = request.input;
  std::vector<uint32_t>& out = request.output;
  uint32_t head = request.head;
  switch (request.code) {
    case IOCTL_VIDEO_RESET_DEVICE:
      StopHead(head);
      return true;
    case IOCTL_VIDEO_SET_COLOR_REGISTERS: {
      const auto& asked = request.In<VIDEO_CLUT>();
      if (asked.FirstEntry + asked.NumEntries > 256) return false;
      std::lock_guard lock(books);
      std::copy_n(asked.LookupTable, asked.NumEntries, heads[head].palette.begin() + asked.FirstEntry);
      return true;
    }
    case IOCTL_VIDEO_SET_COLOR_LUT_DATA: {
      const auto& asked = request.In<VIDEO_COLOR_LUT_DATA>();
      std::lock_guard lock(books);
      for (uint32_t i = 0; i < 256; ++i) {
        heads[head].palette[i] = {BYTE(asked.Red[i]), BYTE(asked.Green[i]), BYTE(asked.Blue[i]), 0};
      }
      return true;
    }

    case kRequestCurrentConfig: {
      const HeadRecord& record = shared->headRecords[head];
      request.Out<ConfigBlock>() = record.mode.width ? record.config : PlainConfig(head);
      return true;
    }
    case kRequestQueryConfig: {
      uint32_t asked = request.In<QueryConfigRequest>().head;
      if (asked >= kHeads) return false;
      request.Out<QueryConfigReply>() = {PlainConfig(asked), 1};
      return true;
    }
    case kRequestApplyConfig:
      ConfigureMode(head, request.In<ApplyConfigRequest>().mode, request.Out<ApplyConfigReply>());
      return true;
    case kRequestValidateConfig:
      ValidateMode(request.In<ValidateConfigRequest>().mode, request.Out<ValidateConfigReply>());
      return true;
    case kRequestResolveConfigMode:
      PlanSurfaces(head, request.In<SurfacePlanRequest>().mode, request.Out<SurfacePlanReply>());
      return true;
    case kRequestApplyConfigEx:
      ProgramHead(head, request.In<ProgramHeadRequest>(), request.Out<ApplyConfigReply>());
      return true;
    case kRequestWriteConfigA:
      out[0] = ModesOfHead(head).size();
      return true;
    case kRequestWriteConfigB: {
      const auto& asked = request.In<ModeRecordsRequest>();
      std::vector<ModeRecord> records = ModesOfHead(head);
      out[0] = std::min<size_t>(records.size(), asked.capacity);
      std::copy_n(records.begin(), out[0], asked.records);
      return true;
    }
    case kRequestModeRecordCount:
      out[0] = 1;
      return true;
    case kRequestModeRecordList:
      if (request.output.size() * 4 < 4 + sizeof(ModeRecord)) return false;
      out[0] = 1;
      std::memcpy(&out[1], &shared->headRecords[head].mode, sizeof(ModeRecord));
      return true;
    // Another size than the one that was asked for: only where a test wants it.
    case kRequestModeOverride:
      return false;

    case kRequestStoredTypeRead: {
      // A configuration that wasn't active is none to come back to.
      if (in[0] >= kHeads) return false;
      std::lock_guard lock(books);
      uint32_t index = in[1];
      for (const HeadMemory::StoredType& stored : heads[in[0]].storedTypes) {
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

    // Timings of its own: what is asked for comes back as it is.
    case kRequestCustomTimingQuery:
      out[0] = in[450] != 0xFFFFFFFF ? in[450] : in[435] & 0xFF;  // the rate that is asked for, else the mode's
      out[16] = 1;
      return true;
    case kRequestCustomTimingBuild:
      std::copy_n(&in[449], 16, out.begin());
      out[16] = 1;
      return true;
    case kRequestOutputTiming:
      out[16] = out[17] = 13;
      return true;

    case kRequestHeadInfo: {
      std::lock_guard lock(books);
      if (auto found = preferredTimings.find(in[0]); found != preferredTimings.end()) {
        std::copy(found->second.begin(), found->second.end(), out.begin() + 214);
      }
      return true;
    }
    case kRequestPreferredTiming: {
      std::lock_guard lock(books);
      preferredTimings[in[0]] = {in[1], in[2], in[3]};
      out[0] = 1;
      return true;
    }
    case kRequestQueryInfo:
      for (uint32_t output = 0; output < setup.heads; ++output) out[3 * output] = 1;
      out[21] = 1;  // an output can mirror video
      return true;
    case kRequestPreferredMode: {
      ListedMode mode = {};
      out[4] = ModeOfOutput(in[0], mode);
      std::memcpy(out.data(), &mode, sizeof mode);
      return true;
    }
    case kRequestReadModeList: {
      ListedMode mode = {};
      out[256] = ModeOfOutput(head, mode);
      std::memcpy(out.data(), &mode, sizeof mode);
      return true;
    }
    case kRequestGetOutputBlock: {
      std::lock_guard lock(books);
      const auto& words = outputProperties[in[0]];
      std::copy(words.begin(), words.end(), out.begin());
      out[0] = in[0];
      return true;
    }
    case kRequestSetOutputBlock: {
      std::lock_guard lock(books);
      auto& words = outputProperties[in[0]];
      for (uint32_t i = 0; i < words.size(); ++i) {
        if (in[12] >> kPropertyMaskBits[i] & 1) words[i] = in[i];
      }
      out[0] = 1;
      return true;
    }
    case kRequestGetOutputDword:
      out[0] = in[0];
      return true;

    case kRequestSetGammaRamp:
      out[0] = SetGamma(request.In<SetGammaRequest>());
      return true;
    case kRequestGetGammaRamp: {
      uint32_t pipe = in[0] & 0xF;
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
      request.Out<ColorAdjustBlock>() = found == colourAdjustments.end() ? kNeutralColour : found->second;
      return true;
    }
    default:
      return false;
  }
}

}  // namespace host
