// Sessions of two programs that work, but for a wrong word here and there. While the driver reads what they have
// written, other threads of theirs change it.
#include "tests/client/desktop.h"
#include "tests/client/everything.h"
#include "tests/client/liar.h"
#include "tests/random.h"

using client::Liar;
using client::Program;
using client::Scribbler;

namespace {

// Has a picture on its head, a surface of its own, and vertices.
class Bystander : public Program {
 public:
  // The desktop lies on both heads.
  Bystander(Session& session, const SURFOBJ& desktop, const RECTL& area) : Program(session, desktop, area) { head = 1; }

  // Leaves behind what the test compares later: a surface whose rows all differ, the same rows in
  // the window, and a buffer whose address the program has itself. Nothing here changes them
  // afterwards.
  void Begin(uint32_t width, uint32_t height) {
    Open(width, height);
    // The others may guess the number of a surface, and share it.
    for (uint32_t i = 0; i < 40; ++i) {
      ASSERT_EQ(Make(kSurface, kDescription), 0u);
      // The last of the 40 surfaces is kept. The 39 before it only come and go, so the one kept
      // isn't simply the first that was made.
      if (i == 39) break;
      ClientDestroyResource request;
      request.resource = kSurface;
      ASSERT_EQ(Ask(request), 0u);
    }
    for (const uint32_t target : {uint32_t(kSurface), uint32_t(client::kBack)}) {
      host::GlCommands rows;
      rows.Drawables(target, client::kDepth);
      // Row 0 is 0x102030 and row 39 is 0xD39557. No byte overflows into the next and no two rows
      // are alike, so a row that moved would show.
      for (LONG y = 0; y < LONG(kSide); ++y) rows.Clear(D3DCLEAR_TARGET, 0x102030 + 0x050301 * y, {0, y, kSide, y + 1});
      ASSERT_EQ(Send(rows), 0u);
    }
    ASSERT_EQ(Present(50, 40), 0u);
    ClientCreateBuffer request;
    request.buffer = 1;
    request.kind = kBufferInPages;
    request.size = kBytes;
    ClientCreateBufferReply reply = {};
    ASSERT_EQ(Ask(request, &reply), 0u);
    vertices_ = reinterpret_cast<const uint32_t*>(reply.address);
    std::memset(reinterpret_cast<void*>(reply.address), 0x5A, kBytes);
    pixels_ = static_cast<uint32_t*>(process.Allocate(kSide * kSide * 4));
  }
  // Has the driver copy the surface into the program's memory but reads the buffer directly: 1600
  // pixels, then 1024 words.
  std::vector<uint32_t> All() {
    ClientReadPixels request;
    request.resource = kSurface;
    request.right = request.bottom = kSide;
    request.pitch = kSide * 4;
    request.rowStep = 1;
    request.address = reinterpret_cast<uint32_t>(pixels_);
    EXPECT_EQ(Ask(request), 0u);
    std::vector<uint32_t> all(pixels_, pixels_ + kSide * kSide);
    all.insert(all.end(), vertices_, vertices_ + kBytes / 4);
    return all;
  }

 private:
  static constexpr uint32_t kSurface = 9, kSide = 40, kBytes = 4096;
  static constexpr ClientResourceDescription kDescription = {
      .kind = kResourcePlain, .format = client::kA8R8G8B8, .width = kSide, .height = kSide};
  const uint32_t* vertices_ = nullptr;
  uint32_t* pixels_ = nullptr;
};

class ClientSessions : public client::Desktop {
 protected:
  ClientSessions() : Desktop(120, 90, [](host::BoardProfile& profile) {
      profile.miniport.outputs = 2;
      profile.miniport.features |= kFeatureMirror;
    }) {}
};

}  // namespace

TEST_F(ClientSessions, EndWellWhateverTheySay) {
  const uint32_t calls = Given("CALLS", 4000), seed = 1 + Given("SEED");
  std::minstd_rand random(seed);
  Scribbler scribbler(seed);
  // Somebody on the other head has nothing to do with them.
  ASSERT_TRUE(EnableDevice(1, {LONG(width), 0}));
  SURFOBJ wide = {};
  wide.sizlBitmap = {2 * LONG(width), LONG(height)};
  Bystander bystander(session, wide, {130, 10, 180, 50});
  bystander.Begin(width, height);
  const std::vector<uint32_t> before = bystander.All(), desktop = Pixels(session.Pdev(1));
  // This is the window's corner: its area begins at column 130, and the first head is 120 wide.
  ASSERT_EQ(desktop[10 * width + 10] & 0xFFFFFF, 0x102030u);
  uint32_t done = 0, steps = 0, right = 0;
  std::set<uint32_t> served;
  struct One {
    std::unique_ptr<Liar> program;
    client::Steps steps;
    size_t next;
  } both[2] = {};
  while (done < calls) {
    One& one = both[random() % 2];
    // A program walks through its list once, then makes 20 more calls picked from it at random,
    // before another takes its place.
    if (!one.program || one.next >= one.steps.size() + 20) {
      if (one.program) {
        // Half of them take their leave first, the others just go. Calls are counted only here, so
        // the two still at work when the loop ends add nothing.
        if (random() % 2) one.program->Ask(ClientDestroy());
        done += one.program->calls;
        served.merge(one.program->served);
      }
      const LONG x = random() % 100 - 20, y = random() % 80 - 20;
      one.program = std::make_unique<Liar>(session, *session.heads[0], RECTL{x, y, x + 50, y + 40}, random, scribbler);
      one.steps = client::EverythingOf(*one.program, width, height);
      one.next = 0;
    }
    const size_t i = one.next++;
    // While the list lasts, about 15 of 16 calls are the next in order. The odd one may come too
    // early or too late for what it needs.
    const uint32_t status = one.steps[i < one.steps.size() && random() % 16 ? i : random() % one.steps.size()].second();
    EXPECT_LE(status, 90u);
    ++steps;
    right += !status;
    // The mode goes and comes back about once in 512 steps. Programs have to attach again after
    // that.
    if (random() % 512 == 0) {
      ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
      for (One& each : both)
        if (each.program) each.program->Ask(ClientAttach());
    }
    if (random() % 32 == 0) session.board.Run();
  }
  // Had nearly all calls been refused, an unchanged bystander would prove little. So more than a
  // third must succeed.
  EXPECT_GT(right, steps / 3);
  EXPECT_EQ(served.size(), 39u);
  EXPECT_TRUE(Pixels(session.Pdev(1)) == desktop);
  EXPECT_TRUE(bystander.All() == before);
}
