// Surfaces take turns on the screen while the board draws them.
#include <random>

#include "driver/core/device_lock.h"
#include "driver/core/formats.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/flip_controller.h"
#include "driver/ring/command_buffer.h"
#include "driver/surface/surface.h"
#include "driver/surface/transfer.h"
#include "tests/random.h"
#include "tests/session/wide_desktop.h"

namespace {

constexpr uint32_t kWidth = 96, kHeight = 32;

// Runs a session whose three flip surfaces take turns. Flip fills the next one with a colour and
// asks for it, the board calls Look for a frame, and Look notes when the colour on a pipe changes;
// tests compare these notes, or the picture itself, with what they asked for. Flip takes the
// device lock while tests may already hold it, so the lock has to nest. Members are public because
// the cases reach them through a Flips&, which protected access would refuse in a derived test.
class Flips : public testing::Test {
 public:
  void Start(uint32_t outputs = 1, uint32_t debugFlags = 0) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.outputs = outputs;
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    session = std::make_unique<Session>(profile);
    session->miniport.SetOption("System.BmDebugFlags", debugFlags);
    // Set before Load, so that any frames drawn while the head starts are counted too.
    session->board.OnFrame([this](uint32_t pipe) { Look(pipe); });
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, 32)) &&
                session->heads[0]->EnableSurface());
    MakeSurfaces(kWidth);
  }
  // Reads pdev anew, since each session brings its own. A failed assert leaves only this method,
  // and the caller goes on.
  void MakeSurfaces(uint32_t width) {
    pdev = session->Pdev();
    const CDevLockGuard lock(pdev);
    CSurfaceRequest request;
    request.format = FindFormatById(pdev->adapter->formats, Format::X8R8G8B8);
    request.column = kColumnFlip;
    request.flags = kSurfaceLocal;
    request.width = width;
    request.height = kHeight;
    for (auto& surface : surfaces) {
      surface.reset(SurfaceCreate(pdev, &request));
      ASSERT_NE(surface, nullptr);
    }
  }
  void TearDown() override { Stop(); }
  // Tests call this after a configuration and TearDown calls it again, which does nothing once the
  // session is gone. The surfaces go while the device still exists, and the callback goes before
  // Unload so that Look no longer runs. What is left behind can be judged only after Unload.
  void Stop() {
    if (!session) return;
    FreeSurfaces();
    session->board.OnFrame({});
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }

  void FreeSurfaces() {
    const CDevLockGuard lock(pdev);
    for (auto& surface : surfaces) surface.reset();
  }

  // One desktop over two outputs.
  void JoinOutputs() {
    // The surfaces go first because they are as wide as one output; afterwards they are made as
    // wide as both.
    FreeSurfaces();
    ASSERT_TRUE(Widen(*session, 2, host::Mode(2 * kWidth, kHeight, 32)));
    MakeSurfaces(2 * kWidth);
  }

  // Counts a blank even when the pipe shows nothing, but notes a colour only if it differs from
  // the last one noted. Colours 1, 1, 2 in the first three frames give {1, 1} and {2, 3}, so two
  // flips in a row need different colours to be told apart.
  void Look(uint32_t pipe) {
    ++blanks[pipe];
    const host::Picture picture = session->board.Look(pipe);
    if (!picture.width) return;
    const uint32_t colour = OnlyColour(picture);
    if (!shown[pipe].empty() && shown[pipe].back().colour == colour) return;
    shown[pipe].push_back({colour, blanks[pipe]});
  }

  CFlipController* Controller() { return HeadFlips(pdev); }
  bool IsPending() { return FlipControllerIsPending(Controller(), nullptr, kFlipDesktop); }
  void Await() {
    while (IsPending()) KernelPause("test: flip");
  }
  bool Flip(uint32_t colour, uint32_t interval = 0, uint32_t flags = 0) {
    const CDevLockGuard lock(pdev);
    CSurface* surface = surfaces[flips++ % 3].get();  // never the one on the screen
    SurfaceFillRequest fill;
    fill.rectangle = {0, 0, LONG(surface->width), LONG(surface->height)};
    fill.value = colour;
    EXPECT_TRUE(SurfaceFill(surface, &fill));
    ScreenFlip flip = {surface};
    // Interval 0 goes without HasInterval, so the request then names no interval.
    flip.flags = interval ? flags | ScreenFlip::HasInterval : flags;
    flip.interval = interval;
    return FlipControllerRequest(Controller(), flip);
  }
  // Waits first, so that an earlier flip is out of the way, and again until the new one is done.
  // Looks at the first pixel of pipe 0 only.
  void ExpectNextIsShown(uint32_t colour) {
    Await();
    EXPECT_TRUE(Flip(colour));
    Await();
    EXPECT_EQ(host::NarrowColour(session->board.Look(0).At(0, 0)), colour);
  }

  void ChangeLayout() {
    const CDevLockGuard lock(pdev);
    NotifyBroadcast(pdev->notifyList, kEventLayoutChanged);
  }

  // blank is the pipe's count of blanks when the colour first appeared, so the difference between
  // two neighbours is how long the earlier one stayed.
  struct Frame { uint32_t colour, blank; };
  std::unique_ptr<Session> session;
  CPdev* pdev = nullptr;
  std::unique_ptr<CSurface> surfaces[3];
  uint32_t flips = 0;
  std::vector<Frame> shown[kDisplayPipes];
  uint32_t blanks[kDisplayPipes] = {};
};

}  // namespace

// Each picture has its number as its colour, so a lost or swapped one shows up as a wrong number
// in the notes. Each choice of outputs and debugging option gets a session of its own, which both
// kinds of pipe record share.
TEST_F(Flips, ShowEveryPictureWholeAndInOrder) {
  constexpr uint32_t kFlips = 200;
  std::mt19937 random(7 + Given("SEED"));
  for (uint32_t outputs : {1, 2}) {
    for (uint32_t debugFlags : {0, 4}) {
      Start(outputs, debugFlags);
      if (outputs == 2) JoinOutputs();
      for (uint32_t paired : {FALSE, TRUE}) {
        SCOPED_TRACE(testing::Message() << outputs << " outputs, debugging option " << debugFlags << ", " << paired);
        const CDevLockGuard lock(pdev);
        // The other head's record counts where this one has none.
        OutputRecord& pipe = session->miniport.Shared().headRecords[outputs - 1].pipes[0];
        pipe.present = 1;
        pipe.flags = paired * kOutputPaired;
        // Comes after the record has been changed. The notes are cleared after it, so that
        // pictures of the round before drop out.
        FlipControllerReset(Controller(), nullptr, kFlipDesktop);
        for (auto& frames : shown) frames.clear();

        // The 0 in front makes intervals[colour] the interval of that colour.
        std::vector<uint32_t> intervals = {0};
        for (uint32_t colour = 1; colour <= kFlips; ++colour) {
          while (IsPending()) {
            // Blanks come by hand on a random output, so two outputs can run out of step and
            // either may be the first to change.
            if (random() % 2) session->board.Blank(random() % outputs);
            else KernelPause("test: flip");
          }
          // Once nothing is pending, the picture before must already have been seen on pipe 0.
          // Colour 1 has none before it in this round.
          if (colour > 1) {
            EXPECT_EQ(shown[0].back().colour, colour - 1) << "not shown yet";
          }
          intervals.push_back(random() % 4);
          ASSERT_TRUE(Flip(colour, intervals.back()));
        }
        Await();
        for (uint32_t output = 0; output < outputs; ++output) {
          auto& frames = shown[output];
          if (frames.size() > kFlips) frames.erase(frames.begin());  // the desktop, or the last picture before
          ASSERT_EQ(frames.size(), kFlips);
          for (uint32_t i = 0; i < kFlips; ++i) {
            ASSERT_EQ(frames[i].colour, i + 1);
            // The first picture has none to measure from, and the distance is checked on the first
            // output only.
            if (!i || output) continue;
            const uint32_t fields = paired ? 2 : 1;  // of each picture
            // frames[i] has colour i + 1, hence intervals[i + 1]. Interval 0 on a paired output
            // needs 2 blanks, interval 3 needs 3 either way; staying longer is allowed.
            ASSERT_GE(frames[i].blank - frames[i - 1].blank, std::max(intervals[i + 1], fields)) << i;
          }
        }
      }
      Stop();
    }
  }
}

// Each time a flip waits for its blank when something comes between.
TEST_F(Flips, GoOnAfterWhateverComesBetween) {
  // The lambdas capture nothing and get the test as an argument, so a plain function pointer will
  // do. happen runs between a flip that is not awaited and one that must be shown. It is called
  // without the lock, so a case takes it where it needs it.
  struct Case {
    const char* what;
    void (*happen)(Flips& test);
  };
  static constexpr Case kCases[] = {
      {"another program takes the screen",
       [](Flips& test) {
         EXPECT_TRUE(test.session->heads[0]->AssertMode(false));
         EXPECT_TRUE(test.session->heads[0]->AssertMode(true));
       }},
      {"the head goes off and comes back",
       [](Flips& test) {
         const CDevLockGuard lock(test.pdev);
         for (BOOL on : {FALSE, TRUE})
           EXPECT_TRUE(DisplaySetConfigType(test.pdev->displayConfigs, test.pdev->displayHead, on, kConfigModeSet));
       }},
      {"the output gets another pipe, also while it sleeps",
       [](Flips& test) {
         host::Board& board = test.session->board;
         OutputPlace& place = test.session->miniport.Shared().headRecords[0].outputs.outputs[0];
         // The output starts on pipe 0 and wanders over 1, 2 and 3 back to 0, so the second round
         // and the next case find it where it was.
         for (const bool sleeps : {false, true})
           for (uint32_t pipe : {1, 2, 3, 0}) {
             const uint32_t old = place.pipe;
             // The new pipe takes over the start address and surface registers, so it goes on with
             // the picture of the old one.
             board.Store(PipeStartAddress(pipe, 0), board.Load(PipeStartAddress(old, 0)));
             board.Store(PipeSurface(pipe), board.Load(PipeSurface(old)));
             board.Store(PipeControl(pipe), sleeps ? 0 : uint32_t{kPipeEnable});
             board.Store(PipeControl(old), 0);
             board.Display().SetMode(pipe, {kWidth, kHeight});
             board.Display().Connect(0, pipe);
             place.pipe = pipe;
             // Told only when the record and the registers agree on the new pipe.
             test.ChangeLayout();
             // A sleeping pipe wakes only now, after the change was announced; for one that is on,
             // nothing changes.
             board.Store(PipeControl(pipe), board.Load(PipeControl(pipe)) | kPipeEnable);
             // Not awaited, so the next move can catch this flip still waiting. Colours above 400
             // can't be mistaken for those of the loop below, which end at 42: seven cases, three
             // intervals, two flips.
             EXPECT_TRUE(test.Flip(400 + pipe, 2));
           }
       }},
      {"a second pipe joins, and leaves",
       [](Flips& test) {
         OutputPlace& place = test.session->miniport.Shared().headRecords[0].outputs.outputs[1];
         place = {1, 0, 0, 1, 0, 0};
         test.session->board.Store(PipeControl(1), kPipeEnable);
         test.session->board.Display().SetMode(1, {kWidth, kHeight});
         test.ChangeLayout();
         EXPECT_TRUE(test.Flip(500, 2));
         // Pipe 1 goes off right after a flip with interval 2, which may still be waiting there.
         test.session->board.Store(PipeControl(1), 0);
         place = {};
         test.ChangeLayout();
       }},
      {"the first of two pipes goes off",
       [](Flips& test) {
         host::Board& board = test.session->board;
         OutputPlace* places = test.session->miniport.Shared().headRecords[0].outputs.outputs;
         places[1] = {1, 0, 0, 1, 0, 0};
         board.Store(PipeControl(1), kPipeEnable);
         board.Display().SetMode(1, {kWidth, kHeight});
         test.ChangeLayout();
         EXPECT_TRUE(test.Flip(700, 2));
         // Takes the record out but keeps it. For one layout change the second pipe is alone; then
         // the first comes back and the second goes, which is announced once more.
         const OutputPlace first = std::exchange(places[0], {});
         const uint32_t control = board.Load(PipeControl(0));
         board.Store(PipeControl(0), 0);
         test.ChangeLayout();
         places[0] = first;
         board.Store(PipeControl(0), control);
         places[1] = {};
         board.Store(PipeControl(1), 0);
         test.ChangeLayout();
       }},
      {"one of two pipes sleeps",
       [](Flips& test) {
         host::Board& board = test.session->board;
         OutputPlace& second = test.session->miniport.Shared().headRecords[0].outputs.outputs[1];
         second = {1, 0, 0, 1, 0, 0};
         board.Store(PipeControl(1), kPipeEnable);
         board.Display().SetMode(1, {kWidth, kHeight});
         test.ChangeLayout();
         for (uint32_t asleep : {0, 1}) {
           // One pipe at a time loses its enable bit, and here no layout change is announced.
           board.Store(PipeControl(asleep), board.Load(PipeControl(asleep)) & ~kPipeEnable);
           EXPECT_TRUE(test.Flip(800 + asleep));
           {
             const CDevLockGuard lock(test.pdev);
             // The wait must end under the lock although one pipe sleeps. Afterwards the enable
             // bits must be as they were, so the flip may not have woken the sleeper.
             test.Await();
           }
           for (uint32_t pipe : {0, 1})
             EXPECT_EQ(board.Load(PipeControl(pipe)) & kPipeEnable, pipe == asleep ? 0u : uint32_t{kPipeEnable})
                 << pipe;
           board.Store(PipeControl(asleep), board.Load(PipeControl(asleep)) | kPipeEnable);
         }
         second = {};
         board.Store(PipeControl(1), 0);
         test.ChangeLayout();
       }},
      {"the miniport refuses the interrupt",
       [](Flips& test) {
         const CDevLockGuard lock(test.pdev);
         FlipControllerReset(test.Controller(), nullptr, kFlipDesktop);
         test.session->miniport.RefuseRequest(1, kRequestQueueInterrupt);
         // The flip has to be accepted even though the interrupt is refused. HasRefused makes sure
         // that the refusal did take place, or the case would prove nothing.
         EXPECT_TRUE(test.Flip(600, 3));
         EXPECT_TRUE(test.session->miniport.HasRefused());
       }},
  };
  for (uint32_t debugFlags : {0, 4}) {
    Start(1, debugFlags);
    uint32_t colour = 0;
    for (const Case& test : kCases) {
      for (uint32_t interval : {0, 1, 3}) {
        SCOPED_TRACE(testing::Message() << test.what << ", " << interval << ", debugging option " << debugFlags);
        // Left alone on purpose, so that the case can strike while it still waits.
        EXPECT_TRUE(Flip(++colour, interval));
        test.happen(*this);
        const CDevLockGuard lock(pdev);
        ExpectNextIsShown(++colour);
        // A failed case may leave records and pipes changed, which would spoil those after it.
        // TearDown still stops the session.
        if (HasFailure()) return;
      }
    }
    Stop();
  }
}

// A program may flip surfaces of another format than the desktop's.
TEST_F(Flips, TakeTheFormatOfTheirSurfaces) {
  Start();
  const CDevLockGuard lock(pdev);
  CSurfaceRequest request;
  request.format = FindFormatById(pdev->adapter->formats, Format::R5G6B5);
  request.column = kColumnFlip;
  request.flags = kSurfaceLocal;
  request.width = kWidth;
  request.height = kHeight;
  // Declared after the lock, so it is destroyed first, while the lock is still held.
  const std::unique_ptr<CSurface> surface(SurfaceCreate(pdev, &request));
  ASSERT_NE(surface, nullptr);
  SurfaceFillRequest fill;
  fill.rectangle = {0, 0, kWidth, kHeight};
  // The six green bits and nothing else, which is 0x00FF00 in eight bits a colour.
  fill.value = 0x07E0;
  ASSERT_TRUE(SurfaceFill(surface.get(), &fill));
  session->board.OnFrame({});  // the last picture may be seen in the new format
  const uint32_t desktop = session->board.Load(PipeSurface(0));
  FlipControllerReset(Controller(), surface.get(), kFlipDesktop);
  EXPECT_TRUE(FlipControllerRequest(Controller(), {surface.get()}));
  // The question can be put for one surface: the one just asked for is pending, another is not.
  EXPECT_TRUE(FlipControllerIsPending(Controller(), surface.get(), kFlipDesktop));
  EXPECT_FALSE(FlipControllerIsPending(Controller(), surfaces[0].get(), kFlipDesktop));
  Await();
  EXPECT_EQ(host::NarrowColour(session->board.Look(0).At(0, 0)), 0x00FF00u);
  // Going back to a 32 bit surface must restore the register's old value, and the flip after it
  // shows that such pictures come out right again.
  FlipControllerReset(Controller(), surfaces[0].get(), kFlipDesktop);
  EXPECT_EQ(session->board.Load(PipeSurface(0)), desktop);
  ExpectNextIsShown(5);
}

// Then the outputs rather show nothing than one picture in the format of the other.
TEST_F(Flips, MayChangeTheFormatWithThePicture) {
  for (uint32_t outputs : {1, 2}) {
    SCOPED_TRACE(testing::Message() << outputs << " outputs");
    Start(outputs);
    if (outputs == 2) JoinOutputs();
    {
      const CDevLockGuard lock(pdev);
      // The surface that the next Flip will take. It holds 0x102030 from then on and can be shown
      // again without another fill.
      CSurface* usual = surfaces[flips % 3].get();
      ExpectNextIsShown(0x102030);
      const uint32_t form = session->board.Load(PipeSurface(0));
      CSurfaceRequest request;
      request.format = FindFormatById(pdev->adapter->formats, Format::R5G6B5);
      request.column = kColumnFlip;
      request.flags = kSurfaceLocal;
      request.width = kWidth * outputs;
      request.height = kHeight;
      const std::unique_ptr<CSurface> surface(SurfaceCreate(pdev, &request));
      ASSERT_NE(surface, nullptr);
      SurfaceFillRequest fill;
      fill.rectangle = {0, 0, LONG(surface->width), kHeight};
      fill.value = 0x07E0;
      ASSERT_TRUE(SurfaceFill(surface.get(), &fill));
      for (auto& frames : shown) frames.clear();
      auto* controller = static_cast<CHeadFlipController*>(Controller());
      for (int i = 0; i < 3; ++i) {
        // The format travels with the request, so the two kinds alternate without a reset between
        // them.
        EXPECT_TRUE(FlipControllerRequestAs(controller, {surface.get()}, surface->layouts[kUsageEngine2d].widthFormat));
        // Moves each output on by one blank before the next request.
        for (uint32_t pipe = 0; pipe < outputs; ++pipe) session->board.Blank(pipe);
        EXPECT_TRUE(FlipControllerRequestAs(controller, {usual}, form));
        for (uint32_t pipe = 0; pipe < outputs; ++pipe) session->board.Blank(pipe);
      }
      Await();
      for (uint32_t pipe = 0; pipe < outputs; ++pipe) {
        std::vector<uint32_t> colours;
        for (const Frame& frame : shown[pipe]) colours.push_back(frame.colour);
        // Six pictures were asked for, and a seventh entry can come from a frame seen before the
        // first of them. A picture read in the wrong format would show up as a colour of its own,
        // while Look leaves out frames that show nothing.
        if (colours.size() == 7) colours.erase(colours.begin());  // what was there before
        EXPECT_EQ(colours, (std::vector<uint32_t>{0x00FF00, 0x102030, 0x00FF00, 0x102030, 0x00FF00, 0x102030})) << pipe;
      }
    }
    Stop();
  }
}

// Whoever flips all the time must not wait for the board, nor for the miniport.
TEST_F(Flips, TakeOnePacketAndOneKick) {
  Start();
  const CDevLockGuard lock(pdev);
  for (uint32_t i = 0; i < 3; ++i) {
    Await();
    // Unlike in Flip no fill goes before it, so what is counted below belongs to the flip alone.
    ScreenFlip flip = {surfaces[i].get()};
    flip.flags = ScreenFlip::HasInterval;
    flip.interval = 1;
    // The pointer counts in words of 32 bits, so the 74 below are 296 bytes.
    const uint32_t* start = pdev->commandRing->write;
    const uint64_t accesses = session->board.Progress().accesses;
    // Clears the count, so that Requests tells of this flip only.
    session->miniport.ForgetRequests();
    EXPECT_TRUE(FlipControllerRequest(Controller(), flip));
    EXPECT_EQ(pdev->commandRing->write - start, 74);
    EXPECT_EQ(session->board.Progress().accesses - accesses, i ? 1u : 4u);  // the first one asks what the pipes show
    EXPECT_EQ(session->miniport.Requests(), i ? 0u : 1u);
  }
}
