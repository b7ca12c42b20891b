// Programs draw by contexts on their surfaces.
#include <array>
#include <cstring>
#include <future>
#include <optional>
#include <random>
#include <thread>

#include "driver/core/entries.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/draw2d/damage_notifier.h"
#include "host/engine/direct3d.h"
#include "host/engine/windows.h"
#include "platform/client.h"
#include "tests/d3d/one_program.h"
#include "tests/random.h"

namespace {

using Contexts = OneProgram;

// For tests that need a context but not the desktop.
constexpr DWORD kTarget = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | DDSCAPS_VIDEOMEMORY;

// The right and lower ends of a part don't belong to it: columns 10 to 29 and rows 5 to 19 become
// red, and pixel 30, 20 keeps its old colour.
TEST_F(Contexts, ClearPartsOfASurface) {
  Start();
  host::Process process;
  {
    host::DirectDraw application(Display(), process);
    const auto target = application.Create({.width = 64, .height = 48, .caps = kTarget});
    ASSERT_TRUE(target);
    target->Fill({0, 0, 64, 48}, 0x123456);
    host::D3dContext context(application, *target);
    ASSERT_TRUE(context.IsOpen());
    const RECTL part = {10, 5, 30, 20};
    EXPECT_EQ(
        context.Send(host::D3dCommands().Scene(true).Clear(D3DCLEAR_TARGET, 0xFFFF0000, 1, 0, {&part, 1}).Scene(false)),
        DD_OK);
    const std::vector<uint32_t> pixels = target->Read();
    for (LONG y = 0; y < 48; ++y)
      for (LONG x = 0; x < 64; ++x) {
        const bool isIn = x >= part.left && x < part.right && y >= part.top && y < part.bottom;
        // The top byte is left out, since the fill gives 0 there and the clear 0xFF.
        ASSERT_EQ(pixels[y * 64 + x] & 0xFFFFFF, isIn ? 0xFF0000u : 0x123456u) << x << ' ' << y;
      }
  }
}

// The engine has four units, and can't read textures that lie in the program's own memory.
TEST_F(Contexts, SayWhichTexturesCanBeDrawn) {
  Start();
  host::Process process;
  host::DirectDraw application(Display(), process);
  const auto target = application.Create({.width = 64, .height = 48, .caps = kTarget});
  const auto local = application.Create({.width = 8, .height = 8, .caps = DDSCAPS_TEXTURE | DDSCAPS_LOCALVIDMEM}),
             system = application.Create({.width = 8, .height = 8, .caps = DDSCAPS_TEXTURE | DDSCAPS_SYSTEMMEMORY});
  ASSERT_TRUE(target && local && system);
  host::D3dContext context(application, *target);
  // The limit is on textures, not on stages: eight stages with four textures between them pass,
  // while five textures in use don't. What is bound to a disabled stage doesn't count, as in the
  // cases with more letters than stages.
  struct Case {
    const char* textures;  // of each stage: local, in the system's memory, or none
    uint32_t stages;
    DWORD argument;
    HRESULT answer;
  } const cases[] = {{"l", 1, D3DTA_TEXTURE, DD_OK},
                     {"s", 1, D3DTA_TEXTURE, D3DERR_WRONGTEXTUREFORMAT},
                     {"ls", 2, D3DTA_TEXTURE, D3DERR_WRONGTEXTUREFORMAT},
                     {"ls", 1, D3DTA_TEXTURE, DD_OK},
                     {"-s", 2, D3DTA_DIFFUSE, D3DERR_WRONGTEXTUREFORMAT},
                     {"-s", 2, D3DTA_TEXTURE, DD_OK},  // stages end where their texture is missing
                     {"llll", 4, D3DTA_TEXTURE, DD_OK},
                     {"lllll", 4, D3DTA_TEXTURE, DD_OK},
                     {"lllll", 5, D3DTA_TEXTURE, D3DERR_UNSUPPORTEDCOLOROPERATION},
                     {"llllllll", 8, D3DTA_TEXTURE, D3DERR_UNSUPPORTEDCOLOROPERATION},
                     {"l-l-l-l-", 8, D3DTA_DIFFUSE, DD_OK}};
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << test.textures << ", " << test.stages);
    host::D3dCommands commands;
    // All eight stages are set in every case, because the context is the same throughout and would
    // keep textures of the case before. Stages behind the end of the string get none.
    for (uint32_t i = 0; i < 8; ++i) {
      const char kind = i < strlen(test.textures) ? test.textures[i] : '-';
      const host::DrawSurface* texture = kind == 'l' ? local.get() : kind == 's' ? system.get() : nullptr;
      commands.Stage(i, D3DTSS_TEXTUREMAP, texture ? texture->Local()->lpSurfMore->dwSurfaceHandle : 0)
          .Stage(i, D3DTSS_COLOROP, i < test.stages ? D3DTOP_MODULATE : D3DTOP_DISABLE)
          .Stage(i, D3DTSS_COLORARG1, test.argument);
    }
    // Setting such states succeeds in any case. Only Validate says whether they can be drawn.
    EXPECT_EQ(context.Send(commands), DD_OK);
    DWORD passes = 0;
    EXPECT_EQ(context.Validate(passes), test.answer);
    // One pass is told even when the answer is a refusal. The count starts as 0, so it must have
    // been written.
    EXPECT_EQ(passes, 1u);
  }
}

// Each knows the desktop by a handle of its own, and one may end while the other goes on.
TEST_F(Contexts, OfTwoProgramsShareTheDesktop) {
  Start();
  struct Program {
    explicit Program(host::Display& display)
        : application(display, process),
          screen(application.Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE})),
          context(application, *screen) {}
    HRESULT Clear(const RECTL& part, DWORD colour) {
      return context.Send(
          host::D3dCommands().Viewport(0, 0, 200, 120).Clear(D3DCLEAR_TARGET, colour, 1, 0, {&part, 1}));
    }

    // The order matters: each member is made from those above it, and they go in reverse, so the
    // context ends before its surface and the surface before its application.
    host::Process process;
    host::DirectDraw application;
    std::shared_ptr<host::DrawSurface> screen;
    host::D3dContext context;
  };
  std::optional<Program> first(Display()), second(Display());
  ASSERT_TRUE(first->context.IsOpen() && second->context.IsOpen());
  EXPECT_EQ(first->Clear({0, 0, 100, 120}, 0xFF0000), DD_OK);
  EXPECT_EQ(second->Clear({100, 0, 200, 120}, 0x00FF00), DD_OK);
  EXPECT_EQ(first->Clear({0, 0, 50, 120}, 0x0000FF), DD_OK);
  // Looks at one point in each strip. The clears overlap so that all three differ: the first
  // program's second clear reaches x = 50 and leaves 70 red, while 150 is the other program's
  // green.
  const auto look = [&] {
    const host::Picture picture = session->board.Look(0);
    return std::array{host::NarrowColour(picture.At(10, 60)), host::NarrowColour(picture.At(70, 60)),
                      host::NarrowColour(picture.At(150, 60))};
  };
  EXPECT_EQ(look(), (std::array<uint32_t, 3>{0x0000FF, 0xFF0000, 0x00FF00}));
  first.reset();
  // Starts at 60, so the point at 10 keeps what the ended program drew and the other two change.
  EXPECT_EQ(second->Clear({60, 0, 200, 120}, 0x123456), DD_OK);
  EXPECT_EQ(look(), (std::array<uint32_t, 3>{0x0000FF, 0x123456, 0x123456}));
}

// What a program draws on the desktop changes each window there, also those at its right and lower ends.
TEST_F(Contexts, TellWhoeverWatchesWindows) {
  Start();
  host::Process process;
  host::InProcess in(process);
  host::DirectDraw application(Display(), process);
  const auto screen = application.Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE});
  ASSERT_TRUE(screen);
  host::D3dContext context(application, *screen);
  host::Window window(*Display().Surface(), {0, 0, 9, 9});
  DamageReply reply = {};
  DamageNotifierSetup(session->Pdev(), Display().Surface(), {TRUE, window.Handle(), nullptr, process.CreateEvent()},
                      &reply);
  ASSERT_TRUE(reply.success);
  // The window now ends exactly where the viewport does, at 200, 120. A bound that is one too
  // small there would lose part of the damage.
  window.Move({140, 90, 200, 120});
  host::D3dCommands clear, draw;
  clear.Viewport(0, 0, 200, 120).Clear(D3DCLEAR_TARGET, 0x123456);
  // This triangle stays within the first 20 pixels, far from the window. Damage is expected all
  // the same, as it isn't worked out from the places of the corners.
  const float corners[3][4] = {{0, 0, 0.5f, 1}, {20, 0, 0.5f, 1}, {0, 20, 0.5f, 1}};
  draw.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZRHW})
      .Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])})
      .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
  for (const host::D3dCommands* commands : {&clear, &draw}) {
    EXPECT_EQ(context.Send(*commands, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
    const auto damage = session->Ask(kAskDamage, {reinterpret_cast<uint32_t>(reply.notifier)});
    // One rectangle, counted from the window's own corner: 200 - 140 = 60 wide and 120 - 90 = 30
    // high. Both command lists must lead to the same answer.
    EXPECT_EQ((std::array{damage[0], damage[1], damage[2], damage[3], damage[4]}), (std::array{1u, 0u, 0u, 60u, 30u}));
  }
}

// What the screen still shows can't be drawn on yet.
TEST_F(Contexts, WaitForTheirFlips) {
  Start();
  host::Process process;
  host::DirectDraw application(Display(), process);
  const auto screen = application.Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE, .backBuffers = 1});
  ASSERT_TRUE(screen);
  host::D3dContext context(application, screen->Back());
  const auto clear = [&](DWORD colour) {
    // Set again before every clear, since a flip exchanges the memory behind the surfaces.
    context.SetTarget(screen->Back(), nullptr);
    return context.Send(host::D3dCommands().Viewport(0, 0, 200, 120).Clear(D3DCLEAR_TARGET, colour), {}, false);
  };
  const auto shown = [&] { return host::NarrowColour(session->board.Look(0).At(150, 60)); };
  session->board.Blank(0);
  ASSERT_EQ(clear(0x112233), DD_OK);
  ASSERT_EQ(screen->Flip(), DD_OK);
  session->board.Run();
  // The flip waits for the next blank, so what is now the back buffer is still on the screen. The
  // clear must be refused rather than show in the picture.
  EXPECT_EQ(clear(0x445566), DDERR_WASSTILLDRAWING);
  session->board.Blank(0);
  EXPECT_EQ(shown(), 0x112233u);
  // After the blank the old buffer is free. The clear goes there, and the screen keeps the first
  // colour because nobody has flipped again.
  EXPECT_EQ(clear(0x445566), DD_OK);
  EXPECT_EQ(shown(), 0x112233u);
}

// Surfaces that aren't for Direct3D do without it.
TEST_F(Contexts, MayBeSwitchedOff) {
  DirectXVersion = 0;  // nobody will tell it
  Start(host::PlainProfile(), 32, {{"3D.D3DEnable", 0}});
  host::Process process;
  host::DirectDraw application(Display(), process);
  const auto surface = application.Create({.width = 16, .height = 16});
  ASSERT_TRUE(surface);
  EXPECT_EQ(surface->Fill({0, 0, 16, 16}, 0x123456), DD_OK);
  EXPECT_EQ(surface->Read()[100] & 0xFFFFFF, 0x123456u);
}

// The driver may start again in the same memory. Then nothing is left of the first context, which found none.
TEST_F(Contexts, ComeBackAfterAStartWithoutMemory) {
  // The start without memory has to come first, as the second is there to show that nothing of it
  // is left.
  for (const bool hasMemory : {false, true}) {
    Start();
    host::Process process;
    std::optional<host::DirectDraw> application(std::in_place, Display(), process);
    auto target = application->Create({.width = 16, .height = 16, .caps = kTarget});
    ASSERT_TRUE(target);
    std::vector<void*> blocks;  // of the size that the list of contexts has first
    if (!hasMemory) {
      // With new memory refused, the loop takes blocks until none of this size can be had. Giving
      // one back lets the context itself be allocated, and the list after it fails. At least one
      // block must have been got, or there is no last one to free.
      host::RefuseAllocation(1, ~0u);
      while (void* block = DevAlloc(64)) blocks.push_back(block);
      DevFree(blocks.back());  // for the context itself
      blocks.pop_back();
    }
    // The context lives only for this line, so it has ended before memory is given out again.
    EXPECT_EQ(host::D3dContext(*application, *target).IsOpen(), hasMemory);
    host::RefuseAllocation(0);
    for (void* block : blocks) DevFree(block);
    // These would otherwise live until the end of the round, after the session they belong to. So
    // the surface goes first, then the application, and the session last, which lets the next
    // Start begin afresh.
    target.reset();
    application.reset();
    TearDown();
    session.reset();
  }
}

// Here the other thread has found the context, but not got the board yet.
TEST_F(Contexts, MayEndWhileOthersWaitForTheirBoard) {
  Start();
  host::Process process;
  host::InProcess in(process);
  host::DirectDraw application(Display(), process);
  const auto target = application.Create({.width = 16, .height = 16, .caps = kTarget});
  ASSERT_TRUE(target);
  std::optional<host::D3dContext> context(std::in_place, application, *target);
  ASSERT_TRUE(context->IsOpen());
  // The handle is copied while the context still exists. E_FAIL would show that no answer was
  // written.
  D3DNTHAL_VALIDATETEXTURESTAGESTATEDATA question = {context->Handle(), 0, 0, 0, E_FAIL};
  // Declared outside the block because the future of std::async waits for its thread when it is
  // destroyed. Inside, on an early way out, it could wait for a thread that needs the lock held
  // here.
  std::future<DWORD> answer;
  {
    const CDevLockGuard lock(session->Pdev());
    answer = std::async(std::launch::async, [&] { return D3dValidateTextureStageState(&question); });
    // Only a pause that lets the other thread get as far as the lock. Its answer isn't expected
    // yet.
    answer.wait_for(std::chrono::milliseconds(50));
    context.reset();
  }
  // Must come after the lock is released, or both threads would wait for each other.
  answer.get();
  EXPECT_EQ(question.ddrval, HRESULT(D3DHAL_CONTEXT_BAD));
}

// Programs on several threads name contexts that others are ending.
TEST_F(Contexts, MayEndWhileOthersNameThem) {
  Start();
  // Each thread is a program of its own that opens and ends 60 contexts, one at a time. In between
  // it asks about handles that may belong to the other threads.
  const auto run = [&](uint32_t seed) {
    std::mt19937 random(seed);
    host::Process process;
    host::InProcess in(process);
    host::DirectDraw application(Display(), process);
    const auto target = application.Create({.width = 16, .height = 16, .caps = kTarget});
    ASSERT_TRUE(target);
    for (uint32_t i = 0; i < 60; ++i) {
      host::D3dContext context(application, *target);
      ASSERT_TRUE(context.IsOpen());
      EXPECT_EQ(context.Send(host::D3dCommands().Viewport(0, 0, 16, 16).Clear(D3DCLEAR_TARGET, 0xFF000000 | i)), DD_OK);
      for (uint32_t k = 0; k < 4; ++k) {
        // Three threads have at most three contexts open at once, so guesses from 1 to 8 can meet
        // open handles as well as some that name nothing. Both answers are right, but E_FAIL would
        // mean that none was given.
        D3DNTHAL_VALIDATETEXTURESTAGESTATEDATA question = {1 + random() % 8, 0, 0, 0, E_FAIL};
        D3dValidateTextureStageState(&question);
        EXPECT_TRUE(question.ddrval == DD_OK || question.ddrval == D3DHAL_CONTEXT_BAD);
      }
      const std::vector<uint32_t> pixels = target->Read();
      // The colour is the round's number, so a clear that was lost or went to another program's
      // target shows.
      EXPECT_EQ(pixels[0] & 0xFFFFFF, i);
    }
  };
  const uint32_t seed = Given("SEED");
  // Different seeds make the threads guess differently. They use run and the session by reference,
  // so all must be joined before the test returns.
  std::thread others[] = {std::thread(run, 1 + seed), std::thread(run, 2 + seed), std::thread(run, 3 + seed)};
  for (std::thread& other : others) other.join();
}

}  // namespace
