// What the board's own programs ask for through escapes. Their sizes and buffers are not to be trusted.
#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "host/engine/drawing.h"
#include "platform/client.h"
#include "tests/random.h"
#include "tests/session/session.h"

namespace {

// What several escapes return when they refuse a request. The cases also send this value: as an
// overstated size, as a mask of all parameters, and as an empty place in the order of outputs.
constexpr uint32_t kFailed = 0xFFFFFFFF;

// Bytes that end where the next access would fault.
class Guarded {
 public:
  // Content must hold at least size bytes. Without content the buffer is filled with 0xCC, so
  // bytes that nobody wrote can be recognised. Size may not exceed two pages, or the data would
  // begin before the mapping.
  explicit Guarded(size_t size, const void* content = nullptr) : size_(size) {
    pages_ = static_cast<char*>(mmap(nullptr, 3 * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    // The third page can't be read or written. It is what makes an access past the end fault at
    // once.
    mprotect(pages_ + 2 * kPage, kPage, PROT_NONE);
    if (content) std::memcpy(Data(), content, size);
    else std::memset(Data(), 0xCC, size);
  }
  ~Guarded() { munmap(pages_, 3 * kPage); }
  // The destructor unmaps the pages, so a copy would unmap them a second time.
  Guarded(const Guarded&) = delete;
  Guarded& operator=(const Guarded&) = delete;

  // The data ends exactly where the locked page begins. Six bytes start at offset 8192 - 6 = 8186,
  // and touching a seventh faults. The start is therefore not aligned for odd sizes.
  char* Data() const { return pages_ + 2 * kPage - size_; }

 private:
  static constexpr size_t kPage = 4096;
  size_t size_;
  char* pages_;
};

// Runs each case on one head with a desktop of 200 by 120 and two outputs. Escape hands raw sizes
// and pointers to the driver, for cases about the buffers themselves, while session.Ask sends a
// code with its words, for cases about the answers. Each case ends with Unload, after which
// nothing may be left behind.
class Escapes : public testing::Test {
 protected:
  Escapes() : session(Profile()) {}
  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.outputs = 2;
    // The first is the mode of the desktop. The second is smaller and shows a part of it. The
    // third is as high as two outputs on top of each other.
    profile.miniport.modes = {{200, 120, 60}, {160, 120, 60}, {200, 240, 60}};
    return profile;
  }
  void SetUp() override {
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);  // no drawing waits for its own end
    host::RefuseAllocation(1);  // without its pools the driver asks for the smallest object, and has to give it back
    ASSERT_TRUE(session.Load() && Enable(200, 120));
  }
  void TearDown() override {
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
  bool Enable(uint32_t width, uint32_t height) {
    return session.EnableHead(0, host::Mode(width, height, 32)) && session.heads[0]->EnableSurface();
  }
  uint32_t Escape(ULONG code, ULONG inputBytes, void* input, ULONG outputBytes, void* output) {
    return session.driver->DrvEscape(session.heads[0]->Surface(), code, inputBytes, input, outputBytes, output);
  }
  using Words = std::vector<uint32_t>;
  // As a control panel is told: left, top, right, bottom.
  Words ShownPart(uint32_t output) { return session.Ask(kAskOutputState, {output}).Part(7, 4); }

  Session session;
};

}  // namespace

TEST_F(Escapes, SayWhichOfThemAreServed) {
  for (auto [code, answer] : {std::pair<uint32_t, uint32_t>{kEscapeUtility, 0xFFFF800A},
                              {kEscapeUtility2, kEscapeUtility2},
                              {kEscapeOpenGlCommand, 1},
                              {kEscapeOpenGlInfo, 1},
                              {kEscapeFollowWindow, 1},
                              {kEscapeQuerySupport, 0},
                              {kEscapeClient, 0},
                              {0x1234, 0}}) {
    const Guarded query(4, &code);
    EXPECT_EQ(Escape(kEscapeQuerySupport, 4, query.Data(), 0, nullptr), answer) << code;
    // Three bytes are too few for a code. The pointer moves on by one so that they still end at
    // the locked page, where reading a fourth would fault.
    EXPECT_EQ(Escape(kEscapeQuerySupport, 3, query.Data() + 1, 0, nullptr), 0u);
  }
  EXPECT_EQ(Escape(kEscapeQuerySupport, 4, nullptr, 0, nullptr), 0u);
  // A served code without its input fails with all bits set. An unknown code returns 0, which
  // tells the system that the escape isn't supported.
  EXPECT_EQ(Escape(kEscapeOpenGlCommand, 0, nullptr, 0, nullptr), kFailed);
  EXPECT_EQ(Escape(0x1234, 0, nullptr, 0, nullptr), 0u);
}

// The system's OpenGL library loads the client that the driver names.
TEST_F(Escapes, NameTheOpenGlClient) {
  // Two words and 262 wide characters make 8 + 524 = 532 bytes. The driver wants room for all of
  // it: one byte less is refused.
  struct { uint32_t version, driverVersion; WCHAR name[262]; } reply = {};
  static_assert(sizeof reply == 532);
  uint32_t question = 0;
  const auto ask = [&](ULONG bytes, void* output) {
    return Escape(kEscapeOpenGlInfo, sizeof question, &question, bytes, output);
  };
  EXPECT_EQ(ask(531, &reply), kFailed);
  EXPECT_EQ(ask(532, nullptr), kFailed);
  EXPECT_EQ(Escape(kEscapeOpenGlInfo, 3, &question, sizeof reply, &reply), kFailed);
  // None of the three refused requests may have written into the reply.
  EXPECT_EQ(reply.version, 0u);
  EXPECT_EQ(ask(532, &reply), 1u);
  EXPECT_EQ(reply.version, 2u);
  EXPECT_EQ(reply.driverVersion, 1u);
  EXPECT_EQ(std::u16string(reply.name), u"QVLOGL");
  question = 1;
  EXPECT_EQ(ask(532, &reply), kFailed);
}

TEST_F(Escapes, StayInsideTheCallersBuffers) {
  // saidInput and saidOutput are the sizes that the request claims in its own words, input and
  // output those of the real buffers. written is the number of reply bytes that may change.
  struct Case { uint32_t code, saidInput, saidOutput; ULONG input, output, written; uint32_t result; };
  // The smallest limit counts. A claim of 0xFFFFFFFF is cut to the 6 bytes that are there, a
  // buffer of 4096 gets the 2148 that the answer has, and a claim of 8 holds even if the buffer
  // has 64. Eleven bytes of input don't even hold the three leading words.
  for (const Case& test : {
           Case{kAskFeature, kFailed, kFailed, 16, 6, 6, 1},
           Case{kAskFeature, kFailed, kFailed, 4096, 4096, 2148, 1},
           Case{kAskFeature, 16, 8, 16, 64, 8, 1},
           Case{kAskFeature, 16, 0, 16, 64, 0, 1},
           Case{kAskFeature, kFailed, kFailed, 12, 64, 64, 1},  // without a feature
           Case{kAskFeature, 16, 64, 11, 64, 0, 0},
           Case{kAskFeature, 0, 64, 16, 64, 0, 0},
           Case{0x20001, 16, 64, 16, 64, 0, 0},  // no such group
       }) {
    SCOPED_TRACE(testing::Message() << test.saidInput << ' ' << test.saidOutput << ' ' << test.input);
    // As long as the largest input, 4096 bytes, because Guarded copies test.input bytes from it.
    uint32_t request[1024] = {test.code, test.saidInput, test.saidOutput, kFeatureWide};
    const Guarded input(test.input, request), output(test.output);
    EXPECT_EQ(Escape(kEscapeUtility, test.input, input.Data(), test.output, output.Data()), test.result);
    const std::string bytes(output.Data(), test.output);
    // The first 0xCC marks the end of what was written. Counting the rest then proves that nothing
    // behind it was touched either.
    EXPECT_EQ(std::min(bytes.find('\xCC'), bytes.size()), test.written);
    EXPECT_EQ(std::count(bytes.begin(), bytes.end(), '\xCC'), std::ptrdiff_t(test.output - test.written));
  }
  uint32_t request[4] = {kAskFeature, 16, 16, kFeatureWide};
  EXPECT_EQ(Escape(kEscapeUtility, 16, request, 16, nullptr), 0u);
  EXPECT_EQ(Escape(kEscapeUtility, 16, nullptr, 16, request), 0u);

  // A device that is off has nothing to say, not even its last answer.
  EXPECT_EQ(session.Ask(kAskFeatureAvailable, {kFeatureWide})[0], 1u);
  const DHPDEV device = session.heads[0]->Pdev();
  ASSERT_TRUE(session.driver->DrvAssertMode(device, FALSE));
  const auto reply = session.Ask(kSetFeature, {kFeatureWide, 1, 0});
  // The escape itself is served, and only the first word of the reply says that nothing was done.
  EXPECT_EQ(reply.result, 1u);
  EXPECT_EQ(reply[0], 0u);
  EXPECT_TRUE(session.driver->DrvAssertMode(device, TRUE));
}

// The utility switches the feature on, and sets the mode that it was told.
TEST_F(Escapes, SpreadTheDesktopOverTwoOutputs) {
  constexpr uint32_t kArrangement = 2, kSideBySide = 1, kAbove = 4;
  // After the feature come a 0 for a real change, the mask of parameters, and their values from
  // the lowest bit on. Mask 2 passes over the first value and takes kSideBySide. The answer is the
  // mask of what was accepted.
  EXPECT_EQ(session.Ask(kSetFeatureParameters, {kFeatureWide, 0, kArrangement, 0, kSideBySide})[0], kArrangement);
  EXPECT_EQ(session.Ask(kAskFeature, {kFeatureWide})[0], 0u);

  session.miniport.ForgetRequests();
  // The last word makes this a trial. It names the size to come, 2 * 200 by 120, but no
  // configuration is sent and the feature stays off.
  const auto trial = session.Ask(kSetFeature, {kFeatureWide, 1, 1});
  EXPECT_EQ(trial.result, 1u);
  EXPECT_EQ(trial[0], 1u);
  EXPECT_EQ(trial[2], 400u);
  EXPECT_EQ(trial[3], 120u);
  EXPECT_EQ(session.miniport.Requests(kRequestSendConfig), 0u);
  EXPECT_EQ(session.Ask(kAskFeature, {kFeatureWide})[0], 0u);

  const auto done = session.Ask(kSetFeature, {kFeatureWide, 1, 0});
  // A trial is worth something only if the real switch then gives the same answer, word for word.
  for (uint32_t i = 0; i < 6; ++i) EXPECT_EQ(done[i], trial[i]) << i;
  session.DisableHead(0);
  ASSERT_TRUE(Enable(400, 120));
  EXPECT_EQ(session.Ask(kAskFeature, {kFeatureWide})[0], 1u);
  EXPECT_EQ(session.Ask(kAskFeature, {kFeatureWide})[1], 1u);
  EXPECT_EQ(session.board.Look(0).width, 200u);
  EXPECT_EQ(session.board.Look(1).width, 200u);
  EXPECT_EQ(ShownPart(0), (Words{0, 0, 200, 120}));
  EXPECT_EQ(ShownPart(1), (Words{200, 0, 400, 120}));

  // Four outputs aren't there; nothing changes.
  EXPECT_EQ(session.Ask(kSetFeature, {kFeatureGrid2x2, 1, 0})[0], 0u);
  EXPECT_EQ(session.Ask(kAskFeature, {kFeatureWide})[1], 1u);

  // The feature is on, so a new arrangement changes the size at once in the answer: one column of
  // 200 and two rows, 2 * 120 = 240.
  const auto above = session.Ask(kSetFeatureParameters, {kFeatureWide, 0, kArrangement, 0, kAbove});
  EXPECT_EQ(above[2], 200u);
  EXPECT_EQ(above[3], 240u);

  const auto offTrial = session.Ask(kSetFeature, {kFeatureWide, 0, 1});
  const auto off = session.Ask(kSetFeature, {kFeatureWide, 0, 0});
  for (uint32_t i = 0; i < 6; ++i) EXPECT_EQ(off[i], offTrial[i]) << i;
  EXPECT_EQ(off[0], 1u);
  EXPECT_EQ(off[2], 200u);
  EXPECT_EQ(off[3], 120u);
  session.DisableHead(0);
  ASSERT_TRUE(Enable(200, 120));
  // A width of 0 means that the output shows nothing.
  EXPECT_EQ(session.board.Look(1).width, 0u);
  ASSERT_TRUE(Enable(200, 240));  // a single output can be as high
  EXPECT_EQ(session.board.Look(0).height, 240u);
}

// A change by the miniport takes the arrangement along that waits for its mode set.
TEST_F(Escapes, HandOnTheArrangementThatWaits) {
  uint32_t outputs = 0;
  // Has the miniport answer 1 in its first byte, which stands for a change made from its side.
  session.miniport.AlterReply(kRequestDisplaySize, [](host::Reply& reply) { reply.bytes[0] = 1; });
  // Looks at the configuration on its way to the miniport. Columns times rows is the number of
  // outputs it covers: 1 before the switch, 2 while the wide arrangement still waits for its mode
  // set.
  session.miniport.AlterReply(kRequestSendConfig, [&](host::Reply& reply) {
    const OutputTable& table = static_cast<const ConfigBlock*>(reply.input)->tables[0];
    outputs = table.columns * table.rows;
  });
  EXPECT_EQ(session.Ask(kSetDisplaySize, {200, 120, 0})[0], 1u);
  EXPECT_EQ(outputs, 1u);
  ASSERT_EQ(session.Ask(kSetFeature, {kFeatureWide, 1, 0})[0], 1u);
  EXPECT_EQ(session.Ask(kSetDisplaySize, {200, 120, 0})[0], 1u);
  EXPECT_EQ(outputs, 2u);
}

TEST_F(Escapes, SayWhichDriverBoardAndDesktopThereIs) {
  // The shared memory is filled by hand, so that the answers below can be traced to their sources.
  MiniportShared& shared = session.miniport.Shared();
  std::memcpy(shared.boardText1, "first", 6);
  std::memcpy(shared.boardText2, "second", 7);
  shared.boardIdentity[0] = 0x12345678;
  shared.boardIdentity[3] = 0x0002B015;
  shared.boardBytes[0] = 0x80;
  shared.boardModeWords[1] = 12;
  shared.outputTimings[0] = {0x8003, 7, {1000, 2000, 3000, 4000, 5000, 6000}};
  using Words = std::vector<uint32_t>;
  // first is the word of the reply at which words begin. The halves of 0x12345678 come back
  // exchanged, as 0x56781234. Texts are read as little-endian words, so "seco" is 0x6F636573 and
  // "firs" is 0x73726966. The clocks come back divided by 1000, with the fifth of the six left
  // out.
  for (const auto& [code, first, words] : {
           std::tuple<uint32_t, uint32_t, Words>{kAskInterfaceVersion, 0, {2}},
           {kAskBoard, 0, {0x56781234}},
           {kAskBoard, 4, {0x6F636573}},
           {kAskBoard, 19, {1}},
           {kAskDesktopSize, 0, {200, 120, 200, 120, 32, 0}},
           {kAskHead, 0, {0x11}},
           {kAskHead, 7, {200, 240}},  // what the monitor prefers
           {kAskHeadClocks, 0, {0x8001, 7, 1, 2, 3, 4, 6}},
           {kAskBoardVersion, 0, {0x2B000, 8, 0x15, 0x73726966}},
           {kAskMemory, 2, {256}},
           {kAskBoardState, 0, {1}},
           {kAskTiming, 0, {60}},
           {kAskChannelMasks, 0, {0xFF0000, 0xFF00, 0xFF, 0xFF000000}},
       }) {
    const auto reply = session.Ask(code);
    EXPECT_EQ(reply.result, 1u) << code;
    EXPECT_EQ(reply.Part(first, words.size()), words) << code << ", " << first;
  }

  const auto names = session.Ask(kAskFileNames);
  const char* name = reinterpret_cast<const char*>(names.words.data());
  EXPECT_STREQ(name, "QVLKESTD.DLL");
  // The second name begins 80 bytes after the first, however short the first is.
  EXPECT_STREQ(name + 80, "QVLOGL.DLL");
  EXPECT_STREQ(reinterpret_cast<const char*>(session.Ask(kAskBoardName).words.data()), "Zelmor Kestrada Series");
  // The name follows the board code in shared memory, and is looked up anew for each question.
  shared.boardCode = 19;
  EXPECT_STREQ(reinterpret_cast<const char*>(session.Ask(kAskBoardName).words.data()), "Zelmor Clinical Series");
  EXPECT_EQ(session.Panel().Ask(17).result, 0u);

  // The count of mode sets tells a utility that the desktop may be another one.
  const uint32_t before = session.Ask(kAskHeadCapabilities)[6];
  session.DisableHead(0);
  ASSERT_TRUE(Enable(200, 120));
  EXPECT_EQ(session.Ask(kAskHeadCapabilities)[6], before + 1);
}

TEST_F(Escapes, AnswerWhoShowsThePointer) {
  using Words = std::vector<uint32_t>;
  // Values for different words of the answer: who shows the pointer, its kind, its size and its
  // head. Several are 1, so a value tells something only together with its place.
  enum : uint32_t { kNobody = 1, kHeads = 3, kMono = 1, kColoured = 2, kPlainSize = 1, kFirstHead = 1 };
  const auto status = [&] {
    const auto reply = session.Ask(kAskPointer);
    EXPECT_EQ(reply.result, 1u);
    return reply.Part(0, 8);
  };
  SURFOBJ* desktop = session.heads[0]->Surface();
  // Before a shape is set nobody shows a pointer, and its place is 0, 0.
  EXPECT_EQ(status(), (Words{kNobody, 0, kPlainSize, 0, 0, FALSE, 0, 0}));
  EXPECT_EQ(session.Ask(kAskPointerKind)[0], 0u);
  // A pointer's mask holds its two parts one above the other, so 32 by 64 bits describe a pointer
  // of 32 by 32.
  host::Bitmap mask(32, 64, BMF_1BPP), colours(32, 32, BMF_32BPP);
  ASSERT_EQ(session.driver->DrvSetPointerShape(desktop, mask.Object(), nullptr, nullptr, 0, 0, 30, 40, nullptr, 0),
            SPS_ACCEPT_NOEXCLUDE);
  EXPECT_EQ(status(), (Words{kHeads, kMono, kPlainSize, kFirstHead, 0, TRUE, 30, 40}));
  EXPECT_EQ(session.Ask(kAskPointerKind)[0], 4u);
  ASSERT_EQ(
      session.driver->DrvSetPointerShape(desktop, mask.Object(), colours.Object(), nullptr, 0, 0, 31, 41, nullptr, 0),
      SPS_ACCEPT_NOEXCLUDE);
  // An x of -1 hides the pointer. The answer then says FALSE for visible, but keeps the last
  // place, 31 and 41.
  session.driver->DrvMovePointer(desktop, -1, -1, nullptr);
  EXPECT_EQ(status(), (Words{kHeads, kColoured, kPlainSize, kFirstHead, 0, FALSE, 31, 41}));

  // The next shape has the size that a panel has set.
  constexpr uint32_t kDoubleSize = 2;
  EXPECT_EQ(session.Ask(kSetSetting, {kSettingPointerSize, 1, 0})[0], 1u);
  ASSERT_EQ(
      session.driver->DrvSetPointerShape(desktop, mask.Object(), colours.Object(), nullptr, 0, 0, 31, 41, nullptr, 0),
      SPS_ACCEPT_NOEXCLUDE);
  EXPECT_EQ(status()[2], kDoubleSize);
}

// A utility gets a copy of what the board has drawn, and only into memory that is the program's own.
TEST_F(Escapes, CopyTheDesktop) {
  for (uint32_t bits : {8, 16, 32}) {
    SCOPED_TRACE(bits);
    session.DisableHead(0);
    ASSERT_TRUE(session.EnableHead(0, host::Mode(200, 120, bits)) && session.heads[0]->EnableSurface());
    host::Bitmap noise(*session.heads[0], 200, 120, host::Keeper::Engine);
    // i * 7 alone would repeat every 256 bytes. Adding i / 251 breaks this up, so that a copy
    // taken from the wrong place is unlikely to match.
    for (ULONG i = 0; i < noise->cjBits; ++i) noise.Bytes()[i] = static_cast<uint8_t>(i * 7 + i / 251);
    host::Canvas(*session.heads[0]->Surface()).Copy({0, 0, 200, 120}, noise, {0, 0});
    host::Brush brush(0x345678);  // what the board hasn't drawn yet belongs to the picture
    // The same fill goes to the screen and to the bitmap, so the bitmap remains the picture to
    // expect.
    for (SURFOBJ* each : {session.heads[0]->Surface(), noise.Object()})
      host::Canvas(*each).Fill({30, 20, 150, 110}, brush);

    host::Process process;
    const host::InProcess inside(process);
    const uint32_t bytes = bits / 8;
    auto* copy = static_cast<uint8_t*>(process.Allocate(200 * 120 * bytes));
    // The first word is the target's address, the second says whether an area follows. An empty
    // list asks for the whole desktop.
    auto ask = [&](const void* to, const Words& area) {
      Words fields = {static_cast<uint32_t>(reinterpret_cast<uintptr_t>(to)), !area.empty()};
      fields.insert(fields.end(), area.begin(), area.end());
      return session.Ask(kCopyDesktop, fields)[0];
    };
    // The copy is packed, with width * bytes to a line, while the bitmap has its own lDelta. They
    // can only be compared line by line.
    auto equals = [&](uint32_t left, uint32_t top, uint32_t width, uint32_t height) {
      for (uint32_t y = 0; y < height; ++y)
        if (std::memcmp(copy + y * width * bytes, noise.Bytes() + (top + y) * noise->lDelta + left * bytes,
                        width * bytes))
          return false;
      return true;
    };
    EXPECT_EQ(ask(copy, {}), 1u);
    EXPECT_TRUE(equals(0, 0, 200, 120));
    // An area is left, top, right and bottom: 200 - 13 = 187 columns and 120 - 100 = 20 rows.
    EXPECT_EQ(ask(copy, {13, 100, 200, 120}), 1u);
    EXPECT_TRUE(equals(13, 100, 187, 20));

    std::memset(copy, 0x55, 200 * 120 * bytes);
    // Areas one step too wide or too high, wholly outside, reversed in one direction, or with huge
    // coordinates. From 0xFFFFFFF0 to 10 the difference wraps to 26, which would pass for a width,
    // so the edges have to be checked themselves.
    for (const Words& area : {Words{0, 0, 201, 120}, {0, 0, 200, 121}, {100000, 0, 100010, 1}, {20, 0, 10, 120},
                              {20, 50, 60, 40}, {0xFFFFFFF0, 50, 10, 60}, {0, 0x80000000, 200, 120}})
      EXPECT_EQ(ask(copy, area), 0u) << area[0] << ", " << area[1];
    EXPECT_EQ(ask(noise.Bytes(), {}), 0u);                       // the system's own
    // Only 10 bytes are left from this address to the end of the allocation, and 20 pixels need 20
    // even at 8 bits.
    EXPECT_EQ(ask(copy + 200 * 120 * bytes - 10, {0, 0, 20, 1}), 0u);  // ends too early
    // Still the filling from before the refusals, so none of them began to write at the start of
    // the copy.
    EXPECT_EQ(copy[0], 0x55);
  }
}

TEST_F(Escapes, TryModesAndMoveTheView) {
  session.miniport.ForgetRequests();
  // 16 bits differ from the 32 of the desktop. The later question about the desktop's size shows
  // that the depth was tried and not set.
  EXPECT_EQ(session.Ask(kTryMode, {0, 0, 200, 120, 16, 0, 0})[0], 1u);
  EXPECT_EQ(session.Ask(kTryMode, {0, 0, 10000, 10000, 16, 0, 0})[0], 0u);
  EXPECT_EQ(session.Panel().Ask(kTryMode, {0, 0, 200, 120, 16, 0x10, 0}).result, kFailed);
  EXPECT_EQ(session.miniport.Requests(kRequestApplyConfigEx), 0u);
  EXPECT_EQ(session.Ask(kAskDesktopSize)[4], 32u);

  // A mode that doesn't exist leaves the head as it is.
  for (const std::array<uint32_t, 3>& mode :
       {std::array<uint32_t, 3>{10000, 10000, 32}, {200, 120, 16}, {400, 120, 32}, {200, 240, 32}})
    EXPECT_EQ(session.Ask(kSetMode, {0, 0, mode[0], mode[1], mode[2], 0})[0], 0u);
  EXPECT_EQ(session.board.Look(0).width, 200u);
  EXPECT_EQ(session.Ask(kAskDesktopSize)[0], 200u);

  // A smaller one shows a part of the desktop.
  host::Canvas canvas(*session.heads[0]->Surface());
  host::Brush black(0), red(0x0000FF);
  canvas.Fill({0, 0, 200, 120}, black);
  // A single red line. If the smaller mode scaled the desktop instead of cutting it, the line
  // could move or spread to its neighbours, 49 and 51.
  canvas.Fill({0, 50, 200, 51}, red);
  EXPECT_EQ(session.Ask(kSetMode, {0, 0, 160, 120, 32, 0})[0], 1u);
  const host::Picture part = session.board.Look(0);
  EXPECT_EQ(part.width, 160u);
  for (uint32_t y : {49, 50, 51}) EXPECT_EQ(part.At(7, y) != part.At(7, 0), y == 50) << y;
  EXPECT_EQ(session.Ask(kSetMode, {0, 0, 200, 120, 32, 0})[0], 1u);

  EXPECT_EQ(session.Ask(kAskKnownViews)[0], 7u);
  EXPECT_EQ(session.Panel().Ask(0x10000009).result, 0u);
  EXPECT_EQ(session.Ask(kSetView, {20, 20})[0], 0u);  // nothing is enlarged
  EXPECT_EQ(session.Ask(kSetZoom, {3})[0], 0u);

  ASSERT_EQ(session.Ask(kSetZoom, {2})[0], 1u);
  EXPECT_EQ(session.Ask(kAskZoom)[0], 2u);
  // At a zoom of 2 the view is 100 by 60, so it can begin at 100, 60 at the most. The places here
  // stay within that and have to come back unchanged.
  for (const POINTL at : {POINTL{0, 0}, {96, 10}, {16, 60}, {40, 37}, {0, 0}}) {
    SCOPED_TRACE(testing::Message() << at.x << ", " << at.y);
    // The view is moved first and asked for second, as declarations in one statement are
    // initialised in order.
    const auto moved = session.Ask(kSetView, {uint32_t(at.x), uint32_t(at.y)}), view = session.Ask(kAskView);
    EXPECT_EQ(moved[0], uint32_t(at.x));
    EXPECT_EQ(moved[1], uint32_t(at.y));
    EXPECT_EQ(view[0], uint32_t(at.x));
    EXPECT_EQ(view[1], uint32_t(at.y));
    EXPECT_EQ(ShownPart(0), (Words{uint32_t(at.x), uint32_t(at.y), uint32_t(at.x) + 100, uint32_t(at.y) + 60}));
  }
  EXPECT_EQ(session.Ask(kSetZoom, {1})[0], 1u);
}

// Wherever a mode set breaks off, the head has a desktop afterwards: the new one or the old one.
TEST_F(Escapes, KeepTheDesktopWhenAModeFails) {
  BOOL wasRefused = TRUE;
  // Refuses the k-th request of the mode set, with k growing until a mode set gets by with fewer.
  for (uint32_t k = 1; wasRefused; ++k) {
    SCOPED_TRACE(k);
    // Each round begins from the full size with no refusal in force, whatever the round before
    // left.
    ASSERT_EQ(session.Ask(kSetMode, {0, 0, 200, 120, 32, 0})[0], 1u);
    session.miniport.RefuseRequest(k);
    const BOOL done = session.Ask(kSetMode, {0, 0, 160, 120, 32, 0})[0];
    wasRefused = session.miniport.HasRefused();
    session.miniport.RefuseRequest(0);
    // The picture follows the answer and not the refusal, since a mode set may go through although
    // one of its requests was refused.
    EXPECT_EQ(session.board.Look(0).width, done ? 160 : 200);
    EXPECT_EQ(session.Ask(kAskFeature, {kFeatureRotation})[0], 1u);  // as long as the head has a desktop
  }
}

// What the board refuses isn't asked for again when the screen comes back.
TEST_F(Escapes, RefusedRotationIsForgotten) {
  constexpr uint32_t kHalfTurn = 4, kTurnedLayout = 20;
  // Only the question about the turned layout gets the answer that it isn't valid. Other questions
  // keep their replies, so the refusal hits the rotation alone.
  session.miniport.AlterReply(kRequestQueryConfig, [](host::Reply& reply) {
    if (static_cast<const QueryConfigRequest*>(reply.input)->key == kTurnedLayout)
      reinterpret_cast<QueryConfigReply*>(reply.bytes.data())->valid = 0;
  });
  EXPECT_EQ(session.Ask(kSetFeatureParameters, {kFeatureRotation, 0, 1, 0, kHalfTurn})[0], 0u);
  const DHPDEV device = session.heads[0]->Pdev();
  EXPECT_TRUE(session.driver->DrvAssertMode(device, FALSE));
  // Had the refused turn been kept, the driver would ask for it here, and the screen couldn't come
  // back.
  EXPECT_TRUE(session.driver->DrvAssertMode(device, TRUE));
}

// Utilities read and set a feature by a mask of its parameters. What can't be is not taken.
TEST_F(Escapes, SetTheParametersOfFeatures) {
  constexpr uint32_t kSet = kSetFeatureParameters;
  constexpr uint32_t kNone = kFailed;
  EXPECT_EQ(session.Ask(kAskFeatureAvailable, {8})[0], 1u);
  EXPECT_EQ(session.Ask(kAskFeatureAvailable, {7})[0], 0u);
  EXPECT_EQ(session.Ask(kAskFeatureAvailable, {kFeatureWide})[0], 1u);
  EXPECT_EQ(session.Ask(kAskFeatureAvailable, {kFeatureGrid2x2})[0], 0u);

  // The 1 after the feature makes this a test. Mask 3 covers two parameters, the first of which
  // takes four words: 10, 20, 110 and 80 are an area, and 5 is the second.
  const auto view = session.Ask(kSet, {kFeaturePartnerView, 1, 3, 10, 20, 110, 80, 5});
  EXPECT_EQ(view[0], 3u);
  EXPECT_EQ(session.Ask(kAskFeatureParameters, {kFeaturePartnerView, 3})[5], 0u);  // that was a test
  EXPECT_EQ(session.Ask(kSet, {kFeaturePartnerView, 0, 3, 10, 20, 110, 80, 5})[0], 3u);
  // Left and right are both 10, so the area is empty and refused. The area stored before it must
  // remain.
  EXPECT_EQ(session.Ask(kSet, {kFeaturePartnerView, 0, 1, 10, 20, 10, 80})[0], 0u);
  const auto stored = session.Ask(kAskFeatureParameters, {kFeaturePartnerView, 3});
  EXPECT_EQ(stored.Part(0, 6), (std::vector<uint32_t>{3, 10, 20, 110, 80, 5}));
  EXPECT_EQ(session.Ask(kAskFeatureParameters, {kFeaturePartnerView, 0})[0], 0u);
  for (auto [feature, mask] : {std::pair<uint32_t, uint32_t>{kFeatureArrangement, 11}, {kFeatureDefaultModes, 63}}) {
    EXPECT_EQ(session.Ask(kSet, {feature, 0, mask, 1, 2, 3, 4, 5, 6})[0], mask);
    const auto all = session.Ask(kAskFeatureParameters, {feature, mask});
    // For kFeatureArrangement the first value comes back as 0 although 1 was sent, while the
    // others return as they were set. The expected list is therefore not just the input.
    const std::vector<uint32_t> expected = feature == kFeatureArrangement ? std::vector<uint32_t>{mask, 0, 2, 3, 4}
                                                                   : std::vector<uint32_t>{mask, 1, 2, 3, 4, 5, 6};
    EXPECT_EQ(all.Part(0, expected.size()), expected);
  }
  // An answer tells of its own changes.
  const auto arrange = [&] { return session.Ask(kSet, {kFeatureArrangement, 0, 11, 1, 2, 3, 4}).Part(0, 5); };
  const std::vector<uint32_t> arranged = arrange();
  // Another switch comes between two equal requests. Its own second word differs, and none of it
  // may show in the answer to the next one.
  EXPECT_NE(session.Ask(kSetFeature, {kFeatureSpanning})[1], arranged[1]);
  EXPECT_EQ(arrange(), arranged);
  // A test of the same change sends nothing to the miniport. The real one after it sends a single
  // request.
  EXPECT_EQ(session.Ask(kSet, {kFeatureBoardSwitch, 1, 1, 2})[0], 1u);
  EXPECT_EQ(session.miniport.Requests(kRequest2320B0), 0u);
  EXPECT_EQ(session.Ask(kSet, {kFeatureBoardSwitch, 0, 1, 2})[0], 1u);
  EXPECT_EQ(session.miniport.Requests(kRequest2320B0), 1u);
  EXPECT_EQ(session.Ask(kSet, {kFeatureGaps, 0, 2, 9501})[0], 0u);
  EXPECT_EQ(session.Panel().Ask(kSet, {kFeatureTimings, 0, 1, 0}).result, kFailed);

  EXPECT_EQ(session.Ask(kSetOutputParameters, {kFeatureTimings, 10000, 0, 1, 1})[0], 0u);
  EXPECT_EQ(session.Ask(kAskOutputParameters, {kFeatureTimings, 0x01000000, 1})[0], 0u);
  EXPECT_EQ(session.Panel().Ask(kAskOutputParameters, {kFeatureWide, 0, 1}).result, kFailed);
  EXPECT_EQ(session.Ask(kSetOutputParameters, {kFeatureTimings, 1, 0, 1, 1})[0], 1u);
  EXPECT_EQ(session.Ask(kAskOutputParameters, {kFeatureTimings, 1, 1})[1], 1u);
  // The next configuration is refused, so the change to 0 fails. The old value of 1 must be read
  // afterwards, or the driver would claim something that the outputs don't show.
  session.miniport.RefuseRequest(1, kRequestSendConfig);
  EXPECT_EQ(session.Ask(kSetOutputParameters, {kFeatureTimings, 1, 0, 1, 0})[0], 0u);
  EXPECT_EQ(session.Ask(kAskOutputParameters, {kFeatureTimings, 1, 1})[1], 1u);

  // Four places, one to a byte, the first in the lowest.
  session.miniport.SetParameter(kParameterOutputOrder, 0x04030201);
  EXPECT_EQ(session.Ask(kAskOutputOrder)[5], 0u);  // one output has no order
  // Refused because 100 is no output. The next request names output 0 twice.
  EXPECT_EQ(session.Panel().Ask(kSetOutputOrder, {0, 100, kNone, kNone, kNone}).result, kFailed);
  EXPECT_EQ(session.Panel().Ask(kSetOutputOrder, {0, 0, 0, kNone, kNone}).result, kFailed);
  EXPECT_EQ(session.Panel().Ask(kSetOutputOrder, {0, 0, 2, kNone, kNone}).result, kFailed);  // not attached
  // The leading 1 makes this a trial, so the stored order stays as it is.
  EXPECT_EQ(session.Ask(kSetOutputOrder, {1, 1, 0, kNone, kNone})[0], 1u);
  EXPECT_EQ(session.miniport.Parameter(kParameterOutputOrder), 0x04030201u);
  // Now for real: outputs 1 and 0 change places. That exchanges the two lowest bytes, 0x0201 to
  // 0x0102, and leaves the places of the two others alone.
  EXPECT_EQ(session.Ask(kSetOutputOrder, {0, 1, 0, kNone, kNone})[0], 1u);
  EXPECT_EQ(session.miniport.Parameter(kParameterOutputOrder), 0x04030102u);

  EXPECT_EQ(session.Ask(kAskOutputParameters, {kFeaturePreferredMode, 0, 2})[14], 200u);  // a list of modes
}

TEST(DesktopOfThePartner, IsSwitchedAlone) {
  Session session;
  ASSERT_TRUE(session.Load());
  for (uint32_t head : {0, 1})
    ASSERT_TRUE(session.EnableHead(head, host::Mode(640, 480, 32)) && session.heads[head]->EnableSurface());
  EXPECT_EQ(session.Ask(kAskFeature, {kFeaturePartnerDesktop})[0], 1u);
  // The request names no state, and the feature, which was on with two heads, is off afterwards.
  EXPECT_EQ(session.Ask(kSetFeature, {kFeaturePartnerDesktop})[0], 1u);
  EXPECT_EQ(session.Ask(kAskFeature, {kFeaturePartnerDesktop})[0], 0u);
  EXPECT_EQ(session.Ask(kAskFeature, {kFeatureRotation})[0], 1u);  // as long as the head has a desktop
}

// Wherever a switch breaks off, the outputs show what they did, and every question has its old answer; or the switch
// went through all the same.
class RefusedSwitches : public testing::TestWithParam<uint32_t> {
 protected:
  // kFeatures is an exclusive bound, so AskAll goes through features 1 to 28. kWords is how much
  // of a switch's reply is compared.
  static constexpr uint32_t kFeatures = 29, kOutputs = 4, kWords = 24;
  using Answer = std::vector<uint32_t>;

  // The colour depends on the head and the small rectangle lies off the middle, so exchanged or
  // shifted pictures differ in their pixels.
  void Show(uint32_t head, uint32_t width, uint32_t height) {
    session->DisableHead(head);
    ASSERT_TRUE(session->EnableHead(head, host::Mode(width, height, 32)) && session->heads[head]->EnableSurface());
    host::Brush brush(0x102030 * (head + 1)), other(0x908070);
    host::Canvas canvas(*session->heads[head]->Surface());
    ASSERT_TRUE(canvas.Fill({0, 0, LONG(width), LONG(height)}, brush) && canvas.Fill({20, 10, 50, 30}, other));
  }
  // Replaces the session by a new one. With isOn the feature is already on and shown, so that the
  // switch under test is the one that turns it off.
  void Start(uint32_t feature, bool isOn) {
    host::BoardProfile profile = host::PlainProfile(GetParam());
    profile.miniport.outputs = 4;
    profile.miniport.modes = {{64, 40, 60}, {48, 36, 60}};
    profile.board.localBytes = profile.board.secondBytes = 32u << 20;
    session.emplace(profile);
    ASSERT_TRUE(session->Load());
    for (uint32_t head = 0; head < GetParam(); ++head) Show(head, 64, 40);
    if (!isOn) return;
    const auto reply = session->Panel().Ask(kSetFeature, {feature, 1});
    // An answer without a size asks for no mode set, and the heads keep the one they have.
    if (reply[0] && reply[2]) Show(0, reply[2], reply[3]);
  }
  // The pictures of the outputs come last. The comparison relies on this when it takes the last
  // kOutputs answers for pictures.
  std::vector<Answer> AskAll() {
    host::ControlPanel panel = session->Panel();
    std::vector<Answer> all = {panel.Ask(kAskView).words, panel.Ask(kAskZoom).words};
    for (uint32_t feature = 1; feature < kFeatures; ++feature) {
      all.push_back(panel.Ask(kAskFeature, {feature}).words);
      // The mask has all bits set, so the answer covers whatever parameters the feature has.
      all.push_back(panel.Ask(kAskFeatureParameters, {feature, kFailed}).words);
    }
    for (uint32_t output = 0; output < kOutputs; ++output) all.push_back(session->board.Look(output).pixels);
    return all;
  }

  std::optional<Session> session;
};

// STEP=1 refuses every request in its turn.
TEST_P(RefusedSwitches, LeaveNothingBehind) {
  const uint32_t step = Given("STEP", 7);
  for (const uint32_t feature : {1, 3, 5, 8, 12, 16, 19, 22}) {
    for (const bool isOn : {false, true}) {
      Start(feature, isOn);
      const std::vector<Answer> before = AskAll();
      // An undisturbed switch supplies the answers to expect when a disturbed one goes through all
      // the same. Start then puts the old state back.
      const auto done = session->Panel().Ask(kSetFeature, {feature, !isOn});
      const std::vector<Answer> after = AskAll();
      Start(feature, isOn);
      bool wasRefused = true;
      // The first refusal depends on the feature, so the features don't all try the same requests:
      // with a step of 7, feature 3 refuses 4, 11, 18 and so on, and feature 5 refuses 6, 13, 20.
      // A step of 1 starts at 1 and leaves none out.
      for (uint32_t k = 1 + feature % step; wasRefused; k += step) {
        SCOPED_TRACE(testing::Message() << "feature " << feature << (isOn ? " off" : " on") << ", request " << k);
        session->miniport.RefuseRequest(k);
        const auto reply = session->Panel().Ask(kSetFeature, {feature, !isOn});
        // Once k lies beyond the last request, nothing is refused, the switch runs undisturbed and
        // the loop ends after this round.
        wasRefused = session->miniport.HasRefused();
        session->miniport.RefuseRequest(0);
        const bool isDone = reply[0];
        const std::vector<Answer> now = AskAll(), &expected = isDone ? after : before;
        // How the mode has to be set is another matter.
        for (uint32_t i = 2; isDone && i < kWords; ++i) EXPECT_EQ(reply[i], done[i]) << "word " << i;
        for (size_t i = 0; i < now.size(); ++i) {
          // An output may lose its gamma ramp on the way, and colour bars may come in another mode.
          const bool isPicture = isDone && i + kOutputs >= now.size();
          // After a failed switch the pictures must be the same to the pixel. After one that went
          // through, the size is enough, and for colour bars whether the output shows anything.
          const bool isSame = !isPicture                      ? now[i] == expected[i]
                              : feature == kFeatureColourBars ? now[i].empty() == expected[i].empty()
                                                              : now[i].size() == expected[i].size();
          EXPECT_TRUE(isSame) << "answer " << i << (isDone ? ", done" : ", not done");
        }
        // After a clean failure the next round goes on with the same session, so anything left
        // behind would add up and show later. A new start is needed only when the state has
        // changed or a check has failed.
        if (isDone || HasFailure()) Start(feature, isOn);
      }
    }
  }
}
// Each switch runs with a single head, and with a second one whose desktop can be affected.
INSTANTIATE_TEST_SUITE_P(Heads, RefusedSwitches, testing::Values(1u, 2u));

// Each output shows its part of one picture; after the feature is switched off, all is as before.
TEST(DesktopsOverOutputs, AreSwitchedByUtilities) {
  struct Case { uint32_t feature, columns, rows; };
  for (const Case& test :
       {Case{kFeatureWide, 2, 1}, {kFeatureGrid3x1, 3, 1}, {kFeatureGrid2x2, 2, 2}, {kFeatureGrid4x1, 4, 1}}) {
    SCOPED_TRACE(test.feature);
    constexpr uint32_t kWidth = 200, kHeight = 120;
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.outputs = 4;
    profile.miniport.modes = {{kWidth, kHeight, 60}, {kWidth, 3 * kHeight, 60}, {kWidth, 4 * kHeight, 60}};
    profile.miniport.parameters = {{kParameterSideBySide, 1}};
    Session session(profile);
    ASSERT_TRUE(session.Load());
    auto show = [&](uint32_t width, uint32_t height) {
      session.DisableHead(0);
      return session.EnableHead(0, host::Mode(width, height, 32)) && session.heads[0]->EnableSurface();
    };
    // Switches the feature, checks that the news repeats the reply's flags and size, and then sets
    // the mode that the reply names.
    auto change = [&](uint32_t enable) {
      const auto reply = session.Ask(kSetFeature, {test.feature, enable, 0});
      EXPECT_EQ(reply[0], 1u);
      // Whoever asks next is told, once.
      EXPECT_EQ(session.Ask(kAskChange).Part(0, 4), (std::vector<uint32_t>{1, reply[1], reply[2], reply[3]}));
      EXPECT_EQ(session.Ask(kAskChange).Part(0, 4), (std::vector<uint32_t>{1, 0, 0, 0}));
      return show(reply[2], reply[3]);
    };
    // Fills the desktop with a picture and compares each output with its part. An output outside
    // the arrangement must be off, with a width of 0.
    auto expectShown = [&](uint32_t columns, uint32_t rows) {
      const SIZEL size = session.heads[0]->Surface()->sizlBitmap;
      ASSERT_EQ(size.cx, LONG(columns * kWidth));
      ASSERT_EQ(size.cy, LONG(rows * kHeight));
      host::Bitmap picture(*session.heads[0], size.cx, size.cy, host::Keeper::Engine);
      // The product wraps at 32 bits, and its top byte jumps from one byte to the next, so a part
      // that is shifted doesn't look like the right one.
      for (ULONG i = 0; i < picture->cjBits; ++i) picture.Bytes()[i] = static_cast<uint8_t>(i * 2654435761u >> 24);
      host::Canvas(*session.heads[0]->Surface()).Copy({0, 0, size.cx, size.cy}, picture, {0, 0});
      for (uint32_t output = 0; output < 4; ++output) {
        const host::Picture shown = session.board.Look(output);
        const bool isUsed = output < columns * rows;
        ASSERT_EQ(shown.width, isUsed ? kWidth : 0) << output;
        // Outputs are counted row by row. On a grid of 2 by 2, output 3 has column 3 % 2 = 1 and
        // row 3 / 2 = 1, so its part begins at 200, 120.
        const uint32_t left = output % columns * kWidth, top = output / columns * kHeight;
        for (uint32_t i = 0; isUsed && i < kWidth * kHeight; ++i) {
          const uint32_t x = i % kWidth, y = i / kWidth, pixel = picture.Pixel(left + x, top + y);
          const uint32_t deep = shown.At(x, y);
          // The board shows ten bits per channel. Shifting by 22, 12 and 2 drops the two lowest of
          // each and leaves the eight bits of the picture.
          ASSERT_EQ((deep >> 22 & 0xFF) << 16 | (deep >> 12 & 0xFF) << 8 | (deep >> 2 & 0xFF), pixel & 0xFFFFFF)
              << output << ": " << x << ", " << y;
        }
      }
    };
    ASSERT_TRUE(show(kWidth, kHeight));
    expectShown(1, 1);
    ASSERT_TRUE(change(1));
    expectShown(test.columns, test.rows);
    ASSERT_TRUE(change(0));
    expectShown(1, 1);
    // Unloaded by hand, so that LeftBehind can be asked while the session still exists.
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}
