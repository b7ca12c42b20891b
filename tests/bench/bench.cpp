// Does the driver's most frequent operations over and over, for tools/measure to count their instructions.
//   bench                             lists them: name, limit and how many rounds to count, with tabs between
//   bench NAME ROUNDS ENGINE_ROUNDS   runs one, and the engine's part of it
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <iterator>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/core/memory.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/display/flip_controller.h"
#include "driver/display/head_views.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/work_buffer.h"
#include "driver/ring/command_buffer.h"
#include "driver/shaders/composed_programs.h"
#include "driver/shaders/program_library.h"
#include "driver/shaders/shader_constants.h"
#include "driver/shaders/vs/toolkit.h"
#include "driver/state/engine_state.h"
#include "driver/state/register_shadow.h"
#include "driver/surface/transfer.h"
#include "host/engine/books.h"
#include "host/engine/colours.h"
#include "host/engine/direct_draw.h"
#include "host/engine/drawing.h"
#include "host/engine/engine.h"
#include "host/miniport/miniport.h"
#include "tests/bench/client_calls.h"
#include "tests/bench/draw_calls.h"
#include "tests/bench/film_calls.h"
#include "tests/bench/mirrored_film.h"
#include "tests/bench/panel_calls.h"
#include "tests/bench/scaled_output.h"
#include "tests/bench/shaders.h"
#include "tests/bench/stream_frames.h"

namespace {

// Belongs to no Desktop. The benchmarks for the lock and for the bare ring use it without starting
// a driver, and it must stand before `ring`, whose constructor takes its address: globals of one
// source file are constructed in the order of their definitions.
CAdapter adapter;

// A command buffer over a plain array, for counting what it costs to write a packet and nothing
// else. No board reads it, so packets that were written earlier may be lost at any time.
struct Ring final : CCmdBufferPool {
  Ring() : CCmdBufferPool(&::adapter, 0, {}) {
    write = words;
    limit = words + std::size(words);
  }
  // Making room just means starting again at the front. Nothing has to be waited for, so a round
  // in which the ring is full costs hardly more than another.
  void MakeRoom() override { write = words; }

  uint32_t words[32768];
};
Ring ring;

// Compiles the tokens once and lets go of both the program and the token buffer, so a round
// includes the freeing and leaves nothing behind for the next one. `create` chooses the entry
// point that reads the tokens, and it takes their length in bytes, hence the multiplication.
void Compile(const bench::Tokens& tokens, CShaderTokenBuffer* (*create)(const uint32_t*, uint32_t)) {
  ShaderCompileArgs args;
  ShaderCompileArgsInit(&args);
  // Added to what ShaderCompileArgsInit has set, so that its defaults stay in force.
  args.flags |= kCompileRedirectTexcoords | kCompileOffsetPosition;
  CShaderTokenBuffer* buffer = create(tokens.data(), tokens.size() * sizeof(uint32_t));
  CHwVertexProgram* program = ShaderObjCompile(buffer, &args);
  // A shader that is turned down would be a very cheap round. Ending the process keeps such a
  // count from passing for a good one.
  if (!program) abort();
  ShaderObjRelease(program);
  ShaderObjRelease(buffer);
}

// Rewrites the fixed sequences of the shortest program with these properties set.
template <uint32_t... properties>
void EmitFixed() {
  // Each list of properties has a program of its own, compiled in the first call, which main makes
  // before its counted loop. The values that are set depend on the property: 16 for
  // kPropDepthBytes, 0x3F for the property whose number is 0, and 1 for others. With an empty list
  // the fold does nothing and the program keeps what the compiler gave it.
  static CHwVertexProgram* program = [] {
    constexpr uint32_t kTokens[] = {0xFFFE0101, 1, 0xC00F0000, 0x90E40000, 0xFFFF};  // mov oPos, v0
    const ShaderCompileArgs args = {0, 4};
    CShaderTokenBuffer* buffer = ShaderTokenBufferCreate(kTokens, sizeof(kTokens));
    CHwVertexProgram* made = ShaderObjCompile(buffer, &args);
    ShaderObjRelease(buffer);
    (ShaderObjSetProperty(made, properties, properties == kPropDepthBytes ? 16 : properties ? 1 : 0x3F), ...);
    return made;
  }();
  // The one step that later rounds repeat.
  ShaderObjEmitFixed(program);
}

// A desktop of this depth, with an idle board behind it.
template <uint32_t bitsPerPixel, uint32_t quarterTurns = 0, uint32_t secondBytes = 0>
struct Desktop {
  // Built at the first use, so listing the benchmarks starts no driver. Each set of template
  // arguments has its own board, miniport and driver. The object is left on the heap for good,
  // which keeps the display's shutdown out of the end of the process.
  static Desktop& Get() {
    static Desktop& desktop = *new Desktop;
    return desktop;
  }
  // The members below are ready when this body runs: they are initialised in the order in which
  // they are declared, from the profile up to the bitmap. The option is set before the PDEV is
  // enabled, so it already holds while the display starts.
  Desktop() {
    miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
    if (!display.EnablePdev(host::Mode(1024, 768, bitsPerPixel)) || !display.EnableSurface()) abort();
  }
  // Sends a request straight to the miniport, for the parts of a benchmark that stand for the
  // engine. The reply has room for one word, so outBytes may be 0 or up to 4. With 0 the miniport
  // gets no reply buffer at all.
  void Ask(uint32_t request, const void* in, uint32_t inBytes, uint32_t outBytes) {
    uint32_t out[1];
    DWORD returned;
    EngDeviceIoControl(device, request, const_cast<void*>(in), inBytes, outBytes ? out : nullptr, outBytes, &returned);
  }

  // With one memory, bitmaps go by way of the machine's own pages: the board's windows don't take part in the counts.
  host::BoardProfile profile = [] {
    host::BoardProfile plain = host::PlainProfile();
    // 0 unless the template says otherwise. AddTexture asks for 64 << 20, which is 64 MiB, because
    // its textures are to lie in both memories.
    plain.board.secondBytes = secondBytes;
    // Without a turn the plain profile's own way of showing the desktop stays as it is.
    if (quarterTurns) plain.miniport.shown = {kSurfaceTurned, quarterTurns};
    return plain;
  }();
  // From here on each member needs ones above it: the miniport takes the board, the device comes
  // from the miniport, and the display takes the driver and the device. Declaring them in another
  // order would hand over objects that aren't constructed yet.
  host::Board board{profile.board};
  host::Miniport miniport{board, profile.miniport};
  HANDLE device = miniport.Device();
  std::unique_ptr<host::Driver> driver = host::Driver::Start(DrvEnableDriver);
  host::Display display{*driver, device};
  // As large and as deep as a 32-bit desktop, but in ordinary memory. The engine draws on it
  // without the driver taking part, which gives the engine's share of a drawing call.
  SURFOBJ* bitmap = EngLockSurface(EngCreateBitmap({1024, 768}, 0, BMF_32BPP, BMF_TOPDOWN, nullptr));
};

// The board never comes to what is written there: each call's packets take the place of the last one's.
struct RewoundRing {
  // Remembers where the ring stands at this moment. Several of these may exist for one ring, each
  // with its own start. An owner that writes packets while it sets itself up takes `start` again
  // afterwards, as Blit3d, Application and Overlay do.
  explicit RewoundRing(const host::Display& display) : ring(PdevOf(display.Pdev())->commandRing), start(ring->write) {}
  // To be called before the packets of a round. Without it the ring would fill up, and making room
  // would get into the count.
  void Rewind() { ring->write = start; }
  CPrimaryDmaBuffer* operator->() const { return ring; }

  // Declared before `start`, whose initialiser reads through it.
  CPrimaryDmaBuffer* const ring;
  uint32_t* start;
};

// The miniport's part of a flip, which is shown at once.
[[gnu::noinline]] void FinishFlips(MiniportShared* shared, uint32_t queueIndex) {
  // Empties the queue as if its flips had been shown: the request and the counts are cleared, the
  // reader catches up with the writer, and the entries are done. The benchmarks call this in the
  // driver's part and in the engine's part alike, and it isn't inlined, so that its cost is the
  // same in both and drops out.
  FlipQueueState& queue = shared->flipQueues[queueIndex];
  shared->flipRequests[0].flags = kFenceRequestFree;
  shared->fenceRequests.count = shared->pendingNotifications = 0;
  queue.count = 0;
  queue.readIndex = queue.writeIndex;
  for (auto& entry : queue.entries) entry.status = kFlipDone;
}

// Makes a surface with 32 bits a pixel without going through DirectDraw. Both users, Blit3d and
// AddTexture, hold the device lock while they call it.
CSurface* CreateSurface(CPdev* pdev, uint32_t column, uint32_t width, uint32_t height) {
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.format = FindFormatById(pdev->adapter->formats, Format::A8R8G8B8);
  request.column = column;
  request.width = width;
  request.height = height;
  return SurfaceCreate(pdev, &request);
}

// As an application has it.
struct OwnSurface {
  void Describe(DWORD caps, DWORD width, DWORD height,
                const DDPIXELFORMAT& format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF)) {
    // The object now points into itself, so it must not be copied or moved after this. That is why
    // its owners keep it in an array, as a member or on the heap.
    local.lpGbl = &global;
    local.ddsCaps.dwCaps = caps;
    global.wWidth = width;
    global.wHeight = height;
    global.ddpfSurface = format;
  }
  DD_SURFACE_GLOBAL global = {};
  DD_SURFACE_MORE more = {};
  DD_SURFACE_LOCAL local = {};
};
// All of a kind.
void Create(DD_DIRECTDRAW_GLOBAL* directDraw, std::initializer_list<DD_SURFACE_LOCAL*> surfaces) {
  // Copied because the driver gets a pointer to a list that it may change, which an
  // initializer_list doesn't allow.
  std::vector<DD_SURFACE_LOCAL*> list = surfaces;
  DDSURFACEDESC description = {};
  // Taken from the first surface for the whole call, so the list must not mix surfaces with
  // different capabilities.
  description.ddsCaps = list[0]->ddsCaps;
  DD_CREATESURFACEDATA create = {directDraw, &description, list.data(), DWORD(list.size()), E_FAIL, nullptr};
  DdCreateSurface(&create);
  // The result starts as E_FAIL. A driver that returns without setting it ends the benchmark, just
  // like one that reports an error.
  if (create.ddRVal != DD_OK) abort();
}

// The call leaves the pixels alone, so that nothing of the engine's drawing is counted.
BOOL LeaveDesktop(BOOL(DDICALL* blt)(SURFOBJ*, SURFOBJ*, SURFOBJ*, CLIPOBJ*, XLATEOBJ*, RECTL*, POINTL*, POINTL*,
                                     BRUSHOBJ*, POINTL*, ROP4),
                  SURFOBJ* target) {
  // A single pixel, from 10 to 11 both ways. 0xAA is the raster operation whose result is the
  // destination, and here it stands in both halves of the ROP4. The rectangle is static because
  // the call wants a pointer to something that isn't constant.
  static RECTL rect = {10, 10, 11, 11};
  return blt(target, nullptr, nullptr, nullptr, nullptr, &rect, nullptr, nullptr, nullptr, nullptr, 0xAAAA);
}

// Has the signature of EngBitBlt, so LeaveDesktop can take either. It goes straight to the way by
// which the driver hands a call to the graphics engine, without DrvBitBlt deciding anything first.
BOOL DDICALL BitBltByGraphicsEngine(SURFOBJ* psoTrg, SURFOBJ* psoSrc, SURFOBJ* psoMask, CLIPOBJ* pco, XLATEOBJ* pxlo,
                                    RECTL* prclTrg, POINTL* pptlSrc, POINTL* pptlMask, BRUSHOBJ* pbo, POINTL* pptlBrush,
                                    ROP4 rop4) {
  return DdiCallExecute(
      DdiBitBlt(psoTrg, psoSrc, psoMask, pco, pxlo, prclTrg, pptlSrc, pptlMask, pbo, pptlBrush, rop4));
}

// Fills a part of the desktop again and again. The board never comes to it: each fill takes the place of the last one.
template <class MakeBrush, uint32_t clipRects = 0, uint32_t quarterTurns = 0>
struct Fill {
  // The fixture is built in the first call, with its ring position, its brush and its clip. What
  // remains for later rounds is the rewinding and the DDI call. 0xF0F0 is the raster operation
  // that copies the pattern.
  static void Do() {
    static Fill fill;
    fill.ring.Rewind();
    DrvBitBlt(Screen().display.Surface(), nullptr, nullptr, fill.clip, nullptr, &fill.rect, nullptr, nullptr,
              fill.brush, nullptr, 0xF0F0);
  }
  // Repeats what the engine and the kernel do during one such fill, so that it can be taken off:
  // the thread's number for the device lock, the walk over the clip rectangles, and the register
  // write that tells the board the ring's new end.
  static void Services() {
    static Fill fill;
    EngGetCurrentThreadId();
    if (fill.clip) {
      // Room for a count and 50 rectangles of four numbers: 1 + 50 * 4 = 201. The 41 rectangles of
      // the clipped fill therefore fit into one batch.
      ULONG batch[201];
      CLIPOBJ_cEnumStart(fill.clip, FALSE, CT_RECTANGLES, CD_ANY, 0);
      while (CLIPOBJ_bEnum(fill.clip, sizeof(batch), batch)) {}
    }
    KernelStoreRegister(Screen().board.Registers() + kMmioRingEnd, fill.ring->RingEnd());
  }

 private:
  static Desktop<32, quarterTurns>& Screen() { return Desktop<32, quarterTurns>::Get(); }
  Fill() {
    // Without clip rectangles `clip` stays null, which is how DrvBitBlt is told that nothing is
    // clipped.
    if (!clipRects) return;
    std::vector<RECTL> rects;
    // Squares of 8 pixels down the diagonal, which touch at their corners only. The last of 41
    // goes from 320 to 328 and lies well inside the fill of 1000 by 700, so no rectangle is
    // clipped away.
    for (LONG i = 0; i < LONG{clipRects}; ++i) rects.push_back({8 * i, 8 * i, 8 * i + 8, 8 * i + 8});
    clip = new host::Clip(rects, rect);
  }

  RewoundRing ring{Screen().display};
  // Small enough for the board not to lag behind.
  RECTL rect = clipRects ? RECTL{0, 0, 1000, 700} : RECTL{0, 0, 8, 8};
  CLIPOBJ* clip = nullptr;
  // MakeBrush is the type of a lambda without captures. The first parentheses make such a lambda,
  // the second call it, and For gives the BRUSHOBJ that fits this desktop's surface.
  BRUSHOBJ* brush = MakeBrush()()->For(*Screen().display.Surface());
};
using SolidBrush = decltype([] { return new host::Brush(0x123456); });
using MonoBrush = decltype([] { return new host::Brush(host::Hatch::Cross, 0x123456, 0xFFFFFF); });
using ColourBrush = decltype([] { return new host::Brush(host::Bitmap(8, 8, BMF_32BPP)); });

// Draws along a hundred points on whole pixels, again in place of the last time.
struct Stroke {
  static void Do() {
    static Stroke stroke;
    stroke.ring.Rewind();
    DrvStrokePath(Desktop<32>::Get().display.Surface(), &stroke.path, nullptr, nullptr, stroke.brush, nullptr,
                  &stroke.thin, R2_COPYPEN);
  }
  // The engine's share of one stroke: the thread's number, the bounds, one run of points from the
  // path, and the write of the ring's end.
  static void Services() {
    static Stroke stroke;
    RECTFX bounds;
    PATHDATA run;
    EngGetCurrentThreadId();
    PATHOBJ_vGetBounds(&stroke.path, &bounds);
    PATHOBJ_vEnumStart(&stroke.path);
    PATHOBJ_bEnum(&stroke.path, &run);
    KernelStoreRegister(Desktop<32>::Get().board.Registers() + kMmioRingEnd, stroke.ring->RingEnd());
  }

 private:
  Stroke() {
    path.MoveTo(host::Pixel(5, 5));
    // Ten rows of up to ten points, from left to right: i = 9 gives (9, 0) and i = 10 jumps back
    // to (0, 1). Together with the point that MoveTo sets these are the 100 points in the
    // benchmark's name.
    for (LONG i = 1; i < 100; ++i) path.LineTo({host::Pixel(i % 10, i / 10)});
  }

  RewoundRing ring{Desktop<32>::Get().display};
  host::Path path;
  // All zero, so LA_GEOMETRIC isn't set and the line is a cosmetic one.
  LINEATTRS thin = {};
  BRUSHOBJ* brush = (new host::Brush(0x123456))->For(*Desktop<32>::Get().display.Surface());
};

// Flips to the desktop's own surface again and again, behind drawing that never ends.
struct Flip {
  static void Do() {
    static Flip flip;
    flip.ring.Rewind();
    {
      // The braces end the lock before FinishFlips runs, because that call plays the miniport and
      // is no work of the driver under its lock.
      const CDevLockGuard lock(flip.pdev);
      FlipControllerRequest(HeadFlips(flip.pdev), {nullptr, flip.pdev->primaryPlacement});
    }
    FinishFlips(flip.shared, 0);
  }
  // Three increments, the thread's number and the ring's end stand for the calls out of the
  // driver. FinishFlips is repeated as well, so that it cancels the one in Do. It writes the same
  // fields when the queue is already empty.
  static void Services() {
    static Flip flip;
    EngGetCurrentThreadId();
    for (int i = 0; i < 3; ++i) flip.shared->increment(&flip.unused);
    FinishFlips(flip.shared, 0);
    KernelStoreRegister(Desktop<32>::Get().board.Registers() + kMmioRingEnd, flip.ring->RingEnd());
  }

 private:
  // Must come before `shared`, which is read through it.
  CPdev* pdev = PdevOf(Desktop<32>::Get().display.Pdev());
  MiniportShared* shared = pdev->shared;
  RewoundRing ring{Desktop<32>::Get().display};
  uint32_t unused = 0;
};

// Moves a pointer that this many heads show.
template <uint32_t heads>
struct MovePointer {
  // x goes from 40 to 41 and back, because 40 ^ 1 is 41. No call repeats the position of the one
  // before, so there is something to write in each round.
  static void Do() {
    static MovePointer pointer;
    DrvMovePointer(pointer.screen, pointer.x ^= 1, 40, nullptr);
  }
  static void Services() {
    static MovePointer pointer;
    EngGetCurrentThreadId();
    // One write for each head, of the register that holds the pointer's position there.
    for (uint32_t head = 0; head < heads; ++head) KernelStoreRegister(pointer.registers + PointerPosition(head), 1);
  }

 private:
  MovePointer() {
    CHeadPointers* views = PdevOf(screen->dhpdev)->headPointers;
    // Head 1 is taken off first, so that the version for one head really moves the pointer on one
    // only. The version for two attaches it again in the next step.
    views->PointerDetachHead(1);
    if (!views->PointerAttachHead(0) || (heads > 1 && !views->PointerAttachHead(1))) abort();
    // The heads get the same rectangle, so a pointer near (40, 40) is inside it on both.
    for (uint32_t head = 0; head < heads; ++head) views->PointerSetHeadRect(head, {0, 0, 1024, 768});
    // Any other answer would mean that the driver hasn't taken the shape as its own, and then
    // moving it would measure something else.
    if (DrvSetPointerShape(screen, mask, nullptr, nullptr, 0, 0, 40, 40, nullptr, 0) != SPS_ACCEPT_NOEXCLUDE) abort();
  }

  SURFOBJ* screen = Desktop<32>::Get().display.Surface();
  // A monochrome pointer brings its AND mask and its XOR mask one above the other, so 32 by 64
  // bits make a pointer of 32 by 32.
  SURFOBJ* mask = EngLockSurface(EngCreateBitmap({32, 64}, 0, BMF_1BPP, BMF_TOPDOWN, nullptr));
  uint8_t* registers = Desktop<32>::Get().board.Registers();
  LONG x = 40;
};

// Copies to the desktop again and again: from itself, or from a bitmap. Here, too, the board never comes to it.
struct CopyInside {
  static void Do() {
    static CopyInside copy;
    copy.ring.Rewind();
    DrvCopyBits(copy.screen, copy.screen, nullptr, nullptr, &copy.to, &copy.from);
  }
  static void Services() {
    static CopyInside copy;
    EngGetCurrentThreadId();
    KernelStoreRegister(copy.end, copy.ring->RingEnd());
  }

 private:
  SURFOBJ* screen = Desktop<32>::Get().display.Surface();
  RewoundRing ring{Desktop<32>::Get().display};
  // Looked up once here, so that the engine's part counts the register write without the way to
  // its address.
  uint8_t* end = ring->endRegister;
  RECTL to = {10, 12, 40, 32};
  POINTL from = {10, 10};
};

// Draws on the desktop with the 3D engine, again in place of the last time.
struct Shades {
  // Both rectangles are 30 by 20, so nothing is stretched. The source's constant alpha is 128 of
  // 255, about a half, and its pixels' own alpha isn't used.
  static void Blend() {
    static Shades shades;
    static host::Bitmap source(Desktop<32>::Get().display, 64, 64);
    static BLENDOBJ half = {{AC_SRC_OVER, 0, 128, 0}};
    shades.ring.Rewind();
    RECTL to = {100, 100, 130, 120}, from = {10, 10, 40, 30};
    DrvAlphaBlend(shades.screen, source.Object(), nullptr, nullptr, &to, &from, &half);
  }
  static void Gradient() {
    static Shades shades;
    shades.ring.Rewind();
    // The corners carry 16 bits for each colour. With GRADIENT_FILL_RECT_H the colour changes from
    // left to right: red, for example, goes from 0x1000 at column 100 to 0x6000 at column 130.
    TRIVERTEX corners[] = {{100, 100, 0x1000, 0x2000, 0x8000, 0}, {130, 120, 0x6000, 0xA000, 0xE800, 0}};
    // One rectangle, given as the numbers of its upper left and its lower right corner in
    // `corners`.
    ULONG mesh[] = {0, 1};
    RECTL extents = {100, 100, 130, 120};
    DrvGradientFill(shades.screen, nullptr, nullptr, corners, 2, mesh, 1, &extents, nullptr, GRADIENT_FILL_RECT_H);
  }
  static void Services() {
    static Shades shades;
    EngGetCurrentThreadId();
    KernelStoreRegister(Desktop<32>::Get().board.Registers() + kMmioRingEnd, shades.ring->RingEnd());
  }

 private:
  SURFOBJ* screen = Desktop<32>::Get().display.Surface();
  RewoundRing ring{Desktop<32>::Get().display};
};

// The 3D engine draws a surface, as it did right before, or as it did between two others.
template <uint32_t surfaces, uint32_t format = Format::A8R8G8B8>
struct Blit3d {
  // With one surface `at` stays 0, so each blit is like the one before. With two it goes 1, 0, 1,
  // 0, so each blit finds the other pair's source and target in the engine's state.
  static void Do() {
    Blit3d& own = Begin();
    const uint32_t at = ++own.count % surfaces;
    if (!SurfaceBlt3d(own.targets[at], own.sources[at], &own.blit)) abort();
  }
  // Calls Begin as Do does, so that finding the fixture and rewinding it are taken off as well.
  static void Services() { KernelStoreRegister(Begin().end, Begin().ring->RingEnd()); }

 private:
  static constexpr bool kIsFilm = format != Format::A8R8G8B8;

  // Puts back both places that a blit writes to: the ring, and the indirect buffer with its
  // frames. There `write` and `lastSubmitted` must move together, or what lies between them would
  // look like frames that are still to be submitted.
  static Blit3d& Begin() {
    static Blit3d& own = *new Blit3d;
    own.ring.Rewind();
    own.buffer->write = own.buffer->lastSubmitted = own.frames;
    return own;
  }
  // A film's target has the film's size, because that blit is drawn one to one.
  CSurface* CreateTarget() const { return CreateSurface(pdev, kColumnPlain, kIsFilm ? 320 : 100, kIsFilm ? 240 : 100); }
  CSurface* CreateFilm() {
    DD_DIRECTDRAW_GLOBAL directDraw = {};
    directDraw.dhpdev = HandleOf(pdev);
    // Stays on the heap, since the driver's surface that is returned hangs on the DirectDraw one.
    auto* film = new OwnSurface;
    film->Describe(DDSCAPS_OFFSCREENPLAIN | DDSCAPS_LOCALVIDMEM, 320, 240,
                   host::CodedFormat(FourCC(format == Format::YV12 ? "YV12" : "NV12")));
    Create(&directDraw, {&film->local});
    return DdSurfaceOf(&film->local);
  }
  Blit3d() {
    // For plain surfaces a source is made just like a target. For films it comes by way of
    // DirectDraw, as coded formats do.
    for (uint32_t i = 0; i < surfaces; ++i) {
      sources[i] = kIsFilm ? CreateFilm() : CreateTarget();
      targets[i] = CreateTarget();
    }
    // 80 by 80 pixels are drawn as 10 by 10, an eighth each way, so this can't be done as a plain
    // copy.
    blit.source = {0, 0, 80, 80};
    blit.destination = {0, 0, 10, 10};
    // Films keep their size, so what differs from the other case is the coded format and not the
    // scaling.
    if (kIsFilm) blit.source = blit.destination = {0, 0, 320, 240};
    blit.drawn = blit.destination;
    // Creating surfaces may have written packets and frames. Both places are taken after that, so
    // that rounds don't write over anything from the setup.
    ring.start = ring->write;
    frames = buffer->write;
  }

  CPdev* pdev = PdevOf(Desktop<32>::Get().display.Pdev());
  // Taken once for all rounds, so the cost of the lock appears neither in Do nor in Services.
  CDevLockGuard* lock = new CDevLockGuard(pdev);  // stays
  RewoundRing ring{Desktop<32>::Get().display};
  CIndirectCmdBuffer* buffer = pdev->indirectBuffer;
  uint32_t* frames;
  uint8_t* end = ring->endRegister;
  CSurface *sources[surfaces], *targets[surfaces];
  Blt3dDesc blit;
  uint32_t count = 0;
};

// The registers of one who draws with the 3D engine all the time, and changes one thing before each drawing.
struct State3d {
  // Marks one constant as changed in two steps: a bit in the tenth word of `marked`, and bit 9 of
  // `summary`, which stands for that word. Both have to be set again in each round, before the
  // state is sent.
  static void Constant() {
    State3d& own = Begin();
    own.constants.marked[9] = 1u << 12;
    own.constants.summary = 1u << 9;
    own.Send(kGroupConstants);
  }
  static void Streams() {
    State3d& own = Begin();
    // The value really changes from round to round, so the group isn't just marked but also
    // different from what was sent last.
    own.shadow.vertices.streams[0] += 32;
    own.Send(kGroupStreams);
  }
  static void Texture() {
    State3d& own = Begin();
    own.shadow.textures.stages[0].address += 1024;
    // Stage 0 has its own word of marks, which comes after the common one, so it is marked here
    // directly. Send then adds no common group and still emits.
    own.shadow.dirty[0].groups[1] |= kStageControl;
    own.Send(kNoGroups);
  }
  // The engine's part of the three benchmarks above. They make no calls out of the driver that
  // would have to be taken off, so what is removed is the cost of Begin.
  static void Rewind() { Begin(); }

 private:
  static State3d& Begin() {
    static State3d& state = *new State3d;
    state.buffer->write = state.start;
    return state;
  }
  // Adds to the marks instead of replacing them, so those that the caller has set before go out in
  // the same emission.
  void Send(uint32_t groups) {
    shadow.dirty[0].groups[0] |= groups;
    EngineStateEmit(pdev->engineState, &shadow, 0, 1);
  }
  State3d() {
    shadow.programs.constants = &constants;
    shadow.programs.programs[kVertexProgram] = pdev->adapter->programLibrary->ProgramForKind(kProgram3dMode, 0);
    shadow.textures.stageCount = 1;
    shadow.textures.samplerCount = 5;
    // Sends the state for the first time, then flushes. `start` is taken after both, so that later
    // rounds write from a point behind what the first emission needed.
    Send(kNoGroups);
    DmaFlush(buffer);
    start = buffer->write;
  }

  CPdev* pdev = PdevOf(Desktop<32>::Get().display.Pdev());
  CDevLockGuard* lock = new CDevLockGuard(pdev);  // stays
  CIndirectCmdBuffer* buffer = pdev->indirectBuffer;
  uint32_t* start;
  CShaderConstCache constants;
  // Needs `pdev`, which is why that is declared above it.
  CHw3dShadow shadow{pdev->engineState};
};

// Calls of an application with two surfaces.
struct Application {
  // To the other buffer of the screen.
  static void Flip() {
    Application& own = Get();
    own.ring.Rewind();
    // Goes from the third surface to the fourth in each round. The roles aren't exchanged, because
    // FinishFlips leaves the queue empty again and the call is to be the same one every time.
    DD_FLIPDATA flip = {&own.directDraw, &own.surfaces[2].local, &own.surfaces[3].local, 0, E_FAIL, nullptr, nullptr,
                        nullptr};
    DdFlip(&flip);
    if (flip.ddRVal != DD_OK) abort();
    FinishFlips(own.pdev->shared, 0);
  }
  // Much like the engine's part of the desktop's flip, with one register read more: the pipe's
  // control register of head 0.
  static void FlipServices() {
    Application& own = Get();
    for (int i = 0; i < 3; ++i) own.pdev->shared->increment(&own.unused);
    EngGetCurrentThreadId();
    KernelLoadRegister(own.pdev->adapter->registers + PipeControl(0));
    KernelStoreRegister(own.end, own.ring->RingEnd());
    FinishFlips(own.pdev->shared, 0);
  }
  // DrawCalls and ClientCalls are given this too, so their packets begin at the same word. Asking
  // for it builds the Application if there is none yet.
  static uint32_t* Start() { return Get().ring.start; }  // in the ring, of every call
  // Packets in the ring, and the frames that they refer to.
  static uint32_t WordsOf(void (*blit)()) {
    // The operation must be one that rewinds the ring to Start itself, so the ring's part is
    // counted from there. The indirect buffer isn't rewound, so its part is the difference from
    // before the call. Subtracting the pointers gives 32-bit words.
    const Application& own = Get();
    const uint32_t* frames = own.pdev->indirectBuffer->write;
    blit();
    return own.ring->write - own.ring.start + (own.pdev->indirectBuffer->write - frames);
  }
  static void Copy() { Draw(DDBLT_ROP); }
  static void Fill() { Draw(DDBLT_COLORFILL); }
  static void Services() {
    Application& own = Get();
    EngGetCurrentThreadId();
    CFpuSaveArea& area = own.pdev->aggregate->fpuArea;
    // Restored only if it could be saved, as a driver has to do it.
    if (EngSaveFloatingPointState(area.buffer, area.size)) EngRestoreFloatingPointState(area.buffer);
    KernelStoreRegister(own.end, own.ring->RingEnd());
  }

 private:
  static Application& Get() {
    static Application application;
    return application;
  }
  // Copy and fill differ in nothing but the flags: the surfaces and rectangles stay those of the
  // constructor. Any answer but DDHAL_DRIVER_HANDLED means that the blit was left to DirectDraw,
  // and its count would be worthless.
  static void Draw(DWORD flags) {
    Application& own = Get();
    own.ring.Rewind();
    own.blit.dwFlags = flags;
    if (DdBlt(&own.blit) != DDHAL_DRIVER_HANDLED) abort();
  }
  Application() {
    directDraw.dhpdev = HandleOf(pdev);
    for (OwnSurface& surface : surfaces) {
      // The first two surfaces are 100 by 100 and take part in the blits. The last two have the
      // screen's size and take part in the flips.
      const bool isScreens = &surface >= surfaces + 2;
      const SIZEL size = isScreens ? SIZEL{pdev->width, pdev->height} : SIZEL{100, 100};
      surface.Describe(DDSCAPS_LOCALVIDMEM | (isScreens ? DDSCAPS_FLIP : DDSCAPS_OFFSCREENPLAIN), size.cx, size.cy);
      // One call for each surface, because Create wants a list of one kind.
      Create(&directDraw, {&surface.local});
      bench::Announce(&program, &surface.local, &surface.more);
    }
    blit.lpDD = &directDraw;
    blit.lpDDDestSurface = &surfaces[0].local;
    blit.lpDDSrcSurface = &surfaces[1].local;
    blit.rDest = blit.rSrc = {0, 0, 32, 32};
    // Taken again because creating and announcing the surfaces may have written packets. This is
    // the value that Start hands out.
    ring.start = ring->write;
  }

  CPdev* pdev = PdevOf(Desktop<32>::Get().display.Pdev());
  RewoundRing ring{Desktop<32>::Get().display};
  uint8_t* end = ring->endRegister;
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  DD_DIRECTDRAW_LOCAL program = {&directDraw};
  OwnSurface surfaces[4];
  DD_BLTDATA blit = {};
  uint32_t unused = 0;
};

// A film over the desktop.
struct Overlay {
  // Shows the same film at the same place once more, without changing a field. That is what the
  // benchmark calls nothing new.
  static void Update() {
    Overlay& own = Get();
    DdUpdateOverlay(&own.update);
    if (own.update.ddRVal != DD_OK) abort();
  }
  static void Move() {
    Overlay& own = Get();
    // 100 becomes 102 and then 100 again, so each call has a new line to set while the column
    // stays.
    own.position.lYPos ^= 2;
    DdSetOverlayPosition(&own.position);
    if (own.position.ddRVal != DD_OK) abort();
  }
  static void Flip() {
    Overlay& own = Get();
    own.Rewind();
    // Decides the new frame before the flip is described: `next` starts as 0, so the first round
    // goes from surface 0 to surface 1, and the second goes back.
    own.next ^= 1;
    DD_FLIPDATA flip = {
        &own.directDraw, &own.surfaces[own.next ^ 1].local, &own.surfaces[own.next].local, 0, E_FAIL, nullptr, nullptr,
        nullptr};
    DdFlip(&flip);
    if (flip.ddRVal != DD_OK) abort();
    // Overlays have a queue of their own. Emptying the desktop's queue would leave this one to
    // fill up.
    FinishFlips(own.pdev->shared, kFlipQueueOverlays);
  }
  // The engine's part of Update, where the device lock's question for the thread is all there is
  // to take off.
  static void Lock() { EngGetCurrentThreadId(); }
  static void Services() {
    Overlay& own = Get();
    EngGetCurrentThreadId();
    CFpuSaveArea& area = own.pdev->aggregate->fpuArea;
    if (EngSaveFloatingPointState(area.buffer, area.size)) EngRestoreFloatingPointState(area.buffer);
  }
  // Columns and lines.
  static void MoveServices() {
    Overlay& own = Get();
    EngGetCurrentThreadId();
    // The same register is written twice to stand for both, since only the cost counts. The value
    // is that of a film 320 wide at column 100: its last column is 100 + 320 - 1 = 419.
    for (uint32_t i = 0; i < 2; ++i)
      KernelStoreRegister(own.pdev->adapter->registers + OverlayColumns(0), 419u << 16 | 100);
  }
  static void FlipServices() {
    Overlay& own = Get();
    own.Rewind();
    Services();
    for (uint32_t i = 0; i < 2; ++i) own.pdev->shared->increment(&own.unused);
    for (uint32_t i = 0; i < 2; ++i) KernelLoadRegister(own.pdev->adapter->registers + PipeControl(2));
    for (uint32_t i = 0; i < 2; ++i) KernelStoreRegister(own.ring->endRegister, own.ring->RingEnd());
    FinishFlips(own.pdev->shared, kFlipQueueOverlays);
  }

 private:
  static Overlay& Get() {
    static Overlay& overlay = *new Overlay;
    return overlay;
  }
  // Resets the ring and the frames in the same way as Begin of Blit3d, and for the same reason.
  void Rewind() {
    ring.Rewind();
    buffer->write = buffer->lastSubmitted = frames;
  }
  Overlay() {
    directDraw.dhpdev = HandleOf(pdev);
    for (OwnSurface& surface : surfaces)
      surface.Describe(DDSCAPS_LOCALVIDMEM | DDSCAPS_OVERLAY | DDSCAPS_FLIP, 320, 240,
                       host::CodedFormat(FourCC("YUY2")));
    // Both go into one call, since they are alike and belong to one chain that Flip goes round.
    Create(&directDraw, {&surfaces[0].local, &surfaces[1].local});
    update.lpDD = position.lpDD = &directDraw;
    update.lpDDSrcSurface = position.lpDDSrcSurface = &surfaces[0].local;
    update.rSrc = {0, 0, 320, 240};
    // 320 by 240 at (100, 100), the film's own size, so it isn't scaled. `position` starts at the
    // same corner.
    update.rDest = {100, 100, 420, 340};
    update.dwFlags = DDOVER_SHOW;
    position.lXPos = position.lYPos = 100;
    // Shows the overlay before anything is counted, so that moving and flipping find it on. The
    // places in the ring and in the buffer are taken after this call, because it may write to
    // both.
    DdUpdateOverlay(&update);
    ring.start = ring->write;
    frames = buffer->write;
  }

  CPdev* pdev = PdevOf(Desktop<32>::Get().display.Pdev());
  RewoundRing ring{Desktop<32>::Get().display};
  CIndirectCmdBuffer* buffer = pdev->indirectBuffer;
  uint32_t* frames;
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  OwnSurface surfaces[2];
  DD_UPDATEOVERLAYDATA update = {};
  DD_SETOVERLAYPOSITIONDATA position = {};
  uint32_t next = 0, unused = 0;
};

// Copies a bitmap from the machine's memory to the desktop by way of the driver's upload buffer. A
// piece is 200 * 40 = 8000 pixels, the number in the names of the two benchmarks. With 8 bits a
// pixel each one goes through the translation to the desktop's colours.
template <ULONG format>
struct Upload {
  static constexpr LONG kWidth = 200, kHeight = 40;  // one piece
  static void Do() {
    static Upload upload;
    // Two things are put back: the packets in the command ring and the upload buffer that holds
    // the pixels.
    upload.commands.Rewind();
    upload.Rewind();
    RECTL to = {0, 0, kWidth, kHeight};
    POINTL from = {0, 0};
    DrvCopyBits(Desktop<32>::Get().display.Surface(), upload.image.Object(), nullptr, &upload.translation, &to, &from);
  }
  static void Services() {
    static Upload upload;
    upload.Rewind();
    // The rest of the engine's part is that of a fill without a clip: the thread's number and the
    // write of the ring's end.
    Fill<SolidBrush>::Services();
  }

 private:
  Upload() {  // without a plain border
    // The bytes count from 0 to 255 and start again, so neighbouring pixels differ and no part of
    // the picture has a single colour.
    for (ULONG i = 0; i < image->cjBits; ++i) image.Bytes()[i] = static_cast<uint8_t>(i);
  }
  // Makes the upload buffer look unused, so that a round neither waits for the board nor runs out
  // of space. The first record of the page that isn't current is set again as well, to the whole
  // size and 0, so that rounds start from the same state.
  void Rewind() {
    ring->next = ring->used = ring->passed = ring->retireFence = 0;
    ring->records[ring->page ^ 1][0] = {ring->size, 0};
  }

  RewoundRing commands{Desktop<32>::Get().display};
  CWorkBuffer2d* ring = UploadRing(DevSurfaceOf(Desktop<32>::Get().display.Surface()));
  // Eight pixels wider than what is copied. The rows therefore don't follow each other without a
  // gap, and the piece can't be moved as one block.
  host::Bitmap image{kWidth + 8, kHeight, format};
  host::Translation translation{host::PaletteOf(image), host::PaletteOf(*Desktop<32>::Get().display.Surface())};
};

// Takes the arguments of DrvTextOut and does nothing, so that the cost of preparing such a call
// can be counted by itself.
BOOL DDICALL NoText(SURFOBJ*, STROBJ*, FONTOBJ*, CLIPOBJ*, RECTL*, RECTL*, BRUSHOBJ*, BRUSHOBJ*, POINTL*, MIX) {
  return TRUE;
}

// Writes letters that the board has already, with a background and through a clip rectangle.
template <uint32_t letters, bool isSmooth = false>
struct Text {
  static void Do() { Give(DrvTextOut); }
  static void Services() {
    // The pointer is volatile, so the compiler can't know what it calls and has to pass all the
    // arguments. Otherwise the empty function might be inlined and its call would vanish from the
    // count.
    static PFN_DrvTextOut volatile none = NoText;
    Give(none);
    EngGetCurrentThreadId();
    KernelStoreRegister(Screen().board.Registers() + kMmioRingEnd,
                        PdevOf(Screen().display.Pdev())->commandRing->RingEnd());
  }

 private:
  static Desktop<32>& Screen() { return Desktop<32>::Get(); }
  // The rounds of both parts come through here and share one fixture, so they differ just in the
  // function that is called.
  static void Give(PFN_DrvTextOut draw) {
    static Text text;
    text.ring.Rewind();
    draw(Screen().display.Surface(), &text.line, text.font, &text.clip, nullptr, &text.rect, text.brush, text.brush,
         nullptr, R2_COPYPEN << 8 | R2_COPYPEN);
  }

  RewoundRing ring{Screen().display};
  // Serves as the rectangle of the background and as the one rectangle inside `clip`, so it has to
  // be declared before that.
  RECTL rect = {0, 0, 8, 8};
  host::Clip clip{{rect}, {0, 0, 9, 9}};
  host::RealFont* font = &(new host::Font({.height = 14, .isSmooth = isSmooth}))->For(*Screen().display.Surface());
  // The same letter over and over. After the first round the board has its picture, and what grows
  // with the length is the cost of placing letters, not of loading them.
  host::TextLine line{*font, std::u16string(letters, u'a'), {0, 0}, 0};
  BRUSHOBJ* brush = (new host::Brush(0x123456))->For(*Screen().display.Surface());
};

HPALETTE_& Colours() {
  static HPALETTE_ colours(PAL_INDEXED, std::vector<host::Rgb>(256, host::MakeRgb(1, 2, 3)), 0, 0, 0);
  return colours;
}

const GammaRamp256& Ramp() {
  static const GammaRamp256 ramp = [] {
    GammaRamp256 bent;
    // The squares bend the ramp, so it isn't the straight one. The largest is 255 * 255 = 65025,
    // which still fits into 16 bits.
    for (uint32_t i = 0; i < 256; ++i) bent.red[i] = bent.green[i] = bent.blue[i] = static_cast<uint16_t>(i * i);
    return bent;
  }();
  return ramp;
}

// Fixed sequences of a shader that writes four sets of texture coordinates, all redirected.
template <uint32_t processing>
void EmitRedirected() {
  // Compiled in the first call for each value of `processing`. That value goes in afterwards as a
  // property, so the shader itself is the same for 0 and for 0x3F, and what differs is the length
  // of the fixed sequences.
  static CHwVertexProgram* program = [] {
    constexpr uint32_t kTokens[] = {0xFFFE0101, 1, 0xC00F0000, 0x90E40000, 1, 0xE00F0000, 0x90E40000, 1,     0xE00F0001,
                                    0x90E40000, 1, 0xE00F0002, 0x90E40000, 1, 0xE00F0003, 0x90E40000, 0xFFFF};
    const ShaderCompileArgs args = {kCompileRedirectTexcoords, 4};
    CShaderTokenBuffer* buffer = ShaderTokenBufferCreate(kTokens, sizeof(kTokens));
    CHwVertexProgram* made = ShaderObjCompile(buffer, &args);
    ShaderObjRelease(buffer);
    ShaderObjSetProperty(made, kPropTexcoordProcessing, processing);
    return made;
  }();
  ShaderObjEmitFixed(program);
}

// Takes one program after the other to where the engine runs them. There are more than fit, so each is copied anew.
template <uint32_t instructions>
void LoadProgram() {
  // The images are made in the first call, so that later rounds do nothing but load.
  static CHwProgram* programs = [] {
    auto* made = new CHwProgram[700];
    for (uint32_t i = 0; i < 700; ++i) {
      const uint32_t bytes = instructions * sizeof(HwInstruction);
      SetProgramImage(&made[i], IdleImage(bytes), bytes, 0, kProgramEntry, 0);
    }
    return made;
  }();
  static CProgramLibrary* library = PdevOf(Desktop<32>::Get().display.Pdev())->adapter->programLibrary;
  static uint32_t next = 0;
  // Goes through the programs in a fixed order and then begins again. When a program's turn comes
  // round, 699 others have been loaded since, so it can't be found where it was.
  library->LoadEngineProgram(&programs[next], kProgramEntry);
  if (++next == 700) next = 0;
}

// Looked up by the first FixedState that needs it. The two constant states below are constructed
// before main runs, and they mustn't start a desktop just for the list of benchmarks.
CProgramLibrary* programLibrary;

// Vertex processing with one texture.
struct FixedState {
  // `inputs` points at two other members of the same object, so a copy would go on reading the
  // original's. Use these objects in place or by reference.
  FixedState() {
    inputs.stages = &summary;
    inputs.fog = &fog;
    summary.count = 1;
    key.modes.context = kContextDirect3d;
    key.modes.primitiveClass = kClassTriangles;
    key.blendMatrices = kOneMatrix;
  }
  // Starts from the unlit state and adds lighting. Normals and the eye's position are asked for
  // even when pointLights is 0, as in FindLastOfMany.
  explicit FixedState(uint32_t pointLights) : FixedState() {
    inputs.flags.lighting = 1;
    key.lights.points = pointLights;
    key.features.normals = key.features.eyePosition = 1;
  }
  // Finds the program in `composed`, or composes it and leaves it there. The list is the caller's,
  // and that decides which of the two is being counted.
  void Find(ComposedPrograms* composed) const {
    if (!programLibrary) programLibrary = PdevOf(Desktop<32>::Get().display.Pdev())->adapter->programLibrary;
    GetVertexProgram(programLibrary, composed, inputs, key, {});
  }

  StageSummary summary = {};
  VertexFog fog = {};
  PipeStateInputs inputs = {};
  FixedFunctionKey key = {};
};
const FixedState kUnlit, kEightLights(8);
// Separate lists, so that each of the first two benchmarks finds the program that it used last.
// The third is filled by FindLastOfMany.
ComposedPrograms unlit, eightLights, manyPrograms;

// Programs stay behind, so that nothing of their end is counted.
void Compose(const FixedState& state) {
  // The list is new and empty in each round, so the program has to be composed.
  ComposedPrograms composed;
  state.Find(&composed);
  // Cuts the list off before its destructor runs, so the program that was made stays allocated.
  composed.vertices.first = nullptr;
}
// They are too large for the driver's pools, and so are their images.
template <uint32_t instructions>
void GiveMemory() {
  // The engine's share of one round of Compose: one block for the program and one for its
  // instructions. Like there, nothing is freed.
  EngAllocMem(FL_ZERO_MEMORY, sizeof(CHwProgram), 0);
  EngAllocMem(FL_ZERO_MEMORY, instructions * sizeof(HwInstruction), 0);
}

void FindLastOfMany() {
  static FixedState state(0);
  // Takes the number apart into digits with the bases 7, 13 and 3, so that different numbers give
  // different keys. 681, for example, becomes 2 clip planes, 6 point lights, diffuse source 1 and
  // specular source 2. If two keys were the same, the list wouldn't grow and the loop that fills
  // it would never end.
  auto find = [](uint32_t number) {
    state.key.modes.clipPlanes = number % 7;
    state.key.lights.points = number / 7 % 13;
    state.key.lights.diffuseSource = number / 91 % 3;
    state.key.lights.specularSource = number / 273;
    state.Find(&manyPrograms);
  };
  // The first call makes this many programs. Later calls find the count reached and skip the loop.
  // The numbers go from 0 to 681, which keeps the last digit at 2 or below.
  constexpr uint32_t kPrograms = 682;
  while (manyPrograms.vertices.count < kPrograms) find(manyPrograms.vertices.count);
  // Without this the program from the round before would be found among the recent ones, and the
  // long list wouldn't be searched at all.
  for (CHwProgram*& recent : manyPrograms.recent) recent = nullptr;
  find(kPrograms - 1);
}

// An application that changes a few pixels of its surface.
struct ApplicationSurface {
  static ApplicationSurface& Get() {
    static ApplicationSurface& surface = *new ApplicationSurface;
    return surface;
  }
  ApplicationSurface() {
    directDraw.dhpdev = Desktop<32>::Get().display.Pdev();
    own.Describe(DDSCAPS_OFFSCREENPLAIN | DDSCAPS_VIDEOMEMORY, 256, 256);
    Create(&directDraw, {&own.local});
    bench::Announce(&program, &own.local, &own.more);
    // Asks the driver to map the board's memory into the program. The address that comes back is
    // kept in `view`, since each lock has to name it.
    DD_MAPMEMORYDATA map = {&directDraw, TRUE, nullptr, 0, 0};
    DdMapMemory(&map);
    view = map.fpProcess;
  }
  static void LockAndUnlock() {
    ApplicationSurface& surface = Get();
    // No rectangle is given, so the whole surface is locked. The result starts as E_FAIL and has
    // to become DD_OK before the surface is unlocked.
    DD_LOCKDATA lock = {&surface.directDraw, &surface.own.local, FALSE, {}, nullptr, 0, nullptr, 0, surface.view};
    DdLock(&lock);
    if (lock.ddRVal != DD_OK) abort();
    DD_UNLOCKDATA unlock = {&surface.directDraw, &surface.own.local, 0, nullptr};
    DdUnlock(&unlock);
  }
  static void Services() {
    static uint8_t state[1024];
    static uint32_t flag;
    // Once for the lock and once for the unlock. The register write after the loop is done once
    // for the pair.
    for (int i = 0; i < 2; ++i) {
      PdevOf(Desktop<32>::Get().display.Pdev())->shared->exchange(&flag, 1);
      EngGetCurrentThreadId();
      EngSaveFloatingPointState(state, sizeof(state));
      EngRestoreFloatingPointState(state);
    }
    KernelStoreRegister(Desktop<32>::Get().board.Registers() + kMmioWindowSync, 1);
  }

  DD_DIRECTDRAW_GLOBAL directDraw = {};
  DD_DIRECTDRAW_LOCAL program = {&directDraw};
  OwnSurface own;
  ULONG view;
};

// Built at the first use, over Application's start in the ring. That shared start lets WordsOf
// count the words of the calls that have no `count` of their own.
bench::DrawCalls& Draws() {
  static auto& calls = *new bench::DrawCalls(PdevOf(Desktop<32>::Get().display.Pdev()), Application::Start());
  return calls;
}

// Ten more draws in a call.
template <bench::DrawCalls::Between what>
struct MoreDraws {
  // Do makes a call with all its draws and Services makes one with a single draw, which takes the
  // place of an engine part. What is left after subtracting are the further draws, without the
  // cost of the call around them.
  static void Do() { Draws().Draw(what); }
  static void Services() { Draws().Draw(what, 1); }
  // Words tells about the latest call, so its answer has to be read between the two and not after
  // both.
  static uint32_t Words() {
    Do();
    const uint32_t all = Draws().Words();
    Services();
    return all - Draws().Words();
  }
};

bench::ClientCalls& Client() {
  static auto& calls = *new bench::ClientCalls(*Desktop<32>::Get().driver, Desktop<32>::Get().display,
                                               PdevOf(Desktop<32>::Get().display.Pdev()), Application::Start());
  return calls;
}

// Ten more records in a call of an OpenGL program.
template <bench::ClientCalls::Packets what>
struct MoreRecords {
  // The same subtraction as in MoreDraws: a call with kRecords records less a call with one.
  static void Do() { Client().Execute(what, bench::ClientCalls::kRecords); }
  static void Services() { Client().Execute(what, 1); }
  static uint32_t Words() {
    Do();
    const uint32_t all = Client().Words();
    Services();
    return all - Client().Words();
  }
};

// One of a hundred windows that OpenGL programs draw in goes to and fro.
struct ClientWindows {
  // 55 is in the middle of the grid, at column 5 and row 5, which is x = 500 and y = 375. That is
  // where the private Move puts its window.
  static void Move() { Get().Move(&Get().followed[55]); }
  // The same movement of a window that no OpenGL program follows. It costs what the host needs to
  // move any window, and the rest is the driver's.
  static void Services() { Get().Move(&Get().other); }

 private:
  static ClientWindows& Get() {
    static ClientWindows& windows = *new ClientWindows;
    return windows;
  }
  ClientWindows() {
    for (LONG i = 0; i < 100; ++i) {
      // Ten by ten windows of 90 by 65 pixels with gaps between them. The last ends at (990, 740),
      // so the whole grid is on the desktop.
      const LONG x = i % 10 * 100, y = i / 10 * 75;
      ClientFollowWindow follow;
      // A deque doesn't move its elements when it grows at the end, so windows that the driver
      // already follows stay where they are.
      follow.window = reinterpret_cast<uint32_t>(followed.emplace_back(*desktop, RECTL{x, y, x + 90, y + 65}).Handle());
      uint32_t nothing = 0;
      host::Escape(*Desktop<32>::Get().driver, *desktop, kEscapeFollowWindow, sizeof follow, &follow, sizeof nothing,
                   &nothing);
    }
  }
  // Elements in braces are evaluated from left to right, so the right edge uses the x that has
  // just been changed. The window moves by one pixel and keeps its width of 90.
  void Move(host::Window* window) { window->Move({500 + (x ^= 1), 375, 590 + x, 440}); }

  SURFOBJ* desktop = Desktop<32>::Get().display.Surface();
  std::deque<host::Window> followed;
  host::Window other{*desktop, {}};  // of somebody else
  LONG x = 0;
};

// One more texture where many lie in both memories.
void AddTexture() {
  constexpr uint32_t kTextures = 7000;
  // A desktop of its own, with 64 MiB of second memory. The 7000 textures don't disturb the
  // desktop that the other benchmarks draw on.
  static CPdev* pdev = PdevOf(Desktop<32, 0, 64 << 20>::Get().display.Pdev());
  const auto create = [] { return CreateSurface(pdev, kColumnTexture, 32, 32); };
  const CDevLockGuard lock(pdev);
  static uint32_t count = 0;
  // The count is static, so the first call makes the 7000 that stay and later calls skip the loop.
  // A round then consists of the lock, one creation and one deletion, which brings the memory back
  // to the same state.
  for (; count < kTextures; ++count)
    if (!create()) abort();
  delete create();
}

// What a control panel does all day.
struct Panel {
  // Sends one request of a utility through DrvEscape. The buffers set the limits: 1540 words are a
  // header of 16 bytes and 6144 bytes of ramps, and 1536 words are the ramps alone. Three colours
  // of 1024 entries with 2 bytes each make 6144.
  static void Ask(uint32_t code, uint32_t inputBytes, uint32_t outputBytes) {
    static uint32_t request[1540], reply[1536];
    const uint32_t header[] = {code, inputBytes, outputBytes, 0x12345000};
    memcpy(request, header, sizeof header);
    // Changes every 64th word behind the header, so that the ramps differ from those of the last
    // round. A request of 16 bytes has just the header, and the loop doesn't run.
    for (uint32_t i = 4; i < inputBytes / 4; i += 64) request[i] += i;
    DrvEscape(Desktop<32>::Get().display.Surface(), kEscapeUtilityLarge, inputBytes, request, outputBytes, reply);
  }
  static void LoadRamps() { Ask(kSetFineRamps, 6160, 0); }
  static void ReadRamps() { Ask(kAskFineRamps, 16, 6144); }
};

// This and the similar functions below build their fixture at the first use, so a run pays for the
// one that its benchmark needs and the list pays for none.
bench::PanelCalls& Screens() {
  static auto& calls = *new bench::PanelCalls;
  return calls;
}

bench::MirroredFilm& Mirrored() {
  static auto& film = *new bench::MirroredFilm;
  return film;
}

bench::ScaledOutput& Scaled() {
  static auto& output = *new bench::ScaledOutput;
  return output;
}

bench::FilmCalls& Films() {
  static auto& calls = *new bench::FilmCalls;
  return calls;
}

// Ten more macroblocks in a picture.
template <bench::FilmCalls::Kind kind>
struct Macroblocks {
  // The picture has 20 macroblocks, and Services takes off one with 10, which leaves the other ten
  // without the cost of a picture. DecodeServices is there for the engine's share in those ten.
  static void Do() { Films().Decode(kind, 20); }
  static void Services() {
    Films().Decode(kind, 10);
    Films().DecodeServices(kind, 10, 10);
  }
};

bench::StreamFrames& Frames() {
  static auto& frames = *new bench::StreamFrames;
  return frames;
}
// A template, so that the table can hold a plain function pointer for each format.
template <uint32_t format>
void SendFrame() {
  Frames().Send(format);
}

struct Counts {
  // Goes out with the list, for whoever calls the program. main doesn't use it: the rounds that
  // are run come from the command line.
  uint32_t rounds = 1000;
  uint32_t memory = 0;  // times that a round may ask the engine for memory
  uint32_t words = 0;   // that a blit may write for the board; 0: not counted
  uint32_t (*count)() = nullptr;  // where that isn't a blit
};
struct Benchmark {
  const char* name;
  // Printed and not checked here. For the driver alone, that is, with the engine's part taken off.
  uint32_t limit;      // instructions
  void (*operation)();
  void (*engine)();    // what the engine's services take of it
  Counts counts = {};
};

// The names are what the command line is compared with, so they have to differ from each other,
// and a tab in one would break the list. Many limits are sums of a fixed part and a part for each
// item: 41 clipped rectangles may take 220 for a fill with one and 60 for each of the other 40,
// which is 2620.
const Benchmark kBenchmarks[] = {
    {"device lock, taken and released", 60, [] { CDevLockGuard guard(&adapter); }, [] { EngGetCurrentThreadId(); }},
    {"32 bytes, allocated and freed", 120, [] { DevFree(DevAlloc(32)); }, [] {}},
    {"packet of four registers", 15,
     [] { ring.Emit<kPktControl, kPktColour, kPktDestination, kPktDraw>(0x5C0, 1, 2, 3); }, [] {}},
    {"drawing call for the graphics engine", 400,
     [] {
       auto& desktop = Desktop<32>::Get();
       LeaveDesktop(BitBltByGraphicsEngine, desktop.display.Surface());
     },
     [] {
       // Does the same empty drawing directly with the engine's function, on the bitmap in
       // ordinary memory. Together with the lock's question and the register write this is what
       // the driver's version can't avoid.
       auto& desktop = Desktop<32>::Get();
       EngGetCurrentThreadId();
       LeaveDesktop(EngBitBlt, desktop.bitmap);
       KernelStoreRegister(desktop.board.Registers() + kMmioWindowSync, 1);
     }},
    {"fill of one rectangle", 220, Fill<SolidBrush>::Do, Fill<SolidBrush>::Services},
    {"fill of 41 clipped rectangles", 220 + 40 * 60, Fill<SolidBrush, 41>::Do, Fill<SolidBrush, 41>::Services},
    {"fill of a desktop that is shown turned", 450, Fill<SolidBrush, 0, 1>::Do, Fill<SolidBrush, 0, 1>::Services},
    {"fill with a monochrome brush", 330, Fill<MonoBrush>::Do, Fill<MonoBrush>::Services},
    {"fill with a colour brush", 330, Fill<ColourBrush>::Do, Fill<ColourBrush>::Services},
    {"path of 100 points", 400 + 100 * 12, Stroke::Do, Stroke::Services},
    {"copy inside the desktop", 350, CopyInside::Do, CopyInside::Services},
    {"an application's copy between surfaces", 1100, Application::Copy, Application::Services,
     {.memory = 1, .words = 29}},
    {"an application's flip", 800, Application::Flip, Application::FlipServices},
    {"an application's fill", 850, Application::Fill, Application::Services, {.memory = 1, .words = 22}},
    {"3D blit like the one before", 1200, Blit3d<1>::Do, Blit3d<1>::Services},
    {"3D blit between other surfaces of the same kind", 1200, Blit3d<2>::Do, Blit3d<2>::Services},
    {"3D blit from another film, YV12", 2500, Blit3d<2, Format::YV12>::Do, Blit3d<2, Format::YV12>::Services},
    {"3D blit from another film, NV12", 2200, Blit3d<2, Format::NV12>::Do, Blit3d<2, Format::NV12>::Services},
    {"3D state, another constant", 375, State3d::Constant, State3d::Rewind},
    {"3D state, other vertex streams", 395, State3d::Streams, State3d::Rewind},
    {"3D state, another texture", 530, State3d::Texture, State3d::Rewind},
    {"bitmap of 8000 pixels to the desktop", 1000 + 8000 * 5 / 4, Upload<BMF_32BPP>::Do, Upload<BMF_32BPP>::Services},
    {"bitmap of 8000 indexes to the desktop", 1000 + 8000 * 5, Upload<BMF_8BPP>::Do, Upload<BMF_8BPP>::Services},
    {"blend between surfaces", 700, Shades::Blend, Shades::Services},
    {"gradient", 600, Shades::Gradient, Shades::Services},
    {"surface locked and unlocked", 800, ApplicationSurface::LockAndUnlock, ApplicationSurface::Services,
     {.memory = 2}},
    {"20 render states as they were", 500 + 20 * 12, [] { Draws().SetStates(false); }, [] { Draws().Services(); },
     {.words = 14}},
    {"20 other render states", 500 + 20 * 30, [] { Draws().SetStates(true); }, [] { Draws().Services(); },
     {.words = 14}},
    {"clear of a part of a target", 1600, [] { Draws().Clear(false); }, [] { Draws().Services(); },
     {.words = 50,
      .count = [] { return Draws().Clear(false), Draws().Words(); }}},
    {"clear of a part of a target and its depths", 2400, [] { Draws().Clear(true); }, [] { Draws().Services(2); },
     {.words = 72,
      .count = [] { return Draws().Clear(true), Draws().Words(); }}},
    {"10 draws like the one before", 10 * 400, MoreDraws<bench::DrawCalls::kNothing>::Do,
     MoreDraws<bench::DrawCalls::kNothing>::Services,
     {.words = 10 * 3, .count = MoreDraws<bench::DrawCalls::kNothing>::Words}},
    {"10 draws, each from another start", 10 * 700, MoreDraws<bench::DrawCalls::kOtherStart>::Do,
     MoreDraws<bench::DrawCalls::kOtherStart>::Services,
     {.words = 10 * 24, .count = MoreDraws<bench::DrawCalls::kOtherStart>::Words}},
    {"10 draws with 99 indices", 10 * (450 + 99), MoreDraws<bench::DrawCalls::kIndices>::Do,
     MoreDraws<bench::DrawCalls::kIndices>::Services,
     {.words = 10 * (1 + 50), .count = MoreDraws<bench::DrawCalls::kIndices>::Words}},
    {"10 draws of 30 vertices from the program's memory", 10 * (900 + 30 * 8 * 5 / 4),
     MoreDraws<bench::DrawCalls::kOwnMemory>::Do,
     MoreDraws<bench::DrawCalls::kOwnMemory>::Services,
     {.words = 10 * (33 + 30 * 8), .count = MoreDraws<bench::DrawCalls::kOwnMemory>::Words}},
    {"10 draws, each with another texture", 10 * 1300, MoreDraws<bench::DrawCalls::kTexture>::Do,
     MoreDraws<bench::DrawCalls::kTexture>::Services,
     {.words = 10 * 20, .count = MoreDraws<bench::DrawCalls::kTexture>::Words}},
    {"10 draws, each with another world matrix", 10 * 1500, MoreDraws<bench::DrawCalls::kWorld>::Do,
     MoreDraws<bench::DrawCalls::kWorld>::Services,
     {.words = 10 * 45, .count = MoreDraws<bench::DrawCalls::kWorld>::Words}},
    {"10 draws, each after 20 constants", 10 * (900 + 20 * 10), MoreDraws<bench::DrawCalls::kConstants>::Do,
     MoreDraws<bench::DrawCalls::kConstants>::Services,
     {.words = 10 * (20 + 20 * 4), .count = MoreDraws<bench::DrawCalls::kConstants>::Words}},
    {"10 draws, each of another object", 10 * 3600, MoreDraws<bench::DrawCalls::kObject>::Do,
     MoreDraws<bench::DrawCalls::kObject>::Services},
    {"10 draws, each of an object with other materials", 10 * 4200, MoreDraws<bench::DrawCalls::kMaterial>::Do,
     MoreDraws<bench::DrawCalls::kMaterial>::Services},
    {"10 draws, lists and strips in turn", 10 * 700, MoreDraws<bench::DrawCalls::kStrip>::Do,
     MoreDraws<bench::DrawCalls::kStrip>::Services},
    {"10 draws, each with another cull mode", 10 * 2300, MoreDraws<bench::DrawCalls::kCulling>::Do,
     MoreDraws<bench::DrawCalls::kCulling>::Services},
    {"10 draws, each in another viewport", 10 * 2300, MoreDraws<bench::DrawCalls::kViewport>::Do,
     MoreDraws<bench::DrawCalls::kViewport>::Services},
    {"10 draws, each with another stage operation", 10 * 2500, MoreDraws<bench::DrawCalls::kOperation>::Do,
     MoreDraws<bench::DrawCalls::kOperation>::Services},
    {"10 draws, every other one with a second texture", 10 * 2500, MoreDraws<bench::DrawCalls::kSecondTexture>::Do,
     MoreDraws<bench::DrawCalls::kSecondTexture>::Services},
    {"10 state blocks of one state", 10 * 400, MoreDraws<bench::DrawCalls::kStateBlock>::Do,
     MoreDraws<bench::DrawCalls::kStateBlock>::Services},
    {"texture beside 7000 others, made and gone", 6000, AddTexture, [] { EngGetCurrentThreadId(); },
     {.rounds = 100, .memory = 5}},
    {"texture of 256 x 256 pixels to the board", 80'000, [] { Draws().FillTexture(); }, [] { Draws().FillServices(); },
     {.rounds = 100}},
    // All of these save the floating-point state, which counts as asking for memory.
    {"OpenGL call without packets", 600, [] { Client().Execute(bench::ClientCalls::kNone, 1); },
     [] { Client().ExecuteServices(bench::ClientCalls::kNone); },
     {.memory = 1, .words = 14,
      .count = [] { return Client().Execute(bench::ClientCalls::kNone, 1), Client().Words(); }}},
    {"10 runs of an OpenGL program's commands", 4000, MoreRecords<bench::ClientCalls::kBufferRanges>::Do,
     MoreRecords<bench::ClientCalls::kBufferRanges>::Services,
     {.memory = 1, .words = 10 * 10, .count = MoreRecords<bench::ClientCalls::kBufferRanges>::Words}},
    {"10 times 10 ranges of its vertices", 5500, MoreRecords<bench::ClientCalls::kRanges>::Do,
     MoreRecords<bench::ClientCalls::kRanges>::Services,
     {.memory = 1, .words = 10 * (15 + 2 * 10), .count = MoreRecords<bench::ClientCalls::kRanges>::Words}},
    {"10 times 4 vertices with the call", 9400, MoreRecords<bench::ClientCalls::kVertices>::Do,
     MoreRecords<bench::ClientCalls::kVertices>::Services,
     {.memory = 1, .words = 10 * (35 + 20), .count = MoreRecords<bench::ClientCalls::kVertices>::Words}},
    {"OpenGL frame in one rectangle", 1500, [] { Client().Present(1); }, [] { Client().Services(1); },
     {.memory = 1, .words = 30,
      .count = [] { return Client().Present(1), Client().Words(); }}},
    {"10 more rectangles", 10 * 600, [] { Client().Present(11); }, [] { Client().Present(1); },
     {.memory = 1, .words = 10 * 9,
      .count = [] { return Client().Present(11), Client().Words() - (Client().Present(1), Client().Words()); }}},
    {"OpenGL window moved beside 99 others", 15'000, ClientWindows::Move, ClientWindows::Services},
    {"OpenGL frame reported", 700, [] { Client().Swap(); }, [] { Client().Services(0); }, {.memory = 1}},
    {"frame of a scaled output", 3500, [] { Scaled().Frame(); }, [] { Scaled().FrameServices(); }},
    {"fill between two of them", 220 + 160, [] { Scaled().FillBetweenFrames(); }, [] { Scaled().FillServices(); }},
    {"mirrored frame of a film", 5500, [] { Mirrored().Frame(); }, [] { Mirrored().FrameServices(); }, {.memory = 1}},
    {"draw with a new pixel shader of 8 pairs", 60'000, [] { Draws().Shade(); }, [] { Draws().Services(); },
     {.rounds = 100, .memory = 10}},
    {"flip", 550, Flip::Do, Flip::Services},
    {"film over the desktop, nothing new", 450, Overlay::Update, Overlay::Lock},
    {"film over the desktop, moved", 800, Overlay::Move, Overlay::MoveServices},
    {"film over the desktop, next frame", 3500, Overlay::Flip, Overlay::FlipServices, {.memory = 1}},
    {"pointer moved on one head", 180, MovePointer<1>::Do, MovePointer<1>::Services},
    {"pointer moved on two heads", 250, MovePointer<2>::Do, MovePointer<2>::Services},
    {"text of 10 letters", 300 + 10 * 30, Text<10>::Do, Text<10>::Services},
    {"text of 80 letters", 300 + 80 * 30, Text<80>::Do, Text<80>::Services},
    {"smoothed text of 10 letters", 1650 + 10 * 45, Text<10, true>::Do, Text<10, true>::Services},
    {"smoothed text of 80 letters", 1650 + 80 * 45, Text<80, true>::Do, Text<80, true>::Services},
    {"10 macroblocks that nothing predicts", 10 * 200, Macroblocks<bench::FilmCalls::kIntra>::Do,
     Macroblocks<bench::FilmCalls::kIntra>::Services, {.memory = 1}},
    {"10 macroblocks predicted by one vector", 10 * 600, Macroblocks<bench::FilmCalls::kForward>::Do,
     Macroblocks<bench::FilmCalls::kForward>::Services, {.memory = 1}},
    {"10 macroblocks predicted by two vectors", 10 * 750, Macroblocks<bench::FilmCalls::kBoth>::Do,
     Macroblocks<bench::FilmCalls::kBoth>::Services, {.memory = 1}},
    {"picture of one predicted macroblock", 22'000 + 600, [] { Films().Decode(bench::FilmCalls::kForward, 1); },
     [] { Films().DecodeServices(bench::FilmCalls::kForward, 1, 12); }, {.memory = 1}},
    {"frame of a film's field", 12'000, [] { Films().Bob(); }, [] { Films().BobServices(); }, {.memory = 3}},
    {"frame of the video component", 4 * bench::StreamFrames::kPixels,
     SendFrame<kStreamX8R8G8B8>, [] { Frames().Services(); },
     {.rounds = 20, .memory = 1}},
    // But for what its way to the board costs without a conversion, too.
    {"the same, from 24 bits a pixel", 16 * bench::StreamFrames::kPixels,
     SendFrame<kStreamRgb24>, SendFrame<kStreamX8R8G8B8>,
     {.rounds = 20, .memory = 1}},
    {"the same, from 64 bits a pixel", 16 * bench::StreamFrames::kPixels,
     SendFrame<kStreamBgra64>, SendFrame<kStreamX8R8G8B8>,
     {.rounds = 20, .memory = 1}},
    {"one colour of the palette", 500,
     [] { DrvSetPalette(Desktop<8>::Get().display.Pdev(), &Colours(), 0, 17, 1); },
     [] {
       // One entry, beginning at 17, as in the call to DrvSetPalette.
       static VIDEO_CLUT request = {1, 17, {}};
       ULONG colour;
       EngGetCurrentThreadId();
       PALOBJ_cGetColors(&Colours(), 17, 1, &colour);
       Desktop<8>::Get().Ask(IOCTL_VIDEO_SET_COLOR_REGISTERS, &request, sizeof(request), 0);
     }},
    {"ramps of 1024 entries, loaded by a utility", 30'000, Panel::LoadRamps,
     [] {
       // Static, so the ramp is copied into the request once and later rounds count just the
       // sending. The 4 at the end is the most that Ask has room for.
       static const SetGammaRequest request = {GammaTarget(0), 0, 256, 0x1E01, Ramp()};
       EngGetCurrentThreadId();
       Desktop<32>::Get().Ask(kRequestSetGammaRamp, &request, sizeof(request), 4);
     }},
    {"the same, read back", 6000, Panel::ReadRamps, [] { EngGetCurrentThreadId(); }},
    {"change of the display, asked for by a utility", 600,
     [] { Screens().ReadChange(); }, [] { EngGetCurrentThreadId(); }},
    {"list of four screens", 10'000, [] { Screens().ListScreens(); }, [] { Screens().ListScreensServices(); }},
    {"gamma ramp of one output", 60'000,
     [] { DrvIcmSetDeviceGammaRamp(Desktop<32>::Get().display.Pdev(), 1, const_cast<GammaRamp256*>(&Ramp())); },
     [] {
       static const SetGammaRequest request = {GammaTarget(0), 0, 256, 0x1401, Ramp()};
       EngGetCurrentThreadId();
       Desktop<32>::Get().Ask(kRequestSetGammaRamp, &request, sizeof(request), 4);
     }},
    {"fixed sequences of 4 instructions", 150 + 4 * 15, [] { EmitFixed(); }, [] {}},
    {"fixed sequences of 61 instructions", 150 + 61 * 15,
     [] { EmitFixed<kPropClipPlanes, kPropPointSize, kPropDepthOffset, kPropPositionTest, kPropDepthBytes>(); }, [] {}},
    {"redirected texture coordinates, 6 instructions", 150 + 6 * 15, [] { EmitRedirected<0>(); }, [] {}},
    {"redirected texture coordinates, 22 instructions", 150 + 22 * 15, [] { EmitRedirected<0x3F>(); }, [] {}},
    {"engine program in memory", 30,
     [] {
       // The same program is loaded in each round, so from the second one on it is already where
       // the engine runs it. This is the counterpart to LoadProgram, where it never is.
       static CProgramLibrary* library = PdevOf(Desktop<32>::Get().display.Pdev())->adapter->programLibrary;
       static CHwProgram* program = library->ProgramForKind(kProgram3dMode, 0);
       library->LoadEngineProgram(program, kProgramEntry);
     },
     [] {}},
    {"engine program of 10 instructions into memory", 250 + 6 * 10, LoadProgram<10>, [] {}},
    {"engine program of 128 instructions into memory", 250 + 6 * 128, LoadProgram<128>, [] {}},
    {"composed program like the last one", 200, [] { kUnlit.Find(&unlit); }, [] {}},
    {"composed program like the last one, eight lights", 200, [] { kEightLights.Find(&eightLights); }, [] {}},
    {"composed program at the end of a full list", 12'000, FindLastOfMany, [] {}},
    {"composing a program for one texture", 2000, [] { Compose(kUnlit); }, GiveMemory<14>, {.memory = 3}},
    {"composing a program for eight lights", 7000, [] { Compose(kEightLights); }, GiveMemory<172>, {.memory = 3}},
    {"vertex shader of 128 slots", 400'000,
     [] {
       // The shaders are made in the first call and then taken in turn. With 100 rounds each of
       // the ten is compiled ten times, so one unusual shader doesn't decide the result.
       static const auto shaders = bench::RandomShaders(10, 128);
       static uint32_t next = 0;
       Compile(shaders[next++ % shaders.size()], ShaderTokenBufferCreate);
     },
     [] {}, {.rounds = 100, .memory = 30}},
    {"vertex shader without dead work", 400'000,
     [] {
       static const auto shaders = bench::ShadersWithoutDeadWork(10);
       static uint32_t next = 0;
       Compile(shaders[next++ % shaders.size()], ShaderTokenBufferCreate);
     },
     [] {}, {.rounds = 100, .memory = 30}},
    {"slowest vertex shader of 128 slots", 5'000'000,
     [] {
       static const auto shader = bench::SlowestShader();
       Compile(shader, ShaderTokenBufferCreate);
     },
     [] {}, {.rounds = 10, .memory = 30}},
    {"vertex shader of 32767 slots", 300'000'000,
     [] {
       // A shader of this length goes in through the other creating function,
       // ShaderTokenBufferCreate8.
       static const auto shaders = bench::RandomShaders(1, 32767);
       Compile(shaders[0], ShaderTokenBufferCreate8);
     },
     [] {}, {.rounds = 1, .memory = 40}},
};

}  // namespace

int main(int argc, char** argv) {
  for (const Benchmark& benchmark : kBenchmarks) {
    const Counts& counts = benchmark.counts;
    // Anything less than the three arguments gives the list, which is made from the table alone
    // without running an operation.
    if (argc < 4) {
      printf("%s\t%u\t%u\n", benchmark.name, benchmark.limit, counts.rounds);
      continue;
    }
    if (strcmp(argv[1], benchmark.name)) continue;

    // Comes before the first operation, since the driver's small allocations need this heap. The
    // list gets along without it.
    if (!SmallBlockHeapCreate()) return 1;
    // Builds the fixtures, which are made at the first use, and fills what the driver keeps for
    // later. Both would otherwise be held against the words and the requests for memory that are
    // checked below.
    benchmark.operation();
    // A benchmark without a limit isn't counted. One with its own `count` uses that, and the rest
    // go through WordsOf, which is right just for operations that begin at Application's start in
    // the ring. Counting runs the operation again, so it is done before the rounds.
    const uint32_t words = !counts.words  ? 0
                           : counts.count ? counts.count()
                                          : Application::WordsOf(benchmark.operation);
    if (words > counts.words) {
      fprintf(stderr, "%s: wrote %u words\n", benchmark.name, words);
      return 1;
    }
    host::RefuseAllocation(0);
    // The number goes down to 0, so an argument of 0 runs nothing here. This allows a run of the
    // setup alone.
    for (int i = atoi(argv[2]); i; --i) benchmark.operation();
    // Read between the two loops, so that requests in the engine's part, such as those of
    // GiveMemory, aren't charged to the driver.
    const uint32_t asked = host::AllocationsAsked();
    for (int i = atoi(argv[3]); i; --i) benchmark.engine();
    // The allowance is for all rounds together: 100 rounds with 5 each may ask 500 times, however
    // they are spread. Where `memory` is 0, a single request is too many.
    if (asked > atoi(argv[2]) * counts.memory) {
      fprintf(stderr, "%s: asked the engine for memory or events %u times\n", benchmark.name, asked);
      return 1;
    }
  }
}
