// What the 3D engine executes: the board's preloaded programs, and the memory that it runs every program from.
#pragma once

#include "driver/chip/serials.h"
#include "driver/shaders/hw_program.h"

class CProgramComposer;

// Kinds of preloaded programs. The others have none.
enum ProgramKind : uint32_t {
  kProgramsOfLights = 4,  // 16 of them, for 1 to 16 lights
  kProgram3dMode = 15,
  kProgramKinds = 17
};
inline constexpr uint32_t kLightPrograms = 16;

inline constexpr uint32_t kProgramNotLoaded = 0xFFFFFFFF;
inline constexpr uint32_t kRecentPrograms = 5;  // that a context remembers

// One for each board. Everything here runs under the device lock.
//
// Programs run from 1 MB of system memory, in chunks that go round, or, without such memory, from a small area in the
// engine. Who writes the engine's start addresses loads the programs first and then says where they are bound:
//
//   library->BeginProgramGroup();
//   address = library->LoadEngineProgram(program, entry);
//   library->BindProgram(place, program);
class CProgramLibrary : public DevObject {
 public:
  CProgramLibrary(CAdapter* adapter, BOOL* ok);
  ~CProgramLibrary();
  CProgramLibrary(const CProgramLibrary&) = delete;
  CProgramLibrary& operator=(const CProgramLibrary&) = delete;

  // Null for a kind without a program. `index` counts light programs.
  CHwProgram* ProgramForKind(uint32_t kind, uint32_t index) const;

  // The engine's area holds the resident programs and those of one group: the last group's are gone after this.
  void BeginProgramGroup();
  // The start address of an entry. kProgramNotLoaded: there is no room for the program, nor will there be any.
  uint32_t LoadEngineProgram(CHwProgram* program, uint32_t entry) {
    if (!program->isResident && !Load(program)) return kProgramNotLoaded;
    return program->startAddress = program->codeAddress + 4 * program->entries[entry];
  }
  // The program stays in memory until another one takes its place and the engine has done what came before.
  void BindProgram(uint32_t place, CHwProgram* program);
  static constexpr uint32_t kPlaces = 16;

  // Before a program is deleted, or gets another image. `recent` may be null.
  void InvalidateCachedProgram(CHwProgram* program, CHwProgram** recent);
  // A compiled program's settings have changed.
  void HwProgramRebuild(CHwProgram* program);
  // TRUE while the engine may run it without another load.
  BOOL IsInUse(const CHwProgram* program) const {
    return program->boundPlaces || program->isUnfenced || !FencePassed(adapter->shared, program->lastUse);
  }
  // Frees what was loaded; resident programs too when `all` is set.
  void ProgramMemReset(BOOL all);
  // TRUE once after program memory has changed: the engine then has to drop what it keeps of it.
  BOOL TakeMemoryChange();

  void ProgramLibReload();
  void ProgramLibCheckMode();
  void ProgramLibLoadResident();
  void SendMode() const;
  BOOL IsInMemory() const { return inMemory_; }

  CAdapter* const adapter;
  CProgramComposer* composer = nullptr;
  uint32_t clipVariant = 0;

 private:
  struct ProgramMemSlot {
    CHwProgram* program;  // null: free as soon as lastUse has passed
    uint32_t run;         // chunks from here to the end of the program
    uint32_t lastUse;
  };
  static constexpr uint32_t kSlots = 682;

  BOOL CreatePrograms();
  void ProgramLibReadOptions();
  void ProgramLibSetupMemory();
  BOOL AllocatePages();
  void FreePages();

  BOOL Load(CHwProgram* program);
  BOOL ProgramMemLoad(CHwProgram* program);
  BOOL ProgramRegUpload(CHwProgram* program);
  BOOL ProgramMemAlloc(uint32_t count, uint32_t* first);
  BOOL FindRun(uint32_t from, uint32_t count, BOOL evenInUse, uint32_t* first) const;
  void Evict(uint32_t first, uint32_t count);
  void Free(CHwProgram* program);
  void Unbind(uint32_t place);
  void FenceUses();
  void EndUses(uint32_t serial);  // of the fence behind them, 0 when they are over

  CHwProgram* programs_[kProgramKinds] = {};
  CHwProgram* lightPrograms_[kLightPrograms] = {};
  CHwProgram* bound_[kPlaces] = {};
  CHwProgram* unfenced_ = nullptr;  // no longer bound; no fence behind their last use yet

  // Program memory.
  BOOL (*freePages_)(CAdapter*, void*) = nullptr;
  void* pages_ = nullptr;
  uint8_t* base_ = nullptr;  // of the first chunk
  uint32_t baseAddress_ = 0;
  uint32_t memoryKind_ = 0;
  uint32_t inMemory_ = 1;
  uint32_t hasChanged_ = 0;
  ProgramMemSlot slots_[kSlots] = {};
  uint32_t nextSlot_ = 0;      // where the next search starts
  uint32_t firstDynamic_ = 0;  // behind the resident programs

  // The engine's area. There a program has one slot.
  uint32_t areaBytes_ = 0;
  uint32_t residentBytes_ = 0;
};

// Writes a program into the area that the engine has for them, from this byte on.
void UploadToEngine(CAdapter* adapter, uint32_t at, const HwInstruction* image, uint32_t bytes);
// Until the engine has done everything, programs included.
void WaitEngineIdle(CAdapter* adapter);
// Puts a fence behind all work so far and hands it over. The result is its serial.
uint32_t EmitSyncFence(CAdapter* adapter);

void ProgramLibraryReload(CPdev* pdev);
BOOL ProgramLibModuleInit(CPdev* pdev);
void ProgramLibModuleUninit(CPdev* pdev);
