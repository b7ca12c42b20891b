// Programs come and go in the engine's memory while a late board still has to run them.
#include "driver/shaders/program_library.h"

#include <memory>
#include <random>

#include "driver/core/device_lock.h"
#include "driver/ring/fences.h"
#include "driver/shaders/self_test.h"
#include "driver/state/engine_state.h"
#include "tests/session/session.h"

namespace {

// An instruction that writes ones and zeros, by the bits of a mark, to an output.
HwInstruction Writes(uint32_t output, uint32_t mark) {
  uint32_t swizzle = 0;
  for (uint32_t i = 0; i < 4; ++i) swizzle |= (mark >> i & 1 ? kSelOne : kSelZero) << 3 * i;
  return {{0x0008020F | output << 4, 0x00440200 | swizzle << 30, 0xB01A2000 | swizzle >> 2 | 1u << 22}};
}

// Every instruction but the two last ones says which program it belongs to.
constexpr uint32_t kMarks = 5;
void GiveImage(CHwProgram* program, uint32_t name, uint32_t length) {
  auto* image = static_cast<HwInstruction*>(DevAlloc(length * sizeof(HwInstruction)));
  for (uint32_t i = 0; i < length - 2; ++i) image[i] = Writes(1 + i % kMarks, name >> 4 * (i % kMarks));
  memcpy(image + length - 2, IdleImage(2 * sizeof(HwInstruction)), 2 * sizeof(HwInstruction));
  SetProgramImage(program, image, length * sizeof(HwInstruction), 1, kProgramEntry, 0);
}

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

class Scene {
 public:
  Scene(const host::BoardProfile& profile, const std::map<std::string, uint32_t>& options, uint32_t longest)
      : session(profile), longest_(longest) {
    for (const auto& [key, value] : options) session.miniport.SetOption(key, value);
    if (!session.Load() || !session.EnableHead(0) || !session.heads[0]->EnableSurface()) abort();
    pdev = session.Pdev();
    lock.emplace(pdev->adapter);
    library = pdev->adapter->programLibrary;
    for (CHw3dShadow*& context : contexts) context = CreateContext();
    session.board.TakeTriangles();
  }
  ~Scene() {
    for (CHw3dShadow* context : contexts) Hw3dShadowDelete(context, 1);
    for (Named& named : programs) library->InvalidateCachedProgram(named.program.get(), nullptr);
    programs.clear();
    lock.reset();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }

  void Create(Named& named) {
    named.name = ++names_;
    named.program.reset(new CHwProgram);
    GiveImage(named.program.get(), named.name, Length());
  }
  void Forget(const CHwProgram* program) {
    for (CHw3dShadow* context : contexts) {
      if (context->programs.programs[kVertexProgram] == program) context->programs.programs[kVertexProgram] = nullptr;
    }
  }

  void Draw(CHw3dShadow* context, const Named& named) {
    CHwProgram*& bound = context->programs.programs[kVertexProgram];
    if (bound != named.program.get()) context->dirty[0].groups[0] |= kGroupVertexProgram;
    bound = named.program.get();
    EngineStateEmit(pdev->engineState, context, 0, 0);
    static const float vertices[3][4] = {};
    const uint32_t first = reinterpret_cast<uint32_t>(vertices);
    const uint32_t frame[] = {0x17000001 | 3 << 17, first, first + uint32_t{sizeof(vertices)}};
    std::copy_n(frame, 3, pdev->indirectBuffer->Reserve(3));
    expected_.push_back(named.name);
  }

  void ExpectDrawn() {
    DmaFlush(pdev->indirectBuffer);
    const auto triangles = session.board.TakeTriangles();
    ASSERT_EQ(triangles.size(), expected_.size());
    for (size_t i = 0; i < triangles.size(); ++i) ASSERT_EQ(NameOf(triangles[i]), expected_[i]) << "triangle " << i;
    expected_.clear();
  }

  uint32_t Length() { return kMarks + 2 + Below(longest_ - kMarks - 1); }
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
    context->vertices.elementCount = 1;
    context->vertices.elements[0] = 1u << 31 | 15u << 22;
    context->vertices.primitive = 0x305C;
    return context;
  }

  const uint32_t longest_;
  uint32_t names_ = 0;
  std::vector<uint32_t> expected_;
  std::mt19937 random_{1};
};

host::BoardProfile Profile(uint32_t added, uint32_t removed, uint32_t chipWord = 1) {
  host::BoardProfile profile = host::PlainProfile(2, chipWord);
  profile.miniport.capabilities = (profile.miniport.capabilities | added) & ~removed;
  return profile;
}

constexpr uint32_t kLongestInArea = (6144 - 1488) / 12 - 1;

}  // namespace

TEST(ProgramLibrary, EachTriangleComesFromItsOwnProgram) {
  const struct {
    const char* name;
    host::BoardProfile profile;
    uint32_t cacheMode;
    uint32_t programs, longest;
  } kCases[] = {
      {"bus pages", Profile(0, 0), 1, 400, 600},
      {"non-local pages", Profile(kCapNonLocal, 0, 9), 1, 400, 600},
      {"no pages", Profile(0, kCapBusPages), 1, 30, kLongestInArea},
      {"no memory wanted", Profile(0, 0, 9), 0, 30, kLongestInArea},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    Scene scene(test.profile, {{"3D.VECacheMode", test.cacheMode}}, test.longest);
    scene.programs.resize(test.programs);
    for (Named& named : scene.programs) scene.Create(named);

    for (uint32_t step = 0; step < 3000 && !testing::Test::HasFailure(); ++step) {
      Named& named = scene.programs[scene.Below(test.programs)];
      const uint32_t what = scene.Below(1000);
      if (what < 900) {
        CHw3dShadow* context = scene.contexts[scene.Below(3)];
        for (uint32_t i = scene.Below(3) + 1; i; --i) scene.Draw(context, named);
      } else if (what < 930) {
        scene.library->InvalidateCachedProgram(named.program.get(), nullptr);
        scene.Forget(named.program.get());
        scene.Create(named);
      } else if (what < 960) {  // the same program, with another image
        scene.library->InvalidateCachedProgram(named.program.get(), nullptr);
        scene.Forget(named.program.get());
        GiveImage(named.program.get(), named.name, scene.Length());
      } else if (what < 980) {
        FenceEmitWait(scene.pdev, kNoRestore, 0);  // passes draws that weren't handed over
      } else if (what < 985) {
        scene.library->ProgramMemReset(FALSE);
      } else if (what < 990) {
        scene.ExpectDrawn();
      } else if (what < 995) {
        scene.session.driver->DrvAssertMode(scene.session.heads[0]->Pdev(), FALSE);
        scene.session.driver->DrvAssertMode(scene.session.heads[0]->Pdev(), TRUE);
      } else if (scene.session.heads[1]) {
        scene.session.DisableHead(1);
      } else {
        ASSERT_TRUE(scene.session.EnableHead(1));
      }
    }
    scene.ExpectDrawn();
  }
}
