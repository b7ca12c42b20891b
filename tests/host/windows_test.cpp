// The graphics engine's windows, as a driver that follows them sees them.
#include "host/engine/windows.h"

#include <gtest/gtest.h>

#include "host/engine/books.h"

namespace {

std::vector<ULONG> told;
WNDOBJ seen;
std::vector<RECTL> visible;

// Keeps a copy of the object, since the tests look at it after the call has returned. The visible
// rectangles are gathered anew only when the client region alone has changed.
void DDICALL OnChange(WNDOBJ* object, ULONG changes) {
  told.push_back(changes);
  seen = *object;
  if (changes != WOC_RGN_CLIENT) return;
  visible.clear();
  // With room for two rectangles a region of more takes several calls. The last batch is added as
  // well, because the loop looks at the result only afterwards.
  struct { ULONG count; RECTL rectangles[2]; } batch;
  WNDOBJ_cEnumStart(object, CT_RECTANGLES, CD_ANY, 0);
  for (BOOL more = TRUE; more;) {
    more = WNDOBJ_bEnum(object, sizeof batch, &batch.count);
    visible.insert(visible.end(), batch.rectangles, batch.rectangles + batch.count);
  }
}

void DDICALL OnOtherChange(WNDOBJ*, ULONG) {}

}  // namespace

TEST(DesktopWindows, TellTheirFollowerWhereTheyAre) {
  const host::Books books;
  SURFOBJ desktop = {};
  desktop.sizlBitmap = {640, 480};
  host::Window window(desktop, {10, 10, 110, 60});
  for (const bool isTold : {false, true}) {
    told.clear();
    host::deletedFollowersAreTold = isTold;
    WNDOBJ* object = EngCreateWnd(&desktop, window.Handle(), OnChange, WO_RGN_CLIENT, 0);
    ASSERT_NE(object, nullptr);
    // The same function cannot follow a window twice, but another function gets an object of its
    // own.
    EXPECT_EQ(EngCreateWnd(&desktop, window.Handle(), OnChange, WO_RGN_CLIENT, 0), kWndTracked);
    WNDOBJ* other = EngCreateWnd(&desktop, window.Handle(), OnOtherChange, WO_RGN_CLIENT, 0);
    EXPECT_TRUE(other && other != kWndTracked && other != object);
    EngDeleteWnd(other);
    EXPECT_EQ(EngCreateWnd(&desktop, reinterpret_cast<HWND>(1), OnChange, WO_RGN_CLIENT, 0), nullptr);
    WNDOBJ_vSetConsumer(object, &told);

    // Takes away the cover that the pass before has left over the whole desktop.
    window.Cover({});
    window.Move({-10, 0, 90, 100});
    EXPECT_EQ(seen.pvConsumer, &told);
    EXPECT_EQ(seen.rclClient.left, -10);
    EXPECT_EQ(seen.coClient.iDComplexity, DC_RECT);  // a part lies beside the desktop
    window.Cover({{20, 20, 40, 40}});
    EXPECT_EQ(seen.coClient.iDComplexity, DC_COMPLEX);
    LONG pixels = 0;
    for (const RECTL& r : visible) pixels += (r.right - r.left) * (r.bottom - r.top);
    // Of the window's 100 columns ten lie left of the desktop, and the cover takes 20 by 20
    // pixels: 8600 remain.
    EXPECT_EQ(pixels, 90 * 100 - 20 * 20);
    window.Cover({{0, 0, 640, 480}});
    EXPECT_EQ(seen.coClient.rclBounds.right, 0);
    EngDeleteWnd(object);
    // Four calls come from Cover and Move, and the fifth from the deletion, if that is told.
    EXPECT_EQ(told.size(), isTold ? 5u : 4u);
  }
  host::deletedFollowersAreTold = false;

  EXPECT_NE(EngCreateWnd(&desktop, window.Handle(), OnChange, WO_RGN_CLIENT, 0), nullptr);
  window.Close();
  // Closing the window tells the follower of the end even though the setting for deleted followers
  // is off.
  EXPECT_EQ(told.back(), WOC_DELETE);
  EXPECT_EQ(books.Left(), "");
}
