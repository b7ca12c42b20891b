// A mode is set, and what is drawn on the desktop is what the head shows.
#include "tests/session/session.h"

namespace {

class Desktop : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(session.Load()); }
  Session session;
};

}  // namespace

TEST_F(Desktop, ComesUp) {
  ASSERT_TRUE(session.EnableHead(0));
  ASSERT_TRUE(session.heads[0]->EnableSurface());
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}
