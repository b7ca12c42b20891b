// A mode is set, and what is drawn on the desktop is what the outputs show.
#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "driver/core/device_lock.h"
#include "driver/draw2d/device2d.h"
#include "driver/memory/vidmem_layout.h"
#include "host/engine/drawing.h"
#include "host/engine/pixels.h"
#include "tests/session/session.h"

namespace {

// What drawing on a display should come to: the graphics engine draws everything once more on a bitmap of its own.
class Expected {
 public:
  // The members are built in the order of their declaration, so size_ has to stand before bitmap_,
  // which takes its width and height from it.
  explicit Expected(host::Display& display)
      : display_(display),
        size_(display.Surface()->sizlBitmap),
        bitmap_(display, size_.cx, size_.cy, host::Keeper::Engine),
        source_(display, 64, 48, host::Keeper::Engine) {}

  // The calls are made up once, before either target is touched, so the desktop and the bitmap get
  // the same rectangles and colours in the same order. The same seed on a desktop of the same size
  // gives the same picture again, which the tests with ramps rely on.
  void Draw(uint32_t seed) {
    std::mt19937 random(seed);
    for (ULONG i = 0; i < source_->cjBits; ++i) source_.Bytes()[i] = random();
    std::vector<std::pair<RECTL, host::Rgb>> calls(24);
    for (auto& [to, colour] : calls) {
      // The end must be above zero. It is, since left and top lie inside the desktop and leave at
      // least one pixel to the right and below.
      auto below = [&](LONG end) { return static_cast<LONG>(random() % end); };
      to = {below(size_.cx), below(size_.cy), 0, 0};
      // Never empty and never beyond the edge: with a width of 340 and left at 339, below(1) is 0
      // and right becomes 340.
      to.right = to.left + 1 + below(size_.cx - to.left);
      to.bottom = to.top + 1 + below(size_.cy - to.top);
      colour = random() & 0xFFFFFF;
    }
    // The first fill covers the whole desktop, so nothing from before this drawing is left to be
    // compared.
    calls.front().first = {0, 0, size_.cx, size_.cy};
    for (SURFOBJ* target : {display_.Surface(), bitmap_.Object()}) {
      host::Canvas canvas(*target);
      for (auto& [to, colour] : calls) {
        host::Brush brush(colour);
        EXPECT_TRUE(canvas.Fill(to, brush));
        // The part read from the source, 5 to 45 by 7 to 37, lies within its 64 by 48 pixels. The
        // target may reach over the right or bottom edge of the desktop, so clipping is tried as
        // well.
        EXPECT_TRUE(canvas.Copy({to.left, to.top, to.left + 40, to.top + 30}, source_, {5, 7}));
      }
    }
  }

  // Where the picture first differs from the part of the desktop that begins at (left, top); empty when it doesn't.
  std::string Difference(const host::Picture& picture, uint32_t left = 0, uint32_t top = 0) const {
    // The bitmap holds pixels in the depth of its display, the picture holds deep colours; the
    // bitmap's own palette brings the first into the form of the second.
    const HPALETTE_& colours = host::PaletteOf(*bitmap_.Object());
    if (!picture.width) return "dark";
    for (uint32_t y = 0; y < picture.height; ++y) {
      for (uint32_t x = 0; x < picture.width; ++x) {
        const uint32_t expected = colours.DeepOf(bitmap_.Pixel(left + x, top + y)), shown = picture.At(x, y);
        if (shown != expected)
          return testing::PrintToString(x) + ", " + testing::PrintToString(y) + ": " + testing::PrintToString(shown) +
                 ", not " + testing::PrintToString(expected);
      }
    }
    return "";
  }

 private:
  host::Display& display_;
  SIZEL size_;
  mutable host::Bitmap bitmap_;
  host::Bitmap source_;
};

// Small modes, whose rows have padding.
host::BoardProfile Profile(uint32_t heads = 2) {
  // The list of modes is replaced, not extended, so the tests here can ask for 340 by 50 and 200
  // by 120.
  host::BoardProfile profile = host::PlainProfile(heads);
  profile.miniport.modes = {{340, 50, 60}, {340, 50, 75}, {200, 120, 60}};
  return profile;
}

// What can be refused: the k-th request or allocation from now on.
struct Refusal {
  const char* what;
  void (*refuse)(Session& session, uint32_t k);  // 0: nothing
  // Has to be asked while the refusal still stands. The miniport remembers by itself that it
  // refused; for allocations the count is compared, so 5 asked with k = 6 means that nothing was
  // refused.
  bool (*hasHappened)(const Session& session, uint32_t k);
};
constexpr Refusal kRefusals[] = {
    {"request", [](Session& session, uint32_t k) { session.miniport.RefuseRequest(k); },
     [](const Session& session, uint32_t) { return session.miniport.HasRefused(); }},
    {"allocation", [](Session&, uint32_t k) { host::RefuseAllocation(k); },
     [](const Session&, uint32_t k) { return host::AllocationsAsked() >= k; }},
};

class Desktop : public testing::Test {
 protected:
  // A fatal failure here keeps the body of the test from running on a driver that isn't loaded.
  void SetUp() override { ASSERT_TRUE(session.Load()); }
  // The order matters: heads[head] may only be followed after EnableHead has succeeded.
  bool Enable(uint32_t head, uint32_t width, uint32_t height, uint32_t bits) {
    return session.EnableHead(head, host::Mode(width, height, bits)) && session.heads[head]->EnableSurface();
  }
  void ExpectShown(uint32_t head, uint32_t seed) {
    Expected expected(*session.heads[head]);
    expected.Draw(seed);
    EXPECT_EQ(expected.Difference(session.board.Look(head)), "") << "head " << head;
  }

  // An entry that gives up halfway and returns without releasing a lock or its access to the
  // hardware shows up here.
  void ExpectLocksFree() const {
    EXPECT_EQ(session.Adapter().lockDepth, 0u);
    EXPECT_EQ(session.Adapter().hardwareAccessCount, 0u);
    EXPECT_EQ(session.miniport.Shared().hardwareAccess, 0u);
  }
  // Does something again and again, while one thing after the other is refused.
  template <class Step>
  void RefuseOneByOne(const Refusal& refusal, Step step) {
    // k = 1 refuses the first thing asked for, k = 2 the second, and so on, until an entry asks
    // for fewer than k things. That last round runs without a refusal and ends the loop.
    for (uint32_t k = 1;; ++k) {
      SCOPED_TRACE(testing::Message() << refusal.what << ' ' << k);
      // The step gets a wrapper, which it puts around the one entry to be tried. What the step
      // does before and after that runs without refusals, so its own assertions may demand
      // success.
      step([&](auto entry) {
        refusal.refuse(session, k);
        const bool done = entry();
        const bool refused = refusal.hasHappened(session, k);
        refusal.refuse(session, 0);
        ExpectLocksFree();
        // An entry may fail only when something was refused. It may also succeed in spite of a
        // refusal, if it can do without.
        EXPECT_TRUE(done || refused);
        isOver_ = !refused;
        return done;
      });
      // An ASSERT leaves only the step, perhaps before isOver_ was set, so a failure has to end
      // the loop by itself.
      if (isOver_ || testing::Test::HasFailure()) return;
    }
  }
  bool isOver_ = false;

  bool Assert(host::Display& display, BOOL enable) { return display.AssertMode(enable); }

  Session session{Profile()};
};

// Takes what is left of a head's memory, in pieces of a desktop's size.
class Hoard {
 public:
  // The pieces have the request of the desktop itself, so when no further one fits, the desktop
  // won't fit either. The last element is the one whose allocation failed; it stays in the list
  // without memory.
  explicit Hoard(CPdev* pdev) : pdev_(pdev) {
    CDevLockGuard lock(pdev);
    do {
      surfaces_.push_back(std::make_unique<CGpuSurfaceResource>());
      surfaces_.back()->request = pdev->draw2d->primary.request;
    } while (surfaces_.back()->AllocateMemory(pdev->vidMem->layout));
  }
  // Calls FreeMemory for the piece that never got memory, too, and again for those given back
  // before, so FreeMemory has to accept both. The pdev must still be alive.
  ~Hoard() {
    for (size_t i = 0; i < surfaces_.size(); ++i) GiveBack(i);
  }
  void GiveBack(size_t piece) {
    CDevLockGuard lock(pdev_);
    surfaces_.at(piece)->FreeMemory();
  }

 private:
  CPdev* pdev_;
  std::vector<std::unique_ptr<CGpuSurfaceResource>> surfaces_;
};

}  // namespace

TEST_F(Desktop, ShowsWhatIsDrawnOnEveryHead) {
  for (uint32_t bits : {32u, 16u, 8u}) {
    SCOPED_TRACE(bits);
    ASSERT_TRUE(Enable(0, 340, 50, bits));
    // The second head always has another depth than the first: 16 bits beside 32, 32 beside 16,
    // and 16 beside 8.
    ASSERT_TRUE(Enable(1, 200, 120, bits == 32 ? 16 : 2 * bits));
    Expected first(*session.heads[0]), second(*session.heads[1]);
    // Both desktops are drawn, with different seeds, before either is compared, so drawing that
    // lands on the wrong head is noticed.
    first.Draw(bits);
    second.Draw(bits + 1);
    EXPECT_EQ(first.Difference(session.board.Look(0)), "");
    EXPECT_EQ(second.Difference(session.board.Look(1)), "");
    session.DisableHead(0);
    EXPECT_EQ(session.board.Look(0).width, 0u);
    EXPECT_EQ(second.Difference(session.board.Look(1)), "");
    session.DisableHead(1);
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// The way the graphics engine changes modes: the old device goes off before the new one comes up, and is deleted when
// the new one stands, or comes back.
TEST_F(Desktop, ChangesItsMode) {
  ASSERT_TRUE(Enable(0, 340, 50, 32));
  ASSERT_TRUE(Enable(1, 200, 120, 16));
  // Drawn once and compared after each stage below: whatever happens on head 0 must leave head 1
  // as it is.
  Expected other(*session.heads[1]);
  other.Draw(1);
  ExpectShown(0, 2);
  host::Display& old = *session.heads[0];
  const HANDLE device = session.miniport.Device(0);

  ASSERT_TRUE(Assert(old, FALSE));
  EXPECT_EQ(session.board.Look(0).width, 0u);
  {
    // A second display on the same device while the old one still exists, switched off. It is
    // destroyed at the end of the block, and the head must be dark again then.
    host::Display next(*session.driver, device);
    ASSERT_TRUE(next.EnablePdev(host::Mode(200, 120, 32)) && next.EnableSurface());
    Expected expected(next);
    expected.Draw(3);
    EXPECT_EQ(expected.Difference(session.board.Look(0)), "");
    // Calls for the old device change nothing.
    Expected(old).Draw(4);
    // Draw also expects each fill and copy for the old device to report success, although none of
    // them may reach the screen.
    EXPECT_EQ(expected.Difference(session.board.Look(0)), "");
    EXPECT_EQ(other.Difference(session.board.Look(1)), "");
  }
  EXPECT_EQ(session.board.Look(0).width, 0u);

  // Back, in another place.
  const uint32_t before = session.Pdev()->primaryPlacement;
  // With the head's memory used up, the desktop can't come back, and the refused attempt must
  // leave the device off.
  Hoard hoard(session.Pdev());
  EXPECT_FALSE(Assert(old, TRUE));
  EXPECT_FALSE(session.Pdev()->enabled);
  // Now exactly one piece is free, and the desktop must come up in it. Its placement differs from
  // the one before, so anything that still used the old address would draw or show the wrong
  // memory.
  hoard.GiveBack(1);
  ASSERT_TRUE(Assert(old, TRUE));
  EXPECT_NE(session.Pdev()->primaryPlacement, before);
  ExpectShown(0, 5);
  EXPECT_EQ(other.Difference(session.board.Look(1)), "");
}

TEST_F(Desktop, AnswersWhatItShowsWhateverIsRefused) {
  ASSERT_TRUE(Enable(1, 200, 120, 16));
  Expected other(*session.heads[1]);
  other.Draw(1);
  for (const Refusal& refusal : kRefusals) {
    RefuseOneByOne(refusal, [&](auto refused) {
      ASSERT_TRUE(session.EnableHead(0, host::Mode(340, 50, 32)));
      // There is no third outcome: either the desktop is there and shows what is drawn, or the
      // entry failed and the output is dark.
      if (refused([&] { return session.heads[0]->EnableSurface(); })) ExpectShown(0, 2);
      else EXPECT_EQ(session.board.Look(0).width, 0u);
      session.DisableHead(0);
      EXPECT_EQ(session.board.Look(0).width, 0u);
    });

    ASSERT_TRUE(Enable(0, 340, 50, 32));
    host::Display& display = *session.heads[0];
    RefuseOneByOne(refusal, [&](auto refused) {
      // The answer isn't looked at, because switching off must take effect whatever was refused on
      // the way.
      refused([&] { return Assert(display, FALSE); });
      EXPECT_FALSE(session.Pdev()->enabled);
      ASSERT_TRUE(Assert(display, TRUE));
      ExpectShown(0, 3);
    });
    RefuseOneByOne(refusal, [&](auto refused) {
      ASSERT_TRUE(Assert(display, FALSE));
      const auto free = [&] { return VidMemLocalFree(session.Pdev()->vidMem->layout, 0, 1); };
      // Measured while the desktop is off. An attempt that fails must give back all that it had
      // taken by then.
      const uint32_t before = free();
      const bool isOn = refused([&] { return Assert(display, TRUE); });
      EXPECT_TRUE(isOn || free() == before);  // another device may get the head
      EXPECT_EQ(session.Pdev()->enabled != 0, isOn);
      EXPECT_EQ(session.board.Look(0).width != 0, isOn);
      // If the refused attempt succeeded after all, this asks a device that is already on, and
      // that must be granted as well.
      ASSERT_TRUE(Assert(display, TRUE));
    });
    ExpectShown(0, 4);
    session.DisableHead(0);
  }
  EXPECT_EQ(other.Difference(session.board.Look(1)), "");
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// The engine may ask once more for a desktop after the reset of the last one was refused.
TEST_F(Desktop, GoesOffAfterARefusedReset) {
  ASSERT_TRUE(Enable(0, 200, 120, 32));
  host::Display& display = *session.heads[0];
  session.miniport.RefuseRequest(1, IOCTL_VIDEO_RESET_DEVICE);
  // This goes to the driver's entry directly, so the EnableSurface below asks the same device for
  // a desktop once more.
  session.driver->DrvDisableSurface(display.Pdev());
  ASSERT_TRUE(session.miniport.HasRefused());
  ASSERT_TRUE(display.EnableSurface());
  ExpectShown(0, 1);
  EXPECT_TRUE(Assert(display, FALSE));
  EXPECT_FALSE(session.Pdev()->enabled);
  EXPECT_EQ(session.board.Look(0).width, 0u);
}

// Ramps belong to the outputs, and a mode set makes them forget.
TEST_F(Desktop, KeepsItsGammaRamp) {
  ASSERT_TRUE(Enable(0, 200, 120, 32));
  host::Display& display = *session.heads[0];
  GammaRamp256 ramp;
  for (uint32_t i = 0; i < 256; ++i) {
    // The three curves differ, so exchanged channels would show: red rises steeply at first, green
    // falls from 65535 to 0, and blue rises only to 32640.
    ramp.red[i] = static_cast<uint16_t>(std::lround(65535 * std::pow(i / 255.0, 0.45)));
    ramp.green[i] = static_cast<uint16_t>(65535 - i * 257);
    ramp.blue[i] = static_cast<uint16_t>(i * 128);
  }
  Expected(display).Draw(1);
  const host::Picture plain = session.board.Look(0);
  ASSERT_TRUE(session.driver->DrvIcmSetDeviceGammaRamp(display.Pdev(), 1, &ramp));
  const host::Picture changed = session.board.Look(0);
  EXPECT_NE(changed.pixels, plain.pixels);
  // Nothing sets the ramp again between the rounds; the driver has to load it each time the device
  // comes back.
  for (int i = 0; i < 3; ++i) ASSERT_TRUE(Assert(display, FALSE) && Assert(display, TRUE));
  Expected(display).Draw(1);
  EXPECT_EQ(session.board.Look(0).pixels, changed.pixels);

  // Another user has the head, and programs of this one go on.
  ASSERT_TRUE(Assert(display, FALSE));
  {
    host::Display others(*session.driver, session.miniport.Device(0));
    ASSERT_TRUE(others.Enable(host::Mode(200, 120, 32)));
    Expected(others).Draw(1);
    // A straight ramp, from 0 up to 255 * 257 = 65535. With it the other user's picture must equal
    // the plain one.
    for (uint32_t i = 0; i < 256; ++i) ramp.red[i] = ramp.green[i] = ramp.blue[i] = static_cast<uint16_t>(i * 257);
    EXPECT_TRUE(session.driver->DrvIcmSetDeviceGammaRamp(others.Pdev(), 1, &ramp));
    for (uint16_t& entry : ramp.red) entry = 0;
    // Granted for the device that is away, but only kept: the picture on the screen must stay that
    // of the other user.
    EXPECT_TRUE(session.driver->DrvIcmSetDeviceGammaRamp(display.Pdev(), 1, &ramp));
    EXPECT_EQ(session.board.Look(0).pixels, plain.pixels);
  }
  ASSERT_TRUE(Assert(display, TRUE));
  Expected(display).Draw(1);
  const host::Picture back = session.board.Look(0);
  // The ramp set while the device was away has no red but leaves green and blue straight, so the
  // plain picture without its upper field, which is red, is expected.
  for (uint32_t i = 0; i < back.pixels.size(); ++i) ASSERT_EQ(back.pixels[i], plain.pixels[i] & 0xFFFFF) << i;
}

// Each user has one, and programs of the one who is away may change his.
TEST_F(Desktop, KeepsItsPalette) {
  ASSERT_TRUE(Enable(0, 200, 120, 8));
  host::Display& display = *session.heads[0];
  const auto set = [&](host::Display& device, BYTE red) {
    // The 256 entries are alike, so looking at a single one of them, as shown does, tells whose
    // palette is loaded.
    HPALETTE_ colours(PAL_INDEXED, std::vector<host::Rgb>(256, host::MakeRgb(red, 0, 0)), 0, 0, 0);
    return session.driver->DrvSetPalette(device.Pdev(), &colours, 0, 0, 256);
  };
  const auto shown = [&] { return session.miniport.Palette()[7].Red; };
  ASSERT_TRUE(set(display, 10) && Assert(display, FALSE));
  EXPECT_TRUE(set(display, 15));
  EXPECT_EQ(shown(), 10);  // a program in text mode may have the screen, and its colours
  {
    host::Display others(*session.driver, session.miniport.Device(0));
    // The order counts: the one who is away sets his colours last, and still the 20 of the present
    // user must stay on the screen.
    ASSERT_TRUE(others.Enable(host::Mode(200, 120, 8)) && set(others, 20) && set(display, 30));
    EXPECT_EQ(shown(), 20);
  }
  ASSERT_TRUE(Assert(display, TRUE));
  EXPECT_EQ(shown(), 30);
}

TEST(DeepDesktop, ShowsEveryGrey) {
  host::BoardProfile profile = Profile(1);
  // Has to be set before the session is made from the profile, hence a session of its own instead
  // of the fixture's.
  profile.miniport.deepColour = true;
  Session session(profile);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(200, 120, 32)) && session.heads[0]->EnableSurface());
  host::Bitmap greys(*session.heads[0], 128, 8, host::Keeper::Engine);
  auto* pixels = reinterpret_cast<uint32_t*>(greys.Bytes());
  // 128 by 8 pixels are 1024, one for each grey of ten bits. They are written in one run, as 128
  // pixels of four bytes leave no padding between rows.
  for (uint32_t i = 0; i < 1024; ++i) pixels[i] = host::MakeDeep(i, i, i);
  host::Canvas(*session.heads[0]->Surface()).Copy({10, 20, 138, 28}, greys, {0, 0});
  const host::Picture picture = session.board.Look(0);
  // Grey 300 is in column 300 % 128 = 44 of row 300 / 128 = 2, so it is shown at (54, 22).
  for (uint32_t i = 0; i < 1024; ++i) ASSERT_EQ(picture.At(10 + i % 128, 20 + i / 128), host::MakeDeep(i, i, i));
}
