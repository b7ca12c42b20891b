/*
 * Builds and tears down the DirectDraw and video state hung on a device. Under the device lock,
 * init publishes the object through three pointers of the device once construction has succeeded,
 * then starts the video mirror. Cleanup stops the mirror first, while the aggregate still exists,
 * and clears the pointers last.
 */
#include "driver/ddvideo/aggregate.h"

#include "driver/core/device_lock.h"
#include "driver/core/formats.h"
#include "driver/core/pdev.h"
#include "driver/ddvideo/mirror/mirror_device.h"
#include "driver/ddvideo/video_port.h"

static_assert(Format::L8 == 29 && Format::R5G6B5 == 10 && Format::A8R8G8B8 == 11);

CPdevAggregate::CPdevAggregate(BOOL* ok, CPdev* device) : DdDeviceMemory{}, DdDeviceSurfaces{}, pdev(device) {
  primaryFormat = device->bitsPerPixel == 8    ? Format::L8
                  : device->bitsPerPixel == 16 ? Format::R5G6B5
                                               : Format::A8R8G8B8;
  *ok = TRUE;
  for (CHw3dShadow*& shadow : registers) {
    shadow = new CHw3dShadow(device->engineState);
    if (!shadow) *ok = FALSE;
  }
  if (!*ok) return;
  blitTools.shadow = registers[0];
  blits = &blitTools;
  HandlerTableBuild(&operations, device);
  FpuSaveAreaAttach(&fpuArea, device);
}

CPdevAggregate::~CPdevAggregate() {
  for (CHw3dShadow* shadow : registers)
    if (shadow) Hw3dShadowDelete(shadow);
}

BOOL AggregateModuleInit(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  BOOL ok = FALSE;
  auto* aggregate = new CPdevAggregate(&ok, pdev);
  // ok starts out FALSE, so only a constructor that reached success is published. The destructor
  // skips register shadows that are null.
  if (!ok) {
    delete aggregate;
    return FALSE;
  }
  pdev->aggregate = aggregate;
  pdev->ddMemory = aggregate;
  pdev->ddSurfaces = aggregate;
  VideoMirrorModuleInit(pdev);
  return TRUE;
}

void AggregateModuleCleanup(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  VideoMirrorModuleCleanup(pdev);
  // The aggregate's destructor doesn't free the video port, so it has to go before its owner.
  if (pdev->aggregate) delete pdev->aggregate->videoPort;
  delete pdev->aggregate;
  pdev->aggregate = nullptr;
  pdev->ddMemory = nullptr;
  pdev->ddSurfaces = nullptr;
}
