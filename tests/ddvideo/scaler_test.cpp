// The second output shows a part of the first head's desktop in its own size.
#include <algorithm>

#include "driver/core/device_lock.h"
#include "driver/display/config_manager.h"
#include "driver/display/pan_viewport.h"
#include "host/engine/drawing.h"
#include "tests/session/session.h"

namespace {

constexpr LONG kWidth = 400, kHeight = 200;      // of the desktop
constexpr uint32_t kShownWidth = 320, kShownHeight = 240;  // of the output

class ScaledOutput : public testing::Test {
 protected:
  void Start(uint32_t bits = 32) {
    host::BoardProfile profile = host::PlainProfile(2);
    profile.miniport.modes = {{kShownWidth, kShownHeight, 60}, {kWidth, kHeight, 60}};
    session = std::make_unique<Session>(profile);
    ASSERT_TRUE(session->Load());
    for (uint32_t head : {0, 1})
      ASSERT_TRUE(session->EnableHead(head, host::Mode(kWidth, kHeight, bits)) && session->heads[head]->EnableSurface());
  }
  void End() {
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
  BOOL Switch(BOOL enable) {
    const CDevLockGuard lock(session->Pdev());
    return DisplaySetConfigType(session->Pdev()->displayConfigs, session->Pdev(1)->displayHead, enable, kConfigPartnerView);
  }
  BOOL View(const RECTL& view) {
    PartnerViewParameters asked = {};
    asked.view = view;
    asked.bounds = {0, 0, kWidth, kHeight};
    asked.panMode = kPanOff;
    const CDevLockGuard lock(session->Pdev());
    return DisplayApplyConfig(session->Pdev()->displayConfigs, session->Pdev(1)->displayHead, kConfigPartnerView, &asked);
  }
  host::Picture Shown() {
    DrvSynchronizeSurface(session->heads[0]->Surface(), nullptr, DSS_TIMER_EVENT);
    session->board.Run();
    for (int i = 0; i < 2; ++i) session->board.Blank(1);
    return session->board.Look(1);
  }

  // Flat areas have their colours, edges lie within a pixel, and what the view's proportions leave is black.
  void ExpectShown(const RECTL& view) {
    const host::Picture shown = Shown(), desktop = session->board.Look(0);
    ASSERT_EQ(shown.width, kShownWidth);
    ASSERT_EQ(shown.height, kShownHeight);
    const LONG width = view.right - view.left, height = view.bottom - view.top;
    const double scale = std::min(double(kShownWidth) / width, double(kShownHeight) / height);
    const double left = (kShownWidth - width * scale) / 2, top = (kShownHeight - height * scale) / 2;
    const double reach = 1 / scale + 1;
    uint32_t wrong = 0;
    for (LONG y = 0; y < LONG(kShownHeight); ++y)
      for (LONG x = 0; x < LONG(kShownWidth); ++x) {
        const double u = (x + 0.5 - left) / scale, v = (y + 0.5 - top) / scale;
        const bool isNearEdge = std::min({u, v, width - u, height - v}) < 2 * reach;
        const bool isOutside = u < 0 || v < 0 || u >= width || v >= height;
        if (isNearEdge && !isOutside) continue;
        for (uint32_t channel : {0, 8, 16}) {
          const LONG found = host::NarrowColour(shown.At(x, y)) >> channel & 0xFF;
          LONG least = isOutside ? 0 : 255, most = 0;
          for (LONG b = LONG(v - reach); !isOutside && b <= LONG(v + reach); ++b)
            for (LONG a = LONG(u - reach); a <= LONG(u + reach); ++a) {
              const LONG colour = host::NarrowColour(desktop.At(view.left + a, view.top + b)) >> channel & 0xFF;
              least = std::min(least, colour);
              most = std::max(most, colour);
            }
          if ((found < least - 3 || found > most + 3) && !wrong++)
            ADD_FAILURE() << found << " at " << x << ", " << y << ", and not " << least << " to " << most;
        }
      }
    EXPECT_EQ(wrong, 0u);
  }

  std::unique_ptr<Session> session;
};

}  // namespace

TEST_F(ScaledOutput, ShowsThePartOfTheDesktop) {
  Start();
  ASSERT_TRUE(View({0, 0, kWidth, kHeight}) && Switch(TRUE));
  host::Canvas desktop(*session->heads[0]->Surface());
  for (uint32_t frame = 0; frame < 6; ++frame) {
    host::Brush left(0x102030 * frame), right(0xFFFFFF - 0x102030 * frame);
    desktop.Fill({0, 0, kWidth / 2, kHeight}, left);
    desktop.Fill({kWidth / 2, 20, kWidth, kHeight - 30}, right);
    ExpectShown({0, 0, kWidth, kHeight});
  }
  ASSERT_TRUE(Switch(FALSE));
  EXPECT_EQ(session->board.Look(1).width, uint32_t(kWidth));
  End();
}
