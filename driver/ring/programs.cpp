/*
 * Writes short runs of packets into one shared chunk, so that the ring can run them again by their
 * bus range alone. CmdProgramStoreAdd collects the programs and sums their sizes;
 * CmdProgramStoreBuild allocates that sum and has them written back to back through
 * CmdProgramBuild, which calls EmitProgram for the packets. Adding has to come before the first
 * build, because a chunk that has memory is not enlarged. The built flag tells whether a program's
 * range may be run, and releasing the store clears it.
 */
#include "driver/ring/programs.h"

#include <initializer_list>

#include "driver/core/device_lock.h"
#include "driver/core/settings.h"

namespace {

// The engine fetches this much at a time from pages on the bus.
constexpr uint32_t kBusFetchWords = 16;

}  // namespace

// Rounds the packets plus 8 bytes up to a multiple of 64: 9 words give 36 + 71 = 107, cut to 64,
// and 15 words give 131, cut to 128. That leaves room for padding to 16 words.
CCmdProgram::CCmdProgram(CPdev* pdev, uint32_t words)
    : chunk(pdev->adapter, pdev->headIndex), pdev(pdev), bytes((4 * words + 71) & ~63u) {}

BOOL CCmdProgram::CmdProgramBuild(uint32_t memoryKind, uint8_t* memory, uint32_t busAddress) {
  // Cleared first, so that a failure below doesn't leave an old range marked as runnable.
  built = FALSE;
  if (!CmdChunkAttachMemory(&chunk, memoryKind, bytes, memory, busAddress)) return FALSE;
  writeIndex = 0;
  if (!EmitProgram()) return FALSE;

  // Pad packets complete the last fetch: 9 words become 16, so the range is 64 bytes long instead
  // of 36.
  if (chunk.placementKind == kMemoryBus)
    while (writeIndex % kBusFetchWords) reinterpret_cast<uint32_t*>(memory)[writeIndex++] = PacketHeader(kPktPad);
  rangeStart = busAddress;
  // The kind fits into bits 0-1 as long as busAddress is a multiple of 4.
  rangeEnd = (busAddress + 4 * writeIndex) | chunk.placementKind;
  return built = TRUE;
}

BOOL CStatePrelude2d::EmitProgram() {
  if (pdev->bitmapFormat != BMF_16BPP && pdev->bitmapFormat != BMF_32BPP) return FALSE;
  Emit<kPktStageInput, kPktStageOutput, kPktStageConstants, kPktStageConstants + 1>(0x07000000, 0x00400000, 0x03FF03FF,
                                                                                    0x03FF03FF);
  Emit<kPktBlend, kPktUnitControl + 1, kPktUnitControl>(0, 0x0001000E, 0x00040101);
  return TRUE;
}

BOOL CStatePrelude2dExt::EmitProgram() {
  const ColourTableImage& table = pdev->colourTable;
  if (!table.ready) return FALSE;
  // One row of 256 entries, whatever shape the image has.
  constexpr uint32_t kKept = 0xC0E0C000, kHeightMask = 0x3FFF;
  constexpr uint32_t kShape = 256 | static_cast<uint32_t>(Tiling::Source) << 16 | 3 << 19;
  // kKept clears just the bits that are filled anew: 0-13 with the width, 16-20 with the tiling
  // and the 3, 24-29 with the format.
  const uint32_t layout = (table.widthFormat & kKept) | kShape | (table.format & 0x3F) << 24;
  Emit<kPktControl, kPktStageInput, kPktStageOutput, kPktBlend>(0x002410CC, 64, 0x00400400, 0);
  Emit<kPktUnitControl + 2, kPktUnitControl + 1, kPktUnitAddress, kPktUnitLayout>(0x0001000A, 0x00800104, table.address,
                                                                                  layout);
  Emit<kPktUnitHeight, kPktUnitControl>((table.heightDepth & ~kHeightMask) | 1, 0x00040401);
  return TRUE;
}

// ---- Store ----------------------------------------------------------------------------------------------------------

void CmdProgramStoreAdd(CCmdProgramStore* store, CCmdProgram* program) {
  store->totalBytes += program->CmdProgramSize();
  // Added at the front, so the programs lie in memory in the reverse order of their adding.
  program->next = store->programs;
  store->programs = program;
}

BOOL CmdProgramStoreBuild(CCmdProgramStore* store) {
  CCmdBufferChunk* chunk = &store->chunk;
  DevLockExpect(chunk->adapter);
  if (!store->built) {
    ChunkRequest request;
    PlacementListFill(&request.placements, chunk->adapter, store->totalBytes, store->totalBytes);
    if (!CmdChunkAllocate(chunk, request)) return FALSE;
    store->built = TRUE;
  }

  uint8_t* memory = CmdChunkMap(chunk, TRUE);
  if (!memory) {
    for (CCmdProgram* program = store->programs; program; program = program->next) program->CmdProgramInvalidate();
    return FALSE;
  }
  uint32_t offset = 0;
  for (CCmdProgram* program = store->programs; program; program = program->next) {
    // A program that stays unbuilt keeps its room, so the offsets still agree with totalBytes.
    program->CmdProgramBuild(chunk->memoryKind, memory + offset, chunk->busBase + offset);
    offset += program->CmdProgramSize();
  }
  CmdChunkUnmap(chunk);
  return TRUE;
}

void CmdProgramStoreRelease(CCmdProgramStore* store) {
  for (CCmdProgram* program = store->programs; program; program = program->next) program->CmdProgramInvalidate();
  CmdChunkFree(&store->chunk);
  store->built = FALSE;
}

void CmdProgramStoreModeChange(CCmdProgramStore* store, BOOL enable) {
  // Enabling writes everything anew, as the preludes depend on bitmapFormat and colourTable.
  if (enable) CmdProgramStoreBuild(store);
  else if (store->chunk.placementKind == kMemoryVideo) CmdProgramStoreRelease(store);
}

BOOL CmdProgramModuleInit(CPdev* pdev) {
  DevicePrograms& programs = pdev->programs;
  programs.store = new CCmdProgramStore(pdev);
  programs.prelude2d = new CStatePrelude2d(pdev);
  programs.prelude2dExt = new CStatePrelude2dExt(pdev);
  if (!programs.store || !programs.prelude2d || !programs.prelude2dExt) {
    // This deletes textGamma too, which isn't set yet, so the pointers have to be null before the
    // call.
    CmdProgramModuleCleanup(pdev);
    return FALSE;
  }
  programs.textGamma = TextGammaProgramCreate(pdev, SettingValue(pdev, Setting::AlphaTextGamma));
  for (CCmdProgram* program : {programs.prelude2d, programs.textGamma, programs.prelude2dExt, programs.pointer})
    if (program) CmdProgramStoreAdd(programs.store, program);
  return TRUE;
}

void CmdProgramModuleCleanup(CPdev* pdev) {
  DevicePrograms& programs = pdev->programs;
  // The release walks the list, so it comes before the programs are deleted.
  if (programs.store) CmdProgramStoreRelease(programs.store);
  delete programs.prelude2d;
  delete programs.textGamma;
  delete programs.prelude2dExt;
  delete programs.store;
  programs.store = nullptr;
  programs.prelude2d = programs.textGamma = programs.prelude2dExt = nullptr;
}
