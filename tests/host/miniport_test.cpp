/*
 * Plays the part of a display driver towards the miniport, and checks its replies, the state they
 * share and the registers of the board beneath. Requests go through the device's Control function.
 * Flips take a longer way: an entry in the flip queue, a fence request, then a notify packet in a
 * ring that the board reads, after which the miniport's interrupt work puts the new address into
 * the pipe's registers. The board moves when a test runs it, blanks it or waits, so a test decides
 * what happens between two flips. Queue entries have to be in place before the ring's end reaches
 * the board.
 */
#include "host/miniport/miniport.h"
#include "tests/random.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <random>
#include <set>

namespace host {
namespace {

uint32_t AddressOf(const void* memory) { return reinterpret_cast<uintptr_t>(memory); }

// The order of the fields matters: the miniport is built on the board and must go before it, and
// the shared state is taken from the miniport.
struct Rig {
  explicit Rig(const BoardProfile& profile = PlainProfile(2))
      : board(profile.board), miniport(board, profile.miniport) {}

  // True stands for a status of 0; any other status counts as refused.
  bool Ask(uint32_t code, const void* in, uint32_t inBytes, void* out, uint32_t outBytes, uint32_t head = 0) {
    auto* device = static_cast<DEVICE_OBJECT*>(miniport.Device(head));
    return device->Control(device, code, const_cast<void*>(in), inBytes, out, outBytes, nullptr) == 0;
  }
  template <class Out, class In>
  Out Ask(uint32_t code, const In& in, uint32_t head = 0) {
    // Zeroed first, so what the miniport leaves unwritten reads as 0. A refusal fails the test but
    // still returns this, and the test goes on.
    Out out = {};
    EXPECT_TRUE(Ask(code, &in, sizeof in, &out, sizeof out, head)) << std::hex << code;
    return out;
  }

  Board board;
  Miniport miniport;
  MiniportShared& shared = miniport.Shared();
};

// ---- Requests ------------------------------------------------------------------------------------------------------

// Buffers lie at the end of their memory, so that a byte too many is found.
TEST(Miniport, AnswersEveryRequestOfTheRightSize) {
  Rig rig;
  // These need more than zeros, or are refused by a board of this kind.
  const std::set<uint32_t> refused = {IOCTL_VIDEO_UNMAP_VIDEO_MEMORY,
                                      IOCTL_VIDEO_FREE_PUBLIC_ACCESS_RANGES,
                                      IOCTL_VIDEO_UNSHARE_VIDEO_MEMORY,
                                      kRequestAttach,
                                      kRequestDetach,
                                      kRequestAllocSysPages,
                                      kRequestFreeSysPages,
                                      kRequestUnmapAperturePages,
                                      kRequestUnmapNonLocalRange,
                                      kRequestMapAperturePages,
                                      kRequestMapNonLocalRange,
                                      kRequestFreeMemory,
                                      kRequestAllocHeapPages,
                                      kRequestFreeHeapPages,
                                      kRequestModeOverride};
  // Zeros make no sense here, and stop the program.
  const std::set<uint32_t> checked = {IOCTL_VIDEO_SET_COLOR_LUT_DATA, kRequestApplyConfig, kRequestApplyConfigEx,
                                      kRequestValidateConfig, kRequestResolveConfigMode, kRequestWriteConfigA,
                                      kRequestWriteConfigB, kRequestSendConfig, kRequestSetGammaRamp};
  for (const RequestShape& shape : kRequestShapes) {
    SCOPED_TRACE(testing::Message() << std::hex << shape.code);
    // Requests without a fixed size get 16 bytes in and 65536 out, which has to be enough for each
    // of them.
    const uint32_t inBytes = shape.inputBytes == kAnySize ? 16 : shape.inputBytes;
    const uint32_t outBytes = shape.outputBytes == kAnySize ? 65536 : shape.outputBytes;
    auto ask = [&](uint32_t in, uint32_t out) {
      std::unique_ptr<uint8_t[]> input(new uint8_t[in]()), output(new uint8_t[out]());
      return rig.Ask(shape.code, in ? input.get() : nullptr, in, out ? output.get() : nullptr, out);
    };
    // The requests in checked skip this call but not the wrong sizes below, so the miniport must
    // look at sizes before it looks at contents.
    if (!checked.contains(shape.code)) {
      EXPECT_EQ(ask(inBytes, outBytes), !refused.contains(shape.code));
    }
    // Wrong by one byte, each way that the request has.
    const int32_t in = shape.inputBytes != kAnySize, out = shape.outputBytes != kAnySize;
    // A size that may be anything gives an error of 0 and is skipped, and a size of 0 isn't made
    // smaller. A request with 4 bytes in and any size out is thus tried with 5 and 3 bytes in.
    for (auto [inError, outError] : {std::pair{in, 0}, {inBytes ? -in : 0, 0}, {0, out}, {0, outBytes ? -out : 0}}) {
      if (inError || outError) {
        EXPECT_FALSE(ask(inBytes + inError, outBytes + outError)) << inError << " " << outError;
      }
    }
  }
  uint32_t word = 0;
  // An unknown code ends the program instead of returning a failure; the death test runs it in a
  // process of its own.
  EXPECT_DEATH(rig.Ask(0x23FFFC, &word, 4, &word, 4), "request 0x23FFFC: there is no such request");
}

TEST(Miniport, KeepsValuesByTheirWholeKey) {
  Rig rig;
  ValueWriteRequest write = {"3D.Something", 2, 5, {7}, 1};
  rig.Ask<uint32_t>(kRequestWriteValue, write);
  // Asks with room for 4 bytes, while 1 was written; the reply has to name the stored count.
  ValueReadRequest read = {"3D.Something", 2, 5, 4};
  auto reply = rig.Ask<ValueReadReply>(kRequestReadValue, read);
  EXPECT_EQ(reply.status, 0u);
  EXPECT_EQ(reply.bytes, 1u);
  EXPECT_EQ(reply.data[0], 7);

  // Each copy differs from the stored key in one place, so finding any of them would mean that
  // this part isn't compared.
  ValueReadRequest others[3] = {read, read, read};
  others[0].selector1 = 1;
  others[1].selector2 = 6;
  others[2].key[100] = 'x';  // a second name behind the first one's end
  for (const ValueReadRequest& other : others) EXPECT_NE(rig.Ask<ValueReadReply>(kRequestReadValue, other).status, 0u);
}

// What a utility has set is what the next one finds.
TEST(Miniport, RemembersWhatUtilitiesSay) {
  Rig rig;
  const auto information = [&](uint32_t output) { return rig.Ask<OutputInformation>(kRequestHeadInfo, output); };
  EXPECT_EQ(information(1).timing2[0], 1920u);
  EXPECT_EQ(rig.Ask<uint32_t>(kRequestPreferredTiming, std::array<uint32_t, 4>{1, 800, 600, 60}), 1u);
  EXPECT_EQ(information(1).preferredHeight, 600u);
  EXPECT_EQ(information(0).preferredHeight, 0u);
  EXPECT_EQ(information(2).hasMonitorData, 0u);  // nothing is attached
  // A number far out of range still has to be answered, with no monitor, since Ask expects
  // success.
  EXPECT_EQ(information(0xFFFFFFFF).hasMonitorData, 0u);

  rig.Ask<uint32_t>(kRequestSetPreferredMode, std::array<uint32_t, 5>{1, 1024, 768, 75, 9});
  EXPECT_EQ(rig.Ask<PreferredModeReply>(kRequestPreferredMode, 1u).mode.id, 9u);
  // The size of the input is that of its type, so the cast makes this a request of one byte. The
  // mode set for head 1 must come first in that head's list.
  const auto list = rig.Ask<ModeListReply>(kRequestReadModeList, uint8_t(0), 1);
  EXPECT_EQ(list.entries[0].mode.refresh, 75u);
  EXPECT_EQ(list.count, 9u);

  const auto flags = [&](uint32_t selector) {
    return rig.Ask<OutputFlagsReply>(kRequestOutputFlags, selector).words[0];
  };
  EXPECT_EQ(flags(1), 0u);
  rig.Ask<uint32_t>(kRequestSetOutputBlock, OutputProperties{5, {0, 0, 7}, 1 << 3});
  rig.Ask<uint32_t>(kRequestSetOutputBlock, OutputProperties{7, {}, 1});
  // The second block must not disturb the first: selector 1 still gives 8 while selector 2 gives
  // 2.
  EXPECT_EQ(flags(1), 1u << 3);
  EXPECT_EQ(flags(2), 2u);

  std::array<uint32_t, 52> offered = {1024, 768, 32};
  // Counting words show where each one ends up: the timing begins at word 35, so its word 15 is
  // offered[50], which holds 75, and its word 1 is 61.
  std::iota(offered.begin() + 35, offered.begin() + 51, 60);
  OfferTimingRequest mode = {{1024, 768, 32}, 0, {}};
  EXPECT_EQ(rig.Ask<OfferTimingReply>(kRequestOutputTiming, mode).flags, 13u);
  rig.Ask<uint32_t>(kRequestOutputTimingApply, offered);
  const auto timing = rig.Ask<OfferTimingReply>(kRequestOutputTiming, mode);
  EXPECT_EQ(timing.flags, 14u);
  EXPECT_EQ(timing.timing.words[15], 75u);
  ApplyTimingRequest applied = {};
  applied.timing = timing.timing;
  rig.Ask<uint32_t>(kRequestCustomTimingApply, applied);
  QueryTimingRequest query = {};
  // The applied timing is found under 60 only; asking for 75 succeeds too, but returns zeros.
  for (uint32_t refresh : {60, 75}) {
    query.refresh = refresh;
    EXPECT_EQ(rig.Ask<TimingReply>(kRequestCustomTimingQuery, query).timing.words[1], refresh == 60 ? 61u : 0u);
  }

  // Entries of six words begin at word 1, so the second starts at word 7 with 800. No count is
  // stored: the third entry is all zeros and must be reported as not valid.
  std::array<uint32_t, 193> table = {0, 640, 480, 60, 4, 5, 6, 800, 600, 75};
  rig.Ask<uint32_t>(kRequestUtilityTable, table);
  for (uint32_t i = 0; i < 3; ++i) {
    const auto entry = rig.Ask<ListedTimingReply>(kRequestConfigKeyQuery, ListedTimingRequest{7, i});
    EXPECT_EQ((std::array{entry.valid, entry.words[2]}), (std::array{uint32_t(i < 2), i == 2 ? 0u : 60 + 15 * i}));
  }
}

TEST(Miniport, TellsWhatIsLeftBehind) {
  Rig rig;
  // Counts the lines of the report, one for each thing not given back and one for each complaint.
  auto lines = [&] {
    std::string text = rig.miniport.LeftBehind();
    return std::count(text.begin(), text.end(), '\n');
  };
  rig.Ask<AttachReply>(kRequestAttach, AttachRequest{0, kAdapterBytes, {}});
  auto frame = rig.Ask<VIDEO_MEMORY_INFORMATION>(IOCTL_VIDEO_MAP_VIDEO_MEMORY, VIDEO_MEMORY{});
  auto pages = rig.Ask<SysPageBlock>(kRequestAllocSysPages, SysPageBlock{nullptr, 0, 0, 0, 8192, 34});
  uint32_t memory = rig.Ask<uint32_t>(kRequestAllocMemory, 100u);
  EXPECT_EQ(lines(), 4);

  SysPageBlock back = {pages.address, 0, 0, 0, 0, 1};  // the wrong type
  // The refusal itself adds a line and leaves the pages allocated. Hence 4 + 1 - 3 = 2 lines at
  // the end, after three things are given back.
  EXPECT_FALSE(rig.Ask(kRequestFreeSysPages, &back, sizeof back, &back, sizeof back));
  back = {pages.address, 0, 0, 0, 0, 34};
  rig.Ask<SysPageBlock>(kRequestFreeSysPages, back);
  EXPECT_TRUE(rig.Ask(kRequestFreeMemory, &memory, 4, nullptr, 0));
  EXPECT_TRUE(rig.Ask(IOCTL_VIDEO_UNMAP_VIDEO_MEMORY, &frame.FrameBufferBase, 4, nullptr, 0));
  EXPECT_EQ(lines(), 2);  // the attach, and the complaint
}

// ---- Interrupts ----------------------------------------------------------------------------------------------------

// Writes flips and their notify packets as a driver does.
struct FlipRig : Rig {
  explicit FlipRig(const BoardProfile& profile = PlainProfile()) : Rig(profile), ring(4096) {
    board.Store(kMmioStatusAddress, shared.statusWriteBack);
    board.Store(kMmioRingPosition, AddressOf(ring.data()));
    flips.acceptMask = 1;
    // Flip looks for a request marked free, so all must be marked before the first one.
    for (FlipRequest& request : shared.flipRequests) request.flags = kFenceRequestFree;
    FlipUnitsRequest units = {{1, 0, 0, 0}, 0, 0};
    EXPECT_TRUE(Ask(kRequestFlipUnits, &units, sizeof units, nullptr, 0));
  }

  // Shows `address` when the engine has come to it.
  void Flip(uint32_t address) {
    flips.bufferCounter = (flips.bufferCounter + 1) % 4;
    flips.entries[flips.writeIndex] = {flips.bufferCounter, address, 0, kFlipQueued};
    flips.writeIndex = (flips.writeIndex + 1) % 16;
    ++flips.count;

    // Serials go in steps of 8 because the packet puts flags into their low bits. 0 is left out:
    // after 0xFFFFFFF8 comes 8.
    shared.fenceSerial += 8;
    if (!shared.fenceSerial) shared.fenceSerial = 8;
    const uint32_t serial = shared.fenceSerial;
    // Expects a free request to exist. The miniport frees one when its flip is carried out, so
    // tests must let the board run now and then.
    auto* request = std::find_if(shared.flipRequests, std::end(shared.flipRequests),
                                 [](const FlipRequest& each) { return each.flags == kFenceRequestFree; });
    *request = {serial, 0, kFenceRequestFlip, 0, 1, 0};
    CFenceRequestQueue& queue = shared.fenceRequests;
    // The entry is filled before the count goes up, as the count is what makes it visible to the
    // miniport.
    queue.entries[queue.writeIndex] = {serial, request};
    queue.writeIndex = (queue.writeIndex + 1) % 64;
    shared.increment(&queue.count);
    // Ten words for each flip. The ring never wraps here, so one rig has room for 409 flips.
    for (uint32_t word : {0xDDC0AFDDu, 0u, serial | 4, 0x306u, 0u, 0x26DDC0AFu, serial | 1, 0u, 0u, 2u}) {
      ring[written++] = word;
    }
    Kick(1);
  }
  // Moves the ring's end in the shared state, but tells the board only if no notification was
  // pending before. The first flip makes 1 <= 1 and is sent; a second makes 2 > 1 and is held back
  // until the miniport's interrupt, or a driver, sends it on.
  void Kick(uint32_t notifications) {
    for (uint32_t i = 0; i < notifications; ++i) shared.increment(&shared.pendingNotifications);
    shared.ringEnd = AddressOf(&ring[written]) | kMemoryBus;
    if (shared.pendingNotifications <= notifications) board.Store(kMmioRingEnd, shared.ringEnd);
  }
  // Reads the start address of the buffer that the pipe's control register selects, which a flip
  // may change before a frame shows it.
  uint32_t Shown() {
    return board.Load(PipeStartAddress(0, (board.Load(PipeControl(0)) & kPipeBuffer) >> kPipeBufferShift));
  }
  bool IsIdle() { return !shared.pendingNotifications && !shared.fenceRequests.count && !flips.count; }

  FlipQueueState& flips = shared.flipQueues[0];
  std::vector<uint32_t> ring;
  uint32_t written = 0;
};

TEST(MiniportInterrupts, CarryOutFlipsAndSendHeldBackKicks) {
  // The second start makes the serials wrap within the three flips: 0xFFFFFFF8, 8, 16.
  for (uint32_t start : {0u, 0xFFFFFFF0u}) {
    for (uint32_t processors : {1u, 2u}) {
      SCOPED_TRACE(testing::Message() << start << " " << processors);
      BoardProfile profile = PlainProfile();
      profile.miniport.fenceSerial = start;
      FlipRig rig(profile);
      rig.shared.multiprocessor = processors > 1;
      for (uint32_t i = 1; i <= 3; ++i) rig.Flip(0x1000 * i);
      // Flips two and three were held back, so the board knows just the end of the first. The
      // single Run below gets to the third because the interrupts send the rest.
      EXPECT_NE(rig.board.Load(kMmioRingEnd), rig.shared.ringEnd);
      EXPECT_EQ(rig.Shown(), 0u);
      rig.board.Run();
      EXPECT_EQ(rig.Shown(), 0x3000u);
      EXPECT_TRUE(rig.IsIdle());
      EXPECT_EQ(rig.board.Load(kMmioRingEnd), rig.shared.ringEnd);
      EXPECT_EQ(rig.shared.gateWord, 0u);
      for (const FlipRequest& request : rig.shared.flipRequests) EXPECT_EQ(request.flags, kFenceRequestFree);
    }
  }
}

TEST(MiniportInterrupts, LeaveTheKickToADriverAtTheGate) {
  FlipRig rig;
  rig.shared.multiprocessor = 1;
  rig.Flip(0x1000);
  rig.Flip(0x2000);
  // Takes the gate as a driver does before it touches the ring; 0 says that nobody held it.
  EXPECT_EQ(rig.shared.exchange(&rig.shared.gateWord, 1), 0);
  rig.board.Run();
  EXPECT_EQ(rig.Shown(), 0x1000u);
  // The first flip is carried out, yet its notification stays counted: with the gate taken, the
  // miniport leaves both the count and the kick to the holder.
  EXPECT_EQ(rig.shared.pendingNotifications, 2u);

  // The 2 was left in the gate by the miniport. It tells the holder to do what the interrupt could
  // not: lower the count, then send the ring's end.
  EXPECT_EQ(rig.shared.exchange(&rig.shared.gateWord, 0), 2);
  --rig.shared.pendingNotifications;
  rig.board.Store(kMmioRingEnd, rig.shared.ringEnd);
  rig.board.Run();
  EXPECT_EQ(rig.Shown(), 0x2000u);
  EXPECT_TRUE(rig.IsIdle());
}

TEST(MiniportInterrupts, ShowArmedFlipsAtTheirBlank) {
  FlipRig rig;
  FlipInterruptRequest on = {1, 0, 0};
  ASSERT_TRUE(rig.Ask(kRequestQueueInterrupt, &on, sizeof on, nullptr, 0));
  // Both pipes run, so that a blank of the other head can happen and be seen not to count.
  for (uint32_t pipe : {0, 1}) {
    rig.board.Display().SetMode(pipe, {640, 1000});
    rig.board.Store(PipeControl(pipe), kPipeEnable);
  }
  rig.flips.armed = 1;
  rig.flips.interval = 2;
  rig.Flip(0x1000);
  rig.Flip(0x2000);
  rig.board.Run();
  std::vector<uint32_t> shown;
  for (uint32_t i = 0; i < 4; ++i) {
    rig.board.Blank(1);  // another head's
    rig.board.Blank(0);
    shown.push_back(rig.Shown());
  }
  // With an interval of 2 each flip waits for two blanks of head 0: the first shows at the second
  // blank, the next at the fourth. Counting the other head's blanks would show both sooner.
  EXPECT_EQ(shown, (std::vector<uint32_t>{0, 0x1000, 0x1000, 0x2000}));
  EXPECT_TRUE(rig.IsIdle());

  // A flip that doesn't wait overtakes one that does.
  rig.Flip(0x3000);
  // The queue entry doesn't say whether a flip is armed, so the miniport has to take up 0x3000
  // before armed is cleared for the next one.
  rig.board.Run();
  rig.flips.armed = 0;
  rig.Flip(0x4000);
  rig.board.Run();
  EXPECT_EQ(rig.Shown(), 0x4000u);
  EXPECT_TRUE(rig.IsIdle());
}

TEST(MiniportInterrupts, BringEveryFrameToTheScreen) {
  FlipRig rig;
  FlipInterruptRequest on = {1, 0, 0};
  ASSERT_TRUE(rig.Ask(kRequestQueueInterrupt, &on, sizeof on, nullptr, 0));
  rig.board.Display().SetMode(0, {640, 100});
  rig.board.Store(PipeControl(0), kPipeEnable);
  rig.flips.armed = rig.flips.interval = 1;
  std::vector<uint32_t> shown = {0}, expected = {0};
  // Notes the address of the buffer on the screen whenever it changes. The addresses all differ,
  // so a frame lost, repeated later or out of order makes the lists unequal.
  rig.board.OnFrame([&](uint32_t) {
    const uint32_t buffer = (rig.board.Load(PipeControl(0)) & kPipeShown) >> kPipeShownShift;
    const uint32_t address = rig.board.Load(PipeStartAddress(0, buffer));
    if (address != shown.back()) shown.push_back(address);
  });
  std::minstd_rand random(1 + Given("SEED"));
  // Flips, blanks and waiting come in random order, with at most two flips not yet seen on the
  // screen. The loop ends only after 199 changes, so a flip that never shows would keep it going.
  while (shown.size() < 200) {
    // A buffer is free again when the one behind it is on the screen.
    if (expected.size() < shown.size() + 2 && random() % 2) {
      // The size is read before the push, so the first flip gets 0x1000, the second 0x2000.
      expected.push_back(0x1000 * expected.size());
      rig.Flip(expected.back());
    } else if (random() % 2) {
      rig.board.Blank(0);
    } else {
      rig.board.Wait();
    }
  }
  // Flips still under way when the loop ends have not been shown and are left out of the
  // comparison.
  expected.resize(shown.size());
  EXPECT_EQ(shown, expected);
}

}  // namespace
}  // namespace host
