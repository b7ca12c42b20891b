// The surface of the DirectDraw, Direct3D and video paths: a plain surface, one mip level, one cube face or one volume
// level.
#pragma once

#include "driver/core/formats.h"
#include "driver/memory/resource.h"
#include "driver/surface/surface_users.h"
#include "driver/surface/user_memory.h"

class CAttachList;
class CHwStateTranslator;
class CMipCubeTexture;
class CSurface;
class CSurfaceConverter;
class CSurfaceView;
class CVideoMirror;

enum SurfaceRequestFlags : uint32_t {
  kSurfaceNonLocal = 1u << 0,  // where it may be placed
  kSurfaceLocal = 1u << 1,
  kSurfaceSystem = 1u << 2,
  kSurfaceKindParameter = 1u << 3,
  kSurfaceMipmapped = 1u << 4,
  kSurfaceCube = 1u << 5,
  kSurfaceVolume = 1u << 6,
  kSurfaceSharedStatus = 1u << 7,   // levels and faces are brought up to date together
  kSurfaceBordered = 1u << 8,       // width and height count a border of one texel on every side
  kSurfaceNoCompanion = 1u << 9,
  kSurfaceLinearBuffer = 1u << 10,
  kSurfaceOwnHead = 1u << 11,       // `head` counts, not the device's
  kSurfaceClientMemory = 1u << 12,  // a system placement uses the client's own memory
  kSurfaceAsBuffer = 1u << 13,      // one stream of pixels for every usage
  kSurfaceInRows = 1u << 14,        // plain rows for every usage
  kSurfacePackedImage = 1u << 15,   // the CPU sees a packed image in user memory
  kSurfaceNoViewMode = 1u << 16,
  kSurfaceAddressPerFace = 1u << 17,
  kSurfaceAnywhere = 1u << 18,      // what is drawn on or shown in turns may leave its banks, when depths have room yet
  kSurfaceConverter = 1u << 19,
};
inline constexpr uint32_t kSurfacePlacements = kSurfaceNonLocal | kSurfaceLocal | kSurfaceSystem;

// CSurfaceRequest::usageWord. How applications will reach the pixels.
enum SurfaceUseFlags : uint32_t {
  kUseInStrips = 1u << 1,     // copies to it are cut into strips
  kUseOwnMemory = 1u << 6,    // even with kUseParentMemory
  kUseParentMemory = 1u << 7,
  kUseLinearLocks = 1u << 9,  // by way of plain rows
  kUseDynamic = 1u << 10,     // often, with a new image each time
  kUseUnlocked = 1u << 11,    // not at all
};

struct CSurfaceRequest {
  uint32_t flags = 0;  // SurfaceRequestFlags
  uint32_t usageWord = 0;
  const CFormatDesc* format = nullptr;
  uint32_t column = 27;  // PolicyColumn
  CGpuResource* parent = nullptr;
  uint32_t clientAddress = 0;
  const uint32_t* clientAddresses = nullptr;  // one for each level, or each face
  uint32_t width = 0, height = 0;
  uint32_t levels = 1;
  uint32_t depth = 1;
  uint32_t head = 0;
  uint32_t extraRows = 0;
};

// How transfers reach a surface.
enum SurfaceLocation : uint32_t {
  kLocationBuffer,    // a stream of pixels; also what lies in a process's memory
  kLocationRows,
  kLocationTiles,     // the usual one, in the 2D engine's own order
  kLocationTexture,   // in an order that only the 3D engine reads
  kLocationNonLocal,  // in DirectDraw's heap
  kLocationBlocks,    // compressed
};

enum SurfaceType : uint32_t { kSurfacePlain, kSurfaceCubeFace, kSurfaceVolumeLevel, kSurfaceLinear };

// CSurface::status
enum SurfaceStatus : uint32_t { kSurfaceSyncing = 1, kSurfaceDirty = 2, kSurfaceSyncSuppressed = 4 };

// CSurface::surfaceFlags
enum SurfaceFlags : uint32_t {
  kSurfaceShowsDesktop = 1u << 0,  // the primary, as applications see it
  kSurfaceOverlay = 1u << 1,  // a film that is laid over the desktop
  kSurfaceFlips = 1u << 2,  // one of those that take turns on the screen
  kSurfaceNewFilm = 1u << 3,  // an overlay that was written since it was shown last
  kSurfaceStatusOfParent = 1u << 4,
  kSurfaceHasBorder = 1u << 5,
  kSurfaceOfVideoPort = 1u << 6,  // an overlay that the board's capture unit fills
};

// CSurface::viewFlags. Every write sets all of them.
enum SurfaceViewFlags : uint32_t {
  kImageStale = 1u << 1, kDdWritePending = 1u << 2,
  kUnitsStale = 1u << 4,  // texture units may still have old texels
};

enum LockMode : uint32_t { kLockReadWrite = 0, kLockRead = 1, kLockWrite = 2 };

// Two surfaces that are kept in step: what is written to `main` goes on to the companion. Both members hold the same
// record; whoever is deleted first clears it.
struct SurfacePair {
  CSurface* companion = nullptr;
  CSurface* main = nullptr;
  uint32_t set = 0;
};

struct LinearLockRecord {
  CSurface* companion = nullptr;
  uint32_t address = 0;
  PageMapping mapping;
  uint32_t linear = 0;
};

// YUV with planes of their own. The surface is the luma's, and owns the others.
struct PlanarLayout {
  uint32_t width = 0, height = 0, firstRow = 0;  // of the luma in its surface
  uint32_t offset = 0;             // where the CPU sees the first row
  CAttachList* backing = nullptr;  // shows it the planes
  CSurface* chroma = nullptr;
  CSurface* main = nullptr;        // of a plane
  uint32_t attached = 0;  // the other fields mean something
};

// Where a small level lies in the block that the smallest levels of a texture share.
struct MipTail {
  static constexpr uint32_t kWidth = 32, kHeight = 16;  // of the block

  uint32_t inTail = 0;
  uint32_t slot = 0;
  uint32_t x = 0, y = 0;
  uint32_t byteOffset = 0;
  uint32_t packedOffset = 0;  // in the tail's packed CPU image
};

// An application that has locked a surface writes it at any time, until the last unlock.
struct ApplicationLocks {
  uint32_t count = 0;
  RECTL changed = {0, 0, 0, 0};  // without right or bottom: any part
  // Where the process can't see the memory, it works on a copy. Each process has addresses of its own.
  uint8_t* copy = nullptr;
  uint32_t process = 0;
};

// The last uses of a surface by blits that presented it.
struct PresentationRing {
  static constexpr uint32_t kMost = 3;

  uint32_t uses[kMost] = {};  // fence serials
  uint32_t newest = 0;
  uint32_t isBlankPassed = 0;  // since the newest one
  uint32_t blank = 0;          // the count at that time
};

// How a film's colours are to be changed when frames are made of it, in the units of the interface.
struct VideoControls : DevObject {
  float brightness, contrast, hue, saturation;
  uint32_t uses;  // frames that are still to be made like that
};

class CSurface : public CGpuResource {
 public:
  CSurface() = default;
  ~CSurface() override;

  SurfaceLocation location = kLocationBuffer;
  CPdev* pdev = nullptr;
  const CFormatDesc* format = nullptr;
  SurfaceLayout layouts[kFormatUsages] = {};  // valid where the format has a record
  uint32_t width = 0, height = 0, depth = 1;
  uint32_t bytesPerPixel = 0, bitsPerPixel = 0;
  SurfaceType type = kSurfacePlain;
  uint32_t face = 0;
  uint32_t formatCode = 0;
  uint32_t ownerProcess = 0;

  CSurfaceView* view3d = nullptr;  // current for this surface
  uint8_t* userMemoryToFree = nullptr;
  ScaleTransform shadowPair;  // the shadow is deleted with its owner
  CSurface* levelDepths = nullptr;  // where its depths are while a small level of a texture is drawn with them. Owned.

  // What the CPU sees in place of the surface's memory.
  UserMemBacking userBacking;
  uint32_t hasUserBacking = 0;
  SharedUserMemBacking sharedBacking;
  uint32_t hasSharedBacking = 0;
  uint32_t memoryShared = 0;  // by views, which write it without telling the others
  CSurfaceConverter* converter = nullptr;

  CMipCubeTexture* container = nullptr;
  uint32_t containerOffset = 0;
  uint32_t levelSize = 0;
  uint32_t levelIndex = 0;
  uint32_t smallerLevels = 0;
  uint32_t isLevel = 0;
  MipTail tail;

  PageMapping pageMapping;
  uint32_t hasPageMapping = 0;
  PlanarLayout planar;
  uint32_t placed = 0;  // has memory of its own or a view's

  SurfacePair bufferPair;     // a one-row image and its pixels as a buffer
  SurfacePair convertedPair;  // in a format that the engine can sample
  SurfacePair borderedPair;   // a face and its counterpart with borders
  CHwStateTranslator* boundContext = nullptr;  // draws into the surface
  OwnedObjectArray ownedObjects = {};

  LinearLockRecord linearLock;
  uint32_t needsLinearLock = 0;
  CVideoMirror* mirror = nullptr;  // owned
  VideoControls* videoControls = nullptr;  // likewise
  // Where applications find the pixels of a surface that has more colours than they know. Owned.
  CSurface* eightBits = nullptr;

  uint32_t surfaceFlags = 0;  // SurfaceFlags
  uint32_t status = 0;        // SurfaceStatus
  uint32_t usageWord = 0;
  uint32_t viewFlags = kImageStale;  // SurfaceViewFlags
  uint32_t lockCount = 0;
  uint32_t failedLocks = 0;   // of them: got no address
  uint32_t engineOffset = 0;  // where the 2D engine's view of the surface begins
  uint32_t stripsSetUp = 0;   // the engine holds the surface for copies of single strips
  uint32_t lockMode = 0;
  uint32_t wantsSmoothEdges = 0;  // whoever made it has asked for that
  uint32_t holdsFlipMode = 0;  // the head flips as long as there are any of these
  uint32_t hasSourceKey = 0;   // copies leave out pixels of this value when they are told to use the source's key
  uint32_t sourceKey = 0;
  ApplicationLocks applicationLocks;
  PresentationRing presentations;
};

inline void SurfaceSetSrcBltKey(CSurface* surface, uint32_t key) {
  surface->hasSourceKey = 1;
  surface->sourceKey = key;
}

// Tries local, non-local and system memory in this order, as far as the request allows them.
CSurface* SurfaceCreate(CPdev* pdev, const CSurfaceRequest* request);
CMipCubeTexture* SurfaceCreateTexture(CPdev* pdev, const CSurfaceRequest* request);
// Another surface in the same memory, for the calling process. `pdev` may be null: the surface's.
CSurface* SurfaceCreateView(CSurface* surface, CPdev* pdev);
// The same image in a format that the engine can sample.
CSurface* SurfaceCreateConverted(CSurface* surface);

inline void SurfaceLink(SurfacePair CSurface::*pair, CSurface* companion, CSurface* main) {
  companion->*pair = main->*pair = {companion, main, 1};
}

// The steps of a creation that textures share: what the format says, sizes that layouts can hold, and the image that
// the CPU gets where it can't have the memory itself.
void SurfaceTakeFormat(CSurface* surface, CPdev* pdev, const CFormatDesc* format);
BOOL SurfaceSizeFits(const CSurfaceRequest& request);
// Of an image without gaps, as system memory holds it. FALSE when 32 bits can't count the bytes.
BOOL SurfacePackedSize(const CFormatDesc* format, uint32_t width, uint32_t height, uint32_t depth, uint32_t* bytes);
// Of a buffer whose rows begin at whole tiles, as its pitch has it.
uint64_t SurfaceBufferBytes(const CFormatDesc* format, uint32_t width, uint64_t rows);
void SurfaceSetUpImage(CSurface* surface, uint32_t requestFlags);

// The CPU's address, or null. Every lock, also a failed one, is followed by an unlock. The offset is that in the
// aperture, or -1 when the address isn't there.
uint8_t* SurfaceLock(CSurface* surface, uint32_t mode, uint32_t* apertureOffset);
uint32_t SurfaceUnlock(CSurface* surface);
uint32_t SurfaceGetPitch(const CSurface* surface);
uint32_t SurfaceGetSlicePitch(const CSurface* surface);  // of volumes
inline BOOL SurfaceIsSystemMemory(const CGpuResource* resource) {
  return resource->placedKind == MemoryKind::DriverUser || resource->placedKind == MemoryKind::ClientUser;
}

BOOL SurfaceIsDirty(const CSurface* surface);
void SurfaceSetDirty(CSurface* surface, uint32_t dirty);
void SurfaceSetSyncing(CSurface* surface, uint32_t syncing);
BOOL SurfaceIsSyncing(const CSurface* surface);
BOOL SurfaceSyncSuppressed(const CSurface* surface);
// Before a use: ends the drawing into the surface and brings those up to date that follow it. Does nothing while a sync
// runs or is suppressed. TRUE: the surface is up to date.
uint32_t SurfaceSync(CSurface* surface);
uint32_t SurfaceMarkWritten(CSurface* surface);
void SurfaceResolveRendering(CSurface* surface);
// Around writes in pieces, whose intermediate states nobody should see.
void SurfaceSyncAndSuppress(CSurface* surface);
uint32_t SurfaceUnsuppressMarkWritten(CSurface* surface);

inline void SurfaceOnDdWrite(CSurface* surface) { surface->viewFlags &= ~kDdWritePending; }
void SurfaceFlushBoundContext(CSurface* surface);
BOOL SurfaceLinkedBlt(const SurfacePair& pair);
void SurfaceRepackPlanes(CSurface* surface);
void SurfacePadOddHeight(CSurface* surface);
// From the main surface's memory to the companion's.
void SurfaceCopyCpuBacking(const SurfacePair& pair);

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

inline RECTL WholeOf(const CSurface* surface) {
  return {0, 0, static_cast<LONG>(surface->width), static_cast<LONG>(surface->height)};
}

// Outputs can read it where it lies.
inline bool GpuResourceIsDisplayable(const CSurface* surface) {
  constexpr uint32_t kKinds = 1u << static_cast<uint32_t>(MemoryKind::Local) |
                              1u << static_cast<uint32_t>(MemoryKind::LocalWindowed) |
                              1u << static_cast<uint32_t>(MemoryKind::Commands);
  return surface->block && kKinds >> static_cast<uint32_t>(surface->placedKind) & 1;
}
