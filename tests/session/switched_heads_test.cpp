// Both heads are switched on and off, each by a thread of its own, while applications stay.
#include <random>
#include <thread>

#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

// Switches two heads through changing modes from two threads and checks that the driver ends up
// holding no more than before. In each round a Head enables its display, draws on the screen and
// on a bitmap, lets lasting processes use DirectDraw, compares the two images and drops the
// display. The test plays one round, notes what is lent out, plays many more and expects the same
// amounts. Counts are taken only when both threads have finished.
constexpr host::DisplayMode kSizes[] = {{160, 100, 60}, {96, 40, 60}};

// An application that makes its surfaces anew for each device, and one that comes back now and then.
class Head {
 public:
  Head(Session& session, uint32_t head) : session_(session), head_(head), random_(head + Given("SEED")) {}

  void Play(uint32_t rounds) {
    // An ASSERT below leaves only PlayOnce, so the loop itself has to look for failures. A failure
    // on either head stops both.
    for (uint32_t round = 0; round < rounds && !testing::Test::HasFailure(); ++round) {
      SCOPED_TRACE(testing::Message() << "head " << head_ << ", round " << round);
      PlayOnce(round);
    }
  }

 private:
  void PlayOnce(uint32_t round) {
    static constexpr uint32_t kBits[] = {32, 16, 8};
    // Two sizes and three depths give six modes before they repeat: round 4 has the first size
    // with 16 bits.
    const host::DisplayMode& size = kSizes[round % std::size(kSizes)];
    ASSERT_TRUE(session_.EnableHead(head_, host::Mode(size.width, size.height, kBits[round % std::size(kBits)])));
    host::Display& display = *session_.heads[head_];
    ASSERT_TRUE(display.EnableSurface() && display.EnableDirectDraw());
    const host::Rgb colour = random_() & 0xFFFFFF;
    const LONG width = size.width, height = size.height;
    host::Brush ground(~colour & 0xFFFFFF), brush(colour);
    host::Bitmap expected(display, width, height, host::Keeper::Engine);
    for (SURFOBJ* target : {display.Surface(), expected.Object()}) {
      host::Canvas canvas(*target);
      ASSERT_TRUE(canvas.Fill({0, 0, width, height}, ground) && canvas.Fill({3, 4, width, 30}, brush));
    }
    Use(display, staying_);
    // Rounds 0, 4, 8 and so on. In between this process stays alive while several devices come and
    // go without it.
    if (round % 4 == 0) Use(display, returning_);
    // Compared after the applications have run, so a surface of theirs that reached into the
    // screen would show as a difference.
    EXPECT_EQ(host::Difference(*host::Read(*display.Surface()), expected), "");
    if (round % 3 == 2) {
      ASSERT_TRUE(display.AssertMode(false));
      ASSERT_TRUE(display.AssertMode(true));
    }
    // Each thread touches only its own entry. The DirectDraw objects are already gone, but both
    // processes outlive the display.
    session_.heads[head_].reset();
  }

  void Use(host::Display& display, host::Process& process) {
    host::DirectDraw directDraw(display, process);
    for (DWORD caps : {DWORD{DDSCAPS_LOCALVIDMEM}, DWORD{DDSCAPS_NONLOCALVIDMEM}}) {
      if (head_ == 1 && caps == DDSCAPS_NONLOCALVIDMEM) continue;  // the first head has that memory alone
      // Compressed ones have an image in the process wherever they lie.
      const auto plain = directDraw.Create({.width = 50,
                                            .height = 40,
                                            .format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF),
                                            .caps = DDSCAPS_OFFSCREENPLAIN | caps});
      const auto packed = directDraw.Create({.width = 36,
                                             .height = 36,
                                             .format = host::CodedFormat('D' | 'X' << 8 | 'T' << 16 | '1' << 24),
                                             .caps = DDSCAPS_TEXTURE | caps});
      ASSERT_TRUE(plain && packed);
      std::vector<uint32_t> pixels(50 * 40);
      for (uint32_t& pixel : pixels) pixel = random_();
      ASSERT_TRUE(plain->Write(pixels));
      EXPECT_TRUE(plain->Read() == pixels);
      host::DrawSurface::Pixels blocks;
      ASSERT_EQ(packed->Lock(blocks), DD_OK);
      blocks.data[5] = 7;
      ASSERT_EQ(packed->Unlock(), DD_OK);
      // Locks a second time to see that the byte written under the first lock was kept.
      ASSERT_EQ(packed->Lock(blocks), DD_OK);
      EXPECT_EQ(blocks.data[5], 7);
      ASSERT_EQ(packed->Unlock(), DD_OK);
    }
  }

  Session& session_;
  const uint32_t head_;
  std::mt19937 random_;
  host::Process staying_, returning_;
};

TEST(SwitchedHeads, LeaveApplicationsNoMemoryOfEarlierOnes) {
  // With 13 rounds the last is number 12, which has the same mode as round 0 and also uses the
  // returning process. The state compared at the end thus follows the same kind of round as the
  // first one.
  const uint32_t rounds = Given("CALLS", 13);
  host::BoardProfile profile = host::PlainProfile(2);
  profile.miniport.modes = {std::begin(kSizes), std::end(kSizes)};
  profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
  Session session(profile);
  ASSERT_TRUE(session.Load());
  {
    Head heads[] = {{session, 0}, {session, 1}};
    const auto play = [&](uint32_t count) {
      // The second head runs in a new thread and the first in the calling one. The join makes it
      // certain that nobody uses the session while the books are read.
      std::thread other([&] { heads[1].Play(count); });
      heads[0].Play(count);
      other.join();
    };
    const auto held = [&] {
      std::ostringstream text;
      for (host::Lent kind : {host::Lent::Memory, host::Lent::UserMemory, host::Lent::DriverObject, host::Lent::Event,
                              host::Lent::Surface})
        text << session.books.Count(kind) << " (" << session.books.Bytes(kind) << ") ";
      return text.str();
    };
    // The first round sets the measure, since what the driver keeps for processes that stay is
    // lent by then.
    play(1);
    const std::string first = held();
    play(rounds);
    EXPECT_EQ(held(), first);
  }
  // The heads, and with them their processes, ended with the block above, so anything still lent
  // after unloading is the driver's own.
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace
