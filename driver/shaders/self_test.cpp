/*
 * Fills the 3D engine's constant memory with bit patterns by way of a program and reads the
 * entries back through registers. EngineSelfTest loads and starts the program once; each round
 * then sends four patterns, waits until the engine is idle and lets SelfTestCheckResults compare
 * what EngineMemProbe returns. Patterns travel through the indirect buffer while the probe goes
 * around it, so the flush and the wait have to come before any read.
 */
#include "driver/shaders/self_test.h"

#include <algorithm>
#include <iterator>

#include "driver/ring/frame_writer.h"

namespace {

constexpr uint32_t kBanks = 4, kEntries = 384;
constexpr uint32_t kConstantMemory = 3;  // type for EngineMemProbe
constexpr uint32_t kTestImageBytes = 4812;

// The one element of the test's vertices.
void ConstRecordEmit(CIndirectCmdBuffer* buffer) {
  // A packet takes a header word and one word for each value: 2 for the single start word, 5 for
  // the four element words.
  PacketFrame frame(buffer, 2 + 5);
  frame.Emit<kPktElementStart>(0);
  frame.Emit<kPktElement, kPktElement, kPktElement, kPktElement>(0x83C00000, 0, 0, 0);
}

void StartProgram(CIndirectCmdBuffer* buffer, uint32_t start) {
  constexpr uint32_t kStopped = kProgramsStopped | 0x28;
  PacketFrame frame(buffer, 4 + 5 + 2);
  frame.Emit<kPktStream, kPktStreamStride, kPktPrimitive>(0, 4, 0x2305C);
  frame.Emit<kPktProgramControl, kPktProgramControl, kPktVertexProgram, kPktPatternStart>(kStopped, kStopped,
                                                                                               start, start);
  // The changed flag goes out in a packet of its own, behind the start addresses.
  frame.Emit<kPktProgramControl>(kStopped | kProgramsChanged);
}

// Vertices that lie in the frame itself: the program spreads the first two over the constants.
void SendPattern(CIndirectCmdBuffer* buffer, uint32_t even, uint32_t odd) {
  constexpr uint32_t kFrame = 0x4106000F;
  // These are 17 words: the header and 16 of data. The header's low bits hold 15, the last data
  // word's number counted from 0, so a longer list needs another header.
  const uint32_t words[] = {kFrame, even, even, even, even, odd, odd, odd, odd, 0, 64, 128, 192, 256, 320, 0, 0};
  std::copy(std::begin(words), std::end(words), buffer->Reserve(std::size(words)));
  DmaFlush(buffer);
}

BOOL SelfTestCheckResults(CAdapter* adapter, uint32_t even, uint32_t odd) {
  BOOL isRight = TRUE;
  for (uint32_t bank = 0; bank < kBanks; ++bank) {
    for (uint32_t index = 0; index < kEntries; ++index) {
      uint32_t entry[4];
      EngineMemProbe(&entry, adapter, kConstantMemory, bank, index);
      // A mismatch sticks in isRight, and the loops still go through all 4 * 384 entries.
      for (uint32_t word : entry) isRight &= word == (index & 1 ? odd : even);
    }
  }
  return isRight;
}

}  // namespace

uint32_t EngineMemProbe(uint32_t (*entry)[4], CAdapter* adapter, uint32_t type, uint32_t bank, uint32_t index) {
  constexpr uint32_t kOfFourWords = 1 << 0 | 1 << 1 | 1 << 3 | 1 << 5;
  constexpr uint32_t kOfOneWord = 1 << 2 | 1 << 4 | 1 << 8 | 1 << 9 | 1 << 10;
  constexpr uint32_t kReads = 4;  // until the last one holds
  // A shift by 32 or more is undefined, so such types get no bit; the result is then 0 and the
  // entry stays untouched.
  const uint32_t bit = type < 32 ? 1u << type : 0;
  const uint32_t count = bit & kOfFourWords ? 4 : bit & kOfOneWord ? 1 : 0;
  if (!count) return 0;
  for (uint32_t& word : *entry) word = 0;
  for (uint32_t i = 0; i < count; ++i) {
    // Type 3, bank 1, index 5 and word 2 give 0x03020205. An index above 511 would run into the
    // bank's bits.
    RegWrite(adapter, kMmioProbeSelect, ((bank << 9 | index) & 0xFFF) | type << 24 | i << 16);
    RegWrite(adapter, kMmioProbeControl, 0xFFFFFFFC);
    for (uint32_t read = 0; read < kReads; ++read) (*entry)[i] = RegRead(adapter, kMmioProbeData);
  }
  return count;
}

BOOL EngineSelfTest(CProgramLibrary* library, uint32_t rounds) {
  constexpr uint32_t kBusy = 0x3020000;
  // All four passes are read back, but only the last two, with all ones beside all zeros, decide
  // the result.
  struct {
    uint32_t even, odd;
    bool counts;
  } constexpr kPasses[] = {
      {0xAAAAAAAA, 0x55555555, false}, {0x55555555, 0xAAAAAAAA, false}, {0xFFFFFFFF, 0, true}, {0, 0xFFFFFFFF, true}};

  CAdapter* adapter = library->adapter;
  CIndirectCmdBuffer* buffer = adapter->indirectBuffer;
  buffer->rangeStartFlags = kRangeFramed;
  UploadToEngine(adapter, 0, IdleImage(kTestImageBytes), kTestImageBytes);
  RegWrite(adapter, kMmioProgramSource, 0);
  ConstRecordEmit(buffer);
  DmaFlush(buffer);
  StartProgram(buffer, 0);
  DmaFlush(buffer);

  BOOL isRight = TRUE;
  for (uint32_t round = 0; round < rounds; ++round) {
    for (const auto& pass : kPasses) {
      SendPattern(buffer, pass.even, pass.odd);
      while ((RegRead(adapter, kMmioFetchStatus) & kBusy) != kFetchStatusIdle)
        KernelPause("self-test of the 3D engine");
      const BOOL held = SelfTestCheckResults(adapter, pass.even, pass.odd);
      if (pass.counts) isRight &= held;
    }
  }
  // The test's program has overwritten what lies in the engine's own area.
  library->ProgramLibReload();
  return isRight;
}
