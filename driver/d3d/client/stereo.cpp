// Pictures for each eye: the board shows two surfaces in turns.
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/core/shared_blocks.h"
#include "driver/d3d/client/functions.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/vertical_blank.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_head.h"
#include "driver/draw2d/fills.h"
#include "driver/draw2d/hw2d.h"
#include "driver/draw2d/primary_surfaces.h"

namespace {

constexpr uint32_t kSources[kEyePairs] = {64, 128};  // as the miniport calls them

BOOL TellBoard(CPdev* pdev, EyePairKind kind, BOOL on) {
  const EyePair& pair = HeadClientsOf(pdev)->pairs[kind];
  const auto address = [&](uint32_t eye) { return on && pair.eyes[eye] ? pair.eyes[eye]->placementWord : 0; };
  uint32_t request[9] = {kSources[kind], HeadIndexToCode(pdev->headIndex), static_cast<uint32_t>(on), address(0),
                         address(1)};
  const auto shows = [pdev](uint32_t type) {
    return DisplayHasConfig(pdev->displayConfigs, pdev->displayHead, type) != FALSE;
  };
  if (kind == kPairOfFilms) {
    request[8] = shows(kConfigWide);
  } else {
    const uint32_t mode = SettingValue(pdev, Setting::StereoDisplayMode);
    request[5] = mode == 1;
    request[6] = mode == 2 && shows(kConfigArrangement);
    request[7] = request[6] && pdev->transform.active && pdev->transform.flags & kTransformCopy;
    if (on && !DdEnableVblankCounter(pdev, TRUE)) return FALSE;
  }
  return MiniportRequest(pdev->miniport, kRequestEventSource, request, nullptr);
}

// FALSE: it doesn't show them.
BOOL SetActive(CPdev* pdev, EyePairKind kind, BOOL on) {
  HeadClients* head = HeadClientsOf(pdev);
  const BOOL isDone = TellBoard(pdev, kind, on);
  head->pairs[kind].isActive = on && isDone;
  // The screen has another first row.
  const ClientMemory* film = head->special[kSpecialFilm];
  if (film && kind == kPairOfDesktop && SettingValue(pdev, Setting::StereoDisplayMode) == 1)
    ClientShowFilm(pdev, film->surface);
  return isDone;
}

void StopSharing(CPdev* pdev) {
  if (pdev->transform.flags & kTransformCopy) HandlerTableCopyDesktop(&pdev->aggregate->operations, FALSE);
  DualSurfaceStop(pdev);
}

// The desktop's picture is for both eyes.
BOOL ShareDesktop(CPdev* pdev) {
  const ClientMemory* second = HeadClientsOf(pdev)->special[kSpecialSecondEye];
  if (!second || !second->surface || !DualSurfaceStart(pdev, second->surface, second->surface->layouts[kUsageEngine2d]))
    return FALSE;
  if (pdev->transform.flags & kTransformCopy) HandlerTableCopyDesktop(&pdev->aggregate->operations, TRUE);
  return TRUE;
}

// Glasses know by a line below the picture which eye it is for.
void MarkEye(CPdev* pdev, CDevSurface* surface, LONG quarters) {
  const LONG row = pdev->height, end = pdev->width / 4 * quarters;
  if (!surface->block || surface->layout.Height() <= static_cast<uint32_t>(row)) return;
  C2dOperation operation(pdev);
  if (operation.IsDisabled()) return;
  FillSolid(surface, {0, row, end, row + 1}, kMixCopy,
            WidenPixel(surface->format, surface->format == BMF_32BPP ? 0xFF : 0x1F), false);
  FillSolid(surface, {end, row, pdev->width, row + 1}, kMixCopy, 0, false);
}

// The board shows it in the desktop's place, and goes on behind the end of a smaller one.
bool CanBeDesktop(const CPdev* pdev, const CSurface& surface) {
  return GpuResourceIsDisplayable(&surface) && surface.bitsPerPixel == pdev->bitsPerPixel &&
         surface.width >= static_cast<uint32_t>(pdev->width) && surface.height >= static_cast<uint32_t>(pdev->height);
}

// The overlay shows the head's film. In its place it can show one that lies in memory as that does.
bool CanTakeTurns(const ClientResource* film, const ClientResource* other) {
  const CSurface &first = *film->surface, &second = *other->surface;
  return film->memory->special == kSpecialFilm && GpuResourceIsDisplayable(&second) && second.height >= first.height &&
         second.layouts[kUsageOverlay].widthFormat == first.layouts[kUsageOverlay].widthFormat;
}

BOOL StartPair(CPdev* pdev, CClient* client, EyePairKind kind, CSurface* left, CSurface* right) {
  EyePair& pair = HeadClientsOf(pdev)->pairs[kind];
  if (!pair.users) {
    if (kind == kPairOfDesktop && !(CanBeDesktop(pdev, *left) && CanBeDesktop(pdev, *right))) return FALSE;
    pair.eyes[0] = left;
    pair.eyes[1] = right;
    if (!SetActive(pdev, kind, TRUE)) {
      SetActive(pdev, kind, FALSE);
      return FALSE;
    }
  }
  ++pair.users;
  ++client->pairUses[kind];
  return TRUE;
}

void StopPair(CClient* client, EyePairKind kind) {
  CPdev* pdev = client->pdev;
  HeadClients* head = HeadClientsOf(pdev);
  EyePair& pair = head->pairs[kind];
  if (!client->pairUses[kind]) return;
  --client->pairUses[kind];
  if (--pair.users) return;
  if (pair.isActive) SetActive(pdev, kind, FALSE);
  if (kind == kPairOfDesktop) StopSharing(pdev);
  pair.eyes[0] = pair.eyes[1] = nullptr;
}

}  // namespace

void ClientLeavePairs(CClient* client) {
  if (!client->pdev || !client->adapter) return;
  for (const EyePairKind kind : {kPairOfDesktop, kPairOfFilms}) {
    while (client->pairUses[kind]) StopPair(client, kind);
    client->adapter->clients->heads[client->head].pairs[kind].shown.Erase(client->handle);
  }
}

void ClientForgetShown(const ClientResource* resource) {
  for (EyePair& pair : resource->client->adapter->clients->heads[resource->client->head].pairs)
    if (const EyePair::Shown* shown = pair.shown.Find(resource->client->handle);
        shown && shown->resource == resource->handle)
      pair.shown.Erase(resource->client->handle);
}

void ClientEndPairsOn(const ClientMemory* memory) {
  HeadClients* head = HeadClientsOf(memory->pdev);
  for (const EyePairKind kind : {kPairOfDesktop, kPairOfFilms}) {
    const EyePair& pair = head->pairs[kind];
    if (!memory->surface || (pair.eyes[0] != memory->surface && pair.eyes[1] != memory->surface)) continue;
    for (CClient* client : head->clients)
      while (client->pairUses[kind]) StopPair(client, kind);
  }
}

ClientResource* ClientPairedResource(const HeadClients* head, const ClientResource* source) {
  constexpr uint32_t kOfFilms = kResourceOverlayBack | kResourceSecondFilmBack;
  const EyePair& pair = head->pairs[source && source->description.flags & kOfFilms ? kPairOfFilms : kPairOfDesktop];
  if (!pair.isActive || !pair.shown.Size()) return nullptr;
  const EyePair::Shown& first = const_cast<EyePair&>(pair).shown.begin()->value;
  return ClientFind(first.client->resources, first.resource);
}

void ClientFeaturesSuspend(CPdev* pdev) {
  HeadClients* head = pdev->adapter->clients ? HeadClientsOf(pdev) : nullptr;
  if (!head || head->arePairsSuspended) return;
  for (const EyePairKind kind : {kPairOfDesktop, kPairOfFilms}) {
    if (!head->pairs[kind].isActive) continue;
    SetActive(pdev, kind, FALSE);
    head->arePairsSuspended = TRUE;
  }
  if (head->arePairsSuspended) StopSharing(pdev);
}

void ClientFeaturesResume(CPdev* pdev) {
  HeadClients* head = pdev->adapter->clients ? HeadClientsOf(pdev) : nullptr;
  if (!head || !head->arePairsSuspended) return;
  head->arePairsSuspended = FALSE;
  for (const EyePairKind kind : {kPairOfDesktop, kPairOfFilms}) {
    if (!head->pairs[kind].users) continue;
    if (kind != kPairOfDesktop || ShareDesktop(pdev)) SetActive(pdev, kind, TRUE);
  }
}

uint32_t ClientEscSetStereoPair(const ClientCall& call, const ClientSetStereoPair& request, ClientReply*) {
  CPdev* pdev = call.pdev;
  HeadClients* head = HeadClientsOf(pdev);
  const uint32_t named[kEyePairs][2] = {{request.left, request.right}, {request.leftFilm, request.rightFilm}};
  constexpr uint32_t kRefusals[] = {kClientPair64Refused, kClientPair128Refused};
  uint32_t entered = 0;
  BOOL hasDesktops = FALSE;  // by this call
  const auto refuse = [&](uint32_t status) {
    for (uint32_t kind = 0; kind < kEyePairs; ++kind)
      if (entered >> kind & 1) head->pairs[kind].shown.Erase(call.client->handle);
    return status;
  };
  for (const EyePairKind kind : {kPairOfDesktop, kPairOfFilms}) {
    const ClientResource* left = ClientFind(call.client->resources, named[kind][0]);
    const ClientResource* right = ClientFind(call.client->resources, named[kind][1]);
    EyePair& pair = head->pairs[kind];
    if (right && !pair.shown.Find(call.client->handle)) {
      if (!pair.shown.Set(call.client->handle, {call.client, right->handle})) return refuse(kClientOutOfMemory);
      entered |= 1u << kind;
    }
    if (!left || !right) continue;
    if (kind == kPairOfFilms && !CanTakeTurns(left, right)) {
      if (hasDesktops) StopPair(call.client, kPairOfDesktop);
      return refuse(kClientPair128Refused);
    }
    const bool isFirst = !pair.users;
    if (kind == kPairOfDesktop && isFirst && !ShareDesktop(pdev)) return refuse(kClientDualSurfaceRefused);
    if (!StartPair(pdev, call.client, kind, left->memory->surface, right->memory->surface)) {
      if (kind == kPairOfDesktop) StopSharing(pdev);
      else if (hasDesktops) StopPair(call.client, kPairOfDesktop);
      return refuse(kRefusals[kind]);
    }
    hasDesktops |= kind == kPairOfDesktop;
    if (kind != kPairOfDesktop || SettingValue(pdev, Setting::StereoDisplayMode) != 1) continue;
    MarkEye(pdev, &pdev->draw2d->primary, 1);
    MarkEye(pdev, &pdev->draw2d->displayed, 3);
  }
  return kClientDone;
}

uint32_t ClientEscStopPair(const ClientCall& call, const ClientStopPair& request, ClientReply*) {
  StopPair(call.client, request.isSecond & 0xFF ? kPairOfFilms : kPairOfDesktop);
  return kClientDone;
}

uint32_t ClientEscQueryPair(const ClientCall& call, const ClientQueryPair&, ClientPairReply* reply) {
  reply->isActive = HeadClientsOf(call.pdev)->pairs[kPairOfDesktop].isActive;
  return kClientDone;
}
