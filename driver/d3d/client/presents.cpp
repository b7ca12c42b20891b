// A program shows in its window what it has drawn.
#include "driver/chip/serials.h"
#include "driver/core/geometry.h"
#include "driver/core/profiles.h"
#include "driver/d3d/client/commands.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/windows.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/supersample.h"
#include "driver/ddvideo/surface_operations.h"
#include "driver/ddvideo/vertical_blank.h"
#include "driver/draw2d/clip_rects.h"
#include "driver/memory/heap.h"
#include "driver/state/stage_program.h"
#include "driver/surface/transfer.h"

namespace {

// Nothing lies further away, and sums of two such numbers don't wrap.
constexpr LONG kFar = 1 << 20;
// Moves the range from -kFar up to just below kFar onto 0 to 2 * kFar - 1. Anything outside ends
// up larger as an unsigned number: -1 gives 1048575, but -1048577 wraps round to 0xFFFFFFFF.
constexpr uint32_t FromFar(LONG at) { return static_cast<uint32_t>(at) + kFar; }
LONG Near(LONG at) { return at < -kFar ? -kFar : at > kFar ? kFar : at; }
[[gnu::always_inline]] inline RECTL AreaOf(const ClientBox& box) {
  // 2 * kFar is a power of two, so the four numbers ORed together stay below it just when each of
  // them does. One comparison thus tests all four edges. An edge of exactly kFar takes the slow
  // way, where Near leaves it as it is.
  if ((FromFar(box.left) | FromFar(box.top) | FromFar(box.right) | FromFar(box.bottom)) < 2 * kFar) [[likely]]
    return {box.left, box.top, box.right, box.bottom};
  return {Near(box.left), Near(box.top), Near(box.right), Near(box.bottom)};
}

// Shared surfaces show windows where they lie; a program's own begins with its window.
bool IsShared(const ClientResource* resource) { return resource->memory->special != kNotSpecial; }

}  // namespace

// `drawn` counts only on the way through Blit3d. The plain copy fills all of `destination`, so a
// caller whose rectangles have equal sizes must pass a destination that is already cut.
BOOL CopyBetweenSurfaces(CPdev* pdev, CSurface* to, CSurface* from, const RECTL& destination, const RECTL& source,
                         const RECTL* drawn) {
  XferRequest request;
  request.destination = to;
  request.source = from;
  BlitDescInit(&request, XferRequest::Copy);
  request.copy.source = source;
  request.copy.destination = destination;
  const bool isScaled = RectWidth(source) != RectWidth(destination) || RectHeight(source) != RectHeight(destination);
  const bool isConverted = to->format != from->format && (DdBltNeedsStretchPath(*to->format, *from->format) ||
                                                          DdBltNeedsConversion(*to->format, *from->format));
  if (isScaled || isConverted) {
    // Copied out by value, because the request is set up anew as another kind before
    // BltDescFromArgs reads the rectangles. Both surfaces are not set again.
    const SurfaceCopyRequest copy = request.copy;
    BlitDescInit(&request, XferRequest::Blit3d);
    BltDescFromArgs(&request.blit3d, &copy);
    if (drawn) request.blit3d.drawn = *drawn;
  }
  return DdBltDispatch(pdev, &request) != 0;
}

// `value` goes into the request as it comes; nothing here converts it to the format of the
// surface.
BOOL FillSurface(CPdev* pdev, CSurface* surface, const RECTL& rectangle, uint32_t value) {
  XferRequest request;
  request.destination = surface;
  BlitDescInit(&request, XferRequest::Fill);
  request.fill.rectangle = rectangle;
  request.fill.value = value;
  return DdBltDispatch(pdev, &request) != 0;
}

namespace {

// What a present does, cut by the rectangles of windows.
struct CCopyRectsOp {
  CPdev* pdev;
  // Held by reference, so the request must outlive this object.
  const ClientPresent& request;
  const ClientResource *to, *from, *second;  // the last two may be missing
  // Stays zero for several windows and with kPresentUncutBoxes; the offsets in CopyRectsExecute
  // then move nothing.
  POINTL origin;  // of the window, where boxes count from there
  // If FALSE, the rectangles are ignored and all that can be reached is drawn as one part.
  BOOL isCut;     // by the rectangles
  // The rectangles count their rows from this row of the surface, so it is taken off before
  // comparing and put back afterwards.
  LONG firstRow = 0;  // of those

  // `parts` is working space of the caller and is emptied first, so `rectangles` must not point
  // into it.
  void CopyRectsExecute(const RECTL* rectangles, uint32_t count, DevVector<RECTL>* parts) const;

 private:
  // `seen` is the counterpart of `place`.
  BOOL Draw(const RECTL& part, const RECTL& place, const RECTL& seen) const;
  // Away from the plain case, which is the frequent one.
  [[gnu::noinline]] void DrawParts(const DevVector<RECTL>& parts, const RECTL& source, const RECTL& destination) const;
  void DrawScaledParts(const DevVector<RECTL>& parts, const RECTL& source, const RECTL& destination) const;
  [[gnu::always_inline]] void Put(const DevVector<RECTL>& parts, const RECTL& source, const RECTL& destination,
                                  bool isPlain) const {
    // Added to a place in the destination, this gives its place in the source. If SurfaceCopyParts
    // doesn't take the parts, they are drawn one by one instead.
    const POINTL distance = {source.left - destination.left, source.top - destination.top};
    if (!isPlain || !SurfaceCopyParts(to->surface, from->surface, parts.begin(), parts.Size(), distance))
      DrawParts(parts, source, destination);
  }
  // The desktop has a pointer on it, or somebody follows what it shows.
  [[gnu::noinline]] void PutOnDesktop(const DevVector<RECTL>& parts, const RECTL& source, const RECTL& destination,
                                      bool isPlain) const;
};

// Two sources go before a plain copy, and with neither flag the part is filled. FALSE means that
// this part was left out; DrawParts and DrawScaledParts go on with the next one.
BOOL CCopyRectsOp::Draw(const RECTL& part, const RECTL& place, const RECTL& seen) const {
  if (request.flags & kPresentTwoSources) {
    // Sums of frames that a program keeps: what is done with the second, and how much of the first.
    enum : uint32_t { kFirstSum = 256, kSums = 5 };
    const bool isScaled = RectWidth(place) != RectWidth(seen) || RectHeight(place) != RectHeight(seen);
    const bool isKept = second && second->memory == to->memory;
    // A sum that isn't as large as the frame has other places than that: it is read where it is drawn on.
    // Parts of one memory may be of other sizes again, and have no common places.
    const bool isInPlace = isKept && RectEqual(WholeOf(second->surface), WholeOf(to->surface)) &&
                           RectNotEqual(WholeOf(second->surface), WholeOf(from->surface));
    // The engine can't read again where it has just drawn.
    const bool isAhead = !isScaled && (isInPlace || seen.top > place.top ||
                                       (seen.top == place.top && seen.left >= place.left));
    // A move within one memory is refused, and so is a kept sum that would be read after it was
    // drawn over. With equal sizes and no common place, seen.top 0 and place.top 10 is such a
    // case. A scaled kept sum is always refused.
    if ((from->memory == to->memory && RectNotEqual(place, seen)) || (isKept && !isAhead)) return FALSE;
    // Comes before the textures are set up and the drawing starts, since both use the surfaces
    // themselves.
    for (const ClientResource* each : {to, from, second})
      if (each && each->surface->shadowPair.current) SupersampleResolve(each->surface);
    CScaledStageProgram program;
    const uint32_t named = request.parameters[0];
    // The subtraction is unsigned, so one comparison checks both ends: 256 to 260 are taken, while
    // 255 wraps to a huge number and falls back to lastParameter. parameters[2] holds the bits of
    // a float, not an integer to convert.
    ScaledStageProgramSetup(&program, named - kFirstSum < kSums ? named : request.lastParameter,
                            __builtin_bit_cast(float, request.parameters[2]));
    const BlitSource first = {.surface = from->surface, .area = WholeOf(from->surface)};
    BlitSource other = first;
    other.surface = (second ? second : to)->surface;
    // The area keeps the size of the first source and moves with the drawing. With seen at 0, 0
    // and place at 100, 50, the pixel at 3, 4 is paired with 103, 54, where it is drawn. Scaled
    // cases were refused above, so a plain offset is enough.
    if (isInPlace) RectOffset(&other.area, place.left - seen.left, place.top - seen.top);
    else other.area = WholeOf(other.surface);
    CBlitTexSet textures;
    if (!BlitTexSetSources(&textures, &first, &other)) return FALSE;
    XferRequest show;
    show.destination = to->surface;
    show.source = from->surface;
    BlitDescInit(&show, XferRequest::Blit3d);
    Blt3dDesc& blit = show.blit3d;
    // The program and the textures are locals of this call, so the pointers to them are good only
    // until Draw returns.
    blit.flags = Blt3dDesc::OwnProgram | Blt3dDesc::OwnTextures;
    blit.source = seen;
    blit.destination = place;
    // Only this differs from part to part of a scaled frame. Source and destination stay whole, so
    // all pieces share one scale.
    blit.drawn = part;
    blit.program = &program;
    blit.textures = &textures;
    blit.textureWidth = from->surface->width;
    blit.textureHeight = from->surface->height;
    return DdBltDispatch(pdev, &show) != 0;
  }
  if (request.flags & kPresentPlain) return CopyBetweenSurfaces(pdev, to->surface, from->surface, place, seen, &part);
  return FillSurface(pdev, to->surface, part, request.parameters[1]);
}

// Handles fills and copies of equal size, where each part is its own destination and its source
// lies at a fixed distance.
void CCopyRectsOp::DrawParts(const DevVector<RECTL>& parts, const RECTL& source, const RECTL& destination) const {
  const bool isCopy = request.flags & (kPresentPlain | kPresentTwoSources);
  if (isCopy && (RectWidth(source) != RectWidth(destination) || RectHeight(source) != RectHeight(destination)))
    return DrawScaledParts(parts, source, destination);
  for (const RECTL& part : parts) {
    RECTL seen = part;
    if (isCopy) {
      RectOffset(&seen, source.left - destination.left, source.top - destination.top);
      const RECTL whole = WholeOf(from->surface);
      RECTL inside = seen;
      // A part is skipped unless its whole counterpart lies in the source; it isn't trimmed here.
      // CopyRectsExecute has already cut its parts to fit.
      if (!RectIntersectWith(&inside, whole) || RectNotEqual(inside, seen)) continue;
    }
    Draw(part, part, seen);
  }
}

// Pieces of an enlarged frame may begin inside of a pixel: each is cut out of the whole.
void CCopyRectsOp::DrawScaledParts(const DevVector<RECTL>& parts, const RECTL& source, const RECTL& destination) const {
  // The source is cut to its surface first, and the destination then shrinks in proportion, so the
  // scale is kept up to rounding. The width and height of `source` are divisors below and must not
  // be zero.
  RECTL seen = source, place;
  if (!RectIntersectWith(&seen, WholeOf(from->surface))) return;
  const auto counterpart = [](LONG at, LONG start, LONG end, LONG to, LONG toEnd) {
    // Multiplied in 64 bits before dividing, since two extents near 2^20 overflow 32 bits. With a
    // source from 0 to 640 and a destination from 100 to 1380, 160 becomes 100 + 160 * 1280 / 640
    // = 420.
    return static_cast<LONG>(to + (int64_t{at} - start) * (int64_t{toEnd} - to) / (int64_t{end} - start));
  };
  place.left = counterpart(seen.left, source.left, source.right, destination.left, destination.right);
  place.right = counterpart(seen.right, source.left, source.right, destination.left, destination.right);
  place.top = counterpart(seen.top, source.top, source.bottom, destination.top, destination.bottom);
  place.bottom = counterpart(seen.bottom, source.top, source.bottom, destination.top, destination.bottom);
  // Taken by value, because the intersection writes into it and the caller still needs the list.
  for (RECTL part : parts)
    if (RectIntersectWith(&part, place)) Draw(part, place, seen);
}

void CCopyRectsOp::PutOnDesktop(const DevVector<RECTL>& parts, const RECTL& source, const RECTL& destination,
                                bool isPlain) const {
  const DesktopPart target = OnDesktop(pdev, to, destination);
  // This object has to live through Put and the notices below, so it must stay a named local of
  // the whole function.
  const CPointerAway pointer(pdev, target.surface, from ? from->surface : nullptr, &target.area,
                             from ? &source : nullptr);
  Put(parts, source, destination, isPlain);
  // Comes after drawing. Each part is announced by itself, translated to its place on the desktop.
  if (to->memory->special == kSpecialFront)
    for (const RECTL& part : parts) DdDesktopChanged(pdev, OnDesktop(pdev, to, part).area);
}

// Turns the boxes into places on the surfaces, cuts the destination to what exists on both sides,
// then cuts it by the rectangles. Drawing starts only when the list of parts is complete, so a
// failed Append draws nothing at all.
void CCopyRectsOp::CopyRectsExecute(const RECTL* rectangles, uint32_t count, DevVector<RECTL>* parts) const {
  RECTL source = AreaOf(request.from), destination = AreaOf(request.to);
  if (from && IsShared(from)) RectOffset(&source, origin.x, origin.y);
  if (IsShared(to)) RectOffset(&destination, origin.x, origin.y);
  RECTL reach = destination;
  // The way from destination to source. With source.left 30 and destination.left 10, x is 20, and
  // of a source 640 wide only the destination columns -20 to 620 have a counterpart.
  const LONG x = source.left - destination.left, y = source.top - destination.top;
  const bool isFill = !(request.flags & (kPresentPlain | kPresentTwoSources));
  const bool isScaled =
      !isFill && (RectWidth(source) != RectWidth(destination) || RectHeight(source) != RectHeight(destination));
  if (!RectIntersectWith(&reach, WholeOf(to->surface))) return;
  // What has a counterpart.
  if (!isFill && !isScaled &&
      !RectIntersectWith(&reach, {-x, -y, static_cast<LONG>(from->surface->width) - x,
                                  static_cast<LONG>(from->surface->height) - y}))
    return;
  parts->RemoveAll();
  if (!isCut) {
    if (!parts->Append(reach)) return;
  } else {
    // With firstRow 1080, a reach from row 1200 to 1300 becomes 120 to 220. A part found at 120 to
    // 200 is then stored as 1200 to 1280.
    if (firstRow) [[unlikely]] RectOffset(&reach, 0, -firstRow);
    for (uint32_t i = 0; i < count; ++i) {
      RECTL part = rectangles[i];
      if (!RectIntersectWith(&part, reach)) continue;
      if (firstRow) [[unlikely]] RectOffset(&part, 0, firstRow);
      if (!parts->Append(part)) return;
    }
  }
  if (!parts->Size()) return;
  // Compares memory rather than resources, since different resources may lie on the same one.
  const auto isTarget = [this](const ClientResource* read) { return read && read->memory == to->memory; };
  // When reading from what is drawn on, one part could overwrite the source of another that comes
  // later. The offset given is the move from source to destination, hence the minus signs.
  if (parts->Size() > 1 && (isTarget(from) || isTarget(second))) [[unlikely]] OrderForMove(parts, {-x, -y});

  // The flag is tested first, so a fill never gets as far as reading `from`. Scaling, differing
  // formats, an active transform or a shadow pair all need the longer way through Draw.
  const bool isPlain = request.flags & kPresentPlain && !(request.flags & kPresentTwoSources) && !isScaled &&
                       to->surface->format == from->surface->format && !pdev->transform.active &&
                       !to->surface->shadowPair.current && !from->surface->shadowPair.current;
  if (pdev->context2d.flags & kPointerDrawn || DdHasFollowers(pdev)) [[unlikely]]
    return PutOnDesktop(*parts, source, destination, isPlain);
  Put(*parts, source, destination, isPlain);
}

// ---- Several windows ------------------------------------------------------------------------------------------------

bool Overlap(const RECTL& a, const RECTL& b) {
  // Right and bottom edges don't belong to a rectangle: one that ends at column 100 and one that
  // begins there don't overlap, and stay separate.
  return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

// Nothing is copied twice.
void Join(DevVector<RECTL>* parts) {
  DevVector<RECTL>& r = *parts;
  // The first pass drops rectangles that lie wholly inside another. After a removal j stays put,
  // because another rectangle has moved to that index.
  for (uint32_t i = 0; i < r.Size(); ++i) {
    for (uint32_t j = i + 1; j < r.Size();) {
      if (RectContains(r[i], r[j])) {
        r.RemoveAt(j);
        continue;
      }
      if (RectContains(r[j], r[i])) {
        r[i] = r[j];
        r.RemoveAt(j);
        // r[i] has grown, so rectangles already compared with the smaller one may now lie inside
        // it and are looked at again.
        j = i + 1;
        continue;
      }
      ++j;
    }
  }
  for (uint32_t i = 0; i < r.Size(); ++i) {
    for (uint32_t j = i + 1; j < r.Size(); ++j) {
      if (!Overlap(r[i], r[j])) continue;
      r[j] = {r[i].left < r[j].left ? r[i].left : r[j].left, r[i].top < r[j].top ? r[i].top : r[j].top,
              r[i].right > r[j].right ? r[i].right : r[j].right, r[i].bottom > r[j].bottom ? r[i].bottom : r[j].bottom};
      // The later rectangle has taken over the area, so this one goes and its index is visited
      // again. At index 0 the unsigned i wraps round, and the loop's increment brings it back to
      // 0.
      r.RemoveAt(i--);
      break;
    }
  }
}

// What is seen of all windows that the program names. FALSE: its list can't be read.
BOOL CopyRectsCollect(const ClientCall& call, const ClientPresent& request, const ClientResource* target,
                      DevVector<RECTL>* parts) {
  constexpr uint32_t kMostWindows = 1024, kMostParts = 1024;
  // With several windows this field holds their number, not a window.
  const uint32_t count = request.window;
  // Checked before the multiplication, so the list takes at most 4096 bytes.
  if (count > kMostWindows) return FALSE;
  auto* windows = reinterpret_cast<uint32_t*>(call.pdev->adapter->clients->packets.Get(count * 4));
  if (!windows || (count && !KernelCopyFromUser(windows, reinterpret_cast<const void*>(request.windows), count * 4)))
    return FALSE;
  parts->RemoveAll();
  for (uint32_t i = 0; i < count; ++i) {
    WindowClip clip;
    // A window without a clip is passed over, and the others are still shown.
    if (!WindowClipFor(call.pdev, windows[i], target, &clip)) continue;
    // Once kMostParts is reached, further rectangles are left out and the answer is still TRUE.
    for (uint32_t k = 0; k < clip.count && parts->Size() < kMostParts; ++k)
      if (!parts->Append(clip.Part(k))) return FALSE;
  }
  return TRUE;
}

}  // namespace

// Answers other than kClientDone come from the checks on resources. After those, a window without
// a clip, an unreadable list or a part that isn't drawn all end in kClientDone too.
uint32_t ClientEscPresent(const ClientCall& call, const ClientPresent& request, ClientReply*) {
  const auto& resources = call.client->resources;
  if (!request.source && !request.destination) return kClientPresentsNothing;
  const ClientResource* source = ClientFind(resources, request.source);
  // A source may be missing only if none was named and the destination is read instead. A named
  // but unknown source is an error even then.
  if (!source && (request.source || !(request.flags & kPresentFromDestination))) return kClientNoSource;
  if (source && !source->IsTarget()) return kClientSourceIsNoTarget;
  const ClientResource* second = request.flags & kPresentTwoSources ? ClientFind(resources, request.second) : nullptr;
  if (request.flags & kPresentTwoSources && !second) return kClientNoSecondSource;
  if (second && !second->IsTarget()) return kClientSecondSourceIsNoTarget;
  const HeadClients* head = HeadClientsOf(call.pdev);
  // Without a named destination there is a source here: naming neither was turned away at the
  // start, and a named one has been found.
  const ClientResource* destination =
      request.destination ? ClientFind(resources, request.destination) : ClientPairedResource(head, source);
  if (!destination) return request.destination ? kClientNoDestination : kClientNoPair;
  if (!destination->IsTarget()) return kClientDestinationIsNoTarget;
  // A missing source got past its check only with kPresentFromDestination, so `from` is set in
  // either case.
  const ClientResource* from = request.flags & kPresentFromDestination ? destination : source;
  // Comes after the checks, so a request that draws nothing still learns of wrong resources.
  if (!(request.flags & (kPresentPlain | kPresentFromDestination | kPresentTwoSources))) return kClientDone;

  BoardClients* board = call.pdev->adapter->clients;
  CCopyRectsOp frame = {
      call.pdev, request, destination, from, second, {}, IsShared(destination) || request.flags & kPresentUncutBoxes};
  if (request.flags & kPresentManyWindows) {
    if (!CopyRectsCollect(call, request, destination, &board->windowParts)) return kClientDone;
    Join(&board->windowParts);
    // Two lists are needed: the joined windows are read while the cut parts are written.
    frame.CopyRectsExecute(board->windowParts.begin(), board->windowParts.Size(), &board->parts);
    return kClientDone;
  }
  WindowClip clip;
  if (!WindowClipFor(call.pdev, request.window, destination, &clip)) return kClientDone;
  if (request.flags & kPresentWindowChanged)
    WindowRegistryOf(call.pdev)->WindowRecordLookup(request.window)->hasChanged = FALSE;
  frame.firstRow = clip.firstRow;
  if (!(request.flags & kPresentUncutBoxes)) frame.origin = {clip.bounds.left, clip.bounds.top};
  frame.CopyRectsExecute(clip.rectangles, clip.count, &board->parts);
  return kClientDone;
}

// Keeps a program that shows frames from running far ahead. It asks again until the answer is 0.
uint32_t ClientEscSwap(const ClientCall& call, const ClientSwap& request, ClientSwapReply* reply) {
  CPdev* pdev = call.pdev;
  const ClientResource* resource = ClientFind(call.client->resources, request.resource);
  if (!resource) return kClientNoSource;
  CSurface* surface = resource->surface;
  if (!surface) return kClientSwapNoSurface;
  if (!resource->IsTarget()) return kClientSourceIsNoTarget;
  if (!surface->block) return kClientSwapNoMemory;

  // Mode 2 skips the wait for drawing and mode 3 waits only if the request asks for it. In every
  // other mode the drawing must be finished.
  enum FlipMode : uint32_t { kNeverWaits = 2, kWaitsOnRequest = 3 };
  const AppProfileAccessor* profiles = pdev->adapter->profileAccessor;
  const uint32_t process = request.process ? request.process : call.client->process;
  const uint32_t mode = AppProfileFlipOnVBlank(profiles, process);
  if (mode != kNeverWaits && (mode != kWaitsOnRequest || request.waits)) {
    // Either the surface itself must be idle, or the last drawing of the named context must be
    // done. The context is looked up only in the second case, so an unknown one goes unnoticed
    // otherwise.
    if (AppProfileIndependentBackBuffers(profiles, process)) {
      if (GpuResourceBusy(surface)) return kClientSwapBusy;
    } else {
      const CClientContext* context = ClientFind(call.client->contexts, request.context);
      if (!context) return kClientUnknownContext;
      if (!FencePassed(pdev->shared, context->lastDraw)) return kClientSwapBusy;
    }
  }
  CWindowRecord* window = WindowRegistryOf(pdev)->WindowRecordLookup(request.window);
  if (!window) return kClientSwapNoWindow;
  PresentationRing& ring = window->presentations;
  // Remembers the wait for the blank across calls. A program turned away as too early asks again
  // for the same frame, and without this it would go through DdVblankFlipBusy a second time.
  if (!ring.isBlankPassed) {
    if (DdVblankFlipBusy(pdev, &ring.blank, request.waits != 0, FALSE, mode)) return kClientSwapPending;
    ring.isBlankPassed = 1;
  }
  // The slot after the newest is the oldest one, and from kMost - 1 it goes on at 0. Its fence
  // must have passed before it is reused, which limits how many frames can be outstanding.
  const uint32_t next = (ring.newest + 1) % PresentationRing::kMost;
  if (!FencePassed(pdev->shared, ring.uses[next])) return kClientSwapTooEarly;
  CClientMirrorStream& mirror = call.client->mirror;
  // Stands behind every answer that makes the program ask again, so a frame is handed to the
  // mirror once and not at each attempt.
  if (mirror.presenter && mirror.window == request.window) {
    RECTL shown = window->drawable;
    if (!IsShared(resource)) RectMoveTo(&shown, 0, 0);
    ClientMirrorStreamUpdate(&mirror, surface, shown);
  }
  uint32_t use = kLastUse;
  GpuResourceFencePending(surface, &use);
  // Stored only now that the frame is accepted; a call turned away earlier leaves the slots and
  // `newest` as they were.
  ring.uses[next] = use;
  ring.newest = next;
  // The next frame has to wait for a blank of its own.
  ring.isBlankPassed = 0;
  reply->blanks = ring.blank;
  const HeadClients* head = HeadClientsOf(pdev);
  reply->hasPair = head->pairs[kPairOfDesktop].isActive || head->pairs[kPairOfFilms].isActive;
  return kClientDone;
}
