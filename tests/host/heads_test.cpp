// What the outputs show when a driver sets modes, palettes and ramps through the miniport.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "host/miniport/miniport.h"
#include "tests/random.h"

namespace host {
namespace {

constexpr uint32_t kTarget = 3;  // tiling of pictures

// A small output whose rows end inside a tile, as those of 1400 pixels do.
constexpr uint32_t kWidth = 72, kHeight = 50;
// Two sizes that differ only in width and rate, so a test can tell by the width which mode an
// output is in.
BoardProfile SmallProfile(uint32_t heads, uint32_t chipWord = 0x0001) {
  BoardProfile profile = PlainProfile(heads, chipWord);
  profile.miniport.modes = {{kWidth, kHeight, 60}, {2 * kWidth, kHeight, 85}};
  return profile;
}

// Plays the driver's part. Agree collects a configuration in request and Set sends it off, so
// after either call a test can read in request.mode what the miniport has made of its wishes. The
// miniport is built on the board, hence the order of the members.
struct Rig {
  explicit Rig(const BoardProfile& profile) : board(profile.board), miniport(board, profile.miniport) {}

  template <class Out, class In>
  Out Ask(uint32_t head, uint32_t code, const In& in) {
    auto* device = static_cast<DEVICE_OBJECT*>(miniport.Device(head));
    // Zeroed, so that a reply the miniport doesn't fill in reads as not valid. The status must be
    // 0 even for a refusal, which is told by valid alone.
    Out out = {};
    EXPECT_EQ(device->Control(device, code, const_cast<In*>(&in), sizeof in, &out, sizeof out, nullptr), 0u)
        << std::hex << code;
    return out;
  }
  void Tell(uint32_t head, uint32_t code, const void* in = nullptr, uint32_t bytes = 0) {
    auto* device = static_cast<DEVICE_OBJECT*>(miniport.Device(head));
    EXPECT_EQ(device->Control(device, code, const_cast<void*>(in), bytes, nullptr, 0, nullptr), 0u) << std::hex << code;
  }

  // Up to where a layout or a size is refused.
  bool Agree(uint32_t head, uint32_t key, uint32_t width, uint32_t height, uint32_t bits) {
    // Four requests, each built from the reply before it: find the configuration, fill in the
    // mode, have it validated, plan the surfaces. On false, request holds what was reached up to
    // then and must not be sent.
    auto block = Ask<QueryConfigReply>(head, kRequestQueryConfig, QueryConfigRequest{key, 0, 5, head});
    if (!block.valid) return false;
    request = {};
    request.config = block.config;
    ApplyConfigRequest apply = {block.config, {}};
    apply.mode.width = width;
    apply.mode.height = height;
    apply.mode.bitsPerPixel = bits;
    auto configured = Ask<ApplyConfigReply>(head, kRequestApplyConfig, apply);
    if (!configured.valid) return false;
    // From here on the mode is the one that the miniport has completed, with the kind and the
    // output mask that were not part of the wish.
    request.mode = configured.mode;
    auto validated =
        Ask<ValidateConfigReply>(head, kRequestValidateConfig, ValidateConfigRequest{request.mode, block.config, 0});
    if (!validated.valid) return false;
    auto plan = Ask<SurfacePlanReply>(head, kRequestResolveConfigMode, SurfacePlanRequest{request.mode, block.config});
    std::copy_n(plan.surfaces, kPlanSurfaces, request.surfaces);
    return plan.valid;
  }
  // The surface lies where the driver has put it.
  bool Set(uint32_t head, uint32_t key, uint32_t width, uint32_t height, uint32_t bits, uint32_t address) {
    if (!Agree(head, key, width, height, bits)) return false;
    // The address goes into the surface and into the mode, so that both name the same memory.
    request.surfaces[0].address = request.mode.primaryAddress = address;
    request.refresh = 60;
    return Ask<ApplyConfigReply>(head, kRequestApplyConfigEx, request).valid;
  }

  // Noise, and the surface that holds it.
  std::vector<uint32_t> Draw(uint32_t address, uint32_t width, uint32_t height, uint32_t bits) {
    // The seed depends on width and depth only, so the same arguments draw the same noise again,
    // at whatever address.
    std::minstd_rand random(width + bits + Given("SEED"));
    std::vector<uint32_t> pixels(width * height);
    // The generator gives 31 bits, so the shift is needed to reach bit 31; the lowest bit is 0 in
    // return. The full depth has its own case because a shift by 32 isn't defined.
    for (uint32_t& pixel : pixels) pixel = random() << 1 & (bits == 32 ? ~0u : (1u << bits) - 1);
    uint32_t format = bits == 8 ? 0x10 : bits == 16 ? 0x20 : 0x30;
    // The layout word holds the pitch in pixels in its low half, then the tiling, then the format.
    // The pitch is rounded up to 32: a width of 72 gives 96, one of 144 gives 160.
    board.WritePixels({address, (width + 31) / 32 * 32 | kTarget << 16 | format << 24}, 0, 0, width, pixels);
    return pixels;
  }

  Board board;
  Miniport miniport;
  ProgramHeadRequest request;
};

// Counts the pixels that differ instead of reporting each. colourOf turns a stored pixel into the
// colour on the output, which has ten bits for each of red, green and blue. A picture of another
// size is reported, and the loop then keeps to the shorter one.
uint32_t Differences(const Picture& picture, const std::vector<uint32_t>& pixels, auto colourOf) {
  EXPECT_EQ(picture.pixels.size(), pixels.size());
  uint32_t differences = 0;
  for (size_t i = 0; i < std::min(pixels.size(), picture.pixels.size()); ++i) {
    differences += picture.pixels[i] != colourOf(pixels[i]);
  }
  return differences;
}

// The channels run differently, so swapped ones show, and no two entries are equal, which the
// search by colour in the pointer test relies on. Entry 100 is 44, 155, 62: 300 wraps around in a
// byte.
VIDEO_CLUT SomePalette() {
  VIDEO_CLUT palette = {256, 0, {}};
  for (uint32_t i = 0; i < 256; ++i) palette.LookupTable[i] = {BYTE(i * 3), BYTE(255 - i), BYTE(i ^ 0x5A), 0};
  return palette;
}
uint32_t ColourOf(const VIDEO_CLUTDATA& entry) { return entry.Red << 16 | entry.Green << 8 | entry.Blue; }

// Widens to ten bits by repeating the upper bits below, so that full stays full: red 31 becomes
// 1023 and 16 becomes 528, green 63 becomes 63 * 16 + 15 = 1023. The pixel must not exceed 16
// bits, as red isn't masked.
uint32_t Colour565(uint32_t pixel) {
  uint32_t red = pixel >> 11, green = pixel >> 5 & 63, blue = pixel & 31;
  return (red << 5 | red) << 20 | (green << 4 | green >> 2) << 10 | blue << 5 | blue;
}

// ---- Pictures ------------------------------------------------------------------------------------------------------

TEST(Heads, ShowEveryPixelOfTheSurface) {
  for (uint32_t chipWord : {0x0001u, 0x0401u}) {
    for (uint32_t bits : {8u, 16u, 32u, 30u}) {
      SCOPED_TRACE(testing::Message() << std::hex << chipWord << " " << std::dec << bits);
      BoardProfile profile = SmallProfile(2, chipWord);
      // The case of 30 bits is asked for as a depth of 32; only this setting makes the output read
      // ten bits for each colour.
      profile.miniport.deepColour = bits == 30;
      Rig rig(profile);
      const uint32_t depth = bits == 30 ? 32 : bits, address = 0x340000;
      ASSERT_TRUE(rig.Set(1, kLayoutPlain, kWidth, kHeight, depth, address));
      const VIDEO_CLUT palette = SomePalette();
      // Loaded at each depth, though only 8 bits may use it: the colours of the deeper ones have
      // to come out unchanged.
      rig.Tell(1, IOCTL_VIDEO_SET_COLOR_REGISTERS, &palette, sizeof palette);
      auto pixels = rig.Draw(address, kWidth, kHeight, depth);
      // Only head 1 was set, so the first output must still be dark, which a width of 0 stands
      // for.
      EXPECT_EQ(rig.board.Look(0).width, 0u);
      Picture picture = rig.board.Look(1);
      ASSERT_EQ(picture.width, kWidth);
      EXPECT_EQ(Differences(picture, pixels, [&](uint32_t pixel) {
        switch (bits) {
          case 8: return WidenColour(ColourOf(palette.LookupTable[pixel]));
          case 16: return Colour565(pixel);
          case 30: return pixel & 0x3FFFFFFF;
          default: return WidenColour(pixel & 0xFFFFFF);
        }
      }), 0u);
      rig.Tell(1, IOCTL_VIDEO_RESET_DEVICE);
      EXPECT_EQ(rig.board.Look(1).width, 0u);
    }
  }
}

TEST(Heads, ShareOneDesktop) {
  BoardProfile profile = SmallProfile(2);
  profile.miniport.outputs = 4;
  Rig rig(profile);
  const uint32_t address = 0x100000;
  // Cuts the part of one output out of the whole drawing. The pitch is that of the vector, which
  // has no padding, and not that of the surface.
  auto part = [](const std::vector<uint32_t>& pixels, uint32_t pitch, uint32_t left, uint32_t top) {
    std::vector<uint32_t> cut;
    for (uint32_t y = 0; y < kHeight; ++y) {
      auto row = pixels.begin() + (top + y) * pitch + left;
      cut.insert(cut.end(), row, row + kWidth);
    }
    return cut;
  };
  // One bit for each output that the head's shared record calls active: the outputs 0 and 1 give
  // 3.
  auto records = [&](uint32_t head) {
    uint32_t active = 0;
    const OutputTable& table = rig.miniport.Shared().headRecords[head].outputs;
    for (uint32_t n = 0; n < kOutputs; ++n) active |= !!table.outputs[n].active << n;
    return active;
  };
  auto widen = [](uint32_t pixel) { return WidenColour(pixel & 0xFFFFFF); };

  // Head 1 gets output 1 first, hence the mask 2, so that the grids of head 0 below have something
  // to take away.
  ASSERT_TRUE(rig.Set(1, kLayoutPlain, kWidth, kHeight, 32, 0x3000000));
  EXPECT_EQ(records(1), 2u);
  // The larger grid comes first: going from four outputs to two has to turn the others off.
  struct { uint32_t key, columns, rows, outputs; } cases[] = {{kLayoutGrid2x2, 2, 2, 15}, {kLayoutGrid2x1, 2, 1, 3}};
  for (auto [key, columns, rows, outputs] : cases) {
    SCOPED_TRACE(key);
    ASSERT_TRUE(rig.Set(0, key, kWidth * columns, kHeight * rows, 32, address));
    auto pixels = rig.Draw(address, kWidth * columns, kHeight * rows, 32);
    EXPECT_EQ(records(0), outputs);
    EXPECT_EQ(records(1), 0u);  // an output belongs to one head
    for (uint32_t n = 0; n < kOutputs; ++n) {
      Picture picture = rig.board.Look(n);
      if (n >= columns * rows) {
        EXPECT_EQ(picture.width, 0u);
        continue;
      }
      // Outputs are numbered along the rows. In the grid of two by two, output 3 shows the part
      // that starts at 72, 50.
      auto expected = part(pixels, kWidth * columns, n % columns * kWidth, n / columns * kHeight);
      EXPECT_EQ(Differences(picture, expected, widen), 0u) << n;
    }
  }
  // Back to one output each. The configuration in force is the last one.
  EXPECT_EQ(rig.Ask<ConfigBlock>(0, kRequestCurrentConfig, 0u).tables[0].columns, 2u);
  // The plain layout gives up the second output, which goes dark and is then free for head 1.
  ASSERT_TRUE(rig.Set(0, kLayoutPlain, kWidth, kHeight, 32, address));
  EXPECT_EQ(rig.board.Look(1).width, 0u);
  ASSERT_TRUE(rig.Set(1, kLayoutPlain, 2 * kWidth, kHeight, 16, 0x3000000));
  EXPECT_EQ(rig.board.Look(0).width, kWidth);
  EXPECT_EQ(rig.board.Look(1).width, 2 * kWidth);
}

// ---- Colours -------------------------------------------------------------------------------------------------------

// A television gets brightness and colours; the desktop stays where it is.
TEST(Heads, SendFilmsToATelevision) {
  BoardProfile profile = SmallProfile(1);
  profile.miniport.outputs = 2;
  profile.miniport.features = kFeatureMirror;
  profile.miniport.television = 30;
  Rig rig(profile);
  constexpr uint32_t kDesktop = 0x100000, kFilm = 0x200000, kLines = 486;
  const std::vector<uint32_t> desktop = rig.Draw(kDesktop, kWidth, kHeight, 32);
  ASSERT_TRUE(rig.Set(0, kLayoutPlain, kWidth, kHeight, 32, kDesktop));
  // With this setting the television takes 486 lines and refuses 576.
  EXPECT_FALSE(rig.Agree(0, kLayoutDefaultModes, 720, 576, kDepthWide));
  ASSERT_TRUE(rig.Set(0, kLayoutDefaultModes, 720, kLines, kDepthWide, kFilm));
  // 736 is 720 rounded up to 32 pixels.
  const uint32_t layout = 736 | kTarget << 16 | kScanYuv32 << 24;
  EXPECT_EQ(rig.board.Load(PipeSurface(1)), layout);
  // Four pixels in the last line, so that the whole height has to arrive. Below the opaque top
  // byte come the brightness and the two colour differences. Brightness runs from 0x10 for black
  // to 0xEB for white, with 0x80 as no colour: 0x7E gives (126 - 16) * 255 / 219, about 128, the
  // grey below.
  rig.board.WritePixels({kFilm, layout}, 0, kLines - 1, 4, {0xFF108080, 0xFFEB8080, 0xFF515AF0, 0xFF7E8080});
  const Picture shown = rig.board.Look(1);
  ASSERT_EQ(shown.height, kLines);
  // The same four as red, green and blue. The conversion rounds, so each channel may be off by 2.
  const uint32_t colours[] = {0x000000, 0xFFFFFF, 0xFF0000, 0x808080};
  for (uint32_t x = 0; x < 4; ++x)
    for (uint32_t shift : {0, 8, 16})
      EXPECT_NEAR(NarrowColour(shown.At(x, kLines - 1)) >> shift & 0xFF, colours[x] >> shift & 0xFF, 2) << x;
  EXPECT_EQ(Differences(rig.board.Look(0), desktop, [](uint32_t pixel) { return WidenColour(pixel); }), 0u);
}

// The driver says how much larger, and moves the view whenever it likes.
TEST(Heads, EnlargeAPartOfTheDesktop) {
  Rig rig(SmallProfile(1));
  const std::vector<uint32_t> pixels = rig.Draw(0x340000, kWidth, kHeight, 32);
  ASSERT_TRUE(rig.Set(0, kLayoutPlain, kWidth, kHeight, 32, 0x340000));
  const auto differences = [&](uint32_t zoom, uint32_t left, uint32_t top) {
    const Picture picture = rig.board.Look(0);
    uint32_t sum = 0;
    // Each pixel of the surface covers a square of zoom by zoom. At 4 the 50 lines hold 12 whole
    // rows, and the last two lines repeat row 11, which is what the minimum is for.
    for (uint32_t i = 0; i < kWidth * kHeight; ++i)
      sum += picture.pixels[i] !=
             WidenColour(
                 pixels[(top + std::min(i / kWidth / zoom, kHeight / zoom - 1)) * kWidth + left + i % kWidth / zoom] &
                 0xFFFFFF);
    return sum;
  };
  OutputRecord& record = rig.miniport.Shared().headRecords[0].pipes[0];
  // Zoom, the view that is asked for, and the one that must be shown. At 4 the view is 18 by 12
  // pixels, so its corner can't go beyond 72 - 18 = 54 and 50 - 12 = 38, and 70, 50 is held there.
  // Without enlargement there is nothing to move, and 9, 9 becomes 0, 0.
  for (const auto& [zoom, x, y, left, top] :
       {std::array<uint32_t, 5>{2, 30, 7, 30, 7}, {4, 33, 30, 33, 30}, {4, 70, 50, 54, 38}, {1, 9, 9, 0, 0}}) {
    const uint32_t before = differences(1, 0, 0);
    EXPECT_EQ(rig.Ask<uint32_t>(0, kRequestZoomQuery, ZoomRequest{0, zoom}), 1u);
    // The view is written straight into the shared record, without a request. Neither it nor the
    // zoom may change the picture before the next blank.
    record.viewX = x, record.viewY = y;
    EXPECT_EQ(differences(1, 0, 0), before);
    rig.board.Blank(0);
    EXPECT_EQ(differences(zoom, left, top), 0u) << zoom;
  }
  EXPECT_EQ(rig.Ask<uint32_t>(0, kRequestZoomQuery, ZoomRequest{0, 3}), 0u);
  // Leaves a zoom of 2 pending, which the mode set has to drop: the blank after it shows the
  // desktop in its own size.
  EXPECT_EQ(rig.Ask<uint32_t>(0, kRequestZoomQuery, ZoomRequest{0, 2}), 1u);
  ASSERT_TRUE(rig.Set(0, kLayoutPlain, kWidth, kHeight, 32, 0x340000));
  rig.board.Blank(0);
  EXPECT_EQ(differences(1, 0, 0), 0u);
}

// What is shown in another size needs a scaler: the mode names the output's record.
TEST(Heads, AskForAScalerWhereOneIsNeeded) {
  for (uint32_t head : {0u, 1u}) {
    Rig rig(SmallProfile(2));
    ASSERT_TRUE(rig.Agree(head, kLayoutFollow, kWidth, kHeight, 32));
    EXPECT_EQ(rig.request.mode.kind, kModeView);
    // The layout that follows is shown on the other head's output, so the mask must name that
    // one's record.
    EXPECT_TRUE(rig.request.mode.outputMask & kMaskOutputRecord[1 - head]);
    ASSERT_TRUE(rig.Agree(head, kLayoutColourBars, kWidth, kHeight, 32));
    EXPECT_FALSE(IsDesktopModeKind(rig.request.mode.kind));
    // The colour bars take the head's own output and need its record.
    EXPECT_TRUE(rig.request.mode.outputMask & kMaskOutputRecord[head]);
    ASSERT_TRUE(rig.Agree(head, kLayoutPlain, kWidth, kHeight, 32));
    EXPECT_FALSE(rig.request.mode.outputMask & kMaskOutputRecord[1]);
  }
  // The desktop itself stays where it is.
  Rig rig(SmallProfile(2));
  ASSERT_TRUE(rig.Set(0, kLayoutPlain, kWidth, kHeight, 32, 0x100000));
  // Set on head 0, but it appears on output 1 in the wider mode. The shared record of head 0 goes
  // on describing the plain desktop.
  ASSERT_TRUE(rig.Set(0, kLayoutFollow, 2 * kWidth, kHeight, 32, 0x200000));
  EXPECT_EQ(rig.board.Look(0).width, kWidth);
  EXPECT_EQ(rig.board.Look(1).width, 2 * kWidth);
  EXPECT_EQ(rig.miniport.Shared().headRecords[0].mode.kind, kModePlain);
}

TEST(Heads, ColoursPassTheRamp) {
  Rig rig(SmallProfile(1));
  const uint32_t address = 0x200000;
  SetGammaRequest gamma = {GammaTarget(0), 0, 256, 0x1401, {}};
  // Three different curves, so that swapped channels show. Red is turned around: 0 gives 65535 and
  // 255 gives 65535 - 255 * 257 = 0. Green is a square and blue ends at about half.
  for (uint32_t i = 0; i < 256; ++i) {
    gamma.ramp.red[i] = 65535 - i * 257;
    gamma.ramp.green[i] = i * i;
    gamma.ramp.blue[i] = i * 128;
  }
  // Looks up each channel by its eight bits and keeps the upper ten of the sixteen: 65535 becomes
  // 1023.
  auto throughRamp = [&](uint32_t colour) {
    return uint32_t(gamma.ramp.red[colour >> 16 & 255] >> 6) << 20 |
           uint32_t(gamma.ramp.green[colour >> 8 & 255] >> 6) << 10 | gamma.ramp.blue[colour & 255] >> 6;
  };
  auto widen = [](uint32_t pixel) { return WidenColour(pixel & 0xFFFFFF); };

  ASSERT_TRUE(rig.Set(0, kLayoutPlain, kWidth, kHeight, 32, address));
  auto pixels = rig.Draw(address, kWidth, kHeight, 32);
  EXPECT_TRUE(rig.Ask<uint32_t>(0, kRequestSetGammaRamp, gamma));
  EXPECT_EQ(Differences(rig.board.Look(0), pixels, throughRamp), 0u);
  // The miniport keeps the driver's ramp in the shared record: 9 * 9 is 81.
  EXPECT_EQ(rig.miniport.Shared().pointerRecords[0].gamma.green[9], 81);
  // The driver has to load it again after a mode set, but for a palette.
  ASSERT_TRUE(rig.Set(0, kLayoutPlain, kWidth, kHeight, 32, address));
  EXPECT_EQ(Differences(rig.board.Look(0), pixels, widen), 0u);

  EXPECT_TRUE(rig.Ask<uint32_t>(0, kRequestSetGammaRamp, gamma));
  const VIDEO_CLUT palette = SomePalette();
  // The palette and the ramp are both loaded while the 32-bit mode is still on. The switch to 8
  // bits must keep both, with the palette looked up first and the ramp after it.
  rig.Tell(0, IOCTL_VIDEO_SET_COLOR_REGISTERS, &palette, sizeof palette);
  ASSERT_TRUE(rig.Set(0, kLayoutPlain, kWidth, kHeight, 8, address));
  pixels = rig.Draw(address, kWidth, kHeight, 8);
  auto throughBoth = [&](uint32_t pixel) { return throughRamp(ColourOf(palette.LookupTable[pixel])); };
  EXPECT_EQ(Differences(rig.board.Look(0), pixels, throughBoth), 0u);
  // The shared record is back at the straight ramp, 9 * 257, although the output still shows the
  // driver's. The record thus can't be used to tell what the output does after a switch to a
  // palette.
  EXPECT_EQ(rig.miniport.Shared().pointerRecords[0].gamma.green[9], 9 * 257);
}

// ---- Raster --------------------------------------------------------------------------------------------------------

TEST(Heads, ShowTheRequestedBufferAtTheBlank) {
  BoardProfile profile = SmallProfile(1);
  profile.miniport.outputs = 4;
  Rig rig(profile);
  ASSERT_TRUE(rig.Set(0, kLayoutGrid2x2, 2 * kWidth, 2 * kHeight, 32, 0x100000));
  // A second buffer in a single colour, so that one point of the picture tells which buffer is
  // shown; the first was not drawn and gives 0. Its pitch of 160 is the width of 144 rounded up to
  // 32.
  rig.board.WritePixels({0x200000, 160 | kTarget << 16 | 0x30u << 24}, 0, 0, 160,
                        std::vector<uint32_t>(160 * 2 * kHeight, 0xABCDEF));
  for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe) {
    SCOPED_TRACE(pipe);
    const auto shown = [&] { return rig.board.Look(pipe).At(5, 5); };
    const uint32_t shift = PipeFieldShift(pipe);
    const auto control = [&] { return rig.board.Load(PipeControl(pipe)); };
    std::vector<uint32_t> blanks;
    // Notes what the pipe shows at each of its frames, so that the moment of the flip can be
    // checked and not just its result.
    rig.board.OnFrame([&](uint32_t of) {
      if (of == pipe) blanks.push_back(shown());
    });
    // Gives the first entry of blanks, still the old buffer, and starts the flip right behind a
    // blank, with a whole frame ahead.
    rig.board.Blank(pipe);
    rig.board.Store(PipeStartAddress(pipe, 2), 0x200000);
    // Asks for buffer 2, whose address was stored before it. Until the blank the old picture must
    // stay.
    rig.board.Store(PipeControl(pipe), kPipeEnable | 2 << kPipeBufferShift << shift);
    EXPECT_EQ(shown(), 0u);
    const uint32_t toggle = control() & kPipeBlankToggle;
    // Nothing but these reads moves the raster here, so looking often enough brings the blank. The
    // limit ends the test if it doesn't come.
    for (uint32_t looks = 0; (control() & kPipeShown) != 2 << kPipeShownShift; ++looks) ASSERT_LT(looks, 1000u);
    EXPECT_EQ(blanks, (std::vector<uint32_t>{0, WidenColour(0xABCDEF)}));
    // The toggle bit changes with the blank only for the pipes from 2 on.
    EXPECT_EQ((control() & kPipeBlankToggle) != toggle, pipe >= 2);

    // Buffer 0 again, but at once: the picture has changed by the next look, without a blank
    // between.
    rig.board.Store(PipeControl(pipe), kPipeEnable | kPipeImmediate << shift);
    EXPECT_EQ(shown(), 0u);
    EXPECT_EQ(control() & kPipeShown, 0u);
    if (pipe >= 2) continue;
    // Every line comes, and the blank lies behind the blank line.
    std::vector<uint32_t> lines;
    // Each read moves on by a line. The loop ends when the first line comes again, so the list
    // holds one more than a frame has; the test on the size keeps it from ending at the very
    // first.
    do lines.push_back(rig.board.Load(PipeCurrentLine(pipe)));
    while (lines.size() == 1 || lines.back() != lines.front());
    EXPECT_EQ(lines.size() - 1, kHeight + Heads::kBlankLines);
    EXPECT_EQ(rig.board.Load(PipeBlankLine(pipe)), kHeight - 1);
    rig.board.Blank(pipe);
    // The lines count from 0, so 49 is the last one of the picture and the blank lies above it.
    EXPECT_GT(rig.board.Load(PipeCurrentLine(pipe)), kHeight - 1);
  }
  // The callback refers to variables of the loop that no longer exist and has to go before another
  // frame is made.
  rig.board.OnFrame({});
  rig.Tell(0, IOCTL_VIDEO_RESET_DEVICE);
  // Without a mode the raster stands still, and two reads give the same line.
  EXPECT_EQ(rig.board.Load(PipeCurrentLine(0)), rig.board.Load(PipeCurrentLine(0)));
}

// ---- Pointers ------------------------------------------------------------------------------------------------------

// A film's flip that waits for its blank comes at that of the output below it.
TEST(Heads, FlipOverlaysWithTheirOutput) {
  Rig rig(SmallProfile(2));
  constexpr uint32_t kFilm = 0x300000;
  for (uint32_t unit = 0; unit < kOverlayUnits; ++unit) {
    ASSERT_TRUE(rig.Set(unit, kLayoutPlain, kWidth, kHeight, 32, unit ? 0x3100000 : 0x100000));
    FlipQueueState& queue = rig.miniport.Shared().flipQueues[kFlipQueueOverlays + unit];
    const FlipInterruptRequest request = {TRUE, unit, kPipeCodes[OverlayPipe(unit)]};
    rig.Tell(0, kRequestUnitInterrupt, &request, sizeof request);
    // Does by hand what a driver does: an entry that is already handed over, then the counts, and
    // the queue armed for one blank. The entry is written before writeIndex moves on.
    queue.entries[queue.writeIndex] = {1, kFilm, 0, kFlipHandedOver};
    queue.writeIndex = queue.count = queue.interval = queue.armed = 1;
    // A blank of the other output must not touch the queue.
    rig.board.Blank(1 - unit);
    EXPECT_EQ(queue.count, 1u);
    // Its own blank empties the queue and stores the address, but the pipe takes that up only at
    // its next blank. This is why a second one is needed before buffer 1 counts as shown.
    rig.board.Blank(unit);
    EXPECT_EQ(queue.count, 0u);
    EXPECT_EQ(rig.board.Load(PipeStartAddress(OverlayPipe(unit), 1)), kFilm);
    rig.board.Blank(unit);
    EXPECT_EQ(rig.board.Load(PipeControl(OverlayPipe(unit))) & kPipeShown, 1u << kPipeShownShift);
  }
  // A film that is drawn at each blank, into nothing.
  PresenterRecord& film = rig.miniport.Shared().presenterRecords[2];
  film.inUse = TRUE;
  film.mode = kPresenterRunsLists;
  film.bufferCount = 2;
  auto waitLong = [&] {
    for (int i = 0; i < 200; ++i) rig.board.Blank(0);
  };
  waitLong();
  // EXPECT_DEATH runs waitLong in a child process, so this one doesn't go through blanks with the
  // broken record.
  film.bufferCount = 0;
  EXPECT_DEATH(waitLong(), "presenter 2 is in mode 1 without buffers");
}

TEST(Heads, ShowAPointerOnThePicture) {
  constexpr uint32_t kImage = 0x280000, kDesktop = 0x100000;
  std::minstd_rand random(3 + Given("SEED"));
  BoardProfile profile = SmallProfile(1);
  profile.miniport.outputs = 4;
  Rig rig(profile);
  for (uint32_t bits : {8u, 32u}) {
    ASSERT_TRUE(rig.Set(0, kLayoutGrid2x2, 2 * kWidth, 2 * kHeight, bits, kDesktop));
    const VIDEO_CLUT palette = SomePalette();
    rig.Tell(0, IOCTL_VIDEO_SET_COLOR_REGISTERS, &palette, sizeof palette);
    rig.Draw(kDesktop, 2 * kWidth, 2 * kHeight, bits);
    // At 8 bits a pointer's colour is an index into the palette, of which the low byte counts;
    // otherwise it is the colour itself.
    const auto widen = [&](uint32_t colour) {
      return WidenColour(bits == 8 ? ColourOf(palette.LookupTable[colour & 0xFF]) : colour);
    };
    // The way back from a shown colour to its pixel, needed because inverting at 8 bits works on
    // indices. 256 means that no entry matches.
    const auto indexOf = [&](uint32_t colour) {  // of the desktop's pixels
      for (uint32_t i = 0; i < 256; ++i)
        if (widen(i) == colour) return i;
      return 256u;
    };
    for (bool isMono : {true, false}) {
      for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe) {
        SCOPED_TRACE(testing::Message() << bits << " bits, mono " << isMono << ", pipe " << pipe);
        // Two pointer units serve the pipes: 0 and 2 use the first, 1 and 3 the second. The bit
        // kPointerSecondHalf chooses between the two.
        const uint32_t unit = pipe & 1, rowBytes = isMono ? kMonoPointerRowBytes : kColourPointerRowBytes;
        uint32_t colours[16];
        for (uint32_t i = 0; i < 16; ++i) {
          colours[i] = random() & 0xFFFFFF;
          // The control register holds the index under which the next colour is stored. It
          // therefore loses the kind of pointer, which is set again below with each position.
          rig.board.Store(PointerControl(unit), i << kPointerIndexShift);
          rig.board.Store(PointerColour(unit), colours[i]);
        }
        // In each pixel: an index, how opaque it is, and whether it inverts.
        struct Dot { uint32_t index, alpha, inverts; } dots[64][64];
        std::vector<uint32_t> words(kPointerSize * rowBytes / 4);
        for (uint32_t y = 0; y < 64; ++y) {
          for (uint32_t x = 0; x < 64; ++x) {
            const auto set = [&](uint32_t plane, uint32_t bit) {
              // Each plane has two words in a row, for 64 pixels, with the leftmost pixel in the
              // lowest bit: pixel 40 is bit 8 of the plane's second word.
              words[y * rowBytes / 4 + 2 * plane + x / 32] |= bit << x % 32;
            };
            Dot& dot = dots[y][x];
            // Half of the dots are fully opaque at 31 and a third invert, so that each way of
            // drawing comes up often.
            dot = {uint32_t(random() % (isMono ? 2 : 16)), random() % 2 ? 31u : uint32_t(random() % 32),
                   uint32_t(random() % 3 == 0)};
            if (isMono) {
              dot.alpha = random() % 2 ? 31 : 0;
              // A mono pointer has two bits for four cases. With the and bit clear, the xor bit
              // chooses one of two colours; with it set, the pixel stays, or is inverted if the
              // xor bit is set too. Half opaque doesn't exist here.
              const bool keeps = dot.inverts || dot.alpha == 0;
              set(kPlaneAnd, keeps);
              set(kPlaneXor, keeps ? dot.inverts : dot.index);
            } else {
              for (uint32_t i = 0; i < 4; ++i) set(kPlaneIndex + i, dot.index >> i & 1);
              for (uint32_t i = 0; i < 5; ++i) set(kPlaneAlpha + i, dot.alpha >> i & 1);
              set(kPlaneInvert, dot.inverts);
            }
          }
        }
        // The image is written as pixels of one byte, so each word is taken apart from its low
        // end.
        std::vector<uint32_t> bytes;
        for (uint32_t word : words)
          for (uint32_t i = 0; i < 4; ++i) bytes.push_back(word >> 8 * i & 0xFF);
        rig.board.WritePixels({kImage, rowBytes | 1 << 16 | 0x10 << 24}, 0, 0, rowBytes, bytes);
        rig.board.Store(PointerImageAddress(unit), kImage);
        rig.board.Store(PointerImageFormat(unit), isMono ? kMonoPointerFormat : kColourPointerFormat);
        rig.board.Store(PointerUnitSelect(unit), pipe >= 2 ? kPointerSecondHalf : 0);

        // The control register still holds just an index and no kind of pointer, so this is the
        // picture without one.
        const Picture without = rig.board.Look(pipe);
        // The position is the corner just behind the last dot, so it needs no negative numbers. At
        // 10, 20 only the last 10 columns and 20 rows are visible; 70, 66 and 102, 59 are cut at
        // the other edges; at 0, 0 nothing shows.
        for (auto [right, bottom] : {std::array{70u, 66u}, {10u, 20u}, {kWidth + 30, kHeight + 9}, {0u, 0u}}) {
          rig.board.Store(PointerControl(unit), isMono ? kPointerMono : kPointerColours);
          rig.board.Store(PointerPosition(unit), right << kPointerXShift | bottom << kPointerYShift);
          const Picture picture = rig.board.Look(pipe);
          uint32_t wrong = 0;
          for (uint32_t y = 0; y < kHeight; ++y) {
            for (uint32_t x = 0; x < kWidth; ++x) {
              uint32_t expected = without.At(x, y);
              // The sums avoid differences below zero, which would wrap around in unsigned
              // numbers. With right at 10, the pixel 0 shows the dot in column 54.
              if (x < right && x + 64 >= right && y < bottom && y + 64 >= bottom) {
                const Dot& dot = dots[y + 64 - bottom][x + 64 - right];
                // A mono pointer inverts with white, one in colours with the dot's own colour.
                const uint32_t colour = colours[dot.index], inverting = isMono ? 0xFFFFFF : colour;
                // At 8 bits the inversion changes the index and then looks up the colour; deeper
                // pixels are inverted as colours. Inverting goes before opacity. As a palette
                // can't mix, a dot there is drawn fully from 16 on and left out below.
                if (dot.inverts)
                  expected = bits == 8 ? widen(indexOf(expected) ^ inverting) : expected ^ WidenColour(inverting);
                else if (dot.alpha == 31 || (bits == 8 && dot.alpha > 15)) expected = widen(colour);
                else if (bits != 8 && dot.alpha) {
                  uint32_t mixed = 0;
                  for (uint32_t shift : {0, 10, 20}) {
                    // Doubles, since the difference may be negative. From 0 to 1023 an opacity of
                    // 10 gives 1023 * 10 / 31 = 330; the half added rounds to the nearest.
                    const double from = expected >> shift & 1023, to = widen(colour) >> shift & 1023;
                    mixed |= uint32_t(from + (to - from) * dot.alpha / 31 + 0.5) << shift;
                  }
                  expected = mixed;
                }
              }
              wrong += picture.At(x, y) != expected;
            }
          }
          EXPECT_EQ(wrong, 0u) << right << ", " << bottom;
        }
        // Off must bring back the very same picture, and it leaves the unit free for the other
        // pipe that uses it.
        rig.board.Store(PointerControl(unit), kPointerOff);
        EXPECT_EQ(rig.board.Look(pipe).pixels, without.pixels);
      }
    }
  }
}

// ---- Refusals ------------------------------------------------------------------------------------------------------

TEST(Heads, RefuseWhatTheOutputsCannotShow) {
  Rig rig(PlainProfile(2));
  EXPECT_FALSE(rig.Agree(0, kLayoutPlain, 0, 0, 0));  // nobody has asked for a size yet
  EXPECT_FALSE(rig.Agree(0, kLayoutPlain, 1000, 768, 32));
  EXPECT_FALSE(rig.Agree(0, kLayoutPlain, 1024, 768, 24));
  EXPECT_FALSE(rig.Agree(0, kLayoutPlain, 2048, 768, 32));  // takes two outputs
  EXPECT_TRUE(rig.Agree(0, kLayoutGrid2x1, 2048, 768, 32));
  EXPECT_FALSE(rig.Agree(0, kLayoutGrid2x2, 2048, 1536, 32));  // takes four
  EXPECT_TRUE(rig.Agree(0, kLayoutPlain, 1024, 768, 16));
  EXPECT_TRUE(rig.Agree(1, kLayoutPlain, 800, 600, 32));
  // Each head remembers its own size: this gives the 1024 of head 0, not the 800 that head 1 has
  // asked for in between, nor the larger sizes that head 0 had asked for earlier.
  ASSERT_TRUE(rig.Agree(0, kLayoutPlain, 0, 0, 0));  // the size that this head asked for last
  EXPECT_EQ(rig.request.mode.width, 1024u);
  EXPECT_EQ(rig.request.mode.refreshCount, 2u);
}

}  // namespace
}  // namespace host
