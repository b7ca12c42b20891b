// The DirectDraw and video state of a device that outlives single calls.
#pragma once

#include "driver/core/event_hub.h"
#include "driver/ddvideo/commands/component_surfaces.h"
#include "driver/ddvideo/handler_table.h"
#include "driver/memory/dd_heap.h"
#include "driver/memory/process_mapping.h"
#include "driver/state/register_shadow.h"
#include "driver/surface/blit3d.h"
#include "driver/surface/scratch_surface.h"
#include "platform/ddraw.h"

class CVideoMirrorClient;
class CDxvaDecoder;
class CVideoPortObject;

class CPdevAggregate : public DevObject, public DdDeviceMemory, public DdDeviceSurfaces {
 public:
  CPdevAggregate(BOOL* ok, CPdev* pdev);
  ~CPdevAggregate();
  CPdevAggregate(const CPdevAggregate&) = delete;
  CPdevAggregate& operator=(const CPdevAggregate&) = delete;

  CPdev* pdev;
  CSurface* frontSurface = nullptr;  // what was flipped to last, or the primary
  uint32_t primaryUses = 0;          // of primarySurface: the desktop as applications see it
  uint32_t primaryFormat;            // id
  CHw3dShadow* registers[2] = {};    // of the 3D engine, as drawing for DirectDraw leaves them
  CBlitTools blitTools;              // draws with the first of them
  CFpuSaveArea fpuArea;
  uint32_t cursorHidden = 0;  // a lock or blit has taken the drawn pointer away
  uint32_t desktopLocks = 0;  // while another surface shows the desktop
  BOOL desktopDeferrable = FALSE;  // C2dRenderContext::deferrable, after the last of them
  uint32_t flipSurfaces = 0;  // of the screen's size. As long as there are any, the head is in flip mode
  BOOL hintedSmoothing = FALSE;  // the last surface wanted smooth edges: its depth buffer may not say so itself
  uint32_t blankCounter = 0;  // a bit for the one that the miniport keeps for this device

  ComponentSurfaces componentSurfaces;
  CVideoPortObject* videoPort = nullptr;  // owned; the board's only one

  CDxvaDecoder* decoder = nullptr;  // the board's only one, when this device has it

  CHandlerTable2d operations;
  CProcessMappingRegistry mappings;
  CEventHub events;

  CVideoMirror* overlayMirror = nullptr;        // of films over the desktop; null: they have none
  CVideoMirrorClient* mirrorClients = nullptr;  // likewise

  uint32_t extendedModeCount = 0;
  D3DDISPLAYMODE* extendedModes = nullptr;
};

BOOL AggregateModuleInit(CPdev* pdev);
void AggregateModuleCleanup(CPdev* pdev);
