// A board, desktops on which each pixel is another one, and a control panel for each.
#pragma once

#include <algorithm>
#include <optional>
#include <sstream>
#include <string>

#include "host/engine/drawing.h"
#include "host/engine/pixels.h"
#include "host/panel/panel.h"
#include "tests/session/session.h"

// Compares what each output shows with the piece of the desktop that the panel reports for it.
// Start fills the session and shows a painted desktop on each head, so it comes before Panel,
// Paint and Difference, which use that session. Difference gives an empty text when everything
// fits. TearDown unloads and expects nothing to be left behind.
class PanelTest : public testing::Test {
 public:
  static constexpr LONG kWidth = 160, kHeight = 96;

 protected:
  static host::BoardProfile Profile(uint32_t heads, uint32_t outputs = 0) {
    host::BoardProfile profile = host::PlainProfile(heads);
    profile.miniport.outputs = outputs;
    profile.miniport.modes = {{kWidth, kHeight, 60}, {kWidth, kHeight, 75}, {128, 96, 60}};
    profile.miniport.parameters[kParameterSideBySide] = 1;
    return profile;
  }
  void Start(const host::BoardProfile& profile) {
    session.emplace(profile);
    host::RefuseAllocation(1);  // without its pools the driver asks for the smallest object, and has to give it back
    ASSERT_TRUE(session->Load());
    for (uint32_t head = 0; head < profile.miniport.heads; ++head) ASSERT_TRUE(Show(head, kWidth, kHeight));
  }
  void TearDown() override {
    if (!session) return;
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }

  // Each pixel is another one.
  bool Show(uint32_t head, uint32_t width, uint32_t height) {
    // Disabling first lets a test call this again for a head that already runs, to give it another
    // size.
    session->DisableHead(head);
    if (!session->EnableHead(head, host::Mode(width, height, 32)) || !session->heads[head]->EnableSurface())
      return false;
    Paint(head);
    return true;
  }
  void Paint(uint32_t head) {
    SURFOBJ* desktop = session->heads[head]->Surface();
    const SIZEL size = desktop->sizlBitmap;
    host::Bitmap picture(*session->heads[head], size.cx, size.cy, host::Keeper::Engine);
    // The odd factor scatters neighbours over the 24 bits that the shift leaves: 1 gives 0x9E3779,
    // 2 gives 0x3C6EF3. Adding the head moves the picture by one pixel, so the same place differs
    // between heads.
    for (ULONG i = 0; i < picture->cjBits / 4; ++i)
      reinterpret_cast<uint32_t*>(picture.Bytes())[i] = (i + head) * 2654435761u >> 8;
    host::Canvas(*desktop).Copy({0, 0, size.cx, size.cy}, picture, {0, 0});
  }
  host::ControlPanel Panel(uint32_t head = 0) { return host::ControlPanel(*session->driver, *session->heads[head]); }

  // The panel cuts the picture at the rectangles that it is told: is each piece what that output shows?
  std::string Difference(uint32_t head, uint32_t pieces, uint32_t quarterTurns = 0) {
    host::ControlPanel panel = Panel(head);
    uint32_t* const desktop = panel.CopyDesktop();
    if (!desktop) return "no desktop";
    const SIZEL size = session->heads[head]->Surface()->sizlBitmap;
    // Takes a place in the turned picture back to the desktop. With one quarter turn on 160 x 96,
    // 0, 0 comes from 0, 95, which is word 95 * 160 = 15200.
    const auto pixelOf = [&](LONG x, LONG y) {
      const POINTL at[] = {{x, y}, {y, size.cy - 1 - x}, {size.cx - 1 - x, size.cy - 1 - y}, {size.cx - 1 - y, x}};
      return desktop[at[quarterTurns].y * size.cx + at[quarterTurns].x] & 0xFFFFFF;
    };
    std::ostringstream difference;
    for (const host::ControlPanel::Output& output : panel.Outputs()) {
      if (!output.isOwn) continue;
      --pieces;
      const RECTL& part = output.shown;
      const host::Picture shown = session->board.Look(output.number);
      // A part 80 wide on an output 160 wide has zoom 2. An empty part doesn't divide by zero, and
      // a part wider than the output gives 0, which is reported below.
      const uint32_t zoom = shown.width / std::max<LONG>(part.right - part.left, 1);
      if (!zoom || shown.width != zoom * (part.right - part.left) || shown.height != zoom * (part.bottom - part.top)) {
        difference << "output " << output.number << " shows " << shown.width << " x " << shown.height << ", told "
                   << part.left << ", " << part.top << " to " << part.right << ", " << part.bottom << "; ";
        continue;
      }
      for (uint32_t i = 0, count = 0; i < shown.pixels.size() && !count; ++i) {
        const uint32_t x = part.left + i % shown.width / zoom, y = part.top + i / shown.width / zoom;
        if (host::NarrowColour(shown.pixels[i]) == pixelOf(x, y)) continue;
        difference << "output " << output.number << " shows something else than " << x << ", " << y << " at "
                   << i % shown.width << ", " << i / shown.width << "; ";
        ++count;
      }
    }
    host::Process::Current().Free(desktop);
    // Counted down from the expected number, so one output too many wraps around and is printed as
    // -1.
    if (pieces) difference << "pieces too few: " << int(pieces);
    return difference.str();
  }

  std::optional<Session> session;
};
