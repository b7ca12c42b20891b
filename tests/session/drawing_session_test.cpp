// Whole drawing sessions, compared at their end with the same calls on bitmaps of the graphics engine's own.
#include <atomic>
#include <thread>

#include "tests/session/artist.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 340, kHeight = 200;

host::BoardProfile Small(host::BoardProfile profile) {
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  return profile;
}

}  // namespace

TEST(DrawingSessions, ComeOutAsTheGraphicsEngineDrawsThem) {
  struct Case { const char* name; host::BoardProfile profile; uint32_t bits; };
  for (const Case& test : {Case{"plain", host::PlainProfile(), 32},
                           {"plain", host::PlainProfile(), 8},
                           {"revision 0, variant 9", host::PlainProfile(1, 0x0009), 16},
                           {"revision 4", host::PlainProfile(1, 0x0401), 32},
                           {"revision 4", host::PlainProfile(1, 0x0401), 8},
                           {"small local rings", host::LocalRingsProfile(), 16}}) {
    SCOPED_TRACE(testing::Message() << test.name << ", " << test.bits << " bits");
    Session session(Small(test.profile));
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);  // no call waits for its own end
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, test.bits)));
    ASSERT_TRUE(session.heads[0]->EnableSurface());
    {
      Artist artist(*session.heads[0], test.bits);
      EXPECT_EQ(artist.BitmapsOfDriver(), 4u);
      artist.Draw(250);
      EXPECT_EQ(artist.Difference(), "");
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// Two programs draw on two heads, while the second head changes its mode again and again.
TEST(DrawingSessions, OfTwoHeadsKeepApart) {
  Session session(Small(host::PlainProfile(2)));
  session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  ASSERT_TRUE(session.Load());
  for (uint32_t head = 0; head < 2; ++head) {
    ASSERT_TRUE(session.EnableHead(head, host::Mode(kWidth, kHeight, head ? 16 : 32)));
    ASSERT_TRUE(session.heads[head]->EnableSurface());
  }
  {
    Artist first(*session.heads[0], 1), second(*session.heads[1], 2);
    std::thread other([&] {
      for (int i = 0; i < 4; ++i) {
        second.Draw(40);
        EXPECT_TRUE(session.heads[1]->AssertMode(false));
        EXPECT_TRUE(session.heads[1]->AssertMode(true));
      }
    });
    first.Draw(250);
    other.join();
    EXPECT_EQ(first.Difference(), "");
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}
