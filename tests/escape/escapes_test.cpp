// What the board's own programs ask for through escapes. Their sizes and buffers are not to be trusted.
#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "tests/session/session.h"

namespace {

constexpr ULONG kQuerySupport = 8, kUtility = 0x800A;
constexpr uint32_t kFailed = 0xFFFFFFFF;
constexpr uint32_t kFeatureState = 0x40002, kFeatureSwitch = 0x40003, kFeatureParameters = 0x40005;
constexpr uint32_t kWide = 3, kGrid2x2 = 22;

// Bytes that end where the next access would fault.
class Guarded {
 public:
  explicit Guarded(size_t size, const void* content = nullptr) : size_(size) {
    pages_ = static_cast<char*>(mmap(nullptr, 3 * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    mprotect(pages_ + 2 * kPage, kPage, PROT_NONE);
    if (content) std::memcpy(Data(), content, size);
    else std::memset(Data(), 0xCC, size);
  }
  ~Guarded() { munmap(pages_, 3 * kPage); }
  Guarded(const Guarded&) = delete;
  Guarded& operator=(const Guarded&) = delete;

  char* Data() const { return pages_ + 2 * kPage - size_; }

 private:
  static constexpr size_t kPage = 4096;
  size_t size_;
  char* pages_;
};

class Escapes : public testing::Test {
 protected:
  struct Reply { uint32_t result, words[6]; };

  Escapes() : session(Profile()) {}
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.outputs = 2;
    profile.miniport.modes = {{200, 120, 60}};
    return profile;
  }
  void SetUp() override { ASSERT_TRUE(session.Load() && Enable(200, 120)); }
  bool Enable(uint32_t width, uint32_t height) {
    return session.EnableHead(0, host::Mode(width, height, 32)) && session.heads[0]->EnableSurface();
  }
  uint32_t Escape(ULONG code, ULONG inputBytes, void* input, ULONG outputBytes, void* output) {
    return session.driver->DrvEscape(session.heads[0]->Surface(), code, inputBytes, input, outputBytes, output);
  }
  Reply Ask(uint32_t code, std::initializer_list<uint32_t> fields) {
    uint32_t request[16] = {code, sizeof request, sizeof(Reply::words)};
    std::copy(fields.begin(), fields.end(), request + 3);
    Reply reply = {};
    reply.result = Escape(kUtility, sizeof request, request, sizeof reply.words, reply.words);
    return reply;
  }

  Session session;
};

}  // namespace

TEST_F(Escapes, SayWhichOfThemAreServed) {
  for (auto [code, answer] : {std::pair<uint32_t, uint32_t>{0x800A, 0xFFFF800A}, {0x80060608, 0x80060608}, {0x1100, 1},
                              {8, 0}, {100000, 0}, {0x1234, 0}}) {
    const Guarded query(4, &code);
    EXPECT_EQ(Escape(kQuerySupport, 4, query.Data(), 0, nullptr), answer) << code;
    EXPECT_EQ(Escape(kQuerySupport, 3, query.Data() + 1, 0, nullptr), 0u);
  }
  EXPECT_EQ(Escape(kQuerySupport, 4, nullptr, 0, nullptr), 0u);
  EXPECT_EQ(Escape(0x1100, 0, nullptr, 0, nullptr), kFailed);
  EXPECT_EQ(Escape(0x1234, 0, nullptr, 0, nullptr), 0u);
}

TEST_F(Escapes, StayInsideTheCallersBuffers) {
  struct Case { uint32_t code, saidInput, saidOutput; ULONG input, output, written; uint32_t result; };
  for (const Case& test : {
           Case{kFeatureState, kFailed, kFailed, 16, 6, 6, 1},
           Case{kFeatureState, kFailed, kFailed, 4096, 4096, 2148, 1},
           Case{kFeatureState, 16, 8, 16, 64, 8, 1},
           Case{kFeatureState, 16, 0, 16, 64, 0, 1},
           Case{kFeatureState, kFailed, kFailed, 12, 64, 0, 0},  // without a feature
           Case{kFeatureState, 16, 64, 11, 64, 0, 0},
           Case{kFeatureState, 0, 64, 16, 64, 0, 0},
           Case{0x20001, 16, 64, 16, 64, 0, 0},  // no such group
       }) {
    SCOPED_TRACE(testing::Message() << test.saidInput << ' ' << test.saidOutput << ' ' << test.input);
    uint32_t request[1024] = {test.code, test.saidInput, test.saidOutput, kWide};
    const Guarded input(test.input, request), output(test.output);
    EXPECT_EQ(Escape(kUtility, test.input, input.Data(), test.output, output.Data()), test.result);
    const std::string bytes(output.Data(), test.output);
    EXPECT_EQ(std::min(bytes.find('\xCC'), bytes.size()), test.written);
    EXPECT_EQ(std::count(bytes.begin(), bytes.end(), '\xCC'), std::ptrdiff_t(test.output - test.written));
  }
  uint32_t request[4] = {kFeatureState, 16, 16, kWide};
  EXPECT_EQ(Escape(kUtility, 16, request, 16, nullptr), 0u);
  EXPECT_EQ(Escape(kUtility, 16, nullptr, 16, request), 0u);

  // A device that is off has nothing to say.
  const DHPDEV device = session.heads[0]->Pdev();
  ASSERT_TRUE(session.driver->DrvAssertMode(device, FALSE));
  const Reply reply = Ask(kFeatureSwitch, {kWide, 1, 0});
  EXPECT_EQ(reply.result, 1u);
  EXPECT_EQ(reply.words[0], 0u);
  EXPECT_TRUE(session.driver->DrvAssertMode(device, TRUE));
}

// The utility switches the feature on, and sets the mode that it was told.
TEST_F(Escapes, SpreadTheDesktopOverTwoOutputs) {
  constexpr uint32_t kArrangement = 2, kSideBySide = 1, kAbove = 4;
  EXPECT_EQ(Ask(kFeatureParameters, {kWide, 0, kArrangement, 0, kSideBySide}).words[0], kArrangement);
  EXPECT_EQ(Ask(kFeatureState, {kWide}).words[0], 0u);

  session.miniport.ForgetRequests();
  const Reply trial = Ask(kFeatureSwitch, {kWide, 1, 1});
  EXPECT_EQ(trial.result, 1u);
  EXPECT_EQ(trial.words[0], 1u);
  EXPECT_EQ(trial.words[2], 400u);
  EXPECT_EQ(trial.words[3], 120u);
  EXPECT_EQ(session.miniport.Requests(kRequestSendConfig), 0u);
  EXPECT_EQ(Ask(kFeatureState, {kWide}).words[0], 0u);

  const Reply done = Ask(kFeatureSwitch, {kWide, 1, 0});
  for (uint32_t i = 0; i < 6; ++i) EXPECT_EQ(done.words[i], trial.words[i]) << i;
  session.DisableHead(0);
  ASSERT_TRUE(Enable(400, 120));
  EXPECT_EQ(Ask(kFeatureState, {kWide}).words[0], 1u);
  EXPECT_EQ(Ask(kFeatureState, {kWide}).words[1], 1u);
  EXPECT_EQ(session.board.Look(0).width, 200u);
  EXPECT_EQ(session.board.Look(1).width, 200u);

  // Four outputs aren't there; nothing changes.
  EXPECT_EQ(Ask(kFeatureSwitch, {kGrid2x2, 1, 0}).words[0], 0u);
  EXPECT_EQ(Ask(kFeatureState, {kWide}).words[1], 1u);

  const Reply above = Ask(kFeatureParameters, {kWide, 0, kArrangement, 0, kAbove});
  EXPECT_EQ(above.words[2], 200u);
  EXPECT_EQ(above.words[3], 240u);

  const Reply off = Ask(kFeatureSwitch, {kWide, 0, 0});
  EXPECT_EQ(off.words[0], 1u);
  EXPECT_EQ(off.words[2], 200u);
  EXPECT_EQ(off.words[3], 120u);
  session.DisableHead(0);
  ASSERT_TRUE(Enable(200, 120));
  EXPECT_EQ(session.board.Look(1).width, 0u);
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}
