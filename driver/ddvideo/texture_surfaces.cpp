// Textures: many surfaces of an application in one allocation.
#include "driver/core/device_lock.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/surface/textures.h"

namespace {


struct LevelSize {
  explicit LevelSize(const DD_SURFACE_LOCAL& local)
      : width(local.lpGbl->wWidth), height(local.lpGbl->wHeight), depth(1) {
    const DD_SURFACE_MORE* more = local.lpSurfMore;
    if (more && more->ddsCapsEx.dwCaps2 & DDSCAPS2_VOLUME && more->ddsCapsEx.dwVolumeDepth)
      depth = more->ddsCapsEx.dwVolumeDepth;
  }
  bool IsPossible() const {
    return width && width <= kLargestSide && height && height <= kLargestSide && depth <= kLargestSide;
  }
  uint32_t Class() const { return Log2MaxDim(width, height, depth); }

  uint32_t width, height, depth;
};

uint32_t DdCubeFaceIndex(const DD_SURFACE_LOCAL& local) {
  const DWORD caps2 = local.lpSurfMore ? local.lpSurfMore->ddsCapsEx.dwCaps2 : 0;
  constexpr DWORD kFaces[] = {DDSCAPS2_CUBEMAP_POSITIVEX, DDSCAPS2_CUBEMAP_NEGATIVEX, DDSCAPS2_CUBEMAP_POSITIVEY,
                              DDSCAPS2_CUBEMAP_NEGATIVEY, DDSCAPS2_CUBEMAP_POSITIVEZ, DDSCAPS2_CUBEMAP_NEGATIVEZ};
  for (uint32_t face = 1; face < 6; ++face)
    if (caps2 & kFaces[face]) return face;
  return 0;
}

// As many as the list has surfaces for. Lightweight textures have one for all levels.
uint32_t LevelCount(const DD_CREATESURFACEDATA& data) {
  const DD_SURFACE_MORE* more = data.lplpSList[0]->lpSurfMore;
  const uint32_t largest = LevelSize(*data.lplpSList[0]).Class(), most = largest + 1;
  if (more && more->ddsCapsEx.dwCaps3 & DDSCAPS3_LIGHTWEIGHTMIPMAP)
    return !more->dwMipMapCount ? 1 : more->dwMipMapCount < most ? more->dwMipMapCount : most;
  uint32_t smallest = largest;
  for (DWORD i = 1; i < data.dwSCnt; ++i) {
    const uint32_t sizeClass = LevelSize(*data.lplpSList[i]).Class();
    if (sizeClass < smallest) smallest = sizeClass;
  }
  return largest - smallest + 1;
}

// FALSE for a list that isn't one texture.
BOOL FillTextureRequest(CPdev* pdev, const DD_CREATESURFACEDATA& data, CSurfaceRequest* request) {
  const DD_SURFACE_LOCAL& top = *data.lplpSList[0];
  const LevelSize size(top);
  for (DWORD i = 0; i < data.dwSCnt; ++i) {
    const LevelSize level(*data.lplpSList[i]);
    if (!level.IsPossible() || level.Class() > size.Class()) return FALSE;  // the largest one comes first
  }
  request->format = FormatForSurface(pdev->adapter->formats, top.lpGbl->ddpfSurface);
  request->width = size.width;
  request->height = size.height;
  request->depth = size.depth;
  request->levels = LevelCount(data);
  return request->format != nullptr;
}

CSurface* FindLevel(const CMipCubeTexture& texture, const DD_SURFACE_LOCAL& top, const DD_SURFACE_LOCAL& local) {
  const LevelSize size(local);
  CSurface* surface = GetChainSurface(&texture, LevelSize(top).Class() - size.Class(), DdCubeFaceIndex(local));
  const bool isIt =
      surface && surface->width == size.width && surface->height == size.height && surface->depth == size.depth;
  return isIt ? surface : nullptr;
}

// Each surface gets its level. FALSE, and nobody has one, when there is none for it, or another one has it.
BOOL HandOut(CMipCubeTexture* texture, const DD_CREATESURFACEDATA& data) {
  for (DWORD i = 0; i < data.dwSCnt; ++i) {
    CSurface* surface = FindLevel(*texture, *data.lplpSList[0], *data.lplpSList[i]);
    for (DWORD j = 0; surface && j < i; ++j)
      if (DdSurfaceOf(data.lplpSList[j]) == surface) surface = nullptr;
    if (!surface) {
      while (i--) DdSurfaceAttachLocal(data.lplpSList[i], nullptr);
      return FALSE;
    }
    DdSurfaceAttachLocal(data.lplpSList[i], surface);
  }
  texture->applications = data.dwSCnt;
  return TRUE;
}

BOOL CreateTexture(CPdev* pdev, DD_CREATESURFACEDATA* data, uint32_t kind) {
  DevLockExpect(pdev->adapter);
  CSurfaceRequest request;
  request.flags = kSurfaceMipmapped | kind;
  if (!FillTextureRequest(pdev, *data, &request)) return FALSE;
  DdFillSurfaceRequest(pdev, *data->lplpSList[0], *data->lpDDSurfaceDesc, &request);
  CMipCubeTexture* texture = SurfaceCreateTexture(pdev, &request);
  if (!texture) return FALSE;
  if (!HandOut(texture, *data)) {
    delete texture;
    return FALSE;
  }
  for (DWORD i = 0; i < data->dwSCnt; ++i) {
    DD_SURFACE_LOCAL* local = data->lplpSList[i];
    DdSurfaceRegister(pdev, local, data->lpDDSurfaceDesc, DdSurfaceOf(local));
  }
  return TRUE;
}

}  // namespace

BOOL DdCreateMipChain(CPdev* pdev, DD_CREATESURFACEDATA* data) { return CreateTexture(pdev, data, 0); }
BOOL DdCreateCubeTexture(CPdev* pdev, DD_CREATESURFACEDATA* data) { return CreateTexture(pdev, data, kSurfaceCube); }
BOOL DdCreateVolumeTexture(CPdev* pdev, DD_CREATESURFACEDATA* data) {
  return CreateTexture(pdev, data, kSurfaceVolume);
}

BOOL DdCreatePrivateTexture(CPdev* pdev, DD_CREATESURFACEDATA* data) {
  DevLockExpect(pdev->adapter);
  constexpr DWORD kMostLevels = CMipCubeTexture::kSizeClasses;
  CSurfaceRequest request;
  request.flags = kSurfaceSystem | kSurfaceClientMemory | kSurfaceMipmapped;
  if (data->dwSCnt > kMostLevels || !FillTextureRequest(pdev, *data, &request) || request.levels != data->dwSCnt)
    return FALSE;
  // Where each level finds its memory, once the runtime has it.
  uint32_t owners[kMostLevels] = {};
  const uint32_t largest = LevelSize(*data->lplpSList[0]).Class();
  for (DWORD i = 0; i < data->dwSCnt; ++i)
    owners[largest - LevelSize(*data->lplpSList[i]).Class()] = reinterpret_cast<uint32_t>(data->lplpSList[i]);
  request.clientAddresses = owners;
  CMipCubeTexture* texture = SurfaceCreateTexture(pdev, &request);
  if (!texture) return FALSE;
  if (!HandOut(texture, *data)) {
    delete texture;
    return FALSE;
  }
  for (DWORD i = 0; i < data->dwSCnt; ++i) {
    DD_SURFACE_GLOBAL* global = data->lplpSList[i]->lpGbl;
    const CSurface* surface = DdSurfaceOf(data->lplpSList[i]);
    global->fpVidMem = DDHAL_PLEASEALLOC_USERMEM;
    global->dwUserMemSize = surface->request.size + kGuardBytes;
    global->lPitch = static_cast<LONG>(SurfaceGetPitch(surface));
  }
  return TRUE;
}
