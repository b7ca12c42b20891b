// The second output shows a part of the first head's desktop in its own size, or the first one colour bars.
#include <algorithm>
#include <array>

#include "driver/core/device_lock.h"
#include "driver/display/colour_adjust.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/pan_viewport.h"
#include "driver/display/scaler.h"
#include "driver/draw2d/draw_users.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/colours.h"
#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "host/panel/panel.h"
#include "tests/client/program.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/session.h"

namespace {

struct Desktop { LONG width = 400, height = 200; uint32_t bits = 32; };
// Desktops of 400 x 200 are wider than this 4:3 output, so a view of all of one fills 320 x 160
// and leaves 40 black rows above and below.
constexpr LONG kShownWidth = 320, kShownHeight = 240;

// Runs a driver with two heads on the board. Start comes first, then View states what a head shows
// and Switch turns it on or off. Shown lets the board catch up and reads an output, and
// ExpectShown compares that with the desktop on the other output. End comes last and checks that
// nothing is left.
class ScaledOutput : public testing::Test {
 protected:
  // Reads hasOverlays, so a test that wants none sets that before. Any entry in borders also tells
  // the miniport to have borders.
  void Start(const Desktop& desktop = {}, uint32_t chipWord = 0x0001, const host::ShownSurface& shown = {},
             const std::map<uint32_t, uint32_t>& borders = {}) {
    // Kept for View and All, which go on using this size after a mode change made by other means.
    desktop_ = desktop;
    host::BoardProfile profile = host::PlainProfile(2, chipWord);
    profile.miniport.shown = shown;
    profile.miniport.hasOverlays = hasOverlays;
    profile.miniport.hasBorders = !borders.empty();
    profile.miniport.parameters = borders;
    profile.miniport.modes = {{kShownWidth, kShownHeight, 60}, {uint32_t(desktop.width), uint32_t(desktop.height), 60}};
    session = std::make_unique<Session>(profile);
    session->miniport.SetOption("DirectX.OverlayEmulationEnable", !hasOverlays);
    // A driver that was never told to go leaves its records.
    for (ScalerSlot& slot : session->miniport.Shared().scalerSlots) slot.inUse = slot.scaler.isEnabled = TRUE;
    // The marks of use above are in shared memory before the driver loads, so it mustn't take them
    // for views that exist.
    ASSERT_TRUE(session->Load());
    for (uint32_t head : {0, 1}) ASSERT_TRUE(Enable(head));
  }
  bool Enable(uint32_t head) {
    return session->EnableHead(head, host::Mode(desktop_.width, desktop_.height, desktop_.bits)) &&
           session->heads[head]->EnableSurface();
  }
  // Whatever draws on a head's surface has to be gone before this unloads the driver.
  void End() {
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }

  bool hasOverlays = true;     // units for films
  // This, isGrey and shownSize are read by View, so a change takes effect with the next call of
  // it, also while the view is on.
  uint32_t panMode = kPanOff;  // of views
  BOOL isGrey = FALSE;
  SIZEL shownSize = {kShownWidth, kShownHeight};  // what views ask for

  // Gives back the driver's answer, since some tests want a refusal. The lock is held for the
  // whole call.
  BOOL Switch(uint32_t head, BOOL enable, uint32_t type = kConfigPartnerView) {
    const CDevLockGuard lock(session->Pdev(head));
    return DisplaySetConfigType(session->Pdev(head)->displayConfigs, session->Pdev(head)->displayHead, enable, type);
  }
  // A head shows the other one's desktop unless the second overload names its own. With the same
  // head for both, its desktop goes to the other output.
  BOOL View(const RECTL& view, uint32_t onHead = 1) { return View(view, onHead, 1 - onHead); }
  BOOL View(const RECTL& view, uint32_t onHead, uint32_t followed) {
    PartnerViewParameters asked = {};
    asked.followedHead = followed;
    asked.view = view;
    asked.bounds = {0, 0, desktop_.width, desktop_.height};
    asked.panMode = panMode;
    asked.scalerOption = isGrey;
    asked.rotation = quarterTurns;
    asked.mode[0] = shownSize.cx;
    asked.mode[1] = shownSize.cy;
    BOOL isDone;
    {
      // The lock ends with this block, before overlays are brought into line with the new view.
      const CDevLockGuard lock(session->Pdev());
      isDone = DisplayApplyConfig(session->Pdev()->displayConfigs, session->Pdev(onHead)->displayHead,
                                  kConfigPartnerView, &asked);
    }
    OverlaysFollowViews(session->Pdev());  // as after each request of a utility
    return isDone;
  }
  RECTL All() const { return {0, 0, desktop_.width, desktop_.height}; }

  // The second output as the miniport of other boards would have it.
  void Restart(ScalerParameters parameters, SIZEL zoom = {1, 1}) {
    // The scaler is off while it gets its new parameters, and is switched on with them. The
    // structure is a copy, but its destination is a pointer, so that rectangle stays the caller's.
    CPdev* pdev = session->Pdev(1);
    {
      const CDevLockGuard lock(pdev);
      CBackEndScaler* scaler = pdev->displayHead->scaler;
      ScalerSetEnabled(FALSE, pdev, scaler);
      parameters.pipe = 1;
      parameters.size = {kShownWidth, kShownHeight};
      parameters.keepsAspect = TRUE;
      ScalerSetZoom(scaler, zoom.cx, zoom.cy);
      ASSERT_TRUE(ScalerSetParams(scaler, parameters) && ScalerSetEnabled(TRUE, pdev, scaler));
    }
    // With a zoom the output has fewer pixels, as at 4 by 2 with 80 x 120, and each stands for
    // more of the 320 x 240.
    session->board.Display().SetMode(1, {uint32_t(kShownWidth / zoom.cx), uint32_t(kShownHeight / zoom.cy)});
    session->board.Store(PipeControl(1), session->board.Load(PipeControl(1)) | kPipeEnable);
  }

  host::Picture Shown(uint32_t output = 1) {
    // The timer event lets each enabled head catch up with its drawing, the board then works off
    // its commands, and the blanks bring finished frames to the outputs. Disabled heads are left
    // out.
    for (auto& head : session->heads)
      if (head) DrvSynchronizeSurface(head->Surface(), nullptr, DSS_TIMER_EVENT);
    session->board.Run();
    for (uint32_t blanks = 0; blanks < 2; ++blanks)
      for (uint32_t pipe : {0, 1}) session->board.Blank(pipe);
    return session->board.Look(output);
  }

  // Flat areas have their colours, edges lie within a pixel, and what the view's proportions leave is black.
  void ExpectShown(const RECTL& view, uint32_t output = 1, const RECTL& place = {0, 0, kShownWidth, kShownHeight},
                   SIZEL zoom = {1, 1}) {
    // The order matters: Shown brings both outputs up to date, and the other one is read after
    // that as the model of the desktop.
    const host::Picture shown = Shown(output);
    host::Picture desktop = session->board.Look(1 - output);
    // Reversing all pixels turns the picture by 180 degrees, rows and columns both.
    if (isUpsideDown) std::reverse(desktop.pixels.begin(), desktop.pixels.end());
    ASSERT_EQ(shown.width, uint32_t(kShownWidth / zoom.cx));
    ASSERT_EQ(shown.height, uint32_t(kShownHeight / zoom.cy));
    const LONG width = view.right - view.left, height = view.bottom - view.top;
    const LONG room = place.right - place.left, rows = place.bottom - place.top;
    // The larger of both scales would overrun the room. 400 x 200 in 320 x 240 gives min(0.8, 1.2)
    // = 0.8, so left is 0 and top is (240 - 160) / 2 = 40.
    const double scale = std::min(double(room) / width, double(rows) / height);
    const double left = place.left + (room - width * scale) / 2, top = place.top + (rows - height * scale) / 2;
    // How far, in desktop pixels, the source of an output pixel may lie from its centre: 1 / 0.8 +
    // 1 = 2.25 without a zoom.
    const double reach = std::max(zoom.cx, zoom.cy) / scale + 1;
    uint32_t wrong = 0;
    for (LONG y = 0; y < kShownHeight / zoom.cy; ++y)
      for (LONG x = 0; x < kShownWidth / zoom.cx; ++x) {
        // The centre of an output pixel goes back to the view: row 40 with top 40 and scale 0.8 is
        // (40.5 - 40) / 0.8 = 0.625.
        const double u = ((x + 0.5) * zoom.cx - left) / scale, v = ((y + 0.5) * zoom.cy - top) / scale;
        const bool isOutside = u < 0 || v < 0 || u >= width || v >= height;
        // Pixels near the picture's rim may mix it with black, so a band of twice the reach on
        // either side isn't judged. It also keeps the search below inside the view.
        if (!isOutside && std::min({u, v, width - u, height - v}) < 2 * reach) continue;
        if (isOutside && std::max({-u, -v, u - width, v - height}) < 2 * reach) continue;
        for (uint32_t channel : {0, 8, 16}) {
          const LONG found = host::NarrowColour(shown.At(x, y)) >> channel & 0xFF;
          // Inside, the bounds start crossed, and the search sets them to the darkest and
          // brightest neighbour. Outside both stay 0, as the search loops don't run.
          LONG least = isOutside ? 0 : 255, most = 0;
          for (LONG b = LONG(v - reach); !isOutside && b <= LONG(v + reach); ++b)
            for (LONG a = LONG(u - reach); a <= LONG(u + reach); ++a) {
              const LONG colour = host::NarrowColour(desktop.At(view.left + a, view.top + b)) >> channel & 0xFF;
              least = std::min(least, colour);
              most = std::max(most, colour);
            }
          // All misses are counted, but just the first one is reported with its place.
          if ((found < least - 3 || found > most + 3) && !wrong++)
            ADD_FAILURE() << found << " at " << x << ", " << y << ", and not " << least << " to " << most;
        }
      }
    EXPECT_EQ(wrong, 0u);
  }

  std::unique_ptr<Session> session;
  uint32_t quarterTurns = 0;  // of views
  bool isUpsideDown = false;  // the desktop on its own output

 private:
  Desktop desktop_;
};

}  // namespace

// Whatever is drawn there, the desktop looks as without it.
TEST_F(ScaledOutput, FollowsDrawing) {
  for (const Desktop& desktop : {Desktop{}, {400, 200, 16}, {400, 200, 8}}) {
    SCOPED_TRACE(desktop.bits);
    Start(desktop, desktop.bits == 16 ? 0x0401 : 0x0001);
    // 320 x 120 fits the output's width at scale 1, with 60 black rows above and below.
    const RECTL part = {40, 16, 360, 136};
    ASSERT_TRUE(View(All()) && Switch(1, TRUE));
    auto artist = std::make_unique<Artist>(*session->heads[0], desktop.bits);
    for (int round = 0; round < 4; ++round) {
      // From the third round on the view shows the part, and it changes while it's switched on.
      ASSERT_TRUE(round != 2 || View(part));
      artist->Draw(20);
      // Another blank between drawing and looking may change when a frame is drawn, but not what
      // has to be seen in the end.
      if (round % 2) session->board.Blank(1);
      ExpectShown(round < 2 ? All() : part);
      EXPECT_EQ(artist->Difference(), "");
    }
    // One that stands still costs nothing.
    const uint32_t* const last = session->Pdev()->commandRing->write;
    // With no drawing since the last look, timer events and blanks mustn't add a command, so the
    // ring's write pointer stays.
    Shown();
    EXPECT_EQ(session->Pdev()->commandRing->write, last);
    ASSERT_TRUE(Switch(1, FALSE));
    EXPECT_EQ(session->board.Look(1).width, uint32_t(desktop.width));
    EXPECT_EQ(artist->Difference(), "");
    // The artist draws on the first head's surface, which End takes away.
    artist.reset();
    End();
  }
}

TEST_F(ScaledOutput, FollowsThePointerOfItsDesktop) {
  Start();
  // Has to be set before View, which passes it on.
  panMode = kPanAtEdge;
  for (const uint32_t onHead : {1, 0}) {
    ASSERT_TRUE(View({0, 0, 200, 120}, onHead) && Switch(onHead, TRUE));
    Artist artist(*session->heads[1 - onHead], 32 + Given("SEED"));
    artist.Draw(20);
    // A reference into the driver's parameters, so that it names the moved view after each pointer
    // move.
    const RECTL& view = session->Pdev(onHead)->displayHead->parameters.partnerView.view;
    Shown(onHead);
    session->miniport.Shared().activeScaler->divider = 1;  // however long the first frame took here
    // The points lie near different edges of the 400 x 200 desktop, so a view of 200 x 120 has to
    // move for them. For the last one the driver is given a y of 180 - 200 = -20, and the view
    // still has to reach row 180.
    for (const POINTL& at : {POINTL{385, 185}, {5, 100}, {250, 3}, {7, 180}}) {
      RECTL changed;
      SURFOBJ* desktop = session->heads[1 - onHead]->Surface();
      // From above the desktop only the view moves.
      DrvMovePointer(desktop, at.x, at.x == 7 ? at.y - desktop->sizlBitmap.cy : at.y, &changed);
      session->board.Run();
      session->board.Blank(onHead);
      // Taken after one run and one blank. ExpectShown then sends timer events, and the picture
      // mustn't change by them.
      const std::vector<uint32_t> atOnce = session->board.Look(onHead).pixels;  // no timer is needed for it
      EXPECT_TRUE(at.x >= view.left && at.x <= view.right && at.y >= view.top && at.y <= view.bottom)
          << onHead << ": " << at.x;
      ExpectShown(view, onHead);
      EXPECT_EQ(session->board.Look(onHead).pixels, atOnce);
    }
    ASSERT_TRUE(Switch(onHead, FALSE));
  }
  End();
}

// It stands on the pixel that it points at, in what the output shows of it.
TEST_F(ScaledOutput, HasThePointerOfItsDesktop) {
  Start({640, 480});
  // The first four rows are the AND mask and the last four the XOR mask. AND 0 with XOR 1 is
  // white, and the high four bits of each byte are the four columns.
  host::Bitmap shape(4, 8, BMF_1BPP);  // four white pixels
  for (LONG y = 0; y < 8; ++y) shape.Bytes()[y * shape->lDelta] = y < 4 ? 0 : 0xF0;
  // The shape appears at 9, 9 with its hot spot in its upper left corner, without any move.
  const auto choose = [&](uint32_t head) {
    return DrvSetPointerShape(session->heads[head]->Surface(), shape.Object(), nullptr, nullptr, 0, 0, 9, 9, nullptr,
                              0);
  };
  // Finds the first pixel that isn't black, row by row, which is the pointer's upper left one as
  // long as the desktop is black. Afterwards it takes the pointer away, so that the next call
  // starts without it.
  const auto point = [&](uint32_t head, LONG x, LONG y) {
    SURFOBJ* desktop = session->heads[head]->Surface();
    DrvMovePointer(desktop, x, y, nullptr);
    const host::Picture shown = Shown();
    DrvMovePointer(desktop, -1, -1, nullptr);
    const auto found =
        std::find_if(shown.pixels.begin(), shown.pixels.end(), [](uint32_t pixel) { return pixel != 0; });
    // One index counts through all rows, so the remainder is the column and the quotient the row.
    const uint32_t at = found - shown.pixels.begin();
    return found == shown.pixels.end() ? std::pair(-1u, -1u) : std::pair(at % shown.width, at / shown.width);
  };
  const std::pair nowhere(-1u, -1u);
  // The second head's own pointer is recorded before there's a view, to be compared once the view
  // is gone.
  const ULONG ownAnswer = choose(1);
  const auto own = point(1, 30, 40);
  for (const uint32_t onHead : {1, 0}) {
    SCOPED_TRACE(onHead);
    EXPECT_EQ(choose(0), SPS_ACCEPT_NOEXCLUDE);  // long before the view
    ASSERT_TRUE(View(All(), onHead, 0) && Switch(onHead, TRUE));
    // At half size 9, 9 lands on 4, 4, so the shape covers 5, 5.
    EXPECT_NE(Shown().At(5, 5), 0u);  // nobody has moved it since
    // Another program has the screen for a while. With that a head's view of itself ends.
    for (const bool isBack : {false, true}) {
      if (isBack && onHead == 0) break;
      ASSERT_TRUE(!isBack ||
                  (session->heads[0]->AssertMode(false) && session->heads[0]->AssertMode(true) && View(All())));
      if (isBack) choose(0);
      // Here 640 x 480 is halved: 200, 100 becomes 100, 50. Below, 160 x 120 is doubled, and the
      // middle of the view's pixel 20, 30 gives 20.5 * 2 = 41 and 30.5 * 2 = 61.
      EXPECT_EQ(point(0, 200, 100), std::pair(100u, 50u)) << isBack;
      ASSERT_TRUE(View({80, 60, 240, 180}, onHead, 0));
      EXPECT_EQ(point(0, 100, 90), std::pair(41u, 61u)) << isBack;
      // Column 300 lies right of the view, which ends at 240, so no part of the shape may show.
      EXPECT_EQ(point(0, 300, 90), nowhere) << isBack;
    }
    // The pointer stands within the view when that is switched off, and has to leave the output,
    // which then is black throughout.
    DrvMovePointer(session->heads[0]->Surface(), 100, 90, nullptr);
    ASSERT_TRUE(Switch(onHead, FALSE));
    const host::Picture left = Shown();
    EXPECT_EQ(std::count(left.pixels.begin(), left.pixels.end(), 0u), std::ptrdiff_t(left.pixels.size()));
    EXPECT_EQ(choose(0), SPS_ACCEPT_NOEXCLUDE);
    // The first desktop's pointer mustn't show on the second output any more, while the second
    // head's has to work as recorded above.
    EXPECT_EQ(point(0, 30, 40), nowhere);
    EXPECT_EQ(choose(1), ownAnswer);
    EXPECT_EQ(point(1, 30, 40), own);
  }
  // The second desktop was on the first one's output.
  for (const bool isSwitched : {true, false}) {
    // Here head 1 shows its own desktop on output 0, and once that ends, the first desktop's
    // pointer has to be there at 50, 60. It isn't scaled then and covers 51, 61. The round that
    // ends with AssertMode comes last, as it leaves the second head off.
    ASSERT_TRUE(View(All(), 1, 1) && Switch(1, TRUE));
    DrvMovePointer(session->heads[0]->Surface(), 50, 60, nullptr);
    if (isSwitched) EXPECT_TRUE(Switch(1, FALSE));
    else EXPECT_TRUE(session->heads[1]->AssertMode(false));
    EXPECT_NE(session->board.Look(0).At(51, 61), 0u) << isSwitched;
    DrvMovePointer(session->heads[0]->Surface(), -1, -1, nullptr);
    EXPECT_EQ(session->board.Look(0).At(51, 61), 0u) << isSwitched;
  }
  End();
}

// The view has to wait for the first desktop's next mode. Until then its output shows its own desktop, which goes
// through the scaler, too, and leaves borders.
TEST_F(ScaledOutput, LeavesItsOwnDesktopAloneWhileItWaits) {
  Start(
      {}, 0x0001, {},
      {{kParameterBorderLeft, 8}, {kParameterBorderTop, 4}, {kParameterBorderRight, 40}, {kParameterBorderBottom, 60}});
  // Adds the output record and the borders to a reply that lights the second output, so that its
  // own desktop goes through the scaler.
  session->miniport.AlterReply(kRequestApplyConfig, [](host::Reply& reply) {
    ModeRecord& mode = reinterpret_cast<ApplyConfigReply*>(reply.bytes.data())->mode;
    if (mode.outputMask & kMaskShownOn[1]) mode.outputMask |= kMaskOutputRecord[1] | kMaskBorders;
  });
  // Start has enabled this head with unaltered replies, so it has to be enabled anew.
  session->DisableHead(1);
  ASSERT_TRUE(Enable(1));
  host::Bitmap shape(4, 8, BMF_1BPP);  // four white pixels
  for (LONG y = 0; y < 8; ++y) shape.Bytes()[y * shape->lDelta] = y < 4 ? 0 : 0xF0;
  SURFOBJ* desktop = session->heads[1]->Surface();
  // Chooses the pointer anew each time, so that one at 100, 60 is part of what is compared.
  const auto look = [&] {
    DrvSetPointerShape(desktop, shape.Object(), nullptr, nullptr, 0, 0, 100, 60, nullptr, 0);
    return Shown().pixels;
  };
  host::Brush grey(0x808080);
  host::Canvas(*desktop).Fill(All(), grey);
  // Places the picture from left, top to 300, 180. The reply's first field has to repeat the 2 of
  // the request.
  const auto setBorders = [&](uint32_t left, uint32_t top) {
    const auto reply =
        session->Ask(kSetFeatureParameters, {kFeatureBorders, 0, 2, 0, 0, 0, 0, left, top, 300, 180}, 1);
    EXPECT_EQ(reply[0], 2u);
  };
  const std::vector<uint32_t> before = look();
  setBorders(30, 20);
  const std::vector<uint32_t> moved = look();
  // Without this the comparisons below could pass though borders had no effect.
  EXPECT_TRUE(moved != before);
  ASSERT_TRUE(View({80, 60, 240, 180}) && Switch(1, TRUE));
  EXPECT_TRUE(look() != moved);
  // With the first desktop gone there's nothing to view, so the second output has to look as
  // before the view, borders included.
  ASSERT_TRUE(session->heads[0]->AssertMode(false));
  EXPECT_TRUE(look() == moved);
  isGrey = TRUE;
  // The request is accepted while the view waits, but neither its part nor its grey may touch the
  // desktop that is shown meanwhile.
  EXPECT_TRUE(View({40, 30, 200, 150}));
  EXPECT_TRUE(look() == moved);
  // Borders that change during the wait belong to the output's own desktop, too, and have to hold
  // after the view has come back and ended.
  setBorders(8, 4);
  const std::vector<uint32_t> back = look();
  ASSERT_TRUE(session->heads[0]->AssertMode(true));
  ASSERT_TRUE(Switch(1, FALSE));
  EXPECT_TRUE(look() == back);
  End();
}

// It's a part of the desktop's picture there, and goes from where it was.
TEST_F(ScaledOutput, ShowsAPointerThatTheEngineDraws) {
  Start();
  // Set while the head is about to be enabled again, so that enabling it finds the new value.
  session->miniport.SetParameter(kParameterDrawnPointer, 1);
  session->DisableHead(1);
  ASSERT_TRUE(Enable(1));
  SURFOBJ* desktop = session->heads[1]->Surface();
  host::Brush grey(0x808080);
  host::Canvas(*desktop).Fill(All(), grey);
  ASSERT_TRUE(View(All(), 0) && Switch(0, TRUE));
  ExpectShown(All(), 0);
  // All bits zero, AND as well as XOR, make a black square of 32 x 32, which stands out on the
  // grey.
  host::Bitmap black(32, 64, BMF_1BPP);
  std::fill_n(black.Bytes(), black->cjBits, 0);
  EXPECT_EQ(DrvSetPointerShape(desktop, black.Object(), nullptr, nullptr, 0, 0, 50, 40, nullptr, 0),
            SPS_ACCEPT_NOEXCLUDE);
  ExpectShown(All(), 0);
  ScalerObject& scaler = *session->miniport.Shared().activeScaler;
  scaler.divider = 100;  // slow boards draw a frame in so many blanks
  // The last point takes the pointer away, and the view has to lose it, too.
  for (const POINTL at : {POINTL{60, 50}, {300, 100}, {-1, -1}}) {
    Shown(0);
    // Brings the count up to the divider, so that a frame is due at the next blank although the
    // divider is 100.
    scaler.blanks = scaler.divider;
    DrvMovePointer(desktop, at.x, at.y, nullptr);
    session->board.Run();
    session->board.Blank(0);
    const std::vector<uint32_t> atOnce = session->board.Look(0).pixels;
    // With a frame marked as pending, the timer events of ExpectShown would bring a stale picture
    // up to date. The result has to equal the one taken right after the blank.
    scaler.isPending = TRUE;  // somebody else draws
    ExpectShown(All(), 0);
    EXPECT_TRUE(session->board.Look(0).pixels == atOnce) << "only the timer brings it to " << at.x;
  }
  End();
}

// The first output enlarges its desktop, and has the pointer enlarged, too.
TEST_F(ScaledOutput, LeavesThePointerWhereAZoomShowsIt) {
  Start();
  SURFOBJ* desktop = session->heads[0]->Surface();
  host::Bitmap shape(4, 8, BMF_1BPP);  // four white pixels
  for (LONG y = 0; y < 8; ++y) shape.Bytes()[y * shape->lDelta] = y < 4 ? 0 : 0xF0;
  ASSERT_TRUE(session->Panel().Zoom(2));
  DrvSetPointerShape(desktop, shape.Object(), nullptr, nullptr, 0, 0, 100, 60, nullptr, 0);
  // The zoomed picture with its pointer is the model. A view on the other output mustn't change
  // it, neither while it's on nor afterwards.
  const std::vector<uint32_t> before = Shown(0).pixels;
  ASSERT_TRUE(View(All()) && Switch(1, TRUE));
  EXPECT_TRUE(Shown(0).pixels == before);
  ASSERT_TRUE(Switch(1, FALSE));
  EXPECT_TRUE(Shown(0).pixels == before);
  End();
}

// Each frame appears with a blank, and as a whole. No timer is needed for it.
TEST_F(ScaledOutput, ShowsWholeFrames) {
  Start();
  ASSERT_TRUE(View(All()) && Switch(1, TRUE));
  host::Canvas desktop(*session->heads[0]->Surface());
  host::Brush first(0x101010);
  desktop.Fill(All(), first);
  Shown();
  session->miniport.Shared().activeScaler->divider = 1;  // however long the first frame took here
  // Looks down column 300 at rows 50 to 180, all inside the picture, which covers rows 40 to 199.
  // A frame that changed halfway would show two colours there.
  const auto expectWhole = [&](uint32_t colour) {
    const host::Picture picture = session->board.Look(1);
    for (uint32_t y = 50; y < 190; y += 10) ASSERT_EQ(host::NarrowColour(picture.At(300, y)), colour) << y;
  };
  // Once the engine is done, the old colour still has to be seen, and the blank brings the new
  // one. In the first round the old colour is that of the fill above, 0x101010 * 1.
  for (uint32_t frame = 2; frame < 12; ++frame) {
    host::Brush brush(0x101010 * frame);
    desktop.Fill(All(), brush);
    session->board.Run();
    expectWhole(0x101010 * (frame - 1));
    session->board.Blank(1);
    expectWhole(0x101010 * frame);
  }
  // Blanks are rarer than draws here, but nothing else changes what is seen.
  uint32_t blanks = 0;
  // Counts blanks of the second output, since the check below holds just when none came in
  // between.
  session->board.OnFrame([&](uint32_t pipe) { blanks += pipe == 1; });
  // 20000 lines make a frame so long that a blank is unlikely during four draws.
  session->board.Display().SetMode(1, {kShownWidth, 20000});
  for (uint32_t frame = 1; frame < 5; ++frame) {
    host::Brush brush(0x101010 * frame);
    desktop.Fill(All(), brush);
    DrvSynchronizeSurface(session->heads[0]->Surface(), nullptr, DSS_TIMER_EVENT);
  }
  session->board.Run();
  // The callback refers to a local variable, so it's taken out before that ends.
  session->board.OnFrame({});
  session->board.Display().SetMode(1, {kShownWidth, kShownHeight});
  // Frame 11 was the last one of the loop above, and the four draws since then mustn't show
  // without a blank.
  if (!blanks) expectWhole(0x101010 * 11);
  // Slow boards leave blanks out, and others get the engine.
  session->miniport.Shared().activeScaler->divider = 3;
  uint32_t changes = 0;
  std::vector<uint32_t> last = session->board.Look(1).pixels;
  for (uint32_t frame = 1; frame < 13; ++frame) {
    host::Brush brush(0x101010 * frame);
    desktop.Fill(All(), brush);
    session->board.Run();
    session->board.Blank(1);
    const std::vector<uint32_t> now = session->board.Look(1).pixels;
    changes += now != last;
    last = now;
  }
  // Twelve blanks with a divider of 3 have room for about 4 frames. The bound of 6 leaves some
  // slack, but fails if each blank brings a frame.
  EXPECT_LE(changes, 6u);
  End();
}

// Also of a desktop whose colours are those of a palette.
TEST_F(ScaledOutput, ShowsGreyViews) {
  Start({400, 200, 8});
  isGrey = TRUE;
  ASSERT_TRUE(View(All()) && Switch(1, TRUE));
  Artist(*session->heads[0], 8).Draw(30);
  const host::Picture picture = Shown();
  uint32_t colours = 0;
  for (uint32_t i = 0; i < picture.pixels.size(); ++i) {
    const uint32_t pixel = host::NarrowColour(picture.pixels[i]);
    // Grey means three equal channels: the low byte times 0x10101 repeats it in each, as 0x5A
    // gives 0x5A5A5A.
    ASSERT_EQ(pixel, (pixel & 0xFF) * 0x10101) << i;
    colours += pixel != 0;
  }
  // An output that stayed black would count as grey, too, so more than 1000 of its 76800 pixels
  // must have some brightness.
  EXPECT_GT(colours, 1000u);
  // While it is shown.
  isGrey = FALSE;
  // Applied while the view is on, and the output has to get its colours back without being
  // switched off.
  ASSERT_TRUE(View(All()));
  Artist(*session->heads[0], 9).Draw(5);
  ExpectShown(All());
  End();
}

TEST_F(ScaledOutput, HasTheColoursOfItsDesktop) {
  Start({400, 200, 8});
  ASSERT_TRUE(View(All()) && Switch(1, TRUE));
  {
    Artist artist(*session->heads[0], 3 + Given("SEED"));
    artist.Draw(30);
    ExpectShown(All());
    std::vector<host::Rgb> colours = host::PaletteOf(*session->heads[0]->Surface()).colours;
    // The first palette change has to reach the view. The second one goes to the desktop that is
    // hidden, and mustn't. Two reversals restore the order, so that head gets a palette other than
    // the one just set on the first.
    for (uint32_t head : {0, 1}) {
      std::reverse(colours.begin(), colours.end());
      HPALETTE_ reversed(PAL_INDEXED, colours, 0, 0, 0);
      ASSERT_TRUE(session->driver->DrvSetPalette(session->heads[head]->Pdev(), &reversed, 0, 0, 256));
      ExpectShown(All());
    }
  }
  End();
}

// A television gets brightness and colours, and has controls for them.
TEST_F(ScaledOutput, SpeaksToTelevisions) {
  Start();
  ASSERT_TRUE(View(All()) && Switch(1, TRUE));
  ScalerParameters parameters = {};
  parameters.outputKind = 4;
  parameters.depth = kDepthWide;
  Restart(parameters);
  // Brushes have red in the lowest byte and outputs in the highest, so 0x3040C0 is seen as
  // 0xC04030.
  host::Brush red(0x3040C0), grey(0x808080);
  host::Canvas desktop(*session->heads[0]->Surface());
  desktop.Fill({0, 0, 200, 200}, red);
  desktop.Fill({200, 0, 400, 200}, grey);
  const auto at = [&](uint32_t x, uint32_t y) { return host::NarrowColour(Shown().At(x, y)); };
  const auto expectNear = [](uint32_t found, uint32_t expected) {
    for (uint32_t channel : {0, 8, 16})
      EXPECT_NEAR(found >> channel & 0xFF, expected >> channel & 0xFF, 5) << std::hex << found << " for " << expected;
  };
  // Column 50 shows desktop column 50.5 / 0.8 = 63, in the red half, and column 250 shows 313. Row
  // 5 is above the picture, which starts at row 40, and has to be black.
  expectNear(at(50, 120), 0xC04030);
  expectNear(at(250, 120), 0x808080);
  expectNear(at(50, 5), 0);
  ColorAdjustBlock colours = kNeutralColours;
  // Without saturation red and blue have to meet, and a grey has to stay as it was.
  colours.saturation = 0;
  {
    const CDevLockGuard lock(session->Pdev());
    ASSERT_TRUE(ColorAdjustSet(session->Pdev(0), 2, colours));
  }
  const uint32_t pale = at(50, 120);
  EXPECT_NEAR(pale >> 16, pale & 0xFF, 5);
  expectNear(at(250, 120), 0x808080);

  // Lines that would flicker give a part of their brightness to their neighbours.
  host::Brush black(0), white(0xFFFFFF);
  desktop.Fill(All(), black);
  ASSERT_TRUE(View({0, 0, 320, 200}));  // as large as it is shown
  // At scale 1 the view starts at row (240 - 200) / 2 = 20, so this line is row 120 of the output.
  desktop.Fill({0, 100, 400, 101}, white);
  colours.mode = 20;
  {
    const CDevLockGuard lock(session->Pdev());
    ASSERT_TRUE(ColorAdjustSet(session->Pdev(0), 2, colours));
  }
  // One fifth, three fifths and one fifth of 255 are 0x33, 0x99 and 0x33, so the line's brightness
  // is spread over three rows and none is lost.
  const uint32_t lines[] = {0, 0x333333, 0x999999, 0x333333, 0};
  for (uint32_t k = 0; k < std::size(lines); ++k) expectNear(at(50, 118 + k), lines[k]);
  // Around a smaller picture nothing is left that could.
  desktop.Fill({0, 0, 400, 120}, white);
  expectNear(at(50, 60), 0xFFFFFF);
  // 400 x 60 at 0.8 takes rows 96 to 143 and is black. The former picture was white from row 20 to
  // 139, and nothing of that may be left between 90 and 149.
  ASSERT_TRUE(View({0, 140, 400, 200}));
  for (uint32_t line = 90; line < 150; ++line) expectNear(at(50, line), 0);
  End();
}

TEST_F(ScaledOutput, KeepsOffBorders) {
  Start(
      {}, 0x0001, {},
      {{kParameterBorderLeft, 8}, {kParameterBorderTop, 4}, {kParameterBorderRight, 40}, {kParameterBorderBottom, 60}});
  ASSERT_TRUE(View(All()) && Switch(1, TRUE));
  host::Brush ground(0x808080), corner(0xF0F0F0);
  host::Canvas desktop(*session->heads[0]->Surface());
  desktop.Fill(All(), ground);
  desktop.Fill({0, 0, 100, 50}, corner);
  // The parameters count inwards from each side: 320 - 40 = 280 and 240 - 60 = 180.
  ExpectShown(All(), 1, {8, 4, 280, 180});

  // Utilities change them while the picture is shown.
  const auto ask = [&](uint32_t code, const std::vector<uint32_t>& fields) { return session->Ask(code, fields, 1); };
  const auto whole = ask(kAskFeatureParameters, {kFeatureBorders, 1});
  // The request names edges instead of widths: with 320 and 240 in the reply before, these are 30,
  // 20, 310 and 190.
  EXPECT_EQ(ask(kSetFeatureParameters, {kFeatureBorders, 0, 2, 0, 0, 0, 0, 30, 20, whole[3] - 10, whole[4] - 50})[0],
            2u);
  const auto now = ask(kAskFeatureParameters, {kFeatureBorders, 2});
  EXPECT_EQ(now.Part(5, 4), (std::vector<uint32_t>{30, 20, whole[3] - 10, whole[4] - 50}));
  ExpectShown(All(), 1, {30, 20, 310, 190});
  // This request takes the borders away, so the picture has the whole output again.
  EXPECT_EQ(ask(kSetFeatureParameters, {kFeatureBorders, 0, 4, 0, 0, 0, 0, 0, 0, 0, 0, 1})[0], 4u);
  ExpectShown(All());
  ASSERT_TRUE(Switch(1, FALSE));
  End();
}

// An output that enlarges by itself gets a smaller picture, and what comes out has the desktop's proportions.
TEST_F(ScaledOutput, LeavesEnlargingToTheOutput) {
  Start();
  ASSERT_TRUE(View(All()) && Switch(1, TRUE));
  host::Brush ground(0x604020), corner(0xF0F0F0);
  host::Canvas desktop(*session->heads[0]->Surface());
  desktop.Fill(All(), ground);
  desktop.Fill({0, 0, 100, 50}, corner);
  RECTL place = {-8, 0, 400, 240};  // not on the output: all of it
  ScalerParameters parameters = {};
  parameters.depth = 32;
  // The parameters hold a pointer, so the later change of place reaches the next Restart without
  // setting this again.
  parameters.destination = &place;
  Restart(parameters);
  ExpectShown(All());
  // 272 x 200 gives a scale of 272 / 400 = 0.68, so the picture is 136 rows high and starts at row
  // 16 + 32 = 48.
  place = {32, 16, 304, 216};
  // With 4 by 2 the output's pixels aren't square, so the picture has to be drawn narrower to make
  // up for it: 68 x 68 comes out as 272 x 136.
  for (const SIZEL& zoom : {SIZEL{1, 1}, {2, 2}, {4, 2}}) {
    SCOPED_TRACE(zoom.cx);
    Restart(parameters, zoom);
    ExpectShown(All(), 1, place, zoom);
  }
  End();
}

TEST_F(ScaledOutput, TurnsViews) {
  Start();
  host::Brush ground(0x204060), corner(0xFFFFFF);
  host::Canvas desktop(*session->heads[0]->Surface());
  desktop.Fill(All(), ground);
  desktop.Fill({0, 0, 100, 50}, corner);
  // The first and third lie in an upright picture, which covers rows 40 to 199. The others lie in
  // one on its side, 200 x 400 at 0.6, which covers columns 100 to 219.
  constexpr POINTL kCorners[] = {{10, 50}, {210, 10}, {310, 190}, {110, 230}};  // clockwise
  for (quarterTurns = 1; quarterTurns < 4; ++quarterTurns) {
    ASSERT_TRUE(View(All()) && Switch(1, TRUE));
    const host::Picture picture = Shown();
    // Odd turns look at corners 1 and 3, the half turn at 0 and 2. The white corner starts at the
    // upper left and moves on clockwise by one for each turn, so its index is the number of turns.
    for (uint32_t at = quarterTurns % 2; at < 4; at += 2)
      EXPECT_EQ(host::NarrowColour(picture.At(kCorners[at].x, kCorners[at].y)),
                at == quarterTurns ? 0xFFFFFFu : 0x604020u)
          << quarterTurns << " turns, corner " << at;
  }
  End();
}

// However the first output shows its desktop.
TEST_F(ScaledOutput, ShowsDesktopsAsTheyAre) {
  for (const host::ShownSurface& shown :
       {host::ShownSurface{kSurfaceTurned, 2}, {kSurfaceDeeper, 0, 1}, {kSurfaceMirrored}, {kSurfaceDoubled}}) {
    SCOPED_TRACE(shown.kind);
    Start({}, 0x0001, shown);
    ASSERT_TRUE(View(All()) && Switch(1, TRUE));
    host::Canvas desktop(*session->heads[0]->Surface());
    // Each frame changes both colours, so a view that kept an old frame is noticed.
    for (uint32_t frame = 1; frame < 4; ++frame) {
      host::Brush ground(0x202020 * frame), corner(0xFFFFFF - 0x202020 * frame);
      desktop.Fill(All(), ground);
      desktop.Fill({0, 0, 100, 50}, corner);
      const host::Picture picture = Shown();
      EXPECT_EQ(host::NarrowColour(picture.At(20, 50)), 0xFFFFFF - 0x202020 * frame);
      EXPECT_EQ(host::NarrowColour(picture.At(300, 190)), 0x202020 * frame);
    }
    // The lower right quarter of it, which is as large as the corner that is left.
    const LONG scale = shown.kind == kSurfaceDoubled ? 2 : 1;
    host::Brush ground(0x102030), quarter(0x405060);
    desktop.Fill(All(), ground);
    // On the doubled surface a drawn pixel takes two on the output, so its coordinates are halved.
    // The view below counts in shown pixels.
    desktop.Fill({200 / scale, 100 / scale, 400 / scale, 200 / scale}, quarter);
    ASSERT_TRUE(View({200, 100, 400, 200}));
    const host::Picture picture = Shown();
    // 200 x 100 at 1.6 fills columns 0 to 319 and rows 40 to 199. These points lie four pixels
    // within its corners, where a misplaced view would show the ground.
    for (const POINTL& at : {POINTL{4, 44}, {316, 44}, {4, 196}, {316, 196}})
      EXPECT_EQ(host::NarrowColour(picture.At(at.x, at.y)), 0x605040u) << at.x << ", " << at.y;
    if (shown.kind == kSurfaceDeeper || shown.kind == kSurfaceTurned) {
      // The other output shows a turned surface upside down, so ExpectShown has to turn its
      // picture back before it compares.
      isUpsideDown = shown.kind == kSurfaceTurned;
      Artist artist(*session->heads[0], 7 + Given("SEED"));
      for (int round = 0; round < 6; ++round) {
        artist.Draw(5);
        ExpectShown({200, 100, 400, 200});
      }
    }
    End();
  }
}

TEST_F(ScaledOutput, ShowsMoreThanTheEngineReaches) {
  Start({2600, 300, 32});
  // 320 / 2600 leaves about 37 rows for the picture, and the reach in ExpectShown grows to about 9
  // desktop pixels.
  ASSERT_TRUE(View(All()) && Switch(1, TRUE));
  {
    Artist artist(*session->heads[0], 1 + Given("SEED"));
    artist.Draw(30);
    ExpectShown(All());
    EXPECT_EQ(artist.Difference(), "");
  }
  End();
}

// What applications draw and flip to is on both outputs.
TEST_F(ScaledOutput, FollowsApplications) {
  Start();
  ASSERT_TRUE(session->heads[0]->EnableDirectDraw());
  ASSERT_TRUE(View(All()) && Switch(1, TRUE));
  auto directDraw = std::make_unique<host::DirectDraw>(*session->heads[0]);
  {
    auto screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    ASSERT_TRUE(screen);
    EXPECT_EQ(screen->Fill({10, 10, 200, 180}, 0x804020), DD_OK);
    ExpectShown(All());
    std::vector<uint32_t> pixels = screen->Read();
    // The second half of the pixels is the lower half of the screen. It's written and not filled,
    // and the view has to follow that, too.
    for (size_t i = pixels.size() / 2; i < pixels.size(); ++i) pixels[i] = 0x205080;
    EXPECT_TRUE(screen->Write(pixels));
    ExpectShown(All());
  }
  {
    // With two back buffers other memory is in front after each flip, and the view has to read
    // that one.
    auto screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
    ASSERT_TRUE(screen);
    for (uint32_t frame = 1; frame < 6; ++frame) {
      EXPECT_EQ(screen->Back().Fill(All(), 0x102840 * frame), DD_OK);
      EXPECT_EQ(screen->Flip(), DD_OK);
      ExpectShown(All());
    }
    // The first monitor goes and comes while the program flips.
    host::Brush own(0x4080C0);
    // Painted while the view hides it. It has to be what the output shows once the first desktop
    // has gone.
    host::Canvas(*session->heads[1]->Surface()).Fill(All(), own);
    EXPECT_EQ(screen->Flip(), DD_OK);
    ASSERT_TRUE(session->heads[0]->AssertMode(false));
    EXPECT_EQ(OnlyColour(Shown()), 0xC08040u);
    // The first head is back before the flipping surface goes at the end of the block.
    ASSERT_TRUE(session->heads[0]->AssertMode(true));
  }
  ExpectShown(All());  // the desktop again
  directDraw.reset();
  End();
}

// So are films over the desktop: one is seen where the desktop has a colour, the other is as large as all of it. The
// second head has a film of its own, which comes back with its desktop.
TEST_F(ScaledOutput, FollowsFilms) {
  Start();
  ASSERT_TRUE(session->heads[0]->EnableDirectDraw() && session->heads[1]->EnableDirectDraw());
  {
    host::DirectDraw first(*session->heads[0]), second(*session->heads[1]);
    const auto screen = first.Create({.caps = DDSCAPS_PRIMARYSURFACE}),
               otherScreen = second.Create({.caps = DDSCAPS_PRIMARYSURFACE});
    // Front and back differ in colour, so a flip can be seen. A step that fails gives a null film,
    // which the asserts catch.
    const auto make = [](host::DirectDraw& player, const RECTL& all, DWORD colour) {
      auto film = player.Create({.width = DWORD(all.right),
                                 .height = DWORD(all.bottom),
                                 .format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF),
                                 .caps = DDSCAPS_OVERLAY,
                                 .backBuffers = 1});
      const bool isDone = film && film->Fill(all, colour) == DD_OK && film->Back().Fill(all, 0xA0D0F0) == DD_OK;
      return isDone ? film : nullptr;
    };
    const RECTL small = {0, 0, 100, 80};
    const auto other = make(second, small, 0xC0E0B0);
    ASSERT_TRUE(other);
    // This film covers 150, 100, where colour looks below, so its own colour tells when the second
    // desktop is back.
    ASSERT_EQ(other->UpdateOverlay(*otherScreen, {100, 60, 200, 140}, small), DD_OK);
    for (const RECTL& place : {RECTL{100, 20, 300, 180}, All()}) {
      constexpr DWORD kKey = 0x808080;
      // The smaller place starts at column 100 and has a colour key, the full one starts at 0 and
      // has none.
      const bool hasKey = place.left;
      SCOPED_TRACE(hasKey);
      // The key's colour is painted just where the film goes, so the film is seen there and the
      // rest of the screen stays.
      ASSERT_TRUE(screen->Fill(All(), 0x404040) == DD_OK && screen->Fill(place, kKey) == DD_OK);
      const RECTL all = {0, 0, place.right - place.left, place.bottom - place.top};
      const auto film = make(first, all, 0xE0B090);
      ASSERT_TRUE(film);
      DDOVERLAYFX effects = {};
      effects.dckDestColorkey = {kKey, kKey};
      ASSERT_EQ(
          film->UpdateOverlay(*screen, place, all, DDOVER_SHOW | (hasKey ? DWORD{DDOVER_KEYDESTOVERRIDE} : 0), effects),
          DD_OK);
      const auto colour = [&](uint32_t output) { return host::NarrowColour(session->board.Look(output).At(150, 100)); };
      ASSERT_TRUE(View(All()) && Switch(1, TRUE));
      ExpectShown(All());
      EXPECT_EQ(colour(0), 0xE0B090u);
      // The flip has to reach both outputs: ExpectShown compares the view with the first one, and
      // colour checks the first one itself.
      ASSERT_EQ(film->Flip(), DD_OK);
      ExpectShown(All());
      EXPECT_EQ(colour(0), 0xA0D0F0u);
      const RECTL part = {40, 16, 360, 136};
      ASSERT_TRUE(View(part));
      ExpectShown(part);
      // Without the film the painted screen is seen again, and the view has to drop the film, too.
      ASSERT_EQ(film->HideOverlay(*screen), DD_OK);
      ExpectShown(part);
      ASSERT_TRUE(Switch(1, FALSE));
      // Lets the board catch up before the second head's own film is looked for.
      Shown();
      EXPECT_EQ(colour(1), 0xC0E0B0u);
    }
  }
  End();
}

// With a smaller mode the view has to do with less of the desktop, and the film in it becomes larger.
TEST_F(ScaledOutput, FollowsFilmsIntoSmallerModes) {
  for (const bool hasUnits : {true, false}) {
    SCOPED_TRACE(hasUnits);
    // Without units Start also sets the option for overlay emulation, so both ways of showing
    // films go through the same steps.
    hasOverlays = hasUnits;
    Start({640, 480});
    ASSERT_TRUE(session->heads[0]->EnableDirectDraw());
    ASSERT_TRUE(View(All()) && Switch(1, TRUE));
    {
      host::DirectDraw directDraw(*session->heads[0]);
      const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
      const auto film = directDraw.Create({.width = 100,
                                           .height = 80,
                                           .format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF),
                                           .caps = DDSCAPS_OVERLAY});
      ASSERT_TRUE(screen && film);
      EXPECT_EQ(screen->Fill(All(), 0x404040), DD_OK);
      EXPECT_EQ(film->Fill({0, 0, 100, 80}, 0xE0B090), DD_OK);
      ASSERT_EQ(film->UpdateOverlay(*screen, {40, 40, 140, 120}, {0, 0, 100, 80}), DD_OK);
      ExpectShown(All());
      // From 640 x 480 to 320 x 240 the view goes from half size to full size, and the film in it
      // from 50 x 40 to 100 x 80.
      EXPECT_EQ(session->Ask(kSetMode, {0, 0, kShownWidth, kShownHeight, 32, 0, 0})[0], 1u);
      // All() would still give the size that Start was called with.
      ExpectShown({0, 0, kShownWidth, kShownHeight});
    }
    End();
  }
}

// With a larger mode of the view a film has many more lines there than on its own output.
TEST_F(ScaledOutput, EnlargesFilms) {
  Start({80, 60});
  ASSERT_TRUE(session->heads[0]->EnableDirectDraw());
  {
    host::DirectDraw directDraw(*session->heads[0]);
    const auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
    const auto film = directDraw.Create({.width = 80,
                                         .height = 60,
                                         .format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF),
                                         .caps = DDSCAPS_OVERLAY});
    ASSERT_TRUE(screen && film);
    // Two colours, split at row 30, show whether the enlarged film has its rows in place.
    ASSERT_TRUE(film->Fill({0, 0, 80, 30}, 0xE0B090) == DD_OK && film->Fill({0, 30, 80, 60}, 0xA0D0F0) == DD_OK);
    ASSERT_EQ(film->UpdateOverlay(*screen, All(), All()), DD_OK);
    // The view starts at the desktop's own size and then grows four times each way while it's on,
    // so 60 rows of the film become 240. ExpectShown reckons with the larger size, and is called
    // after that.
    shownSize = {80, 60};
    ASSERT_TRUE(View(All()) && Switch(1, TRUE));
    shownSize = {kShownWidth, kShownHeight};
    ASSERT_TRUE(View(All()));
    ExpectShown(All());
  }
  End();
}

// So is what OpenGL programs show, draw and write there.
TEST_F(ScaledOutput, FollowsOpenGlPrograms) {
  Start();
  ASSERT_TRUE(session->heads[0]->EnableDirectDraw());
  ASSERT_TRUE(View(All()) && Switch(1, TRUE));
  {
    // The window is 200 x 150 at 20, 20. The clears below count from its corner, but the copy at
    // the end names it in desktop coordinates.
    client::Program program(*session, {20, 20, 220, 170});
    program.Open(400, 200);
    ExpectShown(All());
    ASSERT_EQ(program.Send(client::Program::Clear(0x804020, {0, 0, 200, 150})), 0u);
    ASSERT_EQ(program.Present(200, 150), 0u);
    ExpectShown(All());
    // Clears the front buffer itself, so no Present follows, and the view still has to show it.
    ASSERT_EQ(program.Send(host::GlCommands()
                               .Drawables(client::kFront, client::kDepth)
                               .Clear(D3DCLEAR_TARGET, 0x205080, {0, 0, 200, 150})),
              0u);
    ExpectShown(All());
    auto* pixels = static_cast<uint32_t*>(program.process.Allocate(200 * 150 * 4));
    std::fill_n(pixels, 200 * 150, 0x60A030);
    ClientCopyPixels copy;
    copy.copy.resource = client::kFront;
    copy.copy.area = copy.copy.bitmap = {20, 20, 220, 170};
    copy.copy.address = reinterpret_cast<uint32_t>(pixels);
    copy.copy.rowLength = 200;
    copy.copy.isUpload = 1;
    copy.copy.sizeCode = 2;
    ASSERT_EQ(program.Ask(copy), 0u);
    ExpectShown(All());
  }
  End();
}

TEST_F(ScaledOutput, ShowsColourBars) {
  Start();
  host::Brush brush(0xFFFFFF);
  // White is the desktop that has to come back when the bars end.
  host::Canvas(*session->heads[0]->Surface()).Fill(All(), brush);
  // Until the second output's view ends, the bars have to wait for their first frame.
  ASSERT_TRUE(View(All()) && Switch(1, TRUE) && Switch(0, TRUE, kConfigColourBars) && Switch(1, FALSE));
  const host::Picture picture = Shown(0);
  ASSERT_EQ(picture.width * 3, picture.height * 4);
  // The bars are laid out on a grid of 142 x 107 units, whatever the output's size: seven bars of
  // 20 leave one unit of rim on either side.
  const auto at = [&](double x, double y) {  // of the picture as it is drawn
    return host::NarrowColour(picture.At(uint32_t(x * picture.width / 142), uint32_t(y * picture.height / 107)));
  };
  constexpr uint32_t kColours[] = {0xFFFFFF, 0xFFFF00, 0x00FFFF, 0x00FF00, 0xFF00FF, 0xFF0000, 0x0000FF};
  constexpr uint32_t kBelow[] = {0x0000FF, 0, 0xFF00FF, 0, 0x00FFFF, 0, 0xFFFFFF};
  for (uint32_t bar = 0; bar < 7; ++bar) {
    // 11 + 20 * bar is the middle of a bar. Rows 4 and 66 lie in the tall bars, 75 in the strip
    // below them, and 84 and 101 in the lowest one.
    for (const uint32_t y : {4, 66}) EXPECT_EQ(at(11 + 20 * bar, y), kColours[bar]) << bar;
    EXPECT_EQ(at(11 + 20 * bar, 75), kBelow[bar]) << bar;
  }
  constexpr std::pair<uint32_t, uint32_t> kLast[] = {
      {13, 0x083E59}, {38, 0xFFFFFF}, {63, 0x3A0080}, {80, 0}, {137, 0}};
  for (const auto& [x, colour] : kLast) {
    for (const uint32_t y : {84, 101}) EXPECT_EQ(at(x, y), colour) << x;
  }
  EXPECT_EQ(host::NarrowColour(picture.At(0, 0)), 0xD4D0C8u);
  EXPECT_EQ(host::NarrowColour(picture.At(picture.width - 1, picture.height - 1)), 0xD4D0C8u);
  // Nothing else comes in beside them.
  EXPECT_FALSE(Switch(1, TRUE));
  // The refused view mustn't disturb the bars either.
  EXPECT_EQ(Shown(0).pixels, picture.pixels);
  ASSERT_TRUE(Switch(0, FALSE, kConfigColourBars));
  EXPECT_EQ(host::NarrowColour(session->board.Look(0).At(100, 100)), 0xFFFFFFu);
  End();
}

// Each head can show the other one's desktop, and either may leave the board while it does.
TEST_F(ScaledOutput, EndsWithEitherHead) {
  Start();
  for (uint32_t onHead : {1, 0}) {
    for (uint32_t leaves : {0, 1}) {
      SCOPED_TRACE(testing::Message() << "head " << onHead << ", " << leaves << " leaves");
      ASSERT_TRUE(View(All(), onHead) && Switch(onHead, TRUE));
      host::Brush brush(0x4080C0);
      // Drawn on the desktop that is viewed, not on that of the output's own head.
      host::Canvas(*session->heads[1 - onHead]->Surface()).Fill({20, 20, 300, 150}, brush);
      ExpectShown(All(), onHead);
      const DHPDEV device = session->heads[leaves]->Pdev();
      ASSERT_TRUE(DrvAssertMode(device, FALSE));
      // Looked at without a check, as what is there depends on which head left. The board just has
      // to go on.
      Shown(onHead);
      ASSERT_TRUE(DrvAssertMode(device, TRUE));
      host::Canvas(*session->heads[1 - onHead]->Surface()).Fill({40, 20, 200, 190}, brush);
      // The first head's desktop may change its mode under a view.
      if (leaves == 0 && onHead == 1) ExpectShown(All(), onHead);
      else Shown(onHead);
      // If the output's own head goes, the output is dark and has a width of 0. If the viewed one
      // goes, the output shows its own 400 columns.
      session->DisableHead(leaves);
      // The view gives way to the output's own desktop.
      EXPECT_EQ(Shown(onHead).width, leaves == onHead ? 0u : 400u);
      ASSERT_TRUE(Enable(leaves));
      // The answer isn't checked, since the view may have ended with the head.
      Switch(onHead, FALSE);
      for (uint32_t output : {0, 1}) EXPECT_EQ(session->board.Look(output).width, 400u) << output;
    }
  }
  End();
}

// A head's own desktop goes to the other output, which gets its desktop back.
TEST_F(ScaledOutput, GivesTheOutputBack) {
  Start();
  enum Change { kSwitchedOff, kFollowsOther, kDisabled };
  for (const Change change : {kSwitchedOff, kFollowsOther, kDisabled}) {
    SCOPED_TRACE(change);
    host::Brush first(0x4080C0), second(0x102030);
    host::Canvas(*session->heads[0]->Surface()).Fill(All(), first);
    host::Canvas(*session->heads[1]->Surface()).Fill(All(), second);
    // Head 0 is asked to view itself, so its desktop is on both outputs and covers the second
    // one's.
    ASSERT_TRUE(View(All(), 0, 0) && Switch(0, TRUE));
    EXPECT_EQ(host::NarrowColour(Shown(1).At(160, 120)), 0xC08040u);
    EXPECT_EQ(host::NarrowColour(session->board.Look(0).At(160, 120)), 0xC08040u);
    // The order of the changes matters: nothing enables head 0 again after the last one.
    if (change == kSwitchedOff) ASSERT_TRUE(Switch(0, FALSE));
    else if (change == kFollowsOther) ASSERT_TRUE(View(All(), 0, 1) && Switch(0, TRUE));
    else session->DisableHead(0);
    const host::Picture picture = session->board.Look(1);
    ASSERT_EQ(picture.width, 400u);
    EXPECT_EQ(host::NarrowColour(picture.At(160, 120)), 0x302010u);
  }
  End();
}

// The next desktop waits for its mode below the view, or above it.
TEST_F(ScaledOutput, UncoversTheOldDesktop) {
  Start();
  host::ControlPanel panel(*session->driver, *session->heads[0]);
  for (const bool isChosenFirst : {true, false}) {
    for (const bool isSwitched : {true, false}) {  // or the desktop that it shows goes
      SCOPED_TRACE(testing::Message() << isChosenFirst << isSwitched);
      host::Brush first(0x4080C0), second(0x102030);
      host::Canvas(*session->heads[0]->Surface()).Fill(All(), first);
      host::Canvas(*session->heads[1]->Surface()).Fill(All(), second);
      // The feature is switched either before the view covers the output or, below, under a view
      // that is already there.
      ASSERT_TRUE(!isChosenFirst || panel.SwitchFeature(kFeatureWide, true).isDone);
      ASSERT_TRUE(View(All(), 0, 1) && Switch(0, TRUE));
      EXPECT_EQ(host::NarrowColour(Shown(0).At(160, 120)), 0x302010u);
      ASSERT_TRUE(isChosenFirst || panel.SwitchFeature(kFeatureWide, true).isDone);
      if (isSwitched) ASSERT_TRUE(Switch(0, FALSE));
      else session->DisableHead(1);
      const host::Picture picture = Shown(0);
      // 400 columns and the first colour mean that the output is back at its own desktop as it
      // was.
      ASSERT_EQ(picture.width, 400u);
      EXPECT_EQ(host::NarrowColour(picture.At(160, 120)), 0xC08040u);
      ASSERT_TRUE(panel.SwitchFeature(kFeatureWide, false).isDone);
      // Head 1 was disabled in this round, and the next one needs its desktop.
      ASSERT_TRUE(isSwitched || Enable(1));
    }
  }
  End();
}

// The output's own desktop was zoomed, or still is, and the pointer moves there.
TEST_F(ScaledOutput, ShowsItsPartBesideAZoom) {
  Start();
  const RECTL part = {40, 16, 360, 136};
  {
    Artist artist(*session->heads[0], 1 + Given("SEED")), other(*session->heads[1], 2 + Given("SEED"));
    other.Draw(20);
    host::ControlPanel panel(*session->driver, *session->heads[1]);
    for (const uint32_t factor : {1, 2}) {
      SCOPED_TRACE(factor);
      // Going to 2 first gives a desktop that was zoomed and is back at 1, and in the second round
      // one that still is zoomed.
      ASSERT_TRUE(panel.Zoom(2) && panel.Zoom(factor));
      const std::vector<uint32_t> own = Shown().pixels;
      ASSERT_TRUE(View(part) && Switch(1, TRUE));
      artist.Draw(20);
      ExpectShown(part);
      // Columns 390 and 5 are near both edges of the second desktop. The view on its output
      // mustn't move with the pointer there.
      for (const LONG x : {390, 5}) DrvMovePointer(session->heads[1]->Surface(), x, 100, nullptr);
      ExpectShown(part);
      ASSERT_TRUE(Switch(1, FALSE));
      // Not just the zoom but also the part that it showed has to be back.
      EXPECT_TRUE(Shown().pixels == own);
    }
  }
  End();
}

// A program on the second desktop sets its own, and ends while the output shows something else.
TEST_F(ScaledOutput, ForgetsTheRampsOfPrograms) {
  Start();
  host::Brush grey(0x808080);
  for (const uint32_t head : {0, 1}) host::Canvas(*session->heads[head]->Surface()).Fill(All(), grey);
  const auto load = [&](bool isInverted) {
    GammaRamp256 ramp;
    // 257 * 255 is 65535, so the plain ramp covers 16 bits evenly. The other one falls, and takes
    // the grey of 128 to 255 - 64 = 191, which can be seen.
    for (uint32_t i = 0; i < 256; ++i)
      ramp.red[i] = ramp.green[i] = ramp.blue[i] = 257 * (isInverted ? 255 - i / 2 : i);
    return DrvIcmSetDeviceGammaRamp(session->heads[1]->Pdev(), 1, &ramp);
  };
  const auto centre = [&] { return Shown().At(kShownWidth / 2, kShownHeight / 2); };
  const uint32_t before = centre();
  for (const uint32_t onHead : {1, 0}) {
    SCOPED_TRACE(onHead);
    EXPECT_TRUE(load(true));
    EXPECT_NE(centre(), before);
    // Both rounds put the first desktop on the second output, from head 1 and from head 0 itself,
    // so centre can look at the same output throughout.
    ASSERT_TRUE(View(All(), onHead, 0) && Switch(onHead, TRUE));
    // The plain ramp is loaded while the view covers the second desktop. If that were lost, the
    // desktop would come back with the falling one.
    EXPECT_TRUE(load(false));
    EXPECT_EQ(centre(), before);
    ASSERT_TRUE(Switch(onHead, FALSE));
    EXPECT_EQ(centre(), before);
  }
  End();
}

// There is room for one view. Where the other head's is refused, the first one stays.
TEST_F(ScaledOutput, KeepsTheOldViewWhenTheNextIsRefused) {
  Start();
  host::Brush first(0x4080C0), second(0x102030);
  host::Canvas(*session->heads[0]->Surface()).Fill(All(), first);
  host::Canvas(*session->heads[1]->Surface()).Fill(All(), second);
  constexpr uint32_t kFirst = 0xC08040, kSecond = 0x302010;
  // The middle of each output, or 0 for one without a picture.
  const auto centres = [&] {
    Shown();
    std::array<uint32_t, 2> colours;
    for (uint32_t output : {0, 1}) {
      const host::Picture picture = session->board.Look(output);
      colours[output] = picture.width ? host::NarrowColour(picture.At(picture.width / 2, picture.height / 2)) : 0;
    }
    return colours;
  };
  // Both heads have a view to show, but just head 1 is switched on, so both outputs show the first
  // desktop.
  ASSERT_TRUE(View(All(), 0) && View(All(), 1) && Switch(1, TRUE));
  for (const bool isRefused : {true, false}) {
    // Marks the answer as invalid when a following layout is asked for head 1, which has to be
    // enough to make the switch of head 0 fail.
    session->miniport.AlterReply(kRequestQueryConfig, [=](host::Reply& reply) {
      const auto& asked = *static_cast<const QueryConfigRequest*>(reply.input);
      if (isRefused && asked.key == kLayoutFollow && asked.head == 1)
        reinterpret_cast<QueryConfigReply*>(&reply.bytes[0])->valid = 0;
    });
    EXPECT_EQ(centres(), (std::array{kFirst, kFirst}));
    // The round without a refusal comes second, so the view moves to head 0 after the old one has
    // been seen to stay. From then on both outputs show the second desktop.
    EXPECT_EQ(Switch(0, TRUE), BOOL(!isRefused));
  }
  EXPECT_EQ(centres(), (std::array{kSecond, kSecond}));
  // Nor does it end when an output can't be set.
  for (const uint32_t k : {1, 2}) {
    // Refuses the first and then the second request of this kind, so the change breaks off at two
    // different points.
    session->miniport.RefuseRequest(k, kRequestApplyConfigEx);
    EXPECT_FALSE(Switch(1, TRUE)) << k;
    EXPECT_EQ(centres(), (std::array{kSecond, kSecond})) << k;
  }
  End();
}

// Whatever is refused, both heads go on, and the next time it works. Who is told that there is a view can see it.
TEST_F(ScaledOutput, SurvivesRefusals) {
  // 160 x 120 has the output's proportions, so a view fills it without black edges.
  Start({160, 120, 8});
  host::Brush white(0xFFFFFF), brush(0x4080C0);
  ASSERT_TRUE(View(All()));
  for (const bool isRequest : {false, true}) {
    host::Canvas(*session->heads[0]->Surface()).Fill(All(), white);
    bool hasRefused = true;
    // Each round refuses the k-th allocation or request. The loop ends with the first k that isn't
    // reached, so by then the refusal has moved through all the steps before it.
    for (uint32_t k = 1; hasRefused; ++k) {
      if (isRequest) session->miniport.RefuseRequest(k);
      else host::RefuseAllocation(k);
      const BOOL isDone = Switch(1, TRUE);
      DrvSynchronizeSurface(session->heads[0]->Surface(), nullptr, DSS_TIMER_EVENT);
      // Read before the refusals are taken back, which in turn happens before Shown, whose own
      // work has to succeed.
      hasRefused = isRequest ? session->miniport.HasRefused() : host::AllocationsAsked() >= k;
      session->miniport.RefuseRequest(0);
      host::RefuseAllocation(0);
      // A switch that reports success has to show white, and one that reports failure the second
      // desktop, which nothing here has painted and is black.
      EXPECT_EQ(host::NarrowColour(Shown().At(80, 60)), isDone ? 0xFFFFFFu : 0u) << isRequest << ", " << k;
      // The answer isn't checked, as there may be nothing to switch off after a failure.
      Switch(1, FALSE);
      EXPECT_EQ(session->board.Look(0).width, 160u) << k;
    }
    // No refusal may leave something behind that blocks this switch.
    ASSERT_TRUE(Switch(1, TRUE));
    host::Canvas(*session->heads[0]->Surface()).Fill({20, 20, 100, 80}, brush);
    ExpectShown(All());
    ASSERT_TRUE(Switch(1, FALSE));
  }
  End();
}
