/*
 * Decodes video pictures from macroblock records and residuals, using the 2D engine for transfers
 * and the 3D engine's passes for prediction and blending. DxvaDecodeFrame checks the input, finds
 * out whether the records continue the last picture, and gathers what they need as a set of bits.
 * The intra or the predicted path then fills the work surfaces, and Finish brings the result to
 * the picture. A picture may arrive in several portions, so the fields current, fields and
 * prepared remember between calls what the work surfaces already hold.
 */
#include "driver/ddvideo/decoder/decoder.h"

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/core/settings.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/surface/dma_transfer.h"

// ---- Birth and end --------------------------------------------------------------------------------------------------

BOOL CDxvaDecoder::Create() {
  constexpr uint32_t kMostRows = 640;
  DevLockExpect(pdev->adapter);
  if (!width || width > kTextureReach || !height || height > kMostRows) return FALSE;
  const CFormatRegistry* formats = pdev->adapter->formats;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.column = kColumnPlain;
  request.format = FindFormatById(formats, Format::L8);
  for (uint32_t i = 0; i < kPalette; ++i) {
    // The mask needs just one column, as it differs only from line to line, and it covers the
    // frame's area without the fields below it.
    request.width = i == kFieldMask ? 1 : geometry.width;
    request.height = static_cast<uint32_t>(i == kFieldMask ? geometry.FrameEnd() : geometry.End());
    if (!(work[i] = SurfaceCreate(pdev, &request))) return FALSE;
  }
  request.flags |= kSurfaceLinearBuffer;
  request.column = kColumnTexture;
  request.format = FindFormatById(formats, Format::A8R8G8B8);
  request.width = 256;
  request.height = 1;
  for (uint32_t i : {kPalette, kOtherPalette})
    if (!(work[i] = SurfaceCreate(pdev, &request))) return FALSE;

  uint8_t* line = SurfaceLock(work[kFieldMask], kLockWrite, nullptr);
  const uint32_t pitch = SurfaceGetPitch(work[kFieldMask]);
  // Odd lines get 255 and even ones 0, which tells the two fields apart. If the lock fails, the
  // loop doesn't run and hasMask makes Create fail.
  for (LONG y = 0; line && y < geometry.FrameEnd(); ++y, line += pitch) *line = y & 1 ? 255 : 0;
  const BOOL hasMask = line != nullptr;
  SurfaceUnlock(work[kFieldMask]);

  // Some lie ready for the next picture: their fields are empty.
  for (CSurface* surface : {work[kPrediction], work[kResidual], work[kOverflow]})
    DxvaSurfaceClear(surface, {0, geometry.FrameEnd(), static_cast<LONG>(geometry.width), geometry.End()}, 0);

  // The last record may be a short one.
  records = static_cast<uint8_t*>(DevAlloc(kMostRecordBytes + sizeof(DXVA_MBctrl_P_HostResidDiff_1)));
  TexStageBlockInit(&stages);
  shadow = pdev->aggregate->registers[1];
  showsIndicator = SettingValue(pdev, Setting::DxVaSupportIndicator) == 1;
  return hasMask && records && EventHubSubscribe2(&pdev->aggregate->events, this);
}

CDxvaDecoder::~CDxvaDecoder() {
  for (CSurface* surface : work) delete surface;
  DevFree(records);
}

// Drops each pointer to the surface, as it may not be used afterwards. With current gone, the next
// call of DxvaDecodeFrame starts the picture anew.
uint32_t CDxvaDecoder::Notify(CPdev*, const void*, CSurface* surface) {
  for (CSurface*& picture : pictures)
    if (picture == surface) picture = nullptr;
  if (graphic == surface) graphic = nullptr;
  if (current == surface) current = nullptr;
  return 1;
}

// An index out of range, such as 0xFFFF, means slot 0. The result is null unless both the picture
// and its chroma surface have memory, so callers need only one test.
CSurface* CDxvaDecoder::Picture(uint32_t index) const {
  CSurface* picture = pictures[index < kPictures ? index : 0];
  return picture && picture->block && picture->planar.chroma->block ? picture : nullptr;
}

// ---- Pictures -------------------------------------------------------------------------------------------------------

namespace {

using Decoder = CDxvaDecoder;

bool IsField(const CDxvaDecoder* decoder) { return decoder->fields != Decoder::kBothFields; }

// Collects over all records which copies and passes are needed. A field picture always counts as
// field motion. In intra pictures only the field residuals matter, so the loop stops early for
// each record there.
uint32_t DxvaClassifyMbs(const CDxvaDecoder* decoder) {
  uint32_t needs = IsField(decoder) ? +Decoder::FieldMotion : 0;
  const bool isIntra = decoder->parameters.bPicIntra;
  DxvaForEachMacroblock(decoder, [&](const auto& record, LONG, LONG, uint32_t) {
    const uint32_t type = record.wMBtype;
    if (type & kMacroblockFieldResidual) needs |= Decoder::FieldResiduals;
    if (isIntra) return;
    if (record.wPC_Overflow) needs |= Decoder::Overflow;
    if (type & kMacroblockIntra) return;
    if (type & kMacroblockFieldMotion) needs |= Decoder::FieldMotion;
    // A macroblock without the backward flag counts as forward, even if the forward flag is
    // missing too. The "Alone" bits and Both choose the motion passes, while Forward and Backward
    // choose the references to copy.
    if (!(type & kMacroblockBackward)) needs |= Decoder::Forward | Decoder::ForwardAlone;
    else if (!(type & kMacroblockForward)) needs |= Decoder::Backward | Decoder::BackwardAlone;
    else needs |= Decoder::Forward | Decoder::Backward | Decoder::Both;
  });
  return needs;
}

RECTL FrameOf(const CDxvaDecoder* decoder) {
  return {0, 0, static_cast<LONG>(decoder->geometry.width), decoder->geometry.FrameEnd()};
}

// With the setting "DxVaSupportIndicator", a square on the desktop changes with each picture that the board decodes.
void DxvaStampIndicator(CDxvaDecoder* decoder) {
  if (!decoder->showsIndicator) return;
  const uint32_t value = decoder->indicator++;
  if (CSurface* primary = decoder->pdev->aggregate->primarySurface) DxvaSurfaceClear(primary, {0, 0, 16, 16}, value);
}

// A field picture still needs the lines of the other field, which are taken from the picture
// itself. The new field has to be moved away first, because the copy overwrites the frame's area;
// then the old field is split off and both are woven into the cleared frame. For the bottom field,
// fields is 2: 2 / 2 = 1 names its area, and kBothFields - 2 names the other field.
void Finish(CDxvaDecoder* decoder, CSurface* picture, CSurface* output) {
  if (IsField(decoder)) {
    // The picture has the lines between these.
    DxvaMoveToField(decoder, output, decoder->fields / 2);
    DxvaCopyReference(decoder, output, picture);
    DxvaSplitFields(decoder, output, Decoder::kBothFields - decoder->fields);
    DxvaSurfaceClear(output, FrameOf(decoder), 0);
    DxvaMergeFields(decoder, output, TRUE);
  }
  DxvaCopyToPicture(decoder, picture, output);
}

void DxvaDecodeIntra(CDxvaDecoder* decoder, CSurface* picture, uint32_t needs, bool isNew) {
  CSurface *residual = decoder->work[Decoder::kResidual], *output = decoder->work[Decoder::kPicture];
  // Only the first portion clears; later ones add their blocks to those already there.
  if (isNew) DxvaSurfaceClear(residual, FrameOf(decoder), 0);
  DxvaUploadResidual(decoder, residual);
  if (needs & Decoder::FieldResiduals) DxvaMergeFields(decoder, residual, FALSE);
  DxvaIntraPass(decoder, output, residual);
  Finish(decoder, picture, output);
}

void DxvaDecodePredicted(CDxvaDecoder* decoder, CSurface* picture, uint32_t needs, bool isNew) {
  CSurface** work = decoder->work;
  CSurface *residual = work[Decoder::kResidual], *prediction = work[Decoder::kPrediction];
  CSurface* forward = decoder->Picture(decoder->parameters.wForwardRefPictureIndex);
  CSurface* backward = decoder->Picture(decoder->parameters.wBackwardRefPictureIndex);
  // The second field of a frame may refer to the first, which is already in this very picture.
  // That is also why the picture can stand in for a missing forward reference.
  const bool followsField =
      IsField(decoder) && decoder->parameters.bSecondField && !decoder->parameters.bPicBackwardPrediction;
  if (followsField && !forward) forward = picture;
  // Leaves before prepared is changed, so no copy is recorded that was never made.
  if ((needs & Decoder::Forward && !forward) || (needs & Decoder::Backward && !backward)) return;

  constexpr uint32_t kMiddle = 128;  // what macroblocks are added to that nothing predicts
  if (isNew) {
    DxvaSurfaceClear(residual, FrameOf(decoder), 0);
    DxvaSurfaceClear(prediction, FrameOf(decoder), kMiddle);
  }
  // Bits in added are new with this portion; those in all hold for the whole picture so far.
  // Expensive steps hang on added, so they run once per picture.
  const uint32_t before = decoder->prepared, all = decoder->prepared |= needs, added = all & ~before;
  // Copies of the pictures that the vectors lead into, as soon as a macroblock needs them.
  CSurface *forwardCopy = work[Decoder::kForwardCopy], *backwardCopy = work[Decoder::kBackwardCopy];
  const auto prepare = [&](CSurface* copy, CSurface* reference, uint32_t direction) {
    if (added & direction) DxvaCopyReference(decoder, copy, reference);
    // The split is due as soon as both the copy and field motion are needed, whichever comes
    // later. If the first portion needs Forward and the second adds FieldMotion, the second splits
    // the copy without making it again.
    if (all & direction && all & Decoder::FieldMotion && added & (direction | Decoder::FieldMotion))
      DxvaSplitFields(decoder, copy);
  };
  prepare(forwardCopy, forward, Decoder::Forward);
  if (followsField && added & Decoder::Forward) {  // the frame's first field is nearer than that of the last frame
    // Has to follow the call of prepare, which puts the last frame's fields into the copy; this
    // replaces just the one of the other parity.
    DxvaCopyReference(decoder, forwardCopy, picture);
    DxvaSplitFields(decoder, forwardCopy, Decoder::kBothFields - decoder->fields);
  }
  prepare(backwardCopy, backward, Decoder::Backward);

  DxvaUploadResidual(decoder, residual);
  if (needs & Decoder::FieldResiduals) DxvaMergeFields(decoder, residual, FALSE);
  // Once a portion has had overflow blocks, the surface takes part in each later combination of
  // this picture, even if the present records have none.
  CSurface* overflow = all & Decoder::Overflow ? work[Decoder::kOverflow] : nullptr;
  if (added & Decoder::Overflow) DxvaSurfaceClear(overflow, FrameOf(decoder), 0);
  if (needs & Decoder::Overflow) {
    DxvaUploadOverflow(decoder, overflow);
    if (needs & Decoder::FieldResiduals) DxvaMergeFields(decoder, overflow, FALSE);
  }

  if (needs & Decoder::ForwardAlone) DxvaMotionPass(decoder, prediction, forwardCopy, kMacroblockForward);
  if (needs & Decoder::BackwardAlone) DxvaMotionPass(decoder, prediction, backwardCopy, kMacroblockBackward);
  if (needs & Decoder::Both) DxvaBidirPass(decoder, prediction, forwardCopy, backwardCopy);
  // In a frame, macroblocks predicted by field are woven into their frame places, which have to be
  // zero before that. A field picture skips this, as Finish does its weaving.
  if (needs & Decoder::FieldMotion && !IsField(decoder)) {
    DxvaClearFieldBlocks(decoder, prediction);
    DxvaMergeFields(decoder, prediction, TRUE);
  }
  CSurface* output = work[Decoder::kPicture];
  DxvaCombinePass(decoder, output, residual, prediction, overflow);
  Finish(decoder, picture, output);
}

}  // namespace

void DxvaDecodeFrame(CDxvaDecoder* decoder) {
  DevLockExpect(decoder->pdev->adapter);
  DxvaStampIndicator(decoder);
  const DxvaGeometry& areas = decoder->geometry;
  decoder->columns = decoder->parameters.wPicWidthInMBminus1 + 1u;
  // For a field picture these rows are those of one field, hence the smaller limit below.
  decoder->rows = decoder->parameters.wPicHeightInMBminus1 + 1u;
  CSurface* picture = decoder->Picture(decoder->destination);
  const uint32_t structure = decoder->parameters.bPicStructure;
  const uint32_t fields = structure == 1 || structure == 2 ? structure : Decoder::kBothFields;
  // With quarter at 120, a frame may have 30 rows of macroblocks and a single field 15. The limits
  // on rows and columns keep the blocks inside the work surfaces.
  const uint32_t mostRows = areas.quarter / (fields == Decoder::kBothFields ? 4 : 8);
  if (!picture || !decoder->residuals || decoder->columns > areas.width / 16 || decoder->rows > mostRows ||
      decoder->recordBytes < sizeof(DXVA_MBctrl_I_HostResidDiff_1))
    return;
  for (const CSurface* surface : decoder->work)
    if (!surface || !surface->block) return;

  // The first macroblocks may have been lost on their way.
  const auto& first = *reinterpret_cast<const DXVA_MBctrl_I_HostResidDiff_1*>(decoder->records);
  // A portion continues the last picture only if it starts past macroblock 0 and both the picture
  // and its fields are the same. Otherwise prepared is emptied, so that copies of old references
  // aren't taken for current ones.
  const bool isNew = first.wMBaddress == 0 || decoder->current != picture || decoder->fields != fields;
  if (isNew) decoder->prepared = 0;
  decoder->current = picture;
  decoder->fields = fields;
  const uint32_t needs = DxvaClassifyMbs(decoder);
  (decoder->parameters.bPicIntra ? DxvaDecodeIntra : DxvaDecodePredicted)(decoder, picture, needs, isNew);
}
