// The surface of the DirectDraw, Direct3D and video paths: a plain surface, one mip level, one cube face or one volume
// level.
#pragma once

#include "driver/core/formats.h"
#include "driver/gpumem/resource.h"

class CMipCubeTexture;
class CSurface;

enum SurfaceRequestFlags : uint32_t {
  kSurfaceNonLocal = 1u << 0,  // where it may be placed
  kSurfaceLocal = 1u << 1,
  kSurfaceSystem = 1u << 2,
  kSurfaceKindParameter = 1u << 3,
  kSurfaceMipmapped = 1u << 4,
  kSurfaceCube = 1u << 5,
  kSurfaceVolume = 1u << 6,
  kSurfaceBordered = 1u << 8,       // width and height count a border of one texel on every side
  kSurfaceLinearBuffer = 1u << 10,
  kSurfaceOwnHead = 1u << 11,       // `head` counts, not the device's
  kSurfaceClientMemory = 1u << 12,  // a system placement uses the client's own memory
  kSurfaceLocation0 = 1u << 13,
  kSurfaceLocation1 = 1u << 14,     // every usage linear
  kSurfacePackedImage = 1u << 15,   // the CPU sees a packed image in user memory
  kSurfaceNoViewMode = 1u << 16,
  kSurfaceAddressPerFace = 1u << 17,
  kSurfaceConverter = 1u << 19,
};
inline constexpr uint32_t kSurfacePlacements = kSurfaceNonLocal | kSurfaceLocal | kSurfaceSystem;

struct CSurfaceRequest {
  uint32_t flags = 0;  // SurfaceRequestFlags
  uint32_t usageWord = 0;
  const CFormatDesc* format = nullptr;
  uint32_t column = 27;  // policy column
  CGpuResource* parent = nullptr;
  uint32_t clientAddress = 0;
  const uint32_t* clientAddresses = nullptr;  // one for each level, or each face
  uint32_t width = 0, height = 0;
  uint32_t levels = 1;
  uint32_t depth = 1;
  uint32_t head = 0;
  uint32_t extraRows = 0;
};

enum SurfaceType : uint32_t { kSurfacePlain, kSurfaceCubeFace, kSurfaceVolumeLevel, kSurfaceLinear };

// CSurface::status
enum SurfaceStatus : uint32_t { kSurfaceSyncing = 1, kSurfaceDirty = 2, kSurfaceSyncSuppressed = 4 };

enum LockMode : uint32_t { kLockReadWrite = 0, kLockRead = 1, kLockWrite = 2 };

// Two surfaces that the engine keeps in step. Both members hold the same record; whoever is deleted first clears it.
struct SurfacePair {
  CSurface* companion = nullptr;
  CSurface* main = nullptr;
  uint32_t set = 0;
};

// A CPU image in user memory: 16 guard bytes, then the pixels.
struct UserMemBacking {
  uint8_t* base = nullptr;
  uint32_t size = 0;
  uint32_t pitch = 0;
  uint32_t slicePitch = 0;
  uint32_t allocated = 0;
};

// The surface's part of the process's image of the non-local heap.
struct SharedUserMemBacking { uint32_t pitch = 0, size = 0, slicePitch = 0; };

struct PageMapping {
  CPdev* pdev = nullptr;
  uint32_t requestedSize = 0;
  uint32_t address = 0;
  uint32_t size = 0;
};

struct ScaleTransform {
  uint32_t current = 0;  // the shadow holds the contents
  CSurface* owner = nullptr;
  CSurface* main = nullptr;
  CSurface* shadow = nullptr;
  float scaleX = 1, scaleY = 1;
};

struct LinearLockRecord {
  CSurface* companion = nullptr;
  uint32_t address = 0;
  PageMapping mapping;
  uint32_t linear = 0;
};

// Where a small level lies in the block that the smallest levels of a texture share.
struct MipTail {
  uint32_t inTail = 0;
  uint32_t slot = 0;
  uint32_t x = 0, y = 0;
  uint32_t byteOffset = 0;
  uint32_t packedOffset = 0;  // in the tail's packed CPU image
};

class CSurface : public CGpuResource {
 public:
  CSurface();
  ~CSurface() override;

  uint32_t location = 0;  // how transfers reach it
  CPdev* pdev = nullptr;
  const CFormatDesc* format = nullptr;
  SurfaceLayout layouts[kFormatUsages];  // valid where the format has a record
  uint32_t width = 0, height = 0, depth = 1;
  uint32_t bytesPerPixel = 0, bitsPerPixel = 0;
  SurfaceType type = kSurfacePlain;
  uint32_t face = 0;
  uint32_t formatCode = 0;
  uint32_t ownerProcess = 0;

  uint8_t* userMemoryToFree = nullptr;
  ScaleTransform shadowPair;
  UserMemBacking userBacking;
  uint32_t hasUserBacking = 0;
  uint32_t ownsUserBacking = 0;  // a view shares its source's
  SharedUserMemBacking sharedBacking;
  uint32_t hasSharedBacking = 0;

  CMipCubeTexture* container = nullptr;
  uint32_t containerOffset = 0;
  uint32_t levelSize = 0;
  uint32_t levelIndex = 0;
  uint32_t smallerLevels = 0;
  uint32_t isLevel = 0;
  MipTail tail;

  PageMapping pageMapping;
  uint32_t hasPageMapping = 0;
  uint32_t placed = 0;

  SurfacePair linkedPair, convertedPair, thirdPair;

  LinearLockRecord linearLock;
  uint32_t needsLinearLock = 0;

  uint32_t surfaceFlags = 0;  // bit 4: the status word is the parent's; bit 5: bordered
  uint32_t status = 0;        // SurfaceStatus
  uint32_t usageWord = 0;
  uint32_t viewFlags = 2;     // bit 1: the CPU image is stale
  uint32_t lockCount = 0;
  uint32_t engineOffset = 0;  // where the 2D engine's view of the surface begins
  uint32_t lockMode = 0;
};

// Tries local, non-local and system memory in this order, as far as the request allows them.
CSurface* SurfaceCreate(CPdev* pdev, CSurfaceRequest* request);
CMipCubeTexture* SurfaceCreateTexture(CPdev* pdev, CSurfaceRequest* request);
CSurface* SurfaceCreateView(CSurface* surface, CPdev* pdev);
CSurface* SurfaceCreateConverted(CSurface* surface);

// The CPU's address, or null. Every lock, also a failed one, is followed by an unlock. The offset is that in the
// aperture, or -1 when the address isn't there.
uint8_t* SurfaceLock(CSurface* surface, uint32_t mode, uint32_t* apertureOffset);
uint32_t SurfaceUnlock(CSurface* surface);
uint32_t SurfaceGetPitch(const CSurface* surface);
BOOL SurfaceIsSystemMemory(const CGpuResource* resource);

void SurfaceSetDirty(CSurface* surface, uint32_t dirty);
BOOL SurfaceIsSyncing(const CSurface* surface);
uint32_t SurfaceSync(CSurface* surface, uint32_t argument);
uint32_t SurfaceMarkWritten(CSurface* surface, uint32_t argument);
void SurfaceResolveRendering(CSurface* surface, uint32_t mode);
void SurfaceSyncAndSuppress(CSurface* surface, uint32_t argument);
uint32_t SurfaceUnsuppressMarkWritten(CSurface* surface, uint32_t argument);

// How a surface lies in memory for each usage.
void SurfaceRequestLayouts(SurfaceLayout* layouts, CPdev* pdev, const CFormatDesc* format, AddressSpace space,
                           uint32_t width, uint32_t height, uint32_t depth, uint32_t mode, uint32_t smallerLevels,
                           uint32_t bordered, uint32_t variant);
void SurfaceLayoutsForPlacement(SurfaceLayout* layouts, CPdev* pdev, const CFormatDesc* format, uint32_t placementWord);
BOOL SurfaceAllocVidMem(CSurface* surface, const CSurfaceRequest& request);
BOOL SurfaceNeedsLinearLock(const CSurface* surface);

CMipCubeTexture* TextureCreateMipmapped(CPdev* pdev, const CSurfaceRequest& request);
CMipCubeTexture* TextureCreateVolume(CPdev* pdev, const CSurfaceRequest& request);
CMipCubeTexture* TextureCreateCube(CPdev* pdev, const CSurfaceRequest& request);
CMipCubeTexture* TextureCreateSystem(CPdev* pdev, const CSurfaceRequest& request);

// Levels and faces of a texture, by size class.
BOOL SurfaceClassTableAdd(CMipCubeTexture* texture, CSurface* level);
uint32_t SurfaceClassTableRemove(CMipCubeTexture* texture, CSurface* level);
CSurface* GetChainSurface(CMipCubeTexture* texture, uint32_t face, uint32_t level);

// CPU images in user memory, and what a process's end takes with it.
uint8_t* UserMemLock(CSurface* surface);
void UserMemUnlock(CSurface* surface);
uint8_t* SharedImageLock(CSurface* surface);
void SharedImageUnlock(CSurface* surface);
uint8_t* PageMappedLock(CSurface* surface);
uint32_t PageMappingAcquire(PageMapping* mapping, uint32_t address, uint32_t size);
void PageMappingRelease(PageMapping* mapping);
BOOL SurfaceRegisterProcess(CSurface* surface, uint32_t mask);
void UserMemDeferFree(UserMemBacking* backing, CPdev* pdev, uint32_t process);
void UserMemPurgeProcess(CPdev* pdev, uint32_t process);
