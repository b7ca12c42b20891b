/*
 * Checks the exact register writes by which engine state reaches the chip, against lists written
 * out by hand. Engine loads a driver session, puts a ring and a command buffer in plain memory and
 * traces what the board receives; a test changes a shadow, marks its dirty groups, emits it and
 * compares the trace as text. Sent has to flush the buffer, kick the ring and wait for the engine
 * before it takes the trace, or writes still under way would turn up in the next list. The random
 * test feeds its traces to Registers instead, a model of what the engine holds, and asks whether a
 * full emission would still change anything.
 */
#include "driver/state/engine_state.h"

#include <map>
#include <random>
#include <vector>

#include "driver/surface/blit3d.h"
#include "tests/random.h"
#include "tests/session/surfaces.h"

namespace {

using host::RegisterWrite;

// The bit patterns of the floats 31 and 32. Registers take floats as plain words, so the lists
// below compare them as integers.
constexpr uint32_t k31 = 0x41F80000, k32 = 0x42000000;
constexpr uint32_t kDefaultSampler = 128, kDefaultOutput = 0x400400;

// What packets do to the registers.
class Writes {
 public:
  // The header names up to four registers, lowest byte first, and each value takes the next byte.
  // (0x2121C0C0, 0x307, 5) gives C0 := 307 and then C0 := 5; the upper two bytes have no value and
  // add nothing. A value whose register is kPktIgnore is dropped but still uses up its byte.
  // Returning *this lets calls be chained in the order in which the words are expected.
  template <class... Values>
  Writes& operator()(uint32_t header, Values... values) {
    for (uint32_t value : {static_cast<uint32_t>(values)...}) {
      uint32_t index = header & 0xFF;
      header >>= 8;
      if (index != kPktIgnore) list.push_back({index, value});
    }
    return *this;
  }
  std::vector<RegisterWrite> list;
};

// One line per write, so that a failed comparison shows which register differs. Even with an index
// of eight digits a line takes 22 bytes with its end, which fits the 32 of the buffer.
std::string Text(const std::vector<RegisterWrite>& writes) {
  std::string text;
  char line[32];
  for (const RegisterWrite& write : writes) {
    snprintf(line, sizeof(line), "%02X := %08X\n", write.index, write.value);
    text += line;
  }
  return text;
}

CmdBufferParams OneChunk() {
  CmdBufferParams params;
  params.chunkCount = 1;
  return params;
}

// A device whose engine state goes through command buffers in plain memory.
class Engine {
 public:
  // The order matters. Options are set before the driver loads, the lock is taken before the
  // engine state is touched, and both buffers have their memory before the owner gets to see them.
  // The trace starts last, so that nothing from the setup shows up in the first list.
  explicit Engine(uint32_t chipWord = 1, const std::map<std::string, uint32_t>& options = {})
      : session(host::PlainProfile(2, chipWord)) {
    for (const auto& [key, value] : options) session.miniport.SetOption(key, value);
    if (!session.Load() || !session.EnableHead(0) || !session.EnableHead(1)) abort();
    pdev = session.Pdev();
    lock.emplace(pdev->adapter);
    owner = pdev->engineState;
    ring.emplace(pdev->adapter, 0, OneChunk());
    buffer.emplace(&*ring, OneChunk());
    Place(&*ring, &ringMemory);
    Place(&*buffer, &bufferMemory);
    owner->ring = &*ring;
    owner->buffer = &*buffer;
    session.board.StartTrace();
  }
  // Gives up the device lock before any member is destroyed. Left to the order of declaration, the
  // lock would go after the ring, the buffer and their chunks.
  ~Engine() { lock.reset(); }

  // The vector doesn't own the shadow. A test that asks for one ends it through Forget, before the
  // engine itself goes.
  CHw3dShadow* Shadow() { return shadows.emplace_back(new CHw3dShadow(owner)); }
  void Forget(CHw3dShadow* shadow) { Hw3dShadowDelete(shadow); }

  // Register writes since the last call.
  std::vector<RegisterWrite> Sent() {
    // The buffer is flushed into the ring first and the ring is kicked second; the other way round
    // the newest words would stay behind. The wait makes the trace complete. Writes from
    // kPktIgnore to kPktRangeEnd are taken out, because the expected lists don't spell them out,
    // and tracing starts anew for the next call.
    DmaFlush(&*buffer);
    ring->Kick();
    EngineDrainWait(pdev->adapter);
    std::vector<RegisterWrite> writes = session.board.TakeTrace();
    std::erase_if(writes,
                  [](const RegisterWrite& write) { return write.index >= kPktIgnore && write.index <= kPktRangeEnd; });
    session.board.StartTrace();
    return writes;
  }
  std::vector<RegisterWrite> Emitted(CHw3dShadow* shadow) {
    EngineStateEmit(owner, shadow, 0, 0);
    return Sent();
  }
  uint32_t Serial() const { return pdev->shared->fenceSerial; }

  Session session;
  CPdev* pdev;
  CEngineStateOwner* owner;
  std::optional<CDevLockGuard> lock;
  std::optional<CPrimaryDmaBuffer> ring;
  std::optional<CIndirectCmdBuffer> buffer;
  std::vector<CHw3dShadow*> shadows;

 private:
  void Place(CCmdBufferPool* pool, std::vector<uint32_t>* memory) {
    // 16384 words are the 65536 bytes that the chunk is told of below. The chunk keeps the address
    // of this memory, so the vector must not be resized afterwards. The address also serves as a
    // 32-bit bus address, which needs pointers of 32 bits.
    memory->resize(16384);
    auto* base = reinterpret_cast<uint8_t*>(memory->data());
    // Chunks are held by pointer, because the pool keeps the address of its chunk while this
    // vector grows for the second pool.
    auto& chunk = chunks.emplace_back(std::make_unique<CCmdBufferChunk>(pdev->adapter, 0));
    if (!CmdChunkAttachMemory(&*chunk, kMemoryBus, 65536, base, reinterpret_cast<uint32_t>(base))) abort();
    pool->current = &*chunk;
    pool->chunksBuilt = pool->users = 1;
    CmdBufferResetPointers(pool);
    if (!pool->CmdBufferAcquire()) abort();
  }

  std::vector<uint32_t> ringMemory, bufferMemory;
  std::vector<std::unique_ptr<CCmdBufferChunk>> chunks;
};

// Words around a change of state: the engine synchronises, and gets its control mode back.
void ExpectModeSetup(Writes& writes, uint32_t serial, uint32_t mode) {
  // The fence tag AF is written twice, first with bit 0 set and then without: for serial 0x40 that
  // is AF := 41, AF := 40. The mode goes to C0 before the fence and again after it, since the
  // fence itself uses C0 for the words 4 and 407.
  writes(0x2121C0C0, 0x307, mode)(0x21AFC0C0, 4, 0x407, serial | 1)(0x2121C0AF, serial, mode);
}

constexpr uint32_t kChipWords[] = {0x0001, 0x0040, 0x0401, 0x2001};

TEST(EngineState, AResetSendsEveryRegister) {
  for (uint32_t chipWord : kChipWords) {
    SCOPED_TRACE(chipWord);
    Engine engine(chipWord);
    // Read before the reset, which raises the serial: the fences in the list below carry this
    // value plus 16 and plus 24.
    uint32_t serial = engine.Serial();
    ASSERT_TRUE(EngineStateReset(engine.owner));

    Writes expected;
    expected(0x212121C0, 0).list.clear();
    ExpectModeSetup(expected, serial + 16, 0);
    expected(0xBEBFCBCA, 0, 0, 0x18004014, 0x02800000)(0xBBBCB9BA, 0, 0, 0, 0);
    expected(0x21B4B3B2, 0, 0, 0)(0x2121B1B0, 0x80000000, 0x7FFFFFFF)(0x21B7B6B5, 0, 0, 0xFFFFFF);
    expected(0x4B4A4948, 0, 0, 0, 0)(0x21464544, 0, 0, 0)(0x212121DD, 0);
    expected(0x20203C3C, 0x20000000, 0x20000000)(0x20203C3C, 0x20000000, 0x20000000);
    expected(0x4C3C3C3C, 0x20000000, 0x20000000, 0x80000000, 0)(0x21215147, 0, 0);
    expected(0x03020100, 0, 0, 0, 0)(0x07060504, 0, 0, 0, 0)(0x13121110, 0, 0, 0, 0)(0x21211819, 0xFFFFFFFF, 0);
    expected(0x2121212D, 0)(0x2121212C, 96);
    expected(0xACAFAFC0, 0x307, (serial + 24) | 1, serial + 24, 0x3FFF8842);
    expected(0x212121C0, 0x360004)(0x212121C9, 0xFFFFFFFF)(0x8D8C8988, 0, 0x32020000, 0, 0x32020000);
    expected(0x21218B8A, 0, 0x32020000)(0x21218F8E, 0, 0x32020000)(0x2121C5C6, 0, 0);
    expected(0x212121BD, k32)(0x2121DD87, 0, 0);
    for (uint32_t k = 0; k < 4; ++k) {
      // Adding k changes just the lowest byte of the header, so the four turns name 80 to 83 and
      // the registers that follow belong to the unit just named. Each unit gets one bit of its
      // own: for k = 2 the word is 10004. Register 7A is expected from chip word 0x400 up.
      expected(0x79787780 + k, 1u << k | 0x10000, 0, 0x32020001, 0x10001)(0x76757170, 0, 0xFF000000, 0, 0);
      expected(chipWord < 0x400 ? 0x20727473 : 0x7A727473, 0xFFFFFFFF, 0, 0, 0);
    }
    // Codes of the combiner stages, the even ones first. They leave out 6 and 7: the stages with
    // index 0 to 4 have the codes 0, 2, 4, 8 and 10, and the second five have the same plus one.
    // Bit 7 comes from the default input 128, so code 8 is sent as 88.
    for (uint32_t code : {0, 2, 4, 8, 10, 1, 3, 5, 9, 11}) {
      expected(0x9A9B9899, 128 | code, 128, 0x400400, 0x400400)(0xA1A09F9E, 0, 0, 0, 0);
    }
    expected(0x21C3C1C2, 0, 0, 0);
    EXPECT_EQ(Text(engine.Sent()), Text(expected.list));
    // The bookkeeping has to agree with the last mode in the list, 360004. No shadow is current
    // after a reset, so the next one to emit pays for a change of state, and the other head learns
    // that its 2D state is gone.
    EXPECT_EQ(engine.pdev->shared->controlMode, 0x360004u);
    EXPECT_EQ(engine.pdev->shared->engineMode, kEngineMode3d);
    EXPECT_EQ(engine.owner->current, nullptr);
    EXPECT_TRUE(engine.session.Pdev(1)->context2d.flags & k2dStateLost);
  }
}

TEST(EngineState, ShadowsInTurnsSendWhatChangedAndWhatTheyLost) {
  for (uint32_t chipWord : kChipWords) {
    SCOPED_TRACE(chipWord);
    Engine engine(chipWord);
    ASSERT_TRUE(EngineStateReset(engine.owner));
    engine.Sent();
    const auto control = [&] { return engine.pdev->shared->controlMode; };
    CHw3dShadow* a = engine.Shadow();
    CHw3dShadow* b = engine.Shadow();
    // A new shadow is marked as wholly unsent. With the marks cleared, the lists below hold just
    // the groups that the test marks itself.
    for (CHw3dShadow* shadow : {a, b}) shadow->dirty[0] = {};

    a->depth.range[0] = 1;
    a->pixels.blend = 2;
    a->dirty[0].groups[0] = kGroupDepthRange | kGroupBlend;
    Writes first;
    // The serial is read here, before Emitted raises it, hence the 16 on top. The words of a
    // change of state are expected because the reset left no shadow current.
    ExpectModeSetup(first, engine.Serial() + 16, control());
    first(0xBBBCB9BA, 2, 0, 0, 0)(0x2121B1B0, 1, 0x7FFFFFFF)(0x2121212C, 96);
    EXPECT_EQ(Text(engine.Emitted(a)), Text(first.list));
    EXPECT_EQ(Text(engine.Emitted(a)), "") << "nothing changed";
    // The same shadow is still current, so no change of state comes first, just the marked group.
    // Word 2C := 96 stands before the write mask here, but after the blend and the depth range
    // above.
    a->dirty[0].groups[0] = kGroupWriteMask;
    EXPECT_EQ(Text(engine.Emitted(a)), Text(Writes()(0x2121212C, 96)(0x212121C9, 0xFFFFFFFF).list));

    b->pixels.blend = 3;
    b->dirty[0].groups[0] = kGroupBlend;
    Writes other;
    ExpectModeSetup(other, engine.Serial() + 16, control());
    other(0xBBBCB9BA, 3, 0, 0, 0)(0x2121212C, 96);
    EXPECT_EQ(Text(engine.Emitted(b)), Text(other.list));

    // The blend is lost, the depth range and the mask are not.
    Writes again;
    // While b was current it sent a blend of 3, so a has to send its 2 again although nothing in a
    // was marked. Without that, a would draw with the blend of b. Groups that b didn't send stay
    // out of the list.
    ExpectModeSetup(again, engine.Serial() + 16, control());
    again(0xBBBCB9BA, 2, 0, 0, 0)(0x2121212C, 96);
    EXPECT_EQ(Text(engine.Emitted(a)), Text(again.list));

    // A shadow that goes away leaves its words behind.
    engine.Forget(a);
    Writes last;
    ExpectModeSetup(last, engine.Serial() + 16, control());
    last(0xBBBCB9BA, 3, 0, 0, 0)(0x2121212C, 96);
    EXPECT_EQ(Text(engine.Emitted(b)), Text(last.list));
    engine.Forget(b);
  }
}

TEST(EngineState, OperationsOf2dTakeShortFrames) {
  Engine engine;
  ASSERT_TRUE(EngineStateReset(engine.owner));
  CHw3dShadow* shadow = engine.Shadow();
  engine.Emitted(shadow);
  TargetBlock& target = shadow->target;
  target.control = 0xC2;
  target.writeMask = 0x9;
  target.colourMask = 0x6;
  target.colour = 0x5;
  target.destination = 0x2;
  target.source = 0x1;
  target.size = 0x3;
  // Addresses and layouts differ in each slot, so the lists show which slot an operation reads:
  // both copies take slot 0 (0 and 1) and slot 2 (200 and 201), the fill takes slot 1 (100 and
  // 101).
  for (uint32_t i = 0; i < 4; ++i) {
    target.addresses[i] = 0x100 * i;
    target.layouts[i] = 0x100 * i + 1;
  }
  Writes copy, keyed, fill;
  copy(0x8D8C8988, 0, 1, 0x200, 0x201)(0x212121C9, 9)(0xC3C1C2C0, 0xC2, 2, 1, 3)(0x212121DD, 0);
  keyed(0x8D8C8988, 0, 1, 0x200, 0x201)(0x21C5C6C9, 9, 6, 5)(0xC3C1C2C0, 0xC2, 2, 1, 3)(0x212121DD, 0);
  // A fill has one surface, so its second packet has the write mask 9 where a copy names its
  // source, and the size goes to E3 instead of C3. The colour 5 goes with the address. As after
  // the copies, DD := 0 ends the sequence.
  fill(0x21C58B8A, 0x100, 0x101, 5)(0xE3C9C2C0, 0xC2, 2, 9, 3)(0x212121DD, 0);
  const struct {
    EmissionKind kind;
    const Writes& expected;
  } kCases[] = {{kEmitCopy, copy}, {kEmitKeyedCopy, keyed}, {kEmitFill, fill}};
  for (const auto& test : kCases) {
    shadow->dirty[0].kind = test.kind;
    EXPECT_EQ(Text(engine.Emitted(shadow)), Text(test.expected.list));
    EXPECT_EQ(engine.pdev->shared->controlMode, 0xC2u);
  }
  engine.Forget(shadow);
}

// What the engine holds. Some registers belong to the texture unit, or the combiner stage, that was named last.
class Registers {
 public:
  // Registers that exist once per unit or stage are filed under the one named last, so equal
  // indices of different units don't overwrite each other. The name is taken before the owner is
  // chosen, which files the naming write under the new stage: 84 sent to kPktStageInput makes 4
  // the owner, by the lowest five bits. At the end, registers whose last value says nothing about
  // the state are dropped.
  void Take(const std::vector<RegisterWrite>& writes) {
    for (const RegisterWrite& write : writes) {
      if (write.index >= kPktIgnore && write.index <= kPktRangeEnd) continue;
      uint32_t owner = 0;
      if (write.index >= kPktUnitControl && write.index < kPktUnitControl + kStages) unit_ = write.index;
      if (write.index == kPktStageInput) stage_ = write.value & 31;
      if (write.index >= kPktUnitFilter && write.index <= kPktUnitLayoutFormat) owner = unit_;
      if (write.index >= kPktStageInput && write.index < kPktStageConstants + 4) owner = stage_;
      values[{write.index, owner}] = write.value;
    }
    // Fences and the waits around them, and streams of words that one register takes.
    for (uint32_t index :
         {kPktControl, kPktFenceTag, kPktSpacer, kPktUnitSync, kPktProgramControl, kPktElement, kPktFogTable})
      values.erase({index, 0});
  }
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> values;

 private:
  uint32_t unit_ = 0, stage_ = 0;
};

// A state that sends only what it has changed and lost leaves the engine as one that sends everything, whoever had the
// engine in between.
TEST(EngineState, NothingIsLostToOthers) {
  for (uint32_t chipWord : {0x0001, 0x0009, 0x0040, 0x0401, 0x2001}) {
    SurfaceSession surfaces(host::PlainProfile(1, chipWord));
    CPdev* pdev = surfaces.pdev;
    CEngineStateOwner* owner = pdev->engineState;
    auto from = surfaces.Create(Format::A8R8G8B8, 64, 64), to = surfaces.Create(Format::A8R8G8B8, 64, 64);
    ASSERT_TRUE(from && to && EngineStateReset(owner));
    const RECTL all = {0, 0, 64, 64};
    // Shadows go through Hw3dShadowDelete rather than a plain delete. They are declared after the
    // session and its surfaces, so they are gone before those are taken down.
    constexpr auto kDelete = [](CHw3dShadow* shadow) { Hw3dShadowDelete(shadow); };
    std::unique_ptr<CHw3dShadow, decltype(kDelete)> shadows[2];
    for (auto& shadow : shadows) shadow.reset(new CHw3dShadow(owner));
    Registers registers;
    // Empties both buffers, waits, and adds the writes to the model. It isn't called after each
    // step: what others have sent in between gathers in the trace and enters the model, in its
    // order, with the next call.
    const auto take = [&] {
      DmaFlush(owner->buffer);
      owner->ring->MarkedKick();
      EngineDrainWait(pdev->adapter);
      registers.Take(surfaces.session.board.TakeTrace());
      surfaces.session.board.StartTrace();
    };
    surfaces.session.board.StartTrace();
    std::mt19937 random(chipWord + Given("SEED"));
    for (uint32_t step = 0; step < 1500; ++step) {
      SCOPED_TRACE(testing::Message() << "chip " << chipWord << ", step " << step);
      CHw3dShadow& shadow = *shadows[random() % 2];
      // Nine of the twelve values disturb the engine or change a shadow; the other three emit. A
      // quarter of those emissions is then checked, so about one step in sixteen compares
      // registers.
      switch (random() % 12) {
        case 0:
          Switch2dState(pdev->adapter->engine2dState, pdev);
          pdev->commandRing->Emit<kPktColour, kPktColourMask, kPktWriteMask>(step, step, step);
          break;
        case 1:
        case 2: {
          SurfaceCopyRequest copy;
          copy.source = copy.destination = all;
          if (random() % 2) copy.flags = SurfaceCopyRequest::ColourKey;
          if (random() % 3 == 0) copy.flags |= SurfaceCopyRequest::DirectRegisters;
          ASSERT_TRUE(SurfaceCopy(to.get(), from.get(), &copy));
          break;
        }
        case 3: {
          SurfaceFillRequest fill;
          fill.rectangle = all;
          fill.value = step;
          ASSERT_TRUE(SurfaceFill(to.get(), &fill));
          break;
        }
        case 4: {
          Blt3dDesc blit;
          blit.source = all;
          blit.destination = blit.drawn = {0, 0, 32, 32};
          ASSERT_TRUE(SurfaceBlt3d(to.get(), from.get(), &blit));
          break;
        }
        case 5:
          ASSERT_TRUE(SurfaceLock(to.get(), kLockWrite, nullptr));
          SurfaceUnlock(to.get());
          break;
        case 6:
          // The values follow the step number, so that a group left unsent holds an older number
          // and is seen as a difference. The marks name the groups of the fields changed here; a
          // field changed without its mark would make the check fail for the test's own fault.
          shadow.depth.range[0] = shadow.fog.nearCut = step;
          shadow.depth.test = shadow.depth.writes = shadow.fog.control = step % 2;
          shadow.vertices.strides[step % 4] = shadow.vertices.firstVertex = step;
          shadow.dirty[0].groups[0] |=
              kGroupDepthRange | kGroupDepthTest | kGroupFog | kGroupStrides | kGroupVertexRange;
          break;
        case 7:
          shadow.pixels.alphaTest = shadow.pixels.clipTopLeft = step;
          shadow.target.writeMask = shadow.target.colour = shadow.target.addresses[step % 4] = 1024 * step;
          shadow.textures.samplers[step % 5].constant0A = step;
          shadow.dirty[0].groups[0] |= kGroupBlend | kGroupClip | kGroupWriteMask | kGroupColours | kGroupTarget |
                                       kGroupDepthSurface | kGroupPatternSurface;
          shadow.dirty[0].groups[2] |= kAllSamplers;
          break;
        case 8:
          shadow.textures.stageCount = 1 + random() % 2;
          shadow.textures.stages[0].address = 1024 * step;
          // Some formats and filters need passes of their own.
          shadow.textures.stages[0].control = random() % 16 << 19 | random() % 8 << 16 | 0xF;
          shadow.target.control = random() % 2 ? 0x36000C : 0x360005;
          shadow.pixels.fragmentMode = random() % 2;
          shadow.dirty[0].groups[0] |= kGroupControl | kGroupClip;
          shadow.dirty[0].groups[1] |= kAllStages;
          break;
        default:
          // Sends what the shadow itself believes to be missing. The model is copied after that;
          // then the whole state is marked and sent once more. Any register whose value this
          // second emission alters, or names for the first time, is one that the first should have
          // sent. The clock ratio and the rectangle are left out of the marks.
          EngineStateEmit(owner, &shadow, 0, 1);
          if (random() % 4) break;
          take();
          const auto found = registers.values;
          shadow.dirty[0].groups[0] |= kAllGroups & ~(kGroupClockRatio | kGroupRectangle);
          shadow.dirty[0].groups[1] |= kAllStages;
          shadow.dirty[0].groups[2] |= kAllSamplers;
          EngineStateEmit(owner, &shadow, 0, 0);
          take();
          for (const auto& [place, value] : registers.values)
            if (const auto at = found.find(place); at == found.end() || at->second != value)
              FAIL() << std::hex << "register " << place.first << " of " << place.second << " has "
                     << (at == found.end() ? 0 : at->second) << " in place of " << value;
      }
    }

    // Games copy between their drawings.
    shadows[0].reset(new CHw3dShadow(owner));
    EngineStateEmit(owner, shadows[0].get(), 0, 1);
    SurfaceCopyRequest copy;
    copy.source = copy.destination = all;
    ASSERT_TRUE(SurfaceCopy(to.get(), from.get(), &copy));
    // Counts the words that go into the buffer for the same state after a copy. The bound of 40 is
    // far below a whole state, which takes more than 100 writes in the tests below.
    const uint32_t* before = owner->buffer->write;
    EngineStateEmit(owner, shadows[0].get(), 0, 1);
    EXPECT_LE(owner->buffer->write - before, 40);
  }
}

std::vector<RegisterWrite> Expected2dState(uint32_t chipWord, uint32_t serial, uint32_t ratio) {
  Writes writes;
  for (uint32_t k = 0; k < 4; ++k) {
    writes(0x72717080 + k, 0x40100 | 1u << k, 0, 0x249, 0)(0x76757473, 0xFFFFFFFF, 0, 0, 0);
    if (chipWord >= 0x400) writes(0x2121217A, 0x100000);
  }
  // Written after the units have had their own control words, so these values stay: unit 0 gets
  // 1000F, with the bits of all four pipes, and the other three get 0.
  writes(0x212121DD, 0)(0x83828180, 0x1000F, 0, 0, 0)(0x212121C0, 0x2010CC);
  for (uint32_t stage : {0x80, 0x82, 0x84, 0x88, 0x8A}) writes(0x9A989B99, stage, 0x400400, 128, 0x400400);
  writes(0xBAB1B0B9, 0, 0xFFFFFFFF, 0x7FFFFFFF, 0)(0xB4B3B2B5, 0, 0, 0xFFFF, 511);
  writes(0xBFC5C6C9, 0xFFFFFFFF, 0, 0, 0)(0xC2C1CBCA, 0, 0x0FFF0FFF, 0, 0)(0x212121BD, k31);
  writes(0x2121C0C0, 0x307, 12)(0xAFAFDDC0, 0x707, 0, (serial - 8) | 1, serial - 8);
  // Chip words from 64 up, and smaller ones with any of the bits 3 to 5 set, get the longer word.
  // Of the chips in this file, 0001 gets 1, while 0040, 0401 and 2001 get 70601.
  writes(0x212121AE, chipWord >= 64 || chipWord & 0x38 ? 0x70601 : 1);
  writes(0x2121C0C0, 0x307, 12)(0xAFAFDDC0, 0x707, 0, serial | 1, serial)(0x212121AC, ratio);
  return writes.list;
}

TEST(EngineState, TheWayBackTo2dWritesItsWholeProgramEveryTime) {
  for (uint32_t chipWord : kChipWords) {
    SCOPED_TRACE(chipWord);
    Engine engine(chipWord);
    ASSERT_TRUE(EngineStateReset(engine.owner));
    for (int turn = 0; turn < 2; ++turn) {
      engine.Sent();
      Switch2dState(engine.pdev->adapter->engine2dState, engine.pdev);
      // What comes before the program depends on who had the engine, so just the end of the trace
      // is compared. The size is checked first, as the subtraction below would otherwise leave the
      // vector. Serial is read after the switch, which is why the list counts back from it to the
      // earlier fence.
      std::vector<RegisterWrite> sent = engine.Sent();
      std::vector<RegisterWrite> expected = Expected2dState(chipWord, engine.Serial(), 0x3FFF8000);
      ASSERT_GE(sent.size(), expected.size());
      EXPECT_EQ(Text({sent.end() - static_cast<ptrdiff_t>(expected.size()), sent.end()}), Text(expected));
      EXPECT_EQ(engine.pdev->shared->engineMode, kEngineMode2d);
      EXPECT_EQ(engine.pdev->shared->controlMode, 0x2010CCu);
      EXPECT_FALSE((engine.pdev->context2d.flags | engine.session.Pdev(1)->context2d.flags) & k2dStateLost);
    }
    // From here on 3D has lost everything.
    CHw3dShadow* shadow = engine.Shadow();
    EXPECT_GT(engine.Emitted(shadow).size(), 100u);
    EXPECT_TRUE(engine.pdev->context2d.flags & k2dStateLost);
    engine.Forget(shadow);
  }
}

// Whatever the engine had to get before: a second drawing in the same state costs no word, nor another fix.
TEST(EngineState, RepeatedDrawingSendsNothing) {
  for (uint32_t chipWord : kChipWords) {
    for (uint32_t stages : {0u, 1u, 4u}) {
      SCOPED_TRACE(testing::Message() << chipWord << ", " << stages << " units");
      Engine engine(chipWord);
      ASSERT_TRUE(EngineStateReset(engine.owner));
      CHw3dShadow* shadow = engine.Shadow();
      shadow->textures.stageCount = stages;
      // The 2D program overwrites the registers first, so the first emission has real work to do.
      // The second has the same shadow and no new marks, and must leave the trace empty.
      Switch2dState(engine.pdev->adapter->engine2dState, engine.pdev);
      EngineStateEmit(engine.owner, shadow, 0, 1);
      EXPECT_GT(engine.Sent().size(), 100u);
      EngineStateEmit(engine.owner, shadow, 0, 1);
      EXPECT_EQ(Text(engine.Sent()), "");
      engine.Forget(shadow);
    }
  }
}

// The engine holds what others have left in it, also where a state has nothing but defaults.
TEST(EngineState, ANewStateIsSentWhole) {
  Engine engine;
  ASSERT_TRUE(EngineStateReset(engine.owner));
  Switch2dState(engine.pdev->adapter->engine2dState, engine.pdev);
  engine.Sent();
  CHw3dShadow* shadow = engine.Shadow();
  engine.Emitted(shadow);
  // The 2D program has left FFFFFFFF in the depth range and 31 in the sample scale. Finding the
  // defaults 80000000 and 32 shows that they were sent, and not skipped for being defaults.
  EXPECT_EQ(engine.session.board.PacketRegister(kPktDepthRange), 0x80000000u);
  EXPECT_EQ(engine.session.board.PacketRegister(kPktSampleScale), k32);
  engine.Forget(shadow);
}

TEST(EngineState, TheClockRatioFollowsTheClocks) {
  Engine engine(0x0011);
  const struct {
    uint32_t a, b, ratio;
  } kCases[] = {{0x10000, 500, 0x3FF00000}, {1000, 770, 0x3FF00000}, {1000, 769, 0x3FF68000}, {1000, 750, 0x3FF68000},
                {1000, 749, 0x3FFA0000},    {1000, 699, 0x3FFC8000}, {1000, 666, 0x3FFD0000}, {1000, 599, 0x3FFE0000},
                {1000, 500, 0x3FFE0000},    {1000, 499, 0x3FF00000}};
  for (const auto& test : kCases) {
    engine.pdev->shared->clockA = test.a;
    engine.pdev->shared->clockB = test.b;
    Switch2dState(engine.pdev->adapter->engine2dState, engine.pdev);
    // The ratio is the last register that the 2D program writes, so the end of the trace is
    // enough.
    EXPECT_EQ(engine.Sent().back(), (RegisterWrite{0xAC, test.ratio})) << test.a << " " << test.b;
  }
}

TEST(EngineState, StatesThatTheChipCannotDrawGetTheirFixes) {
  Engine engine(0x0401);
  ASSERT_TRUE(EngineStateReset(engine.owner));
  CHw3dShadow* shadow = engine.Shadow();
  shadow->target.control = 0x36000C;
  shadow->textures.stageCount = 1;
  shadow->textures.stages[0].control = 0x7000F;
  shadow->pixels.fragmentMode = 1;
  shadow->pixels.clipBottomRight = 0x300040;
  // These writes are taken and dropped. The words looked for below must therefore come from the
  // second call, the one whose last argument is 1.
  engine.Emitted(shadow);
  EngineStateEmit(engine.owner, shadow, 0, 1);
  Writes expected;
  expected(0x212121BD, k31)(0x2121DD87, 0, 0);
  std::vector<RegisterWrite> sent = engine.Sent();
  // The control word 7000F holds filter 7 in bits 16 to 18, and the emission has to change it to 6
  // in the shadow itself. The sample scale likewise goes from 32 to 31.
  EXPECT_EQ(shadow->textures.stages[0].Filter(), 6u);
  EXPECT_EQ(shadow->textures.sampleScale, k31);
  EXPECT_NE(Text(sent).find(Text(expected.list)), std::string::npos) << Text(sent);

  // A format that takes a pass of its own: it is drawn with the pass's control mode, then the state comes back.
  shadow->textures.stages[0].control = 2u << 19 | 0x1000F;
  shadow->target.layouts[0] = 0x12345678;
  shadow->target.addresses[0] = 0x1000;
  EngineStateEmit(engine.owner, shadow, 0, 1);
  std::string text = Text(engine.Sent());
  EXPECT_NE(text.find(Text(Writes()(0xB2CBCAC0, 0x1000F4, 0, 0x10001, 0)(0x8988BFB9, 1, 0, 0x1000, 0x32345678).list)),
            std::string::npos);
  // After the pass, its mode 1000F4 must not remain. The shadow's own mode is in the trace again,
  // the device remembers it, and the clip rectangle is back in its register.
  EXPECT_NE(text.rfind(Text(Writes()(0x212121C0, 0x36000C).list)), std::string::npos);
  EXPECT_EQ(engine.pdev->shared->controlMode, 0x36000Cu);
  EXPECT_EQ(engine.session.board.PacketRegister(kPktClipBottomRight), 0x300040u);
  engine.Forget(shadow);
}

TEST(EngineState, VerticesGetDefaultsForWhatNoProgramWrites) {
  Engine engine;
  CHw3dShadow* shadow = engine.Shadow();
  engine.Emitted(shadow);
  const uint64_t pixels = engine.session.board.Progress().pixels;
  shadow->dirty[0].attributes[0] = 1;
  shadow->programs.coordinateUnit = 2;
  shadow->dirty[0].groups[0] = kGroupCoordinates;
  constexpr uint32_t kOne = FloatWord(1);
  Writes expected;
  // Both packets name 5B, 5D and 5E and differ in their last register, 61 and 64. The first
  // carries four ones, the second a one and three zeros. Sending these defaults must not draw,
  // hence the count of pixels before and after.
  expected(0x2121212C, 96)(0x615E5D5B, kOne, kOne, kOne, kOne)(0x645E5D5B, kOne, 0, 0, 0);
  EXPECT_EQ(Text(engine.Emitted(shadow)), Text(expected.list));
  EXPECT_EQ(engine.session.board.Progress().pixels, pixels);
  engine.Forget(shadow);
}

TEST(EngineState, DrawWordsHoldCountAndVertexSize) {
  // Count and vertex size are both stored less one, the size on top of 384 from bit 17 up. One
  // vertex of size 1 gives 0 and 384.
  EXPECT_EQ(DrawCmdWord(1, 0, 1, 0), 384u << 17);
  // The largest count, 0x10000, just fits the lower 16 bits as FFFF, and size 64 becomes 447. The
  // other two arguments are taken over as they are.
  EXPECT_EQ(DrawCmdWord(0x10000, 1u << 16, 64, 1u << 31), 0xFFFFu | 1u << 16 | (384u + 63) << 17 | 1u << 31);
}

// ---- Texture units and combiner stages

struct TexturesOfAShadow : testing::Test {
  void SetUp() override {
    ASSERT_TRUE(EngineStateReset(engine.owner));
    shadow = engine.Shadow();
    engine.Emitted(shadow);
    // Initialised apart from the shadow, so the source starts from defaults whatever the shadow
    // has been through. The filter is set to 2 in each stage and appears as 20000 in the control
    // words.
    TexStageBlockInit(&source);
    for (StageRecord& stage : source.stages) stage.SetFilter(2);
  }
  void TearDown() override { engine.Forget(shadow); }
  // As the shadow's own, with nothing left to send.
  void Settle(uint32_t stages, uint32_t samplers) {
    source.stageCount = stages;
    source.samplerCount = samplers;
    TexRecordAssign(&shadow->textures, &source);
    engine.Emitted(shadow);
  }
  std::vector<RegisterWrite> Assigned() {
    TexRecordAssign(&shadow->textures, &source);
    return engine.Emitted(shadow);
  }

  Engine engine;
  CHw3dShadow* shadow;
  TexStageBlock source;
};

TEST_F(TexturesOfAShadow, OnlyChangedGroupsGoOutAndAlwaysNameTheirUnit) {
  Settle(2, 5);
  EXPECT_EQ(Text(Assigned()), "");
  source.stages[1].layoutFormat = 7;
  source.samplers[2].constant0B = 8;
  source.sampleScale = k31;
  Writes expected;
  // Unit 1 is named again by 81 := 20002, though just its layout format has changed: the registers
  // after it would otherwise go to whichever unit came last. Two stages are in use, so unit 2
  // takes the bits of both free pipes, 4 and 8, as 1000C.
  expected(0x2121212C, 96)(0x212121BD, k31)(0x2121DD87, 0, 0)(0x21212181, 0x20002)(0x20727473, 0xFFFFFFFF, 0, 0, 7);
  expected(0x83822020, 0, 0, 0x1000C, 0);
  expected(0x9A9B9899, 0x84, 128, 0x400400, 0x400400)(0xA1A09F9E, 0, 8, 0, 0);
  EXPECT_EQ(Text(Assigned()), Text(expected.list));
}

TEST_F(TexturesOfAShadow, ADifferentNumberOfCombinerStagesClearsTheOthers) {
  const struct {
    // From 7 stages to 3, and from 3 to 6, each group is marked again. From 4 to 3 the count alone
    // is marked, and an equal count marks nothing.
    uint32_t before, after, marks;
  } kCases[] = {{7, 3, 0xFFFFFFFF}, {3, 6, 0xFFFFFFFF}, {4, 3, kCountChanged}, {3, 3, 0}};
  for (const auto& test : kCases) {
    Settle(4, test.before);
    source.samplerCount = test.after;
    TexRecordAssign(&shadow->textures, &source);
    EXPECT_EQ(shadow->dirty[0].groups[2], test.marks) << test.before << " to " << test.after;
    engine.Emitted(shadow);
  }
  source.samplers[3].input = 5;
  Settle(4, 4);
  source.samplerCount = 3;
  Writes expected;
  // Stages 3 and 4, whose codes are 8 and 10, go back to the default input and output. The source
  // still says 5 for stage 3, but the shadow has to record the default, since that is what the
  // engine now holds.
  expected(0x21219B99, 0x88, kDefaultOutput)(0x21219B99, 0x8A, kDefaultOutput);
  EXPECT_EQ(Text(Assigned()), Text(expected.list));
  EXPECT_EQ(shadow->textures.samplers[3].input, kDefaultSampler);
}

TEST_F(TexturesOfAShadow, ConstantsStayWhileTheirStageIsUnused) {
  source.samplers[3].constant0A = 7;
  Settle(4, 4);
  // Stage 3 falls out of use while the engine keeps its constant 7. The shadow must keep the 7
  // too: had it gone back to 0 here, the 0 assigned next would look unchanged and the engine would
  // go on with 7.
  Settle(4, 3);
  source.samplers[3].constant0A = 0;
  Settle(4, 4);
  EXPECT_EQ(engine.session.board.PacketRegister(kPktStageConstants), 0u);
}

TEST_F(TexturesOfAShadow, NamedGroupsAreTakenOver) {
  Settle(4, 5);
  source.stages[3].levels = 1;
  source.stages[3].levelBias = 2;
  // The key isn't part of the addressing group, which is the one named, so the shadow is expected
  // to keep FFFFFFFF and not take the 3.
  source.stages[3].key = 3;
  source.stages[3].dirty = kStageAddressing;
  source.samplers[9].input = 4;
  source.samplers[9].dirty = kSamplerInputs;
  TexRecordAssignMasked(&shadow->textures, &source);
  // A texture stage has three bits in its word of marks and a combiner stage two, so stage 3
  // starts at bit 9 and stage 9 at bit 18. Taking the groups over clears the marks of the source.
  EXPECT_EQ(shadow->dirty[0].groups[1], uint32_t{kStageAddressing} << 9);
  EXPECT_EQ(shadow->dirty[0].groups[2], uint32_t{kSamplerInputs} << 18);
  EXPECT_EQ(shadow->textures.stages[3].levels, 1u);
  EXPECT_EQ(shadow->textures.stages[3].levelBias, 2u);
  EXPECT_EQ(shadow->textures.stages[3].key, 0xFFFFFFFF);
  EXPECT_EQ(shadow->textures.samplers[9].input, 4u);
  EXPECT_EQ(source.stages[3].dirty | source.samplers[9].dirty, 0u);
}

TEST(EngineState, WithoutTexturesOneUnitServesAllPipes) {
  for (uint32_t chipWord : kChipWords) {
    Engine engine(chipWord, {{"3D.TEEnable", 0}});
    CHw3dShadow* shadow = engine.Shadow();
    engine.Emitted(shadow);
    shadow->textures.stageCount = 3;
    shadow->dirty[0].groups[1] = kAllStages;
    Writes expected;
    expected(0x2121DD87, 0, 0);
    // The stage count of 3 has no effect with the option off: unit 0 gets the bits of all four
    // pipes and the others get 0. Later chips also get 7A := 0 after each unit is named.
    if (chipWord < 0x400)
      expected(0x83828180, 0x1000F, 0, 0, 0);
    else
      expected(0x7A817A80, 0x1000F, 0, 0, 0)(0x7A837A82, 0, 0, 0, 0);
    EXPECT_EQ(Text(engine.Emitted(shadow)), Text(expected.list));
    engine.Forget(shadow);
  }
}

TEST(EngineState, TheFogTableGoesOutOnlyWhenFogReadsIt) {
  Engine engine;
  CHw3dShadow* shadow = engine.Shadow();
  engine.Emitted(shadow);
  for (uint32_t control : {0u, 1u, 6u, 3u, 5u}) {
    shadow->fog.control = control;
    shadow->dirty[0].groups[0] = kGroupFog | kGroupFogTable;
    const size_t table = control == 3 || control == 5 ? 64 : 0;
    // Controls 3 and 5 read the table and give 3 + 64 + 1 = 68 writes, the others 4. The mark of
    // the table is cleared in either case, so a table that wasn't needed doesn't stay pending.
    EXPECT_EQ(engine.Emitted(shadow).size(), 3 + table + 1) << control;
    EXPECT_EQ(shadow->dirty[0].groups[0], 0u);
  }
  engine.Forget(shadow);
}

}  // namespace
