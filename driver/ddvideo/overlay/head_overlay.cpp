/*
 * Gives a head's overlay units, or a plane in their place, to the films of one device and keeps
 * every output of that head on the same picture. The first surface to join fills the head's record
 * and builds its members; the last one to leave resets it. Updates, flips and moves pass through a
 * loop over the members and count as done only when each member agrees, after which the record
 * notes what is on show. Layout changes rebuild members at once, while zooms and view moves only
 * mark the film as late, for OverlaysFollowViews to bring up to date.
 */
#include "driver/ddvideo/overlay/head_overlay.h"

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/notify.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/mirror/mirror_device.h"
#include "driver/ddvideo/mirror/mirror_window.h"
#include "driver/ddvideo/overlay/frame_table.h"
#include "driver/ddvideo/scaler/back_end_scaler.h"
#include "driver/display/colour_adjust.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/head_table.h"
#include "driver/draw2d/draw_users.h"
#include "driver/surface/process_memory.h"

namespace {

// The handler is registered for all of kPartEvents, but only the zoom events carry rectangles that
// it stores. A moved view just has the viewports worked out again.
constexpr uint32_t kZoomEvents = kEventZoomed | kEventZoomEnded | kEventZoomMoved,
                   kPartEvents = kZoomEvents | kEventViewMoved;

// Whoever draws it.
HeadOverlayRecord* AnyOverlayOf(const CPdev* pdev) {
  // Records belong to heads, not devices, so the one at this index may be held by another device
  // or by nobody. Comparing the owner rules out both.
  HeadOverlayRecord* overlay = &pdev->adapter->overlays->heads[pdev->headIndex];
  return overlay->pdev == pdev ? overlay : nullptr;
}

// Act is called with two different types, so callers pass generic lambdas. Units come first and
// the plane last; empty places are skipped, and without members nothing is called.
template <class Act>
void ForEachMember(const HeadOverlayRecord* overlay, Act act) {
  for (CFlipOverlay* member : overlay->members)
    if (member) act(member);
  if (overlay->plane) act(overlay->plane);
}

// ---- Members --------------------------------------------------------------------------------------------------------

void HeadOverlayMemberRelease(HeadOverlayRecord* overlay, uint32_t unit) {
  delete overlay->members[unit];
  overlay->members[unit] = nullptr;
  // What `current` says is no longer on all outputs. With this cleared, the next update goes
  // through to the members even if its parameters are the same.
  overlay->isUnchanged = FALSE;
}

BOOL DdOverlayOutputQuery(const CPdev* pdev, uint32_t kind) {
  const uint32_t question[3] = {1, kind, 0};
  uint32_t answer[2] = {}, reply = 0;
  const OverlayUnitRequest request = {kOverlayQuery, question, sizeof(question), answer, sizeof(answer)};
  // The request going through isn't enough: both words of the answer must be set too. They start
  // as 0, so an answer that was never filled in counts as no.
  return MiniportRequest(pdev->miniport, kRequestOverlayUnit, &request, &reply) && answer[0] && answer[1];
}

// The output that shows the desktop in another size. Null: there is none that films can be laid over.
const CBackEndScaler* ViewOf(const CPdev* pdev) {
  // The scaler's output counts only while it is enabled, takes its picture from this head and sits
  // on a pipe that has a unit. It must also show the desktop plainly: no rotation, no picture of
  // its own, no other transform.
  const ScalerObject* active = pdev->shared->activeScaler;
  if (!active || !active->isEnabled || active->sourceHead != pdev->headIndex || active->pipe >= kOverlayUnits)
    return nullptr;
  const auto* view = static_cast<const CBackEndScaler*>(active->driverPart);
  // Colour keys of 8 bits are indexes, which it doesn't show.
  const bool isAlike =
      pdev->bitsPerPixel > 8 && !pdev->transform.ShowsOther() && !view->parameters.rotation && !view->picture.count;
  return isAlike ? view : nullptr;
}

// The units that the head's outputs need; 0 when not all of them can have one.
uint32_t UnitsFor(const CPdev* pdev) {
  // Builds a mask with one bit per unit: outputs on pipes 0 and 1 give 1 | 2 = 3. A negative pipe
  // means that the output isn't this head's. One output on a pipe without a unit makes the whole
  // answer 0, since the film would be missing there.
  CHeadTable* table = pdev->adapter->headTable;
  uint32_t units = 0, ignored;
  for (uint32_t output = 0; output < kOutputs; ++output) {
    const int32_t pipe = HeadOutputPipe(table, output, pdev->headIndex);
    if (pipe < 0) continue;
    if (pipe >= int32_t{kOverlayUnits}) return 0;
    units |= 1u << pipe;
  }
  // A unit is one of the other pipes, which may be needed for a picture of its own.
  const auto isFree = [&](uint32_t unit) {
    return !FindOutputOfPipe(table, OverlayPipe(unit), 0, &ignored) && DdOverlayOutputQuery(pdev, unit);
  };
  // One unit that is taken refuses them all, for the same reason.
  for (uint32_t unit = 0; unit < kOverlayUnits; ++unit)
    if (units >> unit & 1 && !isFree(unit)) return 0;
  const CBackEndScaler* view = ViewOf(pdev);
  // The scaled view is a bonus: if its unit isn't free, the other outputs still get the film. With
  // units = 1 and a free view on pipe 1 the result is 1 | 2 = 3.
  return view && isFree(view->record->pipe) ? units | 1u << view->record->pipe : units;
}

// Tells each unit which part of the desktop its output shows, and where on the output that part
// lies. There are three cases: the scaled view has its own rectangles, outputs that share the
// desktop in a grid each have their part, and otherwise the zoom applies.
void SetViewports(HeadOverlayRecord* overlay) {
  const CPdev* pdev = overlay->pdev;
  CHeadTable* table = pdev->adapter->headTable;
  const OutputTable& outputs = table->heads[pdev->headIndex].outputs;
  const bool isShared = outputs.columns > 1 || outputs.rows > 1;
  const CBackEndScaler* view = ViewOf(pdev);
  for (CFlipOverlay* member : overlay->members) {
    if (!member) continue;
    RECTL seen = {}, part;
    if (SIZEL whole; view && view->record->pipe == member->unit) {
      if (view->GetRects(&part, &seen, &whole)) member->SetViewport(seen, part);
      continue;
    }
    // One pipe may feed several outputs of the grid, so their parts are joined. With two columns
    // of 1024 by 768, the unit of the right one gets the part {1024, 0, 2048, 768}, shown at {0,
    // 0, 1024, 768}.
    for (uint32_t output = 0; isShared && output < kOutputs; ++output) {
      if (HeadOutputPipe(table, output, pdev->headIndex) != static_cast<int32_t>(member->unit) ||
          !HeadOutputRect(table, output, pdev->headIndex, &part))
        continue;
      // A right edge of 0 means that no part has been found yet. Joining with the empty rectangle
      // could stretch the result to the desktop's corner.
      if (seen.right) RectUnion(&seen, part);
      else seen = part;
    }
    if (isShared) member->SetViewport(seen, {0, 0, RectWidth(seen), RectHeight(seen)});
    else member->SetViewport(overlay->zoomed, overlay->zoomedTo);
  }
}

// Units made for a narrower film would leave columns out.
bool IsTooWide(const HeadOverlayRecord* overlay, const CSurface* film) {
  for (const CFlipOverlay* member : overlay->members)
    if (member && film->width > member->width) return true;
  return false;
}

// The films and `current` stay, so that the members can be built again from them later.
void DeleteMembers(HeadOverlayRecord* overlay) {
  for (uint32_t unit = 0; unit < kOverlayUnits; ++unit) HeadOverlayMemberRelease(overlay, unit);
  delete overlay->plane;
  overlay->plane = nullptr;
}

BOOL BuildPlane(HeadOverlayRecord* overlay) {
  if (!PlaneIsPossible(overlay->pdev)) return FALSE;
  overlay->plane = new COverlayPlane(overlay->pdev);
  // Either failure leaves no plane behind, so HasMembers() stays false and a later update tries
  // again.
  if (!overlay->plane || !overlay->plane->Create()) {
    DeleteMembers(overlay);
    return FALSE;
  }
  overlay->plane->SetColorControls(overlay->colours);
  return TRUE;
}

// Makes a unit for each bit of the mask, or a plane when there are none to be had. Afterwards
// either all needed members exist or none do, except that a scaled view may be left out.
BOOL HeadOverlayBuildAndCreate(HeadOverlayRecord* overlay, CSurface* film) {
  CPdev* pdev = overlay->pdev;
  const uint32_t units = UnitsFor(pdev);
  // What programs draw on a film would come into the desktop's picture too late.
  if (!units) return !overlay->isClients && BuildPlane(overlay);
  const CBackEndScaler* view = ViewOf(pdev);
  for (uint32_t unit = 0; unit < kOverlayUnits; ++unit) {
    if (!(units >> unit & 1)) continue;
    // Every head gives the unit up, this one too, before the new object for it is made. A head
    // that loses it this way has isUnchanged cleared and so doesn't take its outputs for up to
    // date.
    for (HeadOverlayRecord& head : pdev->adapter->overlays->heads) HeadOverlayMemberRelease(&head, unit);
    CFlipOverlay*& member = overlay->members[unit];
    member = new CFlipOverlay(pdev, unit);
    const BOOL isView = view && view->record->pipe == unit;
    if (!member || !member->Create(film, isView ? static_cast<uint32_t>(view->OutputSize().cy) : 0)) {
      // units & (units - 1) drops the lowest bit, so it is nonzero only when several units are
      // wanted: 3 & 2 = 2, but 2 & 1 = 0. A view that is the only output can't be left out, and
      // its failure counts like any other.
      if (isView && units & (units - 1)) {  // it does without the film
        HeadOverlayMemberRelease(overlay, unit);
        continue;
      }
      DeleteMembers(overlay);
      return FALSE;
    }
    member->flips->isOneOfSeveral = (units & (units - 1)) && SettingValue(pdev, Setting::OverlaySyncFlipEnable);
    member->SetColorControls(overlay->colours);
  }
  SetViewports(overlay);
  return TRUE;
}

// The order matters: the board must have finished with the surface, and the plane and the mirror
// must have dropped it, before it is deleted. `picture.field` points to the same surface and is
// cleared along with it.
void DdDestroyFieldSurface(HeadOverlayRecord* overlay) {
  if (overlay->field) GpuResourceWaitIdle(overlay->field);
  if (overlay->plane) overlay->plane->ForgetField();
  if (overlay->field) VideoMirrorForget(overlay->pdev, overlay->field);
  delete overlay->field;
  overlay->field = overlay->picture.field = nullptr;
}

// Makes the head free for any device. The field has to go before `pdev` is cleared, because
// destroying it still uses the device. `chains` isn't set back, so numbers go on counting from
// film to film.
void HeadOverlayReset(HeadOverlayRecord* overlay) {
  DeleteMembers(overlay);
  DdDestroyFieldSurface(overlay);
  overlay->films.Clear();
  overlay->pdev = nullptr;
  overlay->isClients = FALSE;
  overlay->chainOnShow = overlay->process = 0;
  overlay->current = {};
  overlay->isRecorded = FALSE;
  overlay->keyFlag = 0;
}

// As the head's outputs still need them.
BOOL HasItsUnits(const HeadOverlayRecord& overlay) {
  // Turns the members into the same kind of mask that UnitsFor gives: a member in unit 1 alone
  // makes 2. A head with only a plane makes 0 and is reported as not having its units, so it is
  // built anew.
  uint32_t units = 0;
  for (uint32_t unit = 0; unit < kOverlayUnits; ++unit) units |= uint32_t{overlay.members[unit] != nullptr} << unit;
  return units && units == UnitsFor(overlay.pdev);
}

// After a change of the outputs. What can't be shown there isn't.
void ShowAgain(HeadOverlayRecord* overlay) {
  // Cleared before the attempt, so a film that can't be shown isn't tried again on every look. It
  // is hidden instead of being left at its old place.
  overlay->isLate = FALSE;
  overlay->isUnchanged = HeadOverlayUpdate(overlay, overlay->current, overlay->fieldOnShow);
  if (!overlay->isUnchanged) ForEachMember(overlay, [](auto* member) { member->Hide(); });
}

// The outputs of a device have other pipes, sizes or parts of the desktop. Films on other heads go on, as long as
// nobody needs their units, and the changed outputs show no view of them.
void HeadOverlayOnModeChange(uint32_t, void* context) {
  const CPdev* changed = static_cast<CPdev*>(context);
  CAdapter* adapter = changed->adapter;
  const CHwAccessGuard access(adapter);
  for (HeadOverlayRecord& overlay : adapter->overlays->heads) {
    if (!overlay.pdev || !overlay.pdev->enabled) continue;
    const CFpuGuard fpu(&overlay.pdev->aggregate->fpuArea);
    // Another device's film is left alone if it has no scaled view and its units still match the
    // outputs. If its view had moved meanwhile, it catches up here.
    if (overlay.pdev != changed && !ViewOf(overlay.pdev) && HasItsUnits(overlay)) {
      if (overlay.isLate) ShowAgain(&overlay);
      continue;
    }
    DeleteMembers(&overlay);
    // A record with a device has at least one film, so films[0] exists: the device is set only
    // after the first film was added, and cleared when the last one goes. If nothing has been
    // shown or hidden yet, new members are enough.
    if (!HeadOverlayBuildAndCreate(&overlay, overlay.films[0].surface) || !overlay.isRecorded) continue;
    ShowAgain(&overlay);
  }
}

// An output shows another part of the desktop.
void HeadOverlayOnViewport(uint32_t event, uint32_t, const RECTL* part, const RECTL* output, void* context) {
  const CPdev* pdev = static_cast<CPdev*>(context);
  HeadOverlayRecord* overlay = &pdev->adapter->overlays->heads[pdev->headIndex];
  // Stored even when the head has no film, so that one which starts during a zoom is placed
  // correctly. Null rectangles become empty ones.
  if (event & kZoomEvents) {
    overlay->zoomed = part ? *part : RECTL{};
    overlay->zoomedTo = output ? *output : RECTL{};
  }
  if (!overlay->pdev || !overlay->pdev->enabled) return;
  SetViewports(overlay);
  // The members know the new viewport, but the picture isn't moved here. OverlaysFollowViews does
  // that, once pending flips are done.
  overlay->isLate = overlay->isRecorded;
}

// Null: any film.
BOOL IsHeld(const HeadOverlayRecord* overlay, const CSurface* film) {
  BOOL isHeld = FALSE;
  ForEachMember(overlay, [&](const auto* member) { isHeld = isHeld || member->IsSurfaceBusy(film); });
  return isHeld;
}

// FALSE: the last picture of a film has to be shown first.
BOOL FollowViews(CPdev* pdev, BOOL mayWait) {
  const CDevLockGuard lock(pdev);
  if (!pdev->adapter->overlays) return TRUE;
  for (HeadOverlayRecord& overlay : pdev->adapter->overlays->heads) {
    // isRecorded also stands for a valid `pdev`, since HeadOverlayReset clears the two together.
    // It must be tested before the device is looked at.
    if (!overlay.isLate || !overlay.isRecorded || !overlay.pdev->enabled) continue;
    const CHwAccessGuard access(pdev->adapter);
    // Leaving here keeps isLate set, so the next look takes this head up again. Heads that were
    // dealt with earlier in the loop are no longer late and are passed over.
    if (mayWait && IsHeld(&overlay, nullptr)) return FALSE;
    const CFpuGuard fpu(&overlay.pdev->aggregate->fpuArea);
    ShowAgain(&overlay);
  }
  return TRUE;
}

// The board's utilities have changed the colours of all films.
void OnColoursChange(uint32_t, const void* colours, void* context) {
  const CPdev* pdev = static_cast<CPdev*>(context);
  HeadOverlayRecord* overlay = AnyOverlayOf(pdev);
  if (!overlay) return;
  const CHwAccessGuard access(pdev->adapter);
  const CFpuGuard fpu(&pdev->aggregate->fpuArea);
  HeadOverlaySetColours(overlay, *static_cast<const ColorAdjustBlock*>(colours));
}

// 0 for a surface that isn't among the head's films. HeadOverlayIsTaken relies on this: 0 differs
// from the chain on show, so an unknown surface counts as not seen.
uint32_t ChainOf(const HeadOverlayRecord* overlay, const CSurface* film) {
  for (const HeadOverlayRecord::Film& known : overlay->films)
    if (known.surface == film) return known.chain;
  return 0;
}

// Half as high as the film, with the colours that an output takes.
BOOL DdCreateFieldSurface(HeadOverlayRecord* overlay, const CSurface* film) {
  // Rounded up, so that the first field of a film with an odd height fits: 241 lines need 121, 240
  // need 120.
  const uint32_t height = (film->height + 1) / 2;
  if (overlay->field && (overlay->field->width != film->width || overlay->field->height != height))
    DdDestroyFieldSurface(overlay);
  // A field surface of the right size is used again, as this runs for each flip that shows a
  // single field.
  if (overlay->field) return TRUE;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.format = FindFormatById(overlay->pdev->adapter->formats, Format::A8R8G8B8);
  request.column = kColumnOverlay;
  request.width = film->width;
  request.height = height;
  if (request.format) overlay->field = SurfaceCreate(overlay->pdev, &request);
  return overlay->field != nullptr;
}

// FALSE: the field can't be had.
BOOL PictureOf(HeadOverlayRecord* overlay, const COverlayParams& params, CSurface* film, uint32_t field,
               FilmPicture* picture) {
  constexpr uint32_t kSingleFields = COverlayParams::Bob | COverlayParams::Interleaved;
  if (film->surfaceFlags & kSurfaceOfVideoPort) {
    // The board captures field by field. While its surfaces take turns, only the last whole one is fit to be seen.
    if (field == DdOverlayFlipRequest::kBothFields) field = 0;
    if (CSurface* whole = FrameTableFilm(overlay)) film = whole;
  }
  // A single field is shown only with Bob. With Bob alone the members get the whole film and are
  // told which field to show. With Interleaved as well, field 1 for instance is first copied to a
  // surface of half the height, and that copy is handed over.
  const BOOL isField = field != DdOverlayFlipRequest::kBothFields && params.flags & COverlayParams::Bob;
  *picture = {film, nullptr, isField, isField && field == 1};
  if (!isField || (params.flags & kSingleFields) != kSingleFields) return TRUE;
  picture->field = HeadOverlayCopyField(overlay, film, field);
  return picture->field != nullptr;
}

void Showing(HeadOverlayRecord* overlay, CSurface* film, const FilmPicture& picture, uint32_t field) {
  // The outputs now have what was drawn, so the mark goes. `film` is null when the overlay has
  // just been hidden.
  if (film) film->surfaceFlags &= ~kSurfaceNewFilm;
  overlay->picture = picture;
  overlay->fieldOnShow = overlay->pdev->shared->frameTable.fieldMode = field;
}

// FALSE: not on all outputs.
BOOL ShowNext(HeadOverlayRecord* overlay, CSurface* film, uint32_t field, BOOL atOnce) {
  FilmPicture picture;
  BOOL isDone = PictureOf(overlay, overlay->current, film, field, &picture);
  // Only members that show something flip, and after the first failure the rest aren't asked. If
  // none is shown, the picture is merely recorded.
  ForEachMember(overlay, [&](auto* member) {
    if (member->IsShown()) isDone = isDone && member->Flip(picture, atOnce);
  });
  if (!isDone) return FALSE;
  Showing(overlay, film, picture, field);
  return TRUE;
}

bool IsLive(const CSurface* film) { return film->request.column == kColumnLiveOverlay; }

}  // namespace

// Hides the record from DirectDraw's side while OpenGL programs draw the film. Code that must
// reach both kinds uses AnyOverlayOf.
HeadOverlayRecord* HeadOverlayOf(const CPdev* pdev) {
  HeadOverlayRecord* overlay = AnyOverlayOf(pdev);
  return overlay && !overlay->isClients ? overlay : nullptr;
}

// ---- Films come and go ----------------------------------------------------------------------------------------------

BOOL HeadOverlayAcquireChain(CPdev* pdev, CSurface* film, BOOL isFirst) {
  DevLockExpect(pdev->adapter);
  HeadOverlayRecord* overlay = &pdev->adapter->overlays->heads[pdev->headIndex];
  if (overlay->pdev && (overlay->pdev != pdev || overlay->isClients)) return FALSE;
  const bool isNew = !overlay->pdev;
  if (!isNew) {
    // Units that show the films' own memory have been set up for one kind of them.
    const CSurface* known = overlay->films[0].surface;
    // A live film mixes only with live films of the same format. Films that aren't live may differ
    // in format.
    if ((IsLive(known) || IsLive(film)) && (IsLive(known) != IsLive(film) || known->format != film->format))
      return FALSE;
  }
  // Counted before the surface is added, so chains start at 1 and 0 can mean none. Surfaces that
  // join with TRUE, FALSE, FALSE all get 1, and the next TRUE starts chain 2.
  if (isFirst) ++overlay->chains;
  if (!overlay->films.Append({film, overlay->chains})) return FALSE;
  // Only the first film builds members. When that fails, the reset also takes the film out again,
  // and the head is free as before.
  if (isNew) {
    overlay->pdev = pdev;
    overlay->process = CurrentProcess();
    if (!ColorAdjustGet(pdev, kColoursOfFilms, &overlay->colours)) overlay->colours = kNeutralColours;
    if (!HeadOverlayBuildAndCreate(overlay, film)) {
      HeadOverlayReset(overlay);
      return FALSE;
    }
  }
  return TRUE;
}

void HeadOverlayRelease(CPdev* pdev, CSurface* film) {
  DevLockExpect(pdev->adapter);
  HeadOverlayRecord* overlay = AnyOverlayOf(pdev);
  if (!overlay) return;
  uint32_t at = 0;
  while (at < overlay->films.Size() && overlay->films[at].surface != film) ++at;
  if (at == overlay->films.Size()) return;
  // The members let go of the surface while it is still in the list. Only then are the record's
  // own references cleared.
  ForEachMember(overlay, [&](auto* member) { member->ReleaseSurface(film); });
  FrameTableForget(&pdev->shared->frameTable, film);
  if (overlay->current.surface == film) {
    overlay->current = {};
    overlay->picture = {};
    overlay->isRecorded = overlay->isUnchanged = FALSE;
    overlay->chainOnShow = 0;
  }
  overlay->films.RemoveAt(at);
  if (!overlay->films.Size()) HeadOverlayReset(overlay);
}

BOOL HeadOverlayCover(CPdev* pdev, CSurface* film, const RECTL& source, const RECTL& destination) {
  HeadOverlayRecord* overlay = &pdev->adapter->overlays->heads[pdev->headIndex];
  if (!overlay->pdev) {
    // Set before the film joins, because building the members depends on it: a client's film is
    // refused a plane.
    overlay->isClients = TRUE;
    if (!IsShownAsItLies(*film->format) || !HeadOverlayAcquireChain(pdev, film, TRUE)) {
      overlay->isClients = FALSE;
      return FALSE;
    }
  }
  // A client has one film alone, the first in the list. This also turns the call down when the
  // head is showing an application's films.
  if (overlay->films[0].surface != film) return FALSE;
  COverlayParams params;
  params.surface = film;
  params.source = source;
  params.destination = destination;
  params.shown = TRUE;
  params.SetKey(COverlayParams::SourceKey, {0, 0});
  overlay->isUnchanged = HeadOverlayUpdate(overlay, params);
  overlay->isRecorded = TRUE;
  overlay->current = params;
  if (overlay->isUnchanged) return TRUE;
  HeadOverlayRelease(pdev, film);
  return FALSE;
}

// Compares chains, not surfaces, so each surface of the chain on show passes. With chain 1 on
// show, a film of chain 2 is told TRUE; with nothing on show the answer is FALSE for all.
BOOL HeadOverlayIsTaken(const HeadOverlayRecord* overlay, const CSurface* film) {
  return overlay->chainOnShow && ChainOf(overlay, film) != overlay->chainOnShow;
}

CSurface* HeadOverlayCopyField(HeadOverlayRecord* overlay, CSurface* film, uint32_t field) {
  const BOOL isDone = DdCreateFieldSurface(overlay, film) && DdCopyVideoField(overlay->field, film, field);
  return isDone ? overlay->field : nullptr;
}

// ---- What is shown --------------------------------------------------------------------------------------------------

BOOL HeadOverlayUpdate(HeadOverlayRecord* overlay, const COverlayParams& params, uint32_t field) {
  // Too narrow units are dropped here, and the next step builds wider ones for this film. To hide,
  // `shown` is FALSE and the members get an empty picture; nothing is built for that. The caller
  // has to store `params` in `current`, as this doesn't.
  if (params.shown && IsTooWide(overlay, params.surface)) DeleteMembers(overlay);
  // After a change of the outputs there may have been no memory for them.
  BOOL isDone = overlay->HasMembers() || !params.shown || HeadOverlayBuildAndCreate(overlay, params.surface);
  FilmPicture picture = {};
  if (params.shown) isDone = isDone && PictureOf(overlay, params, params.surface, field, &picture);
  ForEachMember(overlay, [&](auto* member) { isDone = isDone && member->Update(params, picture); });
  if (!isDone) return FALSE;
  Showing(overlay, params.surface, picture, field);
  overlay->chainOnShow = params.shown ? ChainOf(overlay, params.surface) : 0;
  return TRUE;
}

BOOL HeadOverlayMove(HeadOverlayRecord* overlay, LONG x, LONG y) {
  // Without members the answer is FALSE, and the caller falls back on a full update, which can
  // build them. The recorded place changes only after every member has moved.
  BOOL isDone = overlay->HasMembers();
  ForEachMember(overlay, [&](auto* member) { isDone = isDone && member->MoveTo(x, y); });
  if (isDone) RectMoveTo(&overlay->current.destination, x, y);
  return isDone;
}

const COverlayParams* OverlayOnShow(const CPdev* pdev) {
  const HeadOverlayRecord* overlay = HeadOverlayOf(pdev);
  return overlay && overlay->isRecorded && overlay->current.shown ? &overlay->current : nullptr;
}

BOOL OverlayHolds(CPdev* pdev, const CSurface* film) {
  const HeadOverlayRecord* overlay = HeadOverlayOf(pdev);
  return overlay && IsHeld(overlay, film);
}

void HeadOverlayFilmChanged(CPdev* pdev, CSurface* film) {
  // If the film isn't on show the mark stays, and makes the next update reach the outputs although
  // its parameters are the same. ShowNext removes it on success.
  film->surfaceFlags |= kSurfaceNewFilm;
  HeadOverlayRecord* overlay = HeadOverlayOf(pdev);
  if (!overlay || !overlay->isRecorded || !overlay->current.shown || overlay->current.surface != film) return;
  if (ShowNext(overlay, film, overlay->fieldOnShow, TRUE)) MirrorOverlayDrawn(pdev, film);
}

OverlayFlip DdOverlayFlip(CPdev* pdev, const DdOverlayFlipRequest& request) {
  DevLockExpect(pdev->adapter);
  HeadOverlayRecord* overlay = HeadOverlayOf(pdev);
  if (!overlay) return OverlayFlip::Failed;
  if (HeadOverlayIsTaken(overlay, request.surface)) return OverlayFlip::Done;  // nobody sees it
  if (OverlayHolds(pdev, nullptr)) return OverlayFlip::Pending;
  if (!ShowNext(overlay, request.surface, request.field, FALSE)) return OverlayFlip::Failed;
  // Later moves, keys and rebuilds start from `current`, so it has to name the surface that is on
  // show now.
  if (overlay->isRecorded) overlay->current.surface = request.surface;
  MirrorOverlayFlip(pdev, request.surface);
  return OverlayFlip::Done;
}

void HeadOverlaySetKey(HeadOverlayRecord* overlay, uint32_t flag, const OverlayKey& key) {
  overlay->keyFlag = flag;
  overlay->key = key;
  if (!overlay->isRecorded || !overlay->current.shown) return;
  // Works on a copy, so that a refusal leaves `current` as it was. The new key is kept in the
  // record either way, for films shown later without one.
  COverlayParams params = overlay->current;
  params.SetKey(flag, key);
  overlay->isUnchanged = HeadOverlayUpdate(overlay, params, overlay->fieldOnShow);
  if (overlay->isUnchanged) overlay->current = params;
}

BOOL HeadOverlaySetColours(HeadOverlayRecord* overlay, const ColorAdjustBlock& colours) {
  overlay->colours = colours;
  BOOL isDone = TRUE;
  // &= doesn't stop at the first failure, unlike the && in the other loops: every member is given
  // the colours.
  ForEachMember(overlay, [&](auto* member) { isDone &= member->SetColorControls(colours); });
  if (!isDone) overlay->isUnchanged = FALSE;
  return isDone;
}

// ---- Whether there is one -------------------------------------------------------------------------------------------

BOOL DdOverlayAvailable(const CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  const HeadOverlayRecord& overlay = pdev->adapter->overlays->heads[pdev->headIndex];
  // A free head is open to any process. One that is taken is open only to the process that brought
  // its first film, and only if the setting allows several.
  const bool isOwners =
      !overlay.isClients && SettingValue(pdev, Setting::MultiOverlayPerProcess) && overlay.process == CurrentProcess();
  if (!HasOverlays(pdev) || (overlay.pdev && !isOwners)) return FALSE;
  return UnitsFor(pdev) || PlaneIsPossible(pdev);
}

// ---- Films in the desktop's picture ---------------------------------------------------------------------------------

static COverlayPlane* PlaneOf(const CPdev* pdev) {
  // Unlike AnyOverlayOf, this may be called while the board has no overlay records.
  const HeadOverlayRecord* overlay = pdev->adapter->overlays ? HeadOverlayOf(pdev) : nullptr;
  return overlay ? overlay->plane : nullptr;
}

CSurface* OverlayDesktopWithFilm(const CPdev* pdev) {
  const COverlayPlane* plane = PlaneOf(pdev);
  return plane && !pdev->transform.ShowsOther() ? plane->OnShow() : nullptr;
}

void OverlayUpdateAll(CPdev* pdev, BOOL onDisplay, const RECTL*) {
  if (COverlayPlane* plane = onDisplay ? PlaneOf(pdev) : nullptr) plane->DesktopChanged();
}

// The lock is free during each pause, as FollowViews gives it up on return. Once no looks are left
// it may no longer wait and so returns TRUE, which ends the loop: with 2 looks it is called at
// most three times.
void OverlaysFollowViews(CPdev* pdev) {
  uint32_t looksLeft = kLooksForFlips;
  while (!FollowViews(pdev, looksLeft != 0)) {
    --looksLeft;
    FlipControllerPause();
  }
}

// The mirror gets its tick whether or not there is a plane. The guards are taken only when a shown
// plane needs them.
void OverlayVsyncUpdate(CPdev* pdev) {
  VideoMirrorTick(pdev);
  COverlayPlane* plane = PlaneOf(pdev);
  if (!plane || !plane->IsShown()) return;
  const CHwAccessGuard access(pdev->adapter);
  const CFpuGuard fpu(&pdev->aggregate->fpuArea);
  plane->Tick();
}

// ---- Module ---------------------------------------------------------------------------------------------------------

BOOL OverlayModuleInit(CPdev* pdev) {
  // The records belong to the board: the first device makes them and later ones share them. If
  // there is no memory the pointer stays null, and the checks below lead to the cleanup.
  if (IsSolePdev(pdev)) pdev->adapter->overlays = new BoardOverlays;
  PresentersMark(pdev);
  if (pdev->adapter->overlays &&
      NotifyRegisterCallback(pdev->notifyList, kEventLayoutChanged, HeadOverlayOnModeChange, pdev) &&
      NotifyRegister(pdev->notifyList, ColorAdjustEvent(kColoursOfFilms), OnColoursChange, pdev) &&
      NotifyRegisterArgs(pdev->notifyList, kPartEvents, HeadOverlayOnViewport, pdev))
    return TRUE;
  OverlayModuleCleanup(pdev);
  return FALSE;
}

void OverlayModuleCleanup(CPdev* pdev) {
  // The callbacks go first, since they carry this device as their context and work on the records
  // that are reset below.
  NotifyUnregister(pdev->notifyList, kEventLayoutChanged, HeadOverlayOnModeChange, pdev);
  NotifyUnregister(pdev->notifyList, ColorAdjustEvent(kColoursOfFilms), OnColoursChange, pdev);
  NotifyUnregister(pdev->notifyList, kPartEvents, HeadOverlayOnViewport, pdev);
  BoardOverlays*& overlays = pdev->adapter->overlays;
  if (!overlays) return;
  // Films of other devices stay. The records themselves go only with the last device, after the
  // client's event, which they hold, has been dropped.
  for (HeadOverlayRecord& overlay : overlays->heads)
    if (overlay.pdev == pdev) HeadOverlayReset(&overlay);
  if (!IsSolePdev(pdev)) return;
  PresenterMapEvent(pdev, nullptr);
  delete overlays;
  overlays = nullptr;
}
