// Function 4: pictures that are put together from others, and surfaces as the component has to know them for that.
#include "driver/core/geometry.h"
#include "driver/ddvideo/blits.h"
#include "driver/ddvideo/commands/component_blits.h"
#include "driver/ddvideo/commands/component_surfaces.h"
#include "driver/ddvideo/overlay/head_overlay.h"
#include "driver/ddvideo/overlay/overlay.h"
#include "driver/ddvideo/pointer_away.h"
#include "driver/ddvideo/shown_desktop.h"
#include "driver/memory/heap.h"
#include "driver/state/engine_state.h"
#include "driver/surface/dma_transfer.h"

namespace {

// ---- Programs -------------------------------------------------------------------------------------------------------

// 11 bits for each channel, 0x3FF is 1.
constexpr StageConstant Constant(uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha = 0) {
  return {alpha << 16 | red, green << 16 | blue};
}
constexpr CombinerStage Alike(uint32_t input, uint32_t output) { return {1, input, output, input, output, {}}; }
constexpr CombinerStage With(uint32_t input, uint32_t output, StageConstant constant) {
  return {3, input, output, input, output, {constant, {}}};
}

// The third texel says whose line it is.
constexpr FixedStages LinesFrom(uint32_t firstTexel, uint32_t secondTexel) {
  return {4,
          {Alike(0, firstTexel), Alike(0x20, secondTexel), Alike(0x60, 0x200401),
           With(0x2838040, 0x405C00, Constant(0x200, 0x200, 0x200, 0x200))}};
}
constexpr uint32_t kIntoResult = 0x400400, kIntoOther = 0x500400;
constexpr FixedStages kEvenLines = LinesFrom(kIntoResult, kIntoOther), kOddLines = LinesFrom(kIntoOther, kIntoResult);

constexpr FixedStages kPlain = {1, {{0, 0, 0x400400, 0, 0, {}}}};
constexpr FixedStages kGrey = {1, {Alike(0, 0x400401)}};

// One colour from each texel.
constexpr FixedStages JoinedBy(uint32_t channel) {
  return {3,
          {With(0x7010000, 0x400000 | channel, Constant(0x3FF, 0, 0)),
           With(0x7010020, 0x400800 | channel, Constant(0, 0x3FF, 0)),
           With(0x7010060, 0x400800 | channel, Constant(0, 0, 0x3FF))}};
}
constexpr FixedStages kJoined = JoinedBy(1), kJoinedDeep = JoinedBy(3);

// Samples of ten bits as texels of two bytes: the upper one counts 256 times as much, and a quarter of all is shown.
constexpr FixedStages kTenBits = {5,
                                  {With(0x7000000, 0x500000, Constant(0, 0, 0x100)),
                                   {3, 0x7000000, 0x460004, 0x7000000, 0x460000, {Constant(0, 0, 0x3FF), {}}},
                                   Alike(0x80, 0x460400), Alike(0x14080, 0x400C00),
                                   {0, 0x80, 0x400401, 0x80, 0x400400, {}}}};

// ---- Texture units --------------------------------------------------------------------------------------------------

constexpr uint32_t kTwoBytes = 0x22, kSixteenBits = 0x21;  // format codes of textures

// Pictures that another one is made of.
class CVideoTexSet3 final : public CBlitTexSet {
 public:
  void Add(CSurface* surface, const RECTL& area) {
    sources[count_].surface = surface;
    sources[count_++].area = area;
    dirty = TRUE;
  }
  BOOL Build() override {
    constexpr uint32_t kFormat = 0x3F000000, kBothWraps = 0x3F;
    if (!CBlitTexSet::Build()) return FALSE;
    for (uint32_t k = 0; k < unitCount; ++k) {
      uint32_t& word = units[k].words.widthFormat;
      if (deepFormat && sources[k].surface->bitsPerPixel == 16) word = (word & ~kFormat) | deepFormat << 24;
    }
    if (isLastRepeated) units[unitCount - 1].words.wrap &= ~kBothWraps;
    return TRUE;
  }

  uint32_t deepFormat = 0;  // of sources with 16 bits a pixel; 0: their own
  BOOL isLastRepeated = FALSE;

 private:
  uint32_t count_ = 0;
};

// A column of two texels, of which the first one is white.
CSurface* MarkerOf(CPdev* pdev, CSurface** marker) {
  if (*marker && (*marker)->block) return *marker;
  delete *marker;
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.column = kColumnPlain;
  request.format = FindFormatById(pdev->adapter->formats, Format::L8);
  request.width = 1;
  request.height = 2;
  *marker = SurfaceCreate(pdev, &request);
  if (!*marker) return nullptr;
  uint8_t* texels = SurfaceLock(*marker, kLockWrite, nullptr);
  if (texels) {
    texels[0] = 255;
    texels[SurfaceGetPitch(*marker)] = 0;
  }
  SurfaceUnlock(*marker);
  if (texels) return *marker;
  delete *marker;
  return *marker = nullptr;
}

// ---- Operations -----------------------------------------------------------------------------------------------------

HRESULT CopyLines(CPdev* pdev, const ComponentBlit& blit, bool isEven, CSurface** marker) {
  if (blit.source == blit.target ||
      (blit.source->format->formatClass == kFormatYuv && blit.source->format != blit.target->format))
    return E_INVALIDARG;
  CSurface* lines = MarkerOf(pdev, marker);
  if (!lines) return E_OUTOFMEMORY;
  CVideoTexSet3 textures;
  textures.Add(blit.target, blit.to);
  textures.Add(blit.source, blit.from);
  textures.Add(lines, {0, blit.to.top, 1, blit.to.bottom});
  textures.isLastRepeated = TRUE;
  if (blit.target->format->formatClass == kFormatYuv) textures.deepFormat = kTwoBytes;
  CVideoStageProgram program(isEven ? kEvenLines : kOddLines);
  return ComponentBlitDraw(pdev, blit, {&textures, &program});
}

HRESULT Stretch(CPdev* pdev, const ComponentBlit& blit, uint32_t flags) {
  XferRequest request;
  BlitDescInit(&request, XferRequest::Blit3d);
  Blt3dDesc& stretch = request.blit3d;
  if (flags & kProcessFilterNone) stretch.flags = Blt3dDesc::FieldMode;
  else if (flags & kProcessFilterLinear) stretch.filterMode = 1;
  else if (flags & kProcessFilterBest) stretch.filterMode = 2;
  stretch.flips = (flags & kProcessMirrorX ? 1 : 0) | (flags & kProcessMirrorY ? 2 : 0);
  stretch.source = blit.from;
  stretch.destination = blit.to;
  stretch.drawn = blit.drawn;
  return ComponentBlitRun(pdev, blit, &request);
}

HRESULT DrawOne(CPdev* pdev, const ComponentBlit& blit, const FixedStages& stages, uint32_t deepFormat,
                uint32_t mask = ~0u) {
  if (blit.source == blit.target) return E_INVALIDARG;
  CVideoTexSet3 textures;
  textures.Add(blit.source, blit.from);
  textures.deepFormat = deepFormat;
  CVideoStageProgram program(stages);
  return ComponentBlitDraw(pdev, blit, {&textures, &program, mask});
}

HRESULT JoinPlanes(CPdev* pdev, const VideoProcessBlock& block, const ComponentBlit& blit) {
  CSurface* planes[3];
  for (uint32_t k = 0; k < 3; ++k) {
    planes[k] = ComponentSurfaceFind(pdev, block.planes[k]);
    if (!planes[k] || planes[k] == blit.target || planes[k]->width < static_cast<uint32_t>(blit.from.right) ||
        planes[k]->height < static_cast<uint32_t>(blit.from.bottom))
      return E_INVALIDARG;
  }
  if (!(block.flags & kProcessJoinPlanes)) {
    const FormatChannels& masks = blit.target->format->masks;
    if (blit.target->bitsPerPixel != 32) return E_INVALIDARG;
    const uint32_t channels[] = {masks.red, masks.green, masks.blue};
    HRESULT result = DD_OK;
    for (uint32_t k = 0; k < 3 && result == DD_OK; ++k) {
      ComponentBlit one = blit;
      one.source = planes[k];
      result = DrawOne(pdev, one, kTenBits, kTwoBytes, channels[k]);
    }
    return result;
  }
  CVideoTexSet3 textures;
  for (CSurface* plane : planes) textures.Add(plane, blit.from);
  textures.deepFormat = kSixteenBits;
  const uint32_t depth = planes[0]->bitsPerPixel;
  CVideoStageProgram program(depth == 8 ? kJoined : depth == 16 ? kJoinedDeep : kPlain);
  return ComponentBlitDraw(pdev, blit, {&textures, &program});
}

// The same surface three times, each one byte farther on.
HRESULT Unpack(CPdev* pdev, const ComponentBlit& blit) {
  if (blit.source->bitsPerPixel != 8 || blit.target->bitsPerPixel != 32 ||
      RectWidth(blit.from) != 3 * RectWidth(blit.to) || RectHeight(blit.from) != RectHeight(blit.to))
    return E_INVALIDARG;
  constexpr uint32_t kFromFirstByte = 1;  // columns are read from the start of a pixel on
  CVideoTexSet3 textures;
  for (LONG k = 0; k < 3; ++k) textures.Add(blit.source, RectMoved(blit.from, k, 0));
  CVideoStageProgram program(kJoined);
  return ComponentBlitDraw(pdev, blit, {.textures = &textures, .program = &program, .fieldMode = kFromFirstByte});
}

// ---- Memory ---------------------------------------------------------------------------------------------------------

// Pixels as the 2D engine finds them.
struct EngineImage {
  explicit EngineImage(CSurface* of)
      : surface(of),
        address(of->layouts[kUsageEngine2d].placement + of->engineOffset),
        words(of->layouts[kUsageEngine2d].widthFormat) {}
  EngineImage() = default;

  CSurface* surface = nullptr;  // whose memory it is
  uint32_t address = 0, words = 0;
};

constexpr uint32_t kInMemory = kSideNonLocalMemory | kSideBusMemory;

// Lines that the component names by their address. The engine would reach anybody's memory: it has to be a surface's.
BOOL FindLines(CPdev* pdev, const VideoProcessSide& side, const RECTL& area, EngineImage* image) {
  const uint32_t bytes = side.bitsPerPixel / 8, right = static_cast<uint32_t>(area.right),
                 bottom = static_cast<uint32_t>(area.bottom);
  if ((bytes != 1 && bytes != 2 && bytes != 4) || side.bitsPerPixel % 8 || area.left < 0 || area.top < 0 ||
      RectIsEmpty(area))
    return FALSE;
  const uint32_t columns = side.pitch / bytes;
  if (side.pitch % (SurfaceAlignUnit() * bytes) || columns < right || columns > kLargestSide || bottom > kLargestSide)
    return FALSE;
  const auto space = side.qualifiers & kSideBusMemory ? AddressSpace::Bus : AddressSpace::NonLocal;
  image->address = (side.address & ~3u) | static_cast<uint32_t>(space);
  image->words = columns | static_cast<uint32_t>(Tiling::Linear) << 16 | (bytes == 4 ? 3 : bytes) << 28;
  image->surface = ComponentSurfaceAround(pdev, image->address, uint64_t{side.pitch} * bottom);
  return image->surface != nullptr;
}

void CopyPixels(CPdev* pdev, const EngineImage& to, const EngineImage& from, const RECTL& target, const RECTL& source) {
  constexpr uint32_t kCopyMix = 12, kSourceSlot = 2;
  CEngineStateOwner* owner = pdev->engineState;
  SurfaceSync(from.surface);
  SurfaceResolveRendering(to.surface);
  Reset3dEngineMode(owner, kUseBy2d);
  CHw3dShadow* shadow = owner->transfers;
  TargetBlock& words = shadow->target;
  words.control = kOperationCopy | kCopyMix << kControlMixShift | kSourceSlot << kControlSourceShift;
  words.writeMask = 0xFFFFFFFF;
  words.source = PackXY16(source.left, source.top);
  words.destination = PackXY16(target.left, target.top);
  words.size = PackXY16(RectWidth(target), RectHeight(target));
  words.addresses[0] = to.address;
  words.layouts[0] = to.words;
  words.addresses[kSourceSlot] = from.address;
  words.layouts[kSourceSlot] = from.words;
  ShadowDirty& dirty = shadow->dirty[0];
  dirty.kind = kEmitCopy;
  dirty.alternateTarget = 1;
  dirty.groups[0] |= kGroupControl | kGroupWriteMask | kGroupTarget | kGroupRectangle;
  EngineStateEmit(owner, shadow, 0, 0);
  owner->ring->MarkedKick();
  to.surface->block->lastUse = from.surface->block->lastUse = kUnfencedUse;
  SurfaceMarkWritten(to.surface);
}

// An address with all that a query has answered stands for the surface, which may have its pixels in an order of its
// own.
void FindSurface(CPdev* pdev, VideoProcessSide* side) {
  CSurface* surface = side->qualifiers & kInMemory ? ComponentSurfaceAround(pdev, side->address, 1) : nullptr;
  const bool isOnBus = side->qualifiers & kSideBusMemory;
  uint32_t address;
  if (!surface || isOnBus != ((side->address & 3) == static_cast<uint32_t>(AddressSpace::Bus)) ||
      !ComponentAddressOf(surface, &address) || address != side->address || SurfaceGetPitch(surface) != side->pitch ||
      surface->bitsPerPixel != side->bitsPerPixel)
    return;
  side->surface = ComponentSurfaceName(pdev, surface);
  side->qualifiers = kSideSurface;
}

HRESULT CopyMemory(CPdev* pdev, const DD_BLTDATA& data, VideoProcessBlock block) {
  if ((block.source.qualifiers | block.destination.qualifiers) & kSideRefused) return E_INVALIDARG;
  FindSurface(pdev, &block.source);
  FindSurface(pdev, &block.destination);
  ComponentBlit blit;
  const ComponentSide source = {block.source.surface, block.sourceRectangle},
                      target = {block.destination.surface, block.targetRectangle};
  if (!((block.source.qualifiers | block.destination.qualifiers) & kInMemory)) {
    if (!ComponentBlitTake(pdev, data, source, target, &blit) ||
        blit.source->bitsPerPixel != blit.target->bitsPerPixel || RectWidth(blit.from) != RectWidth(blit.to) ||
        RectHeight(blit.from) != RectHeight(blit.to))
      return E_INVALIDARG;
    XferRequest request;
    BlitDescInit(&request, XferRequest::Copy);
    request.copy.destination = blit.drawn;
    request.copy.source = RectMoved(blit.drawn, blit.from.left - blit.to.left, blit.from.top - blit.to.top);
    return ComponentBlitRun(pdev, blit, &request);
  }

  // A side in memory has no surface, so its rectangle is that of the block.
  EngineImage from, to;
  RECTL fromArea = block.sourceRectangle, toArea = block.targetRectangle;
  const auto find = [&](const VideoProcessSide& side, const DD_SURFACE_LOCAL* own, RECTL* area, EngineImage* image) {
    if (side.qualifiers & kInMemory) return FindLines(pdev, side, *area, image);
    CSurface* surface = ComponentBlitSurface(pdev, own, side.surface);
    if (!surface || !surface->block || SurfaceIsSystemMemory(surface) || surface->location == kLocationTexture ||
        !SurfaceHolds(surface, *area, TransferBy::Engine))
      return FALSE;
    *image = EngineImage(surface);
    return TRUE;
  };
  constexpr uint32_t kPixelBytes = 3u << 28;
  if (!find(block.source, data.lpDDSrcSurface, &fromArea, &from) ||
      !find(block.destination, data.lpDDDestSurface, &toArea, &to) || RectWidth(fromArea) != RectWidth(toArea) ||
      RectHeight(fromArea) != RectHeight(toArea) || ((from.words ^ to.words) & kPixelBytes))
    return E_INVALIDARG;
  if (DdScreenHolds(pdev, to.surface)) return DDERR_WASSTILLDRAWING;
  const bool isDesktop = to.surface->surfaceFlags & kSurfaceShowsDesktop;
  {
    CPointerAway pointer(pdev, to.surface, from.surface, &toArea, &fromArea);
    if (isDesktop || from.surface->surfaceFlags & kSurfaceShowsDesktop) DdPrimaryPull(pdev);
    CopyPixels(pdev, to, from, toArea, fromArea);
    if (isDesktop) DdPrimaryPush(pdev, &toArea);
  }
  DdFollowBlt(pdev, to.surface, isDesktop, toArea);
  return DD_OK;
}

// ---- What the component asks about surfaces -------------------------------------------------------------------------

HRESULT Describe(CPdev* pdev, const DD_SURFACE_LOCAL* local, VideoProcessSide* side) {
  CSurface* surface = ComponentBlitSurface(pdev, local, 0);
  if (!surface || !ComponentAddressOf(surface, &side->address)) return E_INVALIDARG;
  side->surface = ComponentSurfaceName(pdev, surface);
  side->offset = ComponentSurfaceOffset(pdev, surface);
  side->pitch = SurfaceGetPitch(surface);
  side->bitsPerPixel = static_cast<uint16_t>(surface->bitsPerPixel);
  return side->surface ? DD_OK : E_OUTOFMEMORY;
}

// Whatever doesn't draw.
HRESULT ServeSource(CPdev* pdev, CSurface* source, VideoProcessBlock* block) {
  constexpr uint32_t kPlanes[] = {kProcessSetPlane0, kProcessSetPlane1, kProcessSetPlane2};
  const uint32_t flags = block->flags;
  if (flags & kProcessPin) {
    if (!source) return E_INVALIDARG;
    return ComponentSurfacePin(pdev, source) ? DD_OK : S_FALSE;
  }
  if (flags & kProcessUnpin) {
    if (source) ComponentSurfaceUnpin(pdev, source);
    return DD_OK;
  }
  if (flags & kProcessShow) {
    if (source && source->surfaceFlags & kSurfaceOverlay) HeadOverlayFilmChanged(pdev, source);
    return DD_OK;
  }
  if (flags & kProcessNothing) return DD_OK;
  for (uint32_t k = 0; k < 3; ++k) {
    if (!(flags & kPlanes[k])) continue;
    if (!source) return E_INVALIDARG;
    block->planes[k] = ComponentSurfaceName(pdev, source);
    return block->planes[k] ? DD_OK : E_OUTOFMEMORY;
  }
  return E_NOTIMPL;
}

}  // namespace

HRESULT VideoCmdBltDispatch(CPdev* pdev, const DD_BLTDATA& data, uint32_t command, CSurface** marker) {
  constexpr uint32_t kQueries = kProcessQuerySource | kProcessQueryDestination,
                     kLines = kProcessEvenLines | kProcessOddLines;
  constexpr uint32_t kStretches = kProcessMirrorX | kProcessMirrorY | kProcessStretch;
  constexpr uint32_t kServices = kProcessPin | kProcessUnpin | kProcessShow | kProcessNothing | kProcessSetPlane0 |
                                 kProcessSetPlane1 | kProcessSetPlane2;
  constexpr uint32_t kJoins = kProcessJoinPlanes | kProcessJoinDeepPlanes;
  VideoProcessBlock block;
  if (!ReadCommand(command, &block)) return E_INVALIDARG;
  const uint32_t flags = block.flags;
  if (flags & kQueries) {
    HRESULT result = flags & kProcessQuerySource ? Describe(pdev, data.lpDDSrcSurface, &block.source) : DD_OK;
    if (result == DD_OK && flags & kProcessQueryDestination)
      result = Describe(pdev, data.lpDDDestSurface, &block.destination);
    return result == DD_OK && !WriteCommand(command, block) ? E_INVALIDARG : result;
  }
  const bool copies =
      (block.source.qualifiers | block.destination.qualifiers) & (kInMemory | kSideSurface | kSideRefused);
  if (!(flags & (kLines | kStretches)) && copies) return CopyMemory(pdev, data, block);
  if (!(flags & (kLines | kStretches | kProcessGrey)) && flags & kServices) {
    const HRESULT result = ServeSource(pdev, ComponentBlitSurface(pdev, data.lpDDSrcSurface, 0), &block);
    return result == DD_OK && !WriteCommand(command, block) ? E_INVALIDARG : result;
  }

  // Planes are the sources of what they are joined to.
  const bool joins = !(flags & (kLines | kStretches | kProcessGrey)) && flags & kJoins;
  ComponentBlit blit;
  if (!ComponentBlitTake(pdev, data, {joins ? block.planes[0] : block.source.surface, block.sourceRectangle},
                         {block.destination.surface, block.targetRectangle}, &blit))
    return E_INVALIDARG;
  if (flags & kLines) return CopyLines(pdev, blit, !(flags & kProcessOddLines), marker);
  if (flags & kStretches) return Stretch(pdev, blit, flags);
  if (flags & kProcessGrey) return DrawOne(pdev, blit, kGrey, 0);
  if (joins) return JoinPlanes(pdev, block, blit);
  if (flags & kProcessDeepGrey) return DrawOne(pdev, blit, kTenBits, kTwoBytes);
  return flags & kProcessUnpack ? Unpack(pdev, blit) : E_INVALIDARG;
}
