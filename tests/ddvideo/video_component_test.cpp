// What the boards' video component has the driver do, compared with plain arrays.
#include <functional>
#include <random>

#include "host/engine/video_component.h"
#include "host/engine/windows.h"
#include "tests/random.h"
#include "tests/session/films.h"
#include "tests/session/session.h"
#include "tests/session/shown.h"

namespace {

constexpr LONG kWidth = 160, kHeight = 100;
constexpr RECTL kAll = {0, 0, 64, 48};
constexpr LONG kColumns = kAll.right, kLines = kAll.bottom;
// Greys come from within larger pictures.
constexpr LONG kWideColumns = kColumns + 9, kWideLines = kLines + 5;
// Leaves 7 columns and 3 lines before the part and 2 of each behind it, in a picture of 73 by 53.
// Whoever ignores the rectangle or takes its width for the pitch gets other pixels.
constexpr RECTL kInside = {7, 3, 7 + kColumns, 3 + kLines};
constexpr DDPIXELFORMAT k565 = host::RgbFormat(16, 0xF800, 0x7E0, 0x1F), kBytes = host::RgbFormat(8, 0, 0, 0);

using Pixels = std::vector<uint32_t>;

// Each test starts a driver session with a board of its own, makes surfaces in it and compares
// what is read back with arrays that the test computes. Start() has to come before anything that
// makes surfaces, and Stop() before another Start() in the same test.
class VideoComponent : public testing::Test {
 protected:
  // A failed assertion only leaves this method, not the test, so callers wrap it in
  // ASSERT_NO_FATAL_FAILURE. Otherwise they would go on with null pointers.
  void Start(const host::ShownSurface& shown = {}, uint32_t features = kFeatureCommandSurface9) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    profile.miniport.features = features;
    profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    profile.miniport.shown = shown;
    if (features & kFeatureMirror) {  // the second output is for films
      profile.miniport.outputs = 2;
      profile.miniport.parameters = {{kParameterDefaultWidth, kWidth}, {kParameterDefaultHeight, kHeight},
                                     {kParameterDefaultBits, 32}, {kParameterMirrorMayAttach, 1}};
    }
    session = std::make_unique<Session>(profile);
    session->miniport.SetOption("DirectX.VPEEnable", 1);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, 32)));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
    directDraw = std::make_unique<host::DirectDraw>(*session->heads[0]);
  }
  // DirectDraw goes first, as it belongs to a head of the session. Tests that loop call this
  // themselves and TearDown() calls it again, which is why a missing session is no error.
  void Stop() {
    if (!session) return;
    directDraw.reset();
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
    session.reset();
  }
  void TearDown() override { Stop(); }

  std::shared_ptr<host::DrawSurface> Make(LONG width, LONG height, const std::optional<DDPIXELFORMAT>& format = {}) {
    return directDraw->Create({.width = DWORD(width), .height = DWORD(height), .format = format});
  }
  // The height follows from the number of pixels: 256 entries with a width of 256 make a table of
  // one line. Null stands for a failure of either the creation or the write.
  std::shared_ptr<host::DrawSurface> Make(const Pixels& pixels, const std::optional<DDPIXELFORMAT>& format = {},
                                          LONG width = kColumns) {
    const auto surface = Make(width, pixels.size() / width, format);
    return surface && surface->Write(pixels) ? surface : nullptr;
  }
  Pixels Random(uint32_t mask, size_t count = kColumns * kLines) {
    Pixels pixels(count);
    for (uint32_t& pixel : pixels) pixel = random() & mask;
    return pixels;
  }
  // Lines in memory, by their address, twice as far apart as the surface's. Those would stand for the surface.
  static VideoProcessSide LinesOf(host::VideoFunction& function, host::DrawSurface& memory) {
    VideoProcessBlock block = {};
    block.flags = kProcessQuerySource;
    EXPECT_EQ(function.Ask(block, memory), DD_OK);
    VideoProcessSide lines = block.source;
    lines.surface = 0;
    lines.qualifiers = kSideNonLocalMemory;
    lines.pitch *= 2;
    return lines;
  }

  // Channels of eight bits, two steps apart at most.
  static std::string Difference(const Pixels& pixels, const std::function<uint32_t(LONG x, LONG y)>& expected,
                                LONG width = kColumns) {
    // Returns the first pixel that differs, as text, or an empty string. Tests compare with "" so
    // that a failure prints the place and both values.
    for (size_t i = 0; i < pixels.size(); ++i) {
      const LONG x = i % width, y = i / width;
      const uint32_t want = expected(x, y);
      // The top byte isn't looked at. Both channels become signed first, as an unsigned difference
      // of 3 - 5 would wrap around.
      for (const uint32_t shift : {0, 8, 16})
        if (std::abs(int(pixels[i] >> shift & 0xFF) - int(want >> shift & 0xFF)) > 2)
          return (std::ostringstream() << std::hex << pixels[i] << " in place of " << want << std::dec << " at " << x
                                       << ", " << y)
              .str();
    }
    return "";
  }

  // One sequence feeds all random pictures and choices of a test, so the same seed repeats them. A
  // further draw anywhere changes whatever is drawn after it.
  std::mt19937 random{11 + Given("SEED")};
  std::unique_ptr<Session> session;
  std::unique_ptr<host::DirectDraw> directDraw;
};

// Copies a byte into three channels: 0x5A becomes 0x5A5A5A. Values above 255 would run over into
// the next channel, so callers mask or shift first.
constexpr uint32_t Grey(uint32_t value) { return value * 0x10101; }

}  // namespace

TEST_F(VideoComponent, OpensFunctionsByTheirNames) {
  // Without any features only the processing function opens. The other two have an expected code
  // of 0, which stands for "doesn't open" below.
  for (const uint32_t features : {0u, kFeatureCommandSurface9 | kFeatureMirror}) {
    ASSERT_NO_FATAL_FAILURE(Start({}, features));
    const struct { GUID name; uint32_t code, size;
    } functions[] = {{kVideoCmdProcessing, 4, 88},
                     {kVideoCmdPresenting, features ? 9u : 0u, 68},
                     {kVideoCmdStream, features ? 8u : 0u, 40}};
    for (const auto& [name, code, size] : functions) {
      host::VideoFunction function(*directDraw, name);
      ASSERT_TRUE(function.Surface().Local());
      EXPECT_EQ(function.IsOpen(), code != 0);
      if (function.IsOpen()) {
        EXPECT_EQ(function.Header().code, code);
        EXPECT_EQ(function.Header().payloadSize, size);
        EXPECT_EQ(function.Do(kVideoCmdLookUp), kVideoCmdDone);
      }
      // Asked of functions that are open and of those that aren't: a verb nobody knows gets the
      // same answer from both, and the verb is cleared all the same.
      EXPECT_EQ(function.Do(7), kVideoCmdUnknownVerb);
      EXPECT_EQ(function.Header().verb, 0u);
      // Replaces the name in the header by a GUID that is none of the three. The look-up then has
      // to clear the code found before, or the caller would go on with a function it no longer
      // names.
      function.Header().function = DXVA_NoEncrypt;
      EXPECT_EQ(function.Do(kVideoCmdLookUp), kVideoCmdUnknownFunction);
      EXPECT_EQ(function.Header().code, 0u);
    }
    Stop();
  }
}

TEST_F(VideoComponent, MakesPicturesOutOfOthers) {
  ASSERT_NO_FATAL_FAILURE(Start());
  host::VideoFunction function(*directDraw, kVideoCmdProcessing);
  ASSERT_TRUE(function.IsOpen());
  const Pixels from = Random(0xFFFFFF), before = Random(0xFFFFFF);
  const auto source = Make(from), target = Make(before);
  ASSERT_TRUE(source && target);
  // Blocks refer to surfaces by this number. Zero means there is none, so it can't be used as a
  // source.
  const uint32_t name = function.NameOf(*source);
  ASSERT_NE(name, 0u);
  const auto at = [](const Pixels& pixels, LONG x, LONG y) { return pixels[y * kColumns + x]; };

  const struct {
    const char* what;
    uint32_t flags;
    std::function<uint32_t(LONG x, LONG y)> expected;
  } operations[] = {
      {"even lines", kProcessEvenLines, [&](LONG x, LONG y) { return at(y & 1 ? before : from, x, y); }},
      {"odd lines", kProcessOddLines, [&](LONG x, LONG y) { return at(y & 1 ? from : before, x, y); }},
      {"copied", kProcessStretch | kProcessFilterNone, [&](LONG x, LONG y) { return at(from, x, y); }},
      {"left to right", kProcessMirrorX, [&](LONG x, LONG y) { return at(from, kColumns - 1 - x, y); }},
      {"upside down", kProcessMirrorY, [&](LONG x, LONG y) { return at(from, x, kLines - 1 - y); }},
      {"both", kProcessMirrorX | kProcessMirrorY,
       [&](LONG x, LONG y) { return at(from, kColumns - 1 - x, kLines - 1 - y); }},
      {"grey", kProcessGrey, [&](LONG x, LONG y) { return Grey(at(from, x, y) & 0xFF); }},
      {"nothing", kProcessNothing, [&](LONG x, LONG y) { return at(before, x, y); }},
  };
  for (const auto& operation : operations) {
    SCOPED_TRACE(operation.what);
    // Each operation begins with the same target, as two of them keep every other line of it and
    // one keeps all.
    ASSERT_TRUE(target->Write(before));
    VideoProcessBlock block = {};
    block.flags = operation.flags;
    block.source.surface = name;
    ASSERT_EQ(function.Blit(block, *target, kAll), DD_OK);
    // Operations must not change their source, so it is read back before the second round
    // overwrites it.
    ASSERT_EQ(source->Read(), from);
    // The same again, but this time the source changes right after the call. The target has to
    // show what the source held when the call was made.
    ASSERT_EQ(function.Blit(block, *target, kAll), DD_OK);
    ASSERT_TRUE(source->Write(before));  // while the board hasn't drawn yet
    EXPECT_EQ(Difference(target->Read(), operation.expected), "");
    // The next operation and the refusals below need the first picture back in the source.
    ASSERT_TRUE(source->Write(from));
    // What is told to be done is, also when memory is refused.
    bool isOver = false;
    // Refuses the first allocation, then the second, and so on, until a call asks for fewer than
    // k. If it asks for three, the runs with k = 1, 2 and 3 each lose one and k = 4 loses none,
    // which ends the loop.
    for (uint32_t k = 1; !isOver; ++k) {
      ASSERT_TRUE(target->Write(before));
      host::RefuseAllocation(k);
      const HRESULT result = function.Blit(block, *target, kAll);
      // Has to be read right after the call, before the refusal is lifted and before reading the
      // target can ask for memory.
      isOver = host::AllocationsAsked() < k;
      host::RefuseAllocation(0);
      // A call may fail for want of memory, and its target isn't looked at then. One that reports
      // success must have drawn everything.
      if (result == DD_OK) {
        EXPECT_EQ(Difference(target->Read(), operation.expected), "") << k;
      }
      // When nothing was refused there is no excuse for a failure.
      ASSERT_TRUE(!isOver || result == DD_OK);
    }
  }

  // A part of the picture to a part of the target.
  ASSERT_TRUE(target->Write(before));
  VideoProcessBlock part = {};
  part.source.surface = name;
  part.source.qualifiers = kSideSurface;
  // Both parts are 32 by 16, so nothing is stretched. Place (16, 30) of the target gets (8, 4) of
  // the source, hence the 8 and 26 taken off below.
  part.sourceRectangle = {8, 4, 40, 20};
  part.targetRectangle = {16, 30, 48, 46};
  ASSERT_EQ(function.Blit(part, *target, part.targetRectangle), DD_OK);
  EXPECT_EQ(Difference(target->Read(), [&](LONG x, LONG y) {
    return x >= 16 && x < 48 && y >= 30 && y < 46 ? at(from, x - 8, y - 26) : at(before, x, y);
  }), "");
}

TEST_F(VideoComponent, JoinsPlanes) {
  ASSERT_NO_FATAL_FAILURE(Start());
  host::VideoFunction function(*directDraw, kVideoCmdProcessing);
  ASSERT_TRUE(function.IsOpen());
  const auto target = Make(Random(0xFFFFFF));
  // The shift tells which eight bits of a sample count: 0xABCD in sixteen bits gives 0xAB with a
  // shift of 8, and the ten bits 0x3FF give 0xFF with a shift of 2.
  const struct { uint32_t flags, bits, shift; } kinds[] = {
      {kProcessJoinPlanes, 8, 0}, {kProcessJoinPlanes, 16, 8}, {kProcessJoinDeepPlanes, 16, 2}};
  for (const auto& kind : kinds) {
    SCOPED_TRACE(testing::Message() << std::hex << kind.flags << ", " << std::dec << kind.bits << " bits");
    Pixels planes[3];
    std::shared_ptr<host::DrawSurface> surfaces[3];
    VideoProcessBlock block = {};
    for (uint32_t k = 0; k < 3; ++k) {
      // Deep samples stay within ten bits though their surface has sixteen. The others fill the
      // whole width, so that the low byte of sixteen bits is noise that must not show.
      planes[k] = Random(kind.shift == 2 ? 0x3FF : (1u << kind.bits) - 1);
      // 565 only serves as a format with sixteen bits to a pixel. Its colour masks play no part in
      // what is expected.
      surfaces[k] = Make(planes[k], kind.bits == 8 ? kBytes : k565);
      ASSERT_TRUE(surfaces[k]);
      // Each call sets one plane, by a flag of its own, and the same block goes through all three,
      // so it gathers their values. The operation's flag replaces these only afterwards.
      block.flags = kProcessSetPlane0 << k;
      ASSERT_EQ(function.Ask(block, *surfaces[k]), DD_OK);
      ASSERT_NE(block.planes[k], 0u);
    }
    block.flags = kind.flags;
    ASSERT_EQ(function.Blit(block, *target, kAll), DD_OK);
    // Clears the planes straight after the call. A board that reads them late would give black.
    for (const auto& surface : surfaces) ASSERT_TRUE(surface->Write(Pixels(kColumns * kLines)));
    EXPECT_EQ(Difference(target->Read(), [&](LONG x, LONG y) {
      const auto channel = [&](uint32_t k) { return planes[k][y * kColumns + x] >> kind.shift & 0xFF; };
      // Plane 0 goes to the top channel and plane 2 to the lowest. Samples of 0x12, 0x34 and 0x56
      // make 0x123456.
      return channel(0) << 16 | channel(1) << 8 | channel(2);
    }), "");
  }

  // A single one, and one that has the channels beside each other.
  const Pixels deep = Random(0x3FF), packed = Random(0xFF, 3 * kColumns * kLines);
  const auto grey = Make(deep, k565), bytes = Make(packed, kBytes, 3 * kColumns);
  ASSERT_TRUE(grey && bytes);
  VideoProcessBlock block = {};
  block.flags = kProcessDeepGrey;
  block.source.surface = function.NameOf(*grey);
  ASSERT_EQ(function.Blit(block, *target, kAll), DD_OK);
  EXPECT_EQ(Difference(target->Read(), [&](LONG x, LONG y) { return Grey(deep[y * kColumns + x] >> 2); }), "");
  block.flags = kProcessUnpack;
  block.source.surface = function.NameOf(*bytes);
  ASSERT_EQ(function.Blit(block, *target, kAll), DD_OK);
  EXPECT_EQ(Difference(target->Read(), [&](LONG x, LONG y) {
    // Pixel (1, 0) takes bytes 3, 4 and 5, the first of them as the top channel.
    const uint32_t* pixel = &packed[3 * (y * kColumns + x)];
    return pixel[0] << 16 | pixel[1] << 8 | pixel[2];
  }), "");
}

// By a block of greys, through a table or not, in a window that another one covers in part, on any desktop.
TEST_F(VideoComponent, DrawsGreysOnTheDesktop) {
  constexpr RECTL kPlace = {40, 30, 40 + kColumns, 30 + kLines};
  const std::vector<RECTL> covers = {{60, 20, 80, 50}, {90, 60, 200, 66}};
  for (const host::ShownSurface& shown :
       {host::ShownSurface{}, host::ShownSurface{kSurfaceTurned, 1}, host::ShownSurface{kSurfaceTurned, 3}}) {
    ASSERT_NO_FATAL_FAILURE(Start(shown));
    const auto screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    ASSERT_TRUE(screen);
    const SIZEL size = screen->Size();
    host::Window window(*session->heads[0]->Surface(), kPlace);
    window.Cover(covers);
    host::VideoFunction nine(*directDraw, kVideoCmdPresenting), four(*directDraw, kVideoCmdProcessing);
    ASSERT_TRUE(nine.IsOpen() && four.IsOpen());
    Pixels entries(256);
    // Turns greys around, 10 into 245, so a picture drawn without its table is far from the one
    // wanted.
    for (uint32_t i = 0; i < 256; ++i) entries[i] = 255 - i;
    const auto table = Make(entries, kBytes, 256);
    ASSERT_TRUE(table);
    // Kinds 0 and 2 have eight bits to a pixel, 1 and 3 sixteen, and 2 and 3 go through the table.
    // Kinds 4 and 5 are colours: a copy and even lines.
    for (const int kind : {0, 1, 2, 3, 4, 5}) {
      SCOPED_TRACE(testing::Message() << shown.quarterTurns << " turns, kind " << kind);
      const bool isWide = kind == 1 || kind == 3, hasTable = kind == 2 || kind == 3, isColour = kind >= 4;
      const Pixels picture = Random(isColour ? 0xFFFFFF : isWide ? 0xFFFF : 0xFF, kWideColumns * kWideLines);
      const auto source =
          isColour ? Make(picture, {}, kWideColumns) : Make(picture, isWide ? k565 : kBytes, kWideColumns);
      ASSERT_TRUE(source);
      // The round before has cleared the table to see whether the driver still reads it, so it is
      // filled again each time.
      ASSERT_TRUE(table->Write(entries));
      // Marks whatever must stay as it is: the desktop around the window, the covered parts and
      // the lines that kind 5 skips.
      ASSERT_EQ(screen->Fill({0, 0, size.cx, size.cy}, 0x123456), DD_OK);
      if (isColour) {  // the other function draws there, too
        VideoProcessBlock block = {};
        block.flags = kind == 4 ? kProcessStretch | kProcessFilterNone : kProcessEvenLines;
        block.source.surface = four.NameOf(*source);
        block.sourceRectangle = kInside;
        block.targetRectangle = kPlace;
        ASSERT_EQ(four.Blit(block, *screen, kPlace, {.window = &window}), DD_OK);
      } else {
        VideoPresentBlock block = {};
        // The flag for high bytes is set for pictures of eight bits, too, and must make no
        // difference there.
        block.flags = kPresentDraw | kPresentHighBytes;
        block.source.surface = nine.NameOf(*source);
        // Without this the palette has no surface, and greys are expected as they are.
        if (hasTable) block.palette.surface = nine.NameOf(*table);
        block.sourceRectangle = kInside;
        block.targetRectangle = kPlace;
        ASSERT_EQ(nine.Blit(block, *screen, kPlace, {.window = &window}), DD_OK);
      }
      // The next picture comes before the board has drawn this one.
      ASSERT_TRUE(source->Write(Pixels(picture.size())) && table->Write(Pixels(256)));
      // Read in the desktop's own coordinates, so the same formula holds for each turn.
      EXPECT_EQ(Difference(screen->Read(), [&](LONG x, LONG y) {
        const auto holds = [&](const RECTL& r) { return x >= r.left && x < r.right && y >= r.top && y < r.bottom; };
        // Kind 5 only draws even lines. The window's top is even, so counting from the window or
        // from the desktop picks the same ones; another top would need a look at this.
        if (!holds(kPlace) || holds(covers[0]) || holds(covers[1]) || (kind == 5 && (y - kPlace.top) % 2))
          return 0x123456u;
        // The window's corner (40, 30) shows (7, 3) of the picture, which is entry 3 * 73 + 7 =
        // 226.
        const uint32_t pixel = picture[(y - kPlace.top + kInside.top) * kWideColumns + x - kPlace.left + kInside.left];
        const uint32_t value = isWide ? pixel >> 8 : pixel;
        return isColour ? pixel : Grey(hasTable ? 255 - value : value);
      }, size.cx), "");
    }
    // The next round starts a session with another desktop, and this one has to be gone by then.
    Stop();
  }
}

// Desktops of eight bits may be shown with ten: greys have them all there, and go through the output's ramps like the
// rest.
TEST_F(VideoComponent, DrawsGreysOfTenBits) {
  constexpr RECTL kPlace = {40, 30, 40 + kColumns, 30 + kLines};
  const RECTL cover = {60, 20, 80, 50};
  // The members are the kind of surface, the quarter turns and the pixel mode. Mode 3 is treated
  // apart below: its surface is expected to hold levels that have been through the ramp.
  for (const host::ShownSurface& shown : {host::ShownSurface{kSurfaceDeeper, 0, 1},
                                          {kSurfaceDeeper, 0, 2},
                                          {kSurfaceDeeper, 0, 3},
                                          {kSurfaceDeeperTurned, 1, 3},
                                          {kSurfaceDeeperTurned, 2, 1}}) {
    ASSERT_NO_FATAL_FAILURE(Start(shown));
    GammaRamp256 bent;
    // A curve, so that a ramp that is left out or applied twice gives other levels. The last
    // entry, 255 * 255 = 65025, still fits in sixteen bits.
    for (uint32_t i = 0; i < 256; ++i) bent.red[i] = bent.green[i] = bent.blue[i] = i * i;
    ASSERT_TRUE(session->driver->DrvIcmSetDeviceGammaRamp(session->heads[0]->Pdev(), 1, &bent));
    const auto screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    ASSERT_TRUE(screen);
    host::Window window(*session->heads[0]->Surface(), kPlace);
    window.Cover({cover});
    host::VideoFunction function(*directDraw, kVideoCmdPresenting);
    ASSERT_TRUE(function.IsOpen());
    const Pixels entries = Random(0xFFFF, 256);
    const auto table = Make(entries, k565, 256);
    ASSERT_TRUE(table);
    // Kind 0 shows sixteen bits directly, kind 1 looks their high byte up in the table and kind 2
    // does so with pictures of eight bits.
    for (const int kind : {0, 1, 2}) {  // through a table or not
      SCOPED_TRACE(testing::Message() << shown.pixelMode << ", " << shown.quarterTurns << " turns, kind " << kind);
      const Pixels picture = Random(kind == 2 ? 0xFF : 0xFFFF, kWideColumns * kWideLines);
      const auto source = Make(picture, kind == 2 ? kBytes : k565, kWideColumns);
      ASSERT_TRUE(source);
      const SIZEL size = screen->Size();
      ASSERT_EQ(screen->Fill({0, 0, size.cx, size.cy}, 0), DD_OK);
      VideoPresentBlock block = {};
      block.flags = kPresentDraw | kPresentHighBytes;
      block.source.surface = function.NameOf(*source);
      if (kind) block.palette.surface = function.NameOf(*table);
      block.sourceRectangle = kInside;
      block.targetRectangle = kPlace;
      ASSERT_EQ(function.Blit(block, *screen, kPlace, {.window = &window}), DD_OK);
      // The check below looks at the displayed surface itself, so the board has to finish its work
      // first.
      session->board.Run();
      const CPdev* pdev = session->Pdev();
      const CDevSurface& displayed = pdev->draw2d->displayed;
      const Pixels found = PixelsOf(*session, displayed);
      const auto& ramps = session->miniport.Gamma().ramps[0];
      for (LONG y = 0; y < size.cy; ++y)
        for (LONG x = 0; x < size.cx; ++x) {
          const auto holds = [&](const RECTL& r) { return x >= r.left && x < r.right && y >= r.top && y < r.bottom; };
          uint32_t level = 0;
          if (holds(kPlace) && !holds(cover)) {
            const uint32_t pixel =
                picture[(y - kPlace.top + kInside.top) * kWideColumns + x - kPlace.left + kInside.left];
            // Ten of sixteen bits are left. A pixel of 0xAB12 is entry 0xAB for kind 1, and an
            // entry of 0xFFFF gives level 1023. Outside the window and under the cover the level
            // stays 0.
            level = (kind == 0 ? pixel : entries[kind == 1 ? pixel >> 8 : pixel]) >> 6;
          }
          // The ramp is indexed by a level of ten bits and holds sixteen, of which the upper ten
          // are stored. It applies to the whole desktop, not only to the window.
          if (shown.pixelMode == 3) level = ramps.red[level] >> 6;
          // The surface lies turned in memory, so each place of the desktop is mapped to its place
          // there, and the index uses the surface's own width.
          POINTL at = {x, y};
          DrawContextMapPoint(pdev->transform, &at, nullptr, FALSE);
          // Three channels of ten bits, all the same as it is a grey. Rounding may cost one step.
          for (const uint32_t shift : {0, 10, 20})
            ASSERT_NEAR(int(found[at.y * displayed.width + at.x] >> shift & 0x3FF), int(level), 1) << x << ", " << y;
        }
    }
    Stop();
  }
}

// Scrolls change the picture of a turned desktop first. Whoever copies the desktop into memory, by its address, gets
// them all the same.
TEST_F(VideoComponent, CopiesScrolledDesktopsToMemory) {
  constexpr LONG kSide = 32;
  // Half as many lines as the memory surface has, as they lie there at twice its pitch.
  constexpr RECTL kPart = {0, 0, kSide, kSide / 2};
  ASSERT_NO_FATAL_FAILURE(Start({kSurfaceTurned, 1}));
  host::VideoFunction function(*directDraw, kVideoCmdProcessing);
  const auto screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE}), target = Make(kSide, kSide / 2);
  const auto memory =
      directDraw->Create({.width = kSide, .height = kSide, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_NONLOCALVIDMEM});
  ASSERT_TRUE(function.IsOpen() && screen && target && memory);
  const VideoProcessSide lines = LinesOf(function, *memory);
  const SIZEL size = screen->Size();
  const Pixels before = Random(0xFFFFFF, size.cx * size.cy);
  ASSERT_TRUE(screen->Write(before));
  // The desktop lies where video memory begins. Of a video port that can't write such pixels there is no address.
  const uint32_t name = function.NameOf(*screen);
  EXPECT_NE(name, 0u);
  const auto port = directDraw->Create({.width = 64, .height = 64, .caps = DDSCAPS_OVERLAY | DDSCAPS_VIDEOPORT});
  ASSERT_TRUE(port);
  // Zero is the answer a caller gets for surfaces it can't refer to.
  EXPECT_EQ(function.NameOf(*port), 0u);

  SURFOBJ& desktop = *session->heads[0]->Surface();
  // Moves the desktop 9 columns to the left and 5 lines up, onto itself, so (0, 0) then shows what
  // was at (9, 5). The call after it must not read pixels from before the move.
  ASSERT_TRUE(host::Canvas(desktop).Copy({0, 0, size.cx - 9, size.cy - 5}, desktop, {9, 5}));
  VideoProcessBlock block = {};
  block.source.surface = name;
  // The surface is named and the destination is an address, so the copy goes where the block says.
  // Ask() passes the memory surface along, but the block alone tells the lines.
  block.source.qualifiers = kSideSurface;
  block.destination = lines;
  block.sourceRectangle = block.targetRectangle = kPart;
  ASSERT_EQ(function.Ask(block, *memory), DD_OK);
  block = {};
  // The same lines serve as a source now. This brings them to a surface that can be read and
  // compared.
  block.source = lines;
  block.sourceRectangle = block.targetRectangle = kPart;
  ASSERT_EQ(function.Blit(block, *target, kPart), DD_OK);
  EXPECT_EQ(Difference(target->Read(), [&](LONG x, LONG y) { return before[(y + 5) * size.cx + x + 9]; }, kSide), "");

  // And back to another place. The output shows it, turned.
  block = {};
  block.source = lines;
  block.destination.surface = name;
  block.destination.qualifiers = kSideSurface;
  block.sourceRectangle = kPart;
  // As large as the part, at a place that shares no pixel with the one it was copied from.
  block.targetRectangle = {40, 30, 40 + kPart.right, 30 + kPart.bottom};
  ASSERT_EQ(function.Ask(block, *memory), DD_OK);
  const auto read = host::Read(desktop);
  // The leading colons pick the function that compares the output with a picture. Without them the
  // fixture's own method of that name would hide it.
  EXPECT_EQ(::Difference(*session, *read), "");
  // Place (41, 32) is (1, 2) within the part, and that came from (10, 7) before the scroll.
  EXPECT_EQ(read->Pixel(41, 32) & 0xFFFFFF, before[(2 + 5) * size.cx + 1 + 9]);
}

// One operation after the other, on parts of a few pictures, while the board is late.
TEST_F(VideoComponent, GoesOnWithWhatItHasMade) {
  constexpr LONG kMemoryColumns = 32, kMemoryLines = 16;
  ASSERT_NO_FATAL_FAILURE(Start());
  host::VideoFunction function(*directDraw, kVideoCmdProcessing);
  // The array is the model: each step changes a surface through the driver and the array by plain
  // code, and both must agree in the end.
  struct Image {
    std::shared_ptr<host::DrawSurface> surface;
    uint32_t name;
    Pixels pixels;
  } images[3];
  for (Image& image : images) {
    image.pixels = Random(0xFFFFFF);
    image.surface = Make(image.pixels);
    ASSERT_TRUE(image.surface);
    image.name = function.NameOf(*image.surface);
  }
  const Pixels packed = Random(0xFF, 3 * kColumns * kLines);
  // The array for the memory begins with zeros. A copy out of it before the first one into it is
  // thus expected to give black.
  Pixels planes[2][3], memoryPixels(kMemoryColumns * kMemoryLines);
  std::shared_ptr<host::DrawSurface> surfaces[2][3];
  VideoProcessBlock joined[2] = {};
  // The planes never change, so their blocks are made once and copied by each step that joins
  // them. Index 0 has samples of eight bits, index 1 of ten.
  for (const uint32_t isDeep : {0, 1}) {
    for (uint32_t k = 0; k < 3; ++k) {
      planes[isDeep][k] = Random(isDeep ? 0x3FF : 0xFF);
      surfaces[isDeep][k] = Make(planes[isDeep][k], isDeep ? k565 : kBytes);
      ASSERT_TRUE(surfaces[isDeep][k]);
      joined[isDeep].flags = kProcessSetPlane0 << k;
      ASSERT_EQ(function.Ask(joined[isDeep], *surfaces[isDeep][k]), DD_OK);
    }
    joined[isDeep].flags = isDeep ? kProcessJoinDeepPlanes : kProcessJoinPlanes;
  }
  const auto bytes = Make(packed, kBytes, 3 * kColumns);
  // Twice the lines, since LinesOf() doubles the pitch.
  const auto memory = directDraw->Create({.width = kMemoryColumns,
                                          .height = 2 * kMemoryLines,
                                          .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_NONLOCALVIDMEM});
  ASSERT_TRUE(function.IsOpen() && bytes && memory);
  const uint32_t bytesName = function.NameOf(*bytes);
  const VideoProcessSide lines = LinesOf(function, *memory);

  const auto below = [&](LONG limit) { return static_cast<LONG>(random() % limit); };
  for (int i = 0; i < 200; ++i) {
    const int first = below(3);
    // Adds 1 or 2 to the index, modulo 3, so the source is never the target: for 2 it is 0 or 1.
    // No step has to cope with an overlap.
    Image &to = images[first], &from = images[(first + 1 + below(2)) % 3];
    // From 1 to 32 columns and 1 to 16 lines, so that any part also fits in the memory.
    const LONG width = 1 + below(kMemoryColumns), height = 1 + below(kMemoryLines);
    // The + 1 lets a part touch the right and lower edges: with a width of 32, the left side goes
    // from 0 to 32.
    const POINTL a = {below(kColumns - width + 1), below(kLines - height + 1)},
                 b = {below(kColumns - width + 1), below(kLines - height + 1)};
    const RECTL read = {a.x, a.y, a.x + width, a.y + height}, written = {b.x, b.y, b.x + width, b.y + height};
    // The new pixel of a place in the part.
    const auto change = [&](auto pixel) {
      // Writes the model in place. That is all right as the new pixels come from another array, or
      // from the very place being written.
      for (LONG y = 0; y < height; ++y)
        for (LONG x = 0; x < width; ++x) to.pixels[(b.y + y) * kColumns + b.x + x] = pixel(x, y);
    };
    const auto source = [&](LONG x, LONG y) { return from.pixels[(a.y + y) * kColumns + a.x + x]; };
    const int kind = below(10);
    SCOPED_TRACE(testing::Message() << i << ", kind " << kind);
    VideoProcessBlock block = {};
    block.source.surface = from.name;
    block.sourceRectangle = read;
    block.targetRectangle = written;
    switch (kind) {
      case 0:
      case 1:
      case 2: {  // mirrored
        // Kind 0 flips columns, kind 1 lines and kind 2 both.
        const bool isFlippedX = kind != 1, isFlippedY = kind != 0;
        block.flags = isFlippedX * kProcessMirrorX | isFlippedY * kProcessMirrorY;
        ASSERT_EQ(function.Blit(block, *to.surface, written), DD_OK);
        change([&](LONG x, LONG y) { return source(isFlippedX ? width - 1 - x : x, isFlippedY ? height - 1 - y : y); });
        break;
      }
      case 3: {  // every other line
        const LONG odd = below(2);
        block.flags = odd ? kProcessOddLines : kProcessEvenLines;
        ASSERT_EQ(function.Blit(block, *to.surface, written), DD_OK);
        change([&](LONG x, LONG y) {
          // Even and odd go by the target's lines, not by those of the part. With b.y = 5 and odd
          // lines wanted, the part's first line is drawn and its second one stays.
          return (b.y + y) % 2 == odd ? source(x, y) : to.pixels[(b.y + y) * kColumns + b.x + x];
        });
        break;
      }
      case 4:
        block.flags = kProcessGrey;
        ASSERT_EQ(function.Blit(block, *to.surface, written), DD_OK);
        change([&](LONG x, LONG y) { return Grey(source(x, y) & 0xFF); });
        break;
      case 5: {
        const int isDeep = below(2);
        // Takes the whole prepared block, so both rectangles have to be set again after it.
        block = joined[isDeep];
        block.sourceRectangle = read;
        block.targetRectangle = written;
        ASSERT_EQ(function.Blit(block, *to.surface, written), DD_OK);
        change([&](LONG x, LONG y) {
          const auto channel = [&](int k) {
            // The shift is 0 or 2 and comes before the mask: a deep sample of 0x3FF gives 0xFF.
            return planes[isDeep][k][(a.y + y) * kColumns + a.x + x] >> 2 * isDeep & 0xFF;
          };
          return channel(0) << 16 | channel(1) << 8 | channel(2);
        });
        break;
      }
      case 6:  // into memory, by its address
        block.source.qualifiers = kSideSurface;
        block.destination = lines;
        // Always the upper left corner of the memory. What lies beyond the part stays from earlier
        // copies, in the array as well.
        block.targetRectangle = {0, 0, width, height};
        ASSERT_EQ(function.Ask(block, *memory), DD_OK);
        for (LONG y = 0; y < height; ++y)
          for (LONG x = 0; x < width; ++x) memoryPixels[y * kMemoryColumns + x] = source(x, y);
        break;
      case 7:
        block.source = lines;
        // May be larger than the last part copied there, so it can bring back pieces of several
        // earlier steps.
        block.sourceRectangle = {0, 0, width, height};
        block.destination.surface = to.name;
        block.destination.qualifiers = kSideSurface;
        ASSERT_EQ(function.Ask(block, *memory), DD_OK);
        change([&](LONG x, LONG y) { return memoryPixels[y * kMemoryColumns + x]; });
        break;
      case 8: {  // an application draws there, too
        // Fills don't come through the video function, so they have to keep their order with the
        // operations around them.
        const uint32_t colour = random() & 0xFFFFFF;
        ASSERT_EQ(to.surface->Fill(written, colour), DD_OK);
        change([&](LONG, LONG) { return colour; });
        break;
      }
      case 9:  // three bytes to a pixel
        block.flags = kProcessUnpack;
        block.source.surface = bytesName;
        // The source's columns are bytes here: a.x = 10 and a width of 4 make columns 30 to 42.
        block.sourceRectangle = {3 * a.x, a.y, 3 * (a.x + width), a.y + height};
        ASSERT_EQ(function.Blit(block, *to.surface, written), DD_OK);
        change([&](LONG x, LONG y) {
          const uint32_t* pixel = &packed[3 * ((a.y + y) * kColumns + a.x + x)];
          return pixel[0] << 16 | pixel[1] << 8 | pixel[2];
        });
        break;
    }
    // Looking at a picture makes the driver catch up, so it is only done after steps 19, 39 and so
    // on. In between the steps can pile up. Step 199 is the last one and is looked at.
    if (i % 20 != 19) continue;
    for (Image& image : images)
      ASSERT_EQ(Difference(image.surface->Read(), [&](LONG x, LONG y) { return image.pixels[y * kColumns + x]; }), "");
  }
}

// Each frame has a colour on the left and another one on the right.
TEST_F(VideoComponent, ShowsFramesOnTheSecondOutput) {
  ASSERT_NO_FATAL_FAILURE(Start({}, kFeatureMirror));
  host::Process process;
  host::DirectDraw player(*session->heads[0], process);
  host::VideoFunction function(player, kVideoCmdStream);
  ASSERT_TRUE(function.IsOpen());
  constexpr uint32_t kFrameWidth = 64, kFrameHeight = 50, kGap = 16;  // behind the rows of NV12
  // The largest formats have four channels of two bytes, 8 bytes to a pixel or 25600 in all. NV12
  // with its gaps needs (64 + 16) * 75 = 6000.
  constexpr uint32_t kMostBytes = 8 * kFrameWidth * kFrameHeight;
  auto* bytes = static_cast<uint8_t*>(process.Allocate(kMostBytes));
  // Tells the distance between rows, 80 bytes here. Only NV12 refers to it below.
  auto* parameters = static_cast<VideoStreamParameters*>(process.Allocate(sizeof(VideoStreamParameters)));
  *parameters = {0, 0, {0, 0, 0, 0}, kFrameWidth + kGap};
  for (uint32_t format = kStreamR5G6B5; format <= kStreamBgrOrGrey; ++format) {
    if (format == kStreamYuy2Pairs) continue;
    for (uint32_t frame = 0; frame < 3; ++frame) {
      SCOPED_TRACE(testing::Message() << "format " << format << ", frame " << frame);
      // Films are made of luma and chroma samples, and their wanted colours are computed from
      // those. For all others the colour comes first and is then packed.
      const bool isFilm = format >= kStreamYv12 && format <= kStreamYuy2,
                 isGrey = format == kStreamGrey8 || format == kStreamGrey16;
      uint32_t colours[2];
      Yuv samples[2];
      for (uint32_t side = 0; side < 2; ++side) {
        // Luma lies between 60 and 189 and chroma between 100 and 155, well inside the range,
        // which keeps the samples away from the extremes.
        samples[side] = {int32_t(60 + random() % 130), int32_t(100 + random() % 56), int32_t(100 + random() % 56)};
        colours[side] = isFilm ? ColourOf(samples[side]) : isGrey ? Grey(random() & 0xFF) : random() & 0xFFFFFF;
        // Picks colours that five and six bits can hold. 0 and 255 survive, and 0x84 becomes 16 in
        // five bits, which widens to 16 << 3 | 16 >> 2 = 132 again.
        if (format == kStreamR5G6B5) colours[side] = (random() & 1 ? 0xFF0000 : 0) | (random() & 1 ? 0xFF00 : 0) | 0x84;
      }
      uint8_t* next = bytes;
      // Stores the low bytes of each value, lowest first: two bytes of 0x1234 are written as 0x34,
      // 0x12.
      const auto put = [&](uint32_t size, std::initializer_list<uint32_t> values) {
        for (const uint32_t value : values) {
          std::memcpy(next, &value, size);
          next += size;
        }
      };
      for (uint32_t y = 0; y < kFrameHeight; ++y)
        for (uint32_t x = 0; x < kFrameWidth; ++x) {
          // Steps over the gap before each row but the first. The bytes in the gap stay whatever
          // they were, so reading them as pixels would show.
          if (format == kStreamNv12 && y && !x) next += kGap;
          const uint32_t side = x >= kFrameWidth / 2, r = colours[side] >> 16, g = colours[side] >> 8 & 0xFF,
                         b = colours[side] & 0xFF;
          // Repeats the top bits below, so that 0 stays 0 and 255 becomes 1020 | 3 = 1023.
          const auto ten = [](uint32_t value) { return value << 2 | value >> 6; };
          // Full intensity is 1023 << 5 = 32736 here, not 65535.
          const auto wide = [&](uint32_t value) { return ten(value) << 5; };
          // Two neighbours share their chroma: even columns carry u and odd ones v. The colour
          // changes at column 32, which is even, so no pair belongs to both sides.
          const uint32_t luma = samples[side].y, tint = x & 1 ? samples[side].v : samples[side].u;
          switch (format) {
            case kStreamR5G6B5: put(2, {r >> 3 << 11 | g >> 2 << 5 | b >> 3}); break;
            case kStreamA8R8G8B8: case kStreamX8R8G8B8: put(4, {0xFF000000 | r << 16 | g << 8 | b}); break;
            case kStreamA8B8G8R8: case kStreamX8B8G8R8: put(4, {0xFF000000 | b << 16 | g << 8 | r}); break;
            case kStreamA2B10G10R10: put(4, {3u << 30 | ten(b) << 20 | ten(g) << 10 | ten(r)}); break;
            case kStreamA2R10G10B10: put(4, {3u << 30 | ten(r) << 20 | ten(g) << 10 | ten(b)}); break;
            case kStreamRgba64: put(2, {wide(r), wide(g), wide(b), 0x7FFF}); break;
            case kStreamBgra64: put(2, {wide(b), wide(g), wide(r), 0x7FFF}); break;
            case kStreamYv12: case kStreamNv12: put(1, {luma}); break;
            case kStreamUyvy: put(1, {tint, luma}); break;
            case kStreamYuy2: put(1, {luma, tint}); break;
            case kStreamRgb24: put(1, {r, g, b}); break;
            case kStreamBgr24: put(1, {b, g, r}); break;
            case kStreamRgb48: put(2, {wide(r), wide(g), wide(b)}); break;
            case kStreamGrey8: put(1, {r}); break;
            case kStreamGrey16: put(2, {wide(r)}); break;
            case kStreamRgbOrGrey: put(1, {r, g, b, 1}); break;
            case kStreamBgrOrGrey: put(1, {b, g, r, 1}); break;
          }
        }
      // Chroma has half the columns and half the lines, 32 * 25 = 800 samples. NV12 keeps u and v
      // beside each other; YV12 has all of v first and then all of u.
      for (uint32_t i = 0; (format == kStreamYv12 || format == kStreamNv12) && i < kFrameWidth * kFrameHeight / 4;
           ++i) {
        // This time the first row has a gap before it, too: the one behind the last row of luma
        // hasn't been skipped yet.
        if (format == kStreamNv12 && i % (kFrameWidth / 2) == 0) next += kGap;
        // Rows have 32 samples, so the right side begins with the sixteenth.
        const Yuv& sample = samples[i % (kFrameWidth / 2) >= kFrameWidth / 4];
        if (format == kStreamNv12) put(1, {uint32_t(sample.u), uint32_t(sample.v)});
        else put(1, {uint32_t(sample.v)});
      }
      for (uint32_t i = 0; format == kStreamYv12 && i < kFrameWidth * kFrameHeight / 4; ++i)
        put(1, {uint32_t(samples[i % (kFrameWidth / 2) >= kFrameWidth / 4].u)});
      // Nothing lies behind it.
      uint8_t* const pixels = bytes + kMostBytes - (next - bytes);
      // Moves the frame to the end of the allocation, so that reading too far leaves it. A frame
      // of 48 bits has 19200 bytes and moves by 6400 only, so source and destination overlap and
      // memcpy won't do.
      std::memmove(pixels, bytes, next - bytes);

      VideoStreamBlock block = {};
      block.width = kFrameWidth;
      block.height = kFrameHeight;
      block.format = format;
      // Blocks hold addresses as 32 bits, which fits as long as the tests are built for 32 bits.
      block.pixels = reinterpret_cast<uint32_t>(pixels);
      block.flags = kStreamFill;
      // The other formats have rows without a gap and need no parameters. NV12 has to pass its
      // distance between rows.
      if (format == kStreamNv12) {
        block.flags |= kStreamControl;
        block.control = kStreamPresent;
        block.parameters = reinterpret_cast<uint32_t>(parameters);
      }
      bool isSent = false;
      // A frame may be turned down while the one before still waits, so the board works and goes
      // through a blank between the attempts. Four in a row that fail are an error.
      for (int i = 0; i < 4 && !isSent; ++i) {  // the last frame has to be seen first
        isSent = function.Send(block);
        session->board.Run();
        session->board.Blank(1);
      }
      ASSERT_TRUE(isSent);
      // One more blank on this output, so that the frame just sent is the one looked at.
      session->board.Blank(1);
      const host::Picture picture = session->board.Look(1);
      ASSERT_EQ(picture.width, uint32_t(kWidth));
      Pixels shown;
      for (const uint32_t pixel : picture.pixels) shown.push_back(host::NarrowColour(pixel));
      EXPECT_EQ(Difference(shown, [&](LONG x, LONG y) {
        // Compares columns 75 to 85 with themselves, which leaves them out. The frame of 64 by 50
        // is expected to fill all of the 160 by 100, so the colours meet at column 80.
        if (std::abs(x - kWidth / 2) < 6) return shown[y * kWidth + x];  // where filters mix both
        return colours[x > kWidth / 2];
      }, kWidth), "");
    }
  }
  process.Free(parameters);
  process.Free(bytes);
}

// Blocks with anything in them.
TEST_F(VideoComponent, DrawsOnlyWhereItWasTold) {
  ASSERT_NO_FATAL_FAILURE(Start({}, kFeatureCommandSurface9 | kFeatureMirror));
  host::Process process;
  host::DirectDraw player(*session->heads[0], process);
  // All three belong to one application and are used in turn, so leftovers of one block meet the
  // next function.
  host::VideoFunction functions[] = {
      {player, kVideoCmdProcessing}, {player, kVideoCmdPresenting}, {player, kVideoCmdStream}};
  for (host::VideoFunction& function : functions) ASSERT_TRUE(function.IsOpen());
  const auto pick = [&](const auto& list) { return std::data(list)[random() % std::size(list)]; };
  // Sizes, offsets and addresses at the edges: zero, limits, the sign bit and values that overflow
  // when multiplied or added. The last one is drawn once for the whole run.
  const uint32_t extremes[] = {0,     1,      3,          8,          64,         4095,
                               16383, 300000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, uint32_t(random())};

  std::shared_ptr<host::DrawSurface> surfaces[5];
  Pixels pixels[5];
  std::vector<uint32_t> names = {0};
  for (uint32_t i = 0; i < 5; ++i) {
    // One surface for each format, and a last one of 256 by 1 that has the shape of a table. None
    // of them may ever change, so their first pixels are kept for comparison.
    const uint32_t masks[] = {0xFFFFFF, 0xFFFF, 0xFF, 0xFFFF, 0xFF};
    const std::optional<DDPIXELFORMAT> formats[] = {{}, k565, kBytes, host::CodedFormat(FourCC("YUY2")), kBytes};
    pixels[i] = Random(masks[i], i == 4 ? 256 : kColumns * kLines);
    surfaces[i] = player.Create(
        {.width = i == 4 ? 256u : uint32_t(kColumns), .height = i == 4 ? 1u : uint32_t(kLines), .format = formats[i]});
    ASSERT_TRUE(surfaces[i] && surfaces[i]->Write(pixels[i]));
    names.push_back(functions[0].NameOf(*surfaces[i]));
  }
  const auto target = player.Create({.width = DWORD(kColumns), .height = DWORD(kLines)});
  auto gone = player.Create({.width = 40, .height = 40});
  ASSERT_TRUE(target && gone);
  // The second name is taken while its surface exists and used after it is gone.
  const uint32_t own = functions[0].NameOf(*target), lost = functions[0].NameOf(*gone);
  gone.reset();
  names.insert(names.end(), {own, lost, lost + 4, 0x1000, 0xFFFFFFF0});
  // Names none of the five surfaces, as a block that did could rightly draw there. The function's
  // own target is allowed, and nothing is expected of its pixels.
  const uint32_t targets[] = {0, 0, 0, own, lost, 0x2000};
  auto* bytes = static_cast<uint8_t*>(process.Allocate(65536));

  // Two of three are empty. The rest have sides from -2 to 67, now and then an extreme one, and
  // may well be inverted.
  const auto rectangle = [&]() -> RECTL {
    const auto side = [&] { return random() % 8 ? LONG(random() % 70) - 2 : LONG(pick(extremes)); };
    return random() % 3 ? RECTL{} : RECTL{side(), side(), side(), side()};
  };
  const auto side = [&](auto& block, const auto& list) {
    // Addresses are mostly 0, so that the name is what counts in those blocks, while the other
    // members are often senseless.
    block = {.surface = pick(list),
             .address = random() % 4 ? 0 : pick(extremes),
             .offset = pick(extremes),
             .pitch = pick(extremes),
             .bitsPerPixel = uint16_t(pick(std::initializer_list<uint32_t>{0, 6, 8, 16, 32, 0xFFFF})),
             .qualifiers = uint16_t(random() % 3 ? 0 : random() & 0x3F)};
  };
  const int count = Given("CALLS", 1500);
  for (int i = 0; i < count; ++i) {
    const LONG left = random() % kColumns, top = random() % kLines;
    // The rectangle given to the driver is always inside the target: from left = 60 the right side
    // is 61 to 64. Only the block's own members go astray.
    const RECTL to = random() & 1 ? kAll
                                  : RECTL{left, top, left + 1 + LONG(random() % (kColumns - left)),
                                          top + 1 + LONG(random() % (kLines - top))};
    if (const uint32_t kind = random() % 8; kind < 4) {
      VideoProcessBlock block = {};
      // Mostly a single flag, so that each operation is reached. Entirely random bits would nearly
      // always combine several.
      block.flags = random() % 4 ? 1u << random() % 29 : random();
      side(block.source, names);
      side(block.destination, targets);
      block.sourceRectangle = rectangle();
      block.targetRectangle = rectangle();
      for (uint32_t& plane : block.planes) plane = pick(names);
      if (random() % 4) functions[0].Blit(block, *target, to);
      else functions[0].Ask(block, *pick(surfaces));
    } else if (kind < 6) {
      VideoPresentBlock block = {};
      block.flags = random() & 0x1300F9;
      block.key = random();
      // Half of the angles are quarter turns, 0 to 270, and the rest are extremes.
      block.angle = random() % 2 ? 90 * (random() % 4) : pick(extremes);
      block.source.surface = pick(names);
      block.palette.surface = pick(names);
      block.sourceRectangle = rectangle();
      block.targetRectangle = rectangle();
      functions[1].Blit(block, *target, to);
    } else if (kind == 6) {
      const uint32_t sides[] = {1, 2, 63, 64, 100, pick(extremes)};
      VideoStreamBlock block = {};
      block.width = pick(sides);
      block.height = pick(sides);
      block.format = random() % 24;
      // Begins anywhere in the 65536 bytes, so many frames run over the end of the allocation.
      block.pixels = random() % 8 ? reinterpret_cast<uint32_t>(bytes) + random() % 65536 : pick(extremes);
      block.flags = random() & 0x1CF;
      block.rectangle = rectangle();
      if (random() % 4 == 0) {
        block.flags |= kStreamControl;
        block.parameters = random() % 4 ? reinterpret_cast<uint32_t>(bytes) + random() % 65536 : pick(extremes);
        block.control = random() % 4 ? 1u << random() % 6 : random();
      }
      // The results of these calls are ignored: any answer will do as long as the surfaces stay
      // whole.
      functions[2].Send(block);
    } else {  // no block at all
      host::VideoFunction& function = functions[random() % 3];
      // Points the header straight at the last 96 bytes of the allocation or at an extreme
      // address, so even the block itself may only be there in part.
      function.Header().command =
          random() % 2 ? reinterpret_cast<uint32_t>(bytes) + 65536 - random() % 96 : pick(extremes);
      host::DrawSurface::Pixels memory;
      // The driver can come across the command by a blit from the function's surface or by a lock
      // of it, and both ways are tried.
      if (random() & 1) target->Blt(to, function.Surface(), {0, 0, 1, 1});
      else if (function.Surface().Lock(memory, nullptr, 0, false) == DD_OK) function.Surface().Unlock();
      // Takes the address back, so that it doesn't stay in the header for later calls.
      function.Header().command = 0;
    }
    if (random() % 16 == 0) session->board.Blank(random() & 1);
    // Compares after the first call, after each hundred and after the last. Reading all five
    // surfaces each time would be slow and would leave the board little to be late with.
    if (i % 100 && i + 1 != count) continue;
    for (uint32_t k = 0; k < 5; ++k)
      ASSERT_EQ(surfaces[k]->Read(), pixels[k]) << "surface " << k << " after call " << i;
  }
  process.Free(bytes);
}
