// Reconstructs MPEG-2 pictures from what an application's decoder sends: residuals, and where each macroblock is
// predicted from. The board has one decoder.
#pragma once

#include "driver/core/event_hub.h"
#include "driver/ddvideo/decoder/dxva_drawing.h"
#include "driver/state/register_shadow.h"
#include "platform/video.h"

// Most of the surfaces that the decoder works in hold a picture twice: line after line, and below that field by field.
// Under each luma lie its colours, Cr on the left, Cb on the right.
struct DxvaGeometry {
  DxvaGeometry(uint32_t pictureWidth, uint32_t pictureHeight)
      : width((pictureWidth + 127) & ~127u), quarter(((pictureHeight + 3) / 4 + 31) & ~31u) {}

  uint32_t width;
  uint32_t quarter;  // rows of the frame's luma / 4

  LONG Chroma() const { return 4 * quarter; }
  LONG FrameEnd() const { return 6 * quarter; }
  LONG Field(uint32_t bottom) const { return (6 + 3 * bottom) * quarter; }
  LONG FieldChroma(uint32_t bottom) const { return (8 + 3 * bottom) * quarter; }
  LONG End() const { return 12 * quarter; }
};

class CDxvaDecoder final : public CEventSubscriber {
 public:
  enum Work : uint32_t {
    kFieldMask,  // 0 on even lines, 255 on odd ones
    kForwardCopy,
    kBackwardCopy,
    kPrediction,
    kResidual,
    kOverflow,
    kPicture,
    kPalette,
    kOtherPalette,  // the board may still read the last one when the next comes
    kWorkSurfaces
  };
  static constexpr uint32_t kMostRecordBytes = 57600;  // that applications are told to send at once
  static constexpr uint32_t kPictures = 10;
  static constexpr uint32_t kBothFields = 3;

  CDxvaDecoder(CPdev* pdev, uint32_t width, uint32_t height)
      : pdev(pdev), width(width), height(height), geometry(width, height) {}
  ~CDxvaDecoder() override;
  // FALSE when the picture is too large, or memory is missing.
  BOOL Create();
  uint32_t Notify(CPdev* pdev, const void* request, CSurface* surface) override;
  // By the application's number. Null while it has no memory.
  CSurface* Picture(uint32_t index) const;

  CPdev* pdev;
  uint32_t width, height;
  DxvaGeometry geometry;
  uint32_t restrictedMode = 0;  // also the index of its configurations

  // Surfaces that the application names by numbers.
  CSurface* pictures[kPictures] = {};
  uint32_t destination = 0;
  CSurface* graphic = nullptr;
  DXVA_PictureParameters parameters = {};
  DXVA_BlendCombination blend = {};
  DXVA_AYUVsample2 colours[16] = {};
  BOOL hasColours = FALSE, isPaletteStale = FALSE;

  CSurface* work[kWorkSurfaces] = {};
  CDxvaTexSet textures;
  CDxvaStageProgram program;
  TexStageBlock stages;
  CHw3dShadow* shadow = nullptr;  // the device's, for drawing of this kind

  // Macroblocks of this call. A copy: the application may write the next ones.
  uint8_t* records = nullptr;
  uint32_t recordBytes = 0, macroblocks = 0;  // the second is the application's count
  uint32_t columns = 0, rows = 0;             // of macroblocks
  CSurface* residuals = nullptr;

  // What macroblocks ask for.
  enum Needs : uint32_t {
    FieldResiduals = 1, FieldMotion = 2, Overflow = 4, Forward = 8, Backward = 16,
    ForwardAlone = 32, BackwardAlone = 64, Both = 128  // at least one is predicted like this
  };
  uint32_t prepared = 0;  // for this picture so far
  const CSurface* current = nullptr;  // the picture that was decoded last
  // A bit for its top field, and one for the bottom one. Single fields are decoded like frames of half the height.
  uint32_t fields = kBothFields;

  uint32_t indicator = 0;
  BOOL showsIndicator = FALSE;
};

// ---- Steps of a picture, in the order of their use ------------------------------------------------------------------

// By the 2D engine. What a macroblock has besides its six blocks is its overflow.
void DxvaUploadResidual(CDxvaDecoder* decoder, CSurface* target);
void DxvaUploadOverflow(CDxvaDecoder* decoder, CSurface* target);
void DxvaClearFieldBlocks(CDxvaDecoder* decoder, CSurface* prediction);
void DxvaSurfaceClear(CSurface* surface, const RECTL& area, uint32_t value);
void DxvaCopyReference(CDxvaDecoder* decoder, CSurface* copy, CSurface* picture);
void DxvaCopyToPicture(CDxvaDecoder* decoder, CSurface* picture, CSurface* work);
// From the frame's upper half to where the surface has that field.
void DxvaMoveToField(CDxvaDecoder* decoder, CSurface* surface, uint32_t bottom);

// By the 3D engine. Finds those fields of the frame.
void DxvaSplitFields(CDxvaDecoder* decoder, CSurface* surface, uint32_t fields = CDxvaDecoder::kBothFields);
// Adds the fields to the frame, and leaves their areas empty.
void DxvaMergeFields(CDxvaDecoder* decoder, CSurface* surface, BOOL hasChroma);
void DxvaIntraPass(CDxvaDecoder* decoder, CSurface* output, CSurface* residual);
// Which macroblocks: those that are predicted from one picture, by the vectors of that direction.
void DxvaMotionPass(CDxvaDecoder* decoder, CSurface* prediction, CSurface* reference, uint32_t direction);
void DxvaBidirPass(CDxvaDecoder* decoder, CSurface* prediction, CSurface* forward, CSurface* backward);
void DxvaCombinePass(CDxvaDecoder* decoder, CSurface* output, CSurface* residual, CSurface* prediction,
                     CSurface* overflow);
void DxvaSubpictureBlend(CDxvaDecoder* decoder, CSurface* picture, CSurface* graphic, CSurface* palette,
                         const RECTL& from, const RECTL& to);

// ---- Whole pictures -------------------------------------------------------------------------------------------------

// Under the device lock, the hardware-access guard and a CFpuGuard.
void DxvaDecodeFrame(CDxvaDecoder* decoder);
void DxvaBlendFrame(CDxvaDecoder* decoder);

// The macroblocks of this call one by one: each record counts for itself and for those that it skips.
template <class Act>
void DxvaForEachMacroblock(const CDxvaDecoder* decoder, Act act) {
  const uint32_t size = decoder->parameters.bPicIntra ? sizeof(DXVA_MBctrl_I_HostResidDiff_1)
                                                      : sizeof(DXVA_MBctrl_P_HostResidDiff_1);
  uint32_t left = decoder->macroblocks;
  for (uint32_t at = 0; left && at + size <= decoder->recordBytes; at += size) {
    // Of the shorter kind nobody looks at the vectors.
    const auto& record = *reinterpret_cast<const DXVA_MBctrl_P_HostResidDiff_1*>(decoder->records + at);
    uint32_t row = record.wMBaddress / decoder->columns, column = record.wMBaddress % decoder->columns;
    const uint32_t count = (record.dwMB_SNL >> 24) + 1;
    for (uint32_t i = 0; i < count && left; ++i, --left) {
      if (row >= decoder->rows) break;
      act(record, static_cast<LONG>(column), static_cast<LONG>(row), i);
      if (++column == decoder->columns) column = 0, ++row;
    }
  }
}
