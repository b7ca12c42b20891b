// Each type of configuration is switched on and off, and the outputs show what it makes of the desktop.
#include <algorithm>
#include <array>
#include <set>

#include "driver/core/device_lock.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_change.h"
#include "driver/draw2d/dev_surface.h"
#include "host/engine/drawing.h"
#include "tests/session/session.h"

namespace {

// The part of a desktop that one output shows. Bigger desktops in these tests are whole multiples
// of it, which Paint and ExpectShown build on.
constexpr uint32_t kWidth = 200, kHeight = 120;

host::BoardProfile Profile(uint32_t heads, uint32_t outputs) {
  host::BoardProfile profile = host::PlainProfile(heads);
  profile.miniport.outputs = outputs;
  profile.miniport.features = kFeatureMirror;
  // The smaller mode of 160 x 120 is the one in which outputs show the views of a partner and the
  // surface beside the desktop.
  profile.miniport.modes = {{kWidth, kHeight, 60}, {kWidth, kHeight, 75}, {160, 120, 60}};
  return profile;
}

class Configs : public testing::Test {
 protected:
  void Start(uint32_t heads, uint32_t outputs) {
    session = std::make_unique<Session>(Profile(heads, outputs));
    ASSERT_TRUE(session->Load());
    for (uint32_t head = 0; head < heads; ++head) ASSERT_TRUE(Enable(head, kWidth, kHeight));
  }
  // Serves for a first mode and for a change alike, as the head is switched off before it is
  // enabled. Its surface is enabled anew, so a pointer from Surface() should not be kept across
  // this call.
  bool Enable(uint32_t head, uint32_t width, uint32_t height) {
    session->DisableHead(head);
    return session->EnableHead(head, host::Mode(width, height, 32)) && session->heads[head]->EnableSurface();
  }
  CDisplayHead* Head(uint32_t head = 0) { return session->Pdev(head)->displayHead; }
  CDisplayConfigManager* Manager() { return session->Pdev()->displayConfigs; }
  // The device lock is held for this one call, so it is free again when a test goes on to set a
  // mode or look at the board.
  BOOL Switch(uint32_t head, BOOL enable, uint32_t type) {
    const CDevLockGuard lock(session->Pdev());
    return DisplaySetConfigType(Manager(), Head(head), enable, type);
  }
  BOOL Apply(uint32_t head, uint32_t type, void* parameters) {
    const CDevLockGuard lock(session->Pdev());
    return DisplayApplyConfig(Manager(), Head(head), type, parameters);
  }

  // As the utilities do it: what waits for a mode set is stored, and then the mode is set.
  bool SetMode(uint32_t head) {
    uint32_t flags = 0;
    SIZEL size;
    {
      // The lock ends with the block, before Enable takes the head down. The size is copied out
      // under it for the same reason.
      const CDevLockGuard lock(session->Pdev(head));
      // Has to come before the commit, which takes the flags found here.
      DisplayChangeFlags(session->Pdev(head), Head(head), &flags, nullptr);
      DisplayConfigCommit(session->Pdev(head), Head(head), flags);
      DisplayHeadSaveOptions(Head(head), TRUE);
      size = {LONG(Head(head)->layoutMode.width), LONG(Head(head)->layoutMode.height)};
    }
    // With no flag, or only that of a changed layout, there is no mode to set and the result is
    // true. With others the head is enabled anew in the size of the layout.
    return !(flags & ~kDisplayLayoutChanged) || Enable(head, size.cx, size.cy);
  }

  // Every part of the desktop that an output can show has a colour of its own.
  void Paint(uint32_t head) {
    // Colours count up from 1, from left to right and then down. A desktop of 400 x 240 has 1 and
    // 2 above 3 and 4, and no part gets 0, the black of an empty picture.
    SURFOBJ& desktop = *session->heads[head]->Surface();
    host::Rgb colour = 0;
    for (LONG y = 0; y < desktop.sizlBitmap.cy; y += kHeight) {
      for (LONG x = 0; x < desktop.sizlBitmap.cx; x += kWidth) {
        host::Brush brush(++colour);
        host::Canvas(desktop).Fill({x, y, x + LONG(kWidth), y + LONG(kHeight)}, brush);
      }
    }
  }
  // Paints the first desktop and looks at the outputs. The first and last pixel of an output have
  // to be equal, so it shows one part and not pieces of two, and there must be as many colours as
  // outputs, so no part is shown twice.
  void ExpectShown(LONG width, LONG height, uint32_t outputs) {
    const SIZEL size = session->heads[0]->Surface()->sizlBitmap;
    EXPECT_EQ(size.cx, width);
    EXPECT_EQ(size.cy, height);
    Paint(0);
    std::set<uint32_t> colours;
    // While there is a second head only the first output is looked at. Otherwise four are asked,
    // and those beyond the expected number have to be dark.
    for (uint32_t output = 0; output < (session->heads[1] ? 1 : 4); ++output) {
      const host::Picture picture = session->board.Look(output);
      EXPECT_EQ(picture.width, output < outputs ? kWidth : 0) << output;
      if (!picture.width) continue;
      EXPECT_EQ(picture.At(0, 0), picture.At(kWidth - 1, kHeight - 1)) << output;
      colours.insert(picture.At(0, 0));
    }
    EXPECT_EQ(colours.size(), outputs);
  }

  std::unique_ptr<Session> session;
};

}  // namespace

// Takes each type the whole way: parameters, switch, mode set and look, then back again. The sizes
// follow from the words: a grid of 3 and 1 makes a desktop of 3 * 200 = 600 by 120, shown by three
// outputs.
TEST_F(Configs, ShowTheDesktopAndLeaveItAsItWas) {
  struct Case {
    uint32_t type, words[6];
    LONG width, height;
    uint32_t outputs;  // that show it
  };
  for (const Case& test : {
           Case{kConfigArrangement, {0, 1, 0}, 200, 120, 1},
           Case{kConfigArrangement, {1, 1, 2}, 200, 120, 1},
           Case{kConfigWide, {1, 0, 0, 0}, 400, 120, 2},
           Case{kConfigWide, {0, 0, 0, 0}, 200, 240, 2},
           Case{kConfigGrid, {3, 1}, 600, 120, 3},
           Case{kConfigGrid, {2, 2}, 400, 240, 4},
           Case{kConfigBase, {}, 200, 120, 1},
           Case{kConfigTimings, {60}, 200, 120, 1},
       }) {
    SCOPED_TRACE(testing::Message() << "type " << test.type << ": " << test.words[0] << ", " << test.words[1]);
    Start(1, 4);
    // Apply gets a bare pointer without a length. The copy in a longer array of zeros lets a type
    // read more than the six words of a case.
    uint32_t words[18] = {};
    std::copy_n(test.words, 6, words);
    EXPECT_EQ(Apply(0, test.type, words), test.type != kConfigBase);  // which has no parameters
    ASSERT_TRUE(Switch(0, TRUE, test.type) && SetMode(0));
    EXPECT_TRUE(DisplayConfigIsActive(Manager(), Head(), test.type));
    ExpectShown(test.width, test.height, test.outputs);
    ASSERT_TRUE(Switch(0, FALSE, test.type) && SetMode(0));
    EXPECT_FALSE(DisplayHasConfig(Manager(), Head(), test.type));
    ExpectShown(kWidth, kHeight, 1);
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
}

// The pointer stands on the same pixel as on a desktop that isn't mirrored.
TEST_F(Configs, PointWhereMirroredDesktopsHaveTheirPixels) {
  for (const uint32_t reflection : {1u, 2u}) {
    SCOPED_TRACE(reflection);
    host::BoardProfile profile = Profile(1, 1);
    profile.miniport.shown = {kSurfaceMirrored};
    session = std::make_unique<Session>(profile);
    session->miniport.SetParameter(kParameterReflection, reflection);
    ASSERT_TRUE(session->Load() && Enable(0, kWidth, kHeight));
    uint32_t arrangement[18] = {0, 0, reflection};
    ASSERT_TRUE(Apply(0, kConfigArrangement, arrangement) && Switch(0, TRUE, kConfigArrangement) && SetMode(0));
    SURFOBJ* desktop = session->heads[0]->Surface();
    host::Bitmap white(1, 2, BMF_1BPP);  // one pixel: nothing of the desktop is left, then all bits change
    // A pointer of one bit per pixel has its AND mask above its XOR mask, so the bitmap is twice
    // as high as the pointer. lDelta leads to the second row, where 0x80 is the leftmost pixel.
    white.Bytes()[white->lDelta] = 0x80;
    RECTL all = {0, 0, 1, 1};
    ASSERT_EQ(session->driver->DrvSetPointerShape(desktop, white.Object(), nullptr, nullptr, 0, 0, 20, 10, &all, 0),
              SPS_ACCEPT_NOEXCLUDE);
    const host::Picture shown = session->board.Look(0);
    // The pointer is set at (20, 10). Reflection 1 turns the columns round, so it has to appear at
    // 200 - 1 - 20 = 179, and reflection 2 the rows, at 120 - 1 - 10 = 109.
    const uint32_t x = reflection == 1 ? kWidth - 1 - 20 : 20, y = reflection == 2 ? kHeight - 1 - 10 : 10;
    EXPECT_NE(shown.At(x, y), 0u);
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
}

// The second output shows a surface of its own, and the desktop stays.
TEST_F(Configs, ShowDefaultModesBesideTheDesktop) {
  Start(1, 2);
  Paint(0);
  // Kept to show that the desktop stays at its address while the other surface comes and goes.
  const uint32_t desktop = Head()->currentMode.primaryAddress;
  auto film = std::make_unique<host::Bitmap>(*session->heads[0], 160, 120);
  host::Brush last(0xFF);
  // The bitmap has to be the driver's, since its placement is handed to the second output below.
  // Only its last pixel is painted, so a wrong start or row length shows at once.
  ASSERT_TRUE(film->IsDrivers() && host::Canvas(*film).Fill({159, 119, 160, 120}, last));
  Head()->mirror = {160, 120, 32, 60, DevSurfaceOf(film->Object())->enginePlacement, 0};
  for (BOOL enable : {TRUE, FALSE}) {
    {
      const CDevLockGuard lock(session->Pdev());
      ASSERT_TRUE(DisplayRefreshDefaultModes(Manager(), Head(), enable));
    }
    EXPECT_EQ(session->board.Look(0).width, kWidth);
    const host::Picture shown = session->board.Look(1);
    EXPECT_EQ(shown.width, enable ? 160u : 0u);
    // Only the last of the 160 * 120 = 19200 pixels, index 19199, may have a colour.
    for (uint32_t at = 0; at < shown.pixels.size(); ++at)
      ASSERT_EQ(shown.pixels[at] != 0, at + 1 == shown.pixels.size()) << at;
    EXPECT_EQ(Head()->currentMode.primaryAddress, desktop);
  }
  // The bitmap has to go before the driver does, or it would still be there when leftovers are
  // counted.
  film.reset();
  session->Unload();
  EXPECT_EQ(session->LeftBehind(), "");
}

// A test picture has the board for itself until it ends.
TEST_F(Configs, LetNothingBesideColourBars) {
  Start(2, 2);
  ASSERT_TRUE(Switch(0, TRUE, kConfigColourBars));
  for (const uint32_t head : {0, 1}) {
    for (const uint32_t type : {kConfigZoom, kConfigPartnerView, kConfigDefaultModes})
      EXPECT_FALSE(Switch(head, TRUE, type)) << head << ", " << type;
    // Needed for the direct call that follows; Switch takes the lock for itself.
    const CDevLockGuard lock(session->Pdev());
    EXPECT_FALSE(DisplayRefreshDefaultModes(Manager(), Head(head), TRUE));
  }
  ASSERT_TRUE(Switch(0, FALSE, kConfigColourBars));
  ExpectShown(kWidth, kHeight, 1);
  // One of the switches refused above now succeeds, so it was the bars that stood in its way.
  EXPECT_TRUE(Switch(1, TRUE, kConfigZoom));
}

// The first head's output goes to a view of the second one's desktop, which follows the pointer there.
TEST_F(Configs, ShowAViewOfThePartner) {
  Start(2, 2);
  PartnerViewParameters asked = {};
  asked.view = {0, 0, 100, 60};
  asked.bounds = {0, 0, 1000, 1000};
  asked.panMode = 2;
  asked.followedHead = 1;
  ASSERT_TRUE(Apply(0, kConfigPartnerView, &asked) && Switch(0, TRUE, kConfigPartnerView));
  EXPECT_EQ(session->board.Look(0).width, 160u);  // 4:3
  EXPECT_EQ(session->board.Look(1).width, kWidth);
  // A reference to the stored parameters, so each later check sees their present state without
  // asking again.
  const RECTL& view = Head()->parameters.partnerView.view;
  {
    const CDevLockGuard lock(session->Pdev());
    // Reports the pointer at the last pixel of the second desktop, (199, 119). The view of 100 x
    // 60 has to move there: its left edge goes beyond 90, while its right one may not pass 200.
    DisplayHeadNotifyConfigs(Manager(), Head(1), kWidth - 1, kHeight - 1);
  }
  EXPECT_GT(view.left, 90);
  EXPECT_LE(view.right, LONG(kWidth));
  EXPECT_GE(view.bottom, LONG(kHeight) - 1);

  asked.view = {8, 10, 58, 40};
  EXPECT_TRUE(Apply(0, kConfigPartnerView, &asked));
  EXPECT_EQ(view.left, 8);
  EXPECT_EQ(view.bottom, 40);
  // One that ends beside the desktop changes nothing.
  asked.view = {144, 80, 194, 110};
  EXPECT_TRUE(Apply(0, kConfigPartnerView, &asked));
  // 244 lies beyond the width of 200 and 140 beyond the height of 120, so the view from the call
  // before has to stay. What Apply returns isn't checked here.
  asked.view = {144, 80, 244, 140};
  Apply(0, kConfigPartnerView, &asked);
  EXPECT_EQ((std::array{view.left, view.top, view.right, view.bottom}), (std::array<LONG, 4>{144, 80, 194, 110}));
  // Back to a view that fits, because the next Apply hands over the whole structure again.
  asked.view = view;

  // With a layout of its own it is switched on anew.
  asked.ownLayout = asked.rotation = 1;
  EXPECT_TRUE(Apply(0, kConfigPartnerView, &asked));
  EXPECT_EQ(session->board.Look(0).width, 160u);
  EXPECT_EQ(session->board.Look(1).width, kWidth);

  ASSERT_TRUE(Switch(0, FALSE, kConfigPartnerView));
  ExpectShown(kWidth, kHeight, 1);

  // Without the partner there is nothing to see.
  ASSERT_TRUE(Switch(0, TRUE, kConfigPartnerView));
  session->DisableHead(1);
  ExpectShown(kWidth, kHeight, 1);
  session->Unload();
  EXPECT_EQ(session->LeftBehind(), "");
}

// So does a view of the first desktop on the second output.
TEST_F(Configs, KeepTheOutputOfAView) {
  Start(2, 2);
  // The followed head stays 0, so this is a view of the first desktop, and it goes to the second
  // output.
  PartnerViewParameters asked = {};
  asked.view = {0, 0, 100, 60};
  asked.bounds = {0, 0, 1000, 1000};
  ASSERT_TRUE(Apply(0, kConfigPartnerView, &asked) && Switch(0, TRUE, kConfigPartnerView));
  // The first round sees the view as it was switched on, the second one after the partner has set
  // a mode.
  for (uint32_t round = 0; round < 2; ++round) {
    EXPECT_EQ(session->board.Look(0).width, kWidth);
    EXPECT_EQ(session->board.Look(1).width, 160u);  // 4:3
    ASSERT_TRUE(Enable(1, kWidth, kHeight));
  }
}

// A desktop that lies over both outputs keeps them when the partner sets a mode.
TEST_F(Configs, KeepTheOutputOfAWideDesktop) {
  Start(2, 2);
  uint32_t wide[] = {1, 0, 0, 0};
  ASSERT_TRUE(Apply(0, kConfigWide, wide) && Switch(0, TRUE, kConfigWide));
  // As long as it waits for its mode, both heads show what they did.
  ASSERT_TRUE(Enable(1, kWidth, kHeight));
  for (uint32_t output : {0, 1}) EXPECT_EQ(session->board.Look(output).width, kWidth) << output;
  ASSERT_TRUE(SetMode(0));
  auto colourOf = [&](uint32_t output) { return session->board.Look(output).At(0, 0); };
  Paint(0);  // the second output gets the second colour
  const uint32_t right = colourOf(1);
  EXPECT_NE(right, colourOf(0));
  ASSERT_TRUE(Enable(1, kWidth, kHeight));
  // This would give the second output colour 1 if it showed its own head's desktop. The wide
  // desktop has colour 2 there, so the comparison tells the two apart.
  Paint(1);
  EXPECT_EQ(colourOf(1), right);
  EXPECT_FALSE(Switch(1, TRUE, kConfigColourBars));
  EXPECT_EQ(colourOf(1), right);

  // Now each head has a desktop of one part. Both are painted with colour 1, so equal colours mean
  // that the second output is back with its own head.
  ASSERT_TRUE(Switch(0, FALSE, kConfigWide) && SetMode(0) && Enable(1, kWidth, kHeight));
  Paint(0);
  Paint(1);
  EXPECT_EQ(session->board.Look(1).width, kWidth);
  EXPECT_EQ(colourOf(1), colourOf(0));

  // It covers colour bars that were there before, too, and stays when they end.
  ASSERT_TRUE(Switch(1, TRUE, kConfigColourBars) && Switch(0, TRUE, kConfigWide) && SetMode(0));
  Paint(0);
  // The first round looks while the bars are still switched on, the second after they have ended.
  // Switching them off a second time has to succeed as well.
  for (uint32_t round = 0; round < 2; ++round) {
    DrvSynchronizeSurface(session->heads[1]->Surface(), nullptr, DSS_TIMER_EVENT);
    EXPECT_EQ(colourOf(1), right) << round;
    ASSERT_TRUE(Switch(1, FALSE, kConfigColourBars));
  }
}

// No mode is set here. Each case stores a reason in the head, makes the waiting mode differ from
// the current one or not, and compares the flags that come out.
TEST_F(Configs, SayWhatAChangeTakes) {
  Start(1, 1);
  constexpr uint32_t kResizes = kChangeSize, kAgain = kDisplaySetAgain, kLayout = kDisplayLayoutChanged;
  struct Case { uint32_t change; enum { Same, Wider, Deeper } mode; uint32_t asked, flags; };
  // The reason alone doesn't decide. kResizes gives kAgain when the modes are equal,
  // kDisplayResize when the width is doubled and kDisplayModeChange when the colour depth differs.
  for (const Case& test : {
           Case{kChangePicture, Case::Same, 0, kAgain},
           {kChangeLayout, Case::Same, 0, kLayout},
           {kResizes, Case::Same, 0, kAgain},
           {kResizes, Case::Deeper, 0, kDisplayModeChange},
           {kResizes, Case::Wider, 0, kDisplayResize},
           {kChangeRefresh, Case::Wider, 0, kDisplayResize | kLayout},
           {kResizes | kChangePicture, Case::Wider, 0, kDisplayResize},
           {kResizes | kChangeTimings, Case::Wider, 0, kDisplayResize},
           {kChangeTimings, Case::Same, 0, kAgain},
           {kChangePartition, Case::Same, 0x91, kDisplayModeChange | 0x10},
           {kChangePartition | kChangeRefresh, Case::Wider, 0, kDisplayModeChange | kDisplayResizeByMode},
           {kChangeLayout | kChangePicture, Case::Wider, kDisplayModeChange, kDisplayModeChange | kLayout},
       }) {
    CDisplayHead* head = Head();
    head->changeFlags = test.change;
    // Set anew from the current mode for each case, so nothing of the case before is left in it.
    head->layoutMode = head->currentMode;
    if (test.mode == Case::Wider) head->layoutMode.width *= 2;
    if (test.mode == Case::Deeper) head->layoutMode.outputMask ^= kMaskDeepColour;
    uint32_t flags = 0;
    EXPECT_TRUE(DisplayChangeFlags(session->Pdev(), head, &flags, &test.asked));
    EXPECT_EQ(flags, test.flags) << test.change << ", " << test.mode;
  }
}

TEST_F(Configs, GiveAnOutputItsOwnTimings) {
  Start(1, 1);
  ASSERT_TRUE(Switch(0, TRUE, kConfigTimings));
  uint32_t lastOrder = 0;
  session->miniport.AlterReply(kRequestCustomTimingBuild, [&](host::Reply& reply) {
    const auto& asked = *static_cast<const AdjustTimingRequest*>(reply.input);
    lastOrder = asked.adjustment;
    auto& answer = *reinterpret_cast<TimingReply*>(reply.bytes.data());
    // The first word carries the refresh rate and comes back as the stored one. Other orders
    // change the second word instead, so their timing is new while the rate stays.
    if (asked.adjustment == 2) answer.timing.words[0] = asked.argument;
    else ++answer.timing.words[1];
  });
  TimingParameters& stored = Head()->parameters.timing;
  // Begins as a copy of what is stored, so only the fields set afterwards ask for a change.
  TimingParameters asked = stored;
  asked.refresh = 75;
  EXPECT_TRUE(Apply(0, kConfigTimings, &asked));
  EXPECT_EQ(lastOrder, 2u);
  EXPECT_EQ(stored.refresh, 75u);

  asked = stored;
  asked.adjustment = 2;
  asked.selector = 3;
  EXPECT_TRUE(Apply(0, kConfigTimings, &asked));
  // Adjustment 2 has the code 13 at the miniport, and selector 3 makes it 10 * 13 + 3 - 1 = 132.
  EXPECT_EQ(lastOrder, 132u);
  // Empties the record, so that the count below belongs to the next Apply alone. That one asks for
  // what is already stored and must build no timing.
  session->miniport.ForgetRequests();
  asked = stored;
  EXPECT_TRUE(Apply(0, kConfigTimings, &asked));
  EXPECT_EQ(session->miniport.Requests(kRequestCustomTimingBuild), 0u);

  // What the output refuses is not stored, and the caller hears of it.
  session->miniport.RefuseRequest(1, kRequestCustomTimingApply);
  asked.refresh = 85;
  EXPECT_FALSE(Apply(0, kConfigTimings, &asked));
  EXPECT_EQ(stored.refresh, 75u);
}

// An output that doesn't know its timing has the first one of its monitor's that it can take.
TEST_F(Configs, FindATimingForAnOutput) {
  // The monitor lists five timings, from 70 to 74, and the output takes those from 70 + good up.
  // With 3 the first that fits is 73. With 9 it would be 79, which isn't listed, so Apply fails
  // and the refresh rate stays.
  for (const uint32_t good : {3, 9}) {
    Start(1, 1);
    ASSERT_TRUE(Switch(0, TRUE, kConfigTimings));
    session->miniport.AlterReply(kRequestCustomTimingQuery, [](host::Reply& reply) {
      reinterpret_cast<TimingReply*>(reply.bytes.data())->valid = 0;
    });
    session->miniport.AlterReply(kRequestConfigKeyQuery, [](host::Reply& reply) {
      const uint32_t index = static_cast<const ListedTimingRequest*>(reply.input)->index;
      *reinterpret_cast<ListedTimingReply*>(reply.bytes.data()) = {{640, 480, 70 + index}, index < 5};
    });
    session->miniport.AlterReply(kRequestOutputTiming, [&](host::Reply& reply) {
      const uint32_t refresh = static_cast<const OfferTimingRequest*>(reply.input)->words[2];
      auto& answer = *reinterpret_cast<OfferTimingReply*>(reply.bytes.data());
      answer.timing.words[0] = refresh;
      answer.status = refresh >= 70 + good;
    });
    TimingParameters asked = Head()->parameters.timing;
    EXPECT_EQ(Apply(0, kConfigTimings, &asked), good < 5);
    EXPECT_EQ(Head()->parameters.timing.refresh, good < 5 ? 73u : asked.refresh);
  }
}

// The miniport has names of its own for what a user can adjust.
TEST_F(Configs, AdjustAndKeepTimings) {
  Start(1, 1);
  ASSERT_TRUE(Switch(0, TRUE, kConfigTimings));
  std::pair<uint32_t, uint32_t> order;
  uint32_t mark = 0;  // in the second word of each new timing
  session->miniport.AlterReply(kRequestCustomTimingBuild, [&](host::Reply& reply) {
    const auto& asked = *static_cast<const AdjustTimingRequest*>(reply.input);
    order = {asked.adjustment, asked.argument};
    // Each timing that is built gets the next number, which later tells which one is in force,
    // kept or the default.
    reinterpret_cast<TimingReply*>(reply.bytes.data())->timing.words[1] = ++mark;
  });
  uint32_t inForce = 0;
  session->miniport.AlterReply(kRequestCustomTimingApply, [&](host::Reply& reply) {
    inForce = static_cast<const ApplyTimingRequest*>(reply.input)->timing.words[1];
  });
  TimingParameters& stored = Head()->parameters.timing;
  // Sends one adjustment on top of the stored parameters and returns the code that reached the
  // miniport. The record is emptied first, so 0 means that no timing was built.
  const auto adjust = [&](uint32_t adjustment, uint32_t selector, uint32_t store = 0) {
    TimingParameters asked = stored;
    asked.adjustment = adjustment;
    asked.selector = selector;
    asked.store = store;
    order = {};
    EXPECT_TRUE(Apply(0, kConfigTimings, &asked));
    return order.first;
  };
  // The index is the user's adjustment and the value the miniport's code for it. The first entry
  // means no adjustment, and the last lies beyond the known ones; neither builds a timing.
  constexpr uint32_t kOrders[] = {0, 14, 13, 15, 16, 19, 17, 20, 18, 39, 40, 0};
  for (uint32_t adjustment = 0; adjustment < std::size(kOrders); ++adjustment) {
    for (uint32_t selector = 0; selector <= 4; ++selector) {
      // Selectors 1 to 3 count only for adjustments 1 to 4. Adjustment 4 with selector 2 gives 10
      // * 16 + 2 - 1 = 161, with selector 0 or 4 the plain 16.
      const bool isVariant = adjustment >= 1 && adjustment <= 4 && selector >= 1 && selector <= 3;
      EXPECT_EQ(adjust(adjustment, selector), isVariant ? 10 * kOrders[adjustment] + selector - 1 : kOrders[adjustment])
          << adjustment << ", " << selector;
      // Holds without a new timing too: the mark then stays, and so does the timing in force.
      EXPECT_EQ(inForce, mark);
    }
  }
  // From a stored rate of 60, one step up or down has a code of its own without an argument, 22 or
  // 31. Any larger step, as to 72, goes out as code 2 with the rate itself.
  for (auto [refresh, code, argument] : {std::array<uint32_t, 3>{61, 22, 0}, {59, 31, 0}, {72, 2, 72}}) {
    TimingParameters asked = stored;
    asked.refresh = refresh;
    EXPECT_TRUE(Apply(0, kConfigTimings, &asked));
    EXPECT_EQ(order, (std::pair{code, argument}));
    EXPECT_EQ(stored.refresh, 60u);  // as the miniport made it
  }

  // A timing can be kept, and there is one to begin with and one for others to begin with.
  enum : uint32_t { kKeep = 1, kTakeKept, kTakeFirst, kReadAgain, kTakeDefault, kMakeDefault, kKeptToDefault,
                    kDefaultToKept };
  // Asks for a store action without an adjustment and returns the number of the timing that is in
  // force afterwards.
  const auto shown = [&](uint32_t store) {
    adjust(0, 0, store);
    return inForce;
  };
  adjust(5, 0, kKeep);
  const uint32_t kept = mark;
  adjust(5, 0, kMakeDefault);
  const uint32_t usual = mark;
  // Puts a third timing in force that is stored nowhere. Otherwise the next check could pass
  // without anything being taken from the store.
  adjust(5, 0);
  EXPECT_EQ(shown(kTakeKept), kept);
  EXPECT_EQ(shown(kTakeDefault), usual);
  // 0 is the number from before the first adjustment, which none of the built timings has.
  EXPECT_EQ(shown(kTakeFirst), 0u);
  adjust(0, 0, kKeptToDefault);
  EXPECT_EQ(shown(kTakeDefault), kept);
  adjust(5, 0, kMakeDefault);
  adjust(0, 0, kDefaultToKept);
  EXPECT_EQ(shown(kTakeFirst), 0u);
  // The mark hasn't moved since the default was made, as an adjustment of 0 builds nothing, so it
  // is still the number of that default.
  EXPECT_EQ(shown(kTakeKept), mark);
  // 1000 is far more than the number of timings built in this test, so it can only have come from
  // the query.
  session->miniport.AlterReply(kRequestCustomTimingQuery, [](host::Reply& reply) {
    reinterpret_cast<TimingReply*>(reply.bytes.data())->timing.words[1] = 1000;
  });
  adjust(0, 0, kReadAgain);
  adjust(0, 0, kKeep);
  // Moves on to another timing, so that 1000 has to come back from the kept one.
  adjust(5, 0);
  EXPECT_EQ(shown(kTakeKept), 1000u);
}
