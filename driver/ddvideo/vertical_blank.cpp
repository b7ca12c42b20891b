#include "driver/ddvideo/vertical_blank.h"

#include <iterator>

#include "driver/chip/registers.h"
#include "driver/core/device_lock.h"
#include "driver/core/profiles.h"
#include "driver/core/requests.h"
#include "driver/core/shared_blocks.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/display/display_units.h"
#include "driver/display/head_table.h"

int32_t DdGetDisplayPipe(const CPdev* pdev) {
  const OutputTable& table = pdev->adapter->headTable->heads[pdev->headIndex].outputs;
  // Programs ask with each frame, and most heads have one output.
  if (table.columns == 1 && table.rows == 1)
    for (const OutputPlace& place : table.outputs)
      if (place.active) return static_cast<int32_t>(place.pipe);
  int32_t pipes[] = {-1, -1, -1, -1};  // by cell of the desktop
  for (uint32_t output = kOutputs; output-- > 0;) {
    const OutputPlace& place = table.outputs[output];
    const uint32_t cell = place.column + table.columns * place.row;
    if (place.active && cell < std::size(pipes)) pipes[cell] = static_cast<int32_t>(place.pipe);
  }
  int32_t lowest = pipes[0];
  for (const int32_t pipe : pipes) {
    if (pipe < 0) break;
    if (pipe < lowest) lowest = pipe;
  }
  return lowest;
}

namespace {

// Two of the four pipes tell their line, and count their blanks. The others go with them.
uint32_t RasterOf(const CPdev* pdev) {
  const int32_t pipe = DdGetDisplayPipe(pdev);
  return (pipe < 0 ? pdev->headIndex : static_cast<uint32_t>(pipe)) & 1;
}

class CRaster {
 public:
  CRaster(CAdapter* adapter, uint32_t unit)
      : adapter_(adapter), unit_(unit), blank_(RegRead(adapter, PipeBlankLine(unit)) & kPipeLineMask) {}

  uint32_t Line() const { return RegRead(adapter_, PipeCurrentLine(unit_)) & kPipeLineMask; }
  bool IsBlank(uint32_t line) const { return line > blank_; }
  bool IsBlank() const { return IsBlank(Line()); }
  // Gives up when the raster stands still, because the output sleeps.
  void Await(bool blank) const {
    if (!adapter_->displayUnits[unit_]->IsEnabled()) return;
    constexpr uint32_t kMostLooks = 100000;
    for (uint32_t i = 0; i < kMostLooks && IsBlank() != blank; ++i) KernelPause("blank for an application");
  }

 private:
  CAdapter* adapter_;
  uint32_t unit_;
  uint32_t blank_;  // the last line before it
};

bool DdVblankCounterInUse(const CPdev* pdev, uint32_t counter) {
  for (const CPdev* other = pdev->next; other != pdev; other = other->next)
    if (other->enabled && other->aggregate && other->aggregate->blankCounter == counter) return true;
  return false;
}

BOOL SwitchCounter(CPdev* pdev, uint32_t counter, BOOL on) {
  const InterruptSourceRequest request = {kInterruptBlankCounter, static_cast<uint32_t>(__builtin_ctz(counter)),
                                          static_cast<uint32_t>(on)};
  return DdVblankCounterInUse(pdev, counter) ||
         MiniportRequest(pdev->miniport, kRequestInterruptSource, &request, nullptr);
}

}  // namespace

static BOOL CountBlanks(CPdev* pdev, uint32_t wanted) {
  uint32_t& counter = pdev->aggregate->blankCounter;
  if (counter == wanted) return TRUE;
  // The device may be shown by another pipe than before.
  if ((wanted && !SwitchCounter(pdev, wanted, TRUE)) || (counter && !SwitchCounter(pdev, counter, FALSE))) return FALSE;
  counter = wanted;
  return TRUE;
}

BOOL DdEnableVblankCounter(CPdev* pdev, BOOL enable) {
  DevLockExpect(pdev->adapter);
  return CountBlanks(pdev, enable ? 1u << HeadIndexToCode(RasterOf(pdev)) : 0);
}

BOOL DdVblankFlipBusy(CPdev* pdev, uint32_t* recorded, uint32_t blanks, BOOL wait) {
  return DdVblankFlipBusy(pdev, recorded, blanks, wait, AppProfileFlipOnVBlank(pdev->adapter->profileAccessor, 0));
}

BOOL DdVblankFlipBusy(CPdev* pdev, uint32_t* recorded, uint32_t blanks, BOOL wait, uint32_t flipOnVBlank) {
  DevLockExpect(pdev->adapter);
  constexpr uint32_t kAlways = 1, kNever = 2;
  if (flipOnVBlank == kAlways && !blanks) blanks = 1;
  if (flipOnVBlank == kNever) blanks = 0;
  const uint32_t raster = RasterOf(pdev), counter = HeadIndexToCode(raster);
  if (!CountBlanks(pdev, 1u << counter)) return FALSE;
  const uint32_t count = Fresh(pdev->shared->vblankCounters[counter]);
  const auto isEarly = [&] {
    const uint32_t line = RegRead(pdev->adapter, PipeCurrentLine(raster)) & kPipeLineMask;
    return line <= (RegRead(pdev->adapter, PipeFlipLine(raster)) >> kPipeFlipLineShift & kPipeLineMask);
  };
  // A count that has begun anew is far enough.
  const bool isBusy =
      (count >= *recorded && count - *recorded < blanks) || (wait && count & 1) || (blanks && isEarly());
  // An output that sleeps has no blanks.
  if (isBusy && pdev->adapter->displayUnits[raster]->IsEnabled()) return TRUE;
  *recorded = count;
  return FALSE;
}

// ---- Interrupts on request ------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t kOnRequest = 1u << 31;  // in MiniportShared::interruptOptions, and the request itself
enum InterruptPageWord : uint32_t { kPageBusy = 0xE0 / 4, kPageRequest = 0xE4 / 4 };

// Null: they always come.
uint32_t* InterruptPage(const CPdev* pdev) {
  return pdev->shared->interruptOptions & kOnRequest ? pdev->shared->interruptPage : nullptr;
}

}  // namespace

BOOL VsyncIrqEnable(CPdev* pdev) {
  if (!pdev->enabled) return FALSE;
  if (uint32_t* page = InterruptPage(pdev)) __atomic_fetch_or(&page[kPageRequest], kOnRequest, __ATOMIC_SEQ_CST);
  return TRUE;
}

BOOL VsyncIrqDisable(CPdev* pdev) {
  if (!pdev->enabled) return FALSE;
  if (uint32_t* page = InterruptPage(pdev)) {
    __atomic_fetch_and(&page[kPageRequest], ~kOnRequest, __ATOMIC_SEQ_CST);
    while (Fresh(page[kPageBusy])) KernelPause("last interrupt of a blank");
  }
  return TRUE;
}

// ---- Callbacks ------------------------------------------------------------------------------------------------------

DWORD DDICALL DdGetScanLine(DD_GETSCANLINEDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  CDevLockGuard lock(pdev);
  if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
  const uint32_t unit = RasterOf(pdev);
  const CRaster raster(pdev->adapter, unit);
  data->dwScanLine = raster.Line();
  data->ddRVal = DDERR_VERTICALBLANKINPROGRESS;
  if (!raster.IsBlank(data->dwScanLine)) {
    if (RegReadStatusBit0(pdev->adapter, unit)) data->dwScanLine *= 2;  // of one field
    data->ddRVal = DD_OK;
  }
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL DdWaitForVerticalBlank(DD_WAITFORVERTICALBLANKDATA* data) {
  CPdev* pdev = PdevOf(data->lpDD->dhpdev);
  uint32_t unit;
  {
    CDevLockGuard lock(pdev);
    if (!pdev->enabled) return DDHAL_DRIVER_NOTHANDLED;
    unit = RasterOf(pdev);
  }
  // A frame is long: meanwhile others draw.
  const CRaster raster(pdev->adapter, unit);
  data->ddRVal = DD_OK;
  switch (data->dwFlags) {
    case DDWAITVB_BLOCKBEGIN:
      raster.Await(false);
      raster.Await(true);
      break;
    case DDWAITVB_BLOCKEND:
      raster.Await(true);
      raster.Await(false);
      break;
    case DDWAITVB_I_TESTVB: data->bIsInVB = raster.IsBlank(); break;
  }
  return DDHAL_DRIVER_HANDLED;
}
