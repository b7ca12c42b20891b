// Programs come and go in the engine's memory while a late board still has to run them.
#include "driver/shaders/program_library.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <random>

#include "driver/core/device_lock.h"
#include "driver/ring/fences.h"
#include "driver/shaders/composed_programs.h"
#include "driver/shaders/self_test.h"
#include "driver/state/engine_state.h"
#include "host/board/vertex_engine.h"
#include "host/engine/process.h"
#include "tests/random.h"
#include "tests/session/session.h"
#include "tests/shaders/pipe_state.h"
#include "tests/shaders/random_shader.h"

namespace {

// An instruction that writes ones and zeros, by the bits of a mark, to an output.
HwInstruction Writes(uint32_t output, uint32_t mark) {
  // Three bits select the value of each component, so mark 0b0101 gives (1, 0, 1, 0). The twelve
  // bits straddle two words: the lowest two end the second word, the other ten begin the third.
  uint32_t swizzle = 0;
  for (uint32_t i = 0; i < 4; ++i) swizzle |= (mark >> i & 1 ? kSelOne : kSelZero) << 3 * i;
  return {{0x0008020F | output << 4, 0x00440200 | swizzle << 30, 0xB01A2000 | swizzle >> 2 | 1u << 22}};
}

// Every instruction but the two last ones says which program it belongs to.
constexpr uint32_t kMarks = 5;
// Spreads the name over outputs 1 to 5, four bits each: 0x123 puts 3 in the first, 2 in the second
// and 1 in the third. The pattern repeats to the end, so foreign instructions in the program's
// place show in the name. The length must be at least kMarks + 2 for all bits to be written.
void GiveImage(CHwProgram* program, uint32_t name, uint32_t length) {
  auto* image = static_cast<HwInstruction*>(DevAlloc(length * sizeof(HwInstruction)));
  for (uint32_t i = 0; i < length - 2; ++i) image[i] = Writes(1 + i % kMarks, name >> 4 * (i % kMarks));
  memcpy(image + length - 2, IdleImage(2 * sizeof(HwInstruction)), 2 * sizeof(HwInstruction));
  SetProgramImage(program, image, length * sizeof(HwInstruction), 1, kProgramEntry, 0);
}

// Reads back from the first vertex what GiveImage has spread. Any value but 0 and 1 gives ~0u,
// which no name of 20 bits can be.
uint32_t NameOf(const host::DrawnTriangle& triangle) {
  uint32_t name = 0;
  for (uint32_t i = 0; i < 4 * kMarks; ++i) {
    const float bit = triangle[0][1 + i / 4][i % 4];
    if (bit != 0 && bit != 1) return ~0u;
    name |= uint32_t(bit) << i;
  }
  return name;
}

struct Named {
  uint32_t name = 0;
  std::unique_ptr<CHwProgram> program;
};

// A loaded driver with three drawing contexts and a record of the programs drawn with. Draw notes
// each program's name, and ExpectDrawn compares the notes, in order, with what the board has
// drawn. The device lock is held from the constructor to the destructor, so tests can call the
// library directly.
class Scene {
 public:
  Scene(const host::BoardProfile& profile, const std::map<std::string, uint32_t>& options, uint32_t longest)
      : session(profile), longest_(longest) {
    // Options are set before the driver loads, so that it finds them.
    for (const auto& [key, value] : options) session.miniport.SetOption(key, value);
    if (!session.Load() || !session.EnableHead(0) || !session.heads[0]->EnableSurface()) abort();
    pdev = session.Pdev();
    lock.emplace(pdev->adapter);
    library = pdev->adapter->programLibrary;
    for (CHw3dShadow*& context : contexts) context = CreateContext();
    // Drops triangles from the start, which nobody has noted.
    session.board.TakeTriangles();
  }
  ~Scene() {
    // The order matters: contexts point to programs, the library must let go of programs before
    // they are deleted, and the lock must be free again before the driver is unloaded.
    for (CHw3dShadow* context : contexts) Hw3dShadowDelete(context);
    for (Named& named : programs) library->InvalidateCachedProgram(named.program.get(), nullptr);
    programs.clear();
    lock.reset();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }

  // A new name each time shows when an old image is still run. The old program object is deleted
  // here, so the library and the contexts must have let go of it.
  void Create(Named& named) {
    named.name = ++names_;
    named.program.reset(new CHwProgram);
    Rebuild(named);
  }
  // With room behind it, so that memory is soon used up.
  void Rebuild(Named& named) {
    GiveImage(named.program.get(), named.name, Length());
    // Adds 0 to 11 chunks that the image itself doesn't need.
    named.program->chunkCount += Below(12);
  }
  // Bind compares addresses only. A new program at an old address, or another image in the same
  // object, would pass for the one already bound, so callers forget a program when they replace or
  // change it.
  void Forget(const CHwProgram* program) {
    for (CHw3dShadow* context : contexts)
      for (CHwProgram*& bound : context->programs.programs)
        if (bound == program) bound = nullptr;
  }

  // Nothing is sent yet: the triangle waits in the ring, and its name in expected_, until
  // ExpectDrawn or something else flushes.
  void Draw(CHw3dShadow* context, const Named& named) {
    Bind(context, kVertexProgram, named.program.get());
    DrawTriangle(context);
    expected_.push_back(named.name);
  }
  void Bind(CHw3dShadow* context, BltProgram place, CHwProgram* program) {
    CHwProgram*& bound = context->programs.programs[place];
    // Marks the state only if the program is another one. Drawing again with the same program
    // relies on what was emitted before.
    if (bound != program) context->dirty[0].groups[0] |= kGroupVertexProgram;
    bound = program;
  }

  static constexpr uint32_t kVertexWords = 4 * host::chip::kVertexInputs;
  static const std::array<float, 3 * kVertexWords>& Vertices() {
    static const auto vertices = [] {
      std::array<float, 3 * kVertexWords> all;
      // Spreads values from 0.25 to 0.875. As 37 and 101 have no common factor, 101 successive
      // values all differ.
      for (uint32_t i = 0; i < all.size(); ++i) all[i] = 0.25f + 0.00625f * (i * 37 % 101);
      return all;
    }();
    return vertices;
  }
  void DrawTriangle(CHw3dShadow* context) {
    // State goes first, as the three words behind it start the draw with whatever is bound by
    // then.
    EngineStateEmit(pdev->engineState, context, 0, 0);
    const uint32_t frame[] = {0x8F000001, 0, 3};
    std::copy_n(frame, 3, pdev->indirectBuffer->Reserve(3));
  }

  // Flushes, then takes all triangles since the last look. The assertions leave only this
  // function, so long tests ask HasFailure themselves.
  void ExpectDrawn() {
    DmaFlush(pdev->indirectBuffer);
    const auto triangles = session.board.TakeTriangles();
    ASSERT_EQ(triangles.size(), expected_.size());
    for (size_t i = 0; i < triangles.size(); ++i) ASSERT_EQ(NameOf(triangles[i]), expected_[i]) << "triangle " << i;
    expected_.clear();
  }

  // The engine forgets where its programs are.
  void SwitchMode() {
    session.driver->DrvAssertMode(session.heads[0]->Pdev(), FALSE);
    // While the mode is off, the register gets the opposite of what the library uses. Later draws
    // only come out right if the driver sets it again.
    session.board.Store(kMmioProgramSource, !library->IsInMemory());
    session.driver->DrvAssertMode(session.heads[0]->Pdev(), TRUE);
  }

  // Gives kMarks + 2 to longest_ instructions. The subtraction wraps for a smaller longest_, so
  // scenes made with 0 must not use Create or Rebuild.
  uint32_t Length() { return kMarks + 2 + Below(longest_ - kMarks - 1); }
  // The limit must be at least 1, as 0 would wrap to the whole range.
  uint32_t Below(uint32_t limit) { return std::uniform_int_distribution<uint32_t>(0, limit - 1)(random_); }

  Session session;
  CPdev* pdev;
  CProgramLibrary* library;
  std::optional<CDevLockGuard> lock;
  CHw3dShadow* contexts[3];
  std::vector<Named> programs;

 private:
  CHw3dShadow* CreateContext() {
    auto* context = new CHw3dShadow(pdev->engineState);
    context->vertices.elementCount = host::chip::kVertexInputs;
    // Element i reads from 4 * i words into the vertex, the layout of Vertices. Bit 31 is set on
    // the last element alone.
    for (uint32_t i = 0; i < host::chip::kVertexInputs; ++i)
      context->vertices.elements[i] =
          (i + 1 == host::chip::kVertexInputs ? 1u << 31 : 0) | 15u << 22 | i << 16 | 4 * i << 4;
    context->vertices.primitive = 0x305C;
    // The vertices lie in the program, wherever the ring lies.
    context->vertices.streams[0] = reinterpret_cast<uint32_t>(Vertices().data()) | kMemoryBus;
    context->vertices.strides[0] = 4 * kVertexWords;
    context->vertices.vertexLimit = 3;
    return context;
  }

  const uint32_t longest_;
  uint32_t names_ = 0;
  std::vector<uint32_t> expected_;
  // Shares its seed with the random numbers of Drawing, but each object draws from its own
  // sequence.
  std::mt19937 random_{1 + Given("SEED")};
};

host::BoardProfile Profile(uint32_t added, uint32_t removed, uint32_t chipWord = 1) {
  host::BoardProfile profile = host::PlainProfile(2, chipWord);
  // What is removed wins over what is added.
  profile.miniport.capabilities = (profile.miniport.capabilities | added) & ~removed;
  return profile;
}

// The programs that applications draw with: compiled, composed, and the stages behind them.
class Drawing {
 public:
  Drawing(Scene& scene, uint32_t shaders) : scene_(scene), shaders_(shaders) {
    // Constants lie between 0.02 and 0.22. The reference keeps them and the board gets a copy, so
    // both compute with the same ones.
    for (auto& constant : reference_.constants)
      for (float& component : constant) component = 0.02f + 0.2f * scene.Below(1000) / 1000;
    SendConstants();
    for (auto& shader : shaders_) Compile(shader);
  }
  // Runs before the scene's destructor, as a Drawing is declared after its Scene. Library and
  // contexts are still there.
  ~Drawing() {
    for (uint32_t i = 0; i < std::size(composed_); ++i) EndContext(i);
    for (auto& shader : shaders_) scene_.library->InvalidateCachedProgram(shader.get(), nullptr);
  }

  // Also after a reset of the engine, which loses them.
  void SendConstants() {
    constexpr uint32_t kAtOnce = 48;
    // Sends five head words and 48 constants of four floats at a time. The copy is of fixed size,
    // so the number of constants must be a multiple of 48.
    for (uint32_t first = 0; first < host::chip::kVertexConstants; first += kAtOnce) {
      uint32_t* frame = scene_.pdev->indirectBuffer->Reserve(5 + 4 * kAtOnce);
      const uint32_t head[] = {0x41000000 | kAtOnce << 17 | (4 * kAtOnce + 3), kAtOnce, first, 1, 0};
      memcpy(std::copy(std::begin(head), std::end(head), frame), &reference_.constants[first], 16 * kAtOnce);
    }
    DmaFlush(scene_.pdev->indirectBuffer);
  }
  void DrawShader(uint32_t context) { Draw(context, shaders_[scene_.Below(shaders_.size())].get()); }
  void DrawComposed(uint32_t context) {
    // Shaders write to the constants of the fifth light and those behind it.
    PipeState state(scene_.Below(819));
    state.key.lights.directional = state.key.lights.directional % 5;
    // Passes the context's bound programs along, as the composed programs of earlier draws may
    // still be bound there.
    const ProgramsInUse inUse = {scene_.contexts[context]->programs.programs, kBltPrograms};
    ComposedPrograms* composed = &composed_[context];
    CHwProgram* setup = GetProgramKinds2to6(scene_.library, composed, 6, state.inputs, state.key, inUse);
    CHwProgram* program = GetVertexProgram(scene_.library, composed, state.inputs, state.key, inUse);
    ASSERT_TRUE(setup && program);
    // Only a program without a place may change its size. One that is resident has its room
    // already, and another count wouldn't match it.
    if (!program->isResident) TakeRoom(program);
    scene_.Bind(scene_.contexts[context], kStageProgram6, setup);
    Draw(context, program);
  }
  void ReplaceShader() {
    auto& shader = shaders_[scene_.Below(shaders_.size())];
    // The library lets go first, then the contexts, and only then does Compile delete the old
    // object.
    scene_.library->InvalidateCachedProgram(shader.get(), nullptr);
    scene_.Forget(shader.get());
    Compile(shader);
  }
  void ChangeShader() {
    constexpr uint32_t kProperties[] = {kPropClipPlanes, kPropPointSize, kPropTexcoordProcessing, kPropPositionTest};
    CHwProgram* shader = shaders_[scene_.Below(shaders_.size())].get();
    // Nothing to rebuild if the option already had this value.
    if (!HwProgramSetOption(shader, kProperties[scene_.Below(4)], scene_.Below(2))) return;
    scene_.library->HwProgramRebuild(shader);
    // Only the first one lets its coordinates be processed.
    ASSERT_EQ(shader->image, ShaderObjGetImage(shader->compiled[!shader->settings[kPropTexcoordProcessing]]));
    // A rebuilt image may have another length, so the room is worked out anew.
    TakeRoom(shader);
    scene_.Forget(shader);
  }
  void EndContext(uint32_t context) {
    // Walks the lists before they are deleted, because afterwards nobody knows which programs the
    // contexts must forget.
    for (const NodeList* list : {&composed_[context].vertices, &composed_[context].stages})
      for (ListNode* node = list->first; node; node = node->next)
        scene_.Forget(static_cast<CHwProgram*>(node->payload));
    DeleteComposedPrograms(scene_.library, &composed_[context]);
  }

  // Compares bits with the reference. Each draw ran there twice from different leftovers, so an
  // output that differs between the runs was not written by the program, and the board may hold
  // anything there. Comparing words rather than floats also tells NaNs and signed zeros apart.
  void ExpectDrawn() {
    DmaFlush(scene_.pdev->indirectBuffer);
    const auto triangles = scene_.session.board.TakeTriangles();
    ASSERT_EQ(triangles.size(), expected_.size());
    for (size_t i = 0; i < triangles.size(); ++i) {
      for (uint32_t vertex = 0; vertex < 3; ++vertex) {
        const auto &first = expected_[i][0][vertex].outputs, &second = expected_[i][1][vertex].outputs;
        for (uint32_t k = 0; k < 4 * host::chip::kVertexOutputs; ++k) {
          const auto word = [k](const auto& outputs) { return std::bit_cast<uint32_t>(outputs[k / 4][k % 4]); };
          if (word(first) != word(second)) continue;  // nobody writes it
          ASSERT_EQ(word(triangles[i][vertex]), word(first)) << "triangle " << i << ", output " << k / 4;
        }
      }
    }
    expected_.clear();
  }

 private:
  void Compile(std::unique_ptr<CHwProgram>& program) {
    const std::vector<uint32_t> tokens = shader::RandomShader(random_, {.slots = 30}).Tokens();
    const uint32_t bytes = 4 * tokens.size();
    auto* block = static_cast<uint32_t*>(host::Process::Current().Allocate(8 + bytes));
    block[1] = bytes;
    memcpy(block + 2, tokens.data(), bytes);
    CShaderSource source;
    ASSERT_TRUE(source.ReadFunction(block));
    // The block goes before the compiler runs, so the source must not need it any more.
    host::Process::Current().Free(block);
    program.reset(new CHwProgram);
    ASSERT_EQ(HwProgramCompileVsFunc(program.get(), source, TRUE), 0);
    TakeRoom(program.get());
  }
  // So that memory is soon used up.
  void TakeRoom(CHwProgram* program) {
    // Rounds the image up to whole chunks and adds 0 to 11. The image must not be empty, as 0 - 1
    // would wrap.
    program->chunkCount = (program->imageBytes - 1) / kProgramChunkBytes + 1 + scene_.Below(12);
  }
  void Draw(uint32_t context, CHwProgram* program) {
    scene_.Bind(scene_.contexts[context], kVertexProgram, program);
    scene_.DrawTriangle(scene_.contexts[context]);

    // The reference runs the image as it is now. If the shader is changed or replaced later, this
    // draw is still expected to show the old one.
    const host::chip::VertexProgram code(program->image->words, program->imageBytes / sizeof(HwInstruction));
    auto& runs = expected_.emplace_back();
    for (host::chip::VertexEngine::Vertices& run : runs) {
      for (uint32_t i = 0; i < 3; ++i)
        memcpy(&run[i].inputs, &Scene::Vertices()[i * Scene::kVertexWords], 4 * Scene::kVertexWords);
      reference_.Run(code, run);
    }
  }

  Scene& scene_;
  std::mt19937 random_{1 + Given("SEED")};
  std::vector<std::unique_ptr<CHwProgram>> shaders_;
  ComposedPrograms composed_[3];
  host::chip::VertexEngine reference_;
  std::vector<std::array<host::chip::VertexEngine::Vertices, 2>> expected_;  // with other rubbish in each run
};

// The 4656 bytes hold 388 instructions of 12 bytes. One less, 387, is the longest program that may
// be loaded there.
constexpr uint32_t kLongestInArea = (6144 - 1488) / 12 - 1;

}  // namespace

// One kind of board and driver setting, with the number of programs and the longest length to try
// on it. The length must fit wherever the programs can end up.
struct MemoryCase {
  const char* name;
  host::BoardProfile profile;
  uint32_t cacheMode;
  uint32_t programs, longest;
  bool changes = false;  // the mode, with each second head
};
// Programs kept out of memory pages have to fit the smaller area, hence kLongestInArea. NowAndThen
// changes between both places, so it keeps to the smaller limit, too.
const MemoryCase kMemoryCases[] = {
    {"BusPages", Profile(0, 0), 1, 400, 600},
    {"NonLocalPages", Profile(kCapNonLocal, 0, 9), 1, 400, 600},
    {"NoPages", Profile(0, kCapBusPages), 1, 30, kLongestInArea},
    {"NoMemoryWanted", Profile(0, 0, 9), 0, 30, kLongestInArea},
    {"NowAndThen", Profile(0, 0), 1, 400, kLongestInArea, true},
};

class ProgramMemory : public testing::TestWithParam<MemoryCase> {};

// Plays random steps, 96 of 100 of them draws, and compares names only now and then. Many draws
// are therefore still waiting when programs are deleted, rebuilt or pushed out, and a program
// overwritten too early gives a wrong name.
TEST_P(ProgramMemory, GivesEachTriangleItsOwnProgram) {
  const MemoryCase& test = GetParam();
  Scene scene(test.profile, {{"3D.VECacheMode", test.cacheMode}}, test.longest);
  scene.programs.resize(test.programs);
  for (Named& named : scene.programs) scene.Create(named);

  for (uint32_t step = 0; step < 5000 && !testing::Test::HasFailure(); ++step) {
    Named& named = scene.programs[scene.Below(test.programs)];
    const uint32_t what = scene.Below(1000);
    if (what < 960) {
      CHw3dShadow* context = scene.contexts[scene.Below(3)];
      const CHwProgram* last = context->programs.programs[kVertexProgram];
      // Looks for the program this context drew with last. It is null after Forget and then
      // matches none.
      const auto same = std::find_if(scene.programs.begin(), scene.programs.end(),
                                     [&](const Named& other) { return other.program.get() == last; });
      // What runs behind the vertices takes room, too.
      if (scene.Below(3) == 0) {
        scene.Bind(context, kStageProgram6, scene.programs[scene.Below(test.programs)].program.get());
      }
      // Two of three draws keep the last program if it still exists, so uploads mix with draws
      // that need none.
      scene.Draw(context, scene.Below(3) && same != scene.programs.end() ? *same : named);
    } else if (what < 970) {
      // Earlier draws with this program may still wait for the board. They must come out with the
      // old name, although object and image are replaced at once.
      scene.library->InvalidateCachedProgram(named.program.get(), nullptr);
      scene.Forget(named.program.get());
      scene.Create(named);
    } else if (what < 980) {  // the same program, with another image
      scene.library->InvalidateCachedProgram(named.program.get(), nullptr);
      scene.Forget(named.program.get());
      scene.Rebuild(named);
    } else if (what < 990) {
      FenceEmitWait(scene.pdev, kNoRestore, 0);  // passes draws that weren't handed over
    } else if (what < 993) {
      scene.library->ProgramMemReset(FALSE);
    } else if (what < 994) {
      scene.ExpectDrawn();
    } else if (what < 997) {
      scene.SwitchMode();
    } else if (scene.session.heads[1]) {
      scene.session.DisableHead(1);
    } else {
      // With changes set, this turns the current place into the other one. Otherwise the place
      // must survive the new head. The option has to be set before the head comes up.
      const BOOL inMemory = scene.library->IsInMemory() != test.changes;
      if (test.changes) scene.session.miniport.SetOption("3D.VECacheMode", inMemory);
      ASSERT_TRUE(scene.session.EnableHead(1));
      ASSERT_EQ(scene.library->IsInMemory(), inMemory);
    }
  }
  scene.ExpectDrawn();
}

INSTANTIATE_TEST_SUITE_P(Boards, ProgramMemory, testing::ValuesIn(kMemoryCases),
                         [](const auto& test) { return std::string(test.param.name); });

// Mixes compiled shaders with programs composed for states, in memory and out of it. The steps
// resemble those of ProgramMemory, but whole outputs are compared instead of names.
TEST(ProgramLibrary, ShadersAndComposedProgramsShareTheMemory) {
  for (uint32_t cacheMode : {1, 0}) {
    SCOPED_TRACE(cacheMode);
    Scene scene(Profile(0, 0), {{"3D.VECacheMode", cacheMode}}, 0);
    Drawing drawing(scene, 60);
    for (uint32_t step = 0; step < 2000 && !testing::Test::HasFailure(); ++step) {
      const uint32_t what = scene.Below(1000), context = scene.Below(3);
      if (what < 480) {
        drawing.DrawComposed(context);
      } else if (what < 960) {
        drawing.DrawShader(context);
      } else if (what < 970) {
        drawing.ReplaceShader();
      } else if (what < 990) {
        drawing.ChangeShader();
      } else if (what < 992) {
        drawing.EndContext(context);
      } else if (what < 994) {
        scene.library->ProgramMemReset(FALSE);
      } else if (what < 996) {
        drawing.ExpectDrawn();
      } else if (what < 998) {
        scene.SwitchMode();
        // The mode switch loses the board's constants, while the reference keeps them. Without
        // sending them again, later draws would differ. The same holds after a second head comes
        // up.
        drawing.SendConstants();
      } else if (scene.session.heads[1]) {
        scene.session.DisableHead(1);
      } else {
        ASSERT_TRUE(scene.session.EnableHead(1));
        drawing.SendConstants();
      }
    }
    drawing.ExpectDrawn();
  }
}

TEST(ProgramLibrary, PreloadedProgramsHaveTheirSizes) {
  Scene scene(Profile(0, 0), {}, 0);
  const struct {
    uint32_t kind, index, bytes;
  } kCases[] = {{0, 0, 168},  {1, 0, 348},  {2, 0, 300},   {3, 0, 180},  {4, 0, 120}, {4, 3, 120},
                {4, 4, 144},  {4, 15, 408}, {4, 16, 0},    {5, 0, 0},    {6, 0, 564}, {7, 0, 0},
                {8, 0, 228},  {9, 0, 504},  {10, 0, 0},    {11, 0, 192}, {12, 0, 0},  {13, 0, 0},
                {14, 0, 684}, {15, 0, 120}, {16, 0, 4932}, {17, 0, 0},   {~0u, 0, 0}};
  for (const auto& test : kCases) {
    const CHwProgram* program = scene.library->ProgramForKind(test.kind, test.index);
    // A missing program counts as 0 bytes. Those that exist must also be free of faults: 168 bytes
    // are 14 instructions of 12 bytes.
    ASSERT_EQ(program ? program->imageBytes : 0, test.bytes) << test.kind << ", " << test.index;
    if (!program) continue;
    EXPECT_EQ(host::chip::VertexProgram(program->image->words, test.bytes / 12).Fault(), "");
  }
}

TEST(ProgramLibrary, StartAddressesNameTheKindOfMemory) {
  const struct {
    uint32_t added, busOnly, kind;
  } kCases[] = {{0, 0, 3}, {kCapNonLocal, 0, 2}, {kCapNonLocal | kCapNonLocalAsBus, 0, 3}, {kCapNonLocal, 1, 3}};
  for (const auto& test : kCases) {
    Scene scene(Profile(test.added, 0), {{"3D.ForcePCIAllocation", test.busOnly}}, 0);
    CHwProgram* program = scene.library->ProgramForKind(kProgram3dMode, 0);
    const uint32_t start = scene.library->LoadEngineProgram(program, kProgramEntry);
    // The low two bits of a start address tell the kind of memory. Asking for bus memory only
    // overrides the capability for non-local memory.
    EXPECT_EQ(start & 3, test.kind) << test.added << ", " << test.busOnly;
    program->entries[1] = 5;
    // Entry 5 lies 5 * 4 = 20 further on. As that is a multiple of 4, the low bits still name the
    // same kind.
    EXPECT_EQ(scene.library->LoadEngineProgram(program, 1), start + 20);
  }
}

TEST(ProgramLibrary, ProgramsThatCanNeverFitAreRefused) {
  constexpr uint32_t kChunk = 128, kDynamicChunks = 682 - 8;  // resident programs have one each, the last one four
  // Tries both places with nothing, the longest program that fits, one instruction more, and the
  // longest whose bytes still fit 31 bits.
  const struct {
    uint32_t cacheMode, length;
    bool fits;
  } kCases[] = {{1, 0, false},
                {1, kDynamicChunks * kChunk, true},
                {1, kDynamicChunks * kChunk + 1, false},
                {1, 0x7FFFFFFF / 12, false},
                {0, 0, false},
                {0, kLongestInArea, true},
                {0, kLongestInArea + 1, false},
                {0, 0x7FFFFFFF / 12, false}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.cacheMode << ", " << test.length);
    Scene scene(Profile(0, 0), {{"3D.VECacheMode", test.cacheMode}}, 0);
    // Programs that don't fit get an empty image, so the library has to refuse them by size,
    // without reading them.
    std::vector<HwInstruction> image(test.fits ? test.length : 0);
    CHwProgram program;
    SetProgramImage(&program, image.data(), 12 * test.length, 0, kProgramEntry, 0);
    EXPECT_EQ(scene.library->LoadEngineProgram(&program, kProgramEntry) != kProgramNotLoaded, test.fits);
    EXPECT_EQ(program.isResident, test.fits);
    // A reload takes its place away.
    scene.library->ProgramLibReload();
    EXPECT_FALSE(program.isResident);
    // Loading again after the reload must give the same answer, as the limits haven't changed.
    EXPECT_EQ(scene.library->LoadEngineProgram(&program, kProgramEntry) != kProgramNotLoaded, test.fits);
    // The program is a local object that goes before the scene does, so the library has to let go
    // of it here.
    scene.library->InvalidateCachedProgram(&program, nullptr);
  }
}

// Memory holds two of these programs. A letter draws with one, a small letter deletes it, a dot lets the board finish.
TEST(ProgramLibrary, OnlyWhatIsDoneMakesRoom) {
  // In "AB.AC" the dot finishes A and B, and A is drawn again, so only B's place is free for C. In
  // "ABaC" A is deleted while its draw may still wait.
  for (const char* script : {"ABC", "AB.AC", "AB.BAC", "ABaC", "AB.AaC", "AB.ABbaC", "ABCABCBA"}) {
    SCOPED_TRACE(script);
    Scene scene(Profile(0, 0), {}, 0);
    scene.programs.resize(3);
    for (Named& named : scene.programs) {
      named.name = 1 + (&named - scene.programs.data());
      named.program.reset(new CHwProgram);
      GiveImage(named.program.get(), named.name, 100);
      // Two programs of 337 chunks take all 674 that resident programs leave, so a third one needs
      // the place of another.
      named.program->chunkCount = 337;
    }
    for (const char* step = script; *step; ++step) {
      if (*step == '.') {
        scene.ExpectDrawn();
      } else if (*step >= 'a') {
        Named& named = scene.programs[*step - 'a'];
        scene.library->InvalidateCachedProgram(named.program.get(), nullptr);
        scene.Forget(named.program.get());
      } else {
        scene.Draw(scene.contexts[0], scene.programs[*step - 'A']);
      }
    }
    scene.ExpectDrawn();
  }
}

// A late board only runs when somebody waits for it.
TEST(ProgramLibrary, ProgramsThatFitAreLoadedWithoutAWait) {
  Scene scene(Profile(0, 0), {}, 300);
  scene.programs.resize(50);
  for (Named& named : scene.programs) scene.Create(named);
  // The first draw brings the whole state along and is finished, so packets counted from here on
  // could only come from a wait.
  scene.Draw(scene.contexts[0], scene.programs[0]);
  scene.ExpectDrawn();
  const uint64_t packets = scene.session.board.Progress().packets;
  for (const Named& named : scene.programs) scene.Draw(scene.contexts[0], named);
  // The count is unchanged, so all programs were loaded while the board stood still. Only then is
  // it made to draw.
  EXPECT_EQ(scene.session.board.Progress().packets, packets);
  scene.ExpectDrawn();
}

// A wait for the second program of a draw takes nothing from the first one.
TEST(ProgramLibrary, ProgramsOfOneDrawStayTogether) {
  // The first two take 337 chunks together, as many as one of the last two, so two halves fill the
  // memory.
  constexpr uint32_t kChunks[] = {100, 237, 100, 100, 100, 100, 337, 337};  // the last two run behind the vertices
  Scene scene(Profile(0, 0), {}, 0);
  for (uint32_t chunks : kChunks) {
    Named& named = scene.programs.emplace_back();
    named.name = scene.programs.size();
    named.program.reset(new CHwProgram);
    GiveImage(named.program.get(), named.name, 100);
    named.program->chunkCount = chunks;
  }
  const auto draw = [&](uint32_t vertices, uint32_t stage) {
    scene.Bind(scene.contexts[0], kStageProgram6, scene.programs[stage].program.get());
    scene.Draw(scene.contexts[0], scene.programs[vertices]);
  };
  scene.Draw(scene.contexts[0], scene.programs[0]);
  draw(1, 6);
  scene.ExpectDrawn();
  // Stage program 7 and four programs of 100 chunks need 737, more than the 674 there are. Room
  // must be made while draws that use the stage program are still waiting.
  for (uint32_t vertices : {2, 3, 4, 5}) draw(vertices, 7);
  scene.ExpectDrawn();
}

// Draws wait in the ring until somebody sends them off. A program that takes another one's place lets them go first.
TEST(ProgramLibrary, UploadsComeAfterAllDraws) {
  Session session;
  ASSERT_TRUE(session.Load() && session.EnableHead(0));
  {
    const CDevLockGuard lock(session.Pdev());
    constexpr uint32_t kMark = 0x123456, kBytes = 2 * sizeof(HwInstruction);
    session.board.StartTrace();
    // Stands for a draw that waits in the ring. Nobody flushes here, so the mark can only reach
    // the board if the upload sends it off first.
    session.Pdev()->commandRing->Emit<kPktWriteMask>(kMark);
    UploadToEngine(session.Pdev()->adapter, 500 * sizeof(HwInstruction), IdleImage(kBytes), kBytes);
    const std::vector<host::RegisterWrite> writes = session.board.TakeTrace();
    EXPECT_EQ(std::count(writes.begin(), writes.end(), host::RegisterWrite{kPktWriteMask, kMark}), 1);
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

TEST(ProgramLibrary, TheSelfTestLeavesEverythingAsItWas) {
  for (uint32_t cacheMode : {0, 1}) {
    SCOPED_TRACE(cacheMode);
    Scene scene(Profile(0, 0), {{"3D.VECacheMode", cacheMode}}, 300);
    scene.programs.resize(1);
    scene.Create(scene.programs[0]);
    // This draw isn't flushed before the self-test, which must neither lose it nor spoil its
    // program.
    scene.Draw(scene.contexts[0], scene.programs[0]);
    EXPECT_TRUE(EngineSelfTest(scene.library, 1));
    CHw3dShadow* context = scene.contexts[0];
    context->dirty[0].groups[0] = kAllGroups;  // the test runs before the engine has any state
    scene.Draw(context, scene.programs[0]);
    scene.ExpectDrawn();

    uint32_t entry[4];
    // The returned number depends on the type: 4 for type 3 and 1 for type 4 at the same place.
    // The types tried below must give 0.
    EXPECT_EQ(EngineMemProbe(&entry, scene.pdev->adapter, 3, 2, 383), 4u);
    EXPECT_EQ(EngineMemProbe(&entry, scene.pdev->adapter, 4, 2, 383), 1u);
    for (uint32_t type : {6u, 7u, 11u, 32u, ~0u})
      EXPECT_EQ(EngineMemProbe(&entry, scene.pdev->adapter, type, 0, 0), 0u);
  }
}
