// Short runs of packets that are built once and executed as often as wanted: the ring only gets
//   ring->Emit<kPktRangeStart, kPktRangeEnd>(program->rangeStart, program->rangeEnd);
#pragma once

#include "driver/ring/command_buffer.h"

class CCmdProgram : public DevObject {
 public:
  CCmdProgram(CPdev* pdev, uint32_t words);
  virtual ~CCmdProgram() = default;

  // TRUE when the program can be run. One that has nothing to say in the device's present state stays unbuilt.
  virtual BOOL CmdProgramBuild(uint32_t memoryKind, uint8_t* memory, uint32_t busAddress);
  virtual void CmdProgramInvalidate() { built = FALSE; }
  virtual uint32_t CmdProgramSize() { return bytes; }

  CCmdBufferChunk chunk;  // describes the store's memory
  CPdev* pdev;
  CCmdProgram* next = nullptr;  // in the store
  uint32_t built = FALSE;
  uint32_t bytes;
  uint32_t writeIndex = 0;
  uint32_t rangeStart = 0;
  uint32_t rangeEnd = 0;  // memory kind in bits 0-1

 protected:
  virtual BOOL EmitProgram() { return FALSE; }

  template <uint8_t... registers, class... Values>
  void Emit(Values... values) {
    static_assert(sizeof...(registers) == sizeof...(values) && sizeof...(values) <= 4);
    uint32_t* at = reinterpret_cast<uint32_t*>(chunk.cpuBase) + writeIndex;
    *at = PacketHeader(registers...);
    ((*++at = values), ...);
    writeIndex += 1 + sizeof...(values);
  }
};

// All programs of a device, back to back in one chunk.
struct CCmdProgramStore : DevObject {
  explicit CCmdProgramStore(CPdev* pdev) : chunk(pdev->adapter, pdev->headIndex) {}

  CCmdBufferChunk chunk;
  uint32_t totalBytes = 0;
  CCmdProgram* programs = nullptr;
  uint32_t built = FALSE;  // the chunk has memory
};

void CmdProgramStoreAdd(CCmdProgramStore* store, CCmdProgram* program);
// Builds every program, again if need be.
BOOL CmdProgramStoreBuild(CCmdProgramStore* store);
void CmdProgramStoreRelease(CCmdProgramStore* store);
// What lies in local memory doesn't outlive a change of the mode.
void CmdProgramStoreModeChange(CCmdProgramStore* store, BOOL enable);

// Plain texturing for rectangles.
class CStatePrelude2d final : public CCmdProgram {
 public:
  explicit CStatePrelude2d(CPdev* pdev) : CCmdProgram(pdev, 9) {}

 private:
  BOOL EmitProgram() override;
};

// The same through the device's colour table.
class CStatePrelude2dExt final : public CCmdProgram {
 public:
  explicit CStatePrelude2dExt(CPdev* pdev) : CCmdProgram(pdev, 13) {}

 private:
  BOOL EmitProgram() override;
};

// The gamma of smoothed text, in tenths. Null: there is none, and text is drawn without.
CCmdProgram* TextGammaProgramCreate(CPdev* pdev, uint32_t tenths);

BOOL CmdProgramModuleInit(CPdev* pdev);
void CmdProgramModuleCleanup(CPdev* pdev);
