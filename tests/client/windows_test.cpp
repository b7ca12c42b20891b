// Three programs draw while their windows move over each other, over the edge and over two heads.
#include <random>

#include "host/engine/clip.h"
#include "host/engine/drawing.h"
#include "tests/client/desktop.h"
#include "tests/random.h"

using client::Program;
using host::GlCommands;

namespace {

// The field order must agree with kFlat, as Vertices gets the raw bytes: four floats of place,
// then one word of colour.
struct Corner { float x, y, z, w; uint32_t colour; };
constexpr ClientVertexInput kFlat = host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour);

// Each head has a client of the program.
struct Shown : Program {
  using Program::Program;
  // Head and client have to change together, so this comes before a Send, Present or Escape that
  // is meant for a certain head.
  void On(uint32_t which) {
    head = which;
    client = clients[which];
  }
  RECTL area;
  uint32_t clients[2];
  // Counts up once for each Draw. Expect works out its colours from it, so it has to name the
  // frame last drawn.
  uint32_t frame = 0;
};

// Keeps a model of both heads in desktop beside the real pixels. Drawing to the back buffer leaves
// the model alone, Present is followed by Expect, which updates it, and Wrong compares the two.
// New areas and a new order take effect only through Stack.
class ClientWindowsMove : public client::Desktop {
 protected:
  static constexpr uint32_t kWide = 200, kHigh = 150, kPrograms = 3;

  ClientWindowsMove() : Desktop(kWide, kHigh) {}
  void SetUp() override {
    Desktop::SetUp();
    // The second head lies right of the first, so desktop x runs from 0 to 399 and head 1 begins
    // at 200.
    ASSERT_TRUE(EnableDevice(1, {LONG(kWide), 0}));
    SURFOBJ both = {};
    both.sizlBitmap = {2 * kWide, kHigh};
    for (uint32_t i = 0; i < kPrograms; ++i) {
      // Lefts are 40, 100 and 160 with a width of 80: neighbours overlap by 20 pixels, and the
      // last window spans 160 to 240, across both heads.
      const LONG left = 40 + 60 * LONG(i);
      Shown& program = *programs.emplace_back(std::make_unique<Shown>(session, both, RECTL{left, 20, left + 80, 90}));
      program.area = {left, 20, left + 80, 90};
      for (uint32_t head : {0, 1}) {
        program.head = head;
        program.Open(width, height);
        // Open leaves its client in the program, and the next head's Open replaces it, so it is
        // kept here for On.
        program.clients[head] = program.client;
      }
    }
    // What lies around has colours of its own.
    for (uint32_t head : {0, 1}) {
      for (LONG i = 0; i < 30; ++i) {
        // Adding the head makes the same place differ between heads, so a drawing that lands on
        // the wrong one shows.
        host::Brush brush(i * 0x070B05 + head);
        host::Canvas(*session.heads[head]->Surface()).Fill({i * 7, i * 3, LONG(kWide), LONG(kHigh)}, brush);
      }
      // The ground is read back before a window has drawn, so the model starts from real pixels.
      desktop[head] = Pixels(session.Pdev(head));
    }
    Stack();
  }
  void TearDown() override {
    // The programs were built on the session, so they go before the base class takes its own
    // things down.
    programs.clear();
    Desktop::TearDown();
  }

  // Those that come later lie above. The first one has holes, too.
  void Stack() {
    for (uint32_t i = 0; i < kPrograms; ++i) {
      std::vector<RECTL> above;
      for (uint32_t k = i + 1; k < kPrograms; ++k) above.push_back(programs[k]->area);
      if (programs[i].get() == pierced)
        for (LONG k = 0; k < 40; ++k) {
          // Forty holes of 4 by 5 in eight columns and five rows. The last, k = 39, is at column
          // 7, row 4, which is 68 right and 48 down, so in a small window some fall outside the
          // area.
          const LONG x = pierced->area.left + 5 + k % 8 * 9, y = pierced->area.top + 4 + k / 8 * 11;
          above.push_back({x, y, x + 4, y + 5});
        }
      // Windows that stayed where they were are covered anew too, since a neighbour's move changes
      // what lies above them.
      programs[i]->window.Move(programs[i]->area);
      programs[i]->window.Cover(above);
    }
  }

  // A frame is a ground and a lighter part.
  static uint32_t Colour(uint32_t frame, LONG x, LONG y) {
    const bool isInner = x >= 10 && x < 50 && y >= 8 && y < 60;
    // The mask clears the top bit of each channel, which leaves it free to mark the inner part.
    // Frame 1 gives 0x03571B around and 0x83571B inside.
    return (frame * 0x3579B & 0x7F7F7F) | (isInner ? 0x800000 : 0);
  }
  // Coordinates count from the window's corner. The quad has the same bounds as isInner in Colour,
  // so both must change together.
  static GlCommands Frame(uint32_t frame, uint32_t target, const RECTL& area) {
    GlCommands commands;
    commands.Drawables(target, client::kDepth)
        .Clear(D3DCLEAR_TARGET, Colour(frame, 0, 0), {0, 0, area.right - area.left, area.bottom - area.top});
    std::vector<Corner> corners;
    // Vertices take red in the lowest byte, so red and blue change places: 0x83571B becomes
    // 0xFF1B5783.
    const uint32_t colour = Colour(frame, 10, 8),
                   bytes = 0xFF000000 | (colour & 0xFF00) | colour >> 16 | (colour & 255) << 16;
    for (const auto& [x, y] : {std::pair{10.0f, 8.0f}, {50.0f, 8.0f}, {50.0f, 60.0f}, {10.0f, 60.0f}})
      corners.push_back({x, y, 0.5f, 1, bytes});
    // Without culling and depth test the quad is drawn whatever its winding and whatever the depth
    // buffer holds.
    return commands.Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_ZENABLE, 0)
        .Vertices(host::kGlQuads, kFlat, corners.data(), 4);
  }
  void Draw(Shown& program, uint32_t target) {
    // Counted before the loop, so that both heads get the same frame.
    ++program.frame;
    for (uint32_t head : {0, 1}) {
      program.On(head);
      ASSERT_EQ(program.Send(Frame(program.frame, target, program.area)), 0u);
    }
  }
  void Present(Shown& program) {
    for (uint32_t head : {0, 1}) {
      program.On(head);
      ASSERT_EQ(
          program.GlProgram::Present(program.area.right - program.area.left, program.area.bottom - program.area.top),
          0u);
    }
  }
  // What the heads should show now.
  void Expect(const Shown& program) {
    // Only visible parts enter the model; elsewhere it keeps what was there. With x = 210 the
    // pixel goes to head 1, column 10. Nothing checks bounds, so the parts must lie within the two
    // heads.
    for (const RECTL& part : program.window.Visible())
      for (LONG y = part.top; y < part.bottom; ++y)
        for (LONG x = part.left; x < part.right; ++x)
          desktop[x >= LONG(kWide)][y * kWide + x % kWide] =
              Colour(program.frame, x - program.area.left, y - program.area.top);
  }
  // Pixels on the first head, as the window's watcher hears of them and as they are.
  uint32_t Damaged(Shown& program, uint32_t notifier) {
    std::vector<RECTL> parts;
    program.On(0);
    // A reply carries at most one rectangle, and its last word tells whether to ask again. Asking
    // uses the damage up, which the test relies on to start afresh.
    for (uint32_t more = 1; more;) {
      uint32_t request[] = {kAskDamage, 16, 24, notifier}, reply[6] = {};
      EXPECT_EQ(program.Escape(kEscapeUtility, sizeof request, request, sizeof reply, reply), 1u);
      if (reply[0]) parts.push_back({LONG(reply[1]), LONG(reply[2]), LONG(reply[3]), LONG(reply[4])});
      more = reply[5];
    }
    return Area(parts);
  }
  static uint32_t Seen(const Shown& program) {
    std::vector<RECTL> parts;
    // Visible covers both heads, but damage is asked of the first one, so the rest is cut off
    // before comparing.
    for (const RECTL& part : program.window.Visible()) parts.push_back(host::Intersect(part, {0, 0, kWide, kHigh}));
    return Area(parts);
  }
  static uint32_t Area(const std::vector<RECTL>& parts) {
    uint32_t area = 0;
    // The sum goes over a Region made of the parts, not over the list, where overlapping parts
    // would count twice.
    for (const RECTL& part : host::Region(parts)) area += (part.right - part.left) * (part.bottom - part.top);
    return area;
  }
  // Gives the first differing pixel as text, or an empty string when both heads agree. The top
  // byte of a pixel doesn't count.
  std::string Wrong() {
    for (uint32_t head : {0, 1}) {
      const std::vector<uint32_t> pixels = Pixels(session.Pdev(head));
      for (uint32_t i = 0; i < pixels.size(); ++i)
        if ((pixels[i] ^ desktop[head][i]) & 0xFFFFFF)
          return (std::ostringstream() << "head " << head << " at " << i % kWide << ", " << i / kWide << ": "
                                       << std::hex << pixels[i] << " in place of " << desktop[head][i])
              .str();
    }
    return "";
  }

  std::vector<std::unique_ptr<Shown>> programs;  // the last one lies above the others
  // Not owned. It stays valid when programs are swapped, because only the pointers change places.
  // While null, as in SetUp, no window has holes.
  const Shown* pierced = nullptr;
  std::vector<uint32_t> desktop[2];
};

}  // namespace

TEST_F(ClientWindowsMove, AndShowTheirLastWholeFrames) {
  // One of them is watched.
  pierced = programs[0].get();
  // Bound to the program, not to its place in the stack, so it is still the same window after
  // swaps.
  Shown& watched = *programs[1];
  const HANDLE event = watched.process.CreateEvent();
  uint32_t request[] = {3, 1, watched.Window(), 0, reinterpret_cast<uint32_t>(event)}, notifier[2] = {};
  watched.On(0);
  ASSERT_EQ(watched.Escape(kEscapeFollowWindow, sizeof request, request, sizeof notifier, notifier), 1u);
  ASSERT_TRUE(notifier[0]);
  // A fixed seed makes a failing round repeatable, and SEED picks another series.
  std::minstd_rand random(5 + Given("SEED"));
  for (uint32_t round = 0; round < 20; ++round) {
    SCOPED_TRACE(round);
    for (auto& program : programs) {
      if (random() % 2) continue;
      // Left runs from -60 to 379 and top from -50 to 139, with sizes from 30 by 20 to 119 by 99,
      // so a window can also lie wholly outside the heads.
      const LONG x = LONG(random() % 440) - 60, y = LONG(random() % 190) - 50;
      program->area = {x, y, x + 30 + LONG(random() % 90), y + 20 + LONG(random() % 80)};
    }
    std::swap(programs[random() % kPrograms], programs[random() % kPrograms]);
    Stack();
    // Nobody's frame is disturbed by what the others draw meanwhile.
    Shown* order[] = {programs[0].get(), programs[1].get(), programs[2].get()};
    std::shuffle(std::begin(order), std::end(order), random);
    // Windows have moved by now, but the model has not changed: until a Present the screen must
    // keep its old pixels.
    for (Shown* program : order) Draw(*program, client::kBack);
    ASSERT_EQ(Wrong(), "");
    std::shuffle(std::begin(order), std::end(order), random);
    for (Shown* program : order) {
      if (program == &watched) {
        // Drops the damage and the signal that earlier drawing caused, so that what is read after
        // Present comes from this window alone.
        Damaged(watched, notifier[1]);  // by others
        watched.process.WaitEvent(event, 0);
      }
      Present(*program);
      Expect(*program);
      if (program == &watched) {
        const uint32_t damaged = Damaged(watched, notifier[1]), seen = Seen(watched);
        // The damage must match the visible part on the first head. A window that is covered, or
        // lies elsewhere, gives 0 and must leave the event unset.
        EXPECT_EQ(damaged, seen);
        EXPECT_EQ(watched.process.WaitEvent(event, 0), seen != 0);
      }
    }
    ASSERT_EQ(Wrong(), "");
    // Drawing on the screen itself is cut the same way.
    Draw(*order[0], client::kFront);
    // No Present is needed here, as the front buffer is the screen.
    Expect(*order[0]);
    ASSERT_EQ(Wrong(), "") << "on the screen";
  }
}

class ClientWindowsShrink : public client::Desktop {
 protected:
  ClientWindowsShrink() : Desktop(200, 150) {}
};

TEST_F(ClientWindowsShrink, AndLeaveTheirPlaceToOthers) {
  constexpr RECTL kPlace = {20, 20, 100, 90}, kFrame = {0, 0, 80, 70};
  Program first(session, kPlace), second(session, {110, 100, 190, 140});
  for (Program* program : {&first, &second}) program->Open(width, height);
  // Top and bottom are both 20, so the first window is empty, yet its Send below still has to
  // succeed.
  first.window.Move({20, 20, 100, 20});
  second.window.Move(kPlace);
  EXPECT_EQ(second.Send(Program::Clear(0x0000FF, kFrame)), 0u);
  // Comes between the other's clear and its Present, so if the two shared pixels, this colour
  // would show in kPlace.
  EXPECT_EQ(first.Send(Program::Clear(0xFF0000, kFrame)), 0u);
  EXPECT_EQ(second.Present(80, 70), 0u);
  EXPECT_EQ(Difference({{kPlace, 0x0000FF}}), "");
}
