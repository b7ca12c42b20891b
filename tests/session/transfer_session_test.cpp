// Whole sessions of transfers between surfaces, compared at their end with plain arrays. Nobody looks before, since a
// look lets a late board catch up.
#include <algorithm>
#include <cstring>
#include <random>

#include "tests/random.h"
#include "tests/session/surfaces.h"

namespace {

class SurfaceUser {
 public:
  SurfaceUser(SurfaceSession& board, uint32_t seed) : board_(board), random_(seed) {
    for (uint32_t i = 0; i < 6; ++i) Add();
  }

  void Work(uint32_t calls) {
    for (uint32_t i = 0; i < calls && !testing::Test::HasFailure(); ++i) {
      // Surfaces go while the board still works on them, and others take their memory.
      if (i % 8 == 7) {
        images_.erase(images_.begin() + Below(images_.size()));
        Add();
      }
      Call();
    }
  }

  void ExpectAllShow() {
    board_.session.board.Run();
    for (Image& image : images_) Read(image);
  }

 private:
  struct Image {
    LONG Width() const { return static_cast<LONG>(surface->width); }
    LONG Height() const { return static_cast<LONG>(surface->height); }

    std::unique_ptr<CSurface> surface;
    std::vector<uint32_t> pixels;
  };

  uint32_t Below(uint32_t limit) { return random_() % limit; }
  RECTL AnyRect(const Image& image) {
    const LONG x = Below(image.Width()), y = Below(image.Height());
    return {x, y, x + 1 + LONG(Below(image.Width() - x)), y + 1 + LONG(Below(image.Height() - y))};
  }

  void Add() {
    constexpr uint32_t kPlacements[] = {kSurfaceLocal, kSurfaceLocal, kSurfaceLocal, kSurfaceNonLocal | kSurfaceSystem,
                                       kSurfaceSystem};
    const uint32_t width = 8 + Below(120), height = 8 + Below(80);
    Image image = {board_.Create(Format::A8R8G8B8, width, height, kPlacements[Below(5)]),
                   std::vector<uint32_t>(width * height)};
    ASSERT_TRUE(image.surface);
    // Nobody knows what the memory held.
    const RECTL whole = {0, 0, image.Width(), image.Height()};
    switch (Below(3)) {
      case 0: Write(image, kLockWrite, whole); break;
      case 1: Upload(image); break;
      default: Fill(image, whole);
    }
    images_.push_back(std::move(image));
  }

  void Call() {
    Image &to = images_[Below(images_.size())], &from = images_[Below(images_.size())];
    switch (Below(12)) {
      case 0: return Write(to, kLockReadWrite, AnyRect(to));
      case 1: return Upload(to);
      case 2: return Read(to);
      case 3:
      case 4:
      case 5:
      case 6: return Fill(to, AnyRect(to));
      default: return Copy(to, from);
    }
  }

  void Fill(Image& image, const RECTL& rectangle) {
    SurfaceFillRequest fill;
    fill.rectangle = rectangle;
    fill.value = random_();
    fill.flags = Below(2) * SurfaceFillRequest::NoFence;
    ASSERT_TRUE(SurfaceFill(image.surface.get(), &fill));
    for (LONG y = rectangle.top; y < rectangle.bottom; ++y)
      std::fill_n(&image.pixels[y * image.Width() + rectangle.left], rectangle.right - rectangle.left, fill.value);
  }

  void Copy(Image& to, Image& from) {
    constexpr uint32_t kFlags[] = {0, SurfaceCopyRequest::NoFence, SurfaceCopyRequest::DirectRegisters};
    const RECTL target = AnyRect(to), source = AnyRect(from);
    const LONG width = std::min(target.right - target.left, source.right - source.left);
    const LONG height = std::min(target.bottom - target.top, source.bottom - source.top);
    SurfaceCopyRequest copy;
    copy.source = {source.left, source.top, source.left + width, source.top + height};
    copy.destination = {target.left, target.top, target.left + width, target.top + height};
    copy.flags = kFlags[Below(&to == &from ? 2 : 3)];
    ASSERT_TRUE((Below(4) ? SurfaceCopy : SurfaceCpuCopy)(to.surface.get(), from.surface.get(), &copy));
    const std::vector<uint32_t> before = from.pixels;
    for (LONG y = 0; y < height; ++y)
      std::copy_n(&before[(source.top + y) * from.Width() + source.left], width,
                  &to.pixels[(target.top + y) * to.Width() + target.left]);
  }

  void Write(Image& image, uint32_t mode, const RECTL& rectangle) {
    uint8_t* address = SurfaceLock(image.surface.get(), mode, nullptr);
    ASSERT_TRUE(address);
    const uint32_t pitch = SurfaceGetPitch(image.surface.get());
    for (LONG y = rectangle.top; y < rectangle.bottom; ++y)
      for (LONG x = rectangle.left; x < rectangle.right; ++x)
        reinterpret_cast<uint32_t*>(address + y * pitch)[x] = image.pixels[y * image.Width() + x] = random_();
    SurfaceUnlock(image.surface.get());
  }

  void Upload(Image& image) {
    for (uint32_t& pixel : image.pixels) pixel = random_();
    ASSERT_TRUE(SurfaceUpload(image.surface.get(), WholeUpload(image.pixels.data(), 4 * image.Width())));
  }

  void Read(Image& image) {
    std::vector<uint32_t> found(image.pixels.size());
    ASSERT_TRUE(SurfaceUpload(image.surface.get(), WholeUpload(found.data(), 4 * image.Width(), 1)));
    const auto at = std::ranges::mismatch(found, image.pixels).in1 - found.begin();
    EXPECT_EQ(at, static_cast<ptrdiff_t>(found.size()))
        << "of " << image.Width() << " x " << image.Height() << " in memory "
        << static_cast<uint32_t>(image.surface->placedKind);
  }

  SurfaceSession& board_;
  std::mt19937 random_;
  std::vector<Image> images_;
};

}  // namespace

TEST(TransferSessions, GiveThePixelsOfPlainArrays) {
  struct Case { const char* name; host::BoardProfile profile; };
  for (const Case& test : {Case{"revision 0", host::PlainProfile()}, Case{"revision 4", host::PlainProfile(1, 0x0401)},
                           Case{"small local rings", host::LocalRingsProfile()},
                           Case{"engine pages", host::EnginePagesProfile()}}) {
    SCOPED_TRACE(test.name);
    SurfaceSession board(test.profile);
    host::Process process;  // what it has of the driver goes with it
    host::InProcess inProcess(process);
    SurfaceUser user(board, 1 + Given("SEED"));
    user.Work(Given("CALLS", 600));
    user.ExpectAllShow();
  }
}
