/*
 * Keeps the views by which a program's Direct3D commands name its surfaces and buffers in step
 * with what the runtime announces. A walk starts at one surface and follows its attachments. A
 * released surface loses its view; another has its view found or created by handle, then filled
 * from the driver's own object or, failing that, from a description of its system memory. Mipmap
 * levels in system memory that one walk meets gather in a single group, which the walk holds until
 * it ends. Registration expects the device lock, which the creating callback takes first, before
 * hardware access and the floating-point state.
 */
#include "driver/d3d/announced_surfaces.h"

#include <algorithm>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/core/settings.h"
#include "driver/d3d/head_record.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"

namespace {

struct ShapeInfo { ViewShape shape; uint32_t face, depth; };

// Needs lpSurfMore. RegisterOne ends earlier for surfaces without it, because their handle then
// counts as 0.
ShapeInfo ShapeOf(const DD_SURFACE_LOCAL& local) {
  const DDSCAPSEX& caps = local.lpSurfMore->ddsCapsEx;
  if (caps.dwCaps2 & DDSCAPS2_VOLUME) {
    const uint32_t depth = caps.dwVolumeDepth & 0xFFFF;
    return {kViewVolume, 0, depth ? depth : 1};
  }
  if (!(caps.dwCaps2 & DDSCAPS2_CUBEMAP)) return {kViewPlain, 0, 1};
  // The face bits follow POSITIVEX in order, so NEGATIVEX gives 1. The search stops at 5, which is
  // also the answer when no face bit is set.
  uint32_t face = 0;
  while (face < 5 && !(caps.dwCaps2 & DDSCAPS2_CUBEMAP_POSITIVEX << face)) ++face;
  return {kViewCubeFace, face, 1};
}

// FALSE for sizes that 32 bits can't count.
BOOL DescribeImage(const CAdapter* adapter, const DD_SURFACE_LOCAL& local, SystemImage* image) {
  const DD_SURFACE_GLOBAL& global = *local.lpGbl;
  const ShapeInfo info = ShapeOf(local);
  *image = {};
  image->memory = reinterpret_cast<uint8_t*>(global.fpVidMem);
  image->format = FormatForSurface(adapter->formats, global.ddpfSurface);
  image->shape = info.shape;
  image->face = info.face;
  image->isMipmapped = (local.ddsCaps.dwCaps & DDSCAPS_MIPMAP) != 0;
  image->width = global.wWidth;
  image->height = global.wHeight;
  image->depth = info.depth;

  // Counted in 64 bits, so that large sizes reach the check below instead of wrapping around.
  uint64_t rows = global.wHeight;
  uint64_t rowBytes = static_cast<uint32_t>(global.lPitch);
  const uint32_t formatClass = image->format ? image->format->formatClass : 0;
  if (formatClass == kFormatCompressed) {
    // The runtime tells the size of all of it, and leaves no gaps.
    rowBytes = (uint64_t{global.wWidth} + 3) / 4 * 2 * image->format->bitsPerPixel;
    // A block covers 4 x 4 pixels. At 4 bits per pixel and 10 x 10 pixels, a row has 3 blocks of 8
    // bytes, thus 24 bytes, and there are 3 such rows: 72 bytes. The pitch is given per row of
    // pixels: 24 / 4 = 6.
    rows = (rows + 3) / 4;
    image->pitch = static_cast<uint32_t>(rowBytes / 4);
  } else {
    // These rows count as packed, whatever lPitch says. Two pixels share 4 bytes, so a width of 1
    // still takes 4.
    if (formatClass == kFormatYuv && image->format->bitsPerPixel == 16)
      rowBytes = global.wWidth > 1 ? uint64_t{global.wWidth} * 2 : 4;
    image->pitch = static_cast<uint32_t>(rowBytes);
  }
  uint64_t sliceBytes = rowBytes * rows;
  if (info.shape == kViewVolume && global.dwBlockSizeY) sliceBytes = global.dwBlockSizeY;
  // The depth is at least 1, so a slice is never larger than the whole, and both fit in 32 bits
  // after this check.
  if (sliceBytes * info.depth > 0x7FFFFFFF) return FALSE;
  image->slicePitch = static_cast<uint32_t>(sliceBytes);
  image->size = static_cast<uint32_t>(sliceBytes * info.depth);
  return TRUE;
}

// A new view describes nothing until then.
BOOL BuildViewFromDdSurface(CSurfaceView* view, const DD_SURFACE_LOCAL& local) {
  // An object of the driver's wins over system memory. On FALSE the caller has to destroy the
  // view, which may describe nothing yet.
  const DD_SURFACE_GLOBAL& global = *local.lpGbl;
  if (view->kind == kViewBuffer) {
    if (auto* buffer = reinterpret_cast<CRenamableBuffer*>(global.dwReserved1)) {
      BuildBufferView(view, buffer);
      return TRUE;
    }
  } else if (CSurface* surface = DdSurfaceOf(&local)) {
    BuildSurfaceView(view, surface);
    return TRUE;
  }
  if (!(local.ddsCaps.dwCaps & DDSCAPS_SYSTEMMEMORY)) return FALSE;  // the driver had it, and has no more

  SystemImage image = {};
  if (view->kind == kViewBuffer) {
    image.memory = reinterpret_cast<uint8_t*>(global.fpVidMem);
    image.shape = kViewOfBuffer;
    image.size = global.dwLinearSize;
  } else if (!DescribeImage(view->record->adapter, local, &image)) {
    return FALSE;
  }
  BuildSystemView(view, image);
  return TRUE;
}

// What one registration carries from surface to surface. At its end the group is no longer held;
// one that got no level is deleted here, while one with levels outlives the walk.
struct Walk {
  ~Walk() {
    if (!levels) return;
    levels->isHeld = FALSE;
    if (!levels->count) delete levels;
  }

  D3dLocalRecord* record;
  const DD_SURFACE_LOCAL* start;
  CMipGroup* levels = nullptr;  // of what has no surface of the driver's
  struct Size { uint32_t width, height; } next[CMipGroup::kFaces] = {};  // of a compressed level
};

// The runtime rounds the sizes of compressed levels up to whole blocks: several would have the same one.
void TakeLevelSize(Walk* walk, CSurfaceView* view) {
  // The first level of a face gives the true size, and later ones take halves of it instead of
  // their own. From 8 x 8 the next are 4 x 4, 2 x 2 and 1 x 1, where the runtime says 4 x 4 each
  // time. This needs the levels in order, largest first. Halves never fall below 1, so a width of
  // 0 marks a face without levels so far.
  if (!view->format || view->format->formatClass != kFormatCompressed) return;
  Walk::Size& size = walk->next[view->face];
  if (!size.width) size = {view->width, view->height};
  view->width = size.width;
  view->height = size.height;
  size = {std::max(size.width / 2, 1u), std::max(size.height / 2, 1u)};
}

// A view that already has a group keeps it. When memory for a group is refused, the view stays
// registered without one, and the next level tries again.
void JoinTexture(Walk* walk, CSurfaceView* view) {
  if (view->levels || view->location != kViewInSystem || view->surface || !view->isMipmapped) return;
  if (!walk->levels) {
    if (!(walk->levels = new CMipGroup)) return;
    walk->levels->isHeld = TRUE;
  }
  TakeLevelSize(walk, view);
  MipGroupAdd(walk->levels, view);
}

HRESULT RegisterOne(Walk* walk, const DD_SURFACE_LOCAL& local) {
  const ViewKind kind = local.ddsCaps.dwCaps & DDSCAPS_EXECUTEBUFFER ? kViewBuffer : kViewSurface;
  const uint32_t handle = local.lpSurfMore ? local.lpSurfMore->dwSurfaceHandle : 0;
  if (IsReleased(local)) {
    D3dHandleDestroy(walk->record, kind, handle);
    return DD_OK;
  }
  // Older runtimes have no handles. Without Direct3D none tells its version, and nobody needs them.
  constexpr uint32_t kHasHandles = 0x700;
  // With the setting at 1 a missing handle is an error that ends the walk. Otherwise the surface
  // is passed over, and the walk goes on to its attachments.
  if (DirectXVersion < kHasHandles || !handle)
    return SettingValue(walk->record->adapter->settings, Setting::D3DEnable) == 1 ? E_OUTOFMEMORY : DD_OK;
  CSurfaceView* view = D3dViewFindOrCreate(walk->record, kind, handle);
  if (!view) return E_OUTOFMEMORY;
  if (!BuildViewFromDdSurface(view, local)) {
    D3dHandleDestroy(walk->record, kind, handle);
    return E_OUTOFMEMORY;
  }
  JoinTexture(walk, view);
  return DD_OK;
}

// Surfaces that take turns on the screen are attached in a circle.
HRESULT RegisterAll(Walk* walk, const DD_SURFACE_LOCAL& local) {
  // Goes depth first and stops at the first error; views registered until then stay. In a circle
  // A, B, C that starts at A, the link from C back to A is skipped, which ends the recursion.
  if (const HRESULT result = RegisterOne(walk, local)) return result;
  for (const DD_ATTACHLIST* link = local.lpAttachList; link; link = link->lpLink) {
    if (!link->lpAttached || link->lpAttached == walk->start) continue;
    if (const HRESULT result = RegisterAll(walk, *link->lpAttached)) return result;
  }
  return DD_OK;
}

}  // namespace

HRESULT D3dRegisterSurface(D3dLocalRecord* record, DD_SURFACE_LOCAL* local) {
  DevLockExpect(record->adapter);
  Walk walk = {record, local};
  return RegisterAll(&walk, *local);
}

// ---- Callbacks ------------------------------------------------------------------------------------------------------

DWORD DDICALL DdCreateSurfaceEx(DD_CREATESURFACEEXDATA* data) {
  data->ddRVal = E_INVALIDARG;
  if (!data->lpDDSLcl) return DDHAL_DRIVER_HANDLED;
  CPdev* pdev = PdevOf(data->lpDDLcl);
  CDevLockGuard lock(pdev);
  // Stands for both failures that follow: a disabled device and a record that can't be created.
  data->ddRVal = E_OUTOFMEMORY;
  // What is freed needs no engine.
  if (!pdev->enabled && !IsReleased(*data->lpDDSLcl)) return DDHAL_DRIVER_HANDLED;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->fpuArea);
  if (D3dLocalRecord* record = D3dLocalRecordCreate(pdev, data->lpDDLcl))
    data->ddRVal = D3dRegisterSurface(record, data->lpDDSLcl);
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdDestroyDDLocal(DD_DESTROYDDLOCALDATA* data) {
  CPdev* pdev = PdevOf(data->pDDLcl);
  CDevLockGuard lock(pdev);
  D3dHeadRecord* head = pdev->adapter->direct3d[pdev->headIndex];
  // Without a head record there is nothing to remove, and the runtime goes on by itself.
  if (!head) return DDHAL_DRIVER_NOTHANDLED;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->fpuArea);
  D3dLocalRecordRemove(head, data->pDDLcl);
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdGetDriverState(DD_GETDRIVERSTATEDATA* data) {
  data->ddRVal = E_NOTIMPL;
  return DDHAL_DRIVER_HANDLED;
}
