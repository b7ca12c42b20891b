// Lines and areas that are drawn with a pattern. One more texture unit reads it, and the texture's colour key leaves
// pixels out.
#pragma once

#include "driver/d3dbackend/surface_view.h"
#include "driver/shaders/pipe_inputs.h"
#include "driver/state/texture_stages.h"

class CD3dContext;

enum PatternKind : uint32_t { kNoPattern, kLinePattern, kStripPattern, kAreaPattern };

// What a context's next draw has.
PatternKind PatternOf(const CD3dContext& context);

// The textures with the patterns of lines and of areas.
class CD3dHelperSurfaces : public DevObject {
 public:
  CD3dHelperSurfaces() = default;
  ~CD3dHelperSurfaces();
  CD3dHelperSurfaces(const CD3dHelperSurfaces&) = delete;
  CD3dHelperSurfaces& operator=(const CD3dHelperSurfaces&) = delete;

  // The pattern as the context's states have it now. Null: there is no memory. The engine may be given work.
  CSurfaceView* Get(CD3dContext* context, PatternKind kind);

 private:
  static constexpr uint32_t kRows = 32;
  struct Texture {
    CSurface* surface = nullptr;
    uint32_t handle = 0;
    uint32_t rows[kRows] = {};  // that it holds
    BOOL isFilled = FALSE;
  };
  BOOL Create(Texture* texture, uint32_t width, uint32_t height);
  BOOL Fill(Texture* texture, const uint32_t* rows);

  CD3dContext* context_ = nullptr;
  Texture lines_, areas_;
};

// The words of the unit that reads it, and what the vertex side has to know.
void PatternUnit(PatternKind kind, CSurfaceView* texture, uint32_t pipe, StageRecord* words, StageInputs* inputs);
