/*
 * Puts programs where the 3D engine can run them and decides when their place may be used again.
 * They go either into chunks of system pages, handed out in a ring, or into the engine's own area,
 * which is written through registers while the engine is idle. A program that leaves its last
 * register place waits on a list until a fence is put behind its work; its chunks may be
 * overwritten once that fence has passed. Resident programs are loaded first and lie below
 * firstDynamic_, which group changes and the ring don't touch. Callers of the loading and freeing
 * paths hold the device lock.
 */
#include "driver/shaders/program_library.h"

#include <iterator>

#include "driver/core/board_memory.h"
#include "driver/core/chip_revision.h"
#include "driver/core/device_lock.h"
#include "driver/core/settings.h"
#include "driver/ring/fences.h"
#include "driver/ring/frame_writer.h"
#include "driver/shaders/composer.h"
#include "driver/shaders/self_test.h"
#include "driver/shaders/shader_users.h"
#include "platform/sizes.h"

namespace {

// Has to hold kSlots chunks and what aligning the first one may cost; AllocatePages asserts it.
constexpr uint32_t kPageCount = 256;
// Start addresses count thirds of bytes, and their two lowest bits are the memory's kind.
constexpr uint32_t kBaseAlignment = 384;

// ---- Preloaded programs ---------------------------------------------------------------------------------------------
// The engine assembles, clips and fills by itself, so these programs only have to be there.

struct PreloadedProgram {
  uint32_t kind, bytes;
};
// `kind` is the index into programs_. No length may exceed kLongestIdleImage, since IdleImage
// counts back from the end of an array of that size; the last row uses it up.
constexpr PreloadedProgram kPreloaded[] = {{kProgram3dMode, 120},
                                           {0, 168},
                                           {14, 684},
                                           {1, 348},
                                           {2, 300},
                                           {3, 180},
                                           {6, 564},
                                           {8, 228},
                                           {9, 504},
                                           {11, 192},
                                           {16, 4932}};
// The first four have 120 bytes, and from there each light program is 24 longer than the one
// before: 144 for index 4, 216 for index 7.
constexpr uint32_t LightProgramBytes(uint32_t index) { return index < 4 ? 120 : 144 + 24 * (index - 4); }

// These never leave program memory. The last one is too long for the engine's area.
constexpr uint32_t kResidentKinds[] = {6, 8, 9, 11, 16};
// The order of the kinds above matters, as the area takes the first four: 564 + 228 + 504 + 192 =
// 1488 of its 6144 bytes. The 4932 of kind 16 wouldn't fit into the 4656 left.
constexpr uint32_t kResidentInArea = 4;

// The image is shared and constant, so it is not owned. isStatic keeps FindRun from offering the
// program's chunks to another.
CHwProgram* CreatePreloaded(uint32_t bytes) {
  auto* program = new CHwProgram;
  if (!program) return nullptr;
  SetProgramImage(program, IdleImage(bytes), bytes, 0, kProgramEntry, 0);
  program->isStatic = 1;
  return program;
}

}  // namespace

// Draining the commands isn't enough, as the vertex engine may still be working on them. The
// second loop asks for idleness again, since it may have changed while the room was read; the last
// one waits until no program runs.
void WaitEngineIdle(CAdapter* adapter) {
  constexpr uint32_t kIgnored = 0x80040, kIdle = 0x63A78001;
  constexpr uint32_t kRoomMask = 0xFFF, kAllRoom = 0x100, kProgramsRun = 3u << 24;
  const auto isIdle = [&] { return (RegRead(adapter, kMmioProgramStatus) & ~kIgnored) == kIdle; };
  EngineDrainWait(adapter);
  while (!isIdle()) KernelPause("idle vertex engine");
  while ((RegRead(adapter, kMmioProgramRoom) & kRoomMask) != kAllRoom || !isIdle()) KernelPause("empty vertex engine");
  while (RegRead(adapter, kMmioFetchStatus) & kProgramsRun) KernelPause("end of the vertex programs");
}

// Returns the serial that tells when the work emitted so far is done. The inner block ends the
// frame before the buffer is flushed.
uint32_t EmitSyncFence(CAdapter* adapter) {
  CIndirectCmdBuffer* buffer = adapter->indirectBuffer;
  uint32_t serial;
  {
    PacketFrame frame(buffer, 2);
    serial = NextFenceSerial(adapter->shared);
    frame.Emit<kPktFenceTag>(serial | kTagWriteBack | kTagNotification);
  }
  buffer->rangeStartFlags = kRangeFramed;
  DmaFlush(buffer);
  return serial;
}

void UploadToEngine(CAdapter* adapter, uint32_t at, const HwInstruction* image, uint32_t bytes) {
  // The engine may be running what lies there. Draws that wait for somebody's kick still have to.
  DmaFlush(adapter->indirectBuffer);
  adapter->commandRing->MarkedKick();
  WaitEngineIdle(adapter);
  // The index counts instructions, and is written once; the words then follow in order through a
  // single register. `at` therefore has to be a multiple of an instruction's size.
  RegWrite(adapter, kMmioProgramIndex, at / sizeof(HwInstruction));
  for (const HwInstruction* end = image + bytes / sizeof(HwInstruction); image != end; ++image) {
    for (uint32_t word : image->words) RegWrite(adapter, kMmioProgramWord, word);
  }
}

// ---- The library ----------------------------------------------------------------------------------------------------

CProgramLibrary::CProgramLibrary(CAdapter* adapter, BOOL* ok) : adapter(adapter) {
  composer = new CProgramComposer;
  *ok = composer && CreatePrograms();
  // The caller deletes the library after a failure, and the destructor then takes care of the
  // programs that were made.
  if (!*ok) return;
  ProgramLibReadOptions();
  ProgramLibSetupMemory();
}

CProgramLibrary::~CProgramLibrary() {
  // The reset comes first: it waits until the engine is idle, so nothing is fetched from the pages
  // when they are freed, and it takes the programs out of their places before they are deleted.
  ProgramMemReset(TRUE);
  FreePages();
  for (CHwProgram* program : programs_) DeleteProgram(program);
  for (CHwProgram* program : lightPrograms_) DeleteProgram(program);
  delete composer;
}

BOOL CProgramLibrary::CreatePrograms() {
  for (const PreloadedProgram& row : kPreloaded) {
    if (!(programs_[row.kind] = CreatePreloaded(row.bytes))) return FALSE;
  }
  for (uint32_t i = 0; i < kLightPrograms; ++i) {
    if (!(lightPrograms_[i] = CreatePreloaded(LightProgramBytes(i)))) return FALSE;
  }
  return TRUE;
}

// `index` counts for light programs alone. Numbers out of range give null.
CHwProgram* CProgramLibrary::ProgramForKind(uint32_t kind, uint32_t index) const {
  if (kind == kProgramsOfLights) return index < kLightPrograms ? lightPrograms_[index] : nullptr;
  return kind < kProgramKinds ? programs_[kind] : nullptr;
}

void CProgramLibrary::ProgramLibReadOptions() {
  const CDeviceFeatureSet* settings = adapter->settings;
  inMemory_ = SettingValue(settings, Setting::VECacheMode) & 1;
  constexpr uint32_t kAsChipPrefers = 0, kClipLater = 2;
  const uint32_t clippingType = SettingValue(settings, Setting::ClippingType);
  // Without a preference in the settings the chip decides; a value other than these two means not
  // to clip later.
  clipVariant = clippingType == kClipLater || (clippingType == kAsChipPrefers && IsLaterChip(adapter->chipWord));
}

// ---- Pages ----------------------------------------------------------------------------------------------------------

void CProgramLibrary::ProgramLibSetupMemory() {
  // Resets before the pages go, because the engine may still run programs from them when the mode
  // changes.
  ProgramMemReset(TRUE);
  FreePages();
  // Without pages the engine's area has to do.
  if (inMemory_ && !AllocatePages()) inMemory_ = 0;
  ProgramLibLoadResident();
}

BOOL CProgramLibrary::AllocatePages() {
  constexpr uint32_t kBusPages = kCapManyChunks | kCapBusPages;
  const uint32_t capabilities = adapter->shared->capabilities;
  uint32_t address = 0;
  // Non-local memory is tried first. If it is refused, bus pages are tried even where the
  // capabilities don't list them.
  const bool tryNonLocal = !SettingValue(adapter->settings, Setting::ForcePCIAllocation) && capabilities & kCapNonLocal;
  if (tryNonLocal && AllocSysPagesType34(adapter, kPageCount, &pages_, &address)) {
    freePages_ = FreeSysPagesType34;
    memoryKind_ = capabilities & kCapNonLocalAsBus ? kMemoryBus : kMemoryNonLocal;
  } else if ((tryNonLocal || (capabilities & kBusPages) == kBusPages) &&
             AllocSysPages(adapter, kPageCount, &pages_, &address)) {
    freePages_ = FreeSysPages;
    memoryKind_ = kMemoryBus;
  } else {
    pages_ = nullptr;
    return FALSE;
  }
  static_assert(kSlots * kProgramChunkBytes + kBaseAlignment <= kPageCount * kPageBytes);
  // For an address of 4096 this gives 11 * 384 = 4224, and base_ lies 128 bytes into the pages.
  // 4224 / 3 = 1408 has its two lowest bits clear, as memoryKind_ needs them.
  baseAddress_ = (address + kBaseAlignment - 1) / kBaseAlignment * kBaseAlignment;
  base_ = static_cast<uint8_t*>(pages_) + (baseAddress_ - address);
  return TRUE;
}

void CProgramLibrary::FreePages() {
  // Pages go back through the function that matches their allocation, which AllocatePages has
  // noted.
  if (pages_) freePages_(adapter, pages_);
  pages_ = nullptr;
}

void CProgramLibrary::ProgramMemReset(BOOL all) {
  DevLockExpect(adapter);
  DmaFlush(adapter->indirectBuffer);
  WaitEngineIdle(adapter);
  // With the engine idle nothing can still run, so the uses end with serial 0 and no fence is
  // needed.
  for (uint32_t place = 0; place < kPlaces; ++place) Unbind(place);
  EndUses(0);

  // Without `all` the resident programs stay where they are, and loading goes on right behind
  // them.
  const uint32_t from = all ? 0 : firstDynamic_;
  for (uint32_t i = from; i < kSlots; ++i) {
    if (slots_[i].program) slots_[i].program->isResident = 0;
    slots_[i] = {};
  }
  nextSlot_ = firstDynamic_ = from;
  if (all) residentBytes_ = 0;
  areaBytes_ = residentBytes_;
  hasChanged_ = 1;
  StartAddressesLost(adapter);
}

// Needs a full reset just before, so that loading starts at slot 0. What lies below nextSlot_
// afterwards is permanent. In memory these programs take 1 + 1 + 1 + 1 + 4 = 8 chunks.
void CProgramLibrary::ProgramLibLoadResident() {
  const uint32_t count = inMemory_ ? std::size(kResidentKinds) : kResidentInArea;
  for (uint32_t i = 0; i < count; ++i) LoadEngineProgram(programs_[kResidentKinds[i]], kProgramEntry);
  firstDynamic_ = nextSlot_;
  residentBytes_ = areaBytes_;
}

void CProgramLibrary::ProgramLibReload() {
  ProgramMemReset(TRUE);
  ProgramLibLoadResident();
  SendMode();
}

void CProgramLibrary::ProgramLibCheckMode() {
  // If pages were refused, inMemory_ is 0 while the setting still asks for 1, so the next check
  // tries to get them again.
  if (inMemory_ == (SettingValue(adapter->settings, Setting::VECacheMode) & 1)) return;
  ProgramLibReadOptions();
  ProgramLibSetupMemory();
}

void CProgramLibrary::SendMode() const { RegWrite(adapter, kMmioProgramSource, inMemory_); }

BOOL CProgramLibrary::TakeMemoryChange() {
  // Reading clears the flag, so one caller alone learns of a change and has to act on it.
  const BOOL changed = hasChanged_;
  hasChanged_ = 0;
  return changed;
}

// ---- What the engine runs -------------------------------------------------------------------------------------------

void CProgramLibrary::BindProgram(uint32_t place, CHwProgram* program) {
  // Without this, binding the same program again would send it through Unbind and onto the
  // unfenced list while it is still in use.
  if (bound_[place] == program) return;
  Unbind(place);
  bound_[place] = program;
  program->boundPlaces |= 1u << place;
}

void CProgramLibrary::Unbind(uint32_t place) {
  CHwProgram* program = bound_[place];
  if (!program) return;
  bound_[place] = nullptr;
  program->boundPlaces &= ~(1u << place);
  // Another place may still hold the program, or it may be on the list already. The list has a
  // single link for each program, so entering it twice would break the chain.
  if (program->boundPlaces || program->isUnfenced) return;
  program->isUnfenced = 1;
  program->nextUnfenced = unfenced_;
  unfenced_ = program;
}

// Draws that are still in the command buffer run programs too, so the fence has to go the same way.
void CProgramLibrary::FenceUses() {
  if (unfenced_) EndUses(EmitSyncFence(adapter));
}

void CProgramLibrary::EndUses(uint32_t serial) {
  // One serial serves the whole list, as it stands behind the work of all of them.
  for (; unfenced_; unfenced_ = unfenced_->nextUnfenced) {
    unfenced_->lastUse = serial;
    unfenced_->isUnfenced = 0;
  }
}

void CProgramLibrary::InvalidateCachedProgram(CHwProgram* program, CHwProgram** recent) {
  DevLockExpect(adapter);
  // Each step gives up one way to reach the program: register places, then the unfenced list, then
  // its chunks, then the caller's recent ones. The fence has to come before Free, which copies
  // lastUse into the slots. Afterwards the library holds no pointer to the program, and it may be
  // deleted or changed.
  for (uint32_t place = 0; program->boundPlaces; ++place) {
    if (program->boundPlaces >> place & 1) Unbind(place);
  }
  if (program->isUnfenced) FenceUses();
  if (program->isResident) Free(program);
  for (uint32_t i = 0; recent && i < kRecentPrograms; ++i) {
    if (recent[i] == program) recent[i] = nullptr;
  }
}

void CProgramLibrary::Free(CHwProgram* program) {
  ProgramMemSlot* slot = &slots_[program->firstChunk];
  // The chunks keep the fence serial, so they aren't overwritten before the engine is done with
  // them, even if the program itself is deleted. `run` stays too, which lets FindRun step over the
  // whole stretch.
  for (uint32_t i = slot->run; i; --i, ++slot) {
    slot->program = nullptr;
    slot->lastUse = program->lastUse;
  }
  program->isResident = 0;
  hasChanged_ = 1;
}

void CProgramLibrary::HwProgramRebuild(CHwProgram* program) {
  // Must come before the image changes, because the loaded copy would otherwise still count as
  // resident.
  InvalidateCachedProgram(program, nullptr);
  program->current = program->compiled[program->settings[kPropTexcoordProcessing] ? 0 : 1];
  // The image and its size are asked for again after this, since the settings may have changed
  // both.
  ShaderObjEmitFixed(program->current);
  SetProgramImage(program, ShaderObjGetImage(program->current), ShaderObjGetImageSize(program->current), 0,
                  kProgramEntry, 0);
}

// ---- Loading --------------------------------------------------------------------------------------------------------

BOOL CProgramLibrary::Load(CHwProgram* program) {
  DevLockExpect(adapter);
  if (!program->imageBytes) return FALSE;
  return program->isResident = inMemory_ ? ProgramMemLoad(program) : ProgramRegUpload(program);
}

// The engine's area has no eviction: a new group simply takes back all that isn't resident. The
// old code stays there until the next upload, which waits for the engine first.
void CProgramLibrary::BeginProgramGroup() {
  if (inMemory_) return;
  while (nextSlot_ > firstDynamic_) {
    ProgramMemSlot& slot = slots_[--nextSlot_];
    if (slot.program) slot.program->isResident = 0;
    slot = {};
  }
  areaBytes_ = residentBytes_;
}

BOOL CProgramLibrary::ProgramRegUpload(CHwProgram* program) {
  constexpr uint32_t kAreaBytes = 6144;
  // An image that would fill the area to its last byte is refused as well. So areaBytes_ stays
  // below the limit and the subtraction can't wrap.
  if (program->imageBytes >= kAreaBytes - areaBytes_) return FALSE;
  UploadToEngine(adapter, areaBytes_, program->image, program->imageBytes);
  EndUses(0);  // the engine was idle
  program->codeAddress = areaBytes_ / 3;
  program->firstChunk = nextSlot_;
  // In the area a slot stands for one program of whatever length, not for a chunk; the position in
  // bytes comes from areaBytes_.
  slots_[nextSlot_++] = {program, 1, 0};
  areaBytes_ += program->imageBytes;
  return TRUE;
}

BOOL CProgramLibrary::ProgramMemLoad(CHwProgram* program) {
  uint32_t first;
  if (!ProgramMemAlloc(program->chunkCount, &first)) return FALSE;
  const uint32_t offset = first * kProgramChunkBytes;
  MemCopyBytes(base_ + offset, program->image, program->imageBytes);
  // With a base of 4224, chunk 8 begins at 4224 + 12288 = 16512, which gives 5504 before the
  // memory kind is added.
  program->codeAddress = (baseAddress_ + offset) / 3 | memoryKind_;
  program->firstChunk = first;
  // `run` counts the chunks left to the program's end, so three chunks get 3, 2 and 1. From
  // whichever chunk a search starts, it can jump right behind the program.
  for (uint32_t run = program->chunkCount; run; --run, ++first) slots_[first] = {program, run, 0};
  return TRUE;
}

inline BOOL CProgramLibrary::ProgramMemAlloc(uint32_t count, uint32_t* first) {
  // Programs that were unbound lately need a real serial first, or the search can't tell when they
  // are done.
  FenceUses();
  if (!FindRun(nextSlot_, count, FALSE, first) && !FindRun(firstDynamic_, count, FALSE, first)) {
    // Asks whether waiting can help at all. It can't if static programs and those that may not be
    // evicted leave no run long enough.
    if (!FindRun(firstDynamic_, count, TRUE, first)) return FALSE;
    // Whoever loads a program writes start addresses next: those that the engine has now don't count any more. Programs
    // that can't be evicted are among the new ones.
    for (uint32_t place = 0; place < kPlaces; ++place) {
      if (bound_[place] && bound_[place]->evictable) Unbind(place);
    }
    // Those just unbound need a fence too, or the loop below would wait for ever.
    FenceUses();
    while (!FindRun(firstDynamic_, count, FALSE, first)) KernelPause("program memory");
  }
  Evict(*first, count);
  nextSlot_ = *first + count < kSlots ? *first + count : firstDynamic_;
  return TRUE;
}

// Looks for chunks in a row that may be overwritten: now, or, with `evenInUse`, some time.
BOOL CProgramLibrary::FindRun(uint32_t from, uint32_t count, BOOL evenInUse, uint32_t* first) const {
  const auto blocks = [&](const ProgramMemSlot& slot) {
    const CHwProgram* program = slot.program;
    // An empty slot isn't free at once: the engine may still run what lay there until the fence
    // has passed.
    if (!program) return !evenInUse && !FencePassed(adapter->shared, slot.lastUse);
    return program->isStatic || !program->evictable || (!evenInUse && IsInUse(program));
  };
  // `start` is where the run under test begins, and i the next slot to look at. A blocking slot
  // moves `start` behind its program. Looking for 2 from slot 8, with a blocking program in 8 to
  // 10, a free slot 11 and a finished program in 12 and 13, moves `start` to 11 and then i to 14,
  // which is enough.
  for (uint32_t start = from, i = from; count <= kSlots - start;) {
    const ProgramMemSlot& slot = slots_[i];
    i += slot.run ? slot.run : 1;
    if (blocks(slot)) {
      start = i;
    } else if (i >= start + count) {
      *first = start;
      return TRUE;
    }
  }
  return FALSE;
}

// The caller gives the chunks to another program.
inline void CProgramLibrary::Evict(uint32_t first, uint32_t count) {
  // The last program may reach beyond the run. It loses its residency as a whole, and its chunks
  // behind the run are cleared at the end; those inside are for the caller to fill.
  uint32_t i = first;
  while (i < first + count) {
    const ProgramMemSlot& slot = slots_[i];
    if (slot.program) slot.program->isResident = 0;
    // The engine may still keep what it has run from here.
    if (slot.run) hasChanged_ = 1;
    i += slot.run ? slot.run : 1;
  }
  while (i > first + count) slots_[--i] = {};
}

// ---- The board's library --------------------------------------------------------------------------------------------

void ProgramLibraryReload(CPdev* pdev) { pdev->adapter->programLibrary->ProgramLibReload(); }

BOOL ProgramLibModuleInit(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  // The first device makes the library, and later ones share it and only follow a change of the
  // cache setting.
  if (IsSolePdev(pdev)) {
    BOOL ok = FALSE;
    auto* library = new CProgramLibrary(adapter, &ok);
    if (!ok) {
      delete library;
      return FALSE;
    }
    adapter->programLibrary = library;
    if (SettingValue(pdev, Setting::TessaryEnable) && SettingValue(pdev, Setting::PerformCRegCheck)) {
      EngineSelfTest(library, kSelfTestRounds);
    }
  } else {
    adapter->programLibrary->ProgramLibCheckMode();
  }
  // Sent after either branch, because setting up memory may have fallen back to the engine's area.
  adapter->programLibrary->SendMode();
  return TRUE;
}

void ProgramLibModuleUninit(CPdev* pdev) {
  // While other devices remain, the library has to stay for them.
  if (!IsSolePdev(pdev)) return;
  delete pdev->adapter->programLibrary;
  pdev->adapter->programLibrary = nullptr;
}
