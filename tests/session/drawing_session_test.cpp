// Whole drawing sessions, compared at their end with the same calls on bitmaps of the graphics engine's own.
#include <atomic>
#include <functional>
#include <thread>

#include "driver/core/device_lock.h"
#include "driver/draw2d/dev_surface.h"
#include "driver/memory/slots.h"
#include "driver/memory/vidmem_layout.h"
#include "driver/ring/command_buffer.h"
#include "driver/ring/fences.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/drive_out.h"
#include "tests/session/session.h"

namespace {

// The one mode that Small() leaves on the board and that the tests ask for in EnableHead(). Both
// take it from here, so the two can't come to differ.
constexpr LONG kWidth = 340, kHeight = 200;

// The whole list of modes is replaced, not added to. The profile comes by value, so the caller's
// own stays as it was.
host::BoardProfile Small(host::BoardProfile profile) {
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  return profile;
}

// Its download buffers, too, lie in pages that only the engine sees.
host::BoardProfile WithoutBusPages(host::BoardProfile profile) {
  profile.miniport.capabilities &= ~kCapManyChunks2;
  return profile;
}

// This doesn't change the depth that a test asks for: the case that uses it still enables its head
// with 32 bits.
host::BoardProfile Deep(host::BoardProfile profile) {
  profile.miniport.deepColour = true;
  return profile;
}

// Ways to the board's memory that are still open between two calls. There are few of them.
uint32_t OpenWindows(Session& session) {
  // A view may stay bound in its slot with a lock count of zero, and then it isn't counted; empty
  // slots are passed over. The slots are read without the device lock, so call this only while no
  // other thread draws.
  const auto& windows = session.Pdev()->vidMem->slots->bound;
  return std::count_if(std::begin(windows), std::end(windows),
                       [](const ApertureView* view) { return view && view->lockCount; });
}

}  // namespace

TEST(DrawingSessions, ComeOutAsTheGraphicsEngineDrawsThem) {
  // Only one case sets debugFlags; the others keep the default of 0. Names may repeat, since the
  // trace adds the depth to them.
  struct Case { const char* name; host::BoardProfile profile; uint32_t bits, debugFlags = 0; };
  for (const Case& test : {Case{"plain", host::PlainProfile(), 32},
                           {"plain", host::PlainProfile(), 8},
                           {"revision 0, variant 9", host::PlainProfile(1, 0x0009), 16},
                           {"revision 4", host::PlainProfile(1, 0x0401), 32},
                           {"revision 4", host::PlainProfile(1, 0x0401), 8},
                           {"no window for the CPU", host::PlainProfile(), 32, 1},
                           {"small local rings", host::LocalRingsProfile(), 16},
                           {"pages behind the engine's table", host::EnginePagesProfile(), 32},
                           {"only those", WithoutBusPages(host::EnginePagesProfile()), 32},
                           {"ten bits a channel", Deep(host::PlainProfile()), 32}}) {
    SCOPED_TRACE(testing::Message() << test.name << ", " << test.bits << " bits");
    Session session(Small(test.profile));
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);  // no call waits for its own end
    session.miniport.SetOption("System.MmDebugFlags", test.debugFlags);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, test.bits)));
    ASSERT_TRUE(session.heads[0]->EnableSurface());
    {
      // Depth plus given seed: cases of equal depth start from the same seed, those of another
      // depth from another. The artist lives in a block of its own because it has to be gone
      // before Unload(), after which LeftBehind() must find nothing.
      Artist artist(*session.heads[0], test.bits + Given("SEED"));
      EXPECT_EQ(artist.BitmapsOfDriver(), 4u);
      artist.Draw(180);
      EXPECT_EQ(OpenWindows(session), 0u);
      EXPECT_EQ(artist.Difference(), "");
      // What the driver had in the board's memory is gone, and all of it is drawn on once more.
      ASSERT_TRUE(session.heads[0]->AssertMode(false));
      // The order matters. The memory is overwritten only after the mode was given up and before
      // it is taken again, so anything the driver still expected to find there shows as a
      // difference after the second round of drawing.
      session.board.Overwrite();
      artist.DrawDisabled(20);
      ASSERT_TRUE(session.heads[0]->AssertMode(true));
      artist.Repaint();
      artist.Draw(80);
      EXPECT_EQ(artist.Difference(), "");
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// Two programs draw on two heads of different depth. Meanwhile the bitmaps of both are driven out of video memory, and
// the second head is taken away and comes back.
TEST(DrawingSessions, OfTwoHeadsKeepApart) {
  // The heads differ in depth on both boards: 32 and 16 bits on the first, 8 and 32 on the second.
  constexpr struct { uint32_t chipWord, bits[2]; } kBoards[] = {{0x0001, {32, 16}}, {0x0401, {8, 32}}};
  for (const auto& board : kBoards) {
    SCOPED_TRACE(board.chipWord);
    Session session(Small(host::PlainProfile(2, board.chipWord)));
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session.Load());
    for (uint32_t head = 0; head < 2; ++head) {
      ASSERT_TRUE(session.EnableHead(head, host::Mode(kWidth, kHeight, board.bits[head])));
      ASSERT_TRUE(session.heads[head]->EnableSurface());
    }
    {
      Artist first(*session.heads[0], 1 + Given("SEED")), second(*session.heads[1], 2 + Given("SEED"));
      // This thread alone uses the second artist until join(). DriveOut() takes the heads in turn:
      // head 0, on which the main thread is drawing, for i = 0 and 2, and this thread's own head 1
      // for i = 1 and 3. The counts add up to 4 * (25 + 15 + 20) = 240, close to the 250 of the
      // first artist, so both have a like amount to do.
      std::thread other([&] {
        for (int i = 0; i < 4; ++i) {
          second.Draw(25);
          DriveOut(session.Pdev(i % 2));
          second.Draw(15);
          // An ASSERT here would only return from the lambda, and the test would go on with the
          // head still switched off.
          EXPECT_TRUE(session.heads[1]->AssertMode(false));
          second.DrawDisabled(20);
          EXPECT_TRUE(session.heads[1]->AssertMode(true));
          second.Repaint();
        }
      });
      first.Draw(250);
      // The lambda holds references to the artist and the session, so it must have ended before
      // the comparison and before this block does. Nothing between the thread's start and this
      // line may return early: destroying a thread that wasn't joined ends the program.
      other.join();
      EXPECT_EQ(first.Difference(), "");
      EXPECT_EQ(second.Difference(), "");
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// What a call gives back gets another owner at once, and the processor writes there while the board still has that call
// before it.
TEST(DrawingSessions, GiveBackNothingThatTheBoardNeeds) {
  Session session(Small(host::PlainProfile(2)));
  session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  ASSERT_TRUE(session.Load());
  for (uint32_t head = 0; head < 2; ++head)
    ASSERT_TRUE(session.EnableHead(head, host::Mode(kWidth, kHeight, 32)) && session.heads[head]->EnableSurface());
  {
    constexpr RECTL kAll = {0, 0, 200, 100};
    host::Bitmap rubbish(*session.heads[0], kAll.right, kAll.bottom, host::Keeper::Engine);
    // A pattern that is easy to recognise if it turns up in an artist's drawing.
    std::fill_n(rubbish.Bytes(), rubbish->cjBits, 0xA5);
    Artist first(*session.heads[0], 5 + Given("SEED")), second(*session.heads[1], 6 + Given("SEED"));
    // Even turns draw with the first artist and odd ones with the second, 200 each. The surfaces
    // are then allocated on the same head that has just drawn.
    for (uint32_t i = 0; i < 400; ++i) {
      (i % 2 ? second : first).Draw(1);
      CPdev* pdev = session.Pdev(i % 2);
      // Declared before the surfaces and therefore destroyed after them, so they are given back
      // while the lock is still held.
      CDevLockGuard lock(pdev);
      // All three are held until the end of the turn, so each needs memory of its own. That makes
      // it likelier that one gets what the call before gave back.
      CTemporarySurface taken[3];
      for (CTemporarySurface& each : taken) {
        const SIZEL size = {kAll.right, kAll.bottom};
        // The processor fills the whole surface at once. Had its memory been released while a
        // queued command still needed it, the 0xA5 bytes would end up in the drawing and
        // Difference() would report them.
        ASSERT_TRUE(DevSurfaceAllocate(&each, pdev, &size, FALSE) &&
                    DevSurfaceCopyCpu(&each, rubbish.Object(), kAll, {0, 0}, TRUE));
      }
    }
    EXPECT_EQ(first.Difference(), "");
    EXPECT_EQ(second.Difference(), "");
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// The board reads late, in one way or another. Whoever draws on a source next waits for that.
TEST(DrawingSessions, NobodyOvertakesTheBoard) {
  enum Way { Copied, LeftOut, Blended, Translated };
  constexpr struct { uint32_t chipWord, secondBytes, bits; Way way; } kCases[] = {
      {0x0001, 64u << 20, 32, Copied},  {0x0101, 0, 32, Copied},           {0x0401, 64u << 20, 16, Copied},
      {0x0001, 64u << 20, 16, LeftOut}, {0x0001, 64u << 20, 32, Blended}, {0x0001, 64u << 20, 8, Translated}};
  for (const auto& test : kCases) {
    // The trace shows the index of the case, worked out from its address, so the loop variable has
    // to stay a reference into the table.
    SCOPED_TRACE(&test - kCases);
    host::BoardProfile profile = Small(host::PlainProfile(1, test.chipWord));
    profile.board.secondBytes = test.secondBytes;
    Session session(profile);
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, test.bits)));
    ASSERT_TRUE(session.heads[0]->EnableSurface());
    host::Display& display = *session.heads[0];
    constexpr RECTL kAll = {0, 0, 100, 60};
    // Source and target each have a plain counterpart that the engine keeps. The same call is made
    // on both pairs, and the plain target says what the other should hold.
    host::Bitmap source(display, 100, 60), target(display, 100, 60), black(display, 100, 60, host::Keeper::Engine),
        plainSource(display, 100, 60, host::Keeper::Engine), plainTarget(display, 100, 60, host::Keeper::Engine);
    // Each fourth byte is 0, the others run 0, 37, 74, then 148 at i = 4, cut to eight bits. As 37
    // * 256 is 0 in a byte, the first term alone would repeat after 256 bytes; i / 251 shifts it,
    // so that byte 256 is 1 where byte 0 is 0.
    for (ULONG i = 0; i < plainSource->cjBits; ++i) plainSource.Bytes()[i] = i % 4 == 3 ? 0 : 37 * i + i / 251;
    ASSERT_TRUE(host::Canvas(source).Copy(kAll, plainSource, {0, 0}));
    {
      // From here on the board is done with the source, but still holds it as a target.
      CDevLockGuard lock(session.Pdev());
      // Were the upload still pending, a wait for that write could hide that nobody waits for the
      // later read.
      GpuResourceWaitIdle(DevSurfaceOf(source.Object()));
    }
    std::vector<ULONG> colours(256);
    // Index 0 becomes 0x5A and 1 becomes 0x5B. No index maps to itself, so a copy that skips the
    // table can't pass.
    for (uint32_t i = 0; i < 256; ++i) colours[i] = i ^ 0x5A;
    XLATEOBJ table = {0, XO_TABLE, 0, 0, 256, colours.data()};
    for (const bool isPlain : {false, true}) {
      SURFOBJ &from = isPlain ? plainSource : source, &to = isPlain ? plainTarget : target;
      host::Canvas canvas(to);
      // Both rectangles are 93 by 57, since 100 - 7 = 93 and 60 - 3 = 57, so nothing is stretched.
      // The offset makes a wrong origin visible.
      RECTL area = {0, 0, 93, 57}, read = {7, 3, 100, 60};
      POINTL start = {read.left, read.top};
      switch (test.way) {
        case Copied: ASSERT_TRUE(canvas.Copy(area, from, start)); break;
        // The pixel at (9, 9) lies inside the rectangle that is read, so at least one pixel is
        // left out. Both rounds take the colour from the plain source and so use the same one.
        case LeftOut: ASSERT_TRUE(canvas.CopyWithout(plainSource.Pixel(9, 9), area, from, read)); break;
        case Blended: ASSERT_TRUE(canvas.Blend(area, from, read, {AC_SRC_OVER, 0, 255, 0})); break;
        case Translated:
          ASSERT_TRUE((isPlain ? EngCopyBits : DrvCopyBits)(&to, &from, nullptr, &table, &area, &start));
      }
    }
    {
      CDevLockGuard lock(session.Pdev());
      // The processor writes over the whole source while the board may not yet have read it. If
      // this didn't wait, the target would receive the new contents instead of the pattern.
      ASSERT_TRUE(DevSurfaceCopyCpu(DevSurfaceOf(source.Object()), black.Object(), kAll, {0, 0}, TRUE));
    }
    EXPECT_EQ(host::Difference(*host::Read(target), plainTarget), "");
  }
}

// What a call draws is seen without another one, and the board's two engines don't draw at the same time.
TEST(DrawingSessions, AreUnderWayWhenACallReturns) {
  struct Case { uint32_t bits, chipWord; host::ShownSurface shown; };
  for (const Case& test : {Case{8, 0x0001, {}}, {16, 0x0101, {}}, {32, 0x0001, {kSurfaceTurned, 1}}}) {
    SCOPED_TRACE(testing::Message() << test.bits << " bits, shown " << test.shown.kind);
    host::BoardProfile profile = Small(host::PlainProfile(1, test.chipWord));
    // Chip words with bit 0x100 set, here 0x0101, get no second memory; the others keep what the
    // profile gives them.
    profile.board.secondBytes = test.chipWord & 0x100 ? 0 : profile.board.secondBytes;
    profile.miniport.shown = test.shown;
    profile.miniport.parameters[kParameterDrawnPointer] = 1;
    Session session(profile);
    session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, test.bits)));
    ASSERT_TRUE(session.heads[0]->EnableSurface());
    {
      Artist artist(*session.heads[0], 7 + Given("SEED"));
      SURFOBJ* desktop = session.heads[0]->Surface();
      // The mask is twice as high as the pointer, 100 rows for 50, because it holds the AND mask
      // and below it the XOR mask.
      host::Bitmap surface(*session.heads[0], 90, 70), indexes(90, 70, BMF_8BPP), pointer(80, 50, BMF_32BPP),
          mask(80, 100, BMF_1BPP);
      std::fill_n(pointer.Bytes(), pointer->cjBits, 0xFF);
      host::Font soft({.height = 15, .isSmooth = true});
      std::vector<ULONG> colours(256, 5);
      XLATEOBJ table = {0, XO_TABLE, 0, 0, 256, colours.data()};
      RECTL to = {10, 10, 100, 80};
      POINTL from = {0, 0};
      const auto translate = [&](host::Bitmap& source) {
        return DrvCopyBits(desktop, source.Object(), nullptr, &table, &to, &from) != FALSE;
      };
      // Calls 1, 4, 7 and 10 take these in order, and call 13 begins again. The last one draws
      // only at 8 bits, where the surface holds indexes that the table can translate; at other
      // depths it just reports success.
      const std::function<bool()> others[] = {
          [&] { return host::Canvas(*desktop).Text({5, 5}, u"Soft", soft, {.colour = 0xFF00}); },
          [&] { return host::Canvas(*desktop).CopyWithout(0, to, surface, {0, 0, 90, 70}); },
          [&] { return translate(indexes); },
          [&] { return test.bits != 8 || translate(surface); }};
      const bool isSoft = test.bits != 8;
      ASSERT_EQ(session.driver->DrvSetPointerShape(desktop, mask.Object(), isSoft ? pointer.Object() : nullptr, nullptr,
                                                   0, 0, 5, 5, nullptr, isSoft ? SPS_ALPHA : 0),
                SPS_ACCEPT_NOEXCLUDE);
      uint32_t turns = 0;
      // These outlive the single call, so a change of engine between two calls is checked as well.
      // With hasWaited true at the start, the first drawing may be of either kind.
      bool wasRectangle = false, hasWaited = true;
      for (uint32_t call = 0; call < 48; ++call) {
        session.board.StartTrace();
        if (call % 3 == 0) session.driver->DrvMovePointer(desktop, call % 2 ? 300 : 3, 5 + call, nullptr);
        else if (call % 3 == 1) ASSERT_TRUE(others[call / 3 % 4]());
        else artist.Draw(2);
        session.board.Run();
        // All that the call submitted has run by now. If it had left commands in the ring without
        // announcing them, the Kick() below would send them and the count would rise.
        const uint64_t packets = session.board.Progress().packets;
        {
          const CDevLockGuard lock(session.Pdev());
          session.Pdev()->commandRing->Kick();
        }
        session.board.Run();
        ASSERT_EQ(session.board.Progress().packets, packets) << call;
        for (const auto& [index, value] : session.board.TakeTrace()) {
          // A wait counts only until the next drawing packet. Rectangle, wait, draw passes;
          // rectangle, draw fails; rectangle after rectangle needs no wait.
          hasWaited |= index == kPktControl && value == kControlFenceVariant;
          const bool isRectangle = index == kPktVertexYLast;
          if (!isRectangle && index != kPktDraw && index != kPktDrawDestination && index != kPktDrawSource) continue;
          ASSERT_TRUE(hasWaited || isRectangle == wasRectangle) << call;
          turns += isRectangle != wasRectangle;
          wasRectangle = isRectangle;
          hasWaited = false;
        }
      }
      // Without enough changes between the engines the check above would pass with nothing to look
      // at.
      EXPECT_GE(turns, 10u);
      EXPECT_EQ(OpenWindows(session), 0u);
    }
  }
}

// So does whoever takes the board's memory.
TEST(DrawingSessions, LeaveTheBoardIdle) {
  Session session(Small(host::PlainProfile()));
  session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, 32)));
  ASSERT_TRUE(session.heads[0]->EnableSurface());
  host::Display& display = *session.heads[0];
  host::Brush brush(0x654321);
  ASSERT_TRUE(host::Canvas(*display.Surface()).Fill({0, 0, kWidth, kHeight}, brush));
  ASSERT_TRUE(display.AssertMode(false));
  // Counted before the board gets another chance to run. If AssertMode(false) had returned with
  // part of the fill still queued, Run() would draw it and the number would grow.
  const uint64_t pixels = session.board.Progress().pixels;
  session.board.Run();
  EXPECT_EQ(session.board.Progress().pixels, pixels);
}
