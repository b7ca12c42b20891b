// Gamma ramps. The graphics engine and the miniport have tables of 256 entries, the outputs of 1024.
#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/core/requests.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_users.h"
#include "driver/display/head_luts.h"
#include "driver/display/head_table.h"
#include "driver/display/palette.h"

namespace {

constexpr uint32_t kFromGraphicsEngine = 0x401 | kGammaReloadsPointers;

// Whoever sets a ramp has identifiers of his own, but the pipe has one ramp.
constexpr uint32_t PipeOf(uint32_t target) { return target >> 4 & 0xF; }

// Only bits 4 to 7 of the target count: 0x21 and 0x2F both find the record of pipe 2.
const GammaRecord* Find(const CDevPalette* palette, uint32_t target) {
  const GammaRecord* record = palette->ramps;
  while (record && PipeOf(record->target) != PipeOf(target)) record = record->next;
  return record;
}

// The pipe's record, or a new one; null without memory.
GammaRecord* Take(CDevPalette* palette, uint32_t target) {
  if (const GammaRecord* found = Find(palette, target)) return const_cast<GammaRecord*>(found);
  // The new record has only its link and target; the caller has to fill in both ramps.
  auto* record = new GammaRecord;
  if (!record) return nullptr;
  record->next = palette->ramps;
  record->target = target;
  return palette->ramps = record;
}

// The same once more, after a mode set: the finer ramp that it came from stays.
void Keep(GammaRecord* record, const GammaRamp256& ramp) {
  // Equal ramps leave the record untouched, because expanding 256 entries again would lose what
  // the finer ramp had between them.
  if (__builtin_memcmp(&record->request, &ramp, sizeof ramp) == 0) return;
  record->request = ramp;
  GammaRamp256To1024(ramp.red, record->ramps.red);
  GammaRamp256To1024(ramp.green, record->ramps.green);
  GammaRamp256To1024(ramp.blue, record->ramps.blue);
}

// A bit for each pipe on which the head's desktop lies, or would if nothing covered it.
uint32_t DesktopPipes(const CPdev* pdev) {
  uint32_t pipes = 0;
  for (uint32_t output = 0; output < kOutputs; ++output) {
    const int32_t pipe = OutputPipe(pdev->adapter->headTable, output);
    if (pipe >= 0 && pdev->displayHead->currentMode.outputMask & kMaskShownOn[output]) pipes |= 1u << pipe;
  }
  return pipes;
}

// Something else is on these pipes. The desktop has the ramp when it comes back; a view that the head shows, now.
BOOL SetForLater(CPdev* pdev, SetGammaRequest* request, uint32_t pipes) {
  const BOOL hasView = pdev->enabled && DisplayHasConfig(pdev->displayConfigs, pdev->displayHead, kConfigPartnerView);
  // -1 matches no pipe, since PipeOf gives 0 to 15.
  const int32_t viewed = hasView ? MirrorRecordPipe(pdev->adapter->headTable) : -1;
  GammaRecord* const first = pdev->palette->ramps;
  for (GammaRecord* record = first; record; record = record->next) {
    if (!(pipes >> PipeOf(record->target) & 1)) continue;
    request->target = record->target;
    // GammaRampApply finds this very record again and adds none, so the list doesn't change during
    // the walk.
    if (static_cast<int32_t>(PipeOf(record->target)) == viewed) GammaRampApply(pdev->palette, pdev, *request);
    else Keep(record, request->ramp);
  }
  // TRUE if there are records at all. A pipe that never had one gets none here.
  return first != nullptr;
}

}  // namespace

// Only the upper ten bits are compared: entry 5 may be anything from 320 to 383. A null ramp
// counts as straight.
BOOL GammaRampIsIdentity1024(const uint16_t* ramp) {
  if (ramp)
    for (uint32_t i = 0; i < 1024; ++i)
      if (ramp[i] >> 6 != static_cast<int32_t>(i)) return FALSE;
  return TRUE;
}

// 257 spreads eight bits over sixteen: 128 gives 32896 and 255 gives 65535. Here each entry has to
// match exactly.
BOOL GammaRampIsIdentity256(const uint16_t* ramp) {
  if (ramp)
    for (uint32_t i = 0; i < 256; ++i)
      if (ramp[i] != i * 257) return FALSE;
  return TRUE;
}

void GammaRamp1024To256(const uint16_t* from, uint16_t* to) {
  if (!from || !to) return;
  // A straight ramp gets its exact values. Interpolated from steps of 64, it would end at 65472
  // instead of 65535.
  if (GammaRampIsIdentity1024(from)) {
    for (uint32_t i = 0; i < 256; ++i) to[i] = static_cast<uint16_t>(i * 257);
    return;
  }
  for (int32_t i = 0; i < 255; ++i) {
    // Entry i lies at 1023 * i / 255 of the finer ramp. For i = 1 that is entry 4 and 3/255 of the
    // way to entry 5; for 254 it is entry 1018, so j + 1 stays inside. Entry 255 would read past
    // the end and is copied after the loop.
    const int32_t place = 1023 * i, j = place / 255, part = place % 255;
    to[i] = static_cast<uint16_t>(from[j] + ((from[j + 1] - from[j]) * part + 128) / 255);
  }
  to[255] = from[1023];
}

void GammaRamp256To1024(const uint16_t* from, uint16_t* to) {
  if (!from || !to) return;
  if (GammaRampIsIdentity256(from)) {
    for (uint32_t i = 0; i < 1024; ++i) to[i] = static_cast<uint16_t>(i << 6);
    return;
  }
  // Four steps go from one entry to the next, now and then five.
  for (int32_t i = 0, part = 0; i < 255; ++i, ++from, part -= 1023) {
    // `part` is the way from this entry to the next, in 1023rds, and grows by 255 per step. From
    // the first entry the steps are 0, 255, 510, 765 and, as a fifth, 1020. The next would be
    // 1275, which becomes 252 behind the second entry, where 252, 507, 762 and 1017 make only
    // four.
    const int32_t start = from[0], rise = from[1] - start;
    const auto put = [&] {
      *to++ = static_cast<uint16_t>(start + (rise * part + 511) / 1023);
      part += 255;
    };
#pragma GCC unroll 4
    for (int32_t step = 0; step < 4; ++step) put();
    if (part <= 1023) put();
  }
  // `from` now points to entry 255 and `to` past the end, so the last place gets the last value
  // without rounding.
  to[-1] = from[0];
}

// Only remembers the ramp and sends nothing to the outputs. The reduced copy is what
// GammaRampReload sends after a mode set.
BOOL GammaCacheStore(CDevPalette* palette, uint32_t target, const GammaRamp1024* ramps) {
  GammaRecord* record = Take(palette, target);
  if (!record) return FALSE;
  record->ramps = *ramps;
  GammaRamp1024To256(ramps->red, record->request.red);
  GammaRamp1024To256(ramps->green, record->request.green);
  GammaRamp1024To256(ramps->blue, record->request.blue);
  return TRUE;
}

BOOL GammaCacheLookup(const CDevPalette* palette, uint32_t target, GammaRamp1024* ramps) {
  const GammaRecord* record = ramps ? Find(palette, target) : nullptr;
  if (record) *ramps = record->ramps;
  return record != nullptr;
}

// Nothing is recorded unless the miniport both takes the request and accepts the ramp. Once it
// has, a record that finds no memory is no failure: the ramp is set, only a later reload won't
// know it. With `finer`, the record keeps those 1024 entries instead of ones expanded from 256.
BOOL GammaRampApply(CDevPalette* palette, CPdev* pdev, const SetGammaRequest& request, const GammaRamp1024* finer) {
  DevLockExpect(pdev->adapter);
  uint32_t accepted = 0;
  if (!MiniportRequest(pdev->miniport, kRequestSetGammaRamp, &request, &accepted) || !accepted) return FALSE;
  if (request.flags & kGammaReloadsPointers) {
    PointerPaletteChanged(pdev->adapter);
    if (CHeadLutSet* luts = pdev->headLuts; luts && luts->valid) {
      // The tables count as not uploaded after this, and the refresh draws the desktop again if
      // the device is on.
      luts->uploaded = 0;
      if (pdev->enabled) DisplayedSurfaceRefresh(pdev);
    }
  }
  GammaRecord* record = Take(palette, request.target);
  if (record && finer) {
    record->request = request.ramp;
    record->ramps = *finer;
    return TRUE;
  }
  if (record) Keep(record, request.ramp);
  return TRUE;
}

BOOL GammaRampReload(CDevPalette* palette, CPdev* pdev, uint32_t pipe) {
  constexpr uint32_t kAfterModeSet = 4 | kGammaReloadsPointers;
  CArenaBlock<SetGammaRequest> request(pdev);
  if (!request) return FALSE;
  request->target = GammaTarget(pipe);
  request->count = 256;
  request->flags = kAfterModeSet;
  GammaRamp256& ramp = request->ramp;
  // Sending the record's own ramp back leaves its finer one alone, since Keep finds no difference.
  // A pipe without a record gets a straight ramp, and a record of it.
  if (const GammaRecord* record = Find(palette, request->target)) {
    ramp = record->request;
  } else {
    for (uint32_t i = 0; i < 256; ++i) ramp.red[i] = ramp.green[i] = ramp.blue[i] = static_cast<uint16_t>(i * 257);
  }
  return GammaRampApply(palette, pdev, *request);
}

// The pipes found stand at the front, each once, and -1 fills the rest: cells on pipes 1, 1 and 2
// give 1, 2, -1, -1. Callers can stop at the first negative one.
BOOL HeadPipesOfPdev(CPdev* pdev, int32_t (&pipes)[4]) {
  uint32_t count = 0;
  for (int32_t& pipe : pipes) pipe = -1;
  CHeadTable* table = pdev->adapter->headTable;
  for (uint32_t cell = 0; table && cell < 4; ++cell) {
    const int32_t output = HeadOutputAtCell(table, cell, pdev->headIndex);
    if (output < 0) continue;  // or something else lies over it
    const int32_t pipe = OutputPipe(table, output);
    bool isListed = pipe < 0;
    for (uint32_t i = 0; i < count; ++i) isListed |= pipes[i] == pipe;
    if (!isListed) pipes[count++] = pipe;
  }
  return count != 0;
}

BOOL DDICALL DrvIcmSetDeviceGammaRamp(DHPDEV dhpdev, ULONG iFormat, PVOID lpRamp) {
  constexpr ULONG IGRF_RGB_256WORDS = 1;
  CPdev* pdev = PdevOf(dhpdev);
  CDevLockGuard lock(pdev);
  int32_t pipes[4];
  if (iFormat != IGRF_RGB_256WORDS) return FALSE;
  SetGammaRequest request = {0, 0, 256, kFromGraphicsEngine, *static_cast<const GammaRamp256*>(lpRamp)};
  // One bit for each of the 16 pipes that a target can name.
  constexpr uint32_t kAllPipes = 0xFFFF;
  // While the device is off, another one's desktop may have the head.
  if (!pdev->enabled || !HeadPipesOfPdev(pdev, pipes)) return SetForLater(pdev, &request, kAllPipes);
  BOOL applied = FALSE;
  // Starts with the pipes of the whole desktop and loses those that are set below. With pipes 0
  // and 1 (3) and only pipe 0 visible, 2 is left, and pipe 1 has its ramp kept for later.
  uint32_t covered = DesktopPipes(pdev);
  for (int32_t pipe : pipes) {
    if (pipe < 0) break;
    request.target = GammaTarget(pipe);
    applied = GammaRampApply(pdev->palette, pdev, request);
    covered &= ~(1u << pipe);
  }
  if (applied && covered) SetForLater(pdev, &request, covered);
  return applied;
}
