/*
 * Draws films with the 3D engine and shows them through a flip controller. A CPresenterStream
 * claims a record in memory shared with the miniport, makes its buffers and then, for each
 * picture, waits for the last flip, draws through its CFilmPainter and requests the next flip. In
 * active modes the drawing is also recorded in record->lists for the miniport to repeat. Buffers
 * have to exist before a picture is presented, and the mode has to be off before they are deleted.
 * CFilmPainter keeps no tie to a stream and can draw into other surfaces too.
 */
#include "driver/ddvideo/overlay/presenter.h"

#include "driver/chip/write_list.h"
#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/ddvideo/overlay/frame_table.h"
#include "driver/memory/heap.h"
#include "driver/state/engine_state.h"

// While the miniport draws films, 2D drawing has to keep it away, and finds the engine in another state.
void PresentersMark(CPdev* pdev) {
  // One active record is enough to mark the device, whichever stream owns it.
  BOOL isActive = FALSE;
  for (const PresenterRecord& record : pdev->shared->presenterRecords)
    isActive = isActive || (record.inUse && IsPresenterActive(record.mode));
  for (uint32_t* flags : {&pdev->context2d.flags, &pdev->context2d.operationFlags})
    *flags = isActive ? *flags | kReturnFromOthers : *flags & ~kReturnFromOthers;
  pdev->context2d.useAccessGuard = isActive;
}

CPresenterStream::CPresenterStream(CPdev* pdev, CFlipController* flips, uint32_t kind) : pdev(pdev), flips(flips) {
  DevLockExpect(pdev->adapter);
  for (PresenterRecord& free : pdev->shared->presenterRecords) {
    if (free.inUse) continue;
    // Clears what the former owner left. If no record is free, `record` stays null and
    // PresenterCreateBuffers refuses.
    free = {};
    free.inUse = 1;
    free.kind = kind;
    free.flipTarget = flips->FlipRequestTarget();
    record = &free;
    return;
  }
}

CPresenterStream::~CPresenterStream() {
  // Stopping still writes to the record, so it is released only afterwards, when another stream
  // may claim it.
  PresenterStop();
  if (record) record->inUse = 0;
}

BOOL CPresenterStream::PresenterCreateBuffers(const CFormatDesc* format, uint32_t width, uint32_t height,
                                              uint32_t count) {
  if (!record || !format || count < 2 || count > kPresenterBuffers || HasBuffers()) return FALSE;
  CSurfaceRequest request;
  request.format = format;
  request.flags = kSurfaceLocal;
  request.column = kColumnOverlay;
  request.width = width;
  request.height = height;
  for (uint32_t i = 0; i < count; ++i) {
    buffers[i] = SurfaceCreate(pdev, &request);
    if (!buffers[i] || flips->FlipSurfaceAddress(buffers[i]) == kAnyAddress) {
      // Also deletes the buffers made before this one, so that a later call can start from
      // nothing.
      PresenterStop();
      return FALSE;
    }
    record->buffers[i] = buffers[i]->placementWord;
  }
  record->bufferCount = count;
  FlipControllerReset(flips, buffers[0], kFlipDesktop);
  return TRUE;
}

BOOL CPresenterStream::PresenterSetMode(uint32_t mode, uint32_t parameter, uint32_t parameter2) {
  DevLockExpect(pdev->adapter);
  if (!record || mode >= kPresenterModes) return FALSE;
  // The same mode counts as done, and the parameters in the record stay as they were.
  if (mode == record->mode) return TRUE;
  const uint32_t before[] = {record->mode, record->parameter, record->parameter2};
  const BOOL isActive = IsPresenterActive(mode), wasActive = IsPresenterActive(before[0]);
  // The lists have to be ready before the miniport hears of a mode in which it uses them.
  if (isActive && !wasActive) RegListSetInit(&record->lists);
  record->mode = mode;
  record->parameter = parameter;
  record->parameter2 = parameter2;
  record->field = record->hasFailed = 0;
  // The miniport gets the record's place in the shared array, not its address.
  const uint32_t index = record - pdev->shared->presenterRecords;
  uint32_t reply = 0;
  // A refused request puts the old mode back, except for kPresenterOff: that one stands, so
  // PresenterStop can go on to delete the buffers.
  if (!MiniportRequest(pdev->miniport, kRequestPresenterMode, &index, &reply) && mode != kPresenterOff) {
    record->mode = before[0];
    record->parameter = before[1];
    record->parameter2 = before[2];
    return FALSE;
  }
  if (mode == kPresenterLooksUp) FrameTableReset(&pdev->shared->frameTable);
  // A change between two active modes, or between two inactive ones, alters neither the lists nor
  // the marks of the devices.
  if (isActive == wasActive) return TRUE;
  if (wasActive) {
    // The miniport has been told to stop by now, so the lists can go. Its writes have left the
    // engine in a state that the driver doesn't know, so the remembered 2D state is dropped.
    RegListResetAll(&record->lists, pdev);
    RegListReleaseAll(&record->lists, pdev);
    Invalidate2dStateAll(pdev->adapter->engine2dState);
  }
  ForEachDevice(pdev->adapter, PresentersMark);
  return TRUE;
}

// Nobody shows them any more.
void CPresenterStream::PresenterStop() {
  lastFilm = filmBefore = nullptr;
  if (!record) return;
  // Comes before the deletions, since the miniport draws into these buffers while the mode is
  // active.
  PresenterSetMode(kPresenterOff);
  record->bufferCount = record->current = 0;
  // Goes through all the slots, as creation may have failed after some of them. Empty ones do no
  // harm, so stopping twice is possible.
  for (uint32_t i = 0; i < kPresenterBuffers; ++i) {
    record->buffers[i] = 0;
    delete buffers[i];
    buffers[i] = nullptr;
  }
}

// FALSE when they change nothing.
static BOOL ControlsOf(const ColorAdjustBlock& colours, ProcAmp* controls) {
  const int32_t saturation = colours.enable == 1 ? colours.saturation : 0;
  // The controls are scaled to what the program takes: a brightness of 750 gives about 0, a
  // contrast of 10000 gives 1, and a hue of 90 degrees gives 1.5708 radians. They are filled in
  // even when they change nothing.
  const ColorAdjustBlock& neutral = kNeutralColours;
  *controls = {.enabled = TRUE,
               .brightness = static_cast<float>(colours.brightness) * 0.00008333333f - 0.0625f,
               .contrast = static_cast<float>(colours.contrast) * 0.0001f,
               .saturation = static_cast<float>(saturation) * 0.000099f,
               .hue = static_cast<float>(colours.hue) * 0.017453292f};
  // Compares the whole numbers, so rounding in the conversion can't make neutral colours look
  // changed.
  return colours.brightness != neutral.brightness || colours.contrast != neutral.contrast ||
         colours.hue != neutral.hue || saturation != neutral.saturation;
}

void CFilmPainter::SetColours(const ColorAdjustBlock& colours, BOOL evenWhenNeutral) {
  // ControlsOf has to stand first: behind a true evenWhenNeutral it would be skipped, and colours_
  // would keep its old values.
  hasColours_ = ControlsOf(colours, &colours_) || evenWhenNeutral;
  // Makes the next Draw build the program again with the new controls.
  programFormat_ = nullptr;
}

// Above the first row of a plane lies another one, which filters would mix in. Blits mind that where films become
// higher.
static bool MayFilter(const PresenterFrame& frame) {
  const uint32_t format = frame.film->format->id;
  // Fields and films of other formats may be filtered. A whole YV12 or NV12 film is filtered only
  // upright and when it grows in height: 480 rows into 720 are, 1080 into 720 are not.
  if (frame.field || (format != Format::YV12 && format != Format::NV12)) return true;
  return !frame.rotation && !(frame.flips & 2) && RectHeight(frame.window) > RectHeight(frame.source);
}

BOOL DdCopyVideoField(CSurface* field, CSurface* film, uint32_t parity, RegWriteListSet* lists) {
  constexpr uint32_t kWholeRows = 2;
  const auto width = static_cast<LONG>(film->width), lines = static_cast<LONG>(film->height);
  const auto first = static_cast<LONG>(parity);
  const LONG odd = lines & 1;
  Blt3dDesc blit;
  blit.flags = kWholeRows << Blt3dDesc::kFieldModeShift;
  // Nobody captures planes, so that lists needn't know of their colours.
  blit.flags |= lists ? Blt3dDesc::RecordList : Blt3dDesc::FieldColours;
  blit.lists = lists;
  blit.listParameter = kListCopiesField + parity;
  // Both parities span an even number of lines, two for each row of the field. With 480 lines the
  // upper field takes 0 to 480 and the lower one 1 to 481; with 481 lines they take 0 to 480 and 1
  // to 481.
  blit.source = {0, first, width, parity ? lines + 1 - odd : lines - odd};
  blit.drawn = blit.destination = {0, 0, width, lines / 2};
  if (!SurfaceBlt3d(field, film, &blit)) return FALSE;
  if (!odd) return TRUE;
  // The last line of an odd height has no partner. The other field repeats its own last one.
  const LONG last = lines - 1 - first;
  blit.flags = Blt3dDesc::FieldColours;
  blit.source = {0, last, width, last + 1};
  blit.drawn = blit.destination = {0, lines / 2, width, lines / 2 + 1};
  return SurfaceBlt3d(field, film, &blit);
}

BOOL CFilmPainter::Draw(CSurface* buffer, const PresenterFrame& frame, uint32_t flags, uint32_t colourKey,
                        const FilmRecord& record) {
  Blt3dDesc blit;
  blit.flags = flags;
  if (record.lists) blit.flags |= Blt3dDesc::RecordList;
  blit.lists = record.lists;
  blit.listParameter = record.kind;
  blit.colourKey = colourKey;
  CSurface* from = frame.field ? frame.field : frame.film;
  blit.source = frame.source;
  if (frame.field) {
    // The source is given in lines of the film, and a field has half of them. The top is rounded
    // down and the bottom up, so that no line is lost: 11 to 20 becomes 5 to 10.
    blit.source.top /= 2;
    blit.source.bottom = (blit.source.bottom + 1) / 2;
  }
  // The destination is the whole window and `drawn` limits what is written, so clipping doesn't
  // change the scale.
  blit.destination = frame.window;
  blit.drawn = frame.drawn;
  blit.flips = frame.flips;
  blit.rotation = frame.rotation;
  blit.filterMode = frame.isFiltered && MayFilter(frame);
  if (frame.isLowerField) blit.flags |= Blt3dDesc::FieldSource;
  if (hasColours_) {
    // The program is kept while films have the same format. After a failure programFormat_ stays
    // as it was, so the next drawing tries again.
    if (programFormat_ != from->format) {
      if (!ColorConvertSetFormats(&program_, from, buffer, &colours_)) return FALSE;
      programFormat_ = from->format;
    }
    blit.flags |= Blt3dDesc::OwnProgram;
    blit.program = &program_;
  }
  return SurfaceBlt3d(buffer, from, &blit);
}

BOOL CPresenterStream::PresenterPresentFrame(CSurface* buffer, const PresenterFrame& frame) {
  if (!IsPresenterActive(record->mode)) return painter.Draw(buffer, frame, Blt3dDesc::NoFence);
  RegWriteListSet* lists = &record->lists;
  // The lists should hold the last drawing only, so they are emptied before each recording.
  RegListResetAll(lists, pdev);
  if (record->mode == kPresenterRunsLists4 || !frame.isField)
    return painter.Draw(buffer, frame, Blt3dDesc::NoFence, 0, {lists, kListDrawsFilm});
  // The miniport needs lists for both fields. The one that is to be seen now comes last.
  for (const uint32_t parity : {uint32_t{!frame.isLowerField}, uint32_t{frame.isLowerField != 0}}) {
    // Both passes draw into the same buffer, so the second one covers the first. For a lower field
    // the parities run 0, then 1. Each is recorded under a kind of its own.
    PresenterFrame field = frame;
    field.isLowerField = parity;
    if (field.field && !DdCopyVideoField(field.field, field.film, parity, lists)) return FALSE;
    const uint32_t kind = (field.field ? kListDrawsField : kListDrawsFilm) + parity;
    if (!painter.Draw(buffer, field, Blt3dDesc::NoFence, 0, {lists, kind})) return FALSE;
  }
  return TRUE;
}

BOOL CPresenterStream::PresenterStreamPresent(const PresenterFrame& wanted, BOOL atOnce) {
  DevLockExpect(pdev->adapter);
  // A copy, because DrawWholeFilm gets the address of the film and the caller's frame is constant.
  PresenterFrame frame = wanted;
  if (!HasBuffers()) return FALSE;
  // The buffer that comes next may still be on show.
  while (FlipControllerIsPending(flips, nullptr, kFlipDesktop)) KernelPause("flip of a film");
  // The record is shared with the miniport, which takes turns with the buffers too. The remainder
  // keeps the index within those that exist.
  const uint32_t current = Fresh(record->current) % record->bufferCount;
  CSurface* buffer = buffers[current];
  const BOOL isDrawn = DrawWholeFilm(pdev, &frame.film, [&] { return PresenterPresentFrame(buffer, frame); });
  if (record->mode == kPresenterRunsLists4) record->hasFailed = !isDrawn;
  if (!isDrawn) return FALSE;
  ScreenFlip flip = {buffer};
  if (atOnce) flip.flags |= ScreenFlip::Immediate;
  // If the flip is refused, `current` stays, and the next picture is drawn into the same buffer.
  if (!FlipControllerRequest(flips, flip)) return FALSE;
  // The flip has brought a fence, which is as good as one of the drawing's own.
  const uint32_t serial = pdev->shared->fenceSerial;
  const auto passes = [serial](CSurface* surface) {
    // Only surfaces marked as used without a fence get the serial; any other keeps its own.
    if (surface && surface->block && surface->block->lastUse == kUnfencedUse) surface->block->lastUse = serial;
  };
  CSurface* from = frame.field ? frame.field : frame.film;
  passes(buffer);
  passes(from);
  passes(from->planar.chroma);
  // Three buffers are taken in the order 0, 1, 2, 0.
  record->current = current + 1 == record->bufferCount ? 0 : current + 1;
  record->field = frame.isLowerField;
  if (record->mode == kPresenterLooksUp) {
    FrameTable* table = &pdev->shared->frameTable;
    // A film that the table doesn't know is put into its slot 0.
    if (!FrameTableSelect(table, frame.film)) SurfaceSlotSet(table, 0, frame.film, 0);
  }
  filmBefore = lastFilm;
  lastFilm = frame.film;
  return TRUE;
}

BOOL CPresenterStream::Holds(const CSurface* film) const {
  // What changes by itself is written while it is on show, and its flips never end.
  if (record->mode == kPresenterRunsLists4) return FALSE;
  if (film && film != lastFilm && film != filmBefore) return FALSE;
  return HasBuffers() && FlipControllerIsPending(flips, nullptr, kFlipDesktop);
}

void CPresenterStream::Forget(const CSurface* film) {
  // A film presented twice in a row stands in both places, so both are tested. A stale pointer
  // could later match a new surface at the same address.
  if (lastFilm == film) lastFilm = nullptr;
  if (filmBefore == film) filmBefore = nullptr;
}
