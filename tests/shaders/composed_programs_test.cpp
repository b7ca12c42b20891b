// The programs that contexts have composed: found again, and given up when there are too many.
#include "driver/shaders/composed_programs.h"

#include <cstring>
#include <functional>
#include <set>

#include "driver/core/device_lock.h"
#include "driver/shaders/vs/hw_encoder.h"
#include "host/engine/books.h"
#include "tests/session/session.h"
#include "tests/shaders/pipe_state.h"

namespace {

// Asks for programs by the state they have to serve, and checks when one is found again, when a
// request is refused and which ones are given up once a list holds 682. The fixture opens a
// session, holds the device lock while programs are asked for and deletes them before the lock
// goes. A state built from another number needs another program, so counting up fills the list. A
// null program means a refusal or memory that ran out, and the list's count shows that neither
// left an entry behind.
constexpr uint32_t kMostPrograms = 682;

using State = PipeState;

// Compares the last two instructions of the image with the pair that closes a program, so an image
// that was filled only in part fails. The image has to hold at least two instructions, or the
// comparison would start in front of it.
bool Ends(const CHwProgram* program) {
  const HwInstruction ends[] = {kHwEnd, kHwAfterEnd};
  return !memcmp(program->image + program->imageBytes / sizeof(HwInstruction) - 2, ends, sizeof(ends));
}

class ComposedProgramsTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(session.Load() && session.EnableHead(0) && session.heads[0]->EnableSurface());
    lock.emplace(session.Pdev()->adapter);
    library = session.Pdev()->adapter->programLibrary;
  }
  // The programs go while the lock is held and the session is loaded, because the library belongs
  // to the session's adapter. LeftBehind is asked after the unload, when nothing of the test may
  // remain.
  void TearDown() override {
    DeleteComposedPrograms(library, &composed);
    lock.reset();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  // The programs in inUse must survive if this request has to push others out of a full list.
  CHwProgram* Get(const State& state, ProgramsInUse inUse = {}) {
    return GetVertexProgram(library, &composed, state.inputs, state.key, inUse);
  }
  // Kind 0 has a function of its own. Each other number goes to the second one, even 1 and 7,
  // which the tests expect it to refuse.
  CHwProgram* GetStage(uint32_t kind, const State& state) {
    return kind ? GetProgramKinds2to6(library, &composed, kind, state.inputs, state.key, {})
                : GetProgramKind0(library, &composed, state.inputs, state.key, {});
  }

  Session session;
  std::optional<CDevLockGuard> lock;
  CProgramLibrary* library;
  ComposedPrograms composed;
};

// Each case asks twice with one state and once more after a change. A change that needs no other
// instructions, such as three directional lights while lighting is off, must find the first
// program again; one that does need them must not.
TEST_F(ComposedProgramsTest, StatesShareAProgramOnlyWhenItSuitsBoth) {
  using Change = void (*)(State&);
  const struct {
    const char* name;
    Change before, between;
    bool isShared;
  } kCases[] = {
      {"lights without lighting", [](State&) {}, [](State& s) { s.key.lights.directional = 3; }, true},
      {"fog that is off", [](State&) {}, [](State& s) { s.fog.mode = kFogLinear; }, true},
      {"a bright light",
       [](State& s) { s.inputs.flags.lighting = s.key.features.normals = s.key.lights.directional = 1; },
       [](State& s) { s.key.features.scaledLight = 1; }, false},
      {"unit normals for texture coordinates",
       [](State& s) {
         s.key.features.normals = 1;
         // The product repeats one hex digit four times, as 0x1111 * 3 is 0x3333.
         s.summary.stages[0].word.sources = 0x1111 * kFromNormal;
       },
       [](State& s) { s.inputs.flags.normalise = 1; }, false},
      {"triangles as points, with their own size", [](State& s) { s.key.features.cornerPoints = 1; },
       [](State& s) { s.key.features.vertexPointSize = 1; }, false},
      {"triangles as points, by distance",
       [](State& s) { s.key.features.cornerPoints = s.key.features.eyePosition = 1; },
       [](State& s) { s.inputs.flags.pointScale = 1; }, false},
      {"coordinates in the vertex", [](State& s) { s.summary.stages[0].word.transformCount = 2; },
       [](State& s) { s.key.stages[0].coordinates = 2; }, false},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    State state;
    test.before(state);
    CHwProgram* first = Get(state);
    ASSERT_TRUE(first);
    EXPECT_EQ(Get(state), first);
    test.between(state);
    CHwProgram* second = Get(state);
    ASSERT_TRUE(second);
    EXPECT_EQ(first == second, test.isShared);
    EXPECT_TRUE(Ends(second));
  }
}

// A program never leaves out what a state asks for.
TEST_F(ComposedProgramsTest, StatesWithoutAProgramAreRefused) {
  const struct {
    const char* name;
    void (*change)(State&);
  } kCases[] = {
      {"13 lights", [](State& s) { s.key.lights.directional = 13; }},
      {"a material of the third colour", [](State& s) { s.key.lights.ambientSource = 3; }},
      {"point lights without a position", [](State& s) { s.key.lights.points = 1; }},
      {"edges of quads", [](State& s) { s.key.features.wireQuads = 1; }},
      {"another way to make coordinates", [](State& s) { s.summary.stages[0].word.sources = 0xAAAA; }},
      {"five stages", [](State& s) { s.summary.count = 5; }},
      {"seven clip planes", [](State& s) { s.key.modes.clipPlanes = 7; }},
  };
  for (const auto& test : kCases) {
    State state(7);
    // The unchanged state has to work first, so that the refusal below can only come from the one
    // field that the case changes.
    ASSERT_TRUE(Get(state));
    test.change(state);
    EXPECT_FALSE(Get(state)) << test.name;
  }
  // Each round started from the same state, so the list holds that one program and no entry for a
  // refused one.
  EXPECT_EQ(composed.vertices.count, 1u);
}

TEST_F(ComposedProgramsTest, FullListsKeepWhatIsInUse) {
  std::vector<CHwProgram*> programs;
  for (uint32_t i = 0; i < kMostPrograms; ++i) programs.push_back(Get(State(i)));
  ASSERT_EQ(std::set<CHwProgram*>(programs.begin(), programs.end()).size(), kMostPrograms);
  host::RefuseAllocation(0);
  // Looking all of them up in order also settles their age: number 0 is now the oldest and 681 the
  // latest. No allocation may be asked for, since a program that is found isn't composed again.
  for (uint32_t i = 0; i < kMostPrograms; ++i) ASSERT_EQ(Get(State(i)), programs[i]);
  EXPECT_EQ(host::AllocationsAsked(), 0u);

  // The first one is named by registers that weren't sent yet, the next one the engine has, and another is recent.
  const std::vector<CHwProgram*> inUse = {programs[0]};
  library->BeginProgramGroup();
  ASSERT_NE(library->LoadEngineProgram(programs[1], kProgramEntry), kProgramNotLoaded);
  library->BindProgram(0, programs[1]);
  // This lookup makes number 2 the latest, which leaves 3, 4 and 5 as the oldest that nothing
  // protects.
  ASSERT_EQ(Get(State(2)), programs[2]);
  std::set<CHwProgram*> added;
  // States 682, 683 and 684 are new to a full list, so each pushes one program out and the count
  // stays at 682.
  for (uint32_t i = 0; i < 3; ++i) added.insert(Get(State(kMostPrograms + i), {inUse.data(), 1}));
  EXPECT_FALSE(added.contains(nullptr));
  EXPECT_EQ(composed.vertices.count, kMostPrograms);
  for (uint32_t i : {0, 1, 2}) EXPECT_TRUE(ListFind(&composed.vertices, programs[i])) << i;
  for (uint32_t i : {3, 4, 5})  // a new one may lie where one of them was
    EXPECT_TRUE(added.contains(programs[i]) || !ListFind(&composed.vertices, programs[i])) << i;
}

// The engine's area is filled anew for each draw, so no program keeps its place there. Registers may still name it.
TEST_F(ComposedProgramsTest, ListsStayFullWithoutProgramMemory) {
  session.miniport.SetOption("3D.VECacheMode", 0);
  // The lock is let go while the second head is enabled, and taken again before the library is
  // used, in the same order as in SetUp.
  lock.reset();
  ASSERT_TRUE(session.EnableHead(1));
  lock.emplace(session.Pdev()->adapter);
  ASSERT_FALSE(library->IsInMemory());
  CHwProgram* const first = Get(State(0));
  library->BindProgram(1, first);
  // With the first one, 692 states are asked for, so ten programs have to go. The first is the
  // oldest, but slot 1 names it throughout, while slot 0 moves on to the newest program in each
  // round.
  for (uint32_t i = 1; i < kMostPrograms + 10; ++i) {
    CHwProgram* program = Get(State(i));
    library->BeginProgramGroup();
    ASSERT_NE(library->LoadEngineProgram(program, kProgramEntry), kProgramNotLoaded);
    library->BindProgram(0, program);
  }
  EXPECT_EQ(composed.vertices.count, kMostPrograms);
  EXPECT_TRUE(ListFind(&composed.vertices, first));
}

// Allocations fail at a changing point, as 1 + i % 3 runs through 1, 2 and 3. The 400 states are
// fewer than the 682 that fit, so nothing is pushed out and the count must grow by one exactly
// when a program comes back. After a failure the same state must get a whole program.
TEST_F(ComposedProgramsTest, RefusedMemoryLeavesNoHalfProgram) {
  uint32_t refused = 0;
  for (uint32_t i = 0; i < 400; ++i) {
    const State state(i);
    const uint32_t before = composed.vertices.count;
    host::RefuseAllocation(1 + i % 3, 3);
    CHwProgram* program = Get(state);
    host::RefuseAllocation(0);
    ASSERT_EQ(composed.vertices.count, before + (program != nullptr));
    if (program) continue;
    ++refused;
    program = Get(state);
    ASSERT_TRUE(program && Ends(program));
  }
  // Without enough failures the loop would have shown nothing about them.
  EXPECT_GT(refused, 5u);
}

TEST_F(ComposedProgramsTest, StageProgramsFollowFillingAndWrapping) {
  State state;
  EXPECT_TRUE(GetStage(0, state));
  for (uint32_t kind = 2; kind <= 6; ++kind) {
    CHwProgram* program = GetStage(kind, state);
    ASSERT_TRUE(program && Ends(program)) << kind;
    // Kinds 3 and 5 are entered at instruction 3, the others at the start.
    EXPECT_EQ(program->entries[kind], kind == 3 || kind == 5 ? 3u : 0u) << kind;
    EXPECT_EQ(GetStage(kind, state), program) << kind;
  }

  // No part of the set-up does corners: all of it has to.
  state.key.stageKey.fill = kFillPoints;
  const uint32_t before = composed.stages.count;
  for (uint32_t kind = 1; kind <= 5; ++kind) EXPECT_FALSE(GetStage(kind, state)) << kind;
  EXPECT_FALSE(GetStage(7, state));
  EXPECT_EQ(composed.stages.count, before);
  CHwProgram* corners = GetStage(6, state);
  ASSERT_TRUE(corners);

  state.key.stageKey.wraps = 1;
  state.key.stages[2].wrap = 1;
  CHwProgram* wrapped = GetStage(6, state);
  // Only the wrap value changes from 1 to 3, so the program keeps its length and differs in
  // content. Both are longer than the one without wrapping.
  state.key.stages[2].wrap = 3;
  CHwProgram* other = GetStage(6, state);
  ASSERT_TRUE(wrapped && other);
  EXPECT_GT(wrapped->imageBytes, corners->imageBytes);
  ASSERT_EQ(wrapped->imageBytes, other->imageBytes);
  EXPECT_NE(memcmp(wrapped->image, other->image, other->imageBytes), 0);

  // The fill mode and the wrapping from above stay set, yet kind 2 is granted now that lines are
  // drawn.
  state.key.stageKey.primitiveClass = kClassLines;
  for (uint32_t kind : {0, 2, 6}) {
    for (uint32_t isStippled : {0, 1}) {
      state.key.stageKey.lineStipple = isStippled;
      // The number of clip planes is kept in two places, and both are set alike.
      state.inputs.modes.clipPlanes = state.key.stageKey.clipPlanes = isStippled;
      ASSERT_TRUE(GetStage(kind, state) && Ends(GetStage(kind, state))) << kind;
      // Lines have one way in.
      for (const uint32_t entry : {3, 5}) EXPECT_EQ(GetStage(kind, state)->entries[entry], 0u) << kind;
    }
  }
}

}  // namespace
