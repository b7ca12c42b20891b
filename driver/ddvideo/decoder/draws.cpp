// What the 3D engine does for a picture: predictions, and their sums with the residuals.
#include <initializer_list>

#include "driver/ddvideo/decoder/decoder.h"
#include "driver/memory/heap.h"
#include "driver/ring/fences.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

constexpr uint32_t kMostUnits = 4;

// Draws with the decoder's texture units, which are chosen before, from its birth to its end.
class CPass {
 public:
  enum Flags : uint32_t { FourSamples = 1, WideScale = 2 };

  CPass(CDxvaDecoder* decoder, CSurface* target, DxvaProgram program, uint32_t flags = 0);
  ~CPass();
  CPass(const CPass&) = delete;
  CPass& operator=(const CPass&) = delete;

  void Draw(const RECTL& to, const RECTL* from) {
    CPrimaryDmaBuffer* ring = decoder_->pdev->commandRing;
    DxvaTexSetDraw(&decoder_->textures, ring->Reserve(DxvaRectangleWords(decoder_->textures.unitCount)), to, from);
  }

 private:
  CDxvaDecoder* decoder_;
  CSurface* target_;
};

CPass::CPass(CDxvaDecoder* decoder, CSurface* target, DxvaProgram program, uint32_t flags)
    : decoder_(decoder), target_(target) {
  CPdev* pdev = decoder->pdev;
  CHw3dShadow* shadow = decoder->shadow;
  CDxvaTexSet& set = decoder->textures;
  Reset3dEngineMode(pdev->engineState, kUseBy3d);
  if (decoder->program.program != program) {
    decoder->program.program = program;
    decoder->program.dirty = TRUE;
  }
  set.Release();
  SurfaceResolveRendering(target, 1);

  TexStageBlock& block = decoder->stages;
  TexUnitSetExport(&set, &block, pdev->chipWord);
  StageProgramExport(&decoder->program, &block);
  const bool isSmallScale = !IsLaterChip(pdev->chipWord) || set.unitCount <= 2;
  const float less = flags & WideScale ? 0 : 1;
  block.sampleScale = FloatWord((isSmallScale ? 32.0f : 16.0f) - less);
  TexRecordAssign(&shadow->textures, &block);

  uint32_t* marked = shadow->dirty[0].groups;
  const auto change = [marked](uint32_t* word, uint32_t value, uint32_t group) {
    if (*word == value) return;
    *word = value;
    marked[0] |= group;
  };
  uint32_t control = set.coordMask | 0xCC | kControlCombines;
  if (block.samplerCount != 5) control |= kControlAllStages;
  if (isSmallScale) control |= 0x200000;
  const SurfaceLayout& layout = target->layouts[kUsageTarget];
  change(&shadow->target.control, control, kGroupControl);
  change(&shadow->target.writeMask, 0xFFFFFFFF, kGroupWriteMask);
  change(&shadow->target.addresses[0], layout.placement, kGroupTarget);
  change(&shadow->target.layouts[0], flags & FourSamples ? LayoutOfFourSamples(layout.widthFormat) : layout.widthFormat,
         kGroupTarget);
  change(&shadow->pixels.fragmentMode, 0, kGroupClip);
  change(&shadow->pixels.alphaTest, 0, kGroupBlend);
  change(&shadow->pixels.blend, 0, kGroupBlend);
  change(&shadow->depth.range[0], 0xFFFFFFFF, kGroupDepthRange);
  change(&shadow->depth.range[1], 0x7FFFFFFF, kGroupDepthRange);
  change(&shadow->depth.test, 0, kGroupDepthTest);
  EngineStateEmit(pdev->engineState, shadow, 0, 1);
  DmaFlushWithoutKick(pdev->engineState->buffer);
}

CPass::~CPass() {
  CPrimaryDmaBuffer* ring = decoder_->pdev->commandRing;
  uint32_t* at = ring->Reserve(5);
  const uint32_t serial = NextFenceSerial(ring->shared);
  PutPacket<kPktControl, kPktFenceTag, kPktFenceTag, kPktControl>(at, kControlFence, serial | kTagWriteBack, serial,
                                                                  ring->shared->controlMode);
  target_->block->lastUse = serial;
  decoder_->textures.SetSourceMode(serial);
  ring->MarkedKick();
  SurfaceMarkWritten(target_, 1);
}

// ---- Predictions -----------------------------------------------------------------------------------------------------

struct Vector { LONG x, y; };
Vector VectorOf(const DXVA_MVvalue& value) { return {value.horz, value.vert}; }

// One macroblock, predicted from one picture or from two.
class CPredictor {
 public:
  explicit CPredictor(CDxvaDecoder* decoder) : set_(&decoder->textures), areas_(decoder->geometry) {}

  // `vectors` and `fields`: of each reference, first the frame's or top field's, then the bottom field's.
  uint32_t* Draw(uint32_t* at, uint32_t motion, LONG column, LONG row, const Vector (&vectors)[2][2],
                 const uint32_t (&fields)[2][2]) {
    const LONG cb = static_cast<LONG>(areas_.width / 2);
    if (motion & kMacroblockFrameMotion) {
      const Vector first = vectors[0][0], second = vectors[1][0];
      at = Block(at, 16 * column, 16 * row, 16, 16, 16 * row, 16 * row, first, second);
      const Vector a = {first.x / 2, first.y / 2}, b = {second.x / 2, second.y / 2};
      const LONG y = areas_.Chroma() + 8 * row;
      at = Block(at, cb + 8 * column, y, 8, 8, y, y, a, b);
      at = Block(at, 8 * column, y, 8, 8, y, y, a, b);
    }
    if (motion & kMacroblockFieldMotion) {
      for (uint32_t k = 0; k < 2; ++k) {
        const Vector first = vectors[0][k], second = vectors[1][k];
        at = Block(at, 16 * column, areas_.Field(k) + 8 * row, 16, 8, areas_.Field(fields[0][k]) + 8 * row,
                   areas_.Field(fields[1][k]) + 8 * row, {first.x, first.y / 2}, {second.x, second.y / 2});
        for (LONG left : {cb, LONG{0}})
          at = Block(at, left + 8 * column, areas_.FieldChroma(k) + 4 * row, 8, 4,
                     areas_.FieldChroma(fields[0][k]) + 4 * row, areas_.FieldChroma(fields[1][k]) + 4 * row,
                     {first.x / 2, first.y / 4}, {second.x / 2, second.y / 4});
      }
    }
    return at;
  }
  static constexpr uint32_t kMostWords = 9 * DxvaRectangleWords(2);

 private:
  uint32_t* Block(uint32_t* at, LONG x, LONG y, LONG width, LONG height, LONG firstY, LONG secondY, Vector first,
                  Vector second) {
    DxvaTexSetMotion(set_, {first.x, first.y}, {second.x, second.y});
    const RECTL from[] = {RectAt(x, firstY, width, height), RectAt(x, secondY, width, height)};
    return DxvaTexSetDraw(set_, at, RectAt(x, y, width, height), from);
  }

  CDxvaTexSet* set_;
  const DxvaGeometry& areas_;
};

void Predict(CDxvaDecoder* decoder, uint32_t forward, uint32_t backward) {
  CPrimaryDmaBuffer* ring = decoder->pdev->commandRing;
  CPredictor predictor(decoder);
  DxvaForEachMacroblock(decoder, [&](const auto& record, LONG column, LONG row, uint32_t) {
    const uint32_t type = record.wMBtype, motion = type & (kMacroblockFieldMotion | kMacroblockFrameMotion);
    const bool isBackward = type & kMacroblockBackward, isForward = type & kMacroblockForward || !isBackward;
    if (type & kMacroblockIntra || !motion || isForward != (forward != 0) || isBackward != (backward != 0)) return;
    const auto field = [type](uint32_t vector) { return type / kMacroblockFieldSelect >> vector & 1; };
    const uint32_t first = forward ? 0 : 1;
    const Vector vectors[2][2] = {{VectorOf(record.MVector[first]), VectorOf(record.MVector[first + 2])},
                                  {VectorOf(record.MVector[1]), VectorOf(record.MVector[3])}};
    const uint32_t fields[2][2] = {{field(first), field(first + 2)}, {field(1), field(3)}};
    ring->write = predictor.Draw(ring->Reserve(CPredictor::kMostWords), motion, column, row, vectors, fields);
  });
}

}  // namespace

void DxvaMotionPass(CDxvaDecoder* decoder, CSurface* prediction, CSurface* reference, uint32_t direction) {
  DxvaTexSetSource(&decoder->textures, DxvaTexMode::Reference, reference);
  CPass pass(decoder, prediction, DxvaProgram::Plain);
  Predict(decoder, direction == kMacroblockForward, direction == kMacroblockBackward);
}

void DxvaBidirPass(CDxvaDecoder* decoder, CSurface* prediction, CSurface* forward, CSurface* backward) {
  DxvaTexSetSource(&decoder->textures, DxvaTexMode::BothReferences, forward, backward);
  CPass pass(decoder, prediction, DxvaProgram::Mean);
  Predict(decoder, 1, 1);
}

// ---- Whole surfaces --------------------------------------------------------------------------------------------------

void DxvaSplitFields(CDxvaDecoder* decoder, CSurface* surface) {
  const DxvaGeometry& areas = decoder->geometry;
  const auto width = static_cast<LONG>(areas.width);
  DxvaTexSetSource(&decoder->textures, DxvaTexMode::Field, surface);
  CPass pass(decoder, surface, DxvaProgram::Plain);
  for (LONG bottom : {0, 1}) {
    const RECTL from = RectAt(0, bottom, width, areas.FrameEnd());
    pass.Draw(RectAt(0, areas.Field(bottom), width, areas.FrameEnd() / 2), &from);
  }
}

void DxvaMergeFields(CDxvaDecoder* decoder, CSurface* surface, BOOL hasChroma) {
  const DxvaGeometry& areas = decoder->geometry;
  const auto width = static_cast<LONG>(areas.width);
  const LONG height = hasChroma ? areas.FrameEnd() : areas.Chroma();
  {
    DxvaTexSetSource(&decoder->textures, DxvaTexMode::MergeFields, surface, surface, surface,
                     decoder->work[CDxvaDecoder::kFieldMask]);
    CPass pass(decoder, surface, DxvaProgram::MergeFields);
    const RECTL frame = RectAt(0, 0, width, height);
    const RECTL from[] = {frame, RectAt(0, areas.Field(0), width, height / 2), RectAt(0, areas.Field(1), width, height / 2),
                          frame};
    pass.Draw(frame, from);
  }
  DxvaSurfaceClear(surface, {0, areas.FrameEnd(), width, areas.End()}, 0);
}

void DxvaIntraPass(CDxvaDecoder* decoder, CSurface* output, CSurface* residual) {
  const RECTL all = {0, 0, static_cast<LONG>(decoder->geometry.width / 4), decoder->geometry.FrameEnd()};
  DxvaTexSetSource(&decoder->textures, DxvaTexMode::Residuals, residual);
  CPass(decoder, output, DxvaProgram::Residuals, CPass::FourSamples).Draw(all, &all);
}

void DxvaCombinePass(CDxvaDecoder* decoder, CSurface* output, CSurface* residual, CSurface* prediction,
                     CSurface* overflow) {
  const RECTL all = {0, 0, static_cast<LONG>(decoder->geometry.width / 4), decoder->geometry.FrameEnd()};
  const RECTL from[kMostUnits] = {all, all, all, all};
  DxvaTexSetSource(&decoder->textures, overflow ? DxvaTexMode::CombineOverflow : DxvaTexMode::Combine, residual,
                   prediction, overflow);
  CPass(decoder, output, overflow ? DxvaProgram::CombineOverflow : DxvaProgram::Combine,
        CPass::FourSamples | CPass::WideScale)
      .Draw(all, from);
}

void DxvaSubpictureBlend(CDxvaDecoder* decoder, CSurface* picture, CSurface* graphic, CSurface* palette,
                         const RECTL& from, const RECTL& to) {
  const PlanarLayout& planar = picture->planar;
  const RECTL table = {0, 0, 256, 1};
  const auto blend = [&](CSurface* plane, DxvaProgram program, const RECTL& area) {
    if (area.left >= area.right || area.top >= area.bottom) return;
    DxvaTexSetSource(&decoder->textures, DxvaTexMode::Subpicture, graphic, palette, plane);
    const RECTL sources[] = {from, table, area};
    CPass(decoder, plane, program).Draw(area, sources);
  };
  const RECTL half = {to.left / 2, to.top / 2, to.right / 2, to.bottom / 2};
  // The luma comes last: others learn from it that the film has changed.
  blend(planar.chroma, DxvaProgram::SubpictureCr, half);
  blend(planar.chroma, DxvaProgram::SubpictureCb, RectMoved(half, 0, static_cast<LONG>(planar.height / 2)));
  blend(picture, DxvaProgram::SubpictureLuma, RectMoved(to, 0, static_cast<LONG>(planar.firstRow)));
}
