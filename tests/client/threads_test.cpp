// Programs draw on two heads while their windows move, on threads of their own.
#include <future>
#include <thread>

#include "driver/d3d/client/windows.h"
#include "tests/client/desktop.h"

using client::Program;

namespace {
// Draws from two threads while a third moves both windows across the border of the heads, then
// checks with all at rest that each picture lies where its window does. A second test holds the
// windows' guard and expects a move to wait for it.
class ClientThreads : public client::Desktop {
 protected:
  ClientThreads() : Desktop(200, 180) {}
};
}  // namespace

TEST_F(ClientThreads, DrawWhileWindowsMove) {
  ASSERT_TRUE(EnableDevice(1, {200, 0}));
  SURFOBJ desktop = {};
  desktop.sizlBitmap = {400, 180};
  Program programs[2] = {{session, desktop, {20, 20, 80, 80}}, {session, desktop, {220, 20, 280, 80}}};
  for (uint32_t head : {0, 1}) {
    programs[head].head = head;
    programs[head].Open(width, height);
  }
  {
    // The jthreads join as this block ends, so the checks below meet neither drawing nor moving.
    std::vector<std::jthread> threads;
    for (Program& program : programs)
      threads.emplace_back([&] {
        for (uint32_t i = 0; i < 60; ++i) {
          // 59 times 3 is 177, so no byte of the colour runs over into the next.
          EXPECT_EQ(program.Send(Program::Clear(0x010203 * i, {0, 0, 60, 60})), 0u);
          EXPECT_EQ(program.Present(60, 60), 0u);
          if (i % 8 == 0) program.FollowWindow();
        }
      });
    threads.emplace_back([&] {
      // The second window reaches over x = 200 from i = 41 on, the first from i = 141.
      for (LONG i = 0; i < 200; ++i)
        for (LONG k : {0, 1}) programs[k].window.Move({i + 100 * k, i / 2, i + 100 * k + 60, i / 2 + 60});
    });
  }
  for (uint32_t head : {0, 1}) {
    programs[head].window.Move({200 * LONG(head) + 10, 10, 200 * LONG(head) + 70, 70});
    ASSERT_EQ(programs[head].Send(Program::Clear(0xABCDEF, {0, 0, 60, 60})), 0u);
    ASSERT_EQ(programs[head].Present(60, 60), 0u);
    const std::vector<uint32_t> pixels = Pixels(session.Pdev(head));
    for (uint32_t y = 10; y < 70; ++y)
      for (uint32_t x = 10; x < 70; ++x) ASSERT_EQ(pixels[y * width + x] & 0xFFFFFF, 0xABCDEFu) << x << ", " << y;
  }
}

// Whoever changes what the driver knows of windows has them alone.
TEST_F(ClientThreads, WaitForWindows) {
  SURFOBJ desktop = {};
  desktop.sizlBitmap = {200, 180};
  Program program(session, desktop, {20, 20, 80, 80});
  program.Open(width, height);
  program.FollowWindow();
  // Outside the guard's block, since a future of std::async waits in its destructor: in there it
  // would wait for a move that the guard still holds back.
  std::future<void> moved;
  {
    const CWindowsGuard guard;
    moved = std::async(std::launch::async, [&] { program.window.Move({30, 30, 90, 90}); });
    EXPECT_EQ(moved.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  }
  moved.get();
}
