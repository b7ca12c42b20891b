// Draws one pixel on a board by a pixel program, with vertices that have the same values everywhere.
#pragma once

#include <cstdlib>
#include <memory>
#include <optional>

#include "driver/d3d/pixel/shader_manager.h"
#include "driver/state/engine_state.h"
#include "tests/host/primitives.h"

// A test fills `state`, lets Select turn it into the records of `shadow`, and Draw then writes
// those records to the board and reads one pixel back.
class PixelBoard {
  // Declared first, so it exists before the members below allocate from it and is released after
  // them all. Only the memory is freed: destructors of the objects in it don't run.
  std::vector<std::unique_ptr<void, void (*)(void*)>> memory_;  // for as long as the test
  // Has to stand before `board`, whose initializer may put a board in here and refer to it.
  std::optional<host::Board> own_;

 public:
  using Vertex = Primitives::Vertex;

  // On a board of its own unless it gets one.
  explicit PixelBoard(uint32_t chipWord = 1, host::Board* given = nullptr)
      : board(given ? *given : own_.emplace(host::BoardSetup{})) {
    // AddTexture looks its formats up, so the table is filled before any texture can be added.
    FormatTableFill();
    adapter->chipWord = chipWord;
    context->adapter = adapter;
    context->record = record;
    context->interfaceVersion = 5;
    context->shadow = shadow;
    primitives.DrawInto(picture, kSide);
  }

  // The slots of the handle table aren't from memory_, unlike the record that points to them, so
  // they are freed here while the record still exists.
  ~PixelBoard() { DevFree(record->views[kViewSurface].slots); }

  // A texture of whole rows of 32 texels, which keeps its address.
  CSurfaceView* AddTexture(uint32_t handle, uint32_t format, const std::vector<uint32_t>& texels, uint32_t width = 32) {
    auto* description = Make<CFormatDesc>();
    description->id = format;
    if (format == Format::D24X8) description->formatClass = kFormatDepth;
    for (uint32_t i = 0; i < kFormatUsages; ++i) description->records[i] = FormatLookup(format, i);
    auto* surface = Make<CSurface>();
    surface->formatCode = 'I' | 'C' << 8 | 'D' << 16 | '0' << 24;  // there is no device that could make a counterpart
    // The layouts below keep the address of these texels. When textures_ grows it moves the inner
    // vectors, and their buffers stay where they are.
    textures_.push_back(texels);
    // A row takes at least 32 texels: 32 texels make one row, and 256 * 256 with a width of 256
    // make 256 rows.
    const uint32_t rows = texels.size() / std::max(width, 32u);
    // A usage that the format has no record for keeps its zeroed layout.
    for (uint32_t usage : {kUsageTexture, kUsageTextureFirst}) {
      constexpr uint32_t kRows = 1u << 16;
      if (const CFormatRecord* use = FormatLookup(format, usage))
        surface->layouts[usage] = {
            Primitives::AddressOf(textures_.back().data()) | kMemoryBus,
            width | kRows | use->code << 24 | use->traits.exchanged << 30 | use->traits.isSigned << 31, rows | 1u << 16,
            0, adapter->chipWord};
    }
    return AddSurface(handle, surface, description);
  }
  CSurfaceView* AddSurface(uint32_t handle, CSurface* surface, const CFormatDesc* format) {
    auto* view = new (Zeroed(sizeof(CSurfaceView))) CSurfaceView(record);
    view->surface = surface;
    view->format = format;
    view->location = kViewInLocal;
    // The state names textures by handle, so this entry is how a stage finds the view. A handle
    // that is used again gets the newer view.
    HandleTableSetAt(&record->views[kViewSurface], view, handle);
    return view;
  }

  // Everything counts as changed, or only what the caller has marked.
  bool Select(bool isAll = true) {
    if (isAll) {
      state.dirty = state.constantsDirty = state.stagesDirty = ~0u;
      for (StageShadow& stage : state.stages) stage.dirty = ~0u;
    }
    // The marks are cleared only after success. After a failure the changes still count as such at
    // the next call.
    const bool isGood = ShaderManagerSelect(&manager, &state, &summary);
    if (isGood) {
      state.dirty = state.constantsDirty = state.stagesDirty = 0;
      for (StageShadow& stage : state.stages) stage.dirty = 0;
    }
    return isGood;
  }

  // After Select. The pixel, or 0 when it wasn't drawn.
  uint32_t Draw(Vertex vertex) {
    Send();
    // Cleared first, so an old pixel isn't taken for a new one. A pixel drawn as black with alpha
    // 0 can't be told from none.
    picture[0] = 0;
    std::vector<Vertex> corners(3, vertex);
    // Corners at (0, 0), (8, 0) and (0, 8) cover the first pixel. They are equal in everything but
    // place, so interpolation gives the values of `vertex` itself.
    for (uint32_t i = 0; i < 3; ++i) corners[i].screen = {i == 1 ? 8.0f : 0, i == 2 ? 8.0f : 0, 0.5f, 1};
    primitives.Draw(Primitives::kTriangles, corners);
    return picture[0];
  }

  host::Board& board;
  Primitives primitives{board};
  static constexpr uint32_t kSide = 32;
  std::vector<uint32_t> picture = std::vector<uint32_t>(kSide * kSide);

  // From here to `manager` the order counts: each initializer uses members declared above it.
  CAdapter* adapter = Make<CAdapter>();
  CEngineStateOwner owner{adapter, nullptr, nullptr};
  CHw3dShadow* shadow = new (Zeroed(sizeof(CHw3dShadow))) CHw3dShadow(&owner);
  D3dLocalRecord* record = new (Zeroed(sizeof(D3dLocalRecord))) D3dLocalRecord(adapter, 0);
  // Zeroed memory without a constructor call. The constructor of PixelBoard fills in the few
  // fields it sets, and the rest stays 0.
  CD3dContext* context = static_cast<CD3dContext*>(Zeroed(sizeof(CD3dContext)));
  CShaderManager manager{context};
  D3dStateShadow state;
  StageSummary summary = {};

 private:
  void Send() {
    const TexStageBlock& block = shadow->textures;
    uint32_t formats = 0;
    for (uint32_t k = 0; k < kStages; ++k) {
      const StageRecord& unit = block.stages[k];
      // Units past the count get a control word only, which replaces what an earlier draw left
      // there.
      if (k >= block.stageCount) {
        primitives.Set({{uint8_t(kPktUnitControl + k), 0x10000}});
        continue;
      }
      // Four bits for each unit, 3 plus its set of coordinates. Units 0 to 2 with sets 0 to 2 give
      // 0x543.
      formats |= (3 + summary.stages[k].word.coordinateSet) << 4 * k;
      primitives.Set({{uint8_t(kPktUnitControl + k), unit.control},
                      {kPktUnitFilter, unit.levels},
                      {kPktUnitWrap, unit.wrap},
                      {kPktUnitBorder, unit.border},
                      {kPktUnitKey, unit.key},
                      {kPktUnitKeyMask, unit.keyMask},
                      {kPktUnitCoordinates, unit.coordinates},
                      {kPktUnitAuxiliary, unit.auxiliary},
                      {kPktUnitAddress, unit.address},
                      {kPktUnitLayout, unit.widthFormat},
                      {kPktUnitHeight, unit.heightDepth}});
    }
    // The samplers are sent in order, but each input word carries the number from this list in its
    // low bits. There are ten names, so kSamplers can't be larger.
    constexpr uint32_t kNames[] = {0, 2, 4, 8, 10, 1, 3, 5, 9, 11};
    for (uint32_t k = 0; k < kSamplers; ++k) {
      const SamplerRecord& stage = block.samplers[k];
      primitives.Set({{kPktStageInput, stage.input | kNames[k]},
                      {kPktStageAlphaInput, stage.alphaInput},
                      {kPktStageOutput, stage.output},
                      {kPktStageAlphaOutput, stage.alphaOutput},
                      {kPktStageConstants, stage.constant0A},
                      {kPktStageConstants + 1, stage.constant0B},
                      {kPktStageConstants + 2, stage.constant1A},
                      {kPktStageConstants + 3, stage.constant1B}});
    }
    primitives.Set(
        {{kPktCoordinateFormats, formats}, {kPktControl, 0xC4 | summary.flags.allCombinerStages * kControlAllStages}});
  }

  void* Zeroed(size_t bytes) {
    // The list owns the block, so nobody else may free it.
    memory_.emplace_back(calloc(1, bytes), free);
    return memory_.back().get();
  }
  template <class T>
  T* Make() {
    return new (Zeroed(sizeof(T))) T();
  }

  std::vector<std::vector<uint32_t>> textures_;
};
