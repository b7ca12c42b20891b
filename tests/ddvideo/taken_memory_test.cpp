// Applications hand memory of their own to the driver, and another of their threads takes it away in the middle of a
// call.
#include <atomic>
#include <thread>

#include "host/engine/direct_draw.h"
#include "host/engine/direct_draw_device.h"
#include "tests/session/session.h"

namespace {

constexpr uint32_t kSide = 64, kBytes = kSide * kSide * 4, kPage = 4096;
constexpr RECTL kAll = {0, 0, kSide, kSide};

// Closes pages of one block after the other and opens them again.
class Taker {
 public:
  explicit Taker(host::Process& process)
      : thread_([this, &process] {
          for (uint32_t i = 0; !isDone_; ++i) {
            uint8_t* block = wanted_;
            if (block) {
              // Walks over four pages, which is a whole 64 by 64 image: 64 * 64 * 4 = 16384 bytes.
              // A shorter block would have foreign pages closed.
              process.Protect(block + i % 4 * kPage, 1, host::Access::None);
              std::this_thread::yield();
              process.Protect(block + i % 4 * kPage, 1, host::Access::ReadWrite);
            }
            // Set only after the page is open again. Take() waits for this value, so once it
            // returns, the thread is done with the block before.
            taken_ = block;
          }
        }) {}
  ~Taker() {
    // Has to be set before the join, as the loop ends on nothing else. The pass under way still
    // opens its page.
    isDone_ = true;
    thread_.join();
  }
  // Null: none.
  void Take(void* block) {
    wanted_ = static_cast<uint8_t*>(block);
    while (taken_ != wanted_) std::this_thread::yield();
  }

 private:
  std::atomic<uint8_t*> wanted_ = nullptr, taken_ = nullptr;
  std::atomic<bool> isDone_ = false;
  // Declared last, so that the atomics have their values before the thread reads them.
  std::thread thread_;
};

void TakeMemory(bool hasNoWindows) {
  host::BoardProfile profile = host::PlainProfile();
  profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
  Session session(profile);
  session.miniport.SetOption("System.MmDebugFlags", hasNoWindows);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(1024, 768, 32)));
  host::Display& display = *session.heads[0];
  ASSERT_TRUE(display.EnableSurface() && display.EnableDirectDraw());
  {
    host::Process process;
    host::DirectDraw directDraw(display, process);
    const host::SurfaceWish wish = {.width = kSide, .height = kSide};
    const auto before = directDraw.Create(wish), target = directDraw.Create(wish), after = directDraw.Create(wish);
    const auto source =
        directDraw.Create({.width = kSide, .height = kSide, .caps = DDSCAPS_SYSTEMMEMORY | DDSCAPS_OFFSCREENPLAIN});
    const auto distant =
        directDraw.Create({.width = kSide, .height = kSide, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_NONLOCALVIDMEM});
    ASSERT_TRUE(before && target && after && source && distant);
    const std::vector<uint32_t> image(kSide * kSide, 0x345678), ground(kSide * kSide, 7);
    ASSERT_TRUE(source->Write(image));
    for (const auto& surface : {before, after}) ASSERT_TRUE(surface->Write(ground));
    host::InProcess context(process);
    host::DirectDrawDevice& device = *display.DrawDevice();
    uint32_t drawn = 0;
    {
      Taker taker(process);
      taker.Take(reinterpret_cast<void*>(source->Local()->lpGbl->fpVidMem));
      for (uint32_t i = 0; i < 300; ++i) {
        // Puts the ground back now and then, as an image left by an earlier blit would pass for
        // one that was never drawn.
        if (i % 50 == 0) {
          ASSERT_TRUE(target->Write(ground));
        }
        DD_BLTDATA blit = {};
        blit.lpDDDestSurface = target->Local();
        blit.lpDDSrcSurface = source->Local();
        blit.rDest = blit.rSrc = kAll;
        blit.dwFlags = DDBLT_ROP;
        // What is called drawn is all there.
        if (device.Ask(blit) == DDHAL_DRIVER_HANDLED && blit.ddRVal == DD_OK && drawn++ % 10 == 0) {
          // The count only goes up for blits that succeeded, so this looks at the first, the
          // eleventh and so on. Refused or failed blits are accepted.
          EXPECT_EQ(target->Read(), image);
        }
      }
      // The driver's copies for locks are the application's, too. Images in local memory only have one when the
      // aperture is full.
      host::DrawSurface& locked = hasNoWindows ? *target : *distant;
      for (uint32_t i = 1; i <= 100; ++i) {
        host::DrawSurface::Pixels pixels;
        // This thread fills the pixels itself and would fault on a closed page. Pages may vanish
        // again only for the unlock.
        taker.Take(nullptr);
        ASSERT_EQ(locked.Lock(pixels), DD_OK);
        std::fill_n(reinterpret_cast<uint32_t*>(pixels.data), kSide * kSide, i);
        taker.Take(pixels.data);
        locked.Unlock();
      }
    }
    // The taker is gone and all pages are open, so from here on each call has to succeed and to
    // give exact pixels.
    EXPECT_TRUE(source->Write(image) && distant->Write(image));
    EXPECT_EQ(distant->Read(), image);
    EXPECT_EQ(target->Blt(kAll, *source, kAll), DD_OK);
    EXPECT_EQ(target->Read(), image);
    for (const auto& surface : {before, after}) EXPECT_EQ(surface->Read(), ground);
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace

TEST(TakenMemory, CostsNothingButItsPixels) {
  for (const bool hasNoWindows : {false, true}) {
    SCOPED_TRACE(hasNoWindows);
    TakeMemory(hasNoWindows);
  }
}
