// Base of everything that owns or shares video memory.
#pragma once

#include "driver/core/memory_kind.h"
#include "driver/core/pdev.h"
#include "driver/memory/surface_layout.h"

class CDescriptorSlots;
class CVidMemLayout;
struct ApertureView;
struct CVidMemBlock;

// What memory is for. Each is served by a policy of its own, which is a column of the policy tables.
enum PolicyColumn : uint32_t {
  kColumnCommands = 0,
  kColumnPrimary = 1,
  kColumnSecondPrimary = 2,
  kColumnShownCopy = 3,  // in the primary's place
  kColumnScaler = 4,
  kColumnDepth = 5,
  kColumnTarget = 6,
  kColumnFlip = 7,
  kColumnThirdImage = 8,  // that the engine uses together with a target and its depths
  kColumnTexture = 9,
  kColumnTiledTexture = 10,
  kColumnDynamicTexture = 11,
  kColumnPlain = 13,
  kColumnLiveOverlay = 14,
  kColumnOverlay = 15,
  kColumnVideoPort = 17,
  // By the memory itself.
  kColumnMainMemory = 22,
  kColumnMainFirst = 23,
  kColumnSecondMemory = 24,
  kColumnSecondFirst = 25,
  kPolicyColumns = 26
};

enum VidMemRequestFlags : uint32_t {
  kRequestNeverEvict = 1,
  kRequestKeepPlacementWord = 4,  // word 0 of the layout stays as the caller set it
  kRequestGivenMemory = 8,        // the two address words name memory of the caller; MemoryKind::Bus only
};

struct VidMemRequest {
  uint32_t column = 27;  // PolicyColumn; must be replaced before allocation
  MemoryKind kind = MemoryKind::None;
  uint32_t kindParameter = 0;
  uint32_t evictable = 0;
  uint32_t usageFlags = 0;  // low half usage bits, high half usage class
  uint32_t flags = 0;       // VidMemRequestFlags
  uint32_t head = 0xFFFFFFFF;
  uint32_t size = 0;
  uint32_t alignment = 0;
  uint32_t givenBusAddress = 0;
  uint32_t givenCpuAddress = 0;
  SurfaceLayout layout = {1, 0, 0x10000, 0, 0};
  uint32_t viewMode = 1;
  uint32_t userWord = 0;
};
static_assert(sizeof(VidMemRequest) == 18 * 4);

// Block::lastUse of memory that the engine used without a fence behind it yet.
inline constexpr uint32_t kUnfencedUse = 0xFFFFFFFF;
// In place of a fence serial: that of the block's last use.
inline constexpr uint32_t kLastUse = 1;

class CGpuResource : public DevObject {
 public:
  CGpuResource() = default;
  virtual ~CGpuResource();
  CGpuResource(const CGpuResource&) = delete;
  CGpuResource& operator=(const CGpuResource&) = delete;

  virtual uint32_t OnEvict();  // the memory is taken back; 0 refuses
  virtual void OnRelease();    // the memory is about to be freed
  virtual void OnPlaced();
  virtual void OnParentReleased();
  virtual void OnParentEvicted();
  virtual void OnParentPlaced();

  VidMemRequest request;

  uint32_t ownPlacement = 0;  // as a child: own placement word and view, derived from the parent's block
  enum : uint32_t { Unlinked, Member, ListHead } listState = Unlinked;
  CGpuResource* previous = nullptr;  // the heap manager's resident list, or the parent's children
  CGpuResource* next = nullptr;
  CVidMemLayout* layoutManager = nullptr;
  CVidMemBlock* block = nullptr;  // null: not placed
  MemoryKind placedKind = MemoryKind::Local;
  uint32_t placedColumn = 0;
  uint8_t* cpuAddress = nullptr;  // null: only through the view
  uint32_t placementWord = 0;     // engine address, address space in bits 0-1
  CDescriptorSlots* slots = nullptr;
  ApertureView* view = nullptr;
  uint32_t windowLocks = 0;  // that it holds on its view, or on its parent's
  CGpuResource* parent = nullptr;
  CGpuResource* children = nullptr;  // list head
  MiniportShared* fenceSource = nullptr;
};

// Resources that are surfaces: they also know whether they are allocated, and a companion that goes with the memory.
class CGpuSurfaceResource : public CGpuResource {
 public:
  uint32_t OnEvict() override;
  virtual uint32_t AllocateMemory(CVidMemLayout* layout);
  virtual void FreeMemory();
  virtual uint32_t SetResident(CPdev* pdev, uint32_t on);

  uint32_t allocated = 0;
  void* companion = nullptr;
  uint32_t enginePlacement = 0;  // the placement word as the engine is told
};

// Circular lists through CGpuResource::next, headed by a bare resource.
void ResourceListInit(CGpuResource* head);
void ResourceListInsert(CGpuResource* before, CGpuResource* resource);
void ResourceListUnlink(CGpuResource* resource);

AddressSpace MemoryKindClass(MemoryKind kind);
BOOL NonLocalMemoryAllowed(const CAdapter* adapter);

BOOL PolicyAllocate(CVidMemLayout* layout, CGpuResource* resource);
// The same for resources that the CPU has to reach: local memory has windows, but some other heaps are for the engine
// alone.
BOOL PolicyAllocateVisible(CVidMemLayout* layout, CGpuResource* resource);
void VidMemFreeResource(CGpuResource* resource);
// Frees the resource's own memory, or unlinks it from the parent whose memory it shares.
void GpuResourceReleaseMemory(CGpuResource* resource);

// FALSE: there was no memory for the window through which the CPU would see it.
BOOL GpuResourcePlace(CGpuResource* resource, CVidMemBlock* block);
void GpuResourceUnplace(CGpuResource* resource);
// Returns the block to its heap. The resource's OnRelease or OnEvict was called before.
void GpuResourceGiveBack(CGpuResource* resource);
BOOL GpuResourceInLocalMemory(const CGpuResource* resource);

BOOL GpuResourceAttachParent(CGpuResource* child, CGpuResource* parent);
BOOL GpuResourceAttachChild(CGpuResource* parent, CGpuResource* child);
uint32_t GpuResourceDetachFromParent(CGpuResource* child);
void GpuResourceReclone(CGpuResource* child);
ApertureView* GpuResourceAperture(CGpuResource* resource);

// The window that lies at an address of the aperture, apart from the locks of single images.
BOOL GpuResourceApertureLock(CGpuResource* resource, uint32_t address);
BOOL GpuResourceApertureUnlock(CGpuResource* resource, uint32_t address);

BOOL GpuResourceAllocStaging(CGpuSurfaceResource* resource, CPdev* pdev, SIZEL* size, uint32_t format, uint32_t column);

// TRUE while the engine may still use the memory. `fence` is a serial, kLastUse or kUnfencedUse, and gets the serial
// that was tested.
BOOL GpuResourceFencePending(CGpuResource* resource, uint32_t* fence);
BOOL GpuResourceRetirePending(CGpuResource* resource);
BOOL GpuResourceBusy(CGpuResource* resource);
void GpuResourceWaitIdle(CGpuResource* resource);
void GpuResourceWaitFence(CGpuResource* resource);

// The address at which the CPU sees a resource; null: it can't see it now. `offset` gets the aperture offset or the
// engine address. Each address is given back with DevSurfaceUnmap.
uint8_t* SurfaceGetAddress(CGpuResource* resource, uint32_t* offset, uint32_t wait, uint32_t mode);
void DevSurfaceUnmap(CGpuResource* resource);
