// What the 3D engine does for a picture: predictions, and their sums with the residuals.
#include <initializer_list>

#include "driver/core/geometry.h"
#include "driver/ddvideo/decoder/decoder.h"
#include "driver/memory/heap.h"
#include "driver/ring/fences.h"
#include "driver/ring/frame_writer.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

// DxvaTexSetDraw() reads only the first unitCount rectangles, so a source list of this size serves
// two units as well as three.
constexpr uint32_t kMostUnits = 4;

// Draws with the decoder's texture units, which are chosen before, from its birth to its end.
class CPass {
 public:
  // FourSamples sees the target as pixels of 32 bits, so rectangles count a quarter of the
  // columns. WideScale keeps the sample scale at a full 32 or 16 instead of 31 or 15.
  enum Flags : uint32_t { FourSamples = 1, WideScale = 2 };

  CPass(CDxvaDecoder* decoder, CSurface* target, DxvaProgram program, uint32_t flags = 0);
  ~CPass();
  CPass(const CPass&) = delete;
  CPass& operator=(const CPass&) = delete;

  // Needs one source rectangle for each unit in use. The room is 12 words per unit and 12 for the
  // position: 48 with three units.
  void Draw(const RECTL& to, const RECTL* from) {
    CPrimaryDmaBuffer* ring = decoder_->pdev->commandRing;
    DxvaTexSetDraw(&decoder_->textures, ring->Reserve(DxvaRectangleWords(decoder_->textures.unitCount)), to, from);
  }

 private:
  CDxvaDecoder* decoder_;
  CSurface* target_;
};

// Sets again the values that the pass relies on, since the shadow is shared with the passes before
// it. After this, rectangles need nothing but coordinates.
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
  // The sources are synchronized before the engine is told to read them. In the field passes and
  // the subpicture blend, the target is one of them.
  set.Release();

  TexStageBlock& block = decoder->stages;
  // Has to come before unitCount and coordMask are used below: they belong to the arrangement that
  // was just chosen.
  TexUnitSetExport(&set, &block, pdev->chipWord);
  StageProgramExport(&decoder->program, &block);
  // The scale and control bit 0x200000 hang on this same condition and must change together. A
  // later chip with three units gets 16 - 1 = 15; with two units, or on an earlier chip, it is 32
  // - 1 = 31.
  const bool isSmallScale = !IsLaterChip(pdev->chipWord) || set.unitCount <= 2;
  const float less = flags & WideScale ? 0 : 1;
  block.sampleScale = FloatWord((isSmallScale ? 32.0f : 16.0f) - less);
  TexRecordAssign(&shadow->textures, &block);

  uint32_t* marked = shadow->dirty[0].groups;
  // Marks a group only when its value really differs, so passes in a row don't send the same
  // registers again.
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
  // Comes after the last change to the shadow and before the first Draw(), so that the rectangles
  // meet this state.
  EngineStateEmit(pdev->engineState, shadow, 0, 1);
  DmaFlushWithoutKick(pdev->engineState->buffer);
}

// Puts a fence behind the rectangles and gives its serial to the target and the sources as their
// last use. The scope of a pass therefore matters: even an unnamed one lives until its statement
// ends, after its Draw().
CPass::~CPass() {
  CPrimaryDmaBuffer* ring = decoder_->pdev->commandRing;
  uint32_t* at = ring->Reserve(5);
  const uint32_t serial = NextFenceSerial(ring->shared);
  PutPacket<kPktControl, kPktFenceTag, kPktFenceTag, kPktControl>(at, kControlFence, serial | kTagWriteBack, serial,
                                                                  ring->shared->controlMode);
  target_->block->lastUse = serial;
  decoder_->textures.SetSourceMode(serial);
  ring->MarkedKick();
  SurfaceMarkWritten(target_);
}

// ---- Predictions ----------------------------------------------------------------------------------------------------

struct Vector { LONG x, y; };  // in half samples

// Macroblocks that are predicted from one picture, or from two.
template <uint32_t references>
class CPredictor {
 public:
  // `first`: the first vector that counts.
  CPredictor(const CDxvaDecoder* decoder, uint32_t first)
      : areas_(decoder->geometry), cb_(static_cast<LONG>(areas_.width / 2)), first_(first) {
    // Half a texel as a part of the whole texture, because vectors count half samples. The sizes
    // are those of the units in use, so the pass must exist before the predictor.
    for (uint32_t k = 0; k < references; ++k) {
      halfColumn_[k] = 0.5 * decoder->textures.columnSize[k];
      halfRow_[k] = 0.5 * decoder->textures.rowSize[k];
    }
  }
  // Three rectangles for a macroblock: luma, Cb and Cr. With one reference that is 3 * 24 = 72
  // words, and 144 when both fields are drawn. Predict() reserves exactly what the functions below
  // write.
  static constexpr uint32_t kFrameWords = 3 * DxvaRectangleWords(references), kFieldWords = 2 * kFrameWords;

  uint32_t* DrawFrame(uint32_t* at, const DXVA_MVvalue* vectors, LONG column, LONG row) const {
    Vector luma[references], chroma[references];
    LONG lumaY[references], chromaY[references];
    const LONG y = areas_.Chroma() + 8 * row;
    for (uint32_t k = 0; k < references; ++k) {
      const DXVA_MVvalue& vector = vectors[first_ + k];
      luma[k] = {vector.horz, vector.vert};
      // Colours have half the columns and rows, so the vector is halved and still counts half
      // samples. Division rounds towards zero: -5 becomes -2, where a shift would give -3.
      chroma[k] = {vector.horz / 2, vector.vert / 2};
      lumaY[k] = 16 * row;
      chromaY[k] = y;
    }
    at = Block(at, 16 * column, 16 * row, 16, 16, lumaY, luma);
    at = Block(at, cb_ + 8 * column, y, 8, 8, chromaY, chroma);
    return Block(at, 8 * column, y, 8, 8, chromaY, chroma);
  }

  // `selects`: of which field each vector speaks.
  uint32_t* DrawFields(uint32_t* at, const DXVA_MVvalue* vectors, uint32_t selects, LONG column, LONG row) const {
    // Writes into the field areas below the frame and leaves the frame itself alone;
    // DxvaMergeFields() brings the lines together later.
    for (uint32_t bottom = 0; bottom < 2; ++bottom) {
      Vector luma[references], chroma[references];
      LONG lumaY[references], chromaY[references];
      for (uint32_t k = 0; k < references; ++k) {
        // Vectors lie in pairs, forward before backward, the top field's pair first. For the
        // bottom field predicted backward this is 1 + 0 + 2 = 3, and bit 3 of `selects` tells
        // which field to read, be it the same one or the other.
        const uint32_t which = first_ + k + 2 * bottom, field = selects >> which & 1;
        const DXVA_MVvalue& vector = vectors[which];
        // Vertical distances count lines of the frame, of which a field has half: 6 becomes 3 half
        // samples for luma, and 6 / 4 = 1 for the colours.
        luma[k] = {vector.horz, vector.vert / 2};
        chroma[k] = {vector.horz / 2, vector.vert / 4};
        lumaY[k] = areas_.Field(field) + 8 * row;
        chromaY[k] = areas_.FieldChroma(field) + 4 * row;
      }
      const LONG y = areas_.FieldChroma(bottom) + 4 * row;
      at = Block(at, 16 * column, areas_.Field(bottom) + 8 * row, 16, 8, lumaY, luma);
      at = Block(at, cb_ + 8 * column, y, 8, 4, chromaY, chroma);
      at = Block(at, 8 * column, y, 8, 4, chromaY, chroma);
    }
    return at;
  }

  // In a picture that is a field: one vector for all of the macroblock, or one for each half of its lines.
  uint32_t* DrawInField(uint32_t* at, const DXVA_MVvalue* vectors, uint32_t selects, bool hasHalves, LONG column,
                        LONG row) const {
    // The picture is built in the frame's area as one of half the height, while references are
    // read from their field areas. Vertical distances already count lines of a field, so luma
    // takes them as they are.
    const LONG lines = hasHalves ? 8 : 16;
    for (LONG first = 0; first < 16; first += lines) {
      Vector luma[references], chroma[references];
      LONG lumaY[references], chromaY[references];
      const LONG y = 16 * row + first;
      for (uint32_t k = 0; k < references; ++k) {
        // The second half of the lines uses the pair of vectors two places further on.
        const uint32_t which = first_ + k + (first ? 2 : 0), field = selects >> which & 1;
        const DXVA_MVvalue& vector = vectors[which];
        luma[k] = {vector.horz, vector.vert};
        chroma[k] = {vector.horz / 2, vector.vert / 2};
        lumaY[k] = areas_.Field(field) + y;
        chromaY[k] = areas_.FieldChroma(field) + y / 2;
      }
      at = Block(at, 16 * column, y, 16, lines, lumaY, luma);
      at = Block(at, cb_ + 8 * column, areas_.Chroma() + y / 2, 8, lines / 2, chromaY, chroma);
      at = Block(at, 8 * column, areas_.Chroma() + y / 2, 8, lines / 2, chromaY, chroma);
    }
    return at;
  }

 private:
  // The texture corners go first and the position last, because the last packet of the position
  // draws.
  [[gnu::always_inline]] uint32_t* Block(uint32_t* at, LONG x, LONG y, LONG width, LONG height,
                                         const LONG (&fromY)[references], const Vector (&vectors)[references]) const {
    for (uint32_t k = 0; k < references; ++k) {
      // In half samples from the texture's edge, with 1 for the middle of the texel. For x = 16
      // and a vector of 3 this is 36, or 18.0 texels: just between the middles of texels 17 and
      // 18, so the filter yields their mean.
      const double left = (2 * x + 1 + vectors[k].x) * halfColumn_[k];
      const double top = (2 * fromY[k] + 1 + vectors[k].y) * halfRow_[k];
      at = DxvaPutCorners(at, kPktVertexTexture + k, left, top, left + 2 * width * halfColumn_[k],
                          top + 2 * height * halfRow_[k]);
    }
    // The same half sample as in the source: with a zero vector each pixel meets the middle of its
    // texel and comes out unchanged.
    const double left = x + 0.5, top = y + 0.5;
    return DxvaPutCorners(at, kPktVertexX, left, top, left + width, top + height);
  }

  const DxvaGeometry areas_;
  const LONG cb_;
  const uint32_t first_;
  double halfColumn_[references], halfRow_[references];
};

// Those that are predicted from just these pictures.
template <uint32_t references>
void Predict(CDxvaDecoder* decoder, uint32_t directions) {
  constexpr uint32_t kBoth = kMacroblockForward | kMacroblockBackward;
  CPrimaryDmaBuffer* ring = decoder->pdev->commandRing;
  // The comparison gives the first vector: 1 for backward alone, otherwise 0. With two references,
  // k then steps from forward to backward.
  const CPredictor<references> predictor(decoder, directions == kMacroblockBackward);
  DxvaForEachMacroblock(decoder, [&](const auto& record, LONG column, LONG row, uint32_t) {
    // A macroblock that names no direction counts as forward; otherwise no pass would draw it.
    const uint32_t type = record.wMBtype, asked = type & kBoth ? type & kBoth : +kMacroblockForward;
    if (type & kMacroblockIntra || asked != directions) return;
    if (decoder->fields != CDxvaDecoder::kBothFields) [[unlikely]] {
      // In a single field, the frame bit without the field bit stands for two halves with vectors
      // of their own. They need room for six rectangles instead of three.
      const bool hasHalves = (type & (kMacroblockFieldMotion | kMacroblockFrameMotion)) == kMacroblockFrameMotion;
      predictor.DrawInField(ring->Reserve(predictor.kFrameWords * (1 + hasHalves)), record.MVector,
                            type / kMacroblockFieldSelect, hasHalves, column, row);
      return;
    }
    if (type & kMacroblockFrameMotion)
      predictor.DrawFrame(ring->Reserve(predictor.kFrameWords), record.MVector, column, row);
    if (type & kMacroblockFieldMotion)
      predictor.DrawFields(ring->Reserve(predictor.kFieldWords), record.MVector, type / kMacroblockFieldSelect, column,
                           row);
  });
}

}  // namespace

void DxvaMotionPass(CDxvaDecoder* decoder, CSurface* prediction, CSurface* reference, uint32_t direction) {
  // The order matters: sources, then the pass that sets up units for them, then the predictor that
  // reads the units' texel sizes.
  DxvaTexSetSource(&decoder->textures, DxvaTexMode::Reference, reference);
  CPass pass(decoder, prediction, DxvaProgram::Plain);
  Predict<1>(decoder, direction);
}

void DxvaBidirPass(CDxvaDecoder* decoder, CSurface* prediction, CSurface* forward, CSurface* backward) {
  // Forward goes to unit 0 and backward to unit 1, the order of the vectors in a record.
  DxvaTexSetSource(&decoder->textures, DxvaTexMode::BothReferences, forward, backward);
  CPass pass(decoder, prediction, DxvaProgram::Mean);
  Predict<2>(decoder, kMacroblockForward | kMacroblockBackward);
}

// ---- Whole surfaces -------------------------------------------------------------------------------------------------

void DxvaSplitFields(CDxvaDecoder* decoder, CSurface* surface, uint32_t fields) {
  const DxvaGeometry& areas = decoder->geometry;
  const auto width = static_cast<LONG>(areas.width);
  DxvaTexSetSource(&decoder->textures, DxvaTexMode::Field, surface);
  CPass pass(decoder, surface, DxvaProgram::Plain);
  for (LONG bottom : {0, 1}) {
    if (!(fields >> bottom & 1)) continue;
    const RECTL from = RectAt(0, bottom, width, areas.FrameEnd());
    pass.Draw(RectAt(0, areas.Field(bottom), width, areas.FrameEnd() / 2), &from);
  }
}

void DxvaMergeFields(CDxvaDecoder* decoder, CSurface* surface, BOOL hasChroma) {
  const DxvaGeometry& areas = decoder->geometry;
  const auto width = static_cast<LONG>(areas.width);
  const LONG height = hasChroma ? areas.FrameEnd() : areas.Chroma();
  {
    // The frame is source and target at once, since the fields are added to what it holds. The
    // mask decides line by line which field counts.
    DxvaTexSetSource(&decoder->textures, DxvaTexMode::MergeFields, surface, surface, surface,
                     decoder->work[CDxvaDecoder::kFieldMask]);
    CPass pass(decoder, surface, DxvaProgram::MergeFields);
    const RECTL frame = RectAt(0, 0, width, height);
    const RECTL from[] = {frame, RectAt(0, areas.Field(0), width, height / 2),
                          RectAt(0, areas.Field(1), width, height / 2), frame};
    pass.Draw(frame, from);
  }
  // The pass has ended with the block above, so its fence is in the ring before the fields that it
  // reads are wiped. Left in place, they would be added again by the next merge.
  DxvaSurfaceClear(surface, {0, areas.FrameEnd(), width, areas.End()}, 0);
}

void DxvaIntraPass(CDxvaDecoder* decoder, CSurface* output, CSurface* residual) {
  // Columns of four samples: a width of 768 gives 192. The height takes in luma and colours
  // together.
  const RECTL all = {0, 0, static_cast<LONG>(decoder->geometry.width / 4), decoder->geometry.FrameEnd()};
  DxvaTexSetSource(&decoder->textures, DxvaTexMode::Residuals, residual);
  CPass(decoder, output, DxvaProgram::Residuals, CPass::FourSamples).Draw(all, &all);
}

void DxvaCombinePass(CDxvaDecoder* decoder, CSurface* output, CSurface* residual, CSurface* prediction,
                     CSurface* overflow) {
  const RECTL all = {0, 0, static_cast<LONG>(decoder->geometry.width / 4), decoder->geometry.FrameEnd()};
  const RECTL from[kMostUnits] = {all, all, all, all};
  // Without overflow the third source is null and only two units are set up; the program has to
  // follow the same choice.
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
  // Each plane is a pass of its own, with the plane as both source and target, so that the graphic
  // is mixed with what is there.
  const auto blend = [&](CSurface* plane, DxvaProgram program, const RECTL& area) {
    if (RectIsEmpty(area)) return;
    DxvaTexSetSource(&decoder->textures, DxvaTexMode::Subpicture, graphic, palette, plane);
    const RECTL sources[] = {from, table, area};
    CPass(decoder, plane, program).Draw(area, sources);
  };
  // Halves are rounded down, so a luma area from column 32 to 33 becomes empty here, and the
  // colours are skipped while the luma is still drawn.
  const RECTL half = {to.left / 2, to.top / 2, to.right / 2, to.bottom / 2};
  // The luma comes last: others learn from it that the film has changed.
  blend(planar.chroma, DxvaProgram::SubpictureCr, half);
  // Cb lies below Cr in the same surface, half the picture's height further down.
  blend(planar.chroma, DxvaProgram::SubpictureCb, RectMoved(half, 0, static_cast<LONG>(planar.height / 2)));
  blend(picture, DxvaProgram::SubpictureLuma, RectMoved(to, 0, static_cast<LONG>(planar.firstRow)));
}
