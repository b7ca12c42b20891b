// What surfaces keep in a process's memory: images for the CPU in place of video memory, mapped pages; and the records
// that tie a surface to a shadow and to objects of its own.
#pragma once

#include "driver/core/pdev.h"

class CSurface;

// ---- Images in user memory -----------------------------------------------------------------------------------------
// A process may free or overwrite its memory at any time. So 16 guard bytes lie before the pixels, and memory whose
// guard is damaged is neither read nor written nor freed.

struct UserMemBacking {
  uint8_t* base = nullptr;
  uint32_t size = 0;
  uint32_t pitch = 0;
  uint32_t slicePitch = 0;
  uint32_t allocated = 0;  // ProcessRecord::number of the process that has it; 0: there is none
};

// The surface's part of the image that its process has of the non-local heap.
struct SharedUserMemBacking { uint32_t pitch = 0, size = 0, slicePitch = 0; };

// The pixels, allocated when there are none yet. Null: refused, or damaged.
uint8_t* UserMemBackingAddress(UserMemBacking* backing);

// The unlock writes the image back. A failed lock has none.
uint8_t* UserMemLock(CSurface* surface);
void UserMemUnlock(CSurface* surface);
uint8_t* SharedImageLock(CSurface* surface);
void SharedImageUnlock(CSurface* surface);

// ---- Pages that the process sees where they are --------------------------------------------------------------------

struct PageMapping {
  CPdev* pdev = nullptr;
  uint32_t requestedSize = 0;  // 0: that of the call
  uint32_t address = 0;
  uint32_t size = 0;
};

uint32_t PageMappingAcquire(PageMapping* mapping, uint32_t address, uint32_t size);
void PageMappingRelease(PageMapping* mapping);
uint8_t* PageMappedLock(CSurface* surface);

// ---- Shadows -------------------------------------------------------------------------------------------------------

// A surface and its shadow, which is drawn in its place in another size.
struct ScaleTransform {
  uint32_t current = 0;  // the shadow holds the contents
  CSurface* owner = nullptr;
  CSurface* main = nullptr;
  CSurface* shadow = nullptr;
  float scaleX = 1, scaleY = 1;  // from the main surface to the shadow
};

void ScaleTransformInit(ScaleTransform* transform, CSurface* main);
inline BOOL ScaleTransformActive(const ScaleTransform& transform) { return transform.shadow != nullptr; }
RECTL ScaleTransformRect(const ScaleTransform& transform, const RECTL& ofMain);  // in the shadow
// Leads what is meant for the main surface to the shadow, while that is current.
void ScaleTransformApply(const ScaleTransform& transform, CSurface** surface, RECTL* rectangle);

// Bring the contents to the shadow or back. No rectangle: all.
void SurfaceShadowUpdate(ScaleTransform* transform, const RECTL* rectangle);
void SurfaceShadowRestore(ScaleTransform* transform, const RECTL* rectangle);

// ---- What a surface deletes with itself ----------------------------------------------------------------------------

struct OwnedObject : DevObject { virtual ~OwnedObject() = default; };
struct OwnedObjectArray {
  struct { OwnedObject* object; uint32_t owned; } pairs[4];
};
void OwnedObjectArrayRelease(OwnedObjectArray* array);
