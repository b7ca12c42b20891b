/*
 * Draws patterned lines and areas for OpenGL clients through an extra texture. PatternOf decides
 * whether the next draw has a pattern, CD3dHelperSurfaces::Get brings the texture up to date, and
 * PatternUnit sets up the unit that reads it. Pixels to leave out hold the key colour, which Fill
 * writes and PatternUnit gives to the unit, so both have to use the same value. Textures are made
 * when first needed and filled again only when the pattern changes.
 */
#include "driver/d3d/pixel/patterns.h"

#include "driver/core/settings.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/render_state.h"
#include "driver/state/engine_state.h"
#include "driver/surface/texture_set.h"
#include "driver/surface/transfer.h"

namespace {

constexpr uint32_t kMasked = 0xD9D9D9D9;  // a texel, and the key
constexpr uint32_t kLinePatternBits = 16;

}  // namespace

PatternKind PatternOf(const CD3dContext& context) {
  if (context.clientKind != kClientOpenGl) return kNoPattern;
  const CD3dRenderState& state = *context.state;
  const VertexState& vertex = state.vertex;
  // Vertex shaders have no coordinates for it.
  if (vertex.clientFlags.shaderByHandle) return kNoPattern;
  const uint32_t kind = vertex.modes.primitive;
  if (kind >= kLineList && kind <= kLineLoop) {
    // The client's flag isn't enough: bit 0 of the setting has to be on as well.
    const BOOL isOn =
        vertex.clientFlags.lineStipple && SettingValue(context.adapter->settings, Setting::LineStipple) & 1;
    return !isOn ? kNoPattern : kind == kLineList ? kLinePattern : kStripPattern;
  }
  const BOOL isArea = kind >= kTriangleList && kind <= kQuadStrip && vertex.modes.fill == kFillSolid;
  return isArea && state.values[D3DRENDERSTATE_STIPPLEENABLE] ? kAreaPattern : kNoPattern;
}

// `context_` is null until the first Get, but a handle exists only after that, so the test of the
// handle has to come first. The context must still exist here if there is a handle.
CD3dHelperSurfaces::~CD3dHelperSurfaces() {
  for (const Texture* texture : {&lines_, &areas_}) {
    if (texture->handle && context_->record) D3dHandleDestroy(context_->record, kViewCompanion, texture->handle);
    delete texture->surface;
  }
}

BOOL CD3dHelperSurfaces::Create(Texture* texture, uint32_t width, uint32_t height) {
  CSurfaceRequest request;
  request.format = FindFormatById(context_->adapter->formats, Format::A8R8G8B8);
  request.column = kColumnTexture;
  request.flags = kSurfaceNoCompanion | kSurfaceLocal;
  request.usageWord = kUseOwnMemory | kUseParentMemory;
  request.width = width;
  request.height = height;
  CPdev* pdev = context_->Device();
  if (!pdev || !context_->record || !request.format) return FALSE;
  // A surface from an earlier try, whose view couldn't be made, is used again.
  if (!texture->surface && !(texture->surface = SurfaceCreate(pdev, &request))) return FALSE;
  const uint32_t handle = HandleTableNextFree(&context_->record->views[kViewCompanion]);
  CSurfaceView* view = D3dViewFindOrCreate(context_->record, kViewCompanion, handle);
  if (!view) return FALSE;
  BuildSurfaceView(view, texture->surface);
  // Set last, so that after a failure Get finds no handle and tries again.
  texture->handle = handle;
  return TRUE;
}

// Bit 0 of a row is its first texel, and a set bit keeps the pixel: 0x0000FFFF keeps texels 0 to
// 15 and masks 16 to 31. The buffer is sized for the larger texture, the one for areas.
BOOL CD3dHelperSurfaces::Fill(Texture* texture, const uint32_t* rows) {
  CSurface* surface = texture->surface;
  uint32_t texels[kRows * kRows];
  for (uint32_t y = 0; y < surface->height; ++y)
    for (uint32_t x = 0; x < surface->width; ++x) texels[y * surface->width + x] = rows[y] >> x & 1 ? 0 : kMasked;
  SurfaceUploadRequest upload;
  upload.flags = SurfaceUploadRequest::WholeSurface;
  upload.clientAddress = reinterpret_cast<uint8_t*>(texels);
  upload.clientPitch = surface->width * 4;
  upload.clientFormat = surface->format->id;
  // A failed upload clears this, so the next Get fills the texture again even if the pattern is
  // the same.
  texture->isFilled = SurfaceUpload(surface, upload);
  if (!texture->isFilled) return FALSE;
  for (uint32_t y = 0; y < surface->height; ++y) texture->rows[y] = rows[y];
  // Units that have read it before look again.
  constexpr uint32_t kAllUnits = 0xFFF;
  surface->viewFlags &= ~kUnitsStale;
  context_->adapter->engineState->pendingStages = kAllUnits;
  return TRUE;
}

CSurfaceView* CD3dHelperSurfaces::Get(CD3dContext* context, PatternKind kind) {
  context_ = context;
  const BOOL isArea = kind == kAreaPattern;
  Texture& texture = isArea ? areas_ : lines_;
  const uint32_t* values = context->state->values;
  uint32_t rows[kRows];
  const uint32_t width = isArea ? kRows : kLinePatternBits, height = isArea ? kRows : 1;
  // The first row of an area's pattern is the lowest one.
  for (uint32_t y = 0; y < height; ++y)
    rows[y] = isArea ? values[D3DRENDERSTATE_STIPPLEPATTERN00 + kRows - 1 - y] : values[D3DRS_LINEPATTERN] & 0xFFFF;
  if (!texture.handle && !Create(&texture, width, height)) return nullptr;
  // `isFilled` is needed besides the comparison: `texture.rows` starts as zeros, so a pattern of
  // zeros would match a texture that was never filled. Only `height` rows are compared, as the
  // others of `rows` aren't set for lines.
  const BOOL isSame = texture.isFilled && !__builtin_memcmp(texture.rows, rows, height * sizeof *rows);
  if (!isSame && !Fill(&texture, rows)) return nullptr;
  return context->FindView(kViewCompanion, texture.handle);
}

// Overwrites both outputs completely. The texture has to come from Get with the same kind; any
// kind but area and strip is handled as a line list.
void PatternUnit(PatternKind kind, CSurfaceView* texture, uint32_t pipe, StageRecord* words, StageInputs* inputs) {
  constexpr uint32_t kDividedByFourth = 5, kLeastBias = 0x1C0, kLastLevel = 15;
  const CSurface& surface = *texture->surface;
  const uint32_t usage = texture->format->records[kUsageTextureFirst] ? kUsageTextureFirst : kUsageTexture;
  *words = {};
  words->control = 1u << pipe | kDividedByFourth << 16;
  words->levels = 0x1000 | kLeastBias << 16;
  words->wrap = kLastLevel << 28;
  words->SetTexture(surface.layouts[usage].placement, surface.layouts[usage].widthFormat,
                    surface.layouts[usage].heightDepth);
  TexUnitSetKey(words, texture->format, kMasked);

  *inputs = {};
  inputs->texture = texture;
  inputs->word.coordinateSet = kind == kAreaPattern ? 8 : 9;
  // The product puts the same source into each of four hexadecimal digits, as a source of 2 would
  // give 0x2222.
  inputs->word.sources = 0x1111u * (kind == kAreaPattern    ? kFromScreen
                                    : kind == kStripPattern ? kFromStrip
                                                            : kFromLine);
}
