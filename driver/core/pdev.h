// One head of a board as the graphics engine sees it.
#pragma once

#include "driver/core/adapter.h"
#include "driver/core/fpu_area.h"
#include "driver/core/memory.h"

class CCmdProgram;
class CDdDriver;
class CDdHeap;
class CDisplayConfigManager;
class CDisplayHead;
class CNotifyList;
class CPdevAggregate;
class CPdevFeatureSet;
struct CCmdProgramStore;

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

class CPdev : public DevObject {
 public:
  CPdev(HANDLE miniport, HDEV hdev, const DEVMODEW& mode, const VIDEO_MODE_INFORMATION& info, BOOL* ok);
  ~CPdev();

  CAdapter* adapter = nullptr;
  MiniportShared* shared = nullptr;
  GammaBlock* gamma = nullptr;
  uint32_t chipWord = 0;

  HANDLE miniport = nullptr;  // every request of this device goes through it
  CPdev* previous = nullptr;  // the board's ring
  CPdev* next = nullptr;
  CPdev* nextOfDriver = nullptr;  // list of every device of the driver

  uint32_t enabled = 0;
  uint32_t rowsDone = 0;  // module rows whose init succeeded
  uint32_t attached = 0;

  uint8_t headByte = 0;
  uint32_t headIndex = 0;
  uint32_t engineOwner = 0;  // owner id of the engine semaphore

  HDEV hdev = nullptr;
  uint32_t accelerationLevel = 0;
  HSURF deviceSurface = nullptr;

  uint32_t modeIndex = 0;
  int32_t width = 0, height = 0;
  uint32_t bitsPerPixel = 0, bytesPerPixel = 0;
  uint32_t bitmapFormat = 0;  // BMF_...
  uint32_t surfaceCode = 0;   // format code of a scan-out surface: 17, 40, 50 or 52
  uint32_t layoutCode = 0;    // format code of plain surfaces: 0x10, 0x20, 0x30
  uint32_t refresh = 0;
  uint32_t redMask = 0, greenMask = 0, blueMask = 0, redBits = 0;
  uint32_t bitmapWidth = 0, bitmapHeight = 0;  // of the mode's video memory
  uint32_t modeFlags = 0;                      // kModeSubstituted
  POINTL origin = {0, 0};                      // of this head on the desktop
  uint32_t transformActive = 0;                // another surface shows what is drawn on the desktop
  uint32_t transformFlags = 0;                 // how: turned, doubled, deeper ...

  CFpuSaveArea fpuArea;

  CPdevFeatureSet* features = nullptr;
  CFormatRegistry* formats = nullptr;
  CAppProfileStore* profiles = nullptr;
  AppProfileAccessor* profileAccessor = nullptr;
  const CMemoryPlan* memoryPlan = nullptr;
  VidMemContext* vidMem = nullptr;
  CPrimaryDmaBuffer* commandRing = nullptr;
  CIndirectCmdBuffer* indirectBuffer = nullptr;
  DevicePrograms programs = {};
  ColourTableImage colourTable = {};
  CEngineStateOwner* engineState = nullptr;
  CEngine2dState* engine2dState = nullptr;
  uint32_t flags2d = 0;           // k2dStateLost
  uint32_t boardParameter74 = 0;  // in modes of 32 bits per pixel
  CDisplayConfigManager* displayConfigs = nullptr;
  CDisplayHead* displayHead = nullptr;  // of this head
  CNotifyList* notifyList = nullptr;    // the same
  CDdHeap* ddHeap = nullptr;            // the non-local heap that DirectDraw announced, if any
  CDdDriver* ddDriver = nullptr;        // null until DirectDraw is there
  CPdevAggregate* aggregate = nullptr;  // the same
};

// CPdev::modeFlags: the miniport runs another mode than the one the engine asked for.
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
