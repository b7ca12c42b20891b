/*
 * Tells the graphics engine which functions the driver has, and sets up and tears down what all
 * devices share. Some entries lead straight to their function; the others go through DdiSlotTable,
 * so drawing functions can be exchanged after the engine has taken its copy of the addresses.
 * DrvEnableDriver hands out the table, and Set2dSlotLevel later redirects slots. loadProbe doubles
 * as the sign that the driver is loaded.
 */
#include "driver/core/entries.h"

#include "driver/core/device_lock.h"
#include "driver/core/memory.h"
#include "driver/core/shared_blocks.h"
#include "driver/d3d/contexts.h"
#include "driver/surface/process_memory.h"

constinit DdiSlots DdiSlotTable = {
    .BitBlt = DrvBitBlt,
    .CopyBits = DrvCopyBits,
    .TextOut = DrvTextOut,
    .StrokePath = DrvStrokePath,
    .LineTo = DrvLineTo,
    .StretchBlt = DrvStretchBlt,
    .SetPointerShape = DrvSetPointerShape,
    .MovePointer = DrvMovePointer,
    .CreateDeviceBitmap = DrvCreateDeviceBitmap,
    .DeleteDeviceBitmap = DrvDeleteDeviceBitmap,
    .RealizeBrush = DrvRealizeBrush,
    .StretchBltROP = DrvStretchBltROP,
    .TransparentBlt = DrvTransparentBlt,
    .AlphaBlend = DrvAlphaBlend,
    .GradientFill = DrvGradientFill,
    .SynchronizeSurface = DrvSynchronizeSurface,
    .DeriveSurface = DrvDeriveSurface,
};

constinit uint32_t SurfaceEnableCount = 1;
constinit uint32_t DirectXVersion = 0;

namespace {

constinit LONG slotLevel = 0;
constinit void* loadProbe = nullptr;  // one byte: a driver that gets no memory at all doesn't load

template <auto slot>
struct DdiSlotJump;
// Takes the signature from the slot's own type, so each jump matches its function. The slot is
// read at every call, which is what makes an exchange take effect at once.
template <class R, class... Args, R(DDICALL* DdiSlots::*slot)(Args...)>
struct DdiSlotJump<slot> {
  static R DDICALL Call(Args... args) { return (DdiSlotTable.*slot)(args...); }
};

#define ENTRY(name) {INDEX_Drv##name, reinterpret_cast<PFN>(&Drv##name)}
#define SLOT(name) {INDEX_Drv##name, reinterpret_cast<PFN>(&DdiSlotJump<&DdiSlots::name>::Call)}
constinit DRVFN entryTable[] = {
    ENTRY(DisableDriver),
    ENTRY(IcmSetDeviceGammaRamp),
    SLOT(SynchronizeSurface),
    SLOT(TransparentBlt),
    SLOT(AlphaBlend),
    SLOT(GradientFill),
    SLOT(DeriveSurface),
    ENTRY(Notify),
    SLOT(StretchBltROP),
    ENTRY(EnablePDEV),
    ENTRY(DisablePDEV),
    ENTRY(CompletePDEV),
    ENTRY(EnableSurface),
    ENTRY(DisableSurface),
    ENTRY(GetModes),
    ENTRY(AssertMode),
    ENTRY(ResetPDEV),
    ENTRY(Escape),
    ENTRY(SetPalette),
    SLOT(SetPointerShape),
    SLOT(MovePointer),
    SLOT(BitBlt),
    SLOT(CopyBits),
    SLOT(TextOut),
    SLOT(StrokePath),
    ENTRY(DestroyFont),
    SLOT(CreateDeviceBitmap),
    SLOT(DeleteDeviceBitmap),
    ENTRY(SaveScreenBits),
    SLOT(RealizeBrush),
    ENTRY(DitherColor),
    SLOT(LineTo),
    SLOT(StretchBlt),
    ENTRY(GetDirectDrawInfo),
    ENTRY(EnableDirectDraw),
    ENTRY(DisableDirectDraw),
};
#undef ENTRY
#undef SLOT
// The count in kEnableData is written by hand; this catches an entry added or removed without it.
static_assert(sizeof(entryTable) == 36 * sizeof(DRVFN));

constexpr DRVENABLEDATA kEnableData = {0x30000, 36, entryTable};

}  // namespace

BOOL DDICALL DrvEnableDriver(ULONG, ULONG cj, DRVENABLEDATA* pded) {
  // Read before the probe is allocated: a call that fails while the driver is loaded already must
  // not tear down what is in use.
  const bool running = loadProbe != nullptr;
  SmallBlockHeapCreate();  // without it every allocation goes to the graphics engine
  FormatTableFill();
  if (!running) loadProbe = DevAlloc(1);
  if (loadProbe && cj >= sizeof(kEnableData)) {
    *pded = kEnableData;
    return TRUE;
  }
  if (!running) DrvDisableDriver();  // the graphics engine doesn't call it for a driver that refused to start
  return FALSE;
}

// The heap for small blocks goes last, after the steps that may still give blocks back. Clearing
// loadProbe lets a later DrvEnableDriver start afresh.
void DDICALL DrvDisableDriver() {
  ProcessesForgetLeft();
  DevFree(loadProbe);
  loadProbe = nullptr;
  ForgetAttachWord();
  D3dContextTableDestroyAll();
  SmallBlockHeapDestroy();
}

void Set2dSlotLevel(LONG level) {
  // The level only rises. A call with the same or a lower one does nothing, so the oversize
  // functions stay once they are in.
  if (level <= slotLevel) return;
  slotLevel = level;
  DdiSlotTable.BitBlt = OversizeBitBlt;
  DdiSlotTable.CopyBits = OversizeCopyBits;
  DdiSlotTable.TextOut = OversizeTextOut;
  DdiSlotTable.StrokePath = OversizeStrokePath;
  DdiSlotTable.LineTo = OversizeLineTo;
  DdiSlotTable.TransparentBlt = OversizeTransparentBlt;
  DdiSlotTable.AlphaBlend = OversizeAlphaBlend;
  DdiSlotTable.GradientFill = OversizeGradientFill;
}

void DDICALL DrvNotify(SURFOBJ* pso, ULONG iType, PVOID pvData) {
  if (iType == DN_DEVICE_ORIGIN) PdevOf(pso->dhpdev)->origin = *static_cast<POINTL*>(pvData);
}

void DDICALL DrvCompletePDEV(DHPDEV dhpdev, HDEV hdev) {
  CPdev* pdev = PdevOf(dhpdev);
  CDevLockGuard lock(pdev);
  pdev->hdev = hdev;
  ULONG level = 0;
  // If the engine can't tell, level isn't relied on and 0 is stored.
  BOOL known = EngQueryDeviceAttribute(hdev, QDA_ACCELERATION_LEVEL, nullptr, 0, &level, sizeof(level));
  pdev->accelerationLevel = known ? level : 0;
}

// Nothing is carried over from the old device to the new one; TRUE lets the change of mode go on.
BOOL DDICALL DrvResetPDEV(DHPDEV, DHPDEV) { return TRUE; }
