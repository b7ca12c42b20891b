#include "driver/ddvideo/driver_info.h"

#include "driver/core/chip_revision.h"
#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_driver.h"

namespace {

enum class Offered { Always, WithDecoder, WithVideoPorts };

// Answers that are blocks of the DirectDraw driver object.
struct CopiedBlock {
  GUID guid;
  const void* (*address)(const CDdDriver* driver);
  uint32_t bytes;
  Offered offered = Offered::Always;
};
#define BLOCK(member) [](const CDdDriver* driver) -> const void* { return &driver->member; }, sizeof(CDdDriver::member)
constexpr CopiedBlock kCopiedBlocks[] = {
    {GUID_D3DCallbacks, BLOCK(d3dCallbacks)},
    {GUID_D3DCaps, BLOCK(d3dDriverData)},
    {GUID_D3DCallbacks2, BLOCK(d3dCallbacks2)},
    {GUID_D3DCallbacks3, BLOCK(d3dCallbacks3)},
    {GUID_D3DExtendedCaps, BLOCK(d3dExtendedCaps)},
    {GUID_Miscellaneous2Callbacks, BLOCK(miscellaneous2Callbacks)},
    {GUID_ZPixelFormats, BLOCK(depthFormats)},
    {GUID_MotionCompCallbacks, BLOCK(motionCompCallbacks), Offered::WithDecoder},
    {GUID_VideoPortCallbacks, BLOCK(videoPortCallbacks), Offered::WithVideoPorts},
    {GUID_VideoPortCaps, BLOCK(videoPortCaps), Offered::WithVideoPorts},
    {GUID_KernelCallbacks, BLOCK(kernelCallbacks), Offered::WithVideoPorts},
    {GUID_KernelCaps, BLOCK(kernelCaps), Offered::WithVideoPorts},
};
#undef BLOCK

bool IsOffered(const CPdev* pdev, Offered offered) {
  switch (offered) {
    case Offered::WithDecoder: return SettingValue(pdev, Setting::DxVaSupport) == 1;
    case Offered::WithVideoPorts: return SettingValue(pdev, Setting::VPEEnable) != 0;
    default: return true;
  }
}

uint32_t CopiedBytes(const DD_GETDRIVERINFODATA* data, uint32_t bytes) {
  return data->dwExpectedSize < bytes ? data->dwExpectedSize : bytes;
}

void Answer(DD_GETDRIVERINFODATA* data, const void* block, uint32_t bytes) {
  __builtin_memcpy(data->lpvData, block, CopiedBytes(data, bytes));
  data->dwActualSize = bytes;
  data->ddRVal = DD_OK;
}

// The request as the type that it names, or null when the caller's buffer ends before the last byte that we touch.
template <class T>
T* Request2(DD_GETDRIVERINFODATA* data, uint32_t touched) {
  return data->dwExpectedSize >= touched ? static_cast<T*>(data->lpvData) : nullptr;
}

void Answered2(DD_GETDRIVERINFODATA* data, uint32_t bytes) {
  data->dwActualSize = bytes;
  data->ddRVal = DD_OK;
}

// Requests of the newer runtimes. Their data follow the header in the caller's buffer, and so do most answers.
DWORD DdGetDriverInfo2(CPdev* pdev, DD_GETDRIVERINFODATA* data) {
  CDdDriver* driver = pdev->ddDriver;
  CPdevAggregate* aggregate = pdev->aggregate;

  switch (static_cast<const DD_GETDRIVERINFO2DATA*>(data->lpvData)->dwType) {
    case D3DGDI2_TYPE_GETD3DCAPS8:
      if (driver) Answer(data, &driver->d3dCaps8, sizeof(driver->d3dCaps8));
      break;
    case D3DGDI2_TYPE_GETD3DCAPS9:
      if (driver) Answer(data, &driver->d3dCaps9, sizeof(driver->d3dCaps9));
      break;
    case D3DGDI2_TYPE_GETFORMATCOUNT:
      if (auto* request = Request2<DD_GETFORMATCOUNTDATA>(data, 20); request && driver) {
        request->dwFormatCount = driver->formatCount;
        Answered2(data, sizeof(*request));
      }
      break;
    case D3DGDI2_TYPE_GETFORMAT:
      if (auto* request = Request2<DD_GETFORMATDATA>(data, 52);
          request && driver && request->dwFormatIndex < driver->formatCount) {
        request->format = driver->formats[request->dwFormatIndex];
        Answered2(data, sizeof(*request));
      }
      break;
    case D3DGDI2_TYPE_DXVERSION:
      if (auto* request = Request2<DD_DXVERSION>(data, 20); request && driver) {
        DirectXVersion = request->dwDXVersion;
        Answered2(data, sizeof(*request));
      }
      break;
    case D3DGDI2_TYPE_GETEXTENDEDMODECOUNT:
      if (auto* request = Request2<DD_GETEXTENDEDMODECOUNTDATA>(data, 20); request && aggregate) {
        request->dwModeCount = aggregate->extendedModeCount;
        Answered2(data, sizeof(*request));
      }
      break;
    case D3DGDI2_TYPE_GETEXTENDEDMODE:
      if (auto* request = Request2<DD_GETEXTENDEDMODEDATA>(data, 36);
          request && aggregate && request->dwModeIndex < aggregate->extendedModeCount) {
        request->mode = aggregate->extendedModes[request->dwModeIndex];
        Answered2(data, sizeof(*request));
      }
      break;
    case D3DGDI2_TYPE_GETADAPTERGROUP:
      if (auto* request = Request2<DD_GETADAPTERGROUPDATA>(data, 20)) {
        const MiniportShared* shared = pdev->shared;
        request->ulUniqueAdapterGroupId = shared->adapterGroupHigh << 24 | (shared->adapterGroupMiddle & 0xFF) << 16 |
                                          (shared->adapterGroupLow & 0xFFFF);
        Answered2(data, sizeof(*request));
      }
      break;
    case D3DGDI2_TYPE_GETDDIVERSION:
      if (auto* request = Request2<DD_GETDDIVERSIONDATA>(data, 20)) {
        request->dwDDIVersion = 4;
        Answered2(data, sizeof(*request));
      }
      break;
  }
  return DDHAL_DRIVER_HANDLED;
}

bool HasMagic(const DD_GETDRIVERINFODATA* data) {
  return data->dwExpectedSize >= sizeof(DD_GETDRIVERINFO2DATA) &&
         static_cast<const DD_GETDRIVERINFO2DATA*>(data->lpvData)->dwMagic == D3DGDI2_MAGIC;
}

}  // namespace

DWORD DDICALL DdGetDriverInfo(DD_GETDRIVERINFODATA* data) {
  CPdev* pdev = PdevOf(data->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  data->ddRVal = DDERR_CURRENTLYNOTAVAIL;

  const GUID& guid = data->guidInfo;
  if (guid == GUID_MiscellaneousCallbacks) {
    const DD_MISCELLANEOUSCALLBACKS callbacks = {CopiedBytes(data, sizeof(callbacks)),
                                                 DDHAL_MISCCB32_GETAVAILDRIVERMEMORY, DdGetAvailDriverMemory};
    Answer(data, &callbacks, sizeof(callbacks));
  } else if (guid == GUID_ColorControlCallbacks) {
    const DD_COLORCONTROLCALLBACKS callbacks = {sizeof(callbacks), DDHAL_COLOR_COLORCONTROL, DdColorControl};
    Answer(data, &callbacks, sizeof(callbacks));
  } else if (guid == GUID_NTCallbacks) {
    const DD_NTCALLBACKS callbacks = {sizeof(callbacks), DDHAL_NTCB32_SETEXCLUSIVEMODE, nullptr, DdSetExclusiveMode,
                                      nullptr};
    Answer(data, &callbacks, sizeof(callbacks));
  } else if (guid == GUID_NTPrivateDriverCaps) {
    const DD_NTPRIVATEDRIVERCAPS caps = {
        sizeof(caps), DDHAL_PRIVATECAP_ATOMICSURFACECREATION | DDHAL_PRIVATECAP_NOTIFYPRIMARYCREATION};
    Answer(data, &caps, sizeof(caps));
  } else if (guid == GUID_GetDriverInfo2) {
    if (HasMagic(data)) return DdGetDriverInfo2(pdev, data);
  } else if (guid == GUID_UpdateNonLocalHeap) {
    if (pdev->aggregate && !IsLatestChip(pdev->chipWord) &&
        data->dwExpectedSize >= sizeof(DD_UPDATENONLOCALHEAPDATA)) {
      DdUpdateNonLocalHeap(static_cast<DD_UPDATENONLOCALHEAPDATA*>(data->lpvData));
      data->ddRVal = DD_OK;
    }
  } else if (CDdDriver* driver = pdev->ddDriver; !driver) {
    // Every other answer is the driver object's.
  } else if (guid == GUID_NonLocalVidMemCaps) {
    driver->nonLocalVidMemCaps.dwSize = CopiedBytes(data, sizeof(driver->nonLocalVidMemCaps));
    Answer(data, &driver->nonLocalVidMemCaps, sizeof(driver->nonLocalVidMemCaps));
  } else if (guid == GUID_DDMoreSurfaceCaps) {
    driver->moreSurfaceCaps.dwSize = CopiedBytes(data, sizeof(driver->moreSurfaceCaps));
    Answer(data, &driver->moreSurfaceCaps, sizeof(driver->moreSurfaceCaps));
    data->dwActualSize = driver->moreSurfaceCaps.dwSize;
  } else if (guid == GUID_D3DParseUnknownCommandCallback) {
    driver->parseUnknownCommand = data->lpvData;
    data->ddRVal = DD_OK;
  } else {
    for (const CopiedBlock& block : kCopiedBlocks)
      if (guid == block.guid && IsOffered(pdev, block.offered))
        Answer(data, block.address(driver), block.bytes);
  }
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdSetExclusiveMode(DD_SETEXCLUSIVEMODEDATA* data) {
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

BOOL DDICALL DrvGetDirectDrawInfo(DHPDEV dhpdev, DD_HALINFO* pHalInfo, DWORD* pdwNumHeaps, VIDEOMEMORY* pvmList,
                                  DWORD* pdwNumFourCCCodes, DWORD* pdwFourCC) {
  CPdev* pdev = PdevOf(dhpdev);
  CDevLockGuard lock(pdev);  // looking up the primary's address may use the board's command ring
  CDdDriver* driver = pdev->ddDriver;
  if (!driver) return FALSE;
  DdFillFourCCs(driver, pdwNumFourCCCodes, pdwFourCC);
  DdFillAgpHeap(driver, pdwNumHeaps, pvmList);
  DdFillPrimaryMemoryInfo(driver);
  *pHalInfo = driver->halInfo;
  return TRUE;
}

BOOL DDICALL DrvEnableDirectDraw(DHPDEV dhpdev, DD_CALLBACKS* pCallBacks, DD_SURFACECALLBACKS* pSurfaceCallBacks,
                                 DD_PALETTECALLBACKS*) {
  const CDdDriver* driver = PdevOf(dhpdev)->ddDriver;
  if (!driver) return FALSE;
  *pCallBacks = driver->callbacks;
  *pSurfaceCallBacks = driver->surfaceCallbacks;
  return TRUE;
}

void DDICALL DrvDisableDirectDraw(DHPDEV) {}
