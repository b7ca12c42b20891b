// Flips on their way to the pipes, and the pipes' words.
#include "driver/display/flip_queue.h"

#include <array>

#include "driver/chip/registers.h"
#include "tests/session/session.h"

namespace {

// A pipe that shows what it is told at the next blank.
struct Pipe final : CCrtc {
  explicit Pipe(CAdapter* adapter) : CCrtc(adapter) {}
  uint32_t ReadControl() const override { return control; }
  void WriteControl(uint32_t word) override { control = word; }
  // The low byte of this pipe's control word is the buffer, 0x100 the immediate flag and 0x200 the
  // paired flag.
  void SetBufferField(uint32_t* word, uint32_t buffer) const override { *word = (*word & ~0xFFu) | buffer; }
  void SetImmediateField(uint32_t* word, BOOL isOn) const override { *word = (*word & ~0x100u) | (isOn ? 0x100 : 0); }
  void SetPairedField(uint32_t* word, BOOL isOn) const override { *word = (*word & ~0x200u) | (isOn ? 0x200 : 0); }
  BOOL IsEnabled() const override { return isEnabled; }
  // Until Blank() copies the requested buffer to shown the two differ, and that difference is what
  // makes a flip pending.
  PipeBuffers GetBufferState() const override { return {shown, control & 0xFF}; }
  uint32_t RequestedBuffers() const override { return 1u << (control & 0xFF); }
  void WriteStartAddress(uint32_t buffer, uint32_t address) override { addresses[buffer] = address; }
  uint32_t ReadStartAddress(uint32_t buffer) const override { return addresses[buffer]; }
  uint32_t ReadSurfaceReg() const override { return 0; }
  void WriteSurfaceReg(uint32_t) override {}
  void WaitVblank() const override {}
  void Blank() { shown = control & 0xFF; }

  uint32_t control = 0, shown = 0;
  // The first address has low bits set, so 0x1000 matches it only if the comparison leaves them
  // out.
  std::array<uint32_t, kPipeBuffers> addresses = {0x1003, 0, 0, 0};
  BOOL isEnabled = FALSE;
};

// Each test gets an empty queue whose crtc is the test pipe and not one of the adapter's own. The
// pipe and the queue are optionals because both need the adapter, which is known only once SetUp
// has loaded the session.
class QueuedFlips : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(session.Load() && session.EnableHead(0) && session.heads[0]->EnableSurface());
    adapter = session.Pdev()->adapter;
    pipe.emplace(adapter);
    queue.emplace(&state, adapter);
    queue->crtc = &*pipe;
  }
  // Enqueues a flip and lets the queue process it at once, so a flip with nothing to wait for has
  // reached the pipe on return. The result is that of the enqueue alone.
  FlipQueued Flip(uint32_t address, uint32_t interval = 0, BOOL isImmediate = FALSE, uint32_t mask = kFlipDesktop) {
    const FlipQueued result = FlipQueueEnqueue(&*queue, address, mask, interval, isImmediate);
    FlipQueueProcess(&*queue, mask);
    return result;
  }

  Session session;
  CAdapter* adapter = nullptr;
  FlipQueueState state = {};
  std::optional<Pipe> pipe;
  std::optional<CFlipQueue> queue;
};

}  // namespace

TEST_F(QueuedFlips, ShowsOneBufferAfterTheOther) {
  EXPECT_TRUE(FlipQueueIsLast(&*queue, 0x1000));  // what the pipe shows
  EXPECT_FALSE(FlipQueueIsLast(&*queue, 0x2000));
  EXPECT_EQ(Flip(0x2000, 0, FALSE, kFlipSecondOutput), FlipQueued::Masked);
  // Nine flips go round the four buffers: flip 4 takes buffer 0 and flip 9 buffer 1. Flip 5 sets
  // the immediate flag, which gives 0x101, and flip 6 must clear it again, which gives 2.
  for (uint32_t i = 1; i <= 9; ++i) {
    const uint32_t address = 0x2000 * i;
    EXPECT_EQ(Flip(address, 0, i == 5), FlipQueued::Yes);
    EXPECT_EQ(pipe->control, i % 4 + (i == 5 ? 0x100 : 0));
    EXPECT_EQ(pipe->addresses[i % 4], address);
    EXPECT_EQ(state.count, 0u);
    EXPECT_TRUE(FlipQueueIsPending(&*queue, kFlipDesktop));
    EXPECT_FALSE(FlipQueueIsPending(&*queue, kFlipSecondOutput));
    pipe->Blank();
    EXPECT_FALSE(FlipQueueIsPending(&*queue, kFlipDesktop));
    EXPECT_TRUE(FlipQueueIsLast(&*queue, address + 4));  // with another parity
    EXPECT_FALSE(FlipQueueIsLast(&*queue, address - 0x2000));
    EXPECT_TRUE(FlipQueueIsLastOrBefore(&*queue, address));
    EXPECT_TRUE(FlipQueueIsLastOrBefore(&*queue, i == 1 ? 0x1000 : address - 0x2000));
    EXPECT_FALSE(FlipQueueIsLastOrBefore(&*queue, address + 0x2000));
  }
}

TEST_F(QueuedFlips, LeavesWhatWaitsToTheMiniport) {
  constexpr uint32_t kEntries = std::size(FlipQueueState{}.entries);
  for (const uint32_t wrong : {0u, kEntries + 1}) EXPECT_FALSE(FlipQueueSetDepth(&*queue, wrong));
  EXPECT_TRUE(FlipQueueSetDepth(&*queue, kEntries));
  EXPECT_TRUE(FlipQueueSetDepth(&*queue, 3));
  // The interval makes the flip wait in the queue, so the pipe's control word stays 0 until the
  // drain below.
  EXPECT_EQ(Flip(0x2000, 2), FlipQueued::Yes);
  EXPECT_TRUE(state.armed);
  EXPECT_EQ(state.interval, 2u);
  EXPECT_EQ(Flip(0x4000, 2), FlipQueued::Yes);
  state.blanks = state.counterB = 1;
  EXPECT_EQ(Flip(0x6000, 2), FlipQueued::Yes);
  EXPECT_EQ(state.blanks + state.counterB, 2u);  // the same count goes on
  // The depth of 3 is used up, so even a flip without an interval is refused.
  EXPECT_EQ(Flip(0x8000), FlipQueued::Full);
  EXPECT_EQ(state.count, 3u);
  EXPECT_EQ(pipe->control, 0u);
  EXPECT_TRUE(FlipQueueAwaitsBlank(&*queue));
  EXPECT_TRUE(FlipQueueIsPending(&*queue, kFlipDesktop));
  FlipQueueArm(&*queue, 3, 2);
  EXPECT_EQ(state.blanks + state.counterB, 0u);

  // On a pipe without blanks the last one is shown at once.
  FlipQueueDrain(&*queue);
  EXPECT_EQ(pipe->addresses[3], 0x6000u);
  // Starting from buffer 0, the three flips took buffers 1, 2 and 3, and the refused fourth took
  // none.
  EXPECT_EQ(pipe->control, 3u);
  EXPECT_EQ(state.count, 0u);
  EXPECT_FALSE(state.armed);
  EXPECT_FALSE(FlipQueueAwaitsBlank(&*queue));
  EXPECT_TRUE(FlipQueueIsLast(&*queue, 0x6000));

  // Others than before may flip now.
  FlipQueueSetMask(&*queue, kFlipSecondOutput);
  EXPECT_EQ(Flip(0x2000), FlipQueued::Masked);
  // The masked flip used up no buffer: after 3 comes (3 + 1) % 4 = 0 for this one.
  EXPECT_EQ(Flip(0x8000, 0, FALSE, kFlipSecondOutput), FlipQueued::Yes);
  EXPECT_EQ(pipe->control, 0u);
  EXPECT_EQ(pipe->addresses[0], 0x8000u);
}

TEST_F(QueuedFlips, ShowsFieldsInPairs) {
  FlipQueueSetPaired(&*queue, TRUE);
  EXPECT_EQ(Flip(0x2000, 1), FlipQueued::Yes);
  EXPECT_EQ(state.interval, 2u);  // both are shown
  FlipQueueDrain(&*queue);
  // A pair takes two neighbouring buffers and the control word names the even one: 0x200 | 2, with
  // the other field in buffer 3.
  EXPECT_EQ(pipe->control, 0x202u);
  EXPECT_EQ(pipe->addresses[2], 0x2000u);
  EXPECT_EQ(pipe->addresses[3], 0x2000u ^ kPipeFieldParity);
  // The next one takes another buffer than the pipe has.
  pipe->control = 0x200;
  FlipQueueSetPaired(&*queue, TRUE);
  EXPECT_EQ(Flip(0x4000), FlipQueued::Yes);
  FlipQueueDrain(&*queue);
  EXPECT_EQ(pipe->control, 0x202u);
  FlipQueueSetPaired(&*queue, FALSE);
  EXPECT_EQ(Flip(0x6000), FlipQueued::Yes);
  // Without pairs the step is a single buffer again, from 2 to 3, and the paired flag is gone.
  EXPECT_EQ(pipe->control, 3u);
}

// The second kind of pipe has its fields two bits higher. To several pipes one speaks as to the first kind.
TEST_F(QueuedFlips, SpeaksToBothKindsOfPipes) {
  CCrtcUnit* const* units = adapter->displayUnits;
  for (uint32_t i = 0; i < kDisplayPipes; ++i) {
    const uint32_t shift = i < 2 ? 0 : 2;
    uint32_t control = 0;
    units[i]->SetBufferField(&control, 2);
    EXPECT_EQ(control, 2u << 7 << shift);
    // Writing 1 over 2 shows that the old field is cleared first; otherwise the two would merge
    // into 3.
    units[i]->SetBufferField(&control, 1);
    EXPECT_EQ(control, 1u << 7 << shift);
    units[i]->SetImmediateField(&control, TRUE);
    EXPECT_EQ(control, (1u << 7 | 1 << 6) << shift);
    units[i]->SetBufferField(&control, 0);
    units[i]->SetImmediateField(&control, FALSE);
    units[i]->SetPairedField(&control, TRUE);
    // The first kind has no bit for pairs in this word and leaves it at zero.
    EXPECT_EQ(control, i < 2 ? 0u : 1u << 13);
    for (uint32_t buffer = 0; buffer < kPipeBuffers; ++buffer) {
      const uint32_t before = units[i]->ReadStartAddress(buffer);
      units[i]->WriteStartAddress(buffer, 0x1000 * (buffer + 1));
      for (uint32_t k = 0; k < kDisplayPipes; ++k)
        EXPECT_EQ(units[k]->ReadStartAddress(buffer) == 0x1000 * (buffer + 1), k == i) << i << ", " << k;
      units[i]->WriteStartAddress(buffer, before);
    }
  }

  // The mask has one bit for each pipe: 0xF takes all four, 0xC takes pipes 2 and 3.
  CCrtcGroup all(adapter, 0xF), last(adapter, 0xC), none(adapter, 0);
  const uint32_t before = units[0]->ReadControl();
  uint32_t control = all.ReadControl();
  all.SetBufferField(&control, 3);
  all.SetImmediateField(&control, TRUE);
  all.WriteControl(control);
  for (uint32_t i = 0; i < kDisplayPipes; ++i) {
    const uint32_t fields = (3u << 7 | 1 << 6) << (i < 2 ? 0 : 2);
    // The group translates its word for each kind: pipes 0 and 1 hold 0x1C0, pipes 2 and 3 hold
    // 0x700. The mask 0x7C0 spans both layouts, so a bit left at the other kind's place would
    // show.
    EXPECT_EQ(units[i]->ReadControl() & (fields | 0x7C0), i < 2 ? fields : fields | (fields & 0x7C0)) << i;
    EXPECT_EQ(units[i]->IsEnabled(), i == 0);  // none is switched on by this
    EXPECT_EQ(units[i]->GetBufferState().requested, 3u);
  }
  // Reading translates back: the pipes hold 0x700, the group answers 0x1C0.
  EXPECT_EQ(last.ReadControl() & 0x7C0, 3u << 7 | 1 << 6);
  EXPECT_EQ(all.RequestedBuffers(), 8u);
  // One enabled pipe is not enough for a group of four. An empty group isn't enabled either, and
  // its address reads as all ones.
  EXPECT_FALSE(all.IsEnabled());
  EXPECT_TRUE(CCrtcGroup(adapter, 1).IsEnabled());
  EXPECT_FALSE(none.IsEnabled());
  EXPECT_EQ(none.ReadStartAddress(0), 0xFFFFFFFFu);

  // They show neighbouring parts of a picture.
  for (uint32_t i = 0; i < kDisplayPipes; ++i) units[i]->WriteStartAddress(0, 0x10000 + 0x400 * i);
  // ResetBase takes the distances between the pipes from their present addresses, and later writes
  // add them: pipe 3 gets 0x20000 + 0xC00 = 0x20C00.
  all.ResetBase();
  all.WriteStartAddress(1, 0x20000);
  for (uint32_t i = 0; i < kDisplayPipes; ++i) EXPECT_EQ(units[i]->ReadStartAddress(1), 0x20000 + 0x400 * i);
  // The distances are kept in the adapter's pipes, not in the group, so they have to be cleared by
  // hand.
  for (uint32_t i = 0; i < kDisplayPipes; ++i) units[i]->baseOffset = 0;
  units[0]->WriteControl(before);
}
