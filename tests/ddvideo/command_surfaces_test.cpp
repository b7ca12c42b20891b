// The boards' video component: what its command blocks do, and what they can't.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>

#include "driver/ddvideo/create_surface.h"
#include "host/engine/direct_draw.h"
#include "host/engine/direct_draw_device.h"
#include "host/engine/process.h"
#include "platform/video.h"
#include "tests/ddvideo/application_surfaces.h"
#include "tests/session/session.h"

namespace {

// Head 0 shows 320 by 200; the second output starts at 160 by 120, which is 4:3. Many places
// expected on the second output are worked out from these numbers, so a change here moves them.
constexpr uint32_t kWidth = 320, kHeight = 200, kOutputWidth = 160, kOutputHeight = 120;

// A surface with commands, as the runtime would have it.
class Commands {
 public:
  // Goes through creation in the runtime's order: first the question whether such a surface can
  // be, then the request to create it. The driver answers the request with NOTHANDLED and asks for
  // user memory, so the constructor allocates dwUserMemSize bytes in the process and enters their
  // address as the surface's memory. The session and the process are held by reference and have to
  // outlive this object.
  Commands(Session& session, host::Process& process, DWORD code = FourCC("QVL0"), uint32_t width = 64,
           uint32_t height = 4)
      : device_(*session.heads[0]->DrawDevice()), process_(process) {
    // Held for the whole call, as in each method here that asks the driver: the constructor, the
    // destructor, Verb, Lock and Blt.
    const host::InProcess inProcess(process_);
    auto& surface = surfaces_.Add(width, height, Coded(code), DDSCAPS_OFFSCREENPLAIN | DDSCAPS_VIDEOMEMORY);
    DDSURFACEDESC description = {};
    description.dwSize = sizeof(description);
    description.dwFlags = DDSD_CAPS | DDSD_WIDTH | DDSD_HEIGHT | DDSD_PIXELFORMAT;
    description.dwWidth = width;
    description.dwHeight = height;
    description.ddpfPixelFormat = Coded(code);
    description.ddsCaps.dwCaps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_VIDEOMEMORY;
    DD_CANCREATESURFACEDATA question = {};
    question.lpDDSurfaceDesc = &description;
    question.bIsDifferentPixelFormat = TRUE;
    device_.Ask(question);
    EXPECT_EQ(question.ddRVal, DD_OK);
    DD_CREATESURFACEDATA request = {};
    request.lpDDSurfaceDesc = &description;
    request.lplpSList = surfaces_.list.data();
    request.dwSCnt = 1;
    EXPECT_EQ(device_.Ask(request), DDHAL_DRIVER_NOTHANDLED);
    // With this mark in fpVidMem, DirectDraw allocates the surface in the application's memory.
    // The size comes from the driver, not from width and height, which is why a surface of 1 by 1
    // still has room for the header cleared below.
    EXPECT_EQ(surface.global.fpVidMem, DDHAL_PLEASEALLOC_USERMEM);
    memory_ = process_.Allocate(surface.global.dwUserMemSize);
    // Holds command blocks, their parameters and small frames, all at offsets the tests choose.
    // The tightest use is in GoOnWithFramesAfterRefusals: 32 by 24 pixels of 4 bytes are 3072
    // bytes, which from offset 1024 end exactly at 4096.
    block_ = process_.Allocate(4096);
    surface.global.fpVidMem = reinterpret_cast<ULONG>(memory_);
    std::memset(memory_, 0, sizeof(VideoCmdHeader));
  }
  // The driver hears of the surface's end while both pieces of memory still exist; they are freed
  // after that.
  ~Commands() {
    const host::InProcess inProcess(process_);
    DD_DESTROYSURFACEDATA request = {};
    request.lpDDSurface = Local();
    EXPECT_EQ(device_.Ask(request), DDHAL_DRIVER_NOTHANDLED);
    process_.Free(memory_);
    process_.Free(block_);
  }

  DD_SURFACE_LOCAL* Local() { return surfaces_.list[0]; }
  VideoCmdHeader& Header() { return *static_cast<VideoCmdHeader*>(memory_); }
  // Views the bytes at an offset of the block as any type. Nothing checks the offset, so offset
  // and size together have to stay within the 4096 bytes, and blocks used at the same time must
  // not overlap.
  template <class Block>
  Block& As(uint32_t offset = 0) { return *reinterpret_cast<Block*>(static_cast<uint8_t*>(block_) + offset); }
  // What the driver gets as a pointer inside a block: 32 bits, in the process's address space.
  uint32_t Address(uint32_t offset = 0) { return reinterpret_cast<uint32_t>(block_) + offset; }

  // Carries out a verb by way of an unlock: function and verb are written to the header first, as
  // the driver reads them during DD_UNLOCKDATA. It then sets the verb back to 0, also for a verb
  // it doesn't know, and leaves the outcome in the status that is returned here.
  uint32_t Verb(uint32_t verb, const GUID& function = {}) {
    const host::InProcess inProcess(process_);
    Header().function = function;
    Header().verb = verb;
    DD_UNLOCKDATA request = {};
    request.lpDDSurface = Local();
    EXPECT_EQ(device_.Ask(request), DDHAL_DRIVER_NOTHANDLED);
    EXPECT_EQ(Header().verb, 0u);
    return Header().status;
  }
  // TRUE: a command was carried out.
  bool Lock() {
    const host::InProcess inProcess(process_);
    // Entered anew before each lock, since opening a function clears the header's command, as
    // OpenFunctions checks.
    Header().command = Address();
    DD_LOCKDATA request = {};
    request.lpDDSurface = Local();
    EXPECT_EQ(device_.Ask(request), DDHAL_DRIVER_HANDLED);
    // The surface's memory is handed out only if the lock succeeds. A command that was carried out
    // is reported as DDERR_WASSTILLDRAWING instead, and then the pointer stays null.
    EXPECT_EQ(request.lpSurfData, request.ddRVal == DD_OK ? memory_ : nullptr);
    // Any other result counts as false, so a refused command and a lock without one look the same
    // to the caller.
    return request.ddRVal == DDERR_WASSTILLDRAWING;
  }
  // Null: the surface with the commands.
  HRESULT Blt(DD_SURFACE_LOCAL* target, const RECTL& to, DD_SURFACE_LOCAL* source, const RECTL& from,
              const std::function<void(DD_BLTDATA&)>& change = {}) {
    const host::InProcess inProcess(process_);
    DD_BLTDATA request = {};
    // With both surfaces null, source and target are the surface with the commands. Queries put
    // the surface they ask about on one side and leave the other null; draws name the target and
    // let the source be the one with the commands.
    request.lpDDDestSurface = target ? target : Local();
    request.lpDDSrcSurface = source ? source : Local();
    request.rDest = request.rOrigDest = to;
    request.rSrc = request.rOrigSrc = from;
    // A plain copy: 0xCC0020 is SRCCOPY. What really happens is decided by the flags in the
    // command block.
    request.dwFlags = DDBLT_ROP;
    request.dwROPFlags = 0xCC0020;
    // Runs after the defaults are in place. Clipped blits use it to set IsClipped and to make
    // rOrigDest larger than rDest.
    if (change) change(request);
    Header().command = Address();
    EXPECT_EQ(device_.Ask(request), DDHAL_DRIVER_HANDLED);
    return request.ddRVal;
  }

 private:
  host::DirectDrawDevice& device_;
  host::Process& process_;
  ApplicationSurfaces surfaces_;
  void *memory_ = nullptr, *block_ = nullptr;
};

// Holds the session, the process and its DirectDraw object for one test. Tests call Start
// themselves, as the features differ, and keep their Commands and surfaces as locals, so that
// these are gone before TearDown looks for what is left behind.
class CommandSurfaces : public testing::Test {
 protected:
  // The default features allow the processing and presenting functions. Tests of the stream pass
  // kFeatureMirror, with which OpenFunctions sees presenting refused.
  void Start(uint32_t features = kFeatureCommandSurface9) {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.outputs = 2;
    profile.miniport.features = features;
    // CopyMemoryOfSurfaces creates a surface in non-local video memory and relies on these.
    profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    // 200 by 120 is there for ChooseTheModeOfTheSecondOutput, which selects it, and which also
    // relies on 201 by 120 being absent.
    profile.miniport.modes = {{kWidth, kHeight, 60}, {kOutputWidth, kOutputHeight, 60}, {200, 120, 60}};
    // The second output comes up in this mode as long as no other has been selected.
    profile.miniport.parameters = {{kParameterDefaultWidth, kOutputWidth},
                                   {kParameterDefaultHeight, kOutputHeight},
                                   {kParameterDefaultBits, 32},
                                   {kParameterMirrorMayAttach, 1}};
    session = std::make_unique<Session>(profile);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(kWidth, kHeight, 32)));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
    directDraw.emplace(*session->heads[0], process);
  }
  // DirectDraw goes first, as it was built on the session's head and the process. Then the process
  // ends, and only after that is the session unloaded and asked for leftovers. Without a session,
  // if Start never got that far, there is nothing to unload.
  void TearDown() override {
    directDraw.reset();
    process.End();
    if (!session) return;
    session->Unload();
    EXPECT_EQ(session->LeftBehind(), "");
  }
  std::shared_ptr<host::DrawSurface> Picture(LONG width, LONG height, const DDPIXELFORMAT& format = kTrueColour) {
    return directDraw->Create(
        {.width = DWORD(width), .height = DWORD(height), .format = format, .caps = DDSCAPS_OFFSCREENPLAIN});
  }

  // The order matters: directDraw refers to both others, so it is declared last and destroyed
  // first.
  host::Process process;
  std::unique_ptr<Session> session;
  std::optional<host::DirectDraw> directDraw;
};

// Luminance formats, given by bit count and mask. Each serves as a single plane of a picture, as a
// grey picture or as a palette.
constexpr DDPIXELFORMAT kGrey8 = {sizeof(DDPIXELFORMAT), DDPF_LUMINANCE, 0, {8}, {0xFF}, {}, {}, {}};
constexpr DDPIXELFORMAT kGrey16 = {sizeof(DDPIXELFORMAT), DDPF_LUMINANCE, 0, {16}, {0xFFFF}, {}, {}, {}};

// Looks functions up, opens them and asks the stream for its capabilities, once for each of two
// formats that both make a surface with commands.
TEST_F(CommandSurfaces, OpenFunctions) {
  Start(kFeatureMirror);
  for (DWORD code : {FourCC("QVL0"), PrivateFormat(3)}) {
    Commands commands(*session, process, code, 1, 1);  // also a surface that is too small for its header
    EXPECT_EQ(commands.Verb(kVideoCmdLookUp, kVideoCmdStream), kVideoCmdDone);
    EXPECT_EQ(commands.Header().code, kVideoCmdFunctionStream);
    // 7 stands for a verb that doesn't exist. The refusal is per verb: the report that follows
    // succeeds again.
    EXPECT_EQ(commands.Verb(7), kVideoCmdUnknownVerb);
    EXPECT_EQ(commands.Verb(kVideoCmdReport), kVideoCmdDone);
    EXPECT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdPresenting), kVideoCmdUnknownFunction);  // not on this board
    EXPECT_EQ(commands.Header().payloadSize, 0u);
    // One takes the other's place.
    for (const auto& [function, code, size] :
         {std::tuple{kVideoCmdProcessing, 4u, 88u}, {kVideoCmdStream, 8u, 40u}, {kVideoCmdStream, 8u, 40u}}) {
      // Processing, then the stream, then the stream again: this covers both a change of function
      // and opening the one that is already open. Each time the header tells the size of the block
      // that the function expects.
      EXPECT_EQ(commands.Verb(kVideoCmdOpen, function), kVideoCmdDone);
      EXPECT_EQ(commands.Header().code, code);
      EXPECT_EQ(commands.Header().payloadSize, size);
      EXPECT_EQ(commands.Header().command, 0u);
    }
    // The parameters lie at offset 64, behind the stream's block of 40 bytes, so that neither
    // overwrites the other.
    commands.As<VideoStreamBlock>() = {.width = 0,
                                       .height = 0,
                                       .format = 0,
                                       .pixels = 0,
                                       .parameters = commands.Address(64),
                                       .flags = kStreamControl,
                                       .control = kStreamCapabilities};
    // Starts with version 1, which isn't answered: the lock carries nothing out, yet formats is
    // cleared, so the 0 below can't be left over from these values. With version 2 the same
    // request succeeds.
    auto& answer = commands.As<VideoStreamCapabilities>(64) = {1, 2, 3, 4};
    EXPECT_FALSE(commands.Lock());
    EXPECT_EQ(answer.formats, 0u);
    answer.version = 2;
    EXPECT_TRUE(commands.Lock());
    // 21 bits are set: as many as the twenty formats that Encode writes, together with
    // kStreamYuy2Pairs.
    EXPECT_EQ(answer.formats, 0x1FFFFFu);
    // The kernel's memory isn't written to.
    commands.As<VideoStreamBlock>().parameters = 0xC0000000;
    EXPECT_FALSE(commands.Lock());
  }
}

struct Wanted { int red, green, blue; };
// Compares the low 24 bits of each pixel with the wanted colour, and ignores the top byte. Each
// channel may be 2 off, for rounding in the drawing. The first wrong pixel ends the comparison, so
// a bad picture gives one message and not thousands.
void ExpectPixels(host::DrawSurface& picture, const std::function<Wanted(LONG, LONG)>& wanted) {
  const std::vector<uint32_t> pixels = picture.Read();
  const SIZEL size = picture.Size();
  ASSERT_EQ(pixels.size(), size_t(size.cx * size.cy));
  for (LONG y = 0; y < size.cy; ++y)
    for (LONG x = 0; x < size.cx; ++x) {
      const uint32_t pixel = pixels[y * size.cx + x];
      const Wanted colour = wanted(x, y);
      const int far =
          std::max({std::abs(int(pixel >> 16 & 255) - colour.red), std::abs(int(pixel >> 8 & 255) - colour.green),
                    std::abs(int(pixel & 255) - colour.blue)});
      ASSERT_LE(far, 2) << std::hex << pixel << std::dec << " at " << x << ", " << y << " for " << colour.red << " "
                        << colour.green << " " << colour.blue;
    }
}

// Writes a surface row by row, with one value for each pixel in the surface's own format: a colour
// word for true colour, a plain number for grey, a byte for packed data.
void Paint(host::DrawSurface& surface, const std::function<uint32_t(LONG, LONG)>& pixel) {
  std::vector<uint32_t> pixels;
  for (LONG y = 0; y < surface.Size().cy; ++y)
    for (LONG x = 0; x < surface.Size().cx; ++x) pixels.push_back(pixel(x, y));
  ASSERT_TRUE(surface.Write(pixels));
}
Wanted Pattern(LONG x, LONG y) { return {int(x * 6 & 255), int(y * 8 & 255), int((x * 7 + y * 3) & 255)}; }
// Expects channels from 0 to 255, since they aren't masked: 60, 40, 85 becomes 0x3C2855.
uint32_t Word(const Wanted& colour) { return uint32_t(colour.red << 16 | colour.green << 8 | colour.blue); }

// Takes the processing function through its flags on whole pictures of equal size. The block keeps
// its contents from one run to the next, and many steps rely on what an earlier query left there.
TEST_F(CommandSurfaces, PutPicturesTogether) {
  Start();
  constexpr LONG kSide = 40, kLines = 30;
  constexpr RECTL kAll = {0, 0, kSide, kLines};
  Commands commands(*session, process);
  EXPECT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdProcessing), kVideoCmdDone);
  auto& block = commands.As<VideoProcessBlock>();
  auto first = Picture(kSide, kLines), target = Picture(kSide, kLines);
  const auto pattern = Pattern;
  Paint(*first, [&](LONG x, LONG y) { return Word(Pattern(x, y)); });
  // Changes only the flags, so the names and qualifiers in the block stay as they were. Null
  // stands for the surface with the commands, as in Blt.
  const auto run = [&](uint32_t flags, host::DrawSurface* source, host::DrawSurface* to) {
    block.flags = flags;
    return commands.Blt(to ? to->Local() : nullptr, kAll, source ? source->Local() : nullptr, kAll);
  };

  // The source is named in the block, as the blit's own has the commands.
  ASSERT_EQ(run(kProcessQuerySource, first.get(), nullptr), DD_OK);
  // The driver writes the source's name and depth into the block. The draws that follow use this
  // entry until it is cleared.
  EXPECT_NE(block.source.surface, 0u);
  EXPECT_EQ(block.source.bitsPerPixel, 32);
  for (bool isEven : {true, false}) {
    // Lines that aren't drawn have to keep this colour, which shows that each pass leaves the
    // other field alone.
    ASSERT_EQ(target->Fill(kAll, 0x102030), DD_OK);
    ASSERT_EQ(run(isEven ? kProcessEvenLines : kProcessOddLines, nullptr, target.get()), DD_OK);
    ExpectPixels(*target,
                 [&](LONG x, LONG y) { return (y % 2 == 0) == isEven ? pattern(x, y) : Wanted{0x10, 0x20, 0x30}; });
  }
  ASSERT_EQ(run(kProcessStretch, nullptr, target.get()), DD_OK);
  ExpectPixels(*target, pattern);
  ASSERT_EQ(run(kProcessMirrorX, nullptr, target.get()), DD_OK);
  ExpectPixels(*target, [&](LONG x, LONG y) { return pattern(kSide - 1 - x, y); });
  ASSERT_EQ(run(kProcessMirrorY, nullptr, target.get()), DD_OK);
  ExpectPixels(*target, [&](LONG x, LONG y) { return pattern(x, kLines - 1 - y); });
  ASSERT_EQ(run(kProcessGrey, nullptr, target.get()), DD_OK);
  ExpectPixels(*target, [&](LONG x, LONG y) {
    // Grey comes from the blue channel alone, not from a weighted sum: 60, 40, 85 turns into 85,
    // 85, 85.
    const int blue = pattern(x, y).blue;
    return Wanted{blue, blue, blue};
  });
  // Without flags it is a plain copy, and the qualifier says how the source is given. The name
  // stays the same for both runs, so the refusal of the second is due to the qualifier alone.
  block.source.qualifiers = kSideSurface;
  ASSERT_EQ(run(0, nullptr, target.get()), DD_OK);
  ExpectPixels(*target, pattern);
  block.source.qualifiers = kSideRefused;
  EXPECT_EQ(run(0, nullptr, target.get()), E_INVALIDARG);
  block.source = {};

  // Three planes; those with 16 bits hold ten, or fractions.
  for (const auto& [format, flag, shift] : {std::tuple{kGrey8, kProcessJoinPlanes, 0},
                                            {kGrey16, kProcessJoinPlanes, 8},
                                            {kGrey16, kProcessJoinDeepPlanes, 2}}) {
    // The shift places an 8-bit value in its plane. A red of 60 is stored as 60 in a byte, as
    // 0x3C00 where 16 bits hold a fraction, and as 240 of 1023 where they hold ten bits.
    SCOPED_TRACE(testing::Message() << format.dwRGBBitCount << " bits, shifted by " << shift);
    std::shared_ptr<host::DrawSurface> planes[3];
    for (int k = 0; k < 3; ++k) {
      planes[k] = directDraw->Create({.width = kSide, .height = kLines, .format = format, .caps = DDSCAPS_TEXTURE});
      ASSERT_TRUE(planes[k]);
      Paint(*planes[k], [&](LONG x, LONG y) {
        const Wanted colour = pattern(x, y);
        return uint32_t((k == 0 ? colour.red : k == 1 ? colour.green : colour.blue) << shift);
      });
      // The flags for the three planes are neighbouring bits, so shifting picks the plane. Each
      // query fills the entry of its own plane and leaves the others, until all three names stand
      // in the block.
      ASSERT_EQ(run(kProcessSetPlane0 << k, planes[k].get(), nullptr), DD_OK);
    }
    ASSERT_EQ(target->Fill(kAll, 0), DD_OK);
    ASSERT_EQ(run(flag, nullptr, target.get()), DD_OK);
    ExpectPixels(*target, pattern);
    if (flag == kProcessJoinDeepPlanes) {
      // Deep grey reads one plane, and takes it from the source's entry instead of the planes.
      // Plane 0 holds red, so red is expected in all channels.
      block.source.surface = block.planes[0];
      ASSERT_EQ(run(kProcessDeepGrey, nullptr, target.get()), DD_OK);
      ExpectPixels(*target, [&](LONG x, LONG y) {
        const int red = pattern(x, y).red;
        return Wanted{red, red, red};
      });
      block.source.surface = 0;
    }
    // Each has to hold the whole part.
    const uint32_t whole = block.planes[1];
    // 39 by 60 and 80 by 29 both have more pixels than the 1200 needed, but each is one short on
    // one side. Only a check of width and height separately refuses them.
    for (const SIZEL& size : {SIZEL{kSide - 1, 2 * kLines}, {2 * kSide, kLines - 1}}) {
      auto small = directDraw->Create(
          {.width = DWORD(size.cx), .height = DWORD(size.cy), .format = format, .caps = DDSCAPS_TEXTURE});
      ASSERT_TRUE(small);
      ASSERT_EQ(run(kProcessSetPlane1, small.get(), nullptr), DD_OK);
      EXPECT_EQ(run(flag, nullptr, target.get()), E_INVALIDARG);
    }
    // Puts the whole plane back, so that the next refusal can come only from the plane that is
    // destroyed.
    block.planes[1] = whole;
    // They go, and with them their names.
    const uint32_t name = block.planes[0];
    // The name in the block stays as it was, but the surface behind it is gone; the driver must
    // not use it any longer.
    planes[0].reset();
    EXPECT_EQ(run(flag, nullptr, target.get()), E_INVALIDARG) << name;
  }
}

// A part of one picture goes to another place of the other, and a window over that leaves two pieces of it.
TEST_F(CommandSurfaces, PutPartsOfPicturesTogether) {
  Start();
  Commands commands(*session, process);
  ASSERT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdProcessing), kVideoCmdDone);
  auto& block = commands.As<VideoProcessBlock>();
  // The part of 20 by 14 starts at (5, 3) and goes to (11, 7). Doubled, it ends at (51, 35), still
  // inside the target of 60 by 50. All offsets differ, so one mistaken for another shows.
  constexpr LONG kLeft = 5, kTop = 3, kColumns = 20, kLines = 14, kToLeft = 11, kToTop = 7;
  auto source = Picture(40, 30), target = Picture(60, 50);
  Paint(*source, [](LONG x, LONG y) { return Word(Pattern(x, y)); });
  std::shared_ptr<host::DrawSurface> planes[3];
  uint32_t names[3] = {};
  for (int k = 0; k < 3; ++k) {
    planes[k] = directDraw->Create({.width = 40, .height = 30, .format = kGrey8, .caps = DDSCAPS_TEXTURE});
    ASSERT_TRUE(planes[k]);
    Paint(*planes[k], [&](LONG x, LONG y) {
      const Wanted colour = Pattern(x, y);
      return uint32_t(k == 0 ? colour.red : k == 1 ? colour.green : colour.blue);
    });
    // Clears the names of earlier planes as well, which is why each is kept in an array and copied
    // back before drawing.
    block = {};
    block.flags = kProcessSetPlane0 << k;
    ASSERT_EQ(commands.Blt(nullptr, {0, 0, 1, 1}, planes[k]->Local(), {0, 0, 1, 1}), DD_OK);
    names[k] = block.planes[k];
  }
  block = {};
  block.flags = kProcessQuerySource;
  ASSERT_EQ(commands.Blt(nullptr, {0, 0, 1, 1}, source->Local(), {0, 0, 1, 1}), DD_OK);
  const uint32_t name = block.source.surface;

  constexpr uint32_t kCopy = 0, kTwice = kProcessStretch;
  for (const uint32_t flags : {kCopy, uint32_t{kProcessEvenLines}, uint32_t{kProcessOddLines}, kTwice,
                               uint32_t{kProcessMirrorX}, uint32_t{kProcessMirrorY}, uint32_t{kProcessGrey},
                               uint32_t{kProcessJoinPlanes}}) {
    SCOPED_TRACE(testing::Message() << "flags " << std::hex << flags);
    const LONG scale = flags == kTwice ? 2 : 1;
    const RECTL from = {kLeft, kTop, kLeft + kColumns, kTop + kLines},
                to = {kToLeft, kToTop, kToLeft + scale * kColumns, kToTop + scale * kLines};
    ASSERT_EQ(target->Fill({0, 0, 60, 50}, 0x102030), DD_OK);
    block = {};
    block.flags = flags;
    block.source.surface = name;
    // The plain copy needs the qualifier to find its source; the other flags work from the name
    // alone.
    block.source.qualifiers = flags ? 0 : uint32_t{kSideSurface};
    // The part to take comes from the block. The blit's own source rectangle is a mere pixel of
    // the surface with the commands.
    block.sourceRectangle = from;
    std::copy(names, names + 3, block.planes);
    // The window covers columns 17 to 19 of the target, so the pieces run from 11 to 17 and from
    // 20 to the right edge.
    const LONG hole = kToLeft + 6, holeEnd = kToLeft + 9;
    for (const RECTL& piece : {RECTL{to.left, to.top, hole, to.bottom}, {holeEnd, to.top, to.right, to.bottom}})
      ASSERT_EQ(commands.Blt(target->Local(), piece, nullptr, {0, 0, 1, 1}, [&](DD_BLTDATA& request) {
        // rDest is only a piece, while rOrigDest is the whole, and the source part belongs to the
        // whole. At scale 1, the piece that starts at column 20 has to go on with source column 5
        // + 9 = 14 rather than begin again at 5.
        request.IsClipped = TRUE;
        request.rOrigDest = to;
      }), DD_OK);
    ExpectPixels(*target, [&](LONG x, LONG y) {
      const bool isDrawn = x >= to.left && x < to.right && y >= to.top && y < to.bottom && (x < hole || x >= holeEnd);
      if (!isDrawn || (flags == kProcessEvenLines && y % 2) || (flags == kProcessOddLines && y % 2 == 0))
        return Wanted{0x10, 0x20, 0x30};
      // When doubled, two columns show the same source pixel, without a blend: columns 13 and 14
      // both give (x - 11) / 2 = 1. Mirroring then turns within the part, not within the whole
      // picture.
      LONG column = (x - kToLeft) / scale, line = (y - kToTop) / scale;
      if (flags == kProcessMirrorX) column = kColumns - 1 - column;
      if (flags == kProcessMirrorY) line = kLines - 1 - line;
      const Wanted colour = Pattern(kLeft + column, kTop + line);
      return flags == kProcessGrey ? Wanted{colour.blue, colour.blue, colour.blue} : colour;
    });
  }
}

// One byte after the other, and as wide as textures can't be; then films, of which one field is new.
TEST_F(CommandSurfaces, UnpackBytesAndWeaveFilms) {
  Start();
  Commands commands(*session, process);
  EXPECT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdProcessing), kVideoCmdDone);
  auto& block = commands.As<VideoProcessBlock>();
  // The packed surface has one pixel for each byte, so the widths are 90 and 4200.
  for (const LONG width : {30, 1400}) {
    constexpr LONG kLines = 9;
    auto packed = directDraw->Create({.width = DWORD(3 * width), .height = kLines, .format = Rgb(8, 0, 0, 0)});
    auto target = Picture(width, kLines);
    ASSERT_TRUE(packed && target);
    // Each pixel takes three bytes, red first: byte 31 belongs to pixel 10 and holds its green.
    Paint(*packed, [](LONG x, LONG y) {
      const Wanted colour = Pattern(x / 3, y);
      return uint32_t(x % 3 == 0 ? colour.red : x % 3 == 1 ? colour.green : colour.blue);
    });
    // The query's answer stays for the draw, where only the flags change. The rectangles in the
    // block remain empty, and the whole picture is unpacked.
    block = {};
    block.flags = kProcessQuerySource;
    ASSERT_EQ(commands.Blt(nullptr, {0, 0, 1, 1}, packed->Local(), {0, 0, 1, 1}), DD_OK);
    block.flags = kProcessUnpack;
    ASSERT_EQ(commands.Blt(target->Local(), {0, 0, width, kLines}, nullptr, {0, 0, 1, 1}), DD_OK);
    ExpectPixels(*target, Pattern);
    // One column less than the bytes hold is refused.
    EXPECT_EQ(commands.Blt(target->Local(), {0, 0, width - 1, kLines}, nullptr, {0, 0, 1, 1}), E_INVALIDARG);
  }

  constexpr LONG kSide = 32;
  for (DWORD code : {FourCC("YUY2"), FourCC("UYVY")}) {
    auto film = Picture(kSide, kSide, Coded(code)), field = Picture(kSide, kSide, Coded(code));
    // These are raw 16-bit words, not colours. The two pictures use ranges far apart, so each word
    // tells which one it came from.
    Paint(*film, [](LONG x, LONG) { return 0x1000u + x; });
    Paint(*field, [](LONG x, LONG) { return 0xF000u + 3 * x; });
    block = {};
    block.flags = kProcessQuerySource;
    ASSERT_EQ(commands.Blt(nullptr, {0, 0, 1, 1}, field->Local(), {0, 0, 1, 1}), DD_OK);
    block.flags = kProcessOddLines;
    ASSERT_EQ(commands.Blt(film->Local(), {0, 0, kSide, kSide}, nullptr, {0, 0, 1, 1}), DD_OK);
    const auto pixels = film->Read();
    for (LONG i = 0; i < kSide * kSide; ++i)
      ASSERT_EQ(pixels[i], i / kSide % 2 ? 0xF000u + 3 * (i % kSide) : 0x1000u + i % kSide) << i;
  }
}

// On the desktop, of which a part is covered, and turned by a quarter.
TEST_F(CommandSurfaces, ShowGreysInWindows) {
  // Presents grey pictures on the primary surface in 24 cases: two depths, three kinds of palette
  // including none, and four turns.
  Start();
  Commands commands(*session, process);
  ASSERT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdPresenting), kVideoCmdDone);
  EXPECT_EQ(commands.Header().payloadSize, 68u);
  auto& block = commands.As<VideoPresentBlock>();
  auto screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
  constexpr LONG kSide = 24;
  // Columns and lines have different weights, so a turn the wrong way or a swap of both gives
  // another picture.
  const auto grey = [](LONG x, LONG y) { return int((x * 9 + y * 5) & 255); };
  // Falls while the index rises and never goes below 128, so an index shown without the palette
  // isn't mistaken for its entry: 33 becomes 239.
  const auto entry = [](int index) { return 255 - index / 2; };
  for (int sourceBits : {8, 16})
    for (int paletteBits : {0, 8, 16})
      for (int turns : {0, 1, 2, 3}) {
        SCOPED_TRACE(testing::Message() << sourceBits << " bits by a palette of " << paletteBits << ", turned "
                                        << turns);
        ASSERT_EQ(screen->Fill({0, 0, kWidth, kHeight}, 0x123456), DD_OK);
        auto picture = directDraw->Create(
            {.width = kSide, .height = kSide, .format = sourceBits == 8 ? kGrey8 : kGrey16, .caps = DDSCAPS_TEXTURE});
        ASSERT_TRUE(picture);
        // The value goes to the upper byte of a 16-bit picture and fills an 8-bit one. The draw
        // sets kPresentHighBytes in both cases.
        Paint(*picture, [&](LONG x, LONG y) { return uint32_t(grey(x, y) << (sourceBits - 8)); });
        block = {};
        std::shared_ptr<host::DrawSurface> palette;
        if (paletteBits) {
          palette = directDraw->Create(
              {.width = 256, .height = 1, .format = paletteBits == 8 ? kGrey8 : kGrey16, .caps = DDSCAPS_TEXTURE});
          ASSERT_TRUE(palette);
          Paint(*palette, [&](LONG x, LONG) { return uint32_t(entry(x) << (paletteBits - 8)); });
          // The palette is the target of its query, with the commands as the source; the picture's
          // query below is the other way round. Only the flags change in between, so both names
          // are in the block for the draw.
          block.flags = kPresentQueryPalette;
          ASSERT_EQ(commands.Blt(palette->Local(), {0, 0, 256, 1}, nullptr, {0, 0, 1, 1}), DD_OK);
        }
        block.flags = kPresentQuerySource;
        ASSERT_EQ(commands.Blt(nullptr, {0, 0, 1, 1}, picture->Local(), {0, 0, 1, 1}), DD_OK);
        // Turns come from the angle and from a flag that adds a quarter, so both are tried: 0 and
        // 90 by the angle alone, 180 as 90 with the flag, and 270 as 180 with it.
        block.flags = kPresentDraw | kPresentHighBytes | kPresentTurned | kPresentTurn90 * (turns > 1);
        block.angle = 90 * (turns - (turns > 1));
        // What is seen of the window comes in two pieces.
        const RECTL window = {10, 20, 10 + kSide, 20 + kSide};
        for (const RECTL& piece : {RECTL{10, 20, 15, 20 + kSide}, {20, 20, 10 + kSide, 20 + kSide}})
          ASSERT_EQ(commands.Blt(screen->Local(), piece, nullptr, {0, 0, 1, 1}, [&](DD_BLTDATA& request) {
            // As before, the picture belongs to the whole window, and columns 15 to 19 between the
            // pieces keep the screen's colour.
            request.IsClipped = TRUE;
            request.rOrigDest = window;
          }), DD_OK);
        ExpectPixels(*screen, [&](LONG x, LONG y) {
          const bool isDrawn = x >= 10 && x < 10 + kSide && y >= 20 && y < 20 + kSide && (x < 15 || x >= 20);
          if (!isDrawn) return Wanted{0x12, 0x34, 0x56};
          x -= 10;
          y -= 20;
          const LONG last = kSide - 1;
          // Goes back from the window to the picture. After one turn the window's top left corner
          // shows column 0 of the last line, that is grey(0, 23) = 115: the picture is turned
          // clockwise.
          const int index = turns == 0   ? grey(x, y)
                            : turns == 1 ? grey(y, last - x)
                            : turns == 2 ? grey(last - x, last - y)
                                         : grey(last - y, x);
          const int value = paletteBits ? entry(index) : index;
          return Wanted{value, value, value};
        });
      }
}

// A frame's bytes in one of the formats. Films with coded colours are grey.
std::vector<uint8_t> Encode(uint32_t format, uint32_t width, uint32_t height) {
  // Writes the frame without gaps between lines. A format without a case here, such as
  // kStreamYuy2Pairs, gives no bytes at all.
  std::vector<uint8_t> bytes;
  // The lowest byte goes first, and what doesn't fit in count is dropped.
  const auto put = [&](uint32_t value, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) bytes.push_back(uint8_t(value >> 8 * i));
  };
  // Here 0x7FFF is full brightness, not 0xFFFF: 128 becomes 16447.
  const auto deep = [&](int channel) { put(uint32_t(channel) * 0x7FFF / 255, 2); };
  // Spreads 0 to 255 over ten bits: 128 becomes 513.
  const auto ten = [](int channel) { return uint32_t(channel) * 1023 / 255; };
  for (uint32_t y = 0; y < height; ++y)
    for (uint32_t x = 0; x < width; ++x) {
      const auto [r, g, b] = Pattern(LONG(x), LONG(y));
      // In memory, word lies as blue, green, red, and reversed as red, green, blue. Neither sets
      // the top byte, so formats with alpha carry 0 there and are still expected in full colour.
      const uint32_t word = uint32_t(r << 16 | g << 8 | b), reversed = uint32_t(b << 16 | g << 8 | r);
      // Brightness in video range: a green of 0 becomes 16, and 255 becomes 235. With 128 for the
      // colour parts the result is grey, at the level of Pattern's green.
      const uint32_t luma = 16 + g * 219 / 255;
      switch (format) {
        case kStreamR5G6B5: put(uint32_t(r >> 3 << 11 | g >> 2 << 5 | b >> 3), 2); break;
        case kStreamA8R8G8B8: case kStreamX8R8G8B8: put(word, 4); break;
        case kStreamA8B8G8R8: case kStreamX8B8G8R8: put(reversed, 4); break;
        case kStreamA2B10G10R10: put(ten(b) << 20 | ten(g) << 10 | ten(r), 4); break;
        case kStreamA2R10G10B10: put(ten(r) << 20 | ten(g) << 10 | ten(b), 4); break;
        case kStreamRgba64: for (int channel : {r, g, b, 255}) deep(channel); break;
        case kStreamBgra64: for (int channel : {b, g, r, 255}) deep(channel); break;
        case kStreamRgb48: for (int channel : {r, g, b}) deep(channel); break;
        case kStreamYv12: case kStreamNv12: put(luma, 1); break;
        case kStreamUyvy: put(luma << 8 | 128, 2); break;
        case kStreamYuy2: put(128 << 8 | luma, 2); break;
        case kStreamRgb24: put(reversed, 3); break;
        case kStreamBgr24: put(word, 3); break;
        case kStreamGrey8: put(uint32_t(g), 1); break;
        case kStreamGrey16: deep(g); break;
        // The top byte of each pixel says what it is: 1 in odd columns for a colour, 0 in even
        // ones for grey in the lowest byte. IsGrey repeats this rule.
        case kStreamRgbOrGrey: put(x % 2 ? reversed | 1u << 24 : uint32_t(g), 4); break;
        case kStreamBgrOrGrey: put(x % 2 ? word | 1u << 24 : uint32_t(g), 4); break;
      }
    }
  // The colour planes add half as much again, 9600 bytes to the 19200 of 160 by 120. As each byte
  // is 128, their order doesn't matter here.
  if (format == kStreamYv12 || format == kStreamNv12) bytes.resize(bytes.size() * 3 / 2, 128);
  return bytes;
}
// Relies on the order of the formats' numbers: the coded ones lie together from kStreamYv12 to
// kStreamYuy2, and the two mixed ones come last.
bool IsGrey(uint32_t format, uint32_t x) {
  return (format >= kStreamYv12 && format <= kStreamYuy2) || format == kStreamGrey8 || format == kStreamGrey16 ||
         (format >= kStreamRgbOrGrey && x % 2 == 0);
}

TEST_F(CommandSurfaces, ShowFramesOnTheSecondOutput) {
  Start(kFeatureMirror);
  Commands commands(*session, process);
  ASSERT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdStream), kVideoCmdDone);  // gives way to the next one
  ASSERT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdStream), kVideoCmdDone);
  auto& block = commands.As<VideoStreamBlock>();
  // Sends a frame in each format and compares every pixel of the second output with Pattern, in
  // grey where the format has no colour.
  for (uint32_t format = kStreamR5G6B5; format <= kStreamBgrOrGrey; ++format) {
    if (format == kStreamYuy2Pairs) continue;
    SCOPED_TRACE(testing::Message() << "format " << format);
    const std::vector<uint8_t> bytes = Encode(format, kOutputWidth, kOutputHeight);
    void* frame = process.Allocate(bytes.size());
    std::memcpy(frame, bytes.data(), bytes.size());
    block = {};
    block.width = kOutputWidth;
    block.height = kOutputHeight;
    block.format = format;
    block.pixels = reinterpret_cast<uint32_t>(frame);
    // A look comes only after the board has done its work and the second output has gone through
    // two blanks.
    const auto wait = [this] {
      session->board.Run();
      for (int i = 0; i < 2; ++i) session->board.Blank(1);
    };
    // The same frame again goes another way.
    for (int i = 0; i < 2; ++i) {
      ASSERT_TRUE(commands.Lock());
      wait();
    }
    const host::Picture shown = session->board.Look(1);
    ASSERT_EQ(shown.width, kOutputWidth);
    // R5G6B5 drops the three low bits of red and blue, up to 7 of 255; the other formats lose far
    // less.
    const int allowed = format == kStreamR5G6B5 ? 8 : 3;
    for (uint32_t y = 0; y < kOutputHeight; ++y)
      for (uint32_t x = 0; x < kOutputWidth; ++x) {
        Wanted colour = Pattern(LONG(x), LONG(y));
        // Encode puts green into the grey formats, so all three channels are expected to show it.
        if (IsGrey(format, x)) colour.red = colour.blue = colour.green;
        const uint32_t pixel = host::NarrowColour(shown.At(x, y));
        ASSERT_NEAR(int(pixel >> 16 & 255), colour.red, allowed) << x << ", " << y;
        ASSERT_NEAR(int(pixel >> 8 & 255), colour.green, allowed) << x << ", " << y;
        ASSERT_NEAR(int(pixel & 255), colour.blue, allowed) << x << ", " << y;
      }
    // Memory that isn't all the process's.
    block.height = kOutputHeight + 40;
    // The block now claims 40 lines more than were allocated, and the bytes that do exist can't be
    // read. What the lock answers isn't checked; the driver has to get through it and show the
    // next format as usual.
    process.Protect(frame, bytes.size(), host::Access::None);
    commands.Lock();
    wait();
    block.pixels = 0xC0000000;
    EXPECT_FALSE(commands.Lock());
    process.Free(frame);
  }
  // Empty sizes, sizes far too large, and numbers outside the formats. 0x10000 by 0x10000 has 2^32
  // pixels, which is 0 in 32 bits, so a product that wraps would look small.
  for (const auto& [width, height, format] : {std::tuple{0u, 1u, 3u},
                                              {1u, 0u, 3u},
                                              {300000u, 2u, 10u},
                                              {0x10000u, 0x10000u, 3u},
                                              {8u, 8u, 0u},
                                              {8u, 8u, 22u},
                                              {8u, 8u, 1000u}}) {
    block.width = width;
    block.height = height;
    block.format = format;
    // The address is a good one, so the refusals are due to the numbers in front of it.
    block.pixels = commands.Address(1024);
    EXPECT_FALSE(commands.Lock()) << width;
  }
}

// Which part of a frame is shown, and where.
TEST_F(CommandSurfaces, PlaceFramesOnTheSecondOutput) {
  Start(kFeatureMirror);
  Commands commands(*session, process);
  ASSERT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdStream), kVideoCmdDone);
  // The frame is 2:1 and the output 4:3, so filling, keeping the aspect and native size each lead
  // to a different place.
  constexpr LONG kColumns = 80, kLines = 40, kGap = 4;
  constexpr RECTL kAll = {0, 0, kColumns, kLines}, kPart = {20, 8, 60, 30};
  auto* pixels = static_cast<uint32_t*>(process.Allocate((kColumns + kGap) * kLines * 4));
  // The first four members are what the block asks for. The others are expected: the part that is
  // shown, its place on the output, and the flags told to the miniport.
  struct Case { uint32_t flags; float aspect, outputAspect; RECTL rectangle, source, place; uint32_t told; };
  enum : uint32_t { kTellsFill = kMirrorFrameFills, kTellsAspect = kMirrorFrameKeepsAspect };
  for (const bool hasParameters : {false, true}) {
    // At 2:1 the frame is 160 wide and 80 high, so it starts at line (120 - 80) / 2 = 20. The
    // first case gives aspects without the flags for them, and they are ignored. A source
    // rectangle without height means the whole frame. In the last case, 1.5 on an output of 2
    // takes 0.75 of the width: 120 columns, from 20 to 140.
    for (const Case& c : {Case{0, 1, 1, {}, kAll, {0, 20, 160, 100}, kTellsAspect},
                          {kStreamFill, 0, 0, {}, kAll, {0, 0, 160, 120}, kTellsFill},
                          {kStreamNativeSize, 0, 0, {}, kAll, {40, 40, 120, 80}, kTellsFill | kTellsAspect},
                          {kStreamHasAspect, 1, 1, {}, kAll, {20, 0, 140, 120}, kTellsAspect},
                          {kStreamFill, 0, 0, kPart, kPart, {0, 0, 160, 120}, kTellsFill},
                          {kStreamFill, 0, 0, {20, 8, 60, 8}, kAll, {0, 0, 160, 120}, kTellsFill},
                          {kStreamHasAspect | kStreamHasOutputAspect, 1.5f, 2, {}, kAll, {20, 0, 140, 120},
                           kTellsAspect}}) {
      // The aspect of the output is passed only in the parameters, so this case can't be put into
      // the plain block.
      if (!hasParameters && c.flags & kStreamHasOutputAspect) continue;
      SCOPED_TRACE(testing::Message() << "flags " << c.flags << ", parameters " << hasParameters);
      // Only the parameters tell a pitch. Without them the lines follow each other directly, so
      // the gap is left out.
      const LONG stride = kColumns + (hasParameters ? kGap : 0);
      // Red is three times the column and green six times the line, which the checks below turn
      // back into a source position. The gap is black, so a wrong pitch shows.
      for (LONG y = 0; y < kLines; ++y)
        for (LONG x = 0; x < stride; ++x) pixels[y * stride + x] = x < kColumns ? x * 3 << 16 | y * 6 << 8 | 0xC0 : 0;
      auto& block = commands.As<VideoStreamBlock>();
      block = {};
      block.width = kColumns;
      block.height = kLines;
      block.format = kStreamX8R8G8B8;
      block.pixels = reinterpret_cast<uint32_t>(pixels);
      block.flags = c.flags;
      if (hasParameters) {
        commands.As<VideoStreamParameters>(1024) = {c.aspect, c.outputAspect, c.rectangle, uint32_t(4 * stride)};
        block.flags |= kStreamControl;
        block.control = kStreamPresent;
        block.parameters = commands.Address(1024);
      } else {
        block.aspect = c.aspect;
        block.rectangle = c.rectangle;
      }
      ASSERT_TRUE(commands.Lock());
      const MiniportShared& shared = session->miniport.Shared();
      // Checked straight after the lock: the miniport's shared data already has the part and the
      // flags before the board runs.
      EXPECT_EQ(std::memcmp(shared.mirrorSource, &c.source, sizeof c.source), 0);
      EXPECT_EQ(shared.mirrorFrameFlags, c.told);
      session->board.Run();
      for (int i = 0; i < 2; ++i) session->board.Blank(1);
      const host::Picture shown = session->board.Look(1);
      for (LONG y = 2; y < LONG(kOutputHeight); y += 5)
        for (LONG x = 2; x < LONG(kOutputWidth); x += 5) {
          const uint32_t pixel = host::NarrowColour(shown.At(x, y));
          const auto& [left, top, right, bottom] = c.place;
          if (std::min({std::abs(x - left), std::abs(x - right), std::abs(y - top), std::abs(y - bottom)}) < 2)
            continue;  // where filters mix both
          if (x < left || x >= right || y < top || y >= bottom) {
            ASSERT_EQ(pixel & 0xFFFFFF, 0u) << x << ", " << y;
            continue;
          }
          // Goes from the centre of an output pixel to a position in the source. With 160 columns
          // showing 80, column 42 gives 42.5 / 2 - 0.5 = 20.75, so red should be about 62. The
          // allowed 4 and 7 are one source pixel and a little more.
          const auto at = [](LONG place, LONG start, LONG end, LONG from, LONG to) {
            return from + (place + 0.5 - start) * (to - from) / (end - start) - 0.5;
          };
          ASSERT_NEAR(pixel >> 16 & 0xFF, 3 * at(x, left, right, c.source.left, c.source.right), 4) << x << ", " << y;
          ASSERT_NEAR(pixel >> 8 & 0xFF, 6 * at(y, top, bottom, c.source.top, c.source.bottom), 7) << x << ", " << y;
        }
    }
  }
  process.Free(pixels);
}

TEST_F(CommandSurfaces, ChooseTheModeOfTheSecondOutput) {
  Start(kFeatureMirror);
  Commands commands(*session, process);
  ASSERT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdStream), kVideoCmdDone);
  auto& block = commands.As<VideoStreamBlock>();
  auto& request = commands.As<VideoStreamOutputs>(1024);
  // Returns whether the request was carried out, not whether it had the wished effect: a mode that
  // doesn't exist still gives true, and request.status tells the rest. Each call overwrites the
  // request, answers included.
  const auto ask = [&](uint32_t control, const VideoStreamOutputs& what) {
    block = {.width = 0,
             .height = 0,
             .format = 0,
             .pixels = 0,
             .parameters = commands.Address(1024),
             .flags = kStreamControl,
             .control = control};
    request = what;
    return commands.Lock();
  };
  const auto look = [&] {
    session->board.Run();
    for (int i = 0; i < 2; ++i) session->board.Blank(1);
    return session->board.Look(1);
  };
  // Sends a frame of 16 by 12 from offset 2048 of the given film, which the caller has to fill
  // before, and looks at the second output.
  const auto show = [&](Commands& film) {
    film.As<VideoStreamBlock>() = {};
    film.As<VideoStreamBlock>().width = 16;
    film.As<VideoStreamBlock>().height = 12;
    film.As<VideoStreamBlock>().format = kStreamX8R8G8B8;
    film.As<VideoStreamBlock>().pixels = film.Address(2048);
    film.Lock();
    return look();
  };
  EXPECT_FALSE(ask(kStreamSelectOutput, {200, 120, 32, 0, 0, 0}));  // it is off
  std::memset(&commands.As<uint8_t>(2048), 0x80, 16 * 12 * 4);
  EXPECT_EQ(show(commands).width, kOutputWidth);
  // Asked twice: without room it only tells the count, and then, with that count, the modes are
  // written right behind the request. The count is kept aside because the second call replaces the
  // request.
  ASSERT_TRUE(ask(kStreamListOutputs, {}));
  const uint32_t count = request.count;
  ASSERT_GE(count, 2u);
  ASSERT_TRUE(ask(kStreamListOutputs, {0, 0, 0, 0, 0, count}));
  const auto* modes = &commands.As<VideoStreamMode>(1024 + sizeof(VideoStreamOutputs));
  EXPECT_TRUE(std::any_of(modes, modes + count,
                          [&](auto& mode) { return mode.width == 200 && mode.height == 120 && mode.filled == count; }));
  ASSERT_TRUE(ask(kStreamSelectOutput, {201, 120, 32, 0, 0, 0}));
  EXPECT_EQ(request.status, kOutputNoSuchMode);
  // A film that stands is there at once, and the next one, too. The last one has no frame yet.
  Commands waiting(*session, process), empty(*session, process);
  ASSERT_EQ(waiting.Verb(kVideoCmdOpen, kVideoCmdStream), kVideoCmdDone);
  ASSERT_EQ(empty.Verb(kVideoCmdOpen, kVideoCmdStream), kVideoCmdDone);
  std::memset(&waiting.As<uint8_t>(2048), 0x40, 16 * 12 * 4);
  show(waiting);
  const auto showNext = [&] { EXPECT_EQ(session->Ask(kShowNextFilm)[0], 1u); };
  // Three steps through three films lead back to the first one, whose 0x80 is the first colour
  // expected below.
  for (int i = 0; i < 3; ++i) showNext();
  ASSERT_TRUE(ask(kStreamSelectOutput, {200, 120, 32, 0, 0, 0}));
  EXPECT_EQ(request.status, kOutputSelected);
  for (const uint32_t colour : {0x808080u, 0x404040u, 0u}) {
    const host::Picture shown = look();
    ASSERT_EQ(shown.width, 200u);
    // 16 by 12 is 4:3, so on 120 lines it is 160 wide and leaves 20 black columns on each side of
    // 200.
    for (const uint32_t x : {10, 25, 100, 175, 190})
      EXPECT_EQ(host::NarrowColour(shown.At(x, 60)) & 0xFFFFFF, x > 20 && x < 180 ? colour : 0) << x;
    showNext();
  }

  // One that the miniport refuses leaves the mode before.
  session->miniport.RefuseRequest(1, kRequestWriteConfigA);
  // Carried out, but the miniport's refusal means that nothing changes: the status says so, and
  // the next frame still comes in 200 columns.
  ASSERT_TRUE(ask(kStreamSelectOutput, {kOutputWidth, kOutputHeight, 32, 0, 0, 0}));
  EXPECT_EQ(request.status, kOutputAsBefore);
  EXPECT_EQ(show(commands).width, 200u);

  // Another monitor may lack it.
  session->miniport.AlterReply(kRequestApplyConfig, [](host::Reply& reply) {
    auto& answer = *reinterpret_cast<ApplyConfigReply*>(reply.bytes.data());
    // From here on the miniport calls the selected mode invalid. Once the second output is set
    // anew, the next frame comes up in the default mode.
    if (answer.mode.width == 200) answer.valid = 0;
  });
  EXPECT_EQ(session->Ask(kSetSecondOutput, {0})[0], 1u);
  EXPECT_EQ(show(commands).width, kOutputWidth);
}

// A frame of another size finds no memory. Until the next one comes, nobody shows what is gone.
TEST_F(CommandSurfaces, GoOnWithFramesAfterRefusals) {
  Start(kFeatureMirror);
  Commands commands(*session, process);
  ASSERT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdStream), kVideoCmdDone);
  // Always fills room for the larger size, so the bytes suit either width. The lock's answer is
  // left unchecked, as some frames are meant to fail.
  const auto send = [&](uint32_t width, uint32_t grey) {
    std::memset(&commands.As<uint8_t>(1024), int(grey), 32 * 24 * 4);
    auto& block = commands.As<VideoStreamBlock>() = {};
    block.width = width;
    block.height = width * 3 / 4;
    block.format = kStreamX8R8G8B8;
    block.pixels = commands.Address(1024);
    commands.Lock();
  };
  const auto look = [&] {
    session->board.Run();
    for (int i = 0; i < 2; ++i) session->board.Blank(1);
    const host::Picture shown = session->board.Look(1);
    // A pixel from the middle, or 0 if the output shows no picture at all.
    return shown.width ? host::NarrowColour(shown.At(80, 60)) & 0xFF : 0;
  };
  send(16, 0x20);
  EXPECT_EQ(look(), 0x20u);
  bool isOver = false;
  // Refuses the first allocation of a frame, then the second, and so on, until a frame asks for
  // fewer than k and nothing was refused. Widths alternate so that each frame differs in size from
  // the one before. The grey rises by 8 each time to tell them apart, and fits a byte up to k =
  // 27.
  for (uint32_t k = 1, grey = 0x28; !isOver; ++k, grey += 8) {
    SCOPED_TRACE(k);
    host::RefuseAllocation(k);
    send(k & 1 ? 32 : 16, grey);
    // Read before the refusals are switched off, while the count still belongs to this frame.
    isOver = host::AllocationsAsked() < k;
    host::RefuseAllocation(0);
    EXPECT_TRUE(session->Panel().SetColour(3, host::ControlPanel::kHue, LONG(k % 2)));  // draws the last frame again
    const uint32_t shown = look();
    // The last frame is 8 darker, and each may be 1 off, hence 9 below and 1 above.
    EXPECT_TRUE(!shown || (shown + 9 >= grey && shown <= grey + 1)) << shown;  // this one, the last one, or none
    // With memory available again, the same frame has to appear: a refusal must leave nothing that
    // blocks the next one.
    send(k & 1 ? 32 : 16, grey);
    EXPECT_NEAR(int(look()), int(grey), 1);
  }
}

// Memory beside the board's own, by its address; never anybody else's.
TEST_F(CommandSurfaces, CopyMemoryOfSurfaces) {
  Start();
  Commands commands(*session, process);
  ASSERT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdProcessing), kVideoCmdDone);
  constexpr LONG kSide = 32;
  constexpr RECTL kAll = {0, 0, kSide, kSide};
  auto memory =
      directDraw->Create({.width = kSide, .height = kSide, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_NONLOCALVIDMEM});
  auto target = Picture(kSide, kSide);
  ASSERT_TRUE(memory && target);
  Paint(*memory, [](LONG x, LONG y) { return Word(Pattern(x, y)); });
  auto& block = commands.As<VideoProcessBlock>();
  block = {};
  block.flags = kProcessQuerySource;
  ASSERT_EQ(commands.Blt(nullptr, kAll, memory->Local(), kAll), DD_OK);
  block.flags = 0;
  // The query gave address, pitch and depth. Without the name, the source is found by its address
  // alone.
  block.source.surface = 0;
  block.source.qualifiers = kSideNonLocalMemory;
  block.sourceRectangle = block.targetRectangle = kAll;
  // The starting point of each wrong case below, and the memory's description when it becomes the
  // destination.
  const VideoProcessBlock good = block;
  const auto run = [&] { return commands.Blt(target->Local(), kAll, nullptr, kAll); };
  ASSERT_EQ(run(), DD_OK);
  ExpectPixels(*target, Pattern);
  // As the bytes lie there: four lines of a column come one after the other.
  block.source.pitch *= 2;
  // Lines are now twice as far apart, so only half as many fit: 16 lines of 64 words are all 1024
  // words of the surface.
  block.sourceRectangle = block.targetRectangle = {0, 0, kSide, kSide / 2};
  ASSERT_EQ(run(), DD_OK);
  const std::vector<uint32_t> bytes = target->Read();
  for (LONG y = 0; y < kSide / 2; ++y)
    for (LONG x = 0; x < kSide; ++x) {
      const LONG index = y * kSide * 2 + x;
      ASSERT_EQ(bytes[y * kSide + x] & 0xFFFFFF, Word(Pattern(index / 4 % kSide, index / 4 / kSide * 4 + index % 4)))
          << x << ", " << y;
    }
  // A part, to another place.
  block = good;
  // The part moves by (6, -4), so a target pixel (x, y) shows (x - 6, y + 4) of the source.
  block.sourceRectangle = {3, 6, 13, 26};
  block.targetRectangle = {9, 2, 19, 22};
  ASSERT_EQ(target->Fill(kAll, 0x102030), DD_OK);
  ASSERT_EQ(run(), DD_OK);
  ExpectPixels(*target, [](LONG x, LONG y) {
    return x >= 9 && x < 19 && y >= 2 && y < 22 ? Pattern(x - 6, y + 4) : Wanted{0x10, 0x20, 0x30};
  });
  // And back.
  ASSERT_EQ(target->Fill(kAll, 0x445566), DD_OK);
  block = {};
  block.flags = kProcessQuerySource;
  ASSERT_EQ(commands.Blt(nullptr, kAll, target->Local(), kAll), DD_OK);
  block.flags = 0;
  block.source.qualifiers = kSideSurface;
  // Now the source is a surface by name and the memory is the destination, by the address learned
  // earlier.
  block.destination = good.source;
  block.sourceRectangle = block.targetRectangle = kAll;
  ASSERT_EQ(commands.Blt(memory->Local(), kAll, nullptr, kAll), DD_OK);
  ExpectPixels(*memory, [](LONG, LONG) { return Wanted{0x44, 0x55, 0x66}; });

  // Each case spoils one thing: pitches too short, zero, negative or reaching past the end, depths
  // that don't fit, addresses that belong to no surface, and rectangles outside the memory or
  // large enough to overflow. The last one destroys the surface, so that its once good address is
  // refused; it has to stay last, as the others need the memory.
  const std::function<void()> kWrong[] = {[&] { block.source.pitch = 2; },
                                          [&] { block.source.bitsPerPixel = 0; },
                                          [&] { block.source.bitsPerPixel = 6; },
                                          [&] { block.source.bitsPerPixel = 0xFFFF; },
                                          [&] { block.source.bitsPerPixel = 16; },
                                          [&] { block.source.address += 0x10000; },
                                          [&] { block.source.address = 0; },
                                          [&] { block.source.pitch = 0xFFFFFFFC; },
                                          [&] { block.source.pitch = 0; },
                                          [&] { block.source.pitch *= 4; },
                                          [&] { block.sourceRectangle = {0, 0, kSide, kSide + 64}; },
                                          [&] { block.sourceRectangle = {-1, 0, kSide - 1, kSide}; },
                                          [&] { block.sourceRectangle = {0, 0, INT32_MAX, INT32_MAX}; },
                                          [&] { block.source.qualifiers = kSideBusMemory; },
                                          [&] { memory.reset(); }};
  for (const auto& change : kWrong) {
    block = good;
    change();
    EXPECT_EQ(run(), E_INVALIDARG) << "case " << &change - kWrong;
  }
}

// Names and addresses that aren't the component's to use, and numbers at their ends.
TEST_F(CommandSurfaces, RefuseWhatIsNotThere) {
  Start();
  Commands commands(*session, process);
  ASSERT_EQ(commands.Verb(kVideoCmdOpen, kVideoCmdProcessing), kVideoCmdDone);
  constexpr RECTL kAll = {0, 0, 16, 16};
  auto target = Picture(16, 16);
  auto& block = commands.As<VideoProcessBlock>();
  // Nothing, a small number, an address in the kernel's half, and the address of the runtime's own
  // structure for a real surface: none is a name that the component gave out.
  for (uint32_t name : {0u, 1u, 0xC0000000u, reinterpret_cast<uint32_t>(DdSurfaceOf(target->Local()))})
    for (uint32_t flags : {kProcessEvenLines, kProcessStretch, kProcessGrey, kProcessJoinPlanes, kProcessJoinDeepPlanes,
                           kProcessDeepGrey, kProcessUnpack, VideoProcessFlags(0)}) {
      block = {};
      block.flags = flags;
      // Put in the source and in all planes, so that the name is wrong wherever a flag looks for
      // it.
      block.source.surface = block.planes[0] = block.planes[1] = block.planes[2] = name;
      EXPECT_EQ(commands.Blt(target->Local(), kAll, nullptr, kAll), E_INVALIDARG) << name << " " << flags;
    }
  EXPECT_EQ(
      commands.Blt(target->Local(), kAll, nullptr, kAll, [&](DD_BLTDATA&) { commands.Header().command = 0xC0000000; }),
      E_INVALIDARG);

  // As many surfaces stay in sight as the board has windows to spare, and each that goes makes room.
  std::vector<std::shared_ptr<host::DrawSurface>> pictures;
  const auto pin = [&](host::DrawSurface& picture) {
    block = {};
    block.flags = kProcessPin;
    return commands.Blt(nullptr, kAll, picture.Local(), kAll);
  };
  // Ten find a window. The eleventh gets S_FALSE, which is a success code, so a caller that tests
  // only for failure doesn't notice.
  for (int i = 0; i < 11; ++i) {
    pictures.push_back(Picture(16, 16));
    EXPECT_EQ(pin(*pictures.back()), i < 10 ? DD_OK : S_FALSE) << i;
  }
  // It is in sight already and needs no second window, so this succeeds although none is left.
  EXPECT_EQ(pin(*pictures[3]), DD_OK);
  block.flags = kProcessQuerySource;
  ASSERT_EQ(commands.Blt(nullptr, kAll, pictures[3]->Local(), kAll), DD_OK);
  EXPECT_NE(block.source.offset, 0u);
  // From the lowest to the highest 32-bit number, so the width doesn't fit a signed 32-bit value.
  // The source's entry is valid from the query, and only one rectangle is spoilt at a time.
  const RECTL far = {-0x7FFFFFFF - 1, 0, 0x7FFFFFFF, 16};
  block.flags = kProcessStretch;
  for (RECTL* rectangle : {&block.sourceRectangle, &block.targetRectangle}) {
    *rectangle = far;
    EXPECT_EQ(commands.Blt(target->Local(), kAll, nullptr, kAll), E_INVALIDARG);
    *rectangle = {};
  }
  // The first picture gives up its window by going, and the eleventh gets it.
  pictures.erase(pictures.begin());
  EXPECT_EQ(pin(*pictures.back()), DD_OK);
  // After the erasure, index 2 is the picture that was pinned twice. A single unpin is enough to
  // free its window for a new one.
  block.flags = kProcessUnpin;
  EXPECT_EQ(commands.Blt(nullptr, kAll, pictures[2]->Local(), kAll), DD_OK);
  EXPECT_EQ(pin(*Picture(16, 16)), DD_OK);
  // The windows are closed with the mode.
  EXPECT_TRUE(session->heads[0]->AssertMode(false) && session->heads[0]->AssertMode(true));
}

}  // namespace
