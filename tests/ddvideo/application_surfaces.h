// Surfaces as the runtime describes them to the driver, for requests that no application gets through.
#pragma once

#include <algorithm>
#include <list>
#include <vector>

#include "platform/ddraw.h"

// Builds pixel formats and surface descriptions by hand, so that tests can call the driver with no
// runtime in between. The format helpers fill the slots of DDPIXELFORMAT in order. Add links the
// three parts of a surface to each other, and the other adders call it once per level. The
// pointers in list lead into surfaces, so they hold as long as the struct lives.
constexpr DDPIXELFORMAT Rgb(DWORD bits, DWORD red, DWORD green, DWORD blue, DWORD alpha = 0) {
  return {
      sizeof(DDPIXELFORMAT), DDPF_RGB | (alpha ? DDPF_ALPHAPIXELS : 0u), 0, {bits}, {red}, {green}, {blue}, {alpha}};
}
constexpr DDPIXELFORMAT Coded(DWORD code, DWORD flags = DDPF_FOURCC) {
  return {sizeof(DDPIXELFORMAT), flags, code, {}, {}, {}, {}, {}};
}
// The mask goes into the slot that Rgb uses for green. The slot before it, a stencil's depth,
// stays 0.
constexpr DDPIXELFORMAT Depth(DWORD bits, DWORD mask) {
  return {sizeof(DDPIXELFORMAT), DDPF_ZBUFFER, 0, {bits}, {}, {mask}, {}, {}};
}
constexpr DDPIXELFORMAT kTrueColour = Rgb(32, 0xFF0000, 0xFF00, 0xFF);

struct ApplicationSurfaces {
  struct Surface {
    DD_SURFACE_LOCAL local = {};
    DD_SURFACE_GLOBAL global = {};
    DD_SURFACE_MORE more = {};
  };
  ApplicationSurfaces() = default;
  ApplicationSurfaces(const ApplicationSurfaces&) = delete;
  ApplicationSurfaces& operator=(const ApplicationSurfaces&) = delete;

  Surface& Add(uint32_t width, uint32_t height, const DDPIXELFORMAT& format, DWORD caps, DWORD caps2 = 0,
               uint32_t depth = 0) {
    // A std::list doesn't move its elements, so pointers and references from earlier calls stay
    // good as more are added.
    Surface& surface = surfaces.emplace_back();
    surface.local.lpGbl = &surface.global;
    surface.local.lpSurfMore = &surface.more;
    surface.local.ddsCaps.dwCaps = caps;
    surface.more.ddsCapsEx.dwCaps2 = caps2;
    surface.more.ddsCapsEx.dwVolumeDepth = depth;
    surface.global.wWidth = width;
    surface.global.wHeight = height;
    surface.global.ddpfSurface = format;
    list.push_back(&surface.local);
    return surface;
  }
  void AddLevels(uint32_t side, const DDPIXELFORMAT& format, DWORD caps, DWORD caps2 = 0) {
    const bool isVolume = caps2 & DDSCAPS2_VOLUME;
    // Height is half the width and depth a quarter, neither below 1: a volume of side 8 gives
    // 8x4x2, 4x2x1, 2x1x1 and 1x1x1.
    for (uint32_t size = side; size; size /= 2)
      Add(size, std::max(size / 2, 1u), format, caps, caps2, isVolume ? std::max(size / 4, 1u) : 0);
  }
  void AddCube(uint32_t side, const DDPIXELFORMAT& format, DWORD caps) {
    // A face's levels come together before the next face: side 4 gives 18 surfaces.
    for (DWORD face = 0; face < 6; ++face)
      for (uint32_t size = side; size; size /= 2)
        Add(size, size, format, caps, DDSCAPS2_CUBEMAP | DDSCAPS2_CUBEMAP_POSITIVEX << face);
  }

  std::list<Surface> surfaces;
  std::vector<DD_SURFACE_LOCAL*> list;
};
