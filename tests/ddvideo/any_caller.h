// An application that asks DirectDraw for anything, and knows what its surfaces have to hold.
#pragma once

#include <climits>
#include <random>

#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/display/flip_controller.h"
#include "host/engine/direct_draw.h"
#include "host/engine/direct_draw_device.h"
#include "host/engine/drawing.h"
#include "platform/client.h"
#include "tests/ddvideo/application_surfaces.h"
#include "tests/session/session.h"
#include "tests/session/shown.h"

namespace any {

// Plays an application that makes random DirectDraw calls, many of them malformed, and keeps its
// own record of the pixels that followed surfaces should hold. Caller::Call picks a request by
// weight, sends it from inside a simulated process, sometimes while allocations are refused, and
// updates the record where the driver says it drew. Results that can't be foretold are marked
// unknown. Compare lets the board run, checks the known pixels against its memory and takes what
// it read as the new record. Followed surfaces that show the desktop share one record, so drawing
// through one changes what is expected of the others.
inline constexpr DDPIXELFORMAT k565 = Rgb(16, 0xF800, 0x7E0, 0x1F), kGrey = Rgb(8, 0, 0, 0);

// What a surface has to hold. Where it can't be foretold, it is read the next time.
struct Expected {
  // All pixels start unknown, so the first comparison only learns them.
  Expected(LONG columns, LONG rows) : width(columns), height(rows), pixels(columns * rows), known(columns * rows) {}

  // Nothing is clipped here or in Mark, so the rectangle has to lie inside. The colour function
  // gets surface coordinates and is called row by row from the top left.
  template <class Colour>
  void Draw(const RECTL& to, Colour colour) {
    for (LONG y = to.top; y < to.bottom; ++y)
      for (LONG x = to.left; x < to.right; ++x) pixels[y * width + x] = colour(x, y);
    Mark(to, true);
  }
  void Mark(const RECTL& part, bool isKnown) {
    for (LONG y = part.top; y < part.bottom; ++y)
      for (LONG x = part.left; x < part.right; ++x) known[y * width + x] = isKnown;
  }
  RECTL All() const { return {0, 0, width, height}; }

  LONG width, height;
  std::vector<uint32_t> pixels;
  std::vector<bool> known;
};

// Right and bottom are exclusive, and an empty or reversed rectangle doesn't count as inside,
// whatever its position.
inline bool IsInside(const RECTL& rect, LONG width, LONG height) {
  return rect.left >= 0 && rect.top >= 0 && rect.left < rect.right && rect.top < rect.bottom && rect.right <= width &&
         rect.bottom <= height;
}

// One surface as the runtime would keep it, with what the test knows of it. The local part points
// at the global and additional parts beside it, so an object must not be moved or copied once Add
// has linked it.
struct Surface {
  DD_SURFACE_LOCAL local = {};
  DD_SURFACE_GLOBAL global = {};
  DD_SURFACE_MORE more = {};
  std::shared_ptr<Expected> expected;  // null: its pixels aren't looked at
  // Successful locks that haven't been matched by an unlock.
  uint32_t locks = 0;
  void* memory = nullptr;  // of the process
  uint32_t mask = 0;       // of a pixel
  bool isWindow = false;   // on the desktop, with a size or a format of its own
  bool isMixed = false;    // drawn on while the application had a copy
};

// Compare looks at the screen only while this holds, as otherwise a flip may have put another
// surface there.
inline bool ShowsDesktop(const CPdev* pdev) {
  return FlipQueueIsLast(&HeadFlips(pdev)->queue, pdev->displayedPlacement);
}

class Caller {
 public:
  // The display needs a draw device already, as it is dereferenced here. The first view of the
  // board's memory is mapped right away, so that Lock has one to pass.
  Caller(Session& session, host::Display& display, uint32_t seed, bool looks)
      : session_(session), display_(display), looks_(looks), device_(*display.DrawDevice()), random_(seed),
        width_(display.Surface()->sizlBitmap.cx), height_(display.Surface()->sizlBitmap.cy),
        desktop_(std::make_shared<Expected>(width_, height_)) {
    const host::InProcess inProcess(process_);
    Map();
  }
  ~Caller() {
    // Surfaces go in random order and before the views, and these requests too have to come from
    // within the process.
    const host::InProcess inProcess(process_);
    while (!surfaces_.empty()) Drop(Any(surfaces_.size()));
    while (!views_.empty()) Unmap();
  }

  void Call() {
    // The numbers are weights out of a sum of 129, so a copy comes up about 25 times in 129 calls.
    static constexpr struct { void (Caller::*call)(); uint32_t share; } kCalls[] = {
        {&Caller::Create, 8},   {&Caller::Destroy, 5},    {&Caller::Lock, 15},     {&Caller::Unlock, 15},
        {&Caller::Fill, 15},    {&Caller::Copy, 25},      {&Caller::Flip, 8},      {&Caller::Statuses, 10},
        {&Caller::SetKey, 3},   {&Caller::Raster, 1},     {&Caller::Views, 1},     {&Caller::Questions, 3},
        {&Caller::Overlays, 2}, {&Caller::DrawPlainly, 3}, {&Caller::DrawDesktop, 3}, {&Caller::Render, 10},
        {&Caller::MirrorFilms, 2}};
    uint32_t sum = 0;
    for (const auto& entry : kCalls) sum += entry.share;
    const host::InProcess inProcess(process_);
    uint32_t which = Any(sum);
    // Walks the table, taking off each share that is passed. A draw of 30 becomes 22, 17 and then
    // 2, which is less than the share of Unlock. As the draw is below the sum, the walk ends
    // inside the table.
    const auto* entry = kCalls;
    while (which >= entry->share) which -= (entry++)->share;
    // Remembered for the whole call because Draw and FillAny have to tolerate failures while
    // allocations may be refused.
    isRefused_ = !Any(30);
    if (isRefused_) host::RefuseAllocation(1 + Any(3), 1 + Any(3));
    (this->*entry->call)();
    // Refusals end here, before the board goes on, so they affect nothing but the chosen request.
    host::RefuseAllocation(0);
    // Blanks and runs of the board come only now and then, so that requests also meet work and
    // flips that are still pending.
    if (!Any(20)) session_.board.Blank(PdevOf(display_.Pdev())->headIndex);
    if (!Any(30)) session_.board.Run();
  }

  void Compare() {
    // Queued drawing has to reach memory before it is read. This happens even where pixels aren't
    // looked at.
    session_.board.Run();
    if (!looks_) return;
    for (const auto& surface : surfaces_) {
      Expected* expected = surface->expected.get();
      const CSurface* object = DdSurfaceOf(&surface->local);
      // While the application holds a copy, the board's memory needn't have its writes yet, so the
      // surface waits for a later comparison.
      if (!expected || !object || HasCopy(*surface)) continue;
      // Once the copy is gone, nobody can say whether its bytes or the drawing won. The whole
      // surface is learned anew, once, as the flag is cleared with the same step.
      if (std::exchange(surface->isMixed, false)) expected->Mark(expected->All(), false);
      const DDPIXELFORMAT& format = surface->global.ddpfSurface;
      // In 32 bits without alpha the top byte means nothing, so it may differ.
      const uint32_t counts = format.dwRGBBitCount == 32 && !format.dwRGBAlphaBitMask ? 0xFFFFFF : ~0u;
      const SurfaceLayout& layout = object->layouts[kUsageMemory];
      const std::vector<uint32_t> pixels = session_.board.ReadPixels(
          {layout.placement, layout.widthFormat, layout.heightDepth}, 0, 0, expected->width, expected->height);
      for (size_t i = 0; i < pixels.size(); ++i) {
        if (!expected->known[i]) continue;
        ASSERT_EQ(pixels[i] & counts, expected->pixels[i] & counts)
            << i % expected->width << ", " << i / expected->width << ", caps " << std::hex
            << surface->local.ddsCaps.dwCaps << ", " << std::dec << surface->global.ddpfSurface.dwRGBBitCount
            << " bits";
      }
      // What was read becomes the record, including pixels that were unknown. A result that
      // couldn't be foretold is therefore learned in this comparison and held to in the next.
      expected->pixels = pixels;
      expected->Mark(expected->All(), true);
    }
    const CPdev* pdev = PdevOf(display_.Pdev());
    // The screen is compared with the display's own bitmap only if its transform is active, the
    // desktop is what it shows and no application is writing to it.
    if (!pdev->transform.active || !ShowsDesktop(pdev) || IsDesktopLocked()) return;
    ASSERT_EQ(Difference(session_, pdev, *host::Read(*display_.Surface())), "");
  }

  // Locks on windows count too, since their pixels also end up on the desktop though they have no
  // record of their own.
  bool IsDesktopLocked() const {
    return std::any_of(surfaces_.begin(), surfaces_.end(), [&](const auto& surface) {
      return surface->locks && (surface->expected == desktop_ || surface->isWindow);
    });
  }
  void ForgetDesktop() { desktop_->Mark(desktop_->All(), false); }

  // Counts the fills and copies that the driver accepted through Draw, not what DrawPlainly,
  // DrawDesktop or Render do.
  uint32_t Drawn() const { return drawn_; }

 private:
  // Gives 0 to below - 1, and below must not be zero. Used as a condition, !Any(8) holds once in
  // eight times and Any(8) the other seven.
  uint32_t Any(uint32_t below) { return random_() % below; }
  template <class Value, size_t count>
  Value AnyOf(const Value (&values)[count]) { return values[Any(count)]; }
  // Nine times in ten one of the likely values, where a repeated entry weighs more, otherwise 32
  // random bits.
  DWORD AnyBits(std::initializer_list<DWORD> likely) {
    return Any(10) ? likely.begin()[Any(likely.size())] : random_();
  }

  // What lies outside of the board's memory is locked by way of a copy.
  static bool HasCopy(const Surface& surface) {
    return surface.locks && surface.local.ddsCaps.dwCaps & DDSCAPS_NONLOCALVIDMEM;
  }

  Surface& AnySurface() {
    while (surfaces_.empty()) Create();
    // Create runs here only while the list is empty, so a reference from an earlier call stays
    // valid when a second surface is picked. Both picks may be the same surface.
    return *surfaces_[Any(surfaces_.size())];
  }
  LONG AnySide(LONG size) {
    // Values around zero, around the size, around 0x4000 and at the ends of the range, where
    // comparisons and differences are likeliest to go wrong.
    const LONG kSides[] = {LONG_MIN, LONG_MIN + 1, -0x4000, -1,           0,       1, size - 1, size, size + 1,
                           0x3FFF,   0x4000,       0x10000, LONG_MAX - 1, LONG_MAX};
    return AnyOf(kSides);
  }
  RECTL AnyRect(const Surface& surface) {
    const LONG width = surface.global.wWidth, height = surface.global.wHeight;
    // The sizes are checked first because Any can't divide by a width of zero, and odd surfaces do
    // have such sizes.
    if (!Any(8) || width <= 0 || height <= 0) return {AnySide(width), AnySide(height), AnySide(width), AnySide(height)};
    if (!Any(4)) return {0, 0, width, height};
    RECTL rect;
    rect.left = Any(width);
    rect.top = Any(height);
    // Stays inside and is never empty: with a width of 70 and left at 69, right can only be 70.
    rect.right = rect.left + 1 + Any(width - rect.left);
    rect.bottom = rect.top + 1 + Any(height - rect.top);
    return rect;
  }

  // ---- Surfaces

  Surface& Add(DWORD width, DWORD height, const DDPIXELFORMAT& format, DWORD caps) {
    // Allocated one by one, because the driver and the local part hold addresses that have to
    // outlast growth of the list.
    Surface& surface = *surfaces_.emplace_back(new Surface);
    surface.local.lpGbl = &surface.global;
    surface.local.lpSurfMore = &surface.more;
    surface.local.ddsCaps.dwCaps = caps;
    surface.global.wWidth = width;
    surface.global.wHeight = height;
    surface.global.ddpfSurface = format;
    host::SetSurfaceProcess(&surface.local, &process_);
    return surface;
  }

  void Create() {
    // Keeps the list near 25. A chain or a set of levels may add a few more at once.
    if (surfaces_.size() > 24) Drop(Any(surfaces_.size()));
    if (!Any(8)) return CreateInProcess();
    // Repeated entries make common formats likelier; others are nonsense, such as 7 bits or colour
    // masks that overlap.
    static constexpr DDPIXELFORMAT kFormats[] = {kTrueColour,
                                                 kTrueColour,
                                                 kTrueColour,
                                                 kTrueColour,
                                                 k565,
                                                 k565,
                                                 kGrey,
                                                 Rgb(32, 0xFF0000, 0xFF00, 0xFF, 0xFF000000),
                                                 Coded(FourCC("YUY2")),
                                                 Coded(FourCC("YV12")),
                                                 Coded(FourCC("NV12")),
                                                 Coded(FourCC("DXT1")),
                                                 Coded(FourCC("DXT5")),
                                                 Depth(16, 0xFFFF),
                                                 Rgb(24, 0xFF0000, 0xFF00, 0xFF),
                                                 Rgb(32, 0xFFFFFFFF, 0xFFFFFFFF, 0),
                                                 Rgb(7, 1, 2, 3),
                                                 Rgb(0, 0, 0, 0),
                                                 Coded(FourCC("?!?!")),
                                                 Coded(0),
                                                 Depth(32, 0)};
    static constexpr DWORD kKinds[] = {DDSCAPS_OFFSCREENPLAIN,
                                       DDSCAPS_OFFSCREENPLAIN,
                                       DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE,
                                       DDSCAPS_OFFSCREENPLAIN | DDSCAPS_NONLOCALVIDMEM,
                                       DDSCAPS_TEXTURE,
                                       DDSCAPS_PRIMARYSURFACE,
                                       DDSCAPS_TEXTURE | DDSCAPS_MIPMAP | DDSCAPS_COMPLEX,
                                       DDSCAPS_ZBUFFER,
                                       DDSCAPS_OVERLAY,
                                       DDSCAPS_FLIP | DDSCAPS_COMPLEX,
                                       0};
    const bool isChain = !Any(3);
    // Chains take the display's format, as do a quarter of the other surfaces.
    DDPIXELFORMAT format = isChain || !Any(4) ? device_.HalInfo().vmiData.ddpfDisplay : AnyOf(kFormats);
    // Overwrites one of the seven fields from dwFlags to the alpha mask; dwSize in front of them
    // stays right.
    if (!Any(20)) (&format.dwFlags)[Any(7)] = random_();
    DWORD caps = (isChain ? DDSCAPS_FLIP | DDSCAPS_COMPLEX : AnyOf(kKinds)) | DDSCAPS_VIDEOMEMORY;
    if (!Any(20)) caps ^= 1u << Any(32);
    static constexpr DWORD kSides[] = {0,    1,      3,      64,     100,     2048,       2049,      4065,
                                       8161, 0x3FFF, 0x4000, 0xFFFF, 0x10000, 0x7FFFFFFF, 0xFFFFFFFF};
    const bool isOdd = !Any(12);
    // What is to be shown gets the size of the screen, unless it is odd. The rest stays within 70
    // by 50.
    const bool isScreens = caps & (DDSCAPS_FLIP | DDSCAPS_PRIMARYSURFACE);
    DWORD width = isOdd       ? AnyOf(kSides)
                  : isScreens ? width_
                              : 1 + Any(70),
          height = isOdd       ? AnyOf(kSides)
                   : isScreens ? height_
                               : 1 + Any(50);
    const DWORD caps2 =
        Any(10) ? 0 : AnyBits({DDSCAPS2_CUBEMAP, DDSCAPS2_VOLUME, DDSCAPS2_HINTDYNAMIC, DDSCAPS2_NOTUSERLOCKABLE});

    DDSURFACEDESC description = {};
    description.dwSize = sizeof(description);
    // The product with a condition sets the colour key flag one time in five.
    description.dwFlags = DDSD_CAPS | DDSD_WIDTH | DDSD_HEIGHT | DDSD_PIXELFORMAT | DDSD_CKSRCBLT * !Any(5);
    description.dwWidth = width;
    description.dwHeight = height;
    description.ddpfPixelFormat = format;
    description.ddsCaps.dwCaps = caps;
    description.ddckCKSrcBlt = {Any(4), Any(4)};
    DD_CANCREATESURFACEDATA question = {};
    question.lpDDSurfaceDesc = &description;
    question.bIsDifferentPixelFormat = Any(2);
    // The answer isn't heeded: the surface is requested even if the driver has just said that it
    // can't be made.
    device_.Ask(question);

    // A chain has one to three buffers. Other requests are mostly for one surface, but may be for
    // none or up to four.
    const DWORD count = isChain ? 1 + Any(3) : Any(10) ? 1 : Any(5);
    std::vector<DD_SURFACE_LOCAL*> list;
    std::vector<Surface*> made;
    for (DWORD i = 0; i < count; ++i) {
      Surface& surface = Add(width, height, format, caps);
      // The first buffer of a chain is the front one and is the primary surface half of the time;
      // the others are back buffers.
      if (isChain)
        surface.local.ddsCaps.dwCaps |= i ? DDSCAPS_BACKBUFFER : DDSCAPS_FRONTBUFFER | DDSCAPS_PRIMARYSURFACE * Any(2);
      if (isChain) surface.local.ddsCaps.dwCaps |= DDSCAPS_3DDEVICE * Any(2);
      surface.more.ddsCapsEx = {caps2, Any(30) ? 0 : static_cast<DWORD>(random_()), Any(5)};
      surface.more.dwMipMapCount = Any(30) ? 1 : random_();
      if (!Any(30)) surface.local.lpSurfMore = nullptr;
      list.push_back(&surface.local);
      made.push_back(&surface);
      // Each level is half of the one before but at least 1, so 70 is followed by 35, 17 and 8.
      if (caps & DDSCAPS_MIPMAP) {
        width = std::max<DWORD>(width / 2, 1);
        height = std::max<DWORD>(height / 2, 1);
      }
    }
    DD_CREATESURFACEDATA request = {};
    request.lpDDSurfaceDesc = &description;
    request.lplpSList = list.data();
    request.dwSCnt = count;
    const DWORD answer = device_.Ask(request);
    // The driver leaves the memory to the runtime and has put the wanted size into dwUserMemSize.
    // As the runtime would, this allocates it in the process and stores the address. Such surfaces
    // get no record.
    if (answer == DDHAL_DRIVER_NOTHANDLED) {
      for (Surface* surface : made) {
        ASSERT_EQ(surface->global.fpVidMem, DDHAL_PLEASEALLOC_USERMEM);
        surface->memory = process_.Allocate(surface->global.dwUserMemSize);
        surface->global.fpVidMem = reinterpret_cast<ULONG>(surface->memory);
      }
      return;
    }
    // Requests for surfaces that the driver doesn't have are soon all the same.
    if (request.ddRVal != DD_OK && Any(8)) {
      // The new surfaces are the last in the list, so dropping from the end removes just these.
      for (DWORD i = 0; i < count; ++i) Drop(surfaces_.size() - 1);
      return;
    }
    for (Surface* surface : made) {
      const CSurface* object = DdSurfaceOf(&surface->local);
      // The driver's object has to exist exactly if the request succeeded; a failure must not
      // leave one behind.
      ASSERT_EQ(object != nullptr, request.ddRVal == DD_OK);
      if (!object) continue;
      const uint32_t bits = object->bitsPerPixel;
      // Shifting by 32 isn't defined, hence the separate case. 16 bits give 0xFFFF.
      surface->mask = bits >= 32 ? ~0u : (1u << bits) - 1;
      // Only pixels whose values can be foretold and read back directly are followed: plain RGB of
      // 8, 16 or 32 bits outside of any container.
      const bool isPlain = !(surface->local.ddsCaps.dwCaps & (DDSCAPS_TEXTURE | DDSCAPS_ZBUFFER)) &&
                           !object->container && !caps2 && object->format->formatClass == kFormatRgb &&
                           (bits == 8 || bits == 16 || bits == 32);
      const bool isPrimary = object->surfaceFlags & kSurfaceShowsDesktop;
      // A primary surface that doesn't match the desktop can't share its record. Drawing on it
      // makes the desktop unknown instead.
      surface->isWindow = isPrimary && (!isPlain || LONG(object->width) != width_ || LONG(object->height) != height_);
      if (!isPlain || surface->isWindow || object->width > 200 || object->height > 200) continue;
      surface->expected = isPrimary ? desktop_ : std::make_shared<Expected>(object->width, object->height);
    }
  }

  // From there the driver fetches the pixels, while the application may do with its memory what it likes.
  void CreateInProcess() {
    const DDPIXELFORMAT format = Any(2) ? kTrueColour : k565;
    Surface& surface = Add(1 + Any(70), 1 + Any(50), format, DDSCAPS_SYSTEMMEMORY | DDSCAPS_OFFSCREENPLAIN);
    // Rows are rounded up to four bytes: three pixels of 16 bits take 6 bytes and get a pitch of
    // 8.
    surface.global.lPitch = (surface.global.wWidth * format.dwRGBBitCount / 8 + 3) & ~3u;
    const uint32_t bytes = surface.global.lPitch * surface.global.wHeight;
    surface.memory = process_.Allocate(bytes);
    surface.global.fpVidMem = reinterpret_cast<ULONG>(surface.memory);
    for (uint32_t i = 0; i < bytes; ++i) static_cast<uint8_t*>(surface.memory)[i] = random_();
    // Has to follow the writing of the pixels, as the process can't touch them afterwards. A
    // driver that fetches from such memory has to cope with the fault.
    if (!Any(4)) process_.Protect(surface.memory, bytes, host::Access::None);
  }

  void Drop(size_t index) {
    Surface& surface = *surfaces_[index];
    DD_DESTROYSURFACEDATA request = {};
    request.lpDDSurface = &surface.local;
    device_.Ask(request);
    // Holds as well for a surface that had no object, because its creation failed or Destroy had
    // been there before.
    EXPECT_EQ(DdSurfaceOf(&surface.local), nullptr);
    host::SetSurfaceProcess(&surface.local, nullptr);
    // The memory is freed only after the driver has given up the surface, which might still refer
    // to it.
    if (surface.memory) process_.Free(surface.memory);
    surfaces_.erase(surfaces_.begin() + index);
  }
  void Destroy() {
    if (surfaces_.empty()) return;
    const size_t index = Any(surfaces_.size());
    if (Any(3)) return Drop(index);
    // The runtime still has it, and asks for more.
    Surface& surface = *surfaces_[index];
    // Surfaces with memory of the process go only through Drop, which also frees it.
    if (surface.memory) return;
    DD_DESTROYSURFACEDATA request = {};
    request.lpDDSurface = &surface.local;
    device_.Ask(request);
    // Without a record Compare passes it by, while later requests still meet a surface whose
    // object is gone.
    surface.expected = nullptr;
    surface.locks = 0;
  }

  // ---- Memory

  void Lock() {
    Surface& surface = AnySurface();
    DD_LOCKDATA request = {};
    request.lpDDSurface = &surface.local;
    request.bHasRect = !Any(3);
    request.rArea = AnyRect(surface);
    request.dwFlags = AnyBits({0, 0, DDLOCK_READONLY, DDLOCK_DISCARDCONTENTS});
    // Usually one of the mapped views, but now and then an address that was never handed out.
    request.fpProcess = views_.empty() || !Any(10) ? random_() : views_[Any(views_.size())];
    if (device_.Ask(request) != DDHAL_DRIVER_HANDLED || request.ddRVal != DD_OK) return;
    ++surface.locks;
    // Counts for reading too, as the flags aren't looked at before this.
    if (surface.isWindow) ForgetDesktop();
    const Expected* expected = surface.expected.get();
    const RECTL area = request.bHasRect || !expected ? request.rArea : expected->All();
    if (request.dwFlags & DDLOCK_READONLY) return;
    // No record to update, so one byte is written just to prove that the address can be used.
    if (!expected && !request.bHasRect) *static_cast<volatile uint8_t*>(request.lpSurfData) = 5;
    // The driver may have accepted a rectangle that lies outside, but nothing is written through
    // it.
    if (!expected || !IsInside(area, expected->width, expected->height)) return;
    // The address belongs to the top left pixel of the locked area, not of the surface, so the
    // rows start at 0 and advance by the pitch.
    auto* row = static_cast<uint8_t*>(request.lpSurfData);
    const uint32_t bytes = surface.global.ddpfSurface.dwRGBBitCount / 8;
    for (LONG y = area.top; y < area.bottom; ++y, row += surface.global.lPitch)
      for (uint32_t i = 0; i < (area.right - area.left) * bytes; ++i) row[i] = 0x40 + y;
    // Row 2 is filled with bytes of 0x42, which makes 0x42424242 and, masked to 16 bits, 0x4242.
    surface.expected->Draw(area, [&](LONG, LONG y) { return (0x40 + y) * 0x01010101u & surface.mask; });
  }
  void Unlock() {
    Surface* surface = &AnySurface();
    // Prefers a locked surface but gives up after five more picks, so the driver also gets unlocks
    // without a lock.
    for (int i = 0; i < 5 && !surface->locks; ++i) surface = &AnySurface();
    DD_UNLOCKDATA request = {};
    request.lpDDSurface = &surface->local;
    device_.Ask(request);
    if (surface->locks) --surface->locks;
  }

  void Map() {
    DD_MAPMEMORYDATA request = {};
    request.bMap = TRUE;
    request.hProcess = reinterpret_cast<HANDLE>(process_.Id());
    if (device_.Ask(request) == DDHAL_DRIVER_HANDLED && request.ddRVal == DD_OK) views_.push_back(request.fpProcess);
  }
  void Unmap() {
    DD_MAPMEMORYDATA request = {};
    request.hProcess = reinterpret_cast<HANDLE>(process_.Id());
    // Takes the newest view, so there has to be one. bMap stays zero, which makes this a request
    // to unmap.
    request.fpProcess = views_.back();
    views_.pop_back();
    device_.Ask(request);
    EXPECT_EQ(request.ddRVal, DD_OK);
  }
  void Views() {
    if (views_.size() < 3 && Any(2)) return Map();
    if (!views_.empty() && Any(2)) return Unmap();
    DD_MAPMEMORYDATA request = {};
    request.hProcess = reinterpret_cast<HANDLE>(process_.Id() + Any(2));
    // An address that isn't a view, perhaps along with a foreign process, has to be turned down.
    request.fpProcess = random_();
    device_.Ask(request);
    EXPECT_EQ(request.ddRVal, E_FAIL);
  }

  // ---- Drawing

  bool Draw(DD_BLTDATA& request, Surface& target) {
    request.lpDDDestSurface = &target.local;
    // The driver gets the rectangles twice, as the runtime passes the original ones beside those
    // to draw.
    request.rOrigDest = request.rDest;
    request.rOrigSrc = request.rSrc;
    if (device_.Ask(request) != DDHAL_DRIVER_HANDLED || request.ddRVal != DD_OK) {
      // Some of it may have been drawn before there was no memory.
      if (isRefused_ && target.expected) target.expected->Mark(target.expected->All(), false);
      return false;
    }
    // Accepting a blit means that its rectangles were valid. Anything outside had to be refused,
    // or it would touch other memory.
    EXPECT_TRUE(IsInside(request.rDest, target.global.wWidth, target.global.wHeight));
    if (const DD_SURFACE_LOCAL* source = request.lpDDSrcSurface;
        source && !(request.dwFlags & (DDBLT_COLORFILL | DDBLT_DEPTHFILL))) {
      EXPECT_TRUE(IsInside(request.rSrc, source->lpGbl->wWidth, source->lpGbl->wHeight));
    }
    ++drawn_;
    target.isMixed |= HasCopy(target);
    if (target.isWindow) ForgetDesktop();
    // True only if the blit was drawn and the target has a record, so callers can use the record
    // without another check.
    return target.expected != nullptr;
  }
  void Fill() {
    Surface& target = AnySurface();
    DD_BLTDATA request = {};
    request.rDest = AnyRect(target);
    request.dwFlags = Any(5) ? DDBLT_COLORFILL : DDBLT_DEPTHFILL;
    // A quarter of the fills use 0 to 3, the range of the colour keys, so that keyed copies find
    // pixels that match.
    request.bltFX.dwFillColor = Any(4) ? random_() : Any(4);
    if (Draw(request, target))
      target.expected->Draw(request.rDest, [&](LONG, LONG) { return request.bltFX.dwFillColor & target.mask; });
  }
  void Copy() {
    Surface &target = AnySurface(), &source = AnySurface();
    DD_BLTDATA request = {};
    request.lpDDSrcSurface = Any(50) ? &source.local : nullptr;
    request.rSrc = AnyRect(source);
    request.rDest = AnyRect(target);
    // A reference, so it follows when the source is moved below.
    const RECTL& from = request.rSrc;
    if (Any(4) && IsInside(from, source.global.wWidth, source.global.wHeight)) {
      // Added as unsigned numbers, which wrap around where the left side is near the end of the
      // range.
      request.rDest.right = request.rDest.left + static_cast<uint32_t>(from.right - from.left);
      request.rDest.bottom = request.rDest.top + static_cast<uint32_t>(from.bottom - from.top);
      if (!Any(10)) {  // the right size in the wrong place
        const LONG by = Any(2) ? 20 : -20;
        request.rSrc.top += by;
        request.rSrc.bottom += by;
      }
    }
    request.dwFlags = DDBLT_ROP | AnyBits({0, 0, 0, DDBLT_KEYSRC, DDBLT_KEYSRCOVERRIDE,
                                           DDBLT_PRESENTATION | DDBLT_LAST_PRESENTATION});
    request.bltFX.ddckSrcColorkey = {Any(4), Any(4)};
    // Settled before drawing, since Draw may mark the target as mixed and the target may be the
    // source itself. A source with a copy outside, or mixed with one, can't foretell anything.
    const std::shared_ptr<Expected> image =
        request.lpDDSrcSurface == &source.local && !HasCopy(source) && !source.isMixed ? source.expected : nullptr;
    if (!Draw(request, target)) return;
    const RECTL& to = request.rDest;
    // Only a copy of equal size and format without keys gives the same pixels again. Stretching,
    // conversion and keys leave the area unknown.
    const bool isPlain =
        request.lpDDSrcSurface && image && to.right - to.left == from.right - from.left &&
        to.bottom - to.top == from.bottom - from.top &&
        !(request.dwFlags & (DDBLT_KEYSRC | DDBLT_KEYSRCOVERRIDE | DDBLT_COLORFILL | DDBLT_DEPTHFILL)) &&
        !__builtin_memcmp(&source.global.ddpfSurface, &target.global.ddpfSurface, sizeof(DDPIXELFORMAT));
    if (!isPlain) return target.expected->Mark(to, false);
    // A copy of the record, because source and target may share it and overlap, and pixels already
    // overwritten must not be read.
    const Expected before = *image;
    // Maps a target pixel to its source: from column 4 to column 10, x = 12 reads column 6.
    const auto at = [&](LONG x, LONG y) { return (y - to.top + from.top) * before.width + x - to.left + from.left; };
    target.expected->Draw(to, [&](LONG x, LONG y) { return before.pixels[at(x, y)]; });
    // Draw has marked the whole area as known, so pixels that were unknown in the source have to
    // be taken back afterwards.
    for (LONG y = to.top; y < to.bottom; ++y)
      for (LONG x = to.left; x < to.right; ++x)
        if (!before.known[at(x, y)]) target.expected->Mark({x, y, x + 1, y + 1}, false);
  }
  void Flip() {
    Surface *from = &AnySurface(), *to = &AnySurface();
    // Looks for a surface that can be flipped to, but after ten picks takes what it has.
    for (int i = 0; i < 10 && !(to->local.ddsCaps.dwCaps & DDSCAPS_FLIP); ++i) to = &AnySurface();
    DD_FLIPDATA request = {};
    request.lpSurfCurr = &from->local;
    request.lpSurfTarg = &to->local;
    request.dwFlags = AnyBits({0, 0, DDFLIP_NOVSYNC, DDFLIP_INTERVAL2, DDFLIP_INTERVAL4, DDFLIP_EVEN});
    device_.Ask(request);
    // A smoothed picture is drawn into what the screen shows.
    const CSurface* shown = DdSurfaceOf(&to->local);
    // The records themselves stay with their surfaces across a flip, as only what is shown
    // changes.
    if (shown && shown->shadowPair.shadow) ForgetDesktop();
  }
  void DrawPlainly() {
    Surface& surface = AnySurface();
    const std::unique_ptr<host::Bitmap> bitmap = device_.Derive(surface.local);
    if (!bitmap) return;
    const RECTL to = FillAny(*bitmap->Object());
    if (surface.isWindow) ForgetDesktop();
    // The brush isn't matched to the format here, so the area is learned at the next comparison.
    if (surface.expected) surface.expected->Mark(to, false);
    surface.isMixed |= HasCopy(surface);
  }
  // Direct3D draws into the larger companion of a target, if that has one.
  void Render() {
    CSurface* surface = DdSurfaceOf(&AnySurface().local);
    if (!surface || !surface->shadowPair.shadow) return;
    // This calls into the driver directly, not by a request, so it has to take the device lock
    // itself.
    const CDevLockGuard lock(PdevOf(display_.Pdev()));
    SurfaceShadowUpdate(&surface->shadowPair, nullptr);
    // The update may fail to bring the companion up to date, in which case nothing is drawn into
    // it.
    if (!surface->shadowPair.current) return;
    CSurface* companion = surface->shadowPair.shadow;
    SurfaceFillRequest fill;
    fill.rectangle = {0, 0, LONG(1 + Any(companion->width)), LONG(1 + Any(companion->height))};
    fill.value = random_();
    SurfaceFill(companion, &fill);
  }
  void DrawDesktop() { desktop_->Mark(FillAny(*display_.Surface()), false); }
  RECTL FillAny(SURFOBJ& surface) {
    RECTL to = {LONG(Any(surface.sizlBitmap.cx)), LONG(Any(surface.sizlBitmap.cy)), 0, 0};
    to.right = to.left + 1 + Any(surface.sizlBitmap.cx - to.left);
    to.bottom = to.top + 1 + Any(surface.sizlBitmap.cy - to.top);
    host::Brush brush(random_() & 0xFFFFFF);
    // A fill may fail only while allocations are refused. The rectangle is returned either way,
    // and callers mark it unknown, as part of it may be drawn.
    EXPECT_TRUE(host::Canvas(surface).Fill(to, brush) || isRefused_);
    return to;
  }

  // ---- Questions

  void Statuses() {
    Surface& surface = AnySurface();
    DD_GETBLTSTATUSDATA blit = {};
    blit.lpDDSurface = &surface.local;
    blit.dwFlags = AnyBits({DDGBS_CANBLT, DDGBS_ISBLTDONE});
    device_.Ask(blit);
    DD_GETFLIPSTATUSDATA flip = {};
    flip.lpDDSurface = &surface.local;
    flip.dwFlags = AnyBits({DDGFS_CANFLIP, DDGFS_ISFLIPDONE});
    device_.Ask(flip);
  }
  void SetKey() {
    DD_SETCOLORKEYDATA request = {};
    request.lpDDSurface = &AnySurface().local;
    request.dwFlags = AnyBits({DDCKEY_SRCBLT});
    request.ckNew = {Any(4), Any(4)};
    device_.Ask(request);
  }
  void Raster() {
    DD_GETSCANLINEDATA line = {};
    device_.Ask(line);
    DD_WAITFORVERTICALBLANKDATA wait = {};
    wait.dwFlags = AnyBits({DDWAITVB_BLOCKBEGIN, DDWAITVB_BLOCKEND, DDWAITVB_I_TESTVB});
    device_.Ask(wait);
  }
  void Questions() {
    DD_GETAVAILDRIVERMEMORYDATA memory = {};
    memory.DDSCaps.dwCaps = random_();
    device_.Ask(memory);
  }
  void Overlays() {
    DD_UPDATEOVERLAYDATA update = {};
    Surface &overlay = AnySurface(), &under = AnySurface();
    update.lpDDSrcSurface = &overlay.local;
    // One update in three names no surface below the overlay.
    update.lpDDDestSurface = Any(3) ? &under.local : nullptr;
    update.rSrc = AnyRect(overlay);
    update.rDest = AnyRect(under);
    update.dwFlags = random_();
    device_.Ask(update);
    DD_SETOVERLAYPOSITIONDATA position = {};
    position.lpDDSrcSurface = &overlay.local;
    position.lpDDDestSurface = &under.local;
    position.lXPos = AnySide(width_);
    position.lYPos = AnySide(height_);
    device_.Ask(position);
    DDCOLORCONTROL colours = {};
    DD_COLORCONTROLDATA control = {};
    control.lpDDSurface = &overlay.local;
    control.lpColorData = &colours;
    control.dwFlags = AnyBits({1, 2});
    device_.Ask(control);
  }
  // As the board's utilities ask for it.
  void MirrorFilms() {
    // Three quarters of the requests set the process; the rest is shared by the other two codes.
    const uint32_t code = Any(4) ? kSetFilmProcess : Any(2) ? kSetFilmWindows : kShowNextFilm;
    std::vector<uint32_t> fields(37);
    if (code == kSetFilmProcess) {
      fields[0] = Any(8) != 0;
      fields[1] = process_.Id();
      // The fields are integers, so the ratio 4 / 3 is passed as the bits of a float. A quarter
      // are random bits instead, which may be no number at all.
      for (uint32_t i : {2, 3}) fields[i] = Any(4) ? std::bit_cast<uint32_t>(4.0f / 3) : random_();
    } else {
      fields[0] = 1 + Any(2);
      // Fills fields 4, 9, 14 and 19, leaving the fields between them zero.
      for (uint32_t i = 0; i < 4; ++i) fields[4 + 5 * i] = Any(5) ? 1 + Any(9) : 0;
    }
    host::ControlPanel(*session_.driver, display_).Ask(code, fields);
    uint32_t setup[3] = {2, 0, Any(2)}, reply[2];
    session_.driver->DrvEscape(display_.Surface(), kEscapeFollowWindow, sizeof setup, setup, sizeof reply,
                               reply);
  }

  // Session and display have to outlive the caller, as its destructor still sends requests.
  Session& session_;
  host::Display& display_;
  const bool looks_;  // at pixels
  host::DirectDrawDevice& device_;
  std::mt19937 random_;
  host::Process process_;
  // Declared before the desktop's record, which is built from these sizes in the order of
  // declaration.
  const LONG width_, height_;
  std::shared_ptr<Expected> desktop_;
  std::vector<std::unique_ptr<Surface>> surfaces_;
  std::vector<ULONG> views_;
  uint32_t drawn_ = 0;
  bool isRefused_ = false;
};

}  // namespace any
