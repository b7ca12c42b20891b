// What programs learn of boards and settings.
#include <array>
#include <cstring>
#include <utility>

#include "tests/client/desktop.h"

using client::Program;

namespace {
// A small desktop of 200 by 180. Desktop::SetUp has already loaded the driver and enabled head 0,
// so a test that changes a setting disables that head first and then enables it again.
class ClientConfig : public client::Desktop {
 protected:
  ClientConfig() : Desktop(200, 180) {}
};
}  // namespace

TEST_F(ClientConfig, TellsHowFarVerticesMayLie) {
  struct Case { uint32_t isOn, antialiasing; float across, down; };
  // With antialiasing the two limits shrink apart from each other: 4080 is half of 8160, while
  // 5440 is two thirds of it and 2040 a quarter. With the first setting at 0 both limits are 0.
  for (const Case& c : {Case{1, 0, 8160, 8160}, Case{0, 0, 0, 0}, Case{1, 0x51, 4080, 4080},
                        Case{1, 0xC2000051, 5440, 2040}, Case{1, 0xC2000053, 8160, 8160}}) {
    SCOPED_TRACE(testing::Message() << std::hex << c.antialiasing);
    // SetUp or the previous case has left the head enabled; the reply is expected to follow the
    // options found when it is enabled again.
    session.DisableHead(0);
    session.miniport.SetOption("3D.GuardBandClipping", c.isOn);
    session.miniport.SetOption("3D.AAMode", c.antialiasing);
    ASSERT_TRUE(EnableDevice());
    Program program(session, {0, 0, 50, 50});
    ClientConfigReply reply = {};
    ASSERT_EQ(program.Ask(ClientGetConfig(), &reply), 0u);
    // The low limits come first, then the high ones: 0xC2000051 gives -5440, -2040, 5440, 2040. In
    // the case of zeros -0.0f compares equal to 0.0f.
    const float expected[] = {-c.across, -c.down, c.across, c.down};
    for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(reply.guardBand[i], expected[i]) << i;
    EXPECT_EQ(reply.contexts, 8u);
    EXPECT_EQ(reply.largestList, 0xFFFFu);
  }
}

// Each setting has a word of its own, and changes no other.
TEST_F(ClientConfig, TellsSettings) {
  // Gives the reply back as 32-bit words, so that one comparison covers the whole of it. The copy
  // fits only while the reply's size is a multiple of 4. ASSERT_EQ can't be used in a lambda that
  // returns a value.
  const auto ask = [&] {
    Program program(session, {0, 0, 50, 50});
    ClientConfigReply reply = {};
    EXPECT_EQ(program.Ask(ClientGetConfig(), &reply), 0u);
    std::array<uint32_t, sizeof reply / 4> words;
    std::memcpy(words.data(), &reply, sizeof reply);
    return words;
  };
  const auto usual = ask();
  constexpr struct { const char* option; uint32_t value; uint32_t ClientConfigReply::*field;
  } kCases[] = {{"3D.HwTransformLight", 0, &ClientConfigReply::transformsVertices},
                {"OGL.PolygonOffset", 0, &ClientConfigReply::polygonOffset},
                {"OGL.WideLines", 0, &ClientConfigReply::wideLines},
                {"OGL.SmoothWideLines", 0, &ClientConfigReply::smoothWideLines},
                {"OGL.RCoordExpansion", 1, &ClientConfigReply::rCoordExpansion},
                {"OGL.VeryFastDrawPixels", 0, &ClientConfigReply::veryFastDrawPixels},
                {"OGL.DitheringDefault", 0, &ClientConfigReply::dithering},
                {"OGL.RoundAAPoints", 0, &ClientConfigReply::roundPoints},
                {"OGL.ContextTraceDisabled", 1, &ClientConfigReply::contextTraceDisabled},
                {"OGL.UseSystemMemForSecDma", 1, &ClientConfigReply::systemMemoryForCommands},
                {"OGL.MultiMonitor", 0, &ClientConfigReply::multiMonitor},
                {"OGL.VertexArrayObjectSupport", 0, &ClientConfigReply::vertexArrayObjects},
                {"OGL.FastContextSwitching", 1, &ClientConfigReply::fastContextSwitching},
                {"OGL.TripleBuffer", 1, &ClientConfigReply::tripleBuffer},
                {"OGL.HwPixelBuffer", 1, &ClientConfigReply::hwPixelBuffer},
                {"OGL.PolygonOptForVoxella", 1, &ClientConfigReply::polygonOptions},
                {"System.VSyncInt", 1, &ClientConfigReply::vsyncInterval},
                {"OGL.ForceMonitor", 7, &ClientConfigReply::forceMonitor},
                {"OGL.TextureCompress", 5, &ClientConfigReply::textureCompress},
                {"OGL.DisplayListMode", 9, &ClientConfigReply::displayListMode}};
  for (const auto& [option, value, field] : kCases) {
    SCOPED_TRACE(option);
    ClientConfigReply reply;
    std::memcpy(&reply, usual.data(), sizeof reply);
    const uint32_t before = std::exchange(reply.*field, value);
    // A value equal to the usual one would prove nothing, as both passes below would then expect
    // the same reply.
    EXPECT_NE(before, value);
    std::array<uint32_t, sizeof reply / 4> expected;
    std::memcpy(expected.data(), &reply, sizeof reply);
    // The second pass puts the former value back, which shows that the setting works both ways and
    // lets the next case start from the usual reply.
    for (const uint32_t each : {value, before}) {
      session.DisableHead(0);
      session.miniport.SetOption(option, each);
      ASSERT_TRUE(EnableDevice());
      EXPECT_EQ(ask(), each == value ? expected : usual);
    }
  }
}

// What follows from the board.
TEST(ClientConfigs, TellWhatBoardsCan) {
  constexpr uint32_t kTiledLuminance = 1u << 14;
  // The fourth row alone has both kFeature3d and draws3d, so it alone expects usesAllBoards to be
  // 1; the fifth has the feature but switches the option off.
  const struct { uint32_t features, keepsRows, draws3d; } kCases[] = {{0, 0, 1},
                                                                      {kTiledLuminance, 0, 1},
                                                                      {kTiledLuminance, 1, 0},
                                                                      {1u << 15 | kFeature3d, 0, 1},
                                                                      {1u << 16 | kFeature3d, 1, 0}};
  for (const auto& [features, keepsRows, draws3d] : kCases) {
    SCOPED_TRACE(testing::Message() << std::hex << features << ", " << keepsRows);
    host::BoardProfile profile = host::PlainProfile();
    // 7u << 14 is 0x1C000, bits 14 to 16. They are cleared first so that the plain profile can't
    // add to them; its other features stay.
    profile.miniport.features = (profile.miniport.features & ~(7u << 14)) | features;
    Session session(profile);
    session.miniport.SetOption("OGL.FastTexLoadLuminance", keepsRows);
    session.miniport.SetOption("3D.D3DEnable", draws3d);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(640, 480, 32)) &&
                session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
    Program program(session, {0, 0, 50, 50});
    ClientConfigReply reply;
    // Filled with 0x55 rather than zeros, so that a word left unwritten reads 0x55555555 and fails
    // the checks for 0 below.
    std::memset(&reply, 0x55, sizeof reply);
    ASSERT_EQ(program.Ask(ClientGetConfig(), &reply), 0u);
    EXPECT_EQ(reply.capabilities14, features >> 14 & 1);
    EXPECT_EQ(reply.capabilities15, features >> 15 & 1);
    EXPECT_EQ(reply.capabilities16, features >> 16 & 1);
    // Without the feature the answer is 1 whatever the option says. With it the option decides:
    // the second row gives 0, the third 1.
    EXPECT_EQ(reply.fastLuminance, !(features & kTiledLuminance) || keepsRows);
    EXPECT_EQ(reply.isServed, 1u);
    EXPECT_EQ(reply.usesAllBoards, features & kFeature3d && draws3d);  // there is no other
    for (const uint32_t value : {reply.wideSpan, reply.stereo, reply.stereoDepth, reply.stereoOutput,
                                 reply.stereoDisplay, reply.doubledOutput, reply.zeros[0], reply.zeros[1],
                                 reply.zeros[2]})
      EXPECT_EQ(value, 0u);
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
      // The shift binds before the &, and the bit is expected in its own place: with a setting of
      // 2 head 0 gives 0 and head 1 gives 2, not 1.
      EXPECT_EQ(reply.stereo, stereo & 1u << head) << head;
    }
  }
}

// Of boards that draw together the first one that reaches the machine's memory is 0. The newest device comes first.
TEST(ClientConfigs, NumberTheBoards) {
  struct Case { bool reaches[2]; uint32_t views[2]; };
  // Board 1 is enabled later and so comes first. If only board 0 reaches, it gets 0 and board 1
  // gets 1; if both do, board 1 gets 0. If neither does, no board gets 0 and counting starts at 1
  // with board 1.
  for (const Case& c :
       {Case{{false, false}, {2, 1}}, {{true, false}, {0, 1}}, {{false, true}, {1, 0}}, {{true, true}, {1, 0}}}) {
    SCOPED_TRACE(testing::Message() << c.reaches[0] << c.reaches[1]);
    const auto profile = [&](uint32_t board) {
      host::BoardProfile made = host::PlainProfile(1);
      made.miniport.features |= kFeature3d;
      if (c.reaches[board]) made.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
      return made;
    };
    Session session(profile(0));
    host::Board board(profile(1).board);
    host::Miniport miniport(board, profile(1).miniport);
    ASSERT_TRUE(session.Load() && session.EnableHead(0) && session.heads[0]->EnableSurface() &&
                session.heads[0]->EnableDirectDraw());
    {
      // The scope ends this display before the session unloads the driver they share.
      host::Display second(*session.driver, miniport.Device(0));
      ASSERT_TRUE(second.EnablePdev(host::Mode(1024, 768, 32)) && second.EnableSurface() && second.EnableDirectDraw());
      for (const uint32_t i : {0, 1}) {
        Program program(session, {0, 0, 50, 50});
        // Only the device is exchanged, so the same questions now go to the second board.
        if (i) program.device = &second;
        ClientConfigReply config = {};
        ClientHeadReply head = {};
        ASSERT_EQ(program.Ask(ClientGetConfig(), &config) | program.Ask(ClientQueryHead(), &head), 0u);
        EXPECT_EQ(config.nonLocalMemory, c.reaches[i]);
        // A lone board with this feature reports 1 in TellWhatBoardsCan while 3D.D3DEnable is 1;
        // of two boards neither does.
        EXPECT_EQ(config.usesAllBoards, 0u);
        EXPECT_EQ(head.view, c.views[i]) << i;
      }
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind() + miniport.LeftBehind(), "");
  }
}
