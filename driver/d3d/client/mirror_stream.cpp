// An OpenGL program's frames on the second output.
#include "driver/core/geometry.h"
#include "driver/d3d/client/functions.h"
#include "driver/ddvideo/mirror/mirror_device.h"
#include "driver/surface/user_memory.h"

namespace {

enum MirrorFlags : uint32_t {
  kPlacementMode = 3,
  kNamesScreen = 1u << 2,
  kIgnoresPace = 1u << 3
};  // CClientMirrorStream::flags

// What lies beside the film stays black.
MirrorPicture PictureOf(const CClientMirrorStream& mirror, CSurface* film, const RECTL& source, const RECTL& area) {
  constexpr MirrorPlacement kPlacements[] = {MirrorPlacement::KeepAspect, MirrorPlacement::Fill,
                                             MirrorPlacement::Native, MirrorPlacement::KeepAspect};
  constexpr uint32_t kNamesAspect = 3;
  const uint32_t mode = mirror.flags & kPlacementMode;
  MirrorPicture picture = {.film = film, .source = source};
  picture.whole = area;
  picture.placement = kPlacements[mode];
  picture.aspect =
      mode == kNamesAspect ? mirror.aspect : static_cast<float>(RectWidth(area)) / static_cast<float>(RectHeight(area));
  if (mirror.flags & kNamesScreen) picture.outputAspect = mirror.screenAspect;
  picture.pace.isIgnored = (mirror.flags & kIgnoresPace) != 0;
  return picture;
}

}  // namespace

void ClientMirrorStreamUpdate(CClientMirrorStream* mirror, CSurface* film, RECTL area) {
  constexpr LONG kFar = 1 << 20;  // programs may say anything
  RECTL source = area;
  if (!RectIntersectWith(&source, WholeOf(film)) || !RectIntersectWith(&area, {-kFar, -kFar, kFar, kFar})) return;
  // Only a copy of the frame comes out of its companion. Programs draw on there, and would lose detail with each frame.
  ScaleTransform frame = film->shadowPair;
  if (frame.owner) frame.current = frame.owner->shadowPair.current;  // as other programs have left it
  SurfaceShadowRestore(&frame, &source);
  // Frames may be left out when the output is slower.
  if (mirror->isChanged || mirror->presenter->picture.film != film || RectNotEqual(mirror->area, area)) {
    PresenterUpdate(mirror->presenter, PictureOf(*mirror, film, source, area));
  } else {
    PresenterPresent(mirror->presenter, {film});
  }
  mirror->isChanged = FALSE;
  mirror->area = area;
}

void ClientMirrorStreamRelease(CClient* client) {
  if (client->mirror.presenter) MirrorPresenterRelease(client->mirror.presenter);
  client->mirror.presenter = nullptr;
}

uint32_t ClientEscSetMirror(const ClientCall& call, const ClientSetMirror& request, ClientReply*) {
  CClientMirrorStream& mirror = call.client->mirror;
  mirror.flags = request.flags;
  mirror.aspect = request.aspect;
  mirror.screenAspect = request.screenAspect;
  mirror.isChanged = TRUE;
  if (request.keepsStream) return kClientDone;
  mirror.window = 0;
  if (!request.create) {
    ClientMirrorStreamRelease(call.client);
    return kClientDone;
  }
  if (mirror.presenter || !(call.pdev->shared->boardFeatures & kFeatureMirror)) return kClientMirrorRefused;
  mirror.presenter = MirrorPresenterCreate(call.pdev);
  if (!mirror.presenter) return kClientMirrorRefused;
  mirror.window = request.window;
  return kClientDone;
}

uint32_t ClientEscUpdateMirror(const ClientCall& call, const ClientUpdateMirror& request, ClientReply*) {
  CClientMirrorStream& mirror = call.client->mirror;
  const ClientResource* resource = ClientFind(call.client->resources, request.resource);
  if (!mirror.presenter || !resource || !resource->IsTarget()) return kClientMirrorRefused;
  ClientMirrorStreamUpdate(&mirror, resource->surface, request.area);
  return kClientDone;
}
