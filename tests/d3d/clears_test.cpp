// Clears of targets and depth surfaces give the pixels of plain arrays, and leave all others alone.
#include <functional>
#include <random>

#include "tests/d3d/application.h"
#include "tests/random.h"
#include "tests/session/artist.h"
#include "tests/session/shown.h"

namespace {

using namespace drawn;

// The fixture makes random pixels and random commands for the tests below, which send them to the
// board and compare its surfaces with plain images. All chance comes from one generator, so an
// added or removed call changes everything drawn after it in that test.
class Direct3dClears : public Direct3d {
 protected:
  // The limit must not be 0. The result lies between 0 and limit - 1.
  uint32_t Below(uint32_t limit) { return random() % limit; }
  // A failed ASSERT leaves only this function, and the caller goes on. Tests that must stop look
  // at HasFailure themselves.
  void FillWithNoise(host::DrawSurface& surface) {
    plain::Image image;
    ASSERT_TRUE(plain::Load(surface, image));
    // Bits that belong to no channel of the format stay 0 in the noise.
    uint32_t mask = 0;
    for (uint32_t part : image.format.masks) mask |= part;
    for (uint32_t& pixel : image.pixels) pixel = random() & mask;
    ASSERT_TRUE(plain::Store(surface, image));
  }
  // Around a target, and anywhere.
  RECTL Part(uint32_t width, uint32_t height) {
    // The result runs from -20 to size + 19, so for a width of 60 from -20 to 79. The cast comes
    // before the subtraction, as unsigned numbers would wrap below 0.
    const auto at = [&](uint32_t size) { return LONG(Below(size + 40)) - 20; };
    RECTL part = {at(width), at(height), at(width), at(height)};
    // Edges are put in order, but two may be equal, so a part can be empty.
    if (part.left > part.right) std::swap(part.left, part.right);
    if (part.top > part.bottom) std::swap(part.top, part.bottom);
    return part;
  }
  // Changes one state at most and then clears. States stay in the context from one call to the
  // next, so viewport, mask and scissor pile up over the steps of a test; case 1 and the default
  // open them again.
  host::D3dCommands Some(uint32_t width, uint32_t height, bool hasGreys) {
    host::D3dCommands commands;
    switch (Below(6)) {
      case 0: {
        const RECTL part = Part(width, height);
        // The right and bottom edges are at least -20, so adding 20 keeps them from going
        // negative.
        commands.Viewport(std::max(part.left, 0), std::max(part.top, 0), part.right + 20, part.bottom + 20);
        break;
      }
      case 1: commands.Viewport(0, 0, width, height); break;
      case 2:
        // Half the time all channels are written. Otherwise a grey target gets 0, 7, 8 or 15, with
        // red, green and blue on or off together because they share one channel; other targets get
        // any of the 16 masks.
        commands.Render(D3DRS_COLORWRITEENABLE, Below(2) ? 15 : hasGreys ? Below(2) * 7 + Below(2) * 8 : Below(16));
        break;
      case 3: {
        const RECTL part = Part(width, height);
        commands.Scissor(
            {std::max(part.left, 0), std::max(part.top, 0), std::max(part.right, 0), std::max(part.bottom, 0)});
        // The rectangle is set even when the test stays off, and then it must have no effect.
        commands.Render(D3DRS_SCISSORTESTENABLE, Below(2));
        break;
      }
      default: commands.Render(D3DRS_SCISSORTESTENABLE, 0);
    }
    // Multiplying by 0x10101 repeats the byte, so 0x5A becomes 0x5A5A5A. With equal channels it
    // doesn't matter how a grey target makes one value of three. Alpha is random on its own.
    const uint32_t grey = Below(256), colour = hasGreys ? grey * 0x10101 | Below(256) << 24 : random();
    // From 1 to 7: each mix of target (1), depth (2) and stencil (4) except none. Stencil is asked
    // for even where the depth format has no such bits.
    const DWORD what = 1 + Below(7);
    // Three times in four a step of 1/999 from 0 to 1, otherwise exactly one of the two ends.
    const float depth = Below(4) ? Below(1000) / 999.0f : Below(2);
    std::vector<RECTL> parts(Below(4));
    for (RECTL& part : parts) part = Part(width, height);
    // The flag goes only with a list that has parts. Zero to three parts are drawn, and they may
    // overlap or lie outside the target.
    commands.Clear(Below(2) && !parts.empty() ? what | D3DCLEAR_COMPUTERECTS : what, colour, depth, Below(256), parts);
    return commands;
  }

  // The seed is fixed but for the given SEED, and googletest makes a new fixture for each test, so
  // a failure can be repeated.
  std::mt19937 random{7 + Given("SEED")};
};

TEST_F(Direct3dClears, FillTargetsAndDepthInEveryFormat) {
  const DDPIXELFORMAT kTargets[] = {kA8R8G8B8, kX8R8G8B8, kR5G6B5, kA1R5G5B5, kX1R5G5B5,
                                    kA4R4G4B4, kX4R4G4B4, kL8,     kA8L8};
  const DDPIXELFORMAT kDepths[] = {kD16, kD15S1, kD24X8, kD24X4S4, kD24S8};
  // Rows without a fourth value leave unpacks false. The last row differs from the fourth only in
  // that.
  struct Case { uint32_t chip; bool isFast, isPacked, unpacks = false; } const cases[] = {
      {0x0001, false, false}, {0x0001, true, false}, {0x0401, false, false}, {0x0401, true, true},
      {0x0401, false, true},  {0x0401, true, true, true}};
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << "chip " << test.chip << ", fast " << test.isFast << test.isPacked);
    Start({.profile = host::PlainProfile(1, test.chip),
           .options = {{"3D.EnableZinit", test.isFast},
                       {"3D.EnableZCompLumbra", test.isPacked},
                       {"3D.Use2DClearForceZUncompLumbra", test.unpacks}}});
    for (uint32_t i = 0; i < std::size(kTargets); ++i) {
      // Nine targets share five depth formats in turn, so index 5 starts again with kD16. Pixels
      // of 16 and 32 bits meet in some pairs, such as kA8R8G8B8 with kD16.
      const DDPIXELFORMAT &format = kTargets[i], &depthFormat = kDepths[i % std::size(kDepths)];
      const uint32_t width = 60 + Below(100), height = 40 + Below(60);
      SCOPED_TRACE(testing::Message() << plain::NameOf(plain::FormatOf(format)) << ", "
                                      << plain::NameOf(plain::FormatOf(depthFormat)));
      // What lies around has pixels of its own.
      const Surface before = Target(64, 64), target = Target(width, height, format), between = Target(64, 64),
                    depth = Depth(width, height, depthFormat), behind = Target(64, 64);
      ASSERT_TRUE(before && target && between && depth && behind);
      // The noise has to be in place before the plain images are set up, or pixels that no clear
      // touches couldn't be compared.
      for (const Surface& surface : {before, target, between, depth, behind}) FillWithNoise(*surface);
      Both both(*directDraw, *target, depth.get());
      for (const Surface& surface : {before, between, behind}) ASSERT_TRUE(both.plain.Add(*surface));
      for (uint32_t step = 0; step < 30 && !HasFailure(); ++step) {
        SCOPED_TRACE(step);
        both.Send(Some(width, height, format.dwFlags & DDPF_LUMINANCE));
        // Surfaces are compared after steps 0, 1, 5, 10, 15, 20 and 25. In between, clears follow
        // each other without a read that would make the driver finish them.
        if (step % 5 && step != 1) continue;
        EXPECT_EQ(both.plain.Difference(*target, 1), "");
        EXPECT_EQ(both.plain.Difference(*depth, 1), "");
      }
      // Neighbours get no tolerance, unlike target and depth, where a value may be rounded by 1.
      for (const Surface& surface : {before, between, behind}) EXPECT_EQ(both.plain.Difference(*surface), "");
      if (HasFailure()) return;
    }
    End();
  }
}

// Only part of such surfaces is cleared in one go.
TEST_F(Direct3dClears, FillLargeDepthSurfaces) {
  struct Case { uint32_t chip; DDPIXELFORMAT format; bool isPacked; } const cases[] = {
      {0x0001, kD24S8, false}, {0x0401, kD24S8, true}};
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << "chip " << test.chip << ", "
                                    << plain::NameOf(plain::FormatOf(test.format)) << ", packed " << test.isPacked);
    Start({.profile = host::PlainProfile(1, test.chip),
           .options = {{"3D.EnableZinit", 1}, {"3D.EnableZCompLumbra", test.isPacked}}});
    constexpr uint32_t kWidth = 1056, kHeight = 1000;
    const Surface target = Target(kWidth, kHeight, kR5G6B5), depth = Depth(kWidth, kHeight, test.format),
                  behind = Target(64, 64);
    ASSERT_TRUE(target && depth && behind);
    FillWithNoise(*behind);
    {
      // Two contexts share the target and the depth surface, each with plain images of its own.
      Both both(*directDraw, *target, depth.get()), other(*directDraw, *target, depth.get());
      ASSERT_TRUE(both.plain.Add(*behind));
      for (Both* one : {&both, &other}) one->Send(host::D3dCommands().Viewport(0, 0, kWidth, kHeight));
      both.Send(host::D3dCommands().Clear(7, 0xFF112233, 0.75f, 5));
      EXPECT_EQ(both.plain.Difference(*depth, 1), "");
      // Right and bottom edges are exclusive, so the second part reaches the last row but leaves
      // out column 1055.
      const RECTL parts[] = {{10, 10, 500, 900}, {700, 900, 1055, 1000}};
      // Nothing is compared between these two clears. The full one has to win over the parts, so
      // 0.25 must be gone at the end.
      both.Send(host::D3dCommands().Clear(2, 0, 0.25f, 0, parts).Clear(7, 0xFF332211, 0.5f, 1));
      // Another context has the same surface, and knows nothing of the first.
      other.plain.Of(*depth) = both.plain.Of(*depth);
      // Depth in the parts becomes 0.125 and stays 0.5 elsewhere, while the stencil becomes 9
      // everywhere. The last clear has only the stencil bit, so its depth of 0 must not be used.
      other.Send(host::D3dCommands().Clear(2, 0, 0.125f, 0, parts).Clear(4, 0, 0, 9));
      EXPECT_EQ(other.plain.Difference(*depth, 1), "");
      // The second context never cleared the target, so the first one's image still holds for it.
      EXPECT_EQ(both.plain.Difference(*target, 1), "");
      EXPECT_EQ(both.plain.Difference(*behind), "");
    }
    End();
    if (HasFailure()) return;
  }
}

// The mask is the program's; its bits are those of the target's pixels.
TEST_F(Direct3dClears, KeepTheirMaskOnOtherTargets) {
  for (const uint32_t chip : {0x0001, 0x0401}) {
    Start({.profile = host::PlainProfile(1, chip)});
    {
      const Surface first = Target(32, 32), second = Target(32, 32, kR5G6B5);
      ASSERT_TRUE(first && second);
      Both both(*directDraw, *first);
      ASSERT_TRUE(both.plain.Add(*second));
      // Only red may be written. In the first target that is 8 bits of a 32-bit pixel, in the
      // second the top 5 of 16.
      both.Send(host::D3dCommands()
                    .Viewport(0, 0, 32, 32)
                    .Render(D3DRS_COLORWRITEENABLE, 1)
                    .Clear(D3DCLEAR_TARGET, 0xFFFFFFFF));
      // No new mask is sent after the change of target, so the driver has to work out the bits
      // again from the one it keeps.
      both.SetTarget(*second, nullptr);
      both.Send(host::D3dCommands().Clear(D3DCLEAR_TARGET, 0xFFFFFFFF));
      for (const Surface& target : {first, second}) EXPECT_EQ(both.plain.Difference(*target), "");
    }
    End();
  }
}

// The engine has to be told which depth surface it keeps books of, in each call that draws on it.
TEST_F(Direct3dClears, AreKnownToLaterDraws) {
  const float corners[3][4] = {{0, 0, 0.5f, 1}, {60, 0, 0.5f, 1}, {0, 60, 0.5f, 1}};
  for (const uint32_t chip : {0x0001, 0x0401}) {
    SCOPED_TRACE(chip);
    Start({.profile = host::PlainProfile(1, chip), .options = {{"3D.EnableZinit", 1}}});
    {
      const Surface target = Target(64, 64);
      Surface depth = Depth(64, 64);
      ASSERT_TRUE(target && depth);
      host::D3dContext context(*directDraw, *target, depth.get());
      const auto clear = [&] {
        return context.Send(host::D3dCommands().Clear(D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0));
      };
      // Tells whether an action makes the board get that one register write. The board runs before
      // the trace starts so that older commands stay out of it, and again afterwards so that those
      // of the action are in it.
      const auto isTold = [&](const std::function<HRESULT()>& act) {
        session->board.Run();
        session->board.StartTrace();
        EXPECT_EQ(act(), DD_OK);
        session->board.Run();
        constexpr uint32_t kFastMode = 0x20A;
        return std::ranges::count(session->board.TakeTrace(), host::RegisterWrite{kPktControl, kFastMode}) > 0;
      };
      const auto draw = [&] {
        host::D3dCommands commands;
        commands.Viewport(0, 0, 64, 64).Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZRHW});
        commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])});
        commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
        return context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3});
      };
      // Without a clear before it, a draw has nothing to tell. After one, each of three draws
      // must, not just the first.
      EXPECT_FALSE(isTold(draw));
      EXPECT_TRUE(isTold(clear));
      for (int i = 0; i < 3; ++i) EXPECT_TRUE(isTold(draw)) << i;
      // The runtime may announce the surface once more: its depths have to reach memory then.
      EXPECT_TRUE(isTold([&] { return directDraw->Announce(*depth->Local()); }));
      // The announcement has ended the books, so a draw is back to the state before the clear.
      EXPECT_FALSE(isTold(draw));
      // The surface may go before the board has cleared it. Its memory is somebody else's then.
      EXPECT_EQ(clear(), DD_OK);
      // The board hasn't run since the clear was sent. The new surface has the same size, so it
      // can get the same memory, and the late clear must not spoil what is written there.
      depth.reset();
      depth = Depth(64, 64);
      const std::vector<uint32_t> written(64 * 64, 0x123456);
      ASSERT_TRUE(depth && depth->Write(written));
      session->board.Run();
      EXPECT_EQ(depth->Read(), written);
    }
    End();
  }
}

// Each blank finds a finished frame, and none after a later one.
TEST_F(Direct3dClears, AreShownAsWholeFrames) {
  constexpr uint32_t kWidth = 160, kHeight = 100;
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  for (const DWORD buffers : {1, 2}) {
    SCOPED_TRACE(buffers);
    Start({.profile = profile, .width = kWidth, .height = kHeight});
    const Surface screen =
        directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE, .backBuffers = buffers});
    ASSERT_TRUE(screen);
    host::D3dContext context(*directDraw, screen->Back());
    uint32_t last = 0, frames = 0;
    // The callback holds references to locals of this round, so it is taken away again before they
    // go. Its ASSERTs leave only the callback, and the loop below stops through HasFailure.
    session->board.OnFrame([&](uint32_t) {
      const host::Picture picture = session->board.Look(0);
      const uint32_t colour = host::NarrowColour(picture.At(0, 0));
      for (const uint32_t pixel : picture.pixels) ASSERT_EQ(host::NarrowColour(pixel), colour) << "half a frame";
      // The colour carries the frame's number, so an older frame after a newer one shows as a
      // smaller value. The same frame may be seen at several blanks.
      ASSERT_GE(colour, last);
      frames += colour != last;
      last = colour;
    });
    for (uint32_t frame = 1; frame <= 30 && !HasFailure(); ++frame) {
      host::D3dCommands commands;
      // The frame first gets a random colour and then its number in two halves, rows 0 to 39 and
      // 40 to 99. A blank that caught it unfinished would find mixed or wrong pixels.
      commands.Viewport(0, 0, kWidth, kHeight).Scene(true).Clear(D3DCLEAR_TARGET, 0xFF000000 | random());
      const RECTL halves[] = {{0, 0, kWidth, 40}, {0, 40, kWidth, kHeight}};
      for (const RECTL& half : halves) commands.Clear(D3DCLEAR_TARGET, 0xFF000000 | frame, 1, 0, {&half, 1});
      ASSERT_EQ(context.Send(commands.Scene(false)), DD_OK);
      ASSERT_EQ(screen->Flip(), DD_OK);
    }
    session->board.OnFrame({});
    // Blanks may miss frames, so not all 30 are expected. Without this check a screen that never
    // changed would pass.
    EXPECT_GT(frames, 10u);
    End();
  }
}

// The desktop is drawn on in between, and a pointer lies over it.
TEST_F(Direct3dClears, FillTheDesktop) {
  struct Shown { const char* name; host::ShownSurface surface; uint32_t bits = 32; };
  for (const Shown& test : {Shown{"plain", {}}, Shown{"plain", {}, 16}, Shown{"turned", {kSurfaceTurned, 1}},
                            Shown{"mirrored", {kSurfaceMirrored}, 16}})
    for (const bool hasPointer : {false, true}) {
      SCOPED_TRACE(testing::Message() << test.name << ", " << test.bits << " bits, pointer " << hasPointer);
      constexpr LONG kWidth = 160, kHeight = 100;
      host::BoardProfile profile = host::PlainProfile();
      profile.miniport.modes = {{kWidth, kHeight, 60}};
      profile.miniport.shown = test.surface;
      profile.miniport.parameters[kParameterDrawnPointer] = hasPointer;
      Start({.profile = profile,
             .options = {{"DisplayDriver.SyncDrawingRateAuto", 0}},
             .width = kWidth,
             .height = kHeight,
             .bits = test.bits});
      {
        Artist artist(Display(), test.bits + Given("SEED"));
        // A pointer of one bit per pixel has two masks, one above the other, so 40 rows make a
        // shape 20 high.
        host::Bitmap black(20, 40, BMF_1BPP);  // no pixel is left out, none turned
        SURFOBJ* const desktop = Display().Surface();
        const auto movePointer = [&](LONG x, LONG y) { session->driver->DrvMovePointer(desktop, x, y, nullptr); };
        if (hasPointer) {
          // With this answer GDI doesn't take the pointer away before it draws, so the driver has
          // to keep it out of the pixels itself.
          ASSERT_EQ(
              session->driver->DrvSetPointerShape(desktop, black.Object(), nullptr, nullptr, 0, 0, 20, 20, nullptr, 0),
              SPS_ACCEPT_NOEXCLUDE);
        }
        const Surface screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE});
        ASSERT_TRUE(screen);
        // The size is asked of the surface, as a turned desktop need not be 160 by 100.
        const SIZEL size = screen->Size();
        const Surface depth = Depth(size.cx, size.cy, test.bits == 16 ? kD16 : kD24S8);
        ASSERT_TRUE(depth);
        Both both(*directDraw, *screen, depth.get());
        both.Send(host::D3dCommands().Viewport(0, 0, size.cx, size.cy));
        // Each step draws through GDI, copies the expected desktop into the plain image, clears,
        // and copies the result back. Both expectations thus hold the work of both sides when the
        // next step begins.
        for (uint32_t step = 0; step < 12 && !HasFailure(); ++step) {
          artist.Draw(1 + Below(3));
          if (hasPointer) movePointer(Below(size.cx), Below(size.cy));
          host::Bitmap& expected = artist.Desktop();
          plain::Image& image = both.plain.Of(*screen);
          const uint32_t bytes = test.bits / 8;
          for (LONG y = 0; y < size.cy; ++y)
            for (LONG x = 0; x < size.cx; ++x)
              memcpy(&image.At(x, y), expected.Bytes() + y * expected->lDelta + x * bytes, bytes);
          host::D3dCommands commands;
          // Two times in three everything is written. Otherwise the mask is 1 to 7, never empty
          // and without alpha.
          commands.Render(D3DRS_COLORWRITEENABLE, Below(3) ? 15 : 1 + Below(7));
          const RECTL parts[] = {Part(size.cx, size.cy), Part(size.cx, size.cy)};
          // Colours without rounding.
          commands.Clear(3, Below(2) ? 0xFFFF00FF : 0xFF00FFFF, 0.5f, 0, parts);
          both.Send(commands);
          for (LONG y = 0; y < size.cy; ++y)
            for (LONG x = 0; x < size.cx; ++x)
              memcpy(expected.Bytes() + y * expected->lDelta + x * bytes, &image.At(x, y), bytes);
          EXPECT_EQ(both.plain.Difference(*screen), "");
          EXPECT_EQ(both.plain.Difference(*depth, 1), "");
          // An x of -1 hides the pointer. The two comparisons above were made with it still
          // showing, so they also prove that reads give the pixels beneath it.
          if (hasPointer) movePointer(-1, -1);
          if (test.surface.kind != kSurfaceNone) {
            EXPECT_EQ(Difference(*session, expected), "");
          }
          EXPECT_EQ(artist.Difference(), "");
        }
      }
      End();
      if (HasFailure()) return;
    }
}

}  // namespace
