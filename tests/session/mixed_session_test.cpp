// Everybody at once: two desktops, and programs of every kind on them, in any order. Whoever draws changes nothing that
// others have drawn. KINDS lets only some things happen: a bit for each of kKinds, and from bit 16 on for each of
// kEvents. LOOKS says how seldom everything is compared. In every other session, or with THREADS=1, each head has a
// thread of its own, and a third one lets programs act on both whose pixels nobody sees. With THREADS=0 one thread does
// it all, and a seed always does the same.
#include <functional>
#include <thread>

#include <gtest/gtest-spi.h>

#include "tests/ddvideo/any_caller.h"
#include "tests/random.h"
#include "tests/session/lock_watch.h"
#include "tests/session/mixed_programs.h"

namespace {

using namespace mixed;

struct Kind {
  const char* name;
  std::unique_ptr<Program> (*make)(Desk&);
  uint32_t leastBits;      // of the desktop
  uint32_t most, life;     // at the same time; in steps
  bool needsDesktop = false;
};
template <class Program>
std::unique_ptr<mixed::Program> Make(Desk& desk) { return std::make_unique<Program>(desk); }
constexpr Kind kKinds[] = {{"sprites", Make<Sprites>, 8, 2, 60},
                           {"game", Make<Game>, 16, 2, 60},
                           {"knot", Make<Knot>, 16, 2, 60},
                           {"player", Make<Player>, 16, 1, 60},
                           {"overlay", Make<Overlay>, 8, 1, 60, true},
                           {"panel", Make<Panel>, 8, 1, 60},
                           {"whole screen", Make<FullScreen>, 8, 1, 15, true},
                           {"rambler", Make<Rambler>, 16, 1, 60}};

class Mixture {
 public:
  explicit Mixture(uint32_t seed) : isThreaded_(Given("THREADS", seed % 2 == 0)), session(Profile(seed)) {
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    session.miniport.SetOption("3D.AAMode", 82 + Any(2));  // smooth edges: when programs ask for them, or always
    for (const char* option : {"3D.EnableZinit", "3D.EnableZCompLumbra"}) session.miniport.SetOption(option, Any(2));
    session.miniport.SetOption("3D.AGPSize",
                               8);  // each process has an image of that memory, and all share their addresses
    EXPECT_TRUE(session.Load());
    for (Desk& guests : hidden_) guests.isHidden = true;
    for (Desk& desk : desks) Open(desk);
    if (!isThreaded_) watch_.emplace(session, kHighest);
  }
  ~Mixture() {
    for (Desk& desk : desks) Look(desk);
    for (Desk& guests : hidden_) Look(guests);
    for (Desk& desk : desks) Close(desk);
    watch_.reset();
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }

  void Play(uint32_t steps) {
    const auto play = [&](const std::function<void()>& act) {
      for (uint32_t step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
        SCOPED_TRACE(testing::Message() << "step " << step);
        act();
      }
    };
    if (!isThreaded_) return play([&] { Any(5) ? Step(desks[Any(2)]) : StepHidden(hidden_[Any(2)]); });
    std::vector<std::jthread> others;
    const auto start = [&](const std::function<void()>& act) {
      others.emplace_back([=, seed = mixed::random()] {
        mixed::random.seed(seed);
        play(act);
      });
    };
    start([&] { Step(desks[1]); });
    start([&] { StepHidden(hidden_[Any(2)]); });
    play([&] { Step(desks[0]); });
  }

 private:
  void Step(Desk& desk) {
    const uint32_t what = Any(200);
    SCOPED_TRACE(testing::Message() << "head " << desk.head << ", " << what);
    if (what < 50) desk.artist->Draw(1 + Any(3));
    else if (what < 190) LetAct(desk, Any(std::size(kKinds)));
    else if (const uint32_t event = what % std::size(kEvents); kinds_ >> (16 + event) & 1)
      (this->*kEvents[event])(desk);
    if (Any(looks_)) return;
    for (Desk& each : desks)
      if (!isThreaded_ || &each == &desk) Look(each);
  }
  void StepHidden(Desk& desk) {
    SCOPED_TRACE(testing::Message() << "hidden on head " << desk.head);
    const std::lock_guard guard(stays_[desk.head]);
    LetAct(desk, Any(std::size(kKinds)));
    if (!Any(looks_)) Look(desk);
  }
  static void Look(Desk& desk) { EXPECT_EQ(desk.Difference(), "") << "head " << desk.head; }

  static constexpr uint32_t kHighest = 260;
  static host::BoardProfile Profile(uint32_t seed) {
    mixed::random.seed(seed);
    const host::BoardProfile boards[] = {host::PlainProfile(2), host::PlainProfile(2, 0x0401),
                                         host::LocalRingsProfile(2), host::EnginePagesProfile(2)};
    host::BoardProfile profile = boards[Any(std::size(boards))];
    profile.miniport.modes = {{340, 200, 60}, {200, kHighest, 60}};
    if (!profile.miniport.hasEnginePages) profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    profile.miniport.parameters[kParameterDrawnPointer] = 1;
    profile.board.atOnce = !Any(4);
    profile.board.smoothsEdges = Any(2);
    // The outputs show another surface than the desktop's own.
    constexpr host::ShownSurface kOthers[] = {{kSurfaceTurned, 1},         {kSurfaceTurned, 2}, {kSurfaceTurned, 3},
                                              {kSurfaceMirrored},          {kSurfaceDoubled},   {kSurfaceDeeper, 0, 1},
                                              {kSurfaceDeeperTurned, 1, 3}};
    if (!Any(3)) profile.miniport.shown = kOthers[Any(std::size(kOthers))];
    if (!Any(3)) profile.miniport.secondShown = Any(2) ? kOthers[Any(std::size(kOthers))] : host::ShownSurface();
    return profile;
  }

  static DEVMODEW AnyMode() {
    const uint32_t bits = Any(4) ? Any(2) ? 32 : 16 : 8;
    return Any(2) ? host::Mode(340, 200, bits) : host::Mode(200, 260, bits);
  }
  void Open(Desk& desk) {
    desk.Open(AnyMode());
    hidden_[desk.head].bits = desk.bits;
    hidden_[desk.head].display = desk.display;
  }
  void Close(Desk& desk) {
    hidden_[desk.head].programs.clear();
    hidden_[desk.head].display.reset();
    desk.Close();
  }
  void LetAct(Desk& desk, uint32_t kind) {
    if (desk.bits < kKinds[kind].leastBits || (desk.isHidden && kKinds[kind].needsDesktop) || !(kinds_ >> kind & 1))
      return;
    SCOPED_TRACE(kKinds[kind].name);
    std::unique_ptr<Program>& program = desk.programs[kind + 16 * Any(kKinds[kind].most)];
    if (!program) program = kKinds[kind].make(desk);
    else if (!Any(50)) Refuse(*program), program.reset();
    else if (Any(kKinds[kind].life)) program->Step();
    else program.reset();
  }

  // What a program is refused may end it, but is nobody else's matter.
  void Refuse(Program& program) {
    testing::TestPartResultArray failures;
    testing::ScopedFakeTestPartResultReporter reporter(
        testing::ScopedFakeTestPartResultReporter::INTERCEPT_ONLY_CURRENT_THREAD, &failures);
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
    const std::lock_guard guard(stays_[desk.head]);
    for (Desk& each : desks)
      if (isAll || &each == &desk) each.Rest();
    if (isAll) session.board.Overwrite();
    else if (Any(2)) Visit(desk);
    // Meanwhile the other one goes on.
    for (uint32_t steps = isAll || isThreaded_ ? 0 : Any(20); steps; --steps)
      LetAct(desks[1 - desk.head], Any(std::size(kKinds)));
    for (Desk& each : desks)
      if (isAll || &each == &desk) each.ComeBack(), hidden_[each.head].LoseMemory();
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
    const std::lock_guard guard(stays_[desk.head]);
    Close(desk);
    Open(desk);
  }
  void ChangeMemory(Desk& desk) {
    desk.isFilmCoarse = true;  // should it be made anew
    if (Any(4) == 0) DriveOut(desk.Pdev());
    else if (desk.pressure) desk.pressure.reset();
    else desk.pressure.emplace(desk.Pdev(), Any(1000) << 10);
  }
  void MovePointer(Desk& desk) { desk.MovePointer(); }
  // Programs that may ask for anything, and draw anywhere on the desktop.
  void LetLie(Desk& desk) {
    if (desk.screen || Any(2)) return;
    if (Any(2)) {
      any::Caller caller(session, desk.Display(), mixed::random(), false);
      for (uint32_t calls = Any(200); calls; --calls) caller.Call();
    } else {
      std::minstd_rand words(mixed::random());
      client::Scribbler scribbler(words());
      client::Liar liar(session, desk.Display(), AnyPart(desk.Width(), desk.Height()), words, scribbler);
      client::Steps steps = client::EverythingOf(liar, desk.Width(), desk.Height());
      const size_t end = Any(steps.size() + 20);
      for (size_t i = 0; i < end; ++i) steps[i < steps.size() && Any(16) ? i : Any(steps.size())].second();
    }
    desk.TellWindows();
    desk.artist->Repaint();
  }
  void PassTime(Desk& desk) {
    if (Any(2)) desk.Display().Tick();
    else session.board.Blank(Any(2));
  }
  static constexpr void (Mixture::* kEvents[])(Desk&) = {&Mixture::Rest,         &Mixture::ChangeMode,
                                                         &Mixture::ChangeMemory, &Mixture::MovePointer,
                                                         &Mixture::PassTime,     &Mixture::LetLie};

  const uint32_t kinds_ = Given("KINDS", ~0u), looks_ = Given("LOOKS", 40);
  const bool isThreaded_;
  Session session;
  std::optional<LockWatch> watch_;
  Desk desks[2] = {{session, 0}, {session, 1}}, hidden_[2] = {{session, 0}, {session, 1}};
  std::mutex stays_[2];  // a head's device, while programs act that nobody sees
};

}  // namespace

TEST(MixedSessions, KeepEverybodysPixels) {
  const uint32_t first = Given("SEED"), steps = Given("CALLS", 400);
  for (uint32_t seed = first; seed < first + 3 && !HasFailure(); ++seed) {
    SCOPED_TRACE(testing::Message() << "SEED=" << seed);
    Mixture(1 + seed).Play(steps);
  }
}
