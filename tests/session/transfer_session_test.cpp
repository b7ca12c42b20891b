// Whole sessions of transfers between surfaces, compared at their end with plain arrays. Nobody looks before, since a
// look lets a late board catch up.
#include <algorithm>
#include <cstring>
#include <random>

#include "tests/random.h"
#include "tests/session/surfaces.h"

namespace {

// Plays a random run of locks, uploads, fills, copies and blits on a changing set of surfaces, and
// keeps a plain array beside each one with what it should hold. What the driver is asked to do is
// repeated on the array by simple loops. Pixels are compared under a read-write lock, after a
// download, and at the end for the surfaces that are left. One seeded generator makes the choices,
// so the order of the draws is part of what a seed reproduces. A locked surface takes no other
// transfer until it is unlocked.
constexpr uint32_t kAllBits = 0xFFFFFFFF;

struct Kind {
  uint32_t format, column, flags, usageWord = 0;
};
constexpr uint32_t kLevels = 4;
// The first row stands twice, so it is drawn 2 times in 18 on average. A row without a usage word
// gets 0.
constexpr Kind kKinds[] = {
    {Format::A8R8G8B8, kColumnTexture, kSurfaceLocal},
    {Format::A8R8G8B8, kColumnTexture, kSurfaceLocal},
    {Format::A8R8G8B8, kColumnTarget, kSurfaceLocal, kUseInStrips},
    {Format::A8R8G8B8, kColumnTiledTexture, kSurfaceLocal},
    {Format::A8R8G8B8, kColumnPlain, kSurfaceLocal, kUseLinearLocks},
    {Format::A8R8G8B8, kColumnPlain, kSurfaceLocal | kSurfaceConverter},
    {Format::A8R8G8B8, kColumnTexture, kSurfaceNonLocal | kSurfaceSystem},
    {Format::A8R8G8B8, kColumnTexture, kSurfaceSystem},
    {Format::A8R8G8B8, kColumnTexture, kSurfaceLocal | kSurfaceMipmapped},
    {Format::A8R8G8B8, kColumnTexture, kSurfaceSystem | kSurfaceMipmapped},
    {Format::R5G6B5, kColumnTexture, kSurfaceLocal},
    {Format::R5G6B5, kColumnTiledTexture, kSurfaceLocal},
    {Format::R5G6B5, kColumnTexture, kSurfaceNonLocal | kSurfaceSystem},
    {Format::R5G6B5, kColumnTexture, kSurfaceSystem},
    {Format::R5G6B5, kColumnTiledTexture, kSurfaceLocal | kSurfaceMipmapped},
    {Format::DXT1, kColumnTexture, kSurfaceLocal},
    {Format::DXT1, kColumnTexture, kSurfaceLocal | kSurfaceMipmapped},
    {Format::DXT1, kColumnTexture, kSurfaceNonLocal | kSurfaceSystem},
};

class SurfaceUser {
 public:
  SurfaceUser(SurfaceSession& board, uint32_t seed) : board_(board), random_(seed) { BeginProcess(); }

  void Work(uint32_t calls) {
    // A failed ASSERT leaves just the function it stands in, so this loop has to ask for failures
    // itself.
    for (uint32_t i = 0; i < calls && !testing::Test::HasFailure(); ++i) {
      if (i % 150 == 149) BeginProcess();
      // Surfaces go while the board still works on them, and others take their memory.
      if (i % 8 == 7) {
        while (images_.size() > 7) images_.erase(images_.begin() + Below(images_.size()));
        Add();
      }
      Call();
    }
  }

  void ExpectAllShow() {
    board_.session.board.Run();
    for (Image& image : images_) {
      Unlock(image);
      Read(image, image.Whole());
    }
  }

 private:
  // Its pixels are blocks of 4 x 4 texels where those are packed together. They hold the same word twice.
  struct Image {
    // The array starts as zeros that say nothing of the memory; Add writes the whole surface
    // before anything is compared.
    explicit Image(CSurface* surface)
        : surface(surface), elements(*surface), pixels(elements.columns * elements.rows) {}
    LONG Width() const { return static_cast<LONG>(elements.columns); }
    LONG Height() const { return static_cast<LONG>(elements.rows); }
    RECTL Whole() const { return {0, 0, Width(), Height()}; }
    uint32_t Bytes() const { return elements.bytes; }
    bool HasBlocks() const { return elements.side > 1; }
    RECTL InTexels(const RECTL& r) const {
      const auto side = static_cast<LONG>(elements.side);
      return {r.left * side, r.top * side, r.right * side, r.bottom * side};
    }
    uint32_t& At(LONG x, LONG y) { return pixels[y * Width() + x]; }
    // Copies the low bytes of the word: 2 for R5G6B5, 4 for A8R8G8B8. A block of 8 bytes takes two
    // rounds and gets the word twice.
    void Store(uint8_t* at, LONG x, LONG y) {
      for (uint32_t i = 0; i < Bytes(); i += 4) std::memcpy(at + i, &At(x, y), std::min(Bytes(), 4u));
    }
    // For a block the second half is compared with the first, which has just been found equal to
    // the word.
    bool Holds(const uint8_t* at, LONG x, LONG y) {
      return !std::memcmp(at, &At(x, y), std::min(Bytes(), 4u)) && (!HasBlocks() || !std::memcmp(at + 4, at, 4));
    }

    std::unique_ptr<CSurface> surface, view;
    Elements elements;
    std::vector<uint32_t> pixels;
    uint8_t* locked = nullptr;  // where the processor sees it
  };

  uint32_t Below(uint32_t limit) { return random_() % limit; }
  // Never empty and never past the edge: with a width of 100 and x = 90, Below(10) gives 0 to 9
  // and the right side lies between 91 and 100.
  RECTL AnyRect(const Image& image) {
    const LONG x = Below(image.Width()), y = Below(image.Height());
    return {x, y, x + 1 + LONG(Below(image.Width() - x)), y + 1 + LONG(Below(image.Height() - y))};
  }
  // Few enough that some have the colour of a key. No two differ in their alpha alone.
  uint32_t AnyPixel(const Image& image) {
    // The product wraps at 32 bits and its top bytes are kept. Below(200) = 0 gives 0x9E3779B1 for
    // four bytes and 0x9E37 for two.
    return (Below(200) + 1) * 2654435761u >> (32 - 8 * std::min(image.Bytes(), 4u));
  }
  CSurface* AnyOf(const Image& image) { return image.view && Below(2) ? image.view.get() : image.surface.get(); }

  // What the one before has of the driver goes with it. The next one finds its surfaces as it left them, but for those
  // that lie in its memory, or were seen there.
  void BeginProcess() {
    // Locks end first, while the process that took them is still there. The surfaces that go are
    // destroyed before it, too.
    for (Image& image : images_) Unlock(image);
    std::erase_if(images_, [](const Image& image) {
      return SurfaceIsSystemMemory(image.surface.get()) || image.surface->needsLinearLock;
    });
    // inProcess_ was made from *process_, so it has to go before emplace destroys that process and
    // puts a new one in its place.
    inProcess_.reset();
    process_.emplace();
    inProcess_.emplace(*process_);
    while (images_.size() < 8 && !testing::Test::HasFailure()) Add();
  }

  // Adds one image, or four for a mipmapped kind. A failed creation may add none, so a loop that
  // waits for a number of images must also test for failures.
  void Add() {
    // Some are like others, so that the next transfer may be as the last one.
    constexpr SIZEL kSizes[] = {{100, 37}, {64, 64}, {70, 9}};
    const SIZEL& size = kSizes[Below(3)];
    const uint32_t width = Below(2) ? size.cx : 8 + Below(120), height = Below(2) ? size.cy : 8 + Below(80);
    const Kind& kind = kKinds[Below(std::size(kKinds))];
    CSurfaceRequest request = board_.Request(kind.format, width, height, kind.flags);
    request.column = kind.column;
    request.usageWord = kind.usageWord;
    if (!(kind.flags & kSurfaceMipmapped)) return Add(SurfaceCreate(board_.pdev, &request));
    request.levels = kLevels;
    CMipCubeTexture* texture = SurfaceCreateTexture(board_.pdev, &request);
    ASSERT_TRUE(texture);
    // The chain index runs from 3 down to 0. Each surface of the chain becomes an Image of its
    // own, which later calls pick and drop by itself.
    for (uint32_t level = 0; level < kLevels; ++level) Add(GetChainSurface(texture, kLevels - 1 - level, 0));
  }
  void Add(CSurface* surface) {
    ASSERT_TRUE(surface);
    Image image(surface);
    if (GpuResourceInLocalMemory(surface) && !surface->converter && !surface->needsLinearLock && Below(4) == 0)
      image.view.reset(SurfaceCreateView(surface, nullptr));
    // Nobody knows what the memory held.
    switch (Below(3)) {
      case 0: Write(image, kLockWrite, image.Whole()); break;
      case 1: Upload(image, image.Whole()); break;
      default: Fill(image, image.Whole(), kAllBits);
    }
    images_.push_back(std::move(image));
  }

  void Call() {
    // A locked image gets nothing but writes through its pointer, two times in three, or its
    // unlock.
    Image& to = images_[Below(images_.size())];
    // An application may work on one for long.
    if (to.locked) return Below(3) ? WriteLocked(to, AnyRect(to)) : Unlock(to);
    // Four tries for an unlocked partner of the same format. If they find none, from stays the
    // image itself: Copy then works within one surface, and Blit does nothing.
    Image* from = &to;
    for (uint32_t i = 0; i < 4 && from == &to; ++i) {
      Image& any = images_[Below(images_.size())];
      if (!any.locked && any.surface->format == to.surface->format) from = &any;
    }
    switch (Below(14)) {
      case 0:
      case 1: return Write(to, kLockReadWrite, AnyRect(to));
      case 2: return Upload(to, AnyRect(to));
      case 3: return Read(to, AnyRect(to));
      case 4:
      case 5:
      case 6: return Fill(to, AnyRect(to), AnyMask(to));
      case 7:
      case 8:
      case 9: return Blit(to, *from);
      default: return Copy(to, *from);
    }
  }

  uint32_t AnyMask(const Image& image) {
    if (image.HasBlocks() || Below(4)) return kAllBits;
    return image.Bytes() == 4 ? 0x00FF0F0F : 0x0FF00FF0;
  }
  // With the mask 0x0FF00FF0, pixel 0x9E37 over 0x1234 gives 0x0E30 | 0x1004 = 0x1E34.
  static void Put(uint32_t* at, uint32_t pixel, uint32_t mask) { *at = (pixel & mask) | (*at & ~mask); }

  void Fill(Image& image, const RECTL& rectangle, uint32_t mask) {
    SurfaceFillRequest fill;
    fill.rectangle = image.InTexels(rectangle);
    fill.value = image.HasBlocks() ? 0 : AnyPixel(image);
    fill.mask = mask;
    fill.flags = Below(2) * SurfaceFillRequest::NoFence;
    ASSERT_TRUE(SurfaceFill(AnyOf(image), &fill));
    for (LONG y = rectangle.top; y < rectangle.bottom; ++y)
      for (LONG x = rectangle.left; x < rectangle.right; ++x) Put(&image.At(x, y), fill.value, mask);
  }

  void Copy(Image& to, Image& from) {
    constexpr uint32_t kFlags[] = {0, SurfaceCopyRequest::NoFence, SurfaceCopyRequest::DirectRegisters};
    const RECTL target = AnyRect(to), source = AnyRect(from);
    // Both rectangles are cut to the smaller size, as this copy doesn't stretch: 30 x 5 and 12 x
    // 20 make 12 x 5.
    const LONG width = std::min(target.right - target.left, source.right - source.left);
    const LONG height = std::min(target.bottom - target.top, source.bottom - source.top);
    SurfaceCopyRequest copy;
    copy.source = from.InTexels({source.left, source.top, source.left + width, source.top + height});
    copy.destination = to.InTexels({target.left, target.top, target.left + width, target.top + height});
    copy.flags = kFlags[Below(&to == &from ? 2 : 3)];
    copy.mask = AnyMask(to);
    const bool hasKey = !to.HasBlocks() && Below(4) == 0;
    // The key is the colour of the first source pixel, so a keyed copy leaves out at least that
    // one.
    copy.colourKey = from.At(source.left, source.top);
    if (hasKey) copy.flags |= SurfaceCopyRequest::ColourKey;
    ASSERT_TRUE((Below(4) ? SurfaceCopy : SurfaceCpuCopy)(AnyOf(to), AnyOf(from), &copy));
    // Within one image the rectangles may overlap. This copy of the array gives each target pixel
    // the source as it was before the transfer.
    const std::vector<uint32_t> before = from.pixels;
    for (LONG y = 0; y < height; ++y)
      for (LONG x = 0; x < width; ++x) {
        const uint32_t pixel = before[(source.top + y) * from.Width() + source.left + x];
        if (!hasKey || pixel != copy.colourKey) Put(&to.At(target.left + x, target.top + y), pixel, copy.mask);
      }
  }

  // By whole factors, so that the nearest texel is beyond doubt.
  void Blit(Image& to, Image& from) {
    if (&to == &from || to.HasBlocks()) return;  // it mustn't read what it draws
    if (Below(2)) {
      last_.source = AnyRect(from);
      last_.destination = AnyRect(to);
    }
    // Half of the blits start from the last rectangles, which may come from images of other sizes,
    // so fit has to bring them inside.
    Blt3dDesc blit = last_;
    // Makes the target a whole multiple of the source on one axis. With size 100, start 90, from
    // 20, fromEnd 50 and fromSize 64 the factor is 3 and most is min(10 / 3, 44) = 3, so 20 to 23
    // is drawn to 90 to 99. If not even one source pixel fits at that factor, one pixel goes to
    // one.
    const auto fit = [&](LONG* start, LONG* end, LONG* from, LONG* fromEnd, LONG size, LONG fromSize) {
      *start = std::min(*start, size - 1);
      *from = std::min(*from, fromSize - 1);
      const LONG factor = 1 + *fromEnd % 3, most = std::min((size - *start) / factor, fromSize - *from);
      const LONG length = std::clamp(*fromEnd - *from, LONG{1}, std::max(most, LONG{1}));
      *fromEnd = *from + length;
      *end = *start + length * (most ? factor : 1);
    };
    RECTL &source = blit.source, &all = blit.destination;
    fit(&all.left, &all.right, &source.left, &source.right, to.Width(), from.Width());
    fit(&all.top, &all.bottom, &source.top, &source.bottom, to.Height(), from.Height());
    // Kept before mask, key and flags are set, so the next blit inherits none of those.
    last_ = blit;
    blit.drawn = all;
    // The processor draws whole pixels only.
    const bool isByEngine = to.surface->location <= kLocationTiles && !SurfaceIsSystemMemory(to.surface.get()) &&
                            !SurfaceIsSystemMemory(from.surface.get());
    if (isByEngine) blit.mask = AnyMask(to);
    const bool hasKey = Below(4) == 0;
    blit.colourKey = from.At(source.left, source.top);
    if (hasKey) blit.flags |= Blt3dDesc::ColourKey;
    ASSERT_TRUE(SurfaceBlt3d(AnyOf(to), AnyOf(from), &blit));
    // fit made these divisions exact. At a factor of 3 the target columns 0, 1 and 2 show source
    // column 0.
    const LONG across = (all.right - all.left) / (source.right - source.left);
    const LONG down = (all.bottom - all.top) / (source.bottom - source.top);
    for (LONG y = all.top; y < all.bottom; ++y)
      for (LONG x = all.left; x < all.right; ++x) {
        const uint32_t pixel = from.At(source.left + (x - all.left) / across, source.top + (y - all.top) / down);
        if (!hasKey || pixel != blit.colourKey) Put(&to.At(x, y), pixel, blit.mask);
      }
  }

  void Write(Image& image, uint32_t mode, const RECTL& rectangle) {
    image.locked = SurfaceLock(image.surface.get(), mode, nullptr);
    ASSERT_TRUE(image.locked);
    // Under kLockWrite the old pixels are not compared, since Add uses it while the array does not
    // match the memory yet.
    WriteLocked(image, rectangle, mode != kLockWrite);
    // One lock in four stays open. Call then goes on writing through the kept pointer.
    if (Below(4)) Unlock(image);
  }
  void WriteLocked(Image& image, const RECTL& rectangle, bool isKnown = true) {
    // The surface's pitch counts one row of texels, so a row of blocks is side times as long.
    const uint32_t pitch = SurfaceGetPitch(image.surface.get()) * image.elements.side;
    for (LONG y = rectangle.top; y < rectangle.bottom; ++y)
      for (LONG x = rectangle.left; x < rectangle.right; ++x) {
        uint8_t* at = image.locked + y * pitch + x * image.Bytes();
        ASSERT_TRUE(!isKnown || image.Holds(at, x, y)) << Describe(image, x, y);
        image.At(x, y) = AnyPixel(image);
        image.Store(at, x, y);
      }
  }
  void Unlock(Image& image) {
    if (image.locked) SurfaceUnlock(image.surface.get());
    image.locked = nullptr;
  }

  // The caller's pixels, with a gap behind each row.
  SurfaceUploadRequest Part(const Image& image, std::vector<uint8_t>* pixels, const RECTL& part, uint32_t download) {
    // For DXT1 with 25 blocks in a row and a gap of 3 this is 8 * 28 / 4 = 56 bytes for a row of
    // texels, and 224 for a row of blocks.
    const uint32_t pitch = image.Bytes() * (image.Width() + Below(9)) / image.elements.side;
    pixels->resize(pitch * image.elements.side * image.Height());
    SurfaceUploadRequest request;
    request.clientAddress = pixels->data();
    request.clientPitch = pitch;
    request.source = image.InTexels(part);
    request.destination = {request.source.left, request.source.top};
    request.download = download;
    return request;
  }
  void Upload(Image& image, const RECTL& part) {
    std::vector<uint8_t> client;
    const SurfaceUploadRequest request = Part(image, &client, part, 0);
    for (LONG y = part.top; y < part.bottom; ++y)
      for (LONG x = part.left; x < part.right; ++x) {
        image.At(x, y) = AnyPixel(image);
        image.Store(&client[y * image.elements.side * request.clientPitch + x * image.Bytes()], x, y);
      }
    ASSERT_TRUE(SurfaceUpload(AnyOf(image), request));
  }
  void Read(Image& image, const RECTL& part) {
    std::vector<uint8_t> client;
    const SurfaceUploadRequest request = Part(image, &client, part, 1);
    ASSERT_TRUE(SurfaceUpload(AnyOf(image), request));
    for (LONG y = part.top; y < part.bottom; ++y)
      for (LONG x = part.left; x < part.right; ++x)
        ASSERT_TRUE(image.Holds(&client[y * image.elements.side * request.clientPitch + x * image.Bytes()], x, y))
            << Describe(image, x, y);
  }
  static std::string Describe(const Image& image, LONG x, LONG y) {
    const CSurface& surface = *image.surface;
    return std::to_string(x) + ", " + std::to_string(y) + " of " + std::to_string(surface.width) + " x " +
           std::to_string(surface.height) + ", memory " + std::to_string(static_cast<uint32_t>(surface.placedKind)) +
           ", location " + std::to_string(surface.location);
  }

  SurfaceSession& board_;
  std::mt19937 random_;
  // Members go in reverse order: first the images, then inProcess_, then the process it was made
  // from.
  std::optional<host::Process> process_;
  std::optional<host::InProcess> inProcess_;
  std::vector<Image> images_;
  Blt3dDesc last_;
};

}  // namespace

TEST(TransferSessions, GiveThePixelsOfPlainArrays) {
  struct Case { const char* name; host::BoardProfile profile; };
  host::BoardProfile oneMemory = host::PlainProfile();
  oneMemory.board.secondBytes = 0;
  for (const Case& test : {Case{"revision 0", host::PlainProfile()}, Case{"revision 4", host::PlainProfile(1, 0x0401)},
                           Case{"one memory", oneMemory},
                           Case{"small local rings", host::LocalRingsProfile()},
                           Case{"engine pages", host::EnginePagesProfile()}}) {
    SCOPED_TRACE(test.name);
    SurfaceSession board(test.profile);
    SurfaceUser user(board, 1 + Given("SEED"));
    user.Work(Given("CALLS", 600));
    user.ExpectAllShow();
  }
}
