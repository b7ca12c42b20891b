// Surfaces that the boards' video component knows by name. It puts the names into its command blocks, where any process
// may write anything: only what was handed out and is still there counts. Under the device lock.
#pragma once

#include "driver/core/containers.h"
#include "driver/core/pdev.h"

class CSurface;

struct ComponentSurfaces {
  // How many surfaces can be kept where the processor sees them: the board has few windows.
  static constexpr uint32_t kMostPins = 10;
  struct Pin { CSurface* surface; uint32_t address, offset; };

  DevVector<CSurface*> named;
  Pin pins[kMostPins] = {};
};

// 0: no memory for another one.
uint32_t ComponentSurfaceName(CPdev* pdev, CSurface* surface);
CSurface* ComponentSurfaceFind(CPdev* pdev, uint32_t name);
// The surface whose memory includes a whole range of the engine's addresses. Null: there is none.
CSurface* ComponentSurfaceAround(CPdev* pdev, uint32_t address, uint64_t bytes);

// FALSE when there are too many on the board, or the surface has no window.
BOOL ComponentSurfacePin(CPdev* pdev, CSurface* surface);
void ComponentSurfaceUnpin(CPdev* pdev, const CSurface* surface);
// Where the processor finds it, behind the start of video memory; 0 when it isn't pinned.
uint32_t ComponentSurfaceOffset(const CPdev* pdev, const CSurface* surface);

// The surface goes.
void ComponentSurfaceForget(CPdev* pdev, CSurface* surface);
// Before the device loses its video memory.
void ComponentSurfacesUnpinAll(CPdev* pdev);
