// Windows that lie on several heads.
#include "tests/client/desktop.h"

using client::Program;

namespace {
class ClientHeads : public client::Desktop {
 protected:
  ClientHeads() : Desktop(200, 180) {}
};
}  // namespace

TEST_F(ClientHeads, ShowTheirPartsOfAWindow) {
  ASSERT_TRUE(EnableDevice(1, {200, 0}));
  SURFOBJ desktop = {};
  desktop.sizlBitmap = {400, 180};
  Program program(session, desktop, {150, 20, 260, 120});
  const auto frame = [&](uint32_t colour, uint32_t client, uint32_t head) {
    program.client = client;
    program.head = head;
    ASSERT_EQ(program.Send(Program::Clear(colour, {0, 0, 110, 100})), 0u);
    ASSERT_EQ(program.Present(110, 100), 0u);
  };
  uint32_t clients[2];
  for (uint32_t head : {0, 1}) {
    program.head = head;
    program.Open(width, height);
    clients[head] = program.client;
  }
  for (uint32_t head : {0, 1}) frame(0xFF0000, clients[head], head);
  EXPECT_EQ(Difference({{{150, 20, 200, 120}, 0xFF0000}}, 0), "");
  EXPECT_EQ(Difference({{{0, 20, 60, 120}, 0xFF0000}}, 1), "");

  // It moves, and something lies over it.
  program.window.Move({190, 60, 300, 160});
  program.window.Cover({{195, 60, 210, 80}});
  for (uint32_t head : {0, 1}) frame(0x00FF00, clients[head], head);
  EXPECT_EQ(
      Difference({{{150, 20, 200, 120}, 0xFF0000}, {{190, 80, 200, 160}, 0x00FF00}, {{190, 60, 195, 80}, 0x00FF00}}, 0),
      "");
  EXPECT_EQ(Difference({{{0, 20, 60, 120}, 0xFF0000}, {{10, 60, 100, 160}, 0x00FF00}, {{0, 80, 10, 160}, 0x00FF00}}, 1),
            "");

  // The head that has registered it first goes, and the other one still hears of it once it registers the window again.
  {
    const host::InProcess here(program.process);
    session.DisableHead(0);
  }
  program.client = clients[1];
  program.head = 1;
  program.FollowWindow();
  program.window.Cover({});
  program.window.Move({200, 0, 310, 100});
  frame(0x0000FF, clients[1], 1);
  EXPECT_EQ(Difference({{{0, 20, 60, 120}, 0xFF0000},
                        {{10, 60, 100, 160}, 0x00FF00},
                        {{0, 80, 10, 160}, 0x00FF00},
                        {{0, 0, 110, 100}, 0x0000FF}},
                       1),
            "");
}

// Another program has the first head's screen for a while, and the window is registered with the second one meanwhile.
TEST_F(ClientHeads, FollowAWindowWhileOneOfThemRests) {
  ASSERT_TRUE(EnableDevice(1, {200, 0}));
  SURFOBJ desktop = {};
  desktop.sizlBitmap = {400, 180};
  Program program(session, desktop, {150, 20, 260, 120});
  ASSERT_TRUE(program.FollowWindow());
  ASSERT_TRUE(session.heads[0]->AssertMode(false));
  program.head = 1;
  ASSERT_TRUE(program.FollowWindow());
  ASSERT_TRUE(session.heads[0]->AssertMode(true));
  program.head = 0;
  program.Open(width, height);
  program.window.Move({100, 20, 210, 120});
  ASSERT_EQ(program.Send(Program::Clear(0xFF0000, {0, 0, 110, 100})), 0u);
  ASSERT_EQ(program.Present(110, 100), 0u);
  EXPECT_EQ(Difference({{{100, 20, 200, 120}, 0xFF0000}}, 0), "");
}

// The graphics engine follows the window once, for the head that has asked first. Where it refuses to, only the head
// that asks loses the window.
TEST_F(ClientHeads, LoseAWindowAlone) {
  ASSERT_TRUE(EnableDevice(1, {200, 0}));
  SURFOBJ desktop = {};
  desktop.sizlBitmap = {400, 180};
  Program program(session, desktop, {150, 20, 260, 120});
  uint32_t clients[2];
  for (uint32_t head : {0, 1}) {
    program.head = head;
    program.Open(width, height);
    clients[head] = program.client;
  }
  const auto on = [&](uint32_t head) {
    program.head = head;
    program.client = clients[head];
  };
  const auto frame = [&](uint32_t colour) {
    for (const uint32_t head : {0, 1}) {
      on(head);
      program.Send(Program::Clear(colour, {0, 0, 110, 100}));
      program.Present(110, 100);
    }
  };
  constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF;
  for (const uint32_t loser : {1, 0}) {
    SCOPED_TRACE(loser);
    program.window.Move({150, 20, 260, 120});
    frame(kRed);
    on(loser);
    host::RefuseAllocation(1);
    program.FollowWindow();
    host::RefuseAllocation(0);
    if (loser) program.window.Move({160, 20, 270, 120});  // who has followed it first hears of it
    frame(kGreen);
    const Parts left = {{{150, 20, 200, 120}, kRed}, {{160, 20, 200, 120}, kGreen}}, right = {{{0, 20, 60, 120}, kRed}};
    EXPECT_EQ(Difference(loser ? left : Parts{left[0]}, 0), "");
    EXPECT_EQ(Difference(loser ? right : Parts{{{0, 20, 60, 120}, kGreen}, {{60, 20, 70, 120}, kBlue}}, 1), "");
    on(loser);
    program.FollowWindow();
    program.window.Move({160, 20, 270, 120});
    frame(kBlue);
    EXPECT_EQ(Difference({{{150, 20, 200, 120}, kRed}, {{160, 20, 200, 120}, kBlue}}, 0), "");
    EXPECT_EQ(Difference({{{0, 20, 70, 120}, kBlue}}, 1), "");
  }
}

// Nothing covers it, and its program registers it with each head.
TEST_F(ClientHeads, ShowTheirPartsOfAWholeWindow) {
  ASSERT_TRUE(EnableDevice(1, {200, 0}));
  SURFOBJ desktop = {};
  desktop.sizlBitmap = {400, 180};
  Program program(session, desktop, {150, 20, 260, 120});
  ClientFollowWindow follow;
  follow.window = program.Window();
  follow.isWhole = 1;
  uint32_t nothing = 0;
  ASSERT_EQ(program.Escape(kEscapeFollowWindow, sizeof follow, &follow, sizeof nothing, &nothing), 1u);
  program.head = 1;
  program.Open(width, height);
  ASSERT_EQ(program.Send(Program::Clear(0xFF0000, {0, 0, 110, 100})), 0u);
  ASSERT_EQ(program.Present(110, 100), 0u);
  EXPECT_EQ(Difference({{{0, 20, 60, 120}, 0xFF0000}}, 1), "");

  // Another program takes the first head. The window is registered once more, and stays known after that head has gone.
  ASSERT_TRUE(session.heads[0]->AssertMode(false));
  program.FollowWindow();
  {
    const host::InProcess here(program.process);
    session.DisableHead(0);
  }
  program.window.Move({200, 40, 310, 140});
  ASSERT_EQ(program.Send(Program::Clear(0x0000FF, {0, 0, 110, 100})), 0u);
  ASSERT_EQ(program.Present(110, 100), 0u);
  EXPECT_EQ(Difference({{{0, 20, 60, 120}, 0xFF0000}, {{0, 40, 110, 140}, 0x0000FF}}, 1), "");
}
