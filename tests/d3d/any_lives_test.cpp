// Programs, their surfaces, contexts and devices end in any order, and whoever is left goes on.
#include <algorithm>
#include <list>
#include <random>

#include "host/engine/direct3d.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

// Walks at random through the lives of Direct3D objects and checks that those left over still
// draw. A Program owns a process with its surfaces, buffers and contexts, and one Step makes,
// drops or draws something that its own seeded generator picks. The test keeps up to three
// programs on each of two heads, while heads go off, modes change and allocations are refused
// around them. Draws are judged by the pixels read back, and nothing may be left once the driver
// is unloaded.
class Program {
  using Surface = std::shared_ptr<host::DrawSurface>;
  struct Context {
    // Weak, so that a context doesn't keep its surfaces alive: Drop may end them first, and Draw
    // learns from lock() whether they are still there.
    std::weak_ptr<host::DrawSurface> target, depth;
    std::unique_ptr<host::D3dContext> context;
  };

  // below must not be 0, so Pick needs a list with something in it; Step and Draw look before they
  // pick.
  uint32_t Any(uint32_t below) { return random_() % below; }
  auto& Pick(auto& list) { return *std::next(list.begin(), Any(list.size())); }
  void Drop(auto& list) {
    if (!list.empty()) list.erase(std::next(list.begin(), Any(list.size())));
  }

 public:
  Program(host::Display& display, uint32_t seed) : application_(display, process_), random_(seed) {}
  // Half of the programs end their process while all they made still exists. Otherwise the members
  // go in reverse order of declaration: contexts, buffers, surfaces, then DirectDraw and the
  // process.
  ~Program() {
    if (Any(2)) process_.End();
  }

  void Step() {
    switch (Any(12)) {
      case 0:
      case 1: Make(); break;
      case 2:
      case 3:
        if (surfaces_.size() && contexts_.size() < 6) Open();
        break;
      case 4: Drop(surfaces_); break;
      case 5: Drop(contexts_); break;
      case 6: MakeBuffer(); break;
      case 7: Drop(buffers_); break;
      default: Draw();
    }
  }

  // A context whose surfaces are still there draws on them, whatever has ended beside it.
  void Draw() {
    if (contexts_.empty()) return;
    Context& drawn = Pick(contexts_);
    // Held until the pixels are read. The commands are sent even if the target has gone, but then
    // the answer doesn't count.
    const auto target = drawn.target.lock(), depth = drawn.depth.lock();
    const DWORD colour = random_() | 0xFF000000;
    host::D3dCommands commands;
    commands.Viewport(0, 0, 32, 16)
        .Scene(true)
        .Clear(D3DCLEAR_TARGET | (depth ? D3DCLEAR_ZBUFFER : DWORD{0}), colour, 0.5f)
        .Scene(false);
    const HRESULT result = drawn.context->Send(commands);
    if (!target || target->IsLost() || isRefused) return;
    ASSERT_EQ(result, DD_OK);
    const std::vector<uint32_t> pixels = target->Read();
    // all_of is true for an empty list, which would hide a Read that gave nothing.
    ASSERT_FALSE(pixels.empty());
    EXPECT_TRUE(std::ranges::all_of(pixels, [&](uint32_t pixel) { return pixel == colour; }))
        << std::ranges::count(pixels, colour) << " of " << pixels.size() << " depth " << (depth != nullptr)
        << (depth && depth->IsLost());
  }

  // Set by the test before each Step; while it is true, a context that doesn't open or draw is
  // excused.
  bool isRefused = false;

 private:
  void Make() {
    constexpr DWORD kMips = DDSCAPS_TEXTURE | DDSCAPS_MIPMAP | DDSCAPS_COMPLEX;
    const host::SurfaceWish wishes[] = {
        {.width = 32,
         .height = 16,
         .format = kColours,
         .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | DDSCAPS_VIDEOMEMORY},
        {.width = 32,
         .height = 16,
         .format = host::DepthFormat(32, 0xFFFFFF, 8, 0xFF000000),
         .caps = DDSCAPS_ZBUFFER | DDSCAPS_LOCALVIDMEM},
        {.width = 16, .height = 16, .format = kColours, .caps = kMips | DDSCAPS_SYSTEMMEMORY, .levels = 5},
        {.width = 16, .height = 16, .format = kColours, .caps = kMips | DDSCAPS_LOCALVIDMEM, .levels = 5}};
    // 3, 4 and 5 all become 3, which picks once more among all four: the first three wishes come 7
    // times in 24 each, the last one 3 times.
    const uint32_t which = std::min<uint32_t>(Any(6), 3);
    if (Surface surface = application_.Create(wishes[which == 3 ? Any(4) : which]); surface && surfaces_.size() < 12)
      surfaces_.push_back({surface, which});
  }
  void Open() {
    // Both may be the same entry. A second pick that is no depth buffer just means a context
    // without one.
    const Made &target = Pick(surfaces_), &depth = Pick(surfaces_);
    if (!(target.surface->Caps() & DDSCAPS_3DDEVICE)) return;
    const bool hasDepth = depth.surface->Caps() & DDSCAPS_ZBUFFER;
    Context made = {target.surface, {}, nullptr};
    if (hasDepth) made.depth = depth.surface;
    made.context =
        std::make_unique<host::D3dContext>(application_, *target.surface, hasDepth ? depth.surface.get() : nullptr);
    if (made.context->IsOpen()) contexts_.push_back(std::move(made));
    else EXPECT_TRUE(isRefused || target.surface->IsLost()) << std::hex << made.context->Created();
  }
  void MakeBuffer() {
    const auto buffer = application_.CreateBuffer({.bytes = 5000 + Any(5000), .hasIndices = Any(2) != 0});
    if (!buffer || buffers_.size() > 5) return;
    if (Any(3)) buffer->Lock(Any(2) ? DDLOCK_DISCARDCONTENTS : DWORD{0});  // and ends so
    buffers_.push_back(buffer);
  }

  static constexpr DDPIXELFORMAT kColours = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000);
  struct Made { Surface surface; uint32_t kind; };

  host::Process process_;
  host::DirectDraw application_;
  std::mt19937 random_;
  std::list<Made> surfaces_;
  std::list<std::shared_ptr<host::D3dBuffer>> buffers_;
  std::list<Context> contexts_;
};

TEST(Direct3dLives, EndInAnyOrder) {
  const uint32_t steps = Given("CALLS", 1500);
  for (const uint32_t chip : {0x0001, 0x0401}) {
    host::BoardProfile profile = host::PlainProfile(2, chip);
    profile.miniport.modes = {{160, 100, 60}};
    profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    Session session(profile);
    session.miniport.SetOption("DirectX.VertexBuffers", 0x101);
    host::RefuseAllocation(1);  // without its pools the driver asks for the smallest object, and has to give it back
    ASSERT_TRUE(session.Load());
    std::mt19937 random(chip + Given("SEED"));
    const auto any = [&](uint32_t below) { return random() % below; };
    // Declared after session, so that an ASSERT that leaves early still ends the programs first.
    std::list<Program> programs[2];
    bool isOn[2] = {};
    for (uint32_t step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
      SCOPED_TRACE(testing::Message() << std::hex << chip << ", step " << std::dec << step);
      // A head that is off is just switched on. Otherwise 0 and 1 switch it off, 2 to 5 take its
      // mode away and back, 6 to 15 start a program and 16 to 19 end the oldest; with three
      // programs there already, 6 to 15 end the oldest too.
      const uint32_t head = any(2), what = any(200);
      if (!isOn[head]) {
        ASSERT_TRUE(session.EnableHead(head, host::Mode(160, 100, 32)) && session.heads[head]->EnableSurface() &&
                    session.heads[head]->EnableDirectDraw());
        isOn[head] = true;
      } else if (what < 2) {
        // The programs still have their contexts.
        session.DisableHead(head);
        if (any(2)) programs[head].clear();
        isOn[head] = false;
      } else if (what < 6) {
        session.heads[head]->AssertMode(false);
        if (any(2) && !programs[head].empty()) programs[head].pop_front();
        session.heads[head]->AssertMode(true);
      } else if (what < 16 && programs[head].size() < 3) {
        programs[head].emplace_back(*session.heads[head], random());
      } else if (!programs[head].empty()) {
        if (what < 20) {
          programs[head].pop_front();
          continue;
        }
        Program& program = *std::next(programs[head].begin(), any(programs[head].size()));
        // Chosen anew for each step, so a refusal excuses this step alone.
        program.isRefused = any(4) == 0;
        if (program.isRefused) host::RefuseAllocation(1 + any(8), 1 + any(2));
        program.Step();
        host::RefuseAllocation(0);
      }
    }
    // Programs on a head that is off may have lived on until here; they have to end before Unload
    // for LeftBehind to find nothing.
    for (auto& list : programs) list.clear();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

}  // namespace
