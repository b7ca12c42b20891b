#include "driver/ddvideo/decoder/motion_comp.h"

#include <cstddef>

#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/ddvideo/dd_capabilities.h"
#include "driver/ddvideo/dd_driver.h"
#include "driver/ddvideo/decoder/decoder.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/ddvideo/processing/video_processor.h"

namespace {

BOOL DxvaIsDecodeGuid(const CDdDriver* driver, const GUID& guid) {
  for (uint32_t i = 0; i < driver->decodeGuidCount; ++i)
    if (guid == *driver->guids[i]) return TRUE;
  return FALSE;
}

// An instance's decoder; null for those that have none.
CDxvaDecoder* DecoderOf(const CPdev* pdev, const DD_MOTIONCOMP_LOCAL* instance) {
  return instance && DxvaIsDecodeGuid(pdev->ddDriver, instance->guid)
             ? static_cast<CDxvaDecoder*>(instance->lpDriverReserved1)
             : nullptr;
}

// It may still draw. After a change of the mode the device has another one, or none.
BOOL IsActive(const CDxvaDecoder* decoder) { return decoder->pdev->aggregate->decoder == decoder; }

void Deactivate(const CDxvaDecoder* decoder) {
  if (!IsActive(decoder)) return;
  decoder->pdev->aggregate->decoder = nullptr;
  decoder->pdev->shared->decoderInUse = 0;
}

// ---- What applications prepare --------------------------------------------------------------------------------------

constexpr DDPIXELFORMAT BytesFormat(DWORD bits, DWORD alpha = 0) {
  return {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, {bits}, {0xFF0000}, {0xFF00}, {0xFF}, {alpha}};
}
constexpr DWORD kInSystem = DDSCAPS_SYSTEMMEMORY | DDSCAPS_OFFSCREENPLAIN;
constexpr DWORD kInVideo = DDSCAPS_VIDEOMEMORY | DDSCAPS_OFFSCREENPLAIN;
constexpr DWORD kResidualAlpha = 0x88000000;  // tells residuals from pictures

struct BufferKind {
  DWORD type, count, width, height;  // without a size: the film's
  DWORD caps = kInSystem;
  DDPIXELFORMAT format = BytesFormat(32);
};
constexpr BufferKind kBufferKinds[] = {
    {DXVA_PICTURE_DECODE_BUFFER, 1, 11, 1},
    {DXVA_MACROBLOCK_CONTROL_BUFFER, 4, 450, 32},
    {DXVA_RESIDUAL_DIFFERENCE_BUFFER, 4, 1024, 1220, kInVideo, BytesFormat(8, kResidualAlpha)},
    {DXVA_AYUV_BUFFER, 2, 0, 0},
    {DXVA_IA44_SURFACE_BUFFER, 2, 0, 0, kInVideo, BytesFormat(8)},
    {DXVA_DPXD_SURFACE_BUFFER, 1, 0, 0},
    {DXVA_HIGHLIGHT_BUFFER, 1, 6, 1},
    {DXVA_DCCMD_SURFACE_BUFFER, 1, 100, 1},
    {DXVA_ALPHA_BLEND_COMBINATION_BUFFER, 1, 19, 1},
    {DXVA_READ_BACK_BUFFER, 1, 0, 0},
};

void Describe(const BufferKind& kind, DWORD width, DWORD height, DDCOMPBUFFERINFO* info) {
  info->dwNumCompBuffers = kind.count;
  info->dwWidthToCreate = kind.width ? kind.width : kind.type == DXVA_DPXD_SURFACE_BUFFER ? width * 2 >> 2 : width;
  info->dwHeightToCreate = kind.height ? kind.height : height;
  const bool isResidual = kind.type == DXVA_RESIDUAL_DIFFERENCE_BUFFER;
  info->dwBytesToAllocate = info->dwWidthToCreate * info->dwHeightToCreate * (isResidual ? 1 : 4);
  info->ddCompCaps.dwCaps = kind.caps;
  info->ddPixelFormat = kind.format;
}

}  // namespace

DWORD DDICALL DdGetMoCompGuids(DD_GETMOCOMPGUIDSDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  const CDdDriver* driver = pdev->ddDriver;
  DWORD count = driver->guidCount;
  if (data->lpGuids) {
    if (count > data->dwNumGuids) count = data->dwNumGuids;
    for (DWORD i = 0; i < count; ++i) data->lpGuids[i] = *driver->guids[i];
  }
  data->dwNumGuids = count;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdGetMoCompFormats(DD_GETMOCOMPFORMATSDATA* data) {
  constexpr DDPIXELFORMAT kFilm = {sizeof(DDPIXELFORMAT), DDPF_FOURCC, FourCC("YV12"), {12}, {0}, {0}, {0}, {0}};
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  DWORD count = data->lpGuid && DxvaIsDecodeGuid(pdev->ddDriver, *data->lpGuid);
  if (data->lpFormats && count) {
    // Callers that don't say for how many they have room have it for one.
    data->lpFormats[0] = kFilm;
  }
  data->dwNumFormats = count;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdGetMoCompBuffInfo(DD_GETMOCOMPCOMPBUFFDATA* data) {
  DWORD count = DXVA_NUM_TYPES_COMP_BUFFERS;
  if (data->lpCompBuffInfo) {
    if (data->dwNumTypesCompBuffs && data->dwNumTypesCompBuffs < count) count = data->dwNumTypesCompBuffs;
    for (DWORD i = 0; i < count; ++i) {
      data->lpCompBuffInfo[i] = {};
      data->lpCompBuffInfo[i].dwSize = sizeof(DDCOMPBUFFERINFO);
    }
    for (const BufferKind& kind : kBufferKinds)
      if (kind.type < count) Describe(kind, data->dwWidth, data->dwHeight, &data->lpCompBuffInfo[kind.type]);
  }
  data->dwNumTypesCompBuffs = count;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdGetInternalMoCompInfo(DD_GETINTERNALMOCOMPDATA* data) {
  data->dwScratchMemAlloc = data->dwWidth * data->dwHeight * 6;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

// ---- Instances ------------------------------------------------------------------------------------------------------

namespace {

HRESULT CreateDecoder(CPdev* pdev, DD_CREATEMOCOMPDATA* data) {
  if (!data->lpData || data->dwDataSize < sizeof(DXVA_ConnectMode)) return E_INVALIDARG;
  const uint32_t mode = static_cast<const DXVA_ConnectMode*>(data->lpData)->wRestrictedMode;
  if (mode < DXVA_RESTRICTED_MODE_MPEG2_A || mode > DXVA_RESTRICTED_MODE_MPEG2_D ||
      data->ddUncompPixelFormat.dwFourCC != FourCC("YV12"))
    return E_INVALIDARG;
  if (pdev->shared->decoderInUse || !pdev->enabled) return E_OUTOFMEMORY;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  auto* decoder = new CDxvaDecoder(pdev, data->dwUncompWidth, data->dwUncompHeight);
  if (!decoder || !decoder->Create()) {
    delete decoder;
    return E_OUTOFMEMORY;
  }
  decoder->restrictedMode = mode;
  pdev->aggregate->decoder = decoder;
  pdev->shared->decoderInUse = 1;
  data->lpMoComp->lpDriverReserved1 = decoder;
  return DD_OK;
}

HRESULT CreateBob(CPdev* pdev, DD_CREATEMOCOMPDATA* data) {
  constexpr DWORD kRead = offsetof(DXVA_VideoDesc, d3dFormat) + sizeof(DXVA_VideoDesc::d3dFormat);
  if (!data->lpData || data->dwDataSize < kRead) return E_INVALIDARG;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  auto* bob = new CDxvaBobDevice(pdev);
  if (!bob) return E_OUTOFMEMORY;
  // Without a surface there is a device all the same. It refuses its blits.
  DxvaBobCreate(bob, *static_cast<const DXVA_VideoDesc*>(data->lpData));
  data->lpMoComp->lpDriverReserved1 = bob;
  return DD_OK;
}

HRESULT Create(CPdev* pdev, DD_CREATEMOCOMPDATA* data) {
  if (!data->lpGuid) return E_INVALIDARG;
  const GUID& guid = *data->lpGuid;
  if (DxvaIsDecodeGuid(pdev->ddDriver, guid)) return CreateDecoder(pdev, data);
  if (guid == DXVA_DeinterlaceBobDevice) return CreateBob(pdev, data);
  // These need nothing of their own.
  return guid == DXVA_DeinterlaceContainerDevice || guid == DXVA_ProcAmpControlDevice ? DD_OK : E_INVALIDARG;
}

}  // namespace

DWORD DDICALL DdCreateMoComp(DD_CREATEMOCOMPDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  data->lpMoComp->lpDriverReserved1 = nullptr;
  data->ddRVal = Create(pdev, data);
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdDestroyMoComp(DD_DESTROYMOCOMPDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  data->ddRVal = DD_OK;
  if (!data->lpMoComp) return DDHAL_DRIVER_HANDLED;
  if (CDxvaDecoder* decoder = DecoderOf(pdev, data->lpMoComp)) {
    Deactivate(decoder);
    CHwAccessGuard access(pdev->adapter);
    delete decoder;
  } else if (data->lpMoComp->guid == DXVA_DeinterlaceBobDevice) {
    CHwAccessGuard access(pdev->adapter);
    delete static_cast<CDxvaBobDevice*>(data->lpMoComp->lpDriverReserved1);
  }
  data->lpMoComp->lpDriverReserved1 = nullptr;
  return DDHAL_DRIVER_HANDLED;
}

void DxvaReleaseSurfaces(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  CDxvaDecoder* decoder = pdev->aggregate ? pdev->aggregate->decoder : nullptr;
  if (!decoder) return;
  Deactivate(decoder);
  for (CSurface*& surface : decoder->work) {
    delete surface;
    surface = nullptr;
  }
}

// ---- Pictures -------------------------------------------------------------------------------------------------------

DWORD DDICALL DdBeginMoCompFrame(DD_BEGINMOCOMPFRAMEDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  data->ddRVal = DD_OK;
  CDxvaDecoder* decoder = DecoderOf(pdev, data->lpMoComp);
  if (!decoder) return DDHAL_DRIVER_HANDLED;
  data->ddRVal = E_INVALIDARG;
  CSurface* surface = DdSurfaceOf(data->lpDestSurface);
  if (!data->lpInputData || data->dwInputDataSize < sizeof(uint16_t) || !surface || surface->pdev != decoder->pdev ||
      surface->format->id != Format::YV12 || !surface->planar.chroma)
    return DDHAL_DRIVER_HANDLED;
  const uint32_t index = *static_cast<const uint16_t*>(data->lpInputData);
  if (index >= CDxvaDecoder::kPictures) return DDHAL_DRIVER_HANDLED;
  decoder->destination = index;
  decoder->pictures[index] = surface;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

// It may have been decoded into a film that is on show.
DWORD DDICALL DdEndMoCompFrame(DD_ENDMOCOMPFRAMEDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  const CDxvaDecoder* decoder = DecoderOf(pdev, data->lpMoComp);
  CSurface* picture = decoder && IsActive(decoder) ? decoder->pictures[decoder->destination] : nullptr;
  if (picture && picture->surfaceFlags & kSurfaceOverlay) {
    CHwAccessGuard access(pdev->adapter);
    CFpuGuard fpu(&pdev->aggregate->fpuArea);
    HeadOverlayFilmChanged(pdev, picture);
  }
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

// Locks know when a surface is ready.
DWORD DDICALL DdQueryMoCompStatus(DD_QUERYMOCOMPSTATUSDATA* data) {
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

namespace {

// Configurations, as far as they are the application's choice.
BOOL DxvaConfigMatches(const void* proposal, const void* known, uint32_t from, uint32_t end) {
  return __builtin_memcmp(static_cast<const uint8_t*>(proposal) + from, static_cast<const uint8_t*>(known) + from,
                          end - from) == 0;
}

HRESULT AnswerQuery(const CDxvaDecoder* decoder, DD_RENDERMOCOMPDATA* data) {
  constexpr uint32_t kChoices = offsetof(DXVA_ConfigAlphaLoad, bConfigDataType);  // behind the same header everywhere
  const DWORD query = data->dwFunction & kDxvaFunctionMask;
  if (query != DXVA_QUERYORREPLYFUNCFLAG_DECODER_PROBE_QUERY && query != DXVA_QUERYORREPLYFUNCFLAG_DECODER_LOCK_QUERY)
    return S_FALSE;
  const CDdDriver* driver = decoder->pdev->ddDriver;
  const uint32_t mode = decoder->restrictedMode;
  const void* known;
  uint32_t size;
  DXVA_ConfigAlphaLoad alphaLoad = driver->alphaLoad[mode];
  switch (data->dwFunction & 0xFF) {
    case kDxvaPictureDecode:
      known = &driver->pictureDecode[mode];
      size = sizeof(DXVA_ConfigPictureDecode);
      break;
    case kDxvaAlphaLoad:
      alphaLoad.bConfigDataType = 1;
      known = &alphaLoad;
      size = sizeof(DXVA_ConfigAlphaLoad);
      break;
    default:
      known = &driver->alphaCombine[mode];
      size = sizeof(DXVA_ConfigAlphaCombine);
      break;
  }
  if (data->dwInputDataSize < size || data->dwOutputDataSize < size) return E_INVALIDARG;
  const BOOL isTaken = DxvaConfigMatches(data->lpInputData, known, kChoices, size);
  __builtin_memcpy(data->lpOutputData, isTaken ? data->lpInputData : known, size);
  *static_cast<DWORD*>(data->lpOutputData) =
      data->dwFunction | kDxvaFromAccelerator | WordWhen(!isTaken, kDxvaRejected);
  return isTaken ? DD_OK : S_FALSE;
}

// Of a buffer in the application's memory. It may be unmapped at any time.
uint32_t BufferBytes(const DD_SURFACE_LOCAL* local) {
  const DD_SURFACE_GLOBAL& global = *local->lpGbl;
  if (!(local->ddsCaps.dwCaps & DDSCAPS_SYSTEMMEMORY) || global.lPitch <= 0) return 0;
  const uint64_t bytes = uint64_t{static_cast<uint32_t>(global.lPitch)} * global.wHeight;
  return bytes < 0x7FFFFFFF ? static_cast<uint32_t>(bytes) : 0x7FFFFFFF;
}
BOOL ReadBuffer(const DD_SURFACE_LOCAL* local, void* to, uint32_t bytes) {
  return BufferBytes(local) >= bytes &&
         KernelCopyFromUser(to, reinterpret_cast<const void*>(local->lpGbl->fpVidMem), bytes);
}

BOOL HoldsResiduals(const CDxvaDecoder* decoder, const CSurface* surface) {
  return surface && surface->pdev == decoder->pdev && surface->block && surface->bitsPerPixel == 8 &&
         surface->layouts[kUsageEngine2d].Kind() == Tiling::Buffer;
}

// What the buffers of a call hold is taken over before any of it is used.
HRESULT TakeBuffer(CDxvaDecoder* decoder, const DXVA_BufferDescription& description, const DDMOCOMPBUFFERINFO& buffer,
                   bool* hasMacroblocks, bool* hasBlend) {
  constexpr uint32_t kBuffersOfType = 4;
  const DD_SURFACE_LOCAL* local = buffer.lpCompSurface;
  if (description.dwTypeIndex >= DXVA_NUM_TYPES_COMP_BUFFERS || description.dwBufferIndex >= kBuffersOfType || !local ||
      !local->lpGbl)
    return E_INVALIDARG;
  CSurface* surface = DdSurfaceOf(local);
  switch (description.dwTypeIndex) {
    case 0:
    case DXVA_PICTURE_DECODE_BUFFER:
      return ReadBuffer(local, &decoder->parameters, sizeof(decoder->parameters)) ? DD_OK : E_INVALIDARG;
    case DXVA_MACROBLOCK_CONTROL_BUFFER: {
      uint32_t bytes = BufferBytes(local);
      if (bytes > CDxvaDecoder::kMostRecordBytes) bytes = CDxvaDecoder::kMostRecordBytes;
      // No record is longer than one of a predicted picture.
      const uint64_t used = uint64_t{description.dwNumMBsInBuffer} * sizeof(DXVA_MBctrl_P_HostResidDiff_1);
      if (bytes > used) bytes = static_cast<uint32_t>(used);
      if (BufferBytes(local) < sizeof(DXVA_MBctrl_I_HostResidDiff_1) || !ReadBuffer(local, decoder->records, bytes))
        return E_INVALIDARG;
      decoder->recordBytes = bytes;
      decoder->macroblocks = description.dwNumMBsInBuffer;
      *hasMacroblocks = true;
      return DD_OK;
    }
    case DXVA_RESIDUAL_DIFFERENCE_BUFFER:
      if (!HoldsResiduals(decoder, surface)) return E_INVALIDARG;
      decoder->residuals = surface;
      return DD_OK;
    case DXVA_AYUV_BUFFER:
      if (!ReadBuffer(local, decoder->colours, sizeof(decoder->colours))) return E_INVALIDARG;
      decoder->hasColours = decoder->isPaletteStale = TRUE;
      return DD_OK;
    case DXVA_IA44_SURFACE_BUFFER:
      if (!surface || surface->pdev != decoder->pdev || surface->bitsPerPixel != 8) return E_INVALIDARG;
      decoder->graphic = surface;
      return DD_OK;
    case DXVA_ALPHA_BLEND_COMBINATION_BUFFER:
      if (!ReadBuffer(local, &decoder->blend, sizeof(decoder->blend))) return E_INVALIDARG;
      *hasBlend = true;
      return DD_OK;
    default:
      return DD_OK;
  }
}

HRESULT Execute(CDxvaDecoder* decoder, const DD_RENDERMOCOMPDATA& data) {
  if (!data.dwNumBuffers) return DD_OK;
  if (!data.lpBufferInfo || data.dwInputDataSize / sizeof(DXVA_BufferDescription) < data.dwNumBuffers)
    return E_INVALIDARG;
  CPdev* pdev = decoder->pdev;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  bool hasMacroblocks = false, hasBlend = false;
  decoder->residuals = nullptr;
  for (DWORD i = 0; i < data.dwNumBuffers; ++i) {
    const auto& description = static_cast<const DXVA_BufferDescription*>(data.lpInputData)[i];
    const HRESULT result = TakeBuffer(decoder, description, data.lpBufferInfo[i], &hasMacroblocks, &hasBlend);
    if (result != DD_OK) return result;
  }
  if (!IsActive(decoder)) return DD_OK;
  if (hasMacroblocks && decoder->residuals) DxvaDecodeFrame(decoder);
  if (hasBlend) DxvaBlendFrame(decoder);
  return DD_OK;
}

HRESULT RenderWithDecoder(CDxvaDecoder* decoder, DD_RENDERMOCOMPDATA* data) {
  if (!decoder || !data->lpInputData || !data->lpOutputData) return E_POINTER;
  if (data->dwOutputDataSize < sizeof(DWORD)) return E_INVALIDARG;
  const DWORD function = data->dwFunction & kDxvaFunctionMask;
  const HRESULT usual = function == kDxvaEncryptionOfHost || function == kDxvaEncryptionOfAccelerator ? S_FALSE : DD_OK;
  *static_cast<DWORD*>(data->lpOutputData) = 0;
  HRESULT result = DD_OK;
  switch (data->dwFunction & 0xFF) {
    case kDxvaExecute: result = Execute(decoder, *data); break;
    case kDxvaPictureDecode:
    case kDxvaAlphaLoad:
    case kDxvaAlphaCombine: return AnswerQuery(decoder, data);
  }
  return result == DD_OK ? usual : result;
}

HRESULT Process(CPdev* pdev, const DD_RENDERMOCOMPDATA& data) {
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->aggregate->fpuArea);
  const GUID& guid = data.lpMoComp->guid;
  const bool isQuery = !data.dwNumBuffers && !data.lpBufferInfo;
  const bool isBlit = data.dwNumBuffers && !data.lpOutputData && data.dwFunction == kDxvaVideoBlt && pdev->enabled;
  if (guid == DXVA_DeinterlaceContainerDevice && isQuery) return DxvaDeinterlaceQueryModes(data);
  if (guid == DXVA_ProcAmpControlDevice && isBlit) return DxvaProcAmpBlt(pdev, data);
  auto* bob = static_cast<CDxvaBobDevice*>(data.lpMoComp->lpDriverReserved1);
  return guid == DXVA_DeinterlaceBobDevice && isBlit && bob ? DxvaDeinterlaceBlt(bob, data) : E_INVALIDARG;
}

}  // namespace

DWORD DDICALL DdRenderMoComp(DD_RENDERMOCOMPDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD);
  CDevLockGuard lock(pdev);
  if (!data->lpMoComp) data->ddRVal = E_POINTER;
  else if (DxvaIsDecodeGuid(pdev->ddDriver, data->lpMoComp->guid))
    data->ddRVal = RenderWithDecoder(DecoderOf(pdev, data->lpMoComp), data);
  else data->ddRVal = Process(pdev, *data);
  return DDHAL_DRIVER_HANDLED;
}
