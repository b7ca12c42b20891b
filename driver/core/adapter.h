// The board: state that all heads share, in memory that the miniport keeps. Zero-filled before the board's first device
// attaches; whoever sets a field clears it again.
#pragma once

#include "platform/miniport.h"

class CAppProfileStore;
struct AppProfileAccessor;
class CBoardPointers;
class CBufferRegistry;
class CCaptureTrace;
class CCrtcUnit;
class CDeviceFeatureSet;
class CDisplayConfigManager;
class CEngineStateOwner;
class CFenceRequestOwner;
class CFlipController;
class CFormatRegistry;
class CGlyphCache;
class CHwStateTranslator;
class CIndirectCmdBuffer;
class CPdev;
class CPrimaryDmaBuffer;
class CProgramLibrary;
class CSurface;
class CSurfaceBindRing;
class CSurfaceView;
class CVideoMirrorDevice;
class CWorkBuffer2d;
struct BoardClients;
struct BoardOverlays;
struct CConfigTable;
struct CWindowRegistry;
struct D3dHeadRecord;
struct CEngine2dState;
struct CHeadTable;
struct CMemoryPlan;
struct HeadProcesses;
struct InterpreterState;
struct CSurfaceSaveRecord;
struct VidMemContext;

inline constexpr uint32_t kBoardHeads = 4;  // at most

// What the contexts of the 3D engine have in common.
struct BoardRendering {
  uint32_t contexts;            // that there are
  CHwStateTranslator* current;  // whose state the engine holds, or held last
  CSurfaceView* fastCleared;    // the engine knows this depth surface's cleared tiles
  CSurfaceView* compressed;     // of this one it packs depths; nobody else can read them
  // Parts of pixels, until they are put together.
  CSurface* fragments;          // null: nobody has needed it yet
  CHwStateTranslator* fragmentUser;  // who has left some
  uint32_t fragmentBytes;
  uint32_t hasNoFragments;      // there was no memory
  uint32_t constants[8];        // of vertex programs, from 0 on: a bit for each that anybody has ever set
};

struct AdapterFields {
  CPdev* firstPdev;  // ring of the board's devices
  MiniportShared* shared;
  GammaBlock* gamma;
  uint32_t attachWord;
  uint32_t chipWord;

  // The recursive device lock.
  uint32_t lockFlag;   // changed by atomic exchange when taken
  uint32_t lockOwner;  // thread id, 0 = free
  uint32_t lockDepth;
  uint32_t hardwareAccessCount;  // nested holds of MiniportShared::hardwareAccess

  uint32_t registerMode;  // non-zero: registers are written through the software command path
  InterpreterState* interpreter;
  uint8_t* frameBuffer;
  uint8_t* registers;

  // The miniport handles of heads 0-3: a slot is null or points at its value.
  HANDLE* headHandles[kBoardHeads];
  HANDLE headHandleValues[kBoardHeads];

  CBufferRegistry* bufferRegistry;
  CCaptureTrace* captureTrace;
  CConfigTable* configTable;
  CDeviceFeatureSet* settings;
  CFormatRegistry* formats;
  CAppProfileStore* profiles;
  AppProfileAccessor* profileAccessor;
  CFenceRequestOwner* fenceRequests;
  VidMemContext* vidMem;
  CPrimaryDmaBuffer* commandRing;
  CIndirectCmdBuffer* indirectBuffer;
  CEngineStateOwner* engineState;
  CEngine2dState* engine2dState;
  CSurfaceSaveRecord* savedSurfaces[4];  // of each head
  CSurfaceBindRing* bindRing;  // what the 2D engine's surface slots hold
  CGlyphCache* glyphCache;
  CWorkBuffer2d* workBuffers[4];  // those that its devices share
  CMemoryPlan* memoryPlan;
  CProgramLibrary* programLibrary;
  BoardRendering rendering;
  HeadProcesses* processes;     // of each head
  D3dHeadRecord* direct3d[kBoardHeads];
  CWindowRegistry* clientWindows[kBoardHeads];  // that OpenGL programs draw in
  BoardClients* clients;                        // these programs, by heads
  uint32_t depthProbeOff[kBoardHeads];  // of each head: the memory layout doesn't look whether a depth image fits

  CHeadTable* headTable;
  CDisplayConfigManager* displayConfigs;
  CCrtcUnit* displayUnits[4];           // of each display pipe
  CFlipController* flipControllers[5];  // of each head, and the one for outputs that no head owns
  CVideoMirrorDevice* videoMirror;      // null: films aren't mirrored
  BoardOverlays* overlays;              // of each head
  CBoardPointers* pointers;
  // Which of the two heads that share a pointer unit has it, 1 or 2. 0: nobody, and the next move loads it anew.
  uint32_t pointerUnits[2];

  uint32_t arenaUsed;
};

struct CAdapter : AdapterFields {
  static constexpr uint32_t kArenaBytes = 16384;

  uint8_t unused[kAdapterBytes - kArenaBytes - sizeof(AdapterFields)];
  uint8_t arena[kArenaBytes];
};
static_assert(sizeof(CAdapter) == kAdapterBytes);
