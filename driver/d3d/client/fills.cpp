// The engine computes buffers of OpenGL programs: a rectangle over all of one, made of those that the texture units
// read.
#include <algorithm>

#include "driver/d3d/client/commands.h"
#include "driver/d3d/validation.h"
#include "driver/draw2d/rectangle3d.h"
#include "driver/surface/transfer.h"

namespace {

struct Attribute { uint32_t w, z, y, x; };

uint32_t* PutCorners(uint32_t* at, uint32_t index, const Attribute (&corners)[3]) {
  for (uint32_t k = 0; k < 3; ++k) {
    const bool draws = index == kPktVertexX && k == 2;
    *at++ = PacketHeader(static_cast<uint8_t>(kPktVertex0 + k), kPktVertexZ, draws ? kPktVertexYLast : kPktVertexY,
                         static_cast<uint8_t>(index));
    __builtin_memcpy(at, &corners[k], sizeof corners[k]);
    at += 4;
  }
  return at;
}

// A part of so many texels; units see all of what they read there. Half a texel more, and also filters find whole ones.
void PutRectangle(CPrimaryDmaBuffer* ring, uint32_t width, uint32_t rows, const SIZEL& all) {
  constexpr uint32_t kOne = kFloatOne, kCornerWords = 15;
  const auto place = [](uint32_t texel, LONG count) {
    return FloatWord((static_cast<float>(texel) + 0.5f) / static_cast<float>(count));
  };
  const uint32_t left = place(0, all.cx), right = place(width, all.cx), top = place(0, all.cy),
                 bottom = place(rows, all.cy);
  constexpr Attribute kWhite = {kOne, kOne, kOne, kOne};
  uint32_t* at = ring->Reserve((kStages + 3) * kCornerWords);
  for (uint32_t k = 0; k < kStages; ++k)
    at = PutCorners(at, kPktVertexTexture + k, {{0, 0, top, left}, {0, 0, top, right}, {0, 0, bottom, left}});
  at = PutCorners(at, kPktVertexColour, {kWhite, kWhite, kWhite});
  at = PutCorners(at, kPktVertexColour + 1, {});
  PutCorners(at, kPktVertexX, {{kOne, 0, 0, 0}, {kOne, 0, 0, FloatBits(width)}, {kOne, 0, FloatBits(rows), 0}});
}

bool IsBuffer(const CSurface* surface) { return surface->location == kLocationRows; }

// What the context has set up for draws becomes that of rectangles, slice by slice.
class CFill {
 public:
  explicit CFill(CD3dContext* context) : context_(context), shadow_(*context->shadow), target_(shadow_.target) {
    __builtin_memcpy(stages_, shadow_.textures.stages, sizeof stages_);
  }
  ~CFill() {
    shadow_.target = target_;
    __builtin_memcpy(shadow_.textures.stages, stages_, sizeof stages_);
    Mark();
  }
  CFill(const CFill&) = delete;
  CFill& operator=(const CFill&) = delete;

  // FALSE: a unit has no texels for them.
  BOOL Place(const CSurface* target, uint32_t first, uint32_t rows);

 private:
  void Mark() {
    shadow_.dirty[0].groups[0] |= kGroupControl | kGroupTarget;
    for (uint32_t k = 0; k < shadow_.textures.stageCount; ++k) shadow_.dirty[0].groups[1] |= kStageControl << 3 * k;
  }

  CD3dContext* context_;
  CHw3dShadow& shadow_;
  const TargetBlock target_;
  StageRecord stages_[kStages];
};

BOOL CFill::Place(const CSurface* target, uint32_t first, uint32_t rows) {
  const StageSummary& units = context_->state->units;
  for (uint32_t k = 0; k < shadow_.textures.stageCount; ++k) {
    StageRecord& words = shadow_.textures.stages[k];
    // Rectangles have no other units than those that read a texture at their coordinates.
    constexpr uint32_t kSamplesLuminance = 1;
    if ((words.control >> 19 & 31) > kSamplesLuminance) return FALSE;
    const CSurface* read = units.stages[k].texture ? units.stages[k].texture->surface : nullptr;
    if (!read || !IsBuffer(read)) continue;
    if (first >= read->height) return FALSE;
    const SurfaceLayout& layout = read->layouts[kUsageTexture];
    words.address = layout.placement + SurfaceByteOffset(layout, 0, first);
    words.heightDepth = std::min(rows, read->height - first) | 1 << 16;
  }
  constexpr uint32_t kKept = 0xFu << kControlMixShift | kControlAllStages;
  const SurfaceLayout& layout = target->layouts[kUsageTarget];
  shadow_.target.control = (kControlRectangle & ~kKept) | (target_.control & kKept);
  shadow_.target.addresses[0] = layout.placement + SurfaceByteOffset(layout, 0, first);
  Mark();
  return TRUE;
}

void Fill(ClientRun* run, const CSurface* size) {
  constexpr uint32_t kMostRows = kTextureReach;
  uint32_t bytes, width, rows;
  if (!SurfacePackedSize(size->format, size->width, size->height, size->depth, &bytes)) return;
  LinearBufferLayout(bytes, Format::L8, &rows, &width);
  CD3dContext* context = run->context->current;
  // Points have no pattern.
  if (!D3dPrepareDraw(context->state, kPixelPoints, {}, &run->hasDrawn)) return;
  // Nothing is cut: the rectangles end where the target does.
  const CSurface* target = context->targets->colour->surface;
  if (DrawsWouldMiss(target->layouts[kUsageTarget])) return;
  const uint32_t drawn = std::min(width, target->width), end = std::min(rows, target->height);
  CFill fill(context);
  for (uint32_t first = 0; first < end; first += kMostRows) {
    const uint32_t slice = std::min(rows - first, kMostRows), drawnRows = std::min(end - first, slice);
    if (!fill.Place(target, first, slice)) break;
    D3dMakeCurrent(context->targets);
    DmaFlushWithoutKick(run->pdev->adapter->indirectBuffer);
    PutRectangle(run->pdev->commandRing, drawn, drawnRows, {static_cast<LONG>(width), static_cast<LONG>(slice)});
  }
  D3dNoteDraw(context->state);
}

}  // namespace

uint32_t PacketFills(ClientRun& run, uint32_t count) {
  CClientContext* context = run.context;
  // What all programs of a head draw on has more than this one's pixels.
  if (!context->mayDraw || !context->target || context->target->memory->special != kNotSpecial) return kClientDone;
  CD3dRenderState* state = run.State();
  const ViewHandle depth = state->depth.target;
  D3dSetDepthTarget(state, 0);
  for (; count; --count) {
    const auto record = run.reader.Read<ClientFill>();
    // Units may read what was drawn before.
    if (run.hasDrawn) FinishClientDraws(&run);
    const ClientResource* resource = ClientFind(context->client->resources, record.resource);
    if (const CSurface* surface = resource ? ClientLevelSurface(resource, record.level, record.face) : nullptr)
      Fill(&run, surface);
  }
  D3dSetDepthTarget(state, depth.handle);
  return kClientDone;
}
