// What the 3D engine has to know of a surface or buffer that a Direct3D program refers to by a handle. Under the device
// lock.
#pragma once

#include "driver/core/formats.h"
#include "driver/ring/renamable_buffer.h"
#include "driver/surface/surface_users.h"

class CMipGroup;
class CSurface;
struct D3dLocalRecord;

// Handles of each kind are counted for themselves.
enum ViewKind : uint32_t { kViewCompanion = 0, kViewSurface = 1, kViewBuffer = 2, kViewKinds = 3 };
// Where the texels lie.
enum ViewLocation : uint32_t {
  kViewNowhere = 0,
  kViewInSystem = 1,    // memory that only the processor reaches
  kViewOnBus = 2,       // pages that the engine reads, too
  kViewInNonLocal = 3,
  kViewInLocal = 4,     // the only place for targets
};
enum ViewShape : uint32_t { kViewPlain = 0, kViewCubeFace = 1, kViewVolume = 2, kViewOfBuffer = 4 };

struct ViewContents {
  // The driver's surface, a buffer, or memory of the runtime's.
  CSurface* surface = nullptr;
  CSurfaceView* nextOfSurface = nullptr;  // programs that share a surface have a view each
  CRenamableBuffer* buffer = nullptr;
  uint8_t* memory = nullptr;

  const CFormatDesc* format = nullptr;  // null for buffers, and for what the board doesn't know
  ViewLocation location = kViewNowhere;
  ViewShape shape = kViewPlain;
  uint32_t face = 0;
  uint32_t isMipmapped = 0;
  uint32_t width = 0, height = 1, depth = 1;
  uint32_t pitch = 0, slicePitch = 0;  // in system memory; of compressed images a row of blocks / 4
  uint32_t size = 0;                   // in bytes, of buffers and of what lies in system memory
  uint32_t hasColourKey = 0, colourKey = 0;  // as copies use them
  CMipGroup* levels = nullptr;  // the views of the same texture
};

class CSurfaceView final : public DevObject, public ViewContents, private BufferFollower {
 public:
  explicit CSurfaceView(D3dLocalRecord* record, ViewKind kind = kViewSurface, uint32_t handle = 0)
      : record(record), kind(kind), handle(handle) {}
  ~CSurfaceView() { SurfaceViewReset(this); }
  CSurfaceView(const CSurfaceView&) = delete;
  CSurfaceView& operator=(const CSurfaceView&) = delete;

  bool IsBound() const { return location != kViewNowhere; }
  void Follow(CRenamableBuffer* newBuffer);

  D3dLocalRecord* const record;
  const ViewKind kind;
  const uint32_t handle;

 private:
  void OnRenamed(CRenamableBuffer*) override;
  void OnBufferGone() override;
};

// The views of one texture, by face and size class. It goes with the last of them.
class CMipGroup : public DevObject {
 public:
  static constexpr uint32_t kFaces = 6, kSizeClasses = 12;

  uint32_t isHeld = FALSE;  // stays without views, too
  uint32_t count = 0;
  uint32_t lowest = 0, highest = 0;  // occupied classes
  uint32_t counts[kSizeClasses] = {};
  CSurfaceView* views[kFaces][kSizeClasses] = {};
};
// FALSE when the place is taken, or there is none for a view of this size.
BOOL MipGroupAdd(CMipGroup* group, CSurfaceView* view);
void MipGroupRemove(CSurfaceView* view);
// Levels are counted from the largest. Null for those that aren't there.
CSurfaceView* MipGroupFind(const CMipGroup* group, uint32_t level, uint32_t face);

// Each makes the view anew. Its users know afterwards.
void BuildSurfaceView(CSurfaceView* view, CSurface* surface);
void BuildBufferView(CSurfaceView* view, CRenamableBuffer* buffer);
// Of memory that the runtime has for a surface, or for a buffer: then without a format.
struct SystemImage {
  uint8_t* memory;
  const CFormatDesc* format;
  ViewShape shape;
  uint32_t face, isMipmapped, width, height, depth, pitch, slicePitch, size;
};
void BuildSystemView(CSurfaceView* view, const SystemImage& image);

// The one that a program has of a surface; null: it doesn't know the surface.
CSurfaceView* SurfaceViewOf(const CSurface* surface, const D3dLocalRecord* record);
// The surface has another key. Each program that uses it hears of that.
void SurfaceViewSetColorKey(const CSurface* surface);

// What a unit that filters reads of a cube: with the setting "HqCubemaps" a counterpart whose faces have borders. The
// view's own surface otherwise. Blits may go on behind this.
CSurface* SurfaceViewUseConvertedCube(CSurfaceView* view);
// A counterpart in a format whose texels every unit can use. Null: the view's own surface is all there is.
CSurface* SurfaceViewUseConverted(CSurfaceView* view);

// The processor's way to the texels; null when there is none now. Every lock is followed by an unlock.
uint8_t* SurfaceViewLock(CSurfaceView* view);
void SurfaceViewUnlock(CSurfaceView* view);

// ---- Fills and copies -----------------------------------------------------------------------------------------------
// Rectangles come from programs: what leads out of a surface is cut off. 0: the pair can't be copied so, and nothing
// was done.

struct ViewBox { RECTL area; uint32_t front, back; };
struct ViewPoint { POINTL at; uint32_t front; };
struct ViewRange { uint32_t offset, length; };

// A pixel of the surface's format. Without a surface nothing happens. 0 when the pixels didn't arrive.
uint32_t SurfaceViewFill(CSurfaceView* view, uint32_t value, const RECTL& rectangle, uint32_t mask = 0xFFFFFFFF);
// All levels that both have; the rectangle is the source's first level's.
uint32_t SurfaceViewTexBlt(CSurfaceView* destination, CSurfaceView* source, const RECTL& from, POINTL to);
uint32_t SurfaceViewVolumeBlt(CSurfaceView* destination, CSurfaceView* source, const ViewBox& from,
                              const ViewPoint& to);
uint32_t SurfaceViewBufferBlt(CSurfaceView* destination, CSurfaceView* source, ViewRange from, uint32_t to);
// From one level to another, counted from those of the views.
struct ViewLevel { CSurfaceView* view; uint32_t level; };
uint32_t SurfaceViewStretchBlt(const ViewLevel& destination, const ViewLevel& source, const RECTL& from,
                               const RECTL& to);
