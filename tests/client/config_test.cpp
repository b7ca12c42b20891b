// What programs learn of boards and settings.
#include "tests/client/desktop.h"

using client::Program;

namespace {
class ClientConfig : public client::Desktop {
 protected:
  ClientConfig() : Desktop(200, 180) {}
};
}  // namespace

TEST_F(ClientConfig, TellsHowFarVerticesMayLie) {
  struct Case { uint32_t isOn, antialiasing; float across, down; };
  for (const Case& c : {Case{1, 0, 8160, 8160}, Case{0, 0, 0, 0}, Case{1, 0x51, 4080, 4080},
                        Case{1, 0xC2000051, 5440, 2040}, Case{1, 0xC2000053, 8160, 8160}}) {
    SCOPED_TRACE(testing::Message() << std::hex << c.antialiasing);
    session.DisableHead(0);
    session.miniport.SetOption("3D.GuardBandClipping", c.isOn);
    session.miniport.SetOption("3D.AAMode", c.antialiasing);
    ASSERT_TRUE(EnableDevice());
    Program program(session, {0, 0, 50, 50});
    ClientConfigReply reply = {};
    ASSERT_EQ(program.Ask(ClientGetConfig(), &reply), 0u);
    const float expected[] = {-c.across, -c.down, c.across, c.down};
    for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(reply.guardBand[i], expected[i]) << i;
    EXPECT_EQ(reply.contexts, 8u);
    EXPECT_EQ(reply.largestList, 0xFFFFu);
  }
}

// Each head has a bit of the setting.
TEST(ClientConfigs, TellWhichHeadHasStereo) {
  host::BoardProfile profile = host::PlainProfile(2);
  profile.miniport.features |= kFeatureStereo;
  for (const uint32_t stereo : {1u, 2u}) {
    Session session(profile);
    session.miniport.SetOption("OGL.StereoDisplay", stereo);
    ASSERT_TRUE(session.Load());
    for (const uint32_t head : {0, 1}) {
      ASSERT_TRUE(session.EnableHead(head, host::Mode(640, 480, 32)) && session.heads[head]->EnableSurface() &&
                  session.heads[head]->EnableDirectDraw());
      Program program(session, {0, 0, 50, 50}, head);
      ClientConfigReply reply = {};
      ASSERT_EQ(program.Ask(ClientGetConfig(), &reply), 0u);
      EXPECT_EQ(reply.stereo, stereo & 1u << head) << head;
    }
  }
}
