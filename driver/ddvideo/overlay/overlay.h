// Films that applications lay over the desktop: what is to be shown, and what others ask about it. Under the device
// lock.
#pragma once

#include "driver/display/flip_controller.h"
#include "driver/surface/surface.h"

struct OverlayKey {
  uint32_t low, high;

  bool operator==(const OverlayKey&) const = default;
};

// A film and its place. Rectangles of the desktop may lead out of it.
struct COverlayParams {
  enum Flags : uint32_t {
    DestinationKey = 1u << 0,  // the film is seen where the desktop has this colour
    SourceKey = 1u << 1,       // the film's own pixels of this colour aren't seen
    Alpha = 1u << 2,
    FlipX = 1u << 3,
    FlipY = 1u << 4,
    Bob = 1u << 6,             // a flip shows one field of the picture
    Interleaved = 1u << 7,     // a field's lines are every other one of the picture
    AutoFlip = 1u << 8,        // fields take turns by themselves
  };
  static constexpr uint32_t kAlphaOfPixels = 0xFFFFFFFF;

  uint32_t flags = 0;
  CSurface* surface = nullptr;
  RECTL source = {};
  RECTL destination = {};
  BOOL shown = FALSE;
  OverlayKey destinationKey = {}, sourceKey = {};  // 0 without their flags, as the next
  uint32_t alpha = 0;

  // Replaces the key that the film has.
  void SetKey(uint32_t flag, const OverlayKey& key) {
    flags = (flags & ~(DestinationKey | SourceKey)) | flag;
    destinationKey = flag == DestinationKey ? key : OverlayKey{};
    sourceKey = flag == SourceKey ? key : OverlayKey{};
  }

  bool operator==(const COverlayParams& other) const { return !__builtin_memcmp(this, &other, sizeof(*this)); }
};

struct DdOverlayFlipRequest {
  static constexpr uint32_t kBothFields = 2;

  CSurface* surface;
  uint32_t field = kBothFields;  // 0, 1: that one alone
};

// Null while no film is shown on the device's head.
const COverlayParams* OverlayOnShow(const CPdev* pdev);
// Where no unit lays films over the desktop, the outputs show a copy of it with the film. Null: they don't, or the copy
// isn't as large as the desktop.
CSurface* OverlayDesktopWithFilm(const CPdev* pdev);

// The screen may still show what this film held before its last flip, or the flip isn't done yet.
BOOL OverlayHolds(CPdev* pdev, const CSurface* film);
// The surface is still on the screen, or will be: a flip from or to it isn't done. Writing it now might be seen.
inline BOOL DdScreenHolds(CPdev* pdev, const CSurface* surface) {
  if (surface->surfaceFlags & kSurfaceOverlay) [[unlikely]] return OverlayHolds(pdev, surface);
  return FlipControllerIsPending(HeadFlips(pdev), surface, kFlipDesktop);
}
