// One head of a board as the graphics engine sees it.
#pragma once

#include "driver/core/adapter.h"
#include "driver/core/fpu_area.h"
#include "driver/core/memory.h"
#include "driver/core/render_context.h"

class CCmdProgram;
class CDdDriver;
class CDdHeap;
class CDevPalette;
class CDisplayConfigManager;
class CDisplayHead;
class CHeadLutSet;
class CHeadPointers;
class CNotifyList;
class CPdevAggregate;
class CPdevFeatureSet;
class CWindowDamageNotifier;
struct CCmdProgramStore;
struct ConfigModeCache;
struct CSurfaceSaveRecord;
struct Device2d;
struct DdDeviceMemory;
struct DdDeviceSurfaces;
struct UtilityState;

// Prebuilt command programs. Whoever runs one looks first whether it is there and built.
struct DevicePrograms {
  CCmdProgramStore* store;
  CCmdProgram* prelude2d;
  CCmdProgram* prelude2dExt;
  CCmdProgram* textGamma;
  CCmdProgram* pointer;  // made and deleted by the pointer
};

// Where the engine finds the device's colour table, in the words of its surface.
struct ColourTableImage {
  uint32_t ready;  // 0: the other words mean nothing
  uint32_t address, widthFormat, heightDepth;
  uint32_t format;  // code in bits 0-5
};

// What drawing on a device with the 2D engine has to mind. Some conditions last, and stand in `flags`; `operationFlags`
// says what is left to do at the end of an operation. kScalerShares, kDisplayedToo, kAlwaysReturn and kWindowsWatched
// stand in both.
enum Flags2d : uint32_t {
  kPointerDrawn = 0x1,       // the engine draws the pointer, which is a part of the picture
  kPointerHidden = 0x2,      // this operation has taken it away
  k2dStateLost = 0x4,        // the engine has to be returned to 2D before the next drawing
  kScalerShares = 0x8,       // the engine is taken in turns with the back-end scaler
  kPacingWait = 0x10,        // the engine has to catch up
  kDisplayedToo = 0x20,      // another surface shows what is drawn, and follows
  kDisabled2d = 0x40,        // CPdev::enabled is 0: drawing succeeds and does nothing
  kAlwaysReturn = 0x80,      // the engine is returned to 2D every time
  kReturnFromOthers = 0x100, // the same, when its mode isn't 2D
  kOverlaysFollow = 0x200,   // overlays are brought up to date
  kCallsRefused = 0x400,     // what the graphics engine would have to draw here fails
  kWindowsWatched = 0x800,   // applications are told what was drawn on the desktop
};
struct C2dHwContext {
  uint32_t flags = kDisabled2d;
  uint32_t operationFlags = 0;
  uint32_t useAccessGuard = 0;  // non-zero: each operation holds the hardware-access guard
  uint32_t semaphoreHolds = 0;  // operations under way, one inside the other, since one took the engine's semaphore
};

// A kind of desktop (ConfigType) with its parameters.
struct DesktopChoice {
  uint32_t type;
  uint32_t parameters[4];
};

// What utilities did to the display since somebody last asked.
struct PendingChange {
  uint32_t flags = 0;
  uint32_t width = 0, height = 0;  // 0: no new size
  uint32_t reserved = 0, kind = 0;
};

class CPdev : public DevObject {
 public:
  CPdev(HANDLE miniport, HDEV hdev, const DEVMODEW& mode, const VIDEO_MODE_INFORMATION& info, BOOL* ok);
  ~CPdev();

  CAdapter* adapter = nullptr;
  MiniportShared* shared = nullptr;
  uint32_t chipWord = 0;

  HANDLE miniport = nullptr;  // every request of this device goes through it
  CPdev* previous = nullptr;  // the board's ring
  CPdev* next = nullptr;
  CPdev* nextOfDriver = nullptr;  // list of every device of the driver

  uint32_t enabled = 0;
  uint32_t resetOwed = 0;          // disabled, but the miniport has refused to switch the head off
  uint32_t rowsDone = 0;  // module rows whose init succeeded
  uint32_t attached = 0;

  uint32_t headIndex = 0;
  uint32_t engineOwner = 0;  // owner id of the engine semaphore

  HDEV hdev = nullptr;
  uint32_t accelerationLevel = 0;
  HSURF deviceSurface = nullptr;
  ULONG hooks = 0;  // HOOK_...: what the graphics engine leaves to the driver on the device's surfaces

  uint32_t modeIndex = 0;
  int32_t width = 0, height = 0;
  uint32_t bitsPerPixel = 0, bytesPerPixel = 0;
  uint32_t bitmapFormat = 0;  // BMF_...
  uint32_t surfaceCode = 0;   // as CDevSurface::formatCode
  uint32_t layoutCode = 0;    // format code of plain surfaces: 0x10, 0x20, 0x30
  uint32_t refresh = 0;
  uint32_t redMask = 0, greenMask = 0, blueMask = 0;
  uint32_t modeFlags = 0;      // kModeSubstituted
  POINTL origin = {0, 0};      // of this head on the desktop
  C2dRenderContext transform;  // of the surface that shows what is drawn on the desktop

  CFpuSaveArea fpuArea;

  CPdevFeatureSet* features = nullptr;
  VidMemContext* vidMem = nullptr;
  CPrimaryDmaBuffer* commandRing = nullptr;
  CIndirectCmdBuffer* indirectBuffer = nullptr;
  DevicePrograms programs = {};
  ColourTableImage colourTable = {};
  CEngineStateOwner* engineState = nullptr;
  C2dHwContext context2d;
  uint32_t sendsGreyBytes = 0;  // greys travel to 32-bit surfaces as single bytes
  CDisplayConfigManager* displayConfigs = nullptr;
  CDisplayHead* displayHead = nullptr;  // of this head
  CNotifyList* notifyList = nullptr;    // the same
  BOOL headHasChanged = FALSE;          // those who follow it hear of that after the next mode set
  PendingChange pendingChange;
  DesktopChoice shownDesktop = {};  // as it was set last: it comes back like that when another kind has been chosen
  UtilityState* utilities = nullptr;  // null until one asks something
  ConfigModeCache* configModes = nullptr;  // null until somebody asks for them
  CHeadPointers* headPointers = nullptr;  // null until there is a hardware pointer
  CDevPalette* palette = nullptr;
  CHeadLutSet* headLuts = nullptr;      // null until the desktop's surface is laid out
  Device2d* draw2d = nullptr;
  CWindowDamageNotifier* damageNotifiers = nullptr;  // the newest first
  CSurfaceSaveRecord* surfaceSave = nullptr;  // of this head
  // Where the desktop's surface lies, and the one that shows it in its place, as in SurfaceLayout::placement: 1 while
  // it has no memory.
  uint32_t primaryPlacement = 1, displayedPlacement = 1;
  CDdHeap* ddHeap = nullptr;            // the non-local heap that DirectDraw announced, if any
  CDdDriver* ddDriver = nullptr;        // null until DirectDraw is there
  CPdevAggregate* aggregate = nullptr;  // the same, with the two below in it
  DdDeviceMemory* ddMemory = nullptr;
  DdDeviceSurfaces* ddSurfaces = nullptr;
};

// CPdev::modeFlags: the miniport runs another mode than the one that the graphics engine asked for.
inline constexpr uint32_t kModeSubstituted = 4;

// The board's ring. IsSolePdev is TRUE while the ring is still empty (first device in construction) and again in the
// cleanups of the last one, because a device leaves the ring before its cleanups run.
BOOL IsSolePdev(const CPdev* pdev);
BOOL IsOnlyPdevOnHead(const CPdev* pdev);
CPdev* FindPdevByHead(CAdapter* adapter, uint32_t headIndex);

// Every device of the driver, on all boards.
extern CPdev* DriverPdevs;
BOOL PdevListAdd(CPdev* pdev);
void PdevListRemove(CPdev* pdev);

// Learns from the miniport which head the device drives.
BOOL PdevQueryHead(CPdev* pdev);
BOOL MiniportSetPdevEnabled(CPdev* pdev, uint32_t enabled);
BOOL QueryMultiprocessor();

inline CPdev* PdevOf(DHPDEV dhpdev) { return reinterpret_cast<CPdev*>(dhpdev); }
inline DHPDEV HandleOf(CPdev* pdev) { return reinterpret_cast<DHPDEV>(pdev); }

// Calls act(pdev) for each device of the board.
template <class Act>
void ForEachDevice(CAdapter* adapter, Act act) {
  CPdev* pdev = adapter->firstPdev;
  if (!pdev) return;
  do {
    act(pdev);
    pdev = pdev->next;
  } while (pdev != adapter->firstPdev);
}
