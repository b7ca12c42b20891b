// Everybody at once: two desktops, and programs of every kind on them, in any order. Whoever draws changes nothing that
// others have drawn. STEPS makes longer sessions, SEED and SEEDS others, and KINDS lets only some things happen: a bit for
// each of kKinds, and from bit 16 on for each of kEvents. LOOKS says how seldom everything is compared.
#include <cstdlib>
#include <functional>
#include <thread>

#include <gtest/gtest-spi.h>

#include "tests/session/mixed_programs.h"

namespace {

using namespace mixed;

uint32_t Given(const char* name, uint32_t otherwise) {
  const char* value = std::getenv(name);
  return value ? std::strtoul(value, nullptr, 0) : otherwise;
}

struct Kind {
  const char* name;
  std::unique_ptr<Program> (*make)(Desk&);
  uint32_t leastBits;      // of the desktop
  uint32_t most, life;     // at the same time; in steps
};
template <class Program>
std::unique_ptr<mixed::Program> Make(Desk& desk) { return std::make_unique<Program>(desk); }
constexpr Kind kKinds[] = {{"sprites", Make<Sprites>, 8, 2, 60}, {"game", Make<Game>, 16, 2, 60},    {"knot", Make<Knot>, 16, 2, 60},
                           {"player", Make<Player>, 16, 1, 60},  {"overlay", Make<Overlay>, 8, 1, 60}, {"panel", Make<Panel>, 8, 1, 60},
                           {"whole screen", Make<FullScreen>, 8, 1, 15}};

class Mixture {
 public:
  explicit Mixture(uint32_t seed) : session(Profile(seed)) {
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    session.miniport.SetOption("3D.AAMode", 82 + Any(2));  // smooth edges: when programs ask for them, or always
    for (const char* option : {"3D.EnableZinit", "3D.EnableZCompLumbra"}) session.miniport.SetOption(option, Any(2));
    EXPECT_TRUE(session.Load());
    for (Desk& desk : desks) Open(desk);
  }
  ~Mixture() {
    for (Desk& desk : desks) Look(desk);
    for (Desk& desk : desks) desk.Close();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }

  void Play(uint32_t steps) {
    const auto play = [&](const std::function<Desk&()>& next) {
      for (uint32_t step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
        SCOPED_TRACE(testing::Message() << "step " << step);
        Step(next());
      }
    };
    if (!isThreaded_) return play([&]() -> Desk& { return desks[Any(2)]; });
    std::thread other([&, seed = mixed::random()] {
      mixed::random.seed(seed);
      play([&]() -> Desk& { return desks[1]; });
    });
    play([&]() -> Desk& { return desks[0]; });
    other.join();
  }

 private:
  void Step(Desk& desk) {
    const uint32_t what = Any(200);
    SCOPED_TRACE(testing::Message() << "head " << desk.head << ", " << what);
    if (what < 50) desk.artist->Draw(1 + Any(3));
    else if (what < 190) LetAct(desk, Any(std::size(kKinds)));
    else if (const uint32_t event = what % std::size(kEvents); kinds_ >> (16 + event) & 1) (this->*kEvents[event])(desk);
    if (Any(looks_)) return;
    for (Desk& each : desks)
      if (!isThreaded_ || &each == &desk) Look(each);
  }
  static void Look(Desk& desk) { EXPECT_EQ(desk.Difference(), "") << "head " << desk.head; }

  static host::BoardProfile Profile(uint32_t seed) {
    mixed::random.seed(seed);
    const host::BoardProfile boards[] = {host::PlainProfile(2), host::PlainProfile(2, 0x0401), host::LocalRingsProfile(2),
                                         host::EnginePagesProfile(2)};
    host::BoardProfile profile = boards[Any(std::size(boards))];
    profile.miniport.modes = {{340, 200, 60}, {200, 260, 60}};
    if (!profile.miniport.hasEnginePages) profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    profile.miniport.parameters[kParameterDrawnPointer] = 1;
    profile.board.atOnce = !Any(4);
    profile.board.smoothsEdges = Any(2);
    // The outputs show another surface than the desktop's own.
    constexpr host::ShownSurface kOthers[] = {{kSurfaceTurned, 1}, {kSurfaceTurned, 2}, {kSurfaceTurned, 3}, {kSurfaceMirrored},
                                              {kSurfaceDoubled},   {kSurfaceDeeper, 0, 1}, {kSurfaceDeeperTurned, 1, 3}};
    if (!Any(3)) profile.miniport.shown = kOthers[Any(std::size(kOthers))];
    if (!Any(3)) profile.miniport.secondShown = Any(2) ? kOthers[Any(std::size(kOthers))] : host::ShownSurface();
    return profile;
  }

  static DEVMODEW AnyMode() {
    const uint32_t bits = Any(4) ? Any(2) ? 32 : 16 : 8;
    return Any(2) ? host::Mode(340, 200, bits) : host::Mode(200, 260, bits);
  }
  static void Open(Desk& desk) { desk.Open(AnyMode()); }
  void LetAct(Desk& desk, uint32_t kind) {
    if (desk.bits < kKinds[kind].leastBits || !(kinds_ >> kind & 1)) return;
    SCOPED_TRACE(kKinds[kind].name);
    std::unique_ptr<Program>& program = desk.programs[kind + 16 * Any(kKinds[kind].most)];
    if (!program) program = kKinds[kind].make(desk);
    else if (!Any(50) && refuses_) Refuse(*program), program.reset();
    else if (Any(kKinds[kind].life)) program->Step();
    else program.reset();
  }

  // What a program is refused may end it, but is nobody else's matter.
  void Refuse(Program& program) {
    testing::TestPartResultArray failures;
    testing::ScopedFakeTestPartResultReporter reporter(testing::ScopedFakeTestPartResultReporter::INTERCEPT_ONLY_CURRENT_THREAD, &failures);
    if (Any(3)) host::RefuseAllocation(1 + Any(8), 1 + Any(3));
    else session.miniport.RefuseRequest(1 + Any(4));
    program.Step();
    host::RefuseAllocation(0);
    session.miniport.RefuseRequest(0);
    program.GiveUp();
  }

  // ---- Events
  // Somebody else has a head, or the whole board.
  void Rest(Desk& desk) {
    const bool isAll = Any(2) && !isThreaded_;
    for (Desk& each : desks)
      if (isAll || &each == &desk) each.Rest();
    if (isAll) session.board.Overwrite();
    else if (Any(2)) Visit(desk);
    // Meanwhile the other one goes on.
    for (uint32_t steps = isAll || isThreaded_ ? 0 : Any(20); steps; --steps) LetAct(desks[1 - desk.head], Any(std::size(kKinds)));
    for (Desk& each : desks)
      if (isAll || &each == &desk) each.ComeBack();
  }
  // The system gives the head another device, with a desktop of its own.
  void Visit(Desk& desk) {
    host::Display next(*session.driver, session.miniport.Device(desk.head));
    const DEVMODEW mode = AnyMode();
    ASSERT_TRUE(next.Enable(mode));
    if (desk.bits == 8 && mode.dmBitsPerPel != 8) desk.inverted = 0;  // beside a palette nobody loads ramps again
    Artist guest(next, mixed::random());
    guest.Draw(Any(30));
    host::Process process;
    host::DirectDraw directDraw(next, process);
    const Surface picture = directDraw.Create({.width = 50, .height = 40});
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->Fill({0, 0, 50, 40}, 7), DD_OK);
    EXPECT_EQ(picture->Read(), std::vector<uint32_t>(50 * 40, 7));
    EXPECT_EQ(guest.Difference(), "");
  }
  void ChangeMode(Desk& desk) {
    if (Any(3)) return;
    desk.Close();
    Open(desk);
  }
  void ChangeMemory(Desk& desk) {
    desk.isFilmCoarse = true;  // should it be made anew
    if (Any(4) == 0) DriveOut(desk.Pdev());
    else if (desk.pressure) desk.pressure.reset();
    else desk.pressure.emplace(desk.Pdev(), Any(1000) << 10);
  }
  void MovePointer(Desk& desk) { desk.MovePointer(); }
  void PassTime(Desk& desk) {
    if (Any(2)) desk.Display().Tick();
    else session.board.Blank(Any(2));
  }
  static constexpr void (Mixture::*kEvents[])(Desk&) = {&Mixture::Rest, &Mixture::ChangeMode, &Mixture::ChangeMemory, &Mixture::MovePointer,
                                                        &Mixture::PassTime};

  const uint32_t kinds_ = Given("KINDS", ~0u), looks_ = Given("LOOKS", 40);
  const bool isThreaded_ = Given("THREADS", 0);  // one for each head
  const bool refuses_ = !isThreaded_;
  Session session;
  Desk desks[2] = {{session, 0}, {session, 1}};
};

}  // namespace

TEST(MixedSessions, KeepEverybodysPixels) {
  const uint32_t first = Given("SEED", 1), count = Given("SEEDS", 3), steps = Given("STEPS", 400);
  for (uint32_t seed = first; seed < first + count && !HasFailure(); ++seed) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    Mixture(seed).Play(steps);
  }
}
