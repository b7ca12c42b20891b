/*
 * Runs the driver's entry points against a simulated board and miniport, and checks the records
 * they fill, the requests they send and what they leave behind. A test with a Session shapes what
 * the miniport offers, then calls Load, EnableHead and, where the head has to be lit,
 * EnableSurface. The heads hold what the graphics engine was told, while Pdev() shows the driver's
 * own state, and the two may differ. DdiSlotTable is shared by all sessions and outlives them.
 */
#include "driver/core/entries.h"

#include <atomic>
#include <cstring>
#include <map>
#include <string_view>
#include <thread>
#include <vector>

#include "driver/core/device_lock.h"
#include "driver/core/shared_blocks.h"
#include "driver/ddvideo/driver_info.h"
#include "tests/session/session.h"

TEST(Entry, WantsRoomForItsRecord) {
  const host::Books books;
  // The sevens are a marker: a refused call must leave them alone, and an accepted one writes over
  // them.
  DRVENABLEDATA data = {7, 7, nullptr};
  // With 32-bit pointers the record is three fields of 4 bytes, so 11 is one byte short and 12
  // just enough.
  EXPECT_FALSE(DrvEnableDriver(0x30000, 11, &data));
  EXPECT_EQ(data.iDriverVersion, 7u);
  EXPECT_EQ(books.Left(), "");
  EXPECT_TRUE(DrvEnableDriver(0x30000, 12, &data));
  EXPECT_EQ(data.iDriverVersion, 0x30000u);
  EXPECT_EQ(data.c, 36u);
  DrvDisableDriver();
  EXPECT_EQ(books.Left(), "");
}

TEST(Entry, SmallRepliesAskNothing) {
  Session session;
  ASSERT_TRUE(session.Load());
  host::Display display(*session.driver, static_cast<DEVICE_OBJECT*>(session.miniport.Device()));
  // One byte short each time: a 32-bit GDIINFO has 304 bytes and a DEVINFO 300. Both sizes must be
  // checked before the miniport is asked for anything.
  EXPECT_FALSE(display.EnablePdev(host::Mode(1024, 768, 32), 303));
  EXPECT_FALSE(display.EnablePdev(host::Mode(1024, 768, 32), sizeof(GDIINFO), 299));
  EXPECT_EQ(session.miniport.Requests(), 0u);
}

TEST(Entry, DescribesTheMode) {
  struct Case { uint32_t bits, switch177, colours, halftone, dither, caps, caps2, surfaceCode; };
  constexpr uint32_t kEvery = 0xFFFFFFFF;
  // Among the 8-bit rows only a switch of 1 leads to 256 colours and a DAC of 0 bits. With 3 there
  // are 20 colours, as with 0.
  for (const Case& test : {
           Case{8, 0, 20, 4, BMF_8BPP, 0x94520, 0x1A0, 17},
           Case{8, 1, 256, 4, BMF_8BPP, 0x14500, 0x1B0, 17},
           Case{8, 3, 20, 4, BMF_8BPP, 0x94520, 0x1B0, 17},
           Case{16, 0, kEvery, 5, BMF_16BPP, 0x1014500, 0x1B0, 40},
           Case{32, 0, kEvery, 7, BMF_32BPP, 0x1014500, 0x1B0, 50},
       }) {
    SCOPED_TRACE(test.bits);
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.parameters = {{kParameterGreyPalette, test.switch177}, {kParameterHasGreyPalette, 1}};
    Session session(profile);
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0, host::Mode(800, 600, test.bits)));
    const GDIINFO& gdi = session.heads[0]->GdiInfo();
    const DEVINFO& dev = session.heads[0]->DevInfo();
    EXPECT_EQ(gdi.ulHorzRes, 800u);
    EXPECT_EQ(gdi.ulPanningVertRes, 600u);
    EXPECT_EQ(gdi.cBitsPixel, test.bits);
    EXPECT_EQ(gdi.ulNumColors, test.colours);
    EXPECT_EQ(gdi.ulDACGreen, test.switch177 == 1 ? 0u : 8u);
    EXPECT_EQ(gdi.ulHTOutputFormat, test.halftone);
    EXPECT_EQ(dev.iDitherFormat, test.dither);
    EXPECT_EQ(dev.flGraphicsCaps, test.caps);
    EXPECT_EQ(dev.flGraphicsCaps2, test.caps2);
    EXPECT_EQ(session.Pdev()->surfaceCode, test.surfaceCode);
  }
}

// The graphics engine mixes colours, scales fonts and draws dashes by these.
TEST(Entry, DescribesItself) {
  Session session;
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(800, 600, 32)));
  // What isn't set below is expected to be 0, as the whole record is compared.
  GDIINFO gdi = {};
  gdi.ulVersion = 0x4000;
  gdi.ulTechnology = 1;
  gdi.ulHorzSize = 320;
  gdi.ulVertSize = 240;
  gdi.ulHorzRes = gdi.ulPanningHorzRes = 800;
  gdi.ulVertRes = gdi.ulPanningVertRes = 600;
  gdi.cBitsPixel = 32;
  gdi.cPlanes = 1;
  gdi.ulNumColors = 0xFFFFFFFF;
  gdi.ulLogPixelsX = gdi.ulLogPixelsY = host::Mode(800, 600, 32).dmLogPixels;
  gdi.flTextCaps = 0x2000;
  gdi.ulDACRed = gdi.ulDACGreen = gdi.ulDACBlue = 8;
  gdi.ulAspectX = gdi.ulAspectY = 36;
  // The diagonal of a 36 by 36 square: 36 times the root of 2 is 50.9.
  gdi.ulAspectXY = 51;
  gdi.xStyleStep = gdi.yStyleStep = 1;
  gdi.denStyleStep = 3;
  // Four decimals are implied: 6700 is 0.67, a gamma of 20000 is 2.0, and 3127, 3290 is the D65
  // white point.
  gdi.ciDevice = {{6700, 3300, 0}, {2100, 7100, 0}, {1400, 800, 0}, {1750, 3950, 0}, {4050, 2050, 0},
                  {4400, 5200, 0}, {3127, 3290, 0}, 20000, 20000, 20000, 0, 0, 0, 0, 0, 0};
  gdi.ulPrimaryOrder = 4;
  gdi.ulHTPatternSize = 3;
  gdi.ulHTOutputFormat = 7;
  gdi.flHTFlags = 4;
  gdi.ulVRefresh = 60;
  const DEVINFO& dev = session.heads[0]->DevInfo();
  // The records have no comparison of their own, and a list shows which word differs. Their size
  // must be a multiple of 4, as the list gets sizeof block / 4 words.
  const auto words = [](const auto& block) {
    std::vector<uint32_t> list(sizeof block / 4);
    std::memcpy(list.data(), &block, sizeof block);
    return list;
  };
  EXPECT_EQ(words(session.heads[0]->GdiInfo()), words(gdi));

  const auto font = [](LONG height, LONG width, LONG weight, BYTE clip, BYTE quality, BYTE pitch,
                       std::u16string_view face) {
    // The empty braces fill the name with zeros. The copy below brings no terminator, and the
    // unused places are compared too.
    LOGFONTW made = {height, width, 0, 0, weight, 0, 0, 0, 0, 0, clip, quality, pitch, {}};
    std::copy(face.begin(), face.end(), made.lfFaceName);
    return made;
  };
  EXPECT_EQ(words(dev.lfDefaultFont), words(font(16, 7, 700, 0, 0, 2, u"System")));
  EXPECT_EQ(words(dev.lfAnsiVarFont), words(font(12, 9, 400, 2, 2, 2, u"MS Sans Serif")));
  EXPECT_EQ(words(dev.lfAnsiFixFont), words(font(12, 9, 400, 2, 2, 1, u"Courier")));
  EXPECT_EQ(dev.cFonts, 0u);
  EXPECT_EQ(dev.cxDither, 8u);
  EXPECT_EQ(dev.cyDither, 8u);
}

TEST(Entry, TenBitColoursHaveTheirOwnSurfaceCode) {
  Session session;
  session.miniport.AlterReply(IOCTL_VIDEO_QUERY_AVAIL_MODES, [](host::Reply& reply) {
    auto* mode = reinterpret_cast<VIDEO_MODE_INFORMATION*>(reply.bytes.data());
    // Every mode is changed, so it doesn't matter which one the driver picks. The mask covers ten
    // bits, 20 to 29.
    for (size_t i = 0; i < reply.bytes.size() / sizeof(*mode); ++i) mode[i].RedMask = 0x3FF00000;
  });
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  EXPECT_EQ(session.Pdev()->surfaceCode, 52u);
}

// The engine goes on seeing the mode that it asked for.
TEST(Entry, RunsTheModeThatTheMiniportPrefers) {
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.modes = {{1280, 960, 60}, {1152, 1024, 75}};
  Session session(profile);
  session.miniport.AlterReply(kRequestModeOverride, [](host::Reply& reply) {
    *reinterpret_cast<ModeOverrideBlock*>(reply.bytes.data()) = {1152, 1024, 0, 75};
    reply.succeeds = true;
  });
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0, host::Mode(1280, 960, 32)));
  const GDIINFO& gdi = session.heads[0]->GdiInfo();
  EXPECT_EQ(gdi.ulHorzRes, 1280u);
  EXPECT_EQ(gdi.ulVertRes, 960u);
  EXPECT_EQ(gdi.ulPanningHorzRes, 1280u);
  EXPECT_EQ(gdi.ulPanningVertRes, 960u);
  EXPECT_EQ(gdi.ulVRefresh, 60u);
  EXPECT_EQ(session.Pdev()->width, 1152);
  EXPECT_EQ(session.Pdev()->height, 1024);
  EXPECT_EQ(session.Pdev()->refresh, 75u);
  EXPECT_TRUE(session.Pdev()->modeFlags & kModeSubstituted);
}

// The engine keeps its forwarders while the implementations behind them change.
TEST(Entry, LargeDesktopsSwitchTheSlots) {
  host::BoardProfile profile = host::PlainProfile(2);
  profile.miniport.modes = {{1024, 768, 60}, {4064, 4064, 60}, {4096, 768, 60}};
  Session session(profile);
  ASSERT_TRUE(session.Load());
  const DdiSlots before = DdiSlotTable;
  ASSERT_TRUE(session.EnableHead(0, host::Mode(4064, 4064, 8)));
  EXPECT_EQ(std::memcmp(&before, &DdiSlotTable, sizeof before), 0);
  // 4064 x 4064 has far more pixels and still left the slots alone, so here the width of 4096
  // makes the difference. One such head is enough, though the other stays small.
  ASSERT_TRUE(session.EnableHead(1, host::Mode(4096, 768, 8)));
  DdiSlots large = before;
  large.BitBlt = OversizeBitBlt;
  large.CopyBits = OversizeCopyBits;
  large.TextOut = OversizeTextOut;
  large.StrokePath = OversizeStrokePath;
  large.LineTo = OversizeLineTo;
  large.TransparentBlt = OversizeTransparentBlt;
  large.AlphaBlend = OversizeAlphaBlend;
  large.GradientFill = OversizeGradientFill;
  EXPECT_EQ(std::memcmp(&large, &DdiSlotTable, sizeof large), 0);

  session.Unload();
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  // Neither unloading nor a smaller mode takes the switch back, so a later session starts with the
  // slots of large desktops.
  EXPECT_EQ(DdiSlotTable.GradientFill, &OversizeGradientFill);

  // Static, because a lambda that becomes a plain function pointer can't capture a local variable.
  static SIZEL seen;
  auto* real = std::exchange(DdiSlotTable.CreateDeviceBitmap, [](DHPDEV, SIZEL size, ULONG format) DDICALL -> HBITMAP {
    // One sum shows that both arguments came through: 100 + 3 is 103.
    seen = {size.cx + static_cast<LONG>(format), size.cy};
    return nullptr;
  });
  session.driver->DrvCreateDeviceBitmap(session.heads[0]->Pdev(), {100, 20}, 3);
  // Put back before the session ends, as the table is shared with later tests.
  DdiSlotTable.CreateDeviceBitmap = real;
  EXPECT_EQ(seen.cx, 103);
  EXPECT_EQ(seen.cy, 20);
}

TEST(Entry, NotesWhereTheDeviceStands) {
  Session session;
  host::machine.accelerationLevel = 2;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0, host::Mode(1024, 768, 32, 60, {1280, 0})));
  EXPECT_EQ(session.Pdev()->origin.x, 1280);
  DEVMODEW nowhere = host::Mode(1024, 768, 32, 60, {1280, 0});
  // The position is still filled in, but without its flag it must not count.
  nowhere.dmFields &= ~DM_POSITION;
  ASSERT_TRUE(session.EnableHead(1, nowhere));
  EXPECT_EQ(session.Pdev(1)->origin.x, 0);

  SURFOBJ surface = {};
  surface.dhpdev = session.heads[0]->Pdev();
  POINTL origin = {-1280, 0};
  // A notice of another kind: the origin that is handed over with it must not be taken.
  DrvNotify(&surface, 1, &origin);
  EXPECT_EQ(session.Pdev()->origin.x, 1280);
  DrvNotify(&surface, DN_DEVICE_ORIGIN, &origin);
  EXPECT_EQ(session.Pdev()->origin.x, -1280);

  EXPECT_EQ(session.Pdev()->accelerationLevel, 2u);
  host::machine.accelerationLevel.reset();
  // The level is read again here, and a machine that has none set counts as 0.
  DrvCompletePDEV(session.heads[0]->Pdev(), session.heads[0]->Handle());
  EXPECT_EQ(session.Pdev()->accelerationLevel, 0u);
}

// The miniport would go on serving them for nobody. A second call for the same state tells it nothing.
TEST(Entry, WantsInterruptsWhileADisplayIsOn) {
  Session session;
  session.miniport.SetOption("System.VSyncInt", 1);
  // Keeps the last state sent for each source, so it shows what the miniport would still be
  // serving at that moment.
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> sources;
  session.miniport.AlterReply(kRequestInterruptSource, [&](host::Reply& reply) {
    const auto& request = *static_cast<const InterruptSourceRequest*>(reply.input);
    sources[{request.source, request.which}] = request.enable;
  });
  ASSERT_TRUE(session.Load());
  for (const uint32_t head : {0, 1}) {
    ASSERT_TRUE(session.EnableHead(head) && session.heads[head]->EnableSurface());
    EXPECT_EQ(session.miniport.Requests(kRequestAnnounce), 1u);
    EXPECT_EQ(session.miniport.Requests(kRequestStartNotice), 1u);
  }
  const auto wanted = [&] {
    std::string list;
    for (const auto& [source, isOn] : sources)
      if (isOn) list += std::to_string(source.first) + " of " + std::to_string(source.second) + "; ";
    return list;
  };
  const std::string both = wanted();
  for (const uint32_t head : {0, 1}) {
    const uint32_t code = HeadIndexToCode(head);
    // The inner parentheses keep the macro from splitting its argument at the comma between the
    // braces.
    EXPECT_TRUE((sources[{kInterruptHead, code}])) << head;
    for (const bool isOn : {false, true}) {
      ASSERT_TRUE(session.heads[head]->AssertMode(isOn));
      EXPECT_EQ((sources[{kInterruptHead, code}]) != 0, isOn) << head;
      const uint32_t requests = session.miniport.Requests();
      ASSERT_TRUE(session.heads[head]->AssertMode(isOn));
      EXPECT_EQ(session.miniport.Requests(), requests) << head;
    }
    EXPECT_EQ(wanted(), both);
  }
  // Called here and not left to the end of the test, since the handler writes to sources, which is
  // destroyed before session.
  session.Unload();
  EXPECT_EQ(wanted(), "");
}

// A refused reset is owed until the next call, or until the head is another device's.
TEST(Entry, ResetsTheHeadAtTheSecondTry) {
  Session session;
  ASSERT_TRUE(session.Load() && session.EnableHead(0) && session.heads[0]->EnableSurface());
  host::Display& display = *session.heads[0];
  const auto resets = [&] { return session.miniport.Requests(IOCTL_VIDEO_RESET_DEVICE); };
  for (const bool hasSuccessor : {false, true}) {
    session.miniport.RefuseRequest(1, IOCTL_VIDEO_RESET_DEVICE);
    EXPECT_FALSE(display.AssertMode(false));
    host::Display next(*session.driver, static_cast<DEVICE_OBJECT*>(session.miniport.Device()));
    if (hasSuccessor) {
      ASSERT_TRUE(next.EnablePdev(host::Mode(800, 600, 32)) && next.EnableSurface());
    }
    const uint32_t before = resets();
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(display.AssertMode(false));
    // Of the two calls only the first may send the reset that is owed. With a successor neither
    // does, or its 800 pixels would go dark.
    EXPECT_EQ(resets(), before + !hasSuccessor);
    EXPECT_EQ(session.board.Look(0).width, hasSuccessor ? 800u : 0u);
    // The successor has to leave the head before the first display can take it back.
    next.Disable();
    ASSERT_TRUE(display.AssertMode(true));
    EXPECT_EQ(session.board.Look(0).width, 1024u);
  }
}

// A mode whose colours are refused isn't left on, and the next try finds the head as the first one did.
TEST(Entry, SwitchesTheHeadOffAgainWithoutItsColours) {
  Session session;
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(800, 600, 8)));
  // The second refusal comes after a success, so it meets a head that has already been in use.
  for (const bool isRefused : {true, false, true}) {
    if (isRefused) session.miniport.RefuseRequest(1, IOCTL_VIDEO_SET_COLOR_REGISTERS);
    EXPECT_EQ(session.heads[0]->EnableSurface(), !isRefused);
    // Shows that the failure came from the refused colours and not from an earlier step.
    EXPECT_EQ(session.miniport.HasRefused(), isRefused);
    session.miniport.RefuseRequest(0);
    EXPECT_EQ(session.board.Look(0).width, isRefused ? 0u : 800u);
    session.DisableHead(0);
    ASSERT_TRUE(session.EnableHead(0, host::Mode(800, 600, 8)));
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

TEST(Entry, WaitsForTheBoard) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  void (*const entries[])(host::Display&) = {
      [](host::Display& display) { DrvCompletePDEV(display.Pdev(), display.Handle()); },
      [](host::Display& display) { display.EnableDirectDraw(); },
      [](host::Display& display) {
        DD_GETDRIVERINFODATA question = {};
        question.dhpdev = display.Pdev();
        DdGetDriverInfo(&question);
      },
  };
  for (auto entry : entries) {
    std::atomic<bool> done = false;
    std::thread other;
    {
      CDevLockGuard lock(session.Pdev());
      other = std::thread([&] {
        entry(*session.heads[0]);
        done = true;
      });
      // Time for the thread to reach the lock. If it starts late, the check passes without having
      // tested anything, but it can't fail wrongly.
      SleepMicroseconds(5000);
      EXPECT_FALSE(done) << std::find(entries, std::end(entries), entry) - entries;
    }
    // Joined after the guard's scope: under the lock, this thread and the waiting one would block
    // each other for good.
    other.join();
  }
}
