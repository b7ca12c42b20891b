// Programs draw on a film that lies over the desktop and isn't seen where it is black.
#include "driver/core/settings.h"
#include "driver/d3d/client/client.h"
#include "driver/d3d/client/windows.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/ddvideo/primary.h"

BOOL ClientShowFilm(CPdev* pdev, CSurface* film) {
  if (!film->format->records[kUsageOverlay]) return FALSE;
  // The unit shows pixels as they lie there, and in colours.
  constexpr uint32_t kOthers =
      kTransformTurns | kTransformMirrored | kTransformFlipX | kTransformFlipY | kTransformGrey;
  if (pdev->transform.ShowsOther() && pdev->transform.flags & kOthers) return FALSE;
  // Films begin a row lower than the desktop. So does the screen, while its last row tells glasses which eye it is for.
  const LONG mark =
      HeadClientsOf(pdev)->pairs[kPairOfDesktop].isActive && SettingValue(pdev, Setting::StereoDisplayMode) == 1;
  const SIZEL desktop = DdDesktopSize(pdev);
  const SIZEL drawn = ClientsDrawOnPicture(pdev) ? SIZEL{pdev->width, pdev->height} : desktop;
  return HeadOverlayCover(pdev, film, {0, 1 + mark, drawn.cx, drawn.cy + 1}, {0, 0, desktop.cx, desktop.cy - mark});
}

void ClientLeaveFilm(const ClientResource* resource) {
  const ClientMemory* memory = resource->memory;
  if (!memory || memory->special != kSpecialFilm || memory->uses == 1) return;
  CClient* client = resource->client;
  for (const auto& [handle, other] : client->resources)
    if (other != resource && other->memory == memory) return;
  for (const auto& [name, window] : WindowRegistryOf(memory->pdev)->windows)
    if (window->process == client->process) WindowErasePixels(memory->pdev, window, window->seen);
}
