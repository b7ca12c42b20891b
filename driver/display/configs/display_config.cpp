/*
 * Negotiates a configuration's block, mode and surfaces with the miniport, and answers questions
 * about the result. A block is read first; a mode request then sends it through three miniport
 * calls, and the configuration takes over the mode, the outputs and the surface plan once the last
 * has succeeded. The output questions and the scaler setup work from that stored result, so they
 * make sense after a request. Listing modes needs just the block, and a small cache per device
 * keeps the last list that was read.
 */
#include "driver/display/configs/display_config.h"

#include <algorithm>

#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/core/shared_blocks.h"
#include "driver/display/display_change.h"
#include "driver/display/display_head.h"
#include "driver/display/scaler.h"
#include "driver/memory/vidmem_layout.h"

namespace {

HANDLE* HeadMiniport(const CDisplayHead* head) { return HeadHandleForIndex(head->adapter, head->headIndex); }

// One step after the other, so they can use the same memory.
struct ModeExchange {
  // These two lie outside the union because they have to outlive a step: the next request
  // overwrites the reply they were copied from.
  ModeRecord mode;
  OutputRecord outputs[4];
  union {
    struct { ApplyConfigRequest request; ApplyConfigReply reply; } apply;
    struct { ValidateConfigRequest request; ValidateConfigReply reply; } validate;
    struct { SurfacePlanRequest request; SurfacePlanReply reply; } plan;
  };
};

// As wide as the device's surface is: the mode may be smaller.
void PlaceSurface(CDisplaySurfaceSlot* slot, uint32_t address, int32_t width) {
  // Widens and doesn't narrow: a mode of 1280 on a device surface of 1920 gets a slot of 1920.
  slot->descriptor.width = std::max(slot->descriptor.width, static_cast<uint32_t>(width));
  DisplaySurfaceSlotSetParam(slot, address);
}

// The miniport's plan doesn't know where the device has put its surfaces, and which one it shows.
void PlaceSurfaces(CDisplaySurfacePlan* plan, const CPdev* pdev, ModeRecord* mode) {
  // A placement of 1 marks a surface that has no memory. The slot then keeps the address from the
  // plan.
  constexpr uint32_t kNoMemory = 1;
  if (CDisplaySurfaceSlot* primary = DisplayPlanPrimarySlot(plan)) {
    if (pdev->primaryPlacement != kNoMemory) PlaceSurface(primary, pdev->primaryPlacement, pdev->width);
    mode->primaryAddress = primary->descriptor.address;
  }
  if (pdev->displayedPlacement == kNoMemory) return;
  constexpr uint32_t kDisplayedKinds[] = {kSurfaceDeeper,  kSurfaceTurned,       kSurfaceDeeperTurned,
                                          kSurfaceDoubled, kSurfaceSecondOutput, kSurfaceMirrored};
  // The order is a ranking: the first kind that the plan contains is placed, and its address
  // replaces the primary one as what the mode shows.
  for (uint32_t kind : kDisplayedKinds) {
    CDisplaySurfaceSlot* displayed = DisplayPlanSlotByKind(plan, kind);
    if (!displayed) continue;
    // An odd rotation is a quarter turn to either side, so the device's height becomes the width
    // of the surface.
    PlaceSurface(displayed, pdev->displayedPlacement, mode->rotation & 1 ? pdev->height : pdev->width);
    mode->primaryAddress = displayed->descriptor.address;
    return;
  }
}

// Asks for the number of modes first, then has them written into a buffer of that size. The
// caller's pointer and count are set on success alone, and the buffer then belongs to the caller.
BOOL ReadModes(HANDLE* miniport, CPdev* pdev, const ConfigBlock& block, ModeRecord** modes, uint32_t* count) {
  CArenaBlock<ModeRecordsRequest> request(pdev);
  if (!request) return FALSE;
  request->config = block;
  uint32_t capacity = 0;
  if (!MiniportWriteConfigA(miniport, &request->config, &capacity) || !capacity) return FALSE;
  // Keeps the size in bytes from overflowing in the multiplication below.
  if (capacity > 0x7FFFFFFF / sizeof(ModeRecord)) return FALSE;

  auto* records = static_cast<ModeRecord*>(DevAlloc(capacity * sizeof(ModeRecord)));
  if (!records) return FALSE;
  request->records = records;
  request->capacity = capacity;
  // The miniport may report more or fewer records than there is room for. The count handed out is
  // limited to the capacity, so nobody reads past the buffer.
  uint32_t written = 0;
  if (!MiniportWriteConfigB(miniport, &*request, &written) || !written) {
    DevFree(records);
    return FALSE;
  }
  *modes = records;
  *count = written < capacity ? written : capacity;
  return TRUE;
}

// The display wants two surfaces of the mode's size.
BOOL HasMemoryFor(CPdev* pdev, const ModeRecord& mode, const OutputRecord (&outputs)[4]) {
  // Modes without this bit need no test and pass.
  if (!(mode.outputMask & kMaskMemoryTest)) return TRUE;
  const OutputRecord* output = nullptr;
  // Takes the first output that has both a width and a height. If there is none, the mode fails.
  for (const OutputRecord& record : outputs)
    if (!output && record.width && record.height) output = &record;
  CDisplaySurfaceSlot slot;
  if (!output || !DisplaySurfaceSlotAssign(&slot, pdev->chipWord, {output->width, output->height, mode.bitsPerPixel, 0,
                                                                  pdev->headIndex, kSurfacePrimary, 0, {}})) {
    return FALSE;
  }
  // A trial: both surfaces are held at the same time, since each might fit alone but not the two
  // together. They are released again at once, so a TRUE reserves nothing for later.
  CGpuSurfaceResource surfaces[2];
  BOOL hasRoom = TRUE;
  for (CGpuSurfaceResource& surface : surfaces) {
    surface.request.column = slot.policyColumn;
    surface.request.kind = MemoryKind::Local;
    surface.request.head = pdev->headIndex;
    surface.request.size = SurfaceLayoutSize(slot.layout, 1);
    surface.request.alignment = SurfaceBaseAlignment(slot.layout, 1);
    surface.request.layout = slot.layout;
    // After a failed allocation the second one isn't attempted.
    hasRoom = hasRoom && surface.AllocateMemory(pdev->vidMem->layout);
  }
  for (CGpuSurfaceResource& surface : surfaces) GpuResourceReleaseMemory(&surface);
  return hasRoom;
}

BOOL PassesValidation(CDisplayConfig* config, CDisplayHead* head, CPdev* pdev, const ModeRecord& mode) {
  CArenaBlock<ModeExchange> exchange(pdev);
  if (!exchange) return FALSE;
  auto& [request, reply] = exchange->validate;
  request.mode = mode;
  request.config = config->block;
  // Validates at the first rate that the mode lists, whereas a mode request passes 0.
  request.refresh = mode.refreshRates[0];
  return MiniportValidateConfig(HeadMiniport(head), &request, &reply) && reply.valid &&
         HasMemoryFor(pdev, mode, reply.outputs);
}

}  // namespace

// ---- Exchange with the miniport -------------------------------------------------------------------------------------

BOOL DisplayConfigReadBlock(CDisplayConfig* config, CDisplayHead* head, uint32_t key, uint32_t layoutParameter) {
  CPdev* pdev = DisplayHeadPdev(head);
  if (!pdev) return FALSE;
  CArenaBlock<QueryConfigReply> reply(pdev);
  if (!reply) return FALSE;
  const QueryConfigRequest request = {key, 0, layoutParameter, head->headIndex};
  if (!MiniportQueryConfig(HeadMiniport(head), &request, &*reply) || !reply->valid) return FALSE;
  // Block and key change together and after the reply has proved valid, so readKey names the block
  // that is held.
  config->block = reply->config;
  config->readKey = key;
  return TRUE;
}

// Has the miniport apply the block to the mode, validate the outcome and plan its surfaces. Each
// step works on the mode that came out of the first, which may differ from the one asked for.
BOOL DisplayConfigModeRequest(CDisplayConfig* config, CDisplayHead* head, const ModeRecord& mode, CPdev* pdev) {
  if (!pdev) pdev = DisplayHeadPdev(head);
  if (!pdev) return FALSE;
  CArenaBlock<ModeExchange> exchange(pdev);
  if (!exchange) return FALSE;
  HANDLE* miniport = HeadMiniport(head);

  {
    auto& [request, reply] = exchange->apply;
    request.config = config->block;
    request.mode = mode;
    if (!MiniportApplyConfig(miniport, &request, &reply) || !reply.valid) return FALSE;
    exchange->mode = reply.mode;
  }
  {
    auto& [request, reply] = exchange->validate;
    request.mode = exchange->mode;
    request.config = config->block;
    // The reply shares its memory with the step before, so a stale byte there could pass for a
    // valid answer if it weren't cleared.
    request.refresh = reply.valid = 0;
    if (!MiniportValidateConfig(miniport, &request, &reply) || !reply.valid) return FALSE;
    // Saved now because the plan request reuses this memory.
    MemCopyBytes(exchange->outputs, reply.outputs, sizeof exchange->outputs);
  }
  auto& [request, reply] = exchange->plan;
  request.mode = exchange->mode;
  request.config = config->block;
  reply.valid = 0;
  if (!MiniportResolveConfigMode(miniport, &request, &reply) || !reply.valid) return FALSE;

  // Nothing below returns a failure. New steps that can fail belong above this line, or a failed
  // request would leave the configuration half changed.
  config->refresh = kAnyRefresh;
  config->mode = exchange->mode;
  MemCopyBytes(config->outputs, exchange->outputs, sizeof config->outputs);
  DisplayPlanInit(&config->plan, pdev->chipWord, pdev->adapter->memoryPlan, config->block.usesSecondPool);
  DisplayPlanFill(&config->plan, reply);

  // Needs the filled plan and the stored mode, as it corrects addresses in both.
  PlaceSurfaces(&config->plan, pdev, &config->mode);
  return TRUE;
}

BOOL DisplayConfigQueryModes(const CDisplayConfig* config, CDisplayHead* head, ModeRecord** modes, uint32_t* count) {
  CPdev* pdev = DisplayHeadPdev(head);
  return pdev && ReadModes(HeadMiniport(head), pdev, config->block, modes, count);
}

// Works in place: the write position can't overtake the read position, so no mode is lost before
// it was tested. An unknown filter returns FALSE and leaves *kept alone.
BOOL DisplayConfigFilterModes(CDisplayConfig* config, CDisplayHead* head, ModeRecord* modes, uint32_t count,
                              uint32_t* kept, uint32_t filter) {
  if (filter != kFilterValid && filter != kFilter4To3) return FALSE;
  *kept = 0;
  CPdev* pdev = DisplayHeadPdev(head);
  for (uint32_t i = 0; i < count; ++i) {
    const ModeRecord& mode = modes[i];
    // Without a device no mode passes the validity test. The shape test divides without remainder:
    // 1024x768 gives 75 and passes, 1280x1024 gives 80 and fails, and 1360x1024 passes because
    // 75.29 is cut to 75. The 64-bit product can't overflow.
    const bool passes = filter == kFilterValid ? pdev && PassesValidation(config, head, pdev, mode)
                                               : mode.width && uint64_t{mode.height} * 100 / mode.width == 75;
    if (passes) modes[(*kept)++] = mode;
  }
  return TRUE;
}

// ---- Questions ------------------------------------------------------------------------------------------------------

uint32_t DispCfgHeadIndex(const CDisplayConfig* config) {
  // If the mask selects several records, the lowest counts.
  for (uint32_t i = 0; i < kOutputs; ++i)
    if (config->mode.outputMask & kMaskOutputRecord[i]) return i;
  return kNoOutputRecord;
}

int32_t DispCfgHeadNumber(const CDisplayConfig* config) {
  return config->head && config->head->headIndex < 2 ? static_cast<int32_t>(config->head->headIndex) : -1;
}

uint32_t DispCfgOutputKind(const CDisplayConfig* config) {
  const uint32_t mask = config->mode.outputMask, record = DispCfgHeadIndex(config);
  const bool isLast = mask & kMaskOutputRecord[3];
  // Borders decide before pairing, and kMaskBorders before kMaskBorders2.
  if (mask & kMaskBorders) return isLast ? 16 : 4;
  if (mask & kMaskBorders2) return isLast ? 32 : 8;
  return record != kNoOutputRecord && config->outputs[record].flags & kOutputPaired ? 2 : 1;
}

// The size is that of the desktop before the turn. On 800x600 the part {0, 0, 100, 50} becomes
// {550, 0, 600, 100} after one quarter turn, {700, 550, 800, 600} after two and {0, 700, 50, 800}
// after three. Any other count returns the part unchanged.
RECTL RotateRect(const RECTL& part, SIZEL desktop, uint32_t quarterTurns) {
  const auto [left, top, right, bottom] = part;
  const LONG width = desktop.cx, height = desktop.cy;
  switch (quarterTurns) {
    case 1: return {height - bottom, left, height - top, right};
    case 2: return {width - right, height - bottom, width - left, height - top};
    case 3: return {top, width - right, bottom, width - left};
    default: return part;
  }
}

BOOL DisplayConfigOutputRect(const CDisplayConfig* config, RECTL* rect) {
  const uint32_t record = DispCfgHeadIndex(config);
  if (record == kNoOutputRecord) return FALSE;
  const OutputRecord& output = config->outputs[record];
  RECTL whole = {0, 0, static_cast<LONG>(output.width), static_cast<LONG>(output.height)};
  // With borders the device has to be asked, so a configuration without one fails here. An output
  // of 1920x1080 with borders of 10 left, 20 right and 5 above and below gives {10, 5, 1900,
  // 1075}.
  if (config->mode.outputMask & (kMaskBorders | kMaskBorders2)) {
    CPdev* pdev = config->head ? DisplayHeadPdev(config->head) : nullptr;
    if (!pdev || MiniportGetParam(pdev, kParameterHasNoBorders)) return FALSE;
    whole.left += MiniportGetParam(pdev, kParameterBorderLeft);
    whole.top += MiniportGetParam(pdev, kParameterBorderTop);
    whole.right -= MiniportGetParam(pdev, kParameterBorderRight);
    whole.bottom -= MiniportGetParam(pdev, kParameterBorderBottom);
  }
  // Borders that leave nothing count as no rectangle, and *rect keeps its old content.
  if (RectIsEmpty(whole)) return FALSE;
  *rect = whole;
  return TRUE;
}

void DisplayConfigOutputScale(const CDisplayConfig* config, uint32_t output, uint32_t (&factors)[2]) {
  factors[0] = factors[1] = 1;
  // Covers kNoOutputRecord as well, which gives factors of 1.
  if (output >= kOutputs) return;
  const OutputRecord& record = config->outputs[output];
  factors[0] = record.zoomX;
  // A vertical zoom of 0 means the same as the horizontal one: 2 and 0 give 2 and 2.
  factors[1] = record.zoomY ? record.zoomY : record.zoomX;
}

// FALSE also when there is no device or the flags can't be determined, which ModeSetup takes as
// success.
BOOL DisplayConfigNeedsModeSet(CDisplayHead* head) {
  CPdev* pdev = DisplayHeadPdev(head);
  uint32_t change = 0;
  constexpr uint32_t kTakesModeSet = kDisplaySetAgain | kDisplayModeChange | kDisplayResize | kDisplayResizeByMode;
  return pdev && DisplayChangeFlags(pdev, head, &change, nullptr) && change & kTakesModeSet;
}

void DisplayConfigNotify(CDisplayConfig* config, uint32_t event, const RECTL* a, const RECTL* b) {
  if (config->notifyList) NotifyBroadcastArgs(config->notifyList, event, a, b);
}

BOOL CDisplayConfig::ProgramScaler(CBackEndScaler* scaler) {
  // Output record 0 is shown without the scaler, so the result is FALSE for it, though the
  // parameters have been set by then.
  return SetScaler(scaler, 1, DispCfgHeadNumber(this)) && DispCfgHeadIndex(this) != 0;
}

BOOL CDisplayConfig::SetScaler(CBackEndScaler* scaler, uint32_t pipe, int32_t sourceHead) {
  const uint32_t record = DispCfgHeadIndex(this);
  ScalerParameters parameters = {};
  parameters.head = sourceHead;
  parameters.refresh = record == kNoOutputRecord ? 0 : outputs[record].refresh;
  parameters.outputKind = DispCfgOutputKind(this);
  RECTL rect;
  // Points to a local variable, so it holds until this method returns. Without a rectangle the
  // destination stays null.
  if (DisplayConfigOutputRect(this, &rect)) parameters.destination = &rect;
  parameters.pipe = pipe;
  if (record != kNoOutputRecord)
    parameters.size = {static_cast<LONG>(outputs[record].width), static_cast<LONG>(outputs[record].height)};
  const CDisplaySurfaceSlot* slot = DisplayPlanPrimarySlot(&plan);
  // The surface may be deeper or shallower than the mode says, so the mode's depth serves where
  // the plan has no primary slot.
  parameters.depth = slot ? slot->descriptor.depth : mode.bitsPerPixel;
  parameters.keepsAspect = sourceHead >= 0;
  parameters.rotation = rotation;
  return ScalerSetParams(scaler, parameters);
}

// ---- Modes of the block that a device asked for last ----------------------------------------------------------------

struct ConfigModeCache : DevObject {
  // The list belongs to the cache, so replies carry copies of its records.
  ~ConfigModeCache() { DevFree(modes); }

  ConfigBlock block;
  ModeRecord* modes = nullptr;  // null: no block counts as read
  uint32_t count = 0;
};

// Returns TRUE throughout; a failure or an index past the end shows as valid 0 in the reply.
BOOL ConfigBlockCache(CPdev* pdev, const ConfigModeRequest& request, ConfigModeReply* reply) {
  *reply = {};
  if (!pdev->configModes) pdev->configModes = new ConfigModeCache;
  ConfigModeCache* cache = pdev->configModes;
  if (!cache) return TRUE;
  if (!cache->modes || __builtin_memcmp(&cache->block, &request.block, sizeof cache->block) != 0) {
    DevFree(cache->modes);
    // Cleared before the new read: if that fails, the next request tries again instead of finding
    // the new block with the old list, and nothing is freed twice.
    cache->modes = nullptr;
    cache->count = 0;
    cache->block = request.block;
    if (!ReadModes(&pdev->miniport, pdev, cache->block, &cache->modes, &cache->count)) return TRUE;
  }
  if (request.index < cache->count) *reply = {cache->modes[request.index], 1};
  return TRUE;
}

void ConfigBlockCacheRelease(CPdev* pdev) {
  delete pdev->configModes;
  // Lets a later request start a new cache, and makes a second release harmless.
  pdev->configModes = nullptr;
}
