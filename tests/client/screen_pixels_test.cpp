// Programs write and read the pixels of the screen itself, however the outputs show it and whatever lies on it.
#include <random>

#include "host/engine/drawing.h"
#include "tests/client/program.h"
#include "tests/random.h"
#include "tests/session/shown.h"

using client::Program;

namespace {

// Random rectangles of pixels are copied between a program's memory and its front and back
// buffers, while plain arrays follow what the buffers should hold. After each copy the program's
// memory must match the prediction byte for byte, and at the end the front buffer's array must
// match the screen. This is repeated for several ways in which a head shows its desktop, so that
// turning, doubling or a drawn pointer cannot show up in the pixels that a program reads.
constexpr LONG kWidth = 160, kHeight = 100;

struct Screen {
  const char* name;
  host::ShownSurface shown;
  uint32_t bits = 32;
  bool hasPointer = false, hasSmoothEdges = false;
  uint32_t features = 0;
};

// What a buffer should hold, row after row without gaps. With 16 bits a pixel takes just the first
// two bytes of its element.
struct Image {
  uint32_t resource;
  LONG width, height;
  std::vector<uint32_t> pixels;
};

}  // namespace

TEST(ClientScreens, HavePixelsOfPlainArrays) {
  for (const Screen& test : {Screen{"a pointer", {}, 32, true},
                             {"turned, and a pointer", {kSurfaceTurned, 1}, 32, true},
                             {"turned by half", {kSurfaceTurned, 2}, 16},
                             {"doubled", {kSurfaceDoubled}},
                             {"doubled, with all pixels", {kSurfaceDoubled}, 32, false, false, kFeatureDisplayedView},
                             {"ten bits", {kSurfaceDeeper, 0, 1}},
                             {"smooth edges", {}, 32, false, true}}) {
    SCOPED_TRACE(test.name);
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{kWidth, kHeight, 60}};
    profile.miniport.shown = test.shown;
    profile.miniport.features |= test.features;
    if (test.hasPointer) profile.miniport.parameters[kParameterDrawnPointer] = 1;
    Session session(profile);
    if (test.hasSmoothEdges) session.miniport.SetOption("3D.AAMode", 0x51);
    ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(kWidth, kHeight, test.bits)) &&
                session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
    SURFOBJ* desktop = session.heads[0]->Surface();
    const SIZEL size = desktop->sizlBitmap;
    {
      std::minstd_rand random(1 + Given("SEED"));
      const RECTL area = {20, 10, 65, 43}, cover = {30, 15, 40, 90};
      Program program(session, area);
      ASSERT_TRUE(program.FollowWindow());
      program.window.Cover({cover});
      ASSERT_EQ(program.Create(), 0u);
      // With kFeatureDisplayedView the front buffer has two pixels for each one of the desktop in
      // both directions.
      const LONG scale = test.features ? 2 : 1;
      const uint32_t pixelBytes = test.bits / 8, format = test.bits == 32 ? client::kA8R8G8B8 : 23;
      Image images[] = {{client::kFront, size.cx * scale, size.cy * scale, {}}, {client::kBack, kWidth, kHeight, {}}};
      for (const uint32_t flags : {kResourceFront, kResourceBack}) {
        Image& image = images[flags == kResourceBack];
        image.pixels.resize(image.width * image.height);
        ASSERT_EQ(program.Make(image.resource, {.flags = flags,
                                                .kind = kResourcePlain,
                                                .format = format,
                                                .width = uint32_t(image.width),
                                                .height = uint32_t(image.height)}),
                  0u);
      }
      // Only this case draws in the rounds below, so it alone needs a depth buffer and a context.
      if (test.hasSmoothEdges) {
        ASSERT_EQ(program.Make(client::kDepth, {.flags = kResourceDepth,
                                                .kind = kResourcePlain,
                                                .format = client::kD24S8,
                                                .width = kWidth,
                                                .height = kHeight}),
                  0u);
        ASSERT_EQ(program.MakeContext(), 0u);
      }
      // A pointer of one bit per pixel holds two masks, one below the other, so 60 rows make a
      // pointer 30 high. Random bits give pixels of all kinds.
      host::Bitmap shape(70, 60, BMF_1BPP);
      for (ULONG i = 0; i < shape->cjBits; ++i) shape.Bytes()[i] = random();
      RECTL all = {0, 0, 70, 30};
      if (test.hasPointer) {
        ASSERT_EQ(session.driver->DrvSetPointerShape(desktop, shape.Object(), nullptr, nullptr, 0, 0, 30, 30, &all, 0),
                  SPS_ACCEPT_NOEXCLUDE);
      }

      for (uint32_t round = 0; round < 60 && !testing::Test::HasFailure(); ++round) {
        // Falls on even rounds, which copy the front buffer, so the back buffer's next copy comes
        // a round later. The clear fills the whole window, 45 by 33, also under the cover, because
        // nothing lies over a back buffer.
        if (test.hasSmoothEdges && round % 4 == 2) {  // drawn larger
          ASSERT_EQ(program.Send(Program::Clear(round, {0, 0, 45, 33})), 0u);
          for (LONG y = area.top; y < area.bottom; ++y)
            for (LONG x = area.left; x < area.right; ++x) images[1].pixels[y * kWidth + x] = round;
        }
        Image& image = images[round % 2];
        // Even rounds take the front buffer and odd ones the back. The first round of either
        // writes the whole buffer without clipping, so that array and buffer agree before anything
        // is read.
        const bool isFirst = round < 2, isUpload = isFirst || random() % 2;
        // Starts at up to 5 pixels outside the buffer, and may also reach past its far edges.
        const LONG left = isFirst ? 0 : random() % 100 - 5, top = isFirst ? 0 : random() % 60 - 5;
        const LONG width = isFirst ? image.width : 1 + random() % 60,
                   height = isFirst ? image.height : 1 + random() % 40;
        const uint32_t bytes = width * height * pixelBytes;
        auto* user = static_cast<uint8_t*>(program.process.Allocate(bytes));
        for (uint32_t i = 0; i < bytes; ++i) user[i] = random();
        // Starts as a copy of the random bytes. What a read has to leave out must keep them, and
        // an upload must change none.
        std::vector<uint8_t> expected(user, user + bytes);
        ClientCopyPixels request;
        ClientPixelCopy& copy = request.copy;
        copy.resource = image.resource;
        // The area may be up to 8 columns wider than the bitmap. The prediction covers the
        // bitmap's width alone, so the columns beyond it must stay as they were.
        copy.area = {left, top, left + width + LONG(random() % 9), top + height};  // no more than the bitmap has
        copy.bitmap = {0, 0, width, height};
        copy.address = reinterpret_cast<uint32_t>(user);
        copy.order = kPixelsBgra;
        copy.isBottomUp = random() % 2;
        copy.window = program.Window();
        copy.isClipped = !isFirst && random() % 2;
        copy.rowLength = width;
        copy.isUpload = isUpload;
        // Gives 2 for pixels of four bytes and 1 for pixels of two.
        copy.sizeCode = pixelBytes / 2;
        SCOPED_TRACE(testing::Message() << round << ": " << left << ", " << top << ", " << width << " x " << height
                                        << (isUpload ? ", written" : ", read") << (copy.isClipped ? ", clipped" : ""));
        const auto holds = [=](const RECTL& r, LONG x, LONG y) {
          return x >= r.left && x < r.right && y >= r.top && y < r.bottom;
        };
        for (LONG y = 0; y < height; ++y)
          for (LONG x = 0; x < width; ++x) {
            // The window and its cover are in the desktop's pixels, so places in the buffer are
            // divided first: at scale 2, column 47 belongs to desktop column 23. Places outside
            // the buffer are sorted out before the divided values count, as -1 / 2 would give 0.
            const LONG toX = left + x, toY = top + y, onX = toX / scale, onY = toY / scale;
            // Nothing lies over the window in a buffer of its own.
            if (!holds({0, 0, image.width, image.height}, toX, toY) ||
                (copy.isClipped &&
                 (!holds(area, onX, onY) || (image.resource == client::kFront && holds(cover, onX, onY)))))
              continue;
            uint32_t& pixel = image.pixels[toY * image.width + toX];
            // Bottom-up bitmaps have their last row first: with a height of 10, the area's top row
            // is row 9 in memory.
            const size_t at = ((copy.isBottomUp ? height - 1 - y : y) * width + x) * pixelBytes;
            if (isUpload) std::memcpy(&pixel, user + at, pixelBytes);
            else std::memcpy(expected.data() + at, &pixel, pixelBytes);
          }
        ASSERT_EQ(program.Ask(request), 0u);
        ASSERT_TRUE(std::memcmp(user, expected.data(), bytes) == 0);
        program.process.Free(user);
        // The pointer moves between the copies, so it can lie on pixels that are read or written
        // next.
        if (test.hasPointer) session.driver->DrvMovePointer(desktop, random() % size.cx, random() % size.cy, nullptr);
      }

      // What is seen.
      if (test.hasPointer) session.driver->DrvMovePointer(desktop, -1, -1, nullptr);
      session.board.Run();
      const Device2d* surfaces = session.Pdev()->draw2d;
      // Turned, doubled and deeper screens are compared through a bitmap of the desktop's size,
      // whose rows are lDelta apart while the array's have no gaps.
      if (test.shown.kind && !test.features) {
        host::Bitmap seen(size.cx, size.cy, test.bits == 32 ? BMF_32BPP : BMF_16BPP);
        for (LONG y = 0; y < size.cy; ++y)
          for (LONG x = 0; x < size.cx; ++x)
            std::memcpy(seen.Bytes() + y * seen->lDelta + x * pixelBytes, &images[0].pixels[y * size.cx + x],
                        pixelBytes);
        EXPECT_EQ(Difference(session, seen), "");
      } else {
        // Compares whole elements of 32 bits. The 16-bit case never gets here, because it is
        // turned and takes the branch above.
        EXPECT_TRUE(PixelsOf(session, test.features ? surfaces->displayed : surfaces->primary) == images[0].pixels);
      }
    }
    // The program ended with the block above, so it is gone before the driver unloads and before
    // the count of what is left.
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}
