// Programs draw in windows that move and lie over each other.
#include "tests/client/desktop.h"

using client::Program;

namespace {
class ClientWindows : public client::Desktop {};
}  // namespace

TEST_F(ClientWindows, ShowWhatIsSeenOfThem) {
  std::optional<Program> red(std::in_place, session, RECTL{100, 100, 300, 250});
  red->Open();
  ASSERT_EQ(red->Send(Program::Clear(0xFF0000, {0, 0, 200, 150})), 0u);
  ASSERT_EQ(red->Present(200, 150), 0u);
  EXPECT_EQ(Difference({{{100, 100, 300, 250}, 0xFF0000}}), "");

  // Another program's window lies over it, and both hang over an edge.
  Program blue(session, {250, 200, 700, 400});
  blue.Open();
  red->window.Cover({{250, 200, 640, 400}});
  ASSERT_EQ(blue.Send(Program::Clear(0x0000FF, {0, 0, 450, 200})), 0u);
  ASSERT_EQ(blue.Present(450, 200), 0u);
  ASSERT_EQ(red->Send(Program::Clear(0x00FF00, {-5, -5, 1000, 1000})), 0u);
  ASSERT_EQ(red->Present(200, 150), 0u);
  EXPECT_EQ(Difference({{{100, 100, 300, 250}, 0x00FF00}, {{250, 200, 640, 400}, 0x0000FF}}), "");
  // Nor has it changed what the other one draws on.
  ASSERT_EQ(blue.Present(450, 200), 0u);
  EXPECT_EQ(Difference({{{100, 100, 300, 250}, 0x00FF00}, {{250, 200, 640, 400}, 0x0000FF}}), "");

  // A closed window shows nothing any more.
  red->window.Close();
  EXPECT_EQ(red->Present(200, 150), 0u);
  EXPECT_EQ(red->Send(Program::Clear(0xFFFFFF, {0, 0, 200, 150})), uint32_t{kClientUnknownWindow});
  red.reset();  // its process ends without a word
  EXPECT_EQ(blue.Present(450, 200), 0u);
  EXPECT_EQ(blue.Ask(ClientDestroy()), 0u);
}
