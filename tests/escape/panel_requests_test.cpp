// What control panels ask about applications, and what they ask the miniport through the driver.
#include <algorithm>
#include <cstring>
#include <string_view>
#include <vector>

#include "tests/session/session.h"

namespace {

using Words = std::vector<uint32_t>;

class PanelRequests : public testing::Test {
 protected:
  static constexpr uint32_t kLargest = 2148 / 4;
  struct Reply {
    uint32_t result;
    Words words;
    Words First(uint32_t count) const { return {words.begin(), words.begin() + count}; }
  };

  void SetUp() override { ASSERT_TRUE(session.Load() && session.EnableHead(0) && session.heads[0]->EnableSurface()); }
  void TearDown() override {
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  Reply Ask(uint32_t code, const Words& fields = {}, uint32_t outputBytes = 2148) {
    Words request = {code, uint32_t(12 + 4 * fields.size()), outputBytes};
    request.insert(request.end(), fields.begin(), fields.end());
    Reply reply = {0, Words(kLargest)};
    reply.result = session.driver->DrvEscape(session.heads[0]->Surface(), 0x800A, 4 * request.size(), request.data(), 2148, reply.words.data());
    return reply;
  }
  // Words before a name, the name in its 1024 bytes, and words behind it.
  static Words Named(Words fields, std::string_view name, const Words& after = {}) {
    const size_t at = fields.size();
    fields.resize(at + 256);
    std::memcpy(&fields[at], name.data(), name.size());
    fields.insert(fields.end(), after.begin(), after.end());
    return fields;
  }

  Session session;
};

}  // namespace

TEST_F(PanelRequests, GiveApplicationsSettingsOfTheirOwn) {
  constexpr uint32_t kBind = 0x70000, kRead = 0x70002, kWrite = 0x70003, kRemove = 0x70004, kProcess = 0x70005;
  const Words smooth = {0, 2, 0, 3, 0, 0, 2, 2, 2, 0, 0};
  const auto ofProcess = [&](uint32_t id) {
    const Words all = Ask(kProcess, {id}).First(7);
    return Words{all[1], all[3], all[4], all[5], all[6]};
  };
  const Words plain = ofProcess(40);
  EXPECT_EQ(Ask(kRead, Named({}, "game.exe")).First(2), (Words{0, 0}));
  EXPECT_EQ(Ask(kBind, Named({1, 40}, "game.exe")).words[0], 1u);
  EXPECT_EQ(ofProcess(40), plain);

  EXPECT_EQ(Ask(kWrite, Named({}, "game.exe", smooth)).words[0], 1u);
  EXPECT_EQ(Ask(kRead, Named({}, "GAME.EXE")).First(12), (Words{1, 0, 2, 0, 3, 0, 0, 2, 2, 2, 0, 0}));
  Ask(kBind, Named({1, 40}, "Game.exe"));
  EXPECT_EQ(ofProcess(40), (Words{1, 1, 2, 1, 2}));
  EXPECT_EQ(ofProcess(44), plain);
  Ask(kBind, Named({0, 40}, ""));
  EXPECT_EQ(ofProcess(40), plain);

  const std::string endless(1024, 'a');
  EXPECT_EQ(Ask(kWrite, Named({}, endless, smooth)).words[0], 0u);
  EXPECT_EQ(Ask(kRead, Named({}, endless, Words(200, 0x61616161))).words[0], 0u);
  EXPECT_EQ(Ask(kBind, Named({1, 40}, endless, Words(200, 0x61616161))).words[0], 1u);
  Ask(kRemove, Named({}, "game.exe"));
  EXPECT_EQ(Ask(kRead, Named({}, "game.exe")).words[0], 0u);

  const Words boards = Ask(kRead, Named({}, "")).First(12);
  EXPECT_EQ(Ask(kWrite, Named({}, "", smooth)).words[0], 1u);
  EXPECT_EQ(ofProcess(44), (Words{1, 1, 2, 1, 2}));
  Ask(kRemove, Named({}, ""));
  EXPECT_EQ(Ask(kRead, Named({}, "")).First(12), boards);

  session.miniport.SetOption("OGL.Debug", 77);
  ASSERT_TRUE(session.driver->DrvAssertMode(session.heads[0]->Pdev(), FALSE));
  EXPECT_EQ(Ask(0xA0000000).words[0], 77u);
  EXPECT_EQ(Ask(0xA0000001).result, 0u);
  EXPECT_EQ(Ask(0x30000000).result, 1u);
  EXPECT_TRUE(session.driver->DrvAssertMode(session.heads[0]->Pdev(), TRUE));
  EXPECT_EQ(Ask(0x30000000).result, 0xFFFFFFFF);
}

TEST_F(PanelRequests, ReachTheMiniport) {
  constexpr uint32_t kFailed = 0xFFFFFFFF, kPassOn = 0x80000001, kRaw = 0x80000002;
  session.miniport.ForgetRequests();
  EXPECT_EQ(Ask(kPassOn).result, kFailed);
  EXPECT_EQ(Ask(kPassOn, {1}, 0).result, kFailed);
  EXPECT_EQ(session.miniport.Requests(), 0u);
  session.miniport.AlterReply(kRequestUtilityPassThrough, [](host::Reply& reply) {
    ASSERT_EQ(reply.bytes.size(), 8u);
    std::memcpy(reply.bytes.data(), reply.input, 8);
  });
  EXPECT_EQ(Ask(kPassOn, {5, 6}, 8).First(3), (Words{5, 6, 0}));
  session.miniport.RefuseRequest(1);
  const Reply refused = Ask(kPassOn, {5, 6}, 8);
  EXPECT_EQ(refused.result, 1u);
  EXPECT_EQ(refused.words[0], kFailed);

  session.miniport.AlterReply(kRequestRawData, [](host::Reply& reply) {
    const auto* asked = static_cast<const uint32_t*>(reply.input);
    const uint32_t tail[] = {0xFFFFFFFF, asked[1], asked[2]};
    std::fill(reply.bytes.begin(), reply.bytes.end(), 7);
    std::memcpy(&reply.bytes[2048], tail, sizeof tail);
  });
  const Reply raw = Ask(kRaw, {1, 0, 0});
  EXPECT_EQ(raw.words[511], 0x07070707u);
  EXPECT_EQ(Words(raw.words.begin() + 513, raw.words.end()), (Words{583, 19560, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(Ask(0x80000003).result, 0u);
}

// The miniport changes the display, and whoever asks next is told the size once.
TEST_F(PanelRequests, TellOfNewSizesOnce) {
  constexpr uint32_t kSize = 0x80000006, kFetch = 0x10002, kRestore = 0x80000007;
  EXPECT_EQ(Ask(kSize, {640, 480, 0}).words[0], 0u);  // the miniport doesn't want it
  EXPECT_EQ(Ask(kFetch).First(6), (Words{1, 0, 0, 0, 0, 0}));
  session.miniport.AlterReply(kRequestDisplaySize, [](host::Reply& reply) { reply.bytes[0] = 1; });
  EXPECT_EQ(Ask(kSize, {640, 480, 0}).words[0], 1u);
  EXPECT_EQ(Ask(kFetch).First(6), (Words{1, 2, 640, 480, 0, 0}));
  EXPECT_EQ(Ask(kFetch).First(6), (Words{1, 0, 0, 0, 0, 0}));

  constexpr uint32_t kZoom = 0x10000007, kReadZoom = 0x10000006;
  ASSERT_EQ(Ask(kZoom, {2}).words[0], 1u);
  EXPECT_EQ(Ask(kRestore).result, 1u);
  EXPECT_EQ(Ask(kReadZoom).words[0], 2u);
}
