// Function 9: pictures of greys on the desktop, with or without a palette.
#include "driver/core/geometry.h"
#include "driver/ddvideo/commands/component_blits.h"
#include "driver/ddvideo/commands/component_surfaces.h"
#include "driver/memory/heap.h"
#include "platform/board.h"

namespace {

constexpr uint32_t kByte = 0x12, kTwoBytes = 0x22, kSixteenBits = 0x21;  // format codes of textures
constexpr uint32_t kNearest = 0x1000, kFiltered = 0x1012;

// Replaces bits 24-29 and keeps the rest of the word, so it has to come after SetTexture, which
// writes the surface's own format.
void SetFormat(StageRecord* words, uint32_t code) {
  words->widthFormat = (words->widthFormat & ~0x3F000000u) | code << 24;
}

// A picture, maybe with its palette: the picture's texel then says where to look there.
class CVideoTexSet4 final : public CTexUnitSet {
 public:
  CVideoTexSet4(CSurface* source, const RECTL& area, CSurface* palette, bool isDeep)
      : source_(source), palette_(palette), area_(area), isDeep_(isDeep) {
    dirty = TRUE;
  }
  void SetSourceMode(uint32_t serial) override {
    // The drawing reads both surfaces, so the memory of both is marked with its serial.
    for (CSurface* surface : {source_, palette_})
      if (surface && surface->block) surface->block->lastUse = serial;
  }
  void Release() override {
    SurfaceSync(source_);
    if (palette_) SurfaceSync(palette_);
  }
  BOOL Build() override;
  CSurface* SourceOf(uint32_t unit) const override { return unit ? nullptr : source_; }

 private:
  // What both units have in common. Build changes the filter and the format afterwards where it
  // needs others.
  static void Take(TexUnit* unit, const SurfaceLayout& layout, uint32_t control) {
    unit->words.control = control;
    unit->words.levels = kNearest;
    unit->words.wrap = 0x49;
    unit->words.SetTexture(layout.placement, layout.widthFormat, layout.heightDepth);
    unit->width = layout.Width();
    unit->height = layout.Height();
  }

  CSurface *source_, *palette_;
  RECTL area_;
  bool isDeep_;
};

// Sets up one unit for the picture and, with a palette, a second one that is looked up by the
// first one's texel.
BOOL CVideoTexSet4::Build() {
  constexpr uint32_t kPicture = 0x40101, kNamesEntry = 0x40401, kPalette = 0x840104;
  coordMask = 0x1000;
  unitCount = palette_ ? 2 : 1;
  TexUnit& picture = units[0];
  Take(&picture, source_->layouts[kUsageBlitSource], palette_ ? kNamesEntry : kPicture);
  // The sizes are divisors below.
  if (!picture.width || !picture.height) return FALSE;
  const auto width = static_cast<float>(picture.width), height = static_cast<float>(picture.height);
  // The area in fractions of the texture: a left edge of 64 in a width of 256 becomes 0.25, and
  // 128 pixels across become 0.5.
  picture.left = static_cast<float>(area_.left) / width;
  picture.top = static_cast<float>(area_.top) / height;
  picture.across = static_cast<float>(RectWidth(area_)) / width;
  picture.down = static_cast<float>(RectHeight(area_)) / height;
  if (!palette_) {
    // Only without a palette may texels be mixed: halfway between the indices 10 and 20 lies 15,
    // whose entry may be quite another grey.
    picture.words.levels = kFiltered;
    if (isDeep_) SetFormat(&picture.words, kSixteenBits);
    return TRUE;
  }
  SetFormat(&picture.words, source_->bitsPerPixel == 8 ? kByte : kTwoBytes);
  // The entries are read from the palette's companion, so this needs a surface that IsPalette has
  // accepted.
  Take(&units[1], palette_->bufferPair.companion->layouts[kUsageTexture], kPalette);
  if (palette_->bitsPerPixel == 16) SetFormat(&units[1].words, kSixteenBits);
  units[1].width = units[1].height = 1;
  return TRUE;
}

constexpr FixedStages Showing(uint32_t input, uint32_t channel) {
  return {1, {{0, input, 0x400400 | channel, 0, 0, {}}}};
}
// Programs keep a reference to their table, so the tables have to outlive them; these constants
// do.
constexpr FixedStages kAsItIs = Showing(0, 0), kDeep = Showing(0, 3), kByPalette = Showing(0x40, 1),
                      kByDeepPalette = Showing(0x40, 3);

// One row of 256 entries, of one or two bytes. The companion has to be another surface, and memory
// has to be there, since Build uses them without asking.
BOOL IsPalette(const CSurface* surface) {
  return surface->width == 256 && surface->height == 1 && (surface->bitsPerPixel == 8 || surface->bitsPerPixel == 16) &&
         surface->bufferPair.companion && surface->bufferPair.companion != surface && surface->block;
}

uint32_t QuarterTurns(const VideoPresentBlock& block) {
  if (!(block.flags & kPresentTurned)) return 0;
  const uint32_t named = block.flags & kPresentTurn90    ? 1
                         : block.flags & kPresentTurn180 ? 2
                         : block.flags & kPresentTurn270 ? 3
                                                         : 0;
  // A named turn and an angle add up: 90 degrees named and an angle of 270 give 1 + 3, which is no
  // turn. The 4 keeps negative angles above zero: -90 gives -1 + 4 = 3. Angles between quarters
  // are cut, so 100 counts as 90.
  return (named + static_cast<uint32_t>(block.angle % 360 / 90 + 4)) & 3;
}

HRESULT Draw(CPdev* pdev, const DD_BLTDATA& data, const VideoPresentBlock& block) {
  ComponentBlit blit;
  CSurface* palette = nullptr;
  // The source may be named by the block, while the 0 makes the target the blit's own surface.
  // Both being the same is refused, because the drawing would read what it is writing.
  if (!ComponentBlitTake(pdev, data, {block.source.surface, block.sourceRectangle}, {0, block.targetRectangle},
                         &blit) ||
      blit.source == blit.target)
    return E_INVALIDARG;
  const uint32_t depth = blit.source->bitsPerPixel;
  if (block.palette.surface) {
    palette = ComponentSurfaceFind(pdev, block.palette.surface);
    // The name has to be one that was handed out. Pictures of more than 16 bits don't hold
    // indices.
    if (!palette || !IsPalette(palette) || depth > 16) return E_INVALIDARG;
  }
  // Greys of 16 bits count as such only if the block says so; otherwise the surface is drawn in
  // its own format.
  const bool isDeep = !palette && depth == 16 && block.flags & kPresentHighBytes;
  if (blit.source->format->formatClass == kFormatYuv) return E_INVALIDARG;
  CVideoTexSet4 textures(blit.source, blit.from, palette, isDeep);
  CVideoStageProgram program(palette  ? palette->bitsPerPixel == 8 ? kByPalette : kByDeepPalette
                             : isDeep ? kDeep
                                      : kAsItIs);
  const HRESULT result =
      ComponentBlitDraw(pdev, blit, {.textures = &textures, .program = &program, .rotation = QuarterTurns(block)});
  // Only after the desktop was drawn. The result is ignored, because the blit itself has succeeded
  // by then.
  if (result == DD_OK && (isDeep || (palette && palette->bitsPerPixel == 16)))
    DeepGreysShow(pdev, blit, palette, QuarterTurns(block));
  return result;
}

HRESULT Describe(CPdev* pdev, const DD_SURFACE_LOCAL* local, VideoPresentSide* side) {
  CSurface* surface = ComponentBlitSurface(pdev, local, 0);
  uint32_t address;
  // The address is asked for first, so a surface without one gets no name.
  if (!surface || !ComponentAddressOf(surface, &address)) return E_INVALIDARG;
  *side = {ComponentSurfaceName(pdev, surface), address, ComponentSurfaceOffset(pdev, surface)};
  // A name of 0 means that the list couldn't grow.
  return side->surface ? DD_OK : E_OUTOFMEMORY;
}

}  // namespace

// One block can ask for several things, which are done in a fixed order: the key, the queries,
// then the drawing.
HRESULT GreyCommandRun(CPdev* pdev, const DD_BLTDATA& data, uint32_t command) {
  VideoPresentBlock block;
  if (!(pdev->shared->boardFeatures & kFeatureCommandSurface9) || !ReadCommand(command, &block)) return E_INVALIDARG;
  if (block.flags & kPresentSetKey) {
    CSurface* source = ComponentBlitSurface(pdev, data.lpDDSrcSurface, 0);
    if (!source) return E_INVALIDARG;
    // The key is set on the blit's own source, even if the block names another one for the
    // drawing.
    SurfaceSetSrcBltKey(source, block.key);
  }
  if (block.flags & (kPresentQuerySource | kPresentQueryPalette)) {
    HRESULT result = block.flags & kPresentQuerySource ? Describe(pdev, data.lpDDSrcSurface, &block.source) : DD_OK;
    if (result == DD_OK && block.flags & kPresentQueryPalette)
      result = Describe(pdev, data.lpDDDestSurface, &block.palette);
    if (result != DD_OK) return result;
    // Nothing is written unless every query succeeded. A drawing in the same block then uses the
    // names that were just filled in.
    if (!WriteCommand(command, block)) return E_INVALIDARG;
  }
  return block.flags & kPresentDraw ? Draw(pdev, data, block) : DD_OK;
}
