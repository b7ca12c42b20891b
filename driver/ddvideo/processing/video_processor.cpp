/*
 * Turns interlaced or colour-adjusted films into pictures with 3D blits, and answers the runtime's
 * questions about what it can do. Deinterlacing makes two passes: one field's lines are gathered
 * in the bob device's work surface, and that is stretched to the target. A colour adjustment is
 * drawn at once on a target that isn't YUV; on a YUV target it is stored with the film, and
 * deinterlacing blits that convert colours use it up later. Buffer sizes, surfaces and rectangles
 * are checked before anything is drawn.
 */
#include "driver/ddvideo/processing/video_processor.h"

#include <cstddef>

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/memory/heap.h"
#include "driver/surface/dma_transfer.h"
#include "platform/board.h"

// ---- Drawing --------------------------------------------------------------------------------------------------------

void CVideoProcTexSet::SetSourceMode(uint32_t serial) {
  if (source->block) source->block->lastUse = serial;
}
void CVideoProcTexSet::Release() { SurfaceSync(source); }

BOOL CVideoProcTexSet::Build() {
  constexpr uint32_t kSizeMask = 0x3FFF, kTwoBytes = 0x22000000, kKept = 0xE2FFFFFF;
  coordMask = 0x1000;
  unitCount = 1;
  const SurfaceLayout& layout = source->layouts[kUsageBlitSource];
  TexUnit& unit = units[0];
  unit = {};
  unit.words.control = 0x40101;
  unit.words.levels = isFiltered ? 0x1012 : 0x1000;
  unit.words.wrap = 0x49;
  unit.words.key = 0xFFFFFFFF;
  // The low 14 bits of the word are the width and stay. The mask clears bits 24 and 26 to 28, then
  // 25 and 29 are set, so that the unit reads pairs of bytes in place of the film's own format.
  unit.words.SetTexture(layout.placement, (layout.widthFormat & kKept) | kTwoBytes, layout.heightDepth);
  unit.width = layout.widthFormat & kSizeMask;
  unit.height = layout.heightDepth & kSizeMask;
  // Shares of the unit's size that the film covers: 720 pixels in a layout 1024 wide give 0.703.
  // The top moves the reading down by firstLine, which picks the odd lines when it is 1.
  unit.across = static_cast<float>(source->width) / static_cast<float>(unit.width);
  unit.down = static_cast<float>(source->height) / static_cast<float>(unit.height);
  unit.top = static_cast<float>(firstLine) / static_cast<float>(unit.height);
  return unit.width && unit.height;
}

void VideoProcTexSetSource(CVideoProcTexSet* set, CSurface* source, uint32_t firstLine, BOOL isFiltered) {
  set->source = source;
  set->firstLine = firstLine;
  set->isFiltered = isFiltered;
  // One set serves both passes of a blit with different sources, so what was built for the last
  // one has to be built anew.
  set->dirty = TRUE;
}

namespace {

constexpr uint32_t kWholeRows = 2u << Blt3dDesc::kFieldModeShift;  // lines are read from their middles on

bool IsPacked(DWORD format) { return format == FourCC("YUY2") || format == FourCC("UYVY"); }
// Right and bottom may equal the size, as they lie just outside. A rectangle whose right is less
// than its left can still pass; the callers test for emptiness themselves.
bool IsWithin(const RECTL& r, uint32_t width, uint32_t height) {
  return r.left >= 0 && r.top >= 0 && r.right <= static_cast<LONG>(width) && r.bottom <= static_cast<LONG>(height);
}
bool IsOdd(LONG value) { return value & 1; }

// Pixels as they are, from a film into one of the same kind.
BOOL VideoProcPass(CDxvaBobDevice* bob, CSurface* target, CSurface* source, const RECTL& to, const RECTL& from,
                   uint32_t firstLine, BOOL isFiltered, uint32_t flags) {
  VideoProcTexSetSource(&bob->textures, source, firstLine, isFiltered);
  Blt3dDesc blit;
  blit.flags = Blt3dDesc::OwnProgram | Blt3dDesc::OwnTextures | kWholeRows | flags;
  blit.source = from;
  blit.destination = blit.drawn = to;
  blit.program = &bob->program;
  blit.textures = &bob->textures;
  blit.textureWidth = source->width;
  blit.textureHeight = source->height;
  return SurfaceBlt3d(target, source, &blit);
}

// The target may be the desktop.
HRESULT DrawPicture(CPdev* pdev, CSurface* target, CSurface* source, const Blt3dDesc& blit) {
  XferRequest request;
  BlitDescInit(&request, XferRequest::Blit3d);
  request.blit3d = blit;
  request.destination = target;
  request.source = source;
  {
    // Its scope ends before DdFollowBlt, so the pointer has been restored by then. The early
    // return restores it too.
    CPointerAway pointer(pdev, target, source, &blit.drawn, &blit.source);
    if (!DdBltDispatch(pdev, &request)) return E_INVALIDARG;
  }
  DdFollowBlt(pdev, target, target->surfaceFlags & kSurfaceShowsDesktop, blit.drawn);
  return DD_OK;
}

// From the interface's units to those of the programs. There the contrast is one of brightness alone.
ProcAmp ControlsOf(const VideoControls& controls) {
  constexpr float kMostSaturation = 1.98f;  // that the combiner's constants can hold
  // Contrast 5 becomes 1, the neutral factor, and saturation 5 then becomes 0.99. Saturation is
  // multiplied by the contrast as well: with both at 10 it would be 3.96 and is held at 1.98. Hue
  // goes from degrees to radians.
  const float contrast = controls.contrast * 0.2f, saturation = controls.saturation * 0.198f * contrast;
  return {TRUE, controls.brightness * 0.0076953126f, contrast,
          saturation < kMostSaturation ? saturation : kMostSaturation, controls.hue * 0.017453292f};
}

// Surfaces of a blit: the first is drawn to.
HRESULT TakeSurfaces(const CPdev* pdev, const DD_RENDERMOCOMPDATA& data, CSurface** destination, CSurface** source) {
  if (!data.lpBufferInfo || data.dwNumBuffers < 2) return E_INVALIDARG;
  *destination = DdSurfaceOf(data.lpBufferInfo[0].lpCompSurface);
  *source = DdSurfaceOf(data.lpBufferInfo[1].lpCompSurface);
  const auto isUsable = [pdev](const CSurface* surface) { return surface && surface->pdev == pdev && surface->block; };
  return isUsable(*destination) && isUsable(*source) && *destination != *source ? DD_OK : E_INVALIDARG;
}

}  // namespace

// ---- Bob ------------------------------------------------------------------------------------------------------------

BOOL DxvaBobCreate(CDxvaBobDevice* bob, const DXVA_VideoDesc& film) {
  DevLockExpect(bob->pdev->adapter);
  bob->width = film.SampleWidth;
  bob->height = film.SampleHeight;
  // A height below 2 would leave a field without lines. An odd height loses its last line: 481
  // gives fields of 240.
  if (!IsPacked(film.d3dFormat) || !bob->width || bob->width > kLargestSide || bob->height < 2 ||
      bob->height > kLargestSide)
    return FALSE;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.column = kColumnPlain;
  request.format =
      FindFormatById(bob->pdev->adapter->formats, film.d3dFormat == FourCC("YUY2") ? Format::YUY2 : Format::UYVY);
  request.width = bob->width;
  request.height = bob->height / 2;
  bob->work = SurfaceCreate(bob->pdev, &request);
  return bob->work != nullptr;
}

HRESULT DxvaDeinterlaceBlt(CDxvaBobDevice* bob, const DD_RENDERMOCOMPDATA& data) {
  DevLockExpect(bob->pdev->adapter);
  // Of the sources only the first is read.
  constexpr uint32_t kLeast = offsetof(DXVA_DeinterlaceBlt, Source) + sizeof(DXVA_VideoSample);
  CSurface *destination, *source, *work = bob->work;
  if (!data.lpInputData || data.dwInputDataSize < kLeast || !work || !work->block) return E_INVALIDARG;
  if (const HRESULT result = TakeSurfaces(bob->pdev, data, &destination, &source); result != DD_OK) return result;
  const auto& blt = *static_cast<const DXVA_DeinterlaceBlt*>(data.lpInputData);
  RECTL from = blt.SrcRect;
  const RECTL& to = blt.DstRect;
  if (source->format != work->format || source->width < bob->width || source->height < bob->height ||
      !IsWithin(from, bob->width, bob->height) || !IsWithin(to, destination->width, destination->height))
    return E_INVALIDARG;
  const bool isToYuv = destination->format->formatClass == kFormatYuv;
  // In packed YUV two neighbouring pixels share their colours, and the passes move pixels
  // unconverted. Stretching across, or moving by an odd number of pixels, would mix or swap the
  // two colour parts, so only the height may change.
  if (isToYuv &&
      (destination->format != source->format || RectWidth(from) != RectWidth(to) || IsOdd(from.left ^ to.left)))
    return E_INVALIDARG;
  // From lines of the film to lines of the field: 100 to 380 becomes 50 to 190. A single line from
  // an even start, 100 to 101, becomes empty and draws nothing.
  from.top /= 2;
  from.bottom /= 2;
  if (RectIsEmpty(from) || RectIsEmpty(to)) return DD_OK;

  // The first field of a sample is the one that is shown when it starts.
  const DXVA_VideoSample& sample = blt.Source[0];
  const bool isFirst = blt.rtTarget == sample.rtStart;
  // With even lines first, the field shown at rtStart is the even one and the other is odd. Any
  // other sample format counts as odd first.
  const bool isOddField = isFirst != (sample.SampleFormat == DXVA_SampleFieldInterleavedEvenFirst);
  const RECTL field = RectAt(0, 0, static_cast<LONG>(bob->width), static_cast<LONG>(bob->height / 2));
  const RECTL lines = RectAt(0, 0, field.right, 2 * field.bottom);
  if (!VideoProcPass(bob, work, source, field, lines, isOddField, FALSE, 0)) return E_INVALIDARG;

  // Its lines lie between those of the other field.
  const uint32_t half = isOddField ? +Blt3dDesc::FieldSource : 0;
  // A YUV target gets neither the stored controls nor a change of their count; they wait for a
  // blit that converts colours.
  if (isToYuv) {
    if (!VideoProcPass(bob, destination, work, to, from, 0, TRUE, half)) return E_INVALIDARG;
    DdFollowBlt(bob->pdev, destination, false, to);
    return DD_OK;
  }
  Blt3dDesc blit;
  blit.flags = kWholeRows | half;
  blit.source = from;
  blit.destination = blit.drawn = to;
  blit.filterMode = 1;
  CColorConvertProgram program;
  if (VideoControls* controls = source->videoControls; controls && controls->uses) {
    // DxvaProcAmpBlt grants 2 uses, enough for both fields of a frame. After these the film is
    // drawn with its own colours until it is adjusted again. A use is gone even if the drawing
    // fails.
    --controls->uses;
    const ProcAmp procAmp = ControlsOf(*controls);
    if (!ColorConvertSetFormats(&program, work, destination, &procAmp)) return E_INVALIDARG;
    blit.flags |= Blt3dDesc::OwnProgram;
    blit.program = &program;
  }
  return DrawPicture(bob->pdev, destination, work, blit);
}

// ---- ProcAmp --------------------------------------------------------------------------------------------------------

HRESULT DxvaProcAmpBlt(CPdev* pdev, const DD_RENDERMOCOMPDATA& data) {
  DevLockExpect(pdev->adapter);
  CSurface *destination, *source;
  if (!data.lpInputData || data.dwInputDataSize < sizeof(DXVA_ProcAmpControlBlt)) return E_INVALIDARG;
  if (const HRESULT result = TakeSurfaces(pdev, data, &destination, &source); result != DD_OK) return result;
  const auto& blt = *static_cast<const DXVA_ProcAmpControlBlt*>(data.lpInputData);
  // What is no number lies in no range.
  const auto isIn = [](float value, float least, float most) { return value >= least && value <= most; };
  if (!isIn(blt.Brightness, -100, 100) || !isIn(blt.Contrast, 0, 10) || !isIn(blt.Hue, -180, 180) ||
      !isIn(blt.Saturation, 0, 10) || !IsWithin(blt.SrcRect, source->width, source->height) ||
      !IsWithin(blt.DstRect, destination->width, destination->height))
    return E_INVALIDARG;
  const VideoControls controls = {{}, blt.Brightness, blt.Contrast, blt.Hue, blt.Saturation, 2};
  const RECTL &from = blt.SrcRect, &to = blt.DstRect;

  if (destination->format->formatClass != kFormatYuv) {
    if (RectIsEmpty(from) || RectIsEmpty(to)) return DD_OK;
    const ProcAmp procAmp = ControlsOf(controls);
    CColorConvertProgram program;
    if (!ColorConvertSetFormats(&program, source, destination, &procAmp)) return E_INVALIDARG;
    Blt3dDesc blit;
    blit.flags = Blt3dDesc::OwnProgram | kWholeRows;
    blit.source = from;
    blit.destination = blit.drawn = to;
    blit.program = &program;
    return DrawPicture(pdev, destination, source, blit);
  }

  // Films keep their colours; the next frames that are made of them get the new ones.
  const bool hasPlanes = !IsPackedYuv(*source->format);
  // Where the colours lie in planes, neighbouring lines can share them too, so the vertical parity
  // has to match as well.
  if (source->format != destination->format || RectWidth(from) != RectWidth(to) || RectHeight(from) != RectHeight(to) ||
      IsOdd(from.left ^ to.left) || (hasPlanes && IsOdd(from.top ^ to.top)))
    return E_INVALIDARG;
  // Allocated before the copy, so that lack of memory leaves the destination's pixels untouched.
  // The values are stored after it: a failed copy leaves earlier controls in force.
  if (!destination->videoControls && !(destination->videoControls = new VideoControls)) return E_INVALIDARG;
  if (!RectIsEmpty(to)) {
    SurfaceCopyRequest copy;
    copy.source = from;
    copy.destination = to;
    if (!SurfaceCopyPlanes(destination, source, &copy)) return E_INVALIDARG;
    DdFollowBlt(pdev, destination, false, to);
  }
  *destination->videoControls = controls;
  return DD_OK;
}

// ---- What the container says ----------------------------------------------------------------------------------------

namespace {

constexpr DWORD kProcessing = DXVA_VideoProcess_YUV2RGB | DXVA_VideoProcess_StretchX | DXVA_VideoProcess_StretchY;

struct Range {
  DWORD property;
  DXVA_VideoPropertyRange values;
};
// Least, most, default and step. The limits are those that DxvaProcAmpBlt accepts, and the default
// of 5 is what ControlsOf turns into a contrast of 1.
constexpr Range kRanges[] = {
    {DXVA_ProcAmp_Brightness, {-100, 100, 0, 1}},
    {DXVA_ProcAmp_Contrast, {0, 10, 5, 0.01f}},
    {DXVA_ProcAmp_Hue, {-180, 180, 0, 1}},
    {DXVA_ProcAmp_Saturation, {0, 10, 5, 0.01f}},
};
constexpr DWORD kAllControls =
    DXVA_ProcAmp_Brightness | DXVA_ProcAmp_Contrast | DXVA_ProcAmp_Hue | DXVA_ProcAmp_Saturation;

bool IsDescribed(const DXVA_VideoDesc& film) {
  constexpr DWORD kUnknown = 0xFFFFFFFF;
  return film.SampleWidth && film.SampleWidth != kUnknown && film.SampleHeight && film.SampleHeight != kUnknown &&
         film.SampleFormat != kUnknown;
}

// The question and an empty answer, when there is room for both.
template <class Question, class Answer, class Reply>
HRESULT Ask(const DD_RENDERMOCOMPDATA& data, Reply reply) {
  if (!data.lpInputData || data.dwInputDataSize < sizeof(Question) || !data.lpOutputData ||
      data.dwOutputDataSize < sizeof(Answer))
    return E_INVALIDARG;
  auto* answer = static_cast<Answer*>(data.lpOutputData);
  MemFill(answer, 0, sizeof(Answer));
  return reply(*static_cast<const Question*>(data.lpInputData), answer) ? DD_OK : E_INVALIDARG;
}

}  // namespace

HRESULT DxvaDeinterlaceQueryModes(const DD_RENDERMOCOMPDATA& data) {
  switch (data.dwFunction) {
    case kDxvaQueryAvailableModes:
      return Ask<DXVA_VideoDesc, DXVA_DeinterlaceQueryAvailableModes>(data, [](const auto& film, auto* modes) {
        if (!IsPacked(film.d3dFormat)) return false;
        // Counts the one identifier that is filled in, not the whole array.
        modes->Size = sizeof(modes->NumGuids) + sizeof(GUID);
        modes->NumGuids = 1;
        modes->Guids[0] = DXVA_DeinterlaceBobDevice;
        return true;
      });
    case kDxvaQueryModeCaps:
      return Ask<DXVA_DeinterlaceQueryModeCaps, DXVA_DeinterlaceCaps>(data, [](const auto& question, auto* caps) {
        if (question.Guid != DXVA_DeinterlaceBobDevice) return false;
        caps->Size = sizeof(*caps);
        // Another format isn't refused here: the answer then has an output format of zero.
        if (IsPacked(question.VideoDesc.d3dFormat)) caps->d3dOutputFormat = question.VideoDesc.d3dFormat;
        caps->VideoProcessingCaps = kProcessing;
        caps->DeinterlaceTechnology = DXVA_DeinterlaceTech_BOBVerticalStretch;
        return true;
      });
    case kDxvaProcAmpQueryCaps:
      return Ask<DXVA_VideoDesc, DXVA_ProcAmpControlCaps>(data, [](const auto& film, auto* caps) {
        if (!IsDescribed(film) || !IsPacked(film.d3dFormat)) return false;
        *caps = {sizeof(*caps), 0, film.d3dFormat, kAllControls, kProcessing};
        return true;
      });
    case kDxvaProcAmpQueryRange:
      return Ask<DXVA_ProcAmpControlQueryRange, DXVA_VideoPropertyRange>(data, [](const auto& question, auto* values) {
        if (!IsDescribed(question.VideoDesc) || !IsPacked(question.VideoDesc.d3dFormat)) return false;
        for (const Range& range : kRanges) {
          if (range.property != question.ProcAmpControlProp) continue;
          *values = range.values;
          return true;
        }
        return false;
      });
  }
  return E_INVALIDARG;
}
