/*
 * Picks the texture that a texture unit of a pixel program samples. It gathers what the stages and
 * later units want from the texel, then tries the view's surface and after it a converted one
 * until a format record offers all of it.
 */
#include "driver/d3d/pixel/texture_units.h"

namespace {

// FormatTraits::textureUses: colours of texels, and parts of them that other units can take. 16: luminance.
constexpr uint32_t kUseAsColour = 31, kUseLuminance = 16;

// Masks of several readers add up: 9 for one and 6 for another ask for 15.
constexpr uint32_t UsesOf(UnitKind reader) {
  switch (reader) {
    case kUnitMoved: return 3;
    case kUnitByAlphaRed: return 9;
    case kUnitByGreenBlue: return 6;
    case kUnitByProduct:
    case kUnitRow:
    case kUnitProduct:
    case kUnitByColour: return 7;
    default: return 15;
  }
}

}  // namespace

BOOL PixelTexUnitBind(const CPixelProgram& program, uint32_t unit, CSurfaceView* view, bool isFiltered,
                      UnitTexture* texture) {
  const PixelTexUnit& reader = program.units[unit];
  *texture = {};
  if (!view || !UnitReadsTexture(reader.kind)) {
    // Nobody looks there, but the engine wants a texture.
    constexpr SurfaceLayout kOneTexel = {0, 0x32020001, 0x10001, 0, 0};
    texture->layout = kOneTexel;
    // Set only if the unit would have read a texture, which tells the two cases apart.
    texture->isMissing = UnitReadsTexture(reader.kind);
    return TRUE;
  }
  if (!view->surface || view->location <= kViewInSystem || !view->format) return FALSE;

  uint32_t uses = reader.isReadByStages ? kUseAsColour : 0;
  for (uint32_t k = unit + 1; k < program.unitCount; ++k) {
    const PixelTexUnit& other = program.units[k];
    if (reader.users >> k & 1) uses |= UsesOf(other.kind) | (other.hasLuminance ? kUseLuminance : 0);
  }
  const auto read = [&](const CSurface* surface, const CFormatDesc* format) -> BOOL {
    for (uint32_t usage : {kUsageTextureFirst, kUsageTexture}) {
      const CFormatRecord* record = format->records[usage];
      if (!record || (record->traits.textureUses & uses) != uses) continue;
      texture->view = view;
      texture->record = record;
      texture->layout = surface->layouts[usage];
      // Goes by the view's own format, even if a converted surface is bound.
      texture->isDepth = view->format->formatClass == kFormatDepth;
      return TRUE;
    }
    return FALSE;
  };
  const CSurface* surface = isFiltered ? SurfaceViewUseConvertedCube(view) : view->surface;
  // The view may see its surface in another format, which counts as long as the surface wasn't
  // exchanged.
  if (read(surface, surface == view->surface ? view->format : surface->format)) return TRUE;
  const CSurface* converted = SurfaceViewUseConverted(view);
  return converted && read(converted, converted->format);
}
